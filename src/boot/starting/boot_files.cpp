/*
 * Brings back the files and menu entries by which Windows' boot manager starts a restored system.
 * The source is the system's origin in the live workspace: its Boot folder supplies the loaders,
 * and the partition it boots from supplies the BCD store. The two restoreBcd functions copy files
 * first and the store last, one for a BIOS boot partition and one for an EFI system partition.
 * restoreSystemEntries then works on an opened store, either adding an entry for the system or
 * pointing the existing entries at the new places. Steps are chained as Repairs, which carry both
 * the error and whether something was changed.
 */
#include "boot/starting/boot_files.h"

#include "boot/detection/os_info.h"
#include "boot/detection/windows_detectors.h"
#include "boot/detection/windows_files.h"
#include "boot/files/copy_files.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"
#include "boot/files/windows_loader.h"
#include "boot/menus/bcd_store.h"
#include "boot/menus/entry_retargeter.h"
#include "boot/starting/esp_fixer.h"
#include "boot/views/walkers.h"
#include "platform/windows/hive/log.h"

namespace kel {
namespace {

using Common::Error;

Error asCopyFailure(const Error& error) { return error.ok() ? error : bootError(BootError::fileMissing, error); }

// True if the present file is of the same version or newer. If the versions can't be compared, -1
// stands in and the file counts as older, so it is copied again.
bool isAsNew(i_dir& present, i_dir& offered, const char16_t* name) {
  return compareExecutableVersions(present, name, offered, name).value_or(-1) >= 0;
}

Repair copyIfThere(i_dir& from, const char16_t* name, rio_dir& to) {
  // A file the source doesn't have is no failure: the result is an empty Repair.
  return canOpenFile(from, name) ? changedUnless(asCopyFailure(copyFileInto(from, name, to, name))) : Repair();
}

using LoaderCheck = Error (*)(i_dir&, const char16_t*);

/// All but the file that tells the version, which has to come last: by it a second run knows that all is there. A
/// damaged loader replaces nothing.
Repair copyBootFiles(i_dir& from, rio_dir& to, const char16_t* loader, LoaderCheck check, const char16_t* versioned) {
  // The check comes before the first copy, so a damaged source leaves the target as it was. A
  // source without the loader isn't checked, and its other files are still copied.
  if (const Error damage = canOpenFile(from, loader) ? check(from, loader) : Error(); damage.failed()) return {damage};
  const Repair copy = copyTreeInto(from, to, versioned);
  return {asCopyFailure(copy.error), copy.changed};
}

/// The one that started the system's origin. It comes after the boot files, for a store that an unfinished run has left
/// would pass for the partition's own.
Repair copyStoreIfMissing(const RestoreContext& context, const PartitionPtr& system, BcdStoreKind kind, rio_dir& boot) {
  // A store that is already there is kept, whatever its entries say.
  if (ESPFixerBase::fileExists(boot, u"BCD")) return {};
  const PartitionPtr origin = findOriginInLive(context, system);
  if (!origin) return {bootError(BootError::bootPartitionUnusable)};
  const auto windows = findWindowsSystemOn(origin);
  if (!windows) return {bootError(kind == StoreBios ? BootError::noSingleSystem : BootError::bootPartitionUnusable)};
  const PartitionPtr holder = windows->getBootPartition();
  // The origin may start in another way than the target, so its own partition decides which store
  // is opened. The kind asked for only chooses the error above.
  const auto store = openBootDirectory(*holder, isEfiSystemPartition(*holder) ? StoreEfi : StoreBios);
  if (!store) return {bootError(BootError::storeNotOpened)};
  Repair files;
  // The logs go before the store. Once BCD exists, the check at the top ends a later run, which
  // would then not fetch a missing log.
  for (const char16_t* suffix : Fdisk::hiveLogSuffixes)  // without them, one that wasn't closed can't be changed
    files = files.then([&] { return copyIfThere(*store, (Common::WString(u"BCD") + suffix).c_str(), boot); });
  return files.then([&] { return changedUnless(asCopyFailure(copyFileInto(*store, u"BCD", boot, u"BCD"))); });
}

/// Offers a new entry what the store of the system's origin has for it. A BCD store has nothing to hand over.
Error importOriginsEntries(const RestoreContext& context, const PartitionPtr& system, nt_boot_entry& added) {
  const PartitionPtr origin = findOriginInLive(context, system);
  const auto windows = origin ? findWindowsSystemOn(origin) : nullptr;
  // No origin, or no Windows found on it, means nothing to import and isn't a failure. From here
  // on, a store that can't be opened is one.
  if (!windows) return {};
  const PartitionPtr holder = windows->getBootPartition();
  if (!holder->openRootDirectory()) return bootError(BootError::bootPartitionUnusable);
  const MenuPtr store =
      openMenu({isEfiSystemPartition(*holder) ? WindowsMenu::efiStore : WindowsMenu::biosStore, holder});
  if (!store) return bootError(BootError::storeNotOpened);
  const Error collected = store->reservedOperation();
  return collected.ok() ? added.reservedOperation() : bootError(BootError::entryNotCreated, collected);
}

// Entries are retargeted first, then the boot manager's own device is set to the holder. A store
// without a boot manager entry is accepted as it is.
Error followOrigin(BcdEntryRetargeter& retargeter, nt_boot_parser& store, const partition_info& origin,
                   const partition_info& holder) {
  Error error = retargeter.retargetAllEntries(origin.getDisk(), LoaderEfi);
  const MenuEntryPtr manager = store.bootManagerEntry();
  if (error.failed() || !manager) return error;
  error = retargeter.updateDeviceChecked(*manager, holder, ApplicationDevice);
  // The manager may point to the holder already, which is the wanted state and no error.
  return error.code() == BootError::nothingToChange ? Error() : error;
}

}  // namespace

// Walks from the live origin's system root to Boot and then to PCAT or EFI. Null if a step is
// missing; callers decide whether that is a failure.
std::unique_ptr<rio_dir> openWindowsBootFilesDir(const RestoreContext& context, const PartitionPtr& partition,
                                                 BootFilesKind kind) {
  const PartitionPtr origin = findOriginInLive(context, partition);
  const auto windows = origin ? findWindowsSystemOn(origin) : nullptr;
  std::unique_ptr<rio_dir> systemRoot;
  if (!windows || openSystemRootDirectory(*windows, systemRoot).failed()) return nullptr;
  const auto boot = openSubdirectory(*systemRoot, u"Boot");
  return boot ? openSubdirectory(*boot, kind == BootFilesKind::pcat ? u"PCAT" : u"EFI") : nullptr;
}

Repair restoreBcdOnBootPartition(const RestoreContext& context, rio_dir& root, const PartitionPtr& system) {
  constexpr const char16_t* loader = u"bootmgr";
  // The loader keeps its version to itself. The memory test comes with it, and has the same.
  constexpr const char16_t* versioned = u"memtest.exe";
  const auto pcat = openWindowsBootFilesDir(context, system, BootFilesKind::pcat);
  const auto boot = pcat ? openOrMakeSubdirectory(root, u"Boot") : nullptr;
  if (!boot) return {bootError(BootError::notOpened, root.takeError())};
  Repair files;
  // A current memory test alone isn't enough: the loader in the root may be missing or damaged
  // while the version still matches. The memory test is copied last, so a run that stopped earlier
  // is recognised by its old or absent version.
  if (!isAsNew(*boot, *pcat, versioned) || checkBiosLoader(root, loader).failed()) {
    files = copyBootFiles(*pcat, *boot, loader, checkBiosLoader, versioned)
                .then([&] { return copyIfThere(*pcat, loader, root); })
                .then([&] { return copyIfThere(*pcat, versioned, *boot); });
  }
  // Also runs when the files were up to date, since the store may be missing by itself.
  return files.then([&] { return copyStoreIfMissing(context, system, StoreBios, *boot); });
}

Repair restoreBcdOnEsp(const RestoreContext& context, const PartitionPtr& esp, rio_dir& efi,
                       const PartitionPtr& system) {
  constexpr const char16_t* loader = u"bootmgfw.efi";
  const auto files = openWindowsBootFilesDir(context, system, BootFilesKind::efi);
  // Without source files, only an unmatched EFI system partition is a failure; for another one
  // there is simply nothing to do.
  if (!files) return {isUnmatchedPartition(context, esp) ? bootError(BootError::notOpened) : Error()};
  // Microsoft has to exist already; only Boot below it is made when missing.
  const auto microsoft = openSubdirectory(efi, u"Microsoft");
  const auto boot = microsoft ? openOrMakeSubdirectory(*microsoft, u"Boot") : nullptr;
  if (!boot) return {bootError(BootError::notOpened)};
  const auto copyStore = [&] { return copyStoreIfMissing(context, system, StoreEfi, *boot); };
  // Here the loader tells its own version. It has to be both current and sound, and then only the
  // store may still be missing.
  if (isAsNew(*boot, *files, loader) && checkEfiLoader(*boot, loader).ok()) return copyStore();

  // The loader itself is the versioned file, so it is held back from the tree and copied after it.
  // The fallback loader is renewed only on this path, where files were replaced.
  return copyBootFiles(*files, *boot, loader, checkEfiLoader, loader)
      .then([&] { return copyIfThere(*files, loader, *boot); })
      .then(copyStore)
      .then([&] {
        const Repair fallback = WinESPFixer(esp).fix();
        return Repair{asCopyFailure(fallback.error), fallback.changed};
      });
}

Repair restoreSystemEntries(const RestoreContext& context, const MenuPtr& store, const PartitionPtr& system,
                            const PartitionPtr& holder, bool isStoreCopied) {
  if (!store) return {bootError(BootError::noStore)};
  BcdEntryRetargeter retargeter(context, store, holder);
  // Such a holder was there before and its store is its own, so the system gets a new entry and
  // the entries of other systems aren't retargeted. In the other cases the store came with the
  // copy or the restore, and its entries are made to follow.
  if (!isStoreCopied && !hasOriginIdentifier(holder) && !isUnmatchedPartition(context, holder)) {
    MenuEntryPtr added;
    return changedUnless(retargeter.createWindowsEntry(*system, added)).then([&] {
      return Repair{importOriginsEntries(context, system, *added)};
    });
  }
  const PartitionPtr origin = findOriginInSnapshot(context, system);
  // With no origin in the snapshot there is no single disk to follow, so the retargeter does its
  // general run.
  if (!origin) return {retargeter.run(), retargeter.hasChanged()};
  retargeter.setEntryDisk(origin->getDisk());
  retargeter.setRecreatePartition(origin);
  Error error;
  // Two errors are kept apart: error comes from changing the entries, written from storing them
  // together. If storing fails, that is what gets reported.
  const Error written = store->writeTogether([&] { error = followOrigin(retargeter, *store, *origin, *holder); });
  return written.ok() ? Repair{error, retargeter.hasChanged()}
                      : Repair{bootError(BootError::deviceNotUpdated, written)};
}

}  // namespace kel
