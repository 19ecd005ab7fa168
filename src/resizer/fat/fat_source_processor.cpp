/*
 * Turns the places of first blocks into cluster numbers, and counts the clusters needed at each
 * cluster size.
 */
#include "resizer/fat/fat_source_processor.h"

#include "resizer/fat/geometry.h"

namespace resizer::Fat {

std::uint32_t BlockMap::clusterOf(std::uint64_t index) const {
  const std::int64_t position = positions[offset + index];
  if (position < 0) throw internalError("invalid value in block map");
  return static_cast<std::uint32_t>(position) + Geometry::firstCluster;
}

ClusterNeeds ClusterNeeds::of(std::uint64_t sectors) {
  ClusterNeeds needs;
  for (std::uint64_t& count : needs.counts) {
    count = sectors;
    // Rounds up, so 5 sectors need 5, 3, 2, and then 1 cluster at each larger size.
    sectors = (sectors + 1) / 2;
  }
  return needs;
}

ClusterNeeds& ClusterNeeds::operator+=(const ClusterNeeds& other) {
  for (std::size_t i = 0; i < counts.size(); ++i) counts[i] += other.counts[i];
  return *this;
}

ClusterNeeds& ClusterNeeds::operator-=(const ClusterNeeds& other) {
  // Stops at 0, where an unsigned count would wrap around.
  for (std::size_t i = 0; i < counts.size(); ++i) counts[i] -= std::min(counts[i], other.counts[i]);
  return *this;
}

}  // namespace resizer::Fat
