#include "engine/model/lost_volumes.h"

#include <algorithm>
#include <span>

#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/table_io.h"
#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"
#include "fdisk/gpt_types.h"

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

// A GPT on a disk without a table.

std::vector<SectorRange> partitionsBesideGpt(const stddisk& disk) {
  using Fdisk::Format::MbrEntry;
  const DiskLayout& asRead = disk.getLayout(2);
  const bool isLost = asRead.state.origin == TableOrigin::planned;
  std::vector<SectorRange> partitions;
  if (!asRead.gpt() || (isLost && !asRead.state.namesGpt)) return partitions;
  const auto add = [&](const MbrEntry& raw, std::uint64_t tableSector) {
    const std::uint64_t first = tableSector + raw.start.value(), count = raw.count.value();
    // Windows goes by the MBR alone: it may have made a partition longer there, or put one over others of the GPT. One
    // that is still empty has overwritten nothing of what begins in it.
    const auto isThere = [&](const GptSlot& slot) {
      if (!slot.inUse || slot.first > first || slot.last < first) return false;
      return slot.last + 1 >= first + count || (slot.first != first && !isBlank(*asRead.mbrTable->disk, slot.first));
    };
    const bool isPartition = raw.type != 0 && raw.type != MbrEntry::protectiveType && !raw.isLink();
    if (!isPartition || first == tableSector || first > disk.lastSector() || count == 0) return;
    if (isLost || std::ranges::none_of(asRead.gpt()->table->slots, isThere))
      partitions.emplace_back(first, first + count);
  };
  for (const MbrTableHolder::Entry& entry : asRead.mbrTable->getEntries()) {
    add(entry.raw, 0);
    if (!entry.raw.isLink()) continue;
    Medium medium(*asRead.mbrTable->disk);
    for (const Fdisk::Format::ExtendedTable& logical :
         Fdisk::Format::readExtendedTables(medium, entry.raw.start.value(), entry.raw.count.value())) {
      // Old systems left garbage in the last two slots.
      for (const MbrEntry& raw : std::span(logical.table.entries).first(2)) add(raw, logical.sector);
    }
  }
  return partitions;
}

/// Of each copy, with its header.
static std::uint64_t gptSectors(const stddisk& disk) { return 1 + (16384 + disk.sectorSize() - 1) / disk.sectorSize(); }

static bool reachesBackup(const stddisk& disk, const LostVolume& volume) {
  const std::uint64_t backup = disk.lastSector() + 1 - gptSectors(disk);
  // One without an end was followed no farther than to the place of the backup.
  return volume.standing == LostVolume::foreignWithoutEnd ? volume.end() >= backup : volume.end() > backup;
}

bool hasPartitionOverGptCopy(const stddisk& disk) {
  const GptTableHolder* gpt = disk.getLayout(0).gpt();
  const auto isThere = [&](const GptSlot& slot) {
    return slot.inUse && slot.last > disk.lastSector() - gptSectors(disk);
  };
  return gpt && std::ranges::any_of(gpt->table->slots, isThere);
}

bool isEndTaken(const stddisk& disk) {
  // The others were followed no farther than the free area goes.
  const auto mayReach = [&](const LostVolume& one) {
    return reachesBackup(disk, one) || (one.isForeign() && one.end() > disk.lastSector() - gptSectors(disk));
  };
  return std::ranges::any_of(disk.lostVolumes, mayReach) || hasPartitionOverGptCopy(disk);
}

bool keepsCopyInFront(const stddisk& disk) {
  const std::uint64_t header = disk.getLayout(2).state.copyInFront;
  const GptTableHolder* gpt = disk.getLayout(0).gpt();
  return header != 0 && gpt && isEndTaken(disk) && std::ranges::none_of(gpt->table->slots, [&](const GptSlot& slot) {
           return slot.inUse && slot.first <= header && slot.last > header - gptSectors(disk);
         });
}

static bool liesWhereGptDoes(const stddisk& disk, const LostVolume& volume) {
  if (volume.standing == LostVolume::overwritten && !volume.isChosen) return false;
  return volume.first <= gptSectors(disk) || reachesBackup(disk, volume);
}

/// An MBR isn't an alternative there.
static bool isTooLargeForMbr(const stddisk& disk) { return disk.lastSector() > mbrLimit; }

