#include "app/recovery/doubts/foreign_rivals.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "app/recovery/doubts/foreign_volumes.h"
#include "app/recovery/doubts/hosts.h"
#include "app/recovery/doubts/neighbours.h"
#include "app/recovery/doubts/overwritten_volumes.h"
#include "app/recovery/doubts/rival_entries.h"
#include "app/recovery/probe.h"
#include "engine/planning/placement.h"
#include "resizer/fs_type.h"

std::optional<bool> isFileIn(const Surroundings& around, const FoundPartition& host, const ForeignNote& note) {
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, note.start);
  if (!file) return std::nullopt;
  const bool beginsThere = file->offset == 0 && file->fileSize != 0;
  return file->isInDiskImage || (beginsThere && file->fileSize / around.disk.sectorSize() >= note.length);
}

/// Whether it, or one of its first files, was made after that. One that has lost a part of its own proves nothing: a
/// foreign volume that was copied there was last used before.
static bool isInUseSince(const FoundPartition& find, std::uint64_t lastUse) {
  const resizer::RaidUse other{.last = lastUse};
  const auto isYounger = [&](const auto& file) { return other.isOlderThan(file.second / 1000); };
  return !find.isPartlyOverwritten &&
         (wasMadeAfter(find, lastUse) || (find.fileBirths && std::ranges::any_of(*find.fileBirths, isYounger)));
}

/// Whether that was in use when it no longer was, as far as both tell.
static bool isOutlivedBy(const FoundPartition& find, std::uint64_t lastUse) {
  std::uint64_t latest = std::max(find.birth, find.lastWrite);
  for (const auto& [place, birth] : find.fileBirths.value_or(resizer::FileBirths())) {
    latest = std::max(latest, birth / 1000);
  }
  return latest != 0 && latest + resizer::RaidUse::day < lastUse;
}

/// Whether it surely was no longer written to by then.
static bool isOutdatedBy(const Surroundings& around, const FoundPartition& find, const ForeignNote& note) {
  const std::optional<std::uint64_t> lastWrite = findLastWrite(around.disk, find);
  return lastWrite && resizer::RaidUse{.last = *lastWrite}.isOlderThan(note.lastUse);
}

/// When the volume that begins such a piece of an LVM was last written to, if it reaches over the place, and notes that
/// or has lost its log in the piece. Else 0.
static std::uint64_t lastWriteAround(const Surroundings& around, SectorRange piece, std::uint64_t place) {
  const auto [start, end] = piece;
  if (start >= place) return 0;
  for (const ForeignNote& volume : around.notes.volumes) {
    const bool isGone = volume.lostData > start && volume.lostData < end;
    if (volume.start == start && place - start < volume.length && (volume.notesWrites || isGone)) return volume.lastUse;
  }
  for (const FoundPartition* find : around.finds) {
    if (find->start == start && place < find->volumeEnd()) return findLastWrite(around.disk, *find).value_or(0);
  }
  return 0;
}

/// Whether what begins there, and was in use then, is newer than an LVM. That had no volume there when it was last
/// changed, or one whose file system would have noted that a file was written, or of which only stripes lie there.
/// isInOnePiece: what the volume tells of its use stands far behind its start.
static bool isNewerThanLvm(const Surroundings& around, const FoundPartition& lvm, std::uint64_t start,
                           std::uint64_t use, bool isInOnePiece) {
  if (!lvm.lvmGroup || lvm.lvmGroup->isOutdated || start <= lvm.start || start >= lvm.volumeEnd()) return false;
  if (!resizer::RaidUse{.last = lvm.lvmGroup->lastChange}.isOlderThan(use)) return false;
  // Without its label, it may be any of the group's disks.
  return std::ranges::all_of(lvm.lvmGroup->piecesAt(start - lvm.start), [&](const resizer::LvmGroup::Piece& piece) {
    if (piece.isStriped) return isInOnePiece;
    const std::uint64_t first = lvm.start + piece.first;
    const std::uint64_t written = piece.beginsVolume ? lastWriteAround(around, {first, first + piece.count}, start) : 0;
    return resizer::RaidUse{.last = written}.isOlderThan(use);
  });
}

