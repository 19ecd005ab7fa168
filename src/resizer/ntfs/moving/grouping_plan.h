// The plan for clusters that get larger: where each group of the block table goes, and in which order.
//
// Where the volumes overlap, a group can't be written before all that lay in its new place is read. Groups are read
// from the start of the overlap on, the last few stay in memory, and each takes a place that is free by its turn.
#pragma once

#include "resizer/ntfs/moving/block_table.h"
#include "resizer/ntfs/moving/cluster_plan.h"

namespace resizer::Ntfs {

class GroupingPlan : public ClusterPlan {
 public:
  enum class Home {
    Kept,  // groups that are a whole cluster of the destination already aren't copied
    Ignored
  };

  /// The heads lie one behind the other at the destination's start. Each is a value's first cluster on the source, with
  /// a length in clusters of the destination.
  GroupingPlan(const MoveTask& task, const BlockTable& groups, Home home, const std::vector<Run>& heads);

  std::vector<Run> remapRuns(const std::vector<Run>& runs) const override;
  std::uint64_t remapSector(std::uint64_t sector) const override;
  std::uint64_t sectorsToWrite() const override;
  Bitmap copiedFrom() const override;
  void MoveClusters(BatchCopier& copier) const override;

 private:
  // grouping_plan.cpp
  std::optional<std::uint64_t> GroupHomePosition(std::uint64_t group) const;
  std::optional<std::uint64_t> homeCluster(std::uint64_t group) const;
  bool CalculateMinShift();
  void keepGroups(bool areAnyAtHome);
  void placeSystemData(const Bitmap& homes);
  void InitIndexTable();
  void forEachPositionRead(std::uint64_t group, const std::function<void(std::uint64_t)>& visit) const;
  NumberArray BuildReadBarrier() const;
  void FillBlockMap();
  void place(std::uint64_t group, std::uint64_t position);

  // grouping_move.cpp
  void load(const BatchCopier& copier, std::span<const std::uint64_t> groups, std::span<std::uint64_t> clusters,
            std::byte* buffer) const;
  void CopyGrowModeData(BatchCopier& copier) const;
  void forEachGapOfKept(const std::function<void(std::uint64_t sector, std::uint64_t count)>& visit) const;

  const BlockTable& groups_;
  NumberArray positions_;             // of each group
  Bitmap placed_;                     // groups
  std::vector<std::uint64_t> heads_;  // groups that are read first and written last
  NumberArray order_;                 // of the other groups that are copied
  std::uint64_t readAhead_ = 0;       // so many of them stay in memory
};

}  // namespace resizer::Ntfs
