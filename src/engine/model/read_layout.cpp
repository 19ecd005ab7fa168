// Reads partition tables into the model. Nothing is repaired and nothing written here.
#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "engine/model/computer.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/notify.h"
#include "engine/model/partition_holder.h"
#include "engine/model/table_io.h"
#include "fdisk/buffer.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/remains.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/group/disk.h"
#include "resizer/candidates.h"
#include "resizer/errors.h"
#include "resizer/foreign/foreign_notes.h"
#include "resizer/foreign/lost_boot_record.h"
#include "resizer/foreign/raid_member.h"
#include "resizer/foreign/signatures.h"
#include "resizer/fs_type.h"
#include "resizer/recognition.h"

using Fdisk::Format::Gpt;
using Fdisk::Format::GptEntry;
using Fdisk::Format::isExtendedType;
using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

namespace {

constexpr std::uint8_t dynamicDisk = 0x42;

bool hasBadStart(const stddisk& disk) { return disk.knownFailureAt(0).failed(); }

/// How many sectors have gone with the first one, up to where the first partitions and a dynamic disk's database lie. A
/// physical one fails as a whole. Few samples tell, for each try may take half a minute.
std::uint64_t measureBadStart(stddisk& disk) {
  const std::uint64_t most = (2 << 20) / disk.sectorSize(), perPhysical = usualPhysicalSize / disk.sectorSize();
  Fdisk::AlignedBuffer buffer(disk.sectorSize());
  const auto isBad = [&](std::uint64_t sector) {
    return sector <= disk.lastSector() && disk.transfer(IoOp::Read, sector, buffer.data(), 1).failed();
  };
  std::uint64_t count = 1;
  while (count < most && isBad(2 * count - 1)) count *= 2;
  while (count < perPhysical && isBad(count)) ++count;
  return count;
}

// Types by which other partitioning programs take a whole disk.
bool coversDisk(std::uint8_t type) { return type == dynamicDisk || type == 0x44 || type == 0x54 || type == 0x55; }

bool isUsed(const MbrEntry& entry) { return entry.type != 0 && entry.count.value() != 0; }
bool isHidden(const MbrSector& sector, unsigned slot) {
  return sector.typeOf(slot).mode != Fdisk::Mbr::Visible && sector.entries[slot].count.value() != 0;
}
/// Of no type, but there: of a stick that starts an installation.
bool coversImage(const MbrEntry& entry) { return entry.isFree() && entry.status == 0x80 && entry.count.value() != 0; }

bool isMbr(const MbrSector& sector, std::uint64_t lastSector) {
  unsigned inside = 0, cutOff = 0, outside = 0;
  for (unsigned slot = 0; slot < sector.entries.size(); ++slot) {
    const MbrEntry& entry = sector.entries[slot];
    if (!isUsed(entry) && !isHidden(sector, slot) && !coversImage(entry)) continue;
    const std::uint64_t first = entry.start.value();
    ++(first > lastSector ? outside : first + entry.count.value() - 1 > lastSector ? cutOff : inside);
  }
  // A copy on a smaller disk has partitions that it cuts off. The others are in use and must not be forgotten.
  return inside + cutOff != 0 && (cutOff + outside == 0 || !isBootRecord(sector));
}

// What a smaller disk cuts off doesn't belong to the partition, but stays in its entry.
template <class Partition>
std::unique_ptr<holder> makePartition(stddisk& disk, std::uint64_t first, std::uint64_t count, std::uint32_t slot,
                                      holder& table) {
  if (first > disk.lastSector()) return nullptr;
  return std::make_unique<Partition>(&disk, first, std::min(count, disk.lastSector() + 1 - first), slot, &table);
}

bool canNoteHiddenTypes(const MbrSector& sector) {
  return sector.hiddenTypes.isValid() || sector.hiddenTypes.isBlank();
}

void takeEntries(MbrTableHolder& table, const MbrSector& sector) {
  for (unsigned slot = 0; slot < 4; ++slot) {
    MbrTableHolder::Entry& entry = table.getEntries()[slot];
    const Fdisk::Format::MbrType type = sector.typeOf(slot);
    entry.raw = sector.entries[slot];
    entry.raw.type = type.type;
    entry.state = type.mode;
  }
  table.notesHiddenTypes = canNoteHiddenTypes(sector);
}

void readLogicalPartitions(stddisk& disk, MbrTableHolder& first, std::uint64_t count) {
  Medium medium(disk);
  MbrTableHolder* table = &first;
  unsigned link = 0;
  for (const Fdisk::Format::ExtendedTable& read : Fdisk::Format::readExtendedTables(medium, first.first, count)) {
    if (read.sector != first.first) {
      auto& next = table->getEntries()[link].table;
      next = std::make_unique<MbrTableHolder>(&disk, read.sector, link, table);
      table = next.get();
    }
    link = read.linkSlot();
    takeEntries(*table, read.table);
    for (unsigned slot = 0; slot < 4; ++slot) {
      MbrTableHolder::Entry& entry = table->getEntries()[slot];
      const std::uint64_t start = entry.raw.start.value(), length = entry.raw.count.value();
      entry.isGarbage = read.isGarbage(slot);
      if (!isUsed(entry.raw) || isExtendedType(entry.raw.type) || start == 0 || entry.isGarbage) continue;
      entry.partition = makePartition<MbrPartitionHolder>(disk, read.sector + start, length, slot, *table);
    }
  }
}

DiskLayout readMbr(stddisk& disk, const MbrSector& sector) {
  DiskLayout layout;
  layout.state.style = layoutMbr;
  layout.mbrTable = std::make_unique<MbrTableHolder>(&disk, 0, 0, nullptr);
  takeEntries(*layout.mbrTable, sector);
  auto& entries = layout.mbrTable->getEntries();
  for (unsigned slot = 0; slot < 4; ++slot) {
    const MbrEntry& raw = entries[slot].raw;
    if (!isUsed(raw) || raw.isLink()) continue;
    entries[slot].partition =
        makePartition<MbrPartitionHolder>(disk, raw.start.value(), raw.count.value(), slot, *layout.mbrTable);
  }
  for (unsigned slot = 0; slot < 4; ++slot) {
    const MbrEntry& raw = entries[slot].raw;
    if (!raw.isLink() || raw.start.value() == 0 || raw.start.value() > disk.lastSector()) continue;
    entries[slot].table = std::make_unique<MbrTableHolder>(&disk, raw.start.value(), slot, layout.mbrTable.get());
    readLogicalPartitions(disk, *entries[slot].table, raw.count.value());
  }
  // A power cut while a partition became a logical one may have left its old entry. That goes with the next change.
  for (HolderEnumerator walk(disk, walkOnly, &layout); walk.next();) {
    const holder& item = *walk.current();
    const auto old = std::ranges::find_if(entries, [&](const MbrTableHolder::Entry& entry) {
      return entry.lostItsType() && entry.raw.start.value() == item.first && entry.raw.count.value() == item.count;
    });
    if (!item.isPartition() || old == entries.end()) continue;
    *old = {};
    layout.mbrTable->markChanged();
  }
  return layout;
}

DiskLayout readRaw(stddisk& disk) {
  DiskLayout layout;
  layout.state.style = layoutRaw;
  auto meta = std::make_unique<RawMetaHolder>(&disk);
  meta->partition = std::make_unique<RawPartitionHolder>(&disk, 0, disk.lastSector() + 1, 0, meta.get());
  layout.main = std::move(meta);
  return layout;
}

DiskLayout makeUnsupported(stddisk& disk, std::uint8_t type, std::uint8_t below = 0) {
  DiskLayout layout;
  layout.state.style = layoutUnsupported;
  layout.state.coveringType = type;
  layout.state.baseType = below;
  layout.main = std::make_unique<UnsupHolder>(&disk);
  return layout;
}

DiskLayout readGpt(stddisk& disk, const Gpt& gpt, const MbrSector& sector) {
  DiskLayout layout = newGptLayout(disk, gpt);
  takeEntries(*layout.mbrTable, sector);
  layout.mbrTable->unwritten = MbrTableHolder::Unwritten::nothing;
  Medium medium(disk);
  layout.gpt()->table->lastUsable = gpt.lastPossible(medium);
  std::vector<GptSlot>& slots = layout.gpt()->table->slots;
  for (std::uint32_t slot = 0; slot < slots.size(); ++slot) {
    const GptSlot& entry = slots[slot];
    if (!entry.inUse || entry.first == 0 || entry.first > entry.last) continue;
    if (entry.type == Fdisk::GptType::lostLdmData) continue;
    slots[slot].partition =
        makePartition<GptPartitionHolder>(disk, entry.first, entry.last - entry.first + 1, slot, *layout.main);
  }
  return layout;
}

bool isDynamic(const Gpt& gpt) {
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const Common::Guid type = gpt.entry(slot).type;
    if (type == Fdisk::GptType::ldmMetadata || type == Fdisk::GptType::ldmData) return true;
  }
  return false;
}

