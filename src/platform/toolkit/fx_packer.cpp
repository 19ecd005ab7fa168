/*
 * Lays out children from their own option words, in two phases that share the same helpers.
 * Measuring asks contentWidth and contentHeight for the size without border and padding; layout()
 * then passes the inner rectangle to the virtual place(), which the frames, the matrix and the
 * switcher override. Widths are settled before heights throughout, because a child's height can
 * depend on the width it gets. The frames and the matrix spread surplus or missing room with
 * share(), and apart from the switcher, children end in placeInCell(), which applies their fill,
 * fix and alignment options.
 */
#include "platform/toolkit/fx_packer.h"

#include <numeric>

#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT(FXPacker, FXComposite, {})
FXIMPLEMENT(FXHorizontalFrame, FXPacker, {})
FXIMPLEMENT(FXVerticalFrame, FXPacker, {})
FXIMPLEMENT(FXMatrix, FXPacker, {})
FXIMPLEMENT(FXSwitcher, FXPacker, {})

namespace {

// Gaps lie only between neighbours, so three cells with a spacing of 4 need 8. The test for fewer
// than two also keeps the unsigned count - 1 from wrapping at zero.
int spaces(std::size_t count, int spacing) { return count < 2 ? 0 : static_cast<int>(count - 1) * spacing; }

/// Hands out more than the sizes need, or takes what is missing: the expanders get it all in proportion to their
/// sizes, and give first, none below its minimum.
void share(std::vector<int>& sizes, const std::vector<int>& minimal, const std::vector<bool>& expands, int room) {
  const int extra = room - std::accumulate(sizes.begin(), sizes.end(), 0);
  if (extra == 0) return;
  // Both the amount and the sum of the weights shrink as parts are given out, so rounding loses
  // nothing: 10 over the weights 1, 1, 1 becomes 3, 3 and 4. The product is taken in 64 bits
  // because a size times a weight can exceed an int.
  const auto spread = [&](int amount, const std::vector<int>& weights) {
    std::int64_t sum = std::accumulate(weights.begin(), weights.end(), std::int64_t{0});
    for (std::size_t i = 0; i < sizes.size() && sum > 0; ++i) {
      const int part = static_cast<int>(std::int64_t{amount} * weights[i] / sum);
      sizes[i] += part;
      amount -= part;
      sum -= weights[i];
    }
  };
  std::vector<int> weights(sizes.size());
  if (extra > 0) {
    // An expander of size 0 still weighs 1, or it could never grow. With sizes 30, 50, 10, a room
    // of 130 and only the middle one not expanding, the extra 40 is split 30 to 10, giving 60, 50,
    // 20.
    for (std::size_t i = 0; i < sizes.size(); ++i) weights[i] = expands[i] ? std::max(sizes[i], 1) : 0;
    spread(extra, weights);
    return;
  }
  int missing = -extra;
  // Expanders shrink first, and the others only for what is then still missing. With sizes 50 and
  // 40, minima 40 and 20, a room of 60 and the first one expanding, the first gives 10 and the
  // second 20.
  for (const bool expanders : {true, false}) {
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      weights[i] = expands[i] == expanders ? std::max(sizes[i] - minimal[i], 0) : 0;
    }
    // Taking no more than the whole slack keeps each part within its own weight, so no size falls
    // below its minimum. What is missing after both rounds stays missing, and the cells then need
    // more than the room.
    const int slack = std::min(missing, std::accumulate(weights.begin(), weights.end(), 0));
    spread(-slack, weights);
    missing -= slack;
  }
}

/// Cells one after the other; those that want the far end are put there.
template <class Size, class Put>
void lineUp(const std::vector<FXWindow*>& children, int start, int end, int spacing, std::uint32_t farEnd, Size size,
            Put put) {
  for (std::size_t i = 0; i < children.size(); ++i) {
    const int length = size(i);
    // The bit above farEnd gives it another meaning when both are set, as in LAYOUT_FIX_X, so only
    // farEnd alone sends a cell to the far end. The first such child lies outermost: with an end
    // of 100, a spacing of 4 and two cells of 20, they start at 80 and 56.
    if ((children[i]->getOptions() & (farEnd | farEnd << 1)) == farEnd) {
      put(i, end - length);
      end -= length + spacing;
    } else {
      put(i, start);
      start += length + spacing;
    }
  }
}

}  // namespace

