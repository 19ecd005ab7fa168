// Where containers put their children, and what they ask for.
#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_packer.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "toolkit/window_test.h"

namespace {

/// So wide, and as much higher as it is made narrower.
class Block : public FXWindow {
 public:
  // The area stays fixed, so a block that is asked for its height at another width shows whether a
  // container passed the right width on.
  Block(FXComposite* parent, std::uint32_t options, int width, int height)
      : FXWindow(parent, options, 0, 0, width, height), area_(width * height), width_(width) {}
  int getDefaultWidth() override { return width_; }
  // A block of 200 x 10 has area 2000, so 100 wide it is 20 high. A width of zero or less means
  // its own width, which also avoids dividing by zero.
  int getDefaultHeight(int width) override { return area_ / (width > 0 ? width : width_); }
  int getMinimalWidth() override { return width_ / 2; }

 private:
  int area_, width_;
};

// Writes "x,y,WxH" for each shown child in child order, parted by spaces; hidden children leave no
// trace.
std::string places(const FXWindow& parent) {
  std::string out;
  for (const FXWindow* child : parent.children()) {
    if (!child->shown()) continue;
    out += (out.empty() ? "" : " ") + std::to_string(child->getX()) + "," + std::to_string(child->getY()) + "," +
           std::to_string(child->getWidth()) + "x" + std::to_string(child->getHeight());
  }
  return out;
}

// The application is a member of the base class, so it exists before this window and outlives it.
class LayoutTest : public WindowTest {
 protected:
  FXTopWindow window{&app, u"Layout", DECOR_TITLE};
};

TEST_F(LayoutTest, ContainersPlaceByTheOptionsOfTheirChildren) {
  struct Child {
    std::uint32_t options;
    int width, height;
  };
  const auto horizontal = [this](std::uint32_t o) -> FXComposite* { return new FXHorizontalFrame(&window, o, 0, 10); };
  const auto vertical = [this](std::uint32_t o) -> FXComposite* { return new FXVerticalFrame(&window, o, 0, 10); };
  const auto packer = [this](std::uint32_t o) -> FXComposite* { return new FXPacker(&window, o, 0, 10); };
  const auto matrix = [this](std::uint32_t o) -> FXComposite* { return new FXMatrix(&window, 2, o, 0, 10); };
  // Gaps are 10 wide. Filling children: 200 less two gaps and the fixed 30 leaves 150, shared 20
  // to 40 as 50 and 100; a block of area 400 is then 8 high. Short room: 200 - 10 - 60 leaves 130,
  // and 2000 / 130 gives 15. In the matrix the growing column gets 200 - 50 - 10 = 140.
  const struct {
    const char* what;
    std::function<FXComposite*(std::uint32_t)> make;
    std::uint32_t options;
    std::vector<Child> children;
    const char* places;  // in 200 x 100
  } cases[] = {
      {"one after the other, one from the far end",
       horizontal,
       0,
       {{0, 30, 20}, {LAYOUT_RIGHT, 40, 20}, {LAYOUT_CENTER_Y, 20, 20}},
       "0,0,30x20 160,0,40x20 40,40,20x20"},
      {"those that fill share the rest by their size",
       horizontal,
       0,
       {{LAYOUT_FILL_X, 20, 20}, {LAYOUT_FILL_X | LAYOUT_FILL_Y, 40, 20}, {0, 30, 20}},
       "0,0,50x8 60,0,100x100 170,0,30x20"},
      {"what fills gives first when room is short",
       horizontal,
       0,
       {{LAYOUT_FILL_X, 200, 10}, {0, 60, 20}},
       "0,0,130x15 140,0,60x20"},
      {"all as wide as the widest", horizontal, PACK_UNIFORM_WIDTH, {{0, 30, 20}, {0, 50, 20}}, "0,0,50x12 60,0,50x20"},
      {"below each other",
       vertical,
       0,
       {{LAYOUT_FILL_X, 100, 20}, {LAYOUT_FILL_Y, 30, 20}, {LAYOUT_BOTTOM | LAYOUT_RIGHT, 40, 10}},
       "0,0,200x10 0,20,30x60 160,90,40x10"},
      {"a fixed size holds", vertical, 0, {{LAYOUT_FIX_WIDTH | LAYOUT_FIX_HEIGHT, 77, 33}}, "0,0,77x33"},
      {"each takes a side of what is left",
       packer,
       0,
       {{LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X, 200, 20},
        {LAYOUT_SIDE_LEFT | LAYOUT_FILL_Y, 30, 20},
        {LAYOUT_FILL, 10, 10}},
       "0,80,200x20 0,0,30x70 40,0,160x70"},
      {"columns as wide as they need, and one that grows",
       matrix,
       MATRIX_BY_COLUMNS,
       {{0, 50, 20}, {LAYOUT_FILL_COLUMN | LAYOUT_FILL_X, 20, 20}, {0, 30, 20}, {LAYOUT_FILL_COLUMN, 40, 30}},
       "0,0,50x20 60,0,140x2 0,30,30x20 60,30,40x30"},
  };
  for (const auto& c : cases) {
    FXComposite* container = c.make(c.options);
    for (const Child& child : c.children) new Block(container, child.options, child.width, child.height);
    // Places are read right after this without running the event loop, so positioning has to lay
    // out the children at once.
    container->position(0, 0, 200, 100);
    EXPECT_EQ(places(*container), c.places) << c.what;
    delete container;
  }
}

// At 120 wide the fixed block keeps 20 and the filling one gets 100, so its area of 2000 makes it
// 20 high. The outer frame only learns this if the row passes the width on to its children.
TEST_F(LayoutTest, HeightsFollowTheWidthThroughAllContainers) {
  auto* outer = new FXVerticalFrame(&window, LAYOUT_FILL, 0, 0);
  auto* row = new FXHorizontalFrame(outer, LAYOUT_FILL_X, 0, 0);
  new Block(row, 0, 20, 10);
  new Block(row, LAYOUT_FILL_X, 200, 10);
  EXPECT_EQ(outer->getDefaultWidth(), 220);
  EXPECT_EQ(outer->getDefaultHeight(220), 10);
  EXPECT_EQ(outer->getDefaultHeight(120), 20);
}

TEST_F(LayoutTest, ATextThatGrowsWrapsInsteadOfBeingCut) {
  auto* label =
      new FXLabel(&window, u"A text of several words that needs some room", nullptr, LAYOUT_FILL_X | JUSTIFY_LEFT);
  // About half of what the text needs on one line, so it has to take two lines or more.
  window.position(0, 0, label->getDefaultWidth() / 2 + 20, 200);
  open(window);
  const int before = label->getHeight();
  EXPECT_GE(before, 2 * label->getFont()->getFontHeight());
  label->setText(label->getText() + u" and then some more words that come later");
  // The new height is read only after the events that the longer text causes have run.
  pump();
  EXPECT_GT(label->getHeight(), before);
}

TEST_F(LayoutTest, AWindowIsNeverLargerThanItsScreen) {
  auto* area = new FXScrollWindow(&window, LAYOUT_FILL);
  // Larger than the screen both ways, so the window has to stop at the screen's edge and leave the
  // rest to scrolling.
  new Block(area, LAYOUT_FILL, 5000, 5000);
  open(window);
  const FXRectangle screen = window.freeScreen();
  EXPECT_LE(window.getWidth(), screen.w);
  EXPECT_LE(window.getHeight(), screen.h);
  EXPECT_TRUE(area->verticalScrollBar()->shown());
}

// At 150 high the block, which needs 200, doesn't fit. At 200 x 200 it fits exactly, but only
// without the bar: with the bar's width taken off, the block would be narrower and therefore
// higher than 200, and a layout that started from the bar now shown would keep it forever.
TEST_F(LayoutTest, AScrollBarGoesWhenThereIsRoomWithoutIt) {
  auto* area = new FXScrollWindow(&window, LAYOUT_FILL);
  new Block(area, LAYOUT_FILL, 200, 200);
  window.position(0, 0, 200, 150);
  open(window);
  EXPECT_TRUE(area->verticalScrollBar()->shown());
  window.resize(200, 200);
  pump();
  EXPECT_FALSE(area->verticalScrollBar()->shown());
}

// Ten blocks of 50 make 500 in a view of 200, so positions run from 0 down to 200 - 500 = -300.
// Across, 50 fits into 200, which holds the horizontal position at 0.
TEST_F(LayoutTest, ScrollingStaysWithinTheContent) {
  auto* area = new FXScrollWindow(&window, LAYOUT_FILL);
  auto* column = new FXVerticalFrame(area, 0, 0, 0);
  for (int i = 0; i < 10; ++i) new Block(column, LAYOUT_FIX_HEIGHT | LAYOUT_FIX_WIDTH, 50, 50);
  window.position(0, 0, 200, 200);
  open(window);
  ASSERT_TRUE(area->verticalScrollBar()->shown());
  EXPECT_FALSE(area->horizontalScrollBar()->shown());
  area->setPosition(-100, -10000);
  EXPECT_EQ(area->getXPosition(), 0);
  EXPECT_EQ(area->getYPosition(), -300);
  EXPECT_EQ(column->getY(), -300);
  area->showChild(*column->getFirst());
  EXPECT_EQ(area->getYPosition(), 0);
  // One notch towards the user. It is sent to a block inside the content, so the scroll area has
  // to get it from there.
  QWheelEvent wheel(QPointF(10, 10), QPointF(10, 10), {}, {0, -120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase,
                    false);
  QCoreApplication::sendEvent(column->getFirst()->widget(), &wheel);
  EXPECT_LT(area->getYPosition(), 0);
}

}  // namespace
