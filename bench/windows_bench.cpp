// How long the windows take over large contents, drawn into memory with this machine's fonts.
#include <benchmark/benchmark.h>

#include "gui/app_test.h"
#include "gui/shelf.h"
#include "gui/text/fxq_text_layout.h"
#include "gui/text/fxq_text_view.h"
#include "gui/views/fxq_list_view.h"
#include "toolkit/window_test.h"

namespace {

// Opens windows through the fixtures of the tests and times how they lay out, scroll, sort, group
// and fill large contents. The fixtures get an empty TestBody(), which lets a benchmark create
// them as plain objects without a test runner. Windows and contents are made before the timed
// loop; within it, keys, clicks or direct calls cause the work, and where that is put off, the
// events are handled before the round ends.
struct Screen : WindowTest {
  void TestBody() override {}
  using WindowTest::key, WindowTest::open, WindowTest::pump;

  FXTopWindow window{&app, u"Bench", DECOR_TITLE, {0, 0, 500, 200}};
};

Common::WString longMarkup() {
  Common::WString markup;
  for (int i = 0; markup.size() < 64 * 1024; ++i) {
    markup += u"The <b>partition</b> number" + Common::fromUtf8(std::to_string(i)) + u" was found on this disk; ";
    // A line ends after every seventh sentence at most, so the paragraphs are long and have to be
    // wrapped.
    if (i % 7 == 0) markup += u"<a href=x>more</a>\n";
  }
  return markup;
}

void LayOutLongText(benchmark::State& state) {
  // Not used by name, but fonts can't be measured without an application, which it holds.
  const Screen screen;
  const Common::WString markup = longMarkup();
  FXQTextLayout layout(nullptr);
  for (auto _ : state) {
    layout.readMarkup(markup);
    layout.layout(600);
  }
}

void ScrollLongText(benchmark::State& state) {
  Screen screen;
  auto* view = new FXQTextView(&screen.window, nullptr, 0, LAYOUT_FILL | TEXTVIEW_SELECTABLE);
  view->setText(longMarkup());
  screen.open(screen.window);
  view->setFocus();
  int step = 0;
  // A hundred steps down, then a hundred up, and so on, so that the view keeps moving instead of
  // resting at an end.
  for (auto _ : state) screen.key(step++ / 100 % 2 ? Qt::Key_Up : Qt::Key_Down);
}

struct Row : FXQListViewItem {
  explicit Row(int number) : text(Common::fromUtf8(std::to_string(number))) {}
  FXWString getCellText(std::uint32_t) const override { return text; }
  const FXWString text;
};

void Sort10000Rows(benchmark::State& state) {
  Screen screen;
  auto* view = new FXQListView(&screen.window, nullptr, 0, LAYOUT_FILL);
  view->setColumns({{1, u"Name", FXQColumnInfo::SORTABLE, 0}});
  // 7919 shares no factor with 10000, so each number from 0 to 9999 comes once, out of order: 0,
  // 7919, 5838, 3757.
  for (int i = 0; i < 10000; ++i) view->appendItem(std::make_unique<Row>(i * 7919 % 10000));
  screen.open(screen.window);
  for (auto _ : state) {
    TestMouse::click(*view->getHeader(), 10, 5);
    screen.pump();
  }
}

/// Ten thousand things of a hundred kinds, in a table.
struct LongList : AppTestOf<FXQuorvexApp> {
  LongList() {
    std::vector<Thing> things;
    for (int i = 0; i < 10000; ++i) {
      const auto number = [](int value) { return Common::fromUtf8(std::to_string(value)); };
      things.push_back({u"Thing " + number(i * 7919 % 10000), u"kind " + number(i % 100), i});
    }
    list = new ShelfList(&window, std::move(things), LAYOUT_FILL, FXQIconList::offersGrouping);
    open(window);
  }
  void TestBody() override {}
  /// As it comes onto the screen.
  void finish() {
    pump();
    // Paints at once, where update() would leave it to a later event and outside the time.
    window.widget()->repaint();
  }
  using WindowTestOf::key;

  FXTopWindow window{&app, u"Bench", DECOR_TITLE, {0, 0, 800, 600}};
  ShelfList* list = nullptr;
};

void Fill10000Items(benchmark::State& state) {
  LongList screen;
  for (auto _ : state) {
    // This merely schedules the work; finish() has it done within the round.
    screen.list->getBrowser()->scheduleUpdate(FXQBrowser::itemsListed);
    screen.finish();
  }
}

void Sort10000Items(benchmark::State& state) {
  LongList screen;
  std::uint32_t column = 0;
  for (auto _ : state) {
    // Begins with count and then changes between the two columns, so that no round finds the list
    // sorted already.
    screen.list->sortByColumnId(column = column ? 0 : std::uint32_t{ShelfList::count});
    screen.finish();
  }
}

void Group10000Items(benchmark::State& state) {
  LongList screen;
  bool isGrouped = false;
  for (auto _ : state) {
    // Every other round removes the groups, so the time is the mean of both ways.
    screen.list->changeGroupColumn((isGrouped = !isGrouped) ? std::uint32_t{ShelfList::kind} : FXQIconList::noColumn);
    screen.finish();
  }
}

void ScrollAPageOf10000Items(benchmark::State& state) {
  LongList screen;
  screen.list->setFocus();
  int step = 0;
  for (auto _ : state) screen.key(step++ / 100 % 2 ? Qt::Key_PageUp : Qt::Key_PageDown);
}

/// Its processor time is what counts.
void IdleHalfASecond(benchmark::State& state) {
  Screen screen;
  screen.open(screen.window);
  for (auto _ : state) QTest::qWait(500);
}

BENCHMARK(LayOutLongText)->Unit(benchmark::kMillisecond);
BENCHMARK(ScrollLongText)->Unit(benchmark::kMillisecond);
BENCHMARK(Sort10000Rows)->Unit(benchmark::kMillisecond);
BENCHMARK(Fill10000Items)->Unit(benchmark::kMillisecond);
BENCHMARK(Sort10000Items)->Unit(benchmark::kMillisecond);
BENCHMARK(Group10000Items)->Unit(benchmark::kMillisecond);
BENCHMARK(ScrollAPageOf10000Items)->Unit(benchmark::kMillisecond);
// The library chooses the number of rounds by processor time, of which waiting uses hardly any, so
// without a fixed number this would run very long.
BENCHMARK(IdleHalfASecond)->Unit(benchmark::kMillisecond)->Iterations(2);

}  // namespace
