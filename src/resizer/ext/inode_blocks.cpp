#include "resizer/ext/inode_blocks.h"

#include <set>

#include "fdisk/buffer.h"
#include "resizer/errors.h"
#include "resizer/ext/extent_node.h"

namespace resizer::Ext {

namespace {

class MapWalk {
 public:
  MapWalk(const Layout& layout, const ReadBlock& read) : layout_(layout), read_(read) {}

  InodeBlocks walkTree(std::span<const std::byte> area) && {
    const auto root = ExtentNode::in(area);
    if (!root || root->depth() > ExtentHeader::deepest) throw CorruptInode();
    walkExtents(*root);
    return std::move(found_);
  }

  InodeBlocks walkClassicMap(const Inode& inode) && {
    std::uint64_t logical = 0, span = 1;
    for (std::size_t i = 0; i < inode.blocks.size(); ++i, logical += span) {
      if (i >= Inode::directBlocks) span *= pointersPerBlock();
      walkPointer(inode.blocks[i].value(), logical, span);
    }
    return std::move(found_);
  }

 private:
  void checkInside(std::uint64_t first, std::uint64_t count) const {
    if (first == 0 || first + count > layout_.blockCount) throw CorruptInode();
  }

  template <class Use>
  void visit(std::uint64_t block, Use use) {
    checkInside(block, 1);
    if (!visited_.insert(block).second) throw CorruptInode();
    Fdisk::AlignedBuffer buffer(layout_.blockSize);
    read_(block, buffer.data());
    use(Common::ByteView(buffer.data(), layout_.blockSize));
    found_.map.push_back(block);
  }

  void walkExtents(const ExtentNode& node) {
    for (const ExtentEntry& entry : node.entries()) {
      if (node.depth() == 0) {
        const BlockRun run = entry.run();
        checkInside(run.physical, run.length);
        if (run.logical < found_.data.logicalLength()) throw CorruptInode();
        found_.data.insert(run);
        continue;
      }
      visit(entry.child(), [&](Common::ByteView bytes) {
        const auto child = ExtentNode::in(bytes.bytes());
        if (!child || child->depth() + 1 != node.depth()) throw CorruptInode();
        walkExtents(*child);
      });
    }
  }

  /// span: the blocks of the file that lie below the pointer.
  void walkPointer(std::uint64_t block, std::uint64_t logical, std::uint64_t span) {
    if (block == 0) return;
    if (span == 1) {
      checkInside(block, 1);
      return found_.data.append(logical, block);
    }
    visit(block, [&](Common::ByteView pointers) {
      const std::uint64_t each = span / pointersPerBlock();
      for (std::uint64_t i = 0; i < pointersPerBlock(); ++i) {
        walkPointer(pointers.at<u32>(i * sizeof(u32))->value(), logical + i * each, each);
      }
    });
  }

  std::uint64_t pointersPerBlock() const { return layout_.blockSize / sizeof(u32); }

  const Layout& layout_;
  const ReadBlock& read_;
  std::set<std::uint64_t> visited_;
  InodeBlocks found_;
};

}  // namespace

InodeBlocks locateInode(const Inode& inode, const Layout& layout, const ReadBlock& read) {
  if (inode.flags.value() & Inode::hasExtents) return locateExtents(inode.map(), layout, read);
  return MapWalk(layout, read).walkClassicMap(inode);
}

InodeBlocks locateExtents(std::span<const std::byte> root, const Layout& layout, const ReadBlock& read) {
  return MapWalk(layout, read).walkTree(root);
}

}  // namespace resizer::Ext
