#include "app/recovery/doubts/rival_entries.h"

#include <algorithm>
#include <string_view>

#include "app/recovery/doubts/neighbours.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

bool isNamedByLostGpt(const Surroundings& around, const FoundPartition& find) {
  return std::ranges::any_of(around.oldEntries(), [&](const GptSlot& entry) {
    return entry.inUse && entry.first == find.start && entry.last + 1 >= find.start + find.length;
  });
}

bool isInLastTable(const Surroundings& around, const FoundPartition& find) {
  if (!isNamedByLostGpt(around, find)) return false;
  if (!around.layout().state.isStrayGpt) return true;
  // Whoever puts an MBR in the place of a GPT erases at least the first copy.
  const std::optional<Fdisk::Format::Gpt> gpt = Fdisk::Format::Gpt::read(around.disk);
  return gpt && gpt->isPrimaryGood();
}

static bool fills(const Surroundings& around, std::uint64_t length, const GptSlot& entry) {
  // An ext4 leaves out a last group that would hold little but its own tables.
  const std::uint64_t slack = (3 << 20) / around.disk.sectorSize(), room = entry.last + 1 - entry.first;
  return length <= room && room - length <= slack;
}

/// Whether what begins there, damaged or not, is as long as the entry says.
static bool isFilledByFind(const Surroundings& around, const GptSlot& entry) {
  return entry.inUse && std::ranges::any_of(around.finds, [&](const FoundPartition* find) {
           return find->start == entry.first && fills(around, find->volumeLength, entry);
         });
}

bool fillsLostEntry(const Surroundings& around, const FoundPartition& find) {
  return std::ranges::any_of(around.oldEntries(), [&](const GptSlot& entry) {
    return entry.first == find.start && isFilledByFind(around, entry);
  });
}

/// Under any table the first partition begins at the same place, so without a length nothing there proves the entry,
/// unless the find's own table had the first one elsewhere.
static bool holdsForeignVolume(const Surroundings& around, const GptSlot& entry, const FoundPartition& find) {
  const bool isAtUsualFirstPlace = entry.first == around.mebibyte && find.start >= entry.first;
  // A RAID that something newer has replaced isn't among the volumes. Nor is a mirror whose data nothing knows: only a
  // newer find tells that it is gone, too.
  const auto isGone = [&](const ForeignNote& note) {
    const auto isNewer = [&](const FoundPartition* other) {
      const bool isInItsPlace = other->start <= entry.last && other->volumeEnd() > entry.first;
      return (isInItsPlace || other == &find) && note.raid.isOlderThan(std::max(other->birth, other->lastWrite));
    };
    return note.raid.last != 0 && (note.lostData == 0 || std::ranges::any_of(around.finds, isNewer)) &&
           std::ranges::count(around.foreignVolumes, note.start, &ForeignVolume::start) == 0;
  };
  return entry.inUse && std::ranges::any_of(around.notes.volumes, [&](const ForeignNote& note) {
           return note.start == entry.first && !isGone(note) &&
                  (note.length != 0 ? fills(around, note.length, entry) : !isAtUsualFirstPlace);
         });
}

/// Whether something was found that begins where the entry does, and still may be what that names.
static bool isRecognised(const Surroundings& around, const GptSlot& entry) {
  const bool isStray = around.layout().state.isStrayGpt;
  return std::ranges::any_of(
      around.finds, [&](const FoundPartition* f) { return f->start == entry.first && (isStray || isSound(*f)); });
}

const GptSlot* entryUnder(const Surroundings& around, const FoundPartition& find) {
  const bool isStray = around.layout().state.isStrayGpt;
  const auto entries = around.oldEntries();
  const bool isBorneOut =
      std::ranges::any_of(entries, [&](const GptSlot& entry) { return isFilledByFind(around, entry); });
  const auto found = std::ranges::find_if(entries, [&](const GptSlot& entry) {
    return entry.inUse && entry.first < find.volumeEnd() && entry.last >= find.start && !isRecognised(around, entry) &&
           (!isStray || around.holdsOnlyFiles(entry.first, entry.last + 1, isBorneOut));
  });
  return found == entries.end() ? nullptr : &*found;
}

