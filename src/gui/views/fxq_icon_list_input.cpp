// What the user does in an icon list: keys, clicks, menus, check boxes and editing.
#include <algorithm>

#include "gui/views/fxq_choose_details_dialog.h"
#include "gui/views/fxq_icon_list.h"
#include "platform/toolkit/fx_menu.h"
#include "texts/lists.h"
#include "texts/menus.h"

using List = FXQIconList;

// Turns input into changes of the list and of its browser. The table routes each message to a
// handler; many of them finish by sending a further command to the list itself, so a key, a click
// and a menu entry end in the same code. Keys move a cursor over the stops, headings and items
// alike, while the pointer is followed by hotItem_ and hotGroup_. An edit lasts as long as
// editItem_ is set. Handlers that call the target or the browser may see items replaced or the
// list destroyed, which is why they hold counted pointers and ask an FXWatch before they touch
// members again.
constexpr FXMapEntry iconListMap[] = {
    fxMap<&List::onHeaderClick>(SEL_COMMAND, List::ID_HEADER),
    fxMap<&List::onHeaderChanged>(SEL_CHANGED, List::ID_HEADER),
    fxMap<&List::onColumnShown>(SEL_INSERTED, List::ID_HEADER),
    fxMap<&List::onColumnShown>(SEL_DELETED, List::ID_HEADER),
    fxMap<&List::onHeaderUpdate>(SEL_UPDATE, List::ID_HEADER),
    fxMap<&List::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&List::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&List::onUpdStyle>(SEL_UPDATE, List::ID_FIRST_STYLE, List::ID_LAST_STYLE),
    fxMap<&List::onCmdStyle>(SEL_COMMAND, List::ID_FIRST_STYLE, List::ID_LAST_STYLE),
    fxMap<&List::onUpdSort>(SEL_UPDATE, List::ID_SORT, List::ID_LAST_SORT),
    fxMap<&List::onCmdSort>(SEL_COMMAND, List::ID_SORT, List::ID_LAST_SORT),
    fxMap<&List::onUpdGroup>(SEL_UPDATE, List::ID_GROUP, List::ID_LAST_GROUP),
    fxMap<&List::onCmdGroup>(SEL_COMMAND, List::ID_GROUP, List::ID_LAST_GROUP),
    fxMap<&List::onCmdSortMenu>(SEL_COMMAND, List::ID_SORT_MENU),
    fxMap<&List::onCmdChooseColumns>(SEL_COMMAND, List::ID_CHOOSE_COLUMNS),
    fxMap<&List::onCmdRefresh>(SEL_COMMAND, List::ID_REFRESH),
    fxMap<&List::onDisplayChanged>(SEL_DISPLAY_CHANGED, 0),
    fxMap<&List::onSettingChanged>(SEL_SETTING_CHANGED, 0),
    fxMap<&List::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&List::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&List::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&List::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&List::onMotion>(SEL_MOTION, 0),
    fxMap<&List::onLeave>(SEL_LEAVE, 0),
    fxMap<&List::onFocusSelf>(SEL_FOCUS_SELF, 0),
    fxMap<&List::onItemStateChanged>(SEL_SELECTED, ID_DOCUMENT),
    fxMap<&List::onItemStateChanged>(SEL_DESELECTED, ID_DOCUMENT),
    fxMap<&List::onItemDeleted>(SEL_DELETED, ID_DOCUMENT),
    fxMap<&List::onCmdToggleCollapse>(SEL_COMMAND, List::ID_TOGGLE_COLLAPSE),
    fxMap<&List::onClicked>(SEL_CLICKED, 0),
    fxMap<&List::onGroupAnimates>(SEL_COLLAPSED, 0),
    fxMap<&List::onGroupAnimates>(SEL_EXPANDED, 0),
    fxMap<&List::onAnimate>(SEL_TIMEOUT, List::ID_ANIMATE),
    fxMap<&List::onCmdMarkAll>(SEL_COMMAND, List::ID_MARK_ALL, List::ID_UNMARK_ALL),
    fxMap<&List::onSwallow>(SEL_UPDATE, List::ID_MARK_ALL, List::ID_UNMARK_ALL),
    fxMap<&List::onEditChanged>(SEL_CHANGED, List::ID_EDIT),
    fxMap<&List::onEditChanged>(SEL_CONFIGURE, List::ID_EDIT),
    fxMap<&List::onEditKey>(SEL_KEYPRESS, List::ID_EDIT),
    fxMap<&List::onCmdEditDone>(SEL_COMMAND, List::ID_EDIT_DONE),
    fxMap<&List::onCmdToggleGroupCheck>(SEL_COMMAND, List::ID_TOGGLE_GROUP_CHECK),
    fxMap<&List::onCmdActivate>(SEL_COMMAND, List::ID_ACTIVATE),
    fxMap<&List::onCmdActivateGroup>(SEL_COMMAND, List::ID_ACTIVATE_GROUP),
    fxMap<&List::onItemChecked>(SEL_COMMAND, List::ID_ITEM_CHECKED, List::ID_ITEM_UNCHECKED),
    fxMap<&List::onCmdCheckGroup>(SEL_COMMAND, List::ID_GROUP_CHECKED, List::ID_GROUP_UNCHECKED),
    fxMap<&List::onQueryHelp>(SEL_UPDATE, ID_QUERY_HELP),
    fxMap<&List::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
};
FXIMPLEMENT(FXQIconList, FXQBrowserView, iconListMap)

// The header

long FXQIconList::onHeaderClick(FXObject*, FXSelector, void* data) {
  // The message carries the place of the column in the header, not its identifier. getColumnInfo()
  // takes places; findColumn() turns an identifier into one.
  FXQColumnInfo& column = header_->getColumnInfo(static_cast<int>(fxValue(data)));
  if (column.has(FXQColumnInfo::SORTABLE)) sortByColumn(column);
  return 1;
}

