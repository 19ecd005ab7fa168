// The free areas of a disk: where lost partitions may lie.
#include <algorithm>

#include "engine/model/align.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"

namespace {

// Finds the free areas of a disk and enters them in its holder list. The space that the kind of
// table allows is cut into ranges, occupied sectors are taken out, and remainders of at least 1
// MiB become new holders in addFreeAreas. The alignment flags are then reduced to those that one
// of these areas can satisfy. Separately, getLastSectorFor tells how far a partition in such an
// area could reach if what follows it gave way.
struct Range {
  std::uint64_t first, last;  // both inclusive
};

// While it is open which kind of table the disk gets, a GPT must still fit.
Range betweenGptCopies(const stddisk& disk) {
  // The 16384 bytes of entries, rounded up to sectors: 32 of 512 bytes, so the range runs from
  // sector 34 to lastSector - 33.
  const std::uint64_t entries = (disk.sectorSize() + 16383) / disk.sectorSize();
  const std::uint64_t first = entries + 2;
  // On a tiny disk the maximum makes the range end just before its first sector, so it is empty
  // and the subtraction can't wrap.
  return {first, std::max(disk.lastSector(), first + entries) - entries - 1};
}

// The parts of the disk in which one free area may lie. The borders of an extended partition end it.
std::vector<Range> usableRanges(const stddisk& disk) {
  const DiskLayout& layout = disk.getLayout();
  if (layout.state.isHeld) return {};
  if (layout.state.style == layoutRaw) return {{0, disk.lastSector()}};  // once its file system is given up
  const bool hadNone = layout.state.origin != TableOrigin::disk;
  if (const GptTableHolder* gpt = layout.gpt()) {
    if (hadNone) return {betweenGptCopies(disk)};
    return {{gpt->table->firstUsable, gpt->table->lastUsable}};
  }
  if (layout.state.style != layoutMbr) return {};

  const Range whole = hadNone ? betweenGptCopies(disk) : Range{1, disk.lastSector()};
  // The second border is exclusive. The first two stay in place as limits until the sort, while
  // borders strictly between them are appended. An extended partition at 1000 with 500 sectors
  // gives ranges from 1 to 999, 1000 to 1499, and 1500 to the end.
  std::vector<std::uint64_t> borders = {whole.first, std::min(whole.last, mbrLimit) + 1};
  for (const MbrTableHolder::Entry& entry : layout.mbrTable->getEntries()) {
    if (!entry.table) continue;
    for (const std::uint64_t border : {entry.table->first, entry.table->first + entry.raw.count.value()}) {
      if (border > borders[0] && border < borders[1]) borders.push_back(border);
    }
  }
  std::ranges::sort(borders);
  std::vector<Range> ranges;
  for (std::size_t i = 1; i < borders.size(); ++i) ranges.push_back({borders[i - 1], borders[i] - 1});
  return ranges;
}

std::vector<Range> occupiedRanges(stddisk& disk) {
  const bool hadNone = disk.getLayout().state.origin != TableOrigin::disk;
  std::vector<Range> occupied;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const holder& item = *walk.current();
    // Where the disk had no table, betweenGptCopies already leaves out the room for one.
    const bool isLimitedAlready = item.isRootTable() && hadNone;
    if (item.count != 0 && !item.isInUse() && !isLimitedAlready) {
      occupied.push_back({item.first, item.first + item.count - 1});
    }
  }
  // findFreeAreas relies on this order when it stops at the first range behind the usable one.
  std::ranges::sort(occupied, {}, &Range::first);
  return occupied;
}

std::vector<Range> findFreeAreas(stddisk& disk) {
  const std::uint64_t smallest = (1 << 20) / disk.sectorSize();
  const std::vector<Range> occupied = occupiedRanges(disk);
  std::vector<Range> areas;
  for (const Range& usable : usableRanges(disk)) {
    std::uint64_t first = usable.first;
    const auto addUpTo = [&](std::uint64_t end) {
      if (end > first && end - first >= smallest) areas.push_back({first, end - 1});
    };
    for (const Range& taken : occupied) {
      if (taken.first > usable.last) break;
      addUpTo(taken.first);
      // The maximum matters when occupied ranges overlap or nest, as a shorter one must not move
      // the start back.
      first = std::max(first, taken.last + 1);
    }
    addUpTo(usable.last + 1);
  }
  return areas;
}

