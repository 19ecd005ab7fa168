#include "fsdrivers/ext/marks.h"

#include "fsdrivers/ext/directory_entries.h"
#include "fsdrivers/ext/ext_driver.h"
#include "resizer/ext/inode_blocks.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/bitmap.h"

namespace extfs {

namespace {

/// One for all inodes: together they have no more blocks than the volume, so no forged map takes long.
class MarkedInodes : public Ext::InodeBlocksProcessor {
 public:
  MarkedInodes(ExtfsDriver& driver, const Ext::ReadBlock& read)
      : InodeBlocksProcessor(driver.layout(), read), driver_(driver) {}

  void check(std::uint32_t index, const Ext::Inode& inode) {
    requireInode(index);
    // Its blocks are reserved for descriptors, and never handed out.
    if (index + 1 == Ext::Inode::resize) return;

    // Many inodes may share this one.
    const std::uint64_t attributes = GetFileAclBlock(inode, driver_.superblock());
    if (attributes >= layout_.blockCount) throw FileCorrupt();
    if (attributes != 0) requireBlocks(attributes, 1);
    position_ = 0;
    if (hasMap(inode, driver_.superblock())) walkMap(inode);
    if (inode.type() == Ext::Inode::folder) checkNames(index);
  }

 private:
  void OnBlock(std::uint64_t block, std::span<const std::byte>) override { requireBlocks(block, 1); }
  void OnRun(const resizer::BlockRun& run) override { requireBlocks(run.physical, run.length); }

  /// The next new file would also get the name of one that is gone.
  void checkNames(std::uint32_t directory) {
    const DirectoryEntries names(driver_, driver_.GetInode(directory));
    for (auto entry = names.First(); entry; entry = names.After(*entry)) requireInode(entry->inode);
  }

  void requireInode(std::uint32_t index) {
    const std::uint32_t group = index / layout_.inodesPerGroup, bit = index % layout_.inodesPerGroup;
    if (group >= layout_.groupCount || driver_.groups().IsInodeTableUninit(group)) throw FileCorrupt();
    requireSet(driver_.GetInodeBitmapLocation(group), bit, bit + 1);
  }

  void requireBlocks(std::uint64_t first, std::uint64_t count) {
    for (const std::uint64_t end = first + count; first < end;) {
      const std::uint32_t group = layout_.groupOf(first);
      const std::uint64_t start = layout_.groupStart(group);
      const std::uint64_t endInGroup = std::min(end, start + layout_.groupLength(group));
      if (driver_.groups().IsBlockBitmapUninit(group)) throw FileCorrupt();
      requireSet(driver_.GetBlockBitmapLocation(group), first - start, endInGroup - start);
      first = endInGroup;
    }
  }

  void requireSet(std::uint64_t bitmap, std::uint64_t first, std::uint64_t end) {
    if (resizer::CountSetBits(driver_.GetBlock(bitmap).bytes(), first, end) != end - first) throw FileCorrupt();
  }

  ExtfsDriver& driver_;
};

}  // namespace

void requireAllMarked(ExtfsDriver& driver) {
  constexpr std::uint32_t readAtOnce = 1 << 20;
  const Ext::Layout& volume = driver.layout();
  const Ext::ReadBlock read = driver.GetBlockReader();
  MarkedInodes inodes(driver, read);
  std::vector<std::byte> records;
  for (std::uint32_t group = 0; group < volume.groupCount; ++group) {
    // Where the whole table was zeroed, the descriptor needn't be believed.
    const bool isZeroed = driver.groups().IsInodeTableZeroed(group);
    const std::uint32_t count = volume.inodesPerGroup - (isZeroed ? 0 : driver.groups().GetUnusedInodes(group));
    const std::uint32_t most = readAtOnce / volume.inodeSize;
    for (std::uint32_t first = 0; first < count; first += most) {
      records.resize(std::size_t{std::min(most, count - first)} * volume.inodeSize);
      driver.ReadBlockRange(driver.GetGroupDescriptor(group).inodeTable(), std::uint64_t{first} * volume.inodeSize,
                            records);
      std::uint32_t index = group * volume.inodesPerGroup + first;
      for (std::size_t place = 0; place < records.size(); place += volume.inodeSize, ++index) {
        const Ext::Inode inode = Ext::inodeIn(std::span(records).subspan(place));
        if (inode.links.value() != 0) inodes.check(index, inode);
      }
    }
  }
}

}  // namespace extfs
