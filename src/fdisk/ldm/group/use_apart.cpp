#include "fdisk/ldm/group/use_apart.h"

#include <algorithm>
#include <utility>

#include "fdisk/ldm/group/compare_records.h"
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

/// Whether it calls a half of a mirror old that the group takes for good, and that nothing has changed since.
bool knowsOldHalf(const LdmDiskGroup& group, const Database& own) {
  return std::ranges::any_of(own.records, [&](const Vblk& record) {
    const auto* half = record.as<PlexFields>();
    const auto* known = half ? group.records.fieldsOf<PlexFields>(record.rid) : nullptr;
    return known && half->PlxFlags & ~known->PlxFlags & PlexFields::waitsForCopy &&
           mayHaveSameHalf(group.records, record, own.records);
  });
}

/// Whether the disk has changes that the group never had. Each change gets a higher id than those before, so a disk
/// that was only away has all that is as old as its last one. Two that were made apart may get the same, which matters
/// for columns, which would be mixed. A half of a mirror gets no new id when it becomes old. One that the group has
/// copied anew and then resized looks the same, but then the group has that store.
bool wasChangedApart(const LdmDiskGroup& group, const Database& own) {
  const std::uint64_t last = own.vmdb.committedLogId.value();
  const std::uint64_t newest = group.vmdb.committedLogId.value();
  const bool mayContradict = (last == newest && hasColumn(own)) || knowsOldHalf(group, own);
  return last > newest || (mayContradict && !comeFrom(own, group.records, group.vmdb)) ||
         std::ranges::any_of(group.records, [&](const Vblk& record) {
           return commitIdOf(record) != 0 && commitIdOf(record) <= last && !hasSame(own.records, record, group.records);
         });
}
}  // namespace

bool wasUsedApart(const LdmDiskGroup& group, const Database& own) {
  const Vblk* known = group.records.findDiskByGuid(own.privHead.diskGuid.text());
  const std::uint64_t lastKnown = known ? known->as<DiskFields>()->LogId : 0;
  return own.ownDisk()->as<DiskFields>()->LogId > lastKnown || wasChangedApart(group, own);
}

bool wasOnlyAway(const LdmDiskGroup& group, const Database& own) {
  const Vblk* known = group.records.findDiskByGuid(own.privHead.diskGuid.text());
  const std::uint64_t lastKnown = known ? known->as<DiskFields>()->LogId : 0;
  if (own.vmdb.committedLogId.value() != lastKnown) return own.isFinishedIn(group.records);
  // Another system that has used the disk apart may have come to the number which a store left for a doubt
  // (store_marks). It counts on by a few, and no record tells of its deletions. We count on with the time, by
  // thousands. Only a store that was cut off leaves the disk's own record ahead.
  constexpr std::uint64_t mostUntold = 16;
  const Vblk* ownRecord = own.ownDisk();
  return !ownRecord || ownRecord->as<DiskFields>()->LogId >= lastKnown ||
         largestCommitId(own.records) + mostUntold < lastKnown;
}

bool wasLastUsedWithOthers(const LdmDiskGroup& group, const Database& own,
                           const std::vector<const Database*>& databases) {
  return comeFrom(own, group.records, group.vmdb) || std::ranges::any_of(databases, [&](const Database* other) {
           return other != &own && wasOnlyAway(group, *other) && comeFrom(own, other->records, other->vmdb);
         });
}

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

bool contradictsOther(const LdmDiskGroup& group, const Database& own, const std::vector<const Database*>& databases) {
  const std::uint64_t stamp = own.vmdb.timestamp.value(), last = own.vmdb.committedLogId.value();
  return std::ranges::any_of(databases, [&](const Database* other) {
    const std::uint64_t otherStamp = other->vmdb.timestamp.value(), otherLast = other->vmdb.committedLogId.value();
    const bool contradicts = (otherStamp < stamp && otherLast > last) || (otherStamp > stamp && otherLast < last);
    return contradicts && other->ownDisk() && !wasUsedApart(group, *other);
  });
}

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

}  // namespace Fdisk::Ldm
