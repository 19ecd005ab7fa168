// Where the Linux menus of a computer lie, and which partitions their entries mean.
#pragma once

#include "boot/linux_files/linux_systems.h"
#include "boot/linux_menus/linux_boot.h"

namespace RestoreAnywhere {

struct MenuFile {
  kel::PartitionPtr partition;
  std::string path;
};

/// By their usual names, whether a loader leads to them or not: a signed GRUB reaches its menu only through a script.
/// One may lie in a folder that can't be read.
std::vector<MenuFile> findMenuFiles(const Partitions& partitions);
/// With its device.map. Throws like LinuxBoot::create.
std::unique_ptr<LinuxBoot> openMenuFile(const MenuFile& file);

/// The names of one menu. A place is known by the file that is loaded from it, and a root by the partition that its
/// kernel lies on.
class MenuReferences {
 public:
  struct Entry {
    BootEntryPtr entry;
    // As they were read: entries may share a line.
    Location location;
    std::string root, resume;

    kel::PartitionPtr kernelPartition;  // empty: unknown
    Verdict locationVerdict, rootVerdict, resumeVerdict;
    kel::PartitionPtr identifiedRoot;  // by contents alone
  };

  MenuReferences(const LinuxSystems& systems, kel::PartitionPtr menuPartition, LinuxBoot& menu);

  std::vector<Entry> entries;  // those of other loaders last
  Verdict splashImage, gfxmenu;

 private:
  void findOwnPlace();
  bool mayMean(const Location& location, const kel::PartitionPtr& holder, bool isAtHomeToo) const;
  Reference describePlace(const Location& location, const std::string& path);
  /// Of the boot sector that a chainloader starts.
  Reference describeBootSector(const Location& location) const;
  Reference describeRoot(const Entry& entry, const Partitions& booting, const kel::PartitionPtr& home) const;
  const Partitions& holdersOf(const std::string& path);
  /// Answers what each of them may mean.
  std::vector<Reference> judgePlaces(LinuxBoot& menu);
  void judgeRoots(const std::vector<Reference>& places);

  const LinuxSystems& systems_;
  kel::PartitionPtr menuPartition_;
  std::map<std::string, Partitions> holders_;
  std::optional<std::uint32_t> ownDisk_, ownPartition_;  // what the menu calls its own place, where it tells
};

}  // namespace RestoreAnywhere
