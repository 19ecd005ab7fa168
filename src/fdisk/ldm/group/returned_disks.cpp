#include "fdisk/ldm/group/returned_disks.h"

#include "common/guid.h"
#include "fdisk/ldm/group/edit.h"

namespace Fdisk::Ldm {

namespace {

std::uint64_t commitIdOf(const Vblk& record) {
  if (const auto* volume = record.as<VolumeFields>()) return volume->LogComId;
  if (const auto* plex = record.as<PlexFields>()) return plex->LogComId;
  const auto* subdisk = record.as<SubdiskFields>();
  return subdisk ? subdisk->LogComId : 0;
}

/// The volume that it is or belongs to. None has the GUID of zeros.
RecordGuid guidOfVolume(const Records& records, const Vblk& record) {
  const Vblk* volume = &record;
  while (volume && volume->kind() != VblkKind::Volume) volume = records.parentOf(*volume);
  return volume ? volume->as<VolumeFields>()->GUID : RecordGuid();
}

/// Whether these records have one of the others. Two computers that go on from the same state give the same numbers,
/// but not to the same volumes.
bool hasSame(const Records& records, const Vblk& record, const Records& others) {
  const Vblk* here = records.findRecordByRid(record.rid);
  return here && here->kind() == record.kind() && commitIdOf(*here) == commitIdOf(record) &&
         guidOfVolume(records, *here) == guidOfVolume(others, record);
}

/// Whether these records come from the last store of this database: they still have some that were changed in it, and
/// all if nothing came after it. That tells of stores by other systems, too, which don't note who was there.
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
    const bool hasIt = known && isOfStore(*known) && isSame(record, *known);
    if (!hasIt && (isNewest || (known && isOfStore(*known)))) return false;
    hasAny |= hasIt;
  }
  return hasAny && std::ranges::none_of(records, [&](const Vblk& record) {
           return isOfStore(record) && !own.records.findRecordByRid(record.rid);
         });
}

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
  return own.isFinishedIn(group.records) || own.vmdb.committedLogId.value() == lastKnown;
}

