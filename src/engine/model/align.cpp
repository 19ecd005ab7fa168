#include "engine/model/align.h"

#include <algorithm>

#include "fdisk/format/mbr.h"

namespace {

/// A geometry in wide numbers. A fixed unit is a cylinder of one track.
struct Grid {
  std::uint64_t track = 1;  // in sectors
  std::uint64_t lastHead = 0;
  std::uint64_t lastCylinder = 0;
  bool isUnit = false;

  std::uint64_t cylinder() const { return (lastHead + 1) * track; }
};

Grid gridOf(const Geometry& geometry) {
  return {std::max<std::uint64_t>(geometry.sectorsPerTrack, 1), geometry.lastHead, geometry.cylinders};
}

bool alignOnGrid(std::uint32_t mode, std::uint64_t& sector, const Grid& grid) {
  if (sector == 0) {
    const bool movesUp = mode == cylinderStartUp || mode == cylinderStartUpToo || mode == nextTrackStart ||
                         mode == trackStartUp || mode == cylinderStartUpPrimary;
    if (movesUp && (grid.lastHead || grid.lastCylinder)) sector = grid.cylinder();
    return movesUp;
  }
  const std::uint64_t cylinder = sector / grid.cylinder();
  const std::uint64_t cylinderStart = cylinder * grid.cylinder();
  const std::uint64_t cylinderEnd = cylinderStart + grid.cylinder() - 1;
  const std::uint64_t inTrack = sector % grid.track;
  const std::uint64_t head = (sector - cylinderStart) / grid.track;
  const auto moveTo = [&](std::uint64_t place, bool exists = true) {
    if (exists) sector = place;
    return exists;
  };
  switch (mode) {
    case cylinderStartDown:
    case cylinderStartDownToo:
      return moveTo(cylinderStart);
    case cylinderStartUp:
    case cylinderStartUpToo:
    case cylinderStartUpPrimary:
      return sector == cylinderStart || moveTo(cylinderEnd + 1, cylinder < grid.lastCylinder);
    case cylinderEndDown:
    case cylinderEndDownToo:
      return sector == cylinderEnd || moveTo(cylinderStart - 1, cylinder > 0);
    case trackStartUp:
      if (inTrack == 0) return true;
      [[fallthrough]];
    case nextTrackStart:
      return moveTo(sector - inTrack + grid.track, head < grid.lastHead || cylinder < grid.lastCylinder);
    case cylinderEndUp:
    case cylinderEndUpToo:
      return moveTo(cylinderEnd);
    case trackEndDown:
      return inTrack == grid.track - 1 || moveTo(sector - inTrack - 1, sector > inTrack);
    case previousCylinderStart:
    case previousCylinderStartToo:
      if (sector != cylinderStart) return moveTo(cylinderStart);
      return moveTo(cylinderStart - grid.cylinder(), cylinder > 0);
    case isCylinderStart:
    case isCylinderStartToo:
      return sector == cylinderStart;
    case isTrackStart:
      return inTrack == 0;
    case isPartitionStart:
    case isPartitionStartToo:
      return inTrack == 0 && head <= 1;
    case isCylinderEnd:
    case isCylinderEndToo:
      return sector == cylinderEnd;
    default:
      return false;
  }
}

constexpr std::uint32_t modes(std::initializer_list<std::uint32_t> list) {
  std::uint32_t bits = 0;
  for (const std::uint32_t mode : list) bits |= 1u << mode;
  return bits;
}
// Where a partition begins, physical sectors count. Where it ends, old systems want a cylinder.
constexpr std::uint32_t startModes = modes({0, 2, 5, 6, 7, 8, 10, 12, 14, 16, 17, 20});
constexpr std::uint32_t endModes = modes({4, 9, 19});

Grid gridOf(const stddisk& disk, const AlignmentSetting& setting, bool isEnd) {
  const std::uint64_t last = disk.lastSector();
  const auto units = [last](std::uint64_t size) { return Grid{size, 0, last / size, true}; };
  if (setting.alignment) return units(setting.alignment);
  std::uint32_t mode = setting.unitMode;
  if (mode == unitAutomatic) mode = isEnd ? unitCylinder : unitFixed;
  switch (mode) {
    case unitSector:
      return {1, 0, last, false};
    case unitFixed: {
      constexpr std::uint64_t smallDisk = std::uint64_t{1} << 32;
      const std::uint32_t sectorSize = std::max<std::uint32_t>(disk.sectorSize(), 1);
      const std::uint32_t unit = last < smallDisk / sectorSize ? 0x10000 : 0x100000;
      return units(std::max<std::uint32_t>(unit / sectorSize, 1));
    }
    case unitWholeDisk:
      return {last + 1, 0, 0, false};
    default:
      return gridOf(disk.geometry());
  }
}

// How far behind a border of the grid a physical sector begins.
std::uint64_t physicalShift(const stddisk& disk, const AlignmentSetting& setting) {
  const PhysicalSectors& physical = disk.physical();
  const std::uint32_t logical = disk.sectorSize();
  if (!physical.offset || !logical || logical >= physical.size || physical.size % logical) return 0;
  const std::uint64_t ratio = physical.size / logical;
  return setting.alignment % ratio ? 0 : (ratio - physical.offset % ratio) % ratio;
}

}  // namespace

