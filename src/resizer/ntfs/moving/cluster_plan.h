// Where every cluster of a volume goes when it is copied or resized. A plan is whole before anything is written, and
// one that can't be carried out throws FullCopyingRequired, so that a simpler one may be tried.
#pragma once

#include "resizer/ntfs/moving/batch_copier.h"
#include "resizer/ntfs/runlist.h"

namespace resizer::Ntfs {

/// A volume where it lies on its drive.
struct Side {
  std::uint64_t start, size;  // of the partition, in sectors
  Geometry geometry;
  std::uint64_t bootClusters;

  std::uint64_t sectorOf(std::uint64_t cluster) const { return start + cluster * geometry.clusterSectors; }
  std::uint64_t clustersEnd() const { return sectorOf(geometry.clusterCount); }
};

struct MoveTask {
  Side from, to;
  bool isOneDrive;
  bool fixedStart;                                       // else the destination may begin up to a cluster later
  std::uint64_t dataClusters, logClusters, recordCount;  // of the destination

  bool overlaps() const { return isOneDrive && from.start < to.start + to.size && to.start < from.clustersEnd(); }
  /// What is made anew, in this order: the table's bitmap, the log, and the bitmap of the clusters.
  std::uint64_t mftBitmapClusters() const { return to.geometry.clustersForBits(recordCount); }
  std::uint64_t bitmapClusters() const { return to.geometry.clustersForBits(to.geometry.clusterCount); }
  std::uint64_t systemClusters() const { return mftBitmapClusters() + logClusters + bitmapClusters(); }
  std::uint64_t requiredClusters() const { return dataClusters + systemClusters(); }
  /// Lets the destination begin later, and end where it did.
  void shift(std::uint64_t sectors);
};

class ClusterPlan {
 public:
  virtual ~ClusterPlan() = default;

  /// With the destination as this plan needs it.
  const MoveTask& task() const { return task_; }

  /// The runs of a value on the destination. Where clusters get larger, they begin with the value's first.
  virtual std::vector<Run> remapRuns(const std::vector<Run>& runs) const = 0;
  /// Of a used cluster. Both count from their partition's start.
  virtual std::uint64_t remapSector(std::uint64_t sector) const = 0;
  /// Where the value of $MFT, $LogFile or $Bitmap goes that is made anew.
  std::vector<Run> systemRuns(std::uint64_t file) const;

  /// One that nothing else takes.
  std::uint64_t AllocateFreeCluster();
  void release(std::uint64_t cluster);
  const Bitmap& taken() const { return taken_; }
  std::uint64_t freeClusters() const { return task_.to.geometry.clusterCount - task_.requiredClusters() - allocated_; }

  /// Those that pass through memory. The others lie in their place already.
  const Bitmap& copied() const { return copied_; }
  virtual std::uint64_t sectorsToWrite() const { return copied_.CountSet() * task_.to.geometry.clusterSectors; }
  /// The source's clusters with them.
  virtual Bitmap copiedFrom() const = 0;
  /// Writes over nothing that it has still to read.
  virtual void MoveClusters(BatchCopier& copier) const = 0;

 protected:
  explicit ClusterPlan(const MoveTask& task) : task_(task) {}

  /// Once the destination's size is settled.
  void beginPlacing();
  void take(const Run& run);
  void takeForSystemData(const Run& run);

  MoveTask task_;
  Bitmap taken_, copied_;

 private:
  StoredRunlist systemRuns_;
  std::uint64_t nextFree_ = 0;
  std::uint64_t allocated_ = 0;  // less those that were released: it may wrap
};

}  // namespace resizer::Ntfs
