#include "fdisk/ldm/group/returned_disks.h"

#include <algorithm>
#include <utility>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/edit.h"
#include "fdisk/ldm/group/old_pieces.h"
#include "fdisk/ldm/group/own_volumes.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

/// Of stalled disks, those that can come back without a loss. One that stays out may keep others out, whose data count
/// only as long as its own do.
class Return {
 public:
  Return(const LdmDiskGroup& group, std::set<std::uint64_t> disks) : group_(group), disks_(std::move(disks)) {}

  std::set<std::uint64_t> find() {
    for (std::size_t before = disks_.size() + 1; disks_.size() < before;) {
      before = disks_.size();
      for (const std::uint64_t rid : std::set(disks_)) {
        if (!canBringOwnVolumes(rid) || !canBringNewSizes(rid)) disks_.erase(rid);
      }
      for (const Vblk& volume : group_.records) {
        if (volume.kind() == VblkKind::Volume) keepDisksOutFor(volume);
      }
    }
    return std::move(disks_);
  }

 private:
  const LdmDisk* diskOf(const Vblk& piece) const { return group_.findDiskByRid(piece.as<SubdiskFields>()->DiskRID); }

  bool staysOut(const Vblk& piece) const {
    const LdmDisk* disk = diskOf(piece);
    return !disk || (disk->diskType != LdmDiskType::Dynamic && !disks_.contains(disk->diskRid));
  }

  /// Of each plex that only they know, all disks must come back, and agree on it. One that is missing may be dead, and
  /// a member may have deleted its column of a RAID-5 volume without the others (see adoptOwnVolumes).
  bool canBringOwnVolumes(std::uint64_t rid) const {
    const DiskPast& past = group_.findDiskByRid(rid)->past;
    return std::ranges::none_of(past.ownVolumes, [&](const Vblk& record) {
      // Something else may lie there by now, until the group gives it up.
      if (const auto* piece = record.as<SubdiskFields>()) return isTaken(group_.records, *piece, past.resizedVolumes);
      const auto* plex = record.as<PlexFields>();
      return plex && !std::ranges::all_of(past.ownVolumes.childrenOf(record), [&](const Vblk* piece) {
               const LdmDisk& disk = *diskOf(*piece);
               return disk.diskType == LdmDiskType::Missing ||
                      (plex->Layout == PlexFields::raid && disk.diskType == LdmDiskType::Dynamic) ||
                      (disks_.contains(disk.diskRid) && hasSame(disk.past.ownVolumes, *piece, past.ownVolumes));
             });
    });
  }

  bool canBringNewSizes(std::uint64_t rid) const {
    const Records& resized = group_.findDiskByRid(rid)->past.resizedVolumes;
    const auto isRefused = [&](const Vblk& record) {
      const auto* piece = record.as<SubdiskFields>();
      if (!piece) return false;
      // On the disk of an old column, another volume may have grown into its room since. Only one of them can have it.
      const auto isGivenAwayOn = [&](std::uint64_t disk) {
        return isTaken(group_.findDiskByRid(disk)->past.resizedVolumes, *piece, resized);
      };
      if (resized.waitsForData(record) && std::ranges::any_of(disks_, isGivenAwayOn)) return true;
      if (piece->DiskRID == rid) return false;
      const LdmDisk* other = diskOf(record);
      const bool knowsIt = other && hasSame(other->past.resizedVolumes, record, resized);
      const bool isColumn = resized.fieldsOf<PlexFields>(piece->PlexRID)->Layout == PlexFields::raid;
      // What knows nothing of the new size is a half that was left behind before the last write.
      const bool canStayOut = resized.waitsForData(record) && (isColumn || !knowsIt);
      return !canStayOut && !(knowsIt && disks_.contains(piece->DiskRID));
    };
    return std::ranges::none_of(resized, isRefused) && canTakeNewSizes(group_, resized);
  }

  /// What a volume is once the disks are back.
  struct Outlook {
    std::set<std::uint64_t> current;  // of its pieces
    bool isLoose;                     // neither a mirror nor RAID-5
    bool needsOthers;                 // which stay out
    bool fitsAlone;                   // without those
    bool canLackPiece;                // for others have it all
    bool isMixed;
    bool isOnMembers;  // in part
  };

