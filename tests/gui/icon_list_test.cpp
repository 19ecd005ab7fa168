// The icon list as somebody uses it, with keys and mouse.
#include <gmock/gmock.h>

#include <QAction>
#include <QMenu>
#include <QScrollBar>

#include "gui/dialogs_test.h"
#include "gui/path_browser.h"
#include "gui/shelf.h"
#include "gui/views/fxq_choose_details_dialog.h"
#include "gui/views/fxq_simple_list.h"
#include "platform/toolkit/fx_settings.h"
#include "texts/lists.h"
#include "toolkit/accessible_tree.h"
#include "toolkit/listener.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The tests name these things by their index, from 0 for the pear to 3 for the quince, so their
// order here matters. The counts tell a sort by number (1, 9, 10, 100) from one by text (1, 10,
// 100, 9). Grouped by kind they give one group of three and one of a single item.
const std::vector<Thing> fruit = {
    {u"pear", u"fruit", 9}, {u"Apple", u"fruit", 10}, {u"leek", u"vegetable", 100}, {u"quince", u"fruit", 1}};

// The base OwnStateFolder stands first, so it is constructed before DialogsTest and destroyed
// after it and after the window below. Tests that build lists of their own leave the member list
// null and so can't use shelf(), clickCell() or in().
class IconListTest : private OwnStateFolder, public DialogsTest {
 protected:
  // The options are added to LAYOUT_FILL, while listOptions go to the list by themselves. The list
  // gets the window as its parent, and nothing here deletes it. Returning it lets a test go on in
  // the same statement, as with setViewStyle().
  ShelfList* makeList(std::uint32_t options = 0, std::uint32_t listOptions = 0) {
    list = new ShelfList(window.get(), fruit, LAYOUT_FILL | options, listOptions);
    list->setTarget(&target);
    return list;
  }
  // The focus is set after the window is open, and the events are run before a test strikes its
  // first key.
  void show() {
    open(*window);
    list->setFocus();
    pump();
  }
  /// In the middle of a column, at an item or beside all.
  void clickCell(std::size_t thing, std::uint32_t column) {
    // The number is the index in the shelf, not the row on the screen: clickCell(0, ...) hits the
    // pear wherever the sorting has put it. The place is used without a check, so the item has to
    // be in the list.
    const FXQBrowserViewItem* item = list->findItemPosition(shelf().item(thing).get());
    const FXRectangle place = item->getPlaceInWindow();
    TestMouse::click(*list, list->getColumnOffset(column) + list->getColumnWidth(column) / 2, place.y + place.h / 2);
    pump();
  }
  // The click lands ten pixels into the column, away from the border to the column before it.
  void clickHeader(std::uint32_t column) {
    TestMouse::click(*list->getHeader(), list->getColumnOffset(column) + 10, 5);
    pump();
  }
  /// Opens the menu and goes through it by keys. The steps answer the dialog that opens.
  void choose(std::initializer_list<Common::WStringView> way, const Steps& steps = {}) {
    // An ASSERT that fails in here leaves only this method, and the test that called it goes on.
    // The steps are handed to answer() at each entry of the way, so a way with steps should have a
    // single entry, the one that opens the dialog.
    key(Qt::Key_Menu);
    for (const Common::WStringView entry : way) {
      // Asked anew for each entry, because a submenu that has opened is then the active popup.
      // With "Group by" and "Kind", the first is struck with Right as it has a menu, and the
      // second is looked up in that submenu and struck with Return.
      auto* menu = dynamic_cast<QMenu*>(QApplication::activePopupWidget());
      ASSERT_NE(menu, nullptr);
      const QList<QAction*> entries = menu->actions();
      // The whole text has to match, down to the ellipsis in "Choose columns…".
      const auto found = std::ranges::find(entries, FXWString(entry).toQString(), &QAction::text);
      ASSERT_NE(found, entries.end()) << Common::toUtf8(entry);
      menu->setActiveAction(*found);
      QTest::qSleep(2);
      const auto strike = [&] { QTest::keyClick(menu, (*found)->menu() ? Qt::Key_Right : Qt::Key_Return); };
      steps.empty() ? strike() : answer(strike, steps);
    }
    // The menu or a dialog has had the keyboard. The window is made active again so that the next
    // keys reach the list.
    window->widget()->activateWindow();
    pump();
  }
  Shelf& shelf() { return static_cast<Shelf&>(*list->getBrowser()); }
  // The names come in the order of the set, which need not be the order on the screen: in the test
  // of the checks pear stands before Apple.
  std::vector<std::string> in(FXQBrowser::Set set) {
    std::vector<std::string> names;
    for (const auto& item : shelf().getSet(set)) names.push_back(Common::toUtf8(Shelf::thingOf(item.get()).name));
    return names;
  }

