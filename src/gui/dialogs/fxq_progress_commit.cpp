#include "gui/dialogs/fxq_progress_commit.h"

#include <atomic>
#include <exception>

#include "gui/frame/fx_quorvex_app.h"
#include "texts/commit.h"

FXQProgressCommitDialog::FXQProgressCommitDialog(FXApp* app, Processor::CountedPtr<Processor::Commit> commit)
    : FXQPendingDialog(dialogOwner(app, app->getMainWindow())), commit_(std::move(commit)) {}

FXQProgressCommit::FXQProgressCommit(FXQuorvexApp* app, Processor::CountedPtr<Processor::Commit> commit,
                                     MakeDialog makeDialog)
    : app_(app), commit_(std::move(commit)), makeDialog_(std::move(makeDialog)) {}

FXQProgressCommit::~FXQProgressCommit() {
  if (dialog_) closeDialog();
}

void FXQProgressCommit::handleProgress(const Processor::ProgressState& state) {
  {
    // The writing must neither wait for the screen nor flood it: what comes meanwhile is shown together.
    const std::lock_guard lock(lock_);
    news_.merge(state);
    if (std::exchange(posted_, true)) return;
  }
  app_->postCall([self = Processor::CountedPtr<FXQProgressCommit>::share(this)] { self->takeOver(); });
}

void FXQProgressCommit::takeOver() {
  Processor::ProgressState news;
  {
    const std::lock_guard lock(lock_);
    std::swap(news, news_);
    posted_ = false;
  }
  if (dialog_) dialog_->showProgress(news);
}

void FXQProgressCommit::showDialog() {
  app_->executeChore([this] { openDialog(); });
}

void FXQProgressCommit::closeDialog() {
  app_->executeChore([this] { destroyDialog(); });
}

void FXQProgressCommit::openDialog() {
  if (dialog_) return;
  dialog_ = makeDialog_ ? makeDialog_() : std::make_unique<FXQProgressCommitDialog>(app_, commit_);
  dialog_->setText(catalogueTexts[Text::preparingChanges]);
  dialog_->open();
}

void FXQProgressCommit::run(std::function<void()> work) {
  struct Outcome {
    std::exception_ptr error;
    std::atomic<bool> done = false;
  };
  const auto outcome = std::make_shared<Outcome>();
  showDialog();
  // Without a text of its own: the wait window would hold back the dialog's Cancel.
  app_->runEngineJob({}, [app = app_, outcome, work = std::move(work)] {
    try {
      work();
    } catch (...) {
      outcome->error = std::current_exception();
    }
    outcome->done = true;
    app->wakeEventLoop();
  });
  while (!outcome->done) app_->runOneEvent();
  closeDialog();
  if (outcome->error) std::rethrow_exception(outcome->error);
}
