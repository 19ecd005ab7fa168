// The order in which a partition that was copied over another one gets its entry, where no other sector is left.
#include "fdisk/mbr/write_plan.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

#include "support/memory_disk.h"

using namespace Fdisk;
using Format::MbrSector;
using testing::Contains;

namespace {

// The end is exclusive and is also the size of the disks, so the extended partition reaches up to
// their last sector.
constexpr std::uint64_t extendedFirst = 64, extendedEnd = 3000;

using Partition = std::pair<std::uint64_t, std::uint64_t>;  // first sector and count

/// In the order of the chain. Table 0 is the MBR.
struct Entry {
  // Sectors here are absolute; makeTables turns them into the relative ones of the format.
  std::uint64_t table;
  Partition partition;
  std::uint8_t type = 0x83;
};

// Lays out the tables as a chain: slot 0 holds a table's own partition, slot 1 the link to the
// next table. In a chain where {400, 60} has its table at 399, the table before it gets the link
// {399, 61}, from the table to the partition's end.
Mbr::Tables makeTables(const std::vector<Entry>& entries) {
  Mbr::Tables tables;
  // Takes the table from the map or creates it, so the two slots of one table can be filled by
  // separate calls.
  const auto put = [&](std::uint64_t table, unsigned slot, std::uint8_t type, Partition place, std::uint64_t base) {
    MbrSector& sector = tables[table];
    sector.bootSignature = MbrSector::goodSignature;
    sector.entries[slot].type = type;
    sector.entries[slot].place(place.first, place.second, base, {});
  };
  put(0, 1, 5, {extendedFirst, extendedEnd - extendedFirst}, 0);
  std::uint64_t previous = 0;
  for (const auto& [table, partition, type] : entries) {
    put(table, 0, type, partition, table);
    const std::uint64_t end = partition.first + partition.second;
    // Links count from the start of the extended partition, unlike partitions, which count from
    // their own table. A previous of 0 means the MBR or none; the MBR already has its entry for
    // the whole extended partition.
    if (previous != 0) put(previous, 1, 5, {table, end - table}, extendedFirst);
    previous = table;
  }
  return tables;
}

void write(MemoryDisk& disk, std::uint64_t sector, const MbrSector& table) {
  std::memcpy(disk.sector(sector).data(), &table, sizeof table);
}

// Lists what a reader of the disk would find now, by following the chain from its first table. The
// MBR is added at the end, since its slot 0 may hold a partition as well.
std::vector<Partition> partitionsOn(MemoryDisk& disk) {
  auto tables = Format::readExtendedTables(disk, extendedFirst, extendedEnd - extendedFirst);
  EXPECT_TRUE(Format::readTable(disk, 0, tables.emplace_back().table).ok());
  std::vector<Partition> found;
  for (const Format::ExtendedTable& holder : tables) {
    const Format::MbrEntry& entry = holder.table.entries[0];
    if (!entry.isFree()) found.emplace_back(holder.sector + entry.start.value(), entry.count.value());
  }
  return found;
}

// One move: the partition moved goes over replaced, or into free space if that is {}, and ends up
// as result. Sectors in renewed are handed to planWritesInPlace; where there are none, the test
// first asks whether a detour is needed.
struct Case {
  const char* what;
  std::vector<Entry> before, after;
  Partition moved, replaced, result;
  std::set<std::uint64_t> renewed;
};

// In the first case {10, 50} leaves the MBR for the place of {400, 60} and becomes {400, 50}.
// Table 399 stays where it is but moves in the chain, from 64, 399, 65 to 64, 65, 399.
const Case cases[] = {
    {"from the MBR, with the table from the middle to the end",
     {{0, {10, 50}}, {64, {600, 50}}, {399, {400, 60}}, {65, {66, 50}}},
     {{64, {600, 50}}, {65, {66, 50}}, {399, {400, 50}}},
     {10, 50},
     {400, 60},
     {400, 50},
     {399}},
    {"from the first table, which takes the next partition",
     {{64, {600, 50}}, {399, {400, 50}}, {65, {66, 50}}},
     {{64, {66, 50}}, {399, {400, 50}}},
     {600, 50},
     {400, 50},
     {400, 50},
     {399}},
    {"over its own old place, with the table from the middle to the end",
     {{64, {312, 175}}, {266, {267, 45}}, {487, {488, 90}}, {65, {66, 147}}},
     {{64, {488, 90}}, {65, {66, 147}}, {266, {267, 184}}},
     {312, 175},
     {267, 45},
     {267, 184},
     {266}},
    {"over its own old place, into the first table",
     {{64, {109, 212}}, {321, {322, 51}}, {65, {66, 43}}, {373, {374, 89}}},
     {{64, {78, 230}}, {321, {322, 51}}, {373, {374, 89}}},
     {66, 43},
     {109, 212},
     {78, 230},
     {321}},
    {"from the MBR, where one lies in the place of another that was deleted by its type alone",
     {{0, {10, 50}}, {64, {200, 50}}, {399, {400, 50}}, {65, {67, 50}, 0}, {66, {67, 50}}},
     {{64, {200, 50}}, {65, {67, 50}, 0}, {66, {67, 50}}, {399, {400, 50}}},
     {10, 50},
     {400, 50},
     {400, 50},
     {399}},
    {"to the neighbour behind it, whose table comes first and takes another partition",
     {{64, {601, 60}}, {500, {501, 100}}, {65, {66, 50}}, {300, {301, 40}}, {700, {701, 30}}},
     {{64, {66, 50}}, {300, {301, 40}}, {500, {601, 55}}, {700, {701, 30}}},
     {501, 100},
     {601, 60},
     {601, 55},
     {500}},
    {"over the one before, and as long as to reach over its own old place",
     {{64, {200, 40}}, {135, {241, 20}}, {400, {401, 20}}, {65, {66, 40}}, {320, {321, 40}}},
     {{64, {401, 20}}, {65, {66, 40}}, {320, {321, 40}}, {135, {136, 180}}},
     {241, 20},
     {200, 40},
     {136, 180},
     {135}},
    {"into the first table, with only its own last sector left for that of the next",
     {{64, {400, 50}}, {300, {350, 50}}},
     {{64, {200, 50}}, {399, {400, 50}}},
     {350, 50},
     {},
     {200, 50},
     {}},
    {"to where only its own last sector is left for the table",
     {{64, {400, 50}}, {65, {66, 100}}, {300, {301, 60}}},
     {{64, {66, 100}}, {300, {301, 60}}, {449, {450, 50}}},
     {400, 50},
     {},
     {450, 50},
     {}},
    {"over its own old place, past one whose table fits into a single sector",
     {{64, {400, 50}}, {225, {226, 40}}, {65, {66, 50}}},
     {{64, {226, 40}}, {65, {66, 50}}, {379, {380, 50}}},
     {400, 50},
     {},
     {380, 50},
     {}},
};

}  // namespace

