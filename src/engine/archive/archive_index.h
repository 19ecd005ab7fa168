// Whoever can read a backup archive gives it to the engine through this. An archive is a list of items: each pit, that
// is the state of the disks at one backup, is followed by its disks, and each disk by its partitions.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/error.h"
#include "common/guid.h"
#include "engine/backup/backup_descriptions.h"
#include "fdisk/change_block_tracker.h"
#include "resizer/partition_info.h"

struct ResizerCallback;
namespace kel {
class StoredOsInformation;
}

enum ArchiveItemKind : std::uint32_t {
  itemIsPit = 1,
  itemIsDisk = 2,
  itemIsDiskWithoutDescription = 3,
  itemIsPartition = 4
};

/// The flag stops what takes long. Progress counts the bytes that were written.
class ArchiveIndex {
 public:
  using CancelFlag = std::atomic<std::uint8_t>;
  virtual ~ArchiveIndex() = default;

  virtual std::uint32_t getItemCount(const CancelFlag& cancelFlag) = 0;
  virtual std::uint32_t getItemKind(std::uint32_t item) = 0;
  /// Null for an item that is no pit.
  virtual const Common::Guid* getPitId(std::uint32_t pit) = 0;
  /// What the archive says of a pit beside its id, by the query that asks. The engine only passes it on.
  virtual std::uint64_t getPitValue(std::uint32_t /*pit*/, std::uint32_t /*query*/) { return 0; }
  /// Of the systems that were on the disks; null when nothing is stored of them.
  virtual kel::StoredOsInformation* getStoredSystems() { return nullptr; }

  [[nodiscard]] virtual Common::Error describeDisk(std::uint32_t item, BackupDiskDescription& disk) = 0;
  /// The parameters are those of the partition's last analysis, with its place on the disk but without a drive.
  [[nodiscard]] virtual Common::Error describePartition(std::uint32_t item, BackupPartitionDescription& partition,
                                                        PartitionParameters& parameters) = 0;
  /// For reading. What wasn't saved reads as zeros. Null when nothing of the disk or partition was.
  virtual std::unique_ptr<Fdisk::SimpleDisk> openDisk(std::uint32_t item) = 0;
  virtual std::unique_ptr<Fdisk::SimpleDisk> openPartition(std::uint32_t item) = 0;

  /// Writes all that was saved of the disk and belongs to no partition to where it was.
  [[nodiscard]] virtual Common::Error writeDisk(std::uint32_t item, Fdisk::SimpleDisk& target,
                                                const CancelFlag& cancelFlag, ResizerCallback* callback,
                                                std::uint64_t& progress) = 0;
  /// Brings the contents of a partition to the target's place, as CopyPartition does. With a tracker, sectors that
  /// haven't changed since the backup may stay as they are.
  [[nodiscard]] virtual Common::Error readPartitionData(std::uint32_t item, PartitionParameters& target,
                                                        const resizer::DestinationOptions& options,
                                                        Fdisk::ChangeBlockTracker* tracker) = 0;

  /// What a restore of all disks writes, in bytes.
  virtual std::uint64_t getRestoreAmount() = 0;
  /// The system's numbers of the disks that a restore writes to: of all, or of what the values of a selection choose.
  virtual std::vector<std::uint32_t> getDisksToRestore(std::span<const std::uint32_t> values) = 0;
  /// Restores disks to where they were. The engine has locked them, and tells the system of their new tables.
  [[nodiscard]] virtual Common::Error restoreSelection(std::span<const std::uint32_t> values,
                                                       const CancelFlag& cancelFlag, ResizerCallback* callback) = 0;
  [[nodiscard]] virtual Common::Error restoreAll(const CancelFlag& cancelFlag, ResizerCallback* callback) = 0;
  virtual void afterCommit() {}
};
