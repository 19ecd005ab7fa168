#include "platform/toolkit/fx_label.h"

#include <QPainter>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_hot_key.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_shell.h"

namespace {

constexpr int iconGap = 6;

constexpr FXMapEntry labelMap[] = {
    fxMap<&FXLabel::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
    fxMap<&FXLabel::onHotKeyPress>(SEL_KEYPRESS, ID_HOTKEY),
    fxMap<&FXLabel::onHotKeyRelease>(SEL_KEYRELEASE, ID_HOTKEY),
    fxMap<&FXLabel::onCmdSetText>(SEL_COMMAND, ID_SETSTRINGVALUE),
    fxMap<&FXLabel::onCmdGetText>(SEL_COMMAND, ID_GETSTRINGVALUE),
};

}  // namespace

FXIMPLEMENT(FXLabel, FXFrame, labelMap)

FXLabel::FXLabel(FXComposite* parent, Common::WStringView text, FXIcon* icon, std::uint32_t options, FXPadding padding,
                 const FXRectangle& place)
    : FXFrame(parent, options, place, padding), icon_(icon), font_(getApp()->getStockFont(FXFONT_NORMAL)) {
  label_.setFont(font_);
  FXLabel::setText(text);
}

FXLabel::~FXLabel() {
  if (hotKey_) removeHotKey(hotKey_);
}

void FXLabel::setText(Common::WStringView text) {
  const FXWString parts(text);
  const FXWString before = label_.getText();
  const FXWString label = parts.extractPart(0);
  label_.adoptText(label);
  if (parts.find(u'\t') != FXWString::npos) {
    tip_ = parts.extractPart(1);
    help_ = parts.extractPart(2);
  }
  const std::uint32_t key = fxparsehotkey(label);
  if (key != hotKey_) {
    if (hotKey_) removeHotKey(hotKey_);
    hotKey_ = key;
    if (hotKey_) addHotKey(hotKey_);
  }
  if (label_.getText() == before) return;
  recalc();
  update();
}

void FXLabel::setIcon(FXIcon* icon) {
  if (icon == icon_) return;
  const int width = iconWidth(), height = iconHeight();
  icon_ = icon;
  if (width != iconWidth() || height != iconHeight()) recalc();
  update();
}

void FXLabel::setFont(const FXFont* font) {
  font_ = font;
  label_.setFont(font);
  recalc();
  update();
}

void FXLabel::setTextColor(const FXStockColor& color) {
  textColor_ = color;
  update();
}

int FXLabel::iconWidth() const { return icon_ ? icon_->getWidth() : 0; }
int FXLabel::iconHeight() const { return icon_ ? icon_->getIconHeight() : 0; }
bool FXLabel::iconBeside() const { return !(getOptions() & (ICON_ABOVE_TEXT | ICON_BELOW_TEXT)); }

int FXLabel::contentsWidth() {
  const int text = label_.getText().empty() ? 0 : label_.layout(0);
  if (!icon_ || text == 0) return text + iconWidth();
  return iconBeside() ? text + iconGap + iconWidth() : std::max(text, iconWidth());
}

int FXLabel::contentsHeight(int width) {
  if (label_.getText().empty()) return icon_ || !font_ ? iconHeight() : font_->getFontHeight();
  const int room = icon_ && iconBeside() ? width - iconWidth() - iconGap : width;
  label_.layout(width > 0 ? std::max(room, 1) : 0);
  if (!icon_) return label_.getHeight();
  return iconBeside() ? std::max(label_.getHeight(), iconHeight()) : label_.getHeight() + iconGap + iconHeight();
}

int FXLabel::getDefaultWidth() { return contentsWidth() + FXFrame::getDefaultWidth(); }

int FXLabel::getDefaultHeight(int width) {
  const int around = FXFrame::getDefaultWidth();
  return contentsHeight(width > around ? width - around : 0) + FXFrame::getDefaultHeight();
}

int FXLabel::getMinimalWidth() {
  if (!font_) return FXFrame::getDefaultWidth();
  int widest = 0;
  const FXWString& text = label_.getText();
  for (std::size_t start = 0; start < text.size();) {
    const std::size_t end = std::min(text.find_first_of(u" \n", start), text.size());
    widest = std::max(widest, font_->getTextWidth(Common::WStringView(text).substr(start, end - start)));
    start = end + 1;
  }
  if (icon_)
    widest = iconBeside() ? widest + iconWidth() + (text.empty() ? 0 : iconGap) : std::max(widest, iconWidth());
  return widest + FXFrame::getDefaultWidth();
}

