// Which of a computer's partitions a Windows had mounted, and where.
#pragma once

#include "boot/views/walkers.h"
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

/// Lists the partitions that the table has a name for. The table must outlive it.
class MountVisitor final : public PartitionVisitor {
 public:
  explicit MountVisitor(const MountedDevicesTable& table) : table_(table) {}

  Walk visit(const PartitionPtr& partition) override;
  const std::vector<MountedPartition>& mounted() const { return mounted_; }

 private:
  const MountedDevicesTable& table_;
  std::vector<MountedPartition> mounted_;
};

class MountPointsManager {
 public:
  static constexpr std::uint32_t notLoaded = 1;  // the code of every failure, which has the reason as its cause

  /// Reads the system's hive; after a success never again.
  [[nodiscard]] Common::Error load(partition_info& systemPartition, const Common::WString& systemRoot);
  /// Disk by disk. None before the hive is loaded.
  std::vector<MountedPartition> getMountedPartitions(const ComputerPtr& computer) const;

 private:
  std::optional<MountedDevicesTable> table_;
};

}  // namespace kel
