/*
 * Turns the partitions of a disk that is already in a group into volumes, then rewrites its table
 * in memory for a dynamic disk. Both kinds of table go the same way: each partition is checked
 * against the public region and adopted, then the free space is covered, and at least one
 * partition for dynamic data has to be there at the end. An obstacle throws midway, when the group
 * and the table may already hold some of the changes.
 */
#include "fdisk/ldm/driver/adoption.h"

#include <algorithm>

#include "fdisk/core/keys.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/driver/gpt_partitions.h"
#include "fdisk/ldm/driver/partition_matching.h"
#include "fdisk/ldm/driver/table_requests.h"
#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

namespace {

Extent publicRegionOf(const LdmDisk& disk) { return {disk.pubStart(), disk.pubLen()}; }

/// A region that a volume may take over, or it would lie over a neighbour or the database.
bool holds(const Extent& region, std::uint64_t start, std::uint64_t size) {
  // Comparing with what is left of the region avoids a sum that could overflow, and the check of
  // start before it keeps the subtraction from wrapping. In a region from 100 to 1,000, a start of
  // 900 leaves room for 100 sectors, not for 101.
  return start >= region.start && start <= region.end() && size <= region.end() - start;
}

void adopt(LdmDiskGroup& group, std::uint64_t diskRid, const Extent& region, std::uint32_t type, bool isActive) {
  std::uint64_t volumeRid = 0;
  throwIfFailed(CreateVolumeStrictlyByPartition(group, diskRid, region, type, isActive, volumeRid));
}

/// From the end of the reserved partition, or all of a free space that was left for it.
void makeMetadataPartition(const LdmDisk& disk, PSDriver& tables) {
  if (GetLdmMetadataStart(disk.id, tables.GetLayer()) != 0) return;
  const std::uint64_t end = disk.privStart() + databaseSectors;
  for (const PSPortion& partition : portionsOf<GptLocation>(tables, disk.id, false)) {
    const auto& location = *partition.locationAs<GptLocation>();
    if (location.getTypeGuid() != GptType::microsoftReserved || location.start + location.size != end) continue;
    // The reserved partition must keep at least one sector after giving up its tail.
    requireRoom(location.size > databaseSectors);
    Parameters request;
    request.set(Keys::portionId, partition.id());
    request.set(Keys::size, location.size - databaseSectors);
    throwIfFailed(tables.ChangePortion(request));
  }
  throwIfFailed(CreateLdmGptPartition(tables, disk.id, disk.privStart(), databaseSectors, LdmGptPartition::metadata));
}

}  // namespace

void AdoptMbrPartitions(LdmDiskGroup& group, std::uint64_t diskRid, PSDriver& tables) {
  // A copy, since adopting volumes changes the group that the pointer leads into.
  const LdmDisk disk = *group.findDiskByRid(diskRid);
  const Extent region = publicRegionOf(disk);
  for (const PSPortion& partition : portionsOf<MbrLocation>(tables, disk.id, false)) {
    const auto& location = *partition.locationAs<MbrLocation>();
    const bool isMakers = isOemType(location.type);
    if (isMakers && location.start + location.count == region.start) continue;  // in front of the volumes
    requireRoom(!isMakers && holds(region, location.start, location.count));
    adopt(group, diskRid, {location.start, location.count}, location.type, location.active);
    throwIfFailed(makePartitionDynamic(tables, partition));
  }
  coverFreeSpace(tables, disk);
  const auto isDynamic = [](const PSPortion& partition) {
    return partition.locationAs<MbrLocation>()->type == dynamicType;
  };
  // The portions are asked for again, as the changes above have made the layer anew.
  requireRoom(std::ranges::any_of(portionsOf<MbrLocation>(tables, disk.id, false), isDynamic));
}

bool staysAsItIs(const Common::Guid& type) {
  return type == GptType::microsoftReserved || type == GptType::ldmMetadata || type == GptType::efiSystem;
}

void AdoptGptPartitions(LdmDiskGroup& group, std::uint64_t diskRid, PSDriver& tables) {
  const LdmDisk disk = *group.findDiskByRid(diskRid);
  const Extent region = publicRegionOf(disk);
  // Comes first, so that this room is no longer free when the gaps are filled below.
  makeMetadataPartition(disk, tables);
  // All others are found by their entries, too: a recovery environment, a Linux, what a boot loader has there.
  const auto losesEntry = [](const Common::Guid& type) {
    return type == GptType::basicData || type == GptType::ldmData;
  };
  for (const PSPortion& partition : portionsOf<GptLocation>(tables, disk.id, false)) {
    const auto& location = *partition.locationAs<GptLocation>();
    if (staysAsItIs(location.getTypeGuid())) continue;
    constexpr std::uint32_t anyWindowsVolume = 7;
    const bool isVolume = holds(region, location.start, location.size);
    // Basic and LDM data outside the region would lose its entry without becoming a volume, so it
    // stops the conversion. Other types may lie outside and just keep their entries.
    requireRoom(isVolume || !losesEntry(location.getTypeGuid()));
    // Other types inside the region become volumes as well and keep their entries. The volume is
    // made before an entry is deleted, so a failure here leaves that entry in place.
    if (isVolume) adopt(group, diskRid, {location.start, location.size}, anyWindowsVolume, false);
    if (losesEntry(location.getTypeGuid())) throwIfFailed(DeletePortionByDriver(tables, partition.id()));
  }
  for (const PSPortion& gap : portionsOf<GptLocation>(tables, disk.id, true)) {
    const auto& location = *gap.locationAs<GptLocation>();
    // Only the part inside the public region is covered. For a region from 2,000 to 10,000, a gap
    // from 1,500 to 3,000 gives 1,000 sectors at 2,000, and one from 500 to 1,500 gives nothing.
    const std::uint64_t start = std::max(location.start, region.start);
    const std::uint64_t end = std::min(location.start + location.size, region.end());
    if (start >= end) continue;
    throwIfFailed(CreateLdmGptPartition(tables, disk.id, start, end - start, LdmGptPartition::data));
  }
  const GptCriteria data{GptType::ldmData, 0, 0, GptCriteria::hasType | GptCriteria::isPartition};
  requireRoom(findGptPortion(disk.id, tables.GetLayer(), data));
}

}  // namespace Fdisk::Ldm
