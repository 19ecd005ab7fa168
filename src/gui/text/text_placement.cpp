#include "gui/text/text_placement.h"

#include <unicode/ubidi.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include "platform/toolkit/fx_font.h"

namespace {

using Frame = FXQTextFrame;
using Style = FXQTextStyle;
using Word = FXQTextWord;
using Line = FXQTextLine;

constexpr int mostColumns = 1000;
constexpr int justifiedGap = 3;  // wider gaps between words look torn apart

/// What both measuring and placing need to know.
class TextBase {
 public:
  TextBase(const FXQTextDocument& document, const FXQTextWords& words) : document_(document), words_(words) {}

 protected:
  const Frame& frame(int index) const { return document_.frames[index]; }
  const Style& styleOf(const Word& word) const { return document_.styles[word.style].style; }

  int indentOf(const Style& style) const { return indent(style.indent); }
  int indent(int value) const { return value < 0 ? -value : value * words_.xWidthUnit; }
  int tabStop(int x, const Word& word) const {
    const int step = styleOf(word).tabSize * words_.xWidthUnit;
    return step > 0 ? (x / step + 1) * step : x;
  }

  bool holdsLetters(int first, int end) const {
    return std::any_of(words_.words.begin() + first, words_.words.begin() + end,
                       [](const Word& word) { return word.trimmedEnd > word.start; });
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

  struct Cell {
    int frame, row, column, colspan, rowspan;
  };
  struct Column {
    int minimum = 0, preferred = 0, percent = 0;
  };
  struct Table {
    std::vector<int> rows;  // frames
    std::vector<Cell> cells;
    std::vector<Column> columns;
    int spacingX = 0, spacingY = 0, paddingX = 0, paddingY = 0;

    int overhead() const {
      const int count = static_cast<int>(columns.size());
      return count == 0 ? 0 : (count - 1) * spacingX + count * 2 * paddingX;
    }
  };
  Table readTable(int index, const std::vector<FXQTextWidths>& widths) const;

  const FXQTextDocument& document_;
  const FXQTextWords& words_;
};

/// The cells with their columns. Blocks that aren't rows or cells take the part of one.
TextBase::Table TextBase::readTable(int index, const std::vector<FXQTextWidths>& widths) const {
  Table table;
  table.spacingX = words_.pixels(frame(index).spacing, true);
  table.spacingY = words_.pixels(frame(index).spacing, false);
  table.paddingX = words_.pixels(frame(index).padding, true);
  table.paddingY = words_.pixels(frame(index).padding, false);
  if (frame(index).kind == Frame::row) {
    table.rows = {index};
  } else {
    for (const int child : frame(index).children) {
      if (!frame(child).hidden && frame(child).level == frame(index).level) table.rows.push_back(child);
    }
  }

  std::vector<int> takenUntil;  // by column: the row below the cells that reach down into it
  const int rowCount = static_cast<int>(table.rows.size());
  for (int row = 0; row < rowCount; ++row) {
    int column = 0;
    const auto add = [&](int cell, int colspan, int rowspan) {
      while (column < static_cast<int>(takenUntil.size()) && takenUntil[column] > row) ++column;
      column = std::min(column, mostColumns - 1);
      colspan = std::min(colspan, mostColumns - column);
      rowspan = std::min(rowspan, rowCount - row);
      table.cells.push_back({cell, row, column, colspan, rowspan});
      if (static_cast<int>(takenUntil.size()) < column + colspan) takenUntil.resize(column + colspan);
      std::fill_n(takenUntil.begin() + column, colspan, row + rowspan);
      column += colspan;
    };
    const int rowFrame = table.rows[row];
    if (frame(rowFrame).kind != Frame::row) {
      add(rowFrame, 1, 1);
      continue;
    }
    for (const int cell : frame(rowFrame).children) {
      if (!frame(cell).hidden) add(cell, frame(cell).colspan, frame(cell).rowspan);
    }
  }

  table.columns.resize(takenUntil.size());
  for (const bool spanning : {false, true}) {
    for (const Cell& cell : table.cells) {
      if ((cell.colspan > 1) != spanning) continue;
      FXQTextWidths size = widths[cell.frame];
      const FXQTextLength& width = frame(cell.frame).width;
      if (width.value != 0 && width.unit != FXQTextLength::percent) {
        size.preferred = size.minimum = std::max(size.minimum, std::abs(words_.pixels(width, true)));
      }
      const auto first = table.columns.begin() + cell.column, last = first + cell.colspan;
      if (width.unit == FXQTextLength::percent && !spanning) first->percent = std::max(first->percent, width.value);
      // What a wide cell needs beyond its columns is shared by them.
      const int inside = (cell.colspan - 1) * (table.spacingX + 2 * table.paddingX);
      const auto widen = [&](int Column::*member, int needed) {
        int missing = needed - inside;
        for (auto column = first; column != last; ++column) missing -= (*column).*member;
        for (int left = cell.colspan; missing > 0 && left > 0; --left) {
          const int share = missing / left;
          (*(last - left)).*member += share;
          missing -= share;
        }
      };
      widen(&Column::minimum, size.minimum);
      widen(&Column::preferred, size.preferred);
    }
  }
  for (Column& column : table.columns) column.preferred = std::max(column.preferred, column.minimum);
  return table;
}

class Measurer : TextBase {
 public:
  using TextBase::TextBase;