/// Those of the program's own kinds that were made over an LVM.
static void addNewerFinds(const Surroundings& around, FoundPartition& lvm) {
  if (!lvm.lvmGroup) return;
  constexpr bool isInOnePiece = false;  // all that they tell may lie in one stripe
  for (const FoundPartition* find : around.finds) {
    const std::uint64_t change = find->lvmGroup ? find->lvmGroup->lastChange : 0;
    const std::uint64_t use = std::max({find->birth, find->lastWrite, change});
    if (!isSound(*find) || around.looksLikeFile(*find) || around.isGuest(*find) ||
        !isNewerThanLvm(around, lvm, find->start, use, isInOnePiece)) {
      continue;
    }
    lvm.rivals.emplace_back(find->start, find->volumeEnd());
    lvm.liesIn = resizer::nameOfType(find->details->fileSystem);
  }
}

/// Whether a volume that tells no length may lie over the find. One that has lost its keys doesn't, nor one that begins
/// in a find which took its place, nor a partition of a disk image.
static bool mayReachOver(const Surroundings& around, const ForeignVolume& volume, const FoundPartition& find) {
  const auto isWrittenOver = [&](const ForeignNote& note) { return note.start == volume.start && note.isWrittenOver; };
  const auto hasItsPlace = [&](const FoundPartition& other) {
    // A swap area doesn't tell what lies in it. One that doesn't begin at a MiB is from before the volume.
    const bool tells = resizer::IsDetailedType(other.details->fileSystem) || other.start % around.mebibyte == 0;
    return tells && other.isCertain() && other.rivals.empty();
  };
  // One that has the whole disk begins in front of what is searched.
  const SearchRegion* region = around.regionFrom(std::max(volume.start, around.mebibyte));
  return !volume.tellsLength && volume.start < find.start && region == around.regionAt(find.start) &&
         around.oldLengthAt(volume.start) == 0 && std::ranges::none_of(around.notes.volumes, isWrittenOver) &&
         !around.notes.guestPartitions.contains(volume.start) && !around.findAround(volume.start, hasItsPlace);
}

bool wouldLeaveGap(const Surroundings& around, const FoundPartition& find, const ForeignNote& note) {
  const std::uint64_t largestReserved = 129 * around.mebibyte;  // with what is left free to align the next one
  const auto endsInFront = [&](std::uint64_t end) { return end <= find.start && find.start - end <= largestReserved; };
  const SearchRegion* region = around.regionAt(find.start);
  const bool hasNeighbour =
      (region && endsInFront(region->first)) ||
      std::ranges::any_of(around.finds, [&](const auto* f) { return f->isCertain() && endsInFront(f->volumeEnd()); }) ||
      std::ranges::any_of(around.foreignVolumes,
                          [&](const auto& v) { return v.tellsLength && endsInFront(v.start + v.length); });
  const auto mayReachFind = [&](const ForeignVolume& v) { return mayReachOver(around, v, find); };
  return hasNeighbour && !find.isPartlyOverwritten && std::ranges::none_of(around.foreignVolumes, mayReachFind) &&
         note.start - find.start > largestReserved;
}

/// Hardly anybody encrypts so short a partition, and what has the whole disk isn't one: the find may be what an older
/// table had where that volume lies.
static void addVolumeThatItCutsOff(const Surroundings& around, FoundPartition& find) {
  const std::uint64_t size = around.disk.sectorSize();
  const std::uint64_t shortest = bytesPassedInSilence((around.disk.lastSector() + 1) * size) / size;
  const auto found = std::ranges::find_if(around.foreignVolumes, [&](const ForeignVolume& v) {
    // What follows a find that is in question for this is as old as that.
    const auto followsOther = [&](const FoundPartition* other) {
      return std::ranges::count(other->rivals, SectorRange(v.start, other->volumeEnd())) != 0 &&
             find.follows(other->volumeEnd());
    };
    const bool isCutOff = (v.length < shortest || v.start == 0) && find.follows(v.start + v.length);
    return (isCutOff || std::ranges::any_of(around.finds, followsOther)) && mayReachOver(around, v, find);
  });
  if (found == around.foreignVolumes.end()) return;
  find.rivals.emplace_back(found->start, find.volumeEnd());
  find.liesIn = found->kind;
}

