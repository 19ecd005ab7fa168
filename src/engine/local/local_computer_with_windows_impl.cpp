#include "engine/local/local_computer_with_windows_impl.h"

#include "common/error_codes.h"
#include "engine/local/disk_w.h"
#include "engine/local/local_failure.h"
#include "engine/local/native_volumes_refresher.h"
#include "engine/local/win_vol_handler.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "fdisk/gpt_types.h"
#include "platform/linux/voltrax.h"
#include "texts/system_errors.h"

using Common::Error;

namespace {

enum StartStage : std::int32_t { stageInitialised = 3, stageNotified = 5 };

/// Capabilities that have no name because only their query asks for them, beside those of a computer without drive
/// letters.
constexpr std::uint32_t localCapabilities = 0x3FA9 | 0x8000 | 0x20000;

constexpr std::uint32_t kindWithLinuxNames = 3;

void voltraxNotificationCallback(const VxNotifyRecord& change) {
  {
    const DiskModelGuard guard;
    local_computer* computer = getLocalComputer();
    if (!computer) return;
    switch (change.kind) {
      case VxNotifyRecord::diskSet:
        computer->onDiskSetChanged();
        break;
      case VxNotifyRecord::allDisks:
        computer->onAllDisksChanged();
        break;
      case VxNotifyRecord::disk:
        computer->onDiskChanged(change.number);
        break;
      case VxNotifyRecord::volume:
        computer->onVolumeChanged(change.number);
        break;
      case VxNotifyRecord::diskRange:
        computer->onDiskRangeChanged(change.number, change.first, change.count);
        break;
    }
  }
  notifyModelChanged();
}

}  // namespace

LocalComputerWithWindowsImpl::~LocalComputerWithWindowsImpl() {
  if (startStage >= stageNotified) vxRemoveNotification(voltraxNotificationCallback);
  if (startStage >= stageInitialised) vxDoneLib();
}

Error LocalComputerWithWindowsImpl::startImpl(std::uint32_t) {
  if (startStage < stageInitialised) {
    VxInitInfo info;
    if (const Error reason = vxInitLibEx(info); reason.failed()) return fail({0x100005, Text::cannotUseDisks}, reason);
    if (info.hasNoRights) return fail({Common::ErrorCode::noRightsToDisks, Text::noRightToReadDisks});
    capability |= localCapabilities;
    kind = kindWithLinuxNames;
    startStage = stageInitialised;
  }
  if (startStage < stageNotified) {
    vxAddNotification(voltraxNotificationCallback);
    startStage = stageNotified;
  }
  return {};
}

VolHandlerPtr LocalComputerWithWindowsImpl::createVolumeHandler() {
  return VolHandlerPtr(new win_vol_handler(volumeLockWrite));
}

void LocalComputerWithWindowsImpl::refreshVolumes() { NativeVolumesRefresher(*this).refresh(); }

Error LocalComputerWithWindowsImpl::getDriveCount(std::uint32_t& count) {
  const Error reason = vxGetDrives(count);
  return reason.failed() ? fail({0x100008, Text::cannotCountDisks}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) {
  disk.reset();
  VxDriveHandle handle;
  Error reason = vxOpenDrive(drive, handle);
  if (reason.ok()) disk = std::make_unique<disk_w>(std::move(handle), drive, reason);
  if (reason.ok()) return {};
  disk.reset();
  return fail({0x100009, Text::cannotOpenDisk}, reason);
}

Error LocalComputerWithWindowsImpl::getVolumeCount(std::uint32_t& count) {
  const Error reason = vxGetVolumes(count);
  return reason.failed() ? fail({0x100021, Text::cannotListVolumes}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::openVolume(std::uint32_t volume, VolHandlerPtr& handler) {
  handler.reset();
  VxVolumeHandle opened;
  const Error reason = vxOpenVolume(volume, opened);
  if (vxStatus(reason) == VxStatus::noSuchVolume) return {};
  if (reason.failed()) return fail({0x100022, Text::cannotOpenVolume}, reason);
  VxVolumeInfo info;
  if (vxGetVolumeInfo(*opened, info).ok() && info.type == Fdisk::GptType::microsoftReserved) return {};
  handler = new win_vol_handler(0, std::move(opened));
  return {};
}

Error LocalComputerWithWindowsImpl::getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume) {
  const Error reason = vxGetVolumeNumber(Common::toUtf8(path), volume);
  return reason.failed() ? fail({0x10001F, Text::noVolumeAtPlace}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::findVolumeOfLocation(const std::uint32_t (&location)[2], std::uint64_t,
                                                         VolHandlerPtr& handler) {
  handler.reset();
  std::uint32_t volume = 0;
  if (vxGetVolumeOfDevice(location[0], location[1], volume).failed()) return {};
  return openVolume(volume, handler);
}
