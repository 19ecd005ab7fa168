// Volumes of FAT and NTFS, made, filled and judged by their tools.

#include <gtest/gtest.h>

#include <regex>

#include "analysis.h"
#include "support/memory_disk.h"

namespace {

constexpr std::uint64_t KiB = 1 << 10, MiB = 1 << 20, GiB = 1 << 30;

/// The number that stands behind a text in what a tool says.
std::uint64_t numberIn(const std::string& report, const std::string& pattern) {
  // The pattern may not contain a group of its own, or found[1] would no longer be the number. A
  // miss throws the whole report, so the test shows what the tool said.
  std::smatch found;
  if (!std::regex_search(report, found, std::regex(pattern + "\\s*(\\d+)"))) throw std::runtime_error(report);
  return std::stoull(found[1]);
}

struct Case {
  std::string name;
  std::string make;
  std::string fill;
  std::string label;
  std::uint64_t bytes;
  std::uint32_t type;
  std::uint32_t sectorSize = 512;
  unsigned codePage = 850;
};

void PrintTo(const Case& c, std::ostream* out) { *out << c.make; }

class WindowsVolumes : public testing::TestWithParam<Case> {
 protected:
  // The code page holds beyond a single test, so it is reset here, where a failed or skipped test
  // passes too.
  ~WindowsVolumes() override { Common::setOemCodePage(437); }
};

TEST_P(WindowsVolumes, AreMeasuredLikeTheirToolsDo) {
  const Case& c = GetParam();
  // The first word of the command is the tool, such as mkfs.fat; the tools that fill the volume
  // are not looked for.
  SKIP_WITHOUT(c.make.substr(0, c.make.find(' ')));
  Volume volume(c.bytes + 3 * MiB, c.sectorSize);  // a search knows where a volume begins, but not where it ends
  const auto cut = [&](std::uint64_t bytes) { volume.run("truncate -s " + std::to_string(bytes)); };
  // The tool takes the size of the volume from the file, so the room behind it may be added only
  // after making and filling.
  cut(c.bytes);
  volume.run(c.make);
  if (!c.fill.empty()) volume.run(c.fill);
  cut(c.bytes + 3 * MiB);
  // FAT labels are bytes of a code page: those written under 866 would read as other letters under
  // 850.
  Common::setOemCodePage(c.codePage);

  auto partition = partitionOn(volume);
  EXPECT_EQ(resizer::ProbePartition(partition).code(), 0u);
  EXPECT_EQ(partition.type, c.type);
  EXPECT_EQ(idOf(partition), blkid(volume, "UUID"));

  partition.candidates = 0;  // only the type that it has
  EXPECT_EQ(resizer::QuickCheckPartition(partition).code(), 0u);
  EXPECT_FALSE(resizer::HasLostItsFolders(partition));
  EXPECT_EQ(partition.type, c.type);
  EXPECT_EQ(labelOf(partition), c.label);
  if (c.type == resizer::FSType::ntfs) {
    EXPECT_EQ(partition.blockCount, numberIn(volume.run("ntfsinfo -m"), "Volume Size in Clusters:"));
    EXPECT_EQ(partition.freeBlocks, numberIn(volume.run("ntfscluster -i"), "clusters of free space\\s*:"));
    EXPECT_EQ(partition.bootSectorSize, c.bytes / c.sectorSize);
    // 100 MiB in sectors of 512 make 204800, and the copy of the boot sector lies in the last one,
    // 204799.
    EXPECT_EQ(partition.bootRecordCopies[0], partition.bootSectorSize - 1);
  } else {
    const std::string report = volume.run("fsck.fat -nv {} || true");  // it refuses labels in other scripts
    std::smatch sectors;
    EXPECT_TRUE(std::regex_search(report, sectors, std::regex("(\\d+) sectors total"))) << report;
    EXPECT_EQ(std::to_string(partition.bootSectorSize), sectors[1]);
    // The report says used/total clusters behind the files, so this takes the first number and the
    // next pattern skips it.
    const std::uint64_t used = numberIn(report, "files,");
    EXPECT_EQ(partition.blockCount, numberIn(report, "files, \\d+/"));
    EXPECT_EQ(partition.freeBlocks, partition.blockCount - used);
    // mkfs.fat keeps the FAT32 copy of the boot sector in sector 6; zero says that none was found.
    EXPECT_EQ(partition.bootRecordCopies[0], c.type == resizer::FSType::fat32 ? 6u : 0u);
  }
}

using resizer::FSType::fat16, resizer::FSType::fat32, resizer::FSType::none, resizer::FSType::ntfs;

const std::string copyHeaders = "mcopy -s -i {} /usr/include/asm-generic ::";
const std::string copyShell = "ntfscp -f {} /bin/sh /shell";
/// mtools know a code page only by their settings.
const std::string labelInCyrillic =
    "f=$(mktemp); echo 'drive x: file=\"{}\" codepage=866' > $f; MTOOLSRC=$f mlabel x:ДИСК; r=$?; rm $f; exit $r";

// FAT12 is reported as fat16. The cases reach for the edges of the formats: a single table,
// clusters of one sector or of 64 KiB, sectors of 4096 bytes. Clusters of 2 MiB are 4096 sectors,
// more than the one byte in the boot sector can hold as a plain count. FAT labels depend on the
// code page, while NTFS stores UTF-16. Sizes up to 2000 GiB are practical because the files have
// holes.
INSTANTIATE_TEST_SUITE_P(
    , WindowsVolumes,
    testing::Values(Case{"Floppy", "mkfs.fat -n DISK1", "mcopy -i {} /etc/passwd ::", "DISK1", 1440 * KiB, fat16},
                    Case{"Fat12", "mkfs.fat -F 12 -s 16", copyHeaders, "", 20 * MiB, fat16},
                    Case{"Fat16", "mkfs.fat -F 16", "mlabel -i {} ::GRÖSSE", "GRÖSSE", 64 * MiB, fat16},
                    Case{"Fat16SmallClusters", "mkfs.fat -F 16 -s 1 -f 1 -r 1024 -R 9", copyHeaders, "", 20 * MiB,
                         fat16},
                    Case{"Fat16LargeClusters", "mkfs.fat -F 16 -s 128", "", "", 2 * GiB, fat16},
                    Case{"Fat16On4KSectors", "mkfs.fat -F 16 -S 4096", "", "", 64 * MiB, fat16, 4096},
                    Case{"Fat32", "mkfs.fat -F 32", copyHeaders, "", 300 * MiB, fat32},
                    Case{"Fat32OtherScript", "mkfs.fat -F 32 -s 1", labelInCyrillic, "ДИСК", 64 * MiB, fat32, 512, 866},
                    Case{"Fat32Large", "mkfs.fat -F 32 -s 64 -n BIG", "", "BIG", 100 * GiB, fat32},
                    Case{"Fat32On4KSectors", "mkfs.fat -F 32 -S 4096 -s 1", "", "", 300 * MiB, fat32, 4096},
                    Case{"Ntfs", "mkntfs -F -Q -L 'Grüße aus 東京'", copyShell, "Grüße aus 東京", 100 * MiB, ntfs},
                    Case{"NtfsSmallClusters", "mkntfs -F -Q -c 512", copyShell, "", 30 * MiB, ntfs},
                    Case{"Ntfs64KClusters", "mkntfs -F -Q -c 65536 -L Данные", copyShell, "Данные", 300 * MiB, ntfs},
                    Case{"NtfsLargestClusters", "mkntfs -F -Q -c 2097152", copyShell, "", 600 * MiB, ntfs},
                    Case{"NtfsOn4KSectors", "mkntfs -F -Q -s 4096", copyShell, "", 100 * MiB, ntfs, 4096},
                    Case{"NtfsLarge", "mkntfs -F -Q", copyShell, "", 2000 * GiB, ntfs}),
    [](const auto& test) { return test.param.name; });

using namespace std::string_literals;

struct Damage {
  std::string name;
  std::string make;
  std::vector<Edit> edits;
  std::uint32_t type;
  // The two differ where damage lies outside the boot sector: the probe passes, and the quick
  // check finds it.
  std::uint32_t probeError, quickError;
  std::uint64_t missingSectors = 0;  // at the end of the partition
};

void PrintTo(const Damage& c, std::ostream* out) { *out << c.make; }

class DamagedWindowsVolumes : public testing::TestWithParam<Damage> {};

TEST_P(DamagedWindowsVolumes, KeepTheirTypeAndWhatCouldBeRead) {
  const Damage& c = GetParam();
  Volume volume = makeVolume(c.make, 40 * MiB);
  edit(volume, c.edits);
  auto partition = partitionOn(volume);
  // The volume stays whole, but the partition now has less room than the boot sector claims.
  partition.size -= c.missingSectors;
  EXPECT_EQ(resizer::ProbePartition(partition).code(), c.probeError);
  EXPECT_EQ(partition.type, c.type);
  // Allows every type again, so the quick check has to arrive at the type by itself.
  partition.candidates = ~0u;
  EXPECT_EQ(resizer::QuickCheckPartition(partition).code(), c.quickError);
  EXPECT_EQ(partition.type, c.type);
  // Without a type there is nothing more to compare, and volumes that do not fit are judged by
  // error and type alone.
  if (c.type == resizer::FSType::none || c.missingSectors) return;
  EXPECT_EQ(partition.bootSectorSize, volume.sectors());
  // The NTFS label is reached through the file records, so it is lost when the first of them is
  // damaged. FAT32 still yields it with the root directory overwritten, which leaves the boot
  // sector as its source.
  EXPECT_EQ(labelOf(partition), c.quickError == resizer::ErrorCode::corruptFileRecord ? "" : "KEPT");
}

using namespace resizer::ErrorCode;
const std::string makeFat32 = "mkfs.fat -F 32 -s 1 -n KEPT", makeFat16 = "mkfs.fat -F 16 -s 4 -n KEPT";
const std::string makeNtfs = "mkntfs -F -Q -L KEPT";
constexpr std::uint64_t fatTable = 32 * 512, fatData = 1292 * 512, ntfsRecords = 4 * 4096;

// Offset 8 in the table is entry 2, the root directory. Its ring needs a cluster full of x, as a
// zero entry would end the directory before the chain is followed. In a FAT boot sector, 42 is the
// version, 44 the root's cluster, 16 the number of tables and 13 the sectors per cluster, where 3
// is no power of two. For NTFS, 56 puts the mirror at cluster 4, on the records themselves; F8 is
// -8, a record of 2^8 = 256 bytes, and D8 is -40, an index block of 2^40. Offset 22 holds the
// in-use flag of record 6.
INSTANTIATE_TEST_SUITE_P(
    , DamagedWindowsVolumes,
    testing::Values(
        Damage{"Fat32Version", makeFat32, {{42, "\1"}}, fat32, unsupportedFSVersion, unsupportedFSVersion},
        Damage{"Fat32RootDirectoryIsFree", makeFat32, {{fatTable + 8, "\0\0\0\0"s}}, fat32, 0, corruptFAT},
        Damage{"Fat32RootDirectoryIsARing",
               makeFat32,
               {{fatTable + 8, "\2\0\0\0"s}, {fatData, std::string(512, 'x')}},
               fat32,
               0,
               corruptDirectory},
        Damage{"Fat32WithoutRootDirectory", makeFat32, {{44, "\0"s}}, none, 0, 0},
        Damage{"Fat32LongerThanItsRoom", makeFat32, {}, fat32, invalidPartitionSize, invalidPartitionSize, 2},
        Damage{"Fat16WithoutTables", makeFat16, {{16, "\0"s}}, none, 0, 0},
        Damage{"Fat16ClusterSize", makeFat16, {{13, "\3"}}, none, 0, 0},
        Damage{"Fat16LongerThanItsRoom", makeFat16, {}, fat16, invalidPartitionSize, invalidPartitionSize, 9},
        Damage{"NtfsMft", makeNtfs, {{ntfsRecords, "BAAD"}}, ntfs, 0, corruptFileRecord},
        Damage{"NtfsHalfWrittenMft", makeNtfs, {{ntfsRecords + 510, "zz"}}, ntfs, 0, corruptFileRecord},
        Damage{"NtfsFreeBitmap", makeNtfs, {{ntfsRecords + 6 * 1024 + 22, "\0"s}}, ntfs, 0, corruptMFTBitmap},
        Damage{"NtfsMirrorIsTheMft", makeNtfs, {{56, "\4\0\0"s}}, none, 0, 0},
        Damage{"NtfsRecordSize", makeNtfs, {{64, "\xF8"}}, none, 0, 0},
        Damage{"NtfsIndexBlockSize", makeNtfs, {{68, "\xD8"}}, none, 0, 0},
        Damage{"NtfsLongerThanItsRoom", makeNtfs, {}, ntfs, invalidPartitionSize, invalidPartitionSize, 2}),
    [](const auto& test) { return test.param.name; });

}  // namespace
