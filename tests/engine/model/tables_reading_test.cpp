// What the model makes of a disk, whatever stands in its first sector.
#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <random>

#include "engine/model/notify.h"
#include "engine/model/tables_support.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/table_errors.h"
#include "support/disk_group.h"

using Fdisk::Format::MbrSector;
using testing::ElementsAre;
using testing::Pair;

namespace {

// With sectors of 512 bytes a GPT leaves 34 to last - 33 = 131038 for partitions: its header and
// entries take 1 to 33, their backup the last 33.
constexpr std::uint64_t last = 131071;
using Areas = std::vector<std::pair<std::uint64_t, std::uint64_t>>;

void fill(DiskImage& image, std::uint64_t sector, unsigned char value) {
  image.setSector(sector, std::vector<std::byte>(image.sectorSize(), std::byte{value}));
}

// Changes sector 0 through a copy of its structure. Bytes behind the structure, as on larger
// sectors, are written back as they were.
void changeMbr(DiskImage& image, const std::function<void(MbrSector&)>& change) {
  std::vector<std::byte> bytes = image.sector(0);
  MbrSector sector;
  std::memcpy(&sector, bytes.data(), sizeof sector);
  change(sector);
  std::memcpy(bytes.data(), &sector, sizeof sector);
  image.setSector(0, bytes);
}

void putEntry(DiskImage& image, unsigned slot, std::uint8_t type, std::uint32_t start, std::uint32_t count) {
  changeMbr(image, [&](MbrSector& sector) {
    sector.entries[slot].type = type;
    sector.entries[slot].start = start;
    sector.entries[slot].count = count;
    // Needed after a fill, which has overwritten the boot signature too; without it the entry
    // wouldn't be looked at as part of an MBR.
    sector.bootSignature = MbrSector::goodSignature;
  });
}

}  // namespace

TEST(DiskLayouts, AreReadAsTheyAre) {
  const std::string gpt = "label: gpt\nstart=2048, size=20480\nstart=40960, size=20480";
  const std::string dos = "label: dos\nstart=2048, size=20480, type=83\nstart=40960, size=20480, type=7";
  const std::vector<ListedPartition> both = {{1, 2048, 20480}, {2, 40960, 20480}};
  // The one free area of a disk without partitions: 34 to 131038, which is 131005 sectors. It is
  // the same whether an MBR or a GPT is planned.
  const Areas whole = {{34, last - 33 - 34 + 1}};
  struct Case {
    const char* what;
    std::string script;
    std::function<void(DiskImage&)> change;
    std::uint32_t style, coveringType;
    TableOrigin origin;
    std::vector<ListedPartition> partitions;
    Areas free;
  };
  const auto nothing = [](DiskImage&) {};
  const auto wipeStart = [](DiskImage& image) { fill(image, 0, 0); };
  // The first partition ends before 22528 and the second begins at 40960, which leaves 18432
  // sectors between them. Behind the second, from 61440 on, an MBR has 69632 free sectors and a
  // GPT 33 fewer. In the copied MBR, the entry of 900000 sectors from 65536 on is cut to the 65536
  // that the disk has left.
  const Case cases[] = {
      {"an MBR", dos, nothing, layoutMbr, 0, TableOrigin::disk, both, {{22528, 18432}, {61440, last - 61439}}},
      {"a GPT", gpt, nothing, layoutGpt, 0, TableOrigin::disk, both, {{22528, 18432}, {61440, last - 33 - 61439}}},
      {"a GPT without its primary header, which no system reads",
       gpt,
       [](DiskImage& image) { fill(image, 1, 0); },
       layoutGpt,
       0,
       TableOrigin::planned,
       {},
       whole},
      {"a dynamic disk",
       dos,
       [](DiskImage& image) { putEntry(image, 0, 0x42, 63, last - 63); },
       layoutUnsupported,
       0x42,
       TableOrigin::disk,
       {},
       {}},
      {"a dynamic disk with a GPT",
       "label: gpt\nstart=2048, size=20480, type=AF9B60A0-1431-4F62-BC68-3311714A69AD",
       nothing,
       layoutUnsupported,
       0x42,
       TableOrigin::disk,
       {},
       {}},
      {"an MBR copied from a larger disk",
       dos,
       [](DiskImage& image) { putEntry(image, 2, 0x83, 65536, 900000); },
       layoutMbr,
       0,
       TableOrigin::disk,
       {{1, 2048, 20480}, {2, 40960, 20480}, {3, 65536, last + 1 - 65536}},
       {{22528, 18432}, {61440, 4096}}},
      {"a GPT that sector 0 doesn't name any more", gpt, wipeStart, layoutGpt, 0, TableOrigin::planned, {}, whole},
      {"an MBR that was wiped", dos, wipeStart, layoutMbr, 0, TableOrigin::planned, {}, whole},
      {"an emptied MBR", "label: dos", nothing, layoutMbr, 0, TableOrigin::planned, {}, whole},
      {"a protective MBR whose GPT is lost",
       "label: gpt",
       [](DiskImage& image) { fill(image, 1, 0), fill(image, last, 0); },
       layoutGpt,
       0,
       TableOrigin::planned,
       {},
       whole},
      {"text where a table has its entries",
       "label: dos",
       [](DiskImage& image) {
         // Each entry is now made of letters. The next line adds a good boot signature, which
         // alone must not turn the text into a table.
         fill(image, 0, 'D');
         putEntry(image, 3, 'T', 1, 1);
       },
       layoutMbr,
       0,
       TableOrigin::planned,
       {},
       whole}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage image(last + 1);
    image.sfdisk(c.script);
    c.change(image);
    TableDisk disk(image);
    EXPECT_TRUE(disk.error.ok());
    EXPECT_EQ(disk.disk.getLayoutStyle(), c.style);
    EXPECT_EQ(disk.disk.getCoveringType(), c.coveringType);
    EXPECT_EQ(disk.disk.getLayout().state.origin, c.origin);
    EXPECT_EQ(disk.partitions(), c.partitions);
    EXPECT_EQ(disk.freeAreas(), c.free);
    EXPECT_TRUE(image.writes().empty()) << "reading writes nothing";
    for (const holder* item = disk.disk.holders.head; item; item = item->link.next) {
      if (!item->isFreeSpace()) continue;
      // While the table is only planned, its kind can still change, so the area may be used up to
      // the disk's very last sector. With a table on the disk, the area's own end counts.
      EXPECT_EQ(getLastSectorFor(*item), c.origin == TableOrigin::planned ? last : item->first + item->count - 1);
    }
  }
}

