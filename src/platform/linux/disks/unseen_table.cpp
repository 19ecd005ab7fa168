/*
 * Compares the partitions that the kernel shows with those libblkid reads from the disk now, and
 * reports whether one that is in use has no counterpart there. Both lists are matched by number
 * and starting byte, and the disk is probed only if the kernel shows a numbered partition at all.
 */
#include "platform/linux/disks/unseen_table.h"

#include <blkid/blkid.h>

#include <algorithm>
#include <memory>

#include "platform/linux/disks/disk_source.h"
#include "platform/linux/disks/sysfs.h"

namespace vx {

/// False when the disk can't be read. Some kinds of tables are known to the kernel and libblkid, but not to us.
static bool findPartitions(const std::string& path, std::vector<KernelPartition>& found) {
  const std::unique_ptr<blkid_struct_probe, void (*)(blkid_probe)> probe(blkid_new_probe_from_filename(path.c_str()),
                                                                         blkid_free_probe);
  if (!probe) return false;
  // The search for file systems is on by default and isn't needed here.
  blkid_probe_enable_superblocks(probe.get(), 0);
  blkid_probe_enable_partitions(probe.get(), 1);
  const int result = blkid_do_probe(probe.get());
  const blkid_partlist list = result == 0 ? blkid_probe_get_partitions(probe.get()) : nullptr;
  for (int i = 0; list && i < blkid_partlist_numof_partitions(list); ++i) {
    const blkid_partition partition = blkid_partlist_get_partition(list, i);
    // The count stays 0, for only number and start are compared.
    found.push_back({static_cast<std::uint32_t>(blkid_partition_get_partno(partition)),
                     static_cast<std::uint64_t>(blkid_partition_get_start(partition)), 0});
  }
  // A result of 1 means that nothing was found. That is no failure: the list is empty, and any
  // shown partition in use then counts as unseen.
  return result >= 0;
}

bool hasUnseenTable(DiskSource& disk, std::uint32_t sectorSize) {
  const std::vector<KernelPartition> shown = disk.volumes().value_or(std::vector<KernelPartition>());
  std::vector<KernelPartition> found;
  const bool hasPartitions = std::ranges::any_of(shown, [](const auto& partition) { return partition.number != 0; });
  if (!hasPartitions || !findPartitions(disk.path(), found)) return false;
  return std::ranges::any_of(shown, [&](const KernelPartition& partition) {
    // The two sides count in different units. With sectors of 4096 bytes a first of 256 is byte
    // 1048576, which libblkid gives as 2048 times 512.
    const std::uint64_t first = partition.first * sectorSize, size = partition.count * sectorSize;
    const auto isSame = [&](const KernelPartition& entry) {
      return entry.number == partition.number && entry.first * sysfsSector == first;
    };
    return partition.number != 0 && std::ranges::none_of(found, isSame) && disk.checkUnused(first, size) == EBUSY;
  });
}

}  // namespace vx
