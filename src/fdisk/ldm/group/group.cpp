/*
 * Works out from the records, the disks and the notes of new room what a disk group's volumes are
 * worth, and hands out free space, names and numbers for new records. At the centre is
 * currentPieces, which tells the sub-disks with the newest data from those that were left behind.
 * lostColumns adds the checks of layout, length and new room to it, GetVolumeState turns that into
 * a state, and GetVolumeLayout reports the pieces one by one. Results are computed anew on each
 * call, so they follow every change of the group. checkChangeable is the gate that a change has to
 * pass first.
 */
#include "fdisk/ldm/group/group.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <optional>
#include <set>
#include <tuple>
#include <unordered_set>

#include "fdisk/core_errors.h"
#include "fdisk/ldm/group/own_volumes.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

/// The columns of a plex by their numbers; those of a concatenated one are a single column.
std::map<std::uint64_t, std::vector<const Vblk*>> columnsOf(const Records& records, const Vblk& plex) {
  const bool isStriped = plex.as<PlexFields>()->Layout != PlexFields::concatenated;
  std::map<std::uint64_t, std::vector<const Vblk*>> columns;
  for (const Vblk* subdisk : records.childrenOf(plex)) {
    // A column without any piece doesn't appear in the map at all, so whoever looks for lost
    // columns must compare with the plex's own count.
    columns[isStriped ? subdisk->as<SubdiskFields>()->PlexIdx : 0].push_back(subdisk);
  }
  const auto offsetOf = [](const Vblk* subdisk) { return subdisk->as<SubdiskFields>()->VolOff; };
  // lengthOf relies on this order to find gaps and overlaps.
  for (auto& [number, subdisks] : columns) std::ranges::stable_sort(subdisks, {}, offsetOf);
  return columns;
}

/// Nothing when there is a gap or an overlap.
std::optional<std::uint64_t> lengthOf(const std::vector<const Vblk*>& column) {
  constexpr std::uint64_t largest = std::uint64_t{1} << 55;  // sums of a few stay in 64 bits
  std::uint64_t end = 0;
  for (const Vblk* record : column) {
    const auto& subdisk = *record->as<SubdiskFields>();
    // Pieces at 0 with 600 sectors and at 600 with 400 give 1000; if the second began at 700 or
    // 500, there would be no length. As end never exceeds the limit, the subtraction can't wrap,
    // whatever size the record claims.
    if (subdisk.VolOff != end || subdisk.Size > largest - end) return std::nullopt;
    end += subdisk.Size;
  }
  return end;
}

std::uint64_t columnCountOf(const PlexFields& plex) {
  // NumCol isn't looked at for a concatenated plex, whose pieces columnsOf puts in column 0.
  return plex.Layout == PlexFields::concatenated ? 1 : plex.NumCol;
}

/// Whether the numbers fit together, wherever the disks are. Whoever computes with them needs that.
bool isSound(const Records& records, const Vblk& plex) {
  constexpr std::uint64_t mostColumns = 1024, largestStripe = 1 << 24;
  const auto& fields = *plex.as<PlexFields>();
  const std::uint64_t columns = columnCountOf(fields);
  const bool isStriped = fields.Layout != PlexFields::concatenated;
  // A RAID plex needs two columns at least, so that one is left for data: lostColumns divides by
  // that number. The upper bound keeps loops over columns short when the count in the record is
  // absurd.
  if (columns < (fields.Layout == PlexFields::raid ? 2 : 1) || columns > mostColumns) return false;
  if (isStriped && (fields.StripeSiz == 0 || fields.StripeSiz > largestStripe)) return false;
  // Refuses a piece with a column number beyond the count. A column without pieces passes here,
  // but lostColumns reports it as lost.
  return std::ranges::all_of(columnsOf(records, plex),
                             [&](const auto& column) { return column.first < columns && lengthOf(column.second); });
}

}  // namespace

std::vector<LdmVolume> LdmDiskGroup::volumes() const {
  std::vector<LdmVolume> found;
  // The list is a snapshot and doesn't follow later changes of the group.
  for (const Vblk& record : records) {
    if (record.kind() == VblkKind::Volume) found.push_back(volumeOf(record));
  }
  return found;
}