/// Whether the header of a dynamic disk's database can't be read. It may still be there.
bool hidesDatabase(const Gpt& gpt, Medium& medium) {
  Fdisk::AlignedBuffer header(medium.sectorSize());
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    const bool holdsHeader = entry.type == Fdisk::GptType::ldmMetadata;
    if (holdsHeader && medium.io(IoOp::Read, entry.last.value(), header.data(), 1).failed()) return true;
  }
  return false;
}

/// Whether a volume ends with its entry, and not before.
bool isBorneOut(const Gpt& gpt, Medium& medium) {
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    if (entry.isFree() || entry.first.value() > entry.last.value() || entry.last.value() > medium.lastSector())
      continue;
    PartitionParameters volume;
    volume.drive = &medium;
    volume.sectorSize = medium.sectorSize();
    volume.start = entry.first.value();
    volume.size = entry.last.value() + 1 - volume.start;
    volume.candidates = resizer::allTypes;
    if (resizer::ProbePartition(volume).failed() || volume.type == resizer::FSType::none) continue;
    const std::uint64_t roundedOff = (1 << 20) / medium.sectorSize();
    if (volume.fileSystemSize <= volume.size && volume.size - volume.fileSystemSize < roundedOff) return true;
  }
  return false;
}

/// Whether the disk may have got the image of a smaller one since this copy was written. A hybrid MBR doesn't name the
/// end of its GPT either, but its partitions.
bool isDoubtful(const Gpt& gpt, const MbrSector& sector, Medium& medium) {
  const bool namesNoPlace = std::ranges::any_of(sector.entries, [](const MbrEntry& entry) {
    return entry.type == MbrEntry::protectiveType && entry.count.value() == UINT32_MAX;
  });
  return gpt.isAssumed() && (namesNoPlace || (gpt.isRefutedBy(sector) && !isBorneOut(gpt, medium)));
}

