// Rectangles and the regions made of them.
#include <gtest/gtest.h>

#include "platform/toolkit/fx_region.h"

namespace {

// Checks how rectangles meet, join and test for points, up to widths whose right edge no longer
// fits 32 bits, and how a region shrinks as parts are cut out of it.
TEST(Rectangle, HoldsTheLargestWidths) {
  const FXRectangle endless = {10, 10, INT32_MAX, INT32_MAX};
  EXPECT_TRUE(endless.contains(INT32_MAX, 10));
  EXPECT_EQ(endless.intersect({0, 0, 30, 40}), (FXRectangle{10, 10, 20, 30}));
  EXPECT_FALSE(FXRegion(endless).isEmpty());
}

TEST(Rectangle, IsNothingWithoutACommonPart) {
  EXPECT_EQ((FXRectangle{0, 0, 5, 5}.intersect({5, 0, 5, 5})), FXRectangle());
  EXPECT_EQ((FXRectangle{3, 3, 0, 5}.unite({5, 0, 5, 5})), (FXRectangle{5, 0, 5, 5}));
  EXPECT_FALSE((FXRectangle{0, 0, 5, 5}.contains(5, 0)));
}

TEST(Region, KeepsWhatIsLeft) {
  FXRegion left(0, 0, 10, 10);
  left.subtract(FXRectangle{2, 2, 3, 3});
  EXPECT_FALSE(left.contains(2, 2));
  EXPECT_TRUE(left.contains(5, 2));
  EXPECT_EQ(left.bounds(), (FXRectangle{0, 0, 10, 10}));
  int area = 0;
  for (const FXRectangle& rect : left.rectangles()) area += rect.w * rect.h;
  // 10 * 10 less the hole of 3 * 3 is 91. A larger sum would mean that the region's rectangles
  // overlap.
  EXPECT_EQ(area, 91);

  left.offset(100, 0).intersect(FXRectangle{102, 2, 3, 3});
  EXPECT_TRUE(left.isEmpty());
}

}  // namespace
