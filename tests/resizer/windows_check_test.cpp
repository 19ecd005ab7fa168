// The full check of FAT and NTFS volumes: what it counts, and what it finds wrong.

#include <gtest/gtest.h>

#include "analysis.h"
#include "resizer/fat/fat_processor.h"
#include "resizer/ntfs/ntfs_processor.h"

namespace {

using namespace resizer::ErrorCode;
using namespace std::string_literals;

constexpr std::uint64_t MiB = 1 << 20;

// Directories include the root, so a volume with a single folder counts 2.
struct Content {
  std::uint64_t files, directories, bytes;

  bool operator==(const Content&) const = default;
};
void PrintTo(const Content& c, std::ostream* out) {
  *out << c.files << " files, " << c.directories << " directories, " << c.bytes << " bytes";
}

struct Result {
  std::uint32_t error, flags;
  Content content;
};

Result check(Fdisk::SimpleDisk& disk) {
  auto partition = partitionOn(disk);
  const std::uint32_t error = resizer::CheckPartition(partition).code();
  EXPECT_EQ(partition.verified, error == 0);
  const auto& values = partition.processorValues;
  return {error, partition.processorFlags, {values[3], values[4], values[0]}};
}

/// Three clusters of 512 bytes from 3 on, a directory at 6, a file of two clusters in it, and a free rest.
const std::string makeSmallFat32 =
    "f=$(mktemp) && v={} && mkfs.fat -F 32 -s 1 -n LABEL $v && head -c 1500 /dev/zero > $f && "
    "mcopy -i $v $f ::/first && mmd -i $v ::/folder && head -c 1000 /dev/zero > $f && "
    "mcopy -i $v $f '::/folder/A file with a long name' && rm $f";

// 32 reserved sectors and two tables of 630 put the data at sector 1292. Cluster 2 lies there, so
// cluster 6 begins four sectors later. Another volume size would move these places.
constexpr std::uint64_t fatTable = 32 * 512, fatData = 1292 * 512, rootEntries = fatData, folder = fatData + 4 * 512;

struct FatCase {
  std::string name;
  std::vector<Edit> edits;
  std::uint32_t error, flags;
  Content content;
};
void PrintTo(const FatCase& c, std::ostream* out) { *out << c.name; }

class DamagedFat : public testing::TestWithParam<FatCase> {};

TEST_P(DamagedFat, ComparesDirectoriesWithTheTable) {
  const FatCase& c = GetParam();
  SKIP_WITHOUT("mcopy");
  Volume volume = makeVolume(makeSmallFat32, 40 * MiB);
  edit(volume, c.edits);
  const Result result = check(volume);
  EXPECT_EQ(result.error, c.error);
  if (c.error) return;
  EXPECT_EQ(result.flags, c.flags);
  EXPECT_EQ(result.content, c.content);
}

/// An entry of the first table. The second one differs from it then.
Edit entry(std::uint64_t cluster, std::uint32_t next) {
  // Four bytes per cluster, in the order of a little-endian machine, as FAT stores them. The
  // length is passed because links contain zero bytes.
  return {fatTable + 4 * cluster, {reinterpret_cast<const char*>(&next), sizeof next}};
}
constexpr std::uint32_t last = 0x0FFFFFFF, differ = resizer::FATProcessor::TablesDiffer,
                        needsCheck = resizer::FATProcessor::NeedsCheck;

// A lost chain counts as a file, 20 to 30 giving 1024 bytes, but a ring has no first cluster and
// adds nothing. The file of 1500 bytes needs three clusters: a fourth counts as lost, while a
// chain of two is an error. Another end mark does not make the tables differ. Offset 32 in the
// folder is its entry for the parent, offset 21 of a root entry the top byte of the first cluster,
// and offset 13 of a long name entry the checksum of the short name.
INSTANTIATE_TEST_SUITE_P(
    , DamagedFat,
    testing::Values(
        FatCase{"Sound", {}, 0, 0, {2, 2, 2500}}, FatCase{"OtherEndMark", {entry(5, 0x0FFFFFF8)}, 0, 0, {2, 2, 2500}},
        FatCase{"LostFile", {entry(20, 30), entry(30, last)}, 0, differ | needsCheck, {3, 2, 2500 + 1024}},
        FatCase{"LostRing", {entry(20, 30), entry(30, 20)}, 0, differ | needsCheck, {2, 2, 2500}},
        FatCase{"FileLongerThanItsSize", {entry(5, 20), entry(20, last)}, 0, differ | needsCheck, {3, 2, 2500 + 512}},
        FatCase{"FileShorterThanItsSize", {entry(4, last)}, invalidFileSize},
        FatCase{"FileEndsInBadCluster", {entry(4, 0x0FFFFFF7)}, corruptFAT},
        FatCase{"FilesShareACluster", {entry(4, 7)}, corruptFAT}, FatCase{"FolderIsARing", {entry(6, 6)}, corruptFAT},
        FatCase{"FolderWithoutParent", {{folder + 32, "x"}}, corruptDirectory},
        FatCase{"FolderOutsideTheVolume", {{rootEntries + 2 * 32 + 21, "\xFF"}}, corruptDirectory},
        FatCase{
            "LongNameOfAnother", {{folder + 64 + 13, "\0"s}}, 0, resizer::FATProcessor::InvalidLongName, {2, 2, 2500}}),
    [](const auto& test) { return test.param.name; });

TEST(FatCheck, CountsLikeTheToolsThatFilledTheVolume) {
  SKIP_WITHOUT("mcopy");
  const std::string source = "/usr/include/asm-generic";
  const auto number = [](const std::string& command) { return std::stoull(runTool(command)); };
  const std::string list = "find " + source + " -type f ";
  // The 2 stands for the root and the copied folder, and holds while the source has no folders
  // inside.
  const Content expected{number(list + "| wc -l"), 2, number(list + "-exec cat {} + | wc -c")};
  // 38 MiB make at most 2432 clusters of 16 KiB, few enough for 12-bit entries; in single sectors
  // they exceed the 65524 that FAT16 can have.
  for (const char* make : {"mkfs.fat -F 12 -s 32", "mkfs.fat -F 16", "mkfs.fat -F 32 -s 1"}) {
    Volume volume = makeVolume(make, 38 * MiB);
    volume.run("mcopy -s -i {} " + source + " ::");
    const Result result = check(volume);
    EXPECT_EQ(result.error, 0u) << make;
    EXPECT_EQ(result.flags, 0u) << make;
    EXPECT_EQ(result.content, expected) << make;
  }
}

/// Runs commands of the shell in the root directory of an NTFS volume.
void runInside(const Volume& volume, const std::string& commands) {
  // The mount runs in the background, and the loop also ends if its process dies. The commands get
  // a subshell, since a shell standing inside the mount would keep it busy. Waiting for the
  // process after the unmount lets it write everything out before the volume is read, and r
  // carries the commands' status to the end.
  volume.run(
      "m=$(mktemp -d) && v={} && { ntfs-3g -o no_detach $v $m & p=$!; "
      "until mountpoint -q $m || ! kill -0 $p; do sleep 0.05; done; "
      "mountpoint -q $m && (cd $m && " +
      commands + "); r=$?; umount $m; wait $p; rmdir $m; exit $r; }");
}

TEST(NtfsCheck, FollowsLargeFoldersAndFilesInManyPieces) {
  SKIP_WITHOUT("ntfs-3g");
  Volume volume = makeVolume("mkntfs -F -Q -c 512", 100 * MiB);
  try {
    // A trial mount: failing here skips the test, while a failure of the real commands below
    // counts.
    runInside(volume, "true");
  } catch (const std::exception& error) {
    GTEST_SKIP() << "nothing can be mounted here: " << error.what();
  }
  // Both files grow by turns in steps of 600 bytes, more than a cluster, which splits them into
  // pieces.
  runInside(volume,
            "mkdir folder && i=0 && while [ $i -lt 1500 ]; do printf %600d 1 >> one; printf %600d 1 >> other; "
            "printf 12345 > \"folder/a rather long name for file $i\"; i=$((i+1)); done; ln one folder/again");
  const Result result = check(volume);
  EXPECT_EQ(result.error, 0u);
  EXPECT_EQ(result.flags, 0u);
  // 1500 small files plus the two large ones; the second name of one is not counted again.
  EXPECT_EQ(result.content, (Content{1502, 2, 1500 * (600 + 600 + 5)}));
}

TEST(NtfsCheck, ComparesRecordsIndexesAndBitmaps) {
  SKIP_WITHOUT("mkntfs");
  constexpr std::uint64_t cluster = 4096, records = 4 * cluster, recordBitmap = 2 * cluster;
  constexpr std::uint64_t rootIndex = 0x505 * cluster, bitmap = 0x507 * cluster;
  // The boot sector already begins with EB, so the first case changes nothing. Byte 100 of the
  // bitmap marks cluster 800, which no file owns; that is flagged and no error. EF clears bit 4,
  // the first cluster of the records. FE clears the bit of record 0, and 10 sets that of record
  // 20. In an index block, offset 16 is its own number and offset 28 the length of its entries.
  const struct {
    Edit edit;
    std::uint32_t error, flags;
  } cases[] = {
      {{0, "\xEB"}, 0, 0},
      {{bitmap + 100, "\1"}, 0, resizer::NTFSProcessor::UnclaimedClusters},
      {{bitmap, "\xEF"}, corruptBlockBitmap, 0},
      {{recordBitmap, "\xFE"}, corruptMFTBitmap, 0},
      {{recordBitmap + 2, "\x10"}, corruptMFTBitmap, 0},
      {{rootIndex, "BAAD"}, corruptIndex, 0},
      {{rootIndex + 16, "\1"}, corruptIndex, 0},
      {{rootIndex + 24 + 4, "\1"}, corruptIndex, 0},
      {{records + 7 * 1024, "BAAD"}, corruptFileRecord, 0},
  };
  for (const auto& each : cases) {
    Volume volume = makeVolume("mkntfs -F -Q", 40 * MiB);
    edit(volume, {each.edit});
    const Result result = check(volume);
    EXPECT_EQ(result.error, each.error) << each.edit.place;
    EXPECT_TRUE(each.error || result.flags == each.flags) << each.edit.place;
  }
}

}  // namespace