  Outlook lookAt(const Vblk& volume) const {
    const std::set<std::uint64_t> current = group_.currentPieces(volume);
    const std::vector<const Vblk*> pieces = group_.records.piecesOf(volume);
    const bool isParity = hasParity(group_.volumeTypeOf(volume)), isLoose = !group_.isRedundant(volume);
    bool needsOthers = false, isOnMembers = false;
    std::set<std::uint32_t> lacking;  // columns that the members won't have
    for (const Vblk* piece : pieces) {
      const LdmDisk* disk = diskOf(*piece);
      const bool isCurrent = current.contains(piece->rid);
      needsOthers |= isCurrent && staysOut(*piece);
      // Where a member has a part of a mirror, this can't stay out as a whole, and its other disks may come back.
      isOnMembers |= !isParity && isCurrent && disk && disk->diskType == LdmDiskType::Dynamic;
      if (!isCurrent || staysOut(*piece)) lacking.insert(piece->as<SubdiskFields>()->PlexIdx);
    }
    const auto isWhole = [&](const Vblk* half) {
      return group_.lostColumns(*half).empty() &&
             std::ranges::none_of(group_.records.childrenOf(*half),
                                  [&](const Vblk* piece) { return staysOut(*piece); });
    };
    // A column that was written without others is of no use without them, nor is a part of a mirror's half.
    const bool fitsAlone =
        isLoose || !needsOthers ||
        (isParity ? lacking.size() < 2 : std::ranges::any_of(group_.records.childrenOf(volume), isWhole));
    return {current,
            isLoose,
            needsOthers,
            fitsAlone,
            !isLoose && group_.hasSource(volume),
            isLoose && group_.mayBeMixed(volume),
            isOnMembers};
  }

  void keepDisksOutFor(const Vblk& volume) {
    // Alone, the older half would be taken for the volume.
    const std::set<std::uint64_t> halves = disksOfFormerMirror(group_, volume);
    if (!std::ranges::includes(disks_, halves)) std::erase_if(disks_, [&](auto rid) { return halves.contains(rid); });
    const Outlook outlook = lookAt(volume);
    for (const Vblk* piece : group_.records.piecesOf(volume)) {
      if (!staysOut(*piece) && !canBring(*piece, volume, outlook)) disks_.erase(diskOf(*piece)->diskRid);
    }
  }

  bool canBring(const Vblk& piece, const Vblk& volume, const Outlook& outlook) const {
    const DiskPast& past = diskOf(piece)->past;
    const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
    if (past.resizedVolumes.findVolumeByGuid(guid)) return true;  // it comes as it is there
    const bool isCurrent = outlook.current.contains(piece.rid);
    // Disks of another time are known to fit together only as long as they stay together.
    if (outlook.isLoose) return isCurrent && !outlook.isMixed && (!past.isOfOtherTimeFor(guid) || !outlook.needsOthers);
    if (isCurrent) return outlook.fitsAlone || (outlook.isOnMembers && !(outlook.canLackPiece && hidesOthers(piece)));
    const bool hasNothing = group_.records.waitsForData(piece) || past.lostPieces.contains(piece.rid);
    const bool isKnownToBeOld = !past.mayBeOlderFor(guid) && hasNothing && !past.shrunkVolumes.contains(guid);
    return outlook.canLackPiece || isKnownToBeOld;
  }

  /// Once the disk is a member, a half of which only missing disks have the rest may be the newest, and no other is
  /// read. That doesn't keep out what was used apart: a store of another system would put it in doubt.
  bool hidesOthers(const Vblk& piece) const {
    const DiskPast& past = diskOf(piece)->past;
    const auto isStalled = [&](const Vblk* other) {
      const LdmDisk* disk = diskOf(*other);
      return disk && disk->diskType == LdmDiskType::Stalled && staysOut(*other);
    };
    return !past.isOfOtherTime && !past.mayBeNewest &&
           std::ranges::none_of(group_.records.childrenOf(*group_.records.parentOf(piece)), isStalled);
  }

  const LdmDiskGroup& group_;
  std::set<std::uint64_t> disks_;
};

std::set<std::uint64_t> findReturning(const LdmDiskGroup& group, std::set<std::uint64_t> disks) {
  return Return(group, std::move(disks)).find();
}

/// What these disks and the members have of mirrors and RAID-5 volumes, where others have newer data.
void markOldPieces(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids) {
  for (const Vblk& volume : group.records) {
    if (volume.kind() != VblkKind::Volume || !group.isRedundant(volume)) continue;
    const std::set<std::uint64_t> current = group.currentPieces(volume);
    for (const Vblk* piece : group.records.piecesOf(volume)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      const bool isMember = disk && (disk->diskType == LdmDiskType::Dynamic || diskRids.contains(disk->diskRid));
      if (!isMember || current.contains(piece->rid) || group.isToBeFilled(*piece)) continue;
      markAsOld(group, volume, *piece);
      if (!disk->past.lostPieces.contains(piece->rid)) continue;
      group.records.fieldsOf<SubdiskFields>(piece->rid)->Flags |= SubdiskFields::waitsForRebuild;
    }
  }
}

/// The disk may have had a later store with one that is missing or stays out than the group has. Its own records no
/// longer tell of that once it is a member, and what it has of their volumes would seem to be older, or an old image of
/// a mirror's other half to be up to date. With just that number, the other one would seem to have been away only, and
/// what it has of its own to be deleted.
void noteStoresOfPartners(LdmDiskGroup& group, const DiskPast& past) {
  for (const auto& [rid, store] : past.partnerStores) {
    const LdmDisk* partner = group.findDiskByRid(rid);
    auto* record = group.records.fieldsOf<DiskFields>(rid);
    if (!record || !partner || partner->diskType == LdmDiskType::Dynamic || record->LogId == 0) continue;
    // One that no store can have had is damage, and the group couldn't count on from there.
    if (store > record->LogId && store <= group.nextLogCommitId) record->LogId = store - 1;
  }
}

