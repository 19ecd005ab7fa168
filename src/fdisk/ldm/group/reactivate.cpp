// Bringing disks back that missed changes, and the volumes on them.
#include "fdisk/ldm/group/edit.h"
#include "fdisk/ldm/group/old_pieces.h"
#include "fdisk/ldm/group/own_volumes.h"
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

/// What the change clears has to be copied anew, each as far as it waits for that, or a disk that stays out calls it
/// old.
void makeVolumeActive(LdmDiskGroup& group, std::uint64_t volumeRid) {
  for (const std::uint64_t plexRid : plexesOf(group, volumeRid)) {
    auto* plex = group.records.fieldsOf<PlexFields>(plexRid);
    std::set<std::uint64_t> columns;
    for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
      auto* subdisk = group.records.fieldsOf<SubdiskFields>(rid);
      if (!(subdisk->Flags & SubdiskFields::waitsForRebuild)) continue;
      subdisk->Flags &= ~SubdiskFields::waitsForRebuild;
      columns.insert(subdisk->PlexIdx);
      stampRecord(group, rid);
    }
    const bool waitsForCopy = plex->PlxFlags & PlexFields::waitsForCopy;
    if (waitsForCopy && plex->Layout != PlexFields::raid) columns.clear();  // they come with the rest
    for (const std::uint64_t column : columns) {
      group.newRoom.push_back({volumeRid, plexRid, static_cast<std::uint32_t>(column)});
    }
    if (waitsForCopy) group.newRoom.push_back({volumeRid, plexRid});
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

}  // namespace

Common::Error reactivateStalledDisksOfVolume(LdmDiskGroup& group, std::uint64_t volumeRid, const char* complaint) {
  std::set<std::uint64_t> disks;  // a volume that has grown on its disk gets other pieces
  for (const std::uint64_t plexRid : plexesOf(group, volumeRid)) {
    for (const std::uint64_t rid : subdisksOf(group, plexRid)) {
      disks.insert(group.records.fieldsOf<SubdiskFields>(rid)->DiskRID);
    }
  }
  for (const std::uint64_t disk : disks) {
    Common::Error error = reactivateStalledDisk(group, disk);
    if (error.ok()) continue;
    ldmTrace("%s", complaint);
    return error;
  }
  return {};
}

Common::Error reactivateStalledDisksOfRequest(LdmDiskGroup& group, const SpaceRequests& requests,
                                              const char* complaint) {
  Common::Error error = requests.empty() ? ldmError(ErrorCode::ldmBadParameter) : Common::Error();
  for (const SpaceRequest& request : requests) {
    if (error.ok() && !group.findDiskByRid(request.diskRid)) error = ldmError(ErrorCode::ldmNoSuchDisk);
    if (error.ok()) error = reactivateStalledDisk(group, request.diskRid);
  }
  if (error.failed()) ldmTrace("%s", complaint);
  return error;
}

/// What may be put together of old and new pieces is taken as it is. False where nothing speaks against the disks.
static bool trustDisksOf(LdmDiskGroup& group, std::uint64_t volumeRid) {
  const Vblk& volume = *group.records.findRecordByRid(volumeRid);
  bool isDoubted = false;
  for (LdmDisk& disk : group.disks) {
    const bool isDoubtedHere = group.isRedundant(volume) ? disk.past.isOnlyDoubted : disk.past.isOfOtherTime;
    if (!isDoubtedHere || group.plexNumberOnDisk(volume, disk.diskRid) == 0) continue;
    disk.past.trustedVolumes.insert(volume.as<VolumeFields>()->GUID);
    isDoubted = true;
  }
  return isDoubted;
}

/// A disk that was away has missed no write of a RAID-5 volume that the others note. But another system may have
/// written it with one that is missing now, and noted nothing. The user says that it hasn't. False where that isn't
/// enough.
static bool trustColumnsWithoutMissing(LdmDiskGroup& group, std::uint64_t volumeRid) {
  const Vblk& volume = *group.records.findRecordByRid(volumeRid);
  if (!hasParity(group.volumeTypeOf(volume)) || group.hasSource(volume)) return false;
  const RecordGuid guid = volume.as<VolumeFields>()->GUID;
  LdmDiskGroup trusting = group;
  bool lacksDisk = false;
  for (LdmDisk& disk : trusting.disks) {
    lacksDisk |= !disk.isUsable() && group.plexNumberOnDisk(volume, disk.diskRid) != 0;
    if (!disk.isUsable() || disk.past.mayBeOlderFor(guid)) continue;
    disk.past.judgedVolumes.insert(guid);
    disk.past.trustedVolumes.insert(guid);
  }
  if (!lacksDisk || !trusting.hasSource(volume)) return false;
  group = std::move(trusting);
  return true;
}

/// Whether its disks would come back if the user trusted them with all that they have.
static bool waitsForOtherVolumes(LdmDiskGroup group, std::uint64_t volumeRid) {
  for (LdmDisk& disk : group.disks) {
    if (disk.past.trustedVolumes.empty()) continue;
    disk.past.isOfOtherTime = false;
    if (disk.past.isOnlyDoubted) disk.past.mayBeOlder = false;
  }
  return reactivateStalledDisksOfVolume(group, volumeRid, "ReactivateVolume: not for this volume alone").ok();
}

static Common::Error refuseForOtherVolumes() {
  return Common::ErrorRecord::createWide(ErrorCode::ldmDiskStalled, catalogueTexts[Text::ldmOthersInDoubt]);
}

namespace {

class Reactivation {
 public:
  Reactivation(LdmDiskGroup& group, std::uint64_t volumeRid)
      : group_(group), rid_(volumeRid), type_(typeOf(group, volumeRid)) {}

