// The sizes that an NTFS boot sector gives its volume.
#pragma once

#include <optional>

#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

struct Geometry {
  std::uint32_t sectorSize, clusterSectors;
  std::uint64_t clusterCount;
  std::uint32_t recordSize;          // in bytes
  std::uint64_t indexBlockSize = 0;  // in bytes, for new indexes

  std::uint32_t clusterSize() const { return clusterSectors * sectorSize; }
};

/// Nothing when the sector begins no NTFS volume with sectors of this size.
std::optional<Geometry> GeometryOf(const BootSector& boot, std::uint32_t sectorSize);

}  // namespace resizer::Ntfs