void FXPacker::setPadding(const FXPadding& padding) {
  padding_ = padding;
  recalc();
}

void FXPacker::setSpacing(const FXSpacing& spacing) {
  spacing_ = spacing;
  recalc();
}

int FXPacker::getDefaultWidth() { return contentWidth(false) + padding_.width() + 2 * getBorder(); }
int FXPacker::getMinimalWidth() { return contentWidth(true) + padding_.width() + 2 * getBorder(); }

int FXPacker::getDefaultHeight(int width) {
  // A width of 0 or less asks for the height at the default width.
  if (width <= 0) width = getDefaultWidth();
  const int inner = std::max(width - padding_.width() - 2 * getBorder(), 0);
  return contentHeight(inner) + padding_.height() + 2 * getBorder();
}

void FXPacker::layout() {
  FXWindow::layout();
  const int border = getBorder();
  // The rectangle is in this window's own coordinates, hence the start at border plus padding. Its
  // size is held at 0 when the window is smaller than its edges.
  place({border + padding_.left, border + padding_.top, std::max(getWidth() - padding_.width() - 2 * border, 0),
         std::max(getHeight() - padding_.height() - 2 * border, 0)});
}

void FXPacker::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  fxPaintBorder(dc, *this);
}

// Keeps the order of the children, which is also the order in which they are laid out. Hidden ones
// take neither room nor spacing.
std::vector<FXWindow*> FXPacker::shownChildren() const {
  std::vector<FXWindow*> out;
  std::ranges::copy_if(children(), std::back_inserter(out), [](const FXWindow* child) { return child->shown(); });
  return out;
}

// A fixed width is the one the child has now, and it wins over PACK_UNIFORM_WIDTH. With that
// option the other children all get the width of the widest shown one.
int FXPacker::widthOf(FXWindow& child, bool minimal) const {
  if (child.getOptions() & LAYOUT_FIX_WIDTH) return child.getWidth();
  if (!(getOptions() & PACK_UNIFORM_WIDTH)) return minimal ? child.getMinimalWidth() : child.getDefaultWidth();
  int widest = 0;
  for (FXWindow* other : children()) {
    if (other->shown()) widest = std::max(widest, minimal ? other->getMinimalWidth() : other->getDefaultWidth());
  }
  return widest;
}

// A fixed width may exceed the cell; an unfixed one is cut to it.
int FXPacker::widthIn(FXWindow& child, int cell) const {
  if (child.getOptions() & LAYOUT_FIX_WIDTH) return child.getWidth();
  return child.getOptions() & LAYOUT_FILL_X ? cell : std::min(widthOf(child, false), cell);
}

int FXPacker::heightIn(FXWindow& child, int cell) const {
  if (child.getOptions() & LAYOUT_FIX_HEIGHT) return child.getHeight();
  // The height is asked for at the width that the child will really have in this cell, not at the
  // cell's width.
  if (!(getOptions() & PACK_UNIFORM_HEIGHT)) return child.getDefaultHeight(widthIn(child, cell));
  int highest = 0;
  for (FXWindow* other : children()) {
    // Each sibling is measured as if it stood in a cell of the same width.
    if (other->shown()) highest = std::max(highest, other->getDefaultHeight(widthIn(*other, cell)));
  }
  return highest;
}

void FXPacker::placeInCell(FXWindow& child, const FXRectangle& cell) const {
  const std::uint32_t options = child.getOptions();
  const int width = widthIn(child, cell.w);
  const int needed = heightIn(child, cell.w);
  // Only a height that isn't fixed is limited to the cell.
  const int height = options & LAYOUT_FIX_HEIGHT ? needed : options & LAYOUT_FILL_Y ? cell.h : std::min(needed, cell.h);
  int x = cell.x;
  // LAYOUT_CENTER_X is part of the LAYOUT_FIX_X mask, so the whole mask is compared, and before
  // the single bits; otherwise a child with a fixed place would be centred. The vertical options
  // below work the same way.
  if ((options & LAYOUT_FIX_X) == LAYOUT_FIX_X) {
    x = child.getX();
  } else if (options & LAYOUT_CENTER_X) {
    x += (cell.w - width) / 2;
  } else if (options & LAYOUT_RIGHT) {
    x += cell.w - width;
  }
  int y = cell.y;
  if ((options & LAYOUT_FIX_Y) == LAYOUT_FIX_Y) {
    y = child.getY();
  } else if (options & LAYOUT_CENTER_Y) {
    y += (cell.h - height) / 2;
  } else if (options & LAYOUT_BOTTOM) {
    y += cell.h - height;
  }
  child.position(x, y, width, height);
}