LdmVolume LdmDiskGroup::volumeOf(const Vblk& record) const {
  // The record must be a volume's; findLdmVolumeByRid checks that before it calls.
  const auto& fields = *record.as<VolumeFields>();
  return {.rid = record.rid,
          .luid = record.luid,
          .guid = fields.GUID,
          .name = record.name,
          .volType = volumeTypeOf(record),
          .state = GetVolumeState(record),
          .size = fields.VolSize,
          .stripeSize = firstPlexStripeSize(record),
          .flags = fields.VolFlags,
          .driveHint = fields.NtMntName};
}

std::optional<LdmVolume> LdmDiskGroup::findLdmVolumeByRid(std::uint64_t rid) const {
  const Vblk* record = records.findRecordByRid(rid);
  return record && record->kind() == VblkKind::Volume ? std::optional(volumeOf(*record)) : std::nullopt;
}

std::uint64_t LdmDiskGroup::firstPlexStripeSize(const Vblk& volume) const {
  const std::vector<const Vblk*> plexes = records.childrenOf(volume);
  return plexes.empty() ? 0 : plexes.front()->as<PlexFields>()->StripeSiz;
}

bool LdmDiskGroup::isLayoutSound(const Vblk& volume) const {
  constexpr std::size_t mostPlexes = 256;  // more than anybody has disks; a forged one may have thousands
  const std::vector<const Vblk*> plexes = records.childrenOf(volume);
  // The number of plexes is tested first, so that the costlier checks below run for a bounded
  // number only. An only plex without pieces is refused; beside others, an empty one passes and
  // shows up as lost later.
  if (plexes.size() > mostPlexes || (plexes.size() == 1 && records.childrenOf(*plexes.front()).empty())) return false;
  return volumeTypeOf(volume) != LdmVolType::Invalid && volume.as<VolumeFields>()->VolSize != 0 &&
         std::ranges::all_of(plexes, [&](const Vblk* plex) {
           // All plexes must have the layout of the first one.
           return plex->as<PlexFields>()->Layout == plexes.front()->as<PlexFields>()->Layout && isSound(records, *plex);
         });
}

// The disks whose data makes up the volume now. Pieces that hold nothing yet, or wait for data in
// a redundant volume, don't bring their disks in, since their age can't spoil what is read. A disk
// that the group has no entry for is left out as well.
std::set<const LdmDisk*> LdmDiskGroup::disksOf(const Vblk& volume) const {
  std::set<const LdmDisk*> used;
  const bool mayHaveOld = isRedundant(volume);
  for (const Vblk* plex : records.childrenOf(volume)) {
    for (const Vblk* subdisk : records.childrenOf(*plex)) {
      const LdmDisk* disk = findDiskByRid(subdisk->as<SubdiskFields>()->DiskRID);
      // A mirror's last half counts, though it waited for a copy of another.
      const bool isOld = (mayHaveOld && records.waitsForData(*subdisk)) || isToBeFilled(*subdisk);
      if (disk && !isOld) used.insert(disk);
    }
  }
  return used;
}

bool LdmDiskGroup::wereUsedTogether(const Vblk& volume) const {
  std::set<const LdmDisk*> used = disksOf(volume);
  const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
  // One column may have been away: the others are enough if they had their last store together, and all are good.
  const auto isOld = [&](const Vblk* piece) { return records.waitsForData(*piece) || isToBeFilled(*piece); };
  const bool hasAllColumns = hasParity(volumeTypeOf(volume)) &&
                             std::ranges::none_of(records.childrenOf(*records.childrenOf(volume).front()), isOld);
  if (hasAllColumns && used.size() > 2) {
    const auto [oldest, newest] = std::ranges::minmax_element(used, {}, &LdmDisk::lastStore);
    // With stores 7, 9 and 9, the disk at 7 is dropped and the other two agree. With 7, 8 and 9, 8
    // and 9 still differ, so the answer is no. At most one disk is dropped, as parity can replace
    // only one column.
    if ((*oldest)->lastStore < (*newest)->lastStore) used.erase(oldest);
  }
  return std::ranges::all_of(used, [&](const LdmDisk* disk) {
    // One that was used apart still is a copy where the group has had the disk itself since.
    const auto* record = records.fieldsOf<DiskFields>(disk->diskRid);
    // The group's record of the disk was changed by a later commit than the last one the disk
    // itself holds.
    const bool wasReplaced = record && record->LogId > disk->heads.vmdb.committedLogId.value();
    const bool isOlderCopy = disk->past.mayBeOlderFor(guid) && (!disk->past.mayBeNewest || wasReplaced);
    // A last store of 0 never counts as agreement. The set is ordered by address, so its first
    // disk is no special one, but comparing each with it shows whether all are equal.
    return !isOlderCopy && disk->lastStore != 0 && disk->lastStore == (*used.begin())->lastStore;
  });
}