TEST(DiskLayouts, ADynamicDiskWithoutItsFirstGptIsOneWhileItsDatabaseIsThere) {
  DynamicDisks group;
  DiskImage& disk = group.image(group.add(true, last + 1));
  group.makeGroup();
  changeMbr(disk, [](MbrSector& sector) { sector.entries[0].count = UINT32_MAX; });  // as Windows does
  // Clears the first GPT's header and entries. Its copy at the end stays.
  for (std::uint64_t sector = 1; sector < 34; ++sector) fill(disk, sector, 0);
  EXPECT_EQ(TableDisk(disk).disk.getLayoutStyle(), layoutUnsupported);
  // These sectors hold contents of the database. Losing them damages it, but the disk must still
  // count as dynamic.
  for (const std::uint64_t contents : {35, 36, 2079, 2080}) fill(disk, contents, 0);
  EXPECT_EQ(TableDisk(disk).disk.getLayoutStyle(), layoutUnsupported) << "the database is damaged";
  // With both heads overwritten nothing marks the database any more, and the disk is read as a
  // plain GPT disk.
  for (const std::uint64_t head : {1890, 2081}) fill(disk, head, 0xF5);
  EXPECT_EQ(TableDisk(disk).disk.getLayoutStyle(), layoutGpt) << "something else has taken its place";

  MemoryDisk failing(last + 1);
  ASSERT_TRUE(disk.readExactly(0, failing.bytes().data(), last + 1).ok());
  // Covers the first GPT and both heads of the database. The copied image has other data in the
  // heads by now, but a reader that gets errors can't know that and has to assume the database.
  for (std::uint64_t sector = 1; sector < 2082; ++sector) failing.unreadable.insert(sector);
  TestModel model({&failing});
  for (const char* what : {"named by sector 0", "by the second copy alone"}) {
    EXPECT_TRUE(readDiskLayout(model.disk(1), true).ok());
    EXPECT_EQ(model.disk(1).getLayoutStyle(), layoutUnsupported) << "it may still be there, " << what;
    // Takes away the protective MBR for the second round, in which only the GPT's copy at the end
    // tells what the disk was.
    std::ranges::fill_n(failing.bytes().data(), 512, std::byte{0});
  }
}

