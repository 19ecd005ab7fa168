/*
 * Paints a packer whose background runs from its own back colour to a second one, inside the
 * border.
 */
#include "gui/wizard/my_gradient_frame.h"

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_theme.h"

FXIMPLEMENT(MyGradientFrame, FXPacker, {})

void MyGradientFrame::setSecondColor(const FXStockColor& color) {
  secondColor_ = color;
  update();
}

void MyGradientFrame::paint(FXDC& dc, const FXRectangle& area) {
  FXPacker::paint(dc, area);
  // With no second colour, or with system colours in use, the packer's own painting stands.
  if (!secondColor_ || FXTheme::usesSystemColors()) return;
  dc.setForeground(getBackColor());
  dc.setBackground(secondColor_);
  const int border = getBorder();
  FXTheme::GradientFill(dc, {border, border, getWidth() - 2 * border, getHeight() - 2 * border}, true);
}
