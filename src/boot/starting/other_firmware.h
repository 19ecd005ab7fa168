// Makes a Windows start that was copied to a disk without its boot manager, be it for the other kind of firmware. Only
// its own disk is changed: the menu of another may be that of a computer which it merely visits.
#pragma once

#include "boot/boot_errors.h"
#include "boot/repair/correspondence.h"

namespace kel {

// Without an active partition, or an EFI system partition, on that disk they fail with bootPartitionUnusable.
Repair restoreBiosBootability(const RestoreContext& context, const PartitionPtr& system);
/// Each EFI system partition for itself; the first failure is the answer.
Repair restoreUefiBootabilityFromBios(const RestoreContext& context, const PartitionPtr& system);

Repair restoreBiosBootabilityOnActivePartition(const RestoreContext& context, const PartitionPtr& active,
                                               const PartitionPtr& system);
Repair restoreUefiBootabilityOnEsp(const RestoreContext& context, const PartitionPtr& esp, const PartitionPtr& system);

}  // namespace kel
