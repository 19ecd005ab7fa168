/*
 * Turns a file system found on a disk into a partition that can hold it, then has that partition
 * made or checked. choosePlacement settles length, table sector, type and kind in a Placement,
 * which names the disk by number, so putBack and tryToPutBack look the disk up anew. Both begin
 * with the chosen kind and may turn to the other one. putBack also writes what was really made
 * into the Placement, so a later call starts from that.
 */
#include "engine/planning/placement.h"

#include "engine/file_system_types.h"
#include "engine/model/align.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "fdisk/gpt_types.h"

using Common::Error;
namespace FSType = resizer::FSType;

// Old partitioning programs counted in cylinders of 255 heads with 63 sectors, whatever the disk's geometry.
static constexpr std::uint64_t cylinder = 16065, track = 63;

// Null if the sector is in no free area. The start is compared first, so the unsigned subtraction
// can't wrap.
const holder* findFreeArea(const stddisk& disk, std::uint64_t sector) {
  const holder* item = disk.holders.head;
  while (item && !(item->isFreeSpace() && sector >= item->first && sector - item->first < item->count)) {
    item = item->link.next;
  }
  return item;
}

/// What partitions that begin at the sector end at a multiple of.
static std::uint64_t unitOf(std::uint64_t start, std::uint32_t sectorSize) {
  // With 512-byte sectors these are 2048 and 128. The order of the tests counts: sector 0 fits
  // every unit and gets the mebibyte, while sector 63 gets the cylinder.
  const std::uint64_t mebibyte = (1 << 20) / sectorSize, small = (64 << 10) / sectorSize;
  if (start % mebibyte == 0) return mebibyte;
  if (start % cylinder == 0 || start % cylinder == track) return cylinder;
  return start % small == 0 ? small : 1;
}

bool isUsualStart(std::uint64_t start, std::uint32_t sectorSize) {
  const std::uint64_t unit = unitOf(start, sectorSize);
  return unit == cylinder || unit == (1 << 20) / sectorSize;
}

// Tries the old MBR entry's length, then the old GPT entry's, and only then works one out from the
// file system. No result is below what the file system needs, even where the room is too small, so
// a length from here is no proof that it fits.
static std::uint64_t chooseLength(stddisk& disk, const holder& freeArea, const VolumeRecord& found,
                                  std::uint64_t nextOccupied) {
  const PartitionParameters& volume = found.parameters;
  const std::uint64_t start = volume.start, areaEnd = freeArea.first + freeArea.count;
  // File systems of some types end a little before their partition.
  const std::uint64_t needed = std::max(volume.fileSystemSize, volume.bootSectorSize);
  // A GPT's second copy makes way only for a file system, and not for the rest of its partition.
  const DiskLayout& layout = disk.getLayout();
  const bool hasGpt = layout.state.origin == TableOrigin::disk && layout.gpt();
  const bool isWayMade = !hasGpt || start + needed > areaEnd;
  const std::uint64_t farthestEnd = isWayMade ? getLastSectorFor(freeArea) + 1 : areaEnd;
  nextOccupied = std::min(nextOccupied, nextLostVolume(disk, start + needed));
  // Ends are exclusive here, so a partition may stop exactly where the next one begins.
  const auto isPossible = [&](std::uint64_t length) {
    return length >= needed && start + length <= std::min(farthestEnd, nextOccupied);
  };
  if (found.oldTable && isPossible(found.oldTable->length)) {
    // An older MBR knows of no GPT.
    const bool hitsGptCopy =
        getStyleToBe(disk) == layoutGpt && start + needed <= areaEnd && start + found.oldTable->length > areaEnd;
    // Say the area ends at 1000 and the start is 100. If 800 sectors are needed, an old length of
    // 950 is passed over, since only the partition's tail would cross the end. If 950 are needed,
    // the file system itself crosses it and the old length stands.
    if (!hitsGptCopy) return found.oldTable->length;
  }
  const GptSlot* oldEntry = isGptRefuted(disk) ? nullptr : findOldEntry(disk, start);
  if (oldEntry && isPossible(oldEntry->last + 1 - start)) return oldEntry->last + 1 - start;
  if (volume.type == FSType::ntfs || volume.type == FSType::exFat) return needed;

  const std::uint64_t unit = unitOf(start, disk.sectorSize());
  // Rounds the end up, not the length. Start 2048 with 10000 sectors needed gives end 12288 and
  // length 10240; start 63 with 16000 needed gives end 16065 and length 16002.
  const std::uint64_t end = (start + needed + unit - 1) / unit * unit;
  // Only a file system that ends past the area itself may take the room behind it.
  const std::uint64_t reach = start + needed > areaEnd ? farthestEnd : areaEnd;
  return std::max(std::min({end, reach, nextOccupied}) - start, needed);
}

// Without a usable old table sector it is the one just before the volume, or the area's first if
// the volume begins there: in an area from 2048, start 4096 gives 4095 and start 2048 gives 2048.
static std::uint64_t chooseTableStart(const holder& freeArea, const VolumeRecord& found) {
  const std::uint64_t start = found.parameters.start;
  if (found.oldTable && found.oldTable->sector >= freeArea.first) return found.oldTable->sector;
  // Farther away may be the end of a neighbour that is still lost.
  return std::max(freeArea.first, start - 1);
}

