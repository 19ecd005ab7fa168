/*
 * Shows partitions as rows of a list with sortable and switchable columns. A reading is taken in
 * an engine job, comes back by a posted call and is kept in reading_, from which fillItems() makes
 * a row for each partition. Cells, icons and sort order come from the copy that the row holds. A
 * refresh has the rows made anew, while SEL_CHANGED moves the current row and makes new rows just
 * when the engine shows another disk. Columns are single bits, so that a set of them fits in one
 * integer.
 */
#include "app/disks/fxq_partition_list.h"

#include <algorithm>

#include "common/order.h"
#include "engine/lu_api.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/number_text.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "processor/message_format.h"
#include "texts/disk_views.h"
#include "texts/disks.h"

using Common::order;
using List = FXQPartitionList;
using Item = FXQPartitionItem;

constexpr FXMapEntry partitionListMap[] = {
    fxMap<&List::onModelChanged>(SEL_CHANGED, 0),
    fxMap<&List::onRowPressed>(SEL_RIGHTBUTTONPRESS, List::ID_LIST),
    fxMap<&List::onUpdColumn>(SEL_UPDATE, List::ID_FIRST_COLUMN, List::ID_LAST_COLUMN),
    fxMap<&List::onCmdColumn>(SEL_COMMAND, List::ID_FIRST_COLUMN, List::ID_LAST_COLUMN),
};
FXIMPLEMENT(FXQPartitionListItem, FXQListViewItem, {})
FXIMPLEMENT(FXQPartitionList, FXQListView, partitionListMap)

namespace {

struct ColumnText {
  std::uint32_t id;
  TextId text;
  std::uint32_t flags;
};
constexpr std::uint32_t sorted = FXQColumnInfo::SORTABLE, number = FXQColumnInfo::RIGHT | sorted;
// The order here is the one in which addColumns() adds them, not that of their bits. There is no
// entry for state, so getColumnInfo() answers false for it unless a derived list knows it.
constexpr ColumnText columnTexts[] = {
    {List::letter, Text::letterColumn, FXQColumnInfo::ALWAYS_SHOWN | sorted},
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
};

FXWString numberText(std::uint64_t value) { return FXWString(LuProcessor::formatNumberText(value)); }

}  // namespace

// A row

FXWString FXQPartitionListItem::getTypeText() const {
  const Item& item = *partition_;
  // The first test that applies decides, so their order matters: a foreign kind wins over all
  // else, and an item without an identifier is named by its file system alone.
  if (!item.foreignKind.empty()) return item.foreignKind;
  if (!item.id) return LuProcessor::getFileSystemTypeName(item.fileSystem, item.fatWidth).toWString();
  if (item.has(Item::isRootTable)) return catalogueTexts[Text::tableSpace];
  if (item.has(Item::isContainer)) {
    return item.type ? LuProcessor::formatMbrTypeText(item.type).toWString() : catalogueTexts[Text::tableSpace];
  }
  // This comes before the test for free space, so that space with a managed name isn't called
  // unallocated.
  const FXWString managed = LuProcessor::getManagedSpaceName(item.scheme).toWString();
  if (!managed.empty()) return managed;
  if (item.has(Item::isFreeSpace)) return catalogueTexts[Text::unallocatedSpace];
  return LuProcessor::describePartitionType(item.type, item.fileSystem).toWString();
}

