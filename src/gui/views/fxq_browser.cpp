/*
 * Keeps the state of a tree of items for the views that show it: the current and the opened item,
 * and sets of items such as the selected, checked and disabled ones. setInSet() and removeFrom()
 * alter a set under its lock and then let tell() inform the target and the views. scheduleUpdate()
 * gathers flags in pendingUpdates_, and a chore later hands them to update(), which drops vanished
 * items and notifies the views. Handlers may change the browser while they are being told, so
 * methods hold counted references across such calls.
 */
#include "gui/views/fxq_browser.h"

#include <algorithm>
#include <set>

#include "gui/frame/fx_quorvex_app.h"
#include "gui/views/fxq_preview.h"
#include "platform/toolkit/fx_menu.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_wstring.h"
#include "texts/lists.h"

namespace {

std::set<FXQBrowser*>& allBrowsers() {
  static std::set<FXQBrowser*> browsers;
  return browsers;
}

}  // namespace

constexpr FXMapEntry browserMap[] = {
    fxMap<&FXQBrowser::onCurrentSelected>(SEL_SELECTED, 0),
    fxMap<&FXQBrowser::onCurrentDeselected>(SEL_DESELECTED, 0),
    fxMap<&FXQBrowser::onCmdSelect>(SEL_COMMAND, FXQBrowser::ID_SELECT),
    fxMap<&FXQBrowser::onCmdDeselect>(SEL_DESELECTED, FXQBrowser::ID_DESELECT),
    fxMap<&FXQBrowser::onQueryText>(SEL_UPDATE, FXQBrowser::ID_CURRENT_TEXT, FXQBrowser::ID_CURRENT_TIP),
    fxMap<&FXQBrowser::onUpdateChore>(SEL_CHORE, FXQBrowser::ID_UPDATE_CHORE),
    fxMap<&FXQBrowser::onDocumentChanged>(SEL_CHANGED, ID_DOCUMENT),
    fxMap<&FXQBrowser::onItemsChanged>(SEL_INSERTED, ID_DOCUMENT),
    fxMap<&FXQBrowser::onItemsChanged>(SEL_DELETED, ID_DOCUMENT),
};
FXIMPLEMENT_ABSTRACT(FXQBrowserItem, FXObject, {})
FXIMPLEMENT(FXQBrowser, FXQDocument, browserMap)

FXQBrowser::FXQBrowser() { allBrowsers().insert(this); }

FXQBrowser::~FXQBrowser() { allBrowsers().erase(this); }

// Gives an iterator that already stands on the first child, or null when there is none; null as
// the parent means the root. An item that turns out to be empty is silently noted in childless, a
// mark that update() wipes when items were listed or changed.
std::unique_ptr<FXQBrowserIterator> FXQBrowser::getChildren(FXQBrowserItem* parent) {
  FXQBrowserItem* item = parent ? parent : root_.get();
  if (!item || !isExpandable(item) || !mayHaveChildren(item)) return nullptr;
  auto iterator = createIterator(item);
  if (iterator && iterator->begin()) return iterator;
  setItemState(childless, item, true, false);
  return nullptr;
}

// Goes down level by level: children that don't contain the item are skipped, and the first one
// that does becomes the next parent. For /a/b/c, when /a is listed but /a/b isn't, the result is
// /a. When no child contains the item, it is the starting point itself.
FXQBrowserItemPtr FXQBrowser::findDeepest(FXQBrowserItem* from, const FXQBrowserItem* item) {
  auto deepest = FXQBrowserItemPtr::share(from);
  for (auto child = getChildren(from); child && child->valid();) {
    const FXQBrowserItemPtr at = child->current();
    if (at->compare(*item) != FXQBrowserItem::inside) {
      child->next();
      continue;
    }
    deepest = at;
    child = getChildren(at.get());
  }
  return deepest;
}

FXIcon* FXQBrowser::loadIconByName(std::string_view name, std::uint32_t options) const {
  return FXApp::instance()->loadIconByName(name, options);
}

FXQBrowser::PreviewFactory FXQBrowser::getPreviewFactory(const FXQBrowserItem*) const {
  return FXQSimplePreview::createSimplePreview;
}

