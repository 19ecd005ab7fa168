// Makes a basic disk a dynamic one, and its table that of a basic disk again.
#pragma once

#include "fdisk/core/disk.h"
#include "fdisk/core/driver.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Everything is checked, and prepared in memory: the disk in its group, and its new table in the table's driver. The
/// group has to reach the disks first. Until the table follows, the disk is as it was. Answers the RID of its record;
/// throws what is in the way.
std::uint64_t ConvertDiskToDynamic(LdmDiskGroup& group, Disk& disk, PSDriver& tables);

// These take only what belongs to dynamic disks out of the table, in memory. They throw.
void revertMbrDiskToBasic(std::uint32_t diskId, PSDriver& tables);
void revertGptDiskToBasic(std::uint32_t diskId, PSDriver& tables);

}  // namespace Fdisk::Ldm
