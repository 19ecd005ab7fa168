/*
 * Checks the numbers of an ext superblock and works out from them where the metadata of each group
 * lies. hasPlausibleLayout() has to pass before a Layout is built, because the constructor and the
 * methods divide, shift and subtract without further checks. A group's descriptors lie either
 * behind the superblock copies or, from descriptorBlocks * descriptorsPerBlock on, inside its meta
 * group, and most methods treat these two cases apart.
 */
#include "resizer/ext/layout.h"

namespace resizer::Ext {

namespace {

// The number must not be 0, which would divide forever. 1 counts as a power of any base, so group
// 1 gets a superblock; 45 ends at 5 for base 3 and fails.
bool isPowerOf(std::uint32_t base, std::uint32_t number) {
  while (number % base == 0) number /= base;
  return number == 1;
}

}  // namespace

bool hasPlausibleLayout(const Superblock& super, std::uint32_t sectorSize) {
  const std::uint32_t shift = super.blockSizeShift.value();
  // The limit is tested first, so the shift stays small and blocks reach at most 64 KiB. A block
  // must also consist of whole sectors.
  if (shift > 6 || (1024u << shift) % sectorSize) return false;
  const std::uint64_t blockSize = 1024u << shift, blocks = super.blockCount();

  const std::uint64_t descriptorSize = super.bytesPerDescriptor();
  if (super.has(SixtyFourBit) && (descriptorSize < 64 || descriptorSize > 1024 || blockSize % descriptorSize)) {
    return false;
  }
  const std::uint64_t inodeSize = super.bytesPerInode(), firstInode = super.firstOrdinaryInode();
  // At least 10 reserved inodes keep the subtraction in reservedTableBlocks() from wrapping.
  if (firstInode < 11 || inodeSize < 128 || blockSize % inodeSize) return false;

  // A bitmap of one block describes each group; with big allocation its bits are clusters of blocks.
  const std::uint64_t groupBlocks = super.blocksPerGroup.value(), groupInodes = super.inodesPerGroup.value();
  const std::uint64_t bitmapBits = super.has(BigAllocation) ? super.clustersPerGroup.value() : groupBlocks;
  if (groupBlocks == 0 || bitmapBits == 0 || bitmapBits > 8 * blockSize) return false;
  const std::uint64_t blockInodes = blockSize / inodeSize;
  // Inodes must fill whole table blocks: with 4096-byte blocks and 256-byte inodes, 8192 inodes
  // take 512 blocks of 16.
  if (groupInodes == 0 || groupInodes > 8 * blockSize || groupInodes % blockInodes) return false;

  const std::uint64_t first = super.firstDataBlock.value();
  if (first >= blocks) return false;
  // Rounds up, which the check above keeps from wrapping: 100000 blocks from 0 on in groups of
  // 32768 give 99999 / 32768 + 1 = 4.
  const std::uint64_t groups = (blocks - first - 1) / groupBlocks + 1;
  const std::uint64_t inodes = super.inodeCount.value();
  // Comparing groups with the 32-bit inode count first keeps the product from overflowing, and
  // lets Layout hold the group count in 32 bits.
  if (groups > inodes || inodes != groupInodes * groups || inodes < firstInode) return false;

  std::uint64_t descriptorBlocks = (groups - 1) / (blockSize / descriptorSize) + 1;
  if (super.has(MetaGroups)) {
    if (super.firstMetaGroup.value() > descriptorBlocks) return false;
    descriptorBlocks = super.firstMetaGroup.value();
  }
  // The 3 are the superblock and two bitmaps. Together with descriptors and inode table they must
  // leave room in a group.
  const std::uint64_t metadata = std::max<std::uint64_t>(descriptorBlocks, 1) + groupInodes / blockInodes + 3;
  if (metadata >= std::min(groupBlocks, blocks - first)) return false;
  // A larger shift would be undefined for the 32-bit flexGroupSize.
  return !super.has(FlexibleGroups) || super.flexibleGroupShift < 32;
}

bool hasKnownForm(const Superblock& super) {
  const bool hasClusters = super.has(BigAllocation);
  // With blocks of 1 KiB, block 0 is left to the boot code and data starts at 1; with larger
  // blocks it starts at 0.
  const bool hasBootBlock = super.blockSizeShift.value() == 0 && !hasClusters;
  return super.firstDataBlock.value() == hasBootBlock &&
         (hasClusters || super.clusterSizeShift.value() == super.blockSizeShift.value()) &&
         (hasClusters || super.clustersPerGroup.value() == super.blocksPerGroup.value()) &&
         super.revision.value() <= 1 && super.creatorSystem.value() == 0;
}

// Members are initialised in the order of their declaration, and later ones are calculated from
// earlier ones, so the declarations must keep their order.
Layout::Layout(const Superblock& super)
    : blockSize(1024u << super.blockSizeShift.value()),
      inodeSize(super.bytesPerInode()),
      descriptorSize(super.bytesPerDescriptor()),
      blockCount(super.blockCount()),
      firstDataBlock(super.firstDataBlock.value()),
      blocksPerGroup(super.blocksPerGroup.value()),
      groupCount(static_cast<std::uint32_t>((blockCount - firstDataBlock - 1) / blocksPerGroup + 1)),
      inodeCount(super.inodeCount.value()),
      inodesPerGroup(super.inodesPerGroup.value()),
      inodesPerBlock(blockSize / inodeSize),
      inodeTableBlocks(inodesPerGroup / inodesPerBlock),
      descriptorsPerBlock(blockSize / descriptorSize),
      descriptorBlocks(super.has(MetaGroups) ? super.firstMetaGroup.value()
                                             : (groupCount - 1) / descriptorsPerBlock + 1),
      reservedDescriptorBlocks(super.reservedDescriptorBlocks.value()),
      reservedInodes(super.firstOrdinaryInode() - 1),
      flexGroupSize(super.has(FlexibleGroups) ? 1u << super.flexibleGroupShift : 1),
      hasGroupChecksums(super.has(GroupChecksums) || super.has(Checksums)),
      hasSparseSuperblocks_(super.has(SparseSuperblocks)),
      hasTwoSpares_(super.has(TwoSpareSuperblocks)),
      spareGroups_{super.spareGroups[0].value(), super.spareGroups[1].value()} {}

std::uint32_t Layout::groupLength(std::uint32_t group) const {
  // The group must exist, or the subtraction wraps. In the example of 100000 blocks, group 3
  // starts at 98304 and has 1696.
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(blocksPerGroup, blockCount - groupStart(group)));
}

