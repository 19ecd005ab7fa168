/*
 * Reads, writes and copies the bytes of a fork by mapping offsets to the volume, one extent at a
 * time. The others rely on MapRun, whose FileCorrupt stops them at the end of the allocated
 * blocks. The logical size plays no part here.
 */
#include "fsdrivers/hfsplus/specialfile/fork.h"

namespace hfsplus {

AreaLimits<std::uint64_t> Fork::MapRun(std::uint64_t offset) const {
  const Area area = extents.MapBlock(offset / blockSize_);
  AreaLimits<std::uint64_t> run{std::uint64_t{area.first} * blockSize_, std::uint64_t{area.count} * blockSize_};
  // With blocks of 4096 bytes, offset 5000 lies in block 1, and the 904 bytes before it are
  // dropped.
  run.TakeFront(offset % blockSize_);
  return run;
}

SectorRun Fork::GetBlockArea(std::uint64_t offset) const {
  const AreaLimits<std::uint64_t> run = MapRun(offset);
  return {driver_->BytesToBlocks(run.first), driver_->BytesToBlocks(run.count)};
}

void Fork::Read(std::uint64_t offset, std::span<std::byte> buffer) const {
  while (!buffer.empty()) {
    const AreaLimits<std::uint64_t> run = MapRun(offset);
    const std::size_t length = std::min<std::uint64_t>(buffer.size(), run.count);
    driver_->ReadBytes(run.first, buffer.first(length));
    buffer = buffer.subspan(length);
    offset += length;
  }
}

void Fork::Write(std::uint64_t offset, std::span<const std::byte> data, std::uint64_t zeros) const {
  while (!data.empty() || zeros != 0) {
    const AreaLimits<std::uint64_t> run = MapRun(offset);
    const std::size_t ofData = std::min<std::uint64_t>(data.size(), run.count);
    // Data and zeros can share a run: with 4096 bytes left in it, 1000 of data take 3096 zeros
    // along, and of 5000 zeros 1904 go to the next run.
    const std::uint64_t ofZeros = std::min(zeros, run.count - ofData);
    driver_->WriteBytes(run.first, data.first(ofData), ofZeros);
    data = data.subspan(ofData);
    zeros -= ofZeros;
    offset += ofData + ofZeros;
  }
}

void Fork::copyTo(const Fork& other, Area blocks) const {
  constexpr std::uint64_t pieceSize = 1 << 20;
  const std::uint64_t end = blocks.end() * blockSize_;
  Bytes piece;
  for (std::uint64_t offset = std::uint64_t{blocks.first} * blockSize_; offset < end; offset += piece.size()) {
    // Pieces of at most 1 MiB keep the memory small however long the fork is. The other fork must
    // have its blocks already, as Write allocates none.
    piece.resize(std::min(pieceSize, end - offset));
    Read(offset, piece);
    other.Write(offset, piece);
  }
}

}  // namespace hfsplus
