#include "engine/model/lost_volumes.h"

#include <algorithm>
#include <span>

#include "engine/model/gpt_copies.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/table_io.h"
#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"

static bool overlap(const LostVolume& a, const LostVolume& b) {
  return rangesOverlap(a.first, a.count, b.first, b.count);
}

/// Of a foreign one: whether the user wants something back that lies in its place. The automatic way takes nothing
/// doubtful.
static bool isTurnedDown(const stddisk& disk, const LostVolume& volume) {
  return std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& other) {
    return other.isChosen && other.standing != LostVolume::certain && overlap(volume, other);
  });
}

/// Of a foreign one that tells its length: whether a partition of the table begins in it. That has overwritten it.
static bool hasPartitionIn(const stddisk& disk, const LostVolume& volume) {
  return volume.standing == LostVolume::foreign && std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& other) {
           return other.count == 0 && volume.holds(other.first);
         });
}

bool mayHoldTable(const stddisk& disk, std::uint64_t sector, std::uint64_t start) {
  const std::vector<LostVolume>& volumes = disk.lostVolumes;
  const auto partition = std::ranges::find(volumes, start, &LostVolume::first);
  const bool isOldTable = partition != volumes.end() && partition->oldTable == sector;
  // Whoever wants it back says that it was a partition.
  const bool isWanted = isOldTable && partition->isChosen && partition->standing != LostVolume::certain;
  const bool isWhereLoadersLie = sector < (1u << 20) / disk.sectorSize();
  if (isWhereLoadersLie && !isOldTable && !volumes.empty()) return false;
  return std::ranges::none_of(volumes, [&](const LostVolume& volume) {
    if (!volume.holds(sector)) return false;
    const bool hasLost = volume.standing == LostVolume::overwritten || volume.isLeftOut ||
                         (volume.isForeign() && (isWanted || isTurnedDown(disk, volume))) ||
                         hasPartitionIn(disk, volume);
    if (isOldTable && hasLost) return false;
    return volume.isForeign() || !volume.holds(start);
  });
}

std::uint64_t nextLostVolume(const stddisk& disk, std::uint64_t from) {
  std::uint64_t next = disk.lastSector() + 1;
  for (const LostVolume& volume : disk.lostVolumes) {
    if (volume.first < from || volume.standing == LostVolume::overwritten) continue;
    next = std::min(next, volume.oldTable >= from ? volume.oldTable : volume.first);
  }
  return next;
}

bool isDoubted(const stddisk& disk, std::uint64_t start) {
  return std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& volume) {
    return volume.first == start && volume.standing != LostVolume::certain;
  });
}

// What is written over.

/// What can't be read may be anything. Of what has gone with a bad first sector the user is told anyway.
static bool holdsRemainsOfGpt(stddisk& disk, const holder& copy) {
  Medium medium(disk);
  const std::uint32_t sectorSize = disk.sectorSize();
  const std::uint64_t end = copy.first + copy.count;
  std::uint64_t rest = copy.first;
  while (rest < std::min<std::uint64_t>(end, usualPhysicalSize / sectorSize) && medium.knownFailureAt(rest).failed())
    ++rest;
  if (rest == end) return true;
  Fdisk::AlignedBuffer bytes((end - rest) * sectorSize);
  return medium.io(IoOp::Read, rest, bytes.data(), bytes.size() / sectorSize).ok() &&
         Fdisk::Format::areRemainsOfGpt({bytes.data(), bytes.size()});
}

/// A table that is in use may look like that of a disk, and have garbage in its last two entries.
static bool holdsRemainsOfTable(stddisk& disk, std::uint64_t sector, bool isInUse) {
  Medium medium(disk);
  Fdisk::Format::MbrSector table;
  if (readTable(medium, sector, table).failed()) return sector == 0 && disk.getLayout().state.isStartUnread;
  if (sector == 0) return hasOnlyEntries(table);  // its other bytes stay
  const auto isZero = [](std::byte byte) { return byte == std::byte{0}; };
  const auto isEntry = [](const Fdisk::Format::MbrEntry& entry) { return entry.status == 0 || entry.status == 0x80; };
  if (isInUse && table.isSigned() && isEntry(table.entries[0]) && isEntry(table.entries[1])) return true;
  return (looksLikeTable(table) && !isTableOfDisk(table)) ||
         std::ranges::all_of(std::as_bytes(std::span(&table, 1)), isZero);
}

static bool liesInForeignVolume(const stddisk& disk, std::uint64_t sector) {
  return std::ranges::any_of(disk.lostVolumes,
                             [&](const LostVolume& volume) { return volume.isForeign() && volume.holds(sector); });
}

bool replacesForeignBytes(stddisk& disk) {
  const DiskLayout& layout = disk.getLayout();
  bool hasPartitions = false;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const auto* table = dynamic_cast<const MbrTableHolder*>(walk.current());
    const bool isNew = table && table->unwritten == MbrTableHolder::Unwritten::newTable;
    // An entry can lead anywhere, so the disk's own table may be none.
    const bool isChanged = table && !table->isRootTable() && table->unwritten != MbrTableHolder::Unwritten::nothing;
    if (isNew && liesInForeignVolume(disk, table->first)) return true;
    if ((isNew || isChanged) && !holdsRemainsOfTable(disk, table->first, !isNew)) return true;
    hasPartitions |= walk.current()->isPartition();
  }
  if (!hasPartitions || layout.state.origin != TableOrigin::planned) return false;
  const GptTableHolder* gpt = layout.gpt();
  return !holdsRemainsOfTable(disk, 0, true) ||
         (gpt &&
          !(holdsRemainsOfGpt(disk, *gpt) && (placeInFront(disk) != 0 || holdsRemainsOfGpt(disk, *gpt->backup))));
}
