// Lists with columns: sorted, narrowed and widened by mouse and keyboard.
#include "gui/views/fxq_list_view.h"

#include "gui/open_menu.h"
#include "platform/toolkit/fx_tooltip.h"

namespace {

// These are the numbers of the columns, not their places: clickHeader(1) means the second place,
// which is number.
enum Column : std::uint32_t { name = 1, number = 2, remark = 4 };

class Row : public FXQListViewItem {
 public:
  explicit Row(int value) : value(value) {}
  FXWString getCellText(std::uint32_t column) const override {
    return column == remark ? FXWString(u"<b>") : FXWString(Common::fromUtf8(std::to_string(value)));
  }
  // Numbers are compared as numbers, other columns by the base class, as texts. No value used here
  // is negative, so the difference can't overflow.
  int compare(const FXQListViewItem& other, std::uint32_t column) const override {
    if (column != number) return FXQListViewItem::compare(other, column);
    return value - static_cast<const Row&>(other).value;
  }
  const int value;
};

/// Rows that are known by their value.
class FilledList : public FXQListView {
 public:
  using FXQListView::FXQListView;
  // The value serves as identity, so a row is known again after a refill even when it stands
  // elsewhere.
  std::unique_ptr<FXQListViewItemId> makeItemId(int row) const override {
    return std::make_unique<FXQListViewItemId>(static_cast<Row*>(getItem(row))->value);
  }
  std::vector<int> values;

 protected:
  // Knows the name alone. setupColumns() asks for the number too, which must then be left out, so
  // the header has one column.
  bool getColumnInfo(FXQColumnInfo& info) const override { return info.id == name; }
  void setupColumns() override {
    for (const std::uint32_t column : {name, number}) addColumn(column);
  }
  bool fillsItself() const override { return true; }
  void fillItems() override {
    for (const int value : values) appendItem(std::make_unique<Row>(value));
  }
};

}  // namespace

class ListView : public WindowTest {
 protected:
  ListView() {
    view->setColumns({{name, u"Name", FXQColumnInfo::SORTABLE | FXQColumnInfo::ALWAYS_SHOWN, 0},
                      {number, u"Number", FXQColumnInfo::SORTABLE, 0},
                      {remark, u"Remark", FXQColumnInfo::STRETCHED, 0}});
  }
  void add(std::initializer_list<int> values) {
    for (const int value : values) view->appendItem(std::make_unique<Row>(value));
  }
  std::vector<int> shown() const {
    std::vector<int> values;
    for (int row = 0; row < view->getList()->getNumItems(); ++row) {
      values.push_back(static_cast<Row*>(view->getItem(row))->value);
    }
    return values;
  }
  // Takes the place in the header, counted from 0, and not a value of Column.
  void clickHeader(int column) {
    TestMouse::click(*header, header->getItemOffset(column) + 10, 5);
    pump();
  }
  void choose(Common::WStringView text) { chooseInMenu(text, window); }

  FXTopWindow window{&app, u"List", DECOR_TITLE, {0, 0, 500, 200}};
  FXQListView* view = new FXQListView(&window, nullptr, 0, LAYOUT_FILL);
  // Taken from the view, so it has to be declared after it.
  FXQHeader* header = view->getHeader();
};

// A row that is added later goes to its place in the present order, falling at that moment. The
// remark isn't SORTABLE, so a click on it changes nothing.
TEST_F(ListView, SortsByMouseAndKeyboard) {
  add({10, 9, 100});
  open(window);
  clickHeader(1);
  EXPECT_EQ(shown(), (std::vector{9, 10, 100}));
  clickHeader(1);
  EXPECT_EQ(shown(), (std::vector{100, 10, 9}));
  add({50});
  EXPECT_EQ(shown(), (std::vector{100, 50, 10, 9}));
  clickHeader(2);
  EXPECT_EQ(shown(), (std::vector{100, 50, 10, 9})) << "nothing to sort by";

  view->setFocus();
  pump();
  key(Qt::Key_Backtab, Qt::ShiftModifier);
  ASSERT_TRUE(header->hasFocus());
  key(Qt::Key_Space);
  // As texts, 10 and 100 come before 50 and 9. The number column then returns in the falling order
  // it had last, and another Space turns it round.
  EXPECT_EQ(shown(), (std::vector{10, 100, 50, 9})) << "as texts";
  key(Qt::Key_Right);
  key(Qt::Key_Space);
  EXPECT_EQ(shown(), (std::vector{100, 50, 10, 9})) << "as it was sorted last";
  key(Qt::Key_Space);
  EXPECT_EQ(shown(), (std::vector{9, 10, 50, 100}));

  // The column that the keys were at is gone.
  view->setColumns({{name, u"Name", FXQColumnInfo::SORTABLE}});
  // With one column left, Right has nowhere to go, and Space must sort by the name.
  key(Qt::Key_Right);
  key(Qt::Key_Space);
  EXPECT_EQ(shown(), (std::vector{10, 100, 50, 9}));
}

