/*
 * Decides whether the registry of a restored Windows still describes its former disks, and if so
 * rewrites it. Both entry points first map the system partition to the disk it had before, then
 * compare the SYSTEM hive with that mapping, read-only. The repair goes on to open the hive for
 * writing, correct the volume keys and MountedDevices in one go, mark the boot status and, for a
 * restore flagged in the workspace, set a value in the SOFTWARE hive. The result carries an error
 * and whether anything was changed, and the latter decides if the volume is written back.
 */
#include "boot/windows/registry_repair.h"

#include "boot/files/files.h"
#include "boot/windows/mounted_devices.h"
#include "boot/windows/volume_rewriting.h"
#include "boot/windows/volume_state.h"

namespace kel {
namespace {

using Common::Error;
using Fdisk::RegKey;

constexpr std::uint8_t dynamicDiskType = 0x42;

// Pairs the disk that the partition is on now with the one it had before. Nothing comes back when
// either is unknown, and then there is nothing to repair.
std::optional<PartitionMapping> findMapping(const RestoreContext& context, const PartitionPtr& partition) {
  const PartitionPtr counterpart = findCounterpartPartition(context, partition);
  const DiskPtr disk = partition->getDisk();
  if (!disk) return std::nullopt;
  // A Windows that came back with its old identity has no counterpart, but its other drives may have one.
  const DiskPtr formerDisk = counterpart ? counterpart->getDisk() : findSnapshotDisk(context, disk);
  if (!formerDisk) return std::nullopt;
  // byIdentifier is true when the snapshot holds no origin for the partition. Only then do the
  // hives have to show by their contents that they are stale; with an origin, findOutIfStale takes
  // it for granted.
  return PartitionMapping{.context = context,
                          .former = sliceOf(*formerDisk),
                          .formerDisk = formerDisk,
                          .preferredPartition = partition,
                          .preferredDisk = disk,
                          .byIdentifier = !findOriginInSnapshot(context, partition)};
}

/// A Windows that came from UEFI to a BIOS has never seen the partition that it starts from now.
void addVolumeNameEntry(const PartitionMapping& mapping, const PartitionPtr& bootPartition, RegKey& system,
                        RegKey& mountedDevices) {
  const ComputerPtr& before = mapping.former.computer;
  if (!before || before->getEngineValue209() != 1 || mapping.preferredDisk->getComputer()->getEngineValue209() != 0)
    return;
  // A boot partition with a counterpart was there before, so restoring the entries already covers
  // it.
  if (!bootPartition || findCounterpartPartition(mapping.context, bootPartition)) return;
  const DiskPtr disk = bootPartition->getDisk();
  const RecordBytes record =
      makeNtSignatureRecord(disk->getEngineValue261(), bootPartition->getStartSector() * disk->getSectorSize());
  // The table is loaded afresh to include what restoreMountedDevices has just written. volumeId is
  // only a preference: a drive letter or volume name on the same record is found as well, and then
  // no entry is added.
  if (findMountedDeviceByData(loadMountedDevices(system), record, MountName::volumeId)) return;
  // The empty GUID has a random one drawn, so the name doesn't clash with an existing one.
  setValue(mountedDevices, makeVolumeIdName({}).c_str(), {"BNR", record});
}

void repairControlSet(const PartitionMapping& mapping, RegKey& controlSet) {
  const ComputerPtr computer = mapping.preferredDisk->getComputer();
  const KeyPtr volumeClass = controlSet.openKey(volumeClassPath), instances = controlSet.openKey(volumeInstancesPath);
  if (volumeClass && instances) {
    // Moved volumes come first, since their new keys carry on the old ones' contents. The second
    // call then fills in only the partitions that still have no key.
    cloneMovedVolumeInstanceKeys(mapping, {*volumeClass, *instances});
    addVolumeInstanceKeys(*computer, {*volumeClass, *instances});
  }
  const auto isDynamic = [](const DiskPtr& disk) { return disk->getEngineValue271() == dynamicDiskType; };
  // Without such a disk there is no group, and to ask for it has all disks read once more.
  if (std::ranges::any_of(all(computer->getDisks()), isDynamic))
    writeDmioBootInfo(*computer, controlSet, isDynamic(mapping.preferredDisk));
}

// The two halves don't depend on each other: without a usable control set, the drive letters are
// still restored. What either throws ends both and goes up to changeHive.
void repairSystemHive(const PartitionMapping& mapping, const PartitionPtr& bootPartition, RegKey& system) {
  if (KeyPtr controlSet; openCurrentControlSet(system, controlSet).ok()) repairControlSet(mapping, *controlSet);
  if (const KeyPtr mountedDevices = system.openKey(u"MountedDevices")) {
    restoreMountedDevices(mapping, *mountedDevices);
    addVolumeNameEntry(mapping, bootPartition, system, *mountedDevices);
  }
}

// Runs the changes as one unit. An exception from a setter leaves through writeTogether and comes
// back as it is, with no change written; an error that writeTogether returns itself is wrapped as
// hiveNotChanged. A hive that doesn't open is reported before the changes are called.
Error changeHive(i_dir& config, const char16_t* name, const std::function<void(RegKey&)>& changes) {
  Error error;
  const KeyPtr root = openHive(config, name, false, &error);
  if (!root) return error;
  try {
    error = root->writeTogether([&] { changes(*root); });
  } catch (const Error& failure) {
    return failure;
  }
  return error.ok() ? error : bootError(BootError::hiveNotChanged, error);
}

/// Up to Windows 2003, volumes are known by their length too, which no drive letter tells.
bool hasStaleVolumeKeys(const PartitionMapping& mapping, RegKey& system) {
  KeyPtr controlSet;
  // Without a control set there are no volume keys to repair, so this counts as not stale, not as
  // an error.
  if (openCurrentControlSet(system, controlSet).failed()) return false;
  const KeyPtr volumeClass = controlSet->openKey(volumeClassPath), instances = controlSet->openKey(volumeInstancesPath);
  return volumeClass && instances && hasMovedVolumeInstances(mapping, *instances);
}

/// Only reads: a hive that couldn't be changed is no trouble as long as it needn't be.
Error findOutIfStale(const PartitionMapping& mapping, i_dir& config, bool& isStale) {
  Error error;
  const KeyPtr system = openHive(config, u"system", true, &error);
  const KeyPtr mountedDevices = system ? system->openKey(u"MountedDevices") : nullptr;
  // The cheapest test stands first and spares the others. The answer is set even if the hive
  // didn't open, so callers have to look at the error too.
  isStale = !mapping.byIdentifier || (mountedDevices && hasStaleMountedDevices(mapping, *mountedDevices)) ||
            (system && hasStaleVolumeKeys(mapping, *system));
  return error;
}

Repair repairFiles(const PartitionMapping& mapping, const os_info& system, i_dir& root) {
  const Common::WString systemRoot = system.getSystemRoot();
  const auto config = openConfigDirectory(root, systemRoot);
  // No folder of hives means no registry to repair, which is no error.
  if (!config) return {};
  bool isStale = false;
  if (Error error = findOutIfStale(mapping, *config, isStale); error.failed()) return {error};
  const bool hasBothHives = !hivesMissing(root, systemRoot);
  const bool isBareMetal = hasBothHives && mapping.context.liveWorkspace->getEngineFlag368();
  if (!isStale && !isBareMetal) return {};
  // Asked only now that something is to be written, so a volume that can't be changed is no
  // trouble when its hives are in order.
  if (Error error = checkFilesMayChange(root); error.failed()) return {error};

  Repair repair;
  if (isStale) {
    repair.error = changeHive(*config, u"system",
                              [&](RegKey& hive) { repairSystemHive(mapping, system.getBootPartition(), hive); });
    // Noted before the boot status is marked: if that fails, the hive has been changed all the
    // same and still has to be written back.
    repair.changed = repair.error.ok();
    if (repair.changed && hasBothHives) repair.error = markBootStatus(root, systemRoot);
  }
  if (isBareMetal && repair.error.ok()) {
    // Runs only if the steps before went well. The |= keeps a change of the SYSTEM hive on record
    // when the service isn't known here.
    repair.error = changeHive(*config, u"software", [&](RegKey& hive) { repair.changed |= setBareMetalFlag(hive); });
  }
  return repair;
}

}  // namespace

// Asks the same questions as the repair but changes nothing. A partition without mapping, root or
// hive folder is simply not due.
Error isRegistryRepairDue(const RestoreContext& context, const os_info& system, bool& isDue) {
  isDue = false;
  const auto mapping = findMapping(context, system.getSystemPartition());
  const auto root = mapping ? system.getSystemPartition()->openRootDirectory() : nullptr;
  const auto config = root ? openConfigDirectory(*root, system.getSystemRoot()) : nullptr;
  if (!config) return {};
  const Error error = findOutIfStale(*mapping, *config, isDue);
  // The workspace's flag makes a repair due by itself, even when no key is stale.
  isDue |= context.liveWorkspace->getEngineFlag368();
  return error;
}

Repair repairSystemRegistry(const RestoreContext& context, const os_info& system) {
  const PartitionPtr partition = system.getSystemPartition();
  // Only a Windows of the NT line has these hives; for other systems the result is empty, without
  // change or error.
  const auto mapping = partition && isNtOsType(system.getType()) ? findMapping(context, partition) : std::nullopt;
  if (!mapping) return {};
  const auto root = partition->openRootDirectory();
  if (!root) return {bootError(BootError::notOpened)};
  Repair repair = repairFiles(*mapping, system, *root);
  // Changes count only once the volume has taken them, so a late failure is reported as
  // hiveNotChanged. An earlier error is kept, as it lies nearer the cause.
  if (const Error late = repair.changed ? writeBack(*root) : Error(); late.failed() && repair.error.ok()) {
    repair.error = bootError(BootError::hiveNotChanged, late);
  }
  return repair;
}

}  // namespace kel
