#include "engine/model/logical_partitions.h"

#include <algorithm>
#include <span>
#include <utility>

#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/stddisk.h"
#include "engine/model/table_io.h"
#include "fdisk/format/remains.h"

using Entry = MbrTableHolder::Entry;
using Fdisk::Format::MbrEntry;

namespace {

constexpr std::uint8_t extendedType = 0x05;
constexpr std::uint8_t extendedLbaType = 0x0F;
constexpr unsigned noSlot = 4;

std::uint64_t endOf(const holder& item) { return item.first + item.count; }

unsigned findSlot(const MbrTableHolder& table, std::array<unsigned, 4> order) {
  const auto found = std::ranges::find_if(order, [&](unsigned slot) { return table.getEntries()[slot].isFree(); });
  return found == order.end() ? noSlot : *found;
}
unsigned findDataSlot(const MbrTableHolder& table, std::uint64_t start, std::uint64_t length) {
  return findDeletedEntry(table, start, length).value_or(findSlot(table, {0, 1, 2, 3}));
}

/// The slot that leads on, also if it leads nowhere any more, or one that can.
unsigned findLinkSlot(const MbrTableHolder& table) {
  const auto& entries = table.getEntries();
  const auto link = std::ranges::find_if(entries, &MbrEntry::isLink, &Entry::raw);
  return link != entries.end() ? static_cast<unsigned>(link - entries.begin()) : findSlot(table, {1, 2, 3, 0});
}

/// A sector for the table of a partition at start, not before `from`: the wanted one, else the one right in front of
/// the partition. Any other may belong to a neighbour that is still lost: some programs leave no more room between two
/// logical partitions. 0 when there is none.
std::uint64_t findTablePlace(const stddisk& disk, std::uint64_t start, std::uint64_t from, std::uint64_t wanted) {
  for (const std::uint64_t place : {wanted, start - 1}) {
    if (place >= from && place < start && mayHoldTable(disk, place, start)) return place;
  }
  return 0;
}

/// The wanted place for the table of the partition at start, if it has none of its own; 0: any.
std::uint64_t findOldTableOf(const stddisk& disk, std::uint64_t start) {
  const std::vector<LostVolume>& known = disk.lostVolumes;
  const auto found = std::ranges::find(known, start, &LostVolume::first);
  return found == known.end() ? 0 : found->oldTable;
}

unsigned countPartitions(const MbrTableHolder& table) {
  return static_cast<unsigned>(
      std::ranges::count_if(table.getEntries(), [](const Entry& entry) { return entry.partition != nullptr; }));
}

/// Entries count from their table. One that lost its type is still found by its place, and garbage would turn into a
/// partition at another. Before its table neither can be.
void keepOtherEntries(MbrTableHolder& table, std::uint64_t oldFirst) {
  for (Entry& entry : table.getEntries()) {
    const bool isData = entry.raw.count.value() != 0 && !Fdisk::Format::isExtendedType(entry.raw.type);
    if (entry.partition || !isData || entry.raw.start.value() == 0) continue;
    const std::uint64_t start = oldFirst + entry.raw.start.value();
    if (start > table.first && start - table.first <= mbrLimit) {
      entry.raw.start = static_cast<std::uint32_t>(start - table.first);
    } else {
      entry = {};
    }
  }
}

/// What the old sector holds is left to the partition that comes to lie there.
void moveTable(MbrTableHolder& table, std::uint64_t sector) {
  Entry& own = *std::ranges::find_if(table.getEntries(), [](const Entry& entry) { return entry.partition != nullptr; });
  auto& previous = static_cast<MbrTableHolder&>(*table.parent);
  keepOtherEntries(table, std::exchange(table.first, sector));
  own.raw.start = static_cast<std::uint32_t>(own.partition->first - sector);
  table.unwritten = MbrTableHolder::Unwritten::newTable;
  previous.getEntries()[table.entryIndex].raw.place(sector, endOfLink(table, endOf(*own.partition)) - sector,
                                                    firstTableOf(table).first, table.disk->geometry());
  previous.markChanged();
}

/// Whether anything but the partition and its table lies in [first, end).
bool hasOthersIn(const holder& partition, std::uint64_t first, std::uint64_t end) {
  for (const holder* item = partition.disk->holders.head; item; item = item->link.next) {
    const bool isOther = !item->isFreeSpace() && item != &partition && item != partition.parent;
    if (isOther && item->first < end && endOf(*item) > first) return true;
  }
  return false;
}

/// Whether garbage in one of the tables would turn into a partition if the extended partition ended there.
bool showsGarbage(const MbrTableHolder& first, std::uint64_t extendedEnd) {
  std::uint64_t end = extendedEnd;
  for (const MbrTableHolder* table = &first; table;) {
    if (table->endBeforeGarbage(end) < end) return true;
    const Entry* link = table->extendedEntry();
    table = link ? link->table.get() : nullptr;
    if (table) end = std::min(table->first + link->raw.count.value(), extendedEnd);
  }
  return false;
}

/// Garbage that says where the partition was. It would be shown as a second one there.
std::pair<MbrTableHolder*, unsigned> findGarbageOf(MbrTableHolder& first, std::uint64_t start, std::uint64_t length) {
  for (MbrTableHolder* table = &first; table;) {
    for (const unsigned slot : {2, 3}) {
      const Entry& entry = table->getEntries()[slot];
      const bool isThere = table->first + entry.raw.start.value() == start && entry.raw.count.value() == length;
      if (entry.isGarbage && isThere) return {table, slot};
    }
    Entry* link = table->extendedEntry();
    table = link ? link->table.get() : nullptr;
  }
  return {};
}

/// Where no other partition is, some programs show garbage as one.
void dropGarbageOfEmpty(MbrTableHolder& extended) {
  const auto isUsed = [](const Entry& entry) { return entry.partition || entry.table; };
  if (std::ranges::any_of(extended.getEntries(), isUsed)) return;
  for (Entry& entry : extended.getEntries()) {
    if (entry.isGarbage) entry = {};
  }
}

/// One extended partition with its tables in the order of their links.
class Chain {
 public:
  explicit Chain(Entry& extended) : entry_(extended) {
    for (MbrTableHolder* table = entry_.table.get(); table;) {
      tables_.push_back(table);
      const Entry* link = table->extendedEntry();
      table = link ? link->table.get() : nullptr;
    }
  }

