/*
 * Represents a local disk through a native drive handle. The constructor reads the drive's
 * properties once and fills the model from them: size, geometry, names, alignment and storage
 * space. Later methods pass their work to the vx functions and wrap a failure in an engine error
 * that carries the reason. Most of them check the handle first, since it may be gone after close.
 * Some also leave marks for the model, such as an unread table or a needed restart.
 */
#include "engine/local/disk_w.h"

#include "common/trace.h"
#include "engine/local/local_failure.h"
#include "engine/local/storage_spaces_helper.h"
#include "engine/model/layout.h"
#include "engine/model/table_io.h"
#include "texts/system_errors.h"

using Common::Error;

static bool isBuiltIn(const VxDriveInfo& info) {
  // Loop and network block devices also live under /dev/ but have no hardware behind them here, so
  // they don't count as built in.
  const bool isHardware =
      info.path.starts_with("/dev/") && !info.path.starts_with("/dev/loop") && !info.path.starts_with("/dev/nbd");
  return isHardware && info.bus != VxDriveInfo::usb && !info.isRemovable;
}

disk_w::disk_w(VxDriveHandle drive, std::uint32_t number, Error& error) : drive_(std::move(drive)), number_(number) {
  VxDriveInfo info;
  // Each early return leaves the error set and never reaches the line that marks the disk as open,
  // so the caller has to check the error before using the object.
  if (const Error reason = vxGetDriveInfo(*drive_, info); reason.failed()) {
    error = addVoltraxStatus({0x100014, Text::diskSizeUnknown}, reason);
    return;
  }
  if (info.sectorCount == 0) {
    error = fail({0x100017, Text::diskHasNoSectors});
    return;
  }
  if (error = setDiskSectorSize(*this, info.sectorSize); error.failed()) return;

  lastSector_ = info.sectorCount - 1;
  // The locus takes the highest head, not the number of heads: 255 heads are passed as 254.
  geometry_ = Fdisk::AdvancedLocus(static_cast<std::uint8_t>(info.sectorsPerTrack),
                                   static_cast<std::uint8_t>(info.heads - 1), lastSector_);
  // Needs the geometry from just above, which it checks against the BIOS.
  if (info.biosNumber) setBiosNumber(*info.biosNumber);

  path_ = info.path;
  setDiskModelText(*this, info.model);
  setDiskInterface(*this, info.bus, number - 1, 0, 0);
  readOnly = info.isReadOnly;
  identity_ = info.identity;
  builtIn = isBuiltIn(info);
  // The system says where the first physical sector begins, the model how much of one lies before the disk.
  const std::uint32_t ratio = std::max(info.physicalSectorSize / info.sectorSize, 1u);
  reportedPhysical.size = info.physicalSectorSize;
  // Turns one view into the other. With 4096-byte physical and 512-byte logical sectors the ratio
  // is 8; an alignment offset of 3584 bytes is 7 sectors, so 8 - 7 = 1 sector lies before the
  // disk. An offset of 0 gives 8 % 8 = 0.
  reportedPhysical.offset = (ratio - info.alignmentOffset / info.sectorSize % ratio) % ratio;
  open = true;
  findStorageSpace(info.storageSpace);
}

void disk_w::findStorageSpace(const std::string& text) {
  Common::Guid id;
  if (text.empty() || !Common::Guid::fromString(id, text.c_str() + 1)) return;  // it stands in braces
  StorageSpacesHelper spaces;
  // A failure is only logged: the disk stays usable and simply counts as no storage space.
  const Error error = spaces.refresh();
  traceText(3, error);
  if (error.ok() && spaces.isStorageSpace(id)) storageSpace_ = id;
}

Error disk_w::getSpaceName(Common::WString& name) {
  name.clear();
  // An ordinary disk is no error: the name stays empty and the call succeeds.
  if (!storageSpace_) return {};
  StorageSpacesHelper spaces;
  Error reason = spaces.refresh();
  if (reason.ok()) reason = spaces.getSpaceName(*storageSpace_, name);
  return reason.failed() ? fail({0x10C471, Text::storageSpaceUnknown}).setCause(reason) : Error();
}

void disk_w::setBiosNumber(std::uint8_t number) {
  constexpr std::uint64_t lastBiosCylinder = 1023;
  const Geometry whole = geometry_;
  // The check sees the disk through geometry_, so the cylinders are capped at what the BIOS can
  // address for its duration: 121600 becomes 1023, while 500 stays. The full geometry must be put
  // back afterwards, whatever the result.
  geometry_.cylinders = std::min(geometry_.cylinders, lastBiosCylinder);
  if (checkBiosGeometry(*this)) detectedBios = {number, true};
  geometry_ = whole;
}

bool disk_w::getDeviceName(Common::WString& name) const {
  // "/dev/sda" gives "sda", and a path elsewhere such as "/images/a.img" gives its last part,
  // "a.img". Without any slash, rfind returns npos, and adding 1 wraps to 0, which keeps the whole
  // path.
  name = Common::fromUtf8(path_.substr(path_.starts_with("/dev/") ? 5 : path_.rfind('/') + 1));
  return !name.empty();
}

