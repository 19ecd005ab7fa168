// Disks that lost their table: which kind the new one gets, what it takes over, and when it is written.
#include <gmock/gmock.h>

#include "engine/model/tables_support.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/gpt_types.h"

namespace {

// The last sector's number. The images have last + 1 = 131072 sectors, which makes 64 MiB with 512
// bytes in a sector and 512 MiB with 4096.
constexpr std::uint64_t last = 131071;

// The members are passed to create() in this order. On an MBR, a find whose tableStart lies before
// its start becomes a logical partition, as with 51200 and 53248; with both equal it takes an
// entry of sector 0.
struct Found {
  std::uint64_t start, tableStart, count;
};

/// What the engine does: the queue is replayed in the model first, then on the disk. Both begin with the saved layout.
void recover(TableDisk& disk, const std::vector<Found>& finds) {
  // Has to come before the loop, as both rounds go back to this state.
  saveAllDiskLayouts();
  for (const bool direct : {false, true}) {
    revertAllDiskLayouts();
    // In the second round this also shows that the replay in the model left the disk as it was.
    EXPECT_TRUE(isSavedLayoutOnDisk(disk.disk));
    std::map<std::uint64_t, const holder*> created;
    for (const Found& found : finds) {
      created[found.start] = disk.create(found.start, found.tableStart, found.count, direct);
      EXPECT_TRUE(created[found.start]) << found.start << (direct ? " on the disk" : " in the model");
    }
    // Checked only after the last find, because a later one can change the kind of table: the
    // fifth partition calls for a GPT, yet the pointers handed out for the first four must stay
    // good.
    for (const auto& [start, partition] : created)
      EXPECT_EQ(disk.find(start), partition) << "no other kind of table moves it";
  }
}

// An MBR's boot code is its first 440 bytes. The disk signature and the entries come behind it,
// and those a new table may change.
std::vector<std::byte> bootCodeOf(const DiskImage& image) {
  std::vector<std::byte> code = image.sector(0);
  code.resize(440);
  return code;
}

}  // namespace

TEST(NewTables, SuitWhatIsPutOnThem) {
  // toTheEnd covers 61440 to 131071 and so includes the last sector, where a GPT keeps its backup
  // header. Both logical finds have their table some way in front of them.
  const Found a = {2048, 2048, 8192}, b = {12288, 12288, 8192}, c = {22528, 22528, 8192}, d = {32768, 32768, 8192},
              e = {43008, 43008, 8192}, toTheEnd = {61440, 61440, last + 1 - 61440}, logical = {53248, 51200, 8192},
              secondLogical = {63488, 62000, 8192};
  struct Case {
    const char* what;
    std::string lost;  // parted's commands for the table that was wiped; empty: none was there
    std::vector<Found> finds;
    std::uint32_t style;
    std::vector<ListedPartition> after;
  };
  // Numbers follow the order of the finds, not their place: d comes first and gets 1, though it
  // begins at 32768. Five primary finds are more than an MBR's four entries hold, while logical
  // ones count from 5 and stay on an MBR. Where a GPT was lost, its partition at 100000 keeps
  // number 1, so the find becomes 2.
  const Case cases[] = {
      {"four partitions",
       "",
       {d, a, c, b},
       layoutMbr,
       {{1, 32768, 8192}, {2, 2048, 8192}, {3, 22528, 8192}, {4, 12288, 8192}}},
      {"five",
       "",
       {a, b, c, d, e},
       layoutGpt,
       {{1, 2048, 8192}, {2, 12288, 8192}, {3, 22528, 8192}, {4, 32768, 8192}, {5, 43008, 8192}}},
      {"logical ones",
       "",
       {a, logical, secondLogical},
       layoutMbr,
       {{1, 2048, 8192}, {5, 53248, 8192}, {6, 63488, 8192}}},
      {"a GPT was there", "mklabel gpt mkpart x 100000 102047", {a}, layoutGpt, {{1, 100000, 2048}, {2, 2048, 8192}}},
      {"a file system over the GPT's backup",
       "mklabel gpt",
       {a, toTheEnd},
       layoutMbr,
       {{1, 2048, 8192}, {2, 61440, last + 1 - 61440}}},
  };
  const std::vector<std::byte> bootCode(440, std::byte{0xA7});
  for (const std::uint32_t sectorSize : {512, 4096}) {
    for (const Case& table : cases) {
      SCOPED_TRACE(table.what + (" on sectors of " + std::to_string(sectorSize)));
      DiskImage image(last + 1, sectorSize);
      if (!table.lost.empty()) image.parted(table.lost);
      std::vector<std::byte> sector(sectorSize);
      std::ranges::copy(bootCode, sector.begin());
      // Replaces the whole first sector. Behind the boot code it is zero, so the entries and the
      // boot signature are gone, while a GPT's header in sector 1 and its backup are still there.
      image.setSector(0, sector);
      TableDisk disk(image);
      recover(disk, table.finds);
      EXPECT_EQ(disk.disk.getLayoutStyle(), table.style);
      EXPECT_EQ(listDataPartitions(image), table.after);
      EXPECT_EQ(complaintsAbout(image), "");
      EXPECT_EQ(bootCodeOf(image), bootCode);
      EXPECT_EQ(disk.disk.getSignature() != 0, table.style == layoutMbr);
      if (table.style == layoutMbr) {
        // Asked of each MBR case, not just the one whose partition reaches that far: a backup
        // header left by an old GPT isn't cleared, either.
        for (const DiskImage::Write& write : image.writes())
          EXPECT_NE(write.sector, last) << "a file system lies there";
      }
      // Until here the model knew the partitions from creating them; now they must come out of the
      // written sectors.
      disk.read();
      EXPECT_EQ(disk.partitions(), table.after);
    }
  }
}