  LogicalSlot add(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length);

 private:
  static const holder* partitionOf(const MbrTableHolder& table) {
    for (const Entry& entry : table.getEntries()) {
      if (entry.partition) return entry.partition.get();
    }
    return nullptr;
  }
  std::uint64_t findPlace(std::uint64_t start, std::uint64_t from, std::uint64_t wanted) const;
  MbrTableHolder* findHost(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length) const;
  MbrTableHolder& findPredecessor(std::uint64_t start) const;
  MbrTableHolder* insertAfter(MbrTableHolder& table, std::uint64_t place, std::uint64_t end);
  bool makeRoomIn(MbrTableHolder& host, std::uint64_t start, std::uint64_t end);

  Entry& entry_;
  std::vector<MbrTableHolder*> tables_;
};

std::uint64_t Chain::findPlace(std::uint64_t start, std::uint64_t from, std::uint64_t wanted) const {
  for (const MbrTableHolder* table : tables_) {
    if (table->first < start) from = std::max(from, table->first + 1);
    for (const Entry& entry : table->getEntries()) {
      if (entry.partition && entry.partition->first < start) from = std::max(from, endOf(*entry.partition));
      const std::uint64_t typelessEnd = table->first + entry.raw.start.value() + entry.raw.count.value();
      if (entry.lostItsType() && typelessEnd <= start) from = std::max(from, typelessEnd);
    }
  }
  return findTablePlace(*entry_.table->disk, start, from, wanted);
}

/// The table that is to take over a partition instead of a new one: the one at its table's place or with its old entry,
/// or the extended partition's first table if the partition comes before all others.
MbrTableHolder* Chain::findHost(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length) const {
  const auto same = std::ranges::find_if(tables_, [&](const MbrTableHolder* table) {
    return table->first == tableStart || findDeletedEntry(*table, start, length);
  });
  if (same != tables_.end()) return *same;
  const bool comesFirst = std::ranges::none_of(tables_, [&](const MbrTableHolder* table) {
    const holder* partition = partitionOf(*table);
    return partition && partition->first < start;
  });
  return comesFirst ? tables_.front() : nullptr;
}

/// In a chain that isn't in disk order all numbers stay if the new table comes last.
MbrTableHolder& Chain::findPredecessor(std::uint64_t start) const {
  const auto placeOf = [](const MbrTableHolder* table) {
    const holder* partition = partitionOf(*table);
    return partition ? partition->first : table->first;
  };
  if (!std::ranges::is_sorted(tables_, {}, placeOf)) return *tables_.back();
  const auto next = std::ranges::upper_bound(tables_, start, {}, placeOf);
  return next == tables_.begin() ? *tables_.front() : **std::prev(next);
}

/// Links a new table in. What came behind the old one comes behind the new one now.
MbrTableHolder* Chain::insertAfter(MbrTableHolder& table, std::uint64_t place, std::uint64_t end) {
  const unsigned slot = findLinkSlot(table);
  if (slot == noSlot) return nullptr;
  auto added = std::make_unique<MbrTableHolder>(table.disk, place, slot, &table);
  added->unwritten = MbrTableHolder::Unwritten::newTable;
  Entry& link = table.getEntries()[slot];
  if (link.table) {
    Entry& further = added->getEntries()[1];
    further.raw = link.raw;
    further.table = std::move(link.table);
    further.table->parent = added.get();
    further.table->entryIndex = 1;
  }
  link.raw = {};
  link.raw.type = extendedType;
  link.raw.place(place, end - place, tables_.front()->first, table.disk->geometry());
  link.table = std::move(added);
  table.markChanged();
  return link.table.get();
}

/// A table that describes a later partition gives it a table of its own. Partitioning programs leave such tables when
/// they delete the extended partition's first partition.
bool Chain::makeRoomIn(MbrTableHolder& host, std::uint64_t start, std::uint64_t end) {
  // Beside another one, most tools wouldn't see a partition without a type, and drop it with their next change.
  const auto used = std::ranges::find_if(host.getEntries(), [&](const Entry& entry) {
    const bool isTypeless = entry.lostItsType() && !givesWay(host, entry, start, end - start);
    return entry.partition || (isTypeless && mayBeInUse(host, entry.raw));
  });
  if (used == host.getEntries().end()) return findDataSlot(host, start, end - start) != noSlot;
  const holder* later = used->partition.get();
  const std::uint64_t first = later ? later->first : host.first + used->raw.start.value();
  if (first < end) return false;
  const std::uint64_t oldTable = findOldTableOf(*host.disk, first);
  // A table for one without a type would break the chain outside the extended partition. Not all tools follow one that
  // leads backwards, so only a partition that had a table of its own gets that back.
  const Entry* link = host.extendedEntry();
  const bool leadsOn = link && link->table->first > host.first && oldTable == 0;
  const std::uint64_t limit = leadsOn ? link->table->first : tables_.front()->first + entry_.raw.count.value();
  if (!later && first >= limit) return false;
  const std::uint64_t place = findPlace(first, end, oldTable);
  // A find around one without a type may still come back, and none of its sectors is free.
  if (place == 0 || (!later && !mayHoldTable(*host.disk, place, 0))) return false;
  MbrTableHolder* own = insertAfter(host, place, later ? endOf(*later) : first + used->raw.count.value());
  if (!own) return false;

  Entry& moved = own->getEntries()[0];
  moved.raw = used->raw;
  moved.raw.start = static_cast<std::uint32_t>(first - place);
  moved.state = used->state;
  moved.partition = std::move(used->partition);
  if (moved.partition) {
    moved.partition->parent = own;
    moved.partition->entryIndex = 0;
  }
  used->raw = {};
  used->state = 0;
  return true;
}

LogicalSlot Chain::add(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length) {
  const std::uint64_t end = start + length;
  MbrTableHolder* table = findHost(start, tableStart, length);
  if (!table || !makeRoomIn(*table, start, end)) {
    const std::uint64_t place = findPlace(start, tables_.front()->first + 1, tableStart);
    table = place != 0 ? insertAfter(findPredecessor(start), place, end) : nullptr;
  }
  if (!table) return {};
  table->markChanged();
  // One that gave way to this partition has changed it, too. But this one's old entry goes last.
  const bool isNew = table->unwritten == MbrTableHolder::Unwritten::newTable;
  (isNew ? static_cast<MbrTableHolder&>(*table->parent) : *table).isWrittenLast = false;
  for (MbrTableHolder* covered : tables_) {
    if (covered->first >= start && covered->first < end) moveTable(*covered, partitionOf(*covered)->first - 1);
  }
  return {table, findDataSlot(*table, start, length)};
}

/// Whether an entry of the MBR leads into the range.
bool reachesInto(const Entry& entry, std::uint64_t first, std::uint64_t end) {
  const std::uint64_t start = entry.raw.start.value(), count = entry.raw.count.value();
  return entry.raw.type != 0 && count != 0 && start < end && start + count > first;
}

/// Where the extended partition began that held the lost partition at start: at the table of the first of those that
/// lay in it side by side, not before `from`. They can still come back later then, for it never grows downwards. 0
/// where the partition isn't known as a lost logical one.
std::uint64_t findOldExtended(const stddisk& disk, std::uint64_t start, std::uint64_t from) {
  std::vector<LostVolume> volumes = disk.lostVolumes;
  for (const VolumeExtent& used : disk.usedAndLost) volumes.push_back({used.first, used.count, LostVolume::foreign});
  std::ranges::stable_sort(volumes, {}, &LostVolume::first);
  std::uint64_t first = 0;
  for (const LostVolume& volume : volumes) {
    if (volume.standing == LostVolume::overwritten) continue;
    const bool wasLogical = volume.standing == LostVolume::certain && volume.oldTable >= from;
    if (wasLogical && first == 0) first = volume.oldTable;
    if (!wasLogical && volume.first >= from) first = 0;
    if (volume.first == start) return wasLogical ? first : 0;
    from = std::max(from, volume.end());
  }
  return 0;
}

LogicalSlot makeExtended(MbrTableHolder& root, std::uint64_t start, std::uint64_t tableStart, std::uint64_t end) {
  const stddisk& disk = *root.disk;
  std::uint64_t from = 1;
  for (const Entry& entry : root.getEntries()) {
    const std::uint64_t first = entry.raw.start.value(), count = entry.raw.count.value();
    if (entry.raw.type != 0 && first < start) from = std::max(from, first + count);
  }
  std::array<unsigned, 4> order = {1, 2, 3, 0};
  std::stable_partition(order.begin(), order.end(), [&](unsigned each) { return !disk.former.keeps(each); });
  const std::uint64_t oldStart = findOldExtended(disk, start, from);
  const std::uint64_t place = oldStart != 0 ? oldStart : findTablePlace(disk, start, from, tableStart);
  const unsigned slot = findDeletedEntry(root, place, end - place).value_or(findSlot(root, order));
  if (slot == noSlot || place == 0) return {};

  Entry& entry = root.getEntries()[slot];
  const Geometry& geometry = disk.geometry();
  const std::uint64_t chsLimit = 1024ull * (geometry.lastHead + 1u) * geometry.sectorsPerTrack;
  entry.raw.type = end > chsLimit ? extendedLbaType : extendedType;
  entry.raw.place(place, end - place, 0, geometry);
  entry.table = std::make_unique<MbrTableHolder>(root.disk, place, slot, &root);
  entry.table->unwritten = MbrTableHolder::Unwritten::newTable;
  root.markChanged();
  return {entry.table.get(), 0};
}

/// Whether the extended partition came with what is queued, and has lost all that was in it.
bool isNewAndEmpty(const MbrTableHolder& extended) {
  const MbrTableHolder* saved = extended.disk->getMbrTableHolder(savedLayout);
  return std::ranges::all_of(extended.getEntries(), &Entry::isFree) && saved && !saved->extendedEntry();
}

}  // namespace

