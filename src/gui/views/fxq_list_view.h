// A list with columns, for rows that are few: partitions, programs.
#pragma once

#include <functional>
#include <vector>

#include "platform/toolkit/fx_header.h"
#include "platform/toolkit/fx_list.h"
#include "platform/toolkit/fx_scroll_area.h"

struct FXQColumnInfo {
  enum Flag : std::uint32_t {
    CENTERED = 0x1,
    RIGHT = 0x2,
    STRETCHED = 0x20,  // shares the room that the others leave
    SORTABLE = 0x100
  };

  std::uint32_t id = 0;
  FXWString label;
  std::uint32_t flags = 0;
  int minWidth = 0;
};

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

  void setColumns(std::vector<FXQColumnInfo> columns);
  const std::vector<FXQColumnInfo>& getColumns() const { return columns_; }
  int getColumnOffset(std::size_t column) const { return header_->getItemOffset(static_cast<int>(column)); }
  int getColumnWidth(std::size_t column) const { return header_->getItemSize(static_cast<int>(column)); }
  int checkRoom() const;

  FXList* getList() const { return list_; }
  FXQListViewItem* getItem(int row) const { return static_cast<FXQListViewItem*>(list_->getItem(row)); }
  int appendItem(std::unique_ptr<FXQListViewItem> item);
  void sortByColumn(std::size_t column);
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
  void paint(FXDC& dc, const FXRectangle& area) override;

  long onHeaderClick(FXObject*, FXSelector, void*);
  long onHeaderSized(FXObject*, FXSelector, void*);
  long onListMessage(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);

 private:
  enum { ID_HEADER = 63, ID_LIST = 66 };
  int headerHeight() const;
  void fitColumns();
  void place();

  std::vector<FXQColumnInfo> columns_;
  std::vector<int> natural_;  // what each column needs
  FXHeader* header_ = nullptr;
  FXList* list_ = nullptr;
  std::size_t sortColumn_ = SIZE_MAX;
  bool descending_ = false;
};
