/*
 * Shows the children of one browser item as groups of terminals, and turns clicks and keys into
 * calls on the browser. refresh() reads the update bits and either calls rebuild(), which lists,
 * groups and sorts anew and picks a current terminal, or redraws what is there. The user's choices
 * go to the browser first; the view then follows its current item, or hears of the change through
 * the messages with ID_DOCUMENT. current_ is a bare pointer into the tree of terminals, so
 * whatever takes terminals away has to clear it. create() attaches the view to the browser, and
 * destroy() or the destructor detaches it.
 */
#include "gui/views/fxq_browser_view.h"

#include <algorithm>

#include "platform/toolkit/fx_menu.h"

namespace {

/// The first one behind a child; behind null, of all.
template <class Iterator>
FXQBrowserViewItem* findEnabledChild(Iterator child, Iterator end, const FXQTerminal* behind) {
  // The flag turns true only after the test, so the child itself is never the answer. With A, B, C
  // and B given, A and B are passed over and C is tested first. If the given one isn't among the
  // children, the answer is null.
  for (bool isBehind = !behind; child != end; ++child) {
    auto& item = static_cast<FXQBrowserViewItem&>(**child);
    const auto* view = static_cast<const FXQBrowserView*>(item.getView());
    // Whether an item is enabled is for its view to say, so one that has no view is passed over.
    if (isBehind && view && view->isEnabled(item)) return &item;
    isBehind = isBehind || &item == behind;
  }
  return nullptr;
}

}  // namespace

