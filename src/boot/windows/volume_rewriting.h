// Makes the names that a Windows has for its volumes follow the partitions to what they are now.
#pragma once

#include "boot/repair/correspondence.h"
#include "boot/views/finders.h"
#include "boot/windows/registry_fixups.h"

namespace kel {

/// Leads from the layout that a registry was written for to the present one.
struct PartitionMapping {
  const RestoreContext& context;
  ComputerSlice former;
  DiskPtr formerDisk;  // that held the Windows
  /// The Windows' own, which win where several copies were made of one partition.
  PartitionPtr preferredPartition;
  DiskPtr preferredDisk;
  /// Whether a partition is followed by its identifier and the pairs; else to the copies that were made of it.
  bool byIdentifier = true;
};

/// Empty when nothing stands for the former partition now.
PartitionPtr mapPartition(const PartitionMapping& mapping, const PartitionPtr& former);
PartitionPtr findResultingByOrigin(const PartitionMapping& mapping, const PartitionPtr& former);
std::vector<PartitionPtr> collectLivePartitionsByOrigin(const RestoreContext& context, const PartitionPtr& former);

/// Whether restoreMountedDevices would change a value of the key.
bool hasStaleMountedDevices(const PartitionMapping& mapping, Fdisk::RegKey& mountedDevices);
/// Whether cloneMovedVolumeInstanceKeys would add a key to these.
bool hasMovedVolumeInstances(const PartitionMapping& mapping, Fdisk::RegKey& instances);

// Both answer whether they changed something, and throw when the hive doesn't take it.
/// Values that are right stay, and so do those whose partition isn't known.
bool restoreMountedDevices(const PartitionMapping& mapping, Fdisk::RegKey& mountedDevices);
/// Copies the instance key of every volume that moved or changed its size to the name of its new place.
bool cloneMovedVolumeInstanceKeys(const PartitionMapping& mapping, VolumeKeys keys);

}  // namespace kel
