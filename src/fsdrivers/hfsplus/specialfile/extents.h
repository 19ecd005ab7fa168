// Where the blocks of a fork lie.
#pragma once

#include "common/rounding.h"
#include "fsdrivers/hfsplus/allocation/area_limits.h"
#include "fsdrivers/hfsplus/layout.h"

namespace hfsplus {

/// In the order of the fork. Eight of them make a record.
class ExtentsDescriptorArray {
 public:
  static constexpr std::size_t inRecord = std::tuple_size_v<ExtentRecord>;

  std::span<const Area> areas() const { return areas_; }
  std::uint32_t totalBlocks() const { return ends_.empty() ? 0 : ends_.back(); }
  std::size_t recordCount() const { return Common::divideUp(areas_.size(), inRecord); }

  /// Up to the first empty one. Throws FileCorrupt for any that leaves a volume of so many blocks.
  void Append(const ExtentRecord& record, std::uint32_t volumeBlocks);
  /// Joins it to the last one where they touch.
  void AppendRange(Area area);
  void AppendAll(const ExtentsDescriptorArray& other);
  /// Keeps so many blocks, and answers the others.
  ExtentsDescriptorArray Truncate(std::uint32_t blocks);

  /// With others in the place of these blocks, which are in order. As many, one after the other.
  ExtentsDescriptorArray withReplaced(std::span<const Area> blocks, ExtentsDescriptorArray others) const;

  /// Of the first extents.
  std::uint32_t SumBlockCounts(std::size_t extents) const { return extents == 0 ? 0 : ends_.at(extents - 1); }
  /// From that block of the fork to the end of its extent.
  Area MapBlock(std::uint64_t block) const;
  std::uint32_t BlocksBeforeRecord(std::size_t record) const { return SumBlockCounts(record * inRecord); }
  /// Filled up with empty ones.
  ExtentRecord GetRecord(std::size_t record) const;

 private:
  std::size_t indexOf(std::uint64_t block) const;
  void push(Area area);

  std::vector<Area> areas_;
  std::vector<std::uint32_t> ends_;  // in blocks of the fork
};

}  // namespace hfsplus
