// A browser's items as a list, a table, icons, tiles or a page of categories, whichever the user prefers.
#pragma once

#include <map>
#include <vector>

#include "gui/views/fxq_browser_view.h"
#include "gui/views/fxq_header.h"
#include "gui/views/fxq_icon_group.h"
#include "gui/views/fxq_icon_item.h"
#include "platform/toolkit/fx_text_field.h"

class FXImage;
class FXWordLayout;

/// Beside those of FXQBrowserViewOption, of which BROWSERVIEW_DISPLAY_ONLY lets the keys scroll.
enum FXQIconListOption : std::uint32_t {
  ICONLIST_GROUP_CHECKS_ITEMS = 0x800000,  // the check box of a group stands for those of its items
  ICONLIST_UNSORTED = 0x1000000,
  ICONLIST_GROUP_CHECKS = 0x4000000,
  ICONLIST_GROUP_EXPANDERS = 0x10000000,
  ICONLIST_FOCUS_IS_CURRENT = 0x20000000,  // with the focus, the view's current item becomes the browser's
  ICONLIST_OWN_COLUMNS = 0x40000000        // the name, and the details that the items fill in
};

/// The field in which the text of an item is edited.
class FXQIconListEditFiled : public FXText {
  FXDECLARE(FXQIconListEditFiled)

 public:
  using FXText::FXText;
  FXQIconListEditFiled() = default;
};

/// It offers the styles that were added to it, and the user chooses one in its menu. Style, columns, sorting and
/// grouping are kept in the settings of the window.
///
/// Derived lists describe their columns in getColumnInfo(), add them in appendDefaultColumns() and fill the cells of
/// their items in FXQIconItem::itemChanged(). The target gets SEL_CHANGED with null when the style changes, and with
/// the item when its text was edited: answering 0, it takes the old text back.
class FXQIconList : public FXQBrowserView {
  FXDECLARE(FXQIconList)

 public:
  enum ViewStyle { NONE, LIST, DETAILS, ICONS, THUMBNAILS, TILES, CATEGORY, styleCount };
  enum Column : std::uint32_t { nameColumn = 0, detailsColumn = 0x7FFFFFFE, checkColumn = 0x7FFFFFFF };
  enum ColorIndex {
    backColor,
    textColor,
    captionColor,
    focusedSelectionBack,
    selectionBack,
    focusedSelectionText,
    selectionText,
    disabledColor = 9,
    colorCount
  };
  enum ListOption : std::uint32_t {
    holdsMarkup = 0x2,  // in every cell
    showsAllLevels = 0x4,
    groupsByParents = 0x8,
    offersGrouping = 0x10,
    startsCollapsed = 0x20
  };

  /// How a style is drawn.
  struct Look {
    std::array<const FXFont*, 2> fonts{};  // items, captions of groups
    std::array<FXStockColor, colorCount> colors;
    int tileColumns = 0;     // in a category: 0 for tiles of a fixed width
    int tileWidthUnits = 0;  // in letters; 0 for the usual width
    FXWString menuLabel;     // empty: the usual one
  };

  FXQIconList() = default;
  FXQIconList(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options);
  ~FXQIconList() override;

  FXQHeader* getHeader() const { return header_; }
  std::uint32_t getListOptions() const { return listOptions_; }
  /// Before the list is created.
  void setListOptions(std::uint32_t options) { listOptions_ = options; }

  // Styles
  int getViewStyle() const { return viewStyle_; }
  void setViewStyle(int style, bool notify);
  /// Nothing happens when the list doesn't offer it.
  virtual void setViewStyleByName(const FXWString& name);
  /// The first one is shown at once.
  void addViewStyle(int style);
  /// As it stands in the settings.
  virtual FXWString getViewStyleName(int style) const;
  unsigned getIconKind() const;
  void applyLook(const Look& look);
  const Look& getLook(int style) const;
  const Look& getCurrentLook() const { return currentLook_; }
  virtual FXColor getColor(int index, const FXQBrowserItem* item = nullptr) const;
  virtual void setColor(int index, const FXStockColor& color);
  void setBackColor(const FXStockColor& color) override;
  /// In the lower right corner; it doesn't scroll. Both pictures belong to the caller.
  void setBackImage(FXImage* image);
  /// A frame around selected rows and tiles.
  void setTileImage(FXImage* image);
  const FXImage* getTileImage() const { return tileImage_; }
  virtual bool hasTileImage() const { return tileImage_ != nullptr; }
  const FXFont& getGroupFont() const { return *currentLook_.fonts[1]; }
  /// On a page of categories, all rows are as high as the highest. Else each is as high as it needs.
  bool hasUniformRows() const { return hasUniformRows_ || viewStyle_ != CATEGORY; }
  void setUniformRows(bool isUniform);

  // Columns
  /// Fills in what belongs to the identifier. False when there is no such column.
  virtual bool getColumnInfo(FXQColumnInfo& info) const;
  void appendColumn(std::uint32_t id);
  void appendColumnInfo(const FXQColumnInfo& info) { header_->appendColumn(info); }
  virtual void appendDefaultColumns();
  int getColumnOffset(std::uint32_t id) const;
  int getColumnWidth(std::uint32_t id) const;
  virtual int getHeaderWidth() const { return header_->getDefaultWidth(); }
  void autoSizeColumns();
  void fitColumns(int width);

