#include "fdisk/ldm/group/old_pieces.h"

#include <algorithm>
#include <map>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/use_apart.h"
#include "fdisk/ldm/group/vblk_image.h"

namespace Fdisk::Ldm {

namespace {

/// A mirror's only half counts, though it waited for a copy of another.
bool isOldPiece(const Records& records, const Vblk& piece) {
  const Vblk& plex = *records.parentOf(piece);
  const bool isOnly =
      plex.as<PlexFields>()->Layout != PlexFields::raid && records.childrenOf(*records.parentOf(plex)).size() == 1;
  return isOnly ? records.lacksData(plex) : records.waitsForData(piece);
}

/// Whether another system may have written the volume with the database's own disk. Its stores don't tell which other
/// disks were there.
bool mayBeWrittenUnnoted(const Database& own, const Vblk& volume) {
  const Vblk* ownDisk = own.ownDisk();
  return ownDisk && !own.records.tellDisksOf(own.vmdb.committedLogId.value()) &&
         std::ranges::any_of(own.records.piecesOf(volume), [&](const Vblk* piece) {
           return piece->as<SubdiskFields>()->DiskRID == ownDisk->rid && !isOldPiece(own.records, *piece);
         });
}

/// The last store by which those who have this database can have written the volume.
std::uint64_t lastWriteBy(const Database& own, const Vblk& volume) {
  const bool isUnnoted = mayBeWrittenUnnoted(own, volume);
  return lastWriteOf(own.records, volume, [&](const Vblk& piece) -> std::uint64_t {
    const auto* disk = own.records.fieldsOf<DiskFields>(piece.as<SubdiskFields>()->DiskRID);
    return isOldPiece(own.records, piece) ? 0 : disk && !isUnnoted ? disk->LogId : own.vmdb.committedLogId.value();
  });
}

/// The first store that can tell of pieces which the other database calls old, where these records say nothing of that.
/// Their disks weren't in it. Other systems number the change, but not the disks that were there: what these had before
/// says nothing.
std::uint64_t firstStoreWithOld(const Records& records, const Database& other, const Vblk& volume) {
  std::uint64_t store = 0;
  for (const Vblk* then : other.records.piecesOf(volume)) {
    const auto& place = *then->as<SubdiskFields>();
    const auto* disk = other.records.fieldsOf<DiskFields>(place.DiskRID);
    const Vblk* now = disk ? records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
    const Vblk* here = now ? findPiece(records, *now, other.records, place) : nullptr;
    if (!here || isOldPiece(records, *here) || !isOldPiece(other.records, *then)) continue;
    const std::uint64_t change = lastChangeOf(records, *here);
    const std::uint64_t changeThere = lastChangeOf(other.records, *then);
    if (change <= disk->LogId || change < changeThere) store = std::max({store, disk->LogId + 1, changeThere});
  }
  return store;
}

/// Whether these records call a piece good that was old after the other database's last store, and that nothing has
/// changed since. They come from before that store, then, whatever numbers they have.
bool lacksOldPiece(const Records& records, const Database& other, const Vblk& volume) {
  const bool isParity = hasParity(other.records.volumeTypeOf(volume));
  const std::vector<const Vblk*> pieces = other.records.piecesOf(volume);
  return std::ranges::any_of(pieces, [&](const Vblk* then) {
    const Vblk* now = records.findRecordByRid(then->rid);
    return now && now->kind() == then->kind() &&
           (isParity ? hasSame(records, *then, other.records)
                     : mayHaveSameHalf(records, *other.records.parentOf(*then), other.records)) &&
           other.records.waitsForData(*then) && !records.waitsForData(*now);
  });
}

/// Whether disks with different halves of a mirror were used apart, so that the user has to choose one.
bool hasOnlyOldHalves(const Records& records, const Vblk& volume) {
  const std::vector<const Vblk*> halves = records.childrenOf(volume);
  return halves.size() > 1 && std::ranges::all_of(halves, [](const Vblk* half) {
           return half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy;
         });
}

/// Whether the other database calls all halves of a mirror old, and these records still have the one on its disk, as
/// old. The user hasn't chosen one yet then: a half that is good here is one of the others, or a copy of it.
bool haveCopyOfOldHalf(const Records& records, const Database& other, const Vblk& volume) {
  const Vblk* disk = other.ownDisk();
  return disk && hasOnlyOldHalves(other.records, volume) &&
         std::ranges::any_of(other.records.childrenOf(*disk), [&](const Vblk* piece) {
           const Vblk* half = other.records.parentOf(*piece);
           return half && other.records.parentOf(*half) == &volume && hasSame(records, *half, other.records) &&
                  records.fieldsOf<PlexFields>(half->rid)->PlxFlags & PlexFields::waitsForCopy;
         });
}

/// Disks of the volume that took part in the others' last store only as copies, by their RIDs there: who knows of that
/// store knows that the volume's other disks were there. The disk itself has come to a higher number without it.
std::set<std::uint64_t> disksReplacedByCopies(const Records& records, const Records& others, const Vblk& volume) {
  std::set<std::uint64_t> unheard, replaced;  // the former are stores
  const auto forEachDisk = [&](auto&& work) {
    for (const Vblk* piece : others.piecesOf(volume)) {
      const auto& place = *piece->as<SubdiskFields>();
      const auto* then = others.fieldsOf<DiskFields>(place.DiskRID);
      const Vblk* now = then ? records.findDiskByGuid(then->DiskGuid.text) : nullptr;
      if (now) work(place, then->LogId, *now);
    }
  };
  // One less stands where a disk stays out, or another has told of it (see namesLastStore in disk_past), one more for a
  // doubt (numberOfDoubt in store_marks), and 0 where it was cleared.
  forEachDisk([&](const SubdiskFields&, std::uint64_t then, const Vblk& disk) {
    const std::uint64_t now = disk.as<DiskFields>()->LogId;
    if (now != 0 && now + 1 < then) unheard.insert(then);
  });
  forEachDisk([&](const SubdiskFields& place, std::uint64_t then, const Vblk& disk) {
    if (disk.as<DiskFields>()->LogId <= then + 1 || !unheard.contains(then)) return;
    // Another system may have taken the disk itself back without a word of the others. What is old here hides no data.
    const Vblk* here = findPiece(records, disk, others, place);
    if (!here || !isOldPiece(records, *here)) replaced.insert(place.DiskRID);
  });
  return replaced;
}

/// Whether these records have all that the other database says of its volume: a disk that has learnt of the last write
/// there took part in a later store here. Of a volume that a disk has brought, only those know that have a piece of it.
bool haveHeardOf(const Records& records, const Database& other, const Vblk& volume) {
  const auto& fields = *volume.as<VolumeFields>();
  const Vblk* here = records.findVolumeByGuid(fields.GUID);
  if (!here || lacksOldPiece(records, other, volume) || haveCopyOfOldHalf(records, other, volume)) return false;
  const bool wasBrought = here->as<VolumeFields>()->Id != fields.Id;
  const std::vector<const Vblk*> pieces = wasBrought ? records.piecesOf(*here) : std::vector<const Vblk*>();
  const auto hasGoodPiece = [&](const Vblk& now, const Vblk& then) {
    return std::ranges::any_of(pieces, [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const Vblk* there = place.DiskRID == now.rid ? findPiece(other.records, then, records, place) : nullptr;
      return there && !isOldPiece(other.records, *there);
    });
  };
  const std::uint64_t store = std::max(lastWriteBy(other, volume), firstStoreWithOld(records, other, volume));
  const std::set<std::uint64_t> replaced = disksReplacedByCopies(records, other.records, volume);
  return std::ranges::any_of(other.records, [&](const Vblk& then) {
    const auto* disk = then.as<DiskFields>();
    const Vblk* now = disk && disk->LogId >= store ? records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
    return now && now->as<DiskFields>()->LogId >= disk->LogId && !replaced.contains(then.rid) &&
           (!wasBrought || hasGoodPiece(*now, then));
  });
}

/// A copy of the disk has the same GUID.
bool isOfDisk(const Database& database, const LdmDisk& disk) {
  return database.privHead.diskGuid.text() == disk.diskGuid &&
         database.vmdb.timestamp.value() == disk.heads.vmdb.timestamp.value();
}

/// Disks that should have been in this database's last store, and whose own say nothing of it: copies may have been
/// there in their place.
std::set<std::uint64_t> disksWithoutLastStore(const LdmDiskGroup& group, const Database& own,
                                              const std::vector<const Database*>& databases, bool ofMirrors) {
  std::set<std::uint64_t> found;
  const Vblk* ownDisk = own.ownDisk();
  const std::uint64_t last = ownDisk ? ownDisk->as<DiskFields>()->LogId : 0;
  const bool isNoted = own.records.tellDisksOf(own.vmdb.committedLogId.value());  // not another system's
  for (const LdmDisk& disk : group.disks) {
    const Vblk* then = disk.isUsable() && disk.diskRid != 0 ? own.records.findDiskByGuid(disk.diskGuid) : nullptr;
    if (last == 0 || !then || then->as<DiskFields>()->LogId != last) continue;
    const bool hadIt = std::ranges::any_of(databases, [&](const Database* each) {
      if (!isOfDisk(*each, disk)) return false;
      // Of a disk that stays out, noteMembers (store_marks) leaves one less than that store. So does one that came back
      // before this one (noteStoresOfPartners in returned_disks).
      const Vblk* known = each->records.findDiskByGuid(own.privHead.diskGuid.text());
      const bool wasLeftOut = (ofMirrors || isNoted) && known && known->as<DiskFields>()->LogId + 1 == last;
      return wasLeftOut || each->records.tellDisksOf(last) || each->storeOnDisk == last;  // or was cut off in it
    });
    if (!hadIt) found.insert(disk.diskRid);
  }
  return found;
}

/// Whether the database's own disk has a half of the mirror that was good in its last store, and made since this one.
bool hasGoodHalf(const Database& own, const RecordGuid& mirror, std::uint64_t since = 0) {
  return std::ranges::any_of(own.records.childrenOf(*own.ownDisk()), [&](const Vblk* piece) {
    const Vblk* plex = own.records.parentOf(*piece);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    return volume && volume->as<VolumeFields>()->GUID == mirror && !hasParity(own.records.volumeTypeOf(*volume)) &&
           !isOldPiece(own.records, *piece) && commitIdOf(*piece) >= since;
  });
}

/// Whether this database has the last store of the other one, whose disk wasn't used since then.
bool hasLastStoreOf(const Database& own, const Database& other) {
  const Vblk *disk = other.ownDisk(), *known = own.records.findDiskByGuid(other.privHead.diskGuid.text());
  if (!disk || !known) return false;
  // Another system may have stored it again since without a change.
  return other.records.tellDisksOf(largestCommitId(other.records))
             ? known->as<DiskFields>()->LogId >= disk->as<DiskFields>()->LogId
             : comeFrom(other, own.records, own.vmdb);
}

/// Whether disks that are missing may have gone on alone with the volume, as these records know it.
bool mayBeWrittenElsewhere(const LdmDiskGroup& group, const Records& own, const Vblk& volume) {
  const auto isAway = [&](const Vblk& piece) {
    const auto* disk = own.fieldsOf<DiskFields>(piece.as<SubdiskFields>()->DiskRID);
    return std::ranges::none_of(group.disks, [&](const LdmDisk& each) {
      return disk && each.isUsable() && each.diskGuid == disk->DiskGuid.text;
    });
  };
  return lastWriteOf(own, volume, [&](const Vblk& piece) { return isAway(piece) && !isOldPiece(own, piece); }) != 0;
}

/// Whether these records lack a half that the others have of their mirror.
bool hasUnknownHalf(const Records& records, const Records& others, const Vblk& volume) {
  return std::ranges::any_of(others.childrenOf(volume),
                             [&](const Vblk* half) { return !hasSame(records, *half, others); });
}

/// Finds what a disk's own database calls old where the group doesn't know it.
class OldPieces {
 public:
  OldPieces(const LdmDiskGroup& group, const Database& own, const std::vector<const Database*>& others)
      : group_(group),
        own_(own),
        others_(others),
        copiedColumns_(disksWithoutLastStore(group, own, others, false)),
        copiedHalves_(disksWithoutLastStore(group, own, others, true)) {}

