// Errors, messages of the engine, partitions in use, passwords.
#include <gmock/gmock.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "common/error_codes.h"
#include "common/steady_time.h"
#include "gui/dialogs/disk_questions.h"
#include "gui/dialogs/fxq_error_dialog.h"
#include "gui/dialogs/fxq_lu_lock_dialog.h"
#include "gui/dialogs/fxq_password_dialog.h"
#include "gui/dialogs/running_programs.h"
#include "gui/dialogs_test.h"
#include "platform/toolkit/fx_help.h"
#include "support/temporary_folder.h"
#include "toolkit/accessible_tree.h"

namespace {

// Dialogs are run here as calls that block until someone has answered. The answers come from
// inside: answer() arms a timer, and its steps press keys or check the window in front while the
// dialog's own loop handles events; then the call returns and its result is compared. Dialogs that
// come unasked take no keys in their first moments, so their steps begin with wait, or press a key
// too early on purpose to see it ignored. The network test has its own driver, since there the
// question comes from a second thread.
class OtherDialogsTest : public DialogsTest {
 protected:
  /// The first step for a dialog that comes unasked.
  const std::function<void()> wait = [this] {
    // The driver's timer also fires inside this loop, finds the same dialog in front and still
    // busy, and arms itself again. So the following step stays back until the guard time and 50 ms
    // more are over, while the dialog goes on handling events.
    const std::uint64_t end = Common::steadyTimeMillis() + guardTime + 50;
    waitFor([end] { return Common::steadyTimeMillis() > end; });
  };
};
using Processor::Messenger;

TEST_F(OtherDialogsTest, AnErrorIsExplainedAndItsReportCopied) {
  const Common::Error error = Common::ErrorRecord::createWide(0x70022, u"Sector <5> is gone");
  const auto show = [&] { return showErrorDialog(error, &app); };
  const auto current = [this] { return static_cast<FXQErrorDialog*>(app.getModalWindow()); };
  int closed = 0;
  EXPECT_TRUE(answer(show, {wait,
                            [&] {
                              closed = current()->getHeight();
                              press(Qt::Key_D, Qt::AltModifier);
                            },
                            [&] {
                              EXPECT_GT(current()->getHeight(), closed + 100);
                              press(Qt::Key_Y, Qt::AltModifier);
                            },
                            pressing(Qt::Key_C, Qt::AltModifier)}));
  EXPECT_EQ(QGuiApplication::clipboard()->text(), "Sector <5> is gone (0x70022)");
  const auto quit = pressing(Qt::Key_Q, Qt::AltModifier);
  // Alt+Q comes within the guard time and has no effect, so Escape decides and the result is true.
  // In the next line the keys change places: the early Escape is lost and Alt+Q gives false. If
  // early keys counted, both results would be reversed.
  EXPECT_TRUE(answer(show, {quit, wait, pressing(Qt::Key_Escape)})) << "that key was for another window";
  EXPECT_FALSE(answer(show, {pressing(Qt::Key_Escape), wait, quit}));
}

TEST_F(OtherDialogsTest, TheMessengerBringsBackTheButton) {
  const auto ask = [&](std::uint32_t flags, Qt::Key key) {
    Messenger::Message message;
    message.text = Processor::String(u"Go on?");
    message.flags = flags;
    return answer([&] { return app.getMessenger()->askUser(message); }, {pressing(key)});
  };
  constexpr std::uint32_t question = Messenger::questionKind | Messenger::yesButton | Messenger::noButton;
  EXPECT_EQ(ask(question, Qt::Key_Return), Messenger::yesButton);
  EXPECT_EQ(ask(question | Messenger::secondButtonIsDefault, Qt::Key_Return), Messenger::noButton);
  EXPECT_EQ(ask(question, Qt::Key_Escape), Messenger::cancelButton);

  Messenger::Message open;
  open.identifier = 7;
  open.flags = question;
  // The identifier decides: 8 fits no open message, and the pump gives a wrong closing time to
  // show before the check. With 7 the blocked askUser() returns 0, which is no button.
  EXPECT_EQ(answer([&] { return app.getMessenger()->askUser(open); }, {[&] {
                     app.getMessenger()->cancel(8);
                     pump();
                     EXPECT_NE(app.getModalWindow(), nullptr);
                     app.getMessenger()->cancel(7);
                   }}),
            0u);

  Messenger::Message known;
  known.flags = Messenger::warningKind | Messenger::okButton | Messenger::offerDontShowAgain;
  const auto tell = [&] { return app.getMessenger()->askUser(known); };
  const Steps tickAndAnswer = {pressing(Qt::Key_D, Qt::AltModifier), pressing(Qt::Key_Return)};
  EXPECT_EQ(answer(tell, tickAndAnswer), Messenger::okButton);
  // Escape gives cancelButton, which proves that the box came up again: with no code set, the tick
  // before was not remembered.
  EXPECT_EQ(answer(tell, {pressing(Qt::Key_Escape)}), Messenger::cancelButton) << "no code to know it by";
  known.code = 0x70022;
  EXPECT_EQ(answer(tell, tickAndAnswer), Messenger::okButton);
  // No driver runs here. If the ticked message still came up, nobody would answer it and the test
  // would hang.
  EXPECT_EQ(tell(), Messenger::okButton) << "without a box";
}

TEST_F(OtherDialogsTest, APartitionInUseIsAskedAbout) {
  using Lock = FXQLuLockDialog;
  const auto ask = [&](Lock::Without without, Steps steps, std::uint32_t options = Lock::usualOptions) {
    Lock dialog(app.getRootWindow(), u"sda1 <b>", options | Lock::offersToFree | Lock::optionFor(without));
    return answer([&] { return dialog.execute(); }, std::move(steps));
  };
  EXPECT_EQ(ask(Lock::noWay, {wait, pressing(Qt::Key_Return)}), Lock::tryAgain);
  // The first Return falls into the guard time. Had it counted, the result would be tryAgain, as
  // in the line above.
  EXPECT_EQ(ask(Lock::noWay, {pressing(Qt::Key_Return), wait, pressing(Qt::Key_F, Qt::AltModifier)}), Lock::freeNow);
  EXPECT_EQ(ask(Lock::way1, {wait, pressing(Qt::Key_G, Qt::AltModifier)}), Lock::goOnWithout);
  EXPECT_EQ(ask(Lock::unlocked, {wait, pressing(Qt::Key_G, Qt::AltModifier)}), Lock::goOnUnlocked);
  EXPECT_EQ(ask(Lock::way1, {wait, pressing(Qt::Key_Escape)}), Lock::giveUp);
  const Steps onlyButton = {wait, pressing(Qt::Key_Return), pressing(Qt::Key_F, Qt::AltModifier)};
  // Without usualOptions, Return must not end in tryAgain any more; freeNow is the answer that is
  // left.
  EXPECT_EQ(ask(Lock::noWay, onlyButton, DECOR_TITLE), Lock::freeNow);
}

TEST_F(OtherDialogsTest, ProgramsHaveTheNamesOfTheDesktopsMenu) {
  const TemporaryFolder folder;
  folder.put("applications/viewer.desktop",
             "[Desktop Entry]\nName=Photo Viewer\nExec=/usr/bin/gui_tests %U\nIcon=none\n[Desktop Action x]\nName=x\n");
  qputenv("XDG_DATA_DIRS", folder.path().c_str());
  std::vector<ProcessEntry> programs(3);
  programs[0].processId = static_cast<std::uint32_t>(getpid());
  // Far above the process ids that Linux gives out, so nothing can be found out about it and the
  // number itself becomes the name. 0xFFFFFFFF is treated apart and gets a fixed text.
  programs[1].processId = 0xFFFFFFFE;
  programs[1].userData = 7;
  programs[2].processId = 0xFFFFFFFF;
  describeProcesses(programs);
  qunsetenv("XDG_DATA_DIRS");
  EXPECT_EQ(programs[0].name, u"Photo Viewer");
  EXPECT_EQ(programs[1].name, u"4294967294");
  EXPECT_EQ(programs[2].name, u"A program that isn't known");
  EXPECT_EQ(programs[1].userData, 7u);
  EXPECT_TRUE(programs[0].icon && programs[1].icon);
  EXPECT_EQ(enableDebugPrivilege(), geteuid() == 0);
}

TEST_F(OtherDialogsTest, AProgramWithAWindowIsNamedAfterIt) {
  if (QGuiApplication::platformName() != "xcb") {
    // Only X tells of windows: the test runs again, on a screen of its own.
    const std::string self = std::filesystem::read_symlink("/proc/self/exe");
    // The child gets a filter for just this test. Without its sharding variables it can't take the
    // test for another shard's and run nothing, and without GTEST_OUTPUT it doesn't write over the
    // report of this run. The script has to give it the xcb platform, because otherwise the child
    // would start a child too.
    const int status =
        std::system(("env -u GTEST_OUTPUT -u GTEST_SHARD_INDEX -u GTEST_TOTAL_SHARDS '" UNDER_X "' '" + self +
                     "' --gtest_filter=" + test_info_->test_suite_name() + "." + test_info_->name())
                        .c_str());
    if (WIFEXITED(status) && WEXITSTATUS(status) == 77) GTEST_SKIP() << "no X server here";
    ASSERT_EQ(status, 0);
    return;
  }
  FXTopWindow window(&app, u"Holiday photos", DECOR_TITLE, {0, 0, 200, 100});
  window.setIcon(app.loadIcon("salvadex"));
  open(window);
  std::vector<ProcessEntry> programs(1);
  programs[0].processId = static_cast<std::uint32_t>(getpid());
  describeProcesses(programs);
  EXPECT_EQ(programs[0].name, u"Holiday photos");
  ASSERT_TRUE(programs[0].icon);
  EXPECT_EQ(programs[0].icon->getWidth(), 16);
}

TEST_F(OtherDialogsTest, ADiskErrorHasFourAnswers) {
  const auto ask = [] { return askDiskIoError(u"sda", 2, 5); };
  EXPECT_EQ(answer(ask, {wait, pressing(Qt::Key_Return)}), DiskErrorAnswer::retry);
  EXPECT_EQ(answer(ask, {wait, pressing(Qt::Key_C, Qt::AltModifier)}), DiskErrorAnswer::ignore);
  // The early Alt+C is ignored; if it counted, the answer would be ignore.
  EXPECT_EQ(answer(ask, {pressing(Qt::Key_C, Qt::AltModifier), wait, pressing(Qt::Key_A, Qt::AltModifier)}),
            DiskErrorAnswer::ignoreAll);
  EXPECT_EQ(answer(ask, {wait, pressing(Qt::Key_Escape)}), DiskErrorAnswer::abort);
  EXPECT_TRUE(answer([] { return askDiskLocked(u"sda", u"gparted"); }, {wait, pressing(Qt::Key_Return)}));
  EXPECT_FALSE(answer([] { return askDiskLocked(u"sda", {}); }, {wait, pressing(Qt::Key_Escape)}));
}

TEST_F(OtherDialogsTest, ADiskErrorSaysWhatCancelFinishesOnlyWhereAPartitionMayBeMoving) {
  for (const bool mayBeMoving : {true, false}) {
    std::string said;
    answer([&] { return askDiskIoError(u"sda", 2, 5, mayBeMoving); },
           {wait, [&] {
              for (const AccessibleThing& thing : accessibleThings(static_cast<FXTopWindow&>(*app.getModalWindow()))) {
                said += thing.name + "\n";
              }
              press(Qt::Key_Escape);
            }});
    EXPECT_THAT(said, testing::HasSubstr("Cancel stops here."));
    // Compares two truths: the sentence has to be there when mayBeMoving is true and missing when
    // it is false. The shorter text checked above is there in both cases.
    EXPECT_EQ(said.find("Cancel stops here. A partition that is half moved") != said.npos, mayBeMoving) << said;
  }
}

TEST_F(OtherDialogsTest, AnExplanationGoesAway) {
  const Common::WString text(400, u'x');
  HelpRequest request;
  request.text = &text;
  request.x = request.y = 300;
  EXPECT_EQ(answer([&] { return app.showHelp(request); }, {[&] {
                     EXPECT_LE(app.getModalWindow()->getWidth(), 310);
                     press(Qt::Key_Escape);
                   }}),
            1);
  EXPECT_EQ(app.showHelp({}), 0);
  std::pair<Common::WString, std::uint32_t> asked;
  // The lambda stores what it was given and then, after the comma, returns 7. The request names no
  // file: the one from setHelp() is filled in before the handler is called.
  app.setHelp(u"guide", [&](const HelpRequest& topic) { return asked = {topic.file, topic.topic}, 7; });
  request.text = nullptr;
  request.topic = 5;
  EXPECT_EQ(app.showHelp(request), 7);
  EXPECT_EQ(asked, std::pair(Common::WString(u"guide"), 5U));
  app.setHelp({}, [](const HelpRequest&) { return 8; });
  EXPECT_EQ(app.showHelp(request), 8) << "it may know what to show without a file";
}

TEST_F(OtherDialogsTest, ANewPasswordIsTypedTwice) {
  FXQPasswordDialog dialog(app.getRootWindow(), u"New", u"Choose one.",
                           FXQPasswordDialog::asksNewPassword | FXQPasswordDialog::hasNoOldPassword);
  // The passwords a and b differ, so Return opens a message over the dialog. The step that pressed
  // it may still be running, but the driver goes on because another window is in front. Once the
  // message is gone, Backspace removes the b, and an a in its place makes both fields equal.
  EXPECT_EQ(answer([&] { return dialog.execute(); },
                   {pressing(Qt::Key_A), pressing(Qt::Key_Tab), pressing(Qt::Key_B), pressing(Qt::Key_Return),
                    [&] {
                      EXPECT_NE(app.getModalWindow(), &dialog);
                      press(Qt::Key_Return);
                    },
                    [&] {
                      EXPECT_TRUE(dialog.shown());
                      press(Qt::Key_Backspace);
                    },
                    pressing(Qt::Key_A), pressing(Qt::Key_Return)}),
            1);
  EXPECT_EQ(dialog.getNewPassword(), u"a");
}

TEST_F(OtherDialogsTest, AFolderOfANetworkAsksFromItsThread) {
  // Plays a folder on a network share. Whatever isn't a request for the path is cast to
  // credentials without a check, so a further kind of request would need its own branch.
  struct Folder : file_object {
    void control(ControlRequest& request) override {
      if (request.code == NetworkPathRequest().code) {
        static_cast<NetworkPathRequest&>(request).path = u"//server/photos/2019";
        static_cast<NetworkPathRequest&>(request).share = u"//server/photos";
      } else {
        const auto& entered = static_cast<CredentialsRequest&>(request);
        got.push_back(Common::WString(entered.userName) + u":" + entered.password);
      }
    }
    std::vector<Common::WString> got;
  } folder;
  struct Keeper final : FXQuorvexApp::CredentialsListener {
    void onCredentials(const Common::WString& share, const Common::WString& userName,
                       const Common::WString& password) override {
      got.push_back(share + u" " + userName + u":" + password);
    }
    std::vector<Common::WString> got;
  } keeper;
  app.addCredentialsListener(&keeper);
  app.create();
  // create() has installed the callback. The setter returns the one it replaces, so it is fetched
  // by putting in null and then put back.
  const CredentialsCallback callback = setNetworkCredentialsCallback(nullptr, true);
  setNetworkCredentialsCallback(callback, true);
  ASSERT_NE(callback, nullptr);

  // The callback blocks a second thread, while this one keeps the event loop going and answers.
  // result stays -1 until the callback is back; it is set before wakeEventLoop(), so that
  // waitFor(), which looks at it between events, finds it.
  const auto ask = [&](const Steps& steps) {
    std::atomic<int> result = -1;
    std::thread reader([&] {
      result = callback(folder, u"eva");
      app.wakeEventLoop();
    });
    Listener user;
    auto next = steps.begin();
    user.answer = [&](unsigned, unsigned, void*) {
      const FXWindow* question = app.getShownModalWindow();
      const bool ready = question && question->widget()->isActiveWindow();
      // A step is taken off the list only when the question has the focus; until then the timer is
      // armed again with the same step to come.
      const auto step = ready ? next++ : steps.end();
      if (next != steps.end()) app.addTimeout(&user, 1, 5);
      if (ready) (*step)();
      return 1;
    };
    app.addTimeout(&user, 1, 5);
    waitFor([&] { return result >= 0; });
    reader.join();
    return result == 1;
  };
  EXPECT_FALSE(ask({pressing(Qt::Key_A), pressing(Qt::Key_Escape)}));
  EXPECT_TRUE(ask({[&] {
                     EXPECT_FALSE(app.askCredentials(folder, u"adam")) << "one question at a time";
                     press(Qt::Key_B);
                   },
                   pressing(Qt::Key_Return)}));
  // Neither the cancelled try with a nor the refused adam has left anything here.
  EXPECT_EQ(folder.got, std::vector<Common::WString>{u"eva:b"});
  EXPECT_EQ(keeper.got, std::vector<Common::WString>{u"//server/photos eva:b"});
  app.destroy();
  EXPECT_EQ(setNetworkCredentialsCallback(nullptr, true), nullptr);
}

}  // namespace
