#include "boot/grub/volume_predicates.h"

#include <algorithm>

#include "boot/grub/partition_root.h"
#include "boot/views/errors.h"

namespace kel {
namespace {

using Common::Error;
using Common::ErrorRecord;

template <class Test>
bool hasExtentOn(const partition_info& partition, const DiskPtr& disk, Test passes) {
  return std::ranges::any_of(partition.getLocations(), [&](const LocationPtr& extent) {
    return samePartitionLocation(extent->getDisk(), disk) && passes(*extent);
  });
}

Error findOnComputerOf(const DiskPtr& disk, const VolumePredicate& predicate, PartitionPtr& found) {
  found = nullptr;
  if (!disk || !disk->getComputer()) return ErrorRecord::create(DetectionError::noMatch);
  return findPartitionWhere(sliceOf(*disk), predicate, found);
}

/// Extents without a drive number come last.
std::uint32_t rankAtStart(const LocationPtr& extent) {
  const DiskPtr disk = extent->getDisk();
  return disk && disk->getBiosNumber() ? disk->getBiosNumber() : ~0u;
}

}  // namespace

bool VolumeByLocationPredicate::matches(const PartitionPtr& partition) const {
  const auto beginsThere = [&](const volume_location& each) {
    return each.getStartSector() == extent_->getStartSector();
  };
  return hasExtentOn(*partition, extent_->getDisk(), beginsThere) && !isPlainPartitionAt(*partition, *extent_);
}

bool VolumeByDiskSectorPredicate::matches(const PartitionPtr& partition) const {
  return hasExtentOn(*partition, disk_, [&](const volume_location& each) {
    return sector_ >= each.getStartSector() && sector_ - each.getStartSector() < each.getSectorCount();
  });
}

bool VolumeByDiskAndFilePredicate::matches(const PartitionPtr& partition) const {
  PartitionRoot root(partition);
  std::string path;
  return hasExtentOn(*partition, disk_, [](const volume_location&) { return true; }) && findGrubFile(root, name_, path);
}

bool isPlainPartitionAt(const partition_info& partition, const volume_location& extent) {
  return samePartitionLocation(partition.getDisk(), extent.getDisk()) &&
         partition.getStartSector() == extent.getStartSector();
}

Error findPartitionWhere(const ComputerSlice& slice, const VolumePredicate& predicate, PartitionPtr& found) {
  found = nullptr;
  const auto disks = slice.getDisks();
  if (!disks) return ErrorRecord::create(DetectionError::missing);
  for (const DiskPtr& disk : all(disks)) {
    found = findFirst(disk->getPartitions(), [&](const PartitionPtr& each) { return predicate.matches(each); });
    if (found) return {};
  }
  return ErrorRecord::create(DetectionError::notFound);
}

Error findVolumeByLocation(const ComputerSlice& slice, const LocationPtr& extent, PartitionPtr& found) {
  return findPartitionWhere(slice, VolumeByLocationPredicate(extent), found);
}

Error findPartitionByDiskSector(const DiskPtr& disk, std::uint64_t sector, PartitionPtr& found) {
  return findOnComputerOf(disk, VolumeByDiskSectorPredicate(disk, sector), found);
}

Error findPartitionByDiskAndFile(const DiskPtr& disk, const std::string& name, PartitionPtr& found) {
  return findOnComputerOf(disk, VolumeByDiskAndFilePredicate(disk, name), found);
}

Error volumeOfPartition(const PartitionPtr& partition, PartitionPtr& volume) {
  volume = partition;
  if (!partition) return {};
  const DiskPtr disk = partition->getDisk();
  if (!disk || !disk->getComputer()) return ErrorRecord::create(DetectionError::noMatch);
  const std::vector<LocationPtr> extents = partition->getLocations();
  if (PartitionPtr found; extents.size() == 1 && findVolumeByLocation(sliceOf(*disk), extents[0], found).ok())
    volume = found;
  return {};
}

Error plainPartitionOfVolume(const PartitionPtr& volume, PartitionPtr& partition) {
  const std::vector<LocationPtr> extents = volume->getLocations();
  if (extents.empty() || (extents.size() == 1 && isPlainPartitionAt(*volume, *extents[0]))) {
    partition = volume;
    return {};
  }
  const LocationPtr first = *std::ranges::min_element(extents, {}, rankAtStart);
  const DiskPtr disk = first->getDisk();
  partition = disk ? disk->findPartitionAt(first->getStartSector()) : nullptr;
  return partition ? Error() : ErrorRecord::create(DetectionError::notFound);
}

}  // namespace kel
