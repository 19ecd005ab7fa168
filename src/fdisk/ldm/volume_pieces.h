// The pieces of dynamic volumes on a disk whose partition table may be lost.
#pragma once

#include <cstdint>
#include <vector>

#include "fdisk/simple_disk.h"

namespace Fdisk::Ldm {

/// A sub-disk that holds only a part of its volume: as a partition it would be garbage, and cover its neighbours.
struct VolumePiece {
  std::uint64_t start = 0, count = 0;  // in sectors of the disk
  std::uint64_t volumeSize = 0;

  bool operator==(const VolumePiece&) const = default;
};

/// By the database that is left on the disk; none without one. Simple volumes and halves of mirrors are whole.
std::vector<VolumePiece> findVolumePieces(SimpleDisk& disk);

}  // namespace Fdisk::Ldm
