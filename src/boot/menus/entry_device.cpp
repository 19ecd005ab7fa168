#include "boot/menus/entry_device.h"

#include "boot/files/executable_version.h"
#include "boot/files/texts.h"
#include "boot/views/finders.h"

namespace kel {
namespace {

using Location = nt_boot_device_location;

template <class Predicate>
std::vector<DiskPtr> findDisks(const DiskPtr& menuDisk, Predicate matches) {
  std::vector<DiskPtr> disks = all(sliceOf(*menuDisk).getDisks());
  std::erase_if(disks, [&](const DiskPtr& disk) { return !matches(*disk); });
  std::stable_partition(disks.begin(), disks.end(),
                        [&](const DiskPtr& disk) { return samePartitionLocation(disk, menuDisk); });
  return disks;
}

std::vector<DiskPtr> findDisksToSearch(const DiskPtr& menuDisk) {
  std::vector<DiskPtr> disks = findDisks(menuDisk, [](const disk_info& disk) { return disk.getBiosNumber() != 0; });
  std::ranges::stable_sort(disks, lessByBiosNumber);
  // Linux seldom knows the numbers.
  return disks.empty() ? findDisks(menuDisk, [](const disk_info&) { return true; }) : disks;
}

PartitionPtr findNamedPartition(const BootEntryDevice& device, const disk_info& disk) {
  const Location& location = device.location;
  if (location.partitionGuid) {
    const auto hasGuid = [&](const PartitionPtr& each) { return each->getPartitionGuid() == *location.partitionGuid; };
    PartitionPtr partition = location.partitionGuid->isZero() ? nullptr : findFirst(disk.getPartitions(), hasGuid);
    if (!partition) std::ignore = findPartitionByGuid(sliceOf(disk), *location.partitionGuid, partition);
    return partition;
  }
  if (location.startSector)
    return disk.findPartitionAt(*location.startSector * Location::sectorSize / disk.getSectorSize());
  return location.partitionNumber ? disk.findPartitionByNumber(device.numbering, *location.partitionNumber) : nullptr;
}

/// As the boot manager searches: the first NTFS partition with a Windows in that folder that it can start.
PartitionPtr locatePartition(const Common::WString& systemRoot, const disk_info& disk) {
  constexpr std::uint32_t ntfsType = 7, vista = 6;
  std::vector<PartitionPtr> partitions = all(disk.getPartitions());
  std::ranges::stable_sort(partitions, {}, [](const PartitionPtr& partition) { return partition->getNumber(0); });
  for (const PartitionPtr& partition : partitions) {
    const auto root = partition->getPartitionType() == ntfsType ? partition->openRootDirectory() : nullptr;
    const auto version = root && !systemRoot.empty() ? probeNtKernel(*root, systemRoot) : std::nullopt;
    if (version && version->major >= vista) return partition;
  }
  return nullptr;
}

}  // namespace

bool isKnown(const std::vector<KnownSystemRoot>& known, const PartitionPtr& partition,
             const Common::WString& systemRoot) {
  return std::ranges::any_of(known, [&](const KnownSystemRoot& each) {
    return samePartition(each.partition, partition) && wstringEqualsNoCase(each.systemRoot, systemRoot);
  });
}

void readBootEntryDevice(BootEntryDevice& device, const nt_boot_entry& entry, std::uint32_t numbering,
                         DeviceSelector which) {
  const DeviceClass kind = entry.deviceClass(which);
  device.isBootDevice = kind.isBoot;
  device.isLocateDevice = kind.isShortLocate;
  device.location = entry.deviceLocation(which);
  device.numbering = numbering;
  device.systemRoot = entry.systemRoot();
}

EntryPartition resolveEntryPartition(const nt_boot_entry& entry, const DiskPtr& menuDisk, std::uint32_t numbering,
                                     DeviceSelector which) {
  BootEntryDevice device;
  readBootEntryDevice(device, entry, numbering, which);
  if (device.isBootDevice || device.isLocateDevice) return {nullptr, device.isBootDevice, device.isLocateDevice};
  return {chooseSystemPartition(device, candidateSystemDisks(device, menuDisk))};
}

PartitionPtr resolveSystemPartition(const BootEntryDevice& device, const DiskPtr& menuDisk,
                                    const PartitionPtr& menuPartition) {
  return device.isBootDevice ? menuPartition : chooseSystemPartition(device, candidateSystemDisks(device, menuDisk));
}

std::vector<DiskPtr> candidateSystemDisks(const BootEntryDevice& device, const DiskPtr& menuDisk) {
  if (!menuDisk || !menuDisk->getComputer()) return {};
  if (device.isBootDevice) return {menuDisk};
  if (device.isLocateDevice) return findDisksToSearch(menuDisk);
  const Location& location = device.location;
  if (location.diskGuid) {
    return findDisks(menuDisk, [&](const disk_info& disk) { return disk.getDiskGuid() == *location.diskGuid; });
  }
  // Beside a signature, the number in boot.ini counts the disks of one controller and is nearly always 0.
  const std::vector<DiskPtr> disks =
      findDisks(menuDisk, [&](const disk_info& disk) { return disk.getEngineValue261() == location.diskSignature; });
  if (!disks.empty() || !location.biosNumber) return disks;
  if (location.biosNumber == firstBiosDisk) return {menuDisk};
  return findDisks(menuDisk, [&](const disk_info& disk) { return disk.getBiosNumber() == location.biosNumber; });
}

PartitionPtr chooseSystemPartition(const BootEntryDevice& device, const std::vector<DiskPtr>& disks) {
  for (const DiskPtr& disk : disks) {
    const PartitionPtr partition =
        device.isLocateDevice ? locatePartition(device.systemRoot, *disk) : findNamedPartition(device, *disk);
    if (partition) return isKnown(device.knownSystemRoots, partition, device.systemRoot) ? nullptr : partition;
  }
  return nullptr;
}

}  // namespace kel