  std::vector<FXQTextWidths> measure() {
    std::vector<FXQTextWidths> widths(document_.frames.size());
    // Blocks stand behind those that they are in.
    for (int i = static_cast<int>(widths.size()) - 1; i >= 0; --i) {
      if (!frame(i).hidden) widths[i] = measureFrame(i, widths);
    }
    return widths;
  }

 private:
  FXQTextWidths measureFrame(int index, const std::vector<FXQTextWidths>& widths) const {
    FXQTextWidths out;
    const auto atLeast = [&out](FXQTextWidths size) {
      out.minimum = std::max(out.minimum, size.minimum);
      out.preferred = std::max(out.preferred, size.preferred);
    };
    const Frame::Kind kind = frame(index).kind;
    const bool flows = kind == Frame::div && !frame(index).stacked;
    int beside = 0;  // the blocks that a div puts beside each other
    walk(
        index,
        [&](int first, int end) {
          atLeast(measureWords(first, end));
          beside = 0;
        },
        [&](int child) {
          if (kind == Frame::table || frame(child).hidden) return;
          const int indentation = indent(frame(child).indent);
          beside = (flows ? beside : 0) + widths[child].preferred + indentation;
          atLeast({widths[child].minimum + indentation, beside});
        });
    if (kind == Frame::table || kind == Frame::row) {
      const Table table = readTable(index, widths);
      FXQTextWidths size{table.overhead(), table.overhead()};
      for (const Column& column : table.columns) {
        size.minimum += column.minimum;
        size.preferred += column.preferred;
      }
      atLeast(size);
    }
    const FXQTextLength& width = frame(index).width;
    if (kind != Frame::column && width.unit != FXQTextLength::percent) {
      const int fixed = std::abs(words_.pixels(width, true));
      atLeast({fixed, fixed});
    }
    out.preferred = std::max(out.preferred, out.minimum);
    return out;
  }

  FXQTextWidths measureWords(int first, int end) const {
    FXQTextWidths out;
    int run = 0;  // what can't be broken
    int x = -1;
    for (int i = first; i < end; ++i) {
      const Word& word = words_.words[i];
      if (x < 0) x = indentOf(styleOf(word));
      if (run == 0) run = indentOf(styleOf(word));  // every line may begin here
      if (word.has(Word::afterTab)) x = tabStop(x, word);
      out.minimum = std::max(out.minimum, run + word.trimmedWidth);
      out.preferred = std::max(out.preferred, x + word.trimmedWidth);
      run = word.has(Word::glued) ? run + word.width : 0;
      x += word.width;
      if (word.has(Word::hardBreak)) {
        x = -1;
        run = 0;
      }
    }
    return out;
  }
};

class Placer : TextBase {
 public:
  Placer(const FXQTextDocument& document, const FXQTextWords& words, const std::vector<FXQTextWidths>& widths,
         int height)
      : TextBase(document, words), widths_(widths), height_(height) {}

  FXQTextPlacement place(int width) {
    out_.wordX.resize(words_.words.size());
    out_.frames.resize(document_.frames.size());
    out_.objects.resize(document_.objects.size());
    out_.height = placeBlock(0, 0, 0, width);
    out_.frames[0] = {0, 0, std::max(width, out_.width), std::max(out_.height, height_)};
    for (const Line& line : out_.lines) {
      for (int i = line.firstWord; i < line.endWord; ++i) {
        const int object = words_.words[i].object;
        if (object < 0) continue;
        FXRectangle& at = out_.objects[object];
        at.x = line.x + out_.wordX[i];
        at.y = line.bottom() - at.h;
      }
    }
    return std::move(out_);
  }

 private:
  int lineCount() const { return static_cast<int>(out_.lines.size()); }

