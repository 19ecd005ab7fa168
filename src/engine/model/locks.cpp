/*
 * Takes and releases locks on volumes and on whole disks. A disk's lock has two layers: one keeps
 * others away, comes with the first lock and goes with the last, and the other is on the volume of
 * the disk's root holder. The lock counts kept in the disk decide when each layer changes, and
 * they are written under the model lock. Locking several volumes or disks takes back what it got
 * when one is refused; unlocking goes on past errors and answers with the first.
 */
#include "engine/model/locks.h"

#include "common/threads.h"
#include "common/trace.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/user_holder_data.h"

void diskModelLock(int operation) {
  // There from the first use on, so that a notice that comes while the model ends still finds it.
  static Common::CriticalSection lock;
  if (operation == enterModelLock) lock.enter();
  if (operation == leaveModelLock) lock.leave();
}

bool holder::lockVolume(std::uint32_t mask, bool wait) {
  if (!volume) return true;
  // Told before the attempt, so this comes even when the lock is then refused.
  if (const auto data = getUserData()) data->onVolumeLocking();
  const Common::Error refusal = volume->lock(mask, getId(), wait);
  if (refusal.failed()) traceText(1, refusal);
  return refusal.ok();
}

Common::Error holder::unlockVolume(std::uint32_t mask) {
  if (!volume) return {};
  constexpr std::uint32_t locks = volumeLockOrdinary | volumeLockWrite;
  // Remembered first, because the notice below is due only when the last of these locks goes.
  // Releasing the write lock while an ordinary one stays gives none.
  const bool wasLocked = volume->lockState & locks;
  Common::Error error = volume->releaseLocks(mask);
  const auto data = getUserData();
  if (data && wasLocked && !(volume->lockState & locks)) data->onVolumeUnlocked();
  return error;
}

bool isHolderVolumeLockedNow(const holder& item) { return vol_handler::isLockedNow(item.volume.get()); }

Common::Error unlockAllVolumes(std::uint32_t mask) {
  Common::Error first;
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    for (holder* item = disk->holders.head; item; item = item->link.next) keepFirst(first, item->unlockVolume(mask));
    // A volume whose partition an operation removed is in the saved layout only.
    HolderEnumerator saved(*disk, walkOnly, &disk->getLayout(savedLayout));
    while (saved.next()) keepFirst(first, saved.current()->unlockVolume(mask));
  }
  return first;
}

static bool skipsDiskLocks = false;
void askAboutDiskLocksAgain() { skipsDiskLocks = false; }

static bool lockAgainstOthers(stddisk& disk) {
  while (true) {
    Common::WString owner = callLockQueryHook(disk.getNumber());
    const Common::Error refusal = disk.lock(owner);
    // Set for a real lock only. One that the user skipped leaves it as it was, so that
    // unlockDiskVolume doesn't release what was never taken.
    if (refusal.ok()) return disk.isLockHeld = true;
    // The lock is still tried on each disk; only the question is left out.
    if (skipsDiskLocks) return true;
    switch (callDiskLockFailedHook(disk.getNumber(), owner.c_str(), refusal)) {
      case diskLockCancels:
        return false;
      case diskLocksAreSkipped:
        skipsDiskLocks = true;
        return true;
      case diskLockIsSkipped:
        return true;
      default:
        break;  // once more
    }
  }
}

std::uint32_t getDiskLockState(const stddisk& disk) {
  std::uint32_t state = 0;
  if (disk.ordinaryLocks) state |= volumeLockOrdinary;
  if (disk.isWriteLocked) state |= volumeLockWrite;
  return state;
}

