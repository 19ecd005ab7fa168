// The trees of extents by which ext4 maps files, as they lie on the disk. The root stands in the inode.
#pragma once

#include <functional>
#include <optional>

#include "common/byte_view.h"
#include "resizer/ext/block_run_list.h"
#include "resizer/ext/superblock.h"

namespace resizer::Ext {

struct ExtentHeader {
  static constexpr std::uint16_t validMagic = 0xF30A;
  static constexpr int deepest = 5;  // enough for 2³² extents in the smallest blocks

  u16 magic, count, capacity;
  u16 depth;  // 0: a leaf
  u32 generation;
};
static_assert(sizeof(ExtentHeader) == 12);

/// In a leaf an extent, above the leaves the way to a child.
struct ExtentEntry {
  /// A length above this marks an unwritten extent, and counts from it.
  static constexpr std::uint32_t longest = 32768;
  static constexpr std::uint32_t longestOf(bool isUnwritten) { return longest - isUnwritten; }

  static ExtentEntry of(const BlockRun& run);
  static ExtentEntry ofChild(std::uint32_t logical, std::uint64_t block);
  BlockRun run() const;
  std::uint64_t child() const;

  u32 logical;               // the first block of the file that it covers
  std::array<u16, 4> words;  // length, block 47-32, 15-0, 31-16; or child 15-0, 31-16, 47-32, 0
};
static_assert(sizeof(ExtentEntry) == 12);

/// A node in bytes that somebody else keeps.
class ExtentNode {
 public:
  /// Nothing when the header is none, or claims more than the area holds.
  static std::optional<ExtentNode> in(std::span<const std::byte> area);
  static constexpr std::size_t capacityOf(std::size_t areaSize) {
    return (areaSize - sizeof(ExtentHeader)) / sizeof(ExtentEntry);
  }
  /// Fills the whole area.
  static void write(std::span<std::byte> area, unsigned depth, std::span<const ExtentEntry> entries);

  unsigned depth() const { return header_.depth.value(); }
  std::size_t size() const { return header_.count.value(); }
  ExtentEntry operator[](std::size_t index) const;
  std::vector<ExtentEntry> entries() const;
  /// How many entries begin at or before a block of the file.
  std::size_t countUpTo(std::uint64_t logical) const;

 private:
  ExtentNode(Common::ByteView area, const ExtentHeader& header) : area_(area), header_(header) {}

  Common::ByteView area_;
  ExtentHeader header_;
};

/// The blocks that the smallest tree of so many extents needs beside its root.
std::uint64_t ExtentTreeBlocks(std::uint64_t extents, std::uint32_t blockSize);

/// Writes that tree into the root and into exactly so many blocks, the leaves first. areaOf gives a block's bytes to
/// fill, which need last only until it is asked again.
void buildExtentTree(std::span<std::byte> root, std::span<const BlockRun> extents,
                     std::span<const std::uint64_t> blocks, std::uint32_t blockSize,
                     const std::function<std::span<std::byte>(std::uint64_t block)>& areaOf);

}  // namespace resizer::Ext
