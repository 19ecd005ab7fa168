// The application frame: calls from other threads, the engine's jobs and the wait for them.
#include <unistd.h>

#include "common/error_codes.h"
#include "common/threads.h"
#include "gui/app_test.h"
#include "gui/frame/engine_thread.h"
#include "gui/frame/fxq_splash_dialog.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "toolkit/listener.h"

namespace {

// Work passes between threads here in both directions: chores and calls from elsewhere run in the
// GUI thread's event loop, and engine jobs run in order on a thread of their own while the caller
// waits or goes on. A wait keeps events flowing, holds input back from the start and shows its
// window after waitDelay_. App collects error codes instead of showing them. Because a waiting
// call blocks the test, what is to happen meanwhile is set up beforehand with timers or
// whenShown(), or done by the job itself.
class App : public FXQuorvexApp {
 public:
  App(Common::WStringView name, Common::WStringView vendor) : FXQuorvexApp(name, vendor) { waitDelay_ = 200; }
  bool handleError(const Common::Error& error) override {
    errors.push_back(error.code());
    return true;
  }
  Common::WString describeLeftJob() const override { return u"sda doesn't answer"; }

  std::vector<std::uint32_t> errors;
};

class FrameTest : public AppTestOf<App> {
 protected:
  void waitFor(const std::function<bool()>& what) {
    while (!what()) app.runOneEvent();
  }
  /// Calls the function as soon as the wait window is in view.
  void whenShown(std::function<void()> function) {
    // Polls with a timer, since the wait window may be the modal window for a while before it is
    // shown. There is one watcher, so a new call replaces the function of the last, and the call
    // has to come before the wait, which blocks.
    watcher_.answer = [this, function = std::move(function)](unsigned, unsigned, void*) {
      if (waitWindow() && waitWindow()->shown()) {
        function();
      } else {
        app.addTimeout(&watcher_, 1, 10);
      }
      return 1;
    };
    app.addTimeout(&watcher_, 1, 10);
  }
  FXQProgressDialog* waitWindow() const { return dynamic_cast<FXQProgressDialog*>(app.getModalWindow()); }

