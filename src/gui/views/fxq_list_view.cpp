/*
 * Shows rows in columns by putting a header above a list inside one scroll area. Rows go in
 * through appendItem, which measures their cells into natural_; fitColumns turns these widths into
 * the header's, and drawing, measuring and tips share layoutCell. After changes to rows or
 * columns, updateItems measures anew and asks for a layout, which fits the columns and places both
 * windows. A refill remembers selected and current rows by their ids, since row numbers may
 * change. Header and list report to the view, which sorts, scrolls, opens menus or passes the
 * message to its target.
 */
#include "gui/views/fxq_list_view.h"

#include <algorithm>

#include "gui/views/check_box.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"

namespace {

// Cells keep "side" free at both ends, and rowGap is added to the height of a row.
// narrowestStretched caps the least width in fitColumns: a column that needs 40 keeps 40, one that
// needs 300 may shrink to 100 unless its minWidth is larger.
constexpr int side = 6, iconGap = 4, rowGap = 8, narrowestStretched = 100;

}  // namespace

// Right clicks on the view itself and on its list both end in onListMenu, so the menu also opens
// beside the rows.
constexpr FXMapEntry listViewMap[] = {
    fxMap<&FXQListView::onHeaderClick>(SEL_COMMAND, FXQListView::ID_HEADER),
    fxMap<&FXQListView::onHeaderChanged>(SEL_CHANGED, FXQListView::ID_HEADER),
    fxMap<&FXQListView::onHeaderUpdate>(SEL_UPDATE, FXQListView::ID_HEADER),
    fxMap<&FXQListView::onQueryCellTip>(SEL_COMMAND, FXQListView::ID_CELL_TIP),
    fxMap<&FXQListView::onListMessage>(SEL_SELECTED, FXQListView::ID_LIST),
    fxMap<&FXQListView::onListMessage>(SEL_DESELECTED, FXQListView::ID_LIST),
    fxMap<&FXQListView::onListMessage>(SEL_CHANGED, FXQListView::ID_LIST),
    fxMap<&FXQListView::onCmdPost>(SEL_COMMAND, ID_POST),
    fxMap<&FXQListView::onListMenu>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQListView::onListMenu>(SEL_RIGHTBUTTONRELEASE, FXQListView::ID_LIST),
    fxMap<&FXQListView::onKeyPress>(SEL_KEYPRESS, 0),
};
constexpr FXMapEntry listMap[] = {
    fxMap<&FXQList::onMotion>(SEL_MOTION, 0),
    fxMap<&FXQList::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
};
FXIMPLEMENT(FXQListViewItem, FXListItem, {})
FXIMPLEMENT(FXQList, FXList, listMap)
FXIMPLEMENT(FXQListTooltip, FXTooltip, {})
FXIMPLEMENT(FXQListView, FXScrollArea, listViewMap)

// A row

int FXQListViewItem::compare(const FXQListViewItem& other, std::uint32_t column) const {
  // Sorting uses just the sign. Numbers count as text here, so "10" comes before "9".
  return FXWString::caseCompare(getCellText(column), other.getCellText(column));
}

