// Tells a volume's superblock from its copies in the volume's journal.
#pragma once

#include "resizer/partition_info.h"

namespace resizer {

/// Whether the superblock that was recognised is one that a journal has logged: a volume in use keeps hundreds of them.
/// The block in front that opens the transaction names the place where such a copy belongs. False for other types.
bool isJournalCopy(const GenericPartitionInfo& partition);

}  // namespace resizer
