/*
 * Keeps the GPT of one disk as a table in memory, edits it entry by entry and writes it back on
 * commit. load or createEmpty has to supply the table first, since edits and listings reach it
 * through table(), which throws without one. An edit finds its slot by the entry's own GUID,
 * alters a copy, checks a new place against what is taken, and ends in put, which marks the table
 * as changed. commit writes only a marked table and then keeps it as the state that checkUnchanged
 * expects on the disk.
 */
#include "fdisk/gpt/gpt_partitions.h"

#include <algorithm>

#include "common/trace.h"
#include "fdisk/core/contiguous_disk.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/object_bases.h"

namespace Fdisk::Gpt {

namespace {

Common::Guid randomGuid() {
  Common::Guid guid;
  if (!Common::Guid::createRandom(guid)) throw Error(ErrorCode::operationNotSupported);
  return guid;
}

/// A count of 0, and one that wraps, end before they begin.
void place(GptEntry& entry, std::uint64_t first, std::uint64_t count) {
  entry.first = first;
  entry.last = first + count - 1;
}

/// An entry that ends before it begins is still somebody's, be it only with its first sector.
std::uint64_t lastTaken(const GptEntry& entry) { return std::max(entry.first.value(), entry.last.value()); }

void throwIfUnwritten(Common::Error error, SimpleDisk& disk) {
  // Syncs only after a successful write, so a normal return means that the data has been flushed
  // before commit goes on to its next write.
  if (error.ok()) error = disk.sync();
  if (error.failed()) throw Error(std::move(error));
}

}  // namespace

GptPartitions::GptPartitions(SimpleDisk& disk, std::uint64_t areaStart, std::uint64_t areaCount)
    : disk_(&disk), areaStart_(areaStart), areaCount_(areaCount) {
  // With last sector 999 and a start of 1 the rest is 999 sectors, and a larger count is cut to
  // that. The min keeps the subtraction from wrapping when the start lies past the end; the rest
  // is then 1.
  const std::uint64_t rest = disk.lastSector() + 1 - std::min(areaStart, disk.lastSector());
  if (areaCount >= toDiskEnd || areaCount > rest) areaCount_ = rest;
}

const Format::Gpt& GptPartitions::table() const {
  if (!table_) throw Error(ErrorCode::gptMissing);
  return *table_;
}

void GptPartitions::traceCopies() const {
  using State = Format::Gpt::CopyState;
  const auto examine = [&](std::uint64_t sector) {
    const State state = Format::Gpt::examine(*disk_, sector);
    if (state == State::badHeader) gptTrace("Gpt crc corrupt!");
    if (state == State::badEntries) gptTrace("Gpt arrays crc corrupt!");
    return state == State::good;
  };
  const std::uint64_t alternate = areaStart_ + areaCount_ - 1;
  gptTrace("Try to load Alternate Header from %lli ", static_cast<long long>(alternate));
  if (!examine(alternate)) gptTrace("Warning: alternate header damaged");
  gptTrace("try to loading Header from %lli", static_cast<long long>(areaStart_));
  if (!examine(areaStart_) && table_) gptTrace("Primary header damaged. using Alternate table.");
  if (!table_) return;
  gptTrace("Gpt Disk %s LBA=%lli ALBA=%lli", table_->diskGuid().toString().c_str(),
           static_cast<long long>(headerSector), static_cast<long long>(table_->backupHeader()));
}

Common::Error GptPartitions::load() {
  table_ = areaStart_ == headerSector ? Format::Gpt::read(*disk_) : std::nullopt;
  if (table_ && table_->mayBeOld()) table_.reset();  // a change could hit partitions that it doesn't know
  // Copied after the reset, so a table that was turned down leaves checkUnchanged nothing to
  // compare with.
  onDisk_ = table_;
  changed_ = isNew_ = false;
  if (tracesLevel(1)) traceCopies();
  return table_ ? Common::Error() : coreError(ErrorCode::gptMissing);
}

Common::Error GptPartitions::createEmpty() {
  // The table is laid out for a disk that ends with the protective entry's area: start 1 and count
  // 999 make 1000 sectors. On failure an earlier table stays as it was.
  std::optional<Format::Gpt> made =
      Format::Gpt::create(ContiguousDisk(*disk_, 0, areaStart_ + areaCount_), randomGuid());
  if (!made) return coreError(ErrorCode::gptNoRoomForBackup);
  table_ = std::move(made);
  changed_ = isNew_ = true;
  return {};
}

Common::Error GptPartitions::checkUnchanged() const {
  if (!onDisk_) return {};
  const std::optional<Format::Gpt> now = Format::Gpt::read(*disk_);
  if (!now) return coreError(ErrorCode::gptMissing);
  // Compared with onDisk_ and not table_, so edits that await their commit don't count as a
  // difference.
  return now->isSameTable(*onDisk_) ? Common::Error() : coreError(ErrorCode::tablesChanged);
}

void GptPartitions::commit() {
  if (!changed_) return;
  // The second copy lies in the member's data. No system may go on using that with the power gone in between. Over a
  // mark that can't be read the first copy is written.
  if (isNew_ && Format::isWholeDiskMember(*disk_)) throwIfUnwritten(Format::endWholeDiskMember(*disk_), *disk_);
  throwIfUnwritten(isNew_ ? table_->writeOver(*disk_) : table_->write(*disk_), *disk_);
  // Reached only once the sync has succeeded: after a throw changed_ and isNew_ still stand, and
  // the next commit writes again.
  onDisk_ = table_;
  changed_ = isNew_ = false;
}

/// Copies of a partition may share its GUID. Which one is meant is then not to be guessed.
std::uint32_t GptPartitions::slotOf(const Common::Guid& unique) const {
  std::vector<std::uint32_t> slots;
  for (std::uint32_t slot = 0; slot < table().slots(); ++slot) {
    if (!table().entry(slot).isFree() && table().entry(slot).unique == unique) slots.push_back(slot);
  }
  if (slots.size() != 1) throw Error(ErrorCode::noPortion);
  return slots.front();
}

// Deleting and moving go through here; type, name and flag changes use slotOf, so setRequiredFlag
// can lift the bit that blocks the other two.
std::uint32_t GptPartitions::slotOfMovable(const Common::Guid& unique) const {
  const std::uint32_t slot = slotOf(unique);
  if (table().entry(slot).attributes.value() & Format::GptAttribute::required) throw Error(ErrorCode::gptEntryRequired);
  return slot;
}

bool GptPartitions::isInUsableArea(const GptEntry& entry) const {
  const std::uint64_t first = entry.first.value(), last = entry.last.value();
  return first >= table().firstUsable() && first <= last && last <= lastUsable();
}

void GptPartitions::requireFree(const GptEntry& wanted, std::optional<std::uint32_t> exceptSlot) const {
  const std::uint64_t first = wanted.first.value(), last = wanted.last.value();
  // The second copy of the table may lie between the partitions.
  const auto isWanted = [&](std::uint64_t sector) { return sector >= first && sector <= last; };
  bool isFree = isInUsableArea(wanted) && std::ranges::none_of(tableSectors(), isWanted);
  for (std::uint32_t slot = 0; isFree && slot < table().slots(); ++slot) {
    const GptEntry other = table().entry(slot);
    // A neighbour of 100 to 199 lets 200 to 299 pass and refuses 150 to 250. exceptSlot leaves out
    // the partition being moved, whose new place may overlap its old one.
    isFree = other.isFree() || slot == exceptSlot || last < other.first.value() || first > lastTaken(other);
  }
  if (!isFree) throw Error(ErrorCode::placeTaken);
}

std::vector<GptEntry> GptPartitions::sortedEntries() const {
  std::vector<GptEntry> entries;
  for (std::uint32_t slot = 0; slot < table().slots(); ++slot) {
    if (!table().entry(slot).isFree()) entries.push_back(table().entry(slot));
  }
  std::ranges::stable_sort(entries, {}, [](const GptEntry& entry) { return entry.first.value(); });
  return entries;
}

std::size_t GptPartitions::countMisplaced() const {
  const std::vector<GptEntry> entries = sortedEntries();
  std::size_t misplaced = 0;
  std::uint64_t taken = 0;  // the last sector of those before
  for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
    // Both sides of an overlap count: 100 to 199 and 150 to 249 give 2. Looking at the next entry
    // is enough because of the order, but taken has to be the furthest end so far: after 100 to
    // 499 and 200 to 299, one at 400 still collides with the first.
    const bool reachesNext = entry + 1 != entries.end() && entry[1].first.value() <= lastTaken(*entry);
    misplaced += !isInUsableArea(*entry) || entry->first.value() <= taken || reachesNext;
    taken = std::max(taken, lastTaken(*entry));
  }
  return misplaced;
}

