// Making and deleting volumes.
#include <map>
#include <set>
#include <tuple>

#include "fdisk/ldm/group/edit.h"

namespace Fdisk::Ldm {

namespace {

// Turns a request for a volume into records of a group (volume, plexes, subdisks) and takes such
// records away again. Creation first checks the request alone, then works inside the callback of
// edit: the disks must pass before space is placed, and sizes are settled before the first record
// is added. The request's own copy carries results from step to step, as placement may shrink the
// size that the later steps read. Deletion notes which disks the volume used before its records
// go, since reactivating those disks comes last and needs that list.
constexpr std::uint32_t ordinaryVolume = 0x11, retainedVolume = 0xE00011, adoptedVolume = 0x800011;  // VolFlags

/// How a request becomes plexes.
struct Shape {
  // The defaults fit simple and spanned volumes, which shapeOf leaves as they are: one
  // concatenated plex without columns.
  std::uint8_t layout = PlexFields::concatenated;
  std::size_t plexes = 1;
  std::uint64_t columns = 0;     // of each plex; 0 when it isn't striped
  std::uint64_t columnSize = 0;  // what each disk holds, but for a spanned volume
};

// Null means that the count fits the type. The rest of the creation relies on this: shapeOf
// divides by the data columns, and fillPlexes deals the disks out evenly to the plexes. A request
// without disks fails for every type.
const char* findWrongCount(const VolumeRequest& request) {
  std::set<std::uint64_t> disks;
  for (const SpaceRequest& part : request.space) disks.insert(part.diskRid);
  // A set keeps each disk once, so disks 5, 5 and 7 give two entries against three requests and
  // are refused. Without this, two columns or two mirror halves could land on the same disk.
  if (disks.size() != request.space.size()) return "CreateVolume: wrong parameter - a disk is named twice";
  const std::size_t count = disks.size();
  switch (request.type) {
    case LdmVolType::Simple:
      return count == 1 ? nullptr : "CreateVolume: wrong parameter -  too many disks for SIMPLE volume";
    case LdmVolType::Spanned:
      return count >= 2 ? nullptr : "CreateVolume: wrong parameter - spanned volume required at least 2 disks";
    case LdmVolType::Striped:
      return count >= 2 ? nullptr : "CreateVolume: wrong parameter - stripped volume require at least 2 disks";
    case LdmVolType::Mirrored:
      return count >= 2 ? nullptr : "CreateVolume: wrong parameter - mirrored volume require at least 2 disks";
    case LdmVolType::Raid5:
    case LdmVolType::OlderRaid5:
      return count >= 3 ? nullptr : "CreateVolume: wrong parameter - RAID-5 volume require at least 3 disks";
    case LdmVolType::MirroredStripes:
      if (count < 4) return "CreateVolume: wrong parameter - RAID0+1 volume require at least 4 disks";
      // The disks are split into two plexes of equal width: 6 disks make two plexes of 3 columns,
      // while 5 would leave one over.
      return count % 2 == 0 ? nullptr : "CreateVolume: wrong parameter - RAID0+1 volume required even number of disks";
    default:
      return "CreateVolume: wrong parameter - Unknown volume type";
  }
}

/// Rounds the size down to whole rows of stripes.
Shape shapeOf(const VolumeRequest& request, std::uint64_t& size) {
  Shape shape;
  const std::size_t disks = request.space.size();
  switch (request.type) {
    case LdmVolType::Mirrored:
      shape.plexes = disks;
      break;
    case LdmVolType::Striped:
      shape.layout = PlexFields::striped;
      shape.columns = disks;
      break;
    case LdmVolType::MirroredStripes:
      shape.layout = PlexFields::striped;
      shape.plexes = 2;
      shape.columns = disks / 2;
      break;
    case LdmVolType::Raid5:
    case LdmVolType::OlderRaid5:
      shape.layout = PlexFields::raid;
      shape.columns = disks;
      break;
    default:
      break;
  }
  // One column's worth of each row is parity and holds no data of the volume. Types without
  // columns count as one, so that the division below works and columnSize is the whole size.
  const std::uint64_t dataColumns =
      hasParity(request.type) ? shape.columns - 1 : std::max<std::uint64_t>(shape.columns, 1);
  // With 3 disks in RAID-5, stripes of 128 and a size of 1000, a row holds 2 * 128 = 256; 1000
  // becomes 768 and each disk holds 384. A size below one row becomes 0, which the caller must
  // refuse. The stripe size must not be 0 here.
  if (shape.columns != 0) size -= size % (dataColumns * request.stripeSize);
  shape.columnSize = size / dataColumns;
  return shape;
}

/// Each plex of a retained volume gets a partition of its own, and so lies in one piece. That of a simple one may be
/// smaller than asked.
Common::Error placeRetained(const LdmDiskGroup& group, VolumeRequest& request) {
  // Several disks can't make one piece, so a spanned volume is refused outright. Striped and RAID
  // types pass through unchanged, without a window.
  if (request.type == LdmVolType::Spanned) return ldmError(ErrorCode::ldmNoFreeExtent);
  if (request.type != LdmVolType::Simple && request.type != LdmVolType::Mirrored) return {};
  for (SpaceRequest& where : request.space) {
    // The disk is used without a null check, so checkSpaceRequest must have accepted the request
    // before.
    const Extent extent = findFreeExtent(group.GetLdmFreeSpaces(*group.findDiskByRid(where.diskRid)), request.size);
    if (extent.size == 0) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "CreateVolume: space allocation - disk have no free space totally");
    }
    if (extent.size < request.size && request.type == LdmVolType::Mirrored) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "CreateVolume: space allocation - not enough free space on disk");
    }
    if (extent.size < request.size) ldmTrace("CreateVolume: space allocation - shrink volume");
    // Asked for 1000 where the extent found has 600, a simple volume goes on with 600, and its
    // window is just as long. A mirrored one never shrinks here, as the check above has already
    // refused a shorter extent; so all its plexes keep the same size.
    request.size = std::min(request.size, extent.size);
    where.windowStart = extent.start;
    where.windowLength = request.size;
  }
  return {};
}

