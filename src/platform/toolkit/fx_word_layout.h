// A caption cut into lines.
#pragma once

#include <vector>

#include "platform/toolkit/fx_font.h"

/// The sign in front of a caption's letter that presses its control together with Alt.
inline constexpr char16_t fxHotKeyMark = 0x2382;

/// Lines end at line feeds, and between words where they would get wider than the layout. A single word that is too
/// wide is cut.
class FXWordLayout {
 public:
  struct Line {
    std::size_t start, end;  // in the text; blanks at its end are left out
    int width;
  };

  explicit FXWordLayout(const FXFont* font) : font_(font) {}

  void setFont(const FXFont* font) { font_ = font; }
  const FXFont* getFont() const { return font_; }
  /// The first mark of an access key is taken out of the text. The lines stay empty until layout().
  void adoptText(const FXWString& text);
  /// Every sign stays as it is.
  void setText(const FXWString& text);

  /// Answers the width of the longest line. A width of 0 or less breaks at line feeds only.
  int layout(int width);
  int getHeight() const { return static_cast<int>(lines_.size()) * font_->getFontHeight(); }

  const FXWString& getText() const { return text_; }
  const std::vector<Line>& getLines() const { return lines_; }
  /// Where the letter of the access key stands in the text, or npos.
  std::size_t getHotKeyPosition() const { return hotKey_; }

 private:
  const FXFont* font_;
  FXWString text_;
  std::size_t hotKey_ = FXWString::npos;
  std::vector<Line> lines_;
};