bool lockDiskVolume(stddisk* disk, std::uint32_t mask) {
  if (!disk) return false;
  if (!getDiskLockState(*disk) && !lockAgainstOthers(*disk)) return false;
  {
    DiskModelGuard guard;  // notices ask for the state
    if (mask & volumeLockOrdinary) ++disk->ordinaryLocks;
    if (mask & volumeLockWrite) disk->isWriteLocked = true;
  }
  holder* root = disk->getRootHolder();
  if (!root || root->lockVolume(mask, true)) return true;
  // Also takes the count back and, if this was the first lock, the one that keeps others away.
  std::ignore = unlockDiskVolume(disk, mask);
  return false;
}

Common::Error unlockDiskVolume(stddisk* disk, std::uint32_t mask) {
  if (!disk || !getDiskLockState(*disk)) return {};
  {
    DiskModelGuard guard;
    if (mask & volumeLockOrdinary && disk->ordinaryLocks) --disk->ordinaryLocks;
    if (mask & volumeLockWrite) disk->isWriteLocked = false;
  }
  Common::Error first;
  // Only what the disk no longer holds goes on to the volume. After one of two ordinary locks is
  // released, the count is 1, the mask becomes 0 and the volume keeps its lock.
  if (holder* root = disk->getRootHolder()) first = root->unlockVolume(mask & ~getDiskLockState(*disk));
  // The flag is cleared even if the release fails, so a later unlock doesn't repeat it.
  if (!getDiskLockState(*disk) && std::exchange(disk->isLockHeld, false)) keepFirst(first, disk->unlock());
  return first;
}

bool lockDiskVolumes(stddisk& disk, std::uint32_t mask, bool& failed, bool checkOnly, std::uint32_t exceptHolder) {
  failed = false;
  for (holder* item = disk.holders.head; item && !failed; item = item->link.next) {
    if (!item->volume || item->getId() == exceptHolder || item->lockVolume(mask, false)) continue;
    failed = true;
  }
  if (failed || checkOnly) std::ignore = unlockDiskVolumes(disk, mask, exceptHolder);
  return !failed;
}

Common::Error unlockDiskVolumes(stddisk& disk, std::uint32_t mask, std::uint32_t exceptHolder) {
  Common::Error first;
  for (holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->getId() != exceptHolder) keepFirst(first, item->unlockVolume(mask));
  }
  return first;
}

// Never answers with the given disk itself, so its callers don't lock that one twice.
static stddisk* findDiskWithLoader(const stddisk& disk) {
  constexpr std::uint8_t firstHardDisk = 0x80;
  const lu_computer* computer = disk.getComputer();
  for (stddisk* other = computer ? computer->firstDisk : nullptr; other; other = other->next) {
    if (other != &disk && other->bios().number == firstHardDisk && other->hasAdvancedBootRecord()) return other;
  }
  return nullptr;
}

bool lockDiskAndBootDisk(stddisk& disk, std::uint32_t mask) {
  if (!lockDiskVolume(&disk, mask)) return false;
  stddisk* bootDisk = findDiskWithLoader(disk);
  if (!bootDisk || lockDiskVolume(bootDisk, mask)) return true;
  std::ignore = unlockDiskVolume(&disk, mask);
  return false;
}

Common::Error unlockDiskAndBootDisk(stddisk& disk, std::uint32_t mask) {
  // Without such a disk this passes null, which unlockDiskVolume takes as nothing to do.
  Common::Error first = unlockDiskVolume(findDiskWithLoader(disk), mask);
  keepFirst(first, unlockDiskVolume(&disk, mask));
  return first;
}

bool lockVolumeOfComputer(lu_computer& computer, bool lock, std::uint32_t mask) {
  std::uint32_t volume = 0;
  if (computer.getVolumeNumberOfPath(u"/", volume).failed() || volume == 0) return true;
  for (holder* item = nextHolder(nullptr, &computer); item; item = nextHolder(item, &computer)) {
    if (!item->volume || item->volume->getVolumeNumber() != volume) continue;
    // The first holder with that volume number decides; further ones aren't looked at.
    return lock ? item->lockVolume(mask, false) : item->unlockVolume(mask).ok();
  }
  return true;
}
