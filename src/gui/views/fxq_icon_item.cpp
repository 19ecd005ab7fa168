/*
 * Keeps the cells of an item, one for each column that was given something, and measures, places
 * and paints them. setText() and setIcon() change a cell and clear isLaidOut_; layoutCells() then
 * computes the rectangles when painting or getTextRect() next needs them. DETAILS uses all cells
 * with a visible width, the other styles only that of the name column. The measuring methods
 * repeat the distances of the layout methods, so the two must be changed together.
 */
#include "gui/views/fxq_icon_item.h"

#include <algorithm>

#include "gui/views/check_box.h"
#include "gui/views/fxq_icon_list.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_theme.h"

FXIMPLEMENT(FXQIconItem, FXQBrowserViewItem, {})

namespace {

constexpr int side = 6, iconGap = 4, tileSide = 4, tileTop = 2;
const FXWString noText;

}  // namespace

// An item has to be in a group of a list before most of its methods are called; neither this nor
// group() checks for null.
FXQIconList& FXQIconItem::list() const { return static_cast<FXQIconList&>(*getView()); }
FXQIconGroup& FXQIconItem::group() const { return static_cast<FXQIconGroup&>(*getParent()); }
// Relies on the order of the styles: all from ICONS on are large.
bool FXQIconItem::usesLargeLayout() const { return list().getViewStyle() >= FXQIconList::ICONS; }
// Holds for the one item that is both focused and selected, so its height can change when the
// focus or the selection moves. FXQIconGroup::placeItem() then gives it the room.
bool FXQIconItem::showsAllLines() const {
  return usesLargeLayout() && list().isFocused(*this) && list().isSelected(*this);
}

// The cells

const FXQIconItem::Cell* FXQIconItem::findCell(std::uint32_t column) const {
  // The cells are sorted by column, which this search depends on. getCell() may replace a cell, so
  // a pointer to it must not be kept across such a call.
  const auto found = std::ranges::lower_bound(cells_, column, {}, &Cell::column);
  return found != cells_.end() && found->column == column ? &*found : nullptr;
}

// Finds the cell or makes an empty one, with the kind of text that the column asks for. A column
// that the header doesn't know is taken as one without flags.
FXQIconItem::Cell& FXQIconItem::getCell(std::uint32_t column) {
  const FXQHeader& header = *list().getHeader();
  static const FXQColumnInfo unknown;
  const int index = header.findColumn(column);
  const FXQColumnInfo& info = index < 0 ? unknown : header.getColumnInfo(index);
  const bool isFormatted = info.has(FXQColumnInfo::MARKED_UP) || list().getListOptions() & FXQIconList::holdsMarkup;
  auto place = std::ranges::lower_bound(cells_, column, {}, &Cell::column);
  if (place != cells_.end() && place->column == column) {
    // When mark-up was switched on or off for the column, the cell no longer fits. It goes with
    // its text and icons, and an empty one of the right kind takes its place. Cells of a progress
    // column are kept in any case.
    if (place->text->isFormatted() == isFormatted || info.isProgress()) return *place;
    place = cells_.erase(place);
  }
  std::unique_ptr<FXQIconItemText> text;
  if (info.isProgress()) {
    text = std::make_unique<FXQIconItemProgress>();
  } else if (isFormatted) {
    text = std::make_unique<FXQIconItemFormatted>(&list());
  } else {
    text = std::make_unique<FXQIconItemTextSimple>();
  }
  // Goes in where the search ended, or where the old cell was erased, which keeps the order by
  // column.
  return *cells_.insert(place, {column, std::move(text), {}, {}, {}});
}

void FXQIconItem::ensureCell(std::uint32_t column) {
  getCell(column);
  recalc();
}

const FXWString& FXQIconItem::getText(std::uint32_t column) const {
  const Cell* cell = findCell(column);
  // The result is a reference, so a missing cell needs an empty text that outlives the call.
  return cell ? cell->text->getText() : noText;
}

const FXWString& FXQIconItem::getPlainText(std::uint32_t column) const {
  const Cell* cell = findCell(column);
  return cell ? cell->text->getPlainText() : noText;
}

void FXQIconItem::setText(std::uint32_t column, const FXWString& text) {
  Cell& cell = getCell(column);
  if (cell.text->getText() == text) return;
  cell.text->setText(text);
  // The text of a new cell hasn't been created yet. Before the item itself is created there is no
  // need, as create() does it for all cells.
  if (created()) cell.text->create();
  isLaidOut_ = false;
  update();
  recalc();
}