/// Whether a partition was formatted where one of the entries has it when the find had long been there.
static bool isOlderThanVolumeOf(const Surroundings& around, const std::vector<GptSlot>& entries,
                                const FoundPartition& find) {
  return find.birth != 0 && std::ranges::any_of(around.finds, [&](const FoundPartition* other) {
           return other->birth > find.birth + resizer::RaidUse::day &&
                  std::ranges::any_of(entries, [&](const GptSlot& entry) {
                    return entry.inUse && entry.first == other->start && fills(around, other->volumeLength, entry);
                  });
         });
}

static bool contradicts(const SectorRange& entry, std::uint64_t first, std::uint64_t end) {
  return entry.first != first && entry.first < end && entry.second > first;
}

std::vector<SectorRange> lostEntriesUnder(const Surroundings& around, const FoundPartition& find) {
  const DiskLayout& layout = around.layout();
  if (!layout.gpt() || layout.state.origin != TableOrigin::planned) return {};
  const std::vector<GptSlot>& entries = layout.gpt()->table->slots;
  std::vector<SectorRange> extents;
  const auto isStillThere = [&](const GptSlot& entry) {
    return isFilledByFind(around, entry) || holdsForeignVolume(around, entry, find);
  };
  if (std::ranges::none_of(entries, isStillThere)) return extents;
  // Nothing is ever written to a reserved partition. The start of any other would be its own if that were newer,
  // unless nobody has formatted it yet.
  const auto hasItShorter = [&](const GptSlot& entry) {
    return entry.inUse && entry.type != Fdisk::GptType::microsoftReserved && entry.first == find.start &&
           entry.last + 1 < find.volumeEnd();
  };
  const bool isNewer = !isOlderThanVolumeOf(around, entries, find) && std::ranges::any_of(entries, hasItShorter);
  for (const GptSlot& entry : entries) {
    const SectorRange extent(entry.first, entry.last + 1);
    const auto isItsVolume = [&](const FoundPartition* f) { return f->start == entry.first && f->isCertain(); };
    if (entry.inUse && contradicts(extent, find.start, find.volumeEnd()) &&
        std::ranges::none_of(around.finds, isItsVolume) && (!isNewer || holdsForeignVolume(around, entry, find))) {
      extents.push_back(extent);
    }
  }
  return extents;
}

/// Of a living partition that a hybrid MBR has longer. What nothing tells of may reach to the disk's end.
static std::uint64_t lengthOfContents(const Surroundings& around, std::uint64_t start) {
  const auto volume = around.notes.hybridVolumes.find(start);
  if (volume != around.notes.hybridVolumes.end()) return volume->second;
  const std::uint64_t longest = around.disk.lastSector() + 1;
  std::uint64_t length = 0;
  for (const ForeignNote& note : around.notes.volumes) {
    if (note.start == start) length = std::max(length, note.length != 0 ? note.length : longest);
  }
  return length != 0 ? length : longest;
}

/// Whether all that was met at the sector is of kinds that Windows never makes.
static bool isUnknownToWindows(const Surroundings& around, std::uint64_t start) {
  constexpr std::string_view kinds[] = {"LUKS", "ZFS", "bcache", "bcachefs"};  // none notes how long it is
  const auto isKnownNote = [&](const ForeignNote& note) {
    return note.start == start && std::ranges::count(kinds, note.kind) == 0;
  };
  const auto isKnownFind = [&](const FoundPartition* find) {
    return find->start == start && find->details->fileSystem != resizer::FSType::linuxSwap;
  };
  const std::vector<ForeignNote>& notes = around.notes.volumes;
  const bool isMet = std::ranges::count(notes, start, &ForeignNote::start) != 0 ||
                     std::ranges::count(around.finds, start, &FoundPartition::start) != 0;
  return isMet && std::ranges::none_of(notes, isKnownNote) && std::ranges::none_of(around.finds, isKnownFind);
}

