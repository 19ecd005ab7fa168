// Finds the partition that a device of a menu's entry names.
#pragma once

#include "boot/menus/boot_menu.h"
#include "boot/views/views.h"

namespace kel {

/// A Windows that was found already.
struct KnownSystemRoot {
  PartitionPtr partition;
  Common::WString systemRoot;
};

bool isKnown(const std::vector<KnownSystemRoot>& known, const PartitionPtr& partition,
             const Common::WString& systemRoot);

struct BootEntryDevice {
  std::vector<KnownSystemRoot> knownSystemRoots;
  bool isBootDevice = false;
  bool isLocateDevice = false;
  nt_boot_device_location location;
  std::uint32_t numbering = 0;  // of the location's partition number
  Common::WString systemRoot;
};

inline BootEntryDevice makeBootEntryDevice(std::vector<KnownSystemRoot> known) { return {std::move(known)}; }
void readBootEntryDevice(BootEntryDevice& device, const nt_boot_entry& entry, std::uint32_t numbering,
                         DeviceSelector which);

/// With either flag set the device names no partition, and is right wherever the partitions lie.
struct EntryPartition {
  PartitionPtr partition;
  bool isBootDevice = false;
  bool isLocateDevice = false;
};
/// Searches the computer of the disk that holds the menu. Reads no file.
EntryPartition resolveEntryPartition(const nt_boot_entry& entry, const DiskPtr& menuDisk, std::uint32_t numbering,
                                     DeviceSelector which);

/// The partition of the entry's Windows. Empty also when that one is known already.
PartitionPtr resolveSystemPartition(const BootEntryDevice& device, const DiskPtr& menuDisk,
                                    const PartitionPtr& menuPartition);
/// Of a disk and its clone, the one that holds the menu comes first.
std::vector<DiskPtr> candidateSystemDisks(const BootEntryDevice& device, const DiskPtr& menuDisk);
PartitionPtr chooseSystemPartition(const BootEntryDevice& device, const std::vector<DiskPtr>& disks);

inline bool lessByBiosNumber(const DiskPtr& a, const DiskPtr& b) { return a->getBiosNumber() < b->getBiosNumber(); }

}  // namespace kel
