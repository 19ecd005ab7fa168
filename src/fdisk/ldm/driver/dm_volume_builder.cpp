#include "fdisk/ldm/driver/dm_volume_builder.h"

namespace Fdisk {

Common::Error CompositeVolumeSpec::syncMembers() const {
  Common::Error first;
  for (const auto& [diskId, disk] : disks) {
    const Common::Error error = disk ? disk->sync() : Common::Error();
    if (first.ok()) first = error;
  }
  return first;
}

}  // namespace Fdisk
