// Disks that lose partitions at random, and commits that end at any write: whatever else is there stays as it was.
// SALVADEX_TEST_SEEDS=1-500 tries more disks than usual.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <sstream>

#include "engine/api_support.h"
#include "engine/seeds.h"
#include "support/volume.h"

namespace {

// Makes disks with random tables and real file systems, takes entries away, and compares every
// changed byte with what the engine was allowed to touch. RandomDisk keeps the partitions it made,
// even those whose entries are lost later, so that a changed sector can be traced to its owner.
// loseAndRecover brings partitions back, also through commits with failing writes; changeAnything
// queues mixed operations and compares the engine's model with the written table. Both keep a copy
// of the disk from before the engine opens it, since differences needs it.
struct Partition {
  std::uint64_t first, count;
  std::string fileSystem;

  // The first test guards the subtraction, which would wrap for a smaller sector. From 100 with a
  // count of 10, sectors 100 to 109 belong.
  bool contains(std::uint64_t sector) const { return sector >= first && sector - first < count; }
  /// The only bytes that a recovery may change: how many sectors lie before the partition.
  bool mayChange(std::size_t byte) const {
    // The offset counts within a sector, not within the volume, so a copy of the boot sector
    // elsewhere in the partition is covered too. The names must be spelled as in add.
    return (fileSystem == "mkfs.fat" || fileSystem == "mkntfs -qQF") && byte >= 28 && byte < 32;
  }
};

class RandomDisk {
 public:
  // The image has 96 MiB: 196608 sectors of 512 bytes, or 24576 of 4096 on about every fourth
  // disk.
  explicit RandomDisk(unsigned seed)
      : random_(seed), sectorSize_(chance(25) ? 4096 : 512), image((96 << 20) / sectorSize_, sectorSize_) {
    const bool isGpt = chance(35);
    // An MS-DOS table gets up to three primary partitions and perhaps an extended one, so its four
    // entries suffice. For a GPT, 99 is an index that the loop below never reaches.
    const std::uint64_t primaries = pick(isGpt ? 1 : 0, isGpt ? 7 : 3), extendedAt = isGpt ? 99 : pick(0, primaries);
    std::ostringstream table;
    table << (isGpt ? "mklabel gpt" : "mklabel msdos");
    std::uint64_t end = 64;
    // Runs one step past the primaries, so that the extended partition can also come last: with
    // two primaries, extendedAt may be 0, 1 or 2.
    for (std::uint64_t i = 0; i <= primaries; ++i) {
      if (i == extendedAt) end = addLogical(table, end + pick(0, 300));
      if (i < primaries) end = add(table, isGpt ? "p" : "primary", end);
    }
    layout = table.str();
    image.parted(layout);
    for (const Partition& partition : partitions) fill(partition);
  }

  bool chance(unsigned percent) { return pick(1, 100) <= percent; }
  std::uint64_t pick(std::uint64_t least, std::uint64_t most) {
    return std::uniform_int_distribution<std::uint64_t>(least, most)(random_);
  }

  /// Deletes some partitions, or the whole table.
  void lose() {
    std::vector<ListedPartition> listed = listDataPartitions(image);
    std::string commands;
    // Backwards: the numbers of logical partitions follow from those that are there.
    for (auto partition = listed.rbegin(); partition != listed.rend(); ++partition) {
      if (chance(50)) commands += " rm " + std::to_string(partition->number);
    }
    // An empty list of commands would lose nothing, so the first sector goes instead. That takes a
    // whole MS-DOS table, but of a GPT just the sector before its header.
    if (commands.empty() || chance(20)) {
      image.setSector(0, std::vector<std::byte>(sectorSize_));
      commands = " without its first sector";
    } else {
      image.parted(commands);
    }
    layout += "\n" + commands;
  }

  /// Those that the disk's table has, with their numbers if these don't follow from the others.
  std::vector<ListedPartition> list() const {
    // Logical partitions count from 5 and are renumbered when one before them comes or goes, so
    // all of their numbers become 5. Primary numbers stay, and so do those of a GPT, which are
    // below 99.
    std::vector<ListedPartition> listed = listDataPartitions(image);
    for (ListedPartition& item : listed)
      item.number = std::min(item.number, layout.starts_with("mklabel gpt") ? 99 : 5u);
    return listed;
  }

