/*
 * Decides where each block of the source's tree lies in the destination. The constructor lets a
 * block stay if its shifted number is a place for the tree, and takes that place out of the free
 * ones. The other blocks are then paired with the remaining places by rank. The map doesn't change
 * after that, so its questions may come in any order.
 */
#include "resizer/reiserfs/block_map.h"

#include "resizer/errors.h"

namespace resizer::Reiser {

static Bitmap placesForTree(const Geometry& geometry) {
  Bitmap places(geometry.blockCount);
  for (std::uint64_t start = 0; start < geometry.blockCount; start += geometry.groupSize()) {
    places.SetRange(std::max(start + 1, geometry.reservedEnd()),
                    std::min(start + geometry.groupSize(), geometry.blockCount), true);
  }
  return places;
}

BlockMap::BlockMap(const Bitmap& used, const Geometry& destination, std::optional<std::int64_t> shift)
    : used_(used),
      destination_(destination),
      shift_(static_cast<std::uint64_t>(shift.value_or(0))),
      copied_(used),
      free_(placesForTree(destination)) {
  forEachSetRun(used, 0, shift ? used.size() : 0, [&](std::uint64_t first, std::uint64_t end) {
    for (std::uint64_t block = first; block < end; ++block) {
      // A negative shift wraps as unsigned and the sum wraps back: block 500 with a shift of -100
      // tests 400.
      if (!free_.test(block + shift_)) continue;
      copied_.SetRange(block, block + 1, false);
      free_.SetRange(block + shift_, block + shift_ + 1, false);
    }
  });
  if (copied_.CountSet() > free_.CountSet()) throw ResizeImpossible();
  // The ranks are built only now, since the loop above still changes both bitmaps.
  copiedRanks_.emplace(copied_);
  freeRanks_.emplace(free_);
}

bool BlockMap::BlockIsCopied(std::uint64_t block) const {
  if (block >= used_.size()) throw internalError("invalid block in BlockIsCopied");
  if (!used_.test(block)) throw internalError("free block in BlockIsCopied");
  return copied_.test(block);
}

std::uint64_t BlockMap::PackIndex(std::uint64_t n) const { return freeRanks_->FindNthSet(0, n, free_.size()); }

std::uint64_t BlockMap::RemapBlock(std::uint64_t block) const {
  if (block >= used_.size()) throw internalError("invalid block in ReiserFSProcessor::RemapBlock");
  if (!used_.test(block)) throw internalError("free block in ReiserFSProcessor::RemapBlock");
  // If 40, 45 and 47 are copied and 60, 61 and 70 are free, block 47 has two before it and goes to
  // 70.
  return BlockIsCopied(block) ? PackIndex(copiedRanks_->CountSet(0, block)) : block + shift_;
}

Bitmap BlockMap::placed() const {
  Bitmap blocks = placesForTree(destination_);
  // Copies fill the free places from the front, so only those behind the last copy are cleared.
  // Blocks that stay aren't in free_ and keep their bits.
  forEachSetRun(free_, std::min(PackIndex(copied_.CountSet()), free_.size()), free_.size(),
                [&](std::uint64_t first, std::uint64_t end) { blocks.SetRange(first, end, false); });
  return blocks;
}

}  // namespace resizer::Reiser
