// Making volumes smaller and larger.
#include "fdisk/ldm/group/edit.h"

namespace Fdisk::Ldm {

namespace {

/// Cuts every column of the plex to this length.
void trimPlex(LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t length) {
  // VolOff counts from the start of the column, so the one length fits the pieces of all columns.
  // With a length of 100, a piece at 0 of 60 sectors stays, one at 60 of 80 is cut to 40, and one
  // at 140 is deleted.
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
    // This has to be tested first: past it VolOff is less than length, so the subtraction below
    // can't wrap, and no piece is left with a size of 0.
    if (subdisk->VolOff >= length) {
      group.records.deleteRecordByRid(rid);
    } else if (subdisk->VolOff + subdisk->Size > length) {
      subdisk->Size = length - subdisk->VolOff;
      stampRecord(group, rid);
    }
  }
}

// Goes through the pieces of the plex and keeps the one with the highest VolOff, whatever their
// order. In a concatenated plex the column is ignored. Answers 0 if there is no piece, so callers
// must check the fields that they look up with it.
std::uint64_t lastSubdisk(const LdmDiskGroup& group, std::uint64_t plexRid, std::uint64_t column) {
  std::uint64_t last = 0;
  const SubdiskFields* fields = nullptr;
  const bool isStriped = group.records.fieldsOf<PlexFields>(plexRid)->Layout != PlexFields::concatenated;
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    const auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
    if ((isStriped && subdisk->PlexIdx != column) || (fields && subdisk->VolOff <= fields->VolOff)) continue;
    last = rid;
    fields = subdisk;
  }
  return last;
}

/// Takes the free sectors right behind the sub-disk, as many as are wanted. Answers how many.
std::uint64_t extendSubdisk(LdmDiskGroup& group, std::uint64_t rid, std::uint64_t wanted) {
  auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
  const LdmDisk* disk = subdisk ? group.findDiskByRid(subdisk->DiskRID) : nullptr;
  if (!disk) return 0;
  // Start counts from pubStart(), while free extents are looked up by their place on the disk.
  // With a pubStart() of 63, a piece at 1000 of 500 sectors ends at 1563, and only an extent found
  // for that sector can be added to it.
  const std::uint64_t end = disk->pubStart() + subdisk->Start + subdisk->Size;
  const Extents free = group.GetLdmFreeSpaces(*disk);
  const Extent* behind = findFreeExtentAt(free, end);
  if (!behind) return 0;
  // May be less than wanted, and 0 is no error: the callers put what is left into fillColumn().
  const std::uint64_t taken = std::min(behind->size, wanted);
  subdisk->Size += taken;
  stampRecord(group, rid);
  return taken;
}

// Grows one volume by changing the records of the group in place. An error may come when some
// columns or plexes have already grown, so after a failed run the group is only partly changed and
// must not be used as the result.
class Growth {
 public:
  Growth(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t size, const SpaceRequests& space, GrowFlags flags)
      : group_(group), volumeRid_(volumeRid), size_(size), space_(space), flags_(flags) {}

  Common::Error run() {
    // The volume's record keeps the old size until all pieces have grown, for growMirrors() and
    // growStripes() read it again to learn where the new room begins.
    const std::uint64_t oldSize = volume().VolSize;
    const LdmVolType type = typeOf(group_, volumeRid_);
    Common::Error error;
    switch (type) {
      case LdmVolType::Simple:
      case LdmVolType::Spanned:
        error = growConcatenated(type == LdmVolType::Spanned, size_ - oldSize);
        break;
      case LdmVolType::Mirrored:
        error = growMirrors(size_ - oldSize);
        break;
      default:
        if (type == LdmVolType::MirroredStripes) ldmTrace("GrowVolume: RAID0+1");
        error = growStripes(type);
    }
    if (error.failed()) return error;
    // Not always what was asked for: growStripes() may have set size_ to what its columns hold
    // together.
    volume().VolSize = size_;
    stampRecord(group_, volumeRid_);
    return {};
  }

 private:
  VolumeFields& volume() { return *group_.records.fieldsOf<VolumeFields>(volumeRid_); }
  // The sum of all free extents, which needn't lie together. A disk that isn't found counts as
  // full, so callers report a lack of space for it.
  std::uint64_t freeOn(std::uint64_t diskRid) const {
    const LdmDisk* disk = group_.findDiskByRid(diskRid);
    return disk ? totalFreeSpace(group_.GetLdmFreeSpaces(*disk)) : 0;
  }