Common::Error GptPartitions::checkSound() const {
  if (table().isAssumed()) return coreError(ErrorCode::gptCopyMayBeOld);
  return countMisplaced() == 0 ? Common::Error() : coreError(ErrorCode::entriesMisplaced);
}

void GptPartitions::put(std::uint32_t slot, const GptEntry& entry) {
  if (table().isAssumed()) throw Error(ErrorCode::gptCopyMayBeOld);
  table_->setEntry(slot, entry);
  changed_ = true;
}

Common::Guid GptPartitions::addEntry(std::uint64_t first, std::uint64_t count, const Common::Guid& type,
                                     Common::WStringView name) {
  std::uint32_t used = 0;
  for (std::uint32_t slot = 0; slot < table().slots(); ++slot) used += !table().entry(slot).isFree();
  // With 128 slots the 127th partition still goes in and the 128th is refused. insertEntry by
  // itself doesn't hold back that slot.
  if (used + 1 >= table().slots()) throw Error(ErrorCode::gptTableFull);  // one slot always stays free
  GptEntry entry{type, randomGuid()};
  place(entry, first, count);
  entry.setName(name);
  insertEntry(entry);
  return entry.unique;
}

void GptPartitions::insertEntry(const GptEntry& entry) {
  if (entry.isFree()) throw Error(ErrorCode::badPartitionType);
  requireFree(entry, std::nullopt);
  for (std::uint32_t slot = 0; slot < table().slots(); ++slot) {
    if (table().entry(slot).isFree()) return put(slot, entry);
  }
  throw Error(ErrorCode::gptTableFull);
}

