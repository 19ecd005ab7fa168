/*
 * Matches the volumes that the system shows now with the partitions and composite volumes of the
 * model. refresh() has match() go through the volume numbers: known volumes get their letter
 * checked, new ones are gathered in newVolumes_. The partitions without a volume are listed only
 * after that, since match() may detach more of them, and place() then ties new volumes to them by
 * disk and start. What is still bare at the end gets an empty handler. The maps are filled along
 * the way, so an object serves for one refresh().
 */
#include "engine/local/native_volumes_refresher.h"

#include <algorithm>

#include "common/trace.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"

using Common::Error;

void nameDisksByModel(lu_computer& computer, std::span<VolumeExtent> extents) {
  for (VolumeExtent& extent : extents) {
    // The system's number is cleared as it is read, so a second call on the same extents would
    // look up 0.
    extent.diskId = getDiskNumber(findDiskBySystemNumber(&computer, std::exchange(extent.systemNumber, 0)));
  }
}

static bool isStillThere(vol_handler& handler) {
  std::uint32_t flags = 0;
  return handler.getVolumeFlags(flags).ok();
}

std::vector<holder*> NativeVolumesRefresher::findPartitions(const std::function<bool(const holder&)>& accept) const {
  // Gathered before anything is changed, so that callers can attach and detach handlers without
  // disturbing the walk. Disks that aren't open are left out.
  std::vector<holder*> found;
  for (stddisk* disk = computer_.firstDisk; disk; disk = disk->next) {
    if (!disk->open) continue;
    HolderEnumerator walk(*disk, walkOnly, &disk->getLayout(layoutAsRead));
    while (walk.next()) {
      if (walk.current()->isPartition() && accept(*walk.current())) found.push_back(walk.current());
    }
  }
  return found;
}

bool NativeVolumesRefresher::refresh() {
  refreshFreeLetters();
  std::uint32_t count = 0;
  if (const Error error = computer_.getVolumeCount(count); error.failed()) {
    traceText(3, error);
    return changed_;
  }
  const auto isUnnumbered = [](const holder& item) { return item.volume && item.volume->getVolumeNumber() == 0; };
  // match() counts from 1, so 0 is no volume of the system, as with the empty handlers that an
  // earlier pass gave out. Once detached, their partitions can take a real volume.
  for (holder* partition : findPartitions(isUnnumbered)) partition->detachVolumeHandler();
  // A number left behind here would keep match() from adding a new volume that has taken it over.
  std::erase_if(computer_.unattached, [](const auto& entry) { return !isStillThere(*entry.second); });
  for (holder* partition : findPartitions([](const holder& item) { return item.volume != nullptr; })) {
    numbered_.try_emplace(partition->volume->getVolumeNumber(), partition);
  }
  for (std::uint32_t volume = 1; volume <= count; ++volume) match(volume);
  for (stddisk* disk = computer_.firstDisk; disk; disk = disk->next) disk->usedAndLost.clear();
  for (holder* partition : findPartitions([](const holder& item) { return !item.volume; })) {
    bare_.emplace(std::pair(partition->disk, partition->first), partition);
  }
  for (const NewVolumeItem& item : newVolumes_) place(item);

  // What the system doesn't show can be worked on without a lock.
  for (holder* partition : findPartitions([](const holder& item) { return !item.volume; })) {
    const VolHandlerPtr empty = computer_.createVolumeHandler();
    traceText(3, empty->releaseLocks(volumeLockWrite));
    partition->setVolumeHandler(empty.get());
  }
  return changed_;
}

// Letters.

void NativeVolumesRefresher::refreshFreeLetters() {
  std::uint32_t fromA = 0;
  traceText(3, computer_.getFreeLetters(fromA));
  // Bit 0 now stands for C, while A and B fall away: with C, D and E free, 0x1C becomes 7. An
  // unchanged mask leaves workingFreeLetters alone.
  const std::uint32_t fromC = fromA >> ('C' - 'A');
  if (fromC == computer_.savedFreeLetters) return;
  computer_.savedFreeLetters = computer_.workingFreeLetters = fromC;
  changed_ = true;
}

void NativeVolumesRefresher::refreshLetter(holder& partition) {
  std::uint8_t letter = 0;
  traceText(3, partition.volume->getDriveLetter(letter));
  if (!isDriveLetter(letter)) letter = noLetter;
  if (letter == partition.getLiveLetter()) return;
  partition.setLiveLetter(letter);
  changed_ = true;
}

// Which volumes are new.

/// Among the volumes of pseudo-disks, which lie in no table.
static holder* findCompositeHolder(lu_computer& computer, std::uint32_t volume) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    for (holder* item = disk->isDynamicVolumeDisk() ? disk->holders.head : nullptr; item; item = item->link.next) {
      if (item->volume && item->volume->getVolumeNumber() == volume) return item;
    }
  }
  return nullptr;
}

void NativeVolumesRefresher::match(std::uint32_t volume) {
  VolHandlerPtr handler;
  traceText(3, computer_.openVolume(volume, handler));
  const auto known = numbered_.find(volume);
  holder* partition = known == numbered_.end() ? findCompositeHolder(computer_, volume) : known->second;
  // The partition keeps its old handler as long as that still answers; the one just opened is
  // dropped.
  if (partition && handler && isStillThere(*partition->volume)) return refreshLetter(*partition);
  if (partition) {
    partition->detachVolumeHandler();
    changed_ = true;
  }
  if (handler && !computer_.unattached.contains(volume)) addNewVolume(std::move(handler));
}

