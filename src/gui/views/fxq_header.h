// The captions over a list's columns. A menu hides columns and shows them again.
#pragma once

#include "platform/toolkit/fx_header.h"
#include "platform/toolkit/fx_menu.h"

/// A column as its list describes it.
struct FXQColumnInfo {
  enum Flag : std::uint32_t {
    CENTERED = 0x1,
    RIGHT = 0x2,
    ICON_CENTERED = 0x4,
    ICON_RIGHT = 0x8,
    ICON_ABOVE = 0x10,
    STRETCHED = 0x20,  // shares the room that the others leave
    NEVER_CUT = 0x40,  // clipped rather than shortened
    SORTABLE = 0x100,
    HIDDEN_BY_GROUPS = 0x200,  // the headings of the groups say it
    HIDDEN = 0x400,
    ALWAYS_SHOWN = 0x800,
    NOT_IN_MENU = 0x1000,
    NOT_IN_SORT_MENU = 0x2000,
    NUMBERS = 0x4000,  // sorted as numbers, not as texts
    BY_DATA = 0x8000,  // sorted by the data of the items
    NAMES_ITEM = 0x10000,
    MARKED_UP = 0x20000,  // the cells hold mark-up
    LINK = 0x40000,       // a click on the text of a cell is a command of its own
    GROUPABLE = 0x80000,  // with SORTABLE: the list can be grouped by it
    PROGRESS = 0x80000    // without SORTABLE: the cells hold a share of 100, and show it as a bar
  };
  static constexpr int unknown = -1;  // a width that the contents give

  bool has(Flag flag) const { return flags & flag; }
  bool isGroupable() const { return has(SORTABLE) && has(GROUPABLE); }
  bool isProgress() const { return !has(SORTABLE) && has(PROGRESS); }

  std::uint32_t id = 0;
  FXWString label;
  std::uint32_t flags = 0;
  int minWidth = unknown;
  int width = unknown;
  FXIcon* icon = nullptr;
  std::int32_t sortOrder = 0;  // the last one: 1 from the smallest on, -1 from the largest
  FXWString name;              // its key in the settings
  std::uint64_t data = 0;
  bool isMeasured = false;  // the least width is that of the contents
};

class FXQHeaderItem : public FXHeaderItem {
  FXDECLARE(FXQHeaderItem)

 public:
  FXQHeaderItem() = default;
  explicit FXQHeaderItem(const FXQColumnInfo& column)
      : FXHeaderItem(column.label, column.icon, std::max(column.width, 0),
                     fxData(static_cast<std::intptr_t>(column.data))),
        info(column) {}

  bool isHidden() const override { return info.has(FXQColumnInfo::HIDDEN); }
  bool isRightAligned() const override { return info.has(FXQColumnInfo::RIGHT); }
  bool isCentered() const override { return info.has(FXQColumnInfo::CENTERED); }

  FXQColumnInfo info;
};

/// Sends SEL_INSERTED or SEL_DELETED with the number of a column that is shown or hidden, after a choice in the menu
/// SEL_CHANGED, and SEL_CHANGED with -1 when the user wants to choose the columns in a dialog. The arrow keys go from
/// column to column, the space bar presses one.
class FXQHeader : public FXHeader {
  FXDECLARE(FXQHeader)

 public:
  enum { ID_COLUMN = 64, ID_LAST_COLUMN = 1064, ID_CHOOSE = 1065 };

  using FXHeader::FXHeader;
  FXQHeader() = default;

  int insertColumn(int index, const FXQColumnInfo& info, bool notify = false) {
    return insertItem(index, createItemFromInfo(info), notify);
  }
  int appendColumn(const FXQColumnInfo& info, bool notify = false) { return insertColumn(getNumItems(), info, notify); }
  virtual std::unique_ptr<FXQHeaderItem> createItemFromInfo(const FXQColumnInfo& info) {
    return std::make_unique<FXQHeaderItem>(info);
  }
  const FXQColumnInfo& getColumnInfo(int index) const { return column(index).info; }
  FXQColumnInfo& getColumnInfo(int index) { return column(index).info; }
  /// -1 when there is none.
  int findColumn(std::uint32_t id) const;
  int findColumnByName(const FXWString& name) const;
  virtual bool isColumnVisible(int index) const { return !column(index).isHidden(); }
  int getColumnWidth(int index) const { return column(index).getShownSize(); }
  std::vector<int> getColumnWidths() const;
  void showColumn(int index, bool notify = false);
  void hideColumn(int index, bool notify = false);
  /// What the caption needs, with room for the arrow of a column that can be sorted.
  int getNaturalColumnWidth(int index) const;
  /// Gives and takes width among the columns that stretch, by the widths that all of them want, until together they are
  /// this wide. None gets narrower than its least width, nor wider than so many times what it wants.
  void fitColumns(const std::vector<int>& wanted, int width, const std::vector<int>& least, int mostTimes);
  /// Whether the menu offers the dialog.
  void setOffersDialog(bool offers) { offersDialog_ = offers; }
  /// Whether there is anything in the menu.
  virtual bool fillColumnMenu(FXMenuPane* menu);

  bool canFocus() const override { return getOptions() & HEADER_BUTTON; }
  void recalc() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleItem accessibleItem(int index) const override;

  long onRightBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onCmdPost(FXObject*, FXSelector, void*);
  long onCmdColumn(FXObject*, FXSelector, void*);
  long onUpdColumn(FXObject*, FXSelector, void*);
  long onCmdChoose(FXObject*, FXSelector, void*);

 protected:
  /// The data describes the column; the rest doesn't count.
  std::unique_ptr<FXHeaderItem> createItem(const FXWString&, FXIcon*, int, void* info) override {
    return createItemFromInfo(info ? *static_cast<const FXQColumnInfo*>(info) : FXQColumnInfo());
  }

 private:
  FXQHeaderItem& column(int index) const { return static_cast<FXQHeaderItem&>(*getItem(index)); }
  void setHidden(int index, bool hidden, bool notify);
  /// To the next column that is shown, in steps of 1 or -1.
  void moveCursor(int step);
  /// Opens the menu of the columns at a place on the screen.
  void postMenu(int x, int y);

  std::unique_ptr<FXMenuPane> popup_;
  int current_ = -1;  // the column that the keys are at
  bool offersDialog_ = false;
};
