/*
 * Works out the grid of a table-like block and how wide its columns need to be. readTable runs
 * three steps over one Table: readRows lists the rows, readCells places cells in columns and fixes
 * the number of columns, and measureColumns spreads the cells' widths over them. Each step relies
 * on what the one before has stored, so their order matters. Hidden blocks are dropped, and layers
 * are set aside without taking a column.
 */
#include "gui/text/text_blocks.h"

namespace {

constexpr int mostColumns = 1000;

}  // namespace

// The widths are looked up by frame number, so those of the blocks inside must be known before
// this is called.
FXQTextBlocks::Table FXQTextBlocks::readTable(int index, const std::vector<FXQTextWidths>& widths) const {
  Table table;
  const Frame& own = frame(index);
  table.spacingX = words_.pixels(own.spacing, true);
  table.spacingY = words_.pixels(own.spacing, false);
  table.paddingX = words_.pixels(own.padding, true);
  table.paddingY = words_.pixels(own.padding, false);
  readRows(index, table);
  readCells(table);
  measureColumns(table, widths);
  // Text beside the cells of a row belongs to no column, so its needs are kept apart from theirs.
  for (const Row& row : table.rows) {
    if (!row.hasText) continue;
    table.text.minimum = std::max(table.text.minimum, widths[row.frame].minimum);
    table.text.preferred = std::max(table.text.preferred, widths[row.frame].preferred);
  }
  return table;
}

void FXQTextBlocks::readRows(int index, Table& table) const {
  const Frame& own = frame(index);
  const auto hasBlocks = [this](int child) { return !frame(child).children.empty(); };
  // A row, or a div whose blocks hold no further blocks, is a table of one row with its children
  // as cells.
  if (own.kind == Frame::row || (own.kind == Frame::div && std::ranges::none_of(own.children, hasBlocks))) {
    table.rows = {{index, true}};
    return;
  }
  for (const int child : own.children) {
    if (frame(child).hidden) continue;
    if (frame(child).kind == Frame::layer) {
      table.layers.push_back({child, static_cast<int>(table.rows.size())});
      continue;
    }
    Row row{child, frame(child).kind == Frame::row || (own.kind == Frame::div && hasBlocks(child))};
    const auto look = [&](int first, int end) { row.hasText = row.hasText || holdsLetters(first, end); };
    if (row.hasCells) walk(child, look, [](int) {});
    table.rows.push_back(row);
  }
}

/// Gives the cells their columns, past those that reach down from the rows above.
void FXQTextBlocks::readCells(Table& table) const {
  std::vector<int> takenUntil;  // by column: the row below the cells that reach down into it
  const int rowCount = static_cast<int>(table.rows.size());
  std::vector<int> ends(table.rows.size());  // by row: the column behind its last cell
  for (int row = 0; row < rowCount; ++row) {
    int column = 0;
    // Skips columns still covered from above: a cell in row 0 with rowspan 2 sets takenUntil[0] to
    // 2, so the first cell of row 1 lands in column 1.
    const auto add = [&](int cell, int colspan, int rowspan) {
      while (column < static_cast<int>(takenUntil.size()) && takenUntil[column] > row) ++column;
      // Stopping one short of the limit leaves room for a colspan of 1; cells beyond it share the
      // last column.
      column = std::min(column, mostColumns - 1);
      colspan = std::min(colspan, mostColumns - column);
      rowspan = std::min(rowspan, rowCount - row);
      table.cells.push_back({cell, row, column, colspan, rowspan});
      if (static_cast<int>(takenUntil.size()) < column + colspan) takenUntil.resize(column + colspan);
      std::fill_n(takenUntil.begin() + column, colspan, row + rowspan);
      column += colspan;
    };
    if (!table.rows[row].hasCells) {
      // One column for now; the loop at the end stretches the block over all columns, whose number
      // isn't known until every row is read.
      add(table.rows[row].frame, 1, 1);
      continue;
    }
    for (const int cell : frame(table.rows[row].frame).children) {
      if (frame(cell).hidden) continue;
      if (frame(cell).kind == Frame::layer) {
        table.layers.push_back({cell, row});
      } else {
        add(cell, frame(cell).colspan, frame(cell).rowspan);
      }
    }
    const bool reachesEdge = std::all_of(takenUntil.begin() + std::min<std::ptrdiff_t>(column, std::ssize(takenUntil)),
                                         takenUntil.end(), [row](int until) { return until <= row; });
    // A column above 0 means that this row has added a cell, so the back of the list is its own.
    if (column > 0 && reachesEdge) table.cells.back().last = true;
    ends[row] = column;
  }
  for (Cell& cell : table.cells) {
    for (int row = cell.row + 1; row < cell.row + cell.rowspan; ++row) {
      // A cell that reaches down also needs the rows below to end no farther right: one ending at
      // column 2 loses the mark if a row beside it ends at 3.
      if (ends[row] > cell.column + cell.colspan) cell.last = false;
    }
    if (!table.rows[cell.row].hasCells) {
      cell.column = 0;
      cell.colspan = static_cast<int>(takenUntil.size());
    }
  }
  table.columns.resize(takenUntil.size());
}

