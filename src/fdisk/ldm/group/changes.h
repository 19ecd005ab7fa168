// Changes of a group in memory. One that fails changes nothing. storeDatabase (store.h) brings them to the disks.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// A disk that a change may use, and how much of it.
struct SpaceRequest {
  std::uint64_t diskRid = 0;
  std::uint64_t size = 0;        // in sectors
  std::uint32_t plexNumber = 0;  // counts only when a mirror grows
  std::uint32_t column = 0;
  std::uint64_t windowStart = 0, windowLength = 0;  // of the disk; without a length it reaches to the end

  bool operator==(const SpaceRequest&) const = default;
};
using SpaceRequests = std::vector<SpaceRequest>;

/// A request that names no disks and no group, or disks that can't be used, fails.
[[nodiscard]] Common::Error checkSpaceRequest(const LdmDiskGroup& group, const SpaceRequests& requests);

struct VolumeRequest {
  LdmVolType type = LdmVolType::Simple;
  std::uint64_t size = 0;     // in sectors; whole stripes are made of it
  std::uint32_t mirrors = 1;  // beside the first plex
  std::uint32_t stripeSize = 128;
  SpaceRequests space;
  std::uint32_t partitionType = 7;
  /// In one piece, for it will have a partition of its own.
  bool isRetained = false;
  bool reactivatesDisks = false;  // stalled ones
};

/// Answers the new volume's RID.
[[nodiscard]] Common::Error CreateVolume(LdmDiskGroup& group, const VolumeRequest& request, std::uint64_t& volumeRid);
/// Over exactly this region of the disk, which keeps its data. For partitions that become volumes.
[[nodiscard]] Common::Error CreateVolumeStrictlyByPartition(LdmDiskGroup& group, std::uint64_t diskRid, Extent region,
                                                            std::uint32_t partitionType, bool isBootVolume,
                                                            std::uint64_t& volumeRid);

// Of the volume with this RID. Where disks are to be reactivated, those that the change uses are, if they are stalled.
[[nodiscard]] Common::Error DeleteVolume(LdmDiskGroup& group, std::uint64_t volumeRid, bool reactivatesDisks = false);
[[nodiscard]] Common::Error ShrinkVolume(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t size,
                                         bool reactivatesDisks = false);

struct GrowFlags {
  bool addsSubdisks = false;   // extends none in place
  bool mayChangeType = false;  // with it: a simple volume may get a second sub-disk
  bool reactivatesDisks = false;
};
[[nodiscard]] Common::Error GrowVolume(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t size,
                                       const SpaceRequests& space, GrowFlags flags = {});

[[nodiscard]] Common::Error AddMirror(LdmDiskGroup& group, std::uint64_t volumeRid, const SpaceRequests& space,
                                      bool reactivatesDisks = false);
/// The last plex that holds all data stays.
[[nodiscard]] Common::Error RemoveMirror(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t plexRid,
                                         bool reactivatesDisks = false);
[[nodiscard]] Common::Error ReplaceRAID5Column(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint32_t column,
                                               std::uint64_t diskRid, bool reactivatesDisks = false);

/// Makes a volume whole whose disks are back: what they hold of it is copied anew.
[[nodiscard]] Common::Error ReactivateVolume(LdmDiskGroup& group, std::uint64_t volumeRid);
/// Makes a stalled disk dynamic, with the volumes that only it knows. Fails where it may hold the newest data of one
/// that others have, too.
[[nodiscard]] Common::Error reactivateStalledDisk(LdmDiskGroup& group, std::uint64_t diskRid);

/// A blank is none.
void setDriveHint(LdmDiskGroup& group, std::uint64_t volumeRid, const std::string& hint);

/// Where the database and the volumes of a disk go that becomes dynamic.
struct NewDiskPlace {
  std::uint32_t id = 0;
  bool isGpt = false;
  std::uint64_t privHeadSector = mbrPrivHeadSector;
  std::uint64_t privStart = 0;
  Extent publicRegion;
  Extents others;  // partitions in it that stay what they are
};
/// Answers the RID of its record. The disk gets its database when the group is stored.
std::uint64_t addNewDisk(LdmDiskGroup& group, const NewDiskPlace& place);

/// Takes every volume off the disk. Mirrors keep their other plexes, of which one must hold all data, unless none has
/// all its disks; a RAID-5 volume that can do without the disk, or may once missing ones are back, keeps its column
/// there.
[[nodiscard]] Common::Error removeDiskFromVolumes(LdmDiskGroup& group, std::uint64_t diskRid);
/// And the disk out of the group. For columns that stay, a missing one takes its place.
[[nodiscard]] Common::Error removeDisk(LdmDiskGroup& group, std::uint64_t diskRid);
/// Where another disk is an older copy of this one, takes the volumes off the disk that the copy doesn't have. Fails
/// where this one alone has the newest data of a mirror or RAID-5 volume, as removeDiskFromVolumes does.
[[nodiscard]] Common::Error removeDiskFromNewerVolumes(LdmDiskGroup& group, std::uint32_t diskId);
/// The volumes stay as they are, and another disk that is a copy of this one takes its place. Where this one is an
/// older copy, the disk itself is missing from then on. False where neither is so.
bool leaveToCopy(LdmDiskGroup& group, std::uint32_t diskId);
/// Takes out a disk without volumes. Where a stalled one has some with it, a missing one takes its place.
[[nodiscard]] Common::Error removeDiskFromGroup(LdmDiskGroup& group, std::uint64_t diskRid);

}  // namespace Fdisk::Ldm