/// Of a GPT that sector 0 names. Whatever took the disk since its second copy was written has taken the headers of the
/// database, too.
bool isNamedDynamic(const Gpt& gpt, stddisk& disk) {
  if (gpt.mayBeOld() || !isDynamic(gpt)) return false;
  if (!gpt.isAssumed()) return true;
  Medium medium(disk);
  using Fdisk::Ldm::LdmDiskType;
  return Fdisk::Ldm::detectDiskStyle(disk.getNumber(), medium).diskType != LdmDiskType::Corrupted ||
         hidesDatabase(gpt, medium);
}

/// Of a GPT that sector 0 doesn't name. A second copy alone may be older than what the disk holds: the database tells.
bool isStillDynamic(const Gpt& gpt, Medium& medium) {
  if (gpt.isPrimaryGood()) return isDynamic(gpt);
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    if (entry.type != Fdisk::GptType::ldmMetadata) continue;
    Fdisk::Ldm::Database database;
    if (readDatabase(medium, entry.last.value(), database).ok()) return true;
  }
  return hidesDatabase(gpt, medium);
}

/// That of a dynamic disk, where the GPT has it. Then that isn't from an earlier life of the disk.
std::optional<Fdisk::Ldm::PrivHead> findDynamicHeader(const Gpt& gpt, Medium& medium) {
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    Fdisk::Ldm::DatabaseHeads heads;
    if (entry.type == Fdisk::GptType::ldmMetadata && ReadPrivHead(medium, entry.last.value(), heads).ok()) {
      return heads.privHead;
    }
  }
  return {};
}

/// Whether another disk has the database of the group. Then its volumes may be in use, though this disk has lost its
/// own.
bool isKnownToGroup(const Fdisk::Ldm::PrivHead& header, const stddisk& disk) {
  for (stddisk* other = disk.getComputer()->firstDisk; other; other = other->next) {
    if (other == &disk) continue;
    Medium medium(*other);
    Fdisk::Ldm::LdmDisk member = Fdisk::Ldm::detectDiskStyle(other->getNumber(), medium);
    if (member.dgGuid == header.dgGuid.text() && ValidateDatabase(medium, member.heads).ok()) return true;
  }
  return false;
}

/// Without its database a dynamic disk would hide all that lies on it. Only the room for its volumes is noted: any of
/// them may be a piece of a larger one.
void dropDynamicTypes(std::vector<GptSlot>& slots) {
  for (GptSlot& slot : slots) {
    if (slot.type == Fdisk::GptType::ldmData) slot.type = Fdisk::GptType::lostLdmData;
    if (slot.type == Fdisk::GptType::ldmMetadata) slot = {};
  }
}

/// What lies behind sector 0, where a GPT would.
enum class Behind {
  nothing,  // or remains of a GPT
  data,     // of boards that start without code in sector 0, it may be the loader
  loader    // a GPT's copy at the disk's end is older than that
};

/// Reads all it can, with zeros for the rest. False where too much is unreadable for the others to tell what it is: on
/// a dying disk each try may take half a minute.
bool readAround(Medium& medium, std::uint64_t first, std::span<std::byte> bytes) {
  const std::size_t size = medium.sectorSize();
  if (medium.io(IoOp::Read, first, bytes.data(), bytes.size() / size).ok()) return true;
  unsigned bad = 0;
  for (std::size_t place = 0; place < bytes.size() && bad < 4; place += size) {
    const std::uint64_t sector = first + place / size;
    if (medium.io(IoOp::Read, sector, &bytes[place], 1).ok()) continue;
    std::ranges::fill(bytes.subspan(place, size), std::byte{0});
    if (medium.knownFailureAt(sector).ok()) ++bad;  // a known one wasn't tried
  }
  return bad < 4;
}

/// Has zeros for what can't be read, and asks nobody about it.
class LegibleMedium : public Medium {
 public:
  explicit LegibleMedium(stddisk& disk) : Medium(disk), exact_(disk) {}
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    const std::span bytes(static_cast<std::byte*>(buffer), count * sectorSize());
    if (operation == IoOp::Read && readAround(exact_, first, bytes)) return {};
    return exact_.io(operation, first, buffer, count);
  }

 private:
  Medium exact_;
};

Behind whatLiesBehind(const MbrSector& sector, Medium& medium) {
  const std::uint64_t count = std::min<std::uint64_t>(1 + 16384 / medium.sectorSize(), medium.lastSector());
  if (count == 0) return Behind::nothing;
  Fdisk::AlignedBuffer buffer(count * medium.sectorSize());
  const std::span<std::byte> bytes(buffer.data(), count * medium.sectorSize());
  const bool isKnown = readAround(medium, 1, bytes);
  if (Fdisk::Format::beginsLoaderImage(bytes.first(sizeof sector))) return Behind::loader;
  if (isKnown ? Fdisk::Format::areRemainsOfGpt(bytes) : Gpt::read(medium).has_value()) return Behind::nothing;
  return hasBootCode(sector) && !isBootRecord(sector) ? Behind::loader : Behind::data;
}

