// The stock colours and fonts, by index and by name.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_stock_color.h"

/// The application owns one. While it lives, every FXStockColor follows it.
class FXStock {
 public:
  enum Kind { font = 0, color = 1 };
  /// Both answer whether there is such a colour or font.
  using ColorSource = std::function<bool(int index, FXColor& color)>;
  using FontSource = std::function<bool(int index, FXFontDesc& font)>;

  explicit FXStock(ColorSource colors = systemColor, FontSource fonts = systemFont);
  ~FXStock();
  FXStock(const FXStock&) = delete;
  FXStock& operator=(const FXStock&) = delete;

  /// 0, no colour, for an unknown index.
  FXColor getColor(int index) const;
  /// Null for an unknown index. The font stays the same object when the desktop's fonts change.
  FXFont* getFont(int index);

  void setName(Kind kind, int index, std::string_view name);
  /// The index behind a name, or -1.
  int find(Kind kind, std::string_view name) const;

  /// The desktop has other fonts now. Colours are asked for at every use.
  void updateFonts();

  /// The toolkit's own: taken from the palette and from the desktop's font.
  static bool systemColor(int index, FXColor& color);
  static bool systemFont(int index, FXFontDesc& font);

 private:
  friend class FXStockColor;
  static FXStock* current_;

  ColorSource colorSource_;
  FontSource fontSource_;
  std::map<int, std::unique_ptr<FXFont>> fonts_;
  std::map<std::string, int, std::less<>> names_[2];
  FXStock* previous_;
};
