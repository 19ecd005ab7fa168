/*
 * Walks the map of an inode, be it a tree of extents or blocks of pointers, and shows what it
 * finds to virtual handlers. Both walks end in visitRun for data and visitMapBlock for the map's
 * own blocks, and each of these passes through count before a handler sees anything.
 * InodeLocationProcessor collects what it is shown, and the two locate functions run one such walk
 * each and take its result.
 */
#include "resizer/ext/inode_blocks.h"

#include "fdisk/buffer.h"
#include "resizer/errors.h"
#include "resizer/ext/extent_node.h"

namespace resizer::Ext {

void InodeBlocksProcessor::OnRun(const BlockRun& run) {
  for (std::uint32_t i = 0; i < run.length; ++i, ++position_) OnBlock(run.physical + i, {});
}

void InodeBlocksProcessor::count(std::uint64_t first, std::uint64_t blocks) {
  blocksCounted_ += blocks;
  // The total covers data, map and attribute blocks together, so a damaged map that repeats itself
  // comes to an end. In a volume of 100 blocks, 10 from block 90 still pass.
  if (first == 0 || first + blocks > layout_.blockCount || blocksCounted_ > layout_.blockCount) {
    throw InvalidBlockList();
  }
}

void InodeBlocksProcessor::visitAttributeBlock(std::uint64_t block) {
  count(block, 1);
  OnAttributeBlock(block);
}

void InodeBlocksProcessor::visitRun(const BlockRun& run) {
  // A run may begin behind position_, which leaves a hole, but not before it, which would overlap
  // or go back.
  if (run.length == 0 || run.logical < position_) throw CorruptInode();
  count(run.physical, run.length);
  dataBlocksCounted_ += run.length;
  position_ = run.logical;
  OnRun(run);
  // Set again here because an OnRun that is overridden need not move it.
  position_ = run.end();
}

template <class Descend>
void InodeBlocksProcessor::visitMapBlock(std::uint64_t block, Descend descend) {
  // Counted first, so that a block outside the volume is never read.
  count(block, 1);
  Fdisk::AlignedBuffer buffer(layout_.blockSize);
  read_(block, buffer.data());
  OnBlock(block, buffer.bytes());
  descend(buffer.bytes());
}

void InodeBlocksProcessor::WalkExtentTree(std::span<const std::byte> root) {
  const auto node = ExtentNode::in(root);
  if (!node || node->depth() > ExtentHeader::deepest) throw CorruptInode();
  walkExtents(*node);
}

void InodeBlocksProcessor::walkExtents(const ExtentNode& node) {
  constexpr std::uint64_t longestFile = std::uint64_t{1} << 32;
  for (std::size_t i = 0; i < node.size(); ++i) {
    if (node.depth() == 0) {
      const BlockRun run = node[i].run();
      if (run.end() > longestFile) throw CorruptInode();
      visitRun(run);
      continue;
    }
    visitMapBlock(node[i].child(), [&](std::span<const std::byte> bytes) {
      const auto child = ExtentNode::in(bytes);
      // The depth falls by one at each step, so the recursion ends, even if a node names itself as
      // its child.
      if (!child || child->depth() + 1 != node.depth()) throw CorruptInode();
      walkExtents(*child);
    });
  }
}

/// span: the blocks of the file that lie below each pointer.
void InodeBlocksProcessor::walkPointers(std::span<const std::byte> pointers, std::uint64_t logical,
                                        std::uint64_t span) {
  const std::size_t count = pointers.size() / sizeof(u32);
  const auto at = [&](std::size_t i) -> std::uint64_t { return Common::ByteView(pointers).at<u32>(4 * i)->value(); };
  // Moves on by the run just found and sets length back to 1. The pointers 50, 51, 52, 0, 90 give
  // a run of 3, a hole and a run of 1.
  for (std::size_t i = 0, length = 1; i < count; i += std::exchange(length, 1)) {
    const std::uint64_t block = at(i);
    if (block == 0) continue;
    if (span == 1) {
      while (i + length < count && at(i + length) == block + length) ++length;
      visitRun({logical + i, block, static_cast<std::uint32_t>(length)});
      continue;
    }
    visitMapBlock(block, [&](std::span<const std::byte> below) {
      walkPointers(below, logical + i * span, span / (below.size() / sizeof(u32)));
    });
  }
}

void InodeBlocksProcessor::walkMap(const Inode& inode) {
  if (inode.has(Inode::hasExtents)) return WalkExtentTree(inode.map());
  walkPointers(inode.map().first(Inode::directBlocks * sizeof(u32)), 0, 1);
  std::uint64_t logical = Inode::directBlocks, span = 1;
  // With blocks of 4096 bytes the three pointers begin at 12, 1036 and 1049612 and span 1024,
  // 1024² and 1024³ blocks.
  for (std::size_t i = Inode::directBlocks; i < inode.blocks.size(); ++i, logical += span) {
    span *= layout_.blockSize / sizeof(u32);
    walkPointers(inode.map().subspan(i * sizeof(u32), sizeof(u32)), logical, span);
  }
}

// Locating.

void InodeLocationProcessor::OnBlock(std::uint64_t block, std::span<const std::byte>) {
  // Only blocks of the map come here, as the OnRun below keeps data away from it.
  if (!visited_.insert(block).second) throw CorruptInode();
  found_.map.push_back(block);
}

void InodeLocationProcessor::OnRun(const BlockRun& run) { found_.data.insert(run); }

InodeBlocks InodeLocationProcessor::take() {
  std::ranges::reverse(found_.map);
  return std::move(found_);
}

InodeBlocks locateInode(const Inode& inode, const Layout& layout, const ReadBlock& read) {
  InodeLocationProcessor locator(layout, read);
  locator.walkMap(inode);
  return locator.take();
}

InodeBlocks locateExtents(std::span<const std::byte> root, const Layout& layout, const ReadBlock& read) {
  InodeLocationProcessor locator(layout, read);
  locator.WalkExtentTree(root);
  return locator.take();
}

}  // namespace resizer::Ext