/// Whether the group, or another disk that was only away, has had the last store of this database. The disk hasn't been
/// used since then.
bool wasLastUsedWithOthers(const LdmDiskGroup& group, const Database& own,
                           const std::vector<const Database*>& databases) {
  return comeFrom(own, group.records, group.vmdb) || std::ranges::any_of(databases, [&](const Database* other) {
           return other != &own && wasOnlyAway(group, *other) && comeFrom(own, other->records, other->vmdb);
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
  const auto wasOldAndIs = [&](const Vblk* half) {
    return isOld(half) && hasSame(own, *half, group.records) && isOld(own.findRecordByRid(half->rid));
  };
  return halves.size() > 1 &&
         (std::ranges::all_of(halves, [&](const Vblk* half) { return half == &plex || isOld(half); }) ||
          (!isOld(&plex) && std::ranges::all_of(group.records.childrenOf(known), wasOldAndIs)));
}

const VolumeFields* volumeOfPiece(const Records& records, const SubdiskFields& piece) {
  const auto* plex = records.fieldsOf<PlexFields>(piece.PlexRID);
  return plex ? records.fieldsOf<VolumeFields>(plex->Parent) : nullptr;
}

/// Of a half that becomes a volume beside the other one. Disks that still know it as a half can tell it by that.
RecordGuid guidOfHalf(RecordGuid volume, std::uint64_t plexRid) {
  constexpr std::size_t node = 10;  // what lies before that says what kind of GUID it is
  for (std::size_t i = node; i < volume.size(); ++i, plexRid >>= 8) volume[i] ^= static_cast<std::uint8_t>(plexRid);
  return volume;
}

/// What records have of a piece that others name, on the same disk. The numbers don't tell: a new volume may get those
/// of a deleted one. What older records have as half of a mirror may be a volume of its own by now, but not the other
/// way round: then both are in use.
const Vblk* findPiece(const Records& records, const Vblk& disk, const Records& others, const SubdiskFields& piece,
                      const Records* older = nullptr) {
  const VolumeFields* volume = volumeOfPiece(others, piece);
  for (const Vblk* record : records.childrenOf(disk)) {
    const auto& found = *record->as<SubdiskFields>();
    if (found.Start != piece.Start || found.VolOff != piece.VolOff) continue;
    const VolumeFields* of = volumeOfPiece(records, found);
    if (!volume || !of) continue;
    if (of->GUID == volume->GUID || (older == &records && guidOfHalf(of->GUID, found.PlexRID) == volume->GUID) ||
        (older == &others && guidOfHalf(volume->GUID, piece.PlexRID) == of->GUID)) {
      return record;
    }
  }
  return nullptr;
}

const Vblk* findVolume(const Records& records, const RecordGuid& guid) {
  const auto found = std::ranges::find_if(records, [&](const Vblk& record) {
    const auto* volume = record.as<VolumeFields>();
    return volume && volume->GUID == guid;
  });
  return found == records.end() ? nullptr : &*found;
}

std::vector<const Vblk*> piecesOf(const Records& records, const Vblk& volume) {
  std::vector<const Vblk*> pieces;
  for (const Vblk* plex : records.childrenOf(volume)) {
    std::ranges::copy(records.childrenOf(*plex), std::back_inserter(pieces));
  }
  return pieces;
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

bool overlaps(const Vblk& record, const SubdiskFields& place) {
  const auto* known = record.as<SubdiskFields>();
  return known && known->DiskRID == place.DiskRID && known->Start < place.Start + place.Size &&
         place.Start < known->Start + known->Size;
}

bool isTaken(const LdmDiskGroup& group, const SubdiskFields& place) {
  return std::ranges::any_of(group.records, [&](const Vblk& record) { return overlaps(record, place); });
}

/// Keeps the records of a copy of a volume that the group has given up, or never had. They name the group's disks.
void noteOwnPlex(const LdmDiskGroup& group, const Records& own, const Vblk& plex, DiskPast& past) {
  std::vector<Vblk> pieces;
  bool hasRoom = true;
  for (const Vblk* piece : own.childrenOf(plex)) {
    auto& place = *pieces.emplace_back(*piece).as<SubdiskFields>();
    const auto* of = own.fieldsOf<DiskFields>(place.DiskRID);
    const auto member = std::ranges::find_if(group.disks, [&](const LdmDisk& disk) {
      return of && disk.diskRid != 0 && disk.diskGuid == of->DiskGuid.text;
    });
    if (member == group.disks.end()) {
      past.mayHoldMore = true;
      return;
    }
    place.DiskRID = member->diskRid;
    hasRoom &= !isTaken(group, place);
  }
  past.mayHoldMore |= !hasRoom;
  if (!hasRoom) return;
  past.ownVolumes.add(*own.parentOf(plex));
  past.ownVolumes.add(plex);
  for (Vblk& piece : pieces) past.ownVolumes.add(std::move(piece));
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

/// Whether the group has nothing else of the volume.
bool isRest(const LdmDiskGroup& group, const Vblk& volume) {
  const std::vector<const Vblk*> plexes = group.records.childrenOf(volume);
  return plexes.size() == 1 && group.records.lacksData(*plexes.front());
}

/// Whether the group keeps just this place as such a volume. The disk needn't know that yet.
bool isKeptAsRest(const LdmDiskGroup& group, std::uint64_t diskRid, const SubdiskFields& place) {
  return std::ranges::any_of(group.records, [&](const Vblk& record) {
    const auto* piece = record.as<SubdiskFields>();
    if (!piece || piece->DiskRID != diskRid || piece->Start != place.Start || piece->Size != place.Size) return false;
    const Vblk* plex = group.records.parentOf(record);
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    return volume && isRest(group, *volume);
  });
}

/// Whether the group still has less of a volume that has grown, on the same disk alone, and nothing else in its room.
bool canTakeGrowth(const LdmDiskGroup& group, const Records& grown, const Vblk& volume) {
  const auto& fields = *volume.as<VolumeFields>();
  const Vblk* known = group.findVolumeByGuid(fields.GUID);
  if (!known || group.volumeTypeOf(*known) != LdmVolType::Simple) return false;
  const std::vector<const Vblk*> before = piecesOf(group.records, *known);
  const auto isFree = [&](const Vblk* piece) {
    const auto& place = *piece->as<SubdiskFields>();
    return std::ranges::none_of(group.records, [&](const Vblk& record) {
      return overlaps(record, place) && std::ranges::find(before, &record) == before.end();
    });
  };
  const std::vector<const Vblk*> pieces = piecesOf(grown, volume);
  return !before.empty() && known->as<VolumeFields>()->VolSize < fields.VolSize &&
         before.front()->as<SubdiskFields>()->DiskRID == pieces.front()->as<SubdiskFields>()->DiskRID &&
         std::ranges::all_of(pieces, isFree);
}

/// Keeps the records of a volume that has grown on the disk alone, which knows best how much belongs to it.
bool noteGrowth(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, const Vblk& volume,
                DiskPast& past) {
  const Vblk* known = group.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
  const auto isLost = [&](const Vblk* piece) { return past.lostPieces.contains(piece->rid); };
  if (!known || own.records.volumeTypeOf(volume) != LdmVolType::Simple ||
      std::ranges::any_of(piecesOf(group.records, *known), isLost)) {
    return false;
  }
  LdmDiskGroup alone;
  alone.disks = {disk};
  alone.records.add(volume);
  alone.records.add(*own.records.childrenOf(volume).front());
  for (const Vblk* piece : piecesOf(own.records, volume)) {
    Vblk here = *piece;
    here.as<SubdiskFields>()->DiskRID = disk.diskRid;
    alone.records.add(std::move(here));
  }
  if (alone.GetVolumeState(volume) != LdmVolumeState::Healthy || !canTakeGrowth(group, alone.records, volume)) {
    return false;
  }
  for (const Vblk& record : alone.records) past.grownVolumes.add(record);
  return true;
}

/// Keeps what the disk has of a volume whose other disks are there in an older state only. It becomes a volume of its
/// own that can't be read, so that nothing else gets its room before somebody deletes it.
void noteRest(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, const Vblk& plex, DiskPast& past) {
  Vblk volume = *own.records.parentOf(plex), rest = plex;
  std::uint64_t size = 0;
  for (const Vblk* known : own.records.childrenOf(*own.ownDisk())) {
    Vblk piece = *known;
    auto& place = *piece.as<SubdiskFields>();
    if (place.PlexRID != plex.rid) continue;
    // Of a volume that has grown, the group may have the part that is older.
    const Vblk& record = *group.records.findRecordByRid(disk.diskRid);
    if (const Vblk* older = findPiece(group.records, record, own.records, place)) {
      const std::uint64_t kept = older->as<SubdiskFields>()->Size;
      if (kept >= place.Size) continue;
      place.Start += kept;
      place.Size -= kept;
    }
    if (isKeptAsRest(group, disk.diskRid, place)) continue;
    place.Flags |= SubdiskFields::waitsForRebuild;
    place.DiskRID = disk.diskRid;
    place.PlexIdx = 0;
    place.VolOff = size;
    size += place.Size;
    past.ownVolumes.add(std::move(piece));
  }
  if (size == 0) return;
  // Other programs refuse a whole group for one stripe size too many.
  auto& shape = *rest.as<PlexFields>();
  shape.Layout = PlexFields::concatenated;
  shape.StripeSiz = shape.NumCol = 0;
  auto& fields = *volume.as<VolumeFields>();
  fields.VolFlags &= ~VolumeFields::olderParityFlag;
  fields.Checkpnt = 0;
  fields.VolSize = size;
  fields.NtMntName.clear();  // other programs would offer to format it
  past.ownVolumes.add(std::move(rest));
  past.ownVolumes.add(std::move(volume));
}

/// Whether all disks of a plex that only they know are among these, and agree on it. One that is missing may be dead.
bool comesWith(const LdmDiskGroup& group, const LdmDisk& disk, const Vblk& plex, const std::set<std::uint64_t>& disks) {
  return std::ranges::all_of(disk.past.ownVolumes.childrenOf(plex), [&](const Vblk* piece) {
    const std::uint64_t diskRid = piece->as<SubdiskFields>()->DiskRID;
    const LdmDisk& other = *group.findDiskByRid(diskRid);
    return other.diskType == LdmDiskType::Missing ||
           (disks.contains(diskRid) && hasSame(other.past.ownVolumes, *piece, disk.past.ownVolumes));
  });
}

bool isRedundant(const LdmDiskGroup& group, const Vblk& volume) {
  const LdmVolType type = group.volumeTypeOf(volume);
  return hasMirrors(type) || hasParity(type);
}

/// Whether another disk with a part of this half has taken part in the store that gave the half up, or a later one. The
/// parts are of no use without each other.
bool wasGivenUpByOthers(const LdmDiskGroup& group, const Database& own, const Vblk& known, const Vblk& half) {
  const std::uint64_t change = commitIdOf(known);  // the removal of the half, or a later one
  if (change <= own.vmdb.committedLogId.value()) return false;
  // What keepTraceOfApartDisks leaves in a mirror's record may be older than that. It is odd where commit ids are even.
  if (isRedundant(group, known) && (group.vmdb.committedLogId.value() - change) % 2 != 0) return false;
  return std::ranges::any_of(own.records.childrenOf(half), [&](const Vblk* piece) {
    const auto* then = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    const Vblk* now = then ? group.records.findDiskByGuid(then->DiskGuid.text) : nullptr;
    const LdmDisk* disk = now ? group.findDiskByRid(now->rid) : nullptr;
    if (!disk || disk->diskGuid == own.privHead.diskGuid.text() || now->as<DiskFields>()->LogId <= change) return false;
    // One that was put back to an old state still has its part.
    return !disk->isUsable() || disk->heads.vmdb.committedLogId.value() >= now->as<DiskFields>()->LogId;
  });
}

/// One whole plex, or all columns but one of RAID-5.
bool hasSource(const LdmDiskGroup& group, const Vblk& volume) {
  const LdmVolumeState state = group.GetVolumeState(volume);
  return state == LdmVolumeState::Healthy || state == LdmVolumeState::FailedRedundancy;
}

void markAsOld(LdmDiskGroup& group, const Vblk& volume, const Vblk& piece) {
  auto& subdisk = *group.records.fieldsOf<SubdiskFields>(piece.rid);
  if (hasParity(group.volumeTypeOf(volume))) {
    subdisk.Flags |= SubdiskFields::waitsForRebuild;
  } else {
    group.records.fieldsOf<PlexFields>(subdisk.PlexRID)->PlxFlags |= PlexFields::waitsForCopy;
  }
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
      const auto staysAlone = [&](const Vblk& record) {
        // Something else may lie there by now, until the group gives it up.
        if (const auto* piece = record.as<SubdiskFields>()) return isTaken(group, *piece);
        return record.kind() == VblkKind::Plex && !comesWith(group, disk, record, disks);
      };
      const Records& grown = disk.past.grownVolumes;
      const auto hasNoRoom = [&](const Vblk& record) {
        if (record.kind() != VblkKind::Volume || canTakeGrowth(group, grown, record)) return false;
        // Once the volume is deleted, nothing needs its room.
        const auto isInUse = [&](const Vblk* piece) { return isTaken(group, *piece->as<SubdiskFields>()); };
        return group.findVolumeByGuid(record.as<VolumeFields>()->GUID) ||
               std::ranges::any_of(piecesOf(grown, record), isInUse);
      };
      if (std::ranges::any_of(disk.past.ownVolumes, staysAlone) || std::ranges::any_of(grown, hasNoRoom)) {
        disks.erase(rid);
      }
    }
    for (const Vblk& volume : group.records) {
      if (volume.kind() != VblkKind::Volume) continue;
      const std::set<std::uint64_t> current = group.currentPieces(volume);
      const auto isCurrent = [&](const Vblk* piece) { return current.contains(piece->rid); };
      const std::vector<const Vblk*> pieces = piecesOf(group.records, volume);
      // Alone, the older half would be taken for the volume.
      const std::set<std::uint64_t> halves = disksOfFormerMirror(group, volume);
      if (!std::ranges::includes(disks, halves)) std::erase_if(disks, [&](auto rid) { return halves.contains(rid); });
      const bool needsOthers =
          std::ranges::any_of(pieces, [&](const Vblk* piece) { return isCurrent(piece) && staysOut(piece); });
      std::set<std::uint32_t> lacking;  // columns that the members won't have
      for (const Vblk* piece : pieces) {
        if (!isCurrent(piece) || staysOut(piece)) lacking.insert(piece->as<SubdiskFields>()->PlexIdx);
      }
      const bool isLoose = !isRedundant(group, volume);
      const bool canLackIt = !isLoose && hasSource(group, volume), isMixed = isLoose && group.mayBeMixed(volume);
      for (const Vblk* piece : pieces) {
        if (staysOut(piece)) continue;
        const LdmDisk& disk = *group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
        // Disks of another time are known to fit together only as long as they stay together.
        const bool countsAlone = isLoose && !disk.past.isOfOtherTime;
        const bool hasNothing = group.records.waitsForData(*piece) || disk.past.lostPieces.contains(piece->rid);
        const bool isKnownToBeOld = !disk.past.mayBeOlder && hasNothing;
        // A column that was written without others is of no use without them.
        const bool fitsAlone = !needsOthers || !hasParity(group.volumeTypeOf(volume)) || lacking.size() < 2;
        const bool isKept = isLoose            ? isCurrent(piece) && !isMixed && (countsAlone || !needsOthers)
                            : isCurrent(piece) ? fitsAlone
                                               : canLackIt || isKnownToBeOld;
        if (!isKept) disks.erase(disk.diskRid);
      }
    }
  }
  return disks;
}

/// Whether another half of the same mirror is newer: the disk itself says so, or one that was used longer has it.
bool isOlderHalf(const LdmDiskGroup& group, const Records& ownVolumes, const Vblk& plex) {
  const auto& volume = *ownVolumes.parentOf(plex)->as<VolumeFields>();
  if (volume.NumChild > 1 && plex.as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy) return true;
  const auto& piece = *ownVolumes.childrenOf(plex).front()->as<SubdiskFields>();
  const std::uint64_t lastStore = group.findDiskByRid(piece.DiskRID)->lastStore;
  return std::ranges::any_of(group.disks, [&](const LdmDisk& other) {
    const Records& there = other.past.ownVolumes;
    const auto isGoodHalf = [&](const Vblk& record) {
      const auto* half = record.as<PlexFields>();
      const auto* of = half ? there.parentOf(record)->as<VolumeFields>() : nullptr;
      return of && of->GUID == volume.GUID && (of->NumChild == 1 || !(half->PlxFlags & PlexFields::waitsForCopy));
    };
    return other.lastStore > lastStore && std::ranges::any_of(there, isGoodHalf) && !hasSame(there, plex, ownVolumes);
  });
}

/// The group learns how large they are by now.
void adoptGrowth(LdmDiskGroup& group, const Records& grownVolumes) {
  for (const Vblk& volume : grownVolumes) {
    if (volume.kind() != VblkKind::Volume || !canTakeGrowth(group, grownVolumes, volume)) continue;
    const auto& fields = *volume.as<VolumeFields>();
    const std::uint64_t rid = group.findVolumeByGuid(fields.GUID)->rid, plexRid = plexesOf(group, rid).front();
    for (const std::uint64_t piece : subdisksOf(group, plexRid)) group.records.deleteRecordByRid(piece);
    for (const Vblk* piece : piecesOf(grownVolumes, volume)) {
      const auto& place = *piece->as<SubdiskFields>();
      const LdmDisk& disk = *group.findDiskByRid(place.DiskRID);
      addSubdisk(group, plexRid, disk, {disk.pubStart() + place.Start, place.Size}, place.PlexIdx, place.VolOff);
    }
    group.records.fieldsOf<VolumeFields>(rid)->VolSize = fields.VolSize;
    for (const std::uint64_t changed : {plexRid, rid}) stampRecord(group, changed);
  }
}

/// Volumes that only the disk knows become the group's. Of one that lies on several disks the first brings all.
void adoptOwnVolumes(LdmDiskGroup& group, const Records& ownVolumes) {
  for (const Vblk& plex : ownVolumes) {
    const std::vector<const Vblk*> pieces = ownVolumes.childrenOf(plex);
    const auto isThere = [&](const Vblk* piece) { return isTaken(group, *piece->as<SubdiskFields>()); };
    if (plex.kind() != VblkKind::Plex || std::ranges::any_of(pieces, isThere)) continue;
    const auto& fields = *ownVolumes.parentOf(plex)->as<VolumeFields>();
    const auto& shape = *plex.as<PlexFields>();
    const LdmVolType type = shape.Layout == PlexFields::raid ? LdmVolType::Raid5 : LdmVolType::Simple;
    // Each half of a mirror becomes a volume, and systems go on with the newer one. A mere part yields to a whole half.
    const Vblk* known = group.findVolumeByGuid(fields.GUID);
    const bool isKnownInPart = known && isRest(group, *known) && !ownVolumes.lacksData(plex);
    const bool isKnownAsOlder = known && !disksOfFormerMirror(group, *known).empty();
    const bool takesIdentity = (!known || isKnownInPart || isKnownAsOlder) && !isOlderHalf(group, ownVolumes, plex);
    if (takesIdentity && known) {
      const std::uint64_t part = known->rid;
      group.records.fieldsOf<VolumeFields>(part)->GUID = makeRandomGuid();
      stampRecord(group, part);
    }
    const std::uint64_t rid = addVolumeRecord(group, type, fields.VolSize, fields.PartType, fields.VolFlags);
    auto* made = group.records.fieldsOf<VolumeFields>(rid);
    // What other disks have of a half mustn't join one that was put back to an old state.
    const auto mayBeOlder = [&](const Vblk* piece) {
      return group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID)->past.mayBeOlder;
    };
    const RecordGuid identity = takesIdentity ? fields.GUID : guidOfHalf(fields.GUID, plex.rid);
    const bool fitsLater = takesIdentity || std::ranges::none_of(pieces, mayBeOlder);
    if (fitsLater && !findVolume(group.records, identity)) made->GUID = identity;
    made->NtMntName = fields.NtMntName;
    made->Checkpnt = fields.Checkpnt;
    const std::uint64_t plexRid = addPlex(group, rid, shape.Layout, shape.StripeSiz, shape.NumCol);
    for (const Vblk* piece : pieces) {
      const auto& place = *piece->as<SubdiskFields>();
      const LdmDisk& disk = *group.findDiskByRid(place.DiskRID);
      // A disk that was away longer doesn't know that its column is old.
      const bool isOld =
          type == LdmVolType::Raid5 && std::ranges::any_of(group.disks, [&](const LdmDisk& other) {
            const Records& there = other.past.ownVolumes;
            return hasSame(there, *piece, ownVolumes) && there.waitsForData(*there.findRecordByRid(piece->rid));
          });
      const std::uint64_t pieceRid =
          addSubdisk(group, plexRid, disk, {disk.pubStart() + place.Start, place.Size}, place.PlexIdx, place.VolOff);
      if (isOld || ownVolumes.lacksData(plex)) {
        group.records.fieldsOf<SubdiskFields>(pieceRid)->Flags |= SubdiskFields::waitsForRebuild;
      }
    }
  }
}

}  // namespace