  // Order
  virtual void sortByColumn(FXQColumnInfo& column);
  virtual void sortByColumnId(std::uint32_t id);
  /// noColumn ends the grouping.
  virtual void changeGroupColumn(std::uint32_t id);
  /// While it is grouped by a column.
  bool usesSingleGroup() const override { return listOptions_ & offersGrouping && getGroupColumn() != noColumn; }
  /// Shares the items of the only group out to the groups of the group column.
  void regroup();
  virtual std::unique_ptr<FXQIconGroup> createSubgroup(std::uint32_t key, FXQIconGroup* parentGroup,
                                                       const FXQBrowserItem& first);
  /// If the list has them.
  void giveExpander(FXQIconGroup& newGroup) const;
  /// Puts one into another group, behind those that it has.
  FXQIconGroup* addSubgroup(std::uint32_t key, FXQIconGroup& parentGroup, const FXQBrowserItem& first);

  // The check boxes of groups
  virtual FXQBrowser::CheckState computeGroupCheck(const FXQIconGroup& group) const;
  virtual void updateGroupCheck(FXQIconGroup& group);
  void updateGroupItems(const FXQIconGroup& group, bool checked);

  // Editing
  /// The user writes over the text of a cell. Enter, Tab or a click elsewhere take the new text, Escape keeps the old.
  void startEdit(FXQBrowserItem* item, std::uint32_t column);
  void commitEdit();
  void cancelEdit();
  bool isEditing() const { return editItem_ != nullptr; }
  FXText* getEditField() const { return editField_; }

  // Where things are
  int getCellWidth();
  int getCellHeight();
  virtual void arrange();
  /// Where an item begins or ends to be the current one: only then it shows its whole name. Both may be null.
  void relayoutCurrent(FXQTerminal* before, FXQTerminal* now);
  const FXQIconItem* getHotItem() const { return hotItem_; }
  // Before they go
  void clearHotItem(const FXQIconItem* item) {
    if (hotItem_ == item) hotItem_ = nullptr;
  }
  void clearHotGroup(const FXQIconGroup* group) {
    if (hotGroup_ == group) hotGroup_ = nullptr;
  }
  bool hasInput() const { return hasFocus() || (editField_ && editField_->hasFocus()); }

  void create() override;
  void recalc() override;
  void refresh(std::uint32_t updates) override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  bool hasCustomBackground() const override { return backImage_; }
  void drawBackground(FXDC& dc, const FXRectangle& area) override;
  int getTopMargin() const override;
  int getContentWidth() override;
  int getDefaultWidth() override;
  void moveContents(int x, int y) override;
  void makeVisible(const FXQTerminal& terminal) override;
  FXQTerminal* findTerminalAt(int x, int y) override;
  bool isFocused(const FXQTerminal& terminal) const override;
  void setCursor(FXQTerminal* terminal) override;
  void setSortColumn(std::uint32_t column, SortDirection direction) override;
  bool readSettings() override;
  void writeSettings() override;

  // An empty list says so, as its only row
  int accessibleItemCount() const override;
  FXAccessibleItem accessibleItem(int index) const override;

