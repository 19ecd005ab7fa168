#include "boot/detection/windows_files.h"

#include <algorithm>

#include "boot/boot_errors.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/files/windows_loader.h"
#include "boot/menus/bcd_store.h"
#include "boot/menus/boot_ini.h"
#include "boot/views/finders.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;
namespace FSType = resizer::FSType;

MenuPtr openMenuIn(i_dir& root, WindowsMenu::Kind kind, Error* reason) {
  if (kind == WindowsMenu::biosStore) return openBcdParser(root, StoreBios, true, reason);
  if (kind == WindowsMenu::bootIni) return canOpenFile(root, u"ntldr") ? createBootIniParser(root, reason) : nullptr;
  const auto folder = root.openDir(u"EFI\\Microsoft");
  return folder ? openBcdParser(*folder, StoreEfi, true, reason) : nullptr;
}

std::vector<MenuReference> readReferences(nt_boot_parser& menu) {
  std::vector<MenuReference> references;
  // The boot manager's own object, never one of those that mirror the firmware's entries.
  if (const MenuEntryPtr manager = menu.bootManagerEntry()) {
    references.push_back({MenuReference::bootManager, manager->deviceLocation(ApplicationDevice)});
  }
  const auto entries = menu.entries();
  if (!entries) return references;
  for (const MenuEntryPtr& entry : *entries) {
    const nt_boot_device_location location = entry->deviceLocation(OsDevice);
    if (const WString image = entry->wrappedFile(OsDevice); !image.empty()) {
      references.push_back({MenuReference::image, location, image});
    } else if (entry->isWindowsLoader() && !entry->systemRoot().empty()) {
      references.push_back({MenuReference::system, location, entry->systemRoot(), entry->description()});
    }
  }
  return references;
}

void findMenus(const PartitionPtr& partition, i_dir& root, std::vector<WindowsMenu>& menus) {
  for (const WindowsMenu::Kind kind : {WindowsMenu::efiStore, WindowsMenu::biosStore, WindowsMenu::bootIni}) {
    // UEFI reads no NTFS: what lies there is somebody's copy.
    if (kind == WindowsMenu::efiStore && partition->getFileSystemType() == FSType::ntfs) continue;
    WindowsMenu menu{kind, partition};
    const MenuPtr parser = openMenuIn(root, kind, &menu.damage);
    if (parser) menu.references = readReferences(*parser);
    if (parser || menu.damage.failed()) menus.push_back(std::move(menu));
  }
}

std::vector<WString> collectSystemRoots(const std::vector<WindowsMenu>& menus) {
  std::vector<WString> roots = {u"Windows", u"WINNT"};
  for (const WindowsMenu& menu : menus) {
    for (const MenuReference& reference : menu.references) {
      const auto isIt = [&](const WString& root) { return wstringEqualsNoCase(root, reference.path); };
      if (reference.role == MenuReference::system && std::ranges::none_of(roots, isIt)) roots.push_back(reference.path);
    }
  }
  return roots;
}

bool holdsWindows(i_dir& root, const WString& systemRoot) {
  const auto system32 = root.openDir((systemRoot + u"\\System32").c_str());
  return system32 && (system32->findByName(u"ntoskrnl.exe") || canOpenFile(*system32, u"config\\system"));
}

/// A reference that leads nowhere is taken to mean a folder of that name on the menu's own disk.
bool mayStart(const WindowsMenu& menu, const MenuReference& reference, const WindowsFolder& folder) {
  if (reference.role != MenuReference::system || !wstringEqualsNoCase(reference.path, folder.systemRoot)) return false;
  const DiskPtr home = menu.partition->getDisk();
  const PartitionPtr named = reference.location.isEmpty() ? menu.partition : findCarrier(reference.location, home);
  return named ? samePartition(named, folder.partition) : samePartitionLocation(home, folder.partition->getDisk());
}

/// boot.ini counts disks as the BIOS does, and Linux seldom knows how: each but the first may be the folder's.
bool mayBeOnLaterDisk(const MenuReference& reference, const WindowsFolder& folder) {
  return reference.location.biosNumber > firstBiosDisk && wstringEqualsNoCase(reference.path, folder.systemRoot);
}

bool isWithoutLoader(const WindowsFolder& folder, const std::vector<WindowsMenu>& menus) {
  const auto mayStartIt = [&](const WindowsMenu& menu) {
    return std::ranges::any_of(menu.references, [&](const auto& each) { return mayBeOnLaterDisk(each, folder); });
  };
  const auto holdsLoader = [](const PartitionPtr& each) { return holdsWindowsLoader(*each); };
  return folder.menus.empty() && std::ranges::none_of(menus, mayStartIt) &&
         !findFirst(folder.partition->getDisk()->getPartitions(), holdsLoader);
}

