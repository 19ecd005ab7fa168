// What the changes of a group share.
#pragma once

#include <algorithm>
#include <set>

#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

/// After a change: takes disks back that nothing keeps out any more. New room on one that stays out is refused, for its
/// own database wouldn't know of it.
[[nodiscard]] Common::Error settleDisks(const LdmDiskGroup& old, LdmDiskGroup& changed);

/// Lets the work change a copy, which takes the group's place if nothing fails.
template <class Work>
Common::Error edit(LdmDiskGroup& group, Work&& work) {
  Common::Error error = group.checkChangeable();
  if (error.failed()) return error;
  LdmDiskGroup changed = group;
  error = work(changed);
  if (error.ok()) error = settleDisks(group, changed);
  if (error.ok()) group = std::move(changed);
  return error;
}

/// The same for a volume that must be there. Its record may move when others are added.
template <class Work>
Common::Error editVolume(LdmDiskGroup& group, std::uint64_t volumeRid, Work&& work) {
  if (!group.records.fieldsOf<VolumeFields>(volumeRid)) return ldmError(ErrorCode::ldmInternal);
  return edit(group, [&](LdmDiskGroup& changed) { return work(changed); });
}

std::vector<std::uint64_t> ridsOf(const std::vector<const Vblk*>& records);
std::vector<std::uint64_t> plexesOf(const LdmDiskGroup& group, std::uint64_t volumeRid);
std::vector<std::uint64_t> subdisksOf(const LdmDiskGroup& group, std::uint64_t plexRid);
LdmVolType typeOf(const LdmDiskGroup& group, std::uint64_t volumeRid);

/// 1 when it has no stripes.
std::uint64_t dataColumnsOf(const PlexFields& plex);
/// The sectors that each column needs for a volume of this size, in whole chunks.
std::uint64_t columnSizeFor(const PlexFields& plex, std::uint64_t volumeSize);
/// Where the last sub-disk of the column ends.
std::uint64_t columnEnd(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t column);

// New records. They answer their RIDs.
std::uint64_t addVolumeRecord(LdmDiskGroup& group, LdmVolType type, std::uint64_t size, std::uint32_t partitionType,
                              std::uint32_t flags);
std::uint64_t addPlex(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint8_t layout, std::uint64_t stripeSize = 0,
                      std::uint64_t columns = 0);
std::uint64_t addSubdisk(LdmDiskGroup& group, std::uint64_t plexRid, const LdmDisk& disk, const Extent& extent,
                         std::uint64_t column, std::uint64_t offset);

/// Lays so many sectors of a column on a disk, in as few pieces as its free space allows. Moves the offset on. Where
/// the space ends, the complaint is traced.
[[nodiscard]] Common::Error fillColumn(LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t column,
                                       const SpaceRequest& where, std::uint64_t size, std::uint64_t& offset,
                                       const char* complaint = "Free space not found");

void removePlex(LdmDiskGroup& group, std::uint64_t plexRid);
/// Whether the plex could be made whole again without a disk that is missing, or with this one gone.
bool hasItsDisks(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t leavingDisk = 0);
/// Whether a mirror without these plexes still has all data that it has now. Where none is whole, old data will do.
bool keepsDataWithout(const LdmDiskGroup& group, std::uint64_t volumeRid, const std::vector<std::uint64_t>& plexes);

/// Marks the record as changed.
void stampRecord(LdmDiskGroup& group, std::uint64_t rid);

/// From this sector of each column on, the plexes of a mirror hold nothing yet, or the parity of a RAID-5 plex isn't
/// made. One plex that holds all else stays the source of the others.
void noteNewRoom(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t start);

// A failure is traced with the complaint.
[[nodiscard]] Common::Error reactivateStalledDisksOfRequest(LdmDiskGroup& group, const SpaceRequests& requests,
                                                            const char* complaint);
[[nodiscard]] Common::Error reactivateStalledDisksOfVolume(LdmDiskGroup& group, std::uint64_t volumeRid,
                                                           const char* complaint);

}  // namespace Fdisk::Ldm
