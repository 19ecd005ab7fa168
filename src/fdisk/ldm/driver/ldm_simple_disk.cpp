/*
 * Shows the pieces of a dynamic volume as one run of sectors. The constructor sorts the pieces,
 * turns them into plexes and subdisks through DmVolumeBuilder, and keeps the result in plexSet_.
 * After checking the range, io passes the request on to that set, and sync reaches its members.
 */
#include "fdisk/ldm/driver/ldm_simple_disk.h"

#include <algorithm>
#include <tuple>

#include "fdisk/core_errors.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/records.h"

namespace Fdisk::DM {

PlexShape shapeOf(LdmVolType type) {
  switch (type) {
    case LdmVolType::Striped:
    case LdmVolType::MirroredStripes:
      return {PlexType::striped};
    case LdmVolType::Raid5:
      return {PlexType::raid5, LayoutType::leftSymmetric};
    case LdmVolType::OlderRaid5:
      return {PlexType::raid5, LayoutType::rightAsymmetric};
    // Mirrors come here as well: their copies are several plexes, each of them simple.
    default:
      return {};
  }
}

bool isUsable(const LdmExtentEntry& piece, LdmVolType type) {
  // Counts on the order of LdmVolType. A piece on a stalled disk serves the types up to Striped,
  // and none behind it.
  const bool isRedundant = type > LdmVolType::Striped;
  const bool isOld = piece.state == LdmExtentEntry::stalledDisk;
  return piece.status != LdmExtentEntry::waitsForCopy &&
         (piece.state == LdmExtentEntry::dynamicDisk || (isOld && !isRedundant));
}

LdmSimpleDisk::LdmSimpleDisk(const LdmLocation::SubDisks& extents, LdmVolType type, std::uint64_t size,
                             std::uint64_t stripeSize, const SectorDisks& disks)
    : size_(size) {
  constexpr std::uint8_t tracks = 16, sectorsOfTrack = 63;
  sectorSize_ = DM::sectorSize;
  // Without the test a size of 0 would wrap. For 1032192 sectors the last is 1032191, and the
  // highest cylinder 1032191 / 16 / 63 = 1023.
  lastSector_ = size ? size - 1 : 0;
  geometry_ = {sectorsOfTrack, tracks - 1, lastSector_ / tracks / sectorsOfTrack};

  if (type < LdmVolType::Simple || type > LdmVolType::MirroredStripes || stripeSize > UINT32_MAX) return;
  const PlexShape shape = shapeOf(type);
  NamedVars::VarContainer plex;
  plex.set(Keys::plexTypeName, shape.type);
  plex.set(Keys::layoutName, shape.layout);
  if (shape.type != PlexType::simple) plex.set(Keys::chunkSize, stripeSize);
  std::vector<LdmExtentEntry> pieces;
  for (const auto& [key, extent] : extents) pieces.push_back(extent);
  // The map is ordered by its keys, but the builder is to get the pieces of each column in the
  // order of the volume.
  std::ranges::stable_sort(pieces, {}, [](const LdmExtentEntry& extent) {
    return std::tuple(extent.plex, extent.column, extent.volumeOffset);
  });
  DmVolumeBuilder builder({}, disks);
  std::map<std::uint32_t, std::uint32_t> plexIds;
  for (const LdmExtentEntry& extent : pieces) {
    if (!plexIds.contains(extent.plex)) plexIds[extent.plex] = builder.addPlexFromProperties(plex);
    builder.buildSubDisk(plexIds.at(extent.plex),
                         {extent.column, extent.start, extent.size, extent.diskId, !isUsable(extent, type)});
  }
  plexSet_ = builder.release();
}

Common::Error LdmSimpleDisk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (!plexSet_) return Ldm::ldmError(ErrorCode::ldmInternal);
  // Written without first + count, which could overflow. With 100 sectors, 20 from 90 on fail, as
  // only 10 are left.
  if (first > size_ || count > size_ - first) return coreError(ErrorCode::outsideWindow);
  return plexSet_->plextor.plextorIo().io(operation, first, buffer, count);
}

Common::Error LdmSimpleDisk::sync() { return plexSet_ ? plexSet_->syncMembers() : Common::Error(); }

}  // namespace Fdisk::DM
