// Fonts and what they measure.
#pragma once

#include <QFont>
#include <QFontMetrics>
#include <cstdint>

#include "platform/toolkit/fx_wstring.h"

struct FXFontDesc {
  FXWString face;              // empty: the desktop's
  std::uint32_t size = 90;     // in tenths of a point
  std::uint32_t weight = 400;  // 700: bold
  std::uint32_t flags = 0;     // 0x1: italic

  bool operator==(const FXFontDesc&) const = default;
};

/// The measures are virtual so that tests of layouts can bring a font whose letters are all of one width.
class FXFont {
 public:
  explicit FXFont(const FXFontDesc& desc) : FXFont(desc, makeFont(desc)) {}
  virtual ~FXFont() = default;

  /// Fonts are ready at once; callers that wait for their window may ask as often as they like.
  void create() {}

  virtual int getTextWidth(Common::WStringView text) const;
  int getTextWidth(const char16_t* text, std::size_t length) const { return getTextWidth({text, length}); }
  /// From the top of one line to the top of the next.
  virtual int getFontHeight() const { return metrics_.height(); }
  /// From the top of a line to its baseline.
  virtual int getFontAscent() const { return metrics_.ascent(); }

  const FXFontDesc& getFontDesc() const { return desc_; }
  /// Everyone who holds the font measures and draws with the new one.
  void setFontDesc(const FXFontDesc& desc) { *this = FXFont(desc); }
  const QFont& toQFont() const { return font_; }

 private:
  FXFont(const FXFontDesc& desc, const QFont& font) : desc_(desc), font_(font), metrics_(font) {}
  static QFont makeFont(const FXFontDesc& desc);

  FXFontDesc desc_;
  QFont font_;
  QFontMetrics metrics_;
};

/// The text, or as much of it as fits into the width with "..." behind it. A text that can't keep a letter becomes
/// "...".
FXWString CutStringToWidth(const FXWString& text, const FXFont& font, int width);
