// Changes the type of the partition at sector 2048, through the application as every program of its kind uses it. Its
// argument says how the user may go on when the partition is in use: what the commit's target answers to query0().
#include <cstdlib>

#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"
#include "app/queue_new_type.h"
#include "gui/dialogs/fxq_message_box.h"

namespace {

class App : public FXQLuApp {
 public:
  using FXQLuApp::FXQLuApp;

 protected:
  std::uint32_t engineStartOptions() const override { return engineStartsWithoutDisks; }
};

class Ways final : public Processor::Implement<LuProcessor::Callback> {
 public:
  explicit Ways(std::uint32_t way) : way_(way) {}
  std::uint32_t query0() override { return way_; }

 private:
  const std::uint32_t way_;
};

void say(const char16_t* what, std::uint32_t code) {
  FXQMessageBox::show({.flags = FXQMessageBox::kindInformation, .text = FXWString::format(u"%s %X", what, code)});
}

}  // namespace

int main(int argc, char** argv) {
  App app(u"Salvadex", u"Quorvex");
  app.getCommit().setTarget(Processor::makeCounted<Ways>(argc > 1 ? std::atoi(argv[1]) : 0));
  app.init(argc, argv);
  app.create();
  if (app.openLocalComputer()) {
    Common::Error error;
    app.runEngineJob(u"Changing the type", [&] { error = queueNewType(); });
    error.failed() ? say(u"Not queued:", error.code()) : say(u"Committed:", app.commitPending());
  }
  app.destroy();
  return 0;
}
