#include "gui/text/text_placement.h"

#include <unicode/ubidi.h>

#include <functional>
#include <limits>
#include <utility>

#include "gui/text/text_blocks.h"
#include "platform/toolkit/fx_font.h"

namespace {

using Line = FXQTextLine;

constexpr int justifiedGap = 3;  // wider gaps between words look torn apart

/// The height that the blocks inside another one can share. Without one it follows from what they need.
struct Room {
  int height = 0, bottom = 0;
  int spare = 0;   // what nobody needs
  int shares = 0;  // percents that are asked for together
};

class Placer : FXQTextBlocks {
 public:
  Placer(const FXQTextDocument& document, const FXQTextWords& words, const std::vector<FXQTextWidths>& widths,
         int height)
      : FXQTextBlocks(document, words), widths_(widths), height_(height), fillsRoom_(document.frames.size()) {
    for (int i = static_cast<int>(fillsRoom_.size()) - 1; i > 0; --i) {
      const Frame& own = frame(i);
      const bool asks = own.height.unit == FXQTextLength::percent || (own.kind == Frame::div && own.stacked);
      if ((asks || fillsRoom_[i]) && !own.hidden) fillsRoom_[own.parent] = true;
    }
  }

  FXQTextPlacement place(int width) {
    out_.wordX.resize(words_.words.size());
    out_.frames.resize(document_.frames.size());
    out_.objects.resize(document_.objects.size());
    Room room;
    if (height_ > 0 && fillsRoom_[0]) {
      const int needed = tryOut([&] { return placeBlock(0, 0, 0, width, anyRoom); });
      room = roomIn(0, height_, needed);
    }
    out_.height = placeBlock(0, 0, 0, width, room);
    out_.frames[0] = {0, 0, std::max(width, out_.width), std::max(out_.height, height_)};
    coverInnerFrames();
    for (const Line& line : out_.lines) {
      for (int i = line.firstWord; i < line.endWord; ++i) {
        const int object = words_.words[i].object;
        if (object < 0) continue;
        FXRectangle& at = out_.objects[object];
        at.x = line.x + out_.wordX[i];
        at.y = line.bottom() - at.h;
        if (!(document_.objects[object].primitive->options() & FXQTextPrimitive::fillsHeight)) continue;
        const FXRectangle& block = out_.frames[line.frame];
        const int padding = words_.pixels(frame(line.frame).padding, false);
        at.y = block.y + padding;
        at.h = std::max(block.h - 2 * padding, 0);
      }
    }
    return std::move(out_);
  }

 private:
  /// For finding out what is needed where the height will be known: columns are as short as they can be.
  static constexpr Room anyRoom{1, 0, 0, 0};

  /// In a narrow window a table may stick out of the blocks around it. They grow, so that their colour lies behind it.
  void coverInnerFrames() {
    for (int i = static_cast<int>(out_.frames.size()) - 1; i > 0; --i) {
      const Frame& own = frame(i);
      FXRectangle& around = out_.frames[own.parent];
      if (own.kind == Frame::layer || own.rowspan > 1 || out_.frames[i].isEmpty() || around.isEmpty()) continue;
      around = around.unite(out_.frames[i]);
    }
  }

  int lineCount() const { return static_cast<int>(out_.lines.size()); }

  /// Places blocks to know their height, and takes them away again. While one tries, those inside it don't, or deep
  /// texts would take for ever.
  template <class Place>
  int tryOut(const Place& place) {
    const std::size_t lines = out_.lines.size();
    const int width = out_.width;
    const bool outermost = !std::exchange(trying_, true);
    const int result = place();
    if (outermost) trying_ = false;
    out_.lines.resize(lines);
    out_.width = width;
    return result;
  }

  Room roomIn(int index, int height, int needed) const {
    Room room{height, height, std::max(height - needed, 0), 0};
    for (const int child : frame(index).children) {
      const FXQTextLength& wanted = frame(child).height;
      if (wanted.unit == FXQTextLength::percent && !frame(child).hidden) room.shares += wanted.value;
    }
    return room;
  }

