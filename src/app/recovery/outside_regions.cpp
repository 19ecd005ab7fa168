#include "app/recovery/outside_regions.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <utility>

#include "app/recovery/doubts/overwritten_volumes.h"
#include "app/recovery/doubts/surroundings.h"
#include "app/recovery/probe.h"
#include "engine/model/layout.h"
#include "engine/model/table_io.h"
#include "resizer/fs_type.h"
#include "resizer/recognition.h"

/// How far from the start or the end of a volume its signature may lie.
static std::uint64_t reachOfSignatures(const stddisk& disk) { return (192 << 10) / disk.sectorSize(); }

static void lookBefore(stddisk& disk, std::uint64_t end, const resizer::SearchState& search) {
  const std::uint64_t first = end - std::min(end, reachOfSignatures(disk));
  resizer::noteForeignVolumes(disk, first, end, *search.notes, search.cancelFlag);
}

/// Answers the volumes that are longer than their partition.
static std::vector<FoundPartition> lookIntoPartitions(stddisk& disk, const std::vector<FoundPartition>& finds,
                                                      const resizer::SearchState& search) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize();
  const auto isKnown = [&](std::uint64_t start) {
    return std::ranges::any_of(
        finds, [&](const FoundPartition& find) { return find.disk == disk.getNumber() && find.start == start; });
  };
  std::vector<FoundPartition> covered = findUnderReserved(disk);
  for (const FoundPartition& hidden : covered) {
    if (hidden.details->fileSystem == resizer::FSType::lvm)
      search.notes->lvmVolumes.emplace(hidden.start, hidden.volumeLength);
  }
  std::erase_if(covered, [&](const FoundPartition& hidden) { return isKnown(hidden.start); });
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (!item->isPartition() || isKnown(item->first)) continue;
    const std::optional<PartitionParameters> volume = readVolumeOf(disk, *item);
    // Beside one that fits, any other signature is what formatting has left of a longer one.
    if (volume && volume->fileSystemSize <= item->count + mebibyte) continue;
    // A reserved partition of Windows begins in front of the first MiB, where a volume may begin that it covers.
    const std::uint64_t last = std::max(item->first, std::min(mebibyte, item->first + item->count - 1));
    resizer::noteForeignVolumes(disk, item->first, last + reachOfSignatures(disk), *search.notes, search.cancelFlag);
    if (!volume) continue;
    covered.push_back(makeOverlongFind(disk, *item, *volume));
    lookAround(disk, covered.back(), *search.notes);
  }
  return covered;
}

// Old partitions began in the first track, which a GPT leaves out. The logical volumes of an LVM there would pass for
// partitions.
static void lookInFrontOfPartitions(stddisk& disk, const std::vector<SearchRegion>& regions,
                                    const resizer::SearchState& search) {
  const std::uint64_t firstFree = std::ranges::find(regions, disk.getNumber(), &SearchRegion::disk)->first;
  const std::uint64_t end = std::min<std::uint64_t>(firstFree, (1 << 20) / disk.sectorSize());
  const auto noteLvmAt = [&](std::uint64_t place) {
    PartitionParameters volume;
    initDiskExtent(volume, &disk, place, disk.lastSector() + 1 - place);
    volume.candidates = 1u << resizer::FSType::lvm;
    if (resizer::ProbePartition(volume).ok() && volume.type == resizer::FSType::lvm)
      search.notes->lvmVolumes.emplace(place, volume.fileSystemSize);
  };
  resizer::SearchState state;
  state.cancelFlag = search.cancelFlag;
  std::optional<std::uint64_t> place = 0;
  while (*place + 1 < end && (place = resizer::nextCandidate(disk, *place + 1, end - 1, state))) noteLvmAt(*place);
  // An extended partition's table may stand where one began, too.
  for (const SearchRegion& region : regions) {
    if (region.disk == disk.getNumber() && region.first > end) noteLvmAt(region.first - 1);
  }
}

static void lookIntoHybridPartitions(stddisk& disk, resizer::ForeignNotes& notes) {
  notes.hybridPartitions.clear();  // a look that was stopped takes all for used
  notes.hybridVolumes.clear();
  for (const auto& [first, end] : partitionsBesideGpt(disk)) {
    if (!isBlank(disk, first)) notes.hybridPartitions.emplace(first, end - first);
  }
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (!item->isPartition() || !notes.hybridPartitions.contains(item->first)) continue;
    if (const std::optional<PartitionParameters> volume = readVolumeOf(disk, *item))
      notes.hybridVolumes.emplace(item->first, volume->fileSystemSize);
  }
}

static void lookIntoTypelessPartitions(stddisk& disk, resizer::ForeignNotes& notes) {
  notes.typelessPartitions.clear();
  // Beside a GPT, no system shows them: what is empty there is nobody's.
  const bool mayBeEmpty = disk.getLayoutStyle(layoutAsRead) == layoutMbr;
  const MbrTableHolder* table = disk.getMbrTableHolder(layoutAsRead);
  while (table) {
    for (const MbrTableHolder::Entry& entry : table->getEntries()) {
      const std::uint64_t first = table->first + entry.raw.start.value();
      if (entry.lostItsType() && mayBeInUse(*table, entry.raw) && (mayBeEmpty || !isBlank(disk, first)))
        notes.typelessPartitions.emplace(first, entry.raw.count.value());
    }
    const MbrTableHolder::Entry* link = table->extendedEntry();
    table = link ? link->table.get() : nullptr;
  }
}

