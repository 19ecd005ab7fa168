// The data of an ext inode: its size, its blocks, and the target of a symbolic link.
#include <limits>

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

using Ext::Inode;

namespace {

/// What an inode counts its blocks in, whatever the disk has.
constexpr std::uint32_t countedSector = 512;
constexpr std::uint64_t largest32 = std::numeric_limits<std::uint32_t>::max();
/// Longer ones need the feature LargeFiles.
constexpr std::uint64_t largestSmallFile = std::numeric_limits<std::int32_t>::max();
/// The most that one step of mapping takes beside its data: a split of each level of the deepest tree.
constexpr std::uint64_t blocksForMap = Ext::ExtentHeader::deepest + 1;

}  // namespace

// Chosen by the flags at each call, so a change of the extents flag takes effect at once.
InodeLocationProcessor& ExtfsInode::processor() const { return driver_.GetLocationProcessor(GetFlags()); }

// ---- Counting blocks

std::uint64_t ExtfsInode::GetBlockCount() const {
  const bool isHuge = driver_.superblock().has(Ext::HugeFiles), isInBlocks = GetFlags() & Inode::countsWholeBlocks;
  // With blocks of 4096 bytes, a count of 80 sectors is 10 blocks, while 81 is damage. The flag
  // for whole blocks is accepted only together with HugeFiles.
  const std::uint64_t count =
      record_.sectorsLow.value() | (isHuge ? std::uint64_t{record_.sectorsHigh.value()} << 32 : 0);
  const std::uint64_t perBlock = isInBlocks ? 1 : driver_.layout().blockSize / countedSector;
  if ((isInBlocks && !isHuge) || count % perBlock || count / perBlock >= driver_.layout().blockCount) {
    throw FileCorrupt();
  }
  return count / perBlock;
}

// Changes only the record it is given. Inside Edit, a throw therefore leaves the inode with its
// old count.
void ExtfsInode::SetBlockCount(Inode& record, std::uint64_t blocks) const {
  if (blocks >= driver_.layout().blockCount || (blocks == 0 && record.attributeBlockLow.value() != 0)) {
    throw FileCorrupt();
  }
  const std::uint64_t sectors = blocks * (driver_.layout().blockSize / countedSector);
  // The two fields hold 48 bits. From 2^48 sectors on, the count is kept in whole blocks and the
  // flag says so.
  const bool isHuge = driver_.superblock().has(Ext::HugeFiles), isInBlocks = sectors >> 48;
  if (sectors > largest32 && !isHuge) throw FileNotSupported();
  const std::uint64_t count = isInBlocks ? blocks : sectors;
  record.flags = (record.flags.value() & ~Inode::countsWholeBlocks) | (isInBlocks ? Inode::countsWholeBlocks : 0u);
  record.sectorsLow = static_cast<std::uint32_t>(count);
  if (isHuge) record.sectorsHigh = static_cast<std::uint16_t>(count >> 32);
}

/// Damage often leaves too low a count, and that must not show only when the blocks are gone.
void ExtfsInode::LowerBlockCount(Inode& record, std::uint64_t blocks, std::uint64_t removed) const {
  // The attribute block stays counted, and the difference can't fall below zero: 5 blocks less 8
  // give 0, or 1 with attributes.
  const std::uint64_t ofAttributes = GetXattrBlock() != 0;
  SetBlockCount(record, std::max(blocks - std::min(blocks, removed), ofAttributes));
}

std::uint64_t ExtfsInode::GetAllocatedBytes() const { return GetBlockCount() * driver_.layout().blockSize; }

std::uint64_t ExtfsInode::GetFirstDataSector() const {
  return HasDataBlocks() ? processor().GetFirstBlock(record_.map()) * driver_.sectorsPerBlock() : 0;
}

// ---- The map

void ExtfsInode::ExchangeData(ExtfsInode& other) {
  // The attribute block stays with its inode, so it is left out here and added again in give.
  const auto dataBlocks = [](const ExtfsInode& inode) { return inode.GetBlockCount() - (inode.GetXattrBlock() != 0); };
  const auto give = [this](ExtfsInode& inode, const Inode& data, std::uint64_t blocks) {
    // The remembered path belongs to the map that is being replaced.
    inode.path_.clear();
    inode.Edit([&](Inode& record) {
      record.blocks = data.blocks;
      record.sizeLow = data.sizeLow;
      record.sizeHigh = data.sizeHigh;
      // Only the extents flag travels with the data, since it tells how the map is to be read.
      record.flags = (record.flags.value() & ~Inode::hasExtents) | (data.flags.value() & Inode::hasExtents);
      inode.SetBlockCount(record, blocks + (inode.GetXattrBlock() != 0));
    });
    driver_.WriteBackDirtyBlocks();
  };
  const Inode mine = record_, theirs = other.record_;
  // Both counts are taken before the first step, which sets the other's to 0.
  const std::uint64_t myBlocks = dataBlocks(*this), theirBlocks = dataBlocks(other);
  // The other inode is emptied first, so its blocks belong to nobody until this one takes them.
  // Then the same holds for this one's old blocks. Each step is written back before the next
  // begins.
  give(other, Inode{}, 0);
  give(*this, theirs, theirBlocks);
  give(other, mine, myBlocks);
  Touch();
}

