// The controls: what they tell their targets, and what screen readers are told about them.
#include <QAccessible>
#include <QColorDialog>
#include <QLineEdit>
#include <QMenu>
#include <QTreeWidget>

#include "platform/toolkit/fx_color_well.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_header.h"
#include "platform/toolkit/fx_list.h"
#include "platform/toolkit/fx_menu.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "platform/toolkit/fx_slider.h"
#include "platform/toolkit/fx_text_field.h"
#include "platform/toolkit/fx_toolbar.h"
#include "platform/toolkit/fx_tooltip.h"
#include "platform/toolkit/fx_tree_list.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

// Works the toolkit's controls with simulated mouse and key input and checks the messages that
// reach their target and the objects a screen reader would find. The fixture's listener appends
// each message except SEL_UPDATE to a log, as a pair of type and value. The tests compare taken()
// with a list, which also empties the log, so a comparison covers only what came since the last
// one. Controls are added to the shared window and it is opened before input is sent. Effects that
// a control posts arrive only once pump() has run the event loop.
class ControlTest : public WindowTest {
 protected:
  ControlTest() {
    // The payload is kept as a plain number, so a row index or a colour can be compared directly.
    // Updates are answered too, but left out of the log, or the exact lists in the tests would not
    // match.
    target.answer = [this](unsigned type, unsigned, void* data) {
      if (type != SEL_UPDATE) told.emplace_back(type, fxValue(data));
      return 1;
    };
  }

  using Told = std::vector<std::pair<unsigned, std::intptr_t>>;
  Told taken() { return std::exchange(told, {}); }

  FXTopWindow window{&app, u"Controls", DECOR_TITLE, {0, 0, 400, 300}};
  Listener target;
  Told told;
};

TEST_F(ControlTest, AFieldTellsOfChangesAndOfEnter) {
  auto* label = new FXLabel(&window, u"\u2382Name");
  auto* field = new FXTextField(&window, 20, &target, 1);
  open(window);
  // The field has the focus as soon as the window opens, not the label that was made before it.
  EXPECT_EQ(window.getFocusWindow(), field);
  QTest::keyClicks(field->widget(), "ab");
  key(Qt::Key_Return);
  EXPECT_EQ(field->getText(), u"ab");
  // Two letters give one SEL_CHANGED each and Enter gives one SEL_COMMAND, so 2 + 1 = 3.
  ASSERT_EQ(told.size(), 3u);
  EXPECT_EQ(told[0].first, SEL_CHANGED);
  EXPECT_EQ(told[2].first, SEL_COMMAND);
  taken();
  // Markup and an ampersand must come back exactly as they went in.
  field->setText(u"<img src=x>&");
  EXPECT_EQ(field->getText(), u"<img src=x>&");
  EXPECT_TRUE(told.empty()) << "only the user's changes count";
  field->disable();
  QTest::keyClicks(field->widget(), "c");
  EXPECT_EQ(field->getText(), u"<img src=x>&");
  // The U+2382 that marks the hot key is no part of the text that is given back.
  EXPECT_EQ(label->getText(), u"Name");
}

TEST_F(ControlTest, AListSelectsByMouseAndKeys) {
  // Browsing moves the selection along with the current row, so Down deselects 1 and selects 2,
  // and Space has nothing left to do. With multiple selection Down moves only the current row, and
  // Space then selects it.
  const struct {
    std::uint32_t mode;
    Told click, down, space;
  } cases[] = {
      {LIST_BROWSESELECT,
       {{SEL_SELECTED, 1}, {SEL_CHANGED, 1}},
       {{SEL_DESELECTED, 1}, {SEL_SELECTED, 2}, {SEL_CHANGED, 2}},
       {}},
      {LIST_MULTIPLESELECT, {{SEL_SELECTED, 1}, {SEL_CHANGED, 1}}, {{SEL_CHANGED, 2}}, {{SEL_SELECTED, 2}}},
  };
  for (const auto& c : cases) {
    auto* list = new FXList(&window, &target, 1, c.mode | LAYOUT_FILL);
    for (const char16_t* text : {u"one", u"two", u"three", u"four"})
      list->appendItem(std::make_unique<FXListItem>(text));
    list->disableItem(3);
    // On the second pass the window has been opened before and the list is new, so it is created
    // and laid out here before the mouse relies on its rows.
    list->create();
    open(window);
    window.layout();
    // One and a half row heights down is the middle of row 1: with rows of 20, y = 30 lies in 20
    // to 39. Likewise 7/2 below hits row 3.
    TestMouse::click(*list, 10, list->getRowHeight() * 3 / 2);
    EXPECT_EQ(taken(), c.click);
    key(Qt::Key_Down);
    EXPECT_EQ(taken(), c.down);
    key(Qt::Key_Space);
    EXPECT_EQ(taken(), c.space);
    TestMouse::click(*list, 10, list->getRowHeight() * 7 / 2);
    EXPECT_EQ(taken(), (Told{{SEL_CHANGED, 3}})) << "a disabled row can't be chosen";
    list->sortItems([](const FXListItem& a, const FXListItem& b) { return a.label < b.label; });
    // Sorting gives four, one, three, two. The current item goes along with its row from index 3
    // to index 0.
    EXPECT_EQ(list->getItem(list->getCurrentItem())->label, u"four");
    // The next mode needs the window to itself, as each list fills it.
    delete list;
  }
}

