// A hibernated system remembers its volumes as they were, and would write over whatever was changed in the meantime.
#pragma once

#include "boot/views/views.h"

namespace RestoreAnywhere {

/// Fails with BootError::hibernated when a system sleeps that lies on the partition's disk, or mounts the partition.
/// Its swap area may be on any disk that the partition's computer shows.
[[nodiscard]] Common::Error checkAwake(const kel::PartitionPtr& partition);

}  // namespace RestoreAnywhere