void FXQIconItem::setIcon(std::uint32_t column, std::size_t index, FXIcon* icon, unsigned kind) {
  Cell& cell = getCell(column);
  // Taking away an icon that isn't there changes nothing. Otherwise the list grows up to the
  // index: index 2 in a cell with one icon makes three entries, and the middle one stays empty.
  if (index >= cell.icons.size()) {
    if (!icon) return;
    cell.icons.resize(index + 1);
  }
  if (std::exchange(cell.icons[index][kind], icon) == icon) return;
  isLaidOut_ = false;
  update();
  recalc();
}

FXIcon* FXQIconItem::getFirstIcon(std::uint32_t column) const {
  const Cell* cell = findCell(column);
  return cell && !cell->icons.empty() ? cell->icons[0][0] : nullptr;
}

// The first icon in the kind that the list uses now. Its size alone decides the layout; further
// icons are drawn at the same place.
FXIcon* FXQIconItem::styleIcon(const Cell& cell) const {
  return cell.icons.empty() ? nullptr : cell.icons[0][list().getIconKind()];
}

void FXQIconItem::repaintCell(std::uint32_t column) {
  if (const Cell* cell = findCell(column)) {
    // Uses the rectangles of the last layout, so it suits changes that leave text and icon where
    // they are.
    update(cell->textRect);
    update(cell->iconRect);
  }
}

void FXQIconItem::create() {
  FXQBrowserViewItem::create();
  for (const Cell& cell : cells_) cell.text->create();
}

// Where they lie

void FXQIconItem::layoutCells() {
  // The work is done once, until a change clears the flag.
  if (std::exchange(isLaidOut_, true)) return;
  if (list().getViewStyle() != FXQIconList::DETAILS) {
    if (Cell* cell = findCell(FXQIconList::nameColumn)) layoutCell(*cell, {0, 0, getPlace().w, getPlace().h});
    return;
  }
  for (Cell& cell : cells_) {
    const int width = group().getColumnWidth(cell.column);
    // Columns without width keep their old rectangles; paint() leaves them out by the same test.
    if (width > 0) layoutCell(cell, {group().getColumnOffset(cell.column), 0, width, getPlace().h});
  }
}

// In one line: icon, then text.
void FXQIconItem::layoutRowCell(Cell& cell, const FXRectangle& place) {
  const FXFont& font = *list().getCurrentLook().fonts[0];
  int x = place.x + side;
  // This column holds nothing but the box, so its text and icons are not placed.
  if (cell.column == FXQIconList::checkColumn) {
    const int size = checkBoxSize();
    cell.iconRect = {x, place.y + (place.h - size) / 2, size, size};
    return;
  }
  if (const FXIcon* icon = styleIcon(cell)) {
    cell.iconRect = {x, place.y + (place.h - icon->getIconHeight()) / 2, icon->getWidth(), icon->getIconHeight()};
    x += icon->getWidth() + iconGap;
  }
  // What is left between the icon and the right margin. In a column from 100 to 220 with an icon
  // of 16, the text begins at 126 and has 88. If it needs only 50, right alignment moves it by 38
  // to 164, and centring by 19 to 145.
  const int room = std::max(place.x + place.w - side - x, 0), width = cell.text->layout(font, room, 1);
  const FXQHeader& header = *list().getHeader();
  const int index = header.findColumn(cell.column);
  const FXQColumnInfo* info = index < 0 ? nullptr : &header.getColumnInfo(index);
  if (info && info->has(FXQColumnInfo::RIGHT)) x += room - width;
  if (info && info->has(FXQColumnInfo::CENTERED)) x += (room - width) / 2;
  const int height = cell.text->isFormatted() ? cell.text->getHeight(font) : font.getFontHeight();
  // A progress bar takes all the room, a text only its width. Text that is higher than the row
  // begins at the top edge, not above it.
  cell.textRect = {x, place.y + std::max(place.h - height, 0) / 2, info && info->isProgress() ? room : width, height};
}

