#include "resizer/ext/block_run_list.h"

#include <limits>

#include "resizer/errors.h"

namespace resizer {

BlockRun BlockRun::part(std::uint64_t from, std::uint64_t to) const {
  from = std::clamp(from, logical, end());
  to = std::clamp(to, from, end());
  return {from, physical + (from - logical), static_cast<std::uint32_t>(to - from), isUnwritten};
}

void BlockRunList::insert(const BlockRun& run) {
  const auto next = std::ranges::upper_bound(runs_, run.logical, {}, &BlockRun::end);
  if (run.length == 0 || (next != runs_.end() && next->logical < run.end())) throw CorruptInode();
  runs_.insert(next, run);
  mappedBlocks_ += run.length;
}

void BlockRunList::append(std::uint64_t logical, std::uint64_t physical) {
  if (physical == 0) return;
  const BlockRun block{logical, physical, 1};
  if (runs_.empty() || !runs_.back().isContinuedBy(block) ||
      runs_.back().length == std::numeric_limits<std::uint32_t>::max()) {
    return insert(block);
  }
  ++runs_.back().length;
  ++mappedBlocks_;
}

const BlockRun* BlockRunList::find(std::uint64_t logical) const {
  const auto found = std::ranges::upper_bound(runs_, logical, {}, &BlockRun::end);
  return found == runs_.end() ? nullptr : &*found;
}

}  // namespace resizer
