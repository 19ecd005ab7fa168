#include "boot/starting/other_firmware.h"

#include "boot/detection/boot_sector_probe.h"
#include "boot/files/copy_files.h"
#include "boot/files/files.h"
#include "boot/menus/bcd_store.h"
#include "boot/starting/boot_code.h"
#include "boot/starting/boot_files.h"
#include "boot/starting/esp_fixer.h"
#include "boot/views/walkers.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::Error;

/// Runs the work on the partition's root. What the volume still holds in memory is written after a failure too.
template <class Work>
Error inRootOf(const PartitionPtr& partition, Work work) {
  const auto root = partition->openRootDirectory();
  if (!root) return bootError(BootError::bootPartitionUnusable);
  const Error error = work(*root), late = writeBack(*root);
  return error.failed() ? error : late;
}

Error restoreEntriesIn(rio_dir& directory, BcdStoreKind kind, const RestoreContext& context, const PartitionPtr& system,
                       const PartitionPtr& holder, bool hadStore) {
  Error reason;
  const MenuPtr store = openBcdParser(directory, kind, false, &reason);
  if (!store) return bootError(BootError::storeNotOpened, reason);
  return restoreSystemEntries(context, store, system, holder, !hadStore);
}

Error ensureBootmgrCode(const PartitionPtr& partition) {
  if (probeBootSector(*partition) == BootSectorKind::bootmgr) return {};
  const bool isNtfs = partition->getFileSystemType() == resizer::FSType::ntfs;
  return isNtfs ? writeNtfsBootCode(partition) : writeFatBootCode(partition);
}

/// What its finder has found, in the order of the table.
template <class Finder>
struct Collecting : Finder {
  using Finder::Finder;
  Walk onFound(const PartitionPtr& partition) override {
    found.push_back(partition);
    return Walk::goOn;
  }
  std::vector<PartitionPtr> found;
};

}  // namespace

Error restoreBiosBootabilityOnActivePartition(const RestoreContext& context, const PartitionPtr& active,
                                              const PartitionPtr& system) {
  const Error error = inRootOf(active, [&](rio_dir& root) {
    const bool hadStore = ESPFixerBase::fileExists(root, u"Boot\\BCD");
    const Error copied = restoreBcdOnBootPartition(context, root, system);
    return copied.failed() ? copied : restoreEntriesIn(root, StoreBios, context, system, active, hadStore);
  });
  // Last, so that the partition starts what it did before until the boot manager has all it needs.
  return error.failed() ? error : ensureBootmgrCode(active);
}

Repair restoreBiosBootability(const RestoreContext& context, const PartitionPtr& system) {
  Collecting<FindActiveFatOrNtfsPartition> active(false);
  const Error walk = visitDiskPartitions(system->getDisk(), active);
  if (active.found.empty()) return {bootError(BootError::bootPartitionUnusable, walk)};
  const Repair code = ensureMbrBootCode(system->getDisk());
  if (code.error.failed()) return {bootError(BootError::bootPartitionUnusable, code.error)};
  const Error error = restoreBiosBootabilityOnActivePartition(context, active.found.front(), system);
  return {error, code.changed || error.ok()};
}

Error restoreUefiBootabilityOnEsp(const RestoreContext& context, const PartitionPtr& esp, const PartitionPtr& system) {
  return inRootOf(esp, [&](rio_dir& root) {
    const auto efi = openOrMakeSubdirectory(root, u"EFI");
    if (!efi) return bootError(BootError::notOpened, root.takeError());
    const auto microsoft = openOrMakeSubdirectory(*efi, u"Microsoft");
    if (!microsoft) return bootError(BootError::storeNotOpened, efi->takeError());
    const bool hadStore = ESPFixerBase::fileExists(*microsoft, u"Boot\\BCD");
    const Error copied = hasOriginIdentifier(esp) && hadStore ? Error() : restoreBcdOnEsp(context, esp, *efi, system);
    return copied.failed() ? copied : restoreEntriesIn(*microsoft, StoreEfi, context, system, esp, hadStore);
  });
}

Repair restoreUefiBootabilityFromBios(const RestoreContext& context, const PartitionPtr& system) {
  Collecting<FindEfiSystemPartitionFunctor> esps;
  const Error walk = visitDiskPartitions(system->getDisk(), esps);
  if (esps.found.empty()) return {bootError(BootError::bootPartitionUnusable, walk)};
  Repair repair;
  for (const PartitionPtr& esp : esps.found) {
    Error error = restoreUefiBootabilityOnEsp(context, esp, system);
    repair.changed |= error.ok();
    if (error.ok()) error = runWindowsEspFixers(esp).error;
    if (repair.error.ok()) repair.error = error;
  }
  return repair;
}

}  // namespace kel
