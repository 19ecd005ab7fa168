/*
 * Makes volumes with the usual Linux tools, or writes signatures by hand, and compares what the
 * resizer recognises with what blkid and the file systems' own tools say. A test makes a Volume,
 * changes bytes in it where damage is wanted, gets a record from partitionOn and hands it to
 * ProbePartition, which sets type, size and error. QuickCheckPartition then adds the label and the
 * free blocks. Tests that need unreadable sectors first copy the volume into a MemoryDisk. Tests
 * whose tools aren't installed are skipped where they ask for them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "analysis.h"
#include "common/error_codes.h"
#include "resizer/foreign/raid_member.h"
#include "support/memory_disk.h"

namespace {

// The shifts are done as int before they are widened, and 30 is the furthest that a 32-bit int
// allows.
constexpr std::uint64_t KiB = 1 << 10, MiB = 1 << 20, GiB = 1 << 30;

// One volume and what other tools say of it. An empty freeCommand skips the comparison of free
// blocks, as for swap areas.
struct Case {
  std::string name;
  std::string command;
  std::uint64_t bytes;
  std::uint32_t type;
  std::string blkidType;
  std::string freeCommand;  // the tool that knows how many blocks are free
  std::string freeText;     // stands in front of their number
  std::uint32_t sectorSize = 512;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.command; }

class RecognitionOfVolumes : public testing::TestWithParam<Case> {};

TEST_P(RecognitionOfVolumes, AgreesWithTheirTools) {
  const Case& c = GetParam();
  // The first word is the program. For a command without a space find() gives npos, and substr()
  // then takes all of it.
  SKIP_WITHOUT(c.command.substr(0, c.command.find(' ')));
  Volume volume = makeVolume(c.command, c.bytes, c.sectorSize);
  auto partition = partitionOn(volume);
  EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, c.type);
  // Compares the test's own expectation with blkid, so a tool that makes something else than the
  // row says is noticed here.
  EXPECT_EQ(c.blkidType, blkid(volume, "TYPE"));
  EXPECT_EQ(idOf(partition), blkid(volume, "UUID"));
  EXPECT_LE(partition.bootSectorSize, volume.sectors());
  const std::uint64_t unit = partition.sectorsPerBlock;
  // The tool may leave a rest at the end that is too small for a block. With blocks of 8 sectors
  // at most 7 may be missing.
  EXPECT_GT(partition.bootSectorSize + std::max<std::uint64_t>(unit, 8), volume.sectors());

  partition.candidates = 0;  // only the type that it has
  EXPECT_EQ(resizer::QuickCheckPartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, c.type);
  EXPECT_FALSE(resizer::HasLostItsFolders(partition));
  // An ext label has 16 bytes. The 7 characters of 東京タワー今日 take 3 each, so 5 of them fit and one
  // byte of the sixth remains. The resizer's label is the 15 whole bytes.
  const std::string label = labelOf(partition), stored = blkid(volume, "LABEL");
  EXPECT_EQ(label, stored.substr(0, label.size()));
  EXPECT_LT(stored.size() - label.size(), 4u) << "only a character that the field cuts may be left out";
  if (c.freeCommand.empty()) return;
  const std::string report = volume.run(c.freeCommand);
  std::smatch found;
  // `found` points into `report`, so the text must outlive it. freeText is part of a regular
  // expression, which is why its parentheses are escaped.
  ASSERT_TRUE(std::regex_search(report, found, std::regex(c.freeText + "\\s*(\\d+)"))) << report;
  EXPECT_EQ(std::to_string(partition.freeBlocks), found[1]);
}

// The digit comes from the type number: 4 gives "ext4", 5 "ext3" and 6 "ext2". It depends on these
// values of FSType.
Case ext(std::string name, std::string command, std::uint64_t bytes, std::uint32_t type,
         std::uint32_t sectorSize = 512) {
  return {std::move(name), std::move(command), bytes,     type, "ext" + std::to_string(8 - type),
          "dumpe2fs -h",   "Free blocks:",     sectorSize};
}

using namespace resizer::FSType;

// The rows differ in what changes the arithmetic: sizes from 400 KiB to 600 GiB, units from 512
// bytes to 64 KiB, sectors of 512 and 4096 bytes, and features that change the layout. Their names
// become test names, so they must be unique and made of letters, digits or underscores.
INSTANTIATE_TEST_SUITE_P(
    , RecognitionOfVolumes,
    testing::Values(
        ext("Ext4AsMadeToday", "mkfs.ext4 -q", 64 * MiB, ext4),
        ext("Ext4Small", "mkfs.ext4 -q -L ünï", 400 * KiB, ext4),
        ext("Ext4On4KSectors", "mkfs.ext4 -q -b 4096 -L 東京タワー今日", 64 * MiB, ext4, 4096),
        ext("Ext4Large", "mkfs.ext4 -q -E nodiscard", 100 * GiB, ext4),
        ext("Ext4EveryFeature",
            "mkfs.ext4 -q -O "
            "orphan_file,casefold,encrypt,quota,project,verity,inline_data,ea_inode,large_dir,fast_commit,"
            "metadata_csum_seed,mmp,stable_inodes",
            64 * MiB, ext4),
        ext("Ext4BigAllocation", "mkfs.ext4 -q -O bigalloc -C 65536 -b 4096", 256 * MiB, ext4),
        ext("Ext4BigAllocation1K", "mkfs.ext4 -q -O bigalloc -C 16384 -b 1024", 64 * MiB, ext4),
        ext("Ext4WithoutJournal", "mkfs.ext4 -q -O ^has_journal,^64bit,^metadata_csum", 20 * MiB, ext4),
        ext("Ext4MetaGroups", "mkfs.ext4 -q -O meta_bg,^resize_inode -b 1024", 300 * MiB, ext4),
        ext("Ext4LargeBlocks", "mkfs.ext4 -q -F -b 65536", 512 * MiB, ext4),
        ext("Ext3", "mkfs.ext3 -q -L 'Привет'", 20 * MiB, ext3),
        ext("Ext3Blocks2K", "mkfs.ext3 -q -b 2048", 20 * MiB, ext3),
        ext("Ext2", "mkfs.ext2 -q -L plain", 5 * MiB, ext2),
        ext("Ext2FirstRevision", "mkfs.ext2 -q -r 0 -O none", 40 * MiB, ext2),
        ext("Ext2SparseSuper2", "mkfs.ext2 -q -O sparse_super2,^resize_inode", 40 * MiB, ext2),
        Case{"ReiserFs", "mkreiserfs -q -f -f -l Grüße", 64 * MiB, reiserFs, "reiserfs", "debugreiserfs", "blocks\\):"},
        Case{"ReiserFsSmallBlocks", "mkreiserfs -q -f -f -b 1024", 64 * MiB, reiserFs, "reiserfs", "debugreiserfs",
             "blocks\\):"},
        Case{"ExFat", "mkfs.exfat -L 'Köln 東京'", 64 * MiB, exFat, "exfat", "dump.exfat", "Free Clusters:"},
        Case{"ExFatSmallClusters", "mkfs.exfat -c 512", 300 * MiB, exFat, "exfat", "dump.exfat", "Free Clusters:"},
        Case{"ExFatLarge", "mkfs.exfat", 600 * GiB, exFat, "exfat", "dump.exfat", "Free Clusters:"},
        Case{"Swap", "mkswap -L 'Ausgelagert für'", 10 * MiB, linuxSwap, "swap", "", ""},
        Case{"SwapOn4KSectors", "mkswap", 10 * MiB, linuxSwap, "swap", "", "", 4096}),
    [](const auto& test) { return test.param.name; });

TEST(Recognition, KnowsPhysicalVolumesOfLvm) {
  SKIP_WITHOUT("pvcreate");
  Volume volume(16 * MiB);
  try {
    // The loop device is released whether or not pvcreate succeeds. Its status is kept in r
    // beforehand, because losetup -d would replace it.
    volume.run("d=$(losetup -f --show {}) && { pvcreate -q $d; r=$?; losetup -d $d; exit $r; }");
  } catch (const std::exception& error) {
    GTEST_SKIP() << "no loop devices here: " << error.what();
  }
  auto partition = partitionOn(volume);
  EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, lvm);
  EXPECT_EQ(partition.bootSectorSize, volume.sectors());
  std::string id = blkid(volume, "UUID");
  // blkid shows the identifier with hyphens and the record holds the start of it without them, so
  // the first 16 characters are compared.
  std::erase(id, '-');
  EXPECT_EQ(idOf(partition), id.substr(0, 16));
}

// The same superblock stands at the end both times. A file system of 262000 KiB, or 524000
// sectors, ends before it and can be half of a mirror. One made over all 524288 sectors claims the
// superblock's place too, so the mirror is gone.
TEST(Recognition, TellsHalvesOfMirrorsFromVolumesThatWereMadeOverThem) {
  SKIP_WITHOUT("mkfs.fat");
  for (const bool isHalf : {false, true}) {
    Volume volume = makeVolume("mkfs.fat -a -F 16 -s 64 {}" + std::string(isHalf ? " 262000" : ""), 256 * MiB);
    // At least 16 sectors from the end, rounded down to a multiple of 8: (524288 - 16) / 8 * 8 =
    // 524272.
    const std::uint64_t superblock = (volume.sectors() - 16) / 8 * 8;
    std::string place(8, '\0');
    for (std::size_t i = 0; i < place.size(); ++i) place[i] = static_cast<char>(superblock >> 8 * i);
    // The superblock names its own sector at byte 144, lowest byte first.
    edit(volume, {{superblock * 512, "\xFC\x4E\x2B\xA9\1"}, {superblock * 512 + 144, place}});
    auto partition = partitionOn(volume);
    EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
    // Holds in both rounds: the clusters of 64 sectors end before the superblock even when the
    // volume's stated size reaches past it. fileSystemSize alone thus can't tell the two apart.
    EXPECT_LE(partition.fileSystemSize, superblock);
    EXPECT_EQ(resizer::isRaidMember(partition), isHalf);
  }
}

// A raid that was last used well before the file system was made can't have held it. Each row
// changes one reason to believe or doubt those times. Half a day between them is not enough, two
// days are. Times that contradict each other, such as a last use before the creation, prove
// nothing, and the raid is then still taken for real.
TEST(Recognition, TellsRaidsFromWhatWasMadeInTheirPlace) {
  constexpr std::uint32_t birth = 1'600'000'000, day = 24 * 60 * 60, mirror = 1, stripes = 0;
  // The file system takes 15 of 20 MiB, which leaves room for a superblock behind it. It has no
  // checksums, because its times are edited below and a checksum would no longer fit.
  Volume volume =
      makeVolume("E2FSPROGS_FAKE_TIME=" + std::to_string(birth) + " mkfs.ext4 -q -O ^metadata_csum {} 15M", 20 * MiB);
  auto partition = partitionOn(volume);
  ASSERT_EQ(resizer::ProbePartition(partition).code(), 0u);
  MemoryDisk disk(8192);
  const struct {
    const char* name;
    std::uint32_t level, creation, lastUse, data;
    bool isMember;
    // By default the volume was made and last written at `birth`. Only the last two rows give it
    // other times.
    std::uint32_t made = birth, lastWritten = birth;  // the volume
  } cases[] = {
      {"used before", mirror, birth - 9 * day, birth - 2 * day, 0, false},
      {"used on the same day", mirror, birth - 9 * day, birth - day / 2, 0, true},
      {"stripes don't tell of writes", stripes, birth - 9 * day, birth - 2 * day, 0, true},
      {"the clock fell back", mirror, birth, birth - 2 * day, 0, true},
      {"the clock was never set", mirror, day, birth - 2 * day, 0, true},
      {"what it held is gone", mirror, birth - 9 * day, birth, 1024, false},
      {"the clock has fallen back since", mirror, birth - 9 * day, birth - 2 * day, 0, true, birth, birth - 2 * day},
      {"the clock was ahead", mirror, birth - 9 * day, birth - 2 * day, 0, true, 0xFFFF'0000, 0xFFFF'0000},
  };
  for (const auto& given : cases) {
    SCOPED_TRACE(given.name);
    constexpr std::uint64_t superblock = 1024;
    const auto bytesOf = [](const std::uint32_t& time) {
      return std::string(reinterpret_cast<const char*>(&time), sizeof time);
    };
    // The partition was probed once, before the loop, so isRaidMember has to read these times from
    // the volume itself.
    edit(volume, {{superblock + 48, bytesOf(given.lastWritten)}, {superblock + 264, bytesOf(given.made)}});
    std::array<std::uint32_t, 128> words{0xA92B4EFC, 1};
    words[16] = given.creation;
    words[18] = given.level;
    // Where the raid's data starts. With 1024 a file system at sector 0 lies outside that data, so
    // it was made later.
    words[32] = given.data;
    words[48] = given.lastUse;
    const auto writeAt = [&](Fdisk::SimpleDisk& member, std::uint32_t place) {
      words[36] = place;
      // ASSERT_TRUE ends only this lambda. The checks after the call still run.
      ASSERT_TRUE(member.io(IoOp::Write, place, words.data(), 1).ok());
    };
    writeAt(disk, 8);
    // Here the superblock is on one disk and the file system on another, which is handed over as a
    // span of one.
    EXPECT_EQ(resizer::isRaidMember(disk, {&partition, 1}), given.isMember);
    // Over an older file system, and behind one that was made smaller.
    for (const std::uint32_t place : {8u, 40944u}) {
      writeAt(volume, place);
      EXPECT_EQ(resizer::isRaidMember(partition), given.isMember) << place;
      // Wiped again, so that the next place and the next row are judged on their own superblock.
      edit(volume, {{std::uint64_t{place} * 512, std::string(512, '\0')}});
    }
  }
}

using namespace std::string_literals;

// A volume, the bytes to change in it and what must come of it. Error 0 with type none means that
// nothing is recognised, and that is no failure.
struct Damage {
  std::string name;
  std::string command;
  std::vector<Edit> edits;
  std::uint32_t error, type;
  std::uint64_t missingSectors = 0;  // at the end of the partition
};

void PrintTo(const Damage& c, std::ostream* out) { *out << c.command; }

/// As a swap area lists its bad pages.
std::string numbersTo(unsigned last) {
  std::string bytes;
  // Each number takes 4 bytes, lowest first. Only the lower 16 bits are written, which is enough
  // up to 65535.
  for (unsigned i = 1; i <= last; ++i) bytes += {static_cast<char>(i), static_cast<char>(i >> 8), '\0', '\0'};
  return bytes;
}

class RecognitionOfDamage : public testing::TestWithParam<Damage> {};

TEST_P(RecognitionOfDamage, NamesTheFileSystemAndWhatIsWrong) {
  const Damage& c = GetParam();
  // Without a command the volume starts blank, and the edits are all that is on it.
  Volume volume = c.command.empty() ? Volume(40 * MiB) : makeVolume(c.command, 40 * MiB);
  edit(volume, c.edits);
  auto partition = partitionOn(volume);
  // Only the partition gets smaller. The file system still states its full size and so reaches
  // past the end.
  partition.size -= c.missingSectors;
  EXPECT_EQ(resizer::ProbePartition(partition).code(), c.error);
  EXPECT_EQ(partition.error.code(), c.error);
  EXPECT_EQ(partition.type, c.type);
  if (c.error == resizer::ErrorCode::corruptStructure) {
    EXPECT_GT(partition.bootSectorSize + 8, volume.sectors()) << "a damaged volume still has its size";
  }
  if (c.error == 0) return;
  // A fresh record, since the first already carries the outcome of its probe. The thrown error has
  // to name the same type that ProbePartition stores.
  auto untried = partitionOn(volume);
  untried.size -= c.missingSectors;
  EXPECT_THAT([&] { resizer::RecogniseFileSystem(untried, partition); },
              testing::Throws<resizer::ErrorInSuperblock>(testing::Field(&resizer::ErrorInSuperblock::type, c.type)));
}

// In bytes from the start of the volume, as the edits count.
constexpr std::uint64_t extSuper = 1024, reiserSuper = 65536;

// Some rows sit right at a limit. A swap area lists bad pages from byte 1536 up to the 10 bytes of
// its signature, so (4096 - 1536 - 10) / 4 gives 637 of them. One usable page is enough, none
// isn't. Page 5 listed twice is refused. The microseconds in VinumMicroseconds are 0x000F4240 =
// 1000000, one more than a second can have. A file system one sector longer than its partition is
// still named, but with invalidPartitionSize.
INSTANTIATE_TEST_SUITE_P(
    , RecognitionOfDamage,
    testing::Values(
        Damage{
            "Ext4Checksum", "mkfs.ext4 -q", {{extSuper + 48, "\1\0\0\0"s}}, resizer::ErrorCode::corruptStructure, ext4},
        Damage{"Ext4FutureVersion",
               "mkfs.ext4 -q",
               {{extSuper + 99, "\1"}},
               resizer::ErrorCode::unsupportedFSVersion,
               ext4},
        Damage{"Ext3FreeBlocks",
               "mkfs.ext3 -q",
               {{extSuper + 12, "\xFF\xFF\xFF"}},
               resizer::ErrorCode::corruptStructure,
               ext3},
        Damage{"Ext4LongerThanItsRoom", "mkfs.ext4 -q", {}, resizer::ErrorCode::invalidPartitionSize, ext4, 1},
        Damage{"Ext4BackupSuperblock", "mkfs.ext4 -q", {{extSuper + 90, "\3"}}, 0, none},
        Damage{"Ext4Inodes", "mkfs.ext4 -q", {{extSuper, "\1"}}, 0, none},
        Damage{"ReiserFsRoot",
               "mkreiserfs -q -f -f",
               {{reiserSuper + 8, "\0\0\0\0"s}},
               resizer::ErrorCode::corruptStructure,
               reiserFs},
        Damage{
            "ReiserFsOwnJournal", "mkreiserfs -q -f -f -s 513", {}, resizer::ErrorCode::unsupportedFSVersion, reiserFs},
        Damage{"ReiserFsFirstPlace",
               "",
               {{8192, "\0\x20\0\0\1\0\0\0\1\0\0\0\0\x10\0\0\0\0\1\0ReIsErFs"s}},
               resizer::ErrorCode::unsupportedFSVersion,
               reiserFs},
        Damage{"ReiserFsLongerThanItsRoom",
               "mkreiserfs -q -f -f",
               {},
               resizer::ErrorCode::invalidPartitionSize,
               reiserFs,
               8},
        Damage{"ExFatRevision", "mkfs.exfat", {{104, "\x0A"}}, resizer::ErrorCode::unsupportedFSVersion, exFat},
        Damage{"ExFatLongerThanItsRoom", "mkfs.exfat", {}, resizer::ErrorCode::invalidPartitionSize, exFat, 1},
        Damage{"SwapVersion", "mkswap", {{1024, "\2"}}, resizer::ErrorCode::unsupportedFSVersion, linuxSwap},
        Damage{"SwapLongerThanItsRoom", "mkswap", {}, resizer::ErrorCode::invalidPartitionSize, linuxSwap, 8},
        Damage{"SwapBadPageTwice", "mkswap", {{1032, "\2"}, {1536, "\5\0\0\0\5"s}}, 0, none},
        Damage{"SwapWithAsManyBadPagesAsItCanList", "mkswap", {{1032, "\x7D\2"}, {1536, numbersTo(637)}}, 0, linuxSwap},
        Damage{"SwapOfOneUsablePage", "mkswap", {{1028, "\1\0\0\0"s}}, 0, linuxSwap},
        Damage{"SwapOfNoUsablePage", "mkswap", {{1028, "\0\0\0\0"s}}, 0, none},
        Damage{"OldSwap", "", {{0, "\xFE\x7F"}, {4086, "SWAP-SPACE"}}, 0, linuxSwap},
        Damage{"OldSwapWithoutPages", "", {{4086, "SWAP-SPACE"}}, 0, none},
        Damage{"Asm", "", {{32, "ORCLDISK"}}, 0, oracleAsm}, Damage{"Vinum", "", {{4096, "VINUM-1\0"s}}, 0, vinum},
        Damage{"VinumOld", "", {{4096, "IN VINO\0"s}}, 0, vinum},
        Damage{"VinumMicroseconds", "", {{4096, "VINUM-1\0"s}, {4096 + 88 + 4, "\0\x0F\x42\x40"s}}, 0, none}),
    [](const auto& test) { return test.param.name; });

TEST(Recognition, AnExFatIsNeverFullyChecked) {
  Volume volume = makeVolume("mkfs.exfat -L photos", 40 * MiB);
  auto partition = partitionOn(volume);
  // The full check is refused, but the record still gets the type and the free blocks, and
  // `verified` stays false.
  EXPECT_EQ(resizer::CheckPartition(partition).code(), resizer::ErrorCode::unsupportedFS);
  EXPECT_FALSE(partition.verified);
  EXPECT_EQ(partition.type, exFat);
  EXPECT_NE(partition.freeBlocks, 0u);
}

TEST(Recognition, AnUnreadableSectorHidesOnlyWhatLiesInIt) {
  MemoryDisk disk(64 * MiB / 512);
  Volume volume = makeVolume("mkfs.ext4 -q", 64 * MiB);
  ASSERT_TRUE(volume.io(IoOp::Read, 0, disk.bytes().data(), volume.sectors()).ok());
  // Sector 128 is byte 65536, where a ReiserFS would have its superblock. The one of ext4 is in
  // sector 2, so it is found although the other places can't be read.
  disk.unreadable = {0, 128};
  auto partition = partitionOn(disk);
  EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, ext4);

  // Now the superblock of ext4 can't be read. As nothing else is recognised, the failed read is
  // reported, with the disk's own error as its cause.
  disk.unreadable = {0, 2};
  partition = partitionOn(disk);
  const Common::Error error = resizer::ProbePartition(partition);
  EXPECT_EQ(error.code(), resizer::ErrorCode::readFailed);
  EXPECT_EQ(error.cause().code(), Common::ErrorCode::systemStatus);
  EXPECT_EQ(partition.type, none);
}

TEST(Recognition, AnUnreadableFolderDoesntBringAnOlderFileSystemBack) {
  Volume volume = makeVolume("mkreiserfs -q -f -f", 64 * MiB);
  // Made over the ReiserFS with few inodes, no journal and no discard, so that little is
  // overwritten and the older file system can still be recognised beneath.
  volume.run("mkfs.ext4 -q -F -b 4096 -N 16 -E nodiscard -O ^has_journal,^resize_inode {}");
  MemoryDisk disk(volume.sectors());
  ASSERT_TRUE(volume.io(IoOp::Read, 0, disk.bytes().data(), volume.sectors()).ok());
  // Block 1 of 4096 bytes starts at sector 8. The descriptors there lead to the inodes and so to
  // the folders.
  constexpr std::uint64_t groupDescriptors = 8;
  for (const bool isBad : {false, true}) {
    if (isBad) disk.unreadable = {groupDescriptors};
    auto partition = partitionOn(disk);
    EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
    EXPECT_EQ(partition.type, ext4) << isBad;
  }
  // Zeroes are read without an error, and they say that the folders are gone. An unreadable sector
  // says nothing, which is why the type stays ext4 in the loop above. The mark has to be cleared
  // too, or the sector would still fail to read.
  std::ranges::fill(disk.sector(groupDescriptors), std::byte{0});
  disk.unreadable.clear();
  auto partition = partitionOn(disk);
  EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, reiserFs) << "its folders are there, and the others' aren't";
}

TEST(Recognition, CancellingLeavesTheRecordAsItWas) {
  MemoryDisk disk(100);
  // Set before the call, so the probe ends at its first look at the flag.
  const std::atomic<std::uint8_t> cancel = 1;
  auto partition = partitionOn(disk);
  partition.cancelFlag = &cancel;
  partition.type = ext3;
  EXPECT_EQ(resizer::ProbePartition(partition).code(), resizer::ErrorCode::canceled);
  EXPECT_EQ(partition.type, ext3);
  // Cancelling is told only by the returned error. The record keeps its earlier type and gets no
  // error of its own.
  EXPECT_TRUE(partition.error.ok());
}

}  // namespace
