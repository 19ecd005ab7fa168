// The plan for clusters that stay as large or get smaller, so that a unit is a cluster of the destination.
//
// Used units are packed towards the start in their order: the n-th of them has rank n. Behind them come the clusters
// that compressed data takes more once it is unpacked, and then the system data. Only the units of a window keep their
// place on the disk; ranks pass it by, or fill its first holes if there is no room elsewhere. No table is needed for
// all that isn't compressed: the bitmap of the used clusters answers everything.
#pragma once

#include "resizer/ntfs/moving/cluster_plan.h"
#include "resizer/ntfs/moving/compressed_units.h"
#include "resizer/ntfs/moving/unit_view.h"

namespace resizer::Ntfs {

class PackingPlan : public ClusterPlan {
 public:
  enum class Window {
    Overlap,  // all that both volumes share
    Front,    // of a volume that keeps its start: as much as leaves no hole to be filled
    None
  };

  /// Throws FullCopyingRequired when the task has no such window, or it would cost more records than it spares data.
  /// compressed: what is to be unpacked.
  PackingPlan(const MoveTask& task, const UnitView& view, const CompressedUnits& compressed, Window window,
              std::uint64_t recordsToRemap);

  std::vector<Run> remapRuns(const std::vector<Run>& runs) const override;
  std::uint64_t remapSector(std::uint64_t sector) const override;
  std::uint64_t sectorsToWrite() const override;
  Bitmap copiedFrom() const override;
  void MoveClusters(BatchCopier& copier) const override;

 private:
  /// Gets a unit, and where it goes together with those behind it.
  using PieceVisitor = std::function<void(std::uint64_t, const Run&)>;

  void keepOverlap(std::uint64_t recordsToRemap);
  void keepFront();
  void keep(std::uint64_t first, std::uint64_t count);
  void place();

  // Both answer the first piece: so many of the count as stay together.
  Run RankToCluster(std::uint64_t rank, std::uint64_t count) const;
  Run RemapBlock(std::uint64_t unit, std::uint64_t count) const;
  std::vector<Run> clustersOfRanks(std::uint64_t first, std::uint64_t end) const;
  void forEachPiece(std::uint64_t first, std::uint64_t end, const PieceVisitor& visit) const;
  std::uint64_t sectorOfUnit(std::uint64_t unit) const { return task_.from.start + unit * unitSectors(); }
  std::uint32_t unitSectors() const { return task_.to.geometry.clusterSectors; }

  void moveUnits(BatchCopier& copier) const;

  const UnitView& view_;
  const CompressedUnits& compressed_;
  std::uint64_t windowStart_ = 0, windowEnd_ = 0;  // units of the source
  std::uint64_t windowCluster_ = 0;                // where it begins on the destination
  std::uint64_t keptUnits_ = 0, holesToFill_ = 0;
  std::uint64_t firstUnpacked_ = 0;  // the rank behind those of the used units
  std::uint64_t firstDown_ = 0;      // no unit before it moves down on the disk, and none from it on moves up
};

}  // namespace resizer::Ntfs
