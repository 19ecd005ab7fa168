/*
 * Packs the used units of the source, each as large as a cluster of the destination, around a
 * window of units that keep their place. Used units outside the window are numbered by rank;
 * RankToCluster lays the ranks into the clusters before the window, then into its holes, then
 * behind it. The ranks after the used units belong to unpacked data and then to system data. The
 * constructor needs its order: the window first, then firstUnpacked_, then place, which records
 * what moves and where the moves turn from up to down.
 */
#include "resizer/ntfs/moving/packing_plan.h"

#include "fdisk/buffer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/ntfs/records/table_writer.h"

namespace resizer::Ntfs {

PackingPlan::PackingPlan(const MoveTask& task, const UnitView& view, const CompressedUnits& compressed, Window window,
                         std::uint64_t recordsToRemap)
    : ClusterPlan(task), view_(view), compressed_(compressed) {
  const std::uint64_t used = view.CountUsedUnits(0, view.size());
  // Compressed units grow when unpacked, so room for their missing clusters is counted from the
  // start.
  task_.dataClusters = used + compressed.missingClusters() * view.scale();
  if (task_.to.geometry.clusterCount < task_.requiredClusters()) throw FullCopyingRequired();
  if (window != Window::None) keepOverlap(recordsToRemap);
  // Narrows the window that keepOverlap has set, and checks the holesToFill_ it left.
  if (window == Window::Front) keepFront();
  firstUnpacked_ = used - keptUnits_;
  place();
}

// The window.

void PackingPlan::keepOverlap(std::uint64_t recordsToRemap) {
  const Side &from = task_.from, &to = task_.to;
  // Only what lies on the destination's grid of clusters can stay.
  const std::uint64_t shift = (from.start - to.start) % unitSectors();
  if (!task_.overlaps() || (shift && task_.fixedStart)) throw FullCopyingRequired();
  task_.shift(shift);
  const std::uint64_t begin = std::max(from.start, to.start) + from.bootClusters * from.geometry.clusterSectors;
  const std::uint64_t end = std::min(from.clustersEnd(), to.clustersEnd());
  // Tested again, since the shift may have cost the destination clusters.
  if (to.geometry.clusterCount < task_.requiredClusters() || begin >= end) throw FullCopyingRequired();

  const std::uint64_t first = (begin - from.start) / unitSectors();
  const std::uint64_t count = view_.CountUsedUnits(first, (end - from.start) / unitSectors());
  if (count * to.geometry.clusterSize() / to.geometry.recordSize < recordsToRemap) throw FullCopyingRequired();
  keep(view_.FindNthUsedUnit(first, 0), count);
  const std::uint64_t holes = windowEnd_ - windowStart_ - count;
  // Holes may stay as far as free clusters make up for them: of 50 holes with 30 free clusters, 20
  // are filled.
  holesToFill_ = holes - std::min(holes, freeClusters());
}

void PackingPlan::keepFront() {
  if (task_.from.start != task_.to.start || holesToFill_ == 0) throw FullCopyingRequired();
  // Just as many free units lie before end as there are free clusters, so no hole of this window
  // needs filling.
  const std::uint64_t first = task_.from.bootClusters * view_.scale(), end = view_.FindNthFreeUnit(0, freeClusters());
  if (end >= view_.size()) throw internalError("intersection miscalculated");
  keep(first, view_.CountUsedUnits(first, end));
  holesToFill_ = 0;
}

/// The window reaches from the first unit up to the last of so many used ones.
void PackingPlan::keep(std::uint64_t first, std::uint64_t count) {
  if (count == 0) throw FullCopyingRequired();
  windowStart_ = first;
  windowEnd_ = view_.FindNthUsedUnit(first, count - 1) + 1;
  windowCluster_ = (sectorOfUnit(first) - task_.to.start) / unitSectors();
  keptUnits_ = count;
}

// The map.

Run PackingPlan::RankToCluster(std::uint64_t rank, std::uint64_t count) const {
  // With the window at cluster 10, 20 units long, and 2 holes to fill, rank 5 goes to cluster 5,
  // ranks 10 and 11 into holes and rank 12 to cluster 30, right behind the window. The run may be
  // shorter than asked, so callers go on from its end.
  if (rank < windowCluster_) return {rank, std::min(count, windowCluster_ - rank)};
  const std::uint64_t hole = rank - windowCluster_;
  if (hole >= holesToFill_) return {rank + (windowEnd_ - windowStart_) - holesToFill_, count};
  const std::uint64_t unit = view_.FindNthFreeUnit(windowStart_, hole);
  return {unit - windowStart_ + windowCluster_,
          std::min({count, view_.FindNthUsedUnit(unit, 0) - unit, holesToFill_ - hole})};
}

Run PackingPlan::RemapBlock(std::uint64_t unit, std::uint64_t count) const {
  if (view_.CountUsedUnits(unit, unit + count) != count) throw internalError("free block in NTFSProcessor::RemapBlock");
  if (unit < windowStart_) return RankToCluster(view_.CountUsedUnits(0, unit), std::min(count, windowStart_ - unit));
  if (unit < windowEnd_) return {unit - windowStart_ + windowCluster_, std::min(count, windowEnd_ - unit)};
  // Ranks leave out what stays in the window.
  return RankToCluster(view_.CountUsedUnits(0, unit) - keptUnits_, count);
}

std::vector<Run> PackingPlan::clustersOfRanks(std::uint64_t first, std::uint64_t end) const {
  std::vector<Run> clusters;
  while (first < end) {
    clusters.push_back(RankToCluster(first, end - first));
    first += clusters.back().length;
  }
  return clusters;
}

void PackingPlan::forEachPiece(std::uint64_t first, std::uint64_t end, const PieceVisitor& visit) const {
  while ((first = view_.FindNthUsedUnit(first, 0)) < end) {
    const Run piece = RemapBlock(first, std::min(end, view_.FindNthFreeUnit(first, 0)) - first);
    visit(first, piece);
    first += piece.length;
  }
}

void PackingPlan::place() {
  beginPlacing();
  const bool overlaps = task_.overlaps();
  firstDown_ = overlaps ? view_.size() : 0;
  forEachPiece(0, view_.size(), [&](std::uint64_t unit, const Run& piece) {
    take(piece);
    const std::uint64_t from = sectorOfUnit(unit), to = task_.to.sectorOf(piece.cluster);
    if (overlaps && from == to) return;
    copied_.SetRange(piece.cluster, piece.cluster + piece.length, true);
    if (from > to) firstDown_ = std::min(firstDown_, unit);
    // moveUnits copies what lies before firstDown_ backwards and the rest forwards, so a move up
    // beyond it could overwrite data not yet read.
    if (overlaps && from < to && unit > firstDown_) throw internalError("NTFS block remap function is incorrect");
  });
  const std::uint64_t firstOfSystem = task_.dataClusters - keptUnits_;
  for (const Run& piece : clustersOfRanks(firstUnpacked_, firstOfSystem)) take(piece);
  for (const Run& piece : clustersOfRanks(firstOfSystem, task_.requiredClusters() - keptUnits_)) {
    takeForSystemData(piece);
  }
}

std::vector<Run> PackingPlan::remapRuns(const std::vector<Run>& runs) const {
  const std::uint64_t scale = view_.scale();
  std::vector<Run> mapped;
  std::uint64_t filled = 0;  // of the hole that comes next
  for (const Run& run : runs) {
    const std::uint64_t length = run.length * scale;
    if (run.isHole()) {
      // Unpacked data has taken the start of this hole: with 6 clusters filled, a hole of 22
      // leaves 16.
      if (length > filled) appendRun(mapped, {Run::hole, length - filled});
      filled = 0;
      continue;
    }
    for (std::uint64_t done = 0; done < length;) {
      const Run piece = RemapBlock(run.cluster * scale + done, length - done);
      appendRun(mapped, piece);
      done += piece.length;
    }
    const Run missing = compressed_.missingBehind(run.cluster + run.length - 1);
    // missing counts in source clusters from the first unpacked one, hence the scale.
    const std::uint64_t first = firstUnpacked_ + missing.cluster * scale;
    filled = missing.length * scale;
    for (const Run& piece : clustersOfRanks(first, first + filled)) appendRun(mapped, piece);
  }
  return mapped;
}

std::uint64_t PackingPlan::remapSector(std::uint64_t sector) const {
  return RemapBlock(sector / unitSectors(), 1).cluster * unitSectors() + sector % unitSectors();
}

// The move.

Bitmap PackingPlan::copiedFrom() const {
  Bitmap clusters(task_.from.geometry.clusterCount);
  forEachPiece(0, view_.size(), [&](std::uint64_t unit, const Run& piece) {
    // Rounds outwards to whole source clusters: at scale 4, units 6 to 8 touch clusters 1 and 2.
    const std::uint64_t first = unit / view_.scale(), end = divideUp(unit + piece.length, view_.scale());
    if (copied_.CountSet(piece.cluster, piece.cluster + piece.length)) clusters.SetRange(first, end, true);
  });
  return clusters;
}

std::uint64_t PackingPlan::sectorsToWrite() const {
  return ClusterPlan::sectorsToWrite() + compressed_.allClusters() * task_.from.geometry.clusterSectors;
}

void PackingPlan::MoveClusters(BatchCopier& copier) const {
  // unpack works on the destination, so the units have to be there first.
  moveUnits(copier);
  compressed_.unpack(copier.destination(), [this](const std::vector<Run>& runs) { return remapRuns(runs); });
}

void PackingPlan::moveUnits(BatchCopier& copier) const {
  const std::uint64_t clusterSize = task_.to.geometry.clusterSize();
  const std::uint64_t capacity = std::min(dataBatchSize / clusterSize, copied_.CountSet());
  if (capacity == 0) return;
  Fdisk::AlignedBuffer buffer(capacity * clusterSize);
  std::vector<std::uint64_t> clusters(capacity), units;
  BlockCopyPipeline pipeline(clusters, capacity, buffer.data(), copier.destination(), copier.source().drive());
  const auto CopyBatch = [&] {
    if (units.empty()) return;
    copier.PrepareCopyBatch(units, pipeline.numbers().first(units.size()), pipeline.buffer());
    pipeline.Write(units.size());
    units.clear();
  };
  const auto add = [&](std::uint64_t unit, const Run& piece) {
    // A piece stays or moves as a whole, so its first cluster speaks for all.
    if (!copied_.test(piece.cluster)) return;
    for (std::uint64_t i = 0; i < piece.length; ++i) {
      pipeline.numbers()[units.size()] = piece.cluster + i;
      units.push_back(unit + i);
      if (units.size() == pipeline.capacity()) CopyBatch();
    }
  };

  // What moves up goes from its end backwards. A batch is read whole before it is written.
  for (std::uint64_t rank = view_.CountUsedUnits(0, firstDown_), end = firstDown_; rank != 0;) {
    // With a capacity of 100, 250 used units go as ranks 150 to 249, 50 to 149 and 0 to 49.
    rank -= std::min(rank, capacity);
    const std::uint64_t first = view_.FindNthUsedUnit(0, rank);
    forEachPiece(first, std::exchange(end, first), add);
    CopyBatch();
  }
  // What moves down goes forwards, each write landing below the units still to be read.
  forEachPiece(firstDown_, view_.size(), add);
  CopyBatch();
  pipeline.Finish();
}

}  // namespace resizer::Ntfs
