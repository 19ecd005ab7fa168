#include "app/recovery/doubts.h"

#include <algorithm>
#include <span>
#include <utility>

#include "app/recovery/probe.h"
#include "common/escape_markup.h"
#include "engine/model/layout.h"
#include "engine/model/lost_volumes.h"
#include "engine/model/stddisk.h"
#include "engine/planning/old_table.h"
#include "engine/planning/placement.h"
#include "engine/state/engine_state.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "resizer/recognition.h"
#include "texts/left_out.h"

namespace {

constexpr unsigned layoutAsRead = 2;

using Doubt = FoundPartition::Doubt;
using Note = resizer::ForeignNotes::Volume;

bool holds(const ForeignVolume& volume, std::uint64_t sector) { return sector - volume.start < volume.length; }

/// One whose place has been taken.
struct GoneRaid {
  Note note;
  std::uint64_t end;
  std::vector<SectorRange> successors;
};

class Weighing {
 public:
  Weighing(stddisk& disk, const std::vector<SearchRegion>& regions, const resizer::ForeignNotes& notes,
           std::vector<FoundPartition>& finds, bool trustsLostGpt)
      : disk_(disk), notes_(notes), trustsLostGpt_(trustsLostGpt) {
    // Beside a living GPT, each look would try its damaged places again.
    if (disk.getLayout(layoutAsRead).state.isAssumedGpt) besideGpt_ = partitionsBesideGpt(disk);
    std::ranges::copy_if(regions, std::back_inserter(regions_),
                         [&](const auto& r) { return r.disk == disk.getNumber(); });
    for (FoundPartition& find : finds) {
      if (find.disk == disk.getNumber() && !find.isHidden) finds_.push_back(&find);
    }
    std::ranges::sort(finds_, {}, &FoundPartition::start);
    for (const holder* item = disk.holders.head; item; item = item->link.next) {
      const auto isQueued = [&](const FoundPartition* find) {
        return find->start == item->first && find->state == FoundPartition::queued;
      };
      if (item->isPartition() && std::ranges::none_of(finds_, isQueued)) partitions_.push_back(item);
    }
  }

  std::vector<ForeignVolume> run() {
    std::vector<Note> notes = notes_.volumes;
    std::ranges::sort(notes, {}, &Note::start);
    // Those without a length end at a find that the others cast no doubt on.
    for (const bool tellsLength : {true, false}) {
      for (const Note& note : notes) {
        if ((note.length != 0) == tellsLength) add(note);
      }
      for (const auto& [start, length] : notes_.extVolumes) {
        if (tellsLength) addIfHeadless(start, length);
      }
      for (FoundPartition* find : finds_) judge(*find);
    }
    std::ranges::stable_sort(volumes_, {}, &ForeignVolume::start);
    for (FoundPartition* find : finds_) {
      if (find->isCertain()) find->rivals = lostEntriesUnder(*find);
      if (find->isCertain() && find->rivals.empty()) addForeignRivals(*find);
    }
    tellEngine();
    // An old table may give it room that the next one turns out to need, or that nothing turns out to need.
    for (FoundPartition* find : finds_) {
      const SearchRegion* region = regionAt(find->start);
      const std::uint64_t next = nextLostVolume(disk_, find->volumeEnd());
      if (region && find->start + find->oldLength <= std::min(next, region->first + region->count))
        find->length = std::max(find->length, find->oldLength);
      find->length = std::min(find->length, next - find->start);
      if (find->isCertain() && find->rivals.empty()) find->rivals = hybridEntriesUnder(*find);
    }
    return volumes_;
  }

 private:
  const SearchRegion* regionAt(std::uint64_t sector) const {
    const auto found =
        std::ranges::find_if(regions_, [&](const SearchRegion& r) { return sector - r.first < r.count; });
    return found == regions_.end() ? nullptr : &*found;
  }

  /// The first find that holds the sector behind its own start and is as wanted.
  template <class Test>
  const FoundPartition* findAround(std::uint64_t sector, Test isWanted) const {
    for (const FoundPartition* find : finds_) {
      if (find->start >= sector) break;
      if (sector < find->volumeEnd() && isWanted(*find)) return find;
    }
    return nullptr;
  }
  static bool isSound(const FoundPartition& find) { return !find.hasLostFolders; }

  /// Of the room for a volume that begins there. The table in front of the next partition isn't part of it.
  std::uint64_t endOfRoom(std::uint64_t start, const SearchRegion& region) const {
    const std::uint64_t end = region.first + region.count;
    const std::optional<OldTable> table = end <= disk_.lastSector() ? findOldTable(disk_, end) : std::nullopt;
    return table && table->sector > start ? table->sector : end;
  }

  /// Where what lies behind such a volume begins, with its table.
  std::uint64_t nextSoundFind(std::uint64_t start, const SearchRegion& region) const {
    for (const FoundPartition* find : finds_) {
      if (find->start <= start || find->start >= region.first + region.count || !find->isCertain()) continue;
      if (isUsualStart(find->start, disk_.sectorSize()) || notes_.hybridPartitions.contains(find->start))
        return find->oldTable > start ? find->oldTable : find->start;
    }
    return endOfRoom(start, region);
  }

  /// The entries of a GPT that is lost.
  std::span<const GptSlot> oldEntries() const {
    const DiskLayout& layout = disk_.getLayout(layoutAsRead);
    if (!trustsLostGpt_ || !layout.gpt() || layout.state.origin != TableOrigin::planned) return {};
    return layout.gpt()->table->slots;
  }

  /// By the old table in front of it; 0 without one.
  std::uint64_t lengthOfLogicalAt(std::uint64_t start) const {
    const std::optional<OldTable> table = start ? findOldTable(disk_, start) : std::nullopt;
    return table ? table->length : 0;
  }

  /// What any old table says of a partition that begins there; 0 without one.
  std::uint64_t oldLengthAt(std::uint64_t start) const {
    std::uint64_t length = lengthOfLogicalAt(start);
    for (const GptSlot& entry : oldEntries()) {
      if (entry.inUse && entry.first == start && entry.last >= start) length = std::max(length, entry.last + 1 - start);
    }
    return length;
  }