long FXQIconList::onHeaderChanged(FXObject*, FXSelector, void* data) {
  // The value -1 stands for no column: the header asks for the dialog in which columns are chosen.
  // With any other value the cells are measured again before the list, whose layout builds on
  // theirs.
  if (fxValue(data) == -1) return handle(this, fxSelector(SEL_COMMAND, ID_CHOOSE_COLUMNS), nullptr);
  for (FXQIconGroup* group : iconGroups()) group->recalcAll();
  recalc();
  return 1;
}

long FXQIconList::onColumnShown(FXObject*, FXSelector, void* data) {
  const std::uint32_t column = header_->getColumnInfo(static_cast<int>(fxValue(data))).id;
  for (FXQIconGroup* group : iconGroups()) group->columnChanged(column);
  // -1 is also the value that the member starts with, so no width counts as fitted already and the
  // columns can share out the room anew.
  fittedWidth_ = -1;
  recalc();
  settingsChanged();
  return 1;
}

long FXQIconList::onHeaderUpdate(FXObject*, FXSelector, void*) {
  using Arrow = FXHeaderItem::Arrow;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    // A column can be the sort column and still have the order 0; it gets no arrow then. Otherwise
    // descending points up and ascending points down.
    const bool isSorted = isSortingEnabled() && column.id == getSortColumn() && column.sortOrder != 0;
    header_->setArrowDir(i, !isSorted ? Arrow::none : column.sortOrder == descending ? Arrow::up : Arrow::down);
  }
  return 1;
}

// Keys

FXQTerminal* FXQIconList::nextStop(FXQTerminal* from, int step) const {
  const auto& stops = getStops();
  const int count = static_cast<int>(stops.size());
  const auto found = std::ranges::find(stops, from);
  // A start that is null or no longer among the stops counts as lying just outside the end where
  // the walk begins. With 5 stops, step 1 starts at -1 and looks at 0 first; step -1 starts at 5
  // and looks at 4 first. Home and End rely on this by passing null.
  const int start = found != stops.end() ? static_cast<int>(found - stops.begin()) : step > 0 ? -1 : count;
  for (int i = start + step; i >= 0 && i < count; i += step) {
    const FXQBrowserItem* item = getItemOf(stops[i]);
    const auto* heading = dynamic_cast<const FXQIconGroup*>(stops[i]);
    // A heading is judged by its own group, an item by the group that holds it. The parent of an
    // item is therefore taken to be an FXQIconGroup without a check.
    const auto* group = heading ? heading : static_cast<const FXQIconGroup*>(stops[i]->getParent());
    // The heading of a collapsed group remains a stop, or the keys could never open it again; only
    // its items drop out. A heading without an item has nothing that could be disabled, so it can
    // be chosen as well.
    const bool isOut = group->isFoldedAway() || (!heading && group->isCollapsed());
    if (!isOut && (!item || isItemEnabled(item))) return stops[i];
  }
  return nullptr;
}

FXQTerminal* FXQIconList::stopForKey(std::uint32_t key) const {
  FXQTerminal* current = getCurrent();
  // Goes as far as the current stop and the new one fit into the view together. With room for 100,
  // rows 20 high and the current one at 0, the row at 80 is still taken, since 80 is not more than
  // 100 - 20; the row at 100 ends the walk. The room leaves out the top margin, which the items
  // can't use.
  const auto page = [&](int step) {
    FXQTerminal* last = nullptr;
    const int room = const_cast<FXQIconList*>(this)->getViewportHeight() - getTopMargin();
    const FXRectangle from = current ? current->getPlaceInWindow() : FXRectangle();
    for (FXQTerminal* stop = nextStop(current, step); stop; stop = nextStop(stop, step)) {
      const FXRectangle to = stop->getPlaceInWindow();
      // Without the test of last, a stop higher than the view would end the walk at once and the
      // key would do nothing. In a grid the walk likewise goes on past the page until something in
      // the same column is found.
      if (std::abs(to.y - from.y) > room - to.h && last) break;
      // Icons stay in their column.
      if (!isGrid() || !current || (to.x < from.x + from.w && from.x < to.x + to.w)) last = stop;
    }
    return last;
  };
  const auto move = [&](Direction direction, int step) {
    // Only items in a grid have neighbours in four directions. From a heading, or in rows, each
    // direction is simply a step forwards or backwards through the stops.
    if (!isGrid() || dynamic_cast<FXQBrowserViewGroup*>(current)) return nextStop(current, step);
    FXQTerminal* next = current ? navigateFromCurrent(direction) : nullptr;
    // Left and right stop at the edge of the grid. Up and down go on to look for a way out of the
    // group.
    if (next || direction == Direction::left || direction == Direction::right) return next;
    // Above and below a group are the headings, and not what lies beside the item.
    next = nextStop(current, step);
    while (next && current && next->getParent() == current->getParent()) next = nextStop(next, step);
    return next;
  };
  switch (key) {
    case KEY_Home:
    case KEY_KP_Home:
      return nextStop(nullptr, 1);
    case KEY_End:
    case KEY_KP_End:
      return nextStop(nullptr, -1);
    case KEY_Left:
    case KEY_KP_Left:
      return move(Direction::left, -1);
    case KEY_Right:
    case KEY_KP_Right:
      return move(Direction::right, 1);
    case KEY_Up:
    case KEY_KP_Up:
      return move(Direction::up, -1);
    case KEY_Down:
    case KEY_KP_Down:
      return move(Direction::down, 1);
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      return page(-1);
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      return page(1);
    default:
      return nullptr;
  }
}

bool FXQIconList::scrollByKey(std::uint32_t key) {
  const int line = std::max(horizontalScrollBar()->getLine(), 1), width = getViewportWidth();
  // At least 1, so that a page key still has a direction when the margin takes up the whole view.
  const int height = std::max(getViewportHeight() - getTopMargin(), 1);
  int dx = 0, dy = 0;
  switch (key) {
    case KEY_Left:
    case KEY_KP_Left:
      // Positions fall below zero as the view moves right or down, so Left and Up add and Right
      // and Down subtract. Where nothing can be chosen, the arrows go a whole view at a time;
      // otherwise Left and Right go one line.
      dx = isDisplayOnly() ? width : line;
      break;
    case KEY_Right:
    case KEY_KP_Right:
      dx = isDisplayOnly() ? -width : -line;
      break;
    case KEY_Up:
    case KEY_KP_Up:
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      dy = height;
      break;
    case KEY_Down:
    case KEY_KP_Down:
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      dy = -height;
      break;
    default:
      return false;
  }
  setPosition(getXPosition() + dx, getYPosition() + dy);
  return true;
}