TEST(DiskLayouts, AFileSystemMayFillTheDisk) {
  DiskImage image(last + 1);
  outputOf("mkfs.vfat -F 32 -I " + image.path());
  TableDisk disk(image);
  // The hook says yes to any disk. With it, the read below takes the whole disk as one partition
  // and leaves no free area.
  setDiskPredicateHook([](stddisk&) { return true; });
  disk.read();
  EXPECT_EQ(disk.disk.getLayoutStyle(), layoutRaw);
  EXPECT_EQ(disk.partitions().size(), 1u);
  EXPECT_TRUE(disk.freeAreas().empty());

  // Clears only the first sector, so the rest of the file system is still there when the empty MBR
  // is written.
  fill(image, 0, 0);
  image.sfdisk("label: dos");
  disk.read();
  EXPECT_EQ(disk.disk.getLayoutStyle(), layoutMbr) << "what is left of it doesn't hide the disk";
}

TEST(DiskLayouts, AnUnreadableFirstSectorCountsAsEmptyUntilItIsWritten) {
  MemoryDisk medium(1 << 16);
  for (std::uint64_t sector = 0; sector < 8; ++sector) medium.unreadable.insert(sector);
  TestModel model({&medium});
  stddisk& disk = model.disk(1);
  EXPECT_TRUE(readDiskLayout(disk, true).ok());
  // At most one failed read for each of the eight bad sectors. Reading again must add none, so the
  // model has to remember what failed.
  const std::uint64_t tries = medium.failedReads;
  EXPECT_LE(tries, 8u);
  EXPECT_TRUE(readDiskAgain(disk, true).ok());
  EXPECT_EQ(medium.failedReads, tries) << "each wears the disk, and may take half a minute";
  rescanDisk(disk);
  // From here on sector 0 can be read, though the model took it for empty. It may hold a table
  // after all, so the creation has to refuse before its first write.
  medium.unreadable.clear();
  CreateRequest request;
  request.primary = true;
  request.mbrType = 0x83;
  Common::Error reason;
  EXPECT_FALSE(createPartitionFromRequest(2048, 2048, 8192, disk, request, true, &reason));
  EXPECT_EQ(reason.code(), Fdisk::ErrorCode::startReadableAgain);
  EXPECT_EQ(medium.writes, 0u);

  // Now no sector answers, unlike before, when only the first eight failed. That is an error and
  // not an empty disk, and the model keeps no holders for it.
  for (std::uint64_t sector = 0; sector <= medium.lastSector(); ++sector) medium.unreadable.insert(sector);
  EXPECT_TRUE(readDiskLayout(disk, true).failed()) << "the disk doesn't answer at all";
  EXPECT_EQ(disk.getRootHolder(), nullptr);
}

/// It is pulled out after so many reads.
class LeavingDisk : public MemoryDisk {
 public:
  using MemoryDisk::MemoryDisk;
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (operation != IoOp::Read) return MemoryDisk::io(operation, first, buffer, count);
    // Counts calls, not sectors. A call that is still allowed may fail all the same if its sector
    // is in the unreadable set.
    return readsLeft == 0 ? Common::ErrorRecord::createSystemStatus(23)
                          : (--readsLeft, MemoryDisk::io(operation, first, buffer, count));
  }
  std::uint64_t readsLeft = ~std::uint64_t{0};
};

TEST(DiskLayouts, ADiskThatIsPulledOutMeanwhileIsNoEmptyOne) {
  LeavingDisk medium(1 << 16);
  TestModel model({&medium});
  medium.unreadable.insert(0);
  medium.readsLeft = 3;  // the first sector, another one and the first one again
  // A bad first sector alone would count as empty. Here the disk stops answering after it has been
  // tried, and the reader must notice that instead of offering an empty disk.
  EXPECT_TRUE(readDiskLayout(model.disk(1), true).failed());
}

/// It gives a bad sector a new place when that is written.
class MendingDisk : public MemoryDisk {
 public:
  using MemoryDisk::MemoryDisk;
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // True for a write that begins in the first eight sectors and ends before the eighth is full:
    // sector 0 alone is a part, sectors 0 to 7 are not. Such a write is refused as long as any
    // sector is bad.
    const bool isPart = operation == IoOp::Write && takesNoPart && first < 8 && first + count < 8;
    if (isPart && !unreadable.empty()) return Common::ErrorRecord::createSystemStatus(23);
    // Each written sector leaves the set, so what remains in it afterwards was never written.
    for (std::uint64_t i = 0; operation == IoOp::Write && i < count; ++i) unreadable.erase(first + i);
    return MemoryDisk::io(operation, first, buffer, count);
  }
  bool takesNoPart = false;  // of a bad physical sector
};