/// Whether one of these disks may have been written together with an older copy of another since its last store, which
/// was none with the disk that counts.
static bool mayBelongToCopy(const LdmDiskGroup& group, const std::set<const LdmDisk*>& used) {
  // Say a disk had its last store at 9 and its copy at 7. Another disk of the volume at 6 may have
  // been written with the copy, so the answer is yes; if it stands at 9, it is no. A disk isn't
  // taken for its own copy, because its store isn't later than itself.
  return std::ranges::any_of(group.disks, [&](const LdmDisk& copy) {
    const auto isCopied = [&](const LdmDisk* disk) {
      return disk->diskGuid == copy.diskGuid && disk->lastStore > copy.lastStore;
    };
    const auto maySuitCopy = [&](const LdmDisk* disk) {
      return disk->lastStore != 0 && disk->lastStore <= copy.lastStore;
    };
    return copy.isUsable() && std::ranges::any_of(used, isCopied) && std::ranges::any_of(used, maySuitCopy);
  });
}

bool LdmDiskGroup::mayBeMixed(const Vblk& volume) const {
  const std::set<const LdmDisk*> used = disksOf(volume);
  const RecordGuid& guid = volume.as<VolumeFields>()->GUID;
  // A single disk has nothing to disagree with.
  if (used.size() < 2) return false;
  // A copy among the disks is enough by itself. Otherwise a disk of another time matters only if
  // the disks can't be shown to have been used together.
  return std::ranges::any_of(used, &LdmDisk::hasCopy) || mayBelongToCopy(*this, used) ||
         (!wereUsedTogether(volume) &&
          std::ranges::any_of(used, [&](const LdmDisk* disk) { return disk->past.isOfOtherTimeFor(guid); }));
}

bool LdmDiskGroup::isToBeFilled(const Vblk& piece) const {
  const auto& fields = *piece.as<SubdiskFields>();
  const auto* plex = records.fieldsOf<PlexFields>(fields.PlexRID);
  const bool isMirror = plex && plex->Layout != PlexFields::raid;
  return std::ranges::any_of(newRoom, [&](const NewRoom& room) {
    // A note for all columns of a RAID plex means that its parity isn't made, while the data is
    // there; so it doesn't make its pieces empty. In other plexes it does.
    const bool isHere = room.column == fields.PlexIdx || (room.column == NewRoom::allColumns && isMirror);
    // Only room from sector 0 on leaves a piece without data. A column that has merely grown still
    // holds what lies before the start.
    return room.plexRid == fields.PlexRID && room.start == 0 && isHere;
  });
}

Common::Error LdmDiskGroup::checkChangeable() const {
  // This comes first, because the later questions rest on records that may be incomplete here.
  if (!isWhollyUnderstood) return ldmError(ErrorCode::ldmGroupNotUnderstood);
  const auto refuse = [](TextId reason) {
    return Common::ErrorRecord::createWide(ErrorCode::ldmGroupNotUnderstood, catalogueTexts[reason]);
  };
  if (std::ranges::any_of(disks, &LdmDisk::mayBeInRaid)) return refuse(Text::ldmDiskMayBeInRaid);
  if (hasDisputedColumns) return refuse(Text::ldmNewestColumnsUnknown);
  const auto isMixed = [&](const Vblk& record) { return record.kind() == VblkKind::Volume && mayBeMixed(record); };
  const auto isOfCopy = [&](const Vblk& record) {
    return record.kind() == VblkKind::Volume && mayBelongToCopy(*this, disksOf(record));
  };
  const bool hasCopies = std::ranges::any_of(disks, &LdmDisk::hasCopy) || std::ranges::any_of(records, isOfCopy);
  // Copies and mixing must come together to refuse a change: a copied disk doesn't block the group
  // while no volume may be mixed, nor does a mixed volume without copies.
  if (!hasCopies || std::ranges::none_of(records, isMixed)) return {};
  return refuse(Text::ldmDiskCopied);
}

