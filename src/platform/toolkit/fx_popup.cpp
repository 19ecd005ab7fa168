/*
 * Opens a frameless Qt popup within the free part of the screen and closes it again. Presses
 * outside, Escape and close requests all become the ID_UNPOST command, which is sent to the popup
 * itself. Its handler calls the virtual popdown(), so every one of these ways out passes through
 * one message and one method.
 */
#include "platform/toolkit/fx_popup.h"

#include "platform/toolkit/fx_app.h"

namespace {

constexpr FXMapEntry popupMap[] = {
    fxMap<&FXPopup::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXPopup::onLeftBtnPress>(SEL_MIDDLEBUTTONPRESS, 0),
    fxMap<&FXPopup::onLeftBtnPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXPopup::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXPopup::onClose>(SEL_CLOSE, 0),
    fxMap<&FXPopup::onCmdUnpost>(SEL_COMMAND, ID_UNPOST),
};

}  // namespace

FXIMPLEMENT(FXPopup, FXShell, popupMap)

int FXPopup::windowFlags() const { return Qt::Popup | Qt::FramelessWindowHint; }

void FXPopup::popup(int x, int y, int width, int height) {
  create();
  const FXRectangle screen = freeScreen();
  if (width <= 0) width = getDefaultWidth();
  if (height <= 0) height = getDefaultHeight(width);
  // The size is limited before the place, or the upper bound of a clamp could lie below its lower
  // one.
  width = std::min(width, screen.w);
  height = std::min(height, screen.h);
  position(std::clamp(x, screen.x, screen.x + screen.w - width), std::clamp(y, screen.y, screen.y + screen.h - height),
           width, height);
  show();
}

void FXPopup::popdown() { hide(); }

long FXPopup::onLeftBtnPress(FXObject*, FXSelector, void* data) {
  // All presses come here while it is open, wherever the pointer is.
  const auto& event = *static_cast<const FXEvent*>(data);
  if (event.x < 0 || event.y < 0 || event.x >= getWidth() || event.y >= getHeight()) {
    handle(this, fxSelector(SEL_COMMAND, ID_UNPOST), nullptr);
  }
  return 1;
}

long FXPopup::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  // The shell gets the key first; Escape closes only when nothing there has used it.
  if (FXShell::onKeyPress(sender, selector, data)) return 1;
  if (static_cast<const FXEvent*>(data)->code != KEY_Escape) return 0;
  handle(this, fxSelector(SEL_COMMAND, ID_UNPOST), nullptr);
  return 1;
}

long FXPopup::onClose(FXObject*, FXSelector, void*) {
  return handle(this, fxSelector(SEL_COMMAND, ID_UNPOST), nullptr);
}

long FXPopup::onCmdUnpost(FXObject*, FXSelector, void*) {
  popdown();
  return 1;
}
