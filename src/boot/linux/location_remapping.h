// Makes the places that a menu names, such as "(hd0,4)", follow their partitions.
#pragma once

#include "boot/linux_files/references.h"
#include "boot/linux_mapping/partition_mapping.h"
#include "boot/linux_menus/linux_boot.h"

namespace RestoreAnywhere {

struct LocationContext {
  const PartitionMapping& mapping;
  kel::PartitionPtr loaderPartition;
  /// Whether a partition that has come to the loader's disk may be written "(,1)". GRUB 2 takes that in no command.
  bool relative;
};

/// Whether it is the loader's partition, on the first disk of the BIOS.
bool isLoaderPartitionLocation(const Location& location, const kel::PartitionPtr& loaderPartition);
/// Whether the partition is on another disk now, and what the loader calls that one isn't known.
bool hasLostPlace(const Location& old, const Verdict& verdict, const LocationContext& context);
/// Empty when it stays. The verdict is that on `old`.
Location remapLocation(const Location& old, const Verdict& verdict, const LocationContext& context);

void remapSplashImageLocation(LinuxBoot& menu, const Location& old, const Verdict& verdict,
                              const LocationContext& context);
void remapGfxmenuLocation(LinuxBoot& menu, const Location& old, const Verdict& verdict, const LocationContext& context);
void remapEntryRootLocation(LinuxBoot& menu, BootEntry& entry, const Verdict& verdict, const LocationContext& context);

}  // namespace RestoreAnywhere
