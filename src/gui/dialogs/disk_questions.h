// What the engine asks while it changes disks.
#pragma once

#include <cstdint>

#include "common/text.h"

enum class DiskErrorAnswer : std::uint32_t { abort = 1, ignore = 2, ignoreAll = 3, retry = 5 };

// Any thread
/// The operation is the engine's: 2 reads, 3 writes, 5 verifies, 6 flushes.
DiskErrorAnswer askDiskIoError(Common::WStringView disk, std::uint32_t operation, std::uint64_t sector,
                               bool mayBeMoving = false);
/// Whether to try again. The program that holds the disk is empty when nobody knows it.
bool askDiskLocked(Common::WStringView disk, Common::WStringView program);
