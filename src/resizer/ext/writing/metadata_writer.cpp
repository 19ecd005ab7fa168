/*
 * Turns the planned use of blocks and inodes into the bitmaps, group descriptors and superblocks
 * of a volume. The two bitmap builders are shared: count() uses the block one to set the free
 * counts, and writeBitmaps() builds the same bitmaps again for output. So count() has to come
 * first, since it stores the sources that the builders read. WriteMetadata() then copies the
 * finished descriptors and superblock into the groups.
 */
#include "resizer/ext/writing/metadata_writer.h"

#include "resizer/ext/inode_fields.h"
#include "resizer/framework/free_block_counter.h"

namespace resizer::Ext {

/// Sets more bits among the first of a bitmap.
static void merge(std::span<std::byte> bitmap, std::uint64_t bits, std::uint64_t first,
                  const MetadataWriter::UsedFrom& wordFrom) {
  // The last word is taken whole even if bits is no multiple of 64, so wordFrom's answer for what
  // lies behind the range gets in too.
  for (std::uint64_t bit = 0; bit < bits; bit += 64) {
    store(bitmap.subspan(bit / 8), *Common::ByteView(bitmap).at<std::uint64_t>(bit / 8) | wordFrom(first + bit));
  }
}

void MetadataWriter::buildBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap) const {
  volume_.BuildUninitBlockBitmap(group, bitmap);
  merge(bitmap, layout_.groupLength(group), layout_.groupStart(group), usedFrom_);
}

void MetadataWriter::buildInodeBitmap(std::uint32_t group, std::span<std::byte> bitmap) const {
  // Bits behind the group's last inode stand for nothing and are set, so that they never look
  // free. merge() only adds bits: those in front must come in as zero.
  SetBits(bitmap, layout_.inodesPerGroup, 8 * bitmap.size());
  merge(bitmap, layout_.inodesPerGroup, std::uint64_t{group} * layout_.inodesPerGroup,
        [&](std::uint64_t index) { return inodes_->wordFrom(index); });
}

void MetadataWriter::count(UsedFrom usedFrom, const Bitmap& inodes, std::span<const std::uint32_t> foldersByGroup) {
  usedFrom_ = std::move(usedFrom);
  inodes_ = &inodes;
  GroupTable& groups = volume_.groups();
  std::vector<std::byte> bitmap(layout_.blockSize);
  std::uint64_t freeBlocks = 0;
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    buildBlockBitmap(group, bitmap);
    const std::uint64_t firstInode = std::uint64_t{group} * layout_.inodesPerGroup;
    // Whatever is clear in the whole bitmap block counts as free. Of 32768 bits with 32000 set,
    // 768 blocks are free.
    groups.SetFreeBlocks(group, 8 * bitmap.size() - CountSetBits(bitmap, 8 * bitmap.size()));
    groups.SetFreeInodes(group,
                         layout_.inodesPerGroup - inodes.CountSet(firstInode, firstInode + layout_.inodesPerGroup));
    groups.SetUsedDirs(group, foldersByGroup[group]);
    freeBlocks += groups.GetFreeBlocks(group);
  }
  volume_.super().setFreeBlocks(freeBlocks);
  volume_.super().freeInodes = static_cast<std::uint32_t>(layout_.inodeCount - inodes.CountSet());
}

std::uint64_t MetadataWriter::writeBitmaps() {
  const GroupTable& groups = volume_.groups();
  // The counter needs the free total that count() has put into the superblock.
  FreeBlockCounter counter(layout_.blockCount - layout_.firstDataBlock, volume_.super().freeBlocks(),
                           layout_.blocksPerGroup);
  std::vector<std::byte> bitmap(layout_.blockSize);
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    buildBlockBitmap(group, bitmap);
    // Groups whose bitmap is not written are fed as well, for the estimate covers the whole
    // volume.
    counter.feed(bitmap);
    if (!groups.IsBlockBitmapUninit(group))
      std::ranges::copy(bitmap, out_.add(groups.GetBlockBitmapBlock(group)).begin());
    if (!groups.IsInodeTableUninit(group)) buildInodeBitmap(group, out_.add(groups.GetInodeBitmapBlock(group)));
  }
  return counter.finish() + layout_.firstDataBlock;
}

void MetadataWriter::WriteGroupCopies(std::uint32_t group) {
  std::uint64_t block = layout_.groupStart(group);
  const std::uint64_t end = block + layout_.GroupMetaBlocks(group);
  if (layout_.hasSuperblock(group)) {
    Superblock copy = volume_.super();
    // The field has 16 bits: group 70000 is recorded as 65535.
    copy.groupNumber = static_cast<std::uint16_t>(std::min(group, 0xFFFFu));
    const std::span<std::byte> contents = out_.add(block);
    if (block == 0) store(contents, bootBlock_);
    store(contents.subspan(block == 0 ? Superblock::place : 0), copy);
    ++block;
  }
  // A meta group's copy starts at the block with this group's own descriptor, others at the start
  // of the table. With 128 descriptors per block, the latter take the blocks of groups 0, 128, 256
  // and so on.
  for (std::uint32_t first = layout_.isInMetaGroup(group) ? group : 0; block < end; ++block) {
    std::ranges::copy(volume_.groups().blockOf(first), out_.add(block).begin());
    first += layout_.descriptorsPerBlock;
  }
}

void MetadataWriter::WriteMetadata() {
  // Has to precede the copying, or the copies would carry old checksums.
  volume_.groups().UpdateDescriptorChecksums(volume_.super());
  for (std::uint32_t group = 1; group < layout_.groupCount; ++group) WriteGroupCopies(group);
  out_.flush();
  volume_.syncContents();
  // Where group 0 starts behind block 0, WriteGroupCopies() doesn't reach the boot block.
  if (layout_.firstDataBlock != 0) store(out_.add(0), bootBlock_);
  WriteGroupCopies(0);
  out_.flush();
}

void backUpJournalInode(Superblock& super, const Inode& journal) {
  constexpr std::uint8_t holdsTheMap = 1;
  super.journalBackupType = holdsTheMap;
  // The size goes right behind the map: after 15 words of map, into entries 15 and 16.
  const auto size = std::ranges::copy(journal.blocks, super.journalBackup.begin()).out;
  size[0] = journal.sizeHigh;
  size[1] = journal.sizeLow;
}

}  // namespace resizer::Ext
