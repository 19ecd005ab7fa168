/*
 * Moves sectors to track and cylinder borders by way of cylinder, head and sector. alignSector
 * splits a sector number into a position, applyMode moves that under one of the modes, and toLba
 * turns it back into a number. The geometry has to be the same on both ways. A move that isn't
 * possible is reported before anything is written, and aligned relies on that to give back the
 * sector it got. The last function packs an address into a word of an MBR table entry.
 */
#include "fdisk/core/chs.h"

#include <utility>

#include "fdisk/format/mbr.h"

namespace Fdisk::Chs {

// Sectors count from 1, heads and cylinders from 0. With last head 254 and 63 sectors per track,
// cylinder 1, head 0, sector 1 gives 255 * 63 + 1 - 1 = 16065.
std::uint64_t toLba(const ChsPosition& position, const Geometry& geometry) {
  const std::uint64_t track = (geometry.lastHead + 1u) * position.cylinder + position.head;
  return track * geometry.sectorsPerTrack + position.sector - 1;
}

// The small functions build on each other: the track steps use within inside a cylinder and carry
// over to the neighbouring cylinder at its first or last head. Each checks the cylinder's border
// before it writes, so a refused move leaves the position whole.
bool applyMode(Mode mode, ChsPosition& position, const Geometry& geometry) {
  const std::uint8_t lastHead = geometry.lastHead, lastSector = geometry.sectorsPerTrack;
  const auto within = [&](unsigned head, std::uint8_t sector) {
    position.head = static_cast<std::uint8_t>(head);
    position.sector = sector;
    return true;
  };
  const auto inNext = [&](unsigned head, std::uint8_t sector) {
    if (position.cylinder >= geometry.cylinders) return false;
    ++position.cylinder;
    return within(head, sector);
  };
  const auto inPrevious = [&](unsigned head, std::uint8_t sector) {
    if (position.cylinder == 0) return false;
    --position.cylinder;
    return within(head, sector);
  };
  const auto onNextTrack = [&](std::uint8_t sector) {
    return position.head < lastHead ? within(position.head + 1u, sector) : inNext(0, sector);
  };
  const auto onPreviousTrack = [&](std::uint8_t sector) {
    return position.head > 0 ? within(position.head - 1u, sector) : inPrevious(lastHead, sector);
  };
  const bool startsTrack = position.sector == 1, endsTrack = position.sector == lastSector;
  const bool startsCylinder = startsTrack && position.head == 0;

  switch (mode) {
    case Mode::nextCylinderStart:
      return inNext(0, 1);
    case Mode::cylinderStart:
      return within(0, 1);
    case Mode::cylinderStartAtOrAfter:
      return startsCylinder || inNext(0, 1);
    case Mode::cylinderEndAtOrBefore:
      return (endsTrack && position.head == lastHead) || inPrevious(lastHead, lastSector);
    case Mode::nextTrackStart:
      return onNextTrack(1);
    case Mode::trackStartAtOrAfter:
      return startsTrack || onNextTrack(1);
    case Mode::cylinderEnd:
      return within(lastHead, lastSector);
    case Mode::trackEndAtOrBefore:
      return endsTrack || onPreviousTrack(lastSector);
    case Mode::cylinderBack:
      return inPrevious(position.head, position.sector);
    case Mode::cylinderForward:
      return inNext(position.head, position.sector);
    case Mode::trackForward:
      return onNextTrack(position.sector);
    case Mode::trackBack:
      return onPreviousTrack(position.sector);
    case Mode::nextSector:
      return endsTrack ? onNextTrack(1) : within(position.head, static_cast<std::uint8_t>(position.sector + 1));
    // From a cylinder's first sector this goes to the start of the cylinder before, from elsewhere
    // to the start of its own. It fails only at the disk's first sector.
    case Mode::cylinderStartBefore:
      return startsCylinder ? inPrevious(0, 1) : within(0, 1);
  }
  return false;
}

// The sector is written only after the move succeeded. Without sectors per track there is nothing
// to divide by, so that is refused first.
bool alignSector(Mode mode, std::uint64_t& sector, const Geometry& geometry) {
  if (geometry.sectorsPerTrack == 0) return false;
  const std::uint64_t track = sector / geometry.sectorsPerTrack, heads = geometry.lastHead + 1u;
  ChsPosition position{static_cast<std::uint8_t>(sector % geometry.sectorsPerTrack + 1),
                       static_cast<std::uint8_t>(track % heads), track / heads};
  if (!applyMode(mode, position, geometry)) return false;
  sector = toLba(position, geometry);
  return true;
}

// The answer of alignSector can be dropped, as a failure leaves the local copy at its old value.
std::uint64_t aligned(Mode mode, std::uint64_t sector, const Geometry& geometry) {
  alignSector(mode, sector, geometry);
  return sector;
}

// With 63 sectors per track, last sector 99 is sector 37 of the second track, so the answer is 62,
// the end of the first. 125 ends a track and stays.
std::uint64_t alignToTrackEnd(const AdvancedLocus& locus) {
  return aligned(Mode::trackEndAtOrBefore, locus.lastSector, locus);
}

}  // namespace Fdisk::Chs

bool Fdisk::Mbr::encodeChs(std::uint32_t& word, std::uint64_t sector, const SimpleDisk& disk) {
  const std::array<std::uint8_t, 3> bytes = Format::encodeChs(sector, disk.geometry(), false);
  // The lowest byte of the word is kept. Bytes 1, 2, 3 put into 0x80 give 0x03020180. The third is
  // widened first, since a shift by 24 could reach the sign bit of an int.
  const std::uint32_t encoded = (word & 0xFF) | bytes[0] << 8 | bytes[1] << 16 | std::uint32_t{bytes[2]} << 24;
  // exchange stores the new word and hands back the old one for the comparison.
  return std::exchange(word, encoded) != encoded;
}