  Common::Error run() {
    if (!group_.isLayoutSound(volume())) return ldmError(ErrorCode::ldmWrongVolumeType);
    // Without the missing ones, too, the user may say that a doubted disk is good.
    const bool trustsColumns = trustColumnsWithoutMissing(group_, rid_);
    const bool isDoubted = trustsColumns || hasDoubtedDisk();
    if (Common::Error error = noteMissingDisks(isDoubted); error.failed()) return error;

    const bool wasReadable = !trustsColumns && isReadable();
    lacksNewest_ = isRedundant_ && !lacksDisks_ && !wasReadable;
    // What the doubted disk has would overwrite the others, which may be newer.
    if (isDoubted && lacksNewest_) return refuse(ErrorCode::ldmVolumeFailed);
    const bool isTrusted = trustDisksOf(group_, rid_) || trustsColumns;
    Common::Error error = bringDisksBack();
    // The disk may stay out for its other volumes. This one is read meanwhile.
    if (error.failed() && isTrusted && isReadable() && !(isRedundant_ && wasReadable)) return {};
    if (error.failed() && !isRedundant_) {
      const bool lacksNewerHalf = disksOfFormerMirror(group_, volume()).contains(missingDisk);
      if (!lacksNewerHalf && hasNewerHalf()) return refuseForOtherVolumes();
      const bool isKept = keepHalf(lacksNewerHalf);
      error = bringDisksBack();
      if (error.failed() && isKept) return {};
    }
    if (error.failed() && waitsForOtherVolumes(group_, rid_)) return refuseForOtherVolumes();
    if (error.failed()) return lacksNewest_ ? refuse(error.code()) : error;
    if (isRedundant_ ? !hasSource(group_, rid_) : hasFailed()) return refuse(ErrorCode::ldmVolumeFailed);
    // The stamp tells that the user keeps this half.
    if (hasRivalHalf(group_, volume())) stampRecord(group_, rid_);
    if (isRedundant_ && !lacksDisks_) makeVolumeActive(group_, rid_);
    return {};
  }

 private:
  const Vblk& volume() const { return *group_.records.findRecordByRid(rid_); }
  bool hasFailed() const { return group_.GetVolumeState(volume()) == LdmVolumeState::Failed; }
  bool isReadable() const {
    return isRedundant_ ? group_.hasSource(volume()) : group_.GetVolumeState(volume()) == LdmVolumeState::Healthy;
  }

  bool hasDoubtedDisk() const {
    return std::ranges::any_of(group_.disks, [&](const LdmDisk& disk) {
      return disk.isUsable() && disk.past.isOnlyDoubted && group_.plexNumberOnDisk(volume(), disk.diskRid) != 0;
    });
  }

  /// They are an error, unless a doubted disk may serve without them.
  Common::Error noteMissingDisks(bool isDoubted) {
    for (const std::uint64_t plexRid : plexesOf(group_, rid_)) {
      for (const std::uint64_t rid : subdisksOf(group_, plexRid)) {
        const LdmDisk* disk = group_.findDiskByRid(group_.records.fieldsOf<SubdiskFields>(rid)->DiskRID);
        if (disk && disk->isUsable()) continue;
        lacksDisks_ = true;
        if (disk && isDoubted) continue;
        ldmTrace("ReactivateVolume: Disk not found - can't reactivate");
        const TextId reason = disk ? Text::ldmDisksNotUsable : Text::ldmDiskNotFound;
        return Common::ErrorRecord::createWide(ErrorCode::ldmDiskMissing, catalogueTexts[reason]);
      }
    }
    return {};
  }

  Common::Error bringDisksBack() {
    return reactivateStalledDisksOfVolume(group_, rid_, "ReactivateVolume: a disk stays stalled");
  }

  /// Whether it is there. The old half would take its place for good.
  bool hasNewerHalf() const {
    const std::set<std::uint64_t> halves = disksOfFormerMirror(group_, volume());
    const auto hasNoRoom = [&](const LdmDisk& disk) {
      return halves.contains(disk.diskRid) && !disk.past.crowdedVolumes.empty();
    };
    return !halves.empty() && std::ranges::none_of(group_.disks, hasNoRoom);
  }

  /// A newer half of it can't come back. Where that is only missing, the stamp tells that the user keeps this one, even
  /// if its disk stays out: true if it can be read then.
  bool keepHalf(bool lacksNewerHalf) {
    if (lacksNewerHalf) stampRecord(group_, rid_);
    const bool isKept = lacksNewerHalf && !hasFailed();
    const RecordGuid guid = volume().as<VolumeFields>()->GUID;
    for (LdmDisk& disk : group_.disks) disk.formerLayouts.erase(guid);
    return isKept;
  }

  Common::Error refuse(std::uint32_t code) const {
    // Where the group itself calls several columns old, it makes no difference which disks are there.
    if (!lacksNewest_ || lackColumns(group_.records, volume())) return ldmError(code);
    const TextId reason = hasMirrors(type_) ? Text::ldmNewestHalfUnknown : Text::ldmNewestColumnsUnknown;
    return Common::ErrorRecord::createWide(code, catalogueTexts[reason]);
  }

  LdmDiskGroup& group_;
  const std::uint64_t rid_;
  const LdmVolType type_;
  const bool isRedundant_ = hasMirrors(type_) || hasParity(type_);
  bool lacksDisks_ = false, lacksNewest_ = false;
};

}  // namespace

Common::Error ReactivateVolume(LdmDiskGroup& group, std::uint64_t volumeRid) {
  ldmTrace("ReactivateVolume: LDM");
  return editVolume(group, volumeRid, [&](LdmDiskGroup& changed) { return Reactivation(changed, volumeRid).run(); });
}

}  // namespace Fdisk::Ldm
