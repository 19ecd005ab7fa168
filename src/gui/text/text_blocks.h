// The blocks of a marked-up text as rows, columns and cells, before they have a place.
#pragma once

#include <algorithm>
#include <numeric>

#include "gui/text/text_measuring.h"

/// What both measuring and placing need to know of a text.
class FXQTextBlocks {
 public:
  FXQTextBlocks(const FXQTextDocument& document, const FXQTextWords& words) : document_(document), words_(words) {}

 protected:
  using Frame = FXQTextFrame;
  using Style = FXQTextStyle;
  using Word = FXQTextWord;

  const Frame& frame(int index) const { return document_.frames[index]; }
  const Style& styleOf(const Word& word) const { return document_.styles[word.style].style; }

  int indentOf(const Style& style) const { return indent(style.indent); }
  int indent(int value) const { return value < 0 ? -value : value * words_.xWidthUnit; }
  /// They count from the text's edge, and so line up in all its blocks.
  int tabStop(int x, const Word& word) const {
    const int step = words_.pixels({styleOf(word).tabSize, frame(word.frame).usualUnit()}, true);
    return step > 0 ? (x / step + 1) * step : x;
  }

  /// Hands out an amount by weights, down to the last pixel. What has no weight gets nothing.
  template <class Give>
  static void handOut(std::int64_t amount, const std::vector<int>& weights, const Give& give) {
    std::int64_t left = std::accumulate(weights.begin(), weights.end(), std::int64_t{0});
    for (std::size_t i = 0; i < weights.size() && amount > 0; ++i) {
      if (weights[i] <= 0) continue;
      const std::int64_t share = amount * weights[i] / left;
      give(i, static_cast<int>(share));
      amount -= share;
      left -= weights[i];
    }
  }

  /// Calls for the text and the blocks of a frame, in their order.
  template <class Text, class Block>
  void walk(int index, const Text& text, const Block& block) const {
    int word = frame(index).firstWord;
    for (const int child : frame(index).children) {
      if (word < frame(child).firstWord) text(word, frame(child).firstWord);
      block(child);
      word = frame(child).endWord;
    }
    if (word < frame(index).endWord) text(word, frame(index).endWord);
  }

  bool holdsLetters(int first, int end) const {
    return std::any_of(words_.words.begin() + first, words_.words.begin() + end,
                       [](const Word& word) { return word.trimmedEnd > word.start; });
  }

  struct Cell {
    int frame, row, column, colspan, rowspan;
    bool last = false;  // nothing stands between it and the table's right edge
  };
  struct Row {
    int frame;
    bool hasCells;         // else it is a block across the whole table
    bool hasText = false;  // outside of its cells
  };
  struct Layer {
    int frame, row;  // it lies over this row, or over what follows the last one
  };
  struct Column {
    int minimum = 0, preferred = 0, percent = 0;
    bool hasWidth = false;  // one of its own, without percents
  };
  struct Table {
    std::vector<Row> rows;
    std::vector<Cell> cells;
    std::vector<Layer> layers;
    std::vector<Column> columns;
    FXQTextWidths text;  // of the rows with text of their own
    int spacingX = 0, spacingY = 0, paddingX = 0, paddingY = 0;

    int overhead() const {
      const int count = static_cast<int>(columns.size());
      return count == 0 ? 0 : (count - 1) * spacingX + count * 2 * paddingX;
    }
  };
  Table readTable(int index, const std::vector<FXQTextWidths>& widths) const;
  /// What the widest of the blocks in one would like to have.
  int widestOf(int index, const std::vector<FXQTextWidths>& widths) const {
    int widest = 0;
    for (const int child : frame(index).children) widest = std::max(widest, widths[child].preferred);
    return widest;
  }
  /// In a table that has a share of the width, but none for its columns, those without a width are as wide as each
  /// other.
  bool hasEqualColumns(int index, const Table& table) const {
    const FXQTextLength& width = frame(index).width;
    return width.unit == FXQTextLength::percent && width.value != 0 &&
           std::ranges::all_of(table.columns, [](const Column& column) { return column.percent == 0; });
  }

  const FXQTextDocument& document_;
  const FXQTextWords& words_;

 private:
  void readRows(int index, Table& table) const;
  void readCells(Table& table) const;
  void measureColumns(Table& table, const std::vector<FXQTextWidths>& widths) const;
};