/// A computer may start by entries beside the one for the GPT, or want that one to be active.
void keepStartingEntries(MbrTableHolder& table, const MbrSector& sector) {
  const auto startsOthers = [](const MbrEntry& e) { return isUsed(e) && e.type != MbrEntry::protectiveType; };
  const auto isActive = [](const MbrEntry& e) { return e.status == 0x80; };
  if (std::ranges::any_of(sector.entries, startsOthers)) return takeEntries(table, sector);
  if (std::ranges::any_of(sector.entries, isActive)) table.getEntries()[0].raw.status = 0x80;
}

/// Whether a system that looks at sector 0 goes on to a GPT.
bool leadsToGpt(const MbrSector& sector) {
  return hasOnlyEntries(sector) && std::ranges::any_of(sector.entries, [](const MbrEntry& e) {
           return e.type == MbrEntry::protectiveType && e.start.value() == 1 && e.count.value() != 0;
         });
}

/// Whether nothing but a GPT's copy lies in so many sectors up to its header, if anything.
bool holdsOnlyGptCopy(Medium& medium, std::uint64_t header, std::uint64_t count) {
  if (count > header || header > medium.lastSector()) return false;
  Fdisk::AlignedBuffer bytes(count * medium.sectorSize());
  return medium.io(IoOp::Read, header + 1 - count, bytes.data(), count).ok() &&
         Fdisk::Format::areRemainsOfGpt({bytes.data(), count * medium.sectorSize()});
}

DiskLayout planLayout(stddisk& disk, const MbrSector& sector, bool wasGpt) {
  Medium medium(disk);
  const Behind behind = wasGpt ? Behind::nothing : whatLiesBehind(sector, medium);
  const bool staysMbr = behind == Behind::loader;
  std::optional<Gpt> gpt = staysMbr ? std::nullopt : Gpt::read(medium);
  const auto dynamicHeader = gpt ? findDynamicHeader(*gpt, medium) : std::nullopt;
  if (gpt && (isStillDynamic(*gpt, medium) || (dynamicHeader && isKnownToGroup(*dynamicHeader, disk)))) {
    return makeUnsupported(disk, dynamicDisk, MbrEntry::protectiveType);
  }
  const std::uint64_t secondCopy = gpt ? gpt->backupHeader() : 0;
  const bool hasSecondCopy = secondCopy != 0 && Gpt::examine(medium, secondCopy) == Gpt::CopyState::good;
  DiskLayout layout;
  if (gpt && gpt->useWholeDisk(medium)) {
    layout = newGptLayout(disk, *gpt);
    dropDynamicTypes(layout.gpt()->table->slots);
    if (wasGpt) keepStartingEntries(*layout.mbrTable, sector);
  } else {
    const bool becomesGpt = !staysMbr && (wasGpt || disk.lastSector() > mbrLimit || Gpt::hasHeader(medium));
    layout = makeLayout(becomesGpt ? layoutGpt : layoutMbr, disk);
    if (wasGpt && layout.gpt() && leadsToGpt(sector)) keepStartingEntries(*layout.mbrTable, sector);
  }
  layout.mbrTable->notesHiddenTypes = canNoteHiddenTypes(sector);
  layout.state.origin = TableOrigin::planned;
  layout.state.mayBeGpt = behind == Behind::nothing || (!staysMbr && disk.lastSector() > mbrLimit);
  layout.state.isStrayGpt = layout.gpt() && (!wasGpt || (gpt && (gpt->mayBeOld() || isDoubtful(*gpt, sector, medium))));
  layout.state.isOfSmallerDisk = layout.gpt() && secondCopy != 0 && secondCopy < disk.lastSector();
  // A disk that had no GPT, but is too large for an MBR, may hold a volume up to its end as well.
  const bool isFirstGpt = !gpt && disk.lastSector() > mbrLimit;
  const std::optional<Gpt> planned = isFirstGpt ? Gpt::create(medium, {}) : gpt;
  if (planned && (isFirstGpt || layout.state.isOfSmallerDisk)) {
    layout.state.copyInFront = hasSecondCopy ? secondCopy : 0;
    layout.state.roomInFront = planned->findRoomInFront(medium);
    layout.state.isEndFree = holdsOnlyGptCopy(medium, medium.lastSector(), gptSectors(disk));
  }
  layout.state.isAssumedGpt = layout.gpt() && gpt && gpt->isAssumed();
  layout.state.namesGpt = wasGpt;
  if (dynamicHeader) layout.state.isStrayGpt = false;
  return layout;
}

constexpr std::uint64_t firstOnOldDisks = 63;
std::uint64_t mebibyteOf(const Medium& medium) { return (1 << 20) / medium.sectorSize(); }

std::optional<PartitionParameters> findVolumeAt(Medium& medium, std::uint64_t start) {
  if (start > medium.lastSector()) return std::nullopt;
  PartitionParameters volume;
  volume.drive = &medium;
  volume.sectorSize = medium.sectorSize();
  volume.start = start;
  volume.size = medium.lastSector() + 1 - start;
  volume.candidates = resizer::allTypes;
  const bool isThere = resizer::ProbePartition(volume).ok() && volume.type != resizer::FSType::none;
  return isThere ? std::optional(volume) : std::nullopt;
}

