#include "app/recovery/doubts/foreign_volumes.h"

#include <algorithm>

#include "app/recovery/doubts/foreign_rivals.h"
#include "engine/planning/old_table.h"
#include "engine/planning/placement.h"
#include "texts/left_out.h"

static bool holds(const ForeignVolume& volume, std::uint64_t sector) { return sector - volume.start < volume.length; }

/// Of the room for a volume that begins there. The table in front of the next partition isn't part of it.
static std::uint64_t endOfRoom(const Surroundings& around, std::uint64_t start, const SearchRegion& region) {
  const std::uint64_t end = region.first + region.count;
  const std::optional<OldTable> table = end <= around.disk.lastSector() ? findOldTable(around.disk, end) : std::nullopt;
  return table && table->sector > start ? table->sector : end;
}

/// Where what lies behind such a volume begins, with its table.
static std::uint64_t nextSoundFind(const Surroundings& around, std::uint64_t start, const SearchRegion& region) {
  for (const FoundPartition* find : around.finds) {
    if (find->start <= start || find->start >= region.first + region.count || !find->isCertain()) continue;
    if (isUsualStart(find->start, around.disk.sectorSize()) || around.notes.hybridPartitions.contains(find->start))
      return find->oldTable > start ? find->oldTable : find->start;
  }
  return endOfRoom(around, start, region);
}

static std::uint64_t lengthOf(const Surroundings& around, const ForeignNote& note) {
  if (note.length != 0) {
    const holder* over = around.partitionOver(note.start);
    if (over && !around.mayBeTooShort(*over)) return 0;
    // A file may be in pieces, or have holes: what the disk has no room for is one unless its host denies it.
    const FoundPartition* host = around.findAround(note.start, [&](const FoundPartition& find) {
      return isSound(find) && isFileIn(around, find, note).value_or(note.isCutOff);
    });
    const holder* partition = around.partitionAt(note.start);
    const bool isInRegion = note.start == 0 || around.regionFrom(note.start) || around.regionAt(note.signature) ||
                            (partition && around.mayBeTooShort(*partition));
    if (!isInRegion) return 0;
    const std::uint64_t end = host                                      ? host->volumeEnd()
                              : around.isGuest(note.start, note.length) ? around.endOfFilesAt(note.start)
                                                                        : note.start + note.length;
    return std::min(note.length, end - note.start);
  }
  // Partitioning leaves the first MiB as it is, with the signature of what the disk held before.
  const std::uint64_t firstMiB = around.mebibyte;
  const SearchRegion* region = around.regionFrom(note.start == 0 ? firstMiB : note.start);
  if (!region) return 0;
  // A GPT that is only planned takes no room from it.
  const bool hasTable = around.layout().state.origin != TableOrigin::planned;
  const std::uint64_t end = hasTable ? region->first + region->count : around.disk.lastSector() + 1;
  const std::uint64_t oldLength = std::min(around.oldLengthAt(note.start), end - note.start);
  // What was found behind it may be a file in it, unless its files are encrypted, or the disk was partitioned since.
  if (!note.isEncrypted && note.start != 0)
    return oldLength ? oldLength : endOfRoom(around, note.start, *region) - note.start;
  // Remains that it hasn't written over yet don't end it, unless it is one itself: then its table tells nothing. Only
  // the end of a small partition, such as an EFI one, mostly leaves a LUKS as it was.
  const std::uint64_t next = nextSoundFind(around, note.start, *region);
  const std::uint64_t size = around.disk.sectorSize();
  const std::uint64_t shortest = bytesPassedInSilence((around.disk.lastSector() + 1) * size) / size;
  const auto isCertain = [](const FoundPartition& find) { return find.isCertain(); };
  const bool isOlder = next - note.start < shortest && around.findAround(note.start, [&](const FoundPartition& find) {
    return isCertain(find) && !around.findAround(find.start, isCertain) && !foreignVolumeOver(around, find) &&
           wouldLeaveGap(around, find, note);
  });
  const std::uint64_t reach = isOlder ? next : std::max(next, note.start + oldLength);
  return reach > std::max(note.start, firstMiB) ? reach - note.start : 0;
}

static void add(Surroundings& around, OverwrittenVolumes& overwritten, const ForeignNote& note) {
  const Common::WString kind = Common::fromUtf8(note.kind);
  const auto hasItAsSpare = [&](const ForeignVolume& first) {
    return first.kind == kind && holds(first, note.start) && (!first.tellsLength || first.length >= note.length);
  };
  if (note.mayBeSpare && std::ranges::any_of(around.foreignVolumes, hasItAsSpare)) return;
  const std::uint64_t length = lengthOf(around, note);
  if (length != 0 && overwritten.addIfGone(note, length)) return;
  const auto rest = overwritten.restOf(note, length);
  const std::uint64_t first = rest.first, end = rest.second;
  const auto isReached = [&](const SearchRegion& r) { return r.first < end && first < r.first + r.count; };
  if (first == end || std::ranges::none_of(around.regions, isReached)) return;
  const bool tellsLength = note.length != 0 || around.lengthOfLogicalAt(note.start) >= length;
  around.foreignVolumes.push_back(
      {around.disk.getNumber(), first, end - first, tellsLength, around.disk.sectorSize(), kind, {}, note.obstacle});
  ForeignVolume& volume = around.foreignVolumes.back();
  around.disk.getDeviceName(volume.diskName);
  // Others may tell only when they were made, or attached.
  if (!note.isEncrypted && note.raid.last == 0) volume.lastUse = note.lastUse;
}

