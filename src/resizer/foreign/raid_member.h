// Members of a RAID that look like a partition with a file system, or like a disk with partitions.
#pragma once

#include <span>

#include "resizer/partition_info.h"

namespace resizer {

/// Whether the partition, with the file system that was recognised in it, is half a mirror. Those of some versions have
/// their superblock behind the data, and a change to one half alone would ruin the files of both. Where the file system
/// lies over that one, or was made since the last use of the RAID, that is what an earlier use has left. In front of
/// the data the superblock leaves the head of an older file system as it is.
bool isRaidMember(const GenericPartitionInfo& partition);
/// The same for a whole disk, also of a RAID that the computer's firmware makes. volumes: those in its partitions.
bool isRaidMember(Fdisk::SimpleDisk& disk, std::span<const GenericPartitionInfo> volumes);
/// Whether the disk as a whole was in a Linux RAID that was last used a day or more before then.
bool isRaidOlderThan(Fdisk::SimpleDisk& disk, std::uint64_t birth);

}  // namespace resizer
