// The blocks of an ext volume that no file may have: superblocks, descriptors, bitmaps and inode tables.
#pragma once

#include <optional>

#include "resizer/ext/group_table.h"

namespace resizer::Ext {

class MetadataAreas {
 public:
  struct Area {
    std::uint64_t first, end;
  };

  explicit MetadataAreas(const GroupTable& groups);

  /// The areas that reach into a stretch of the volume, ascending.
  std::span<const Area> meeting(std::uint64_t first, std::uint64_t count) const;
  /// Whether all these blocks exist and none is metadata.
  bool isForFiles(std::uint64_t first, std::uint64_t count) const;
  /// Which block of all inode tables that is; nothing for other blocks.
  std::optional<std::uint64_t> GetInodeTableBlockIndex(std::uint64_t block) const;

  struct Table : Area {
    std::uint64_t firstIndex;
  };
  /// The inode tables that reach into a stretch of the volume, ascending.
  std::span<const Table> tablesMeeting(std::uint64_t first, std::uint64_t count) const;

  /// Whether each area lies inside the volume and in no other.
  bool areSound() const { return areSound_; }

 private:
  std::uint64_t blockCount_;
  std::vector<Area> areas_;  // neighbours are joined
  std::vector<Table> tables_;
  bool areSound_ = true;
};

}  // namespace resizer::Ext