bool alignSectorByGeometry(std::uint32_t mode, std::uint64_t& sector, const Geometry& geometry) {
  return alignOnGrid(mode, sector, gridOf(geometry));
}

bool alignSectorNumber(std::uint32_t mode, std::uint64_t& sector, const stddisk& disk,
                       const AlignmentSetting& setting) {
  if (mode > isCylinderEndToo) return false;
  const Grid grid = gridOf(disk, setting, endModes >> mode & 1);
  const std::uint64_t shift = grid.isUnit && startModes >> mode & 1 ? physicalShift(disk, setting) : 0;
  std::uint64_t shifted = std::max(sector, shift) - shift;
  if (!alignOnGrid(mode, shifted, grid)) return false;
  sector = shifted + shift;
  return true;
}

bool alignSectorNumberInUnits(std::uint32_t mode, std::uint64_t& sector, const stddisk& disk, std::uint32_t unitMode) {
  return alignSectorNumber(mode, sector, disk, {0, unitMode});
}

std::uint64_t chsToLba(const ChsAddress& address, const Geometry& geometry) {
  return ((geometry.lastHead + 1) * address.cylinder + address.head) * geometry.sectorsPerTrack + address.sector - 1;
}

ChsAddress lbaToChs(std::uint64_t sector, const Geometry& geometry) {
  const Grid grid = gridOf(geometry);
  return {static_cast<std::uint8_t>(sector % grid.track + 1),
          static_cast<std::uint8_t>(sector % grid.cylinder() / grid.track), sector / grid.cylinder()};
}

bool lbaToChs(std::uint8_t (&entry)[4], std::uint64_t sector, const stddisk& disk, bool end) {
  const std::array<std::uint8_t, 3> address = Fdisk::Format::encodeChs(sector, disk.geometry(), end);
  const bool changes = !std::ranges::equal(address, std::span(entry).subspan(1));
  std::ranges::copy(address, entry + 1);
  return changes;
}

bool decodeMbrChs(ChsAddress& address, const std::uint8_t (&chs)[3], bool plain) {
  const auto [head, sector, cylinder] = chs;
  address.sector = sector & 0x3F;
  address.cylinder = (sector & 0xC0u) * 4 + cylinder;
  address.head = head;
  if (!plain) {
    address.cylinder += (head & 0xC0u) * 16;
    address.head = head & 0x3F;
  }
  return true;
}

