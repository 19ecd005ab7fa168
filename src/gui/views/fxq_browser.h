// A tree of items and what the user has done with them: the current one, the selection, the checks. Views attach
// themselves and follow.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "common/text.h"
#include "gui/views/fxq_browser_item.h"
#include "gui/views/fxq_document.h"

class FXComposite;
class FXIcon;
class FXMenuPane;
class FXQPreview;
class FXWindow;

/// Knows nothing about the things behind its items: a derived browser sets the root and answers for them, and may
/// change how items are chosen. It belongs to the GUI thread and lives as long as anybody refers to it.
///
/// Each change goes to the target, as SEL_CHANGED with the item and the details in getLastChange(), and then to the
/// views. Updates gather, and reach the views once after the events that are there.
class FXQBrowser : public FXQDocument, public Processor::RefObject {
  FXDECLARE(FXQBrowser)

 public:
  enum Set : unsigned {
    selection,
    checks,           // with checksTree: the tops of checked subtrees
    checkExclusions,  // with checksTree: the tops of unchecked subtrees in checked ones
    disabled,         // can't be selected, checked or clicked
    hidden,
    childless,    // known to have no children, until the items are listed again
    uncheckable,  // the user can't change the check
    setCount
  };
  enum Mode : std::uint32_t {
    singleItem = 0x1,   // selecting or checking an item takes the others out
    selectsItem = 0x2,  // selecting adds the item
    toggles = 0x4,      // a click or the space bar changes the item's selection and leaves the others
    extends = 0x8,      // the others stay while Shift or Control is held
    clickChecks = 0x10,
    checksTree = 0x100  // a check covers all below the item
  };
  enum Update : std::uint32_t {
    itemsListed = 0x1,  // list them again
    itemsChanged = 0x10,
    currentChanged = 0x20,
    setsChanged = 0x40,
    checksChanged = 0x80,
    colorsChanged = 0x100,
    currentRefreshed = 0x400,  // ask again for the texts and icons of the current item
    allRefreshed = 0x800,
    itemsGone = 0x1000,      // drop items that are no longer there from the sets
    keepsGone = 0x80000000,  // but not now
    everything = 0xFFFFFFFF
  };
  enum CheckState : std::uint32_t { unchecked, checked, partlyChecked };
  enum CheckAction : std::uint32_t { uncheck, check, toggleCheck };
  enum ChangeKind : std::uint32_t { noChange, added, removed, newCurrent, newOpened };
  /// What a selection comes from: a click, or the code of a key.
  static constexpr unsigned byClick = 0, bySpaceBar = 32;
  /// What the menu target does with an item, as SEL_COMMAND, when it has answered SEL_UPDATE. The keys Delete and
  /// Insert send the last two.
  enum MenuCommand : unsigned { ID_CHECK_ITEM = 63, ID_DELETE = 67, ID_INSERT = 68 };

  struct Change {
    FXQBrowserItemPtr item;  // the current one when another was opened
    Set set = setCount;      // setCount: no set has changed
    ChangeKind kind = noChange;
  };

  FXQBrowser();
  ~FXQBrowser() override;

  /// Makes the pane that shows an item in a panel.
  using PreviewFactory = FXQPreview* (*)(FXComposite* parent, FXQBrowser* browser);

