/*
 * Answers for colours and fonts by number through two functions given at construction, which by
 * default read the Qt palette and the application font. A new stock makes itself the current one,
 * and an FXStockColor that follows an index asks that stock at each conversion, or systemColor
 * when there is none. Colours are therefore not kept here, while fonts are made on first request
 * and later rewritten in place by updateFonts.
 */
#include "platform/toolkit/fx_stock.h"

#include <QFontInfo>
#include <QGuiApplication>
#include <QPalette>

#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"

FXStock* FXStock::current_ = nullptr;

FXColor fxMix(FXColor a, FXColor b, unsigned share) {
  FXColor mix = 0;
  for (int shift = 0; shift < 32; shift += 8) {
    const unsigned from = a >> shift & 0xFF, to = b >> shift & 0xFF;
    // Adding 127 before the division rounds to the nearest value: 100 and 200 with a share of 40
    // give (21500 + 8000 + 127) / 255 = 116. The share must lie within 0 to 255, because 255 -
    // share is unsigned and would wrap.
    mix |= (from * (255 - share) + to * share + 127) / 255 << shift;
  }
  return mix;
}

FXColor FXStockColor::stockValue(int index) {
  if (FXStock::current_) return FXStock::current_->getColor(index);
  FXColor color = 0;
  FXStock::systemColor(index, color);
  return color;
}

FXStock::FXStock(ColorSource colors, FontSource fonts)
    : colorSource_(std::move(colors)), fontSource_(std::move(fonts)), previous_(std::exchange(current_, this)) {}

// Gives the place back to the stock that was current before, so nested stocks must be destroyed in
// the reverse order of their making.
FXStock::~FXStock() { current_ = previous_; }

FXColor FXStock::getColor(int index) const {
  FXColor color = 0;
  // The answer of the source decides, even if it wrote something into color before it declined.
  return colorSource_(index, color) ? color : 0;
}

FXFont* FXStock::getFont(int index) {
  const auto known = fonts_.find(index);
  if (known != fonts_.end()) return known->second.get();
  FXFontDesc desc;
  // A refusal is not remembered, so the source is asked again next time.
  if (!fontSource_(index, desc)) return nullptr;
  // The map owns the font, and the pointer stays valid for as long as this stock lives.
  return fonts_.emplace(index, std::make_unique<FXFont>(desc)).first->second.get();
}

void FXStock::setName(Kind kind, int index, std::string_view name) {
  names_[kind].insert_or_assign(std::string(name), index);
}

int FXStock::find(Kind kind, std::string_view name) const {
  const auto known = names_[kind].find(name);
  return known == names_[kind].end() ? -1 : known->second;
}

void FXStock::updateFonts() {
  // In the order of their numbers: the later ones are derived from the first.
  for (const auto& [index, font] : fonts_) {
    FXFontDesc desc;
    // A font that the source no longer knows keeps its former description.
    if (fontSource_(index, desc)) font->setFontDesc(desc);
  }
}

bool FXStock::systemColor(int index, FXColor& color) {
  const QPalette palette = QGuiApplication::palette();
  // Reads the active group unless told otherwise, so these colours stay the same when the window
  // loses the focus.
  const auto take = [&](QPalette::ColorRole role, QPalette::ColorGroup group = QPalette::Active) {
    color = fxColor(palette.color(group, role));
    return true;
  };
  switch (index) {
    case FXCOLOR_FACE:
      return take(QPalette::Window);
    case FXCOLOR_BORDER:
    case FXCOLOR_MID:
      return take(QPalette::Mid);
    case FXCOLOR_HIGHLIGHT:
      return take(QPalette::Light);
    case FXCOLOR_SHADOW:
      return take(QPalette::Dark);
    case FXCOLOR_WINDOW:
      return take(QPalette::Base);
    case FXCOLOR_TEXT:
      return take(QPalette::Text);
    case FXCOLOR_SELECTION_BACK:
      return take(QPalette::Highlight);
    case FXCOLOR_ACCENT:
    case FXCOLOR_ACCENT_2:
      color = fxColor(fxBannerColor());
      return true;
    case FXCOLOR_SELECTION_TEXT:
    case FXCOLOR_ACCENT_TITLE:
    case FXCOLOR_ACCENT_TEXT:
      return take(QPalette::HighlightedText);
    case FXCOLOR_TIP_BACK:
      return take(QPalette::ToolTipBase);
    case FXCOLOR_TIP_TEXT:
      return take(QPalette::ToolTipText);
    case FXCOLOR_DISABLED_TEXT:
      return take(QPalette::Text, QPalette::Disabled);
    case FXCOLOR_LINK:
    case FXCOLOR_ACCENT_LINE:
      return take(QPalette::Link);
    case FXCOLOR_BUTTON:
      return take(QPalette::Button);
    default:
      return false;
  }
}

bool FXStock::systemFont(int index, FXFontDesc& font) {
  if (index < FXFONT_NORMAL || index > FXFONT_ITALIC) return false;
  const QFont system = QGuiApplication::font();
  // The desktop may give its font in pixels.
  const double points = system.pointSizeF() > 0 ? system.pointSizeF() : QFontInfo(system).pointSizeF();
  font.face = system.family();
  // Tenths of a point, rounded: 10.5 points become 105.
  font.size = static_cast<std::uint32_t>(points * 10 + 0.5);
  font.weight = index == FXFONT_BOLD ? 700 : 400;
  font.flags = index == FXFONT_ITALIC ? 0x1 : 0;
  return true;
}
