#include "platform/toolkit/fx_tooltip.h"

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_label.h"

namespace {

constexpr int margin = 5;
constexpr int widest = 400;                                   // longer tips are wrapped
constexpr unsigned showDelay = 500, showDelayOverText = 300;  // milliseconds
constexpr unsigned tipTime = 8000;
constexpr int belowPointer = 20;

constexpr FXMapEntry tooltipMap[] = {
    fxMap<&FXTooltip::onUpdate>(SEL_UPDATE, 0),
    fxMap<&FXTooltip::onTipShow>(SEL_TIMEOUT, FXTooltip::ID_TIP_SHOW),
    fxMap<&FXTooltip::onTipHide>(SEL_TIMEOUT, FXTooltip::ID_TIP_HIDE),
    fxMap<&FXTooltip::onCmdSetText>(SEL_COMMAND, ID_SETSTRINGVALUE),
};

}  // namespace

FXIMPLEMENT(FXTooltip, FXShell, tooltipMap)

FXTooltip::FXTooltip(FXApp* app, std::uint32_t options)
    : FXShell(app, nullptr, options), font_(app->getStockFont(FXFONT_NORMAL)) {
  setBackColor(FXStockColor::follow(FXCOLOR_TIP_BACK));
}

int FXTooltip::windowFlags() const {
  // Tips may lie right over what they explain: the pointer must go on being there. Qt keeps to that under X only if it
  // is told to stay on top as well: else it makes the window anew when it is shown, and forgets it.
  return Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint | Qt::WindowTransparentForInput;
}

void FXTooltip::setText(Common::WStringView text) {
  if (text == text_) return;
  text_ = text;
  update();
}

unsigned FXTooltip::getTipTime() const {
  if (!(getOptions() & TOOLTIP_VARIABLE)) return tipTime;
  return tipTime / 4 + static_cast<unsigned>(text_.size()) * tipTime / 64;
}

int FXTooltip::getDefaultWidth() {
  FXWordLayout lines(font_);
  lines.adoptText(text_);
  return std::min(lines.layout(0), widest) + 2 * margin;
}

int FXTooltip::getDefaultHeight(int width) {
  FXWordLayout lines(font_);
  lines.adoptText(text_);
  lines.layout(width > 2 * margin ? width - 2 * margin : 0);
  return lines.getHeight() + 2 * margin - 2;
}

void FXTooltip::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  if (!font_) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(0, 0, getWidth() - 1, getHeight() - 1);
  FXWordLayout lines(font_);
  lines.adoptText(text_);
  lines.layout(getWidth() - 2 * margin);
  dc.setForeground(textColor_);
  FXLabel::drawLabel(dc, lines, {margin, 0, getWidth() - 2 * margin, getHeight()}, JUSTIFY_LEFT);
}

void FXTooltip::hide() {
  hideTimer_ = getApp()->removeTimeout(hideTimer_);
  FXShell::hide();
}

FXWindow* FXTooltip::tippedWindow() const {
  FXWindow* window = getApp()->getCursorWindow();
  return window && window->hasFlag(FLAG_TIP) ? window : nullptr;
}

long FXTooltip::onUpdate(FXObject*, FXSelector, void*) {
  FXWindow* window = tippedWindow();
  const FXWString before = text_;
  const std::optional<FXPoint> coveredBefore = std::exchange(covered_, std::nullopt);
  if (window && window->handle(this, fxSelector(SEL_UPDATE, ID_QUERY_TIP), nullptr) && !text_.empty()) {
    if (window == asked_ && text_ == before && covered_ == coveredBefore) return 1;
    hide();
    asked_ = window;
    getApp()->removeTimeout(showTimer_);
    showTimer_ = getApp()->addTimeout(this, ID_TIP_SHOW, covered_ ? showDelayOverText : showDelay);
    return 1;
  }
  asked_ = nullptr;
  showTimer_ = getApp()->removeTimeout(showTimer_);
  hide();
  return 1;
}

void FXTooltip::placeAtPointer() {
  int x = 0, y = 0;
  std::uint32_t state = 0;
  getRoot()->getCursorPosition(x, y, state);
  const FXRectangle screen = freeScreen();
  const int width = getDefaultWidth(), height = getDefaultHeight(width);
  int top = y + belowPointer;
  if (top + height > screen.y + screen.h) top = y - height - belowPointer / 2;
  position(std::clamp(x, screen.x, std::max(screen.x + screen.w - width, screen.x)), std::max(top, screen.y), width,
           height);
}

void FXTooltip::placeOverText() {
  const FXRectangle screen = freeScreen();
  const int width = getDefaultWidth(), height = getDefaultHeight(width);
  const int right = screen.x + screen.w - width, bottom = screen.y + screen.h - height;
  position(std::max(std::min(covered_->x - margin, right), screen.x),
           std::max(std::min(covered_->y - margin + 1, bottom), screen.y), width, height);
}

long FXTooltip::onTipShow(FXObject*, FXSelector, void*) {
  showTimer_ = 0;
  if (text_.empty() || shown()) return 1;
  covered_ ? placeOverText() : placeAtPointer();
  show();
  if (!(getOptions() & TOOLTIP_PERMANENT)) hideTimer_ = getApp()->addTimeout(this, ID_TIP_HIDE, getTipTime());
  return 1;
}

long FXTooltip::onTipHide(FXObject*, FXSelector, void*) {
  hideTimer_ = 0;
  hide();
  return 1;
}

long FXTooltip::onCmdSetText(FXObject*, FXSelector, void* data) {
  setText(*static_cast<const Common::WString*>(data));
  return 1;
}