  /// Moves a block with all that is in it. Its lines are those from a number on.
  void move(int index, int firstLine, int endLine, int dx, int dy) {
    if (dx == 0 && dy == 0) return;
    for (int i = index; i < frame(index).endFrame; ++i) {
      out_.frames[i].x += dx;
      out_.frames[i].y += dy;
    }
    for (int i = firstLine; i < endLine; ++i) {
      out_.lines[i].x += dx;
      out_.lines[i].top += dy;
    }
  }

  /// Each of these answers the place below.
  int placeFrame(int index, int x, int y, int width) {
    const int below = frame(index).kind == Frame::table || frame(index).kind == Frame::row
                          ? placeTable(index, x, y, width)
                      : frame(index).kind == Frame::div ? placeDiv(index, x, y, width)
                                                        : placeBlock(index, x, y, width);
    out_.width = std::max(out_.width, out_.frames[index].x + out_.frames[index].w);
    return below + words_.pixels(frame(index).gap, false);
  }

  int placeBlock(int index, int x, int y, int width) {
    const int top = y;
    walk(
        index, [&](int first, int end) { y = placeWords(index, first, end, x, y, width); },
        [&](int child) {
          if (frame(child).hidden) return;
          const int firstLine = lineCount();
          const int indentation = std::min(indent(frame(child).indent), width);
          const int below = placeFrame(child, x + indentation, y, width - indentation);
          if (frame(child).kind != Frame::layer) y = below;
          const std::uint32_t align = frame(index).alignment & Style::alignment;
          const int room = width - indentation - out_.frames[child].w;
          if (frame(child).kind == Frame::table && room > 0 && (align == Style::center || align == Style::right)) {
            move(child, firstLine, lineCount(), align == Style::center ? room / 2 : room, 0);
          }
        });
    const int fixed = std::abs(words_.pixels(frame(index).height, false, height_));
    if (frame(index).kind != Frame::column) y = std::max(y, top + fixed);
    out_.frames[index] = {x, top, width, y - top};
    return y;
  }

  int placeDiv(int index, int x, int y, int width) {
    const Frame& div = frame(index);
    if (div.width.value != 0) width = std::min(std::abs(words_.pixels(div.width, true, width)), width);
    int widest = 0;
    for (const int child : div.children) widest = std::max(widest, widths_[child].preferred);
    const int top = y;
    int right = x, rowTop = y;  // where the next block may go
    walk(
        index,
        [&](int first, int end) {
          if (!div.children.empty() && !holdsLetters(first, end)) return;
          y = rowTop = placeWords(index, first, end, x, y, width);
          right = x;
        },
        [&](int child) {
          if (frame(child).hidden) return;
          const int own = std::min(div.uniform || div.stacked ? widest : widths_[child].preferred, width);
          if (right > x && (div.stacked || right + own > x + width)) {
            right = x;
            rowTop = y;
          }
          y = std::max(y, placeFrame(child, right, rowTop, own));
          right += own;
        });
    out_.frames[index] = {x, top, width, y - top};
    return y;
  }

  std::vector<int> columnWidths(const Table& table, int available, bool fills) const {
    std::vector<int> out;
    std::int64_t room = std::max(available - table.overhead(), 0), whole = room;
    std::int64_t minimum = 0, preferred = 0;
    for (const Column& column : table.columns) {
      if (column.percent > 0) {
        out.push_back(std::max(column.minimum, static_cast<int>(whole * column.percent / 100)));
        room -= out.back();
      } else {
        out.push_back(column.minimum);
        minimum += column.minimum;
        preferred += column.preferred;
      }
    }
    // The other columns share what those with percents leave.
    const std::int64_t extra = room - minimum;
    for (std::size_t i = 0; i < out.size() && extra > 0; ++i) {
      const Column& column = table.columns[i];
      if (column.percent > 0) continue;
      if (preferred > room) {
        out[i] += static_cast<int>((column.preferred - column.minimum) * extra / (preferred - minimum));
      } else {
        out[i] = column.preferred;
        if (fills && preferred > 0) out[i] += static_cast<int>(column.preferred * (room - preferred) / preferred);
      }
    }
    return out;
  }

