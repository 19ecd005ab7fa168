/*
 * Turns a choice of finds into recorded steps of the engine, one for each queued find, and keeps
 * the finds' states in step with them. The automatic choice and the user's both go through apply:
 * it gathers queued and newly chosen finds by disk, takes the old steps back, has queueTogether
 * give out kinds and queue them, then marks conflicts and reads the new rows. chooseKinds also
 * depends on the marks in the disk's lostVolumes, so markChosen runs before it. The functions
 * further down tell what the table that results will hold or overwrite.
 */
#include "app/recovery/recovery_queue.h"

#include <algorithm>
#include <map>

#include "app/recovery/partition_kinds.h"
#include "engine/lu_api.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "texts/recovery.h"

namespace Do = EngineCommand;

namespace {

using Finds = std::vector<FoundPartition*>;

bool lastCallFailed() {
  Common::Error error;
  lu_api_getLastError(error);
  return error.failed();
}

bool isQueued(const FoundPartition& find) { return find.state == FoundPartition::queued; }

// Ends are exclusive, so a find that ends at 4096 doesn't overlap one that starts there. A find
// does overlap itself, which callers have to rule out.
bool overlap(const FoundPartition& a, const FoundPartition& b) {
  return a.disk == b.disk && a.start < b.volumeEnd() && b.start < a.volumeEnd();
}

/// A copy that may be older than the disk's last table says nothing of which find is the newer.
bool isNamedByLostGpt(const stddisk& disk, const FoundPartition& find) {
  const LayoutState& state = disk.getLayout().state;
  const bool isOldCopy = state.namesGpt && state.isStrayGpt;
  return !isOldCopy && findOldEntry(disk, find.start);
}

/// Whether only the user can tell that the find is the right one. One that holds the other wholly mostly is: that may
/// be a file in it. Not so the old head of a partition that was moved.
bool isDisputed(const FoundPartition& find, const std::vector<FoundPartition>& finds) {
  const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(find.disk));
  const bool mayNeedTable = disk && hasKinds(*disk);
  const bool isNamedByTable = disk && !mayNeedTable && isNamedByLostGpt(*disk, find);
  const auto mayBeOlderThan = [&](const FoundPartition& other) {
    // A birth settles the matter only if both are known: with 100 for the other and 200 for this
    // one, the other is older and no rival. An unknown one, 0, on either side leaves it open.
    if (!other.isNoFile || isNamedByTable || (other.birth != 0 && other.birth < find.birth)) return false;
    if (other.details->fileSystem != resizer::FSType::linuxSwap) return other.crosses(find);
    // What lies in a swap area is no file either. Only the table of a logical partition would harm it.
    const std::uint64_t table = find.oldTable ? find.oldTable : find.start - 1;
    // Without an old table, the sector before the start is taken for its place. For a find at
    // 10240 that is 10239, so a swap area from 10240 on does no harm.
    return mayNeedTable && other.start <= table && overlap(find, other);
  };
  return std::ranges::any_of(finds, [&](const FoundPartition& other) {
    if (mayBeOlderThan(other)) return true;
    if (&other == &find || !other.isCertain() || !overlap(find, other)) return false;
    // Of a find from 2048 to 100000 and another from 5000 to 6000, only the inner one is disputed
    // here, unless both are the same volume. The outer one stays certain.
    return other.start < find.start || other.volumeEnd() > find.volumeEnd() || other.isSameVolume(find);
  });
}

// Who made the choice. Only the user's turns the volumes that weren't chosen into ones left out on
// purpose.
enum class Chooser { automatic, user };

/// Tells the engine which finds are to come back.
void markChosen(stddisk& disk, const Finds& finds, Chooser chooser) {
  for (LostVolume& volume : disk.lostVolumes) {
    if (volume.isForeign()) continue;
    // Start sectors alone link a lost volume to a find. With no finds and the automatic chooser,
    // both marks are cleared, which is how unqueueChosenPartitions resets a disk.
    volume.isChosen = std::ranges::count(finds, volume.first, &FoundPartition::start) != 0;
    volume.isLeftOut = !volume.isChosen && chooser == Chooser::user;
  }
}

/// Whether there are kinds with which all of them fit. They don't overlap.
bool fitTogether(stddisk& disk, Finds finds) {
  std::ranges::sort(finds, {}, &FoundPartition::start);
  // This is only a trial, but markChosen writes to the disk's own list. The copy puts the marks
  // back, so that the real choice isn't changed by it.
  const std::vector<LostVolume> before = disk.lostVolumes;
  markChosen(disk, finds, Chooser::user);
  const std::vector<PartitionKind> kinds = chooseKinds(disk, finds);
  disk.lostVolumes = before;
  return std::ranges::count(kinds, PartitionKind::noRoom) == 0;
}