 private:
  // These two have to be declared before image: members are initialised in this order, chance
  // draws from random_, and the image is sized by sectorSize_.
  std::mt19937_64 random_;
  std::uint32_t sectorSize_;

 public:
  DiskImage image;
  std::vector<Partition> partitions;
  std::string layout;

 private:
  std::uint64_t mebibytes(std::uint64_t count) const { return (count << 20) / sectorSize_; }

  // Returns the first sector behind the new partition, or from itself if there was no room for
  // one.
  std::uint64_t add(std::ostream& table, const char* kind, std::uint64_t from) {
    const std::uint64_t first = from + (chance(30) ? pick(0, mebibytes(3)) : 0),
                        count = pick(mebibytes(3), mebibytes(12));
    // Leaves the last sectors free, where a GPT keeps its second copy.
    if (first + count > image.lastSector() - 64) return from;
    const char* const fileSystems[] = {"mkfs.ext2 -q", "mkfs.ext4 -q", "mkswap", "mkfs.fat", "mkntfs -qQF"};
    partitions.push_back({first, count, fileSystems[pick(0, 4)]});
    // The last sector is included here, unlike in the value returned.
    table << " mkpart " << kind << " " << first << " " << first + count - 1;
    return first + count;
  }

  std::uint64_t addLogical(std::ostream& table, std::uint64_t first) {
    // The extended partition must be written before the logical ones, but its end is known only
    // after them, so they are collected apart.
    std::ostringstream logical;
    std::uint64_t end = first;
    for (std::uint64_t left = pick(1, 5); left > 0; --left) {
      // Between two of them there is a table, and often nothing else.
      const std::uint64_t next = add(logical, "logical", end + (chance(50) ? 1 : pick(1, 100)));
      // Without room, add gives back its start, at most 100 sectors on, and end must stay. A
      // partition that was added moves it by at least 3 MiB, which is 768 sectors even at 4096
      // bytes each.
      if (next - end > 100) end = next;
    }
    // If no logical partition fitted, no extended one is written and the caller goes on from the
    // same sector.
    if (end != first) table << " mkpart extended " << first << " " << end - 1 << logical.str();
    return end;
  }