  // Declared before the window and so destroyed after it: the list in the window holds a pointer
  // to this target.
  Listener target;
  std::unique_ptr<FXTopWindow> window =
      std::make_unique<FXTopWindow>(&app, u"Shelf", DECOR_TITLE, FXRectangle{0, 0, 480, 300});
  // Belongs to the window. When a test replaces the window, this pointer is stale until makeList()
  // is called again.
  ShelfList* list = nullptr;
};

// A first click on a column sorts by it upwards, a second one turns the order round. By number
// that gives 1, 9, 10, 100, which is quince, pear, Apple, leek. By text the pear with its 9 would
// come last.
TEST_F(IconListTest, SortsByTheHeaderAndRemembersEachColumnsOrder) {
  makeList();
  show();
  EXPECT_THAT(list->shown(), ElementsAre("Apple", "leek", "pear", "quince"));
  clickHeader(ShelfList::count);
  EXPECT_THAT(list->shown(), ElementsAre("quince", "pear", "Apple", "leek")) << "as numbers";
  clickHeader(ShelfList::count);
  EXPECT_THAT(list->shown(), ElementsAre("leek", "Apple", "pear", "quince"));
  // Sorting by name in between must not reset the other column: one click on the count brings back
  // its falling order, not the rising one it started with.
  clickHeader(FXQIconList::nameColumn);
  clickHeader(ShelfList::count);
  EXPECT_THAT(list->shown(), ElementsAre("leek", "Apple", "pear", "quince"));
}

// Groups through the menu, folds a group with the keys, adds an item while grouped and ends the
// grouping again. In what shown() returns, a heading is marked with "= ".
TEST_F(IconListTest, GroupsByAColumnAndCollapses) {
  makeList(ICONLIST_GROUP_EXPANDERS, FXQIconList::offersGrouping);
  show();
  choose({u"Group by", u"Kind"});
  const auto grouped = ElementsAre("= fruit", "Apple", "pear", "quince", "= vegetable", "leek");
  EXPECT_THAT(list->shown(), grouped);
  EXPECT_EQ(list->getColumnWidth(ShelfList::kind), 0) << "the headings say it";

  key(Qt::Key_Home);
  auto* first = dynamic_cast<FXQIconGroup*>(list->getCurrent());
  key(Qt::Key_Left);
  // The folding may take a while, so the test waits until the group is no higher than its heading
  // before it asks what lies there.
  waitFor([&] { return first->getPlace().h == first->headerHeight(); });
  EXPECT_EQ(first->findTerminalAt(20, 5), nullptr) << "no item covers the heading";
  // From the first heading, Down has to pass the three folded fruits and land on the second
  // heading.
  key(Qt::Key_Down);
  const auto* second = dynamic_cast<FXQIconGroup*>(list->getCurrent());
  ASSERT_NE(second, nullptr);
  EXPECT_EQ(second->getCaption(), u"vegetable") << "past what is folded away";
  // The two groups have the keys 1 and 2. Which of them got which is left open, so the other one
  // is looked up by the key that the second doesn't have.
  EXPECT_TRUE(list->findGroup(second->getKey() == 1 ? 2 : 1));

  // The shelf doesn't notice a change to its vector by itself; the views learn of the new item,
  // index 4, from the message. It then has to stand in its group at its sorted place, before the
  // leek.
  shelf().things.push_back({u"kale", u"vegetable"});
  shelf().notifyViews(SEL_INSERTED, shelf().item(4).get());
  pump();
  // Nothing in the test unfolds the fruits again, yet they are expected here. Don't read shown()
  // as what is in view.
  EXPECT_THAT(list->shown(), ElementsAre("= fruit", "Apple", "pear", "quince", "= vegetable", "kale", "leek"));
  // Choosing the column that the list is grouped by ends the grouping, and its column gets its
  // width back.
  choose({u"Group by", u"Kind"});
  EXPECT_THAT(list->shown(), ElementsAre("Apple", "kale", "leek", "pear", "quince"));
  EXPECT_GT(list->getColumnWidth(ShelfList::kind), 0);
}

