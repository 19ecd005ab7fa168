// Shows the children of one item of a browser, in groups, and lets the user choose among them.
#pragma once

#include "gui/views/fxq_browser.h"
#include "gui/views/fxq_container_window.h"

class FXMenuPane;

/// One item of the browser as it is shown.
class FXQBrowserViewItem : public FXQTerminal {
  FXDECLARE(FXQBrowserViewItem)

 public:
  FXQBrowserViewItem() = default;
  explicit FXQBrowserViewItem(FXQBrowserItemPtr item) : item_(std::move(item)) {}

  FXQBrowserItem* getItem() const { return item_.get(); }
  /// The browser may say something else of the item now.
  virtual void itemChanged() {}

 private:
  const FXQBrowserItemPtr item_ = nullptr;
};

/// The items with the same key. An item may head them, the parent of the first one for example.
class FXQBrowserViewGroup : public FXQContainer {
  FXDECLARE(FXQBrowserViewGroup)

 public:
  FXQBrowserViewGroup() = default;
  explicit FXQBrowserViewGroup(std::uint32_t key, FXQBrowserItemPtr heading = nullptr)
      : key_(key), item_(std::move(heading)) {}

  std::uint32_t getKey() const { return key_; }
  /// Null when no item heads it.
  FXQBrowserItem* getItem() const { return item_.get(); }
  virtual void itemChanged() {}

  // The nearest of its items that can be chosen, behind or before a child; null when there is none. Without a child
  // they begin at the ends, and behind the group itself comes its first item.
  FXQBrowserViewItem* nextEnabledChild(const FXQTerminal* after) const;
  FXQBrowserViewItem* previousEnabledChild(const FXQTerminal* before) const;

 private:
  const std::uint32_t key_ = 0;
  const FXQBrowserItemPtr item_ = nullptr;
};

enum FXQBrowserViewOption : std::uint32_t {
  BROWSERVIEW_DISPLAY_ONLY = 0x100000,   // nothing can be chosen, and nothing looks disabled
  BROWSERVIEW_OPENS_ITEMS = 0x200000,    // an item with children that is chosen becomes the browser's opened item
  BROWSERVIEW_SHOWS_CURRENT = 0x400000,  // the children of the browser's current item, not of its opened one
};

/// Follows its browser from create() to destroy(). Derived views say which items they show, in which groups, in which
/// order, and how these look. The target gets SEL_CLICKED and SEL_DOUBLECLICKED with the item.
///
/// The current terminal is where the keys are: an item, or the heading of a group.
class FXQBrowserView : public FXQContainerWindow {
  FXDECLARE(FXQBrowserView)

 public:
  using Direction = FXQTerminal::Direction;
  enum SortDirection : std::int32_t { descending = -1, ascending = 1 };
  static constexpr std::uint32_t onlyGroup = 0x7FFFFFFF;
  static constexpr std::uint32_t noColumn = 0x7FFFFFFF;
  /// An item in the order in which they are shown; null is the end.
  using ItemPosition = FXQBrowserViewItem*;

  FXQBrowserView();
  FXQBrowserView(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options);
  ~FXQBrowserView() override;

  const Processor::CountedPtr<FXQBrowser>& getBrowser() const { return browser_; }
  bool isDisplayOnly() const { return getOptions() & BROWSERVIEW_DISPLAY_ONLY; }
  // How an item is shown: as the browser says, unless a derived view knows better
  virtual bool isItemEnabled(const FXQBrowserItem* item) const { return isDisplayOnly() || browser_->isEnabled(item); }
  virtual bool isItemSelected(const FXQBrowserItem* item) const { return browser_->isSelected(item); }
  virtual FXQBrowser::CheckState getItemCheckState(const FXQBrowserItem* item) const {
    return browser_->getCheckState(item);
  }
  virtual bool isItemCheckable(const FXQBrowserItem* item) const { return browser_->isCheckable(item); }
  // The same of an item as it is shown
  using FXQContainerWindow::isEnabled;
  bool isEnabled(const FXQBrowserViewItem& shown) const { return isItemEnabled(shown.getItem()); }
  bool isSelected(const FXQBrowserViewItem& shown) const { return isItemSelected(shown.getItem()); }
  FXQBrowser::CheckState getCheckState(const FXQBrowserViewItem& shown) const {
    return getItemCheckState(shown.getItem());
  }
  bool isCheckable(const FXQBrowserViewItem& shown) const { return isItemCheckable(shown.getItem()); }
  /// The keys go here, and are at this one.
  virtual bool isFocused(const FXQTerminal& terminal) const;
  bool isItemFocused(const FXQBrowserItem* item) const;

