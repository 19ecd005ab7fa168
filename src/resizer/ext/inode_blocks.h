// All blocks of an ext file, found by walking its map.
#pragma once

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/inode.h"
#include "resizer/ext/layout.h"

namespace resizer::Ext {

struct InodeBlocks {
  BlockRunList data;               // a run for each extent, where it has extents
  std::vector<std::uint64_t> map;  // the blocks of pointers or of the tree, each behind those below it
};

/// Of an inode whose map is one: no device and no short link. A map that leaves the volume, is out of order, or holds
/// itself is CorruptInode.
InodeBlocks locateInode(const Inode& inode, const Layout& layout, const ReadBlock& read);
InodeBlocks locateExtents(std::span<const std::byte> root, const Layout& layout, const ReadBlock& read);

}  // namespace resizer::Ext
