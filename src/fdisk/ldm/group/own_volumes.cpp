#include "fdisk/ldm/group/own_volumes.h"

#include <algorithm>
#include <tuple>

#include "common/guid.h"
#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/edit.h"

namespace Fdisk::Ldm {

namespace {

bool overlaps(const Vblk& record, const SubdiskFields& place) {
  const auto* known = record.as<SubdiskFields>();
  return known && known->DiskRID == place.DiskRID && known->Start < place.Start + place.Size &&
         place.Start < known->Start + known->Size;
}

/// Whether a disk with these records brings a half that it doesn't call old, or the only one.
bool hasGoodHalf(const Records& records, const RecordGuid& guid) {
  const Vblk* volume = records.findVolumeByGuid(guid);
  return volume && std::ranges::any_of(records.childrenOf(*volume), [&](const Vblk* half) {
           return volume->as<VolumeFields>()->NumChild == 1 ||
                  !(half->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy);
         });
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

/// Whether these records, of a disk that was used apart, call good what the group has of the volume.
bool trustsKnown(const LdmDiskGroup& group, const Records& own, const RecordGuid& guid) {
  const Vblk* known = group.findVolumeByGuid(guid);
  return known && std::ranges::all_of(group.records.piecesOf(*known), [&](const Vblk* piece) {
           const Vblk* there = findPiece(own, group.records, *piece->as<SubdiskFields>());
           return there && !own.waitsForData(*there);
         });
}

/// Whether another disk has brought what the group has of the volume, and they call that old.
bool isRivalOfKnown(const LdmDiskGroup& group, const Records& own, const VolumeFields& volume) {
  const Vblk* known = group.findVolumeByGuid(volume.GUID);
  return known && known->as<VolumeFields>()->Id != volume.Id &&
         std::ranges::any_of(group.records.piecesOf(*known), [&](const Vblk* piece) {
           const Vblk* there = findPiece(own, group.records, *piece->as<SubdiskFields>());
           return there && own.waitsForData(*there);
         });
}

/// Whether the disk calls its own half old, and the group hasn't changed the volume since it became a mirror there.
/// Else the user may have kept the old half.
bool hasNewsOfOldHalf(const LdmDisk& disk, const Vblk& volume) {
  const auto own = disk.past.outdatedVolumes.find(volume.as<VolumeFields>()->GUID);
  return own != disk.past.outdatedVolumes.end() && own->second > commitIdOf(volume);
}

/// Whether the group has the volume only on disks that are missing or stay out, and this disk, which knows it as a
/// mirror, calls what they have old.
bool isOldOutside(const LdmDiskGroup& group, const Vblk& known, const LdmDisk& disk) {
  const auto isOutside = [&](const Vblk* piece) {
    const LdmDisk* on = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
    return on && on->diskType != LdmDiskType::Dynamic;
  };
  const std::vector<const Vblk*> pieces = group.records.piecesOf(known);
  const auto mirror = disk.past.outdatedElsewhere.find(known.as<VolumeFields>()->GUID);
  return mirror != disk.past.outdatedElsewhere.end() && !group.isRedundant(known) &&
         commitIdOf(known) < mirror->second && !pieces.empty() && std::ranges::all_of(pieces, isOutside);
}

/// Where a member had a column of a volume that it has deleted, somebody's partition may lie by now, and a forged one
/// may lead into the database. On other disks, the place is what they have, or nobody can tell.
bool isInRegionForVolumes(const LdmDisk& disk, const SubdiskFields& place) {
  if (disk.diskType != LdmDiskType::Dynamic) return true;
  return place.Start < disk.pubLen() && std::ranges::any_of(disk.partitionalArea, [&](const Extent& area) {
           const std::uint64_t start = disk.pubStart() + place.Start;
           return start >= area.start && start < area.end() && place.Size <= area.end() - start;
         });
}

/// Of a disk that the group has only heard of from one that was used apart.
void addMissingRecord(LdmDiskGroup& group, const LdmDisk& disk) {
  if (group.records.findRecordByRid(disk.diskRid)) return;
  // To look for a free name would take too long where a hostile database names thousands.
  group.records.add({.rid = disk.diskRid,
                     .name = "Disk" + std::to_string(disk.diskRid),
                     .fields = DiskFields{.DiskGuid = {disk.diskGuid}}});
}

}  // namespace

bool isTaken(const Records& records, const SubdiskFields& place, const Records& resized) {
  return std::ranges::any_of(records, [&](const Vblk& record) {
    if (!overlaps(record, place)) return false;
    const Vblk* plex = records.parentOf(record);
    const Vblk* volume = plex ? records.parentOf(*plex) : nullptr;
    return !volume || !resized.findVolumeByGuid(volume->as<VolumeFields>()->GUID);
  });
}

void noteOwnPlex(const LdmDiskGroup& group, const Records& own, const Vblk& plex, DiskPast& past) {
  std::vector<Vblk> pieces;
  bool hasRoom = true, knowsAll = true;
  for (const Vblk* piece : own.childrenOf(plex)) {
    auto& place = *pieces.emplace_back(*piece).as<SubdiskFields>();
    const auto* of = own.fieldsOf<DiskFields>(place.DiskRID);
    const auto member = std::ranges::find_if(group.disks, [&](const LdmDisk& disk) {
      return of && disk.diskRid != 0 && disk.diskGuid == of->DiskGuid.text;
    });
    if (member == group.disks.end()) {
      knowsAll = false;
      // Other programs refuse a whole group for one disk without a GUID.
      const bool isGone = of && guidOfText(of->DiskGuid.text) != RecordGuid() &&
                          std::ranges::count(group.disks, of->DiskGuid.text, &LdmDisk::diskGuid) == 0;
      if (isGone) past.unknownPartners.insert(of->DiskGuid.text);
      continue;
    }
    place.DiskRID = Rid(member->diskRid);
    hasRoom &= !isTaken(group.records, place, past.resizedVolumes) && isInRegionForVolumes(*member, place);
  }
  LdmDiskGroup alone;
  alone.records.add(*own.parentOf(plex));
  alone.records.add(plex);
  for (Vblk& piece : pieces) alone.records.add(std::move(piece));
  // Nor do they take a layout that is none.
  const bool isWhole = hasRoom && knowsAll && alone.isLayoutSound(*own.parentOf(plex));
  past.mayHoldMore |= !isWhole;
  const RecordGuid& guid = own.parentOf(plex)->as<VolumeFields>()->GUID;
  if (!hasRoom) past.crowdedVolumes.insert(guid);
  if (!hasRoom && own.childrenOf(*own.parentOf(plex)).size() > 1) past.crowdedMirrors.insert(guid);
  if (past.outdatedVolumes.contains(guid) && trustsKnown(group, own, guid)) past.olderHalves.insert(guid);
  if (isRivalOfKnown(group, own, *own.parentOf(plex)->as<VolumeFields>())) past.rivalHalves.insert(guid);
  if (!isWhole) return;
  for (const Vblk& record : alone.records) past.ownVolumes.add(record);
}

bool isRest(const LdmDiskGroup& group, const Vblk& volume) {
  const std::vector<const Vblk*> plexes = group.records.childrenOf(volume);
  return plexes.size() == 1 && group.records.lacksData(*plexes.front());
}

Places placesKeptAsRest(const LdmDiskGroup& group, std::uint64_t diskRid) {
  Places places;
  for (const Vblk& volume : group.records) {
    if (volume.kind() != VblkKind::Volume || !isRest(group, volume)) continue;
    for (const Vblk* piece : group.records.piecesOf(volume)) {
      const auto& place = *piece->as<SubdiskFields>();
      if (place.DiskRID == diskRid) places.emplace(place.Start, place.Size);
    }
  }
  return places;
}

/// Whether the group has the same copies of the volume on the same disks, in whatever size.
static bool isKnownThere(const LdmDiskGroup& group, const Records& resized, const Vblk& volume) {
  const Vblk* known = group.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
  const LdmVolType type = resized.volumeTypeOf(volume);
  if (!known || group.volumeTypeOf(*known) != type) return false;
  const auto disksOf = [](const std::vector<const Vblk*>& pieces) {
    std::set<std::uint64_t> disks;
    for (const Vblk* piece : pieces) disks.insert(piece->as<SubdiskFields>()->DiskRID);
    return disks;
  };
  const auto isSame = [&](const Vblk* before, const Vblk* now) {
    const auto &then = *before->as<PlexFields>(), &plex = *now->as<PlexFields>();
    return type == LdmVolType::Simple ||
           (before->rid == now->rid && then.StripeSiz == plex.StripeSiz && then.NumCol == plex.NumCol);
  };
  return disksOf(group.records.piecesOf(*known)) == disksOf(resized.piecesOf(volume)) &&
         std::ranges::equal(group.records.childrenOf(*known), resized.childrenOf(volume), isSame);
}

/// Whether it has another size or place there than the group knows.
static bool hasNewSize(const LdmDiskGroup& group, const Records& resized, const Vblk& volume) {
  const auto& fields = *volume.as<VolumeFields>();
  const Vblk& known = *group.findVolumeByGuid(fields.GUID);
  const auto placesOf = [](const std::vector<const Vblk*>& pieces) {
    std::set<std::tuple<std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t>> places;
    for (const Vblk* piece : pieces) {
      const auto& place = *piece->as<SubdiskFields>();
      places.emplace(place.DiskRID, place.VolOff, place.Start, place.Size);
    }
    return places;
  };
  return known.as<VolumeFields>()->VolSize != fields.VolSize ||
         placesOf(group.records.piecesOf(known)) != placesOf(resized.piecesOf(volume));
}

bool canTakeNewSizes(const LdmDiskGroup& group, const Records& resized) {
  return std::ranges::all_of(resized, [&](const Vblk& volume) {
    const bool isKnown = volume.kind() == VblkKind::Volume && group.findVolumeByGuid(volume.as<VolumeFields>()->GUID);
    // Once it is deleted, nothing needs its room.
    return !isKnown || (isKnownThere(group, resized, volume) &&
                        std::ranges::none_of(resized.piecesOf(volume), [&](const Vblk* piece) {
                          return isTaken(group.records, *piece->as<SubdiskFields>(), resized);
                        }));
  });
}

/// The group's disk on which this one's own database has the piece. Null for another disk, unless the last store of
/// both was the same, and neither may be a copy. Of an old piece, it is enough that its disk wasn't used since.
static const LdmDisk* findDiskOf(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own,
                                 const SubdiskFields& place, const DiskPast& past, bool isOld = false) {
  if (place.DiskRID == own.ownDisk()->rid) return &disk;
  const auto* of = own.records.fieldsOf<DiskFields>(place.DiskRID);
  const auto other = std::ranges::find_if(group.disks, [&](const LdmDisk& each) {
    const bool wasLeftBehind =
        isOld && of && each.heads.vmdb.committedLogId.value() == of->LogId && each.notedStore == of->LogId;
    return of && each.diskRid != 0 && each.diskGuid == of->DiskGuid.text && each.diskType == LdmDiskType::Stalled &&
           (each.lastStore == disk.lastStore || wasLeftBehind) && !each.hasCopy && !each.mayBeInRaid;
  });
  return other != group.disks.end() && past.mayBeNewest && !past.mayBeOlder ? &*other : nullptr;
}

/// A RAID-5 volume can do without one column. Nobody has written it since without one of the others, which had the same
/// last store.
static const LdmDisk* findDiskOfOldColumn(const LdmDiskGroup& group, const Database& own, const SubdiskFields& place) {
  const auto* of = own.records.fieldsOf<DiskFields>(place.DiskRID);
  const Vblk* record = of ? group.records.findDiskByGuid(of->DiskGuid.text) : nullptr;
  const LdmDisk* disk = record ? group.findDiskByRid(record->rid) : nullptr;
  return disk && isInRegionForVolumes(*disk, place) ? disk : nullptr;
}

/// Keeps the records of a volume that has another size or place on the disk than the group knows.
static void noteNewSize(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, const Vblk& plex,
                        DiskPast& past) {
  // The size becomes the group's without being asked for, and mustn't fill its database.
  constexpr std::size_t mostPieces = 256;
  const Vblk& volume = *own.records.parentOf(plex);
  const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
  const Vblk* known = group.findVolumeByGuid(guid);
  std::vector<const Vblk*> plexes = own.records.childrenOf(volume);
  if (!known || plexes.size() > mostPieces) return;
  const LdmVolType type = own.records.volumeTypeOf(volume);
  const std::size_t pieces = past.resizedVolumes.count(VblkKind::Subdisk) + own.records.piecesOf(volume).size();
  if (pieces > mostPieces || past.resizedVolumes.findVolumeByGuid(guid)) return;
  // Of a former mirror, the group has removed the other half, or never had it. That one may be newer, and comes back
  // with its own disk.
  const bool wasMirror = plexes.size() > 1 && group.volumeTypeOf(*known) == LdmVolType::Simple;
  const bool isHere = std::ranges::any_of(own.records.childrenOf(plex), [&](const Vblk* piece) {
    return piece->as<SubdiskFields>()->DiskRID == own.ownDisk()->rid;
  });
  if (wasMirror && (isHere || !past.mayBeNewest)) plexes = {&plex};
  LdmDiskGroup alone;
  alone.records.add(volume);
  std::set<const LdmDisk*> disks;
  for (const Vblk* each : plexes) alone.records.add(*each);
  for (const Vblk* piece : own.records.piecesOf(volume)) {
    if (!alone.records.findRecordByRid(piece->as<SubdiskFields>()->PlexRID)) continue;
    Vblk here = *piece;
    auto& place = *here.as<SubdiskFields>();
    const LdmDisk* on = findDiskOf(group, disk, own, place, past, own.records.waitsForData(*piece));
    if (!on && hasParity(type)) {
      on = findDiskOfOldColumn(group, own, place);
      place.Flags |= SubdiskFields::waitsForRebuild;
    }
    if (!on) return;
    place.DiskRID = Rid(on->diskRid);
    const auto isThere = [&](const Vblk& other) { return overlaps(other, place); };
    if (std::ranges::any_of(alone.records, isThere) || std::ranges::any_of(past.resizedVolumes, isThere)) return;
    alone.records.add(std::move(here));
    disks.insert(on);
  }
  if (!isKnownThere(group, alone.records, volume) || !hasNewSize(group, alone.records, volume)) return;
  for (const LdmDisk* each : disks) {
    alone.disks.push_back(*each);
    alone.disks.back().past = {};  // it is looked at a second time where it has volumes with unknown disks
  }
  const bool isGood =
      alone.isRedundant(volume) ? alone.hasSource(volume) : alone.GetVolumeState(volume) == LdmVolumeState::Healthy;
  if (!isGood) return;
  for (const Vblk& record : alone.records) past.resizedVolumes.add(record);
}

void noteNewSizes(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, DiskPast& past) {
  std::set<std::uint64_t> plexes, disks = {own.ownDisk()->rid};
  std::vector<std::uint64_t> unseen(disks.begin(), disks.end());
  while (!unseen.empty()) {
    const Vblk& record = *own.records.findRecordByRid(unseen.back());
    unseen.pop_back();
    for (const Vblk* piece : own.records.childrenOf(record)) {
      const Vblk* plex = own.records.parentOf(*piece);
      const Vblk* volume = plex ? own.records.parentOf(*plex) : nullptr;
      if (!volume || !plexes.insert(plex->rid).second) continue;
      noteNewSize(group, disk, own, *plex, past);
      // On its other disks, one that has grown or is new may lie in room that others have given up there.
      const RecordGuid& guid = volume->as<VolumeFields>()->GUID;
      const bool isResized = past.resizedVolumes.findVolumeByGuid(guid);
      if (!isResized && group.findVolumeByGuid(guid)) continue;
      for (const Vblk* other : isResized ? own.records.piecesOf(*volume) : own.records.childrenOf(*plex)) {
        const auto& place = *other->as<SubdiskFields>();
        if (!disks.contains(place.DiskRID) && findDiskOf(group, disk, own, place, past)) {
          disks.insert(place.DiskRID);
          unseen.push_back(place.DiskRID);
        }
      }
    }
  }
}

void noteRest(const LdmDiskGroup& group, const LdmDisk& disk, const Database& own, const Vblk& plex,
              const Places& keptPlaces, DiskPast& past) {
  Vblk volume = *own.records.parentOf(plex), rest = plex;
  std::uint64_t size = 0;
  const std::uint64_t ownRid = own.ownDisk()->rid;
  for (const Vblk* known : own.records.childrenOf(plex)) {
    Vblk piece = *known;
    auto& place = *piece.as<SubdiskFields>();
    if (place.DiskRID != ownRid) continue;
    // Of a volume that has grown, the group may have the part that is older.
    const Vblk& record = *group.records.findRecordByRid(disk.diskRid);
    if (const Vblk* older = findPiece(group.records, record, own.records, place)) {
      const std::uint64_t kept = older->as<SubdiskFields>()->Size;
      if (kept >= place.Size) continue;
      place.Start += kept;
      place.Size -= kept;
    }
    if (keptPlaces.contains({place.Start, place.Size})) continue;
    place.Flags |= SubdiskFields::waitsForRebuild;
    place.DiskRID = Rid(disk.diskRid);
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

void adoptNewSizes(LdmDiskGroup& group, const Records& resizedVolumes) {
  if (!canTakeNewSizes(group, resizedVolumes)) return;
  const auto forEach = [&](auto&& work) {
    for (const Vblk& volume : resizedVolumes) {
      const auto* fields = volume.as<VolumeFields>();
      if (const Vblk* known = fields ? group.findVolumeByGuid(fields->GUID) : nullptr) work(volume, known->rid);
    }
  };
  // First, for one may have room that another has given up.
  forEach([&](const Vblk&, std::uint64_t rid) {
    for (const std::uint64_t plexRid : plexesOf(group, rid)) {
      for (const std::uint64_t piece : subdisksOf(group, plexRid)) group.records.deleteRecordByRid(piece);
    }
  });
  forEach([&](const Vblk& volume, std::uint64_t rid) {
    const std::vector<const Vblk*> plexes = resizedVolumes.childrenOf(volume);
    const std::vector<std::uint64_t> known = plexesOf(group, rid);
    for (std::size_t i = 0; i < known.size(); ++i) {
      for (const Vblk* piece : resizedVolumes.childrenOf(*plexes[i])) {
        const auto& place = *piece->as<SubdiskFields>();
        const LdmDisk& disk = *group.findDiskByRid(place.DiskRID);
        const std::uint64_t added =
            addSubdisk(group, known[i], disk, {disk.pubStart() + place.Start, place.Size}, place.PlexIdx, place.VolOff);
        group.records.fieldsOf<SubdiskFields>(added)->Flags = place.Flags;
      }
      // They know which half is old, too.
      group.records.fieldsOf<PlexFields>(known[i])->PlxFlags = plexes[i]->as<PlexFields>()->PlxFlags;
      stampRecord(group, known[i]);
    }
    group.records.fieldsOf<VolumeFields>(rid)->VolSize = volume.as<VolumeFields>()->VolSize;
    stampRecord(group, rid);
  });
}

void adoptOwnVolumes(LdmDiskGroup& group, const Records& ownVolumes) {
  for (const Vblk& plex : ownVolumes) {
    const std::vector<const Vblk*> pieces = ownVolumes.childrenOf(plex);
    const auto isThere = [&](const Vblk* piece) { return isTaken(group.records, *piece->as<SubdiskFields>()); };
    if (plex.kind() != VblkKind::Plex || std::ranges::any_of(pieces, isThere)) continue;
    const auto& fields = *ownVolumes.parentOf(plex)->as<VolumeFields>();
    const auto& shape = *plex.as<PlexFields>();
    const LdmVolType type = shape.Layout == PlexFields::raid ? LdmVolType::Raid5 : LdmVolType::Simple;
    // Each half of a mirror becomes a volume, and systems go on with the newer one. A mere part yields to a whole half.
    const Vblk* known = group.findVolumeByGuid(fields.GUID);
    const bool isKnownInPart = known && isRest(group, *known) && !ownVolumes.lacksData(plex);
    const LdmDisk& first = *group.findDiskByRid(pieces.front()->as<SubdiskFields>()->DiskRID);
    const bool isOldThere = known && isOldOutside(group, *known, first);
    const bool isKnownAsOlder = isOldThere || (known && !disksOfFormerMirror(group, *known).empty());
    const bool takesIdentity = (!known || isKnownInPart || isKnownAsOlder) && !isOlderHalf(group, ownVolumes, plex);
    if (takesIdentity && known) {
      const std::uint64_t part = known->rid;
      // Once its disk is back, that must know it again.
      const RecordGuid asHalf = isOldThere ? guidOfHalf(fields.GUID, plexesOf(group, part).front()) : makeRandomGuid();
      group.records.fieldsOf<VolumeFields>(part)->GUID = group.findVolumeByGuid(asHalf) ? makeRandomGuid() : asHalf;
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
    if (fitsLater && !group.findVolumeByGuid(identity)) made->GUID = identity;
    made->NtMntName = fields.NtMntName;
    made->Checkpnt = fields.Checkpnt;
    const std::uint64_t plexRid = addPlex(group, rid, shape.Layout, shape.StripeSiz, shape.NumCol);
    for (const Vblk* piece : pieces) {
      const auto& place = *piece->as<SubdiskFields>();
      const LdmDisk& disk = *group.findDiskByRid(place.DiskRID);
      // A disk that was away longer doesn't know that its column is old. On a member, which has deleted the volume,
      // anything may have been written there since.
      const auto callsItOld = [&](const LdmDisk& other) {
        const Records& there = other.past.ownVolumes;
        return hasSame(there, *piece, ownVolumes) && there.waitsForData(*there.findRecordByRid(piece->rid));
      };
      const bool isOld = type == LdmVolType::Raid5 &&
                         (disk.diskType == LdmDiskType::Dynamic || std::ranges::any_of(group.disks, callsItOld));
      addMissingRecord(group, disk);
      const std::uint64_t pieceRid =
          addSubdisk(group, plexRid, disk, {disk.pubStart() + place.Start, place.Size}, place.PlexIdx, place.VolOff);
      if (isOld || ownVolumes.lacksData(plex)) {
        group.records.fieldsOf<SubdiskFields>(pieceRid)->Flags |= SubdiskFields::waitsForRebuild;
      }
    }
  }
}

void markHalvesOutside(LdmDiskGroup& group, const LdmDisk& disk) {
  for (const auto& [guid, change] : disk.past.outdatedElsewhere) {
    const Vblk* known = group.findVolumeByGuid(guid);
    if (!known || !isOldOutside(group, *known, disk)) continue;
    group.records.fieldsOf<PlexFields>(plexesOf(group, known->rid).front())->PlxFlags |= PlexFields::waitsForCopy;
  }
}

std::set<std::uint64_t> disksOfFormerMirror(const LdmDiskGroup& group, const Vblk& volume) {
  const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
  std::set<std::uint64_t> older, others;
  std::uint64_t lastStore = 0;
  bool knowsItself = false, hasNews = false;
  for (const LdmDisk& disk : group.disks) {
    if (disk.diskType != LdmDiskType::Stalled || !disk.formerLayouts.contains(guid)) continue;
    if (group.plexNumberOnDisk(volume, disk.diskRid) == 0) continue;
    older.insert(disk.diskRid);
    lastStore = std::max(lastStore, disk.lastStore);
    knowsItself |= disk.past.outdatedVolumes.contains(guid);
    hasNews |= hasNewsOfOldHalf(disk, volume);
  }
  if (older.empty() || group.isRedundant(volume)) return {};
  const auto isNewer = [&](const LdmDisk& disk) {
    // After a store of both, either half may be the good one.
    const bool wasUsedSince = hasNews || disk.lastStore > lastStore || (disk.lastStore == lastStore && knowsItself);
    return disk.diskType == LdmDiskType::Stalled && wasUsedSince && !older.contains(disk.diskRid);
  };
  std::uint64_t newestWithRoom = 0;
  for (const LdmDisk& disk : group.disks) {
    const bool bringsGood = isNewer(disk) && hasGoodHalf(disk.past.ownVolumes, guid);
    if (bringsGood) newestWithRoom = std::max(newestWithRoom, disk.lastStore);
  }
  bool isOlder = hasNews, isGoodThere = newestWithRoom != 0;
  for (const LdmDisk& disk : group.disks) {
    // Beside another half that is as new and has room, nobody needs one that has none, nor one that is old.
    const bool isSpare =
        newestWithRoom != 0 && (disk.lastStore <= newestWithRoom || disk.past.outdatedVolumes.contains(guid));
    const bool isCrowded = disk.past.crowdedVolumes.contains(guid) && !isSpare;
    const bool hasIt = disk.past.ownVolumes.findVolumeByGuid(guid) || isCrowded;
    if (!isNewer(disk) || !hasIt || disk.past.olderHalves.contains(guid)) continue;
    others.insert(disk.diskRid);
    isOlder |= hasNewsOfOldHalf(disk, volume);
    isGoodThere |= isCrowded;
  }
  if (isOlder && !isGoodThere) {
    others.insert(missingDisk);
    // As members, they would forget that the half is old.
    for (const LdmDisk& disk : group.disks) {
      if (disk.diskType == LdmDiskType::Stalled && disk.past.outdatedElsewhere.contains(guid))
        others.insert(disk.diskRid);
    }
  }
  if (others.empty()) return {};
  older.merge(others);
  return older;
}

bool hasRivalHalf(const LdmDiskGroup& group, const Vblk& volume) {
  const auto& fields = *volume.as<VolumeFields>();
  const bool wasChanged = fields.LogComId > fields.Id;
  return !wasChanged && std::ranges::any_of(group.disks, [&](const LdmDisk& disk) {
    return disk.past.rivalHalves.contains(fields.GUID);
  });
}

}  // namespace Fdisk::Ldm
