/*
 * Turns a basic disk into a member of a dynamic disk group and back, by changing the group's
 * records and the partition table that a driver holds in memory. On the way to dynamic, a place is
 * worked out for header, database and volumes, then the disk is added to the group, and its
 * partitions are adopted under the RID of the new record. On the way back the disk leaves the
 * group before its dynamic partitions are deleted. Obstacles are thrown, and nothing here undoes
 * what was changed until then.
 */
#include "fdisk/ldm/driver/conversion.h"

#include <algorithm>

#include "fdisk/core/driver_factory.h"
#include "fdisk/core/keys.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/driver/adoption.h"
#include "fdisk/ldm/driver/gpt_partitions.h"
#include "fdisk/ldm/driver/partition_matching.h"
#include "fdisk/ldm/driver/table_requests.h"
#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

namespace {

/// An extended partition has a table also when it holds nothing else.
void requireNoTableIn(const Extent& region, std::uint32_t diskId, PSDriver& tables) {
  const PSDriver::Location& stores = *tables.GetLocation();
  const PortionMap disks = stores.getStoreDisks();
  for (const auto& [portionId, sectors] : stores.getStoreSectors()) {
    // Sector numbers count per disk, so tables on other disks are left out first. The region's end
    // is exclusive: one sector at 100 clashes with a table at 100 but not with one at 101.
    if (disks.at(portionId).location().place().diskId != diskId) continue;
    requireRoom(std::ranges::none_of(
        sectors, [&](std::uint64_t table) { return table >= region.start && table < region.end(); }));
  }
}

/// The image on an installation stick and partitions that were deleted by their type alone are no portions. Linux still
/// shows them.
void requireNothingUnlistedIn(const Extent& region, SimpleDisk& disk) {
  // Starts are counted from the sector in base: 0 for the MBR, the table's own sector inside an
  // extended partition.
  const auto check = [&](const Format::MbrSector& table, std::uint64_t base) {
    for (const Format::MbrEntry& entry : table.entries) {
      const std::uint64_t first = base + entry.start.value();
      const bool isShown = entry.lostItsType() || (base == 0 && entry.coversImage());
      // Refuses an overlap. For a region from 100 up to but not including 110, an entry that
      // starts at 110 or has its end at 100 passes, while one from 90 with 11 sectors reaches into
      // it and is refused.
      requireRoom(!isShown || first >= region.end() || first + entry.count.value() <= region.start);
    }
  };
  Format::MbrSector mbr;
  throwIfFailed(Format::readTable(disk, 0, mbr));
  check(mbr, 0);
  for (const Format::MbrEntry& entry : mbr.entries) {
    if (!entry.isLink()) continue;
    for (const Format::ExtendedTable& holder :
         Format::readExtendedTables(disk, entry.start.value(), entry.count.value())) {
      check(holder.table, holder.sector);
    }
  }
}

/// Boot loaders lie behind the MBR, and one of the headers belongs there.
void requireFreeHeaderSector(Disk& disk, PSDriver& tables) {
  Format::MbrSector mbr, sector;
  throwIfFailed(Format::readTable(disk.simpleDisk(), 0, mbr));
  throwIfFailed(Format::readTable(disk.simpleDisk(), mbrPrivHeadSector, sector));
  requireRoom(isFreeForHeader(std::as_bytes(std::span(&sector, 1))));
  if (!sector.isSigned()) return;
  // It may be the table of an empty extended partition, or part of an exFAT volume that is still whole.
  requireRoom(!Format::isBootRecord(mbr));
  requireNoTableIn({mbrPrivHeadSector, 1}, disk.id(), tables);
  requireNothingUnlistedIn({mbrPrivHeadSector, 1}, disk.simpleDisk());
}

// Lays the disk out as header, volumes, database. The volumes start after the first track's length
// or right behind the header, whichever is later, and reach up to the database.
NewDiskPlace placeOnMbrDisk(const Disk& disk, const PSDriver& tables) {
  const std::uint64_t privStart = databaseStartForConversion(disk);
  // Some cards have tracks that end before the header.
  std::uint64_t pubStart =
      std::max<std::uint64_t>(disk.properties.get(Keys::advancedLocus).sectorsPerTrack, mbrPrivHeadSector + 1);
  // A maker's partition in front stays what it is.
  const std::vector<PSPortion> partitions = portionsOf<MbrLocation>(tables, disk.id(), false);
  const auto startOf = [](const PSPortion& partition) { return partition.location().place().start; };
  const auto lowest = std::ranges::min_element(partitions, {}, startOf);
  if (lowest != partitions.end()) {
    const auto& location = *lowest->locationAs<MbrLocation>();
    requireRoom(location.start > mbrPrivHeadSector);
    // Volumes begin behind such a partition: with a start of 63 and 1000 sectors, at 1063. Only
    // the lowest partition is looked at, and one inside an extended partition doesn't count.
    if (isOemType(location.type) && !location.inExtendedTable) pubStart = location.start + location.count;
  }
  requireRoom(pubStart < privStart);
  return {disk.id(), false, mbrPrivHeadSector, privStart, {pubStart, privStart - pubStart}};
}

// The checks come first, so that a refusal by them leaves the group as it was. The disk has to be
// added before the adoption, which needs its RID.
std::uint64_t convertMbrDisk(LdmDiskGroup& group, Disk& disk, PSDriver& tables) {
  const NewDiskPlace place = placeOnMbrDisk(disk, tables);
  throwIfFailed(checkMbrToLdmConversion(disk.id(), place.privStart, tables.GetLayer()));
  requireNoTableIn({place.privStart, databaseSectors}, disk.id(), tables);
  requireNothingUnlistedIn({place.privStart, databaseSectors}, disk.simpleDisk());
  requireFreeHeaderSector(disk, tables);
  const std::uint64_t rid = addNewDisk(group, place);
  AdoptMbrPartitions(group, rid, tables);
  return rid;
}

// Answers the largest number there is if the disk has no GPT portion. Free space isn't filtered
// out, so it counts as well.
std::uint64_t firstSectorOf(std::uint32_t diskId, const PortionMap& portions) {
  std::uint64_t first = ~std::uint64_t{0};
  for (const auto& [id, portion] : portions) {
    const auto* location = portion.locationAs<GptLocation>();
    if (location && location->diskId == diskId) first = std::min(first, location->start);
  }
  return first;
}

NewDiskPlace placeOnGptDisk(const Disk& disk, PSDriver& tables, std::uint64_t lastUsable) {
  const std::uint32_t diskId = disk.id();
  std::uint64_t privStart = GetLdmMetadataStart(diskId, tables.GetLayer()), pubStart = 0, pubEnd = lastUsable + 1;
  if (HasMsrPartition(diskId, tables.GetLayer())) {
    const std::uint64_t end = GetMsrEnd(diskId, tables.GetLayer());
    requireRoom(privStart != 0 || end != 0);
    // Zero means that there is no database yet. It then takes the last sectors of the reserved
    // partition: if that ends at E, the database starts at E less databaseSectors, and the volumes
    // start at E.
    if (privStart == 0) privStart = end - databaseSectors;
    pubStart = std::max(privStart + databaseSectors, end);
  } else {
    requireRoom(privStart == 0);  // a second one would hide the new database
    // Read before the reserved partition is made, as that changes the layer. If the new one starts
    // at this very sector, the volumes follow it; otherwise they go from here up to it.
    const std::uint64_t first = firstSectorOf(diskId, tables.GetLayer());
    const Extent reserved = CreateMsrPartition(disk, tables);
    privStart = reserved.end() - databaseSectors;
    // At the disk's end the volumes lie before it.
    pubStart = reserved.start == first ? reserved.end() : first;
    if (reserved.start != first) pubEnd = reserved.start;
  }
  requireRoom(pubStart < pubEnd);
  // On GPT the header is the last sector of the database, not a fixed one near the disk's start.
  return {diskId, true, privStart + databaseSectors - 1, privStart, {pubStart, pubEnd - pubStart}};
}

std::uint64_t convertGptDisk(LdmDiskGroup& group, Disk& disk, PSDriver& tables, const Format::Gpt& gpt) {
  NewDiskPlace place = placeOnGptDisk(disk, tables, gpt.lastUsable());
  // The table's second copy may lie between the partitions.
  place.others.push_back({gpt.backupArray(), gpt.arraySectors(disk.simpleDisk()) + 1});
  for (const PSPortion& partition : portionsOf<GptLocation>(tables, disk.id(), false)) {
    const auto& location = *partition.locationAs<GptLocation>();
    const bool isOldDatabase = location.getTypeGuid() == GptType::ldmMetadata;
    requireRoom(!isOldDatabase || location.size == databaseSectors);  // its last sector is where the header is sought
    if (staysAsItIs(location.getTypeGuid())) place.others.push_back({location.start, location.size});
  }
  const std::uint64_t rid = addNewDisk(group, place);
  AdoptGptPartitions(group, rid, tables);
  return rid;
}

template <class Location, class Test>
void deletePartitions(std::uint32_t diskId, PSDriver& tables, Test&& test) {
  // The loop goes over the list that portionsOf() collected, since deleting changes the driver's
  // own layer.
  for (const PSPortion& partition : portionsOf<Location>(tables, diskId, false)) {
    if (test(*partition.locationAs<Location>())) throwIfFailed(DeletePortionByDriver(tables, partition.id()));
  }
}

void revertMbrDiskToBasic(std::uint32_t diskId, PSDriver& tables) {
  deletePartitions<MbrLocation>(diskId, tables, [](const auto& location) { return location.type == dynamicType; });
}

void revertGptDiskToBasic(std::uint32_t diskId, PSDriver& tables) {
  deletePartitions<GptLocation>(diskId, tables, [](const auto& location) {
    return location.getTypeGuid() == GptType::ldmData || location.getTypeGuid() == GptType::ldmMetadata;
  });
}

}  // namespace

