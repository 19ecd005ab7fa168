// The event loop: chores, time-outs, errors and the update pass.
#include <stdexcept>
#include <thread>

#include "common/threads.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_text_field.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

using Heard = std::vector<std::pair<unsigned, unsigned>>;

class LoopTest : public WindowTest {};

// The first half checks order and removal: 2 and 4 were taken back, and 1 and 3 come once each.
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
  // Chore 5 and time-out 6 still point to the target that dies here; delivering either would use
  // freed memory. Time-out 7 is due later than 6, so once it is heard, both had their chance to
  // come.
  target.reset();
  app.addTimeout(&other, 7, 5);
  while (other.heard.empty()) app.runOneEvent();
}

// Chores 1 and 3 throw out of runOneEvent and 2 returns normally, so the collected texts make
// "13". The loop ends only if a thrown error uses up its chore and leaves those behind it in
// place.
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

// Qt holds back a deleteLater until control returns to a suitable level of its event loop. This
// handler runs without an outer exec(), so runOneEvent has to see to such deletions itself.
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
  // The first paint and the events after it belong to starting up; they have to be over before
  // turns are counted.
  open(window);
  while (!button->painted) app.runOneEvent();
  pump();
  target.heard.clear();
  int turns = 0;
  bool late = false;
  // Sets the flag at the time-out and answers 0 until then, so update messages before it count as
  // not handled.
  target.answer = [&](unsigned type, unsigned, void*) { return late = late || type == SEL_TIMEOUT; };
  app.addTimeout(&target, 9, 500);
  while (!late) {
    app.runOneEvent();
    ++turns;
  }
  // A loop that polls, or an update pass that sets off the next one, would turn far more often
  // during the wait. Of the four messages allowed at most, one is the time-out itself.
  EXPECT_LT(turns, 10);
  EXPECT_LT(target.heard.size(), 5u);
}

TEST_F(LoopTest, OtherThreadsEndTheWait) {
  std::atomic<bool> done = false;
  std::thread thread([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    // Set before the wake-up: the other way round, the loop could wake, still read false and go
    // back to sleep with nobody left to wake it.
    done = true;
    app.wakeEventLoop();
  });
  while (!done) app.runOneEvent();
  thread.join();
}

class OwnApp : public FXApp {
 public:
  using FXApp::FXApp;
  bool holdsKeys = false;
  int timesLoaded = 0;

 protected:
  // Returning true without calling the base keeps the key press from its widget; other events take
  // the usual way.
  bool dispatchEvent(QObject* receiver, QEvent* event) override {
    return (holdsKeys && event->type() == QEvent::KeyPress) || FXApp::dispatchEvent(receiver, event);
  }
  std::unique_ptr<FXImage> loadImageStub(std::string_view name, std::uint32_t options) override {
    // Counts names that are passed on to the base as well.
    ++timesLoaded;
    if (name != "own") return FXApp::loadImageStub(name, options);
    return std::make_unique<FXImage>(QImage(7, 5, QImage::Format_ARGB32));
  }
};
using OwnAppTest = WindowTestOf<OwnApp>;

TEST_F(OwnAppTest, SeesEventsFirstAndBringsItsPictures) {
  FXTopWindow window(&app, u"Own", DECOR_TITLE, {0, 0, 200, 100});
  auto* field = new FXTextField(&window, 20);
  open(window);
  QTest::keyClicks(field->widget(), "a");
  app.holdsKeys = true;
  QTest::keyClicks(field->widget(), "b");
  EXPECT_EQ(field->getText(), u"a");

  // The picture is kept after the first load, so asking again doesn't reach loadImageStub. Freeing
  // it drops the kept one, and the next request makes the count 2.
  ASSERT_TRUE(app.loadImage("own"));
  EXPECT_EQ(app.loadImage("own")->getWidth(), 7);
  EXPECT_EQ(app.timesLoaded, 1);
  app.freeImage(app.loadImage("own"));
  EXPECT_TRUE(app.loadImage("own"));
  EXPECT_EQ(app.timesLoaded, 2);
}

}  // namespace
