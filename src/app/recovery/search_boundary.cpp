/*
 * Yields the sectors at which a search looks for partitions, in rising order. Each boundary holds
 * its own next place in sector; nextPlace gives the lowest of them, and passPlace then has to tell
 * them all that it is done.
 */
#include "app/recovery/search_boundary.h"

#include <algorithm>

#include "common/rounding.h"

VistaSearchBoundary::VistaSearchBoundary(std::uint64_t regionStart, std::uint32_t sectorSize, std::uint32_t offset)
    : SearchBoundary(0), step_((1u << 20) / sectorSize) {
  // No partition begins in the disk's first MiB at these places.
  const std::uint64_t from = std::max<std::uint64_t>(regionStart, offset + 1) - offset;
  // With sectors of 512 bytes and a region from 0, offset 7 gives 2055. A region that starts at
  // 2055 gives it, too.
  sector = Common::roundUp(from, step_) + offset;
}

ChsSearchBoundary::ChsSearchBoundary(std::uint64_t regionStart, std::uint32_t sectorsPerTrack, std::uint32_t heads)
    : SearchBoundary(0), track_(sectorsPerTrack), cylinder_(std::uint64_t{sectorsPerTrack} * heads) {
  if (regionStart == 0) return;
  // One sector back, so that advance can land on the region's start itself.
  sector = regionStart - 1;
  advance();
}

// Alternates between a cylinder's start and one track behind it: with 63 and 16065, 63 is followed
// by 16065 and 16128.
void ChsSearchBoundary::advance() {
  const std::uint64_t start = sector / cylinder_ * cylinder_;
  sector = sector - start >= track_ ? start + cylinder_ : start + track_;
}

SearchBoundaries completeSearchBoundaries(std::uint64_t regionStart) {
  SearchBoundaries boundaries;
  boundaries.push_back(std::make_unique<CompleteSearchBoundary>(regionStart));
  return boundaries;
}

SearchBoundaries quickSearchBoundaries(std::uint64_t regionStart, std::uint32_t sectorSize,
                                       std::uint32_t sectorsPerTrack, std::uint32_t heads) {
  SearchBoundaries boundaries;
  boundaries.push_back(std::make_unique<LbaChsSearchBoundary>(regionStart));
  const bool isUsual = sectorsPerTrack == LbaChsSearchBoundary::sectorsPerTrack && heads == LbaChsSearchBoundary::heads;
  // A zero would make advance divide by zero.
  if (!isUsual && sectorsPerTrack != 0 && heads != 0) {
    boundaries.push_back(std::make_unique<ChsSearchBoundary>(regionStart, sectorsPerTrack, heads));
  }
  if (sectorSize == 0) return boundaries;  // the disk is gone
  boundaries.push_back(std::make_unique<VistaSearchBoundary>(regionStart, sectorSize, 0));
  boundaries.push_back(std::make_unique<VistaSearchBoundary>(regionStart, sectorSize, 7));
  return boundaries;
}

std::uint64_t nextPlace(const SearchBoundaries& boundaries) {
  std::uint64_t next = ~std::uint64_t{0};
  for (const auto& boundary : boundaries) next = std::min(next, boundary->sector);
  return next;
}

void passPlace(const SearchBoundaries& boundaries, std::uint64_t place) {
  for (const auto& boundary : boundaries) boundary->pass(place);
}
