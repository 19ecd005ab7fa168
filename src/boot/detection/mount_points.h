// Which of a computer's partitions a Windows had mounted, and where.
#pragma once

#include "boot/windows/mounted_devices.h"

namespace kel {

class MountedPartition {
 public:
  MountedPartition(PartitionPtr partition, Common::WString mountPoint)
      : partition_(std::move(partition)), mountPoint_(std::move(mountPoint)) {}

  const PartitionPtr& getPartition() const { return partition_; }
  /// "C:\" or, without a letter, "\\?\Volume{…}\".
  const Common::WString& getMountPoint() const { return mountPoint_; }

 private:
  PartitionPtr partition_;
  Common::WString mountPoint_;
};
using MountedPartitionImpl = MountedPartition;

class MountPointsManager {
 public:
  static constexpr std::uint32_t notLoaded = 1;  // the code of every failure, which has the reason as its cause

  /// Reads the system's hive; after a success never again.
  [[nodiscard]] Common::Error load(partition_info& systemPartition, const Common::WString& systemRoot);
  /// Disk by disk. None before the hive is loaded.
  std::vector<MountedPartition> getMountedPartitions(const computer_info& computer) const;

 private:
  std::optional<MountedDevicesTable> table_;
};

}  // namespace kel
