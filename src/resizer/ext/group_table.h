// The descriptors of all block groups of an ext volume, in memory.
#pragma once

#include <span>
#include <vector>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/group_descriptor.h"
#include "resizer/ext/layout.h"

namespace resizer::Ext {

/// A group that the volume doesn't have is CorruptGroupDescriptor.
class GroupTable {
 public:
  /// All zeros, for a new volume.
  explicit GroupTable(const Layout& layout);
  GroupTable(const Layout& layout, const ReadBlock& read);

  const Layout& layout() const { return layout_; }
  /// Reads the block that holds this group's descriptor again.
  void reload(std::uint32_t group, const ReadBlock& read);

  /// The high halves are 0 where the volume has none.
  GroupDescriptor operator[](std::uint32_t group) const;
  void set(std::uint32_t group, const GroupDescriptor& descriptor);
  /// As it lies on the disk.
  std::span<const std::byte> bytes(std::uint32_t group) const;
  /// The whole block of descriptors that this group's is in.
  std::span<const std::byte> blockOf(std::uint32_t group) const;

  std::uint64_t GetBlockBitmapBlock(std::uint32_t group) const { return (*this)[group].blockBitmap(); }
  std::uint64_t GetInodeBitmapBlock(std::uint32_t group) const { return (*this)[group].inodeBitmap(); }
  std::uint64_t GetInodeTableBlock(std::uint32_t group) const { return (*this)[group].inodeTable(); }
  std::uint32_t GetFreeBlocks(std::uint32_t group) const { return (*this)[group].freeBlocks(); }
  std::uint32_t GetFreeInodes(std::uint32_t group) const { return (*this)[group].freeInodes(); }
  std::uint32_t GetUsedDirs(std::uint32_t group) const { return (*this)[group].directories(); }

  // A value that the group can't have is an internal error.
  void SetBlockBitmapBlock(std::uint32_t group, std::uint64_t block);
  void SetInodeBitmapBlock(std::uint32_t group, std::uint64_t block);
  void SetInodeTableBlock(std::uint32_t group, std::uint64_t block);
  void SetFreeBlocks(std::uint32_t group, std::uint64_t count);
  void SetFreeInodes(std::uint32_t group, std::uint64_t count);
  void SetUsedDirs(std::uint32_t group, std::uint64_t count);
  void SetUnusedInodes(std::uint32_t group, std::uint64_t count);

  // What was never written. Without checksums of descriptors everything was.
  bool IsInodeTableUninit(std::uint32_t group) const { return has(group, GroupDescriptor::inodesUninitialised); }
  bool IsBlockBitmapUninit(std::uint32_t group) const { return has(group, GroupDescriptor::blocksUninitialised); }
  bool IsInodeTableZeroed(std::uint32_t group) const { return has(group, GroupDescriptor::tableIsZeroed); }
  /// At the end of its table.
  std::uint32_t GetUnusedInodes(std::uint32_t group) const;

  // The blocks of all inode tables have an index, group after group.
  std::uint64_t tableBlock(std::uint64_t index) const;
  /// Whether it may hold anything at all, in some of its inodes.
  bool IsUnusedInodeTableBlock(std::uint64_t index) const;

  /// The block bitmaps of a flexible group, then its inode bitmaps, then its tables.
  BlockRunList GetFlexGroupMap(std::uint32_t flexGroup) const;

  /// Marks the groups that hold nothing as never written.
  void OnGroupCountsUpdated();
  /// For a volume whose unused inodes may not have come along.
  void OnBeforeMetadataWrite();
  void UpdateDescriptorChecksums(const Superblock& super);
  /// Throws unless the checksums are right and the first group was written.
  void verify(const Superblock& super) const;

 private:
  bool has(std::uint32_t group, GroupDescriptor::Flag flag) const {
    return (*this)[group].has(flag) && layout_.hasGroupChecksums;
  }
  template <class Edit>
  void change(std::uint32_t group, Edit edit);
  std::uint64_t checked(std::uint64_t block) const;
  std::size_t placeOf(std::uint32_t group) const;

  Layout layout_;
  std::vector<std::byte> blocks_;
};

}  // namespace resizer::Ext
