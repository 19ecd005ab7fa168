// A member of a Linux RAID (version 1.2) or of a bcache that has the disk as a whole. Its superblock lies 4 KiB behind
// the disk's start, and sector 0 stays as it was: it may hold what passes for an empty table.
#pragma once

#include "fdisk/simple_disk.h"

namespace Fdisk::Format {

/// Of the superblock, in bytes.
inline constexpr std::uint64_t memberPlace = 4096;

/// Nothing tells whether the member is still in use. What can't be read is none, for no system could use it either.
bool isWholeDiskMember(SimpleDisk& disk);
/// Whether the disk's table is only what such a member has left. Partitions in an MBR may be newer than the member, but
/// not those of a GPT that its superblock was written over. That of a dynamic disk counts all the same: it only leads
/// to the database, and no program may take the disk for an empty one while its group has volumes there.
bool isLeftByMember(SimpleDisk& disk);
/// Takes away the mark by which systems know it. Leaves any other disk alone.
[[nodiscard]] Common::Error endWholeDiskMember(SimpleDisk& disk);

}  // namespace Fdisk::Format
