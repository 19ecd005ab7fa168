// Shows a running commit to the user.
#pragma once

#include <functional>
#include <mutex>

#include "gui/dialogs/fxq_pending_dialog.h"
#include "processor/commit.h"

class FXQuorvexApp;

/// A Cancel that the user has confirmed cancels the commit.
class FXQProgressCommitDialog : public FXQPendingDialog {
 public:
  FXQProgressCommitDialog(FXApp* app, Processor::CountedPtr<Processor::Commit> commit);
  void cancel() override { commit_->cancel(); }

 private:
  const Processor::CountedPtr<Processor::Commit> commit_;
};

/// A listener for the commit. Progress may come from any thread; it never waits for the windows.
class FXQProgressCommit final : public Processor::Implement<Processor::ProgressHandler> {
 public:
  using MakeDialog = std::function<std::unique_ptr<FXQPendingDialog>()>;

  /// Without a function it makes the usual dialog.
  FXQProgressCommit(FXQuorvexApp* app, Processor::CountedPtr<Processor::Commit> commit, MakeDialog makeDialog = {});
  ~FXQProgressCommit() override;

  void handleProgress(const Processor::ProgressState& state) override;

  // Any thread
  void showDialog();
  void closeDialog();

  // GUI thread
  void openDialog();
  void destroyDialog() { dialog_.reset(); }
  /// Runs the commit's work as a job of the engine, with the dialog over it, and throws its error here.
  void run(std::function<void()> work);
  /// Null while there is none.
  FXQPendingDialog* getDialog() const { return dialog_.get(); }

 private:
  void takeOver();

  FXQuorvexApp* const app_;
  const Processor::CountedPtr<Processor::Commit> commit_;
  const MakeDialog makeDialog_;
  std::unique_ptr<FXQPendingDialog> dialog_;
  std::mutex lock_;
  Processor::ProgressState news_;  // what the dialog doesn't show yet
  bool posted_ = false;
};
