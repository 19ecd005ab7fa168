// How the ReiserFS processor reads journal, bitmap and tree, and holds them against one another.
#include <tuple>

#include "fdisk/buffer.h"
#include "resizer/framework/entry.h"
#include "resizer/framework/replayed_reads.h"
#include "resizer/reiserfs/node.h"
#include "resizer/reiserfs/reiserfs_processor.h"

namespace resizer {

using namespace Reiser;

namespace {

/// Each block in use is reached exactly once.
class TreeCheck : public NodeVisitor {
 public:
  // Keeps a reference to used, which must outlive the check and have the reserved blocks cleared.
  TreeCheck(const Reiser::Geometry& geometry, const Bitmap& used)
      : reached(used.size()), nextLevel(used.size()), geometry_(geometry), used_(used) {}

  std::uint32_t onPointer(std::uint32_t block, Target target) override {
    // The range is checked before any bitmap is asked about the block.
    if (block < geometry_.reservedEnd() || block >= geometry_.blockCount) throw CorruptNode();
    // A group's bitmap block is cleared in used_, so a pointer to one ends here as well.
    if (!used_.test(block)) throw CorruptBlockBitmap();
    if (reached.test(block)) throw CorruptNode();
    reached.SetRange(block, std::uint64_t{block} + 1, true);
    // Only nodes are queued for the next level; data blocks are just marked as reached.
    if (target == Target::node) nextLevel.SetRange(block, std::uint64_t{block} + 1, true);
    badBlocks += target == Target::badBlock;
    ++pointers;
    // The check changes nothing, so the node keeps the pointer it has.
    return block;
  }
  void onFile(std::uint16_t mode, std::uint64_t size, std::uint32_t links) override { files.add(mode, size, links); }

  Bitmap reached, nextLevel;
  UnixFileCounts files;
  std::uint64_t pointers = 0, badBlocks = 0;

 private:
  const Reiser::Geometry geometry_;
  const Bitmap& used_;
};

void setReserved(Bitmap& blocks, const Reiser::Geometry& geometry, bool value) {
  blocks.SetRange(0, geometry.reservedEnd(), value);
  for (std::uint64_t block = 0; block < geometry.blockCount; block += geometry.groupSize())
    blocks.SetRange(block, block + 1, value);
}

}  // namespace

void ReiserFSProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) {
  if (known) return takeCountsOf(*known);
  // The quick check stops at the bitmap, while the others walk the whole tree. Each stage first
  // brings about the one before it: journal, bitmap, tree.
  level == CheckLevel::Quick ? ReadBitmap() : BuildPlan();
}

// The journal.

void ReiserFSProcessor::ReadJournal() {
  if (stage_ >= Stage::journal) return;
  journal_ = scanJournal(*this, geometry());
  // The log may hold a newer superblock. It must be in force before bitmap and tree are read, as
  // they rely on its root, height and counts.
  if (journal_.replayMap.holds(geometry().superblock())) reloadSuperblock();
  // Set last, so that a scan that throws is tried again by the next call.
  stage_ = Stage::journal;
}

void ReiserFSProcessor::ReadJournaledBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer,
                                            Content content) const {
  readReplayed(*this, journal_.replayMap, first, count, buffer, content);
}

/// Once the tree is walked, the data of files may become zeros when it can't be read.
void ReiserFSProcessor::ReadBlockList(std::span<const std::uint64_t> blocks, std::byte* buffer) const {
  const auto contentOf = [&](std::uint64_t block) {
    // Until the walk is finished nodes_ is incomplete, so each block counts as a structure.
    return stage_ == Stage::tree && !nodes_.test(block) ? Content::FileData : Content::Structures;
  };
  forEachReadOf(blocks, contentOf, [&](std::size_t first, std::size_t count, Content content) {
    // first is an index into the list and not a block number, so it also gives the place in the
    // buffer.
    ReadJournaledBlocks(blocks[first], count, buffer + first * blockSize(), content);
  });
}

void ReiserFSProcessor::GetJournalReplayBlocks(NumberArray& blocks) {
  ReadJournal();
  journal_.replayMap.ToNumberArray(blocks);
}

std::unique_ptr<BlockRemapDisk> ReiserFSProcessor::CreateReplayDisk() {
  ReadJournal();
  // With nothing to replay there is no need for a disk on top, and the caller gets null.
  if (journal_.replayMap.entries().empty()) return nullptr;
  return std::make_unique<BlockRemapDisk>(*drive_, start_, sectorsPerBlock_, journal_.replayMap);
}

// The bitmap.

