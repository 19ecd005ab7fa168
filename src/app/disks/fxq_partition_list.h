// The partitions of a disk, read from the engine.
#pragma once

#include "app/recovery/partition_item.h"
#include "gui/views/fxq_list_view.h"

class FXQPartitionListItem : public FXQListViewItem {
  FXDECLARE(FXQPartitionListItem)

 public:
  FXQPartitionListItem() = default;
  explicit FXQPartitionListItem(const FXQPartitionItem& partition)
      : partition_(std::make_shared<FXQPartitionItem>(partition)) {}
  explicit FXQPartitionListItem(std::shared_ptr<const FXQPartitionItem> partition) : partition_(std::move(partition)) {}

  const FXQPartitionItem& getPartition() const { return *partition_; }

  FXWString getCellText(std::uint32_t column) const override;
  FXIcon* getCellIcon(std::uint32_t column) const override;
  int compare(const FXQListViewItem& other, std::uint32_t column) const override;

 protected:
  void setPartition(std::shared_ptr<const FXQPartitionItem> partition) { partition_ = std::move(partition); }
  virtual FXWString getTypeText() const;
  /// Whether it lies in the primary part of the table.
  virtual bool isPrimary() const { return partition_->has(FXQPartitionItem::isPrimary); }

 private:
  std::shared_ptr<const FXQPartitionItem> partition_ = std::make_shared<FXQPartitionItem>();
};

/// A partition by the engine's identifier, anything else by the place where it begins.
class FXQPartitionItemId : public FXQListViewItemId {
 public:
  explicit FXQPartitionItemId(const FXQPartitionItem& partition);
  bool equals(const FXQListViewItemId& other) const override;

 private:
  std::uint64_t disk_, value_;
  bool isPartition_;
};

/// Rows that can't be chosen are disabled.
enum FXQPartitionListOption : std::uint32_t {
  PARTITIONLIST_ENABLES_ALL = LISTVIEW_NOSELECT,
  PARTITIONLIST_PRIMARY = 0x10000000,
  PARTITIONLIST_LOGICAL = 0x20000000,
  PARTITIONLIST_FREE = 0x40000000
};

/// It reads again with each refresh, and follows the place at which the engine stands when it is told that the model
/// has changed, by SEL_CHANGED.
class FXQPartitionList : public FXQListView {
  FXDECLARE(FXQPartitionList)

 public:
  /// A set of them is shown.
  enum Column : std::uint32_t {
    letter = 0x1,  // or the device
    disk = letter,
    state = 0x2,  // of what was found
    flags = 0x4,
    label = 0x8,
    capacity = 0x10,
    free = 0x20,
    freeShare = 0x40,
    used = 0x80,
    usedShare = 0x100,
    type = 0x200,
    typeNumber = 0x400,
    number = 0x800,
    firstSector = 0x1000,
    lastSector = 0x2000,
    place = 0x4000  // from where to where, as sizes
  };
  static constexpr std::uint32_t usualColumns = letter | flags | label | capacity | free | type;
  enum { ID_FIRST_COLUMN = 67, ID_LAST_COLUMN = 80 };  // show or hide a column, by its bit

  FXQPartitionList() = default;
  FXQPartitionList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  std::uint32_t getShownColumns() const;
  void setShownColumns(std::uint32_t columns);
  std::unique_ptr<FXQListViewItemId> makeItemId(int row) const override;
  void refresh(std::uint32_t updates) override;

  long onModelChanged(FXObject*, FXSelector, void*);
  long onRowPressed(FXObject*, FXSelector, void*);
  long onCmdColumn(FXObject*, FXSelector, void*);
  long onUpdColumn(FXObject*, FXSelector, void*);

 protected:
  /// Those that getColumnInfo() knows. A list that knows others adds them again.
  void addColumns();
  bool getColumnInfo(FXQColumnInfo& info) const override;
  void fillItems() override;
  /// Whether the rows are those of the engine's disk.
  virtual bool readsEngine() const { return true; }
  virtual bool accepts(const FXQPartitionItem& partition) const;

 private:
  struct Reading {
    std::vector<FXQPartitionItem> partitions;
    FXQPartitionItem current;  // where the engine stands
    std::uint64_t shownDisk = 0;
  };
  static Reading read();
  /// Reads in a job, and comes back at once.
  void startReading(bool fills);
  void showReading(const Reading& reading, bool fills);

  Reading reading_;
  std::shared_ptr<bool> life_ = std::make_shared<bool>();  // for answers that come when the list is gone
};
