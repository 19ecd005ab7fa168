// The repair of one menu of a partition, from opening it to the last write. Success where there is no such menu.
#pragma once

#include "boot/boot_errors.h"
#include "boot/menus/bcd_store.h"
#include "boot/repair/correspondence.h"

namespace kel {

/// A store that couldn't be written is no trouble as long as none of its entries has to change.
Repair repairBcdStore(const RestoreContext& context, const PartitionPtr& partition, BcdStoreKind kind);
/// One that no known ntldr reads is left alone.
Repair repairBootIni(const RestoreContext& context, const PartitionPtr& partition);

}  // namespace kel