bool hasRoomForGpt(const stddisk& disk) {
  const auto isInTheWay = [&](const LostVolume& volume) {
    // On a disk that had a GPT, the last volume ended in front of its backup.
    const bool endsInTime =
        disk.former.wasGpt && volume.standing == LostVolume::foreignWithoutEnd && volume.first > gptSectors(disk);
    return liesWhereGptDoes(disk, volume) && !endsInTime;
  };
  return disk.getLayout(0).state.mayBeGpt &&
         (isTooLargeForMbr(disk) || std::ranges::none_of(disk.lostVolumes, isInTheWay));
}

static bool isWhole(const LostVolume& volume) {
  return volume.standing == LostVolume::certain || volume.standing == LostVolume::foreign;
}

/// An extended table leads to it, so it was a partition of an MBR, whatever else lies there.
static bool wasLogical(const LostVolume& volume) {
  return volume.standing == LostVolume::doubted && volume.oldTable != 0;
}

/// Most disks have had a partition at the same start: it proves nothing if another one begins in the rest of the entry.
static bool bearsOut(const stddisk& disk, const LostVolume& volume, const GptSlot& entry) {
  if (!entry.inUse || volume.first != entry.first) return false;
  if (volume.standing == LostVolume::foreignWithoutEnd) return true;
  const std::uint64_t rest = isWhole(volume) || volume.isChosen ? volume.end() : volume.first + 1;
  return volume.end() <= entry.last + 1 && std::ranges::none_of(disk.lostVolumes, [&](const LostVolume& other) {
           return (isWhole(other) || wasLogical(other)) && other.first >= rest && other.first <= entry.last;
         });
}

bool isGptRefuted(const stddisk& disk, unsigned index) {
  const DiskLayout& layout = disk.getLayout(index);
  if (!layout.gpt() || !layout.state.isStrayGpt || layout.state.origin != TableOrigin::planned) return false;
  const std::vector<GptSlot>& entries = layout.gpt()->table->slots;
  std::vector<LostVolume> witnesses, others;
  for (const LostVolume& volume : disk.lostVolumes) {
    if (volume.isContested && !volume.isChosen) continue;
    // No entry names the volumes of a dynamic disk.
    if (volume.standing != LostVolume::certain && endOfLostDynamicRoom(layout, volume.first) != 0) continue;
    // One inside another volume, or without its folders, may be as old as the GPT.
    const bool isInside = std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& other) {
      const bool counts = isWhole(other) && (!other.isContested || other.isChosen);
      return counts && other.first < volume.first && other.holds(volume.first);
    });
    const bool isSound = isWhole(volume) || volume.standing == LostVolume::foreignWithoutEnd;
    // Sector 0 knows of no GPT, so a partition of an MBR outweighs a foreign volume that it overlaps only in part.
    const bool isOutweighed =
        volume.standing == LostVolume::foreign && std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& other) {
          return wasLogical(other) && other.first < volume.first && other.end() > volume.first &&
                 other.end() < volume.end();
        });
    const bool isWitness = volume.isChosen || (isSound && !isInside && !isOutweighed);
    const auto isBorneOut = [&](const GptSlot& entry) { return isWitness && bearsOut(disk, volume, entry); };
    (std::ranges::any_of(entries, isBorneOut) ? witnesses : others).push_back(volume);
  }
  // What lies wholly in a foreign volume may be a file there, also when the user wants it back.
  const auto isOverruled = [&](const LostVolume& witness) {
    return std::ranges::any_of(others, [&](const LostVolume& rival) {
      const bool mayBeFile = witness.isForeign() && rival.first >= witness.first && rival.end() <= witness.end();
      return rival.isChosen && !mayBeFile && overlap(witness, rival);
    });
  };
  std::erase_if(witnesses, isOverruled);
  const auto meetsChosenWitness = [&](const LostVolume& volume) {
    return std::ranges::any_of(witnesses, [&](const LostVolume& one) { return one.isChosen && overlap(volume, one); });
  };
  // Under any table the first partition begins there: without an end, it speaks for its own entry alone.
  const std::uint64_t firstMebibyte = (1 << 20) / disk.sectorSize();
  const bool isGptBorneOut = std::ranges::any_of(witnesses, [&](const LostVolume& witness) {
    return witness.standing != LostVolume::foreignWithoutEnd || witness.first != firstMebibyte;
  });
  if (!isGptBorneOut && !layout.state.mayBeGpt) return true;
  const GptTableHolder* asRead = disk.getLayout(2).gpt();
  const bool lostItsEntries = asRead && std::ranges::none_of(asRead->table->slots, &GptSlot::inUse);
  // The GPT of a smaller disk was never at the end of this one, so it doesn't show what reaches there to be older. One
  // whose own partition ends there has its second copy in front.
  const bool wouldTakeEnd = layout.state.isOfSmallerDisk && !hasPartitionOverGptCopy(disk) && !keepsCopyInFront(disk);
  return std::ranges::any_of(others, [&](const LostVolume& volume) {
    const auto contradicts = [&](const GptSlot& entry) {
      return entry.inUse && entry.first < volume.end() && entry.last >= volume.first &&
             std::ranges::none_of(witnesses, [&](const LostVolume& one) { return bearsOut(disk, one, entry); });
    };
    // Whatever makes a partition's volume writes over the start of an older one: the longer one is newer than its
    // entry. But nothing is ever written to a reserved one.
    const auto cutsOff = [&](const GptSlot& entry) {
      const bool isReserved = entry.type == Fdisk::GptType::microsoftReserved && !volume.isChosen;
      return entry.inUse && !isReserved && entry.first == volume.first && entry.last + 1 < volume.end();
    };
    if (isWhole(volume) && std::ranges::any_of(entries, cutsOff)) return true;
    // Entries that are lost were written over, by what lies there now.
    const bool counts = volume.standing != LostVolume::doubted || volume.isChosen || lostItsEntries ||
                        (wouldTakeEnd && reachesBackup(disk, volume));
    if (counts && liesWhereGptDoes(disk, volume) && !meetsChosenWitness(volume)) return true;
    return !isGptBorneOut && (isWhole(volume) || volume.isChosen) && std::ranges::any_of(entries, contradicts);
  });
}

