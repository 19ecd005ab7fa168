// Brings a changed group to its disks.
#pragma once

#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

/// Fills new room, and then writes what has changed of the database to every disk of the group that is up to date. A
/// cut at any write leaves the group as it was or as it is now. Nothing is written when somebody else has changed a
/// database, or when a disk can't be reached. Afterwards the group is as if read from its disks; after a failure it has
/// to be.
[[nodiscard]] Common::Error storeDatabase(LdmDiskGroup& group, const DM::SectorDisks& disks);

/// Fails when a disk's database isn't the one that was read.
[[nodiscard]] Common::Error checkUnchanged(const LdmDiskGroup& group, const DM::SectorDisks& disks);

}  // namespace Fdisk::Ldm
