// Reading what superblocks lead to.
#pragma once

#include <cstdint>
#include <string>

#include "fdisk/simple_disk.h"

namespace resizer {

/// The whole sectors from that byte of the disk on. Empty when no sector begins there, or they can't be read.
std::string readSectors(Fdisk::SimpleDisk& disk, std::uint64_t place, std::uint64_t length);
/// What can't be read counts as zeros, too.
bool holdsOnlyZeros(Fdisk::SimpleDisk& disk, std::uint64_t place, std::uint64_t length);

}  // namespace resizer
