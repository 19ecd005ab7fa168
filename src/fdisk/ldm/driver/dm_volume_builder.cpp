#include "fdisk/ldm/driver/dm_volume_builder.h"

#include <future>

namespace Fdisk {

/// Side by side, if the system has threads left: each disk empties a cache of its own.
Common::Error CompositeVolumeSpec::syncMembers() const {
  std::vector<std::future<Common::Error>> results;
  for (const auto& [diskId, disk] : disks) {
    if (disk) results.push_back(std::async([member = disk] { return member->sync(); }));
  }
  Common::Error first;
  for (std::future<Common::Error>& result : results) {
    const Common::Error error = result.get();
    if (first.ok()) first = error;
  }
  return first;
}

}  // namespace Fdisk