// The width is what the cell would need and doesn't depend on the place, so measure can pass an
// empty one. An icon of 16 beside a text of 50 needs 12 + 16 + 4 + 50 = 82; above the text or
// centered, it needs 12 + 50 = 62.
FXQListViewItem::Cell FXQListViewItem::layoutCell(const FXQColumnInfo& column, const FXFont& font,
                                                  const FXRectangle& place) const {
  Cell cell{getCellText(column.id), {}, {}, getCellIcon(column.id)};
  const int whole = font.getTextWidth(cell.text), lineHeight = font.getFontHeight();
  const int iconWidth = cell.icon ? cell.icon->getWidth() : 0, iconHeight = cell.icon ? cell.icon->getIconHeight() : 0;
  const bool isStacked = column.has(FXQColumnInfo::ICON_ABOVE);
  const bool isBeside = cell.icon && !isStacked && !column.has(FXQColumnInfo::ICON_CENTERED);
  const int iconRoom = isBeside ? iconWidth + iconGap : 0;
  cell.width = 2 * side + (isBeside ? iconRoom + whole : std::max(whole, iconWidth));

  // In a place 70 wide, 58 are left between the sides, and an icon of 16 beside the text leaves
  // 38. Columns narrower than the icon come to 0, not below.
  const int left = place.x + side, room = place.w - 2 * side, textRoom = std::max(room - iconRoom, 0);
  // Also set where NEVER_CUT keeps the text whole, so whoever asks for isCut has to look at that
  // flag too.
  cell.isCut = whole > textRoom;
  if (cell.isCut && !column.has(FXQColumnInfo::NEVER_CUT)) cell.text = CutStringToWidth(cell.text, font, textRoom);
  // Measured after cutting. Text that is kept whole may be wider than its room; 0 then lets it
  // start at the left instead of before the cell.
  const int spare = std::max(textRoom - font.getTextWidth(cell.text), 0);
  const bool isIconRight = column.has(FXQColumnInfo::ICON_RIGHT);
  cell.textAt.x = left + (isIconRight ? 0 : iconRoom) +
                  (column.has(FXQColumnInfo::RIGHT)      ? spare
                   : column.has(FXQColumnInfo::CENTERED) ? spare / 2
                                                         : 0);
  // ICON_RIGHT goes before ICON_CENTERED. The right icon takes the room that textRoom has left
  // free behind the text.
  cell.iconAt.x = isIconRight                                ? left + room - iconWidth
                  : column.has(FXQColumnInfo::ICON_CENTERED) ? left + (room - iconWidth) / 2
                                                             : left;
  // Icon and text are centered as one block if stacked: in a row of 40, an icon of 16 and a line
  // of 14 start at 5, with the text at 21. Without an icon its height is 0 and the line is
  // centered alone.
  const int height = lineHeight + (isStacked ? iconHeight : 0), top = place.y + (place.h - height) / 2;
  cell.iconAt.y = isStacked ? top : place.y + (place.h - iconHeight) / 2;
  cell.textAt.y = isStacked ? top + iconHeight : top;
  return cell;
}

void FXQListViewItem::drawCell(const FXList* list, FXDC& dc, const FXQColumnInfo& column,
                               const FXRectangle& place) const {
  const Cell cell = layoutCell(column, *list->getFont(), place);
  const FXRegion clip = dc.getClipRegion();
  // Narrows the region that is already set instead of replacing it, so the cell stays within the
  // part being painted.
  dc.setClipRegion(FXRegion(clip).intersect(place));  // the user may make a column narrower than its icon
  if (cell.icon) {
    dc.drawIcon(*cell.icon, cell.iconAt.x, cell.iconAt.y, isEnabled() ? FXImageLook::normal : FXImageLook::disabled);
  }
  // textAt is the top of the line, but the text is drawn from its baseline.
  dc.drawText(cell.textAt.x, cell.textAt.y + list->getFont()->getFontAscent(), cell.text);
  dc.setClipRegion(clip);
}

void FXQListViewItem::draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const {
  const bool hasChecks = view_->hasChecks();
  // Where a check box says what is chosen, the whole row needn't shout it.
  const bool isMarked = isSelected() && !hasChecks;
  // The selection goes before the row's own color, and that before the color of the list.
  dc.setForeground(isMarked ? list->getSelBackColor() : backColor.value_or(list->getBackColor()));
  dc.fillRectangle(x, y, w, h);
  if (hasChecks) {
    const int size = checkBoxSize();
    drawCheckBox(dc, {x + side, y + (h - size) / 2, size, size},
                 isSelected() ? FXQBrowser::checked : FXQBrowser::unchecked, isEnabled());
  }
  dc.setFont(list->getFont());
  dc.setForeground(!isEnabled() ? FXStockColor::follow(FXCOLOR_DISABLED_TEXT)
                   : isMarked   ? list->getSelTextColor()
                                : textColor.value_or(list->getTextColor()));
  const FXQHeader& header = *view_->getHeader();
  for (int i = 0; i < header.getNumItems(); ++i) {
    if (!header.isColumnVisible(i)) continue;
    // The check box stands in the first column, whose cell gives up the room: with 20 for the box,
    // a column of 100 leaves a cell of 80. measure adds the same room.
    const int room = i == 0 ? view_->checkRoom() : 0;
    drawCell(list, dc, header.getColumnInfo(i),
             {x + header.getItemOffset(i) + room, y, header.getItemSize(i) - room, h});
  }
  if (hasFocus()) drawFocus(list, dc, x, y, w, h, isMarked);
}

