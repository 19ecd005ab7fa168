#include "gui/views/fxq_header.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_image.h"
#include "texts/lists.h"

namespace {

constexpr int arrowRoom = 16, iconGap = 4;

constexpr FXMapEntry headerMap[] = {
    // A click leaves the focus in the list.
    fxMap<&FXQHeader::onSwallow>(SEL_FOCUS_SELF, 0),
    fxMap<&FXQHeader::onRightBtnPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXQHeader::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQHeader::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQHeader::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQHeader::onCmdPost>(SEL_COMMAND, ID_POST),
    fxMap<&FXQHeader::onCmdColumn>(SEL_COMMAND, FXQHeader::ID_COLUMN, FXQHeader::ID_LAST_COLUMN),
    fxMap<&FXQHeader::onUpdColumn>(SEL_UPDATE, FXQHeader::ID_COLUMN, FXQHeader::ID_LAST_COLUMN),
    fxMap<&FXQHeader::onCmdChoose>(SEL_COMMAND, FXQHeader::ID_CHOOSE),
};

}  // namespace

FXIMPLEMENT(FXQHeaderItem, FXHeaderItem, {})
FXIMPLEMENT(FXQHeader, FXHeader, headerMap)

int FXQHeader::findColumn(std::uint32_t id) const {
  for (int i = 0; i < getNumItems(); ++i) {
    if (getColumnInfo(i).id == id) return i;
  }
  return -1;
}

int FXQHeader::findColumnByName(const FXWString& name) const {
  for (int i = 0; i < getNumItems(); ++i) {
    if (getColumnInfo(i).name == name) return i;
  }
  return -1;
}

std::vector<int> FXQHeader::getColumnWidths() const {
  std::vector<int> widths;
  for (int i = 0; i < getNumItems(); ++i) widths.push_back(getColumnWidth(i));
  return widths;
}

void FXQHeader::showColumn(int index, bool notify) { setHidden(index, false, notify); }
void FXQHeader::hideColumn(int index, bool notify) { setHidden(index, true, notify); }

void FXQHeader::setHidden(int index, bool hidden, bool notify) {
  if (column(index).isHidden() == hidden) return;
  column(index).info.flags ^= FXQColumnInfo::HIDDEN;
  if (hidden && current_ == index) current_ = -1;
  recalc();
  update();
  if (notify) tellTarget(hidden ? SEL_DELETED : SEL_INSERTED, fxData(index));
}

int FXQHeader::getNaturalColumnWidth(int index) const {
  if (index < 0 || index >= getNumItems()) return 0;
  const FXQColumnInfo& info = getColumnInfo(index);
  return getFont()->getTextWidth(info.label) + getPadding().width() +
         (info.icon ? info.icon->getWidth() + iconGap : 0) + (info.has(FXQColumnInfo::SORTABLE) ? arrowRoom : 0);
}

void FXQHeader::fitColumns(const std::vector<int>& wanted, int width, const std::vector<int>& least, int mostTimes) {
  std::vector<int> sizes = wanted;
  std::vector<std::size_t> open;  // those that can still change
  int spare = width;
  for (int i = 0; i < getNumItems(); ++i) {
    if (!isColumnVisible(i)) continue;
    const auto index = static_cast<std::size_t>(i);
    spare -= wanted[index];
    if (wanted[index] > 0 && getColumnInfo(i).has(FXQColumnInfo::STRETCHED)) open.push_back(index);
  }
  while (spare != 0 && !open.empty()) {
    std::int64_t stretched = 0;
    for (const std::size_t i : open) stretched += wanted[i];
    const auto stretchedSize = [&](std::size_t i) {
      return wanted[i] + static_cast<int>(spare * std::int64_t{wanted[i]} / stretched);
    };
    const auto limit = [&](std::size_t i) { return spare < 0 ? std::min(least[i], wanted[i]) : wanted[i] * mostTimes; };
    // One that reaches its limit leaves its share to the others.
    const auto full = std::ranges::find_if(
        open, [&](std::size_t i) { return spare < 0 ? stretchedSize(i) < limit(i) : stretchedSize(i) > limit(i); });
    if (full != open.end()) {
      sizes[*full] = limit(*full);
      spare -= sizes[*full] - wanted[*full];
      open.erase(full);
      continue;
    }
    for (const std::size_t i : open) sizes[i] = stretchedSize(i);
    for (const std::size_t i : open) spare -= sizes[i] - wanted[i];
    sizes[open.back()] += spare;  // what rounding has left
    break;
  }
  for (int i = 0; i < getNumItems(); ++i) {
    if (isColumnVisible(i)) setItemSize(i, sizes[static_cast<std::size_t>(i)]);
  }
}

