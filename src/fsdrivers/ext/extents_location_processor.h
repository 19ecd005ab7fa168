// The map of ext4: a tree of extents with its root in the inode.
#pragma once

#include "fsdrivers/ext/location_processor.h"
#include "resizer/ext/extent_node.h"
#include "resizer/ext/inode_blocks.h"

namespace extfs {

class ExtentsLocationProcessor final : public InodeLocationProcessor {
 public:
  using InodeLocationProcessor::InodeLocationProcessor;

  std::uint64_t GetMaxBlocks() const override { return std::uint64_t{1} << 32; }
  unsigned GetMaxDepth() const override { return 16; }
  void InitializeMap(BlockMap map) const override { Ext::ExtentNode::write(map, 0, {}); }
  std::uint64_t GetFirstBlock(ConstBlockMap map) const override;
  Mapping Lookup(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const override;
  Mapped MapForWrite(BlockMap map, std::uint64_t logical, std::uint64_t count, bool isUnwritten,
                     MappingPathCache& path) override;
  std::uint64_t RemoveRange(BlockMap map, std::uint64_t first, std::uint64_t count, MappingPathCache& path) override;
  std::uint64_t Compact(BlockMap map, MappingPathCache& path) override;

 private:
  /// A node on the way from the root to a leaf.
  struct Step {
    BlockRef block;  // null: the root
    Ext::ExtentNode node;
    std::size_t index = 0;  // of the child that the way takes
  };
  struct Way {
    std::vector<Step> steps;
    std::uint64_t end;  // the first block of the file that a later leaf covers
  };

  Way Descend(ConstBlockMap map, std::uint64_t logical, MappingPathCache& path) const;
  static Mapping LookupInLeaf(const Way& way, std::uint64_t logical);
  std::uint64_t BlocksForSplit(const Way& way) const;
  std::uint64_t Store(BlockMap map, const Way& way, std::vector<Ext::ExtentEntry> entries, bool isAppending,
                      std::vector<resizer::BlockRun>& replaced);
  Ext::ExtentEntry NewNode(unsigned depth, std::span<const Ext::ExtentEntry> entries);

  Ext::InodeBlocks Locate(ConstBlockMap map);
  std::uint64_t Rebuild(BlockMap map, std::span<const resizer::BlockRun> extents, std::vector<std::uint64_t> oldNodes,
                        MappingPathCache& path);
};

}  // namespace extfs
