#include "engine/planning/kept_layout.h"

#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"

KeptLayout::KeptLayout(stddisk& disk)
    : disk_(disk.getNumber()), plannedStyle_(disk.plannedStyle), nextHolderId_(holderIds().rewindableNext) {
  disk.releaseHolders();
  DiskLayout copy = duplicateLayout(disk.getLayout(0), disk);
  layout_ = std::exchange(disk.getLayout(0), std::move(copy));
  rescanDisk(disk);
}

void KeptLayout::restore() {
  stddisk* disk = findDiskByNumber(disk_);
  if (!disk) return;
  disk->releaseHolders();
  disk->getLayout(0) = std::move(layout_);
  disk->plannedStyle = plannedStyle_;
  holderIds().rewindableNext = nextHolderId_;
  rescanDisk(*disk);
}
