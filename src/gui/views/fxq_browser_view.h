// Shows the children of one item of a browser, in groups, and lets the user choose among them.
#pragma once

#include <functional>

#include "gui/views/fxq_browser.h"
#include "gui/views/fxq_container_window.h"

class FXMenuPane;

/// One item of the browser as it is shown.
class FXQBrowserViewItem : public FXQTerminal {
 public:
  explicit FXQBrowserViewItem(FXQBrowserItemPtr item) : item_(std::move(item)) {}

  FXQBrowserItem* getItem() const { return item_.get(); }

 private:
  const FXQBrowserItemPtr item_;
};

/// The items with the same key.
class FXQBrowserViewGroup : public FXQContainer {
 public:
  explicit FXQBrowserViewGroup(std::uint32_t key) : key_(key) {}

  std::uint32_t getKey() const { return key_; }

 private:
  const std::uint32_t key_;
};

enum FXQBrowserViewOption : std::uint32_t {
  BROWSERVIEW_DISPLAY_ONLY = 0x100000,   // nothing can be chosen, and nothing looks disabled
  BROWSERVIEW_OPENS_ITEMS = 0x200000,    // an item with children that is chosen becomes the browser's opened item
  BROWSERVIEW_SHOWS_CURRENT = 0x400000,  // the children of the browser's current item, not of its opened one
};

/// Follows its browser from create() to destroy(). Derived views say which items they show, in which groups, and how
/// these look. The target gets SEL_CLICKED and SEL_DOUBLECLICKED with the item.
class FXQBrowserView : public FXQContainerWindow {
  FXDECLARE(FXQBrowserView)

 public:
  enum class Direction { left, right, up, down };
  static constexpr std::uint32_t onlyGroup = 0x7FFFFFFF;

  FXQBrowserView();
  FXQBrowserView(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options);
  ~FXQBrowserView() override;

  const Processor::CountedPtr<FXQBrowser>& getBrowser() const { return browser_; }
  bool isDisplayOnly() const { return getOptions() & BROWSERVIEW_DISPLAY_ONLY; }
  bool isItemEnabled(const FXQBrowserViewItem& item) const;
  /// The cursor is on it and the keys go here.
  bool isItemFocused(const FXQBrowserViewItem& item) const;

  /// As they are shown, from the first to the last.
  std::vector<FXQBrowserViewItem*> getItems() const;
  FXQBrowserViewItem* findItem(const FXQBrowserItem* item) const;
  FXQBrowserViewItem* findItemAt(int x, int y);
  /// Where the keys begin; null when there is nothing.
  FXQBrowserViewItem* getCursor() const { return cursor_; }
  void setCursor(FXQBrowserViewItem* item);
  /// The nearest one after or before the cursor that can be chosen; null when there is none.
  FXQBrowserViewItem* findNext(int step) const;
  /// The nearest one in a direction that can be chosen. It lies wholly beyond the cursor, but not beside its way.
  FXQBrowserViewItem* findNeighbour(Direction direction) const;
  /// What a click or a key does to an item.
  void chooseItem(FXQBrowserViewItem& item, unsigned reason, std::uint32_t state);

  void create() override;
  void destroy() override;
  void refresh(std::uint32_t updates) override;
  void layout() override;
  bool canFocus() const override { return true; }

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::list; }
  int accessibleItemCount() const override { return static_cast<int>(getItems().size()); }
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override;

  long onFocusIn(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onQueryMenu(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);
  long onItemStateChanged(FXObject*, FXSelector, void*);

 protected:
  /// Whether it shows all that lies below an item, and not its children alone.
  virtual bool isRecursive() const { return false; }
  virtual bool acceptsItem(const FXQBrowserItem& item) const { return browser_->isVisible(&item); }
  virtual std::uint32_t getGroupKey(const FXQBrowserItem&) const { return onlyGroup; }
  /// Made when its first item comes.
  virtual std::unique_ptr<FXQBrowserViewGroup> createGroup(std::uint32_t key, const FXQBrowserItem& first);
  virtual std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item);
  virtual Common::WString getItemTip(const FXQBrowserViewItem& item) const;
  /// What a screen reader says.
  virtual Common::WString getItemText(const FXQBrowserViewItem& item) const;

 private:
  FXQBrowserItem* getDisplayedParent() const;
  void rebuild();
  void populate(FXQBrowserItem* parent);
  void followCurrentItem();
  int indexOf(const FXQBrowserViewItem* item) const;

  Processor::CountedPtr<FXQBrowser> browser_;
  FXQBrowserItemPtr displayedParent_;
  FXQBrowserViewItem* cursor_ = nullptr;
  bool showCursor_ = false;  // after the next layout
  std::unique_ptr<FXMenuPane> menu_;
};