namespace {

/// Disks that were away together since their last store with the group have the same state of the volume.
class StateOfVolume {
 public:
  StateOfVolume(const LdmDiskGroup& group, const Vblk& volume) : group_(group), volume_(volume) {}

  // Asks the disk first, which is cheap, and only then compares all the disks, once for each
  // object. Disks that agree with one another clear the doubt, even if one of them was away.
  bool mayBeOlderOn(const LdmDisk& disk) {
    if (!disk.past.mayBeOlderFor(volume_.as<VolumeFields>()->GUID)) return false;
    if (!isSame_) isSame_ = group_.wereUsedTogether(volume_);
    return !*isSame_;
  }

 private:
  const LdmDiskGroup& group_;
  const Vblk& volume_;
  std::optional<bool> isSame_;  // takes a look at all pieces, and each asks for it
};

/// The last store that a piece took part in. A missing one may be the newest, and so may one that can't tell.
std::uint64_t lastStoreOf(const LdmDiskGroup& group, StateOfVolume& state, const Vblk& piece) {
  const LdmDisk* disk = group.findDiskByRid(piece.as<SubdiskFields>()->DiskRID);
  // Tested before the disk is looked at, so a piece that waits for data doesn't count as the
  // newest even when its disk is missing.
  if (group.records.waitsForData(piece) || group.isToBeFilled(piece)) return 0;
  if (!disk || disk->diskType != LdmDiskType::Stalled) return group.dbTimestamp;
  if (state.mayBeOlderOn(*disk)) return disk->past.mayBeNewest ? group.dbTimestamp : 0;
  // With the group at 12, a stalled disk that last took part at 9 gives 9, but 0 for a piece it
  // has lost. Disks that aren't stalled have given 12 above.
  return disk->past.lostPieces.contains(piece.rid) ? 0 : disk->lastStore;
}

}  // namespace

/// Of a mirror. A damaged database may lack their records.
static bool hasOtherHalves(const LdmDiskGroup& group, const Vblk& volume) {
  return hasMirrors(group.volumeTypeOf(volume)) ||
         (!group.isWhollyUnderstood && volume.as<VolumeFields>()->NumChild > 1);
}

// Collects the sub-disks that may be read as the volume's present data. A piece must lie on a
// usable disk, fit into its public region and, where another copy or parity exists, be no older
// than the last write. Pieces on doubted disks are set aside and used only if the others don't
// suffice.
std::set<std::uint64_t> LdmDiskGroup::currentPieces(const Vblk& volume) const {
  const bool mayHaveOld = hasOtherHalves(*this, volume) || hasParity(volumeTypeOf(volume));
  StateOfVolume state(*this, volume);
  const auto lastStore = [&](const Vblk& piece) { return lastStoreOf(*this, state, piece); };
  const std::uint64_t lastWrite = mayHaveOld ? lastWriteOf(records, volume, lastStore) : 0;
  std::set<std::uint64_t> current, doubted;
  for (const Vblk* plex : records.childrenOf(volume)) {
    for (const Vblk* piece : records.childrenOf(*plex)) {
      const auto& subdisk = *piece->as<SubdiskFields>();
      const LdmDisk* disk = findDiskByRid(subdisk.DiskRID);
      if (!disk || !disk->isUsable() || disk->past.lostPieces.contains(piece->rid)) continue;
      // Start is tested first, so the subtraction can't wrap. In a region of 1000 sectors, a piece
      // at 900 with 200 sectors is skipped, since only 100 are left.
      if (subdisk.Start >= disk->pubLen() || subdisk.Size > disk->pubLen() - subdisk.Start) continue;
      // If the last write was at 12, a stalled disk at 9 missed it, and one at 12 didn't. A volume
      // that was already judged for this disk isn't held against it again.
      const bool wasAway = disk->diskType == LdmDiskType::Stalled &&
                           !disk->past.judgedVolumes.contains(volume.as<VolumeFields>()->GUID) &&
                           (disk->lastStore < lastWrite || state.mayBeOlderOn(*disk));
      const bool isOld = records.waitsForData(*piece) || wasAway;
      // A volume without mirrors or parity has no other source, so its pieces count even when they
      // are old.
      if (!mayHaveOld || !isOld) (disk->isDoubted() ? doubted : current).insert(piece->rid);
    }
  }
  // A RAID that may have taken a disk may have written over it, too, and of a disk and its copy, only one was written.
  // Where the others do without it, it isn't read.
  const auto isEnough = [&](const Vblk* plex) {
    const auto isCurrent = [&](const Vblk* piece) { return current.contains(piece->rid) && !isToBeFilled(*piece); };
    std::uint64_t lost = columnCountOf(*plex->as<PlexFields>());  // a damaged database may lack the pieces of one
    // Starts from all columns and takes off each whose pieces are all current. A RAID with 2 of 3
    // current columns has lost 1 and is enough; a striped half with 1 of 2 isn't.
    for (const auto& [number, pieces] : columnsOf(records, *plex)) lost -= std::ranges::all_of(pieces, isCurrent);
    return lost <= (hasParity(volumeTypeOf(volume)) ? 1 : 0);
  };
  // Doubted pieces join if there is nothing to replace them, or if no plex can do without them.
  if (!mayHaveOld || std::ranges::none_of(records.childrenOf(volume), isEnough)) current.merge(doubted);
  return current;
}

