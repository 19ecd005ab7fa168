// Whether the indexes of a volume are trees: every block in use is sound and has one parent.
#pragma once

#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/reading/index.h"

namespace resizer::Ntfs {

/// Throws CorruptIndex. It counts the sectors of the blocks that hold a VCN other than 0, by their size.
class IndexCheck {
 public:
  IndexCheck(const FSProcessor& volume, const Geometry& geometry, SizeClasses& counters);

  void CheckIndexTree(AttributeListReader& file, const Attribute& root);
  /// Most directories have only leaves below their root. Those wait, and are read in the order of the disk.
  void FlushDeferredIndexBlocks();

 private:
  struct Deferred {
    std::uint64_t vcn, sector;
  };

  bool defer(const MasterFileTable& table, const IndexBlocks& blocks, std::uint32_t units);
  void count(const IndexBlocks& blocks);

  const FSProcessor& volume_;
  const Geometry geometry_;
  const std::uint32_t deferredSize_;  // of such a leaf, in bytes
  SizeClasses& counters_;
  std::vector<Deferred> deferred_;
};

}  // namespace resizer::Ntfs