int FXQListViewItem::getWidth(const FXList*) const { return 1; }  // the columns say it

// Hidden columns count too, so hiding one doesn't change the height. An icon of 32 above a line of
// 14 gives 46, and 54 with the gap.
int FXQListViewItem::getHeight(const FXList* list) const {
  const int line = list->getFont()->getFontHeight();
  int height = std::max(line, checkBoxSize());
  for (int i = 0; i < view_->getHeader()->getNumItems(); ++i) {
    const FXQColumnInfo& column = view_->getHeader()->getColumnInfo(i);
    const FXIcon* cellIcon = getCellIcon(column.id);
    const int above = column.has(FXQColumnInfo::ICON_ABOVE) ? line : 0;
    if (cellIcon) height = std::max(height, cellIcon->getIconHeight() + above);
  }
  return height + rowGap;
}

// Empty and hidden cells are left out before the comma is added, so no commas follow each other.
FXWString FXQListViewItem::getAccessibleText() const {
  FXWString all;
  for (int i = 0; i < view_->getHeader()->getNumItems(); ++i) {
    const FXWString text = getCellText(view_->getHeader()->getColumnInfo(i).id);
    if (text.empty() || !view_->getHeader()->isColumnVisible(i)) continue;
    if (!all.empty()) all += u", ";
    all += text;
  }
  return all;
}

// The window of the rows, and the tip over them

long FXQList::onMotion(FXObject* sender, FXSelector selector, void* data) {
  setFlag(FLAG_TIP);
  // With a target, FXList doesn't get the motion, and the answer is the target's.
  return getTarget() ? getTarget()->handle(this, fxSelector(SEL_COMMAND, 64), data)
                     : FXList::onMotion(sender, selector, data);
}

long FXQList::onQueryTip(FXObject* sender, FXSelector, void* data) {
  // The sender is passed on because onQueryCellTip answers the view's own tooltip differently from
  // others.
  return getTarget() ? getTarget()->handle(sender, fxSelector(SEL_COMMAND, FXQListView::ID_CELL_TIP), data) : 0;
}

FXQListTooltip::FXQListTooltip(FXQList* list) : FXTooltip(list->getApp(), TOOLTIP_PERMANENT), list_(list) {
  // In the colors of the list, the tip looks like the cell text it covers.
  setBackColor(list->getBackColor());
  setTextColor(list->getTextColor());
}

// The tip belongs to the rows alone; over other windows there is nothing to tip.
FXWindow* FXQListTooltip::tippedWindow() const {
  FXWindow* window = FXTooltip::tippedWindow();
  return window == list_ ? window : nullptr;
}

// The view