  int placeTable(int index, int x, int y, int width) {
    const Frame& own = frame(index);
    const Table table = readTable(index, widths_);
    const int wanted =
        std::min(std::abs(words_.pixels(own.width, true, width)), std::max(width, widths_[index].minimum));
    const std::vector<int> columns = columnWidths(table, wanted > 0 ? wanted : width, wanted > 0);
    std::vector<int> left(columns.size() + 1);
    for (std::size_t i = 0; i < columns.size(); ++i) {
      left[i + 1] = left[i] + columns[i] + 2 * table.paddingX + table.spacingX;
    }
    const int tableWidth = columns.empty() ? std::max(wanted, 0) : left.back() - table.spacingX;

    // Every cell is placed at the top first, and moved down when the heights of the rows are known.
    struct Placed {
      int firstLine, endLine, height;
    };
    std::vector<Placed> placed;
    std::vector<int> heights(table.rows.size());
    for (std::size_t row = 0; row < heights.size(); ++row) {
      const FXQTextLength& height = frame(table.rows[row]).height;
      if (height.unit != FXQTextLength::percent) heights[row] = std::abs(words_.pixels(height, false));
    }
    for (const Cell& cell : table.cells) {
      const int cellWidth = left[cell.column + cell.colspan] - left[cell.column] - table.spacingX - 2 * table.paddingX;
      const int firstLine = lineCount();
      const int below = placeFrame(cell.frame, x + left[cell.column] + table.paddingX, 0, cellWidth);
      placed.push_back({firstLine, lineCount(), below});
      if (cell.rowspan > 1) continue;
      const FXQTextLength& height = frame(cell.frame).height;
      const int fixed = height.unit == FXQTextLength::percent ? 0 : std::abs(words_.pixels(height, false));
      heights[cell.row] = std::max({heights[cell.row], below + 2 * table.paddingY, fixed});
    }
    for (std::size_t i = 0; i < placed.size(); ++i) {  // a cell that is higher than its rows makes the last one higher
      const Cell& cell = table.cells[i];
      if (cell.rowspan == 1) continue;
      int missing = placed[i].height + 2 * table.paddingY - (cell.rowspan - 1) * table.spacingY;
      for (int row = cell.row; row < cell.row + cell.rowspan; ++row) missing -= heights[row];
      heights[cell.row + cell.rowspan - 1] += std::max(missing, 0);
    }
    const int rowCount = static_cast<int>(heights.size());
    const int whole = std::abs(words_.pixels(own.height, false, height_)) - std::max(rowCount - 1, 0) * table.spacingY;
    int missing = std::accumulate(heights.begin(), heights.end(), whole, std::minus());
    for (int row = 0; row < rowCount && missing > 0; ++row) {
      const FXQTextLength& height = frame(table.rows[row]).height;
      if (height.unit != FXQTextLength::percent) continue;
      const int share = std::clamp(words_.pixels(height, false, whole) - heights[row], 0, missing);
      heights[row] += share;
      missing -= share;
    }
    for (int row = 0; row < rowCount && missing > 0; ++row) {
      const int share = missing / (rowCount - row);
      heights[row] += share;
      missing -= share;
    }
    std::vector<int> tops(heights.size() + 1, y);
    for (std::size_t row = 0; row < heights.size(); ++row) tops[row + 1] = tops[row] + heights[row] + table.spacingY;

    for (std::size_t row = 0; row < heights.size(); ++row) {
      if (frame(table.rows[row]).kind == Frame::row) {
        out_.frames[table.rows[row]] = {x, tops[row], tableWidth, heights[row]};
      }
    }
    for (std::size_t i = 0; i < placed.size(); ++i) {
      const Cell& cell = table.cells[i];
      const int height = tops[cell.row + cell.rowspan] - tops[cell.row] - table.spacingY;
      const int spare = height - 2 * table.paddingY - placed[i].height;
      const std::uint32_t align = frame(cell.frame).alignment & Style::verticalAlignment;
      const int down = align == Style::bottom ? spare : align == Style::middle ? spare / 2 : 0;
      move(cell.frame, placed[i].firstLine, placed[i].endLine, 0, tops[cell.row] + table.paddingY + down);
      out_.frames[cell.frame] = {x + left[cell.column], tops[cell.row],
                                 left[cell.column + cell.colspan] - left[cell.column] - table.spacingX, height};
    }
    int below = heights.empty() ? y : tops.back() - table.spacingY;

    // Text that stands between the cells isn't lost.
    const auto placeStray = [&](int first, int end) {
      if (holdsLetters(first, end)) below = placeWords(index, first, end, x, below, std::max(tableWidth, width));
    };
    const auto nothing = [](int) {};
    walk(index, placeStray, nothing);
    if (own.kind != Frame::row) {
      for (const int row : table.rows) {
        if (frame(row).kind == Frame::row) walk(row, placeStray, nothing);
      }
    }
    out_.frames[index] = {x, y, tableWidth, below - y};
    return below;
  }

