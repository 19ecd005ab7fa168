// A list with columns, for rows that are few: partitions, programs.
#pragma once

#include <vector>

#include "gui/views/fxq_header.h"
#include "platform/toolkit/fx_list.h"
#include "platform/toolkit/fx_scroll_area.h"

class FXQListView;

/// A row. Its texts and icons belong to columns.
class FXQListViewItem : public FXListItem {
  FXDECLARE(FXQListViewItem)

 public:
  virtual FXWString getCellText(std::uint32_t /*column*/) const { return label; }
  virtual FXIcon* getCellIcon(std::uint32_t /*column*/) const { return nullptr; }
  /// Below 0 when this row comes before the other.
  virtual int compare(const FXQListViewItem& other, std::uint32_t column) const;

  void draw(const FXList* list, FXDC& dc, int x, int y, int w, int h) const override;
  int getWidth(const FXList* list) const override;
  int getHeight(const FXList* list) const override;
  FXWString getAccessibleText() const override;

 private:
  friend class FXQListView;
  void drawCell(const FXList* list, FXDC& dc, const FXQColumnInfo& column, const FXRectangle& place) const;
  int cellWidth(const FXFont& font, std::uint32_t column) const;

  const FXQListView* view_ = nullptr;
};

/// Its target is asked for the tips of its rows.
class FXQList : public FXList {
  FXDECLARE(FXQList)

 public:
  using FXList::FXList;
  FXQList() = default;

  long onQueryTip(FXObject*, FXSelector, void*);
};

enum FXQListViewOption : std::uint32_t {
  LISTVIEW_CHECKS = 0x10000000  // a check box in front of each row shows whether it is selected
};

/// Sends what its list sends. Columns take the width of what they hold, until the user gives them another.
class FXQListView : public FXScrollArea {
  FXDECLARE(FXQListView)

 public:
  FXQListView() = default;
  FXQListView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
              const FXRectangle& place = {});

  void setColumns(const std::vector<FXQColumnInfo>& columns);
  FXQHeader* getHeader() const { return header_; }
  bool hasChecks() const { return getOptions() & LISTVIEW_CHECKS; }
  /// With them several rows can be selected.
  void setChecks(bool checks);
  int checkRoom() const;

  FXList* getList() const { return list_; }
  FXQListViewItem* getItem(int row) const { return static_cast<FXQListViewItem*>(list_->getItem(row)); }
  /// To its place, when the rows are sorted.
  void appendItem(std::unique_ptr<FXQListViewItem> item);
  /// The first time in the order that compare() says, then from the other end.
  void sortByColumn(int column);
  /// Measures the columns anew; rows that changed are painted again.
  void updateItems();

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
  long onListMessage(FXObject*, FXSelector, void*);
  long onListMenu(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);

 private:
  enum { ID_HEADER = 63, ID_LIST = 66 };
  int headerHeight() const;
  void measure(const FXQListViewItem& item);
  void sortItems();
  void fitColumns();
  void place();

  std::vector<int> natural_;  // what each column needs
  FXQHeader* header_ = nullptr;
  FXList* list_ = nullptr;
  int sortColumn_ = -1;
  bool descending_ = false;
};
