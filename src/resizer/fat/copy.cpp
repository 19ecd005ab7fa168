#include "resizer/fat/copy.h"

#include <algorithm>

namespace resizer {

using namespace Fat;

namespace {

/// What moves on one drive should go there and back seldom. Between two, a smaller buffer stays in the processor's
/// cache.
constexpr std::uint64_t largestBuffer = 16 << 20, bufferBetweenDrives = 4 << 20;

FATSourceProcessor& inverted(FATSourceProcessor& source) {
  source.InvertFAT();
  return source;
}

}  // namespace

void FATProcessor::Resize(FSProcessor& source) { Copy(*this, dynamic_cast<FATSourceProcessor&>(source)).run(); }

FATProcessor::Copy::Copy(FATProcessor& destination, FATSourceProcessor& source)
    : to_(destination),
      source_(inverted(source)),
      isOneDrive_(to_.isOn(source.drive())),
      rootIndex_(source.firstBlockCount()),
      rootClusters_(source.GetRootDirectoryBlocks() / source.blocksPerCluster()),
      capacity_(std::min((isOneDrive_ ? largestBuffer : bufferBetweenDrives) /
                             (to_.blockSize() + source.blocksPerCluster() * sizeof(Block)),
                         source.clusterNeeds().at(to_.sectorsPerBlock_))),
      buffer_(capacity_ * to_.blockSize()),
      list_(capacity_ * source.blocksPerCluster()),
      taken_(to_.blockCount_),
      staying_(to_.blockCount_) {
  map_.Reset(rootIndex_ + rootClusters_, noBlock);
}

void FATProcessor::Copy::run() {
  const FATProcessor& first = source_.GetFATProcessor();
  to_.PrepareBootArea(&first);
  const std::uint64_t used = to_.blockCount_ - to_.freeBlocks_ - to_.badBlocks_, staying = findFixedClusters();
  try {
    runPass(Pass::placing);
  } catch (const GetBlocksError&) {
    throw NotEnoughMemory();
  }
  if (taken_.CountSet() + to_.freeBlocks_ != to_.blockCount_) {
    throw internalError("used block count precalculated incorrectly");
  }
  linkClusters();
  const auto translate = [&](std::uint64_t sector) { return TranslateSector(sector); };
  std::ranges::transform(first.bootRecordCopies_, to_.bootRecordCopies_.begin(), translate);
  std::ranges::transform(first.bootSectorFiles_, to_.bootSectorFiles_.begin(), translate);

  if (isOneDrive_) tryTables();
  to_.startProgress(to_.sectorOfPosition(used - staying));
  runPass(Pass::moving);
  const std::uint64_t copyInFile = std::exchange(to_.bootRecordCopies_[0], 0);
  to_.WriteSystemArea();
  to_.CheckCopiedSectors();

  to_.DisableCancel();
  try {
    if (UpdateBootSectorCopy(copyInFile) && to_.bootRecordCopies_[0] == 0) to_.bootRecordCopies_[0] = copyInFile;
    for (const std::uint64_t sector : to_.bootSectorFiles_) UpdateBootSectorCopy(sector);
  } catch (Common::Error& error) {
    throw error.setField(allIsWrittenField, std::int64_t{1});
  }
}

/// A table or root that lacks a single sector costs many files, for checkers believe the first table. So all sectors in
/// front of the clusters are written with what they hold while a refusal still leaves the source as it is. Those that
/// can't be read are left alone: a disk gives them another place when they are written.
void FATProcessor::Copy::tryTables() {
  const std::uint64_t end = to_.geometry_.dataStart(), most = (1 << 20) / to_.sectorSize_;
  Fdisk::AlignedBuffer contents(most * to_.sectorSize_);
  for (std::uint64_t sector = 0; sector < end; sector += most) {
    const std::uint64_t place = to_.start_ + sector, count = std::min(most, end - sector);
    if (to_.drive_->readExactly(place, contents.data(), count).failed()) continue;
    Common::Error failure = to_.drive_->io(IoOp::Write, place, contents.data(), count);
    if (failure.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(failure));
  }
}

std::uint64_t FATProcessor::Copy::findFixedClusters() {
  for (std::uint64_t position = 0; isOneDrive_ && position < to_.blockCount_; ++position) {
    const unsigned state = source_.GetSectorState(sectorOnDrive(position), to_.sectorsPerBlock_);
    if (!(state & (SectorState::bad | SectorState::staysInPlace))) continue;
    taken_.SetRange(position, position + 1, true);
    if (!(state & SectorState::bad)) staying_.SetRange(position, position + 1, true);
  }
  return staying_.CountSet();
}

// The passes.

void FATProcessor::Copy::runPass(Pass pass) {
  source_.StartCoping(isOneDrive_ ? &to_ : nullptr);
  for (std::uint64_t position = 0; position < staying_.size(); ++position) {
    if (!staying_.test(position)) continue;
    const Block block = source_.GetExactBlock(sectorOnDrive(position));
    map_.set(source_.GetFirstBlockIndex(block), static_cast<std::int64_t>(position));
  }
  for (bool hasMore = fillBuffer(pass); !waiting_.empty() || !source_.isHandedOut(); hasMore = fillBuffer(pass)) {
    to_.checkCanceled();
    sourceSector_ = source_.GetSourceSector();
    const std::size_t done = pass == Pass::placing ? place(hasMore) : WriteClusters();
    if (done == 0 && !hasMore) throw GetBlocksError();
    waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<std::ptrdiff_t>(done));
    if (pass == Pass::moving) {
      std::memmove(buffer_.data(), buffer_.data() + done * to_.blockSize(), waiting_.size() * to_.blockSize());
    }
  }
}

