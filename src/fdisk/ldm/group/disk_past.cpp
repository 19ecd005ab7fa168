#include "fdisk/ldm/group/disk_past.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/own_volumes.h"
#include "fdisk/ldm/group/store_marks.h"
#include "fdisk/ldm/group/use_apart.h"

namespace Fdisk::Ldm {

namespace {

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
  const bool canLackOne =
      isParity && std::erase_if(pieces, [&](const Vblk* piece) { return own.waitsForData(*piece); }) == 0;
  return countOnMembers(group, own, pieces) > (canLackOne ? 1 : 0);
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

/// Volumes that the disk has gone on with, without what the group has of them on others: it has less of what both know,
/// or something else follows there.
std::set<RecordGuid> volumesWithOtherRest(const LdmDiskGroup& group, const Database& own) {
  std::set<RecordGuid> found;
  for (const Vblk& volume : group.records) {
    const auto* fields = volume.as<VolumeFields>();
    const Vblk* then = fields ? own.records.findVolumeByGuid(fields->GUID) : nullptr;
    if (!then || group.volumeTypeOf(volume) != LdmVolType::Spanned) continue;
    // What was another half of a mirror is a volume of its own in the group.
    const auto isHere = [&](const Vblk* piece) {
      const auto* disk = group.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      return disk && disk->DiskGuid.text == own.privHead.diskGuid.text();
    };
    if (std::ranges::none_of(group.records.piecesOf(volume), isHere)) continue;
    const auto isReplaced = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const Vblk* same = findPiece(own.records, group.records, place);
      return place.VolOff < then->as<VolumeFields>()->VolSize &&
             (!same || same->as<SubdiskFields>()->Size < place.Size);
    };
    if (std::ranges::any_of(group.records.piecesOf(volume), isReplaced)) found.insert(fields->GUID);
  }
  return found;
}

/// Whether these records have the volume elsewhere than the others, who had no later store with this piece's disk: it
/// was a mirror by then, and this half was removed.
bool haveRemoved(const Records& records, const Vblk& piece, const Records& others) {
  const auto& place = *piece.as<SubdiskFields>();
  const Vblk& volume = *others.parentOf(*others.parentOf(piece));
  const Vblk* now = records.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
  const auto* disk = others.fieldsOf<DiskFields>(place.DiskRID);
  const Vblk* there = disk ? records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
  return now && there && commitIdOf(*now) > commitIdOf(volume) && there->as<DiskFields>()->LogId >= disk->LogId &&
         !findPiece(records, *there, others, place);
}

/// Compares a disk's own copy of the database with its group's.
class Comparison {
 public:
  Comparison(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group,
             const std::vector<const Database*>& databases)
      : disk_(disk),
        own_(own),
        group_(group),
        databases_(databases),
        ownRecord_(*own.ownDisk()),
        ownStore_(ownRecord_.as<DiskFields>()->LogId),
        known_(group.records.findDiskByGuid(disk.diskGuid)),
        asKnown_(known_ ? *known_->as<DiskFields>() : DiskFields()),
        isOnlyAway_(wasOnlyAway(group, own)),
        wasToldOfLaterStore_(own.records.tellDisksOf(asKnown_.LogId + 1)),
        keptPlaces_(known_ ? placesKeptAsRest(group, known_->rid) : Places()) {}

  DiskPast tell() {
    if (!isOnlyAway_) compareStores();
    noteDoubts();
    if (known_) noteVolumesOfUser();
    noteOutdatedHalves();
    if (known_) noteLostPieces();
    // First, for what is new on the disk may lie in room that these have given up there.
    if (!isOnlyAway_ && disk_.diskRid != 0) noteNewSizes(group_, disk_, own_, past_);
    notePartnerStores();
    noteVolumes();
    return std::move(past_);
  }

 private:
  /// Part of a volume as the disk's database has it, and the group's record of that volume, if it has one.
  struct Copy {
    const Vblk &plex, &volume;
    const Vblk* known;
  };

