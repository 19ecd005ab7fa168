// A member of a Linux RAID (version 1.2) or of a bcache that has the disk as a whole. Its superblock lies 4 KiB behind
// the disk's start, and sector 0 stays as it was: it may hold what passes for an empty table.
#pragma once

#include "fdisk/simple_disk.h"

namespace Fdisk::Format {

/// Of the superblock, in bytes.
inline constexpr std::uint64_t memberPlace = 4096;

/// Nothing tells whether the member is still in use. What can't be read is none.
bool isWholeDiskMember(SimpleDisk& disk);

enum class MemberClaim {
  none,
  doubtful,  // it may be a dynamic disk as well, or can't be read: nothing is written
  certain
};
/// Whether such a member has the disk, and its table is only what that has left. Partitions in an MBR may be newer than
/// the member, but not those of a GPT that its superblock was written over. A dynamic disk tells by its database which
/// of the two it was last. One bad sector speaks against no partition and no dynamic disk, only against an empty table.
MemberClaim claimOfMember(SimpleDisk& disk);
/// Then no program may change the table.
inline bool isLeftByMember(SimpleDisk& disk) { return claimOfMember(disk) != MemberClaim::none; }
/// Takes away the mark by which systems know it. Leaves any other disk alone. A sector that can't be read gets zeros:
/// the mark may come back, and a boot loader there is of no use any more.
[[nodiscard]] Common::Error endWholeDiskMember(SimpleDisk& disk);

}  // namespace Fdisk::Format
