// What an XFS tells of its use beyond its root folder.
#pragma once

#include <cstdint>

#include "common/byte_view.h"
#include "fdisk/simple_disk.h"

namespace resizer {

/// When any of its files or folders was last read or changed, in seconds since 1970: the log has the latest uses, also
/// of a volume that wasn't unmounted. 0: it tells none, as after a repair, or lies on a disk of its own.
/// place: of the superblock, in bytes.
std::uint64_t readLoggedXfsUse(Fdisk::SimpleDisk& disk, Common::ByteView superblock, std::uint64_t place);

}  // namespace resizer