void ReiserFSProcessor::ReadBitmap() {
  if (stage_ >= Stage::bitmap) return;
  ReadJournal();
  const Reiser::Geometry its = geometry();
  // Makes room for whole bitmap blocks, which are copied as they are. For 100,000 blocks of 4096
  // bytes that is 4 * 4096 = 16,384 bytes, though 12,500 would hold the bits.
  tree_.Resize(blockCount_, its.groupCount() * its.blockSize);
  Fdisk::AlignedBuffer bits(its.blockSize);
  for (std::uint64_t group = 0; group < its.groupCount(); ++group) {
    ReadJournaledBlocks(its.bitmapOf(group), 1, bits.data());
    // The first group starts with all that is reserved, up to the journal's header; any other has
    // only its own bitmap block there. The bitmap must show these as in use.
    const std::uint64_t own = group == 0 ? its.reservedEnd() : 1;
    if (CountSetBits(bits.bytes(), own) != own) throw CorruptBlockBitmap();
    std::memcpy(&tree_.bytes()[group * its.blockSize], bits.data(), its.blockSize);
  }
  // The last bitmap block also has bits for blocks behind the volume's end, which must not enter
  // the counts below.
  tree_.trim();
  // Free blocks and minimum size are taken while the reserved blocks still count as used.
  freeBlocks_ = blockCount_ - tree_.CountSet();
  minimumSize_ = tree_.MinimalSizeEstimate() * sectorsPerBlock_;
  // From here on tree_ holds the tree's blocks alone, which BuildPlan compares with those it
  // reaches.
  setReserved(tree_, its, false);
  // This also makes sure that at least one bit is set, without which the count less one below
  // would wrap.
  if (!tree_.test(super_.rootBlock.value())) throw CorruptBlockBitmap();
  dataEnd_ = tree_.FindNthSet(0, tree_.CountSet() - 1, blockCount_) + 1;
  stage_ = Stage::bitmap;
}

void ReiserFSProcessor::GetBitmap(Bitmap& used) {
  ReadBitmap();
  used.Assign(tree_);
  // Puts back what ReadBitmap took out, as a copy needs the reserved blocks too.
  setReserved(used, geometry(), true);
}

std::optional<FilePlace> ReiserFSProcessor::FindFileAt(std::uint64_t sector) {
  if (!fileStarts_) {
    // Without its header, a log that isn't needed would bring back an older tree. While the volume is in use, its
    // superblock may still say that it was unmounted. A log that can't be understood leaves the tree as it is.
    const auto header = readStructure<JournalHeader>(geometry().journalHeader() * blockSize());
    const bool hasHeader = header.parameters.magic.value() == super_.journal.magic.value();
    if (hasHeader || super_.unmountState.value() != Superblock::cleanlyUnmounted)
      std::ignore = runEntry([&] { ReadJournal(); });
    // Made once and kept, since it walks the tree; later calls only look up their block.
    fileStarts_.emplace(super_, [&](std::uint64_t node, std::byte* buffer) { ReadJournaledBlocks(node, 1, buffer); });
  }
  const std::uint64_t block = sector / sectorsPerBlock_;
  // Only the first block of a long file is known here. For any other block the bitmap says no more
  // than whether it is in use.
  if (const std::uint64_t size = fileStarts_->sizeAt(block))
    return FilePlace{sector % sectorsPerBlock_ * sectorSize_, size};
  const Reiser::Geometry its = geometry();
  if (block >= its.blockCount) return FilePlace{};
  // A large volume has thousands of them.
  Fdisk::AlignedBuffer bits(its.blockSize);
  ReadJournaledBlocks(its.bitmapOf(block / its.groupSize()), 1, bits.data());
  // With groups of 32,768 blocks, block 40,000 is bit 7,232 in the bitmap of group 1.
  const std::uint64_t bit = block % its.groupSize();
  return FilePlace::ofSector(CountSetBits(bits.bytes(), bit, bit + 1) != 0);
}

// The tree.

/// Level by level, each in the order of the disk.
void ReiserFSProcessor::BuildPlan() {
  if (stage_ >= Stage::tree) return;
  ReadBitmap();
  constexpr std::size_t batchBytes = 1 << 20;
  Fdisk::AlignedBuffer buffer(batchBytes);
  nodes_.Resize(blockCount_);
  pointingNodes_.Resize(blockCount_);
  TreeCheck check(geometry(), tree_);
  // The root has no parent, so it is entered by hand. It passes the same checks as any pointer and
  // becomes the first level to be read.
  check.onPointer(super_.rootBlock.value(), NodeVisitor::Target::node);

  // The root's level is one less than the height, and leaves have level 1. They queue no nodes,
  // which ends the loop.
  for (unsigned level = super_.treeHeight.value() - 1u; check.nextLevel.CountSet() != 0; --level) {
    // Takes out the level to be read and leaves an empty bitmap, in which its children gather.
    const Bitmap thisLevel = std::exchange(check.nextLevel, Bitmap(blockCount_));
    forEachBatch(thisLevel, batchBytes / blockSize(), [&](std::span<std::uint64_t> blocks) {
      ReadBlockList(blocks, buffer.data());
      for (std::size_t i = 0; i < blocks.size(); ++i) {
        // Counted anew for each node, so that pointingNodes_ gets just those that hold block
        // numbers.
        check.pointers = 0;
        if (ProcessNode(buffer.bytes().subspan(i * blockSize(), blockSize()), check) != level) throw CorruptNode();
        nodes_.SetRange(blocks[i], blocks[i] + 1, true);
        pointingNodes_.SetRange(blocks[i], blocks[i] + 1, check.pointers != 0);
      }
    });
  }
  // Each reached block was found in tree_ and none twice, so equal counts mean equal sets. A
  // difference means blocks marked as in use to which nothing points.
  if (check.reached.CountSet() != tree_.CountSet()) throw CorruptBlockBitmap();
  files_ = check.files;
  badBlocks_ = check.badBlocks;
  stage_ = Stage::tree;
}

}  // namespace resizer
