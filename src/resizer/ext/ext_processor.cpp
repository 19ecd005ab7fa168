#include "resizer/ext/ext_processor.h"

#include <boost/crc.hpp>

#include "resizer/ext/root_folder.h"
#include "resizer/framework/checksums.h"

namespace resizer {

using namespace Ext;

namespace {

std::uint64_t wide(const Superblock& super, const Superblock::u32& low, const Superblock::u32& high) {
  const bool isWide = super.incompatibleFeatures.value() & SixtyFourBit;
  return low.value() | (isWide ? std::uint64_t{high.value()} << 32 : 0);
}

std::uint32_t typeOf(const Superblock& super) {
  const bool isOld = (super.incompatibleFeatures.value() & ~(FileTypes | NeedsRecovery | MetaGroups)) == 0 &&
                     (super.readOnlyFeatures.value() & ~(SparseSuperblocks | LargeFiles)) == 0;
  if (!isOld) return FSType::ext4;
  return super.compatibleFeatures.value() & Journal ? FSType::ext3 : FSType::ext2;
}

/// The checks that no volume of any version fails, in 64 bits throughout: the numbers are those of a stranger.
bool isPlausible(const Superblock& super, std::uint32_t sectorSize, std::uint64_t blocks) {
  const std::uint32_t compatible = super.compatibleFeatures.value(), incompatible = super.incompatibleFeatures.value();
  const std::uint32_t shift = super.blockSizeShift.value();
  if (shift > 6 || (1024u << shift) % sectorSize) return false;
  const std::uint64_t blockSize = 1024u << shift;

  std::uint64_t descriptorSize = 32;
  if (incompatible & SixtyFourBit) {
    descriptorSize = super.descriptorSize.value();
    if (descriptorSize < 64 || descriptorSize > 1024 || blockSize % descriptorSize) return false;
  }
  const bool isFirstRevision = super.revision.value() == 0;
  const std::uint64_t inodeSize = isFirstRevision ? 128 : super.inodeSize.value();
  const std::uint64_t reservedInodes = (isFirstRevision ? 11 : std::uint64_t{super.firstInode.value()}) - 1;
  if (reservedInodes < 10 || inodeSize < 128 || blockSize % inodeSize) return false;

  // A bitmap of one block describes each group; with big allocation its bits are clusters of blocks.
  const bool hasClusters = super.readOnlyFeatures.value() & BigAllocation;
  const std::uint64_t groupBlocks = super.blocksPerGroup.value(), groupInodes = super.inodesPerGroup.value();
  const std::uint64_t bitmapBits = hasClusters ? super.clustersPerGroup.value() : groupBlocks;
  if (groupBlocks == 0 || bitmapBits == 0 || bitmapBits > 8 * blockSize) return false;
  const std::uint64_t blockInodes = blockSize / inodeSize;
  if (groupInodes == 0 || groupInodes > 8 * blockSize || groupInodes % blockInodes) return false;

  const std::uint64_t first = super.firstDataBlock.value();
  if (first >= blocks) return false;
  const std::uint64_t groups = (blocks - first - 1) / groupBlocks + 1;
  const std::uint64_t inodes = super.inodeCount.value();
  if (groups > inodes || inodes != groupInodes * groups || inodes <= reservedInodes) return false;

  std::uint64_t descriptorBlocks = (groups - 1) / (blockSize / descriptorSize) + 1;
  if (incompatible & MetaGroups) {
    if (super.firstMetaGroup.value() > descriptorBlocks) return false;
    descriptorBlocks = super.firstMetaGroup.value();
  }
  const std::uint64_t metadata = std::max<std::uint64_t>(descriptorBlocks, 1) + groupInodes / blockInodes + 3;
  if (metadata >= std::min(groupBlocks, blocks - first)) return false;
  if (incompatible & FlexibleGroups && super.flexibleGroupShift >= 32) return false;

  if (!(compatible & Journal)) return !(incompatible & NeedsRecovery);
  const std::uint64_t journal = super.journalInode.value();
  if (journal == 0) return super.journalId != decltype(super.journalId){};  // on a device of its own
  return journal == 8 || (journal > reservedInodes && journal <= inodes);
}

bool isSupportedVersion(const Superblock& super) {
  const bool hasClusters = super.readOnlyFeatures.value() & BigAllocation;
  const bool hasBootBlock = super.blockSizeShift.value() == 0 && !hasClusters;
  return !(super.compatibleFeatures.value() & unknownCompatible) &&
         !(super.incompatibleFeatures.value() & ~knownIncompatible) &&
         !(super.readOnlyFeatures.value() & ~knownReadOnly) && super.firstDataBlock.value() == hasBootBlock &&
         (hasClusters || super.clusterSizeShift.value() == super.blockSizeShift.value()) &&
         (hasClusters || super.clustersPerGroup.value() == super.blocksPerGroup.value()) &&
         super.revision.value() <= 1 && super.creatorSystem.value() == 0;
}

std::uint32_t checksumOf(const Superblock& super) {
  boost::crc_optimal<32, 0x1EDC6F41, 0xFFFFFFFF, 0, true, true> crc;
  crc.process_bytes(&super, offsetof(Superblock, checksum));
  return crc.checksum();
}

bool hasValidChecksum(const Superblock& super) {
  if (!checksumsCount || !(super.readOnlyFeatures.value() & Checksums)) return true;
  return checksumOf(super) == super.checksum.value();
}

}  // namespace

void ExtProcessor::ReadSuperblock() {
  const auto super = readStructure<Superblock>(Superblock::place);
  if (super.magic.value() != Superblock::validMagic || super.groupNumber.value() != 0) throw InvalidFileSystem();
  if (typeOf(super) != type_) throw InvalidFileSystem();
  const std::uint64_t blocks = wide(super, super.blockCountLow, super.blockCountHigh);
  if (!isPlausible(super, sectorSize_, blocks)) throw InvalidFileSystem();

  sectorsPerBlock_ = (1024u << super.blockSizeShift.value()) / sectorSize_;
  blockCount_ = blocks;
  if (blocks > partitionSize_ / sectorsPerBlock_) throw ErrorInSuperblock(ErrorCode::invalidPartitionSize);
  fileSystemSize_ = blocks * sectorsPerBlock_;
  setLabelFromUtf8({super.label.data(), super.label.size()});
  setVolumeId(super.volumeId);
  if (!isSupportedVersion(super)) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  const std::uint64_t free = wide(super, super.freeBlocksLow, super.freeBlocksHigh);
  if (free >= blocks || !hasValidChecksum(super)) throw ErrorInSuperblock(ErrorCode::corruptStructure);
  freeBlocks_ = free;
}

void ExtProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  if (level != CheckLevel::Quick) FSProcessor::ReadControlStructures(level, known);
}