static std::uint8_t chooseType(const stddisk& disk, const VolumeRecord& found, std::uint64_t length) {
  const PartitionParameters& volume = found.parameters;
  if (found.oldTable && mbrTypeMatchesFileSystemKind(volume.type, found.oldTable->type)) return found.oldTable->type;
  const Geometry& geometry = disk.geometry();
  // The last sector that CHS values can name, as 1023 is the highest cylinder their ten bits hold.
  // With 255 heads and 63 sectors that is 16450559.
  const std::uint64_t reach = chsToLba({geometry.sectorsPerTrack, geometry.lastHead, 1023}, geometry);
  const std::uint32_t flags = volume.type == FSType::fat16 ? volume.typeValue2 : 0;
  const bool isPastReach = volume.start + length - 1 > reach;
  // Programs that don't count in cylinders give every FAT32 the type that does without them.
  const bool isLba =
      isPastReach || (volume.type == FSType::fat32 && unitOf(volume.start, disk.sectorSize()) != cylinder);
  const std::uint8_t type = fileSystemKindToMbrType(static_cast<std::int32_t>(volume.type), isLba, length, flags);
  return type ? type : 0x83;  // type 0 would be no partition
}

// False on a disk without an MBR holder or an extended entry.
bool isInExtendedPartition(const stddisk& disk, std::uint64_t sector) {
  const MbrTableHolder* mbr = disk.getMbrTableHolder();
  const MbrTableHolder::Entry* extended = mbr ? mbr->extendedEntry() : nullptr;
  return extended && sector >= extended->table->first && sector - extended->table->first < extended->raw.count.value();
}

// Also true if neither kind is allowed.
bool allowsOneKindOnly(const stddisk& disk, std::uint64_t sector) {
  constexpr std::uint32_t logical = 0, primary = 2;
  constexpr AlignmentSetting anywhere{0, unitSector};
  return isInExtendedPartition(disk, sector) || !diskAllowsAlignment(disk, logical, anywhere) ||
         !diskAllowsAlignment(disk, primary, anywhere);
}

Placement choosePlacement(stddisk& disk, const holder& freeArea, const VolumeRecord& found, std::uint64_t nextOccupied,
                          std::optional<bool> isPrimary) {
  Placement placement;
  placement.disk = disk.getNumber();
  placement.start = found.parameters.start;
  placement.length = chooseLength(disk, freeArea, found, nextOccupied);
  placement.tableStart = chooseTableStart(freeArea, found);
  // Needs the length chosen above, because the type depends on where the partition ends.
  placement.mbrType = chooseType(disk, found, placement.length);
  if (getStyleToBe(disk) == layoutGpt) {
    placement.isPrimary = true;
  } else if (isInExtendedPartition(disk, placement.start)) {
    placement.isPrimary = false;
  } else {
    // The caller's wish counts only here, where both kinds are conceivable. Without one, a volume
    // with an old table becomes logical.
    placement.isPrimary = isPrimary ? *isPrimary : !found.oldTable;
  }
  return placement;
}

// Shared by the check and the creation, so both ask for the same thing.
static CreateRequest requestFor(const Placement& placement) {
  CreateRequest request;
  request.value102 = anySlot;
  request.primary = placement.isPrimary;
  request.mbrType = placement.mbrType;
  request.letter = placement.letter;
  return request;
}

// Only a logical partition has a table sector of its own; for a primary one the start stands in.
static std::uint64_t tableOf(const Placement& placement) {
  return placement.isPrimary ? placement.start : placement.tableStart;
}

static Placement asOtherKind(Placement placement) {
  placement.isPrimary = !placement.isPrimary;
  return placement;
}

// Null means nothing was made. If both kinds are refused, the reason stays that of the kind chosen
// first; it is cleared if the second kind succeeds.
holder* putBack(Placement& placement, bool direct, Error& reason) {
  stddisk* disk = findDiskByNumber(placement.disk);
  if (!disk) return nullptr;
  const auto create = [&](const Placement& place, Error& refusal) {
    return createPartitionFromRequest(place.start, tableOf(place), place.length, *disk, requestFor(place), direct,
                                      &refusal);
  };
  holder* created = create(placement, reason);
  // What is written is what was shown before.
  if (!created && !direct) {
    Error sameAgain;
    created = create(asOtherKind(placement), sameAgain);
    if (created) reason = {};
  }
  if (!created) return nullptr;
  // The kind may have been switched and the length may differ from the one asked for, so both are
  // taken from the partition made.
  placement.isPrimary = created->isPrimary();
  placement.length = created->count;
  return created;
}

// Changes neither the placement nor its kind. Success means that at least one kind would do;
// otherwise the first kind's refusal is returned.
Error tryToPutBack(const Placement& placement) {
  stddisk* disk = findDiskByNumber(placement.disk);
  const auto check = [&](const Placement& place) {
    return checkPartitionRequest(place.start, tableOf(place), place.length, *disk, requestFor(place));
  };
  Error refusal = check(placement);
  return refusal.ok() || check(asOtherKind(placement)).ok() ? Error() : refusal;
}
