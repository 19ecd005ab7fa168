/*
 * Turns a byte range into a whole-sector read through an aligned buffer and returns a copy as a
 * string, on which the test for zeros builds.
 */
#include "resizer/foreign/read_sectors.h"

#include <algorithm>
#include <functional>

#include "fdisk/buffer.h"

namespace resizer {

std::string readSectors(Fdisk::SimpleDisk& disk, std::uint64_t place, std::uint64_t length) {
  const std::uint64_t size = disk.sectorSize(), first = place / size, count = length / size;
  // The order matters: once first is known to be on the disk, the subtraction can't wrap.
  if (place % size != 0 || count == 0 || first > disk.lastSector() || count > disk.lastSector() + 1 - first) return {};
  Fdisk::AlignedBuffer buffer(count * size);
  if (disk.io(IoOp::Read, first, buffer.data(), count).failed()) return {};
  return {reinterpret_cast<const char*>(buffer.data()), count * size};
}

bool holdsOnlyZeros(Fdisk::SimpleDisk& disk, std::uint64_t place, std::uint64_t length) {
  return std::ranges::none_of(readSectors(disk, place, length), std::identity());
}

}  // namespace resizer
