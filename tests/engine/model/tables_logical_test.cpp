// Logical partitions that come back to chains in every state that partitioning programs leave behind.
#include <gmock/gmock.h>

#include "engine/model/logical_partitions.h"
#include "engine/model/partition_holder.h"
#include "engine/model/table_io.h"
#include "engine/model/tables_support.h"
#include "fdisk/format/mbr.h"
#include "platform/linux/disks/partition_table.h"

namespace {

struct Created {
  std::uint64_t start, tableStart, count;
};

struct Case {
  const char* what;
  std::string script;
  std::string deleted;  // numbers that sfdisk deletes
  std::vector<Created> created;
  std::vector<ListedPartition> after;
};
// GoogleTest finds this by its name beside the type and prints what instead of the raw bytes.
void PrintTo(const Case& made, std::ostream* out) { *out << made.what; }

// The extended partition covers 8192 to 88191. sfdisk puts each table 2048 sectors before its
// partition, so the chain runs through 8192, 18432 and 28672.
const std::string three =
    "label: dos\nstart=2048, size=2048, type=83\nstart=8192, size=80000, type=5\nstart=10240, size=8192, type=83\n"
    "start=20480, size=8192, type=83\nstart=30720, size=8192, type=83";
const std::vector<ListedPartition> all = {{1, 2048, 2048}, {5, 10240, 8192}, {6, 20480, 8192}, {7, 30720, 8192}};

// A partition that must be refused is missing from after. The one that fills the gap runs from
// 8193 to 20479, which leaves a single sector, 8192, for two tables. In the last case the second
// partition runs from 18422 to 18433 and so covers 18432, where the table for 20480 lies. On
// cylinders the tables stand 63 sectors before their partitions, as 32130 does before 32193.
const Case cases[] = {
    {"the first, whose table describes the second now", three, "5", {{10240, 8193, 8192}}, all},
    {"the first, its table known", three, "5", {{10240, 8192, 8192}}, all},
    {"the second", three, "6", {{20480, 18432, 8192}}, all},
    {"the last", three, "7", {{30720, 28672, 8192}}, all},
    {"the first two, the second one first", three, "5 5", {{20480, 18432, 8192}, {10240, 8193, 8192}}, all},
    {"the first two in their order", three, "5 5", {{10240, 8193, 8192}, {20480, 18432, 8192}}, all},
    {"all, the last one first", three, "5 5 5", {{30720, 28672, 8192}, {20480, 18432, 8192}, {10240, 8192, 8192}}, all},
    {"all, and the extended partition with them",
     three,
     "2",
     {{10240, 8192, 8192}, {20480, 18432, 8192}, {30720, 28672, 8192}},
     all},
    {"one behind the extended partition, which grows",
     "label: dos\nstart=8192, size=12288, type=5\nstart=10240, size=8192, type=83",
     "",
     {{30720, 28672, 8192}},
     {{5, 10240, 8192}, {6, 30720, 8192}}},
    {"one without room for a partition's usual distance to its table",
     "label: dos\nstart=8192, size=80000, type=5\nstart=10240, size=8192, type=83",
     "",
     {{18433, 18432, 8192}},
     {{5, 10240, 8192}, {6, 18433, 8192}}},
    {"one that fills the whole gap before the next",
     "label: dos\nstart=8192, size=80000, type=5\nstart=10240, size=8192, type=83\nstart=20480, size=8192, type=83",
     "5",
     {{8193, 8192, 12287}},
     {{5, 20480, 8192}}},
    {"one in a chain that isn't in disk order",
     "label: dos\nstart=8192, size=80000, type=5\nstart=40960, size=2048, type=83\nstart=20480, size=2048, type=83",
     "",
     {{30720, 28672, 2048}},
     {{5, 40960, 2048}, {6, 20480, 2048}, {7, 30720, 2048}}},
    {"old partitions on cylinders",
     "label: dos\nstart=16065, size=64260, type=f\nstart=16128, size=16002, type=7\n"
     "start=48258, size=16002, type=7",
     "",
     {{32193, 32130, 16002}},
     {{5, 16128, 16002}, {6, 32193, 16002}, {7, 48258, 16002}}},
    {"one before the extended partition, which never grows downwards", three, "", {{5120, 4608, 1024}}, all},
    {"one behind a primary partition behind the extended one",
     "label: dos\nstart=8192, size=12288, type=5\nstart=10240, size=8192, type=83\nstart=24576, size=2048, type=83",
     "",
     {{30720, 28672, 8192}},
     {{2, 24576, 2048}, {5, 10240, 8192}}},
    {"one over another", three, "", {{12288, 11264, 1024}}, all},
    {"one over another's table",
     three,
     "7",
     {{28700, 28699, 20000}, {18432 - 10, 18432 - 11, 12}},
     {{1, 2048, 2048}, {5, 10240, 8192}, {6, 20480, 8192}, {7, 28700, 20000}}},
};

class LogicalPartitions : public testing::TestWithParam<Case> {};
// The index makes the name, as GoogleTest takes only letters, digits and underscores there.
INSTANTIATE_TEST_SUITE_P(Tables, LogicalPartitions, testing::ValuesIn(cases),
                         [](const auto& chain) { return "Case" + std::to_string(chain.index); });

}  // namespace

