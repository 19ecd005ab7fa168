// The list of what the search found.
#pragma once

#include "app/recovery/found_partition.h"
#include "gui/views/fxq_list_view.h"

class FXQDeletedPartitionListItem : public FXQListViewItem {
  FXDECLARE(FXQDeletedPartitionListItem)

 public:
  FXQDeletedPartitionListItem() = default;
  explicit FXQDeletedPartitionListItem(const FoundPartition& find) : find_(find) {}

  const FoundPartition& getFind() const { return find_; }
  void setFind(const FoundPartition& find) { find_ = find; }

  FXWString getCellText(std::uint32_t column) const override;
  FXIcon* getCellIcon(std::uint32_t column) const override;
  int compare(const FXQListViewItem& other, std::uint32_t column) const override;

 private:
  FoundPartition find_;
};

class FXQDeletedPartitionList : public FXQListView {
  FXDECLARE(FXQDeletedPartitionList)

 public:
  enum Column : std::uint32_t {
    disk = 0x1,
    state = 0x2,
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
    place = 0x4000
  };
  static constexpr std::uint32_t usualColumns = disk | state | label | type | capacity | free | place;

  FXQDeletedPartitionList() = default;
  FXQDeletedPartitionList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  void addFoundPartition(const FoundPartition& find);
  /// Adds the new ones at their end, and shows the present states of all. With check boxes the queued ones are ticked;
  /// conflicting ones can't be.
  void showFinds(const std::vector<FoundPartition>& finds);
  std::vector<FoundPartition> getChosen() const;

  std::uint32_t getShownColumns() const;
  void setShownColumns(std::uint32_t columns);

 private:
  FXQDeletedPartitionListItem& itemAt(int row) const {
    return static_cast<FXQDeletedPartitionListItem&>(*getItem(row));
  }
};
