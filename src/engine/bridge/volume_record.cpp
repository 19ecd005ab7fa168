/*
 * Translates dynamic volumes between the partitioning core's forms and the engine's VolumeRecord.
 * A request is packed into a record and later unpacked into parameters again; in between, disks
 * are remembered by number and identity, so that a renumbered disk is found again. A volume that
 * exists comes from its location instead, with places and states but without wishes. Both ways in
 * group the pieces by plex through an ordered map, so a plex's position in the record replaces its
 * original number.
 */
#include "engine/bridge/volume_record.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "engine/model/model.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/ldm_simple_disk.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/records.h"

namespace Fdisk::Old {

// 0 for an unknown disk, which findDiskOf takes as having no identity to compare.
static std::uint64_t identityOf(std::uint32_t diskNumber) {
  const stddisk* disk = findDiskByNumber(diskNumber);
  return disk ? disk->getIdentity() : 0;
}

stddisk* findDiskOf(const VolumeRecord::Member& member) {
  stddisk* disk = findDiskByNumber(member.disk);
  // The number is tried first. Where several disks share an identity, a search by identity alone
  // would stop at the first of them.
  if (member.identity == 0 || (disk && disk->getIdentity() == member.identity)) return disk;
  // Reached when the number now belongs to another disk or to none. The loop ends with the
  // matching disk, or with null after the last one.
  for (disk = nextDisk(nullptr); disk && disk->getIdentity() != member.identity;) disk = nextDisk(disk);
  return disk;
}

std::unique_ptr<VolumeRecord> packVolumeRecord(const Parameters& parameters) {
  for (const Keys::Key& key : {Keys::Key(Keys::volumeType), Keys::Key(Keys::volumeSize), Keys::Key(Keys::opRequest)}) {
    if (!parameters.contains(key)) return nullptr;
  }
  auto record = std::make_unique<VolumeRecord>();
  record->volumeSize = parameters.get(Keys::volumeSize);
  // Flags missing from the request are stored as false, not left empty, so unpacking sets all
  // four.
  record->wishes = {parameters.get(Keys::volumeType), parameters.getOr(Keys::primaryFlag, false),
                    parameters.getOr(Keys::activeBootStatus, false), parameters.getOr(Keys::retainingVolume, false),
                    parameters.getOr(Keys::forceRawMode, false)};
  std::map<std::uint32_t, VolumeRecord::Plex> plexes;
  for (const LdmOpRequest& request : parameters.get(Keys::opRequest)) {
    const auto disk = static_cast<std::uint32_t>(request.disk);
    // A request has no places yet: column, first sector and usability are only filler here.
    plexes[request.plexNumber].members.push_back({0, disk, identityOf(disk), 0, request.size, false});
  }
  // Gaps close up: plexes 0 and 2 of a request come back as 0 and 1.
  for (auto& [number, plex] : plexes) record->plexes.push_back(std::move(plex));
  return record;
}

Parameters unpackVolumeRecord(const VolumeRecord& record) {
  std::deque<LdmOpRequest> requests;
  for (std::uint32_t plex = 0; plex < record.plexes.size(); ++plex) {
    for (const VolumeRecord::Member& member : record.plexes[plex].members) {
      const stddisk* disk = findDiskOf(member);
      if (!disk) throw Error(ErrorCode::noDisk);  // another one may have its number by now
      requests.push_back({disk->getNumber(), member.count, plex});
    }
  }
  Parameters parameters;
  // More than one plex makes a mirror, whatever type was wished for. Two plexes give Mirrored with
  // numberOfMirrors 2.
  const bool isMirror = record.plexes.size() > 1;
  parameters.set(Keys::opRequest, std::move(requests));
  parameters.set(Keys::volumeType, isMirror ? LdmVolType::Mirrored : record.wishes.volumeType);
  parameters.set(Keys::volumeSize, record.volumeSize);
  if (isMirror) parameters.set(Keys::numberOfMirrors, record.plexes.size());
  const auto pass = [&](const Keys::KeyOf<bool>& key, const std::optional<bool>& wish) {
    // An empty wish leaves its key out altogether, which differs from setting it to false.
    if (wish) parameters.set(key, *wish);
  };
  pass(Keys::primaryFlag, record.wishes.primary);
  pass(Keys::activeBootStatus, record.wishes.activeBoot);
  pass(Keys::retainingVolume, record.wishes.retaining);
  pass(Keys::forceRawMode, record.wishes.forceRaw);
  return parameters;
}

std::unique_ptr<VolumeRecord> volumeRecordFromLocation(const LdmLocation& location) {
  const DM::PlexShape shape = DM::shapeOf(location.volumeType);
  auto record = std::make_unique<VolumeRecord>();
  record->volumeSize = location.size;
  record->volumeGuid = guidOfDatabase(location.volumeGuid);
  std::map<std::uint32_t, std::vector<LdmExtentEntry>> plexes;
  for (const auto& [key, piece] : location.subDisks) plexes[piece.plex].push_back(piece);
  for (auto& [number, pieces] : plexes) {
    // Sorts by column, then by offset in the volume, so members follow the volume's order: (1, 0),
    // (0, 500), (0, 0) become (0, 0), (0, 500), (1, 0).
    std::ranges::stable_sort(pieces, {},
                             [](const LdmExtentEntry& piece) { return std::tuple(piece.column, piece.volumeOffset); });
    VolumeRecord::Plex& plex = record->plexes.emplace_back(VolumeRecord::Plex{shape.type, shape.layout});
    plex.chunkSize = location.chunkSize;
    for (const LdmExtentEntry& piece : pieces) {
      // The disk number of a piece whose disk is missing is replaced by the marker, so it can't be
      // taken for a present disk.
      const std::uint32_t disk = piece.state == LdmExtentEntry::missingDisk ? VolumeRecord::missingDisk : piece.diskId;
      plex.members.push_back(
          {piece.column, disk, identityOf(disk), piece.start, piece.size, DM::isUsable(piece, location.volumeType)});
    }
  }
  return record;
}

// The database stores the first three fields with the high byte first. Bytes 00 11 22 33 44 55 66
// 77 become 33 22 11 00 55 44 77 66, and the last eight stay. Applying it twice gives the
// original.
Common::Guid guidOfDatabase(const LdmLocation::DatabaseGuid& guid) {
  LdmLocation::DatabaseGuid bytes = guid;
  std::reverse(bytes.begin(), bytes.begin() + 4);
  std::swap(bytes[4], bytes[5]);
  std::swap(bytes[6], bytes[7]);
  return std::bit_cast<Common::Guid>(bytes);
}

}  // namespace Fdisk::Old
