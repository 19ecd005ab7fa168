// How the ReiserFS processor plans a volume, and formats it or fills it from another.
#include "common/byte_view.h"
#include "common/guid.h"
#include "resizer/framework/block_gatherer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/framework/free_block_counter.h"
#include "resizer/reiserfs/block_map.h"
#include "resizer/reiserfs/node.h"
#include "resizer/reiserfs/reiserfs_processor.h"

namespace resizer {

using namespace Reiser;

namespace {

constexpr std::uint64_t smallestBlock = 512, usualBlock = 4096, longestJournal = 8192;
constexpr std::size_t bufferSize = 16 << 20;
/// What the smallest volume leaves free, so that it still takes a file.
constexpr std::uint64_t spareBlocks = 32;

/// Whole bytes of a bitmap.
std::uint64_t blocksIn(std::uint64_t sectors, std::uint64_t sectorsPerBlock) {
  // Capped because block numbers have 32 bits. 1003 sectors at 8 to a block give 125 blocks, of
  // which 120 are used; writeBitmaps relies on this when it copies length / 8 bytes.
  return std::min<std::uint64_t>(sectors / sectorsPerBlock, 0xFFFFFFFF) / 8 * 8;
}

/// Kernel and checker accept no other on a volume that doesn't say that its journal is special.
std::uint64_t usualJournal(std::uint64_t blockSize) {
  // The journal must end within the first group, as isSound demands. With blocks of 4096 bytes a
  // group has 32768 blocks and the limit of 8192 applies; with 512 it has 4096, and what the
  // reserved blocks leave of it decides.
  const Reiser::Geometry without{blockSize, 0, 0};
  return std::min(longestJournal, without.groupSize() - without.reservedEnd());
}

JournalParameters makeJournalParameters(const Reiser::Geometry& geometry) {
  constexpr std::uint32_t usualTransaction = 1024, usualBatch = 900, usualSeconds = 30;
  // Blocks below 4096 bytes get proportionally lower limits: with 1024, a transaction has 256
  // blocks and a batch 225. Larger blocks keep the full 1024 and 900.
  const auto share = [&](std::uint32_t blocks) {
    return static_cast<std::uint32_t>(blocks * std::min(geometry.blockSize, usualBlock) / usualBlock);
  };
  JournalParameters journal{};
  journal.start = static_cast<std::uint32_t>(geometry.journalStart());
  journal.blocks = static_cast<std::uint32_t>(geometry.journalBlocks);
  journal.longestTransaction = share(usualTransaction);
  journal.largestBatch = share(usualBatch);
  journal.oldestCommit = usualSeconds;
  // Format stores this in super_, from which writeEmptyJournal fills the journal's header, so that
  // both carry the same number.
  Common::randomBytes(&journal.magic, sizeof journal.magic);
  return journal;
}

// Handed to ProcessNode by RewriteBlocks, it answers each block number found in a node with the
// one the map assigns. It only refers to the map, which must outlive it.
class PointerRemap : public NodeVisitor {
 public:
  explicit PointerRemap(const BlockMap& map) : map_(map) {}
  std::uint32_t onPointer(std::uint32_t block, Target) override {
    return static_cast<std::uint32_t>(map_.RemapBlock(block));
  }

