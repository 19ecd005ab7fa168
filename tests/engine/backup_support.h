// A backup archive that the tests keep in disk images: one side writes it, the other reads it.
#pragma once

#include <memory>
#include <vector>

#include "engine/archive/archive_index.h"
#include "engine/backup/backup_image_builder.h"
#include "support/disk_image.h"

struct SavedPartition {
  BackupPartitionDescription description;
  PartitionParameters parameters;
  std::unique_ptr<Fdisk::SnapshotVolume> snapshot;  // until it is saved
  std::unique_ptr<DiskImage> sectors;
};

struct SavedDisk {
  std::uint32_t number = 0;
  BackupDiskDescription description;
  std::vector<VolumeExtent> areas;
  std::unique_ptr<DiskImage> sectors;
  std::vector<SavedPartition> partitions;
};

/// One backup, of which a pit is made.
struct Backup {
  std::vector<SavedDisk> disks;
  Common::Guid id = Common::Guid{0x00112233, 0x4455, 0x6677, {0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF}};
  std::string home;            // the disk that restoreAll() writes the first disk to
  bool isUnreadable = false;   // partitions, from now on
  bool hasNoDisks = false;     // only what their partitions hold
  bool isUndescribed = false;  // it holds the sectors of its disks and says nothing of them
  int commits = 0;             // that the engine told the archive of
  int snapshots = 0;           // that partitions were read from

  /// What the tracker of a target called the moment when it was the same as the backup.
  std::string baseline;
  std::uint64_t restoredSectors = 0;  // of partitions
};

/// Saves all sectors of what it is given.
class ImageBuilder : public BackupImageBuilder {
 public:
  explicit ImageBuilder(Backup& backup) : backup_(backup) {}
  ~ImageBuilder() override;

  void setSettings(const BackupSettings&) override {}
  void addDisk(std::uint32_t number, stddisk& disk, const BackupDiskDescription& description,
               std::span<const VolumeExtent> areas, bool isTarget) override;
  void addDynamicDisk(const BackupDynamicDiskDescription&) override {}
  void addPartitionFromSnapshot(std::uint32_t id, std::unique_ptr<Fdisk::SnapshotVolume> snapshot,
                                const PartitionParameters& parameters, const BackupPartitionDescription& description,
                                bool isTarget) override;
  void addLockedPartition(std::uint32_t id, const PartitionParameters& parameters,
                          const BackupPartitionDescription& description, bool isTarget) override;
  Common::Error addPartitionBootEntries(std::uint32_t, const std::vector<FirmwareBootEntryRecord>&) override {
    return {};
  }
  void enumerateItems(CommitCallback& callback) override;
  Common::Error commit(const std::atomic<std::uint8_t>& cancelFlag, CommitCallback& callback,
                       ResizerCallback* progress) override;
  file_object* getTargetLocation() override { return nullptr; }
  bool isTargetExcluded() override { return false; }

 private:
  Common::Error freeze();

  Backup& backup_;
  std::vector<std::uint32_t> partitions_;
};

class ImageArchive : public ArchiveIndex {
 public:
  explicit ImageArchive(Backup& backup);

  std::uint32_t getItemCount(const CancelFlag&) override { return static_cast<std::uint32_t>(items_.size()); }
  std::uint32_t getItemKind(std::uint32_t item) override;
  const Common::Guid* getPitId(std::uint32_t pit) override { return pit == 0 ? &backup_.id : nullptr; }
  std::uint64_t getPitValue(std::uint32_t pit, std::uint32_t query) override { return pit + query; }
  Common::Error describeDisk(std::uint32_t item, BackupDiskDescription& disk) override;
  Common::Error describePartition(std::uint32_t item, BackupPartitionDescription& partition,
                                  PartitionParameters& parameters) override;
  std::unique_ptr<Fdisk::SimpleDisk> openDisk(std::uint32_t item) override;
  std::unique_ptr<Fdisk::SimpleDisk> openPartition(std::uint32_t item) override;
  Common::Error writeDisk(std::uint32_t item, Fdisk::SimpleDisk& target, const CancelFlag& cancelFlag,
                          ResizerCallback* callback, std::uint64_t& progress) override;
  Common::Error readPartitionData(std::uint32_t item, PartitionParameters& target,
                                  const resizer::DestinationOptions& options,
                                  Fdisk::ChangeBlockTracker* tracker) override;
  std::uint64_t getRestoreAmount() override { return 1 << 20; }
  std::vector<std::uint32_t> getDisksToRestore(std::span<const std::uint32_t>) override { return {1}; }
  Common::Error restoreSelection(std::span<const std::uint32_t> values, const CancelFlag& cancelFlag,
                                 ResizerCallback* callback) override;
  Common::Error restoreAll(const CancelFlag& cancelFlag, ResizerCallback* callback) override;
  void afterCommit() override { ++backup_.commits; }

 private:
  struct Item {
    SavedDisk* disk = nullptr;
    SavedPartition* partition = nullptr;
  };
  Backup& backup_;
  std::vector<Item> items_ = {{}};  // the pit is the first one
};

/// Has the engine save all sectors of the disk.
void backUp(const std::string& disk, Backup& backup);
/// Leaves the archive's computer selected, and answers the number of its first disk.
std::uint64_t openArchive(Backup& backup);
