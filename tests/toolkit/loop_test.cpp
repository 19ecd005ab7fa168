// The event loop: chores, time-outs, errors and the update pass.
#include <stdexcept>
#include <thread>

#include "common/threads.h"
#include "platform/toolkit/fx_button.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

using Heard = std::vector<std::pair<unsigned, unsigned>>;

class LoopTest : public WindowTest {};

TEST_F(LoopTest, ChoresAndTimeoutsComeOnceAndEndWithTheirTarget) {
  auto target = std::make_unique<Listener>();
  Listener other;
  app.addChore(target.get(), 1);
  const FXChore dropped = app.addChore(target.get(), 2);
  app.addTimeout(target.get(), 3, 1);
  const FXTimeout stopped = app.addTimeout(target.get(), 4, 1);
  app.removeChore(dropped);
  EXPECT_EQ(app.removeTimeout(stopped), 0u);
  while (target->heard.size() < 2) app.runOneEvent();
  EXPECT_EQ(target->heard, (Heard{{SEL_CHORE, 1}, {SEL_TIMEOUT, 3}}));

  app.addChore(target.get(), 5);
  app.addTimeout(target.get(), 6, 1);
  target.reset();
  app.addTimeout(&other, 7, 5);
  while (other.heard.empty()) app.runOneEvent();
}

TEST_F(LoopTest, AnErrorLeavesTheLoopAndTheLoopGoesOn) {
  Listener target;
  target.answer = [&](unsigned, unsigned id, void*) -> long {
    if (id == 2) return 1;
    throw std::runtime_error(std::to_string(id));
  };
  for (const unsigned id : {1, 2, 3}) app.addChore(&target, id);
  std::string errors;
  while (target.heard.size() < 3) {
    try {
      app.runOneEvent();
    } catch (const std::runtime_error& error) {
      errors += error.what();
    }
  }
  EXPECT_EQ(errors, "13");
}

TEST_F(LoopTest, AnObjectLeftToQtIsDeletedByPumpingAlone) {
  Listener target;
  bool gone = false;
  auto* object = new QObject;
  QObject::connect(object, &QObject::destroyed, [&] { gone = true; });
  target.answer = [&](unsigned, unsigned, void*) {
    object->deleteLater();
    return 1;
  };
  app.addTimeout(&target, 1, 0);
  while (target.heard.empty()) app.runOneEvent();
  pump();
  EXPECT_TRUE(gone);
}

TEST_F(LoopTest, AnIdleProgramSleeps) {
  struct Button : FXButton {
    using FXButton::FXButton;
    void paint(FXDC& dc, const FXRectangle& area) override {
      FXButton::paint(dc, area);
      painted = true;
    }
    bool painted = false;
  };
  Listener target;
  FXTopWindow window(&app, u"Idle", DECOR_TITLE, {0, 0, 200, 100});
  auto* button = new Button(&window, u"Button", nullptr, &target, 1);
  open(window);
  while (!button->painted) app.runOneEvent();
  pump();
  target.heard.clear();
  int turns = 0;
  bool late = false;
  target.answer = [&](unsigned type, unsigned, void*) { return late = late || type == SEL_TIMEOUT; };
  app.addTimeout(&target, 9, 500);
  while (!late) {
    app.runOneEvent();
    ++turns;
  }
  EXPECT_LT(turns, 10);
  EXPECT_LT(target.heard.size(), 5u);
}

TEST_F(LoopTest, OtherThreadsEndTheWait) {
  std::atomic<bool> done = false;
  std::thread thread([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    done = true;
    app.wakeEventLoop();
  });
  while (!done) app.runOneEvent();
  thread.join();
}

}  // namespace