std::set<std::uint64_t> LdmDiskGroup::lostColumns(const Vblk& plex) const {
  // Two columns rather than one, because a single lost column of a RAID would pass for one that
  // parity can replace.
  if (!isSound(records, plex)) return {0, 1};
  const auto& fields = *plex.as<PlexFields>();
  const Vblk* volume = records.parentOf(plex);
  const std::uint64_t dataColumns = columnCountOf(fields) - (fields.Layout == PlexFields::raid);
  // The least that each column must hold: 1000 sectors on 3 RAID columns, 2 of them for data, need
  // 500. A plex without a volume has no current pieces, so its columns all stay lost.
  const std::uint64_t needed = volume ? volume->as<VolumeFields>()->VolSize / dataColumns : 0;

  std::set<std::uint64_t> lost;
  // Every column counts as lost until its pieces prove otherwise, which also catches those without
  // pieces.
  for (std::uint64_t column = 0; column < columnCountOf(fields); ++column) lost.insert(column);
  const std::set<std::uint64_t> current = volume ? currentPieces(*volume) : std::set<std::uint64_t>();
  for (const auto& [number, subdisks] : columnsOf(records, plex)) {
    const auto isCurrent = [&](const Vblk* subdisk) { return current.contains(subdisk->rid); };
    // An empty length compares as less than any number, so a column with a gap would stay lost
    // too.
    if (lengthOf(subdisks) >= needed && std::ranges::all_of(subdisks, isCurrent)) lost.erase(number);
  }
  for (const NewRoom& room : newRoom) {
    // Here any new room counts, also when the column merely grew. A note for all columns becomes
    // column 0: for a mirror's half one lost column is enough to be incomplete, and a RAID without
    // parity is down to no redundancy. If its column 2 is missing as well, two are lost, and the
    // volume fails.
    if (room.plexRid == plex.rid) lost.insert(room.column == NewRoom::allColumns ? 0 : room.column);
  }
  return lost;
}

/// Whether all these disks have finished the same last store. Else those that missed the last one of another, or were
/// cut off in it, would take an older copy of that for good, though they were written together since.
static bool hadSameStore(const std::set<const LdmDisk*>& disks) {
  const auto stampOf = [](const LdmDisk* disk) { return disk->heads.vmdb.timestamp.value(); };
  return std::ranges::all_of(disks, [&](const LdmDisk* disk) { return stampOf(disk) == stampOf(*disks.begin()); });
}

/// Whether disks that the last store hasn't reached would count other pieces than these.
static bool hasFormerLayout(const LdmDiskGroup& group, const Vblk& volume) {
  return std::ranges::any_of(group.disks, [&](const LdmDisk& disk) {
    // A former layout matters only on a disk that still holds a piece of this volume.
    return disk.formerLayouts.contains(volume.as<VolumeFields>()->GUID) &&
           group.plexNumberOnDisk(volume, disk.diskRid) != 0;
  });
}

