// Disks that were away while their group changed: what their own copies of its database tell, and when a disk is one
// like the others again. All that is said of such disks is said here; whether a volume's pieces are up to date follows
// from it (LdmDiskGroup::currentPieces).
#pragma once

#include "fdisk/ldm/group/changes.h"

namespace Fdisk::Ldm {

/// Of a stalled disk, by its own copy of the database, which is one of these. The group has all its disks by now.
DiskPast pastOf(const LdmDisk& disk, const Database& own, const LdmDiskGroup& group,
                const std::vector<const Database*>& databases);

/// Marks halves of mirrors that only the disk brings, where it doesn't know itself that they are old, but this newer
/// database does.
void noteOlderHalves(DiskPast& past, const Records& own, const Records& newer);

/// Pieces of mirrors and RAID-5 volumes that this database of a disk calls old, where neither the group nor one of the
/// other databases has learnt that and says otherwise. Also those on disks that a copy may have replaced in its last
/// store.
std::set<std::uint64_t> oldPiecesBy(const LdmDiskGroup& group, const Database& own,
                                    const std::vector<const Database*>& others);
void markAsOld(LdmDiskGroup& group, const std::set<std::uint64_t>& pieces);

/// Of a disk that has missed a store, or was cut off in it: see LdmDisk::formerLayouts.
std::set<RecordGuid> formerLayoutsOf(const Database& own, const LdmDiskGroup& group);

/// The disks of a simple volume that was a mirror when they were last used, and those that bring another half of it,
/// which is as new or newer. None unless both are there, and not up to date.
std::set<std::uint64_t> disksOfFormerMirror(const LdmDiskGroup& group, const Vblk& volume);

/// Makes stalled disks dynamic, so that every store reaches them: each that holds nothing of its own, and whose data
/// the others can judge. What it has of mirrors and RAID-5 volumes is marked as old where others have newer data.
void takeDisksBack(LdmDiskGroup& group);

/// Makes these dynamic in any case.
void makeDynamic(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids);

/// Before a store: gives the records of its disks the number of the store, by which each can tell later whether it was
/// only away. What disks that it doesn't reach have of mirrors and RAID-5 volumes is marked as old, where the others
/// are enough to write the volume.
void noteMembers(LdmDiskGroup& group);

}  // namespace Fdisk::Ldm