int FXPacker::contentWidth(bool minimal) {
  int needed = 0;
  bool first = true;
  const std::vector<FXWindow*> shown = shownChildren();
  // Goes from the last child to the first, since each one stands beside or above all that follow.
  // With a spacing of 4, a left child of 30, a top child of 50 and a left child of 20 give 20,
  // then max(20, 50) = 50, then 50 + 30 + 4 = 84.
  for (auto i = shown.rbegin(); i != shown.rend(); ++i) {
    const int width = widthOf(**i, minimal);
    const bool beside = (*i)->getOptions() & LAYOUT_SIDE_LEFT;
    needed = beside ? needed + width + (first ? 0 : spacing_.horizontal) : std::max(needed, width);
    first = false;
  }
  return needed;
}

int FXPacker::contentHeight(int width) { return contentHeight(shownChildren(), 0, width); }

// Follows the same nesting from the front: a child at the left or right narrows the width for
// those after it and stands beside them, while one at the top or bottom adds its height to theirs.
int FXPacker::contentHeight(const std::vector<FXWindow*>& children, std::size_t first, int width) {
  if (first == children.size()) return 0;
  FXWindow& child = *children[first];
  const bool last = first + 1 == children.size();
  if (child.getOptions() & LAYOUT_SIDE_LEFT) {
    const int rest = std::max(width - widthIn(child, width) - getSpacing().horizontal, 0);
    return std::max(heightIn(child, width), contentHeight(children, first + 1, rest));
  }
  return heightIn(child, width) + (last ? 0 : getSpacing().vertical + contentHeight(children, first + 1, width));
}

void FXPacker::place(const FXRectangle& inner) {
  // These four edges bound the room still free. Each child moves one of them inwards by its size
  // and the spacing, so the order of the children decides the result.
  int left = inner.x, right = inner.x + inner.w, top = inner.y, bottom = inner.y + inner.h;
  for (FXWindow* child : shownChildren()) {
    const std::uint32_t options = child->getOptions();
    // The edges can cross when the room runs out, and later children then get cells of size 0.
    const int roomX = std::max(right - left, 0), roomY = std::max(bottom - top, 0);
    // LAYOUT_SIDE_LEFT tells the axis and LAYOUT_SIDE_BOTTOM the far end of it, so both together
    // mean the right side.
    const bool farSide = options & LAYOUT_SIDE_BOTTOM;
    if (options & LAYOUT_SIDE_LEFT) {
      const int width = widthIn(*child, roomX);
      placeInCell(*child, {farSide ? right - width : left, top, width, roomY});
      (farSide ? right : left) += (farSide ? -1 : 1) * (width + spacing_.horizontal);
    } else {
      // A child that fills takes all the height that is left, so those after it find none.
      const int height = options & LAYOUT_FILL_Y ? roomY : std::min(heightIn(*child, roomX), roomY);
      placeInCell(*child, {left, farSide ? bottom - height : top, roomX, height});
      (farSide ? bottom : top) += (farSide ? -1 : 1) * (height + spacing_.vertical);
    }
  }
}

int FXHorizontalFrame::contentWidth(bool minimal) {
  const std::vector<FXWindow*> shown = shownChildren();
  int width = spaces(shown.size(), getSpacing().horizontal);
  for (FXWindow* child : shown) width += widthOf(*child, minimal);
  return width;
}

// Used for measuring the height as well as for placing, so that heights are asked for at the
// widths the children then get.
std::vector<int> FXHorizontalFrame::shareWidth(int width) {
  std::vector<int> widths, minimal;
  std::vector<bool> expands;
  const std::vector<FXWindow*> shown = shownChildren();
  for (FXWindow* child : shown) {
    const std::uint32_t options = child->getOptions();
    widths.push_back(widthOf(*child, false));
    minimal.push_back(widthOf(*child, true));
    // A centred child also takes a share of the extra room; placeInCell() then centres it within
    // the wider cell.
    expands.push_back(!(options & LAYOUT_FIX_WIDTH) &&
                      (options & LAYOUT_FILL_X || (options & LAYOUT_FIX_X) == LAYOUT_CENTER_X));
  }
  share(widths, minimal, expands, width - spaces(shown.size(), getSpacing().horizontal));
  return widths;
}

