/*
 * Finds the reserved and metadata partitions in a disk's GPT, and makes the partitions that a
 * dynamic disk needs. The lookups read the given portions and change nothing. For a new reserved
 * partition a place is chosen first, from the layer of the partition table's driver, and the
 * request then goes to that same driver. Sizes and places count sectors.
 */
#include "fdisk/ldm/driver/gpt_partitions.h"

#include <algorithm>

#include "fdisk/core/keys.h"
#include "fdisk/core/locations.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/driver/partition_matching.h"

namespace Fdisk::Ldm {

/// Null without a partition of this type.
static const GptLocation* findPartition(std::uint32_t diskId, const PortionMap& portions, const Common::Guid& type) {
  const PSPortion* found =
      findGptPortion(diskId, portions, {type, 0, 0, GptCriteria::hasType | GptCriteria::isPartition});
  return found ? found->locationAs<GptLocation>() : nullptr;
}

bool HasMsrPartition(std::uint32_t diskId, const PortionMap& portions) {
  return findPartition(diskId, portions, GptType::microsoftReserved);
}

std::uint64_t GetMsrEnd(std::uint32_t diskId, const PortionMap& portions) {
  // At least 2304 sectors: 2048 for the database that is cut from the end, and 256 that stay with
  // the partition. A partition of 2303 sectors gives 0.
  constexpr std::uint64_t smallest = databaseSectors + 256;
  const GptLocation* reserved = findPartition(diskId, portions, GptType::microsoftReserved);
  return reserved && reserved->size >= smallest ? reserved->start + reserved->size : 0;
}

std::uint64_t GetLdmMetadataStart(std::uint32_t diskId, const PortionMap& portions) {
  const GptLocation* metadata = findPartition(diskId, portions, GptType::ldmMetadata);
  return metadata ? metadata->start : 0;
}

static Extent placeOfMsrPartition(const Disk& disk, const PortionMap& portions) {
  // With sectors of 512 bytes a mebibyte is 2048 of them. A disk below 16 GiB asks for 32 MiB,
  // which is 65536 sectors, a larger one for 128 MiB.
  constexpr std::uint64_t mebibyte = (1 << 20) / sectorSize, largeDisk = 16384 * mebibyte;
  const std::uint64_t sectors = disk.properties.get(Keys::advancedLocus).lastSector + 1;
  const std::uint64_t size = (sectors < largeDisk ? 32 : 128) * mebibyte;
  std::vector<const PSPortion*> all;
  for (const auto& [id, portion] : portions) {
    const auto* location = portion.locationAs<GptLocation>();
    if (location && location->diskId == disk.id()) all.push_back(&portion);
  }
  // The map is ordered by portion id, not by place, so the first and last portion of the disk are
  // known only after this sort.
  std::ranges::sort(all, {}, [](const PSPortion* portion) { return portion->location().place().start; });
  if (all.empty()) throw Error(ErrorCode::ldmNoReservedPartition);
  const auto& first = *all.front()->locationAs<GptLocation>();
  if (all.front()->freeSpace && first.size >= size) return {first.start, size};
  const auto& last = *all.back()->locationAs<GptLocation>();
  if (!all.back()->freeSpace || last.size < databaseSectors) throw Error(ErrorCode::ldmNoReservedPartition);
  // The end of the disk may give less than was asked, down to databaseSectors. Of 100000 free
  // sectors from 1000000 on, 65536 are taken from 1034464; of only 5000, all are.
  const std::uint64_t taken = std::min(size, last.size);
  return {last.start + last.size - taken, taken};
}

Extent CreateMsrPartition(const Disk& disk, PSDriver& tables) {
  const Extent place = placeOfMsrPartition(disk, tables.GetLayer());
  if (place.size > databaseSectors) {
    throwIfFailed(CreateLdmGptPartition(tables, disk.id(), place.start, place.size, LdmGptPartition::reserved));
  }
  return place;
}

Common::Error CreateLdmGptPartition(PSDriver& tables, std::uint32_t diskId, std::uint64_t start, std::uint64_t size,
                                    LdmGptPartition kind) {
  const auto holdsStart = [&](const PortionMap::value_type& entry) {
    const auto* free = entry.second.freeSpace ? entry.second.locationAs<GptLocation>() : nullptr;
    // The subtraction can't wrap, as start >= free->start is tested before it. Only the start is
    // looked at; the size goes on to CreatePortion as it came.
    return free && free->diskId == diskId && start >= free->start && start - free->start < free->size;
  };
  const PortionMap& layer = tables.GetLayer();
  const auto room = std::ranges::find_if(layer, holdsStart);
  if (room == layer.end()) return ldmError(ErrorCode::ldmNoReservedPartition);
  Parameters request;
  request.set(Keys::start, start);
  request.set(Keys::size, size);
  request.set(Keys::diskId, diskId);
  request.set(Keys::portionId, room->first);
  switch (kind) {
    case LdmGptPartition::reserved:
      request.set(Keys::partitionType, GptType::microsoftReserved);
      break;
    case LdmGptPartition::metadata:
      request.set(Keys::partitionType, GptType::ldmMetadata);
      request.set(Keys::friendlyName, u"LDM metadata partition");
      break;
    case LdmGptPartition::data:
      request.set(Keys::partitionType, GptType::ldmData);
      request.set(Keys::friendlyName, u"LDM data partition");
      break;
  }
  return tables.CreatePortion(request).error;
}

}  // namespace Fdisk::Ldm
