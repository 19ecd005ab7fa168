// A disk of the engine as a disk of the partitioning core.
#pragma once

#include <memory>

#include "fdisk/core/disk.h"

class stddisk;

namespace Fdisk {

/// Its id is the disk's number. The disk must outlive it. A lock is the engine's, and is refused for a disk that can't
/// be written.
std::unique_ptr<Disk> makeDiskAdapter(stddisk& disk);

}  // namespace Fdisk
