/*
 * Chooses the disks, and how much of each, for a new volume. An Allocator first collects
 * candidates with their free space, then marks some of them and replaces their amounts by the
 * shares they give, and markedToRequests turns the marked ones into requests. Stalled disks are
 * tried only after the others have failed, on copies of the group in which they have been brought
 * back. An empty result means failure throughout, so it has to be tested before use.
 */
#include "fdisk/ldm/group/allocation.h"

#include <algorithm>
#include <numeric>
#include <tuple>

#include "common/rounding.h"

namespace Fdisk::Ldm {

namespace {

std::uint64_t sumOf(const SpaceCandidates& candidates) {
  // The type of the start value is that of the sum, so a plain 0 would add up in an int.
  return std::accumulate(candidates.begin(), candidates.end(), std::uint64_t{0},
                         [](std::uint64_t sum, const SpaceCandidate& candidate) { return sum + candidate.amount; });
}

enum class Order { first, smallest, largest };

/// An unselected one that holds so much. Null when there is none.
SpaceCandidate* find(SpaceCandidates& candidates, std::uint64_t size, Order order) {
  // Equal amounts leave the earlier candidate in place, as both comparisons are strict. With
  // Order::first neither applies, and the first that fits stays.
  SpaceCandidate* best = nullptr;
  for (SpaceCandidate& candidate : candidates) {
    if (candidate.selected || candidate.amount < size) continue;
    const bool isBetter = !best || (order == Order::smallest && candidate.amount < best->amount) ||
                          (order == Order::largest && candidate.amount > best->amount);
    if (isBetter) best = &candidate;
  }
  return best;
}

// From here on the amount is what the request takes, no longer what the disk has free. That does
// no harm to later searches, because find passes over selected ones.
void select(SpaceCandidate& candidate, std::uint64_t amount) {
  candidate.selected = true;
  candidate.amount = amount;
}

/// Chooses for one request, from the disks of one group.
class Allocator {
 public:
  // Keeps references to the group and the request, so both must outlive it. It serves for one
  // choice: a second would add the same candidates again.
  Allocator(const LdmDiskGroup& group, const VolumeRequest& request, std::uint32_t strategy)
      : group_(group),
        request_(request),
        strategy_(strategy),
        fit_(strategy & bestFit ? Order::smallest : Order::first) {}

  /// Empty when no disks suit the request.
  SpaceRequests choose() {
    // The comma runs the collecting first and answers with what the choosing returns. The minimum
    // given to takeDisks is the whole size where one disk must hold a full copy, and 1 where the
    // volume may be divided.
    const bool isDone = [&] {
      switch (request_.type) {
        case LdmVolType::SingleExtent:
          return takeExtents(), chooseCopies(1);
        case LdmVolType::Simple:
          return takeDisks(request_.size), chooseCopies(1);
        case LdmVolType::Spanned:
          return takeDisks(1), chooseSpanned();
        case LdmVolType::Striped:
          return takeDisks(1), chooseStripe({2, count(), 0}, 0);
        case LdmVolType::Mirrored:
          // One more than the mirrors, since the first copy counts too. Widened before the
          // addition, so that it can't wrap around at 32 bits.
          return takeDisks(request_.size), chooseCopies(std::uint64_t{request_.mirrors} + 1);
        case LdmVolType::Raid5:
        case LdmVolType::OlderRaid5:
          return takeDisks(1), chooseStripe({3, count(), 1}, 0);
        case LdmVolType::MirroredStripes:
          return takeDisks(1), chooseMirroredStripes(std::uint64_t{request_.mirrors} + 1);
        default:
          return false;
      }
    }();
    return isDone ? markedToRequests(candidates_) : SpaceRequests();
  }

 private:
  std::uint32_t count() const { return static_cast<std::uint32_t>(candidates_.size()); }

  /// A stalled disk may have volumes that its group doesn't know.
  static bool isEligible(const LdmDisk& disk) {
    return disk.diskRid != 0 && (disk.diskType == LdmDiskType::Dynamic || disk.diskType == LdmDiskType::Foreign);
  }

  void takeDisks(std::uint64_t leastFree) {
    for (const LdmDisk& disk : group_.disks) {
      // A disk that isn't eligible counts as full and is dropped by the next line.
      const std::uint64_t free = isEligible(disk) ? totalFreeSpace(group_.GetLdmFreeSpaces(disk)) : 0;
      if (free != 0 && free >= leastFree) candidates_.push_back({disk.diskRid, free});
    }
  }
  // Here a candidate is one free extent, so that a disk may appear several times.
  void takeExtents() {
    for (const LdmDisk& disk : group_.disks) {
      if (!isEligible(disk)) continue;
      for (const Extent& extent : group_.GetLdmFreeSpaces(disk)) {
        if (extent.size >= request_.size) candidates_.push_back({disk.diskRid, extent.size});
      }
    }
  }