// The space bar does what a click on the check box does, where there is one.
bool FXQIconList::pressSpace(std::uint32_t state) {
  const auto browser = getBrowser();
  if (auto* group = dynamic_cast<FXQIconGroup*>(getCurrent())) {
    // A heading answers with its check box if groups have them, and by opening or closing if not.
    const bool isCheck = getOptions() & ICONLIST_GROUP_CHECKS;
    const unsigned id = isCheck ? unsigned{ID_TOGGLE_GROUP_CHECK} : unsigned{ID_TOGGLE_COLLAPSE};
    handle(this, fxSelector(SEL_COMMAND, id), group);
    return true;
  }
  const auto item = FXQBrowserItemPtr::share(currentItem());
  if (!item) return false;
  // Items are checked here if the browser checks by clicking or if the check column has a width.
  // An item that can't be checked then ignores the key, but the key still counts as used, so
  // nothing else reacts to it. Without check boxes the space bar is a click, and the modifier keys
  // in state go with it.
  const bool isChecked = browser->getMode() & FXQBrowser::clickChecks || getColumnWidth(checkColumn) > 0;
  if (isChecked && isItemCheckable(item.get())) {
    browser->checkItem(item.get(), true, FXQBrowser::toggleCheck);
  } else if (!isChecked) {
    browser->clickItem(item.get(), FXQBrowser::bySpaceBar, state, true);
  }
  return true;
}

long FXQIconList::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  const FXWatch self(this);
  // The target first, and the menu key.
  if (FXQBrowserView::onKeyPress(sender, selector, data) || !self) return 1;
  if (!isEnabled()) return 0;
  const auto browser = getBrowser();
  // The counted pointer keeps the item alive while the target handles the double click below.
  const auto current = FXQBrowserItemPtr::share(browser->getCurrentItem());
  const bool isHome = event.code == KEY_Home || event.code == KEY_KP_Home;
  const bool isEnd = event.code == KEY_End || event.code == KEY_KP_End;
  // Home and End go on to choose the first or last stop even here; all other keys can only scroll.
  if (isDisplayOnly() && !isHome && !isEnd) return scrollByKey(event.code);

  auto* group = dynamic_cast<FXQIconGroup*>(getCurrent());
  switch (event.code) {
    case KEY_Return:
    case KEY_KP_Enter:
      // A heading without an item has nothing to open but itself. One with an item goes on and is
      // treated like any other item.
      if (group && !group->getItem()) return handle(this, fxSelector(SEL_COMMAND, ID_TOGGLE_COLLAPSE), group);
      // Where nobody opens items, Enter is for the dialog's default button.
      if (!getTarget() || !current || !fxSameItem(current.get(), currentItem()) || !isItemEnabled(current.get()))
        return 0;
      // The browser's current item must be the one under the cursor. They can differ, for example
      // when the cursor is on a heading without an item, and Enter must not open something the
      // user isn't looking at.
      return handle(this, fxSelector(SEL_DOUBLECLICKED, 0), current.get());
    case KEY_space:
      return !(event.state & ALTMASK) && pressSpace(event.state);
    case KEY_Left:
    case KEY_KP_Left:
    case KEY_Right:
    case KEY_KP_Right: {
      if (group && group->getCollapseState() != FXQIconGroup::Collapse::none) {
        const bool closes = event.code == KEY_Left || event.code == KEY_KP_Left;
        // Left closes an open group and Right opens a closed one. When the group is already as the
        // key wants it, as with Left on a closed one, the key falls through and moves or scrolls.
        if (closes != group->isCollapsed()) return handle(this, fxSelector(SEL_COMMAND, ID_TOGGLE_COLLAPSE), group);
      }
      if (!isGrid()) return scrollByKey(event.code);
      break;
    }
    default:
      break;
  }
  // Leaves letters and other keys to whoever comes next. The test relies on KEY_Home being the
  // lowest and KEY_KP_End the highest code among the keys that move the cursor.
  if (event.code < KEY_Home || event.code > KEY_KP_End) return 0;
  if (FXQTerminal* stop = stopForKey(event.code)) {
    chooseTerminal(*stop, event.code, event.state);
    return 1;
  }
  // What can't be chosen at the ends can still be seen.
  switch (event.code) {
    case KEY_Up:
    case KEY_KP_Up:
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      // There is no further stop above, but perhaps a heading of no use to the keys or a disabled
      // row, so the view goes to its very top.
      setPosition(getXPosition(), 0);
      break;
    case KEY_Down:
    case KEY_KP_Down:
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      // The whole height of the contents is further than the view can go, so this ends at the
      // bottom.
      setPosition(getXPosition(), -getContentHeight());
      break;
    default:
      break;
  }
  return 1;
}

long FXQIconList::onKeyRelease(FXObject*, FXSelector, void* data) {
  const std::uint32_t key = static_cast<const FXEvent*>(data)->code;
  // The list claims the release of these keys as it does their press, so that a window around it
  // doesn't act on half of a key stroke.
  const bool isMove = (key >= KEY_Left && key <= KEY_Page_Down) || (key >= KEY_KP_Left && key <= KEY_KP_Page_Down);
  return isEnabled() && (isMove || key == KEY_space);
}

// The pointer

long FXQIconList::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  // The click that ends an edit does nothing else: it neither selects nor opens what lies under
  // it.
  if (editItem_) {
    commitEdit();
    return 1;
  }
  return FXQBrowserView::onLeftBtnPress(sender, selector, data);
}

long FXQIconList::onRightBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  return FXQBrowserView::onRightBtnRelease(sender, selector, data);
}