 private:
  Listener watcher_;
};

TEST_F(FrameTest, ChoresComeInOrderAndAgainWhenTheyArePutOff) {
  Listener target, other;
  int put = 0;
  std::string order;
  // Chore 1 returns 0 twice and goes to the end of the queue again. Posting 2 anew takes away the
  // earlier 2, and 3 is removed, which leaves 1, 4, 2. So 1 runs, then 4 and 2, then 1 two more
  // times: 14211.
  target.answer = [&](unsigned, unsigned id, void*) -> long {
    order += static_cast<char>('0' + id);
    return id == 1 && ++put < 3 ? 0 : 1;
  };
  std::thread([&] {
    for (const unsigned id : {1, 2, 3}) app.postChore(&target, id);
    app.postChore(&target, 4, 0, true);  // replaces none
    app.postChore(&target, 2, 0, true);  // replaces itself
    app.postChore(&other, 9);
  }).join();
  app.removeChores(&target, 3);
  waitFor([&] { return put == 3; });
  EXPECT_EQ(order, "14211");
  EXPECT_EQ(other.heard.size(), 1u);
}

TEST_F(FrameTest, ADestroyedTargetLosesItsChoresWithTheirData) {
  struct Data : FXQuorvexApp::choreParam {
    explicit Data(int& counter) : count(counter) {}
    ~Data() override { ++count; }
    int& count;
  };
  int deleted = 0;
  {
    Listener target;
    app.postChore(&target, 1, std::make_unique<Data>(deleted));
  }
  EXPECT_EQ(deleted, 1);
  pump();
}

TEST_F(FrameTest, ChoresFromBeforeTheSuperModeRunAfterIt) {
  Listener target;
  app.postChore(&target, 1);
  app.beginSuperMode();
  app.beginSuperMode();  // a second one loses nothing
  app.postChore(&target, 2);
  pump();
  // Chore 2 has run, while 1, posted before, is set aside until the mode has ended.
  EXPECT_EQ(target.heard.size(), 1u);
  app.endSuperMode();
  app.endSuperMode();
  pump();
  ASSERT_EQ(target.heard.size(), 2u);
  EXPECT_EQ(target.heard.back().second, 1u);
}

TEST_F(FrameTest, OtherThreadsGetTheResultOfACall) {
  std::atomic<int> result = 0;
  std::thread thread([&] {
    // Worked through: 42 from the GUI thread, plus 0 for the call that threw, plus 100 gives 142.
    // The error itself goes to handleError(), not to this thread.
    result = app.executeChore([&] { return app.isGuiThread() ? 42 : 0; });
    // An error is shown where it happens; the caller is released with the result that means nothing.
    result = result + app.executeChore([]() -> int { throw Common::ErrorRecord::create(7); });
    result = result + 100;
    app.postCall([&] { app.wakeEventLoop(); });
  });
  waitFor([&] { return result == 142; });
  thread.join();
  EXPECT_EQ(app.errors, std::vector<std::uint32_t>{7});
}

TEST(FrameEnd, ACallThatCannotRunAnyMoreReleasesItsThread) {
  std::atomic<std::uint32_t> code = 0;
  std::thread thread;
  Processor::CountedPtr<Processor::Messenger> messenger;
  {
    App app(u"Salvadex", u"Quorvex");
    messenger = app.getMessenger();
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    app.init(1, arguments);
    // Handles what is pending, so that an event seen by peekEvent() below can be taken for the
    // thread's call. The loop isn't run after that, and the call is still queued when app is
    // destroyed, which releases it with fileCancelled; otherwise join() would never return.
    app.runWhileEvents();
    thread = std::thread([&] {
      try {
        app.executeChore([] {});
      } catch (const Common::Error& error) {
        code = error.code();
      }
    });
    while (!app.peekEvent()) std::this_thread::yield();
  }
  thread.join();
  EXPECT_EQ(code, Common::ErrorCode::fileCancelled);
  EXPECT_EQ(messenger->askUser({}), 0u);
}

TEST_F(FrameTest, EngineJobsRunOneByOneOnTheirOwnThread) {
  EXPECT_FALSE(app.mayCallEngine());
  std::string order;
  for (const char letter : {'a', 'b'}) {
    // No title, so nobody waits for these jobs. The string they write to has to outlive them,
    // which the waiting job below sees to by running after them.
    app.runEngineJob(u"", [&, letter] { order += letter; });
  }
  const auto result = app.runEngineJob<int>(u"Reading", std::function<int()>([&] {
                                              order += app.mayCallEngine() ? 'c' : '-';
                                              // While the job waits, the GUI thread stands in for it, with jobs of its
                                              // own too.
                                              app.executeChore([&] {
                                                order += app.mayCallEngine() ? 'd' : '-';
                                                app.runEngineJob(u"Asking", [&] { order += 'e'; });
                                              });
                                              return 5;
                                            }),
                                            false);
  EXPECT_EQ(result, 5);
  EXPECT_EQ(order, "abcde");
  EXPECT_EQ(app.getModalWindow(), nullptr);
}

TEST_F(FrameTest, TheErrorOfAJobReachesWhoeverWaits) {
  EXPECT_THROW(app.runEngineJob(u"Reading", [] { throw Common::ErrorRecord::create(8); }), Common::Error);
  EXPECT_TRUE(app.errors.empty());
  // With no title there is no waiting caller to throw to, so the error goes to handleError().
  app.runEngineJob(u"", [] { throw Common::ErrorRecord::create(9); });
  waitFor([&] { return !app.errors.empty(); });
  EXPECT_EQ(app.errors, std::vector<std::uint32_t>{9});
}

TEST_F(FrameTest, AWaitHoldsInputBackAtOnceAndShowsAWindowLater) {
  Listener pressed;
  FXTopWindow main(&app, u"Main", DECOR_TITLE, {0, 0, 300, 200});
  auto* button = new FXButton(&main, u"Press", nullptr, &pressed, 1, FRAME_RAISED | FRAME_THICK);
  open(main);

  Listener early;
  // True at first, so that the test fails if the timer never fires.
  bool shownEarly = true;
  early.answer = [&](unsigned, unsigned, void*) {
    shownEarly = waitWindow()->shown();
    TestMouse::click(*button);
    return 1;
  };
  Common::Event go;
  // 20 lies well before the delay of 200: the wait is modal already but out of sight. Clicks made
  // then and once the window shows are both dropped, not saved for later, so the third click,
  // after the wait, is the first command.
  app.addTimeout(&early, 1, 20);
  whenShown([&] {
    TestMouse::click(*button);
    go.set();
  });
  EXPECT_TRUE(app.runEngineJob(u"Reading the disks", [&] { go.wait(); }));
  EXPECT_FALSE(shownEarly);
  EXPECT_EQ(pressed.commands(), 0);
  pump();
  TestMouse::click(*button);
  EXPECT_EQ(pressed.commands(), 1);
}

TEST_F(FrameTest, AJobReportsToTheWaitWindow) {
  FXQProgressDialog follower(app.getRootWindow(), u"Follows the wait");
  app.addProgressWindow(&follower);
  Common::Event shown;
  Common::WString early, text;
  whenShown([&] {
    early = waitWindow()->getWaitText();
    shown.set();
  });
  bool isFollowed = false, isFollowedEarly = false;
  // With showsNothing the text changes but no window is brought up: the follower has it at once
  // and stays hidden. The later report about sdb lacks the flag, and the follower appears.
  const WaitUpdate quiet({std::uint32_t{WaitUpdate::hasText} | WaitUpdate::showsNothing, 0, {}, u"Reading sda"});
  app.updateModalWait(quiet);
  EXPECT_EQ(follower.getWaitText(), u"Reading sda") << "also while nobody waits";
  app.runEngineJob(u"Reading", [&] {
    app.updateModalWait(quiet);
    shown.wait();
    app.executeChore([&] { isFollowedEarly = follower.isShown(); });
    EXPECT_TRUE(app.getProgress()->report({Processor::Progress::Report::hasText, 0, {}, u"Reading sdb"}));
    app.executeChore([&] {
      text = waitWindow()->getWaitText();
      isFollowed = follower.isShown() && follower.getWaitText() == text;
    });
  });
  EXPECT_EQ(early, u"Reading sda") << "reported before the window was in view";
  EXPECT_EQ(text, u"Reading sdb");
  EXPECT_TRUE(isFollowed);
  EXPECT_FALSE(isFollowedEarly);
  EXPECT_FALSE(follower.isShown());
  app.removeProgressWindow(&follower);
}

TEST_F(FrameTest, AProgressWindowFitsItsText) {
  FXQProgressDialog window(app.getRootWindow(), u"Reading");
  const auto heightWith = [&](Common::WStringView text) {
    window.setText(text);
    window.create();
    window.show();
    pump();
    return window.getHeight();
  };
  const int small = heightWith(u"Reading"), large = heightWith(u"1\n2\n3");
  EXPECT_GT(large, small);
  EXPECT_EQ(heightWith(u"Reading"), large) << "it doesn't shrink under the user's eyes";
  // The window manager may still speak of the size before.
  window.hide();
  // Hidden in between, the window takes the size of its new text again.
  heightWith(u"Reading");
  waitFor([&] { return window.getHeight() == small; });
  window.hide();
  heightWith(u"1\n2\n3");
  waitFor([&] { return window.getHeight() == large; });
  EXPECT_GT(heightWith(Common::WString(1000, u'\n')), large) << "as far as the screen has room";
}

TEST_F(FrameTest, TheProgramStartsWithAPictureOverItsProgress) {
  QImage pixels(300, 200, QImage::Format_RGB32);
  pixels.fill(Qt::red);
  const FXImage picture(pixels);
  FXQSplashDialog splash(app.getRootWindow(), u"Reading", &picture);
  open(splash);
  const FXWindow& progress = *splash.getFirst();
  const int before = progress.getHeight();
  splash.setProgress(50);
  pump();
  EXPECT_GT(progress.getHeight(), before);
  // The lower edge stays at the picture's 200, so the added height covers more of the picture from
  // below.
  EXPECT_EQ(progress.getY() + progress.getHeight(), 200);
  const QImage seen = splash.widget()->grab().toImage();
  EXPECT_EQ(seen.size(), pixels.size());
  EXPECT_EQ(seen.pixelColor(150, 10), Qt::red);
  EXPECT_NE(seen.pixelColor(2, 198), Qt::red);
}

TEST_F(FrameTest, ADialogMayWaitToo) {
  FXDialogBox dialog(app.getRootWindow(), u"Wizard", DECOR_TITLE, {0, 0, 100, 50});
  Common::Event shown;
  Listener user;
  user.answer = [&](unsigned, unsigned, void*) {
    whenShown([&] { shown.set(); });
    EXPECT_TRUE(app.runEngineJob(u"Reading", [&] { EXPECT_TRUE(shown.waitFor(60000)); }));
    app.stopModal(&dialog, 1);
    return 1;
  };
  app.addTimeout(&user, 1, 10);
  EXPECT_EQ(dialog.execute(), 1);
}

TEST_F(FrameTest, AQuestionMakesTheWaitWindowGoAndComeBack) {
  FXDialogBox question(app.getRootWindow(), u"Question", DECOR_TITLE, {0, 0, 100, 50});
  Listener user;
  FXWindow* inFront = nullptr;
  user.answer = [&](unsigned, unsigned, void*) {
    inFront = app.getShownModalWindow();
    app.stopModal(&question, 3);
    question.hide();
    return 1;
  };
  Common::Event shown, shownAgain;
  int answer = 0;
  const auto ask = [&](unsigned time) {
    answer = app.executeChore([&] {
      app.addTimeout(&user, 1, time);
      return question.execute();
    });
  };
  app.runEngineJob(u"Working", [&] {
    // 300 is more than the delay of 200, so the wait window would be due by the time the question
    // is answered. It still isn't shown then: the time spent on a question doesn't count.
    ask(300);
    EXPECT_FALSE(app.executeChore([&] { return waitWindow()->shown(); })) << "the rest may be short";
    app.executeChore([&] { whenShown([&] { shown.set(); }); });
    shown.wait();
    ask(20);
    app.executeChore([&] { whenShown([&] { shownAgain.set(); }); });
    shownAgain.wait();
  });
  EXPECT_EQ(answer, 3);
  EXPECT_EQ(inFront, &question);
}

TEST_F(FrameTest, AJobThatHangsCanBeLeftAndTheNextSaysWhy) {
  // Shared, because a job that is left goes on waiting on the engine thread and needs the event
  // after its caller has returned.
  const auto go = std::make_shared<Common::Event>(true);
  whenShown([&] {
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Space}) {
      QTest::keyClick(waitWindow()->widget()->windowHandle(), key);
    }
    go->set();
  });
  EXPECT_TRUE(app.runEngineJob(
      u"Reading", [go] { go->wait(); }, true))
      << "only a key that was meant for Next";
  go->reset();

  Common::WString text;
  const auto leave = [&] {
    text = waitWindow()->getWaitText();
    QTest::keyClick(waitWindow()->widget()->windowHandle(), Qt::Key_Escape);
  };
  whenShown(leave);
  EXPECT_FALSE(app.runEngineJob(
      u"Reading", [go] { go->wait(); }, true));
  EXPECT_EQ(text, u"Reading");

  // This one may not be left, but it hasn't begun.
  bool ran = false;
  whenShown(leave);
  // The job left above still holds the engine thread, so this one is in the queue and can be
  // dropped even without the last argument. Its window shows the text of describeLeftJob() in
  // place of the title.
  EXPECT_FALSE(app.runEngineJob(u"Queueing", [&] { ran = true; }));
  EXPECT_EQ(text, u"sda doesn't answer");
  go->set();
  // Returns only after the jobs before it, so a Queueing job still in the queue would have set ran
  // by now.
  EXPECT_TRUE(app.runEngineJob(u"Reading", [] {}));
  EXPECT_FALSE(ran);
}

