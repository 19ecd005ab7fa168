// Where the parts of a FAT volume lie, as its boot sector says.
#pragma once

#include <bit>
#include <optional>

#include "common/rounding.h"
#include "resizer/fat/layout.h"

namespace resizer::Fat {

/// Places are sectors from the volume's start.
struct Geometry {
  static constexpr std::uint32_t firstCluster = 2;
  /// Some systems take a volume of exactly so many clusters for FAT12, the others for FAT16.
  static constexpr std::uint32_t ambiguousCount = 4085;
  static constexpr std::uint32_t largestFat16Count = 65525, largestFat32Count = 0x0FFFFFEE;
  static constexpr std::uint32_t mostTables = 127, largestCluster = 128;

  static bool isSectorSize(std::uint32_t bytes) { return std::has_single_bit(bytes) && bytes >= 512 && bytes <= 4096; }
  static bool isClusterSize(std::uint32_t sectors) { return std::has_single_bit(sectors) && sectors <= largestCluster; }
  /// Nothing when it is no boot sector of FAT, or its numbers contradict each other.
  static std::optional<Geometry> of(const BootSector& boot);

  std::uint32_t sectorSize = 0, clusterSectors = 0;
  std::uint32_t sectorCount = 0;  // as the boot sector states it
  std::uint32_t reservedSectors = 0;
  std::uint32_t tableSectors = 0, tableCount = 0, activeTable = 0;
  bool keepsAllTables = true;
  std::uint32_t rootSectors = 0;  // of the fixed root directory
  std::uint32_t rootCluster = 0;  // 0: the root directory is the fixed one
  unsigned entryWidth = 32;
  std::uint32_t clusterCount = 0;
  bool isTableTooShort = false;  // there is room for more clusters than it can describe

  bool isFat32() const { return entryWidth == 32; }
  bool isCluster(std::uint64_t number) const { return number >= firstCluster && number - firstCluster < clusterCount; }
  std::uint32_t endCluster() const { return clusterCount + firstCluster; }
  std::uint32_t clusterBytes() const { return clusterSectors * sectorSize; }

  /// What a table needs for all clusters.
  std::uint32_t GetFATSectors() const {
    const std::uint64_t bits = std::uint64_t{endCluster()} * entryWidth, sectorBits = std::uint64_t{sectorSize} * 8;
    return static_cast<std::uint32_t>(Common::divideUp(bits, sectorBits));
  }

  std::uint64_t tableStart(std::uint32_t number) const {
    return reservedSectors + std::uint64_t{number} * tableSectors;
  }
  std::uint64_t rootStart() const { return tableStart(tableCount); }
  std::uint64_t dataStart() const { return rootStart() + rootSectors; }
  std::uint64_t sectorOf(std::uint32_t cluster) const {
    return dataStart() + std::uint64_t{cluster - firstCluster} * clusterSectors;
  }
  std::uint64_t endSector() const { return sectorOf(endCluster()); }
};

}  // namespace resizer::Fat
