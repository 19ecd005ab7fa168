// Whoever can write a backup archive is given the selected disks and partitions through this.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/error.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/model/volume_extent.h"
#include "fdisk/snapshot_volume.h"
#include "resizer/partition_info.h"

class file_object;
class stddisk;
struct ResizerCallback;

class BackupImageBuilder {
 public:
  enum ItemKind : std::uint32_t { itemIsDisk = 0, itemIsPartition = 1 };

  class CommitCallback {
   public:
    virtual ~CommitCallback() = default;
    /// The id is a disk's number, or that of a partition.
    virtual void notify(std::uint32_t kind, std::uint32_t id) = 0;
  };

  virtual ~BackupImageBuilder() = default;
  /// They belong to the engine, which keeps them as long as the builder.
  virtual void setSettings(const BackupSettings& settings) = 0;

  // The selection. Target: the archive is to lie there.
  /// The areas belong to no partition. There are none when the disk can't be saved apart from its partitions.
  virtual void addDisk(std::uint32_t number, stddisk& disk, const BackupDiskDescription& description,
                       std::span<const VolumeExtent> areas, bool isTarget) = 0;
  virtual void addDynamicDisk(const BackupDynamicDiskDescription& description) = 0;
  /// Nothing is frozen yet: that is up to the builder, when it begins. Of some computers, the snapshot is a
  /// Fdisk::ChangeBlockTracker as well.
  virtual void addPartitionFromSnapshot(std::uint32_t id, std::unique_ptr<Fdisk::SnapshotVolume> snapshot,
                                        const PartitionParameters& parameters,
                                        const BackupPartitionDescription& description, bool isTarget) = 0;
  /// It stays locked until the builder is done, and is read from its disk.
  virtual void addLockedPartition(std::uint32_t id, const PartitionParameters& parameters,
                                  const BackupPartitionDescription& description, bool isTarget) = 0;
  [[nodiscard]] virtual Common::Error addPartitionBootEntries(std::uint32_t id,
                                                              const std::vector<FirmwareBootEntryRecord>& entries) = 0;

  /// Names each item that is to be saved.
  virtual void enumerateItems(CommitCallback& callback) = 0;
  /// Writes the archive, and names each item as it begins with it.
  [[nodiscard]] virtual Common::Error commit(const std::atomic<std::uint8_t>& cancelFlag, CommitCallback& callback,
                                             ResizerCallback* progress) = 0;

  /// Where the archive is to lie; null when that is none of the model's partitions.
  virtual file_object* getTargetLocation() = 0;
  /// Whether that partition is left out.
  virtual bool isTargetExcluded() = 0;
};
