// Dialogs: keys, the mouse, the focus, modality and windows that go while somebody still holds them.
#include <QStyleHints>

#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

// Runs dialogs and windows through their real event loops and checks results, focus, locked input
// and objects that are deleted while in use. A dialog's execute() returns only when its loop ends,
// so DialogTest::execute() takes the test's actions as a list of steps and lets a timer run them
// one by one from inside that loop. A step may call execute() again for a nested dialog. The last
// step has to end the dialog, by a key, a command, stopModal(), deletion or an exception, since
// nothing else here does.
constexpr std::uint32_t buttonLook = FRAME_RAISED | FRAME_THICK;

class DialogTest : public WindowTest {
 protected:
  /// Runs steps from inside the dialog's loop, each when everything before it has come to rest.
  int execute(FXDialogBox& dialog, std::vector<std::function<void()>> steps) {
    Listener driver;
    std::size_t next = 0;
    driver.answer = [&](unsigned, unsigned, void*) {
      pump();
      // Under X the focus comes when the window manager likes.
      if (!QGuiApplication::focusWindow()) return static_cast<long>(app.addTimeout(&driver, 1, 5));
      // The index moves on and the next timer is set before the step runs, because a step may
      // throw, delete the dialog or run a loop of its own. With three steps the timer is set again
      // after taking steps 0 and 1, but not after step 2.
      const std::size_t step = next++;
      if (next < steps.size()) app.addTimeout(&driver, 1, 5);
      steps[step]();
      // A long like the return above, since all returns of a lambda without a stated type must
      // agree.
      return 1L;
    };
    app.addTimeout(&driver, 1, 5);
    return dialog.execute();
  }

  // The key goes to whichever window has the focus, so a step needn't name its dialog. The driver
  // starts a step only while there is such a window.
  void pressKey(Qt::Key code, Qt::KeyboardModifiers modifiers = {}) {
    strikeKey(QGuiApplication::focusWindow(), code, modifiers);
  }
};

TEST_F(DialogTest, KeysReachTheDefaultButtonAndTheCancelCommand) {
  // ID_ACCEPT ends the dialog with 1 and ID_CANCEL with 0. In the last case three tabs go from OK
  // to Cancel, to OK and to Cancel again, where Space gives 0.
  const struct {
    const char* what;
    std::vector<Qt::Key> keys;
    int result;
  } cases[] = {
      {"Enter presses the default button", {Qt::Key_Return}, 1},
      {"Escape cancels", {Qt::Key_Escape}, 0},
      {"Enter presses the button that has the focus", {Qt::Key_Tab, Qt::Key_Return}, 0},
      {"The focus goes round", {Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Tab, Qt::Key_Space}, 0},
  };
  for (const auto& [what, keys, result] : cases) {
    FXDialogBox dialog(&app, u"Question", DECOR_TITLE | DECOR_CLOSE);
    auto* row = new FXHorizontalFrame(&dialog, 0);
    new FXButton(row, u"OK", nullptr, &dialog, ID_ACCEPT, buttonLook | BUTTON_DEFAULT | BUTTON_INITIAL);
    new FXButton(row, u"Cancel", nullptr, &dialog, ID_CANCEL, buttonLook);
    std::vector<std::function<void()>> steps;
    // Each key is a step of its own, so its effects have settled before the next one. The key is
    // captured by value, as the loop variable is gone when the step runs.
    for (const Qt::Key key : keys) steps.push_back([this, key] { pressKey(key); });
    EXPECT_EQ(execute(dialog, steps), result) << what;
    EXPECT_FALSE(dialog.shown()) << what;
  }
}