// Carries out a plan one sector at a time and reads the disk after each, as if the power had
// failed there. At each stop the moved partition must show in its old or new place, and the
// partitions not involved must all be there.
TEST(MbrWritesInPlace, CostNoEntryAtAnyPowerCut) {
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    const Mbr::Tables before = makeTables(c.before), after = makeTables(c.after);
    MemoryDisk disk(extendedEnd);
    for (const auto& [sector, table] : before) write(disk, sector, table);
    bool isOverwritten = false;
    std::optional<Mbr::WritePlan> detour;
    // If planWrites finds no detour, detour stays empty and the loop takes the plan in place.
    if (c.renewed.empty() && Mbr::needsDetour(before, after)) {
      detour = Mbr::planWrites(before, after, disk, Mbr::Gone::moved);
    }
    // Whether old and new place share sectors, with exclusive ends: {400, 50} and {380, 50} do, as
    // 400 < 430 and 380 < 450.
    const bool isOverItself = c.renewed.empty() && c.moved.first < c.result.first + c.result.second &&
                              c.result.first < c.moved.first + c.moved.second;
    for (const Format::ExtendedTable& step : detour ? *detour : Mbr::planWritesInPlace(before, after, c.renewed)) {
      write(disk, step.sector, step.table);
      const std::vector<Partition> shown = partitionsOn(disk);
      // Once a table is written into the old place, the old entry would show damaged data, so from
      // this step on only the new one will do. When {400, 50} becomes {450, 50}, this happens with
      // table 449, the old place's last sector.
      isOverwritten |= step.sector >= c.moved.first && step.sector < c.moved.first + c.moved.second;
      EXPECT_THAT(shown, testing::AnyOf(Contains(isOverwritten ? c.result : c.moved), Contains(c.result)))
          << step.sector;
      // Two entries that share sectors must not show at the same time.
      EXPECT_FALSE(isOverItself && std::ranges::count(shown, c.moved) && std::ranges::count(shown, c.result));
      for (const auto& [table, partition, type] : c.before) {
        // The entry that was deleted by its type alone names the same sectors as a live one, so it
        // is the live one that is found for both.
        const bool stays = partition != c.moved && partition != c.replaced;
        EXPECT_TRUE(!stays || std::ranges::count(shown, partition)) << partition.first << " after " << step.sector;
      }
    }
    // However the plan got there, the tables must end up byte for byte as asked.
    for (const auto& [sector, table] : after)
      EXPECT_EQ(std::memcmp(disk.sector(sector).data(), &table, sizeof table), 0);
  }
}

