// What ext knows of one block group, as it lies on the disk.
#pragma once

#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// The first one stands in the block behind the superblock's. Without the 64-bit feature it ends behind the checksum.
struct GroupDescriptor {
  /// With GroupChecksums or Checksums: what was never written, and holds whatever was there.
  enum Flag : std::uint16_t { inodesUninitialised = 0x1, blocksUninitialised = 0x2, tableIsZeroed = 0x4 };

  u32 blockBitmapLow, inodeBitmapLow, inodeTableLow;
  u16 freeBlocksLow, freeInodesLow, directoriesLow;
  u16 flags;
  std::array<std::byte, 8> unused1;
  u16 unusedInodesLow;  // at the end of the inode table
  u16 checksum;
  u32 blockBitmapHigh, inodeBitmapHigh, inodeTableHigh;
  u16 freeBlocksHigh, freeInodesHigh, directoriesHigh, unusedInodesHigh;
  std::array<std::byte, 12> unused2;

  std::uint64_t blockBitmap() const { return join(blockBitmapLow, blockBitmapHigh); }
  std::uint64_t inodeBitmap() const { return join(inodeBitmapLow, inodeBitmapHigh); }
  std::uint64_t inodeTable() const { return join(inodeTableLow, inodeTableHigh); }
  std::uint32_t freeBlocks() const { return join(freeBlocksLow, freeBlocksHigh); }
  std::uint32_t freeInodes() const { return join(freeInodesLow, freeInodesHigh); }
  std::uint32_t directories() const { return join(directoriesLow, directoriesHigh); }
  std::uint32_t unusedInodes() const { return join(unusedInodesLow, unusedInodesHigh); }
  bool has(Flag flag) const { return flags.value() & flag; }

  void setBlockBitmap(std::uint64_t block) { split(block, blockBitmapLow, blockBitmapHigh); }
  void setInodeBitmap(std::uint64_t block) { split(block, inodeBitmapLow, inodeBitmapHigh); }
  void setInodeTable(std::uint64_t block) { split(block, inodeTableLow, inodeTableHigh); }
  void setFreeBlocks(std::uint32_t count) { split(count, freeBlocksLow, freeBlocksHigh); }
  void setFreeInodes(std::uint32_t count) { split(count, freeInodesLow, freeInodesHigh); }
  void setDirectories(std::uint32_t count) { split(count, directoriesLow, directoriesHigh); }
  void setUnusedInodes(std::uint32_t count) { split(count, unusedInodesLow, unusedInodesHigh); }
  void set(Flag flag) { flags = static_cast<std::uint16_t>(flags.value() | flag); }
  void clear(Flag flag) { flags = static_cast<std::uint16_t>(flags.value() & ~flag); }

 private:
  static std::uint64_t join(const u32& low, const u32& high) { return low.value() | std::uint64_t{high.value()} << 32; }
  static std::uint32_t join(const u16& low, const u16& high) { return low.value() | std::uint32_t{high.value()} << 16; }
  static void split(std::uint64_t block, u32& low, u32& high) {
    low = static_cast<std::uint32_t>(block);
    high = static_cast<std::uint16_t>(block >> 32);  // block numbers have 48 bits
  }
  static void split(std::uint32_t value, u16& low, u16& high) {
    low = static_cast<std::uint16_t>(value);
    high = static_cast<std::uint16_t>(value >> 16);
  }
};
static_assert(sizeof(GroupDescriptor) == 64 && offsetof(GroupDescriptor, checksum) == 30);

}  // namespace resizer::Ext