/// Whether it fits beside those that are queued when the kinds of all are chosen anew.
bool fitsWithOtherKinds(FoundPartition& find, std::vector<FoundPartition>& finds) {
  Finds together = {&find};
  for (FoundPartition& other : finds) {
    if (!isQueued(other) || other.disk != find.disk) continue;
    // No choice of kinds helps against an overlap, so there is no need to try one.
    if (overlap(find, other)) return false;
    together.push_back(&other);
  }
  stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(find.disk));
  return disk && hasKinds(*disk) && fitTogether(*disk, std::move(together));
}

/// Whether the table has no room for it even when nothing else comes back.
bool neverFits(FoundPartition& find, const std::vector<FoundPartition>& finds) {
  if (!find.lacksRoom()) return false;
  const auto isBeside = [&](const FoundPartition& other) { return isQueued(other) && other.disk == find.disk; };
  // With nothing queued beside it, the refusal can't be due to the others. Otherwise the find is
  // tried alone, with kinds chosen for it only.
  if (std::ranges::none_of(finds, isBeside)) return true;
  stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(find.disk));
  return disk && hasKinds(*disk) && !fitTogether(*disk, {&find});
}

/// The row of a queued partition says where it will be.
void readQueuedPartition(FoundPartition& find) {
  lu_api_set(Do::selectDisk, find.disk);
  lu_api_set(Do::selectHolderAtSector, find.start);
  const auto details = std::make_shared<FXQPartitionItem>();
  details->fill();
  find.details = details;
  find.length = details->length;
}

/// They don't overlap.
void queueTogether(std::uint64_t number, Finds& finds, Chooser chooser) {
  std::ranges::sort(finds, {}, &FoundPartition::start);
  // All begin as conflicting, so those without room, or on a disk that is gone, are already marked
  // when they are skipped below.
  for (FoundPartition* find : finds) find->state = FoundPartition::conflicting;
  stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  if (!disk) return;
  markChosen(*disk, finds, chooser);
  const std::vector<PartitionKind> kinds = chooseKinds(*disk, finds);
  // A logical one may leave its old entry, which had lost its type, to a primary one in front of it.
  const auto hasToWait = [&](const FoundPartition& find) {
    const MbrTableHolder* mbr = disk->getMbrTableHolder();
    return find.primary && mbr && !findDeletedEntry(*mbr, find.start, find.volumeLength) &&
           std::ranges::none_of(mbr->getEntries(), &MbrTableHolder::Entry::isFree);
  };
  // If all four entries are taken, one of them by the old entry of a logical find, a primary find
  // without an entry of its own is passed over at first. The logical one is queued and may free
  // that entry; the second round then queues the primary one without asking again.
  for (const bool isLastRound : {false, true}) {
    for (std::size_t i = 0; i < finds.size(); ++i) {
      FoundPartition& find = *finds[i];
      if (kinds[i] == PartitionKind::noRoom || isQueued(find)) continue;
      // Both hasToWait and queueFoundPartition read this, so it has to be set before them. The
      // index fits since the finds were sorted before the kinds were chosen.
      find.primary = kinds[i] == PartitionKind::primary;
      if (isLastRound || !hasToWait(find)) queueFoundPartition(find);
    }
  }
}

}  // namespace

/// The engine forgets a disk some time after the system has lost it.
static bool isGone(std::uint64_t number) {
  stddisk* const disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  return !disk || disk->isUnavailable();
}

static void markThoseThatDontFit(std::vector<FoundPartition>& finds) {
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 2);
  for (FoundPartition& find : finds) {
    if (find.state != FoundPartition::found) continue;
    lu_api_set(Do::setOperationDisk, find.disk);
    lu_api_set(Do::setStart, find.start);
    lu_api_set(Do::setLength, find.length);
    // The engine tries the find beside the queued ones with the kinds they have now. Its refusal
    // counts only if other kinds don't make room either.
    if (lastCallFailed() && !fitsWithOtherKinds(find, finds)) find.state = FoundPartition::conflicting;
    // Otherwise the next find's start would be set while this one's length is still in force.
    lu_api_set(Do::setLength, 0);
  }
  lu_api_set(Do::endOperation, 0);
}