// In the large styles up to THUMBNAILS the text is centred below the icon, in the later ones it
// stands beside it. Two lines are shown, or up to 100 where all are wanted.
void FXQIconItem::layoutCell(Cell& cell, const FXRectangle& place) {
  if (!usesLargeLayout()) return layoutRowCell(cell, place);
  const FXFont& font = *list().getCurrentLook().fonts[0];
  const FXIcon* icon = styleIcon(cell);
  const int iconWidth = icon ? icon->getWidth() : 0, iconHeight = icon ? icon->getIconHeight() : 0;
  const bool showsAll = showsAllLines() || list().getViewStyle() == FXQIconList::CATEGORY;
  const int most = showsAll ? 100 : 2;
  const bool isBelow = list().getViewStyle() <= FXQIconList::THUMBNAILS;
  if (isBelow) {
    const int width = place.w - 2 * tileSide;
    // In a place 100 wide with an icon of 32 by 32, the icon is at 34, 4 and the text begins at 38
    // with a width of 92.
    cell.iconRect = {place.x + (place.w - iconWidth) / 2, place.y + tileSide, iconWidth, iconHeight};
    cell.text->layout(font, width, most);
    const int lines = std::min(cell.text->lineCount(), most);
    cell.textRect = {place.x + tileSide, cell.iconRect.y + iconHeight + (isOpen_ ? 10 : 2), width,
                     cell.text->isFormatted() ? cell.text->getHeight(font) : lines * font.getFontHeight()};
    return;
  }
  const int frame = list().hasTileImage() ? 6 : 0, left = place.x + tileSide + frame;
  // Without a frame, in a place 200 wide with an icon of 48, the text begins at 4 + 48 + 8 = 60
  // and has 136. A tile image takes 6 more on both sides.
  const int textLeft = left + (icon ? iconWidth + 2 * iconGap : 0);
  cell.text->layout(font, place.x + place.w - tileSide - frame - textLeft, most);
  const int lines = std::min(cell.text->lineCount(), most);
  const int height = cell.text->isFormatted() ? cell.text->getHeight(font) : lines * font.getFontHeight();
  // Centres in the height but stays at least 2 below the upper edge, even for something higher
  // than the tile.
  const auto middle = [&](int size) { return place.y + std::max(place.h - size, 2 * tileTop) / 2; };
  cell.iconRect = {left, middle(iconHeight), iconWidth, iconHeight};
  cell.textRect = {textLeft, middle(height), place.x + place.w - tileSide - frame - textLeft, height};
}

int FXQIconItem::getCellNaturalWidth(std::uint32_t column) {
  if (column == FXQIconList::checkColumn) return checkBoxSize() + 2 * side;
  const Cell* cell = findCell(column);
  if (!cell) return 2 * side;
  return cell->text->getWidth(*list().getCurrentLook().fonts[0]) + roomAround(*cell);
}

int FXQIconItem::roomAround(const Cell& cell) const {
  const FXIcon* icon = styleIcon(cell);
  // The margins and the icon, as layoutRowCell() takes them off, and 1 to spare. With an icon of
  // 16 that is 33, so a text of 50 asks for a column of 83 and finds room for 51.
  return 2 * side + 1 + (icon ? icon->getWidth() + iconGap : 0);
}

// A cheap test by the widths of letters, without measuring the text itself. Formatted text can't
// be judged by its letters and always counts as possibly too wide; a missing cell never does.
bool FXQIconItem::canExceed(std::uint32_t column, int width, const FXQLetterWidths& letters) const {
  const Cell* cell = findCell(column);
  if (!cell || cell->text->isFormatted()) return cell != nullptr;
  return letters.mostOf(cell->text->getText()) + cell->text->getExtraWidth() + roomAround(*cell) > width;
}

int FXQIconItem::getHeightForWidth(int width) {
  // Only the name cell counts, and an item without one has no height. With the text below, an icon
  // of 32 and a text of 26 give 8 + 32 + 2 + 26 = 68. With the text beside it, the higher of the
  // two decides: an icon of 48 gives 52, or 64 with a tile image.
  const Cell* cell = findCell(FXQIconList::nameColumn);
  if (!cell) return 0;
  const FXFont& font = *list().getCurrentLook().fonts[0];
  const FXIcon* icon = styleIcon(*cell);
  const int iconWidth = icon ? icon->getWidth() : 0, iconHeight = icon ? icon->getIconHeight() : 0;
  if (list().getViewStyle() <= FXQIconList::THUMBNAILS) {
    return 2 * tileSide + iconHeight + (isOpen_ ? 10 : 2) + cell->text->getHeightForWidth(font, width - 2 * tileSide);
  }
  const int frame = list().hasTileImage() ? 6 : 0;
  const int room = width - 2 * (tileSide + frame) - (icon ? iconWidth + 2 * iconGap : 0);
  return 2 * (tileTop + frame) + std::max(iconHeight, cell->text->getHeightForWidth(font, room));
}

FXRectangle FXQIconItem::getTextRect(std::uint32_t column) {
  // The rectangles may be out of date after a change of text or icon.
  layoutCells();
  const Cell* cell = findCell(column);
  if (!cell) return {};
  FXRectangle place = cell->textRect;
  if (!usesLargeLayout()) {
    const int right = list().getViewStyle() == FXQIconList::DETAILS
                          ? group().getColumnOffset(column) + group().getColumnWidth(column)
                          : getPlace().w;
    const FXIcon* icon = styleIcon(*cell);
    // In LIST and DETAILS the result is all the room after the icon, not just the part that the
    // text fills now: for the column from 100 to 220 with an icon of 16, it is 126 to 214. The
    // large styles return the text's own rectangle.
    place.x = icon ? cell->iconRect.x + cell->iconRect.w + iconGap : group().getColumnOffset(column) + side;
    place.w = right - side - place.x;
  }
  return place;
}

