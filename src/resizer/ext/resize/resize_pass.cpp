/*
 * Carries out a plan: moves blocks and inodes, rewrites the numbers in them and writes the
 * destination's metadata. The constructor trims the source's usage, builds the plan from it and
 * claims room for a new journal and rebuilt trees, so blocksToWrite can answer beforehand. The
 * steps of write() depend on their order, since later ones write where earlier ones have made
 * room. Contents are rewritten under their source numbers and then get those of the destination.
 */
#include "resizer/ext/resize/resize_pass.h"

#include "resizer/ext/check/volume_check.h"
#include "resizer/ext/directory_entry.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/framework/replayed_reads.h"

namespace resizer::Ext {

namespace {

constexpr std::size_t bufferSize = 16 << 20;

/// Leaves in the source's usage only the blocks that come along.
ExtProcessor& withFilesOnly(ExtProcessor& source, bool dropsJournal) {
  // The plan counts its sets from this usage, so the trimming has to come first; the constructor
  // calls this while it initializes the plan. Blocks cleared here are not moved.
  ReleaseInodeBlocks(source, Inode::badBlocks, source.badBlocks());
  ReleaseInodeBlocks(source, Inode::resize, std::nullopt);
  if (dropsJournal) ReleaseInodeBlocks(source, source.census().journalInode, source.census().journalBlocks);
  Bitmap& plain = source.usage().plain;
  if (const auto block = protectionBlockOf(source)) plain.SetRange(*block, *block + 1, false);
  forEachSetRun(source.BuildMetadataBitmap(), 0, plain.size(),
                [&](std::uint64_t first, std::uint64_t end) { plain.SetRange(first, end, false); });
  return source;
}

}  // namespace

ResizePass::ResizePass(ExtProcessor& source, ExtProcessor& destination, const Axis& axis)
    : source_(source),
      destination_(destination),
      usage_(source.usage()),
      layout_(destination.layout()),
      axis_(axis),
      dropsJournal_(source.super().has(Journal) && !destination.super().has(Journal)),
      // Linux writes some even where they are no feature.
      clearsFileTypes_(!source.super().has(FileTypes) || !destination.super().has(FileTypes)),
      clearsIndexes_(source.super().has(DirectoryIndex) != destination.super().has(DirectoryIndex)),
      plan_(withFilesOnly(source, dropsJournal_), destination, axis),
      maps_(source, destination, plan_),
      writer_(destination, source.readBootBlock()),
      staying_({[this](std::uint64_t position) { return plan_.stayingFixupBlocks(position); }, axis.source,
                axis.source + source.layout().blockCount}),
      capacity_(bufferSize / layout_.blockSize),
      buffer_(bufferSize),
      reservedInodes_(std::size_t{layout_.reservedTableBlocks()} * layout_.blockSize),
      lastTable_(layout_.blockSize),
      folders_(layout_.groupCount) {
  for (const auto& attributes : usage_.attributeReferencesToDrop) {
    if (plan_.stays(attributes.first)) stayingAttributes_.push_back(attributes.first);
  }
  for (std::uint32_t block = 0; block < layout_.reservedTableBlocks(); ++block) {
    // The offset goes by the source's block size and the buffer by the destination's, so the two
    // must be equal.
    source.ReadBlocks(source.groups().tableBlock(block), 1, reservedInodes_.data() + block * source.blockSize());
  }
  if (destination.super().has(Journal) && source.super().has(Journal)) {
    const std::uint32_t index = source.census().journalInode - 1;
    destination.super().journalInode = plan_.RemapInode(index) + 1;
    oldJournalStart_ = source.LocateInode(source.readInode(index)).runs()[0].physical;
  } else if (destination.super().has(Journal)) {
    newJournal_.emplace(destination, [&](std::uint64_t count) { return plan_.AllocateBlocks(count); });
  }
  rebuiltBlocks_ = maps_.PlanExtentRebuild();
}

std::uint64_t ResizePass::blocksToWrite() const {
  // Past firstExchanged() a DI block swaps with a table, which takes two writes: 5 in DI and 3 in
  // FD make 5 + 2 = 7. Blocks that stay are counted even if they turn out unchanged.
  const std::uint64_t exchanged = plan_.DI.size() - plan_.firstExchanged();
  return layout_.MetadataBlocksTotal() + plan_.DI.size() + exchanged + plan_.DU.size() + staying_.size() +
         stayingAttributes_.size() + (newJournal_ ? newJournal_->blocks() : 0) + rebuiltBlocks_;
}

std::uint64_t ResizePass::write() {
  // What moves would otherwise be written over the copies in the journal, or under them.
  if (axis_.isShared) source_.applyJournal();
  // This empties the places in DI, where CopyInodes then writes tables. Places in ID hold the
  // source's tables until CopyInodes has read them, and blocks of DU may be sent there, so
  // moveOffMetadata has to come after it.
  moveOffInodeTables();
  CopyInodes();
  moveOffMetadata();
  rewriteInPlace();

  for (std::uint32_t block = 0; block < layout_.reservedTableBlocks(); ++block) {
    std::ranges::copy(reservedInodes_.bytes().subspan(block * source_.blockSize(), layout_.blockSize),
                      writer_.out().add(destination_.groups().tableBlock(block)).begin());
  }
  // Rebuilding trees and reading the journal inode back work on what has reached the destination,
  // so the gathered blocks go out first.
  writer_.out().flush();
  maps_.RebuildFragmentedExtents(writer_.out());
  if (destination_.super().has(Journal)) backUpJournalInode(destination_.super(), destination_.ReadJournalInode());
  if (newJournal_) newJournal_->write(writer_.out());

  // Counting waits for the rebuilding, because destBlocksUsedFrom takes released blocks into
  // account.
  writer_.count([&](std::uint64_t block) { return plan_.destBlocksUsedFrom(block); }, plan_.destInodes(), folders_);
  const std::uint64_t minimum = writer_.writeBitmaps();
  clearUnusedTables();
  writer_.WriteMetadata();
  return minimum;
}

// Blocks.

/// Only the data of files may become zeros when it can't be read.
void ResizePass::readByContent(std::span<const std::uint64_t> blocks, std::byte* buffer) const {
  const auto contentOf = [&](std::uint64_t block) {
    const bool isData = usage_.plain.test(block) && !usage_.fixup.test(block) &&
                        !usage_.attributeReferences.notZero().test(block) && block != oldJournalStart_;
    return isData ? Content::FileData : Content::Structures;
  };
  forEachReadOf(blocks, contentOf, [&](std::size_t first, std::size_t count, Content content) {
    source_.ReadBlocks(blocks[first], count, buffer + first * layout_.blockSize, content);
  });
}

void ResizePass::rewriteFolder(std::span<std::byte> contents) const {
  for (std::uint32_t place = 0; place < contents.size();) {
    std::optional<DirectoryEntry> entry = DirectoryEntry::in(Common::ByteView(contents), place);
    if (!entry) throw internalError("EXT2 directory became corrupted");
    const std::uint32_t index = entry->inode.value() - 1;
    // An inode that doesn't come along leaves 0, which marks an empty entry in ext. The entry
    // keeps its length, so the chain through the block holds.
    entry->inode = usage_.inodes.test(index) ? plan_.RemapInode(index) + 1 : 0;
    if (clearsFileTypes_) entry->type = DirectoryEntry::unknown;
    store(contents.subspan(place), *entry);
    place += entry->length();
  }
}

// The block is given by its source number even when the contents go elsewhere, since usage_ and
// the journal are looked up by it. The first match decides, and contents without a match stay as
// they were read.
void ResizePass::rewriteContents(std::uint64_t block, std::span<std::byte> contents) const {
  if (usage_.isFolderBlock(block)) return rewriteFolder(contents);
  if (usage_.fixup.test(block)) return maps_.RemapTreeBlock(block, contents);
  const auto dropped = usage_.attributeReferencesToDrop.find(block);
  if (dropped != usage_.attributeReferencesToDrop.end()) return dropAttributeReferences(contents, dropped->second);
  if (block == source_.journal().superblock) {
    // All was read as the log has it.
    auto journal = *Common::ByteView(contents).at<JournalSuperblock>(0);
    ResetJournalSuperblock(journal, source_.journal().nextSequence);
    store(contents, journal);
  }
}

void ResizePass::RewriteBlocks(std::span<std::uint64_t> blocks, std::byte* buffer) const {
  readByContent(blocks, buffer);
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    rewriteContents(blocks[i], {buffer + i * layout_.blockSize, layout_.blockSize});
  }
  for (std::size_t first = 0, end = 0; first < blocks.size();) {
    // Asks the plan by runs of consecutive numbers. For 40, 41, 42 and 90 the run is 3 long; if
    // the plan answers with 2 blocks from 700 on, these become 700 and 701, and 42 is asked for
    // again. Keeping end saves scanning the rest of the run anew.
    for (end = std::max(end, first + 1); end < blocks.size() && blocks[end] == blocks[first] + (end - first);) ++end;
    const RemapPlan::Stretch stretch = plan_.remapStretch(blocks[first], end - first);
    for (std::uint64_t i = 0; i < stretch.length; ++i) blocks[first++] = stretch.first + i;
  }
}