long FXQIconList::onMotion(FXObject* sender, FXSelector selector, void* data) {
  const long answer = FXQBrowserView::onMotion(sender, selector, data);
  const auto& event = *static_cast<const FXEvent*>(data);
  FXQTerminal* terminal = findTerminalAt(event.x, event.y);
  const auto all = iconGroups();
  auto* group = dynamic_cast<FXQIconGroup*>(terminal);
  // hotGroup_ may point to a group that was deleted, so it is only compared until it is found
  // among the living ones. Calling it without that search could reach freed memory. Null is never
  // found either.
  if (hotGroup_ != group && std::ranges::count(all, hotGroup_)) hotGroup_->setHovered(0);
  hotGroup_ = group;
  if (group) group->setHovered(group->hitTest(group->fromWindow({event.x, event.y})));
  if (viewStyle_ != CATEGORY) return answer;

  // A page of categories follows the pointer, and one click opens what lies below it.
  auto* item = dynamic_cast<FXQIconItem*>(terminal);
  if (item && !isEnabled(*item)) item = nullptr;
  // All that follows is done once for each item that is entered or left, and not for each movement
  // within it.
  if (item == hotItem_) return answer;
  hotItem_ = item;
  setDefaultCursor(item && !item->isOpen() ? CURSOR_HAND : CURSOR_ARROW);
  update();
  if (!item) setCursorItem(nullptr);
  // This comes last because choosing an item can run the target's code; no member is used
  // afterwards.
  if (item && !isDisplayOnly()) chooseItem(item->getItem(), FXQBrowser::byClick, 0);
  return 1;
}

long FXQIconList::onLeave(FXObject* sender, FXSelector selector, void* data) {
  // As in onMotion(), the group must be found among the living ones before it is told that the
  // pointer has gone.
  const auto all = iconGroups();
  if (std::ranges::count(all, hotGroup_)) hotGroup_->setHovered(0);
  hotGroup_ = nullptr;
  if (std::exchange(hotItem_, nullptr)) {
    setCursorItem(nullptr);
    update();
  }
  return FXQBrowserView::onLeave(sender, selector, data);
}

long FXQIconList::onCmdActivate(FXObject* sender, FXSelector selector, void* data) {
  const FXEvent* event = clickEvent();
  // The column matters only for a click in the table. From the keyboard there is no click event,
  // so the index is -1 and the item is activated as a whole. Subtracting the header's own position
  // turns the x of the window into one of the header.
  const int index = event && isTable() ? header_->getItemAt(event->x - header_->getX()) : -1;
  if (index < 0) return FXQBrowserView::onCmdActivate(sender, selector, data);
  auto* item = static_cast<FXQBrowserItem*>(data);
  const FXQColumnInfo& column = header_->getColumnInfo(index);
  if (column.id == checkColumn) {
    const auto browser = getBrowser();
    // If the item can't be checked or the browser refuses, the click goes on as an ordinary one.
    if (isItemCheckable(item) && browser->checkItem(item, true, FXQBrowser::toggleCheck)) return 1;
  }
  if (column.has(FXQColumnInfo::LINK)) {
    auto* shown = dynamic_cast<FXQIconItem*>(findItemPosition(item));
    const FXRectangle text = shown ? shown->getTextRect(column.id) : FXRectangle();
    const int width = shown ? currentLook_.fonts[0]->getTextWidth(shown->getText(column.id)) : 0;
    const int x = shown ? shown->fromWindow({event->x, event->y}).x : 0;
    // Only the text is a link, not the empty rest of its cell. With the text at 40 and 60 wide,
    // clicks from 41 to 99 follow it; one at 120 merely activates the item, although it is in the
    // same column.
    if (x > text.x && x < text.x + width) {
      const FXWatch self(this);
      FXQBrowserView::onCmdActivate(sender, selector, data);
      // The item is activated first, so a derived list that handles ID_LINK finds it current
      // already. The data is the column's place in the header. Activation may have destroyed the
      // list, which then must not send anything.
      return self ? handle(this, fxSelector(SEL_COMMAND, ID_LINK), fxData(index)) : 1;
    }
  }
  return FXQBrowserView::onCmdActivate(sender, selector, data);
}

long FXQIconList::onCmdActivateGroup(FXObject* sender, FXSelector selector, void* data) {
  auto* group = static_cast<FXQIconGroup*>(static_cast<FXQBrowserViewGroup*>(data));
  const FXEvent* event = clickEvent();
  const unsigned hits = event ? group->hitTest(group->fromWindow({event->x, event->y})) : 0;
  if (hits & FXQIconGroup::inCheck) return handle(this, fxSelector(SEL_COMMAND, ID_TOGGLE_GROUP_CHECK), data);
  // The expander itself takes a single click. The band around it needs a double click if the group
  // has an item, since a single one chooses that item; without an item one click is enough.
  // Without a click event hits is 0, so event isn't used here when it is null.
  const bool opens = hits & FXQIconGroup::inExpander ||
                     (hits & FXQIconGroup::inExpanderBand && (event->clickCount == 2 || !group->getItem()));
  if (opens) {
    if (!group->getItem()) setCursor(group);
    return handle(this, fxSelector(SEL_COMMAND, ID_TOGGLE_COLLAPSE), data);
  }
  return FXQBrowserView::onCmdActivateGroup(sender, selector, data);
}

long FXQIconList::onClicked(FXObject* sender, FXSelector selector, void* data) {
  // onMotion() has already chosen the item under the pointer, so on a page of categories a single
  // click is free to open it.
  return viewStyle_ == CATEGORY ? handle(this, fxSelector(SEL_DOUBLECLICKED, 0), data)
                                : FXQBrowserView::onClicked(sender, selector, data);
}

// The focus changes how much of its name the current item shows.