bool ExtProcessor::HasRootFolder() const {
  const auto super = readStructure<Superblock>(Superblock::place);
  const std::uint64_t blockSize = 1024u << super.blockSizeShift.value();
  const auto descriptor = readStructure<GroupDescriptor>((Superblock::place / blockSize + 1) * blockSize);
  const std::uint64_t inodes = wide(super, descriptor.inodeTableLow, descriptor.inodeTableHigh);
  const std::uint64_t inodeSize = super.revision.value() == 0 ? 128 : super.inodeSize.value();
  const auto exists = [&](std::uint64_t block) { return block != 0 && block < blockCount_; };
  if (!exists(inodes)) return false;

  const auto root = readStructure<Inode>(inodes * blockSize + (Inode::rootFolder - 1) * inodeSize);
  if ((root.mode.value() & Inode::typeMask) != Inode::folder) return false;
  if (root.flags.value() & Inode::holdsItsContent) return true;
  std::uint64_t block = root.blocks[0].value();
  if (root.flags.value() & Inode::hasExtents) {
    // The first entry of each level leads to the folder's first block.
    ExtentNode node;
    std::memcpy(&node, &root.blocks, sizeof node);
    for (int level = 0; node.magic.value() == ExtentNode::validMagic && node.depth.value() != 0; ++level) {
      block = node.child();
      if (level == ExtentNode::deepest || !exists(block)) return false;
      node = readStructure<ExtentNode>(block * blockSize);
    }
    if (node.magic.value() != ExtentNode::validMagic) return false;
    block = node.start();
  }
  if (!exists(block)) return false;
  const auto itself = readStructure<FolderEntry>(block * blockSize);
  return itself.inode.value() == Inode::rootFolder && itself.nameLength == 1 && itself.name == '.';
}

void ExtProcessor::SetVolumeLabel(const DestinationOptions& options) {
  auto super = readStructure<Superblock>(Superblock::place);
  // What the journal still holds could bring the old superblock back.
  if (super.incompatibleFeatures.value() & NeedsRecovery) throw UnfinishedTransactions();
  if (options.labelPresent) Utf16LabelToUtf8(super.label, options.label.data());
  if (options.checkAtNextStart) super.state = super.state.value() | Superblock::hasErrors;
  if (super.readOnlyFeatures.value() & Checksums) super.checksum = checksumOf(super);
  DisableCancel();
  writeStructure(Superblock::place, super);
  setLabelFromUtf8({super.label.data(), super.label.size()});
}

}  // namespace resizer
