#include "gui/views/fxq_list_view.h"

#include <QApplication>
#include <QStyle>
#include <QStyleOptionButton>
#include <algorithm>
#include <numeric>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_tooltip.h"

namespace {

constexpr int side = 6, iconGap = 4, rowGap = 8, narrowestStretched = 100;

int checkBoxSize() { return QApplication::style()->pixelMetric(QStyle::PM_IndicatorWidth); }

}  // namespace

constexpr FXMapEntry listViewMap[] = {
    fxMap<&FXQListView::onHeaderClick>(SEL_COMMAND, 63),
    fxMap<&FXQListView::onHeaderChanged>(SEL_CHANGED, 63),
    fxMap<&FXQListView::onListMessage>(SEL_SELECTED, 66),
    fxMap<&FXQListView::onListMessage>(SEL_DESELECTED, 66),
    fxMap<&FXQListView::onListMessage>(SEL_CHANGED, 66),
    fxMap<&FXQListView::onListMenu>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQListView::onListMenu>(SEL_RIGHTBUTTONRELEASE, 66),
    fxMap<&FXQListView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQListView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
};
constexpr FXMapEntry listMap[] = {fxMap<&FXQList::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP)};
FXIMPLEMENT(FXQListViewItem, FXListItem, {})
FXIMPLEMENT(FXQList, FXList, listMap)
FXIMPLEMENT(FXQListView, FXScrollArea, listViewMap)

int FXQListViewItem::compare(const FXQListViewItem& other, std::uint32_t column) const {
  return FXWString::caseCompare(getCellText(column), other.getCellText(column));
}

int FXQListViewItem::cellWidth(const FXFont& font, std::uint32_t column) const {
  const FXIcon* cellIcon = getCellIcon(column);
  return font.getTextWidth(getCellText(column)) + (cellIcon ? cellIcon->getWidth() + iconGap : 0) + 2 * side;
}

void FXQListViewItem::drawCell(const FXList* list, FXDC& dc, const FXQColumnInfo& column,
                               const FXRectangle& place) const {
  const FXFont& font = *list->getFont();
  int x = place.x + side, room = place.w - 2 * side;
  if (const FXIcon* cellIcon = getCellIcon(column.id)) {
    dc.drawIcon(*cellIcon, x, place.y + (place.h - cellIcon->getIconHeight()) / 2,
                isEnabled() ? FXImageLook::normal : FXImageLook::disabled);
    x += cellIcon->getWidth() + iconGap;
    room -= cellIcon->getWidth() + iconGap;
  }
  const FXWString text = CutStringToWidth(getCellText(column.id), font, room);
  const int spare = std::max(room - font.getTextWidth(text), 0);
  if (column.flags & FXQColumnInfo::RIGHT) x += spare;
  if (column.flags & FXQColumnInfo::CENTERED) x += spare / 2;
  dc.drawText(x, place.y + (place.h - font.getFontHeight()) / 2 + font.getFontAscent(), text);
}

void FXQListViewItem::draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const {
  const bool hasChecks = view_->hasChecks();
  // Where a check box says what is chosen, the whole row needn't shout it.
  const bool isMarked = isSelected() && !hasChecks;
  dc.setForeground(isMarked ? list->getSelBackColor() : list->getBackColor());
  dc.fillRectangle(x, y, w, h);
  if (hasChecks) {
    QStyleOptionButton box;
    const int size = checkBoxSize();
    box.rect = QRect(x + side, y + (h - size) / 2, size, size);
    box.palette = QApplication::palette();
    box.state = isSelected() ? QStyle::State_On : QStyle::State_Off;
    if (isEnabled()) box.state |= QStyle::State_Enabled;
    QApplication::style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &dc.painter());
  }
  dc.setFont(list->getFont());
  dc.setForeground(!isEnabled() ? FXStockColor::follow(FXCOLOR_DISABLED_TEXT)
                   : isMarked   ? list->getSelTextColor()
                                : list->getTextColor());
  const FXQHeader& header = *view_->getHeader();
  for (int i = 0; i < header.getNumItems(); ++i) {
    if (!header.isColumnVisible(i)) continue;
    const int room = i == 0 ? view_->checkRoom() : 0;
    drawCell(list, dc, header.getColumnInfo(i),
             {x + header.getItemOffset(i) + room, y, header.getItemSize(i) - room, h});
  }
  if (hasFocus()) drawFocus(list, dc, x, y, w, h);
}

