// What others have the resizer do with whole file systems: plan, format, copy and label them.
#pragma once

#include "resizer/partition_info.h"

namespace resizer {

// Planning neither reads nor writes. The destination's record names the place, and gets what would be there then. With
// options.minimumSize its file system is the smallest possible one.

/// A new, empty file system of the options' type.
Common::Error CalculateDestination(GenericPartitionInfo& destination, const DestinationOptions& options);
/// The source's file system, in its own place or another. Of type none: its sectors as they are.
Common::Error CalculateCopy(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options);

/// Writes a new file system.
Common::Error FormatDestination(GenericPartitionInfo& destination, const DestinationOptions& options);
/// Brings the partition's file system, as source describes it, to the destination. changed becomes true when a failure
/// comes after the first write.
Common::Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options, bool& changed);

/// Writes the options' label into the partition's file system, or the mark for a check at its next start.
Common::Error SetPartitionLabel(GenericPartitionInfo& partition, const DestinationOptions& options, bool& changed);

}  // namespace resizer
