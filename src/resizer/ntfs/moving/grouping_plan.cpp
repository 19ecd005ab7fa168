/*
 * Gives each group a cluster of the destination and settles the order of copying, so that nothing
 * is overwritten before it is read. The constructor does all of it in steps that build on each
 * other: heads, system data and groups that stay, the order of the rest, then places for these.
 * taken_ and copied_ speak of clusters of the destination, placed_ of groups, and place keeps
 * taken_, placed_ and positions_ in step. Once built, the plan is only read: remapRuns and
 * remapSector translate old places through positions_.
 */
#include "resizer/ntfs/moving/grouping_plan.h"

namespace resizer::Ntfs {

GroupingPlan::GroupingPlan(const MoveTask& task, const BlockTable& groups, Home home, const std::vector<Run>& heads)
    : ClusterPlan(task), groups_(groups), placed_(groups.size()) {
  task_.dataClusters = groups.size();
  for (const Run& head : heads) {
    for (std::uint64_t i = 0; i < head.length; ++i) heads_.push_back(groups.groupOf(head.cluster) + i);
  }
  // Comes before beginPlacing, since it may move the start of the destination and with it what a
  // cluster number means.
  const bool areAnyAtHome = home == Home::Kept && task_.overlaps() && CalculateMinShift();
  beginPlacing();
  positions_.Reset(groups.size(), taken_.size());
  for (std::size_t i = 0; i < heads_.size(); ++i) place(heads_[i], i);
  copied_.SetRange(0, heads_.size(), true);
  keepGroups(areAnyAtHome);
  InitIndexTable();
  FillBlockMap();
}

void GroupingPlan::place(std::uint64_t group, std::uint64_t position) {
  take({position, 1});
  positions_.Set(group, position);
  placed_.SetRange(group, group + 1, true);
}

// Groups that stay where they are.

/// The sector of the drive at which the group lies as it is to be written, if it does within the destination.
std::optional<std::uint64_t> GroupingPlan::GroupHomePosition(std::uint64_t group) const {
  if (!groups_.isPlain(group)) return std::nullopt;
  std::optional<std::uint64_t> first;
  for (std::uint32_t i = 0; i < groups_.groupSize(); ++i) {
    const std::uint64_t cluster = groups_.slot(group, i);
    if (cluster == BlockTable::zeros) continue;
    // Slot i must hold cluster first + i: slots 40, zeros, 42, 43 lie at 40, while a 42 in slot 1
    // breaks the row. The test of cluster < i keeps the subtraction from wrapping.
    if (cluster < i || cluster - i != first.value_or(cluster - i)) return std::nullopt;
    first = cluster - i;
  }
  const Side& to = task_.to;
  const std::uint64_t sector = task_.from.sectorOf(first.value_or(0));
  const bool isInside =
      sector >= to.sectorOf(heads_.size()) && sector + to.geometry.clusterSectors < to.start + to.size;
  return isInside ? std::optional(sector) : std::nullopt;
}

std::optional<std::uint64_t> GroupingPlan::homeCluster(std::uint64_t group) const {
  const std::optional<std::uint64_t> sector = GroupHomePosition(group);
  const Side& to = task_.to;
  if (!sector || placed_.test(group) || (*sector - to.start) % to.geometry.clusterSectors) return std::nullopt;
  return (*sector - to.start) / to.geometry.clusterSectors;
}

/// Lets the destination begin where most groups lie on its grid. False when none would.
bool GroupingPlan::CalculateMinShift() {
  const Side& to = task_.to;
  const std::uint64_t clusterSectors = to.geometry.clusterSectors;
  // Sectors by which the start may move with the clusters still fitting. With a fixed start only
  // shift 0 is weighed.
  const std::uint64_t room = task_.fixedStart ? 0 : to.size - 1 - clusterSectors * task_.requiredClusters();
  std::vector<std::uint64_t> weights(std::min(room + 1, clusterSectors));  // of each shift
  for (std::uint64_t group = 0; group < groups_.size(); ++group) {
    const std::optional<std::uint64_t> sector = GroupHomePosition(group);
    // With clusters of 8 sectors, a start at 100 and a group at 107, a shift of 7 puts the group
    // on the grid.
    const std::uint64_t shift = (sector.value_or(0) - to.start) % clusterSectors;
    if (!sector || shift >= weights.size()) continue;
    for (std::uint32_t i = 0; i < groups_.groupSize(); ++i)
      weights[shift] += groups_.slot(group, i) != BlockTable::zeros;
  }
  const auto best = std::ranges::max_element(weights);
  task_.shift(static_cast<std::uint64_t>(best - weights.begin()));
  return *best != 0;
}

void GroupingPlan::keepGroups(bool areAnyAtHome) {
  const std::uint64_t count = areAnyAtHome ? groups_.size() : 0;
  Bitmap homes(taken_.size());
  for (std::uint64_t group = 0; group < count; ++group) {
    if (const auto cluster = homeCluster(group)) homes.SetRange(*cluster, *cluster + 1, true);
  }
  // System data chooses first but sees all homes; a group whose home it takes is copied instead.
  placeSystemData(homes);
  // Two that are partly empty may have the same home.
  for (std::uint64_t group = 0; group < count; ++group) {
    if (const auto cluster = homeCluster(group); cluster && !taken_.test(*cluster)) place(group, *cluster);
  }
}

/// In one piece, at the first place that drives out the fewest groups.
void GroupingPlan::placeSystemData(const Bitmap& homes) {
  const std::uint64_t length = task_.systemClusters();
  std::uint64_t best = heads_.size(), inside = homes.CountSet(best, best + length), fewest = inside;
  for (std::uint64_t first = best + 1; fewest != 0 && first + length <= homes.size(); ++first) {
    // The window slides by one: from 5..7 to 6..8 it gains cluster 8 and loses 5.
    inside = inside + homes.test(first + length - 1) - homes.test(first - 1);
    if (inside < fewest) std::tie(best, fewest) = std::pair(first, inside);
  }
  takeForSystemData({best, length});
}

// Groups that are copied.

/// By their lowest cluster, counted from where the destination begins on the source. A unit's groups stay together.
void GroupingPlan::InitIndexTable() {
  const Side &from = task_.from, &to = task_.to;
  const std::uint64_t clusters = from.geometry.clusterCount;
  const std::uint64_t origin =
      task_.overlaps() && to.start > from.start ? (to.start - from.start) / from.geometry.clusterSectors : 0;
  const auto forEachUnit = [&](const auto& visit) {
    for (std::uint64_t first = 0, end = 0; first < groups_.size(); first = end) {
      std::uint64_t key = clusters;
      do {
        for (std::uint32_t i = 0; i < groups_.groupSize(); ++i) {
          const std::uint64_t cluster = groups_.slot(end, i);
          // Clusters before the origin go behind the others: of 100 with the origin at 30, cluster
          // 30 gets key 0, 99 gets 69 and 5 gets 75.
          if (cluster != BlockTable::zeros) key = std::min(key, cluster - origin + (cluster < origin ? clusters : 0));
        }
      } while (++end < groups_.size() && groups_.continuesUnit(end));
      if (!placed_.test(first)) visit(first, key);
    }
  };
  // No two have the same key, so a bitmap sorts them.
  Bitmap keys(clusters);
  forEachUnit([&](std::uint64_t, std::uint64_t key) { keys.SetRange(key, key + 1, true); });
  const CountedBitmap ranks(keys);
  NumberArray units;
  units.Reset(keys.CountSet(), groups_.size());
  // The number of keys below a unit's own is its rank, so this second pass drops each unit into
  // its sorted slot.
  forEachUnit([&](std::uint64_t first, std::uint64_t key) { units.Set(ranks.CountSet(0, key), first); });

  order_.Reset(groups_.size() - placed_.CountSet(), groups_.size());
  for (std::uint64_t i = 0, turn = 0; i < units.size(); ++i) {
    std::uint64_t group = units.Get(i);
    do {
      order_.Set(turn++, group);
    } while (++group < groups_.size() && groups_.continuesUnit(group));
  }
}

/// The clusters of the destination in which the group's data lies now.
void GroupingPlan::forEachPositionRead(std::uint64_t group, const std::function<void(std::uint64_t)>& visit) const {
  if (!task_.overlaps()) return;
  const Side &from = task_.from, &to = task_.to;
  for (std::uint32_t i = 0; i < groups_.groupSize(); ++i) {
    const std::uint64_t cluster = groups_.slot(group, i);
    if (cluster == BlockTable::zeros) continue;
    // A source cluster is smaller than one of the destination, so its first and last sector find
    // all it touches, at most two. Both may name the same one.
    for (const std::uint64_t sector : {from.sectorOf(cluster), from.sectorOf(cluster + 1) - 1}) {
      if (sector >= to.start && sector < to.clustersEnd()) visit((sector - to.start) / to.geometry.clusterSectors);
    }
  }
}

/// For each cluster of the destination: how many groups must be read before it may be written.
NumberArray GroupingPlan::BuildReadBarrier() const {
  NumberArray barrier;
  barrier.Reset(task_.overlaps() ? taken_.size() : 0, order_.size());
  for (std::uint64_t turn = 0; turn < order_.size(); ++turn) {
    // Later turns overwrite earlier ones, so the last reader stays: read in turns 2 and 5 gives 6.
    // 0 means that no group in order_ is read from there.
    forEachPositionRead(order_.Get(turn), [&](std::uint64_t position) { barrier.Set(position, turn + 1); });
  }
  return barrier;
}

void GroupingPlan::FillBlockMap() {
  const NumberArray barrier = BuildReadBarrier();
  Bitmap closed = taken_;
  for (std::uint64_t position = 0; position < barrier.size(); ++position) {
    if (barrier.Get(position)) closed.SetRange(position, position + 1, true);
  }
  std::uint64_t lowest = 0;  // all before it are closed
  const auto read = [&](std::uint64_t turn, Bitmap& positions) {
    std::uint64_t opened = 0;
    forEachPositionRead(order_.Get(turn), [&](std::uint64_t position) {
      // Opens a cluster only with its last reader; the test of positions keeps one that is visited
      // twice from counting twice.
      if (barrier.Get(position) != turn + 1 || taken_.test(position) || !positions.test(position)) return;
      positions.SetRange(position, position + 1, false);
      lowest = std::min(lowest, position);
      ++opened;
    });
    return opened;
  };

  // A rehearsal tells how many groups are ever read that have no place yet. Some more keep files in long pieces.
  constexpr std::uint64_t slack = 2 << 20;
  Bitmap rehearsed = closed;
  for (std::uint64_t turn = 0, open = closed.size() - closed.CountSet(); turn < order_.size(); ++turn) {
    open += read(turn, rehearsed);
    // After 10 groups read with 7 clusters open so far, 3 have to wait in memory; the worst turn
    // decides.
    readAhead_ = std::max(readAhead_, turn + 1 - std::min(open, turn + 1));
  }
  if (task_.overlaps()) readAhead_ += slack / task_.to.geometry.clusterSize();

  // Each group gets its place as if readAhead_ more had been read behind it, which is what
  // CopyGrowModeData waits for before it writes.
  for (std::uint64_t turn = 0, readTurns = 0, next = 0; turn < order_.size(); ++turn, ++next) {
    while (readTurns < std::min(order_.size(), turn + 1 + readAhead_)) read(readTurns++, closed);
    // Goes on behind the last place to keep neighbours together, and jumps to the lowest open
    // cluster only when that one is closed.
    if (next == closed.size() || closed.test(next)) next = lowest = closed.FindNthClear(lowest, 0);
    if (next >= closed.size()) throw internalError("not enough blocks while filling block map");
    closed.SetRange(next, next + 1, true);
    copied_.SetRange(next, next + 1, true);
    place(order_.Get(turn), next);
  }
}

// The map.

std::vector<Run> GroupingPlan::remapRuns(const std::vector<Run>& runs) const {
  const std::uint64_t size = groups_.groupSize();
  std::vector<Run> mapped;
  std::uint64_t vcn = 0, done = 0;  // of the source and of the destination
  const auto leaveHoleUpTo = [&](std::uint64_t end) {
    if (end > done) appendRun(mapped, {Run::hole, end - std::exchange(done, end)});
  };
  for (const Run& run : runs) {
    if (!run.isHole()) {
      // Rounds down, as a group that is only partly hole still takes a cluster. With groups of 4,
      // a hole of 6 and a run of 3 become one hole and two clusters, the second found from the
      // run's third cluster.
      leaveHoleUpTo(vcn / size);
      for (; done * size < vcn + run.length; ++done) {
        std::uint64_t group = groups_.groupOf(run.cluster + std::max(done * size, vcn) - vcn);
        appendRun(mapped, {positions_.Get(group), 1});
        // Blank groups that continue a unit are room for what gets unpacked; counting them in done
        // shortens the hole that follows.
        for (; ++group < groups_.size() && groups_.continuesUnit(group) && groups_.isBlank(group); ++done) {
          appendRun(mapped, {positions_.Get(group), 1});
        }
      }
    }
    vcn += run.length;
  }
  leaveHoleUpTo(divideUp(vcn, size));
  return mapped;
}

std::uint64_t GroupingPlan::remapSector(std::uint64_t sector) const {
  const std::uint64_t slotSectors = task_.from.geometry.clusterSectors, size = groups_.groupSize();
  for (std::uint64_t group = 0; group < groups_.size(); ++group) {
    for (std::uint32_t i = 0; i < size; ++i) {
      if (groups_.slot(group, i) != sector / slotSectors) continue;
      // With 8 sectors a slot and 4 slots a group, sector 83 is offset 3 of cluster 10; in slot 2
      // of position 6 it becomes (24 + 2) * 8 + 3 = 211.
      return (positions_.Get(group) * size + i) * slotSectors + sector % slotSectors;
    }
  }
  throw internalError("free block in NTFSProcessor::RemapBlock");
}

}  // namespace resizer::Ntfs
