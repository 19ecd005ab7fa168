/*
 * Derives a volume's layout from its boot sector and refuses numbers that contradict each other.
 * Geometry::of() copies the fields and picks FAT32 or the older layout; measureClusters() then
 * finds the cluster count, which decides between FAT12 and FAT16.
 */
#include "resizer/fat/geometry.h"

#include <algorithm>

namespace resizer::Fat {

namespace {

// The first two entries describe no cluster: one sector of 512 bytes holds 341 entries of 12 bits,
// for 339 clusters.
std::uint64_t clustersDescribed(const Geometry& volume, unsigned width) {
  return std::uint64_t{volume.tableSectors} * volume.sectorSize * 8 / width - Geometry::firstCluster;
}

bool measureClusters(Geometry& volume, bool isFat32) {
  // Without this, both the subtraction below and the one in clustersDescribed() could wrap around.
  if (volume.tableSectors == 0 || volume.dataStart() >= volume.sectorCount) return false;
  const std::uint64_t count = (volume.sectorCount - volume.dataStart()) / volume.clusterSectors;
  if (count == 0 || count > (isFat32 ? Geometry::largestFat32Count : Geometry::largestFat16Count)) return false;

  // Where the count leaves it open, the table's size tells what its maker meant.
  const bool isFat12 =
      count < Geometry::ambiguousCount || (count == Geometry::ambiguousCount && clustersDescribed(volume, 16) < count);
  // At exactly 4085 clusters, a table of 16 sectors of 512 bytes has room for 4094 entries of 16
  // bits and means FAT16; one of 12 sectors has room for 3070 and means FAT12.
  volume.entryWidth = isFat32 ? 32 : isFat12 ? 12 : 16;
  volume.clusterCount = static_cast<std::uint32_t>(std::min(count, clustersDescribed(volume, volume.entryWidth)));
  volume.isTableTooShort = volume.clusterCount < count;
  // A short table can push a FAT16 volume below the count at which it would be FAT12, and then it
  // is refused.
  return volume.entryWidth != 16 || volume.clusterCount >= Geometry::ambiguousCount;
}

}  // namespace

std::optional<Geometry> Geometry::of(const BootSector& boot) {
  Geometry volume;
  volume.sectorSize = boot.sectorSize.value() ? boot.sectorSize.value() : sizeof(BootSector);
  volume.clusterSectors = boot.clusterSectors;
  volume.reservedSectors = boot.reservedSectors.value();
  volume.tableCount = boot.tableCount;
  if (!boot.isSigned() || !isSectorSize(volume.sectorSize) || !isClusterSize(volume.clusterSectors) ||
      volume.reservedSectors == 0 || volume.tableCount == 0 || volume.tableCount > Geometry::mostTables) {
    return std::nullopt;
  }

  const bool isFat32 = boot.shortTableSectors.value() == 0;
  const std::uint32_t shortCount = boot.shortSectorCount.value(), longCount = boot.sectorCount.value();
  if (isFat32) {
    volume.sectorCount = longCount ? longCount : shortCount;
    volume.tableSectors = boot.fat32.tableSectors.value();
    volume.rootCluster = boot.fat32.rootCluster.value();
    // The bit 0x80 says that one table alone is kept up to date, and the low four bits name it.
    volume.keepsAllTables = !(boot.fat32.flags.value() & 0x80);
    if (!volume.keepsAllTables) volume.activeTable = boot.fat32.flags.value() & 0xF;
  } else {
    volume.sectorCount = shortCount ? shortCount : longCount;
    volume.tableSectors = boot.shortTableSectors.value();
    const std::uint32_t rootSize = boot.rootEntries.value() * std::uint32_t{sizeof(DirectoryEntry)};
    // The root directory has to fill whole sectors: 500 entries take 16000 bytes, which is no
    // multiple of 512.
    if (rootSize == 0 || rootSize % volume.sectorSize) return std::nullopt;
    volume.rootSectors = rootSize / volume.sectorSize;
  }
  if (!measureClusters(volume, isFat32) || volume.activeTable >= volume.tableCount) return std::nullopt;
  if (isFat32 && !volume.isCluster(volume.rootCluster)) return std::nullopt;
  return volume;
}

}  // namespace resizer::Fat