  bool chooseCopies(std::uint64_t copies) {
    if (copies > count()) return false;
    // Never null: each candidate was collected for holding the whole size, and there are at least
    // as many as copies.
    for (std::uint64_t i = 0; i < copies; ++i) select(*find(candidates_, request_.size, fit_), request_.size);
    // Plexes are numbered in the order of the candidates, not of their selection. With 500, 100
    // and 300 free, bestFit and two copies of 100, the second disk is chosen first and gets plex
    // 0, the third gets plex 1.
    std::uint32_t plex = 0;
    for (SpaceCandidate& candidate : candidates_) {
      if (candidate.selected) candidate.plexNumber = plex++;
    }
    return true;
  }

  bool chooseSpanned() {
    if (count() < 2 || sumOf(candidates_) < request_.size) return false;
    if (strategy_ & spread) return spreadOver();
    std::uint64_t rest = request_.size;
    // Uses up the largest disks until one can hold the rest. For a size of 100 and 50, 30 and 40
    // free, it takes 50 and 40, and the last disk gives 10. The sum tested above ensures that find
    // has a candidate left.
    for (SpaceCandidate* next; (next = find(candidates_, 0, Order::largest))->amount < rest;) {
      rest -= next->amount;
      select(*next, next->amount);
    }
    select(*find(candidates_, rest, fit_), rest);
    // A spanned volume names two disks, even if it needs only one.
    if (std::ranges::count_if(candidates_, &SpaceCandidate::selected) == 1) {
      select(*find(candidates_, 0, Order::largest), 0);
    }
    return true;
  }

  /// In equal shares, as far as the disks hold them.
  bool spreadOver() {
    std::uint64_t rest = request_.size;
    for (std::uint64_t disks = count(); disks != 0 && rest != 0; --disks) {
      SpaceCandidate& next = *find(candidates_, 0, Order::smallest);
      select(next, std::min(next.amount, rest / disks + rest % disks));
      rest -= next.amount;
    }
    return rest == 0;
  }

  // The marks come from chooseStripeColumns, which leaves the amounts alone. Here each marked disk
  // gets the same amount, and its column number in the order of the candidates, from 0 in each
  // plex.
  bool chooseStripe(StripeWidths widths, std::uint32_t plex) {
    const std::optional<std::uint64_t> column =
        chooseStripeColumns(candidates_, request_.size, request_.stripeSize, widths, strategy_);
    if (!column) return false;
    std::uint32_t number = 0;
    for (SpaceCandidate& candidate : candidates_) {
      if (!candidate.selected) continue;
      candidate.amount = *column;
      candidate.plexNumber = plex;
      candidate.column = number++;
    }
    return true;
  }

  /// Of all the widths that so many equal plexes may have, the first that the disks hold.
  bool chooseMirroredStripes(std::uint64_t plexes) {
    // A copy, since every try overwrites candidates_ and the next must begin with all disks again.
    const SpaceCandidates all = candidates_;
    // Each plex needs two columns at least. Dividing the sum avoids a product of size and plexes
    // that might overflow.
    if (2 * plexes > all.size() || request_.size > sumOf(all) / plexes) return false;
    StripeWidths widths{2, static_cast<std::uint32_t>(all.size() / plexes)};
    // Narrows the range from the end where the search begins: from the widest with spread, else
    // from the narrowest. Seven disks for two plexes allow widths of 2 and 3.
    while (widths.least <= widths.most) {
      if (fillPlexes(all, plexes, widths)) return true;
      if (strategy_ & spread) {
        --widths.most;
      } else {
        ++widths.least;
      }
    }
    return false;
  }

  // Fills one plex after the other from the disks that the earlier ones left, so that no candidate
  // serves two of them.
  bool fillPlexes(const SpaceCandidates& all, std::uint64_t plexes, StripeWidths widths) {
    SpaceCandidates chosen, left = all;
    for (std::uint32_t plex = 0; plex < plexes; ++plex) {
      candidates_ = std::move(left);
      if (!chooseStripe(widths, plex)) return false;
      left.clear();
      for (const SpaceCandidate& candidate : candidates_) (candidate.selected ? chosen : left).push_back(candidate);
      // Binds the later plexes to the width of the first: with 3 disks chosen after plex 0 it is 3
      // / 1, and after plex 1 it is 6 / 2.
      widths.least = widths.most = static_cast<std::uint32_t>(chosen.size() / (plex + 1));
    }
    candidates_ = std::move(chosen);
    return true;
  }