 private:
  const BlockMap& map_;
};

}  // namespace

// Planning.

/// Small volumes get small blocks, for with them a small journal.
void ReiserFSProcessor::chooseNewGeometry(const DestinationOptions& options) {
  std::uint64_t size = std::uint64_t{options.sectorsPerBlock} * sectorSize_;
  if (size == 0) size = std::max<std::uint64_t>(options.minimumSize ? smallestBlock : usualBlock, sectorSize_);
  // Even a requested size is only where the search starts: it is halved until enough room is left,
  // or until the size is no longer supported or smaller than a sector. The members are set before
  // the test because geometry() is made from them.
  for (;; size /= 2) {
    if (!IsSupportedBlockSize(size) || size < sectorSize_) throw FormatImpossible();
    sectorsPerBlock_ = static_cast<std::uint32_t>(size / sectorSize_);
    blockCount_ = blocksIn(partitionSize_, sectorsPerBlock_);
    journalBlocks_ = usualJournal(size);
    if (geometry().DataCapacity() >= geometry().reservedEnd() + spareBlocks) return;
  }
}

/// Begins a little later, where the blocks of both coincide, if that lets some data stay and leaves room enough.
void ReiserFSProcessor::alignTo(const ReiserFSProcessor& source) {
  const std::uint64_t lost = sectorsToBlocksOf(source);
  const Reiser::Geometry aligned{blockSize(), blocksIn(partitionSize_ - lost, sectorsPerBlock_), journalBlocks_};
  if (lost == 0 || aligned.DataCapacity() < source.DataCapacity()) return;
  // Turns a block of the aligned volume into the source's block at the same sector, or 0 if it
  // lies in front of the source. With the aligned start at 1000, the source at 1800 and 8 sectors
  // to a block, block 200 is sector 2600 and so the source's block 100.
  const auto inSource = [&](std::uint64_t block) {
    return (std::max(start_ + lost + block * sectorsPerBlock_, source.start_) - source.start_) / sectorsPerBlock_;
  };
  const std::uint64_t first = inSource(aligned.reservedEnd()), end = inSource(aligned.blockCount);
  // Equal counts mean that only blocks with pointers would stay, and those may have to be
  // rewritten anyway. Then the sectors given up would gain nothing.
  if (source.tree_.CountSet(first, end) == source.pointingNodes_.CountSet(first, end)) return;
  start_ += lost;
  partitionSize_ -= lost;
  blockCount_ = aligned.blockCount;
}

void ReiserFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* anySource) {
  const auto* source = dynamic_cast<const ReiserFSProcessor*>(anySource);
  if (anySource) {
    if (!source || source->blockSize() % sectorSize_) throw ResizeImpossible();
    sectorsPerBlock_ = static_cast<std::uint32_t>(source->blockSize() / sectorSize_);
    if (options.sectorsPerBlock != 0 && options.sectorsPerBlock != sectorsPerBlock_) throw ResizeImpossible();
    // The tree's list of them would name blocks that are good, and hide none that is bad.
    if (source->badBlocks_ != 0) throw BadBlocks();
    blockCount_ = blocksIn(partitionSize_, sectorsPerBlock_);
    journalBlocks_ = source->journalBlocks_;
    files_ = source->files_;
    processorFlags_ = source->processorFlags_;
  } else {
    chooseNewGeometry(options);
    files_.folders = 1;
  }
  // For a new volume reservedEnd() is the right count although it includes the first bitmap, which
  // DataCapacity() leaves out: the root leaf makes up for it.
  const std::uint64_t used = source ? source->DataCapacity() : geometry().reservedEnd();
  if (geometry().DataCapacity() < used) throw ResizeImpossible();
  // The inverse of that count. If reservedEnd() is 100, 99 blocks besides the bitmap are fixed, so
  // 150 in use leave 51 for the tree, and a new volume with 100 has 1.
  const std::uint64_t treeBlocks = used - std::min(used, geometry().reservedEnd()) + 1;
  // The index of the last block needed is rounded up to a count divisible by 8: index 130 means
  // 131 blocks and gives 136, and index 135 gives 136 too.
  if (options.minimumSize)
    blockCount_ = std::min(blockCount_, (geometry().PackedBlock(treeBlocks + spareBlocks - 1) + 8) / 8 * 8);
  if (source && overlaps(*source) && !options.keepStart && start_ != 0 && !options.minimumSize) alignTo(*source);

  freeBlocks_ = geometry().DataCapacity() - used;
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  // Assumes that the tree is packed without gaps; writeBitmaps replaces this by the real end.
  dataEnd_ = geometry().PackedBlock(treeBlocks - 1) + 1;
  takeIdentity(options, source);
  // The old superblock has no fields for a volume id or label, so what takeIdentity chose is
  // dropped again.
  if (!(processorFlags_ & hasOldFormat)) return;
  volumeId_ = {};
  label_ = {};
}

// What lies around the tree.