  /// Whether the disk went on from its last store with the group: its database still names that.
  bool namesLastStore() const {
    // A store made apart may have the higher number. One less than it stands where a disk stayed out (noteMembers in
    // store_marks), or has told of one that was missing (noteStoresOfPartners in returned_disks).
    const auto isNamed = [&](std::uint64_t store) { return own_.records.tellDisksOf(store); };
    // All disks of that store may have had others since. Then both databases name a later one, which has the same
    // number on different disks. What other systems give each disk is a number of its own. Of a disk that was cleared,
    // the group has forgotten that store: any later one says nothing, nor does another disk that was cleared before.
    const auto knowsLaterStore = [&](const Vblk& record) {
      const auto* other = record.as<DiskFields>();
      return other && other->LogId > asKnown_.LogId && std::ranges::any_of(own_.records, [&](const Vblk& then) {
               const auto* fields = then.as<DiskFields>();
               return fields && fields->LogId == other->LogId && fields->DiskGuid.text != other->DiskGuid.text;
             });
    };
    return asKnown_.LogId != 0 && (isNamed(asKnown_.LogId) || isNamed(asKnown_.LogId - 1) || wasToldOfLaterStore_ ||
                                   std::ranges::any_of(group_.records, knowsLaterStore));
  }

  void compareStores() {
    past_.isOfOtherTime =
        ownStore_ > asKnown_.LogId || (ownStore_ < asKnown_.LogId && !(asKnown_.Flags & DiskFields::wasDetached));
    past_.mayBeOlder = past_.isOfOtherTime && (ownStore_ < asKnown_.LogId || !namesLastStore());
    // Of a disk that stays out, noteMembers (store_marks) leaves one less than the store that it had with the group.
    past_.wasReplaced = past_.mayBeOlder && !wasToldOfLaterStore_;
    past_.mayBeNewest =
        wasUsedApart(group_, own_) || contradictsOther(group_, own_, databases_) || knowsOldColumn(group_, own_);
    if (past_.mayBeNewest && !past_.mayBeOlder) continued_ = volumesWithOtherRest(group_, own_);
    // Other systems don't note who was there, and may call nothing old that was only away.
    const auto mayHaveMissed = [&](const Database* each) {
      const Vblk* then = each->records.findDiskByGuid(disk_.diskGuid);
      const bool wasThereSince = each != &own_ && then && then->as<DiskFields>()->LogId < asKnown_.LogId;
      return then && !wasThereSince && !each->records.tellDisksOf(each->vmdb.committedLogId.value());
    };
    past_.mayBeOlder |= past_.mayBeNewest && std::ranges::any_of(databases_, mayHaveMissed);
  }

  void noteDoubts() {
    const bool wasDoubted = past_.isOfOtherTime && asKnown_.LogId == numberOfDoubt(own_);
    if (known_ && !past_.mayBeNewest && (wasDoubted || wasUsedSince(group_, *known_, own_))) {
      past_.isOnlyDoubted = wasDoubted || !past_.mayBeOlder;
      past_.isOfOtherTime = past_.mayBeOlder = past_.wasReplaced = true;
    }
    // The disk was cleared and written back from an image. Nothing tells any more which store it had last.
    if (known_ && asKnown_.LogId == 0 && ownStore_ != 0) past_.isOnlyDoubted = true;
  }

  /// Those that the user has said to be good.
  void noteVolumesOfUser() {
    const auto isMissing = [&](const Vblk* piece) {
      const LdmDisk* on = group_.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      return on && !on->isUsable();
    };
    for (const Vblk* piece : group_.records.childrenOf(*known_)) {
      const Vblk* plex = group_.records.parentOf(*piece);
      const Vblk* volume = plex ? group_.records.parentOf(*plex) : nullptr;
      const bool isNewer = commitIdOf(*piece) > own_.vmdb.committedLogId.value();
      if (!volume || !isNewer || !isTrusted(group_.records, *piece->as<SubdiskFields>())) continue;
      const RecordGuid& guid = volume->as<VolumeFields>()->GUID;
      if (past_.isOfOtherTime && !(past_.mayBeNewest && group_.isRedundant(*volume))) past_.trustedVolumes.insert(guid);
      // See trustColumnsWithoutMissing (reactivate).
      const bool isParity = hasParity(group_.volumeTypeOf(*volume)) && !past_.mayBeOlderFor(guid);
      if (isParity && std::ranges::any_of(group_.records.piecesOf(*volume), isMissing))
        past_.judgedVolumes.insert(guid);
    }
  }