bool FATProcessor::Copy::fillBuffer(Pass pass) {
  const std::uint32_t perCluster = source_.blocksPerCluster();
  for (bool hasMore = false;; hasMore = true) {
    const std::span<Block> room = std::span(list_).subspan(waiting_.size() * perCluster);
    const std::span<const Block> blocks = room.first(source_.GetBlocks(room));
    if (blocks.empty()) return hasMore;
    const std::span<std::byte> contents =
        buffer_.bytes().subspan(waiting_.size() * to_.blockSize(), blocks.size() / perCluster * to_.blockSize());
    if (pass == Pass::moving) source_.ReadBlocks(contents, blocks, {map_});
    if (blocks[0] == source_.GetRootFirstBlock()) {
      takeRoot(contents, pass);
      continue;
    }
    for (std::size_t i = 0; i < blocks.size(); i += perCluster)
      waiting_.push_back(source_.GetFirstBlockIndex(blocks[i]));
  }
}

/// A fixed one is written with the tables.
void FATProcessor::Copy::takeRoot(std::span<const std::byte> contents, Pass pass) {
  if (!to_.isFat32() && pass == Pass::moving) appendEntries(to_.root_, contents);
  for (std::uint64_t i = 0; to_.isFat32() && i < rootClusters_; ++i) waiting_.push_back(rootIndex_ + i);
}

bool FATProcessor::Copy::mayBeWritten(std::uint64_t position) const {
  return !isOneDrive_ || sectorOnDrive(position + 1) <= sourceSector_ ||
         !(source_.GetSectorState(sectorOnDrive(position), to_.sectorsPerBlock_) & SectorState::notHandedOut);
}

std::size_t FATProcessor::Copy::place(bool hasMore) {
  std::size_t count = 0;
  const auto take = [&](std::uint64_t position) {
    taken_.SetRange(position, position + 1, true);
    map_.set(waiting_[count++], static_cast<std::int64_t>(position));
  };
  for (; count < waiting_.size(); ++behind_) {
    if (behind_ == to_.blockCount_) throw internalError("not enough blocks on destination");
    if (taken_.test(behind_)) continue;
    if (!mayBeWritten(behind_)) break;
    take(behind_);
  }
  // Gaps tear files apart. The rest rather waits, while that leaves the buffer room to go on.
  if (count > waiting_.size() / 2) return count;
  if (!hasMore) ahead_ = 0;  // some that were passed over may have become free
  for (ahead_ = std::max(ahead_, behind_); count < waiting_.size() && ahead_ < to_.blockCount_; ++ahead_) {
    if (!taken_.test(ahead_) && mayBeWritten(ahead_)) take(ahead_);
  }
  return count;
}

