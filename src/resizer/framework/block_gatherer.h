// Gathers blocks that are made one by one and in any order, so that neighbours reach the disk in one write.
#pragma once

#include "fdisk/buffer.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

/// Each block is named once. What isn't flushed is dropped.
class BlockGatherer {
 public:
  explicit BlockGatherer(FSProcessor& destination);

  /// Zeros, to be filled before the next call.
  std::span<std::byte> add(std::uint64_t block);
  void addZeros(std::uint64_t first, std::uint64_t count);
  void flush();

 private:
  struct Entry {
    std::uint64_t block;
    const std::byte* contents;  // null: zeros
  };

  FSProcessor& destination_;
  const std::size_t blockSize_, capacity_;
  Fdisk::AlignedBuffer gathered_, sorted_;
  std::vector<Entry> entries_;
};

}  // namespace resizer
