// The used clusters of a volume, counted in smaller units.
#pragma once

#include "resizer/framework/bitmap.h"

namespace resizer::Ntfs {

/// A unit is used when its cluster is. The bitmap outlives the view and doesn't change.
class UnitView {
 public:
  UnitView(const Bitmap& used, std::uint32_t scale) : used_(used), counted_(used), scale_(scale) {}

  std::uint32_t scale() const { return scale_; }
  std::uint64_t size() const { return used_.size() * scale_; }

  std::uint64_t CountUsedUnits(std::uint64_t first, std::uint64_t last) const {
    return usedBefore(last) - usedBefore(first);
  }
  /// From 0, of those from first on; size() when there are fewer.
  std::uint64_t FindNthUsedUnit(std::uint64_t first, std::uint64_t n) const {
    const std::uint64_t rank = usedBefore(first) + n, cluster = counted_.FindNthSet(0, rank / scale_, used_.size());
    return cluster == Bitmap::notFound ? size() : cluster * scale_ + rank % scale_;
  }
  /// All behind the volume are free.
  std::uint64_t FindNthFreeUnit(std::uint64_t first, std::uint64_t n) const {
    const std::uint64_t rank = first - usedBefore(first) + n;
    return counted_.FindNthClear(0, rank / scale_) * scale_ + rank % scale_;
  }

 private:
  std::uint64_t usedBefore(std::uint64_t unit) const {
    return counted_.CountSet(0, unit / scale_) * scale_ + (used_.test(unit / scale_) ? unit % scale_ : 0);
  }

  const Bitmap& used_;
  const CountedBitmap counted_;
  const std::uint32_t scale_;
};

}  // namespace resizer::Ntfs
