// Adding and removing mirrors, and moving a column of a RAID-5 volume to another disk.
#include "fdisk/ldm/group/edit.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

constexpr const char* failedByVolume = "AddMirror: Failed to reactivate stalled disks by volume";
constexpr const char* failedByRequest = "AddMirror: Failed to reactivate stalled disks by space request";

// Shared by the mirror check and the RAID-5 replacement, so both refuse a disk that already has
// part of the volume with the same error code.
Common::Error diskInVolume(Common::Site site = {}) {
  return Common::ErrorRecord::createWide(ErrorCode::ldmNoSuchDisk, catalogueTexts[Text::ldmDiskInVolume], site);
}

// A nonzero `needed` is the length of one column, which every disk of a striped mirror must have
// free. Zero means that each disk only has to have what its own request asks for. The volume and
// the disks are dereferenced without a test, so the caller must have made sure that their RIDs
// exist.
Common::Error checkDisksOfMirror(const LdmDiskGroup& group, std::uint64_t volumeRid, const SpaceRequests& space,
                                 std::uint64_t needed) {
  const Vblk& volume = *group.records.findRecordByRid(volumeRid);
  std::vector<std::uint64_t> seen;
  for (const SpaceRequest& where : space) {
    const LdmDisk& disk = *group.findDiskByRid(where.diskRid);
    // Plex number 0 means that the disk has nothing of the volume yet. `seen` catches a disk that
    // is named twice in the request itself: for disks 5 and 5 the first passes and the second is
    // refused.
    if (group.plexNumberOnDisk(volume, where.diskRid) != 0 || std::ranges::count(seen, where.diskRid) != 0) {
      ldmTrace("AddMirror: Can't make mirror on disk (rid=%x), which is already in volume",
               static_cast<unsigned>(where.diskRid));
      return diskInVolume();
    }
    seen.push_back(where.diskRid);
    if (disk.diskType == LdmDiskType::Stalled) {
      return ldmError(ErrorCode::ldmDiskStalled, needed != 0 ? "AddMirror: Can't add mirror to stalled disk"
                                                             : "AddMirror: Can't add mirror on stalled disk");
    }
    // Without `needed`, the whole requested size must be free, even if fillMirror will later use
    // less of it because the volume ends sooner.
    if (totalFreeSpace(group.GetLdmFreeSpaces(disk)) < (needed != 0 ? needed : where.size)) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "AddMirror: No enough free space on disk with rid=%x",
                      where.diskRid);
    }
  }
  return {};
}

// Puts the pieces one after another into column 0, with `offset` carrying the end of one piece
// over to the next. For a length of 1000, requests of 600 and 700 give shares of 600 and 400.
// Requests of 600 and 300 end at 900, and the mirror is refused as too short.
Common::Error fillMirror(LdmDiskGroup& group, std::uint64_t plexRid, const SpaceRequests& space, std::uint64_t length) {
  std::uint64_t offset = 0;
  for (const SpaceRequest& where : space) {
    const std::uint64_t share = std::min(where.size, length - offset);
    Common::Error error = fillColumn(group, plexRid, 0, where, share, offset, "AddMirror: free space not found");
    if (error.failed()) return error;
  }
  return offset == length ? Common::Error()
                          : ldmError(ErrorCode::ldmNotEnoughSpace, "AddMirror: No enough total space on disks");
}

// Takes one request for each column, in order, so `space` must have at least `columns` entries.
// Each column counts its sectors from 0 and has the full length, which is why `offset` starts anew
// and the size in the request isn't used here.
Common::Error fillStripedMirror(LdmDiskGroup& group, std::uint64_t plexRid, const SpaceRequests& space,
                                std::uint64_t columns, std::uint64_t length) {
  for (std::uint64_t column = 0; column < columns; ++column) {
    std::uint64_t offset = 0;
    Common::Error error =
        fillColumn(group, plexRid, column, space[column], length, offset, "AddMirror: free space not found");
    if (error.failed()) return error;
  }
  return {};
}

/// Nothing is newer. Beside another plex it wouldn't count while it waits for a copy, nor on a disk that stays stalled.
Common::Error keepOnlyPlex(LdmDiskGroup& group, std::uint64_t volumeRid) {
  // Taking the first plex is right only because AddMirror calls this for volumes without mirrors.
  const std::uint64_t plexRid = plexesOf(group, volumeRid).front();
  auto* plex = group.records.fieldsOf<PlexFields>(plexRid);
  if (plex->PlxFlags & PlexFields::waitsForCopy) {
    plex->PlxFlags &= ~PlexFields::waitsForCopy;
    stampRecord(group, plexRid);
  }
  // Runs even if AddMirror was told not to reactivate disks, for the plex is about to become the
  // source of a copy.
  return reactivateStalledDisksOfVolume(group, volumeRid, failedByVolume);
}

}  // namespace