// Ticks go to the checks of the browser, apart from the selection, and a heading shows the state
// of its items. The quince is made uncheckable before the list is shown, so that mouse and heading
// can both be tried against it.
TEST_F(IconListTest, ChecksByMouseAndKeysAndTheGroupsFollow) {
  makeList(ICONLIST_GROUP_CHECKS | ICONLIST_GROUP_CHECKS_ITEMS, FXQIconList::offersGrouping);
  target.answer = [](unsigned, unsigned, void*) { return 0; };
  shelf().setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks);
  shelf().setInSet(FXQBrowser::uncheckable, shelf().item(3).get(), true, false);
  show();
  list->changeGroupColumn(ShelfList::kind);
  pump();
  clickCell(0, FXQIconList::checkColumn);
  EXPECT_THAT(in(FXQBrowser::checks), ElementsAre("pear"));
  EXPECT_THAT(in(FXQBrowser::selection), IsEmpty()) << "a tick isn't a choice";
  clickCell(3, FXQIconList::checkColumn);
  EXPECT_THAT(in(FXQBrowser::checks), ElementsAre("pear")) << "this one can't be ticked";

  auto* fruits = static_cast<FXQIconGroup*>(list->findItemPosition(shelf().item(0).get())->getParent());
  // Of the fruits the pear is ticked and the Apple isn't, hence partly.
  EXPECT_EQ(fruits->getCheckState(), FXQBrowser::partlyChecked);
  list->setFocus();
  key(Qt::Key_Home);
  EXPECT_EQ(list->getCurrent(), fruits);
  // The item below the heading is the Apple, since the group is sorted by name. Space ticks it
  // next to the pear.
  key(Qt::Key_Down);
  key(Qt::Key_Space);
  EXPECT_THAT(in(FXQBrowser::checks), ElementsAre("pear", "Apple"));
  key(Qt::Key_Up);
  // Now pear and Apple are ticked and the quince can't be. Space on the heading clears both, so a
  // group counts as fully checked without its uncheckable items.
  key(Qt::Key_Space);
  EXPECT_THAT(in(FXQBrowser::checks), IsEmpty());
  EXPECT_EQ(fruits->getCheckState(), FXQBrowser::unchecked);
}

// With checksTree a tick on a folder concerns what is in it too. The heading of the folder in the
// view must follow the state that the browser has for "/a".
TEST_F(IconListTest, AFolderShowsThatNotAllInItIsChecked) {
  const auto browser = Processor::makeCounted<PathBrowser>(std::set<std::string>{"/a", "/a/1", "/a/2"});
  browser->setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks | FXQBrowser::checksTree);
  auto* tree = new FXQIconList(window.get(), browser, std::uint32_t{LAYOUT_FILL} | ICONLIST_GROUP_CHECKS);
  tree->setListOptions(FXQIconList::showsAllLevels | FXQIconList::groupsByParents);
  open(*window);
  const auto* folder = static_cast<FXQIconGroup*>(tree->findTerminal(item("/a/1").get())->getParent());
  // The first pass ticks "/a", the second takes the tick from "/a/1" alone, which leaves "/a/2"
  // ticked. Each pass compares heading and browser; the check after the loop pins the value
  // itself, so that the two can't merely agree on a wrong one.
  for (const auto action : {FXQBrowser::check, FXQBrowser::uncheck}) {
    browser->checkItem(item(action == FXQBrowser::check ? "/a" : "/a/1").get(), true, action);
    pump();
    EXPECT_EQ(folder->getCheckState(), browser->getCheckState(item("/a").get()));
  }
  EXPECT_EQ(folder->getCheckState(), FXQBrowser::partlyChecked);
}

// Escape keeps the old text and Return takes the new one, after which the editing has ended and
// the list has the focus again.
TEST_F(IconListTest, EditsAText) {
  makeList();
  show();
  long accepts = 1;
  // The variable is captured by reference, so setting accepts later changes the answer without a
  // new function. Other messages, and a change without an item, get 0.
  target.answer = [&](unsigned type, unsigned, void* item) { return type == SEL_CHANGED && item ? accepts : 0; };
  // Types two letters without clearing the field first. That the result is "fi" and not "Applefi"
  // shows that the old text was replaced as a whole.
  const auto edit = [&](Qt::Key last) {
    list->startEdit(shelf().item(1).get(), FXQIconList::nameColumn);
    pump();
    key(Qt::Key_F, Qt::ShiftModifier);
    key(Qt::Key_I);
    key(last);
    return Common::toUtf8(dynamic_cast<FXQIconItem*>(list->findItemPosition(shelf().item(1).get()))->getText(0));
  };
  EXPECT_EQ(edit(Qt::Key_Escape), "Apple");
  EXPECT_EQ(edit(Qt::Key_Return), "fi");
  EXPECT_FALSE(list->isEditing());
  EXPECT_TRUE(list->hasFocus());
  accepts = 0;
  EXPECT_EQ(edit(Qt::Key_Return), "fi") << "the target has refused it";

  list->startEdit(shelf().item(1).get(), FXQIconList::nameColumn);
  // 500 letters are far more than a field in a window 480 pixels wide can show at once, which is
  // when scroll bars would turn up.
  list->getEditField()->setText(FXWString(500, u'x'));
  pump();
  for (const QScrollBar* bar : list->getEditField()->widget()->findChildren<QScrollBar*>()) {
    EXPECT_FALSE(bar->isVisible()) << "there is no room for it";
  }
}

