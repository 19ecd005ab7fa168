/*
 * Hands out the volume's blocks and takes them back, with a map of free runs in memory and the
 * bits on the volume kept in step. Load builds the map once, and it has to be there before blocks
 * are searched, checked or freed. Allocate claims runs in the map and stores their bits when the
 * whole request is met. Free only queues blocks at the driver; freeNow releases them.
 */
#include "fsdrivers/hfsplus/allocation_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

// The lowest block has the highest bit: block 10 gives 0x20, in byte 1.
std::byte bitOf(std::uint64_t block) { return std::byte{0x80} >> block % 8; }

}  // namespace

void AllocationFile::Load() {
  constexpr std::uint64_t pieceBytes = 256 << 10;
  if (bitmap_) return;
  const std::uint64_t total = driver_.header().totalBlocks.value();
  Bitmap bitmap;
  Bytes piece;
  std::uint64_t freeFrom = 0;
  // Frees what lies between the last used block and this end. With only blocks 0 and 5 in use,
  // block 5 frees 1 to 4, and freeFrom becomes 6.
  const auto endRun = [&](std::uint64_t end) {
    if (freeFrom < end)
      bitmap.MarkFree({static_cast<std::uint32_t>(freeFrom), static_cast<std::uint32_t>(end - freeFrom)});
  };
  for (std::uint64_t first = 0; first < total; first += 8 * pieceBytes) {
    // Rounded up to whole bytes: 20 blocks need 3, and the 4 spare bits are cut off by the limit
    // in the inner loop.
    piece.resize(std::min(pieceBytes, (total - first + 7) / 8));
    file_.Read(first / 8, piece);
    for (std::size_t i = 0; i < piece.size(); ++i) {
      if (piece[i] == std::byte{0}) continue;
      for (std::uint64_t block = first + 8 * i; block < std::min(total, first + 8 * i + 8); ++block) {
        if ((piece[i] & bitOf(block)) == std::byte{0}) continue;
        endRun(block);
        freeFrom = block + 1;
      }
    }
  }
  endRun(total);
  for (const Area& own : driver_.ownAreas()) {
    if (bitmap.holdsFree(own)) throw FileCorrupt();
  }
  // Set last, so that a failed read or check leaves nothing loaded.
  bitmap_ = std::move(bitmap);
}

std::uint64_t AllocationFile::available() const {
  return (bitmap_ ? bitmap_->freeCount() : driver_.header().freeBlocks.value()) + driver_.GetWaitingSpace();
}

ExtentsDescriptorArray AllocationFile::search(std::uint32_t count, std::uint32_t place, std::uint32_t unit) {
  ExtentsDescriptorArray found;
  while (count <= std::uint64_t{bitmap_->freeCount()} + found.totalBlocks() && found.totalBlocks() < count) {
    const std::uint32_t left = count - found.totalBlocks();
    Area run = bitmap_->SearchFree(left, place, unit);
    // With 12 blocks left, units of 4 and a run of 10, this takes 8. A count that is no multiple
    // of the unit can't be met, and what was taken goes back.
    run.count = std::min(run.count, left) / unit * unit;
    if (run.count == 0) break;
    bitmap_->MarkUsed(run);
    found.AppendRange(run);
    place = static_cast<std::uint32_t>(run.end());
  }
  if (found.totalBlocks() == count) return found;
  for (const Area& run : found.areas()) bitmap_->MarkFree(run);
  return {};
}

ExtentsDescriptorArray AllocationFile::Allocate(std::uint32_t count, const ExtentsDescriptorArray& fork,
                                                std::uint32_t unit) {
  driver_.PrepareBlockWrite();
  if (count > available()) return {};
  const auto place = static_cast<std::uint32_t>(fork.areas().empty() ? 0 : fork.areas().back().end());
  ExtentsDescriptorArray found = search(count, place, unit);
  // available() includes blocks that wait to be freed, so the first search can fail where a second
  // one succeeds after they are reclaimed.
  if (found.totalBlocks() < count && driver_.ReclaimFreedSpace()) found = search(count, place, unit);
  for (const Area& run : found.areas()) storeBits(run, true);
  return found;
}

void AllocationFile::checkOwnedByFile(const ExtentsDescriptorArray& extents) const {
  if (extents.areas().empty()) return;
  const std::vector<Area> own = driver_.ownAreas();
  for (const Area& area : extents.areas()) {
    const auto meetsIt = [&](const Area& other) { return area.meets(other); };
    if (bitmap_->holdsFree(area) || std::ranges::any_of(own, meetsIt)) throw FileCorrupt();
  }
}

void AllocationFile::Free(const ExtentsDescriptorArray& extents) {
  for (const Area& area : extents.areas()) driver_.FreeLater(area.first, area.count);
}

void AllocationFile::freeNow(Area area) {
  // Comes first because it throws for a block that is free already, before sectors are discarded
  // or bits cleared.
  bitmap_->MarkFree(area);
  driver_.DiscardBlock(driver_.BlocksToSectors(area.first), driver_.BlocksToSectors(area.count));
  storeBits(area, false);
}

// The map has to be changed before this, as the header's free count and next block are taken from
// it.
void AllocationFile::storeBits(Area area, bool areUsed) {
  const std::uint64_t sectorSize = driver_.GetBlockSize(), sectorBits = 8 * sectorSize;
  for (std::uint64_t block = area.first; block < area.end();) {
    const BlockRef sector = driver_.GetBlocks(file_.MapRun(block / 8).position / sectorSize, 1);
    const std::span<std::byte> bytes = sector.change(WritePhase::allocation);
    // Stops at the end of the sector: with 512 bytes in each, blocks 4000 to 4999 are split at
    // 4096.
    for (const std::uint64_t end = std::min(area.end(), (block / sectorBits + 1) * sectorBits); block < end; ++block) {
      std::byte& bits = bytes[block % sectorBits / 8];
      bits = areUsed ? bits | bitOf(block) : bits & ~bitOf(block);
    }
  }
  VolumeHeader& header = driver_.header();
  const Area firstFree = bitmap_->GetFirstFreeRun();
  header.freeBlocks = bitmap_->freeCount();
  header.nextAllocation = firstFree.first;  // on a full volume 0: a Mac takes no block past the end for it
}

}  // namespace hfsplus