// Puts lost partitions back one by one. Each create either succeeds with writes or is refused
// without any, and an image cut between two writes must list the partitions of before or after and
// give no complaint. Model and image are compared at the start, after each partition and after a
// new read.
TEST_P(LogicalPartitions, ComeBackToAnyChain) {
  const Case& chain = GetParam();
  SCOPED_TRACE(chain.what);
  DiskImage image(131072);
  image.sfdisk(chain.script);
  // sfdisk numbers the logical partitions anew after each deletion, so 5 5 removes the first two.
  // The string is read by the character, so it takes numbers of one digit only.
  for (const char number : chain.deleted) {
    if (number != ' ') outputOf("sfdisk --quiet --no-reread --delete " + image.path() + " " + number);
  }
  TableDisk disk(image);
  EXPECT_EQ(disk.partitions(), listDataPartitions(image));
  for (const Created& created : chain.created) {
    const std::vector<ListedPartition> before = listDataPartitions(image);
    image.forgetWrites();
    const bool isDone = disk.create(created.start, created.tableStart, created.count);
    const std::size_t writes = image.writes().size();
    EXPECT_EQ(isDone, writes != 0);
    const std::vector<ListedPartition> after = listDataPartitions(image);
    for (std::size_t done = 1; done < writes; ++done) {
      image.cutAfter(done);
      EXPECT_THAT(listDataPartitions(image), testing::AnyOf(before, after)) << done << " of " << writes;
      EXPECT_EQ(complaintsAbout(image), "") << done << " of " << writes;
    }
    // Brings the image back to all its writes before the next partition; after a refusal there are
    // none and it stays as it is.
    image.cutAfter(writes);
    EXPECT_EQ(disk.partitions(), after);
  }
  EXPECT_EQ(listDataPartitions(image), chain.after);
  EXPECT_EQ(complaintsAbout(image), "");
  disk.read();
  EXPECT_EQ(disk.partitions(), chain.after);
}

TEST(LogicalPartitionsTogether, LeaveAGoodChainInEveryOrder) {
  // Begins sorted, so next_permutation goes through each of the six orders once; the break ends
  // the loop, as no order begins with 0.
  for (std::vector<std::uint64_t> order = {10240, 20480, 30720}; order[0] != 0;) {
    DiskImage image(131072);
    image.sfdisk(three);
    TableDisk disk(image);
    std::vector<ListedPartition> left = all;
    for (const std::uint64_t first : order) {
      ASSERT_TRUE(disk.remove(first).ok());
      std::erase_if(left, [&](const ListedPartition& partition) { return partition.first == first; });
      // Entry 0 is the primary partition; the logical ones behind it number from 5 without gaps,
      // whichever is gone.
      for (unsigned i = 1; i < left.size(); ++i) left[i].number = 4 + i;
      EXPECT_EQ(disk.partitions(), left);
      EXPECT_EQ(listDataPartitions(image), left);
      EXPECT_EQ(complaintsAbout(image), "");
      disk.read();
      EXPECT_EQ(disk.partitions(), left);
    }
    EXPECT_EQ(listPartitions(image).at(1), (ListedPartition{2, 8192, 80000})) << "the extended partition stays";
    if (!std::ranges::next_permutation(order).found) break;
  }
}

