// The way from a partition of the model to its files: FileSystemMountHandler::OpenPartition, and what ends it.
#pragma once

#include "fsdrivers/driver_factory.h"

class stddisk;
class vol_handler;

/// Brings the changes of all open partitions to their disks and lets go of them: what is still open answers "not ready"
/// from then on. Fails also while a partition is mounted privately, which only its users can end.
[[nodiscard]] Common::Error closeAllPartitions();
/// The same for the drivers on one disk. A failure is logged, and leaves the volume marked for a check.
void closePartitionsOf(const stddisk& disk);

// Both are empty when there is none.
Common::WString getVolumeMountPath(vol_handler& volume);
/// A path for winnt_dir that names the volume by its device.
Common::WString getVolumeDevicePath(vol_handler& volume);