Mapping ExtfsInode::MapBlock(std::uint64_t logical) {
  Mapping mapping = processor().Lookup(record_.map(), logical, path_);
  // Only the place is dropped; the length stays, so callers can pass over the whole run.
  if (mapping.isUnwritten) mapping.block.reset();
  return mapping;
}

Mapping ExtfsInode::MapRangeForWrite(std::uint64_t logical, std::uint64_t count, bool isUnwritten) {
  if (count == 0) throw FileCorrupt();
  // Read before anything is mapped, so that a damaged count throws while the map is still as it
  // was.
  const std::uint64_t blocks = GetBlockCount();
  driver_.GatherSpace(1 + blocksForMap);
  InodeLocationProcessor::Mapped mapped{};
  Edit([&](Inode& record) {
    mapped = processor().MapForWrite(record.map(), logical, count, isUnwritten, path_);
    SetBlockCount(record, blocks + mapped.newBlocks);
  });
  // The run may be shorter than what was asked for, so a caller has to go on with the rest.
  return {mapped.first, mapped.length, isUnwritten};
}

void ExtfsInode::RemoveBlocks(std::uint64_t first, std::uint64_t count) {
  const std::uint64_t blocks = GetBlockCount();
  driver_.PrepareBlockWrite();
  Edit([&](Inode& record) {
    LowerBlockCount(record, blocks, processor().RemoveRange(record.map(), first, count, path_));
  });
}

void ExtfsInode::FreeBlockRange(std::uint64_t first, std::uint64_t count) {
  const std::uint64_t end = SizeInBlocks(ReadSizeField()), reach = processor().GetMaxBlocks();
  // With first no greater than end, the subtraction can't wrap around.
  if (!HasDataBlocks() || first > std::min(end, reach) || count > end - first) throw FileCorrupt();
  // With an end of 10, blocks 6 to 9 take everything behind them along, but 6 to 8 go alone. A
  // count of 0 at the end removes just what was set aside behind it.
  RemoveBlocks(first, first + count == end ? reach - first : count);
}

void ExtfsInode::CompactMap() {
  const std::uint64_t blocks = GetBlockCount();
  Edit([&](Inode& record) { LowerBlockCount(record, blocks, processor().Compact(record.map(), path_)); });
}

void ExtfsInode::CheckBlocksAreDistinct() {
  const resizer::BlockRunList list = Ext::locateInode(record_, driver_.layout(), driver_.GetBlockReader()).data;
  std::vector<resizer::BlockRun> runs(list.runs().begin(), list.runs().end());
  // Once sorted by place, each run needs comparing only with the one before: 8 blocks from 100
  // collide with a run at 104, but not with one at 108.
  std::ranges::sort(runs, {}, &resizer::BlockRun::physical);
  for (std::size_t i = 1; i < runs.size(); ++i) {
    if (runs[i].physical < runs[i - 1].physical + runs[i - 1].length) throw FileCorrupt();
  }
}

void ExtfsInode::ReadData(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) {
  const std::uint32_t blockSize = driver_.layout().blockSize;
  while (!buffer.empty()) {
    const Mapping run = MapBlock(offset / blockSize);
    // The first block of a run may be entered midway: at offset 5000, with blocks of 4096 and a
    // run of 2, up to 8192 - 904 = 7288 bytes are read at once.
    const auto piece =
        buffer.first(std::min<std::uint64_t>(buffer.size(), run.length * blockSize - offset % blockSize));
    if (run.block) {
      driver_.ReadBlockRange(*run.block, offset % blockSize, piece);
    } else {
      std::ranges::fill(piece, std::byte{0});
    }
    buffer = buffer.subspan(piece.size());
    offset += piece.size();
    // Counted after each piece, so that done is right even if a later one throws.
    done += piece.size();
  }
}

// ---- The size

std::uint64_t ExtfsInode::SizeInBlocks(std::uint64_t size) const {
  // Rounds up without adding to size, which could overflow: with blocks of 4096 bytes, 4096 gives
  // 1 and 4097 gives 2.
  return size == 0 ? 0 : (size - 1) / driver_.layout().blockSize + 1;
}

// Sets only the field and leaves the blocks to the caller. Directories need whole blocks and a
// size of 32 bits, and only regular files have their high half written.
void ExtfsInode::WriteSizeField(std::uint64_t size) {
  const std::uint32_t blockSize = driver_.layout().blockSize;
  const bool isFile = record_.type() == Inode::regularFile;
  if (!isFile && !(IsDirectory() && size % blockSize == 0 && size <= largest32) &&
      !(record_.type() == Inode::symbolicLink && size <= blockSize)) {
    throw FileCorrupt();
  }
  Edit([&](Inode& record) {
    record.sizeLow = static_cast<std::uint32_t>(size);
    if (isFile) record.sizeHigh = static_cast<std::uint32_t>(size >> 32);
  });
}

