#include "gui/views/fxq_browser_view.h"

#include <algorithm>

#include "platform/toolkit/fx_menu.h"

constexpr FXMapEntry browserViewMap[] = {
    fxMap<&FXQBrowserView::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQBrowserView::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&FXQBrowserView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQBrowserView::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQBrowserView::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQBrowserView::onQueryMenu>(SEL_COMMAND, ID_QUERY_MENU),
    fxMap<&FXQBrowserView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
    fxMap<&FXQBrowserView::onItemStateChanged>(SEL_SELECTED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onItemStateChanged>(SEL_DESELECTED, ID_DOCUMENT),
};
FXIMPLEMENT(FXQBrowserView, FXQContainerWindow, browserViewMap)

FXQBrowserView::FXQBrowserView(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options)
    : FXQContainerWindow(parent, options), browser_(std::move(browser)) {}

FXQBrowserView::FXQBrowserView() = default;
FXQBrowserView::~FXQBrowserView() {
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQBrowserView::create() {
  if (created()) return;
  FXQContainerWindow::create();
  browser_->handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
  addRefreshFlags(FXQBrowser::itemsListed);
}

void FXQBrowserView::destroy() {
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
  menu_ = nullptr;
  FXQContainerWindow::destroy();
}

// What it shows

FXQBrowserItem* FXQBrowserView::getDisplayedParent() const {
  if (!(getOptions() & BROWSERVIEW_SHOWS_CURRENT)) return browser_->getOpenedItem();
  FXQBrowserItem* current = browser_->getCurrentItem();
  return current && current->hasChildren() ? current : nullptr;
}

void FXQBrowserView::refresh(std::uint32_t updates) {
  FXQContainerWindow::refresh(updates);
  const bool isListed = updates & (FXQBrowser::itemsListed | FXQBrowser::itemsChanged);
  if (isListed || !fxSameItem(getDisplayedParent(), displayedParent_.get())) rebuild();
  if (updates & FXQBrowser::currentChanged) followCurrentItem();
}

void FXQBrowserView::rebuild() {
  const FXQBrowserItemPtr before = FXQBrowserItemPtr::share(cursor_ ? cursor_->getItem() : nullptr);
  displayedParent_ = FXQBrowserItemPtr::share(getDisplayedParent());
  cursor_ = nullptr;
  root().clearChildren();
  populate(displayedParent_.get());
  cursor_ = findItem(before.get());
  if (!cursor_) cursor_ = findNext(1);
  recalc();
  update();
}

void FXQBrowserView::populate(FXQBrowserItem* parent) {
  for (const auto child = browser_->getChildren(parent); child && child->valid(); child->next()) {
    const FXQBrowserItemPtr item = child->current();
    if (acceptsItem(*item)) {
      const std::uint32_t key = getGroupKey(*item);
      const auto& groups = root().children();
      const auto hasKey = [&](const auto& group) { return static_cast<FXQBrowserViewGroup&>(*group).getKey() == key; };
      const auto found = std::ranges::find_if(groups, hasKey);
      auto* group =
          found == groups.end() ? root().add(createGroup(key, *item)) : static_cast<FXQBrowserViewGroup*>(found->get());
      group->add(createItem(item));
    }
    if (isRecursive() && browser_->isVisible(item.get())) populate(item.get());
  }
}

std::unique_ptr<FXQBrowserViewGroup> FXQBrowserView::createGroup(std::uint32_t key, const FXQBrowserItem&) {
  return std::make_unique<FXQBrowserViewGroup>(key);
}

std::unique_ptr<FXQBrowserViewItem> FXQBrowserView::createItem(FXQBrowserItemPtr item) {
  return std::make_unique<FXQBrowserViewItem>(std::move(item));
}

std::vector<FXQBrowserViewItem*> FXQBrowserView::getItems() const {
  std::vector<FXQBrowserViewItem*> items;
  for (const auto& group : root().children()) {
    for (const auto& item : static_cast<FXQBrowserViewGroup&>(*group).children()) {
      items.push_back(static_cast<FXQBrowserViewItem*>(item.get()));
    }
  }
  return items;
}

FXQBrowserViewItem* FXQBrowserView::findItem(const FXQBrowserItem* item) const {
  const auto items = getItems();
  const auto found = std::ranges::find_if(items, [&](const auto* shown) { return shown->getItem()->equals(item); });
  return found == items.end() ? nullptr : *found;
}

FXQBrowserViewItem* FXQBrowserView::findItemAt(int x, int y) {
  return dynamic_cast<FXQBrowserViewItem*>(findTerminalAt(x, y));
}

bool FXQBrowserView::isItemEnabled(const FXQBrowserViewItem& item) const {
  return isDisplayOnly() || browser_->isEnabled(item.getItem());
}

bool FXQBrowserView::isItemFocused(const FXQBrowserViewItem& item) const {
  return hasFocus() && !isDisplayOnly() && &item == cursor_;
}

void FXQBrowserView::layout() {
  FXQContainerWindow::layout();
  if (std::exchange(showCursor_, false) && cursor_) makeVisible(*cursor_);
}

// The cursor

int FXQBrowserView::indexOf(const FXQBrowserViewItem* item) const {
  const auto items = getItems();
  const auto found = std::ranges::find(items, item);
  return found == items.end() ? -1 : static_cast<int>(found - items.begin());
}

void FXQBrowserView::setCursor(FXQBrowserViewItem* item) {
  if (cursor_) cursor_->update();
  cursor_ = item;
  if (!item) return;
  if (hasFlag(FLAG_DIRTY)) {
    showCursor_ = true;
  } else {
    makeVisible(*item);
  }
  item->update();
  if (hasFocus()) accessibleFocus(indexOf(item));
}

void FXQBrowserView::followCurrentItem() {
  FXQBrowserViewItem* current = findItem(browser_->getCurrentItem());
  if (current && current != cursor_) setCursor(current);
}

FXQBrowserViewItem* FXQBrowserView::findNext(int step) const {
  const auto items = getItems();
  const int count = static_cast<int>(items.size());
  const int from = cursor_ || step > 0 ? indexOf(cursor_) : count;
  for (int i = from + step; i >= 0 && i < count; i += step) {
    if (isItemEnabled(*items[i])) return items[i];
  }
  return nullptr;
}

FXQBrowserViewItem* FXQBrowserView::findNeighbour(Direction direction) const {
  if (!cursor_) return findNext(1);
  // Turned so that the way leads up.
  struct Edges {
    int left, right, top, bottom;
  };
  const auto turn = [direction](const FXRectangle& place) -> Edges {
    const int x = place.x, y = place.y, right = x + place.w, bottom = y + place.h;
    switch (direction) {
      case Direction::left:
        return {y, bottom, x, right};
      case Direction::right:
        return {y, bottom, -right, -x};
      case Direction::up:
        return {x, right, y, bottom};
      default:
        return {x, right, -bottom, -y};
    }
  };
  const Edges from = turn(cursor_->getPlaceInWindow());
  FXQBrowserViewItem* nearest = nullptr;
  std::pair<int, int> best;
  for (FXQBrowserViewItem* item : getItems()) {
    const Edges to = turn(item->getPlaceInWindow());
    const bool isAhead = to.bottom <= from.top && std::max(to.left, from.left) < std::min(to.right, from.right);
    const std::pair distance(from.top - to.bottom, to.left);
    if (!isAhead || !isItemEnabled(*item) || (nearest && distance >= best)) continue;
    nearest = item;
    best = distance;
  }
  return nearest;
}

// What the user does

void FXQBrowserView::chooseItem(FXQBrowserViewItem& item, unsigned reason, std::uint32_t state) {
  const FXWatch self(this);
  const auto browser = browser_;
  const auto chosen = FXQBrowserItemPtr::share(item.getItem());
  browser->selectItem(chosen.get(), reason, state, true);
  if (!self) return;
  if (getOptions() & BROWSERVIEW_OPENS_ITEMS && chosen->hasChildren())
    browser->setOpenedIfDifferent(chosen.get(), true);
  if (self) followCurrentItem();
}

long FXQBrowserView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const bool asksMenu = static_cast<const FXEvent*>(data)->code == KEY_Menu && isEnabled() && !isDisplayOnly();
  if (asksMenu && handle(this, fxSelector(SEL_COMMAND, ID_QUERY_MENU), nullptr)) return 1;
  return FXQContainerWindow::onKeyPress(sender, selector, data);
}

long FXQBrowserView::onLeftBtnPress(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  if (!isEnabled() || isDisplayOnly()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  FXQBrowserViewItem* shown = findItemAt(event.x, event.y);
  if (!shown) {
    // Where each click changes one item, a stray one changes nothing.
    const bool clears = cursor_ && !(browser_->getMode() & FXQBrowser::toggles);
    if (clears) browser_->setInSet(FXQBrowser::selection, cursor_->getItem(), false, true);
    return 1;
  }
  const FXWatch self(this);
  const auto browser = browser_;
  const auto item = FXQBrowserItemPtr::share(shown->getItem());
  chooseItem(*shown, FXQBrowser::byClick, event.state);
  if (!self) return 1;
  if (event.clickCount == 2) {
    tellTarget(SEL_DOUBLECLICKED, item.get());
  } else if (!tellTarget(SEL_CLICKED, item.get()) && browser->getMode() & FXQBrowser::clickChecks &&
             browser->isCheckable(item.get())) {
    browser->checkItem(item.get(), true, FXQBrowser::toggleCheck);
  }
  return 1;
}

long FXQBrowserView::onRightBtnRelease(FXObject*, FXSelector, void* data) {
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  if (!isEnabled() || isDisplayOnly()) return 0;
  const auto& event = *static_cast<const FXEvent*>(data);
  if (FXQBrowserViewItem* shown = findItemAt(event.x, event.y)) {
    const FXWatch self(this);
    const auto item = FXQBrowserItemPtr::share(shown->getItem());
    browser_->ensureSelected(item.get(), true);
    if (!self) return 1;
    setCursor(findItem(item.get()));
  }
  return handle(this, fxSelector(SEL_COMMAND, ID_QUERY_MENU), data);
}

// By the pointer with an event, by the cursor without.
long FXQBrowserView::onQueryMenu(FXObject*, FXSelector, void* data) {
  const auto* event = static_cast<const FXEvent*>(data);
  FXQBrowserViewItem* shown = event ? findItemAt(event->x, event->y) : cursor_;
  if (!shown) return 0;
  FXPoint place{event ? event->x : shown->getPlaceInWindow().x, event ? event->y : shown->getPlaceInWindow().y};
  clientToScreen(place.x, place.y);
  menu_ = std::make_unique<FXMenuPane>(this);
  if (!browser_->fillItemMenu(menu_.get(), shown->getItem())) {
    menu_ = nullptr;
    return browser_->showItemMenu(shown->getItem(), this, place.x, place.y);
  }
  menu_->create();
  menu_->popup(place.x, place.y);
  return 1;
}

long FXQBrowserView::onQueryTip(FXObject* sender, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  getCursorPosition(x, y, state);
  const FXQBrowserViewItem* item = findItemAt(x, y);
  Common::WString tip = item ? getItemTip(*item) : Common::WString();
  return tip.empty() ? 0 : sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &tip);
}

long FXQBrowserView::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  if (!cursor_) cursor_ = findNext(1);
  if (cursor_) cursor_->update();
  const long answer = FXQContainerWindow::onFocusIn(sender, selector, data);
  if (cursor_) accessibleFocus(indexOf(cursor_));
  return answer;
}