FXWString FXQPartitionListItem::getCellText(std::uint32_t column) const {
  const Item& item = *partition_;
  const bool isMeasured = item.has(Item::hasFreeSpace);
  // Items without an identifier count as partitions here, as they do in accepts(). They show a
  // size and a type number even if that number is 0.
  const bool isPartition = item.has(Item::isPartition) || !item.id;
  const auto sizeText = [&](std::uint64_t sectors) {
    return FXWString(LuProcessor::formatSizeText(sectors, item.sectorSize));
  };
  const auto shareText = [&](std::uint64_t part) {
    // Without a measurement, or with a length of 0, there is nothing to take a share of, and the
    // cell stays empty.
    return isMeasured && item.length ? FXWString(LuProcessor::formatShareText(part, item.length)) : FXWString();
  };
  switch (column) {
    case List::letter:
      // A device name goes first, then the name of the disk, then the letter: 'C' becomes "C:".
      // Without any of them the cell is empty.
      if (!item.name.empty()) return item.name;
      if (!item.diskName.empty()) return item.diskName;
      return item.letter ? FXWString(1, item.letter) + u":" : FXWString();
    case List::label:
      return item.label;
    case List::type:
      return getTypeText();
    case List::capacity:
      return isPartition || item.has(Item::isFreeSpace) ? sizeText(item.length) : FXWString();
    case List::free:
      return isMeasured ? sizeText(item.free) : FXWString();
    case List::used:
      return isMeasured ? sizeText(item.usedSectors()) : FXWString();
    case List::freeShare:
      return shareText(item.free);
    case List::usedShare:
      return shareText(item.usedSectors());
    case List::typeNumber:
      return isPartition || item.type ? FXWString(LuProcessor::formatTypeNumber(item.type)) : FXWString();
    case List::number:
      return item.number ? numberText(item.number) : FXWString();
    case List::firstSector:
      return numberText(item.start);
    case List::lastSector:
      // This is the last sector that belongs to the item: start 2048 and length 2048 give 4095.
      return numberText(item.start + item.length - 1);
    case List::place: {
      // The end is the first sector behind the item, unlike in the column of last sectors: 2048
      // and 2048 give 4096, which is from 1 MiB to 2 MiB with sectors of 512 bytes.
      const auto [first, end] = LuProcessor::formatPlaceTexts(item.start, item.start + item.length, item.sectorSize);
      return FXWString(Processor::formatMessage(catalogueTexts[Text::fromTo], {first, end}));
    }
    case List::flags: {
      FXWString words;
      const auto add = [&](Item::Flag flag, TextId text) {
        if (!item.has(flag)) return;
        if (!words.empty()) words += u", ";
        words += catalogueTexts[text];
      };
      add(Item::isPrimary, Text::primaryFlag);
      add(Item::isActive, Text::activeFlag);
      add(Item::isHidden, Text::hiddenFlag);
      return words;
    }
    default:
      return {};
  }
}

FXIcon* FXQPartitionListItem::getCellIcon(std::uint32_t column) const {
  if (column != List::letter) return nullptr;
  const Item& item = *partition_;
  const bool isHidden = item.has(Item::isHidden);
  // Hidden wins over active, and a logical partition has no icon of its own for being active.
  // isPrimary() is virtual, so a derived row may decide by something other than the flag.
  const char* name = item.has(Item::isFreeSpace)                                  ? "free_space"
                     : item.has(Item::isRootTable) || item.has(Item::isContainer) ? "partition_table"
                     : !isPrimary()             ? isHidden ? "logical_hidden" : "logical"
                     : isHidden                 ? "partition_hidden"
                     : item.has(Item::isActive) ? "partition_active"
                                                : "partition";
  return FXApp::instance()->loadIcon(name);
}

int FXQPartitionListItem::compare(const FXQListViewItem& other, std::uint32_t column) const {
  // The cast isn't checked: rows of one list must all be of this class or derived from it.
  const Item &one = *partition_, &two = static_cast<const FXQPartitionListItem&>(other).getPartition();
  switch (column) {
    case List::letter:
      // The letter column sorts by place, not by its text: first by disk, then by where the item
      // begins.
      return one.disk == two.disk ? order(one.start, two.start) : order(one.disk, two.disk);
    case List::capacity:
      return order(one.length, two.length);
    case List::free:
    case List::freeShare:
      return order(one.free, two.free);
    case List::used:
    case List::usedShare:
      return order(one.usedSectors(), two.usedSectors());
    case List::typeNumber:
      return order(one.type, two.type);
    case List::number:
      return order(one.number, two.number);
    case List::place:
    case List::firstSector:
    case List::lastSector:
      return order(one.start, two.start);
    default:
      return FXQListViewItem::compare(other, column);
  }
}

