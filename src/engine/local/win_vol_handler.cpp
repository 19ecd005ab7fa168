#include "engine/local/win_vol_handler.h"

#include "common/trace.h"
#include "engine/local/disk_w.h"
#include "engine/local/win_snapshot_volume.h"
#include "engine/model/model.h"
#include "engine/model/volume_lock_flags.h"
#include "platform/windows/layer.h"
#include "resizer/recognition.h"
#include "texts/system_errors.h"

using Common::Error;

win_vol_handler::win_vol_handler(std::uint32_t state, VxVolumeHandle volume)
    : vol_handler(state), volume_(std::move(volume)) {
  takeSize();
}

void win_vol_handler::takeSize() {
  VxVolumeInfo info;
  if (!volume_ || vxGetVolumeInfo(*volume_, info).failed()) return;
  sectorSize_ = info.sectorSize;
  lastSector_ = info.count - 1;
  geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
}

Error win_vol_handler::getInfo(VxVolumeInfo& info, LocalFailure closed, LocalFailure failed) const {
  if (!volume_) return fail(closed);
  const Error reason = vxGetVolumeInfo(*volume_, info);
  return reason.failed() ? addVoltraxStatus(failed, reason) : Error();
}

std::uint64_t win_vol_handler::getSectorCount() const {
  VxVolumeInfo info;
  return volume_ && vxGetVolumeInfo(*volume_, info).ok() ? info.count : 0;
}

Error win_vol_handler::transfer(IoOp operation, std::uint64_t firstSector, void* buffer, std::uint64_t count) {
  if (operation == IoOp::Invalidate) return fail({0x1000D4});
  const bool isRead = operation == IoOp::Read;
  if (!buffer) return fail({isRead ? 0x1000CEu : 0x1000D1u});
  if (!volume_) return fail({isRead ? 0x1000CFu : 0x1000D2u});
  const Error reason =
      isRead ? vxReadVolume(*volume_, firstSector, count, buffer) : vxWriteVolume(*volume_, firstSector, count, buffer);
  if (reason.ok()) return {};
  return isRead ? addVoltraxStatus({0x1000D0, Text::volumeReadFailed}, reason)
                : addVoltraxStatus({0x1000D3, Text::volumeWriteFailed}, reason);
}

Error win_vol_handler::getName(Common::WString& name) {
  VxVolumeInfo info;
  Error error = getInfo(info, {0x1000CB}, {0x1000CC, Text::volumeNameUnknown});
  name = Common::fromUtf8(info.path);
  return error;
}

Error win_vol_handler::getPathName(Common::WString& path) {
  path.clear();
  if (!volume_) return fail({0x1000C9});
  std::vector<std::string> points;
  if (const Error reason = vxGetMountPoints(*volume_, points); reason.failed())
    return addVoltraxStatus({0x1000CA, Text::mountPointsUnknown}, reason);
  if (!points.empty()) path = Common::fromUtf8(points.front());
  return {};
}

Error win_vol_handler::getLabel(Common::WString& label) {
  label.clear();
  Common::WString path;
  if (Error error = getPathName(path); error.failed()) return error;
  Windows::VolumeInformation mounted;
  if (!path.empty() && Windows::LayerNT::instance().GetVolumeInformationW(path.c_str(), mounted) == 0) {
    label = mounted.label;
  }
  if (!label.empty()) return {};

  PartitionParameters contents;
  contents.drive = this;
  contents.size = lastSector_ + 1;
  contents.candidates = resizer::allTypes;
  const Error error = resizer::QuickCheckPartition(contents);
  label = contents.label.data();
  return label.empty() ? error : Error();
}

Error win_vol_handler::getDriveLetter(std::uint8_t& letter) {
  letter = 0;
  VxVolumeInfo info;
  return getInfo(info, {0x10008C}, {0x10008D, Text::volumeLetterUnknown});
}

Error win_vol_handler::setDriveLetter(std::uint8_t letter, bool& restart) {
  if (!volume_) return {};
  const Error reason = vxSetVolumeLetter(*volume_, letter);
  restart = reason.failed();
  return reason.failed() ? addVoltraxStatus({0x100041, Text::volumeLetterNotSet}, reason) : Error();
}

Error win_vol_handler::getVolumeFlags(std::uint32_t& flags) {
  flags = 0;
  VxVolumeInfo info;
  Error error = getInfo(info, {0x1000C0}, {0x1000C1, Text::volumeNotKnownAnyMore});
  if (error.failed()) return error;
  if (vxMayDismountVolume(*volume_)) flags |= volumeMayBeDismounted;
  if (vxIsNeededBySystem(*volume_)) flags |= volumeIsNotLocked;
  return error;
}

Error win_vol_handler::getUniqueIdTail(Common::Guid& id) {
  VxVolumeInfo info;
  Error error = getInfo(info, {0x1000C2}, {0x1000C3, Text::volumeIdUnknown});
  id = info.unique;
  return error.ok() && !info.isGpt ? fail({0x1000C4}) : error;
}

