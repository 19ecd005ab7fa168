// The database of dynamic disks: those that Windows made, and damaged ones.
#include <gmock/gmock.h>

#include <random>

#include "fdisk/ldm/database.h"
#include "fdisk/ldm/vblk_slots.h"
#include "fdisk/ldm/volume_pieces.h"
#include "support/dynamic_disk.h"
#include "support/foreign_files.h"
#include "support/temporary_folder.h"

namespace {

using namespace Fdisk::Ldm;
using Fdisk::LdmVolType;

TEST(LdmDatabase, OfWindowsIsReadAndPackedAgainByteForByte) {
  const auto sample = findSample("dynamic/windows-2008r2.tar.xz");
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no dynamic disks";
  const TemporaryFolder folder;
  const std::string unpacked = folder / "";
  ASSERT_EQ(outputOf("tar -xSf " + sample->string() + " -C " + unpacked), "");

  // A piece is its first sector, its length and the length of its whole volume. Two columns of
  // 32768 make up the striped 65536, and three times 63488 is 190464. Pieces on a disk follow each
  // other: 128 and 32768 give 32896, where the next one starts.
  const struct {
    std::string name;
    std::uint64_t privHead;
    std::vector<VolumePiece> pieces;
  } disks[] = {{"spanned-1", 6, {{128, 96256, 129024}}},
               {"striped-1", 6, {{128, 32768, 65536}, {32896, 63488, 190464}}},
               {"mirrored-1", 6, {{32896, 63488, 190464}}},
               {"mirrored-2", 2081, {}},
               {"raid5-3", 2081, {{65664, 32768, 65536}}}};
  for (const auto& expected : disks) {
    SCOPED_TRACE(expected.name);
    DiskImage disk(102400);
    ASSERT_EQ(outputOf("cp $(find " + unpacked + " -name '*" + expected.name + ".img') " + disk.path()), "");
    EXPECT_THAT(findVolumePieces(disk), testing::UnorderedElementsAreArray(expected.pieces));

    Database database;
    ASSERT_EQ(readDatabase(disk, expected.privHead, database).code(), 0u);
    // Packing can only give the same bytes again if the reader knew what every field was, so this
    // is checked before the records are packed.
    EXPECT_TRUE(database.isWhollyUnderstood);
    std::map<std::string, LdmVolType> volumes;
    for (const Vblk& record : database.records) {
      if (const auto* volume = record.as<VolumeFields>()) {
        // The key is the first eight digits of the GUID and the name it is mounted by. The
        // expected map is the same for all five disks, since each holds the database of the whole
        // group.
        volumes[guidText(volume->GUID).substr(0, 8) + " " + volume->NtMntName] = database.records.volumeTypeOf(record);
      }
      // The copy still has its old blocks, and packVblk has to build them again from the fields.
      // Comparing with the untouched record shows a byte that was lost or reordered.
      Vblk packed = record;
      packVblk(packed);
      EXPECT_EQ(packed.blocks, record.blocks) << record.name;
    }
    EXPECT_EQ(volumes, (std::map<std::string, LdmVolType>{{"06495a8d E:", LdmVolType::Spanned},
                                                          {"06495a9c F:", LdmVolType::Striped},
                                                          {"06495aab G:", LdmVolType::Mirrored},
                                                          {"06495ac0 H:", LdmVolType::Raid5},
                                                          {"06495ac6 I:", LdmVolType::Spanned}}));
  }
}

TEST(LdmRecords, FindEachOtherInTheirOrderAfterEveryChange) {
  Records records;
  // The second one is never added to the records. Its children are found nevertheless, because the
  // lookup goes by the RID of the parent alone.
  const Vblk volume{.rid = 7}, other{.rid = 2};
  const auto plexOf = [](const Vblk& parent, std::uint64_t rid) {
    return Vblk{.rid = rid, .fields = PlexFields{.Parent = parent.rid}};
  };
  const auto childrenOf = [&](const Vblk& parent) {
    std::vector<std::uint64_t> rids;
    for (const Vblk* child : records.childrenOf(parent)) rids.push_back(child->rid);
    return rids;
  };
  // The children come before their parent and in no numeric order. They must be listed in the
  // order in which they were added, not sorted by RID.
  for (const std::uint64_t rid : {9, 5, 3, 8}) records.add(plexOf(volume, rid));
  records.add(volume);
  // Plex and disk have the same number here, yet the subdisk may be listed only once under 5.
  records.add({.rid = 4, .fields = SubdiskFields{.PlexRID = 5, .DiskRID = 5}});
  EXPECT_THAT(childrenOf(volume), testing::ElementsAre(9, 5, 3, 8));
  EXPECT_THAT(childrenOf(plexOf(volume, 5)), testing::ElementsAre(4));

  // RID 3 exists already, so this replaces the record. It has to leave the children of 7 and
  // appear under 2.
  records.add(plexOf(other, 3));
  // The renumbered record keeps its place behind 5, though its new number is the smallest.
  records.renumber(8, 1);
  records.deleteRecordByRid(9);
  EXPECT_THAT(childrenOf(volume), testing::ElementsAre(5, 1));
  EXPECT_THAT(childrenOf(other), testing::ElementsAre(3));
  EXPECT_EQ(records.parentOf(*records.findRecordByRid(1)), records.findRecordByRid(7));
  for (const std::uint64_t gone : {8, 9, 2}) EXPECT_EQ(records.findRecordByRid(gone), nullptr) << gone;
}

TEST(LdmRecord, CrossesTheEndsOfItsBlocksAtAnyByte) {
  // Every further character moves the fields behind the name by one byte, so that in some round
  // the end of a block falls into the GUID, at any of its bytes.
  for (std::size_t length = 0; length < 255; ++length) {
    SCOPED_TRACE(length);
    const VolumeFields volume{
        .VolSize = 1ull << 40, .GUID = {1}, .NtMntName = std::string(length, 'x'), .ExtraGuid = {2}};
    Vblk record{.rid = 300, .name = "Volume1", .fields = volume};
    // The count is worked out before packing and has to agree with the number of blocks that
    // packVblk then really makes.
    const std::uint32_t blocks = vblkBlockCount(record);
    packVblk(record);
    ASSERT_EQ(record.blocks.size(), blocks * vblkSize);

    // Only the raw blocks are handed over, so whatever is compared below was read from them.
    Vblk read{.blocks = record.blocks};
    ASSERT_TRUE(unpackVblk(read));
    EXPECT_EQ(read.version, 5);
    EXPECT_EQ(read.as<VolumeFields>()->NtMntName, volume.NtMntName);
    EXPECT_EQ(read.as<VolumeFields>()->ExtraGuid, volume.ExtraGuid);
    EXPECT_FALSE(read.holdsMore);
    std::byte& dataLength = read.blocks[sizeof(VblkHeader) + 6];  // of its four bytes, the second from the end
    // The length is stored with its highest byte first, so one more in this byte claims 256 bytes
    // more than the fields take. Such a record is still read, but holdsMore tells that it has
    // contents nobody interpreted.
    dataLength = static_cast<std::byte>(std::to_integer<int>(dataLength) + 1);
    ASSERT_TRUE(unpackVblk(read));
    EXPECT_TRUE(read.holdsMore);
    // Half a block can't hold a record, and the reader has to say so rather than read past the
    // end.
    read.blocks.resize(vblkSize / 2);
    EXPECT_FALSE(unpackVblk(read));
  }
}

TEST(LdmDatabase, SingleSlotsAreFoundReadAndWritten) {
  DiskImage disk(8192);
  writeDynamicDatabase(disk, {{PlexFields::striped, 2000, 128, 1000}});
  Database database;
  ASSERT_EQ(readDatabase(disk, mbrPrivHeadSector, database).code(), 0u);
  const Vblk& record = *database.records.begin();
  VblkHeader header;
  std::memcpy(&header, record.blocks.data(), sizeof header);
  const std::optional<std::uint32_t> index = findVblkIndex(disk, database, header.groupNumber.value(), 0);
  VblkSlot slot;
  ASSERT_TRUE(index && readVblk(disk, database, *index, slot).ok());
  // A record may take several blocks, while a slot is a single one, so only its first block is
  // compared.
  EXPECT_TRUE(std::ranges::equal(slot, std::span(record.blocks).first(vblkSize)));
  EXPECT_EQ(findVblkIndex(disk, database, 0xFFFFFFFF, 0), std::nullopt);

  // Four slots share a sector. Index 6, for example, is in the second sector of the area, as its
  // third slot. The expected sector is built from what the disk held before, so the write must
  // leave the three neighbours as they were.
  const std::uint64_t place = database.vblkAreaStart + *index / 4;
  std::vector<std::byte> expected = disk.sector(place);
  slot.fill(std::byte{0x55});
  ASSERT_TRUE(WriteVBLK(disk, database, *index, slot).ok());
  std::ranges::copy(slot, &expected[*index % 4 * vblkSize]);
  EXPECT_EQ(disk.sector(place), expected);
  // From here on the list of writes shows only what the refused calls do, which must be nothing.
  disk.forgetWrites();
  const std::uint32_t last = database.vmdb.lastVblkIndex.value();
  // The last index can be read but not written. The ones before the first and after the last are
  // refused both ways.
  for (const std::uint32_t outside : {firstVblkIndex - 1, last, last + 1}) {
    EXPECT_EQ(readVblk(disk, database, outside, slot).code(), outside == last ? 0 : Fdisk::ErrorCode::ldmNoSuchSlot);
    EXPECT_EQ(WriteVBLK(disk, database, outside, slot).code(), Fdisk::ErrorCode::ldmNoSuchSlot);
  }
  EXPECT_TRUE(disk.writes().empty());
}

TEST(LdmDatabase, IsRefusedWithMoreRecordsThanAGroupCanHave) {
  DiskImage disk(16384);
  writeDynamicDatabase(disk, std::vector<DynamicVolume>(3000, {PlexFields::concatenated, 500, 2000, 500}));
  Database database;
  EXPECT_EQ(readDatabase(disk, mbrPrivHeadSector, database).code(), Fdisk::ErrorCode::ldmStructureDamaged);
}

TEST(LdmDatabase, SurvivesDamageAnywhere) {
  DiskImage disk(8192);
  writeDynamicDatabase(disk, {{PlexFields::striped, 2000, 128, 1000}, {PlexFields::concatenated, 500, 2000, 500}});
  // The second volume lies on the disk in one piece and isn't listed. Only the column of the
  // stripe is, as 1000 of 2000 sectors.
  const std::vector<VolumePiece> stripe = {{128, 1000, 2000}};
  ASSERT_EQ(findVolumePieces(disk), stripe);

  const std::uint64_t written[] = {6, 6145, 6161, 6162, 6163, 8191};  // headers, contents, VMDB, records
  // The generator isn't seeded, so it gives the same numbers in each run and a failure can be
  // repeated.
  std::minstd_rand random;
  for (int round = 0; round < 1000; ++round) {
    const std::uint64_t place = written[random() % std::size(written)];
    // The sound sector is put back at the end of the round, so there is one damaged sector at a
    // time.
    const std::vector<std::byte> sound = disk.sector(place);
    std::vector<std::byte> damaged = sound;
    for (int i = 0; i < 8; ++i) damaged[random() % damaged.size()] = static_cast<std::byte>(random());
    disk.setSector(place, damaged);
    // For most places no particular result is required, only that reading comes to an end without
    // a crash. Damage in the last sector is the exception, because the other header is then still
    // whole.
    const std::vector<VolumePiece> pieces = findVolumePieces(disk);
    if (place == disk.lastSector()) {
      EXPECT_EQ(pieces, stripe) << "the header in sector 6 is a spare";
    }
    disk.setSector(place, sound);
  }
}

}  // namespace