  std::set<std::uint64_t> find() {
    std::set<std::uint64_t> old;
    for (const Vblk& volume : own_.records) {
      const auto* fields = volume.as<VolumeFields>();
      const Vblk* known = fields ? group_.findVolumeByGuid(fields->GUID) : nullptr;
      if (!known || !group_.isRedundant(*known) || lackColumns(own_.records, volume)) continue;
      std::set<std::uint64_t> doubted = olderPiecesOn(copiedDisksOf(volume, *known), *known);
      if (!isOutdated(volume)) doubted.merge(doubtedPiecesOf(volume, *known));
      old.merge(piecesLikeCopy(*known, doubted));
      old.merge(doubted);
    }
    return old;
  }

 private:
  /// What the database has of the group's piece. Null when it has nothing there.
  const Vblk* findThere(const Vblk& piece) const {
    return findPiece(own_.records, group_.records, *piece.as<SubdiskFields>());
  }

  /// Disks that a copy may have replaced when the volume was last written.
  std::set<std::uint64_t> copiedDisksOf(const Vblk& volume, const Vblk& known) const {
    const bool isParity = hasParity(group_.volumeTypeOf(known));
    // A disk that has brought the volume to the group leaves one less than that store in the records of the others
    // (noteStoresOfPartners in returned_disks).
    const bool wasBrought = known.as<VolumeFields>()->Id != volume.as<VolumeFields>()->Id;
    std::set<std::uint64_t> copied = isParity && !wasBrought ? copiedColumns_ : copiedHalves_;
    // A disk that has joined the group since then has told it which columns are old. One with lower numbers than that
    // store can't have been there, nor one that the group knows without the others of that store. But another system
    // says nothing of those when it takes the disk back. Then the group knows what only that disk can have told: of a
    // volume that it has brought, or that a column is old which a member has.
    bool hasOld = false, knowsAll = isParity, wasTold = wasBrought;
    for (const Vblk* piece : group_.records.piecesOf(known)) {
      const Vblk* there = findThere(*piece);
      if (!there || !isOldPiece(own_.records, *there)) continue;
      hasOld = true;
      knowsAll &= isOldPiece(group_.records, *piece);
      const LdmDisk* disk = group_.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      wasTold |= disk && disk->diskType == LdmDiskType::Dynamic;
    }
    const std::set<std::uint64_t> replaced = disksReplacedByCopies(group_.records, own_.records, volume);
    const auto mayHaveJoined = [&](std::uint64_t diskRid) {
      const LdmDisk& disk = *group_.findDiskByRid(diskRid);
      const Vblk* there = own_.records.findDiskByGuid(disk.diskGuid);
      return disk.heads.vmdb.committedLogId.value() >= own_.ownDisk()->as<DiskFields>()->LogId &&
             (wasTold || !there || !replaced.contains(there->rid));
    };
    if (hasOld && knowsAll) std::erase_if(copied, mayHaveJoined);
    return copied;
  }

