// A stage 1.5 or a stage 2 of GRUB legacy: a run of sectors, or a file. All failures are thrown.
#pragma once

#include "boot/grub/block_list.h"
#include "boot/grub/legacy/stage_header.h"

namespace kel {

inline bool isLegacyBlockListEnd(const LegacyBlockListEntry& entry) { return isBlocklistTerminator(entry); }
inline DiskExtent legacyBlockListExtent(const LegacyBlockListEntry& entry) { return entry.extent(); }
/// Where its sectors are loaded, in bytes.
inline DiskExtent legacyBlockListMemory(std::uint64_t sectorSize, const LegacyBlockListEntry& entry) {
  return {std::uint64_t{entry.segment.value()} * paragraph, entry.length.value() * sectorSize};
}

/// Those at its start that its file system leaves to a loader.
std::uint32_t fsBootAreaSectors(const partition_info& partition);

class StageImage {
 public:
  /// The one sector that stage 1 names. Nothing is read.
  static StageImage fromStage1Sector(std::string_view stage1, DiskPtr disk);
  /// With the sectors that this one lists.
  static StageImage readFromDisk(std::string_view stage1, DiskPtr disk);
  /// A file of GRUB's folders, with the sectors in which it lies now.
  static StageImage fromFile(std::uint16_t segment, DiskPtr disk, const PartitionPtr& partition,
                             const std::string& name);
  static StageImage fromExtents(std::uint16_t segment, DiskPtr disk, const DiskExtents& extents, std::string bytes);

  // A copy of such a file, which is to lie at the start of an area.
  static StageImage placeInArea(DiskPtr disk, const DiskExtent& area, const PartitionPtr& partition,
                                const std::string& name);
  static StageImage placeInTrack0(DiskPtr disk, const PartitionPtr& partition, const std::string& name);
  static StageImage placeInBootArea(DiskPtr disk, const PartitionPtr& partition, const std::string& name);

  const DiskPtr& disk() const { return disk_; }
  /// Of a file.
  const PartitionPtr& partition() const { return partition_; }
  const BlockList<LegacyBlockListEntry>& blockList() const { return blockList_; }
  DiskExtents extents() const { return blockList_.extents(); }
  /// Whether no sector is listed twice, and the pieces follow each other in memory.
  bool blockListIsConsistent() const;

  /// The bytes as they are to be, with a whole header.
  std::string& load();
  /// Of a stage 2, from the root of its partition.
  std::string configPath();

  void writeBlockList();
  /// Unless the disk holds it already. A file stays in its sectors.
  void save();

 private:
  explicit StageImage(DiskPtr disk) : disk_(std::move(disk)) {}
  std::string readFile() const;
  void writeFile() const;

  DiskPtr disk_;
  PartitionPtr partition_;
  std::string path_;
  BlockList<LegacyBlockListEntry> blockList_;
  std::string diskBytes_, bytes_;
};

}  // namespace kel
