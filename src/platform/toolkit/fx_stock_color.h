// Colours: fixed ones, and those that follow the desktop's palette.
#pragma once

#include <QColor>
#include <cstdint>

/// Red in the lowest byte, then green, blue and alpha. 0 means that no colour is set.
using FXColor = std::uint32_t;

constexpr FXColor fxColor(unsigned red, unsigned green, unsigned blue, unsigned alpha = 255) {
  return (red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16 | (alpha & 0xFF) << 24;
}
inline FXColor fxColor(const QColor& color) { return fxColor(color.red(), color.green(), color.blue(), color.alpha()); }
inline QColor toQColor(FXColor color) {
  return QColor(color & 0xFF, color >> 8 & 0xFF, color >> 16 & 0xFF, color >> 24 & 0xFF);
}
/// The first colour with so much of the second in it: 0 none, 255 only the second. Both keep their alpha in the mix.
FXColor fxMix(FXColor a, FXColor b, unsigned share);

/// A colour of its own, or one that follows a stock colour through every change of the palette.
class FXStockColor {
 public:
  constexpr FXStockColor(FXColor color = 0) : value_(color) {}
  static constexpr FXStockColor follow(int index) {
    FXStockColor color;
    color.index_ = index;
    return color;
  }

  /// The colour of this moment. Two are equal when they show the same colour now.
  operator FXColor() const { return index_ < 0 ? value_ : stockValue(index_); }

  /// The stock colour that it follows, or -1.
  int getIndex() const { return index_; }

 private:
  static FXColor stockValue(int index);

  FXColor value_ = 0;
  int index_ = -1;
};
