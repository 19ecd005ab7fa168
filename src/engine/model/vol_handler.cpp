#include "engine/model/vol_handler.h"

#include "common/error_codes.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/notify.h"
#include "engine/model/stddisk.h"
#include "engine/model/volume_lock_flags.h"
#include "fdisk/snapshot_volume.h"

namespace Code {
static constexpr std::uint32_t noCreateOnRange = 0x100023;
static constexpr std::uint32_t noDelete = 0x100026;
static constexpr std::uint32_t noStatistic = 0x100028;
static constexpr std::uint32_t noLockMode2 = 0x100029;
static constexpr std::uint32_t noLockMode1 = 0x10002A;
static constexpr std::uint32_t noDismount = 0x10002C;
static constexpr std::uint32_t noFlags = 0x100083;
}  // namespace Code

using Common::Error;
using Common::ErrorRecord;

std::uint32_t lockedForWritingCount = 0;
std::uint32_t putOffLockCount = 0;

void intrusive_ptr_add_ref(const vol_handler* handler) noexcept { ++handler->references_; }
void intrusive_ptr_release(const vol_handler* handler) noexcept {
  if (--handler->references_ == 0) delete handler;
}

vol_handler::vol_handler(std::uint32_t state) : lockState(state) { sectorSize_ = 512; }

vol_handler::~vol_handler() { changeLockState(0); }

// The engine may have set the count back to 0 in between.
static void recount(std::uint32_t& count, bool before, bool now) {
  if (now && !before) ++count;
  if (before && !now && count) --count;
}

void vol_handler::changeLockState(std::uint32_t state) {
  const auto isPutOff = [](std::uint32_t s, std::uint32_t locks) { return s & volumeLockDeferred && s & locks; };
  constexpr std::uint32_t both = volumeLockOrdinary | volumeLockWrite;
  recount(putOffLockCount, isPutOff(lockState, both), isPutOff(state, both));
  recount(lockedForWritingCount, isPutOff(lockState, volumeLockWrite), isPutOff(state, volumeLockWrite));
  lockState = state;
}

Error vol_handler::setHolderId(std::uint32_t id) {
  holderId_ = id;
  return {};
}

Error vol_handler::getName(Common::WString& name) {
  name.clear();
  return {};
}

Error vol_handler::getPathName(Common::WString& path) {
  path.clear();
  return {};
}

Error vol_handler::getLabel(Common::WString& label) {
  label.clear();
  return {};
}

Error vol_handler::getInfoWord(std::uint32_t& word) {
  word = 0;
  return {};
}

Error vol_handler::getVolumeFlags(std::uint32_t& flags) {
  flags = 0;
  return ErrorRecord::create(Code::noFlags);
}

Error vol_handler::getUniqueIdTail(Common::Guid& id) {
  id = {};
  return {};
}

Error vol_handler::setVolumeGuid(const Common::Guid&) { return {}; }

Error vol_handler::getDriveLetter(std::uint8_t& letter) {
  letter = 0;
  return {};
}

Error vol_handler::setDriveLetter(std::uint8_t, bool&) { return {}; }

Error vol_handler::getExtents(std::vector<VolumeExtent>& extents, std::uint32_t& kind) {
  extents.clear();
  kind = 0;
  return {};
}

Error vol_handler::getOpenedFiles(std::vector<OpenFiles>& files) {
  files.clear();
  return {};
}

Error vol_handler::getVolumeStat(std::uint64_t& stamp) {
  stamp = 0;
  return ErrorRecord::create(Code::noStatistic);
}

Error vol_handler::lockVolumeMode1() { return ErrorRecord::create(Code::noLockMode1); }
Error vol_handler::lockVolumeMode2() { return ErrorRecord::create(Code::noLockMode2); }
Error vol_handler::unlockVolume() { return {}; }
Error vol_handler::dismountVolume() { return ErrorRecord::create(Code::noDismount); }
Error vol_handler::unhideVolume() { return {}; }
Error vol_handler::deleteVolume() { return ErrorRecord::create(Code::noDelete); }

Error vol_handler::extendVolume(std::uint64_t newCount) {
  lastSector_ = newCount ? newCount - 1 : 0;
  return {};
}

Error vol_handler::createVolumeOnExtent(stddisk&, std::uint64_t, std::uint64_t, std::uint8_t) {
  return ErrorRecord::create(Code::noCreateOnRange);
}

