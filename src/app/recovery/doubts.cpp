#include "app/recovery/doubts.h"

#include <algorithm>
#include <utility>

#include "app/recovery/doubts/copies.h"
#include "app/recovery/doubts/foreign_rivals.h"
#include "app/recovery/doubts/foreign_volumes.h"
#include "app/recovery/doubts/hosts.h"
#include "app/recovery/doubts/neighbours.h"
#include "app/recovery/doubts/replaced_finds.h"
#include "app/recovery/doubts/rival_entries.h"
#include "app/recovery/probe.h"
#include "common/escape_markup.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/layout.h"
#include "engine/planning/old_table.h"
#include "resizer/fs_type.h"
#include "texts/left_out.h"

std::uint64_t endOfRoomForDynamicVolume(const DiskLayout& layout, const FoundPartition& find) {
  using namespace resizer;
  const std::uint32_t type = find.details->fileSystem;
  const bool isOfWindows = type == FSType::ntfs || type == FSType::refs || type == FSType::fat16 ||
                           type == FSType::fat32 || type == FSType::exFat;
  // Then the disk has had another table since.
  if (layout.state.isStrayGpt && (!isOfWindows || find.oldTable != 0)) return 0;
  return endOfLostDynamicRoom(layout, find.start);
}

/// The first one of a spanned or striped volume looks like all of it.
static bool mayBePieceOfDynamicVolume(const Surroundings& around, const FoundPartition& find) {
  const DiskLayout& layout = around.layout();
  return (around.trustsLostGpt || layout.state.origin != TableOrigin::planned) &&
         endOfRoomForDynamicVolume(layout, find) != 0;
}

/// Those in front of it are judged already.
static void judge(FoundPartition& find, const Surroundings& around, const OverwrittenVolumes& overwritten) {
  using Doubt = FoundPartition::Doubt;
  if (find.doubt == Doubt::overlapsPartition) return;
  const auto set = [&](Doubt doubt, const Common::WString& liesIn) {
    find.doubt = doubt;
    find.liesIn = liesIn;
  };
  const auto noteReach = [&](std::uint64_t first, std::uint64_t end) {
    const bool reachesOut = find.start < first || find.volumeEnd() > end;
    find.isNoFile = reachesOut && isSound(find) && !around.isGuest(find);
  };
  find.isNoFile = false;
  find.rivals.clear();
  if (const ForeignVolume* volume = foreignVolumeOver(around, find)) {
    noteReach(volume->start, volume->start + volume->length);
    return set(Doubt::inForeignVolume, volume->kind);
  }
  if (find.hasLostFolders) return set(Doubt::lostFolders, {});
  const ForeignNote* older = overwritten.volumeOver(find);
  if (!older) older = encryptedVolumeOver(around, find);
  if (!older) older = overwritten.goneRaidUnder(find);
  if (older) return set(Doubt::inForeignVolume, Common::fromUtf8(older->kind));
  if (const FoundPartition* host = doubtfulHostOf(around, overwritten, find)) {
    // A swap file or an image in pieces only seems to reach out of its volume.
    if (!isSwapFileIn(around, *host, find) && !isImageIn(around, *host, find))
      noteReach(host->start, host->volumeEnd());
    return set(Doubt::inOtherFind, host->details->label);
  }
  if (around.isGuest(find)) return set(Doubt::inForeignVolume, catalogueTexts[Text::kindDiskImage]);
  if (isInHeadlessLvm(around, find)) return set(Doubt::inForeignVolume, resizer::nameOfType(resizer::FSType::lvm));
  if (const holder* same = partitionLike(around, find)) return set(Doubt::copyOfPartition, same->getDeviceName());
  const bool mayBePiece = mayBePieceOfDynamicVolume(around, find);
  find.isNoFile = mayBePiece || find.details->fileSystem == resizer::FSType::linuxSwap;
  if (mayBePiece) return set(Doubt::inForeignVolume, catalogueTexts[Text::kindDynamicVolume]);
  if (hasCopyElsewhere(around, find)) return set(Doubt::copyOfPartition, {});
  if (const GptSlot* entry = entryUnder(around, find)) {
    find.rivals = contestedEntriesUnder(around, find);
    return set(Doubt::inOtherFind, withoutControls(entry->name));
  }
  if (!liesLikePartition(around, find)) return set(Doubt::unusualPlace, {});
  set(Doubt::none, {});
}

