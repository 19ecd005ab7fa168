// The edits of MbrDiskImage. A reference to a record is good until the next is inserted or erased.
#include <algorithm>
#include <cstring>
#include <functional>

#include "fdisk/buffer.h"
#include "fdisk/core/chs.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/remains.h"
#include "fdisk/mbr/mbr_disk_image.h"

namespace Fdisk {

using Chs::Mode;

namespace {

bool overlap(std::uint64_t first, std::uint64_t count, std::uint64_t otherFirst, std::uint64_t otherCount) {
  return first < otherFirst + otherCount && otherFirst < first + count;
}

/// Type 0 would leave no partition, and an extended one would make its data a table.
std::uint32_t dataType(std::uint32_t type) {
  if (type == 0 || Mbr::isExtendedType(type)) throw Mbr::Error(ErrorCode::badPartitionType);
  return type;
}

struct Place {
  std::uint64_t first;
  std::uint32_t count;
};

Place exactPlace(std::uint64_t start, std::uint64_t count) {
  if (count == 0) throw Mbr::Error(ErrorCode::mbrNothingLeft);
  if (start > UINT32_MAX || count > UINT32_MAX) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
  return {start, static_cast<std::uint32_t>(count)};
}

Place alignedPlace(Place place, std::optional<Mode> startMode, bool alignEnd, const Geometry& geometry) {
  std::uint64_t last = place.first + place.count - 1;
  if (startMode) Chs::alignSector(*startMode, place.first, geometry);
  if (alignEnd) Chs::alignSector(Mode::cylinderEndAtOrBefore, last, geometry);
  return exactPlace(place.first, last < place.first ? 0 : last - place.first + 1);
}

/// Loaders lie in the first MiB, where no table names them. What can't be read may be anything.
bool mayBeLoader(SimpleDisk& disk, std::uint64_t sector) {
  if (sector >= (1u << 20) / disk.sectorSize()) return false;
  AlignedBuffer buffer(disk.sectorSize());
  if (disk.io(IoOp::Read, sector, buffer.data(), 1).failed()) return true;
  Format::MbrSector table;
  std::memcpy(&table, buffer.data(), sizeof table);
  const bool isOldTable = Format::looksLikeTable(table) && !Format::isTableOfDisk(table);
  return !isOldTable && !Format::isZero(buffer.bytes());
}

/// Whether the entry was deleted by its type alone and a partition, which is to change now, was put over it since. It
/// reserves nothing for itself any more then.
bool isCovered(const MbrRecord& table, unsigned slot, std::uint64_t first, std::uint64_t count) {
  const Format::MbrEntry& entry = table.table->entries[slot];
  return entry.lostItsType() && table.table->typeOf(slot).type == 0 &&
         overlap(first, count, table.start + entry.start.value(), entry.count.value());
}

/// Partitions that were deleted by their type alone have no record, but Linux shows them. They stay where they are when
/// their table goes elsewhere.
void keepDeleted(Format::MbrSector& table, std::uint64_t oldStart, std::uint64_t newStart) {
  for (Format::MbrEntry& entry : table.entries) {
    if (!entry.lostItsType()) continue;
    const std::uint64_t first = oldStart + entry.start.value();
    if (first <= newStart || first - newStart > UINT32_MAX) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
    entry.start = static_cast<std::uint32_t>(first - newStart);
  }
}

/// Of the partitions in an extended table, deleted ones among them.
std::uint64_t firstUsed(const MbrRecord& table) {
  std::uint32_t first = UINT32_MAX;
  for (unsigned slot = 0; slot < table.table->entries.size(); ++slot) {
    const Format::MbrEntry& entry = table.table->entries[slot];
    if (entry.isFree() || Mbr::isExtendedType(entry.type) || table.isGarbage[slot]) continue;
    first = std::min(first, entry.start.value());
  }
  return table.start + first;
}

/// It goes when its table moves, or loses all partitions: some programs would show it in their place.
void dropGarbage(MbrRecord& table) {
  for (int slot = 0; slot < 4; ++slot) {
    if (table.isGarbage[slot]) table.clearSlot(slot);
  }
}

bool holdsPartitions(const MbrRecord& record) {
  return record.isExtended() && record.tableClass != MbrRecord::emptyTable;
}

/// Some loaders lie in the extended partition's first sector, and some firmware boots no disk without an active entry.
bool mayBoot(const MbrRecord& extended) {
  return extended.entry.status == MbrRecord::activeStatus || Format::hasBootCode(*extended.table);
}

/// For another table that becomes the first. A record of hidden types goes with the entries, not with the code.
void takeBootCode(MbrRecord& first, const MbrRecord& old) {
  if (!mayBoot(old)) return;
  const bool keepsTypes = first.table->hiddenTypes.isValid() || old.table->hiddenTypes.isValid();
  std::memcpy(&*first.table, &*old.table,
              keepsTypes ? offsetof(Format::MbrSector, hiddenTypes) : offsetof(Format::MbrSector, entries));
}

}  // namespace

// Finding and checking.

MbrRecord& MbrDiskImage::partitionAt(std::uint64_t start) {
  const auto found = std::ranges::find_if(records_, [&](const MbrRecord& r) { return r.isData() && r.start == start; });
  if (found == records_.end()) throw Mbr::Error(ErrorCode::mbrNoPartition);
  requireEditable();
  return *found;
}

MbrRecord* MbrDiskImage::container() {
  const auto found = std::ranges::find_if(records_, [](const MbrRecord& r) { return r.isExtended() && r.primary; });
  return found == records_.end() ? nullptr : &*found;
}

MbrRecord* MbrDiskImage::linkedFrom(const MbrRecord& table) {
  const auto found = std::ranges::find_if(
      records_, [&](const MbrRecord& r) { return r.isExtended() && r.tableSector == table.start; });
  return found == records_.end() ? nullptr : &*found;
}

void MbrDiskImage::insert(const MbrRecord& record) { records_.insert(findAtOrAfter(record.start), record); }
void MbrDiskImage::erase(const MbrRecord& record) { records_.erase(records_.begin() + (&record - records_.data())); }

void MbrDiskImage::requireEditable() const {
  if (records_.empty() || !records_.front().table->isSigned()) throw Mbr::Error(ErrorCode::mbrMissing);
  if (isDamaged_) throw Mbr::Error(ErrorCode::mbrChainDamaged);
}

/// Goes by the tables, not by the records: an entry of type 0 is no partition here, but it is one for Linux.
/// What is free on a disk with a protective entry, only its GPT knows. A partition that changes brings its old record.
bool MbrDiskImage::isFree(std::uint64_t first, std::uint64_t count, const MbrRecord& old) const {
  if (first + count - 1 > lastSector32()) return false;
  for (const MbrRecord& record : records_) {
    if (!record.table) continue;
    if (overlap(first, count, record.start, 1)) return false;
    for (unsigned slot = 0; slot < record.table->entries.size(); ++slot) {
      const Format::MbrEntry& entry = record.table->entries[slot];
      const bool coversImage = record.start == 0 && entry.coversImage();
      if ((entry.isFree() && !coversImage) || Mbr::isExtendedType(entry.type) || record.isGarbage[slot]) continue;
      if (isCovered(record, slot, old.start, old.count())) continue;
      if (record.start == 0 && entry.type == Format::MbrEntry::protectiveType) return false;
      if (overlap(first, count, record.start + entry.start.value(), std::max(entry.count.value(), 1u))) return false;
    }
  }
  return true;
}

void MbrDiskImage::requireFree(std::uint64_t first, std::uint64_t count, const MbrRecord& old) const {
  if (!isFree(first, count, old)) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
}

void MbrDiskImage::requireNoContainerIn(std::uint64_t first, std::uint64_t count) const {
  for (const MbrRecord& record : records_) {
    if (record.isExtended() && record.primary && overlap(first, count, record.start, record.count())) {
      throw Mbr::Error(ErrorCode::mbrPlaceTaken);
    }
  }
}

/// A track before a logical partition, as is usual, or else right in front of it.
std::uint64_t MbrDiskImage::tableSectorBefore(std::uint64_t start) const {
  for (const std::uint64_t distance : {std::uint64_t{disk_->geometry().sectorsPerTrack}, std::uint64_t{1}}) {
    if (distance == 0 || distance >= start || !isFree(start - distance, distance)) continue;
    if (!mayBeLoader(*disk_, start - distance)) return start - distance;
  }
  throw Mbr::Error(ErrorCode::mbrPlaceTaken);
}

// The chain.

void MbrDiskImage::fitToContent(MbrRecord& extended) {
  std::uint64_t end = contentEnd(extended);
  for (unsigned slot = 0; slot < extended.isGarbage.size(); ++slot) {
    const Format::MbrEntry& entry = extended.table->entries[slot];
    // Linux would take it for a partition if the link covered it. Those in the first two slots need no link for that.
    if (extended.primary || !extended.isGarbage[slot] || entry.count.value() == 0) continue;
    end = std::min(end, extended.start + entry.start.value() + entry.count.value() - 1);
  }
  extended.setCount(static_cast<std::uint32_t>(end - extended.start));
  const Format::MbrEntry old = Mbr::extendedEntry(onDisk_);
  for (unsigned slot = 0; slot < root().table->entries.size(); ++slot) {
    const Format::MbrEntry& entry = root().table->entries[slot];
    const bool isPrimary = !entry.isFree() && !Mbr::isExtendedType(entry.type) &&
                           !isCovered(root(), slot, old.start.value(), old.count.value());
    if (extended.primary && isPrimary &&
        overlap(extended.start, extended.count(), entry.start.value(), entry.count.value())) {
      throw Mbr::Error(ErrorCode::mbrPlaceTaken);
    }
  }
  putBack(extended);
}

void MbrDiskImage::rebase(std::uint64_t oldBase, std::uint64_t newBase) {
  for (MbrRecord& record : records_) {
    if (record.extendedBase != oldBase) continue;
    if (record.start < newBase) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
    record.setExtendedBase(newBase);
  }
}

void MbrDiskImage::moveTable(const MbrRecord& extended, std::uint64_t newStart) {
  requireEditable();
  MbrRecord moved = tableAt(extended.start);
  const std::uint64_t oldStart = moved.start, oldEnd = moved.end();
  requireFree(newStart, 1);
  if (!moved.primary && newStart < moved.extendedBase) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
  erase(tableAt(oldStart));
  moved.setStart(newStart);
  insert(moved);
  if (moved.primary) rebase(oldStart, newStart);

  MbrRecord& table = tableAt(newStart);
  dropGarbage(table);
  keepDeleted(*table.table, oldStart, newStart);
  for (MbrRecord& held : records_) {
    if (held.tableSector != oldStart) continue;
    if (held.isData() && held.start <= newStart) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
    table.putEntry(held, held.slot);
  }
  fitToContent(table);
  if (table.primary && oldEnd > table.end()) {
    table.setCount(static_cast<std::uint32_t>(oldEnd - newStart));
    putBack(table);
  }
}

/// The extended partition then begins with the second table. Where that isn't the first on the disk, or the change
/// couldn't be written safely, it stays where it is and takes over that table's entries, each in its slot: their order
/// is that of the partitions' numbers.
void MbrDiskImage::dropFirstTable() {
  const MbrRecord first = *container();
  const std::uint64_t second = linkedFrom(first)->start;
  const auto isBetween = [&](const MbrRecord& record) { return record.start > first.start && record.start < second; };
  if (std::ranges::none_of(records_, isBetween)) {
    MbrDiskImage shorter = *this;
    shorter.erase(*shorter.container());
    shorter.rebase(first.start, second);
    MbrRecord& extended = shorter.tableAt(second);
    extended.entry.status = first.entry.status;
    extended.setType(first.type);
    takeBootCode(extended, first);
    shorter.root().putEntry(extended, first.slot);
    shorter.fitToContent(extended);
    if (Mbr::planWrites(onDisk_, shorter.tables(), *disk_)) return swap(shorter);
  }
  const MbrRecord merged = tableAt(second);
  Format::MbrSector old = *merged.table;
  keepDeleted(old, second, first.start);
  MbrRecord& table = *container();
  table.clearSlot(merged.slot);
  for (unsigned slot = 0; slot < old.entries.size(); ++slot) {
    if (old.entries[slot].lostItsType()) table.table->entries[slot] = old.entries[slot];
  }
  for (MbrRecord& held : records_) {
    if (held.tableSector == second) table.putEntry(held, held.slot);
  }
  table.reclassify();
  erase(tableAt(second));
}

void MbrDiskImage::dropEmptyTables() {
  for (MbrRecord& table : records_) {
    if (table.isExtended() && table.tableClass == MbrRecord::emptyTable) dropGarbage(table);
  }
  // The first table keeps its place in front of one with garbage, which only the link to that one hides.
  const auto isNeeded = [&](const MbrRecord& r) {
    const MbrRecord* next = r.primary ? linkedFrom(r) : nullptr;
    return next && (next->isGarbage[2] || next->isGarbage[3]);
  };
  const auto isEmpty = [&](const MbrRecord& r) {
    return r.isExtended() && r.tableClass == MbrRecord::emptyTable && !isNeeded(r);
  };
  // From the end, so that the extended partition moves only once.
  const auto lastEmpty = [&] { return std::find_if(records_.rbegin(), records_.rend(), isEmpty); };
  for (auto table = lastEmpty(); table != records_.rend(); table = lastEmpty()) {
    MbrRecord* next = linkedFrom(*table);
    if (next && table->primary) {
      dropFirstTable();
    } else if (next) {
      findTable(*table).putEntry(*next, table->slot);
      erase(*table);
    } else {
      findTable(*table).clearSlot(table->slot);
      erase(*table);
      if (container()) fitToContent(*container());
    }
  }
}

void MbrDiskImage::normalise(std::uint64_t first, std::uint64_t count) {
  requireEditable();
  dropEmptyTables();
  for (std::size_t index = 1; index < records_.size(); ++index) {
    const MbrRecord& table = records_[index];
    if (table.tableClass != MbrRecord::farTable || table.start - first >= count) continue;
    const std::uint64_t closer = Chs::aligned(Mode::cylinderStart, firstUsed(table), disk_->geometry());
    const auto next = std::find_if(records_.begin() + index + 1, records_.end(), std::mem_fn(&MbrRecord::isExtended));
    const bool isNext = next == records_.end() || next->start > closer;
    const bool isInside = closer < findContainer(table).end();  // a deleted partition may reach out
    if (closer > table.start && isNext && isInside && isFree(closer, 1)) moveTable(table, closer);
  }
}

void MbrDiskImage::makeRoomBetweenTables(std::uint64_t first, std::uint64_t count) {
  const auto mayGiveWay = [&](const MbrRecord& record) {
    return record.tableClass != MbrRecord::ordinaryTable && overlap(first, count, record.start, 1);
  };
  if (std::ranges::any_of(records_, mayGiveWay)) normalise(first, count);
}

// Adding.

MbrRecord MbrDiskImage::insertPrimary(MbrRecord partition, int slot, const MbrRecord& old) {
  const auto isEmptyRoomInTheWay = [&] {
    const MbrRecord* extended = container();
    if (!extended || mayBoot(*extended)) return false;
    const auto used = std::ranges::find_if(records_, holdsPartitions);
    const std::uint64_t end = used == records_.end() ? extended->end() : used->start;
    return overlap(partition.start, partition.count(), extended->start, end - extended->start);
  };
  if (isEmptyRoomInTheWay()) dropEmptyTables();
  if (isEmptyRoomInTheWay() && container()->tableClass == MbrRecord::emptyTable) {
    dropGarbage(*linkedFrom(*container()));  // it kept the first table in place
    dropEmptyTables();
  }
  const MbrRecord* extended = container();
  if (extended && extended->tableClass == MbrRecord::farTable && !mayBoot(*extended) &&
      overlap(partition.start, partition.count(), extended->start, extended->count())) {
    normalise(extended->start, 1);
  }
  requireFree(partition.start, partition.count(), old);
  requireNoContainerIn(partition.start, partition.count());
  partition.extendedBase = 0;
  root().putEntry(partition, slot);
  insert(partition);
  return partition;
}

/// Its tableSector says where its new table is to lie. An extended partition that went for it is made anew.
MbrRecord MbrDiskImage::insertLogical(MbrRecord partition, const MbrRecord& formerContainer) {
  const std::uint64_t sector = partition.tableSector;
  const auto sectors = static_cast<std::uint32_t>(partition.end() - sector);
  requireFree(sector, partition.end() - sector);
  if (tables().size() > Format::maxExtendedTables) throw Mbr::Error(ErrorCode::mbrTableFull);
  const MbrRecord* extended = container();
  const bool changesExtent = !extended || sector < extended->start || partition.end() > contentEnd(*extended);
  const bool beginsAnew = extended && !mayBoot(*extended) && std::ranges::none_of(records_, holdsPartitions);

  const MbrRecord old = extended ? *extended : formerContainer;
  MbrRecord table(disk_, sector, sectors);
  if (extended && sector > extended->start && !beginsAnew) {
    // Behind the table before it on the disk. Behind them all it ends the chain, and the others keep their numbers.
    MbrRecord* previous = nullptr;
    for (auto record = records_.begin(); record != findAtOrAfter(sector); ++record) {
      if (record->isExtended()) previous = &*record;
    }
    const bool isLast = std::none_of(findAtOrAfter(sector), records_.end(), std::mem_fn(&MbrRecord::isExtended));
    while (isLast && linkedFrom(*previous)) previous = linkedFrom(*previous);
    table = MbrRecord::makeLink(sector, sectors, *previous, linkedFrom(*previous));
  } else {
    table.extendedBase = sector;
    table.primary = true;
    table.entry.status = old.entry.status;
    table.setType(old.isExtended() ? old.type : MbrRecord::extendedType);
    root().putEntry(table, old.slot);
    if (beginsAnew) {
      std::erase_if(records_, std::mem_fn(&MbrRecord::isExtended));
    } else if (extended) {
      MbrRecord& second = tableAt(extended->start);
      rebase(second.start, sector);
      second.entry.status = 0;
      second.setCount(static_cast<std::uint32_t>(contentEnd(second) - second.start));
      table.putEntry(second);
    }
  }
  partition.extendedBase = table.extendedBase;
  table.putEntry(partition);
  if (table.primary && old.table) takeBootCode(table, old);
  insert(table);
  insert(partition);
  if (changesExtent) fitToContent(*container());
  dropEmptyTables();
  return partitionAt(partition.start);
}

MbrRecord MbrDiskImage::makeLogical(std::uint64_t tableSector, std::uint64_t count, std::uint32_t type,
                                    std::uint64_t base) const {
  const std::uint64_t start =
      std::max(Chs::aligned(Mode::nextTrackStart, tableSector, disk_->geometry()), tableSector + 1);
  const Place place = exactPlace(start, count - std::min(count, start - tableSector));
  MbrRecord partition(disk_, place.first, place.count);
  partition.setType(dataType(type));
  partition.entry.start = static_cast<std::uint32_t>(start - tableSector);
  partition.tableSector = tableSector;
  partition.extendedBase = base;
  return partition;
}

MbrRecord MbrDiskImage::addPartition(std::uint64_t start, std::uint64_t count, bool primary, std::uint32_t type,
                                     bool alignStart, bool alignEnd) {
  std::uint64_t last = start + exactPlace(start, count).count - 1;
  if (alignEnd && !Chs::alignSector(Mode::cylinderEndAtOrBefore, last, disk_->geometry())) {
    throw Mbr::Error(ErrorCode::mbrEndNotAligned);
  }
  return primary ? addPrimary(start, count, type, alignStart, alignEnd)
                 : addLogical(start, count, type, alignStart, alignEnd);
}

MbrRecord MbrDiskImage::addPrimary(std::uint64_t start, std::uint64_t count, std::uint32_t type, bool alignStart,
                                   bool alignEnd) {
  requireEditable();
  const auto startMode = alignStart ? std::optional(Mode::trackStartAtOrAfter) : std::nullopt;
  const Place place = alignedPlace(exactPlace(start, count), startMode, alignEnd, disk_->geometry());
  MbrRecord partition(disk_, place.first, place.count);
  partition.primary = true;
  partition.setType(dataType(type));
  return insertPrimary(partition, MbrRecord::anySlot);
}

MbrRecord MbrDiskImage::addLogical(std::uint64_t start, std::uint64_t count, std::uint32_t type, bool alignStart,
                                   bool alignEnd) {
  requireEditable();
  const auto startMode = alignStart ? std::optional(Mode::cylinderStartAtOrAfter) : std::nullopt;
  const Place place = alignedPlace(exactPlace(start, count), startMode, alignEnd, disk_->geometry());
  const MbrRecord oldContainer = container() ? *container() : MbrRecord();
  makeRoomBetweenTables(place.first, place.count);
  return insertLogical(makeLogical(place.first, place.count, type, 0), oldContainer);
}

MbrRecord MbrDiskImage::addExtendedWithLogical(std::uint64_t start, std::uint64_t count, std::uint32_t type) {
  if (container()) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
  return addLogical(start, count, type, false, false);
}

// Changing.

bool MbrDiskImage::removePartition(std::uint64_t start) {
  const MbrRecord& partition = partitionAt(start);
  const bool isDynamic = partition.type == Format::MbrEntry::dynamicType;
  MbrRecord& table = findTable(partition);
  table.clearSlot(partition.slot);
  const bool isEmpty = table.tableClass == MbrRecord::emptyTable;
  erase(partition);
  if (isEmpty) dropEmptyTables();
  // The database of the dynamic disk lies over it.
  if (isDynamic) dropFileSystemUnderTable(true);
  return isEmpty;
}

bool MbrDiskImage::setType(std::uint64_t start, std::uint32_t type) {
  MbrRecord& partition = partitionAt(start);
  partition.setType(dataType(type));
  putBack(partition);
  return true;
}

MbrRecord MbrDiskImage::setHiddenMode(std::uint64_t start, Mbr::HiddenMode mode) {
  MbrRecord& partition = partitionAt(start);
  partition.setHiddenMode(mode);
  putBack(partition);
  return partition;
}

bool MbrDiskImage::setBootIndicator(std::uint64_t start, std::uint8_t status) {
  MbrRecord& partition = partitionAt(start);
  partition.entry.status = status;
  putBack(partition);
  return true;
}

MbrRecord MbrDiskImage::setPrimary(std::uint64_t start, bool primary) {
  MbrRecord partition = partitionAt(start);
  if (partition.primary == primary) return partition;
  removePartition(start);
  if (primary && container() && start >= contentEnd(*container())) fitToContent(*container());
  partition.setPrimary(primary);
  if (primary) return insertPrimary(partition, MbrRecord::anySlot);
  partition.tableSector = tableSectorBefore(start);
  return insertLogical(partition);
}

MbrRecord MbrDiskImage::moveResize(std::uint64_t start, std::uint64_t newStart, std::uint64_t newCount) {
  const Place place = exactPlace(newStart, newCount);
  // The extended partition can't reach over a primary one: it begins anew behind that, if nothing else holds it.
  const auto isLogical = [](const MbrRecord& record) { return record.isData() && !record.primary; };
  const bool isAlone = std::ranges::count_if(records_, isLogical) == 1;
  const bool passesPrimary = std::ranges::any_of(records_, [&](const MbrRecord& record) {
    const bool isPassed = record.isData() && record.primary && record.start > start && record.start < place.first;
    return isPassed && (isAlone || (container() && record.start >= container()->end()));
  });
  const auto leavesItsTable = [&](const MbrRecord& record) {
    return !record.primary && (place.first <= record.tableSector || passesPrimary);
  };
  if (!partitionAt(start).primary && !leavesItsTable(partitionAt(start))) {
    makeRoomBetweenTables(place.first, place.count);
  }
  const MbrRecord old = partitionAt(start);
  MbrRecord partition = old;
  const bool wasLast = !partition.primary && partition.end() == contentEnd(findContainer(partition));
  partition.setStart(place.first);
  partition.setCount(place.count);
  partition.type = std::max(partition.type, old.type);  // the forms for LBA are the higher ones, and always right

  if (leavesItsTable(old)) {
    const MbrRecord oldContainer = findContainer(partition);
    removePartition(start);
    makeRoomBetweenTables(place.first, place.count);
    partition.tableSector = tableSectorBefore(place.first);
    return insertLogical(partition, oldContainer);
  }
  findTable(partition).clearSlot(partition.slot);
  erase(partitionAt(start));
  if (partition.primary) return insertPrimary(partition, partition.slot, old);

  requireFree(place.first, place.count, old);
  putBack(partition);
  insert(partition);
  if (!findTable(partition).primary) fitToContent(findTable(partition));
  if (wasLast || partition.end() > findContainer(partition).end()) fitToContent(findContainer(partition));
  return partition;
}

}  // namespace Fdisk
