/*
 * Turns a font description into a Qt font, measures text with it and shortens text to a width by
 * halving.
 */
#include "platform/toolkit/fx_font.h"

#include <QFontDatabase>
#include <QGuiApplication>

QFont FXFont::makeFont(const FXFontDesc& desc) {
  QFont font = QGuiApplication::font();
  if (!desc.face.empty()) font.setFamily(desc.face.toQString());
  // Sizes are tenths of a point, so 90 gives 9 points; 0 is raised to 1 because Qt wants sizes
  // above zero.
  font.setPointSizeF(std::max(1u, desc.size) / 10.0);
  font.setWeight(static_cast<QFont::Weight>(std::clamp(desc.weight, 1u, 1000u)));
  font.setItalic(desc.flags & 0x1);
  return font;
}

int FXFont::getTextWidth(Common::WStringView text) const {
  return metrics_.horizontalAdvance(
      QString::fromRawData(reinterpret_cast<const QChar*>(text.data()), static_cast<qsizetype>(text.size())));
}

FXWString CutStringToWidth(const FXWString& text, const FXFont& font, int width) {
  if (font.getTextWidth(text) <= width) return text;
  const int room = width - font.getTextWidth(u"...");
  // The longest beginning that fits.
  std::size_t fits = 0, tooLong = text.size();
  // The beginning of length tooLong doesn't fit. With 8 letters the first try is 4, then 6 or 2.
  while (tooLong - fits > 1) {
    const std::size_t middle = fits + (tooLong - fits) / 2;
    (font.getTextWidth(text.data(), middle) <= room ? fits : tooLong) = middle;
  }
  if (fits > 0 && (text[fits - 1] & 0xFC00) == 0xD800) --fits;  // not through the middle of a character
  return text.substr(0, fits) + u"...";
}