void addForeignRivals(const Surroundings& around, FoundPartition& find) {
  // An MBR with a signature of its own may have had partitions since.
  const LayoutState& state = around.layout().state;
  const bool hadMbrSince = state.isStrayGpt && !state.namesGpt && state.signature != 0;
  if (isInLastTable(around, find) && !hadMbrSince) return;
  addVolumeThatItCutsOff(around, find);
  addNewerFinds(around, find);
  for (const ForeignVolume& volume : around.foreignVolumes) {
    if (!cameAfter(find, volume)) continue;
    find.rivals.emplace_back(volume.start, volume.start + volume.length);
    find.liesIn = volume.kind;
  }
  // That a file once lay there, as some only tell, proves nothing. What lies in an LVM is mostly a part of it.
  const bool holdsFiles = resizer::IsDetailedType(find.details->fileSystem);
  // Swapping would destroy an encrypted volume for good. A swap area that took its place would have a neighbour.
  const bool isLooseSwapArea =
      find.details->fileSystem == resizer::FSType::linuxSwap && !hasNeighbourBehind(around, find);
  const auto reachesOutOfSwap = [&](const ForeignNote& note) {
    return isLooseSwapArea && note.isEncrypted && note.length == 0;
  };
  for (const ForeignNote& note : around.notes.volumes) {
    // One that tells no length may be as long as that.
    const std::uint64_t end = note.length != 0 ? note.start + note.length : find.volumeEnd();
    const auto isIt = [&](const ForeignVolume& v) {
      return v.start == note.start && (note.length == 0 || v.length == note.length);
    };
    const bool hasEntry = around.notes.typelessPartitions.contains(note.start);
    const bool isLvmOlder =
        isNewerThanLvm(around, find, note.start, note.lastUse, note.notesWrites || note.isEncrypted);
    const auto liesLikeFile = [&] {
      return (!isLvmOlder && !isOutlivedBy(find, note.lastUse) && wouldLeaveGap(around, find, note)) ||
             !isUsualStart(note.start, around.disk.sectorSize());
    };
    // Once the find was no longer in use, it got no files. But it may not have told of its use for long.
    const auto isFile = [&] {
      const std::optional<bool> isKnown = isFileIn(around, find, note);
      if (isKnown) return *isKnown && !isOutdatedBy(around, find, note);
      return !holdsFiles && !hasEntry && !reachesOutOfSwap(note) && !isLvmOlder;
    };
    // It may take the last sectors of the partition, which the find's own volume leaves free. One that reaches farther
    // casts doubt on the find.
    if (note.isWrittenOver || note.start <= find.start || note.start >= find.volumeEnd() ||
        isInUseSince(find, note.lastUse) || (!hasEntry && liesLikeFile()) ||
        around.notes.guestPartitions.contains(note.start) || std::ranges::none_of(around.foreignVolumes, isIt) ||
        isFile()) {
      continue;
    }
    find.rivals.emplace_back(note.start, end);
    find.liesIn = Common::fromUtf8(note.kind);
  }
}

static bool hasPartitions(const Surroundings& around) {
  return !std::ranges::all_of(around.partitions, [](const holder* item) { return isReservedByWindows(*item); });
}

/// Whether the find may be a file of the volume, or lie in one.
static bool mayBeFileIn(const Surroundings& around, const ForeignNote& volume, const FoundPartition& find) {
  if (!volume.findFileAt) return false;
  const std::optional<resizer::FilePlace> file = volume.findFileAt(find.start);
  const std::uint64_t length = find.volumeLength * around.disk.sectorSize();
  return !file || (file->mayBeginVolume() && file->offset + length <= file->fileSize);
}

/// A first sector that can't be read may have been that of a volume which has the whole disk, unless something came
/// after that.
static bool mayBeInUse(const Surroundings& around, const std::vector<FoundPartition*>& finds,
                       const ForeignNote& volume) {
  const resizer::RaidUse used{.last = volume.lastUse};
  const auto cameAfterIt = [&](const FoundPartition* f) {
    // What an LVM holds is newer than its last change, and an ext that is in use may tell of no use for long.
    return f->isCertain() && used.isOlderThan(f->birth != 0 ? f->birth : f->lastWrite) &&
           !mayBeFileIn(around, volume, *f);
  };
  return !volume.isWrittenOver && around.layout().state.isStartUnread && !hasPartitions(around) &&
         std::ranges::none_of(finds, cameAfterIt);
}

