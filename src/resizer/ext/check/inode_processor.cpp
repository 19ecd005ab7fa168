#include "resizer/ext/check/inode_processor.h"

#include "resizer/ext/file_kinds.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

InodeProcessor::InodeProcessor(ExtProcessor& volume, const InodeAtHand& inode)
    : InodeBlocksProcessor(volume.layout(), volume.reader()),
      volume_(volume),
      index_(inode.index),
      state_(inode.state),
      record_(inode.record),
      inode_(inodeIn(inode.record)),
      attributeBlock_(GetFileAclBlock(inode_, volume.super())) {}

bool InodeProcessor::isSoundReserved() const {
  const bool isBlank = inode_.mode.value() == 0;
  switch (number()) {
    case Inode::badBlocks:
      return isBlank && attributeBlock_ == 0;
    case Inode::bootLoader:
      return !isFolder();
    case Inode::resize:
      return (isBlank || inode_.type() == Inode::regularFile) && attributeBlock_ == 0;
    case Inode::journal:
      return isBlank && inode_.sectorsLow.value() == 0;
    default:
      return isBlank;
  }
}

bool InodeProcessor::isSoundOrdinary() const {
  const bool hasLinks = inode_.links.value() != 0;
  if (number() == Inode::rootFolder && !(isFolder() && hasLinks)) return false;
  if (isJournal() && !(inode_.type() == Inode::regularFile && hasLinks)) return false;
  if (isJournal() && isReserved() && attributeBlock_ != 0) return false;
  if (state_ == InodeState::inUse && inode_.deletionTime.value() != 0) return false;
  if (inode_.fragment.value() != 0 || !findKind(&KindNames::inodeType, inode_.type())) return false;
  // A folder's size is 0 from the moment that it is removed.
  if (!isFolder() || !isInUse()) return true;
  return inode_.size() != 0 && inode_.size() % layout_.blockSize == 0 && inode_.sizeHigh.value() == 0;
}

void InodeProcessor::Process() {
  if (index_ >= layout_.inodeCount) throw internalError("invalid number of inode to be processed");
  const std::uint32_t mostLinks = volume_.GetType() == FSType::ext4 ? 65'000 : 32'000;
  if (inode_.links.value() > mostLinks) throw CorruptInode();
  if ((inode_.links.value() != 0 || isReserved()) != isInUse()) throw CorruptInodeBitmap();
  if (state_ == InodeState::free) return;
  if (!(isOrdinary() ? isSoundOrdinary() : isSoundReserved())) throw CorruptInode();
  if (attributeBlock_ != 0 && !volume_.super().has(ExtendedAttributes)) throw CorruptInode();
  if (attributeBlock_ >= layout_.blockCount) throw InvalidBlockList();

  OnBegin();
  volume_.WalkInode(*this, record_);
  const std::uint64_t counted = number() == Inode::badBlocks ? dataBlocksCounted_ : blocksCounted_;
  if (counted != GetInodeBlocks(inode_, volume_.super())) throw InvalidBlockList();
  OnEnd();
}

// Releasing.

void FreeBlocksInodeProcessor::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  Usage& usage = volume_.usage();
  const bool isData = mapContents.empty();
  if (usage.plain.test(block) != isData || usage.fixup.test(block) == isData) throw internalError("invalid block");
  (isData ? usage.plain : usage.fixup).SetRange(block, block + 1, false);
}

void FreeLeafsInodeProcessor::OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) {
  if (!used_.test(block)) throw CorruptBlockBitmap();
  if (mapContents.empty()) used_.SetRange(block, block + 1, false);
}

void ReleaseInodeBlocks(ExtProcessor& volume, std::uint32_t number, std::optional<std::uint64_t> expected,
                        Bitmap* leavesOnly) {
  const std::vector<std::byte> record = volume.readInode(number - 1);
  const Inode inode = inodeIn(record);
  const bool hasAttributes = GetFileAclBlock(inode, volume.super()) != 0;
  if (expected && *expected + hasAttributes != GetInodeBlocks(inode, volume.super())) {
    throw internalError("block count does not match");
  }
  const InodeAtHand atHand{number - 1, InodeState::unsettled, record};
  leavesOnly ? FreeLeafsInodeProcessor(volume, atHand, *leavesOnly).Process()
             : FreeBlocksInodeProcessor(volume, atHand).Process();
}

}  // namespace resizer::Ext
