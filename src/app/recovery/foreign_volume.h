// A lost volume of a kind that can't be restored. It is still somebody's: the search notes it only to keep off it.
#pragma once

#include <cstdint>

#include "common/text.h"

struct ForeignVolume {
  std::uint64_t disk = 0, start = 0, length = 0;
  bool tellsLength = false;  // else it counts as far as the next sound find
  std::uint32_t sectorSize = 512;
  Common::WString kind;  // "LUKS", "Btrfs"
  Common::WString diskName;
};