  /// Whether another disk was used longer and calls this piece old, or knows that it was removed, of a mirror of which
  /// the disk itself calls none old. What has changed on the disk since then counts: the half was copied anew, or the
  /// user has kept it.
  bool isOldByOthers(const Vblk& piece, const Vblk& half, const Vblk& volume) const {
    const auto callsItOld = [&](const Database* other) {
      const bool isLater = other->vmdb.timestamp.value() > own_.vmdb.timestamp.value();
      if (isLater && haveRemoved(other->records, piece, own_.records)) return true;
      const bool hasIt = isLater && hasSame(other->records, piece, own_.records);
      const Vblk* there = hasIt ? other->records.findRecordByRid(piece.rid) : nullptr;
      const Vblk* halfThere = there ? other->records.parentOf(*there) : nullptr;
      const Vblk* volumeThere = halfThere ? other->records.parentOf(*halfThere) : nullptr;
      if (!volumeThere || !other->records.waitsForData(*there)) return false;
      // See markHalvesOutside (own_volumes). noteStoresOfPartners (returned_disks) leaves one less than the last
      // store of such a disk, or the number itself where only another system has changed the disk since.
      const auto* diskThere = other->records.fieldsOf<DiskFields>(there->as<SubdiskFields>()->DiskRID);
      const bool isOnly = volumeThere->as<VolumeFields>()->NumChild == 1;
      const bool isMarked = isOnly && diskThere && (diskThere->LogId == ownStore_ || diskThere->LogId + 1 == ownStore_);
      return isMarked || std::max(commitIdOf(*halfThere), commitIdOf(*volumeThere)) >=
                             std::max(commitIdOf(half), commitIdOf(volume));
    };
    const auto isOld = [&](const Vblk* each) { return own_.records.waitsForData(*each); };
    return std::ranges::any_of(databases_, callsItOld) && std::ranges::none_of(own_.records.piecesOf(volume), isOld);
  }

  void noteOutdatedHalves() {
    for (const Vblk* piece : own_.records.childrenOf(ownRecord_)) {
      const Vblk* plex = own_.records.parentOf(*piece);
      const Vblk* volume = plex ? own_.records.parentOf(*plex) : nullptr;
      const bool isMirror = volume && own_.records.childrenOf(*volume).size() > 1;
      if (isMirror && (own_.records.waitsForData(*piece) || isOldByOthers(*piece, *plex, *volume)))
        past_.outdatedVolumes[volume->as<VolumeFields>()->GUID] = commitIdOf(*volume);
    }
    for (const Vblk& volume : own_.records) {
      if (volume.kind() == VblkKind::Volume && (noteOldPieces(volume) || noteRemovedHalf(volume)))
        past_.outdatedElsewhere[volume.as<VolumeFields>()->GUID] = commitIdOf(volume);
    }
  }

  /// Those that the group has on other disks. Answers whether there are any.
  bool noteOldPieces(const Vblk& volume) {
    // Of three halves, the group may have another than the old one.
    const auto isOldElsewhere = [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      if (place.DiskRID == ownRecord_.rid || !own_.records.waitsForData(*piece)) return false;
      const auto* of = own_.records.fieldsOf<DiskFields>(place.DiskRID);
      const Vblk* disk = of ? group_.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      // The group may have gone on with it since.
      return disk && of->LogId >= disk->as<DiskFields>()->LogId &&
             findPiece(group_.records, *disk, own_.records, place);
    };
    std::vector<const Vblk*> old;
    if (hasMirrors(own_.records.volumeTypeOf(volume)))
      std::ranges::copy_if(own_.records.piecesOf(volume), std::back_inserter(old), isOldElsewhere);
    past_.partnerStores.merge(partnersWith(old));
    return !old.empty();
  }

  /// Whether what the group has of the volume was removed here.
  bool noteRemovedHalf(const Vblk& volume) {
    const Vblk* known = group_.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
    const auto wasRemoved = [&](const Vblk* piece) { return haveRemoved(own_.records, *piece, group_.records); };
    if (!known || !std::ranges::all_of(group_.records.piecesOf(*known), wasRemoved)) return false;
    for (const Vblk* piece : group_.records.piecesOf(*known)) {
      const std::uint64_t rid = piece->as<SubdiskFields>()->DiskRID;
      const Vblk* there = own_.records.findDiskByGuid(group_.records.fieldsOf<DiskFields>(rid)->DiskGuid.text);
      past_.partnerStores.emplace(rid, there->as<DiskFields>()->LogId);
    }
    return true;
  }

