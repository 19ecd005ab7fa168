// What the detectors share while they search one computer.
#pragma once

#include "boot/detection/os_info.h"
#include "boot/detection/partition_set.h"
#include "boot/menus/entry_device.h"

namespace kel {

/// A menu that is there and can't be read: the systems that it starts aren't found.
struct UnreadableMenu {
  PartitionPtr partition;
  Common::Error reason;
};

struct DetectionRun {
  ComputerPtr computer;
  PitId diskFilter;
  std::vector<KnownSystemRoot> knownSystemRoots;
  std::vector<OsPtr> systems;  // in the order in which they were found
  std::vector<UnreadableMenu> unreadableMenus;
  PartitionSetPtr partitionSet = PartitionSet::create();
};

/// Whether both have the same partitions and the same system root.
bool sameOs(const os_info& a, const os_info& b);
/// Unless the run has the same system already.
void addOs(DetectionRun& run, OsPtr system);

}  // namespace kel