  /// Whether the group, or another database, has learnt all that this one says of the volume.
  bool isOutdated(const Vblk& volume) const {
    return haveHeardOf(group_.records, own_, volume) || std::ranges::any_of(others_, [&](const Database* other) {
             const Vblk* there = other->records.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
             // An older store can't have heard of a newer one, though it may have the higher number.
             return there && other->vmdb.timestamp.value() > own_.vmdb.timestamp.value() &&
                    haveHeardOf(other->records, own_, volume) && !haveHeardOf(own_.records, *other, *there);
           });
  }

  /// What these disks have of a volume may be older than what the database's own disk has, if the group calls both
  /// good, or the database knows a later state of it. So may a mirror's half, though its disk has called the other one
  /// old.
  std::set<std::uint64_t> olderPiecesOn(const std::set<std::uint64_t>& diskRids, const Vblk& known) const {
    std::set<std::uint64_t> beside, older, made;
    if (diskRids.empty()) return older;
    const Vblk* ownDisk = group_.records.findDiskByGuid(own_.privHead.diskGuid.text());
    const std::vector<const Vblk*> pieces = group_.records.piecesOf(known);
    const RecordGuid& guid = known.as<VolumeFields>()->GUID;
    const bool hadGoodHalf = hasGoodHalf(own_, guid);
    // A half that the group has given up comes back as a volume of its own. One that it never had may be the newest.
    bool isOwnGood = ownDisk && hasGoodHalf(own_, guid, ownDisk->as<DiskFields>()->LogId);
    for (const Vblk* piece : pieces) {
      const std::uint64_t diskRid = piece->as<SubdiskFields>()->DiskRID;
      isOwnGood |= ownDisk && diskRid == ownDisk->rid && (hadGoodHalf || !isOldPiece(group_.records, *piece));
      const Vblk* there = findThere(*piece);
      if (!there) made.insert(piece->rid);
      if (!there || !diskRids.contains(diskRid)) continue;
      beside.insert(piece->rid);
      if (lastChangeOf(own_.records, *there) > lastChangeOf(group_.records, *piece)) older.insert(piece->rid);
    }
    std::set<std::uint64_t> found = isOwnGood ? beside : older;
    // What was made without this database's disk was filled from the others, and is as old as these.
    const auto isGood = [&](const Vblk* piece) {
      return !made.contains(piece->rid) && !found.contains(piece->rid) && !isOldPiece(group_.records, *piece);
    };
    if (!found.empty() && std::ranges::none_of(pieces, isGood)) found.merge(made);
    return found;
  }

