/*
 * Walks one region in stretches that begin at the added starts, and offers candidates from them up
 * to the next usual place.
 */
#include "app/recovery/close_look.h"

#include <algorithm>

CloseLook::CloseLook(const SearchRegion& region, const resizer::SearchState& search)
    : regionEnd_(region.first + region.count), starts_{region.first}, next_(region.first) {
  state_.cancelFlag = search.cancelFlag;
  state_.notes = search.notes;
}

bool CloseLook::isDue(const Fdisk::SimpleDisk& disk, std::uint64_t usualPlace) {
  const std::uint64_t length = bytesPassedInSilence((disk.lastSector() + 1) * disk.sectorSize()) / disk.sectorSize();
  // A further stretch opens only when the last is used up. As pass() never goes back, overlapping
  // stretches aren't searched twice.
  while (next_ >= end_ && !starts_.empty() && *starts_.begin() <= usualPlace) {
    const std::uint64_t start = starts_.extract(starts_.begin()).value();
    pass(start);
    end_ = std::min(start + length, regionEnd_);
  }
  return next_ < std::min(end_, usualPlace);
}

std::optional<std::uint64_t> CloseLook::nextCandidate(Fdisk::SimpleDisk& disk, std::uint64_t usualPlace) {
  // Needs a true answer from isDue(): then next_ is below both limits, and subtracting 1 can't
  // wrap.
  const std::uint64_t last = std::min(end_, usualPlace) - 1;
  const std::optional<std::uint64_t> candidate = resizer::nextCandidate(disk, next_, last, state_);
  if (state_.isCanceled()) return std::nullopt;  // the same places have their turn when the search goes on
  next_ = candidate.value_or(last) + 1;
  return candidate;
}
