// How wide the blocks of a marked-up text would like to be.
#pragma once

#include "gui/text/text_words.h"

struct FXQTextWidths {
  int minimum = 0;    // nothing is cut
  int preferred = 0;  // no line is wrapped
};

/// The widths of all blocks; the first is the whole text.
std::vector<FXQTextWidths> measureFrames(const FXQTextDocument& document, const FXQTextWords& words);