  long onHeaderClick(FXObject*, FXSelector, void*);
  long onHeaderChanged(FXObject*, FXSelector, void*);
  long onColumnShown(FXObject*, FXSelector, void*);
  long onHeaderUpdate(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onFocusSelf(FXObject*, FXSelector, void*);
  long onDisplayChanged(FXObject*, FXSelector, void*);
  long onSettingChanged(FXObject*, FXSelector, void*);
  long onCmdStyle(FXObject*, FXSelector, void*);
  long onUpdStyle(FXObject*, FXSelector, void*);
  long onCmdSort(FXObject*, FXSelector, void*);
  long onUpdSort(FXObject*, FXSelector, void*);
  long onCmdGroup(FXObject*, FXSelector, void*);
  long onUpdGroup(FXObject*, FXSelector, void*);
  long onCmdSortMenu(FXObject*, FXSelector, void*);
  long onCmdChooseColumns(FXObject*, FXSelector, void*);
  long onCmdMarkAll(FXObject*, FXSelector, void*);
  long onCmdRefresh(FXObject*, FXSelector, void*);
  long onCmdToggleCollapse(FXObject*, FXSelector, void*);
  long onEditChanged(FXObject*, FXSelector, void*);
  long onEditKey(FXObject*, FXSelector, void*);
  long onCmdEditDone(FXObject*, FXSelector, void*);
  long onCmdToggleGroupCheck(FXObject*, FXSelector, void*);
  long onCmdCheckGroup(FXObject*, FXSelector, void*);
  long onItemChecked(FXObject*, FXSelector, void*);
  long onCmdActivate(FXObject*, FXSelector, void*);
  long onCmdActivateGroup(FXObject*, FXSelector, void*);
  long onClicked(FXObject*, FXSelector, void*);
  long onItemStateChanged(FXObject*, FXSelector, void*);
  long onItemDeleted(FXObject*, FXSelector, void*);
  long onGroupAnimates(FXObject*, FXSelector, void*);
  long onAnimate(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);
  long onQueryHelp(FXObject*, FXSelector, void*);

  enum {
    ID_HEADER = 71,
    ID_FIRST_STYLE = 72,
    ID_LAST_STYLE = 77,
    ID_SORT = 78,  // and the column
    ID_LAST_SORT = 1078,
    ID_GROUP = 1079,
    ID_LAST_GROUP = 2079,
    ID_SORT_MENU = 2080,
    ID_CHOOSE_COLUMNS = 2081,
    ID_MARK_ALL = 2082,
    ID_UNMARK_ALL = 2083,
    ID_REFRESH = 2084,
    ID_TOGGLE_COLLAPSE = 2085,  // data: the group
    ID_EDIT = 2086,
    ID_EDIT_DONE = 2087,  // the item
    ID_LINK = 2088,       // to a derived list: the number of the column whose text was clicked
    ID_ANIMATE = 2089
  };

 protected:
  bool isRecursive() const override { return listOptions_ & showsAllLevels; }
  bool groupsByParent() const override { return listOptions_ & groupsByParents; }
  std::uint32_t getGroupKey(const FXQBrowserItem& item) const override;
  std::unique_ptr<FXQBrowserViewGroup> createGroup(std::uint32_t key, const FXQBrowserItem& first) override;
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override;
  void updateItem(FXQBrowserViewItem& item) override;
  void updateGroup(FXQBrowserViewGroup& group) override;
  bool isSortingEnabled() const override { return !(getOptions() & ICONLIST_UNSORTED); }
  int compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b, std::uint32_t column) const override;
  int compareGroups(const FXQBrowserViewGroup& a, const FXQBrowserViewGroup& b) const override;
  void itemsInserted() override;
  void clearItems() override;
  bool isHeadingShown(const FXQBrowserViewGroup& group) const override;
  FXAccessibleItem accessibleTerminal(const FXQTerminal& terminal) const override;
  Common::WString getItemText(const FXQBrowserViewItem& item) const override;
  /// Without an item, what the user can do with the list.
  bool fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item, std::uint32_t flags) override;
  virtual bool fillSortMenu(FXMenuPane* menu);
  virtual bool fillGroupMenu(FXMenuPane* menu);
  std::vector<FXQIconGroup*> iconGroups() const;
  /// Where a click checks an item.
  void showCheckColumn();
  void updateGroupChecks();

 private:
  bool isTable() const { return viewStyle_ == DETAILS; }
  /// Whether items lie beside each other.
  bool isGrid() const { return viewStyle_ >= ICONS; }
  /// Whether the tiles of a category are as wide as their number in a row allows.
  bool sharesWidth() const { return viewStyle_ == CATEGORY && currentLook_.tileColumns > 0 && !groups().empty(); }
  bool showsEmptyText() const { return emptyText_ && getStops().empty(); }
  /// The stop of the cursor that many steps away, -1 or 1, that can be chosen.
  FXQTerminal* nextStop(FXQTerminal* from, int step) const;
  FXQTerminal* stopForKey(std::uint32_t key) const;
  bool scrollByKey(std::uint32_t key);
  bool pressSpace(std::uint32_t state);
  void relayout(FXQTerminal* terminal);
  /// The one with the same in the group column; null when there is none yet.
  FXQIconGroup* findGroupLike(const FXQIconItem& item) const;
  void startAnimation();
  /// Whether its check box says how many of its items are checked, and not whether the item that heads it is.
  bool countsChecks(const FXQIconGroup& group) const;
  /// What the caption and the cells need.
  int measureColumn(int index, const FXQLetterWidths& letters);
  void sizeColumns();
  void layoutHeader();
  void layoutEditField();
  void settingsChanged();
  void hideForGroups(std::uint32_t column);
  Common::WString styleLabel(int style) const;

  FXQHeader* header_ = nullptr;
  FXQIconListEditFiled* editField_ = nullptr;
  std::uint32_t listOptions_ = 0;

  int viewStyle_ = NONE;
  std::vector<int> viewStyles_;
  Look baseLook_, currentLook_;
  std::map<int, Look> looks_;
  FXImage* backImage_ = nullptr;
  FXImage* tileImage_ = nullptr;
  std::unique_ptr<FXWordLayout> emptyText_;

  bool hasUniformRows_ = true;
  bool isArranged_ = false, areSettingsRead_ = false, areColumnsMeasured_ = false;
  int cellWidth_ = 0, cellHeight_ = 0;
  int fittedWidth_ = -1;

  const FXQIconItem* hotItem_ = nullptr;
  FXQIconGroup* hotGroup_ = nullptr;  // perhaps gone already
  FXTimeout animation_ = 0;
  std::unique_ptr<FXMenuPane> sortMenu_;

  FXQBrowserItemPtr editItem_;
  std::uint32_t editColumn_ = 0;
};
