/*
 * Keeps the hooks by which the model asks and informs its user, and counts the batches that hold
 * change notices back. Each call function passes askHook the hook, an answer for the case that
 * there is none, and the arguments. Change notices go through notifyModelChanged, which sends only
 * outside a batch. The file also brings the usual test for a file system on the whole disk, which
 * installDiskModelHooks sets as a hook.
 */
#include "engine/model/notify.h"

#include "engine/model/ask_hook.h"
#include "engine/model/stddisk.h"
#include "engine/model/vol_handler.h"
#include "resizer/foreign/lost_boot_record.h"
#include "resizer/recognition.h"

std::atomic<bool> deviceChangeFlag{false};

// Hooks are set by one thread and called from others.
static std::atomic<ErrorCallBackHook> errorCallBackHook{nullptr};
static std::atomic<VolumeLockFailedHook> volumeLockFailedHook{nullptr};
static std::atomic<LockNotifyHook> lockNotifyHook{nullptr};
static std::atomic<ChangeNotifyHook> changeNotifyHook{nullptr};
static std::atomic<DiskLockFailedHook> diskLockFailedHook{nullptr};
static std::atomic<LockQueryHook> lockQueryHook{nullptr};
static std::atomic<SnapshotEventHook> snapshotEventHook{nullptr};
static std::atomic<DiskPredicateHook> diskPredicateHook{nullptr};

void setErrorCallBackHook(ErrorCallBackHook hook) { errorCallBackHook = hook; }
ErrorCallBackHook getErrorCallBackHook() { return errorCallBackHook; }
void setVolumeLockFailedHook(VolumeLockFailedHook hook) { volumeLockFailedHook = hook; }
VolumeLockFailedHook getVolumeLockFailedHook() { return volumeLockFailedHook; }
void setLockNotifyHook(LockNotifyHook hook) { lockNotifyHook = hook; }
LockNotifyHook getLockNotifyHook() { return lockNotifyHook; }
void setChangeNotifyHook(ChangeNotifyHook hook) { changeNotifyHook = hook; }
ChangeNotifyHook getChangeNotifyHook() { return changeNotifyHook; }
void setDiskLockFailedHook(DiskLockFailedHook hook) { diskLockFailedHook = hook; }
DiskLockFailedHook getDiskLockFailedHook() { return diskLockFailedHook; }
void setLockQueryHook(LockQueryHook hook) { lockQueryHook = hook; }
LockQueryHook getLockQueryHook() { return lockQueryHook; }
void setSnapshotEventHook(SnapshotEventHook hook) { snapshotEventHook = hook; }
SnapshotEventHook getSnapshotEventHook() { return snapshotEventHook; }
void setDiskPredicateHook(DiskPredicateHook hook) { diskPredicateHook = hook; }

// Without an answer the operation is aborted, the most careful choice. The two questions about
// failed locks do likewise: they answer with lockFails and diskLockCancels.
std::uint32_t callErrorCallBackHook(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                    std::uint32_t count, const Common::Error& error) {
  return askHook<std::uint32_t>(errorCallBackHook, errorAbort, disk, operation, sector, count, error);
}

std::uint32_t callVolumeLockFailedHook(std::uint32_t holderId, std::uint32_t flags, const std::vector<OpenFiles>& files,
                                       const Common::Error& error) {
  return askHook<std::uint32_t>(volumeLockFailedHook, lockFails, holderId, flags, files, error);
}

void callLockNotifyHook(std::uint32_t id, std::uint32_t current, std::uint32_t total, std::uint32_t kind) {
  askHook(lockNotifyHook, 0, id, current, total, kind);
}

std::uint32_t callDiskLockFailedHook(std::uint32_t disk, const char16_t* owner, const Common::Error& error) {
  return askHook<std::uint32_t>(diskLockFailedHook, diskLockCancels, disk, owner, error);
}

Common::WString callLockQueryHook(std::uint32_t value) { return askHook(lockQueryHook, Common::WString(), value); }

void notifySnapshotEvent(std::uint32_t id, void* snapshot, std::uint8_t state) {
  askHook(snapshotEventHook, 0, id, snapshot, state);
}

// The depth has three kinds of value: -1 for off, 0 for notices that go out at once, and above
// that the number of open batches.
static constexpr int notificationsOff = -1;
static std::atomic<int> batchDepth{0};

int getChangeNotifyDepth() { return batchDepth; }
// Also forgets the batches that are open. Their ends find the notices off and don't count down.
void disableChangeNotify() { batchDepth = notificationsOff; }

void notifyModelChanged() {
  if (batchDepth == 0) askHook(changeNotifyHook, std::uint64_t{0});
}

// Two nested batches take the depth through 1, 2, 1 and 0, and the one notice goes out at 0,
// whether or not anything has changed. An end without a beginning leaves the depth at 0 and sends
// nothing.
void changeNotifyBatch(int begin) {
  if (batchDepth == notificationsOff) return;
  if (begin) {
    ++batchDepth;
  } else if (batchDepth > 0 && --batchDepth == 0) {
    notifyModelChanged();
  }
}

void endChangeNotifyBatch() { changeNotifyBatch(0); }

bool holdsWholeDiskFileSystem(stddisk& disk) {
  // Read once, so that the test and the call use the same pointer even if another thread changes
  // the hook in between.
  const DiskPredicateHook hook = diskPredicateHook;
  return hook && hook(disk);
}

static bool recogniseWholeDisk(stddisk& disk) {
  resizer::GenericPartitionInfo place;
  place.drive = &disk;
  place.sectorSize = disk.sectorSize();
  // The number of the last sector counts from 0, so the size is one more.
  place.size = disk.lastSector() + 1;
  place.candidates = resizer::allTypes;
  // One that is damaged, or newer than this program, is still somebody's.
  const std::uint32_t failure = resizer::ProbePartition(place).code();
  // The probe's errors don't rule a disk out, except for a wrong partition size. The tables are
  // looked at last, and only for a disk that was recognised: one with a partition in them doesn't
  // count as a single file system.
  return place.type != resizer::FSType::none && failure != resizer::ErrorCode::invalidPartitionSize &&
         !resizer::hasPartitionInTables(place);
}

void installDiskModelHooks() {
  // Turns notices on again after disableChangeNotify, and drops the count of batches still open,
  // so it belongs before the first batch.
  batchDepth = 0;
  setDiskPredicateHook(recogniseWholeDisk);
}
void clearDiskModelHooks() { setDiskPredicateHook(nullptr); }