void markConflicts(std::vector<FoundPartition>& finds) {
  if (std::ranges::any_of(finds, isQueued)) markThoseThatDontFit(finds);
  for (FoundPartition& find : finds) {
    const auto isInTheWay = [&](const FoundPartition& other) { return isQueued(other) && overlap(find, other); };
    // If neither a partition nor a queued find lies in the way, what is missing is an entry in the
    // table. A disk that is gone looks the same at first, hence the test after this.
    find.lacksEntry = find.state == FoundPartition::conflicting &&
                      find.doubt != FoundPartition::Doubt::overlapsPartition && std::ranges::none_of(finds, isInTheWay);
    find.lacksDisk = find.lacksEntry && isGone(find.disk);
  }
}

bool queueFoundPartition(FoundPartition& find) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, reinterpret_cast<std::uintptr_t>(catalogueTexts[Text::recoveryStep]));
  lu_api_set(Do::selectDisk, find.disk);
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
  lu_api_set(Do::setPrimary, find.primary);
  // Disk, mode and kind have to be set by now, as the result of this call decides whether the find
  // is queued.
  lu_api_set(Do::setStart, find.start);
  const bool failed = lastCallFailed();
  lu_api_set(Do::setTrialMode, 1);
  // Takes back the step begun above. Only queued finds may leave one behind, because
  // unqueueChosenPartitions undoes exactly one for each.
  if (failed) lu_api_undoRedo(false, false, 0);
  find.state = failed ? FoundPartition::conflicting : FoundPartition::queued;
  return !failed;
}

static void apply(std::vector<FoundPartition>& finds, const std::function<bool(const FoundPartition&)>& isChosen,
                  Chooser chooser) {
  std::map<std::uint64_t, Finds> chosen;  // by disk
  for (FoundPartition& find : finds) {
    if (isQueued(find)) chosen[find.disk].push_back(&find);
  }
  // Has to be read before the next loop, which adds disks to the map even if nothing was queued.
  const bool queuesAgain = !chosen.empty();
  for (FoundPartition& find : finds) {
    if (find.state != FoundPartition::found || !isChosen(find)) continue;
    Finds& ofDisk = chosen[find.disk];
    // Queued finds are in the list already and so win over new ones. Among new ones that overlap,
    // the first in finds wins.
    if (std::ranges::none_of(ofDisk, [&](const FoundPartition* other) { return overlap(find, *other); }))
      ofDisk.push_back(&find);
  }
  // The old steps go first, since the kinds of all are chosen anew and an earlier primary one may
  // have to become logical. It needs the states that still say queued.
  if (queuesAgain) unqueueChosenPartitions(finds);
  for (auto& [disk, ofDisk] : chosen) queueTogether(disk, ofDisk, chooser);
  markConflicts(finds);
  // Only now, as a find queued later may still change the row of an earlier one.
  for (FoundPartition& find : finds) {
    if (isQueued(find)) readQueuedPartition(find);
  }
}

bool queueChosenPartitions(std::vector<FoundPartition>& finds) {
  const auto isChosen = [&](const FoundPartition& find) {
    return find.isCertain() && find.rivals.empty() && !isDisputed(find, finds);
  };
  apply(finds, isChosen, Chooser::automatic);
  const auto isSettled = [&](FoundPartition& find) {
    return isQueued(find) || (find.rivals.empty() && (!find.isCertain() || neverFits(find, finds)));
  };
  // Doubtful finds alone are all settled, yet with none queued the answer is false. An empty list
  // gives true.
  return std::ranges::all_of(finds, isSettled) && (finds.empty() || std::ranges::any_of(finds, isQueued));
}

void applyChosenPartitions(std::vector<FoundPartition>& finds,
                           const std::function<bool(const FoundPartition&)>& isChosen) {
  apply(finds, isChosen, Chooser::user);
}

bool tableReplacesForeignBytes(std::uint64_t disk) {
  lu_api_set(Do::selectDisk, disk);
  return lu_api_get(EngineQuery::replacesForeignBytes) != 0;
}

bool isStartUnread(std::uint64_t number) {
  const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  return disk && disk->getLayout().state.isStartUnread;
}

std::uint64_t countUnreadStartBytes(const std::set<std::uint64_t>& disks) {
  std::uint64_t bytes = 0;
  for (const std::uint64_t disk : disks) {
    const stddisk* unread = findDiskByNumber(static_cast<std::uint32_t>(disk));
    if (unread && unread->getLayout().state.mayStartHidePartition())
      bytes += countRenewedSectors(*unread) * unread->sectorSize();
  }
  return bytes;
}

