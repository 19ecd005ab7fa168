#include "engine/local/native_volumes_refresher.h"

#include "common/trace.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"

holder* NativeVolumesRefresher::findPartition(const std::function<bool(const holder&)>& accept,
                                              const stddisk* only) const {
  for (stddisk* disk = computer_.firstDisk; disk; disk = disk->next) {
    if (!disk->open || (only && disk != only)) continue;
    HolderEnumerator walk(*disk, walkOnly, &disk->getLayout(2));
    while (walk.next()) {
      if (walk.current()->isPartition() && accept(*walk.current())) return walk.current();
    }
  }
  return nullptr;
}

void NativeVolumesRefresher::refresh() {
  std::uint32_t count = 0;
  if (const Common::Error error = computer_.getVolumeCount(count); error.failed()) return traceText(3, error);
  const auto isUnnumbered = [](const holder& item) { return item.volume && item.volume->getVolumeNumber() == 0; };
  while (holder* partition = findPartition(isUnnumbered)) partition->detachVolumeHandler();
  for (std::uint32_t volume = 1; volume <= count; ++volume) match(volume);
  for (stddisk* disk = computer_.firstDisk; disk; disk = disk->next) disk->usedAndLost.clear();
  for (const VolHandlerPtr& handler : newVolumes_) place(*handler);

  // What the system doesn't show can be worked on without a lock.
  while (holder* partition = findPartition([](const holder& item) { return !item.volume; })) {
    const VolHandlerPtr empty = computer_.createVolumeHandler();
    traceText(3, empty->releaseLocks(volumeLockWrite));
    partition->setVolumeHandler(empty.get());
  }
}

void NativeVolumesRefresher::match(std::uint32_t volume) {
  VolHandlerPtr handler;
  if (const Common::Error error = computer_.openVolume(volume, handler); error.failed()) traceText(3, error);
  holder* partition =
      findPartition([&](const holder& item) { return item.volume && item.volume->getVolumeNumber() == volume; });
  std::uint32_t flags = 0;
  if (partition && handler && partition->volume->getVolumeFlags(flags).ok()) return;
  if (partition) partition->detachVolumeHandler();
  if (handler) newVolumes_.push_back(std::move(handler));
}

void NativeVolumesRefresher::place(vol_handler& handler) const {
  std::vector<VolumeExtent> extents;
  std::uint32_t kind = 0;
  if (const Common::Error error = handler.getExtents(extents, kind); error.failed()) return traceText(1, error);
  if (extents.size() != 1) return;
  const VolumeExtent& extent = extents.front();
  stddisk* disk = findDiskBySystemNumber(&computer_, extent.systemNumber);
  if (!disk) return;
  holder* partition =
      findPartition([&](const holder& item) { return !item.volume && item.first == extent.first; }, disk);
  if (!partition) {
    // Only what nobody uses can be locked.
    if (handler.lockVolumeMode1().failed()) disk->usedAndLost.push_back(extent);
    return traceText(3, handler.unlockVolume());
  }
  placeVolumeHandler(handler, disk, extent.first, extent.count);
  partition->setVolumeHandler(&handler);
}
