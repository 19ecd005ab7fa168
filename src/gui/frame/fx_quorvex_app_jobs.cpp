// Jobs of the engine's thread, and the window that is shown while the user waits for one.
#include <filesystem>

#include "gui/frame/engine_thread.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/frame/fxq_splash_dialog.h"
#include "platform/linux/voltrax.h"
#include "platform/toolkit/fx_wstring.h"
#include "processor/message_format.h"
#include "texts/dialogs.h"

/// Somebody who waits for a job. The last one made is in view.
struct FXQuorvexApp::Wait {
  Wait(FXQuorvexApp& owner, Common::WStringView why, bool leave, std::shared_ptr<EngineJob> what)
      : app(owner), text(why), mayLeave(leave), job(std::move(what)) {
    app.waits_.push_back(this);
    app.beginWaitCursor();
    // Waits nest when an event during one starts another. The outermost makes the window and the
    // inner ones share it. It is modal from the start, so input is blocked even before it comes
    // into view.
    if (app.waits_.size() == 1) {
      app.waitWindow_ = app.isRunning() ? app.createWaitDialog() : app.createSplashDialog();
      app.waitWindow_->setCancel(&app, ID_LEAVE_WAIT);
      app.makeModal(app.waitWindow_.get());
    }
    if (app.waitTimer_ == 0 && !app.waitWindow_->shown()) app.delayWaitWindow();
  }
  ~Wait() {
    // Taking the last one is enough because waits are local variables of runEngineJob() and end in
    // the reverse order of their making. It must come before showWait(), which then puts the outer
    // wait's text and button back.
    app.waits_.pop_back();
    app.endWaitCursor();
    app.showWait();
    if (!app.waits_.empty()) return;
    app.waitTimer_ = app.removeTimeout(app.waitTimer_);
    app.waitWindow_.reset();
    app.hideProgressWindows();
  }

  bool hasBegun() const { return job->state != EngineJob::queued; }
  /// One that hasn't begun can always be taken back.
  bool canLeave() const { return mayLeave || !hasBegun(); }

  FXQuorvexApp& app;
  Common::WString text;  // what it began with, or what the job has reported since
  const bool mayLeave;
  const std::shared_ptr<EngineJob> job;
  // A wait begun inside an open dialog notes 1. A question raises the count to 2 and keeps the
  // wait window away; when it closes, 1 is no longer greater than 1 and the window may return.
  const int dialogs = app.dialogs_;  // those that were open when it began
  bool left = false;
};

bool FXQuorvexApp::runEngineJob(Common::WStringView text, std::function<void()> job, bool mayLeave) {
  auto record = std::make_shared<EngineJob>(std::move(job));
  if (text.empty()) {
    // The error travels as a call to the GUI thread. There it is thrown again inside runCall() and
    // reaches runOneEvent(), which shows it.
    engine_->post(record, [this, record] {
      // Nobody waits for it: its error is one like any other that a window meets.
      if (record->error) postCall([error = record->error] { std::rethrow_exception(error); });
    });
    return true;
  }
  if (engineTurn_) {
    // A job waits for this thread: another one would never come to its turn.
    record->work();
    return true;
  }
  const Wait wait(*this, text, mayLeave, record);
  // The loop below may be asleep in runOneEvent(), so the end of the job has to wake it.
  engine_->post(record, [this] { wakeEventLoop(); });
  for (bool begun = false; record->state != EngineJob::done && !wait.left && !exitRequested_;) {
    runOneEvent();
    // Once the job leaves the queue the window is brought up to date a single time: the text about
    // a hanging disk goes, and the cancel button is disabled if this job may not be left.
    if (!begun && wait.hasBegun()) {
      begun = true;
      showWait();
    }
  }
  // exit() ends the loop too, so false can come back without the user having cancelled.
  if (record->state != EngineJob::done) {
    record->left = true;
    engine_->withdraw(*record);
    return false;
  }
  if (record->error) std::rethrow_exception(record->error);
  return true;
}

// The order matters: engineTurn_ has no lock and belongs to the GUI thread, so other threads must
// stop at the test before it.
bool FXQuorvexApp::mayCallEngine() const { return engine_->isCurrent() || (isGuiThread() && engineTurn_); }

Common::WString FXQuorvexApp::describeLeftJob() const {
  // Only the last part of the path is shown: /dev/sda gives sda. An empty path gives an empty
  // text, and showWait() then keeps the wait's own.
  const std::string disk = std::filesystem::path(vxGetBusyDrive()).filename().string();
  if (disk.empty()) return {};
  return Processor::formatMessageArg(catalogueTexts[Text::diskDoesNotAnswerYet], Common::fromUtf8(disk)).toWString();
}

