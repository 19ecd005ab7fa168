// Current and saved layouts, and the lists that are built from them.
#include <map>

#include "engine/files/open_partition.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"

// Null gives null. clone answers with an owner of the base type, so the pointer is released and
// owned again as the derived type; the cast counts on an MBR table's clone being one, too.
static std::unique_ptr<MbrTableHolder> cloneTable(const MbrTableHolder* table, stddisk& to) {
  return std::unique_ptr<MbrTableHolder>(table ? static_cast<MbrTableHolder*>(table->clone(&to, nullptr).release())
                                               : nullptr);
}

DiskLayout duplicateLayout(const DiskLayout& source, stddisk& to) {
  DiskLayout copy;
  copy.mbrTable = cloneTable(source.mbrTable.get(), to);
  if (source.main) copy.main = source.main->clone(&to, nullptr);
  copyLayoutState(copy, source);
  return copy;
}

void copyDiskLayout(stddisk& to, unsigned toLayout, const stddisk& from, unsigned fromLayout) {
  const DiskLayout& source = from.getLayout(fromLayout);
  DiskLayout& target = to.getLayout(toLayout);
  if (&source == &target) return;
  DiskLayout copy = duplicateLayout(source, to);
  // The assignment below destroys the old holders. Those of the current layout are the ones in the
  // disk's list, so they have to leave it first. The list isn't rebuilt here: a rescan has to
  // follow, as in revertAllDiskLayouts.
  if (&target == &to.getLayout()) to.releaseHolders();
  target = std::move(copy);
}

void copyLayoutState(DiskLayout& to, const DiskLayout& from) { to.state = from.state; }

// A GPT that is only planned gets another GUID each time.
static Common::Guid diskGuidOf(const DiskLayout& layout) {
  const GptTableHolder* gpt = layout.gpt();
  return gpt && layout.state.origin != TableOrigin::planned ? gpt->table->diskGuid : Common::Guid();
}

// The changed flag takes no part, because refreshDiskLayoutState derives it from this answer.
bool layoutStatesEqual(const DiskLayout& a, const DiskLayout& b) {
  return a.state.style == b.state.style && a.state.coveringType == b.state.coveringType &&
         a.state.signature == b.state.signature && diskGuidOf(a) == diskGuidOf(b);
}

bool isInSavedLayout(const holder& partition) {
  stddisk& disk = *partition.getDisk();
  // Only first sector and length decide. A partition at 2048 that grew from 1000 to 3000 sectors
  // isn't found, nor is one that moved.
  for (HolderEnumerator saved(disk, walkOnly, &disk.getLayout(savedLayout)); saved.next();) {
    const holder& item = *saved.current();
    if (item.isPartition() && item.first == partition.first && item.count == partition.count) return true;
  }
  return false;
}

bool areDiskLayoutsEqual(stddisk& disk) {
  HolderEnumerator current(disk, walkOnly, &disk.getLayout());
  HolderEnumerator saved(disk, walkOnly, &disk.getLayout(savedLayout));
  while (true) {
    const bool more = current.next();
    // Both walks take one step each round, so this also catches a layout that is just the other's
    // beginning: with 3 and 4 items, the fourth round gives false on one side only.
    if (more != saved.next()) return false;
    if (!more) return layoutStatesEqual(disk.getLayout(), disk.getLayout(savedLayout));
    if (!current.isSameItem(saved)) return false;
  }
}

static bool wasRead(const stddisk& disk) {
  return disk.open && !disk.isDynamicVolumeDisk() && disk.getLayout(savedLayout).state.style;
}

void saveAllDiskLayouts() {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    if (disk->open) copyDiskLayout(*disk, savedLayout, *disk, currentLayout);
    if (auto* volumes = dynamic_cast<disk_easy_vol*>(disk)) volumes->saveVolumes();
  }
}

void revertAllDiskLayouts() {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    if (wasRead(*disk)) copyDiskLayout(*disk, currentLayout, *disk, savedLayout);
    if (auto* volumes = dynamic_cast<disk_easy_vol*>(disk)) volumes->restoreVolumes();
  }
  // Lists come last, once all disks are back: the copies released the holders of the current
  // layouts, and letters run on from one disk of a computer to the next.
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    rescanAllDisks(*computer);
  }
}

// Ids are kept by place over the read and handed back to the partitions found at the same places.
// One that starts at 2048 with 4096 sectors keeps both its ids; if it has 4097 sectors now, it
// counts as another.
Common::Error readDiskAgain(stddisk& disk, bool nothingQueued) {
  closePartitionsOf(disk);
  using Place = std::pair<std::uint64_t, std::uint64_t>;
  std::map<Place, std::pair<std::uint32_t, std::uint32_t>> known;  // both ids
  HolderEnumerator before(disk, walkOnly);
  while (const holder* item = before.next() ? before.current() : nullptr) {
    if (item->isPartition()) known.try_emplace({item->first, item->count}, item->getId(), item->getSecondId());
  }

  std::optional<StableHolderIds> apartFromReplays;
  // Left out only when nothing is queued and the disk showed no partition. Otherwise it lives
  // until the function returns, over the read and the handing back of ids.
  if (!nothingQueued || !known.empty()) apartFromReplays.emplace();
  disk.forgetUnreadable();
  Common::Error error = readDiskLayout(disk, false);
  HolderEnumerator after(disk, walkOnly);
  while (holder* item = after.next() ? after.current() : nullptr) {
    const auto same = known.find(Place{item->first, item->count});
    if (!item->isPartition() || same == known.end()) continue;
    item->setId(same->second.first);
    item->setSecondId(same->second.second);
  }
  disk.tableUnread = error.failed();
  return error;
}

