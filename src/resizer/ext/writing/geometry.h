// How many blocks, groups and inodes an ext volume gets for what it is to hold.
#pragma once

#include <optional>

#include "resizer/ext/layout.h"

namespace resizer::Ext {

struct Demand {
  std::uint64_t blocks;  // beside the metadata
  std::uint64_t inodes;  // with the reserved ones
};

// All three set the numbers of blocks and inodes in a superblock that has its features and the sizes of blocks, groups
// and inodes.

/// At most so many blocks, with the inodes that are wanted as far as the demand leaves room for their tables. Answers
/// false when it doesn't fit.
bool DoCalculateParameters(Superblock& super, std::uint64_t room, const Demand& demand, std::uint32_t bytesPerInode);
bool calculateSmallest(Superblock& super, std::uint64_t room, const Demand& demand);
/// The only group of a volume is no larger than it must be.
void trimOnlyGroup(Superblock& super);

/// Block numbers have 32 bits in all that is written.
inline constexpr std::uint64_t mostBlocks = 0xFFFFFFFC;

}  // namespace resizer::Ext
