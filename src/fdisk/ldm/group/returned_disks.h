// Makes stalled disks members of their group again, each as soon as that loses nothing. What is known of them is in
// their DiskPast (disk_past.h). settleDisks (edit.h) and reactivateStalledDisk (changes.h) are made here, too.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Makes stalled disks dynamic, so that every store reaches them: each that holds nothing of its own, and whose data
/// the others can judge. What it has of mirrors and RAID-5 volumes is marked as old where others have newer data.
void takeDisksBack(LdmDiskGroup& group);

/// Makes these dynamic in any case.
void makeDynamic(LdmDiskGroup& group, const std::set<std::uint64_t>& diskRids);

}  // namespace Fdisk::Ldm