void ReiserFSProcessor::writeBitmaps(const Bitmap& tree, std::uint64_t firstGroup, BlockGatherer& out) {
  const Reiser::Geometry its = geometry();
  // Sees each group in turn, also those in front of firstGroup that aren't written, for the
  // minimum size depends on the whole volume.
  FreeBlockCounter counter(blockCount_, freeBlocks_, its.groupSize());
  std::vector<std::byte> bits(its.blockSize);
  for (std::uint64_t group = 0; group < its.groupCount(); ++group) {
    // Only the last group can be shorter: 40000 blocks in groups of 32768 leave 7232 for the
    // second, which are 904 bytes.
    const std::uint64_t length = std::min(its.groupSize(), blockCount_ - group * its.groupSize());
    std::memcpy(bits.data(), &tree.bytes()[group * its.blockSize], length / 8);
    // In every group but the first, the only fixed block is the first one, its bitmap.
    SetBits(bits, 0, group == 0 ? its.reservedEnd() : 1);
    // Bits behind the end of the volume count as used, so that nothing is placed there. This also
    // covers what the previous group left in the shared buffer.
    SetBits(bits, length, its.groupSize());
    counter.feed(bits);
    if (group >= firstGroup) std::ranges::copy(bits, out.add(its.bitmapOf(group)).begin());
  }
  minimumSize_ = counter.finish() * sectorsPerBlock_;
  // Needs at least one block in the tree, which the root provides.
  dataEnd_ = tree.FindNthSet(0, tree.CountSet() - 1, blockCount_) + 1;
}

void ReiserFSProcessor::writeEmptyJournal(BlockGatherer& out) const {
  // Zeros keep remains of an earlier journal from passing for transactions. The header then gets
  // the parameters in super_, which must be set by now.
  out.addZeros(geometry().journalStart(), journalBlocks_);
  JournalHeader header{};
  header.parameters = super_.journal;
  std::memcpy(out.add(geometry().journalHeader()).data(), &header, sizeof header);
}

/// Last, when all else is on the medium. inherited: its block, for the object ids.
void ReiserFSProcessor::writeSuperblock(std::span<const std::byte> inherited, BlockGatherer& out) {
  super_.blockCount = static_cast<std::uint32_t>(blockCount_);
  super_.freeBlocks = static_cast<std::uint32_t>(freeBlocks_);
  super_.bitmapBlocks = geometry().statedGroupCount();
  super_.unmountState = Superblock::cleanlyUnmounted;
  super_.volumeId = volumeId_;
  Utf16LabelToUtf8(super_.label, label_.data());
  setLabelFromUtf8({super_.label.data(), super_.label.size()});

  // Everything else has to be on the medium before the superblock that refers to it.
  out.flush();
  syncContents();
  const std::span<std::byte> block = out.add(geometry().superblock());
  // The inherited block goes first and super_ over its beginning, so the object ids behind it
  // survive. For the old format only oldSize bytes are laid over, as its ids begin there.
  std::ranges::copy(inherited, block.begin());
  std::memcpy(block.data(), &super_, super_.isOld() ? Superblock::oldSize : sizeof super_);
  out.flush();
  CheckCopiedSectors();
}

void ReiserFSProcessor::Format() {
  constexpr std::uint32_t r5Hash = 3, version36 = 2, firstFreeObject = 3;
  const Reiser::Geometry its = geometry();
  const std::uint64_t root = its.PackedBlock(0);
  super_.rootBlock = static_cast<std::uint32_t>(root);
  super_.journal = makeJournalParameters(its);
  super_.blockSize = static_cast<std::uint16_t>(its.blockSize);
  // Rounded down to an even number because the ids come in pairs, a first used and a first free
  // one: room for 973 would count as 972.
  super_.objectIdsMaximum = static_cast<std::uint16_t>((its.blockSize - sizeof super_) / sizeof(u32) / 2 * 2);
  super_.objectIdsUsed = 2;
  Superblock::magic36.copy(super_.magic.data(), super_.magic.size());
  super_.hashFunction = r5Hash;
  super_.treeHeight = NodeHead::leaf + 1;
  super_.version = version36;
  // Only the two ids matter here, since writeSuperblock lays super_ over the rest. They say that
  // ids 1 and 2 are taken and those from 3 on are free.
  const struct {
    Superblock super;
    u32 firstUsed{1}, firstFree{firstFreeObject};
  } withIds{};

  // Free blocks aren't touched, so the total is exactly the blocks in use, bitmaps included.
  startProgress((blockCount_ - freeBlocks_) * sectorsPerBlock_);
  BlockGatherer out(*this);
  out.addZeros(0, its.superblock());
  writeEmptyJournal(out);
  makeRootLeaf(out.add(root), CurrentTime32());
  Bitmap tree(blockCount_);
  tree.SetRange(root, root + 1, true);
  writeBitmaps(tree, 0, out);
  writeSuperblock(std::as_bytes(std::span(&withIds, 1)), out);
}