// What to report for a type of volume. A null stalled means that checkSpace lets stalled disks of
// this type through.
struct Complaints {
  const char* tooSmall;
  const char* stalled = nullptr;
};

Complaints complaintsOf(LdmVolType type) {
  switch (type) {
    case LdmVolType::Spanned:
      return {"CreateVolume: space allocation - free space on one of selected disks is less that selected"};
    case LdmVolType::Striped:
      return {
          "CreateVolume: space allocation - disk have less free space, that need for striped volume with selected "
          "size"};
    case LdmVolType::Mirrored:
      return {"CreateVolume: space allocation - not enough free space on disk",
              "CreateVolume: group state - can't create mirrored volume on stalled disk, reactivate disk first"};
    case LdmVolType::Raid5:
    case LdmVolType::OlderRaid5:
      return {
          "CreateVolume: space allocation - not enough free space on one of disks for RAID-5 stripe for selected "
          "volume size",
          "CreateVolume: group state - can't create RAID-5 volume on stalled disk, reactivate disk first"};
    case LdmVolType::MirroredStripes:
      return {
          "CreateVolume: space allocation - not enough free space on one of disks for RAID0+1 stripe for selected "
          "volume size",
          "CreateVolume: group state - can't create RAID0+1 volume on stalled disk, reactivate disk first"};
    default:
      return {"CreateVolume: space allocation - not enough free space on disk"};
  }
}

