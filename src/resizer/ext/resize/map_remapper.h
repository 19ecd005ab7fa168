// Brings the maps of ext files up to where their blocks go.
//
// A map is changed where it stands. But extents may fall into pieces, and a tree with a leaf that can't hold its pieces
// is moved as it is and built anew afterwards.
#pragma once

#include "resizer/ext/resize/remap_plan.h"
#include "resizer/framework/block_gatherer.h"

namespace resizer::Ext {

class MapRemapper {
 public:
  MapRemapper(const ExtProcessor& source, ExtProcessor& destination, RemapPlan& plan)
      : source_(source), destination_(destination), plan_(plan) {}

  /// Before anything else: finds the trees that must be built anew, and sets their blocks aside. Answers how many
  /// blocks that will write.
  std::uint64_t PlanExtentRebuild();
  /// When inodes and blocks have arrived.
  void RebuildFragmentedExtents(BlockGatherer& out);

  // Both take numbers of the source.
  void RemapInodeRoot(Inode& inode, std::uint32_t index) const;
  void RemapTreeBlock(std::uint64_t block, std::span<std::byte> contents) const;

 private:
  /// The extents that it becomes.
  void RemapRun(const BlockRun& run, BlockRunList& pieces) const;
  BlockRunList RemapRunList(std::span<const BlockRun> runs) const;
  void RemapExtentNode(std::span<std::byte> node) const;
  void RemapIndirectBlock(std::span<std::byte> pointers) const;
  std::uint64_t planFile(std::uint32_t index, std::span<const std::byte> record);
  void rebuild(Inode& inode, std::vector<std::uint64_t> blocks, BlockGatherer& out);

  const ExtProcessor& source_;
  ExtProcessor& destination_;
  RemapPlan& plan_;
  std::map<std::uint32_t, std::vector<std::uint64_t>> fragmented_;  // by index in the destination: their further blocks
  std::set<std::uint64_t> oldTrees_;                                // their blocks in the source
};

}  // namespace resizer::Ext
