// The ext processor's quick look at a volume, and its full check.
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/ext/check/volume_check.h"
#include "resizer/ext/inode_fields.h"

namespace resizer {

using namespace Ext;

void ExtProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  if (level == CheckLevel::Full) return checkFully(known);
  if (!census_.canBeRewritten) return;
  if (known) return takeCountsOf(*known);
  readSoundDescriptors();
  measure();
}

/// Without flexible groups, each group holds its own bitmaps and table.
static bool staysInItsGroups(const GroupTable& groups) {
  const Layout& layout = groups.layout();
  for (std::uint32_t group = 0; group < layout.groupCount; ++group) {
    const GroupDescriptor its = groups[group];
    for (const std::uint64_t block :
         {its.blockBitmap(), its.inodeBitmap(), its.inodeTable(), its.inodeTable() + layout.inodeTableBlocks - 1}) {
      if (layout.groupOf(block) != group) return false;
    }
  }
  return true;
}

void ExtProcessor::readSoundDescriptors() {
  if (!census_.canBeRewritten) throw UnsupportedFSVersion();
  if (!groups_) ReadGroupDescriptors();
  groups_->verify(super_);
  if (!metadata_->areSound() || (!super_.has(FlexibleGroups) && !staysInItsGroups(*groups_))) {
    throw CorruptGroupDescriptor();
  }
}

void ExtProcessor::readReplayedVolume() {
  if (!census_.canBeRewritten) throw UnsupportedFSVersion();
  ReplayJournal();
  readSoundDescriptors();
}

void ExtProcessor::measure() {
  const std::uint64_t packedEnd = std::max<std::uint64_t>(blockCount_ - freeBlocks_, layout().firstDataBlock);
  std::uint64_t freeBehind = 0;
  if (packedEnd < blockCount_) {
    const std::uint32_t group = layout().groupOf(packedEnd);
    Fdisk::AlignedBuffer bitmap(blockSize());
    groups_->IsBlockBitmapUninit(group) ? BuildUninitBlockBitmap(group, bitmap.bytes())
                                        : ReadBlocks(groups_->GetBlockBitmapBlock(group), 1, bitmap.data());
    const std::uint64_t first = packedEnd - layout().groupStart(group), end = layout().groupLength(group);
    freeBehind = end - first - CountSetBits(bitmap.bytes(), first, end);
    for (std::uint32_t next = group + 1; next < layout().groupCount; ++next) freeBehind += groups_->GetFreeBlocks(next);
  }
  minimumSize_ = (blockCount_ - std::min(freeBlocks_, freeBehind)) * sectorsPerBlock_;

  if (census_.journalInode == 0) return;
  const Inode journal = ReadJournalInode();
  if (journal.type() != Inode::regularFile || journal.links.value() == 0) throw CorruptInode();
  census_.journalLength = Common::divideUp(journal.size(), blockSize());
  census_.journalBlocks = GetInodeBlocks(journal, super_);
}

void ExtProcessor::CollectOrphans() {
  usage_.orphansToDelete.clear();
  usage_.orphansToTruncate.clear();
  if (type_ == FSType::ext2) return;
  std::set<std::uint32_t> met;
  for (std::uint32_t number = super_.orphans.value(); number != 0;) {
    if (number <= layout().reservedInodes || number > layout().inodeCount || !met.insert(number).second) {
      throw CorruptInode();
    }
    const Inode orphan = inodeIn(readInode(number - 1));
    (orphan.links.value() == 0 ? usage_.orphansToDelete : usage_.orphansToTruncate).push_back(number - 1);
    number = orphan.deletionTime.value();
  }
  std::ranges::sort(usage_.orphansToDelete);
  std::ranges::sort(usage_.orphansToTruncate);
}

void ExtProcessor::checkFully(const GenericPartitionInfo* known) {
  readReplayedVolume();
  CollectOrphans();
  if (usage_.isFiltered) known = nullptr;

  VolumeCheck check(*this);
  check.scanInodes(known ? VolumeCheck::Depth::owners : VolumeCheck::Depth::all);
  checkJournal();
  if (!known) {
    check.checkLinks();
    check.checkAttributeBlocks();
  }
  if (!known && !usage_.isFiltered && check.checkBlockBitmaps()) processorFlags_ |= hasLeakedBlocks;
  check.releaseOrphans();
  takeFindings(check.findings());
  census_.minimalEnd = check.minimalEnd();
  if (known) takeKnownCounts(*known);
  usage_.isChecked = true;
}

void ExtProcessor::takeFindings(const Findings& findings) {
  files_ = findings.files;
  badBlocks_ = findings.badBlocks;
  if (findings.hasIrregularLink) processorFlags_ |= hasIrregularLink;
  census_.blocksInUse = findings.blocksInUse;
  census_.extentReserve = findings.extentReserve;
  census_.journalLength = findings.journalLength;
  census_.journalBlocks = findings.journalBlocks;
  census_.hasLargeFiles = findings.hasLargeFiles;
  census_.hasHugeFiles = findings.hasHugeFiles;
  census_.freeInodes = static_cast<std::uint32_t>(layout().inodeCount - usage_.inodes.CountSet());
  const std::uint64_t used = usage_.blocks().CountSet(0, blockCount_);
  freeBlocks_ = blockCount_ - used;
  minimumSize_ = (used + usage_.blocks().CountSet(used, blockCount_)) * sectorsPerBlock_;
}

}  // namespace resizer
