// How the ext processor makes a sound volume of the blocks that a backup took.
#include "resizer/ext/check/volume_check.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/ext/writing/metadata_writer.h"

namespace resizer {

using namespace Ext;

namespace {

// Edits a copy of each block and hands it to the gatherer. Nothing is written to the volume here.
void rewriteAttributeBlocks(const ExtProcessor& volume, BlockGatherer& out) {
  Fdisk::AlignedBuffer contents(volume.blockSize());
  for (const auto& [block, references] : volume.usage().attributeReferencesToDrop) {
    volume.ReadBlocks(block, 1, contents.data());
    dropAttributeReferences(contents.bytes(), references);
    std::ranges::copy(contents.bytes(), out.add(block).begin());
  }
}

/// A block without an inode that is kept was not copied, and isn't read.
void rewriteInodeTables(const ExtProcessor& volume, BlockGatherer& out) {
  const Layout& layout = volume.layout();
  const Usage& usage = volume.usage();
  Fdisk::AlignedBuffer before(layout.blockSize);
  std::vector<std::byte> after(layout.blockSize);
  for (std::uint32_t first = 0; first < layout.inodeCount; first += layout.inodesPerBlock) {
    if (volume.groups().IsInodeTableUninit(first / layout.inodesPerGroup)) continue;
    const std::uint64_t block = volume.groups().tableBlock(first / layout.inodesPerBlock);
    // Indexes count from 0, one less than inode numbers. With 256-byte inodes a 4 KiB block holds
    // 16, and a block that keeps none of them becomes zeros.
    if (usage.inodes.CountSet(first, first + layout.inodesPerBlock) == 0) {
      out.addZeros(block, 1);
      continue;
    }
    volume.ReadBlocks(block, 1, before.data());
    // Cleared for each block, so an inode that isn't kept leaves zeros in its place.
    std::ranges::fill(after, std::byte{0});
    for (std::uint32_t i = 0; i < layout.inodesPerBlock; ++i) {
      if (!usage.inodes.test(first + i)) continue;
      const std::span<std::byte> record = std::span(after).subspan(i * layout.inodeSize, layout.inodeSize);
      std::memcpy(record.data(), before.data() + i * layout.inodeSize, record.size());
      Inode inode = inodeIn(record);
      UpdateLinkCount(usage, first + i, inode);
      // In an orphan this field holds the number of the next one. ApplyFileFilter empties that
      // list, so the link has to go too.
      if (first + i >= layout.reservedInodes) inode.deletionTime = 0;
      store(record, inode);
    }
    if (!std::ranges::equal(after, before.bytes())) std::ranges::copy(after, out.add(block).begin());
  }
}

}  // namespace

// Starts from a fresh superblock and descriptors. Without a filter only the metadata is written.
// With one, the journal is applied before the check, so that the scan sees the replayed contents.
// takeFindings comes before the writer's count and the two rewrites, which work from the usage.
// WriteMetadata is last, when the changed blocks have been gathered.
void ExtProcessor::ApplyFileFilter() {
  ReadSuperblock();
  groups_.reset();
  readSoundDescriptors();
  if (!usage_.isFiltered) {
    groups_->OnBeforeMetadataWrite();
    return MetadataWriter(*this, readBootBlock()).WriteMetadata();
  }

  readReplayedVolume();
  applyJournal();
  super_.orphans = 0;
  VolumeCheck check(*this);
  check.scanInodes(VolumeCheck::Depth::dropping);
  check.checkLinks();
  check.checkAttributeBlocks();
  takeFindings(check.findings());

  MetadataWriter writer(*this, readBootBlock());
  writer.count([&](std::uint64_t block) { return usage_.blocks().wordFrom(block); }, usage_.inodes, check.folders());
  groups_->OnGroupCountsUpdated();
  rewriteAttributeBlocks(*this, writer.out());
  writer.writeBitmaps();
  rewriteInodeTables(*this, writer.out());
  writer.WriteMetadata();
}

}  // namespace resizer
