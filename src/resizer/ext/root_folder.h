// The way from the superblock of ext2 to ext4 to the root folder, as it lies on the disk.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>

namespace resizer::Ext {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;

/// The first one stands in the block behind the superblock's.
struct GroupDescriptor {
  little_uint32_buf_t blockBitmapLow, inodeBitmapLow, inodeTableLow;
  std::array<std::byte, 28> unused;
  little_uint32_buf_t inodeTableHigh;  // with the 64-bit feature
};
static_assert(offsetof(GroupDescriptor, inodeTableHigh) == 40);

struct Inode {
  enum Flag : std::uint32_t { hasExtents = 0x80000, holdsItsContent = 0x10000000 };
  static constexpr std::uint32_t rootFolder = 2;  // its number; they count from 1
  static constexpr std::uint16_t typeMask = 0xF000, folder = 0x4000;

  little_uint16_buf_t mode;
  std::array<std::byte, 30> unused;
  little_uint32_buf_t flags;
  std::array<std::byte, 4> unused2;
  std::array<little_uint32_buf_t, 15> blocks;  // or the root of a tree of extents
};
static_assert(offsetof(Inode, blocks) == 40);

/// A node of a tree of extents, with its first entry.
struct ExtentNode {
  static constexpr std::uint16_t validMagic = 0xF30A;
  static constexpr int deepest = 5;

  little_uint16_buf_t magic, count, capacity;
  little_uint16_buf_t depth;  // 0: a leaf
  std::array<std::byte, 8> unused;
  std::array<little_uint16_buf_t, 4> entry;

  /// The block of the node below. In front of leaves.
  std::uint64_t child() const { return join(2, 1, 0); }
  /// Where the file's first blocks lie. In leaves.
  std::uint64_t start() const { return join(1, 3, 2); }

 private:
  std::uint64_t join(std::size_t high, std::size_t middle, std::size_t low) const {
    return std::uint64_t{entry[high].value()} << 32 | std::uint64_t{entry[middle].value()} << 16 | entry[low].value();
  }
};
static_assert(sizeof(ExtentNode) == 24);

struct FolderEntry {
  little_uint32_buf_t inode;
  little_uint16_buf_t length;
  std::uint8_t nameLength, type;
  char name;  // its first letter
};

}  // namespace resizer::Ext
