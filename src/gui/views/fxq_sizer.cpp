/*
 * Shows a slider's position as two shares of a whole, written to the left and right of its head.
 * Value, scale and formats all lead to updateTexts(), which computes both strings and asks for a
 * repaint; paint() draws the strings as they were stored.
 */
#include "gui/views/fxq_sizer.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT(FXQSizer, FXSlider, {})

void FXQSizer::setValue(int value) {
  FXSlider::setValue(value);
  // Reads the value back from the slider, so the texts follow what it kept and not what was asked
  // for.
  updateTexts(getValue());
}

void FXQSizer::setScale(int scale) {
  scale_ = scale;
  updateTexts(getValue());
}

void FXQSizer::setFormats(const FXWString& left, const FXWString& right) {
  leftFormat_ = left;
  rightFormat_ = right;
  updateTexts(getValue());
}

void FXQSizer::setBarColor(const FXStockColor& color) {
  barColor_ = color;
  update();
}

void FXQSizer::updateTexts(int value) {
  const std::int64_t range = std::int64_t{getHigh()} - getLow();
  // The product is taken in 64 bits and the division cuts off. With a scale of 100, 1 in a range
  // from 0 to 3 gives 33, and the right side gets the difference, 67, so both add up to the scale.
  // An empty range gives 0 and the whole.
  const int share = range > 0 ? static_cast<int>(scale_ * (std::int64_t{value} - getLow()) / range) : 0;
  leftText_ = FXWString::format(leftFormat_, share);
  rightText_ = FXWString::format(rightFormat_, scale_ - share);
  update();
}

int FXQSizer::getDefaultHeight(int) {
  return getApp() ? getApp()->getStockFont(FXFONT_NORMAL)->getFontHeight() + 10 : 0;
}

void FXQSizer::paint(FXDC& dc, const FXRectangle& area) {
  FXFrame::paint(dc, area);
  if (!getApp()) return;
  const FXFont& font = *getApp()->getStockFont(FXFONT_NORMAL);
  const FXRectangle track = inner();
  const int head = headPosition() + headSize / 2;
  const FXRegion clip = dc.getClipRegion();
  dc.setFont(&font);
  const auto drawPart = [&](int x, int right, FXColor back, FXColor text, const FXWString& share) {
    const FXRectangle part = {x, track.y, right - x, track.h};
    dc.setForeground(back);
    dc.fillRectangle(part);
    // Starts from the clip that the caller set, so that a long text stays in its own part.
    dc.setClipRegion(FXRegion(clip).intersect(part));
    dc.setForeground(text);
    // Centred, but at least 2 from the left edge: a text of 30 in a part of 20 would start at -5
    // and starts at 2.
    dc.drawText(x + std::max((part.w - font.getTextWidth(share)) / 2, 2),
                track.y + (track.h - font.getFontHeight()) / 2 + font.getFontAscent(), share);
    dc.setClipRegion(clip);
  };
  drawPart(track.x, head, barColor_, FXStockColor::follow(FXCOLOR_SELECTION_TEXT), leftText_);
  drawPart(head, track.x + track.w, FXStockColor::follow(FXCOLOR_WINDOW), FXStockColor::follow(FXCOLOR_TEXT),
           rightText_);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(track.x, track.y, track.w - 1, track.h - 1);
  // A bar to take hold of.
  dc.setForeground(FXStockColor::follow(FXCOLOR_FACE));
  // Comes after both parts because it covers the seam between them, three pixels to either side of
  // the head.
  dc.fillRectangle(head - 3, track.y, 7, track.h);
  dc.setForeground(FXStockColor::follow(hasFocus() ? FXCOLOR_SELECTION_BACK : FXCOLOR_TEXT));
  dc.drawRectangle(head - 3, track.y, 6, track.h - 1);
  dc.fillRectangle(head, track.y + 4, 1, track.h - 8);
  fxPaintFocus(dc, *this);
}
