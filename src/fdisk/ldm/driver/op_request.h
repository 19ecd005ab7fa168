// The room that a dynamic volume is to get on a disk.
#pragma once

#include <cstdint>

namespace Fdisk {

struct LdmOpRequest {
  std::uint64_t disk = 0;  // its id
  std::uint64_t size = 0;  // in sectors
  std::uint32_t plexNumber = 0;
  std::uint32_t column = 0;
  // Only free space in this window of the disk is taken. A length of 0 has no end.
  std::uint64_t windowStart = 0;
  std::uint64_t windowLength = 0;

  bool operator==(const LdmOpRequest&) const = default;
};

}  // namespace Fdisk
