// When a Btrfs was last written to: only the records of its folder trees tell.
#pragma once

#include <cstdint>

namespace Fdisk {
class SimpleDisk;
}

namespace resizer {

/// In seconds since 1970. start: of the volume, in bytes. 0: a part of the records is damaged, or on other disks.
std::uint64_t readBtrfsLastUse(Fdisk::SimpleDisk& disk, std::uint64_t start);

}  // namespace resizer