  void fill(const Partition& partition) {
    const bool isFat = partition.fileSystem == "mkfs.fat", isNtfs = partition.fileSystem == "mkntfs -qQF";
    const std::string size = std::to_string(sectorSize_);
    // The FAT and NTFS tools are told the sector size by options of their own; the other commands
    // stay as they are.
    Volume volume = makeVolume(partition.fileSystem + (isFat    ? " -S " + size
                                                       : isNtfs ? " -s " + size
                                                                : ""),
                               partition.count * sectorSize_, sectorSize_);
    // Copies just the written sectors; the rest of the partition keeps what the image has there.
    for (std::uint64_t i = 0; (i = volume.nextWritten(i)) <= volume.lastSector(); ++i) {
      image.setSector(partition.first + i, volume.sector(i));
    }
  }
};

std::vector<std::uint64_t> differences(DiskImage& a, DiskImage& b) {
  std::vector<std::uint64_t> found;
  // A sector that neither image has written is the same in both, so the walk jumps to the next one
  // written in either. Both images need the same size.
  for (std::uint64_t i = 0; (i = std::min(a.nextWritten(i), b.nextWritten(i))) <= a.lastSector(); ++i) {
    if (a.sector(i) != b.sector(i)) found.push_back(i);
  }
  return found;
}

// Makes the second image equal to the first, which also serves to put a disk back to an earlier
// state.
void copy(DiskImage& from, DiskImage& to) {
  for (const std::uint64_t sector : differences(from, to)) to.setSector(sector, from.sector(sector));
}

void expectUntouched(RandomDisk& disk, DiskImage& before, const std::vector<ListedPartition>& left) {
  const std::vector<ListedPartition> now = disk.list();
  // A count of exactly 1 catches an entry that is missing or altered as well as one listed twice.
  for (const ListedPartition& partition : left) EXPECT_EQ(std::ranges::count(now, partition), 1) << partition;
  for (const std::uint64_t sector : differences(before, disk.image)) {
    const std::vector<std::byte> was = before.sector(sector), is = disk.image.sector(sector);
    // Looks among all partitions ever made, so the content of a lost one is protected too, whether
    // or not it is recovered.
    const auto owner = std::ranges::find_if(disk.partitions, [&](const Partition& p) { return p.contains(sector); });
    // parted may have put a table over the end of a partition that it deleted.
    const bool isTable = owner != disk.partitions.end() && sector != owner->first &&
                         sector != owner->first + owner->count - 1 && was[510] == std::byte{0x55};
    for (std::size_t i = 0; i < is.size(); ++i) {
      // The four entries of a table, 16 bytes each; the signature follows at 510.
      const bool isEntry = i >= 446 && i < 510;
      // Outside the partitions other sectors may change freely, for tables go there, but sector 0
      // must keep its boot code: just bytes 440 to 511 may differ.
      const bool mayChange = owner != disk.partitions.end() ? owner->mayChange(i) || (isTable && isEntry)
                                                            : sector != 0 || (i >= 440 && i < 512);
      if (was[i] != is[i] && !mayChange) {
        ADD_FAILURE() << "byte " << i << " of sector " << sector;
        break;
      }
    }
  }
}

/// Queues what the search finds at these places; without places, everything.
Common::Error recover(const DiskImage& image, const std::set<std::uint64_t>* places, const std::string& faults = {}) {
  // The engine is opened anew for each call and closed on return, so a second recovery knows only
  // what the first left on the disk.
  const Recovery recovery(image.path() + "," + std::to_string(image.sectorSize()), faults);
  for (const Find& find : Recovery::search()) {
    // A find that can't be queued is passed over; what counts is the commit.
    if (!places || places->contains(find.start)) std::ignore = Recovery::queue(find);
  }
  return Recovery::commit();
}

void loseAndRecover(unsigned seed) {
  RandomDisk disk(seed);
  disk.lose();
  SCOPED_TRACE("seed " + std::to_string(seed) + ": " + disk.layout);
  const std::vector<ListedPartition> left = disk.list();
  // Keeps the disk as it was after the loss, both for comparing and for going back before each
  // fault.
  DiskImage lost(disk.image.lastSector() + 1, disk.image.sectorSize());
  copy(disk.image, lost);
  std::set<std::uint64_t> chosen;
  for (const Partition& partition : disk.partitions) {
    // Partitions that still have their entry may be chosen too; this just lets more finds through.
    if (disk.chance(70)) chosen.insert(partition.first);
  }

  EXPECT_TRUE(recover(disk.image, &chosen).ok());
  // From here on, what the first recovery brought back must survive the second one as well.
  const std::vector<ListedPartition> recovered = disk.list();
  expectUntouched(disk, lost, left);
  EXPECT_TRUE(recover(disk.image, nullptr).ok()) << "the others later";
  expectUntouched(disk, lost, recovered);

  for (const char* effect : {"- lost", "- fails"}) {
    const std::string fault = "write " + std::to_string(disk.pick(1, 8)) + effect;
    SCOPED_TRACE(fault);
    copy(lost, disk.image);
    // The commit may fail or not notice, so its result says nothing here. What was there must be
    // untouched either way, and a second run without the fault must finish the work.
    std::ignore = recover(disk.image, &chosen, fault);
    expectUntouched(disk, lost, left);
    EXPECT_TRUE(recover(disk.image, &chosen).ok());
    expectUntouched(disk, lost, left);
    for (const ListedPartition& partition : recovered) {
      // Compares the first sector alone, and each must be there exactly once, so a broken attempt
      // may leave neither gaps nor duplicates.
      EXPECT_EQ(std::ranges::count(disk.list(), partition.first, &ListedPartition::first), 1) << partition;
    }
  }
}

/// The partitions as the engine shows them.
std::vector<ListedPartition> listModel() {
  namespace Ask = EngineQuery;
  std::vector<ListedPartition> listed;
  lu_api_set(EngineCommand::selectDisk, 3);
  // Starts the walk from the beginning, whatever was selected before; it ends when no holder is
  // left.
  lu_api_set(EngineCommand::selectHolder, 0);
  for (lu_api_set(EngineCommand::nextPartition, 0); lu_api_get(Ask::holder);
       lu_api_set(EngineCommand::nextPartition, 0)) {
    if (!lu_api_get(Ask::isPartition)) continue;
    listed.push_back({static_cast<unsigned>(lu_api_get(Ask::partitionNumber)), lu_api_get(Ask::firstSector),
                      lu_api_get(Ask::sectorCount)});
  }
  // Sorted, so that the list can be compared as a whole with the one read from the disk.
  std::ranges::sort(listed);
  return listed;
}

/// What their entries say beside the place: "2048 type 131 active hidden".
std::vector<std::string> listAttributes() {
  namespace Ask = EngineQuery;
  std::vector<std::string> listed;
  // listModel moves the selection, so it has to finish before the partitions are selected one by
  // one.
  for (const ListedPartition& partition : listModel()) {
    lu_api_set(EngineCommand::selectHolderAtSector, partition.first);
    listed.push_back(std::to_string(partition.first) + " type " + std::to_string(lu_api_get(Ask::entryType)) +
                     (lu_api_get(Ask::isActive) ? " active" : "") + (lu_api_get(Ask::hiddenValue) ? " hidden" : ""));
  }
  return listed;
}

/// Answers a line for the log, which marks what was refused.
std::string queueStep(const std::vector<std::pair<std::uint32_t, std::uint64_t>>& commands) {
  namespace Do = EngineCommand;
  std::string log = "\n";
  // Trial mode is off just for the commands of the step. Selections made between steps, as by
  // listModel, run with it on and stay out of the queue.
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderId, 0);  // for the queue doesn't know what was selected meanwhile
  for (const auto& [code, argument] : commands) {
    lu_api_set(code, argument);
    log += " " + std::to_string(code) + ":" + std::to_string(argument) + (lastError().failed() ? "!" : "");
  }
  lu_api_set(Do::setTrialMode, 1);
  return log;
}