  // What is shown
  /// From the first to the last. They last until something is added or taken away.
  const std::vector<FXQBrowserViewItem*>& getItems() const;
  ItemPosition findItemPosition(const FXQBrowserItem* item) const;
  /// Null when it is no item.
  static ItemPosition findTerminalPosition(FXQTerminal* terminal) { return dynamic_cast<ItemPosition>(terminal); }
  /// The item, or the group that it heads.
  FXQTerminal* findTerminal(const FXQBrowserItem* item) const;
  FXQBrowserViewItem* findItemAt(int x, int y);
  FXQBrowserViewGroup* findGroup(std::uint32_t key) const;
  static FXQBrowserItem* getItemOf(const FXQTerminal* terminal);
  bool isEmpty() const { return getItems().empty(); }
  /// Null is the root.
  virtual FXQBrowserItem* getDisplayedParent() const;
  /// To the group that it belongs to, which is made when it isn't there.
  FXQBrowserViewItem* insertItem(FXQBrowserItemPtr item);
  FXQBrowserViewItem* addItemToGroup(FXQBrowserViewGroup& group, FXQBrowserItemPtr item);

  // The current terminal
  FXQTerminal* getCurrent() const { return current_; }
  /// Null when there is none, or when it is a group.
  FXQBrowserViewItem* getCursor() const { return findTerminalPosition(current_); }
  FXQBrowserItem* currentItem() const { return getItemOf(current_); }
  FXQBrowserViewGroup* currentGroup() const;
  virtual void setCursor(FXQTerminal* terminal);
  void setCursorItem(const FXQBrowserItem* item) { setCursor(findTerminal(item)); }
  /// What a click or a key does to an item, or to the one that heads a group.
  virtual void chooseTerminal(FXQTerminal& terminal, unsigned reason, std::uint32_t state);
  virtual void chooseItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state);

  // The way from item to item
  ItemPosition beginPosition() const { return isEmpty() ? nullptr : getItems().front(); }
  ItemPosition nextPosition(ItemPosition from) const;
  /// The first one stays where it is; from the end it goes to the last.
  ItemPosition previousPosition(ItemPosition from) const;
  // After or before the current one, that can be chosen. Without a current one they begin at the ends. The way back
  // ends at the first one, also when it can't be chosen.
  ItemPosition nextEnabledPosition() const { return current_ ? findEnabled(1) : beginPosition(); }
  ItemPosition previousEnabledPosition() const;
  /// The nearest one in a direction that can be chosen. It lies wholly beyond the start, but not beside its way.
  ItemPosition navigateFrom(const FXQTerminal* from, Direction direction) const;
  ItemPosition navigateFromCurrent(Direction direction) const;

  // The order
  std::uint32_t getSortColumn() const { return sortColumn_; }
  SortDirection getSortDirection() const { return sortDirection_; }
  std::uint32_t getGroupColumn() const { return groupColumn_; }
  /// They hold from the next sortItems() or refresh() on.
  virtual void setSortColumn(std::uint32_t column, SortDirection direction);
  virtual void setGroupColumn(std::uint32_t column) { groupColumn_ = column; }
  void sortItems();

  void create() override;
  void destroy() override;
  void recalc() override;
  /// With all, everything in it is placed anew.
  virtual void recalcItems(bool all);
  void refresh(std::uint32_t updates) override;
  void layout() override;
  bool canFocus() const override { return true; }

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::list; }
  int accessibleItemCount() const override { return static_cast<int>(getStops().size()); }
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override;

  long onFocusIn(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onQueryMenu(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);
  long onQueryHelp(FXObject*, FXSelector, void*);
  long onItemStateChanged(FXObject*, FXSelector, void*);
  long onItemInserted(FXObject*, FXSelector, void*);
  long onItemDeleted(FXObject*, FXSelector, void*);
  long onItemReplaced(FXObject*, FXSelector, void*);
  long onCmdActivate(FXObject*, FXSelector, void*);
  long onCmdActivateGroup(FXObject*, FXSelector, void*);
  long onClicked(FXObject*, FXSelector, void*);
  long onDoubleClicked(FXObject*, FXSelector, void*);
  long onCmdToggleCheck(FXObject*, FXSelector, void*);
  long onCmdToggleGroupCheck(FXObject*, FXSelector, void*);
  long onCheckChanged(FXObject*, FXSelector, void*);

  enum {
    ID_TOGGLE_CHECK = 63,        // data: the item
    ID_TOGGLE_GROUP_CHECK = 64,  // the group
    ID_ITEM_CHECKED = 65,        // the terminal, as for the next three
    ID_ITEM_UNCHECKED = 66,
    ID_GROUP_CHECKED = 67,
    ID_GROUP_UNCHECKED = 68,
    ID_ACTIVATE = 69,  // the item
    ID_ACTIVATE_GROUP = 70
  };

 protected:
  /// Whether it shows all that lies below an item, and not its children alone.
  virtual bool isRecursive() const { return false; }
  /// Whether items with children become the headings of groups.
  virtual bool groupsByParent() const { return false; }
  /// Whether all items go to one group, whatever their keys are.
  virtual bool usesSingleGroup() const { return false; }
  virtual bool acceptsItem(const FXQBrowserItem& item) const;
  virtual std::uint32_t getGroupKey(const FXQBrowserItem&) const { return onlyGroup; }
  /// Made when its first item comes.
  virtual std::unique_ptr<FXQBrowserViewGroup> createGroup(std::uint32_t key, const FXQBrowserItem& first);
  virtual std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item);
  /// An item was listed that has nothing to show. The view may put a group there.
  virtual void populateEmpty(FXQBrowserItem* /*parent*/) {}
  /// Fetches the texts and icons of an item anew.
  virtual void updateItem(FXQBrowserViewItem& item);
  virtual void updateGroup(FXQBrowserViewGroup& group);

  virtual bool isSortingEnabled() const { return false; }
  /// Below 0 when the first comes before the second, from the smallest to the largest.
  virtual int compareViewItems(const FXQBrowserViewItem&, const FXQBrowserViewItem&, std::uint32_t /*column*/) const {
    return 0;
  }
  virtual int compareGroups(const FXQBrowserViewGroup&, const FXQBrowserViewGroup&) const { return 0; }
  virtual void sorted() {}
  /// Items were added, and aren't sorted yet.
  virtual void itemsInserted() {}

  virtual void clearItems();
  /// Lists the children of an item, and with recursive all that lies below them.
  virtual void populate(FXQBrowserItem* parent, bool recursive);
  /// Whether the children of another item are to be shown now.
  virtual bool setDisplayedParent(FXQBrowserItem* item);
  /// What the view shows already, or will be told to list anyway.
  void setDisplayedParentQuiet(FXQBrowserItem* item) { displayedParent_ = FXQBrowserItemPtr::share(item); }

  /// What the cursor can stand on and screen readers find: the items, and the headings that a derived view shows.
  const std::vector<FXQTerminal*>& getStops() const;
  virtual bool isHeadingShown(const FXQBrowserViewGroup&) const { return false; }

  enum MenuFlag : std::uint32_t {
    MENU_NESTED = 0x2,  // what there are several of lies in menus of its own
    MENU_USUAL = 0x3
  };
  /// Also for no item. Whether there is anything in the menu.
  virtual bool fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item, std::uint32_t flags);
  /// It stays the view's, until it makes the next. Null when there is nothing in it.
  virtual FXMenuPane* createItemMenu(FXQBrowserItem* item);
  virtual Common::WString getItemTip(const FXQBrowserViewItem& item) const {
    return browser_->getItemTip(item.getItem());
  }
  /// What a screen reader says.
  virtual Common::WString getItemText(const FXQBrowserViewItem& item) const {
    return browser_->getItemText(item.getItem());
  }
  virtual FXAccessibleItem accessibleTerminal(const FXQTerminal& terminal) const;
  /// The click that is being handled; null outside of one.
  const FXEvent* clickEvent() const { return event_; }
  const std::vector<std::unique_ptr<FXQTerminal>>& groups() const { return root().children(); }

 private:
  void listStops() const;
  bool liesInDisplayed(const FXQBrowserItem& item) const;
  void rebuild();
  void sortAll();
  void followCurrentItem();
  ItemPosition findEnabled(int step) const;
  /// Where the cursor begins.
  ItemPosition firstChoice() const;
  int indexOf(const FXQTerminal* stop) const;

  Processor::CountedPtr<FXQBrowser> browser_;
  FXQBrowserItemPtr displayedParent_;
  FXQTerminal* current_ = nullptr;
  std::uint32_t sortColumn_ = 0, groupColumn_ = noColumn;
  SortDirection sortDirection_ = ascending;
  bool showCurrent_ = false;  // after the next layout
  const FXEvent* event_ = nullptr;
  std::unique_ptr<FXMenuPane> menu_;

  mutable bool areStopsListed_ = false;
  mutable std::vector<FXQTerminal*> stops_;
  mutable std::vector<FXQBrowserViewItem*> items_;
};