/// Programs that delete a logical partition may leave its table to the next one. That needs its own again when the
/// lost one comes back.
static void tellOldTablesOfPartitions(const Surroundings& around) {
  for (const holder* item : around.partitions) {
    if (item->isPrimary() || std::ranges::count(around.finds, item->first, &FoundPartition::start)) continue;
    const std::optional<OldTable> table = findOldTable(around.disk, item->first);
    if (table) around.disk.lostVolumes.push_back({item->first, 0, LostVolume::certain, table->sector});
  }
}

static void tellEngine(const Surroundings& around) {
  std::vector<LostVolume>& told = around.disk.lostVolumes;
  told.clear();
  tellOldTablesOfPartitions(around);
  for (const FoundPartition* find : around.finds) {
    const auto standing = find->hasLostFolders ? LostVolume::overwritten
                          : find->isCertain()  ? LostVolume::certain
                                               : LostVolume::doubted;
    told.push_back({find->start, find->volumeLength, standing, find->oldTable, !find->rivals.empty()});
  }
  for (const ForeignVolume& volume : around.foreignVolumes) {
    const FoundPartition* host = certainHostOf(around, volume);
    const std::uint64_t length = host ? std::min(volume.length, host->volumeEnd() - volume.start) : volume.length;
    const auto standing = volume.tellsLength || host ? LostVolume::foreign : LostVolume::foreignWithoutEnd;
    // The image of an installer leaves its first 32 KiB to tables.
    const bool isDiscImage = volume.obstacle == ForeignVolume::Obstacle::discImage;
    const std::uint64_t free = isDiscImage ? std::min(length, std::uint64_t{32 << 10} / around.disk.sectorSize()) : 0;
    told.push_back({volume.start + free, length - free, standing});
  }
  for (const auto& [first, end] : foreignWithoutType(around)) told.push_back({first, end - first, LostVolume::foreign});
}

/// An old table may give it room that the next one turns out to need, or that nothing turns out to need.
static void setLength(FoundPartition& find, const Surroundings& around) {
  const SearchRegion* region = around.regionAt(find.start);
  const std::uint64_t next = nextLostVolume(around.disk, find.volumeEnd());
  if (region && find.start + find.oldLength <= std::min(next, region->first + region->count))
    find.length = std::max(find.length, find.oldLength);
  find.length = std::min(find.length, next - find.start);
}

/// Answers the foreign volumes. The finds are those of the surroundings.
static std::vector<ForeignVolume> weigh(Surroundings around, const std::vector<FoundPartition*>& finds) {
  OverwrittenVolumes overwritten(around);
  // Those without a length end at a find that the others cast no doubt on.
  for (const bool thatTellLength : {true, false}) {
    addForeignVolumes(around, overwritten, thatTellLength);
    for (FoundPartition* find : finds) judge(*find, around, overwritten);
  }
  for (FoundPartition* find : finds) {
    if (find->isNoFile && isOlderThanAllAround(around, *find)) find->isNoFile = false;
    const FoundPartition* successor = find->isCertain() ? successorOf(around, *find) : nullptr;
    if (!successor) continue;
    find->doubt = FoundPartition::Doubt::inOtherFind;
    find->liesIn = successor->details->label;
    find->isNoFile = false;
  }
  std::ranges::stable_sort(around.foreignVolumes, {}, &ForeignVolume::start);
  for (FoundPartition* find : finds) {
    if (find->isCertain()) find->rivals = lostEntriesUnder(around, *find);
    if (find->isCertain() && find->rivals.empty()) addForeignRivals(around, *find);
    if (find->isCertain() && find->rivals.empty()) addGoneHost(around, overwritten, *find);
  }
  tellEngine(around);
  for (FoundPartition* find : finds) {
    setLength(*find, around);
    if (find->isCertain() && find->rivals.empty()) find->rivals = hybridEntriesUnder(around, *find);
    if (find->isCertain() && find->rivals.empty()) find->rivals = typelessEntriesUnder(around, *find);
  }
  addFormerVolume(around, finds);
  return around.foreignVolumes;
}