void keepAlignmentsThatFit(stddisk& disk) {
  for (unsigned kind = 0; kind < 3; ++kind) {
    for (unsigned unit = 0; unit < 5; ++unit) {
      // The flag survives only if the search stops at a fitting free area; a flag that is off
      // starts with null and stays off.
      const holder* area = disk.getAlignmentFlag(kind, unit) ? disk.holders.head : nullptr;
      while (area && !(area->isFreeSpace() && isHolderAlignableTo(*area, kind, unit))) area = area->link.next;
      disk.setAlignmentFlag(kind, unit, area);
    }
  }
}

}  // namespace

void addFreeAreas(stddisk& disk) {
  // Cleared before the early return, so that a disk without free areas keeps no flags from an
  // earlier run.
  for (unsigned kind = 0; kind < 3; ++kind) {
    for (unsigned unit = 0; unit < 5; ++unit) disk.setAlignmentFlag(kind, unit, false);
  }
  disk.setFurtherFlag(false);
  const std::vector<Range> areas = findFreeAreas(disk);
  if (areas.empty()) return;

  holder* position = nullptr;
  for (const Range& area : areas) {
    // Stops at the last holder that starts no later than the area. The areas ascend, so each
    // search goes on from the holder added before.
    for (holder* next = position ? position->link.next : disk.holders.head; next && next->first <= area.first;
         next = next->link.next) {
      position = next;
    }
    auto free = std::make_unique<holder>(&disk, area.first, area.last - area.first + 1, 0, nullptr);
    holder* added = free.get();
    holderListInsertAfter(disk.holders, position, std::move(free));
    position = added;
  }
  disk.getRootHolder()->setAllowedAlignments();
  if (disk.getLayout().state.origin == TableOrigin::planned) {
    // A table that becomes too small for its partitions gives way to a larger one.
    for (unsigned unit = 0; unit < 4; ++unit) disk.setAlignmentFlag(2, unit, true);
  }
  // Must come before keepAlignmentsThatFit, since it depends on what the table allows and not on
  // what fits an area.
  disk.setFurtherFlag(!disk.getAlignmentFlag(2, 0));
  keepAlignmentsThatFit(disk);
}

std::uint64_t getLastSectorFor(const holder& freeArea) {
  const std::uint64_t last = freeArea.first + freeArea.count - 1;
  const stddisk* disk = freeArea.disk;
  if (!disk) return last;
  if (disk->getLayout().state.origin == TableOrigin::disk) {
    const GptTableHolder* gpt = disk->getLayout().gpt();
    if (gpt && last == gpt->table->lastUsable) return gpt->table->lastPossible(disk->lastSector());
    const holder* next = freeArea.link.next;
    // Only a holder that directly follows the area can make more room, and the result is never
    // less than the area's own end.
    return next && next->first == last + 1 ? std::max(last, getLastSectorIfMoved(*next)) : last;
  }
  // Of an MBR, or of a GPT with both copies in front.
  const bool mayReachEnd = disk->lastSector() <= mbrLimit || placeInFront(*disk) != 0;
  const GptTableHolder* gpt = disk->getLayout().gpt();
  const std::uint64_t lastFree = betweenGptCopies(*disk).last;
  // Only the area that ends where the second GPT copy's place begins can grow to the disk's end:
  // with 512-byte sectors and lastSector 9999, one that ends at 9966 may reach 9999.
  const bool isLast = last == (gpt ? std::min(lastFree, gpt->backup->first - 1) : lastFree);
  return mayReachEnd && isLast ? disk->lastSector() : last;
}