// Changes order, grouping and columns, then builds a new window with a new list, which has to come
// up the same. The style of the view is tried in a further round.
TEST_F(IconListTest, KeepsWhatTheUserChoseInTheSettings) {
  makeList(ICONLIST_GROUP_EXPANDERS, FXQIconList::offersGrouping);
  show();
  clickHeader(ShelfList::count);
  clickHeader(ShelfList::count);
  choose({u"Group by", u"Kind"});
  // The dialog of the columns, by keys alone: the second one up, then without its tick.
  choose({u"Choose columns…"}, {[this] {
           // The columns start as name, kind, count. End goes to the count, Space takes its tick
           // and Alt+U lifts it above the kind. Shift+Tab then moves the focus on before Return,
           // as Return on a button that moves rows needn't close the dialog.
           for (const Qt::Key code : {Qt::Key_End, Qt::Key_Space}) key(code);
           key(Qt::Key_U, Qt::AltModifier);
           key(Qt::Key_Backtab, Qt::ShiftModifier);
           press(Qt::Key_Return);
         }});
  // Gives the columns in the order of the header, with + for a visible one and - for a hidden one.
  // It reads the member list at each call, so it can be used again once the window has been
  // replaced.
  const auto visible = [&] {
    std::string names;
    for (int i = 0; i < list->getHeader()->getNumItems(); ++i) {
      names += Common::toUtf8(list->getHeader()->getColumnInfo(i).name) +
               (list->getHeader()->isColumnVisible(i) ? "+" : "-");
    }
    return names;
  };
  const std::string before = visible();
  // The count is hidden because its tick is gone, the kind because the list is grouped by it.
  EXPECT_EQ(before, "NAME+COUNT-KIND-");
  const auto order = list->shown();
  // The falling count applies inside the groups: the leek, with 100 the highest count, doesn't
  // bring its group to the front.
  EXPECT_EQ(order.front(), "= fruit");

  // The new window is built before the assignment destroys the old one together with its list. The
  // new list is made after that, when the old one can no longer change anything.
  window = std::make_unique<FXTopWindow>(&app, u"Shelf", DECOR_TITLE, FXRectangle{0, 0, 480, 300});
  makeList(ICONLIST_GROUP_EXPANDERS, FXQIconList::offersGrouping);
  show();
  EXPECT_EQ(visible(), before);
  EXPECT_EQ(list->shown(), order);
  // The second argument is true here and false in the other tests: this is the style that has to
  // be found again, even by a list made without the options.
  list->setViewStyle(FXQIconList::TILES, true);
  window = std::make_unique<FXTopWindow>(&app, u"Shelf", DECOR_TITLE, FXRectangle{0, 0, 480, 300});
  makeList();
  show();
  EXPECT_EQ(list->getViewStyle(), FXQIconList::TILES);
}

// Takes a picture for each of the six styles, once with the focus in the list and once with it on
// the button. The selected Apple must differ from the unselected pear in both.
TEST_F(IconListTest, MarksTheSelectedItemWithTheFocusAndWithout) {
  makeList();
  auto* other = new FXButton(window.get(), u"Other");
  show();
  shelf().selectItem(shelf().item(1).get(), FXQBrowser::byClick, 0, false);
  for (const int style : {FXQIconList::DETAILS, FXQIconList::LIST, FXQIconList::ICONS, FXQIconList::THUMBNAILS,
                          FXQIconList::TILES, FXQIconList::CATEGORY}) {
    list->setViewStyle(style, false);
    for (FXWindow* focused : std::initializer_list<FXWindow*>{list, other}) {
      focused->setFocus();
      pump();
      const QImage seen = list->widget()->grab().toImage();
      // Two pixels in from the corner, to meet the background of the item and not its icon or
      // text.
      const auto cornerOf = [&](std::size_t thing) {
        const FXRectangle place = list->findItemPosition(shelf().item(thing).get())->getPlaceInWindow();
        return seen.pixel(place.x + 2, place.y + 2);
      };
      EXPECT_NE(cornerOf(1), cornerOf(0)) << style << " " << list->hasFocus();
    }
  }
}