/// Queues one of the operations on partitions, at any place and of any size.
std::string queueAnything(RandomDisk& disk, std::set<std::uint64_t>& changed) {
  namespace Do = EngineCommand;
  const std::vector<ListedPartition> there = listModel();
  const std::uint64_t last = disk.image.lastSector();
  std::vector<std::pair<std::uint32_t, std::uint64_t>> commands;
  const bool isNew = there.empty() || disk.chance(40);
  if (!isNew) {
    const ListedPartition& chosen = there[disk.pick(0, there.size() - 1)];
    commands.push_back({Do::selectHolderAtSector, chosen.first});
    // Half of these keep the partition, a quarter delete it and a quarter convert it.
    const std::uint32_t kinds[] = {Do::changePartitionKeepType, Do::changePartitionKeepType, Do::deletePartition,
                                   Do::convertToCopy};
    commands.push_back({kinds[disk.pick(0, 3)], 0});
    // Its content and place are no longer checked at the end, even if the step is refused or
    // undone. A partition that keeps its type gets no new start here, so it must stay in place.
    if (commands.back().first != Do::changePartitionKeepType) changed.insert(chosen.first);
  } else {
    commands.insert(commands.end(), {{Do::createPartition, 0}, {Do::setFileSystem, 0}});
    if (!there.empty() && disk.chance(30)) {
      const ListedPartition& replaced = there[disk.pick(0, there.size() - 1)];
      // The selection serves to read the id; queueStep clears it before its own commands.
      lu_api_set(Do::selectHolderAtSector, replaced.first);
      commands.push_back({Do::setOperationArea, lu_api_get(EngineQuery::holderId)});
      changed.insert(replaced.first);
    } else if (disk.chance(50)) {
      commands.push_back({Do::setStart, disk.pick(1, last)});
    }
  }
  // A deletion takes no further settings; other operations get a random mix, in which one length
  // in five is 0.
  if (commands.back().first != Do::deletePartition) {
    if (disk.chance(20)) commands.push_back({Do::makeActive, 0});
    if (disk.chance(20)) commands.push_back({Do::moveEntry, disk.pick(0, 3)});
    if (disk.chance(20)) commands.push_back({Do::setPartitionType, 0x82});
    if (disk.chance(70)) commands.push_back({Do::setLength, disk.chance(20) ? 0 : disk.pick(1, last)});
    if (disk.chance(20)) commands.push_back({Do::setPrimary, disk.chance(50)});
    if (disk.chance(20)) commands.push_back({Do::setAlignmentUnit, disk.pick(0, 3)});
  }

  return queueStep(commands);
}

