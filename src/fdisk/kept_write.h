// Writing what everything else on a disk depends on: its tables and databases.
#pragma once

#include "fdisk/simple_disk.h"

namespace Fdisk {

/// Also reads back what it wrote: worn-out cards and sticks take every write and keep none.
[[nodiscard]] Common::Error writeKept(SimpleDisk& disk, std::uint64_t first, const std::byte* bytes,
                                      std::uint64_t count);

}  // namespace Fdisk
