#include "fdisk/ldm/group/disk_past.h"

#include <algorithm>
#include <utility>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/own_volumes.h"
#include "fdisk/ldm/group/store_marks.h"
#include "fdisk/ldm/group/vblk_image.h"

namespace Fdisk::Ldm {

namespace {

/// Whether another system made the volume in the last store of this database, and these records have it from there. A
/// store of ours may have given it a later number since (store_marks). Windows makes a volume in steps, and numbers
/// each: the pieces come first, and the volume itself has the last one.
bool haveNewVolume(const Records& records, const Database& own, const Vblk& volume) {
  const auto* now = records.fieldsOf<VolumeFields>(volume.rid);
  if (volume.kind() != VblkKind::Volume || !now) return false;
  VolumeFields then = *volume.as<VolumeFields>();
  const std::uint64_t stepsBetween = hasParity(own.records.volumeTypeOf(volume)) ? 4 : 3;
  const std::uint64_t firstStep = std::exchange(then.LogComId, now->LogComId) - stepsBetween;
  const std::vector<const Vblk*> pieces = own.records.piecesOf(volume);
  return then == *now && !pieces.empty() && std::ranges::all_of(pieces, [&](const Vblk* piece) {
           return commitIdOf(*piece) == firstStep && hasSame(records, *piece, own.records);
         });
}

}  // namespace

bool comeFrom(const Database& own, const Records& records, const Vmdb& vmdb) {
  const std::uint64_t last = own.vmdb.committedLogId.value();
  const bool isNewest = vmdb.committedLogId.value() == last;
  const auto isOfStore = [&](const Vblk& record) { return commitIdOf(record) == last && last != 0; };
  const auto isSame = [&](const Vblk& record, const Vblk& known) {
    // What has become old since keeps its number.
    Vblk then = record;
    const auto* half = known.as<PlexFields>();
    const auto* piece = known.as<SubdiskFields>();
    if (auto* fields = then.as<PlexFields>(); fields && half)
      fields->PlxFlags |= half->PlxFlags & PlexFields::waitsForCopy;
    if (auto* fields = then.as<SubdiskFields>(); fields && piece)
      fields->Flags |= piece->Flags & SubdiskFields::waitsForRebuild;
    return then.fields == known.fields && hasSame(records, record, own.records);
  };
  bool hasAny = false;
  for (const Vblk& record : own.records) {
    if (!isOfStore(record)) continue;
    const Vblk* known = records.findRecordByRid(record.rid);
    const bool hasIt =
        (known && isOfStore(*known) && isSame(record, *known)) || (!isNewest && haveNewVolume(records, own, record));
    if (!hasIt && (isNewest || (known && isOfStore(*known)))) return false;
    hasAny |= hasIt;
  }
  return hasAny && std::ranges::none_of(records, [&](const Vblk& record) {
           return isOfStore(record) && !own.records.findRecordByRid(record.rid);
         });
}

namespace {

bool hasColumn(const Database& own) {
  return std::ranges::any_of(own.records.childrenOf(*own.ownDisk()), [&](const Vblk* piece) {
    const Vblk* plex = own.records.parentOf(*piece);
    return plex && plex->as<PlexFields>()->Layout == PlexFields::raid;
  });
}

/// Whether it calls a half of a mirror old that the group takes for good.
bool knowsOldHalf(const LdmDiskGroup& group, const Database& own) {
  return std::ranges::any_of(own.records, [&](const Vblk& record) {
    const auto* half = record.as<PlexFields>();
    const auto* known = half ? group.records.fieldsOf<PlexFields>(record.rid) : nullptr;
    return known && half->PlxFlags & ~known->PlxFlags & PlexFields::waitsForCopy;
  });
}

/// Whether the disk has changes that the group never had. Each change gets a higher id than those before, so a disk
/// that was only away has all that is as old as its last one. Two that were made apart may get the same, which matters
/// for columns, which would be mixed, and where only the disk knows that a half of a mirror is old.
bool wasChangedApart(const LdmDiskGroup& group, const Database& own) {
  const std::uint64_t last = own.vmdb.committedLogId.value();
  const std::uint64_t newest = group.vmdb.committedLogId.value();
  const bool mayHaveSameNumber = last == newest && (hasColumn(own) || knowsOldHalf(group, own));
  return last > newest || (mayHaveSameNumber && !comeFrom(own, group.records, group.vmdb)) ||
         std::ranges::any_of(group.records, [&](const Vblk& record) {
           return commitIdOf(record) != 0 && commitIdOf(record) <= last && !hasSame(own.records, record, group.records);
         });
}

/// Whether the disk has had a store that the group has never heard of.
bool wasUsedApart(const LdmDiskGroup& group, const Database& own) {
  const Vblk* known = group.records.findDiskByGuid(own.privHead.diskGuid.text());
  const std::uint64_t lastKnown = known ? known->as<DiskFields>()->LogId : 0;
  return own.ownDisk()->as<DiskFields>()->LogId > lastKnown || wasChangedApart(group, own);
}

/// Whether nothing came after the last store that the disk had with its group.
bool wasOnlyAway(const LdmDiskGroup& group, const Database& own) {
  const Vblk* known = group.records.findDiskByGuid(own.privHead.diskGuid.text());
  const std::uint64_t lastKnown = known ? known->as<DiskFields>()->LogId : 0;
  if (own.vmdb.committedLogId.value() != lastKnown) return own.isFinishedIn(group.records);
  // Another system that has used the disk apart may have come to the number which a store left for a doubt
  // (store_marks). It counts on by a few, and no record tells of its deletions. We count on by chance, mostly by
  // thousands. Only a store that was cut off leaves the disk's own record ahead.
  constexpr std::uint64_t mostUntold = 16;
  const Vblk* ownRecord = own.ownDisk();
  return !ownRecord || ownRecord->as<DiskFields>()->LogId >= lastKnown ||
         largestCommitId(own.records) + mostUntold < lastKnown;
}

/// Whether the group, or another disk that was only away, has had the last store of this database. The disk hasn't been
/// used since then.
bool wasLastUsedWithOthers(const LdmDiskGroup& group, const Database& own,
                           const std::vector<const Database*>& databases) {
  return comeFrom(own, group.records, group.vmdb) || std::ranges::any_of(databases, [&](const Database* other) {
           return other != &own && wasOnlyAway(group, *other) && comeFrom(own, other->records, other->vmdb);
         });
}

/// Whether it calls a column old that the group takes for good, because another disk has brought the volume since: the
/// new records don't tell how old it is. Without this disk's column, nobody can have copied that one anew.
bool knowsOldColumn(const LdmDiskGroup& group, const Database& own) {
  return std::ranges::any_of(own.records.childrenOf(*own.ownDisk()), [&](const Vblk* column) {
    const Vblk* plex = own.records.parentOf(*column);
    const auto* volume = plex ? own.records.fieldsOf<VolumeFields>(plex->as<PlexFields>()->Parent) : nullptr;
    const Vblk* known = volume ? group.findVolumeByGuid(volume->GUID) : nullptr;
    if (!known || known->as<VolumeFields>()->Id == volume->Id || !hasParity(group.volumeTypeOf(*known))) return false;
    const auto isOldHere = [&](const Vblk* piece) {
      return own.records.waitsForData(*piece) &&
             std::ranges::any_of(group.records.piecesOf(*known), [&](const Vblk* now) {
               return now->as<SubdiskFields>()->PlexIdx == piece->as<SubdiskFields>()->PlexIdx &&
                      !group.records.waitsForData(*now);
             });
    };
    return !own.records.waitsForData(*column) && std::ranges::any_of(own.records.childrenOf(*plex), isOldHere);
  });
}

/// Whether another disk, which seems to have been away only, has an older database with a higher number, or a newer one
/// with a lower number. Then one of the two was used apart, and nothing tells which.
bool contradictsOther(const LdmDiskGroup& group, const Database& own, const std::vector<const Database*>& databases) {
  const std::uint64_t stamp = own.vmdb.timestamp.value(), last = own.vmdb.committedLogId.value();
  return std::ranges::any_of(databases, [&](const Database* other) {
    const std::uint64_t otherStamp = other->vmdb.timestamp.value(), otherLast = other->vmdb.committedLogId.value();
    const bool contradicts = (otherStamp < stamp && otherLast > last) || (otherStamp > stamp && otherLast < last);
    return contradicts && other->ownDisk() && !wasUsedApart(group, *other);
  });
}

/// Whether no other half of a mirror was known to be better when the disk was last used, or none that the group has
/// kept.
bool wasTheBetterHalf(const LdmDiskGroup& group, const Vblk& known, const Records& own, const Vblk& plex) {
  const std::vector<const Vblk*> halves = own.childrenOf(*own.parentOf(plex));
  const auto isOld = [](const Vblk* half) { return half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy; };
  const auto wasGivenUpFor = [&](const Vblk* half) { return isOld(half) && hasSame(own, *half, group.records); };
  return halves.size() > 1 &&
         (std::ranges::all_of(halves, [&](const Vblk* half) { return half == &plex || isOld(half); }) ||
          (!isOld(&plex) && std::ranges::all_of(group.records.childrenOf(known), wasGivenUpFor)));
}

/// Whether another half of this mirror became a volume of its own when its disk came back to the group, and is missing
/// now. This one is all that is left then.
bool isLeftOfMirror(const LdmDiskGroup& group, const Vblk& volume, const Vblk& known) {
  const auto &then = *volume.as<VolumeFields>(), &now = *known.as<VolumeFields>();
  const bool isNewRecord = known.rid != volume.rid || now.Id != then.Id;
  return isNewRecord && then.NumChild > 1 &&
         std::ranges::none_of(group.records.piecesOf(known), [&](const Vblk* piece) {
           const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
           return disk && disk->isUsable();
         });
}

/// Whether the piece belongs to a half of a mirror and was never written, so that it has no data, not even old ones.
bool isBlankHalf(const Records& records, const Vblk& piece) {
  const Vblk* plex = records.parentOf(piece);
  return plex && plex->as<PlexFields>()->Layout != PlexFields::raid &&
         piece.as<SubdiskFields>()->Flags & SubdiskFields::waitsForRebuild;
}

/// How many of these pieces are on disks that are up to date. Where a copy of one is there, it may be the copy that has
/// the piece.
std::ptrdiff_t countOnMembers(const LdmDiskGroup& group, const Records& own, const std::vector<const Vblk*>& pieces) {
  return std::ranges::count_if(pieces, [&](const Vblk* piece) {
    const auto* record = own.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    if (!record || std::ranges::count(group.disks, record->DiskGuid.text, &LdmDisk::diskGuid) != 1) return false;
    return std::ranges::find(group.disks, record->DiskGuid.text, &LdmDisk::diskGuid)->diskType == LdmDiskType::Dynamic;
  });
}

/// Whether a copy of a volume can't have been used without disks that are up to date. The group knows what became of
/// it then.
bool needsMember(const LdmDiskGroup& group, const Records& own, const Vblk& plex) {
  const bool isParity = plex.as<PlexFields>()->Layout == PlexFields::raid;
  std::vector<const Vblk*> pieces = own.childrenOf(plex);
  if (isParity) std::erase_if(pieces, [&](const Vblk* piece) { return own.waitsForData(*piece); });
  return countOnMembers(group, own, pieces) > (isParity ? 1 : 0);
}

/// Whether another disk with a part of this plex knows the database's own disk from a later time: it was put back to an
/// old state, and so were its data.
bool isOlderThanOtherParts(const Database& own, const Vblk& plex, const std::vector<const Database*>& databases) {
  const std::uint64_t ownStore = own.ownDisk()->as<DiskFields>()->LogId;
  return std::ranges::any_of(databases, [&](const Database* other) {
    const Vblk* otherDisk = other->ownDisk();
    const Vblk* then = other->records.findDiskByGuid(own.privHead.diskGuid.text());
    if (!otherDisk || !then || !hasSame(other->records, plex, own.records) || own.isFinishedIn(other->records))
      return false;
    const auto isThere = [&](const Vblk* piece) { return piece->as<SubdiskFields>()->DiskRID == otherDisk->rid; };
    const auto& known = *then->as<DiskFields>();
    return known.LogId > ownStore && !(known.Flags & DiskFields::wasDetached) && then->rid != otherDisk->rid &&
           std::ranges::any_of(own.records.childrenOf(plex), isThere);
  });
}

/// Whether another disk with a part of this half has taken part in the store that gave the half up, or a later one. The
/// parts are of no use without each other.
bool wasGivenUpByOthers(const LdmDiskGroup& group, const Database& own, const Vblk& known, const Vblk& half,
                        const std::vector<const Database*>& databases) {
  const std::uint64_t change = commitIdOf(known);  // the removal of the half, or a later one
  if (change <= own.vmdb.committedLogId.value()) return false;
  // What keepTraceOfApartDisks (store_marks) leaves in a mirror's record may be older than that. It is odd where commit
  // ids are even.
  const bool isTrace = group.isRedundant(known) && (group.vmdb.committedLogId.value() - change) % 2 != 0;
  return std::ranges::any_of(own.records.childrenOf(half), [&](const Vblk* piece) {
    const auto* then = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    const Vblk* now = then ? group.records.findDiskByGuid(then->DiskGuid.text) : nullptr;
    const LdmDisk* disk = now ? group.findDiskByRid(now->rid) : nullptr;
    if (!disk || disk->diskGuid == own.privHead.diskGuid.text()) return false;
    // The group may have changed the mirror again while the disk was away.
    const auto knowsIt = [&](const Database* other) {
      return other->privHead.diskGuid.text() == disk->diskGuid && other->ownDisk() &&
             other->vmdb.timestamp.value() > own.vmdb.timestamp.value() && !wasUsedApart(group, *other) &&
             !findPiece(other->records, *other->ownDisk(), own.records, *piece->as<SubdiskFields>(), &own.records);
    };
    if (std::ranges::any_of(databases, knowsIt)) return true;
    if (isTrace || now->as<DiskFields>()->LogId <= change) return false;
    // One that was put back to an old state still has its part.
    return !disk->isUsable() || disk->heads.vmdb.committedLogId.value() >= now->as<DiskFields>()->LogId;
  });
}

/// Whether other disks that a copy of a volume needs have seen it deleted, though they have missed a later store, or
/// were only away when that happened.
bool wasDeletedWithOthers(const LdmDiskGroup& group, const Database& own, const Vblk& plex,
                          const std::vector<const Database*>& databases) {
  const RecordGuid& volume = own.records.parentOf(plex)->as<VolumeFields>()->GUID;
  const auto hasSeenIt = [&](const Vblk* piece) {
    const auto* disk = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    if (!disk || std::ranges::count(group.disks, disk->DiskGuid.text, &LdmDisk::diskGuid) != 1) return false;
    return std::ranges::any_of(databases, [&](const Database* other) {
      if (other->privHead.diskGuid.text() != disk->DiskGuid.text || !other->ownDisk()) return false;
      if (other != &own && (wasOnlyAway(group, *other) || wasLastUsedWithOthers(group, *other, databases))) return true;
      return !other->records.findVolumeByGuid(volume) && other->vmdb.timestamp.value() > own.vmdb.timestamp.value() &&
             other->vmdb.committedLogId.value() > own.vmdb.committedLogId.value() && !wasUsedApart(group, *other);
    });
  };
  std::vector<const Vblk*> pieces = own.records.childrenOf(plex);
  const bool isParity = plex.as<PlexFields>()->Layout == PlexFields::raid;
  const bool canLackOne =
      std::erase_if(pieces, [&](const Vblk* piece) { return own.records.waitsForData(*piece); }) == 0;
  return std::ranges::count_if(pieces, hasSeenIt) > (isParity && canLackOne ? 1 : 0);
}

/// Whether the disk itself, or a copy of it, has had a store that it knows nothing of: others call a half of a mirror
/// or a column old since then, which took what it has of the volume. Other systems leave no number of their stores.
bool wasUsedSince(const LdmDiskGroup& group, const Vblk& known, const Database& own) {
  return !own.isInterrupted && std::ranges::any_of(group.records, [&](const Vblk& volume) {
    const auto* fields = volume.as<VolumeFields>();
    const auto* then = fields ? own.records.fieldsOf<VolumeFields>(volume.rid) : nullptr;
    if (!then || then->GUID != fields->GUID || then->Id != fields->Id || !group.isRedundant(volume)) return false;
    std::set<std::uint64_t> goodPlexes;
    bool hasGood = false, lacksMark = false;
    for (const Vblk* piece : group.records.piecesOf(volume)) {
      const auto& place = *piece->as<SubdiskFields>();
      if (!group.records.waitsForData(*piece)) {
        goodPlexes.insert(place.PlexRID);
        hasGood |= place.DiskRID == known.rid;
        continue;
      }
      const Vblk* before = own.records.findRecordByRid(piece->rid);
      const bool wasOld = before && before->kind() == VblkKind::Subdisk && own.records.waitsForData(*before);
      lacksMark |= !wasOld && lastChangeOf(group.records, *piece) > own.vmdb.committedLogId.value();
      // Another system has stored the same records again, and may have written since.
      lacksMark |= hasParity(group.volumeTypeOf(volume)) &&
                   own.vmdb.committedLogId.value() == group.vmdb.committedLogId.value() &&
                   own.vmdb.timestamp.value() < group.dbTimestamp;
    }
    return lacksMark && hasGood && goodPlexes.size() == 1;
  });
}

/// Volumes that the disk has gone on with, without what the group has of them on others: it has less of what both know,
/// or something else follows there.
std::set<RecordGuid> volumesWithOtherRest(const LdmDiskGroup& group, const Database& own) {
  std::set<RecordGuid> found;
  for (const Vblk& volume : group.records) {
    const auto* fields = volume.as<VolumeFields>();
    const Vblk* then = fields ? own.records.findVolumeByGuid(fields->GUID) : nullptr;
    if (!then || group.volumeTypeOf(volume) != LdmVolType::Spanned) continue;
    const auto isReplaced = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const auto* disk = group.records.fieldsOf<DiskFields>(place.DiskRID);
      const Vblk* there = disk ? own.records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
      const Vblk* same = there ? findPiece(own.records, *there, group.records, place) : nullptr;
      return place.VolOff < then->as<VolumeFields>()->VolSize &&
             (!same || same->as<SubdiskFields>()->Size < place.Size);
    };
    if (std::ranges::any_of(group.records.piecesOf(volume), isReplaced)) found.insert(fields->GUID);
  }
  return found;
}

}  // namespace

