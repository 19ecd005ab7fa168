#include "fdisk/ldm/driver/conversion.h"

#include <algorithm>

#include "fdisk/buffer.h"
#include "fdisk/core/driver_factory.h"
#include "fdisk/core/keys.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/driver/partition_matching.h"
#include "fdisk/ldm/driver/table_requests.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

namespace {

/// Copies, since each change of a table makes its driver's layer anew.
template <class Location>
std::vector<PSPortion> portionsOf(const PSDriver& tables, std::uint32_t diskId, bool isFree) {
  std::vector<PSPortion> portions;
  for (const auto& [id, portion] : tables.GetLayer()) {
    const auto* location = portion.template locationAs<Location>();
    if (location && location->diskId == diskId && portion.freeSpace == isFree) portions.push_back(portion);
  }
  return portions;
}

void requireRoom(bool isThere) {
  if (!isThere) throw Error(ErrorCode::ldmNoRoomForDatabase);
}

/// A region that a volume may take over, or it would lie over a neighbour or the database.
bool holds(const Extent& region, std::uint64_t start, std::uint64_t size) {
  return start >= region.start && start <= region.end() && size <= region.end() - start;
}

void adopt(LdmDiskGroup& group, std::uint64_t diskRid, const Extent& region, std::uint32_t type, bool isActive) {
  std::uint64_t volumeRid = 0;
  throwIfFailed(CreateVolumeStrictlyByPartition(group, diskRid, region, type, isActive, volumeRid));
}

// MBR disks.

/// Boot loaders lie behind the MBR, and one of the headers belongs there.
void requireFreeHeaderSector(SimpleDisk& disk) {
  AlignedBuffer sector(sectorSize);
  throwIfFailed(disk.readExactly(mbrPrivHeadSector, sector.data(), 1));
  const auto isZero = [](std::byte byte) { return byte == std::byte{0}; };
  const std::string_view text(reinterpret_cast<const char*>(sector.data()), sectorSize);
  requireRoom(text.starts_with("PRIVHEAD") || std::ranges::all_of(sector.bytes().first(sectorSize), isZero));
}

NewDiskPlace placeOnMbrDisk(const Disk& disk, const std::vector<PSPortion>& partitions) {
  const std::uint64_t privStart = databaseStartForConversion(disk);
  std::uint64_t pubStart = disk.properties.get(Keys::advancedLocus).sectorsPerTrack;
  // A maker's partition in front stays what it is.
  const auto startOf = [](const PSPortion& partition) { return partition.location().place().start; };
  const auto lowest = std::ranges::min_element(partitions, {}, startOf);
  if (lowest != partitions.end()) {
    const auto& location = *lowest->locationAs<MbrLocation>();
    if (isOemType(location.type) && !location.inExtendedTable) pubStart = location.start + location.count;
  }
  requireRoom(pubStart < privStart);
  return {disk.id(), false, mbrPrivHeadSector, privStart, {pubStart, privStart - pubStart}};
}

std::uint64_t convertMbrDisk(LdmDiskGroup& group, Disk& disk, PSDriver& tables) {
  const std::vector<PSPortion> partitions = portionsOf<MbrLocation>(tables, disk.id(), false);
  const NewDiskPlace place = placeOnMbrDisk(disk, partitions);
  throwIfFailed(checkMbrToLdmConversion(disk.id(), place.privStart, tables.GetLayer()));
  requireFreeHeaderSector(disk.simpleDisk());

  const std::uint64_t rid = addNewDisk(group, place);
  for (const PSPortion& partition : partitions) {
    const auto& location = *partition.locationAs<MbrLocation>();
    if (location.start + location.count == place.publicRegion.start) continue;
    requireRoom(!isOemType(location.type) && holds(place.publicRegion, location.start, location.count));
    adopt(group, rid, {location.start, location.count}, location.type, location.active);
    throwIfFailed(makePartitionDynamic(tables, partition));
  }
  coverFreeSpace(tables, disk.id());
  const auto isDynamic = [](const PSPortion& partition) {
    return partition.locationAs<MbrLocation>()->type == dynamicType;
  };
  requireRoom(std::ranges::any_of(portionsOf<MbrLocation>(tables, disk.id(), false), isDynamic));
  return rid;
}

// GPT disks.

struct GptPlace {
  NewDiskPlace disk;
  Extent newReserved;                  // to be made; empty when there is one
  const PSPortion* shrinks = nullptr;  // the reserved partition whose end the database takes
  bool hasMetadata = false;
};

const PSPortion* findPartition(const PSDriver& tables, std::uint32_t diskId, const Common::Guid& type) {
  return findGptPortion(diskId, tables.GetLayer(), {type, 0, 0, GptCriteria::hasType | GptCriteria::isPartition});
}

/// Of the reserved partition of a disk that has none: in its first free space, else at the end of its last.
Extent placeReserved(const Disk& disk, const PSDriver& tables) {
  constexpr std::uint64_t mebibyte = (1 << 20) / sectorSize, largeDisk = 16384 * mebibyte;
  const std::uint64_t size = (disk.properties.get(Keys::advancedLocus).lastSector < largeDisk ? 32 : 128) * mebibyte;
  std::vector<const PSPortion*> all;
  for (const auto& [id, portion] : tables.GetLayer()) {
    const auto* location = portion.locationAs<GptLocation>();
    if (location && location->diskId == disk.id()) all.push_back(&portion);
  }
  std::ranges::sort(all, {}, [](const PSPortion* portion) { return portion->location().place().start; });
  if (all.empty()) throw Error(ErrorCode::ldmNoReservedPartition);
  const auto& first = *all.front()->locationAs<GptLocation>();
  if (all.front()->freeSpace && first.size >= size) return {first.start, size};
  const auto& last = *all.back()->locationAs<GptLocation>();
  if (!all.back()->freeSpace || last.size < databaseSectors) throw Error(ErrorCode::ldmNoReservedPartition);
  const std::uint64_t taken = std::min(size, last.size);
  return {last.start + last.size - taken, taken};
}

GptPlace placeOnGptDisk(const Disk& disk, const PSDriver& tables, std::uint64_t lastUsable) {
  constexpr std::uint64_t smallestReserved = databaseSectors + 256;
  GptPlace place;
  std::uint64_t privStart = 0, pubStart = 0, pubEnd = lastUsable + 1;
  const PSPortion* reserved = findPartition(tables, disk.id(), GptType::microsoftReserved);
  const PSPortion* metadata = findPartition(tables, disk.id(), GptType::ldmMetadata);
  place.hasMetadata = metadata;
  if (reserved) {
    const auto& location = *reserved->locationAs<GptLocation>();
    const std::uint64_t end = location.size >= smallestReserved ? location.start + location.size : 0;
    if (metadata) {
      const auto& old = *metadata->locationAs<GptLocation>();
      requireRoom(old.size == databaseSectors);  // its last sector is where the header is looked for
      privStart = old.start;
    } else {
      requireRoom(end != 0);
      privStart = end - databaseSectors;
      place.shrinks = reserved;
    }
    pubStart = std::max(privStart + databaseSectors, end);
  } else {
    requireRoom(!metadata);  // a second one would hide the new database
    place.newReserved = placeReserved(disk, tables);
    const std::uint64_t end = place.newReserved.end();
    privStart = end - databaseSectors;
    // At the disk's end the volumes lie before it.
    const auto first = std::ranges::min_element(tables.GetLayer(), {}, [&](const PortionMap::value_type& entry) {
      const auto* location = entry.second.locationAs<GptLocation>();
      return location && location->diskId == disk.id() ? location->start : ~std::uint64_t{0};
    });
    const std::uint64_t firstStart = first->second.location().place().start;
    if (place.newReserved.start == firstStart) {
      pubStart = end;
    } else {
      pubStart = firstStart;
      pubEnd = place.newReserved.start;
    }
  }
  requireRoom(pubStart < pubEnd);
  place.disk = {disk.id(), true, privStart + databaseSectors - 1, privStart, {pubStart, pubEnd - pubStart}};
  return place;
}

void makeMetadataPartition(const GptPlace& place, PSDriver& tables) {
  const std::uint32_t diskId = place.disk.id;
  if (place.newReserved.size > databaseSectors) {
    throwIfFailed(CreateLdmGptPartition(tables, diskId, place.newReserved.start,
                                        place.newReserved.size - databaseSectors, LdmGptPartition::reserved));
  }
  if (place.shrinks) {
    Parameters request;
    request.set(Keys::portionId, place.shrinks->id());
    request.set(Keys::size, place.shrinks->locationAs<GptLocation>()->size - databaseSectors);
    throwIfFailed(tables.ChangePortion(request));
  }
  if (place.hasMetadata) return;
  throwIfFailed(
      CreateLdmGptPartition(tables, diskId, place.disk.privStart, databaseSectors, LdmGptPartition::metadata));
}

std::uint64_t convertGptDisk(LdmDiskGroup& group, Disk& disk, PSDriver& tables, std::uint64_t lastUsable) {
  GptPlace place = placeOnGptDisk(disk, tables, lastUsable);
  const Extent& region = place.disk.publicRegion;
  const auto staysAsItIs = [](const Common::Guid& type) {
    return type == GptType::microsoftReserved || type == GptType::ldmMetadata || type == GptType::efiSystem;
  };
  // All others are found by their entries, too: a recovery environment, a Linux, what a boot loader has there.
  const auto losesEntry = [](const Common::Guid& type) {
    return type == GptType::basicData || type == GptType::ldmData;
  };
  const std::vector<PSPortion> partitions = portionsOf<GptLocation>(tables, disk.id(), false);
  for (const PSPortion& partition : partitions) {
    const auto& location = *partition.locationAs<GptLocation>();
    if (staysAsItIs(location.getTypeGuid())) place.disk.others.push_back({location.start, location.size});
  }
  const std::uint64_t rid = addNewDisk(group, place.disk);
  makeMetadataPartition(place, tables);
  for (const PSPortion& partition : partitions) {
    const auto& location = *partition.locationAs<GptLocation>();
    if (staysAsItIs(location.getTypeGuid())) continue;
    constexpr std::uint32_t anyWindowsVolume = 7;
    const bool isVolume = holds(region, location.start, location.size);
    requireRoom(isVolume || !losesEntry(location.getTypeGuid()));
    if (isVolume) adopt(group, rid, {location.start, location.size}, anyWindowsVolume, false);
    if (losesEntry(location.getTypeGuid())) throwIfFailed(DeletePortionByDriver(tables, partition.id()));
  }
  for (const PSPortion& gap : portionsOf<GptLocation>(tables, disk.id(), true)) {
    const auto& location = *gap.locationAs<GptLocation>();
    const std::uint64_t start = std::max(location.start, region.start);
    const std::uint64_t end = std::min(location.start + location.size, region.end());
    if (start >= end) continue;
    throwIfFailed(CreateLdmGptPartition(tables, disk.id(), start, end - start, LdmGptPartition::data));
  }
  requireRoom(findPartition(tables, disk.id(), GptType::ldmData));
  return rid;
}

}  // namespace

