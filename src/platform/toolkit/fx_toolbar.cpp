#include "platform/toolkit/fx_toolbar.h"

#include <QApplication>
#include <QStyleOption>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_menu.h"

namespace {

constexpr int arrowSize = 9;

constexpr FXMapEntry menuButtonMap[] = {
    fxMap<&FXMenuButton::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXMenuButton::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXMenuButton::onEnter>(SEL_ENTER, 0),
    fxMap<&FXMenuButton::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXMenuButton::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXMenuButton::onUpdate>(SEL_UPDATE, 0),
    fxMap<&FXMenuButton::onCmdPost>(SEL_COMMAND, ID_POST),
    fxMap<&FXMenuButton::onCmdUnpost>(SEL_COMMAND, ID_UNPOST),
};

}  // namespace

FXIMPLEMENT(FXToolbar, FXHorizontalFrame, {})
FXIMPLEMENT(FXArrowButton, FXButton, {})
FXIMPLEMENT(FXMenuButton, FXLabel, menuButtonMap)

int FXArrowButton::getDefaultWidth() { return arrowSize + FXFrame::getDefaultWidth(); }
int FXArrowButton::getDefaultHeight(int) { return arrowSize + FXFrame::getDefaultHeight(); }

void FXArrowButton::paint(FXDC& dc, const FXRectangle& area) {
  FXButton::paint(dc, area);
  QStyleOption option;
  option.initFrom(widget());
  option.state = isEnabled() ? QStyle::State_Enabled : QStyle::State_None;
  const FXRectangle place = inner();
  option.rect = QRect(place.x + (place.w - arrowSize) / 2, place.y + (place.h - arrowSize) / 2, arrowSize, arrowSize);
  const std::uint32_t options = getOptions();
  QApplication::style()->drawPrimitive(options & ARROW_LEFT    ? QStyle::PE_IndicatorArrowLeft
                                       : options & ARROW_RIGHT ? QStyle::PE_IndicatorArrowRight
                                       : options & ARROW_UP    ? QStyle::PE_IndicatorArrowUp
                                                               : QStyle::PE_IndicatorArrowDown,
                                       &option, &dc.painter());
}

FXMenuButton::FXMenuButton(FXComposite* parent, Common::WStringView text, FXIcon* icon, FXMenuPane* menu,
                           std::uint32_t options, FXPadding padding, const FXRectangle& place)
    : FXLabel(parent, text, icon, options, padding, place), menu_(menu) {}

void FXMenuButton::setState(std::uint32_t state) {
  if (state == state_) return;
  state_ = state;
  update();
}

void FXMenuButton::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  if (isEnabled() && (hovered() || state_ != 0)) {
    dc.setForeground(fxMix(getBackColor(), FXStockColor::follow(FXCOLOR_TEXT), state_ != 0 ? 40 : 16));
    dc.fillRectangle(0, 0, getWidth(), getHeight());
  }
  paintContents(dc, inner());
  fxPaintFocus(dc, *this);
}

void FXMenuButton::accessiblePress(int) { handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr); }

long FXMenuButton::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onLeftBtnPress(sender, selector, data) || !isEnabled()) return 1;
  handle(this, fxSelector(SEL_COMMAND, menu_ && menu_->shown() ? ID_UNPOST : ID_POST), nullptr);
  return 1;
}

long FXMenuButton::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  FXLabel::onLeftBtnRelease(sender, selector, data);
  return 1;
}

long FXMenuButton::onEnter(FXObject* sender, FXSelector selector, void* data) {
  update();
  return FXLabel::onEnter(sender, selector, data);
}

long FXMenuButton::onLeave(FXObject* sender, FXSelector selector, void* data) {
  update();
  return FXLabel::onLeave(sender, selector, data);
}

long FXMenuButton::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onKeyPress(sender, selector, data)) return 1;
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_space:
    case KEY_Return:
    case KEY_Down:
      return handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr);
    default:
      return 0;
  }
}

// The menu closes by itself when the user has chosen, or pressed elsewhere.
long FXMenuButton::onUpdate(FXObject* sender, FXSelector selector, void* data) {
  if (isPosted_ && menu_ && !menu_->shown()) {
    isPosted_ = false;
    setState(0);
  }
  return FXLabel::onUpdate(sender, selector, data);
}

long FXMenuButton::onCmdPost(FXObject*, FXSelector, void*) {
  if (!menu_ || menu_->shown()) return 1;
  int x = 0, y = getHeight();
  clientToScreen(x, y);
  menu_->popup(x, y);
  isPosted_ = true;
  setState(1);
  return 1;
}

long FXMenuButton::onCmdUnpost(FXObject*, FXSelector, void*) {
  if (menu_) menu_->popdown();
  setState(0);
  return 1;
}
