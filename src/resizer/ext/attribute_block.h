// The extended attributes of an ext file as they lie on the disk: at the end of its inode, and in a block of their own.
#pragma once

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// Also stands in front of the entries in an inode.
inline constexpr std::uint32_t attributeMagic = 0xEA020000;

/// Files with the same attributes share a block.
struct AttributeBlockHeader {
  u32 magic;
  u32 references;
  u32 blocks;
  std::array<std::byte, 20> unused;

  bool isValid() const { return magic.value() == attributeMagic && references.value() != 0 && blocks.value() == 1; }
};
static_assert(sizeof(AttributeBlockHeader) == 32);

/// Followed by its name. Four zero bytes end the list.
struct AttributeEntry {
  enum Prefix : std::uint8_t { user = 1, accessList, defaultAccessList, trusted, lustre, security };

  std::uint8_t nameLength, prefix;
  u16 valuePlace;  // from the start of the block; in an inode from the first entry
  u32 valueInode, valueSize;
  u32 hash;

  std::size_t size() const { return (sizeof *this + nameLength + 3) / 4 * 4; }
};
static_assert(sizeof(AttributeEntry) == 16);

}  // namespace resizer::Ext
