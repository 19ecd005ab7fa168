// A view of a browser in a real window, with keys and mouse.
#include <gmock/gmock.h>

#include <QMenu>

#include "gui/app_test.h"
#include "gui/open_menu.h"
#include "gui/path_browser.h"
#include "gui/views/fxq_browser_view.h"
#include "toolkit/listener.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Puts a view with cells of a fixed size over a browser that has three letters with one to three
// digits below them, and drives it by mouse, keys and direct calls. Table decides which paths get
// a cell and makes a Row for each letter; Row sets its cells side by side, so click() can work out
// a point from column and row. Selection and checks live in the browser, and the view catches up
// with scheduled updates in pump().
constexpr int cellWidth = 40, cellHeight = 20;

struct Cell : FXQBrowserViewItem {
  using FXQBrowserViewItem::FXQBrowserViewItem;
  int getDefaultWidth() override { return cellWidth; }
  // Nothing is drawn. The cell notes the check state it was painted with, so a test can tell
  // whether a change led to a new painting.
  void paint(FXDC&, const FXRectangle&) override {
    painted = static_cast<const FXQBrowserView*>(getView())->getItemCheckState(getItem());
  }

  int painted = FXQBrowser::unchecked;
};

struct Row : FXQBrowserViewGroup {
  using FXQBrowserViewGroup::FXQBrowserViewGroup;
  int getDefaultWidth() override { return static_cast<int>(children().size()) * cellWidth; }
  int getHeightForWidth(int) override { return cellHeight; }
  void layout() override {
    int x = 0;
    // The exchange hands out the old x and moves it on, so three cells start at 0, 40 and 80.
    for (const auto& cell : children()) cell->position({std::exchange(x, x + cellWidth), 0, cellWidth, cellHeight});
  }
};

/// A row for each letter, with a cell for each digit below it.
class Table : public FXQBrowserView {
 public:
  using FXQBrowserView::FXQBrowserView;

  std::vector<std::string> cells() const {
    std::vector<std::string> paths;
    for (const FXQBrowserViewItem* cell : getItems()) paths.push_back(pathOf(cell->getItem()));
    return paths;
  }
  std::string cursor() const { return pathOf(getCursor() ? getCursor()->getItem() : nullptr); }

 protected:
  bool isRecursive() const override { return true; }
  // A letter such as "/a" has two characters and gets no cell of its own.
  bool acceptsItem(const FXQBrowserItem& item) const override { return pathOf(&item).size() > 2; }
  // The character after the slash is the key, so findGroup('c') gives the row of /c/1. The path
  // needs at least two characters, which holds for accepted items but not for the root.
  std::uint32_t getGroupKey(const FXQBrowserItem& item) const override { return pathOf(&item)[1]; }
  std::unique_ptr<FXQBrowserViewGroup> createGroup(std::uint32_t key, const FXQBrowserItem&) override {
    return std::make_unique<Row>(key);
  }
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override {
    return std::make_unique<Cell>(std::move(item));
  }
};

class BrowserViewTest : public AppTestOf<FXQuorvexApp> {
 protected:
  BrowserViewTest() {
    for (const char* path : {"/a/1", "/a/2", "/a/3", "/b/1", "/c/1", "/c/2", "/c/3"}) {
      browser->paths.insert(path);
      // The first two characters are the path of the letter, which has to be listed too. Adding it
      // again with the next digit changes nothing, as the paths are a set.
      browser->paths.insert(std::string(path, 2));
    }
    view = new Table(&window, browser, LAYOUT_FILL);
    view->setTarget(&target);
  }
  void show() { open(window); }
  void click(int column, int row, Qt::MouseButton button = Qt::LeftButton) {
    TestMouse::click(*view, column * cellWidth + cellWidth / 2, row * cellHeight + cellHeight / 2, button);
    pump();
  }
  /// The entry of the menu that is open, which it closes.
  std::string menuEntry() {
    auto* menu = dynamic_cast<QMenu*>(QApplication::activePopupWidget());
    if (!menu) return "none";
    const std::string entry = menu->actions().front()->text().toStdString();
    menu->close();
    // The window becomes active again so that keys sent after the menu has closed reach it.
    window.widget()->activateWindow();
    pump();
    return entry;
  }
  std::vector<std::string> selected() const {
    std::vector<std::string> paths;
    for (const auto& item : browser->getSet(FXQBrowser::selection)) paths.push_back(pathOf(item.get()));
    return paths;
  }

  Processor::CountedPtr<PathBrowser> browser = Processor::makeCounted<PathBrowser>(std::set<std::string>());
  Listener target;
  Table* view = nullptr;
  // Declared last and so destroyed first: the view inside it refers to the target, which has to
  // outlast it.
  FXTopWindow window{&app, u"Table", DECOR_TITLE, {0, 0, 300, 100}};
};

}  // namespace