int FXQListViewItem::getWidth(const FXList*) const { return 1; }  // the columns say it

int FXQListViewItem::getHeight(const FXList* list) const {
  int height = std::max(list->getFont()->getFontHeight(), checkBoxSize());
  for (int i = 0; i < view_->getHeader()->getNumItems(); ++i) {
    if (const FXIcon* cellIcon = getCellIcon(view_->getHeader()->getColumnInfo(i).id))
      height = std::max(height, cellIcon->getIconHeight());
  }
  return height + rowGap;
}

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

long FXQList::onQueryTip(FXObject* sender, FXSelector selector, void* data) {
  return getTarget() ? getTarget()->handle(sender, selector, data) : 0;
}

FXQListView::FXQListView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                         const FXRectangle& area)
    : FXScrollArea(parent, options, area.x, area.y, area.w, area.h) {
  setTarget(target);
  setSelector(selector);
  list_ = new FXQList(this, this, ID_LIST, options & LIST_MULTIPLESELECT);
  header_ = new FXQHeader(this, this, ID_HEADER, HEADER_BUTTON | HEADER_RESIZE, {}, {side, side, 4, 4});
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

void FXQListView::setChecks(bool checks) {
  if (checks == hasChecks()) return;
  constexpr std::uint32_t multiple = LIST_MULTIPLESELECT;
  list_->killSelection();
  setOptions(getOptions() ^ LISTVIEW_CHECKS);
  list_->setOptions(checks ? list_->getOptions() | multiple : list_->getOptions() & ~multiple);
  updateItems();
}

int FXQListView::checkRoom() const { return hasChecks() ? checkBoxSize() + side : 0; }

void FXQListView::setColumns(const std::vector<FXQColumnInfo>& columns) {
  header_->clearItems();
  for (const FXQColumnInfo& column : columns) header_->appendColumn(column);
  sortColumn_ = -1;
  updateItems();
}

void FXQListView::appendItem(std::unique_ptr<FXQListViewItem> item) {
  item->view_ = this;
  measure(*item);
  list_->appendItem(std::move(item));
  if (sortColumn_ >= 0) sortItems();
}

void FXQListView::measure(const FXQListViewItem& item) {
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const int needed = item.cellWidth(*list_->getFont(), header_->getColumnInfo(i).id) + (i == 0 ? checkRoom() : 0);
    natural_[i] = std::max(natural_[i], needed);
  }
}

void FXQListView::updateItems() {
  natural_.clear();
  for (int i = 0; i < header_->getNumItems(); ++i) {
    natural_.push_back(std::max(header_->getColumnInfo(i).minWidth, header_->getNaturalColumnWidth(i)));
  }
  for (int row = 0; row < list_->getNumItems(); ++row) measure(*getItem(row));
  list_->recalc();
  recalc();
  list_->update();
}

// What the user has sized stays; the others take what they need, and those that stretch the rest, be it too little.
void FXQListView::fitColumns() {
  int spare = getViewportWidth(), stretched = 0;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    if (!header_->isColumnVisible(i)) continue;
    spare -= natural_[i];
    stretched += header_->getColumnInfo(i).has(FXQColumnInfo::STRETCHED);
  }
  for (int i = 0; i < header_->getNumItems(); ++i) {
    if (header_->isSizedByUser() && header_->getItemSize(i) > 0) continue;
    const bool stretches = stretched && header_->getColumnInfo(i).has(FXQColumnInfo::STRETCHED);
    const int width = natural_[i] + (stretches ? spare / stretched : 0);
    header_->setItemSize(i, std::max(width, std::min(natural_[i], narrowestStretched)));
  }
}