/// Two blocks that change places are in one batch: both are read before either is written.
void ResizePass::moveOffInodeTables() {
  std::vector<std::uint64_t> blocks;
  for (std::uint64_t rank = 0; rank < plan_.DI.size(); blocks.clear()) {
    // A rank can add two blocks, so there must be room for both. With 3 in FD, rank 4 of DI brings
    // along the table at rank 1 of ID.
    for (; rank < plan_.DI.size() && blocks.size() + 2 <= capacity_; ++rank) {
      blocks.push_back(plan_.DI.Find(0, rank) - axis_.source);
      if (rank >= plan_.firstExchanged())
        blocks.push_back(plan_.ID.Find(0, rank - plan_.firstExchanged()) - axis_.source);
    }
    std::ranges::sort(blocks);
    RewriteBlocks(blocks, buffer_.data());
    destination_.WriteBlocks(blocks, buffer_.data());
  }
}

// DU is what lies on other metadata of the destination or outside it. When the volumes share no
// positions, that is all the blocks of files, so a copy to another place runs through here.
void ResizePass::moveOffMetadata() {
  std::vector<std::uint64_t> list(capacity_);
  BlockCopyPipeline pipeline(list, capacity_, buffer_.data(), destination_, source_.drive());
  std::size_t count = 0;
  const auto flush = [&] {
    RewriteBlocks(pipeline.numbers().first(count), pipeline.buffer());
    pipeline.Write(std::exchange(count, 0));
  };
  forEachRun(plan_.DU, [&](std::uint64_t first, std::uint64_t length) {
    for (std::uint64_t position = first; position < first + length; ++position) {
      pipeline.numbers()[count++] = position - axis_.source;
      if (count == pipeline.capacity()) flush();
    }
  });
  // Hands over the last batch, which may be short or empty. The pipeline has to finish before the
  // next step, which uses buffer_ too.
  flush();
  pipeline.Finish();
}