// Leaves single sectors free: 70, between the end of {65, 5} and table 71, and 2572, between the
// end of {72, 2500} and table 2573.
TEST(MbrStandIns, FindTheLastFreeSectorInFrontOfEachTable) {
  const Mbr::Tables before = makeTables({{64, {65, 5}}, {71, {72, 2500}}}),
                    after = makeTables({{64, {65, 3}}, {71, {72, 2500}}, {2573, {2574, 9}}});
  EXPECT_TRUE(Mbr::planWrites(before, after, MemoryDisk(extendedEnd)));
}

// The gap in front of table 464 is sectors 164 to 463 before the change. These 300 sectors are 150
// KiB at 512 bytes each but 1200 KiB at 4096, and then no plan may come back.
TEST(MbrStandIns, LieWhereNoVolumeFits) {
  const Mbr::Tables before = makeTables({{64, {65, 99}}, {464, {465, 2000}}}),
                    after = makeTables({{64, {65, 90}}, {464, {465, 2000}}, {2465, {2466, 9}}});
  EXPECT_TRUE(Mbr::planWrites(before, after, MemoryDisk(extendedEnd)));
  EXPECT_FALSE(Mbr::planWrites(before, after, MemoryDisk(extendedEnd, 4096))) << "there, it is over 1 MiB";
}

TEST(MbrStandIns, LieInNoForeignVolumeWhereOtherSectorsAreFree) {
  const Mbr::Tables before = makeTables({{64, {400, 50}}, {300, {350, 50}}}),
                    after = makeTables({{64, {200, 50}}, {399, {400, 50}}});
  // Lists the sectors a plan writes that hold a table neither before nor after, which are those it
  // only borrows. No plan gives an empty list.
  const auto borrowed = [&](const Mbr::Foreign& foreign) {
    std::vector<std::uint64_t> sectors;
    for (const Format::ExtendedTable& step :
         Mbr::planWrites(before, after, MemoryDisk(extendedEnd), Mbr::Gone::moved, foreign)
             .value_or(Mbr::WritePlan())) {
      if (!before.contains(step.sector) && !after.contains(step.sector)) sectors.push_back(step.sector);
    }
    return sectors;
  };
  const std::vector<std::uint64_t> first = borrowed({});
  ASSERT_FALSE(first.empty());
  // Declares the first borrowed sector and the 20 in front of it foreign. The plan must then
  // borrow elsewhere; that the list isn't empty is checked too, because Each accepts an empty one.
  const std::uint64_t start = first.front() - 20, end = first.front() + 1;
  EXPECT_THAT(borrowed({{start, end}}),
              testing::AllOf(testing::Not(testing::IsEmpty()),
                             testing::Each(testing::AnyOf(testing::Lt(start), testing::Ge(end)))));
}