int FXQBrowser::compareItems(const FXQBrowserItem*, Common::WStringView textOfA, const FXQBrowserItem*,
                             Common::WStringView textOfB) const {
  return FXWString::caseCompare(textOfA, textOfB);
}

bool FXQBrowser::fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item) {
  if (!menuTarget_ || !menuTarget_->handle(this, fxSelector(SEL_UPDATE, ID_CHECK_ITEM), item)) return false;
  auto* command = new FXMenuCommand(menu, catalogueTexts[Text::checkItem], loadIconByName("menu_check"),
                                    menuTarget_.get(), ID_CHECK_ITEM);
  menuItem_ = FXQBrowserItemPtr::share(item);
  command->setData(item);
  return true;
}

bool FXQBrowser::runMenuCommand(MenuCommand command, FXQBrowserItem* item) {
  const auto keep = FXQBrowserItemPtr::share(item);
  // The target is asked by SEL_UPDATE first, and SEL_COMMAND follows only when the answer isn't 0.
  // Either handler may drop the item, hence the reference above.
  if (!menuTarget_ || !menuTarget_->handle(this, fxSelector(SEL_UPDATE, command), item)) return false;
  menuTarget_->handle(this, fxSelector(SEL_COMMAND, command), item);
  return true;
}

FXQBrowserItem* FXQBrowser::setCurrentItem(FXQBrowserItem* item, bool notify, std::uint32_t updates) {
  current_ = FXQBrowserItemPtr::share(item);
  if (notify) {
    // setCount stands for no set at all: tell() then informs the target but not the views, which
    // learn of the change by the update.
    tell({current_, setCount, newCurrent}, current_);
    scheduleUpdate(updates);
  }
  // A handler may have chosen another item meanwhile, so this need not be the one passed in.
  return current_.get();
}

FXQBrowserItem* FXQBrowser::setCurrentIfDifferent(FXQBrowserItem* item, bool notify) {
  return fxSameItem(current_.get(), item) ? current_.get() : setCurrentItem(item, notify);
}

void FXQBrowser::setOpenedItem(FXQBrowserItem* item, bool notify) {
  opened_ = FXQBrowserItemPtr::share(item);
  if (!notify) return;
  tell({current_, setCount, newOpened}, opened_);
  scheduleUpdate(currentChanged);
}

void FXQBrowser::setOpenedIfDifferent(FXQBrowserItem* item, bool notify) {
  if (!fxSameItem(opened_.get(), item)) setOpenedItem(item, notify);
}

bool FXQBrowser::selectItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state, bool notify) {
  if (!isEnabled(item)) return false;
  const auto keep = FXQBrowserItemPtr::share(item);
  if (!setCurrentIfDifferent(item, notify)) return false;
  if (mode_ & toggles) {
    if (reason == byClick || reason == bySpaceBar) setInSet(selection, item, !isSelected(item), notify);
    return true;
  }
  // When extending, a plain click drops the other items, and Shift or Control keeps them.
  // Otherwise they go in the modes singleItem and selectsItem. The item itself is spared below, so
  // that one already selected isn't reported as removed and added again.
  const bool keepsOthers = mode_ & extends ? state & (SHIFTMASK | CONTROLMASK) : !(mode_ & (singleItem | selectsItem));
  if (!keepsOthers) removeFrom(selection, notify, [&](const FXQBrowserItem& other) { return !other.equals(item); });
  if (mode_ & (selectsItem | extends)) setInSet(selection, item, true, notify);
  return true;
}

// Unlike selectItem() it takes no account of keys and never switches an item off, so a second call
// leaves the item selected.
bool FXQBrowser::ensureSelected(FXQBrowserItem* item, bool notify) {
  if (!isEnabled(item)) return false;
  const auto keep = FXQBrowserItemPtr::share(item);
  if (!setCurrentIfDifferent(item, notify)) return false;
  if (!(mode_ & (toggles | extends))) {
    removeFrom(selection, notify, [&](const FXQBrowserItem& other) { return !other.equals(item); });
  }
  setInSet(selection, item, true, notify);
  return true;
}

