/*
 * Keeps which clusters of the destination are taken, so that no two things get the same one:
 * placing goes through take, which throws for a cluster beyond the end or already taken. The
 * destination's size must be settled before beginPlacing sizes the bitmaps from it.
 */
#include "resizer/ntfs/moving/cluster_plan.h"

namespace resizer::Ntfs {

void MoveTask::shift(std::uint64_t sectors) {
  to.start += sectors;
  to.size -= sectors;
  // At least one sector at the end stays outside the clusters: with 8 to a cluster, 8001 sectors
  // give 1000 clusters, but 8000 give 999.
  to.geometry.clusterCount = (to.size - 1) / to.geometry.clusterSectors;
}

void ClusterPlan::beginPlacing() {
  taken_.Resize(task_.to.geometry.clusterCount);
  copied_.Resize(taken_.size());
}

void ClusterPlan::take(const Run& run) {
  const std::uint64_t end = run.cluster + run.length;
  if (end > taken_.size() || taken_.CountSet(run.cluster, end)) throw internalError("invalid block after remap");
  taken_.SetRange(run.cluster, end, true);
}

void ClusterPlan::takeForSystemData(const Run& run) {
  take(run);
  systemRuns_.Add(run);
  nextFree_ = run.cluster + run.length;
}

std::vector<Run> ClusterPlan::systemRuns(std::uint64_t file) const {
  // The parts are cut by length alone, so takeForSystemData has to get them in this order.
  const std::uint64_t log = task_.mftBitmapClusters();
  if (file == MftFile) return systemRuns_.part(0, log);
  if (file == JournalFile) return systemRuns_.part(log, task_.logClusters);
  return systemRuns_.part(log + task_.logClusters, task_.bitmapClusters());
}

std::uint64_t ClusterPlan::AllocateFreeCluster() {
  // Clusters that the task requires count as gone, even while their bits are still clear.
  if (freeClusters() == 0) throw FullCopyingRequired();
  nextFree_ = taken_.FindNthClear(nextFree_, 0);
  if (nextFree_ >= taken_.size()) nextFree_ = taken_.FindNthClear(0, 0);
  take({nextFree_, 1});
  ++allocated_;
  return nextFree_;
}

void ClusterPlan::release(std::uint64_t cluster) {
  taken_.SetRange(cluster, cluster + 1, false);
  --allocated_;
}

}  // namespace resizer::Ntfs
