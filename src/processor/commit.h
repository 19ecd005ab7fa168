// The run that carries out what was planned: its progress, its questions, and its end.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "processor/interface.h"
#include "processor/messenger.h"
#include "processor/progress.h"
#include "processor/protected_object.h"

namespace Processor {

class ProgressCommit : public DefineInterface<0x20A78610, ProgressHandler> {};

class Commit : public DefineInterface<0x2CF68610, ProgressCommit> {
 public:
  virtual bool canCommit() = 0;
  virtual void finish() = 0;
  /// Asks the run to stop at the next safe place.
  virtual void cancel() = 0;
  virtual void addListener(CountedPtr<ProgressHandler> listener) = 0;
  virtual void removeListener(ProgressHandler* listener) = 0;
  virtual bool isCancelled() = 0;
};

/// Gathers the progress of a commit and asks its questions.
class ProgressCommitImpl : public virtual ProgressCommit, public virtual Progress, public ProtectedObject {
 public:
  /// Hands the change to handleProgress, without holding the lock.
  void setProgress(const ProgressState& change);
  /// Every field as it was reported last.
  ProgressState getProgress() const;

  void setHandler(CountedPtr<Messenger> handler);
  CountedPtr<Messenger> getHandler() const;
  /// The button that was pressed; 0 when there is nobody to ask.
  std::uint32_t callHandler(const MessageRecord& message);

  bool report(const Report& report) override;

 private:
  ProgressState state_;
  CountedPtr<Messenger> handler_;
};

enum CommitResult : std::uint32_t { commitCancelled = 4, commitDone = 5, commitFailed = 6 };

/// Tells its listeners about every change.
class CommitImpl : public ProgressCommitImpl, public virtual Commit {
 public:
  InterfaceRef queryInterface(std::uint32_t id) override;
  const MetaClass& getMetaClass() const override;

  void handleProgress(const ProgressState& state) override;

  bool canCommit() override { return true; }
  void finish() override {}
  void cancel() override;
  void addListener(CountedPtr<ProgressHandler> listener) override;
  /// A listener that is being told something at the moment may still be told it to the end.
  void removeListener(ProgressHandler* listener) override;
  bool isCancelled() override { return cancelled_; }

  virtual std::uint32_t getResultState() { return commitDone; }

 protected:
  /// For a commit that runs again.
  void clearCancelled() { cancelled_ = false; }

 private:
  std::vector<CountedPtr<ProgressHandler>> listeners() const;

  std::vector<CountedPtr<ProgressHandler>> listeners_;
  std::atomic<bool> cancelled_{false};
};

}  // namespace Processor