static bool hasRoom(const holder& area, std::uint32_t mode, const AlignmentSetting& setting) {
  const stddisk* disk = area.getDisk();
  if (!disk || !area.count) return false;
  std::uint64_t start = area.first;
  std::uint64_t end = area.first + area.count - 1;
  if (mode == 2) {
    if (!alignSectorNumber(trackStartUp, start, *disk, setting)) return false;
  } else {
    const std::uint32_t tableStart = mode == 0 ? cylinderStartUp : cylinderStartUpToo;
    if (!alignSectorNumber(tableStart, start, *disk, setting)) return false;
    if (!alignSectorNumber(nextTrackStart, start, *disk, setting)) return false;
  }
  if (!alignSectorNumber(cylinderEndDown, end, *disk, setting) || start > end) return false;
  const bool needsCylinder = mode == 2 && setting.unitMode == unitCylinder && !setting.alignment;
  return !needsCylinder || end - start + 1 >= gridOf(disk->geometry()).cylinder();
}

bool isHolderAlignable(const holder& area, std::uint32_t mode, const AlignmentSetting& setting) {
  return area.isFreeSpace() && area.getDisk() && diskAllowsAlignment(*area.getDisk(), mode, setting) &&
         hasRoom(area, mode, setting);
}

bool isHolderAlignableTo(const holder& area, std::uint32_t kind, std::uint32_t unitMode) {
  return hasRoom(area, kind, {0, unitMode});
}

bool diskAllowsAlignment(const stddisk& disk, std::uint32_t mode, const AlignmentSetting& setting) {
  return disk.getAlignmentFlag(mode, setting.alignment ? unitSector : setting.unitMode);
}

static bool startsOn(const holder& item, std::uint32_t unitMode) {
  std::uint64_t first = item.first;
  return alignSectorNumberInUnits(isTrackStart, first, *item.getDisk(), unitMode);
}

static bool endsOn(const holder& item, std::uint32_t unitMode) {
  std::uint64_t last = item.first + std::max<std::uint64_t>(item.count, 1) - 1;
  return alignSectorNumberInUnits(isCylinderEnd, last, *item.getDisk(), unitMode);
}

bool isHolderOnModernBoundary(const holder& item) {
  return item.first == 0 || (item.getDisk() && startsOn(item, unitFixed) && endsOn(item, unitFixed));
}

std::uint32_t detectHolderAlignmentMode(const holder* item) {
  if (!item) return unitUnknown;
  return isHolderOnModernBoundary(*item) ? unitFixed : unitCylinder;
}

std::uint32_t detectHolderUnitMode(const holder* item) {
  if (!item || !item->getDisk()) return unitUnknown;
  for (const std::uint32_t unit : {unitFixed, unitCylinder}) {
    if (endsOn(*item, unit) && (item->first == 0 || startsOn(*item, unit))) return unit;
  }
  if (item->first != 0 && !startsOn(*item, unitAutomatic)) return unitSector;
  return endsOn(*item, unitAutomatic) ? unitAutomatic : unitSector;
}

MbrTableHolder* findMbrTableSlotBefore(const stddisk& disk, std::uint64_t sector, std::uint32_t& slot) {
  MbrTableHolder* root = disk.getMbrTableHolder();
  if (!root || disk.getLayoutStyle() != layoutMbr) return nullptr;
  MbrTableHolder* nearest = nullptr;
  const auto consider = [&](MbrTableHolder& table) {
    auto& entries = table.getEntries();
    auto entry = std::ranges::find_if(entries, [](const auto& e) { return e.table != nullptr; });
    if (entry == entries.end()) {
      entry = std::ranges::find_if(entries, &MbrTableHolder::Entry::isFree);
    }
    if (entry == entries.end() || (nearest && table.first < nearest->first)) return;
    nearest = &table;
    slot = static_cast<std::uint32_t>(entry - entries.begin());
  };
  consider(*root);
  // Tables of the extended partition have no say outside of it.
  MbrTableHolder::Entry* extended = root->extendedEntry();
  if (!extended || sector < extended->table->first || sector - extended->table->first >= extended->raw.count.value()) {
    return nearest;
  }
  for (; extended; extended = extended->table->extendedEntry()) {
    if (extended->table->first <= sector) consider(*extended->table);
  }
  return nearest;
}