TEST(LogicalPartitionsTogether, LetANewExtendedPartitionBeginElsewhereOnceItIsEmpty) {
  for (const bool isNew : {true, false}) {
    DiskImage image(131072);
    image.sfdisk("label: dos\nstart=2048, size=2048, type=83");
    TableDisk disk(image);
    // The moment of saving decides what counts as old. Saved before the create, the layout lacks
    // the extended partition that begins at 28672, and once empty this may give way to one at
    // 8192. Saved after it, the extended partition stays, and 10240 lies in front of it and is
    // refused.
    if (isNew) saveAllDiskLayouts();
    ASSERT_TRUE(disk.create(30720, 28672, 8192));
    if (!isNew) saveAllDiskLayouts();
    ASSERT_TRUE(disk.remove(30720).ok());
    EXPECT_EQ(disk.create(10240, 8192, 8192) != nullptr, isNew);
    const std::vector<ListedPartition> first = {{1, 2048, 2048}}, both = {{1, 2048, 2048}, {5, 10240, 8192}};
    EXPECT_EQ(listDataPartitions(image), isNew ? both : first);
    EXPECT_EQ(complaintsAbout(image), "");
  }
}

TEST(LogicalPartitionsTogether, LeaveRoomForNeighboursThatAreStillLost) {
  DiskImage image(131072);
  // As parted places them when it is told megabytes: a sector for the table is all that lies between two of them.
  image.parted(
      "mklabel msdos mkpart extended 2048 99999 mkpart logical 2080 19999 mkpart logical 20001 39999 "
      "mkpart logical 40001 59999");
  const std::vector<ListedPartition> whole = listDataPartitions(image);
  ASSERT_EQ(whole.size(), 3u);
  image.parted("rm 5 rm 5");
  TableDisk disk(image);
  image.forgetWrites();
  ASSERT_TRUE(disk.create(2080, 2079, 17920));
  // 2080 + 17920 = 20000, so the first one ends right before the sector that the second one's
  // table needs. Tables may be written below 2080 and at 40000, in front of the third; a write to
  // 20000 would take the place of the partition still lost.
  for (const DiskImage::Write& write : image.writes()) EXPECT_TRUE(write.sector < 2080 || write.sector == 40000);
  ASSERT_TRUE(disk.create(20001, 20000, 19999));
  EXPECT_EQ(listDataPartitions(image), whole);
  EXPECT_EQ(complaintsAbout(image), "");
}

TEST(LogicalPartitionsTogether, TablesGiveWayToWhatTheyWerePutOver) {
  DiskImage image(131072);
  image.parted(
      "mklabel msdos mkpart extended 2048 130000 mkpart logical 4096 38911 mkpart logical 38913 78125 "
      "mkpart logical 78127 117187 mkpart logical 117189 130000");
  const std::vector<ListedPartition> whole = listDataPartitions(image);
  ASSERT_EQ(whole.size(), 4u);
  image.parted("rm 6");  // the next one's table goes to a round sector
  TableDisk disk(image);
  // The table now lies where the removed partition was, so it has to move away when that partition
  // comes back.
  ASSERT_LT(disk.tableOf(78127), 78125u);
  const std::vector<ListedPartition> left = listDataPartitions(image);
  image.forgetWrites();
  // 38913 + 39214 = 78127, so this would take sector 78126 as well; one sector less ends at 78125.
  EXPECT_FALSE(disk.create(38913, 38912, 39214)) << "the sector in front of the next partition is its table's";
  ASSERT_TRUE(disk.create(38913, 38912, 39213));
  EXPECT_EQ(disk.partitions(), whole);
  const std::size_t writes = image.writes().size();
  for (std::size_t done = 0; done <= writes; ++done) {
    image.cutAfter(done);
    // Only the last write may make the partition appear; each cut before it shows the state
    // without it.
    EXPECT_EQ(listDataPartitions(image), done == writes ? whole : left) << done;
    EXPECT_EQ(complaintsAbout(image), "");
  }
  disk.read();
  EXPECT_EQ(disk.partitions(), whole);
}