  /// What a block gets that needs a height.
  int heightOf(int index, int needed, const Room& room) const {
    const FXQTextLength& height = frame(index).height;
    if (height.unit != FXQTextLength::percent) return std::max(needed, std::abs(words_.pixels(height, false)));
    const int wanted = share(height.value, room.height, room.shares) - needed;
    return needed + std::clamp(wanted, 0, share(height.value, room.spare, room.shares));
  }

  /// Percents of over 100 together are scaled down.
  static int share(int percent, int whole, int percents) {
    return static_cast<int>(std::int64_t{whole} * percent / std::max(percents, 100));
  }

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
  int placeFrame(int index, int x, int y, int width, const Room& room) {
    const int below = frame(index).isTable()            ? placeTable(index, x, y, width, room)
                      : frame(index).kind == Frame::div ? placeDiv(index, x, y, width, room)
                                                        : placeBlock(index, x, y, width, {});
    out_.width = std::max(out_.width, out_.frames[index].x + out_.frames[index].w);
    return below + words_.pixels(frame(index).gap, false);
  }

  int placeBlock(int index, int x, int y, int width, const Room& room) {
    const int top = y;
    walk(
        index, [&](int first, int end) { y = placeWords(index, first, end, x, y, width); },
        [&](int child) {
          if (frame(child).hidden) return;
          const int firstLine = lineCount();
          const int indentation = std::min(indent(frame(child).indent), width);
          const int below = placeFrame(child, x + indentation, y, width - indentation, room);
          if (frame(child).kind != Frame::layer) y = below;
          const std::uint32_t align = frame(index).alignment & Style::alignment;
          const int spare = width - indentation - out_.frames[child].w;
          if (frame(child).kind == Frame::table && spare > 0 && (align == Style::center || align == Style::right)) {
            move(child, firstLine, lineCount(), align == Style::center ? spare / 2 : spare, 0);
          }
        });
    if (frame(index).kind != Frame::column) y = top + heightOf(index, y - top, room);
    out_.frames[index] = {x, top, width, y - top};
    return y;
  }

  int placeDiv(int index, int x, int y, int width, const Room& room) {
    const Frame& div = frame(index);
    if (div.width.value != 0)
      width = std::min(std::max(std::abs(words_.pixels(div.width, true, width)), widths_[index].minimum), width);
    const int widest = widestOf(index, widths_);
    const int top = y;
    // A vertical one goes on in another column where the block around it ends.
    int end = room.height > 0 ? std::max(room.bottom, top) : std::numeric_limits<int>::max();
    if (div.height.value != 0 && div.height.unit != FXQTextLength::percent) end = top + heightOf(index, 0, room);
    int right = x, rowTop = y;  // where the next block may go
    int columnTop = y;          // text lies across all columns
    // As wide as its blocks, if it has any and no width of its own.
    const bool fits = !div.stacked && div.width.value == 0 && !div.children.empty();
    int outermost = fits ? x : x + width;
    struct Placed {
      int frame, firstLine, endLine;
    };
    std::vector<Placed> beside;
    const auto finishRow = [&] {
      for (const auto& [child, firstLine, endLine] : beside) {
        const std::uint32_t align = frame(child).alignment & Style::verticalAlignment;
        const int spare = y - rowTop - out_.frames[child].h;
        if (align != 0) move(child, firstLine, endLine, 0, align == Style::bottom ? spare : spare / 2);
      }
      beside.clear();
    };
    walk(
        index,
        [&](int first, int last) {
          if (!div.children.empty() && !holdsLetters(first, last)) return;
          finishRow();
          const int firstLine = lineCount();
          y = rowTop = columnTop = placeWords(index, first, last, x, y, width);
          right = x;
          for (int i = firstLine; i < lineCount(); ++i)
            outermost = std::max(outermost, out_.lines[i].x + out_.lines[i].width);
        },
        [&](int child) {
          if (frame(child).hidden) return;
          const int own = std::min(div.uniform || div.stacked ? widest : widths_[child].preferred, width);
          const int firstLine = lineCount();
          if (div.stacked) {
            int below = placeFrame(child, right, rowTop, own, {});
            if (below > end) {
              right += own;
              move(child, firstLine, lineCount(), own, columnTop - rowTop);
              below += columnTop - rowTop;
            }
            rowTop = below;
            y = std::max(y, below);
            outermost = std::max(outermost, right + own);
            return;
          }
          if (right > x && right + own > x + width) {
            finishRow();
            right = x;
            rowTop = y;
          }
          y = std::max(y, placeFrame(child, right, rowTop, own, {}));
          beside.push_back({child, firstLine, lineCount()});
          right += own;
          outermost = std::max(outermost, right);
        });
    finishRow();
    out_.width = std::max(out_.width, outermost);
    y = top + heightOf(index, y - top, room);
    out_.frames[index] = {x, top, outermost - x, y - top};
    return y;
  }

