// The captions over a list's columns. A menu hides columns and shows them again.
#pragma once

#include "platform/toolkit/fx_header.h"
#include "platform/toolkit/fx_menu.h"

/// A column as its list describes it.
struct FXQColumnInfo {
  enum Flag : std::uint32_t {
    CENTERED = 0x1,
    RIGHT = 0x2,
    STRETCHED = 0x20,  // shares the room that the others leave
    SORTABLE = 0x100,
    HIDDEN = 0x400,
    ALWAYS_SHOWN = 0x800,
    NOT_IN_MENU = 0x1000
  };

  bool has(Flag flag) const { return flags & flag; }

  std::uint32_t id = 0;
  FXWString label;
  std::uint32_t flags = 0;
  int minWidth = 0;
};

class FXQHeaderItem : public FXHeaderItem {
  FXDECLARE(FXQHeaderItem)

 public:
  FXQHeaderItem() = default;
  explicit FXQHeaderItem(const FXQColumnInfo& column) : FXHeaderItem(column.label, nullptr, 0, nullptr), info(column) {}

  bool isHidden() const override { return info.has(FXQColumnInfo::HIDDEN); }
  bool isRightAligned() const override { return info.has(FXQColumnInfo::RIGHT); }

  FXQColumnInfo info;
};

/// Sends SEL_INSERTED or SEL_DELETED with the number of a column that is shown or hidden, and after a choice in the
/// menu SEL_CHANGED with -1. The arrow keys go from column to column, the space bar presses one.
class FXQHeader : public FXHeader {
  FXDECLARE(FXQHeader)

 public:
  enum { ID_COLUMN = 64, ID_LAST_COLUMN = 1064 };

  using FXHeader::FXHeader;
  FXQHeader() = default;

  int appendColumn(const FXQColumnInfo& info, bool notify = false) {
    return appendItem(std::make_unique<FXQHeaderItem>(info), notify);
  }
  const FXQColumnInfo& getColumnInfo(int index) const { return column(index).info; }
  /// -1 when there is none.
  int findColumn(std::uint32_t id) const;
  bool isColumnVisible(int index) const { return !column(index).isHidden(); }
  void showColumn(int index, bool notify = false);
  void hideColumn(int index, bool notify = false);
  /// What the caption needs, with room for the arrow of a column that can be sorted.
  int getNaturalColumnWidth(int index) const;

  bool canFocus() const override { return getOptions() & HEADER_BUTTON; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleItem accessibleItem(int index) const override;

  long onRightBtnPress(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onCmdPost(FXObject*, FXSelector, void*);
  long onCmdColumn(FXObject*, FXSelector, void*);
  long onUpdColumn(FXObject*, FXSelector, void*);

 private:
  FXQHeaderItem& column(int index) const { return static_cast<FXQHeaderItem&>(*getItem(index)); }
  void setHidden(int index, bool hidden, bool notify);
  /// To the next column that is shown, in steps of 1 or -1.
  void moveCursor(int step);
  /// Opens the menu of the columns at a place on the screen.
  void postMenu(int x, int y);

  std::unique_ptr<FXMenuPane> popup_;
  int current_ = -1;  // the column that the keys are at
};