long FXQIconList::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  const FXWatch self(this);
  const long answer = FXQBrowserView::onFocusIn(sender, selector, data);
  FXQBrowserItem* current = currentItem();
  const bool isOther = current && !fxSameItem(getBrowser()->getCurrentItem(), current);
  // Only when the browser's current item is another one, so that returning to the list doesn't
  // report the same choice again.
  if (isOther && getOptions() & ICONLIST_FOCUS_IS_CURRENT) chooseItem(current, FXQBrowser::byClick, 0);
  if (!self) return answer;
  relayoutCurrent(nullptr, getCurrent());
  update();
  // An empty list has no terminal to take the focus, so screen readers are sent to row 0, the one
  // that accessibleItem() makes from the text.
  if (showsEmptyText()) accessibleFocus(0);
  return answer;
}

long FXQIconList::onFocusOut(FXObject* sender, FXSelector selector, void* data) {
  const long answer = FXQBrowserView::onFocusOut(sender, selector, data);
  relayoutCurrent(getCurrent(), nullptr);
  update();
  return answer;
}

long FXQIconList::onFocusSelf(FXObject* sender, FXSelector selector, void* data) {
  if (editItem_) commitEdit();
  return FXQBrowserView::onFocusSelf(sender, selector, data);
}

long FXQIconList::onItemStateChanged(FXObject* sender, FXSelector selector, void* data) {
  const long answer = FXQBrowserView::onItemStateChanged(sender, selector, data);
  // The current item is laid out in its own way, so a change of its selection can change its size.
  // The others keep theirs.
  if (fxSameItem(currentItem(), static_cast<FXQBrowserItem*>(data))) relayoutCurrent(nullptr, getCurrent());
  return answer;
}

long FXQIconList::onDisplayChanged(FXObject* sender, FXSelector selector, void* data) {
  recalcItems(true);
  return FXQBrowserView::onDisplayChanged(sender, selector, data);
}

long FXQIconList::onSettingChanged(FXObject* sender, FXSelector selector, void* data) {
  for (int i = 0; header_ && i < header_->getNumItems(); ++i) header_->setItemSize(i, 0);  // measured anew
  return FXQBrowserView::onSettingChanged(sender, selector, data);
}

// Groups

long FXQIconList::onCmdToggleCollapse(FXObject*, FXSelector, void* data) {
  using enum FXQIconGroup::Collapse;
  auto* group = static_cast<FXQIconGroup*>(static_cast<FXQBrowserViewGroup*>(data));
  if (group->getCollapseState() == none) return 0;
  const bool closes = !group->isCollapsed();
  // The keys don't stay among items that can't be seen.
  const auto* outer = static_cast<FXQIconGroup*>(currentGroup());
  while (outer && outer != group) outer = outer->getParentGroup();
  // The walk goes outwards from the group of the cursor. It ends at this group if the cursor is
  // anywhere inside, even several levels down, and at null if it is elsewhere. The cursor moves to
  // the heading before the group closes.
  if (closes && outer) setCursor(group);
  group->setCollapsed(closes ? collapsed : expanded, true);
  // Screen readers say that it is open now.
  return FXQBrowserView::onCheckChanged(this, 0, static_cast<FXQTerminal*>(group));
}

long FXQIconList::onGroupAnimates(FXObject*, FXSelector selector, void*) {
  // SEL_COLLAPSED means here that a group begins to move and SEL_EXPANDED that it has come to
  // rest, whether it opens or closes.
  const bool begins = fxSelectorType(selector) == SEL_COLLAPSED;
  root().setFlag80(begins);
  if (begins) startAnimation();
  return 0;
}

void FXQIconList::startAnimation() {
  constexpr unsigned step = 15;
  // One timer serves all groups. A value other than 0 means that it is running, so a second group
  // that starts to move joins the first.
  if (!animation_) animation_ = getApp()->addTimeout(this, ID_ANIMATE, step);
}

long FXQIconList::onAnimate(FXObject*, FXSelector, void*) {
  // The timer has fired and must be forgotten first, or startAnimation() would take it for a
  // running one and the movement would stop after one step.
  animation_ = 0;
  bool goesOn = false;
  // animate() stands before goesOn on purpose: the other way round, the first group still moving
  // would keep all later ones from being advanced.
  for (FXQIconGroup* group : iconGroups()) goesOn = group->animate() || goesOn;
  root().setFlag80(goesOn);  // another group may go on
  if (goesOn) startAnimation();
  recalc();
  return 1;
}

FXQBrowser::CheckState FXQIconList::computeGroupCheck(const FXQIconGroup& group) const {
  const auto stateOf = [&](const auto& child) {
    return getItemCheckState(static_cast<FXQIconItem&>(*child).getItem());
  };
  // An empty group has no first child to compare with, so it counts as unchecked. Otherwise the
  // state is shared by all children or else is partlyChecked: checked, checked, unchecked gives
  // partlyChecked. The children must be items, since each is cast to one without a check.
  if (group.children().empty()) return FXQBrowser::unchecked;
  const FXQBrowser::CheckState first = stateOf(group.children().front());
  const bool isSame = std::ranges::all_of(group.children(), [&](const auto& child) { return stateOf(child) == first; });
  return isSame ? first : FXQBrowser::partlyChecked;
}

void FXQIconList::updateGroupCheck(FXQIconGroup& group) {
  const FXQBrowser::CheckState state = computeGroupCheck(group);
  // Ends here if nothing changes, which also keeps the messages between items and their group from
  // going round in circles.
  if (state == group.getCheckState()) return;
  // There is no command for a group that is partly checked, so this state is set directly. The
  // other two are sent as commands and arrive in onCmdCheckGroup().
  if (state == FXQBrowser::partlyChecked) return group.setCheckState(state);
  const unsigned id = state == FXQBrowser::checked ? ID_GROUP_CHECKED : ID_GROUP_UNCHECKED;
  handle(this, fxSelector(SEL_COMMAND, id), static_cast<FXQTerminal*>(&group));
}

bool FXQIconList::countsChecks(const FXQIconGroup& group) const {
  return getOptions() & ICONLIST_GROUP_CHECKS_ITEMS || (getOptions() & ICONLIST_GROUP_CHECKS && !group.getItem());
}