  /// In a table that fills a width, what is left goes to the columns that have neither a width nor a share.
  std::vector<int> columnWidths(const Table& table, int available, bool fills, bool areEqual) const {
    std::vector<int> out, shares, flexible;
    std::int64_t minimum = 0, preferred = 0;  // without the shares
    for (const Column& column : table.columns) {
      out.push_back(column.minimum);
      shares.push_back(areEqual ? !column.hasWidth : column.percent);
      flexible.push_back(shares.back() > 0 || column.hasWidth ? 0 : std::max(column.preferred, 1));
      if (shares.back() > 0) continue;
      minimum += column.minimum;
      preferred += column.preferred;
    }
    const std::int64_t whole = std::max(available - table.overhead(), 0);
    const bool takeAll = fills && std::ranges::count(flexible, 0) == std::ssize(flexible);
    const std::int64_t room = whole - giveShares(shares, whole, minimum, takeAll, out);
    for (std::size_t i = 0; i < out.size() && room > minimum; ++i) {
      const Column& column = table.columns[i];
      if (shares[i] > 0) continue;
      out[i] = preferred <= room ? column.preferred
                                 : column.minimum + static_cast<int>((column.preferred - column.minimum) *
                                                                     (room - minimum) / (preferred - minimum));
    }
    if (fills) handOut(room - preferred, flexible, [&](std::size_t i, int share) { out[i] += share; });
    return out;
  }

  /// Gives columns or rows their shares of the whole, and answers what they take together. What they need at least is
  /// in the result already: one whose share is less keeps that. The others need the rest.
  static std::int64_t giveShares(std::vector<int> shares, std::int64_t whole, std::int64_t rest, bool takeAll,
                                 std::vector<int>& out) {
    const std::vector<int> needed = out;
    const int percents = std::max(std::accumulate(shares.begin(), shares.end(), 0), 100);
    std::int64_t taken = 0;
    int last = -1;
    for (bool again = true; again;) {
      again = false;
      const std::int64_t room = std::max<std::int64_t>(whole - rest - taken, 0);
      const int sum = std::accumulate(shares.begin(), shares.end(), 0);
      for (std::size_t i = 0; i < out.size(); ++i) {
        if (shares[i] == 0) continue;
        const std::int64_t most = takeAll ? whole : whole * shares[i] / percents;
        out[i] = static_cast<int>(std::min(room * shares[i] / sum, most));
        last = static_cast<int>(i);
        if (out[i] >= needed[i]) continue;
        taken += out[i] = needed[i];
        shares[i] = 0;
        again = true;
      }
    }
    for (std::size_t i = 0; i < out.size(); ++i) taken += shares[i] > 0 ? out[i] : 0;
    if (!takeAll || last < 0 || taken + rest >= whole) return taken;
    out[last] += static_cast<int>(whole - rest - taken);  // lost to rounding
    return whole - rest;
  }

