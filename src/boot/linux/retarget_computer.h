// Makes every Linux of a computer follow its partitions: first the loaders and their menus, then each fstab.
#pragma once

#include "boot/linux/layout_mapping.h"
#include "boot/repair/repair_run.h"

namespace RestoreAnywhere {

/// What fails for one system is told to the user by the run, and isn't the result.
Common::Error retargetComputer(const DiskPairs& disks, const PartitionPairs& partitions, kel::RepairRun& run);
Common::Error retargetComputerSteps(const DiskPairs& disks, const PartitionPairs& partitions, kel::RepairRun& run);

}  // namespace RestoreAnywhere
