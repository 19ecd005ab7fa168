#include "gui/views/fxq_container_window.h"

#include <algorithm>

#include "platform/toolkit/fx_dc.h"

constexpr FXMapEntry containerWindowMap[] = {fxMap<&FXQContainerWindow::onSettingChanged>(SEL_SETTING_CHANGED, 0)};
FXIMPLEMENT(FXQContainerWindow, FXScrollArea, containerWindowMap)

FXQTerminal* FXQContainerWindow::findTerminalAt(int x, int y) {
  if (x < 0 || y < 0 || x >= getViewportWidth() || y >= getViewportHeight()) return nullptr;
  return root_.findTerminalAt(x - getXPosition(), y - getYPosition());
}

void FXQContainerWindow::makeVisible(const FXQTerminal& terminal) {
  const FXRectangle place = terminal.getPlaceInWindow();
  const auto shift = [](int start, int size, int room) {
    const int moved = std::min(start, room - size);
    return std::max(moved, 0) - start;
  };
  setPosition(getXPosition() + shift(place.x, place.w, getViewportWidth()),
              getYPosition() + shift(place.y, place.h, getViewportHeight()));
}

int FXQContainerWindow::getContentWidth() { return std::max(root_.getDefaultWidth(), getViewportWidth()); }

int FXQContainerWindow::getContentHeight() { return root_.getDefaultHeight(getContentWidth()); }

void FXQContainerWindow::layout() {
  FXScrollArea::layout();
  root_.position({0, 0, getContentWidth(), getContentHeight()});
  update();
}

void FXQContainerWindow::paint(FXDC& dc, const FXRectangle& area) {
  FXScrollArea::paint(dc, area);
  // Not between the scroll bars.
  const FXRectangle part = area.intersect({0, 0, getViewportWidth(), getViewportHeight()});
  dc.moveOrigin(getXPosition(), getYPosition());
  root_.paint(dc, part.offset(-getXPosition(), -getYPosition()));
  dc.moveOrigin(-getXPosition(), -getYPosition());
}

// Another font makes everything larger or smaller.
long FXQContainerWindow::onSettingChanged(FXObject* sender, FXSelector selector, void* data) {
  recalc();
  return FXScrollArea::onSettingChanged(sender, selector, data);
}
