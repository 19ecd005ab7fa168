/*
 * Decides which blocks of an HFS+ volume are handed out, and keeps the map of free space in
 * memory, the bits on the disk and two fields of the volume header in step. A request goes from
 * allocate through take to search: search picks runs in the map, and take stores their bits. Free
 * only passes blocks to the driver to wait, while freeNow really returns them. The map must be
 * loaded before blocks are searched, checked or stored.
 */
#include "fsdrivers/hfsplus/allocation/allocation_file.h"

#include "fsdrivers/hfsplus/allocation/bitset.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

void AllocationFile::Load() {
  constexpr std::uint64_t pieceBytes = 256 << 10;
  if (bitmap_) return;
  const std::uint64_t total = driver_.GetVolumeHeader().totalBlocks.value();
  Bitmap bitmap;
  Bytes piece;
  // One pass covers 2,097,152 blocks, a multiple of eight, so each piece starts at a whole byte.
  for (std::uint64_t first = 0; first < total; first += 8 * pieceBytes) {
    const std::uint64_t count = std::min(8 * pieceBytes, total - first);
    // Rounded up, so 9 blocks need 2 bytes; count keeps the spare bits out of the search.
    piece.resize((count + 7) / 8);
    fork_.Read(first / 8, piece);
    const Bitset bits{std::span(piece), count};
    for (auto run = bits.GetFirstFreeRun(0); !run.isEmpty(); run = bits.GetFirstFreeRun(run.end()))
      bitmap.MarkFree(Area::between(first + run.first, first + run.end()));
  }
  for (const Area& own : driver_.ownAreas()) {
    if (bitmap.holdsFree(own)) throw FileCorrupt();
  }
  // Stored only after the check, so a load that throws leaves no map behind.
  bitmap_ = std::move(bitmap);
}

std::uint64_t AllocationFile::available() const {
  return (bitmap_ ? bitmap_->freeCount() : driver_.GetVolumeHeader().freeBlocks.value()) + driver_.GetWaitingSpace();
}

ExtentsDescriptorArray AllocationFile::search(std::uint32_t count, std::uint32_t place, std::uint32_t unit) {
  ExtentsDescriptorArray found;
  // Runs already found have left the free count, so they are added back to see whether the whole
  // request can still be met.
  while (count <= std::uint64_t{bitmap_->freeCount()} + found.totalBlocks() && found.totalBlocks() < count) {
    const std::uint32_t left = count - found.totalBlocks();
    Area run = bitmap_->SearchFree(left, place, unit);
    // Cut to whole units: with 10 blocks left, a run of 11 and a unit of 4, it takes 8. The 2 left
    // then round to 0 and the search fails, so count must be a multiple of unit.
    run.count = std::min(run.count, left) / unit * unit;
    if (run.isEmpty()) break;
    bitmap_->MarkUsed(run);
    found.AppendRange(run);
    place = static_cast<std::uint32_t>(run.end());
  }
  if (found.totalBlocks() == count) return found;
  // Gives back what was marked, so a failed search leaves the map as it was and the disk
  // untouched.
  for (const Area& run : found.areas()) bitmap_->MarkFree(run);
  return {};
}

ExtentsDescriptorArray AllocationFile::take(std::uint32_t count, std::uint32_t place, std::uint32_t unit) {
  ExtentsDescriptorArray found = search(count, place, unit);
  for (const Area& run : found.areas()) storeBits(run, true);
  return found;
}

ExtentsDescriptorArray AllocationFile::allocate(std::uint64_t blocks, const ExtentsDescriptorArray& fork,
                                                std::uint32_t unit) {
  driver_.PrepareBlockWrite();
  // Compared in 64 bits before the number is narrowed below. Blocks waiting to be freed count too,
  // which is why the first try can fail and a second follows.
  if (blocks > available()) return {};
  const auto count = static_cast<std::uint32_t>(blocks);
  const auto place = static_cast<std::uint32_t>(fork.areas().empty() ? 0 : fork.areas().back().end());
  ExtentsDescriptorArray found = take(count, place, unit);
  // Reclaiming may change the map, so the search starts over.
  if (found.totalBlocks() < count && driver_.ReclaimFreedSpace()) found = take(count, place, unit);
  return found;
}

ExtentsDescriptorArray AllocationFile::Borrow(const SpecialFileWithBTree& file, std::uint32_t count) {
  driver_.PrepareBlockWrite();
  return take(count, 0, file.GetBlocksPerNode());
}

ExtentsDescriptorArray AllocationFile::ExtendSpecialFile(const SpecialFileWithBTree& file, std::uint32_t count) {
  return allocate(count, file.fork().extents, file.GetBlocksPerNode());
}

ExtentsDescriptorArray AllocationFile::ReallocateSpecialFile(const SpecialFileWithBTree& file, std::uint32_t count) {
  // Widened first, so that the sum can't wrap round at 32 bits.
  return allocate(std::uint64_t{file.fork().extents.totalBlocks()} + count, {}, file.GetBlocksPerNode());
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
  // The map changes first, because storeBits copies its free count into the header.
  bitmap_->MarkFree(area);
  driver_.DiscardBlock(driver_.BlocksToSectors(area.first), driver_.BlocksToSectors(area.count));
  storeBits(area, false);
}

void AllocationFile::storeBits(Area area, bool areUsed) {
  const std::uint64_t sectorSize = driver_.GetBlockSize(), sectorBits = 8 * sectorSize;
  while (!area.isEmpty()) {
    // With sectors of 512 bytes, one holds 4096 bits. Block 5000 is bit 904 of the file's second
    // sector, and at most 3192 blocks are set there before the loop goes on to the next.
    const std::uint64_t place = area.first % sectorBits;
    const BlockRef sector = driver_.GetBlocks(fork_.MapRun(area.first / 8).first / sectorSize, 1);
    const Area inSector = area.TakeFront(sectorBits - place);
    Bitset(sector.change(WritePhase::allocation)).SetArea({place, inSector.count}, areUsed);
  }
  HFSPlusVolumeHeader& header = driver_.GetVolumeHeader();
  header.freeBlocks = bitmap_->freeCount();
  // On a full volume 0: one past the end makes a Mac's check call the volume corrupt.
  header.nextAllocation = bitmap_->GetFirstFreeRun().first;
}

}  // namespace hfsplus