/// Whether a stalled disk has as much room for records as the newest copy. Another would keep the group from being
/// changed, so it only comes back when somebody asks for it.
bool hasRoomForRecords(const LdmDiskGroup& group, const LdmDisk& disk) {
  return disk.heads.slotCount() >= group.vmdb.lastVblkIndex.value();
}

/// Whether the disk would come back if it had only what the group shows, so that no volume can be reactivated for it.
bool staysOutForOwnVolumes(LdmDiskGroup group, std::set<std::uint64_t> known, std::uint64_t diskRid) {
  DiskPast& past = group.findDiskByRid(diskRid)->past;
  if (!past.hasOwnData()) return false;
  past.mayHoldMore = false;
  past.ownVolumes = {};
  known.insert(diskRid);
  return findReturning(group, std::move(known)).contains(diskRid);
}

}  // namespace

void makeDynamic(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids) {
  // First, for the pieces that a mirror has lost by shrinking don't make it old.
  for (const std::uint64_t rid : diskRids) adoptNewSizes(group, group.findDiskByRid(rid)->past.resizedVolumes);
  markOldPieces(group, diskRids);
  // Their own volumes come after that, for they are as old or as new as the disks say.
  for (const std::uint64_t rid : diskRids) adoptOwnVolumes(group, group.findDiskByRid(rid)->past.ownVolumes);
  for (const std::uint64_t rid : diskRids) group.findDiskByRid(rid)->diskType = LdmDiskType::Dynamic;
  // Now that these are back, only what is still outside gets a mark.
  for (const std::uint64_t rid : diskRids) markHalvesOutside(group, *group.findDiskByRid(rid));
  for (const std::uint64_t rid : diskRids)
    noteStoresOfPartners(group, std::exchange(group.findDiskByRid(rid)->past, {}));
}

void takeDisksBack(LdmDiskGroup& group) {
  std::set<std::uint64_t> known;
  for (const LdmDisk& disk : group.disks) {
    const bool isKnown = disk.diskType == LdmDiskType::Stalled && disk.diskRid != 0 && !disk.past.hasOwnData();
    if (isKnown && hasRoomForRecords(group, disk)) known.insert(disk.diskRid);
  }
  if (!known.empty()) makeDynamic(group, findReturning(group, std::move(known)));
}

Common::Error settleDisks(const LdmDiskGroup& old, LdmDiskGroup& changed) {
  takeDisksBack(changed);
  for (const Vblk& record : changed.records) {
    const auto* subdisk = record.as<SubdiskFields>();
    const LdmDisk* disk = subdisk ? changed.findDiskByRid(subdisk->DiskRID) : nullptr;
    if (!disk || disk->diskType != LdmDiskType::Stalled) continue;
    const auto* before = old.records.fieldsOf<SubdiskFields>(record.rid);
    if (!before || before->Size < subdisk->Size) return ldmError(ErrorCode::ldmDiskStalled);
  }
  return {};
}

Common::Error reactivateStalledDisk(LdmDiskGroup& group, std::uint64_t diskRid) {
  LdmDisk* asked = group.findDiskByRid(diskRid);
  if (!asked || asked->diskType != LdmDiskType::Stalled) return {};
  if (asked->dbState == LdmDbState::Invalid) asked->past.mayHoldMore = false;  // what the others say is all there is
  std::set<std::uint64_t> known;
  for (const LdmDisk& disk : group.disks) {
    const bool isKnown = disk.diskType == LdmDiskType::Stalled && disk.diskRid != 0 && !disk.past.mayHoldMore;
    if (isKnown && (disk.diskRid == diskRid || hasRoomForRecords(group, disk))) known.insert(disk.diskRid);
  }
  std::set<std::uint64_t> returning = findReturning(group, known);
  if (!returning.contains(diskRid) && staysOutForOwnVolumes(group, std::move(known), diskRid)) {
    return Common::ErrorRecord::createWide(ErrorCode::ldmDiskStalled, catalogueTexts[Text::ldmDiskHasOthers]);
  }
  if (!returning.contains(diskRid)) {
    return ldmError(ErrorCode::ldmDiskStalled, "The disk may hold what is newest of a volume, or more than is known");
  }
  // Others with volumes of their own come only if this one can't come without them.
  for (const LdmDisk& disk : group.disks) {
    if (disk.diskRid == diskRid || !disk.past.hasOwnData() || !returning.contains(disk.diskRid)) continue;
    std::set<std::uint64_t> fewer = returning;
    fewer.erase(disk.diskRid);
    fewer = findReturning(group, std::move(fewer));
    if (fewer.contains(diskRid)) returning = std::move(fewer);
  }
  makeDynamic(group, returning);
  return {};
}

}  // namespace Fdisk::Ldm
