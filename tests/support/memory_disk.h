// A disk in memory that can fail on demand.
#pragma once

#include <cstddef>
#include <cstdint>
#include <set>
#include <span>
#include <vector>

#include "fdisk/simple_disk.h"

class MemoryDisk : public Fdisk::SimpleDisk {
 public:
  explicit MemoryDisk(std::uint64_t sectors, std::uint32_t sectorSize = 512);

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;

  std::span<std::byte> sector(std::uint64_t number);
  std::vector<std::byte>& bytes() { return bytes_; }

  std::set<std::uint64_t> unreadable, unwritable;  // sectors whose reading or writing fails
  /// The write after so many good ones fails, and all that follow: the power is gone.
  std::uint64_t writesLeft = ~std::uint64_t{0};
  std::uint64_t reads = 0, failedReads = 0, writes = 0;

 private:
  std::vector<std::byte> bytes_;
};
