/*
 * Allocates, describes and writes a journal without any transactions. The constructor settles
 * where its data and map blocks lie; MakeJournalInode() and write() both derive from that, so the
 * inode and the blocks on the medium match.
 */
#include "resizer/ext/writing/new_journal.h"

#include "resizer/ext/inode_fields.h"
#include "resizer/ext/writing/indirects_builder.h"

namespace resizer::Ext {

Inode makeInode(const Superblock& super, std::uint16_t mode, std::uint16_t links, std::uint64_t dataBlocks) {
  Inode inode{};
  inode.mode = mode;
  inode.links = links;
  // Only the low half of the size is set, so the data must stay below 4 GiB.
  inode.sizeLow = static_cast<std::uint32_t>(dataBlocks * Layout(super).blockSize);
  inode.accessTime = inode.changeTime = inode.modificationTime = super.lastCheck;
  setInodeBlocks(inode, super, dataBlocks);
  return inode;
}

NewJournal::NewJournal(const ExtProcessor& volume, const Allocate& allocate) : volume_(volume) {
  // The count of blocks mapped so far is the next logical block.
  for (const std::uint64_t block : allocate(volume.census().journalLength)) data_.append(data_.mappedBlocks(), block);
  const std::uint64_t needed = FileBlocksWithIndirects(data_, volume.layout().blockSize, volume.super().has(Extents));
  if (needed > volume.census().journalBlocks) throw internalError("journal size was incorrectly calculated");
  map_ = allocate(needed - data_.mappedBlocks());
}

Inode NewJournal::MakeJournalInode() const {
  Inode inode = makeInode(volume_.super(), Inode::regularFile | 0600, 1, data_.mappedBlocks());
  // Replaces the count from makeInode(), which leaves out the map blocks.
  setInodeBlocks(inode, volume_.super(), blocks());
  if (volume_.super().has(Extents)) inode.flags = Inode::hasExtents;
  BuildIndirects(inode, data_, map_, volume_.layout().blockSize);
  return inode;
}

void NewJournal::write(BlockGatherer& out) const {
  JournalSuperblock super{};
  super.header.magic = JournalHeader::validMagic;
  super.header.type = JournalHeader::superblock;
  super.blockSize = volume_.layout().blockSize;
  super.length = static_cast<std::uint32_t>(data_.mappedBlocks());
  // Journal fields are big-endian. The log begins at block 1, behind this superblock.
  super.first = super.sequence = super.users = be32(1);
  super.id = volume_.super().volumeId;
  store(out.add(data_.runs()[0].physical), super);
  for (const BlockRun& whole : data_.runs()) {
    // Cuts logical block 0 out of its run, lest the zeros cover the superblock.
    const BlockRun log = whole.part(1, data_.mappedBlocks());
    out.addZeros(log.physical, log.length);
  }
  Inode inode = MakeJournalInode();
  // The inode is complete already; this pass is for the map blocks, which now get a place in the
  // output.
  BuildIndirects(inode, data_, map_, volume_.layout().blockSize, [&](std::uint64_t block) { return out.add(block); });
}

}  // namespace resizer::Ext