void ResizePass::rewriteInPlace() {
  const std::size_t blockSize = layout_.blockSize;
  std::vector<std::uint64_t> blocks;
  std::vector<std::byte> after(blockSize);
  const auto flush = [&] {
    source_.ReadBlockList(blocks, buffer_.data());
    for (std::size_t i = 0; i < blocks.size(); ++i) {
      const std::span<const std::byte> before = buffer_.bytes().subspan(i * blockSize, blockSize);
      // The rewriting is done on a copy, so that the old contents remain for comparing. A tree
      // whose blocks all keep their numbers comes out the same and isn't written.
      std::memcpy(after.data(), before.data(), blockSize);
      rewriteContents(blocks[i], after);
      if (std::memcmp(after.data(), before.data(), blockSize) == 0) {
        skipBlock();
      } else {
        std::memcpy(writer_.out().add(plan_.RemapBlock(blocks[i])).data(), after.data(), blockSize);
      }
    }
    blocks.clear();
  };
  const auto add = [&](std::uint64_t block) {
    blocks.push_back(block);
    if (blocks.size() == capacity_) flush();
  };
  forEachRun(staying_, [&](std::uint64_t first, std::uint64_t length) {
    for (std::uint64_t position = first; position < first + length; ++position) add(position - axis_.source);
  });
  for (const std::uint64_t block : stayingAttributes_) add(block);
  flush();
}

// Inodes.

void ResizePass::convertInode(std::uint32_t index, std::span<std::byte> record) {
  const std::uint32_t number = index + 1;
  const bool isDroppedJournal = dropsJournal_ && number == source_.census().journalInode;
  // A journal dropped from its usual inode leaves a cleared record. One that was kept in another
  // inode goes on below as an empty file, and its inode stays in use.
  const bool isMadeAnew = number == Inode::journal && (newJournal_ || isDroppedJournal);
  if (number == Inode::badBlocks || number == Inode::resize || isMadeAnew) {
    std::ranges::fill(record, std::byte{0});
    if (isMadeAnew && newJournal_) store(record, newJournal_->MakeJournalInode());
    return;
  }

  Inode inode = inodeIn(record);
  const std::uint64_t attributes = GetFileAclBlock(inode, source_.super());
  if (isDroppedJournal) {
    inode.sizeLow = inode.sizeHigh = u32(0);
    inode.blocks = {};
    inode.clear(Inode::isImmutable);
    inode.clear(Inode::isNotDumped);
    inode.accessTime = inode.modificationTime = destination_.super().lastCheck;
    setInodeBlocks(inode, source_.super(), attributes != 0);
  }
  if (hasMap(inode, source_.super())) maps_.RemapInodeRoot(inode, index);
  // RemapBlock throws on 0, so an inode without an attribute block must not reach it.
  SetFileAclBlock(inode, destination_.super(), attributes != 0 ? plan_.RemapBlock(attributes) : 0);
  UpdateLinkCount(usage_, index, inode);
  if (clearsIndexes_) inode.clear(Inode::isIndexed);
  // Ext links orphans through the deletion time, so in an inode from that list the field can hold
  // the next one's number instead of a time.
  if (usage_.isOrphanToTruncate(index)) inode.deletionTime = 0;
  // Counted in the group where the folder ends up. Converting an inode twice would count it twice.
  if (inode.type() == Inode::folder) ++folders_[plan_.RemapInode(index) / layout_.inodesPerGroup];
  store(record, inode);
}

