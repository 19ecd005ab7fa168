#include "boot/starting/other_firmware.h"

#include "boot/detection/boot_sector_probe.h"
#include "boot/files/copy_files.h"
#include "boot/files/files.h"
#include "boot/menus/bcd_store.h"
#include "boot/starting/boot_code.h"
#include "boot/starting/boot_files.h"
#include "boot/starting/esp_fixer.h"
#include "boot/views/walkers.h"
#include "boot/windows/volume_state.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::Error;

/// Runs the work on the partition's root. What the volume still holds in memory is written after a failure too.
template <class Work>
Repair inRootOf(const PartitionPtr& partition, Work work) {
  const auto root = partition->openRootDirectory();
  if (!root) return {bootError(BootError::bootPartitionUnusable)};
  if (Error error = checkFilesMayChange(*root); error.failed()) return {error};
  const Repair repair = work(*root);
  const Error late = writeBack(*root);
  return {repair.error.failed() ? repair.error : late, repair.changed};
}

Repair restoreEntriesIn(rio_dir& directory, BcdStoreKind kind, const RestoreContext& context,
                        const PartitionPtr& system, const PartitionPtr& holder, bool hadStore) {
  Error reason;
  const MenuPtr store = openBcdParser(directory, kind, false, &reason);
  if (!store) return {bootError(BootError::storeNotOpened, reason)};
  return restoreSystemEntries(context, store, system, holder, !hadStore);
}

Repair ensureBootmgrCode(const PartitionPtr& partition) {
  if (probeBootSector(*partition) == BootSectorKind::bootmgr) return {};
  const bool isNtfs = partition->getFileSystemType() == resizer::FSType::ntfs;
  return changedUnless(isNtfs ? writeNtfsBootCode(partition) : writeFatBootCode(partition));
}

struct FindActiveFatOrNtfsPartitionAndRestoreBiosBootability final : FindActiveFatOrNtfsPartition {
  FindActiveFatOrNtfsPartitionAndRestoreBiosBootability(const RestoreContext& disks, PartitionPtr windows)
      : FindActiveFatOrNtfsPartition(false), context(disks), system(std::move(windows)) {}

  Walk onFound(const PartitionPtr& active) override {
    repair = ensureMbrBootCode(active->getDisk());
    if (repair.error.failed()) repair.error = bootError(BootError::bootPartitionUnusable, repair.error);
    repair = repair.then([&] { return restoreBiosBootabilityOnActivePartition(context, active, system); });
    return Walk::stop;
  }

  const RestoreContext& context;
  const PartitionPtr system;
  Repair repair;
};

struct FindEfiSystemPartitionAndRestoreUefiBootability final : FindEfiSystemPartitionFunctor {
  FindEfiSystemPartitionAndRestoreUefiBootability(const RestoreContext& disks, PartitionPtr windows)
      : context(disks), system(std::move(windows)) {}

  Walk onFound(const PartitionPtr& esp) override {
    const Repair own = restoreUefiBootabilityOnEsp(context, esp, system).then([&] { return runWindowsEspFixers(esp); });
    repair = {repair.error.failed() ? repair.error : own.error, repair.changed || own.changed};
    return Walk::goOn;
  }

  const RestoreContext& context;
  const PartitionPtr system;
  Repair repair;
};

template <class Visitor>
Repair restoreOnOwnDisk(const RestoreContext& context, const PartitionPtr& system) {
  Visitor visitor(context, system);
  const Error walk = visitDiskPartitions(system->getDisk(), visitor);
  return visitor.result().ok() ? visitor.repair : Repair{bootError(BootError::bootPartitionUnusable, walk)};
}

}  // namespace

Repair restoreBiosBootabilityOnActivePartition(const RestoreContext& context, const PartitionPtr& active,
                                               const PartitionPtr& system) {
  const Repair files = inRootOf(active, [&](rio_dir& root) {
    const bool hadStore = ESPFixerBase::fileExists(root, u"Boot\\BCD");
    return restoreBcdOnBootPartition(context, root, system).then([&] {
      return restoreEntriesIn(root, StoreBios, context, system, active, hadStore);
    });
  });
  // Last, so that the partition starts what it did before until the boot manager has all it needs.
  return files.then([&] { return ensureBootmgrCode(active); });
}

Repair restoreBiosBootability(const RestoreContext& context, const PartitionPtr& system) {
  return restoreOnOwnDisk<FindActiveFatOrNtfsPartitionAndRestoreBiosBootability>(context, system);
}

Repair restoreUefiBootabilityOnEsp(const RestoreContext& context, const PartitionPtr& esp, const PartitionPtr& system) {
  return inRootOf(esp, [&](rio_dir& root) {
    const auto efi = openOrMakeSubdirectory(root, u"EFI");
    if (!efi) return Repair{bootError(BootError::notOpened, root.takeError())};
    const auto microsoft = openOrMakeSubdirectory(*efi, u"Microsoft");
    if (!microsoft) return Repair{bootError(BootError::storeNotOpened, efi->takeError())};
    const bool hadStore = ESPFixerBase::fileExists(*microsoft, u"Boot\\BCD");
    const Repair files = hasOriginIdentifier(esp) && hadStore ? Repair() : restoreBcdOnEsp(context, esp, *efi, system);
    return files.then([&] { return restoreEntriesIn(*microsoft, StoreEfi, context, system, esp, hadStore); });
  });
}

Repair restoreUefiBootabilityFromBios(const RestoreContext& context, const PartitionPtr& system) {
  return restoreOnOwnDisk<FindEfiSystemPartitionAndRestoreUefiBootability>(context, system);
}

}  // namespace kel
