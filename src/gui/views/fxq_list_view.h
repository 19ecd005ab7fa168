// A list with columns, for rows that are few: partitions, programs.
#pragma once

#include <optional>
#include <vector>

#include "gui/views/fxq_header.h"
#include "platform/toolkit/fx_list.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "platform/toolkit/fx_tooltip.h"

class FXQListView;

/// A row. Its texts and icons belong to columns.
class FXQListViewItem : public FXListItem {
  FXDECLARE(FXQListViewItem)

 public:
  using FXListItem::FXListItem;
  FXQListViewItem() = default;

  virtual FXWString getCellText(std::uint32_t /*column*/) const { return label; }
  virtual FXIcon* getCellIcon(std::uint32_t /*column*/) const { return icon; }
  /// Shown when the pointer rests on the cell. A text that was cut shows itself.
  virtual FXWString getTooltipText(std::uint32_t /*column*/) const { return {}; }
  /// Below 0 when this row comes before the other.
  virtual int compare(const FXQListViewItem& other, std::uint32_t column) const;

  void draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const override;
  int getWidth(const FXList* list) const override;
  int getHeight(const FXList* list) const override;
  FXWString getAccessibleText() const override;

  // The list's own where there are none
  std::optional<FXStockColor> backColor, textColor;

 protected:
  /// How the contents lie in a cell.
  struct Cell {
    FXWString text;
    FXPoint textAt, iconAt;
    FXIcon* icon = nullptr;
    int width = 0;  // what the whole of it needs
    bool isCut = false;
  };
  virtual Cell layoutCell(const FXQColumnInfo& column, const FXFont& font, const FXRectangle& place) const;
  virtual void drawCell(const FXList* list, FXDC& dc, const FXQColumnInfo& column, const FXRectangle& place) const;

 private:
  friend class FXQListView;
  const FXQListView* view_ = nullptr;
};

/// Names a row, also after the list was filled anew.
class FXQListViewItemId {
 public:
  explicit FXQListViewItemId(int row = -1) : row_(row) {}
  virtual ~FXQListViewItemId() = default;
  virtual bool equals(const FXQListViewItemId& other) const { return row_ == other.row_; }

 private:
  const int row_;
};

/// Its target is asked for the tips of its rows.
class FXQList : public FXList {
  FXDECLARE(FXQList)

 public:
  using FXList::FXList;
  FXQList() = default;

  long onMotion(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);
};

/// Shows the whole of a text that was cut.
class FXQListTooltip : public FXTooltip {
  FXDECLARE(FXQListTooltip)

 public:
  FXQListTooltip() = default;
  explicit FXQListTooltip(FXQList* list);

 protected:
  FXWindow* tippedWindow() const override;

 private:
  FXQList* list_ = nullptr;
};

enum FXQListViewOption : std::uint32_t {
  LISTVIEW_NOHEADER = 0x1000000,
  LISTVIEW_HEADER_NOBUTTONS = 0x2000000,
  LISTVIEW_HEADER_BUTTONS = 0x4000000,  // after all
  LISTVIEW_NOSELECT = 0x8000000,        // selectItem() selects nothing
  LISTVIEW_CHECKS = 0x80000000          // a check box in front of each row shows whether it is selected
};

/// Sends what its list sends. Columns take the width of what they hold, until the user gives them another.
///
/// Rows come by appendItem(), or a derived list fills itself: it describes its columns in getColumnInfo(), adds them in
/// setupColumns() and its rows in fillItems().
class FXQListView : public FXScrollArea {
  FXDECLARE(FXQListView)

 public:
  /// Goes to the target with SEL_COMMAND before the list fills itself. A target that has done it clears the second.
  struct RefreshRecord {
    std::int32_t isFirst = 1, fills = 1, reserved = 0;
  };

  FXQListView() = default;
  FXQListView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
              const FXRectangle& place = {});
  ~FXQListView() override;

  void setColumns(const std::vector<FXQColumnInfo>& columns);
  /// As getColumnInfo() describes it; not at all when there is no such column.
  virtual void addColumn(std::uint32_t id);
  virtual void appendColumn(const FXQColumnInfo& info) { header_->appendColumn(info); }
  FXQHeader* getHeader() const { return header_; }
  bool hasChecks() const { return getOptions() & LISTVIEW_CHECKS; }
  /// With them several rows can be selected.
  void setChecks(bool checks);
  int checkRoom() const;

  FXList* getList() const { return list_; }
  FXTooltip* getTooltip() const { return tooltip_.get(); }
  FXQListViewItem* getItem(int row) const { return static_cast<FXQListViewItem*>(list_->getItem(row)); }
  virtual std::unique_ptr<FXQListViewItem> createItem(const FXWString& text, FXIcon* icon, void* data) const;
  /// To its place, when the rows are sorted.
  void appendItem(std::unique_ptr<FXQListViewItem> item);
  virtual void removeItem(int row, bool notify) { list_->removeItem(row, notify); }
  /// Scrolls to a row and selects it. One that can't be selected ends the selection.
  void selectItem(int row, bool notify);
  virtual std::unique_ptr<FXQListViewItemId> makeItemId(int row) const;
  /// -1 when there is none.
  int findItem(const FXQListViewItemId& id) const;
  /// In the column's last order, at first the one that compare() says; from the other end when it is sorted by this
  /// column already.
  virtual void sortByColumn(int column);
  /// Measures what the columns need that have no width of their own.
  void autoSizeColumns();
  /// The same, and rows that changed are painted again.
  void updateItems();
  /// Shares the width of the view out.
  void fitColumns();
  /// For right clicks on the rows, in place of the menu of the columns. It belongs to the caller.
  void setPopup(FXMenuPane* popup) { popup_ = popup; }

  void create() override;
  void destroy() override;
  void refresh(std::uint32_t updates) override;
  /// The rows take the keys.
  void setFocus() override { list_->setFocus(); }
  int getContentWidth() override;
  int getContentHeight() override;
  int getDefaultWidth() override { return 400; }
  int getDefaultHeight(int = 0) override { return 160; }
  void layout() override;
  void moveContents(int x, int y) override;

  long onHeaderClick(FXObject*, FXSelector, void*);
  long onHeaderChanged(FXObject*, FXSelector, void*);
  long onHeaderUpdate(FXObject*, FXSelector, void*);
  long onListMessage(FXObject*, FXSelector, void*);
  long onListMenu(FXObject*, FXSelector, void*);
  long onCmdPost(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onQueryCellTip(FXObject*, FXSelector, void*);

  enum { ID_HEADER = 63, ID_CELL_TIP = 65, ID_LIST = 66 };

 protected:
  /// Fills in what belongs to the identifier. False when there is no such column.
  virtual bool getColumnInfo(FXQColumnInfo&) const { return false; }
  virtual void setupColumns() {}
  /// Whether the rows come from fillItems(), anew with each refresh.
  virtual bool fillsItself() const { return false; }
  virtual void fillItems() {}
  /// Lets the target or fillItems() do it. What was selected stays so.
  void refill();

 private:
  int headerHeight() const;
  void measure(const FXQListViewItem& item);
  void sortItems();
  void place();
  void showRow(int row);

  bool hasColumns_ = false;   // they outlast the window
  std::vector<int> natural_;  // what each column needs
  FXQHeader* header_ = nullptr;
  FXQList* list_ = nullptr;
  std::unique_ptr<FXQListTooltip> tooltip_;
  FXMenuPane* popup_ = nullptr;
  std::optional<std::uint32_t> sortColumn_;
};