/// Of an inode that changes its slot. Nothing has been written over these.
std::span<const std::byte> ResizePass::readRecord(std::uint32_t index) {
  // This is the table's original place. Tables that changed places have slots within the
  // destination's room, so their inodes are not fetched here. One block of cache goes far, since
  // ascending free slots take their inodes in ascending order too.
  const std::uint64_t block = source_.groups().tableBlock(index / layout_.inodesPerBlock);
  if (std::exchange(lastTableBlock_, block) != block) source_.ReadBlocks(block, 1, lastTable_.data());
  return lastTable_.bytes().subspan(index % layout_.inodesPerBlock * layout_.inodeSize, layout_.inodeSize);
}

void ResizePass::fillSlots(std::uint64_t slotBlock, std::span<std::byte> contents) {
  for (std::uint32_t i = 0; i < layout_.inodesPerBlock; ++i) {
    const std::uint64_t slot = slotBlock * layout_.inodesPerBlock + i;
    const std::span<std::byte> record = contents.subspan(i * layout_.inodeSize, layout_.inodeSize);
    // The contents arrive as the source's table block for these slots, so an inode that keeps its
    // slot is already in place, and zeros wipe out records that don't come along.
    const std::optional<std::uint32_t> index = plan_.inodeFor(slot);
    if (!index) {
      std::ranges::fill(record, std::byte{0});
      continue;
    }
    if (*index != plan_.InodeInt2Src(slot)) std::ranges::copy(readRecord(*index), record.begin());
    convertInode(*index, record);
  }
}

/// The reserved ones wait in memory: their place may not be free yet.
void ResizePass::CopyInodes() {
  const std::size_t blockSize = layout_.blockSize;
  std::uint64_t next = 0;
  for (; next < layout_.reservedTableBlocks(); ++next) {
    fillSlots(next, reservedInodes_.bytes().subspan(next * blockSize, blockSize));
  }
  std::vector<std::uint64_t> list(capacity_);
  BlockCopyPipeline pipeline(list, capacity_, buffer_.data(), destination_, source_.drive());
  // Tables of II and those already exchanged are written over the block they were read from. The
  // others go to places that DI has left or that were free, so no table is overwritten before it
  // is read.
  while (next < plan_.slotBlocks()) {
    const std::span<std::uint64_t> blocks =
        pipeline.numbers().first(std::min(pipeline.capacity(), plan_.slotBlocks() - next));
    // The list first says where to read; below, each number gives way to the one to write to.
    for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = plan_.placeOfSlots(next + i);
    source_.ReadBlockList(blocks, pipeline.buffer());
    for (std::size_t i = 0; i < blocks.size(); ++i, ++next) {
      fillSlots(next, {pipeline.buffer() + i * blockSize, blockSize});
      blocks[i] = destination_.groups().tableBlock(plan_.destTableOf(next));
    }
    pipeline.Write(blocks.size());
  }
  pipeline.Finish();
}

void ResizePass::clearUnusedTables() {
  for (std::uint64_t first = 0; first < layout_.inodeCount; first += layout_.inodesPerBlock) {
    // A table block without used inodes may still have old contents of the disk in it, so it is
    // filled with zeros unless the source already has free inodes there.
    if (plan_.destInodes().CountSet(first, first + layout_.inodesPerBlock) != 0) continue;
    const std::uint64_t block = destination_.groups().tableBlock(first / layout_.inodesPerBlock);
    plan_.holdsFreeInodes(block) ? skipBlock() : writer_.out().addZeros(block, 1);
  }
}

}  // namespace resizer::Ext
