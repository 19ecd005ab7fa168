/*
 * Reads and writes inode fields whose form depends on the volume's features or on the inode's
 * flags. hasMap judges by the counts from GetInodeBlocks and GetFileAclBlock, and
 * GetFirstBlockPointer hands over to GetFirstIndirectPointer when the root of a tree is no leaf.
 */
#include "resizer/ext/inode_fields.h"

#include "resizer/errors.h"
#include "resizer/ext/extent_node.h"

namespace resizer::Ext {

static std::uint32_t sectorsInBlock(const Superblock& super) {
  // A shift of 2 means blocks of 4096 bytes: 2 << 2 = 8 sectors.
  return (1024 / Inode::sectorSize) << super.blockSizeShift.value();
}

std::uint64_t GetFileAclBlock(const Inode& inode, const Superblock& super) {
  return super.join(inode.attributeBlockLow, u32(inode.attributeBlockHigh.value()));
}

void SetFileAclBlock(Inode& inode, const Superblock& super, std::uint64_t block) {
  inode.attributeBlockLow = static_cast<std::uint32_t>(block);
  inode.attributeBlockHigh = static_cast<std::uint16_t>(super.has(SixtyFourBit) ? block >> 32 : 0);
}

std::uint64_t GetInodeBlocks(const Inode& inode, const Superblock& super) {
  const bool isHuge = inode.has(Inode::countsWholeBlocks) || inode.sectorsHigh.value() != 0;
  const std::uint64_t count = inode.sectorsLow.value() | std::uint64_t{inode.sectorsHigh.value()} << 32;
  const std::uint32_t unit = inode.has(Inode::countsWholeBlocks) ? 1 : sectorsInBlock(super);
  // With 8 sectors to a block, a count of 24 gives 3 blocks, and 25 is refused.
  if ((isHuge && !super.has(HugeFiles)) || count % unit || count / unit >= super.blockCount()) throw CorruptInode();
  return count / unit;
}

void setInodeBlocks(Inode& inode, const Superblock& super, std::uint64_t blocks) {
  // Keeps to the unit that the inode's flag already states, so GetInodeBlocks reads the same
  // number back.
  const std::uint64_t count = inode.has(Inode::countsWholeBlocks) ? blocks : blocks * sectorsInBlock(super);
  inode.sectorsLow = static_cast<std::uint32_t>(count);
  inode.sectorsHigh = static_cast<std::uint16_t>(count >> 32);
}

bool hasMap(const Inode& inode, const Superblock& super) {
  // The attribute block is in the count: a short link with one counts 1, which proves no map.
  if (GetInodeBlocks(inode, super) > (GetFileAclBlock(inode, super) != 0)) return true;
  const bool hasContents = inode.type() == Inode::regularFile || inode.type() == Inode::folder;
  // An empty tree of extents counts no blocks, but its header isn't zero.
  return hasContents && std::ranges::any_of(inode.blocks, [](const u32& word) { return word.value() != 0; });
}

std::uint64_t GetFirstBlockPointer(const Inode& inode) {
  if (!inode.has(Inode::hasExtents)) return inode.blocks[0].value();
  const auto root = ExtentNode::in(inode.map());
  // For a root that can't be read, the call gives 0.
  if (!root || root->depth() != 0) return GetFirstIndirectPointer(inode);
  return root->countUpTo(0) != 0 ? (*root)[0].run().physical : 0;
}

std::uint64_t GetFirstIndirectPointer(const Inode& inode) {
  if (inode.has(Inode::hasExtents)) {
    const auto root = ExtentNode::in(inode.map());
    return root && root->depth() != 0 ? (*root)[0].child() : 0;
  }
  for (const u32& pointer : std::span(inode.blocks).subspan(Inode::directBlocks)) {
    if (pointer.value() != 0) return pointer.value();
  }
  return 0;
}

void ClearVolatileInodeFields(std::span<std::byte> record, std::uint32_t fileSystemType) {
  // Byte 140 of the record: 128 of Inode, then 12 in front of accessTimeExtra.
  constexpr std::size_t extra = sizeof(Inode) + offsetof(InodeExtra, accessTimeExtra);
  store(record.subspan(offsetof(Inode, accessTime)), u32(0));
  // The driver of ext4 also mounts ext3, and keeps nanoseconds wherever an inode says that it has room for them.
  const auto extraSize = Common::ByteView(record).at<u16>(sizeof(Inode));
  const bool isKept = fileSystemType == FSType::ext4 || (extraSize && sizeof(Inode) + extraSize->value() > extra);
  // A record of 128 bytes ends before this field, even on ext4.
  if (isKept && record.size() > extra) store(record.subspan(extra), u32(0));
}

}  // namespace resizer::Ext