void addFormerVolume(const Surroundings& around, std::vector<FoundPartition*> finds) {
  const std::vector<ForeignNote>& volumes = around.notes.formerVolumes;
  // One that tells its last use badly, as an LVM does, may live where a later one is gone.
  const auto rank = [&](const ForeignNote& v) { return std::pair(mayBeInUse(around, finds, v), v.lastUse); };
  const auto last = std::ranges::max_element(volumes, {}, rank);
  if (last == volumes.end()) return;
  const bool mayLive = mayBeInUse(around, finds, *last);
  const auto addTo = [&](FoundPartition* find) {
    find->rivals.emplace_back(last->start, last->start + last->length);
    find->liesIn = Common::fromUtf8(last->kind);
  };
  // A file that begins with the find and is just as long is no coincidence, whatever the times say.
  std::erase_if(finds, [&](FoundPartition* f) {
    const auto file = f->isCertain() && last->findFileAt ? last->findFileAt(f->start) : std::nullopt;
    const bool isFile = file && file->isVolume(f->volumeLength * around.disk.sectorSize());
    if (isFile && f->rivals.empty()) addTo(f);
    return isFile;
  });
  // By the last write: an image that was written to a partition has an old birth, too. But one that the volume has as a
  // file isn't newer.
  const auto isOlder = [&](const FoundPartition* f) {
    const auto isBefore = [&](std::uint64_t time) { return time + resizer::RaidUse::day < last->lastUse; };
    const bool mayBeFile = f->birth != 0 && isBefore(f->birth) && mayBeFileIn(around, *last, *f);
    return mayLive || isBefore(f->lastWrite) || mayBeFile;
  };
  const auto tellsNoTime = [](const FoundPartition* f) { return f->lastWrite == 0; };
  const auto tellsOnlyFiles = [&](const FoundPartition* f) {  // old photos may be on a new stick
    const std::uint32_t type = f->details->fileSystem;
    return tellsNoTime(f) || resizer::IsFATFamily(type) || type == resizer::FSType::exFat;
  };
  // Making a volume erases the first copy of a GPT, and mostly the second one, too: what such a copy names is newer.
  // Not so once a volume grew over it, which leaves it as it is. Then an older partition may tell, unless a newer one
  // has its place from there, too: old images are restored to new disks. The clock of a device may never have been set.
  const resizer::RaidUse used{.last = last->lastUse};
  const auto isOlderInCopy = [&](const FoundPartition* f) {
    return f->isCertain() && !tellsOnlyFiles(f) && used.isNewerThan(f->lastWrite) && isNamedByLostGpt(around, *f);
  };
  const auto isNewerInCopy = [&](const FoundPartition* f) {
    return f->isCertain() && !tellsOnlyFiles(f) && used.isOlderThan(f->lastWrite) && fillsLostEntry(around, *f);
  };
  const bool isCopyNewer =
      !last->leavesGptCopy && (std::ranges::none_of(finds, isOlderInCopy) || std::ranges::any_of(finds, isNewerInCopy));
  const auto isInNewerGpt = [&](const FoundPartition* f) {
    return isCopyNewer ? isNamedByLostGpt(around, *f) : isInLastTable(around, *f);
  };
  std::vector<FoundPartition*> older;
  std::ranges::copy_if(finds, std::back_inserter(older), [&](const FoundPartition* f) {
    return f->isCertain() && f->rivals.empty() && f->start < last->length && isOlder(f) && !isInNewerGpt(f);
  });
  const auto isNewer = [&](const FoundPartition* f) { return f->isCertain() && !isOlder(f); };
  if (hasPartitions(around) || std::ranges::any_of(finds, isNewer)) {
    std::erase_if(older, tellsOnlyFiles);
  } else if (!mayLive && std::ranges::all_of(older, tellsNoTime)) {
    older.clear();
  }
  std::ranges::for_each(older, addTo);
}