// The two signs stand for "Move up" and "Move down", + where the button can be used. On the first
// row nothing can go up, on the second of three both ways are open.
TEST_F(IconListTest, TheColumnsDialogMovesRowsOnlyWhereTheyCanGo) {
  makeList();
  show();
  FXQChooseDetailsDialog dialog(window.get(), list->getHeader());
  open(dialog);
  const auto usable = [&] {
    pump();
    std::string out;
    for (const auto text : {u"Move up", u"Move down"}) out += findButton(dialog, text)->isEnabled() ? '+' : '-';
    return out;
  };
  EXPECT_EQ(usable(), "-+");
  key(Qt::Key_Down);
  EXPECT_EQ(usable(), "++");
  // This makes the second row the last, so "Move down" has nothing left to do. It stays enabled
  // while it has the focus, and so Return still goes to it and not to the dialog. Once Tab has
  // moved the focus away, the button is disabled.
  key(Qt::Key_D, Qt::AltModifier);
  key(Qt::Key_Return);
  EXPECT_EQ(usable(), "++") << "Enter would close the dialog";
  EXPECT_TRUE(dialog.shown());
  key(Qt::Key_Tab);
  EXPECT_EQ(usable(), "+-");
}

// Ten tiles lie in five rows of two: aaa bbb, ccc ddd, and so on to iii jjj. Up and Down keep to
// the column, Left and Right to the row, and at an edge the cursor stays: Right on bbb doesn't go
// on to ccc. Page Up climbs from jjj in the fifth row to ddd in the second.
TEST_F(IconListTest, TheArrowsGoAsTheIconsLie) {
  std::vector<Thing> many;
  for (char letter = 'a'; letter <= 'j'; ++letter)
    many.push_back({Common::WString(3, static_cast<char16_t>(letter)), {}});
  list = new ShelfList(window.get(), many, LAYOUT_FILL);
  list->setViewStyle(FXQIconList::TILES, false);
  show();
  // Two tiles beside each other
  const struct {
    Qt::Key key;
    const char* there;
  } way[] = {{Qt::Key_Home, "aaa"}, {Qt::Key_Down, "ccc"},  {Qt::Key_Right, "ddd"}, {Qt::Key_Up, "bbb"},
             {Qt::Key_Up, "bbb"},   {Qt::Key_Right, "bbb"}, {Qt::Key_Left, "aaa"},  {Qt::Key_Left, "aaa"},
             {Qt::Key_End, "jjj"},  {Qt::Key_Left, "iii"},  {Qt::Key_Down, "iii"},  {Qt::Key_Right, "jjj"},
             {Qt::Key_Down, "jjj"}, {Qt::Key_PageUp, "ddd"}};
  for (const auto& [code, there] : way) {
    key(code);
    EXPECT_EQ(Common::toUtf8(Shelf::thingOf(list->currentItem()).name), there) << code;
    // After each key the whole tile has to be in view, not just a part of it.
    const FXRectangle place = list->getCurrent()->getPlaceInWindow();
    EXPECT_TRUE(place.y >= 0 && place.y + place.h <= list->getViewportHeight()) << there;
  }
  // With iii and jjj disabled, End stops at hhh and Down finds nothing below it.
  for (const std::size_t last : {8, 9}) shelf().setItemEnabled(shelf().item(last).get(), false, true);
  pump();
  key(Qt::Key_End);
  key(Qt::Key_Down);
  EXPECT_EQ(Common::toUtf8(Shelf::thingOf(list->currentItem()).name), "hhh");
  // The position is zero or less: with a viewport of 300 and a content of 500 it would be -200 at
  // the very bottom. The list must scroll that far although the cursor stops a row earlier.
  EXPECT_EQ(list->getYPosition(), list->getViewportHeight() - list->getContentHeight()) << "the others can be seen";
}

// Sorted with its tags, "<b>pear</b>" would come before "apple", as "<" stands before the letters.
// The texts for accessibility must come without tags as well. The 1 is the count of a thing that
// was given none.
TEST_F(IconListTest, MarkUpInTheCellsIsNeitherSortedNorRead) {
  list = new ShelfList(window.get(), {{u"<b>pear</b>", u"fruit"}, {u"apple", u"<i>fruit</i>"}}, LAYOUT_FILL,
                       FXQIconList::holdsMarkup);
  show();
  EXPECT_EQ(Common::toUtf8(list->accessibleItem(0).text), "apple, fruit, 1");
  EXPECT_EQ(Common::toUtf8(list->accessibleItem(1).text), "pear, fruit, 1");
}

