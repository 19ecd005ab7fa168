// Counting in cylinders, heads and sectors, and moving a sector to the borders of tracks and cylinders.
#pragma once

#include <cstdint>

#include "fdisk/simple_disk.h"

namespace Fdisk {

struct ChsPosition {
  std::uint8_t sector = 1;  // from 1
  std::uint8_t head = 0;
  std::uint64_t cylinder = 0;
};

namespace Chs {

/// "AtOrAfter" and "AtOrBefore" leave a sector that is there already.
enum class Mode : std::uint32_t {
  nextCylinderStart,
  cylinderStart,
  cylinderStartAtOrAfter,
  cylinderEndAtOrBefore,
  nextTrackStart,
  trackStartAtOrAfter,
  cylinderEnd,
  trackEndAtOrBefore,
  cylinderBack,
  cylinderForward,
  trackForward,
  trackBack,
  nextSector,
  cylinderStartBefore
};

std::uint64_t toLba(const ChsPosition& position, const Geometry& geometry);
// False, and nothing changes, where that leads off the disk or the geometry has no sectors.
bool applyMode(Mode mode, ChsPosition& position, const Geometry& geometry);
bool alignSector(Mode mode, std::uint64_t& sector, const Geometry& geometry);
/// The sector itself where it can't be moved.
std::uint64_t aligned(Mode mode, std::uint64_t sector, const Geometry& geometry);
/// The last sector of the disk's last whole track.
std::uint64_t alignToTrackEnd(const AdvancedLocus& locus);

}  // namespace Chs

namespace Mbr {
/// Puts the sector's address into the upper three bytes of a word of a table entry. Answers whether that changed it.
bool encodeChs(std::uint32_t& word, std::uint64_t sector, const SimpleDisk& disk);
}  // namespace Mbr

}  // namespace Fdisk