// The first plex serves as the pattern: the new one gets its layout, stripe size and number of
// columns, and then sub-disks on the requested disks. No data is copied here. The new plex is only
// noted in `newRoom`, from which fillNewRoom fills it.
Common::Error AddMirror(LdmDiskGroup& group, std::uint64_t volumeRid, const SpaceRequests& asked,
                        bool reactivatesDisks) {
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    const Vblk& volume = *changed.records.findRecordByRid(volumeRid);
    if (!changed.isLayoutSound(volume) || hasParity(changed.volumeTypeOf(volume))) {
      return ldmError(ErrorCode::ldmWrongVolumeType, "AddMirror: Invalid volume type for add mirror");
    }
    if (reactivatesDisks) {
      // The volume's own disks come first, then those of the request. The second step is skipped
      // if the first one fails.
      Common::Error error = reactivateStalledDisksOfVolume(changed, volumeRid, failedByVolume);
      if (error.ok()) error = reactivateStalledDisksOfRequest(changed, asked, failedByRequest);
      if (error.failed()) return error;
    }
    if (Common::Error error = checkSpaceRequest(changed, asked); error.failed()) return error;
    // The state is taken after the reactivation, which may have changed it, and from a record that
    // is looked up anew.
    const LdmVolumeState state = changed.GetVolumeState(*changed.records.findRecordByRid(volumeRid));
    if (state == LdmVolumeState::Failed || state == LdmVolumeState::Unknown) {
      return ldmError(ErrorCode::ldmVolumeFailed);
    }

    // A copy, since it is still read after addPlex has changed the records.
    const PlexFields first = *changed.records.fieldsOf<PlexFields>(plexesOf(changed, volumeRid).front());
    const bool isStriped = first.Layout == PlexFields::striped;
    // For a striped plex each disk has to hold this much. Otherwise it is what all requests have
    // to reach together.
    const std::uint64_t length = columnSizeFor(first, changed.records.fieldsOf<VolumeFields>(volumeRid)->VolSize);
    if (isStriped && asked.size() < first.NumCol) {
      return ldmError(ErrorCode::ldmBadParameter, "AddMirror: Too few disks to create mirror");
    }
    if (!hasMirrors(typeOf(changed, volumeRid))) {
      if (Common::Error error = keepOnlyPlex(changed, volumeRid); error.failed()) return error;
    }
    SpaceRequests space = asked;
    // Surplus disks are dropped before the check and are not used: with 3 columns and 5 requests,
    // the last two go. Fewer than 3 were already refused above, so this never adds empty requests.
    if (isStriped) space.resize(first.NumCol);
    if (Common::Error error = checkDisksOfMirror(changed, volumeRid, space, isStriped ? length : 0); error.failed()) {
      return error;
    }
    const std::uint64_t plexRid = addPlex(changed, volumeRid, first.Layout, first.StripeSiz, first.NumCol);
    Common::Error error = isStriped ? fillStripedMirror(changed, plexRid, space, first.NumCol, length)
                                    : fillMirror(changed, plexRid, space, length);
    if (error.failed()) return error;
    // Names no column, as the whole plex has to be filled.
    changed.newRoom.push_back({volumeRid, plexRid});
    stampRecord(changed, volumeRid);
    return {};
  });
}

// The volume must be a mirror, the plex must belong to it, and the other plexes must keep the data
// without it. Only then is the plex removed.
Common::Error RemoveMirror(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t plexRid, bool reactivatesDisks) {
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    if (!hasMirrors(typeOf(changed, volumeRid))) {
      return ldmError(ErrorCode::ldmWrongVolumeType, "RemoveMirror: Try to remove mirror on non-mirror volume");
    }
    const auto* plex = changed.records.fieldsOf<PlexFields>(plexRid);
    // Comparing the parent keeps a valid RID of another volume's plex from being removed through
    // this volume.
    if (!plex || plex->Parent != volumeRid) {
      return ldmError(ErrorCode::ldmBadParameter, "RemoveMirror: Plex is not child of volume");
    }
    if (reactivatesDisks) {
      Common::Error error = reactivateStalledDisksOfVolume(changed, volumeRid, failedByVolume);
      if (error.failed()) return error;
    }
    // Asked after the reactivation, because disks that it brings back can count towards the data
    // that stays.
    if (!keepsDataWithout(changed, volumeRid, {plexRid})) {
      return ldmError(ErrorCode::ldmVolumeFailed, "RemoveMirror: no other plex holds all data");
    }
    std::vector<std::uint64_t> kept = plexesOf(changed, volumeRid);
    std::erase(kept, plexRid);
    const RecordGuid guid = changed.records.fieldsOf<VolumeFields>(volumeRid)->GUID;
    // True for a piece whose disk is known and lists this volume's GUID in its `shrunkHalves`. A
    // piece whose disk isn't found doesn't count.
    const auto hasShrunkApart = [&](std::uint64_t piece) {
      const LdmDisk* disk = changed.findDiskByRid(changed.records.fieldsOf<SubdiskFields>(piece)->DiskRID);
      return disk && disk->past.shrunkHalves.contains(guid);
    };
    // A plex with lost columns still passes as whole if all of its pieces are on such disks.
    const auto isWhole = [&](std::uint64_t other) {
      return changed.lostColumns(*changed.records.findRecordByRid(other)).empty() ||
             std::ranges::all_of(subdisksOf(changed, other), hasShrunkApart);
    };
    // One whole plex among those kept is enough. Otherwise at least one of them must have its
    // disks, or the removal is refused.
    if (std::ranges::none_of(kept, isWhole)) {
      const auto isThere = [&](std::uint64_t other) { return hasItsDisks(changed, other); };
      if (std::ranges::none_of(kept, isThere)) {
        return ldmError(ErrorCode::ldmDiskMissing, "RemoveMirror: the other plexes are on missing disks");
      }
      // If the missing half's disk comes back after all, it sees by this that an old one was kept in its place.
      if (kept.size() == 1 && !hasItsDisks(changed, plexRid))
        changed.records.fieldsOf<PlexFields>(kept.front())->PlxFlags |= PlexFields::waitsForCopy;
    }
    // Comes after all checks, since they still read the records of this plex.
    removePlex(changed, plexRid);
    stampRecord(changed, volumeRid);
    return {};
  });
}

