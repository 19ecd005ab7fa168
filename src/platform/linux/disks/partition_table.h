// The partitions that a disk's table names, numbered as Linux numbers them.
#pragma once

#include <vector>

#include "common/guid.h"
#include "fdisk/simple_disk.h"
#include "platform/linux/disks/disk_source.h"

namespace vx {

struct TablePartition : KernelPartition {
  bool isExtended = false;
  bool isGpt = false;
  Common::Guid type, unique;  // of a GPT partition
};

/// None when the disk has no table. Entries that lead out of the disk are left out, as the kernel does. Fails when the
/// first sector can't be read.
[[nodiscard]] Common::Error readPartitionTable(Fdisk::SimpleDisk& disk, std::vector<TablePartition>& partitions);

}  // namespace vx