/// A mirror's only half counts, though it waited for a copy of another.
static bool isOldPiece(const Records& records, const Vblk& piece) {
  const Vblk& plex = *records.parentOf(piece);
  const bool isOnly =
      plex.as<PlexFields>()->Layout != PlexFields::raid && records.childrenOf(*records.parentOf(plex)).size() == 1;
  return isOnly ? records.lacksData(plex) : records.waitsForData(piece);
}

/// Whether another system may have written the volume with the database's own disk. Its stores don't tell which other
/// disks were there.
static bool mayBeWrittenUnnoted(const Database& own, const Vblk& volume) {
  const Vblk* ownDisk = own.ownDisk();
  return ownDisk && !own.records.tellDisksOf(own.vmdb.committedLogId.value()) &&
         std::ranges::any_of(piecesOf(own.records, volume), [&](const Vblk* piece) {
           return piece->as<SubdiskFields>()->DiskRID == ownDisk->rid && !isOldPiece(own.records, *piece);
         });
}

/// The last store by which those who have this database can have written the volume.
static std::uint64_t lastWriteBy(const Database& own, const Vblk& volume) {
  const bool isUnnoted = mayBeWrittenUnnoted(own, volume);
  return lastWriteOf(own.records, volume, [&](const Vblk& piece) -> std::uint64_t {
    const auto* disk = own.records.fieldsOf<DiskFields>(piece.as<SubdiskFields>()->DiskRID);
    return isOldPiece(own.records, piece) ? 0 : disk && !isUnnoted ? disk->LogId : own.vmdb.committedLogId.value();
  });
}

