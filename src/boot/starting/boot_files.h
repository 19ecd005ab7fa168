// Gives a Windows that was copied to another disk the boot manager of the firmware that starts from there, which it
// carries in its own folder, and the store that it was started by. A store that is there already is kept: it may list
// other systems.
#pragma once

#include "boot/boot_errors.h"
#include "boot/menus/boot_menu.h"
#include "boot/repair/correspondence.h"

namespace kel {

enum class BootFilesKind { pcat, efi };

/// Of the Windows that the partition is a copy of. Null when there are none.
std::unique_ptr<rio_dir> openWindowsBootFilesDir(const RestoreContext& context, const PartitionPtr& partition,
                                                 BootFilesKind kind);

/// root: that of the active partition.
Repair restoreBcdOnBootPartition(const RestoreContext& context, rio_dir& root, const PartitionPtr& system);
/// efi: the partition's folder of that name, which holds one called "Microsoft".
Repair restoreBcdOnEsp(const RestoreContext& context, const PartitionPtr& esp, rio_dir& efi,
                       const PartitionPtr& system);

/// Makes the store start the system. One that was written for the system's origin has its entries changed; the own
/// store of a holder that was there before gets one more.
Repair restoreSystemEntries(const RestoreContext& context, const MenuPtr& store, const PartitionPtr& system,
                            const PartitionPtr& holder, bool isStoreCopied);

}  // namespace kel