void GptPartitions::removeEntry(const Common::Guid& unique) { put(slotOfMovable(unique), {}); }

void GptPartitions::moveEntry(const Common::Guid& unique, std::uint64_t first, std::uint64_t count) {
  const std::uint32_t slot = slotOfMovable(unique);
  // A copy, so a place that requireFree refuses leaves the table as it was. Only the entry
  // changes; the partition's data isn't moved.
  GptEntry entry = table().entry(slot);
  place(entry, first, count);
  requireFree(entry, slot);
  put(slot, entry);
}

void GptPartitions::setTypeGuid(const Common::Guid& unique, const Common::Guid& type) {
  const std::uint32_t slot = slotOf(unique);
  GptEntry entry = table().entry(slot);
  entry.type = type;
  // A type that turns the entry into a free one would make its slot reusable and drop the
  // partition from listings.
  if (entry.isFree()) throw Error(ErrorCode::badPartitionType);
  put(slot, entry);
}

void GptPartitions::setRequiredFlag(const Common::Guid& unique, bool isRequired) {
  constexpr std::uint64_t bit = Format::GptAttribute::required;
  const std::uint32_t slot = slotOf(unique);
  GptEntry entry = table().entry(slot);
  entry.attributes = (entry.attributes.value() & ~bit) | (isRequired ? bit : 0);
  put(slot, entry);
}

void GptPartitions::setName(const Common::Guid& unique, Common::WStringView name) {
  const std::uint32_t slot = slotOf(unique);
  GptEntry entry = table().entry(slot);
  entry.setName(name);
  put(slot, entry);
}

std::vector<GptEntry> GptPartitions::listLayout() const {
  std::vector<GptEntry> layout;
  const std::uint64_t end = lastUsable() + 1;
  std::uint64_t free = table().firstUsable();
  const auto addGap = [&](std::uint64_t before, Common::WStringView name) {
    GptEntry& gap = layout.emplace_back();
    place(gap, free, before - free);
    gap.setName(name);
  };
  std::vector<GptEntry> taken = sortedEntries();
  const std::uint64_t backup = table().backupHeader();
  if (backup != 0 && backup < end) {
    const auto next = std::ranges::upper_bound(taken, backup, {}, [](const GptEntry& e) { return e.first.value(); });
    // A second copy inside the usable area joins as an entry without GUIDs: with its array at 5000
    // and its header at 5032 it covers 33 sectors. The loop below ends the gap before it and steps
    // past it, yet doesn't list it.
    place(*taken.insert(next, GptEntry{}), table().backupArray(), backup + 1 - table().backupArray());
  }
  for (const GptEntry& entry : taken) {
    if (const std::uint64_t before = std::min(entry.first.value(), end); before > free) addGap(before, u"");
    if (!isEmptyGptEntry(entry)) layout.push_back(entry);
    // From a first usable sector 34, a partition of 2048 to 4095 gives a gap of 2014 sectors and
    // moves free to 4096. The max keeps free from falling back after an entry nested in a longer
    // one; the min stops it at the end of the usable area.
    free = std::max(free, std::min(lastTaken(entry), lastUsable()) + 1);
  }
  if (free < lastUsable()) addGap(end, u"Free space");
  return layout;
}

std::vector<std::uint64_t> GptPartitions::tableSectors() const {
  std::vector<std::uint64_t> sectors;
  const auto add = [&](std::uint64_t primary, std::uint64_t backup) {
    sectors.push_back(primary);
    if (table().backupHeader() != 0) sectors.push_back(backup);
  };
  add(headerSector, table().backupHeader());
  for (std::uint64_t index = 0; index < arraySectors(); ++index) {
    // The second array is walked from its end: with arrays of 32 sectors at 2 and 967 the pairs
    // are 2 and 998, 3 and 997, and at last 33 and 967.
    add(table().primaryArray() + index, table().backupArray() + arraySectors() - 1 - index);
  }
  return sectors;
}

}  // namespace Fdisk::Gpt
