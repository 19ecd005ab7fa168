// The sizes that an NTFS boot sector gives its volume.
#pragma once

#include <optional>

#include "common/rounding.h"
#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

using Common::divideUp;
using Common::roundUp;

/// Attributes, entries of their list and entries of an index all begin at multiples of this.
constexpr std::size_t alignment = 8;

struct Geometry {
  std::uint32_t sectorSize, clusterSectors;
  std::uint64_t clusterCount;
  std::uint32_t recordSize;          // in bytes
  std::uint64_t indexBlockSize = 0;  // in bytes, for new indexes

  std::uint32_t clusterSize() const { return clusterSectors * sectorSize; }
  std::uint64_t sectorsFor(std::uint64_t bytes) const { return divideUp(bytes, sectorSize); }
  std::uint64_t clustersFor(std::uint64_t bytes) const { return divideUp(bytes, clusterSize()); }
  std::uint64_t clustersForBits(std::uint64_t bits) const { return clustersFor(divideUp(bits, 8)); }
};

/// Nothing when the sector begins no NTFS volume with sectors of this size.
std::optional<Geometry> GeometryOf(const BootSector& boot, std::uint32_t sectorSize);
/// How a boot sector states the size of a record or an index block.
std::int8_t RecordSizeByteFromBytes(const Geometry& geometry, std::uint64_t bytes);

}  // namespace resizer::Ntfs