// Goes from the worst to the best: an unsound layout or a piece without a disk entry is Unknown,
// no whole plex is Failed, and Healthy needs every plex whole and no doubt about the disks. What
// lies between is FailedRedundancy, which even a simple volume gets if its disks may be mixed.
LdmVolumeState LdmDiskGroup::GetVolumeState(const Vblk& volume) const {
  if (!isLayoutSound(volume)) return LdmVolumeState::Unknown;
  std::size_t whole = 0;
  const std::vector<const Vblk*> plexes = records.childrenOf(volume);
  for (const Vblk* plex : plexes) {
    for (const Vblk* subdisk : records.childrenOf(*plex)) {
      // An entry for a disk that isn't usable passes here; its pieces then show up as lost
      // columns.
      if (findDiskByRid(subdisk->as<SubdiskFields>()->DiskRID)) continue;
      ldmTrace("GetVolumeState: Disk not found");
      return LdmVolumeState::Unknown;
    }
    const std::size_t lost = lostColumns(*plex).size();
    // Parity makes up for one column, so the RAID can still be read. With two lost it isn't whole
    // and ends as Failed below.
    if (lost == 1 && hasParity(volumeTypeOf(volume))) return LdmVolumeState::FailedRedundancy;
    // A half can have all its pieces in place and still lack data, so both are asked.
    if (lost == 0 && !records.lacksData(*plex)) ++whole;
  }
  if (whole == 0 || !disksOfFormerMirror(*this, volume).empty()) return LdmVolumeState::Failed;
  const bool isWritable = whole == plexes.size() && !mayBeMixed(volume) && !hasFormerLayout(*this, volume) &&
                          !hasRivalHalf(*this, volume) && (!isRedundant(volume) || hadSameStore(disksOf(volume))) &&
                          std::ranges::none_of(disksOf(volume), &LdmDisk::mayBeInRaid);
  return isWritable ? LdmVolumeState::Healthy : LdmVolumeState::FailedRedundancy;
}

bool LdmDiskGroup::isRedundant(const Vblk& volume) const {
  const LdmVolType type = volumeTypeOf(volume);
  return hasMirrors(type) || hasParity(type);
}

bool LdmDiskGroup::hasSource(const Vblk& volume) const {
  const LdmVolumeState state = GetVolumeState(volume);
  // Both states mean that at least the data can be read from somewhere, so either will do as a
  // source.
  return state == LdmVolumeState::Healthy || state == LdmVolumeState::FailedRedundancy;
}

std::vector<LdmExtentEntry> LdmDiskGroup::GetVolumeLayout(const Vblk& volume) const {
  std::vector<LdmExtentEntry> layout;
  const LdmVolType type = volumeTypeOf(volume);
  const bool hasOthers = hasOtherHalves(*this, volume);  // to wait for
  const std::set<std::uint64_t> current = currentPieces(volume);
  for (const Vblk* plex : records.childrenOf(volume)) {
    const bool waits = hasOthers && plex->as<PlexFields>()->PlxFlags & PlexFields::waitsForCopy;
    const std::uint32_t number = plexNumber(*plex);
    for (const auto& [column, subdisks] : columnsOf(records, *plex)) {
      for (const Vblk* record : subdisks) {
        const auto& subdisk = *record->as<SubdiskFields>();
        const LdmDisk* disk = findDiskByRid(subdisk.DiskRID);
        if (!disk) {
          ldmTrace("GetVolumeLayout: Can't get disk access object for rid = %u",
                   static_cast<unsigned>(subdisk.DiskRID));
        }
        const bool isThere = disk && disk->isUsable() && !disk->past.lostPieces.contains(record->rid);
        const bool isAsNew = isThere && (hasOthers || hasParity(type)) && current.contains(record->rid);
        LdmExtentEntry extent;
        extent.diskId = disk ? disk->id : 0;
        // Without a usable disk the start stays relative to the public region.
        extent.start = isThere ? disk->pubStart() + subdisk.Start : subdisk.Start;
        extent.size = subdisk.Size;
        extent.volumeOffset = subdisk.VolOff;
        extent.plex = number;
        extent.column = static_cast<std::uint32_t>(column);
        extent.status = waits || (subdisk.Flags & SubdiskFields::waitsForRebuild);
        const LdmDiskType ofDisk = !isThere            ? LdmDiskType::Missing
                                   : disk->isDoubted() ? LdmDiskType::Stalled
                                                       : disk->diskType;
        // A current piece of a redundant volume is reported as Dynamic even if its disk is stalled
        // or doubted. In a volume without redundancy the disk's own state shows through.
        const LdmDiskType state = isAsNew ? LdmDiskType::Dynamic : ofDisk;
        extent.state = static_cast<std::uint32_t>(state);
        layout.push_back(extent);
      }
    }
  }
  // Plexes come in the order of the records, which needn't be that of their numbers.
  std::ranges::stable_sort(layout, {}, [](const LdmExtentEntry& extent) {
    return std::tuple(extent.plex, extent.column, extent.volumeOffset);
  });
  return layout;
}

