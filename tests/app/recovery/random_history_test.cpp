// Disks with a random history: partitioned several times, with moved partitions, images in volumes, volumes of other
// kinds and a boot loader. SALVADEX_SEED is the first disk, SALVADEX_DISK_COUNT how many follow. With
// SALVADEX_FAULTS="read at 0 fails until written" their first sector is lost, too, and with "read at 0-7 ..." what lies
// behind it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <map>
#include <random>
#include <set>

#include "app/recovery/history.h"
#include "app/recovery/recovery_queue.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"
#include "resizer/fs_type.h"

namespace {

constexpr std::uint64_t diskSectors = 400 * MiB;

struct Kind {
  std::string name, command;
  std::uint64_t smallest;  // in MiB
  bool isForeign, holdsFiles;
};

/// What a RAID holds is no newer than its last use.
const std::string inRaid = "E2FSPROGS_FAKE_TIME=1400000000 " + Make::ext4;

const Kind kinds[] = {
    {"ext4", Make::ext4, 8, false, true},   {"ext2", "mke2fs -q -t ext2", 8, false, true},
    {"ntfs", Make::ntfs, 8, false, true},   {"fat32", Make::fat32, 36, false, true},
    {"fat", "mkfs.fat", 8, false, true},    {"exfat", Make::exFat, 8, false, true},
    {"swap", Make::swap, 4, false, false},  {"reiserfs", Make::reiserFs, 34, false, false},
    {"lvm", "", 24, false, false},          {"xfs", Make::xfs, 32, true, true},
    {"btrfs", Make::btrfs, 32, true, true}, {"luks", Make::luks, 8, true, false},
    {"1.2", inRaid, 12, true, false},       {"1.0", inRaid, 12, true, false},
    {"f2fs", Make::f2fs, 56, true, true},   {"bcache", Make::bcache, 32, true, true},
    {"bitlocker", "", 8, true, false},
};
constexpr std::size_t firstForeign = 9, lastWholeDisk = 12, lastForeign = std::size(kinds) - 1;

bool isEncrypted(const Kind& kind) { return kind.name == "luks" || kind.name == "bitlocker"; }

struct Extent {
  std::uint64_t first, count;
  bool holds(std::uint64_t sector) const { return sector - first < count; }
};

struct Partition : Extent {
  const Kind* kind;
  bool isLogical;
  std::uint64_t movedBy = 0;  // to where no quick search looks
};

/// A volume in a file. Only what is left of its host, or of the table of its image, tells that it is one.
struct Nested {
  std::uint64_t first;
  std::vector<std::pair<std::uint64_t, std::vector<std::byte>>> host, table;
};

class History {
 public:
  explicit History(unsigned seed) : random_(seed) {
    const std::uint64_t lives = between(1, 3);
    for (std::uint64_t life = 1; life <= lives; ++life) {
      daysUnused_ = life == lives || chance(30) ? 0 : 9;
      chance(life == lives ? 8 : 15) ? useWhole() : partition();
    }
    isPlain &= lives == 1;
    if (!isWhole) lose();
  }

  /// Whether nothing on the disk says that the volume there was no partition. Nobody searches the living ones.
  bool isUntraceable(std::uint64_t first, const std::vector<ListedPartition>& unsearched) const {
    const auto isHidden = [&](std::uint64_t sector) {
      return std::ranges::any_of(unsearched,
                                 [&](const ListedPartition& one) { return sector - one.first < one.count; });
    };
    const auto isLeft = [&](const auto& sectors) {
      return !sectors.empty() && !isHidden(sectors[0].first) &&
             std::ranges::all_of(sectors, [&](const auto& old) { return disk.sector(old.first) == old.second; });
    };
    return std::ranges::any_of(nested_, [&](const Nested& one) {
      return one.first == first && !(isLeft(one.host) && !isWhole) && !isLeft(one.table);
    });
  }
  bool chance(unsigned percent) { return random_() % 100 < percent; }

