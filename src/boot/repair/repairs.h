// The repairs of a computer after a commit; boot_restore.cpp has the order in which they run. Each changes only what
// leads to a partition of this commit and misses it.
#pragma once

#include "boot/repair/repair_run.h"

namespace kel {

/// Gives each changed partition what it needs to start from its kind of disk.
void restoreBootabilityOfPartitions(RepairRun& run);
/// For a system that starts from its own boot sector, which has to say where the partition lies.
Repair restoreBootSectorGeometry(const PartitionPtr& partition);

/// A firmware entry for an EFI system partition that was put back, and that none names.
void nameRecreatedEspsInFirmware(RepairRun& run);

/// Windows' start menus, then the drive letters of each Windows.
void repairWindowsSystems(RepairRun& run);

}  // namespace kel