FXQListView::FXQListView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                         const FXRectangle& area)
    : FXScrollArea(parent, options, area.x, area.y, area.w, area.h) {
  setTarget(target);
  setSelector(selector);
  // Buttons are the default. If both options are set, LISTVIEW_HEADER_BUTTONS wins.
  const bool hasButtons = !(options & LISTVIEW_HEADER_NOBUTTONS) || options & LISTVIEW_HEADER_BUTTONS;
  list_ = new FXQList(this, this, ID_LIST, options & LIST_MULTIPLESELECT);
  header_ = new FXQHeader(this, this, ID_HEADER, hasButtons ? HEADER_RESIZE | HEADER_BUTTON : HEADER_RESIZE, {},
                          {side, side, 4, 4});
  if (options & LISTVIEW_NOHEADER) header_->hide();
  tooltip_ = std::make_unique<FXQListTooltip>(list_);
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

FXQListView::~FXQListView() = default;

void FXQListView::create() {
  if (created()) return;
  FXScrollArea::create();
  tooltip_->create();
  // Set up once, even if the window is destroyed and created again.
  if (!std::exchange(hasColumns_, true)) setupColumns();
  updateItems();
  if (fillsItself()) refresh(0);
}

void FXQListView::destroy() {
  if (tooltip_) tooltip_->destroy();
  FXScrollArea::destroy();
}

void FXQListView::refresh(std::uint32_t updates) {
  FXScrollArea::refresh(updates);
  if (fillsItself()) refill();
}

void FXQListView::refill() {
  RefreshRecord record;
  // The target is asked before anything is cleared. If it handles the message and leaves "fills"
  // unset, the rows stay as they are.
  if (tellTarget(SEL_COMMAND, &record) && !record.fills) return;
  const int before = list_->getCurrentItem();
  // Ids have to be made while the old rows are still there.
  const auto current = before < 0 ? nullptr : makeItemId(before);
  std::vector<std::unique_ptr<FXQListViewItemId>> selected;
  for (int row = 0; row < list_->getNumItems(); ++row) {
    if (list_->isItemSelected(row)) selected.push_back(makeItemId(row));
  }
  list_->clearItems();
  fillItems();
  updateItems();
  for (const auto& id : selected) {
    const int row = findItem(*id);
    // A row that is gone gives -1 and drops out of the selection, as does one that is now
    // disabled.
    if (row >= 0 && getItem(row)->isEnabled()) list_->selectItem(row);
  }
  const int row = current ? findItem(*current) : -1;
  if (row < 0) return;
  list_->setCurrentItem(row);
  showRow(row);
}

void FXQListView::setChecks(bool checks) {
  if (checks == hasChecks()) return;
  constexpr std::uint32_t multiple = LIST_MULTIPLESELECT;
  // With check boxes the selection is what is checked, so it doesn't carry over from one mode to
  // the other.
  list_->killSelection();
  // Toggling is enough, since the early return leaves only the case where the option differs.
  setOptions(getOptions() ^ LISTVIEW_CHECKS);
  list_->setOptions(checks ? list_->getOptions() | multiple : list_->getOptions() & ~multiple);
  updateItems();
}

int FXQListView::checkRoom() const { return hasChecks() ? checkBoxSize() + side : 0; }

void FXQListView::setColumns(const std::vector<FXQColumnInfo>& columns) {
  header_->clearItems();
  for (const FXQColumnInfo& column : columns) appendColumn(column);
  // The old sort column may be gone. Without one, appendItem leaves new rows at the end.
  sortColumn_.reset();
  updateItems();
}

void FXQListView::addColumn(std::uint32_t id) {
  FXQColumnInfo info;
  info.id = id;
  // A column that getColumnInfo refuses isn't added.
  if (getColumnInfo(info)) appendColumn(info);
}

std::unique_ptr<FXQListViewItem> FXQListView::createItem(const FXWString& text, FXIcon* icon, void* data) const {
  return std::make_unique<FXQListViewItem>(text, icon, data);
}

void FXQListView::appendItem(std::unique_ptr<FXQListViewItem> item) {
  // Set first, because the height and the drawing of a row ask the view for its header. Measuring
  // also comes before the move, which leaves item empty.
  item->view_ = this;
  measure(*item);
  list_->appendItem(std::move(item));
  if (sortColumn_) sortItems();
}

std::unique_ptr<FXQListViewItemId> FXQListView::makeItemId(int row) const {
  // Here a row is known by its number alone, so after a refill the selection stays at the same
  // places, not with the same contents.
  return std::make_unique<FXQListViewItemId>(row);
}

int FXQListView::findItem(const FXQListViewItemId& id) const {
  // Makes an id for each row until one matches, so the time grows with the number of rows.
  for (int row = 0; row < list_->getNumItems(); ++row) {
    if (makeItemId(row)->equals(id)) return row;
  }
  return -1;
}

// A row outside the list, such as -1, clears the selection. A disabled row, or any row under
// LISTVIEW_NOSELECT, does so too but is still shown and made current.
void FXQListView::selectItem(int row, bool notify) {
  const bool isThere = row >= 0 && row < list_->getNumItems();
  if (isThere) {
    showRow(row);
    list_->setCurrentItem(row);
  }
  if (!isThere || getOptions() & LISTVIEW_NOSELECT || !getItem(row)->isEnabled()) {
    list_->killSelection(notify);
  } else {
    list_->selectItem(row, notify);
  }
}

void FXQListView::measure(const FXQListViewItem& item) {
  // Columns without an entry in natural_ wait for autoSizeColumns. Widths only grow here;
  // shrinking takes a new start there.
  for (int i = 0; i < header_->getNumItems() && i < static_cast<int>(natural_.size()); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    if (column.width != FXQColumnInfo::unknown) continue;
    const int needed = item.layoutCell(column, *list_->getFont(), {}).width + (i == 0 ? checkRoom() : 0);
    natural_[i] = std::max(natural_[i], needed);
  }
}

void FXQListView::autoSizeColumns() {
  natural_.clear();
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    // The start is the fixed width, or the larger of minWidth and what the header needs; rows then
    // widen the columns without a fixed width. With 40, 60 and a cell of 82 the result is 82.
    natural_.push_back(column.width != FXQColumnInfo::unknown
                           ? column.width
                           : std::max(column.minWidth, header_->getNaturalColumnWidth(i)));
  }
  for (int row = 0; row < list_->getNumItems(); ++row) measure(*getItem(row));
}