// Allocates the new place, deletes the records of the old one and notes the column in `newRoom`.
// Its content is computed later by fillNewRoom from the other columns. Columns count from 0, so
// with 4 of them the last valid one is 3.
Common::Error ReplaceRAID5Column(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint32_t column,
                                 std::uint64_t diskRid, bool reactivatesDisks) {
  ldmTrace("ReplaceRAID5Column LDM");
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    const Vblk& volume = *changed.records.findRecordByRid(volumeRid);
    if (!changed.isLayoutSound(volume) || !hasParity(changed.volumeTypeOf(volume))) {
      return ldmError(ErrorCode::ldmWrongVolumeType);
    }
    const std::uint64_t plexRid = plexesOf(changed, volumeRid).front();
    const PlexFields plex = *changed.records.fieldsOf<PlexFields>(plexRid);
    if (column >= plex.NumCol) return ldmError(ErrorCode::ldmBadParameter);
    if (reactivatesDisks) {
      Common::Error error = reactivateStalledDisksOfVolume(changed, volumeRid, failedByVolume);
      if (error.ok()) error = reactivateStalledDisksOfRequest(changed, {{.diskRid = diskRid}}, failedByRequest);
      if (error.failed()) return error;
    }
    // The column is made from all the others.
    std::set<std::uint64_t> lost = changed.lostColumns(*changed.records.findRecordByRid(plexRid));
    // The column to be replaced may be lost itself. If only column 2 is lost, replacing column 2
    // goes on, but replacing column 1 fails, as column 2 would be needed to compute it.
    lost.erase(column);
    if (!lost.empty()) {
      return ldmError(ErrorCode::ldmVolumeFailed, "ReplaceRAID5Column - can't replace column on failed volume");
    }
    const LdmDisk* disk = changed.findDiskByRid(diskRid);
    if (!disk) {
      return ldmError(ErrorCode::ldmNoDiskRecord, "ReplaceRAID5Column: No Disk access object for disk with rid=%x",
                      diskRid);
    }
    if (disk->diskType == LdmDiskType::Missing) {
      return ldmError(ErrorCode::ldmDiskMissing, "ReplaceRAID5Column: Can't replace column to missing disk");
    }
    if (disk->diskType == LdmDiskType::Stalled) {
      return ldmError(ErrorCode::ldmDiskStalled, "ReplaceRAID5Column: Can't replace column to stalled disk");
    }
    if (Common::Error error = checkSpaceRequest(changed, {{.diskRid = diskRid}}); error.failed()) return error;

    // Gathers the present pieces of the column. A disk with another column is refused, for losing
    // it would then cost two columns at once. A disk that has this same column is accepted.
    std::vector<std::uint64_t> old;
    for (const std::uint64_t rid : subdisksOf(changed, plexRid)) {
      const auto* subdisk = changed.records.fieldsOf<SubdiskFields>(rid);
      if (subdisk->PlexIdx == column) {
        old.push_back(rid);
      } else if (subdisk->DiskRID == diskRid) {
        ldmTrace("ReplaceRAID5Column: the disk has another column");
        return diskInVolume();
      }
    }
    const std::uint64_t length = columnSizeFor(plex, changed.records.fieldsOf<VolumeFields>(volumeRid)->VolSize);
    // The old pieces still take up their space at this point. Moving a column within its own disk
    // therefore needs its full length free beside them.
    if (totalFreeSpace(changed.GetLdmFreeSpaces(*disk)) < length) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "ReplaceRAID5Column: No enough free space on disk with rid=%x",
                      diskRid);
    }
    // The old place stays as it is until the database names the new one.
    std::uint64_t offset = 0;
    Common::Error error = fillColumn(changed, plexRid, column, {.diskRid = diskRid}, length, offset);
    if (error.failed()) return error;
    // Goes by the RIDs gathered before fillColumn. Choosing by column number now would also delete
    // the new pieces, which have the same one.
    for (const std::uint64_t rid : old) changed.records.deleteRecordByRid(rid);
    // With the column named, only this one is computed and written, and the others are just read.
    changed.newRoom.push_back({volumeRid, plexRid, column});
    stampRecord(changed, plexRid);
    stampRecord(changed, volumeRid);
    return {};
  });
}

}  // namespace Fdisk::Ldm
