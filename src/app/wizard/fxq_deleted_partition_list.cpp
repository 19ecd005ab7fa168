#include "app/wizard/fxq_deleted_partition_list.h"

#include <array>

#include "operations/number_text.h"
#include "operations/type_names.h"
#include "processor/message_format.h"
#include "texts/disk_views.h"
#include "texts/disks.h"

namespace {

using List = FXQDeletedPartitionList;

struct ColumnText {
  std::uint32_t id;
  TextId text;
  std::uint32_t flags;
};

constexpr std::uint32_t sorted = FXQColumnInfo::SORTABLE, number = FXQColumnInfo::RIGHT | sorted;
constexpr std::array<ColumnText, 15> columnTexts = {{
    {List::disk, Text::diskColumn, FXQColumnInfo::ALWAYS_SHOWN | sorted},
    {List::state, Text::stateColumn, sorted},
    {List::label, Text::labelColumn, FXQColumnInfo::STRETCHED | sorted},
    {List::type, Text::typeColumn, sorted},
    {List::capacity, Text::sizeColumn, number},
    {List::free, Text::freeColumn, number},
    {List::place, Text::placeColumn, sorted},
    {List::flags, Text::flagsColumn, 0},
    {List::freeShare, Text::freeShareColumn, number},
    {List::used, Text::usedColumn, number},
    {List::usedShare, Text::usedShareColumn, number},
    {List::typeNumber, Text::typeNumberColumn, sorted},
    {List::number, Text::numberColumn, number},
    {List::firstSector, Text::firstSectorColumn, number},
    {List::lastSector, Text::lastSectorColumn, number},
}};

FXWString sizeText(std::uint64_t sectors, const FXQPartitionItem& item) {
  return FXWString(LuProcessor::formatSizeText(sectors, item.sectorSize));
}
FXWString numberText(std::uint64_t value) { return FXWString(LuProcessor::formatNumberText(value)); }

TextId stateTextOf(const FoundPartition& find) {
  using Doubt = FoundPartition::Doubt;
  if (find.state == FoundPartition::queued) return Text::findWillBeRestored;
  if (find.doubt == Doubt::overlapsPartition) return Text::findOverlaps;
  if (find.doubt == Doubt::lostFolders) return Text::findLostFolders;
  if (find.doubt == Doubt::inForeignVolume) return Text::findInForeignVolume;
  if (find.doubt == Doubt::inOtherFind) return Text::findInOtherFind;
  return find.state == FoundPartition::conflicting ? Text::findExcluded : Text::findFound;
}

int order(std::uint64_t a, std::uint64_t b) { return a < b ? -1 : a > b; }

}  // namespace

FXIMPLEMENT(FXQDeletedPartitionListItem, FXQListViewItem, {})
FXIMPLEMENT(FXQDeletedPartitionList, FXQListView, {})

FXWString FXQDeletedPartitionListItem::getCellText(std::uint32_t column) const {
  const FXQPartitionItem& item = *find_.details;
  const bool isMeasured = item.has(FXQPartitionItem::hasFreeSpace);
  const auto shareText = [&](std::uint64_t part) {
    return isMeasured && item.length ? FXWString(LuProcessor::formatShareText(part, item.length)) : FXWString();
  };
  switch (column) {
    case List::disk:
      return item.diskName;
    case List::state:
      return FXWString(Processor::formatMessageArg(catalogueTexts[stateTextOf(find_)], find_.liesIn));
    case List::label:
      return item.label;
    case List::type:
      return LuProcessor::getFileSystemTypeName(item.fileSystem).toWString();
    case List::capacity:
      return sizeText(find_.length, item);
    case List::free:
      return isMeasured ? sizeText(item.free, item) : FXWString();
    case List::used:
      return isMeasured ? sizeText(item.usedSectors(), item) : FXWString();
    case List::freeShare:
      return shareText(item.free);
    case List::usedShare:
      return shareText(item.usedSectors());
    case List::typeNumber:
      return FXWString(LuProcessor::formatTypeNumber(item.type));
    case List::number:
      return item.number ? numberText(item.number) : FXWString();
    case List::firstSector:
      return numberText(find_.start);
    case List::lastSector:
      return numberText(find_.start + find_.length - 1);
    case List::place:
      return FXWString(Processor::formatMessage(
          catalogueTexts[Text::fromTo], {LuProcessor::formatSizeText(find_.start, item.sectorSize),
                                         LuProcessor::formatSizeText(find_.start + find_.length, item.sectorSize)}));
    case List::flags: {
      FXWString words;
      const auto add = [&](FXQPartitionItem::Flag flag, TextId text) {
        if (!item.has(flag)) return;
        if (!words.empty()) words += u", ";
        words += catalogueTexts[text];
      };
      add(FXQPartitionItem::isPrimary, Text::primaryFlag);
      add(FXQPartitionItem::isActive, Text::activeFlag);
      add(FXQPartitionItem::isHidden, Text::hiddenFlag);
      return words;
    }
    default:
      return {};
  }
}

