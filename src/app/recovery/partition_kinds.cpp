#include "app/recovery/partition_kinds.h"

#include <algorithm>
#include <span>
#include <tuple>

#include "engine/model/gpt_copies.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/stddisk.h"
#include "engine/model/table_io.h"
#include "engine/planning/placement.h"

namespace {

/// The first sector of a disk as it is.
struct Slots {
  Slots(const stddisk& disk, const std::vector<FoundPartition*>& finds) {
    if (disk.getLayout(layoutAsRead).state.origin == TableOrigin::planned) return;
    const MbrTableHolder& mbr = *disk.getMbrTableHolder(layoutAsRead);
    for (const MbrTableHolder::Entry& entry : mbr.getEntries()) {
      const std::uint64_t first = entry.raw.start.value(), end = first + entry.raw.count.value();
      const bool comesBack = std::ranges::any_of(
          finds, [&](const FoundPartition* find) { return givesWay(mbr, entry, find->start, find->volumeLength); });
      free -= !entry.isFree() && !comesBack;
      unused -= !entry.isFree();
      if (entry.table && extendedEnd == 0) {
        extendedFirst = first;
        extendedEnd = end;
        for (const MbrTableHolder::Entry* link = &entry; link && link->table; link = link->table->extendedEntry()) {
          for (const MbrTableHolder::Entry& each : link->table->getEntries()) {
            if (each.partition) logicalEnd = std::max(logicalEnd, each.partition->first + each.partition->count);
          }
        }
      } else if (entry.raw.type != 0 || (!comesBack && mayBeInUse(*mbr.disk, entry.raw, 0))) {
        primaries.emplace_back(first, end);
      }
    }
  }

  bool hasPrimaryBetween(std::uint64_t first, std::uint64_t end) const {
    return std::ranges::any_of(primaries, [&](const auto& one) { return one.first < end && one.second > first; });
  }

  int free = 4, unused = 4;
  std::uint64_t extendedFirst = 0, extendedEnd = 0, logicalEnd = 0;
  std::vector<std::pair<std::uint64_t, std::uint64_t>> primaries;  // first sector and end
};

/// A find outside the extended partition.
struct Undecided {
  std::size_t index;
  std::uint64_t start;
  bool hasRoomForTable, wasLogical, hasOldEntry;
  bool isPrimary;  // its old entry describes just it, and an extended partition around it would never let it come back
};

Undecided describe(const stddisk& disk, const Slots& slots, const std::vector<FoundPartition*>& finds,
                   std::size_t index) {
  const FoundPartition& find = *finds[index];
  const FoundPartition* before = index ? finds[index - 1] : nullptr;
  const auto isFree = [&](std::uint64_t sector, std::uint64_t endBefore) {
    return sector != 0 && sector >= std::max(endBefore, slots.logicalEnd) &&
           !slots.hasPrimaryBetween(sector, find.start) && mayHoldTable(disk, sector, find.start);
  };
  // A partition that reaches farther than its file system gives way to an old table only.
  const bool hasOldTable = isFree(find.oldTable, before ? before->volumeEnd() : 0);
  const bool hasRoom = hasOldTable || isFree(find.start - 1, before ? before->start + before->length : 0);
  // One that the user leaves out could hardly come back later with a table in it.
  const bool liesInOther = std::ranges::any_of(disk.lostVolumes, [&](const LostVolume& other) {
    return other.standing < LostVolume::overwritten && other.holds(find.oldTable) && !other.holds(find.start);
  });
  // The table in front of a doubtful one may be part of a file as well.
  const MbrTableHolder& mbr = *disk.getMbrTableHolder(layoutAsRead);
  const bool hasOldEntry = findDeletedEntry(mbr, find.start, find.volumeLength).has_value();
  const bool isPrimary = !hasRoom && mbr.findTypelessEntry(find.start);
  return {index, find.start, hasRoom, hasOldTable && find.isCertain() && !liesInOther, hasOldEntry, isPrimary};
}

/// Logical partitions lie side by side: those from first to before end are, all others are primary.
struct Choice {
  std::size_t first = 0, end = 0;
  int primarySlots = 0;
  int leftOut = 0, objections = 0;

