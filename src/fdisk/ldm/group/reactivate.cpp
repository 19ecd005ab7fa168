// Bringing disks back that missed changes, and the volumes on them.
#include "fdisk/ldm/group/edit.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

bool isActive(const VolumeFields& volume) {
  return std::string_view(reinterpret_cast<const char*>(volume.VolState.data()), volume.VolState.size())
      .starts_with(std::string_view("ACTIVE\0", 7));
}

/// Windows notes in a disk's record that it was detached, and whether it may be used all the same.
std::set<std::uint64_t> detachedColumnsOf(const LdmDiskGroup& group, std::uint64_t plexRid) {
  const bool isParity = group.records.fieldsOf<PlexFields>(plexRid)->Layout == PlexFields::raid;
  std::set<std::uint64_t> columns;
  for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
    const auto& subdisk = *group.records.fieldsOf<SubdiskFields>(rid);
    const auto* disk = group.records.fieldsOf<DiskFields>(subdisk.DiskRID);
    if (!disk || !(disk->Flags & DiskFields::wasDetached)) continue;
    const std::uint32_t marks = isParity ? disk->Flags & DiskFields::isUsableAgain : disk->Flags;
    if (marks != DiskFields::isUsableAgain) columns.insert(subdisk.PlexIdx);
  }
  return columns;
}

/// One plex that holds all data, or all but one column of a RAID-5 plex.
bool hasSource(const LdmDiskGroup& group, std::uint64_t volumeRid) {
  const std::size_t spare = hasParity(typeOf(group, volumeRid)) ? 1 : 0;
  return std::ranges::any_of(plexesOf(group, volumeRid), [&](std::uint64_t plexRid) {
    std::set<std::uint64_t> unusable = group.lostColumns(*group.records.findRecordByRid(plexRid));
    unusable.merge(detachedColumnsOf(group, plexRid));
    return unusable.size() <= spare;
  });
}

/// What the change clears has to be copied anew, each as far as it waits for that.
void makeVolumeActive(LdmDiskGroup& group, std::uint64_t volumeRid) {
  for (const std::uint64_t plexRid : plexesOf(group, volumeRid)) {
    std::set<std::uint64_t> columns;
    for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
      auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
      if (!(subdisk->Flags & SubdiskFields::waitsForRebuild)) continue;
      subdisk->Flags &= ~SubdiskFields::waitsForRebuild;
      columns.insert(subdisk->PlexIdx);
      stampRecord(group, rid);
    }
    for (const std::uint64_t column : columns) {
      group.newRoom.push_back({volumeRid, plexRid, static_cast<std::uint32_t>(column)});
    }
    auto* plex = group.records.fieldsOf<PlexFields>(plexRid);
    if (plex->PlxFlags & PlexFields::waitsForCopy) group.newRoom.push_back({volumeRid, plexRid});
    const std::uint32_t marks = PlexFields::waitsForCopy | PlexFields::waitsForCheck;
    if (!(plex->PlxFlags & marks) && plex->PlxState == "ACTIVE") continue;
    plex->PlxFlags &= ~marks;
    plex->PlxState = "ACTIVE";
    stampRecord(group, plexRid);
  }
  auto* volume = group.records.fieldsOf<VolumeFields>(volumeRid);
  if (isActive(*volume)) return;
  volume->VolState = {'A', 'C', 'T', 'I', 'V', 'E'};
  stampRecord(group, volumeRid);
}

std::set<std::uint64_t> disksInStep(const LdmDiskGroup& group, const Vblk& volume) {
  std::set<std::uint64_t> diskRids;
  for (const Vblk* plex : group.records.childrenOf(volume)) {
    for (const Vblk* record : group.records.childrenOf(*plex)) {
      const auto& subdisk = *record->as<SubdiskFields>();
      if (group.isInStep(volume, *plex->as<PlexFields>(), subdisk)) diskRids.insert(subdisk.DiskRID);
    }
  }
  return diskRids;
}

}  // namespace

void reactivateStalledDisk(LdmDiskGroup& group, LdmDisk& disk) {
  if (disk.diskRid == 0 || disk.diskType != LdmDiskType::Stalled) return;
  std::set<std::uint64_t> partners;
  for (Vblk& record : group.records) {
    auto* subdisk = record.as<SubdiskFields>();
    if (!subdisk || subdisk->DiskRID != disk.diskRid) continue;
    auto* plex = group.records.fieldsOf<PlexFields>(subdisk->PlexRID);
    const Vblk* volume = plex ? group.records.findRecordByRid(plex->Parent) : nullptr;
    const LdmVolType type = volume ? group.volumeTypeOf(*volume) : LdmVolType::Invalid;
    if ((hasParity(type) || hasMirrors(type)) && group.isInStep(*volume, *plex, *subdisk)) {
      partners.merge(disksInStep(group, *volume));
      continue;
    }
    if (hasParity(type)) subdisk->Flags |= SubdiskFields::waitsForRebuild;
    if (hasMirrors(type)) plex->PlxFlags |= PlexFields::waitsForCopy;
  }
  disk.diskType = LdmDiskType::Dynamic;
  for (const std::uint64_t rid : partners) {
    LdmDisk* partner = group.findDiskByRid(rid);
    if (partner && !partner->mayHoldMore) reactivateStalledDisk(group, *partner);
  }
}

