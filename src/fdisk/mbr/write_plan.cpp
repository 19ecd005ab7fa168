#include "fdisk/mbr/write_plan.h"

#include <algorithm>

namespace Fdisk::Mbr {

using Format::ExtendedTable;
using Format::MbrEntry;

namespace {

bool isPartition(const MbrEntry& entry) { return !entry.isFree() && !isExtendedType(entry.type); }

/// The entry of the extended partition; zeros without one.
MbrEntry extendedEntry(const Tables& tables) {
  const ExtendedTable root{0, tables.at(0)};
  return root.linkSlot() < root.table.entries.size() ? root.table.entries[root.linkSlot()] : MbrEntry{};
}

std::vector<ExtendedTable> chainOf(const Tables& tables) {
  std::vector<ExtendedTable> chain;
  const std::uint64_t base = extendedEntry(tables).start.value();
  for (std::uint64_t sector = base; sector != 0 && tables.contains(sector) && chain.size() < tables.size();) {
    const ExtendedTable& last = chain.emplace_back(ExtendedTable{sector, tables.at(sector)});
    sector = last.linkSlot() < last.table.entries.size() ? base + last.table.entries[last.linkSlot()].start.value() : 0;
  }
  return chain;
}

/// Where both the MBR and an extended table change, whichever gains goes first: nothing is lost in between.
bool goesFirst(const Tables& before, const Tables& after) {
  const auto size = [](const Tables& tables) {
    const MbrEntry extended = extendedEntry(tables);
    return std::pair(std::ranges::count_if(tables.at(0).entries, isPartition),
                     std::uint64_t{extended.start.value()} + extended.count.value());
  };
  return size(after) > size(before);
}

/// What tables and partitions take, before or after. Sectors are handed out from what they leave.
class SpareSectors {
 public:
  SpareSectors(const Tables& before, const Tables& after) {
    for (const Tables* tables : {&before, &after}) {
      for (const auto& [sector, table] : *tables) {
        taken_.emplace(sector, sector + 1);
        for (const MbrEntry& entry : table.entries) {
          const std::uint64_t first = sector + entry.start.value();
          if (isPartition(entry)) taken_.emplace(first, first + entry.count.value());
        }
      }
    }
  }

  /// The lowest that lies between the two.
  std::optional<std::uint64_t> take(std::uint64_t above, std::uint64_t below) {
    std::uint64_t sector = above + 1;
    for (auto range = taken_.begin(); range != taken_.end() && range->first <= sector; ++range) {
      sector = std::max(sector, range->second);
    }
    if (sector >= below) return std::nullopt;
    taken_.emplace(sector, sector + 1);
    return sector;
  }

 private:
  std::multimap<std::uint64_t, std::uint64_t> taken_;  // first sector and end
};

/// The same partitions in tables at other places. The first is at the head, and the links count from there.
std::optional<std::vector<ExtendedTable>> standInsFor(std::vector<ExtendedTable> chain, std::uint64_t head,
                                                      SpareSectors spare, const Geometry& geometry) {
  for (std::size_t index = 0; index < chain.size(); ++index) {
    ExtendedTable& moved = chain[index];
    std::uint64_t firstUsed = UINT32_MAX, end = moved.sector + 1;
    for (const MbrEntry& entry : moved.table.entries) {
      if (!isPartition(entry)) continue;
      firstUsed = std::min(firstUsed, moved.sector + entry.start.value());
      end = std::max(end, moved.sector + entry.start.value() + entry.count.value());
    }
    const std::optional<std::uint64_t> sector = index == 0 ? head : spare.take(head, std::min(firstUsed, end));
    if (!sector) return std::nullopt;
    for (MbrEntry& entry : moved.table.entries) {
      if (isPartition(entry)) entry.start = static_cast<std::uint32_t>(moved.sector + entry.start.value() - *sector);
    }
    moved.sector = *sector;
    if (index == 0) continue;
    ExtendedTable& previous = chain[index - 1];
    previous.table.entries[previous.linkSlot()].place(*sector, end - *sector, head, geometry);
  }
  return chain;
}

/// Links count from the start of the extended partition. When that moves, the MBR and the tables would have to change
/// in one write. So the disk is led through stand-ins meanwhile, and the real tables change while nothing names them.
std::optional<WritePlan> planDetour(const Tables& before, const Tables& after, const Geometry& geometry) {
  const std::vector<ExtendedTable> chain = chainOf(after);
  const bool beginsAtNewSector = !before.contains(chain.front().sector);
  const std::uint64_t head = beginsAtNewSector ? chain.front().sector : extendedEntry(before).start.value();
  const auto standIns = standInsFor(chain, head, SpareSectors(before, after), geometry);
  if (!standIns) return std::nullopt;

  WritePlan plan;
  plan.writes.assign(standIns->rbegin(), standIns->rend());
  if (beginsAtNewSector) plan.writes.push_back({0, after.at(0)});
  plan.writes.insert(plan.writes.end(), chain.rbegin(), chain.rend());
  if (!beginsAtNewSector) plan.writes.push_back({0, after.at(0)});
  for (const ExtendedTable& standIn : *standIns) {
    if (standIn.sector != head) plan.borrowed.push_back(standIn.sector);
  }
  return plan;
}

}  // namespace

std::optional<WritePlan> planWrites(const Tables& before, const Tables& after, const Geometry& geometry) {
  WritePlan plan;
  std::vector<ExtendedTable> changed;
  for (auto table = after.rbegin(); table->first != 0; ++table) {
    const auto old = before.find(table->first);
    if (old == before.end()) {
      plan.writes.push_back({table->first, table->second});  // first, for nothing leads to it yet
    } else if (old->second != table->second) {
      changed.push_back({table->first, table->second});
    }
  }
  const std::uint32_t oldBase = extendedEntry(before).start.value(), newBase = extendedEntry(after).start.value();
  if (!changed.empty() && oldBase != newBase && !chainOf(after).empty()) return planDetour(before, after, geometry);

  if (before.at(0) != after.at(0)) {
    changed.insert(goesFirst(before, after) ? changed.begin() : changed.end(), {0, after.at(0)});
  }
  plan.writes.insert(plan.writes.end(), changed.begin(), changed.end());
  return plan;
}

}  // namespace Fdisk::Mbr