TEST(NewTables, TakeTheSignatureThatTheirCallerGives) {
  constexpr std::uint32_t old = 0x11111111, other = 0x22222222;
  // A signature that is given replaces the old one. With 0 the disk keeps the 0x11111111 that it
  // has.
  for (const auto& [given, written] : {std::pair(other, other), std::pair(0u, old)}) {
    DiskImage image(last + 1);
    image.sfdisk("label: dos\nlabel-id: 0x11111111\n2048,8192\n");
    TableDisk disk(image);
    auto saved = std::make_unique<SavedLayout>();
    saved->signature = given;
    EXPECT_TRUE(initialiseDiskLayout(layoutMbr, disk.disk, std::move(saved), newLayoutMarksChanged).ok());
    // Base 0 makes stoul accept the prefix 0x.
    EXPECT_EQ(std::stoul(outputOf("sfdisk --disk-id " + image.path()), nullptr, 0), written);
    EXPECT_EQ(disk.disk.getSignature(), written);
  }
}

TEST(NewTables, TakeOverWhatAnOldGptSays) {
  DiskImage image(last + 1);
  image.sfdisk(
      "label: gpt\n2: start=2048, size=20480, name=Daten, type=uefi\n4: start=40960, size=4096, name=Mehr\n"
      "7: start=61440, size=4096");
  const std::string before = outputOf("sfdisk --dump " + image.path());
  // Only the protective MBR goes. The GPT's header and entries stay and can be found as the old
  // table.
  image.setSector(0, std::vector<std::byte>(512));
  TableDisk disk(image);
  // An old entry is found by its exact first sector: 4096 lies within entry 2, which covers 2048
  // to 22527, and still gives null.
  ASSERT_NE(findOldEntry(disk.disk, 2048), nullptr);
  EXPECT_EQ(findOldEntry(disk.disk, 4096), nullptr);

  // The first find begins where entry 2 does, so it gets that entry with its 20480 sectors rather
  // than 20000. The second covers 61000 to 63047 and overlaps entry 7, which begins at 61440; that
  // entry goes, and the find gets number 1, the lowest free one.
  recover(disk, {{2048, 2048, 20000}, {61000, 61000, 2048}});
  disk.read();
  EXPECT_EQ(disk.partitions(), (std::vector<ListedPartition>{{1, 61000, 2048}, {2, 2048, 20480}, {4, 40960, 4096}}))
      << "the entry that a find lies on is gone, the others stay";
  const std::string after = outputOf("sfdisk --dump " + image.path());
  for (const char* partition : {"2 ", "4 "}) {
    // Gives the dump's line for one partition, or an empty string if it isn't listed. Comparing
    // whole lines covers type, GUID and name as well as the place.
    const auto lineOf = [&](const std::string& dump) {
      const std::size_t start = dump.find(image.path() + partition);
      return start == dump.npos ? "" : dump.substr(start, dump.find('\n', start) - start);
    };
    EXPECT_EQ(lineOf(after), lineOf(before));
    // Without this, two missing lines would pass as equal.
    EXPECT_NE(lineOf(after), "");
  }
  EXPECT_EQ(complaintsAbout(image), "");
}

