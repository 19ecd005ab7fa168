#include "resizer/ext/check/check_processors.h"

#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/ext/check/folder_block.h"
#include "resizer/ext/extent_node.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

static bool endsExactlyAt(std::span<const std::byte> text, std::uint64_t size) {
  return size < text.size() && static_cast<std::uint64_t>(std::ranges::find(text, std::byte{0}) - text.begin()) == size;
}

// Owners.

void FastCheckInodeProcessor::claim(std::uint64_t first, std::uint64_t count, Bitmap& map) {
  if (usage_.blocks().CountSet(first, first + count) != 0) throw InvalidBlockList();
  map.SetRange(first, first + count, true);
  findings_.highestBlock = std::max(findings_.highestBlock, first + count - 1);
}

void FastCheckInodeProcessor::MarkFixupBlock(std::uint64_t block) {
  claim(block, 1, usage_.fixup);
  if (inode_.has(Inode::hasExtents) || !volume_.super().has(Extents)) return;
  if (usage_.indirect.size() == 0) usage_.indirect.Resize(layout_.blockCount);
  usage_.indirect.SetRange(block, block + 1, true);
}

void FastCheckInodeProcessor::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  if (mapContents.empty()) return;  // claimed with its run
  MarkFixupBlock(block);
  if (!isInUse()) findings_.orphanBlocks.push_back({block, block + 1});
}

void FastCheckInodeProcessor::OnRun(const BlockRun& run) {
  claim(run.physical, run.length, usage_.plain);
  if (!isInUse()) findings_.orphanBlocks.push_back({run.physical, run.physical + run.length});
  if (isFolder()) {
    const bool lacksItsFirstBlock = writtenEnd_ == 0 && run.logical != 0;
    if (run.isUnwritten || lacksItsFirstBlock) throw CorruptDirectory();
    usage_.fixup.SetRange(run.physical, run.physical + run.length, true);
  }
  if (!run.isUnwritten) writtenEnd_ = run.end();
  if (isFolder() || inode_.type() == Inode::symbolicLink) InodeProcessor::OnRun(run);
}

void FastCheckInodeProcessor::OnAttributeBlock(std::uint64_t block) {
  const bool isKnownInUse = usage_.attributeReferences.get(block) != 0;
  if (!isKnownInUse && !usage_.attributeReferencesToDrop.contains(block)) claim(block, 1, usage_.plain);
  if (isInUse()) {
    findings_.blocksInUse += !isKnownInUse;
    usage_.attributeReferences.add(block, 1);
  } else {
    ++usage_.attributeReferencesToDrop[block];
  }
}

// Counts.

bool FastCheckInodeProcessor::isIrregularLink() const {
  if (inode_.size() == 0) return true;
  if (!hasMap(inode_, volume_.super())) return !endsExactlyAt(inode_.map(), inode_.size());
  return inode_.size() >= layout_.blockSize || GetFirstBlockPointer(inode_) == 0;
}

void FastCheckInodeProcessor::OnBegin() {
  if (!isInUse() || !isOrdinary() || (isJournal() && isReserved())) return;
  findings_.files.add(inode_.mode.value(), isJournal() ? 0 : inode_.size(), inode_.links.value());
  if (inode_.type() == Inode::symbolicLink && isIrregularLink()) findings_.hasIrregularLink = true;
}

/// A move could leave each block an extent of its own.
void FastCheckInodeProcessor::OnInodeCounted(std::uint64_t mapBlocks) {
  if (!inode_.has(Inode::hasExtents)) return;
  findings_.extentReserve += std::max(ExtentTreeBlocks(dataBlocksCounted_, layout_.blockSize), mapBlocks) - mapBlocks;
}

void FastCheckInodeProcessor::checkSize() {
  constexpr std::uint64_t largestSmallFile = 0x7FFFFFFF;
  const std::uint64_t length = Common::divideUp(inode_.size(), layout_.blockSize);
  if (isFolder() && length != writtenEnd_) throw InvalidFileSize();
  // The next mount would go on cutting it short, and a copy has no orphans.
  if (usage_.isOrphanToTruncate(index_) && writtenEnd_ > length) throw UnfinishedTransactions();
  findings_.hasLargeFiles |= inode_.type() == Inode::regularFile && inode_.size() > largestSmallFile;
  if (!isJournal()) return;
  findings_.journalLength = length;
  findings_.journalBlocks = blocksCounted_ - (attributeBlock_ != 0);
}

void FastCheckInodeProcessor::OnEnd() {
  if (number() == Inode::badBlocks) findings_.badBlocks = dataBlocksCounted_;
  if (!isInUse() || number() == Inode::badBlocks || number() == Inode::resize) return;
  const std::uint64_t own = blocksCounted_ - (attributeBlock_ != 0);
  findings_.blocksInUse += own;
  findings_.hasHugeFiles |= blocksCounted_ * (layout_.blockSize / Inode::sectorSize) >> 32 != 0;
  OnInodeCounted(own - dataBlocksCounted_);
  if (isOrdinary()) checkSize();
}

// Folders.

void DirectoryCheckInodeProcessor::OnBegin() {
  FastCheckInodeProcessor::OnBegin();
  if (!isInUse()) return;
  const int links = inode_.links.value();
  findings_.links.add(index_, (isFolder() ? 2 : 1) - links);
  if (isFolder() && links == 1 && volume_.super().has(ManySubdirectories)) findings_.uncountedFolders.insert(index_);
}

void DirectoryCheckInodeProcessor::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  FastCheckInodeProcessor::OnBlock(block, mapContents);
  if (!mapContents.empty() || !isFolder()) return;
  const bool isFirst = position_ == 0;

  Fdisk::AlignedBuffer contents(layout_.blockSize);
  volume_.ReadBlocks(block, 1, contents.data());
  bool isChanged = false;
  forEachEntry(contents.bytes(), layout_.inodeCount, index_, isFirst, [&](const FolderEntry& found) {
    const bool isDots = isFirst && found.ordinal < 2, isKept = usage_.inodes.test(found.index());
    if (!isInUse() && !isDots) throw CorruptDirectory();
    if (!isInUse() || (isFirst && found.ordinal == 0)) return;
    if (isKept) {
      findings_.links.add(found.index(), 1);
      if (!isDots) findings_.named.SetRange(found.index(), found.index() + 1, true);
      return;
    }
    if (isDots || !(usage_.isFiltered || usage_.isOrphanToDelete(found.index()))) throw CorruptDirectory();
    store(contents.bytes().subspan(found.place), u32(0));
    isChanged = true;
  });
  if (isChanged) WriteDirectoryBlock(block, contents.data());
}

void FullCheckInodeProcessor::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  DirectoryCheckInodeProcessor::OnBlock(block, mapContents);
  if (!mapContents.empty() || inode_.type() != Inode::symbolicLink || !isInUse() || findings_.hasIrregularLink) return;
  Fdisk::AlignedBuffer target(layout_.blockSize);
  volume_.ReadBlocks(block, 1, target.data());
  findings_.hasIrregularLink = position_ != 0 || !endsExactlyAt(target.bytes(), inode_.size());
}

}  // namespace resizer::Ext
