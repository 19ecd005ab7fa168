// Checks a bitmap of used blocks, read piece by piece, against the number of free ones that its file system states.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace resizer {

class FreeBlockCounter {
 public:
  /// Each piece but the last has chunkBits bits.
  FreeBlockCounter(std::uint64_t blocks, std::uint64_t freeBlocks, std::uint64_t chunkBits);

  void feed(std::span<const std::byte> chunk);
  /// Answers as Bitmap::MinimalSizeEstimate does. Throws when pieces are missing or the count was wrong.
  std::uint64_t finish() const;

 private:
  std::uint64_t blocks_, expected_, chunkBits_;
  std::uint64_t position_ = 0;
  std::uint64_t usedInFront_ = 0, usedBehind_ = 0;  // of the place where the expected ones would end if packed
};

}  // namespace resizer