Error disk_w::transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation != IoOp::Read && operation != IoOp::Write && operation != IoOp::Invalidate) return fail({0x1000DB});
  struct Failures {
    LocalFailure closed, failed;
  };
  // Each operation has one code for a closed drive and another for a failed call, so the error
  // alone tells which of them it was.
  const Failures failures = operation == IoOp::Read ? Failures{{0x1000D6}, {0x1000D7, Text::diskReadFailed}}
                            : operation == IoOp::Write
                                ? Failures{{0x1000D9}, {0x1000DA, Text::diskWriteFailed}}
                                : Failures{{0x1000DC}, {0x1000DD, Text::partitionsSeenAfterRestart}};
  // Invalidating moves no data and so needs no buffer.
  if (operation != IoOp::Invalidate && !buffer) return fail({operation == IoOp::Read ? 0x1000D5u : 0x1000D8u});
  if (!drive_) return fail(failures.closed);
  Error reason;
  switch (operation) {
    case IoOp::Read:
      reason = vxReadDrive(*drive_, first, count, buffer);
      break;
    case IoOp::Write:
      reason = vxWriteDrive(*drive_, first, count, buffer);
      break;
    case IoOp::Invalidate:
      reason = vxInvalidateDrive(*drive_);
      break;
  }
  return reason.failed() ? addVoltraxStatus(failures.failed, reason) : Error();
}

// Without a drive, the sector itself is the answer, so nothing is skipped.
std::uint64_t disk_w::nextWritten(std::uint64_t sector) { return drive_ ? vxNextWritten(*drive_, sector) : sector; }

bool disk_w::isSameDisk(const Fdisk::SimpleDisk& other) const {
  const auto* disk = dynamic_cast<const disk_w*>(&other);
  // Compared by number, so two objects for the same disk are equal even with different handles.
  return disk && disk->number_ == number_;
}

bool disk_w::isUnavailable() {
  // Asks the system anew, since what the constructor read may no longer hold.
  VxDriveInfo info;
  return !drive_ || vxGetDriveInfo(*drive_, info).failed();
}

Error disk_w::close() {
  const Error reason = vxClose(drive_);
  return reason.failed() ? addVoltraxStatus({0x100011, Text::diskCloseFailed}, reason) : Error();
}

Error disk_w::lock(Common::WString& owner) {
  // The parameter works both ways: it brings in the name to lock under and takes back the name of
  // whoever holds the lock. Cleared here, it is empty after a success or with a closed drive.
  const Common::WString ownName = std::exchange(owner, {});
  if (!drive_) return fail({0x100003, Text::diskLockFailed});
  const Error reason = vxLockDrive(*drive_, ownName);
  if (reason.ok()) return {};
  owner = vxGetLockDriveOwner(*drive_);
  return addVoltraxStatus({0x100003, Text::diskLockFailed}, reason);
}

Error disk_w::unlock() {
  // With no drive there is nothing to unlock, and that counts as success.
  const Error reason = drive_ ? vxUnlockDrive(*drive_) : Error();
  return reason.failed() ? addVoltraxStatus({0x100013, Text::diskUnlockFailed}, reason) : Error();
}

Error disk_w::initializeDrive(std::uint32_t style) {
  constexpr LocalFailure failure{0x100012, Text::diskNotInitialised};
  // Other styles are left alone and reported as success. Raw passes, but is set up like MBR below,
  // with a signature.
  if (style != layoutRaw && style != layoutMbr && style != layoutGpt) return {};
  if (!drive_) return fail(failure);
  VxCreateDiskParams params{.isGpt = style == layoutGpt};
  if (params.isGpt) {
    Common::Guid::createRandom(params.diskGuid);
  } else {
    params.signature = makeDiskSignature(*this);
  }
  // Set before the attempt, since even a failed one may have changed the table on the disk.
  tableUnread = true;
  const Error reason = vxInitializeDrive(*drive_, params);
  return reason.failed() ? addVoltraxStatus(failure, reason) : Error();
}

Error disk_w::setOnline(bool isOnline) {
  constexpr LocalFailure failure{0x10C465, Text::diskStateNotChanged};
  if (!drive_) return fail(failure);
  const Error reason = isOnline ? vxMakeDriveOnline(*drive_) : vxMakeDriveOffline(*drive_);
  if (reason.failed()) return addVoltraxStatus(failure, reason);
  // Only a change that succeeded is announced.
  notifyStateChanged();
  return {};
}

bool disk_w::getDriveFlagBit10() const {
  VxDriveInfo info;
  // A drive that is closed or can't be queried answers false, the same as one that is online.
  return drive_ && vxGetDriveInfo(*drive_, info).ok() && info.isOffline;
}

Error disk_w::makeInvisible() {
  constexpr LocalFailure failure{0x10000F, Text::diskNotHidden};
  if (!drive_) return fail(failure);
  const Error reason = vxMakeDriveInvisible(*drive_);
  // Set after the attempt whether or not it succeeded.
  if (computer_) computer_->restartRequired = true;
  return reason.failed() ? addVoltraxStatus(failure, reason) : Error();
}

Error disk_w::setDriveLetter(std::uint64_t first, std::uint64_t count, std::uint8_t letter, bool& restart) {
  constexpr LocalFailure failure{0x100010, Text::diskLetterNotSet};
  if (!drive_) return fail(failure);
  const Error reason = vxSetVolumeLetterEx(*drive_, first, count, letter);
  // A letter that couldn't be set now is reported both as an error and as a wish for a restart.
  restart = reason.failed();
  return reason.failed() ? addVoltraxStatus(failure, reason) : Error();
}