std::uint64_t ConvertDiskToDynamic(LdmDiskGroup& group, Disk& disk, PSDriver& tables) {
  const bool isGpt = findGptPortion(disk.id(), tables.GetLayer(), {});
  std::uint64_t rid = 0;
  if (isGpt) {
    const std::optional<Format::Gpt> gpt = Format::Gpt::read(disk.simpleDisk());
    requireRoom(gpt.has_value());
    rid = convertGptDisk(group, disk, tables, gpt->lastUsable());
  } else {
    rid = convertMbrDisk(group, disk, tables);
  }
  throwIfFailed(tables.CheckCommit());
  return rid;
}

void revertDiskToBasic(std::uint32_t diskId, const PortionMap& portions, const PSDriverFactory& factory) {
  const auto isDynamic = [&](const PSPortion& portion) {
    if (portion.freeSpace) return false;
    if (const auto* mbr = portion.locationAs<MbrLocation>()) return mbr->diskId == diskId && mbr->type == dynamicType;
    const auto* gpt = portion.locationAs<GptLocation>();
    return gpt && gpt->diskId == diskId &&
           (gpt->getTypeGuid() == GptType::ldmData || gpt->getTypeGuid() == GptType::ldmMetadata);
  };
  for (const auto& [id, portion] : portions) {
    if (isDynamic(portion)) throwIfFailed(DeletePortionByDriver(factory.getDriver(portion.ownerId), id));
  }
}

}  // namespace Fdisk::Ldm
