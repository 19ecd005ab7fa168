// Makes the menus and the fstab of a Linux follow its partitions. Each of these decides on the files as they are, so
// it may be called twice; it writes only what misses, and tells the user itself.
#pragma once

#include "boot/grub/grub_loader.h"
#include "boot/linux_mapping/partition_mapping.h"
#include "boot/repair/repair_run.h"

namespace RestoreAnywhere {

// Both fail with RetargetError::retargetingFailed or menuNotSaved, and throw nothing.
Common::Error retargetBootConfiguration(const kel::GrubLoader& loader, const PartitionMapping& mapping,
                                        kel::RepairRun& run);
Common::Error retargetFstab(const kel::PartitionPtr& root, const PartitionMapping& mapping, kel::RepairRun& run);

/// Every menu and every fstab of the computer, also where no loader that we know leads to them.
void retargetRemainingFiles(const PartitionMapping& mapping, kel::RepairRun& run);

}  // namespace RestoreAnywhere
