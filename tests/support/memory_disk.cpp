/*
 * Serves a disk out of one vector: the constructor sizes it, and requests copy sectors in or out
 * with memcpy. A request is checked for its range, then for the failures that a test has set, and
 * copied last, so a refused one changes neither the buffer nor the disk.
 */
#include "support/memory_disk.h"

#include <cstring>

#include "common/error_codes.h"

MemoryDisk::MemoryDisk(std::uint64_t sectors, std::uint32_t sectorSize) : bytes_(sectors * sectorSize) {
  sectorSize_ = sectorSize;
  lastSector_ = sectors - 1;
  geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
}

Common::Error MemoryDisk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation == IoOp::Invalidate) return {};
  // Subtracting avoids a sum that could wrap round. With 100 sectors, first 98 leaves room for 2,
  // so a count of 3 is refused.
  if (first > lastSector_ || count > lastSector_ + 1 - first) {
    return Common::ErrorRecord::create(Common::ErrorCode::filePosition);
  }
  std::byte* place = bytes_.data() + first * sectorSize_;
  const auto isBad = [&](const std::set<std::uint64_t>& sectors) {
    const auto bad = sectors.lower_bound(first);
    return bad != sectors.end() && *bad < first + count;
  };
  if (operation == IoOp::Read) {
    ++reads;
    if (isBad(unreadable)) {
      ++failedReads;
      return Common::ErrorRecord::createSystemStatus(23);
    }
    std::memcpy(buffer, place, count * sectorSize_);
    return {};
  }
  // Refused writes count here too, but take nothing from writesLeft.
  ++writes;
  if (writesLeft == 0 || isBad(unwritable)) return Common::ErrorRecord::createSystemStatus(23);
  --writesLeft;
  std::memcpy(place, buffer, count * sectorSize_);
  return {};
}

std::span<std::byte> MemoryDisk::sector(std::uint64_t number) {
  return std::span(bytes_).subspan(number * sectorSize_, sectorSize_);
}