  /// The heights that the rows ask for in per cent. A row takes the share of its highest cell when it asks for none.
  std::vector<int> rowShares(const Table& table) const {
    const auto percentOf = [this](int index) {
      const FXQTextLength& height = frame(index).height;
      return height.unit == FXQTextLength::percent ? height.value : 0;
    };
    std::vector<int> own, out;
    for (const Row& row : table.rows) own.push_back(row.hasCells ? percentOf(row.frame) : 0);
    out = own;
    for (const Cell& cell : table.cells) {
      if (cell.rowspan == 1 && own[cell.row] == 0) out[cell.row] = std::max(out[cell.row], percentOf(cell.frame));
    }
    return out;
  }

  /// Gives a table's rows its height: first those with a share, then the others what is left.
  static void stretchRows(const std::vector<int>& shares, int whole, std::vector<int>& heights) {
    std::vector<int> others;
    int rest = 0;
    for (std::size_t row = 0; row < heights.size(); ++row) {
      others.push_back(shares[row] > 0 ? 0 : std::max(heights[row], 1));
      if (shares[row] == 0) rest += heights[row];
    }
    const bool takeAll = std::ranges::count(shares, 0) == 0;
    const std::int64_t taken = giveShares(shares, whole, rest, takeAll, heights);
    handOut(whole - rest - taken, others, [&](std::size_t row, int share) { heights[row] += share; });
  }

  /// A table whose cells are finding their places.
  struct OpenTable {
    struct Placed {
      int firstLine, endLine, height;
    };

    int endOf(const Cell& cell) const { return left[cell.column + cell.colspan] - table.spacingX; }
    /// Below the cell, in the last of its rows.
    int textBelow(const Cell& cell) const { return texts[cell.row + cell.rowspan - 1].height; }

    const int index;
    const Table table;
    const int x;
    std::vector<int> left = {};  // of each column and of what would follow the last, from x on
    int width = 0;
    std::vector<Placed> placed = {};  // by cell
    std::vector<Placed> texts = {};   // by row: what stands below its cells
    std::vector<int> heights = {};    // by row
  };

  /// 0 for none, and for a share.
  int fixedHeight(int index) const {
    const FXQTextLength& height = frame(index).height;
    return height.unit == FXQTextLength::percent ? 0 : std::abs(words_.pixels(height, false));
  }

  void placeColumns(OpenTable& open, int width) const {
    const Table& table = open.table;
    const int wanted = std::min(std::abs(words_.pixels(frame(open.index).width, true, width)),
                                std::max(width, widths_[open.index].minimum));
    const std::vector<int> columns =
        columnWidths(table, wanted > 0 ? wanted : width, wanted > 0, hasEqualColumns(open.index, table));
    open.left.resize(columns.size() + 1);
    for (std::size_t i = 0; i < columns.size(); ++i) {
      open.left[i + 1] = open.left[i] + columns[i] + 2 * table.paddingX + table.spacingX;
    }
    const int text = std::max(std::min(table.text.preferred, wanted > 0 ? wanted : width), table.text.minimum);
    open.width = std::max({columns.empty() ? 0 : open.left.back() - table.spacingX, wanted, text});
  }

  void placeCell(OpenTable& open, std::size_t number, const Room& inside) {
    const Cell& cell = open.table.cells[number];
    // In a table with a share of the width the last cell of a short row goes on to the edge.
    const bool stretches = cell.last && cell.column > 0 && frame(open.index).width.unit == FXQTextLength::percent;
    const int end = stretches ? open.width : open.endOf(cell);
    const int left = open.left[cell.column] + indent(frame(cell.frame).indent);
    const int width = end - left - 2 * open.table.paddingX;
    const int x = open.x + left + open.table.paddingX, firstLine = lineCount();
    int below = 0;
    if (frame(cell.frame).kind == Frame::column) {
      below = placeBlock(cell.frame, x, 0, width, inside);
      out_.width = std::max(out_.width, x + width);
    } else {
      below = placeFrame(cell.frame, x, 0, width, {});
    }
    open.placed[number] = {firstLine, lineCount(), below};
  }

