/*
 * Shifts sector numbers by the start of the window and passes the transfer on to the base disk,
 * which is only referred to and has to outlive the window. Sector size and geometry are taken over
 * once, at construction.
 */
#include "fdisk/core/contiguous_disk.h"

#include <algorithm>

#include "fdisk/core_errors.h"

namespace Fdisk {

// A window that would wrap round the sector numbers ends with them.
ContiguousDisk::ContiguousDisk(SimpleDisk& base, std::uint64_t start, std::uint64_t count)
    : base_(base), start_(start), count_(std::min(count, ~start)) {
  sectorSize_ = base.sectorSize();
  geometry_ = base.geometry();
  lastSector_ = count_ ? count_ - 1 : 0;
}

// In a window of 100 sectors that starts at 1000, 10 sectors from 90 are read at 1090, while 11
// are refused before the base is touched.
Common::Error ContiguousDisk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  return holds(first, count) ? base_.io(operation, start_ + first, buffer, count) : coreError(ErrorCode::outsideWindow);
}

Common::Error ContiguousDisk::readExactly(std::uint64_t first, void* buffer, std::uint64_t count) {
  return holds(first, count) ? base_.readExactly(start_ + first, buffer, count) : coreError(ErrorCode::outsideWindow);
}

}  // namespace Fdisk