int FXHorizontalFrame::contentHeight(int width) {
  const std::vector<FXWindow*> shown = shownChildren();
  const std::vector<int> widths = shareWidth(width);
  int height = 0;
  for (std::size_t i = 0; i < shown.size(); ++i) height = std::max(height, heightIn(*shown[i], widths[i]));
  return height;
}

void FXHorizontalFrame::place(const FXRectangle& inner) {
  const std::vector<FXWindow*> shown = shownChildren();
  const std::vector<int> widths = shareWidth(inner.w);
  lineUp(
      shown, inner.x, inner.x + inner.w, getSpacing().horizontal, LAYOUT_RIGHT,
      [&](std::size_t i) { return widths[i]; },
      [&](std::size_t i, int x) {
        placeInCell(*shown[i], {x, inner.y, widths[i], inner.h});
      });
}

int FXVerticalFrame::contentWidth(bool minimal) {
  int width = 0;
  for (FXWindow* child : shownChildren()) width = std::max(width, widthOf(*child, minimal));
  return width;
}

int FXVerticalFrame::contentHeight(int width) {
  const std::vector<FXWindow*> shown = shownChildren();
  int height = spaces(shown.size(), getSpacing().vertical);
  for (FXWindow* child : shown) height += heightIn(*child, width);
  return height;
}

void FXVerticalFrame::place(const FXRectangle& inner) {
  const std::vector<FXWindow*> shown = shownChildren();
  std::vector<int> heights, minimal;
  std::vector<bool> expands;
  for (FXWindow* child : shown) {
    const std::uint32_t options = child->getOptions();
    heights.push_back(heightIn(*child, inner.w));
    const bool fixed = options & LAYOUT_FIX_HEIGHT;
    // A fixed height can't shrink, so it is its own minimum. For the others the minimum is capped
    // at the wanted height.
    minimal.push_back(fixed ? heights.back()
                            : std::min(child->getMinimalHeight(widthIn(*child, inner.w)), heights.back()));
    expands.push_back(!fixed && (options & LAYOUT_FILL_Y || (options & LAYOUT_FIX_Y) == LAYOUT_CENTER_Y));
  }
  share(heights, minimal, expands, inner.h - spaces(shown.size(), getSpacing().vertical));
  lineUp(
      shown, inner.y, inner.y + inner.h, getSpacing().vertical, LAYOUT_BOTTOM,
      [&](std::size_t i) { return heights[i]; },
      [&](std::size_t i, int y) {
        placeInCell(*shown[i], {inner.x, y, inner.w, heights[i]});
      });
}

struct FXMatrix::Grid {
  std::vector<FXWindow*> cells;  // row after row, null where no child is
  std::size_t columns = 0, rows = 0;
};

FXMatrix::Grid FXMatrix::grid() const {
  const std::vector<FXWindow*> shown = shownChildren();
  // Rounded up, so 7 children with a count of 3 need 3 lines, the last one partly empty. Without
  // shown children this is 0 and there are no cells, so the loops that divide by the columns don't
  // run.
  const std::size_t count = count_, other = (shown.size() + count - 1) / count;
  const bool byColumns = getOptions() & MATRIX_BY_COLUMNS;
  Grid out;
  out.columns = byColumns ? count : other;
  out.rows = byColumns ? other : count;
  out.cells.resize(out.columns * out.rows);
  for (std::size_t i = 0; i < shown.size(); ++i) {
    // By rows the children run down each column first. With 5 children and a count of 2 there are
    // 3 columns, and child 3 goes to 3 % 2 * 3 + 3 / 2 = 4, which is row 1, column 1.
    out.cells[byColumns ? i : i % count * out.columns + i / count] = shown[i];
  }
  return out;
}