/// Those where most disks have their first partition.
std::vector<PartitionParameters> findFirstVolumes(Medium& medium) {
  std::vector<PartitionParameters> volumes;
  for (const std::uint64_t start : {firstOnOldDisks, mebibyteOf(medium)}) {
    const auto volume = findVolumeAt(medium, start);
    if (volume && !resizer::HasLostItsFolders(*volume)) volumes.push_back(*volume);
  }
  return volumes;
}

/// Whether a partition that began where most do has taken the place of a RAID that had the whole disk.
bool isRaidGone(stddisk& disk) {
  Medium medium(disk);  // a volume with a damaged head proves nothing
  const std::vector<PartitionParameters> volumes = findFirstVolumes(medium);
  LegibleMedium legible(disk);  // in a commit, the user would be asked about a bad first sector
  return !resizer::isRaidMember(hasBadStart(disk) ? static_cast<Fdisk::SimpleDisk&>(legible) : disk, volumes);
}

/// Whether one of the partitions that were deleted since was formatted after the last use of a RAID that had the whole
/// disk. Without entries they are found as most disks have them: one behind the other, the logical ones a mebibyte
/// behind their tables. An older one may lie over sectors that the RAID has in use.
bool hasVolumeSinceRaid(Medium& medium) {
  constexpr unsigned mostPartitions = 128;
  const std::uint64_t mebibyte = mebibyteOf(medium);
  for (std::uint64_t start : {firstOnOldDisks, mebibyte}) {
    for (unsigned i = 0; i < mostPartitions; ++i) {
      auto volume = findVolumeAt(medium, start);
      if (!volume) volume = findVolumeAt(medium, start + mebibyte);
      if (!volume) break;
      const std::uint64_t birth = resizer::FindBirth(*volume).value_or(0);
      if (resizer::isRaidOlderThan(medium, birth) && !resizer::HasLostItsFolders(*volume)) return true;
      const std::uint64_t end = volume->start + std::max<std::uint64_t>(volume->fileSystemSize, 1);
      if (end <= volume->start || end > medium.lastSector()) break;
      start = (end + mebibyte - 1) / mebibyte * mebibyte;
    }
  }
  return false;
}

/// Whether a GPT that sector 0 doesn't name still has its first copy.
bool hasUnnamedGpt(stddisk& disk) {
  Medium medium(disk);
  const std::optional<Gpt> gpt = Gpt::read(medium);
  return gpt && gpt->isPrimaryGood();
}

/// Whether sector 0 has partitions without a type that may be in use, and would be lost with a new table.
bool hasTypelessPartitions(stddisk& disk, const MbrSector& sector) {
  return std::ranges::any_of(sector.entries, [&](const MbrEntry& entry) { return mayBeInUse(disk, entry, 0); });
}

/// Whether they stood beside a GPT that still has them: the entry for that has lost its type, too. An empty one may
/// have been left behind when the GPT changed. Where a boot loader has taken the GPT's place, the MBR is all that
/// counts.
bool wereInHybridMbr(stddisk& disk, const MbrSector& sector) {
  const auto coversGpt = [](const MbrEntry& entry) { return entry.lostItsType() && entry.start.value() == 1; };
  Medium medium(disk);
  if (std::ranges::none_of(sector.entries, coversGpt) || whatLiesBehind(sector, medium) == Behind::loader) return false;
  const std::optional<Gpt> gpt = Gpt::read(medium);
  const auto isInGpt = [&](const MbrEntry& entry) {
    const std::uint64_t first = entry.start.value(), end = first + entry.count.value();
    for (std::uint32_t slot = 0; slot < gpt->slots(); ++slot) {
      const GptEntry own = gpt->entry(slot);
      if (!own.isFree() && own.first.value() == first && own.last.value() + 1 >= end) return true;
    }
    return false;
  };
  return gpt && std::ranges::all_of(sector.entries, [&](const MbrEntry& entry) {
           return !mayBeInUse(disk, entry, 0) || isBlank(disk, entry.start.value()) || isInGpt(entry);
         });
}

/// A signature at the end alone may be that of the last partition. Some kinds of volumes clear the disk's start: they
/// are older than a GPT that is there, or that sector 0 names. But one that was put over them by mistake may leave them
/// whole, and was never filled.
bool isForeignVolume(stddisk& disk, bool isUnderGpt) {
  Medium medium(disk);
  const std::optional<Gpt> gpt = isUnderGpt ? Gpt::read(medium) : std::nullopt;
  constexpr std::string_view clearDiskStart[] = {"crypto_LUKS", "xfs", "btrfs", "f2fs"};
  // A medium would hide all of them behind one bad sector.
  LegibleMedium legible(disk);
  const auto signatures = resizer::findSignatures(legible, 0, disk.lastSector() + 1, resizer::LookAt::start);
  return std::ranges::any_of(signatures, [&](const std::string& signature) {
    const bool isOlder = gpt && std::ranges::count(clearDiskStart, signature) != 0 && isBorneOut(*gpt, medium);
    return !resizer::foreignKindOf(signature).empty() && !isOlder &&
           !(signature == "linux_raid_member" && isRaidGone(disk));
  });
}

