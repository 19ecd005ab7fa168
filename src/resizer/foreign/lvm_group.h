// What a member of an LVM tells of its group.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "fdisk/simple_disk.h"

namespace resizer {

/// In sectors, from the member's start.
struct LvmGroup {
  struct Piece {
    std::uint64_t first, count;
    bool beginsVolume;  // with the volume's own first sector, and not that of one which others are made of
    bool isStriped;     // what is longer than a stripe goes on on another disk
  };
  std::uint64_t lastChange = 0;  // in seconds since 1970
  std::vector<Piece> pieces;     // of its volumes, on this disk. On all, if its label is lost
  bool isOutdated = false;       // a large group may keep its records on other disks only

  /// Those that have the sector: one for each disk at most.
  std::vector<Piece> piecesAt(std::uint64_t sector) const;
};

/// first: the member's first sector, which needn't be whole. Nothing for one that belongs to no group.
std::optional<LvmGroup> readLvmGroup(Fdisk::SimpleDisk& disk, std::uint64_t first);

}  // namespace resizer