TEST_F(ControlTest, AHeaderIsClickedAndSizedWhereItsColumnsAre) {
  class Column : public FXHeaderItem {
   public:
    using FXHeaderItem::FXHeaderItem;
    // Set after the header has taken the item over, so the header has to ask isHidden() again and
    // can't rely on what held when the item was added.
    bool hidden = false;
    bool isHidden() const override { return hidden; }
  };
  auto* header = new FXHeader(&window, &target, 1, HEADER_BUTTON | HEADER_RESIZE | LAYOUT_FILL_X);
  const FXWString caption = u"column";
  for (const int size : {100, 50, 80}) {
    header->appendItem(std::make_unique<Column>(caption, nullptr, size, nullptr));
  }
  open(window);
  static_cast<Column*>(header->getItem(1))->hidden = true;
  // The hidden column takes no room, 100 + 80 = 180, and column 2 starts at 100, yet column 1
  // keeps its size of 50.
  EXPECT_EQ(header->getDefaultWidth(), 180);
  EXPECT_EQ(header->getItemOffset(2), 100);
  EXPECT_EQ(header->getItemSize(1), 50);
  TestMouse::click(*header, 120, 5);
  EXPECT_EQ(taken(), (Told{{SEL_COMMAND, 2}}));
  // x = 101 is just beside the edge at 100, where the hidden column also lies. The drag of 30 must
  // go to the visible column 0, which becomes 130, and not to column 1.
  TestMouse::press(*header, 101, 5);
  TestMouse::move(*header, 131, 5);
  TestMouse::release(*header, 131, 5);
  pump();
  EXPECT_EQ(header->getItemSize(0), 130);
  EXPECT_TRUE(header->isSizedByUser());
  EXPECT_EQ(taken(), (Told{{SEL_CHANGED, 0}}));
}

TEST_F(ControlTest, MenusAskTheirEntriesBeforeTheyOpen) {
  FXMenuPane menu(&window);
  auto* entry = new FXMenuCommand(&menu, u"R&D \u2382Open", nullptr, &target, 1);
  auto* other = new FXMenuCommand(&menu, u"Never", nullptr, nullptr, 2);
  other->disable();
  open(window);
  // Another window in front must not lock a menu of its own.
  app.makeModal(&window);
  bool asked = false;
  // Replaces the fixture's answer, because here the update matters: the target checks the entry
  // while it is being asked, and the check must show when the menu comes up.
  target.answer = [&](unsigned type, unsigned, void* data) {
    if (type == SEL_UPDATE) {
      asked = true;
      entry->handle(&target, fxSelector(SEL_COMMAND, ID_CHECK), nullptr);
    } else {
      told.emplace_back(type, fxValue(data));
    }
    return 1;
  };
  menu.popup(50, 50);
  pump();
  EXPECT_TRUE(asked);
  auto* shown = dynamic_cast<QMenu*>(menu.widget());
  ASSERT_EQ(shown->actions().size(), 2);
  // A literal ampersand is doubled for Qt, and the hot key mark turns into Qt's single one.
  EXPECT_EQ(shown->actions()[0]->text(), "R&&D &Open");
  EXPECT_TRUE(shown->actions()[0]->isChecked());
  EXPECT_FALSE(shown->actions()[1]->isEnabled());
  QTest::keyClick(shown, Qt::Key_Down);
  QTest::keyClick(shown, Qt::Key_Return);
  pump();
  EXPECT_EQ(told.size(), 1u);
  EXPECT_FALSE(menu.shown());
}

TEST_F(ControlTest, ATipComesOverWhatHasOneAndGoesWithThePointer) {
  auto* tip = new FXTooltip(&app);
  auto* button = new FXButton(&window, u"Button\tWhat it does", nullptr, &target, 1);
  // Fills the rest of the window, so that the pointer has a place to go that has no tip.
  auto* plain = new FXFrame(&window, LAYOUT_FILL);
  tip->create();
  open(window);
  TestMouse::move(*button, 5, 5);
  TestMouse::move(*button, 6, 6);
  while (!tip->shown()) app.runOneEvent();
  EXPECT_EQ(tip->getText(), u"What it does");
  TestMouse::move(*plain, 20, 20);
  pump();
  EXPECT_FALSE(tip->shown());
}