  // Only the first request counts here, and only its disk: the size comes from growth. The last
  // piece is extended if it lies on that disk, and fillColumn() gets the rest.
  Common::Error growConcatenated(bool isSpanned, std::uint64_t growth) {
    const SpaceRequest& where = space_.front();
    // Tested for the whole growth before any record is touched.
    if (freeOn(where.diskRid) < growth) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "GrowVolume: space allocation - not enough free disk space");
    }
    const std::uint64_t plexRid = plexesOf(group_, volumeRid_).front();
    std::uint64_t offset = columnEnd(group_, plexRid, 0);
    const std::uint64_t last = lastSubdisk(group_, plexRid, 0);
    const auto* subdisk = group_.records.fieldsOf<SubdiskFields>(last);
    if (!subdisk) {
      return ldmError(ErrorCode::ldmStructureDamaged, "GrowVolume: can't find subdisk for plex with rid=%x", plexRid);
    }
    if (subdisk->DiskRID == where.diskRid) {
      if (flags_.addsSubdisks && !isSpanned && !flags_.mayChangeType) {
        return ldmError(ErrorCode::ldmNotEnoughSpace,
                        "Grow Volume: not allow to grow restricted simple volume on other disk");
      }
      // With addsSubdisks the present piece stays as it is. Otherwise, for a growth of 100 with 30
      // free sectors right behind the piece, it takes 30, and 70 are left to be placed from an
      // offset that is 30 further on.
      const std::uint64_t taken = flags_.addsSubdisks ? 0 : extendSubdisk(group_, last, growth);
      // The piece goes on under a new rid, so last must not be used to find it after this.
      if (taken != 0) group_.records.renumber(last, group_.takeRid());
      growth -= taken;
      offset += taken;
    }
    stampRecord(group_, plexRid);
    return fillColumn(group_, plexRid, 0, {.diskRid = where.diskRid}, growth, offset,
                      "GrowVolume: no free space found");
  }

  /// All that the request gives this plex must be free, also if the plex needs less.
  Common::Error checkMirrorRequest(std::uint32_t number) const {
    for (const SpaceRequest& where : space_) {
      if (where.plexNumber != number) continue;
      // 0 means that the volume has nothing on this disk yet. A disk that holds another plex is
      // refused, since losing it would cost both copies at once.
      const std::uint32_t present = group_.plexNumberOnDisk(*group_.records.findRecordByRid(volumeRid_), where.diskRid);
      if (present != 0 && present != number) {
        return ldmError(ErrorCode::ldmBadParameter,
                        "GrowVolume: Try to grow plex on other mirror plex disk, plexidx=%x", number);
      }
      if (group_.findDiskByRid(where.diskRid)->diskType == LdmDiskType::Stalled) {
        return ldmError(ErrorCode::ldmDiskStalled, "GrowVolume: Can't grow mirror on stalled disk");
      }
      if (freeOn(where.diskRid) < where.size) {
        return ldmError(ErrorCode::ldmNotEnoughSpace, "GrowVolume: No space on disk with rid=%x", where.diskRid);
      }
    }
    return {};
  }

  /// Each plex grows on the disks that the request gives it.
  Common::Error growMirrors(std::uint64_t growth) {
    const std::uint64_t oldSize = volume().VolSize;
    for (const std::uint64_t plexRid : plexesOf(group_, volumeRid_)) {
      const std::uint32_t number = group_.plexNumber(*group_.records.findRecordByRid(plexRid));
      std::uint64_t rest = growth, offset = columnEnd(group_, plexRid, 0);
      // Each plex must end just where the volume does. Otherwise the new pieces would begin at
      // different places in the copies, or leave a gap.
      if (offset != oldSize) return ldmError(ErrorCode::ldmStructureDamaged);
      if (Common::Error error = checkMirrorRequest(number); error.failed()) return error;
      for (const SpaceRequest& where : space_) {
        if (where.plexNumber != number) continue;
        // Requests are used up in their order. For a growth of 100 and requests of 60 and 80, the
        // shares are 60 and 40. The offset goes by reference, for the next share has to begin
        // where this one ended.
        const std::uint64_t share = std::min(where.size, rest);
        Common::Error error =
            growOn(where.diskRid, plexRid, 0, share, offset, "GrowVolume: internal error - Free space not found");
        if (error.failed()) return error;
        rest -= share;
      }
      // A plex that no request names also ends here, with all of the growth left over.
      if (rest != 0) {
        return ldmError(ErrorCode::ldmNotEnoughSpace, "GrowVolume: No space for grow mirror (on all selected disks)");
      }
      stampRecord(group_, plexRid);
    }
    // The one column of a mirror's plex is as long as the volume, so the old volume size serves
    // here, where growStripes() passes the old length of a column.
    noteNewRoom(group_, volumeRid_, oldSize);
    return {};
  }

  /// Every column grows on its own disk, by whole stripes.
  Common::Error growStripes(LdmVolType type) {
    const std::vector<std::uint64_t> plexes = plexesOf(group_, volumeRid_);
    std::uint64_t oldLength = 0;
    for (const std::uint64_t plexRid : plexes) {
      // A copy, so that it holds whatever growColumn() does to the records.
      const PlexFields plex = *group_.records.fieldsOf<PlexFields>(plexRid);
      const bool tellsSteps = type == LdmVolType::MirroredStripes;
      if (tellsSteps) ldmTrace("GrowVolume: Scan Plex rid=%d", static_cast<int>(plexRid));
      if (tellsSteps) ldmTrace("GrowVolume: check existing of columns");
      if (Common::Error error = checkStripedRequest(type, plexRid, plex); error.failed()) return error;
      if (tellsSteps) ldmTrace("GrowVolume: Create partitions");
      const std::uint64_t length = columnSizeFor(plex, size_);
      oldLength = columnSizeFor(plex, volume().VolSize);
      for (std::uint64_t column = 0; column < plex.NumCol; ++column) {
        if (Common::Error error = growColumn(type, plexRid, column, length); error.failed()) return error;
      }
      stampRecord(group_, plexRid);
    }
    const PlexFields& first = *group_.records.fieldsOf<PlexFields>(plexes.front());
    const std::uint64_t length = columnSizeFor(first, size_);
    // The volume gets what its columns really hold, counted by the first plex. With a column
    // length of 400 and 3 data columns that is 1200, even if a slightly different size was asked
    // for.
    size_ = length * dataColumnsOf(first);
    if (!hasMirrors(type)) volume().Checkpnt = length;
    noteNewRoom(group_, volumeRid_, oldLength);
    return {};
  }

  // The disk of the column's last piece, since growth goes on from there. A column without pieces
  // gives an empty rid, which checkStripedRequest() reports as damage.
  std::uint64_t diskOfColumn(std::uint64_t plexRid, std::uint64_t column) const {
    const auto* subdisk = group_.records.fieldsOf<SubdiskFields>(lastSubdisk(group_, plexRid, column));
    return subdisk ? subdisk->DiskRID : Rid();
  }

  Common::Error checkStripedRequest(LdmVolType type, std::uint64_t plexRid, const PlexFields& plex) const {
    const auto isRequested = [&](std::uint64_t diskRid) {
      return std::ranges::find(space_, diskRid, &SpaceRequest::diskRid) != space_.end();
    };
    std::vector<std::uint64_t> disks;
    for (std::uint64_t column = 0; column < plex.NumCol; ++column) {
      disks.push_back(diskOfColumn(plexRid, column));
      if (disks.back() == 0) {
        return ldmError(ErrorCode::ldmStructureDamaged, "GrowVolume: Error get disk RID for plex index=%x", column);
      }
    }
    static constexpr char notRequested[] = "GrowVolume: Required disk with RID=%x not found in params";
    // The request serves all plexes, but this is called for one at a time. The disks of another
    // plex would be refused as additional ones by the last loop, so mirrored stripes must not get
    // that far.
    if (type == LdmVolType::MirroredStripes) {
      return isRequested(disks.back()) ? Common::Error()
                                       : ldmError(ErrorCode::ldmNoDiskRecord, notRequested, disks.back());
    }
    for (const std::uint64_t diskRid : disks) {
      if (!isRequested(diskRid)) return ldmError(ErrorCode::ldmBadParameter, notRequested, diskRid);
    }
    // With the loop above, this makes the requested disks the same set as those of the columns.
    // The sizes in the request play no part, for growColumn() works out what each column needs.
    for (const SpaceRequest& where : space_) {
      if (std::ranges::find(disks, where.diskRid) != disks.end()) continue;
      return ldmError(ErrorCode::ldmBadParameter, "GrowVolume: Additional disk  with RID=%x found in params",
                      where.diskRid);
    }
    return {};
  }

  Common::Error growColumn(LdmVolType type, std::uint64_t plexRid, std::uint64_t column, std::uint64_t length) {
    std::uint64_t offset = columnEnd(group_, plexRid, column);
    // A column that is long enough is left alone. This also keeps length - offset from wrapping
    // below.
    if (offset >= length) return {};
    const std::uint64_t diskRid = diskOfColumn(plexRid, column);
    const bool tellsSteps = type == LdmVolType::MirroredStripes;
    if (tellsSteps) {
      ldmTrace("Disk Rid for Stripe Column %d = %d", static_cast<int>(column), static_cast<int>(diskRid));
      ldmTrace("GrowVolume: check free spaces");
    }
    const LdmDisk* disk = group_.findDiskByRid(diskRid);
    if (!disk) {
      return ldmError(ErrorCode::ldmNoSuchDisk, "GrowVolume: Can't find disk access object for Rid = %x", diskRid);
    }
    // A stalled disk of a plain striped volume passes here and is left to isUsable().
    if (type != LdmVolType::Striped && disk->diskType == LdmDiskType::Stalled) {
      return ldmError(ErrorCode::ldmDiskStalled, type == LdmVolType::MirroredStripes
                                                     ? "GrowVolume: Can't grow RAID0+1 volume to stalled disk"
                                                     : "GrowVolume: can't grow volume on stalled disk");
    }
    if (!disk->isUsable()) return ldmError(ErrorCode::ldmDiskMissing);
    if (freeOn(diskRid) < length - offset) {
      return ldmError(ErrorCode::ldmNotEnoughSpace, "GrowVolume: No space on disk with RID = %x", diskRid);
    }
    if (tellsSteps) ldmTrace("GrowVolume: free space check ok");
    // The growth is worked out before growOn() starts to move the offset on, so it remains the
    // full difference.
    return growOn(diskRid, plexRid, column, length - offset, offset,
                  tellsSteps ? "GrowVolume: internal - free space not found" : "GrowVolume: No Free space found");
  }

  /// Other systems read a column best that is one piece.
  Common::Error growOn(std::uint64_t diskRid, std::uint64_t plexRid, std::uint64_t column, std::uint64_t growth,
                       std::uint64_t& offset, const char* complaint) {
    const std::uint64_t last = lastSubdisk(group_, plexRid, column);
    const auto* subdisk = group_.records.fieldsOf<SubdiskFields>(last);
    // Only a last piece on the very disk that was asked for can be extended. When a mirror's plex
    // goes on to another disk, it gets a new piece there.
    const bool mayExtend = !flags_.addsSubdisks && subdisk && subdisk->DiskRID == diskRid;
    const std::uint64_t taken = mayExtend ? extendSubdisk(group_, last, growth) : 0;
    offset += taken;
    return fillColumn(group_, plexRid, column, {.diskRid = diskRid}, growth - taken, offset, complaint);
  }

  LdmDiskGroup& group_;
  std::uint64_t volumeRid_;
  std::uint64_t size_;
  // Only a reference, so the request must outlive this object.
  const SpaceRequests& space_;
  GrowFlags flags_;
};