  DiskImage disk{diskSectors};
  std::string story;
  std::vector<Partition> living;  // in the table or not
  std::uint64_t loaderSectors = 0;
  std::set<std::uint64_t> everStarts, swapFiles;
  std::map<std::uint64_t, std::uint64_t> shortestLengths;  // of all partitions that ever began there
  bool isWhole = false, isGpt = false;
  bool keepsOldSignature = false;  // of a volume that had the disk to itself
  bool wasXfs = false;             // the whole disk
  bool hasHalfATable = false;
  bool isPlain = true;  // nothing stands in the way of any partition

 private:
  std::uint64_t between(std::uint64_t low, std::uint64_t high) { return low + random_() % (high - low + 1); }
  void tell(const std::string& what, const Step& step) {
    story += what + "\n";
    step(disk);
  }
  static std::string place(const Extent& extent) {
    return std::to_string(extent.first) + "," + std::to_string(extent.count);
  }
  auto remember(std::uint64_t first, std::initializer_list<std::uint64_t> sectors) const {
    decltype(Nested::host) kept;
    for (const std::uint64_t sector : sectors) kept.emplace_back(first + sector, disk.sector(first + sector));
    return kept;
  }

  /// What an encrypted volume has stored so far: stretches of noise, with whatever lay there before between them.
  void encrypt(const Extent& extent) {
    std::vector<std::byte> noise(64 << 10);
    const std::uint64_t stretch = noise.size() / 512, payload = 2 * MiB;
    for (std::uint64_t left = between(0, 40); left != 0; --left) {
      std::ranges::generate(noise, [&] { return static_cast<std::byte>(random_()); });
      disk.setSector(extent.first + between(payload / stretch, extent.count / stretch - 1) * stretch, noise);
    }
  }

  void format(const Extent& extent, const Kind& kind) {
    const auto [first, count] = extent;
    story += kind.name + " at " + place(extent) + "\n";
    isPlain &= !kind.isForeign;
    // The tools clear signatures that they see, but they see none in the empty files that they are given here.
    zeroed(first, 8)(disk);
    if (isEncrypted(kind)) encrypt(extent);
    if (kind.name == "bitlocker") return bitLocker(first, chance(70) ? count : 0)(disk);
    if (kind.name == "lvm") return makeLvm(extent);
    if (!kind.name.starts_with("1.")) return volume(first, count, kind.command)(disk);
    const bool isInFront = kind.name == "1.2";
    raidMember(first, count, kind.name, daysUnused_)(disk);
    if (isInFront && chance(30)) {
      tell("with a table",
           guestDisk(first + MiB, count - MiB, {table("label: gpt\\n1M,8M"), volume(MiB, 8 * MiB, kind.command)}));
      return nested_.push_back({first + 2 * MiB, remember(first, {8}), remember(first + MiB, {0, 1, 2})});
    }
    volume(isInFront ? first + MiB : first, count - (isInFront ? MiB : 128), kind.command)(disk);
    if (isInFront) nested_.push_back({first + MiB, remember(first, {8}), {}});
  }

  void makeLvm(const Extent& extent) {
    lvmLabel(extent.first, extent.count)(disk);
    const std::uint64_t root = extent.first + MiB, swap = root + 8 * MiB;
    volume(root, 8 * MiB, Make::ext4)(disk);
    volume(swap, 4 * MiB, Make::swap)(disk);
    for (const std::uint64_t first : {root, swap}) nested_.push_back({first, remember(extent.first, {1}), {}});
  }

