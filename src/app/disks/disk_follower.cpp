/*
 * Brings the engine's notices of changed disks to the browser: the listener starts an engine job,
 * which reads the computer anew if there was a change, and posts the result back to be shown.
 */
#include "app/disks/disk_follower.h"

#include "engine/lu_api.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/callback_handler.h"

class DiskFollower::Listener final : public Processor::Implement<LuProcessor::Callback> {
 public:
  explicit Listener(const Processor::CountedPtr<FXQLuBrowser>& browser) : browser_(browser) {}

  void onModelChanged() override {
    FXQuorvexApp* app = FXQuorvexApp::instance();
    app->runEngineJob({}, [app, browser = browser_] {
      // One change is often told several times.
      if (!handleDeviceChange()) return;
      // The capture calls readComputer() here, still within the job; only setComputer() waits for
      // the posted call.
      app->postCall([browser, computer = FXQLuBrowser::readComputer()] { browser->setComputer(computer); });
    });
  }

 private:
  const Processor::CountedPtr<FXQLuBrowser> browser_;
};

DiskFollower::DiskFollower(const Processor::CountedPtr<FXQLuBrowser>& browser)
    : listener_(Processor::makeCounted<Listener>(browser)) {
  listener_->registerCallback();
  listener_->onModelChanged();  // there may have been changes before
}

DiskFollower::~DiskFollower() { listener_->unregisterCallback(); }
