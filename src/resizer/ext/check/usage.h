// Which blocks and inodes of an ext volume are in use, and for what: the full check's result.
#pragma once

#include <algorithm>

#include "resizer/ext/check/sparse_counter.h"

namespace resizer::Ext {

/// What is set in either of two bitmaps of one size.
class BitmapUnion {
 public:
  BitmapUnion(const Bitmap& one, const Bitmap& other) : one_(one), other_(other) {}

  bool test(std::uint64_t bit) const { return one_.test(bit) || other_.test(bit); }
  std::uint64_t wordFrom(std::uint64_t bit) const { return one_.wordFrom(bit) | other_.wordFrom(bit); }
  std::uint64_t CountSet(std::uint64_t first, std::uint64_t last) const {
    std::uint64_t count = 0;
    for (last = std::min(last, one_.size()); first < last; first += 64) {
      count +=
          static_cast<unsigned>(std::popcount(wordFrom(first) << (64 - std::min<std::uint64_t>(64, last - first))));
    }
    return count;
  }

 private:
  const Bitmap &one_, &other_;
};

struct Usage {
  BitmapUnion blocks() const { return {plain, fixup}; }
  bool isFolderBlock(std::uint64_t block) const { return plain.test(block) && fixup.test(block); }

  bool isOrphanToDelete(std::uint32_t index) const { return std::ranges::binary_search(orphansToDelete, index); }
  bool isOrphanToTruncate(std::uint32_t index) const { return std::ranges::binary_search(orphansToTruncate, index); }

  Bitmap plain;     // metadata, and the data of all files
  Bitmap fixup;     // what holds numbers of blocks or inodes: the blocks of maps, and once more those of folders
  Bitmap indirect;  // on a volume with extents: the blocks of maps that are no trees. Empty when there are none.
  Bitmap inodes;    // in use; with a filter, those to keep
  bool isFiltered = false, isChecked = false;

  /// Files that were open when they were deleted or cut short, and the volume was never unmounted. Ascending.
  std::vector<std::uint32_t> orphansToDelete, orphansToTruncate;
  /// By block, from the inodes in use.
  SparseCounter attributeReferences;

  // What the inodes that don't stay take with them.
  SparseCounter linksToDrop;
  std::map<std::uint64_t, std::uint32_t> attributeReferencesToDrop;
};

}  // namespace resizer::Ext
