// Where the words and blocks of a marked-up text stand at a certain width.
#pragma once

#include "gui/text/text_measuring.h"
#include "platform/toolkit/fx_rectangle.h"

struct FXQTextLine {
  int firstWord = 0, endWord = 0;
  int frame = 0;
  int x = 0, top = 0;
  int width = 0, height = 0;
  int ascent = 0;  // from the top to the baseline

  int bottom() const { return top + height; }
};

struct FXQTextPlacement {
  std::vector<FXQTextLine> lines;   // in the order of the text
  std::vector<int> wordX;           // in the line
  std::vector<FXRectangle> frames;  // empty for hidden ones
  std::vector<FXRectangle> objects;
  int width = 0, height = 0;
};

/// A height above 0 is what the window has; blocks with a share of it need it.
FXQTextPlacement placeText(const FXQTextDocument& document, const FXQTextWords& words,
                           const std::vector<FXQTextWidths>& widths, int width, int height);
