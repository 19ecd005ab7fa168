// What is left of tables that once described a lost partition.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/model/stddisk.h"

/// The table of a logical partition, as it lies unused in front of it.
struct OldTable {
  std::uint64_t sector = 0;
  std::uint64_t length = 0;  // of the partition; 0 when the table no longer names it
  std::uint8_t type = 0;
};

/// The nearest one that leads exactly to the start, or else an emptied one where programs put them. Never the MBR of a
/// disk image.
std::optional<OldTable> findOldTable(stddisk& disk, std::uint64_t start);