// A click runs through three of these entries in turn: ID_ACTIVATE selects the item, SEL_CLICKED
// tells the target, and ID_TOGGLE_CHECK changes the check where the mode wants it.
constexpr FXMapEntry browserViewMap[] = {
    fxMap<&FXQBrowserView::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQBrowserView::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&FXQBrowserView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQBrowserView::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQBrowserView::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQBrowserView::onQueryMenu>(SEL_COMMAND, ID_QUERY_MENU),
    fxMap<&FXQBrowserView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
    fxMap<&FXQBrowserView::onQueryHelp>(SEL_UPDATE, ID_QUERY_HELP),
    fxMap<&FXQBrowserView::onItemStateChanged>(SEL_SELECTED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onItemStateChanged>(SEL_DESELECTED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onItemInserted>(SEL_INSERTED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onItemDeleted>(SEL_DELETED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onItemReplaced>(SEL_REPLACED, ID_DOCUMENT),
    fxMap<&FXQBrowserView::onClicked>(SEL_CLICKED, 0),
    fxMap<&FXQBrowserView::onDoubleClicked>(SEL_DOUBLECLICKED, 0),
    fxMap<&FXQBrowserView::onCmdToggleCheck>(SEL_COMMAND, FXQBrowserView::ID_TOGGLE_CHECK),
    fxMap<&FXQBrowserView::onCmdToggleGroupCheck>(SEL_COMMAND, FXQBrowserView::ID_TOGGLE_GROUP_CHECK),
    fxMap<&FXQBrowserView::onCheckChanged>(SEL_COMMAND, FXQBrowserView::ID_ITEM_CHECKED,
                                           FXQBrowserView::ID_GROUP_UNCHECKED),
    fxMap<&FXQBrowserView::onCmdActivate>(SEL_COMMAND, FXQBrowserView::ID_ACTIVATE),
    fxMap<&FXQBrowserView::onCmdActivateGroup>(SEL_COMMAND, FXQBrowserView::ID_ACTIVATE_GROUP),
};
FXIMPLEMENT(FXQBrowserViewItem, FXQTerminal, {})
FXIMPLEMENT(FXQBrowserViewGroup, FXQContainer, {})
FXIMPLEMENT(FXQBrowserView, FXQContainerWindow, browserViewMap)

// Groups

FXQBrowserViewItem* FXQBrowserViewGroup::nextEnabledChild(const FXQTerminal* after) const {
  // The heading stands before its children, so after the group itself means from the first child
  // on.
  return findEnabledChild(children().begin(), children().end(), after == this ? nullptr : after);
}

// Walks from the back, so the first one behind is the nearest one before. Null gives the last
// enabled child. The group itself gives null, as nothing in it stands before its heading.
FXQBrowserViewItem* FXQBrowserViewGroup::previousEnabledChild(const FXQTerminal* before) const {
  return before == this ? nullptr : findEnabledChild(children().rbegin(), children().rend(), before);
}

// The view

FXQBrowserView::FXQBrowserView(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options)
    : FXQContainerWindow(parent, options), browser_(std::move(browser)) {}

FXQBrowserView::FXQBrowserView() = default;
// A view made without a browser never gets a window, because create() fails first. So created()
// also keeps this from using a null browser.
FXQBrowserView::~FXQBrowserView() {
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQBrowserView::create() {
  if (created()) return;
  FXQBrowser& browser = *browser_;  // throws while there is no window yet that would have to be detached
  FXQContainerWindow::create();
  browser.handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
  // Asks for the first listing. Without this bit refresh() would rebuild only if the displayed
  // parent had changed, and it may be null before and after.
  addRefreshFlags(FXQBrowser::itemsListed);
}

// Detaches while the window is still there, as created() is what tells here and in the destructor
// whether there is anything to detach.
void FXQBrowserView::destroy() {
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
  menu_ = nullptr;
  FXQContainerWindow::destroy();
}

// What it shows

FXQBrowserItem* FXQBrowserView::getDisplayedParent() const {
  // By default the opened item decides. With BROWSERVIEW_SHOWS_CURRENT it is the current item if
  // it has children, and otherwise the one that the browser names for it, so that a leaf is shown
  // among others and not as an empty list. Null stands for the root.
  if (!(getOptions() & BROWSERVIEW_SHOWS_CURRENT)) return browser_->getOpenedItem();
  FXQBrowserItem* current = browser_->getCurrentItem();
  return !current || current->hasChildren() ? current : browser_->getParentItem(current);
}

bool FXQBrowserView::setDisplayedParent(FXQBrowserItem* item) {
  const bool isOther = !fxSameItem(displayedParent_.get(), item);
  setDisplayedParentQuiet(item);  // the same one may have been read anew, with other children
  return isOther;
}

void FXQBrowserView::refresh(std::uint32_t updates) {
  FXQContainerWindow::refresh(updates);
  const bool isListed = updates & (FXQBrowser::itemsListed | FXQBrowser::itemsChanged);
  // The call has to stand first: behind a true isListed it would be skipped, and rebuild() would
  // list the children of the old parent.
  const bool isRebuilt = setDisplayedParent(getDisplayedParent()) || isListed;
  if (isRebuilt) rebuild();
  // Before the refresh, which is about the item that is current now.
  if (updates & FXQBrowser::currentChanged) followCurrentItem();
  // After a rebuild each item has just been read, so only a view that kept its terminals has to
  // read the current one again.
  if (updates & FXQBrowser::currentRefreshed && !isRebuilt && current_) {
    if (FXQBrowserViewItem* item = getCursor()) {
      updateItem(*item);
    } else {
      // If the cursor is on no item, the current terminal is a heading, and currentGroup() gives
      // it.
      updateGroup(*currentGroup());
    }
    update();
  }
  // The check of one item may show on those above and below it.
  if (updates & (FXQBrowser::allRefreshed | FXQBrowser::checksChanged)) update();
}

void FXQBrowserView::clearItems() {
  // It would point to a terminal that is gone.
  current_ = nullptr;
  root().clearChildren();
}

// Terminals don't survive this, so the place of the cursor is kept as a browser item and looked up
// again among the new ones. If it is no longer listed, firstChoice() decides.
void FXQBrowserView::rebuild() {
  const FXWaitCursor cursor(getApp());
  // Shared, because clearing the terminals may drop the last reference to the item.
  const FXQBrowserItemPtr before = FXQBrowserItemPtr::share(currentItem());
  clearItems();
  populate(displayedParent_.get(), isRecursive());
  itemsInserted();
  if (isSortingEnabled()) sortAll();
  current_ = findItemPosition(before ? before.get() : browser_->getCurrentItem());
  if (!current_) current_ = firstChoice();
  // Only a view that had no current item scrolls to the new one. Otherwise listing again would
  // move what the user is looking at. layout() does the scrolling, as the new terminals have no
  // places yet.
  showCurrent_ = current_ && !before;
  if (created()) root().create();
  recalc();
  update();
}

// Goes depth first, so the items below a child follow it directly. In a view that groups by
// parent, a folder with three files adds no item of its own, but is still entered, and its files
// are inserted.
void FXQBrowserView::populate(FXQBrowserItem* parent, bool recursive) {
  bool isEmpty = true;
  for (const auto child = browser_->getChildren(parent); child && child->valid(); child->next()) {
    const FXQBrowserItemPtr item = child->current();
    if (acceptsItem(*item)) {
      insertItem(item);
      isEmpty = false;
    }
    // A hidden item hides all below it. One that acceptsItem() refuses only for having children is
    // entered all the same.
    if (recursive && item->hasChildren() && browser_->isVisible(item.get())) populate(item.get(), true);
  }
  // Only the parent's own children count: one whose accepted items all lie deeper is treated as
  // empty too.
  if (isEmpty) populateEmpty(parent);
}

// Where items are grouped by parent, one with children appears as the heading over them and not as
// an entry as well.
bool FXQBrowserView::acceptsItem(const FXQBrowserItem& item) const {
  return !(groupsByParent() && item.hasChildren()) && browser_->isVisible(&item);
}

FXQBrowserViewGroup* FXQBrowserView::findGroup(std::uint32_t key) const {
  // Items of one group mostly come one after the other.
  for (std::size_t i = groups().size(); i-- > 0;) {
    auto& group = static_cast<FXQBrowserViewGroup&>(*groups()[i]);
    if (group.getKey() == key) return &group;
  }
  return nullptr;
}

// Looks for the group in two steps: by the parent, when the view groups that way and the item
// knows its parent, and then by key. If neither finds one that fits, the item becomes the first of
// a new group.
FXQBrowserViewItem* FXQBrowserView::insertItem(FXQBrowserItemPtr item) {
  FXQBrowserViewGroup* group = nullptr;
  if (const FXQBrowserItemPtr parent = groupsByParent() ? item->getParent() : nullptr) {
    // The parent may itself be shown as an item; the cast then gives null and the key decides.
    group = dynamic_cast<FXQBrowserViewGroup*>(findTerminal(parent.get()));
  }
  if (!group) {
    const std::uint32_t key = usesSingleGroup() && !groupsByParent() ? onlyGroup : getGroupKey(*item);
    group = findGroup(key);
    // Two parents may have the same key. When the first file of folder B finds the group of folder
    // A by key, that group has an item, so B gets one of its own. The next files of B find it by
    // their parent.
    if (!group || (groupsByParent() && group->getItem())) {
      group = root().addChild(createGroup(key, *item));
      updateGroup(*group);
    }
  }
  return addItemToGroup(*group, std::move(item));
}

FXQBrowserViewItem* FXQBrowserView::addItemToGroup(FXQBrowserViewGroup& group, FXQBrowserItemPtr item) {
  FXQBrowserViewItem* shown = group.addChild(createItem(std::move(item)));
  // Comes after addChild(), so that itemChanged() runs on an item that already lies in its group.
  updateItem(*shown);
  return shown;
}

std::unique_ptr<FXQBrowserViewGroup> FXQBrowserView::createGroup(std::uint32_t key, const FXQBrowserItem& first) {
  // The parent of the first item gives the heading. It is null when the item doesn't know what it
  // lies in, and such a group can't be chosen like an item.
  return std::make_unique<FXQBrowserViewGroup>(key, first.getParent());
}

std::unique_ptr<FXQBrowserViewItem> FXQBrowserView::createItem(FXQBrowserItemPtr item) {
  return std::make_unique<FXQBrowserViewItem>(std::move(item));
}

void FXQBrowserView::updateItem(FXQBrowserViewItem& item) {
  // The browser fetches first; itemChanged() would otherwise work with what was kept from before.
  browser_->refreshItem(item.getItem());
  item.itemChanged();
}

void FXQBrowserView::updateGroup(FXQBrowserViewGroup& group) {
  if (group.getItem()) browser_->refreshItem(group.getItem());
  group.itemChanged();
}

// The order

void FXQBrowserView::setSortColumn(std::uint32_t column, SortDirection direction) {
  // Only notes the order. The items move with the next sortAll().
  sortColumn_ = column;
  sortDirection_ = direction;
}

void FXQBrowserView::sortItems() {
  // rebuild() calls sortAll() itself, as it computes the places anyway; here they have to follow
  // the new order.
  sortAll();
  recalcItems(true);
}

void FXQBrowserView::sortAll() {
  // Groups keep their own order, whatever the column and the direction are.
  root().sortChildren([this](const FXQTerminal& a, const FXQTerminal& b) {
    return compareGroups(static_cast<const FXQBrowserViewGroup&>(a), static_cast<const FXQBrowserViewGroup&>(b)) < 0;
  });
  for (const auto& group : groups()) {
    static_cast<FXQContainer&>(*group).sortChildren([this](const FXQTerminal& a, const FXQTerminal& b) {
      const int order = compareViewItems(static_cast<const FXQBrowserViewItem&>(a),
                                         static_cast<const FXQBrowserViewItem&>(b), sortColumn_);
      // Descending asks for above 0 instead of negating the first test. For equal items, order 0,
      // both tests are false, as a sort needs. The negation would put each of the two before the
      // other.
      return sortDirection_ == ascending ? order < 0 : order > 0;
    });
  }
  sorted();
}

// Where things are

void FXQBrowserView::recalc() {
  // The lists hold bare pointers in the order of the tree, so each change of the tree has to come
  // through here before they are used again.
  areStopsListed_ = false;
  FXQContainerWindow::recalc();
}

void FXQBrowserView::recalcItems(bool all) { all ? root().recalcAll() : recalc(); }

// Fills both lists in one walk, when somebody asks after a recalc(). Items holds all items, stops
// only what is shown, with the headings. A group with a shown heading, item A and a hidden item B
// gives the items A, B and the stops heading, A, so an index into one means nothing in the other.
void FXQBrowserView::listStops() const {
  if (std::exchange(areStopsListed_, true)) return;
  stops_.clear();
  items_.clear();
  for (const auto& child : groups()) {
    auto& group = static_cast<FXQBrowserViewGroup&>(*child);
    if (isHeadingShown(group)) stops_.push_back(&group);
    for (const auto& item : group.children()) {
      items_.push_back(static_cast<FXQBrowserViewItem*>(item.get()));
      if (item->shown()) stops_.push_back(item.get());
    }
  }
}

const std::vector<FXQBrowserViewItem*>& FXQBrowserView::getItems() const { return listStops(), items_; }
const std::vector<FXQTerminal*>& FXQBrowserView::getStops() const { return listStops(), stops_; }

// The number by which screen readers know a terminal. It is -1 for one that isn't shown, and for
// null.
int FXQBrowserView::indexOf(const FXQTerminal* stop) const {
  const auto found = std::ranges::find(getStops(), stop);
  return found == getStops().end() ? -1 : static_cast<int>(found - getStops().begin());
}

// Takes whatever lies under the pointer: nothing, and a group without an item, both give null.
FXQBrowserItem* FXQBrowserView::getItemOf(const FXQTerminal* terminal) {
  if (const auto* item = dynamic_cast<const FXQBrowserViewItem*>(terminal)) return item->getItem();
  const auto* group = dynamic_cast<const FXQBrowserViewGroup*>(terminal);
  return group ? group->getItem() : nullptr;
}

FXQBrowserView::ItemPosition FXQBrowserView::findItemPosition(const FXQBrowserItem* item) const {
  if (!item) return nullptr;
  const auto found =
      std::ranges::find_if(getItems(), [&](const auto* shown) { return item->equals(shown->getItem()); });
  return found == getItems().end() ? nullptr : *found;
}

FXQTerminal* FXQBrowserView::findTerminal(const FXQBrowserItem* item) const {
  if (!item) return nullptr;
  // Items come before headings, so a thing that is shown as both is found as the item.
  if (FXQBrowserViewItem* shown = findItemPosition(item)) return shown;
  const auto found = std::ranges::find_if(
      groups(), [&](const auto& group) { return item->equals(static_cast<FXQBrowserViewGroup&>(*group).getItem()); });
  return found == groups().end() ? nullptr : found->get();
}

FXQBrowserViewItem* FXQBrowserView::findItemAt(int x, int y) { return findTerminalPosition(findTerminalAt(x, y)); }

FXQBrowserViewGroup* FXQBrowserView::currentGroup() const {
  auto* group = dynamic_cast<FXQBrowserViewGroup*>(current_);
  // The tree has two levels, so the parent of a terminal that is no group is its group.
  return group || !current_ ? group : static_cast<FXQBrowserViewGroup*>(current_->getParent());
}

bool FXQBrowserView::isFocused(const FXQTerminal& terminal) const {
  return hasFocus() && !isDisplayOnly() && &terminal == current_;
}

bool FXQBrowserView::isItemFocused(const FXQBrowserItem* item) const {
  const FXQTerminal* terminal = findTerminal(item);
  return terminal && isFocused(*terminal);
}

void FXQBrowserView::layout() {
  FXQContainerWindow::layout();
  // Has to wait for the base class, which sets the places. The flag is taken back, so that later
  // layouts leave the scroll position to the user.
  if (std::exchange(showCurrent_, false) && current_) makeVisible(*current_);
}

// The current terminal

void FXQBrowserView::setCursor(FXQTerminal* terminal) {
  // Both the old and the new terminal are redrawn, as the focus mark moves from one to the other.
  if (current_) current_->update();
  current_ = terminal;
  if (!terminal) return;
  // While the layout is out of date the places are old, and scrolling by them would lead to the
  // wrong spot. layout() does it later.
  if (hasFlag(FLAG_DIRTY)) {
    showCurrent_ = true;
  } else {
    makeVisible(*terminal);
  }
  terminal->update();
  if (hasFocus()) accessibleFocus(indexOf(terminal));
}

void FXQBrowserView::followCurrentItem() {
  FXQTerminal* current = findTerminal(browser_->getCurrentItem());
  // When the browser's current item isn't shown here, the cursor stays where it is.
  if (current && current != current_) setCursor(current);
}

FXQBrowserView::ItemPosition FXQBrowserView::nextPosition(ItemPosition from) const {
  const auto& items = getItems();
  const auto found = std::ranges::find(items, from);
  // Null behind the last item, and also for one that isn't in the list.
  return found == items.end() || found + 1 == items.end() ? nullptr : found[1];
}

FXQBrowserView::ItemPosition FXQBrowserView::previousPosition(ItemPosition from) const {
  const auto& items = getItems();
  if (items.empty()) return nullptr;
  const auto found = std::ranges::find(items, from);
  // With A, B, C: C gives B, and A gives itself. Null isn't found, so the search ends behind C and
  // the answer is C, the last one. The test for an empty list above is what makes this step back
  // possible.
  return found == items.begin() ? from : found[-1];
}

FXQBrowserView::ItemPosition FXQBrowserView::findEnabled(int step) const {
  const auto& items = getItems();
  const int count = static_cast<int>(items.size());
  const auto found = std::ranges::find(items, current_);
  const bool isHeading = current_ && found == items.end();
  // The loop adds the step before it looks. With five items and no current one, a step of 1 starts
  // from -1 and looks at 0 first, and a step of -1 starts from 5 and looks at 4. From item 2 they
  // look at 3 and 1. From a heading the start is 5 for both, so only the way back finds anything.
  const int from = found != items.end() ? static_cast<int>(found - items.begin()) : step > 0 && !isHeading ? -1 : count;
  for (int i = from + step; i >= 0 && i < count; i += step) {
    if (isEnabled(*items[i])) return items[i];
  }
  return nullptr;
}

// Called here only while nothing is current, so the search begins at the first item. If all are
// disabled, the cursor still gets a place.
FXQBrowserView::ItemPosition FXQBrowserView::firstChoice() const {
  const ItemPosition enabled = findEnabled(1);
  return enabled ? enabled : beginPosition();
}

FXQBrowserView::ItemPosition FXQBrowserView::previousEnabledPosition() const {
  // Gives the last item, whether it is enabled or not.
  if (!current_) return previousPosition(nullptr);
  const ItemPosition enabled = findEnabled(-1);
  return enabled ? enabled : beginPosition();
}

FXQBrowserView::ItemPosition FXQBrowserView::navigateFromCurrent(Direction direction) const {
  return current_ ? navigateFrom(current_, direction) : beginPosition();
}

FXQBrowserView::ItemPosition FXQBrowserView::navigateFrom(const FXQTerminal* start, Direction direction) const {
  if (!start) return nullptr;
  const FXRectangle& place = start->getPlace();
  // The state goes from candidate to candidate, and each one that answers true replaces the one
  // before, so the last of them is the answer.
  FXQTerminal::NavigationState state{start->getNavigationRect({0, 0, place.w, place.h}, direction)};
  ItemPosition nearest = nullptr;
  for (const ItemPosition item : getItems()) {
    const bool isCandidate = item != start && item->shown() && isEnabled(*item);
    if (isCandidate && item->evaluateNavigationCandidate(state, direction)) nearest = item;
  }
  return nearest;
}

// What the user does. Whoever hears of it may delete the view.

void FXQBrowserView::chooseTerminal(FXQTerminal& terminal, unsigned reason, std::uint32_t state) {
  if (FXQBrowserItem* item = getItemOf(&terminal)) {
    chooseItem(item, reason, state);
  } else {
    // The browser knows nothing of a heading without an item, so only the cursor of this view
    // moves.
    setCursor(&terminal);
  }
}

void FXQBrowserView::chooseItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state) {
  const FXWatch self(this);
  // The browser and the item are held here because the target hears of the selection at once. It
  // may delete the view, and with it the last references to both.
  const auto browser = browser_;
  const auto chosen = FXQBrowserItemPtr::share(item);
  browser->selectItem(item, reason, state, true);
  if (!self) return;
  if (getOptions() & BROWSERVIEW_OPENS_ITEMS && item->hasChildren()) browser->setOpenedIfDifferent(item, true);
  // Doesn't wait for the browser's update, which reaches the views only after the events that are
  // there.
  if (self) followCurrentItem();
}

long FXQBrowserView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const bool canChoose = isEnabled() && !isDisplayOnly();
  const std::uint32_t code = static_cast<const FXEvent*>(data)->code;
  // When there is no menu to show, the key goes on to the base class like the others.
  if (canChoose && code == KEY_Menu && handle(this, fxSelector(SEL_COMMAND, ID_QUERY_MENU), nullptr)) return 1;
  if (FXQContainerWindow::onKeyPress(sender, selector, data)) return 1;
  // No case has the value 0, so a view that is disabled or only displays ends in the default.
  switch (canChoose ? code : 0) {
    case KEY_Delete:
    case KEY_KP_Delete:
      return browser_->runMenuCommand(FXQBrowser::ID_DELETE, currentItem());
    case KEY_Insert:
    case KEY_KP_Insert:
      return browser_->runMenuCommand(FXQBrowser::ID_INSERT, currentItem());
    default:
      return 0;
  }
}

long FXQBrowserView::onLeftBtnPress(FXObject*, FXSelector, void* data) {
  const FXWatch self(this);
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  if (!self || !isEnabled() || isDisplayOnly()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  FXQTerminal* terminal = findTerminalAt(event.x, event.y);
  // Lent to onCmdActivate(), whose message carries the item and has no room for the modifier keys
  // and the click count. It is valid only during this call and is taken back below.
  event_ = &event;
  long isHandled = 0;
  if (auto* item = dynamic_cast<FXQBrowserViewItem*>(terminal)) {
    const auto kept = FXQBrowserItemPtr::share(item->getItem());
    handle(this, fxSelector(SEL_COMMAND, ID_ACTIVATE), kept.get());
    isHandled = 1;
  } else if (auto* group = dynamic_cast<FXQBrowserViewGroup*>(terminal)) {
    isHandled = handle(this, fxSelector(SEL_COMMAND, ID_ACTIVATE_GROUP), group);
  }
  if (!self) return 1;
  event_ = nullptr;
  // Where each click changes one item, one between the items changes nothing.
  FXQBrowserItem* current = currentItem();
  const bool clears = !isHandled && current && (!terminal || !(browser_->getMode() & FXQBrowser::toggles));
  if (clears) browser_->setInSet(FXQBrowser::selection, current, false, true);
  return 1;
}

// Selects first and reports the click afterwards. The sender has to hold the item, as
// onLeftBtnPress() and onCmdActivateGroup() do, because it is used again after the target has
// heard of the selection.
long FXQBrowserView::onCmdActivate(FXObject*, FXSelector, void* data) {
  const FXWatch self(this);
  auto* item = static_cast<FXQBrowserItem*>(data);
  // Without an event, when the message doesn't come from the mouse, it counts as a single click
  // with no modifier keys.
  const std::uint32_t state = event_ ? event_->state : 0;
  const bool isDouble = event_ && event_->clickCount == 2;
  chooseItem(item, FXQBrowser::byClick, state);
  return self ? handle(this, fxSelector(isDouble ? SEL_DOUBLECLICKED : SEL_CLICKED, 0), item) : 1;
}

// A group without an item can't be chosen by a click.
long FXQBrowserView::onCmdActivateGroup(FXObject*, FXSelector, void* data) {
  const auto item = FXQBrowserItemPtr::share(static_cast<FXQBrowserViewGroup*>(data)->getItem());
  // The 0 tells onLeftBtnPress() that nothing was chosen, and it may then take the current item
  // out of the selection.
  if (!item) return 0;
  handle(this, fxSelector(SEL_COMMAND, ID_ACTIVATE), item.get());
  return 1;
}

long FXQBrowserView::onClicked(FXObject*, FXSelector, void* data) {
  const auto browser = browser_;
  const FXWatch self(this);
  // The target comes first: if it takes the click, the check stays as it is.
  if (tellTarget(SEL_CLICKED, data) || !self) return 1;
  if (!(browser->getMode() & FXQBrowser::clickChecks) || !isItemCheckable(static_cast<FXQBrowserItem*>(data))) return 0;
  return handle(this, fxSelector(SEL_COMMAND, ID_TOGGLE_CHECK), data);
}

long FXQBrowserView::onDoubleClicked(FXObject*, FXSelector, void* data) {
  // Without a target the double click counts as handled; with one, its answer does.
  return getTarget() ? tellTarget(SEL_DOUBLECLICKED, data) : 1;
}

long FXQBrowserView::onCmdToggleCheck(FXObject*, FXSelector, void* data) {
  // Held during the call, since the target hears of the check and may delete the view.
  const auto browser = browser_;
  browser->checkItem(static_cast<FXQBrowserItem*>(data), true, FXQBrowser::toggleCheck);
  return 1;
}

long FXQBrowserView::onCmdToggleGroupCheck(FXObject* sender, FXSelector, void* data) {
  FXQBrowserItem* item = static_cast<FXQBrowserViewGroup*>(data)->getItem();
  return item ? FXQBrowserView::onCmdToggleCheck(sender, 0, item) : 0;
}

long FXQBrowserView::onRightBtnRelease(FXObject*, FXSelector, void* data) {
  const FXWatch self(this);
  setFlag(FLAG_TIP, false);
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  if (!self || !isEnabled() || isDisplayOnly()) return 0;
  const auto& event = *static_cast<const FXEvent*>(data);
  if (const auto item = FXQBrowserItemPtr::share(getItemOf(findTerminalAt(event.x, event.y)))) {
    const auto browser = browser_;
    // A disabled item isn't selected, but the cursor still moves to it and its menu is shown.
    if (isItemEnabled(item.get())) {
      // With A and B selected, a click on B keeps both, so that the menu is about the two. A click
      // on C leaves only C. ensureSelected() wouldn't do that, as it keeps the others where
      // several can be selected.
      if (!browser->isSelected(item.get())) browser->clearSet(FXQBrowser::selection, true);
      browser->ensureSelected(item.get(), true);
      if (!self) return 1;
      if (getOptions() & BROWSERVIEW_OPENS_ITEMS && item->hasChildren()) {
        browser->setOpenedIfDifferent(item.get(), true);
      }
    }
    if (!self) return 1;
    setCursorItem(item.get());
  }
  return handle(this, fxSelector(SEL_COMMAND, ID_QUERY_MENU), data);
}

bool FXQBrowserView::fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item, std::uint32_t) {
  return item && browser_->fillItemMenu(menu, item);
}

FXMenuPane* FXQBrowserView::createItemMenu(FXQBrowserItem* item) {
  menu_ = std::make_unique<FXMenuPane>(this);
  // A pane without entries is dropped, and null sends the caller on to the next kind of menu. The
  // view owns the pane, so the pointer is good only until the next call.
  if (!fillItemMenu(menu_.get(), item, MENU_USUAL)) menu_ = nullptr;
  return menu_.get();
}

// By the pointer with an event, by the current terminal without.
long FXQBrowserView::onQueryMenu(FXObject*, FXSelector, void* data) {
  const auto* event = static_cast<const FXEvent*>(data);
  const FXQTerminal* terminal = event ? findTerminalAt(event->x, event->y) : current_;
  FXPoint place = event ? FXPoint{event->x, event->y} : terminal ? terminal->toWindow({0, 0}) : FXPoint();
  clientToScreen(place.x, place.y);
  FXQBrowserItem* item = getItemOf(terminal);
  FXMenuPane* menu = createItemMenu(item);
  if (!menu) {
    if (browser_->showItemMenu(item, this, place.x, place.y)) return 1;
    // Without one for the item, that of the view.
    menu = item ? createItemMenu(nullptr) : nullptr;
    if (!menu) return 0;
  }
  menu->create();
  menu->popup(place.x, place.y);
  return 1;
}

long FXQBrowserView::onQueryTip(FXObject* sender, FXSelector, void*) {
  int x, y;
  std::uint32_t state;
  getCursorPosition(x, y, state);
  const FXQTerminal* terminal = findTerminalAt(x, y);
  const auto* item = dynamic_cast<const FXQBrowserViewItem*>(terminal);
  Common::WString tip;
  if (item) {
    tip = getItemTip(*item);
  } else if (getItemOf(terminal)) {
    // A heading has no view item to ask, so the browser answers for what it stands for.
    tip = browser_->getItemTip(getItemOf(terminal));
  }
  return tip.empty() ? 0 : sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &tip);
}

long FXQBrowserView::onQueryHelp(FXObject* sender, FXSelector, void* data) {
  return browser_->handle(sender, fxSelector(SEL_UPDATE, FXQBrowser::ID_CURRENT_TEXT), data);
}

long FXQBrowserView::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  // Gives the keys a place to start from. The browser isn't told, so its current item and the
  // selection stay as they are.
  if (!current_) current_ = firstChoice();
  if (current_) current_->update();
  const long answer = FXQContainerWindow::onFocusIn(sender, selector, data);
  if (current_) accessibleFocus(indexOf(current_));
  return answer;
}

long FXQBrowserView::onFocusOut(FXObject* sender, FXSelector selector, void* data) {
  if (current_) current_->update();
  return FXQContainerWindow::onFocusOut(sender, selector, data);
}

// What the browser reports

long FXQBrowserView::onItemStateChanged(FXObject*, FXSelector selector, void* data) {
  FXQTerminal* terminal = findTerminal(static_cast<FXQBrowserItem*>(data));
  if (!terminal) return 0;
  const bool isGroup = dynamic_cast<FXQBrowserViewGroup*>(terminal);
  if (browser_->getLastChange().set == FXQBrowser::checks) {
    // The comparison adds 1 for a check taken away, which gives the id right behind
    // ID_ITEM_CHECKED or ID_GROUP_CHECKED. The ids have to stay in this order; the map sends the
    // whole range to onCheckChanged().
    const unsigned id = (isGroup ? ID_GROUP_CHECKED : ID_ITEM_CHECKED) + (fxSelectorType(selector) == SEL_DESELECTED);
    return handle(this, fxSelector(SEL_COMMAND, id), terminal);
  }
  FXQBrowserView::onCheckChanged(this, 0, terminal);
  return 0;
}

long FXQBrowserView::onCheckChanged(FXObject*, FXSelector, void* data) {
  auto* terminal = static_cast<FXQTerminal*>(data);
  terminal->update();
  // Screen readers say the item again, with its new state.
  if (terminal == current_ && hasFocus()) accessibleFocus(indexOf(terminal));
  return 1;
}

// An item that doesn't know what it lies in is taken at its word.
bool FXQBrowserView::liesInDisplayed(const FXQBrowserItem& item) const {
  const FXQBrowserItem* shown = displayedParent_ ? displayedParent_.get() : browser_->getRoot();
  const FXQBrowserItemPtr parent = shown ? item.getParent() : nullptr;
  // If folder A is shown and a file lies in B inside A, its parent B isn't A, so it belongs here
  // only in a recursive view.
  return !parent || shown->equals(parent.get()) || (isRecursive() && shown->compare(*parent) == FXQBrowserItem::inside);
}

long FXQBrowserView::onItemInserted(FXObject*, FXSelector, void* data) {
  const auto item = FXQBrowserItemPtr::share(static_cast<FXQBrowserItem*>(data));
  // Leaves out what lies elsewhere, what is hidden or serves as a heading, and what is shown
  // already, so that a second report adds no second entry.
  if (!liesInDisplayed(*item) || !acceptsItem(*item) || findTerminal(item.get())) return 0;
  FXQBrowserViewItem* shown = insertItem(item);
  if (created()) shown->create();
  itemsInserted();
  if (isSortingEnabled()) sortItems();
  return 0;
}

long FXQBrowserView::onItemDeleted(FXObject*, FXSelector, void* data) {
  const auto item = FXQBrowserItemPtr::share(static_cast<FXQBrowserItem*>(data));
  const auto goesWithIt = [&](const FXQBrowserItem* other) {
    // True for the deleted item itself and for all below it.
    return other && item->compare(*other) != FXQBrowserItem::unrelated;
  };
  // If what the view shows is gone with the item, there is no terminal worth removing one by one.
  // The view forgets its parent and lists again at the next refresh.
  if (goesWithIt(getDisplayedParent())) {
    setDisplayedParentQuiet(nullptr);
    current_ = nullptr;
    browser_->setCurrentIfDifferent(nullptr, true);
    // Null opens the root, so that the new listing doesn't start from something that was deleted.
    if (goesWithIt(browser_->getOpenedItem())) browser_->setOpenedItem(nullptr, true);
    addRefreshFlags(FXQBrowser::itemsListed | FXQBrowser::itemsChanged);
    return 0;
  }
  FXQTerminal* terminal = findTerminal(item.get());
  if (!terminal) return 0;
  // A group takes its items with it, so the cursor is cleared also when it stands on one of them.
  if (current_ && (current_ == terminal || current_->getParent() == terminal)) current_ = nullptr;
  terminal->setParent(nullptr);
  return 0;
}

long FXQBrowserView::onItemReplaced(FXObject*, FXSelector, void* data) {
  // Found by what it stands for, so a new handle leads to the terminal of the old one, which keeps
  // its own and is read again.
  FXQTerminal* terminal = findTerminal(static_cast<FXQBrowserItem*>(data));
  if (auto* item = dynamic_cast<FXQBrowserViewItem*>(terminal)) {
    updateItem(*item);
  } else if (terminal) {
    updateGroup(static_cast<FXQBrowserViewGroup&>(*terminal));
  }
  if (terminal) terminal->update();
  return 0;
}

// Screen readers

FXAccessibleItem FXQBrowserView::accessibleTerminal(const FXQTerminal& terminal) const {
  const FXQBrowserItem* item = getItemOf(&terminal);
  const auto* shown = dynamic_cast<const FXQBrowserViewItem*>(&terminal);
  FXAccessibleItem out;
  const FXRectangle place = terminal.getPlaceInWindow();
  out.x = place.x;
  out.y = place.y;
  out.width = place.w;
  out.height = place.h;
  out.focused = isFocused(terminal);
  // A heading without an item has only its place and the focus to report.
  if (!item) return out;
  out.text = shown ? getItemText(*shown) : browser_->getItemText(item);
  out.enabled = isItemEnabled(item);
  out.selectable = !isDisplayOnly() && out.enabled;
  // A check counts as selected here, and so does a partial one: unchecked is 0, the other two
  // states are 1 and 2.
  out.selected = isItemSelected(item) || getItemCheckState(item);
  return out;
}

FXAccessibleItem FXQBrowserView::accessibleItem(int index) const {
  const auto& stops = getStops();
  // The index counts stops, as indexOf() does. One out of range, such as -1, gets an empty answer.
  return index >= 0 && index < static_cast<int>(stops.size()) ? accessibleTerminal(*stops[index]) : FXAccessibleItem();
}

void FXQBrowserView::accessiblePress(int index) {
  const auto& stops = getStops();
  if (index >= 0 && index < static_cast<int>(stops.size()) && !isDisplayOnly()) {
    // Selects like a click without modifier keys, but sends no SEL_CLICKED, so the check doesn't
    // change with it.
    chooseTerminal(*stops[index], FXQBrowser::byClick, 0);
  }
}