std::uint32_t LdmDiskGroup::plexNumber(const Vblk& plex) const {
  const Vblk* volume = records.parentOf(plex);
  if (!volume) return 0;
  const auto writtenNumber = [](const std::string& name) {
    std::uint32_t number = 0;
    // Reads all digits after the first hyphen: "Volume1-02" gives 2, but "My-Vol3-01" gives 301.
    // Without a hyphen the loop doesn't run and the number is 0. The bound keeps the result at
    // nine digits, which fit into 32 bits.
    for (std::size_t i = name.find('-'); i < name.size() && number < 100'000'000; ++i) {
      if (name[i] >= '0' && name[i] <= '9') number = number * 10 + static_cast<std::uint32_t>(name[i] - '0');
    }
    return number;
  };
  const std::vector<const Vblk*> plexes = records.childrenOf(*volume);
  std::set<std::uint32_t> taken;
  std::vector<std::uint64_t> unnumbered;
  for (const Vblk* other : plexes) {
    const std::uint32_t number = writtenNumber(other->name);
    // The first plex with a number keeps it. Later ones with the same number, and those without
    // any, wait for what is left.
    if (number == 0 || !taken.insert(number).second) {
      unnumbered.push_back(other->rid);
    } else if (other->rid == plex.rid) {
      return number;
    }
  }
  std::uint32_t next = 1;
  // The rest get the lowest free numbers in the order of the records. Of the names "V-02", "V-02"
  // and "V", the first is 2, the second 1 and the third 3. So the plexes of a volume have
  // different numbers, and 0 is left to mean none.
  for (const std::uint64_t rid : unnumbered) {
    while (taken.contains(next)) ++next;
    if (rid == plex.rid) break;
    ++next;
  }
  return next;
}

const Vblk* LdmDiskGroup::findPlexByNumber(const Vblk& volume, std::uint32_t number) const {
  for (const Vblk* plex : records.childrenOf(volume)) {
    if (plexNumber(*plex) == number) return plex;
  }
  return nullptr;
}

std::uint32_t LdmDiskGroup::plexNumberOnDisk(const Vblk& volume, std::uint64_t diskRid) const {
  for (const Vblk* plex : records.childrenOf(volume)) {
    for (const Vblk* subdisk : records.childrenOf(*plex)) {
      // If several plexes have pieces on the disk, the first one answers.
      if (subdisk->as<SubdiskFields>()->DiskRID == diskRid) return plexNumber(*plex);
    }
  }
  return 0;
}

const Vblk* LdmDiskGroup::findVolumeByLuid(std::uint32_t luid) const {
  const auto found = std::ranges::find_if(
      records, [&](const Vblk& record) { return record.kind() == VblkKind::Volume && record.luid == luid; });
  return found == records.end() ? nullptr : &*found;
}

const LdmDisk* LdmDiskGroup::findDiskByRid(std::uint64_t diskRid) const {
  const auto found = std::ranges::find(disks, diskRid, &LdmDisk::diskRid);
  // RID 0 finds nothing, even if a disk's own diskRid is 0.
  return found == disks.end() || diskRid == 0 ? nullptr : &*found;
}

LdmDisk* LdmDiskGroup::findDiskByRid(std::uint64_t diskRid) {
  // Casting const away is allowed because this overload is only called on a group that isn't
  // const.
  return const_cast<LdmDisk*>(std::as_const(*this).findDiskByRid(diskRid));
}

const LdmDisk* LdmDiskGroup::findDiskById(std::uint32_t id) const {
  const auto found = std::ranges::find(disks, id, &LdmDisk::id);
  return found == disks.end() ? nullptr : &*found;
}

