// The core's MBR and GPT drivers, on disks that sfdisk partitions and judges.
#include <gmock/gmock.h>

#include <cstring>
#include <iterator>
#include <random>
#include <sstream>

#include "core_support.h"
#include "engine/seeds.h"
#include "fdisk/mbr/mbr_disk_image.h"
#include "fuzz/hostile_tables.h"
#include "support/disk_image.h"

using namespace Fdisk;
using testing::HasSubstr;
using Listed = std::vector<ListedPartition>;
using Partitions = std::vector<CoreBench::Partition>;
using Change = std::function<std::uint32_t(CoreBench&)>;

namespace {

// Checks the core's changes to MBR and GPT disks against sfdisk, partx, blkid, wipefs and sgdisk
// as independent judges. A typical test partitions an image, bends single table entries by hand,
// forgets the writes so far, builds a CoreBench on the image and asks for a change. It then
// compares three views: the list read from the disk, the core's own portions and what the tools
// print. Because the image records its writes, many tests also replay a power cut after some
// number of them and demand a usable table there too. The order matters: edits come before the
// bench, since that reads the tables when it is built.
constexpr std::uint64_t sectors = 200000;
// Stands for the argument primary of create() and for the value of Keys::primaryFlag alike, so
// that calls read well.
constexpr bool logical = false;
// Slot 3 is free and the extended partition covers 40000 to 139999. Its first table is in sector
// 40000; those of partitions 6 and 7 lie 2048 sectors in front of them, at 70000 - 2048 = 67952
// and 100000 - 2048 = 97952. Many tests below name these sectors directly.
const std::string mbr =
    "1: start=2048, size=8000, type=c, bootable\n2: start=40000, size=100000, type=5\n4: start=180000, size=5000\n"
    "5: start=42048, size=10000\n6: start=70000, size=10000\n7: start=100000, size=10000\n";
/// Only tables lie between its logical partitions, and the first isn't the one in front.
const std::string dense = "20100,900,5\n21500,99\n20401,99\n20201,99\n20301,99\n20501,99";
// The extended partition in slot 2 covers 20000 to 109999 and holds nothing, while a primary
// follows at 115000.
const std::string emptyExtended = "2048,8000\n20000,90000,5\n115000,1000";
// Slots 2 and 4 are empty and partition 5 lies in front of 3, so slot order and disk order differ.
// The attribute on 3 is what makes its removal fail.
const std::string gpt =
    "label: gpt\n1: start=2048, size=8000\n3: start=40000, size=4096, name=Old, attrs=RequiredPartition\n"
    "5: start=20000, size=2048\n";

/// sfdisk takes its time: each table is made once.
void partition(DiskImage& disk, const std::string& table) {
  static std::map<std::string, DiskImage> made;
  // An image is constructed only for a new key; a known table is merely copied onto the test's
  // disk. Callers therefore need a disk of at least this many sectors.
  const auto [pattern, isNew] = made.try_emplace(table, sectors);
  if (isNew) pattern->second.sfdisk(table);
  disk.put(pattern->second, 0);
}

std::string dumpOf(const DiskImage& disk) { return outputOf("sfdisk -d " + disk.path()); }

// Drops the numbers and sorts by start, the same form that CoreBench::partitions() returns, so the
// two can be compared.
Partitions placesOf(const Listed& listed) {
  Partitions places;
  for (const ListedPartition& entry : listed) places.push_back({entry.first, entry.count});
  std::ranges::sort(places);
  return places;
}

std::vector<std::uint64_t> startsOf(const Listed& listed) {
  std::vector<std::uint64_t> starts;
  for (const ListedPartition& entry : listed) starts.push_back(entry.first);
  return starts;
}

/// By libblkid, which follows no link that leads backwards.
std::vector<std::uint64_t> startsInPartx(const DiskImage& disk) {
  std::istringstream lines(outputOf("partx -gbo START " + disk.path()));
  // Reads numbers up to the end of the output; no output gives an empty list.
  return {std::istream_iterator<std::uint64_t>(lines), {}};
}

// The extended partition is the entry that the full list has and the list of data partitions
// lacks. Without one the result is empty.
std::optional<ListedPartition> extendedOn(const DiskImage& disk) {
  const Listed data = listDataPartitions(disk);
  for (const ListedPartition& entry : listPartitions(disk)) {
    if (std::ranges::find(data, entry) == data.end()) return entry;
  }
  return std::nullopt;
}

template <class Edit>
void editTable(DiskImage& disk, std::uint64_t sector, Edit edit) {
  // A failed assertion leaves this helper but not the test that called it. Sector 0 can be edited
  // this way as well as the extended tables.
  ASSERT_TRUE(Format::changeExtendedTable(disk, sector, [&](Format::MbrSector& table) {
                edit(table);
                return Common::Error();
              }).ok());
}

Format::MbrSector tableOf(DiskImage& disk, std::uint64_t sector) {
  Format::MbrSector table;
  // EXPECT rather than ASSERT, since a function that returns a value can't use the latter. After a
  // failed read the caller gets the table as it was constructed or partly read.
  EXPECT_TRUE(Format::readTable(disk, sector, table).ok());
  return table;
}

// Fills the fields with bytes that the core didn't write, so that a test notices when a table
// write loses them. Foreign bytes in storedTypes also make the core refuse to hide a partition, as
// a test below shows.
void putBootCode(DiskImage& disk) {
  editTable(disk, 0, [](Format::MbrSector& table) {
    table.bootCode.fill(0xAB);
    table.hiddenTypes.storedTypes.fill(0xCD);
  });
}

/// Only one write fails.
class DiskWithABadWrite : public SimpleDisk {
 public:
  DiskWithABadWrite(DiskImage& image, unsigned badWrite) : image_(image), left_(badWrite) {
    // Callers see the measures of the wrapped image, so the core treats both alike.
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
    geometry_ = image.geometry();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // Reads don't count, because the decrement is reached for writes alone. With badWrite 2 the
    // counter goes 2, 1, 0: the third write fails, after which the counter wraps to its largest
    // value and later writes pass.
    if (operation == IoOp::Write && left_-- == 0) {
      // The failed write is not passed on, so the image neither changes nor records it.
      badSector = first;
      return Common::ErrorRecord::createSystemStatus(29);
    }
    return image_.io(operation, first, buffer, count);
  }
  std::uint64_t badSector = 0;

 private:
  DiskImage& image_;
  unsigned left_;
};

}  // namespace

