// Writes a label, or the mark for a check, into a file system that isn't mounted; or finds out whether that would work.
#pragma once

#include "engine/planning/virt_fs.h"

/// With both, the options' label becomes what the file system makes of it.
[[nodiscard]] Common::Error changeUnmountedVolume(PartitionParameters volume, resizer::DestinationOptions& options);
/// Asks the file system where it lies now, and leaves the disk as it is.
[[nodiscard]] Common::Error tryVolumeChange(const virt_fs& future, resizer::DestinationOptions& options);
