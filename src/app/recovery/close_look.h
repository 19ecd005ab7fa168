// Where a quick search looks at each sector.
#pragma once

#include <cstdint>
#include <optional>
#include <set>

#include "app/recovery/search_region.h"
#include "resizer/candidates.h"

/// A quick search would pass a partition at an unusual place, and give back what is older: the head that it left behind
/// when it was moved, or remains inside it. So it looks at each sector behind the starts and ends of all that is known.
/// One object goes with one region.
class CloseLook {
 public:
  CloseLook() = default;
  CloseLook(const SearchRegion& region, const resizer::SearchState& search);

  /// Has the stretch behind the sector looked at, as far as nobody has been there.
  void addStart(std::uint64_t sector) { starts_.insert(sector); }
  /// The search has seen all in front of the sector.
  void pass(std::uint64_t next) { next_ = std::max(next_, next); }

  /// Whether anything in front of the next usual place is left to look at. That has its turn first: what begins there
  /// may hold the rest.
  bool isDue(const Fdisk::SimpleDisk& disk, std::uint64_t usualPlace);
  /// Once it is due: the next place there at which a file system may begin.
  std::optional<std::uint64_t> nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t usualPlace);

  std::uint64_t unreadableSectors() const { return state_.unreadableSectors; }

 private:
  std::uint64_t regionEnd_ = 0;
  std::set<std::uint64_t> starts_;  // of further stretches
  std::uint64_t next_ = 0, end_ = 0;
  resizer::SearchState state_;
};
