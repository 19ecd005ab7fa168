/*
 * Checks the arithmetic that rounds sectors to cylinders, tracks and fixed units, on disks that
 * have a size but no content. The rounding function changes the sector in place and answers
 * whether it could; the tables of cases give the expected sector or a refusal. The other tests
 * work backwards from sectors to the units of a partition, ask whether an area has room, and
 * convert between sectors and cylinder, head and sector addresses.
 */
#include "engine/model/align.h"

#include <gtest/gtest.h>

#include "engine/model_support.h"

namespace {

constexpr std::uint64_t gib = 2 * 1024 * 1024;

/// Only its size counts.
class SizedDisk : public Fdisk::SimpleDisk {
 public:
  explicit SizedDisk(std::uint64_t sectors, std::uint32_t size = 512) {
    sectorSize_ = size;
    // The last sector is inclusive, so a disk needs at least one sector; 0 would wrap around.
    lastSector_ = sectors - 1;
  }
  [[nodiscard]] Common::Error io(IoOp, std::uint64_t, void*, std::uint64_t) override { return {}; }
};

TEST(ModelAlign, MovesSectorsToTheBordersOfEachGrid) {
  constexpr std::uint64_t refused = ~std::uint64_t{0};
  // Starts are multiples of a unit and ends lie one below: cylinders end at 16064 and 32129, so
  // rounding 32128 down to an end gives 16064, and fixed units turn 5000 into 2 * 2048 - 1 = 4095.
  struct Case {
    std::uint32_t mode, unitMode;
    std::uint64_t from, to;
  };
  // Cylinders have 16,065 sectors, tracks 63.
  const Case cases[] = {
      {cylinderStartDown, unitCylinder, 16064, 0},
      {cylinderStartUp, unitCylinder, 63, 16065},
      {cylinderStartUp, unitCylinder, 16065, 16065},
      {cylinderEndDown, unitCylinder, 16064, 16064},
      {cylinderEndDown, unitCylinder, 32128, 16064},
      {cylinderEndDown, unitCylinder, 100, refused},
      {nextTrackStart, unitCylinder, 0, 16065},  // from sector 0 to the next cylinder
      {nextTrackStart, unitCylinder, 63, 126},
      {nextTrackStart, unitCylinder, 16064, 16065},
      {trackStartUp, unitCylinder, 126, 126},
      {trackStartUp, unitCylinder, 127, 189},
      {cylinderEndUp, unitCylinder, 16065, 32129},
      {trackEndDown, unitCylinder, 125, 125},
      {trackEndDown, unitCylinder, 127, 125},
      {trackEndDown, unitCylinder, 5, refused},
      {previousCylinderStart, unitCylinder, 16065, 0},
      {previousCylinderStart, unitCylinder, 16066, 16065},
      {previousCylinderStart, unitCylinder, 0, refused},
      {isPartitionStart, unitCylinder, 63, 63},
      {isPartitionStart, unitCylinder, 126, refused},
      {isPartitionStart, unitCylinder, 0, refused},
      {isCylinderEnd, unitCylinder, 16064, 16064},
      {trackStartUp, unitFixed, 1, 2048},
      {trackStartUp, unitFixed, 2048, 2048},
      {cylinderEndDown, unitFixed, 5000, 4095},
      {trackStartUp, unitSector, 77, 77},
      {cylinderStartUp, unitAutomatic, 63, 2048},      // starts lie on fixed units
      {cylinderEndDown, unitAutomatic, 20000, 16064},  // ends on cylinders
      {cylinderEndDown, unitWholeDisk, 5000, refused},
      {cylinderEndDown, unitWholeDisk, 8 * gib - 1, 8 * gib - 1},
      {21, unitCylinder, 63, refused},
      {cylinderStartUp, unitFixed, 8 * gib - 1, refused},
  };
  SizedDisk medium(8 * gib);
  const ModelDisk disk(nullptr, 1, medium);
  for (const Case& test : cases) {
    std::uint64_t sector = test.from;
    const bool moved = alignSectorNumberInUnits(test.mode, sector, disk, test.unitMode);
    EXPECT_EQ(moved, test.to != refused) << test.mode << " in units " << test.unitMode << " from " << test.from;
    // A refusal must leave the sector as it was.
    EXPECT_EQ(sector, moved ? test.to : test.from) << test.mode << " in units " << test.unitMode;
  }
}

TEST(ModelAlign, FixedUnitsFollowTheDisk) {
  struct Case {
    std::uint64_t sectors;
    std::uint32_t sectorSize;
    std::uint64_t unit;
  };
  // Exactly 4 GiB gets units of 64 KiB, one sector more gets 1 MiB. The third disk has 4 GiB too,
  // but with 4096-byte sectors its unit is 256 * 4096 bytes = 1 MiB.
  for (const Case& test : {Case{4 * gib, 512, 128}, Case{4 * gib + 1, 512, 2048}, Case{gib, 4096, 256}}) {
    SizedDisk medium(test.sectors, test.sectorSize);
    std::uint64_t sector = 1;
    EXPECT_TRUE(alignSectorNumberInUnits(trackStartUp, sector, ModelDisk(nullptr, 1, medium), unitFixed));
    EXPECT_EQ(sector, test.unit);
  }
}

TEST(ModelAlign, StartsLieOnPhysicalSectorsAndEndsDoNot) {
  SizedDisk medium(8 * gib);
  ModelDisk disk(nullptr, 1, medium);
  disk.reportedPhysical = {1, 4096};  // sectors 7, 15, 23 begin a physical one
  std::uint64_t start = 100, end = 5000;
  EXPECT_TRUE(alignSectorNumberInUnits(trackStartUp, start, disk, unitFixed));
  // 100 goes up to 2048 and then on to the next physical border: (2055 + 1) / 8 is whole.
  EXPECT_EQ(start, 2048 + 7u);
  EXPECT_TRUE(alignSectorNumberInUnits(cylinderEndDown, end, disk, unitFixed));
  EXPECT_EQ(end, 4095u);
}

TEST(ModelAlign, AddressesOfCylindersHeadsAndSectors) {
  SizedDisk medium(20 * gib);
  const ModelDisk disk(nullptr, 1, medium);
  std::uint8_t entry[4] = {0x80, 0, 0, 0};
  EXPECT_TRUE(lbaToChs(entry, 16450560, disk, false));  // cylinder 1024
  EXPECT_FALSE(lbaToChs(entry, 16450560, disk, false)) << "nothing changed";
  // Cylinder 1024 does not fit in 10 bits and is stored as 1023: 0xFF holds the low eight bits,
  // 0xC1 the high two and sector 1. The first byte, the status, is left alone.
  EXPECT_TRUE(std::ranges::equal(entry, std::array<std::uint8_t, 4>{0x80, 0, 0xC1, 0xFF}));

  ChsAddress address;
  EXPECT_TRUE(decodeMbrChs(address, {254, 0xFF, 0xFF}, true));
  // (1023 * 255 + 254) * 63 + 62, the last sector that such an address can reach.
  EXPECT_EQ(chsToLba(address, disk.geometry()), 16450559u);
  const ChsAddress back = lbaToChs(16450559, disk.geometry());
  EXPECT_EQ(std::tuple(back.cylinder, back.head, back.sector), std::tuple(1023u, 254, 63));
}

TEST(ModelAlign, PartitionsTellWhichUnitsTheyWereMadeIn) {
  SizedDisk medium(8 * gib);
  ModelDisk disk(nullptr, 1, medium);
  const auto unitMode = [&](std::uint64_t first, std::uint64_t count) {
    const holder area(&disk, first, count, 0, nullptr);
    return detectHolderUnitMode(&area);
  };
  EXPECT_EQ(unitMode(2048, 4096), unitFixed);
  EXPECT_EQ(unitMode(63, 16065 - 63), unitCylinder);
  EXPECT_EQ(unitMode(16065, 16065), unitCylinder);
  // The start fits the fixed units and the end the cylinders, the mix that unitAutomatic makes.
  EXPECT_EQ(unitMode(2048, 16065 - 2048), unitAutomatic);
  EXPECT_EQ(unitMode(100, 1000), unitSector);
  EXPECT_EQ(detectHolderUnitMode(nullptr), unitUnknown);
}

TEST(ModelAlign, FreeAreasHaveRoomForWhatTheyCanHold) {
  SizedDisk medium(8 * gib);
  ModelDisk disk(nullptr, 1, medium);
  const auto fits = [&](std::uint64_t first, std::uint64_t count, std::uint32_t kind, std::uint32_t unit) {
    return isHolderAlignableTo(holder(&disk, first, count, 0, nullptr), kind, unit);
  };
  // The area ends at 4096, so exactly one unit, 2048 to 4095, fits; with one sector less none
  // does.
  EXPECT_TRUE(fits(2000, 2048 + 48, 2, unitFixed));
  EXPECT_FALSE(fits(2000, 2048 + 47, 2, unitFixed));
  EXPECT_FALSE(fits(2048, 2048, 0, unitFixed)) << "the table needs a unit of its own";
  EXPECT_TRUE(fits(2048, 4096, 0, unitFixed));
  EXPECT_FALSE(fits(63, 16065 - 63, 2, unitCylinder)) << "less than a whole cylinder";
  EXPECT_FALSE(fits(2048, 0, 2, unitSector));
  EXPECT_TRUE(fits(0, 8 * gib, 2, unitFixed));
}

}  // namespace
