/*
 * Reads, checks and changes a ReiserFS superblock, and turns its numbers into the sizes the rest
 * of the processor works with. ReadSuperblock takes it straight from the partition, and measure
 * has set the size before any ErrorInSuperblock is thrown. reloadSuperblock later reads it through
 * the journal, and that one must agree with the first on block size, block count and journal
 * length. SetVolumeLabel and MarkUnsound read it from the partition anew and write it back whole.
 */
#include "resizer/reiserfs/reiserfs_processor.h"

#include "common/byte_view.h"
#include "fdisk/buffer.h"

namespace resizer {

using namespace Reiser;

/// Whether journal, bitmaps and root lie where they can.
static bool isSound(const Superblock& super) {
  const Reiser::Geometry its{super.blockSize.value(), super.blockCount.value(), super.journal.blocks.value()};
  // The object ids fill what the superblock leaves of its block, and the old form ends at another
  // offset than the new.
  const std::uint64_t mostIds = (its.blockSize - (super.isOld() ? Superblock::oldSize : sizeof super)) / sizeof(u32);
  // The bound on free blocks is strict because the root is in use even in an empty volume. It also
  // keeps DataCapacity() from wrapping below zero.
  return super.journal.start.value() == its.journalStart() && super.objectIdsMaximum.value() <= mostIds &&
         super.objectIdsUsed.value() <= super.objectIdsMaximum.value() &&
         super.bitmapBlocks.value() == its.statedGroupCount() && its.reservedEnd() <= its.groupSize() &&
         its.isForTree(super.rootBlock.value()) && super.freeBlocks.value() < its.DataCapacity();
}

bool ReiserFSProcessor::measure(std::uint32_t blockSize, std::uint32_t blocks, std::uint32_t freeBlocks,
                                std::uint32_t rootBlock) {
  // A block has to be a whole number of sectors: one of 1024 bytes fails on a drive with sectors
  // of 4096. Members change only after both checks, the second of which also refuses a count of
  // zero.
  if (!IsSupportedBlockSize(blockSize) || blockSize % sectorSize_) return false;
  if (freeBlocks >= blocks || rootBlock >= blocks) return false;
  sectorsPerBlock_ = blockSize / sectorSize_;
  blockCount_ = blocks;
  freeBlocks_ = freeBlocks;
  fileSystemSize_ = sectorsPerBlock_ * blockCount_;
  return true;
}

bool ReiserFSProcessor::ProbeOldFormat() {
  const auto old = readStructure<OldSuperblock>(OldSuperblock::place);
  if (std::string_view(old.magic.data(), old.magic.size()).starts_with(Superblock::magic35)) {
    return measure(old.blockSize.value(), old.blockCount.value(), old.freeBlocks.value(), old.rootBlock.value());
  }
  const auto super = readStructure<Superblock>(OldSuperblock::place);
  return super.isOld() &&
         measure(super.blockSize.value(), super.blockCount.value(), super.freeBlocks.value(), super.rootBlock.value());
}

void ReiserFSProcessor::ReadSuperblock() {
  std::optional<Superblock> found;
  if (partitionSize_ > (Superblock::place + sizeof(Superblock) - 1) / sectorSize_) {
    found = readStructure<Superblock>(Superblock::place);
  }
  const bool hasOwnJournal = found && found->hasMagic(Superblock::magicOwnJournal);
  if (!found || !(found->isOld() || hasOwnJournal || found->hasMagic(Superblock::magic36))) {
    // A volume in the older place is recognized but not supported, which callers can tell from no
    // volume at all by the exception. The probe comes first because it sets the size to be
    // checked.
    if (!ProbeOldFormat()) throw InvalidFileSystem();
    checkFileSystemFits();
    throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  }

  const Superblock& super = *found;
  if (!measure(super.blockSize.value(), super.blockCount.value(), super.freeBlocks.value(), super.rootBlock.value()) ||
      (super.isOld() && super.version.value() != 0)) {
    throw InvalidFileSystem();
  }
  takeSuperblock(super);
  checkFileSystemFits();
  if (hasOwnJournal || super.version.value() > 2 || super.version.value() == 1) {
    throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  }
  if (!isSound(super)) throw ErrorInSuperblock(ErrorCode::corruptStructure);
}

void ReiserFSProcessor::takeSuperblock(const Superblock& super) {
  super_ = super;
  freeBlocks_ = super.freeBlocks.value();
  journalBlocks_ = super.journal.blocks.value();
  processorFlags_ = super.isOld() ? hasOldFormat : 0;
  if (super.isOld()) return;
  setLabelFromUtf8({super.label.data(), super.label.size()});
  setVolumeId(super.volumeId);
}

/// Takes the one that the journal holds.
void ReiserFSProcessor::reloadSuperblock() {
  Fdisk::AlignedBuffer block(blockSize());
  ReadJournaledBlocks(geometry().superblock(), 1, block.data());
  const auto super = *Common::ByteView(block.bytes()).at<Superblock>(0);
  // Or-ing with 2 lets only versions 0 and 2 through: 1 becomes 3 and fails.
  const bool isKnown = super.isOld() ? super.version.value() == 0
                                     : super.hasMagic(Superblock::magic36) && (super.version.value() | 2) == 2;
  // geometry() found this block by the sizes read earlier, so a copy that states others can't be
  // used with them.
  if (!isKnown || super.blockSize.value() != blockSize() || super.blockCount.value() != blockCount_ ||
      super.journal.blocks.value() != journalBlocks_ || !isSound(super)) {
    throw UnfinishedTransactions();
  }
  takeSuperblock(super);
}

void ReiserFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  files_.storeIn(info);
  info.typeValue3 = static_cast<std::uint32_t>(journalBlocks_);
  // Kept in sectors and divided again in SetPartitionInfo: with 8 sectors to a block, an end of
  // 1000 is stored as 8000.
  info.typeWide = dataEnd_ * sectorsPerBlock_;
}

void ReiserFSProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (!IsSupportedBlockSize(blockSize())) throw internalError("invalid generic partition information");
  files_ = UnixFileCounts(info);
  journalBlocks_ = info.typeValue3;
  dataEnd_ = info.typeWide / sectorsPerBlock_;
}

/// The root of the tree that holds all folders.
bool ReiserFSProcessor::HasRootFolder() const {
  const auto super = readStructure<Superblock>(Superblock::place);
  // Widened before multiplying, as block 3000000 of 4096 bytes lies at byte 12288000000, past 32
  // bits.
  const auto root = readStructure<NodeHead>(std::uint64_t{super.rootBlock.value()} * super.blockSize.value());
  // The height is one more than the root's level, just as Format sets it for a root that is a
  // leaf.
  return root.level.value() + 1 == super.treeHeight.value() && root.count.value() != 0 &&
         root.freeBytes.value() < super.blockSize.value();
}

void ReiserFSProcessor::SetVolumeLabel(const DestinationOptions& options) {
  auto super = readStructure<Superblock>(Superblock::place);
  if (!options.labelPresent || super.isOld()) throw UnableToSetVolumeLabel();
  // What the journal still holds could bring the old superblock back.
  if (super.unmountState.value() != Superblock::cleanlyUnmounted) throw UnfinishedTransactions();
  DisableCancel();
  Utf16LabelToUtf8(super.label, options.label.data());
  writeStructure(Superblock::place, super);
  setLabelFromUtf8({super.label.data(), super.label.size()});
}

void ReiserFSProcessor::MarkUnsound() {
  auto super = readStructure<Superblock>(Superblock::place);
  super.state = super.state.value() | Superblock::hasErrors;
  writeStructure(Superblock::place, super);
}

}  // namespace resizer
