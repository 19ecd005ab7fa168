// What others have the resizer do with whole file systems: plan, format, copy, merge and label them.
#pragma once

#include "resizer/partition_info.h"

namespace resizer {

// Planning neither reads nor writes. The destination's record gives sector size and size, and gets what would be there
// then, without a drive and from sector 0 on. With options.minimumSize its file system is the smallest possible one.
// A source is known by the record of its full check.

/// A new, empty file system of the options' type.
Common::Error CalculateDestination(GenericPartitionInfo& destination, const DestinationOptions& options);
/// The source's file system, in its own place or another. Of type none: its sectors as they are.
Common::Error CalculateCopy(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options);
Common::Error CalculateMerge(GenericPartitionInfo& destination, const GenericPartitionInfo& first,
                             const GenericPartitionInfo& second, const DestinationOptions& options);

/// Where on its drive the source's file system would begin in the destination: sets its start, which may be less than a
/// cluster further on, and its size. Refuses a place over the source that CopyPartition can't write to.
Common::Error SettleStart(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                          const DestinationOptions& options);
/// Refuses a place over the source, or over the second one of a merge, where bad blocks lie that a copy can't keep off.
/// Only a volume's own tables tell where they are: while those are still to be written, any are in the way. The
/// destination's record gets the number of those that it will have.
Common::Error CheckBadBlocks(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                             const GenericPartitionInfo* second, const DestinationOptions& options, bool areWritten);

// Those that write recognise and check each source anew, and refuse before their first write. When they succeed, or
// their error says isAllWritten, all is on the medium and the destination's record describes it; its start may be less
// than a cluster further on. After a run over its source, isAllWritten may also mean that the system lost some of it:
// the old place is no better then.
//
// Apart from its sources a run can be cancelled and never writes to them. It clears both ends of the destination first,
// and again after a failure. One that overlaps a source can't be cancelled; changed becomes true when it fails after
// its first write, and the source is lost then.

/// Writes a new file system.
Common::Error FormatDestination(GenericPartitionInfo& destination, const DestinationOptions& options);
/// Brings the source's file system to the destination. Of type none: as many sectors as its record's file system has.
Common::Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options, bool& changed);
/// Brings both there, the second into the options' folder of the first.
Common::Error MergePartitions(GenericPartitionInfo& destination, const GenericPartitionInfo& first,
                              const GenericPartitionInfo& second, const DestinationOptions& options, bool& changed);

/// Writes the options' label into the partition's file system, or the mark for a check at its next start. One that has
/// no room for a label is built anew in its place.
Common::Error SetPartitionLabel(GenericPartitionInfo& partition, const DestinationOptions& options, bool& changed);

}  // namespace resizer
