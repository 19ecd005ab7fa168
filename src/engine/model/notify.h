// Questions and notices that the model sends to whoever uses it.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/text.h"

class stddisk;
struct OpenFiles;

// Change notices. Inside a batch they are held back; the outermost end sends one.
void changeNotifyBatch(int begin);
void endChangeNotifyBatch();
void disableChangeNotify();
void notifyModelChanged();
/// -1: off.
int getChangeNotifyDepth();
extern std::atomic<bool> deviceChangeFlag;

/// Holds notices back while it lives, also when something is thrown.
class ChangeNotifyBatch {
 public:
  ChangeNotifyBatch() { changeNotifyBatch(1); }
  ~ChangeNotifyBatch() { endChangeNotifyBatch(); }
  ChangeNotifyBatch(const ChangeNotifyBatch&) = delete;
  ChangeNotifyBatch& operator=(const ChangeNotifyBatch&) = delete;
};

// Hooks; null: none. One that throws counts as having given no answer.

enum ErrorAnswer : std::uint32_t { errorAbort = 1, errorIgnore = 2, errorIgnoreAll = 3, errorRetry = 5 };
using ErrorCallBackHook = std::uint32_t (*)(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                            std::uint32_t count, const Common::Error& error);
void setErrorCallBackHook(ErrorCallBackHook hook);
ErrorCallBackHook getErrorCallBackHook();
std::uint32_t callErrorCallBackHook(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                    std::uint32_t count, const Common::Error& error);

enum VolumeLockAnswer : std::uint32_t {
  lockFails = 1,
  lockIsSkipped = 3,
  lockIsPutOff = 4,
  lockIsRetried = 5,
  volumeIsDismounted = 6
};
using VolumeLockFailedHook = std::uint32_t (*)(std::uint32_t holderId, std::uint32_t flags,
                                               const std::vector<OpenFiles>& files, const Common::Error& error);
void setVolumeLockFailedHook(VolumeLockFailedHook hook);
VolumeLockFailedHook getVolumeLockFailedHook();
std::uint32_t callVolumeLockFailedHook(std::uint32_t holderId, std::uint32_t flags, const std::vector<OpenFiles>& files,
                                       const Common::Error& error);

/// Kind 0 ends a series.
using LockNotifyHook = void (*)(std::uint32_t id, std::uint32_t current, std::uint32_t total, std::uint32_t kind);
void setLockNotifyHook(LockNotifyHook hook);
LockNotifyHook getLockNotifyHook();
void callLockNotifyHook(std::uint32_t id, std::uint32_t current, std::uint32_t total, std::uint32_t kind);

using ChangeNotifyHook = std::uint64_t (*)();
void setChangeNotifyHook(ChangeNotifyHook hook);
ChangeNotifyHook getChangeNotifyHook();

enum DiskLockAnswer : std::uint32_t { diskLockCancels = 1, diskLockIsSkipped = 2, diskLocksAreSkipped = 3 };
using DiskLockFailedHook = std::uint32_t (*)(std::uint32_t disk, const char16_t* owner, const Common::Error& error);
void setDiskLockFailedHook(DiskLockFailedHook hook);
DiskLockFailedHook getDiskLockFailedHook();
std::uint32_t callDiskLockFailedHook(std::uint32_t disk, const char16_t* owner, const Common::Error& error);

/// The name under which the program takes its locks.
using LockQueryHook = Common::WString (*)(std::uint32_t value);
void setLockQueryHook(LockQueryHook hook);
LockQueryHook getLockQueryHook();
Common::WString callLockQueryHook(std::uint32_t value);

/// State 1 starts, 0 ends.
using SnapshotEventHook = void (*)(std::uint32_t id, void* snapshot, std::uint8_t state);
void setSnapshotEventHook(SnapshotEventHook hook);
SnapshotEventHook getSnapshotEventHook();
void notifySnapshotEvent(std::uint32_t id, void* snapshot, std::uint8_t state);

/// Whether one file system fills the whole disk.
using DiskPredicateHook = bool (*)(stddisk& disk);
void setDiskPredicateHook(DiskPredicateHook hook);
/// False without a hook.
bool holdsWholeDiskFileSystem(stddisk& disk);
/// Starts the notices and sets the test for whole-disk file systems to the recognition's own.
void installDiskModelHooks();
void clearDiskModelHooks();
