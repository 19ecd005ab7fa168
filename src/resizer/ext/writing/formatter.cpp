/*
 * Plans an empty volume first and writes it afterwards. The constructor hands out blocks from one
 * rising position, the journal's first and then one for each of the two folders, and has the
 * writer count what is in use. write() puts out what was planned, so blocksToWrite() can be asked
 * before it. placeMetadata stands apart and comes earlier, since the blocks handed out here avoid
 * those of the metadata.
 */
#include "resizer/ext/writing/formatter.h"

#include "resizer/ext/directory_entry.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

/// The first so many blocks in a row, from the position on, that avoid the heads of groups. The position moves on.
static std::uint64_t AllocateContiguous(const Layout& layout, std::uint64_t& position, std::uint64_t count,
                                        std::uint32_t groupLimit) {
  if (position >= layout.blockCount) throw internalError("out of range");
  // Moving behind a head pushes the end of the run on as well, so the end is tested anew for each
  // group. With groups of 32,768 blocks from block 0, a run of 512 from 32,500 reaches into group
  // 1. If the head there has 10 blocks, the run starts at 32,778, and the 268 blocks passed over
  // are left for files.
  for (std::uint32_t group = layout.groupOf(position); layout.groupStart(group) < position + count; ++group) {
    // Counts for a group that the run merely touches, with or without a head, so nothing spills
    // into the next flexible group.
    if (group >= groupLimit) throw internalError("allocation failed due to group limitation");
    const std::uint32_t head = layout.headLength(group);
    if (head != 0) position = std::max(position, layout.groupStart(group) + head);
  }
  if (position + count > layout.blockCount) throw internalError("allocation failed");
  return std::exchange(position, position + count);
}

void placeMetadata(GroupTable& groups) {
  const Layout& layout = groups.layout();
  for (std::uint32_t first = 0; first < layout.groupCount; first += layout.flexGroupSize) {
    const std::uint32_t end = std::min(first + layout.flexGroupSize, layout.groupCount);
    std::uint64_t position = layout.groupStart(first);
    const auto next = [&](std::uint64_t count) { return AllocateContiguous(layout, position, count, end); };
    // The three loops share one position. In a flexible group of 16 this gives 16 block bitmaps,
    // then 16 inode bitmaps, then the tables, with gaps only where a head is in the way.
    for (std::uint32_t group = first; group < end; ++group) groups.SetBlockBitmapBlock(group, next(1));
    for (std::uint32_t group = first; group < end; ++group) groups.SetInodeBitmapBlock(group, next(1));
    for (std::uint32_t group = first; group < end; ++group)
      groups.SetInodeTableBlock(group, next(layout.inodeTableBlocks));
  }
}

Formatter::Formatter(ExtProcessor& volume)
    : volume_(volume),
      layout_(volume.layout()),
      lostAndFound_(layout_.reservedInodes + 1),
      writer_(volume, {}),
      inodes_(layout_.inodeCount) {
  if (volume.census().journalInode != 0) {
    journal_.emplace(volume, [&](std::uint64_t count) { return AllocateBlocks(count); });
    backUpJournalInode(volume.super(), journal_->MakeJournalInode());
  }
  folderBlocks_ = AllocateBlocks(2);
  // Bit 0 stands for inode 1, so this marks all reserved inodes and lost+found behind them. With
  // 10 reserved ones, bits 0 to 10 are set.
  inodes_.SetRange(0, lostAndFound_, true);
  std::vector<std::uint32_t> folders(layout_.groupCount);
  folders[0] = 2;
  // Answers for 64 blocks at a time, the lowest bit for the first. With the end at 100, block 64
  // gives the low 36 bits. The test in front keeps the shift below 64. Metadata behind the end is
  // not in these masks.
  const auto usedFrom = [end = position_](std::uint64_t block) {
    return block < end ? ~std::uint64_t{0} >> (64 - std::min<std::uint64_t>(64, end - block)) : 0;
  };
  writer_.count(usedFrom, inodes_, folders);
  volume.groups().OnGroupCountsUpdated();
}

