#include "platform/toolkit/fx_list.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"

namespace {

constexpr int side = 4;
constexpr int iconGap = 4;

constexpr FXMapEntry listMap[] = {
    fxMap<&FXList::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXList::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXList::onRightBtnPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXList::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXList::onFocusIn>(SEL_FOCUSIN, 0),
};

}  // namespace

FXIMPLEMENT(FXListItem, FXObject, {})
FXIMPLEMENT(FXList, FXFrame, listMap)

void FXListItem::draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const {
  dc.setForeground(isSelected() ? list->getSelBackColor() : list->getBackColor());
  dc.fillRectangle(x, y, w, h);
  if (icon) {
    dc.drawIcon(*icon, x + side, y + (h - icon->getIconHeight()) / 2,
                isEnabled() ? FXImageLook::normal : FXImageLook::disabled);
  }
  const int left = side + (icon ? icon->getWidth() + iconGap : 0);
  const FXFont& font = *list->getFont();
  dc.setFont(&font);
  dc.setForeground(!isEnabled()   ? FXStockColor::follow(FXCOLOR_DISABLED_TEXT)
                   : isSelected() ? list->getSelTextColor()
                                  : list->getTextColor());
  dc.drawText(x + left, y + (h - font.getFontHeight()) / 2 + font.getFontAscent(),
              CutStringToWidth(label, font, w - left - side));
  if (hasFocus()) drawFocus(list, dc, x, y, w, h, isSelected());
}

void FXListItem::drawFocus(const FXList* list, FXDC& dc, int x, int y, int w, int h, bool isMarked) const {
  if (!list->hasFocus()) return;
  dc.setForeground(isMarked ? list->getSelTextColor() : list->getTextColor());
  dc.drawFocusRectangle(x, y, w, h);
}

int FXListItem::getWidth(const FXList* list) const {
  return 2 * side + (icon ? icon->getWidth() + iconGap : 0) + list->getFont()->getTextWidth(label);
}

int FXListItem::getHeight(const FXList* list) const {
  return std::max(list->getFont()->getFontHeight() + 4, icon ? icon->getIconHeight() + 2 : 0);
}