void FXQIconList::updateGroupChecks() {
  for (FXQIconGroup* group : iconGroups()) {
    if (countsChecks(*group)) {
      updateGroupCheck(*group);
    } else if (group->getItem()) {
      // The check box of such a heading belongs to its item and merely copies that item's state.
      group->setCheckState(getItemCheckState(group->getItem()));
    }
  }
}

void FXQIconList::updateGroupItems(const FXQIconGroup& group, bool checked) {
  // The items are gathered before any is checked, because checking one can make the browser or the
  // target rearrange the list while the children are being walked through. The counted pointers
  // keep them valid even if their rows go.
  std::vector<FXQBrowserItemPtr> items;
  for (const auto& child : group.children()) {
    items.push_back(FXQBrowserItemPtr::share(static_cast<FXQIconItem&>(*child).getItem()));
  }
  const auto browser = getBrowser();
  for (const auto& item : items) {
    if (!browser->isCheckable(item.get())) continue;
    browser->checkItem(item.get(), true, checked ? FXQBrowser::check : FXQBrowser::uncheck);
  }
}

long FXQIconList::onCmdToggleGroupCheck(FXObject* sender, FXSelector selector, void* data) {
  if (!(getOptions() & ICONLIST_GROUP_CHECKS_ITEMS)) {
    return FXQBrowserView::onCmdToggleGroupCheck(sender, selector, data);
  }
  auto* group = static_cast<FXQIconGroup*>(static_cast<FXQBrowserViewGroup*>(data));
  // Only a group with nothing checked becomes checked. One that is partly checked is cleared
  // first, so it takes a second click to check it all.
  const unsigned id = group->getCheckState() == FXQBrowser::unchecked ? ID_GROUP_CHECKED : ID_GROUP_UNCHECKED;
  handle(this, fxSelector(SEL_COMMAND, id), static_cast<FXQTerminal*>(group));
  return 1;
}

long FXQIconList::onCmdCheckGroup(FXObject*, FXSelector selector, void* data) {
  // The senders pass an FXQTerminal pointer, and a void pointer has to be cast back to the type it
  // came from before it is cast further. Handlers that get an FXQBrowserViewGroup do the same with
  // that type.
  auto* group = static_cast<FXQIconGroup*>(static_cast<FXQTerminal*>(data));
  if (!(getOptions() & ICONLIST_GROUP_CHECKS)) return 1;
  const bool isChecked = fxSelectorId(selector) == ID_GROUP_CHECKED;
  if (getOptions() & ICONLIST_GROUP_CHECKS_ITEMS) {
    const FXWatch self(this);
    updateGroupItems(*group, isChecked);
    // Some of its items may not be the user's to check.
    if (self && std::ranges::count(iconGroups(), group)) group->setCheckState(computeGroupCheck(*group));
  } else {
    group->setCheckState(isChecked ? FXQBrowser::checked : FXQBrowser::unchecked);
  }
  return 1;
}

long FXQIconList::onItemChecked(FXObject* sender, FXSelector selector, void* data) {
  const long answer = FXQBrowserView::onCheckChanged(sender, selector, data);
  // The check of an item can change what its group shows, but only where the group counts its
  // items.
  auto* group = static_cast<FXQIconGroup*>(static_cast<FXQTerminal*>(data)->getParent());
  if (countsChecks(*group)) updateGroupCheck(*group);
  return answer;
}

// Menus

bool FXQIconList::fillSortMenu(FXMenuPane* menu) {
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    if (!column.has(FXQColumnInfo::SORTABLE) || column.has(FXQColumnInfo::NOT_IN_SORT_MENU)) continue;
    // The identifier travels in the message: column 5 sends 78 + 5 = 83, and onCmdSort() takes 78
    // off again. The range ends at ID_LAST_SORT, so a column offered here needs an identifier of
    // at most 1000; 1001 would already be ID_GROUP. The menu owns its commands.
    new FXMenuCommand(menu, column.label, nullptr, this, ID_SORT + column.id);
  }
  return true;
}

bool FXQIconList::fillGroupMenu(FXMenuPane* menu) {
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    // Here too the identifier must not exceed 1000, or the message would leave the range that ends
    // at ID_LAST_GROUP.
    if (column.isGroupable()) new FXMenuCommand(menu, column.label, nullptr, this, ID_GROUP + column.id);
  }
  return true;
}

bool FXQIconList::fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item, std::uint32_t flags) {
  if (item) return FXQBrowserView::fillItemMenu(menu, item, flags);
  if (viewStyles_.size() > 1) {
    auto* styles = flags & MENU_NESTED ? new FXMenuPane(menu) : menu;
    for (const int style : viewStyles_) {
      // Styles count from LIST, which is 1: ICONS is 3 and sends 72 + 2 = 74. onCmdStyle() and
      // onUpdStyle() reverse this, so the order of ViewStyle and the range of identifiers belong
      // together.
      new FXMenuCommand(styles, styleLabel(style), nullptr, this, ID_FIRST_STYLE + static_cast<unsigned>(style - LIST));
    }
    if (styles != menu) new FXMenuCascade(menu, catalogueTexts[Text::menuView], nullptr, styles);
    new FXMenuSeparator(menu);
  }
  const auto addPane = [&](TextId label, const char* icon, bool (FXQIconList::*fill)(FXMenuPane*)) {
    auto* pane = new FXMenuPane(menu);
    (this->*fill)(pane);
    // Whether there is a submenu depends on what was put into it and not on the answer of the fill
    // method. An empty pane is deleted before anything refers to it.
    if (pane->children().empty()) {
      delete pane;
    } else {
      new FXMenuCascade(menu, catalogueTexts[label], icon ? getApp()->loadIcon(icon) : nullptr, pane);
    }
  };
  // Calls through these pointers are still virtual, so the menus of a derived list are used where
  // it overrides them.
  if (listOptions_ & offersGrouping) addPane(Text::groupBy, nullptr, &FXQIconList::fillGroupMenu);
  if (isSortingEnabled()) addPane(Text::sortBy, "menu_sort", &FXQIconList::fillSortMenu);
  // Columns are worth choosing only if the table is among the styles on offer, though it needn't
  // be the one shown now.
  if (std::ranges::count(viewStyles_, DETAILS) && FXQChooseDetailsDialog::hasChoice(*header_)) {
    new FXMenuCommand(menu, catalogueTexts[Text::chooseColumns], getApp()->loadIcon("menu_columns"), this,
                      ID_CHOOSE_COLUMNS);
  }
  new FXMenuCommand(menu, catalogueTexts[Text::refreshList], getApp()->loadIcon("menu_refresh"), this, ID_REFRESH);
  return true;
}

