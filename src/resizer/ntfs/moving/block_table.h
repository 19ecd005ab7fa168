// What each cluster of a destination with larger clusters is made of.
//
// Neighbours on the source may belong to different files, so data can't just be packed. Every value is cut into groups
// of as many clusters as the larger one holds. A group has a slot for each, filled from the source or with zeros.
#pragma once

#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

class BlockTable {
 public:
  static constexpr std::uint64_t zeros = ~std::uint64_t{0};

  /// Reads all files. Throws FullCopyingRequired for a compressed one whose units have holes before data.
  BlockTable(const MasterFileTable& table, const VolumeMaps& maps, std::uint32_t groupSize, std::uint64_t mostGroups);

  std::uint64_t size() const { return count_; }
  std::uint32_t groupSize() const { return groupSize_; }
  /// A cluster of the source, or zeros.
  std::uint64_t slot(std::uint64_t group, std::uint32_t index) const;
  /// The group in which this cluster of the source is the first.
  std::uint64_t groupOf(std::uint64_t cluster) const;

  bool isPlain(std::uint64_t group) const { return unitCodes_.Get(group) == Plain; }
  /// Compressed data is stored plain: systems read it only in units of 16 clusters, and Windows only in clusters of up
  /// to 4 KiB. The groups of a unit are unpacked together.
  bool continuesUnit(std::uint64_t group) const { return unitCodes_.Get(group) == Continuation; }
  /// Whether it has no cluster of the source, and room for what is unpacked.
  bool isBlank(std::uint64_t group) const { return firstSlotOf(group) == groupSize_; }
  /// Takes the data of a group, followed by that of those that continue it.
  void unpack(std::uint64_t group, std::span<std::byte> data) const;

 private:
  /// A cluster is stored as itself plus FirstCluster.
  enum Slot : std::uint64_t { Empty, EndOfPackedUnit, FirstCluster };
  /// A unit of 2 to the power of n clusters that fits into the group has the code Continuation + n.
  enum UnitCode : std::uint64_t { Plain, FirstOfUnit, Continuation, LargestCode = Continuation + 7 };

  void BuildBlockTable(const MasterFileTable& table, const VolumeMaps& maps);
  void FillBlockTable(const AttributeImage& attribute, Bitmap& unreferenced);
  void markPackedUnit(std::uint64_t holeVcn, std::uint32_t unit);
  std::uint32_t firstSlotOf(std::uint64_t group) const;
  void indexGroups();

  const std::uint32_t groupSize_, clusterSize_;
  std::uint64_t count_ = 0;
  NumberArray slots_, unitCodes_;
  Bitmap firstClusters_;
  std::optional<CountedBitmap> firstRanks_;
  NumberArray groupsByRank_;
};

}  // namespace resizer::Ntfs
