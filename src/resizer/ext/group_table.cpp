/*
 * Keeps the group descriptors of a volume as raw bytes, in whole blocks laid out as on the disk.
 * Both constructors size that memory from the layout, and the one with a reader fills it through
 * reload. Getters decode a copy through operator[], and setters of single fields pass through
 * change, which decodes, edits and stores the result again. None of them renews a checksum: the
 * free counts have to be final before OnGroupCountsUpdated derives flags from them, and
 * UpdateDescriptorChecksums has to follow the last change, or verify may throw.
 */
#include "resizer/ext/group_table.h"

#include "fdisk/buffer.h"
#include "resizer/errors.h"
#include "resizer/ext/checksums.h"
#include "resizer/framework/checksums.h"

namespace resizer::Ext {

/// That of 256 TiB in ordinary groups. A superblock with tiny groups could ask for all memory.
constexpr std::uint64_t largestTable = 128 << 20;

GroupTable::GroupTable(const Layout& layout) : layout_(layout) {
  // Rounds up, so that the last block is there in full: 100 groups at 64 to a block give 99 / 64 +
  // 1 = 2.
  const std::uint64_t blocks = (layout.groupCount - 1) / layout.descriptorsPerBlock + 1;
  if (blocks * layout.blockSize > largestTable) throw CorruptGroupDescriptor();
  blocks_.resize(blocks * layout.blockSize);
}

GroupTable::GroupTable(const Layout& layout, const ReadBlock& read) : GroupTable(layout) {
  for (std::uint32_t group = 0; group < layout.groupCount; group += layout.descriptorsPerBlock) reload(group, read);
}

void GroupTable::reload(std::uint32_t group, const ReadBlock& read) {
  // At 64 descriptors to a block, group 70 is found in the block that begins with group 64.
  std::byte* const home = &blocks_[placeOf(group - group % layout_.descriptorsPerBlock)];
  // The block is read into a buffer of its own, so a read that throws leaves the old descriptors
  // in place.
  Fdisk::AlignedBuffer block(layout_.blockSize);
  read(layout_.descriptorBlock(group), block.data());
  std::memcpy(home, block.data(), layout_.blockSize);
}

std::size_t GroupTable::placeOf(std::uint32_t group) const {
  if (group >= layout_.groupCount) throw CorruptGroupDescriptor();
  return std::size_t{group} * layout_.descriptorSize;
}

GroupDescriptor GroupTable::operator[](std::uint32_t group) const {
  GroupDescriptor descriptor{};
  // Where the volume's descriptors are shorter than the structure, the rest stays zero from the
  // initialiser.
  std::memcpy(&descriptor, &blocks_[placeOf(group)], std::min<std::size_t>(sizeof descriptor, layout_.descriptorSize));
  return descriptor;
}

void GroupTable::set(std::uint32_t group, const GroupDescriptor& descriptor) {
  // Where they are longer than the structure, the tail on the disk keeps its bytes.
  std::memcpy(&blocks_[placeOf(group)], &descriptor, std::min<std::size_t>(sizeof descriptor, layout_.descriptorSize));
}

// A view of the table's own memory: later changes show through it, and it must not outlive the
// table.
std::span<const std::byte> GroupTable::bytes(std::uint32_t group) const {
  return std::span(blocks_).subspan(placeOf(group), layout_.descriptorSize);
}

std::span<const std::byte> GroupTable::blockOf(std::uint32_t group) const {
  return std::span(blocks_).subspan(placeOf(group - group % layout_.descriptorsPerBlock), layout_.blockSize);
}

// Single fields.

template <class Edit>
void GroupTable::change(std::uint32_t group, Edit edit) {
  GroupDescriptor descriptor = (*this)[group];
  // Works on a copy, so an edit that throws, as checked does for a block outside the volume,
  // changes nothing in the table.
  edit(descriptor);
  set(group, descriptor);
}

std::uint64_t GroupTable::checked(std::uint64_t block) const {
  if (block >= layout_.blockCount) throw internalError("invalid block");
  return block;
}

static std::uint32_t atMost(std::uint32_t most, std::uint64_t count, std::string_view failure) {
  // Compared in 64 bits before the cast, which would turn 2³² + 5 into 5. The limit itself passes,
  // since a group may be wholly free.
  if (count > most) throw internalError(failure);
  return static_cast<std::uint32_t>(count);
}

void GroupTable::SetBlockBitmapBlock(std::uint32_t group, std::uint64_t block) {
  change(group, [&](GroupDescriptor& its) { its.setBlockBitmap(checked(block)); });
}

void GroupTable::SetInodeBitmapBlock(std::uint32_t group, std::uint64_t block) {
  change(group, [&](GroupDescriptor& its) { its.setInodeBitmap(checked(block)); });
}

void GroupTable::SetInodeTableBlock(std::uint32_t group, std::uint64_t block) {
  change(group, [&](GroupDescriptor& its) { its.setInodeTable(checked(block)); });
}

void GroupTable::SetFreeBlocks(std::uint32_t group, std::uint64_t count) {
  const std::uint32_t blocks = atMost(layout_.blocksPerGroup, count, "invalid block count");
  change(group, [&](GroupDescriptor& its) { its.setFreeBlocks(blocks); });
}

void GroupTable::SetFreeInodes(std::uint32_t group, std::uint64_t count) {
  const std::uint32_t inodes = atMost(layout_.inodesPerGroup, count, "invalid inodes count");
  change(group, [&](GroupDescriptor& its) { its.setFreeInodes(inodes); });
}

void GroupTable::SetUsedDirs(std::uint32_t group, std::uint64_t count) {
  // Each folder takes an inode, so a group can't have more folders than inodes.
  const std::uint32_t folders = atMost(layout_.inodesPerGroup, count, "invalid dir count");
  change(group, [&](GroupDescriptor& its) { its.setDirectories(folders); });
}

void GroupTable::SetUnusedInodes(std::uint32_t group, std::uint64_t count) {
  if (!layout_.hasGroupChecksums) throw internalError("setting itable_unused doesn't make sense without GDT cksums");
  const std::uint32_t inodes = atMost(layout_.inodesPerGroup, count, "invalid itable_unused value");
  change(group, [&](GroupDescriptor& its) { its.setUnusedInodes(inodes); });
}

// Inode tables.

std::uint32_t GroupTable::GetUnusedInodes(std::uint32_t group) const {
  // A table that was never written has no used inodes, whatever the field says.
  if (IsInodeTableUninit(group)) return layout_.inodesPerGroup;
  // The limit keeps the subtraction from inodesPerGroup in IsUnusedInodeTableBlock from wrapping
  // below zero.
  return layout_.hasGroupChecksums ? std::min((*this)[group].unusedInodes(), layout_.inodesPerGroup) : 0;
}

std::uint64_t GroupTable::tableBlock(std::uint64_t index) const {
  // With tables of 512 blocks, index 1000 is block 488 of the table of group 1.
  return GetInodeTableBlock(static_cast<std::uint32_t>(index / layout_.inodeTableBlocks)) +
         index % layout_.inodeTableBlocks;
}

bool GroupTable::IsUnusedInodeTableBlock(std::uint64_t index) const {
  const std::uint32_t unused = GetUnusedInodes(static_cast<std::uint32_t>(index / layout_.inodeTableBlocks));
  return (index % layout_.inodeTableBlocks + 1) * layout_.inodesPerBlock > layout_.inodesPerGroup - unused;
}

BlockRunList GroupTable::GetFlexGroupMap(std::uint32_t flexGroup) const {
  const std::uint64_t first = std::uint64_t{flexGroup} * layout_.flexGroupSize;
  if (first >= layout_.groupCount) throw internalError("flex index out of range");
  // The last flexible group may have fewer groups. The positions below use this number, so its map
  // is as much shorter.
  const std::uint64_t groups = std::min<std::uint64_t>(layout_.flexGroupSize, layout_.groupCount - first);
  BlockRunList map;
  for (std::uint64_t i = 0; i < groups; ++i) {
    const GroupDescriptor its = (*this)[static_cast<std::uint32_t>(first + i)];
    // For 3 groups with tables of 512 blocks, the block bitmaps are at 0 to 2, the inode bitmaps
    // at 3 to 5 and the tables at 6, 518 and 1030.
    for (const BlockRun& run :
         {BlockRun{i, its.blockBitmap(), 1}, BlockRun{groups + i, its.inodeBitmap(), 1},
          BlockRun{2 * groups + i * layout_.inodeTableBlocks, its.inodeTable(), layout_.inodeTableBlocks}}) {
      // Block 0 means that the place isn't set yet; its positions stay a gap in the map.
      if (run.physical != 0) map.insert(run);
    }
  }
  return map;
}

// All groups.

void GroupTable::OnGroupCountsUpdated() {
  if (!layout_.hasGroupChecksums) return;
  // Without flexible groups each group holds its own two bitmaps and table. With tables of 512
  // blocks, an empty group of 32768 then has 32254 free.
  const std::uint32_t ownMetadata = layout_.flexGroupSize > 1 ? 0 : layout_.inodeTableBlocks + 2;
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    const bool hasNoInodes = GetFreeInodes(group) == layout_.inodesPerGroup;
    // The last group may be shorter than the others, so it is never marked, and neither is one
    // with a head.
    const bool hasNoBlocks = group + 1 < layout_.groupCount && layout_.headLength(group) == 0 &&
                             GetFreeBlocks(group) == layout_.blocksPerGroup - ownMetadata;
    // A table with even one used inode counts as used to its end.
    SetUnusedInodes(group, hasNoInodes ? layout_.inodesPerGroup : 0);
    change(group, [&](GroupDescriptor& its) {
      // This drops tableIsZeroed too, so whoever wants that flag has to set it afterwards.
      its.flags = 0;
      if (hasNoInodes) its.set(GroupDescriptor::inodesUninitialised);
      if (hasNoBlocks) its.set(GroupDescriptor::blocksUninitialised);
    });
  }
}

void GroupTable::OnBeforeMetadataWrite() {
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    // Without this flag the ext4 driver takes the unused part of the table as still to be zeroed.
    if (IsInodeTableZeroed(group)) change(group, [](GroupDescriptor& its) { its.clear(its.tableIsZeroed); });
  }
}

void GroupTable::UpdateDescriptorChecksums(const Superblock& super) {
  if (!super.has(GroupChecksums)) return;
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    // The bytes still hold the old checksum here, and in verify the stated one, so both calls rely
    // on checksumOfDescriptor leaving that field out.
    change(group, [&](GroupDescriptor& its) { its.checksum = checksumOfDescriptor(super, group, bytes(group)); });
  }
}

void GroupTable::verify(const Superblock& super) const {
  // The root folder is inode 2, so the first group always has inodes in use. This is tested even
  // when checksums don't count.
  if (IsInodeTableUninit(0) || IsBlockBitmapUninit(0)) throw CorruptGroupDescriptor();
  if (!checksumsCount || !super.has(GroupChecksums)) return;
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    const std::uint16_t stated = (*this)[group].checksum.value();
    if (stated != checksumOfDescriptor(super, group, bytes(group))) throw CorruptGroupDescriptor();
  }
}

}  // namespace resizer::Ext
