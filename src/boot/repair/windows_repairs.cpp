// Makes the start menus and the drive letters of each Windows follow its partitions.
#include <algorithm>

#include "boot/detection/windows_files.h"
#include "boot/menus/entry_retargeter.h"
#include "boot/menus/menu_repair.h"
#include "boot/repair/repairs.h"
#include "boot/windows/registry_repair.h"
#include "boot/windows/volume_state.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

using Common::Error;

bool isAsleep(const WindowsFolder& windows) {
  const auto root = windows.partition->openRootDirectory();
  return root && isHibernated(*root);
}

/// What was wrong with other systems before isn't news of this commit.
bool isConcerned(const RepairRun& run, const WindowsFiles& files, const WindowsFolder& windows) {
  const auto isTouched = [&](std::size_t menu) { return run.isTouched(files.menus[menu].partition); };
  return run.isTouched(windows.partition) || std::ranges::any_of(windows.menus, isTouched);
}

bool isUpToDate(const RepairRun& run, const WindowsMenu& menu) {
  const MenuPtr parser = openMenu(menu);
  if (!parser || parser->partitionNumbering() >= numberingSchemes) return true;
  return BcdEntryRetargeter(run.context, parser, menu.partition).isUpToDate();
}

Repair rewrite(const RestoreContext& context, const WindowsMenu& menu) {
  if (menu.kind == WindowsMenu::bootIni) return repairBootIni(context, menu.partition);
  return repairBcdStore(context, menu.partition, menu.kind == WindowsMenu::efiStore ? StoreEfi : StoreBios);
}

/// Whether no partition begins where its systems lie, whatever the disk's signature is now. Such a menu stays as it is:
/// by its old names the others can still be told when those partitions are back.
bool hasLostItsSystems(const RepairRun& run, const WindowsMenu& menu) {
  const auto isSystem = [](const MenuReference& entry) { return entry.role == MenuReference::system; };
  const std::vector<PartitionPtr> partitions = partitionsOf(*run.computer);
  const auto isLost = [&](const MenuReference& entry) {
    const nt_boot_device_location& place = entry.location;
    return !place.isEmpty() && !place.partitionNumber && !place.partitionGuid &&
           std::ranges::none_of(partitions, [&](const auto& each) { return menuStartOf(*each) == place.startSector; });
  };
  return std::ranges::any_of(menu.references, isSystem) &&
         std::ranges::all_of(menu.references, [&](const auto& entry) { return !isSystem(entry) || isLost(entry); });
}

void repairMenu(RepairRun& run, const WindowsFiles& files, const WindowsMenu& menu) {
  if (menu.kind == WindowsMenu::biosStore && menu.isForBiosOnGpt()) return;
  const std::vector<WindowsFolder> started = files.startedBy(menu);
  const auto concerned = std::ranges::find_if(started, [&](const auto& each) { return isConcerned(run, files, each); });
  const Common::WString system = concerned != started.end() ? concerned->name : u"Windows";
  if (menu.damage.failed()) {
    if (concerned != started.end() || run.isTouched(menu.partition)) run.reportTrouble(system, menu.damage);
    return;
  }
  if (isUpToDate(run, menu)) return;
  const auto advise = [](TextId text) {
    return Common::ErrorRecord::createWide(BootError::advice, catalogueTexts[text]);
  };
  const bool isLost = started.empty() && run.mayChange() && hasLostItsSystems(run, menu);
  if (isLost && run.isComplete()) return run.reportTrouble(system, advise(Text::windowsPartitionIsMissing));
  run.change(system, Text::changedWindowsMenu, menu.partition, [&] {
    if (isLost) return Repair{advise(Text::repairLeftOut)};
    // A hibernated Windows remembers the volume of its menu too.
    return std::ranges::any_of(started, isAsleep) ? Repair{bootError(BootError::hibernated)}
                                                  : rewrite(run.context, menu);
  });
}

void repairRegistry(RepairRun& run, const WindowsFiles& files, const WindowsFolder& windows) {
  os_info_impl system(OsType::ntfuture);  // the repair is the same for all of the family
  system.setSystemPartition(windows.partition);
  system.setBootPartition(windows.menus.empty() ? windows.partition : files.menus[windows.menus.front()].partition);
  system.setSystemRoot(windows.systemRoot);

  // The repair looks for itself before it writes. Asking first keeps locks and troubles from whom they don't concern.
  bool isDue = run.mayChange() && run.isTouched(windows.partition);
  const Error unreadable = isDue ? Error() : isRegistryRepairDue(run.context, system, isDue);
  if (unreadable.failed() && isConcerned(run, files, windows)) run.reportTrouble(windows.name, unreadable);
  if (unreadable.failed() || !isDue) return;
  run.change(windows.name, Text::changedDriveLetters, windows.partition,
             [&] { return repairSystemRegistry(run.context, system); });
}

/// One system's failure is no other's.
template <class Work>
void forSystem(RepairRun& run, const Common::WString& system, Work work) {
  try {
    work();
  } catch (const Error& error) {
    run.reportTrouble(system, error);
  }
}

}  // namespace

void fixBootMenusOfComputer(RepairRun& run) {
  const WindowsFiles files = findWindowsFiles(*run.computer);
  for (const WindowsMenu& menu : files.menus) forSystem(run, u"Windows", [&] { repairMenu(run, files, menu); });
}

void repairRegistries(RepairRun& run) {
  // Drive letters follow only partitions that are known by other values now, and a hive is long to read.
  const auto hasChanged = [&](const PartitionPtr& each) {
    return run.isTouched(each) && !isUnmatchedPartition(run.context, each);
  };
  const bool mayBeDue =
      std::ranges::any_of(partitionsOf(*run.computer), hasChanged) || run.context.liveWorkspace->getEngineFlag368();
  if (!mayBeDue) return;
  const WindowsFiles files = findWindowsFiles(*run.computer);  // the mended menus tell which entry is whose
  for (const WindowsFolder& windows : files.folders) {
    if (windows.isWithoutLoader && run.isRecreated(windows.partition))
      continue;  // a disk of files gets its table alone
    forSystem(run, windows.name, [&] { repairRegistry(run, files, windows); });
  }
}

}  // namespace kel
