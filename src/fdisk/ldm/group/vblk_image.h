// What a group's records look like on its disks.
#pragma once

#include <map>

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Packs every record. Those that fit keep their slots; the others get the first free ones. Fails when there are too
/// few.
[[nodiscard]] Common::Error packRecords(Records& records, std::uint32_t slotCount);

/// The VBLK area of a disk with these records in their slots. Slots that were empty stay as they are.
std::vector<std::byte> drawVblkArea(const Records& records, std::span<const std::byte> onDisk, std::uint32_t slotCount);

/// Counts the records, for a VMDB that has them.
void countRecords(const Records& records, Vmdb& vmdb);
std::uint64_t largestCommitId(const Records& records);

}  // namespace Fdisk::Ldm
