// Gives new room of mirrors and RAID-5 columns what the rest of their volumes says it should hold.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// All that the group notes. Ends at the first failure.
[[nodiscard]] Common::Error fillNewRoom(const LdmDiskGroup& group, const DM::SectorDisks& disks);

/// The sectors that filling it would write, with the RIDs of the sub-disks that they belong to.
struct RoomOnDisk {
  std::uint64_t subdiskRid = 0, diskRid = 0;
  Extent sectors;  // from the disk's public region
};
std::vector<RoomOnDisk> placesOf(const LdmDiskGroup& group, const NewRoom& room);

}  // namespace Fdisk::Ldm