void FXQTextBlocks::measureColumns(Table& table, const std::vector<FXQTextWidths>& widths) const {
  // Cells of one column go first, so that spanning cells add only what those columns still lack.
  for (const bool spanning : {false, true}) {
    for (const Cell& cell : table.cells) {
      if ((cell.colspan > 1) != spanning) continue;
      FXQTextWidths size = widths[cell.frame];
      size.minimum += indent(frame(cell.frame).indent);
      size.preferred += indent(frame(cell.frame).indent);
      const FXQTextLength& width = frame(cell.frame).width;
      const auto first = table.columns.begin() + cell.column, last = first + cell.colspan;
      if (width.value != 0 && width.unit != FXQTextLength::percent) {
        // A width of its own replaces the preferred one, but can't go below what the content
        // needs.
        size.preferred = size.minimum = std::max(size.minimum, std::abs(words_.pixels(width, true)));
        if (!spanning) first->hasWidth = true;
      }
      // What a wide cell needs beyond its columns is shared by them.
      const auto widen = [&](int Column::*member, int needed, const auto& weightOf) {
        std::vector<int> weights;
        for (auto column = first; column != last; ++column) {
          needed -= (*column).*member;
          weights.push_back(weightOf(*column));
        }
        // If the columns already suffice, the rest isn't positive and nothing is handed out, so
        // columns never shrink. A need of 100 over columns of 30 and 40 leaves 30, which makes
        // them 45 and 55.
        handOut(needed, weights, [&](std::size_t i, int share) { first[static_cast<int>(i)].*member += share; });
      };
      const auto hasShare = [](const Column& column) { return column.percent > 0; };
      if (width.unit == FXQTextLength::percent) {
        const bool all = std::all_of(first, last, hasShare);
        // Columns without a share take the rest: 50 percent over shares of 20 and 0 gives the
        // second 30. If all have one, they split it evenly.
        widen(&Column::percent, width.value, [&](const Column& column) { return all || !hasShare(column) ? 1 : 0; });
      }
      // Checked again here, because the percents just handed out may have given every column a
      // share to weigh by.
      const auto weightOf = [all = std::all_of(first, last, hasShare)](const Column& column) {
        return all ? column.percent : 1;
      };
      // A spanning cell also covers the gaps between its columns: with colspan 3, spacing 2 and
      // padding 4 that is 2 * (2 + 8) = 20 pixels the columns needn't supply.
      const int inside = (cell.colspan - 1) * (table.spacingX + 2 * table.paddingX);
      widen(&Column::minimum, size.minimum - inside, weightOf);
      widen(&Column::preferred, size.preferred - inside, weightOf);
    }
  }
  // Both sizes are spread separately, so a minimum can overtake: columns preferring 10 and 90,
  // with minimums of 10, under a cell of minimum 60 and preferred 100 get minimums of 30, and the
  // first must rise to 30.
  for (Column& column : table.columns) column.preferred = std::max(column.preferred, column.minimum);
}
