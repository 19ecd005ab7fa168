// Puts the programs by which a BIOS starts Windows' boot manager into the first sectors of a disk and of a volume.
#pragma once

#include <span>

#include "boot/boot_errors.h"
#include "boot/views/views.h"

namespace kel {

/// False too when sector 0 can't be read.
bool lacksMbrBootCode(const DiskPtr& disk);
/// Only where sector 0 has no code at all.
Repair ensureMbrBootCode(const DiskPtr& disk);

/// From the volume's start; 0 unless it has one that equals the first, whose bytes these are.
std::uint64_t findSpareBootSector(partition_info& partition, std::span<const std::byte> first);

// Both keep the volume's parameters, and its spare boot sector equal to the first.
[[nodiscard]] Common::Error writeNtfsBootCode(const PartitionPtr& partition);
[[nodiscard]] Common::Error writeFatBootCode(const PartitionPtr& partition);

}  // namespace kel
