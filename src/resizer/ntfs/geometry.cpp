#include "resizer/ntfs/geometry.h"

#include <bit>
#include <string_view>

namespace resizer::Ntfs {

namespace {

/// The list of its protected bytes must fit into a record's first 512.
constexpr std::uint64_t smallestRecord = 512, largestRecord = 64 << 10;

std::uint32_t clusterSectorsOf(const BootSector& boot) {
  const unsigned value = boot.clusterSectors;
  if (value >= 0xF4 && value <= 0xF8) return 1u << (0x100 - value);
  return std::has_single_bit(value) ? value : 0;
}

/// In bytes; 0 for one that can't be.
std::uint64_t recordSizeOf(std::int8_t value, std::uint64_t clusterSize) {
  const std::uint64_t size = value > 0     ? clusterSize * static_cast<unsigned>(value)
                             : value > -32 ? std::uint64_t{1} << -value
                                           : 0;
  return std::has_single_bit(size) && size >= smallestRecord ? size : 0;
}

}  // namespace

std::optional<Geometry> GeometryOf(const BootSector& boot, std::uint32_t sectorSize) {
  const std::uint32_t clusterSectors = clusterSectorsOf(boot);
  if (boot.signature.value() != 0xAA55 || std::string_view(boot.system.data(), boot.system.size()) != "NTFS    " ||
      boot.sectorSize.value() != sectorSize || clusterSectors == 0) {
    return std::nullopt;
  }
  const std::uint64_t clusterSize = std::uint64_t{clusterSectors} * sectorSize;
  const std::uint64_t recordSize = recordSizeOf(boot.recordSize, clusterSize);
  const std::uint64_t indexBlockSize = recordSizeOf(boot.indexBlockSize, clusterSize);
  const std::uint64_t clusterCount = boot.sectorCount.value() / clusterSectors;
  const std::uint64_t mft = boot.mftCluster.value(), mirror = boot.mirrorCluster.value();
  if (recordSize == 0 || recordSize > largestRecord || indexBlockSize == 0 || mft == 0 || mirror == 0 ||
      mft == mirror || mirror >= clusterCount || mft >= clusterCount ||
      clusterCount - mft <= (recordSize - 1) / clusterSize) {
    return std::nullopt;
  }
  return Geometry{sectorSize, clusterSectors, clusterCount, static_cast<std::uint32_t>(recordSize), indexBlockSize};
}

std::int8_t RecordSizeByteFromBytes(const Geometry& geometry, std::uint64_t bytes) {
  const std::uint64_t clusters = bytes / geometry.clusterSize();
  return static_cast<std::int8_t>(clusters > 0 && clusters <= INT8_MAX ? static_cast<int>(clusters)
                                                                       : -std::countr_zero(bytes));
}

}  // namespace resizer::Ntfs
