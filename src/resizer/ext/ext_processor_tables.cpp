// How the ext processor reads bitmaps and inode tables, for all passes over a volume.
#include "fdisk/buffer.h"
#include "resizer/ext/ext_processor.h"
#include "resizer/ext/inode_blocks.h"
#include "resizer/ext/inode_fields.h"

namespace resizer {

using namespace Ext;

namespace {

// This is 30 blocks of 4096 bytes. It must not be less than one block, or a batch would never
// count as full; one of 65,536 bytes still fits.
constexpr std::size_t largestRead = 122'880;

/// Reads the blocks that it is given, some at a time, and shows each with the number that it was given for.
class BatchReader {
 public:
  using Use = std::function<void(std::uint64_t number, std::span<const std::byte> block)>;

  // The reader keeps a reference to the volume, which must outlive it.
  BatchReader(const ExtProcessor& volume, Use use) : volume_(volume), use_(std::move(use)), buffer_(largestRead) {}

  // A full batch is read and shown at once, so use may run during any add.
  void add(std::uint64_t number, std::uint64_t block) {
    numbers_.push_back(number);
    blocks_.push_back(block);
    if (blocks_.size() == largestRead / volume_.blockSize()) finish();
  }

  // Must be called once more after the last add, or the blocks of an unfilled batch are never
  // shown. They come in the order in which they were added. The bytes last only until use returns,
  // since the next batch goes into the same buffer, and use mustn't add to this reader while the
  // batch is being shown.
  void finish() {
    const std::size_t blockSize = volume_.blockSize();
    volume_.ReadBlockList(blocks_, buffer_.data());
    for (std::size_t i = 0; i < numbers_.size(); ++i)
      use_(numbers_[i], buffer_.bytes().subspan(i * blockSize, blockSize));
    numbers_.clear();
    blocks_.clear();
  }

 private:
  const ExtProcessor& volume_;
  const Use use_;
  Fdisk::AlignedBuffer buffer_;
  std::vector<std::uint64_t> numbers_, blocks_;
};

}  // namespace

// Blocks.

bool ExtProcessor::IsMetadataBlock(std::uint64_t block) const {
  // Blocks that files may have are settled first. Of the rest, those in a group's head from
  // GroupMetaBlocks up to headLength aren't metadata either, though no file may have them.
  // BuildMetadataBitmap follows the same rule and has to change with this one.
  if (block >= blockCount_) throw internalError("invalid block");
  if (metadata_->isForFiles(block, 1)) return false;
  if (block < layout().firstDataBlock) return true;
  const std::uint32_t group = layout().groupOf(block);
  const std::uint64_t place = block - layout().groupStart(group);
  return place < layout().GroupMetaBlocks(group) || place >= layout().headLength(group);
}

Bitmap ExtProcessor::BuildMetadataBitmap() const {
  Bitmap blocks(blockCount_);
  for (const MetadataAreas::Area& area : metadata_->meeting(0, blockCount_))
    blocks.SetRange(area.first, area.end, true);
  // This comes after the areas are set, because it takes bits out of them again: with 2 metadata
  // blocks in a head of 258, blocks 2 to 257 of the group are cleared.
  for (std::uint32_t group = 0; group < layout().groupCount; ++group) {
    const std::uint64_t start = layout().groupStart(group);
    blocks.SetRange(start + layout().GroupMetaBlocks(group), start + layout().headLength(group), false);
  }
  return blocks;
}

// Makes the bitmap that the disk doesn't hold for such a group: free but for the metadata in it.
// Bits behind the end of a short last group are set, so that nobody takes them for free blocks:
// with 10,000 blocks and 4096 bytes of bitmap, those are bits 10,000 to 32,767.
void ExtProcessor::BuildUninitBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap) const {
  const std::uint64_t start = layout().groupStart(group), length = layout().groupLength(group);
  ClearBits(bitmap, 0, length);
  SetBits(bitmap, length, 8 * bitmap.size());
  for (const MetadataAreas::Area& area : metadata_->meeting(start, length)) {
    // An area may reach over either end of the group and is cut to it: in a group from 32,768, an
    // area from 32,000 to 32,800 sets bits 0 to 31.
    SetBits(bitmap, std::max(area.first, start) - start, std::min(area.end - start, length));
  }
}

// The groups don't come in order: an uninitialised one is shown at once, while the others wait for
// their batch. All share one Bitmap, so use must copy what it wants to keep.
void ExtProcessor::forEachBlockBitmap(const std::function<void(std::uint32_t, const Bitmap&)>& use) const {
  Bitmap bits(8 * blockSize());
  BatchReader reader(*this, [&](std::uint64_t group, std::span<const std::byte> block) {
    std::ranges::copy(block, bits.bytes().begin());
    use(static_cast<std::uint32_t>(group), bits);
  });
  for (std::uint32_t group = 0; group < layout().groupCount; ++group) {
    if (groups_->IsBlockBitmapUninit(group)) {
      BuildUninitBlockBitmap(group, bits.bytes());
      use(group, bits);
    } else {
      reader.add(group, groups_->GetBlockBitmapBlock(group));
    }
  }
  reader.finish();
}

