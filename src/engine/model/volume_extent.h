// A run of sectors that belongs to a volume.
#pragma once

#include <cstdint>

struct VolumeExtent {
  std::uint32_t diskId = 0;        // the model's number of the disk; 0 until it is known
  std::uint32_t systemNumber = 0;  // the system's number of the disk; 0 once diskId is set
  std::uint64_t first = 0;
  std::uint64_t count = 0;
};
static_assert(sizeof(VolumeExtent) == 24);
