/*
 * Opens a partition's BCD store or boot.ini and first lets a trial tell whether an entry has to
 * change. Only if so does it check that the files may change and run the retargeter. The edits are
 * then written back through the root directory, and the result carries both the error and whether
 * anything changed.
 */
#include "boot/menus/menu_repair.h"

#include "boot/files/files.h"
#include "boot/menus/boot_ini.h"
#include "boot/menus/entry_retargeter.h"
#include "boot/windows/volume_state.h"

namespace kel {
namespace {

using Common::Error;

Repair retarget(const RestoreContext& context, const MenuPtr& menu, const PartitionPtr& partition, rio_dir& root) {
  BcdEntryRetargeter retargeter(context, menu, partition);
  // Braces evaluate from left to right, so hasChanged is asked after the run, as it must be.
  Repair repair{retargeter.run(), retargeter.hasChanged()};
  if (const Error late = repair.changed ? writeBack(root) : Error(); late.failed()) {
    repair.error = bootError(BootError::deviceNotUpdated, late);
  }
  return repair;
}

bool isUpToDate(const RestoreContext& context, const MenuPtr& menu, const PartitionPtr& partition) {
  return BcdEntryRetargeter(context, menu, partition).isUpToDate();
}

}  // namespace

Repair repairBcdStore(const RestoreContext& context, const PartitionPtr& partition, BcdStoreKind kind) {
  const auto root = partition->openRootDirectory();
  const auto folder = !root ? nullptr : kind == StoreEfi ? root->openDir(u"EFI\\Microsoft") : root->openSelf();
  if (!folder) return {};
  Error reason;
  // This store serves the trial alone, and its pointer ends with the if; the one to be edited is
  // opened anew after the check. Without a store, or with nothing to change, the reason from
  // opening is all there is to report.
  if (const MenuPtr store = openBcdParser(*folder, kind, true, &reason);
      !store || isUpToDate(context, store, partition)) {
    return {reason};
  }
  if (Error error = checkFilesMayChange(*root); error.failed()) return {error};
  const MenuPtr store = openBcdParser(*folder, kind, false, &reason);
  return store ? retarget(context, store, partition, *root) : Repair{reason};
}

Repair repairBootIni(const RestoreContext& context, const PartitionPtr& partition) {
  const auto root = partition->openRootDirectory();
  Error reason;
  const MenuPtr menu = root ? createBootIniParser(*root, &reason) : nullptr;
  if (!menu || menu->partitionNumbering() >= numberingSchemes) return {};
  if (reason.failed() || isUpToDate(context, menu, partition)) return {reason};
  if (Error error = checkFilesMayChange(*root); error.failed()) return {error};
  return retarget(context, menu, partition, *root);
}

}  // namespace kel