TEST_F(DialogTest, TheFocusGoesAsTheEyeReads) {
  FXDialogBox dialog(&app, u"Order", DECOR_TITLE);
  // As wizards are built: the buttons are made first and packed at the bottom.
  auto* buttons = new FXHorizontalFrame(&dialog, LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X);
  // Packed from the right in the order they are made, Next stands at the far right and Back to its
  // left, so Back is read first.
  auto* next = new FXButton(buttons, u"Next", nullptr, nullptr, 0, buttonLook | LAYOUT_RIGHT);
  auto* back = new FXButton(buttons, u"Back", nullptr, nullptr, 0, buttonLook | LAYOUT_RIGHT);
  auto* page = new FXVerticalFrame(&dialog, LAYOUT_FILL);
  auto* first = new FXRadioButton(page, u"\u2382First", nullptr, 0);
  auto* second = new FXRadioButton(page, u"\u2382Second", nullptr, 0);
  auto* check = new FXCheckButton(page, u"Check", nullptr, 0);
  // The radio buttons are a single stop for Tab, at the one that is checked. Checking the second
  // shows that the stop isn't simply the first of them.
  second->setCheck(FXCheckButton::on);
  std::vector<FXWindow*> way;
  // Notes who has the focus before it moves on. Five calls note five stops, the last being the
  // first again, and leave the focus on the check box, from where Shift+Tab returns to the second
  // radio button.
  const auto tab = [&] {
    way.push_back(dialog.getFocusWindow());
    pressKey(Qt::Key_Tab);
  };
  execute(dialog, {tab, tab, tab, tab, tab, [&] {
                     pressKey(Qt::Key_Backtab, Qt::ShiftModifier);
                     EXPECT_EQ(dialog.getFocusWindow(), second);
                     pressKey(Qt::Key_Up);
                     EXPECT_EQ(dialog.getFocusWindow(), first);
                     EXPECT_EQ(first->getCheck(), FXCheckButton::on);
                     EXPECT_EQ(second->getCheck(), FXCheckButton::off);
                     // S is the letter marked in the caption of the second radio button, so Alt+S
                     // checks it from anywhere in the dialog.
                     pressKey(Qt::Key_S, Qt::AltModifier);
                     EXPECT_EQ(second->getCheck(), FXCheckButton::on);
                     pressKey(Qt::Key_Escape);
                   }});
  EXPECT_EQ(way, (std::vector<FXWindow*>{second, check, back, next, second}));
}

TEST_F(DialogTest, OnlyTheWindowInFrontTakesInput) {
  Listener pressed;
  FXTopWindow main(&app, u"Main", DECOR_TITLE, {0, 0, 300, 200});
  auto* button = new FXButton(&main, u"Press", nullptr, &pressed, 1, buttonLook);
  open(main);
  click(*button);
  EXPECT_EQ(pressed.commands(), 1);

  // A wait window takes the input before it is seen.
  FXDialogBox hidden(&main, u"Wait", DECOR_TITLE);
  // Modal without having been shown: from here on neither the mouse, nor a key, nor a screen
  // reader's press may reach the button.
  app.makeModal(&hidden);
  click(*button);
  key(Qt::Key_Space);
  button->postAccessiblePress(-1);
  pump();
  EXPECT_EQ(pressed.commands(), 1);

  FXDialogBox question(&main, u"Question", DECOR_TITLE);
  auto* answer = new FXButton(&question, u"Yes", nullptr, &question, ID_ACCEPT, buttonLook);
  // The first step clicks the locked button and changes nothing. The second answers the question,
  // which gives 1.
  EXPECT_EQ(execute(question, {[&] { TestMouse::click(*button); }, [&] { TestMouse::click(*answer); }}), 1);
  EXPECT_EQ(pressed.commands(), 1);
  // The wait window was never shown, so it doesn't become the owner in place of main.
  EXPECT_EQ(question.getOwner(), &main);

  app.doneModal(&hidden);
  click(*button);
  EXPECT_EQ(pressed.commands(), 2);
}

TEST_F(DialogTest, AKeyHeldWhileAnotherWindowOpensPressesNothing) {
  Listener pressed;
  FXTopWindow main(&app, u"Main", DECOR_TITLE, {0, 0, 300, 200});
  auto* button = new FXButton(&main, u"Press", nullptr, &pressed, 1, buttonLook);
  open(main);
  button->setFocus();
  // Only half a keystroke: the button looks pressed, and its command would come with the release.
  QTest::keyPress(TestMouse::frame(main), Qt::Key_Return);
  EXPECT_TRUE(button->hasFlag(FLAG_PRESSED));
  FXTopWindow question(&main, u"Question", DECOR_TITLE);
  open(question);
  question.hide();
  // The key that closed it is let go over the window behind it.
  QTest::keyRelease(TestMouse::frame(main), Qt::Key_Return);
  pump();
  EXPECT_EQ(pressed.commands(), 0);
}

TEST_F(DialogTest, DialogsNestAndBelongToTheOneInFront) {
  FXTopWindow main(&app, u"Main", DECOR_TITLE, {0, 0, 300, 200});
  open(main);
  FXDialogBox outer(&main, u"Outer", DECOR_TITLE, {0, 0, 200, 100});
  FXDialogBox inner(&main, u"Inner", DECOR_TITLE, {0, 0, 100, 50});
  int innerResult = 0;
  // The step for the outer dialog runs the inner one to its end, with a driver of its own. The
  // results 7 and 8 differ, so a value handed to the wrong loop would show.
  const int result = execute(outer, {[&] {
                               innerResult = execute(inner, {[&] { app.stopModal(&inner, 7); }});
                               EXPECT_EQ(app.getModalWindow(), &outer);
                               inner.hide();
                               app.stopModal(&outer, 8);
                             }});
  EXPECT_EQ(innerResult, 7);
  EXPECT_EQ(result, 8);
  // Both were made with main as owner. Running while the outer dialog is in front makes that one
  // the inner dialog's owner.
  EXPECT_EQ(inner.getOwner(), &outer);
  EXPECT_EQ(app.getModalWindow(), nullptr);
}