Error win_vol_handler::getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) {
  constexpr std::uint32_t ordinaryGpt = 8;
  extents.clear();
  kind = 0;
  VxVolumeInfo info;
  Error error = getInfo(info, {0x10008E}, {0x10008F, Text::volumePlaceUnknown});
  if (error.failed()) return error;
  extents.push_back({0, info.drive, info.first, info.count});
  kind = info.isGpt ? ordinaryGpt : 0;
  return {};
}

Error win_vol_handler::getOpenedFiles(std::vector<OpenFiles>& files) {
  files.clear();
  if (!volume_) return fail({0x100036});
  std::vector<VxOpenFiles> found;
  if (const Error reason = vxGetVolumeOpenedFiles(*volume_, found); reason.failed())
    return addVoltraxStatus({0x100037, Text::volumeUsersUnknown}, reason);
  for (const VxOpenFiles& program : found) {
    OpenFiles& entry = files.emplace_back(OpenFiles{program.process, {}});
    for (const std::string& name : program.files) entry.names.push_back(Common::fromUtf8(name));
  }
  return {};
}

Error win_vol_handler::getVolumeStat(std::uint64_t& stamp) {
  stamp = 0;
  if (!volume_) return fail({0x100039});
  const Error reason = vxGetVolumeStat(*volume_, stamp);
  return reason.failed() ? addVoltraxStatus({0x10002F, Text::volumeWritesUnknown}, reason) : Error();
}

Error win_vol_handler::lockVolumeMode1() {
  const Error reason = volume_ ? vxLockVolume(*volume_) : Error();
  // What the system doesn't show until its next start is in nobody's hands.
  const bool isUnseen = isNoSuchVolumeStatus(reason) && vxIsUnused(*volume_);
  if (reason.ok() || isUnseen) return {};
  // Nobody ever gets such a lock, so that it needn't be asked for first.
  return vxIsNeededBySystem(*volume_) ? fail({0x10003F, Text::volumeNeededBySystem})
                                      : addVoltraxStatus({0x100031, Text::volumeLockFailed}, reason);
}

Error win_vol_handler::lockVolumeMode2() {
  const Error reason = volume_ ? vxLockVolume(*volume_, vxLockByAgreement) : Error();
  return reason.failed() ? addVoltraxStatus({0x100030, Text::volumeNotShared}, reason) : Error();
}

Error win_vol_handler::unlockVolume() {
  const Error reason = volume_ ? vxUnlockVolume(*volume_) : Error();
  return reason.failed() ? addVoltraxStatus({0x100035, Text::volumeUnlockFailed}, reason) : Error();
}

Error win_vol_handler::dismountVolume() {
  const Error reason = volume_ ? vxDismountVolume(*volume_) : Error();
  return reason.failed() ? addVoltraxStatus({0x100033, Text::volumeUnmountFailed}, reason) : Error();
}

Error win_vol_handler::unhideVolume() {
  const Error reason = volume_ ? vxUnhideVolume(*volume_) : Error();
  return reason.failed() ? addVoltraxStatus({0x100034, Text::volumeStillHidden}, reason) : Error();
}

Error win_vol_handler::deleteVolume() {
  if (!volume_) return {};
  const VxVolumeHandle deleted = std::move(volume_);
  const Error reason = vxDeleteVolume(*deleted);
  return reason.failed() ? addVoltraxStatus({0x10002D, Text::removedVolumeStillShown}, reason) : Error();
}

Error win_vol_handler::extendVolume(std::uint64_t newCount) {
  const Error reason = volume_ ? vxExtendVolume(*volume_) : Error();
  return reason.failed() ? addVoltraxStatus({0x10002E, Text::oldVolumeSizeStillShown}, reason)
                         : vol_handler::extendVolume(newCount);
}

Error win_vol_handler::createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t, std::uint8_t) {
  volume_.reset();
  auto* physical = dynamic_cast<disk_w*>(&disk);
  if (!physical || !physical->getNativeHandle()) return fail({0x100024, Text::volumeOnNoDisk});
  const Error reason = vxCreateVolumeEx(*physical->getNativeHandle(), firstSector, volume_);
  takeSize();
  if (isNoSuchVolumeStatus(reason)) {
    // The partition is on the disk all the same.
    if (disk.getComputer()) disk.getComputer()->restartRequired = true;
    return {};
  }
  return reason.failed() ? addVoltraxStatus({0x100025, Text::newVolumeNotShown}, reason) : Error();
}

bool win_vol_handler::canSnapshot() const {
  const local_computer* computer = getLocalComputer();
  return volume_ && computer && !(computer->options & local_computer::noSnapshots) && vxMayFreezeVolume(*volume_);
}

std::unique_ptr<Fdisk::SnapshotVolume> win_vol_handler::createSnapshotVolume() {
  VxVolumeHandle own;
  if (!volume_ || vxOpenVolume(vxNumberOf(*volume_), own).failed()) return nullptr;
  std::uint32_t state = win_snapshot_volume::isMember;
  if (isLockedNow(this) && vxLockVolume(*own).ok()) {
    const bool isWriting = lockState & volumeLockWrite;
    if (!isWriting) traceText(3, releaseLocks(volumeLockOrdinary));
    state = (isWriting ? 0 : state) | win_snapshot_volume::locked;
  }
  return std::make_unique<win_snapshot_volume>(VolHandlerPtr(this), std::move(own), state);
}
