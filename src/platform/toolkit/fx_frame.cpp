/*
 * Draws borders and focus lines and gives a window the room that both border and padding take. The
 * default size is that room alone, and inner() subtracts the same from the actual size, so the two
 * have to count alike.
 */
#include "platform/toolkit/fx_frame.h"

#include <QApplication>
#include <QStyleOption>

#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT(FXFrame, FXWindow, {})

int fxBorderWidth(std::uint32_t options) {
  // Tested first, so it wins when both options are set.
  if (options & FRAME_THICK) return 2;
  return options & FRAME_LINE ? 1 : 0;
}

void fxPaintBorder(FXDC& dc, const FXWindow& window) {
  if (fxBorderWidth(window.getOptions()) == 0) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(0, 0, window.getWidth() - 1, window.getHeight() - 1);
}

void fxPaintFocus(FXDC& dc, const FXWindow& window) {
  if (!window.hasFocus()) return;
  QStyleOptionFocusRect option;
  option.initFrom(window.widget());
  QApplication::style()->drawPrimitive(QStyle::PE_FrameFocusRect, &option, &dc.painter());
}

void FXFrame::setPadding(const FXPadding& padding) {
  padding_ = padding;
  recalc();
  update();
}

int FXFrame::getDefaultWidth() { return padding_.width() + 2 * getBorder(); }
int FXFrame::getDefaultHeight(int) { return padding_.height() + 2 * getBorder(); }

// A width of 10 with a border of 1 and paddings of 5 would leave -2, which becomes 0.
FXRectangle FXFrame::inner() const {
  const int border = getBorder();
  return {border + padding_.left, border + padding_.top, std::max(getWidth() - 2 * border - padding_.width(), 0),
          std::max(getHeight() - 2 * border - padding_.height(), 0)};
}

void FXFrame::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  fxPaintBorder(dc, *this);
}