// How they look

void FXQIconItem::paintCell(FXDC& dc, const Cell& cell, FXColor color) {
  const FXQIconList& view = list();
  const bool isEnabled = view.isEnabled(*this), isHot = view.getHotItem() == this;
  if (cell.column == FXQIconList::checkColumn) {
    const bool canCheck = isEnabled && view.isCheckable(*this);
    drawCheckBox(dc, cell.iconRect, view.getCheckState(*this), canCheck, view.isSelected(*this) && view.hasInput());
    return;
  }
  const FXImageLook look = !isEnabled ? FXImageLook::disabled : isHot ? FXImageLook::hovered : FXImageLook::normal;
  for (const auto& icons : cell.icons) {
    // All icons of the cell go to the same place, so later ones lie over the first.
    if (const FXIcon* icon = icons[view.getIconKind()]) dc.drawIcon(*icon, cell.iconRect.x, cell.iconRect.y, look);
  }
  if (cell.text->isEmpty()) return;
  dc.setForeground(color);
  FXQIconItemText::DrawOptions options;
  // These conditions have to match those in layoutCell(), or the text would be drawn with other
  // lines than its rectangle was measured for.
  options.showsAll = showsAllLines() || view.getViewStyle() == FXQIconList::CATEGORY;
  options.isCentered = usesLargeLayout() && view.getViewStyle() <= FXQIconList::THUMBNAILS;
  options.isUnderlined = isHot;
  cell.text->draw(dc, *view.getCurrentLook().fonts[0], cell.textRect, options);
}

void FXQIconItem::paint(FXDC& dc, const FXRectangle& area) {
  layoutCells();
  const FXQIconList& view = list();
  const bool isSelected = view.isSelected(*this), isFocused = view.isFocused(*this);
  const bool hasInput = view.hasInput(), isEnabled = view.isEnabled(*this);
  const auto color = [&](int index) { return view.getColor(index, getItem()); };
  // The selection goes before the disabled state, so a disabled item that is selected has the
  // selection's text colour.
  const FXColor text = isSelected  ? color(hasInput ? FXQIconList::focusedSelectionText : FXQIconList::selectionText)
                       : isEnabled ? color(FXQIconList::textColor)
                                   : color(FXQIconList::disabledColor);
  const int indent = getRowIndent();
  const FXRectangle whole = {indent, 0, getPlace().w - indent, getPlace().h};
  // While isOpen_ is set, neither the selection nor the tile frame is drawn behind the cells.
  if (isSelected && !isOpen_) {
    dc.setForeground(color(hasInput ? FXQIconList::focusedSelectionBack : FXQIconList::selectionBack));
    dc.fillRectangle(whole);
  }
  if (view.hasTileImage() && !isOpen_ && (isSelected || isFocused || view.getHotItem() == this)) {
    const FXImage& frame = *view.getTileImage();
    FXTheme::DrawBorder(dc, whole, frame, {0, 0, frame.getWidth(), frame.getHeight()},
                        FXTheme::BORDER_SIDES | FXTheme::BORDER_MIDDLE | FXTheme::BORDER_ALPHA);
  }
  const FXQHeader& header = *view.getHeader();
  for (const Cell& cell : cells_) {
    if (view.getViewStyle() != FXQIconList::DETAILS) {
      if (cell.column == FXQIconList::nameColumn) paintCell(dc, cell, text);
      continue;
    }
    const int left = group().getColumnOffset(cell.column), width = group().getColumnWidth(cell.column);
    // Skips columns without width and those beside the area to paint. For an area from 200 to 300,
    // a column from 100 to 200 is left out, as it only touches the edge.
    if (width <= 0 || left >= area.x + area.w || left + width <= area.x) continue;
    const int index = header.findColumn(cell.column);
    const bool isLink = index >= 0 && header.getColumnInfo(index).has(FXQColumnInfo::LINK);
    // On a selected or disabled item a link gives up its own colour for that of the state.
    paintCell(dc, cell, isLink && !isSelected && isEnabled ? FXColor(FXStockColor::follow(FXCOLOR_LINK)) : text);
  }
  // Comes last, so that no cell is painted over it.
  if (isFocused) {
    dc.setForeground(text);
    dc.drawFocusRectangle(whole.x, whole.y, whole.w, whole.h);
  }
}
