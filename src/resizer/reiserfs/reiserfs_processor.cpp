#include "resizer/reiserfs/reiserfs_processor.h"

#include <bit>
#include <boost/endian/buffers.hpp>

namespace resizer {

namespace {

struct ReiserSuperblock {
  using u16 = boost::endian::little_uint16_buf_t;
  using u32 = boost::endian::little_uint32_buf_t;

  static constexpr std::uint64_t place = 65536;

  u32 blockCount, freeBlocks, rootBlock;
  u32 journalStart, journalDevice, journalBlocks, journalMaximumTransaction, journalMagic, journalMaximumBatch,
      journalMaximumCommitAge, journalMaximumTransactionAge;
  u16 blockSize;
  u16 objectIdsMaximum, objectIdsUsed;
  u16 unmountState;
  std::array<char, 10> magic;
  u16 state;
  u32 hashFunction;
  u16 treeHeight, bitmapBlocks, version, reservedForJournal;
  u32 inodeGeneration;  // 3.6 only, as all that follows
  u32 flags;
  std::array<std::uint8_t, 16> volumeId;
  std::array<char, 16> label;  // UTF-8
  std::array<std::byte, 88> unused;
};
static_assert(sizeof(ReiserSuperblock) == 204);

/// Of the versions before 3.5.10, at a place of their own: in this form, or as above.
struct OldReiserSuperblock {
  static constexpr std::uint64_t place = 8192;

  boost::endian::little_uint32_buf_t blockCount, freeBlocks, rootBlock;
  boost::endian::little_uint16_buf_t blockSize, objectIdsMaximum, objectIdsUsed, state;
  std::array<char, 12> magic;
};
static_assert(sizeof(OldReiserSuperblock) == 32);

constexpr std::string_view magic35 = "ReIsErFs", magic36 = "ReIsEr2Fs", magicOwnJournal = "ReIsEr3Fs";

/// Whether journal, bitmaps and root lie where they can.
bool isSound(const ReiserSuperblock& super, bool isOld) {
  const std::uint64_t blockSize = super.blockSize.value(), blocks = super.blockCount.value();
  const std::uint64_t superblock = ReiserSuperblock::place / blockSize, groupBlocks = 8 * blockSize;
  const std::uint64_t journal = super.journalStart.value(), journalBlocks = super.journalBlocks.value();
  const std::uint64_t root = super.rootBlock.value(), bitmaps = (blocks - 1) / groupBlocks + 1;
  const std::uint64_t idsMaximum = (blockSize - (isOld ? 76 : sizeof super)) / 4;
  // Past 65,535 bitmap blocks the field holds 0.
  const std::uint64_t statedBitmaps = bitmaps > 0xFFFF ? 0 : bitmaps;
  return journal == superblock + 2 && journal < blocks && journalBlocks < blocks - journal &&
         super.objectIdsMaximum.value() <= idsMaximum &&
         super.objectIdsUsed.value() <= super.objectIdsMaximum.value() && super.bitmapBlocks.value() == statedBitmaps &&
         journal + journalBlocks + 1 <= groupBlocks && root >= journal + journalBlocks + 1 && root < blocks &&
         root % groupBlocks != 0 && bitmaps < blocks && super.freeBlocks.value() < blocks - bitmaps;
}

}  // namespace

bool ReiserFSProcessor::measure(std::uint32_t blockSize, std::uint32_t blocks, std::uint32_t freeBlocks,
                                std::uint32_t rootBlock) {
  if (blockSize < 512 || blockSize > 8192 || !std::has_single_bit(blockSize) || blockSize % sectorSize_) return false;
  if (freeBlocks >= blocks || rootBlock >= blocks) return false;
  sectorsPerBlock_ = blockSize / sectorSize_;
  blockCount_ = blocks;
  freeBlocks_ = freeBlocks;
  fileSystemSize_ = sectorsPerBlock_ * blockCount_;
  return true;
}

bool ReiserFSProcessor::readOldSuperblock() {
  const auto old = readStructure<OldReiserSuperblock>(OldReiserSuperblock::place);
  if (std::string_view(old.magic.data(), old.magic.size()).starts_with(magic35)) {
    return measure(old.blockSize.value(), old.blockCount.value(), old.freeBlocks.value(), old.rootBlock.value());
  }
  const auto super = readStructure<ReiserSuperblock>(OldReiserSuperblock::place);
  return std::string_view(super.magic.data(), super.magic.size()).starts_with(magic35) &&
         measure(super.blockSize.value(), super.blockCount.value(), super.freeBlocks.value(), super.rootBlock.value());
}

void ReiserFSProcessor::ReadSuperblock() {
  std::optional<ReiserSuperblock> found;
  if (partitionSize_ > (ReiserSuperblock::place + sizeof(ReiserSuperblock) - 1) / sectorSize_) {
    found = readStructure<ReiserSuperblock>(ReiserSuperblock::place);
  }
  const std::string_view magic(found ? found->magic.data() : "", found ? found->magic.size() : 0);
  const bool isOld = magic.starts_with(magic35), hasOwnJournal = magic.starts_with(magicOwnJournal);
  if (!isOld && !hasOwnJournal && !magic.starts_with(magic36)) {
    if (!readOldSuperblock()) throw InvalidFileSystem();
    checkFileSystemFits();
    throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  }

  const ReiserSuperblock& super = *found;
  if (!measure(super.blockSize.value(), super.blockCount.value(), super.freeBlocks.value(), super.rootBlock.value()) ||
      (isOld && super.version.value() != 0)) {
    throw InvalidFileSystem();
  }
  if (!isOld) {
    setLabelFromUtf8({super.label.data(), super.label.size()});
    setVolumeId(super.volumeId);
  }
  checkFileSystemFits();
  if (hasOwnJournal || super.version.value() > 2 || super.version.value() == 1) {
    throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  }
  if (!isSound(super, isOld)) throw ErrorInSuperblock(ErrorCode::corruptStructure);
}

void ReiserFSProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  if (level != CheckLevel::Quick) FSProcessor::ReadControlStructures(level, known);
}

/// The root of the tree that holds all folders.
bool ReiserFSProcessor::HasRootFolder() const {
  struct BlockHead {
    boost::endian::little_uint16_buf_t level, items, freeBytes;
  };
  const auto super = readStructure<ReiserSuperblock>(ReiserSuperblock::place);
  const auto root = readStructure<BlockHead>(std::uint64_t{super.rootBlock.value()} * super.blockSize.value());
  return root.level.value() + 1 == super.treeHeight.value() && root.items.value() != 0 &&
         root.freeBytes.value() < super.blockSize.value();
}

void ReiserFSProcessor::SetVolumeLabel(const DestinationOptions& options) {
  auto super = readStructure<ReiserSuperblock>(ReiserSuperblock::place);
  const bool isOld = std::string_view(super.magic.data(), super.magic.size()).starts_with(magic35);
  if (!options.labelPresent || isOld) throw UnableToSetVolumeLabel();
  // What the journal still holds could bring the old superblock back.
  constexpr std::uint16_t cleanlyUnmounted = 1;
  if (super.unmountState.value() != cleanlyUnmounted) throw UnfinishedTransactions();
  DisableCancel();
  Utf16LabelToUtf8(super.label, options.label.data());
  writeStructure(ReiserSuperblock::place, super);
  setLabelFromUtf8({super.label.data(), super.label.size()});
}

}  // namespace resizer
