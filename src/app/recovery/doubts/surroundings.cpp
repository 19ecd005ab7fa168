/*
 * Gathers what is known of one disk when it is constructed, then answers questions about single
 * sectors: which region, partition or volume is there, what old tables said of it, and whether a
 * partition's place may hold nothing but files. The lookups only read those lists. The disk, the
 * notes and the finds are referred to and not copied, so they must outlive the object.
 */
#include "app/recovery/doubts/surroundings.h"

#include <algorithm>
#include <iterator>

#include "engine/planning/old_table.h"
#include "engine/planning/placement.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

Surroundings::Surroundings(stddisk& ofDisk, const std::vector<SearchRegion>& allRegions,
                           const resizer::ForeignNotes& itsNotes, const std::vector<FoundPartition*>& itsFinds,
                           bool trustsGpt)
    : disk(ofDisk),
      notes(itsNotes),
      trustsLostGpt(trustsGpt),
      mebibyte((1 << 20) / ofDisk.sectorSize()),
      finds(itsFinds.begin(), itsFinds.end()) {
  // Beside a living GPT, each look would try its damaged places again.
  if (layout().state.isAssumedGpt) besideGpt = partitionsBesideGpt(disk);
  std::ranges::copy_if(allRegions, std::back_inserter(regions),
                       [&](const auto& r) { return r.disk == disk.getNumber(); });
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    // Reads the finds, which the initialiser list has already filled. A table item that begins
    // where a queued find does is left out, or hasNextAt and partitionAt would take it for a
    // partition of the table.
    const auto isQueued = [&](const FoundPartition* find) {
      return find->start == item->first && find->state == FoundPartition::queued;
    };
    if (item->isPartition() && std::ranges::none_of(finds, isQueued)) partitions.push_back(item);
  }
}

const SearchRegion* Surroundings::regionAt(std::uint64_t sector) const {
  // The subtraction is unsigned, so one comparison checks both ends: for sector 100 and a region
  // from 2048 it wraps to a huge number, which is not below the count.
  const auto found = std::ranges::find_if(regions, [&](const SearchRegion& r) { return sector - r.first < r.count; });
  return found == regions.end() ? nullptr : &*found;
}

bool isReservedByWindows(const holder& partition) {
  const Common::Guid* type = partition.getGptTypeGuid();
  return type && *type == Fdisk::GptType::microsoftReserved;
}

const SearchRegion* Surroundings::regionFrom(std::uint64_t start) const {
  const holder* over = partitionOver(start);
  // With a reserved partition from 2048 that has 32768 sectors, a start at 10000 is looked up at
  // 34816 instead, unless another partition or a foreign volume begins there.
  const std::uint64_t end = over ? over->first + over->count : 0;
  const bool isCovered = over && isReservedByWindows(*over) && mayBeTooShort(*over) &&
                         std::ranges::count(notes.volumes, end, &ForeignNote::start) == 0;
  return regionAt(isCovered ? end : start);
}

const holder* Surroundings::partitionAt(std::uint64_t start) const {
  const auto found = std::ranges::find(partitions, start, &holder::first);
  return found == partitions.end() ? nullptr : *found;
}

const holder* Surroundings::partitionOver(std::uint64_t sector) const {
  const auto found =
      std::ranges::find_if(partitions, [&](const holder* item) { return sector - item->first < item->count; });
  return found == partitions.end() ? nullptr : *found;
}

// Unused slots are included, so callers have to check inUse. The span points into the layout's own
// table.
std::span<const GptSlot> Surroundings::oldEntries() const {
  const DiskLayout& asRead = layout();
  if (!trustsLostGpt || !asRead.gpt() || asRead.state.origin != TableOrigin::planned) return {};
  return asRead.gpt()->table->slots;
}

std::uint64_t Surroundings::lengthOfLogicalAt(std::uint64_t start) const {
  const std::optional<OldTable> table = start ? findOldTable(disk, start) : std::nullopt;
  return table ? table->length : 0;
}

std::uint64_t Surroundings::oldLengthAt(std::uint64_t start) const {
  std::uint64_t length = lengthOfLogicalAt(start);
  const auto typeless = notes.typelessPartitions.find(start);
  if (typeless != notes.typelessPartitions.end()) length = std::max(length, typeless->second);
  for (const GptSlot& entry : oldEntries()) {
    // The last sector belongs to the entry: 2048 to 4095 makes 2048 sectors. An entry that ends
    // before its start is passed over, as its length would wrap.
    if (entry.inUse && entry.first == start && entry.last >= start) length = std::max(length, entry.last + 1 - start);
  }
  return length;
}

bool Surroundings::hasNextAt(std::uint64_t end) const {
  // Asking for first >= end first keeps the difference from wrapping.
  const auto isNext = [&](std::uint64_t first) { return first >= end && first - end <= mebibyte; };
  return std::ranges::any_of(partitions, isNext, &holder::first) ||
         std::ranges::any_of(finds, [&](const FoundPartition* f) { return isSound(*f) && isNext(f->start); });
}

std::uint64_t Surroundings::endOfFilesAt(std::uint64_t sector) const {
  const SearchRegion* region = regionAt(sector);
  std::uint64_t end = region ? region->first + region->count : disk.lastSector() + 1;
  const auto add = [&](std::uint64_t first, std::uint64_t volumeEnd) {
    // Of nested volumes the nearest end wins: 2048 to 50000 around 4096 to 20000 gives 20000 for
    // sector 5000. A note without a length ends where it starts, so it never counts.
    if (first < sector && sector < volumeEnd) end = std::min(end, volumeEnd);
  };
  for (const FoundPartition* find : finds) add(find->start, find->volumeEnd());
  for (const ForeignNote& note : notes.volumes) add(note.start, note.start + note.length);
  return end;
}

bool Surroundings::isGuest(std::uint64_t start, std::uint64_t length) const {
  const auto entry = notes.guestPartitions.find(start);
  return entry != notes.guestPartitions.end() && entry->second >= length;
}

bool Surroundings::looksLikeFile(const FoundPartition& find) const {
  return !isUsualStart(find.start, disk.sectorSize()) || find.details->fileSystem == resizer::FSType::linuxSwap;
}

bool Surroundings::holdsOnlyFiles(std::uint64_t first, std::uint64_t end, bool isTrusted) const {
  const auto speaksAgainst = [&](const FoundPartition* find) {
    if (!isSound(*find) || isGuest(*find) || find->start >= end || find->volumeEnd() <= first) return false;
    // For a place from 2048 to 10240, a find at 2048 or one that ends behind 10240 always refutes
    // it. One from 4096 to 8192 does so only if the place isn't trusted and the find doesn't look
    // like a file.
    return find->start <= first || find->volumeEnd() > end || !(isTrusted || looksLikeFile(*find));
  };
  return std::ranges::none_of(finds, speaksAgainst) &&
         std::ranges::count(notes.volumes, first, &ForeignNote::start) == 0;
}
