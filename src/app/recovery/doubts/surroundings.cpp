#include "app/recovery/doubts/surroundings.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <set>

#include "engine/planning/old_table.h"
#include "engine/planning/placement.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

using PlacesWithLength = std::map<std::uint64_t, std::uint64_t>;

/// Where partitions begin that belong to no disk image in front of them: no image misses one like them, or they lie one
/// after the other up to such a one, or to the end of the free space.
static std::set<std::uint64_t> findPartitionsBehindImages(const Surroundings& around, const PlacesWithLength& missing) {
  const auto& guests = around.notes.guestPartitions;
  const auto isUnlike = [&](std::uint64_t start, std::uint64_t length) {
    return isUsualStart(start, around.disk.sectorSize()) && std::ranges::none_of(missing, [&](const auto& guest) {
             return guest.first <= start && guest.second - length <= around.mebibyte;
           });
  };
  std::set<std::uint64_t> starts;
  for (const ForeignNote& note : around.notes.volumes) {
    if (!guests.contains(note.start) && isUnlike(note.start, note.length)) starts.insert(note.start);
  }
  for (const FoundPartition* find : around.finds | std::views::reverse) {
    if (guests.contains(find->start)) continue;
    const SearchRegion* region = around.regionAt(find->start);
    const auto next = starts.lower_bound(find->volumeEnd());
    std::uint64_t end = region ? region->first + region->count : around.disk.lastSector() + 1;
    if (next != starts.end()) end = std::min(end, *next);
    const bool isLast = end - find->volumeEnd() <= 2 * around.mebibyte;
    if (isLast || (!around.looksLikeFile(*find) && isUnlike(find->start, find->volumeLength)))
      starts.insert(find->start);
  }
  return starts;
}

/// A disk image may lie in pieces. Then its partitions begin somewhere behind the places that its table tells, but for
/// the first one mostly. Nothing does where a file has only a copy of the table.
static std::set<std::uint64_t> findStrayGuests(const Surroundings& around) {
  const auto isMissing = [&](const auto& guest) {
    return !std::ranges::binary_search(around.finds, guest.first, {}, &FoundPartition::start) &&
           std::ranges::count(around.notes.volumes, guest.first, &ForeignNote::start) == 0;
  };
  PlacesWithLength missing;
  std::ranges::copy_if(around.notes.guestPartitions, std::inserter(missing, missing.end()), isMissing);
  std::set<std::uint64_t> strays;
  if (missing.empty()) return strays;
  const std::set<std::uint64_t> partitions = findPartitionsBehindImages(around, missing);
  std::uint64_t end = 0;  // of the volume that has the image, of which nothing may be left
  for (const auto& [start, length] : around.notes.guestPartitions) {
    if (!missing.contains(start)) {
      const auto next = partitions.upper_bound(start);
      end = around.endOfFilesAt(start);
      if (next != partitions.end()) end = std::min(end, *next);
      continue;
    }
    const auto isLike = [&](std::uint64_t place, std::uint64_t itsLength) {
      return start < place && place < end && length - itsLength <= around.mebibyte;
    };
    for (const FoundPartition* find : around.finds) {
      // One of several logical partitions is shorter than the extended one, which is all that the table tells.
      const bool mayBeLogical = find->oldTable != 0 && !isUsualStart(find->start, around.disk.sectorSize());
      if (isLike(find->start, mayBeLogical ? std::max(find->volumeLength, length) : find->volumeLength))
        strays.insert(find->start);
    }
    for (const ForeignNote& note : around.notes.volumes) {
      if (isLike(note.start, note.length)) strays.insert(note.start);
    }
  }
  return strays;
}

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
    const auto isQueued = [&](const FoundPartition* find) {
      return find->start == item->first && find->state == FoundPartition::queued;
    };
    if (item->isPartition() && std::ranges::none_of(finds, isQueued)) partitions.push_back(item);
  }
  strayGuests = findStrayGuests(*this);
}

const SearchRegion* Surroundings::regionAt(std::uint64_t sector) const {
  const auto found = std::ranges::find_if(regions, [&](const SearchRegion& r) { return sector - r.first < r.count; });
  return found == regions.end() ? nullptr : &*found;
}

bool isReservedByWindows(const holder& partition) {
  const Common::Guid* type = partition.getGptTypeGuid();
  return type && *type == Fdisk::GptType::microsoftReserved;
}

const SearchRegion* Surroundings::regionFrom(std::uint64_t start) const {
  const holder* over = partitionOver(start);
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
    if (entry.inUse && entry.first == start && entry.last >= start) length = std::max(length, entry.last + 1 - start);
  }
  return length;
}

bool Surroundings::hasNextAt(std::uint64_t end) const {
  const auto isNext = [&](std::uint64_t first) { return first >= end && first - end <= mebibyte; };
  return std::ranges::any_of(partitions, isNext, &holder::first) ||
         std::ranges::any_of(finds, [&](const FoundPartition* f) { return isSound(*f) && isNext(f->start); });
}

std::uint64_t Surroundings::endOfFilesAt(std::uint64_t sector) const {
  const SearchRegion* region = regionAt(sector);
  std::uint64_t end = region ? region->first + region->count : disk.lastSector() + 1;
  const auto add = [&](std::uint64_t first, std::uint64_t volumeEnd) {
    if (first < sector && sector < volumeEnd) end = std::min(end, volumeEnd);
  };
  for (const FoundPartition* find : finds) add(find->start, find->volumeEnd());
  for (const ForeignNote& note : notes.volumes) add(note.start, note.start + note.length);
  for (const auto& [first, length] : notes.extVolumes) add(first, first + length);
  return end;
}

bool Surroundings::isGuest(std::uint64_t start, std::uint64_t length) const {
  const auto entry = notes.guestPartitions.find(start);
  return (entry != notes.guestPartitions.end() && entry->second >= length) || strayGuests.contains(start);
}

bool Surroundings::looksLikeFile(const FoundPartition& find) const {
  return !isUsualStart(find.start, disk.sectorSize()) || find.details->fileSystem == resizer::FSType::linuxSwap;
}

bool Surroundings::holdsOnlyFiles(std::uint64_t first, std::uint64_t end, bool isTrusted) const {
  const auto speaksAgainst = [&](const FoundPartition* find) {
    if (!isSound(*find) || isGuest(*find) || find->start >= end || find->volumeEnd() <= first) return false;
    return find->start <= first || find->volumeEnd() > end || !(isTrusted || looksLikeFile(*find));
  };
  return std::ranges::none_of(finds, speaksAgainst) &&
         std::ranges::count(notes.volumes, first, &ForeignNote::start) == 0;
}
