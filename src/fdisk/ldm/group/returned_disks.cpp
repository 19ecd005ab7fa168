#include "fdisk/ldm/group/returned_disks.h"

#include <algorithm>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/edit.h"
#include "fdisk/ldm/group/old_pieces.h"
#include "fdisk/ldm/group/own_volumes.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

/// Whether all disks of a plex that only they know are among these, and agree on it. One that is missing may be dead,
/// and a member may have deleted its column of a RAID-5 volume without the others (see adoptOwnVolumes).
bool comesWith(const LdmDiskGroup& group, const LdmDisk& disk, const Vblk& plex, const std::set<std::uint64_t>& disks) {
  const Records& own = disk.past.ownVolumes;
  const bool isParity = plex.as<PlexFields>()->Layout == PlexFields::raid;
  return std::ranges::all_of(own.childrenOf(plex), [&](const Vblk* piece) {
    const LdmDisk& other = *group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
    return other.diskType == LdmDiskType::Missing || (isParity && other.diskType == LdmDiskType::Dynamic) ||
           (disks.contains(other.diskRid) && hasSame(other.past.ownVolumes, *piece, own));
  });
}

/// Of these stalled disks, those that can come back without a loss. One that stays out may keep others out, whose data
/// count only as long as its own do.
std::set<std::uint64_t> findReturning(const LdmDiskGroup& group, std::set<std::uint64_t> disks) {
  const auto staysOut = [&](const Vblk* piece) {
    const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
    return !disk || (disk->diskType != LdmDiskType::Dynamic && !disks.contains(disk->diskRid));
  };
  for (std::size_t before = disks.size() + 1; disks.size() < before;) {
    before = disks.size();
    for (const std::uint64_t rid : std::set(disks)) {
      const LdmDisk& disk = *group.findDiskByRid(rid);
      const Records& resized = disk.past.resizedVolumes;
      const auto staysAlone = [&](const Vblk& record) {
        // Something else may lie there by now, until the group gives it up.
        if (const auto* piece = record.as<SubdiskFields>()) return isTaken(group.records, *piece, resized);
        return record.kind() == VblkKind::Plex && !comesWith(group, disk, record, disks);
      };
      const auto lacksOther = [&](const Vblk& record) {
        const auto* piece = record.as<SubdiskFields>();
        if (!piece || piece->DiskRID == rid) return false;
        const bool isColumn = resized.fieldsOf<PlexFields>(piece->PlexRID)->Layout == PlexFields::raid;
        return !(isColumn && resized.waitsForData(record)) &&
               !(disks.contains(piece->DiskRID) &&
                 hasSame(group.findDiskByRid(piece->DiskRID)->past.resizedVolumes, record, resized));
      };
      // On the disk of an old column, another volume may have grown into its room since. Only one of them can have it.
      const auto isGivenAway = [&](const Vblk& record) {
        const auto* piece = record.as<SubdiskFields>();
        return piece && resized.waitsForData(record) && std::ranges::any_of(disks, [&](std::uint64_t other) {
                 return isTaken(group.findDiskByRid(other)->past.resizedVolumes, *piece, resized);
               });
      };
      if (std::ranges::any_of(disk.past.ownVolumes, staysAlone) || std::ranges::any_of(resized, lacksOther) ||
          std::ranges::any_of(resized, isGivenAway) || !canTakeNewSizes(group, resized)) {
        disks.erase(rid);
      }
    }
    for (const Vblk& volume : group.records) {
      if (volume.kind() != VblkKind::Volume) continue;
      const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
      const std::set<std::uint64_t> current = group.currentPieces(volume);
      const auto isCurrent = [&](const Vblk* piece) { return current.contains(piece->rid); };
      const std::vector<const Vblk*> pieces = group.records.piecesOf(volume);
      // Alone, the older half would be taken for the volume.
      const std::set<std::uint64_t> halves = disksOfFormerMirror(group, volume);
      if (!std::ranges::includes(disks, halves)) std::erase_if(disks, [&](auto rid) { return halves.contains(rid); });
      const bool needsOthers =
          std::ranges::any_of(pieces, [&](const Vblk* piece) { return isCurrent(piece) && staysOut(piece); });
      std::set<std::uint32_t> lacking;  // columns that the members won't have
      for (const Vblk* piece : pieces) {
        if (!isCurrent(piece) || staysOut(piece)) lacking.insert(piece->as<SubdiskFields>()->PlexIdx);
      }
      const bool isLoose = !group.isRedundant(volume);
      const auto isWhole = [&](const Vblk* half) {
        return group.lostColumns(*half).empty() && std::ranges::none_of(group.records.childrenOf(*half), staysOut);
      };
      const auto isOnMember = [&](const Vblk* piece) {
        const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
        return isCurrent(piece) && disk && disk->diskType == LdmDiskType::Dynamic;
      };
      // A column that was written without others is of no use without them, nor is a part of a mirror's half.
      const bool fitsAlone =
          isLoose || !needsOthers ||
          (hasParity(group.volumeTypeOf(volume)) ? lacking.size() < 2
                                                 : std::ranges::any_of(group.records.childrenOf(volume), isWhole));
      const bool canLackIt = !isLoose && group.hasSource(volume), isMixed = isLoose && group.mayBeMixed(volume);
      // Where a member has a part of a mirror, this can't stay out as a whole, and its other disks may come back.
      const bool isOnMembers = !hasParity(group.volumeTypeOf(volume)) && std::ranges::any_of(pieces, isOnMember);
      // But once the disk is a member, a half of which only missing disks have the rest may be the newest, and no other
      // is read. That doesn't keep out what was used apart: a store of another system would put it in doubt.
      const auto hidesOthers = [&](const Vblk* piece, const DiskPast& past) {
        const auto isStalled = [&](const Vblk* other) {
          const LdmDisk* disk = group.findDiskByRid(other->as<SubdiskFields>()->DiskRID);
          return disk && disk->diskType == LdmDiskType::Stalled && staysOut(other);
        };
        return canLackIt && !past.isOfOtherTime && !past.mayBeNewest &&
               std::ranges::none_of(group.records.childrenOf(*group.records.parentOf(*piece)), isStalled);
      };
      for (const Vblk* piece : pieces) {
        if (staysOut(piece)) continue;
        const LdmDisk& disk = *group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
        if (disk.past.resizedVolumes.findVolumeByGuid(guid)) continue;  // it comes as it is there
        // Disks of another time are known to fit together only as long as they stay together.
        const bool countsAlone = isLoose && !disk.past.isOfOtherTimeFor(guid);
        const bool hasNothing = group.records.waitsForData(*piece) || disk.past.lostPieces.contains(piece->rid);
        const bool isKnownToBeOld =
            !disk.past.mayBeOlderFor(guid) && hasNothing && !disk.past.shrunkVolumes.contains(guid);
        const bool isKept = isLoose            ? isCurrent(piece) && !isMixed && (countsAlone || !needsOthers)
                            : isCurrent(piece) ? fitsAlone || (isOnMembers && !hidesOthers(piece, disk.past))
                                               : canLackIt || isKnownToBeOld;
        if (!isKept) disks.erase(disk.diskRid);
      }
    }
  }
  return disks;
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

/// The disk may have had a later store with one that is missing than the group has. Its own records no longer tell of
/// that once it is a member, and what it has of their volumes would seem to be older, or an old image of a mirror's
/// other half to be up to date. With just that number, the missing one would seem to have been away only, and what it
/// has of its own to be deleted.
void noteStoresOfPartners(LdmDiskGroup& group, const DiskPast& past) {
  for (const auto& [rid, store] : past.partnerStores) {
    const LdmDisk* partner = group.findDiskByRid(rid);
    auto* record = group.records.fieldsOf<DiskFields>(rid);
    if (!record || !partner || partner->diskType != LdmDiskType::Missing || record->LogId == 0) continue;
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
  for (const std::uint64_t rid : diskRids) {
    LdmDisk& disk = *group.findDiskByRid(rid);
    noteStoresOfPartners(group, disk.past);
    disk.diskType = LdmDiskType::Dynamic;
    disk.past = {};
  }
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