static bool haveSameId(vol_handler& one, vol_handler& other) {
  Common::Guid first, second;
  // An id that can't be read doesn't tell the two apart; kind and extents then decide.
  return one.getUniqueIdTail(first).failed() || other.getUniqueIdTail(second).failed() || first == second;
}

static bool hasPath(vol_handler& handler) {
  Common::WString path;
  traceText(3, handler.getPathName(path));
  return !path.empty();
}

/// Of a volume that the system shows twice, the one with a path counts.
void NativeVolumesRefresher::addNewVolume(VolHandlerPtr handler) {
  NewVolumeItem item{std::move(handler)};
  traceText(1, item.handler->getExtents(item.extents, item.kind));
  if (item.kind == layoutGpt) item.kind = 0;
  // Both sides still carry the system's disk numbers here, as place() renames only a copy later. A
  // kind of 0 agrees with any other.
  const auto twin = std::ranges::find_if(newVolumes_, [&](const NewVolumeItem& other) {
    return (!item.kind || !other.kind || item.kind == other.kind) && sameExtentSet(item.extents, other.extents) &&
           haveSameId(*item.handler, *other.handler);
  });
  if (twin == newVolumes_.end()) return newVolumes_.push_back(std::move(item));
  if (!hasPath(*twin->handler) && hasPath(*item.handler)) std::swap(*twin, item);
  // The one that lost is kept by its number, so that match() doesn't take it for new in the next
  // pass.
  computer_.unattached[item.handler->getVolumeNumber()] = item.handler;
}

// Where they belong.

static constexpr std::uint32_t dynamicDisk = 0x42, belowIsGpt = 0xEE;

/// Only what nobody uses can be locked.
static void noteIfUsed(vol_handler& handler, const VolumeExtent& extent, stddisk& disk) {
  if (handler.lockVolumeMode1().failed()) disk.usedAndLost.push_back(extent);
  traceText(3, handler.unlockVolume());
}

void NativeVolumesRefresher::place(const NewVolumeItem& found) {
  NewVolumeItem item = found;
  nameDisksByModel(computer_, item.extents);
  const stddisk* firstOfComposite = nullptr;
  for (const VolumeExtent& extent : item.extents) {
    stddisk* disk = findDiskByNumber(extent.diskId);
    if (!disk) continue;
    // A kind, or a disk of type 0x42, makes the volume composite. Otherwise a single extent is
    // tied to a partition, while several are tied to nothing and only count as a change.
    if (item.kind || disk->getCoveringType() == dynamicDisk) {
      if (!firstOfComposite) firstOfComposite = disk;
      if (computer_.compositeFlag) noteIfUsed(*item.handler, extent, *disk);
    } else if (item.extents.size() == 1) {
      tieToPartition(*item.handler, extent, *disk);
    } else {
      changed_ = true;
    }
  }
  // A kind is enough even when the model has none of the disks; firstOfComposite is null then.
  if (computer_.compositeFlag && (firstOfComposite || item.kind)) tieToComposite(item, firstOfComposite);
}

void NativeVolumesRefresher::tieToPartition(vol_handler& handler, const VolumeExtent& extent, stddisk& disk) {
  changed_ = true;
  // Taken out of the map, so that a second volume with the same start can't get the same
  // partition. The length isn't compared.
  const auto found = bare_.extract(std::pair(&disk, extent.first));
  holder* partition = found ? found.mapped() : nullptr;
  if (!partition) return noteIfUsed(handler, extent, disk);
  placeVolumeHandler(handler, &disk, extent.first, extent.count);
  partition->setVolumeHandler(&handler);
  refreshLetter(*partition);
}

void NativeVolumesRefresher::tieToComposite(const NewVolumeItem& item, const stddisk* firstDisk) {
  vol_handler& handler = *item.handler;
  placeVolumeHandlerWhole(handler, firstDisk, item.kind == layoutComposite);
  Common::Guid id;
  traceText(3, handler.getUniqueIdTail(id));
  for (stddisk* disk = computer_.firstDisk; disk; disk = disk->next) {
    if (!disk->isDynamicVolumeDisk()) continue;
    if (holder* known = findMatchingHolder(disk->holders, id, item.extents, item.kind, handler.getOwnerId())) {
      // Dynamic volumes are put together here, also where the system can do it.
      if (!known->givesUpHandler()) known->setVolumeHandler(&handler);
      changed_ = true;
      return;
    }
  }
  // A single extent from sector 1 on a disk of base type 0xEE is the protective entry around a
  // GPT, so no holder is made for it.
  const bool isProtectiveEntry =
      item.extents.size() == 1 && item.extents[0].first == 1 && firstDisk && firstDisk->getBaseType() == belowIsGpt;
  stddisk* pseudoDisk = isProtectiveEntry ? nullptr : computer_.findDiskOfVolume(handler);
  if (!pseudoDisk) return;
  holderListAppend(pseudoDisk->holders,
                   std::make_unique<holder_easy_vol>(pseudoDisk, item.extents, &handler, item.kind));
  changed_ = true;
}