// Compares what each disk must hold with its free space before any record is added. The free
// extents of a disk are summed up, so passing doesn't promise one piece of that size. Needs the
// columnSize that shapeOf computed from the rounded size.
Common::Error checkSpace(const LdmDiskGroup& group, const VolumeRequest& request, const Shape& shape) {
  const Complaints complaints = complaintsOf(request.type);
  std::uint64_t offered = 0;
  for (const SpaceRequest& part : request.space) {
    const LdmDisk& disk = *group.findDiskByRid(part.diskRid);
    if (complaints.stalled && disk.diskType == LdmDiskType::Stalled) {
      return ldmError(ErrorCode::ldmDiskStalled, complaints.stalled);
    }
    const std::uint64_t free = totalFreeSpace(group.GetLdmFreeSpaces(disk));
    // Disks of a spanned volume each give their own share, while in all other types every disk
    // holds the same columnSize.
    if (free < (request.type == LdmVolType::Spanned ? part.size : shape.columnSize)) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, complaints.tooSmall);
    }
    offered += part.size;
  }
  // The shares of a spanned volume may add up to more than its size, but not to less: 600 and 700
  // serve a size of 1000, 600 and 300 don't.
  if (request.type != LdmVolType::Spanned || offered >= request.size) return {};
  return ldmError(ErrorCode::ldmNotEnoughSpace,
                  "CreateVolume: wrong parameters - total selected space on selected disks is less that volume size");
}

// Adds a trace for two kinds of failure and passes over all others in silence. The error itself is
// returned by the caller.
void traceFailure(const Common::Error& error, LdmVolType type, std::uint64_t diskRid) {
  const bool isSimple = type == LdmVolType::Simple;
  if (error.code() == ErrorCode::ldmNoDiskRecord) {
    ldmTrace("CreateVolume - internal - Can't find %s for Rid = %x", isSimple ? "Disk Record" : "disk record",
             static_cast<unsigned>(diskRid));
  } else if (error.code() == ErrorCode::ldmNoFreeExtent) {
    ldmTrace(isSimple ? "CreateVolume - internal - free space not found on disk"
                      : "CreateVolume - internal - Free space not found");
  }
}

Common::Error fillPlexes(LdmDiskGroup& group, const VolumeRequest& request, const Shape& shape, std::uint64_t size,
                         std::uint64_t volumeRid) {
  // The requests are dealt out in their order: with 4 disks in RAID0+1, the first plex takes
  // requests 0 and 1, the second 2 and 3. A mirrored volume has as many plexes as disks, so one
  // disk for each.
  const std::size_t disksOfPlex = request.space.size() / shape.plexes;
  for (std::size_t plex = 0; plex < shape.plexes; ++plex) {
    const std::uint64_t plexRid =
        addPlex(group, volumeRid, shape.layout, shape.columns == 0 ? 0 : request.stripeSize, shape.columns);
    std::uint64_t offset = 0;
    for (std::size_t i = 0; i < disksOfPlex; ++i) {
      const SpaceRequest& where = request.space[plex * disksOfPlex + i];
      const bool isSpanned = request.type == LdmVolType::Spanned;
      // Every column of a striped or RAID plex starts at 0 of its own. In a spanned plex the
      // offset runs on from disk to disk instead.
      if (shape.columns != 0) offset = 0;
      // The last disk of a spanned volume takes just what remains: for a size of 1000 with shares
      // of 600 and 700 these become 600 and 400.
      const std::uint64_t share = isSpanned ? std::min(where.size, size - offset) : shape.columnSize;
      // Without columns all pieces go to column 0, one after another; otherwise the disk's place
      // within its plex is the column number.
      Common::Error error = fillColumn(group, plexRid, shape.columns != 0 ? i : 0, where, share, offset);
      if (error.failed()) {
        traceFailure(error, request.type, where.diskRid);
        return error;
      }
    }
  }
  return {};
}

}  // namespace