  /// A row's own text stands below its cells. Where one of these reaches down into other rows, the text waits
  /// for its end.
  template <class Place>
  void placeRows(OpenTable& open, const Place& placeOne) {
    const Table& table = open.table;
    open.texts.resize(table.rows.size());
    std::size_t cell = 0;
    int unplaced = 0;  // the first row whose text isn't there yet
    int end = 0;       // of the rows that the cells reach into
    for (int row = 0; row < static_cast<int>(table.rows.size()); ++row) {
      for (; cell < table.cells.size() && table.cells[cell].row == row; ++cell) {
        placeOne(cell);
        end = std::max(end, row + table.cells[cell].rowspan);
      }
      const int firstLine = lineCount();
      int below = 0;
      for (; end <= row + 1 && unplaced <= row; ++unplaced) {
        if (!table.rows[unplaced].hasText) continue;
        const auto placeOwn = [&](int first, int last) {
          if (holdsLetters(first, last))
            below = placeWords(table.rows[row].frame, first, last, open.x, below, open.width);
        };
        walk(table.rows[unplaced].frame, placeOwn, [](int) {});
      }
      open.texts[row] = {firstLine, lineCount(), below};
    }
  }

  /// Each at the top, before the heights of the rows are known.
  void placeCells(OpenTable& open, const Room& room) {
    const FXQTextLength& height = frame(open.index).height;
    const bool hasHeight = height.value != 0 && (height.unit != FXQTextLength::percent || room.height > 0);
    placeRows(open, [&](std::size_t i) {
      const Cell& cell = open.table.cells[i];
      const int fixed = fixedHeight(open.table.rows[cell.row].frame) + fixedHeight(cell.frame);
      placeCell(open, i, hasHeight || fixed > 0 ? anyRoom : Room());
    });
  }

  /// Once more, with what the heights of the rows give to the blocks inside.
  void fillCells(OpenTable& open) {
    placeRows(open, [&](std::size_t i) {
      const Cell& cell = open.table.cells[i];
      int height = (cell.rowspan - 1) * open.table.spacingY - 2 * open.table.paddingY - open.textBelow(cell);
      for (int row = cell.row; row < cell.row + cell.rowspan; ++row) height += open.heights[row];
      placeCell(open, i, roomIn(cell.frame, height, open.placed[i].height));
    });
  }

  /// By what the cells need, and what the table asks for.
  void measureRows(OpenTable& open, const Room& room) const {
    const Table& table = open.table;
    std::vector<int>& heights = open.heights;
    for (std::size_t row = 0; row < table.rows.size(); ++row) {
      heights.push_back(std::max(fixedHeight(table.rows[row].frame) - open.texts[row].height, 0));
    }
    const auto heightOfCell = [&](std::size_t i) { return open.placed[i].height + 2 * table.paddingY; };
    for (std::size_t i = 0; i < table.cells.size(); ++i) {
      const Cell& cell = table.cells[i];
      const int needed = cell.rowspan > 1 ? 0 : heightOfCell(i);
      heights[cell.row] = std::max({heights[cell.row], needed, fixedHeight(cell.frame)});
    }
    const std::vector<int> shares = rowShares(table);
    for (std::size_t i = table.cells.size(); i-- > 0;) {
      // A cell that is higher than its rows makes them higher: by their shares if they have them, else evenly.
      const Cell& cell = table.cells[i];
      if (cell.rowspan == 1) continue;
      const auto row = heights.begin() + cell.row;
      std::vector<int> weights(shares.begin() + cell.row, shares.begin() + cell.row + cell.rowspan);
      if (std::ranges::count(weights, 0) > 0) std::ranges::fill(weights, 1);
      const int missing = heightOfCell(i) - (cell.rowspan - 1) * table.spacingY;
      handOut(std::accumulate(row, row + cell.rowspan, missing, std::minus()), weights,
              [&](std::size_t below, int share) { row[static_cast<int>(below)] += share; });
    }
    for (std::size_t row = 0; row < heights.size(); ++row) heights[row] += open.texts[row].height;
    const int between = std::max(static_cast<int>(heights.size()) - 1, 0) * table.spacingY;
    const int needed = std::accumulate(heights.begin(), heights.end(), between);
    stretchRows(shares, heightOf(open.index, needed, room) - between, heights);
  }

