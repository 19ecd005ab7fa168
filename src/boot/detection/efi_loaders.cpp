/*
 * Finds loaders under \EFI on a FAT partition by trying to open files of known names. Each folder
 * gives at most one Linux loader, and the Windows loader is tried last at its fixed path. Another
 * file system, or a root or \EFI that doesn't open, gives an empty list.
 */
#include "boot/detection/efi_loaders.h"

#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "resizer/fs_type.h"

namespace kel {
namespace {

using Common::WString;

/// With Secure Boot the firmware starts only shim, which starts the GRUB beside it.
constexpr const char16_t* linuxLoaders[] = {u"shimx64.efi", u"shimia32.efi",        u"shim.efi",
                                            u"grubx64.efi", u"grubia32.efi",        u"grub.efi",
                                            u"elilo.efi",   u"systemd-bootx64.efi", u"refind_x64.efi"};
constexpr const char16_t* windowsLoader = u"\\EFI\\Microsoft\\Boot\\bootmgfw.efi";

std::vector<WString> listFolders(i_dir& directory) {
  std::vector<WString> names;
  // An error ends the listing, and the names read so far are still used.
  for (auto entry = directory.list(); entry && !entry->hasError(); entry->next()) {
    const WString name = entry->name();
    if (entry->type() == EntryKind::directory && name != u"." && name != u"..") names.push_back(name);
  }
  return names;
}

}  // namespace

std::vector<EfiLoader> findEfiLoaders(partition_info& partition) {
  const std::uint32_t type = partition.getFileSystemType();
  const bool isFat = type == resizer::FSType::fat16 || type == resizer::FSType::fat32;
  const auto root = isFat ? partition.openRootDirectory() : nullptr;
  const auto efi = root ? openSubdirectory(*root, u"EFI") : nullptr;
  if (!efi) return {};

  std::vector<EfiLoader> loaders;
  for (const WString& folder : listFolders(*efi)) {
    if (wstringEqualsNoCase(folder, u"Boot")) continue;
    for (const char16_t* name : linuxLoaders) {
      const WString path = u"\\EFI\\" + folder + u'\\' + name;
      // The path starts with a backslash for the firmware; adding 1 skips it, as the file is
      // opened relative to the root.
      if (!canOpenFile(*root, path.c_str() + 1)) continue;
      loaders.push_back({path, folder, folder});
      // The first name that opens wins: a folder with shimx64.efi and grubx64.efi gives only the
      // shim.
      break;
    }
  }
  if (canOpenFile(*root, windowsLoader + 1)) loaders.push_back({windowsLoader, u"Windows", u"Windows Boot Manager"});
  return loaders;
}

}  // namespace kel
