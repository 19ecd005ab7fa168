#include "engine/local/win_disk_easy_vol.h"

#include <thread>

#include "engine/local/local_failure.h"
#include "engine/local/native_volumes_refresher.h"
#include "engine/model/holders.h"

using Common::Error;

static bool isVolumeOf(const holder& volumeHolder, lu_computer& computer, vol_handler& handler) {
  Common::Guid id;
  std::vector<VolumeExtent> extents;
  std::uint32_t kind = 0;
  if (handler.getUniqueIdTail(id).failed() || handler.getExtents(extents, kind).failed()) return false;
  nameDisksByModel(computer, extents);
  return holderMatchesVolume(volumeHolder, &id, extents);
}

Error win_disk_easy_vol::matchSystemVolume(holder& volumeHolder) {
  constexpr int looks = 40;
  for (int look = 0; computer_ && look < looks; ++look) {
    std::uint32_t count = 0;
    if (Error error = computer_->getVolumeCount(count); error.failed()) return error;
    for (std::uint32_t volume = 1; volume <= count; ++volume) {
      VolHandlerPtr handler;
      if (computer_->openVolume(volume, handler).failed() || !handler) continue;
      if (!isVolumeOf(volumeHolder, *computer_, *handler)) continue;
      volumeHolder.setVolumeHandler(handler.get());
      return {};
    }
    std::this_thread::sleep_for(pauseBetweenLooks);
  }
  return fail({0x100156});
}