  void noteLostPieces() {
    // A disk that was cut off lacks the records of that store, but not what they name.
    const bool wasCutOff =
        isOnlyAway_ && (ownStore_ != asKnown_.LogId || own_.storeOnDisk != own_.vmdb.committedLogId.value());
    for (const Vblk* piece : group_.records.childrenOf(*known_)) {
      const auto& place = *piece->as<SubdiskFields>();
      if (wasCutOff || isKeptAsRest(place)) continue;
      const Vblk* there = findPiece(own_.records, ownRecord_, group_.records, place, &own_.records);
      // The group may have had a copy of the disk that was written.
      const bool isBlank = there && isBlankHalf(own_.records, *there) && !isBlankHalf(group_.records, *piece);
      if (!there || isBlank || there->as<SubdiskFields>()->Size < place.Size) past_.lostPieces.insert(piece->rid);
    }
    for (const RecordGuid& guid : continued_) {
      for (const Vblk* piece : group_.records.piecesOf(*group_.findVolumeByGuid(guid))) {
        if (piece->as<SubdiskFields>()->DiskRID == known_->rid) past_.lostPieces.insert(piece->rid);
      }
    }
  }

  /// What the group keeps there has no data to lose.
  bool isKeptAsRest(const SubdiskFields& place) const { return keptPlaces_.contains({place.Start, place.Size}); }

  /// Whether the group has what the disk has of this plex.
  bool hasPieces(const Vblk& plex) const {
    return std::ranges::all_of(own_.records.childrenOf(plex), [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      if (place.DiskRID != ownRecord_.rid) return true;
      const Vblk* there = findPiece(group_.records, *known_, own_.records, place, &own_.records);
      return there && (!past_.mayBeNewest || there->as<SubdiskFields>()->Size >= place.Size);
    });
  }

  /// Whether the group knows what became of the plex, for nobody can have used it without members.
  bool needsGroup(const Vblk& plex) const {
    // A missing disk that came back before this one has told of their last store (noteStoresOfPartners in
    // returned_disks). If the group has had a later one with it, what it knows of the volume still counts.
    const auto hasGoneOn = [&](const Vblk* piece) {
      const auto* then = own_.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* now = then ? group_.records.findDiskByGuid(then->DiskGuid.text) : nullptr;
      const LdmDisk* partner = now ? group_.findDiskByRid(now->rid) : nullptr;
      return partner && partner->diskType == LdmDiskType::Missing && then->LogId == asKnown_.LogId + 1 &&
             now->as<DiskFields>()->LogId > then->LogId;
    };
    return needsMember(group_, own_.records, plex) ||
           (needsAllPieces(plex) && std::ranges::any_of(own_.records.childrenOf(plex), hasGoneOn));
  }

  /// Whether there is no other half, and no parity: nobody else has what lies here of the volume, or what it has grown
  /// by.
  bool needsAllPieces(const Vblk& plex) const {
    const LdmVolType type = own_.records.volumeTypeOf(*own_.records.parentOf(plex));
    return !hasMirrors(type) && !hasParity(type);
  }

  /// Whether the disk alone knows a whole copy, with data that count.
  bool isOwn(const Copy& copy) const {
    const bool isContinued = continued_.contains(copy.volume.as<VolumeFields>()->GUID);
    if (needsGroup(copy.plex) || (!isContinued && hasPieces(copy.plex))) return false;
    const auto isRoomKept = [&](const Vblk* piece) { return isKeptAsRest(*piece->as<SubdiskFields>()); };
    const bool isHalf = own_.records.childrenOf(copy.volume).size() > 1;
    if (own_.records.lacksData(copy.plex) &&
        (isHalf || std::ranges::all_of(own_.records.childrenOf(copy.plex), isRoomKept)))
      return false;
    if (past_.mayBeNewest) return true;
    if (copy.known && isLeftOfMirror(group_, copy.volume, *copy.known)) return true;
    if (copy.known) {
      return wasTheBetterHalf(group_, *copy.known, own_.records, copy.plex) &&
             !wasGivenUpByOthers(group_, own_, *copy.known, copy.plex, databases_);
    }
    // The group has deleted it. Since then, other systems may have used it without what they call old.
    std::vector<const Vblk*> pieces = own_.records.piecesOf(copy.volume);
    std::erase_if(pieces, [&](const Vblk* piece) { return own_.records.waitsForData(*piece); });
    return !isOnlyAway_ && !wasLastUsedWithOthers(group_, own_, databases_) &&
           countOnMembers(group_, own_.records, pieces) == 0 &&
           !wasDeletedWithOthers(group_, own_, copy.plex, databases_);
  }

