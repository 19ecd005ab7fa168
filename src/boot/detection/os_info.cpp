#include "boot/detection/os_info.h"

#include "boot/boot_errors.h"

namespace kel {

os_info_impl::os_info_impl(const os_info& other)
    : about_{.name = other.getName(),
             .bootPartition = other.getBootPartition(),
             .systemPartition = other.getSystemPartition(),
             .swapPartitions = other.getLinuxSwapPartitions(),
             .bootConfigPath = other.getBootConfigPath(),
             .systemRoot = other.getSystemRoot(),
             .type = other.getType(),
             .isGuess = other.isGuess()},
      record_(other.getInformationRecord()) {}

std::vector<MountedPartition> os_info_impl::getMountedPartitions() {
  const DiskPtr disk = about_.systemPartition ? about_.systemPartition->getDisk() : nullptr;
  const ComputerPtr computer = disk ? disk->getComputer() : nullptr;
  if (!computer) throw bootError(BootError::mountPointsUnknown);
  if (Common::Error error = mountPoints_.load(*about_.systemPartition, about_.systemRoot); error.failed()) {
    throw bootError(BootError::mountPointsUnknown, error);
  }
  return mountPoints_.getMountedPartitions(computer);
}

}  // namespace kel
