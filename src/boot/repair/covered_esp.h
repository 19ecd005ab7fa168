// An EFI system partition that a reserved partition lies over.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// Windows makes a reserved partition at the start of each disk that it initialises. What began there can't be restored
/// until the user has deleted it.
bool hasCoveredEsp(const DiskPtr& disk);

}  // namespace kel
