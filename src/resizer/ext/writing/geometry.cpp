/*
 * Looks for numbers of blocks and inodes that hold a demand by trying them out. Fitting writes
 * each try into the superblock itself, because a Layout is made from one, and then measures that
 * layout. The last try is therefore the result, and after a failure the superblock may keep the
 * numbers of a try that didn't fit. One search starts from the inodes wanted and shrinks the
 * tables, the other starts from few groups and adds more. trimOnlyGroup works on numbers already
 * chosen, so it comes after them.
 */
#include "resizer/ext/writing/geometry.h"

#include <limits>

#include "common/rounding.h"

namespace resizer::Ext {

using Common::divideUp;
using Common::roundUp;

namespace {

class Fitting {
 public:
  Fitting(Superblock& super, const Demand& demand)
      : super_(super),
        demand_(demand),
        blockSize_(1024u << super.blockSizeShift.value()),
        groupSize_(super.blocksPerGroup.value()),
        inodesPerBlock_(blockSize_ / super.bytesPerInode()) {}

  /// The inodes of a group fill whole bytes of its bitmap.
  std::uint64_t tableStep() const { return divideUp(8, inodesPerBlock_); }
  std::uint64_t groupsOf(std::uint64_t blocks) const { return divideUp(blocks - first(), groupSize_); }
  std::uint64_t endOf(std::uint64_t groups) const { return first() + groups * groupSize_; }

  /// Descriptors leave half of the first group to others.
  std::uint64_t usableOf(std::uint64_t room) const {
    // With blocks of 1,024 bytes, 8,192 of them in a group and descriptors of 32 bytes, 4,096
    // blocks hold 131,072 descriptors, which ends the volume near 2^30 blocks. With blocks of
    // 4,096 bytes mostBlocks is the lower limit.
    return std::min({room, mostBlocks, endOf(groupSize_ / 2 * (blockSize_ / super_.bytesPerDescriptor()))});
  }

  /// The reserved inodes and the one behind them lie in the first group.
  std::uint64_t smallestTable(std::uint64_t groups) const {
    const std::uint64_t inodes = std::max<std::uint64_t>(divideUp(demand_.inodes, groups), super_.firstOrdinaryInode());
    return roundUp(divideUp(inodes, inodesPerBlock_), tableStep());
  }

  std::uint64_t wantedTable(std::uint64_t blocks, std::uint64_t bytesPerInode) const {
    // The block size cancels out: inodes of 256 bytes, one for each 16,384 bytes, need 512 blocks
    // in a group of 32,768. The divisor is at least the block size, so there is no more than one
    // inode for each block.
    const std::uint64_t table =
        super_.bytesPerInode() * std::min(groupSize_, blocks - first()) / std::max(bytesPerInode, blockSize_);
    return std::max(table / tableStep(), std::uint64_t{1}) * tableStep();
  }

  /// Nothing when the groups can't have such tables.
  std::optional<Layout> lay(std::uint64_t blocks, std::uint64_t table) const {
    const std::uint64_t groups = groupsOf(blocks), inodes = table * inodesPerBlock_;
    // One block of bitmap serves a group, and the superblock counts all inodes in 32 bits.
    if (inodes > groupSize_ || inodes * groups > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    // Stored before the layout is made, which reads them. The method is const, but the superblock
    // behind the reference changes.
    super_.setBlockCount(blocks);
    super_.inodesPerGroup = static_cast<std::uint32_t>(inodes);
    super_.inodeCount = static_cast<std::uint32_t>(inodes * groups);
    const Layout layout(super_);
    // Tables of a flexible group avoid copies of the superblock. With room for two in each group they all find a place.
    const bool isFlexible = layout.flexGroupSize > 1 && groups > 1;
    const std::uint64_t packed = isFlexible ? 2 * (layout.flexGroupSize + table) : 2 + table;
    return layout.headLength(0) + packed < groupSize_ ? std::optional(layout) : std::nullopt;
  }

  /// With a block for files in its last group.
  static std::uint64_t shortestOf(const Layout& layout) {
    const std::uint32_t last = layout.groupCount - 1;
    return layout.groupStart(last) + layout.headLength(last) + 2 + layout.inodeTableBlocks + 1;
  }
  std::uint64_t neededBy(const Layout& layout) const { return layout.MetadataBlocksTotal() + demand_.blocks; }

  bool fits(std::uint64_t blocks, std::uint64_t table) const {
    std::optional<Layout> layout = lay(blocks, std::max(table, smallestTable(groupsOf(blocks))));
    // A last group too short for its own metadata is dropped. With groups of 32,768 blocks and
    // tables of 512, a volume of 65,636 would have 100 blocks in its third group, so it ends at
    // 65,536. The table goes on as it was asked for, since fewer groups may need a larger smallest
    // one.
    if (layout && layout->groupCount > 1 && shortestOf(*layout) > blocks) {
      return fits(endOf(layout->groupCount - 1), table);
    }
    return layout && std::max(shortestOf(*layout), neededBy(*layout)) <= blocks;
  }

 private:
  std::uint64_t first() const { return super_.firstDataBlock.value(); }

  Superblock& super_;
  const Demand demand_;
  const std::uint64_t blockSize_, groupSize_, inodesPerBlock_;
};

}  // namespace

bool DoCalculateParameters(Superblock& super, std::uint64_t room, const Demand& demand, std::uint32_t bytesPerInode) {
  const Fitting fitting(super, demand);
  const std::uint64_t blocks = fitting.usableOf(room);
  // The wanted table is a multiple of the step, so the count meets 0 exactly and doesn't wrap
  // around.
  for (std::uint64_t table = fitting.wantedTable(blocks, bytesPerInode); table != 0; table -= fitting.tableStep()) {
    if (fitting.fits(blocks, table)) return true;
  }
  return false;
}

bool calculateSmallest(Superblock& super, std::uint64_t room, const Demand& demand) {
  const Fitting fitting(super, demand);
  const std::uint64_t usable = fitting.usableOf(room);
  // Fewer groups couldn't hold even the data: 100,000 blocks in groups of 32,768 start with 4
  // groups.
  for (std::uint64_t groups = demand.blocks / super.blocksPerGroup.value() + 1; groups <= fitting.groupsOf(usable);
       ++groups) {
    const std::uint64_t end = std::min(fitting.endOf(groups), usable);
    const std::optional<Layout> layout = fitting.lay(end, fitting.smallestTable(groups));
    if (!layout) continue;
    const std::uint64_t blocks = std::max(Fitting::shortestOf(*layout), fitting.neededBy(*layout));
    if (blocks > end) continue;
    // The length never falls below what the last group needs, so the number of groups stays, and
    // with it the number of inodes that lay() stored.
    super.setBlockCount(blocks);
    return true;
  }
  return false;
}

void trimOnlyGroup(Superblock& super) {
  const Layout layout(super);
  if (layout.groupCount != 1) return;
  // Not below the inodes of the group, which may not outnumber its blocks, and in whole bytes of
  // the bitmap: 5,001 blocks become 5,008.
  super.blocksPerGroup = static_cast<std::uint32_t>(roundUp(std::max(layout.groupLength(0), layout.inodesPerGroup), 8));
  super.clustersPerGroup = super.blocksPerGroup;
}

}  // namespace resizer::Ext
