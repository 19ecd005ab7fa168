// When a Btrfs was last written to: only the records of its folder trees tell.
#pragma once

#include <cstdint>

namespace Fdisk {
class SimpleDisk;
}

namespace resizer {

/// In seconds since 1970. start: of the volume, in bytes. 0: it doesn't tell, or keeps the records on other disks.
std::uint64_t readBtrfsLastUse(Fdisk::SimpleDisk& disk, std::uint64_t start);

}  // namespace resizer
