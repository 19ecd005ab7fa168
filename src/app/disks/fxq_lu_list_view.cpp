/*
 * Shows what a disk browser holds as rows and columns, in one list for partitions and other space
 * and in one for disks. acceptsItem picks the items, getGroupKey and createSubgroup put them under
 * headings, and createItem makes rows whose itemChanged copies the texts of the model into the
 * cells. A column is known by its id, which ties together its entry in getColumnInfo, its cell
 * text and its case in compareViewItems. Each class handles its own ids and leaves the rest to its
 * base.
 */
#include "app/disks/fxq_lu_list_view.h"

#include <algorithm>

#include "common/order.h"
#include "operations/partition.h"
#include "texts/disk_views.h"

using Common::order;
using LuProcessor::DiskSpace;
using LuProcessor::Partition;

FXIMPLEMENT(FXQLuDiskGroup, FXQIconGroup, {})
FXIMPLEMENT(FXQLuListViewItem, FXQIconItem, {})
FXIMPLEMENT(FXQLuPartitionListItem, FXQLuListViewItem, {})
FXIMPLEMENT(FXQLuDiskListItem, FXQLuListViewItem, {})
constexpr FXMapEntry luListMap[] = {fxMap<&FXQLuListView::onQueryHelp>(SEL_UPDATE, ID_QUERY_HELP)};
FXIMPLEMENT(FXQLuListView, FXQIconList, luListMap)
FXIMPLEMENT(FXQLuPartitionList, FXQLuListView, {})
FXIMPLEMENT(FXQLuDiskList, FXQLuListView, {})

namespace {

using enum FXQColumnInfo::Flag;
// Each set builds on the one before it or on usual: share is numeric, thus also aligned to the
// right, but hidden and kept out of the sort menu.
constexpr std::uint32_t usual = SORTABLE | STRETCHED, hidden = usual | HIDDEN, numeric = usual | RIGHT,
                        share = numeric | HIDDEN | NOT_IN_SORT_MENU;

// No letter is 0, which would come before 'A'. The value in its place is above the highest
// char16_t, 0xFFFF, so that what has no letter ranks behind what has one.
std::uint64_t letterRank(char16_t letter) { return letter ? letter : 0x7FFFFFFF; }

}  // namespace

// A disk's heading

void FXQLuDiskGroup::itemChanged() {
  FXQIconGroup::itemChanged();
  const auto* disk = static_cast<const FXQLuBrowserItem*>(getItem());
  // A group may stand without an item, and then has no disk to tell of.
  if (!disk) return;
  FXWString about = disk->getText(LuProcessor::capacityColumn);
  // The comma is set only between two texts: "500 GB" and "ABC" give "500 GB, ABC", while one of
  // them alone stands without a comma.
  if (const FXWString model = disk->getText(LuProcessor::modelColumn); !model.empty()) {
    if (!about.empty()) about += u", ";
    about += model;
  }
  setSubText(about);
}

// What both lists have in common

void FXQLuListViewItem::setTexts(std::span<const TextOfCell> texts) {
  Processor::String text;
  for (const TextOfCell& each : texts) {
    // The one string serves all cells in turn, so what it holds counts only when getText returns
    // true.
    if (item().model().getText(each.text, text, 0)) setText(each.column, text.toWString());
  }
}

FXQLuListView::FXQLuListView(FXComposite* parent, Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t options)
    : FXQIconList(parent, std::move(browser), options) {}

// Looks the column up by its id, so the order of a table doesn't matter. If the id isn't there,
// info stays untouched and the result is false, which lets the callers go on to their base with
// the same info.
bool FXQLuListView::describe(FXQColumnInfo& info, std::span<const ColumnText> columns) {
  const auto found = std::ranges::find(columns, info.id, &ColumnText::id);
  if (found == columns.end()) return false;
  info.name = found->name;
  info.label = catalogueTexts[found->label];
  // The flags are added, so those which info already has remain.
  info.flags |= found->flags;
  return true;
}

bool FXQLuListView::getColumnInfo(FXQColumnInfo& info) const {
  static constexpr ColumnText columns[] = {{nameColumn, u"NAME", Text::partitionColumn, usual | ALWAYS_SHOWN}};
  return describe(info, columns) || FXQIconList::getColumnInfo(info);
}

