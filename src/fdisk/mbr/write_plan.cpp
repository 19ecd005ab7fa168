#include "fdisk/mbr/write_plan.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <tuple>

namespace Fdisk::Mbr {

using Format::ExtendedTable;
using Format::MbrEntry;
using Format::MbrSector;

namespace {

bool isPartition(const MbrEntry& entry) { return !entry.isFree() && !isExtendedType(entry.type); }

std::vector<ExtendedTable> chainOf(const Tables& tables) {
  std::vector<ExtendedTable> chain;
  const MbrEntry extended = extendedEntry(tables);
  const std::uint64_t base = extended.start.value(), extendedEnd = base + extended.count.value();
  std::uint64_t end = extendedEnd;
  for (std::uint64_t sector = base; sector != 0 && tables.contains(sector) && chain.size() < tables.size();) {
    const ExtendedTable& last = chain.emplace_back(ExtendedTable{sector, tables.at(sector), end});
    if (last.linkSlot() == last.table.entries.size()) break;
    const MbrEntry& link = last.table.entries[last.linkSlot()];
    sector = base + link.start.value();
    end = std::min(sector + link.count.value(), extendedEnd);
  }
  return chain;
}

/// The chain as Linux sees it.
std::vector<ExtendedTable> seenChainOf(const Tables& tables) {
  std::vector<ExtendedTable> chain = chainOf(tables);
  for (ExtendedTable& holder : chain) {
    for (unsigned slot = 0; slot < holder.table.entries.size(); ++slot) {
      if (holder.isGarbage(slot)) holder.table.entries[slot] = {};
    }
  }
  return chain;
}

std::uint64_t endOfExtended(const Tables& tables) {
  const MbrEntry extended = extendedEntry(tables);
  return std::uint64_t{extended.start.value()} + extended.count.value();
}

/// Where both the MBR and an extended table change, whichever gains goes first: no partition lies outside in between.
bool goesFirst(const Tables& before, const Tables& after) {
  const auto size = [](const Tables& tables) {
    return std::pair(std::ranges::count_if(tables.at(0).entries, isPartition), endOfExtended(tables));
  };
  return size(after) > size(before);
}

/// Both gain where a primary partition becomes a logical one behind all others.
bool growsLast(const Tables& before, const Tables& after) {
  const bool isSame = extendedEntry(before).start.value() == extendedEntry(after).start.value();
  return isSame && endOfExtended(after) > endOfExtended(before) && !goesFirst(before, after);
}

/// What tables and partitions take, before or after, and what may belong to a volume that nothing names: a power cut
/// would leave a stand-in in it. Sectors are handed out from what is left.
class SpareSectors {
 public:
  SpareSectors(const Tables& before, const Tables& after, const Foreign& foreign, std::uint32_t sectorSize) {
    std::set<std::uint64_t> sectors;
    for (const Tables* tables : {&before, &after}) {
      std::vector<ExtendedTable> all = seenChainOf(*tables);
      all.push_back({0, tables->at(0)});
      for (const ExtendedTable& holder : all) {
        sectors.insert(holder.sector);
        for (const MbrEntry& entry : holder.table.entries) {
          const std::uint64_t first = holder.sector + entry.start.value();
          const bool isImage = holder.sector == 0 && entry.coversImage();
          if (isPartition(entry) || isImage) taken_.emplace(first, first + entry.count.value());
        }
      }
    }
    // Old programs begin a partition one track behind its table, newer ones 1 MiB. Farther on, there may be such a
    // volume, but none fits between a partition and a table that lies less than 1 MiB behind it.
    constexpr std::uint64_t track = 63;
    const std::uint64_t smallestVolume = (1 << 20) / sectorSize;
    std::uint64_t next = UINT64_MAX;
    for (auto sector = sectors.rbegin(); sector != sectors.rend(); next = *sector++) {
      std::uint64_t used = 0;
      for (const auto& [first, end] : taken_) used = first < next ? std::max(used, end) : used;
      taken_.emplace(*sector + track, next - used < smallestVolume ? used : next);
      taken_.emplace(*sector, *sector + 1);
    }
    taken_.insert(foreign.begin(), foreign.end());
  }