DiskPast pastOf(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group,
                const std::vector<const Database*>& databases) {
  DiskPast past;
  const Vblk* ownRecord = own.ownDisk();
  past.mayBeNewest = past.mayHoldMore = !ownRecord;
  if (!ownRecord) return past;
  const Vblk* known = group.records.findDiskByGuid(disk.diskGuid);
  const DiskFields asKnown = known ? *known->as<DiskFields>() : DiskFields();
  const std::uint64_t ownStore = ownRecord->as<DiskFields>()->LogId;
  const bool isOnlyAway = wasOnlyAway(group, own);
  bool wentItsOwnWay = false;  // from its last store with the group
  if (!isOnlyAway) {
    past.isOfOtherTime =
        ownStore > asKnown.LogId || (ownStore < asKnown.LogId && !(asKnown.Flags & DiskFields::wasDetached));
    // One that went on from its last store with the group still names it, and a store made apart may have the higher
    // number. One less than it stands where a disk stayed out (noteMembers in store_marks), or has told of one that was
    // missing (noteStoresOfPartners in returned_disks).
    const auto isNamed = [&](std::uint64_t store) { return own.records.tellDisksOf(store); };
    // All disks of that store may have had others since. Then both databases name a later one, which has the same
    // number on different disks. What other systems give each disk is a number of its own. Of a disk that was cleared,
    // the group has forgotten that store: any later one says nothing, nor does another disk that was cleared before.
    const auto knowsLaterStore = [&](const Vblk& record) {
      const auto* other = record.as<DiskFields>();
      return other && other->LogId > asKnown.LogId && std::ranges::any_of(own.records, [&](const Vblk& then) {
               const auto* fields = then.as<DiskFields>();
               return fields && fields->LogId == other->LogId && fields->DiskGuid.text != other->DiskGuid.text;
             });
    };
    const bool namesLastStore =
        asKnown.LogId != 0 && (isNamed(asKnown.LogId) || isNamed(asKnown.LogId - 1) || isNamed(asKnown.LogId + 1) ||
                               std::ranges::any_of(group.records, knowsLaterStore));
    past.mayBeOlder = past.isOfOtherTime && (ownStore < asKnown.LogId || !namesLastStore);
    // Of a disk that stays out, noteMembers (store_marks) leaves one less than the store that it had with the group.
    past.wasReplaced = past.mayBeOlder && !own.records.tellDisksOf(asKnown.LogId + 1);
    past.mayBeNewest =
        wasUsedApart(group, own) || contradictsOther(group, own, databases) || knowsOldColumn(group, own);
    wentItsOwnWay = past.mayBeNewest && !past.mayBeOlder;
    // Other systems don't note who was there, and may call nothing old that was only away.
    const auto mayHaveMissed = [&](const Database* each) {
      const Vblk* then = each->records.findDiskByGuid(disk.diskGuid);
      const bool wasThereSince = each != &own && then && then->as<DiskFields>()->LogId < asKnown.LogId;
      return then && !wasThereSince && !each->records.tellDisksOf(each->vmdb.committedLogId.value());
    };
    past.mayBeOlder |= past.mayBeNewest && std::ranges::any_of(databases, mayHaveMissed);
  }
  const bool wasDoubted = past.isOfOtherTime && asKnown.LogId == numberOfDoubt(own);
  if (known && !past.mayBeNewest && (wasDoubted || wasUsedSince(group, *known, own))) {
    past.isOnlyDoubted = wasDoubted || !past.mayBeOlder;
    past.isOfOtherTime = past.mayBeOlder = past.wasReplaced = true;
  }
  // The disk was cleared and written back from an image. Nothing tells any more which store it had last.
  if (known && asKnown.LogId == 0 && ownStore != 0) past.isOnlyDoubted = true;

  if (known) {
    const auto isMissing = [&](const Vblk* piece) {
      const LdmDisk* on = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      return on && !on->isUsable();
    };
    for (const Vblk* piece : group.records.childrenOf(*known)) {
      const Vblk* plex = group.records.parentOf(*piece);
      const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
      const bool isNewer = commitIdOf(*piece) > own.vmdb.committedLogId.value();
      if (!volume || !isNewer || !isTrusted(group.records, *piece->as<SubdiskFields>())) continue;
      const RecordGuid& guid = volume->as<VolumeFields>()->GUID;
      if (past.isOfOtherTime && !(past.mayBeNewest && group.isRedundant(*volume))) past.trustedVolumes.insert(guid);
      // See trustColumnsWithoutMissing (reactivate).
      const bool isParity = hasParity(group.volumeTypeOf(*volume)) && !past.mayBeOlderFor(guid);
      if (isParity && std::ranges::any_of(group.records.piecesOf(*volume), isMissing)) past.judgedVolumes.insert(guid);
    }
  }
  for (const Vblk& record : own.records) {
    const auto* piece = record.as<SubdiskFields>();
    if (!piece || piece->DiskRID != ownRecord->rid || !own.records.waitsForData(record)) continue;
    const Vblk* plex = own.records.parentOf(record);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    const bool isMirror = volume && own.records.childrenOf(*volume).size() > 1;
    if (isMirror) past.outdatedVolumes[volume->as<VolumeFields>()->GUID] = commitIdOf(*volume);
  }

  // A disk that was cut off lacks the records of that store, but not what they name.
  const bool wasCutOff =
      isOnlyAway && (ownStore != asKnown.LogId || own.storeOnDisk != own.vmdb.committedLogId.value());
  const Places kept = known ? placesKeptAsRest(group, known->rid) : Places();
  for (const Vblk& record : group.records) {
    const auto* piece = record.as<SubdiskFields>();
    if (!piece || !known || piece->DiskRID != known->rid || wasCutOff) continue;
    if (kept.contains({piece->Start, piece->Size})) continue;  // it has no data to lose
    const Vblk* there = findPiece(own.records, *ownRecord, group.records, *piece, &own.records);
    // The group may have had a copy of the disk that was written.
    const bool isBlank = there && isBlankHalf(own.records, *there) && !isBlankHalf(group.records, record);
    if (!there || isBlank || there->as<SubdiskFields>()->Size < piece->Size) past.lostPieces.insert(record.rid);
  }
  const std::set<RecordGuid> continued = wentItsOwnWay ? volumesWithOtherRest(group, own) : std::set<RecordGuid>();
  for (const RecordGuid& guid : continued) {
    for (const Vblk* piece : group.records.piecesOf(*group.findVolumeByGuid(guid))) {
      if (known && piece->as<SubdiskFields>()->DiskRID == known->rid) past.lostPieces.insert(piece->rid);
    }
  }
  const auto isKept = [&](const Vblk* piece) {
    const auto& place = *piece->as<SubdiskFields>();
    if (place.DiskRID != ownRecord->rid) return true;
    const Vblk* there = findPiece(group.records, *known, own.records, place, &own.records);
    return there && (!past.mayBeNewest || there->as<SubdiskFields>()->Size >= place.Size);
  };
  // A missing disk that came back before this one has told of their last store (noteStoresOfPartners in
  // returned_disks). If the group has had a later one with it, what it knows of the volume still counts.
  const auto hasGoneOn = [&](const Vblk* piece) {
    const auto* then = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    const Vblk* now = then ? group.records.findDiskByGuid(then->DiskGuid.text) : nullptr;
    const LdmDisk* partner = now ? group.findDiskByRid(now->rid) : nullptr;
    return partner && partner->diskType == LdmDiskType::Missing && then->LogId == asKnown.LogId + 1 &&
           now->as<DiskFields>()->LogId > then->LogId;
  };
  const auto needsGroup = [&](const Vblk& plex) {
    const LdmVolType type = own.records.volumeTypeOf(*own.records.parentOf(plex));
    const bool needsAll = !hasMirrors(type) && !hasParity(type);
    return needsMember(group, own.records, plex) ||
           (needsAll && std::ranges::any_of(own.records.childrenOf(plex), hasGoneOn));
  };
  const auto isOwn = [&](const Vblk& plex, const Vblk& volume, const Vblk* knownVolume) {
    const std::vector<const Vblk*> here = own.records.childrenOf(plex);
    const bool isContinued = continued.contains(volume.as<VolumeFields>()->GUID);
    if (needsGroup(plex) || (!isContinued && std::ranges::all_of(here, isKept))) return false;
    const auto isRoomKept = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      return kept.contains({place.Start, place.Size});
    };
    const bool isHalf = own.records.childrenOf(volume).size() > 1;
    if (own.records.lacksData(plex) && (isHalf || std::ranges::all_of(here, isRoomKept))) return false;
    if (past.mayBeNewest) return true;
    if (knownVolume && isLeftOfMirror(group, volume, *knownVolume)) return true;
    if (knownVolume) {
      return wasTheBetterHalf(group, *knownVolume, own.records, plex) &&
             !wasGivenUpByOthers(group, own, *knownVolume, plex, databases);
    }
    // The group has deleted it. Since then, other systems may have used it without what they call old.
    std::vector<const Vblk*> pieces = own.records.piecesOf(volume);
    std::erase_if(pieces, [&](const Vblk* piece) { return own.records.waitsForData(*piece); });
    return !isOnlyAway && !wasLastUsedWithOthers(group, own, databases) &&
           countOnMembers(group, own.records, pieces) == 0 && !wasDeletedWithOthers(group, own, plex, databases);
  };
  // A disk that came back first may have told of a later store than the group's last one with this disk
  // (noteStoresOfPartners in returned_disks). What has changed here before that store is news all the same.
  const bool wasToldOfLaterStore = own.records.tellDisksOf(asKnown.LogId + 1);
  // The group can't have deleted what the disk got after their last store together. The members that should hold the
  // rest are older copies then, or were put back to an old state. The disk that they stand for may come back, too.
  const auto isUnheard = [&](const Vblk& plex, const Vblk* knownVolume) {
    // Of a disk whose copy was cleared, the group has forgotten their last store: the other disks tell.
    const bool wasDeleted = asKnown.LogId == 0 && wasDeletedWithOthers(group, own, plex, databases);
    // The group may know the volume from before it had grown onto this disk.
    const bool hasGrown =
        knownVolume && (commitIdOf(*own.records.parentOf(plex)) > asKnown.LogId || wasToldOfLaterStore);
    const bool isNews = past.mayBeNewest && (commitIdOf(plex) > asKnown.LogId || hasGrown) && !wasDeleted;
    // Without another half, what a volume has grown by is nowhere else.
    const LdmVolType type = own.records.volumeTypeOf(*own.records.parentOf(plex));
    const bool mayHaveGrown = !hasMirrors(type) && !hasParity(type);
    const bool lacksIt = knownVolume ? isRest(group, *knownVolume) || (isNews && mayHaveGrown) : isNews;
    return lacksIt && needsGroup(plex) && !own.records.lacksData(plex) &&
           !std::ranges::all_of(own.records.childrenOf(plex), isKept);
  };
  const auto forEachPartner = [&](const std::vector<const Vblk*>& pieces, auto&& note) {
    for (const Vblk* piece : pieces) {
      const auto* of = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* partner = of ? group.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      if (partner && partner != known) note(partner->rid, of->LogId);
    }
  };
  const auto noteOlderSharers = [&](const Vblk& volume) {
    for (const Vblk* piece : own.records.piecesOf(volume)) {
      const auto* of = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* sharer = of ? group.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      const auto isFromBefore = [&](const Database* other) {
        return other->privHead.diskGuid.text() == of->DiskGuid.text &&
               other->vmdb.timestamp.value() < own.vmdb.timestamp.value() &&
               !other->records.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
      };
      if (sharer && std::ranges::any_of(databases, isFromBefore)) past.olderSharers.insert(sharer->rid);
    }
  };
  // First, for what is new on the disk may lie in room that these have given up there.
  if (!isOnlyAway && disk.diskRid != 0) noteNewSizes(group, disk, own, past);
  std::set<std::uint64_t> seen, seenVolumes, sharedVolumes;
  for (const Vblk* piece : own.records.childrenOf(*ownRecord)) {
    const Vblk* plex = own.records.parentOf(*piece);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    const Vblk* knownVolume = volume ? group.findVolumeByGuid(volume->as<VolumeFields>()->GUID) : nullptr;
    if (!volume || disk.diskRid == 0) {
      past.mayHoldMore = true;  // a copy of a member has data of its own, even in volumes that the group knows
    } else if (seen.insert(plex->rid).second) {
      forEachPartner(own.records.childrenOf(*plex), [&](auto rid, auto) { past.partners.insert(rid); });
      if (sharedVolumes.insert(volume->rid).second) {
        forEachPartner(own.records.piecesOf(*volume), [&](auto rid, auto store) { past.partnerStores[rid] = store; });
      }
      const auto& fields = *volume->as<VolumeFields>();
      const bool isSmaller = knownVolume && fields.VolSize < knownVolume->as<VolumeFields>()->VolSize;
      if (isSmaller && past.mayBeNewest && (commitIdOf(*plex) > asKnown.LogId || wasToldOfLaterStore)) {
        past.shrunkVolumes.insert(fields.GUID);
        if (own.records.volumeTypeOf(*volume) == LdmVolType::Simple) past.shrunkHalves.insert(fields.GUID);
      }
      if (past.resizedVolumes.findVolumeByGuid(volume->as<VolumeFields>()->GUID)) continue;
      if (isOwn(*plex, *volume, knownVolume)) {
        noteOwnPlex(group, own.records, *plex, past);
        if (!knownVolume && seenVolumes.insert(volume->rid).second) noteOlderSharers(*volume);
        past.mayHoldMore |= isOlderThanOtherParts(own, *plex, databases);
      }
      if (isUnheard(*plex, knownVolume)) noteRest(group, disk, own, *plex, kept, past);
    }
  }
  return past;
}

