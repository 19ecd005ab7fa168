// Brings the contents of archived partitions to the disks.
#pragma once

#include "common/error.h"
#include "fdisk/change_block_tracker.h"
#include "resizer/partition_info.h"

class holder;

/// When it succeeds, all is on the medium. If the options say so, what the user gives up is left out, and the error
/// says that all else is written. After any other failure that came once the archive had begun to write, the place
/// holds nothing that could be taken for a file system.
[[nodiscard]] Common::Error restoreContents(const holder& archived, PartitionParameters& destination,
                                            const resizer::DestinationOptions& options,
                                            Fdisk::ChangeBlockTracker* tracker = nullptr);