  // What a derived browser answers for its items
  /// Null when the item has no children.
  virtual std::unique_ptr<FXQBrowserIterator> createIterator(FXQBrowserItem*) { return nullptr; }
  /// Whether views may list what lies in it.
  virtual bool isExpandable(const FXQBrowserItem*) const { return true; }
  virtual bool mayHaveChildren(const FXQBrowserItem* item) const { return !isInSet(childless, item); }
  virtual bool isEnabled(const FXQBrowserItem* item) const { return !isInSet(disabled, item); }
  virtual bool isVisible(const FXQBrowserItem* item) const { return !isInSet(hidden, item); }
  virtual bool isCheckable(const FXQBrowserItem* item) const { return !isInSet(uncheckable, item); }
  virtual Common::WString getItemName(const FXQBrowserItem*) const { return {}; }
  virtual Common::WString getItemText(const FXQBrowserItem*) const { return {}; }
  virtual Common::WString getItemDescription(const FXQBrowserItem*) const { return {}; }
  virtual Common::WString getItemTip(const FXQBrowserItem* item) const { return getItemText(item); }
  /// The size is 0, 1 or 2: small, middle, large.
  virtual FXIcon* getItemIcon(const FXQBrowserItem*, unsigned) const { return nullptr; }
  virtual FXIcon* getItemOpenIcon(const FXQBrowserItem*, unsigned) const { return nullptr; }
  /// Whether lists of large icons show it open: without a frame.
  virtual bool getItemFlag(const FXQBrowserItem*) const { return false; }
  /// Small pictures over the icon.
  virtual unsigned getItemOverlayCount(const FXQBrowserItem*) const { return 0; }
  virtual FXIcon* getItemOverlayIcon(const FXQBrowserItem*, unsigned, unsigned) const { return nullptr; }
  /// For those icons: one of the program's, null when there is none.
  virtual FXIcon* loadIconByName(std::string_view name, std::uint32_t options = 0) const;
  /// Items with the same one share a pane.
  virtual PreviewFactory getPreviewFactory(const FXQBrowserItem* item) const;
  /// The order of two items whose texts are known: below 0, 0 or above.
  virtual int compareItems(const FXQBrowserItem* a, Common::WStringView textOfA, const FXQBrowserItem* b,
                           Common::WStringView textOfB) const;
  /// Lets the item fetch anew what it keeps.
  virtual bool refreshItem(FXQBrowserItem* item) { return item->refresh(), true; }
  /// Whether it has put anything into the item's menu: here the check entry, where the menu target takes it.
  virtual bool fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item);
  /// Shows a menu of its own when fillItemMenu() has none. The place is on the screen.
  virtual bool showItemMenu(FXQBrowserItem*, FXWindow*, int, int) { return false; }

  // The tree
  FXQBrowserItem* getRoot() const { return root_.get(); }
  /// Null stands for the root. The iterator stands on the first child; null when there is none.
  virtual std::unique_ptr<FXQBrowserIterator> getChildren(FXQBrowserItem* parent);
  /// Whose children the views show when an item without children is to be opened.
  virtual FXQBrowserItem* getParentItem(const FXQBrowserItem*) const { return getRoot(); }
  /// The last one above the item on the way down from another.
  virtual FXQBrowserItemPtr findDeepest(FXQBrowserItem* from, const FXQBrowserItem* item);
  /// What somebody keeps of an item that was only shown to him. It never changes, so it is the item itself.
  virtual FXQBrowserItemPtr copyItem(FXQBrowserItem* item) const { return FXQBrowserItemPtr::share(item); }

  // The item with the focus, and the one whose children the views show. Null is none, and for the second the root.
  FXQBrowserItem* getCurrentItem() const { return current_.get(); }
  /// Stays as it is when another becomes current.
  FXQBrowserItemPtr cloneCurrent() const { return copyItem(current_.get()); }
  FXQBrowserItem* getOpenedItem() const { return opened_.get(); }
  /// These two answer the item that is current then.
  virtual FXQBrowserItem* setCurrentItem(FXQBrowserItem* item, bool notify, std::uint32_t updates = currentChanged);
  FXQBrowserItem* setCurrentIfDifferent(FXQBrowserItem* item, bool notify);
  virtual void setOpenedItem(FXQBrowserItem* item, bool notify);
  void setOpenedIfDifferent(FXQBrowserItem* item, bool notify);

  // What the user does. False when the item can't be chosen; nothing changes then.
  /// The state has the modifier keys of the event.
  virtual bool selectItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state, bool notify);
  virtual bool checkItem(FXQBrowserItem* item, bool notify, CheckAction action);
  /// The one or the other, by the set that clicks change.
  virtual bool clickItem(FXQBrowserItem* item, unsigned reason, std::uint32_t state, bool notify);
  Set getClickSet() const { return clickSet_; }
  void setClickSet(Set set) { clickSet_ = set; }
  /// For the menu of an item. The others stay where several can be selected.
  virtual bool ensureSelected(FXQBrowserItem* item, bool notify);

  // The sets. Any thread may ask for a state, or change it without telling anybody.
  virtual bool isSelected(const FXQBrowserItem* item) const { return isInSet(selection, item); }
  virtual CheckState getCheckState(const FXQBrowserItem* item) const;
  virtual bool isInSet(Set set, const FXQBrowserItem* item) const;
  const std::vector<FXQBrowserItemPtr>& getSet(Set set) const { return sets_[set]; }
  /// The views are updated also when nobody is told.
  virtual void setInSet(Set set, FXQBrowserItem* item, bool on, bool notify);
  virtual void setItemState(Set set, FXQBrowserItem* item, bool on, bool notify) { setInSet(set, item, on, notify); }
  void clearSet(Set set, bool notify);
  void setItemEnabled(FXQBrowserItem* item, bool enabled, bool notify);

  std::uint32_t getMode() const { return mode_; }
  /// Another mode drops the selection and selects the current item again.
  void setMode(std::uint32_t mode);

  void setTarget(FXObject* target, unsigned message);
  FXObject* getTarget() const { return target_; }
  unsigned getMessage() const { return message_; }
  /// What the message says that is being handled.
  const Change& getLastChange() const { return lastChange_; }
  /// Takes the commands of the items' menus; see MenuCommand.
  void setMenuTarget(std::unique_ptr<FXObject> target) { menuTarget_ = std::move(target); }
  /// Whether there is a target that took the command.
  bool runMenuCommand(MenuCommand command, FXQBrowserItem* item);

  // Updates of the views
  /// Any thread. False when the program is ending.
  virtual bool scheduleUpdate(std::uint32_t updates);
  /// All browsers of the program.
  static void scheduleUpdateAll(std::uint32_t updates);
  /// At once, with all that they show.
  virtual void refreshViews();

  long onCurrentSelected(FXObject*, FXSelector, void*);
  long onCurrentDeselected(FXObject*, FXSelector, void*);
  long onCmdSelect(FXObject*, FXSelector, void*);
  long onCmdDeselect(FXObject*, FXSelector, void*);
  long onQueryText(FXObject*, FXSelector, void*);
  long onUpdateChore(FXObject*, FXSelector, void*);
  long onDocumentChanged(FXObject*, FXSelector, void*);
  long onItemsChanged(FXObject*, FXSelector, void*);

  enum {
    ID_SELECT = 10063,  // the item; its views hear of it, its target doesn't
    ID_DESELECT = 10064,
    ID_CURRENT_TEXT = 10065,  // gives the sender the text of the current item
    ID_CURRENT_TIP = 10066,
    ID_UPDATE_CHORE = 10067
  };

 protected:
  /// The item whose children are the top level.
  void setRoot(FXQBrowserItemPtr root) { root_ = std::move(root); }
  virtual void update(std::uint32_t updates);

 private:
  using Items = std::vector<FXQBrowserItemPtr>;

  /// The target gets the data, which is what has changed.
  void tell(Change change, FXQBrowserItemPtr data);
  /// Takes the items out for which the function answers true.
  void removeFrom(Set set, bool notify, const std::function<bool(const FXQBrowserItem&)>& which);
  /// The nearest item of the set that has this one below it.
  const FXQBrowserItem* findAbove(Set set, const FXQBrowserItem* item) const;
  bool isCheckedFromAbove(const FXQBrowserItem* item) const;
  bool contains(Set set, const FXQBrowserItem* item) const;
  void dropGoneItems();

  FXQBrowserItemPtr root_, current_, opened_;
  std::array<Items, setCount> sets_;
  mutable std::array<std::recursive_mutex, setCount> locks_;
  Set clickSet_ = selection;
  std::uint32_t mode_ = selectsItem;
  FXObject* target_ = nullptr;
  unsigned message_ = 0;
  std::unique_ptr<FXObject> menuTarget_;
  FXQBrowserItemPtr menuItem_;  // the one that the open menu is about
  Change lastChange_;
  std::atomic<std::uint32_t> pendingUpdates_ = 0;
};