TEST_F(ControlTest, AColourIsChosenInAWindowThatTakesInput) {
  auto* well = new FXColorWell(&window, fxColor(1, 2, 3), &target, 1);
  auto* other = new FXButton(&window, u"Next", nullptr, &target, 2);
  open(window);
  app.makeModal(&window);
  click(*well);
  auto* dialog = window.widget()->findChild<QColorDialog*>();
  ASSERT_NE(dialog, nullptr);
  // The dialog must take input although its window is modal, while the rest of that window is
  // locked until the choice is made.
  click(*other);  // waits for the choice
  EXPECT_EQ(taken(), Told{});
  dialog->setCurrentColor(QColor(10, 20, 30));
  QTest::keyClick(dialog, Qt::Key_Return);
  pump();
  EXPECT_EQ(well->getRGBA(), fxColor(10, 20, 30));
  // The value travels as a pointer-wide number, so it is cast back to a colour before it is
  // compared. at() throws if no message came.
  EXPECT_EQ(static_cast<FXColor>(taken().at(0).second), fxColor(10, 20, 30));
  click(*other);
  EXPECT_EQ(taken().size(), 1u);
}

TEST_F(ControlTest, ValuesStayInTheirRange) {
  auto* bar = new FXProgressBar(&window);
  bar->setTotal(0xFFFFFFFF);
  // Half of the largest total: multiplying by 100 in 32 bits would overflow here.
  bar->setProgress(0x80000000);
  EXPECT_EQ(bar->getPercent(), 50);
  // The sum 0x17FFFFFFF doesn't fit 32 bits. Wrapped round it would be 0x7FFFFFFF, or 49 percent,
  // so the bar has to stop at its total.
  bar->increment(0xFFFFFFFF);
  EXPECT_EQ(bar->getPercent(), 100);
  bar->setTotal(0);
  EXPECT_EQ(bar->getPercent(), 0);

  auto* slider = new FXSlider(&window, &target, 1, LAYOUT_FILL_X);
  slider->setRange(0, 10);
  open(window);
  TestMouse::click(*slider, slider->getWidth() - 2, 10);
  EXPECT_EQ(slider->getValue(), 10);
  EXPECT_EQ(taken(), (Told{{SEL_CHANGED, 10}, {SEL_COMMAND, 10}}));
  // With an empty range there is nothing to divide the width by, and a click leaves the value at
  // 0.
  slider->setRange(0, 0);
  TestMouse::click(*slider, 5, 10);
  EXPECT_EQ(slider->getValue(), 0);
}

/// Every object of the tree as "role name value", with what can be focused marked.
void describe(QAccessibleInterface* at, std::vector<std::string>& out) {
  const QAccessible::State state = at->state();
  // An invisible object is left out together with everything below it.
  if (state.invisible) return;
  const std::string name = at->text(QAccessible::Name).toStdString();
  if (state.focusable && !state.disabled && at->role() != QAccessible::ScrollBar) {
    EXPECT_FALSE(name.empty()) << "role " << at->role() << " takes the focus and has no name";
  }
  if (!name.empty()) out.push_back(name + (state.checked ? " (checked)" : state.selected ? " (selected)" : ""));
  for (int i = 0; i < at->childCount(); ++i) {
    QAccessibleInterface* child = at->child(i);
    // A fatal assertion leaves only the current call, and only a function returning void may hold
    // one, which is why the names go out through a parameter.
    ASSERT_NE(child, nullptr);
    // Readers walk the tree both ways, so parent() and indexOfChild() must agree with child().
    EXPECT_EQ(child->parent(), at);
    EXPECT_EQ(at->indexOfChild(child), i);
    describe(child, out);
  }
}

TEST_F(ControlTest, ScreenReadersFindEveryControlAndRow) {
  new FXLabel(&window, u"Name");
  new FXTextField(&window, 10);
  (new FXCheckButton(&window, u"\u2382Check"))->setCheck(FXCheckButton::on);
  auto* button = new FXButton(&window, u"Go", nullptr, &target, 1);
  new FXLabel(&window, u"Rows");
  auto* list = new FXList(&window, &target, 2, LAYOUT_FILL_X);
  list->appendItem(std::make_unique<FXListItem>(u"first"));
  list->appendItem(std::make_unique<FXListItem>(u"second"));
  list->selectItem(1);
  new FXLabel(&window, u"Colour");
  new FXColorWell(&window, 0xFF000000);
  new FXLabel(&window, u"Level");
  new FXSlider(&window);
  open(window);
  std::vector<std::string> out;
  describe(QAccessible::queryAccessibleInterface(window.widget()), out);
  // "Name", "Rows", "Colour" and "Level" come twice: once for the label and once for the control
  // after it, which takes its name from there. The check box and the button are named by their own
  // captions.
  EXPECT_EQ(out, (std::vector<std::string>{"Controls", "Name", "Name", "Check (checked)", "Go", "Rows", "Rows", "first",
                                           "second (selected)", "Colour", "Colour", "Level", "Level"}));

  QAccessible::queryAccessibleInterface(button->widget())
      ->actionInterface()
      ->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_TRUE(told.empty()) << "the reader waits for an answer as long";
  pump();
  EXPECT_EQ(taken(), (Told{{SEL_COMMAND, 1}}));
  QAccessibleInterface* row = QAccessible::queryAccessibleInterface(list->widget())->child(0);
  row->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  pump();
  EXPECT_TRUE(list->isItemSelected(0));
  list->clearItems();
  // The reader may still hold the row's interface after the row is gone, so it has to stay
  // callable and report itself invalid.
  EXPECT_FALSE(row->isValid());
}

}  // namespace
