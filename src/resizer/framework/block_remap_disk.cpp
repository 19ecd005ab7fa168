/*
 * Sends reads of a volume through a table of target and source blocks: a block that the table
 * names as a target is read from its source, the others from their own place. Apply copies the
 * sources onto their targets and then empties the table. Sector numbers that reach io count from
 * the drive's start; io subtracts start_ and RawTransfer adds it again. The helpers throw, and io
 * and Apply turn that into a returned error.
 */
#include "resizer/framework/block_remap_disk.h"

#include "fdisk/buffer.h"
#include "resizer/framework/entry.h"

namespace resizer {

constexpr std::size_t chunkSize = 4 << 20;

BlockRemapDisk::BlockRemapDisk(Fdisk::SimpleDisk& drive, std::uint64_t start, std::uint32_t sectorsPerBlock,
                               RemapTable table)
    : drive_(drive), start_(start), sectorsPerBlock_(sectorsPerBlock), table_(std::move(table)) {
  sectorSize_ = drive.sectorSize();
  lastSector_ = drive.lastSector();
  geometry_ = Fdisk::AdvancedLocus(drive.geometry().sectorsPerTrack, drive.geometry().lastHead, lastSector_);
}

Common::Error BlockRemapDisk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  return runEntry([&] {
    if (operation != IoOp::Read) throw internalError("unsupported operation");
    if (first < start_) throw internalError("read outside of partition");
    Transfer(first - start_, count, static_cast<std::byte*>(buffer));
  });
}

// Cuts the range where remapped blocks begin and end. Find answers with the entry for this block
// or else the next one behind it, so everything up to that target is read in one piece. With 8
// sectors per block, an entry for block 4 and 20 sectors from 21 on, the pieces are 11 sectors up
// to 32, the 8 of block 4, and 1 more.
void BlockRemapDisk::Transfer(std::uint64_t sector, std::uint64_t count, std::byte* buffer) {
  while (count > 0) {
    const std::uint64_t block = sector / sectorsPerBlock_, offset = sector % sectorsPerBlock_;
    const RemapTable::Entry next = table_.Find(block);
    std::uint64_t piece = count;
    if (next.target == block) {
      piece = std::min(count, sectorsPerBlock_ - offset);
      readRemapped(next, offset, piece, buffer);
    } else {
      if (next.target != RemapTable::none) piece = std::min(count, next.target * sectorsPerBlock_ - sector);
      RawTransfer(IoOp::Read, sector, piece, buffer);
    }
    sector += piece;
    count -= piece;
    buffer += piece * sectorSize_;
  }
}

void BlockRemapDisk::readRemapped(const RemapTable::Entry& entry, std::uint64_t offset, std::uint64_t count,
                                  std::byte* buffer) {
  const std::uint64_t source = entry.source * sectorsPerBlock_;
  if (!entry.isEscaped) return RawTransfer(IoOp::Read, source + offset, count, buffer);
  // Unescape works on a whole block, so even a part of one is read in full into a buffer of its
  // own and cut out afterwards.
  Fdisk::AlignedBuffer block(blockSize());
  RawTransfer(IoOp::Read, source, sectorsPerBlock_, block.data());
  Unescape(block.data());
  std::memcpy(buffer, block.data() + offset * sectorSize_, count * sectorSize_);
}

Common::Error BlockRemapDisk::Apply() {
  return runEntry([&] {
    std::span<const RemapTable::Entry> left = table_.entries();
    if (left.empty()) return;
    const std::size_t chunkBlocks = std::min(left.size(), chunkSize / blockSize());
    Fdisk::AlignedBuffer buffer(chunkBlocks * blockSize());
    while (!left.empty()) {
      const auto chunk = left.first(std::min(chunkBlocks, left.size()));
      TransferEntries(IoOp::Read, chunk, buffer.data());
      for (std::size_t i = 0; i < chunk.size(); ++i) {
        if (chunk[i].isEscaped) Unescape(buffer.data() + i * blockSize());
      }
      TransferEntries(IoOp::Write, chunk, buffer.data());
      left = left.subspan(chunk.size());
    }
    // The table is dropped only after the sync has succeeded. An exception before that leaves it
    // in place, and reads still go to the sources.
    syncDrive();
    table_ = {};
  });
}

// Joins entries with consecutive block numbers into one transfer: sources 100, 101, 102 and 200
// take two reads. Runs of sources and of targets may differ, but block i of the buffer belongs to
// entry i both ways.
void BlockRemapDisk::TransferEntries(IoOp operation, std::span<const RemapTable::Entry> entries, std::byte* buffer) {
  const auto block = operation == IoOp::Read ? &RemapTable::Entry::source : &RemapTable::Entry::target;
  while (!entries.empty()) {
    std::size_t count = 1;
    while (count < entries.size() && entries[count].*block == entries[0].*block + count) ++count;
    RawTransfer(operation, entries[0].*block * sectorsPerBlock_, count * sectorsPerBlock_, buffer);
    entries = entries.subspan(count);
    buffer += count * blockSize();
  }
}

// Escaped entries need a derived class that overrides this; here they end the read or Apply with
// an error.
void BlockRemapDisk::Unescape(std::byte*) const { throw internalError("escaped journal blocks are not supported"); }

void BlockRemapDisk::RawTransfer(IoOp operation, std::uint64_t sector, std::uint64_t count, std::byte* buffer) {
  const bool isRead = operation == IoOp::Read;
  Common::Error result = isRead ? drive_.readExactly(start_ + sector, buffer, count)
                                : drive_.io(operation, start_ + sector, buffer, count);
  const std::uint32_t code = isRead ? ErrorCode::readFailed : ErrorCode::writeFailed;
  if (result.failed()) throw Common::ErrorRecord::create(code).setCause(std::move(result));
}

void BlockRemapDisk::syncDrive() {
  Common::Error result = drive_.sync();
  if (result.failed()) throw Common::ErrorRecord::create(ErrorCode::writeFailed).setCause(std::move(result));
}

}  // namespace resizer
