// The free runs of a volume's blocks, by place and by length.
#pragma once

#include <map>
#include <set>

#include "fsdrivers/hfsplus/allocation/area_limits.h"

namespace hfsplus {

class Bitmap {
 public:
  std::uint32_t freeCount() const { return freeCount_; }
  /// The first free block from there on, with those that follow it; empty for none.
  Area GetFirstFreeRun(std::uint32_t from = 0) const;
  /// The first free blocks within the area; empty for none.
  Area GetFirstFreeRunInArea(Area area) const { return Area::Intersect(GetFirstFreeRun(area.first), area); }
  /// The run that begins at the place, else the first behind it if that has enough, else the smallest that has, else
  /// the largest. Runs below the least length are passed over.
  Area SearchFree(std::uint32_t wanted, std::uint32_t place, std::uint32_t least) const;
  bool holdsFree(Area area) const { return !GetFirstFreeRunInArea(area).isEmpty(); }

  // Both throw FileCorrupt where any block is so already.
  void MarkUsed(Area area);
  void MarkFree(Area area);

 private:
  void insert(Area run);
  void erase(Area run);
  /// The whole run; empty for a used block.
  Area runAround(std::uint32_t block) const;

  std::map<std::uint32_t, std::uint32_t> byPlace_;              // to their lengths
  std::set<std::pair<std::uint32_t, std::uint32_t>> byLength_;  // with their places
  std::uint32_t freeCount_ = 0;
};

}  // namespace hfsplus