TEST_F(BrowserViewTest, ShowsWhatTheBrowserListsAndKeepsTheCursor) {
  show();
  EXPECT_THAT(view->cells(), ElementsAre("/a/1", "/a/2", "/a/3", "/b/1", "/c/1", "/c/2", "/c/3"));
  EXPECT_EQ(view->cursor(), "/a/1");
  browser->setCurrentItem(item("/c/2").get(), true);
  pump();
  EXPECT_EQ(view->cursor(), "/c/2");
  for (const char* gone : {"/a/1", "/b/1"}) browser->paths.erase(gone);
  browser->scheduleUpdate(FXQBrowser::itemsListed);
  pump();
  EXPECT_THAT(view->cells(), ElementsAre("/a/2", "/a/3", "/c/1", "/c/2", "/c/3"));
  EXPECT_EQ(view->cursor(), "/c/2");
  // An opened item narrows the view to what lies below it. The cursor was on /c/2, which is no
  // longer shown, so it goes to the first cell.
  browser->setOpenedItem(item("/a").get(), true);
  pump();
  EXPECT_THAT(view->cells(), ElementsAre("/a/2", "/a/3"));
  EXPECT_EQ(view->cursor(), "/a/2");
  // These notices work at once, without pump(). /b/5 is left out because it doesn't lie in the
  // opened /a, while /a/5 gets a cell although it isn't among the paths.
  for (const char* come : {"/a/5", "/b/5"}) browser->notifyViews(SEL_INSERTED, item(come).get());
  EXPECT_THAT(view->cells(), ElementsAre("/a/2", "/a/3", "/a/5"));
  for (const char* gone : {"/a", "/a/2", "/a/3"}) browser->paths.erase(gone);
  // With the opened item gone the view goes back to showing everything. /b/1 was erased before and
  // /a/5 was never listed, so the row of c is what remains.
  browser->notifyViews(SEL_DELETED, item("/a").get());
  pump();
  EXPECT_THAT(view->cells(), ElementsAre("/c/1", "/c/2", "/c/3"));
}

TEST_F(BrowserViewTest, AClickSelectsAndTellsTheTarget) {
  browser->setItemEnabled(item("/a/2").get(), false, false);
  show();
  std::vector<std::string> clicked;
  target.answer = [&](unsigned type, unsigned, void* data) {
    if (type == SEL_CLICKED) clicked.push_back(pathOf(static_cast<FXQBrowserItem*>(data)));
    return 1;
  };
  click(2, 0);
  EXPECT_THAT(selected(), ElementsAre("/a/3"));
  // A disabled item keeps out of the selection, but the target still hears of the click, as the
  // list at the end shows.
  click(1, 0);
  EXPECT_THAT(selected(), ElementsAre("/a/3"));
  click(2, 2, Qt::RightButton);
  EXPECT_EQ(menuEntry(), "/c/3");
  EXPECT_THAT(selected(), ElementsAre("/c/3"));
  key(Qt::Key_Menu);
  EXPECT_EQ(menuEntry(), "/c/3");
  // Column 3 puts the point at x = 140, and the row ends at 120. A click beside the cells clears
  // the selection and sends no SEL_CLICKED.
  click(3, 0);
  EXPECT_THAT(selected(), IsEmpty());
  EXPECT_THAT(clicked, ElementsAre("/a/3", "/a/2"));
}

TEST_F(BrowserViewTest, TheMenuTargetTakesTheCommandsOfTheItems) {
  std::vector<std::string> taken;
  auto owner = std::make_unique<Listener>();
  owner->answer = [&](unsigned type, unsigned id, void* data) {
    // The id comes right before the path, so "63/a/3" is command 63 for /a/3. The menu and both
    // keys must name the same item.
    if (type == SEL_COMMAND) taken.push_back(std::to_string(id) + pathOf(static_cast<FXQBrowserItem*>(data)));
    return 1;
  };
  browser->setMenuTarget(std::move(owner));
  show();
  click(2, 0, Qt::RightButton);
  chooseInMenu(u"Check", window);
  key(Qt::Key_Delete);
  key(Qt::Key_Insert);
  EXPECT_THAT(taken, ElementsAre("63/a/3", "67/a/3", "68/a/3"));
}

TEST_F(BrowserViewTest, AClickChecksWhereTheBrowserSaysSo) {
  // In this toolkit 0 says that a message wasn't handled, which leaves the click to the view.
  target.answer = [](unsigned, unsigned, void*) { return 0; };
  browser->setMode(FXQBrowser::selectsItem | FXQBrowser::clickChecks);
  browser->setInSet(FXQBrowser::uncheckable, item("/b/1").get(), true, false);
  show();
  click(0, 0);
  click(0, 1);
  EXPECT_TRUE(browser->getCheckState(item("/a/1").get()));
  EXPECT_FALSE(browser->getCheckState(item("/b/1").get()));
}

