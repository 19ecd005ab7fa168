// Members of a Linux RAID that look like a partition with a file system.
#pragma once

#include "resizer/partition_info.h"

namespace resizer {

/// Whether the partition, with the file system that was recognised in it, is half a mirror. Those of some versions have
/// their superblock behind the data, and a change to one half alone would ruin the files of both. Where the file system
/// lies over the superblock, that is what an earlier use has left.
bool isRaidMember(const GenericPartitionInfo& partition);

}  // namespace resizer