int FXQListView::headerHeight() const { return header_->getDefaultHeight(); }

int FXQListView::getContentWidth() { return header_->getDefaultWidth(); }

int FXQListView::getContentHeight() { return headerHeight() + list_->getDefaultHeight(); }

void FXQListView::place() {
  const int width = std::max(getContentWidth(), getViewportWidth());
  header_->position(getXPosition(), 0, width, headerHeight());
  list_->position(getXPosition(), headerHeight() + getYPosition(), width,
                  std::max(list_->getDefaultHeight(), getViewportHeight() - headerHeight()));
  header_->raise();
  verticalScrollBar()->raise();
  horizontalScrollBar()->raise();
}

void FXQListView::layout() {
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

void FXQListView::sortByColumn(int column) {
  descending_ = column == sortColumn_ && !descending_;
  if (sortColumn_ >= 0) header_->setArrowDir(sortColumn_, FXHeaderItem::Arrow::none);
  sortColumn_ = column;
  header_->setArrowDir(column, descending_ ? FXHeaderItem::Arrow::up : FXHeaderItem::Arrow::down);
  sortItems();
}

void FXQListView::sortItems() {
  const std::uint32_t id = header_->getColumnInfo(sortColumn_).id;
  list_->sortItems([&](const FXListItem& a, const FXListItem& b) {
    const int order = static_cast<const FXQListViewItem&>(a).compare(static_cast<const FXQListViewItem&>(b), id);
    return descending_ ? order > 0 : order < 0;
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

long FXQListView::onListMessage(FXObject*, FXSelector selector, void* data) {
  if (const int row = list_->getCurrentItem(); fxSelectorType(selector) == SEL_CHANGED && row >= 0) {
    const int top = headerHeight() + row * list_->getRowHeight() + getYPosition(), bottom = top + list_->getRowHeight();
    if (top < headerHeight()) setPosition(getXPosition(), getYPosition() + headerHeight() - top);
    if (bottom > getViewportHeight()) setPosition(getXPosition(), getYPosition() + getViewportHeight() - bottom);
  }
  return tellTarget(fxSelectorType(selector), data);
}

long FXQListView::onListMenu(FXObject*, FXSelector, void*) {
  return header_->handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr);
}

long FXQListView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (static_cast<const FXEvent*>(data)->code != KEY_Menu) return FXScrollArea::onKeyPress(sender, selector, data);
  return header_->handle(this, selector, data);
}

// A text that was cut shows itself whole, below its row. Over the row it would take the pointer from the list, and go.
long FXQListView::onQueryTip(FXObject* sender, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  list_->getCursorPosition(x, y, state);
  const int row = list_->getItemAt(x, y), column = header_->getItemAt(x);
  if (row < 0 || column < 0) return 0;
  const FXQListViewItem& item = *getItem(row);
  const std::uint32_t id = header_->getColumnInfo(column).id;
  const int checks = column == 0 ? checkRoom() : 0;
  const int inView = getViewportWidth() - getXPosition() - header_->getItemOffset(column);
  if (item.cellWidth(*list_->getFont(), id) <= std::min(header_->getItemSize(column), inView) - checks) return 0;
  if (auto* tip = dynamic_cast<FXTooltip*>(sender)) {
    const FXIcon* icon = item.getCellIcon(id);
    int left = header_->getItemOffset(column) + checks + side + (icon ? icon->getWidth() + iconGap : 0);
    int top = (row + 1) * list_->getRowHeight() + rowGap;
    list_->clientToScreen(left, top);
    tip->coverText(left, top);
  }
  Common::WString text = item.getCellText(id);
  return sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
}
