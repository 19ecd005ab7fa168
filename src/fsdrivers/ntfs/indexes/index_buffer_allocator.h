// Says which blocks of an index are in use.
#pragma once

#include "fsdrivers/ntfs/attributes/attribute.h"

namespace ntfs {

/// Blocks are known by their VCN here, which is a multiple of the index's unit.
class IndexBufferAllocator final : public Bitmap {
 public:
  IndexBufferAllocator(AttributeRef attribute, std::uint64_t blocks, std::uint32_t unit)
      : Bitmap(std::move(attribute), blocks), blocks_(blocks), unit_(unit) {}

  /// The lowest free block behind so many other free ones. All behind the index's end count as free. Marks nothing.
  std::uint64_t FindFreeBlock(std::uint64_t skipped) {
    std::uint64_t found = 0, last = 0;
    for (const BitRun& run : Allocate(skipped + 1, {.write = false})) {
      found += run.count;
      last = run.first + run.count - 1;
    }
    return (found > skipped ? last : blocks_ + skipped - found) * unit_;
  }
  void MarkBlock(std::uint64_t vcn) { MarkUsed(vcn / unit_); }
  void FreeBlock(std::uint64_t vcn) { Free(vcn / unit_, 1); }

 private:
  const std::uint64_t blocks_;
  const std::uint32_t unit_;
};

}  // namespace ntfs