ExtProcessor::BootBlock ExtProcessor::readBootBlock() const {
  Fdisk::AlignedBuffer block(blockSize());
  ReadBlocks(0, 1, block.data());
  return *Common::ByteView(block.bytes()).at<BootBlock>(0);
}

// Inodes.

Bitmap ExtProcessor::readInodeBitmap() const {
  const std::uint32_t perGroup = layout().inodesPerGroup;
  Bitmap inodes(layout().inodeCount), bits(8 * blockSize());
  BatchReader reader(*this, [&](std::uint64_t group, std::span<const std::byte> block) {
    std::ranges::copy(block, bits.bytes().begin());
    // Only the first perGroup bits stand for inodes. In group 2 of 8192 inodes each, the run from
    // 5 to 9 becomes 16,389 to 16,393.
    forEachSetRun(bits, 0, perGroup, [&](std::uint64_t first, std::uint64_t end) {
      inodes.SetRange(group * perGroup + first, group * perGroup + end, true);
    });
  });
  for (std::uint32_t group = 0; group < layout().groupCount; ++group) {
    // An uninitialised group is skipped, and its inodes stay clear in the result.
    if (!groups_->IsInodeTableUninit(group)) reader.add(group, groups_->GetInodeBitmapBlock(group));
  }
  reader.finish();
  return inodes;
}

// Shows the written inodes in order of their index. A selection only spares the reading of table
// blocks with no selected inode in them: use also gets the unselected neighbours in a block that
// is read, and must tell them apart itself. Without a selection, all written inodes are shown.
void ExtProcessor::forEachInode(const Bitmap* selection, const InodeUser& use) const {
  const Layout& its = layout();
  const auto writtenEnd = [&](std::uint32_t group) {
    return (group + 1) * its.inodesPerGroup - groups_->GetUnusedInodes(group);
  };
  BatchReader reader(*this, [&](std::uint64_t tableIndex, std::span<const std::byte> block) {
    const auto first = static_cast<std::uint32_t>(tableIndex * its.inodesPerBlock);
    // The last block may be written only in part: with 8192 inodes in group 0, 8001 of them
    // unused, and 16 to a block, the twelfth block shows 15 inodes.
    const std::uint32_t count = std::min(its.inodesPerBlock, writtenEnd(first / its.inodesPerGroup) - first);
    for (std::uint32_t i = 0; i < count; ++i) use(first + i, block.subspan(i * its.inodeSize, its.inodeSize));
  });
  for (std::uint32_t group = 0; group < its.groupCount; ++group) {
    const std::uint64_t start = std::uint64_t{group} * its.inodesPerGroup, end = writtenEnd(group);
    // An inode in use behind the written part contradicts the descriptor, and its record would be
    // whatever was there before.
    if (selection && selection->CountSet(end, start + its.inodesPerGroup) != 0) throw CorruptInodeBitmap();
    for (std::uint64_t first = start; first < end; first += its.inodesPerBlock) {
      if (selection && selection->CountSet(first, first + its.inodesPerBlock) == 0) continue;
      reader.add(first / its.inodesPerBlock, groups_->tableBlock(first / its.inodesPerBlock));
    }
  }
  reader.finish();
}

std::vector<std::byte> ExtProcessor::readInode(std::uint32_t index) const {
  const Layout& its = layout();
  const std::uint64_t table = groups_->GetInodeTableBlock(index / its.inodesPerGroup);
  // The table's place comes from the disk, so all of it must lie in the volume before a block of
  // it is read. Subtracting avoids a sum that could overflow.
  if (table >= blockCount_ || its.inodeTableBlocks > blockCount_ - table) throw CorruptGroupDescriptor();
  Fdisk::AlignedBuffer block(blockSize());
  ReadBlocks(groups_->tableBlock(index / its.inodesPerBlock), 1, block.data());
  // Index 35, with 16 records of 256 bytes to a block, is at byte 768 of the table's block 2. The
  // record is copied, because the buffer ends with this method.
  const auto record = block.bytes().subspan(index % its.inodesPerBlock * its.inodeSize, its.inodeSize);
  return {record.begin(), record.end()};
}

// The inode is checked before the visitor hears of it. Then the visitor gets the record, the
// attribute block if there is one, and the map last.
void ExtProcessor::WalkInode(InodeBlocksProcessor& visitor, std::span<const std::byte> record) const {
  if (record.size() < sizeof(Inode)) throw internalError("invalid inode size");
  const Inode inode = inodeIn(record);
  // A record that ends with the basic inode has no such field, and nothing is checked then.
  const auto extraSize = Common::ByteView(record).at<u16>(sizeof inode);
  if (extraSize && super_.has(ExtraInodeSize) && sizeof inode + extraSize->value() > record.size()) {
    throw CorruptInode();
  }
  if (inode.has(Inode::hasExtents) && !super_.has(Extents)) throw CorruptInode();
  visitor.OnInode(record);
  if (const std::uint64_t block = GetFileAclBlock(inode, super_)) visitor.visitAttributeBlock(block);
  if (hasMap(inode, super_)) visitor.walkMap(inode);
}

BlockRunList ExtProcessor::LocateInode(std::span<const std::byte> record) const {
  InodeLocationProcessor locator(layout(), reader_);
  WalkInode(locator, record);
  return locator.take().data;
}

}  // namespace resizer
