// The nodes of an NTFS index, which is a B-tree: its root lies in a record, its other nodes in blocks.
#pragma once

#include <vector>

#include "common/byte_view.h"
#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

enum class Collation : std::uint32_t { FileName = 1, Number = 16, SecurityHash = 18, Numbers = 19 };

/// Stands before the node in the root.
struct IndexRoot {
  u32 attributeType, collation;
  u32 blockSize;
  std::uint8_t blockUnits;
  std::array<std::byte, 3> unused;
};
static_assert(sizeof(IndexRoot) == 16);

/// Stands before the node in a block.
struct IndexBlock {
  std::array<char, 4> magic;
  u16 fixupPlace, fixupCount;
  u64 logPlace;
  u64 vcn;
};
static_assert(sizeof(IndexBlock) == 24);

struct NodeHeader {
  static constexpr std::uint32_t hasChildren = 1;

  u32 firstEntry;  // from here
  u32 usedSize, size;
  u32 flags;
};
static_assert(sizeof(NodeHeader) == 16);

/// The key follows; the block of the smaller keys, if there is one, is named in the entry's last 8 bytes.
struct EntryHeader {
  enum Flag : std::uint16_t { hasChild = 1, isLast = 2 };

  u64 file;  // outside directories: place and size of the entry's data, 16 bits each
  u16 size, keySize;
  u16 flags;
  u16 unused;
};
static_assert(sizeof(EntryHeader) == 16);

/// A node as it was read. The entries look into the bytes that it was read from.
struct IndexNodeView {
  std::vector<Common::ByteView> entries;  // without their children, and without the one that ends the node
  std::vector<std::uint64_t> children;    // none, or one more than entries
};

/// Blocks are counted in clusters, or in 512 bytes where they are smaller than one.
constexpr std::uint32_t ClustersPerIndexBlock(std::uint32_t clusterSize, std::uint32_t blockSize) {
  return blockSize / (blockSize < clusterSize ? 512 : clusterSize);
}

/// Takes the bytes from the node's header on. Throws CorruptIndex.
IndexNodeView ParseIndexNode(Common::ByteView node);
/// Checks a block as it was read, takes its marks off and answers its node. Throws CorruptIndex.
Common::ByteView UnpackIndexBlock(std::span<std::byte> block, std::uint64_t vcn);

}  // namespace resizer::Ntfs
