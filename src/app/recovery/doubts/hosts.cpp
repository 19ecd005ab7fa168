#include "app/recovery/doubts/hosts.h"

#include <algorithm>

#include "app/recovery/doubts/foreign_volumes.h"
#include "app/recovery/doubts/neighbours.h"
#include "app/recovery/doubts/replaced_finds.h"
#include "app/recovery/doubts/rival_entries.h"
#include "app/recovery/probe.h"
#include "engine/planning/placement.h"
#include "resizer/fs_type.h"

/// LVM divides what lies behind its first MiB into pieces of 4 MiB, unless told otherwise.
static bool isLogicalVolume(const Surroundings& around, const FoundPartition& find, std::uint64_t lvmStart,
                            std::uint64_t lvmLength) {
  return find.start > lvmStart && find.volumeEnd() <= lvmStart + lvmLength &&
         (find.start - lvmStart) % (4 * around.mebibyte) == around.mebibyte;
}

bool isInHeadlessLvm(const Surroundings& around, const FoundPartition& find) {
  return std::ranges::any_of(around.notes.lvmVolumes, [&](const auto& lvm) {
    // The first logical partition begins where the first logical volume did.
    const bool isUnderTable = lvm.first * around.disk.sectorSize() >= 1 << 20;
    const bool mayBeLogicalPartition = isUnderTable && (find.oldTable != 0 || find.follows(lvm.first));
    return isLogicalVolume(around, find, lvm.first, lvm.second) && !mayBeLogicalPartition;
  });
}

/// Where a volume was before it was moved, its old files say nothing of its new place.
static bool liesInOldPlaceOf(const Surroundings& around, const FoundPartition& find, const FoundPartition& host) {
  return around.findAround(host.start, [&](const FoundPartition& other) {
    const bool wasPartition = other.isCertain() || other.doubt == FoundPartition::Doubt::copyOfPartition;
    return &other != &find && wasPartition && other.isSameVolume(find);
  });
}

bool isSwapFileIn(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  return find.details->fileSystem == resizer::FSType::linuxSwap && host.isCertain() &&
         around.oldLengthAt(find.start) == 0 && !hasNeighbourInFront(around, find) &&
         !hasNeighbourBehind(around, find) &&
         !endlessVolumeBefore(around, host.volumeEnd(), around.regionAt(host.start)) &&
         hasFileAt(around.disk, host, find);
}

bool isImageIn(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  const std::uint64_t latestBirth = find.lvmGroup ? find.lvmGroup->lastChange : find.birth;
  const resizer::RaidUse made{.last = latestBirth}, used{.last = host.lastWrite};
  if (!host.isCertain() || !resizer::IsDetailedType(host.details->fileSystem) || !made.isOlderThan(host.lastWrite) ||
      used.isOlderThan(find.lastWrite)) {
    return false;
  }
  // A volume that was moved or copied over a part of an older one has an old birth, too. But it is whole.
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  if (!file) return find.isPartlyOverwritten;
  return file->mayBeginVolume() || (file->fileSize != 0 && find.isPartlyOverwritten);
}

/// An image in a certain find ends there, too. So does a partition of a disk image, of which the file may have a part.
static std::uint64_t endOfFilesIn(const Surroundings& around, const FoundPartition& host) {
  if (around.isGuest(host)) return std::min(around.endOfFilesAt(host.start), host.volumeEnd());
  const FoundPartition* outer =
      around.findAround(host.start, [&](const FoundPartition& other) { return isImageIn(around, other, host); });
  return outer ? std::min(outer->volumeEnd(), host.volumeEnd()) : host.volumeEnd();
}

/// Whether the find was made when the host was no longer in use. One that doesn't tell is as young as what it touches,
/// unless the host had a file there.
static bool isYounger(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  const resizer::RaidUse used{.last = host.lvmGroup ? lastUseOf(around, host) : host.lastWrite};
  const auto tellsIt = [&](const FoundPartition& f) {
    return used.isOlderThan(f.lvmGroup ? f.lvmGroup->lastChange : f.birth != 0 ? f.birth : f.lastWrite);
  };
  if (find.birth != 0 || used.last == 0 || tellsIt(find)) return tellsIt(find);
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  if (file && file->fileSize != 0 && file->offset == 0) return false;
  const auto touches = [&](std::uint64_t first, std::uint64_t end) {
    return find.follows(end) || (first >= find.volumeEnd() && first - find.volumeEnd() <= around.mebibyte);
  };
  const auto isYoungNeighbour = [&](const FoundPartition* f) {
    return isSound(*f) && !around.isGuest(*f) && tellsIt(*f) && touches(f->start, f->volumeEnd());
  };
  // One that begins or ends outside is no file in the host.
  const auto isYoungForeignNeighbour = [&](const ForeignVolume& v) {
    const std::uint64_t end = v.start + v.length;
    return v.tellsLength && (v.start < host.start || end > host.volumeEnd()) && used.isOlderThan(v.lastUse) &&
           touches(v.start, end);
  };
  const auto hasTakenPart = [&](const holder* item) {
    return item->first < host.volumeEnd() && touches(item->first, item->first + item->count);
  };
  return std::ranges::any_of(around.finds, isYoungNeighbour) ||
         std::ranges::any_of(around.foreignVolumes, isYoungForeignNeighbour) ||
         std::ranges::any_of(around.partitions, hasTakenPart);
}