const MbrTableHolder& firstTableOf(const MbrTableHolder& table) {
  return table.parent->isRootTable() ? table : firstTableOf(static_cast<const MbrTableHolder&>(*table.parent));
}

LogicalSlot addLogicalSlot(MbrTableHolder& root, std::uint64_t start, std::uint64_t tableStart, std::uint64_t length) {
  const std::uint64_t end = start + length;
  if (end - 1 > mbrLimit) return {};
  auto& entries = root.getEntries();
  const auto isExtended = [](const Entry& entry) { return Fdisk::Format::isExtendedType(entry.raw.type); };
  auto extended = std::ranges::find_if(
      entries, [&](const Entry& entry) { return isExtended(entry) && reachesInto(entry, start, start + 1); });
  if (extended == entries.end()) extended = std::ranges::find_if(entries, isExtended);
  if (extended == entries.end()) return makeExtended(root, start, tableStart, end);
  if (!extended->table) return {};
  if (start <= extended->table->first && isNewAndEmpty(*extended->table)) {
    Entry old = std::exchange(*extended, {});
    const LogicalSlot added = makeExtended(root, start, tableStart, end);
    if (!added.table) *extended = std::move(old);
    return added;
  }

  // Never downwards: its first table would move, and the numbers of the partitions with it.
  const std::uint64_t first = extended->table->first, oldEnd = first + extended->raw.count.value();
  const auto isInTheWay = [&](const Entry& entry) { return reachesInto(entry, oldEnd, end); };
  if (start <= first || (end > oldEnd && std::ranges::any_of(entries, isInTheWay))) return {};
  if (end <= oldEnd) return Chain(*extended).add(start, tableStart, length);

  const auto [table, slot] = findGarbageOf(*extended->table, start, length);
  Entry old = table ? std::exchange(table->getEntries()[slot], {}) : Entry{};
  const LogicalSlot added =
      showsGarbage(*extended->table, end) ? LogicalSlot{} : Chain(*extended).add(start, tableStart, length);
  if (!added.table) {
    if (table) table->getEntries()[slot] = std::move(old);
    return {};
  }
  if (table) table->markChanged();
  extended->raw.place(first, end - first, 0, root.disk->geometry());
  root.markChanged();
  return added;
}

