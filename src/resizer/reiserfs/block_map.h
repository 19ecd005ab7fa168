// Where each block of a ReiserFS tree goes when its volume is copied or resized.
//
// Where the blocks of both volumes coincide, those stay that the destination can leave where they are. The others go,
// in their order, to the destination's places that are left.
#pragma once

#include <optional>

#include "resizer/framework/bitmap.h"
#include "resizer/reiserfs/geometry.h"

namespace resizer::Reiser {

class BlockMap {
 public:
  /// used: the source's tree; it outlives the map. shift: what a block that stays has added to its number. Without it
  /// none stays.
  BlockMap(const Bitmap& used, const Geometry& destination, std::optional<std::int64_t> shift);

  // Both take a block in use.
  bool BlockIsCopied(std::uint64_t block) const;
  std::uint64_t RemapBlock(std::uint64_t block) const;
  /// The place of the n-th block that is copied, from 0.
  std::uint64_t PackIndex(std::uint64_t n) const;

  /// Of the source.
  const Bitmap& copied() const { return copied_; }
  /// Of the destination: those that the tree will have.
  Bitmap placed() const;

 private:
  const Bitmap& used_;
  const Geometry destination_;
  const std::uint64_t shift_;
  Bitmap copied_, free_;  // the latter: of the destination, before anything is copied
  std::optional<CountedBitmap> copiedRanks_, freeRanks_;
};

}  // namespace resizer::Reiser
