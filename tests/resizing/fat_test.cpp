// FAT volumes that mtools filled are formatted, resized, converted, copied and merged. fsck.fat and mtools judge.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/api_support.h"
#include "resizer/analysis.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/fat/geometry.h"
#include "resizer/recognition.h"
#include "resizing/work_disk.h"

namespace {

using resizer::FSType::fat16;
using resizer::FSType::fat32;
using testing::ElementsAre;
using testing::HasSubstr;
namespace ErrorCode = resizer::ErrorCode;
namespace Do = EngineCommand;

/// The volume is $v, and the commands run in an empty folder.
std::string withVolume(const Volume& volume, const std::string& commands) {
  // set -e ends the shell at the first command that fails, so an earlier failure isn't hidden by a
  // later success. In a pipeline just the last command counts. The trap removes the temporary
  // folder on failure too. Commands must name the volume as $v, since they no longer run in the
  // folder they started in.
  return volume.run(
      "set -e; export LC_ALL=C.UTF-8 MTOOLS_SKIP_CHECK=1; v={}; d=$(mktemp -d); trap 'rm -r $d' EXIT; cd $d; " +
      commands);
}

/// Files up to its end, long names, a folder with deleted entries, and a file that lies in the gaps which they left.
void age(const Volume& volume, unsigned pieces, std::uint64_t largeFile) {
  // The order makes the pattern. Twice as many pieces of 300 bytes are written as are kept, each
  // in a cluster of its own: pieces=200 gives B0000 to B0399, and deleting the odd numbers leaves
  // 200 gaps. The sparse filler then pushes "last" towards the end of the volume. With the gaps
  // open, "torn" takes one byte less than the free space and so has to go through them. Deleting
  // the filler at last leaves a large free stretch in front of "last", and fallocate turns zeros
  // into holes of the image.
  withVolume(volume, "pieces=" + std::to_string(pieces) + "; large=" + std::to_string(largeFile) + R"sh(
    random() { head -c $1 /dev/urandom; }
    mkdir -p 'Müller & Söhne/one/two' ballast; : > empty; random $large > large
    for i in 1 2 3 4 5 6 7 8 9; do random $((i * i * 511)) > "Müller & Söhne/one/A long name, number $i.text"; done
    random $((pieces * 600)) | split -d -a4 -b300 - ballast/B
    mcopy -s -i $v * ::
    free=$(mdir -i $v :: | sed -n 's/bytes free//p' | tr -d ' ')
    random 70000 > last; truncate -s $((free - 200000)) filler; mcopy -i $v filler last ::
    mdel -i $v '::ballast/B???[13579]'
    random $(($(mdir -i $v :: | sed -n 's/bytes free//p' | tr -d ' ') - 1)) > torn; mcopy -i $v torn ::
    mdel -i $v ::filler; fallocate -d $v)sh");
}

// Copies the files out and lists folders and checksums with paths relative to the given folder, so
// a folder of a merged volume compares equal to the root of the volume it came from. What is named
// in "without" is dropped after copying, and rm -f doesn't mind when it isn't there.
std::string filesOf(const Volume& volume, const std::string& folder = "", const std::string& without = "none") {
  return withVolume(volume, "mcopy -s -i $v '::" + folder + "/*' .; rm -rf '" + without +
                                "'; find . -type d | sort; find . -type f -exec cksum {} + | sort");
}

// Leaves the file "new" on the volume, so lists of files must be taken before it or from another
// copy.
void expectSound(const Volume& volume) {
  // The second check sees what mtools made of the free space and the root directory, which fails
  // when the tables or counts merely looked right before.
  EXPECT_NO_THROW(withVolume(volume, "fsck.fat -n $v; echo new > new; mcopy -i $v new ::; fsck.fat -n $v"));
}

// The volume must begin with a valid FAT boot sector, because the result is dereferenced without
// asking whether there is one.
resizer::Fat::Geometry geometryOf(const Volume& volume) {
  resizer::Fat::BootSector boot;
  std::memcpy(&boot, volume.sector(0).data(), sizeof boot);
  return *resizer::Fat::Geometry::of(boot);
}

// blkid tells label, version and serial number, fsck.fat the layout in words. Joined, one
// substring match can look for either.
std::string factsOf(const Volume& volume) { return volume.run("blkid -p") + volume.run("fsck.fat -nv"); }

// One volume for the test below: what mkfs.fat gets, how it is aged and what it is converted to.
struct Kind {
  std::string name, make;
  std::uint64_t size;
  std::uint32_t sectorSize;
  unsigned pieces;
  std::uint64_t largeFile;
  // Applied one after another to the same copy, each to the result of the one before. Fat16
  // becomes FAT32 first and then FAT16 again with 16 sectors per block.
  std::vector<Commands> conversions;
};
// PrintToStringParamName builds the names of the tests from this, so a kind's name must be unique
// and made of letters, digits and underscores.
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.name; }

class AgedFat : public testing::TestWithParam<Kind> {};
INSTANTIATE_TEST_SUITE_P(, AgedFat,
                         testing::Values(Kind{"Fat12",
                                              "-F 12 -s 4",
                                              7 * MiB,
                                              512,
                                              200,
                                              MiB,
                                              {{{Do::setSectorsPerBlock, 1}}, {{Do::setSectorsPerBlock, 8}}}},
                                         Kind{"Fat16",
                                              "-F 16 -s 4",
                                              72 * MiB,
                                              512,
                                              2000,
                                              17 * MiB,
                                              {{{Do::setFileSystem, fat32}},
                                               {{Do::setFileSystem, fat16}, {Do::setSectorsPerBlock, 16}}}},
                                         Kind{"Fat32",
                                              "-F 32 -s 1",
                                              80 * MiB,
                                              512,
                                              300,
                                              33 * MiB,
                                              {{{Do::setSectorsPerBlock, 2}}, {{Do::setFileSystem, fat16}}}},
                                         Kind{"LargeSectors",
                                              "-F 16 -s 2 -S 4096",
                                              48 * MiB,
                                              4096,
                                              300,
                                              3 * MiB,
                                              {{{Do::setSectorsPerBlock, 1}}, {{Do::setSectorsPerBlock, 8}}}},
                                         Kind{"Fat32OnLargeSectors",
                                              "-F 32 -s 1 -S 4096",
                                              600 * MiB,
                                              4096,
                                              300,
                                              33 * MiB,
                                              {{{Do::setSectorsPerBlock, 2}}, {{Do::setFileSystem, fat16}}}}),
                         testing::PrintToStringParamName());

