// What an XFS tells of its use beyond its root folder.
#pragma once

#include <cstdint>

#include "common/byte_view.h"
#include "fdisk/simple_disk.h"

namespace resizer {

struct XfsLogUse {
  /// When any of its files or folders was last read or changed, in seconds since 1970: the log has the latest uses,
  /// also of a volume that wasn't unmounted. 0: it tells none, as after a repair, or lies on a disk of its own.
  std::uint64_t last = 0;
  /// Where something else lies in its place, in bytes on the disk. 0: it is whole, or unknown.
  std::uint64_t lostLog = 0;
};

/// place: of the superblock, in bytes.
XfsLogUse readXfsLog(Fdisk::SimpleDisk& disk, Common::ByteView superblock, std::uint64_t place);

}  // namespace resizer
