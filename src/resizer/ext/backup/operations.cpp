// What the ext processor tells a backup: the blocks to copy, the files that haven't changed, and which files it keeps.
#include "fdisk/snapshot_volume.h"
#include "resizer/ext/backup/backup.h"
#include "resizer/ext/backup/traversal.h"
#include "resizer/ext/backup/used_bitmap_builder.h"
#include "resizer/ext/check/volume_check.h"
#include "resizer/ext/inode_fields.h"

namespace resizer {

using namespace Ext;

namespace {

/// What ApplyFileFilter makes anew, and what was never written.
void DropRedundantMetadata(ExtProcessor& volume, Bitmap& blocks) {
  ReleaseInodeBlocks(volume, Inode::badBlocks, std::nullopt, &blocks);
  ReleaseInodeBlocks(volume, Inode::resize, std::nullopt, &blocks);
  const Layout& layout = volume.layout();
  const GroupTable& groups = volume.groups();
  const auto drop = [&](std::uint64_t first, std::uint64_t count) { blocks.SetRange(first, first + count, false); };
  for (std::uint32_t group = 1; group < layout.groupCount; ++group) {
    const std::uint32_t unused = groups.GetUnusedInodes(group) / layout.inodesPerBlock;
    drop(groups.GetInodeTableBlock(group) + layout.inodeTableBlocks - unused, unused);
    if (groups.IsInodeTableUninit(group)) drop(groups.GetInodeBitmapBlock(group), 1);
    if (groups.IsBlockBitmapUninit(group)) drop(groups.GetBlockBitmapBlock(group), 1);
    const bool holdsFirstCopy = layout.isInMetaGroup(group) && group % layout.descriptorsPerBlock == 0;
    drop(layout.groupStart(group), layout.headLength(group) - holdsFirstCopy);
  }
}

void AdjustBackupBitmap(const ExtProcessor& volume, std::span<const std::uint64_t> inodes, Bitmap& blocks) {
  for (const std::uint64_t entry : inodes) {
    const std::uint32_t index = static_cast<std::uint32_t>(entry) - 1;
    if (index >= volume.layout().inodeCount || (volume.usage().isFiltered && !volume.usage().inodes.test(index)))
      continue;
    const std::vector<std::byte> record = volume.readInode(index);
    // A file that is gone may still name blocks that are another's by now.
    if (!inodeIn(record).has(Inode::hasExtents) || inodeIn(record).links.value() == 0) continue;
    const BlockRunList data = volume.LocateInode(record);
    for (const BlockRun& run : data.runs()) {
      if (run.isUnwritten) blocks.SetRange(run.physical, run.physical + run.length, false);
    }
  }
}

/// That of a group that was never written needn't have its metadata.
void checkMetadataIsMarked(const ExtProcessor& volume, const Bitmap& blocks) {
  const Layout& layout = volume.layout();
  for (std::uint32_t group = 0; group < layout.groupCount; ++group) {
    if (volume.groups().IsBlockBitmapUninit(group)) continue;
    const std::uint64_t start = layout.groupStart(group), end = start + layout.groupLength(group);
    for (const MetadataAreas::Area& area : volume.metadata().meeting(start, end - start)) {
      if (blocks.FindNthClear(std::max(start, area.first), 0) < std::min(end, area.end)) throw CorruptBlockBitmap();
    }
  }
}

void addMetadata(const ExtProcessor& volume, Bitmap& blocks) {
  for (const MetadataAreas::Area& area : volume.metadata().meeting(0, blocks.size())) {
    blocks.SetRange(area.first, area.end, true);
  }
}

Bitmap readBlockBitmaps(const ExtProcessor& volume) {
  const Layout& layout = volume.layout();
  Bitmap blocks(layout.blockCount);
  volume.forEachBlockBitmap([&](std::uint32_t group, const Bitmap& marked) {
    const std::uint64_t start = layout.groupStart(group), length = layout.groupLength(group);
    if (marked.FindNthClear(length, 0) < layout.blocksPerGroup) throw CorruptBlockBitmap();
    forEachSetRun(marked, 0, length,
                  [&](std::uint64_t first, std::uint64_t end) { blocks.SetRange(start + first, start + end, true); });
  });
  checkMetadataIsMarked(volume, blocks);
  addMetadata(volume, blocks);
  return blocks;
}

void hashAllInodes(ExtProcessor& volume, IncrementalHash& hash, Bitmap& blocks) {
  const Usage& usage = volume.usage();
  const Bitmap inodes = volume.readInodeBitmap();
  volume.forEachInode(&inodes, [&](std::uint32_t index, std::span<const std::byte> record) {
    if (usage.isOrphanToDelete(index)) return;
    const InodeState inUse = usage.isOrphanToTruncate(index) ? InodeState::unsettled : InodeState::inUse;
    const InodeAtHand inode{index, inodes.test(index) ? inUse : InodeState::free, record};
    IncrementalHashInodeProcessor(volume, inode, hash, blocks).Process();
  });
}

}  // namespace

Backup& ExtProcessor::backup() {
  if (!backup_) backup_ = std::make_unique<Backup>();
  return *backup_;
}

// Files.

void ExtProcessor::SetFileFilter(Bitmap& files) {
  usage_.inodes.Assign(files);
  usage_.isFiltered = true;
}

void ExtProcessor::SetUninitExtentInodes(std::span<const std::uint64_t> inodes) {
  backup().uninitExtentInodes.assign(inodes.begin(), inodes.end());
}

void ExtProcessor::SetExclusionFilter(FilterCallback& callback, std::uint32_t cookie, bool isDeferred) {
  backup().filter = &callback;
  backup().cookie = cookie;
  backup().blocks.Resize(0);
  if (!isDeferred) walkFiles(nullptr);
}

void ExtProcessor::walkFiles(IncrementalHash* hash) {
  readReplayedVolume();
  CollectOrphans();
  Bitmap blocks = BuildMetadataBitmap();
  if (FilterCallback* filter = backup().filter) {
    usage_.inodes = Traversal(*this, *filter, backup().cookie, blocks, hash).TraverseDirectoryTree();
    usage_.isChecked = false;
  } else {
    hashAllInodes(*this, *hash, blocks);
  }
  if (const auto block = protectionBlockOf(*this)) blocks.SetRange(*block, *block + 1, true);
  backup().blocks = std::move(blocks);
}

void ExtProcessor::GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) {
  readReplayedVolume();
  const bool isSnapshot = dynamic_cast<Fdisk::SnapshotVolume*>(drive_);
  IncrementalHash hash(*this, hashedFiles, digests, isSnapshot ? GetChangedFileList() : std::vector<std::uint64_t>());
  for (const MetadataAreas::Area& read : journalReads_) hash.metadata().SetRange(read.first, read.end, true);
  walkFiles(&hash);
  backup().metadata = std::move(hash.metadata());
  hash.finish(hashedFiles, digests, unchangedBlocks);
}

