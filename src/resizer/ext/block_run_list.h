// Where the blocks of an ext file lie.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace resizer {

struct BlockRun {
  std::uint64_t logical = 0;   // in the file
  std::uint64_t physical = 0;  // on the volume
  std::uint32_t length = 0;
  bool isUnwritten = false;  // set aside for the file, and read as zeros

  std::uint64_t end() const { return logical + length; }
  /// What lies in [from, to) of the file; may be empty.
  BlockRun part(std::uint64_t from, std::uint64_t to) const;
  bool isContinuedBy(const BlockRun& next) const {
    return next.logical == end() && next.physical == physical + length && next.isUnwritten == isUnwritten;
  }
};

/// Runs in the order of the file, holes left out.
class BlockRunList {
 public:
  /// An empty run, or one that overlaps another, is CorruptInode.
  void insert(const BlockRun& run);
  /// Lengthens the last run where it can. Block 0 is a hole.
  void append(std::uint64_t logical, std::uint64_t physical);
  /// The run that holds the block, else the next one; null behind the last.
  const BlockRun* find(std::uint64_t logical) const;

  std::span<const BlockRun> runs() const { return runs_; }
  std::uint64_t logicalLength() const { return runs_.empty() ? 0 : runs_.back().end(); }
  std::uint64_t mappedBlocks() const { return mappedBlocks_; }

 private:
  std::vector<BlockRun> runs_;
  std::uint64_t mappedBlocks_ = 0;
};

}  // namespace resizer