bool FXLabel::hovered() const { return underCursor(); }

void FXLabel::drawLabel(FXDC& dc, const FXWordLayout& text, const FXRectangle& place, std::uint32_t justify) {
  int y = place.y;
  if (justify & JUSTIFY_BOTTOM) {
    y += place.h - text.getHeight();
  } else if (!(justify & JUSTIFY_TOP)) {
    y += (place.h - text.getHeight()) / 2;
  }
  const FXFont& font = *text.getFont();
  dc.setFont(&font);
  for (const FXWordLayout::Line& line : text.getLines()) {
    int x = place.x;
    if (justify & JUSTIFY_RIGHT) {
      x += place.w - line.width;
    } else if (!(justify & JUSTIFY_LEFT)) {
      x += (place.w - line.width) / 2;
    }
    const Common::WStringView shown = Common::WStringView(text.getText()).substr(line.start, line.end - line.start);
    const int baseline = y + font.getFontAscent();
    dc.drawText(x, baseline, shown);
    if (const std::size_t key = text.getHotKeyPosition(); key >= line.start && key < line.end) {
      const int left = x + font.getTextWidth(shown.substr(0, key - line.start));
      dc.drawLine(left, baseline + 1, left + font.getTextWidth(shown.substr(key - line.start, 1)) - 1, baseline + 1);
    }
    y += font.getFontHeight();
  }
}

void FXLabel::paintContents(FXDC& dc, const FXRectangle& place) {
  FXRectangle text = place;
  std::uint32_t options = getOptions();
  if (icon_) {
    const bool alone = label_.getText().empty();
    int x = place.x, y = place.y + (place.h - iconHeight()) / 2;
    if (iconBeside()) {
      // Icon and text are justified together, and the lines of the text with each other.
      const int taken = alone ? iconWidth() : iconWidth() + iconGap, room = std::max(place.w - taken, 0);
      text.w = alone ? 0 : std::min(label_.layout(std::max(room, 1)), room);
      const int spare = room - text.w;
      const int start = options & JUSTIFY_LEFT ? 0 : options & JUSTIFY_RIGHT ? spare : spare / 2;
      if (!(options & JUSTIFY_RIGHT)) options |= JUSTIFY_LEFT;
      if (options & ICON_AFTER_TEXT) {
        text.x = place.x + start;
        x = text.x + (alone ? 0 : text.w + iconGap);
      } else {
        x = place.x + start;
        text.x = x + taken;
      }
    } else {
      const int height = contentsHeight(place.w), top = place.y + std::max(place.h - height, 0) / 2;
      x += (place.w - iconWidth()) / 2;
      y = options & ICON_ABOVE_TEXT ? top : top + height - iconHeight();
      text.y = options & ICON_ABOVE_TEXT ? top + iconHeight() + iconGap : top;
      text.h = height - iconHeight() - iconGap;
    }
    dc.drawIcon(*icon_, x, y,
                !isEnabled() ? FXImageLook::disabled
                : hovered()  ? FXImageLook::hovered
                             : FXImageLook::normal);
  }
  if (label_.getText().empty()) return;
  label_.layout(std::max(text.w, 1));
  dc.setForeground(isEnabled() ? textColor_ : FXStockColor::follow(FXCOLOR_DISABLED_TEXT));
  drawLabel(dc, label_, text, options);
}

void FXLabel::paint(FXDC& dc, const FXRectangle& area) {
  FXFrame::paint(dc, area);
  paintContents(dc, inner());
}

Common::WString FXLabel::accessibleName() const { return getText().empty() ? FXFrame::accessibleName() : getText(); }

long FXLabel::onQueryTip(FXObject* sender, FXSelector selector, void* data) {
  if (tip_.empty()) return FXFrame::onQueryTip(sender, selector, data);
  return sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &tip_);
}

long FXLabel::onHotKeyPress(FXObject*, FXSelector, void* data) { return focusBehind(data); }

long FXLabel::onHotKeyRelease(FXObject*, FXSelector, void*) { return 1; }

long FXLabel::onCmdSetText(FXObject*, FXSelector, void* data) {
  setText(*static_cast<const Common::WString*>(data));
  return 1;
}

long FXLabel::onCmdGetText(FXObject*, FXSelector, void* data) {
  *static_cast<Common::WString*>(data) = getText();
  return 1;
}