/// An ext volume that has lost its first superblock still holds its files. Anything else in its place is newer. In a
/// foreign volume it is a file, mostly in pieces.
static bool isHeadless(const Surroundings& around, std::uint64_t start, std::uint64_t length) {
  const SearchRegion* region = around.regionAt(start);
  if (!region || length > region->first + region->count - start) return false;
  const auto isHost = [&](const ForeignVolume& v) { return holds(v, start) && holds(v, start + length - 1); };
  if (std::ranges::any_of(around.foreignVolumes, isHost)) return false;
  const auto isFile = [&](const FoundPartition* find) {
    return find->start > start && find->start - start < length && around.looksLikeFile(*find) && find->oldTable == 0;
  };
  return std::ranges::any_of(around.finds, isFile) && around.holdsOnlyFiles(start, start + length, false);
}

void addForeignVolumes(Surroundings& around, OverwrittenVolumes& overwritten, bool thatTellLength) {
  std::vector<ForeignNote> notes = around.notes.volumes;
  std::ranges::sort(notes, {}, &ForeignNote::start);
  for (const ForeignNote& note : notes) {
    if ((note.length != 0) == thatTellLength) add(around, overwritten, note);
  }
  if (!thatTellLength) return;
  for (const auto& [start, length] : around.notes.extVolumes) {
    if (isHeadless(around, start, length))
      add(around, overwritten, {start, length, start, Common::toUtf8(catalogueTexts[Text::kindDamagedExt])});
  }
}

const FoundPartition* certainHostOf(const Surroundings& around, const ForeignVolume& volume) {
  if (volume.tellsLength || isUsualStart(volume.start, around.disk.sectorSize())) return nullptr;
  return around.findAround(volume.start, [](const FoundPartition& host) { return host.isCertain(); });
}

static bool endedBefore(const Surroundings& around, const ForeignVolume& volume, const FoundPartition& find) {
  const FoundPartition* host = certainHostOf(around, volume);
  return host && host->volumeEnd() <= find.start;
}

bool cameAfter(const FoundPartition& find, const ForeignVolume& volume) {
  return volume.tellsLength && find.start > volume.start && holds(volume, find.start) &&
         find.volumeEnd() > volume.start + volume.length && wasMadeAfter(find, volume.lastUse);
}

const ForeignVolume* foreignVolumeOver(const Surroundings& around, const FoundPartition& find) {
  const auto found = std::ranges::find_if(around.foreignVolumes, [&](const ForeignVolume& volume) {
    const bool beginsInFind = volume.start > find.start && volume.start < find.volumeEnd();
    return (holds(volume, find.start) && !endedBefore(around, volume, find) && !cameAfter(find, volume)) ||
           (volume.tellsLength && beginsInFind && holds(volume, find.volumeEnd()) &&
            volume.start + volume.length > find.start + find.length);
  });
  return found == around.foreignVolumes.end() ? nullptr : &*found;
}

const ForeignNote* endlessVolumeBefore(const Surroundings& around, std::uint64_t place, const SearchRegion* region) {
  const auto mayReach = [&](const ForeignNote& note) {
    return note.isEncrypted && note.length == 0 && note.start < place && around.regionAt(note.start) == region &&
           around.oldLengthAt(note.start) == 0;
  };
  const std::vector<ForeignNote>& notes = around.notes.volumes;
  const auto found = region ? std::ranges::find_if(notes, mayReach) : notes.end();
  return found == notes.end() ? nullptr : &*found;
}

const ForeignNote* encryptedVolumeOver(const Surroundings& around, const FoundPartition& find) {
  const auto isOver = [&](const FoundPartition* other) {
    const bool beginsLikePartition = other->oldTable != 0 || isUsualStart(other->start, around.disk.sectorSize());
    return isSound(*other) && beginsLikePartition && other->start > find.start && other->start < find.volumeEnd() &&
           !around.isGuest(*other) && !foreignVolumeOver(around, *other);
  };
  if (!find.isPartlyOverwritten || std::ranges::any_of(around.finds, isOver)) return nullptr;
  return endlessVolumeBefore(around, find.volumeEnd(), around.regionAt(find.start));
}
