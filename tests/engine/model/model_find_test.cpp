/*
 * Checks how the model looks things up and orders them: the filtered list, the holder that a
 * volume belongs to, drive letters, the order of disks and partition types. partitionDisk builds
 * the tables in memory instead of reading them, then rescans. The filter and the filtered list are
 * reached through free functions, so a test sets the filter, rebuilds the list and only then reads
 * it.
 */
#include <gtest/gtest.h>

#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/letters.h"
#include "engine/model/partition_types.h"
#include "engine/model_support.h"

namespace {

/// Puts partitions of these types into the MBR, one after the other, and the rest into an extended partition.
void partitionDisk(stddisk& disk, std::vector<std::uint8_t> primary, std::vector<std::uint8_t> logical = {},
                   unsigned active = 4) {
  // Primaries are packed without gaps: the first lies at 2048, the second at 3072, the third at
  // 4096.
  constexpr std::uint64_t size = 1024;
  std::uint64_t next = 2048;
  disk.resetHolders();
  DiskLayout& layout = disk.getLayout();
  layout.state.style = layoutMbr;
  layout.mbrTable = std::make_unique<MbrTableHolder>(&disk, 0, 0, nullptr);
  const auto put = [&](MbrTableHolder& table, unsigned slot, std::uint8_t type) {
    MbrTableHolder::Entry& entry = table.getEntries()[slot];
    entry.raw.type = type;
    // Counted from the table that holds the entry: a logical partition 2048 sectors behind its
    // table gets 2048, a primary one its place on the disk.
    entry.raw.start = static_cast<std::uint32_t>(next - table.first);
    entry.raw.count = size;
    entry.partition = std::make_unique<MbrPartitionHolder>(&disk, next, size, slot, &table);
    next += size;
  };
  for (unsigned slot = 0; slot < primary.size(); ++slot) put(*layout.mbrTable, slot, primary[slot]);
  if (active < 4) layout.mbrTable->getEntries()[active].raw.status = 0x80;
  MbrTableHolder* table = layout.mbrTable.get();
  for (const std::uint8_t type : logical) {
    // The first link takes the MBR slot behind the primaries, so at most three of them may precede
    // it. Each later table keeps its partition in slot 0 and the link to the next in slot 1.
    const unsigned slot = table->isRootTable() ? static_cast<unsigned>(primary.size()) : 1;
    MbrTableHolder::Entry& link = table->getEntries()[slot];
    link.raw.type = 0x05;
    link.table = std::make_unique<MbrTableHolder>(&disk, next, slot, table);
    table = link.table.get();
    next += 2048;
    put(*table, 0, type);
  }
  rescanDisk(disk);
}

class ModelFind : public testing::Test {
 protected:
  std::string lettersOf(const stddisk& disk, unsigned set) const {
    std::string letters;
    HolderEnumerator walk(const_cast<stddisk&>(disk), walkOnly);
    while (walk.next()) {
      if (!walk.current()->isPartition()) continue;
      const std::uint8_t letter = walk.current()->getLetter(set);
      // One character for each partition, with '-' for none, so the position in the text tells
      // which partition has the letter.
      letters += isDriveLetter(letter) ? static_cast<char>(letter) : '-';
    }
    return letters;
  }
  MemoryDisk media[2]{MemoryDisk(16384), MemoryDisk(16384)};
  TestModel model{{&media[0], &media[1]}};
};

TEST_F(ModelFind, TheFilteredListShowsWhatTheFilterAsksFor) {
  partitionDisk(model.disk(1), {0x83, 0x07}, {0x82});
  partitionDisk(model.disk(2), {0x0C});
  const auto list = [](HolderFilter filter) {
    setHolderFilter(&filter);
    rebuildFilteredHolderList();
    // The filter points at this call's parameter, so it is withdrawn before returning; the rebuilt
    // list stays as it is.
    setHolderFilter(nullptr);
    std::string text;
    for (const holder* item : getFilteredHolderList()) {
      text += item->isFreeSpace() ? 'f' : item->isContainer() ? 'M' : static_cast<char>('0' + item->getNumber(0));
    }
    return text;
  };
  EXPECT_EQ(list({.sortMode = 3}), "125f1f");
  EXPECT_EQ(list({.skipFreeSpace = true, .sortMode = 3}), "1251");
  // Descending turns round the disks as well: partition 1 of disk 2 comes first, then 5, 2 and 1
  // of disk 1.
  EXPECT_EQ(list({.skipFreeSpace = true, .descending = true, .sortMode = 3}), "1521");
  EXPECT_EQ(list({.includeAll = true, .skipFreeSpace = true, .sortMode = 3}), "M12M5M1");
  EXPECT_EQ(list({.skipFreeSpace = true, .byNumber = true, .sortMode = 1}), "1125");
  EXPECT_EQ(list({.diskNumber = model.disk(2).getNumber(), .sortMode = 3}), "1f");
  EXPECT_EQ(list({.computerNumber = 999}), "");
}

TEST_F(ModelFind, AVolumeBelongsToTheHolderWithItsExtentsAndIdentity) {
  const std::uint32_t disk = model.disk(1).getNumber();
  const VolumeExtent a{disk, 0, 100, 50}, b{disk, 0, 500, 50}, elsewhere{disk + 2, 0, 100, 50};
  EXPECT_TRUE(sameExtentSet(std::vector{a, b}, std::vector{b, a}));
  // Both lists have two entries and a is in each, but b finds no partner.
  EXPECT_FALSE(sameExtentSet(std::vector{a, b}, std::vector{a, a}));
  EXPECT_FALSE(sameExtentSet(std::vector{a}, std::vector{elsewhere}));
  EXPECT_TRUE(sameExtentSet(std::vector{VolumeExtent{0, 2, 100, 50}}, std::vector{VolumeExtent{0, 2, 100, 50}}));

  partitionDisk(model.disk(1), {0x83, 0x07});
  HolderList& list = model.disk(1).holders;
  holder* second = findMatchingHolder(list, {}, std::vector{VolumeExtent{disk, 0, 3072, 1024}}, 0, 0);
  ASSERT_TRUE(second);
  EXPECT_EQ(second->getNumber(0), 2u);
  Common::Guid other;
  other.data1 = 1;
  EXPECT_EQ(findMatchingHolder(list, other, second->getExtents(), 0, 0), nullptr) << "an MBR partition has no GUID";
  EXPECT_EQ(findMatchingHolder(list, {}, second->getExtents(), layoutDynamic, 0), nullptr);
}

TEST_F(ModelFind, RangesThatEndBeforeTheOtherBeginsDoNotOverlap) {
  EXPECT_FALSE(rangesOverlap(0, 10, 10, 5));
  EXPECT_TRUE(rangesOverlap(0, 11, 10, 5));
  EXPECT_TRUE(rangesOverlap(12, 1, 10, 5));
  EXPECT_FALSE(rangesOverlap(12, 0, 10, 5));
  // The first range would end at 2^64 + 3, which wraps to 3 and would seem to lie before the
  // other.
  EXPECT_TRUE(rangesOverlap(~0ull - 1, 5, ~0ull, 1)) << "no sum may wrap";
}

TEST_F(ModelFind, OldSystemsLetterBiosDisksEachInTheirWay) {
  for (const std::uint32_t number : {1, 2}) {
    stddisk& disk = model.disk(number);
    disk.detectedBios = {static_cast<std::uint8_t>(0x7F + number), true};
    partitionDisk(disk, {0x06, 0x0B, 0x07}, {0x06, 0x06}, 0);
  }
  struct Case {
    unsigned set;
    const char *first, *second;
  };
  const Case cases[] = {
      {1, "C--EF", "D--GH"}, {2, "C--EF", "D--GH"}, {3, "CI-EF", "DJ-GH"},
      {4, "C--EF", "D--GH"}, {6, "C-DGH", "E-FIJ"}, {7, "CDEIJ", "FGHKL"},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(lettersOf(model.disk(1), test.set), test.first) << test.set;
    EXPECT_EQ(lettersOf(model.disk(2), test.set), test.second) << test.set;
  }
  partitionDisk(model.disk(1), {0x07}, {0x07});
  EXPECT_EQ(lettersOf(model.disk(1), 7), "CG");
  // Entry 1 is the link to the logical partitions, since there is one primary.
  model.disk(1).getMbrTableHolder()->getEntries()[1].raw.type = 0x85;
  rescanAllDisks(model.computer);
  EXPECT_EQ(lettersOf(model.disk(1), 7), "C-") << "only Linux looks there";

  model.disk(2).detectedBios.isBiosDisk = false;
  rescanAllDisks(model.computer);
  EXPECT_EQ(lettersOf(model.disk(2), 1), "-----") << "it sees BIOS disks only";
}

TEST_F(ModelFind, DisksStandInTheOrderOfTheirInterfaces) {
  stddisk &a = model.disk(1), &b = model.disk(2);
  setDiskInterface(a, 7, 0, 0, 0);
  setDiskInterface(b, 3, 9, 9, 9);
  EXPECT_TRUE(diskOrderLess(b, a));
  EXPECT_FALSE(diskOrderLess(a, b));
  setDiskInterface(a, 3, 9, 9, 9);
  // True in both directions means less or equal: a caller cannot take the answer as a strict
  // difference.
  EXPECT_TRUE(diskOrderLess(a, b) && diskOrderLess(b, a)) << "equal ones may stand either way";
}

TEST(ModelTypes, TypesFollowFileSystemsAndTheTable) {
  resizer::GenericPartitionInfo fat12, fat16, ntfs, oracleAsm;
  fat12.type = fat16.type = resizer::FSType::fat16;
  fat12.typeValue2 = 1;
  ntfs.type = resizer::FSType::ntfs;
  oracleAsm.type = resizer::FSType::oracleAsm;
  EXPECT_EQ(chooseMbrPartitionType(nullptr, 0, fat12, 1000), 0x01);
  // 40000 sectors fit in 16 bits, 70000 do not; that decides between 0x04 and 0x06.
  EXPECT_EQ(chooseMbrPartitionType(nullptr, 0, fat16, 40000), 0x04);
  EXPECT_EQ(chooseMbrPartitionType(nullptr, 0, fat16, 70000), 0x06);
  EXPECT_EQ(chooseMbrPartitionType(nullptr, 0x0E, fat16, 70000), 0x0E);
  EXPECT_EQ(chooseMbrPartitionType(&mbrTypeToGptTypeGuid(0xEF), 0, fat16, 70000), 0xEF);
  EXPECT_EQ(chooseMbrPartitionType(&mbrTypeToGptTypeGuid(0x07), 0, ntfs, 70000), 0x07);
  EXPECT_NE(chooseMbrPartitionType(nullptr, 0, oracleAsm, 70000), 0) << "an entry of type 0 is none";
  EXPECT_TRUE(isSameFatFamily(0x01, 0x0E));
  EXPECT_FALSE(isSameFatFamily(0x06, 0x0B));
  EXPECT_STREQ(getPartitionTypeName(0x82), "Linux swap");
  EXPECT_EQ(getPartitionTypeName(0x02), nullptr);
}

TEST(ModelDisks, ModelTextsAreTrimmedAndFolded) {
  MemoryDisk medium(1);
  ModelDisk disk(nullptr, 1, medium);
  // The control character and the space behind it become one space, as do the two spaces before
  // Disk.
  setDiskModelText(disk, " \tACME  Disk\x01 9000 ");
  EXPECT_EQ(disk.modelText, "ACME Disk 9000");
  setDiskModelText(disk, " \n");
  EXPECT_EQ(disk.modelText, "");
  EXPECT_EQ(setDiskSectorSize(disk, 0).code(), 0x100019u);
  EXPECT_EQ(setDiskSectorSize(disk, 520).code(), 0x10001Au);
  EXPECT_EQ(disk.sectorSize(), 512u);
}

}  // namespace
