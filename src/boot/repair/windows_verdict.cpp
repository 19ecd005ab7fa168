// Once all is repaired: tells of each Windows of this commit that still has no way to start.
#include <algorithm>

#include "boot/detection/boot_sector_probe.h"
#include "boot/detection/windows_files.h"
#include "boot/files/texts.h"
#include "boot/grub/boot_sector.h"
#include "boot/repair/covered_esp.h"
#include "boot/repair/repairs.h"
#include "boot/starting/linux_loader.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

/// A device that is searched for, or that counts disks and partitions as a BIOS does, is believed.
bool leadsTo(const WindowsMenu& menu, const WindowsFolder& windows) {
  return std::ranges::any_of(menu.references, [&](const MenuReference& entry) {
    if (entry.role != MenuReference::system || !wstringEqualsNoCase(entry.path, windows.systemRoot)) return false;
    return entry.location.isEmpty() || entry.location.partitionNumber ||
           samePartition(findCarrier(entry.location, menu.partition->getDisk()), windows.partition);
  });
}

/// Windows' boot code offers what its own menu lists. Of any other loader it is believed that it offers Windows.
bool hasLoaderOfOthers(const PartitionPtr& active) {
  std::string sector;
  const SectorsPtr sectors = active->getSectorAccess();
  if (sectors) traceWhatIsThrown([&] { sector = readBootSector(*sectors); });
  const bool isErased = sector.find_first_not_of('\0') == sector.npos;
  // What Linux's tools put into each volume says so.
  if (isErased || bufferContainsString(sector, "not a bootable disk")) return false;
  const BootSectorKind code = classifyBootCode(*active, sector);
  return code != BootSectorKind::bootmgr && code != BootSectorKind::ntldr && code != BootSectorKind::msDos;
}

enum class BiosReach { starts, startsOther, startsNone };

/// A BIOS starts from the active partition.
BiosReach findReach(const RepairRun& run, const WindowsMenu& menu) {
  if (!run.isRecreated(menu.partition) || menu.partition->getEngineFlag2()) return BiosReach::starts;
  const DiskPtr disk = menu.partition->getDisk();
  if (holdsBiosLoader(disk, disk->getSectorAccess())) return BiosReach::starts;  // GRUB asks for no active partition
  const PartitionPtr active =
      findFirst(disk->getPartitions(), [](const PartitionPtr& each) { return each->getEngineFlag2(); });
  if (!active) return BiosReach::startsNone;
  return hasLoaderOfOthers(active) ? BiosReach::starts : BiosReach::startsOther;
}

/// Beside the menu of another Windows, one that no entry could mean is what an earlier installation has left. On a disk
/// without any loader it may be among somebody's files.
bool shouldHaveMenu(const RepairRun& run, const WindowsFiles& files, const WindowsFolder& windows) {
  const auto isBack = [&](std::size_t menu) { return run.isRecreated(files.menus[menu].partition); };
  if (!windows.menus.empty()) return run.isRecreated(windows.partition) || std::ranges::any_of(windows.menus, isBack);
  const auto startsOther = [&](const WindowsFolder& other) {
    return areOnSameDisk(other.partition, windows.partition) && !other.menus.empty();
  };
  if (windows.isWithoutLoader || std::ranges::any_of(files.folders, startsOther)) return false;
  return std::ranges::any_of(all(windows.partition->getDisk()->getPartitions()), [&](const PartitionPtr& each) {
    return run.isRecreated(each) && (samePartition(each, windows.partition) || holdsWindowsLoader(*each));
  });
}

/// One sound loader is enough.
Common::Error findObstacle(const RepairRun& run, const WindowsFiles& files, const WindowsFolder& windows) {
  Common::Error damage;
  bool hasMenu = false, isBehindOther = false;
  for (const WindowsMenu& menu : files.menus) {
    if (!leadsTo(menu, windows) || menu.isForBiosOnGpt()) continue;
    const BiosReach reach = menu.kind == WindowsMenu::efiStore ? BiosReach::starts : findReach(run, menu);
    isBehindOther |= reach == BiosReach::startsOther;
    if (reach != BiosReach::starts) continue;
    hasMenu = true;
    if (!run.isTouched(windows.partition) && !run.isTouched(menu.partition)) return {};  // it starts as before
    damage = checkLoaderOf(menu);
    if (damage.ok()) break;
  }
  if (hasMenu || !shouldHaveMenu(run, files, windows)) return damage;
  if (isBehindOther) return bootError(BootError::otherIsActive);
  const auto isOnGpt = [&](std::size_t menu) { return files.menus[menu].isForBiosOnGpt(); };
  const bool hasLostMbr = !windows.menus.empty() && std::ranges::all_of(windows.menus, isOnGpt);
  return bootError(hasLostMbr ? BootError::needsMbr : BootError::startedByNoMenu);
}

}  // namespace

void reportWindowsThatCantStart(RepairRun& run) {
  if (!run.isComplete()) return;
  const WindowsFiles files = findWindowsFiles(*run.computer);
  std::vector<std::pair<Common::WString, Common::Error>> troubles;
  for (const WindowsFolder& windows : files.folders) {
    const Common::Error obstacle = findObstacle(run, files, windows);
    // A menu that couldn't be read or changed has been told of.
    const bool isNews = obstacle.code() == BootError::loaderDamaged || !run.hasTrouble(windows.name);
    if (obstacle.failed() && isNews) troubles.emplace_back(windows.name, obstacle);
    if (windows.isWithoutLoader && run.isRecreated(windows.partition))
      run.note(windows.name, catalogueTexts[hasCoveredEsp(windows.partition->getDisk()) ? Text::efiPartitionIsCovered
                                                                                        : Text::windowsHasNoLoader]);
  }
  // Only now: two systems may have the same name.
  for (const auto& [name, obstacle] : troubles) run.reportTrouble(name, obstacle);
}

}  // namespace kel
