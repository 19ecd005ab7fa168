/*
 * Lays out, scrolls and paints a tree of terminals held in one root container. The width is
 * settled first and the height follows from it. The root has its own coordinates, starting below
 * the top margin, and hit tests and painting convert between these and the window's, so that
 * scrolling changes only an offset.
 */
#include "gui/views/fxq_container_window.h"

#include <algorithm>

#include "platform/toolkit/fx_dc.h"

constexpr FXMapEntry containerWindowMap[] = {fxMap<&FXQContainerWindow::onSettingChanged>(SEL_SETTING_CHANGED, 0)};
FXIMPLEMENT(FXQContainerWindow, FXScrollArea, containerWindowMap)

void FXQContainerWindow::create() {
  if (created()) return;
  FXScrollArea::create();
  root_.create();
}

void FXQContainerWindow::destroy() {
  // The reverse of create(): the terminals go while their window still exists.
  root_.destroy();
  FXScrollArea::destroy();
}

FXQTerminal* FXQContainerWindow::findTerminalAt(int x, int y) {
  // Points in the margin or on the scroll bars would convert to places of terminals that are
  // hidden there.
  if (x < 0 || y < getTopMargin() || x >= getViewportWidth() || y >= getViewportHeight()) return nullptr;
  const FXPoint point = windowToContent({x, y});
  return root_.findTerminalAt(point.x, point.y);
}

void FXQContainerWindow::makeVisible(const FXQTerminal& terminal) {
  const FXRectangle place = terminal.getPlaceInWindow();
  const auto shift = [](int start, int size, int room) {
    // In a room of 300, a terminal of 100 at 250 moves to min(250, 200) = 200, a shift of -50. One
    // of 400 would get -100, which the next line raises to 0, its beginning.
    const int moved = std::min(start, room - size);
    return std::max(moved, 0) - start;
  };
  setPosition(getXPosition() + shift(place.x, place.w, getViewportWidth()),
              getYPosition() + shift(place.y - getTopMargin(), place.h, getViewportHeight() - getTopMargin()));
}

int FXQContainerWindow::getContentWidth() { return std::max(root_.getDefaultWidth(), getViewportWidth()); }

int FXQContainerWindow::getContentHeight() { return root_.getHeightForWidth(getContentWidth()) + getTopMargin(); }

void FXQContainerWindow::layout() {
  FXScrollArea::layout();
  layoutRoot();
}

void FXQContainerWindow::layoutRoot() {
  // Clears the flag on every way out of the function, an exception included.
  const struct Pass {
    bool& runs;
    explicit Pass(bool& flag) : runs(flag) { runs = true; }
    ~Pass() { runs = false; }
  } pass(isLayingOut_);
  // At least as large as the view, so that the root fills it when the terminals need less.
  root_.position({0, 0, getContentWidth(), std::max(getContentHeight(), getViewportHeight()) - getTopMargin()});
  update();
}

void FXQContainerWindow::drawBackground(FXDC& dc, const FXRectangle& area) {
  if (isTransparent()) return;
  dc.setForeground(getBackColor());
  dc.fillRectangle(area);
}

void FXQContainerWindow::paint(FXDC& dc, const FXRectangle& area) {
  drawBackground(dc, area);
  // Not between the scroll bars.
  const int top = getTopMargin();
  const FXRectangle part = area.intersect({0, top, getViewportWidth(), getViewportHeight() - top});
  const FXPoint corner = contentToWindow({0, 0});
  dc.moveOrigin(corner.x, corner.y);
  root_.paint(dc, part.offset(-corner.x, -corner.y));
  dc.moveOrigin(-corner.x, -corner.y);
}

// Another font makes everything larger or smaller.
long FXQContainerWindow::onSettingChanged(FXObject* sender, FXSelector selector, void* data) {
  root_.recalcAll();
  return FXScrollArea::onSettingChanged(sender, selector, data);
}