void FXQListView::updateItems() {
  // Comes first, because the layout that follows takes its widths from natural_.
  autoSizeColumns();
  list_->recalc();
  recalc();
  list_->update();
}

// What the user has sized stays; the others take what they need, and those that stretch the rest, be it too little.
void FXQListView::fitColumns() {
  // Columns may have been added or removed since the last measuring.
  if (static_cast<int>(natural_.size()) != header_->getNumItems()) autoSizeColumns();
  bool isFree = false;
  std::vector<int> wanted, least;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    // A width of 0 doesn't count as chosen by the user.
    const bool isSized = header_->isSizedByUser() && header_->getItemSize(i) > 0;
    wanted.push_back(isSized ? header_->getItemSize(i) : natural_[i]);
    least.push_back(std::max(header_->getColumnInfo(i).minWidth, std::min(natural_[i], narrowestStretched)));
    isFree = isFree || !isSized;
  }
  // If the user has sized every column, there is none left to adjust.
  if (!isFree) return;
  const std::vector<int> before = header_->getColumnWidths();
  header_->fitColumns(wanted, getViewportWidth(), least, std::max(getViewportWidth(), 1));
  // layout calls this twice, so the rows are repainted only if a width has really changed.
  if (header_->getColumnWidths() != before) list_->update();
}

int FXQListView::headerHeight() const { return header_->shown() ? header_->getDefaultHeight() : 0; }

int FXQListView::getContentWidth() { return header_->getDefaultWidth(); }

int FXQListView::getContentHeight() { return headerHeight() + list_->getDefaultHeight(); }

void FXQListView::place() {
  const int width = std::max(getContentWidth(), getViewportWidth());
  // The header follows the rows sideways but stays at the top. With a header of 20 and a vertical
  // position of -50, the list starts at -30 and slides beneath it, which is why the header is
  // raised.
  header_->position(getXPosition(), 0, width, headerHeight());
  list_->position(getXPosition(), headerHeight() + getYPosition(), width,
                  std::max(list_->getDefaultHeight(), getViewportHeight() - headerHeight()));
  header_->raise();
  verticalScrollBar()->raise();
  horizontalScrollBar()->raise();
}

void FXQListView::layout() {
  if (!header_) return;
  // The width of the contents is the header's, so the columns have to fit before the scroll area
  // decides on its bars.
  fitColumns();
  FXScrollArea::layout();
  fitColumns();  // the scroll bar may have come or gone
  verticalScrollBar()->setLine(list_->getRowHeight());
  place();
}

void FXQListView::moveContents(int x, int y) {
  FXScrollArea::moveContents(x, y);
  place();
}

void FXQListView::showRow(int row) {
  // Positions are 0 or negative once scrolled. With a header of 20, rows of 22 and a view of 100,
  // row 5 spans 130 to 152, so the position goes from 0 to -52. From -150 its top is -20, and -110
  // brings it to 20, right below the header.
  const int top = headerHeight() + row * list_->getRowHeight() + getYPosition(), bottom = top + list_->getRowHeight();
  if (top < headerHeight()) setPosition(getXPosition(), getYPosition() + headerHeight() - top);
  if (bottom > getViewportHeight()) setPosition(getXPosition(), getYPosition() + getViewportHeight() - bottom);
}

void FXQListView::sortByColumn(int column) {
  FXQColumnInfo& info = header_->getColumnInfo(column);
  const bool wasDescending = info.sortOrder < 0, turns = info.id == sortColumn_;
  // A column that wasn't sorted by keeps its last direction, ascending if it has none; the current
  // one turns. An ascending current column gives false != true, so -1.
  info.sortOrder = wasDescending != turns ? -1 : 1;
  sortColumn_ = info.id;
  sortItems();
}