bool becomesGpt(std::uint64_t number) {
  const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  return disk && getStyleToBe(*disk) == layoutGpt;
}

bool isTableCopyElsewhere(std::uint64_t number) {
  // The disk needs no test of its own: becomesGpt is false for one that isn't there.
  return becomesGpt(number) && isGptCopyKeptOffEnd(*findDiskByNumber(static_cast<std::uint32_t>(number)));
}

std::vector<SectorRange> findPlacesLeftOut(std::uint64_t number) {
  stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  const GptTableHolder* gpt = disk ? disk->getLayout().gpt() : nullptr;
  if (!gpt) return {};
  const auto holds = [&](auto&& test) {
    return std::ranges::any_of(gpt->table->slots, [&](const GptSlot& slot) { return slot.inUse && test(slot); });
  };
  // A copy that is surely the disk's last table stood beside that partition before, and both stay as they are.
  const DiskLayout& asRead = disk->getLayout(layoutAsRead);
  const bool isLastTable = asRead.gpt() && !asRead.state.isStrayGpt && !asRead.state.isAssumedGpt;
  const auto isOld = [&](const GptSlot& slot) {
    // The index comes from the slot's address, so the tests must get references into this very
    // table, not copies.
    const auto index = static_cast<std::size_t>(&slot - gpt->table->slots.data());
    const std::vector<GptSlot>& old = asRead.gpt()->table->slots;
    return index < old.size() && old[index].inUse && old[index].first == slot.first && old[index].last == slot.last;
  };
  std::vector<SectorRange> places = partitionsBesideGpt(*disk);
  // A place stays in the list only if an entry of the GPT lies over it, none starts at the same
  // sector, and its start isn't blank.
  std::erase_if(places, [&](const SectorRange& place) {
    const auto isOver = [&](const GptSlot& slot) {
      // The place's end is exclusive, the slot's last sector is not: a slot from 4096 on leaves a
      // place from 2048 to 4096 alone. isOld reads the table as it was found, so isLastTable has
      // to be tested before it.
      return slot.first < place.second && slot.last >= place.first && !(isLastTable && isOld(slot));
    };
    const auto isSame = [&](const GptSlot& slot) { return slot.first == place.first; };
    return !holds(isOver) || holds(isSame) || isBlank(*disk, place.first);
  });
  return places;
}

std::vector<SectorRange> findOldEntries(std::uint64_t number) {
  const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(number));
  const GptTableHolder* gpt = disk ? disk->getLayout().gpt() : nullptr;
  if (!gpt || disk->getLayout().state.origin != TableOrigin::planned) return {};
  const std::vector<GptSlot>& slots = gpt->table->slots;
  const auto hasPartition = [](const GptSlot& slot) { return slot.partition != nullptr; };
  if (std::ranges::none_of(slots, hasPartition) || !becomesGpt(number)) return {};
  std::vector<SectorRange> entries;
  // Entries in use that no partition stands for. One from 2048 to 206847 becomes 2048 and 206848,
  // as callers get an exclusive end.
  for (const GptSlot& slot : slots) {
    const bool isOfWindows =
        slot.type == Fdisk::GptType::microsoftReserved || slot.type == Fdisk::GptType::lostLdmData;  // holds no files
    // What was found after the choice may turn it down, too.
    if (slot.inUse && !slot.partition && !isOfWindows && !isTurnedDown(*disk, slot))
      entries.emplace_back(slot.first, slot.last + 1);
  }
  return entries;
}

void unqueueChosenPartitions(std::vector<FoundPartition>& finds) {
  for (FoundPartition& find : finds) {
    // The steps are only counted, not matched to their finds. So the finds' steps must be the last
    // ones recorded, or something else would be undone.
    if (isQueued(find)) lu_api_undoRedo(false, false, 0);
    if (stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(find.disk)))
      markChosen(*disk, {}, Chooser::automatic);
    // An overlap with a partition in the table remains when the queue is emptied, unlike conflicts
    // with queued finds.
    const bool canBeChosen = find.doubt != FoundPartition::Doubt::overlapsPartition;
    find.state = canBeChosen ? FoundPartition::found : FoundPartition::conflicting;
    find.lacksEntry = find.lacksDisk = false;
  }
  if (finds.empty()) return;
  // A recorded command makes the engine forget what could be done again, and release its locks.
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectPartitionNumber, 0);
  lu_api_set(Do::setTrialMode, 1);
}