void FXQLuListView::appendDefaultColumns() { appendColumn(nameColumn); }

// Rows of one disk get the same key and thus one heading. What is no disk space has no disk number
// to go by and falls into the common group.
std::uint32_t FXQLuListView::getGroupKey(const FXQBrowserItem& item) const {
  const auto* space = static_cast<const FXQLuBrowserItem&>(item).as<DiskSpace>();
  return space ? space->disk : onlyGroup;
}

std::unique_ptr<FXQIconGroup> FXQLuListView::createSubgroup(std::uint32_t key, FXQIconGroup* parentGroup,
                                                            const FXQBrowserItem& first) {
  // Past this line, first is a space on a disk, because getGroupKey gives other items the key
  // onlyGroup. That is why its parent can serve as the item of the heading.
  if (key == onlyGroup || usesSingleGroup()) return FXQIconList::createSubgroup(key, parentGroup, first);
  auto group = std::make_unique<FXQLuDiskGroup>(key, first.getParent(), parentGroup);
  giveExpander(*group);
  return group;
}

// Gives a disk without rows a heading of its own, if the option asks for it. Nothing happens when
// the parent is null or no disk, or when the disk already has its group.
void FXQLuListView::populateEmpty(FXQBrowserItem* parent) {
  const auto* disk = parent ? static_cast<FXQLuBrowserItem*>(parent)->as<LuProcessor::Disk>() : nullptr;
  if (!disk || !(getOptions() & LULIST_SHOWS_EMPTY_DISKS) || findGroup(disk->number)) return;
  const auto heading = FXQBrowserItemPtr::share(parent);
  auto* group = root().addChild(std::make_unique<FXQLuDiskGroup>(disk->number, heading));
  updateGroup(*group);
  const bool isManaged = disk->kind == LuProcessor::managedDisk || disk->kind == LuProcessor::dynamicDisk;
  // FXQLuDiskGroup::itemChanged writes the size and the model to the same place, so this text has
  // to be set last in order to stay.
  group->setSubText(catalogueTexts[isManaged ? Text::managedDisksGroup : Text::disksGroup]);
}

std::unique_ptr<FXQBrowserViewItem> FXQLuListView::createItem(FXQBrowserItemPtr item) {
  return std::make_unique<FXQLuListViewItem>(std::move(item));
}

// Partitions

void FXQLuPartitionListItem::itemChanged() {
  using List = FXQLuPartitionList;
  using namespace LuProcessor;
  // Pairs a text of the model with the column it fills. The name isn't among them, so setTexts
  // leaves that cell alone. A new column needs a pair here, or its cells get no text from this
  // class.
  static constexpr TextOfCell texts[] = {{flagsColumn, List::flags},
                                         {labelColumn, List::label},
                                         {capacityColumn, List::capacity},
                                         {freeColumn, List::free},
                                         {freePercentColumn, List::freePercent},
                                         {usedColumn, List::used},
                                         {usedPercentColumn, List::usedPercent},
                                         {typeColumn, List::type},
                                         {typeNumberColumn, List::typeNumber},
                                         {numberColumn, List::number},
                                         {firstSectorColumn, List::begin},
                                         {lastSectorColumn, List::end},
                                         {letterColumn, List::letter},
                                         {letter95Column, List::letter95},
                                         {letter9xColumn, List::letter9x},
                                         {biosNameColumn, List::numberXp},
                                         {linuxNameColumn, List::numberLinux},
                                         {volumePathColumn, List::path}};
  setTexts(texts);
}

// True without a computer, and as soon as one disk has such names. A computer without disks gives
// false, as any_of finds nothing in an empty list. The answer decides whether the path is shown
// and how the name column sorts.
bool FXQLuPartitionList::usesNamingStyle3() const {
  const auto& computer = browser().getComputer();
  return !computer || std::ranges::any_of(computer->disks, [](const auto& disk) { return disk->hasLinuxNames; });
}