  /// Moves cells and texts down into their rows. Answers the tops of these, and of what would follow the last.
  std::vector<int> moveIntoRows(const OpenTable& open, int y) {
    const Table& table = open.table;
    std::vector<int> tops = {y};
    for (std::size_t row = 0; row < open.heights.size(); ++row) {
      const int top = tops.back(), height = open.heights[row];
      if (table.rows[row].hasCells) out_.frames[table.rows[row].frame] = {open.x, top, open.width, height};
      tops.push_back(top + height + table.spacingY);
      const auto& [firstLine, endLine, text] = open.texts[row];
      for (int i = firstLine; i < endLine; ++i) out_.lines[i].top += top + height - text;
    }
    for (std::size_t i = 0; i < table.cells.size(); ++i) {
      const Cell& cell = table.cells[i];
      const auto& [firstLine, endLine, needed] = open.placed[i];
      const int top = tops[cell.row];
      const int height = tops[cell.row + cell.rowspan] - top - table.spacingY - open.textBelow(cell);
      const int spare = height - 2 * table.paddingY - needed;
      const std::uint32_t align = frame(cell.frame).alignment & Style::verticalAlignment;
      const int down = align == Style::bottom ? spare : align == Style::middle ? spare / 2 : 0;
      move(cell.frame, firstLine, endLine, 0, top + table.paddingY + down);
      const int left = open.left[cell.column] + indent(frame(cell.frame).indent);
      const int end = cell.last ? std::max(open.width, open.endOf(cell)) : open.endOf(cell);
      out_.frames[cell.frame] = {open.x + left, top, end - left, height};
    }
    return tops;
  }

  int placeTable(int index, int x, int y, int width, const Room& room) {
    OpenTable open{index, readTable(index, widths_), x};
    const Table& table = open.table;
    placeColumns(open, width);
    open.placed.resize(table.cells.size());
    const auto fillsRoom = [this](const Cell& cell) { return fillsRoom_[cell.frame]; };
    const bool knowsLater = fillsRoom_[index] && !trying_ && std::ranges::any_of(table.cells, fillsRoom);
    if (knowsLater) {
      tryOut([&] {
        placeCells(open, room);
        return 0;
      });
    } else {
      placeCells(open, room);
    }
    measureRows(open, room);
    if (knowsLater) fillCells(open);
    const std::vector<int> tops = moveIntoRows(open, y);

    int below = table.rows.empty() ? y : tops.back() - table.spacingY;
    const int widest = std::max(open.width, width);
    for (const Layer& layer : table.layers) {
      const int indentation = std::min(indent(frame(layer.frame).indent), widest);
      placeFrame(layer.frame, x + indentation, std::min(tops[layer.row], below), widest - indentation, {});
    }
    // Text that stands between the cells isn't lost.
    const auto placeStray = [&](int first, int end) {
      if (holdsLetters(first, end)) below = placeWords(index, first, end, x, below, widest);
    };
    walk(index, placeStray, [](int) {});
    out_.frames[index] = {x, y, open.width, below - y};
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
        if (word.has(Word::afterTab)) at = tabStop(x + at, word) - x;
        int advance = word.width, trimmed = word.trimmedWidth;
        if (word.object >= 0) {
          FXQTextPrimitive& primitive = *document_.objects[word.object].primitive;
          advance = trimmed = primitive.layoutWidth(std::max(width - at, 0));
          out_.objects[word.object].w = advance;
          out_.objects[word.object].h = primitive.layoutHeight(advance);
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
  std::vector<bool> fillsRoom_;  // by block: something inside asks for the height around it
  bool trying_ = false;
  FXQTextPlacement out_;
};

}  // namespace

FXQTextPlacement placeText(const FXQTextDocument& document, const FXQTextWords& words,
                           const std::vector<FXQTextWidths>& widths, int width, int height) {
  return Placer(document, words, widths, height).place(std::max(width, 0));
}