static std::uint64_t lastChangeOf(const Records& records, const Vblk& piece) {
  return std::max(commitIdOf(piece), commitIdOf(*records.parentOf(piece)));
}

/// The last store of the disks that have a piece which the other database calls old, where these records say nothing of
/// that. Stores of other systems, which leave no number, may have written the volume since then.
static std::uint64_t lastStoreBeforeOld(const Records& records, const Database& other, const Vblk& volume) {
  std::uint64_t last = 0;
  for (const Vblk* then : piecesOf(other.records, volume)) {
    const auto& place = *then->as<SubdiskFields>();
    const auto* disk = other.records.fieldsOf<DiskFields>(place.DiskRID);
    const Vblk* now = disk ? records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
    const Vblk* here = now ? findPiece(records, *now, other.records, place) : nullptr;
    if (!here || isOldPiece(records, *here) || !isOldPiece(other.records, *then)) continue;
    const std::uint64_t change = lastChangeOf(records, *here);
    if (change <= disk->LogId || change < lastChangeOf(other.records, *then)) last = std::max(last, disk->LogId + 1);
  }
  return last;
}

/// Whether these records call a column good that was old after the other database's last store, and that nothing has
/// changed since. They come from before that store, then, whatever numbers they have.
static bool lacksOldColumn(const Records& records, const Database& other, const Vblk& volume) {
  const std::vector<const Vblk*> pieces = piecesOf(other.records, volume);
  return hasParity(other.records.volumeTypeOf(volume)) && std::ranges::any_of(pieces, [&](const Vblk* then) {
           const Vblk* now = records.findRecordByRid(then->rid);
           return now && hasSame(records, *then, other.records) && other.records.waitsForData(*then) &&
                  !records.waitsForData(*now);
         });
}