std::vector<FoundPartition> lookOutsideRegions(stddisk& disk, const std::vector<SearchRegion>& regions,
                                               const std::vector<FoundPartition>& finds,
                                               const resizer::SearchState& search) {
  lookBefore(disk, reachOfSignatures(disk), search);
  lookBefore(disk, disk.lastSector() + 1, search);
  const bool hasPartitions = disk.getLayout(layoutAsRead).state.origin != TableOrigin::planned;
  search.notes->examineWholeDisk(disk, hasPartitions);
  std::vector<FoundPartition> covered = lookIntoPartitions(disk, finds, search);
  lookInFrontOfPartitions(disk, regions, search);
  lookIntoHybridPartitions(disk, *search.notes);
  lookIntoTypelessPartitions(disk, *search.notes);
  return covered;
}

void lookAtEnds(stddisk& disk, const SearchRegion& region, const resizer::SearchState& search) {
  lookBefore(disk, region.first + reachOfSignatures(disk), search);
  search.notes->examineNextBoundary(disk, region.first);
  lookBefore(disk, region.first + region.count, search);
}

/// Where the finds end that lie one behind the other from the start of the first partition on. In front of the remains
/// in a RAID are its own data.
static std::uint64_t endOfFirstRow(const stddisk& disk, const std::vector<GptSlot>& entries,
                                   const std::vector<FoundPartition>& finds) {
  const std::uint64_t mostLeftFree = (16 << 20) / disk.sectorSize();  // to align partitions, or for a system's own use
  std::uint64_t rowStart = disk.lastSector();
  for (const GptSlot& entry : entries) {
    const bool holdsData = entry.inUse && entry.last >= entry.first + mostLeftFree;
    if (holdsData) rowStart = std::min(rowStart, entry.first);
  }
  std::vector<SectorRange> places;
  for (const FoundPartition& find : finds) {
    if (find.disk == disk.getNumber() && find.isCertain() && find.start >= rowStart)
      places.emplace_back(find.start, find.volumeEnd());
  }
  std::ranges::sort(places);
  std::uint64_t rowEnd = rowStart;
  for (const auto& [first, end] : places) {
    if (first <= rowEnd + mostLeftFree) rowEnd = std::max(rowEnd, end);
  }
  return rowEnd;
}

/// Whether it was in use after a find in its place, and no newer one lies over its mark.
static bool isInUseSinceFinds(const stddisk& disk, const ForeignNote& raid, const std::vector<FoundPartition>& finds) {
  const auto isNewerOverMark = [&](const FoundPartition& find) {
    return find.disk == disk.getNumber() && find.isCertain() && find.start <= raid.signature &&
           raid.signature < find.volumeEnd() && !isOlderThan(find, raid.raid);
  };
  const auto isOlderInIt = [&](const FoundPartition& find) {
    return find.disk == disk.getNumber() && find.start < raid.start + raid.length && raid.start < find.volumeEnd() &&
           isOlderThan(find, raid.raid);
  };
  return std::ranges::any_of(finds, isOlderInIt) && std::ranges::none_of(finds, isNewerOverMark);
}

/// Notes what has its mark in front of one of the ends, or of the next one there, if it is newer than what was found.
static void lookForNewerRaids(stddisk& disk, std::set<std::uint64_t> ends, const std::vector<FoundPartition>& finds,
                              const resizer::SearchState& search) {
  while (!ends.empty() && !search.isCanceled()) {
    const std::uint64_t end = ends.extract(std::prev(ends.end())).value();
    resizer::ForeignNotes met;
    resizer::noteForeignVolumes(disk, end - std::min(end, reachOfSignatures(disk)), end, met, search.cancelFlag);
    for (const ForeignNote& raid : met.volumes) {
      if (raid.start < end) ends.insert(raid.start);
      const bool isKnown = std::ranges::count(search.notes->volumes, raid.signature, &ForeignNote::signature) != 0;
      if (!isKnown && isInUseSinceFinds(disk, raid, finds)) search.notes->volumes.push_back(raid);
    }
  }
}

void lookForRaidsAtEnds(stddisk& disk, const std::vector<FoundPartition>& finds, const resizer::SearchState& search) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize();
  std::set<std::uint64_t> ends = {disk.lastSector() / mebibyte * mebibyte};  // the last partition mostly ends there
  const DiskLayout& asRead = disk.getLayout(layoutAsRead);
  if (asRead.gpt() && asRead.state.origin == TableOrigin::planned) {
    const std::vector<GptSlot>& entries = asRead.gpt()->table->slots;
    const std::uint64_t rowEnd = endOfFirstRow(disk, entries, finds);
    for (const GptSlot& entry : entries) {
      const std::uint64_t last = std::min(entry.last, disk.lastSector());
      const auto liesOverEnd = [&](const FoundPartition& find) {
        return find.disk == disk.getNumber() && find.isCertain() && find.start <= last && last < find.volumeEnd();
      };
      if (!entry.inUse) continue;
      if (last < rowEnd && std::ranges::any_of(finds, liesOverEnd)) {
        ends.insert(last + 1);
      } else {
        lookBefore(disk, last + 1, search);
      }
    }
  }
  for (const ForeignNote& note : search.notes->volumes) ends.insert(note.start);
  lookForNewerRaids(disk, std::move(ends), finds, search);
}

void lookAround(stddisk& disk, const FoundPartition& found, resizer::ForeignNotes& notes) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize(), end = found.volumeEnd();
  resizer::noteForeignVolumes(disk, found.start - std::min(found.start, mebibyte), found.start + mebibyte / 8, notes);
  resizer::noteForeignVolumes(disk, end, end + mebibyte, notes);
  notes.examineNextBoundary(disk, end);
}
