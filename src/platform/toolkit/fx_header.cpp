/*
 * Sets captions side by side and turns mouse messages into clicks on them or changes of their
 * widths. Where a caption begins is the sum of the shown sizes before it, added up when asked for,
 * so there are no stored places to keep up to date. A press sets either sized_ or pressed_; motion
 * moves the edge while sized_ is set, and release() ends both. The two are indexes into items_,
 * which is why removing items calls release() first.
 */
#include "platform/toolkit/fx_header.h"

#include <QApplication>
#include <QStyleOption>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"

namespace {

constexpr int edgeWidth = 4;  // to both sides of an edge
constexpr int iconGap = 4;
constexpr int arrowSize = 8;
constexpr int smallest = 16;

constexpr FXMapEntry headerMap[] = {
    fxMap<&FXHeader::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXHeader::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXHeader::onMotion>(SEL_MOTION, 0),
    fxMap<&FXHeader::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXHeader::onUngrabbed>(SEL_UNGRABBED, 0),
};

}  // namespace

FXIMPLEMENT(FXHeaderItem, FXObject, {})
FXIMPLEMENT(FXHeader, FXFrame, headerMap)

FXHeader::FXHeader(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                   const FXRectangle& place, FXPadding padding)
    : FXFrame(parent, options, place, padding), font_(getApp()->getStockFont(FXFONT_NORMAL)) {
  setTarget(target);
  setSelector(selector);
}

std::unique_ptr<FXHeaderItem> FXHeader::createItem(const FXWString& text, FXIcon* icon, int size, void* data) {
  return std::make_unique<FXHeaderItem>(text, icon, size, data);
}

int FXHeader::insertItem(int index, std::unique_ptr<FXHeaderItem> item, bool notify) {
  // An index out of range goes to the nearer end: with 3 items, 9 becomes 3 and appends.
  index = std::clamp(index, 0, getNumItems());
  items_.insert(items_.begin() + index, std::move(item));
  recalc();
  update();
  if (notify) tellTarget(SEL_INSERTED, fxData(index));
  return index;
}

void FXHeader::removeItem(int index, bool notify) {
  if (index < 0 || index >= getNumItems()) return;
  release();
  // Told before the item goes, so that the target can still look it up under this index.
  if (notify) tellTarget(SEL_DELETED, fxData(index));
  items_.erase(items_.begin() + index);
  recalc();
  update();
}

void FXHeader::clearItems() {
  release();
  items_.clear();
  recalc();
  update();
}

void FXHeader::swapItems(int a, int b, bool notify) {
  if (a == b) return;
  std::swap(items_[a], items_[b]);
  update();
  if (notify) tellTarget(SEL_REPLACED, fxData(a));
}

void FXHeader::setItemSize(int index, int size) {
  if (items_[index]->size == size) return;
  items_[index]->size = size;
  recalc();
  update();
}

// With getNumItems() as the index this is the width of all captions together.
int FXHeader::getItemOffset(int index) const {
  int offset = 0;
  for (int i = 0; i < index; ++i) offset += items_[i]->getShownSize();
  return offset;
}

int FXHeader::getItemAt(int x) const {
  // Items without width are never found, as they don't move the right side past x. With sizes 50,
  // 0 and 30, x = 50 gives 2 and x = 80 gives -1.
  for (int i = 0, left = 0; i < getNumItems() && x >= left; ++i) {
    left += items_[i]->getShownSize();
    if (x < left) return i;
  }
  return -1;
}

int FXHeader::edgeAt(int x) const {
  if (!(getOptions() & HEADER_RESIZE)) return -1;
  int edge = -1;
  // The last match wins, so of edges close together the one farthest right is taken. Hidden items
  // are passed over, which leaves their edge to the shown column before them.
  for (int i = 0, right = 0; i < getNumItems(); ++i) {
    right += items_[i]->getShownSize();
    if (!items_[i]->isHidden() && std::abs(x - right) <= edgeWidth) edge = i;
  }
  return edge;
}

void FXHeader::setArrowDir(int index, FXHeaderItem::Arrow arrow) {
  if (items_[index]->arrow == arrow) return;
  items_[index]->arrow = arrow;
  update();
}

int FXHeader::getDefaultWidth() { return getItemOffset(getNumItems()); }

int FXHeader::getDefaultHeight(int) {
  int height = font_ ? font_->getFontHeight() : 0;
  for (const auto& item : items_) {
    if (item->icon && !item->isHidden()) height = std::max(height, item->icon->getIconHeight());
  }
  return height + FXFrame::getDefaultHeight();
}