bool FXQLuPartitionList::getColumnInfo(FXQColumnInfo& info) const {
  static constexpr ColumnText columns[] = {
      {path, u"PATH", Text::pathColumn, usual},
      {flags, u"FLAGS", Text::flagsColumn, usual | CENTERED},
      {letter, u"LETTER", Text::letterColumn, hidden},
      {label, u"LABEL", Text::labelColumn, hidden},
      {capacity, u"CAPACITY", Text::sizeColumn, numeric},
      {free, u"FREE", Text::freeColumn, numeric},
      {freePercent, u"FREEPERCENT", Text::freeShareColumn, share},
      {used, u"USED", Text::usedColumn, numeric | HIDDEN},
      {usedPercent, u"USEDPERCENT", Text::usedShareColumn, share},
      {type, u"TYPE", Text::typeColumn, usual},
      {typeNumber, u"TYPENUMBER", Text::typeNumberColumn, hidden | NOT_IN_SORT_MENU},
      {number, u"NUMBER", Text::numberColumn, hidden},
      {begin, u"BEGIN", Text::firstSectorColumn, hidden},
      {end, u"END", Text::lastSectorColumn, hidden},
      {letter95, u"LETTER95", Text::letter95Column, hidden},
      {letter9x, u"LETTER9X", Text::letter98Column, hidden},
      {numberXp, u"NUMBERXP", Text::numberXpColumn, hidden},
      {numberLinux, u"NUMBERLINUX", Text::linuxNameColumn, hidden}};
  if (!describe(info, columns)) return FXQLuListView::getColumnInfo(info);
  // The table is constant, but this depends on the computer at hand, so the flag is added after
  // the lookup. Where letters are the names, the path is hidden.
  if (info.id == path && !usesNamingStyle3()) info.flags |= HIDDEN;
  return true;
}

void FXQLuPartitionList::appendDefaultColumns() {
  // Takes the ids in the order of the enum, up to numberLinux, which is 18. So a new column
  // belongs before columnCount and needs an entry in getColumnInfo; its place in the enum is also
  // its place in the list.
  for (std::uint32_t id = nameColumn; id < columnCount; ++id) appendColumn(id);
}

bool FXQLuPartitionList::acceptsItem(const FXQBrowserItem& item) const {
  const auto& shown = static_cast<const FXQLuBrowserItem&>(item);
  if (!browser().isVisible(&item)) return false;
  // The option alone decides about the first sectors, so they are sorted out before the other
  // kinds are asked for.
  if (shown.isMbr()) return getOptions() & PARTITIONLIST_SHOWS_TABLES;
  return shown.isPartition() || shown.isFreeSpace() || shown.isListedDiskSpace();
}

// Sorts by the values behind the cells, since texts would put "10" before "9". Columns without a
// case of their own, such as label and type, are left to the base.
int FXQLuPartitionList::compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b,
                                         std::uint32_t column) const {
  const auto* first = static_cast<const FXQLuBrowserItem&>(*a.getItem()).as<DiskSpace>();
  const auto* second = static_cast<const FXQLuBrowserItem&>(*b.getItem()).as<DiskSpace>();
  // The base also compares when one side is no disk space, or when the header doesn't have the
  // column. After this line both pointers can be used without a check.
  if (!first || !second || getHeader()->findColumn(column) < 0) return FXQLuListView::compareViewItems(a, b, column);
  // Free space is a DiskSpace but no Partition, so either of these may be null, and the helpers
  // below allow for it.
  const auto *one = dynamic_cast<const Partition*>(first), *two = dynamic_cast<const Partition*>(second);
  // What is no partition has neither letter nor number, and is neither free nor used.
  const auto by = [&](const auto& valueOf) { return order(one ? valueOf(*one) : 0, two ? valueOf(*two) : 0); };
  // Takes a pointer to the field, so that the three kinds of letters share one rule: 'C' ranks as
  // 67, 'D' as 68, and a row without a letter or without a partition as 0x7FFFFFFF.
  const auto byLetter = [&](char16_t Partition::*field) {
    return order(letterRank(one ? one->*field : u'\0'), letterRank(two ? two->*field : u'\0'));
  };
  switch (column) {
    case nameColumn:
      // With letters as names, the letter gives the order. Otherwise the name column falls through
      // and sorts like numberLinux.
      if (!usesNamingStyle3()) return byLetter(&Partition::letter);
      [[fallthrough]];
    case numberLinux:
      return by([](const Partition& p) { return p.getSchemeNumber(); });
    case flags:
      // Being active weighs more than being primary: an active primary partition gives 3, another
      // active one 2, another primary one 1, and the rest 0.
      return by([](const Partition& p) { return 2 * p.isActive + (p.kind == LuProcessor::primaryPartition); });
    case letter:
      return byLetter(&Partition::letter);
    case letter95:
      return byLetter(&Partition::letter95);
    case letter9x:
      return byLetter(&Partition::letter9x);
    case capacity:
      // Size, begin and end are known for every space, so these are read from DiskSpace, and free
      // space is sorted in among the partitions rather than counted as 0.
      return order(first->count, second->count);
    case free:
    case freePercent:
      return by([](const Partition& p) { return p.freeSectors; });
    case used:
    case usedPercent:
      return by([](const Partition& p) { return p.usedSectors(); });
    case typeNumber:
      return by([](const Partition& p) { return p.type; });
    case number:
      return by([](const Partition& p) { return p.number; });
    case begin:
      return order(first->first, second->first);
    case end:
      return order(first->last(), second->last());
    default:
      return FXQLuListView::compareViewItems(a, b, column);
  }
}

