// A lost volume that can't be restored. It is still somebody's: the search notes it only to keep off it.
#pragma once

#include <cstdint>

#include "common/text.h"
#include "resizer/foreign/foreign_notes.h"

struct ForeignVolume {
  using Obstacle = resizer::ForeignNotes::Obstacle;

  std::uint64_t disk = 0, start = 0, length = 0;
  bool tellsLength = false;  // else it counts as far as the next sound find
  std::uint32_t sectorSize = 512;
  Common::WString kind;  // "LUKS", "Btrfs"
  Common::WString diskName;
  Obstacle obstacle = Obstacle::kind;
  std::uint64_t lastUse = 0;  // in seconds since 1970; 0: it doesn't tell each one
};