  const LdmDiskGroup& group_;
  const VolumeRequest& request_;
  std::uint32_t strategy_;
  Order fit_;
  SpaceCandidates candidates_;
};

/// The group with these stalled disks, as far as they can come back, and the volumes that only they know.
LdmDiskGroup withDisksBack(LdmDiskGroup group, const std::vector<std::uint64_t>& diskRids) {
  // A disk that can't come back is no reason to stop, so the error is dropped. The group is a
  // copy, and the caller's stays as it was.
  for (const std::uint64_t rid : diskRids) std::ignore = reactivateStalledDisk(group, rid);
  return group;
}

/// With no more stalled disks than it takes.
SpaceRequests allocateOnStalledDisks(const LdmDiskGroup& group, const VolumeRequest& request, std::uint32_t strategy) {
  std::vector<std::uint64_t> stalled;
  for (const LdmDisk& disk : group.disks) {
    // One whose own database can't be read may have more volumes than anybody knows.
    const bool isKnown = disk.dbState != LdmDbState::Invalid;
    if (disk.diskType == LdmDiskType::Stalled && isKnown) stalled.push_back(disk.diskRid);
  }
  SpaceRequests chosen = autoAllocateSpace(withDisksBack(group, stalled), request, strategy);
  // Leaves out one disk at a time and keeps the shorter list if it still suffices. If only B of A,
  // B and C is needed, A goes, B stays and i moves on, then C goes. After a removal i already
  // points to the next disk.
  for (std::size_t i = 0; i < stalled.size() && !chosen.empty();) {
    std::vector<std::uint64_t> fewer = stalled;
    fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(i));
    SpaceRequests other = autoAllocateSpace(withDisksBack(group, fewer), request, strategy);
    if (other.empty()) {
      ++i;
    } else {
      stalled = std::move(fewer);
      chosen = std::move(other);
    }
  }
  return chosen;
}

}  // namespace

std::optional<std::uint64_t> chooseStripeColumns(SpaceCandidates& candidates, std::uint64_t total,
                                                 std::uint32_t granularity, StripeWidths widths,
                                                 std::uint32_t strategy) {
  for (std::uint32_t tried = 0; widths.least != 0 && widths.least + tried <= widths.most; ++tried) {
    const std::uint32_t width = strategy & spread ? widths.most - tried : widths.least + tried;
    // Either would make the row 0 or less, and the division below needs a positive one.
    if (width <= widths.parity || granularity == 0) break;
    // What one row holds of data, without parity. For a total of 1000, a granularity of 128 and 3
    // columns with 1 for parity, the row is 256, and 4 rows make a column of 512.
    const std::uint64_t row = std::uint64_t{width - widths.parity} * granularity;
    const std::uint64_t column = granularity * Common::divideUp(total, row);
    // Sets every mark anew, so that nothing is left of a width tried before.
    for (SpaceCandidate& candidate : candidates) candidate.selected = candidate.amount >= column;
    auto selected = static_cast<std::uint32_t>(std::ranges::count_if(candidates, &SpaceCandidate::selected));
    if (selected < width) continue;
    // Takes away marks from the back, so the first disks stay. With bestFit the largest goes
    // instead: of 600, 900, 700 and 800 for three columns, 900 is dropped, otherwise 800.
    for (; selected > width; --selected) {
      auto superfluous = candidates.rend();
      for (auto candidate = candidates.rbegin(); candidate != candidates.rend(); ++candidate) {
        if (!candidate->selected) continue;
        const bool isFirst = superfluous == candidates.rend();
        if (isFirst || (strategy & bestFit && candidate->amount > superfluous->amount)) superfluous = candidate;
      }
      superfluous->selected = false;
    }
    return column;
  }
  // The last width tried may have left marks, which markedToRequests would take for a choice.
  for (SpaceCandidate& candidate : candidates) candidate.selected = false;
  return widths.least == 0 ? std::optional<std::uint64_t>(0) : std::nullopt;
}

SpaceRequests markedToRequests(const SpaceCandidates& candidates) {
  SpaceRequests requests;
  for (const SpaceCandidate& candidate : candidates) {
    if (!candidate.selected) continue;
    requests.push_back({.diskRid = candidate.diskRid,
                        .size = candidate.amount,
                        .plexNumber = candidate.plexNumber,
                        .column = candidate.column});
  }
  return requests;
}

SpaceRequests autoAllocateSpace(const LdmDiskGroup& group, const VolumeRequest& request, std::uint32_t strategy) {
  return request.size == 0 ? SpaceRequests() : Allocator(group, request, strategy).choose();
}

Common::Error allocateSpaceRequests(const LdmDiskGroup& group, VolumeRequest& request, std::uint32_t strategy) {
  // Space that the caller has already chosen is kept, and only the check at the end applies to it.
  if (request.space.empty()) request.space = autoAllocateSpace(group, request, strategy);
  if (request.space.empty()) {
    request.space = allocateOnStalledDisks(group, request, strategy);
    request.reactivatesDisks = true;
  }
  const auto namesDisk = [](const SpaceRequest& part) { return part.diskRid != 0; };
  // all_of is true for an empty list, so emptiness needs its own test.
  const bool isComplete = !request.space.empty() && std::ranges::all_of(request.space, namesDisk);
  return isComplete ? Common::Error() : ldmError(ErrorCode::ldmNoSuitableDisks);
}

}  // namespace Fdisk::Ldm