// Copying.

/// Nothing unless the two overlap, and their blocks coincide.
std::optional<std::int64_t> ReiserFSProcessor::shiftFrom(const ReiserFSProcessor& source) const {
  // Positive when the source begins later: starts of 2048 here and 2064 there, with 8 sectors to a
  // block, give 2, so the source's block 5 is block 7 here.
  const auto sectors = static_cast<std::int64_t>(source.start_ - start_);
  if (!overlaps(source) || sectors % sectorsPerBlock_ != 0) return std::nullopt;
  return sectors / sectorsPerBlock_;
}

/// The volume is sound wherever this ends.
void ReiserFSProcessor::flushJournal() {
  const std::unique_ptr<BlockRemapDisk> view = CreateReplayDisk();
  if (!view) return;
  // The blocks go home before the header declares the journal flushed. If this stops in between,
  // the journal still holds them and can be replayed again.
  if (Common::Error error = view->Apply(); error.failed()) throw error;
  // From here on the source's blocks are read from their own places.
  journal_.replayMap = {};
  writeStructure(geometry().journalHeader() * blockSize(), journal_.flushedHeader);
  syncDrive();
}

/// Reads blocks, changes the numbers in them, and replaces the list by where they go.
void ReiserFSProcessor::RewriteBlocks(std::span<std::uint64_t> blocks, std::byte* buffer, const BlockMap& map) const {
  // Runs on the source, so block size and pointingNodes_ are the source's. Each number must be
  // tested before it is replaced, as the bitmap knows only the old ones.
  ReadBlockList(blocks, buffer);
  PointerRemap remap(map);
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    try {
      if (pointingNodes_.test(blocks[i])) ProcessNode({buffer + i * blockSize(), blockSize()}, remap);
    } catch (const CorruptNode&) {
      throw internalError("node became corrupted");
    }
    blocks[i] = map.RemapBlock(blocks[i]);
  }
}

void ReiserFSProcessor::copyBlocks(const ReiserFSProcessor& source, const Bitmap& blocks, const BlockMap& map) {
  std::vector<std::uint64_t> list(std::min(bufferSize / blockSize(), blocks.CountSet()));
  if (list.empty()) return;
  Fdisk::AlignedBuffer buffer(list.size() * blockSize());
  BlockCopyPipeline pipeline(list, list.size(), buffer.data(), *this, source.drive_);
  forEachBatch(blocks, pipeline.capacity(), [&](std::span<std::uint64_t> batch) {
    std::ranges::copy(batch, pipeline.numbers().begin());
    // The pipeline's list holds source numbers before this call and destination numbers after it,
    // which is what Write needs.
    source.RewriteBlocks(pipeline.numbers().first(batch.size()), pipeline.buffer(), map);
    pipeline.Write(batch.size());
  });
  pipeline.Finish();
}