// The blocks come in rising order but need not be in a row. Metadata is stepped over and so counts
// as in use, which keeps true that nothing in front of the position is free.
std::vector<std::uint64_t> Formatter::AllocateBlocks(std::uint64_t count) {
  std::vector<std::uint64_t> blocks;
  for (; blocks.size() < count; ++position_) {
    if (position_ >= layout_.blockCount) throw internalError("unable to allocate blocks");
    if (!volume_.IsMetadataBlock(position_)) blocks.push_back(position_);
  }
  return blocks;
}

// Starts from the blocks in use, so it needs the free count that the constructor has brought up to
// date. Bitmaps and tables marked as uninitialized are in use too, but are taken off again; the 1
// beside the table is the inode bitmap.
std::uint64_t Formatter::blocksToWrite() const {
  std::uint64_t blocks = layout_.blockCount - volume_.super().freeBlocks();
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    if (volume_.groups().IsBlockBitmapUninit(group)) blocks -= 1;
    if (volume_.groups().IsInodeTableUninit(group)) blocks -= 1 + layout_.inodeTableBlocks;
  }
  return blocks;
}

void Formatter::writeFolders() {
  struct Name {
    std::uint32_t inode;
    std::string_view text;
  };
  const std::uint8_t type = volume_.super().has(FileTypes) ? DirectoryEntry::folder : DirectoryEntry::unknown;
  const auto write = [&](std::uint64_t block, std::initializer_list<Name> names) {
    std::span<std::byte> rest = writer_.out().add(block);
    for (const Name& name : names) {
      DirectoryEntry entry{u32(name.inode), {}, static_cast<std::uint8_t>(name.text.size()), type};
      // The entries of a folder must cover its block to the end, so the last one takes all that is
      // left. In a block of 4,096 bytes the two dots take 12 bytes each, and lost+found gets
      // 4,072.
      const bool isLast = &name + 1 == names.end();
      entry.setLength(isLast ? static_cast<std::uint32_t>(rest.size()) : DirectoryEntry::sizeFor(name.text.size()));
      store(rest, entry);
      std::memcpy(&rest[sizeof entry], name.text.data(), name.text.size());
      rest = rest.subspan(entry.length());
    }
  };
  write(folderBlocks_[0], {{Inode::rootFolder, "."}, {Inode::rootFolder, ".."}, {lostAndFound_, "lost+found"}});
  write(folderBlocks_[1], {{lostAndFound_, "."}, {Inode::rootFolder, ".."}});
}

void Formatter::writeInodeTables() {
  const auto folder = [&](std::uint16_t permissions, std::uint16_t links, std::uint64_t block) {
    Inode inode = makeInode(volume_.super(), Inode::folder | permissions, links, 1);
    inode.blocks[0] = static_cast<std::uint32_t>(block);
    return inode;
  };
  // The root has three links: its own two dots and the ".." of lost+found. That one has two: its
  // name in the root and its own ".".
  std::map<std::uint32_t, Inode> made = {{Inode::rootFolder, folder(0755, 3, folderBlocks_[0])},
                                         {lostAndFound_, folder(0700, 2, folderBlocks_[1])}};
  if (journal_) made[Inode::journal] = journal_->MakeJournalInode();

  const GroupTable& groups = volume_.groups();
  // As many blocks as reach up to lost+found, the highest inode made. Inode 11 lies in the first
  // block when 16 fit into one, and in the second when 8 do.
  const std::uint32_t filledBlocks = (lostAndFound_ - 1) / layout_.inodesPerBlock + 1;
  for (std::uint32_t block = 0; block < filledBlocks; ++block) {
    const std::span<std::byte> contents = writer_.out().add(groups.tableBlock(block));
    for (const auto& [number, inode] : made) {
      if ((number - 1) / layout_.inodesPerBlock != block) continue;
      store(contents.subspan((number - 1) % layout_.inodesPerBlock * layout_.inodeSize), inode);
    }
  }
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    // The first blocks of group 0 were filled above, and zeros must not go over them.
    const std::uint32_t first = group == 0 ? filledBlocks : 0;
    if (groups.IsInodeTableUninit(group)) continue;
    writer_.out().addZeros(groups.GetInodeTableBlock(group) + first, layout_.inodeTableBlocks - first);
  }
}

std::uint64_t Formatter::write() {
  const std::uint64_t minimum = writer_.writeBitmaps();
  writeInodeTables();
  writeFolders();
  if (journal_) journal_->write(writer_.out());
  writer_.WriteMetadata();
  return minimum;
}

}  // namespace resizer::Ext
