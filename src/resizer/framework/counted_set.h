// Sets of positions that are given by a rule, and answer how many members lie below a position and which is the n-th.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

namespace resizer {

/// Positions outside [from, to) are never members.
struct PredicateSet {
  static constexpr std::uint64_t notFound = ~std::uint64_t{0};

  /// Tests 64 positions at once: bit i answers for position + i.
  std::function<std::uint64_t(std::uint64_t position)> test;
  std::uint64_t from = 0, to = 0;

  /// The same within the set's range, for a position from its start on.
  std::uint64_t membersFrom(std::uint64_t position) const;
};

// Both test each position of [first, last).
std::uint64_t ScanCount(const PredicateSet& set, std::uint64_t first, std::uint64_t last);
/// n counts from 0.
std::uint64_t ScanFind(const PredicateSet& set, std::uint64_t first, std::uint64_t n, std::uint64_t last);

/// Answers as the scans do, from an index. What the set's rule looks at doesn't change meanwhile.
class CountedSet {
 public:
  explicit CountedSet(PredicateSet set);

  std::uint64_t size() const { return prefix_.back(); }
  bool contains(std::uint64_t position) const { return membersFrom(position) & 1; }
  /// Bit i answers for position + i.
  std::uint64_t membersFrom(std::uint64_t position) const;

  std::uint64_t Count(std::uint64_t first, std::uint64_t last) const;
  std::uint64_t Find(std::uint64_t first, std::uint64_t n, std::uint64_t last = PredicateSet::notFound) const;
  /// How many members follow one another from this position on, up to a limit.
  std::uint64_t runFrom(std::uint64_t position, std::uint64_t most) const;

 private:
  static constexpr std::uint64_t chunkSize = 128;

  std::uint64_t countBelow(std::uint64_t position) const;

  PredicateSet set_;
  std::vector<std::uint64_t> prefix_;  // the members in front of each chunk, and all of them
};

}  // namespace resizer
