#include "gui/views/fxq_list_view.h"

#include <QApplication>
#include <QStyle>
#include <QStyleOptionButton>
#include <algorithm>
#include <numeric>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"

namespace {

constexpr int side = 6, iconGap = 4, rowGap = 8;

int checkBoxSize() { return QApplication::style()->pixelMetric(QStyle::PM_IndicatorWidth); }

}  // namespace

constexpr FXMapEntry listViewMap[] = {
    fxMap<&FXQListView::onHeaderClick>(SEL_COMMAND, 63),
    fxMap<&FXQListView::onHeaderSized>(SEL_CHANGED, 63),
    fxMap<&FXQListView::onListMessage>(SEL_SELECTED, 66),
    fxMap<&FXQListView::onListMessage>(SEL_DESELECTED, 66),
    fxMap<&FXQListView::onListMessage>(SEL_CHANGED, 66),
    fxMap<&FXQListView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
};
FXIMPLEMENT(FXQListViewItem, FXListItem, {})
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
  const bool hasChecks = view_->getOptions() & LISTVIEW_CHECKS;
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
  for (std::size_t i = 0; i < view_->getColumns().size(); ++i) {
    const int room = i == 0 ? view_->checkRoom() : 0;
    drawCell(list, dc, view_->getColumns()[i],
             {x + view_->getColumnOffset(i) + room, y, view_->getColumnWidth(i) - room, h});
  }
  if (hasFocus()) drawFocus(list, dc, x, y, w, h);
}

int FXQListViewItem::getWidth(const FXList*) const { return 1; }  // the columns say it

int FXQListViewItem::getHeight(const FXList* list) const {
  int height = std::max(list->getFont()->getFontHeight(), checkBoxSize());
  for (const FXQColumnInfo& column : view_->getColumns()) {
    if (const FXIcon* cellIcon = getCellIcon(column.id)) height = std::max(height, cellIcon->getIconHeight());
  }
  return height + rowGap;
}

FXWString FXQListViewItem::getAccessibleText() const {
  FXWString all;
  for (const FXQColumnInfo& column : view_->getColumns()) {
    const FXWString text = getCellText(column.id);
    if (text.empty()) continue;
    if (!all.empty()) all += u", ";
    all += text;
  }
  return all;
}

FXQListView::FXQListView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                         const FXRectangle& area)
    : FXScrollArea(parent, options, area.x, area.y, area.w, area.h) {
  setTarget(target);
  setSelector(selector);
  list_ = new FXList(this, this, ID_LIST, options & LIST_MULTIPLESELECT);
  header_ = new FXHeader(this, this, ID_HEADER);
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

int FXQListView::checkRoom() const { return getOptions() & LISTVIEW_CHECKS ? checkBoxSize() + side : 0; }

void FXQListView::setColumns(std::vector<FXQColumnInfo> columns) {
  columns_ = std::move(columns);
  natural_.clear();
  header_->clearItems();
  for (const FXQColumnInfo& column : columns_) header_->appendItem(column.label);
  sortColumn_ = SIZE_MAX;
  updateItems();
}

int FXQListView::appendItem(std::unique_ptr<FXQListViewItem> item) {
  item->view_ = this;
  return list_->appendItem(std::move(item));
}

void FXQListView::updateItems() {
  const FXFont& font = *list_->getFont();
  natural_.assign(columns_.size(), 0);
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    int& width = natural_[i];
    constexpr int arrowRoom = 16;
    width = std::max(columns_[i].minWidth, font.getTextWidth(columns_[i].label) + 2 * side + arrowRoom);
    for (int row = 0; row < list_->getNumItems(); ++row) {
      width = std::max(width, getItem(row)->cellWidth(font, columns_[i].id) + (i == 0 ? checkRoom() : 0));
    }
  }
  list_->recalc();
  recalc();
  list_->update();
}

void FXQListView::fitColumns() {
  if (header_->isSizedByUser() || natural_.size() != columns_.size()) return;
  const int spare = getViewportWidth() - std::accumulate(natural_.begin(), natural_.end(), 0);
  const auto stretched = std::ranges::count_if(columns_, [](const auto& c) { return c.flags & FXQColumnInfo::STRETCHED; });
  for (std::size_t i = 0; i < columns_.size(); ++i) {
    const bool grows = spare > 0 && columns_[i].flags & FXQColumnInfo::STRETCHED;
    header_->setItemSize(static_cast<int>(i), natural_[i] + (grows ? spare / static_cast<int>(stretched) : 0));
  }
}

int FXQListView::headerHeight() const { return header_->getDefaultHeight(); }

int FXQListView::getContentWidth() {
  int width = 0;
  for (int i = 0; i < header_->getNumItems(); ++i) width += header_->getItemSize(i);
  return width;
}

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

void FXQListView::paint(FXDC& dc, const FXRectangle& area) {
  FXScrollArea::paint(dc, area);
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(0, 0, getWidth() - 1, getHeight() - 1);
}

void FXQListView::sortByColumn(std::size_t column) {
  descending_ = column == sortColumn_ && !descending_;
  if (sortColumn_ < columns_.size()) header_->setArrowDir(static_cast<int>(sortColumn_), FXHeaderItem::Arrow::none);
  sortColumn_ = column;
  header_->setArrowDir(static_cast<int>(column), descending_ ? FXHeaderItem::Arrow::up : FXHeaderItem::Arrow::down);
  const std::uint32_t id = columns_[column].id;
  list_->sortItems([&](const FXListItem& a, const FXListItem& b) {
    const int order = static_cast<const FXQListViewItem&>(a).compare(static_cast<const FXQListViewItem&>(b), id);
    return descending_ ? order > 0 : order < 0;
  });
}

long FXQListView::onHeaderClick(FXObject*, FXSelector, void* data) {
  const auto column = static_cast<std::size_t>(fxValue(data));
  if (column < columns_.size() && columns_[column].flags & FXQColumnInfo::SORTABLE) sortByColumn(column);
  return 1;
}

long FXQListView::onHeaderSized(FXObject*, FXSelector, void*) {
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

// A text that was cut shows itself whole.
long FXQListView::onQueryTip(FXObject* sender, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  list_->getCursorPosition(x, y, state);
  const int row = list_->getItemAt(x, y), column = header_->getItemAt(x);
  if (row < 0 || column < 0) return 0;
  const std::uint32_t id = columns_[static_cast<std::size_t>(column)].id;
  const int room = header_->getItemSize(column) - (column == 0 ? checkRoom() : 0);
  if (getItem(row)->cellWidth(*list_->getFont(), id) <= room) return 0;
  Common::WString text = getItem(row)->getCellText(id);
  return sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
}
