#include "boot/detection/mount_points.h"

namespace kel {

Common::Error MountPointsManager::load(partition_info& systemPartition, const Common::WString& systemRoot) {
  if (table_) return {};
  const auto root = systemPartition.openRootDirectory();
  if (!root) return Common::ErrorRecord::create(notLoaded);
  MountedDevicesTable table;
  if (Common::Error error = readMountedDevices(*root, systemRoot, table); error.failed()) {
    return Common::ErrorRecord::create(notLoaded).setCause(error);
  }
  table_ = std::move(table);
  return {};
}

std::vector<MountedPartition> MountPointsManager::getMountedPartitions(const computer_info& computer) const {
  std::vector<MountedPartition> mounted;
  if (!table_) return mounted;
  for (const PartitionPtr& partition : partitionsOf(computer)) {
    Common::WString point = mountPointOfPartition(*table_, *partition, MountName::driveLetter);
    if (!point.empty()) mounted.emplace_back(partition, std::move(point));
  }
  return mounted;
}

}  // namespace kel