static bool isSwapFile(stddisk& disk, const FoundPartition& find, const std::vector<FoundPartition>& finds) {
  const auto isSwapArea = [](const FoundPartition& f) { return f.details->fileSystem == resizer::FSType::linuxSwap; };
  if (!isSwapArea(find) || !find.rivals.empty()) return false;
  return std::ranges::any_of(finds, [&](const FoundPartition& host) {
    const bool isInHost = host.disk == find.disk && host.start < find.start && find.start < host.volumeEnd();
    if (!isInHost) return false;
    // Not each kind tells of its files.
    if (!host.isHidden) {
      return host.isCertain() && !find.isCertain() && !find.isNoFile &&
             (!findFileAt(disk, host, find.start) || hasFileAt(disk, host, find));
    }
    // That sways no other find, for it may be older. Then something has mostly taken its place.
    return hasFileAt(disk, host, find) && std::ranges::none_of(finds, [&](const FoundPartition& other) {
             return other.isCertain() && !isSwapArea(other) && host.isOutdatedBy(other);
           });
  });
}

/// The volume that a reserved partition covers can come back once that is deleted, unless the find has: that was last
/// used a day or more before it. Else it may be the older one.
static void addCoveredRival(FoundPartition& find, const std::vector<FoundPartition>& finds) {
  const auto isRival = [&](const FoundPartition& other) {
    return other.isHidden && other.disk == find.disk && other.start < find.start && find.start < other.volumeEnd() &&
           find.lastWrite + resizer::RaidUse::day < other.lastWrite;
  };
  const auto rival = std::ranges::find_if(finds, isRival);
  if (!find.isCertain() || !find.rivals.empty() || find.lastWrite == 0 || rival == finds.end()) return;
  find.rivals.emplace_back(rival->start, rival->volumeEnd());
  find.liesIn = resizer::nameOfType(rival->details->fileSystem);
}

std::vector<ForeignVolume> weighFinds(stddisk& disk, const std::vector<SearchRegion>& regions,
                                      const resizer::ForeignNotes& notes, std::vector<FoundPartition>& finds) {
  // The user may choose while the search goes on. That is no evidence of what the finds are.
  const std::vector<LostVolume> before = std::exchange(disk.lostVolumes, {});
  std::vector<FoundPartition*> onDisk;
  for (FoundPartition& find : finds) {
    if (find.disk == disk.getNumber() && !find.isHidden) onDisk.push_back(&find);
  }
  std::ranges::sort(onDisk, {}, &FoundPartition::start);
  const auto weighWith = [&](bool trustsLostGpt) {
    return weigh(Surroundings(disk, regions, notes, onDisk, trustsLostGpt), onDisk);
  };
  std::vector<ForeignVolume> volumes = weighWith(true);
  if (isGptRefuted(disk, layoutAsRead)) {
    // Then it doesn't tell how long anything is either, unless it was refuted only by what would be a file without it.
    volumes = weighWith(false);
    if (!isGptRefuted(disk, layoutAsRead)) volumes = weighWith(true);
  }
  // What is found later has no tick either.
  const bool hasChosen = std::ranges::any_of(before, &LostVolume::isChosen);
  for (LostVolume& volume : disk.lostVolumes) {
    if (volume.isForeign()) continue;
    const auto isSame = [&](const LostVolume& old) { return !old.isForeign() && old.first == volume.first; };
    const auto old = std::ranges::find_if(before, isSame);
    const bool isNew = old == before.end();
    volume.isChosen = !isNew && old->isChosen;
    volume.isLeftOut = isNew ? hasChosen : old->isLeftOut;
  }
  for (FoundPartition& find : finds) {
    if (find.disk != disk.getNumber()) continue;
    find.isSwapFile = isSwapFile(disk, find, finds);
    if (find.isSwapFile && find.isCertain()) find.doubt = FoundPartition::Doubt::inOtherFind;
    if (!find.isHidden) addCoveredRival(find, finds);
  }
  return volumes;
}
