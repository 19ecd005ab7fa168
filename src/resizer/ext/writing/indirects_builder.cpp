/*
 * Turns the list of a file's blocks into the map that its inode holds. A caller asks for the
 * number of extra blocks, finds places for them, and passes exactly that many to the build, which
 * fills them through areaOf and links them to the inode. The two builders differ in what the
 * number depends on: pointers need it by the count of blocks, extents by the count of runs.
 */
#include "resizer/ext/writing/indirects_builder.h"

#include "resizer/errors.h"
#include "resizer/ext/extent_node.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

namespace {

constexpr unsigned levels = 3;

/// The inode points to the first block of each level; all others need a level above them.
std::uint64_t legacyMapBlocks(std::uint64_t dataBlocks, std::uint32_t blockSize) {
  if (dataBlocks >> 32) throw internalError("file too big");
  // Each round counts the blocks that point to the level below. One of them hangs on the inode,
  // the rest go into the next round. With 1,024 pointers in a block, 3,000 data blocks leave 2,988
  // behind the 12 direct ones; these need 3 blocks, and 2 of those need 1 more, so 4 in all.
  std::uint64_t below = dataBlocks - std::min<std::uint64_t>(dataBlocks, Inode::directBlocks), total = 0;
  for (unsigned level = 0; below != 0; ++level) {
    if (level == levels) throw internalError("too many indirect blocks");
    const std::uint64_t blocks = (below - 1) / (blockSize / sizeof(u32)) + 1;
    total += blocks;
    below = blocks - 1;
  }
  return total;
}

void storePointers(std::span<std::byte> area, std::span<const std::uint64_t> blocks) {
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    store(area.subspan(i * sizeof(u32)), u32(static_cast<std::uint32_t>(blocks[i])));
  }
}

std::unique_ptr<IndirectsBuilder> builderFor(const BlockRunList& data, std::uint32_t blockSize, bool hasExtents) {
  if (hasExtents) return std::make_unique<ExtentsIndirectsBuilder>(data, blockSize);
  return std::make_unique<LegacyIndirectsBuilder>(data, blockSize);
}

}  // namespace

LegacyIndirectsBuilder::LegacyIndirectsBuilder(const BlockRunList& data, std::uint32_t blockSize)
    : IndirectsBuilder(data, blockSize) {
  // A map of pointers is filled here without gaps, so a hole would shift all data behind it.
  if (data.logicalLength() != data.mappedBlocks()) throw internalError("unsupported for sparse files");
}

std::uint64_t LegacyIndirectsBuilder::IndirectCount() const {
  return legacyMapBlocks(data_.mappedBlocks(), blockSize_);
}

void LegacyIndirectsBuilder::Build(Inode& inode, std::span<const std::uint64_t> blocks, const AreaOf& areaOf) const {
  // The count also throws when three levels don't suffice. So the loop below neither runs out of
  // blocks nor passes the last pointer of the inode.
  if (blocks.size() != IndirectCount()) throw internalError("invalid amount of indirects given");
  std::vector<std::uint64_t> data;
  for (const BlockRun& run : data_.runs()) {
    for (std::uint32_t i = 0; i < run.length; ++i) data.push_back(run.physical + i);
  }
  const std::size_t direct = std::min<std::size_t>(data.size(), Inode::directBlocks), each = blockSize_ / sizeof(u32);
  // Pointers that the file doesn't need have to be 0.
  inode.blocks = {};
  storePointers(inode.map(), std::span(data).first(direct));
  std::span<const std::uint64_t> below = std::span(data).subspan(direct);
  for (std::size_t pointer = Inode::directBlocks; !below.empty(); ++pointer) {
    // For the 3,000 blocks above, the first three blocks given take 1,024, 1,024 and 940 pointers.
    // The inode's pointer 12 gets the first of them, and the other two become what the next level
    // points to. The fourth block holds these two, and pointer 13 leads to it.
    const std::span<const std::uint64_t> level = blocks.first((below.size() - 1) / each + 1);
    for (std::size_t i = 0; i < level.size(); ++i) {
      storePointers(areaOf(level[i]), below.subspan(i * each, std::min(each, below.size() - i * each)));
    }
    inode.blocks[pointer] = static_cast<std::uint32_t>(level[0]);
    below = level.subspan(1);
    blocks = blocks.subspan(level.size());
  }
}

std::uint64_t ExtentsIndirectsBuilder::IndirectCount() const {
  return ExtentTreeBlocks(data_.runs().size(), blockSize_);
}

void ExtentsIndirectsBuilder::Build(Inode& inode, std::span<const std::uint64_t> blocks, const AreaOf& areaOf) const {
  // The caller sets the flag before, as the same bytes of the inode would otherwise be read as
  // pointers.
  if (!inode.has(Inode::hasExtents)) throw internalError("only extents inodes are supported here");
  buildExtentTree(inode.map(), data_.runs(), blocks, blockSize_, areaOf);
}

void BuildIndirects(Inode& inode, const BlockRunList& data, std::span<const std::uint64_t> blocks,
                    std::uint32_t blockSize, const IndirectsBuilder::AreaOf& areaOf) {
  std::vector<std::byte> unwritten(areaOf ? 0 : blockSize);
  // Each block gets the same scratch bytes, one after the other, and their contents are dropped.
  // The number of blocks given must still be right.
  const IndirectsBuilder::AreaOf nowhere = [&](std::uint64_t) { return std::span(unwritten); };
  builderFor(data, blockSize, inode.has(Inode::hasExtents))->Build(inode, blocks, areaOf ? areaOf : nowhere);
}

std::uint64_t BlocksWithIndirects(std::uint64_t blocks, std::uint32_t blockSize, bool hasExtents) {
  // For extents this takes the worst case, in which no two blocks lie in a row and each is a run
  // of its own. Pointers cost the same wherever the blocks lie.
  return blocks + (hasExtents ? ExtentTreeBlocks(blocks, blockSize) : legacyMapBlocks(blocks, blockSize));
}

std::uint64_t FileBlocksWithIndirects(const BlockRunList& data, std::uint32_t blockSize, bool hasExtents) {
  // Exact for this list, unlike the bound above. Without extents, a list with holes throws here
  // already, when the builder is made.
  return data.mappedBlocks() + builderFor(data, blockSize, hasExtents)->IndirectCount();
}

}  // namespace resizer::Ext