/// Whether a foreign volume keeps the host from coming back, and so from having the find as a file. What the last table
/// names comes back in any case.
static bool isInDoubt(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  return host.doubt == FoundPartition::Doubt::inForeignVolume && host.isNoFile && !isInLastTable(around, find);
}

/// Whether the host comes back with a partition that isn't in doubt, and has the find in no disk image.
static bool isInLvm(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  const auto hasHost = [&](const FoundPartition& lvm) {
    return lvm.details->fileSystem == resizer::FSType::lvm && lvm.isCertain() &&
           isLogicalVolume(around, host, lvm.start, lvm.volumeLength);
  };
  if (!around.findAround(host.start, hasHost)) return false;
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  return !file || !file->isInDiskImage;
}

/// Whether the find was made when the host was no longer in use, which can't come back as a partition. A file in the
/// host has no neighbours, nor does it lie across the host's end, or where that has none.
static bool hasOutlived(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  const bool lacksItsPlace = host.doubt == FoundPartition::Doubt::overlapsPartition || isInDoubt(around, host, find) ||
                             isInLvm(around, host, find);
  if (!lacksItsPlace || around.partitionAt(host.start) || !isYounger(around, host, find) ||
      hasFileAt(around.disk, host, find)) {
    return false;
  }
  if (find.crosses(host) || hasNeighbourInFront(around, find) || hasNeighbourBehind(around, find)) return true;
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  return file && file->fileSize == 0;
}

/// Whether a partition in the table has taken a part of it since, but not its start.
static bool isGone(const Surroundings& around, const FoundPartition& host) {
  return host.doubt == FoundPartition::Doubt::overlapsPartition && !around.partitionAt(host.start) &&
         std::ranges::any_of(around.partitions, [&](const holder* item) {
           return item->first > host.start && item->first < host.volumeEnd();
         });
}

/// Whether nothing tells if the find was lost with the host, as a file there, or has taken its place.
static bool mayHaveReplaced(const Surroundings& around, const FoundPartition& find, const FoundPartition& host) {
  const resizer::RaidUse findUsed{.last = find.lastWrite}, hostUsed{.last = host.lastWrite};
  const bool isReplaced = isGone(around, host) || (hostUsed.isOlderThan(find.birth) && isInDoubt(around, host, find));
  if (!isReplaced || !isSound(host) || !isSound(find) || around.looksLikeFile(find) || around.isGuest(find) ||
      findUsed.isOlderThan(host.lastWrite)) {
    return false;
  }
  const std::optional<resizer::FilePlace> file = findFileAt(around.disk, host, find.start);
  return !file || !file->mayBeginVolume();
}

/// Whether the host, which may be older, had files where the find lies.
static bool mayHoldFileAt(const Surroundings& around, const OverwrittenVolumes& overwritten, const FoundPartition& host,
                          const FoundPartition& find) {
  const bool beginsLikePartition = find.oldTable != 0 || isUsualStart(find.start, around.disk.sectorSize());
  const bool isMostlyNewer = beginsLikePartition && overwritten.wasOverwrittenWithItsHost(host);
  return host.details->fileSystem != resizer::FSType::linuxSwap && !liesInOldPlaceOf(around, find, host) &&
         !isMostlyNewer && find.start < endOfFilesIn(around, host);
}

/// Whether it is known to be older.
static bool isOlder(const Surroundings& around, const FoundPartition& host, const FoundPartition& find) {
  const holder* partition = around.partitionAt(host.start);
  return (partition && !around.mayBeTooShort(*partition)) || hasOutlived(around, host, find);
}

void addGoneHost(const Surroundings& around, const OverwrittenVolumes& overwritten, FoundPartition& find) {
  const FoundPartition* gone = around.findAround(find.start, [&](const FoundPartition& host) {
    return mayHoldFileAt(around, overwritten, host, find) && mayHaveReplaced(around, find, host) &&
           !isOlder(around, host, find);
  });
  if (!gone) return;
  find.rivals.emplace_back(gone->start, gone->volumeEnd());
  find.liesIn = resizer::nameOfType(gone->details->fileSystem);
}

const FoundPartition* doubtfulHostOf(const Surroundings& around, const OverwrittenVolumes& overwritten,
                                     const FoundPartition& find) {
  return around.findAround(find.start, [&](const FoundPartition& host) {
    if (!mayHoldFileAt(around, overwritten, host, find)) return false;
    const bool isLvm = host.details->fileSystem == resizer::FSType::lvm;
    return around.isGuest(find) || (isLvm && isLogicalVolume(around, find, host.start, host.volumeLength)) ||
           isSwapFileIn(around, host, find) || isImageIn(around, host, find) ||
           (!host.isCertain() && !isOlder(around, host, find) && !mayHaveReplaced(around, find, host) &&
            (isSound(host) || around.looksLikeFile(find)));
  });
}