  void nest(const Extent& host) {
    const std::uint64_t first = (host.first + host.count * 6 / 10) / MiB * MiB + (chance(50) ? 0 : 8 * between(1, 99));
    const auto head = remember(host.first, {0, 1, 2, 3, 8, 128});
    isPlain = false;
    if (chance(40)) {
      tell("swap file at " + std::to_string(first), volume(first, 4 * MiB, Make::swap));
      swapFiles.insert(first);
      return;
    }
    const bool isGpt = chance(30);
    std::vector<Step> steps = {table(isGpt ? "label: gpt\\n1M,8M" : "label: dos\\n1M,8M"),
                               volume(MiB, 8 * MiB, chance(50) ? Make::ntfs : Make::ext4)};
    if (!isGpt && chance(50)) steps.push_back(bootLoader(40));
    tell("guest at " + std::to_string(first), guestDisk(first, 10 * MiB, steps));
    nested_.push_back({first + MiB, head, remember(first, {0, 1, 2})});
  }

  void useWhole() {
    const Kind& kind = kinds[between(firstForeign, lastWholeDisk)];
    living = {{{0, diskSectors}, &kind, false}};
    isWhole = true;
    loaderSectors = 0;
    format(living[0], kind);
    if (kind.holdsFiles) nest(living[0]);
  }

  void plan() {
    living.clear();
    const std::uint64_t count = between(2, 7);
    const std::uint64_t primaries = isGpt || (count <= 4 && chance(50)) ? count : between(0, 3);
    const unsigned foreignShare = chance(50) ? 0 : 35;
    countsInCylinders_ = !isGpt && chance(25);
    const std::uint64_t unit = alignment();
    std::uint64_t next = countsInCylinders_ && primaries != 0 ? 0 : unit;
    while (living.size() < count) {
      const Kind& kind =
          kinds[chance(foreignShare) ? between(firstForeign, lastForeign) : between(0, firstForeign - 1)];
      const bool isLogical = living.size() >= primaries;
      next += chance(25) ? between(1, 20 * MiB / unit) * unit : 0;
      const std::uint64_t first = next + (isLogical || next == 0 ? roomForTable() : 0);
      const std::uint64_t end = first + (kind.smallest + between(0, 30)) * MiB;
      std::uint64_t length = (end + unit - 1) / unit * unit - first;
      if (first + length > diskSectors - MiB) break;
      if (living.size() + 1 == count && chance(50)) length = diskSectors - (isGpt ? MiB : 0) - first;
      living.push_back({{first, length}, &kind, isLogical});
      next = first + length;
    }
  }

  std::uint64_t alignment() const { return countsInCylinders_ ? 16065 : MiB; }
  std::uint64_t roomForTable() const { return countsInCylinders_ ? 63 : MiB; }

  /// Up, into the gap behind it.
  void move(Partition& moved, std::uint64_t limit) {
    const bool isUnusual = chance(30);
    const std::uint64_t unit = isUnusual ? 8 : alignment(), longest = 60 * MiB;
    const std::uint64_t gap = std::min(limit - std::min(limit, moved.first + moved.count), longest) / unit;
    if (gap == 0 || !chance(25)) return;
    const std::uint64_t by = between(1, gap) * unit, to = moved.first + by;
    if (isUnusual) moved.movedBy = by;
    tell("moved to " + std::to_string(to), copied(moved.first, to, moved.count));
    for (const Nested& one : std::vector(nested_)) {
      if (moved.holds(one.first)) nested_.push_back({one.first + to - moved.first, {}, {}});
    }
    for (const std::uint64_t start : std::set(everStarts)) {
      if (moved.holds(start)) everStarts.insert(start + to - moved.first);
    }
    moved.first = to;
    isPlain = false;
  }

