// Which part of which file a sector of a volume holds.
#pragma once

#include <cstdint>

namespace resizer {

/// In bytes.
struct FilePlace {
  std::uint64_t offset = 0;
  std::uint64_t fileSize = 0;  // 0: it is in none, or only in one that can't hold a volume
  bool isInDiskImage = false;
};

}  // namespace resizer