FXQPartitionItemId::FXQPartitionItemId(const Item& item)
    : disk_(item.disk),
      value_(item.has(Item::isPartition) && item.holderId ? item.holderId : item.start),
      isPartition_(item.has(Item::isPartition) && item.holderId) {}

bool FXQPartitionItemId::equals(const FXQListViewItemId& other) const {
  const auto* that = dynamic_cast<const FXQPartitionItemId*>(&other);
  return that && that->disk_ == disk_ && that->value_ == value_ && that->isPartition_ == isPartition_;
}

// The list

FXQPartitionList::FXQPartitionList(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options)
    : FXQListView(parent, target, selector, options) {
  // In this constructor virtual calls don't reach a derived class yet, which is why a list with
  // further columns must call addColumns() again. The columns have to exist before the next line
  // can show or hide them.
  addColumns();
  setShownColumns(usualColumns);
}

void FXQPartitionList::addColumns() {
  // Clearing first lets this run more than once without doubling columns.
  getHeader()->clearItems();
  for (const ColumnText& column : columnTexts) {
    addColumn(column.id);
    if (column.id == letter) addColumn(state);
  }
  updateItems();
}

bool FXQPartitionList::getColumnInfo(FXQColumnInfo& info) const {
  const auto found = std::ranges::find(columnTexts, info.id, &ColumnText::id);
  if (found == std::end(columnTexts)) return false;
  info.label = catalogueTexts[found->text];
  info.flags = found->flags;
  return true;
}

std::uint32_t FXQPartitionList::getShownColumns() const {
  std::uint32_t columns = 0;
  for (int i = 0; i < getHeader()->getNumItems(); ++i) {
    if (getHeader()->isColumnVisible(i)) columns |= getHeader()->getColumnInfo(i).id;
  }
  return columns;
}

void FXQPartitionList::setShownColumns(std::uint32_t columns) {
  FXQHeader& header = *getHeader();
  // Goes by the columns that the header has, so bits without a column have no effect.
  for (int i = 0; i < header.getNumItems(); ++i) {
    columns& header.getColumnInfo(i).id ? header.showColumn(i) : header.hideColumn(i);
  }
  updateItems();
}

std::unique_ptr<FXQListViewItemId> FXQPartitionList::makeItemId(int row) const {
  return std::make_unique<FXQPartitionItemId>(static_cast<FXQPartitionListItem*>(getItem(row))->getPartition());
}

bool FXQPartitionList::accepts(const Item& item) const {
  if (item.has(Item::isFreeSpace)) return getOptions() & PARTITIONLIST_FREE;
  // What has an identifier but is no partition, such as a container, is never accepted, whatever
  // the options. Items without an identifier go on to the test for primary or logical.
  if (item.id && !item.has(Item::isPartition)) return false;
  return getOptions() & (item.has(Item::isPrimary) ? PARTITIONLIST_PRIMARY : PARTITIONLIST_LOGICAL);
}

void FXQPartitionList::fillItems() {
  // One device name is enough to change the heading, since getCellText() prefers names to letters.
  // The index below isn't checked, so this relies on addColumns() having added the letter column.
  const bool hasDevices = std::ranges::any_of(reading_.partitions, [](const Item& item) { return !item.name.empty(); });
  FXQHeader& header = *getHeader();
  const int first = header.findColumn(letter);
  header.getItem(first)->label = header.getColumnInfo(first).label =
      catalogueTexts[hasDevices ? Text::partitionColumn : Text::letterColumn];
  for (const Item& partition : reading_.partitions) {
    auto row = std::make_unique<FXQPartitionListItem>(partition);
    // Rows that aren't accepted are still added, so that the list shows the whole disk. They can
    // only be disabled here, unless the option enables all.
    if (!accepts(partition) && !(getOptions() & PARTITIONLIST_ENABLES_ALL)) row->state |= FXListItem::DISABLED;
    appendItem(std::move(row));
  }
}

