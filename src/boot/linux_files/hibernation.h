// A hibernated system remembers its volumes as they were, and would write over whatever was changed in the meantime.
#pragma once

#include "boot/views/views.h"

namespace RestoreAnywhere {

/// Fails with BootError::hibernated when a system of the partition's disk sleeps, and may have the partition mounted.
[[nodiscard]] Common::Error checkAwake(const kel::PartitionPtr& partition);

}  // namespace RestoreAnywhere