  /// The group can't have deleted what the disk got after their last store together. The members that should hold the
  /// rest are older copies then, or were put back to an old state. The disk that they stand for may come back, too.
  bool isUnheard(const Copy& copy) const {
    // Of a disk whose copy was cleared, the group has forgotten their last store: the other disks tell.
    const bool wasDeleted = asKnown_.LogId == 0 && wasDeletedWithOthers(group_, own_, copy.plex, databases_);
    // The group may know the volume from before it had grown onto this disk.
    const bool hasGrown = copy.known && isNews(copy.volume);
    const bool isNew = past_.mayBeNewest && (commitIdOf(copy.plex) > asKnown_.LogId || hasGrown) && !wasDeleted;
    const bool lacksIt = copy.known ? isRest(group_, *copy.known) || (isNew && needsAllPieces(copy.plex))
                                    : isNew || (past_.mayBeNewest && needsAllPieces(copy.plex) && isUntold(copy.plex));
    return lacksIt && needsGroup(copy.plex) && !own_.records.lacksData(copy.plex) && !hasPieces(copy.plex);
  }

  /// A disk that came back first and told of this one has brought no volumes but its own. The group may never have
  /// heard of another if a member was last with this disk before it was made. One that was brought by its other disk
  /// and deleted since looks the same. So what the group has in its place comes first.
  bool isUntold(const Vblk& plex) const {
    const auto isGivenAway = [&](const Vblk* piece) {
      SubdiskFields place = *piece->as<SubdiskFields>();
      const bool isHere = std::exchange(place.DiskRID, Rid(disk_.diskRid)) == ownRecord_.rid;
      return isHere && isTaken(group_.records, place, past_.resizedVolumes);
    };
    if (std::ranges::any_of(own_.records.childrenOf(plex), isGivenAway)) return false;
    bool hasTeller = false, wasMissed = false;
    for (const LdmDisk& member : group_.disks) {
      const bool isMember = member.diskType == LdmDiskType::Dynamic;
      const Vblk* then = isMember ? own_.records.findDiskByGuid(member.diskGuid) : nullptr;
      if (!then) continue;
      const auto isThere = [&](const Vblk* piece) { return piece->as<SubdiskFields>()->DiskRID == then->rid; };
      const std::uint64_t lastTogether = then->as<DiskFields>()->LogId;
      hasTeller |= lastTogether == asKnown_.LogId + 1 && past_.partnerStores.contains(member.diskRid) &&
                   std::ranges::none_of(own_.records.childrenOf(plex), isThere);
      wasMissed |= lastTogether < commitIdOf(plex);
    }
    return hasTeller && wasMissed;
  }

  /// Whether the record has changed here since the last store with the group. A disk that came back first may have told
  /// of a later one than that (noteStoresOfPartners in returned_disks): what has changed before it is news all the
  /// same.
  bool isNews(const Vblk& record) const { return commitIdOf(record) > asKnown_.LogId || wasToldOfLaterStore_; }

  /// The group's records of other disks with these pieces, and the last store of each that the disk knows of.
  std::map<std::uint64_t, std::uint64_t> partnersWith(const std::vector<const Vblk*>& pieces) const {
    std::map<std::uint64_t, std::uint64_t> stores;
    for (const Vblk* piece : pieces) {
      const auto* of = own_.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* partner = of ? group_.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      if (partner && partner != known_) stores[partner->rid] = of->LogId;
    }
    return stores;
  }

