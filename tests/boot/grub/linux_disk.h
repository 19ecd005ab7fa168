// Disk images with a Linux on them, whose loaders are the real ones and were installed by their own tools.
#pragma once

#include "boot/installed_disk.h"

/// What a system says once it has mounted its root and every line of its fstab.
inline const std::string linuxIsUp = "Linux is up";
/// What the menus below say.
inline const std::string menuIsReached = "The menu is reached";

class LinuxDisk : public InstalledDisk {
 public:
  using InstalledDisk::InstalledDisk;

  /// As mkfs makes it today. Its file "who" has the point, so that a system can tell that it has mounted the right one.
  void fillExt(unsigned number, const std::string& point, Files files = {}, const std::string& kind = "ext4");
  void fillSwap(unsigned number);
  /// Without the mark of an fstab.
  std::string readExt(unsigned number, const std::string& path) const;
  std::string uuid(unsigned number) const;

  /// Into sector 0, from a partition with grub2Files. It takes root's rights.
  void installGrub2(unsigned number, const std::string& folder = "/boot/grub");
  /// Has a machine run these commands of GRUB legacy on the disk.
  void runGrubLegacy(const std::string& commands);
  /// Of the sectors from 1 up to the first partition.
  std::string digestOfGap() const;

 private:
  std::string byteOffsetOf(unsigned number) const { return std::to_string(was(number).start * sectorSize()); }
};

/// The text of an fstab without the comment by which a run marks that it has corrected it.
std::string withoutMark(std::string fstab);

Files operator+(Files a, const Files& b);
std::string unpackedFile(const std::string& package, const std::string& path);

/// Without the installer: the boot code of sector 0, and the core image from that sector on.
void putGrub2(Fdisk::SimpleDisk& disk, std::string core, std::uint32_t first = 1);

/// Those of a root, without a loader.
Files rootFiles(const std::string& fstab, const std::string& name = "Debian");
/// A kernel and an initrd that mounts what fstab names.
Files kernelFiles();

/// What grub-mkimage makes for the platform, with modules for MBR, GPT and ext.
std::string makeGrub2Image(const std::string& platform, const std::string& prefix, const std::string& options = {});
/// The folder that the prefix names, with the core image and the modules.
Files grub2Files(const std::string& prefix, const std::string& menu);
/// A menu that starts that kernel. The place is what GRUB's "root" is set to.
std::string linuxMenu(const std::string& place, const std::string& root);
std::string sayingMenu(const std::string& text = menuIsReached);

/// Its stages, and a menu that says menuIsReached.
Files grubLegacyFiles(const std::string& folder = "boot/grub");
