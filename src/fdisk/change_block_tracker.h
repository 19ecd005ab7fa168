// Which sectors of a volume were written to since an earlier moment.
#pragma once

#include <cstdint>
#include <vector>

#include "common/error.h"

namespace Fdisk {

struct SectorExtent {
  std::uint64_t first = 0, count = 0;

  bool operator==(const SectorExtent&) const = default;
};

class ChangeBlockTracker {
 public:
  virtual ~ChangeBlockTracker() = default;
  /// Names this moment, in a text that stays until the next call. Null when changes aren't noted.
  virtual const char* getTrackingId() = 0;
  /// Those of the range that changed since the baseline, a tracking id of before. Null or empty: since ever.
  [[nodiscard]] virtual Common::Error getChangedExtents(const char* baseline, SectorExtent range,
                                                        std::vector<SectorExtent>& changed) = 0;
};

}  // namespace Fdisk
