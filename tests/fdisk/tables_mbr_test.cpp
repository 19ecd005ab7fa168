// The bytes of MBRs and extended tables, on disks that sfdisk partitioned.
#include "fdisk/format/mbr.h"

#include <gmock/gmock.h>

#include <cstring>

#include "support/disk_image.h"
#include "support/memory_disk.h"

using namespace Fdisk;
using Format::MbrSector;
using Format::readExtendedTables;
using testing::ElementsAre;

namespace {

// Checks how MBR sectors and chains of extended tables are read, encoded and changed, down to
// single bytes. Some tests build an MbrSector in memory and compare it with memcmp; others place
// tables on a disk image with put and read them back through tableOf or readExtendedTables. The
// tests of changeMbr and changeExtendedTable pass a callback that edits the table, then look at
// the sector and the write log to see what reached the disk.
std::vector<std::uint64_t> sectorsOf(const std::vector<Format::ExtendedTable>& tables) {
  std::vector<std::uint64_t> sectors;
  for (const auto& table : tables) sectors.push_back(table.sector);
  return sectors;
}

// Fills the sector behind the table with zeros and replaces whatever was there.
void put(DiskImage& disk, std::uint64_t sector, const MbrSector& table) {
  std::vector<std::byte> bytes(disk.sectorSize());
  std::memcpy(bytes.data(), &table, sizeof table);
  disk.setSector(sector, bytes);
}

MbrSector tableOf(DiskImage& disk, std::uint64_t sector) {
  MbrSector table;
  EXPECT_TRUE(Format::readTable(disk, sector, table).ok());
  return table;
}

}  // namespace

// Tests both directions with the same cases: typeOf decodes the bytes, and setType has to produce
// exactly those bytes again, the sealed note included.
TEST(MbrTables, HiddenPartitionsKeepTheirTypes) {
  struct Case {
    const char* what;
    std::uint8_t shown, stored;
    Format::MbrType type;
  };
  // Type 0x07 has a hidden form of its own, 0x17. Type 0x83 has none, so hiding it takes a
  // substitute byte and a note of the real type. Without the note, 0xBB and 0x93 are taken
  // literally.
  const Case cases[] = {{"visible", 0x83, 0, {0x83, Mbr::Visible}},
                        {"hidden by its type", 0x17, 0, {0x07, Mbr::Hidden}},
                        {"hidden, with a note", 0xBB, 0x83, {0x83, Mbr::Hidden}},
                        {"blanked, with a note", 0x00, 0x83, {0x83, Mbr::Blank}},
                        {"the same byte without a note", 0xBB, 0, {0xBB, Mbr::Visible}},
                        {"a type that has no hidden form", 0x93, 0, {0x93, Mbr::Visible}}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    MbrSector table{};
    table.entries[2].type = c.shown;
    table.hiddenTypes.storedTypes[2] = c.stored;
    if (c.stored != 0) table.hiddenTypes.seal();
    EXPECT_EQ(table.typeOf(2), c.type);

    MbrSector made{};
    EXPECT_TRUE(made.setType(2, c.type));
    EXPECT_EQ(std::memcmp(&made, &table, sizeof table), 0);
  }
}

TEST(MbrTables, BootCodeIsNoPlaceForHiddenTypes) {
  MbrSector grub{};
  // Fills the place of the notes with foreign bytes. Hiding 0x83 needs a note and is refused;
  // hiding 0x07 changes only the type byte and still works.
  std::memset(&grub.hiddenTypes, 0xAC, sizeof grub.hiddenTypes);
  const Format::HiddenTypeRecord code = grub.hiddenTypes;
  EXPECT_FALSE(grub.setType(0, {0x83, Mbr::Hidden}));
  EXPECT_TRUE(grub.setType(0, {0x07, Mbr::Hidden}));
  EXPECT_TRUE(grub.setType(0, {0x83, Mbr::Visible}));
  EXPECT_EQ(std::memcmp(&grub.hiddenTypes, &code, sizeof code), 0);
}

// A cylinder has 255 heads of 63 sectors, 16065 in all. The bytes are the head, the sector with
// the cylinder's top two bits, and the cylinder's low eight. Cylinder 700 is 0x2BC, so its top
// bits make the second byte 0x81. From cylinder 1024 on, a start becomes head 0, sector 1 and an
// end head 254, sector 63, both on cylinder 1023.
TEST(MbrTables, AddressesAreThoseOfOldSystems) {
  const Geometry geometry = AdvancedLocus(63, 254, 1 << 30);
  EXPECT_THAT(Format::encodeChs(63, geometry, false), ElementsAre(1, 1, 0));
  EXPECT_THAT(Format::encodeChs(16064, geometry, true), ElementsAre(254, 63, 0));
  EXPECT_THAT(Format::encodeChs(16065ull * 700, geometry, false), ElementsAre(0, 0x81, 700 & 0xFF));
  EXPECT_THAT(Format::encodeChs(16065ull * 1024, geometry, false), ElementsAre(0, 0xC1, 0xFF));
  EXPECT_THAT(Format::encodeChs(16065ull * 2000 + 5, geometry, true), ElementsAre(0xFE, 0xFF, 0xFF));
}