TEST(NewTables, LeaveALoaderBehindTheFirstSectorAlone) {
  DiskImage image(last + 1);
  image.sfdisk("label: gpt\nstart=100000, size=2048");  // its copy at the end outlived it
  // The text lands at offset 100 of sector 0 and at offset 0 of sector 1, where it replaces the
  // signature of the GPT's header.
  for (const auto& [sector, text] : {std::pair{0, "GRUB"}, {1, "loading"}}) {
    std::vector<std::byte> loader(512);
    std::memcpy(loader.data() + 100 * (1 - sector), text, std::strlen(text));
    image.setSector(static_cast<std::uint64_t>(sector), loader);
  }
  const std::vector<std::byte> before = image.sector(1);
  TableDisk disk(image);
  disk.disk.former.wasGpt = true;  // whatever a system on the disk says
  recover(disk, {{2048, 2048, 8192}});
  EXPECT_EQ(listDataPartitions(image), (std::vector<ListedPartition>{{1, 2048, 8192}}));
  // A GPT would need this sector for its header. That it is unchanged shows that an MBR was made,
  // although wasGpt and the copy at the end both speak for a GPT.
  EXPECT_EQ(image.sector(1), before);
}

TEST(NewTables, SpareALoaderOfWhichASectorCantBeRead) {
  struct BadDisk : DiskImage {
    using DiskImage::DiskImage;
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      // True if the read touches a bad sector. With 20 as the only one, 8 sectors from 16 on cover
      // 16 to 23 and fail, while a read from 21 on succeeds.
      const bool isHit = operation == IoOp::Read && firstBad != 0 && first <= lastBad && firstBad < first + count;
      return isHit ? Common::ErrorRecord::createSystemStatus(23) : DiskImage::io(operation, first, buffer, count);
    }
    std::uint64_t firstBad = 0, lastBad = 0;
  };
  // A GPT needs sectors 1 to 33. Data in sector 3 together with a bad sector 20 leads to an MBR,
  // and so do 33 sectors of which none can be read. One bad sector among empty ones doesn't rule
  // out the GPT.
  const struct {
    std::uint64_t firstBad, lastBad, loader;  // 0: none
    std::uint32_t style;
  } cases[] = {{20, 20, 3, layoutMbr}, {1, 33, 0, layoutMbr}, {20, 20, 0, layoutGpt}};
  for (const auto& example : cases) {
    SCOPED_TRACE(&example - cases);
    BadDisk image(last + 1);
    if (example.loader) image.setSector(example.loader, std::vector<std::byte>(512, std::byte{0x5A}));
    image.firstBad = example.firstBad;
    image.lastBad = example.lastBad;
    TableDisk disk(image);
    disk.disk.former.wasGpt = true;
    disk.create(2048, 2048, 8192, false);
    EXPECT_EQ(disk.disk.getLayoutStyle(), example.style);
  }
}

TEST(NewTables, KeepFormerSlotsFromOtherPartitionsAndFromTheExtendedOne) {
  DiskImage image(last + 1);
  TableDisk disk(image);
  // The keys are first sectors. Slots count from 0, so slot 0 is partition 1 and slot 2 is
  // partition 3.
  disk.disk.former.entries = {{63488, {.slot = 0, .isActive = true}}, {73728, {.slot = 2, .isActive = true}}};
  // The find at 2048 comes first but gets number 2, as slot 0 is kept for 63488. Slot 2 is kept
  // for 73728, which leaves the fourth entry to the extended partition that the logical find
  // needs.
  recover(disk, {{2048, 2048, 8192}, {53248, 51200, 8192}, {63488, 63488, 8192}, {73728, 73728, 8192}});
  EXPECT_EQ(listDataPartitions(image),
            (std::vector<ListedPartition>{{1, 63488, 8192}, {2, 2048, 8192}, {3, 73728, 8192}, {5, 53248, 8192}}));
  EXPECT_TRUE(disk.find(63488)->isActive());
  EXPECT_FALSE(disk.find(73728)->isActive()) << "a BIOS starts nothing from a table with two";
}