std::unique_ptr<holder> removeLogicalSlot(MbrTableHolder& table, unsigned slot) {
  std::unique_ptr<holder> removed = std::move(table.getEntries()[slot].partition);
  table.getEntries()[slot] = {};
  table.markChanged();
  const auto isEmpty = [&] {
    return std::ranges::none_of(table.getEntries(), [](const Entry& entry) { return entry.partition != nullptr; });
  };
  if (!isEmpty()) return removed;

  auto& previous = static_cast<MbrTableHolder&>(*table.parent);
  if (!previous.isRootTable()) {
    Entry& link = previous.getEntries()[table.entryIndex];
    const std::unique_ptr<MbrTableHolder> emptied = std::move(link.table);
    Entry* further = emptied->extendedEntry();
    link = further ? std::move(*further) : Entry{};
    if (link.table) {
      link.table->parent = &previous;
      link.table->entryIndex = emptied->entryIndex;
    }
    previous.markChanged();
    if (previous.parent->isRootTable()) dropGarbageOfEmpty(previous);
    return removed;
  }
  while (isEmpty() && table.extendedEntry()) {
    const std::unique_ptr<MbrTableHolder> second = std::move(table.extendedEntry()->table);
    keepOtherEntries(*second, std::exchange(second->first, table.first));
    for (unsigned each = 0; each < noSlot; ++each) {
      Entry &own = table.getEntries()[each], &further = second->getEntries()[each];
      // Garbage stays in its sector.
      if (further.isGarbage) further = {};
      if (!own.isGarbage || !further.isFree()) own = std::move(further);
    }
    for (Entry& entry : table.getEntries()) {
      if (entry.table) entry.table->parent = &table;
      if (!entry.partition) continue;
      entry.partition->parent = &table;
      entry.raw.start = static_cast<std::uint32_t>(entry.partition->first - table.first);
    }
  }
  dropGarbageOfEmpty(table);
  return removed;
}

