/*
 * Answers questions about holders across all disks. Searches by id or serial number run either
 * over the disks' flat lists, free areas included, or over a HolderEnumerator walk, which leaves
 * them out; the first match wins. Volumes are matched by their extents, plus GUID, table style and
 * owner where the caller gives them. The filtered list is shared state: setHolderFilter only notes
 * the filter, and the list changes at the next rebuildFilteredHolderList.
 */
#include "engine/model/holders.h"

#include <algorithm>

#include "common/error_codes.h"
#include "common/file_object.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/vol_handler.h"

template <class Accepts>
static holder* findHolder(Accepts accepts) {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    for (holder* item = disk->holders.head; item; item = item->link.next) {
      if (accepts(item)) return item;
    }
  }
  return nullptr;
}

template <class Accepts>
static holder* findEnumerated(Accepts accepts) {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    // walkOnly keeps the flat list as it is; a rebuild would delete the holders of free areas, to
    // which callers may still point.
    HolderEnumerator walk(*disk, walkOnly);
    while (walk.next()) {
      if (accepts(walk.current())) return walk.current();
    }
  }
  return nullptr;
}

holder* findHolderById(std::uint32_t id) {
  return id ? findHolder([id](const holder* item) { return item->getId() == id; }) : nullptr;
}

holder* findPartitionHolderById(std::uint32_t id) {
  holder* listed = findHolderById(id);
  // A volume on such a disk is taken from the flat list; for everything else the tables decide, so
  // the id of a free area gives null.
  if (listed && listed->isPartition() && listed->getDisk()->isDynamicVolumeDisk()) return listed;
  return id ? findEnumerated([id](const holder* item) { return item->getId() == id; }) : nullptr;
}

holder* findLiveHolder(std::uint64_t serial) {
  return findHolder([serial](const holder* item) { return item->serial == serial; });
}

holder* findEnumeratedHolder(std::uint64_t serial) {
  return findEnumerated([serial](const holder* item) { return item->serial == serial; });
}

holder* findHolderByLetterInSet(lu_computer& computer, std::uint8_t letter, unsigned set) {
  holder* item = nextHolder(nullptr, &computer);
  while (item && !(item->isPartition() && item->getLetter(set) == letter)) item = nextHolder(item, &computer);
  return item;
}

static bool sameExtent(const VolumeExtent& a, const VolumeExtent& b) {
  // An id of 0 is unknown: ids 3 and 0 are compared by system number instead, ids 3 and 4 differ
  // at once.
  const bool sameDisk = a.diskId && b.diskId ? a.diskId == b.diskId : a.systemNumber == b.systemNumber;
  return sameDisk && a.first == b.first && a.count == b.count;
}

bool sameExtentSet(std::span<const VolumeExtent> a, std::span<const VolumeExtent> b) {
  // Repeats count: A, A, B doesn't match A, B, B. Two empty sets match.
  return std::ranges::is_permutation(a, b, sameExtent);
}

bool holderMatchesVolume(const holder& candidate, const Common::Guid* volume, std::span<const VolumeExtent> extents) {
  if (candidate.isFreeSpace()) return false;
  // Without a GUID, or with a zero one, the extents alone decide.
  if (volume && !volume->isZero()) {
    const Common::Guid* own = candidate.getGuid();
    if (!own || *own != *volume) return false;
  }
  return sameExtentSet(candidate.getExtents(), extents);
}

holder* findMatchingHolder(HolderList& list, const Common::Guid& volume, std::span<const VolumeExtent> extents,
                           std::uint32_t kind, std::uint32_t ownerId) {
  // Style 0 and GPT go with any kind, on either side; two other styles must be equal.
  const auto isOpen = [](std::uint32_t value) { return value == 0 || value == layoutGpt; };
  for (holder* item = list.head; item; item = item->link.next) {
    const std::uint32_t style = item->getDisk() ? item->getDisk()->getLayoutStyle() : 0;
    const bool sameKind = style == kind || isOpen(style) || isOpen(kind);
    if (!sameKind || !holderMatchesVolume(*item, &volume, extents)) continue;
    const std::uint32_t owner = item->volume ? item->volume->getOwnerId() : 0;
    if (owner == 0 || owner == ownerId) return item;
  }
  return nullptr;
}

void getHolderExtent(const holder& item, std::uint64_t& first, std::uint64_t& count) {
  first = item.first;
  count = item.count;
  const holder* table = item.parent;
  // The parent of a logical partition is a table that has a parent itself. With the table at 2048
  // and the partition at 4096 for 1000 sectors, the result is 2048 and 3048, so the end stays at
  // 5096.
  const bool isLogical = table && table->parent && !item.isContainer();
  if (!isLogical || table->first >= first) return;
  count += first - table->first;
  first = table->first;
}

bool rangesOverlap(std::uint64_t first, std::uint64_t count, std::uint64_t first2, std::uint64_t count2) {
  // Subtracting the smaller start avoids a sum that could overflow. 10 for 5 and 15 for 5 only
  // touch: 5 < 5 fails. An empty range overlaps nothing.
  return first < first2 ? first2 - first < count && count2 : first - first2 < count2 && count;
}

