/*
 * Takes a backup from the selection to the written archive. attach has a LuBackupPrepareLoop
 * describe the selection to a builder and keeps the disks' layouts and the locked volumes. commit
 * attaches first if that wasn't done, compares the tables with those layouts, lets the builder
 * write and then resets everything. A disk that was lost or changed, or a volume that can't be
 * locked again, sets hasLostDisk_, which keeps commit from writing.
 */
#include "engine/backup/lu_backup.h"

#include "common/trace.h"
#include "engine/archive/archive_computer.h"
#include "engine/backup/backup_loops.h"
#include "engine/command_codes.h"
#include "engine/hooks.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/smart_op_disk.h"
#include "engine/model/table_io.h"
#include "engine/queue/commit.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "resizer/errors.h"
#include "texts/engine_errors.h"

using Common::Error;

namespace {

class CommitBuilderCallbackType : public BackupImageBuilder::CommitCallback {
 public:
  void notify(std::uint32_t kind, std::uint32_t) override {
    if (kind == BackupImageBuilder::itemIsDisk) Engine::callEventHook(EngineCommand::setDiskLevel);
    if (kind == BackupImageBuilder::itemIsPartition) Engine::callEventHook(EngineCommand::setPartitionLevel);
  }
};

class OpBuilderCallbackType : public BackupImageBuilder::CommitCallback {
 public:
  explicit OpBuilderCallbackType(EngineState& state) : state_(state) {}
  void notify(std::uint32_t kind, std::uint32_t id) override {
    stddisk* disk = kind == BackupImageBuilder::itemIsDisk ? findDiskByNumber(id) : nullptr;
    const holder* partition = kind == BackupImageBuilder::itemIsPartition ? findHolderById(id) : nullptr;
    if (disk) queueDiskBackupOperation(state_, *disk);
    if (partition) queuePartitionBackupOperation(state_, *partition);
  }

 private:
  EngineState& state_;
};

}  // namespace

static void unlockPartitions() {
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    traceText(3, item->unlockVolume(volumeLockOrdinary));
  }
}

void lu_backup::drop() {
  // The builder goes before the former settings, which it may still refer to.
  if (ownsBuilder) delete builder_;
  builder_ = nullptr;
  formerSettings_.reset();
  disks_.clear();
  volumes_.clear();
  hasLostDisk_ = false;
}

void lu_backup::setSettings(BackupSettings* settings) {
  // Without this check the same object would be freed at the end of the method while still in use.
  if (settings_.get() == settings) return;
  std::unique_ptr<BackupSettings> former(settings_.release());
  settings_.reset(settings);
  if (builder_ && settings) {
    builder_->setSettings(*settings);
    formerSettings_.reset();
  } else if (builder_ && former) {
    // The builder still refers to the old settings when none replace them, so they are kept until
    // drop or until new ones arrive.
    formerSettings_ = std::move(former);
  }
}

void lu_backup::loseDisk(const stddisk& disk) {
  // The pointer is removed so that findChangedTables doesn't follow it later. A disk that the
  // builder wasn't told of leaves the flag alone.
  hasLostDisk_ |= std::erase_if(disks_, [&](const auto& told) { return told.first == &disk; }) != 0;
}

void lu_backup::findChangedTables() {
  for (const auto& [disk, layout] : disks_) {
    if (!isArchiveDisk(disk) && !isLayoutOnDisk(*disk, layout)) hasLostDisk_ = true;
  }
}

void lu_backup::lockAgain() {
  for (const VolHandlerPtr& volume : volumes_) {
    if (hasLostDisk_) return;
    hasLostDisk_ = volume && volume->lock(volumeLockOrdinary, volume->getHolderId(), false).failed();
  }
}

void lu_backup::attach(EngineState& state, BackupImageBuilder* builder) {
  if (!builder) {
    state.lastError = engineFailure(EngineError::noBackupBuilder);
    return;
  }
  // Attaching the same builder again keeps what was noted and adds to it.
  if (builder_ != builder) drop();
  builder_ = builder;
  // The settings go in before the loop is made, as its constructor already asks the builder for
  // the target.
  if (settings_) builder->setSettings(*settings_);
  LuBackupPrepareLoop loop(state, *builder, forSnapshots.get());
  loop.run();
  // A disk noted before keeps its first layout.
  for (stddisk* disk : loop.disks) disks_.try_emplace(disk, duplicateLayout(disk->getLayout(), *disk));
  volumes_.insert(volumes_.end(), loop.volumes.begin(), loop.volumes.end());
  state.lastError = loop.error;
  if (loop.error.ok()) return;
  // This deletes an owned builder, so the caller's pointer must not be used after a failed attach.
  drop();
  unlockPartitions();
}

void lu_backup::commit(EngineState& state, BackupImageBuilder* builder) {
  if (!builder || (builder_ && builder_ != builder)) {
    state.lastError = engineFailure(EngineError::noBackupBuilder);
    if (ownsBuilder) delete builder;
    return reset();
  }
  if (!builder_) attach(state, builder);
  findChangedTables();
  if (hasLostDisk_) state.lastError = engineFailure(EngineError::backupFailed);
  // After a failed attach the builder may be gone; the error keeps it from being called.
  if (state.lastError.ok()) {
    const AskAboutFailedSectors asking;  // zeros in their place would be restored one day
    CommitBuilderCallbackType callback;
    const Error reason = builder->commit(state.cancelRequested, callback, Engine::getResizerCallback());
    // A canceled commit calls no error hook and leaves lastError as it was.
    if (reason.failed() && reason.code() != resizer::ErrorCode::canceled) {
      Engine::callErrorHook(0, 0, EngineCommand::commitBackup, reason);
      state.lastError = engineFailure(EngineError::backupFailed, reason);
    } else if (reason.ok() && !listGivenUpReads().empty()) {
      state.lastError = engineFailureSaying(Text::backupLacksData, EngineError::backupFailed, nullptr);
      state.lastError.setField(resizer::allIsWrittenField, std::int64_t{1});
      adviseOnGivenUpReads(state.lastError, {});
      Engine::callErrorHook(0, 0, EngineCommand::commitBackup, state.lastError);
    }
  }
  reset();
}

void lu_backup::createOperations(EngineState& state, bool isShown) {
  // Earlier records go first, so showing the summary twice doesn't double them.
  discardDescription(state);
  if (isShown && builder_) {
    OpBuilderCallbackType callback(state);
    builder_->enumerateItems(callback);
  } else if (isShown) {
    LuBackupOpLoop(state).run();
  }
  hasOperations = isShown;
}

void lu_backup::reset() {
  // The builder is dropped before the unlocking, because locked partitions must stay locked until
  // it is done.
  drop();
  settings_.reset();
  unlockPartitions();
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) disk->level = 0;
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) item->setLevel(0);
}