void FXHeader::paint(FXDC& dc, const FXRectangle& area) {
  // The frame's border is left out; the header draws its own lines below.
  FXWindow::paint(dc, area);
  dc.setFont(font_);
  const FXColor line = FXStockColor::follow(FXCOLOR_BORDER);
  int left = 0;
  for (int i = 0; i < getNumItems(); ++i) {
    const FXHeaderItem& item = *items_[i];
    const int width = item.getShownSize();
    if (width == 0) continue;
    if (i == hovered_ && isEnabled()) {
      dc.setForeground(fxMix(getBackColor(), FXStockColor::follow(FXCOLOR_TEXT), item.pressed ? 40 : 16));
      dc.fillRectangle(left, 0, width, getHeight());
    }
    dc.setForeground(FXStockColor::follow(isEnabled() ? FXCOLOR_TEXT : FXCOLOR_DISABLED_TEXT));
    int x = left + getPadding().left;
    // The arrow's room is set aside before the text is cut. A width of 100 with paddings of 4 and
    // an arrow leaves 100 - 8 - 12 = 80.
    int room = width - getPadding().width() - (item.arrow == FXHeaderItem::Arrow::none ? 0 : arrowSize + iconGap);
    if (item.icon) {
      dc.drawIcon(*item.icon, x, (getHeight() - item.icon->getIconHeight()) / 2);
      x += item.icon->getWidth() + iconGap;
      room -= item.icon->getWidth() + iconGap;
    }
    const FXWString text = CutStringToWidth(item.label, *font_, room);
    // Even "..." can be wider than the room; the 0 keeps such a text from moving to the left.
    const int spare = std::max(room - font_->getTextWidth(text), 0);
    x += item.isRightAligned() ? spare : item.isCentered() ? spare / 2 : 0;
    dc.drawText(x, (getHeight() - font_->getFontHeight()) / 2 + font_->getFontAscent(), text);
    if (item.arrow != FXHeaderItem::Arrow::none) {
      QStyleOption option;
      option.initFrom(widget());
      option.rect = QRect(x + font_->getTextWidth(text) + iconGap, (getHeight() - arrowSize) / 2, arrowSize, arrowSize);
      QApplication::style()->drawPrimitive(
          item.arrow == FXHeaderItem::Arrow::up ? QStyle::PE_IndicatorArrowUp : QStyle::PE_IndicatorArrowDown, &option,
          &dc.painter());
    }
    left += width;
    if (left >= getWidth()) continue;  // the list ends there
    dc.setForeground(line);
    dc.fillRectangle(left - 1, 4, 1, getHeight() - 8);
  }
  dc.setForeground(line);
  dc.fillRectangle(0, getHeight() - 1, getWidth(), 1);
}

FXAccessibleItem FXHeader::accessibleItem(int index) const {
  FXAccessibleItem out;
  if (index < 0) return out;
  out.text = items_[index]->label;
  out.x = getItemOffset(index);
  out.width = items_[index]->getShownSize();
  out.height = getHeight();
  out.enabled = isEnabled() && getOptions() & HEADER_BUTTON;
  return out;
}

void FXHeader::accessiblePress(int index) {
  // Sends what a click sends, under the same options, but leaves pressed_ alone.
  if (index >= 0 && isEnabled() && getOptions() & HEADER_BUTTON) tellTarget(SEL_COMMAND, fxData(index));
}

void FXHeader::release() {
  if (pressed_ >= 0) items_[pressed_]->pressed = false;
  pressed_ = sized_ = -1;
  update();
}

long FXHeader::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onLeftBtnPress(sender, selector, data) || !isEnabled()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // Edges go before captions: a press within 4 pixels of one starts sizing and never a click.
  sized_ = edgeAt(event.x);
  if (sized_ >= 0) {
    // Keeps the edge from jumping to the pointer: an edge at 120 pressed at 117 gives 3, and a
    // pointer at 127 then puts it at 130.
    grip_ = getItemOffset(sized_ + 1) - event.x;
  } else if (getOptions() & HEADER_BUTTON && getItemAt(event.x) >= 0) {
    pressed_ = getItemAt(event.x);
    items_[pressed_]->pressed = true;
  }
  update();
  return 1;
}

long FXHeader::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  // release() resets pressed_, so the number is kept. It runs before the target is told, which
  // therefore finds no press pending.
  const int pressed = pressed_;
  release();
  if (FXFrame::onLeftBtnRelease(sender, selector, data) || pressed < 0 || !isEnabled()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // A click counts only if the button comes up over the item on which it went down.
  if (getItemAt(event.x) == pressed && event.y >= 0 && event.y < getHeight()) tellTarget(SEL_COMMAND, fxData(pressed));
  return 1;
}

long FXHeader::onMotion(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  if (sized_ >= 0) {
    // The edge's new place less the item's beginning: with the item at 70, the pointer at 127 and
    // a grip of 3, the size is 60.
    const int size = std::max(event.x + grip_ - getItemOffset(sized_), smallest);
    if (size != getItemSize(sized_)) {
      sizedByUser_ = true;
      setItemSize(sized_, size);
      tellTarget(SEL_CHANGED, fxData(sized_));
    }
    return 1;
  }
  setDefaultCursor(edgeAt(event.x) >= 0 ? CURSOR_HSPLIT : CURSOR_ARROW);
  // Motion comes often, so the header is painted again only when another item is under the
  // pointer.
  if (const int over = getOptions() & HEADER_BUTTON ? getItemAt(event.x) : -1; over != hovered_) {
    hovered_ = over;
    update();
  }
  return FXFrame::onMotion(sender, selector, data);
}

long FXHeader::onLeave(FXObject* sender, FXSelector selector, void* data) {
  hovered_ = -1;
  update();
  return FXFrame::onLeave(sender, selector, data);
}

long FXHeader::onUngrabbed(FXObject* sender, FXSelector selector, void* data) {
  // Ends a press or a drag without SEL_COMMAND.
  release();
  return FXFrame::onUngrabbed(sender, selector, data);
}
