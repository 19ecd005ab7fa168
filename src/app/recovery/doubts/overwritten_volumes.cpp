#include "app/recovery/doubts/overwritten_volumes.h"

#include <algorithm>
#include <utility>

#include "app/recovery/probe.h"
#include "resizer/fs_type.h"
#include "resizer/recognition.h"

/// The search takes what can't be read for zeros.
static bool isDamaged(const Surroundings& around, std::uint64_t sector) {
  return std::ranges::any_of(around.disk.unreadablePlaces(), [&](const auto& place) {
    return place.first < sector + around.mebibyte && place.first + place.second > sector;
  });
}

bool isOlderThan(const FoundPartition& find, const resizer::RaidUse& raid) {
  const bool isLabelledFat = resizer::IsFATFamily(find.details->fileSystem) && !find.details->label.empty();
  return (find.birth != 0 || isLabelledFat) && raid.isNewerThan(find.lastWrite);
}

bool wasMadeAfter(const FoundPartition& find, std::uint64_t lastUse) {
  const resizer::RaidUse use{.last = lastUse};
  const bool isAsOld = find.birth != 0 && find.birth + resizer::RaidUse::day > lastUse;
  return use.isOlderThan(find.birth) || (isAsOld && use.isOlderThan(find.lastWrite));
}

/// Whether a FAT or exFAT was there before the RAID's superblock: that lies in its tables, or in a file. Only behind
/// the end of a small one would an older superblock be left.
static bool hasSuperblockOver(const Surroundings& around, const FoundPartition& find, const ForeignNote& raid) {
  const bool isOver = raid.signature > find.start && raid.signature < find.volumeEnd();
  const std::uint32_t type = find.details->fileSystem;
  if (!isOver || !(resizer::IsFATFamily(type) || type == resizer::FSType::exFat)) return false;
  const std::optional<resizer::FilePlace> place = findFileAt(around.disk, find, raid.signature);
  return !place || place->isInTables;
}

bool OverwrittenVolumes::addIfGone(const ForeignNote& note, std::uint64_t length) {
  if (!note.raid.notesWrites && !note.raid.isMirror) return false;
  GoneRaid raid{note, note.start + length, {}};
  bool isProved = false;
  const auto proves = [&](std::uint64_t first, std::uint64_t end, std::uint64_t birth) {
    const bool isOverData = note.lostData > first && note.lostData < end && !isDamaged(around_, note.lostData);
    const bool isYounger = first < raid.end && end > note.start && note.raid.hadEndedBy(birth);
    return isOverData || isYounger;
  };
  for (const holder* item : around_.partitions) {
    if (std::ranges::count(around_.finds, item->first, &FoundPartition::start) != 0) continue;
    raid.successors.emplace_back(item->first, item->first + item->count);
    const std::optional<PartitionParameters> volume = isProved ? std::nullopt : readVolumeOf(around_.disk, *item);
    if (!volume) continue;
    // The table of a mirror that has the whole disk is its own, with nothing over the superblock.
    const std::uint64_t end = item->first + volume->fileSystemSize;
    const bool isOverSuperblock =
        note.start == 0 && note.raid.isMirror && note.signature > item->first && note.signature < end;
    isProved |= isOverSuperblock || proves(item->first, end, resizer::FindBirth(*volume).value_or(0));
  }
  for (const FoundPartition* find : around_.finds) {
    // Encrypted data look like none, too, and leave much of an older volume under them.
    if (!isSound(*find) || around_.isGuest(*find) || around_.looksLikeFile(*find) || isOlderThan(*find, note.raid) ||
        !proves(find->start, find->volumeEnd(), find->birth) || hasSuperblockOver(around_, *find, note)) {
      continue;
    }
    raid.successors.emplace_back(find->start, find->volumeEnd());
    isProved = true;
  }
  if (!isProved) return false;
  addNeighbours(raid);
  goneRaids_.push_back(std::move(raid));
  return true;
}

