/*
 * Stands between the engine and the application: the engine's questions and reports arrive here
 * and go on to virtual methods of FXQLuApp. Some are answered on the spot, namely when the user
 * has given up or the disk makes asking pointless. Progress takes one of two ways, by whether a
 * commit is running. begin() has to precede each commit, since it clears the earlier giving up and
 * the kept result.
 */
#include "app/application/fxq_lu_app_commit.h"

#include "app/application/fxq_lu_app.h"
#include "app/recovery/search_region.h"
#include "fdisk/simple_disk.h"

Processor::InterfaceRef FXQLuAppCommit::queryInterface(std::uint32_t id) {
  const Processor::InterfaceRef found = CommitImpl::queryInterface(id);
  return found ? found : Processor::findInterface<Processor::Serializer>(this, id);
}

std::uint32_t FXQLuAppCommit::run(std::uint32_t (*function)(void*), void* argument) {
  std::uint32_t result = 0;
  // The result is written through a reference to a local, so executeForEngine() has to be done
  // before this returns. It stays 0 if the function never runs.
  app_.executeForEngine([&] { result = function(argument); });
  return result;
}

bool FXQLuAppCommit::commit(LuProcessor::Review review) { return app_.runCommit(review); }
void FXQLuAppCommit::finish() { app_.finishCommit(); }

void FXQLuAppCommit::begin() {
  // Only the giving up is forgotten; writtenDisks_ stays until setWrittenDisks() replaces it.
  hasGivenUp_ = false;
  resetCommit();
}

ErrorAnswer FXQLuAppCommit::onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                          std::uint32_t count, const Common::Error& error) {
  // With disk 1 as the only written one, a failed read of disk 2 is aborted without a question,
  // but a failed write to it is still asked about. With an empty set this is false for every disk.
  const bool isOnlyRead = !writtenDisks_.empty() && !writtenDisks_.contains(disk);
  if (hasGivenUp_ || (isOnlyRead && operation == static_cast<std::uint32_t>(IoOp::Read))) return errorAbort;
  if (isUnplugged(disk)) return errorAbort;  // nothing helps, and the end of the commit tells of it
  const ErrorAnswer answer = app_.askDiskIoError(disk, operation, sector, count, error);
  // Outside a commit an abort counts for this one error only, and the next is asked about again.
  hasGivenUp_ = app_.isCommitting() && answer == errorAbort;
  if (hasGivenUp_) cancel();  // the other disks aren't written either
  return answer;
}

VolumeLockAnswer FXQLuAppCommit::onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags,
                                                    const std::vector<OpenFiles>& files, const Common::Error& error) {
  return hasGivenUp_ ? lockFails : app_.askVolumeLocked(holderId, flags, files, error);  // it gives up only this step
}

DiskLockAnswer FXQLuAppCommit::onDiskLockFailed(std::uint32_t disk, Common::WStringView owner,
                                                const Common::Error& error) {
  if (hasGivenUp_) return diskLockCancels;
  const DiskLockAnswer answer = app_.askDiskLocked(disk, owner, error);
  // Within a commit, this answer also silences the later questions about disks and partitions.
  hasGivenUp_ = app_.isCommitting() && answer == diskLockCancels;
  return answer;
}

Common::WString FXQLuAppCommit::getLockOwnerName() { return app_.lockOwnerName(); }

void FXQLuAppCommit::onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total,
                                    std::uint32_t kind) {
  // During a commit the base class takes the progress, without the kind; otherwise it goes to the
  // wait window.
  app_.isCommitting() ? lockProgress(holderId, current, total) : app_.showLockProgress(holderId, current, total, kind);
}
void FXQLuAppCommit::onProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total) {
  app_.isCommitting() ? engineProgress(holderId, current, total)
                      : app_.showEngineProgress(holderId, running, current, total);
}

void FXQLuAppCommit::onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                             bool flag) {
  // The error is recorded before its message is made, so the commit has it by then.
  app_.recordError(disk, holderId, kind, error, flag);
  operationErrorMessage(disk, holderId, kind, error, flag);
}

void FXQLuAppCommit::onEvent(std::uint32_t kind) { app_.showOperationEvent(kind); }
void FXQLuAppCommit::onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes,
                                     std::int64_t savedBytes) {
  app_.showBytesProgress(done, total, bytes, savedBytes);
}

// refreshModel() runs a job of the engine, so it is posted for later and not called from within
// the engine's own notice.
void FXQLuAppCommit::onModelChanged() { app_.postChore(&app_, FXQLuApp::ID_REFRESH_MODEL, 0, true); }

bool FXQLuAppCommit::confirmOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted) {
  return app_.confirmExternalOperation(serial, current, wanted);
}
void FXQLuAppCommit::queryOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                                    std::uint64_t& duration) {
  app_.queryExternalOperation(serial, current, wanted, duration);
}
void FXQLuAppCommit::releaseOperation(std::uint32_t serial) { app_.releaseExternalOperation(serial); }