TEST(DiskLayouts, NoMoreThanThePhysicalSectorIsWrittenWithABadFirstOne) {
  // Sector 0 is written with the rest of its physical sector if that is bad as a whole. With {1,
  // 4096} it lies one sector into the physical one, which therefore ends with sector 6. If only 0
  // to 2 of eight are bad, the others can be read, and 0 is written alone. A reported 65536
  // doesn't extend the write beyond sector 7, and a senseless report still leaves sector 0
  // writable.
  const struct {
    std::uint32_t sectorSize;
    PhysicalSectors physical;
    std::set<std::uint64_t> bad, stillBad;
    bool isGpt = false;  // which needs them all, so that it doesn't matter what the disk tells
  } cases[] = {
      {512, {0, 512}, {0, 1, 2, 3, 4, 5, 6, 7}, {1, 2, 3, 4, 5, 6, 7}},
      {512, {0, 512}, {0, 1, 2, 3, 4, 5, 6, 7}, {}, true},
      {512, {0, 4096}, {0, 1, 2, 3, 4, 5, 6, 7}, {}},
      {512, {1, 4096}, {0, 1, 2, 3, 4, 5, 6}, {}},
      {512, {0, 4096}, {0, 1, 2}, {1, 2}},
      {512, {0, 65536}, {0, 1, 2, 3, 4, 5, 6, 7, 8}, {8}},
      {512, {9, UINT32_MAX}, {0}, {}},
      {4096, {0, 512}, {0, 1}, {1}},
  };
  for (const auto& [sectorSize, physical, bad, stillBad, isGpt] : cases) {
    SCOPED_TRACE(std::to_string(sectorSize) + " on " + std::to_string(physical.size));
    // One mebibyte in sectors: 2048 of 512 bytes or 256 of 4096.
    const std::uint64_t mebibyte = (1 << 20) / sectorSize;
    MendingDisk medium(32 * mebibyte, sectorSize);
    // Written while the medium is still good; the bad sectors are set only afterwards, as a write
    // would mend them.
    ASSERT_TRUE(!isGpt || Fdisk::Format::Gpt::create(medium, Common::Guid{1})->write(medium).ok());
    medium.unreadable = bad;
    medium.takesNoPart = isGpt;
    TestModel model({&medium});
    stddisk& disk = model.disk(1);
    disk.reportedPhysical = physical;
    EXPECT_TRUE(readDiskLayout(disk, true).ok());
    rescanDisk(disk);
    CreateRequest request;
    request.primary = true;
    request.mbrType = 0x83;
    EXPECT_TRUE(createPartitionFromRequest(mebibyte, mebibyte, 4 * mebibyte, disk, request, true));
    // Tells what the creation wrote: a sector missing here was written, one still in the set was
    // spared.
    EXPECT_EQ(medium.unreadable, stillBad);
  }
}

TEST(DiskLayouts, FreeAreasEndAtTheExtendedPartition) {
  DiskImage image(last + 1);
  image.sfdisk(
      "label: dos\nstart=2048, size=8192, type=83\nstart=20480, size=61440, type=5\nstart=24576, size=8192, type=83\n"
      "start=34816, size=8192, type=83\nstart=49152, size=8192, type=83");
  TableDisk disk(image);
  // The logical partitions at 34816 and 49152 have their tables 2048 sectors ahead, at 32768 and
  // 47104. The first of these follows the partition before it directly, so nothing is free there,
  // and the area from 43008 on ends at the second.
  EXPECT_THAT(disk.freeAreas(), ElementsAre(Pair(10240, 10240),  // up to the extended partition
                                            Pair(20481, 4095),   // behind its first table
                                            Pair(43008, 4096),   // up to the next table
                                            Pair(57344, 24576),  // up to the extended partition's end
                                            Pair(81920, last - 81919)))
      << "2048 sectors in front of the second partition hold its table and no other partition";
}