void FXQHeader::paint(FXDC& dc, const FXRectangle& area) {
  FXHeader::paint(dc, area);
  if (!hasFocus() || current_ < 0) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_SELECTION_BACK));
  dc.drawFocusRectangle(getItemOffset(current_), 0, column(current_).getShownSize() - 1, getHeight() - 1);
}

FXAccessibleItem FXQHeader::accessibleItem(int index) const {
  FXAccessibleItem item = FXHeader::accessibleItem(index);
  item.focused = index >= 0 && hasFocus() && index == current_;
  if (index >= 0 && item.text.empty()) item.text = catalogueTexts[Text::checkItem];  // over check boxes
  return item;
}

void FXQHeader::recalc() {
  if (current_ >= getNumItems()) current_ = -1;
  FXHeader::recalc();
}

void FXQHeader::moveCursor(int step) {
  for (int index = current_ + step; index >= 0 && index < getNumItems(); index += step) {
    if (!isColumnVisible(index)) continue;
    current_ = index;
    accessibleFocus(index);
    return update();
  }
}

// The menu opens when the button is let go: Qt would take the release for a choice in it.
long FXQHeader::onRightBtnPress(FXObject*, FXSelector, void*) { return 1; }

long FXQHeader::onRightBtnRelease(FXObject*, FXSelector, void*) {
  return handle(this, fxSelector(SEL_COMMAND, ID_POST), nullptr);
}

long FXQHeader::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  if (current_ < 0) moveCursor(1);
  return FXHeader::onFocusIn(sender, selector, data);
}

long FXQHeader::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  switch (event.code) {
    case KEY_Left:
    case KEY_KP_Left:
      moveCursor(-1);
      return 1;
    case KEY_Right:
    case KEY_KP_Right:
      moveCursor(1);
      return 1;
    case KEY_space:
      accessiblePress(current_);
      return 1;
    case KEY_Menu: {
      int x = current_ < 0 ? 0 : getItemOffset(current_), y = getHeight();
      clientToScreen(x, y);
      postMenu(x, y);
      return 1;
    }
    default:
      return FXHeader::onKeyPress(sender, selector, data);
  }
}

long FXQHeader::onCmdPost(FXObject*, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  getRoot()->getCursorPosition(x, y, state);
  postMenu(x, y);
  return 1;
}

void FXQHeader::postMenu(int x, int y) {
  popup_ = std::make_unique<FXMenuPane>(this);
  if (fillColumnMenu(popup_.get())) {
    popup_->popup(x, y);
  } else {
    popup_ = nullptr;
  }
}

bool FXQHeader::fillColumnMenu(FXMenuPane* menu) {
  bool isFilled = false;
  for (int i = 0; i < getNumItems(); ++i) {
    if (getColumnInfo(i).has(FXQColumnInfo::NOT_IN_MENU)) continue;
    new FXMenuCommand(menu, getColumnInfo(i).label, nullptr, this, ID_COLUMN + static_cast<unsigned>(i));
    isFilled = true;
  }
  if (!isFilled || !offersDialog_) return isFilled;
  new FXMenuSeparator(menu);
  new FXMenuCommand(menu, catalogueTexts[Text::chooseColumns], getApp()->loadIcon("menu_columns"), this, ID_CHOOSE);
  return true;
}

long FXQHeader::onCmdColumn(FXObject*, FXSelector selector, void*) {
  const int index = static_cast<int>(fxSelectorId(selector)) - ID_COLUMN;
  if (index >= getNumItems() || getColumnInfo(index).has(FXQColumnInfo::ALWAYS_SHOWN)) return 0;
  setHidden(index, isColumnVisible(index), true);
  tellTarget(SEL_CHANGED);
  return 1;
}

long FXQHeader::onCmdChoose(FXObject*, FXSelector, void*) { return tellTarget(SEL_CHANGED, fxData(-1)); }

long FXQHeader::onUpdColumn(FXObject* sender, FXSelector selector, void*) {
  const int index = static_cast<int>(fxSelectorId(selector)) - ID_COLUMN;
  if (index >= getNumItems()) return 0;
  const bool isFixed = getColumnInfo(index).has(FXQColumnInfo::ALWAYS_SHOWN);
  sender->handle(this, fxSelector(SEL_COMMAND, isColumnVisible(index) ? ID_CHECK : ID_UNCHECK), nullptr);
  sender->handle(this, fxSelector(SEL_COMMAND, isFixed ? ID_DISABLE : ID_ENABLE), nullptr);
  return 1;
}