// Accepts a request if each of its disks is in the group and of a usable type. The first bad disk
// decides the error. placeRetained and checkSpace look the disks up again without a null check, so
// they depend on this.
Common::Error checkSpaceRequest(const LdmDiskGroup& group, const SpaceRequests& requests) {
  if (requests.empty()) return ldmError(ErrorCode::ldmBadParameter);
  for (const SpaceRequest& request : requests) {
    const LdmDisk* disk = group.findDiskByRid(request.diskRid);
    if (!disk) return ldmError(ErrorCode::ldmNoSuchDisk);
    switch (disk->diskType) {
      case LdmDiskType::Dynamic:
      case LdmDiskType::Foreign:
      // Stalled disks pass here; checkSpace refuses them later for mirrored, RAID-5 and RAID0+1
      // volumes.
      case LdmDiskType::Stalled:
        continue;
      case LdmDiskType::Missing:
        return ldmError(ErrorCode::ldmDiskMissing);
      case LdmDiskType::Incompatible:
        return ldmError(ErrorCode::ldmVersionUnknown);
      case LdmDiskType::Corrupted:
        return ldmError(ErrorCode::ldmStructureDamaged);
      default:
        return ldmError(ErrorCode::ldmDiskNotDynamic);
    }
  }
  return {};
}

Common::Error CreateVolume(LdmDiskGroup& group, const VolumeRequest& asked, std::uint64_t& volumeRid) {
  ldmTrace("CreateVolume LDM");
  if (const char* wrong = findWrongCount(asked)) return ldmError(ErrorCode::ldmWrongVolumeType, wrong);
  // Refused for every type, even those without stripes. For the striped ones shapeOf would
  // otherwise divide by zero.
  if (asked.stripeSize == 0) return ldmError(ErrorCode::ldmWrongVolumeType);
  return edit(group, [&](LdmDiskGroup& changed) {
    // A copy, as placeRetained changes the size and the windows while the caller's request is
    // const.
    VolumeRequest request = asked;
    Common::Error error;
    // Comes before the checks, so that they judge the disks by the type they have afterwards.
    if (request.reactivatesDisks) {
      error = reactivateStalledDisksOfRequest(changed, request.space,
                                              "CreateVolume: auto reactivation of stalled disks failed");
    }
    if (error.ok()) {
      error = checkSpaceRequest(changed, request.space);
      if (error.failed()) {
        ldmTrace("CreateVolume: bad one or more disk types: basis, missing, corrupted DB, unsupported DB version");
      }
    }
    if (error.ok() && request.isRetained) error = placeRetained(changed, request);
    if (error.failed()) return error;

    std::uint64_t size = request.size;
    const Shape shape = shapeOf(request, size);
    // Catches a size of 0 as well as one that rounding has used up: 200 on a RAID-5 with rows of
    // 256 leaves nothing.
    if (size == 0) return ldmError(ErrorCode::ldmNotEnoughSpace, "CreateVolume: less than a row of stripes");
    if (error = checkSpace(changed, request, shape); error.failed()) return error;

    // Parity wins over the wish to be retained: such a volume gets 0 in either case.
    const std::uint32_t flags = hasParity(request.type) ? 0 : request.isRetained ? retainedVolume : ordinaryVolume;
    const std::uint64_t rid = addVolumeRecord(changed, request.type, size, request.partitionType, flags);
    if (request.type == LdmVolType::MirroredStripes) changed.records.fieldsOf<VolumeFields>(rid)->Checkpnt = size;
    if (error = fillPlexes(changed, request, shape, size, rid); error.failed()) return error;
    noteNewRoom(changed, rid, 0);
    // Set after the last step that can fail in this callback, so a failure in it leaves the
    // caller's value alone.
    volumeRid = rid;
    ldmTrace("CreateVolume: success");
    return error;
  });
}