std::uint64_t ConvertDiskToDynamic(LdmDiskGroup& group, Disk& disk, PSDriver& tables) {
  const bool isGpt = findGptPortion(disk.id(), tables.GetLayer(), {});
  std::uint64_t rid = 0;
  if (isGpt) {
    const std::optional<Format::Gpt> gpt = Format::Gpt::read(disk.simpleDisk());
    requireRoom(gpt.has_value());
    rid = convertGptDisk(group, disk, tables, *gpt);
  } else {
    rid = convertMbrDisk(group, disk, tables);
  }
  // A partition that was deleted while it was mounted may still lie where the database goes.
  const LdmDisk& made = *group.findDiskByRid(rid);
  // Has to wait for the new record, which tells where the database went.
  throwIfFailed(disk.checkUnused(made.privStart(), made.privLen()));
  throwIfFailed(tables.CheckCommit());
  return rid;
}

void ConvertDiskToBasic(LdmDiskGroup& group, const LdmDisk& disk, const PSDriverFactory& factory) {
  if (disk.past.hasOwnData()) throw Error(ErrorCode::ldmDiskNotEmpty);
  throwIfFailed(removeDiskFromGroup(group, disk.diskRid));
  PSDriver* tables = factory.findDriver(disk.isGpt ? Scheme::gpt : Scheme::mbr);
  // Without a driver for the table the disk has still left the group, and its partitions stay as
  // they are.
  if (!tables) return;
  if (disk.isGpt) {
    revertGptDiskToBasic(disk.id, *tables);
  } else {
    revertMbrDiskToBasic(disk.id, *tables);
  }
}

}  // namespace Fdisk::Ldm