  /// What the disk itself has of a mirror, if the group has had a copy of it since, with a half that is old by this
  /// database. Nothing tells then which of the two was written last.
  std::set<std::uint64_t> piecesLikeCopy(const Vblk& known, const std::set<std::uint64_t>& doubted) const {
    std::set<std::uint64_t> replaced;
    bool isContradicted = false;
    for (const Vblk* piece : group_.records.piecesOf(known)) {
      const LdmDisk* disk = group_.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      if (disk && disk->past.wasReplaced && isOfDisk(own_, *disk)) replaced.insert(piece->rid);
      isContradicted |= doubted.contains(piece->rid) && !isOldPiece(group_.records, *piece);
    }
    return isContradicted && !hasParity(group_.volumeTypeOf(known)) ? replaced : std::set<std::uint64_t>();
  }

  std::set<std::uint64_t> doubtedPiecesOf(const Vblk& volume, const Vblk& known) {
    const bool isMirror = !hasParity(group_.volumeTypeOf(known));
    // The group itself waits for halves that it knows. After another system's store, only others tell of a doubt.
    const bool mayMissHalf = !mayBeWrittenUnnoted(own_, volume) || hasUnknownHalf(group_.records, own_.records, volume);
    const bool isElsewhere = isMirror && mayMissHalf && mayBeWrittenElsewhere(group_, own_.records, volume);
    const bool hadOnlyOld = hasOnlyOldHalves(own_.records, volume);
    std::set<std::uint64_t> doubted, newer, knownHalves;
    for (const Vblk* piece : group_.records.piecesOf(known)) {
      if (isMirror && findThere(*piece)) knownHalves.insert(piece->as<SubdiskFields>()->PlexRID);
    }
    bool hasOld = false, hasGood = false, agrees = isMirror && !hadOnlyOld;
    for (const Vblk* piece : group_.records.piecesOf(known)) {
      const Vblk* there = findThere(*piece);
      const bool isGood = there && !isOldPiece(own_.records, *there);
      hasGood |= isGood;
      hasOld |= there && !isGood;
      const bool isDoubted =
          !isGood || (isElsewhere && group_.findDiskByRid(piece->as<SubdiskFields>()->DiskRID)->isUsable());
      const bool isNewer = !there && commitIdOf(*group_.records.parentOf(*piece)) > own_.vmdb.committedLogId.value();
      // A half that has only grown since is as good as the rest of it.
      if (isNewer && knownHalves.contains(piece->as<SubdiskFields>()->PlexRID)) continue;
      if (!isNewer) agrees &= isDoubted == isOldPiece(group_.records, *piece);
      if (isDoubted) (isNewer ? newer : doubted).insert(piece->rid);
    }
    // A half that was made since then is a copy of a good one, if the group already knew which of the others are old.
    const bool knowsOthers = hasOld || hasGood;
    if (!agrees || !knowsOthers) doubted.merge(newer);
    // Where there are no good ones at all, what others still take for good is old, too. Where the group has none of
    // them, they come back as a volume of their own, and only what wasn't used since is old.
    const auto mayBeNewer = [&](std::uint64_t piece) {
      return mayBeUsedSince(group_.records.fieldsOf<SubdiskFields>(piece)->DiskRID);
    };
    if (!hasGood && !hadOnlyOld) std::erase_if(doubted, mayBeNewer);
    return doubted;
  }