void noteOlderHalves(DiskPast& past, const Records& own, const Records& newer) {
  const auto isOld = [](const Vblk* half) { return half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy; };
  for (Vblk& record : past.ownVolumes) {
    const Vblk* volume = record.kind() == VblkKind::Plex ? own.parentOf(record) : nullptr;
    if (!volume || std::ranges::any_of(own.childrenOf(*volume), isOld)) continue;
    const Vblk* now = newer.findVolumeByGuid(volume->as<VolumeFields>()->GUID);
    if (!now) continue;
    const std::vector<const Vblk*> halves = newer.childrenOf(*now);
    const auto half = std::ranges::find(halves, record.rid, &Vblk::rid);
    // Where the one that was removed may be the better, RemoveMirror has marked the other.
    const auto wasKept = [&](const Vblk* other) { return !isOld(other) && hasSame(own, *other, newer); };
    const bool wasRemoved = commitIdOf(*now) > commitIdOf(*volume) && std::ranges::any_of(halves, wasKept);
    if (half == halves.end() ? wasRemoved : isOld(*half)) record.as<PlexFields>()->PlxFlags |= PlexFields::waitsForCopy;
  }
}

std::set<RecordGuid> volumesWithNewRoom(const Database& own, const Records& now) {
  std::set<RecordGuid> found;
  const Vblk *ownRecord = own.ownDisk(), *known = now.findDiskByGuid(own.privHead.diskGuid.text());
  if (!ownRecord || !known) return found;
  for (const Vblk* piece : now.childrenOf(*known)) {
    const Vblk* plex = now.parentOf(*piece);
    const auto* volume = plex ? now.fieldsOf<VolumeFields>(plex->as<PlexFields>()->Parent) : nullptr;
    const Vblk* before = volume ? own.records.findVolumeByGuid(volume->GUID) : nullptr;
    if (!volume || (before && before->as<VolumeFields>()->VolSize >= volume->VolSize)) continue;
    const auto& place = *piece->as<SubdiskFields>();
    const Vblk* there = findPiece(own.records, *ownRecord, now, place);
    if (!there || there->as<SubdiskFields>()->Size < place.Size) found.insert(volume->GUID);
  }
  return found;
}

