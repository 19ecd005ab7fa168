// Puts the programs by which a BIOS starts Windows' boot manager into the first sectors of a disk and of a volume.
#pragma once

#include "boot/boot_errors.h"
#include "boot/views/views.h"

namespace kel {

/// False too when sector 0 can't be read.
bool lacksMbrBootCode(const DiskPtr& disk);
/// Only where sector 0 has no code at all.
Repair ensureMbrBootCode(const DiskPtr& disk);

// Both keep the volume's parameters, and its spare boot sector equal to the first.
[[nodiscard]] Common::Error writeNtfsBootCode(const PartitionPtr& partition);
[[nodiscard]] Common::Error writeFatBootCode(const PartitionPtr& partition);

}  // namespace kel
