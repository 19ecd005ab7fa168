// Message boxes: what the keys answer, what is remembered, who asks and over which window.
#include <thread>

#include "gui/dialogs_test.h"

namespace {

using Box = FXQMessageBox;
using MessageBoxTest = DialogsTest;

// Shows message boxes, answers them and compares the bits that come back. The answers are steps,
// key presses or small functions that run while Box::show() waits. Later tests deal with boxes
// that are remembered, asked for by another thread, too long for the screen or closed by a
// countdown, and with the text alone.
TEST_F(MessageBoxTest, KeysAnswer) {
  const struct {
    const char* what;
    Box::Description description;
    std::vector<std::pair<Qt::Key, Qt::KeyboardModifiers>> keys;
    std::uint32_t answer;
  } cases[] = {
      {"a question's first button is Yes", {.flags = Box::kindQuestion}, {{Qt::Key_Return, {}}}, Box::buttonYes},
      {"Escape cancels", {.flags = Box::kindQuestion}, {{Qt::Key_Escape, {}}}, Box::buttonCancel},
      {"an error has an OK", {.flags = Box::kindError}, {{Qt::Key_Space, {}}}, Box::buttonOk},
      {"No is the default where it is asked for",
       {.flags = Box::kindQuestion, .buttons = Box::buttonYes | Box::buttonNo | Box::secondIsDefault},
       {{Qt::Key_Return, {}}},
       Box::buttonNo},
      {"access keys", {.flags = Box::kindQuestion}, {{Qt::Key_N, Qt::AltModifier}}, Box::buttonNo},
      {"Tab goes on to the next button",
       {.flags = Box::kindError, .buttons = Box::buttonCancel | Box::buttonTryAgain | Box::buttonContinue},
       {{Qt::Key_Tab, {}}, {Qt::Key_Return, {}}},
       Box::buttonContinue},
      {"own captions",
       {.flags = Box::kindWarning, .buttons = Box::buttonCustom1 | Box::buttonCustom2, .customButtons = u"One\tTwo"},
       {{Qt::Key_Right, {}}, {Qt::Key_Tab, {}}, {Qt::Key_Return, {}}},
       Box::buttonCustom2},
  };
  for (const auto& [what, description, keys, expected] : cases) {
    Steps steps;
    for (const auto& [key, modifiers] : keys) steps.push_back(pressing(key, modifiers));
    // The capture gives the structured binding a name of its own, as some compilers refuse to
    // capture one directly.
    EXPECT_EQ(answer([&box = description] { return Box::show(box); }, steps), expected) << what;
    EXPECT_EQ(app.getModalWindow(), nullptr);
  }
}

TEST_F(MessageBoxTest, WhatTheUserDoesntWantAgainIsNotShownAgain) {
  const Box::Description description{.flags = Box::kindWarning,
                                     .buttons = Box::buttonOk | Box::buttonCancel | Box::dontShowAgain,
                                     .registryKey = u"K"};
  const auto tick = [this] { press(Qt::Key_D, Qt::AltModifier); };
  const auto show = [&] { return Box::show(description); };
  // Only the first button's answer is kept.
  EXPECT_EQ(answer(show, {tick, pressing(Qt::Key_Escape)}), Box::buttonCancel | Box::dontShowAgain);
  // The same steps once more: the box has to come up again, because a ticked Cancel isn't kept.
  EXPECT_EQ(answer(show, {tick, pressing(Qt::Key_Escape)}), Box::buttonCancel | Box::dontShowAgain);
  EXPECT_EQ(answer(show, {tick, [this] { findButton(*app.getModalWindow(), u"OK")->press(); }}),
            Box::buttonOk | Box::dontShowAgain);
  // There are no steps here to answer a box, so the call returns because none is shown. The kept
  // answer comes without the dontShowAgain bit.
  EXPECT_EQ(show(), Box::buttonOk);
}

TEST_F(MessageBoxTest, AnyThreadMayAsk) {
  std::uint32_t result = 0;
  std::atomic<bool> done = false;
  std::thread asking([&] {
    result = Box::show({.flags = Box::kindQuestion});
    done = true;
    // done is set before the wake-up, so the main thread, which may be idle in waitFor, finds it
    // true when it looks again.
    app.wakeEventLoop();
  });
  Listener user;
  user.answer = [&](unsigned, unsigned, void*) {
    // A key pressed before the box has the focus would be lost, so until then the handler sets its
    // timer again.
    if (QGuiApplication::focusWindow()) {
      press(Qt::Key_Return);
    } else {
      app.addTimeout(&user, 1, 5);
    }
    return 1;
  };
  app.addTimeout(&user, 1, 5);
  waitFor([&] { return done.load(); });
  // result is a plain integer written by the other thread, so it is read after the join.
  asking.join();
  EXPECT_EQ(result, Box::buttonYes);
}

TEST_F(MessageBoxTest, ALongTextWrapsAndAVeryLongOneLeavesTheButtonsInView) {
  Common::WString text;
  for (int i = 0; i < 400; ++i) text += u"A partition that is back, with its name.\n";
  const std::unique_ptr<FXQMessageBoxImpl> box = Box::makeDialog({.flags = Box::kindInformation, .text = text + text});
  // The qualified call takes the show() of a plain window, so the test goes on while the box is
  // open.
  box->FXTopWindow::show(PLACEMENT_SCREEN);
  pump();
  EXPECT_LE(box->getHeight(), box->freeScreen().h);
  const FXButton* ok = findButton(*box, u"OK");
  // The point lies at the lower edge of the button, which therefore has to be inside the box as a
  // whole.
  EXPECT_LE(TestMouse::place(*ok, 0, ok->getHeight()).y(), box->getHeight());

  const auto wide = Box::makeDialog(
      {.flags = Box::kindError, .text = Common::WString(text.substr(0, 40)) + u" " + Common::WString(300, u'x')});
  EXPECT_EQ(wide->getDefaultWidth(), 470);
}

TEST_F(MessageBoxTest, ACountdownPressesTheDefaultButton) {
  // Nobody presses anything: when the countdown is over, the default button Yes answers. A box
  // without buttons gives 0.
  EXPECT_EQ(Box::show({.flags = Box::kindQuestion, .countdown = 1}), Box::buttonYes);
  EXPECT_EQ(Box::show({.flags = Box::kindInformation | Box::hasNoButtons, .countdown = 1}), 0u);
}

TEST_F(MessageBoxTest, PlainMessagesStayPlain) {
  // 7 goes into the upper 16 bits and 0x22 into the lower, which makes 0x00070022. The angle
  // brackets become entities, so a message can't bring markup of its own. With both numbers 0, as
  // below, the error line is left out.
  EXPECT_EQ(Box::formatMessageText(1, 7, 0x22, u"<a href=x>sda</a>\ntwo", {}),
            u"&#60;a href=x&#62;sda&#60;/a&#62;\ntwo\n\n<font size=\"-1\">Error 0x00070022</font>");
  EXPECT_EQ(Box::formatMessageText(1, 0, 0, u"What", u"Advice"), u"<b>What</b>\n\nAdvice");
}

}  // namespace