void FXQuorvexApp::showWait() {
  if (!waitWindow_ || waits_.empty()) return;
  const Wait& wait = *waits_.back();
  if (dialogs_ > wait.dialogs) return;  // one of them is a question in the middle of the job
  // A job that still queues behind one that hangs says what it is held up by. Once it has begun,
  // its own text counts.
  const Common::WString hanging = !wait.hasBegun() && engine_->hangs() ? describeLeftJob() : Common::WString();
  waitWindow_->setText(hanging.empty() ? wait.text : hanging);
  waitWindow_->enableCancel(wait.canLeave());
  // A running timer means that the delay isn't over, so only the contents change. The qualified
  // name bypasses any override of show() in the dialog's class.
  if (waitTimer_ == 0 && !waitWindow_->shown()) waitWindow_->FXTopWindow::show(PLACEMENT_SCREEN);
}

void FXQuorvexApp::delayWaitWindow() { waitTimer_ = addTimeout(this, ID_SHOW_WAIT, waitDelay_); }

long FXQuorvexApp::onShowWait(FXObject*, FXSelector, void*) {
  // Must be cleared first, since showWait() keeps the window hidden as long as a timer is set.
  waitTimer_ = 0;
  showWait();
  return 1;
}

long FXQuorvexApp::onLeaveWait(FXObject*, FXSelector, void*) {
  if (!waits_.empty() && waits_.back()->canLeave()) waits_.back()->left = true;
  return 1;
}

std::unique_ptr<FXQProgressDialog> FXQuorvexApp::createWaitDialog() {
  FXWindow* const front = getShownModalWindow();
  return std::make_unique<FXQProgressDialog>(front ? front : getRootWindow(), catalogueTexts[Text::readingDisks]);
}

std::unique_ptr<FXQProgressDialog> FXQuorvexApp::createSplashDialog() {
  const FXImage* const picture = loadImage("splash");
  // Without the picture the start gets the ordinary wait window.
  if (!picture) return createWaitDialog();
  return std::make_unique<FXQSplashDialog>(getRootWindow(), catalogueTexts[Text::readingDisks], picture);
}

static void show(FXQProgressBase& window, const WaitUpdate& update) {
  if (update.flags & WaitUpdate::hasTitle) window.setTitle(FXWString(update.title));
  if (update.flags & WaitUpdate::hasText) window.setText(FXWString(update.text));
  // An update with nothing but a text hides the bar, unless it carries keepsBar.
  if (update.flags & WaitUpdate::hasPercent) {
    window.setProgress(update.percent);
  } else if (!(update.flags & WaitUpdate::keepsBar)) {
    window.hideProgress();
  }
  // An icon wins when an update names both. Counts and intervals without their flag are passed as
  // 0, whatever the fields hold.
  if (update.flags & WaitUpdate::hasIcon) {
    window.setIcon(update.icon);
  } else if (update.flags & WaitUpdate::hasAnimation) {
    window.setAnimation(update.animation, update.flags & WaitUpdate::hasFrameCount ? update.frameCount : 0,
                        update.flags & WaitUpdate::hasInterval ? update.interval : 0);
  }
}

bool FXQuorvexApp::updateModalWait(const WaitUpdate& update) {
  executeChore([&] {
    if (waitWindow_) show(*waitWindow_, update);
    // Kept so that showWait() can put the latest text back after a question. While the job still
    // queues, a report can't be its own and must not replace its text.
    if (update.flags & WaitUpdate::hasText && !waits_.empty() && waits_.back()->hasBegun())
      waits_.back()->text = FXWString(update.text);
    if (update.flags & WaitUpdate::waitWindowOnly) return;
    for (FXQProgressBase* window : progressWindows_) {
      show(*window, update);
      // An update marked showsNothing still changes a hidden window's contents, but doesn't bring
      // it into view.
      if (!window->isEnabled() || window->isShown() || update.flags & WaitUpdate::showsNothing) continue;
      window->create();
      window->show();
    }
  });
  return true;
}

void FXQuorvexApp::hideProgressWindows() {
  for (FXQProgressBase* window : progressWindows_) window->hide();
}

int FXQuorvexApp::runModalForStub(FXWindow* window) {
  // A dialog counts as a window of the program's own: later waits get the ordinary window instead
  // of the start picture.
  setRunning();
  // The wait window makes room for a question, and comes back afterwards.
  struct Dialog {
    FXQuorvexApp& app;
    const int cursors = app.endWaitCursor(2);
    // Read before the constructor's body removes the timer, since members are initialised first.
    const bool isEarly = app.waitTimer_ != 0;  // the job may still be a short one
    explicit Dialog(FXQuorvexApp& owner) : app(owner) {
      ++app.dialogs_;
      app.waitTimer_ = app.removeTimeout(app.waitTimer_);
      if (app.waitWindow_) app.waitWindow_->hide();
      app.hideProgressWindows();
    }
    ~Dialog() {
      // The count must drop before showWait() compares it. A delay that was cut short starts anew,
      // and before showWait() as well, so that the window doesn't flash up for a job that is
      // nearly done.
      --app.dialogs_;
      app.beginWaitCursor(cursors);
      if (isEarly && !app.waits_.empty() && app.waitTimer_ == 0) app.delayWaitWindow();
      app.showWait();
    }
  } dialog{*this};
  return FXApp::runModalForStub(window);
}
