// Makes the menus and the fstab of a Linux follow its partitions. Each of these may be called twice for a file; it
// writes only what misses, and tells the user itself.
#pragma once

#include "boot/grub/grub_loader.h"
#include "boot/linux/file_repair.h"

namespace RestoreAnywhere {

// Both fail with RetargetError::retargetingFailed or menuNotSaved, and throw nothing.
Common::Error retargetBootConfiguration(const kel::GrubLoader& loader, FileRepair& repair);
Common::Error retargetFstab(const kel::PartitionPtr& root, FileRepair& repair);

/// Every menu, crypttab and fstab of the computer, also where no loader that we know leads to them.
void retargetRemainingFiles(FileRepair& repair);

}  // namespace RestoreAnywhere