TEST(DiskLayouts, HostileTablesEndInFewerPartitions) {
  DiskImage image(last + 1);
  image.sfdisk(
      "label: dos\nstart=2048, size=2048, type=83\nstart=8192, size=80000, type=5\nstart=10240, size=8192, type=83\n"
      "start=20480, size=8192, type=83\nstart=30720, size=8192, type=83");
  // The MBR, the start of the extended partition, and the tables 2048 sectors in front of the
  // logical partitions at 20480 and 30720.
  const std::vector<std::uint64_t> tables = {0, 8192, 18432, 28672};
  // Each round starts from these copies, so that damage doesn't pile up until nothing is left to
  // read.
  std::vector<std::vector<std::byte>> good;
  for (const std::uint64_t table : tables) good.push_back(image.sector(table));
  TableDisk disk(image);
  // A fixed seed gives the same tables in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // Sizes and places from the layout, the disk's end and the sector behind it, and the largest
  // signed and unsigned values, with which start plus count overflows 32 bits.
  const std::uint32_t limits[] = {0, 1, 2047, 8192, 10240, 18432, 80000, last, last + 1, 0x7FFFFFFF, 0xFFFFFFFF};
  const auto pick = [&](auto& from) { return from[random() % std::size(from)]; };
  const auto start = std::chrono::steady_clock::now();
  for (int round = 0; round < 2000; ++round) {
    for (unsigned i = 0; i < tables.size(); ++i) {
      std::vector<std::byte> bytes = good[i];
      MbrSector sector;
      std::memcpy(&sector, bytes.data(), sizeof sector);
      for (auto& entry : sector.entries) {
        if (random() % 3 == 0) entry.start = pick(limits);
        if (random() % 3 == 0) entry.count = pick(limits);
        // 0x05 and 0x0F link to further tables. Together with a changed start they can form loops:
        // in the table at 8192, such an entry with start 0 leads back to 8192.
        if (random() % 4 == 0) entry.type = std::array<std::uint8_t, 5>{0x05, 0x0F, 0x83, 0x00, 0xEE}[random() % 5];
      }
      std::memcpy(bytes.data(), &sector, sizeof sector);
      image.setSector(tables[i], bytes);
    }
    disk.read();
    EXPECT_LE(disk.partitions().size(), 16u);
    for (const ListedPartition& partition : disk.partitions()) {
      // Has to hold before the next check, where last + 1 - first would otherwise wrap round to a
      // huge number and let any count pass.
      ASSERT_LE(partition.first, last);
      ASSERT_LE(partition.count, last + 1 - partition.first);
    }
    // What can be changed there must not break the model, either.
    const bool isDirect = round % 4 == 0;
    // Even rounds ask for a logical partition with its table at 59392, odd ones for a primary.
    // Either may be refused; what matters is that the model survives.
    disk.create(61440, round % 2 ? 61440 : 59392, 2048, isDirect);
    if (holder* first = disk.find(10240)) std::ignore = first->removeSelf(isDirect);
    // Looked up anew, since the removal above may have changed the holders.
    if (holder* other = disk.find(20480)) std::ignore = other->moveEntry(round % 5, isDirect);
  }
  // Catches a walk through the tables that does end, but only after far too many steps.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
}

TEST(DiskLayouts, HostileGptEntriesDoNoHarm) {
  using namespace Fdisk;
  DiskImage image(last + 1);
  image.sfdisk("label: gpt\nstart=2048, size=20480");
  TableDisk disk(image);
  std::mt19937 random(1);
  // First and last are picked independently, so an entry may end before it begins. From 0 to the
  // largest value, last - first + 1 even wraps round to 0.
  const std::uint64_t limits[] = {
      0, 1, 34, 2048, 40960, last - 33, last, last + 1, ~std::uint64_t{0} >> 1, ~std::uint64_t{0}};
  for (int round = 0; round < 300; ++round) {
    std::optional<Format::Gpt> gpt = Format::Gpt::read(image);
    ASSERT_TRUE(gpt.has_value());
    for (std::uint32_t slot = 0; slot < 128; ++slot) {
      Format::GptEntry entry = gpt->entry(0);
      entry.first = limits[random() % std::size(limits)];
      entry.last = limits[random() % std::size(limits)];
      gpt->setEntry(slot, random() % 8 == 0 ? entry : Format::GptEntry{});
    }
    // Writing through the format's own code keeps the table one that is accepted as a GPT, so that
    // the bad entries do reach the model.
    ASSERT_TRUE(gpt->write(image).ok());
    disk.read();
    for (const ListedPartition& partition : disk.partitions()) {
      ASSERT_LE(partition.first, last);
      ASSERT_LE(partition.count, last + 1 - partition.first);
    }
    // In every fourth round the changes go to the disk, and the next round begins by reading the
    // GPT that they left.
    disk.create(61440, 61440, 2048, round % 4 == 0);
    if (holder* first = disk.find(2048)) std::ignore = first->removeSelf(round % 4 == 0);
  }
}
