// Properties of partitions as they lie in tables, and changes that can't be written.
#include <gmock/gmock.h>

#include "engine/model/tables_support.h"
#include "fdisk/gpt_types.h"
#include "fdisk/table_errors.h"

namespace {

constexpr std::uint64_t last = 131071;
// Both scripts have an active partition at 2048 and one that isn't active at 8192. In dos an
// extended partition covers 16384 to 56383, and slot 4 is free.
const std::string dos =
    "label: dos\n1: start=2048, size=2048, type=83, bootable\n2: start=8192, size=2048, type=7\n"
    "3: start=16384, size=40000, type=5\n5: start=20480, size=2048, type=83";
const std::string gpt =
    "label: gpt\n1: start=2048, size=2048, attrs=\"LegacyBIOSBootable\"\n"
    "2: start=8192, size=2048, type=EBD0A0A2-B9E5-4433-87C0-68B6B72699C7";

std::string lineOf(const DiskImage& image, unsigned number) {
  const std::string dump = outputOf("sfdisk --dump " + image.path());
  // The blank keeps 1 from matching 10; a number that isn't there gives an empty line, in which no
  // expected text is found.
  const std::size_t start = dump.find(image.path() + std::to_string(number) + " ");
  return start == dump.npos ? "" : dump.substr(start, dump.find('\n', start) - start);
}

}  // namespace