// Reading

FXQPartitionList::Reading FXQPartitionList::read() {
  namespace Ask = EngineQuery;
  namespace Do = EngineCommand;
  Reading reading;
  // The current place must be read before the loop below moves the engine from holder to holder.
  reading.current.fill();
  reading.shownDisk = lu_api_get(Do::filterDisk);
  const LuProcessor::SelectionGuard guard;
  lu_api_set(Do::selectHolder, 0);
  // Each step moves the engine on to the next holder that its filter lets through; a holder of 0
  // ends the loop.
  for (lu_api_set(Do::nextFilteredHolder, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextFilteredHolder, 0)) {
    reading.partitions.emplace_back().fill();
  }
  return reading;
}

void FXQPartitionList::startReading(bool fills) {
  auto* app = FXQuorvexApp::instance();
  app->runEngineJob({}, [this, app, fills, life = std::weak_ptr<bool>(life_)] {
    // The initializer of the capture runs in the job, so the engine is read there and the posted
    // call only carries the result. The list may be gone by then: its life_ has ended with it,
    // lock() gives null and the pointer to the list isn't used.
    app->postCall([this, fills, life, reading = read()] {
      if (life.lock()) showReading(reading, fills);
    });
  });
}

void FXQPartitionList::showReading(const Reading& reading, bool fills) {
  // Has to be compared before reading_ is replaced, and reading_ replaced before refill(), as
  // fillItems() takes the rows from it.
  const bool isOtherDisk = reading.shownDisk != reading_.shownDisk;
  reading_ = reading;
  if (fills || isOtherDisk) refill();
  // If no row stands for the engine's place, the current row stays as it is.
  if (const int row = findItem(FXQPartitionItemId(reading.current)); row >= 0) getList()->setCurrentItem(row, true);
}

void FXQPartitionList::refresh(std::uint32_t updates) {
  FXQListView::refresh(updates);
  if (readsEngine()) startReading(true);
}

long FXQPartitionList::onModelChanged(FXObject*, FXSelector, void*) {
  if (readsEngine()) startReading(false);
  return 1;
}

// What the user does

long FXQPartitionList::onRowPressed(FXObject*, FXSelector, void* data) {
  const auto& event = *static_cast<const FXEvent*>(data);
  const int row = getList()->getItemAt(event.x, event.y);
  // Beside the rows, on a disabled row or in a list with checks, the selection stays as it was.
  // The test for a row must come first, as getItem() needs a valid index.
  if (row >= 0 && !hasChecks() && getItem(row)->isEnabled()) getList()->selectItem(row, true);
  return 0;
}

long FXQPartitionList::onCmdColumn(FXObject*, FXSelector selector, void*) {
  // The distance from the first identifier is the number of the bit: 70 - 67 = 3 gives 0x8, the
  // label.
  const std::uint32_t column = 1U << (fxSelectorId(selector) - ID_FIRST_COLUMN);
  const int index = getHeader()->findColumn(column);
  if (index < 0 || getHeader()->getColumnInfo(index).has(FXQColumnInfo::ALWAYS_SHOWN)) return 0;
  // Flips just this bit: the usual set 0x23D without the label 0x8 becomes 0x235, and the next
  // command brings it back.
  setShownColumns(getShownColumns() ^ column);
  return 1;
}

long FXQPartitionList::onUpdColumn(FXObject* sender, FXSelector selector, void*) {
  const std::uint32_t column = 1U << (fxSelectorId(selector) - ID_FIRST_COLUMN);
  const unsigned mark = getShownColumns() & column ? ID_CHECK : ID_UNCHECK;
  sender->handle(this, fxSelector(SEL_COMMAND, mark), nullptr);
  // The letter column is disabled in the menu, in step with onCmdColumn(), which refuses to hide
  // it.
  sender->handle(this, fxSelector(SEL_COMMAND, column == letter ? ID_DISABLE : ID_ENABLE), nullptr);
  return 1;
}
