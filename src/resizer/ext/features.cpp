/*
 * Translates between the three feature masks of an ext superblock and the engine's single word,
 * and judges whether a volume is one that can be rewritten. One table drives the translation both
 * ways. The limits depend on the file system type, and canBeRewritten puts them all together.
 */
#include "resizer/ext/features.h"

#include "resizer/fs_type.h"

namespace resizer::Ext {

namespace {

// One feature: its bit in the engine's word, the mask of the superblock that has it, and its bit
// there.
struct FeatureBit {
  std::uint32_t inWord;
  u32 Superblock::*mask;
  std::uint32_t inMask;
};

constexpr auto compatible = &Superblock::compatibleFeatures, incompatible = &Superblock::incompatibleFeatures,
               readOnly = &Superblock::readOnlyFeatures;

// A feature without a row, such as Journal or ExtraInodeSize, doesn't show in the word, and
// writeFeatureWord leaves its bit clear.
constexpr FeatureBit featureBits[] = {
    {Feature::directoryPreallocation, compatible, DirectoryPreallocation},
    {Feature::extendedAttributes, compatible, ExtendedAttributes},
    {Feature::resizeInode, compatible, ResizeInode},
    {Feature::directoryIndex, compatible, DirectoryIndex},
    {Feature::fileTypes, incompatible, FileTypes},
    {Feature::metaGroups, incompatible, MetaGroups},
    {Feature::extents, incompatible, Extents},
    {Feature::sixtyFourBit, incompatible, SixtyFourBit},
    {Feature::flexibleGroups, incompatible, FlexibleGroups},
    {Feature::sparseSuperblocks, readOnly, SparseSuperblocks},
    {Feature::largeFiles, readOnly, LargeFiles},
    {Feature::hugeFiles, readOnly, HugeFiles},
    {Feature::groupChecksums, readOnly, GroupChecksums},
    {Feature::manySubdirectories, readOnly, ManySubdirectories},
};

bool isGroupSizeInvalid(std::uint32_t size, const Superblock& super, std::uint32_t type) {
  constexpr std::uint32_t largestGroup = 0x7FFF8;
  // The bitmap of a group is a single block, which limits both its blocks and its inodes: 8192 for
  // blocks of 1024 bytes, 32,768 for 4096. The shift must have been checked before, since one of
  // 64 or more is undefined.
  const std::uint64_t bitsInBlock = std::uint64_t{8 * 1024} << super.blockSizeShift.value();
  // The fixed limits count only in the largest blocks: 8 KiB have 65,536 bits, but an ext2 or ext3
  // group ends at 65,528.
  return size == 0 || size > bitsInBlock || size > (type == FSType::ext4 ? largestGroup : largestSmallGroup);
}

}  // namespace

std::uint32_t ReadFeatureWord(const Superblock& super) {
  std::uint32_t features = 0;
  for (const FeatureBit& bit : featureBits) {
    if ((super.*bit.mask).value() & bit.inMask) features |= bit.inWord;
  }
  return features;
}

void writeFeatureWord(Superblock& super, std::uint32_t features) {
  // Cleared first, because the loop only adds bits to what is there.
  for (const auto mask : {compatible, incompatible, readOnly}) super.*mask = 0;
  for (const FeatureBit& bit : featureBits) {
    if (features & bit.inWord) super.*bit.mask = (super.*bit.mask).value() | bit.inMask;
  }
}

// The types build on one another: 0x46 for ext2, 0x56 for ext3 and 0x15056 for ext4.
std::uint32_t DefaultFeatures(std::uint32_t type) {
  std::uint32_t features = Feature::sparseSuperblocks | Feature::fileTypes | Feature::directoryIndex;
  if (type != FSType::ext2) features |= Feature::extendedAttributes;
  if (type == FSType::ext4) features |= Feature::groupChecksums | Feature::extents | Feature::flexibleGroups;
  return features;
}

// Lists what is known, so a bit that nobody has heard of counts as unsupported, even among the
// compatible features. The lists grow with the type: Extents is refused on an ext3 and accepted on
// an ext4.
bool HasUnsupportedFeatures(const Superblock& super, std::uint32_t type) {
  std::uint32_t compatibles = DirectoryPreallocation | ExtendedAttributes | ResizeInode | DirectoryIndex;
  std::uint32_t incompatibles = FileTypes | MetaGroups, readOnlies = SparseSuperblocks | LargeFiles;
  if (type != FSType::ext2) {
    compatibles |= Journal;
    incompatibles |= NeedsRecovery;
  }
  if (type == FSType::ext4) {
    incompatibles |= Extents | SixtyFourBit | MountProtection | FlexibleGroups;
    readOnlies |= HugeFiles | GroupChecksums | ManySubdirectories | ExtraInodeSize;
  }
  return super.compatibleFeatures.value() & ~compatibles || super.incompatibleFeatures.value() & ~incompatibles ||
         super.readOnlyFeatures.value() & ~readOnlies;
}

bool IsBlockSizeUnsupported(const Superblock& super, std::uint32_t type) {
  // Blocks have 1024 bytes shifted by this, so the largest are 64 KiB on an ext4 and 8 KiB on the
  // others.
  return super.blockSizeShift.value() > (type == FSType::ext4 ? 6 : 3);
}

bool IsBlocksPerGroupInvalid(const Superblock& super, std::uint32_t type) {
  return isGroupSizeInvalid(super.blocksPerGroup.value(), super, type);
}

bool IsInodesPerGroupInvalid(const Superblock& super, std::uint32_t type) {
  return isGroupSizeInvalid(super.inodesPerGroup.value(), super, type);
}

bool canBeRewritten(const Superblock& super, std::uint32_t type) {
  // The block size is tested before the group sizes, whose limit is computed by shifting with it.
  return !HasUnsupportedFeatures(super, type) && !IsBlockSizeUnsupported(super, type) &&
         !IsBlocksPerGroupInvalid(super, type) && !IsInodesPerGroupInvalid(super, type) &&
         (!super.has(Journal) || super.journalInode.value() != 0);
}

}  // namespace resizer::Ext
