// Writes the bitmaps, descriptors and superblocks of an ext volume.
#pragma once

#include "resizer/ext/ext_processor.h"
#include "resizer/framework/block_gatherer.h"

namespace resizer::Ext {

class MetadataWriter {
 public:
  MetadataWriter(ExtProcessor& volume, const ExtProcessor::BootBlock& bootBlock)
      : volume_(volume), layout_(volume.layout()), bootBlock_(bootBlock), out_(volume) {}

  /// For whatever else is to be written before the superblock.
  BlockGatherer& out() { return out_; }

  /// The blocks that files use, a bit each for the 64 from this one on.
  using UsedFrom = std::function<std::uint64_t(std::uint64_t block)>;
  /// Sets the counts of all groups and of the superblock. What it is given outlives the writer.
  void count(UsedFrom usedFrom, const Bitmap& inodes, std::span<const std::uint32_t> foldersByGroup);
  /// Those that were counted, but for groups that are marked as never written. Answers the volume's least size in
  /// blocks, as a bitmap estimates it.
  std::uint64_t writeBitmaps();

  /// Superblock and descriptors in all their copies. The first come last, when all else is on the medium.
  void WriteMetadata();
  void WriteGroupCopies(std::uint32_t group);

 private:
  void buildBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap) const;
  void buildInodeBitmap(std::uint32_t group, std::span<std::byte> bitmap) const;

  ExtProcessor& volume_;
  const Layout& layout_;
  const ExtProcessor::BootBlock bootBlock_;
  BlockGatherer out_;
  UsedFrom usedFrom_;
  const Bitmap* inodes_ = nullptr;
};

/// The superblock keeps a spare of the journal's map.
void backUpJournalInode(Superblock& super, const Inode& journal);

}  // namespace resizer::Ext