long FXQBrowserView::onFocusOut(FXObject* sender, FXSelector selector, void* data) {
  if (cursor_) cursor_->update();
  return FXQContainerWindow::onFocusOut(sender, selector, data);
}

long FXQBrowserView::onItemStateChanged(FXObject*, FXSelector, void* data) {
  const FXQBrowserViewItem* item = findItem(static_cast<FXQBrowserItem*>(data));
  if (!item) return 0;
  item->update();
  // Screen readers say the item again, with its new state.
  if (item == cursor_ && hasFocus()) accessibleFocus(indexOf(item));
  return 1;
}

// Texts

Common::WString FXQBrowserView::getItemTip(const FXQBrowserViewItem& item) const {
  return browser_->getItemTip(item.getItem());
}

Common::WString FXQBrowserView::getItemText(const FXQBrowserViewItem& item) const {
  return browser_->getItemText(item.getItem());
}

FXAccessibleItem FXQBrowserView::accessibleItem(int index) const {
  const auto items = getItems();
  FXAccessibleItem out;
  if (index < 0 || index >= static_cast<int>(items.size())) return out;
  const FXQBrowserViewItem& item = *items[index];
  const FXRectangle place = item.getPlaceInWindow();
  out.text = getItemText(item);
  out.x = place.x;
  out.y = place.y;
  out.width = place.w;
  out.height = place.h;
  out.enabled = isItemEnabled(item);
  out.selectable = !isDisplayOnly() && out.enabled;
  out.selected = browser_->isSelected(item.getItem()) || browser_->getCheckState(item.getItem());
  out.focused = isItemFocused(item);
  return out;
}

void FXQBrowserView::accessiblePress(int index) {
  const auto items = getItems();
  if (index >= 0 && index < static_cast<int>(items.size()) && !isDisplayOnly()) {
    chooseItem(*items[index], FXQBrowser::byClick, 0);
  }
}