/// A disk that is missing knows the old size, and may be used alone.
Common::Error checkReadable(const LdmDiskGroup& group, std::uint64_t volumeRid) {
  const bool hasFailed = group.GetVolumeState(*group.records.findRecordByRid(volumeRid)) == LdmVolumeState::Failed;
  return hasFailed ? ldmError(ErrorCode::ldmVolumeFailed) : Common::Error();
}

}  // namespace

// Cuts each plex to the column length that the new size needs, then writes the volume's size from
// those lengths. All of it happens inside editVolume(), on the group that this hands in.
Common::Error ShrinkVolume(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t size, bool reactivatesDisks) {
  ldmTrace("ShrinkVolume LDM");
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    if (!changed.isLayoutSound(*changed.records.findRecordByRid(volumeRid))) {
      return ldmError(ErrorCode::ldmWrongVolumeType, "ShrinkVolume: Invalid volume type");
    }
    // The present size is refused too, whereas GrowVolume() accepts it.
    if (size == 0 || size >= changed.records.fieldsOf<VolumeFields>(volumeRid)->VolSize) {
      return ldmError(ErrorCode::ldmBadParameter,
                      "ShrinkVolume: New Volume size greater or equal to current volume size");
    }
    // Must come before the plexes are read, for a disk that comes back may bring other sizes and
    // pieces with it.
    if (reactivatesDisks) {
      Common::Error error =
          reactivateStalledDisksOfVolume(changed, volumeRid, "ShrinkVolume: auto reactivation of stalled disks failed");
      if (error.failed()) return error;
    }
    if (Common::Error error = checkReadable(changed, volumeRid); error.failed()) return error;
    std::uint64_t newSize = size;
    for (const std::uint64_t plexRid : plexesOf(changed, volumeRid)) {
      const PlexFields plex = *changed.records.fieldsOf<PlexFields>(plexRid);
      const std::uint64_t length = columnSizeFor(plex, size);
      // Each plex overwrites this, so the last one decides. The plexes of a volume have to agree
      // on it.
      newSize = length * dataColumnsOf(plex);
      trimPlex(changed, plexRid, length);
      stampRecord(changed, plexRid);
    }
    auto* volume = changed.records.fieldsOf<VolumeFields>(volumeRid);
    // Whole columns may hold more than was asked for, but shrinking must not make the volume
    // larger. If two data columns came out at 512 each for a volume of 1000, newSize would be
    // 1024, and 1000 stays.
    volume->VolSize = std::min(newSize, volume->VolSize);
    stampRecord(changed, volumeRid);
    return {};
  });
}