Common::Error LdmDiskGroup::chooseNewPrimaryDisk() {
  const auto isOther = [&](const LdmDisk& disk) {
    return disk.id != primaryDisk && disk.diskType == LdmDiskType::Dynamic;
  };
  const auto found = std::ranges::find_if(disks, isOther);
  // The old choice is overwritten even when no other Dynamic disk is found; primaryDisk is then 0,
  // and the caller gets the error.
  primaryDisk = found == disks.end() ? 0 : found->id;
  return primaryDisk != 0 ? Common::Error() : coreError(ErrorCode::noDisk);
}

bool LdmDiskGroup::groupHasGptDisk() const { return std::ranges::any_of(disks, &LdmDisk::isGpt); }

RecordGuid LdmDiskGroup::groupGuidBinary() const { return guidOfText(dgGuid); }

Extents LdmDiskGroup::GetLdmFreeSpaces(const LdmDisk& disk) const {
  ldmTrace("LdmDisk::GetLdmFreeSpaces() checkpoint 1");
  Extents free = disk.partitionalArea;
  ldmTrace("LdmDisk::GetLdmFreeSpaces() checkpoint 2");
  for (const Vblk& record : records) {
    const auto* subdisk = record.as<SubdiskFields>();
    // A disk with RID 0 has no pieces to cut out. One that starts beyond the public region can't
    // take space from it.
    if (!subdisk || disk.diskRid == 0 || subdisk->DiskRID != disk.diskRid || subdisk->Start >= disk.pubLen()) continue;
    // Records count from the public region, free space from the start of the disk.
    const std::uint64_t start = disk.pubStart() + subdisk->Start;
    ldmTrace("CutRegion: %08x size=%08x", static_cast<unsigned>(start), static_cast<unsigned>(subdisk->Size));
    CutRegion(free, start, subdisk->Size);
  }
  return free;
}

namespace {

template <class MakeName>
std::string firstFreeName(const Records& records, MakeName&& makeName) {
  // The views point into the records' own names, so the records must stay unchanged while the
  // search runs.
  std::unordered_set<std::string_view> taken;  // a forged disk may bring thousands of numbers that are taken
  for (const Vblk& record : records) taken.insert(record.name);
  for (std::size_t number = 1;; ++number) {
    std::string name = makeName(number);
    if (!taken.contains(name)) return name;
  }
}

}  // namespace

std::string LdmDiskGroup::makeVolumeName(LdmVolType type) const {
  const bool isStriped = type == LdmVolType::Striped || type == LdmVolType::MirroredStripes;
  const std::string base = hasParity(type) ? "Raid" : isStriped ? "Stripe" : "Volume";
  // The lowest free number is taken: with Volume1 and Volume3 in use, the next is Volume2. Names
  // of all kinds of records count as taken, not just those of volumes.
  return firstFreeName(records, [&](std::size_t number) { return base + std::to_string(number); });
}

std::string LdmDiskGroup::makePlexName(const Vblk& volume) const { return makeChildName(volume.name); }
std::string LdmDiskGroup::makeSubdiskName(const Vblk& disk) const { return makeChildName(disk.name); }

std::string LdmDiskGroup::makeChildName(std::string_view name) const {
  return firstFreeName(records, [&](std::size_t number) {
    // For "Disk1" the third child is "Disk1-03" and the twelfth "Disk1-12". A long name is cut,
    // never the ending, since the number is what makes the result unique.
    const std::string ending = (number < 10 ? "-0" : "-") + std::to_string(number);
    return std::string(name.substr(0, longestName - ending.size())) + ending;
  });
}

std::string LdmDiskGroup::makeDiskName() const {
  return firstFreeName(records, [](std::size_t number) { return "Disk" + std::to_string(number); });
}

std::uint32_t LdmDiskGroup::missingDiskId() const {
  std::uint32_t id = LdmDisk::firstMissingId + (groupNumber << 16);
  // A hostile database names thousands, so none is looked for by trying.
  for (const LdmDisk& disk : disks) id = std::max(id, disk.id + 1);
  return id;
}

std::uint64_t LdmDiskGroup::makeVolumeNumber() const {
  std::set<std::uint64_t> taken;
  for (const Vblk& record : records) {
    if (const auto* volume = record.as<VolumeFields>()) taken.insert(volume->VolNum);
  }
  // Takes the smallest free number from 5 to 255, and answers 0 when all of them are taken.
  for (std::uint64_t number = 5; number <= 255; ++number) {
    if (!taken.contains(number)) return number;
  }
  return 0;
}

}  // namespace Fdisk::Ldm
