// Compressed data that becomes plain because clusters get smaller: systems read it only in units of 16 clusters.
#pragma once

#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

/// The units that are packed: some clusters of data, and then a hole. All counts are clusters of the source.
class CompressedUnits {
 public:
  /// Answers where runs of the source lie on the destination.
  using Remap = std::function<std::vector<Run>(const std::vector<Run>&)>;

  CompressedUnits() = default;
  /// Reads all files. Throws FullCopyingRequired for one whose units have holes before data.
  CompressedUnits(const MasterFileTable& table, const VolumeMaps& maps);

  /// What they need beyond the clusters that they have.
  std::uint64_t missingClusters() const { return missing_; }
  std::uint64_t allClusters() const { return all_; }
  /// Which of the missing ones follow this cluster. None unless a unit's data ends with it.
  Run missingBehind(std::uint64_t cluster) const;
  /// For a run over its source: data that is neither read nor given up would end it midway.
  void readPackedData(const FSProcessor& source) const;
  /// Once all that is packed lies on the destination.
  void unpack(FSProcessor& destination, const Remap& remap) const;

 private:
  struct End {
    std::uint64_t cluster;  // the last of a unit's data
    Run missing;
  };

  void add(const AttributeImage& attribute);

  std::vector<Run> runs_;  // of all units, one behind the other. Those of a unit end with its hole
  std::vector<End> ends_;
  std::uint64_t missing_ = 0, all_ = 0;
};

}  // namespace resizer::Ntfs
