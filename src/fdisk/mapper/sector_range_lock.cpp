/*
 * Keeps the held ranges in a map from first to last sector, and makes a caller wait while its
 * range meets one of them.
 */
#include "fdisk/mapper/sector_range_lock.h"

#include <algorithm>

namespace Fdisk::DM {

void SectorRangeLock::lock(std::uint64_t first, std::uint64_t count) {
  const std::uint64_t last = first + std::min(count - 1, ~first);
  std::unique_lock guard(mutex_);
  released_.wait(guard, [&] {
    // Held ranges don't overlap, so only the last one that starts by our end can reach into ours.
    const auto behind = held_.upper_bound(last);
    return behind == held_.begin() || std::prev(behind)->second < first;
  });
  held_[first] = last;
}

void SectorRangeLock::unlock(std::uint64_t first) {
  const std::scoped_lock guard(mutex_);
  held_.erase(first);
  released_.notify_all();
}

}  // namespace Fdisk::DM
