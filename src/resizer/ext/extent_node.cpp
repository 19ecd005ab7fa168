/*
 * Turns runs of blocks into the extent trees of ext4 and reads such trees back. ExtentEntry packs
 * a run or the way to a child into twelve bytes, and ExtentNode checks, reads and writes one node
 * of entries. buildExtentTree writes a whole tree from the leaves up, into blocks whose number the
 * caller first gets from ExtentTreeBlocks.
 */
#include "resizer/ext/extent_node.h"

#include "resizer/errors.h"
#include "resizer/ext/inode.h"

namespace resizer::Ext {

namespace {

// The inode's 60 bytes hold a header and 4 entries of 12 bytes each.
constexpr std::size_t rootCapacity = ExtentNode::capacityOf(sizeof(Inode::blocks));

u16 wordOf(std::uint64_t number, int shift) { return u16(static_cast<std::uint16_t>(number >> shift)); }

std::uint64_t join(const u16& high, const u16& middle, const u16& low) {
  return std::uint64_t{high.value()} << 32 | std::uint64_t{middle.value()} << 16 | low.value();
}

}  // namespace

ExtentEntry ExtentEntry::of(const BlockRun& run) {
  // An unwritten run may have one block less, 32,767, so that its length plus 32,768 still fits in
  // 16 bits. Ten unwritten blocks are stored as 32,778, while 32,768 itself is a written extent.
  if (run.length > longestOf(run.isUnwritten)) throw internalError("invalid extent length");
  return {u32(static_cast<std::uint32_t>(run.logical)),
          {wordOf(run.length + (run.isUnwritten ? longest : 0), 0), wordOf(run.physical, 32), wordOf(run.physical, 0),
           wordOf(run.physical, 16)}};
}

ExtentEntry ExtentEntry::ofChild(std::uint32_t logical, std::uint64_t block) {
  // The words stand in another order than in a leaf. Block 0x123456789 is stored here as 0x6789,
  // 0x2345, 0x1, but behind a leaf's length as 0x1, 0x6789, 0x2345.
  return {u32(logical), {wordOf(block, 0), wordOf(block, 16), wordOf(block, 32), u16(0)}};
}

BlockRun ExtentEntry::run() const {
  const std::uint32_t length = words[0].value();
  const bool isUnwritten = length > longest;
  return {logical.value(), join(words[1], words[3], words[2]), isUnwritten ? length - longest : length, isUnwritten};
}

std::uint64_t ExtentEntry::child() const { return join(words[2], words[1], words[0]); }

std::optional<ExtentNode> ExtentNode::in(std::span<const std::byte> area) {
  const Common::ByteView view(area);
  const auto header = view.at<ExtentHeader>(0);
  // An area too small for a header ends here, before capacityOf could wrap round below zero.
  if (!header || header->magic.value() != ExtentHeader::validMagic) return std::nullopt;
  const std::size_t count = header->count.value(), capacity = header->capacity.value();
  // With both limits kept, every index below size() stays within the area.
  if (count > capacity || capacity > capacityOf(area.size())) return std::nullopt;
  // A leaf may be empty, as in a file without blocks, but a node above the leaves must lead
  // somewhere.
  if (header->depth.value() != 0 && count == 0) return std::nullopt;
  return ExtentNode(view, *header);
}

void ExtentNode::write(std::span<std::byte> area, unsigned depth, std::span<const ExtentEntry> entries) {
  const std::size_t capacity = capacityOf(area.size());
  if (entries.size() > capacity) throw internalError("too many extents for a node");
  const ExtentHeader header{u16(ExtentHeader::validMagic), wordOf(entries.size(), 0), wordOf(capacity, 0),
                            wordOf(depth, 0), u32(0)};
  std::memcpy(area.data(), &header, sizeof header);
  const auto end = std::ranges::copy(std::as_bytes(entries), area.begin() + sizeof header).out;
  std::fill(end, area.end(), std::byte{0});
}

ExtentEntry ExtentNode::operator[](std::size_t index) const {
  return area_.at<ExtentEntry>(sizeof header_ + index * sizeof(ExtentEntry)).value();
}

std::vector<ExtentEntry> ExtentNode::entries() const {
  std::vector<ExtentEntry> all(size());
  for (std::size_t i = 0; i < all.size(); ++i) all[i] = (*this)[i];
  return all;
}

// A binary search, which needs the entries sorted by their logical blocks. With entries from 0,
// 100 and 200, block 150 gives 2, so only entry 1 can cover it. A result of 0 means that none
// begins early enough.
std::size_t ExtentNode::countUpTo(std::uint64_t logical) const {
  std::size_t low = 0, high = size();
  while (low < high) {
    const std::size_t middle = (low + high) / 2;
    if ((*this)[middle].logical.value() <= logical) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

std::uint64_t ExtentTreeBlocks(std::uint64_t extents, std::uint32_t blockSize) {
  std::uint64_t blocks = 0;
  // Each round counts the nodes of one level. For 2000 extents in blocks of 4096 bytes, at 340 to
  // a block, 6 leaves need one node above them, which makes 7. Up to 4 extents fit in the root and
  // need none.
  for (std::uint64_t entries = extents; entries > rootCapacity; blocks += entries) {
    entries = (entries - 1) / ExtentNode::capacityOf(blockSize) + 1;
  }
  return blocks;
}

void buildExtentTree(std::span<std::byte> root, std::span<const BlockRun> extents,
                     std::span<const std::uint64_t> blocks, std::uint32_t blockSize,
                     const std::function<std::span<std::byte>(std::uint64_t block)>& areaOf) {
  // An exact count keeps the loops below from running past the given blocks or leaving some
  // unwritten.
  if (blocks.size() != ExtentTreeBlocks(extents.size(), blockSize)) {
    throw internalError("invalid amount of indirects given");
  }
  const std::size_t capacity = ExtentNode::capacityOf(blockSize);
  std::vector<ExtentEntry> level;
  for (const BlockRun& extent : extents) level.push_back(ExtentEntry::of(extent));
  auto block = blocks.begin();
  unsigned depth = 0;
  // Each round writes one level and gathers an entry for each node, until the rest fits in the
  // root. An entry bears the first logical block of its node, so the extents must come sorted.
  // With 2000 extents the leaves have depth 0, the node above them 1 and the root 2.
  for (; level.size() > rootCapacity; ++depth) {
    std::vector<ExtentEntry> above;
    for (std::size_t first = 0; first < level.size(); first += capacity, ++block) {
      ExtentNode::write(areaOf(*block), depth,
                        std::span(level).subspan(first, std::min(capacity, level.size() - first)));
      above.push_back(ExtentEntry::ofChild(level[first].logical.value(), *block));
    }
    level = std::move(above);
  }
  ExtentNode::write(root, depth, level);
}

}  // namespace resizer::Ext
