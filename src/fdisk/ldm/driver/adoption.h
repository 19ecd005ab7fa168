// The partitions of a basic disk become volumes of its group, and its table that of a dynamic disk. Both in memory.
#pragma once

#include "fdisk/core/driver.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

// The disk is already in its group. Both throw what is in the way.
void AdoptMbrPartitions(LdmDiskGroup& group, std::uint64_t diskRid, PSDriver& tables);
void AdoptGptPartitions(LdmDiskGroup& group, std::uint64_t diskRid, PSDriver& tables);

/// Copies, since each change of a table makes its driver's layer anew.
template <class Location>
std::vector<PSPortion> portionsOf(const PSDriver& tables, std::uint32_t diskId, bool isFree) {
  std::vector<PSPortion> portions;
  for (const auto& [id, portion] : tables.GetLayer()) {
    const auto* location = portion.template locationAs<Location>();
    if (location && location->diskId == diskId && portion.freeSpace == isFree) portions.push_back(portion);
  }
  return portions;
}

inline void requireRoom(bool isThere) {
  if (!isThere) throw Error(ErrorCode::ldmNoRoomForDatabase);
}

/// System partitions, and what belongs to dynamic disks itself.
bool staysAsItIs(const Common::Guid& gptType);

}  // namespace Fdisk::Ldm
