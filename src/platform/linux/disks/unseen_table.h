// Tables that the kernel could not read again when they were changed.
#pragma once

#include <cstdint>

namespace vx {

class DiskSource;

/// Whether the kernel goes by an older table of the disk than it holds: it keeps a partition that is in use, though it
/// would have another number and place, or none, after the next start.
bool hasUnseenTable(DiskSource& disk, std::uint32_t sectorSize);

}  // namespace vx
