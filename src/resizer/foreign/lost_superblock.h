// An F2FS, LVM or ReiserFS that has had the whole disk and lost the disk's first 4 KiB, or a Btrfs that has lost the
// first MiB. What it keeps behind them still tells of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fdisk/simple_disk.h"
#include "resizer/file_place.h"

namespace resizer {

struct VolumeWithoutSuperblock {
  std::string signature;  // libblkid's name
  std::uint64_t length;   // in sectors
  std::uint64_t lastUse;  // in seconds since 1970; 0: of a ReiserFS that something was written over
  FindFile findFileAt;    // only of an LVM or ReiserFS
};

/// Nothing for an F2FS without its root folder, nor for an LVM without volumes.
std::optional<VolumeWithoutSuperblock> findVolumeWithoutSuperblock(Fdisk::SimpleDisk& disk);

}  // namespace resizer