long FXQIconList::onUpdStyle(FXObject* sender, FXSelector selector, void*) {
  if (auto* command = dynamic_cast<FXMenuCommand*>(sender)) {
    static_cast<int>(fxSelectorId(selector) - ID_FIRST_STYLE) + LIST == viewStyle_ ? command->checkRadio()
                                                                                   : command->uncheck();
  }
  return 0;
}

long FXQIconList::onCmdStyle(FXObject*, FXSelector selector, void*) {
  setViewStyle(static_cast<int>(fxSelectorId(selector) - ID_FIRST_STYLE) + LIST, true);
  return 0;
}

long FXQIconList::onUpdSort(FXObject* sender, FXSelector selector, void*) {
  if (auto* command = dynamic_cast<FXMenuCommand*>(sender)) {
    fxSelectorId(selector) - ID_SORT == getSortColumn() ? command->checkRadio() : command->uncheck();
  }
  return 0;
}

long FXQIconList::onCmdSort(FXObject*, FXSelector selector, void*) {
  const int index = header_->findColumn(fxSelectorId(selector) - ID_SORT);
  if (index >= 0 && header_->getColumnInfo(index).has(FXQColumnInfo::SORTABLE)) {
    sortByColumn(header_->getColumnInfo(index));
  }
  return 1;
}

long FXQIconList::onUpdGroup(FXObject* sender, FXSelector selector, void*) {
  if (auto* command = dynamic_cast<FXMenuCommand*>(sender)) {
    // A tick and not a radio mark, because choosing the same column again takes it away.
    fxSelectorId(selector) - ID_GROUP == getGroupColumn() ? command->check() : command->uncheck();
  }
  return 0;
}

long FXQIconList::onCmdGroup(FXObject*, FXSelector selector, void*) {
  const std::uint32_t column = fxSelectorId(selector) - ID_GROUP;
  const int index = header_->findColumn(column);
  // Tested before the header is asked, so a grouping can be ended even if its column is no longer
  // there.
  if (column == getGroupColumn()) {
    changeGroupColumn(noColumn);
  } else if (index >= 0 && header_->getColumnInfo(index).isGroupable()) {
    changeGroupColumn(column);
  }
  return 1;
}

long FXQIconList::onCmdSortMenu(FXObject* sender, FXSelector, void*) {
  // Held in a member so that the menu outlives this call. The one from the last time is destroyed
  // here.
  sortMenu_ = std::make_unique<FXMenuPane>(this);
  if (!fillSortMenu(sortMenu_.get())) return 0;
  int x = 0, y = 0;
  if (const auto* button = dynamic_cast<FXWindow*>(sender)) {
    // The menu opens at the lower left corner of the button that asked for it, in coordinates of
    // the screen.
    y = button->getHeight();
    button->clientToScreen(x, y);
  }
  sortMenu_->popup(x, y);
  return 1;
}

long FXQIconList::onCmdChooseColumns(FXObject*, FXSelector, void*) {
  const FXWatch self(this);
  FXQChooseDetailsDialog dialog(getShell(), header_);
  dialog.execute(PLACEMENT_SCREEN);
  // The dialog runs its own event loop, in which the list may have been closed. What follows
  // happens however the dialog ended, since its answer isn't looked at.
  if (!self) return 0;
  fittedWidth_ = -1;
  recalcItems(true);
  update();
  settingsChanged();
  return 0;
}

long FXQIconList::onCmdMarkAll(FXObject*, FXSelector selector, void*) {
  const auto browser = getBrowser();
  const bool isMarked = fxSelectorId(selector) == ID_MARK_ALL;
  std::vector<FXQBrowserItemPtr> items;
  for (const FXQBrowserViewItem* item : getItems()) {
    // Disabled items can't be marked, but a mark that they already have is taken away with the
    // others. As in updateGroupItems(), the items are gathered before the first change.
    if (!isMarked || isEnabled(*item)) items.push_back(FXQBrowserItemPtr::share(item->getItem()));
  }
  for (const auto& item : items) browser->setItemState(browser->getClickSet(), item.get(), isMarked, true);
  return 1;
}

long FXQIconList::onCmdRefresh(FXObject*, FXSelector, void*) {
  getBrowser()->scheduleUpdate(FXQBrowser::everything);
  return 1;
}

// Editing

void FXQIconList::startEdit(FXQBrowserItem* item, std::uint32_t column) {
  auto* shown = dynamic_cast<FXQIconItem*>(findItemPosition(item));
  // An item that isn't shown has no cell to write in, so no edit begins.
  if (!shown) return;
  editItem_ = FXQBrowserItemPtr::share(item);
  editColumn_ = column;
  editField_->setText(shown->getText(column));
  setCursor(shown);
  // The place of the field depends on the item and column set above, and the text must be in it
  // before it can be selected. The focus comes last, when all is ready for typing.
  layoutEditField();
  editField_->selectAll();
  editField_->setFocus();
}

void FXQIconList::commitEdit() {
  FXQBrowserViewItem* shown = findItemPosition(editItem_.get());
  if (!shown) return cancelEdit();
  const FXWatch self(this);
  // editItem_ is emptied before the command is sent. Should the target move the focus or open a
  // window meanwhile, onFocusSelf() finds no edit and doesn't commit a second time. The local
  // pointer keeps the item alive until the end.
  const auto item = std::exchange(editItem_, nullptr);
  handle(this, fxSelector(SEL_COMMAND, ID_EDIT_DONE), shown);
  // Also after success: cancelEdit() changes no text, it only gives back the focus and lays the
  // list out without the field.
  if (self) cancelEdit();
}