// Each change is made twice: without direct it stays in the model and the image sees no write,
// then with direct it must show in sfdisk's dump and be the same after a new read.
TEST(TableChanges, ReachTheDiskOnlyWhenTheyAreDirect) {
  struct Case {
    const char* what;
    std::string script;
    std::uint64_t partition;
    std::function<Common::Error(holder&, bool)> change;
    unsigned number;       // afterwards
    const char* expected;  // in its line of the dump
  };
  const auto activate = [](holder& item, bool direct) { return item.makeActive(direct); };
  // Slots count from 0, so 3 is partition number 4.
  const auto moveToFourth = [](holder& item, bool direct) { return item.moveEntry(3, direct); };
  const auto hide = [](holder& item, bool direct) { return item.setHiddenValue(1, direct); };
  const auto makeSwap = [](holder& item, bool direct) {
    // Takes the type for both kinds of table; the cases expect 82 in an MBR and the GUID's type in
    // a GPT.
    return item.setPartitionType(Fdisk::GptType::linuxSwap, 0x82, direct);
  };
  const auto rename = [](holder& item, bool direct) {
    return static_cast<TablePartitionHolder&>(item).setGuid(
        Fdisk::GptType::guid("01234567-89AB-4CDE-8F01-23456789ABCD"), direct);
  };
  // The blanks in the start values are sfdisk's: it pads the sector to 12 places.
  const Case cases[] = {
      {"its old GUID in a GPT", gpt, 8192, rename, 2, "uuid=01234567-89AB-4CDE-8F01-23456789ABCD"},
      {"active in an MBR", dos, 8192, activate, 2, "bootable"},
      {"active in a GPT", gpt, 8192, activate, 2, "LegacyBIOSBootable"},
      {"another slot of an MBR", dos, 8192, moveToFourth, 4, "start=        8192"},
      {"another slot of a GPT", gpt, 8192, moveToFourth, 4, "start=        8192"},
      {"hidden in an MBR", dos, 8192, hide, 2, "type=17"},
      {"hidden in a GPT", gpt, 8192, hide, 2, "GUID:62"},
      {"another type in an MBR", dos, 8192, makeSwap, 2, "type=82"},
      {"another type of a logical partition", dos, 20480, makeSwap, 5, "type=82"},
      {"another type in a GPT", gpt, 8192, makeSwap, 2, "type=0657FD6D-A4AB-43C4-84E5-0933C84B4F4F"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    DiskImage image(last + 1);
    image.sfdisk(c.script);
    TableDisk disk(image);
    EXPECT_TRUE(disk.find(2048)->isActive());
    ASSERT_TRUE(c.change(*disk.find(c.partition), false).ok());
    EXPECT_TRUE(image.writes().empty());
    // Drops the unwritten change, so that the second one starts from what the image holds.
    disk.read();
    ASSERT_TRUE(c.change(*disk.find(c.partition), true).ok());
    EXPECT_THAT(lineOf(image, c.number), testing::HasSubstr(c.expected));
    EXPECT_EQ(complaintsAbout(image), "");
    const holder& changed = *disk.find(c.partition);
    const auto state = [](const holder& item) {
      return std::tuple(item.isActive(), item.getNumber(0), item.getEntryValue(), item.getTypeByte());
    };
    const auto before = state(changed);
    disk.read();
    EXPECT_EQ(state(*disk.find(c.partition)), before);
    // makeActive takes the mark from 2048 and gives it to 8192; the other changes leave it where
    // it was.
    EXPECT_NE(disk.find(2048)->isActive(), disk.find(8192)->isActive()) << "one partition is active";
  }
}

TEST(TableChanges, AreRefusedWhereTheyWouldBreakSomething) {
  DiskImage image(last + 1);
  image.sfdisk(dos);
  std::vector<std::byte> grub = image.sector(0);
  // Fills bytes 426 to 439, the last ones of the boot code before the disk signature at 440.
  std::fill_n(grub.begin() + 426, 14, std::byte{0xAC});
  image.setSector(0, grub);
  TableDisk disk(image);
  using namespace Fdisk::ErrorCode;
  EXPECT_EQ(disk.find(2048)->setHiddenValue(1, false).code(), mbrHiddenTypeRefused) << "GRUB's code stands there";
  // Slot 1 belongs to the partition at 8192; a move doesn't swap entries.
  EXPECT_EQ(disk.find(2048)->moveEntry(1, true).code(), mbrTableFull);
  EXPECT_TRUE(disk.find(20480)->moveEntry(3, true).failed()) << "a logical partition has its number from the chain";
  EXPECT_TRUE(disk.find(2048)->setPartitionType({}, 0x05, true).failed());
  // 9000 lies within the partition from 8192 to 10239. The create after it would need sectors up
  // to 131170, past the last one, 131071.
  EXPECT_EQ(disk.create(9000, 9000, 2048), nullptr);
  EXPECT_EQ(disk.error.code(), placeTaken);
  EXPECT_EQ(disk.create(last - 100, last - 100, 200), nullptr);
  // Takes the last free slot without a write, which leaves none for the one at 65536.
  EXPECT_NE(disk.create(61440, 61440, 2048, false), nullptr);
  EXPECT_EQ(disk.create(65536, 65536, 2048, false), nullptr);
  EXPECT_EQ(disk.error.code(), mbrTableFull);
  EXPECT_TRUE(image.writes().empty());
}

TEST(TableChanges, AFailedWriteIsReportedAndTheDiskReadAgain) {
  for (const std::string& script : {dos, gpt}) {
    SCOPED_TRACE(script);
    DiskImage image(last + 1);
    image.sfdisk(script);
    MemoryDisk medium(last + 1);
    for (std::uint64_t sector = 0; sector <= last; ++sector) {
      // The tables lie in these two ranges: the chain's in the first, and the second copy of a GPT
      // in the last 64 sectors.
      if (sector < 32768 || sector > last - 64) std::ranges::copy(image.sector(sector), medium.sector(sector).begin());
    }
    TestModel model({&medium});
    stddisk& disk = model.disk(1);
    const auto partitions = [&] {
      std::vector<std::pair<std::uint64_t, std::uint32_t>> found;
      for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
        if (walk.current()->isPartition()) found.emplace_back(walk.current()->first, walk.current()->getId());
      }
      return found;
    };
    const auto before = partitions();
    ASSERT_GE(before.size(), 2u);
    CreateRequest request;
    request.primary = true;
    request.mbrType = 0x83;
    Common::Error reason;
    medium.writesLeft = 0;
    EXPECT_EQ(createPartitionFromRequest(61440, 61440, 2048, disk, request, true, &reason), nullptr);
    EXPECT_TRUE(reason.failed());
    // The ids are compared too, so after the failure the same partitions must have the ids they
    // had.
    EXPECT_EQ(partitions(), before);
    EXPECT_TRUE(findHolderById(before[0].second)->removeSelf(removeWritesTable).failed());
    EXPECT_EQ(partitions().size(), before.size());
    medium.writesLeft = 100;
    EXPECT_TRUE(createPartitionFromRequest(61440, 61440, 2048, disk, request, true, &reason));
  }
}

