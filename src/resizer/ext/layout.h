// Where things lie on an ext volume, by the numbers of its superblock.
#pragma once

#include <functional>

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// The checks that no volume of any version fails, in 64 bits throughout: the numbers are those of a stranger.
bool hasPlausibleLayout(const Superblock& super, std::uint32_t sectorSize);
/// Whether revision, maker, first data block and clusters are as Linux has them.
bool hasKnownForm(const Superblock& super);

/// Fills a block's worth of bytes from a block of the volume, or throws.
using ReadBlock = std::function<void(std::uint64_t block, std::byte* buffer)>;

/// Of a superblock that is plausible.
struct Layout {
  explicit Layout(const Superblock& super);

  std::uint64_t groupStart(std::uint32_t group) const { return firstDataBlock + std::uint64_t{group} * blocksPerGroup; }
  /// The last group may be shorter.
  std::uint32_t groupLength(std::uint32_t group) const;
  /// Of a block from the first data block on.
  std::uint32_t groupOf(std::uint64_t block) const {
    return static_cast<std::uint32_t>((block - firstDataBlock) / blocksPerGroup);
  }
  bool hasSuperblock(std::uint32_t group) const;
  /// The blocks at a group's start that hold a superblock and descriptors, or are reserved for more of those.
  std::uint32_t headLength(std::uint32_t group) const;
  /// The same without the reserved ones, which belong to the resize inode.
  std::uint32_t GroupMetaBlocks(std::uint32_t group) const;
  /// All of those, the bitmaps, the inode tables, and what lies in front of the first group.
  std::uint64_t MetadataBlocksTotal() const;
  /// The block that holds the first copy of a group's descriptor.
  std::uint64_t descriptorBlock(std::uint32_t group) const;
  bool isInMetaGroup(std::uint32_t group) const { return group / descriptorsPerBlock >= descriptorBlocks; }
  /// The bytes of a group for each of its inodes.
  std::uint32_t roomPerInode() const {
    return static_cast<std::uint32_t>(std::uint64_t{blocksPerGroup} * inodeSize / inodeTableBlocks);
  }
  /// The blocks of inode tables that hold reserved inodes.
  std::uint32_t reservedTableBlocks() const { return (reservedInodes - 1) / inodesPerBlock + 1; }

  std::uint32_t blockSize, inodeSize, descriptorSize;
  std::uint64_t blockCount;
  std::uint32_t firstDataBlock, blocksPerGroup, groupCount;
  std::uint32_t inodeCount, inodesPerGroup, inodesPerBlock, inodeTableBlocks;
  std::uint32_t descriptorsPerBlock;
  std::uint32_t descriptorBlocks;  // behind each superblock; those of later groups lie in their meta groups
  std::uint32_t reservedDescriptorBlocks;
  std::uint32_t reservedInodes;
  std::uint32_t flexGroupSize;  // so many groups keep their bitmaps and tables together
  bool hasGroupChecksums;       // only then do the flags of descriptors count

 private:
  std::uint64_t superblocksAmong(std::uint64_t firstGroups) const;

  bool hasSparseSuperblocks_, hasTwoSpares_;
  std::array<std::uint32_t, 2> spareGroups_;
};

}  // namespace resizer::Ext
