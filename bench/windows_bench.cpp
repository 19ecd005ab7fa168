// How long the windows take over large contents, drawn into memory with this machine's fonts.
#include <benchmark/benchmark.h>

#include "gui/text/fxq_text_layout.h"
#include "gui/text/fxq_text_view.h"
#include "gui/views/fxq_list_view.h"
#include "toolkit/window_test.h"

namespace {

struct Screen : WindowTest {
  void TestBody() override {}
  using WindowTest::key, WindowTest::open, WindowTest::pump;

  FXTopWindow window{&app, u"Bench", DECOR_TITLE, {0, 0, 500, 200}};
};

Common::WString longMarkup() {
  Common::WString markup;
  for (int i = 0; markup.size() < 64 * 1024; ++i) {
    markup += u"The <b>partition</b> number" + Common::fromUtf8(std::to_string(i)) + u" was found on this disk; ";
    if (i % 7 == 0) markup += u"<a href=x>more</a>\n";
  }
  return markup;
}

void LayOutLongText(benchmark::State& state) {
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
  for (int i = 0; i < 10000; ++i) view->appendItem(std::make_unique<Row>(i * 7919 % 10000));
  screen.open(screen.window);
  for (auto _ : state) {
    TestMouse::click(*view->getHeader(), 10, 5);
    screen.pump();
  }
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
BENCHMARK(IdleHalfASecond)->Unit(benchmark::kMillisecond)->Iterations(2);

}  // namespace