bool Layout::hasSuperblock(std::uint32_t group) const {
  if (group == 0) return true;
  // Group 0 is answered already, so an unused entry of 0 matches nothing.
  if (hasTwoSpares_) return group == spareGroups_[0] || group == spareGroups_[1];
  return !hasSparseSuperblocks_ || isPowerOf(3, group) || isPowerOf(5, group) || isPowerOf(7, group);
}

std::uint32_t Layout::headLength(std::uint32_t group) const {
  if (!isInMetaGroup(group)) return hasSuperblock(group) ? 1 + descriptorBlocks + reservedDescriptorBlocks : 0;
  // The first, the second and the last group of a meta group hold its descriptors.
  const bool hasDescriptors = (std::uint64_t{group} + 1) % descriptorsPerBlock < 3;
  return std::uint32_t{hasSuperblock(group)} + hasDescriptors;
}

std::uint32_t Layout::GroupMetaBlocks(std::uint32_t group) const {
  return headLength(group) - (hasSuperblock(group) && !isInMetaGroup(group) ? reservedDescriptorBlocks : 0);
}

std::uint64_t Layout::superblocksAmong(std::uint64_t firstGroups) const {
  if (!hasSparseSuperblocks_ || firstGroups < 3) return firstGroups;
  // Groups 0 and 1, then the powers of 3, 5 and 7, which never coincide. Of 30 groups, 0, 1, 3, 5,
  // 7, 9, 25 and 27 make 8.
  std::uint64_t count = 2;
  for (const std::uint64_t base : {3, 5, 7}) {
    for (std::uint64_t power = base; power < firstGroups; power *= base) ++count;
  }
  return count;
}

std::uint64_t Layout::MetadataBlocksTotal() const {
  const std::uint64_t classicGroups =
      std::min<std::uint64_t>(groupCount, std::uint64_t{descriptorBlocks} * descriptorsPerBlock);
  const std::uint64_t rest = groupCount - classicGroups;
  // A full meta group has three copies of its descriptor block, a partial one at most two, as its
  // last group is missing. For 300 groups, 128 per block and one classic descriptor block, the
  // other 172 give 3 + 2.
  const std::uint64_t ofMetaGroups = rest / descriptorsPerBlock * std::min(descriptorsPerBlock, 3u) +
                                     std::min<std::uint64_t>(rest % descriptorsPerBlock, 2);
  return firstDataBlock + std::uint64_t{inodeTableBlocks + 2} * groupCount + superblocksAmong(groupCount) +
         superblocksAmong(classicGroups) * descriptorBlocks + ofMetaGroups;
}

std::uint64_t Layout::descriptorBlock(std::uint32_t group) const {
  const std::uint32_t index = group / descriptorsPerBlock;
  // Classic descriptors follow the first superblock, in block 1 or 0 depending on the block size.
  // Group 0 has its superblock in front even when it belongs to a meta group.
  if (index == 0 || !isInMetaGroup(group)) return Superblock::place / blockSize + 1 + index;
  const std::uint32_t leader = index * descriptorsPerBlock;
  // A superblock copy in the leading group pushes the descriptors one block further.
  return groupStart(leader) + hasSuperblock(leader);
}

}  // namespace resizer::Ext
