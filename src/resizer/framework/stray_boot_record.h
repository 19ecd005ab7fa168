// Tells a volume's first sector from copies of it.
#pragma once

#include "resizer/partition_info.h"

namespace resizer {

/// Whether the boot record that was recognised describes a volume that isn't there: a backup at the volume's end, a
/// remnant, a boot sector in a file. Its file table lies where the record says in no copy, and neither does its backup.
/// False for types without a boot record.
bool isStrayBootRecord(const GenericPartitionInfo& partition);

}  // namespace resizer