/// Whether a partition that began where most do has taken the place of an ext or ReiserFS that had the whole disk.
/// These leave sector 0 to a table, and whoever partitions such a disk may leave their superblock. That the root folder
/// is gone proves nothing by itself: the volume may be damaged, or its journal tell where the folder is now.
bool isUnixVolumeGone(stddisk& disk) {
  Medium medium(disk);
  const std::optional<PartitionParameters> whole = findVolumeAt(medium, 0);
  return whole && (resizer::IsExtFamily(whole->type) || whole->type == resizer::FSType::reiserFs) &&
         resizer::HasLostItsFolders(*whole) && !findFirstVolumes(medium).empty();
}

bool holdsFileSystemFromStart(stddisk& disk) {
  if (!hasBadStart(disk)) return holdsWholeDiskFileSystem(disk) && !isUnixVolumeGone(disk);
  LegibleMedium legible(disk);  // see isRaidGone
  PartitionParameters volume;
  volume.drive = &legible;
  volume.sectorSize = disk.sectorSize();
  volume.size = disk.lastSector() + 1;
  volume.candidates = resizer::allTypes;
  const std::uint32_t failure = resizer::ProbePartition(volume).code();
  return volume.type != resizer::FSType::none && failure != resizer::ErrorCode::invalidPartitionSize;
}

DiskLayout readFrom(stddisk& disk, const MbrSector& sector) {
  const auto typeIs = [&](auto&& test) { return std::ranges::find_if(sector.entries, test, &MbrEntry::type); };
  const auto end = sector.entries.end();
  const bool namesGpt = sector.isSigned() && typeIs([](auto type) { return type == MbrEntry::protectiveType; }) != end;
  bool isUnderGpt = false;
  if (namesGpt) {
    Medium medium(disk);
    const std::optional<Gpt> gpt = Gpt::read(medium);
    if (gpt && isNamedDynamic(*gpt, disk)) return makeUnsupported(disk, dynamicDisk, MbrEntry::protectiveType);
    if (gpt && gpt->isPrimaryGood()) return readGpt(disk, *gpt, sector);
    isUnderGpt = gpt.has_value();
  } else if (looksLikeTable(sector)) {
    if (const auto covering = typeIs(coversDisk); covering != end) return makeUnsupported(disk, covering->type);
    LegibleMedium legible(disk);
    if (!resizer::findTableBesideMbr(legible).empty()) return readRaw(disk);
    if (isMbr(sector, disk.lastSector())) {
      disk.hadPartitions = true;
      return readMbr(disk, sector);
    }
  }
  if (!namesGpt) isUnderGpt = hasUnnamedGpt(disk);
  // A file system older than a table that was emptied is still there; its boot record isn't.
  const bool mayBeOfVolume = !sector.isSigned() || isBootRecord(sector) || (mayStartVolume(sector) && !isUnderGpt);
  if (mayBeOfVolume && holdsFileSystemFromStart(disk)) return readRaw(disk);
  // It may keep the boot record of a volume that is gone.
  const bool isTable = looksLikeTable(sector) && !namesGpt;
  if ((!isTable || mayBeOfVolume) && isForeignVolume(disk, isUnderGpt)) return readRaw(disk);
  if (isTable && hasTypelessPartitions(disk, sector))
    return wereInHybridMbr(disk, sector) ? planLayout(disk, sector, true) : readMbr(disk, sector);
  return planLayout(disk, sector, namesGpt);
}

/// The disk with another sector 0 in place of one that can't be read.
class WithStart : public LegibleMedium {
 public:
  WithStart(stddisk& disk, const MbrSector& start) : LegibleMedium(disk), start_(start) {}
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Read || first != 0) return LegibleMedium::io(operation, first, buffer, count);
    auto* bytes = static_cast<std::byte*>(buffer);
    std::fill_n(bytes, sectorSize(), std::byte{0});
    std::memcpy(bytes, &start_, sizeof start_);
    return count == 1 ? Common::Error() : LegibleMedium::io(operation, 1, bytes + sectorSize(), count - 1);
  }

 private:
  const MbrSector start_;
};

/// Whether the disk has the database of a dynamic one with an MBR. Nothing but that sector tells whether it has become
/// a basic one since.
bool hasDynamicDatabase(stddisk& disk) {
  MbrSector table{};
  table.bootSignature = MbrSector::goodSignature;
  table.entries[0].type = dynamicDisk;
  table.entries[0].place(1, std::min<std::uint64_t>(disk.lastSector(), UINT32_MAX), 0, disk.geometry());
  WithStart medium(disk, table);
  Fdisk::Ldm::LdmDisk found = Fdisk::Ldm::detectDiskStyle(disk.getNumber(), medium);
  return found.diskType == Fdisk::Ldm::LdmDiskType::Dynamic && ValidateDatabase(medium, found.heads).ok();
}

/// Whether the disk has the copy of a boot record, and the files of its volume lie where that began in sector 0.
bool holdsVolumeBySpareRecord(stddisk& disk) {
  constexpr std::uint64_t ofFat32 = 6, ofExFat = 12;
  for (const std::uint64_t place : {ofFat32, ofExFat, disk.lastSector()}) {
    Medium medium(disk);
    MbrSector record;
    if (place > disk.lastSector() || readTable(medium, place, record).failed() || !isBootRecord(record)) continue;
    WithStart whole(disk, record);
    const std::optional<PartitionParameters> volume = findVolumeAt(whole, 0);
    if (volume && !resizer::HasLostItsFolders(*volume)) return true;
  }
  return false;
}

