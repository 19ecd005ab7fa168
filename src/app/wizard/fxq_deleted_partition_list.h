// The list of what the search found.
#pragma once

#include "app/disks/fxq_partition_list.h"
#include "app/recovery/found_partition.h"

class FXQDeletedPartitionListItem : public FXQPartitionListItem {
  FXDECLARE(FXQDeletedPartitionListItem)

 public:
  FXQDeletedPartitionListItem() = default;
  explicit FXQDeletedPartitionListItem(const FoundPartition& find) { setFind(find); }

  const FoundPartition& getFind() const { return find_; }
  void setFind(const FoundPartition& find);

  FXWString getCellText(std::uint32_t column) const override;
  int compare(const FXQListViewItem& other, std::uint32_t column) const override;

 protected:
  FXWString getTypeText() const override;
  bool isPrimary() const override { return find_.primary; }

 private:
  FoundPartition find_;
};

class FXQDeletedPartitionList : public FXQPartitionList {
  FXDECLARE(FXQDeletedPartitionList)

 public:
  static constexpr std::uint32_t usualColumns = disk | state | label | type | capacity | free | place;

  FXQDeletedPartitionList() = default;
  FXQDeletedPartitionList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  void addFoundPartition(const FoundPartition& find);
  /// Shows exactly these, new ones at the end, and the present states of all. With check boxes the queued ones are
  /// ticked; conflicting ones can't be.
  void showFinds(const std::vector<FoundPartition>& finds);
  /// The same for one. False when it isn't in the list.
  bool updateItemState(const FoundPartition& find);
  std::vector<FoundPartition> getChosen() const;

  /// It grows with its page. In a small window, what the page says below it stays in view.
  int getDefaultHeight(int = 0) override { return 110; }

 protected:
  bool getColumnInfo(FXQColumnInfo& info) const override;
  bool readsEngine() const override { return false; }

 private:
  FXQDeletedPartitionListItem& itemAt(int row) const {
    return static_cast<FXQDeletedPartitionListItem&>(*getItem(row));
  }
};
