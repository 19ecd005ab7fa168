// What a store leaves in the records for the disks that it doesn't reach: once they are back, it tells what they
// missed.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Before a store with this stamp: gives the records of its disks the number of the store, by which each can tell later
/// whether it was only away. What disks that it doesn't reach have of mirrors and RAID-5 volumes is marked as old,
/// where the others are enough to write the volume.
void noteMembers(LdmDiskGroup& group, std::uint64_t stamp);

/// What the group's record of a disk has once a store has left it out for DiskPast::isOnlyDoubted: no store of ours has
/// such a number.
inline std::uint64_t numberOfDoubt(const DatabaseHeads& heads) { return heads.vmdb.committedLogId.value() + 1; }

/// Whether the user has said that the piece is good, and its disk stayed out all the same. It has the number of the
/// last store then, as else only disks have it.
bool isTrusted(const Records& records, const SubdiskFields& piece);

}  // namespace Fdisk::Ldm
