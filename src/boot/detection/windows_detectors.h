// Finds Windows 9x by its files, and the systems of the NT family by the menus that start them. What they miss, they
// only trace.
#pragma once

#include "boot/detection/detection_run.h"

namespace kel {

void detectWin9x(DetectionRun& run, const PartitionPtr& partition);

// The partition holds the loader, and the directory is its root.
void detectNtLoader(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, i_dir& root);
void detectBootManager(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, i_dir& root);
void detectNtOnPartition(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition);
void detectBootManagerOnPartition(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition);
/// The directory is the partition's \EFI.
void detectEfiBootManager(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& efiDirectory);

/// The directory is the one that the menu was opened on.
void readBootMenu(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, nt_boot_parser& menu,
                  i_dir& directory);

/// The root of a volume through which the files of its Windows can be read; null when it can't be opened.
std::shared_ptr<rio_dir> openWindowsRootDirectory(const PartitionPtr& partition);
/// The folder of a Windows that was found.
[[nodiscard]] Common::Error openSystemRootDirectory(const os_info& system, std::unique_ptr<rio_dir>& out);

}  // namespace kel