// Two lines of work start from one aged volume. A copy on the other disk goes through the
// conversions, while the original is shrunk, moved to the right, moved back to the left and grown.
// The list of files taken at the beginning is the measure after each of them.
TEST_P(AgedFat, KeepsEveryFileWhateverIsDoneToIt) {
  const Kind& kind = GetParam();
  // The serial number is given so that it can be found again as 1234-5678 at the end.
  const Volume volume = makeVolume("mkfs.fat -n AGED -i 12345678 " + kind.make, kind.size, kind.sectorSize);
  age(volume, kind.pieces, kind.largeFile);
  const std::string files = filesOf(volume);
  // Room for the volume at three times its size behind the first MiB, and on the other disk for
  // one copy.
  WorkDisk disk(4 * kind.size, kind.sectorSize), other(2 * kind.size, kind.sectorSize);
  disk.add(volume, 2 * MiB, "c");
  // Works on a cut-out copy, so the file that expectSound adds doesn't reach the disk. The hidden
  // sectors must follow each move: a start of 1 MiB is 2048 with sectors of 512 bytes and 256 with
  // those of 4096. Comparing inside EXPECT_TRUE keeps lists of thousands of files out of the
  // output.
  const auto expectWhole = [&](const WorkDisk& where, std::uint64_t start, const char* after) {
    SCOPED_TRACE(after);
    const auto now = where.cutOut(start);
    EXPECT_TRUE(filesOf(*now) == files);
    EXPECT_THAT(factsOf(*now), HasSubstr(" " + std::to_string(start / kind.sectorSize) + " hidden sectors"));
    EXPECT_THAT(factsOf(*now), HasSubstr("LABEL_FATBOOT=\"AGED\" LABEL=\"AGED\""));
    expectSound(*now);
  };

  ASSERT_DONE(disk.copy(2 * MiB, {MiB, kind.size + MiB}, {}, &other));
  expectWhole(other, MiB, "copied");
  for (const Commands& conversion : kind.conversions) {
    ASSERT_DONE(other.convert(MiB, conversion));
    expectWhole(other, MiB, "converted");
  }
  ASSERT_DONE(disk.resize(2 * MiB, WorkDisk::minimum));
  const std::uint64_t least = disk.partitions().at(0).size;
  // The filler's space was free, so the smallest size must be well below the old one. It can't be
  // reached without bringing "last" and the end of "torn" forward.
  EXPECT_LT(least, kind.size * 6 / 10);
  expectWhole(disk, 2 * MiB, "shrunk");
  // Half its size further on, so that source and target overlap. With a least size of 25 MiB it
  // goes from 2 to 12 + 2 = 14 MiB, and 13 MiB are shared. The move after it overlaps too, in the
  // other direction, which needs the opposite order of copying.
  ASSERT_DONE(disk.move(2 * MiB, {least / 2 / MiB * MiB + 2 * MiB, least}));
  ASSERT_DONE(disk.move(disk.partitions().at(0).start, {MiB, least}));
  expectWhole(disk, MiB, "moved");
  // For Fat12 this is 21 MiB, more than 4,084 clusters of 2 KiB can cover, and for Fat16 216 MiB,
  // more than 65,524 of them can. Filling the new size takes larger clusters or another kind of
  // table.
  ASSERT_DONE(disk.resize(MiB, 3 * kind.size));
  expectWhole(disk, MiB, "grown");
  EXPECT_THAT(factsOf(*disk.cutOut(MiB)), HasSubstr("UUID=\"1234-5678\""));
}

// The number of clusters decides the kind: FAT12 below 4,085, FAT16 below 65,525, FAT32 from there
// on. So 1 MiB in clusters of 512 bytes has about 2,000 and becomes FAT12 though fat16 was asked
// for. 100 MiB would have over 100,000 clusters of 1 KiB, too many for FAT16, but about 51,000 of
// 2 KiB. 40 MiB as FAT32 needs clusters of 512 bytes to have enough of them.
TEST(NewFat, HasTheKindAndClustersThatSuitItsSize) {
  const struct {
    std::uint32_t type, sectorSize;
    std::uint64_t size;
    const char16_t* label;
    // Substrings of factsOf. The space in front keeps a number from matching the end of a longer
    // one, as " 1 FATs" would otherwise match 11.
    std::vector<std::string> facts;
    Commands more = {};
  } cases[] = {
      {fat16, 512, MiB, u"TINY", {"VERSION=\"FAT12\"", "LABEL=\"TINY\"", " 512 bytes per cluster"}},
      {fat16, 512, 100 * MiB, u"", {"VERSION=\"FAT16\"", " 2048 bytes per cluster"}},
      {fat16, 4096, 20 * MiB, u"BLOCKS", {"LABEL=\"BLOCKS\"", " 4096 bytes per cluster"}},
      {fat32, 512, 40 * MiB, u"SMALL", {"VERSION=\"FAT32\"", " 512 bytes per cluster"}},
      {fat32, 4096, 300 * MiB, u"LARGE", {"LABEL=\"LARGE\"", " 4096 bytes per cluster"}},
      {fat16,
       512,
       30 * MiB,
       u"CHOSEN",
       {" 4096 bytes per cluster", " 7 reserved sectors", " 1 FATs", " 176 root directory entries"},
       {{Do::setSectorsPerBlock, 8}, {Do::setReservedSectors, 7}, {Do::setFatCount, 1}, {Do::setRootEntries, 176}}}};
  for (const auto& c : cases) {
    WorkDisk disk(400 * MiB, c.sectorSize);
    ASSERT_DONE(disk.format({MiB, c.size}, c.type, c.label, c.more));
    const auto volume = disk.cutOut(MiB);
    for (const std::string& fact : c.facts) EXPECT_THAT(factsOf(*volume), HasSubstr(fact));
    expectSound(*volume);
  }
}

