// What a backup keeps of disks and partitions beside their sectors.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/guid.h"
#include "engine/local/firmware_boot_entries.h"
#include "engine/model/holder.h"
#include "engine/model/stddisk.h"
#include "resizer/partition_descriptor.h"

struct BackupDiskDescription {
  std::uint32_t systemNumber = 0;
  Common::WString deviceName;  // empty: it had none
  std::string modelText;
  std::uint32_t sectorSize = 0;
  std::uint64_t sectorCount = 0;
  Geometry geometry;
  PhysicalSectors physical;
  DiskInterface interface;
  BiosNumber bios;

  std::uint32_t layoutStyle = 0;  // LayoutStyle
  bool hasPartitionTable = false;
  std::uint32_t signature = 0;
  Common::Guid diskGuid;
  std::uint64_t startAreaLength = 0;  // sectors before the first partition that were saved
  std::uint64_t savedSectors = 0;     // of those that belong to no partition
};

struct BackupPartitionDescription {
  bool hasAllSectors = false;  // saved, used or not
  bool isPrimary = false, isActive = false;
  std::uint32_t entryValue = 0;  // the hidden value
  std::uint32_t entrySlot = 0;
  std::uint8_t mbrType = 0;
  std::optional<Common::Guid> guid, gptType;
  std::uint64_t gptAttributes = 0;
  Common::WString name;                                      // in the GPT entry
  std::array<std::uint8_t, liveLetterSet + 1> letters{};     // by letter sets; the last is the one that the system used
  std::array<std::uint32_t, 3> numbers{};                    // by numbering schemes
  Common::WString label;                                     // as the system had it
  std::uint32_t layoutStyle = 0;                             // of its disk
  resizer::PartitionDescriptor volume;                       // how a volume of a disk group lay on its disks
  std::vector<FirmwareBootEntryRecord> firmwareBootEntries;  // that start from it; from an archive
};

/// Of a pseudo-disk that carries dynamic volumes.
struct BackupDynamicDiskDescription {
  std::uint32_t computer = 0;
  std::vector<std::uint32_t> disks;  // the system's numbers of those that the saved volumes lie on, ascending
  std::uint32_t layoutStyle = 0;
  Common::Guid group;  // of Windows' dynamic disks
  std::string id;      // of other groups
  std::string name;
};