std::uint32_t getStyleToBe(const stddisk& disk, unsigned layout) {
  const bool staysGpt = isTooLargeForMbr(disk) || disk.getLayout(layout).state.namesGpt;
  return isGptRefuted(disk, layout) && !staysGpt ? std::uint32_t{layoutMbr} : disk.getLayoutStyle(layout);
}

// What is written over.

/// What can't be read may be anything.
static bool holdsRemainsOfGpt(Medium& medium, const holder& copy) {
  const std::size_t size = copy.count * medium.sectorSize();
  Fdisk::AlignedBuffer bytes(size);
  return medium.io(IoOp::Read, copy.first, bytes.data(), copy.count).ok() &&
         Fdisk::Format::areRemainsOfGpt({bytes.data(), size});
}

/// A table that is in use may look like that of a disk, and have garbage in its last two entries.
static bool holdsRemainsOfTable(Medium& medium, std::uint64_t sector, bool isInUse) {
  Fdisk::Format::MbrSector table;
  if (readTable(medium, sector, table).failed()) return false;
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
  const DiskLayout& layout = disk.getLayout(0);
  Medium medium(disk);
  bool hasPartitions = false;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const auto* table = dynamic_cast<const MbrTableHolder*>(walk.current());
    const bool isNew = table && table->unwritten == MbrTableHolder::Unwritten::newTable;
    // An entry can lead anywhere, so the disk's own table may be none.
    const bool isChanged = table && !table->isRootTable() && table->unwritten != MbrTableHolder::Unwritten::nothing;
    if (isNew && liesInForeignVolume(disk, table->first)) return true;
    if ((isNew || isChanged) && !holdsRemainsOfTable(medium, table->first, !isNew)) return true;
    hasPartitions |= walk.current()->isPartition();
  }
  if (!hasPartitions || layout.state.origin != TableOrigin::planned) return false;
  const GptTableHolder* gpt = layout.gpt();
  return !holdsRemainsOfTable(medium, 0, true) ||
         (gpt && !(holdsRemainsOfGpt(medium, *gpt) && holdsRemainsOfGpt(medium, *gpt->backup)));
}