/// Whether these records have all that the other database says of its volume: a disk that has learnt of the last write
/// there took part in a later store here. Of a volume that a disk has brought, only those know that have a piece of it.
static bool haveHeardOf(const Records& records, const Database& other, const Vblk& volume) {
  const auto& fields = *volume.as<VolumeFields>();
  const Vblk* here = findVolume(records, fields.GUID);
  if (!here || lacksOldColumn(records, other, volume)) return false;
  const bool wasBrought = here->as<VolumeFields>()->Id != fields.Id;
  const std::vector<const Vblk*> pieces = wasBrought ? piecesOf(records, *here) : std::vector<const Vblk*>();
  const auto hasGoodPiece = [&](const Vblk& now, const Vblk& then) {
    return std::ranges::any_of(pieces, [&](const Vblk* piece) {
      const auto& place = *piece->as<SubdiskFields>();
      const Vblk* there = place.DiskRID == now.rid ? findPiece(other.records, then, records, place) : nullptr;
      return there && !isOldPiece(other.records, *there);
    });
  };
  const std::uint64_t store = std::max(lastWriteBy(other, volume), lastStoreBeforeOld(records, other, volume));
  return std::ranges::any_of(other.records, [&](const Vblk& then) {
    const auto* disk = then.as<DiskFields>();
    const Vblk* now = disk && disk->LogId >= store ? records.findDiskByGuid(disk->DiskGuid.text) : nullptr;
    return now && now->as<DiskFields>()->LogId >= disk->LogId && (!wasBrought || hasGoodPiece(*now, then));
  });
}

/// Disks that should have been in this database's last store, and whose own say nothing of it: copies may have been
/// there in their place.
static std::set<std::uint64_t> disksWithoutLastStore(const LdmDiskGroup& group, const Database& own,
                                                     const std::vector<const Database*>& databases) {
  std::set<std::uint64_t> found;
  const Vblk* ownDisk = own.ownDisk();
  const std::uint64_t last = ownDisk ? ownDisk->as<DiskFields>()->LogId : 0;
  for (const LdmDisk& disk : group.disks) {
    const Vblk* then = disk.isUsable() && disk.diskRid != 0 ? own.records.findDiskByGuid(disk.diskGuid) : nullptr;
    if (last == 0 || !then || then->as<DiskFields>()->LogId != last) continue;
    const bool hadIt = std::ranges::any_of(databases, [&](const Database* each) {
      const bool isOfDisk = each->privHead.diskGuid.text() == disk.diskGuid &&
                            each->vmdb.timestamp.value() == disk.heads.vmdb.timestamp.value();
      return isOfDisk && each->records.tellDisksOf(last);
    });
    if (!hadIt) found.insert(disk.diskRid);
  }
  return found;
}

/// What these disks have of a volume may be older than what the database's own disk has, if the group calls both good,
/// or the database knows a later state of it.
static std::set<std::uint64_t> olderPiecesOn(const std::set<std::uint64_t>& diskRids, const LdmDiskGroup& group,
                                             const Database& own, const Vblk& known) {
  std::set<std::uint64_t> beside, older;
  if (diskRids.empty()) return older;
  const Vblk* ownDisk = group.records.findDiskByGuid(own.privHead.diskGuid.text());
  bool isOwnGood = false;
  for (const Vblk* piece : piecesOf(group.records, known)) {
    const auto& place = *piece->as<SubdiskFields>();
    isOwnGood |= ownDisk && place.DiskRID == ownDisk->rid && !isOldPiece(group.records, *piece);
    if (!diskRids.contains(place.DiskRID)) continue;
    beside.insert(piece->rid);
    const Vblk* disk = own.records.findDiskByGuid(group.findDiskByRid(place.DiskRID)->diskGuid);
    const Vblk* there = findPiece(own.records, *disk, group.records, place);
    if (there && lastChangeOf(own.records, *there) > lastChangeOf(group.records, *piece)) older.insert(piece->rid);
  }
  return isOwnGood ? beside : older;
}

/// Whether disks that are missing may have gone on alone with the volume, as these records know it.
static bool mayBeWrittenElsewhere(const LdmDiskGroup& group, const Records& own, const Vblk& volume) {
  const auto isAway = [&](const Vblk& piece) {
    const auto* disk = own.fieldsOf<DiskFields>(piece.as<SubdiskFields>()->DiskRID);
    return std::ranges::none_of(group.disks, [&](const LdmDisk& each) {
      return disk && each.isUsable() && each.diskGuid == disk->DiskGuid.text;
    });
  };
  return lastWriteOf(own, volume, [&](const Vblk& piece) { return isAway(piece) && !isOldPiece(own, piece); }) != 0;
}

/// Whether disks with different halves of a mirror were used apart, so that the user has to choose one.
static bool hasOnlyOldHalves(const Records& records, const Vblk& volume) {
  const std::vector<const Vblk*> halves = records.childrenOf(volume);
  return halves.size() > 1 && std::ranges::all_of(halves, [](const Vblk* half) {
           return half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy;
         });
}

