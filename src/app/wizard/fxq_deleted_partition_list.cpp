/*
 * Shows the finds of a search as rows and keeps them in step with the caller's list. Each row
 * holds a copy of its find and hands the find's details to the base class, which fills the columns
 * that aren't answered here. A row is known by disk and first sector: showFinds() drops, updates
 * and adds rows by that pair. With check boxes, updateItemState() turns the queued state into the
 * row's selection, and getChosen() reads the selection back.
 */
#include "app/wizard/fxq_deleted_partition_list.h"

#include <algorithm>

#include "common/order.h"
#include "operations/number_text.h"
#include "operations/type_names.h"
#include "processor/message_format.h"
#include "texts/disk_views.h"

namespace {

using Common::order;
using List = FXQDeletedPartitionList;

// The first match wins, so the order is the ranking. A queued find says so whatever its doubts,
// and a conflicting one gets the general text only when no closer reason applies: with the doubt
// inOtherFind it shows findInOtherFind, not findExcluded.
TextId stateTextOf(const FoundPartition& find) {
  using Doubt = FoundPartition::Doubt;
  if (find.state == FoundPartition::queued) return Text::findWillBeRestored;
  if (find.doubt == Doubt::overlapsPartition || find.isUnderNewPartition()) return Text::findOverlaps;
  if (find.lacksDisk) return Text::findOnUnpluggedDisk;
  if (find.lacksEntry) return Text::findWithoutEntry;
  if (find.doubt == Doubt::lostFolders) return Text::findLostFolders;
  if (find.doubt == Doubt::inForeignVolume) return Text::findInForeignVolume;
  if (find.doubt == Doubt::inOtherFind) return Text::findInOtherFind;
  if (find.doubt == Doubt::unusualPlace) return Text::findAtUnusualPlace;
  if (find.doubt == Doubt::copyOfPartition) return Text::findCopyOfPartition;
  return find.state == FoundPartition::conflicting ? Text::findExcluded : Text::findFound;
}

}  // namespace

FXIMPLEMENT(FXQDeletedPartitionListItem, FXQPartitionListItem, {})
FXIMPLEMENT(FXQDeletedPartitionList, FXQPartitionList, {})

void FXQDeletedPartitionListItem::setFind(const FoundPartition& find) {
  // Both must change together, as the cells mix values of the find with those of its details.
  find_ = find;
  setPartition(find.details);
}

FXWString FXQDeletedPartitionListItem::getTypeText() const {
  return LuProcessor::getFileSystemTypeName(getPartition().fileSystem, getPartition().fatWidth).toWString();
}

// The partition may be longer than what was read of it.
FXWString FXQDeletedPartitionListItem::getCellText(std::uint32_t column) const {
  switch (column) {
    case List::disk:
      return getPartition().diskName;
    case List::state:
      return FXWString(Processor::formatMessageArg(catalogueTexts[stateTextOf(find_)], find_.liesIn));
    case List::capacity:
      return FXWString(LuProcessor::formatSizeText(find_.length, getPartition().sectorSize));
    case List::typeNumber:
      return FXWString(LuProcessor::formatTypeNumber(getPartition().type));
    case List::firstSector:
      return FXWString(LuProcessor::formatNumberText(find_.start));
    case List::lastSector:
      // The last sector itself, so a find at 2048 with 100 sectors ends at 2147. The place below
      // is given the end after it, 2148.
      return FXWString(LuProcessor::formatNumberText(find_.start + find_.length - 1));
    case List::place: {
      const auto [first, end] =
          LuProcessor::formatPlaceTexts(find_.start, find_.start + find_.length, getPartition().sectorSize);
      return FXWString(Processor::formatMessage(catalogueTexts[Text::fromTo], {first, end}));
    }
    default:
      return FXQPartitionListItem::getCellText(column);
  }
}

int FXQDeletedPartitionListItem::compare(const FXQListViewItem& other, std::uint32_t column) const {
  // The cast relies on the list holding no other kind of item.
  const FoundPartition& that = static_cast<const FXQDeletedPartitionListItem&>(other).find_;
  switch (column) {
    case List::disk:
      // Finds on the same disk follow each other by their place on it.
      return find_.disk == that.disk ? order(find_.start, that.start) : order(find_.disk, that.disk);
    case List::capacity:
      return order(find_.length, that.length);
    case List::place:
    case List::firstSector:
    case List::lastSector:
      return order(find_.start, that.start);
    default:
      return FXQPartitionListItem::compare(other, column);
  }
}

FXQDeletedPartitionList::FXQDeletedPartitionList(FXComposite* parent, FXObject* target, unsigned selector,
                                                 std::uint32_t options)
    : FXQPartitionList(parent, target, selector, options) {
  // In the body of this constructor, virtual calls already reach this class's getColumnInfo(),
  // which knows the state column. From the base's constructor they wouldn't.
  addColumns();
  setShownColumns(usualColumns);
}

bool FXQDeletedPartitionList::getColumnInfo(FXQColumnInfo& info) const {
  // The state column is answered without asking the base, which may refuse a column and so end the
  // method below.
  if (info.id == state) {
    info.label = catalogueTexts[Text::stateColumn];
    info.flags = FXQColumnInfo::SORTABLE;
    return true;
  }
  if (!FXQPartitionList::getColumnInfo(info)) return false;
  if (info.id == disk) info.label = catalogueTexts[Text::diskColumn];
  return true;
}

void FXQDeletedPartitionList::addFoundPartition(const FoundPartition& find) {
  appendItem(std::make_unique<FXQDeletedPartitionListItem>(find));
}

void FXQDeletedPartitionList::showFinds(const std::vector<FoundPartition>& finds) {
  // Runs from the end, so that removing a row doesn't shift those still to be looked at.
  for (int row = getList()->getNumItems(); row-- > 0;) {
    const FoundPartition& shown = itemAt(row).getFind();
    const auto isIt = [&](const FoundPartition& find) { return find.disk == shown.disk && find.start == shown.start; };
    if (std::ranges::none_of(finds, isIt)) removeItem(row, false);
  }
  for (const FoundPartition& find : finds) {
    // A new row is updated once more after it was added, because only updateItemState() disables
    // or ticks it. A second find with the same disk and start would just overwrite the first one's
    // row.
    if (updateItemState(find)) continue;
    addFoundPartition(find);
    updateItemState(find);
  }
  updateItems();
}

bool FXQDeletedPartitionList::updateItemState(const FoundPartition& find) {
  FXList& rows = *getList();
  for (int row = 0; row < rows.getNumItems(); ++row) {
    const FoundPartition& shown = itemAt(row).getFind();
    if (shown.disk != find.disk || shown.start != find.start) continue;
    itemAt(row).setFind(find);
    find.state == FoundPartition::conflicting ? rows.disableItem(row) : rows.enableItem(row);
    // Without check boxes the selection is the user's own and is left alone.
    if (hasChecks()) find.state == FoundPartition::queued ? rows.selectItem(row) : rows.deselectItem(row);
    rows.update();
    return true;
  }
  return false;
}

// The finds come as copies in the order of the rows, each in the state last shown.
std::vector<FoundPartition> FXQDeletedPartitionList::getChosen() const {
  std::vector<FoundPartition> chosen;
  for (int row = 0; row < getList()->getNumItems(); ++row) {
    if (getList()->isItemSelected(row)) chosen.push_back(itemAt(row).getFind());
  }
  return chosen;
}
