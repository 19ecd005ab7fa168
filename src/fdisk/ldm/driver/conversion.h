// Makes a basic disk a dynamic one, and the other way round.
#pragma once

#include "fdisk/core/disk.h"
#include "fdisk/core/driver.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Everything is checked, and prepared in memory: the disk in its group, and its new table in the table's driver. The
/// group has to reach the disks first. Until the table follows, the disk is as it was. Answers the RID of its record;
/// throws what is in the way.
std::uint64_t ConvertDiskToDynamic(LdmDiskGroup& group, Disk& disk, PSDriver& tables);

/// Takes a disk without volumes out of its group, and out of its table what belongs to dynamic disks. Both in memory;
/// throws.
void ConvertDiskToBasic(LdmDiskGroup& group, const LdmDisk& disk, const PSDriverFactory& factory);

}  // namespace Fdisk::Ldm