void linkToMenus(WindowsFolder& folder, const std::vector<WindowsMenu>& menus) {
  for (std::size_t index = 0; index < menus.size(); ++index) {
    const auto& references = menus[index].references;
    const auto starts = [&](const MenuReference& each) { return mayStart(menus[index], each, folder); };
    const auto entry = std::ranges::find_if(references, starts);
    const bool isUnreadable = menus[index].damage.failed() && areOnSameDisk(menus[index].partition, folder.partition);
    if (entry != references.end() || isUnreadable) folder.menus.push_back(index);
    if (entry != references.end() && folder.name.empty()) folder.name = entry->description;
  }
  if (folder.name.empty()) folder.name = u"Windows";
  folder.isWithoutLoader = isWithoutLoader(folder, menus);
}

}  // namespace

bool isFatOrNtfs(const partition_info& partition) {
  const std::uint32_t type = partition.getFileSystemType();
  return type == FSType::fat16 || type == FSType::fat32 || type == FSType::ntfs;
}

bool holdsFile(partition_info& partition, const WString& path) {
  const auto root = isFatOrNtfs(partition) ? partition.openRootDirectory() : nullptr;
  return root && canOpenFile(*root, path.c_str());
}

bool holdsWindowsLoader(partition_info& partition) {
  constexpr const char16_t* files[] = {u"bootmgr", u"ntldr", u"boot.ini", u"Boot\\BCD", u"EFI\\Microsoft\\Boot\\BCD"};
  if (partition.getEngineFlag131()) return true;
  const auto root = isFatOrNtfs(partition) ? partition.openRootDirectory() : nullptr;
  return root && std::ranges::any_of(files, [&](const char16_t* file) { return canOpenFile(*root, file); });
}

std::uint64_t menuStartOf(const partition_info& partition) {
  return partition.getStartSector() * partition.getDisk()->getSectorSize() / nt_boot_device_location::sectorSize;
}

PartitionPtr findCarrier(const nt_boot_device_location& location, const DiskPtr& home) {
  const auto carries = [&](const PartitionPtr& each) {
    if (location.partitionGuid) {
      return !location.partitionGuid->isZero() && each->getPartitionGuid() == *location.partitionGuid;
    }
    const DiskPtr disk = each->getDisk();
    return disk->getEngineValue266() == Scheme::mbr && location.diskSignature == disk->getEngineValue261() &&
           location.startSector == menuStartOf(*each);
  };
  const PartitionPtr atHome = findFirst(home->getPartitions(), carries);
  return atHome ? atHome : findFirst(iterate(partitionsOf(*home->getComputer())), carries);
}

MenuPtr openMenu(const WindowsMenu& menu, Error* reason) {
  const auto root = menu.partition->openRootDirectory();
  return root ? openMenuIn(*root, menu.kind, reason) : nullptr;
}

Error checkLoaderOf(const WindowsMenu& menu) {
  const auto root = menu.partition->openRootDirectory();
  if (!root) return bootError(BootError::loaderDamaged);
  if (menu.kind == WindowsMenu::efiStore) return checkEfiLoader(*root, u"EFI\\Microsoft\\Boot\\bootmgfw.efi");
  return checkBiosLoader(*root, menu.kind == WindowsMenu::biosStore ? u"bootmgr" : u"ntldr");
}

std::vector<WindowsFolder> WindowsFiles::startedBy(const WindowsMenu& menu) const {
  std::vector<WindowsFolder> started = folders;
  const std::size_t index = &menu - menus.data();
  std::erase_if(started, [&](const WindowsFolder& folder) { return std::ranges::count(folder.menus, index) == 0; });
  return started;
}

WindowsFiles findWindowsFiles(const computer_info& computer) {
  WindowsFiles files;
  std::vector<std::pair<PartitionPtr, std::shared_ptr<rio_dir>>> volumes;
  for (const PartitionPtr& partition : partitionsOf(computer)) {
    const auto root = isFatOrNtfs(*partition) ? partition->openRootDirectory() : nullptr;
    if (!root) continue;
    volumes.emplace_back(partition, root);
    findMenus(partition, *root, files.menus);
  }
  for (const WString& systemRoot : collectSystemRoots(files.menus)) {
    for (const auto& [partition, root] : volumes) {
      if (holdsWindows(*root, systemRoot)) files.folders.push_back({partition, systemRoot});
    }
  }
  for (WindowsFolder& folder : files.folders) linkToMenus(folder, files.menus);
  return files;
}

}  // namespace kel