// Blocks.

void ExtProcessor::GetMetadataBitmap(Bitmap& blocks) {
  Bitmap& metadata = backup().metadata;
  if (metadata.size() == 0) throw internalError("fs metadata bitmap wasn't collected during GetIncremetalHash()");
  for (const RemapTable::Entry& logged : journal_.replayMap.entries()) {
    if (metadata.test(logged.target)) metadata.SetRange(logged.source, logged.source + 1, true);
  }
  blocks = std::exchange(metadata, Bitmap());
}

void ExtProcessor::handOut(Bitmap blocks, Bitmap& used) {
  DropRedundantMetadata(*this, blocks);
  AdjustBackupBitmap(*this, backup().uninitExtentInodes, blocks);
  used = std::move(blocks);
}

void ExtProcessor::GetBitmap(Bitmap& used) {
  readReplayedVolume();
  const Backup& state = backup();
  if (state.filter && state.blocks.size() == 0) walkFiles(nullptr);
  Bitmap blocks = state.filter ? state.blocks : readBlockBitmaps(*this);
  forEachSetRun(state.blocks, 0, state.blocks.size(),
                [&](std::uint64_t first, std::uint64_t end) { blocks.SetRange(first, end, true); });
  handOut(std::move(blocks), used);
}

void ExtProcessor::GetBitmapFromDrive(Bitmap& used) {
  auto* builder = dynamic_cast<UsedBitmapBuilder*>(drive_);
  if (super_.has(NeedsRecovery) || backup().filter || !builder || !builder->CanBuildUsedBitmap())
    return GetBitmap(used);
  readSoundDescriptors();
  std::vector<UsedBitmapBuilder::Group> groups;
  for (std::uint32_t group = 0; group < layout().groupCount; ++group) {
    groups.push_back({groups_->GetBlockBitmapBlock(group), groups_->IsBlockBitmapUninit(group)});
  }
  Bitmap blocks(blockCount_);
  Common::Error failure = builder->BuildUsedBitmap(
      {layout().blockSize, blockCount_, layout().firstDataBlock, layout().blocksPerGroup, groups, blocks.bytes()});
  if (failure.failed()) throw SnapshotError().setCause(std::move(failure));
  blocks.trim();

  // The drive shows the volume as of that moment from now on.
  ReloadSuperblock();
  if (super_.has(NeedsRecovery)) throw UnfinishedTransactions();
  ReadGroupDescriptors();
  readSoundDescriptors();
  checkMetadataIsMarked(*this, blocks);
  addMetadata(*this, blocks);
  handOut(std::move(blocks), used);
}

}  // namespace resizer