// 4,085 is where FAT12 ends and FAT16 begins, and a volume with exactly that many may be read as
// either. With clusters of one sector, these sizes lead across the boundary: near it, two tables
// take 24 sectors as FAT12 and 32 as FAT16, beside the root directory and the reserved sectors.
TEST(NewFat, NeverHasANumberOfClustersThatSystemsDisagreeAbout) {
  for (std::uint64_t size = 4130; size < 4170; ++size) {
    resizer::GenericPartitionInfo planned{.sectorSize = 512, .size = size};
    ASSERT_DONE(resizer::CalculateDestination(planned, {.type = fat16, .sectorsPerBlock = 1}));
    EXPECT_NE(planned.blockCount, 4085u);
    // typeValue2 is 1 for a volume that counts as FAT12 and 0 otherwise, so the plan and the
    // number of clusters must agree on the kind.
    EXPECT_EQ(planned.typeValue2, planned.blockCount < 4085);
    // A plan may leave sectors unused to keep off the boundary, but must not go past the given
    // size.
    EXPECT_LE(planned.fileSystemSize, size);
  }
}

TEST(FatBitmap, HasTheClustersThatAreInUse) {
  // One command for each width of table entries: 12, 16 and 32 bits.
  for (const char* command : {"mkfs.fat -F 12 -s 64", "mkfs.fat -F 16 -s 2", "mkfs.fat -F 32 -s 1"}) {
    SCOPED_TRACE(command);
    Volume volume = makeVolume(command, 40 * MiB);
    // Deleting the first of two files leaves a gap in front of the second, so a bitmap that merely
    // counted from the beginning would be wrong in its places. With clusters of 32 KiB, a file of
    // 99,999 bytes takes 4.
    withVolume(volume, "head -c 99999 /dev/zero > one; mcopy -i $v one ::; mcopy -i $v one ::two; mdel -i $v ::one");
    resizer::GenericPartitionInfo found;
    resizer::Bitmap used;
    resizer::RecogniseFileSystem(partitionOn(volume), found)->GetBitmap(used);
    // fsck.fat prints used and total clusters as "4/1279 clusters". The bitmap must have one bit
    // for each cluster, without the two reserved entries at the start of the table, or the second
    // number differs.
    EXPECT_THAT(volume.run("fsck.fat -n"),
                HasSubstr(std::to_string(used.CountSet()) + "/" + std::to_string(used.size()) + " clusters"));
  }
}

// The result begins where the first volume does and reaches over the second, so both sources are
// overwritten while they are being merged. In the first case it takes 1 to 71 MiB, and the sources
// lie at 1 to 41 and 41 to 65 MiB.
TEST(FatMerge, PutsTheSecondVolumeIntoANewFolderOfTheFirst) {
  const struct {
    std::uint32_t sectorSize;
    std::uint64_t firstSize, mergedSize;
    std::string second;
    Commands more;
  } cases[] = {{512, 40 * MiB, 70 * MiB, "-F 16 -s 8", {{Do::setSectorsPerBlock, 2}}},
               {4096, 280 * MiB, 300 * MiB, "-F 12 -s 4", {}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sectorSize);
    const std::string sectors = " -S " + std::to_string(c.sectorSize) + " ";
    const Volume first = makeVolume("mkfs.fat -n FIRST -F 32 -s 1" + sectors, c.firstSize, c.sectorSize);
    const Volume second = makeVolume("mkfs.fat -n SECOND " + c.second + sectors, 24 * MiB, c.sectorSize);
    age(first, 100, MiB);
    age(second, 100, MiB);
    // Differs from the wanted name in case alone. FAT doesn't tell such names apart, so the new
    // folder has to take another one.
    withVolume(first, "mmd -i $v '::my_data'");
    WorkDisk disk(c.firstSize + 40 * MiB, c.sectorSize);
    disk.add(first, MiB, "c");
    disk.add(second, c.firstSize + MiB, "e");
    disk.cancels = true;  // too late, once it writes over its sources
    // The colon isn't allowed in a long name and becomes an underscore, the dot and the space at
    // the end are dropped, and as my_data exists, "My_Data" becomes "My_Data (2)".
    ASSERT_DONE(disk.merge(MiB, c.firstSize + MiB, u"My:Data. ", c.mergedSize, c.more));
    EXPECT_THAT(disk.partitions(), ElementsAre(Place{MiB, c.mergedSize}));
    const auto merged = disk.cutOut(MiB);
    // The first volume's files stay in the root. Without the new folder, the list must be that of
    // the first volume, my_data included.
    EXPECT_EQ(filesOf(*merged, "", "My_Data (2)"), filesOf(first));
    EXPECT_EQ(filesOf(*merged, "My_Data (2)"), filesOf(second));
    EXPECT_THAT(factsOf(*merged), HasSubstr("LABEL=\"FIRST\""));
    expectSound(*merged);
  }
}