  void notePartnerStores() {
    std::set<const Vblk*> volumes;
    for (const Vblk* piece : own_.records.childrenOf(ownRecord_)) {
      const Vblk* plex = own_.records.parentOf(*piece);
      const Vblk* volume = plex ? own_.records.parentOf(*plex) : nullptr;
      if (volume && volumes.insert(volume).second)
        past_.partnerStores.merge(partnersWith(own_.records.piecesOf(*volume)));
    }
  }

  void noteOlderSharers(const Vblk& volume) {
    for (const Vblk* piece : own_.records.piecesOf(volume)) {
      const auto* of = own_.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* sharer = of ? group_.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
      const auto isFromBefore = [&](const Database* other) {
        return other->privHead.diskGuid.text() == of->DiskGuid.text &&
               other->vmdb.timestamp.value() < own_.vmdb.timestamp.value() &&
               !other->records.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
      };
      if (sharer && std::ranges::any_of(databases_, isFromBefore)) past_.olderSharers.insert(sharer->rid);
    }
  }

  void noteVolumes() {
    std::set<std::uint64_t> plexes;
    std::set<const Vblk*> unknownVolumes;
    for (const Vblk* piece : own_.records.childrenOf(ownRecord_)) {
      const Vblk* plex = own_.records.parentOf(*piece);
      const Vblk* volume = plex ? own_.records.parentOf(*plex) : nullptr;
      if (!volume || disk_.diskRid == 0) {
        past_.mayHoldMore = true;  // a copy of a member has data of its own, even in volumes that the group knows
        past_.hasUnknownVolumes |= volume && !group_.findVolumeByGuid(volume->as<VolumeFields>()->GUID);
        continue;
      }
      if (!plexes.insert(plex->rid).second) continue;
      for (const auto& [rid, store] : partnersWith(own_.records.childrenOf(*plex))) past_.partners.insert(rid);

      const auto& fields = *volume->as<VolumeFields>();
      const Copy copy{*plex, *volume, group_.findVolumeByGuid(fields.GUID)};
      const bool isSmaller = copy.known && fields.VolSize < copy.known->as<VolumeFields>()->VolSize;
      if (isSmaller && past_.mayBeNewest && isNews(*plex)) {
        past_.shrunkVolumes.insert(fields.GUID);
        if (own_.records.volumeTypeOf(*volume) == LdmVolType::Simple) past_.shrunkHalves.insert(fields.GUID);
      }
      if (past_.resizedVolumes.findVolumeByGuid(fields.GUID)) continue;
      if (isOwn(copy)) {
        noteOwnPlex(group_, own_.records, *plex, past_);
        if (!copy.known) unknownVolumes.insert(volume);
        past_.mayHoldMore |= isOlderThanOtherParts(own_, *plex, databases_);
      }
      if (isUnheard(copy)) noteRest(group_, disk_, own_, *plex, keptPlaces_, past_);
    }
    for (const Vblk* volume : unknownVolumes) noteOlderSharers(*volume);
  }

  const LdmDisk& disk_;
  const Database& own_;
  const LdmDiskGroup& group_;
  const std::vector<const Database*>& databases_;
  const Vblk& ownRecord_;
  const std::uint64_t ownStore_;
  const Vblk* const known_;  // the group's record of the disk
  const DiskFields asKnown_;
  const bool isOnlyAway_, wasToldOfLaterStore_;
  const Places keptPlaces_;
  std::set<RecordGuid> continued_;  // since its last store with the group, see volumesWithOtherRest
  DiskPast past_;
};

}  // namespace

DiskPast pastOf(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group,
                const std::vector<const Database*>& databases) {
  if (own.ownDisk()) return Comparison(disk, own, group, databases).tell();
  DiskPast past;
  past.mayBeNewest = past.mayHoldMore = true;
  // The group has had it, or a copy of it, since.
  const Vblk* known = group.records.findDiskByGuid(disk.diskGuid);
  past.mayBeOlder = known && known->as<DiskFields>()->LogId > own.vmdb.committedLogId.value();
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

  // That room is free again without the disks that finished the store.
  if (own.wasCutOffIn(group.records)) found.merge(volumesWithNewRoom(own, group.records));
  if (!ownRecord || !own.isFinishedIn(group.records)) return found;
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
