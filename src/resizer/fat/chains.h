// The file allocation table in memory: which clusters are used, and which of them follows which.
//
// A cluster's *position* is its number less 2, its *rank* its place among the used ones. Links are kept by rank,
// as most lead to the next one.
#pragma once

#include <optional>

#include "resizer/fat/run_array.h"
#include "resizer/fat/table.h"

namespace resizer::Fat {

class Chains {
 public:
  /// A rank, or one of these.
  using Link = std::int64_t;
  static constexpr Link unusable = -3, bad = -2, end = -1;

  Chains() = default;
  Chains(const Chains&) = delete;
  Chains& operator=(const Chains&) = delete;

  /// A link that leaves the volume or leads to a free cluster becomes unusable.
  void LoadFAT(Table& table);
  /// Whether another copy means the same, though its marks may have other values.
  bool agreesWith(Table& copy) const;
  /// Takes these positions as used, all with unusable links.
  void reset(Bitmap used);
  /// Writes a whole copy. What is unusable becomes a bad cluster.
  void WriteFAT(FSProcessor& volume, const Geometry& geometry, std::uint32_t copy) const;

  const Bitmap& used() const { return used_; }
  std::uint64_t size() const { return links_.size(); }
  /// Of a free position: that of the next used one.
  std::uint64_t rankOf(std::uint64_t position) const { return ranks_->CountSet(0, position); }
  std::uint64_t positionOf(std::uint64_t rank) const { return ranks_->FindNthSet(0, rank, used_.size()); }
  Link next(std::uint64_t rank) const { return links_[rank]; }
  void setNext(std::uint64_t rank, Link link) { links_.set(rank, link); }

 private:
  Link linkOf(std::uint32_t entry) const;
  std::uint32_t entryOf(std::uint64_t rank, std::uint64_t position) const;

  Bitmap used_;
  std::optional<CountedBitmap> ranks_;
  RunArray links_;
};

}  // namespace resizer::Fat
