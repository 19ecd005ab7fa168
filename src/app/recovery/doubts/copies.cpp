#include "app/recovery/doubts/copies.h"

#include <algorithm>

#include "app/recovery/doubts/foreign_volumes.h"
#include "app/recovery/doubts/neighbours.h"
#include "app/recovery/probe.h"
#include "common/escape_markup.h"
#include "engine/state/engine_state.h"
#include "resizer/recognition.h"

/// Some tools give all volumes of one second the same short serial number. They are told apart by their files.
template <class ReadBirths>
static bool isCopyOf(const FoundPartition& find, const FXQPartitionItem& item, std::uint64_t volumeLength,
                     ReadBirths readBirths) {
  if (!find.details->isSameVolume(item)) return false;
  const bool isUnique = resizer::SerialNumberLength(item.fileSystem) == item.serialNumber.size();
  const bool looksSame = volumeLength == find.volumeLength && item.label == find.details->label;
  return isUnique || (looksSame && resizer::areOfCopies(find.fileBirths, readBirths()));
}

static bool isCopyApart(const FoundPartition& find, const FoundPartition& other) {
  const bool isApart = other.volumeEnd() <= find.start || other.start >= find.volumeEnd();
  return isApart && isSound(other) &&
         isCopyOf(
             find, *other.details, other.volumeLength, [&]() -> const auto& { return other.fileBirths; });
}

/// Of a swap area. One in pieces only seems to reach out of its volume.
static bool isFileOfFind(const Surroundings& around, const FoundPartition& find) {
  return find.details->fileSystem == resizer::FSType::linuxSwap &&
         around.findAround(find.start, [&](const FoundPartition& host) { return hasFileAt(around.disk, host, find); });
}

/// Whether something else was in its place, too: it may be a file there, or older. Finds that exclude one another are
/// for the user to judge.
static bool isDisputed(const Surroundings& around, const FoundPartition& find) {
  const auto hasCopy = [&](const FoundPartition& host) {
    return std::ranges::any_of(around.finds, [&](const FoundPartition* other) { return isCopyApart(host, *other); });
  };
  const auto disputes = [&](const FoundPartition* other) {
    const bool overlaps = other->start < find.volumeEnd() && find.start < other->volumeEnd();
    const bool reachesOut = other->start < find.start || other->volumeEnd() > find.volumeEnd();
    return overlaps && reachesOut && isSound(*other) && !other->isSameVolume(find) && !hasCopy(*other) &&
           !isFileOfFind(around, *other);
  };
  return around.isGuest(find) || foreignVolumeOver(around, find) || std::ranges::any_of(around.finds, disputes);
}

bool hasCopyElsewhere(const Surroundings& around, const FoundPartition& find) {
  // A swap area that is a file there was one here, too, before its volume was moved. Or somebody keeps an image of it.
  const bool mayBeOldFile = !hasNeighbourInFront(around, find) && !hasNeighbourBehind(around, find);
  const auto isEqual = [&](const FoundPartition* other) {
    return isCopyApart(find, *other) && ((mayBeOldFile && isFileOfFind(around, *other)) || !isDisputed(around, *other));
  };
  return std::ranges::any_of(around.finds, isEqual) && !isDisputed(around, find);
}

const holder* partitionLike(const Surroundings& around, const FoundPartition& find) {
  FXQPartitionItem item;
  for (const holder* other : around.partitions) {
    const bool isOverlong = std::ranges::count(around.finds, other->first, &FoundPartition::start) != 0;
    const PartitionParameters* known = isOverlong ? nullptr : engineState().volumeRecords.of(*other);
    if (!known) continue;
    item.fileSystem = known->type;
    item.label = withoutControls(known->label.data());
    item.serialNumber = {};
    std::copy_n(known->volumeId.begin(), resizer::SerialNumberLength(known->type), item.serialNumber.begin());
    const auto readBirths = [&] {
      PartitionParameters volume;
      initDiskExtent(volume, &around.disk, other->first, other->count);
      volume.type = known->type;
      return resizer::FindFileBirths(volume);
    };
    if (isCopyOf(find, item, std::max(known->fileSystemSize, known->bootSectorSize), readBirths)) return other;
  }
  return nullptr;
}
