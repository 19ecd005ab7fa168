// Previews, shares, ranges and buttons with a menu, by mouse and keys.
#include <gmock/gmock.h>

#include <QMenu>

#include "gui/app_test.h"
#include "gui/shelf.h"
#include "gui/views/fxq_combo_button.h"
#include "gui/views/fxq_follow_box.h"
#include "gui/views/fxq_preview.h"
#include "gui/views/fxq_sizer.h"
#include "platform/toolkit/fx_label.h"
#include "toolkit/listener.h"

namespace {

// Drives small widgets in a real window with mouse and keys. The target collects what they send,
// and pump() lets waiting events run between an action and the check of its result. Where a widget
// works with a delay, the test runs single events until the result is there.
class SmallViews : public AppTestOf<FXQuorvexApp> {
 protected:
  FXTopWindow window{&app, u"Views", DECOR_TITLE, {0, 0, 400, 300}};
  Listener target;
};

// Joins the texts depth first, each child's own before those inside it. A hidden child is left out
// with everything in it.
Common::WString textsIn(const FXWindow& window) {
  Common::WString texts;
  for (const FXWindow* child : window.children()) {
    if (child->shown()) texts += child->getText() + textsIn(*child);
  }
  return texts;
}

TEST_F(SmallViews, APreviewFollowsTheCurrentItem) {
  const auto shelf = Processor::makeCounted<Shelf>(std::vector<Thing>{{u"one", {}}, {u"two", {}}, {u"three", {}}});
  auto* frame = new FXVerticalFrame(&window, LAYOUT_FILL);
  constexpr unsigned delay = 50;
  auto* panel = new FXQPreviewPanel(frame, shelf, std::uint32_t{LAYOUT_FILL} | PREVIEW_HIDES_PARENT, delay);
  open(window);
  EXPECT_FALSE(frame->shown());
  shelf->setCurrentItem(shelf->item(0).get(), true);
  pump();
  EXPECT_TRUE(frame->shown());
  const FXQPreview* pane = panel->getPane();
  // The second change comes before the delay of the first is over, so the panel mustn't have
  // reached "three" yet.
  for (const std::size_t place : {1, 2}) {
    shelf->setCurrentItem(shelf->item(place).get(), true);
    pump();
  }
  EXPECT_NE(textsIn(*panel), u"three") << "the user may be on the way to another";
  // An update for another reason arrives while the delay runs; "three" must still come in the end.
  shelf->scheduleUpdate(FXQBrowser::checksChanged);
  pump();
  while (textsIn(*panel) != u"three") app.runOneEvent();
  // The pane is used again for another item, not replaced.
  EXPECT_EQ(panel->getPane(), pane);

  auto* hidden = new FXVerticalFrame(&window, LAYOUT_FILL_X);
  hidden->hide();
  (new FXQPreviewPanel(hidden, shelf, PREVIEW_HIDES_PARENT))->create();
  EXPECT_TRUE(hidden->shown()) << "there is something to show already";

  shelf->setCurrentItem(nullptr, true);
  pump();
  EXPECT_EQ(panel->getPane(), nullptr);
  EXPECT_FALSE(frame->shown());
}

TEST_F(SmallViews, ASizerShowsBothShares) {
  auto* sizer = new FXQSizer(&window, &target, 1, LAYOUT_FILL_X);
  sizer->setRange(0, 200);
  open(window);
  sizer->setFocus();
  // Each key is worth one hundredth of the range, not one unit: 30 keys make 30%.
  for (int i = 0; i < 30; ++i) key(Qt::Key_Right);
  EXPECT_EQ(sizer->getLeftText() + u"|" + sizer->getRightText(), u"30%|70%");
}

TEST_F(SmallViews, ARangeStaysWithinItsLimits) {
  auto* box = new FXQFollowBox(
      &window, &target, 1,
      std::uint32_t{LAYOUT_FILL_X} | FOLLOWBOX_MOVES_END | FOLLOWBOX_MOVES_START | FOLLOWBOX_MOVES_BLOCK);
  box->setTotal(1000);
  // The length of the block has to stay from 100 to 500; it begins with 300.
  box->setLimits(100, 500);
  box->setEnd(300);
  open(window);
  const auto range = [&] { return std::pair(box->getStart(), box->getEnd()); };
  const auto drag = [&](int from, int to) {
    TestMouse::press(*box, from, 20);
    TestMouse::move(*box, to, 20);
    TestMouse::release(*box, to, 20);
  };
  EXPECT_EQ(range(), std::pair(0U, 300U));
  // The pull goes far beyond the box. The block keeps its length of 300, so it stops with its
  // start at 700.
  drag(60, 2000);
  EXPECT_EQ(range(), std::pair(700U, 1000U)) << "the block stops at the end";
  drag(60, 100);
  EXPECT_EQ(range(), std::pair(700U, 1000U)) << "there is nothing to take hold of";
  TestMouse::press(*box, box->getWidth() - 40, 20);
  // The question comes and goes while the mouse button is down, so the move after it mustn't go on
  // dragging.
  FXTopWindow question(&app, u"Question", DECOR_TITLE, {0, 0, 100, 100});
  app.makeModal(&question);
  app.doneModal(&question);
  TestMouse::move(*box, 40, 20);
  EXPECT_EQ(range(), std::pair(700U, 1000U)) << "a question has taken it from the user's hand";
  box->setFocus();
  pump();
  key(Qt::Key_Left);
  EXPECT_EQ(range(), std::pair(690U, 990U));
  // Shift moves the end by 10 a key. 30 keys would bring it to 690, but the shortest length of 100
  // stops it at 790.
  for (int i = 0; i < 30; ++i) key(Qt::Key_Left, Qt::ShiftModifier);
  EXPECT_EQ(range(), std::pair(690U, 790U));
  // Control moves the start. It would get to 90, but the greatest length of 500 stops it at 290.
  for (int i = 0; i < 60; ++i) key(Qt::Key_Left, Qt::ControlModifier);
  EXPECT_EQ(range(), std::pair(290U, 790U));
  EXPECT_FALSE(box->setValue(500)) << "it doesn't say which end";
  EXPECT_EQ(range(), std::pair(290U, 790U));
}

TEST_F(SmallViews, TheArrowOfAComboButtonOpensItsMenu) {
  FXMenuPane menu(&window);
  new FXMenuCommand(&menu, u"Other");
  auto* button = new FXQComboButton(&window, u"⎂Usual", nullptr, &menu, &target, 7);
  open(window);
  // What was heard while the window opened mustn't count.
  target.heard.clear();
  TestMouse::click(*button, 10, 10);
  pump();
  EXPECT_EQ(target.commands(), 1);
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
  // Five from the right edge lies on the arrow, so the menu opens and no command is sent.
  TestMouse::click(*button, button->getWidth() - 5, 10);
  pump();
  EXPECT_EQ(target.commands(), 1);
  ASSERT_NE(QApplication::activePopupWidget(), nullptr);
  EXPECT_EQ(button->getState(), FXQComboButton::posted);
  QApplication::activePopupWidget()->close();
  window.widget()->activateWindow();
  pump();
  EXPECT_EQ(button->getState(), FXQComboButton::normal);
  button->setFocus();
  pump();
  key(Qt::Key_Space);
  ASSERT_NE(QApplication::activePopupWidget(), nullptr);
  QApplication::activePopupWidget()->close();
  window.widget()->activateWindow();
  pump();
  // The mark in the label makes Alt+U the button's key. It sends the command, while the space bar
  // only opened the menu.
  key(Qt::Key_U, Qt::AltModifier);
  EXPECT_EQ(target.commands(), 2);
}

}  // namespace