Entry* findEmptyExtended(const stddisk& disk, std::uint64_t sector) {
  MbrTableHolder* mbr = disk.getMbrTableHolder();
  Entry* extended = mbr ? mbr->extendedEntry() : nullptr;
  const bool isAround =
      extended && sector >= extended->table->first && sector - extended->table->first < extended->raw.count.value();
  return isAround && std::ranges::all_of(extended->table->getEntries(), &Entry::isFree) ? extended : nullptr;
}

bool mayGiveWay(const Entry& emptyExtended) {
  constexpr std::uint8_t activeStatus = 0x80;
  const MbrTableHolder& table = *emptyExtended.table;
  if (emptyExtended.raw.status == activeStatus) return false;
  if (table.unwritten == MbrTableHolder::Unwritten::newTable) return true;
  Medium medium(*table.disk);
  Fdisk::Format::MbrSector sector;
  return readTable(medium, table.first, sector).ok() && !hasBootCode(sector);
}

std::uint64_t endOfLink(const MbrTableHolder& table, std::uint64_t partitionEnd) {
  const MbrEntry& link = static_cast<const MbrTableHolder*>(table.parent)->getEntries()[table.entryIndex].raw;
  const std::uint64_t oldEnd = firstTableOf(table).first + link.start.value() + link.count.value();
  // Linux finds partitions in the last two slots only where the link covers them, and the link is written first.
  const auto needsLink = [](const Entry& entry) { return entry.partition || entry.lostItsType(); };
  const bool mayShrink = std::ranges::none_of(std::span(table.getEntries()).last(2), needsLink);
  return table.endBeforeGarbage(mayShrink ? partitionEnd : std::max(partitionEnd, oldEnd));
}

