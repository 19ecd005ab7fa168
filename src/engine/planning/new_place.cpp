/*
 * Chooses the alignment of a new partition and calculates its borders within a free area.
 * chooseAlignmentMode turns a caller's wish into a setting; an AlignedRoom built with it fixes the
 * outer borders once, and fit places a wanted extent between them. Ends are exclusive here, but
 * the alignment works on last sectors, hence the many steps of 1.
 */
#include "engine/planning/new_place.h"

#include <algorithm>

#include "engine/model/logical_partitions.h"
#include "engine/model/model.h"

// The alignment.

static bool hasLargePhysicalSectors(const stddisk& disk) {
  // 4096 over 512 counts as large, 512 over 512 doesn't. A logical size of 0 is ruled out before
  // the division.
  const std::uint32_t physical = disk.physical().size, logical = disk.sectorSize();
  return logical && physical >= 2 * logical && physical % logical == 0;
}

std::uint32_t unitToKeep(const holder* partition) {
  constexpr std::uint32_t oldSectorSize = 512;  // of others a cylinder has 63 MiB, and no system asks for them
  const std::uint32_t unit = detectHolderAlignmentMode(partition);
  if (unit != unitCylinder || !partition->getDisk()) return unit;
  const stddisk& disk = *partition->getDisk();
  // A start on a cylinder isn't enough: if the last sector isn't the end of one, the partition
  // goes on in unitFixed.
  std::uint64_t last = partition->first + partition->count - 1;
  const bool endsOnCylinder = alignSectorNumberInUnits(isCylinderEnd, last, disk, unitCylinder);
  return endsOnCylinder && disk.sectorSize() == oldSectorSize ? unitCylinder : unitFixed;
}

/// What other partitions of the disk say; unitUnknown when there are none.
static std::uint32_t unitOfOthers(const stddisk& disk) {
  // One partition on a modern boundary decides at once. Otherwise a single one on cylinders
  // outweighs the rest: unitFixed followed by unitCylinder gives unitCylinder, in either order.
  std::uint32_t found = unitUnknown;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (!item->isPartition()) continue;
    if (isHolderOnModernBoundary(*item)) return unitFixed;
    if (found != unitCylinder) found = unitToKeep(item);
  }
  return found;
}

static std::uint32_t chooseUnit(const AlignmentWish& wish, const stddisk& disk) {
  constexpr std::uint32_t firstWithFallback = 83;  // to 86: unit modes 0 to 3
  const std::uint32_t sourceUnit = wish.sourceUnit == unitUnknown ? std::uint32_t{unitFixed} : wish.sourceUnit;
  const bool isSameDisk = wish.sourceDisk == disk.getNumber();
  if (wish.mode <= unitFixed) return wish.mode;
  if (wish.mode == alignAsArea) return wish.areaUnit == unitUnknown ? std::uint32_t{unitFixed} : wish.areaUnit;
  if (wish.mode == alignAsSource) {
    const stddisk* source = findDiskByNumber(wish.sourceDisk);
    const bool isAlike = source && source->physical().size == disk.physical().size &&
                         source->physical().offset == disk.physical().offset &&
                         source->sectorSize() == disk.sectorSize() && source->getLayoutStyle() == disk.getLayoutStyle();
    return isSameDisk || isAlike ? sourceUnit : std::uint32_t{unitFixed};
  }
  if (wish.mode < alignAutomatically || wish.mode > alignAsArea) return unitFixed;
  // The neighbours are asked only when the source lies on another disk; on the same disk the
  // source's own unit or the fallback decides.
  if (!isSameDisk) {
    if (hasLargePhysicalSectors(disk) || disk.getRootHolder() != disk.getMbrTableHolder()) return unitFixed;
    const std::uint32_t unit = unitOfOthers(disk);
    if (unit != unitUnknown) return unit;
  }
  // Mode 84 falls back to unit 1, for instance. Of the modes below, only alignAutomatically
  // follows the source.
  if (wish.mode >= firstWithFallback) return wish.mode - firstWithFallback;
  return wish.mode == alignAutomatically ? sourceUnit : std::uint32_t{unitFixed};
}

AlignmentSetting chooseAlignmentMode(const AlignmentWish& wish, const stddisk& disk) {
  // A given number of sectors beats every mode, even on a raw disk.
  if (wish.sectors) return {wish.sectors, unitSector};
  return {0, disk.getLayoutStyle() == layoutRaw ? std::uint32_t{unitWholeDisk} : chooseUnit(wish, disk)};
}

bool beginsPhysicalSector(const stddisk& disk, std::uint64_t sector) {
  // With 8 logical sectors to a physical one and an offset of 0, sector 2048 begins one, but
  // sector 63 doesn't, as it leaves 7.
  return !hasLargePhysicalSectors(disk) ||
         (disk.physical().offset + sector) % (disk.physical().size / disk.sectorSize()) == 0;
}

void checkPhysicalSectorAlignment(const stddisk& disk, std::uint64_t sector, resizer::DestinationOptions& options) {
  const bool counts = hasLargePhysicalSectors(disk) && beginsPhysicalSector(disk, sector);
  options.physicalSectorRatio = counts ? disk.physical().size / disk.sectorSize() : 0;
}

// The borders.

/// An extended partition's first table also serves the partition right behind it, or gives way to a primary one.
static std::uint64_t firstSectorIn(const stddisk& disk, const Extent& area, bool isPrimary) {
  // A primary partition needs no table unless it replaces an empty extended one. Otherwise a table
  // at 999 right before an area from 1000 lets the result be 999, so the area grows by that one
  // sector.
  const bool isTaken = isPrimary && !findEmptyExtended(disk, area.first);
  const MbrTableHolder* mbr = isTaken ? nullptr : disk.getMbrTableHolder();
  if (!mbr) return area.first;
  const auto isInFront = [&](const MbrTableHolder::Entry& entry) {
    return entry.table && entry.table->first + 1 == area.first;
  };
  return std::ranges::any_of(mbr->getEntries(), isInFront) ? area.first - 1 : area.first;
}

