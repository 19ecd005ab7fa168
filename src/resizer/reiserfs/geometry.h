// Where superblock, bitmaps and journal of a ReiserFS volume lie.
#pragma once

#include <bit>

#include "common/rounding.h"
#include "resizer/reiserfs/layout.h"

namespace resizer {

constexpr bool IsSupportedBlockSize(std::uint64_t size) {
  return size >= 512 && size <= 8192 && std::has_single_bit(size);
}

namespace Reiser {

/// A group is what one block of bitmap covers. That is its first block; only the first group has it behind the
/// superblock.
struct Geometry {
  std::uint64_t blockSize, blockCount, journalBlocks;

  std::uint64_t superblock() const { return Superblock::place / blockSize; }
  std::uint64_t journalStart() const { return superblock() + 2; }
  std::uint64_t journalHeader() const { return journalStart() + journalBlocks; }
  /// The tree has what follows.
  std::uint64_t reservedEnd() const { return journalHeader() + 1; }

  std::uint64_t groupSize() const { return 8 * blockSize; }
  std::uint64_t groupCount() const { return Common::divideUp(blockCount, groupSize()); }
  std::uint64_t bitmapOf(std::uint64_t group) const { return group == 0 ? superblock() + 1 : group * groupSize(); }
  /// Past 65,535 the field holds 0.
  std::uint16_t statedGroupCount() const {
    return groupCount() > 0xFFFF ? 0 : static_cast<std::uint16_t>(groupCount());
  }

  bool isForTree(std::uint64_t block) const {
    return block >= reservedEnd() && block < blockCount && block % groupSize() != 0;
  }
  /// The n-th of those, from 0.
  std::uint64_t PackedBlock(std::uint64_t n) const {
    return n + reservedEnd() + (n + reservedEnd() - 1) / (groupSize() - 1);
  }
  /// Those blocks, and the reserved ones but the first bitmap.
  std::uint64_t DataCapacity() const { return blockCount - groupCount(); }
};

}  // namespace Reiser
}  // namespace resizer