bool FXQBrowser::checkItem(FXQBrowserItem* item, bool notify, CheckAction action) {
  if (!isEnabled(item)) return false;
  const auto keep = FXQBrowserItemPtr::share(item);
  // A partly checked item doesn't count as checked, so toggling turns it fully on.
  const bool on = action == toggleCheck ? getCheckState(item) != checked : action == check;
  if (on && mode_ & singleItem) {
    removeFrom(checks, notify, [&](const FXQBrowserItem& other) { return !other.equals(item); });
  }
  if (mode_ & checksTree) {
    // What was said about the items below is void, and what the items above say needn't be said again.
    const auto isBelow = [&](const FXQBrowserItem& other) { return item->compare(other) == FXQBrowserItem::inside; };
    removeFrom(checks, true, isBelow);
    removeFrom(checkExclusions, true, isBelow);
    // Say A is checked and A/b gets unchecked: b is covered, so it goes into checkExclusions.
    // Checking b again takes the exclusion away and adds nothing to checks, as A already covers
    // it.
    const bool covered = isCheckedFromAbove(item);
    setInSet(checkExclusions, item, !on && covered, notify);
    setItemState(checks, item, on && !covered, notify);
  } else {
    setItemState(checks, item, on, notify);
  }
  if (notify) scheduleUpdate(checksChanged);
  return true;
}

bool FXQBrowser::clickItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state, bool notify) {
  return clickSet_ == checks ? checkItem(item, notify, toggleCheck) : selectItem(item, reason, state, notify);
}

FXQBrowser::CheckState FXQBrowser::getCheckState(const FXQBrowserItem* item) const {
  const bool isOn = contains(checks, item);
  if (!(mode_ & checksTree)) return isOn ? checked : unchecked;
  const bool isChecked = isOn || (!contains(checkExclusions, item) && isCheckedFromAbove(item));
  // An item is mixed when something below it says the opposite: an exclusion below a checked one,
  // or a check below an unchecked one.
  const Set opposite = isChecked ? checkExclusions : checks;
  const std::scoped_lock lock(locks_[opposite]);
  const bool isMixed = std::ranges::any_of(
      sets_[opposite], [&](const auto& other) { return item->compare(*other) == FXQBrowserItem::inside; });
  return isMixed ? partlyChecked : isChecked ? checked : unchecked;
}

// The nearest entry from above counts. With A checked and A/b excluded, A/b/c is off, since the
// exclusion lies inside A. If A/b/c is checked again, A/b/c/d is on, because the exclusion is not
// inside that nearer check.
bool FXQBrowser::isCheckedFromAbove(const FXQBrowserItem* item) const {
  const FXQBrowserItem* top = findAbove(checks, item);
  const FXQBrowserItem* exclusion = findAbove(checkExclusions, item);
  return top && !(exclusion && top->compare(*exclusion) == FXQBrowserItem::inside);
}

const FXQBrowserItem* FXQBrowser::findAbove(Set set, const FXQBrowserItem* item) const {
  const std::scoped_lock lock(locks_[set]);
  const FXQBrowserItem* nearest = nullptr;
  for (const FXQBrowserItemPtr& other : sets_[set]) {
    if (other->compare(*item) != FXQBrowserItem::inside) continue;
    // Whatever gets here contains the item, so the candidates lie in one chain, and the innermost
    // is the nearest. The pointer returned still belongs to the set.
    if (!nearest || nearest->compare(*other) == FXQBrowserItem::inside) nearest = other.get();
  }
  return nearest;
}

bool FXQBrowser::contains(Set set, const FXQBrowserItem* item) const {
  const std::scoped_lock lock(locks_[set]);
  return std::ranges::any_of(sets_[set], [&](const auto& other) { return other->equals(item); });
}

// For checks this also counts items that are covered from above or partly checked, not just those
// stored in the set.
bool FXQBrowser::isInSet(Set set, const FXQBrowserItem* item) const {
  return set == checks ? getCheckState(item) != unchecked : contains(set, item);
}

