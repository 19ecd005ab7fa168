// The short names by which texts speak of partitions and disks.
#pragma once

#include <cstdint>

#include "processor/string.h"

namespace LuProcessor {

enum PartitionNameStyle : std::uint32_t {
  PartitionNameDefault = 0,  // as the computer names its partitions
  PartitionNameBios = 1,     // d(0)p(1)
  PartitionNameLinux = 2     // sda1
};

/// The name of the holder with this id or, for 0, of the one that the engine stands at. Empty when it has none.
Processor::String getPartitionName(PartitionNameStyle style, std::uint32_t holderId = 0);
/// A Linux computer's device name, else the drive letter, else disk and number: "sda1", "C:", "1-2".
Processor::String getPartitionShortName(std::uint32_t holderId = 0);

// Of the partition that the engine stands at
/// The firmware's name of it if it had this number; empty without one.
Processor::String getBiosNameFor(std::uint32_t number);
/// The number that Linux gives it by the tables as they are queued.
std::uint32_t getLinuxNumber();
/// Its name if it had this number. The system's own name for it may be that of older tables.
Processor::String getLinuxNameFor(std::uint32_t number);

/// "sda", or the number under which the system shows the disk; of the current disk for 0.
Processor::String getDiskName(std::uint32_t disk = 0);

}  // namespace LuProcessor
