// Where the clusters of a value lie: all of them, however many records it takes to say so.
#pragma once

#include "fsdrivers/ntfs/bitmap.h"
#include "resizer/ntfs/runlist.h"

namespace ntfs {

struct Run : disk::Run {
  std::uint64_t vcn = 0;  // where it begins in the value

  std::uint64_t endVcn() const { return vcn + length; }
  /// The part of it from a cluster of the value on.
  Run from(std::uint64_t start) const { return {{isHole() ? hole : cluster + (start - vcn), endVcn() - start}, start}; }
};

/// Without gaps, from the value's first cluster on.
class RunList {
 public:
  using Iterator = std::vector<Run>::const_iterator;

  static RunList FromExtents(const std::vector<BitRun>& extents);

  Iterator begin() const { return runs_.begin(); }
  Iterator end() const { return runs_.end(); }
  bool empty() const { return runs_.empty(); }
  const Run& back() const { return runs_.back(); }
  std::uint64_t EndVcn() const { return empty() ? 0 : back().endVcn(); }
  /// end() when no run holds that cluster of the value.
  Iterator Find(std::uint64_t vcn) const;

  /// Adds the runs that one piece of an attribute stores, which must end at endVcn.
  void Decode(Common::ByteView pairs, std::uint64_t endVcn, std::uint64_t clusterCount);
  /// Appends to bytes what a piece stores for this stretch of the value.
  void Encode(Bytes& bytes, std::uint64_t firstVcn, std::uint64_t endVcn) const;
  /// Of those bytes, with the one that ends them.
  std::size_t EncodedSize(std::uint64_t firstVcn, std::uint64_t endVcn) const;
  /// Where a piece from firstVcn on must end, when it has room for so many bytes of runs.
  std::uint64_t EndOfFitting(std::uint64_t firstVcn, std::size_t room) const;

  void Append(const disk::Run& run);
  void AppendRange(const RunList& more);
  RunList WithRun(const disk::Run& run) const;
  /// Keeps the runs before that cluster of the value, and answers the others.
  RunList SplitAt(std::uint64_t vcn);
  /// Puts these clusters in the place of as many, which it answers.
  RunList Replace(std::uint64_t vcn, const RunList& clusters);
  void FreeClusters(FileSystemDriver& driver);

 private:
  std::vector<Run> runs_;
};

}  // namespace ntfs