void FXQBrowser::setInSet(Set set, FXQBrowserItem* item, bool on, bool notify) {
  // What is known to have no children shows nowhere.
  if (set != childless) scheduleUpdate(setsChanged);
  if (!on) return removeFrom(set, notify, [&](const FXQBrowserItem& other) { return other.equals(item); });
  const auto kept = FXQBrowserItemPtr::share(item);
  {
    const std::scoped_lock lock(locks_[set]);
    // contains() locks the same mutex again, so the locks must be recursive. An item that is in
    // the set already is neither added twice nor told.
    if (contains(set, item)) return;
    sets_[set].push_back(kept);
  }
  if (notify) tell({kept, set, added}, kept);
}

void FXQBrowser::clearSet(Set set, bool notify) {
  removeFrom(set, notify, [](const FXQBrowserItem&) { return true; });
}

// The items leave the set before anybody hears of it: a handler may look into it or change it.
void FXQBrowser::removeFrom(Set set, bool notify, const std::function<bool(const FXQBrowserItem&)>& which) {
  Items taken;
  {
    const std::scoped_lock lock(locks_[set]);
    Items& items = sets_[set];
    // Stable, so the items that stay keep their order. Those that go live on in taken until the
    // messages are out, which are sent after the lock is released.
    const auto gone =
        std::stable_partition(items.begin(), items.end(), [&](const auto& item) { return !which(*item); });
    taken.assign(gone, items.end());
    items.erase(gone, items.end());
  }
  if (!notify) return;
  for (const FXQBrowserItemPtr& item : taken) tell({item, set, removed}, item);
}

void FXQBrowser::setItemEnabled(FXQBrowserItem* item, bool enabled, bool notify) {
  if (enabled != contains(disabled, item)) return;
  const auto keep = FXQBrowserItemPtr::share(item);
  // One message says both that it can't be chosen and that it isn't any more.
  const bool isTold = notify && (enabled || !isSelected(item));
  // Comes after isTold is worked out, which needs the old selection. Disabling a selected item
  // thus tells of the lost selection alone; disabling another one tells of the disabling.
  if (!enabled) setInSet(selection, item, false, notify);
  setInSet(disabled, item, !enabled, isTold);
  if (notify) scheduleUpdate(itemsChanged);
}

void FXQBrowser::setMode(std::uint32_t mode) {
  if (mode == mode_) return;
  mode_ = mode;
  // Emptied silently first, so the click below starts from nothing; in a toggling mode it
  // therefore turns the current item on.
  clearSet(selection, false);
  if (current_) selectItem(current_.get(), byClick, 0, true);
}

void FXQBrowser::setTarget(FXObject* target, unsigned message) {
  target_ = target;
  message_ = message;
}

// A handler may cause further changes, and so replace the record.
void FXQBrowser::tell(Change change, FXQBrowserItemPtr data) {
  const auto keep = Processor::CountedPtr<FXQBrowser>::share(this);
  lastChange_ = change;
  if (target_) target_->handle(this, fxSelector(SEL_CHANGED, message_), data.get());
  if (change.set == setCount) return;
  lastChange_ = change;
  notifyViews(change.kind == added ? SEL_SELECTED : SEL_DESELECTED, change.item.get());
  scheduleUpdate(setsChanged);
}

bool FXQBrowser::scheduleUpdate(std::uint32_t updates) {
  // Requests add up until the chore runs, so many changes in a row can end in one update.
  pendingUpdates_ |= updates;
  return FXQuorvexApp::instance()->postChore(this, ID_UPDATE_CHORE, 0, true);
}

void FXQBrowser::scheduleUpdateAll(std::uint32_t updates) {
  for (FXQBrowser* browser : allBrowsers()) browser->scheduleUpdate(updates);
}

void FXQBrowser::refreshViews() {
  notifyViews(SEL_CHANGED, fxData(allRefreshed));
  FXApp::instance()->forceRefresh();
}

// What others ask for by message

long FXQBrowser::onCurrentSelected(FXObject*, FXSelector, void* data) {
  setCurrentIfDifferent(static_cast<FXQBrowserItem*>(data), false);
  if (!current_) return 0;
  const FXQBrowserItemPtr item = current_;
  if (mode_ & (selectsItem | extends)) setInSet(selection, item.get(), true, true);
  scheduleUpdate(currentChanged);
  return 0;
}

