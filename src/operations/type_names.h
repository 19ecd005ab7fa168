// Names of file systems, partition types and the ways in which disks are connected.
#pragma once

#include <cstdint>

#include "processor/string.h"

namespace LuProcessor {

/// The kind is one of resizer::FSType. FAT12 and FAT16 share theirs and differ by the width: 12 or 16.
Processor::String getFileSystemTypeName(std::uint32_t kind, std::uint32_t fatWidth = 16);
/// "0x7 (NTFS)"
Processor::String formatMbrTypeText(std::uint8_t typeByte);
/// 7h, 0Ch: as old tools write them.
Processor::String formatTypeNumber(std::uint8_t type);
/// The file system's name, and what the type says where the two don't fit together.
Processor::String describePartitionType(std::uint8_t typeByte, std::uint32_t kind);
/// Space that another system's manager of disks has taken, by its type. Empty for all other types.
Processor::String getManagedSpaceName(std::uint8_t coveringType);
Processor::String getBusTypeName(std::uint32_t busType);

}  // namespace LuProcessor