TEST_F(DialogTest, AWindowMayGoInTheMiddleOfItsOwnClick) {
  Listener destroyer;
  auto* window = new FXTopWindow(&app, u"Short", DECOR_TITLE, {0, 0, 300, 200});
  auto* button = new FXButton(window, u"Delete", nullptr, &destroyer, 1, buttonLook);
  destroyer.answer = [&](unsigned type, unsigned, void*) {
    // Deletes the button whose command is being handled. The pointer is cleared first, so a second
    // command would delete nothing.
    if (type == SEL_COMMAND) delete std::exchange(window, nullptr);
    return 1;
  };
  open(*window);
  TestMouse::click(*button);
  pump();
  EXPECT_EQ(window, nullptr);

  // So may a modal one: its loop ends.
  auto* dialog = new FXDialogBox(&app, u"Modal", DECOR_TITLE);
  // The dialog is gone when its loop ends, so execute() must come back with 0 without touching it
  // again.
  EXPECT_EQ(execute(*dialog, {[&] { delete dialog; }}), 0);
  EXPECT_EQ(app.getModalWindow(), nullptr);
}

TEST_F(DialogTest, AnErrorEndsTheLoopOfItsDialogOnly) {
  FXDialogBox dialog(&app, u"Error", DECOR_TITLE);
  // The exception has to pass through the dialog's loop to the caller, and the modal state must be
  // undone on the way.
  EXPECT_THROW(execute(dialog, {[&] { throw std::runtime_error("x"); }}), std::runtime_error);
  EXPECT_EQ(app.getModalWindow(), nullptr);
}

TEST_F(DialogTest, ClicksAreCountedToThree) {
  class Canvas : public FXFrame {
   public:
    using FXFrame::FXFrame;
    std::vector<std::uint32_t> counts;
    long handle(FXObject* sender, FXSelector selector, void* data) override {
      if (selector == fxSelector(SEL_LEFTBUTTONPRESS, 0)) counts.push_back(static_cast<FXEvent*>(data)->clickCount);
      return FXFrame::handle(sender, selector, data);
    }
  };
  FXTopWindow window(&app, u"Clicks", DECOR_TITLE, {0, 0, 300, 200});
  auto* canvas = new Canvas(&window, LAYOUT_FILL);
  open(window);
  // One place for all presses, since a press somewhere else would not belong to the same series.
  const QPoint place = TestMouse::place(*canvas, 50, 50);
  QTest::mouseDClick(TestMouse::frame(*canvas), Qt::LeftButton, {}, place);
  // QTest lets its clock jump after each click, so that two of them are never one double click.
  QTest::lastMouseTimestamp -= QGuiApplication::styleHints()->mouseDoubleClickInterval();
  // With the clock set back, this press falls within the double click interval and counts as the
  // third.
  QTest::mouseClick(TestMouse::frame(*canvas), Qt::LeftButton, {}, place);
  // The clock has jumped again and isn't set back this time, so the count starts over at 1.
  QTest::mouseClick(TestMouse::frame(*canvas), Qt::LeftButton, {}, place);
  EXPECT_EQ(canvas->counts, (std::vector<std::uint32_t>{1, 2, 3, 1}));
}

TEST_F(DialogTest, WhatWasCopiedIsFetchedLateAndOutlivesItsWindow) {
  class Source : public FXFrame {
   public:
    using FXFrame::FXFrame;
    Common::WString text;
    long handle(FXObject* sender, FXSelector selector, void* data) override {
      if (fxSelectorType(selector) != SEL_CLIPBOARD_REQUEST) return FXFrame::handle(sender, selector, data);
      // The text is handed over when it is asked for, not when the clipboard is acquired, so
      // whatever the member holds at that moment is what gets pasted.
      setDNDText(DNDOrigin::clipboard, text);
      return 1;
    }
  };
  {
    FXTopWindow window(&app, u"Source", DECOR_TITLE, {0, 0, 300, 200});
    auto* source = new Source(&window, LAYOUT_FILL);
    window.create();
    window.show(PLACEMENT_SCREEN);
    ASSERT_TRUE(source->acquireClipboard());
    source->text = u"one\r\ntwo";
    // The first fetch sees text that was set after acquireClipboard(), with its line end turned
    // into a single newline.
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "one\ntwo");
    // Changed after the first fetch: the clipboard must ask once more before the window goes, or
    // "one" and "two" would outlive it.
    source->text = u"three";
    window.hide();
  }
  EXPECT_EQ(QGuiApplication::clipboard()->text(), "three");
}

}  // namespace
