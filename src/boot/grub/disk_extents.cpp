/*
 * Moves a loader's image between memory and the runs of sectors that hold it, and finds the room
 * for one behind the MBR. The image is one continuous string in memory, whose bytes belong to the
 * extents in their order, so the same list must be used in the same order for reading and writing.
 * A replacement reads the old bytes first, to have them at hand when the write fails.
 */
#include "boot/grub/disk_extents.h"

#include "boot/files/file_sector.h"
#include "boot/grub/grub_messages.h"
#include "boot/views/trace.h"
#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"
#include "texts/grub.h"

namespace kel {
namespace {

void transfer(disk_info& disk, IoOp mode, const DiskExtents& extents, std::byte* bytes) {
  for (const DiskExtent& extent : extents) {
    throwOnFailure(disk.transferSectors(mode, extent.first, bytes, extent.count));
    bytes += extent.count * disk.getSectorSize();
  }
}

}  // namespace

std::uint64_t countSectors(const DiskExtents& extents) {
  std::uint64_t count = 0;
  for (const DiskExtent& extent : extents) count += extent.count;
  return count;
}

std::string readDiskExtents(disk_info& disk, const DiskExtents& extents) {
  constexpr std::uint64_t mostSectors = 0x10000;
  const std::uint64_t sectors = countSectors(extents);
  // Checked before the buffer is allocated, since the counts can come from a block list on the
  // disk. With sectors of 512 bytes the limit is 32 MiB.
  if (sectors > mostSectors) throw grubError(Text::loaderImageTooLarge);
  if (sectors == 0) return {};
  Fdisk::AlignedBuffer buffer(sectors * disk.getSectorSize());
  transfer(disk, IoOp::Read, extents, buffer.data());
  return {reinterpret_cast<const char*>(buffer.data()), sectors * disk.getSectorSize()};
}

void writeDiskExtents(disk_info& disk, const DiskExtents& extents, std::string_view bytes) {
  if (countSectors(extents) == 0) return;
  Fdisk::AlignedBuffer buffer(countSectors(extents) * disk.getSectorSize());
  // The copy below stops at the end of the shorter side, so these zeros are what fills the last
  // sectors behind a short image.
  std::ranges::fill(buffer.bytes(), std::byte{0});
  bytes.copy(reinterpret_cast<char*>(buffer.data()), buffer.size());
  transfer(disk, IoOp::Write, extents, buffer.data());
  // What leads to them is written next.
  if (const auto sectors = disk.getSectorAccess()) throwOnFailure(sectors->sync());
}

// The read comes first, so extents that can't be read, or are too many, throw before a byte is
// written. The caller gets the error of the first write, not the outcome of putting the old bytes
// back.
void replaceDiskExtents(disk_info& disk, const DiskExtents& extents, std::string_view bytes) {
  const std::string old = readDiskExtents(disk, extents);
  try {
    writeDiskExtents(disk, extents, bytes);
  } catch (const Common::Error&) {
    traceWhatIsThrown([&] { writeDiskExtents(disk, extents, old); });
    throw;
  }
}

DiskExtent singleDiskExtent(const partition_info& partition) {
  const std::vector<LocationPtr> extents = partition.getLocations();
  return extents.size() == 1 ? DiskExtent{extents[0]->getStartSector(), extents[0]->getSectorCount()} : DiskExtent();
}

DiskExtent embeddingArea(disk_info& disk) {
  Geometry geometry{0, 0, 0};
  disk.getGeometry(geometry);
  if (geometry.sectorsPerTrack == 0 || disk.getEngineValue266() == Scheme::gpt) return {};

  // With sectors of 512 bytes the first MiB ends at sector 2048, which leaves {1, 2047}. A
  // partition that starts at sector 63 cuts this to {1, 62}. Partitions may come in any order, as
  // the lowest start wins.
  std::uint64_t end = std::min<std::uint64_t>((1 << 20) / disk.getSectorSize(), disk.getSectorCount());
  for (const PartitionPtr& partition : all(disk.getPartitions())) end = std::min(end, partition->getStartSector());
  // An extended partition is no view, and its table lies in front of the first logical one.
  const std::string first = readDiskExtents(disk, {{0, 1}});
  const auto table = Common::ByteView(first.data(), first.size()).at<Fdisk::Format::MbrSector>(0);
  for (const auto& entry : table.value_or(Fdisk::Format::MbrSector()).entries) {
    // With an extended partition at 63 and its first logical one at 126, the loop over the
    // partitions alone would stop at 126, and a loader would overwrite the table at 63.
    if (Fdisk::Format::isExtendedType(entry.type)) end = std::min<std::uint64_t>(end, entry.start.value());
  }
  // Sector 0 is the MBR itself, so a partition that starts at sector 1 leaves no room at all.
  return end > 1 ? DiskExtent{1, end - 1} : DiskExtent();
}

std::uint64_t diskSectorOfFileOffset(const partition_info& partition, ri_file& file, std::uint64_t offset) {
  std::uint64_t sector = 0;
  throwOnFailure(fileSectorOnPartition(partition, file, offset, sector));
  return sector;
}

}  // namespace kel