/// Over its source, where no two blocks coincide. They keep their order, so one that moves up meets only others that
/// do, in front of it; and one that moves down only such behind it.
void ReiserFSProcessor::copyPastOneAnother(const ReiserFSProcessor& source, const BlockMap& map) {
  Bitmap down = map.copied(), up(down.size());
  forEachSetRun(map.copied(), 0, down.size(), [&](std::uint64_t block, std::uint64_t end) {
    for (; block < end; ++block) {
      // Compares sectors on the drive, not block numbers, as the volumes start at different
      // places: block 100 that stays number 100 still moves up if the new start is 4 sectors
      // later.
      const bool movesUp = start_ + map.RemapBlock(block) * sectorsPerBlock_ > source.start_ + block * sectorsPerBlock_;
      up.SetRange(block, block + 1, movesUp);
      down.SetRange(block, block + 1, !movesUp);
    }
  });
  copyBlocks(source, down, map);

  const CountedBitmap ranks(up);
  std::uint64_t left = up.CountSet();
  Fdisk::AlignedBuffer buffer(std::min(bufferSize, left * blockSize()));
  while (left != 0) {
    // Batches are taken from the top down. With 10000 blocks and 4096 to a batch, ranks 5904 to
    // 9999 go first, then 1808 to 5903, then the rest. A batch is read completely before it is
    // written, so its own blocks may overlap.
    std::vector<std::uint64_t> batch(std::min(left, bufferSize / blockSize()));
    left -= batch.size();
    for (std::size_t i = 0; i < batch.size(); ++i) batch[i] = ranks.FindNthSet(0, left + i, up.size());
    source.RewriteBlocks(batch, buffer.data(), map);
    WriteBlocks(batch, buffer.data());
  }
}

void ReiserFSProcessor::Resize(FSProcessor& anySource) {
  auto& source = dynamic_cast<ReiserFSProcessor&>(anySource);
  source.BuildPlan();
  const Reiser::Geometry its = geometry();
  const std::optional<std::int64_t> shift = shiftFrom(source);
  const BlockMap map(source.tree_, its, shift);
  // True when both volumes begin at the same sector and the new geometry has room for each block
  // where it is. Then only bitmaps and superblock need writing.
  const bool keepsAllInPlace = shift == 0 && map.copied().CountSet() == 0;
  Bitmap rewritten(source.blockCount_);
  // Blocks that stay may still point to some that move, so their numbers are changed in place. If
  // nothing moves, the empty range selects none.
  forEachSetRun(source.pointingNodes_, 0, keepsAllInPlace ? 0 : rewritten.size(),
                [&](std::uint64_t block, std::uint64_t end) {
                  for (; block < end; ++block) rewritten.SetRange(block, block + 1, !map.BlockIsCopied(block));
                });
  // Read before anything is written, because the new volume may lie over these blocks. It holds
  // the blocks up to and including the superblock's.
  Fdisk::AlignedBuffer head(Superblock::place + its.blockSize);
  source.ReadJournaledBlocks(0, its.superblock() + 1, head.data());
  super_ = source.super_;
  super_.rootBlock = static_cast<std::uint32_t>(map.RemapBlock(super_.rootBlock.value()));

  // If nothing moves, the bitmaps change only from the last group that both volumes have: growing
  // from 3 groups to 5 writes groups 2, 3 and 4.
  const std::uint64_t firstGroup = keepsAllInPlace ? std::min(its.groupCount(), source.geometry().groupCount()) - 1 : 0;
  // The superblock alone, or all fixed blocks but the first bitmap, which is already among the
  // groups.
  const std::uint64_t reserved = keepsAllInPlace ? 1 : its.reservedEnd() - 1;
  startProgress((map.copied().CountSet() + rewritten.CountSet() + its.groupCount() - firstGroup + reserved) *
                sectorsPerBlock_);
  // If all stays in place, no empty journal is written below, so the flushed header is what ends
  // the old one.
  if (overlaps(source)) source.flushJournal();
  overlaps(source) && !shift ? copyPastOneAnother(source, map) : copyBlocks(source, map.copied(), map);
  // Blocks that stay are turned to the new numbers only after the moved ones have been copied
  // there.
  copyBlocks(source, rewritten, map);

  BlockGatherer out(*this);
  writeBitmaps(map.placed(), firstGroup, out);
  if (!keepsAllInPlace) {
    writeEmptyJournal(out);
    // What the source has in front of its superblock is carried over unchanged.
    for (std::uint64_t block = 0; block < its.superblock(); ++block) {
      std::memcpy(out.add(block).data(), head.data() + block * its.blockSize, its.blockSize);
    }
  }
  writeSuperblock(head.bytes().subspan(Superblock::place), out);
}

}  // namespace resizer