  /// The last that lies between the two. A table is best right in front of its partition: should it stay there, no
  /// other partition lies between them.
  std::optional<std::uint64_t> take(std::uint64_t above, std::uint64_t below) {
    std::uint64_t sector = below - 1;
    for (auto range = taken_.rbegin(); range != taken_.rend() && sector > above; ++range) {
      if (range->first <= sector && sector < range->second) sector = std::max(range->first, std::uint64_t{1}) - 1;
    }
    if (sector <= above) return std::nullopt;
    taken_.emplace(sector, sector + 1);
    return sector;
  }

 private:
  std::multimap<std::uint64_t, std::uint64_t> taken_;  // first sector and end
};

/// The first sector of a partition in the table, if there is one.
std::uint64_t firstUsedOf(const ExtendedTable& holder) {
  std::uint64_t first = UINT32_MAX;
  for (const MbrEntry& entry : holder.table.entries) {
    if (isPartition(entry)) first = std::min(first, holder.sector + entry.start.value());
  }
  return first;
}

/// Libblkid follows none that leads backwards.
enum class Links { forwards, anywhere };

/// The same partitions in tables at other places. The first is at the head, and the links count from there.
std::optional<std::vector<ExtendedTable>> standInsFor(std::vector<ExtendedTable> chain, std::uint64_t head, Links links,
                                                      SpareSectors spare, const Geometry& geometry) {
  for (std::size_t index = chain.size(); index-- > 0;) {
    ExtendedTable& moved = chain[index];
    const std::uint64_t firstUsed = firstUsedOf(moved);
    std::uint64_t end = moved.sector + 1;
    for (const MbrEntry& entry : moved.table.entries) {
      if (isPartition(entry)) end = std::max(end, moved.sector + entry.start.value() + entry.count.value());
    }
    std::uint64_t limit = std::min({firstUsed, end, chain.front().end});
    if (links == Links::forwards && index + 1 < chain.size()) limit = std::min(limit, chain[index + 1].sector);
    const std::optional<std::uint64_t> sector = index == 0 ? head : spare.take(head, limit);
    if (!sector || *sector >= firstUsed) return std::nullopt;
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

/// First sector, count and type.
using Partition = std::tuple<std::uint64_t, std::uint32_t, std::uint8_t>;

enum class Shown { data, all };

/// What a system finds on the disk, with the extended partition or without.
std::vector<Partition> partitionsIn(const Tables& tables, Shown which) {
  std::vector<Partition> partitions;
  const auto add = [&](std::uint64_t sector, const MbrEntry& entry) {
    partitions.emplace_back(sector + entry.start.value(), entry.count.value(), entry.type);
  };
  std::vector<ExtendedTable> all = seenChainOf(tables);
  all.push_back({0, tables.at(0)});
  for (const ExtendedTable& holder : all) {
    for (const MbrEntry& entry : holder.table.entries) {
      if (isPartition(entry)) add(holder.sector, entry);
    }
  }
  if (which == Shown::all) add(0, extendedEntry(tables));
  std::ranges::sort(partitions);
  return partitions;
}

enum class LinuxSees { partitions, garbage };

/// What stands in the last two slots of extended tables.
std::vector<Partition> inLastSlots(const Tables& tables, LinuxSees which) {
  std::vector<Partition> found;
  for (const ExtendedTable& holder : chainOf(tables)) {
    for (const unsigned slot : {2, 3}) {
      const MbrEntry& entry = holder.table.entries[slot];
      const LinuxSees seen = holder.isGarbage(slot) ? LinuxSees::garbage : LinuxSees::partitions;
      if (isPartition(entry) && seen == which) {
        found.emplace_back(holder.sector + entry.start.value(), entry.count.value(), entry.type);
      }
    }
  }
  return found;
}

/// Whether garbage would turn into a partition, or a partition into garbage.
bool confusesGarbage(const Tables& before, const Tables& after) {
  const std::vector<Partition> garbage = inLastSlots(before, LinuxSees::garbage),
                               old = inLastSlots(before, LinuxSees::partitions);
  const auto wasGarbage = [&](const Partition& entry) { return std::ranges::count(garbage, entry) != 0; };
  return std::ranges::any_of(inLastSlots(after, LinuxSees::partitions),
                             [&](const Partition& p) { return wasGarbage(p) && std::ranges::count(old, p) == 0; }) ||
         !std::ranges::all_of(inLastSlots(after, LinuxSees::garbage), wasGarbage);
}

/// The ends of those that reach out of the extended partition. Only some that were deleted by their type alone may.
std::vector<std::uint64_t> reachingOut(const Tables& tables) {
  const MbrEntry extended = extendedEntry(tables);
  std::vector<std::uint64_t> ends;
  for (const ExtendedTable& holder : seenChainOf(tables)) {
    for (const MbrEntry& entry : holder.table.entries) {
      const std::uint64_t end = holder.sector + entry.start.value() + entry.count.value();
      if (isPartition(entry) && end > std::uint64_t{extended.start.value()} + extended.count.value())
        ends.push_back(end);
    }
  }
  return ends;
}

/// Whether filling a partition would cut the chain. One that was deleted by its type alone may lie anywhere.
bool coversTable(const Tables& tables) {
  std::set<std::uint64_t> sectors;
  for (const ExtendedTable& holder : chainOf(tables)) sectors.insert(holder.sector);
  return std::ranges::any_of(partitionsIn(tables, Shown::data), [&](const Partition& partition) {
    const auto [first, count, type] = partition;
    const auto next = sectors.lower_bound(first);
    return type != 0 && next != sectors.end() && *next - first < count;
  });
}

/// A chain that does is damaged, and takes no change any more.
bool leavesExtended(const Tables& tables) {
  const MbrEntry extended = extendedEntry(tables);
  return std::ranges::any_of(chainOf(tables), [&](const ExtendedTable& holder) {
    return holder.sector - extended.start.value() >= extended.count.value();
  });
}

/// The old places of partitions that go or move.
std::vector<Partition> placesLeft(const Tables& before, const Tables& after) {
  const std::vector<Partition> old = partitionsIn(before, Shown::data), wanted = partitionsIn(after, Shown::data);
  std::vector<Partition> left;
  std::ranges::set_difference(old, wanted, std::back_inserter(left));
  return left;
}

bool holds(const Partition& partition, std::uint64_t sector) {
  const auto [first, count, type] = partition;
  return type != 0 && sector >= first && sector - first < count;
}

/// Whether each write leaves the old partitions or the new ones, none over a table, and a sound chain. The kept ones
/// aren't written to while they are shown.
bool survivesEveryCut(const WritePlan& plan, const Tables& before, const Tables& after, Shown which,
                      const std::vector<Partition>& kept) {
  // Beside such an entry the database of dynamic disks says what lies where. It is on the disk before the table.
  const auto isDynamic = [](const auto& partitions) {
    return std::ranges::any_of(partitions,
                               [](const auto& partition) { return std::get<2>(partition) == MbrEntry::dynamicType; });
  };
  const auto old = partitionsIn(before, which), wanted = partitionsIn(after, which);
  const auto oldOutside = reachingOut(before), wantedOutside = reachingOut(after);
  Tables now = before;
  return std::ranges::all_of(plan, [&](const ExtendedTable& step) {
    const auto isOverwritten = [&](const Partition& place) {
      return holds(place, step.sector) && std::ranges::count(partitionsIn(now, Shown::data), place) != 0;
    };
    if (std::ranges::any_of(kept, isOverwritten)) return false;
    now[step.sector] = step.table;
    if (coversTable(now) || leavesExtended(now)) return false;
    const auto shown = partitionsIn(now, which);
    const auto outside = reachingOut(now);
    if (outside != oldOutside && outside != wantedOutside) return false;
    return shown == old || shown == wanted || (isDynamic(shown) && isDynamic(wanted));
  });
}

/// Whether at most the boot code differs.
bool hasSameEntries(const Format::MbrSector& table, const Format::MbrSector& other) {
  return std::memcmp(&table.entries, &other.entries, sizeof table.entries) == 0;
}

enum class Order { fromTheEnd, fromTheStart };

/// A link is written after its table, or before it where the table's partitions grow.
WritePlan planDirectly(const Tables& before, const Tables& after, Order order) {
  WritePlan plan;
  std::vector<ExtendedTable> changed;
  for (auto table = after.rbegin(); table->first != 0; ++table) {
    const auto old = before.find(table->first);
    if (old != before.end() && old->second == table->second) continue;
    // New tables come first, for nothing leads to them yet. So does boot code: the MBR may be about to lead to it.
    const bool comesFirst = old == before.end() || hasSameEntries(old->second, table->second);
    (comesFirst ? plan : changed).push_back({table->first, table->second});
  }
  if (order == Order::fromTheStart) std::ranges::reverse(changed);
  if (before.at(0) != after.at(0)) {
    changed.insert(goesFirst(before, after) ? changed.begin() : changed.end(), {0, after.at(0)});
  }
  plan.insert(plan.end(), changed.begin(), changed.end());
  return plan;
}

/// Where several tables would have to change in one write, the disk is led through stand-ins meanwhile, and the real
/// tables change while nothing names them. The stand-ins begin at the head.
std::optional<WritePlan> planDetour(const Tables& before, const Tables& after, std::uint64_t head, Links links,
                                    const SpareSectors& spare, const Geometry& geometry) {
  const std::vector<ExtendedTable> chain = chainOf(after);
  const auto standIns = standInsFor(seenChainOf(after), head, links, spare, geometry);
  if (!standIns) return std::nullopt;

  WritePlan plan;
  plan.assign(standIns->rbegin(), standIns->rend());
  if (head != extendedEntry(before).start.value()) {
    ExtendedTable& root = plan.emplace_back(ExtendedTable{0, after.at(0)});
    MbrEntry& extended = root.table.entries[root.linkSlot()];
    const std::uint64_t end = std::uint64_t{extended.start.value()} + extended.count.value();
    if (head != extended.start.value()) extended.place(head, end - head, 0, geometry);
  }
  plan.insert(plan.end(), chain.rbegin(), chain.rend());
  plan.push_back({0, after.at(0)});
  return plan;
}

/// Where the first table goes, stand-ins behind it show the old partitions until the MBR leads to the new tables.
std::optional<WritePlan> planFromStandIns(const Tables& before, const Tables& after, Links links,
                                          const SpareSectors& spare, const Geometry& geometry) {
  const std::vector<ExtendedTable> old = seenChainOf(before), chain = chainOf(after);
  if (old.empty() || after.contains(old.front().sector)) return std::nullopt;
  const auto standIns = standInsFor(old, old.front().sector, links, spare, geometry);
  if (!standIns) return std::nullopt;

  WritePlan plan;
  plan.assign(standIns->rbegin(), standIns->rend());
  plan.insert(plan.end(), chain.rbegin(), chain.rend());
  plan.push_back({0, after.at(0)});
  return plan;
}

/// All ways that lead through stand-ins in these sectors.
std::vector<std::optional<WritePlan>> plansThrough(const SpareSectors& spare, const Tables& before, const Tables& after,
                                                   Links links, const Geometry& geometry) {
  const MbrEntry extended = extendedEntry(after);
  const std::uint64_t oldBase = extendedEntry(before).start.value(), newBase = extended.start.value();
  std::vector<std::optional<WritePlan>> plans = {
      planFromStandIns(before, after, links, spare, geometry),
      planDetour(before, after, before.contains(newBase) ? oldBase : newBase, links, spare, geometry)};
  // Here the extended partition begins in the gap behind its first table for a moment, so that the MBR can switch.
  std::uint64_t firstUsed = newBase + extended.count.value();
  for (const ExtendedTable& holder : seenChainOf(after)) firstUsed = std::min(firstUsed, firstUsedOf(holder));
  // The other stand-ins can lie behind it there.
  std::optional<std::uint64_t> head;
  SpareSectors gap = spare;
  for (std::size_t standIns = chainOf(after).size(); standIns != 0; --standIns) {
    const auto next = gap.take(newBase, firstUsed);
    if (!next) break;
    head = next;
  }
  // Without a gap it may begin in front of it, but not where loaders lie.
  constexpr std::uint64_t firstMiB = 2048;  // and more, where sectors are large
  if (!head && newBase > firstMiB) head = gap.take(newBase - 2, newBase);
  if (head) plans.push_back(planDetour(before, after, *head, links, spare, geometry));
  return plans;
}

/// Those that no new partition lies on. What was deleted by its type alone may lie anywhere.
std::vector<Partition> wholeIn(const Tables& tables, const std::vector<Partition>& wanted) {
  std::vector<Partition> whole = partitionsIn(tables, Shown::data);
  std::erase_if(whole, [&](const Partition& old) {
    const std::uint64_t first = std::get<0>(old), end = first + std::get<1>(old);
    return std::get<2>(old) != 0 && std::ranges::any_of(wanted, [&](const Partition& partition) {
             const auto [start, count, type] = partition;
             return type != 0 && partition != old && start < end && first < start + count;
           });
  });
  return whole;
}

/// In a chain that isn't in disk order, a replaced partition's table may become the other's and no longer lead to the
/// same ones. Here it is taken out of the chain first, if only the replaced partition loses its entry by that, or one
/// that has been written over its own old place.
WritePlan unlinkRenewedTables(Tables& tables, const Tables& after, const std::set<std::uint64_t>& renewed) {
  WritePlan plan;
  const std::vector<Partition> wanted = partitionsIn(after, Shown::data);
  std::vector<ExtendedTable> chain = chainOf(tables);
  for (std::size_t index = chain.size(); index-- > 1;) {
    const ExtendedTable& own = chain[index];
    if (!renewed.contains(own.sector)) continue;
    ExtendedTable previous = chain[index - 1];
    const bool isLast = own.linkSlot() == own.table.entries.size();
    previous.table.entries[previous.linkSlot()] = isLast ? MbrEntry{} : own.table.entries[own.linkSlot()];
    Tables without = tables;
    without[previous.sector] = previous.table;
    without.erase(own.sector);
    const std::vector<Partition> whole = wholeIn(without, wanted);
    if (whole != partitionsIn(without, Shown::data) && whole != wholeIn(tables, wanted)) continue;
    tables = std::move(without);
    plan.push_back(chain[index - 1] = previous);
  }
  return plan;
}

/// Whether a new table lies in the old place of a partition.
bool overwritesOldPlace(const Tables& before, const Tables& after) {
  const std::vector<Partition> left = placesLeft(before, after);
  return std::ranges::any_of(after, [&](const auto& table) {
    const auto isThere = [&](const Partition& place) { return holds(place, table.first); };
    return !before.contains(table.first) && std::ranges::any_of(left, isThere);
  });
}

/// Whether a partition goes from one table's entries to another's. Written one after the other, they would show it at
/// both places, or at none.
bool movesBetweenTables(const Tables& before, const Tables& after) {
  const auto changed = std::ranges::count_if(after, [&](const auto& table) {
    const auto old = before.find(table.first);
    return old != before.end() && !hasSameEntries(old->second, table.second);
  });
  const std::vector<Partition> wanted = partitionsIn(after, Shown::data);
  return changed > 1 && std::ranges::any_of(placesLeft(before, after), [&](const Partition& old) {
           const auto isThere = [&](const Partition& p) { return std::get<0>(p) == std::get<0>(old); };
           const bool lostItsType = std::get<2>(old) == 0;  // and gets one where it is, maybe in another table
           return lostItsType || std::ranges::none_of(wanted, isThere);
         });
}

bool isCircle(const Tables& tables) {
  std::set<std::uint64_t> sectors;
  return std::ranges::any_of(chainOf(tables),
                             [&](const ExtendedTable& holder) { return !sectors.insert(holder.sector).second; });
}

/// First a partition that goes gives its entry to the new one. From then on all that are to stay are shown, the new one
/// maybe twice.
WritePlan planThroughOldEntry(const Tables& before, const Tables& after, const std::set<std::uint64_t>& renewed) {
  const std::vector<Partition> old = partitionsIn(before, Shown::data), wanted = partitionsIn(after, Shown::data);
  std::vector<Partition> added;
  std::ranges::set_difference(wanted, old, std::back_inserter(added));
  if (added.size() != 1) return {};
  const auto [first, count, type] = added.front();
  for (ExtendedTable host : chainOf(before)) {
    const auto entry = std::ranges::find_if(host.table.entries, [&](const MbrEntry& each) {
      const Partition own(host.sector + each.start.value(), each.count.value(), each.type);
      return isPartition(each) && !std::ranges::binary_search(wanted, own);
    });
    if (entry == host.table.entries.end() || first <= host.sector) continue;
    entry->type = type;
    entry->place(first, count, host.sector, {});
    Tables hosted = before;
    hosted[host.sector] = host.table;
    WritePlan start = unlinkRenewedTables(hosted, after, renewed);
    start.insert(start.begin(), host);
    for (const Order order : {Order::fromTheEnd, Order::fromTheStart}) {
      WritePlan plan = start;
      std::ranges::copy(planDirectly(hosted, after, order), std::back_inserter(plan));
      Tables now = before;
      const bool keepsAll = std::ranges::all_of(plan, [&](const ExtendedTable& step) {
        now[step.sector] = step.table;
        return !isCircle(now) && !coversTable(now) && !leavesExtended(now) &&
               std::ranges::includes(partitionsIn(now, Shown::data), wanted);
      });
      if (keepsAll) return plan;
    }
  }
  return {};
}

}  // namespace

MbrEntry extendedEntry(const Tables& tables) {
  const ExtendedTable root{0, tables.at(0)};
  return root.linkSlot() < root.table.entries.size() ? root.table.entries[root.linkSlot()] : MbrEntry{};
}

std::optional<MbrSector> growExtendedFirst(const Tables& before, const Tables& after) {
  const std::uint64_t oldEnd = endOfExtended(before), end = endOfExtended(after);
  const auto isInTheWay = [&](const MbrEntry& entry) {
    const std::uint64_t first = entry.start.value();
    return isPartition(entry) && first < end && first + entry.count.value() > oldEnd;
  };
  MbrSector mbr = before.at(0);
  const bool isSame = extendedEntry(before).start.value() == extendedEntry(after).start.value();
  const bool growsAlone = isSame && end > oldEnd && (growsLast(before, after) || movesBetweenTables(before, after));
  if (!growsAlone || std::ranges::any_of(mbr.entries, isInTheWay)) return std::nullopt;
  mbr.entries[ExtendedTable{0, mbr}.linkSlot()] = extendedEntry(after);
  return mbr;
}

bool needsDetour(const Tables& before, const Tables& after) {
  return growsLast(before, after) || overwritesOldPlace(before, after) || movesBetweenTables(before, after);
}

std::optional<WritePlan> planWrites(const Tables& before, const Tables& after, const SimpleDisk& disk, Gone gone,
                                    const Foreign& foreign) {
  const WritePlan direct = planDirectly(before, after, Order::fromTheEnd);
  if (chainOf(after).empty()) return direct;
  if (confusesGarbage(before, after)) return std::nullopt;
  const std::uint64_t oldBase = extendedEntry(before).start.value(), newBase = extendedEntry(after).start.value();
  // Links count from the extended partition's start: when that moves, a changed one leads anywhere in between.
  const bool breaksLinks = oldBase != newBase && std::ranges::any_of(direct, [&](const ExtendedTable& step) {
                             const auto old = before.find(step.sector);
                             return step.sector != 0 && old != before.end() && !hasSameEntries(old->second, step.table);
                           });
  const SpareSectors spare(before, after, foreign, disk.sectorSize());
  std::vector<std::optional<WritePlan>> plans;
  if (!breaksLinks) plans = {direct, planDirectly(before, after, Order::fromTheStart)};
  for (const Links links : {Links::forwards, Links::anywhere}) {
    std::ranges::move(plansThrough(spare, before, after, links, disk.geometry()), std::back_inserter(plans));
  }
  // The extended partition's own entry changes in a step of its own only where no plan can do without.
  // What was written over its own old place has nothing there to keep.
  const std::vector<Partition> kept =
      gone == Gone::moved ? wholeIn(before, partitionsIn(after, Shown::data)) : std::vector<Partition>();
  for (const Shown which : {Shown::all, Shown::data}) {
    for (const std::optional<WritePlan>& plan : plans) {
      if (plan && survivesEveryCut(*plan, before, after, which, kept)) return plan;
    }
  }
  return std::nullopt;
}

WritePlan planWritesInPlace(const Tables& before, const Tables& after, const std::set<std::uint64_t>& renewed) {
  if (extendedEntry(before).start.value() != extendedEntry(after).start.value()) return {};
  const std::vector<Partition> wanted = partitionsIn(after, Shown::data);
  // Its old place holds no volume any more, and mustn't be shown beside the new one.
  const bool isOverItself =
      movesBetweenTables(before, after) && wholeIn(before, wanted) != partitionsIn(before, Shown::data);
  if (renewed.empty() && !isOverItself && !overwritesOldPlace(before, after)) return {};
  const WritePlan throughOldEntry = planThroughOldEntry(before, after, renewed);
  if (renewed.empty() || !throughOldEntry.empty()) return throughOldEntry;
  Tables unlinked = before;
  const WritePlan unlinking = unlinkRenewedTables(unlinked, after, renewed);
  // A partition that was written over its own old place keeps its entry if it can.
  for (const bool keepsOverwritten : {true, false}) {
    for (const Tables& old : {before, unlinked}) {
      const std::vector<Partition> kept = keepsOverwritten ? partitionsIn(old, Shown::data) : wholeIn(old, wanted);
      for (const Order order : {Order::fromTheEnd, Order::fromTheStart}) {
        const WritePlan direct = planDirectly(old, after, order);
        Tables now = old;
        const bool keepsAll = std::ranges::all_of(direct, [&](const ExtendedTable& step) {
          now[step.sector] = step.table;
          const std::vector<Partition> shown = partitionsIn(now, Shown::data);
          const bool isCircle = std::ranges::adjacent_find(shown) != shown.end();
          return !isCircle && !coversTable(now) && !leavesExtended(now) &&
                 (std::ranges::includes(shown, wanted) || std::ranges::includes(shown, kept));
        });
        if (!keepsAll) continue;
        WritePlan plan = old == before ? WritePlan() : unlinking;
        plan.insert(plan.end(), direct.begin(), direct.end());
        return plan;
      }
    }
  }
  return {};
}

}  // namespace Fdisk::Mbr
