// The disks, or what lies on them, in columns.
#pragma once

#include <span>

#include "app/disks/fxq_lu_browser.h"
#include "common/catalogue.h"
#include "gui/views/fxq_icon_list.h"

/// The heading of a disk's rows: its name, its size and its model.
class FXQLuDiskGroup : public FXQIconGroup {
  FXDECLARE(FXQLuDiskGroup)

 public:
  using FXQIconGroup::FXQIconGroup;
  FXQLuDiskGroup() = default;
  void itemChanged() override;
};

class FXQLuListViewItem : public FXQIconItem {
  FXDECLARE(FXQLuListViewItem)

 public:
  using FXQIconItem::FXQIconItem;
  FXQLuListViewItem() = default;

 protected:
  /// Fills cells with texts of the item. Where it has none, a cell keeps its own.
  struct TextOfCell {
    std::uint32_t text;  // one of LuProcessor::TextColumn
    std::uint32_t column;
  };
  void setTexts(std::span<const TextOfCell> texts);
  const FXQLuBrowserItem& item() const { return static_cast<const FXQLuBrowserItem&>(*getItem()); }
};

inline constexpr std::uint32_t LULIST_SHOWS_EMPTY_DISKS = 0x2000000;  // as a heading

/// In groups, a disk each.
class FXQLuListView : public FXQIconList {
  FXDECLARE(FXQLuListView)

 public:
  FXQLuListView() = default;
  FXQLuListView(FXComposite* parent, Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t options);

  bool getColumnInfo(FXQColumnInfo& info) const override;
  void appendDefaultColumns() override;

 protected:
  /// A column of a derived list, but for what its place in the list says.
  struct ColumnText {
    std::uint32_t id;
    const char16_t* name;
    TextId label;
    std::uint32_t flags;
  };
  static bool describe(FXQColumnInfo& info, std::span<const ColumnText> columns);
  const FXQLuBrowser& browser() const { return static_cast<const FXQLuBrowser&>(*getBrowser().get()); }

  std::uint32_t getGroupKey(const FXQBrowserItem& item) const override;
  std::unique_ptr<FXQIconGroup> createSubgroup(std::uint32_t key, FXQIconGroup* parentGroup,
                                               const FXQBrowserItem& first) override;
  void populateEmpty(FXQBrowserItem* parent) override;
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override;
};

class FXQLuPartitionListItem : public FXQLuListViewItem {
  FXDECLARE(FXQLuPartitionListItem)

 public:
  using FXQLuListViewItem::FXQLuListViewItem;
  FXQLuPartitionListItem() = default;
  void itemChanged() override;
};

enum FXQLuPartitionListOption : std::uint32_t {
  PARTITIONLIST_SHOWS_TABLES = 0x40000000,  // the first sectors of disks
  PARTITIONLIST_SHOWS_ALL = 0x80000000      // of all disks, and not of the opened one alone
};

/// Partitions, free space, and space that belongs to something else.
class FXQLuPartitionList : public FXQLuListView {
  FXDECLARE(FXQLuPartitionList)

 public:
  enum Column : std::uint32_t {
    path = 1,
    flags,
    letter,
    label,
    capacity,
    free,
    freePercent,
    used,
    usedPercent,
    type,
    typeNumber,
    number,
    begin,
    end,
    letter95,
    letter9x,
    numberXp,
    numberLinux,
    columnCount
  };

  using FXQLuListView::FXQLuListView;
  FXQLuPartitionList() = default;

  bool getColumnInfo(FXQColumnInfo& info) const override;
  void appendDefaultColumns() override;

 protected:
  /// Whether the computer names its partitions by their devices, and not by letters.
  virtual bool usesNamingStyle3() const;
  bool isRecursive() const override { return getOptions() & PARTITIONLIST_SHOWS_ALL; }
  bool acceptsItem(const FXQBrowserItem& item) const override;
  int compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b, std::uint32_t column) const override;
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override;
};

class FXQLuDiskListItem : public FXQLuListViewItem {
  FXDECLARE(FXQLuDiskListItem)

 public:
  using FXQLuListViewItem::FXQLuListViewItem;
  FXQLuDiskListItem() = default;
  void itemChanged() override;
};

/// All disks of a computer, whichever of its items is opened.
class FXQLuDiskList : public FXQLuListView {
  FXDECLARE(FXQLuDiskList)

 public:
  enum Column : std::uint32_t { capacity = 2, model, number, interface };

  using FXQLuListView::FXQLuListView;
  FXQLuDiskList() = default;

  bool getColumnInfo(FXQColumnInfo& info) const override;
  void appendDefaultColumns() override;

 protected:
  bool setDisplayedParent(FXQBrowserItem* item) override;
  bool acceptsItem(const FXQBrowserItem& item) const override;
  int compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b, std::uint32_t column) const override;
  std::uint32_t getGroupKey(const FXQBrowserItem&) const override { return onlyGroup; }
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override;
};