// Makes a simple volume exactly over the given region, with one plex and one subdisk, and neither
// moves nor shrinks it. The region must lie within a single free extent: with 100 to 500 free, a
// start of 200 and a size of 300 fit, a size of 301 doesn't.
Common::Error CreateVolumeStrictlyByPartition(LdmDiskGroup& group, std::uint64_t diskRid, Extent region,
                                              std::uint32_t partitionType, bool isBootVolume,
                                              std::uint64_t& volumeRid) {
  return edit(group, [&](LdmDiskGroup& changed) -> Common::Error {
    const LdmDisk* disk = changed.findDiskByRid(diskRid);
    if (!disk || !changed.records.fieldsOf<DiskFields>(diskRid)) {
      return ldmError(ErrorCode::ldmNoDiskRecord,
                      "CreateVolumeStrictlyByPartitition - internal - Can't find Disk Record for Rid = %x", diskRid);
    }
    // What lies outside the public region can't be named, and what another volume has is taken.
    const auto holdsRegion = [&](const Extent& free) {
      return free.start <= region.start && region.end() <= free.end();
    };
    // ~start is the greatest value minus start, so a larger size would make end() wrap around to a
    // small number and seem to fit.
    if (region.size == 0 || region.size > ~region.start ||
        std::ranges::none_of(changed.GetLdmFreeSpaces(*disk), holdsRegion)) {
      return ldmError(ErrorCode::ldmNoRoomForDatabase);
    }
    const std::uint64_t rid = addVolumeRecord(changed, LdmVolType::Simple, region.size, partitionType,
                                              isBootVolume ? retainedVolume : adoptedVolume);
    addSubdisk(changed, addPlex(changed, rid, PlexFields::concatenated), *disk, region, 0, 0);
    volumeRid = rid;
    ldmTrace("CreateVolumeStrictlyByPartition: success");
    return {};
  });
}

Common::Error DeleteVolume(LdmDiskGroup& group, std::uint64_t volumeRid, bool reactivatesDisks) {
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    std::map<std::uint64_t, bool> used;  // disks, and whether they know the volume
    const Vblk& volume = *changed.records.findRecordByRid(volumeRid);
    // Must be found out while the plexes still exist. A redundant volume counts as good if it has
    // a source, any other one if it is healthy.
    const bool isGood = changed.isRedundant(volume) ? changed.hasSource(volume)
                                                    : changed.GetVolumeState(volume) == LdmVolumeState::Healthy;
    for (const std::uint64_t plex : plexesOf(changed, volumeRid)) {
      for (const std::uint64_t rid : subdisksOf(changed, plex)) {
        const LdmDisk* disk = changed.findDiskByRid(changed.records.fieldsOf<SubdiskFields>(rid)->DiskRID);
        // One with a damaged database stays out: nothing can be stored there.
        if (disk && disk->dbState != LdmDbState::Invalid) used[disk->diskRid] |= !disk->past.lostPieces.contains(rid);
      }
      removePlex(changed, plex);
    }
    changed.records.deleteRecordByRid(volumeRid);
    // Whatever the volume had there keeps no disk out any more. One that stays out and knows it would bring it back.
    // But volumes that have failed, or may be mixed of old and new pieces, would keep it out for each other.
    for (const auto& [disk, knowsIt] : reactivatesDisks ? used : std::map<std::uint64_t, bool>()) {
      Common::Error error = reactivateStalledDisk(changed, disk);
      // A failed reactivation fails the deletion in one case: the disk knows the volume and the
      // volume was good. In all others the loop goes on to the next disk.
      if (error.ok() || !knowsIt || !isGood) continue;
      ldmTrace("DeleteVolume: auto reactivation of stalled disks failed");
      return error;
    }
    return {};
  });
}

// Changes the group directly, without edit. Does nothing if no volume has this id. An empty hint
// is stored as one space, and a longer one is cut to its first 254 chars.
void setDriveHint(LdmDiskGroup& group, std::uint64_t volumeRid, const std::string& hint) {
  constexpr std::size_t longestHint = 254;
  if (auto* volume = group.records.fieldsOf<VolumeFields>(volumeRid)) {
    volume->NtMntName = hint.empty() ? " " : hint.substr(0, longestHint);
  }
}

}  // namespace Fdisk::Ldm