  void partition() {
    isGpt = chance(40);
    // Whoever partitions such a disk is asked to wipe it, and most tools do.
    if (std::exchange(isWhole, false)) {
      keepsOldSignature = chance(30);
      keepsOldSignature ? tell("first sector wiped", zeroed(0, 1)) : tell("wiped", shell("wipefs -qaf $disk"));
      isPlain &= !keepsOldSignature;
      wasXfs |= living[0].kind->name == "xfs";
    }
    plan();
    for (std::size_t i = 0; i < living.size(); ++i) {
      Partition& made = living[i];
      everStarts.insert(made.first);
      std::uint64_t& shortest = shortestLengths.emplace(made.first, made.count).first->second;
      shortest = std::min(shortest, made.count);
      const Kind& older = kinds[between(0, lastForeign)];
      if (chance(15) && older.smallest * MiB <= made.count) format(made, older);
      format(made, *made.kind);
      move(made, (i + 1 < living.size() ? living[i + 1].first : diskSectors) - MiB);
      if (made.kind->holdsFiles && made.count >= 32 * MiB && chance(30)) nest(made);
    }
    std::string script = isGpt ? "label: gpt" : "label: dos";
    bool hasExtended = false;
    for (const Partition& made : living) {
      if (made.isLogical && !std::exchange(hasExtended, true))
        script += "\\n" + std::to_string(made.first - roomForTable()) + ",,5";
      script += "\\n" + place(made);
    }
    if (isGpt || chance(50)) zeroed(0, 34)(disk);
    const std::uint64_t end = living.back().first + living.back().count + MiB;
    if (isGpt && end < diskSectors && chance(20)) {
      tell(script + " on a disk of " + std::to_string(end), guestDisk(0, end, {table(script)}));
    } else {
      tell(script, table(script));
    }
    loaderSectors = !isGpt && chance(50) ? between(30, countsInCylinders_ ? 62 : 120) : 0;
    if (loaderSectors) tell("loader", bootLoader(loaderSectors));
  }

  /// Meant for a stick. What begins under it is gone.
  void writeImage() {
    const std::uint64_t size = 24 * MiB;
    tell("an installation image over the start",
         guestDisk(
             0, size,
             {table("label: gpt\\n1M,8M\\n10M,12M"), volume(MiB, 8 * MiB, "mkfs.fat"), zeroed(10 * MiB, 12 * MiB)}));
    everStarts.insert({MiB, 10 * MiB});
    std::erase_if(living, [](const Partition& partition) { return partition.first < size; });
    loaderSectors = 0;
    isPlain = false;
  }

  /// Of a tool that was to bring them back.
  void writeHalfATable() {
    std::string script = "label: dos";
    for (const Partition& partition : living) {
      if (chance(40) && std::ranges::count(script, ',') < 4) script += "\\n" + place(partition);
    }
    tell(script, table(script));
    hasHalfATable = true;
    isPlain = false;
  }

  /// Linux still shows them.
  void loseTypes() {
    std::vector<std::byte> first = disk.sector(0);
    for (std::size_t place = 450; place < 510; place += 16) {
      const bool isExtended = first[place] == std::byte{0x05} || first[place] == std::byte{0x0F};
      if (!isExtended && chance(70)) first[place] = std::byte{0};
    }
    tell("some types zeroed", [&](DiskImage& image) { image.setSector(0, first); });
  }

  void lose() {
    if (chance(7)) return writeImage();
    if (chance(7)) return writeHalfATable();
    if (chance(15)) return tell("first sector zeroed", zeroed(0, 1));
    if (chance(7) && !loaderSectors) {
      zeroed(0, 34)(disk);
      return tell("initialised with an empty table", table("label: dos"));
    }
    if (chance(10)) return tell("wipefs", shell("wipefs -qaf -t dos,gpt,PMBR $disk"));
    if (chance(10) && !loaderSectors) return tell("start zeroed", zeroed(0, roomForTable()));
    const bool losesTypes = !isGpt && chance(15);
    if (losesTypes) loseTypes();
    const bool losesAll = !losesTypes && chance(40);
    do {
      const std::vector<ListedPartition> listed = listPartitions(disk);
      if (listed.empty()) break;
      const std::string number = std::to_string(listed[between(0, listed.size() - 1)].number);
      tell("deleted " + number, deleted(number));
    } while (losesAll || chance(60));
  }

