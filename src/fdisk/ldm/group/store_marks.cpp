#include "fdisk/ldm/group/store_marks.h"

#include <algorithm>

#include "fdisk/ldm/group/compare_records.h"
#include "fdisk/ldm/group/old_pieces.h"

namespace Fdisk::Ldm {

namespace {

/// Whether a store of ours has left the volume without enough disks since its record was changed.
bool wasLeftAlone(const Records& records, const Vblk& volume) {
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
void keepTraceOfApartDisks(LdmDiskGroup& group) {
  for (Vblk& volume : group.records) {
    if (volume.kind() != VblkKind::Volume || !group.isRedundant(volume) || group.hasSource(volume)) continue;
    std::uint64_t oldest = group.nextLogCommitId;
    bool isDoubted = false;
    for (const Vblk* piece : group.records.piecesOf(volume)) {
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

/// On disks that stay out, though the user has said that the pieces are good.
std::vector<std::uint64_t> trustedPieces(const LdmDiskGroup& group) {
  std::vector<std::uint64_t> rids;
  for (const Vblk& record : group.records) {
    const auto* piece = record.as<SubdiskFields>();
    const LdmDisk* disk = piece ? group.findDiskByRid(piece->DiskRID) : nullptr;
    if (!disk || disk->diskType == LdmDiskType::Dynamic) continue;
    const Vblk* plex = group.records.parentOf(record);
    const Vblk* volume = plex ? group.records.parentOf(*plex) : nullptr;
    const bool isNew = volume && disk->past.trustedVolumes.contains(volume->as<VolumeFields>()->GUID);
    if (isNew || isTrusted(group.records, *piece)) rids.push_back(record.rid);
  }
  return rids;
}

/// Numbers grow with the stamps. So two stores apart from each other don't get the same one, and the later one gets the
/// higher, however many there were on either side.
std::uint64_t stepsSinceLastStore(const LdmDiskGroup& group, std::uint64_t stamp) {
  constexpr std::uint64_t stampsPerStep = 100;
  // With more, the other disks would take the number for damage (skipCommitIds in computer).
  constexpr std::uint64_t fortyYears = std::uint64_t{40} * 366 * 24 * 60 * 60 * 100'000;
  constexpr std::uint64_t fewest = 8;  // no other system counts on by so many (wasOnlyAway in use_apart)
  return group.dbTimestamp == 0 ? 0 : fewest + (stamp - group.dbTimestamp) / stampsPerStep % fortyYears;
}

}  // namespace

bool isTrusted(const Records& records, const SubdiskFields& piece) {
  std::uint64_t lastStore = 0;
  for (const Vblk& record : records) {
    if (const auto* disk = record.as<DiskFields>()) lastStore = std::max(lastStore, disk->LogId);
  }
  return lastStore != 0 && piece.LogComId == lastStore;
}

void noteMembers(LdmDiskGroup& group, std::uint64_t stamp) {
  keepTraceOfApartDisks(group);
  LdmDiskGroup reached = group;
  for (LdmDisk& disk : reached.disks) {
    if (disk.diskType == LdmDiskType::Stalled) disk.diskType = LdmDiskType::Missing;
  }
  for (const Vblk& volume : reached.records) {
    if (volume.kind() != VblkKind::Volume || !group.isRedundant(volume) || !group.hasSource(volume)) continue;
    // Nobody writes what takes disks that this store doesn't reach, so what is missing isn't old yet.
    if (!reached.hasSource(volume)) continue;
    for (const Vblk* piece : reached.records.piecesOf(volume)) {
      const LdmDisk* disk = group.findDiskByRid(piece->as<SubdiskFields>()->DiskRID);
      if (!disk || disk->diskType == LdmDiskType::Dynamic || group.records.waitsForData(*piece)) continue;
      markAsOld(group, volume, *piece);
    }
  }
  group.nextLogCommitId += 2 * stepsSinceLastStore(group, stamp);
  const std::vector<std::uint64_t> trusted = trustedPieces(group);
  const std::uint64_t id = group.takeCommitId();
  for (const std::uint64_t rid : trusted) group.records.fieldsOf<SubdiskFields>(rid)->LogComId = id;
  for (const LdmDisk& disk : group.disks) {
    auto* record = group.records.fieldsOf<DiskFields>(disk.diskRid);
    if (record && disk.diskType == LdmDiskType::Dynamic) record->LogId = id;
    // What tells that a disk was used apart may be gone after this store. Where it has volumes of its own, the group
    // forgets that it has heard of the disk's last store, which tells as much. Where the disk's own record is damaged,
    // that can't be compared, and each store would take another one off.
    const bool staysOut = disk.diskType == LdmDiskType::Stalled && disk.dbState == LdmDbState::Valid;
    const auto isSharer = [&](const LdmDisk& other) {
      return other.diskType == LdmDiskType::Dynamic && disk.past.olderSharers.contains(other.diskRid);
    };
    const bool hasOwn = staysOut && disk.notedStore != 0 && !disk.past.isOfOtherTime && disk.past.hasOwnData() &&
                        (disk.past.mayBeNewest || std::ranges::any_of(group.disks, isSharer));
    if (record && hasOwn && record->LogId != 0) --record->LogId;
    const bool isDoubted = staysOut && disk.past.isOnlyDoubted && numberOfDoubt(disk.heads) <= id;  // else it is damage
    if (record && isDoubted && record->LogId != 0) record->LogId = numberOfDoubt(disk.heads);
  }
}

}  // namespace Fdisk::Ldm