std::size_t FATProcessor::Copy::WriteClusters() {
  std::size_t first = 0, next = 0;
  std::uint64_t start = 0;
  const auto writeRun = [&] {
    if (next == first) return;
    to_.WriteSectors(to_.sectorOfPosition(start), (next - first) * to_.sectorsPerBlock_,
                     buffer_.data() + first * to_.blockSize());
    first = next;
  };
  for (; next < waiting_.size(); ++next) {
    const auto position = static_cast<std::uint64_t>(map_[waiting_[next]]);
    if (!mayBeWritten(position)) break;
    if (position == start + (next - first)) continue;
    writeRun();
    start = position;
  }
  writeRun();
  return next;
}

// What follows from the places.

void FATProcessor::Copy::linkClusters() {
  Chains& chains = to_.chains_;
  chains.reset(taken_);
  std::uint64_t position = 0, rank = 0;
  const auto rankOf = [&](std::uint64_t index) {
    const std::uint64_t last = std::exchange(position, BlockMap{map_}.clusterOf(index) - Fat::Geometry::firstCluster);
    if (position == last + 1 && taken_.test(last)) {
      ++rank;  // as nearly always, and there may be millions
    } else if (position != last) {
      rank = chains.rankOf(position);
    }
    return static_cast<Chains::Link>(rank);
  };
  for (std::uint64_t index = 0; index < rootIndex_; ++index) {
    if (map_[index] == noBlock) continue;
    const Block next = source_.GetNextBlock(source_.GetBlockPosition(index));
    const Chains::Link own = rankOf(index);
    chains.setNext(own, next == continuation ? Chains::end : rankOf(source_.GetFirstBlockIndex(next)));
  }
  if (!to_.isFat32()) return;
  to_.geometry_.rootCluster = BlockMap{map_}.clusterOf(rootIndex_);
  for (std::uint64_t index = rootIndex_; index < map_.size(); ++index) {
    chains.setNext(rankOf(index), index + 1 == map_.size() ? Chains::end : rankOf(index + 1));
  }
}

/// Both on their drives; 0 for one that has no place in the copy.
std::uint64_t FATProcessor::Copy::TranslateSector(std::uint64_t sector) const {
  const FATProcessor& first = source_.GetFATProcessor();
  if (sector == 0) return 0;
  if (sector == first.start_) return to_.start_;
  const Block block = first.firstBlockAt(sector);
  return block == noBlock
             ? 0
             : to_.start_ + to_.geometry_.sectorOf(BlockMap{map_}.clusterOf(first.GetFirstBlockIndex(block)));
}

/// A boot sector in a file has to describe the volume as it is now. Answers whether it does.
bool FATProcessor::Copy::UpdateBootSectorCopy(std::uint64_t sector) {
  if (sector == 0 || sector < sectorOnDrive(0)) return sector != 0 && sector == to_.start_;
  const std::uint64_t place = (sector - to_.start_) * to_.sectorSize_;
  auto boot = to_.readStructure<BootSector>(place);
  if (!boot.isSigned()) return false;
  if (const bool wasFat32 = source_.GetFATProcessor().isFat32(); wasFat32 != to_.isFat32()) {
    const BootCode code = DetectBootCode(boot, wasFat32);
    if (code.kind == BootCode::none) return false;
    boot = GetBootTemplate(code, to_.isFat32());
  }
  copyParameters(to_.boot_, boot, to_.isFat32());
  boot.hiddenSectors = static_cast<std::uint32_t>(to_.start_);
  to_.writeStructure(place, boot);
  return true;
}

}  // namespace resizer