  /// Fills lines with words.
  int placeWords(int index, int first, int end, int x, int y, int width) {
    while (first < end) {
      int at = 0;
      int stop = first;  // the line's end when all of it fits
      int breakAt = -1;  // the last word that a line may end with
      for (; stop < end; ++stop) {
        const Word& word = words_.words[stop];
        if (stop == first) at = indentOf(styleOf(word));
        if (word.has(Word::afterTab)) at = tabStop(at, word);
        int advance = word.width, trimmed = word.trimmedWidth;
        if (word.object >= 0) {
          FXQTextPrimitive& primitive = *document_.objects[word.object].primitive;
          advance = trimmed = primitive.getWidth(std::max(width - at, 0));
          out_.objects[word.object].w = advance;
          out_.objects[word.object].h = primitive.getHeight(advance);
        }
        if (breakAt >= 0 && at + trimmed > width) {
          stop = breakAt;
          break;
        }
        out_.wordX[stop] = at;
        at += advance;
        if (word.has(Word::hardBreak)) break;
        if (!word.has(Word::glued)) breakAt = stop;
      }
      stop = std::min(stop + 1, end);
      y = finishLine(index, first, stop, x, y, width);
      first = stop;
    }
    return y;
  }

  int advanceOf(int word, bool last) const {
    const Word& own = words_.words[word];
    return own.object >= 0 ? out_.objects[own.object].w : last ? own.trimmedWidth : own.width;
  }

  int finishLine(int index, int first, int end, int x, int y, int width) {
    Line line{first, end, index, x, y};
    int descent = 0, highest = 0;
    bool rightToLeft = false;
    int blanks = 0;
    for (int i = first; i < end; ++i) {
      const Word& word = words_.words[i];
      rightToLeft = rightToLeft || word.level > 0;
      if (i + 1 < end && word.has(Word::blank)) ++blanks;
      if (word.object >= 0) {
        highest = std::max(highest, out_.objects[word.object].h);
      } else {
        const FXFont& font = *words_.fonts[word.style];
        line.ascent = std::max(line.ascent, font.getFontAscent());
        descent = std::max(descent, font.getFontHeight() - font.getFontAscent());
      }
    }
    line.height = std::max(line.ascent + descent, highest);
    line.ascent = line.height - descent;
    line.width = out_.wordX[end - 1] + advanceOf(end - 1, true);
    if (rightToLeft) order(first, end);

    const int room = width - line.width;
    int shown = end - 1;  // a line feed behind the text may be of another style
    while (shown > first && words_.words[shown].object < 0 && words_.words[shown].start == words_.words[shown].end)
      --shown;
    const std::uint32_t align = styleOf(words_.words[shown]).flags & Style::alignment;
    if (room > 0 && align == Style::center) {
      line.x += room / 2;
    } else if (room > 0 && align == Style::right) {
      line.x += room;
    } else if (room > 0 && align == Style::justify && blanks > 0 && room / blanks < justifiedGap && !rightToLeft &&
               !words_.words[end - 1].has(Word::hardBreak)) {
      int shift = 0, passed = 0;
      for (int i = first; i < end; ++i) {
        out_.wordX[i] += shift;
        if (words_.words[i].has(Word::blank)) shift = room * ++passed / blanks;
      }
      line.width = width;
    }
    out_.width = std::max(out_.width, line.x + line.width);
    out_.lines.push_back(line);
    return line.bottom();
  }

  /// Puts the words of a line into the order in which they are seen.
  void order(int first, int end) {
    std::vector<UBiDiLevel> levels;
    for (int i = first; i < end; ++i) levels.push_back(words_.words[i].level);
    std::vector<std::int32_t> seen(levels.size());
    ubidi_reorderVisual(levels.data(), static_cast<std::int32_t>(levels.size()), seen.data());
    int x = out_.wordX[first];
    for (const std::int32_t i : seen) {
      out_.wordX[first + i] = x;
      x += advanceOf(first + i, first + i + 1 == end);
    }
  }

  const std::vector<FXQTextWidths>& widths_;
  const int height_;
  FXQTextPlacement out_;
};

}  // namespace

std::vector<FXQTextWidths> measureFrames(const FXQTextDocument& document, const FXQTextWords& words) {
  return Measurer(document, words).measure();
}

FXQTextPlacement placeText(const FXQTextDocument& document, const FXQTextWords& words,
                           const std::vector<FXQTextWidths>& widths, int width, int height) {
  return Placer(document, words, widths, height).place(std::max(width, 0));
}