// Puts an entry into the third slot of an extended table. Linux gives it a number only if it lies
// within both the extended partition and the stretch that the link to its table covers. A change
// must neither turn other entries into partitions nor lose one that counts. The result is read by
// partx, by the model and by readPartitionTable, which have to agree.
TEST(LogicalPartitionsTogether, OnlyWhatLinuxTakesForAPartitionIsOneInTheLastSlots) {
  using Fdisk::Format::MbrEntry;
  struct Case {
    const char* what;
    std::uint32_t table, first, count;  // of the third entry in that table
    std::function<bool(TableDisk&)> change;
    const char *before, *after;  // the logical partitions' numbers and starts
    std::uint8_t type = 0x77;
    std::uint32_t link = 0;  // sectors that the link to the table covers, if not its own
  };
  const auto removeFirst = [](TableDisk& disk) { return disk.remove(10240).ok(); };
  const auto resizeSecond = [](std::uint64_t count) {
    return [=](TableDisk& disk) {
      return static_cast<TablePartitionHolder*>(disk.find(20480))->relocate(20480, count, true).ok();
    };
  };
  const auto moveSecondTable = [](TableDisk& disk) {
    return moveTableOf(*disk.find(20480), 19000) && finishTableChange(disk.disk, true).ok();
  };
  const char *before = "5 10240 6 20480 7 30720\n", *four = "5 10240 6 20480 7 26000 8 30720\n";
  // An entry from 26000 ends at 26999, within the link to 18432, and is partition 7, which makes
  // 30720 number 8. One from 28000 ends at 28999, behind the link. Resized to 9000, the second
  // partition ends at 29479, and a link drawn to that end would make the garbage a partition;
  // resized to 4096 it ends at 24575, and the link must still reach 26999. The extended partition
  // ends at 88191: growing it for 98304 would take in 90000, so that create is refused.
  const Case garbage[] = {
      {"outside, its table's partition goes into the first table", 18432, 89000, 1000, removeFirst, before,
       "5 20480 6 30720\n"},
      {"behind the link, its table's partition goes into the first table", 18432, 50000, 9000, removeFirst, before,
       "5 20480 6 30720\n"},
      {"in the first table, which takes over the second one's partition", 8192, 90000, 9000, removeFirst, before,
       "5 20480 6 30720\n"},
      {"behind the link, which would cover it", 18432, 28000, 1000, resizeSecond(9000), before, before},
      {"behind the link, its table moves", 18432, 40000, 1000, moveSecondTable, before, before},
      {"outside, the extended partition would cover it", 8192, 90000, 1000,
       [](TableDisk& disk) { return !disk.create(98304, 96256, 2048); }, before, before},
      {"a partition, which the link goes on covering", 18432, 26000, 1000, resizeSecond(4096), four, four},
      {"a partition that shrinks", 18432, 26000, 1000,
       [](TableDisk& disk) {
         return static_cast<TablePartitionHolder*>(disk.find(26000))->relocate(26000, 500, true).ok();
       },
       four, four},
      {"a partition without a type, its table moves", 18432, 26000, 1000, moveSecondTable, four, four, 0},
      {"outside, behind a link that reaches out as well", 18432, 89000, 1000,
       [](TableDisk& disk) { return !disk.create(98304, 96256, 2048); }, before, before, 0x77, 90000},
  };
  for (const Case& c : garbage) {
    SCOPED_TRACE(c.what);
    DiskImage image(131072);
    image.sfdisk(three);
    const auto edit = [&](std::uint64_t sector, const std::function<void(std::array<MbrEntry, 4>&)>& change) {
      EXPECT_TRUE(Fdisk::Format::changeExtendedTable(image, sector, [&](Fdisk::Format::MbrSector& table) {
                    change(table.entries);
                    return Common::Error();
                  }).ok());
    };
    edit(c.table, [&](auto& entries) {
      entries[0].count = 2048;  // the link reaches further
      entries[2].type = c.type;
      // Starts in these entries count from the table's own sector: 26000 is stored as 26000 -
      // 18432 = 7568.
      entries[2].start = c.first - c.table;
      entries[2].count = c.count;
    });
    // The link to the second table is the second entry of the first one; 90000 sectors from 18432
    // reach past the extended partition's end at 88191.
    if (c.link != 0) edit(8192, [&](auto& entries) { entries[1].count = c.link; });

    TableDisk disk(image);
    const auto textOf = [&](const auto& partitions) {
      std::map<std::uint64_t, std::uint64_t> logical;
      for (const auto& partition : partitions) {
        if (partition.number >= 5) logical[partition.number] = partition.first;
      }
      // One without a type is no partition to us, but has its number.
      if (c.type == 0) logical.emplace(7, c.first);
      std::string text;
      for (const auto& [number, first] : logical) {
        text += (text.empty() ? "" : " ") + std::to_string(number) + " " + std::to_string(first);
      }
      return text + "\n";
    };
    const auto inModel = [&] { return textOf(disk.partitions()); };
    const auto known = [&] {
      std::vector<vx::TablePartition> partitions;
      EXPECT_TRUE(vx::readPartitionTable(image, partitions).ok());
      return textOf(partitions);
    };
    // partx, unlike the kernel, goes no further than to a link that reaches out.
    const auto shown = [&] {
      return c.link != 0 ? known() : outputOf("partx -go NR,START --nr 5: " + image.path() + " | xargs");
    };
    EXPECT_EQ(shown(), c.before);
    EXPECT_EQ(inModel(), c.before);
    EXPECT_EQ(known(), c.before);
    image.forgetWrites();
    EXPECT_TRUE(c.change(disk));
    EXPECT_EQ(shown(), c.after);
    EXPECT_EQ(inModel(), c.after);
    EXPECT_EQ(known(), c.after);
    edit(c.table, [&](const auto& entries) { EXPECT_EQ(entries[2].start.value(), c.first - c.table); });
    disk.read();
    EXPECT_EQ(inModel(), c.after);
    // Goes from one write less than all down to 1; with no more than one write there is no state
    // between to look at.
    for (std::size_t writes = image.writes().size(); writes-- > 1;) {
      image.cutAfter(writes);
      EXPECT_THAT(shown(), testing::AnyOf(c.before, c.after)) << "cut after " << writes;
    }
  }
}