// The two negative constants ask for widths that aren't fitted to any room; a width from 0 up is
// shared out among the columns.
std::vector<int> FXMatrix::columnWidths(const Grid& grid, int width) {
  std::vector<int> widths(grid.columns), minimal(grid.columns);
  std::vector<bool> expands(grid.columns, true);
  for (std::size_t i = 0; i < grid.cells.size(); ++i) {
    if (!grid.cells[i]) continue;
    const std::size_t column = i % grid.columns;
    widths[column] = std::max(widths[column], widthOf(*grid.cells[i], false));
    minimal[column] = std::max(minimal[column], widthOf(*grid.cells[i], true));
    // One child without LAYOUT_FILL_COLUMN keeps its whole column from expanding. Empty cells have
    // no say.
    if (!(grid.cells[i]->getOptions() & LAYOUT_FILL_COLUMN)) expands[column] = false;
  }
  if (width >= 0) share(widths, minimal, expands, width - spaces(grid.columns, getSpacing().horizontal));
  return width == minimalWidth ? minimal : widths;
}

// Needs the final column widths, as the height of each child is measured in its own column.
std::vector<int> FXMatrix::rowHeights(const Grid& grid, const std::vector<int>& widths) {
  std::vector<int> heights(grid.rows);
  for (std::size_t i = 0; i < grid.cells.size(); ++i) {
    if (grid.cells[i])
      heights[i / grid.columns] =
          std::max(heights[i / grid.columns], heightIn(*grid.cells[i], widths[i % grid.columns]));
  }
  return heights;
}

int FXMatrix::contentWidth(bool minimal) {
  const Grid cells = grid();
  const std::vector<int> widths = columnWidths(cells, minimal ? minimalWidth : naturalWidth);
  return std::accumulate(widths.begin(), widths.end(), spaces(widths.size(), getSpacing().horizontal));
}

int FXMatrix::contentHeight(int width) {
  const Grid cells = grid();
  const std::vector<int> heights = rowHeights(cells, columnWidths(cells, width));
  return std::accumulate(heights.begin(), heights.end(), spaces(heights.size(), getSpacing().vertical));
}

void FXMatrix::place(const FXRectangle& inner) {
  const Grid cells = grid();
  const std::vector<int> widths = columnWidths(cells, inner.w);
  std::vector<int> heights = rowHeights(cells, widths);
  std::vector<bool> expands(cells.rows, true);
  for (std::size_t i = 0; i < cells.cells.size(); ++i) {
    if (cells.cells[i] && !(cells.cells[i]->getOptions() & LAYOUT_FILL_ROW)) expands[i / cells.columns] = false;
  }
  // The heights are their own minima, so share() can only enlarge rows. When the height is too
  // small, the lower rows run past the inner rectangle.
  const std::vector<int> minimal = heights;
  share(heights, minimal, expands, inner.h - spaces(cells.rows, getSpacing().vertical));
  int y = inner.y;
  for (std::size_t row = 0; row < cells.rows; ++row) {
    int x = inner.x;
    for (std::size_t column = 0; column < cells.columns; ++column) {
      if (FXWindow* child = cells.cells[row * cells.columns + column])
        placeInCell(*child, {x, y, widths[column], heights[row]});
      // An empty cell still takes its column's width, which keeps the later children in line.
      x += widths[column] + getSpacing().horizontal;
    }
    y += heights[row] + getSpacing().vertical;
  }
}

void FXSwitcher::setCurrent(int index) {
  // An index without a child is ignored, so children must be added before they can be chosen.
  if (index == current_ || index < 0 || index >= static_cast<int>(children().size())) return;
  current_ = index;
  showCurrent();
  recalc();
}

void FXSwitcher::create() {
  // Comes first, so that just the current child is marked as shown when the windows are created.
  showCurrent();
  FXPacker::create();
}

void FXSwitcher::showCurrent() {
  for (int i = 0; i < static_cast<int>(children().size()); ++i) {
    if (i == current_) {
      children()[i]->show();
    } else {
      children()[i]->hide();
    }
  }
}

int FXSwitcher::contentWidth(bool minimal) {
  int width = 0;
  // Goes through the hidden children too, so that switching doesn't change the size that is asked
  // for.
  for (FXWindow* child : children()) width = std::max(width, widthOf(*child, minimal));
  return width;
}

int FXSwitcher::contentHeight(int width) {
  int height = 0;
  for (FXWindow* child : children()) height = std::max(height, heightIn(*child, width));
  return height;
}

void FXSwitcher::place(const FXRectangle& inner) {
  // Applied again at each layout, which also hides children that were added since the last switch.
  showCurrent();
  // Every child gets the whole room whatever its options say, hidden ones included, so they are in
  // place when their turn comes.
  for (FXWindow* child : children()) child->position(inner.x, inner.y, inner.w, inner.h);
}