std::unique_ptr<FXQBrowserViewItem> FXQLuPartitionList::createItem(FXQBrowserItemPtr item) {
  return std::make_unique<FXQLuPartitionListItem>(std::move(item));
}

// Disks

void FXQLuDiskListItem::itemChanged() {
  using List = FXQLuDiskList;
  using namespace LuProcessor;
  static constexpr TextOfCell texts[] = {
      {capacityColumn, List::capacity}, {numberColumn, List::number}, {modelColumn, List::model}};
  setTexts(texts);
  // This cell joins two texts without anything between them, which setTexts can't do, as it puts
  // one text into one cell.
  setText(List::interface, item().getText(interfaceColumn) + item().getText(positionColumn));
}

bool FXQLuDiskList::getColumnInfo(FXQColumnInfo& info) const {
  static constexpr ColumnText columns[] = {{nameColumn, u"NAME", Text::diskNameColumn, usual | ALWAYS_SHOWN},
                                           {capacity, u"CAPACITY", Text::sizeColumn, numeric},
                                           {model, u"MODEL", Text::modelColumn, usual},
                                           {number, u"NUMBER", Text::numberColumn, hidden},
                                           {interface, u"IFACE", Text::interfaceColumn, usual}};
  // The name has an entry here too. It is found before the base is asked, so this list has its own
  // label for it.
  return describe(info, columns) || FXQLuListView::getColumnInfo(info);
}

void FXQLuDiskList::appendDefaultColumns() {
  // The ids are written out because capacity begins at 2 and a loop from the name would meet an id
  // without a column. The conversions give the members of two enums the one type that the braces
  // need.
  for (const std::uint32_t id : {std::uint32_t{nameColumn}, std::uint32_t{capacity}, std::uint32_t{model},
                                 std::uint32_t{number}, std::uint32_t{interface}}) {
    appendColumn(id);
  }
}

// Climbs from the opened item to its computer, say from a partition over its disk, so that the
// list stays the same wherever the user is. If there is no computer above, the base gets null.
bool FXQLuDiskList::setDisplayedParent(FXQBrowserItem* item) {
  auto above = FXQBrowserItemPtr::share(item);
  while (above && !static_cast<FXQLuBrowserItem&>(*above).isComputer()) above = above->getParent();
  return FXQLuListView::setDisplayedParent(above.get());
}

// Only disks may pass, as compareViewItems uses the Disk of both rows without asking whether there
// is one.
bool FXQLuDiskList::acceptsItem(const FXQBrowserItem& item) const {
  return browser().isVisible(&item) && static_cast<const FXQLuBrowserItem&>(item).isDisk();
}

int FXQLuDiskList::compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b,
                                    std::uint32_t column) const {
  const auto& first = *static_cast<const FXQLuBrowserItem&>(*a.getItem()).as<LuProcessor::Disk>();
  const auto& second = *static_cast<const FXQLuBrowserItem&>(*b.getItem()).as<LuProcessor::Disk>();
  // Size and number are compared as numbers; the name, the model and the interface go to the base.
  if (column == capacity) return order(first.getCapacity(), second.getCapacity());
  if (column == number) return order(first.ordinal, second.ordinal);
  return FXQLuListView::compareViewItems(a, b, column);
}

std::unique_ptr<FXQBrowserViewItem> FXQLuDiskList::createItem(FXQBrowserItemPtr item) {
  return std::make_unique<FXQLuDiskListItem>(std::move(item));
}