  /// A missing disk isn't taken for one: once it is back, nothing else would tell that it is old. If it was used after
  /// all, the user chooses.
  bool mayBeUsedSince(std::uint64_t diskRid) {
    const auto [answer, isNew] = usedSince_.try_emplace(diskRid, true);
    const LdmDisk* disk = isNew ? group_.findDiskByRid(diskRid) : nullptr;
    const auto isAsLastUsed = [&](const Database* other) {
      return isOfDisk(*other, *disk) && hasLastStoreOf(own_, *other);
    };
    if (disk) answer->second = disk->isUsable() && std::ranges::none_of(others_, isAsLastUsed);
    return answer->second;
  }

  const LdmDiskGroup& group_;
  const Database& own_;
  const std::vector<const Database*>& others_;
  // Disks of the last store that a copy may have replaced. Columns that two halves of a RAID-5 volume call good would
  // keep the disk out for good.
  const std::set<std::uint64_t> copiedColumns_, copiedHalves_;
  std::map<std::uint64_t, bool> usedSince_;  // kept, for a hostile database may ask for each of thousands of pieces
};

}  // namespace

bool lackColumns(const Records& records, const Vblk& volume) {
  if (!hasParity(records.volumeTypeOf(volume))) return false;
  std::set<std::uint64_t> old;
  for (const Vblk* piece : records.piecesOf(volume)) {
    if (records.waitsForData(*piece)) old.insert(piece->as<SubdiskFields>()->PlexIdx);
  }
  return old.size() > 1;
}

void markAsOld(LdmDiskGroup& group, const Vblk& volume, const Vblk& piece) {
  auto& subdisk = *group.records.fieldsOf<SubdiskFields>(piece.rid);
  if (hasParity(group.volumeTypeOf(volume))) {
    subdisk.Flags |= SubdiskFields::waitsForRebuild;
  } else {
    group.records.fieldsOf<PlexFields>(subdisk.PlexRID)->PlxFlags |= PlexFields::waitsForCopy;
  }
}

std::set<std::uint64_t> oldPiecesBy(const LdmDiskGroup& group, const Database& own,
                                    const std::vector<const Database*>& others) {
  return OldPieces(group, own, others).find();
}

void markAsOld(LdmDiskGroup& group, const std::set<std::uint64_t>& pieces) {
  for (const std::uint64_t rid : pieces) {
    const Vblk& piece = *group.records.findRecordByRid(rid);
    markAsOld(group, *group.records.parentOf(*group.records.parentOf(piece)), piece);
  }
}

}  // namespace Fdisk::Ldm