TEST(MbrTables, ExtendedTablesFollowTheirLinks) {
  DiskImage disk(131072);
  disk.sfdisk(
      "label: dos\nstart=2048, size=100000, type=5\nstart=4096, size=2048, type=83\nstart=8192, size=2048, type=83\n"
      "start=16384, size=2048, type=83");
  EXPECT_THAT(sectorsOf(readExtendedTables(disk, 2048, 100000)), ElementsAre(2048, 6144, 14336));

  MbrSector second = tableOf(disk, 6144);
  const MbrSector good = second;
  struct Case {
    const char* what;
    std::uint32_t start, count;
    std::vector<std::uint64_t> tables;
  };
  // Links count from the start of the extended partition at 2048: 4096 means sector 6144, the
  // table itself, and 100000 means 102048, the first sector behind the partition. With 0xFFFFFFFF
  // a 32-bit sum would wrap around to 2047. A bad link ends the chain but keeps the tables before
  // it.
  const Case cases[] = {{"back to the first table", 0, 1, {2048, 6144}},
                        {"to itself", 4096, 1, {2048, 6144}},
                        {"out of the extended partition", 100000, 1, {2048, 6144}},
                        {"past the end of the disk", 0xFFFFFFFF, 1, {2048, 6144}},
                        {"to a sector without a table", 30000, 1, {2048, 6144}},
                        {"nowhere", 12288, 0, {2048, 6144}}};
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    second.entries[1].start = c.start;
    second.entries[1].count = c.count;
    put(disk, 6144, second);
    EXPECT_EQ(sectorsOf(readExtendedTables(disk, 2048, 100000)), c.tables);
  }
  put(disk, 6144, good);
  // The extended partition now ends right after sector 14336, so a table in its very last sector
  // still counts.
  EXPECT_THAT(sectorsOf(readExtendedTables(disk, 2048, 14337 - 2048)), ElementsAre(2048, 6144, 14336));
}

TEST(MbrTables, AnEndlessChainIsCutOff) {
  DiskImage disk(1 << 20);
  MbrSector table{};
  table.bootSignature = MbrSector::goodSignature;
  table.entries[1].type = 5;
  table.entries[1].count = 1;
  for (std::uint32_t i = 0; i < 3000; ++i) {
    // The table in sector 1 + i points to sector 2 + i. No sector repeats, so looking for loops
    // wouldn't end this chain; only the limit does.
    table.entries[1].start = i + 1;
    put(disk, 1 + i, table);
  }
  EXPECT_EQ(readExtendedTables(disk, 1, 1 << 19).size(), 1024u);
}

TEST(MbrTables, AChangeLeavesTheRestOfTheSector) {
  const auto setType = [](MbrSector& table) {
    table.entries[3].type = 0x83;
    return Common::Error();
  };
  DiskImage disk(64, 4096);
  std::vector<std::byte> sector(4096, std::byte{0x5A});
  disk.setSector(0, sector);
  disk.setSector(7, sector);
  ASSERT_TRUE(Format::changeMbr(disk, setType).ok());
  // Offset 446 + 3 * 16 + 4 = 498 is the type byte of the fourth entry, the one byte that may
  // differ.
  sector[446 + 3 * 16 + 4] = std::byte{0x83};
  EXPECT_EQ(disk.sector(0), sector);

  ASSERT_TRUE(Format::changeExtendedTable(disk, 7, setType).ok());
  // Only the 512 bytes of the table are cleared; the remaining 3584 of the large sector keep their
  // content.
  std::fill_n(sector.begin(), 512, std::byte{0});
  sector[446 + 3 * 16 + 4] = std::byte{0x83};
  EXPECT_EQ(disk.sector(7), sector) << "what wasn't a table begins as an empty one";

  disk.forgetWrites();
  ASSERT_TRUE(Format::changeMbr(disk, setType).ok());
  EXPECT_TRUE(disk.writes().empty()) << "nothing changed";
  ASSERT_TRUE(Format::changeMbr(disk, [](MbrSector& table) {
                // The callback spoils the table before it fails, so an empty write log shows that
                // its edits are dropped.
                table = {};
                return Common::ErrorRecord::create(1);
              }).failed());
  EXPECT_TRUE(disk.writes().empty()) << "a change that failed";
}

TEST(MbrTables, ZerosAreWrittenWhereASectorCantBeRead) {
  MemoryDisk disk(64);
  // A mark that must vanish. The table starts and ends empty here, so a comparison alone would
  // call it unchanged and skip the write that has to replace the unreadable content.
  disk.sector(7)[100] = std::byte{1};
  disk.unreadable.insert(7);
  std::ignore = Format::changeExtendedTable(disk, 7, [](MbrSector& table) {
    table = {};
    return Common::Error();
  });
  EXPECT_EQ(disk.sector(7)[100], std::byte{0});
}