// Four tiles in a window of 480 pixels get less than 120 each, so the long name has to wrap. The
// height must be what the pear needs at that width, not at the width it would like.
TEST_F(IconListTest, TilesThatShareTheWidthAreHighEnough) {
  makeList()->setViewStyle(FXQIconList::CATEGORY, false);
  FXQIconList::Look look = list->getLook(FXQIconList::CATEGORY);
  look.tileColumns = 4;
  list->applyLook(look);
  shelf().things[0].name = u"a pear that is as sweet as honey and lies on the shelf";
  show();
  FXQBrowserViewItem* pear = list->findItemPosition(shelf().item(0).get());
  EXPECT_LT(pear->getPlace().w, 480 / 4);
  EXPECT_GE(pear->getPlace().h, pear->getHeightForWidth(pear->getPlace().w));
}

// The accent is black in one round and white in the other, so that a background of either colour
// is met by an accent that would vanish in it.
TEST_F(IconListTest, SelectedCategoriesHaveAColourOfTheirOwnInHighContrast) {
  const QPalette before = QApplication::palette();
  makeList()->setViewStyle(FXQIconList::CATEGORY, false);
  for (const auto& [accent, text] : {std::pair(Qt::black, Qt::white), std::pair(Qt::white, Qt::black)}) {
    QPalette palette;
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::HighlightedText, text);
    QApplication::setPalette(palette);
    EXPECT_NE(list->getColor(FXQIconList::focusedSelectionBack), list->getColor(FXQIconList::backColor));
  }
  // The palette belongs to the whole application and would otherwise stay for the tests that
  // follow. The checks above are EXPECTs, so this line is reached even when one fails.
  QApplication::setPalette(before);
}

// A single row of a hundred letters: the column is as wide as the cell needs, and the height that
// the list asks for is the header and one row.
TEST_F(IconListTest, ATableHasRoomForItsHeaderAndItsTexts) {
  list = new ShelfList(window.get(), {{FXWString(100, u'm'), u"letters"}}, LAYOUT_FILL);
  show();
  auto* item = static_cast<FXQIconItem*>(list->getItems().front());
  EXPECT_EQ(list->getColumnWidth(FXQIconList::nameColumn), item->getCellNaturalWidth(FXQIconList::nameColumn));
  EXPECT_EQ(list->getDefaultHeight(480), list->getHeader()->getDefaultHeight() + list->getCellHeight());
}

// The stretched column fills the viewport at first. The 40 further rows don't fit into the window,
// so a scroll bar narrows the viewport, but the column keeps the width measured before.
TEST_F(IconListTest, TheScrollBarChangesNoColumn) {
  auto* rows = new FXQSimpleList(window.get(), LAYOUT_FILL, &target, 5);
  rows->appendColumn(u"Name", FXQColumnInfo::STRETCHED);
  rows->addItem(u"pear");
  open(*window);
  const int width = rows->getColumnWidth(0), viewport = rows->getViewportWidth();
  for (int i = 0; i < 40; ++i) rows->addItem(u"leek");
  pump();
  EXPECT_LT(rows->getViewportWidth(), viewport);
  EXPECT_EQ(rows->getColumnWidth(0), width);
}

TEST_F(IconListTest, TheHelpOfAnItemUnderThePointerGoesWithIt) {
  makeList()->setViewStyle(FXQIconList::CATEGORY, false);
  show();
  // The list answers a query for help by sending the text back to whoever asked, here a listener
  // that lives for one call. If the list sends nothing, the text stays empty, which is how the
  // test sees that there is no help.
  const auto help = [&] {
    Listener line;
    Common::WString text;
    line.answer = [&](unsigned, unsigned, void* data) { return text = *static_cast<Common::WString*>(data), 1; };
    list->handle(&line, fxSelector(SEL_UPDATE, ID_QUERY_HELP), nullptr);
    return Common::toUtf8(text);
  };
  const FXRectangle place = list->findItemPosition(shelf().item(3).get())->getPlaceInWindow();
  TestMouse::move(*list, place.x + place.w / 2, place.y + place.h / 2);
  pump();
  EXPECT_EQ(help(), "quince");
  shelf().things.pop_back();
  // The pointer rests where the quince was. Its help has to go with the update, without a move of
  // the mouse.
  shelf().scheduleUpdate(FXQBrowser::itemsListed | FXQBrowser::itemsGone);
  pump();
  EXPECT_EQ(help(), "");

  const FXRectangle last = list->findItemPosition(shelf().item(2).get())->getPlaceInWindow();
  TestMouse::move(*list, last.x + last.w / 2, last.y + last.h / 2);
  pump();
  EXPECT_EQ(help(), "leek");
  EXPECT_NE(list->getCurrent(), nullptr);
  // Near the lower edge lies no item. In this style the current item follows the pointer, so there
  // must be none now.
  TestMouse::move(*list, last.x + last.w / 2, list->getHeight() - 2);
  pump();
  EXPECT_EQ(list->getCurrent(), nullptr);
  TestMouse::move(*list, last.x + last.w / 2, last.y + last.h / 2);
  pump();
  shelf().notifyViews(SEL_DELETED, shelf().item(2).get());
  // Asked without running events first: the item has to be let go within the call, or the list
  // would keep a pointer to something deleted.
  EXPECT_EQ(list->getHotItem(), nullptr);
}

