#include "app/recovery/doubts/replaced_finds.h"

#include <algorithm>

#include "app/recovery/doubts/foreign_volumes.h"
#include "app/recovery/doubts/neighbours.h"
#include "app/recovery/doubts/overwritten_volumes.h"
#include "app/recovery/probe.h"
#include "resizer/fs_type.h"

static bool isSwapArea(const FoundPartition& find) { return find.details->fileSystem == resizer::FSType::linuxSwap; }

/// The last change of its group may be years behind its volumes.
static std::uint64_t lastUseOfLvm(const Surroundings& around, const FoundPartition& lvm) {
  std::uint64_t last = lvm.lvmGroup->lastChange;
  for (const resizer::LvmGroup::Piece& piece : lvm.lvmGroup->pieces) {
    const std::uint64_t start = lvm.start + piece.first;
    for (const ForeignNote& note : around.notes.volumes) {
      if (note.start == start) last = std::max(last, note.lastUse);
    }
    for (const FoundPartition* find : around.finds) {
      if (find->start == start) last = std::max(last, find->lastWrite);
    }
  }
  return last;
}

static bool touch(const FoundPartition& a, const FoundPartition& b) {
  return a.follows(b.volumeEnd()) || b.follows(a.volumeEnd());
}

/// It is as young as what it touches.
static std::uint64_t lastUseOfSwapArea(const Surroundings& around, const FoundPartition& area) {
  std::uint64_t last = 0;
  for (const FoundPartition* find : around.finds) {
    if (find->birth != 0 && touch(area, *find)) last = std::max(last, find->lastWrite);
  }
  return last;
}

/// The files of a FAT may be older than their volume.
std::uint64_t lastUseOf(const Surroundings& around, const FoundPartition& find) {
  if (find.birth != 0) return find.lastWrite;
  if (find.lvmGroup) return find.lvmGroup->isOutdated ? 0 : lastUseOfLvm(around, find);
  // A new swap area may lie beside an old partition that was kept.
  const auto isKept = [&](const FoundPartition* other) { return other->isCertain() && touch(find, *other); };
  return isSwapArea(find) && std::ranges::none_of(around.finds, isKept) ? lastUseOfSwapArea(around, find) : 0;
}

static bool cameAfter(const Surroundings& around, const FoundPartition& find, std::uint64_t lastUse) {
  if (find.birth != 0) return wasMadeAfter(find, lastUse);
  const std::uint64_t latest = find.lvmGroup      ? find.lvmGroup->lastChange
                               : isSwapArea(find) ? lastUseOfSwapArea(around, find)
                                                  : find.lastWrite;
  return resizer::RaidUse{.last = lastUse}.isOlderThan(latest);
}

/// Of others than the find itself.
static bool isInCertainOne(const Surroundings& around, const FoundPartition& other, const FoundPartition& find) {
  return around.findAround(other.start, [&](const auto& host) { return host.isCertain() && &host != &find; });
}

static bool sharePlace(const FoundPartition& a, const FoundPartition& b) {
  return a.start < b.volumeEnd() && b.start < a.volumeEnd();
}

/// Whether whatever is certain and shares its place came a day or more after its last use. Where anything else that did
/// stays in doubt, such as a new partition that looks like a volume of an old LVM, the user had better look.
static bool isOldest(const Surroundings& around, const FoundPartition& find) {
  const std::uint64_t lastUse = lastUseOf(around, find);
  const auto speaksAgainst = [&](const FoundPartition* other) {
    if (other == &find || (other->isCertain() && !sharePlace(*other, find))) return false;
    const bool isNewer = cameAfter(around, *other, lastUse);
    return other->isCertain() ? !isNewer : isNewer && !isInCertainOne(around, *other, find);
  };
  return lastUse != 0 && std::ranges::none_of(around.finds, speaksAgainst);
}

static bool beginsInFileOf(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  if (find.start <= host.start || find.start >= host.volumeEnd()) return false;
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  return file && file->fileSize != 0;
}

/// Whether the next partition begins where it ends. One that is in doubt may have been copied there later.
static bool hasNextBehind(const Surroundings& around, const FoundPartition& other, const FoundPartition& find) {
  const auto isDoubtfulNext = [&](const FoundPartition* next) {
    return !next->isCertain() && next->follows(other.volumeEnd()) && !isInCertainOne(around, *next, find);
  };
  return hasNeighbourBehind(around, other) && std::ranges::none_of(around.finds, isDoubtfulNext);
}

const FoundPartition* successorOf(const Surroundings& around, const FoundPartition& find) {
  // The dates of photos, which are all that a FAT has, may be wrong.
  const auto tellsAge = [&](const FoundPartition* other) {
    return other != &find && other->isCertain() && (other->birth != 0 || other->lvmGroup) && sharePlace(*other, find);
  };
  if (!isOldest(around, find) || std::ranges::none_of(around.finds, tellsAge)) return nullptr;
  // What lies wholly in another one may have been copied into the place of a deleted partition, and not been written to
  // since. Nothing would begin where that ended then. What begins in another certain one may have been deleted, too.
  return around.findAround(find.start, [&](const FoundPartition& other) {
    return other.isCertain() && other.volumeEnd() < find.volumeEnd() && hasNextBehind(around, other, find) &&
           !isInCertainOne(around, other, find) && !beginsInFileOf(around, other, find);
  });
}

bool isOlderThanAllAround(const Surroundings& around, const FoundPartition& find) {
  const ForeignVolume* volume = foreignVolumeOver(around, find);
  const auto mayBeFile = [&](const FoundPartition* other) {
    return other->isCertain() && beginsInFileOf(around, find, *other);
  };
  return volume && resizer::RaidUse{.last = lastUseOf(around, find)}.isOlderThan(volume->lastUse) &&
         isOldest(around, find) && std::ranges::none_of(around.finds, mayBeFile);
}