std::string recoverAnything(RandomDisk& disk) {
  namespace Do = EngineCommand;
  const std::vector<Find> finds = Recovery::search();
  // Nothing was found, so no step is queued and the log gets no line.
  if (finds.empty()) return {};
  const Find& find = finds[disk.pick(0, finds.size() - 1)];
  std::vector<std::pair<std::uint32_t, std::uint64_t>> commands = {{Do::createPartition, 0}, {Do::setPlacementMode, 1}};
  if (disk.chance(70)) commands.push_back({Do::setPrimary, find.isPrimary});
  if (disk.chance(20)) commands.push_back({Do::makeActive, 0});
  if (disk.chance(20)) commands.push_back({Do::moveEntry, disk.pick(0, 5)});
  if (disk.chance(20)) commands.push_back({Do::setPartitionType, disk.chance(50) ? 0x82 : 7});
  if (disk.chance(20)) commands.push_back({Do::setHidden, 1});
  commands.push_back({Do::setStart, find.start});
  return queueStep(commands);
}

void changeAnything(unsigned seed) {
  RandomDisk disk(seed);
  if (disk.chance(50)) disk.lose();
  // The partitions that had an entry before the engine came; only these have to survive.
  std::set<std::uint64_t> there;
  for (const ListedPartition& partition : disk.list()) there.insert(partition.first);
  DiskImage before(disk.image.lastSector() + 1, disk.image.sectorSize());
  copy(disk.image, before);
  std::string log = "seed " + std::to_string(seed) + ": " + disk.layout;
  const Recovery recovery(disk.image.path() + "," + std::to_string(disk.image.sectorSize()));
  std::set<std::uint64_t> changed;
  for (std::uint64_t left = disk.pick(1, 6); left > 0; --left) {
    log += disk.chance(30) ? recoverAnything(disk) : queueAnything(disk, changed);
    if (disk.chance(15)) Recovery::summary();
    if (!disk.chance(15)) continue;
    Recovery::takeBack();
    log += "\n undo";
  }
  SCOPED_TRACE(log);
  Recovery::summary();
  // Both lists are taken before the commit, as the promise that the written disk is held to.
  const std::vector<ListedPartition> planned = listModel();
  const std::vector<std::string> attributes = listAttributes();
  const Common::Error error = Recovery::commit();
  EXPECT_TRUE(error.ok()) << Common::toUtf8(error.describe());
  // Read from the image and not from the engine, so that model and disk are checked against each
  // other.
  const std::vector<ListedPartition> written = listDataPartitions(disk.image);
  EXPECT_EQ(listModel(), written);
  // A GPT that lost no more than sector 0 still has its entries, and they come back with it.
  const bool hasOldEntries = there.empty() && disk.layout.starts_with("mklabel gpt");
  EXPECT_TRUE(hasOldEntries ? std::ranges::includes(written, planned) : written == planned)
      << testing::PrintToString(written) << " instead of " << testing::PrintToString(planned);
  EXPECT_TRUE(hasOldEntries || listAttributes() == attributes)
      << testing::PrintToString(listAttributes()) << " instead of " << testing::PrintToString(attributes);
  for (const std::uint64_t first : there) {
    // The number and the size may have changed, but something must still begin at this sector.
    const bool isThere = std::ranges::count(written, first, &ListedPartition::first);
    EXPECT_TRUE(isThere || changed.contains(first)) << first;
  }

  for (const std::uint64_t sector : differences(before, disk.image)) {
    const auto owner = std::ranges::find_if(disk.partitions, [&](const Partition& p) { return p.contains(sector); });
    // Space outside partitions, and that of partitions which were lost or given up, may be written
    // over.
    if (owner == disk.partitions.end() || !there.contains(owner->first) || changed.contains(owner->first)) continue;
    const std::vector<std::byte> was = before.sector(sector), is = disk.image.sector(sector);
    for (std::size_t i = 0; i < is.size(); ++i) {
      if (was[i] != is[i] && !owner->mayChange(i)) {
        ADD_FAILURE() << "byte " << i << " of sector " << sector;
        return;
      }
    }
  }
}

}  // namespace

TEST(RandomDisks, KeepWhatIsThere) { forEachSeed(loseAndRecover); }
TEST(RandomDisks, BecomeWhatTheModelShows) { forEachSeed(changeAnything); }