// The block limit is tested first, so a size that is refused for it doesn't turn on LargeFiles.
void ExtfsInode::RequireSize(std::uint64_t size) {
  // Linux counts a file's blocks in 32 bits, with either map.
  if (SizeInBlocks(size) > std::min(processor().GetMaxBlocks(), largest32) ||
      (size > largestSmallFile && !driver_.EnableRoCompatFeature(Ext::LargeFiles))) {
    throw FileBadPosition();
  }
}

void ExtfsInode::ClearRestOfBlock(std::uint64_t offset) {
  const std::uint32_t blockSize = driver_.layout().blockSize;
  // At a boundary there is no rest, and going on would clear the whole next block.
  if (offset % blockSize == 0) return;
  if (const auto block = MapBlock(offset / blockSize).block) {
    driver_.WriteBlockRange(*block, offset % blockSize, {}, blockSize - offset % blockSize);
  }
}

void ExtfsInode::ClearBeyondEnd(std::uint64_t upTo) {
  if (upTo <= ReadSizeField()) return;
  ClearRestOfBlock(ReadSizeField());
  for (std::uint64_t logical = SizeInBlocks(ReadSizeField()), end = SizeInBlocks(upTo); logical < end;) {
    const Mapping run = MapBlock(logical);
    // A run may reach past the wanted place, so only the part before it is cleared. Holes already
    // read as zeros.
    if (run.block) driver_.ZeroBlocks(*run.block, std::min(run.length, end - logical));
    logical += run.length;
  }
}

void ExtfsInode::Resize(std::uint64_t size) {
  const std::uint64_t old = ReadSizeField();
  if (size == old) return;
  if (size > old) {
    RequireSize(size);
    ClearBeyondEnd(size);
  } else if (HasDataBlocks()) {
    // Needs the old size still in the field, as FreeBlockRange finds the end from it. It is also
    // called when the number of blocks stays the same, to drop those behind the end.
    FreeBlockRange(SizeInBlocks(size), SizeInBlocks(old) - SizeInBlocks(size));
    ClearRestOfBlock(size);  // Linux shows it as it is when the file grows again
  }
  // Written last, so a failure while growing leaves the file at its old length.
  WriteSizeField(size);
  Touch();
}

// ---- Symbolic links

std::string ExtfsInode::GetSymlinkTarget() {
  if (record_.type() != Inode::symbolicLink) return {};
  const bool isInBlock = HasDataBlocks();
  const std::uint64_t size = ReadSizeField(), room = isInBlock ? driver_.layout().blockSize : record_.map().size();
  if (size == 0 || size > room) throw FileCorrupt();
  // The last byte of the room is left for a NUL, so a size that fills the room gives a target one
  // byte shorter.
  std::string target(std::min(size, room - 1), '\0');
  if (isInBlock) {
    const std::optional<std::uint64_t> block = MapBlock(0).block;
    if (!block) throw FileCorrupt();
    driver_.ReadBlockRange(*block, 0, std::as_writable_bytes(std::span(target)));
  } else {
    std::memcpy(target.data(), record_.map().data(), target.size());
  }
  return target;
}

// A target has to leave room for a NUL: with blocks of 4096 bytes, 4095 is the longest. Those that
// fit in the map's own bytes need no block.
std::uint64_t ExtfsInode::BlocksForSymlink(std::string_view target, std::uint32_t blockSize) {
  if (target.size() >= blockSize) throw FileCannotCreate();
  return target.size() < BlockMap::extent ? 0 : 1;
}

void ExtfsInode::SetSymlinkTarget(std::string_view target) {
  if (record_.type() != Inode::symbolicLink || target.empty()) throw FileCorrupt();
  const std::uint32_t blockSize = driver_.layout().blockSize;
  const std::uint64_t blocks = BlocksForSymlink(target, blockSize);
  driver_.GatherSpace(blocks);
  driver_.GetBlockAllocator().Require(blocks);  // before the old target goes
  // Never over the old one: the check at boot stops at a link whose length isn't its target's.
  if (HasDataBlocks()) RemoveBlocks(0, processor().GetMaxBlocks());
  if (blocks == 0) {
    Edit([&](Inode& record) {
      // The map's bytes now hold text, so they must not be taken for extents. Clearing them first
      // leaves zeros behind the target.
      record.flags = record.flags.value() & ~Inode::hasExtents;
      record.blocks = {};
      std::memcpy(record.map().data(), target.data(), target.size());
    });
  } else {
    // The old target may have been text in these bytes, which must become an empty map before a
    // block is mapped.
    Edit([&](Inode& record) { processor().InitializeMap(record.map()); });
    driver_.WriteBlockRange(MapBlockForWrite(0), 0, std::as_bytes(std::span(target)), blockSize - target.size());
  }
  WriteSizeField(target.size());
  Touch();
}

}  // namespace extfs