TEST_F(IconListTest, ItsMenuMayListTheStylesItself) {
  makeList();
  FXMenuPane menu(list);
  list->fillItemMenu(&menu, nullptr, 0);
  const auto* first = dynamic_cast<const FXMenuCommand*>(menu.getFirst());
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(first->getText(), catalogueTexts[Text::viewDetails]);
}

// The headings are list items too and are called by their caption. The names of the items leave
// out the kind, as its column is hidden while the list is grouped by it.
TEST_F(IconListTest, EverythingInItHasAName) {
  makeList(ICONLIST_GROUP_EXPANDERS, FXQIconList::offersGrouping)->setAccessibleName(u"Shelf");
  show();
  list->changeGroupColumn(ShelfList::kind);
  pump();
  EXPECT_THAT(namelessThings(*window), IsEmpty());
  std::vector<std::string> parts;
  for (const AccessibleThing& thing : accessibleThings(*window)) {
    if (thing.role == QAccessible::ListItem) parts.push_back(thing.name);
  }
  EXPECT_THAT(parts, ElementsAre("fruit", "Apple, 10", "pear, 9", "quince, 1", "vegetable", "leek, 100"));
  shelf().things.clear();
  shelf().scheduleUpdate(FXQBrowser::itemsListed | FXQBrowser::itemsGone);
  pump();
  // An empty list still has one accessible item, whose text says that the list is empty.
  ASSERT_EQ(list->accessibleItemCount(), 1);
  EXPECT_EQ(list->accessibleItem(0).text, catalogueTexts[Text::emptyList]);
}

// Without a grouping one group, onlyGroup, holds everything. The pear is moved into a group inside
// it, which is listed after the items that lie directly in the outer one.
TEST_F(IconListTest, AGroupInAnotherGoesWithIt) {
  makeList(ICONLIST_GROUP_EXPANDERS);
  show();
  auto* outer = static_cast<FXQIconGroup*>(list->findGroup(FXQIconList::onlyGroup));
  outer->setCaption(u"all");
  FXQIconGroup* inner = list->addSubgroup(5, *outer, *shelf().item(0));
  inner->setCaption(u"some");
  list->findItemPosition(shelf().item(0).get())->setParent(inner);
  pump();
  EXPECT_THAT(list->shown(), ElementsAre("= all", "Apple", "leek", "quince", "= some", "pear"));
  FXQIconItem* pear = static_cast<FXQIconItem*>(list->findItemPosition(shelf().item(0).get()));
  EXPECT_FALSE(pear->getPlace().isEmpty());
  list->setCursor(pear);
  // The pointer loses its type on its way through the message. It is cast to the base class first,
  // since a base may lie at another address than the whole object.
  list->handle(nullptr, fxSelector(SEL_COMMAND, FXQIconList::ID_TOGGLE_COLLAPSE),
               static_cast<FXQBrowserViewGroup*>(outer));
  EXPECT_EQ(list->getCurrent(), outer) << "the item isn't in view any more";
  // Folding the outer group has to bring the inner one down to no height at all, heading included.
  waitFor([&] { return inner->getPlace().h == 0; });
  EXPECT_TRUE(pear->getPlace().isEmpty()) << "where the arrow keys would find it";
  key(Qt::Key_End);
  EXPECT_EQ(list->getCurrent(), outer) << "nothing else is in view";
}

// The first row becomes current and selected, the second changes neither. Equal texts still make
// two rows. For a number that doesn't fit, addItem() gives a null pointer and adds nothing, and
// listing the rows anew doesn't double them.
TEST_F(IconListTest, RowsMayComeFromCode) {
  auto* rows = new FXQSimpleList(window.get(), LAYOUT_FILL, &target, 5);
  rows->appendColumn(u"Name", FXQColumnInfo::SORTABLE);
  open(*window);
  FXQIconItem* first = rows->addItem(u"same");
  FXQIconItem* second = rows->addItem(u"same");
  EXPECT_EQ(rows->addItem(7, u"lost"), nullptr);
  EXPECT_EQ(rows->getCurrentItem(), first);
  EXPECT_TRUE(rows->getBrowser()->isSelected(first->getItem()));
  EXPECT_FALSE(rows->getBrowser()->isSelected(second->getItem()));
  rows->getBrowser()->scheduleUpdate(FXQBrowser::itemsListed);
  pump();
  EXPECT_EQ(rows->getItems().size(), 2U);
}