/// Whether the disk has a half or a column that is old only if a missing disk has a newer one. Marked as old, it would
/// lose against that disk's when this is back, though it may be the newer one.
static bool mayHoldNewest(const LdmDiskGroup& group, const LdmDisk& disk) {
  return std::ranges::any_of(group.volumes(), [&](const LdmVolume& volume) {
    const Vblk& record = *group.records.findRecordByRid(volume.rid);
    const bool isRedundant = hasMirrors(volume.volType) || hasParity(volume.volType);
    if (!isRedundant || !disksInStep(group, record).empty()) return false;
    return std::ranges::any_of(group.records.childrenOf(record), [&](const Vblk* plex) {
      const auto isOnDisk = [&](const Vblk* subdisk) { return subdisk->as<SubdiskFields>()->DiskRID == disk.diskRid; };
      return std::ranges::any_of(group.records.childrenOf(*plex), isOnDisk);
    });
  });
}

Common::Error reactivateUnasked(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids) {
  for (const std::uint64_t rid : diskRids) {
    LdmDisk* disk = group.findDiskByRid(rid);
    if (!disk || disk->diskType != LdmDiskType::Stalled) continue;
    if (disk->mayHoldMore) return ldmError(ErrorCode::ldmDiskStalled, "The disk may hold volumes of its own");
    if (mayHoldNewest(group, *disk)) {
      return ldmError(ErrorCode::ldmDiskStalled,
                      "The disk may hold what is newest of a volume whose others are missing");
    }
    reactivateStalledDisk(group, *disk);
  }
  return {};
}

Common::Error reactivateFilledDisks(const LdmDiskGroup& old, LdmDiskGroup& changed) {
  std::set<std::uint64_t> filled;
  for (const Vblk& record : changed.records) {
    const auto* subdisk = record.as<SubdiskFields>();
    const auto* before = subdisk ? old.records.fieldsOf<SubdiskFields>(record.rid) : nullptr;
    if (subdisk && (!before || before->Size < subdisk->Size)) filled.insert(subdisk->DiskRID);
  }
  return reactivateUnasked(changed, filled);
}

void reactivateStalledDisksOfVolume(LdmDiskGroup& group, std::uint64_t volumeRid) {
  for (const std::uint64_t plexRid : plexesOf(group, volumeRid)) {
    for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
      LdmDisk* disk = group.findDiskByRid(group.records.fieldsOf<SubdiskFields>(rid)->DiskRID);
      if (disk) reactivateStalledDisk(group, *disk);
    }
  }
}

Common::Error reactivateStalledDisksOfRequest(LdmDiskGroup& group, const SpaceRequests& requests) {
  if (requests.empty()) return ldmError(ErrorCode::ldmBadParameter);
  for (const SpaceRequest& request : requests) {
    LdmDisk* disk = group.findDiskByRid(request.diskRid);
    if (!disk) return ldmError(ErrorCode::ldmNoSuchDisk);
    reactivateStalledDisk(group, *disk);
  }
  return {};
}

Common::Error ReactivateVolume(LdmDiskGroup& group, std::uint64_t volumeRid) {
  ldmTrace("ReactivateVolume: LDM");
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) -> Common::Error {
    if (!changed.isLayoutSound(*changed.records.findRecordByRid(volumeRid))) {
      return ldmError(ErrorCode::ldmWrongVolumeType);
    }
    for (const std::uint64_t plexRid : plexesOf(changed, volumeRid)) {
      for (const std::uint64_t rid : subdisksOf(changed, plexRid)) {
        const LdmDisk* disk = changed.findDiskByRid(changed.records.fieldsOf<SubdiskFields>(rid)->DiskRID);
        if (disk && disk->isUsable()) continue;
        ldmTrace("ReactivateVolume: Disk not found - can't reactivate");
        const TextId reason = disk ? Text::ldmDisksNotUsable : Text::ldmDiskNotFound;
        return Common::ErrorRecord::createWide(ErrorCode::ldmDiskMissing, catalogueTexts[reason]);
      }
    }
    const LdmVolType type = typeOf(changed, volumeRid);
    const bool isRedundant = hasMirrors(type) || hasParity(type);
    const auto isRisky = [&](const LdmDisk& disk) {
      return disk.diskType == LdmDiskType::Stalled && mayHoldNewest(changed, disk) &&
             changed.plexNumberOnDisk(*changed.records.findRecordByRid(volumeRid), disk.diskRid) != 0;
    };
    if (!isRedundant && std::ranges::any_of(changed.disks, isRisky)) {
      return ldmError(ErrorCode::ldmDiskMissing, "ReactivateVolume: The disk may hold the newest half of a mirror");
    }
    reactivateStalledDisksOfVolume(changed, volumeRid);
    if (!isRedundant) return {};
    if (!hasSource(changed, volumeRid)) return ldmError(ErrorCode::ldmVolumeFailed);
    makeVolumeActive(changed, volumeRid);
    return {};
  });
}

}  // namespace Fdisk::Ldm