TEST(TableChanges, AGptThatCameWithASmallImageGrowsForLostPartitions) {
  constexpr std::uint64_t smallSize = 16384, size = 131072, lost = 65536;
  DiskImage written(smallSize), image(size);
  written.sfdisk("label: gpt\nstart=2048, size=2048");
  // The second copy of the GPT now lies at the end of the first 16384 sectors, not at the end of
  // the image.
  image.put(written, 0);
  TableDisk disk(image);
  image.forgetWrites();
  ASSERT_TRUE(disk.create(lost, lost, 4096));
  const std::vector<ListedPartition> before = {{1, 2048, 2048}}, after = {{1, 2048, 2048}, {2, lost, 4096}};
  EXPECT_EQ(listPartitions(image), after);
  EXPECT_EQ(complaintsAbout(image), "");
  // Each cut stands for a crash between two writes: the disk must show the old list or the new
  // one, nothing between.
  for (std::size_t done = 0; done < image.writes().size(); ++done) {
    image.cutAfter(done);
    disk.read();
    EXPECT_TRUE(disk.partitions() == before || disk.partitions() == after) << done;
  }

  image.cutAfter(0);
  const std::vector<std::byte> data(512, std::byte{7});
  // The last 33 sectors, where the second copy would go (32 of entries and a header), are filled
  // with data, and the lost partition reaches to the very end.
  for (std::uint64_t sector = size - 33; sector < size; ++sector) image.setSector(sector, data);
  image.forgetWrites();
  disk.read();
  ASSERT_TRUE(disk.create(lost, lost, size - lost));
  disk.read();
  EXPECT_EQ(disk.partitions(), (std::vector<ListedPartition>{{1, 2048, 2048}, {2, lost, size - lost}}));
  EXPECT_LT(std::ranges::max(image.writes(), {}, &DiskImage::Write::sector).sector, smallSize)
      << "the file system that ends there is whole";
  ASSERT_TRUE(disk.create(20480, 20480, 2048)) << "the next change finds both copies";
  EXPECT_EQ(listPartitions(image).size(), 3u);
  // Holds the writes of both changes. Until three are done the small table may still be in force;
  // from then on at least two partitions must stay visible.
  const std::vector<DiskImage::Write> writes = image.writes();
  for (std::size_t done = 0; done <= writes.size(); ++done) {
    image.cutAfter(done);
    disk.read();
    EXPECT_GE(disk.partitions().size(), done < 3 ? 1u : 2u) << done;
  }
}

TEST(TableChanges, ARemovedPartitionLeavesARecord) {
  DiskImage image(last + 1);
  image.sfdisk(dos);
  TableDisk disk(image);
  holder& partition = *disk.find(20480);
  const std::uint32_t id = partition.getId();
  partition.setSecondId(77);
  RemovedHolderRecord record;
  // Without removeWritesTable the removal stays in the model.
  ASSERT_TRUE(partition.removeSelf(0, &record).ok());
  EXPECT_EQ(std::tuple(record.id, record.secondId, record.first, record.count), std::tuple(id, 77u, 20480u, 2048u));
  EXPECT_EQ(disk.find(20480), nullptr);
  EXPECT_TRUE(image.writes().empty());
}