std::set<std::uint64_t> oldPiecesBy(const LdmDiskGroup& group, const Database& own,
                                    const std::vector<const Database*>& others) {
  const std::set<std::uint64_t> copied = disksWithoutLastStore(group, own, others);
  std::set<std::uint64_t> old;
  for (const Vblk& volume : own.records) {
    const auto* fields = volume.as<VolumeFields>();
    const Vblk* known = fields ? group.findVolumeByGuid(fields->GUID) : nullptr;
    if (!known || !isRedundant(group, *known)) continue;
    // A disk that has joined the group since then has told it which columns are old.
    bool hasOld = false, knowsAll = hasParity(group.volumeTypeOf(*known));
    for (const Vblk* piece : piecesOf(group.records, *known)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      const Vblk* diskThere = disk ? own.records.findDiskByGuid(disk->diskGuid) : nullptr;
      const Vblk* there =
          diskThere ? findPiece(own.records, *diskThere, group.records, *piece->as<SubdiskFields>()) : nullptr;
      if (!there || !isOldPiece(own.records, *there)) continue;
      hasOld = true;
      knowsAll &= isOldPiece(group.records, *piece);
    }
    if (!hasOld || !knowsAll) old.merge(olderPiecesOn(copied, group, own, *known));
    if (haveHeardOf(group.records, own, volume)) continue;
    const auto knowsBetter = [&](const Database* other) {
      const Vblk* there = findVolume(other->records, fields->GUID);
      return there && haveHeardOf(other->records, own, volume) && !haveHeardOf(own.records, *other, *there);
    };
    if (std::ranges::any_of(others, knowsBetter)) continue;

    const bool isElsewhere = !hasParity(group.volumeTypeOf(*known)) && !mayBeWrittenUnnoted(own, volume) &&
                             mayBeWrittenElsewhere(group, own.records, volume);
    std::set<std::uint64_t> doubted, newer;
    bool hasGood = false, agrees = hasOld && !hasParity(group.volumeTypeOf(*known));
    for (const Vblk* piece : piecesOf(group.records, *known)) {
      const auto& place = *piece->as<SubdiskFields>();
      const LdmDisk* disk = group.findDiskByRid(place.DiskRID);
      const Vblk* diskThere = disk ? own.records.findDiskByGuid(disk->diskGuid) : nullptr;
      const Vblk* there = diskThere ? findPiece(own.records, *diskThere, group.records, place) : nullptr;
      const bool isGood = there && !isOldPiece(own.records, *there);
      hasGood |= isGood;
      const bool isDoubted = !isGood || (isElsewhere && disk->isUsable());
      const bool isNewer = !there && commitIdOf(*group.records.parentOf(*piece)) > own.vmdb.committedLogId.value();
      if (!isNewer) agrees &= isDoubted == isOldPiece(group.records, *piece);
      if (isDoubted) (isNewer ? newer : doubted).insert(piece->rid);
    }
    // A half that was made since then is a copy of a good one, if the group already knew which are old.
    if (!agrees) doubted.merge(newer);
    // Where the group has none of the good ones, they come back as a volume of their own. Where there are none at all,
    // what others still take for good is old, too.
    if (hasGood || hasOnlyOldHalves(own.records, volume)) old.merge(doubted);
  }
  return old;
}

void markAsOld(LdmDiskGroup& group, const std::set<std::uint64_t>& pieces) {
  for (const std::uint64_t rid : pieces) {
    const Vblk& piece = *group.records.findRecordByRid(rid);
    markAsOld(group, *group.records.parentOf(*group.records.parentOf(piece)), piece);
  }
}