/// Whether one of the volumes may have come after that, as far as they tell.
bool mayHaveSuccessor(stddisk& disk, const std::vector<PartitionParameters>& volumes) {
  LegibleMedium medium(disk);
  const std::optional<resizer::VolumeWithoutBootRecord> whole = resizer::findVolumeWithoutBootRecord(medium);
  const bool tells = whole && whole->lastUse != 0;
  return tells && std::ranges::any_of(volumes, [&](const PartitionParameters& volume) {
           const bool tellsUse = resizer::FindBirth(volume).has_value();  // FAT and exFAT tell how old their files are
           const resizer::RaidUse use{.last = tellsUse ? resizer::FindLastWrite(volume).value_or(0) : 0};
           return !use.isOlderThan(whole->lastUse);
         });
}

/// Whether the disk begins like an XFS: the header of its first group lies behind the superblock, which takes a sector
/// of 512 bytes or of 4 KiB. Where all that is gone, the first leaf of the tree of free space follows.
bool beginsLikeXfs(Medium& medium) {
  constexpr std::string_view magicOfFirstGroup("XAGF\0\0\0\1\0\0\0\0", 12), noneBefore("\xFF\xFF\xFF\xFF");
  return std::ranges::any_of(std::array{512u, 4096u}, [&](std::uint32_t size) {
    MbrSector sector;
    if (size % medium.sectorSize() != 0 || readTable(medium, size / medium.sectorSize(), sector).failed()) return false;
    const std::string_view bytes(reinterpret_cast<const char*>(&sector), sizeof sector);
    const bool isTree = bytes.starts_with("AB3B") || bytes.starts_with("ABTB");
    return bytes.starts_with(magicOfFirstGroup) || (isTree && bytes.substr(8).starts_with(noneBefore));
  });
}

/// Whether a volume of another kind, such as half a mirror, ends with its entry, and not before.
bool isBorneOutByForeign(const Gpt& gpt, stddisk& disk) {
  LegibleMedium medium(disk);
  const std::uint64_t reachOfSignatures = (192 << 10) / disk.sectorSize(), roundedOff = mebibyteOf(medium);
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    const std::uint64_t first = entry.first.value(), last = entry.last.value();
    if (entry.isFree() || first > last || last > disk.lastSector()) continue;
    // A LUKS tells no length, and its keys would take long to read.
    const auto signatures = resizer::findSignatures(medium, first, last + 1 - first, resizer::LookAt::head);
    if (signatures == std::vector<std::string>{"crypto_LUKS"}) continue;
    resizer::ForeignNotes notes;
    resizer::noteForeignVolumes(medium, first, std::min(first + reachOfSignatures, last + 1), notes);
    const auto fillsEntry = [&](const resizer::ForeignNotes::Volume& volume) {
      const std::uint64_t room = last + 1 - first;
      return volume.start == first && volume.length <= room && room - volume.length < roundedOff;
    };
    if (std::ranges::any_of(notes.volumes, fillsEntry)) return true;
  }
  return false;
}

/// Whether the first partition may be one of another kind or a logical one, which has its table there, and the search
/// would find the volume that began with the disk, to weigh both.
bool mayHaveForeignSuccessor(stddisk& disk) {
  LegibleMedium medium(disk);
  const auto isPartition = [&](std::uint64_t start) {
    MbrSector table;
    if (start > disk.lastSector() || readTable(medium, start, table).failed()) return false;
    const bool isOfLogical = looksLikeTable(table) && !isBootRecord(table) && isUsed(table.entries[0]);
    const std::uint64_t room = disk.lastSector() + 1 - start;
    return isOfLogical || !resizer::foreignKindOf(medium, start, room, resizer::LookAt::start).empty();
  };
  if (!isPartition(firstOnOldDisks) && !isPartition(mebibyteOf(medium))) return false;
  resizer::ForeignNotes notes;
  notes.examineWholeDisk(medium, false);
  return !notes.formerVolumes.empty();
}

/// Whether something lies over its second copy, or the start of one of its partitions. An MBR may have replaced the GPT
/// then.
bool isOverwritten(const Gpt& gpt, stddisk& disk) {
  LegibleMedium medium(disk);
  const std::uint64_t copy = gpt.backupHeader();
  if (copy != 0 && !holdsOnlyGptCopy(medium, copy, 1 + gpt.arraySectors(disk))) return true;
  for (std::uint32_t slot = 0; slot < gpt.slots(); ++slot) {
    const GptEntry entry = gpt.entry(slot);
    const std::uint64_t first = entry.first.value(), last = std::min(entry.last.value(), disk.lastSector());
    const bool holdsVolume = Fdisk::GptType::toMbrType(entry.type) != 0;  // a loader begins with anything
    if (entry.isFree() || !holdsVolume || first > last || isBlank(disk, first)) continue;
    const std::uint64_t count = last + 1 - first;
    if (resizer::findSignatures(medium, first, count, resizer::LookAt::start).empty()) return true;
  }
  return false;
}