AlignedRoom::AlignedRoom(const stddisk& disk, const Extent& area, bool isPrimary, const AlignmentSetting& alignment)
    : disk_(disk), area_(area), isPrimary_(isPrimary), alignment_(alignment) {
  // For a logical partition first_ is where its table goes, so that is put on a cylinder start,
  // while a primary one only needs a track.
  first_ = aligned(isPrimary ? trackStartUp : cylinderStartUp, firstSectorIn(disk, area, isPrimary));
  end_ = aligned(cylinderEndDown, area_.end() - 1) + 1;
  if (end_ > area_.end()) end_ = area_.end();
}

/// A border that doesn't exist leaves the sector as it is.
std::uint64_t AlignedRoom::aligned(std::uint32_t mode, std::uint64_t sector) const {
  std::ignore = alignSectorNumber(mode, sector, disk_, alignment_);
  return sector;
}

std::uint64_t AlignedRoom::startBehind(std::uint64_t first) const {
  // A logical partition lies at least one sector behind its table, even where no next track exists
  // and the alignment gives first back.
  return isPrimary_ ? first : std::max(aligned(nextTrackStart, first), first + 1);
}

std::uint64_t AlignedRoom::alignSector(std::uint64_t start, std::uint64_t length, bool roundsDown) const {
  // With borders every 2048 sectors, start 2048 and length 3000 end at 5047: rounding up gives
  // 4096 sectors, rounding down 2048. A border before the start gives 0 instead of wrapping
  // around.
  return std::max(aligned(roundsDown ? cylinderEndDown : cylinderEndUp, start + length - 1) + 1, start) - start;
}

std::optional<Placement> AlignedRoom::fit(Extent wanted, const SizeLimits& limits, const KnownPlace& known) const {
  const bool keepsStart = wanted.first && wanted.first == known.first;
  const auto startOf = [&](std::uint64_t place) {
    // The gap between table and partition is kept as it was when the table stays; it is aligned
    // anew for any other place.
    return place == known.first && known.count ? known.start : startBehind(place);
  };
  std::uint64_t first = keepsStart ? known.first : std::max(first_, aligned(cylinderStartDown, wanted.first));
  // From any other area the way to its end leads over a neighbour.
  const bool endsHere = known.count && known.end() > area_.first && known.end() <= area_.end();
  // Aligning must not carry the start across the known one. With a known first of 5000, a wish for
  // 5500 that is aligned down to 4096 ends up at 5000.
  if (endsHere && wanted.first > known.first) first = std::max(first, known.first);
  if (endsHere && wanted.first && wanted.first < known.first) first = std::min(first, known.first);
  // The gap behind the table counts too: 63 sectors and a minimum of 1000 make 1063.
  const std::uint64_t least = startOf(first) - first + limits.minimum;
  const bool keepsEnd = wanted.count && endsHere && wanted.end() == known.end() && known.end() >= first + least;
  const std::uint64_t areaEnd = keepsStart || keepsEnd ? std::max(end_, known.end()) : end_;
  const std::uint64_t count = wanted.count ? std::max(wanted.count, least) : 0;
  // A partition that would run over the end moves forward on the disk: with the end at 10000 and
  // 3000 sectors wanted, a first of 8000 goes back to 7000 or the border before it. A count beyond
  // areaEnd gives 0, which first_ then corrects.
  if (count && !keepsStart && !keepsEnd && (first >= areaEnd || count > areaEnd - first)) {
    const std::uint64_t latest = areaEnd - std::min(count, areaEnd);
    first = std::max(first_, aligned(cylinderStartDown, latest));
  }
  const std::uint64_t start = startOf(first);
  if (start >= areaEnd || areaEnd - start < limits.minimum) return std::nullopt;

  std::uint64_t end = keepsEnd ? known.end() : areaEnd;
  if (wanted.count && !keepsEnd) {
    // The wanted count includes the table, but the length doesn't: first 1000, start 1063 and 500
    // wanted end at 1500, which leaves 437.
    const std::uint64_t wantedEnd = first + std::min(wanted.count, areaEnd - first);
    const std::uint64_t length = std::max({wantedEnd, start + limits.minimum}) - start;
    end = std::min(start + alignSector(start, length, false), areaEnd);
  }
  if (end - start > limits.maximum) {
    // The end may pass the maximum to reach a border, but only within the slack: if 3000 is
    // rounded up to 4096 and the slack is 500, the border before is taken.
    end = std::min(start + alignSector(start, limits.maximum, false), end);
    if (end - start - limits.maximum > limits.slack) end = start + alignSector(start, limits.maximum, true);
  }
  // A cut partition never ends up longer than it was. Any other gets at least its old length back,
  // as far as the area reaches, even past the aligned end or the maximum.
  if (limits.before.isCutTo(wanted.count)) {
    end = std::min(end, start + std::max(limits.before.own, limits.minimum));
  } else {
    end = std::max(end, std::min(start + limits.before.own, area_.end()));
  }
  // Checked again, since rounding down can leave less than the minimum.
  if (end <= start || end - start < limits.minimum) return std::nullopt;
  Placement placement;
  placement.disk = disk_.getNumber();
  placement.start = start;
  placement.length = end - start;
  placement.isPrimary = isPrimary_;
  placement.tableStart = first;
  return placement;
}