Error vol_handler::createVolumeFromRequest(stddisk& disk, std::uint8_t letter, const VolumeRequest& request) {
  return createVolumeOnExtent(disk, request.first, request.count, letter);
}

Error vol_handler::createVolume(lu_computer&, const Common::Guid&, const Fdisk::Old::VolumeRecord*) {
  return ErrorRecord::create(Code::noCreateOnRange);
}

Error vol_handler::createVolumeOnRange(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                       std::uint8_t letter) {
  Error error = createVolumeOnExtent(disk, firstSector, count, letter);
  if (error.failed()) return error;
  placeVolumeHandler(*this, &disk, firstSector, count);
  return {};
}

std::unique_ptr<Fdisk::SnapshotVolume> vol_handler::createSnapshotVolume() { return nullptr; }

bool vol_handler::isLockedNow(const vol_handler* handler) {
  return handler && handler->lockState & (volumeLockOrdinary | volumeLockWrite) &&
         !(handler->lockState & volumeLockDeferred);
}

// Locking is reported as steps of one series, whatever volumes it concerns.
static struct {
  std::uint32_t done = 0;
  std::uint32_t total = 0;
} lockProgress;

static void reportLockStarts(std::uint32_t id) {
  if (lockProgress.total == 0) lockProgress = {0, 1};
  callLockNotifyHook(id, lockProgress.done, lockProgress.total, 1);
}

static void reportLockEnds() {
  if (++lockProgress.done < lockProgress.total) return;
  callLockNotifyHook(0, lockProgress.total, lockProgress.total, 0);
  lockProgress = {};
}

Error vol_handler::lock(std::uint32_t mask, std::uint32_t hookId, bool wait) {
  std::uint32_t putOff = 0;
  if (getNativeHandle() && lockState == 0) {
    if (!wait) reportLockStarts(hookId);
    Error failure = takeLock(hookId, mask & volumeLockWrite, putOff);
    if (!wait) reportLockEnds();
    if (failure.failed()) return failure;
  }
  constexpr std::uint32_t both = volumeLockOrdinary | volumeLockWrite;
  if ((mask & both) == both) mask &= ~std::uint32_t{volumeLockWrite};
  changeLockState((lockState & ~std::uint32_t{volumeLockOrdinary}) | mask | putOff);
  return {};
}

Error vol_handler::takeLock(std::uint32_t hookId, bool isWriting, std::uint32_t& putOff) {
  std::uint32_t dismounted = 0;
  while (true) {
    Error refusal = lockVolumeMode1();
    if (refusal.ok()) return {};
    Error failure = ErrorRecord::create(Common::ErrorCode::volumeLockFailed).setCause(std::move(refusal));
    if (!isWriting && noExclusive) return {};
    if (!isWriting && putOffLockCount) {
      putOff = volumeLockDeferred;
      return {};
    }

    std::uint32_t flags = 0;
    std::vector<OpenFiles> files;
    // Both only help the user to decide.
    std::ignore = getVolumeFlags(flags);
    std::ignore = getOpenedFiles(files);
    switch (callVolumeLockFailedHook(hookId, flags | dismounted, files, failure)) {
      case lockIsSkipped:
        noExclusive = true;
        return {};
      case lockIsPutOff:
        putOff = volumeLockDeferred;
        return {};
      case lockIsRetried:
        break;
      case volumeIsDismounted:
        dismounted = volumeWasDismounted;
        if (Error error = dismountVolume(); error.failed()) {
          return ErrorRecord::create(Common::ErrorCode::volumeDismountFailed).setCause(std::move(error));
        }
        break;
      default:
        return failure;
    }
  }
}

Error vol_handler::releaseLocks(std::uint32_t mask) {
  const std::uint32_t before = lockState;
  changeLockState(before & ~mask);
  const bool wasLast = before && !lockState && !(before & volumeLockDeferred) && !driverLocks_;
  return wasLast && getNativeHandle() ? unlockVolume() : Error();
}

Error vol_handler::lockForDriver() {
  Error error = driverLocks_ || isLockedNow(this) ? Error() : lockVolumeMode1();
  if (error.ok()) ++driverLocks_;
  return error;
}

Error vol_handler::unlockForDriver() { return --driverLocks_ || isLockedNow(this) ? Error() : unlockVolume(); }
