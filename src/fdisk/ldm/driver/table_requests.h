// What the driver of dynamic disks asks of the drivers of partition tables. All of it stays in their memory until they
// commit.
#pragma once

#include <cstdint>

#include "fdisk/core/driver.h"
#include "fdisk/core/locations.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Of an MBR, to exactly these sectors. Answers its portion's id.
[[nodiscard]] Created createPartitionThroughDriver(PSDriver& driver, std::uint32_t diskId, std::uint64_t start,
                                                   std::uint64_t size, bool isPrimary, bool isActive,
                                                   std::uint32_t type);
[[nodiscard]] Common::Error DeletePortionByDriver(PSDriver& driver, std::uint32_t portionId);
/// Covers the free space of an MBR disk with entries of the dynamic type, as far as there are any: first what holds
/// volumes, then the largest.
void coverFreeSpace(PSDriver& driver, const LdmDisk& disk, const Extents& volumes = {});
/// The dynamic type, for a partition that has become a volume.
[[nodiscard]] Common::Error makePartitionDynamic(PSDriver& driver, const PSPortion& portion);

/// Gives the volume an MBR entry of its own, so that a computer can start from it, and covers the rest of its disks
/// with others. Each copy of its data must lie in one piece. A volume may shrink by the room for a table. Throws, also
/// when no entry would be left to cover another volume.
void makeRetainedEntries(LdmDiskGroup& group, Vblk& volume, const PSDriverFactory& factory, bool isPrimary,
                         bool isActive);

}  // namespace Fdisk::Ldm
