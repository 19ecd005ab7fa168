// Finds Linux by the menus of its loaders, and ESX by its own. A loader that can't be read is only traced.
#pragma once

#include "boot/detection/detection_run.h"
#include "boot/views/walkers.h"

namespace kel {

/// The directory is the partition's \EFI.
void detectUefiLoaders(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& efiDirectory);
void detectUefiLoaderIn(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& directory);

/// What a BIOS would start from the disk.
void detectBiosLoaders(DetectionRun& run, const DiskPtr& disk);
// The BIOS boot partition may be empty.
void detectDiskGrub(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& biosBoot);
void detectPartitionGrub(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition,
                         const PartitionPtr& biosBoot);

Common::Error detectEsx(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition);

}  // namespace kel
