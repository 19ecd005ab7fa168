#include "fsdrivers/fat/slots.h"

using Slots = FATDriver::Slots;
using Entry = Slots::Entry;

Slots::Slots(FATDriver& driver, std::uint32_t firstCluster)
    : driver_(driver), isFixed_(firstCluster == 0), chain_(driver, firstCluster) {
  const resizer::Fat::Geometry& volume = driver.geometry();
  if (isFixed_) {
    capacity_ = volume.rootSectors * volume.sectorSize / sizeof(Entry);
    load(volume.rootStart(), volume.rootSectors);
    return;
  }
  if (chain_.reaches(mostClusters(driver) + 1)) throw FileCorrupt();
  capacity_ = chain_.knownLength() * perCluster();
  for (std::uint32_t index = 0; index < chain_.knownLength();) {
    const ClusterRun run = chain_.from(index);
    if (!load(volume.sectorOf(run.first), std::uint64_t{run.count()} * volume.clusterSectors)) break;
    index += run.count();
  }
}

/// False once the end mark was among them.
bool Slots::load(std::uint64_t sector, std::uint64_t count) {
  const auto known = static_cast<std::ptrdiff_t>(entries_.size());
  entries_.resize(entries_.size() + count * driver_.GetBlockSize() / sizeof(Entry));
  driver_.ReadBlocks(entries_.data() + known, sector, count);
  const auto end = std::find_if(entries_.begin() + known, entries_.end(),
                                [](const Entry& entry) { return entry.name[0] == Entry::end; });
  const bool goesOn = end == entries_.end();
  entries_.erase(end, entries_.end());
  return goesOn;
}

std::uint64_t Slots::positionOf(std::uint32_t index) {
  const resizer::Fat::Geometry& volume = driver_.geometry();
  if (isFixed_) return volume.rootStart() * volume.sectorSize + index * sizeof(Entry);
  const std::uint32_t cluster = chain_.from(index / perCluster()).first;
  return volume.sectorOf(cluster) * volume.sectorSize + index % perCluster() * sizeof(Entry);
}

bool Slots::endsWith(std::uint32_t cluster) {
  return !isFixed_ && chain_.from(chain_.knownLength() - 1).first == cluster;
}

void Slots::write(std::uint32_t index, const Entry& entry, WritePhase phase) {
  const std::uint64_t position = positionOf(index);
  const BlockRef sector = driver_.GetBlocks(position / driver_.GetBlockSize(), 1);
  // A new cluster must be on the disk before the table makes it part of the directory: what lay there isn't entries.
  const bool isNew = sector.changedFor() == WritePhase::data;
  sector.store(position % driver_.GetBlockSize(), entry, isNew ? WritePhase::data : phase);
}

void Slots::store(std::uint32_t index, const Entry& entry, WritePhase phase) {
  write(index, entry, phase);
  entries_[index] = entry;
}

/// The row may run past the end mark, and past the directory's end.
std::uint32_t Slots::findRoom(std::uint32_t count) {
  const auto isFree = [this](std::uint32_t index) { return entries_[index].name[0] == Entry::deleted; };
  while (firstFree_ < size() && !isFree(firstFree_)) ++firstFree_;
  std::uint32_t first = firstFree_;
  for (std::uint32_t index = first; index < size() && index - first < count; ++index) {
    if (!isFree(index)) first = index + 1;
  }
  return first;
}

void Slots::grow() {
  const std::uint32_t cluster = driver_.AllocateCluster();
  driver_.NewBlocks(driver_.geometry().sectorOf(cluster), driver_.geometry().clusterSectors);
  chain_.append({cluster, cluster + 1});
  capacity_ += perCluster();
}

std::uint32_t Slots::AllocateEntries(std::span<const Entry> entries) {
  const std::uint32_t first = findRoom(static_cast<std::uint32_t>(entries.size()));
  const std::uint32_t end = first + static_cast<std::uint32_t>(entries.size());
  if (end > capacity_ && (isFixed_ || end > most)) throw FileCannotCreate();
  if (end > capacity_) {
    while (end > capacity_) grow();
    // What is put into a new cluster reaches the disk before its time. Of a file that moves it would be a second name.
    if (entries.back().cluster(driver_.geometry().isFat32()) != 0) driver_.WriteBackDirtyBlocks();
  }

  // What follows the end mark may be anything. And the entry itself comes last: Linux finds it also behind an end mark.
  if (end > size() && end < capacity_) write(end, Entry{}, WritePhase::records);
  for (std::uint32_t index = first; index < end; ++index) {
    write(index, entries[index - first], index + 1 == end ? WritePhase::names : WritePhase::records);
  }
  entries_.resize(std::max(size(), end));
  std::ranges::copy(entries, entries_.begin() + first);
  return end - 1;
}

void Slots::release(std::uint32_t first, std::uint32_t count) {
  firstFree_ = std::min(firstFree_, first);
  for (std::uint32_t index = first; index < first + count; ++index) {
    Entry entry = entries_[index];
    entry.name[0] = Entry::deleted;
    store(index, entry, WritePhase::removal);
  }
}