/// Whether other disks that a copy of a volume needs have seen it deleted, though they have missed a later store, or
/// were only away when that happened.
static bool wasDeletedWithOthers(const LdmDiskGroup& group, const Database& own, const Vblk& plex,
                                 const std::vector<const Database*>& databases) {
  const RecordGuid& volume = own.records.parentOf(plex)->as<VolumeFields>()->GUID;
  const auto hasSeenIt = [&](const Vblk* piece) {
    const auto* disk = own.records.fieldsOf<DiskFields>(piece->as<SubdiskFields>()->DiskRID);
    if (!disk || std::ranges::count(group.disks, disk->DiskGuid.text, &LdmDisk::diskGuid) != 1) return false;
    return std::ranges::any_of(databases, [&](const Database* other) {
      if (other->privHead.diskGuid.text() != disk->DiskGuid.text || !other->ownDisk()) return false;
      if (other != &own && (wasOnlyAway(group, *other) || wasLastUsedWithOthers(group, *other, databases))) return true;
      return !findVolume(other->records, volume) && other->vmdb.timestamp.value() > own.vmdb.timestamp.value() &&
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
static bool wasUsedSince(const LdmDiskGroup& group, const Vblk& known, const Database& own) {
  return !own.isInterrupted && std::ranges::any_of(group.records, [&](const Vblk& volume) {
    const auto* fields = volume.as<VolumeFields>();
    const auto* then = fields ? own.records.fieldsOf<VolumeFields>(volume.rid) : nullptr;
    if (!then || then->GUID != fields->GUID || then->Id != fields->Id || !isRedundant(group, volume)) return false;
    std::set<std::uint64_t> goodPlexes;
    bool hasGood = false, lacksMark = false;
    for (const Vblk* piece : piecesOf(group.records, volume)) {
      const auto& place = *piece->as<SubdiskFields>();
      if (!group.records.waitsForData(*piece)) {
        goodPlexes.insert(place.PlexRID);
        hasGood |= place.DiskRID == known.rid;
        continue;
      }
      const Vblk* before = own.records.findRecordByRid(piece->rid);
      const bool wasOld = before && before->kind() == VblkKind::Subdisk && own.records.waitsForData(*before);
      lacksMark |= !wasOld && lastChangeOf(group.records, *piece) > own.vmdb.committedLogId.value();
    }
    return lacksMark && hasGood && goodPlexes.size() == 1;
  });
}

/// What the group's record of a disk has once a store has left it out for that: no store has such a number.
static std::uint64_t numberOfDoubt(const DatabaseHeads& heads) { return heads.vmdb.committedLogId.value() + 1; }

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
  bool knowsItsSizes = false;
  if (!isOnlyAway) {
    past.isOfOtherTime =
        ownStore > asKnown.LogId || (ownStore < asKnown.LogId && !(asKnown.Flags & DiskFields::wasDetached));
    // One that went on from its last store with the group still names it, and a store made apart may have the higher
    // number.
    past.mayBeOlder = past.isOfOtherTime && (ownStore < asKnown.LogId || !own.records.tellDisksOf(asKnown.LogId));
    past.mayBeNewest = wasUsedApart(group, own) || contradictsOther(group, own, databases);
    // What lies on the disk alone can't have been written without it, whoever stored the others.
    knowsItsSizes = past.mayBeNewest && !past.mayBeOlder;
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
    past.isOfOtherTime = past.mayBeOlder = true;
  }

  for (const Vblk& record : own.records) {
    const auto* piece = record.as<SubdiskFields>();
    if (!piece || piece->DiskRID != ownRecord->rid || !own.records.waitsForData(record)) continue;
    const Vblk* plex = own.records.parentOf(record);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    if (volume) past.outdatedVolumes.insert(volume->as<VolumeFields>()->GUID);
  }

  // A disk that was cut off lacks the records of that store, but not what they name.
  const bool wasCutOff =
      isOnlyAway && (ownStore != asKnown.LogId || own.storeOnDisk != own.vmdb.committedLogId.value());
  for (const Vblk& record : group.records) {
    const auto* piece = record.as<SubdiskFields>();
    if (!piece || !known || piece->DiskRID != known->rid || wasCutOff) continue;
    if (isKeptAsRest(group, known->rid, *piece)) continue;  // it has no data to lose
    const Vblk* there = findPiece(own.records, *ownRecord, group.records, *piece, &own.records);
    if (!there || there->as<SubdiskFields>()->Size < piece->Size) past.lostPieces.insert(record.rid);
  }
  const auto isKept = [&](const Vblk* piece) {
    const auto& place = *piece->as<SubdiskFields>();
    if (place.DiskRID != ownRecord->rid) return true;
    const Vblk* there = findPiece(group.records, *known, own.records, place, &own.records);
    return there && (!past.mayBeNewest || there->as<SubdiskFields>()->Size >= place.Size);
  };
  const auto isOwn = [&](const Vblk& plex, const Vblk& volume, const Vblk* knownVolume) {
    const std::vector<const Vblk*> here = own.records.childrenOf(plex);
    if (needsMember(group, own.records, plex) || std::ranges::all_of(here, isKept)) return false;
    const auto isRoomKept = [&](const Vblk* piece) {
      return isKeptAsRest(group, disk.diskRid, *piece->as<SubdiskFields>());
    };
    const bool isHalf = own.records.childrenOf(volume).size() > 1;
    if (own.records.lacksData(plex) && (isHalf || std::ranges::all_of(here, isRoomKept))) return false;
    if (past.mayBeNewest) return true;
    if (knownVolume) {
      return wasTheBetterHalf(group, *knownVolume, own.records, plex) &&
             !wasGivenUpByOthers(group, own, *knownVolume, plex);
    }
    // The group has deleted it. Since then, other systems may have used it without what they call old.
    std::vector<const Vblk*> pieces = piecesOf(own.records, volume);
    std::erase_if(pieces, [&](const Vblk* piece) { return own.records.waitsForData(*piece); });
    return !isOnlyAway && !wasLastUsedWithOthers(group, own, databases) &&
           countOnMembers(group, own.records, pieces) == 0 && !wasDeletedWithOthers(group, own, plex, databases);
  };
  // The group can't have deleted what the disk got after their last store together. The members that should hold the
  // rest are older copies then, or were put back to an old state. The disk that they stand for may come back, too.
  const auto isUnheard = [&](const Vblk& plex, const Vblk* knownVolume) {
    const bool isNews = past.mayBeNewest && commitIdOf(plex) > asKnown.LogId;
    // Without another half, what a volume has grown by is nowhere else.
    const LdmVolType type = own.records.volumeTypeOf(*own.records.parentOf(plex));
    const bool mayHaveGrown = !hasMirrors(type) && !hasParity(type);
    const bool lacksIt = knownVolume ? isRest(group, *knownVolume) || (isNews && mayHaveGrown) : isNews;
    return lacksIt && needsMember(group, own.records, plex) && !own.records.lacksData(plex) &&
           !std::ranges::all_of(own.records.childrenOf(plex), isKept);
  };
  std::set<std::uint64_t> seen;
  for (const Vblk* piece : own.records.childrenOf(*ownRecord)) {
    const Vblk* plex = own.records.parentOf(*piece);
    const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
    const Vblk* knownVolume = volume ? group.findVolumeByGuid(volume->as<VolumeFields>()->GUID) : nullptr;
    if (!volume || disk.diskRid == 0) {
      past.mayHoldMore = true;  // a copy of a member has data of its own, even in volumes that the group knows
    } else if (seen.insert(plex->rid).second) {
      if (knowsItsSizes && noteGrowth(group, disk, own, *volume, past)) continue;
      if (isOwn(*plex, *volume, knownVolume)) {
        noteOwnPlex(group, own.records, *plex, past);
        past.mayHoldMore |= isOlderThanOtherParts(own, *plex, databases);
      }
      if (isUnheard(*plex, knownVolume)) noteRest(group, disk, own, *plex, past);
    }
  }
  return past;
}

void noteOlderHalves(DiskPast& past, const Records& own, const Records& newer) {
  const auto isOld = [](const Vblk* half) { return half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy; };
  for (Vblk& record : past.ownVolumes) {
    const Vblk* volume = record.kind() == VblkKind::Plex ? own.parentOf(record) : nullptr;
    if (!volume || std::ranges::any_of(own.childrenOf(*volume), isOld)) continue;
    const Vblk* known = newer.findRecordByRid(record.rid);
    const Vblk* of = known && known->kind() == VblkKind::Plex && isOld(known) ? newer.parentOf(*known) : nullptr;
    if (!of || of->as<VolumeFields>()->GUID != volume->as<VolumeFields>()->GUID) continue;
    record.as<PlexFields>()->PlxFlags |= PlexFields::waitsForCopy;
  }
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
      return disk && place.DiskRID != ownRecord->rid && !own.records.waitsForData(*piece) &&
             disk->heads.vmdb.timestamp.value() < group.dbTimestamp &&
             !findPiece(group.records, *known, own.records, place);
    };
    if (std::ranges::any_of(piecesOf(own.records, volume), isGivenUpUnheard)) found.insert(fields->GUID);
  }
  return found;
}

std::set<std::uint64_t> disksOfFormerMirror(const LdmDiskGroup& group, const Vblk& volume) {
  const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
  std::set<std::uint64_t> older, others;
  std::uint64_t lastStore = 0;
  bool knowsItself = false;
  for (const LdmDisk& disk : group.disks) {
    if (disk.diskType != LdmDiskType::Stalled || !disk.formerLayouts.contains(guid)) continue;
    if (group.plexNumberOnDisk(volume, disk.diskRid) == 0) continue;
    older.insert(disk.diskRid);
    lastStore = std::max(lastStore, disk.lastStore);
    knowsItself |= disk.past.outdatedVolumes.contains(guid);
  }
  if (older.empty() || isRedundant(group, volume)) return {};
  for (const LdmDisk& disk : group.disks) {
    // After a store of both, either half may be the good one.
    const bool isNewer = disk.lastStore > lastStore || (disk.lastStore == lastStore && knowsItself);
    const bool wasUsedSince = disk.diskType == LdmDiskType::Stalled && isNewer;
    if (wasUsedSince && !older.contains(disk.diskRid) && findVolume(disk.past.ownVolumes, guid))
      others.insert(disk.diskRid);
  }
  if (others.empty()) return {};
  older.merge(others);
  return older;
}

/// What these disks and the members have of mirrors and RAID-5 volumes, where others have newer data.
static void markOldPieces(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids) {
  for (const Vblk& volume : group.records) {
    if (volume.kind() != VblkKind::Volume || !isRedundant(group, volume)) continue;
    const std::set<std::uint64_t> current = group.currentPieces(volume);
    for (const Vblk* piece : piecesOf(group.records, volume)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      const bool isMember = disk && (disk->diskType == LdmDiskType::Dynamic || diskRids.contains(disk->diskRid));
      if (!isMember || current.contains(piece->rid) || group.isToBeFilled(*piece)) continue;
      markAsOld(group, volume, *piece);
      if (!disk->past.lostPieces.contains(piece->rid)) continue;
      group.records.fieldsOf<SubdiskFields>(piece->rid)->Flags |= SubdiskFields::waitsForRebuild;
    }
  }
}

void makeDynamic(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids) {
  markOldPieces(group, diskRids);
  for (const std::uint64_t rid : diskRids) adoptGrowth(group, group.findDiskByRid(rid)->past.grownVolumes);
  // Their own volumes come after that, for they are as old or as new as the disks say.
  for (const std::uint64_t rid : diskRids) adoptOwnVolumes(group, group.findDiskByRid(rid)->past.ownVolumes);
  for (const std::uint64_t rid : diskRids) {
    LdmDisk& disk = *group.findDiskByRid(rid);
    disk.diskType = LdmDiskType::Dynamic;
    disk.past = {};
  }
}

/// Whether a store of ours has left the volume without enough disks since its record was changed.
static bool wasLeftAlone(const Records& records, const Vblk& volume) {
  const std::uint64_t change = commitIdOf(volume);
  const auto isNewer = [&](const Vblk& record) {
    const auto* disk = record.as<DiskFields>();
    return disk && disk->LogId > change;
  };
  const auto lastStore = [&](const Vblk& piece) {
    const auto* disk = records.fieldsOf<DiskFields>(piece.as<SubdiskFields>()->DiskRID);
    return disk && !records.waitsForData(piece) ? disk->LogId : 0;
  };
  return std::ranges::any_of(records, isNewer) && lastWriteOf(records, volume, lastStore) < change;
}

/// Of a disk that was used apart from the group, only records tell that are as old as its last store, and that it
/// lacks. Where none is left, it would seem to have been away only, and its part of a volume to fit the others'. So the
/// record of a volume that can't be read gets the first number that a store without these disks can have.
static void keepTraceOfApartDisks(LdmDiskGroup& group) {
  for (Vblk& volume : group.records) {
    if (volume.kind() != VblkKind::Volume || !isRedundant(group, volume) || hasSource(group, volume)) continue;
    std::uint64_t oldest = group.nextLogCommitId;
    bool isDoubted = false;
    for (const Vblk* piece : piecesOf(group.records, volume)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      if (!disk || disk->diskType != LdmDiskType::Stalled || !disk->past.mayBeNewest) continue;
      oldest = std::min(oldest, disk->heads.vmdb.committedLogId.value());
      isDoubted = true;
    }
    // Commit ids are given in steps of two, so no disk has this one.
    if (isDoubted && oldest != 0) {
      volume.as<VolumeFields>()->LogComId = oldest - 1;
    } else if (hasParity(group.volumeTypeOf(volume)) && !wasLeftAlone(group.records, volume)) {
      volume.as<VolumeFields>()->LogComId = group.vmdb.committedLogId.value() + 1;
    }
  }
}

void noteMembers(LdmDiskGroup& group) {
  keepTraceOfApartDisks(group);
  LdmDiskGroup reached = group;
  for (LdmDisk& disk : reached.disks) {
    if (disk.diskType == LdmDiskType::Stalled) disk.diskType = LdmDiskType::Missing;
  }
  for (const Vblk& volume : reached.records) {
    if (volume.kind() != VblkKind::Volume || !isRedundant(group, volume) || !hasSource(group, volume)) continue;
    const bool needsStalled = !hasSource(reached, volume);
    for (const Vblk* piece : piecesOf(reached.records, volume)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      if (!disk || disk->diskType == LdmDiskType::Dynamic || group.records.waitsForData(*piece)) continue;
      if (disk->diskType == LdmDiskType::Stalled && needsStalled) continue;
      markAsOld(group, volume, *piece);
    }
  }
  // By chance: two stores apart from each other mustn't get the same number.
  std::uint16_t gap = 0;
  Common::randomBytes(&gap, sizeof gap);
  group.nextLogCommitId += std::uint64_t{2} * gap;
  const std::uint64_t id = group.takeCommitId();
  for (const LdmDisk& disk : group.disks) {
    auto* record = group.records.fieldsOf<DiskFields>(disk.diskRid);
    if (record && disk.diskType == LdmDiskType::Dynamic) record->LogId = id;
    // What tells that a disk was used apart may be gone after this store. Where it has volumes of its own, the group
    // forgets that it has heard of the disk's last store, which tells as much.
    const bool staysOut = disk.diskType == LdmDiskType::Stalled && disk.dbState == LdmDbState::Valid;
    const bool hasOwn = staysOut && disk.past.mayBeNewest && !disk.past.isOfOtherTime && disk.past.hasOwnData();
    if (record && hasOwn && record->LogId != 0) --record->LogId;
    if (record && staysOut && disk.past.isOnlyDoubted) record->LogId = numberOfDoubt(disk.heads);
  }
}

void takeDisksBack(LdmDiskGroup& group) {
  std::set<std::uint64_t> known;
  for (const LdmDisk& disk : group.disks) {
    if (disk.diskType == LdmDiskType::Stalled && disk.diskRid != 0 && !disk.past.hasOwnData())
      known.insert(disk.diskRid);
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
    if (disk.diskType == LdmDiskType::Stalled && disk.diskRid != 0 && !disk.past.mayHoldMore)
      known.insert(disk.diskRid);
  }
  std::set<std::uint64_t> returning = findReturning(group, std::move(known));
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
