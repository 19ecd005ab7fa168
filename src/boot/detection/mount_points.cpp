#include "boot/detection/mount_points.h"

namespace kel {

Walk MountVisitor::visit(const PartitionPtr& partition) {
  Common::WString point = mountPointOfPartition(table_, *partition, MountName::driveLetter);
  if (!point.empty()) mounted_.emplace_back(partition, std::move(point));
  return Walk::goOn;
}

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

std::vector<MountedPartition> MountPointsManager::getMountedPartitions(const ComputerPtr& computer) const {
  if (!table_) return {};
  MountVisitor visitor(*table_);
  std::ignore = visitComputerPartitions(computer, visitor);
  return visitor.mounted();
}

}  // namespace kel
