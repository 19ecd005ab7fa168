// A partition before or after a planned operation, as the texts of operations tell it.
#pragma once

#include <cstdint>

#include "processor/string.h"

namespace LuProcessor {

struct PartitionState {
  /// Reads the state that the engine shows of the operation under its review cursor. Leaves that state's disk selected.
  static PartitionState read();

  std::uint32_t disk = 0;
  Processor::String diskName;  // of all disks that it lies on
  bool isOnArchive = false;    // the computer is that of a backup
  bool isOnEmulation = false;
  bool isVolume = false;  // its disk holds volumes, not partitions
  bool hasLinuxNames = false;

  bool isPrimary = false;
  double start = 0, size = 0;  // in bytes
  std::uint32_t hidden = 0;
  std::uint8_t type = 0;
  char16_t letter = 0;
  Processor::String deviceName;

  std::uint32_t fileSystem = 0;  // one of resizer::FSType
  Processor::String fileSystemName;
  Processor::String label;
  double clusterSize = 0;  // in bytes
  std::uint32_t fatCount = 0, bytesPerInode = 0, rootEntries = 0;
};

/// What an operation does: most have one partition, before and after. A merge has a second one before.
struct OperationStates {
  PartitionState before, after, second;
  bool isMerge = false;
  std::uint64_t value = 0;  // its meaning depends on the kind
};

}  // namespace LuProcessor
