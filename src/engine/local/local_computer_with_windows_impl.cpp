/*
 * Runs the model of the local computer on the disk library: it starts the library in stages, opens
 * drives and volumes for the model, and turns the library's errors into coded failures with texts.
 * Starting comes first, and startStage keeps how far it got, so that the destructor undoes just
 * the stages reached. Changes come back through one callback, which updates the model under its
 * guard. The model's own notices go through the library once that callback is registered, and
 * straight to the callback before that.
 */
#include "engine/local/local_computer_with_windows_impl.h"

#include "common/error_codes.h"
#include "engine/local/disk_w.h"
#include "engine/local/local_failure.h"
#include "engine/local/native_volumes_refresher.h"
#include "engine/local/win_disk_easy_vol.h"
#include "engine/local/win_vol_handler.h"
#include "engine/lu_api.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "fdisk/gpt_types.h"
#include "platform/linux/voltrax.h"
#include "texts/system_errors.h"

using Common::Error;

namespace {

// Stages are compared with >=, so the order of the values matters. startImpl() moves on only after
// a stage is done.
enum StartStage : std::int32_t { stageInitialised = 3, stageNotified = 5 };

/// Capabilities that have no name because only their query asks for them, beside those of a computer without drive
/// letters. Linux lets no file system grow with its partition.
constexpr std::uint32_t localCapabilities = (0x3FA9 | 0x8000) & ~std::uint32_t{growsMountedNtfs};
constexpr std::uint32_t tellsSystemOfTables = 0x20000;

constexpr std::uint32_t kindWithLinuxNames = 3;

void voltraxNotificationCallback(const VxNotifyRecord& change) {
  {
    // The guard covers finding the computer and updating it. It ends before notifyModelChanged(),
    // so that listeners aren't called from here with it held.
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

/// Three flags let the start go on without rights. The library tells two of them apart.
VxInitParams initParamsFor(std::uint32_t startFlags) {
  // Flags of 0 add needsRights to usual; 0x40 adds withoutRights in its place;
  // engineStartsWithoutRights alone leaves just usual.
  constexpr std::uint32_t second = 0x40, third = 0x80;
  std::uint32_t mode = VxInitParams::usual;
  if (startFlags & second) mode |= VxInitParams::withoutRights;
  if (startFlags & third) mode |= VxInitParams::withoutRightsToo;
  if (!(startFlags & (engineStartsWithoutRights | second | third))) mode |= VxInitParams::needsRights;
  return {mode};
}

}  // namespace

LocalComputerWithWindowsImpl::~LocalComputerWithWindowsImpl() {
  // In the reverse order of the start: the callback is taken away while the library still runs.
  if (startStage >= stageNotified) vxRemoveNotification(voltraxNotificationCallback);
  if (startStage >= stageInitialised) vxDoneLib();
}

Error LocalComputerWithWindowsImpl::startImpl(std::uint32_t flags) {
  // A later call skips the stages already done, but looks at engineLeavesSystemAlone again.
  if (startStage < stageInitialised) {
    VxInitInfo info;
    if (const Error reason = vxInitLibEx(initParamsFor(flags), info); reason.failed())
      return addVoltraxStatus({0x100005, Text::cannotUseDisks}, reason);
    restartRequired |= vxNeedsRestart();
    if (info.hasNoRights) return fail({Common::ErrorCode::noRightsToDisks, Text::noRightToReadDisks});
    disksUsable = !info.mayNotWrite;
    capability |= localCapabilities;
    kind = kindWithLinuxNames;
    startStage = stageInitialised;
  }
  if (flags & engineLeavesSystemAlone) {
    vxSetGlobalFlags(vxKeepsSystemsPartitions);
  } else {
    // isRestartStillDue() asks the library only when this bit is set; without it a restart counts
    // as due.
    capability |= tellsSystemOfTables;
  }
  if (startStage < stageNotified) {
    vxAddNotification(voltraxNotificationCallback);
    startStage = stageNotified;
  }
  return {};
}

bool LocalComputerWithWindowsImpl::isRestartStillDue() const {
  return !(capability & tellsSystemOfTables) || vxNeedsRestart();
}

VolHandlerPtr LocalComputerWithWindowsImpl::createVolumeHandler() {
  // No opened volume is handed over, unlike in openVolume(). NativeVolumesRefresher gives such
  // handlers to partitions that the system doesn't show.
  return VolHandlerPtr(new win_vol_handler(volumeLockWrite));
}

std::unique_ptr<disk_easy_vol> LocalComputerWithWindowsImpl::createEasyVolumeDisk(const Common::WString& name,
                                                                                  std::uint32_t systemNumber) {
  auto disk = std::make_unique<win_disk_easy_vol>(this, Common::toUtf8(name), "", layoutDynamic);
  disk->systemNumber = systemNumber;
  return disk;
}

// Each pass gets a new refresher, as its maps and its list of new volumes hold for one pass only.
bool LocalComputerWithWindowsImpl::refreshVolumes() { return NativeVolumesRefresher(*this).refresh(); }

Error LocalComputerWithWindowsImpl::getDriveCount(std::uint32_t& count) {
  const Error reason = vxGetDrives(count);
  return reason.failed() ? addVoltraxStatus({0x100008, Text::cannotCountDisks}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) {
  disk.reset();
  VxDriveHandle handle;
  Error reason = vxOpenDrive(drive, handle);
  // The constructor reports through reason, so a drive that opened can still fail here. The disk
  // is then dropped, and the caller gets null with the error.
  if (reason.ok()) disk = std::make_unique<disk_w>(std::move(handle), drive, reason);
  if (reason.ok()) return {};
  disk.reset();
  return addVoltraxStatus({0x100009, Text::cannotOpenDisk}, reason);
}

Error LocalComputerWithWindowsImpl::getFreeLetters(std::uint32_t& mask) {
  // Bit 0 stands for A; NativeVolumesRefresher shifts the mask to begin at C.
  mask = vxGetFreeLetters();
  return {};
}

Error LocalComputerWithWindowsImpl::getVolumeCount(std::uint32_t& count) {
  const Error reason = vxGetVolumes(count);
  return reason.failed() ? addVoltraxStatus({0x100021, Text::cannotListVolumes}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::openVolume(std::uint32_t volume, VolHandlerPtr& handler) {
  handler.reset();
  VxVolumeHandle opened;
  const Error reason = vxOpenVolume(volume, opened);
  // Success with an empty handler means that there is nothing to show under this number.
  if (isNoSuchVolumeStatus(reason)) return {};
  if (reason.failed()) return addVoltraxStatus({0x100022, Text::cannotOpenVolume}, reason);
  VxVolumeInfo info;
  // A reserved partition counts as no volume. If the info can't be had, the volume is handed out
  // all the same.
  if (vxGetVolumeInfo(*opened, info).ok() && info.type == Fdisk::GptType::microsoftReserved) return {};
  handler = new win_vol_handler(0, std::move(opened));
  return {};
}

Error LocalComputerWithWindowsImpl::getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume) {
  const Error reason = vxGetVolumeNumber(Common::toUtf8(path), volume);
  return reason.failed() ? addVoltraxStatus({0x10001F, Text::noVolumeAtPlace}, reason) : Error();
}

Error LocalComputerWithWindowsImpl::findVolumeOfLocation(const std::uint32_t (&location)[2], std::uint64_t,
                                                         VolHandlerPtr& handler) {
  handler.reset();
  std::uint32_t volume = 0;
  // Any failure of this query counts as no volume there: success with an empty handler. A failure
  // to open the volume found is still an error.
  if (vxGetVolumeOfDevice(location[0], location[1], volume).failed()) return {};
  return openVolume(volume, handler);
}

// Change notices. Before the library passes them on, this model is the only one that hears them.

Error LocalComputerWithWindowsImpl::send(const VxNotifyRecord& change) const {
  // Called directly, the callback takes the model guard on the caller's own thread.
  startStage >= stageNotified ? vxNotify(change) : voltraxNotificationCallback(change);
  return {};
}

Error LocalComputerWithWindowsImpl::notifyDiskSetChanged() { return send({VxNotifyRecord::diskSet}); }
Error LocalComputerWithWindowsImpl::notifyDisksChanged() { return send({VxNotifyRecord::allDisks}); }

Error LocalComputerWithWindowsImpl::notifyDiskRangeChanged(std::uint32_t disk, std::uint64_t first,
                                                           std::uint64_t count) {
  return send({VxNotifyRecord::diskRange, disk, first, count});
}

Error LocalComputerWithWindowsImpl::notifyDiskChanged(std::uint32_t disk) { return send({VxNotifyRecord::disk, disk}); }

Error LocalComputerWithWindowsImpl::notifyVolumeChanged(std::uint32_t volume) {
  return send({VxNotifyRecord::volume, volume});
}
