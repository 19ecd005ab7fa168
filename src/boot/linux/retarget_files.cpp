/*
 * Leads from a loader or a root partition to the editors of its menu and fstab, and finally goes
 * over all menus and systems of the computer. The single calls turn exceptions into errors with a
 * cause, while the last pass traces each failure and carries on.
 */
#include "boot/linux/retarget_files.h"

#include "boot/linux/crypttab_retargeting.h"
#include "boot/linux/fstab_retargeting.h"
#include "boot/linux/menu_retargeting.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {

using Common::Error;

static Error failed(TextId text, const Error& cause) {
  return makeError(RetargetError::retargetingFailed, text).setCause(cause);
}

Error retargetBootConfiguration(const kel::GrubLoader& loader, FileRepair& repair) try {
  const kel::PartitionPtr partition = repair.realViewOf(loader.configPartition());
  // Thrown only to reach the handler below, which wraps it like any other failure.
  if (!partition) throw makeError(RetargetError::loaderWithoutPartition, Text::loaderWithoutPartition);
  return retargetMenuFile(repair, {partition, loader.configPath()});
} catch (const Error& error) {
  return failed(Text::linuxMenuNotChanged, error);
}

Error retargetFstab(const kel::PartitionPtr& root, FileRepair& repair) try {
  const kel::PartitionPtr real = repair.realViewOf(root);
  // Without a real view the partition is used as it was given.
  return retargetFstabOn(repair, real ? real : root);
} catch (const Error& error) {
  return failed(Text::fstabNotChanged, error);
}

void retargetRemainingFiles(FileRepair& repair) {
  for (const MenuFile& menu : findMenuFiles(repair.systems.commit().all))
    kel::traceFailure(retargetMenuFile(repair, menu));
  for (const LinuxSystem& system : repair.systems.all()) {
    kel::traceFailure(retargetCrypttabOn(repair, system));
    kel::traceFailure(retargetFstabOn(repair, system.root));
  }
}

}  // namespace RestoreAnywhere
