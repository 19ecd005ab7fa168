// The walk over all blocks of an ext file, and the list of them that it gives.
#pragma once

#include <set>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/inode.h"
#include "resizer/ext/layout.h"

namespace resizer::Ext {

class ExtentNode;

/// Is shown the blocks of a file in their order, each block of its map in front of those below it.
///
/// A block outside the volume, or more blocks than it has, is InvalidBlockList; a tree that is none or out of order is
/// CorruptInode.
class InodeBlocksProcessor {
 public:
  InodeBlocksProcessor(const Layout& layout, const ReadBlock& read) : layout_(layout), read_(read) {}
  virtual ~InodeBlocksProcessor() = default;

  /// Of an inode whose map is one: no device and no short link.
  void walkMap(const Inode& inode);
  void WalkExtentTree(std::span<const std::byte> root);
  void visitAttributeBlock(std::uint64_t block);

  /// mapContents: empty for a block of data.
  virtual void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) = 0;
  /// An extent, or pointers to blocks that follow one another. Calls OnBlock for each.
  virtual void OnRun(const BlockRun& run);
  virtual void OnAttributeBlock(std::uint64_t) {}
  virtual void OnInode(std::span<const std::byte>) {}

 protected:
  const Layout& layout_;
  std::uint64_t position_ = 0;  // in the file: of the block or run at hand, and afterwards behind the last
  std::uint64_t blocksCounted_ = 0, dataBlocksCounted_ = 0;

 private:
  void count(std::uint64_t first, std::uint64_t blocks);
  void visitRun(const BlockRun& run);
  template <class Descend>
  void visitMapBlock(std::uint64_t block, Descend descend);
  void walkExtents(const ExtentNode& node);
  void walkPointers(std::span<const std::byte> pointers, std::uint64_t logical, std::uint64_t span);

  const ReadBlock& read_;
};

struct InodeBlocks {
  BlockRunList data;               // a run for each extent, where it has extents
  std::vector<std::uint64_t> map;  // the blocks of pointers or of the tree, each behind those below it
};

/// A map that holds one of its blocks twice is CorruptInode.
class InodeLocationProcessor : public InodeBlocksProcessor {
 public:
  using InodeBlocksProcessor::InodeBlocksProcessor;

  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override;
  void OnRun(const BlockRun& run) override;
  InodeBlocks take();

 private:
  std::set<std::uint64_t> visited_;
  InodeBlocks found_;
};

InodeBlocks locateInode(const Inode& inode, const Layout& layout, const ReadBlock& read);
InodeBlocks locateExtents(std::span<const std::byte> root, const Layout& layout, const ReadBlock& read);

}  // namespace resizer::Ext