std::unique_ptr<holder> detachOverlappingSavedHolder(stddisk& disk, std::uint64_t first, std::uint64_t count) {
  for (holder* item = disk.savedHolders.head; item; item = item->link.next) {
    // The walk must end here, as removal empties the item's link.
    if (rangesOverlap(item->first, item->count, first, count)) return holderListRemove(disk.savedHolders, item);
  }
  return nullptr;
}

// Not a copy: the filter must live until it is replaced or set to null.
static const HolderFilter* holderFilter = nullptr;
// Plain pointers, so the list has to be rebuilt after holders were deleted and before it is read.
static std::vector<holder*> filteredHolders;

void setHolderFilter(const HolderFilter* filter) { holderFilter = filter; }
const std::vector<holder*>& getFilteredHolderList() { return filteredHolders; }

static bool passes(const HolderFilter& filter, const holder& item) {
  if (filter.computerNumber && getHolderComputerNumber(&item) != filter.computerNumber) return false;
  if (filter.diskNumber && getHolderDiskNumber(&item) != filter.diskNumber) return false;
  if (item.isFreeSpace()) return !filter.skipFreeSpace;
  return item.isPartition() || filter.includeAll;
}

void rebuildFilteredHolderList() {
  filteredHolders.clear();
  if (!holderFilter) return;
  const HolderFilter& filter = *holderFilter;
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (passes(filter, *item)) filteredHolders.push_back(item);
  }
  constexpr std::uint32_t byLetterOrNumber = 1, byPlace = 3;
  if (filter.sortMode == byPlace) {
    std::ranges::stable_sort(filteredHolders, {},
                             [](const holder* item) { return std::pair(getHolderDiskNumber(item), item->first); });
  } else if (filter.sortMode == byLetterOrNumber) {
    std::ranges::stable_sort(filteredHolders, {}, [&](const holder* item) -> std::uint32_t {
      return filter.byNumber ? item->getNumber(filter.numberingScheme) : item->getLetter(filter.letterSet);
    });
  }
  // This turns ties round too: holders with equal keys end up against the model's order.
  if (filter.descending) std::ranges::reverse(filteredHolders);
}

holder* resolveHolderReference(file_object& object) {
  // Noted first, so that only an error of this request is taken away and an earlier one stays.
  const bool wasSound = !object.hasError();
  HolderRequest request;
  object.control(request);
  // That it lies on no partition is no fault of the object.
  if (wasSound) std::ignore = object.takeError();
  if (request.holderId != 0 || !getLocalComputer()) return findHolderById(request.holderId);

  // A file of the running system knows only the device that it lies on.
  VolHandlerPtr volume;
  if (getLocalComputer()->findVolumeOfLocation(request.location, request.position, volume).failed() || !volume) {
    return nullptr;
  }
  return findHolder(
      [&](const holder* item) { return item->volume && item->volume->getVolumeNumber() == volume->getVolumeNumber(); });
}

void setHolderUserData(holder& item, boost::shared_ptr<user_holder_data> data) { item.setUserData(std::move(data)); }

std::uint32_t getEffectiveHolderLevel(const holder& item) {
  // Level 1 on a disk of level 2 gives 2, but a holder of 3 or more gives 0 whatever its disk has.
  if (item.level >= 3) return 0;
  return item.getDisk() ? std::max(item.level, item.getDisk()->level) : item.level;
}

std::uint32_t getHolderVolumeInfoWord(const holder& item) {
  std::uint32_t word = 0;
  return item.volume && item.volume->getInfoWord(word).ok() ? word : 0;
}

Common::WString getHolderVolumeName(const holder& item) {
  Common::WString name;
  return item.volume && item.volume->getName(name).ok() ? name : Common::WString();
}

bool areHolderMemberDisksReady(const holder& item) {
  if (item.volume && !item.volume->isWritable()) return false;
  // A member disk that isn't found counts as not ready; with no extents this part is true.
  return std::ranges::all_of(item.getExtents(), [](const VolumeExtent& extent) {
    const stddisk* disk = findDiskByNumber(extent.diskId);
    return disk && disk->isWritable();
  });
}

Fdisk::SimpleDisk* mediumOf(const holder& item) {
  stddisk* disk = item.getDisk();
  return disk && disk->isDynamicVolumeDisk() ? static_cast<Fdisk::SimpleDisk*>(item.volume.get()) : disk;
}

Common::Error callComputerForHolder(holder& item, std::vector<FirmwareBootEntryRecord>& entries) {
  // entries stays untouched when the disk or the computer is missing.
  if (!item.getDisk()) return Common::ErrorRecord::create(Common::ErrorCode::noDisk);
  lu_computer* computer = item.getDisk()->getComputer();
  if (!computer) return Common::ErrorRecord::create(Common::ErrorCode::noComputer);
  return computer->getFirmwareBootEntries(item, entries);
}