  const holder* partitionAt(std::uint64_t start) const {
    const auto found = std::ranges::find(partitions_, start, &holder::first);
    return found == partitions_.end() ? nullptr : *found;
  }

  const holder* partitionOver(std::uint64_t sector) const {
    const auto found =
        std::ranges::find_if(partitions_, [&](const holder* item) { return sector - item->first < item->count; });
    return found == partitions_.end() ? nullptr : *found;
  }

  /// Whether the next partition begins there, give or take what aligning takes. A volume that reaches over that place
  /// is older than both, or newer than both.
  bool hasNextAt(std::uint64_t end) const {
    const std::uint64_t mebibyte = (1 << 20) / disk_.sectorSize();
    const auto isNext = [&](std::uint64_t first) { return first >= end && first - end <= mebibyte; };
    return std::ranges::any_of(partitions_, isNext, &holder::first) ||
           std::ranges::any_of(finds_, [&](const FoundPartition* f) { return isSound(*f) && isNext(f->start); });
  }

  /// Whether somebody made it anew, and shorter than its volume.
  bool mayBeTooShort(const holder& partition) const { return !hasNextAt(partition.first + partition.count); }

  /// Whether the find can't be part of the volume, nor have been there when that was made.
  static bool isNewer(const FoundPartition& find, const Note& note) {
    if (!isSound(find)) return false;
    // Whatever a mirror holds was written over the find's first sectors, unless its superblock lies among them.
    constexpr std::uint64_t sectorsInFront = 8;
    const bool isSignedBehind = note.signature - note.start > sectorsInFront;
    const std::uint64_t farthestEnd = isSignedBehind ? note.signature : note.start + note.length;
    const bool reachesOut = note.raid.isMirror && find.volumeEnd() > farthestEnd;
    const bool erasesStart = note.erasesStart || (reachesOut && isSignedBehind);
    if (find.start == note.start && erasesStart) return true;
    const bool mayBePart = find.start >= note.start && !reachesOut;
    return !mayBePart && note.raid.isOlderThan(find.birth);
  }

  /// The first sector that newer finds leave of a volume, and the one behind its last.
  std::pair<std::uint64_t, std::uint64_t> restOf(const Note& note, std::uint64_t length) {
    std::uint64_t first = note.start, end = note.start + length;
    for (const FoundPartition* find : finds_) {
      if (find->start >= end || find->volumeEnd() <= first || !isNewer(*find, note)) continue;
      overwritten_.push_back({note, find});
      if (find->start > first) {
        end = find->start;
      } else {
        first = hasNextAt(find->volumeEnd()) ? end : std::min(find->volumeEnd(), end);
      }
    }
    return {first, end};
  }

  /// The search takes what can't be read for zeros.
  bool isDamaged(std::uint64_t sector) const {
    const std::uint64_t mebibyte = (1 << 20) / disk_.sectorSize();
    return std::ranges::any_of(disk_.unreadablePlaces(), [&](const auto& place) {
      return place.first < sector + mebibyte && place.first + place.second > sector;
    });
  }

