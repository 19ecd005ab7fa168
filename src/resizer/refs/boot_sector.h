// The first sector of a ReFS volume, as it lies on the disk.
#pragma once

#include "resizer/refs/page.h"

namespace resizer::Refs {

struct BootSector {
  /// The only one of the first version.
  static constexpr std::uint64_t knownClusterSize = 64 << 10;
  static constexpr std::uint64_t clusterPages = knownClusterSize / pageSize;

  std::array<std::uint8_t, 3> jump;
  std::array<char, 8> system;
  std::array<std::byte, 5> unused1;
  std::array<char, 4> identifier;
  u16 size;  // of what the checksum covers
  u16 checksum;
  u64 sectorCount;
  u32 sectorSize, clusterSectors;
  std::uint8_t version, minorVersion;
  std::array<std::byte, 14> unused2;
  u64 volumeId;
  std::array<std::byte, 448> unused3;

  bool hasSignature() const;
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, sectorCount) == 24);
static_assert(offsetof(BootSector, volumeId) == 56);

/// Of the bytes that it covers, but for the jump and the checksum itself.
std::uint16_t BootSectorChecksum(std::span<const std::byte> covered);
/// Whether a whole sector is the boot sector of a volume of any version, made for sectors of that size.
bool isBootSector(std::span<const std::byte> sector);
/// Makes a boot sector describe its volume in sectors of the span's size.
void restateInSectors(std::span<std::byte> sector, std::uint32_t clusterSectors, std::uint64_t sectorCount);

}  // namespace resizer::Refs
