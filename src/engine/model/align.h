// Where partitions may begin and end: cylinders and tracks, fixed units, single sectors.
#pragma once

#include <cstdint>

#include "engine/model/stddisk.h"

enum UnitMode : std::uint32_t {
  unitSector = 0,
  unitCylinder = 1,
  unitAutomatic = 2,  // ends at cylinders, starts at fixed units
  unitFixed = 3,      // 1 MiB, on small disks 64 KiB
  unitWholeDisk = 4,
  unitUnknown = 80
};

/// An alignment of 0 sectors leaves it to the unit mode.
struct AlignmentSetting {
  std::uint64_t alignment = 0;
  std::uint32_t unitMode = unitFixed;
};

/// What alignSectorNumber does with a sector. Modes with several numbers differ in the physical sectors that they heed.
enum AlignMode : std::uint32_t {
  cylinderStartDown = 0,
  cylinderStartDownToo = 1,
  cylinderStartUp = 2,
  cylinderStartUpToo = 3,
  cylinderEndDown = 4,
  cylinderEndDownToo = 5,
  nextTrackStart = 6,
  trackStartUp = 7,
  cylinderStartUpPrimary = 8,
  cylinderEndUp = 9,
  cylinderEndUpToo = 10,
  trackEndDown = 11,
  previousCylinderStart = 12,
  previousCylinderStartToo = 13,
  isCylinderStart = 14,
  isCylinderStartToo = 15,
  isTrackStart = 16,
  isPartitionStart = 17,
  isPartitionStartToo = 18,
  isCylinderEnd = 19,
  isCylinderEndToo = 20
};

struct ChsAddress {
  std::uint8_t sector = 1;  // counted from 1
  std::uint8_t head = 0;
  std::uint64_t cylinder = 0;
};

/// False when there is no such boundary. The sector stays as it was then, and in the test modes always.
bool alignSectorNumber(std::uint32_t mode, std::uint64_t& sector, const stddisk& disk, const AlignmentSetting& setting);
bool alignSectorNumberInUnits(std::uint32_t mode, std::uint64_t& sector, const stddisk& disk, std::uint32_t unitMode);
bool alignSectorByGeometry(std::uint32_t mode, std::uint64_t& sector, const Geometry& geometry);

std::uint64_t chsToLba(const ChsAddress& address, const Geometry& geometry);
ChsAddress lbaToChs(std::uint64_t sector, const Geometry& geometry);
/// Writes the sector's address into the last three bytes of an MBR entry's half. True when they changed.
bool lbaToChs(std::uint8_t (&entry)[4], std::uint64_t sector, const stddisk& disk, bool end);
/// Head, sector with cylinder bits, cylinder. Plain: the cylinder has 10 bits, else 12.
bool decodeMbrChs(ChsAddress& address, const std::uint8_t (&chs)[3], bool plain);

/// Whether an aligned partition fits into a free area: mode 0 or 1 a logical one, 2 a primary one.
bool isHolderAlignable(const holder& area, std::uint32_t mode, const AlignmentSetting& setting);
bool isHolderAlignableTo(const holder& area, std::uint32_t kind, std::uint32_t unitMode);
bool isHolderOnModernBoundary(const holder& item);
bool diskAllowsAlignment(const stddisk& disk, std::uint32_t mode, const AlignmentSetting& setting);
/// 3 for a partition that lies on fixed units, else 1; 80 without one.
std::uint32_t detectHolderAlignmentMode(const holder* item);
std::uint32_t detectHolderUnitMode(const holder* item);
/// The nearest table before the sector that has an entry for an extended partition or a free one.
MbrTableHolder* findMbrTableSlotBefore(const stddisk& disk, std::uint64_t sector, std::uint32_t& slot);