// Each case makes one change and is then judged at its end and after the cuts in between. At a cut
// the data partitions have to be exactly the old list or exactly the new one, including their
// numbers, with no mixture and nothing missing.
TEST(CoreTables, AChangeLeavesTheRestAndAPowerCutTheOldTableOrTheNew) {
  struct Case {
    const char* what;
    std::string table;
    Change change;
    // The data partitions in the order of their numbers, as listDataPartitions() gives them; the
    // extended one is left out.
    Listed after;
    // Its entry lies in the MBR. Where its start stays, no one write can change both the MBR and what is in it.
    enum { changesWithTheRest, changesInAStep, shifts } extended = changesWithTheRest;
  };
  const ListedPartition one{1, 2048, 8000}, four{4, 180000, 5000};
  const ListedPartition five{5, 42048, 10000}, six{6, 70000, 10000}, seven{7, 100000, 10000};
  // A new logical partition spends its first sectors on its table and starts at the next track of
  // 63 sectors. Asked for 150000 and 1000, it gets its table at 150000, its start at 2381 * 63 =
  // 150003 and 1000 - 3 = 997 sectors. Likewise 60000 becomes 60039 with 961 and 20000 becomes
  // 20034 with 966. Logical numbers follow the chain, so one put in front of or between others
  // shifts those behind it.
  const Case cases[] = {
      {"a primary", mbr, [](auto& c) { return c.create(10048, 77); }, {one, {3, 10048, 77}, four, five, six, seven}},
      {"a logical one at the end",
       mbr,
       [](auto& c) { return c.create(150000, 1000, logical); },
       {one, four, five, six, seven, {8, 150003, 997}},
       Case::changesInAStep},
      {"one in between",
       mbr,
       [](auto& c) { return c.create(60000, 1000, logical); },
       {one, four, five, {6, 60039, 961}, {7, 70000, 10000}, {8, 100000, 10000}}},
      {"one in front",
       mbr,
       [](auto& c) { return c.create(20000, 1000, logical); },
       {one, four, {5, 20034, 966}, {6, 42048, 10000}, {7, 70000, 10000}, {8, 100000, 10000}}},
      {"one in front of some that aren't in disk order",
       "33000,100000,5\n46000,1000\n40000,1000",
       [](auto& c) { return c.create(20000, 1000, logical); },
       {{5, 20034, 966}, {6, 46000, 1000}, {7, 40000, 1000}}},
      {"the first logical one",
       "2048,8000",
       [](auto& c) { return c.create(20000, 1000, logical); },
       {one, {5, 20034, 966}}},
      {"into an empty extended one",
       "2048,8000\n20000,9000,5",
       [](auto& c) { return c.create(21000, 1000, logical); },
       {one, {5, 21042, 958}},
       Case::changesInAStep},
      {"a primary into an empty extended one",
       emptyExtended,
       [](auto& c) { return c.create(30000, 5000); },
       {one, {2, 30000, 5000}, {3, 115000, 1000}}},
      {"a primary grows into an empty extended one",
       emptyExtended,
       [](auto& c) { return c.change(2048, Keys::size, 30000); },
       {{1, 2048, 30000}, {3, 115000, 1000}}},
      {"a logical one, with a primary between it and an empty extended one",
       emptyExtended,
       [](auto& c) { return c.create(120000, 5000, logical); },
       {one, {3, 115000, 1000}, {5, 120015, 4985}}},
      {"the first goes",
       mbr,
       [](auto& c) { return c.remove(42048); },
       {one, four, {5, 70000, 10000}, {6, 100000, 10000}}},
      {"the second goes", mbr, [](auto& c) { return c.remove(70000); }, {one, four, five, {6, 100000, 10000}}},
      {"the last goes", mbr, [](auto& c) { return c.remove(100000); }, {one, four, five, six}, Case::changesInAStep},
      {"the first goes, with no sector to spare",
       "100,900,5\n101,99\n201,99\n301,99",
       [](auto& c) { return c.remove(101); },
       {{5, 201, 99}, {6, 301, 99}}},
      {"a primary grows, unaligned",
       mbr,
       [](auto& c) { return c.change(2048, Keys::size, 30000); },
       {{1, 2048, 30000}, four, five, six, seven}},
      {"a logical one outgrows the extended",
       mbr,
       [](auto& c) { return c.change(100000, Keys::size, 80000); },
       {one, four, five, six, {7, 100000, 80000}},
       Case::changesInAStep},
      {"the first becomes a primary",
       mbr,
       [](auto& c) { return c.change(42048, Keys::primaryFlag, true); },
       {one, {3, 42048, 10000}, four, {5, 70000, 10000}, {6, 100000, 10000}}},
      {"the last becomes a primary",
       mbr,
       [](auto& c) { return c.change(100000, Keys::primaryFlag, true); },
       {one, {3, 100000, 10000}, four, five, six},
       Case::shifts},
      {"a primary becomes the last",
       mbr,
       [](auto& c) { return c.change(180000, Keys::primaryFlag, logical); },
       {one, five, six, seven, {8, 180000, 5000}},
       Case::shifts},
      {"the last becomes a primary, with sectors to spare only in front of them all",
       dense,
       [](auto& c) { return c.change(20501, Keys::primaryFlag, true); },
       {{2, 21500, 99}, {3, 20501, 99}, {5, 20401, 99}, {6, 20201, 99}, {7, 20301, 99}},
       Case::shifts},
      {"a primary becomes the last, with sectors to spare only in front of them all",
       dense,
       [](auto& c) { return c.change(21500, Keys::primaryFlag, logical); },
       {{5, 20401, 99}, {6, 20201, 99}, {7, 20301, 99}, {8, 20501, 99}, {9, 21500, 99}},
       Case::shifts},
      {"a logical one leaves its table behind",
       mbr,
       [](auto& c) { return c.change(100000, Keys::start, 55000); },
       {one, four, five, {6, 55000, 10000}, {7, 70000, 10000}},
       Case::changesInAStep},
      {"the only logical one moves past a primary",
       "20000,9000,5\n60000,1000\n22048,5000",
       [](auto& c) { return c.change(22048, Keys::start, 100000); },
       {{2, 60000, 1000}, {5, 100000, 5000}}},
      {"a primary becomes logical, with sectors to spare only between another one and the extended",
       "62999,50000,5\n150000,10000\n2048,60000\n63000,10000",
       [](auto& c) { return c.change(150000, Keys::primaryFlag, logical); },
       {{3, 2048, 60000}, {5, 63000, 10000}, {6, 150000, 10000}},
       Case::shifts},
      {"GPT: the first free slot",
       gpt,
       [](auto& c) { return c.create(10048, 77); },
       {one, {2, 10048, 77}, {3, 40000, 4096}, {5, 20000, 2048}}},
      {"GPT: a slot stays empty", gpt, [](auto& c) { return c.remove(2048); }, {{3, 40000, 4096}, {5, 20000, 2048}}},
      {"GPT: resized",
       gpt,
       [](auto& c) { return c.change(20000, Keys::size, 20000); },
       {one, {3, 40000, 4096}, {5, 20000, 20000}}},
      {"GPT over an MBR", mbr, [](auto& c) { return c.label(Scheme::gpt); }, {}},
      {"GPT over a GPT", gpt, [](auto& c) { return c.label(Scheme::gpt); }, {}},
      {"MBR over a GPT", gpt, [](auto& c) { return c.label(Scheme::mbr); }, {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, c.table);
    // Gives sector 0 recognisable content outside the entries, which the comparison after the
    // change relies on.
    putBootCode(disk);
    const std::vector<std::byte> first = disk.sector(0);
    const Listed before = listDataPartitions(disk);
    const Listed allBefore = listPartitions(disk);
    const std::optional<ListedPartition> oldExtended = extendedOn(disk);
    // Drops the writes of the preparation, so that a cut counts the writes of the change alone.
    disk.forgetWrites();

    CoreBench core({&disk});
    EXPECT_EQ(core.partitions(), placesOf(before));
    const Partitions freeBefore = core.partitions(true);
    ASSERT_EQ(c.change(core), 0u);
    const Partitions freeAfter = core.partitions(true);
    EXPECT_EQ(listDataPartitions(disk), c.after);
    EXPECT_EQ(core.partitions(), placesOf(c.after));
    EXPECT_EQ(complaintsAbout(disk), "");
    // The first 444 bytes hold the boot code and the disk's signature, and they must survive also
    // where one kind of table replaces the other.
    EXPECT_TRUE(std::equal(first.begin(), first.begin() + 444, disk.sector(0).begin()));
    const Listed allAfter = listPartitions(disk);
    const std::optional<ListedPartition> newExtended = extendedOn(disk);
    // With three writes this tests the cuts after 2 and after 1. No writes and all of them are
    // left out, being the old state and the result already checked.
    for (std::size_t writes = disk.writes().size(); writes-- > 1;) {
      disk.cutAfter(writes);
      const Listed found = listDataPartitions(disk);
      EXPECT_THAT(found, testing::AnyOf(before, c.after)) << "cut after " << writes;
      // partx may list more, such as the extended partition, but must not miss a data partition
      // that our own reader finds.
      EXPECT_THAT(startsInPartx(disk), testing::IsSupersetOf(startsOf(found))) << "cut after " << writes;
      // How strictly the extended entry is judged depends on the case. It changes together with
      // the data partitions, or separately but in one step from old to new, or, for shifts, by
      // states in between that aren't compared.
      if (c.extended == Case::changesWithTheRest) {
        EXPECT_THAT(listPartitions(disk), testing::AnyOf(allBefore, allAfter)) << "cut after " << writes;
      } else if (c.extended == Case::changesInAStep) {
        EXPECT_THAT(extendedOn(disk), testing::AnyOf(oldExtended, newExtended)) << "cut after " << writes;
      }
      // The next start finds nothing wrong with it, and can do the same once more.
      DiskImage next(sectors);
      // Works on a copy, because the repeated change would otherwise alter the image whose
      // recorded writes the loop still cuts.
      next.put(disk, 0);
      CoreBench again({&next});
      EXPECT_TRUE(again.computer.psManager().faults().empty()) << "cut after " << writes;
      EXPECT_THAT(again.partitions(true), testing::AnyOf(freeBefore, freeAfter)) << "cut after " << writes;
      // Repeating makes sense only while the old list is there. Where the old and the new list are
      // equal, the disk can't tell whether the change was done.
      if (found != before || before == c.after) continue;
      EXPECT_EQ(c.change(again), 0u) << "cut after " << writes;
      EXPECT_EQ(listDataPartitions(next), c.after) << "cut after " << writes;
    }
  }
}

// The MBR entry of the extended partition is marked active and its first table carries boot code.
// When the extended partition gets another start, both the mark and the code have to go along, at
// every cut.
TEST(CoreTables, ASystemStartsFromTheExtendedPartitionAlsoWhenThatBeginsElsewhere) {
  struct Case {
    const char* what;
    std::string table;
    Change change;
  };
  // The strings build on each other, so the extended partition is entry 1 in slot 0 of the MBR and
  // begins at 40000 in these three.
  const std::string empty = "40000,100000,5,*", one = empty + "\n42048,10000", two = one + "\n70000,10000";
  const Case cases[] = {
      {"the first goes", two, [](auto& c) { return c.remove(42048); }},
      {"the first goes, and the other is hidden", two,
       [](auto& c) { return c.change(70000, Keys::hiddenFlag, Mbr::Hidden) + c.remove(42048); }},
      {"the first becomes a primary, with no sector to spare", "40000,60000,5,*\n40001,99\n40101,99",
       [](auto& c) { return c.change(40001, Keys::primaryFlag, true); }},
      {"a new one in front", two, [](auto& c) { return c.create(20000, 1000, logical); }},
      {"a new one in the empty one", empty, [](auto& c) { return c.create(60000, 1000, logical); }},
      {"a new one over the empty one's table", empty, [](auto& c) { return c.create(40000, 1000, logical); }},
      {"the only one moves to the front", one, [](auto& c) { return c.change(42048, Keys::start, 30000); }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, c.table);
    editTable(disk, 40000, [](Format::MbrSector& table) { table.bootCode.fill(0xAB); });
    // Kept as the reference for the boot code, since the table in sector 40000 may be given up by
    // the change.
    const Format::MbrSector old = tableOf(disk, 40000);
    disk.forgetWrites();
    CoreBench core({&disk});
    ASSERT_EQ(c.change(core), 0u);
    for (const CoreBench::Partition& each : core.partitions()) {
      // A hidden partition has another type on the disk, yet its location still names the visible
      // one, so 0x83 holds for it too.
      EXPECT_EQ(core.at(each.first).locationAs<MbrLocation>()->type, 0x83u);
    }
    // Unlike the test before, this includes the finished change, but not the untouched disk.
    for (std::size_t writes = disk.writes().size(); writes != 0; --writes) {
      disk.cutAfter(writes);
      const Format::MbrEntry extended = tableOf(disk, 0).entries[0];
      EXPECT_EQ(extended.status, 0x80) << "cut after " << writes;
      // Follows the start that the MBR names at this moment. The code therefore has to be in the
      // new first table before the MBR leads there.
      EXPECT_EQ(tableOf(disk, extended.start.value()).bootCode, old.bootCode) << "cut after " << writes;
    }
  }
}

// Some changes write for a while into sectors that belong to no table. Here such a sector has
// content of its own, which has to be back when the change is done.
TEST(CoreTables, BorrowedSectorsGetTheirBytesBack) {
  DiskImage disk(sectors);
  partition(disk, mbr);
  const std::vector<std::byte> somebodys(512, std::byte{0x77});
  // This is 62 sectors behind the table at 67952 and in front of partition 6, in a gap that no
  // partition covers.
  disk.setSector(68014, somebodys);
  const std::vector<std::byte> oldTable = disk.sector(40000);
  disk.forgetWrites();
  CoreBench core({&disk});
  ASSERT_EQ(core.remove(42048), 0u);
  // The extended partition now starts at the former second table and keeps its end: 67952 + 42048
  // = 110000, which is also the end of the partition at 100000.
  EXPECT_EQ(listPartitions(disk)[1], (ListedPartition{2, 67952, 42048}));
  // Proves that the sector was used at all; otherwise the next check would hold without any
  // borrowing.
  EXPECT_TRUE(std::ranges::any_of(disk.writes(), [](const auto& write) { return write.sector == 68014; }));
  EXPECT_EQ(disk.sector(68014), somebodys);
  EXPECT_EQ(disk.sector(40000), oldTable) << "no longer used";
}

// Lets the first write fail, then on a new disk the second and so on, until a change gets through
// without meeting the bad one. After each attempt, sectors that are no table must have their
// former bytes again, whether the change failed or not.
TEST(CoreTables, AWriteThatFailsLeavesNothingInSectorsOfNoTable) {
  const Change changes[] = {[](auto& c) { return c.remove(42048); },
                            [](auto& c) { return c.change(100000, Keys::primaryFlag, true); },
                            [](auto& c) { return c.change(180000, Keys::primaryFlag, logical); }};
  const std::vector<std::byte> somebodys(512, std::byte{0x77});
  for (const Change& change : changes) {
    bool hasFailed = true;
    for (unsigned badWrite = 0; hasFailed; ++badWrite) {
      // The difference of the addresses is the index of the change.
      SCOPED_TRACE(testing::Message() << "change " << &change - changes << ", write " << badWrite);
      DiskImage disk(sectors);
      partition(disk, mbr);
      // Marks gaps with known bytes: 62 sectors behind the tables at 67952 and 98014 - 62 = 97952,
      // and 63 and 1 in front of the primary at 180000.
      for (const std::uint64_t gap : {68014, 98014, 179937, 179999}) disk.setSector(gap, somebodys);
      DiskWithABadWrite failing(disk, badWrite);
      CoreBench core({&failing});
      disk.forgetWrites();
      hasFailed = change(core) != 0;
      // Asks the driver after the change, because the tables may have moved. Its list names the
      // extended tables without sector 0, which is why that is tested separately.
      const auto tables = core.computer.driverFactory().findDriver(Scheme::mbr)->GetLocation()->getStoreSectors();
      for (const DiskImage::Write& write : disk.writes()) {
        const bool isTable = write.sector == 0 || std::ranges::count(tables.begin()->second, write.sector);
        // The sector whose write failed is excused, since putting its bytes back may have been the
        // very write that failed.
        if (isTable || write.sector == failing.badSector) continue;
        // A sector can be written several times. What the first of these writes found there is the
        // content from before the change.
        const auto first = std::ranges::find(disk.writes(), write.sector, &DiskImage::Write::sector);
        EXPECT_EQ(disk.sector(write.sector), first->before) << write.sector;
      }
    }
  }
}

// Linux accepts two data partitions in one extended table. Changing the size of the second must
// rewrite the table without either of them vanishing for a moment.
TEST(CoreTables, LinuxShowsBothPartitionsOfAnExtendedTableAtEveryCut) {
  DiskImage disk(sectors);
  disk.sfdisk("1000,150000,5\n3048,1000\n100000,1000");
  // The link must cover both partitions of the table at 99999: 99999 + 10001 = 110000, which is
  // the end of the one at 109000 with its 1000 sectors.
  editTable(disk, 1000, [](Format::MbrSector& table) { table.entries[1].count = 10001; });
  editTable(disk, 99999, [](Format::MbrSector& table) {
    table.entries[2] = table.entries[0];
    // A data entry counts from its own table: 99999 + 9001 = 109000.
    table.entries[2].start = 9001;
  });
  // xargs joins the lines of partx into one, with a single newline at the end.
  const auto shown = [&] { return outputOf("partx -gbo START " + disk.path() + " | xargs"); };
  // Makes sure that the edited table is read as intended before the core touches it.
  ASSERT_EQ(shown(), "1000 3048 100000 109000\n");
  CoreBench core({&disk});
  // From 1000 sectors the partition first grows to 5000 and then shrinks to 500.
  for (const std::uint64_t size : {5000, 500}) {
    disk.forgetWrites();
    ASSERT_EQ(core.change(109000, Keys::size, size), 0u);
    for (std::size_t writes = 0; writes <= disk.writes().size(); ++writes) {
      disk.cutAfter(writes);
      EXPECT_EQ(shown(), "1000 3048 100000 109000\n") << size << ", cut after " << writes;
    }
  }
}

// An entry whose type is 0 but whose start and count remain is still listed by partx. The core may
// rebuild the chain around such an entry, but has to carry it along.
TEST(CoreTables, LinuxKeepsPartitionsThatWereDeletedByTheirTypeAlone) {
  struct Case {
    const char* what;
    std::string table;
    std::uint64_t deletedIn;  // the extended table
    Change change;
    const char* after;  // the starts of all partitions by their numbers
  };
  const std::string crowded = "100,900,5\n101,99\n201,99\n301,99";
  // In the first case the table at 67952 becomes the first of the chain and 70000, deleted by its
  // type, is still listed. Without spare sectors the extended partition keeps its start at 100 and
  // 201 stays as well.
  const Case cases[] = {
      {"the one before goes", mbr, 67952, [](auto& c) { return c.remove(42048); }, "2048 67952 180000 70000 100000\n"},
      {"the same with no sector to spare", crowded, 200, [](auto& c) { return c.remove(101); }, "100 201 301\n"},
      {"the one behind goes", mbr, 67952, [](auto& c) { return c.remove(100000); }, "2048 40000 180000 42048 70000\n"},
      {"the one before the last goes", mbr, 97952, [](auto& c) { return c.remove(70000); },
       "2048 40000 180000 42048 100000\n"},
      {"no other is left", mbr, 97952, [](auto& c) { return c.remove(42048) + c.remove(70000); },
       "2048 97952 180000 100000\n"},
      {"a new one behind", mbr, 97952, [](auto& c) { return c.create(150000, 1000, logical); },
       "2048 40000 180000 42048 70000 100000 150003\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, c.table);
    // Start and count stay as they are, which is what keeps the partition visible to partx.
    editTable(disk, c.deletedIn, [](Format::MbrSector& table) { table.entries[0].type = 0; });
    CoreBench core({&disk});
    EXPECT_EQ(c.change(core), 0u);
    EXPECT_EQ(outputOf("partx -gbo START " + disk.path() + " | xargs"), c.after);
  }
}

// A table that holds a link but no partition can lie where a new partition is wanted. It has to
// leave the chain before, or at the same write as, the partition over it appears.
TEST(CoreTables, NoPartitionLiesOverATableOfTheChainAtAnyCut) {
  DiskImage disk(sectors);
  disk.sfdisk("20000,100000,5\n22048,1000\n80000,1000\n90000,1000\n50000,1000");
  // sfdisk put the table of the partition at 80000 into sector 77952. With its data entry emptied
  // it merely passes the chain on, and the new partition from 77000 to 81999 covers it.
  editTable(disk, 77952, [](Format::MbrSector& table) { table.entries[0] = {}; });
  disk.forgetWrites();
  CoreBench core({&disk});
  ASSERT_EQ(core.create(77000, 5000, logical), 0u);
  for (std::size_t writes = disk.writes().size(); writes != 0; --writes) {
    disk.cutAfter(writes);
    // A new bench reads the chain from the disk at this cut and would report a partition over a
    // table as a fault.
    EXPECT_TRUE(CoreBench({&disk}).computer.psManager().faults().empty()) << "cut after " << writes;
  }
}

// An image copied onto a stick can have an entry of type 0 that starts in sector 0 and covers the
// image itself. Its place counts as taken and its entry has to remain.
TEST(CoreTables, TheImageOnAnInstallationStickStays) {
  DiskImage disk(sectors);
  disk.sfdisk("2: start=70000, size=1000, type=ef");
  // The entry covers sectors 0 to 59999, so a partition at 10000 is refused and one at 80000 is
  // accepted. Its type and start stay 0.
  editTable(disk, 0, [](Format::MbrSector& table) { table.entries[0].status = 0x80, table.entries[0].count = 60000; });
  CoreBench core({&disk});
  EXPECT_EQ(core.create(10000, 20000), ErrorCode::mbrPlaceTaken);
  ASSERT_EQ(core.create(80000, 20000), 0u);
  EXPECT_EQ(outputOf("partx -gbo NR,START " + disk.path() + " | xargs"), "1 0 2 70000 3 80000\n");
}

// The change wants spare sectors for its tables, but the gap in front of the extended partition
// belongs to the image.
TEST(CoreTables, TheImageOnAnInstallationStickLendsNoSector) {
  DiskImage disk(sectors);
  disk.sfdisk("2: start=60000, size=30000, type=5\n3: start=95000, size=1000\n5: start=60001, size=1000");
  editTable(disk, 0, [](Format::MbrSector& table) { table.entries[0].status = 0x80, table.entries[0].count = 60000; });
  disk.forgetWrites();
  CoreBench core({&disk});
  // Whether the change finds a way doesn't matter here; what counts is where it wrote.
  std::ignore = core.change(95000, Keys::primaryFlag, logical);
  for (const auto& write : disk.writes()) EXPECT_TRUE(write.sector == 0 || write.sector >= 60000) << write.sector;
}

// A deleted logical partition can end behind the extended one, when that was shortened afterwards
// for a new primary. Such a remainder is no fault and must not stop changes elsewhere in the
// chain.
TEST(CoreTables, ADeletedPartitionMayReachOutOfTheExtendedOne) {
  const Change changes[] = {[](auto& c) { return c.remove(42048); },
                            [](auto& c) { return c.remove(70000); },
                            [](auto& c) { return c.change(42048, Keys::start, 55000); },
                            [](auto& c) { return c.change(42048, Keys::primaryFlag, true); },
                            [](auto& c) { return c.create(20000, 1000, logical); },
                            [](auto& c) { return c.create(60000, 1000, logical); }};
  for (const Change& change : changes) {
    SCOPED_TRACE(&change - changes);
    DiskImage disk(sectors);
    partition(disk, mbr);
    editTable(disk, 97952, [](Format::MbrSector& table) { table.entries[0].type = 0; });
    editTable(disk, 0, [&](Format::MbrSector& table) {
      // The extended partition now ends at 40000 + 65000 = 105000, where the new primary begins.
      // The deleted partition from 100000 to 109999 thus overlaps both.
      table.entries[1].place(40000, 65000, 0, disk.geometry());  // cut since, for the next one
      table.entries[3].place(105000, 5000, 0, disk.geometry());
    });
    disk.forgetWrites();
    // Builds a new bench on each call, so the answer comes from the disk as it is and not from
    // what an earlier bench remembers.
    const auto isSound = [&] { return CoreBench({&disk}).computer.psManager().faults().empty(); };
    EXPECT_TRUE(isSound());
    CoreBench core({&disk});
    EXPECT_EQ(change(core), 0u);
    const Partitions after = placesOf(listPartitions(disk));
    // Compares places without numbers, because the changes renumber logical partitions. The
    // deleted one counts as present here, as its entry remains.
    EXPECT_THAT(after, testing::IsSupersetOf(Partitions{{100000, 10000}, {105000, 5000}}));
    for (std::size_t writes = disk.writes().size(); writes != 0; --writes) {
      disk.cutAfter(writes);
      EXPECT_TRUE(isSound()) << "cut after " << writes;
    }
  }
}

// The third entry of an extended table may hold leftovers that partx ignores because of where they
// point. When the core moves the table or changes the link to it, the same bytes must not start to
// look like a partition.
TEST(CoreTables, GarbageInAnExtendedTableNeverTurnsIntoAPartition) {
  struct Case {
    const char* what;
    std::uint64_t table, garbage;
    Change change;
    std::uint32_t error;
    const char* after;  // the starts of all partitions by their numbers
    bool goes = false;
  };
  const char* before = "2048 40000 180000 42048 70000 100000\n";
  // The garbage is ignored because of its place relative to its table and link. A change that
  // would make it visible has to be done another way, or is refused with mbrPlaceTaken as in the
  // case at 160000, where the extended partition would grow over 150000.
  const Case cases[] = {
      {"its table would come first", 67952, 120000, [](auto& c) { return c.remove(42048); }, 0,
       "2048 40000 180000 70000 100000\n"},
      {"the link to it changes", 67952, 120000, [](auto& c) { return c.change(70000, Keys::size, 9000); }, 0, before},
      {"the extended partition would cover it", 40000, 150000, [](auto& c) { return c.create(160000, 99, logical); },
       ErrorCode::mbrPlaceTaken, before},
      {"it reaches out of the disk", 67952, 199500, [](auto& c) { return c.change(70000, Keys::size, 9000); }, 0,
       before},
      {"a link would cover it", 67952, 78500, [](auto& c) { return c.change(70000, Keys::size, 15000); }, 0, before},
      {"a primary takes its place", 40000, 150000, [](auto& c) { return c.create(150500, 99); }, 0,
       "2048 40000 150500 180000 42048 70000 100000\n"},
      {"a primary takes the place of the table before it", 67952, 120000,
       [](auto& c) { return c.change(42048, Keys::primaryFlag, true); }, 0, "2048 67952 42048 180000 70000 100000\n",
       true},
  };
  // Runs each case twice, first with type 0 and then with 0x77: index 4 and 5 are both case 2.
  for (unsigned index = 0; index < 2 * std::size(cases); ++index) {
    const Case& c = cases[index / 2];
    const std::uint8_t type = index % 2 ? 0x77 : 0;
    SCOPED_TRACE(testing::Message() << c.what << ", type " << unsigned{type});
    DiskImage disk(sectors);
    partition(disk, mbr);
    editTable(disk, c.table, [&](Format::MbrSector& table) {
      // The place is given in sectors of the disk but stored relative to the table, so 120000 in
      // the table at 67952 becomes 52048.
      table.entries[2].place(c.garbage, 2000, c.table, disk.geometry());
      table.entries[2].type = type;
    });
    const Format::MbrSector table = tableOf(disk, c.table);
    const auto shown = [&] { return outputOf("partx -gbo START " + disk.path() + " | xargs"); };
    // The garbage must be invisible at the start, or the comparison afterwards would prove
    // nothing.
    ASSERT_EQ(shown(), before);
    disk.forgetWrites();
    CoreBench core({&disk});
    EXPECT_EQ(core.partitions().size(), 5u);
    EXPECT_EQ(c.change(core), c.error);
    EXPECT_EQ(shown(), c.after);
    const Format::MbrEntry expected = c.goes ? Format::MbrEntry{} : table.entries[2];
    // The bytes themselves have to remain, not just the absence of a partition. In the case marked
    // goes the entry is expected to be empty instead.
    EXPECT_EQ(std::memcmp(&tableOf(disk, c.table).entries[2], &expected, sizeof expected), 0);
    for (std::size_t writes = disk.writes().size(); writes-- > 1;) {
      disk.cutAfter(writes);
      EXPECT_THAT(shown(), testing::AnyOf(before, c.after)) << "cut after " << writes;
    }
  }
}

// The leftover entry starts at 42048 like the real partition but reaches to 192048, beyond the end
// of the extended one at 140000. It must not hold the extended partition back when the last
// logical one is removed.
TEST(CoreTables, GarbageGoesWithTheLastLogicalPartition) {
  DiskImage disk(sectors);
  disk.sfdisk("40000,100000,5\n42048,10000");
  editTable(disk, 40000, [](Format::MbrSector& table) {
    table.entries[3] = table.entries[0];
    table.entries[3].count = 150000;
  });
  EXPECT_EQ(CoreBench({&disk}).remove(42048), 0u);
  EXPECT_EQ(listPartitions(disk), Listed{});
}

// A deleted entry in the MBR normally keeps its place from being given away, as it might be
// restored. A partition that overlaps it already may still be resized, while a new one in its
// remaining part is refused.
TEST(CoreTables, ADeletedPartitionReservesNothingAgainstOneThatLiesOverIt) {
  struct Case {
    const char* what;
    std::uint64_t deleted;
    Change change;
  };
  const Case cases[] = {
      {"a primary is cut", 8000, [](auto& c) { return c.change(2048, Keys::size, 7000); }},
      {"a primary grows", 8000, [](auto& c) { return c.change(2048, Keys::size, 12000); }},
      {"a logical one is cut", 70000, [](auto& c) { return c.change(70000, Keys::size, 7000); }},
      {"the extended one is cut", 70000, [](auto& c) { return c.remove(100000); }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, mbr);
    // Slot 3 is unused in this table, so its type is 0 and only a place is added. From 8000 it
    // reaches to 22999, over the end of the primary at 10047.
    editTable(disk, 0, [&](Format::MbrSector& table) { table.entries[2].place(c.deleted, 15000, 0, disk.geometry()); });
    CoreBench core({&disk});
    EXPECT_EQ(c.change(core), 0u);
    // At 22000 a primary is asked for and at 84000 a logical one, since the latter lies inside the
    // extended partition.
    EXPECT_EQ(core.create(c.deleted + 14000, 500, c.deleted == 8000), ErrorCode::mbrPlaceTaken) << "it can be restored";
    EXPECT_THAT(listPartitions(disk), testing::Contains(ListedPartition{3, c.deleted, 15000}));
  }
}

/// The first table of its extended partition leads to a partition far behind it, and to one that was deleted by its
/// type alone.
static void partitionFarFromTable(DiskImage& disk, std::uint32_t deleted) {
  disk.sfdisk("1000,150000,5\n3048,1000\n100000,1000");
  editTable(disk, 1000, [&](Format::MbrSector& table) {
    // Starts count from the table in sector 1000, so the partition begins at 51000, and a deleted
    // value of 30000 means sector 31000.
    table.entries[0].start = 50000;
    table.entries[2].start = deleted, table.entries[2].count = 100;
  });
}

// The first table stands alone in sector 1000, far from its partition, right where the new one
// from 900 to 5899 goes. The extended partition then begins at 900, the new partition at the next
// track, 15 * 63 = 945, and the old table's two entries live on in a table elsewhere.
TEST(CoreTables, AFarTableGivesWayToANewPartition) {
  DiskImage disk(sectors);
  partitionFarFromTable(disk, 30000);
  CoreBench core({&disk});
  ASSERT_EQ(core.create(900, 5000, logical), 0u);
  EXPECT_EQ(outputOf("partx -gbo START " + disk.path() + " | xargs"), "900 945 51000 31000 100000\n");
}

// The table in sector 20000 describes a partition at 60000. A primary that grows or is made over
// sector 20000 doesn't touch that partition, so the table has to move instead of blocking the
// change.
TEST(CoreTables, AFarTableGivesWayToOneThatChanges) {
  const std::pair<Change, Partitions> cases[] = {
      {[](auto& c) { return c.change(1000, Keys::size, 40000); }, {{1000, 40000}, {60000, 1000}, {90000, 1000}}},
      {[](auto& c) { return c.create(30000, 5000); }, {{1000, 500}, {30000, 5000}, {60000, 1000}, {90000, 1000}}},
      {[](auto& c) { return c.change(90000, Keys::start, 120000) + c.change(60000, Keys::size, 50000); },
       {{1000, 500}, {60000, 50000}, {120000, 1000}}},
  };
  for (const auto& [change, after] : cases) {
    DiskImage disk(sectors);
    partition(disk, "1000,500\n20000,150000,5\n22048,1000\n90000,1000");
    // 20000 + 40000 = 60000 is the new start of the partition that sfdisk put at 22048.
    editTable(disk, 20000, [](Format::MbrSector& table) { table.entries[0].start = 40000; });
    CoreBench core({&disk});
    EXPECT_EQ(change(core), 0u);
    EXPECT_EQ(placesOf(listDataPartitions(disk)), after);
    EXPECT_EQ(complaintsAbout(disk), "");
  }
}

// A table that is far from its partition is moved only if its sector is needed. As long as the
// first one isn't in the way, the extended partition keeps its start at 2048.
TEST(CoreTables, AFarTableStaysWhereNothingNeedsItsPlace) {
  DiskImage disk(sectors);
  disk.sfdisk("2048,180000,5\n40960,39000\n90000,50000");
  // Reads where sfdisk put the last table instead of assuming a distance to its partition.
  const std::uint64_t table = Format::readExtendedTables(disk, 2048, 180000).back().sector;
  CoreBench core({&disk});
  // The second round moves the partition to the very sector of that table, which then has to go,
  // while the first table may stay.
  for (const std::uint64_t start : {std::uint64_t{120000}, table}) {
    ASSERT_EQ(core.change(startsOf(listDataPartitions(disk)).back(), Keys::start, start), 0u);
    EXPECT_EQ(extendedOn(disk)->first, 2048u);
  }
  ASSERT_EQ(core.change(40960, Keys::size, 1000), 0u);
  ASSERT_EQ(core.change(40960, Keys::start, 70000), 0u);  // now both tables are far
  ASSERT_EQ(core.change(table, Keys::start, 130000), 0u);
  ASSERT_EQ(core.change(70000, Keys::size, 50000), 0u);
  EXPECT_EQ(extendedOn(disk)->first, 2048u);
}

// The chain runs 22048, 120000, 60000, so the partition that is last on the disk is in the middle
// of the chain. Taking it out must keep the link to 60000, which becomes number 6, and the
// extended partition has to end before 120000.
TEST(CoreTables, TheLastOnTheDiskBecomesAPrimaryAlsoWhereTheChainGoesOnBehindIt) {
  DiskImage disk(sectors);
  partition(disk, "20000,150000,5\n22048,10000\n120000,10000\n60000,10000");
  CoreBench core({&disk});
  ASSERT_EQ(core.change(120000, Keys::primaryFlag, true), 0u);
  EXPECT_EQ(listDataPartitions(disk), (Listed{{2, 120000, 10000}, {5, 22048, 10000}, {6, 60000, 10000}}));
  EXPECT_EQ(complaintsAbout(disk), "");
}

// The new partition needs sector 19999, whose table leads to a deleted partition at 19999 + 50000
// = 69999. That is behind the end of the extended one at 51000, so the table finds no new place
// near it and the request is refused.
TEST(CoreTables, AFarTableFollowsNoDeletedPartitionOutOfTheExtendedOne) {
  DiskImage disk(sectors);
  disk.sfdisk("1000,50000,5\n3048,1000\n20000,1000");
  editTable(disk, 19999, [](Format::MbrSector& table) { table.entries[0].type = 0, table.entries[0].start = 50000; });
  disk.forgetWrites();
  CoreBench core({&disk});
  EXPECT_EQ(core.create(19900, 5000, logical), ErrorCode::mbrPlaceTaken);
  EXPECT_TRUE(disk.writes().empty());
}

// A refusal has to come before the first write and leave the core's own picture as it was. The
// limits are tested by one sector where possible, so the cases also say where the last allowed
// sector is.
TEST(CoreTables, WhatHasNoPlaceIsRefusedBeforeAnyWrite) {
  struct Case {
    const char* what;
    std::string table;
    Change change;
    std::uint32_t reason;
  };
  // Makes an extra step for create() and change(), which runs after their own parameters are set
  // and so replaces the type 0x83.
  const auto ofType = [](unsigned type) { return [type](Parameters& p) { p.set(Keys::type, type); }; };
  const std::string full = "2048,10\n3000,10\n4000,10\n5000,10,83\n";
  constexpr std::uint32_t taken = ErrorCode::mbrPlaceTaken;
  // Partition 1 ends with sector 10047, so a start there overlaps by one. 179000 + 1001 reaches
  // one sector into the partition at 180000, and a count of ~0 would wrap round 64 bits to an end
  // in front of its start. The type 0x107 doesn't fit into the one byte of an entry, and the size
  // of 99 in the same request must not be applied without it. For GPT, 199000 + 968 = 199968 takes
  // the first sector of the backup's entries at 199967.
  const Case cases[] = {
      {"in the one before", mbr, [](auto& c) { return c.create(10047, 10); }, taken},
      {"into the next", mbr, [](auto& c) { return c.create(179000, 1001); }, taken},
      {"sector 0", mbr, [](auto& c) { return c.create(0, 10); }, taken},
      {"past the end", mbr, [](auto& c) { return c.create(199000, 1001); }, taken},
      {"round the numbers", mbr, [](auto& c) { return c.create(190000, ~0ull); }, taken},
      {"a primary in the extended", mbr, [](auto& c) { return c.create(120000, 10); }, taken},
      {"over an empty extended one that may boot", "2048,8000\n20000,90000,5,*",
       [](auto& c) { return c.create(30000, 99); }, taken},
      {"the extended over a primary", mbr, [](auto& c) { return c.create(190000, 1000, logical); }, taken},
      {"the same in front", mbr, [](auto& c) { return c.create(100, 1000, logical); }, taken},
      {"over the next table", mbr, [](auto& c) { return c.change(42048, Keys::size, 27000); }, taken},
      {"a primary becomes logical, with sectors to spare only where a volume without an entry may be",
       "62999,50000,5\n150000,10000\n63000,10000", [](auto& c) { return c.change(150000, Keys::primaryFlag, logical); },
       taken},
      {"no sectors", mbr, [](auto& c) { return c.change(2048, Keys::size, 0); }, ErrorCode::mbrNothingLeft},
      {"only a table", mbr, [](auto& c) { return c.create(150000, 3, logical); }, ErrorCode::mbrNothingLeft},
      {"a fifth primary", full, [](auto& c) { return c.create(9000, 10); }, ErrorCode::mbrTableFull},
      {"data as a table", mbr, [&](auto& c) { return c.create(20000, 10, true, ofType(5)); },
       ErrorCode::badPartitionType},
      {"half a change", mbr, [&](auto& c) { return c.change(2048, Keys::size, 99, ofType(0x107)); },
       ErrorCode::badPartitionType},
      {"as a dynamic disk", mbr, [&](auto& c) { return c.create(20000, 10, true, ofType(0x42)); },
       ErrorCode::badPartitionType},
      {"as a GPT", mbr, [](auto& c) { return c.change(2048, Keys::type, 0xEE); }, ErrorCode::badPartitionType},
      {"GPT: as a dynamic disk", gpt, [](auto& c) { return c.change(2048, Keys::partitionType, GptType::ldmMetadata); },
       ErrorCode::badPartitionType},
      {"GPT: in its entries", gpt, [](auto& c) { return c.create(33, 10); }, ErrorCode::placeTaken},
      {"GPT: in its backup", gpt, [](auto& c) { return c.create(199000, 968); }, ErrorCode::placeTaken},
      {"GPT: no sectors", gpt, [](auto& c) { return c.create(30000, 0); }, ErrorCode::placeTaken},
      {"GPT: into the next", gpt, [](auto& c) { return c.change(20000, Keys::size, 20001); }, ErrorCode::placeTaken},
      {"GPT: a required one", gpt, [](auto& c) { return c.remove(40000); }, ErrorCode::gptEntryRequired},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, c.table);
    disk.forgetWrites();
    CoreBench core({&disk});
    const Partitions before = core.partitions();
    EXPECT_EQ(c.change(core), c.reason);
    EXPECT_TRUE(disk.writes().empty());
    // The core must not show a partition that it refused to write.
    EXPECT_EQ(core.partitions(), before);
  }
}

// With the alignment flags absent the core rounds by itself: starts go up to a track of 63 sectors
// or a cylinder of 255 * 63 = 16065, ends go down to a cylinder.
TEST(CoreTables, MbrAlignsANewPartitionWhenAskedAndListsGapsByTracks) {
  DiskImage disk(30'000'000);
  CoreBench core({&disk});
  const auto aligned = [](Parameters& p) {
    p.set(Keys::type, 0x0B);
    // create() has set both flags to false before this step runs, so the lookups find them and the
    // erasing is valid.
    p.erase(p.find(Keys::beginAligned));
    p.erase(p.find(Keys::endAligned));
  };
  ASSERT_EQ(core.label(Scheme::mbr), 0u);
  // No cylinder ends between 100 and 1100, so nothing would be left after rounding.
  EXPECT_EQ(core.create(100, 1000, true, aligned), ErrorCode::mbrEndNotAligned);
  ASSERT_EQ(core.create(100, 20'000'000, true, aligned), 0u);
  ASSERT_EQ(core.create(20'000'000, 100'000, logical, aligned), 0u);
  // The first start goes from 100 to 126, and its end from 20,000,100 down to 1244 * 16065 =
  // 19,984,860. The extended one starts at 1245 * 16065 = 20,000,925 and ends at 1251 * 16065 =
  // 20,097,315; its logical partition begins one track later.
  EXPECT_EQ(listPartitions(disk), (Listed{{1, 126, 19'984'734}, {2, 20'000'925, 96'390}, {5, 20'000'988, 96'327}}));
  EXPECT_THAT(dumpOf(disk), testing::ContainsRegex("type=c\n.*type=f\n.*type=b\n"));
  // The last gap ends at 1867 * 16065 = 29,993,355, so the incomplete cylinder at the end of the
  // disk isn't offered.
  EXPECT_EQ(core.partitions(true), (Partitions{{63, 63}, {19'984'860, 16'065}, {20'097'315, 9'896'040}}));
}

// Takes one bootable partition with a hidden type through a move, into an extended partition and
// back. Size, type and status must come through unchanged although the entry changes its table.
TEST(CoreTables, MbrPartitionsKeepSectorsStatusAndHiddenModeThroughChanges) {
  DiskImage disk(sectors);
  disk.sfdisk("2: start=2048, size=8000, type=17, bootable\n3: start=20000, size=100, type=83");
  CoreBench core({&disk});
  // 3001 is no multiple of 63, so this also shows that an exact start isn't rounded.
  ASSERT_EQ(core.change(2048, Keys::start, 3001), 0u);
  EXPECT_THAT(dumpOf(disk), testing::ContainsRegex("2 : start= *3001, size= *8000, type=17, bootable"));
  ASSERT_EQ(core.change(3001, Keys::primaryFlag, logical), 0u);
  EXPECT_THAT(dumpOf(disk), testing::ContainsRegex("5 : start= *3001, size= *8000, type=17, bootable"));
  EXPECT_EQ(core.at(3001).locationAs<MbrLocation>()->numbers, (std::array<std::uint32_t, 3>{5, 1, 1}));
  ASSERT_EQ(core.change(3001, Keys::primaryFlag, true), 0u);
  // Back among the primaries it takes the first free slot, 1, instead of its former slot 2, and
  // the extended partition is gone.
  EXPECT_EQ(listPartitions(disk), (Listed{{1, 3001, 8000}, {3, 20000, 100}}));

  ASSERT_EQ(core.change(20000, Keys::hiddenFlag, Mbr::Hidden), 0u);
  EXPECT_THAT(dumpOf(disk), HasSubstr("type=bb"));
  // Hiding changes the type on the disk to bb, while the location keeps the type that it stands
  // for.
  EXPECT_EQ(core.at(20000).locationAs<MbrLocation>()->type, 0x83u);
  ASSERT_EQ(core.change(20000, Keys::hiddenFlag, Mbr::Visible), 0u);
  // Now foreign bytes lie where the original type would be remembered. The refresh makes the core
  // see them, and hiding is refused instead of overwriting them.
  putBootCode(disk);
  core.computer.psManager().refresh();
  EXPECT_EQ(core.change(20000, Keys::hiddenFlag, Mbr::Hidden), ErrorCode::mbrHiddenTypeRefused);
}

// A primary at 64 that becomes logical needs a sector in front of it for a table. Sector 63 will
// do if it holds zeros or a former table, but sectors with other content are left alone.
TEST(CoreTables, ATableInFrontOfAPartitionSparesABootLoader) {
  DiskImage disk(sectors);
  const std::vector<std::byte> loader(512, std::byte{0xB1});
  disk.setSector(1, loader);
  CoreBench core({&disk});
  ASSERT_EQ(core.label(Scheme::mbr), 0u);
  ASSERT_EQ(core.create(64, 8000), 0u);
  // The first round finds zeros in sector 63. It leaves its table there when the partition becomes
  // primary again, and this is what the second round meets.
  for (const char* what : {"over zeros", "over the old table"}) {
    SCOPED_TRACE(what);
    ASSERT_EQ(core.change(64, Keys::primaryFlag, logical), 0u);
    EXPECT_EQ(extendedOn(disk)->first, 63u);
    ASSERT_EQ(core.change(64, Keys::primaryFlag, true), 0u);
  }
  // With foreign bytes in sector 63 the place is gone, and the core must not fall back to sector 1
  // either.
  disk.setSector(63, loader);
  EXPECT_EQ(core.change(64, Keys::primaryFlag, logical), ErrorCode::mbrPlaceTaken);
  EXPECT_EQ(disk.sector(1), loader);
  EXPECT_EQ(disk.sector(63), loader);
}

/// In sectors 1 to 49 and 60 to 99.
static void putGrub(DiskImage& disk, std::uint8_t startOfImage = 1) {
  // The text marks the boot code as GRUB's, and the byte at 92 says in which sector its image
  // starts. With 1 that is the sector written below; with another value the list there is not in
  // use.
  editTable(disk, 0, [&](Format::MbrSector& table) {
    std::memcpy(&table.bootCode[384], "GRUB", 4);
    table.bootCode[92] = startOfImage;
  });
  std::vector<std::byte> image(512);
  std::memcpy(&image[296], "Geom\0Read\0 Error", 17);
  // The block list is read from the end of the sector towards its front: 48 sectors from 2, which
  // end with 49, then 40 sectors from 60, which end with 99.
  image[500] = std::byte{2};
  image[508] = std::byte{48};
  image[488] = std::byte{60};
  image[496] = std::byte{40};
  disk.setSector(1, image);
}

// GRUB's image lies in sectors that no table mentions. Starts at 40, 63 and 99 would overwrite
// part of it and are refused, while 100 is the first sector behind it.
TEST(CoreTables, NothingIsMadeOverGrubsImageBehindTheMbr) {
  for (const bool primary : {true, logical}) {
    for (const std::uint64_t start : {40, 63, 99, 100}) {
      SCOPED_TRACE(std::to_string(start) + (primary ? " primary" : " logical"));
      const std::uint32_t reason = start < 100 ? ErrorCode::mbrPlaceTaken : 0;
      DiskImage disk(sectors);
      disk.sfdisk("label: dos\n10000,3000");
      putGrub(disk);
      // Holds the table together with the boot code, so writing it back undoes an accepted change
      // before the next attempt. Each attempt gets its own bench, which reads the restored table.
      const std::vector<std::byte> table = disk.sector(0);
      EXPECT_EQ(CoreBench({&disk}).create(start, 3000, primary), reason);
      disk.setSector(0, table);
      if (primary) {
        EXPECT_EQ(CoreBench({&disk}).change(10000, Keys::start, start), reason);
      }
      disk.setSector(0, table);
      // The list in sector 1 is the same, but the boot code now starts sector 200, so nothing
      // protects these sectors and the same requests succeed.
      putGrub(disk, 200);
      EXPECT_EQ(CoreBench({&disk}).create(start, 3000, primary), 0u) << "nothing starts the image";
    }
  }
  DiskImage disk(sectors);
  for (const std::uint8_t startOfImage : {1, 200}) {
    disk.sfdisk("label: dos\n10000,3000");
    putGrub(disk, startOfImage);
    // Gaps begin on a track: behind sector 99 that is 126, and without a living image it is 63.
    EXPECT_EQ(CoreBench({&disk}).partitions(true).front().first, startOfImage == 1 ? 126u : 63u);
  }
  // An extended partition that begins inside the image has its table there before the change, so
  // using that table again takes nothing further from the image.
  disk.sfdisk("label: dos\n63,40000,5");
  putGrub(disk);
  EXPECT_EQ(CoreBench({&disk}).create(63, 30000, logical), 0u) << "the table was there already";
}

// Works on the table image without the core. Reading and writing back changes nothing, even for an
// unusual chain; normalise() is the explicit request to move the far table.
TEST(CoreTables, AChainIsRepairedOnlyOnRequest) {
  DiskImage disk(sectors);
  partitionFarFromTable(disk, 60000);
  const Listed before = listDataPartitions(disk);
  disk.forgetWrites();
  MbrDiskImage image(disk);
  ASSERT_TRUE(image.read().ok());
  image.write();
  EXPECT_TRUE(disk.writes().empty());
  image.normalise();
  image.write();
  EXPECT_EQ(listDataPartitions(disk), before);
  // The partition at 51000 lies in the cylinder that begins at 3 * 16065 = 48195, where the
  // extended one now starts. Its end stays at 1000 + 150000 = 151000.
  EXPECT_EQ(listPartitions(disk)[0], (ListedPartition{1, 3 * 16065, 151000 - 3 * 16065}));
  Format::MbrSector moved;
  ASSERT_TRUE(Format::readTable(disk, 3 * 16065, moved).ok());
  // The deleted partition stays at sector 61000. Since its entry counts from the table, the stored
  // start becomes 61000 - 48195 = 12805.
  EXPECT_EQ(moved.entries[2].start.value(), 61000u - 3 * 16065) << "Linux still shows it";
}

// A chain that can't be followed or that contradicts itself is still shown as far as it was
// understood, but any edit could lose what wasn't understood. Changes are refused without a write,
// and clearing the whole disk remains possible.
TEST(CoreTables, DamagedChainsAreNeverEditedButCanBeCleared) {
  struct Case {
    const char* what;
    std::uint64_t table;
    std::function<void(Format::MbrSector&)> damage;
    std::size_t shown;
  };
  // Links count from the start of the extended partition, so the start 0 in the last table leads
  // back to 40000 and closes a loop. The link out of the disk is in the first table, hence 3
  // partitions are shown: the two primaries and the logical one at 42048. With 60000 sectors that
  // one would cover the tables at 67952 and 97952.
  const Case cases[] = {
      {"a loop", 97952, [](auto& t) { t.entries[1] = t.entries[0], t.entries[1].type = 5, t.entries[1].start = 0; }, 5},
      {"a link out of the disk", 40000, [](auto& t) { t.entries[1].start = 0xFFFFFF00; }, 3},
      {"a partition over a table", 40000, [](auto& t) { t.entries[0].count = 60000; }, 5},
      {"an unsigned table", 67952, [](auto& t) { t.bootSignature = 0; }, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, mbr);
    editTable(disk, c.table, c.damage);
    disk.forgetWrites();
    CoreBench core({&disk});
    EXPECT_EQ(core.partitions().size(), c.shown);
    EXPECT_TRUE(core.computer.psManager().faults().contains(1));
    // The test asks just for some failure here, as the reason differs with the damage.
    EXPECT_NE(core.create(20000, 100), 0u);
    EXPECT_NE(core.remove(42048), 0u);
    EXPECT_TRUE(disk.writes().empty());
    EXPECT_EQ(core.clear(), 0u);
    // With -n wipefs merely lists signatures, so no output means that none is left.
    EXPECT_EQ(outputOf("wipefs -n " + disk.path()), "");
  }
}

// When one entry overlaps another or leaves the disk, further partitions are refused, even in
// places that look free. Giving the bad entry a proper size is accepted and removes the fault.
TEST(CoreTables, ATableWithMisplacedEntriesTakesOnlyChangesThatMendIt) {
  struct Case {
    const char* what;
    std::string table;
    // The end is the first sector behind the partition: 20001 overlaps the one at 20000 by a
    // single sector, and 100 lies in front of its start.
    std::uint64_t end;  // of the partition at 2048
  };
  const Case cases[] = {{"over the next", "2048,8000\n20000,100", 20001},
                        {"past the end", "2048,8000", sectors + 1},
                        {"GPT: over the next", gpt, 20001},
                        {"GPT: over the backup", "label: gpt\n2048,8000", sectors},
                        {"GPT: ends before it begins", gpt, 100}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage disk(sectors);
    partition(disk, c.table);
    // Reading a GPT gives nothing on the MBR disks, which are bent through their count instead of
    // their last sector.
    if (std::optional<Format::Gpt> table = Format::Gpt::read(disk)) {
      Format::GptEntry entry = table->entry(0);
      entry.last = c.end - 1;
      table->setEntry(0, entry);
      ASSERT_TRUE(table->write(disk).ok());
    } else {
      editTable(disk, 0, [&](Format::MbrSector& first) { first.entries[0].count = c.end - 2048; });
    }
    disk.forgetWrites();
    CoreBench core({&disk});
    // A reference, so the last check sees the faults after the change and not a copy from before.
    const PSDriver::Faults& faults = core.computer.psManager().faults();
    EXPECT_EQ(faults.at(1).code(), ErrorCode::entriesMisplaced);
    EXPECT_NE(core.create(190000, 100), 0u);
    EXPECT_NE(core.create(2047, 1), 0u);
    EXPECT_TRUE(disk.writes().empty());
    EXPECT_EQ(core.change(2048, Keys::size, 8000), 0u);
    EXPECT_TRUE(faults.empty());
  }
}

// The MBR holds a twin of the GPT partition at 2048 and one partition that the GPT doesn't know.
// Both tables have to respect each other's places, and a change in the GPT is carried over to the
// twin with its type and active mark.
TEST(CoreTables, AHybridMbrKeepsItsOwnPartitionsAndItsTwinsFollow) {
  DiskImage disk(sectors);
  partition(disk, gpt);
  editTable(disk, 0, [&](Format::MbrSector& table) {
    // The protective entry ends in front of the first twin: 1 + 2047 = 2048.
    table.entries[0].count = 2047;
    table.entries[1].status = 0x80;
    table.entries[1].type = table.entries[2].type = 0x83;
    table.entries[1].place(2048, 8000, 0, disk.geometry());
    table.entries[2].place(25000, 1000, 0, disk.geometry());
  });
  const auto hybridEntries = [&] { return outputOf("sfdisk -d --label-nested dos " + disk.path()); };
  CoreBench core({&disk});
  const auto changeOfGpt = [&](std::uint64_t start) {
    // Two portions can start at 2048, one from each table, so CoreBench::at() might pick the
    // MBR's. This search asks for the GPT location expressly.
    const auto isWanted = [&](const auto& entry) {
      const auto* location = entry.second.template locationAs<GptLocation>();
      return location && location->start == start;
    };
    Parameters parameters = core.request();
    const std::uint32_t portionId = std::ranges::find_if(core.head(), isWanted)->first;
    parameters.set(Keys::volumeId, volumeOfPortion(core.computer, portionId).id());
    parameters.set(Keys::size, 9000);
    return parameters;
  };
  // Tested by one sector each way: 25999 is the last of the MBR's own partition, and 20000 + 5001
  // ends one behind its start. The MBR partition in turn would reach 41000, past the GPT partition
  // at 40000.
  EXPECT_EQ(core.create(25999, 10), ErrorCode::placeTaken);
  EXPECT_EQ(core.change(20000, Keys::size, 5001), ErrorCode::placeTaken);
  EXPECT_EQ(core.change(25000, Keys::size, 16000), ErrorCode::mbrPlaceTaken) << "over a partition of the GPT";
  ASSERT_TRUE(core.stage.Change(changeOfGpt(2048)).ok());
  EXPECT_THAT(hybridEntries(), testing::ContainsRegex("2 : start= *2048, size= *9000, type=83, bootable"));

  // Takes back the last write, which was the MBR's. The GPT then says 9000 sectors and the twin
  // still 8000.
  disk.cutAfter(disk.writes().size() - 1);
  EXPECT_THAT(hybridEntries(), HasSubstr("8000, type=83")) << "the power went before the twin followed";
  core.computer.psManager().refresh();
  // The twin has to go as well, although its size no longer matches, so it can't be recognised by
  // its size.
  ASSERT_TRUE(core.stage.Delete(changeOfGpt(2048)).ok());
  // The entry 3 must follow the protective one directly, which shows that entry 2 is gone.
  EXPECT_THAT(hybridEntries(), testing::ContainsRegex("type=ee\n[^\n]*3 : start= *25000"));
}

// Both headers are still recognisable but their checksums no longer fit. The disk counts as one
// with a lost GPT, not as an MBR disk, so even a partition that the MBR lists can't be removed;
// the disk can be cleared.
TEST(CoreTables, AGptWithoutAGoodCopyIsAFaultAndCanBeCleared) {
  DiskImage disk(sectors);
  partition(disk, gpt);
  for (const std::uint64_t place : {std::uint64_t{1}, sectors - 1}) {
    std::vector<std::byte> header = disk.sector(place);
    // A single changed bit in a field under the checksum is enough to spoil the copy.
    header[offsetof(Format::GptHeader, diskGuid)] ^= std::byte{1};
    disk.setSector(place, header);
  }
  editTable(disk, 0, [&](Format::MbrSector& table) {
    table.entries[1].type = 0x83;
    table.entries[1].place(2048, 8000, 0, disk.geometry());
  });
  CoreBench core({&disk});
  EXPECT_EQ(core.computer.psManager().faults().at(1).code(), ErrorCode::gptMissing);
  EXPECT_EQ(core.remove(2048), ErrorCode::gptMissing) << "only from the MBR, where it stands as well";
  ASSERT_EQ(core.clear(), 0u);
  EXPECT_EQ(disk.sector(1), std::vector<std::byte>(512));
  EXPECT_EQ(disk.sector(sectors - 1), std::vector<std::byte>(512));
}

// A disk of twice the size had a GPT, then received the image of a smaller one. It now has a
// backup at sector 199999, which belongs to the current table, and an outdated one in its last
// sector.
TEST(CoreTables, AGptCopyFromTheDisksEarlierLifeIsNeitherShownNorLost) {
  DiskImage image(sectors), disk(2 * sectors);
  disk.sfdisk("label: gpt\nstart=4096, size=100");
  const std::vector<std::byte> old = disk.sector(disk.lastSector());
  partition(image, gpt);
  disk.put(image, 0);
  // Destroys the header and the first entries at the front, so the core has to choose between the
  // two backups. The protective entry from the image tells the size for which the table was made.
  for (const std::uint64_t lost : {1, 2, 3}) disk.setSector(lost, std::vector<std::byte>(512));
  ASSERT_EQ(CoreBench({&disk}).create(60000, 100), 0u);
  // The new partition takes slot 2, the first free one of the image's table, which proves that the
  // right copy was used.
  EXPECT_EQ(listPartitions(disk), (Listed{{1, 2048, 8000}, {2, 60000, 100}, {3, 40000, 4096}, {5, 20000, 2048}}));
  EXPECT_EQ(disk.sector(disk.lastSector()), old);

  // Without the right one the old one is no table to change.
  for (const std::uint64_t lost : {std::uint64_t{1}, sectors - 1}) disk.setSector(lost, std::vector<std::byte>(512));
  disk.forgetWrites();
  CoreBench core({&disk});
  EXPECT_EQ(core.computer.psManager().faults().at(1).code(), ErrorCode::gptMissing);
  EXPECT_NE(core.create(60000, 100), 0u);
  EXPECT_TRUE(disk.writes().empty());
}

// The copy in the last sector is the only one found, and here it is in fact the outdated one. It
// is shown, so that its data can be reached, but a change could make a wrong table permanent; a
// new label is allowed because it replaces the table altogether.
TEST(CoreTables, AGptCopyThatNothingVouchesForIsShownButNotChanged) {
  DiskImage image(sectors), disk(2 * sectors);
  disk.sfdisk("label: gpt\nstart=4096, size=100");  // before it got the image of a smaller disk
  partition(image, gpt);
  disk.put(image, 0);
  // As Windows does, and everybody on a disk over 2 TiB.
  editTable(disk, 0, [](Format::MbrSector& table) { table.entries[0].count = UINT32_MAX; });
  for (const std::uint64_t lost : {1, 2, 3}) disk.setSector(lost, std::vector<std::byte>(512));
  disk.forgetWrites();
  CoreBench core({&disk});
  EXPECT_EQ(core.partitions(), (Partitions{{4096, 100}}));
  EXPECT_EQ(core.computer.psManager().faults().at(1).code(), ErrorCode::gptCopyMayBeOld);
  EXPECT_EQ(core.create(60000, 100), ErrorCode::gptCopyMayBeOld);
  EXPECT_EQ(core.change(4096, Keys::size, 50), ErrorCode::gptCopyMayBeOld);
  EXPECT_EQ(core.remove(4096), ErrorCode::gptCopyMayBeOld);
  EXPECT_TRUE(disk.writes().empty());
  EXPECT_EQ(core.label(Scheme::gpt), 0u);
  EXPECT_EQ(core.create(60000, 100), 0u);
}

// In a hybrid MBR the protective entry ends before the first twin, so its length says nothing
// about the place of the backup. The copy at the end is doubtful again, and the MBR's partitions
// can't be changed either.
TEST(CoreTables, AHybridMbrVouchesForNoGptCopy) {
  DiskImage image(sectors), disk(2 * sectors);
  disk.sfdisk("label: gpt\nstart=4096, size=100");  // before it got the image of a smaller disk
  partition(image, gpt);
  disk.put(image, 0);
  editTable(disk, 0, [&](Format::MbrSector& table) {
    table.entries[0].count = 2047;
    table.entries[1].type = 0x83;
    table.entries[1].place(2048, 1000, 0, disk.geometry());
  });
  for (const std::uint64_t lost : {1, 2, 3}) disk.setSector(lost, std::vector<std::byte>(512));
  disk.forgetWrites();
  CoreBench core({&disk});
  EXPECT_EQ(core.computer.psManager().faults().at(1).code(), ErrorCode::gptCopyMayBeOld);
  EXPECT_EQ(core.change(4096, Keys::size, 50), ErrorCode::gptCopyMayBeOld);
  EXPECT_EQ(core.remove(2048), ErrorCode::gptCopyMayBeOld) << "the lost table may have it as well";
  EXPECT_TRUE(disk.writes().empty());
}

// Sector 2 belongs to the front copy's entries, so the core reads the backup. The change then
// writes both copies, which sgdisk confirms.
TEST(CoreTables, GptFieldsChangeAndADamagedCopyIsMended) {
  DiskImage disk(sectors);
  partition(disk, gpt);
  disk.setSector(2, std::vector<std::byte>(512));
  CoreBench core({&disk});
  // The last gap ends in front of the backup's 33 sectors, one header and 32 with entries.
  EXPECT_EQ(core.partitions(true), (Partitions{{10048, 9952}, {22048, 17952}, {44096, sectors - 33 - 44096}}));
  // The index counts from 0, so slot 3 has index 2.
  EXPECT_EQ(core.at(40000).locationAs<GptLocation>()->index, 2u);
  // Name, type and the attribute that marks the partition as required change in one request.
  ASSERT_EQ(core.change(40000, Keys::friendlyName, u"N",
                        [](Parameters& p) {
                          p.set(Keys::partitionType, GptType::efiSystem);
                          p.set(Keys::flagPartitionAsHardwarePart, false);
                        }),
            0u);
  EXPECT_THAT(dumpOf(disk), testing::ContainsRegex("3 : .*type=C12A7328[^,]*, uuid=[^,]*, name=\"N\"\n"));
  EXPECT_THAT(outputOf("sgdisk -v " + disk.path()), HasSubstr("No problems found"));
  const auto stores = core.computer.driverFactory().findDriver(Scheme::gpt)->GetLocation()->getStoreSectors();
  // Both copies have a header and 32 sectors of entries, 2 * 33 = 66, and the backup's begin at
  // 199967. Sector 0 isn't part of the list.
  EXPECT_THAT(stores.begin()->second, testing::AllOf(testing::SizeIs(66), testing::Contains(sectors - 33)));
}

// The disk has become larger, but its backup stays at 199967 to 199999, now in the middle. These
// sectors divide the free space, and the space behind them reaches to the very end of the disk.
TEST(CoreTables, NoPartitionTakesThePlaceOfAGptCopyBetweenThem) {
  constexpr std::uint64_t size = 2 * sectors;
  DiskImage disk(size);
  partition(disk, gpt);
  std::optional<Format::Gpt> table = Format::Gpt::read(disk);
  table->keepBackup(disk);
  ASSERT_TRUE(table->write(disk).ok());
  CoreBench core({&disk});
  EXPECT_EQ(core.partitions(true),
            (Partitions{{10048, 9952}, {22048, 17952}, {44096, sectors - 33 - 44096}, {sectors, sectors}}));
  // Sectors 199900 to 200099 would cover the copy.
  EXPECT_EQ(core.create(sectors - 100, 200), ErrorCode::placeTaken);
  EXPECT_EQ(core.create(sectors, sectors), 0u);
}

// 3 TiB are 6,442,450,944 sectors of 512 bytes, more than 32 bits can count, but 805,306,368 of
// 4096.
TEST(CoreTables, GptCoversAHugeDiskAndLargeSectors) {
  for (const std::uint32_t sectorSize : {512, 4096}) {
    DiskImage disk((3ull << 40) / sectorSize, sectorSize);
    CoreBench core({&disk});
    ASSERT_EQ(core.label(Scheme::gpt), 0u);
    const CoreBench::Partition all = core.partitions(true).at(0);
    // Sector 0, the header and 16384 bytes of entries come first, which makes 34 for small sectors
    // and 6 for large ones.
    EXPECT_EQ(all.first, 2 + 16384 / sectorSize);
    ASSERT_EQ(core.create(all.first, all.count), 0u);
    EXPECT_EQ(listPartitions(disk), (Listed{{1, all.first, all.count}}));
    EXPECT_EQ(complaintsAbout(disk), "");
    ASSERT_EQ(core.clear(), 0u);
    EXPECT_FALSE(Format::Gpt::hasHeader(disk));
    EXPECT_EQ(disk.sector(0), std::vector<std::byte>(sectorSize));
  }
}

// Calls the drivers without the stage, in the order of removal, commit, new table and commit.
TEST(CoreTables, DriversNameTheirTablesTakeThemOffAndPutNewOnes) {
  for (const Scheme scheme : {Scheme::mbr, Scheme::gpt}) {
    DiskImage disk(sectors);
    partition(disk, scheme == Scheme::mbr ? mbr : gpt);
    CoreBench core({&disk});
    PSDriverFactory& factory = core.computer.driverFactory();
    PSDriver& driver = *factory.findDriver(scheme);
    if (scheme == Scheme::mbr) {
      EXPECT_THAT(driver.GetLocation()->getStoreSectors().begin()->second, testing::ElementsAre(40000, 67952, 97952));
    }
    // The removal must have succeeded before it is committed, which the short circuit ensures.
    ASSERT_TRUE(driver.RemoveDisks(&factory, core.computer.disks(), {}, {}).ok() && driver.Commit().ok());
    EXPECT_EQ(outputOf("wipefs -n " + disk.path()), "");

    const std::unique_ptr<PSDriver> fresh = factory.makeDriver(Scheme::mbr);
    ASSERT_TRUE(fresh->InitDisks(&factory, {}, core.computer.psManager().getRawLayer(), {}).ok());
    // The old driver commits once more after the new one. The label that sfdisk finds afterwards
    // shows that this doesn't wipe the new table.
    ASSERT_TRUE(fresh->Commit().ok() && driver.Commit().ok());
    EXPECT_THAT(dumpOf(disk), testing::AllOf(HasSubstr("label: dos"), testing::Not(HasSubstr("start="))));
  }
}

/// 4 KiB behind the start of a member. blkid says what it is.
std::vector<std::byte> makeSuperblock(const std::string& type) {
  DiskImage member(100000);
  if (type == "bcache") {
    outputOf("make-bcache -B " + member.path());
    return member.sector(8);
  }
  // 128 words are one sector of 512 bytes, and those not named here are 0.
  std::array<std::uint32_t, 128> words{0xA92B4EFC, 1};
  words[36] = 8;  // its own sector
  const auto bytes = std::as_bytes(std::span(words));
  return {bytes.begin(), bytes.end()};
}

void putSuperblock(DiskImage& disk, const std::string& type) {
  // This is sector 8 with 512 bytes and sector 1 with 4096, where a GPT has its first header.
  const std::uint64_t place = 4096 / disk.sectorSize();
  std::vector<std::byte> sector = disk.sector(place);
  // A superblock is 512 bytes long, so the sector is read first and the rest of a larger one is
  // kept.
  std::ranges::copy(makeSuperblock(type), sector.begin());
  disk.setSector(place, sector);
}

// A RAID or bcache member may occupy a whole disk that still has an empty table. Creating a
// partition there would damage the member and is refused, whereas a new label is an explicit
// decision against it and has to remove the mark.
TEST(CoreTables, AMemberThatHasTheDiskIsInUseUntilTheDiskIsLabelled) {
  const auto typeOf = [](const DiskImage& disk) { return outputOf("blkid -p -s TYPE -o value " + disk.path()); };
  for (const std::string type : {"linux_raid_member", "bcache"}) {
    for (const std::uint32_t sectorSize : {512, 4096}) {
      for (const auto& [left, wanted] : {std::pair(Scheme::mbr, Scheme::mbr), std::pair(Scheme::mbr, Scheme::gpt),
                                         std::pair(Scheme::gpt, Scheme::mbr), std::pair(Scheme::gpt, Scheme::gpt)}) {
        SCOPED_TRACE(type + " " + std::to_string(sectorSize) + (left == Scheme::mbr ? " mbr" : " gpt") +
                     (wanted == Scheme::mbr ? " mbr" : " gpt"));
        DiskImage disk(sectors, sectorSize);
        ASSERT_EQ(CoreBench({&disk}).label(left), 0u);
        putSuperblock(disk, type);
        // Makes sure that blkid recognises the mark here, so that its silence after the labelling
        // means something.
        ASSERT_EQ(typeOf(disk), type + "\n");
        disk.forgetWrites();
        CoreBench core({&disk});
        EXPECT_NE(core.create(4096, 100), 0u);
        EXPECT_TRUE(disk.writes().empty());

        ASSERT_EQ(core.label(wanted), 0u);
        EXPECT_EQ(typeOf(disk), "");
        EXPECT_EQ(core.create(4096, 100), 0u);
        const std::vector<DiskImage::Write> writes = disk.writes();
        // Finds the write that goes over the mark. Before it nothing but sector 0 may be written,
        // or a cut could leave a valid mark above altered content.
        const auto end = std::ranges::find(writes, 4096 / sectorSize, &DiskImage::Write::sector);
        EXPECT_TRUE(std::all_of(writes.begin(), end, [](const auto& write) { return write.sector == 0; }))
            << "a power cut would leave a member with other data";
      }
    }
  }
}

/// It gives a sector that it can't read a new place once that is written.
struct DiskWithBadSector : DiskImage {
  using DiskImage::DiskImage;
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    const bool isHit = bad && *bad >= first && *bad < first + count;
    if (isHit && operation == IoOp::Read) return Common::ErrorRecord::createSystemStatus(23);
    // A write to the sector heals it, so bad also tells a test whether the sector was ever
    // written.
    if (isHit) bad.reset();
    return DiskImage::io(operation, first, buffer, count);
  }
  std::optional<std::uint64_t> bad;
};

// If the sector where a mark would be can't be read, an empty table is treated as though a member
// were there. A new label writes over that sector, after which partitions can be made.
TEST(CoreTables, AnUnreadableSectorMayHoldTheMarkOfAMember) {
  for (const Scheme left : {Scheme::mbr, Scheme::gpt}) {
    SCOPED_TRACE(left == Scheme::mbr ? "mbr" : "gpt");
    DiskWithBadSector disk(sectors);
    ASSERT_EQ(CoreBench({&disk}).label(left), 0u);
    putSuperblock(disk, "linux_raid_member");
    disk.bad = 8;
    CoreBench core({&disk});
    EXPECT_NE(core.create(4096, 100), 0u);
    for (const Scheme wanted : {Scheme::mbr, Scheme::gpt}) {
      // The labelling before removed the mark, so it is put back while the sector can still be
      // written, and then made unreadable again.
      putSuperblock(disk, "linux_raid_member");
      disk.bad = 8;
      EXPECT_EQ(core.label(wanted), 0u) << "this goes over it";
      EXPECT_EQ(core.create(4096, 100), 0u);
      EXPECT_EQ(outputOf("blkid -p -s TYPE -o value " + disk.path()), "");
    }
  }
  for (const std::string& table : {mbr, gpt}) {
    DiskWithBadSector disk(sectors);
    partition(disk, table);
    // The table has partitions this time, so the unreadable sector is no reason to refuse. On the
    // GPT disk it lies among the entries of the front copy, and the backup has to serve.
    disk.bad = 8;
    EXPECT_EQ(CoreBench({&disk}).create(170000, 100), 0u) << "partitions speak for the table";
  }
}

// A header that can't be read now might become readable later and bring the old GPT back. Clearing
// and labelling therefore write over the sector without having seen a header in it.
TEST(CoreTables, AGptIsGoneWhereItsHeaderCouldNotBeRead) {
  for (const std::uint64_t bad : {std::uint64_t{1}, sectors - 1}) {
    for (const bool isCleared : {false, true}) {
      SCOPED_TRACE(std::to_string(bad) + (isCleared ? " cleared" : " labelled"));
      DiskWithBadSector disk(sectors);
      partition(disk, gpt);
      disk.bad = bad;
      CoreBench core({&disk});
      EXPECT_EQ(isCleared ? core.clear() : core.label(Scheme::mbr), 0u);
      EXPECT_FALSE(disk.bad) << "it may be read again some day";
      EXPECT_FALSE(Format::Gpt::hasHeader(disk));
    }
  }
}

// If one header of the GPT can't be removed, nothing else may have changed yet. Failed writes
// aren't passed on to the image, so the empty list shows that the headers are tried before other
// sectors.
TEST(CoreTables, ADiskStaysAsItIsWhereAHeaderOfItsGptTakesNoWrite) {
  struct WornDisk : DiskImage {
    using DiskImage::DiskImage;
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      const bool isHit = operation == IoOp::Write && worn >= first && worn < first + count;
      return isHit ? Common::ErrorRecord::createSystemStatus(29) : DiskImage::io(operation, first, buffer, count);
    }
    // Starts one behind the last sector, so that the preparation can write everywhere.
    std::uint64_t worn = sectors;
  };
  for (const std::uint64_t worn : {std::uint64_t{1}, sectors - 1}) {
    SCOPED_TRACE(worn);
    WornDisk disk(sectors);
    partition(disk, gpt);
    disk.worn = worn;
    disk.forgetWrites();
    CoreBench core({&disk});
    EXPECT_NE(core.clear(), 0u);
    EXPECT_NE(core.label(Scheme::mbr), 0u);
    EXPECT_TRUE(disk.writes().empty());
  }
}

// Partitions in the table outweigh an old mark in sector 8, and changes are allowed while there
// are some. Once the last is removed, the mark decides again and a new partition is refused.
TEST(CoreTables, PartitionsThatAreNewerThanAMemberChangeAsEver) {
  // 16 entries of 128 bytes fill sectors 2 to 5, so the mark in sector 8 is outside this GPT.
  for (const std::string table : {"2048,8000", "label: gpt\ntable-length: 16\n2048,8000"}) {
    SCOPED_TRACE(table);
    DiskImage disk(sectors);
    disk.sfdisk(table);
    putSuperblock(disk, "linux_raid_member");
    // Without the front header the core depends on the backup, and mending the front copy must
    // spare the mark too.
    if (table.starts_with("label: gpt")) disk.setSector(1, std::vector<std::byte>(512));
    const std::vector<std::byte> superblock = disk.sector(8);
    CoreBench core({&disk});
    EXPECT_EQ(core.create(20000, 100), 0u);
    EXPECT_EQ(core.remove(2048), 0u);
    EXPECT_EQ(core.change(20000, Keys::size, 5000), 0u);
    EXPECT_EQ(core.partitions(), (Partitions{{20000, 5000}}));
    EXPECT_EQ(core.remove(20000), 0u);
    EXPECT_NE(core.create(20000, 100), 0u) << "nothing speaks for the table any more";
    EXPECT_EQ(disk.sector(8), superblock);
  }
}

// The boot sector of the file system resembles an MBR in its signature, but there is no table to
// add to. Clearing succeeds without a write, as there is no table to take off.
TEST(CoreTables, AFileSystemOverTheWholeDiskIsNoTable) {
  DiskImage disk(sectors);
  outputOf("mkfs.fat -I --mbr=n " + disk.path());
  CoreBench core({&disk});
  EXPECT_NE(core.create(2048, 100), 0u);
  EXPECT_EQ(core.clear(), 0u);
  EXPECT_TRUE(disk.writes().empty());
}

// sfdisk leaves much of the file system's boot sector in place when it writes a table there.
// Removing the last partition makes blkid see the file system again, and the core then refuses to
// create over it; a new label on the other hand has to end it.
TEST(CoreTables, AFileSystemUnderATableComesBackWithoutItAndGivesWayToANewOne) {
  const struct {
    std::string make, type;
  } cases[] = {{"mkfs.fat -I --mbr=n", "vfat"}, {"mkntfs -qQF", "ntfs"}, {"mkfs.exfat", "exfat"}};
  for (const auto& [make, type] : cases) {
    SCOPED_TRACE(make);
    DiskImage disk(sectors);
    outputOf(make + " " + disk.path());
    const std::vector<std::byte> fileSystem = disk.sector(0);
    disk.sfdisk("label: dos\nlabel-id: 0x12345678\n2048,8000");
    const std::vector<std::byte> table = disk.sector(0);

    EXPECT_EQ(CoreBench({&disk}).remove(2048), 0u);
    EXPECT_EQ(outputOf("blkid -p -s TYPE -o value " + disk.path()), type + "\n");
    EXPECT_NE(CoreBench({&disk}).create(4096, 100), 0u);

    // Brings the table with its partition back, so that the labelling is tried from the same state
    // as the removal.
    disk.setSector(0, table);
    CoreBench core({&disk});
    EXPECT_EQ(core.label(Scheme::mbr), 0u);
    EXPECT_EQ(core.create(4096, 100), 0u);
    EXPECT_THAT(dumpOf(disk), testing::AllOf(HasSubstr("0x12345678"), HasSubstr("start=        4096")));
    EXPECT_EQ(outputOf("blkid -p -s TYPE -o value " + disk.path()), "");
    // The labelling may change the bytes up to 61, where the file system describes itself, but has
    // to keep the boot code behind them.
    EXPECT_EQ(std::memcmp(&disk.sector(0)[62], &table[62], 440 - 62), 0) << "the computer may start by it";

    disk.setSector(0, table);
    // Now the sector looks like a file system and like GRUB's boot code at once.
    editTable(disk, 0, [](Format::MbrSector& sector) { std::memcpy(&sector.bootCode[384], "GRUB", 4); });
    CoreBench withGrub({&disk});
    EXPECT_EQ(withGrub.remove(2048), 0u);
    EXPECT_EQ(withGrub.label(Scheme::mbr), 0u);
    EXPECT_THAT(dumpOf(disk), HasSubstr("0x12345678")) << "it was that of a table";

    std::vector<std::byte> codeToItsEnd = fileSystem;
    // Sector 0 as the file system made it, with code that fills the rest up to byte 440.
    std::fill_n(&codeToItsEnd[384], 440 - 384, std::byte{0xB1});
    disk.setSector(0, codeToItsEnd);
    CoreBench withoutTable({&disk});
    EXPECT_EQ(withoutTable.label(Scheme::mbr), 0u);
    EXPECT_EQ(withoutTable.create(4096, 100), 0u);
    // Hiding fails where foreign bytes are in the way of the remembered type, so its success shows
    // that the labelling made room for it.
    EXPECT_EQ(withoutTable.change(4096, Keys::hiddenFlag, Mbr::Hidden), 0u);
  }
}

// Turns random bytes into stories of damage and changes; a story returns an empty text when it
// found no rule broken. The seed and the round in the message are enough to repeat a failure.
TEST(CoreTables, RandomChangesAndDamageBreakNoRule) {
  forEachSeed([](unsigned seed) {
    std::mt19937 random(seed);
    unsigned changes = 0;
    for (unsigned round = 0; round < 50; ++round) {
      std::vector<std::uint8_t> bytes(400);
      for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(random());
      TableStory story(bytes);
      // A failure ends the work for this seed.
      ASSERT_EQ(story.tell(), "") << "seed " << seed << ", round " << round;
      changes += story.changesDone;
    }
    // Guards against stories that are refused from the start: 50 rounds must make more than 10
    // changes each on average.
    EXPECT_GT(changes, 500u);
  });
}
