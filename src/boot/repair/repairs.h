// The repairs of a computer after a commit; boot_restore.cpp has the order in which they run. Each changes only what
// leads to a partition of this commit and misses it.
#pragma once

#include "boot/grub/grub_layout.h"
#include "boot/repair/repair_run.h"

namespace kel {

/// Gives each changed partition what it needs to start from its kind of disk.
void restoreChangedPartitions(RepairRun& run);
/// For a system that starts from its own boot sector, which has to say where the partition lies.
Repair restoreBootSectorGeometry(const PartitionPtr& partition);

/// For a disk that a Windows starts from, and whose sector 0 was erased.
void restoreMbrBootCode(RepairRun& run);
/// A firmware entry and a fallback loader for an EFI system partition that was put back, and that no entry names.
void makeRecreatedEspsStart(RepairRun& run);

/// Every boot.ini and BCD store.
void fixBootMenusOfComputer(RepairRun& run);
/// The drive letters of each Windows.
void repairRegistries(RepairRun& run);
/// Changes nothing, and comes last: a damaged loader, or no menu that leads to it.
void reportWindowsThatCantStart(RepairRun& run);

/// Notes, before a commit, what starts by the maker's own boot loader.
std::vector<LoaderActivation> recordLoaderActivations(const WorkspacePtr& workspace);
/// Makes it start again where its partition was moved or put back: the engine has taken its record off then.
void recoverMakerLoader(RepairRun& run);

/// The loaders, menus and fstab of each Linux.
void retargetLinuxSystems(RepairRun& run);
/// Unless the partition has a fallback loader. The name is that of the system.
void copyLinuxFallbackLoader(RepairRun& run, const PartitionPtr& esp, const Common::WString& system);
/// Changes nothing: no loader is installed anew.
void reportErasedLinuxLoaders(RepairRun& run);
/// Tells of a GRUB on a GPT whose partition no search brings back. It starts, but can't be updated.
void noteLostBiosBootPartitions(RepairRun& run);

}  // namespace kel
