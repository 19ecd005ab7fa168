/*
 * Paints areas through an FXDC: frames stretched from a picture, gradients, tiles and the bands
 * under rows. The functions keep no state of their own, and those that need another foreground
 * colour put the old one back before they return.
 */
#include "platform/toolkit/fx_theme.h"

#include <QLinearGradient>

#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"

namespace {

struct Span {
  int start, size;
};

/// Begin, middle and end of a side. The ends keep their size unless there is no room for both.
std::array<Span, 3> split(int start, int size, int end) {
  // With size 30 and ends of 5 the pieces are 5, 20 and 5. With size 7 they are 3, 0 and 4: the
  // ends share the room and the middle vanishes.
  const int first = std::min(end, size / 2), last = std::min(end, size - first);
  return {{{start, first}, {start + first, size - first - last}, {start + size - last, last}}};
}

}  // namespace

void FXTheme::DrawBorder(FXDC& dc, const FXRectangle& rect, const FXImage& image, const FXRectangle& part,
                         unsigned mode) {
  // Leaves at least one pixel in the middle to stretch: a part 11 wide has ends of 5, one 10 wide
  // has ends of 4 and a middle of 2.
  const int endX = (part.w - 1) / 2, endY = (part.h - 1) / 2;
  const auto fromX = split(part.x, part.w, endX), fromY = split(part.y, part.h, endY);
  const auto toX = split(rect.x, rect.w, endX), toY = split(rect.y, rect.h, endY);
  // A background of 0 means that no colour is set, and then nothing is filled.
  if (!(mode & BORDER_ALPHA) && dc.getBackground()) {
    const FXColor foreground = dc.getForeground();
    dc.setForeground(dc.getBackground());
    dc.fillRectangle(rect);
    dc.setForeground(foreground);
  }
  for (std::size_t row = 0; row < 3; ++row) {
    for (std::size_t column = 0; column < 3; ++column) {
      const bool middle = row == 1 && column == 1;
      if (!(mode & (middle ? BORDER_MIDDLE : BORDER_SIDES))) continue;
      dc.drawStretched(image, {fromX[column].start, fromY[row].start, fromX[column].size, fromY[row].size},
                       {toX[column].start, toY[row].start, toX[column].size, toY[row].size});
    }
  }
}

void FXTheme::GradientFill(FXDC& dc, const FXRectangle& rect, bool vertical) {
  if (dc.getForeground() == dc.getBackground()) return dc.fillRectangle(rect);
  QLinearGradient gradient(rect.x, rect.y, vertical ? rect.x : rect.x + rect.w, vertical ? rect.y + rect.h : rect.y);
  gradient.setColorAt(0, toQColor(dc.getForeground()));
  gradient.setColorAt(1, toQColor(dc.getBackground()));
  dc.painter().fillRect(rect.toQRect(), gradient);
}

void FXTheme::Tile(FXDC& dc, const FXRectangle& rect, const FXImage& image) {
  const int w = image.getWidth(), h = image.getHeight();
  // Keeps an empty picture from causing a division by zero below.
  if (w <= 0 || h <= 0) return;
  const FXRectangle shown = dc.getClipRegion().bounds().intersect(rect);
  // Skips the rows above the visible area but stays on the grid of rect: with rect.y 10, height 16
  // and a visible top of 50, it starts at 10 + 40 / 16 * 16 = 42.
  for (int y = rect.y + (shown.y - rect.y) / h * h; y < shown.y + shown.h; y += h) {
    for (int x = rect.x + (shown.x - rect.x) / w * w; x < shown.x + shown.w; x += w) {
      // The last tiles are cut at the right and lower edges of rect.
      dc.drawArea(image, FXRectangle{0, 0, w, h}.intersect({0, 0, rect.x + rect.w - x, rect.y + rect.h - y}), x, y);
    }
  }
}

void FXTheme::DrawBand(FXDC& dc, const FXRectangle& rect, bool selected) {
  const FXColor foreground = dc.getForeground();
  const FXColor accent = FXStockColor::follow(FXCOLOR_SELECTION_BACK);
  // Replaces the alpha of the accent: 80 of 255 when selected, else 40, so the row shows through.
  dc.setForeground((accent & 0xFFFFFF) | (selected ? 0x50000000 : 0x28000000));
  dc.fillRectangle(rect);
  dc.setForeground(foreground);
}

bool FXTheme::usesSystemColors() { return fxHighContrast(); }