FXIcon* FXQDeletedPartitionListItem::getCellIcon(std::uint32_t column) const {
  if (column != List::disk) return nullptr;
  const FXQPartitionItem& item = *find_.details;
  const bool isHidden = item.has(FXQPartitionItem::isHidden);
  if (!find_.primary) return FXApp::instance()->loadIcon(isHidden ? "logical_hidden" : "logical");
  return FXApp::instance()->loadIcon(isHidden                               ? "partition_hidden"
                                     : item.has(FXQPartitionItem::isActive) ? "partition_active"
                                                                            : "partition");
}

int FXQDeletedPartitionListItem::compare(const FXQListViewItem& other, std::uint32_t column) const {
  const FoundPartition& that = static_cast<const FXQDeletedPartitionListItem&>(other).find_;
  switch (column) {
    case List::disk:
      return find_.disk == that.disk ? order(find_.start, that.start) : order(find_.disk, that.disk);
    case List::capacity:
      return order(find_.length, that.length);
    case List::free:
    case List::freeShare:
      return order(find_.details->free, that.details->free);
    case List::used:
    case List::usedShare:
      return order(find_.details->usedSectors(), that.details->usedSectors());
    case List::number:
      return order(find_.details->number, that.details->number);
    case List::place:
    case List::firstSector:
    case List::lastSector:
      return order(find_.start, that.start);
    default:
      return FXQListViewItem::compare(other, column);
  }
}

FXQDeletedPartitionList::FXQDeletedPartitionList(FXComposite* parent, FXObject* target, unsigned selector,
                                                 std::uint32_t options)
    : FXQListView(parent, target, selector, options) {
  std::vector<FXQColumnInfo> columns;
  for (const ColumnText& column : columnTexts) {
    columns.push_back({column.id, catalogueTexts[column.text], column.flags, 0});
  }
  setColumns(columns);
  setShownColumns(usualColumns);
}

void FXQDeletedPartitionList::addFoundPartition(const FoundPartition& find) {
  appendItem(std::make_unique<FXQDeletedPartitionListItem>(find));
}

void FXQDeletedPartitionList::showFinds(const std::vector<FoundPartition>& finds) {
  FXList& rows = *getList();
  for (auto i = static_cast<std::size_t>(rows.getNumItems()); i < finds.size(); ++i) addFoundPartition(finds[i]);
  for (int row = 0; row < rows.getNumItems(); ++row) {
    const FoundPartition& shown = itemAt(row).getFind();
    const auto found = std::ranges::find_if(
        finds, [&](const FoundPartition& find) { return find.disk == shown.disk && find.start == shown.start; });
    if (found == finds.end()) continue;
    itemAt(row).setFind(*found);
    found->state == FoundPartition::conflicting ? rows.disableItem(row) : rows.enableItem(row);
    if (hasChecks()) found->state == FoundPartition::queued ? rows.selectItem(row) : rows.deselectItem(row);
  }
  updateItems();
}

std::vector<FoundPartition> FXQDeletedPartitionList::getChosen() const {
  std::vector<FoundPartition> chosen;
  for (int row = 0; row < getList()->getNumItems(); ++row) {
    if (getList()->isItemSelected(row)) chosen.push_back(itemAt(row).getFind());
  }
  return chosen;
}

std::uint32_t FXQDeletedPartitionList::getShownColumns() const {
  std::uint32_t columns = 0;
  for (int i = 0; i < getHeader()->getNumItems(); ++i) {
    if (getHeader()->isColumnVisible(i)) columns |= getHeader()->getColumnInfo(i).id;
  }
  return columns;
}

void FXQDeletedPartitionList::setShownColumns(std::uint32_t columns) {
  FXQHeader& header = *getHeader();
  for (int i = 0; i < header.getNumItems(); ++i) {
    columns& header.getColumnInfo(i).id ? header.showColumn(i) : header.hideColumn(i);
  }
}
