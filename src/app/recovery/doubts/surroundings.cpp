#include "app/recovery/doubts/surroundings.h"

#include <algorithm>
#include <iterator>

#include "engine/planning/old_table.h"
#include "engine/planning/placement.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

/// Where the next partition begins that no disk image in front of it has one like. At the end of the disk, any counts.
static std::uint64_t nextPartition(const Surroundings& around, std::uint64_t sector) {
  const std::uint64_t end = around.disk.lastSector() + 1;
  const auto isIt = [&](const FoundPartition* find) {
    const auto isLike = [&](const auto& guest) {
      return guest.first <= find->start && guest.second - find->volumeLength <= around.mebibyte;
    };
    return find->start > sector && !around.looksLikeFile(*find) &&
           (find->volumeEnd() + 2 * around.mebibyte >= end ||
            std::ranges::none_of(around.notes.guestPartitions, isLike));
  };
  const auto next = std::ranges::find_if(around.finds, isIt);
  return next == around.finds.end() ? end : (*next)->start;
}

/// The first partition of an image mostly begins where the table says. Nothing does where a file has only a copy of the
/// table.
static std::vector<StrayGuest> findStrayGuests(const Surroundings& around) {
  std::vector<StrayGuest> strays;
  std::uint64_t end = 0;
  for (const auto& [start, length] : around.notes.guestPartitions) {
    if (std::ranges::binary_search(around.finds, start, {}, &FoundPartition::start) ||
        std::ranges::count(around.notes.volumes, start, &ForeignNote::start) != 0) {
      // Nothing may be left of the volume that had the image.
      end = std::min(around.endOfFilesAt(start), nextPartition(around, start));
    } else if (end != 0) {
      strays.push_back({start, length, end});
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
  return end;
}

bool Surroundings::isGuest(std::uint64_t start, std::uint64_t length) const {
  const auto entry = notes.guestPartitions.find(start);
  if (entry != notes.guestPartitions.end() && entry->second >= length) return true;
  return std::ranges::any_of(strayGuests, [&](const StrayGuest& stray) {
    return stray.start < start && start < stray.end && stray.length - length <= mebibyte;
  });
}

bool Surroundings::isGuest(const FoundPartition& find) const {
  // One of several logical partitions is shorter than the extended one, which is all that the table tells.
  const bool mayBeLogical = find.oldTable != 0 && !isUsualStart(find.start, disk.sectorSize());
  return isGuest(find.start, find.volumeLength) ||
         (mayBeLogical && std::ranges::any_of(strayGuests, [&](const StrayGuest& stray) {
            return stray.start < find.start && find.start < stray.end && find.volumeLength < stray.length;
          }));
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
