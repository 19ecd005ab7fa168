/*
 * Joins a second FAT volume to the first by renumbering its blocks, so that a copy can read both
 * through one object. Merge builds that object, whose constructor reserves entries in both root
 * directories and adds up the counts. SetDestination must follow before blocks are handed out,
 * since it settles which volume goes first and evens out the blocks per cluster. GetBlocks then
 * answers in the joint numbering, and ReadBlocks translates back to each volume's own, adding the
 * entries that link the two trees when a root directory passes through.
 */
#include "resizer/fat/merge.h"

#include <algorithm>

#include "resizer/fat/merge_directory.h"
#include "resizer/fat/names.h"

namespace resizer {

using namespace Fat;

namespace {

GenericPartitionInfo recordOf(const FSProcessor& processor) {
  GenericPartitionInfo record;
  processor.GetPartitionInfo(record);
  return record;
}

// The result goes back into the same bytes, so room for added entries has to be reserved
// beforehand.
template <class Change>
void changeDirectory(std::span<std::byte> bytes, Change change) {
  Directory entries;
  appendEntries(entries, bytes);
  change(entries);
  storeEntries(entries, bytes);
}

}  // namespace

std::unique_ptr<FSProcessor> FATProcessor::Merge(FSProcessor& second, const char16_t* folderName) {
  auto* other = dynamic_cast<FATProcessor*>(&second);
  // Blocks are measured in sectors, so the counts can only be joined if both volumes have sectors
  // of one size.
  if (!other || other->sectorSize_ != sectorSize_) throw MergeImpossible();
  return std::make_unique<FATMergeProcessor>(*this, *other, folderName);
}

// A total of 65536 entries is still accepted. The root's old need is taken out before the count
// changes and the new one added after, so clusterNeeds_ grows only by the difference.
void FATProcessor::reserveRootEntries(std::uint32_t count) {
  if (rootEntriesInUse_ + count > DirectoryEntry::mostInDirectory) throw MergeImpossible();
  clusterNeeds_ -= ClusterNeeds::of(rootSectorsInUse());
  rootEntriesInUse_ += count;
  clusterNeeds_ += ClusterNeeds::of(rootSectorsInUse());
}

void FATProcessor::turnRootIntoDirectory() {
  takeLabel(noLabel);
  reserveRootEntries(1);
}

FATSourceProcessorEx::FATSourceProcessorEx(FATSourceProcessor& inner) : inner_(&inner) {
  const GenericPartitionInfo record = recordOf(inner);
  SetPlacement(record);
  FSProcessor::SetPartitionInfo(record);
}

// The adapter.

std::size_t FATAdapterProcessor::GetBlocks(std::span<Block> list) {
  const std::size_t count = inner_->GetBlocks(list.first(list.size() / ratio_));
  // Spreads the list in place, from the back, because going forward would overwrite entries not
  // yet moved. With ratio 2, [a, b] becomes [a, continuation, b, continuation].
  for (std::size_t i = count * ratio_; i-- != 0;) list[i] = i % ratio_ ? continuation : list[i / ratio_];
  return count * ratio_;
}

// Undoes the spreading of GetBlocks by keeping the first of every ratio_ entries. The buffer needs
// no change, as the same clusters are read.
void FATAdapterProcessor::ReadBlocks(std::span<std::byte> buffer, std::span<const Block> list, const BlockMap& map) {
  if (list.size() % ratio_ != 0) throw internalError("invalid count in FATAdapterProcessor::ReadBlocks");
  std::vector<Block> own;
  for (std::size_t i = 0; i < list.size(); i += ratio_) own.push_back(list[i]);
  inner_->ReadBlocks(buffer, own, map);
}

// The second volume.

FATSecondProcessor::FATSecondProcessor(FATProcessor& inner) : FATSourceProcessorEx(inner) {
  inner.turnRootIntoDirectory();
  // The base copied the record, label included, before the inner volume gave its label up.
  label_ = {};
}

// Each root cluster counts as a first block of its own. If the inner volume has 1000 used blocks
// and 300 first ones, root blocks 1000 and 1001 get the indexes 300 and 301; GetBlockPosition is
// the inverse.
std::uint64_t FATSecondProcessor::GetFirstBlockIndex(Block block) const {
  const Block root = GetRootFirstBlock();
  return block < root ? inner_->GetFirstBlockIndex(block) : inner_->firstBlockCount() + (block - root);
}

Block FATSecondProcessor::GetBlockPosition(std::uint64_t index) const {
  const std::uint64_t own = inner_->firstBlockCount();
  return index < own ? inner_->GetBlockPosition(index) : GetRootFirstBlock() + static_cast<Block>(index - own);
}

// The root's clusters are numbered in sequence, so the next is one higher, and continuation ends
// the chain.
Block FATSecondProcessor::GetNextBlock(Block block) const {
  if (block < GetRootFirstBlock()) return inner_->GetNextBlock(block);
  return block + 1 < static_cast<Block>(GetUsedBlockCount()) ? block + 1 : continuation;
}

// Only the first entry is checked and numbering starts afresh, so the root has to arrive whole, in
// a list of its own.
std::size_t FATSecondProcessor::GetBlocks(std::span<Block> list) {
  const std::size_t count = inner_->GetBlocks(list);
  if (count == 0 || list[0] != inner_->GetRootFirstBlock()) return count;
  Block next = GetRootFirstBlock();
  for (std::size_t i = 0; i < count; i += blocksPerCluster()) list[i] = next++;
  return count;
}

void FATSecondProcessor::ReadBlocks(std::span<std::byte> buffer, std::span<const Block> list, const BlockMap& map) {
  if (list.empty() || list[0] != GetRootFirstBlock()) return inner_->ReadBlocks(buffer, list, map);
  // The inner volume doesn't know the new numbers, so it gets its own mark for the root, followed
  // by continuations.
  std::vector<Block> root(list.size(), continuation);
  root[0] = inner_->GetRootFirstBlock();
  inner_->ReadBlocks(buffer, root, map);
  // rootReference has to be set by now; FATMergeProcessor::ReadBlocks does so before it passes the
  // list on.
  changeDirectory(buffer, [&](Directory& entries) { AddDotEntries(entries, GetFATProcessor().rootReference); });
}

// Both.

FATMergeProcessor::FATMergeProcessor(FATProcessor& first, FATProcessor& second, const char16_t* name)
    : FATSourceProcessorEx(first),
      firstVolume_(first),
      secondVolume_(second),
      second_(&secondVolume_),
      name_(name ? CleanMergeDirectoryName(name) : Common::WString()) {
  // Without a name, the longest is assumed, so that one chosen later still fits.
  first.reserveRootEntries(mostEntriesForName(name ? name_.size() : longestName, first.rootEntriesInUse()));
  const GenericPartitionInfo other = recordOf(second);
  const std::uint32_t size = std::min(sectorsPerBlock_, other.sectorsPerBlock);
  // Converts both counts to the smaller block. With 8 and 4 sectors per block, 100 of ours and 50
  // of theirs make 250. It reads sectorsPerBlock_, which may therefore change only after the last
  // sum.
  const auto sum = [&](std::uint64_t ours, std::uint64_t theirs) {
    return ours * (sectorsPerBlock_ / size) + theirs * (other.sectorsPerBlock / size);
  };
  blockCount_ = sum(blockCount_, other.blockCount);
  freeBlocks_ = sum(freeBlocks_, other.freeBlocks);
  badBlocks_ = sum(badBlocks_, other.processorValues[1]);
  sectorsPerBlock_ = size;
  partitionSize_ = fileSystemSize_ = 0;
  processorFlags_ |= other.processorFlags;
  dataBytes_ += other.processorValues[0];
  fileCount_ += other.processorValues[3];
  directoryCount_ += other.processorValues[4];
}

// The sum is made on a returned copy, so the first volume's own needs stay as they are.
ClusterNeeds FATMergeProcessor::clusterNeeds() const { return inner_->clusterNeeds() += second_->clusterNeeds(); }

void FATMergeProcessor::SetDestination(const FATProcessor& destination) {
  // The destination's drive matters most, as only there can a source be in the way. If both
  // volumes are on the chosen drive, the one that starts lower goes first.
  drive_ = secondVolume_.isOn(destination.drive()) ? secondVolume_.drive() : firstVolume_.drive();
  isSecondFirst_ = secondVolume_.isOn(drive_) && (!firstVolume_.isOn(drive_) || recordOf(secondVolume_).start < start_);

  firstVolume_.SetDestination(destination);
  secondVolume_.SetDestination(destination);
  const std::uint32_t blocks = std::max(firstVolume_.blocksPerCluster(), secondVolume_.blocksPerCluster());
  const auto adapted = [&](FATSourceProcessor& volume, std::optional<FATAdapterProcessor>& adapter) {
    // The volume with fewer blocks per cluster gets the adapter: with 4 and 1 the ratios are 1 and
    // 4. The adapters live in this object, so inner_ and second_ stay valid as long as it does.
    const std::uint32_t ratio = blocks / volume.blocksPerCluster();
    return ratio == 1 ? &volume : &adapter.emplace(volume, ratio);
  };
  inner_ = adapted(firstVolume_, adapters_[0]);
  second_ = adapted(secondVolume_, adapters_[1]);
}

void FATMergeProcessor::InvertFAT() {
  inner_->InvertFAT();
  second_->InvertFAT();
}

// If the first volume has 5000 blocks and 900 first ones, block 5010 is block 10 of the second,
// and its index there is raised by 900.
std::uint64_t FATMergeProcessor::GetFirstBlockIndex(Block block) const {
  if (block < firstSize()) return inner_->GetFirstBlockIndex(block);
  return inner_->firstBlockCount() + second_->GetFirstBlockIndex(block - firstSize());
}

Block FATMergeProcessor::GetBlockPosition(std::uint64_t index) const {
  const std::uint64_t first = inner_->firstBlockCount();
  return index < first ? inner_->GetBlockPosition(index) : fromSecond(second_->GetBlockPosition(index - first));
}

Block FATMergeProcessor::GetNextBlock(Block block) const {
  return block < firstSize() ? inner_->GetNextBlock(block) : fromSecond(second_->GetNextBlock(block - firstSize()));
}

std::vector<std::uint32_t> FATMergeProcessor::GetDataAlignments(std::uint32_t unit) const {
  std::vector<std::uint32_t> all;
  // Sector positions on another drive say nothing about this one, so such a volume is left out.
  for (const FATSourceProcessor* part : {inner_, second_}) {
    if (part->isOn(drive_)) std::ranges::copy(part->GetDataAlignments(unit), std::back_inserter(all));
  }
  return all;
}

unsigned FATMergeProcessor::GetSectorState(std::uint64_t sector, std::uint64_t count) const {
  const auto stateOf = [&](const FATSourceProcessor* part) {
    return part->isOn(drive_) ? part->GetSectorState(sector, count) : 0;
  };
  return stateOf(inner_) | stateOf(second_);
}

void FATMergeProcessor::StartCoping(const FATProcessor* destination) {
  inner_->StartCoping(destination);
  second_->StartCoping(destination);
}

Block FATMergeProcessor::GetExactBlock(std::uint64_t sector) {
  const Block block = inner_->isOn(drive_) ? inner_->GetExactBlock(sector) : noBlock;
  return block == noBlock && second_->isOn(drive_) ? fromSecond(second_->GetExactBlock(sector)) : block;
}

// Once the early volume is through, the answer is the other one, even when that has finished too.
FATSourceProcessor& FATMergeProcessor::current() const {
  FATSourceProcessor* const early = isSecondFirst_ ? second_ : inner_;
  return !early->isHandedOut() ? *early : isSecondFirst_ ? *inner_ : *second_;
}

// A volume on another drive answers the highest number, which lies behind every real sector.
std::uint64_t FATMergeProcessor::GetSourceSector() const {
  return current().isOn(drive_) ? current().GetSourceSector() : ~std::uint64_t{0};
}

std::size_t FATMergeProcessor::GetBlocks(std::span<Block> list) {
  FATSourceProcessor& part = current();
  const std::size_t count = part.GetBlocks(list);
  // The early volume may turn out to be finished only during this call. The other one is then
  // asked at once, so that 0 doesn't end the copy halfway. A list never mixes the volumes.
  if (count == 0 && &current() != &part) return GetBlocks(list);
  if (&part == second_) {
    for (Block& block : list.first(count)) block = fromSecond(block);
  }
  return count;
}

void FATMergeProcessor::ReadBlocks(std::span<std::byte> buffer, std::span<const Block> list, const BlockMap& map) {
  if (map.offset != 0) throw internalError("offset is not zero");
  // The cluster where the second root will begin in the new volume; both the "." entry there and
  // the new entry in the first root refer to it.
  const std::uint32_t merged = map.clusterOf(GetFirstBlockIndex(fromSecond(second_->GetRootFirstBlock())));
  // The first entry decides for the whole list. The second volume counts its indexes from 0, so
  // the offset skips the positions of the first.
  if (!list.empty() && list[0] >= firstSize()) {
    second_->GetFATProcessor().rootReference = merged;
    std::vector<Block> own;
    for (const Block block : list) own.push_back(block < 0 ? block : block - firstSize());
    return second_->ReadBlocks(buffer, own, {map.positions, inner_->firstBlockCount()});
  }
  inner_->ReadBlocks(buffer, list, map);
  if (list.empty() || list[0] != GetRootFirstBlock()) return;
  changeDirectory(buffer, [&](Directory& root) { AddMergedDirectoryEntry(root, name_, merged); });
}

}  // namespace resizer
