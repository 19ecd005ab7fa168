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

/// What no entry covers of them.
static Extents findBare(Extents pieces, const LdmDisk& disk, const PSDriver& mbr) {
  for (const auto& [id, portion] : mbr.GetLayer()) {
    const auto* entry = portion.freeSpace ? nullptr : portion.locationAs<MbrLocation>();
    if (entry && entry->diskId == disk.id) CutRegion(pieces, entry->start, entry->count);
  }
  return pieces;
}

void coverFreeSpace(PSDriver& driver, const LdmDisk& disk, const Extents& volumes) {
  struct Gap {
    Extent listed, whole;
  };
  std::vector<Gap> gaps;
  Extents free;
  std::set<std::uint64_t> starts = {disk.privStart() + disk.privLen()}, ends;  // of what is taken
  for (const auto& [id, portion] : driver.GetLayer()) {
    const auto* location = portion.locationAs<MbrLocation>();
    if (!location || location->diskId != disk.id) continue;
    if (portion.freeSpace) {
      free.push_back({location->start, location->count});
      continue;
    }
    const std::uint64_t first = location->inExtendedTable ? tableOf(*location) : location->start;
    starts.insert(first);
    // Behind a table there may be a gap, too.
    ends.insert({first + 1, location->start + location->count});
  }
  // Gaps without the end of a cylinder aren't listed, but may hold volumes.
  std::ranges::copy(findBare(volumes, disk, driver), std::back_inserter(free));
  for (const Extent& part : free) {
    const auto isKnown = [&](const Gap& gap) { return part.start >= gap.whole.start && part.start < gap.whole.end(); };
    // Behind the start of the database, a table would lie in it.
    if (part.start >= disk.privStart() || std::ranges::any_of(gaps, isKnown)) continue;
    // The driver lists whole tracks and cylinders, but volumes also take what is left around them.
    const auto behind = ends.upper_bound(part.start);
    const std::uint64_t start = behind == ends.begin() ? part.start : *std::prev(behind);
    gaps.push_back({part, {start, std::max(*starts.upper_bound(part.start), part.end()) - start}});
  }
  const auto rankOf = [&](const Gap& gap) {
    const auto isInside = [&](const Extent& piece) {
      return piece.start < gap.whole.end() && gap.whole.start < piece.end();
    };
    return std::pair(std::ranges::any_of(volumes, isInside), gap.whole.size);
  };
  std::ranges::sort(gaps, std::greater(), rankOf);
  for (const Gap& gap : gaps) {
    const auto create = [&](bool isPrimary) {
      const auto over = [&](const Extent& place) {
        return createPartitionThroughDriver(driver, disk.id, place.start, place.size, isPrimary, false, dynamicType);
      };
      const Created created = over(gap.whole);
      return created.error.ok() ? created : over(gap.listed);
    };
    if (create(true).error.ok()) continue;
    const Created logical = create(false);
    if (logical.error.failed() || driver.CheckCommit().ok()) continue;
    // There is no safe order of writes that would bring it to the disk.
    throwIfFailed(DeletePortionByDriver(driver, logical.id));
  }
}

/// What all volumes have of a disk.
static Extents piecesOn(const LdmDiskGroup& group, const LdmDisk& disk) {
  Extents pieces;
  for (const Vblk& record : group.records) {
    const auto* piece = record.as<SubdiskFields>();
    if (piece && piece->DiskRID == disk.diskRid) pieces.push_back({disk.pubStart() + piece->Start, piece->Size});
  }
  return pieces;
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

/// Systems start from the first sector of an entry, whether or not its volume has shrunk or grown since. Answers
/// whether it stays for another volume, if need be up to where the new one begins.
static bool keepsEntry(PSDriver& mbr, const PSPortion& entry, const Extents& volumes, const Extent& newPiece) {
  const auto& location = *entry.locationAs<MbrLocation>();
  const bool isAnothers = location.start != newPiece.start && std::ranges::any_of(volumes, [&](const Extent& piece) {
                            return piece.start == location.start;
                          });
  if (isAnothers && location.start < newPiece.start && newPiece.start < location.start + location.count) {
    Parameters request;
    request.set(Keys::portionId, entry.id());
    request.set(Keys::size, newPiece.start - location.start);
    throwIfFailed(mbr.ChangePortion(request));
  }
  return isAnothers;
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
    const LdmDisk& disk = *group.findDiskById(piece.diskId);
    if (disk.isGpt) continue;
    const Extents volumes = piecesOn(group, disk);
    const PortionMap layer = mbr->GetLayer();
    bool hasTable = false;
    for (const auto& [id, portion] : layer) {
      const auto* location = portion.locationAs<MbrLocation>();
      if (!location || location->diskId != disk.id) continue;
      hasTable = true;
      if (portion.freeSpace || location->type != dynamicType) continue;
      if (keepsEntry(*mbr, portion, volumes, {piece.start, piece.size})) {
        isActive &= !location->active;
      } else {
        throwIfFailed(DeletePortionByDriver(*mbr, id));
      }
    }
    if (!hasTable) continue;
    const Created entry =
        createPartitionThroughDriver(*mbr, disk.id, piece.start, piece.size, isPrimary, isActive, dynamicType);
    throwIfFailed(entry.error);
    followEntry(group, volume, piece, *mbr->GetLayer().at(entry.id).locationAs<MbrLocation>());
    coverFreeSpace(*mbr, disk, piecesOn(group, disk));
    // Where no entry is, other programs would put partitions, and the driver of the tables those of logical ones.
    if (!findBare(piecesOn(group, disk), disk, *mbr).empty()) throw Error(ErrorCode::ldmNoFreeExtent);
  }
}

}  // namespace Fdisk::Ldm
