// Chooses the geometry of a FAT volume that is to be written: large enough for its contents, within its partition.
#pragma once

#include <functional>

#include "resizer/fat/fat_source_processor.h"
#include "resizer/fat/geometry.h"

namespace resizer::Fat {

class GeometryChoice {
 public:
  struct Task {
    bool isFat32;
    std::uint32_t sectorSize;
    std::uint64_t sectors;
    ClusterNeeds needs;              // the root directory among them
    std::uint32_t rootSectorsInUse;  // with its label
    const Geometry* source = nullptr;
    std::uint64_t badBlocks = 0;  // of the source, which the volume may come to lie over
    std::uint32_t badBlockSectors = 1;
  };
  /// Answers by how many sectors, up to the maximum, the clusters are to begin later.
  using ChooseShift = std::function<std::uint32_t(std::uint32_t preferred, std::uint32_t maximum)>;

  /// Throws FormatImpossible for options that make no volume, ResizeImpossible where a source doesn't fit.
  GeometryChoice(const Task& task, const DestinationOptions& options);

  /// Lets the clusters begin on a boundary of the disk's physical sectors, or where the function wants them.
  void AlignDataArea(const ChooseShift& choose);

  const Geometry& geometry() const { return geometry_; }
  std::uint64_t GetUsedClusters() const;

 private:
  std::uint32_t CalculateRootDirectory() const;
  std::uint32_t chooseClusterSize();
  std::uint32_t chooseClusterSize(bool keepsOffBadClusters);
  /// As many as fit, of that size. Answers whether that is a good size for the partition.
  bool CalculateClusterCount(std::uint32_t clusterSectors);
  std::uint64_t fewestClusters() const;
  /// The most that the source's bad blocks can cost.
  std::uint64_t mostBadClusters() const;
  /// The same volume with another number of clusters.
  Geometry withClusters(std::uint64_t count) const;
  std::uint32_t GetSystemAreaSpare() const;
  void GrowSystemArea(std::uint32_t sectors);

  const Task task_;
  const DestinationOptions& options_;
  Geometry geometry_;
};

}  // namespace resizer::Fat
