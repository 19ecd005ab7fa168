// Windows' folders and start menus, found by their files alone. Unlike a detection run this follows no reference, so it
// finds them also when they name partitions that aren't there.
#pragma once

#include "boot/menus/boot_menu.h"
#include "boot/views/views.h"

namespace kel {

/// A device of a menu's entry, with what the entry expects there.
struct MenuReference {
  enum Role { bootManager, system, image } role;
  nt_boot_device_location location;  // empty for the menu's own partition
  Common::WString path;              // of the system's folder, or of the image
  Common::WString description;
};

struct WindowsMenu {
  enum Kind { efiStore, biosStore, bootIni } kind;
  PartitionPtr partition;
  Common::Error damage;  // why it can't be read
  std::vector<MenuReference> references;

  /// Only the entries of an MBR beside the GPT could start it, and it names partitions as those do.
  bool isForBiosOnGpt() const { return kind != efiStore && partition->getDisk()->getEngineValue266() == Scheme::gpt; }
};

struct WindowsFolder {
  PartitionPtr partition;
  Common::WString systemRoot;
  Common::WString name;            // as a menu calls it
  std::vector<std::size_t> menus;  // those that start it, or would if they were right
  bool isWithoutLoader = false;    // none is left of its disk's: an old Windows among files, or its loader is lost
};

struct WindowsFiles {
  std::vector<WindowsMenu> menus;
  std::vector<WindowsFolder> folders;

  std::vector<WindowsFolder> startedBy(const WindowsMenu& menu) const;
};

WindowsFiles findWindowsFiles(const computer_info& computer);

/// For reading; null when it can't be opened.
MenuPtr openMenu(const WindowsMenu& menu, Common::Error* reason = nullptr);
/// Of the loader that shows the menu; BootError::loaderDamaged.
[[nodiscard]] Common::Error checkLoaderOf(const WindowsMenu& menu);
/// The partition that has this GUID, or this signature and start, now. That of the home disk comes first.
PartitionPtr findCarrier(const nt_boot_device_location& location, const DiskPtr& home);
/// In the unit of a menu's devices.
std::uint64_t menuStartOf(const partition_info& partition);

bool isFatOrNtfs(const partition_info& partition);
bool holdsFile(partition_info& partition, const Common::WString& path);
/// Or what is left of one: its menu, or an EFI system partition.
bool holdsWindowsLoader(partition_info& partition);

}  // namespace kel