TEST(LogicalPartitionsTogether, LeaveNoGarbageToProgramsThatShowIt) {
  DiskImage image(131072);
  image.sfdisk("8192,80000,5\n10240,8192");
  EXPECT_TRUE(Fdisk::Format::changeExtendedTable(image, 8192, [](Fdisk::Format::MbrSector& table) {
                // A fourth entry like the first but with 90000 sectors, more than the extended
                // partition has. Removing the only logical partition has to clear this entry too:
                // afterwards the list holds the extended partition alone.
                table.entries[3] = table.entries[0];
                table.entries[3].count = 90000;
                return Common::Error();
              }).ok());
  TableDisk disk(image);
  EXPECT_TRUE(disk.remove(10240).ok());
  EXPECT_EQ(listPartitions(image), (std::vector<ListedPartition>{{1, 8192, 80000}}));
}

TEST(LogicalPartitionsTogether, ShowOneOnceThatAnOldEntryNamesBehindTheExtendedPartition) {
  DiskImage image(131072);
  image.sfdisk(three);
  EXPECT_TRUE(Fdisk::Format::changeExtendedTable(image, 18432, [](Fdisk::Format::MbrSector& table) {
                // The entry names just the partition created below, 98304 with 8192 sectors,
                // behind the extended partition's end at 88191. Unlike the garbage at 90000 above,
                // it doesn't keep the extended partition from growing, and the list must gain one
                // partition, not two.
                table.entries[2] = table.entries[0];
                table.entries[2].start = 98304 - 18432;
                return Common::Error();
              }).ok());
  TableDisk disk(image);
  const std::vector<ListedPartition> before = listPartitions(image);
  EXPECT_TRUE(disk.create(98304, 96256, 8192));
  const std::vector<ListedPartition> after = listPartitions(image);
  ASSERT_EQ(after.size(), before.size() + 1);
  EXPECT_EQ(after.back().first, 98304u);
}
