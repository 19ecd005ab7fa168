#include "app/recovery/doubts/neighbours.h"

#include <algorithm>

#include "engine/planning/placement.h"
#include "resizer/fs_type.h"

/// A disk image may lie in pieces. Then its partitions follow a little behind the places that its table tells.
static bool isFromGuest(const Surroundings& around, std::uint64_t start, std::uint64_t length) {
  constexpr std::uint64_t betweenPieces = 500;  // how much more the file has, at least
  const auto& guests = around.notes.guestPartitions;
  auto place = guests.upper_bound(start);
  if (place == guests.begin()) return false;
  --place;
  return start - place->first <= start / betweenPieces && length <= place->second;
}

bool hasNeighbourInFront(const Surroundings& around, const FoundPartition& find) {
  const SearchRegion* region = around.regionAt(find.start);
  const auto isInFront = [&](std::uint64_t start, std::uint64_t length) {
    return find.follows(start + length) && !isFromGuest(around, start, length);
  };
  return (region && find.follows(region->first)) ||
         std::ranges::any_of(around.finds, [&](const auto* f) { return isInFront(f->start, f->volumeLength); }) ||
         std::ranges::any_of(around.foreignVolumes, [&](const auto& v) { return isInFront(v.start, v.length); });
}

bool hasNeighbourBehind(const Surroundings& around, const FoundPartition& find) {
  const std::uint64_t end = find.volumeEnd();
  const auto isNext = [&](std::uint64_t start) { return start >= end && start - end <= around.mebibyte; };
  const SearchRegion* region = around.regionAt(find.start);
  // Many programs leave the last whole MiB of a disk free, too.
  return (region && region->first + region->count - end <= 2 * around.mebibyte) ||
         std::ranges::any_of(around.foreignVolumes, [&](const ForeignVolume& v) { return isNext(v.start); }) ||
         std::ranges::any_of(around.finds,
                             [&](const FoundPartition* f) { return isNext(f->start) && !around.isGuest(*f); });
}

/// Many systems swap to a file, which outlives all other traces of its volume. A partition has neighbours, or ends
/// with the disk.
static bool isLoneSwapArea(const Surroundings& around, const FoundPartition& find) {
  if (find.details->fileSystem != resizer::FSType::linuxSwap || find.oldTable != 0) return false;
  const auto isOver = [&](const FoundPartition* other) {
    return isSound(*other) && other->start > find.start && other->start < find.volumeEnd();
  };
  // Either may be the newer one: the user decides.
  if (std::ranges::any_of(around.finds, isOver)) return false;
  const SearchRegion* region = around.regionAt(find.start);
  const std::uint64_t sectorSize = around.disk.sectorSize();
  const std::uint64_t slack = bytesPassedInSilence((around.disk.lastSector() + 1) * sectorSize) / sectorSize;
  const auto isNear = [&](std::uint64_t start, std::uint64_t end) {
    return (end <= find.start && find.start - end <= slack) ||
           (start + around.mebibyte >= find.volumeEnd() && start <= find.volumeEnd() + around.mebibyte);
  };
  // A swap file may lie beside a disk image as well.
  const auto isPartitionNear = [&](std::uint64_t start, std::uint64_t length) {
    return isNear(start, start + length) && !around.isGuest(start, length);
  };
  return region && !isNear(region->first + region->count, region->first) &&
         std::ranges::none_of(around.finds,
                              [&](const auto* f) { return isPartitionNear(f->start, f->volumeLength); }) &&
         std::ranges::none_of(around.foreignVolumes,
                              [&](const auto& other) { return isPartitionNear(other.start, other.length); });
}

bool liesLikePartition(const Surroundings& around, const FoundPartition& find) {
  constexpr std::uint64_t sectorsBehindMebibyte = 7;  // on some old disks
  const std::uint32_t sectorSize = around.disk.sectorSize();
  const auto isSame = [&](const FoundPartition* other) { return other != &find && find.isSameVolume(*other); };
  // The find either conflicts with it, or has been weighed as a file there. A swap area in doubt does neither.
  const auto isHost = [](const FoundPartition& f) {
    const bool holdsFiles = f.details->fileSystem != resizer::FSType::linuxSwap;
    return isSound(f) && f.doubt != FoundPartition::Doubt::overlapsPartition && (f.isCertain() || holdsFiles);
  };
  const bool mayBePartition = isUsualStart(find.start, sectorSize) || std::ranges::any_of(around.finds, isSame);
  return (mayBePartition && !isLoneSwapArea(around, find)) || around.findAround(find.start, isHost) ||
         isUsualStart(find.start - sectorsBehindMebibyte, sectorSize) || find.oldTable != 0 ||
         hasNeighbourInFront(around, find) || around.notes.hybridPartitions.contains(find.start) ||
         around.notes.typelessPartitions.contains(find.start) ||
         std::ranges::any_of(around.oldEntries(), [&](const GptSlot& e) { return e.inUse && e.first == find.start; });
}
