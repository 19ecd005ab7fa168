/*
 * Decides whether a sector opens a ReFS volume, and rewrites such a sector for another sector
 * size. Both rest on one 16-bit sum over the bytes that the size field names. The rewriting has to
 * store its fields before it takes the sum, which is read from the sector's bytes.
 */
#include "resizer/refs/boot_sector.h"

#include <cstring>

#include "common/byte_view.h"
#include "resizer/framework/checksums.h"

namespace resizer::Refs {

bool BootSector::hasSignature() const {
  return system == std::array<char, 8>{'R', 'e', 'F', 'S'} && identifier == std::array{'F', 'S', 'R', 'S'};
}

std::uint16_t BootSectorChecksum(std::span<const std::byte> covered) {
  std::uint16_t sum = 0;
  for (std::size_t i = offsetof(BootSector, system); i < covered.size(); ++i) {
    if (i >= offsetof(BootSector, checksum) && i < offsetof(BootSector, sectorCount)) continue;
    // A sum of 1 and a byte of 2 give 0x8000 + 2 = 0x8002; a carry out of 16 bits is dropped.
    sum = static_cast<std::uint16_t>(std::rotr(sum, 1) + std::to_integer<int>(covered[i]));
  }
  return sum;
}

bool isBootSector(std::span<const std::byte> sector) {
  constexpr std::uint64_t smallestVolume = 512 << 20, volumeUnit = 64 << 20, leastCovered = 88;
  const auto boot = Common::ByteView(sector).at<BootSector>(0);
  if (!boot || !boot->hasSignature() || boot->sectorSize.value() != sector.size()) return false;
  const std::uint64_t sectors = boot->sectorCount.value(), clusterSectors = boot->clusterSectors.value();
  const std::size_t covered = boot->size.value();
  // For 512-byte sectors that is at least 1048576 and a multiple of 131072. The range of covered
  // is tested before first() cuts the sector there.
  return sectors >= smallestVolume / sector.size() && sectors % (volumeUnit / sector.size()) == 0 &&
         clusterSectors != 0 && sectors % clusterSectors == 0 && covered >= leastCovered && covered <= sector.size() &&
         (!checksumsCount || BootSectorChecksum(sector.first(covered)) == boot->checksum.value());
}

void restateInSectors(std::span<std::byte> sector, std::uint32_t clusterSectors, std::uint64_t sectorCount) {
  // The span must hold at least the 512 bytes of a BootSector.
  auto boot = *Common::ByteView(sector).at<BootSector>(0);
  boot.sectorSize = static_cast<std::uint32_t>(sector.size());
  boot.clusterSectors = clusterSectors;
  boot.sectorCount = sectorCount;
  // Going from 4096 to 512 bytes, a sum over more than 512 would leave the sector.
  boot.size = static_cast<std::uint16_t>(std::min<std::size_t>(boot.size.value(), sector.size()));
  std::memcpy(sector.data(), &boot, sizeof boot);
  boot.checksum = BootSectorChecksum(sector.first(boot.size.value()));
  std::memcpy(sector.data(), &boot, sizeof boot);
}

}  // namespace resizer::Refs