  /// Of two that are as good, the one with its logical partitions at the disk's end is more usual.
  bool isBetterThan(const Choice& other) const {
    return std::tie(leftOut, objections, other.first) < std::tie(other.leftOut, other.objections, first);
  }
};

Choice findBest(const Slots& slots, const std::vector<Undecided>& finds) {
  constexpr int againstOldTable = 2, withoutOldTable = 1;
  const int count = static_cast<int>(finds.size());
  const auto oldTables = static_cast<int>(std::ranges::count(finds, true, &Undecided::wasLogical));
  Choice best{0, 0, slots.free, std::max(count - slots.free, 0), againstOldTable * oldTables};
  const bool hasExtended = slots.extendedEnd != 0;
  const int primarySlots = slots.free - !hasExtended;
  for (std::size_t first = 0; first < finds.size() && primarySlots >= 0; ++first) {
    // An extended partition grows only upwards, and past no primary one.
    const bool followsExtended =
        finds[first].start >= slots.extendedEnd && (first == 0 || finds[first - 1].start < slots.extendedEnd);
    if (hasExtended && !followsExtended) continue;
    // The first one's old entry becomes that of the extended partition, unless those in front leave another.
    const std::span inFront = std::span(finds).first(first);
    const auto withOldEntry = static_cast<int>(std::ranges::count(inFront, true, &Undecided::hasOldEntry));
    const int others = std::min(static_cast<int>(first), primarySlots) - withOldEntry;
    const bool leaveEntry = std::max(others, 0) < slots.unused;
    if (!hasExtended && !leaveEntry && !finds[first].hasOldEntry) continue;
    const std::uint64_t from = hasExtended ? slots.extendedEnd : finds[first].start;
    int withoutRoom = 0, objections = againstOldTable * oldTables;
    for (std::size_t last = first; last < finds.size() && !slots.hasPrimaryBetween(from, finds[last].start); ++last) {
      if (finds[last].isPrimary) break;
      withoutRoom += !finds[last].hasRoomForTable;
      objections += finds[last].wasLogical ? -againstOldTable : withoutOldTable;
      const int primaries = count - static_cast<int>(last + 1 - first);
      const Choice choice{first, last + 1, primarySlots, withoutRoom + std::max(primaries - primarySlots, 0),
                          objections};
      if (choice.isBetterThan(best)) best = choice;
    }
  }
  return best;
}

}  // namespace

bool hasKinds(const stddisk& disk) { return getStyleToBe(disk, layoutAsRead) == layoutMbr; }

std::vector<PartitionKind> chooseKinds(const stddisk& disk, const std::vector<FoundPartition*>& finds) {
  const std::vector<PartitionKind> ofGpt(finds.size(), PartitionKind::primary);
  if (!hasKinds(disk)) return ofGpt;
  const Slots slots(disk, finds);
  std::vector<Undecided> undecided;
  for (std::size_t i = 0; i < finds.size(); ++i) {
    const bool isInExtended = finds[i]->start >= slots.extendedFirst && finds[i]->start < slots.extendedEnd;
    if (!isInExtended) undecided.push_back(describe(disk, slots, finds, i));
  }
  Choice best = findBest(slots, undecided);
  if (best.leftOut && disk.getLayout(layoutAsRead).state.origin == TableOrigin::planned && hasRoomForGpt(disk))
    return ofGpt;

  std::vector<PartitionKind> kinds(finds.size(), PartitionKind::logical);
  // Those that aren't to come back leave no old entry of theirs to others.
  for (const bool hasOldEntry : {true, false}) {
    for (std::size_t i = 0; i < undecided.size(); ++i) {
      const bool isLogical = i >= best.first && i < best.end;
      if (isLogical || undecided[i].hasOldEntry != hasOldEntry) continue;
      kinds[undecided[i].index] = best.primarySlots-- > 0 ? PartitionKind::primary : PartitionKind::noRoom;
    }
  }
  for (std::size_t i = best.first; i < best.end; ++i) {
    if (!undecided[i].hasRoomForTable) kinds[undecided[i].index] = PartitionKind::noRoom;
  }
  return kinds;
}