bool canKeepTable(const holder& partition, std::uint64_t start, std::uint64_t tableStart, std::uint64_t length) {
  const auto& table = static_cast<const MbrTableHolder&>(*partition.parent);
  const MbrTableHolder& first = firstTableOf(table);
  const MbrEntry& extended = static_cast<const MbrTableHolder*>(first.parent)->getEntries()[first.entryIndex].raw;
  if (start <= table.first || start + length > first.first + extended.count.value()) return false;
  if (start == partition.first) return true;
  return (tableStart == table.first || &table == &first) && !hasOthersIn(partition, table.first, start);
}

bool moveTableOf(holder& partition, std::uint64_t sector) {
  auto& table = static_cast<MbrTableHolder&>(*partition.parent);
  const std::uint64_t first = firstTableOf(table).first;
  if (table.first == first || countPartitions(table) != 1 || sector <= first || sector >= partition.first) return false;
  if (hasOthersIn(partition, sector, partition.first)) return false;
  moveTable(table, sector);
  return true;
}

/// Into any sector before `end` that nothing else has, however far from the partition. No partitioning program would
/// leave it there, but systems find it.
static bool parkTableOf(holder& partition, std::uint64_t end) {
  auto& table = static_cast<MbrTableHolder&>(*partition.parent);
  const std::uint64_t first = firstTableOf(table).first;
  if (table.first == first || countPartitions(table) != 1) return false;
  end = std::min(end, partition.first);
  // Backwards through the gaps, each at its last sector.
  for (const holder* item = partition.disk->holders.tail; item && end > first + 1; item = item->link.previous) {
    if (item->isFreeSpace() || item->first >= end) continue;
    if (endOf(*item) < end && mayHoldTable(*partition.disk, end - 1, partition.first)) {
      moveTable(table, end - 1);
      rescanDisk(*partition.disk);
      return true;
    }
    end = item->first;
  }
  return false;
}

/// The partition does without a table of its own if the one before is the extended partition's first, and has no other.
static bool moveIntoFirstTable(holder& partition) {
  auto& table = static_cast<MbrTableHolder&>(*partition.parent);
  auto& first = static_cast<MbrTableHolder&>(*table.parent);
  if (first.isRootTable() || !first.parent->isRootTable()) return false;
  const unsigned slot = findDataSlot(first, partition.first, partition.count);
  if (countPartitions(table) != 1 || countPartitions(first) != 0 || slot == noSlot) return false;
  const MbrEntry raw = table.getEntries()[partition.entryIndex].raw;
  const std::uint32_t state = table.getEntries()[partition.entryIndex].state;
  std::unique_ptr<holder> moved = removeLogicalSlot(table, partition.entryIndex);
  Entry& entry = first.getEntries()[slot];
  entry = {.raw = raw, .state = state, .partition = std::move(moved)};
  entry.raw.start = static_cast<std::uint32_t>(partition.first - first.first);
  partition.parent = &first;
  partition.entryIndex = slot;
  rescanDisk(*partition.disk);
  return true;
}

bool moveTableOutOf(holder& partition, std::uint64_t first, std::uint64_t count, std::uint64_t wanted) {
  const auto moveTo = [&](std::uint64_t sector) {
    return !rangesOverlap(sector, 1, first, count) && mayHoldTable(*partition.disk, sector, first) &&
           moveTableOf(partition, sector);
  };
  const bool staysThere = wanted != 0 && (moveTo(wanted) || moveTo(first - 1));
  return staysThere || moveTo(partition.first - 1) || parkTableOf(partition, first) || moveIntoFirstTable(partition);
}

std::uint64_t getLastSectorIfMoved(const holder& item) {
  const auto* table = dynamic_cast<const MbrTableHolder*>(&item);
  // The extended partition begins with its first table.
  if (!table || !table->parent || !table->parent->parent || countPartitions(*table) != 1) return 0;
  const std::vector<holder*> contents = table->getContents();
  const holder& partition = **std::ranges::find_if(contents, &holder::isPartition);
  // Entries can't lead back: one without a type, which Linux shows, would be gone.
  const bool hasTypelessInFront = std::ranges::any_of(table->getEntries(), [&](const Entry& entry) {
    return entry.lostItsType() && table->first + entry.raw.start.value() < partition.first;
  });
  const bool canMove = !hasTypelessInFront && partition.first > table->first + 1 &&
                       !hasOthersIn(partition, partition.first - 1, partition.first) &&
                       mayHoldTable(*table->disk, partition.first - 1, partition.first);
  return canMove ? partition.first - 2 : 0;
}