/// Those that don't tell their age, or not clearly, are as young as what they touch or hold.
void OverwrittenVolumes::addNeighbours(GoneRaid& raid) const {
  const auto isAsYoung = [&](const FoundPartition& find) {
    return std::ranges::any_of(raid.successors, [&](const SectorRange& other) {
      const std::uint64_t gap = other.first - find.volumeEnd();
      return find.follows(other.second) || (other.first >= find.volumeEnd() && gap <= around_.mebibyte) ||
             (other.first > find.start && other.second <= find.volumeEnd());
    });
  };
  bool grows = true;
  while (std::exchange(grows, false)) {
    for (const FoundPartition* find : around_.finds) {
      if (!isSound(*find) || raid.hasSuccessor(*find)) continue;
      const std::uint64_t lastUse = raid.note.raid.last;
      const bool isOlder = find->birth != 0 && find->birth + resizer::RaidUse::day < lastUse;
      if (isOlder || (find->birth <= lastUse && !isAsYoung(*find))) continue;
      raid.successors.emplace_back(find->start, find->volumeEnd());
      grows = true;
    }
  }
}

bool OverwrittenVolumes::GoneRaid::hasSuccessor(const FoundPartition& find) const {
  return std::ranges::count(successors, find.start, &SectorRange::first) != 0;
}

const ForeignNote* OverwrittenVolumes::goneRaidUnder(const FoundPartition& find) const {
  const auto found = std::ranges::find_if(goneRaids_, [&](const GoneRaid& raid) {
    return find.start >= raid.note.start && find.start < raid.end && !raid.hasSuccessor(find);
  });
  return found == goneRaids_.end() ? nullptr : &found->note;
}

/// Whether the find can't be part of the volume, nor have been there when that was made.
static bool isNewer(const Surroundings& around, const FoundPartition& find, const ForeignNote& note) {
  if (!isSound(find)) return false;
  // Whatever a mirror holds was written over the find's first sectors, unless its superblock lies among them.
  constexpr std::uint64_t sectorsInFront = 8;
  const bool isSignedBehind = note.signature - note.start > sectorsInFront;
  const std::uint64_t farthestEnd = isSignedBehind ? note.signature : note.start + note.length;
  const bool reachesOut = note.raid.isMirror && find.volumeEnd() > farthestEnd;
  const bool erasesStart = note.erasesStart || (reachesOut && isSignedBehind);
  if (find.start == note.start && erasesStart) return true;
  const bool mayBePart = find.start >= note.start && !reachesOut;
  if (mayBePart || note.raid.isOlderThan(find.birth)) return !mayBePart;
  // An encrypted one may tell only when it was made. One that was copied over a part of the find was last used before.
  const std::uint64_t lastUse = note.isEncrypted || find.isPartlyOverwritten ? 0 : note.lastUse;
  // Nor does a lone one prove anything, which somebody may have tried out in the wrong place.
  return find.volumeEnd() < note.start + note.length && wasMadeAfter(find, lastUse) &&
         around.hasNextAt(find.volumeEnd());
}

SectorRange OverwrittenVolumes::restOf(const ForeignNote& note, std::uint64_t length) {
  std::uint64_t first = note.start, end = note.start + length;
  for (const FoundPartition* find : around_.finds) {
    if (find->start >= end || find->volumeEnd() <= first || !isNewer(around_, *find, note)) continue;
    overwritten_.push_back({note, find});
    if (find->start > first) {
      end = find->start;
    } else {
      first = around_.hasNextAt(find->volumeEnd()) ? end : std::min(find->volumeEnd(), end);
    }
  }
  return {first, end};
}

static bool wasPartOf(const Surroundings& around, const FoundPartition& find, const ForeignNote& volume) {
  return find.start >= volume.start && find.start - volume.start < volume.length && !isNewer(around, find, volume);
}

const ForeignNote* OverwrittenVolumes::volumeOver(const FoundPartition& find) const {
  const auto found = std::ranges::find_if(overwritten_, [&](const Overwritten& one) {
    return find.start > one.by->start && find.start < one.by->volumeEnd() && wasPartOf(around_, find, one.volume);
  });
  return found == overwritten_.end() ? nullptr : &found->volume;
}

bool OverwrittenVolumes::wasOverwrittenWithItsHost(const FoundPartition& find) const {
  return goneRaidUnder(find) || std::ranges::any_of(overwritten_, [&](const Overwritten& one) {
           return wasPartOf(around_, find, one.volume) && !find.follows(one.by->volumeEnd());
         });
}