/// Nobody knows what sector 0 says. What may still be in use stays as it is; all else counts as lost with it.
DiskLayout readWithoutStart(stddisk& disk) {
  if (hasDynamicDatabase(disk)) return makeUnsupported(disk, dynamicDisk);
  Medium medium(disk);
  const std::optional<Gpt> gpt = Gpt::read(medium);
  MbrSector sector{};
  const bool isInUse = gpt && gpt->isPrimaryGood() && !isDynamic(*gpt);
  const bool isSound = isInUse && (isBorneOut(*gpt, medium) || isBorneOutByForeign(*gpt, disk));
  if (!isSound || isOverwritten(*gpt, disk)) {
    // A partition may have taken the place of such a volume, or be older: the search weighs them.
    const std::vector<PartitionParameters> partitions = findFirstVolumes(medium);
    const bool isXfs = beginsLikeXfs(medium) && partitions.empty();
    const bool isOfWindows = holdsVolumeBySpareRecord(disk) && !mayHaveSuccessor(disk, partitions);
    return (isXfs || isOfWindows) && !mayHaveForeignSuccessor(disk) ? readRaw(disk) : readFrom(disk, sector);
  }
  sector.entries[0].type = MbrEntry::protectiveType;
  sector.entries[0].place(1, std::min<std::uint64_t>(disk.lastSector(), UINT32_MAX), 0, disk.geometry());
  return readGpt(disk, *gpt, sector);
}

void takeBootRecord(stddisk& disk, const MbrSector& sector) {
  const auto& record = sector.hiddenTypes;
  const bool isThere = record.isValid() && record.drive >= 0x80;
  disk.setHasAdvancedBootRecord(isThere);
  AdvancedBootRecord& own = disk.getAdvancedBootRecord() = {};
  if (isThere) own = {record.loaderSector.value(), record.drive, record.modes[0], record.modes[1]};
  if (record.isValid()) own.storedTypes = record.storedTypes;
}

/// 0 for one whose database can't be read.
std::uint64_t readGroupStamp(stddisk& disk) {
  Medium medium(disk);
  Fdisk::Ldm::DatabaseHeads heads = Fdisk::Ldm::detectDiskStyle(disk.getNumber(), medium).heads;
  return ValidateDatabase(medium, heads).ok() ? heads.vmdb.timestamp.value() : 0;
}

// Whether two layouts of a disk say the same.
bool sameLayout(stddisk& disk, const DiskLayout& a, const DiskLayout& b) {
  HolderEnumerator walkA(disk, walkOnly, &a), walkB(disk, walkOnly, &b);
  for (bool more = true; more;) {
    more = walkA.next();
    if (more != walkB.next() || (more && !walkA.isSameItem(walkB))) return false;
  }
  return layoutStatesEqual(a, b);
}

}  // namespace

bool isLeftByMember(stddisk& disk) {
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isPartition()) return false;
  }
  if (disk.hadPartitions) return false;
  // One that the queue has changed is new, or had partitions.
  const MbrTableHolder* table = disk.getMbrTableHolder();
  const bool isOnDisk = table && table->unwritten == MbrTableHolder::Unwritten::nothing;
  if (disk.getLayout().state.origin != TableOrigin::planned && !isOnDisk) return false;
  Medium medium(disk);
  return Fdisk::Format::isLeftByMember(medium) && !hasVolumeSinceRaid(medium);
}

DiskLayout readTables(stddisk& disk) {
  Medium medium(disk);
  MbrSector sector{};
  Common::Error error = readTable(medium, 0, sector);
  bool isGone = error.failed() && !isReadable(disk);
  if (error.failed() && !isGone && !hasBadStart(disk)) {
    // The disk may only have been away for a moment.
    error = readTable(medium, 0, sector);
    const std::uint64_t count = error.failed() ? measureBadStart(disk) : 0;
    isGone = count != 0 && !isReadable(disk);
    if (count != 0 && !isGone) disk.noteBadStart(count, error);
  }
  if (isGone) {
    DiskLayout unread;
    unread.state.error = error;
    return unread;
  }
  DiskLayout layout = error.ok() ? readFrom(disk, sector) : readWithoutStart(disk);
  layout.state.isStartUnread = error.failed();
  layout.state.signature = sector.diskSignature.value();
  if (layout.state.coveringType == dynamicDisk) layout.state.groupStamp = readGroupStamp(disk);
  layout.state.isHeld = disk.isHeldAsWhole();
  return layout;
}

Common::Error readDiskLayout(stddisk& disk, bool reset) {
  const std::uint32_t nextId = holderIds().rewindableNext;
  DiskLayout layout = readTables(disk);
  Medium medium(disk);
  MbrSector sector;
  if (layout.state.error.ok() && readTable(medium, 0, sector).ok()) takeBootRecord(disk, sector);
  if (!reset && sameLayout(disk, layout, disk.getLayout())) {
    holderIds().rewindableNext = nextId;
    disk.getLayout().state = layout.state;
    return layout.state.error;
  }
  disk.resetHolders();
  disk.getLayout() = std::move(layout);
  return disk.getLayout().state.error;
}

bool isLayoutOnDisk(stddisk& disk, const DiskLayout& expected) {
  if (hasBadStart(disk)) std::ignore = disk.tryStartAgain();
  const std::uint32_t nextId = holderIds().rewindableNext;
  const DiskLayout layout = readTables(disk);
  holderIds().rewindableNext = nextId;
  return layout.state.error.ok() && layout.state.groupStamp == expected.state.groupStamp &&
         layout.state.isStartUnread == expected.state.isStartUnread && sameLayout(disk, layout, expected);
}

bool isSavedLayoutOnDisk(stddisk& disk) { return isLayoutOnDisk(disk, disk.getLayout(savedLayout)); }
