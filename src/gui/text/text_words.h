// The words of a marked-up text: the units between which lines may break, with their sizes.
#pragma once

#include <functional>

#include "gui/text/text_document.h"

class FXFont;

/// Letters of one style and one direction.
struct FXQTextWord {
  enum Flag : std::uint16_t {
    hardBreak = 0x1,  // the line ends behind it
    blank = 0x2,      // ends with a blank
    cut = 0x4,        // goes on with the next one: it was too long for a line
    afterTab = 0x10,
    glued = 0x40,      // no line may break behind it
    newBlock = 0x100,  // the first word of a paragraph, row and the like
    newCell = 0x200
  };

  int start = 0, end = 0;  // in the document's text, with the blanks at its end
  int trimmedEnd = 0;
  int style = 0;  // number of the document's style
  int object = -1;
  int frame = 0;
  int width = 0, trimmedWidth = 0;
  std::uint16_t flags = 0;
  std::uint8_t level = 0;  // odd: written from right to left

  bool has(Flag flag) const { return (flags & flag) != 0; }
  bool isRightToLeft() const { return (level & 1) != 0; }
};

struct FXQTextWords {
  using FontOf = std::function<const FXFont*(const FXQTextStyle&)>;

  std::vector<FXQTextWord> words;
  std::vector<const FXFont*> fonts;  // by style
  int xWidthUnit = 1, heightUnit = 1;

  /// Cuts the document's text and gives every frame its range of words.
  void build(FXQTextDocument& document);
  void measure(const FXQTextDocument& document, const FontOf& fontOf);
  /// The width of a part of the text of one word.
  int rangeWidth(const FXQTextDocument& document, const FXQTextWord& word, int from, int to) const;

  int pixels(const FXQTextLength& length, bool across, int whole = 0) const;

 private:
  void buildFrame(FXQTextDocument& document, int frame);
  void buildRange(const FXQTextDocument& document, int frame, int start, int end);

  std::uint16_t pending_ = 0;  // newBlock or newCell for the next word
  std::size_t style_ = 0;
  std::size_t object_ = 0;
};