long FXQBrowser::onCurrentDeselected(FXObject*, FXSelector, void* data) {
  if (!current_ || current_->equals(static_cast<FXQBrowserItem*>(data))) return 0;
  setCurrentItem(nullptr, false);
  scheduleUpdate(currentChanged);
  return 0;
}

long FXQBrowser::onCmdSelect(FXObject*, FXSelector, void* data) {
  auto* item = static_cast<FXQBrowserItem*>(data);
  if (!isEnabled(item)) return 1;
  setInSet(selection, item, true, false);
  // The target isn't told here. The record is written before the views are notified, so that it
  // already fits when they look at it.
  lastChange_ = {FXQBrowserItemPtr::share(item), selection, added};
  notifyViews(SEL_SELECTED, item);
  return 1;
}

long FXQBrowser::onCmdDeselect(FXObject*, FXSelector, void* data) {
  const auto item = FXQBrowserItemPtr::share(static_cast<FXQBrowserItem*>(data));
  setInSet(selection, item.get(), false, false);
  lastChange_ = {item, selection, removed};
  notifyViews(SEL_DESELECTED, item.get());
  return 1;
}

long FXQBrowser::onQueryText(FXObject* sender, FXSelector selector, void*) {
  if (!current_ || !sender) return 0;
  Common::WString text =
      fxSelectorId(selector) == ID_CURRENT_TIP ? getItemTip(current_.get()) : getItemText(current_.get());
  // The sender gets the address of a local string, valid during this call only.
  sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
  return 1;
}

// A browser may be a view of another document.
long FXQBrowser::onDocumentChanged(FXObject*, FXSelector, void* data) {
  scheduleUpdate(static_cast<std::uint32_t>(fxValue(data)));
  return 1;
}

long FXQBrowser::onItemsChanged(FXObject*, FXSelector selector, void* data) {
  notifyViews(fxSelectorType(selector), data);
  return 1;
}

long FXQBrowser::onUpdateChore(FXObject*, FXSelector, void* data) {
  // Taken and reset in one step, so that what is asked for during the update waits for the next
  // one instead of getting lost.
  update(pendingUpdates_.exchange(0) | static_cast<std::uint32_t>(fxValue(data)));
  return 1;
}

void FXQBrowser::update(std::uint32_t updates) {
  // The order matters: marks of missing children go first, then the vanished items, and the views
  // hear of it when both are done. keepsGone leaves vanished items in place.
  if (updates & (itemsListed | itemsChanged)) clearSet(childless, false);
  if (updates & itemsGone && !(updates & keepsGone)) dropGoneItems();
  notifyViews(SEL_CHANGED, fxData(updates));
  FXApp::instance()->refresh();
}

void FXQBrowser::dropGoneItems() {
  Items there{root_};
  // Breadth first over a list that grows while it is read, hence the index and the copied pointer:
  // push_back() may move the elements.
  for (std::size_t i = 0; i < there.size(); ++i) {
    const FXQBrowserItemPtr parent = there[i];
    if (i > 0 && !parent->hasChildren()) continue;
    for (const auto child = getChildren(parent.get()); child && child->valid(); child->next()) {
      there.push_back(child->current());
    }
  }
  // What stays is replaced by what was just listed, which may know more.
  const auto renew = [&](FXQBrowserItemPtr& item) {
    const auto found =
        std::ranges::find_if(there, [&](const auto& other) { return fxSameItem(other.get(), item.get()); });
    if (found != there.end()) item = *found;
    return found != there.end();
  };
  if (opened_ && !renew(opened_)) setOpenedItem(nullptr, true);
  if (current_ && !renew(current_)) setCurrentItem(nullptr, true);
  for (unsigned set = 0; set < setCount; ++set) {
    // Collected under the lock and removed after it, because the removal is told to handlers and
    // would upset the loop over the set.
    Items gone;
    {
      const std::scoped_lock lock(locks_[set]);
      for (FXQBrowserItemPtr& item : sets_[set]) {
        if (!renew(item)) gone.push_back(item);
      }
    }
    for (const FXQBrowserItemPtr& item : gone) setItemState(static_cast<Set>(set), item.get(), false, true);
  }
}