/// Whether what begins where an entry of a hybrid MBR does leaves the find its place, though the entry doesn't.
static bool isOutdated(const Surroundings& around, const SectorRange& entry, const FoundPartition& find) {
  const std::uint64_t start = entry.first;
  const std::vector<ForeignNote>& notes = around.notes.volumes;
  const auto endsInFront = [&](std::uint64_t volume, std::uint64_t length) {
    return volume == start && volume + length <= find.start;
  };
  const holder* partition = around.partitionAt(start);
  if (partition && endsInFront(start, lengthOfContents(around, start))) return true;
  // Beside one that tells no length, remains and an old table only tell of what was there before.
  const auto tellsNoLength = [&](const ForeignNote& note) { return note.start == start && note.length == 0; };
  const auto findEnds = [&](const FoundPartition* f) { return endsInFront(f->start, f->volumeLength); };
  const auto volumeEnds = [&](const ForeignVolume& v) { return v.tellsLength && endsInFront(v.start, v.length); };
  if (std::ranges::none_of(notes, tellsNoLength) &&
      (std::ranges::any_of(around.finds, findEnds) || std::ranges::any_of(around.foreignVolumes, volumeEnds))) {
    return true;
  }
  // Only Windows goes by the hybrid MBR. What it can't have made ends where the GPT says.
  if (start < find.start && partition && !around.mayBeTooShort(*partition) && isUnknownToWindows(around, start))
    return true;
  // Damage takes folders, too. Only what is younger and no file in the entry was surely written over them.
  return std::ranges::any_of(around.finds, [&](const FoundPartition* other) {
    const auto hasReplacedIt = [&](const FoundPartition* f) {
      const bool mayBeFile = f->start >= start && f->volumeEnd() <= entry.second;
      return f->isCertain() && !mayBeFile && contradicts(entry, f->start, f->volumeEnd()) && other->birth < f->birth;
    };
    return other->start == start && other->hasLostFolders && other->birth != 0 &&
           std::ranges::any_of(around.finds, hasReplacedIt) &&
           std::ranges::count(notes, start, &ForeignNote::start) == 0;
  });
}

std::vector<SectorRange> hybridEntriesUnder(const Surroundings& around, const FoundPartition& find) {
  const std::uint64_t end = find.start + find.length;
  std::vector<SectorRange> extents;
  if (isNamedByLostGpt(around, find)) return extents;
  for (const auto& [start, length] : around.notes.hybridPartitions) {
    const SectorRange entry(start, start + length);
    if (contradicts(entry, find.start, end) && !isOutdated(around, entry, find)) extents.push_back(entry);
  }
  return extents;
}

std::vector<SectorRange> foreignWithoutType(const Surroundings& around) {
  std::vector<SectorRange> extents;
  for (const auto& [start, length] : around.notes.typelessPartitions) {
    if (std::ranges::count(around.finds, start, &FoundPartition::start) == 0)
      extents.emplace_back(start, start + length);
  }
  return extents;
}

std::vector<SectorRange> typelessEntriesUnder(const Surroundings& around, const FoundPartition& find) {
  std::vector<SectorRange> extents = foreignWithoutType(around);
  // A file of the find may be there, or have been there.
  std::erase_if(
      extents, [&](const SectorRange& entry) { return entry.second <= find.start || entry.first >= find.volumeEnd(); });
  return extents;
}

std::vector<SectorRange> contestedEntriesUnder(const Surroundings& around, const FoundPartition& find) {
  if (!around.layout().state.isAssumedGpt || !liesLikePartition(around, find)) return {};
  const auto isContradicted = [&](std::uint64_t first, std::uint64_t end) {
    return std::ranges::any_of(around.besideGpt,
                               [&](const SectorRange& entry) { return contradicts(entry, first, end); });
  };
  const auto isCopyContradicted = [&](const GptSlot& entry) {
    return entry.inUse && isContradicted(entry.first, entry.last + 1);
  };
  std::vector<SectorRange> extents;
  if (isContradicted(find.start, find.volumeEnd()) || std::ranges::none_of(around.oldEntries(), isCopyContradicted))
    return extents;
  for (const GptSlot& entry : around.oldEntries()) {
    const bool isUnder = entry.inUse && entry.first < find.volumeEnd() && entry.last >= find.start;
    if (isUnder && !isRecognised(around, entry)) extents.emplace_back(entry.first, entry.last + 1);
  }
  return extents;
}
