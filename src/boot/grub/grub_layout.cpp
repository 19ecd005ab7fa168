/*
 * Works out which disk or partition a number or name of one installed GRUB means. The factories
 * pick a layout, one with a BIOS boot partition where the disk has such a partition, and the
 * lookups start from the disk that is to start the computer. driveNumberOf holds the rule for
 * drive numbers: diskByBiosNumber runs it over the disks to turn a number back into a disk, so a
 * change to it affects both directions.
 */
#include "boot/grub/grub_layout.h"

#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partitioned_io_disk_info.h"
#include "boot/grub/volume_predicates.h"
#include "boot/views/errors.h"
#include "fdisk/gpt_types.h"
#include "texts/grub.h"

namespace kel {

LayoutPtr GrubLayout::createRegular(DiskPtr disk, SectorsPtr sectors) {
  return std::make_shared<RegularGrubLayout>(std::move(disk), std::move(sectors));
}

LayoutPtr GrubLayout::createBiosGpt(DiskPtr disk, SectorsPtr sectors, PartitionPtr biosBootPartition) {
  return std::make_shared<BiosGptGrubLayout>(std::move(disk), std::move(sectors), std::move(biosBootPartition));
}

LayoutPtr GrubLayout::create(const DiskPtr& disk, SectorsPtr sectors) {
  const PartitionPtr biosBoot = findBiosBootPartition(*disk);
  return biosBoot ? createBiosGpt(disk, std::move(sectors), biosBoot) : createRegular(disk, std::move(sectors));
}

DiskPtr RegularGrubLayout::diskByBiosNumber(std::uint8_t number) const {
  if (number < firstBiosDisk) return nullptr;
  if (isOwnDrive(number)) return PartitionedIODiskInfo::create(disk_);
  // Each disk's number is worked out as it will be once disk_ starts, which may differ from the
  // one it has now.
  const auto hasNumber = [&](const DiskPtr& each) { return driveNumberOf(each, disk_) == number; };
  const DiskPtr other = findFirst(sliceOf(*disk_).getDisks(), hasNumber);
  // Its present number is another disk's as soon as it starts.
  return PartitionedIODiskInfo::create(other || number != disk_->getBiosNumber() ? other : disk_);
}

PartitionPtr RegularGrubLayout::partitionAtSector(const DiskPtr& disk, std::uint64_t sector) const {
  PartitionPtr partition = disk->findPartitionContaining(sector);
  if (!partition) findPartitionByDiskSector(disk, sector, partition);
  return partition;
}

PartitionPtr RegularGrubLayout::partitionByIndex(const DiskPtr& disk, std::uint32_t index) const {
  // GRUB's index 0 is partition number 1.
  return disk->findPartitionByNumber(0, index + 1);
}

DiskPtr RegularGrubLayout::diskOfPartition(const PartitionPtr& partition) const {
  return PartitionedIODiskInfo::create(partition->getDisk());
}

Common::Error RegularGrubLayout::partitionByLinuxName(const std::string& name, PartitionPtr& partition) const {
  // Cleared first, so that the caller isn't left with an old partition after the error below.
  partition = nullptr;
  if (!disk_->getComputer()) return makeFormattedError(DetectionError::invalidBootSector, Text::diskHasNoComputer, {});
  return findPartitionByDeviceName(sliceOf(*disk_), name, partition);
}

PartitionPtr findBiosBootPartition(const disk_info& disk) {
  return findFirst(disk.getPartitions(),
                   [](const PartitionPtr& each) { return each->getTypeGuid() == Fdisk::GptType::biosBoot; });
}

std::uint8_t driveNumberOf(const DiskPtr& disk, const DiskPtr& starting) {
  if (samePartitionLocation(disk, starting)) return firstBiosDisk;
  const auto isKnown = [&](const DiskPtr& each) {
    // The BIOS's numbers count only if it already has the starting disk as the first. Otherwise
    // they belong to another order, and the disks are numbered by their place in the list.
    return starting->getBiosNumber() == firstBiosDisk && each->getBiosNumber() > firstBiosDisk;
  };
  if (isKnown(disk)) return static_cast<std::uint8_t>(disk->getBiosNumber());

  std::vector<DiskPtr> disks = all(sliceOf(*starting).getDisks());
  // The stick that has started us is gone then.
  std::stable_partition(disks.begin(), disks.end(), [](const DiskPtr& each) { return each->isBuiltIn(); });
  // New numbers begin after the highest known one. With known disks at first + 1 and first + 2,
  // the first unknown disk gets first + 3 and the next one first + 4.
  std::uint32_t number = firstBiosDisk;
  for (const DiskPtr& each : disks) number = std::max(number, isKnown(each) ? each->getBiosNumber() : 0);
  for (const DiskPtr& each : disks) {
    if (samePartitionLocation(each, disk)) break;
    if (!isKnown(each) && !samePartitionLocation(each, starting)) ++number;
  }
  // At most 0xFE, as 0xFF is startingDrive. Disks beyond that would share the number.
  return static_cast<std::uint8_t>(std::min<std::uint32_t>(number + 1, startingDrive - 1));
}

}  // namespace kel