TEST_F(ListView, HidesColumnsAndShowsThemAgain) {
  add({1});
  open(window);
  EXPECT_EQ(header->getDefaultWidth(), view->getViewportWidth());
  TestMouse::click(*header, 20, 5, Qt::RightButton);
  pump();
  choose(u"Number");
  EXPECT_FALSE(header->isColumnVisible(1));
  // A hidden column keeps its place in the header but takes no width, so the third starts where
  // the first ends. It is missing from the accessible text as well.
  EXPECT_EQ(header->getItemOffset(2), header->getItemSize(0));
  EXPECT_EQ(header->getDefaultWidth(), view->getViewportWidth()) << "the others take its room";
  EXPECT_EQ(view->getItem(0)->getAccessibleText(), u"1, <b>");

  view->setFocus();
  pump();
  key(Qt::Key_Menu);
  choose(u"Name");
  EXPECT_TRUE(header->isColumnVisible(0)) << "this one always stays";
  key(Qt::Key_Menu);
  choose(u"Number");
  EXPECT_TRUE(header->isColumnVisible(1));
}

TEST_F(ListView, ShowsCutTextsWhole) {
  add({1234567});
  open(window);
  const FXTooltip& tip = *view->getTooltip();
  const auto pointAt = [&](int x) {
    // The real pointer is moved too, since the test later compares its position with that of the
    // tooltip.
    QCursor::setPos(view->getList()->widget()->mapToGlobal(QPoint(x, 5)));
    TestMouse::move(*view->getList(), x, 5);
    pump();
  };
  pointAt(20);
  EXPECT_EQ(tip.getText(), u"");
  const int edge = header->getItemSize(0);
  // Drags the right border of the first column to 40 pixels, so that the seven digits no longer
  // fit.
  TestMouse::press(*header, edge, 5);
  TestMouse::move(*header, 40, 5);
  TestMouse::release(*header, 40, 5);
  pointAt(20);
  EXPECT_EQ(tip.getText(), u"1234567");
  EXPECT_TRUE(QTest::qWaitFor([&] { return tip.shown(); }));
  const FXRectangle over = {tip.getX(), tip.getY(), tip.getWidth(), tip.getHeight()};
  EXPECT_TRUE(over.contains(QCursor::pos().x(), QCursor::pos().y())) << "it lies over the cell";
  if (QGuiApplication::platformName() == "xcb") {
    EXPECT_FALSE(QTest::qWaitFor([&] { return !tip.shown(); }, 500)) << "it stays under the pointer";
  }

  // A column with a width of its own isn't widened for a longer text, here eight digits.
  view->setColumns({{name, u"Name", 0, FXQColumnInfo::unknown, edge}, {remark, u"Remark"}});
  add({12345678});
  pump();
  EXPECT_EQ(header->getItemSize(0), edge) << "its own width, be it too little";
}

TEST_F(ListView, RowsFollowAColumnThatGrows) {
  struct Drawn : Row {
    using Row::Row;
    // Counts the drawings. The counter is mutable because draw() is const.
    void draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const override {
      ++times;
      Row::draw(list, dc, x, y, w, h);
    }
    mutable int times = 0;
  };
  auto row = std::make_unique<Drawn>(1);
  // Stays valid after the move, as the view takes over the object itself and not a copy.
  const Drawn& first = *row;
  view->appendItem(std::move(row));
  open(window);
  first.times = 0;
  add({1234567890});
  pump();
  EXPECT_GT(first.times, 0);
}

TEST_F(ListView, FillsItselfAndKeepsWhatWasSelected) {
  auto* filled = new FilledList(&window, nullptr, 0, LAYOUT_FILL);
  filled->values = {1, 2, 3, 4};
  filled->setChecks(true);
  open(window);
  const FXList& list = *filled->getList();
  ASSERT_EQ(list.getNumItems(), 4);
  EXPECT_EQ(filled->getHeader()->getNumItems(), 1);
  // Selects the values 2, 3 and 4. After the refill with 4, 3, 5 the first two rows must be
  // selected, and the current one is 4, now in row 0.
  for (const int row : {1, 2, 3}) filled->selectItem(row, false);
  filled->values = {4, 3, 5};
  filled->refresh(0);
  EXPECT_TRUE(list.isItemSelected(0) && list.isItemSelected(1) && !list.isItemSelected(2));
  EXPECT_EQ(list.getCurrentItem(), 0);

  filled->destroy();
  // Creating the list anew must not add its column a second time.
  filled->create();
  EXPECT_EQ(filled->getHeader()->getNumItems(), 1);
}

TEST_F(ListView, ShowsWhereTheKeyboardIsOnATickedRow) {
  view->setChecks(true);
  add({1});
  open(window);
  FXList& list = *view->getList();
  list.setFocus();
  list.selectItem(0);
  pump();
  const QImage seen = list.widget()->grab().toImage();
  // Compares the outermost pixel of the row with one further in: they differ if a frame marks the
  // focus.
  EXPECT_NE(seen.pixel(0, 5), seen.pixel(3, 5));
}

TEST_F(ListView, SortsManyRows) {
  // 7919 shares no factor with 10000, so each value from 0 to 9999 comes exactly once, well mixed,
  // and the last row must be 9999.
  for (int i = 0; i < 10000; ++i) add({i * 7919 % 10000});
  open(window);
  for (const int column : {0, 1}) clickHeader(column);
  EXPECT_EQ(shown()[9999], 9999);
}