  /// Whether something has taken the place of a RAID since it was last used. Then only what is as old as that is in
  /// doubt.
  bool isGone(const Note& note, std::uint64_t length) {
    if (!note.raid.notesWrites && !note.raid.isMirror) return false;
    GoneRaid raid{note, note.start + length, {}};
    bool isProved = false;
    const auto proves = [&](std::uint64_t first, std::uint64_t end, std::uint64_t birth) {
      const bool isOverData = note.lostData > first && note.lostData < end && !isDamaged(note.lostData);
      const bool isYounger = first < raid.end && end > note.start && note.raid.hadEndedBy(birth);
      return isOverData || isYounger;
    };
    for (const holder* item : partitions_) {
      if (std::ranges::count(finds_, item->first, &FoundPartition::start) != 0) continue;
      raid.successors.emplace_back(item->first, item->first + item->count);
      const std::optional<PartitionParameters> volume = isProved ? std::nullopt : readVolumeOf(disk_, *item);
      if (!volume) continue;
      // The table of a mirror that has the whole disk is its own, with nothing over the superblock.
      const std::uint64_t end = item->first + volume->fileSystemSize;
      const bool isOverSuperblock =
          note.start == 0 && note.raid.isMirror && note.signature > item->first && note.signature < end;
      isProved |= isOverSuperblock || proves(item->first, end, resizer::FindBirth(*volume).value_or(0));
    }
    for (const FoundPartition* find : finds_) {
      if (!isSound(*find) || isGuest(*find) || looksLikeFile(*find) ||
          !proves(find->start, find->volumeEnd(), find->birth)) {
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
  void addNeighbours(GoneRaid& raid) const {
    const auto isAsYoung = [&](const FoundPartition& find) {
      return std::ranges::any_of(raid.successors, [&](const SectorRange& other) {
        const std::uint64_t gap = other.first - find.volumeEnd(), mebibyte = (1 << 20) / disk_.sectorSize();
        return find.follows(other.second) || (other.first >= find.volumeEnd() && gap <= mebibyte) ||
               (other.first > find.start && other.second <= find.volumeEnd());
      });
    };
    bool grows = true;
    while (std::exchange(grows, false)) {
      for (const FoundPartition* find : finds_) {
        if (!isSound(*find) || isSuccessor(*find, raid)) continue;
        const std::uint64_t lastUse = raid.note.raid.last;
        const bool isOlder = find->birth != 0 && find->birth + resizer::RaidUse::day < lastUse;
        if (isOlder || (find->birth <= lastUse && !isAsYoung(*find))) continue;
        raid.successors.emplace_back(find->start, find->volumeEnd());
        grows = true;
      }
    }
  }

  static bool isSuccessor(const FoundPartition& find, const GoneRaid& raid) {
    return std::ranges::count(raid.successors, find.start, &SectorRange::first) != 0;
  }

  const Note* goneRaidUnder(const FoundPartition& find) const {
    const auto found = std::ranges::find_if(goneRaids_, [&](const GoneRaid& raid) {
      return find.start >= raid.note.start && find.start < raid.end && !isSuccessor(find, raid);
    });
    return found == goneRaids_.end() ? nullptr : &found->note;
  }

  std::uint64_t lengthOf(const Note& note) const {
    if (note.length != 0) {
      const holder* over = partitionOver(note.start);
      if (over && !mayBeTooShort(*over)) return 0;
      // A file may be in pieces, or have holes: what the disk has no room for is one unless its host denies it.
      const FoundPartition* host = findAround(note.start, [&](const FoundPartition& find) {
        return isSound(find) && isFileIn(find, note).value_or(note.isCutOff);
      });
      const holder* partition = partitionAt(note.start);
      const bool isInRegion = note.start == 0 || regionAt(note.start) || regionAt(note.signature) ||
                              (partition && mayBeTooShort(*partition));
      return !isInRegion ? 0 : host ? std::min(note.length, host->volumeEnd() - note.start) : note.length;
    }
    // Partitioning leaves the first MiB as it is, with the signature of what the disk held before.
    const std::uint64_t firstMiB = (1 << 20) / disk_.sectorSize();
    const SearchRegion* region = regionAt(note.start == 0 ? firstMiB : note.start);
    if (!region) return 0;
    // A GPT that is only planned takes no room from it.
    const bool hasTable = disk_.getLayout(layoutAsRead).state.origin != TableOrigin::planned;
    const std::uint64_t end = hasTable ? region->first + region->count : disk_.lastSector() + 1;
    const std::uint64_t oldLength = std::min(oldLengthAt(note.start), end - note.start);
    // What was found behind it may be a file in it, unless its files are encrypted, or the disk was partitioned since.
    if (!note.isEncrypted && note.start != 0)
      return oldLength ? oldLength : endOfRoom(note.start, *region) - note.start;
    // Remains that it hasn't written over yet don't end it.
    const std::uint64_t reach = std::max(nextSoundFind(note.start, *region), note.start + oldLength);
    return reach > std::max(note.start, firstMiB) ? reach - note.start : 0;
  }

  void add(const Note& note) {
    const Common::WString kind = Common::fromUtf8(note.kind);
    const auto hasItAsSpare = [&](const ForeignVolume& first) {
      return first.kind == kind && holds(first, note.start) && (!first.tellsLength || first.length >= note.length);
    };
    if (note.mayBeSpare && std::ranges::any_of(volumes_, hasItAsSpare)) return;
    const std::uint64_t length = lengthOf(note);
    if (length != 0 && isGone(note, length)) return;
    const auto rest = restOf(note, length);
    const std::uint64_t first = rest.first, end = rest.second;
    const auto isReached = [&](const SearchRegion& r) { return r.first < end && first < r.first + r.count; };
    if (first == end || std::ranges::none_of(regions_, isReached)) return;
    const bool tellsLength = note.length != 0 || lengthOfLogicalAt(note.start) >= length;
    volumes_.push_back(
        {disk_.getNumber(), first, end - first, tellsLength, disk_.sectorSize(), kind, {}, note.obstacle});
    disk_.getDeviceName(volumes_.back().diskName);
  }

  /// An ext volume that has lost its first superblock still holds its files. Anything else in its place is newer. In a
  /// foreign volume it is a file, mostly in pieces.
  void addIfHeadless(std::uint64_t start, std::uint64_t length) {
    const SearchRegion* region = regionAt(start);
    if (!region || length > region->first + region->count - start) return;
    const auto isHost = [&](const ForeignVolume& v) { return holds(v, start) && holds(v, start + length - 1); };
    if (std::ranges::any_of(volumes_, isHost)) return;
    const auto isFile = [&](const FoundPartition* find) {
      return find->start > start && find->start - start < length && looksLikeFile(*find) && find->oldTable == 0;
    };
    if (std::ranges::none_of(finds_, isFile) || !holdsOnlyFiles(start, start + length, false)) return;
    add({start, length, start, Common::toUtf8(catalogueTexts[Text::kindDamagedExt])});
  }

  /// A signature in a certain find, where partitions hardly begin, is a file's, or was moved along with the find. What
  /// it stands for ends there, too.
  const FoundPartition* certainHostOf(const ForeignVolume& volume) const {
    if (volume.tellsLength || isUsualStart(volume.start, disk_.sectorSize())) return nullptr;
    return findAround(volume.start, [](const FoundPartition& host) { return host.isCertain(); });
  }
  bool endedBefore(const ForeignVolume& volume, const FoundPartition& find) const {
    const FoundPartition* host = certainHostOf(volume);
    return host && host->volumeEnd() <= find.start;
  }

  /// One that lies wholly in the find may be a file there. One that reaches out of it is older or newer.
  const ForeignVolume* foreignVolumeOver(const FoundPartition& find) const {
    const auto found = std::ranges::find_if(volumes_, [&](const ForeignVolume& volume) {
      const bool beginsInFind = volume.start > find.start && volume.start < find.volumeEnd();
      return (holds(volume, find.start) && !endedBefore(volume, find)) ||
             (volume.tellsLength && beginsInFind && holds(volume, find.volumeEnd()) &&
              volume.start + volume.length > find.start + find.length);
    });
    return found == volumes_.end() ? nullptr : &*found;
  }

  static bool wasPartOf(const FoundPartition& find, const Note& volume) {
    return find.start >= volume.start && find.start - volume.start < volume.length && !isNewer(find, volume);
  }

  /// What lies where a newer find has taken the place of a foreign volume is as old as that, or was a file in it.
  const Note* overwrittenVolumeOver(const FoundPartition& find) const {
    const auto found = std::ranges::find_if(overwritten_, [&](const Overwritten& one) {
      return find.start > one.by->start && find.start < one.by->volumeEnd() && wasPartOf(find, one.volume);
    });
    return found == overwritten_.end() ? nullptr : &found->volume;
  }

  /// Then whatever is in doubt neither for that volume nor for the newer find has come after it.
  bool wasOverwrittenWithItsHost(const FoundPartition& find) const {
    return goneRaidUnder(find) || std::ranges::any_of(overwritten_, [&](const Overwritten& one) {
             return wasPartOf(find, one.volume) && !find.follows(one.by->volumeEnd());
           });
  }

  bool isGuest(const FoundPartition& find) const {
    const auto entry = notes_.guestPartitions.find(find.start);
    return entry != notes_.guestPartitions.end() && entry->second >= find.volumeLength;
  }

  bool looksLikeFile(const FoundPartition& find) const {
    return !isUsualStart(find.start, disk_.sectorSize()) || find.details->fileSystem == resizer::FSType::linuxSwap;
  }

  /// LVM divides what lies behind its first MiB into pieces of 4 MiB, unless told otherwise.
  bool isLogicalVolume(const FoundPartition& find, std::uint64_t lvmStart, std::uint64_t lvmLength) const {
    const std::uint64_t mebibyte = (1 << 20) / disk_.sectorSize();
    return find.start > lvmStart && find.volumeEnd() <= lvmStart + lvmLength &&
           (find.start - lvmStart) % (4 * mebibyte) == mebibyte;
  }
  bool isLogicalVolume(const FoundPartition& find, const FoundPartition& host) const {
    return host.details->fileSystem == resizer::FSType::lvm && isLogicalVolume(find, host.start, host.volumeLength);
  }

  /// Start and length of an LVM in front of all that the table has room for, or whose first sector has become an
  /// extended partition's table. Then the first logical partition begins where the first logical volume did.
  bool isInHeadlessLvm(const FoundPartition& find, const std::pair<const std::uint64_t, std::uint64_t>& lvm) const {
    const bool isUnderTable = lvm.first * disk_.sectorSize() >= 1 << 20;
    const bool mayBeLogicalPartition = isUnderTable && (find.oldTable != 0 || find.follows(lvm.first));
    return isLogicalVolume(find, lvm.first, lvm.second) && !mayBeLogicalPartition;
  }

  /// Where a volume was before it was moved, its old files say nothing of its new place.
  bool liesInOldPlaceOf(const FoundPartition& find, const FoundPartition& host) const {
    return findAround(host.start, [&](const FoundPartition& other) {
      const bool wasPartition = other.isCertain() || other.doubt == Doubt::copyOfPartition;
      return &other != &find && wasPartition && other.isSameVolume(find);
    });
  }

  /// By the host's own records: whether the foreign volume that begins in it is a file there, or in the image of a
  /// disk. Nothing when they don't tell.
  std::optional<bool> isFileIn(const FoundPartition& host, const Note& note) const {
    const std::optional<resizer::FilePlace> file = findFileAt(disk_, host, note.start);
    if (!file) return std::nullopt;
    return file->isInDiskImage || (file->offset == 0 && file->fileSize / disk_.sectorSize() >= note.length);
  }

  bool isNamedByLostGpt(const FoundPartition& find) const {
    return std::ranges::any_of(oldEntries(), [&](const GptSlot& entry) {
      return entry.inUse && entry.first == find.start && entry.last + 1 >= find.start + find.length;
    });
  }

  /// Whoever puts an MBR in the place of a GPT erases at least the first copy.
  bool isInLastTable(const FoundPartition& find) const {
    if (!isNamedByLostGpt(find)) return false;
    if (!disk_.getLayout(layoutAsRead).state.isStrayGpt) return true;
    const std::optional<Fdisk::Format::Gpt> gpt = Fdisk::Format::Gpt::read(disk_);
    return gpt && gpt->isPrimaryGood();
  }

  /// Foreign volumes that lie in it where partitions do, and are no files there: either they or the find are older, and
  /// nothing tells which. What the table of a disk image names was a file, though that may be deleted.
  void addForeignRivals(FoundPartition& find) const {
    if (isInLastTable(find)) return;
    for (const Note& note : notes_.volumes) {
      const std::uint64_t end = note.start + note.length;
      const auto isIt = [&](const ForeignVolume& v) { return v.start == note.start && v.length == note.length; };
      if (note.length == 0 || note.start <= find.start || end > find.volumeEnd() ||
          (note.lastUse != 0 && note.lastUse + resizer::RaidUse::day < find.birth) ||
          !isUsualStart(note.start, disk_.sectorSize()) || notes_.guestPartitions.contains(note.start) ||
          std::ranges::none_of(volumes_, isIt) || isFileIn(find, note).value_or(true)) {
        continue;
      }
      find.rivals.emplace_back(note.start, end);
      find.liesIn = Common::fromUtf8(note.kind);
    }
  }

  /// Many systems keep one in their root volume, where it is a file of that length. As a partition it would have
  /// another beside it, or be in an old table, or an encrypted volume would have taken a part of the root volume's
  /// place, too.
  bool isSwapFileIn(const FoundPartition& host, const FoundPartition& find) const {
    return find.details->fileSystem == resizer::FSType::linuxSwap && host.isCertain() && oldLengthAt(find.start) == 0 &&
           !hasNeighbourInFront(find) && !hasNeighbourBehind(find) &&
           !endlessVolumeBefore(host.volumeEnd(), regionAt(host.start)) && hasFileAt(disk_, host, find);
  }

  /// Any other find in one that is certain conflicts with it instead, and one in an overwritten one is mostly what
  /// overwrote it, if it begins where partitions do.
  const FoundPartition* doubtfulHostOf(const FoundPartition& find) const {
    return findAround(find.start, [&](const FoundPartition& host) {
      const bool holdsFiles = host.details->fileSystem != resizer::FSType::linuxSwap;
      const bool beginsLikePartition = find.oldTable != 0 || isUsualStart(find.start, disk_.sectorSize());
      const bool isMostlyNewer = beginsLikePartition && wasOverwrittenWithItsHost(host);
      if (!holdsFiles || liesInOldPlaceOf(find, host) || isMostlyNewer) return false;
      const holder* partition = partitionAt(host.start);
      const bool isOlder = partition && !mayBeTooShort(*partition);
      return isGuest(find) || isLogicalVolume(find, host) || isSwapFileIn(host, find) ||
             (!host.isCertain() && !isOlder && (isSound(host) || looksLikeFile(find)));
    });
  }

  /// An encrypted volume of unknown length that may reach over this place.
  const Note* endlessVolumeBefore(std::uint64_t place, const SearchRegion* region) const {
    const auto mayReach = [&](const Note& note) {
      return note.isEncrypted && note.length == 0 && note.start < place && regionAt(note.start) == region &&
             oldLengthAt(note.start) == 0;
    };
    const auto found = region ? std::ranges::find_if(notes_.volumes, mayReach) : notes_.volumes.end();
    return found == notes_.volumes.end() ? nullptr : &*found;
  }

  /// One that may have written over a part of the find. One that is whole may as well be its neighbour. Where another
  /// partition may lie over the find, too, the user decides.
  const Note* encryptedVolumeOver(const FoundPartition& find) const {
    const auto isOver = [&](const FoundPartition* other) {
      const bool beginsLikePartition = other->oldTable != 0 || isUsualStart(other->start, disk_.sectorSize());
      return isSound(*other) && beginsLikePartition && other->start > find.start && other->start < find.volumeEnd() &&
             !isGuest(*other) && !foreignVolumeOver(*other);
    };
    if (!find.isPartlyOverwritten || std::ranges::any_of(finds_, isOver)) return nullptr;
    return endlessVolumeBefore(find.volumeEnd(), regionAt(find.start));
  }

  /// Of the place of a partition that remains tell of: whether nothing that was found shows them to be older. Where
  /// they are trusted, any volume may be a file.
  bool holdsOnlyFiles(std::uint64_t first, std::uint64_t end, bool isTrusted) const {
    const auto speaksAgainst = [&](const FoundPartition* find) {
      if (!isSound(*find) || isGuest(*find) || find->start >= end || find->volumeEnd() <= first) return false;
      return find->start <= first || find->volumeEnd() > end || !(isTrusted || looksLikeFile(*find));
    };
    return std::ranges::none_of(finds_, speaksAgainst) && std::ranges::count(notes_.volumes, first, &Note::start) == 0;
  }

  /// A partition, a find or a volume of another kind.
  bool hasNeighbourInFront(const FoundPartition& find) const {
    const SearchRegion* region = regionAt(find.start);
    return (region && find.follows(region->first)) ||
           std::ranges::any_of(finds_, [&](const FoundPartition* f) { return find.follows(f->volumeEnd()); }) ||
           std::ranges::any_of(volumes_, [&](const ForeignVolume& v) { return find.follows(v.start + v.length); });
  }

  bool hasNeighbourBehind(const FoundPartition& find) const {
    const std::uint64_t mebibyte = (1 << 20) / disk_.sectorSize(), end = find.volumeEnd();
    const auto isNext = [&](std::uint64_t start) { return start >= end && start - end <= mebibyte; };
    const SearchRegion* region = regionAt(find.start);
    // Many programs leave the last whole MiB of a disk free, too.
    return (region && region->first + region->count - end <= 2 * mebibyte) ||
           std::ranges::any_of(volumes_, [&](const ForeignVolume& v) { return isNext(v.start); }) ||
           std::ranges::any_of(finds_, [&](const FoundPartition* f) { return isNext(f->start) && !isGuest(*f); });
  }

  /// Many systems swap to a file, which outlives all other traces of its volume. A partition has neighbours, or ends
  /// with the disk.
  bool isLoneSwapArea(const FoundPartition& find) const {
    if (find.details->fileSystem != resizer::FSType::linuxSwap || find.oldTable != 0) return false;
    const auto isOver = [&](const FoundPartition* other) {
      return isSound(*other) && other->start > find.start && other->start < find.volumeEnd();
    };
    // Either may be the newer one: the user decides.
    if (std::ranges::any_of(finds_, isOver)) return false;
    const SearchRegion* region = regionAt(find.start);
    const std::uint64_t mebibyte = (1 << 20) / disk_.sectorSize();
    const std::uint64_t slack =
        bytesPassedInSilence((disk_.lastSector() + 1) * disk_.sectorSize()) / disk_.sectorSize();
    const auto isNear = [&](std::uint64_t start, std::uint64_t end) {
      return (end <= find.start && find.start - end <= slack) ||
             (start + mebibyte >= find.volumeEnd() && start <= find.volumeEnd() + mebibyte);
    };
    return region && !isNear(region->first + region->count, region->first) &&
           std::ranges::none_of(finds_, [&](const auto* other) { return isNear(other->start, other->volumeEnd()); }) &&
           std::ranges::none_of(volumes_,
                                [&](const auto& other) { return isNear(other.start, other.start + other.length); });
  }

  /// Partitioning programs begin at usual places, or where the one in front ends. One in a certain find, or of the same
  /// volume, is for the user to judge.
  bool liesLikePartition(const FoundPartition& find) const {
    constexpr std::uint64_t sectorsBehindMebibyte = 7;  // on some old disks
    const auto isSame = [&](const FoundPartition* other) { return other != &find && find.isSameVolume(*other); };
    const auto isHost = [](const FoundPartition& f) { return isSound(f) && f.doubt != Doubt::overlapsPartition; };
    return (isUsualStart(find.start, disk_.sectorSize()) && !isLoneSwapArea(find)) || findAround(find.start, isHost) ||
           isUsualStart(find.start - sectorsBehindMebibyte, disk_.sectorSize()) || find.oldTable != 0 ||
           hasNeighbourInFront(find) || std::ranges::any_of(finds_, isSame) ||
           notes_.hybridPartitions.contains(find.start) ||
           std::ranges::any_of(oldEntries(), [&](const GptSlot& e) { return e.inUse && e.first == find.start; });
  }

  /// Whether what begins there, damaged or not, is as long as the entry says.
  bool isFilledByFind(const GptSlot& entry) const {
    return entry.inUse && std::ranges::any_of(finds_, [&](const FoundPartition* find) {
             return find->start == entry.first && fills(find->volumeLength, entry);
           });
  }
  bool fills(std::uint64_t length, const GptSlot& entry) const {
    // An ext4 leaves out a last group that would hold little but its own tables.
    const std::uint64_t slack = (3 << 20) / disk_.sectorSize(), room = entry.last + 1 - entry.first;
    return length <= room && room - length <= slack;
  }

  /// Under any table the first partition begins at the same place, so without a length nothing there proves the entry,
  /// unless the find's own table had the first one elsewhere.
  bool holdsForeignVolume(const GptSlot& entry, const FoundPartition& find) const {
    const bool isAtUsualFirstPlace = entry.first == (1 << 20) / disk_.sectorSize() && find.start >= entry.first;
    return entry.inUse && std::ranges::any_of(notes_.volumes, [&](const Note& note) {
             return note.start == entry.first && (note.length != 0 ? fills(note.length, entry) : !isAtUsualFirstPlace);
           });
  }

  /// Whether something was found that begins where the entry does, and still may be what that names.
  bool isRecognised(const GptSlot& entry) const {
    const bool isStray = disk_.getLayout(layoutAsRead).state.isStrayGpt;
    return std::ranges::any_of(
        finds_, [&](const FoundPartition* f) { return f->start == entry.first && (isStray || isSound(*f)); });
  }

  /// A GPT that sector 0 names is the disk's last table. A find that it doesn't know is older, and must not take the
  /// place of an entry in which nothing sound was recognised. A mere copy counts too while nothing speaks against it:
  /// zeros over the start of a disk take the first partition's head with them. But what has overwritten one of its
  /// volumes is mostly newer than the copy.
  const GptSlot* entryUnder(const FoundPartition& find) const {
    const bool isStray = disk_.getLayout(layoutAsRead).state.isStrayGpt;
    const auto entries = oldEntries();
    const bool isBorneOut = std::ranges::any_of(entries, [&](const GptSlot& entry) { return isFilledByFind(entry); });
    const auto found = std::ranges::find_if(entries, [&](const GptSlot& entry) {
      return entry.inUse && entry.first < find.volumeEnd() && entry.last >= find.start && !isRecognised(entry) &&
             (!isStray || holdsOnlyFiles(entry.first, entry.last + 1, isBorneOut));
    });
    return found == entries.end() ? nullptr : &*found;
  }

  /// Whether a partition was formatted where one of the entries has it when the find had long been there.
  bool isOlderThanVolumeOf(const std::vector<GptSlot>& entries, const FoundPartition& find) const {
    return find.birth != 0 && std::ranges::any_of(finds_, [&](const FoundPartition* other) {
             return other->birth > find.birth + resizer::RaidUse::day &&
                    std::ranges::any_of(entries, [&](const GptSlot& entry) {
                      return entry.inUse && entry.first == other->start && fills(other->volumeLength, entry);
                    });
           });
  }

  /// Where one partition still is as a lost GPT has it, that may be the disk's last table: then the find is older than
  /// what another entry names, or a file there.
  std::vector<SectorRange> lostEntriesUnder(const FoundPartition& find) const {
    const DiskLayout& layout = disk_.getLayout(layoutAsRead);
    if (!layout.gpt() || layout.state.origin != TableOrigin::planned) return {};
    const std::vector<GptSlot>& entries = layout.gpt()->table->slots;
    std::vector<SectorRange> extents;
    const auto isStillThere = [&](const GptSlot& entry) {
      return isFilledByFind(entry) || holdsForeignVolume(entry, find);
    };
    if (std::ranges::none_of(entries, isStillThere)) return extents;
    // Nothing is ever written to a reserved partition. The start of any other would be its own if that were newer,
    // unless nobody has formatted it yet.
    const bool isNewer = !isOlderThanVolumeOf(entries, find) && std::ranges::any_of(entries, [&](const GptSlot& entry) {
      return entry.inUse && entry.type != Fdisk::GptType::microsoftReserved && entry.first == find.start &&
             entry.last + 1 < find.volumeEnd();
    });
    for (const GptSlot& entry : entries) {
      const SectorRange extent(entry.first, entry.last + 1);
      const auto isItsVolume = [&](const FoundPartition* f) { return f->start == entry.first && f->isCertain(); };
      if (entry.inUse && contradicts(extent, find.start, find.volumeEnd()) &&
          std::ranges::none_of(finds_, isItsVolume) && (!isNewer || holdsForeignVolume(entry, find))) {
        extents.push_back(extent);
      }
    }
    return extents;
  }

  static bool contradicts(const SectorRange& entry, std::uint64_t first, std::uint64_t end) {
    return entry.first != first && entry.first < end && entry.second > first;
  }

  /// Of a living partition that a hybrid MBR has longer. What nothing tells of may reach to the disk's end.
  std::uint64_t lengthOfContents(std::uint64_t start) const {
    const auto volume = notes_.hybridVolumes.find(start);
    if (volume != notes_.hybridVolumes.end()) return volume->second;
    const std::uint64_t longest = disk_.lastSector() + 1;
    std::uint64_t length = 0;
    for (const Note& note : notes_.volumes) {
      if (note.start == start) length = std::max(length, note.length != 0 ? note.length : longest);
    }
    return length != 0 ? length : longest;
  }

  /// Whether all that was met at the sector is of kinds that Windows never makes.
  bool isUnknownToWindows(std::uint64_t start) const {
    constexpr std::string_view kinds[] = {"LUKS", "ZFS", "bcache"};  // none notes how long it is
    const auto isKnownNote = [&](const Note& note) {
      return note.start == start && std::ranges::count(kinds, note.kind) == 0;
    };
    const auto isKnownFind = [&](const FoundPartition* find) {
      return find->start == start && find->details->fileSystem != resizer::FSType::linuxSwap;
    };
    const bool isMet = std::ranges::count(notes_.volumes, start, &Note::start) != 0 ||
                       std::ranges::count(finds_, start, &FoundPartition::start) != 0;
    return isMet && std::ranges::none_of(notes_.volumes, isKnownNote) && std::ranges::none_of(finds_, isKnownFind);
  }

  /// Whether what begins where an entry of a hybrid MBR does leaves the find its place, though the entry doesn't.
  bool isOutdated(const SectorRange& entry, const FoundPartition& find) const {
    const std::uint64_t start = entry.first;
    const auto endsInFront = [&](std::uint64_t volume, std::uint64_t length) {
      return volume == start && volume + length <= find.start;
    };
    if (partitionAt(start) && endsInFront(start, lengthOfContents(start))) return true;
    // Beside one that tells no length, remains and an old table only tell of what was there before.
    const auto tellsNoLength = [&](const Note& note) { return note.start == start && note.length == 0; };
    if (std::ranges::none_of(notes_.volumes, tellsNoLength) &&
        (std::ranges::any_of(finds_, [&](auto* f) { return endsInFront(f->start, f->volumeLength); }) ||
         std::ranges::any_of(volumes_, [&](auto& v) { return v.tellsLength && endsInFront(v.start, v.length); }))) {
      return true;
    }
    // Only Windows goes by the hybrid MBR. What it can't have made ends where the GPT says.
    const holder* partition = partitionAt(start);
    if (start < find.start && partition && !mayBeTooShort(*partition) && isUnknownToWindows(start)) return true;
    // Damage takes folders, too. Only what is younger and no file in the entry was surely written over them.
    return std::ranges::any_of(finds_, [&](const FoundPartition* other) {
      const auto hasReplacedIt = [&](const FoundPartition* f) {
        const bool mayBeFile = f->start >= start && f->volumeEnd() <= entry.second;
        return f->isCertain() && !mayBeFile && contradicts(entry, f->start, f->volumeEnd()) && other->birth < f->birth;
      };
      return other->start == start && other->hasLostFolders && other->birth != 0 &&
             std::ranges::any_of(finds_, hasReplacedIt) && std::ranges::count(notes_.volumes, start, &Note::start) == 0;
    });
  }

  /// What only the hybrid MBR names, and the find would take from it. It may be encrypted: this program can't read all
  /// that Windows can.
  std::vector<SectorRange> hybridEntriesUnder(const FoundPartition& find) const {
    const std::uint64_t end = find.start + find.length;
    std::vector<SectorRange> extents;
    if (isNamedByLostGpt(find)) return extents;
    for (const auto& [start, length] : notes_.hybridPartitions) {
      const SectorRange entry(start, start + length);
      if (contradicts(entry, find.start, end) && !isOutdated(entry, find)) extents.push_back(entry);
    }
    return extents;
  }

  /// The disk may have got the image of a smaller one since the copy of its GPT was written: then a hybrid MBR names
  /// partitions that cross those of the copy. But not every hybrid MBR follows each change. So a find that the MBR
  /// doesn't speak against may be right, and so may the copy.
  std::vector<SectorRange> contestedEntriesUnder(const FoundPartition& find) const {
    if (!disk_.getLayout(layoutAsRead).state.isAssumedGpt || !liesLikePartition(find)) return {};
    const auto isContradicted = [&](std::uint64_t first, std::uint64_t end) {
      return std::ranges::any_of(besideGpt_, [&](const SectorRange& entry) { return contradicts(entry, first, end); });
    };
    const auto isCopyContradicted = [&](const GptSlot& entry) {
      return entry.inUse && isContradicted(entry.first, entry.last + 1);
    };
    std::vector<SectorRange> extents;
    if (isContradicted(find.start, find.volumeEnd()) || std::ranges::none_of(oldEntries(), isCopyContradicted))
      return extents;
    for (const GptSlot& entry : oldEntries()) {
      const bool isUnder = entry.inUse && entry.first < find.volumeEnd() && entry.last >= find.start;
      if (isUnder && !isRecognised(entry)) extents.emplace_back(entry.first, entry.last + 1);
    }
    return extents;
  }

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
  bool isFileOfFind(const FoundPartition& find) const {
    return find.details->fileSystem == resizer::FSType::linuxSwap &&
           findAround(find.start, [&](const FoundPartition& host) { return hasFileAt(disk_, host, find); });
  }

  /// Whether something else was in its place, too: it may be a file there, or older. Finds that exclude one another are
  /// for the user to judge.
  bool isDisputed(const FoundPartition& find) const {
    const auto hasCopy = [&](const FoundPartition& host) {
      return std::ranges::any_of(finds_, [&](const FoundPartition* other) { return isCopyApart(host, *other); });
    };
    return isGuest(find) || foreignVolumeOver(find) || std::ranges::any_of(finds_, [&](const FoundPartition* other) {
             const bool overlaps = other->start < find.volumeEnd() && find.start < other->volumeEnd();
             const bool reachesOut = other->start < find.start || other->volumeEnd() > find.volumeEnd();
             return overlaps && reachesOut && isSound(*other) && !other->isSameVolume(find) && !hasCopy(*other) &&
                    !isFileOfFind(*other);
           });
  }

  /// Of two equal ones in places of their own nothing tells which is the newer.
  bool hasCopyElsewhere(const FoundPartition& find) const {
    const auto isEqual = [&](const FoundPartition* other) { return isCopyApart(find, *other) && !isDisputed(*other); };
    return std::ranges::any_of(finds_, isEqual) && !isDisputed(find);
  }

  /// In the table. Whoever moves a partition leaves its old place as it was, and a system that looks for a serial
  /// number could start from either.
  const holder* partitionLike(const FoundPartition& find) const {
    FXQPartitionItem item;
    for (const holder* other : partitions_) {
      const bool isOverlong = std::ranges::count(finds_, other->first, &FoundPartition::start) != 0;
      const PartitionParameters* known = isOverlong ? nullptr : engineState().volumeRecords.of(*other);
      if (!known) continue;
      item.fileSystem = known->type;
      item.label = withoutControls(known->label.data());
      item.serialNumber = {};
      std::copy_n(known->volumeId.begin(), resizer::SerialNumberLength(known->type), item.serialNumber.begin());
      const auto readBirths = [&] {
        PartitionParameters volume;
        initDiskExtent(volume, &disk_, other->first, other->count);
        volume.type = known->type;
        return resizer::FindFileBirths(volume);
      };
      if (isCopyOf(find, item, std::max(known->fileSystemSize, known->bootSectorSize), readBirths)) return other;
    }
    return nullptr;
  }

  /// The first one of a spanned or striped volume looks like all of it.
  bool mayBePieceOfDynamicVolume(const FoundPartition& find) const {
    const DiskLayout& layout = disk_.getLayout(layoutAsRead);
    return (trustsLostGpt_ || layout.state.origin != TableOrigin::planned) &&
           endOfRoomForDynamicVolume(layout, find) != 0;
  }

  /// Those in front of it are judged already.
  void judge(FoundPartition& find) const {
    if (find.doubt == Doubt::overlapsPartition) return;
    const auto set = [&](Doubt doubt, const Common::WString& liesIn) {
      find.doubt = doubt;
      find.liesIn = liesIn;
    };
    const auto noteReach = [&](std::uint64_t first, std::uint64_t end) {
      const bool reachesOut = find.start < first || find.volumeEnd() > end;
      find.isNoFile = reachesOut && isSound(find) && !isGuest(find);
    };
    find.isNoFile = false;
    find.rivals.clear();
    if (const ForeignVolume* volume = foreignVolumeOver(find)) {
      noteReach(volume->start, volume->start + volume->length);
      return set(Doubt::inForeignVolume, volume->kind);
    }
    if (find.hasLostFolders) return set(Doubt::lostFolders, {});
    const Note* overwritten = overwrittenVolumeOver(find);
    if (!overwritten) overwritten = encryptedVolumeOver(find);
    if (const Note* volume = overwritten ? overwritten : goneRaidUnder(find))
      return set(Doubt::inForeignVolume, Common::fromUtf8(volume->kind));
    if (const FoundPartition* host = doubtfulHostOf(find)) {
      // A swap file in pieces only seems to reach out of its volume.
      if (!isSwapFileIn(*host, find)) noteReach(host->start, host->volumeEnd());
      return set(Doubt::inOtherFind, host->details->label);
    }
    if (isGuest(find)) return set(Doubt::inForeignVolume, catalogueTexts[Text::kindDiskImage]);
    if (std::ranges::any_of(notes_.lvmVolumes, [&](const auto& lvm) { return isInHeadlessLvm(find, lvm); }))
      return set(Doubt::inForeignVolume, resizer::nameOfType(resizer::FSType::lvm));
    if (const holder* same = partitionLike(find)) return set(Doubt::copyOfPartition, same->getDeviceName());
    const bool mayBePiece = mayBePieceOfDynamicVolume(find);
    find.isNoFile = mayBePiece || find.details->fileSystem == resizer::FSType::linuxSwap;
    if (mayBePiece) return set(Doubt::inForeignVolume, catalogueTexts[Text::kindDynamicVolume]);
    if (hasCopyElsewhere(find)) return set(Doubt::copyOfPartition, {});
    if (const GptSlot* entry = entryUnder(find)) {
      find.rivals = contestedEntriesUnder(find);
      return set(Doubt::inOtherFind, withoutControls(entry->name));
    }
    if (!liesLikePartition(find)) return set(Doubt::unusualPlace, {});
    set(Doubt::none, {});
  }

  /// Programs that delete a logical partition may leave its table to the next one. That needs its own again when the
  /// lost one comes back.
  void tellOldTablesOfPartitions() const {
    for (const holder* item : partitions_) {
      if (item->isPrimary() || std::ranges::count(finds_, item->first, &FoundPartition::start)) continue;
      const std::optional<OldTable> table = findOldTable(disk_, item->first);
      if (table) disk_.lostVolumes.push_back({item->first, 0, LostVolume::certain, table->sector});
    }
  }

  void tellEngine() const {
    disk_.lostVolumes.clear();
    tellOldTablesOfPartitions();
    for (const FoundPartition* find : finds_) {
      const auto standing = find->hasLostFolders ? LostVolume::overwritten
                            : find->isCertain()  ? LostVolume::certain
                                                 : LostVolume::doubted;
      disk_.lostVolumes.push_back({find->start, find->volumeLength, standing, find->oldTable, !find->rivals.empty()});
    }
    for (const ForeignVolume& volume : volumes_) {
      const FoundPartition* host = certainHostOf(volume);
      const std::uint64_t length = host ? std::min(volume.length, host->volumeEnd() - volume.start) : volume.length;
      const auto standing = volume.tellsLength || host ? LostVolume::foreign : LostVolume::foreignWithoutEnd;
      disk_.lostVolumes.push_back({volume.start, length, standing});
    }
  }

  stddisk& disk_;
  const resizer::ForeignNotes& notes_;
  const bool trustsLostGpt_;
  std::vector<SectorRange> besideGpt_;  // read once: a chain of logical partitions may be long
  std::vector<SearchRegion> regions_;
  std::vector<FoundPartition*> finds_;     // by start
  std::vector<const holder*> partitions_;  // in the table, without those that are only queued
  std::vector<ForeignVolume> volumes_;
  struct Overwritten {
    Note volume;
    const FoundPartition* by;
  };
  std::vector<Overwritten> overwritten_;
  std::vector<GoneRaid> goneRaids_;
};

}  // namespace

std::uint64_t endOfRoomForDynamicVolume(const DiskLayout& layout, const FoundPartition& find) {
  using namespace resizer;
  const std::uint32_t type = find.details->fileSystem;
  const bool isOfWindows = type == FSType::ntfs || type == FSType::refs || type == FSType::fat16 ||
                           type == FSType::fat32 || type == FSType::exFat;
  // Then the disk has had another table since.
  if (layout.state.isStrayGpt && (!isOfWindows || find.oldTable != 0)) return 0;
  return endOfLostDynamicRoom(layout, find.start);
}

std::vector<ForeignVolume> weighFinds(stddisk& disk, const std::vector<SearchRegion>& regions,
                                      const resizer::ForeignNotes& notes, std::vector<FoundPartition>& finds) {
  // The user may choose while the search goes on. That is no evidence of what the finds are.
  const std::vector<LostVolume> before = std::exchange(disk.lostVolumes, {});
  const auto weigh = [&](bool trustsLostGpt) { return Weighing(disk, regions, notes, finds, trustsLostGpt).run(); };
  std::vector<ForeignVolume> volumes = weigh(true);
  if (isGptRefuted(disk, layoutAsRead)) {
    // Then it doesn't tell how long anything is either, unless it was refuted only by what would be a file without it.
    volumes = weigh(false);
    if (!isGptRefuted(disk, layoutAsRead)) volumes = weigh(true);
  }
  for (LostVolume& volume : disk.lostVolumes) {
    const auto isSame = [&](const LostVolume& old) { return !old.isForeign() && old.first == volume.first; };
    const auto old = std::ranges::find_if(before, isSame);
    if (volume.isForeign() || old == before.end()) continue;
    volume.isChosen = old->isChosen;
    volume.isLeftOut = old->isLeftOut;
  }
  return volumes;
}