void FXQIconList::cancelEdit() {
  // Emptied before the focus returns to the list, so that onFocusSelf() doesn't take over the very
  // text that is being given up.
  editItem_ = nullptr;
  const bool hadFocus = editField_->hasFocus();
  if (hadFocus) setFocus();
  recalc();
  update();
}

long FXQIconList::onCmdEditDone(FXObject*, FXSelector, void* data) {
  auto* item = static_cast<FXQIconItem*>(static_cast<FXQBrowserViewItem*>(data));
  const FXWString before = item->getText(editColumn_), now = editField_->getText();
  // Text that wasn't changed is no news for the target.
  if (now == before) return 0;
  // The new text is in the cell before the target is told, so the target can read it there. If it
  // answers 0, the copy in before is put back.
  item->setText(editColumn_, now);
  const auto kept = FXQBrowserItemPtr::share(item->getItem());
  const FXWatch self(this);
  if (tellTarget(SEL_CHANGED, item) || !self) return 1;
  // The target may have listed the items anew.
  if (auto* shown = dynamic_cast<FXQIconItem*>(findItemPosition(kept.get()))) shown->setText(editColumn_, before);
  return 0;
}

long FXQIconList::onEditChanged(FXObject*, FXSelector selector, void*) {
  // New text can need more room, so the layout is done again. When the field was only moved or
  // resized, painting is enough.
  fxSelectorType(selector) == SEL_CHANGED ? recalc() : update();
  return 1;
}

long FXQIconList::onEditKey(FXObject*, FXSelector, void* data) {
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Return:
    case KEY_KP_Enter:
      commitEdit();
      return 1;
    case KEY_Tab:
      commitEdit();
      // Answering 0 leaves Tab to move the focus on, after the text is stored. Enter and Escape
      // are used up, so they don't press a button of the dialog or close it.
      return 0;
    case KEY_Escape:
      cancelEdit();
      return 1;
    default:
      return 0;
  }
}

long FXQIconList::onItemDeleted(FXObject* sender, FXSelector selector, void* data) {
  auto* item = static_cast<FXQBrowserItem*>(data);
  if (editItem_ && editItem_->equals(item)) cancelEdit();
  // Looked up before the base class removes it. The item under the pointer also goes when the item
  // that heads its group does, hence the look at its parent; otherwise hotItem_ would point to a
  // deleted row.
  const FXQTerminal* gone = findTerminal(item);
  if (hotItem_ && (gone == hotItem_ || gone == hotItem_->getParent())) clearHotItem(hotItem_);
  clearHotGroup(dynamic_cast<const FXQIconGroup*>(gone));
  return FXQBrowserView::onItemDeleted(sender, selector, data);
}

// Tips and screen readers

long FXQIconList::onQueryTip(FXObject* sender, FXSelector selector, void* data) {
  return viewStyle_ == CATEGORY ? 0 : FXQBrowserView::onQueryTip(sender, selector, data);
}

long FXQIconList::onQueryHelp(FXObject* sender, FXSelector selector, void* data) {
  if (viewStyle_ != CATEGORY || !hotItem_) return FXQBrowserView::onQueryHelp(sender, selector, data);
  Common::WString text = getBrowser()->getItemText(hotItem_->getItem());
  sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &text);
  return 1;
}

Common::WString FXQIconList::getItemText(const FXQBrowserViewItem& shown) const {
  const auto& item = static_cast<const FXQIconItem&>(shown);
  if (!isTable()) return item.getPlainText(nameColumn);
  Common::WString all;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXWString& text = item.getPlainText(header_->getColumnInfo(i).id);
    // Hidden and empty columns leave no trace, not even a comma: a name, an empty cell and a size
    // are read as "name, size".
    if (text.empty() || !header_->isColumnVisible(i)) continue;
    if (!all.empty()) all += u", ";
    all += text;
  }
  return all;
}

int FXQIconList::accessibleItemCount() const { return showsEmptyText() ? 1 : FXQBrowserView::accessibleItemCount(); }

FXAccessibleItem FXQIconList::accessibleItem(int index) const {
  if (!showsEmptyText()) return FXQBrowserView::accessibleItem(index);
  FXAccessibleItem out;
  out.text = emptyText_->getText();
  out.y = getTopMargin();
  out.width = getWidth();
  out.height = emptyText_->getHeight();
  out.focused = hasFocus();
  return out;
}

FXAccessibleItem FXQIconList::accessibleTerminal(const FXQTerminal& terminal) const {
  FXAccessibleItem out = FXQBrowserView::accessibleTerminal(terminal);
  if (const auto* group = dynamic_cast<const FXQIconGroup*>(&terminal)) {
    out.text = group->getCaption();
    // Only the heading, since the items below it are reported as rows of their own.
    out.height = group->headerHeight();
    // A heading can be reached by the keys and opened even if the item that it stands for is
    // disabled.
    out.enabled = true;
    out.checkable = getOptions() & ICONLIST_GROUP_CHECKS;
    out.checked = group->getCheckState() == FXQBrowser::checked;
    out.partlyChecked = group->getCheckState() == FXQBrowser::partlyChecked;
    out.expandable = group->getCollapseState() != FXQIconGroup::Collapse::none;
    out.expanded = !group->isCollapsed();
    return out;
  }
  const FXQBrowserItem* item = getItemOf(&terminal);
  out.selected = isItemSelected(item);
  // The same condition as in pressSpace(), so a check box is announced just where the space bar
  // works on one.
  out.checkable = getColumnWidth(checkColumn) > 0 || getBrowser()->getMode() & FXQBrowser::clickChecks;
  out.checked = getItemCheckState(item) == FXQBrowser::checked;
  out.partlyChecked = getItemCheckState(item) == FXQBrowser::partlyChecked;
  return out;
}
