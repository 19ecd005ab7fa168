// The runs of sectors in which a loader's image lies. All failures are thrown.
#pragma once

#include <string_view>

#include "boot/views/views.h"

namespace kel {

struct DiskExtent {
  std::uint64_t first = 0, count = 0;

  std::uint64_t end() const { return first + count; }
  bool holds(std::uint64_t sector) const { return sector >= first && sector - first < count; }
  bool operator==(const DiskExtent&) const = default;
};
using DiskExtents = std::vector<DiskExtent>;

std::uint64_t countSectors(const DiskExtents& extents);

/// One after the other; no more than 65,536 sectors.
std::string readDiskExtents(disk_info& disk, const DiskExtents& extents);
/// The bytes are cut, or filled with zeros, to the length of the extents.
void writeDiskExtents(disk_info& disk, const DiskExtents& extents, std::string_view bytes);
/// The same, but after a failure the old bytes are put back as far as the disk takes them: half an image starts
/// nothing, not even a prompt.
void replaceDiskExtents(disk_info& disk, const DiskExtents& extents, std::string_view bytes);

/// Empty unless the partition is one extent.
DiskExtent singleDiskExtent(const partition_info& partition);
/// The sectors behind the MBR in which loaders lie: up to the first partition, within the first MiB. A GPT disk has its
/// table there, and so has none.
DiskExtent embeddingArea(disk_info& disk);

inline std::uint32_t diskSectorSize(const disk_info& disk) { return disk.getSectorSize(); }
/// As GRUB legacy counts: from 0.
inline std::int32_t grubPartitionIndex(const partition_info& partition) {
  return static_cast<std::int32_t>(partition.getNumber(0)) - 1;
}
std::uint64_t diskSectorOfFileOffset(const partition_info& partition, ri_file& file, std::uint64_t offset);

}  // namespace kel
