// What is backed up of a file, folder, link or device, each in its own order.
#pragma once

#include "fsdrivers/hfsplus/backup/backup_forks.h"

namespace hfsplus {

using FileObjectAggregate =
    Aggregate<HFSPlusBackupAttributes, HFSPlusBackupDataFork, HFSPlusBackupPosixAttributes, HFSPlusBackupFileTimes,
              HFSPlusBackupFinderInfo, HFSPlusBackupResourceFork, HFSPlusBackupAttributesSequence>;
struct HFSPlusFileBackupObject final : HFSPlusBackupObject<FileObjectAggregate> {
  HFSPlusFileBackupObject(HFSPlusDriver& driver, const CatalogRecord& file, std::uint32_t flags);
};

using DirectoryObjectAggregate =
    Aggregate<HFSPlusBackupAttributes, HFSPlusBackupPosixAttributes, HFSPlusBackupFileTimes, HFSPlusBackupFinderInfo,
              HFSPlusBackupAttributesSequence>;
struct HFSPlusDirectoryBackupObject final : HFSPlusBackupObject<DirectoryObjectAggregate> {
  HFSPlusDirectoryBackupObject(HFSPlusDriver& driver, const CatalogRecord& folder);
};

using SymlinkObjectAggregate =
    Aggregate<HFSPlusBackupAttributes, HFSPlusBackupSymlinkTarget, HFSPlusBackupFileTimes, HFSPlusBackupFinderInfo,
              HFSPlusBackupResourceFork, HFSPlusBackupAttributesSequence>;
struct HFSPlusBackupSymlinkObject final : HFSPlusBackupObject<SymlinkObjectAggregate> {
  /// FileInvalidRecord for BackupFlags::NoFileData: the target is the link's data.
  HFSPlusBackupSymlinkObject(HFSPlusDriver& driver, const CatalogRecord& link, std::uint32_t flags);
};

using DeviceObjectAggregate =
    Aggregate<HFSPlusBackupAttributes, HFSPlusBackupDeviceObjectContent, HFSPlusBackupFileTimes,
              HFSPlusBackupFinderInfo, HFSPlusBackupResourceFork, HFSPlusBackupAttributesSequence>;
struct HFSPlusBackupDeviceObject final : HFSPlusBackupObject<DeviceObjectAggregate> {
  HFSPlusBackupDeviceObject(HFSPlusDriver& driver, const CatalogRecord& device);
};

class HFSPlusBackupObjectFactory {
 public:
  explicit HFSPlusBackupObjectFactory(HFSPlusDriver& driver) : driver_(driver) {}

  /// Of the item with that id. For a hard link: of its file.
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(std::uint32_t id, std::uint32_t flags) const;

 private:
  HFSPlusDriver& driver_;
};

}  // namespace hfsplus
