// The disks with what lies on them, as plain data for the map that windows draw.
#pragma once

#include <cstdint>
#include <vector>

#include "common/text.h"

struct MapBlock {
  enum Kind : std::uint32_t { primary, logical, freeSpace, unsupported };

  Kind kind = freeSpace;
  std::uint64_t start = 0, count = 0;  // in sectors
  Common::WString name, label;         // "sda1", "photos"
  std::uint32_t fileSystem = 0;
  double usedShare = -1;  // below 0: not known
};

struct MapDisk {
  std::uint64_t disk = 0;  // the engine's number
  std::uint64_t sectors = 0;
  std::uint32_t sectorSize = 512;
  Common::WString name, model;  // "sda"
  std::uint8_t scheme = 0;      // not 0: covered by a partition manager that isn't supported
  bool isReadable = true;
  std::vector<MapBlock> blocks;  // in the order of the disk
};

/// Reads it from the engine, whose thread it needs. Queued changes are in it.
std::vector<MapDisk> readDiskMap();
