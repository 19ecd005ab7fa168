// A volume of Windows that has had the whole disk and lost its boot record to a table. The copy of that still leads to
// its files, as do the tables of a FAT32.
#pragma once

#include <cstdint>
#include <optional>

#include "fdisk/simple_disk.h"
#include "resizer/file_place.h"
#include "resizer/partition_info.h"

namespace resizer {

struct VolumeWithoutBootRecord {
  std::uint32_t type;
  std::uint64_t length;   // in sectors
  std::uint64_t lastUse;  // in seconds since 1970; 0: its files are from a device without a clock
  FindFile findFileAt;
};

/// Nothing when its folders are lost, too, or it has no files and doesn't tell when it was used.
std::optional<VolumeWithoutBootRecord> findVolumeWithoutBootRecord(Fdisk::SimpleDisk& disk);

/// Whether a partition has taken the place of a FAT or exFAT that has its boot record in sector 0, where a table may
/// leave it: it begins in the tables of that, which hold nothing else while the volume is in use.
bool hasPartitionInTables(const GenericPartitionInfo& whole);

}  // namespace resizer