Common::Error GrowVolume(LdmDiskGroup& group, std::uint64_t volumeRid, std::uint64_t size, const SpaceRequests& space,
                         GrowFlags flags) {
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    const Vblk& volume = *changed.records.findRecordByRid(volumeRid);
    const std::uint64_t oldSize = volume.as<VolumeFields>()->VolSize;
    if (!changed.isLayoutSound(volume)) {
      return ldmError(ErrorCode::ldmWrongVolumeType, "GrowVolume: Invalid volume type");
    }
    constexpr std::uint64_t largestVolume = std::uint64_t{1} << 55;
    // Growth subtracts the old size from the new one without a sign, so a smaller size must not
    // get through. The largest size itself is still allowed.
    if (size < oldSize || size > largestVolume) return ldmError(ErrorCode::ldmNotEnoughSpace);
    if (flags.reactivatesDisks) {
      Common::Error error = reactivateStalledDisksOfVolume(changed, volumeRid,
                                                           "GrowVolume: Failed to reactivate stalled disks by volume");
      // The request may name disks on which the volume has nothing yet, so bringing back those of
      // the volume isn't enough.
      if (error.ok()) {
        error = reactivateStalledDisksOfRequest(changed, space,
                                                "GrowVolume: Failed to reactivate stalled disks by space request");
      }
      if (error.failed()) {
        return error;
      }
    }
    // Only now, for a volume that has failed may be readable again once its stalled disks are
    // back.
    if (Common::Error error = checkReadable(changed, volumeRid); error.failed()) return error;
    if (!space.empty() && !changed.findDiskByRid(space.front().diskRid)) {
      return ldmError(ErrorCode::ldmNoSuchDisk, "GrowVolume: Can't find Disk record for Rid = %x",
                      space.front().diskRid);
    }
    // Must come before Growth, whose checkMirrorRequest() takes it for granted that the requested
    // disks are found.
    if (Common::Error error = checkSpaceRequest(changed, space); error.failed()) {
      ldmTrace(
          "GrowVolume: space request array contain any of basic, missing, unsupported DB version or corrupted disks");
      return error;
    }
    // With the same size no piece is touched, but the disks brought back above still count as a
    // change, and the checks still apply.
    return size == oldSize ? Common::Error() : Growth(changed, volumeRid, size, space, flags).run();
  });
}

}  // namespace Fdisk::Ldm