TEST(FrameEnd, QuittingDoesNotWaitForADiskThatHangs) {
  // Has the child run the test program anew rather than go on from a fork, which doesn't copy
  // other threads.
  testing::FLAGS_gtest_death_test_style = "threadsafe";
  const auto quit = [] {
    App app(u"Salvadex", u"Quorvex");
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    app.init(1, arguments);
    Common::Event hangs;
    app.runEngineJob(u"", [&] {
      hangs.set();
      std::this_thread::sleep_for(std::chrono::hours(1));
    });
    // exit() must come while the job is running, not before it has begun, or there would be
    // nothing that hangs.
    hangs.wait();
    app.exit(3);
  };
  EXPECT_EXIT(quit(), testing::ExitedWithCode(3), "");
}

TEST_F(FrameTest, WaitsForAFileDescriptorWithLiveWindows) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  Listener writer;
  // The byte is written from a timer, so it can come only if waitForHandle() keeps the event loop
  // going; with a blocked loop nothing would arrive before the time is up.
  writer.answer = [&](unsigned, unsigned, void*) { return write(ends[1], "x", 1) == 1; };
  app.addTimeout(&writer, 1, 10);
  app.waitForHandle(ends[0], 100'000);
  char read = 0;
  EXPECT_EQ(::read(ends[0], &read, 1), 1);
  app.waitForHandle(ends[0], 1);  // nothing comes any more
  EXPECT_THROW(app.runInWorkerThread([]() -> int { throw Common::ErrorRecord::create(8); }), Common::Error);
  close(ends[0]);
  close(ends[1]);
}

}  // namespace
