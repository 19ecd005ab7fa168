/*
 * Takes a bitmap in consecutive chunks and counts the used blocks in front of block expected_ and
 * behind it separately. With 100 blocks, 60 of them free, and 15 used ones behind the first 40,
 * finish answers 40 + 15 = 55.
 */
#include "resizer/framework/free_block_counter.h"

#include <algorithm>

#include "resizer/errors.h"
#include "resizer/framework/bitmap.h"

namespace resizer {

FreeBlockCounter::FreeBlockCounter(std::uint64_t blocks, std::uint64_t freeBlocks, std::uint64_t chunkBits)
    : blocks_(blocks), expected_(blocks - freeBlocks), chunkBits_(chunkBits) {
  if (freeBlocks > blocks) throw internalError("free block count too big");
}

void FreeBlockCounter::feed(std::span<const std::byte> chunk) {
  const std::uint64_t bits = std::min(chunkBits_, blocks_ - position_);
  // The inner min makes this 0 once position_ has passed expected_, where the unsigned difference
  // would wrap.
  const std::uint64_t inFront = std::min(bits, expected_ - std::min(expected_, position_));
  usedInFront_ += CountSetBits(chunk, 0, inFront);
  usedBehind_ += CountSetBits(chunk, inFront, bits);
  position_ += bits;
}

std::uint64_t FreeBlockCounter::finish() const {
  if (position_ < blocks_) throw internalError("incomplete bitmap");
  if (usedInFront_ + usedBehind_ != expected_) throw internalError("incorrect free block count");
  return expected_ + usedBehind_;
}

}  // namespace resizer