void FXQListView::sortItems() {
  // Callers make sure that sortColumn_ is set. If the header no longer has that column, the order
  // stays.
  const int column = header_->findColumn(*sortColumn_);
  if (column < 0) return;
  const bool isDescending = header_->getColumnInfo(column).sortOrder < 0;
  list_->sortItems([&](const FXListItem& a, const FXListItem& b) {
    const int order =
        static_cast<const FXQListViewItem&>(a).compare(static_cast<const FXQListViewItem&>(b), *sortColumn_);
    // Equal rows give false both ways, as a sort needs; negating the ascending test would break
    // that.
    return isDescending ? order > 0 : order < 0;
  });
}

long FXQListView::onHeaderClick(FXObject*, FXSelector, void* data) {
  const int column = static_cast<int>(fxValue(data));
  if (header_->getColumnInfo(column).has(FXQColumnInfo::SORTABLE)) sortByColumn(column);
  return 1;
}

long FXQListView::onHeaderChanged(FXObject*, FXSelector, void*) {
  recalc();
  list_->update();
  return 1;
}

long FXQListView::onHeaderUpdate(FXObject*, FXSelector, void*) {
  using Arrow = FXHeaderItem::Arrow;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    // The arrows follow from sortColumn_ at each update, so sorting needn't touch them.
    header_->setArrowDir(i, column.id != sortColumn_ ? Arrow::none : column.sortOrder < 0 ? Arrow::up : Arrow::down);
  }
  return 1;
}

long FXQListView::onListMessage(FXObject*, FXSelector selector, void* data) {
  // Scrolls to the current row before the target hears of the change.
  if (fxSelectorType(selector) == SEL_CHANGED && list_->getCurrentItem() >= 0) showRow(list_->getCurrentItem());
  return tellTarget(fxSelectorType(selector), data);
}

long FXQListView::onListMenu(FXObject*, FXSelector, void*) {
  // The view's own menu goes before the header's. The null data matters: onCmdPost shows the menu
  // only without data.
  return popup_ ? handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr)
                : header_->handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr);
}

long FXQListView::onCmdPost(FXObject*, FXSelector, void* data) {
  if (popup_ && !data) popup_->show();
  return 1;
}

long FXQListView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (static_cast<const FXEvent*>(data)->code != KEY_Menu) return FXScrollArea::onKeyPress(sender, selector, data);
  // Without a menu of its own, the view hands the key itself to the header.
  return popup_ ? handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr) : header_->handle(this, selector, data);
}

long FXQListView::onQueryCellTip(FXObject* sender, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  list_->getCursorPosition(x, y, state);
  const int row = list_->getItemAt(x, y), column = header_->getItemAt(x);
  if (row < 0 || column < 0) return 0;
  const FXQListViewItem& item = *getItem(row);
  const FXQColumnInfo& info = header_->getColumnInfo(column);
  Common::WString text;
  // Other tooltips get the row's tip text; the view's own one shows the whole text of a cell that
  // is cut.
  if (sender != tooltip_.get()) {
    text = item.getTooltipText(info.id);
  } else {
    const int checks = column == 0 ? checkRoom() : 0, left = header_->getItemOffset(column) + checks;
    // The room from the cell's start to the right edge of the view. With a view of 200, a position
    // of -50 and a start at 180, it is 70, so a text that runs out of the view counts as cut even
    // in a wide column.
    const int inView = getViewportWidth() - getXPosition() - left;
    const int height = list_->getRowHeight();
    const auto cell = item.layoutCell(
        info, *list_->getFont(), {left, row * height, std::min(header_->getItemSize(column) - checks, inView), height});
    if (!cell.isCut || info.has(FXQColumnInfo::NEVER_CUT)) return 0;
    FXPoint at = cell.textAt;
    list_->clientToScreen(at.x, at.y);
    // The tip is placed where the text of the cell starts, so it lies over the cut text.
    tooltip_->coverText(at.x, at.y);
    text = item.getCellText(info.id);
  }
  // An answer of 0 means no tip; otherwise the sender gets the text by message.
  return text.empty() ? 0 : sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
}