FXList::FXList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
               const FXRectangle& place)
    : FXFrame(parent, options, place, 0), font_(getApp()->getStockFont(FXFONT_NORMAL)) {
  setTarget(target);
  setSelector(selector);
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

int FXList::appendItem(std::unique_ptr<FXListItem> item, bool notify) {
  const int height = std::max(items_.empty() ? 0 : getRowHeight(), item->getHeight(this));
  items_.push_back(std::move(item));
  const int index = getNumItems() - 1;
  recalc();
  rowHeight_ = height;  // else it is measured anew for every row of a long list
  if (current_ < 0) setCurrentItem(index);
  updateItem(index);
  if (notify) tellTarget(SEL_INSERTED, fxData(index));
  return index;
}

void FXList::removeItem(int index, bool notify) {
  if (index < 0 || index >= getNumItems()) return;
  if (notify) tellTarget(SEL_DELETED, fxData(index));
  items_.erase(items_.begin() + index);
  if (current_ > index || current_ == getNumItems()) --current_;
  if (current_ >= 0) items_[current_]->state |= FXListItem::FOCUS;
  recalc();
  update();
}

void FXList::clearItems(bool notify) {
  while (notify && !items_.empty()) removeItem(getNumItems() - 1, true);
  items_.clear();
  current_ = -1;
  recalc();
  update();
}

void FXList::sortItems(const std::function<bool(const FXListItem&, const FXListItem&)>& before) {
  const FXListItem* current = current_ < 0 ? nullptr : items_[current_].get();
  std::ranges::stable_sort(items_, [&](const auto& a, const auto& b) { return before(*a, *b); });
  for (int i = 0; i < getNumItems(); ++i) {
    if (items_[i].get() == current) current_ = i;
  }
  update();
}

void FXList::updateItem(int index) { update(0, index * getRowHeight(), getWidth(), getRowHeight()); }

void FXList::setCurrentItem(int index, bool notify) {
  if (index < -1 || index >= getNumItems() || index == current_) return;
  if (current_ >= 0) {
    items_[current_]->state &= ~std::uint32_t{FXListItem::FOCUS};
    updateItem(current_);
  }
  current_ = index;
  if (current_ >= 0) {
    items_[current_]->state |= FXListItem::FOCUS;
    updateItem(current_);
    accessibleFocus(current_);
  }
  if (notify) tellTarget(SEL_CHANGED, fxData(index));
}

bool FXList::selectItem(int index, bool notify) {
  if (index < 0 || index >= getNumItems() || isItemSelected(index)) return false;
  if (!multiple()) killSelection(notify);
  // The target may have changed the rows.
  if (index >= getNumItems()) return true;
  items_[index]->state |= FXListItem::SELECTED;
  updateItem(index);
  if (notify) tellTarget(SEL_SELECTED, fxData(index));
  return true;
}

bool FXList::deselectItem(int index, bool notify) {
  if (index < 0 || index >= getNumItems() || !isItemSelected(index)) return false;
  items_[index]->state &= ~std::uint32_t{FXListItem::SELECTED};
  updateItem(index);
  if (notify) tellTarget(SEL_DESELECTED, fxData(index));
  return true;
}

bool FXList::killSelection(bool notify) {
  bool changed = false;
  for (int i = 0; i < getNumItems(); ++i) changed = deselectItem(i, notify) || changed;
  return changed;
}

void FXList::enableItem(int index) {
  items_[index]->state &= ~std::uint32_t{FXListItem::DISABLED};
  updateItem(index);
}

void FXList::disableItem(int index) {
  items_[index]->state |= FXListItem::DISABLED;
  updateItem(index);
}

int FXList::getItemAt(int x, int y) const {
  if (x < 0 || y < 0 || x >= getWidth()) return -1;
  const int row = y / std::max(getRowHeight(), 1);
  return row < getNumItems() ? row : -1;
}

int FXList::getRowHeight() const {
  if (rowHeight_ == 0) {
    for (const auto& item : items_) rowHeight_ = std::max(rowHeight_, item->getHeight(this));
  }
  return rowHeight_ == 0 && font_ ? font_->getFontHeight() + 4 : rowHeight_;
}

void FXList::setFont(const FXFont* font) {
  font_ = font;
  recalc();
  update();
}

void FXList::setTextColor(const FXStockColor& color) {
  textColor_ = color;
  update();
}

int FXList::getDefaultWidth() {
  int width = 0;
  for (const auto& item : items_) width = std::max(width, item->getWidth(this));
  return width;
}

int FXList::getDefaultHeight(int) { return getNumItems() * getRowHeight(); }

void FXList::recalc() {
  rowHeight_ = 0;
  FXFrame::recalc();
}

void FXList::paint(FXDC& dc, const FXRectangle& area) {
  const int height = std::max(getRowHeight(), 1);
  const int last = std::min((area.y + area.h - 1) / height + 1, getNumItems());
  for (int row = std::max(area.y / height, 0); row < last; ++row) {
    items_[row]->draw(this, dc, 0, row * height, getWidth(), height);
  }
  const int end = getNumItems() * height;
  if (end < area.y + area.h) {
    FXWindow::paint(dc, {area.x, std::max(end, area.y), area.w, area.y + area.h - std::max(end, area.y)});
  }
}

FXAccessibleItem FXList::accessibleItem(int index) const {
  FXAccessibleItem out;
  if (index < 0) return out;
  const FXListItem& item = *items_[index];
  out.text = item.getAccessibleText();
  out.y = index * getRowHeight();
  out.width = getWidth();
  out.height = getRowHeight();
  out.enabled = item.isEnabled();
  out.selectable = true;
  out.selected = item.isSelected();
  out.focused = index == current_;
  out.checkable = multiple();
  out.checked = multiple() && item.isSelected();
  return out;
}

void FXList::accessiblePress(int index) {
  if (index >= 0) moveCursor(index);
  if (index >= 0) choose(index);
}

void FXList::choose(int index) {
  if (index < 0 || !items_[index]->isEnabled()) return;
  if (multiple() && isItemSelected(index)) {
    deselectItem(index, true);
  } else {
    selectItem(index, true);
  }
}

void FXList::moveCursor(int index) {
  setCurrentItem(index);
  tellTarget(SEL_CHANGED, fxData(index));
}

long FXList::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onLeftBtnPress(sender, selector, data) || !isEnabled()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  const int index = getItemAt(event.x, event.y);
  setFlag(FLAG_PRESSED);
  const FXWatch self(this);
  if (index >= 0) setCurrentItem(index);
  choose(index);
  if (self) tellTarget(SEL_CHANGED, fxData(index));
  return 1;
}

long FXList::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  setFlag(FLAG_PRESSED, false);
  FXFrame::onLeftBtnRelease(sender, selector, data);
  return 1;
}

long FXList::onRightBtnPress(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  if (const int index = getItemAt(event.x, event.y); index >= 0 && isEnabled()) setCurrentItem(index);
  return FXFrame::onRightBtnPress(sender, selector, data);
}

long FXList::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  if (!isEnabled() || items_.empty()) return 0;
  const int page =
      std::max((getParent() ? getParent()->getHeight() : getHeight()) / std::max(getRowHeight(), 1) - 2, 1);
  int index = current_;
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Up:
    case KEY_KP_Up:
      --index;
      break;
    case KEY_Down:
    case KEY_KP_Down:
      ++index;
      break;
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      index -= page;
      break;
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      index += page;
      break;
    case KEY_Home:
    case KEY_KP_Home:
      index = 0;
      break;
    case KEY_End:
    case KEY_KP_End:
      index = getNumItems() - 1;
      break;
    case KEY_space:
      choose(current_);
      return 1;
    default:
      return 0;
  }
  index = std::clamp(index, 0, getNumItems() - 1);
  const FXWatch self(this);
  // Where one row is chosen, it is the one with the cursor.
  setCurrentItem(index);
  if (!multiple()) choose(index);
  if (self) tellTarget(SEL_CHANGED, fxData(index));
  return 1;
}

long FXList::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  if (current_ >= 0) accessibleFocus(current_);
  return FXFrame::onFocusIn(sender, selector, data);
}
