// What the driver of dynamic disks does to volumes. Each change edits a copy of the group, and only a good one is kept.
#include <algorithm>

#include "fdisk/core/driver_factory.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/ldm_driver.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/ldm/driver/platform_flags.h"
#include "fdisk/ldm/driver/table_requests.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/group/allocation.h"
#include "fdisk/ldm/group/create_check.h"
#include "texts/ldm_errors.h"

namespace Fdisk {

using Ldm::LdmDisk;
using Ldm::LdmVolume;
using Ldm::SpaceRequests;

// What a request names.

const LdmLocation& PSLdmDriver::volumeAt(std::uint32_t portionId) const {
  // Free space has entries in this layer as well, so it is refused like an unknown id.
  const auto portion = ldmLayer_.find(portionId);
  if (portion == ldmLayer_.end() || portion->second.freeSpace) throw Ldm::Error(ErrorCode::noPortion);
  const auto* location = portion->second.locationAs<LdmLocation>();
  if (!location) throw Ldm::Error(ErrorCode::noDriver);
  return *location;
}

/// GUIDs don't tell: a disk that was away while its group moved to another computer is a group with the same ones.
PSLdmDriver::Group& PSLdmDriver::groupOf(std::uint32_t portionId) {
  volumeAt(portionId);  // throws for what is none
  const auto hasVolume = [&](const Group& group) { return group.findVolumeByLuid(portionId); };
  // The LUID tells the groups apart here, so the first group that knows it is the one. A volume
  // that is in the layer but in no group means that the two no longer match, hence the internal
  // error.
  const auto group = std::ranges::find_if(computer_.groups, hasVolume);
  if (group == computer_.groups.end()) throw Ldm::Error(ErrorCode::ldmInternal);
  return *group;
}

/// Of "OpRequest". All disks must be of the expected group, if there is one, and of one group in any case.
SpaceRequests PSLdmDriver::spaceRequestsOf(const Parameters& parameters, const Group* expected) const {
  SpaceRequests requests;
  for (const LdmOpRequest& request : parameters.getRequired(Keys::opRequest)) {
    const LdmDisk* disk = computer_.findDiskById(static_cast<std::uint32_t>(request.disk));
    if (!disk) throw Ldm::Error(ErrorCode::noDisk);
    if (!disk->isUsable()) throw Ldm::Error(ErrorCode::ldmDiskNotDynamic);
    if (expected && !expected->findDiskById(disk->id)) throw Ldm::Error(ErrorCode::ldmSeveralGroups);
    requests.push_back({disk->diskRid, request.size, request.plexNumber, 0, request.windowStart, request.windowLength});
  }
  return requests;
}

/// A disk that was away may take part in any change. What only it has comes back with it.
static void reactivateDisksOf(const SpaceRequests& requests, Ldm::LdmDiskGroup& group) {
  // Throws at the first disk that can't come back. Those before it have been taken in by then, so
  // the group given here must be a copy that can be dropped.
  for (const Ldm::SpaceRequest& request : requests) {
    throwIfFailed(Ldm::reactivateStalledDisk(group, request.diskRid));
  }
}

/// So that they learn what becomes of the volume. One whose data contradict the others' stays out, and so does one that
/// may hold more than its damaged database tells.
static void bringDisksOf(Ldm::LdmDiskGroup& group, std::uint64_t volumeRid) {
  // Goes over a copy of the list, since reactivating works on the group itself and may change its
  // disks. For the same reason the volume's record is looked up anew in each round.
  for (const Ldm::LdmDisk& disk : std::vector(group.disks)) {
    const bool isUsed = group.plexNumberOnDisk(*group.records.findRecordByRid(volumeRid), disk.diskRid) != 0;
    if (!isUsed || disk.dbState == Ldm::LdmDbState::Invalid) continue;
    std::ignore = Ldm::reactivateStalledDisk(group, disk.diskRid);
  }
}

/// Whether a mirror is only read because its disks stay out together. With a new half on another disk, nothing would
/// tell any more that theirs are good.
static bool needsDisksTogether(const Ldm::LdmDiskGroup& group, const Ldm::Vblk& volume) {
  const auto isGoodAlone = [&](const Ldm::Vblk* piece) {
    const LdmDisk* disk = group.findDiskByRid(piece->as<Ldm::SubdiskFields>()->DiskRID);
    return disk && !disk->past.mayBeOlderFor(volume.as<Ldm::VolumeFields>()->GUID);
  };
  // True if no half is both complete and on disks that are known to be up to date. With halves on
  // disks A and B that may both be older, neither counts and the answer is true. If A is current,
  // its half is good alone and the answer is false.
  return hasMirrors(group.volumeTypeOf(volume)) && group.hasSource(volume) &&
         std::ranges::none_of(group.records.childrenOf(volume), [&](const Ldm::Vblk* half) {
           // lostColumns() has to be asked too, because all_of is also true for a half that has no
           // pieces left.
           return group.lostColumns(*half).empty() && std::ranges::all_of(group.records.childrenOf(*half), isGoodAlone);
         });
}

/// Or the change would reach no disk.
static void requireMember(const Ldm::LdmDiskGroup& group) {
  const auto isMember = [](const LdmDisk& disk) { return disk.diskType == Ldm::LdmDiskType::Dynamic; };
  if (std::ranges::none_of(group.disks, isMember)) throw Ldm::Error(ErrorCode::ldmDiskStalled);
}

// Replaces the group by its changed copy. The number is read before the copy is moved away, and
// the layer is rebuilt last, so that it shows the new state. Locations taken from the layer
// earlier must not be used afterwards. Without isReal the change stays in memory and isn't marked
// to be stored.
void PSLdmDriver::takeOver(Group& group, Group changed, bool isReal) {
  if (isReal) toStore_.insert(changed.groupNumber);
  group = std::move(changed);
  buildLdmLayer();
}

// The changes.

bool PSLdmDriver::createsByService(const Group& group, Ldm::VolumeRequest& request, const Parameters& parameters) {
  if (request.isRetained || parameters.getOr(Keys::forceRawMode, false)) return false;
  const bool mayRound = parameters.getOr(Keys::automaticAlign, true);
  // A request that fails here isn't refused yet. It goes on to Ldm::CreateVolume(), which has the
  // last word.
  if (Ldm::checkCreateRequest(group, request, getLdmPlatformFlags(), mayRound).failed()) return false;
  // The service is started last, once the other conditions hold. While hasChanged_ is set, the
  // groups in memory may be ahead of the disks, so the volume is made in our own records.
  return parameters.getOr(Keys::realOperation, false) && !hasChanged_ && isStored() &&
         service_.initVds() == Vds::LdmWay::Vds;
}

Created PSLdmDriver::createByService(Group& group, Ldm::VolumeRequest request, const std::string& driveHint) {
  // In a mirror each part holds the whole volume: for a size of 1000 on two disks, both parts get
  // 1000, not 500.
  if (request.type == LdmVolType::Mirrored) {
    for (Ldm::SpaceRequest& part : request.space) part.size = request.size;
  }
  std::uint64_t rid = 0;
  const Common::Error error = service_.VdsCreateVolume(group, request, rid);
  if (error.failed()) Ldm::ldmTrace("CREATE VOLUME: VdsCreateVolume() failed");
  buildLdmLayer();  // the service may have made it all the same
  throwIfFailed(error);
  if (!driveHint.empty()) Ldm::ldmTrace("SET DRIVE HINT");
  // CreatePortion() passes a single space when no hint was given, so neither that nor an empty
  // hint sets an access path.
  if (!driveHint.empty() && driveHint.front() != ' ') {
    throwIfFailed(service_.addVdsAccessPath(group, rid, driveHint));
  }
  return {{}, group.findLdmVolumeByRid(rid)->luid};
}

// The volume is made either by the service or in a copy of the group. In the second case, what
// throws before takeOver() leaves the group as it was, and the handler at the end turns it into
// the result.
Created PSLdmDriver::CreatePortion(const Parameters& parameters) try {
  Ldm::ldmTrace("CREATE VOLUME");
  parameters.requireTypes(Keys::realOperation, Keys::primaryFlag, Keys::activeBootStatus, Keys::forceRawMode,
                          Keys::automaticLayout, Keys::autoStrategy, Keys::automaticAlign, Keys::driverFactory);
  Ldm::VolumeRequest request;
  request.type = parameters.getRequired(Keys::volumeType);
  request.size = parameters.getRequired(Keys::volumeSize);
  request.mirrors = parameters.getOr(Keys::numberOfMirrors, 1);
  request.stripeSize = parameters.getOr(Keys::stripeSize, 128);
  request.partitionType = parameters.getOr(Keys::type, 7);
  request.isRetained = parameters.getOr(Keys::retainingVolume, false);

  const std::deque<LdmOpRequest> wanted = parameters.getRequired(Keys::opRequest);
  Group* group = wanted.empty() ? computer_.firstRootGroup()
                                : computer_.findGroupOfDisk(static_cast<std::uint32_t>(wanted.front().disk));
  if (wanted.empty() && !group) throw Ldm::Error(ErrorCode::ldmNoGroup);
  request.space = spaceRequestsOf(parameters, group);
  if (wanted.empty() && request.type == LdmVolType::Invalid) request.type = LdmVolType::Simple;
  if (wanted.empty() || parameters.getOr(Keys::automaticLayout, false)) {
    constexpr std::uint32_t usualStrategy = 4;
    throwIfFailed(Ldm::allocateSpaceRequests(*group, request, parameters.getOr(Keys::autoStrategy, usualStrategy)));
  }

  // The default is a space and not an empty string: without the service, a missing hint is then
  // still passed to setDriveHint(), while a caller who gives an empty one skips that.
  const std::string driveHint = parameters.getOr(Keys::driveHint, " ");
  if (createsByService(*group, request, parameters)) return createByService(*group, std::move(request), driveHint);

  Group changed = *group;
  reactivateDisksOf(request.space, changed);
  std::uint64_t rid = 0;
  throwIfFailed(Ldm::CreateVolume(changed, request, rid));
  if (!driveHint.empty()) {
    Ldm::ldmTrace("SET DRIVE HINT");
    Ldm::setDriveHint(changed, rid, driveHint);
  }
  Ldm::Vblk& made = *changed.records.findRecordByRid(rid);
  // Taken now, because takeOver() moves the copy away.
  const std::uint32_t luid = changed.volumeOf(made).luid;
  const bool isReal = parameters.getOr(Keys::realOperation, false);
  if (request.isRetained) {
    const PSDriverFactory* factory = parameters.getOr(Keys::driverFactory, nullptr);
    if (!factory) throw Ldm::Error(ErrorCode::noDriver);
    Ldm::makeRetainedEntries(changed, made, *factory, parameters.getOr(Keys::primaryFlag, true),
                             parameters.getOr(Keys::activeBootStatus, false));
    PSDriver* mbr = factory->findDriver(Scheme::mbr);
    if (mbr && isReal) tables_.insert(mbr);
  }
  hasChanged_ |= isReal;
  takeOver(*group, std::move(changed), isReal);
  return {{}, luid};
} catch (const Common::Error& error) {
  return {error};
}

Common::Error PSLdmDriver::DeletePortion(const Parameters& parameters) {
  Ldm::ldmTrace("DELETE VOLUME");
  return resultOf([&] {
    const std::uint32_t portionId = parameters.getRequired(Keys::portionId);
    const LdmLocation& volume = volumeAt(portionId);
    Group& group = groupOf(portionId);
    const std::uint64_t rid = group.findVolumeByLuid(portionId)->rid;
    const Vds::LdmWayRequest request{
        .windowsWayAllowed = !volume.secondVolumeFlag(), .group = &group, .volumeRid = rid};
    const Vds::LdmWay way = service_.chooseLdmWay(request, getLdmPlatformFlags());
    if (way == Vds::LdmWay::Refused) throw Ldm::Error(ErrorCode::ldmWayRefused);
    if (way == Vds::LdmWay::Unavailable) throw Ldm::Error(ErrorCode::ldmWayUnavailable);
    Group changed = group;
    const bool isOurs = way == Vds::LdmWay::OwnDatabase;
    // Both ways work on the copy. The service deletes on the disks itself, so takeOver() marks the
    // group to be stored only when the change was made in our own database.
    throwIfFailed(isOurs ? Ldm::DeleteVolume(changed, rid, true) : service_.deleteVdsVolume(changed, rid));
    if (isOurs) requireMember(changed);
    takeOver(group, std::move(changed), isOurs);
  });
}

void PSLdmDriver::reactivateVolume(Group& group, std::uint64_t volumeRid) const {
  // A copy, because ReactivateVolume() changes the group, and the type and GUID are needed after
  // it.
  const LdmVolume volume = *group.findLdmVolumeByRid(volumeRid);
  // Looks for the same volume in a group of the same GUID but another number. The number also
  // rules out the group's own original, which is still in computer_ while this works on the copy.
  // The volume found there must have a source and not be outdated, or it would be no rival.
  const auto showsItToo = [&](const Group& other) {
    const Ldm::Vblk* half = other.dgGuid == group.dgGuid ? other.findVolumeByGuid(volume.guid) : nullptr;
    return half && other.groupNumber != group.groupNumber && other.hasSource(*half) &&
           !isOutdated(other, other.volumeOf(*half));
  };
  const Common::Error error = Ldm::ReactivateVolume(group, volumeRid);
  // The disk with the other half is there, but was used in another computer.
  if (error.code() == ErrorCode::ldmDiskMissing && hasMirrors(volume.volType) &&
      std::ranges::any_of(computer_.groups, showsItToo)) {
    throwIfFailed(Common::ErrorRecord::createWide(error.code(), catalogueTexts[Text::ldmNewestHalfUnknown]));
  }
  throwIfFailed(error);
}

// Takes one path per call, in the order of the tests: reactivate, remove a mirror, replace a
// column, add a mirror, and otherwise hint and size. It works directly on the group it gets and
// may throw halfway, which is why ChangePortion() hands it a copy.
void PSLdmDriver::changeVolume(Group& group, std::uint64_t volumeRid, const Parameters& parameters) const {
  const auto isAsked = [&](const Keys::KeyOf<bool>& key) { return parameters.getOr(key, false); };
  // Called only by the changes that need disks. It also reactivates these disks, so the group may
  // look different afterwards. The windows are set to zero, so a place on the disk that the caller
  // asked for has no effect here.
  const auto space = [&] {
    SpaceRequests requests = spaceRequestsOf(parameters, &group);
    if (requests.empty()) throw Ldm::Error(ErrorCode::ldmBadParameter);
    reactivateDisksOf(requests, group);
    for (Ldm::SpaceRequest& request : requests) request.windowStart = request.windowLength = 0;
    return requests;
  };
  if (isAsked(Keys::addMirror) && (isAsked(Keys::removeMirror) || isAsked(Keys::replaceColumn))) {
    throw Ldm::Error(ErrorCode::ldmBadParameter);
  }
  if (isAsked(Keys::reactivateVolume)) return reactivateVolume(group, volumeRid);
  // Read before the disks come back, as they may bring a newer size with them.
  const std::uint64_t shownSize = group.findLdmVolumeByRid(volumeRid)->size;
  bringDisksOf(group, volumeRid);
  const Ldm::Vblk& volume = *group.records.findRecordByRid(volumeRid);
  // It has another size by now, and whoever asked for the change didn't know. The disk may still stay out.
  const Ldm::VolumeFields& fields = *volume.as<Ldm::VolumeFields>();
  const auto hasNewSizeOn = [&](const LdmDisk& disk) {
    return std::ranges::any_of(disk.past.resizedVolumes, [&](const Ldm::Vblk& record) {
      const auto* resized = record.as<Ldm::VolumeFields>();
      return resized && resized->GUID == fields.GUID;
    });
  };
  // Say the caller saw 1000 and asks for 1200, but a returned disk says 1500. What was meant to
  // grow the volume would shrink it, so the change is refused.
  if (fields.VolSize != shownSize || std::ranges::any_of(group.disks, hasNewSizeOn)) {
    throw Ldm::Error(ErrorCode::ldmDiskStalled);
  }
  if (isAsked(Keys::removeMirror)) {
    Ldm::ldmTrace("REMOVE MIRROR");
    const std::uint32_t number = parameters.getRequired(Keys::plexIndex);
    const Ldm::Vblk* plex = group.findPlexByNumber(volume, number);
    if (!plex) throw Ldm::Error(ErrorCode::noPlexOfNumber);
    // Disks that don't agree on a new size stay out. The half that is left couldn't keep what it has grown by there.
    // Where it is no longer a mirror there, it comes back as it is.
    const auto keepsItsOwn = [&](const LdmDisk& disk) {
      // Zero stands for a disk without a part of the volume, and the half to be removed doesn't
      // count. If half 1 goes, a disk with half 2 that lists this mirror as crowded stops the
      // change.
      const std::uint32_t there = group.plexNumberOnDisk(volume, disk.diskRid);
      return there != 0 && there != number && disk.past.crowdedMirrors.contains(fields.GUID);
    };
    if (std::ranges::any_of(group.disks, keepsItsOwn)) throw Ldm::Error(ErrorCode::ldmDiskStalled);
    return throwIfFailed(Ldm::RemoveMirror(group, volumeRid, plex->rid));
  }
  if (isAsked(Keys::replaceColumn)) {
    Ldm::ldmTrace("REPLACE RAID5 COLUMN");
    const std::uint32_t column = parameters.getRequired(Keys::stripeIndex);
    // space() has refused an empty list before front() is reached. One disk is enough for a
    // column, so further requests are ignored.
    return throwIfFailed(Ldm::ReplaceRAID5Column(group, volumeRid, column, space().front().diskRid));
  }
  if (isAsked(Keys::addMirror)) {
    Ldm::ldmTrace("ADD MIRROR");
    const SpaceRequests requests = space();
    // The record is looked up again, since space() may have changed the records by reactivating
    // disks.
    if (needsDisksTogether(group, *group.records.findRecordByRid(volumeRid))) {
      throw Ldm::Error(ErrorCode::ldmDiskStalled);
    }
    return throwIfFailed(Ldm::AddMirror(group, volumeRid, requests));
  }
  const std::string hint = parameters.getOr(Keys::driveHint, "");
  // A hint doesn't end the call, and a size is required after it. Passing the present size changes
  // the hint alone, as neither branch below is taken then.
  if (!hint.empty()) {
    Ldm::ldmTrace("SET DRIVE HINT");
    Ldm::setDriveHint(group, volumeRid, hint);
  }
  const std::uint64_t size = parameters.getOr(Keys::volumeSize, 0), oldSize = volume.as<Ldm::VolumeFields>()->VolSize;
  if (size == 0) throw Ldm::Error(ErrorCode::ldmBadParameter);
  if (size > oldSize) {
    Ldm::ldmTrace("VOLUME GROW");
    Ldm::GrowFlags flags;
    flags.mayChangeType = parameters.getRequired(Keys::modifyVolumeType);
    flags.addsSubdisks = isAsked(Keys::windowsLdm) && !isAsked(Keys::realOperation);
    throwIfFailed(Ldm::GrowVolume(group, volumeRid, size, space(), flags));
  } else if (size < oldSize) {
    Ldm::ldmTrace("SHRINK VOLUME");
    throwIfFailed(Ldm::ShrinkVolume(group, volumeRid, size, true));
  }
}

Common::Error PSLdmDriver::ChangePortion(const Parameters& parameters) {
  // Set even if the change fails or isn't real. createsByService() then keeps the service out of
  // later creations.
  hasChanged_ = true;
  return resultOf([&] {
    parameters.requireTypes(Keys::windowsLdm, Keys::removeMirror, Keys::addMirror, Keys::replaceColumn,
                            Keys::reactivateVolume, Keys::plexIndex, Keys::stripeIndex, Keys::opRequest,
                            Keys::driveHint, Keys::volumeSize, Keys::modifyVolumeType);
    const bool isReal = parameters.getOr(Keys::realOperation, false) && !parameters.getOr(Keys::windowsLdm, false);
    const std::uint32_t portionId = parameters.getRequired<ULong>(NamedVars::Key{"portion"});
    Group& group = groupOf(portionId);
    Group changed = group;
    changeVolume(changed, group.findVolumeByLuid(portionId)->rid, parameters);
    if (isReal) requireMember(changed);
    takeOver(group, std::move(changed), isReal);
  });
}

}  // namespace Fdisk