std::set<RecordGuid> formerLayoutsOf(const Database& own, const LdmDiskGroup& group) {
  std::set<RecordGuid> found;
  const Vblk* ownRecord = own.ownDisk();
  for (const Vblk& volume : own.records) {
    const auto* fields = volume.as<VolumeFields>();
    const LdmVolType type = own.records.volumeTypeOf(volume);
    if (!fields || !ownRecord || !(hasMirrors(type) || hasParity(type)) || !group.findVolumeByGuid(fields->GUID))
      continue;
    const auto isGivenUpUnheard = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const auto* of = own.records.fieldsOf<DiskFields>(place.DiskRID);
      const Vblk* known = of ? group.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      const LdmDisk* disk = known ? group.findDiskByRid(known->rid) : nullptr;
      // See becomeCleared (members). Once the disk itself is there, its half may be the newer one.
      const bool hasLeft = disk && !disk->isUsable() && known->as<DiskFields>()->LogId == 0;
      return disk && !hasLeft && place.DiskRID != ownRecord->rid && !own.records.waitsForData(*piece) &&
             disk->heads.vmdb.timestamp.value() < group.dbTimestamp &&
             !findPiece(group.records, *known, own.records, place);
    };
    if (std::ranges::any_of(own.records.piecesOf(volume), isGivenUpUnheard)) found.insert(fields->GUID);
  }

  if (!ownRecord || !own.isFinishedIn(group.records)) return found;
  // That room is free again without the disks that finished the store.
  if (own.isInterrupted) found.merge(volumesWithNewRoom(own, group.records));
  // A disk that kept no log has the new records, but not the VMDB that makes them count. What they changed is in doubt.
  if (own.vmdb.state.value() == Vmdb::consistent) return found;
  for (const Vblk* piece : own.records.childrenOf(*ownRecord)) {
    const Vblk* plex = own.records.parentOf(*piece);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    const bool isNew = commitIdOf(*piece) > own.vmdb.committedLogId.value();
    if (volume && isNew) found.insert(volume->as<VolumeFields>()->GUID);
  }
  return found;
}

}  // namespace Fdisk::Ldm