// The target at 16 to 36 MiB touches neither source, so up to the change of the partition table
// the sources must keep each byte, whatever stops the merge.
TEST(FatMerge, ApartFromItsVolumesLeavesBothWholeWhereverItEnds) {
  const Volume first = makeVolume("mkfs.fat -F 16 -s 4", 10 * MiB, 512), second = makeVolume("mkfs.fat -F 12", 3 * MiB);
  age(first, 20, MiB);
  withVolume(second, "head -c 1M /dev/urandom > 'a long name'; mcopy -i $v 'a long name' ::");
  WorkDisk disk(40 * MiB);
  disk.add(first, MiB, "e");
  disk.add(second, 12 * MiB, "1");
  // The first place spans both sources and the gap between them, from 1 to 15 MiB, so that one
  // digest covers them.
  const Place sources{MiB, 14 * MiB}, to{16 * MiB, 20 * MiB};
  const std::string before = disk.digest(sources);
  const auto merge = [&] {
    return disk.merge(MiB, 12 * MiB, u"second", to.size, {{Do::setStart, disk.sectorsIn(to.start)}});
  };
  disk.cancels = true;
  EXPECT_ENDS_WITH(merge(), ErrorCode::canceled);
  disk.cancels = false;
  // Moves the fault one write further each round, so the merge is cut off at each of its writes in
  // turn. Its result doesn't matter here, just what it leaves behind.
  for (int write = 1; write < 100; ++write) {
    SCOPED_TRACE(write);
    disk.faults = "write " + std::to_string(write) + " gone";
    static_cast<void>(merge());
    // As long as both partitions are listed, the sources must be unchanged. Once the table has
    // changed, the merged volume must be complete, which the lines after the loop check. If that
    // doesn't happen within 99 writes, they fail.
    if (disk.partitions().size() != 2) break;
    ASSERT_EQ(disk.digest(sources), before);
  }
  EXPECT_THAT(disk.partitions(), ElementsAre(to));
  EXPECT_EQ(filesOf(*disk.cutOut(to.start), "", "second"), filesOf(first));
  EXPECT_EQ(filesOf(*disk.cutOut(to.start), "second"), filesOf(second));
}

// Goes through a read error in the table, a write error in the target, a cancelled copy and a move
// that is cut off at one write after another. The target lies apart from the source and is
// smaller, so files have to be placed anew.
TEST(FatTrouble, LeavesTheSourceAsItWas) {
  const Volume volume = makeVolume("mkfs.fat -F 16 -s 4", 24 * MiB, 512);
  age(volume, 20, 2 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(volume, MiB, "e");
  const Place source{MiB, 24 * MiB}, apart{32 * MiB, 20 * MiB};
  const std::string before = disk.digest(source);
  const auto expectUntouched = [&] {
    EXPECT_EQ(disk.digest(source), before);
    EXPECT_THAT(disk.partitions(), ElementsAre(source));
  };

  // Ignoring errors must not help here: a chain of clusters that can't be read would cost whole
  // files, not just a sector.
  disk.ignoresErrors = true;
  // The volume starts at sector 2048, so this is its sector 5.
  disk.faults = "read at 2053 fails";  // in the table
  EXPECT_ENDS_WITH(disk.resize(MiB, 12 * MiB), ErrorCode::readFailed);
  disk.ignoresErrors = false;
  // The target starts at sector 65536, so the copy fails 4464 sectors into it, after part of it
  // has been written.
  disk.faults = "write at 70000-70100 fails";
  EXPECT_ENDS_WITH(disk.copy(MiB, apart), ErrorCode::writeFailed);
  disk.faults = "";
  disk.cancels = true;
  EXPECT_ENDS_WITH(disk.copy(MiB, apart), ErrorCode::canceled);
  expectUntouched();
  disk.cancels = false;
  // The same scheme as for the merge: until the partition's place changes the source must be
  // intact, and from then on the files must be whole at the new place.
  for (int write = 1; write < 100; ++write) {
    SCOPED_TRACE(write);
    disk.faults = "write " + std::to_string(write) + " gone";
    static_cast<void>(disk.move(MiB, apart));
    if (disk.partitions()[0] != source) break;
    ASSERT_EQ(disk.digest(source), before);
  }
  EXPECT_EQ(filesOf(*disk.cutOut(apart.start)), filesOf(volume));
}

// A copy that takes in a second volume removes that one's partition, as its files now live in the
// copy. A single failed write must keep it, even where errors are ignored, since it may hold the
// one good version of a file.
TEST(FatTrouble, CostsNoPartitionThatACopyTakesIn) {
  const Volume first = makeVolume("mkfs.fat -F 16 -s 4", 10 * MiB, 512);
  age(first, 20, 2 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(first, MiB, "e");
  disk.add(first, 12 * MiB, "e");
  // The partition to take in is named by its id, which the engine gives for the holder at its
  // first sector.
  const std::uint64_t id = disk.ask({{Do::selectHolderAtSector, disk.sectorsIn(12 * MiB)}}, EngineQuery::holderId);
  const Commands takeIn = {{Do::linkSource, id}, {Do::setOperationText, textArgument(u"second")}};
  const Place apart{32 * MiB, 24 * MiB};
  disk.ignoresErrors = true;
  // 1024 sectors behind the start of the target.
  disk.faults = "write at 66560-66560 fails";  // in a file
  EXPECT_ENDS_WITH(disk.copy(MiB, apart, takeIn), ErrorCode::writeFailed);
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{MiB, 10 * MiB}, Place{12 * MiB, 10 * MiB}));
  disk.faults = "";
  ASSERT_DONE(disk.copy(MiB, apart, takeIn));
  // The copied volume stays and the one taken in is gone. In which order the two are listed
  // doesn't matter.
  EXPECT_THAT(disk.partitions(), testing::UnorderedElementsAre(Place{MiB, 10 * MiB}, apart));
}