TEST(NewTables, AppearInOneWrite) {
  for (const char* lost : {"", "label: gpt\nstart=100000, size=2048"}) {
    SCOPED_TRACE(lost);
    DiskImage image(last + 1);
    if (*lost) image.sfdisk(lost);
    image.setSector(0, std::vector<std::byte>(512));
    image.forgetWrites();
    TableDisk disk(image);
    recover(disk, {{2048, 2048, 8192}});
    const std::vector<ListedPartition> after = listDataPartitions(image);
    EXPECT_FALSE(after.empty());
    // Goes through each state in which the writing may have stopped, from none to all but the last
    // write. None of them may show a partition, so it is the last write that makes the table
    // appear.
    for (std::size_t done = 0; done < image.writes().size(); ++done) {
      image.cutAfter(done);
      EXPECT_THAT(listDataPartitions(image), testing::IsEmpty()) << done;
      disk.read();
      EXPECT_THAT(disk.partitions(), testing::IsEmpty()) << done;
      EXPECT_EQ(findOldEntry(disk.disk, 100000) != nullptr, *lost != 0)
          << "what is known of the old table is never lost";
    }
  }
}

TEST(NewTables, SaysWhenTheDiskChangedMeanwhile) {
  DiskImage image(last + 1);
  image.sfdisk("label: dos\nstart=2048, size=2048, type=83");
  TableDisk disk(image);
  saveAllDiskLayouts();
  EXPECT_TRUE(isSavedLayoutOnDisk(disk.disk));
  disk.create(8192, 8192, 2048, false);
  EXPECT_TRUE(isSavedLayoutOnDisk(disk.disk)) << "what waits in the model is no change of the disk";
  // Changes the table behind the model's back, as another program would.
  outputOf("sfdisk --quiet --no-reread --delete " + image.path() + " 1");
  EXPECT_FALSE(isSavedLayoutOnDisk(disk.disk));
}

TEST(NewTables, AreMadeOnDemand) {
  struct Case {
    std::uint32_t style, flags;
    std::string label;
    std::size_t partitions;
  };
  // Without newLayoutWithoutReserved a new GPT begins with one partition already, hence the 1 in
  // the last case.
  const Case cases[] = {{layoutMbr, newLayoutMarksChanged, "label: dos", 0},
                        {layoutGpt, newLayoutMarksChanged | newLayoutWithoutReserved, "label: gpt", 0},
                        {layoutGpt, newLayoutMarksChanged, "label: gpt", 1}};
  for (const std::string old : {"label: dos\nstart=2048, size=2048, type=83", "label: gpt\nstart=2048, size=2048"}) {
    for (const Case& c : cases) {
      SCOPED_TRACE(old + " to " + c.label);
      DiskImage image(last + 1);
      image.sfdisk(old);
      TableDisk disk(image);
      const std::uint32_t signature = disk.disk.getSignature();
      std::unique_ptr<SavedLayout> saved;
      ASSERT_TRUE(detachDiskLayout(disk.disk, saved, true).ok());
      EXPECT_TRUE(listDataPartitions(image).empty());
      ASSERT_TRUE(initialiseDiskLayout(c.style, disk.disk, std::move(saved), c.flags).ok());
      EXPECT_NE(outputOf("sfdisk --dump " + image.path()).find(c.label), std::string::npos);
      EXPECT_EQ(listDataPartitions(image).size(), c.partitions);
      EXPECT_EQ(complaintsAbout(image), "");
      // A signature other than 0 has to survive even the change from an MBR to a GPT. If there was
      // none before, nothing is asked of the new one.
      EXPECT_TRUE(signature == 0 || disk.disk.getSignature() == signature);
      disk.read();
      EXPECT_EQ(disk.disk.getLayoutStyle(), c.style);
      EXPECT_EQ(disk.partitions().size(), c.partitions);
    }
  }
}
