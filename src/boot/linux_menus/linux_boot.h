// One Linux boot menu in memory, saved only when it has changed.
#pragma once

#include "boot/linux_files/edited_file.h"
#include "boot/linux_menus/boot_entries_list.h"

namespace RestoreAnywhere {

class LinuxBoot {
 public:
  /// Throws RetargetError::menuNotRead.
  static std::unique_ptr<LinuxBoot> create(std::unique_ptr<EditedFile> file);
  virtual ~LinuxBoot() = default;

  virtual Grub::Dialect dialect() const = 0;
  /// Why a part of it isn't here. All else follows without.
  virtual Common::Error readError() const { return {}; }
  /// New objects with each call, over the same commands. Throws like create.
  virtual std::shared_ptr<ValuesIterator> bootEntries() = 0;
  /// The same, of the entries that start another loader.
  virtual std::vector<BootEntryPtr> otherEntries() { return {}; }

  // The devices of two files that only GRUB legacy has. Empty where the menu names none.
  virtual Location splashImageLocation() = 0;
  virtual void setSplashImageLocation(const Location& location) = 0;
  virtual Location gfxmenuLocation() = 0;
  virtual void setGfxmenuLocation(const Location& location) = 0;
  // Their paths, as BootEntry::kernelPath.
  virtual std::string splashImagePath() = 0;
  virtual std::string gfxmenuPath() = 0;

  /// Rewrites the "device" lines that named the old node when the menu was read. False when there were none.
  virtual bool remapUefiDevice(const Location& old, const Location& location) = 0;

  /// In the comments of Debian's GRUB legacy from which its next update makes the entries: "# kopt=", "# groot=".
  virtual void followInDefaults(const std::string& old, const std::string& text) = 0;

  virtual bool isChanged() = 0;
  /// Fails with RetargetError::menuNotSaved, and leaves the old file then.
  virtual Common::Error save() = 0;
  /// Holds for what is asked from now on. A file that can't be read changes nothing.
  virtual void setDeviceMap(std::unique_ptr<ri_file> file) = 0;
};

}  // namespace RestoreAnywhere
