/*
 * Lets a disk be changed on trial and then brought back. A KeptLayout takes the original layout or
 * volumes away and leaves the disk a copy; restore throws away what the disk has by then and moves
 * the originals back, so it works once per object. keepLayouts and restoreLayouts do this for
 * several disks.
 */
#include "engine/planning/kept_layout.h"

#include <set>

#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"

KeptLayout::KeptLayout(stddisk& disk)
    : disk_(disk.getNumber()), plannedStyle_(disk.plannedStyle), nextHolderId_(holderIds().rewindableNext) {
  if (disk.isDynamicVolumeDisk()) {
    while (disk.holders.head) volumes_.push_back(holderListRemove(disk.holders, disk.holders.head));
    for (const auto& volume : volumes_) holderListAppend(disk.holders, volume->clone(&disk, nullptr));
    rebuildFilteredHolderList();
    return;
  }
  disk.releaseHolders();
  DiskLayout copy = duplicateLayout(disk.getLayout(), disk);
  layout_ = std::exchange(disk.getLayout(), std::move(copy));
  rescanDisk(disk);
}

void KeptLayout::restore() {
  stddisk* disk = findDiskByNumber(disk_);
  if (!disk) return;
  disk->releaseHolders();
  // Set back before the rescan, so that ids drawn there continue from the old count.
  holderIds().rewindableNext = nextHolderId_;
  for (auto& volume : volumes_) holderListAppend(disk->holders, std::move(volume));
  if (disk->isDynamicVolumeDisk()) return rebuildFilteredHolderList();
  disk->getLayout() = std::move(layout_);
  disk->plannedStyle = plannedStyle_;
  rescanDisk(*disk);
}

void keepLayouts(std::vector<KeptLayout>& kept, stddisk& disk, const std::vector<std::uint32_t>& partitions) {
  // A set, because a disk kept twice would have its copy kept the second time, and restoring in
  // order would end with that copy instead of the original.
  std::set<stddisk*> disks = {&disk};
  for (const std::uint32_t id : partitions) {
    if (const holder* partition = id ? findHolderById(id) : nullptr) disks.insert(partition->getDisk());
  }
  for (stddisk* each : disks) kept.emplace_back(*each);
}

void restoreLayouts(std::vector<KeptLayout>& kept) {
  for (KeptLayout& layout : kept) layout.restore();
  kept.clear();
}
