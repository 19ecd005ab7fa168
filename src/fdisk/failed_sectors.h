// What a disk that meets damaged sectors and whoever writes to it tell each other.
#pragma once

#include <atomic>
#include <string_view>

#include "common/error.h"

namespace Fdisk {

/// Of a failed write: the user wanted to go on without the sectors that can't be written, and all others are.
inline constexpr std::string_view restIsWrittenField = "restIsWritten";
inline bool isRestWritten(const Common::Error& error) { return error.field(restIsWrittenField); }

/// As long as one of these lives, a volume is half changed, and nothing but the end of the operation makes it whole. At
/// damaged sectors it goes on then, also when the user would rather cancel.
class NoWayBack {
 public:
  NoWayBack() { ++count_; }
  ~NoWayBack() { --count_; }
  NoWayBack(const NoWayBack&) = delete;
  NoWayBack& operator=(const NoWayBack&) = delete;

  static bool isReached() { return count_ != 0; }

 private:
  static inline std::atomic<unsigned> count_{0};
};

}  // namespace Fdisk
