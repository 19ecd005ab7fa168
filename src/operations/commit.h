// The commit of the queued operations: its progress, its questions, and how it ended.
#pragma once

#include "common/catalogue.h"
#include "operations/callback_delegator.h"
#include "operations/operation_texts.h"
#include "processor/commit.h"

namespace LuProcessor {

class Commit : public Processor::DefineInterface<0x2CF68464, Processor::Commit, Callback> {
 public:
  /// Writes what is going to be done into operationTexts(), and takes the engine's reports if nobody else does. False
  /// when nothing is queued, as after a disk went away. Nothing is written yet: that is lu_api_commit's task.
  virtual bool commit(Review review = Review::queue) = 0;
  /// The first thing that went wrong since commit().
  virtual Common::Error getError() const = 0;
  virtual void setError(const Common::Error& error) = 0;
  /// For a message; both are empty without an error.
  virtual void describeError(Processor::String& caption, Processor::String& text, const Common::Error& error) const = 0;
  /// Whether the engine's current computer can be used, after it was opened with this error. If not, the user is told
  /// why, and the computer is closed when that is wanted.
  virtual bool reportResult(const Common::Error& error, bool closes) = 0;
};

/// One object serves for all commits of a program. What it publishes is in Processor::ProgressState.
class CommitImpl : public CallbackDelegator, public Processor::CommitImpl, public virtual Commit {
 public:
  Processor::InterfaceRef queryInterface(std::uint32_t id) override;
  const Processor::MetaClass& getMetaClass() const override;

  /// A target that is a commit as well does all of this in its place.
  bool commit(Review review = Review::queue) override;
  bool canCommit() override { return true; }
  void finish() override;
  /// The engine stops before its next operation.
  void cancel() override;
  bool isCancelled() override;
  /// For a new run: no error, not cancelled, no time passed.
  void resetCommit();

  Common::Error getError() const override;
  /// Keeps the first error.
  void setError(const Common::Error& error) override;
  void describeError(Processor::String& caption, Processor::String& text, const Common::Error& error) const override;
  bool reportResult(const Common::Error& error, bool closes) override;
  /// Call it when lu_api_commit is back: not every failure is reported while it runs.
  void keepEngineError();
  /// One of Processor::CommitResult.
  std::uint32_t getResultState() override;

  // Reports of the engine.
  ErrorAnswer onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
                            const Common::Error& error) override {
    return diskIoErrorMessage(disk, operation, sector, count, error);
  }
  void onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total, std::uint32_t) override {
    lockProgress(holderId, current, total);
  }
  void onProgress(std::uint32_t holderId, bool, std::uint32_t current, std::uint32_t total) override {
    engineProgress(holderId, current, total);
  }
  void onEvent(std::uint32_t kind) override { operationStarted(kind); }
  void onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
               bool flag) override {
    operationErrorMessage(disk, holderId, kind, error, flag);
  }
  void onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes) override {
    bytesProgress(done, total, bytes, savedBytes);
  }

 protected:
  // What the reports are turned into.
  void lockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total);
  void engineProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total);
  void operationStarted(std::uint32_t kind);
  void bytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::int64_t savedBytes);
  /// Asks what to do about the sector.
  ErrorAnswer diskIoErrorMessage(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector, std::uint32_t count,
                                 const Common::Error& error);
  /// Keeps and logs it.
  void operationErrorMessage(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind, const Common::Error& error,
                             bool flag);

 private:
  void publishStep(TextId pattern, std::uint32_t holderId, std::uint32_t current, std::uint32_t total,
                   std::uint32_t flags);

  Common::Error firstError_;
  bool registeredItself_ = false;
  std::uint64_t startTime_ = 0, lastSampleTime_ = 0;  // in milliseconds
  std::uint64_t lastBytesProcessed_ = 0;
};

}  // namespace LuProcessor