static bool hasAlignedPlace(const stddisk& disk) {
  for (unsigned kind = 0; kind < 3; ++kind) {
    for (unsigned unit = 1; unit < 5; ++unit) {
      if (disk.getAlignmentFlag(kind, unit)) return true;
    }
  }
  return false;
}

static void assignLetters(lu_computer& computer) {
  for (holder* item = nextHolder(nullptr, &computer); item; item = nextHolder(item, &computer)) {
    // The sets below the live one start empty. The emulated rules pass over a partition that
    // already has a letter in their set, so an old letter would keep it from getting a new one.
    for (unsigned set = 0; set < liveLetterSet; ++set) item->setLetter(set, noLetter, 0);
  }
  DiskRefList biosDisks;
  listBiosDisks(biosDisks, computer);
  // Declared outside the loop, so the second BIOS disk goes on where the first one ended.
  std::uint8_t cursor0 = 'C', cursor5 = 'C';
  for (stddisk* disk : biosDisks) {
    HolderEnumerator walk(*disk, walkOnly);
    while (walk.next()) walk.assignLetters(cursor0, cursor5);
  }
  assignEmulatedLetterSets(computer, biosDisks);
}

static auto outlineOf(const stddisk& disk) {
  std::vector<std::tuple<std::uint64_t, std::uint64_t, std::uint32_t, std::uint32_t>> outline;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    outline.emplace_back(item->first, item->count, item->getId(), item->getNumber(0));
  }
  return outline;
}

/// Answers whether it changed. The volumes of a pseudo-disk lie in no table that a list could be built from.
static bool buildList(stddisk& disk) {
  if (!disk.open || disk.isDynamicVolumeDisk()) return false;
  const auto before = outlineOf(disk);
  HolderEnumerator walk(disk, 0);
  while (walk.next()) {
  }
  addFreeAreas(disk);
  return outlineOf(disk) != before;
}

static void finishRescan(lu_computer& computer) {
  computer.alignmentAvailable = false;
  for (const stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    computer.alignmentAvailable |= disk->open && hasAlignedPlace(*disk);
  }
  if (!computer.isStatic()) assignLetters(computer);
  rebuildFilteredHolderList();
}

// One disk's new list may shift the letters on others, so the finish is for the whole computer.
// For a disk without a computer it is left out, and the filtered list isn't rebuilt either.
bool rescanDisk(stddisk& disk) {
  const bool hasChanged = buildList(disk);
  if (disk.getComputer()) finishRescan(*disk.getComputer());
  return hasChanged;
}

bool rescanAllDisks(lu_computer& computer) {
  bool hasChanged = false;
  // `|=` evaluates its right side whatever the left one is. With `||` the disks after the first
  // changed one would keep their old lists.
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) hasChanged |= buildList(*disk);
  finishRescan(computer);
  return hasChanged;
}

void refreshDiskLayoutState(stddisk& disk) {
  DiskLayout& layout = disk.getLayout();
  const holder* root = layout.root();
  if (!root) return;
  LayoutState& state = layout.state;
  state.style = dynamic_cast<const GptTableHolder*>(root)  ? layoutGpt
                : dynamic_cast<const RawMetaHolder*>(root) ? layoutRaw
                : root->isRootTable()                      ? layoutMbr
                                                           : layoutUnsupported;
  if (state.style != layoutUnsupported) state.coveringType = state.baseType = 0;
  // Last, because the comparison reads the style and the covering type set above.
  state.changed = !areDiskLayoutsEqual(disk);
}

void clearPendingLetterStates(lu_computer& computer) {
  bool changed = false;
  for (holder* item = nextHolder(nullptr, &computer); item; item = nextHolder(item, &computer)) {
    if (item->isFreeSpace() || !item->pendingLetter) continue;
    // Before the state is cleared, and once for each: the letter's bit is flipped, not set, so a
    // second call would undo the first.
    if (item->pendingLetter == 2) returnHolderLetter(*item);
    item->pendingLetter = 0;
    changed = true;
  }
  if (changed) rescanAllDisks(computer);
}

void completePendingDiskOps() {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    // Stays set after a failure, so that the next call tries again.
    if (disk->pendingOperation) disk->pendingOperation = disk->transfer(IoOp::Invalidate, 0, nullptr, 0).failed();
  }
}
