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
    lastSector = 0x2000
  };

  FXQDeletedPartitionList() = default;
  FXQDeletedPartitionList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options);

  void addFoundPartition(const FoundPartition& find);
  /// Shows the finds' present states. Rows of conflicting ones can't be chosen.
  void updateItems(const std::vector<FoundPartition>& finds);
  bool isChosen(const FoundPartition& find) const;
};
