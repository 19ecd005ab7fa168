// Disks that were away while their group changed: what their own copies of its database tell, and when a disk is one
// like the others again. All that is said of such disks is said here; whether a volume's pieces are up to date follows
// from it (LdmDiskGroup::currentPieces).
#pragma once

#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

/// Of a stalled disk, by its own copy of the database. The group has all its disks by now.
DiskPast pastOf(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group);

/// Marks halves of mirrors that only the disk brings, where it doesn't know itself that they are old, but this newer
/// database does.
void noteOlderHalves(DiskPast& past, const Records& own, const Records& newer);

/// Pieces on the other disk that this one calls old, and whose disk has heard nothing of the better ones since. `there`
/// is what the other disk's own database says; of a missing one, the group's.
void noteOutdatedPieces(const LdmDiskGroup& group, DiskPast& past, const Records& own, const LdmDisk& other,
                        const Records& there);

/// Of a disk that has missed a store, or was cut off in it: see LdmDisk::formerLayouts.
std::set<RecordGuid> formerLayoutsOf(const Database& own, const LdmDiskGroup& group);

/// Makes stalled disks dynamic, so that every store reaches them: each that holds nothing of its own, and whose data
/// the others can judge. What it has of mirrors and RAID-5 volumes is marked as old where others have newer data.
void takeDisksBack(LdmDiskGroup& group);

/// Makes these dynamic in any case.
void makeDynamic(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids);

/// A volume without redundancy that may be put together of old and new pieces. The columns that its disks have of
/// RAID-5 volumes stay old where others are newer. Fails where they are all that such a volume needs.
Common::Error takeAsItIs(LdmDiskGroup& group, std::uint64_t volumeRid);

/// Before a store: gives the records of its disks the number of the store, by which each can tell later whether it was
/// only away. What disks that it doesn't reach have of mirrors and RAID-5 volumes is marked as old, where the others
/// are enough to write the volume.
void noteMembers(LdmDiskGroup& group);

}  // namespace Fdisk::Ldm
