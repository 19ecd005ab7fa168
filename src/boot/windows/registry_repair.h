// Brings the registry of one Windows up to date with the partitions that it finds after a commit.
#pragma once

#include "boot/boot_errors.h"
#include "boot/detection/os_info.h"
#include "boot/repair/correspondence.h"

namespace kel {

/// Nothing is written, and no state of the Windows is a failure but an unreadable hive, unless the system is a copy or
/// one of its drive letters misses a partition. A hive gets all its changes or none. Other systems than Windows NT are
/// left alone.
Repair repairSystemRegistry(const RestoreContext& context, const os_info& system);
/// Whether that would write. Only reads, and fails when the hive can't be read.
[[nodiscard]] Common::Error isRegistryRepairDue(const RestoreContext& context, const os_info& system, bool& isDue);

}  // namespace kel
