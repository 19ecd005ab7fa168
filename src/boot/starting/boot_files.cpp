#include "boot/starting/boot_files.h"

#include "boot/detection/os_info.h"
#include "boot/detection/windows_detectors.h"
#include "boot/files/copy_files.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"
#include "boot/menus/bcd_store.h"
#include "boot/menus/entry_retargeter.h"
#include "boot/starting/esp_fixer.h"
#include "boot/views/trace.h"

namespace kel {
namespace {

using Common::Error;

Error asCopyFailure(const Error& error) { return error.ok() ? error : bootError(BootError::fileMissing, error); }

bool isAtLeastAsNew(i_dir& present, i_dir& offered, const char16_t* name) {
  return compareExecutableVersions(present, name, offered, name).value_or(-1) >= 0;
}

Error copyTree(i_dir& from, rio_dir& to) {
  bool cancelled = false;
  return asCopyFailure(copyDirectoryTree(from, to, cancelled));
}

/// former: the kind of store that started the system's origin.
Error copyStoreIfMissing(const RestoreContext& context, const PartitionPtr& system, BcdStoreKind former,
                         rio_dir& boot) {
  if (ESPFixerBase::fileExists(boot, u"BCD")) return {};
  const PartitionPtr origin = findOriginInLive(context, system);
  if (!origin) return bootError(BootError::bootPartitionUnusable);
  const auto windows = findWindowsSystemOn(origin);
  if (!windows) return bootError(former == StoreEfi ? BootError::noSingleSystem : BootError::bootPartitionUnusable);
  const auto store = openBootDirectory(*windows->getBootPartition(), former);
  if (!store) return bootError(BootError::storeNotOpened);
  return asCopyFailure(copyFileInto(*store, u"BCD", boot, u"BCD"));
}

Error followOrigin(BcdEntryRetargeter& retargeter, nt_boot_parser& store, const partition_info& origin,
                   const partition_info& holder) {
  Error error = retargeter.retargetAllEntries(origin.getDisk(), LoaderEfi);
  const MenuEntryPtr manager = store.bootManagerEntry();
  if (error.failed() || !manager) return error;
  error = retargeter.updateDeviceChecked(*manager, holder, ApplicationDevice);
  return error.code() == BootError::nothingToChange ? Error() : error;
}

}  // namespace

std::unique_ptr<rio_dir> openWindowsBootFilesDir(const RestoreContext& context, const PartitionPtr& partition,
                                                 BootFilesKind kind) {
  const PartitionPtr origin = findOriginInLive(context, partition);
  const auto windows = origin ? findWindowsSystemOn(origin) : nullptr;
  std::unique_ptr<rio_dir> systemRoot;
  if (!windows || openSystemRootDirectory(*windows, systemRoot).failed()) return nullptr;
  const auto boot = openSubdirectory(*systemRoot, u"Boot");
  return boot ? openSubdirectory(*boot, kind == BootFilesKind::pcat ? u"PCAT" : u"EFI") : nullptr;
}

Error restoreBcdOnBootPartition(const RestoreContext& context, rio_dir& root, const PartitionPtr& system) {
  const auto pcat = openWindowsBootFilesDir(context, system, BootFilesKind::pcat);
  const auto boot = pcat ? openOrMakeSubdirectory(root, u"Boot") : nullptr;
  if (!boot) return bootError(BootError::notOpened, root.takeError());
  Error error = copyStoreIfMissing(context, system, StoreEfi, *boot);
  if (error.failed() || isAtLeastAsNew(root, *pcat, u"bootmgr")) return error;

  // The boot manager comes last: by its version a second run tells that all is there.
  error = copyTree(*pcat, *boot);
  if (error.failed() || !ESPFixerBase::fileExists(*pcat, u"bootmgr")) return error;
  return asCopyFailure(copyFileInto(*pcat, u"bootmgr", root, u"bootmgr"));
}

Error restoreBcdOnEsp(const RestoreContext& context, const PartitionPtr& esp, rio_dir& efi,
                      const PartitionPtr& system) {
  const auto files = openWindowsBootFilesDir(context, system, BootFilesKind::efi);
  if (!files) return isUnmatchedPartition(context, esp) ? bootError(BootError::notOpened) : Error();
  const auto microsoft = openSubdirectory(efi, u"Microsoft");
  const auto boot = microsoft ? openOrMakeSubdirectory(*microsoft, u"Boot") : nullptr;
  if (!boot) return bootError(BootError::notOpened);
  Error error = copyStoreIfMissing(context, system, StoreBios, *boot);
  if (error.failed() || isAtLeastAsNew(*boot, *files, u"bootmgfw.efi")) return error;

  error = copyTree(*files, *boot);
  return error.ok() ? asCopyFailure(WinESPFixer(esp).fix().error) : error;
}

Error restoreSystemEntries(const RestoreContext& context, const MenuPtr& store, const PartitionPtr& system,
                           const PartitionPtr& holder, bool isStoreCopied) {
  if (!store) return bootError(BootError::noStore);
  BcdEntryRetargeter retargeter(context, store, holder);
  if (!isStoreCopied && !hasOriginIdentifier(holder) && !isUnmatchedPartition(context, holder)) {
    MenuEntryPtr added;
    return retargeter.createWindowsEntry(*system, added);
  }
  const PartitionPtr origin = findOriginInSnapshot(context, system);
  if (!origin) return retargeter.run();
  retargeter.setEntryDisk(origin->getDisk());
  retargeter.setRecreatePartition(origin);
  Error error;
  const Error written = store->writeTogether([&] { error = followOrigin(retargeter, *store, *origin, *holder); });
  return written.failed() ? bootError(BootError::deviceNotUpdated, written) : error;
}

}  // namespace kel
