#include "fdisk/ldm/driver/table_requests.h"

#include <algorithm>
#include <functional>
#include <set>

#include "fdisk/core/driver_factory.h"
#include "fdisk/ldm/driver/partition_matching.h"
#include "fdisk/ldm/errors.h"

namespace Fdisk::Ldm {

Created createPartitionThroughDriver(PSDriver& driver, std::uint32_t diskId, std::uint64_t start, std::uint64_t size,
                                     bool isPrimary, bool isActive, std::uint32_t type) {
  Parameters request;
  request.set(Keys::start, start);
  request.set(Keys::size, size);
  request.set(Keys::type, type);
  request.set(Keys::primaryFlag, isPrimary);
  request.set(Keys::diskId, diskId);
  request.set(Keys::beginAligned, false);
  request.set(Keys::endAligned, false);
  Created created = driver.CreatePortion(request);
  if (created.error.failed() || !isActive) return created;
  Parameters change;
  change.set(Keys::portionId, created.id);
  change.set(Keys::activeBootStatus, true);
  created.error = driver.ChangePortion(change);
  return created;
}

Common::Error DeletePortionByDriver(PSDriver& driver, std::uint32_t portionId) {
  Parameters request;
  request.set(Keys::portionId, portionId);
  return driver.DeletePortion(request);
}

Common::Error makePartitionDynamic(PSDriver& driver, const PSPortion& portion) {
  Parameters request;
  request.set(Keys::portionId, portion.id());
  request.set(Keys::type, dynamicType);
  return driver.ChangePortion(request);
}

static std::uint64_t tableOf(const MbrLocation& logical) { return logical.start - logical.relativeStart; }

void coverFreeSpace(PSDriver& driver, const LdmDisk& disk) {
  Extents gaps;
  std::set<std::uint64_t> ends = {disk.privStart() + disk.privLen()};
  for (const auto& [id, portion] : driver.GetLayer()) {
    const auto* location = portion.locationAs<MbrLocation>();
    if (!location || location->diskId != disk.id) continue;
    if (!portion.freeSpace) {
      ends.insert(location->inExtendedTable ? tableOf(*location) : location->start);
    } else if (location->start < disk.privStart()) {  // behind it, a table would lie in the database
      gaps.push_back({location->start, location->count});
    }
  }
  std::ranges::sort(gaps, std::greater(), &Extent::size);
  for (const Extent& gap : gaps) {
    // The driver lists whole cylinders, but volumes also take what is left behind them.
    const std::uint64_t whole = std::max(*ends.upper_bound(gap.start) - gap.start, gap.size);
    const auto create = [&](bool isPrimary) {
      const auto ofSize = [&](std::uint64_t size) {
        return createPartitionThroughDriver(driver, disk.id, gap.start, size, isPrimary, false, dynamicType);
      };
      const Created created = ofSize(whole);
      return created.error.ok() ? created : ofSize(gap.size);
    };
    if (create(true).error.ok()) continue;
    const Created logical = create(false);
    if (logical.error.failed() || driver.CheckCommit().ok()) continue;
    // There is no safe order of writes that would bring it to the disk.
    throwIfFailed(DeletePortionByDriver(driver, logical.id));
  }
}

/// Where no partition is, the driver of the tables takes room for the table of a logical one. A volume may lie there.
static void requireTablesOutsideVolumes(const LdmDiskGroup& group, std::uint32_t diskId, const PSDriver& mbr) {
  const LdmDisk& disk = *group.findDiskById(diskId);
  for (const auto& [id, portion] : mbr.GetLayer()) {
    const auto* logical = portion.freeSpace ? nullptr : portion.locationAs<MbrLocation>();
    if (!logical || logical->diskId != diskId || !logical->inExtendedTable) continue;
    const std::uint64_t table = tableOf(*logical);
    for (const Vblk& record : group.records) {
      const auto* piece = record.as<SubdiskFields>();
      if (!piece || piece->DiskRID != disk.diskRid) continue;
      const std::uint64_t start = disk.pubStart() + piece->Start;
      if (table >= start && table - start < piece->Size) throw Error(ErrorCode::ldmNoFreeExtent);
    }
  }
}

/// In front of a logical partition is its table, so that it may begin later than asked for.
static void followEntry(LdmDiskGroup& group, Vblk& volume, const LdmExtentEntry& piece, const MbrLocation& entry) {
  if (entry.start == piece.start && entry.count == piece.size) return;
  const bool isInside = entry.start >= piece.start && entry.start + entry.count <= piece.start + piece.size;
  if (!isInside || group.GetVolumeLayout(volume).size() != 1) throw Error(ErrorCode::ldmNoFreeExtent);
  const LdmDisk& disk = *group.findDiskById(piece.diskId);
  for (Vblk& record : group.records) {
    auto* subdisk = record.as<SubdiskFields>();
    if (!subdisk || subdisk->DiskRID != disk.diskRid || disk.pubStart() + subdisk->Start != piece.start) continue;
    subdisk->Start = entry.start - disk.pubStart();
    subdisk->Size = entry.count;
  }
  volume.as<VolumeFields>()->VolSize = entry.count;
}

void makeRetainedEntries(LdmDiskGroup& group, Vblk& volume, const PSDriverFactory& factory, bool isPrimary,
                         bool isActive) {
  const std::vector<LdmExtentEntry> pieces = group.GetVolumeLayout(volume);
  const auto isSamePlex = [](const LdmExtentEntry& one, const LdmExtentEntry& other) { return one.plex == other.plex; };
  const LdmVolType type = group.volumeTypeOf(volume);
  if ((type != LdmVolType::Simple && type != LdmVolType::Mirrored) ||
      std::ranges::adjacent_find(pieces, isSamePlex) != pieces.end()) {
    throw Error(ErrorCode::ldmNoFreeExtent);
  }
  PSDriver* mbr = factory.findDriver(Scheme::mbr);
  for (const LdmExtentEntry& piece : pieces) {
    if (!mbr) continue;
    const PortionMap layer = mbr->GetLayer();
    bool hasTable = false;
    for (const auto& [id, portion] : layer) {
      const auto* location = portion.locationAs<MbrLocation>();
      if (!location || location->diskId != piece.diskId) continue;
      hasTable = true;
      const Vblk* owner = findVolumeOfPartition(group, portion, layer);
      if (owner && owner->rid != volume.rid) {
        isActive &= !location->active;
      } else if (!portion.freeSpace && location->type == dynamicType) {
        throwIfFailed(DeletePortionByDriver(*mbr, id));
      }
    }
    if (!hasTable) continue;
    const Created entry =
        createPartitionThroughDriver(*mbr, piece.diskId, piece.start, piece.size, isPrimary, isActive, dynamicType);
    throwIfFailed(entry.error);
    followEntry(group, volume, piece, *mbr->GetLayer().at(entry.id).locationAs<MbrLocation>());
    coverFreeSpace(*mbr, *group.findDiskById(piece.diskId));
    requireTablesOutsideVolumes(group, piece.diskId, *mbr);
  }
}

}  // namespace Fdisk::Ldm