// Groups by the name and then ends it; the column of the check boxes, which was added by hand,
// must keep its width in both rounds.
TEST_F(IconListTest, TheCheckBoxesStayWhenAGroupingEnds) {
  auto* rows = new FXQSimpleList(window.get(), LAYOUT_FILL, &target, 5);
  rows->setListOptions(FXQIconList::offersGrouping);
  rows->appendColumn({}, 0, FXQIconList::checkColumn);
  rows->appendColumn(u"Name", FXQColumnInfo::SORTABLE | FXQColumnInfo::GROUPABLE);
  rows->addItem(u"pear");
  open(*window);
  for (const std::uint32_t column : {std::uint32_t{FXQIconList::nameColumn}, FXQIconList::noColumn}) {
    rows->changeGroupColumn(column);
    pump();
    EXPECT_GT(rows->getColumnWidth(FXQIconList::checkColumn), 0);
  }
}

TEST_F(IconListTest, RowsFromCodeAreCheckedGroupedAndStandBelowTheirCaptions) {
  // These numbers have to follow the order of the appendColumn() calls below, which are given no
  // numbers themselves.
  enum : std::uint32_t { name, kind };
  auto* rows = new FXQSimpleList(window.get(), std::uint32_t{LAYOUT_FILL} | ICONLIST_GROUP_CHECKS, &target, 5);
  rows->setListOptions(FXQIconList::offersGrouping);
  rows->getBrowser()->setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks);
  for (const auto* label : {u"Name", u"Kind"}) {
    rows->appendColumn(label, FXQColumnInfo::SORTABLE | FXQColumnInfo::GROUPABLE);
  }
  const auto add = [&](const char16_t* text, const char16_t* what) {
    FXQIconItem* row = rows->addItem(text);
    row->setText(kind, what);
    row->setMainIcon(kind, app.loadIcon("partition"), 0);
    return row;
  };
  FXQIconItem* pear = add(u"pear", u"fruit");
  add(u"leek", u"vegetable");
  open(*window);
  EXPECT_GT(pear->getTextRect(FXQIconList::checkColumn).w, 0) << "it was there before the column";

  // Remembers how far the text stands from the start of its column. The longer name then widens
  // the first column: if the second moves from 60 to 110 and the text stood at 80, it must now
  // stand at 130.
  const int column = rows->getColumnOffset(kind), inColumn = pear->getTextRect(kind).x - column;
  add(u"an apple a day", u"fruit");
  pump();
  EXPECT_GT(rows->getColumnOffset(kind), column);
  EXPECT_EQ(pear->getTextRect(kind).x, rows->getColumnOffset(kind) + inColumn);

  // Gives each row as caption/name, so that one comparison shows both the groups and the order
  // within them.
  const auto grouped = [&](std::uint32_t by) {
    rows->changeGroupColumn(by);
    pump();
    std::vector<std::string> shown;
    for (FXQBrowserViewItem* row : rows->getItems()) {
      const auto& caption = static_cast<FXQIconGroup*>(row->getParent())->getCaption();
      shown.push_back(Common::toUtf8(caption + u"/" + static_cast<FXQIconItem*>(row)->getText(name)));
    }
    return shown;
  };
  rows->setChecked(pear, true, true);
  // Within a group the rows keep the order in which they were added; nothing has sorted them by
  // name.
  EXPECT_THAT(grouped(kind), ElementsAre("fruit/pear", "fruit/an apple a day", "vegetable/leek"));
  EXPECT_EQ(static_cast<FXQIconGroup*>(pear->getParent())->getCheckState(), FXQBrowser::partlyChecked);
  // The cursor is on a heading that the next grouping removes. It must end on the pear, the first
  // item of that group.
  rows->setCursor(static_cast<FXQIconGroup*>(pear->getParent()));
  EXPECT_THAT(grouped(name), ElementsAre("an apple a day/an apple a day", "leek/leek", "pear/pear"));
  EXPECT_EQ(rows->getCurrentItem(), pear) << "the heading has gone";
  EXPECT_THAT(grouped(FXQIconList::noColumn), ElementsAre("/pear", "/leek", "/an apple a day"));
}

}  // namespace