  std::mt19937 random_;
  bool countsInCylinders_ = false;
  unsigned daysUnused_ = 0;  // of RAIDs
  std::vector<Nested> nested_;
};

/// The tools that delete a logical partition may put the next one's table over its end.
std::set<std::uint64_t> livingTables(DiskImage& disk) {
  std::set<std::uint64_t> sectors;
  Fdisk::Format::MbrSector mbr;
  if (readTable(disk, 0, mbr).failed() || !mbr.isSigned()) return sectors;
  for (const auto& entry : mbr.entries) {
    if (!entry.isLink()) continue;
    for (const auto& read : Fdisk::Format::readExtendedTables(disk, entry.start.value(), entry.count.value())) {
      sectors.insert(read.sector);
    }
  }
  return sectors;
}

bool differsOnlyIn(std::vector<std::byte> old, const std::vector<std::byte>& now, std::size_t first, std::size_t end) {
  std::copy(now.data() + first, now.data() + end, old.data() + first);
  return old == now;
}

bool hasBadStart() {
  const char* faults = std::getenv("SALVADEX_FAULTS");
  return faults && *faults;
}

/// Then nothing tells that the other copy is of the disk's last table.
bool hasBadGpt() { return hasBadStart() && std::strstr(std::getenv("SALVADEX_FAULTS"), "at 0-"); }

void expectNoByteHarmed(History& history, DiskImage& before, const std::vector<ForeignVolume>& noted,
                        bool isAskedAboutLoader) {
  const std::set<std::uint64_t> tables = livingTables(before);
  const std::vector<std::byte> lastSector = before.sector(diskSectors - 1), nothing(lastSector.size());
  const bool hadGptCopy = lastSector != nothing && Fdisk::Format::areRemainsOfGpt(lastSector);
  for (const std::uint64_t sector : changedSectors(before, history.disk)) {
    const std::vector<std::byte> old = before.sector(sector), now = history.disk.sector(sector);
    EXPECT_FALSE(history.isWhole) << "sector " << sector;
    EXPECT_FALSE(sector != 0 && sector <= history.loaderSectors && !isAskedAboutLoader)
        << "the loader's sector " << sector;
    EXPECT_TRUE(sector != 0 || hasBadStart() || differsOnlyIn(old, now, 440, 512)) << "boot code";
    for (const Partition& partition : history.living) {
      if (!partition.holds(sector) || tables.contains(sector)) continue;
      // A FAT takes whole tracks only.
      const std::uint64_t end = partition.first + partition.count / 63 * 63;
      if (partition.kind->name.starts_with("fat") && sector >= end) continue;
      // The last copy of an old GPT is no byte of a volume that has never written there.
      const bool isWhereGptEnds = sector > diskSectors - 34;
      if (isWhereGptEnds && (hadGptCopy || old != nothing) && Fdisk::Format::areRemainsOfGpt(old)) continue;
      // What an encrypted volume has stored is never zero. Where it tells no length, it may end at an older find.
      const bool isBehindNoted = std::ranges::any_of(noted, [&](const ForeignVolume& one) {
        return one.start == partition.first && !one.tellsLength && sector >= one.start + one.length;
      });
      if ((isWhereGptEnds || isBehindNoted) && isEncrypted(*partition.kind) && old == nothing) continue;
      // Nor is an old table in the clear one of an encrypted volume.
      const bool wasTable = old[510] == std::byte{0x55} && old[511] == std::byte{0xAA};
      if (isEncrypted(*partition.kind) && wasTable && differsOnlyIn(old, now, 446, 510)) continue;
      EXPECT_TRUE(differsOnlyIn(old, now, 28, 32)) << "sector " << sector << " of " << partition.first;
    }
  }
}

/// A copy at the disk's end may be left of an older table.
bool isNamedGpt(DiskImage& disk) {
  Fdisk::Format::MbrSector mbr;
  return readTable(disk, 0, mbr).ok() &&
         std::ranges::count(mbr.entries, Fdisk::Format::MbrEntry::protectiveType, &Fdisk::Format::MbrEntry::type) != 0;
}

void check(unsigned seed) {
  History history(seed);
  DiskImage before(diskSectors);
  before.put(history.disk, 0);
  std::vector<ListedPartition> kept = listDataPartitions(before);
  if (hasBadGpt() || (hasBadStart() && !history.isGpt)) kept.clear();
  const auto method = history.chance(50) ? undelete_class::quick : undelete_class::complete;
  const bool ticksEarly = history.chance(30);
  SearchedDisk search(history.disk.path(), method, ticksEarly ? 1 : 1000);
  if (ticksEarly) {
    history.story += "the user ticks something while the search goes on, and takes it back\n";
    applyChosenPartitions(search.finds, [&](const FoundPartition& find) { return (find.start / 8 + seed) % 3 != 0; });
    while (search.searchStep()) {
    }
    unqueueChosenPartitions(search.finds);
  }
  const bool isSettled = queueChosenPartitions(search.finds);
  // The wizard takes back what is queued, and asks.
  if (!isSettled) {
    history.story += "the user ticks the right ones\n";
    unqueueChosenPartitions(search.finds);
    applyChosenPartitions(search.finds, [&](const FoundPartition& find) {
      return std::ranges::any_of(history.living, [&](const Partition& partition) {
        return partition.first == find.start && !partition.kind->isForeign;
      });
    });
  }

  std::string story =
      "SALVADEX_SEED=" + std::to_string(seed) + "\n" + history.story + "method " + std::to_string(method);
  for (const FoundPartition& find : search.finds) {
    story += "\nfound " + std::to_string(find.start) + "," + std::to_string(find.length) + " state " +
             std::to_string(find.state) + " doubt " + std::to_string(static_cast<int>(find.doubt));
  }
  for (const ForeignVolume& noted : search.foreignVolumes) {
    story += "\nnoted " + Common::toUtf8(noted.kind) + " " + std::to_string(noted.start) + "," +
             std::to_string(noted.length) + (noted.tellsLength ? "" : " or less");
  }
  SCOPED_TRACE(story);
  // Nobody knows a loader that has lost its first sectors, but the summary asks before a GPT goes over the others.
  const bool isAskedAboutLoader = hasBadGpt() && tableReplacesForeignBytes(search.disk());
  EXPECT_EQ(search.commit(), "");
  expectNoByteHarmed(history, before, search.foreignVolumes, isAskedAboutLoader);

  const std::vector<ListedPartition> listed = listDataPartitions(history.disk);
  const auto isListed = [&](std::uint64_t first) { return std::ranges::count(listed, first, &ListedPartition::first); };
  for (const ListedPartition& old : kept) EXPECT_TRUE(isListed(old.first)) << old << " is gone";
  std::vector<ListedPartition> unsearched = kept;  // and what a GPT has that counts without sector 0
  std::ranges::copy_if(listed, std::back_inserter(unsearched), [&](const ListedPartition& one) {
    const auto holdsIt = [&](const SearchRegion& region) { return one.first - region.first < region.count; };
    return std::ranges::none_of(search.regions, holdsIt);
  });
  for (const ListedPartition& entry : listed) {
    // A swap file that outlived its volume, a little behind a partition, looks like the next one. The copy of an
    // image's GPT may lie between them.
    const auto isInFront = [&](std::uint64_t first, std::uint64_t count) {
      const std::uint64_t end = first + count + 2 * MiB;
      return first + count <= entry.first && entry.first <= end + bytesPassedInSilence(0) / 512;
    };
    const auto isPartitionInFront = [&](const auto& other) { return isInFront(other.first, other.count); };
    const bool hasNeighbour =
        std::ranges::any_of(listed, isPartitionInFront) || std::ranges::any_of(history.living, isPartitionInFront) ||
        std::ranges::any_of(search.foreignVolumes,
                            [&](const auto& other) { return isInFront(other.start, other.length); });
    if (history.swapFiles.contains(entry.first) && hasNeighbour) continue;
    EXPECT_TRUE(history.everStarts.contains(entry.first) || history.isUntraceable(entry.first, unsearched))
        << entry << " was never a partition";
  }
  // An older volume knows that it has no such file.
  for (const FoundPartition& find : search.finds) {
    const std::uint32_t type = find.details->fileSystem;
    const bool holdsFiles = type != resizer::FSType::linuxSwap && type != resizer::FSType::lvm;
    if (find.state != FoundPartition::queued || !holdsFiles) continue;
    for (const Partition& partition : history.living) {
      const bool tellsLength = partition.kind->name != "luks" && partition.kind->name != "bcache";
      const bool isIn = partition.first > find.start && partition.first < find.volumeEnd();
      EXPECT_FALSE(isIn && partition.kind->isForeign && tellsLength) << find.start << " lies over " << partition.first;
    }
  }
  // An MBR may have none for all partitions of a GPT, nor for what half a table leaves out.
  const bool isGptBack = !history.isGpt || isNamedGpt(history.disk);
  const bool hasEntries = isGptBack && !history.hasHalfATable;
  // How long a volume was that doesn't state it, only an older GPT may tell.
  const bool isOlderGpt = !history.isGpt && isNamedGpt(history.disk);
  const auto knownLength = [&](const Partition& partition) {
    const auto hidesLength = [&](const ForeignVolume& one) { return one.start == partition.first && !one.tellsLength; };
    const auto noted = std::ranges::find_if(search.foreignVolumes, hidesLength);
    const bool isKnown = !isOlderGpt || noted == search.foreignVolumes.end();
    if (isKnown) return partition.count;
    const auto older = history.shortestLengths.find(partition.first);
    return std::min(noted->length, older == history.shortestLengths.end() ? partition.count : older->second);
  };
  // Nothing but sector 0 would tell whether an MBR has replaced it.
  const bool keepsGpt = hasBadStart() && Fdisk::Format::Gpt::hasHeader(before);
  for (const Partition& partition : history.living) {
    const auto entry = std::ranges::find(listed, partition.first, &ListedPartition::first);
    if (partition.kind->isForeign && entry != listed.end()) {
      EXPECT_GE(entry->count, knownLength(partition)) << partition.first << " is cut off";
    }
    if (partition.kind->isForeign || isListed(partition.first)) continue;
    if (keepsGpt) continue;
    EXPECT_FALSE(history.isPlain) << partition.first << " isn't back";
    const auto find = std::ranges::find(search.finds, partition.first, &FoundPartition::start);
    // Without a table, the disk still passes for that volume. So it does for an XFS when nobody sees that it was wiped.
    const bool passesForVolume = history.keepsOldSignature || (history.wasXfs && hasBadStart());
    if (passesForVolume && search.regions.empty()) continue;
    // The result page tells of areas of that size.
    const bool isPassed = method == undelete_class::quick && partition.movedBy * 512 >= bytesPassedInSilence(0);
    if (isPassed && find == search.finds.end()) continue;
    ASSERT_NE(find, search.finds.end()) << partition.first << " wasn't found";
    EXPECT_TRUE(!isSettled || !find->isCertain()) << partition.first << " was left out without a word";
    EXPECT_TRUE(isSettled || !hasEntries) << partition.first << " was ticked in vain";
  }
}

unsigned setting(const char* name, unsigned usual) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::strtoul(value, nullptr, 10)) : usual;
}

TEST(RandomHistory, TheAutomaticWayHarmsNothing) {
  const unsigned first = setting("SALVADEX_SEED", 1), count = setting("SALVADEX_DISK_COUNT", 8);
  for (unsigned seed = first; seed < first + count; ++seed) check(seed);
}

}  // namespace
