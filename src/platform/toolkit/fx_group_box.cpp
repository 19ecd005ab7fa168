/*
 * Lays out and paints titled containers, separator lines and a corner for sizing. The title is a
 * strip inside border and padding: contentHeight() adds it, place() takes it off the top before
 * the children are laid out, and paint() writes into it, all measured with the bold stock font.
 * The grip leaves the sizing to the window system.
 */
#include "platform/toolkit/fx_group_box.h"

#include <QApplication>
#include <QStyleOptionSizeGrip>
#include <QWindow>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_shell.h"

namespace {

constexpr int gripSize = 13;

constexpr FXMapEntry gripMap[] = {fxMap<&FXResizeGrip::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0)};

}  // namespace

FXIMPLEMENT(FXGroupBox, FXPacker, {})
FXIMPLEMENT(FXHorizontalSeparator, FXFrame, {})
FXIMPLEMENT(FXVerticalSeparator, FXFrame, {})
FXIMPLEMENT(FXResizeGrip, FXFrame, gripMap)

FXGroupBox::FXGroupBox(FXComposite* parent, Common::WStringView title, std::uint32_t options, FXPadding padding,
                       FXSpacing spacing, const FXRectangle& place)
    : FXPacker(parent, options, padding, spacing, place), title_(title) {}

void FXGroupBox::setText(Common::WStringView title) {
  title_ = title;
  recalc();
  update();
}

// The title is painted at the top of the strip, so the 4 extra pixels lie beneath it.
int FXGroupBox::titleHeight() const { return getApp()->getStockFont(FXFONT_BOLD)->getFontHeight() + 4; }

int FXGroupBox::getDefaultWidth() {
  return std::max(FXPacker::getDefaultWidth(),
                  getApp()->getStockFont(FXFONT_BOLD)->getTextWidth(title_) + getPadding().width() + 2 * getBorder());
}

int FXGroupBox::contentHeight(int width) { return FXPacker::contentHeight(width) + titleHeight(); }

void FXGroupBox::place(const FXRectangle& inner) {
  // In a box lower than its title the strip takes all there is: with 10 left and a title of 19,
  // the children get 0 and not -9.
  const int title = std::min(titleHeight(), inner.h);
  FXPacker::place({inner.x, inner.y + title, inner.w, inner.h - title});
}

void FXGroupBox::paint(FXDC& dc, const FXRectangle& area) {
  FXPacker::paint(dc, area);
  const FXFont* font = getApp()->getStockFont(FXFONT_BOLD);
  dc.setFont(font);
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  const int left = getBorder() + getPadding().left;
  // Text is placed by its baseline, hence the ascent.
  dc.drawText(left, getBorder() + getPadding().top + font->getFontAscent(),
              CutStringToWidth(title_, *font, getWidth() - left - getBorder() - getPadding().right));
}

void FXHorizontalSeparator::paint(FXDC& dc, const FXRectangle& area) {
  // FXFrame::paint() is passed over, so no border appears around the line.
  FXWindow::paint(dc, area);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.fillRectangle(getPadding().left, getHeight() / 2, getWidth() - getPadding().width(), 1);
}

void FXVerticalSeparator::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.fillRectangle(getWidth() / 2, getPadding().top, 1, getHeight() - getPadding().height());
}

int FXResizeGrip::getDefaultWidth() { return gripSize; }
int FXResizeGrip::getDefaultHeight(int) { return gripSize; }

void FXResizeGrip::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  QStyleOptionSizeGrip option;
  option.initFrom(widget());
  option.corner = Qt::BottomRightCorner;
  QApplication::style()->drawControl(QStyle::CE_SizeGrip, &option, &dc.painter());
}

long FXResizeGrip::onLeftBtnPress(FXObject*, FXSelector, void*) {
  // The window system follows the mouse from here on, so the grip handles no motion.
  // windowHandle() exists only once the top-level window has been created natively.
  widget()->window()->windowHandle()->startSystemResize(Qt::BottomEdge | Qt::RightEdge);
  return 1;
}