TEST_F(BrowserViewTest, ACheckIsPaintedOnAllThatItCovers) {
  browser->setMode(FXQBrowser::selectsItem | FXQBrowser::checksTree);
  show();
  browser->checkItem(item("/a").get(), true, FXQBrowser::check);
  pump();
  std::vector<int> painted;
  // The check was set on /a, which has no cell, so its three cells have to be painted again for a
  // change they weren't named in.
  for (const FXQBrowserViewItem* cell : view->getItems()) painted.push_back(static_cast<const Cell*>(cell)->painted);
  EXPECT_THAT(painted, ElementsAre(1, 1, 1, 0, 0, 0, 0));
}

TEST_F(BrowserViewTest, FindsNeighboursInEveryDirection) {
  using enum FXQTerminal::Direction;
  browser->setItemEnabled(item("/c/2").get(), false, false);
  show();
  // /c/2 is disabled and has to be skipped, so right of /c/1 comes /c/3. Up and down keep to the
  // column: below /a/3 the short row b has nothing, which leads on to /c/3, and below /a/2 there
  // is nothing enabled at all.
  const struct {
    std::string from;
    Table::Direction direction;
    std::string to;
  } cases[] = {
      {"/a/3", left, "/a/2"}, {"/a/1", left, "none"}, {"/c/1", right, "/c/3"}, {"/b/1", right, "none"},
      {"/a/1", down, "/b/1"}, {"/a/3", down, "/c/3"}, {"/a/2", down, "none"},  {"/c/3", up, "/a/3"},
      {"/c/1", up, "/b/1"},   {"/a/1", up, "none"},
  };
  for (const auto& [from, direction, to] : cases) {
    view->setCursor(view->findItemPosition(item(from).get()));
    const FXQBrowserViewItem* found = view->navigateFromCurrent(direction);
    EXPECT_EQ(pathOf(found ? found->getItem() : nullptr), to) << from;
  }
  view->setCursor(view->findItemPosition(item("/c/3").get()));
  EXPECT_EQ(view->nextEnabledPosition(), nullptr);
  EXPECT_EQ(pathOf(view->previousEnabledPosition()->getItem()), "/c/1");
  browser->setItemEnabled(item("/a/1").get(), false, false);
  view->setCursor(view->findItemPosition(item("/a/2").get()));
  // No enabled item lies before /a/2, yet the answer is the disabled first item and not null,
  // unlike nextEnabledPosition() at the other end.
  EXPECT_EQ(pathOf(view->previousEnabledPosition()->getItem()), "/a/1") << "the way back ends there";

  const FXQBrowserViewGroup* row = view->findGroup('c');
  // The row itself as the argument means a start before its first child, and null for
  // previousEnabledChild means a start behind its last.
  const FXQBrowserViewItem* first = row->nextEnabledChild(row);
  EXPECT_EQ(pathOf(first->getItem()), "/c/1");
  EXPECT_EQ(pathOf(row->nextEnabledChild(first)->getItem()), "/c/3");
  EXPECT_EQ(pathOf(row->previousEnabledChild(nullptr)->getItem()), "/c/3");
  EXPECT_EQ(row->previousEnabledChild(first), nullptr);
}

TEST_F(BrowserViewTest, TerminalsHaveAPlaceAndAnOrder) {
  FXQTerminal one, other;
  // Which of the two comes first is left open; exactly one of the answers has to be true.
  EXPECT_NE(one.lessThan(other), one.greaterThan(other));
  EXPECT_FALSE(one.lessThan(one) || one.greaterThan(one));
  one.position({10, 10, 5, 5});
  EXPECT_TRUE(one.contains(14, 14));
  // From 10 with a width of 5 the place covers 10 to 14, so 15 is the first point outside.
  EXPECT_FALSE(one.contains(15, 14));
}

TEST_F(BrowserViewTest, ScrollsToTheCursor) {
  // With a to c this makes 26 rows of 20, together 520, in a window that is 100 high.
  for (char letter = 'd'; letter <= 'z'; ++letter) {
    browser->paths.insert(std::string("/") + letter);
    browser->paths.insert(std::string("/") + letter + "/1");
  }
  browser->setCurrentItem(item("/z/1").get(), false);
  show();
  browser->scheduleUpdate(FXQBrowser::currentChanged);
  pump();
  const FXRectangle last = view->getCursor()->getPlaceInWindow();
  EXPECT_EQ(last.y + last.h, view->getViewportHeight());
  view->setCursor(view->getItems().front());
  // Moving the cursor scrolls at once, without pump().
  EXPECT_EQ(view->getYPosition(), 0);
  EXPECT_TRUE(view->isItemFocused(view->getItems().front()->getItem()));
  EXPECT_FALSE(view->isItemFocused(item("/z/1").get()));
}

TEST_F(BrowserViewTest, OneThatOnlyShowsCantBeChanged) {
  view->setOptions(view->getOptions() | BROWSERVIEW_DISPLAY_ONLY);
  browser->setItemEnabled(item("/a/1").get(), false, false);
  show();
  click(0, 0);
  click(0, 1, Qt::RightButton);
  EXPECT_THAT(selected(), IsEmpty());
  // The browser has /a/1 disabled, but a view that only shows treats it as enabled.
  EXPECT_TRUE(view->isEnabled(*view->getItems().front()));
}