/// Checkers believe the first table, so even one sector of it would cost many files.
TEST(FatTrouble, WhereTheTablesOrTheRootWouldLieLeavesAVolumeInItsPlaceAsItWas) {
  const Volume volume = makeVolume("mkfs.fat -F 16 -s 4", 24 * MiB, 512);
  age(volume, 20, 2 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(volume, 4 * MiB, "e");
  const Place original{4 * MiB, 24 * MiB};
  const std::string before = disk.digest(original);
  const resizer::Fat::Geometry places = geometryOf(volume);
  disk.ignoresErrors = true;
  // Sectors are counted from the start of the volume and added to that of the target. Both targets
  // overlap the original, one by growing where it is and one by beginning 1 MiB earlier, so the
  // failure has to be noticed before anything of the original is overwritten.
  for (const std::uint64_t sector : {places.tableStart(0) + 1, places.rootStart()}) {
    for (const Place& to : {Place{4 * MiB, 30 * MiB}, Place{3 * MiB, 24 * MiB}}) {
      SCOPED_TRACE(testing::Message() << sector << " of " << to);
      const std::string bad = std::to_string(to.start / 512 + sector);
      disk.faults = "write at " + bad + "-" + bad + " fails";
      EXPECT_ENDS_WITH(disk.move(4 * MiB, to), ErrorCode::writeFailed);
      EXPECT_EQ(disk.digest(original), before);
      EXPECT_THAT(disk.partitions(), ElementsAre(original));
    }
  }
}

// Unreadable data is skipped when errors are ignored, unlike an unreadable table. The copy is then
// made but still reports the error, so that nobody takes it for complete.
TEST(FatTrouble, CostsOnlyDataOfFilesWhereSectorsAreUnreadable) {
  const Volume volume = makeVolume("mkfs.fat -F 16 -s 4", 24 * MiB, 512);
  age(volume, 20, 2 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(volume, MiB, "e");
  // mshowfat prints the name and the ranges of clusters. As "last" has no digit in it, the first
  // number is the file's first cluster.
  const std::string cluster = withVolume(volume, "mshowfat -i $v ::last | grep -oE '[0-9]+' | head -1");
  // 2048 is where the volume starts on the disk, and the geometry counts from the volume's own
  // start.
  const std::uint64_t sector = 2048 + geometryOf(volume).sectorOf(static_cast<std::uint32_t>(std::stoul(cluster)));
  disk.faults = "read at " + std::to_string(sector) + " fails";
  EXPECT_ENDS_WITH(disk.copy(MiB, {32 * MiB, 20 * MiB}), ErrorCode::readFailed);
  disk.ignoresErrors = true;
  EXPECT_ENDS_WITH(disk.copy(MiB, {32 * MiB, 20 * MiB}), ErrorCode::readFailed);  // but it is there
  // "last" is left out on both sides, because it has lost the contents of a sector.
  EXPECT_EQ(filesOf(*disk.cutOut(32 * MiB), "", "last"), filesOf(volume, "", "last"));
}

TEST(FatTrouble, InTheMiddleOfAMoveIsKnownAtTheNextStart) {
  const Volume volume = makeVolume("mkfs.fat -F 32 -s 1", 40 * MiB, 512);
  age(volume, 20, 2 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(volume, 2 * MiB, "c");
  // From the sixth write on, each one fails, in a move that overlaps its source. There is no
  // intact original to return to, so the message has to say so and the volume must be marked for
  // the next check.
  disk.faults = "write 6- fails";
  EXPECT_THAT(Common::toUtf8(disk.move(2 * MiB, {4 * MiB, 40 * MiB}).describe()), HasSubstr("damaged"));
  // The partition table is asked for the place, as either start may be listed after the failure.
  EXPECT_THAT(outputOf("fsck.fat -n " + disk.cutOut(disk.partitions()[0].start)->path()),
              HasSubstr("Dirty bit is set"));
}

TEST(FatTrouble, DamageIsRefusedUnchangedAndMovesAsSectors) {
  // Clusters have 2048 bytes. DIR takes cluster 2 and FILE, with 20,000 bytes, the ten from 3 to
  // 12. The short names in capitals need no entries for long names, so DIR, FILE and LAST are
  // entries 0, 1 and 2 of the root.
  Volume sound = makeVolume("mkfs.fat -F 16 -s 4 -a", 24 * MiB, 512);
  withVolume(sound, "head -c 20000 /dev/urandom > FILE; echo last > LAST; mmd -i $v ::DIR; mcopy -i $v FILE LAST ::");
  const resizer::Fat::Geometry places = geometryOf(sound);
  const std::uint64_t table = 512 * places.tableStart(0), root = 512 * places.rootStart();
  // Places are bytes from the start of the volume. Table entries have 2 bytes, so table + 2 * 5 is
  // that of cluster 5: an end mark there leaves FILE three clusters, 6144 bytes, for its 20,000.
  // An entry of the root has 32 bytes, with the first cluster at 26 and the size at 28. The fourth
  // case overwrites the "." that DIR begins with, the last gives DIR a size, which must be zero
  // for a folder.
  const struct {
    std::uint64_t place;
    std::string bytes;
    std::uint32_t reason;
  } cases[] = {{table + 2 * 5, "\xFF\xFF", ErrorCode::invalidFileSize},  // the file begins in cluster 3
               {table + 2 * 5, "\x01\x30", ErrorCode::corruptFAT},       // a free cluster
               {root + 2 * 32 + 26, "\x04", ErrorCode::corruptFAT},      // the last file begins in the other one
               {512 * places.sectorOf(2), "x", ErrorCode::corruptDirectory},
               {root + 28, "x", ErrorCode::corruptDirectory}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.place);
    Volume volume(24 * MiB);
    volume.put(sound, 0);
    edit(volume, {{c.place, c.bytes}});
    WorkDisk disk(64 * MiB);
    disk.add(volume, MiB, "e");
    // A boot sector changes with its place.
    const std::string before = disk.digest(), contents = disk.digest({MiB + 512, 24 * MiB - 512});
    // Refused before the first write, so the digest of the whole disk stays the same.
    EXPECT_ENDS_WITH(disk.resize(MiB, 20 * MiB), c.reason);
    EXPECT_EQ(disk.digest(), before);
    // Moving plain sectors doesn't need to understand the volume, so damage is no obstacle and is
    // carried along as it is.
    EXPECT_DONE(disk.moveSectors(MiB, 3 * MiB));
    EXPECT_EQ(disk.digest({3 * MiB + 512, 24 * MiB - 512}), contents);
  }
}

// mkfs.fat counts bad blocks in KiB, so 100 is sector 200. At 8 MiB two tables of 64 sectors and a
// root of 32 end before it. At 24 MiB each table needs about 190 sectors and the two would run
// over it, while at 9 MiB they need about 72 each and still end in front of it.
TEST(FatTrouble, IsKnownAtOnceWhenLongerTablesWouldMeetABadCluster) {
  const Volume volume = makeVolume("echo 100 | mkfs.fat -l /dev/stdin -F 16 -s 1", 8 * MiB);
  WorkDisk disk(64 * MiB);
  disk.add(volume, MiB, "e");
  disk.add(makeVolume("mkfs.fat -F 16 -s 1", 8 * MiB), 40 * MiB, "e");
  const std::uint64_t second = disk.ask({{Do::selectHolderAtSector, 40 * MiB / 512}}, EngineQuery::holderId);
  const std::string before = disk.digest();
  // Once as plain growth and once taking in the second volume, which must be refused alike.
  const Commands steps[] = {{}, {{Do::linkSource, second}, {Do::setOperationText, textArgument(u"X")}}};
  for (const Commands& merge : steps) {
    Commands longer = {{Do::selectHolderAtSector, MiB / 512}, {Do::changePartition, 0}};
    longer.insert(longer.end(), merge.begin(), merge.end());
    longer.emplace_back(Do::setLength, 24 * MiB / 512);
    // The plan must already tell that this can't be placed, so that a user learns it before
    // committing.
    EXPECT_FALSE(disk.ask(longer, EngineQuery::isPlaced));
    EXPECT_ENDS_WITH(disk.commit(longer), ErrorCode::badBlocks);
    EXPECT_EQ(disk.digest(), before);
  }
  EXPECT_DONE(disk.resize(MiB, 9 * MiB));
}

// The bad cluster lies at sector 8000 of the volume. After a queued change in its place, a second
// such change is refused, while a move to a target apart from it can still be queued.
TEST(FatTrouble, OfBadClustersLetsAVolumeChangeInItsPlaceOnceACommit) {
  WorkDisk disk(64 * MiB);
  disk.add(makeVolume("echo 4000 | mkfs.fat -l /dev/stdin -F 16 -s 1", 8 * MiB), MiB, "e");
  constexpr std::uint64_t sectors = MiB / 512;
  // Growing, moving with an overlap and moving with the type kept, which are three ways to change
  // a volume where it is.
  const struct {
    std::uint32_t kind;
    std::uint64_t start, length;
  } firstSteps[] = {{Do::changePartition, sectors, 9 * sectors},
                    {Do::changePartition, 2 * sectors, 8 * sectors},
                    {Do::changePartitionKeepType, 3 * sectors, 8 * sectors}};
  for (const auto& first : firstSteps) {
    SCOPED_TRACE(first.start);
    // Opened anew in each round. Nothing is committed inside the loop, so the volume is at 1 MiB
    // again when the next one begins.
    const Recovery engine(disk.path());
    ASSERT_DONE(queueStep({{Do::selectHolderAtSector, sectors},
                           {first.kind, 0},
                           {Do::setLength, first.length},
                           {Do::setStart, first.start}}));
    const Commands select = {{Do::selectHolderAtSector, first.start}, {Do::changePartition, 0}};
    EXPECT_ENDS_WITH(queueStep({select[0], select[1], {Do::setLength, 10 * sectors}}), ErrorCode::badBlocks);
    EXPECT_DONE(queueStep({select[0], select[1], {Do::setStart, 40 * sectors}}));
  }
  // The same two kinds of change work when each has a commit of its own.
  EXPECT_DONE(disk.moveSectors(MiB, 3 * MiB));
  EXPECT_DONE(disk.resize(3 * MiB, 10 * MiB));
}

// The bad blocks at 300, 400, 500 and 600 KiB cost four clusters of 2 KiB, and the file needs
// 1,636. They stay at their places on the disk when the volume shrinks, so the smallest size has
// to count them in, or the last clusters of the file would find no room.
TEST(FatTrouble, OfBadClustersLeavesTheSmallestVolumeRoomToKeepOffThem) {
  const Volume volume = makeVolume("seq 300 100 600 | mkfs.fat -l /dev/stdin -F 12 -s 4", 4 * MiB);
  withVolume(volume, "head -c 3350000 /dev/urandom > file; mcopy -i $v file ::");
  WorkDisk disk(8 * MiB);
  disk.add(volume, MiB, "1");
  ASSERT_DONE(disk.resize(MiB, WorkDisk::minimum));
  EXPECT_EQ(filesOf(*disk.cutOut(MiB)), filesOf(volume));
}

// The resizer by itself, at places that no partition table would give.

resizer::GenericPartitionInfo placeOn(DiskImage& disk, std::uint64_t start, std::uint64_t size) {
  // In sectors of 512 bytes, unlike the places of WorkDisk, which are in bytes. The place points
  // to the disk, which must outlive it.
  return {.drive = &disk, .sectorSize = 512, .start = start, .size = size, .candidates = resizer::allTypes};
}

std::unique_ptr<Volume> cutOut(const DiskImage& disk, const resizer::GenericPartitionInfo& place) {
  // The flags make dd count skip and count in bytes although it copies blocks of 1 MiB, so a start
  // needn't be a multiple of that. Zeros are left as holes, which is right because the volume is
  // new.
  auto volume = std::make_unique<Volume>(place.size * 512);
  volume->run("dd status=none bs=1M iflag=skip_bytes,count_bytes conv=notrunc,sparse of={} if=" + disk.path() +
              " skip=" + std::to_string(place.start * 512) + " count=" + std::to_string(place.size * 512));
  return volume;
}

TEST(FatInPlace, MovesNoFileThatMayStayAndKeepsOffBadClusters) {
  const Volume volume = makeVolume("echo 5000 | mkfs.fat -l /dev/stdin -F 16 -s 4", 24 * MiB, 512);
  withVolume(volume, "head -c 9000000 /dev/urandom > file; mcopy -i $v file ::");
  DiskImage disk(120000);
  disk.put(volume, 0);
  auto grown = placeOn(disk, 0, 120000);
  bool changed = false;
  // Source and target begin at the same sector. The file has 4,395 clusters, so the limit of 500
  // writes below would be broken if they were rewritten one by one.
  ASSERT_DONE(resizer::CopyPartition(grown, placeOn(disk, 0, volume.sectors()), {.type = fat16, .sectorsPerBlock = 4},
                                     changed));
  EXPECT_LT(disk.writes().size(), 500u);
  EXPECT_EQ(grown.processorValues[1], 1u);
  EXPECT_EQ(filesOf(*cutOut(disk, grown)), filesOf(volume));
  expectSound(*cutOut(disk, grown));

  // Plans without a drive: the size is the upper limit, and the smallest size that holds the files
  // comes back in fileSystemSize. The shrinking after it uses exactly that.
  resizer::GenericPartitionInfo least{.sectorSize = 512, .size = grown.size};
  ASSERT_DONE(resizer::CalculateCopy(least, grown, {.type = fat16, .sectorsPerBlock = 4, .minimumSize = true}));
  auto shrunk = placeOn(disk, 0, least.fileSystemSize);
  ASSERT_DONE(resizer::CopyPartition(shrunk, grown, {.type = fat16, .sectorsPerBlock = 4}, changed));
  EXPECT_EQ(shrunk.processorValues[1], 1u);
  EXPECT_EQ(filesOf(*cutOut(disk, shrunk)), filesOf(volume));
}

/// What else is said of the volume stays: that a check is due, that its partition is larger, that its code begins
/// early.
TEST(FatInPlace, IsBuiltAnewForALabelThatItsRootHasNoRoomFor) {
  // The place has 18,432 sectors but the file system is made with 8192 KiB, 16,384 sectors, and
  // must keep that number.
  Volume volume(9 * MiB);
  volume.run("mkfs.fat -F 16 -s 2 -r 16 -a -h 63 {} 8192");
  // Sixteen files with short names in capitals take one entry each and fill the root of 16
  // entries, so the label has no entry left.
  withVolume(volume, "seq 16 | split -l1 - X; for f in X*; do mcopy -i $v $f ::$(echo $f | tr a-z A-Z); done");
  // Byte 37 holds the mark that a check is due. 0x28 in byte 38 says that the serial number
  // follows but no label, so the boot code may begin at byte 43, where a label would otherwise be
  // written over it.
  edit(volume, {{37, "\1\x28"}, {43, "code"}});
  const std::string files = filesOf(volume);
  auto place = placeOn(volume, 0, volume.sectors());
  bool changed = false;
  ASSERT_DONE(resizer::SetPartitionLabel(place, {.labelPresent = true, .label = {u"FULL"}}, changed));
  EXPECT_EQ(filesOf(volume), files);
  const std::string facts = volume.run("blkid -p") + outputOf("fsck.fat -nv " + volume.path());
  for (const char* fact : {"LABEL=\"FULL\"", " 1024 bytes per cluster", " 63 hidden", " 16384 sectors", "Dirty bit"}) {
    EXPECT_THAT(facts, HasSubstr(fact));
  }
  EXPECT_EQ(volume.run("dd bs=1 skip=43 count=4 status=none if={}"), "code");
}

// Builds a root directory with as many entries as one can have, by hand, since mtools would take
// long for it. It must survive a resize in place, and a label as one entry more must be refused.
TEST(FatInPlace, CarriesTheLargestRootDirectory) {
  Volume volume = makeVolume("mkfs.fat -F 32 -s 64", 100 * MiB, 512);
  const resizer::Fat::Geometry places = geometryOf(volume);
  const std::size_t mostEntries = resizer::Fat::DirectoryEntry::mostInDirectory;
  std::string entries, links;
  for (std::size_t i = 0; i < mostEntries; ++i) {
    std::string number = std::to_string(i);
    // An entry of 32 bytes: eight digits, three spaces for the extension and 21 zeros, which make
    // it an empty file without a cluster.
    entries += std::string(8 - number.size(), '0') + number + "   " + std::string(21, '\0');
  }
  const std::uint32_t last =
      places.firstCluster + static_cast<std::uint32_t>(entries.size() / places.clusterBytes()) - 1;
  // Each entry of the table names the cluster after it: entry 2 holds 3, entry 3 holds 4, and the
  // last gets the end mark. One byte is enough for the number as long as it is below 256, which
  // the large clusters see to.
  for (std::uint32_t next = places.firstCluster + 1; next <= last; ++next) links += {static_cast<char>(next), 0, 0, 0};
  links += "\xFF\xFF\xFF\x0F";
  // The chain starts 8 bytes into each table, as entry 2 follows two reserved ones of 4 bytes.
  // Both tables get it, or they would contradict each other.
  edit(volume, {{512 * places.sectorOf(places.firstCluster), entries},
                {512 * places.tableStart(0) + 8, links},
                {512 * places.tableStart(1) + 8, links}});
  auto place = placeOn(volume, 0, volume.sectors() - 500);
  const auto source = placeOn(volume, 0, volume.sectors());
  // 100 MiB have at most 3,200 clusters of 32 KiB, far below the 65,525 at which FAT32 begins, so
  // such a volume has to be allowed explicitly.
  resizer::DestinationOptions options{.type = fat32, .smallFat32 = true};
  bool changed = false;
  ASSERT_DONE(resizer::CopyPartition(place, source, options, changed));
  EXPECT_EQ(place.processorValues[3], mostEntries);
  ASSERT_DONE(resizer::CheckPartition(place));
  options.labelPresent = true;
  options.label = {u"NO ROOM"};
  EXPECT_ENDS_WITH(resizer::CopyPartition(place, place, options, changed), ErrorCode::resizeImpossible);
}

TEST(FatInPlace, TakesTheBootCodeAndTheBootSectorsInFilesAlong) {
  Volume volume = makeVolume("mkfs.fat -F 16", 40 * MiB, 512);
  // The boot sector gets its mark first and is then saved as a file, so that both are equal before
  // the volume changes.
  withVolume(volume,
             "printf 'NTLDR      ' | dd of=$v bs=1 seek=400 conv=notrunc status=none; head -c 512 $v > BOOTSECT.DOS;"
             "mcopy -i $v BOOTSECT.DOS ::");
  for (const std::uint32_t type : {fat16, fat32}) {
    auto place = placeOn(volume, 0, volume.sectors() - 2 * type);
    bool changed = false;
    ASSERT_DONE(resizer::CopyPartition(place, placeOn(volume, 0, volume.sectors()), {.type = type}, changed));
    // The file must equal the new boot sector, not the old one, and still contain the mark. cmp
    // prints nothing when they agree, so the count of grep is the whole output.
    EXPECT_EQ(withVolume(volume, "mcopy -i $v ::BOOTSECT.DOS .; cmp -n 512 BOOTSECT.DOS $v; grep -ac 'NTLDR  ' *"),
              "1\n");
  }
}

/// SALVADEX_SEED is the first case, SALVADEX_DISK_COUNT how many follow.
TEST(FatInPlace, SurvivesAnyOverlapWithAnyClusters) {
  const char *seed = std::getenv("SALVADEX_SEED"), *count = std::getenv("SALVADEX_DISK_COUNT");
  // The same seed gives the same cases again, so a failure can be repeated.
  std::mt19937 random(seed ? std::stoul(seed) : 1);
  const auto below = [&](std::uint64_t end) { return random() % end; };
  const Volume first = makeVolume("mkfs.fat -F 32 -s 1", 44 * MiB, 512),
               second = makeVolume("mkfs.fat -s 8", 20 * MiB, 512);
  age(first, 300, 30 * MiB);
  age(second, 100, 9 * MiB);
  const std::string firstFiles = filesOf(first), secondFiles = filesOf(second);

  for (unsigned long left = count ? std::stoul(count) : 4; left != 0; --left) {
    DiskImage disk(1 << 20);
    const bool merges = below(2), isSecondInFront = below(2);
    const auto one = placeOn(disk, 100000 + below(64), first.sectors());
    // Directly in front of the first volume or behind it, with a gap of up to 63 sectors, so the
    // two don't overlap each other.
    const auto other =
        placeOn(disk, isSecondInFront ? one.start - second.sectors() - below(64) : one.start + one.size + below(64),
                second.sectors());
    disk.put(first, one.start);
    disk.put(second, other.start);
    resizer::DestinationOptions options{
        .type = below(2) ? fat16 : fat32, .minimumSize = true, .mergeDirectoryName = u"second"};
    // 2, 4, 8, 16 or 32 sectors for FAT16, one for FAT32.
    options.sectorsPerBlock = options.type == fat16 ? 2 << below(5) : 1;

    // Checked copies serve the calculation of the smallest size, while "one" and "other" stay as
    // they are for the real run.
    auto checked = one, checkedOther = other, place = placeOn(disk, 0, 500000);
    ASSERT_DONE(resizer::CheckPartition(checked));
    ASSERT_DONE(resizer::CheckPartition(checkedOther));
    ASSERT_DONE(merges ? resizer::CalculateMerge(place, checked, checkedOther, options)
                       : resizer::CalculateCopy(place, checked, options));
    // Between sector 40000 and 180000, while the first volume begins near 100000 and has 90,112
    // sectors. So the target may begin before a source or inside it. Half of the targets have
    // exactly the smallest size, which leaves the least room for shuffling.
    place = placeOn(disk, 40000 + below(140000), place.fileSystemSize + (below(2) ? 0 : below(50000)));
    options.minimumSize = false;
    // Keeps a FAT16 target below 65,525 clusters, the most that its kind can have being one less.
    if (options.type == fat16) place.size = std::min<std::uint64_t>(place.size, 65000 * options.sectorsPerBlock);
    SCOPED_TRACE(testing::Message() << "merges " << merges << ", clusters of " << options.sectorsPerBlock << ", from "
                                    << one.start << " and " << other.start << " to " << place.start << "+"
                                    << place.size);
    bool changed = false;
    ASSERT_DONE(merges ? resizer::MergePartitions(place, one, other, options, changed)
                       : resizer::CopyPartition(place, one, options, changed));
    const auto result = cutOut(disk, place);
    EXPECT_NO_THROW(result->run("fsck.fat -n"));
    // A plain copy has no folder "second", and leaving it out changes nothing then, so one line
    // serves both cases.
    EXPECT_TRUE(filesOf(*result, "", "second") == firstFiles);
    EXPECT_TRUE(!merges || filesOf(*result, "second") == secondFiles);
  }
}

}  // namespace
