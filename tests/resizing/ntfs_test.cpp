// NTFS through the engine's commands: formatted, resized, moved, copied and given other clusters.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"
#include "resizing/ntfs_volumes.h"
#include "resizing/work_disk.h"

namespace {

namespace Do = EngineCommand;
namespace ErrorCode = resizer::ErrorCode;
using resizer::FSType::ntfs;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr std::uint64_t home = 32 * MiB, diskSize = 160 * MiB;
constexpr Place original{home, FilledNtfs::size};

class Ntfs : public testing::Test {
 protected:
  void SetUp() override { SKIP_WITHOUT_NTFS_3G(); }
};

template <class Case>
class NtfsWith : public Ntfs, public testing::WithParamInterface<Case> {};
// The case's name becomes the test's, so names within a suite must differ and hold just letters,
// digits or underscores.
const auto byName = [](const auto& test) { return test.param.name; };

resizer::GenericPartitionInfo measured(Volume& volume) {
  resizer::GenericPartitionInfo partition = wholeNtfs(volume);
  EXPECT_DONE(resizer::QuickCheckPartition(partition));
  return partition;
}

// Sizes and places.

struct Change {
  std::string name;
  std::uint32_t clusterSize, sectorSize;
  Place to;
};
void PrintTo(const Change& each, std::ostream* out) { *out << each.name; }

using NtfsChange = NtfsWith<Change>;
INSTANTIATE_TEST_SUITE_P(, NtfsChange,
                         testing::Values(Change{"ShrunkALittle", 4096, 512, {home, 44 * MiB}},
                                         Change{"ShrunkToItsMinimum", 4096, 512, {home, WorkDisk::minimum}},
                                         Change{"ShrunkWithSmallClusters", 512, 512, {home, WorkDisk::minimum}},
                                         Change{"ShrunkWithLargeSectors", 4096, 4096, {home, WorkDisk::minimum}},
                                         Change{"Grown", 4096, 512, {home, 120 * MiB}},
                                         Change{"GrownToTheFront", 4096, 4096, {MiB, 79 * MiB}},
                                         Change{"MovedDown", 65536, 512, {20 * MiB, 48 * MiB}},
                                         Change{"MovedUpAndShrunk", 1024, 512, {35 * MiB, 40 * MiB}},
                                         Change{"MovedFarUp", 4096, 512, {70 * MiB, 48 * MiB}}),
                         byName);

// Moves and resizes in one command, then judges the result cut out of the disk as a volume of its
// own. expectSoundNtfs comes last because it writes to what it is given.
TEST_P(NtfsChange, KeepsEveryFile) {
  const Change& change = GetParam();
  const FilledNtfs& filled = FilledNtfs::with(change.clusterSize, change.sectorSize);
  WorkDisk disk(diskSize, change.sectorSize);
  disk.add(filled.volume, home, "7");
  ASSERT_DONE(disk.move(home, change.to));
  const auto result = disk.cutOut(change.to.start);
  // The smallest size isn't known beforehand, so the test asks for less than 1 MiB of free space
  // instead; other sizes must come out exactly.
  if (change.to.size == WorkDisk::minimum) {
    EXPECT_LT(measured(*result).freeBlocks * change.clusterSize, MiB);
  } else {
    EXPECT_THAT(disk.partitions(), ElementsAre(change.to));
  }
  EXPECT_EQ(measured(*result).bootSectorSize, result->sectors());
  expectSoundNtfs(*result, filled.files);
}

// Copies within the disk and onto another one, while the digest shows that the source is
// untouched. The copy beside it needs another serial number, and it takes over the label Filled
// because none is given.
TEST_F(Ntfs, IsCopiedWithANewSerialNumberAndTheLabelThatIsAskedFor) {
  const FilledNtfs& filled = FilledNtfs::with(4096);
  WorkDisk disk(diskSize), other(64 * MiB);
  disk.add(filled.volume, home, "7");
  const std::string before = disk.digest(original);
  ASSERT_DONE(disk.copy(home, {100 * MiB, 40 * MiB}));
  ASSERT_DONE(disk.copy(home, {MiB, 60 * MiB}, {{Do::setLabel, textArgument(u"A longer one")}}, &other));
  EXPECT_EQ(disk.digest(original), before);
  const auto beside = disk.cutOut(100 * MiB), elsewhere = other.cutOut(MiB);
  EXPECT_NE(measured(*beside).volumeId, measured(*disk.cutOut(home)).volumeId);
  EXPECT_EQ(beside->run("ntfslabel") + elsewhere->run("ntfslabel"), "Filled\nA longer one\n");
  expectSoundNtfs(*beside, filled.files);
  expectSoundNtfs(*elsewhere, filled.files);
}

// Other clusters.

struct Conversion {
  std::string name;
  std::uint32_t from, to, sectorSize;
  Place place;
  bool keepsStart = true;
};
void PrintTo(const Conversion& each, std::ostream* out) { *out << each.name; }

using NtfsConversion = NtfsWith<Conversion>;
INSTANTIATE_TEST_SUITE_P(, NtfsConversion,
                         testing::Values(Conversion{"ToSmaller", 4096, 512, 512, original},
                                         Conversion{"ToSmallerWithLargeSectors", 8192, 4096, 4096, {MiB, 50 * MiB}},
                                         Conversion{"ToSmallerFromLargest", 65536, 4096, 512, {28 * MiB, 48 * MiB}},
                                         Conversion{"ToLargerWithinUnits", 512, 4096, 512, original},
                                         Conversion{"ToLargerAndShifted", 1024, 8192, 512, original, false},
                                         Conversion{"ToAsLargeAsAUnit", 4096, 65536, 512, original},
                                         Conversion{"ToLargerThanUnitsAndUp", 512, 32768, 512, {37 * MiB, 48 * MiB}},
                                         Conversion{"ToLargerAndSmallest", 4096, 8192, 4096, {home, WorkDisk::minimum}},
                                         Conversion{"ToLargerElsewhere", 2048, 16384, 512, {100 * MiB, 48 * MiB}}),
                         byName);

TEST_P(NtfsConversion, KeepsEveryFile) {
  const Conversion& c = GetParam();
  const FilledNtfs& filled = FilledNtfs::with(c.from, c.sectorSize);
  WorkDisk disk(diskSize, c.sectorSize);
  disk.add(filled.volume, home, "7");
  // The command counts sectors, so clusters of 4,096 bytes are 8 sectors of 512 or a single one of
  // 4,096.
  ASSERT_DONE(
      disk.move(home, c.place, {{Do::setSectorsPerBlock, c.to / c.sectorSize}, {Do::setKeepStart, c.keepsStart}}));
  const std::uint64_t start = disk.partitions().at(0).start;
  // Unsigned arithmetic makes this a range: below 1 means exactly the asked start, and otherwise
  // the shift must be less than a new cluster, 8,192 bytes for ToLargerAndShifted. A start in
  // front of the place wraps to a huge number and fails.
  EXPECT_LT(start - c.place.start, c.keepsStart ? 1 : c.to);
  const auto result = disk.cutOut(start);
  EXPECT_EQ(measured(*result).sectorsPerBlock * c.sectorSize, c.to);
  expectSoundNtfs(*result, filled.files);
}

// At its minimum the volume has hardly a cluster to spare, while clusters of 128 * 512 bytes = 64
// KiB leave more unused at the ends of files. The partition itself has to become larger.
TEST_F(Ntfs, ThatIsFullGrowsForLargerClusters) {
  WorkDisk disk(diskSize);
  disk.add(FilledNtfs::with(4096).volume, home, "7");
  ASSERT_DONE(disk.resize(home, WorkDisk::minimum));
  const std::uint64_t least = disk.partitions().at(0).size;
  ASSERT_DONE(disk.convert(home, {{Do::setSectorsPerBlock, 128}, {Do::setKeepStart, 1}}));
  EXPECT_GT(disk.partitions().at(0).size, least);
  expectSoundNtfs(*disk.cutOut(home), FilledNtfs::with(4096).files);
}

TEST_F(Ntfs, TakesARecordForATableThatOutgrowsItsOwnAndGivesItBack) {
  Volume volume = makeVolume(mkntfs + "-c 4096", 48 * MiB);
  // With one cluster of 16 free, the table grows in so many pieces that they just fit its record.
  for (std::uint64_t sector = 8 * firstClusterOf(volume, "$Bitmap"), end = sector + 3; sector < end; ++sector) {
    std::vector<std::byte> bits = volume.sector(sector);
    // Even bytes keep bit 0 as it was and odd ones become full. The three sectors hold 12,288
    // bits, which at 4 KiB each cover the whole 48 MiB.
    for (std::size_t i = 0; i < bits.size(); ++i) bits[i] |= std::byte(i % 2 ? 0xFF : 0xFE);
    volume.setSector(sector, bits);
  }
  Ntfs3g(volume, "rw").run("touch $(seq 620)");
  const std::string files = ntfsFiles(volume);
  WorkDisk disk(diskSize);
  disk.add(volume, home, "7");
  // Clusters of one sector make the cluster numbers eight times as large, so the same pieces take
  // more bytes and overflow into record 15. The second round goes back to 8 sectors, where that
  // record must no longer be needed.
  for (const std::uint64_t sectors : {1, 8}) {
    ASSERT_DONE(disk.convert(home, {{Do::setSectorsPerBlock, sectors}}));
    const auto result = disk.cutOut(home);
    EXPECT_EQ(result->run("ntfsinfo -i 0").find("from mft record 15") != std::string::npos, sectors == 1);
    expectSoundNtfs(*result, files);
  }
}

// Takes each sample through two changes in a row: shrunk to its minimum, then moved up by 1 MiB
// with room to grow and the given clusters. The files are compared with a list made before both.
TEST_F(Ntfs, ThatWindowsMadeKeepsItsFiles) {
  const std::pair<std::string, std::uint64_t> cases[] = {{"compressed", 128}, {"compressed", 1}, {"large-folder", 128}};
  for (const auto& [name, sectorsPerCluster] : cases) {
    std::optional<Volume> volume;
    if (!unpackSample("ntfs-windows-" + name, volume)) GTEST_SKIP() << "no samples";
    const std::string files = ntfsFiles(*volume);
    WorkDisk disk(volume->sectors() * 512 + 64 * MiB);
    disk.add(*volume, MiB, "7");
    ASSERT_DONE(disk.resize(MiB, WorkDisk::minimum));
    EXPECT_EQ(complaintsAboutNtfs(*disk.cutOut(MiB)), "") << name;
    ASSERT_DONE(
        disk.move(MiB, {2 * MiB, 60 * MiB}, {{Do::setSectorsPerBlock, sectorsPerCluster}, {Do::setKeepStart, 1}}));
    expectSoundNtfs(*disk.cutOut(disk.partitions().at(0).start), files);
  }
}

// New volumes.

TEST_F(Ntfs, IsFormattedWithItsLabel) {
  // A wanted value of 0 gives no command and leaves the choice to the engine: clusters of 512
  // bytes for 3 MiB, of 1 KiB for 600 MiB. A wanted 128 has to be taken as it is.
  const struct {
    std::uint64_t size;
    std::uint32_t sectorSize, wanted, sectorsPerCluster;
  } cases[] = {{3 * MiB, 512, 0, 1}, {600 * MiB, 512, 0, 2}, {20 * MiB, 512, 128, 128}, {20 * MiB, 4096, 0, 1}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.size);
    WorkDisk disk(each.size + 2 * MiB, each.sectorSize);
    ASSERT_DONE(disk.format({MiB, each.size}, ntfs, u"Größe",
                            each.wanted ? Commands{{Do::setSectorsPerBlock, each.wanted}} : Commands{}));
    EXPECT_EQ(disk.typeOf(MiB), "7");
    const auto result = disk.cutOut(MiB);
    EXPECT_EQ(result->run("LC_ALL=C.UTF-8 ntfslabel"), "Größe\n");
    EXPECT_EQ(measured(*result).sectorsPerBlock, each.sectorsPerCluster);
    expectSoundNtfs(*result, ". \n");
  }
}

TEST_F(Ntfs, ThatIsNewTakesLargerClustersAndAnotherLabel) {
  WorkDisk disk(32 * MiB);
  ASSERT_DONE(disk.format({MiB, 20 * MiB}, ntfs, u"First"));
  ASSERT_DONE(disk.convert(MiB, {{Do::setSectorsPerBlock, 128}, {Do::setKeepStart, 1}}));
  ASSERT_DONE(disk.convert(MiB, {{Do::setLabel, textArgument(u"The second, which is longer")}}));
  const auto result = disk.cutOut(MiB);
  EXPECT_EQ(result->run("ntfslabel"), "The second, which is longer\n");
  expectSoundNtfs(*result, ". \n");
}

// Refusals.

void expectRefused(const Volume& volume, std::uint32_t reason) {
  // Tests both halves of a refusal: resizing fails for the given reason with the whole disk
  // unchanged, and a move that just carries sectors still works.
  const std::uint64_t size = volume.sectors() * 512;
  WorkDisk disk(size + 32 * MiB);
  disk.add(volume, MiB, "7");
  // The first and the last sector are boot sectors, which change with their place.
  const std::string before = disk.digest(), contents = disk.digest({MiB + 512, size - 1024});
  EXPECT_ENDS_WITH(disk.resize(MiB, size + 8 * MiB), reason);
  EXPECT_EQ(disk.digest(), before);
  EXPECT_DONE(disk.moveSectors(MiB, 9 * MiB));
  // The new start is looked up rather than taken to be exactly 9 MiB. The compared range begins
  // 512 bytes behind it.
  const std::uint64_t now = disk.partitions().at(0).start;
  EXPECT_NE(now, MiB);
  EXPECT_EQ(disk.digest({now + 512, size - 1024}), contents);
}

TEST_F(Ntfs, IsRefusedWithItsReasonAndStillMovesAsSectors) {
  expectRefused(makeVolume(mkntfs + "-c 131072", 16 * MiB), ErrorCode::unsupportedFSVersion);
  Volume sleeping = makeVolume(mkntfs, 8 * MiB);
  Ntfs3g(sleeping, "rw").run("{ printf HIBR; seq 9999; } > hiberfil.sys");
  expectRefused(sleeping, ErrorCode::unfinishedTransactions);
  // The table starts at cluster 4 and its records have 1 KiB, so record 24 begins at byte 16,384 +
  // 24,576 = 40,960. BAAD replaces the signature there.
  const std::string recordInUse = "$((4 * 4096 + 24 * 1024))";
  expectRefused(
      makeVolume("v={}; " + mkntfs + "$v && printf BAAD | dd of=$v bs=1 conv=notrunc seek=" + recordInUse, 8 * MiB),
      ErrorCode::corruptFileRecord);
}

TEST_F(Ntfs, WhoseLogWindowsHasStillToReplayIsRefused) {
  std::optional<Volume> volume;
  if (!unpackSample("ntfs-windows-unclean", volume)) GTEST_SKIP() << "no samples";
  expectRefused(*volume, ErrorCode::unfinishedTransactions);
}

TEST_F(Ntfs, WithBadClustersIsOnlyCopiedElsewhereAndLeavesThemBehind) {
  Volume volume = makeVolume(mkntfs, 8 * MiB);
  // No tool marks any. These are the last two of its 2,047: in the runs of $Bad, and in the bitmap.
  const auto patch = [&](std::uint64_t place, const std::string& bytes) {
    volume.run("printf '" + bytes + "' | dd of={} bs=1 conv=notrunc seek=" + std::to_string(place));
  };
  // Byte 255 of the bitmap holds clusters 2,040 to 2,047. Octal 340 sets its bits 5 to 7: the two
  // bad clusters, 2,045 and 2,046, and the bit behind the volume's end.
  patch(4096 * firstClusterOf(volume, "$Bitmap") + 2047 / 8, R"(\340)");
  // In record 8, the runs become a hole of 2,045 clusters and then two clusters that start at
  // 2,045, which is 7 * 256 + 253.
  patch(4 * 4096 + 8 * 1024 + 360, R"(\2\375\7\41\2\375\7)");
  ASSERT_EQ(measured(volume).processorValues[1], 2u);
  WorkDisk disk(32 * MiB);
  disk.add(volume, MiB, "7");
  EXPECT_ENDS_WITH(disk.resize(MiB, 12 * MiB), ErrorCode::badBlocks);
  ASSERT_DONE(disk.copy(MiB, {16 * MiB, 8 * MiB}));
  const auto result = disk.cutOut(16 * MiB);
  EXPECT_EQ(measured(*result).processorValues[1], 0u);
  expectSoundNtfs(*result, ". \n");
}

// Interruptions.

class InterruptedNtfs : public Ntfs {
 protected:
  void SetUp() override {
    SKIP_WITHOUT_NTFS_3G();
    disk.add(FilledNtfs::with(4096).volume, home, "7");
    before = disk.digest(original);
  }

  Common::Error copy() { return disk.copy(home, target); }
  // After a failed copy the partition table must name just the source, the source's bytes must be
  // the same, and blkid must find no NTFS where the copy would have begun, not even one that no
  // partition points to.
  void expectOnlyTheSource() {
    EXPECT_THAT(disk.partitions(), ElementsAre(original));
    EXPECT_EQ(disk.digest(original), before);
    EXPECT_THAT(outputOf("blkid -p -O " + std::to_string(target.start) + " " + disk.path()),
                testing::Not(HasSubstr("ntfs")));
  }
  // Faults are given in sectors of the disk. Home begins at sector 65,536, so cluster 100 is
  // sector 65,536 + 800 = 66,336. This holds for clusters of 4 KiB and sectors of 512 bytes.
  static std::string sectorOf(const std::string& file) {
    return std::to_string(home / 512 + 8 * firstClusterOf(FilledNtfs::with(4096).volume, file));
  }

  static constexpr Place target{100 * MiB, 48 * MiB};
  WorkDisk disk{diskSize};
  std::string before;
};

TEST_F(InterruptedNtfs, LeavesItsSourceWholeAndNoHalfCopy) {
  disk.faults = "write at " + std::to_string((target.start + 20 * MiB) / 512) + " fails";
  EXPECT_ENDS_WITH(copy(), ErrorCode::writeFailed);
  expectOnlyTheSource();
  disk.faults = "write 5- lost";
  // The answer isn't judged here, just what is on the disk afterwards.
  std::ignore = copy();
  expectOnlyTheSource();
  disk.faults = "";
  disk.cancels = true;
  EXPECT_ENDS_WITH(copy(), ErrorCode::canceled);
  expectOnlyTheSource();
}

// The target from 20 to 68 MiB covers the source's start at 32 MiB, so stopping halfway would
// leave neither whole. The files must arrive whatever the call returns.
TEST_F(InterruptedNtfs, GoesOnOverItsSourceThoughTheUserCancels) {
  disk.cancels = true;
  std::ignore = disk.move(home, {20 * MiB, 48 * MiB});
  expectSoundNtfs(*disk.cutOut(20 * MiB), FilledNtfs::with(4096).files);
}

TEST_F(InterruptedNtfs, DoesWithoutSectorsThatFailOverItsSourceThoughTheUserCancels) {
  // These sectors lie about 4 MiB into the target and in front of the old home, which begins at
  // sector 65,536. The move goes on without them, reports the failure and leaves the volume marked
  // for a check, with its files as they were.
  disk.faults = "write at 49387-49388 fails, read at 49387-49388 fails";
  EXPECT_ENDS_WITH(disk.move(home, {20 * MiB, 48 * MiB}), ErrorCode::writeFailed);
  const auto moved = disk.cutOut(20 * MiB);
  EXPECT_THAT(outputOf("ntfsinfo -fm " + moved->path()), HasSubstr("Volume Flags: 0x0001"));
  EXPECT_NO_THROW(moved->run("ntfsfix -n"));
  EXPECT_EQ(ntfsFiles(*moved), FilledNtfs::with(4096).files);
}

TEST_F(InterruptedNtfs, IsMarkedForACheckUntilItHasItsNewSizeAndNeverRefusedWhileItIsWhole) {
  const FilledNtfs& filled = FilledNtfs::with(4096);
  for (const std::uint64_t size : {40 * MiB, 100 * MiB}) {
    Volume volume(100 * MiB);
    volume.put(filled.volume, 0);
    resizer::GenericPartitionInfo from = wholeNtfs(volume), to = from;
    // The source is described with its true size in sectors, not that of the larger volume around
    // it. Both descriptions have the same start, so the resizing works over its own source.
    from.size = filled.size / 512;
    to.size = size / 512;
    bool isChanged = false;
    const bool isRenamed = size > filled.size;
    const resizer::DestinationOptions options{.type = ntfs, .labelPresent = isRenamed, .label = {u"New"}};
    ASSERT_DONE(resizer::CopyPartition(to, from, options, isChanged));
    // The mark is the second of the writes that it takes, each way. A new label takes as many in front of the last.
    constexpr std::size_t marking = 4;
    const std::size_t finishing = isRenamed ? 2 * marking : marking;
    const std::size_t writes = volume.writes().size();
    for (std::size_t cut = 0; cut <= writes; ++cut) {
      // Up to the fourth write the volume still has its old shape, and from the finishing writes
      // on it has the new one, so its files must be readable there. In between just two cuts are
      // tried, after a third and after half of the writes.
      const bool isWhole = cut <= marking || cut + finishing >= writes;
      if (!isWhole && cut != writes / 3 && cut != writes / 2) continue;
      SCOPED_TRACE(cut);
      volume.cutAfter(cut);
      const bool isClean = outputOf("ntfsinfo -m " + volume.path()).find("Volume Flags: 0x0000") != std::string::npos;
      // The mark comes with the second write and goes with the second of the last four. With 100
      // writes the volume is clean after 0 or 1 of them and from 98 on.
      EXPECT_EQ(isClean, cut < 2 || cut + marking >= writes + 2);
      EXPECT_EQ(isWhole ? ntfsFiles(volume) : filled.files, filled.files);
    }
  }
}

TEST_F(InterruptedNtfs, SaysThatAFailureOverItsSourceHasDamagedIt) {
  disk.faults = "write 9- fails";
  const Common::Error error = disk.resize(home, WorkDisk::minimum);
  EXPECT_ENDS_WITH(error, ErrorCode::writeFailed);
  EXPECT_THAT(Common::toUtf8(error.describe()), HasSubstr("damaged"));
}

// Shrinking has to read spare 3 to bring it forward. If that fails before anything has moved, the
// volume must not stay marked for a check.
TEST_F(InterruptedNtfs, KeepsNoMarkWhenNothingOfItCouldBeMoved) {
  disk.faults = "read at " + sectorOf("spare 3") + " fails";
  EXPECT_ENDS_WITH(disk.resize(home, WorkDisk::minimum), ErrorCode::readFailed);
  EXPECT_THAT(outputOf("ntfsinfo -m " + disk.cutOut(home)->path()), HasSubstr("Volume Flags: 0x0000"));
}

// packed/long is compressed and has to be unpacked for clusters of one sector. The failed read
// must come before the first write, as the equal digests show.
TEST_F(InterruptedNtfs, IsLeftAsItIsWhenItCantBeUnpacked) {
  disk.faults = "read at " + sectorOf("packed/long") + " fails";
  EXPECT_ENDS_WITH(disk.convert(home, {{Do::setSectorsPerBlock, 1}}), ErrorCode::readFailed);
  EXPECT_EQ(disk.digest(original), before);
}

// Ignoring errors covers the contents of files but not what the volume itself needs. With $UpCase
// unreadable nothing may be made or changed; with spare 3 unreadable the copy is made and is sound
// apart from that file, and the error is still returned.
TEST_F(InterruptedNtfs, GivesUpOnlyTheDataOfFiles) {
  disk.ignoresErrors = true;
  disk.faults = "read at " + sectorOf("$UpCase") + " fails";
  EXPECT_ENDS_WITH(copy(), ErrorCode::readFailed);
  expectOnlyTheSource();
  EXPECT_ENDS_WITH(disk.move(home, {70 * MiB, 48 * MiB}), ErrorCode::readFailed);  // found before the first write
  expectOnlyTheSource();
  disk.faults = "read at " + sectorOf("spare 3") + " fails";
  EXPECT_ENDS_WITH(copy(), ErrorCode::readFailed);  // but it is there
  const auto result = disk.cutOut(target.start);
  EXPECT_EQ(complaintsAboutNtfs(*result), "");
  // The text also drops spare 31, 35 and 39, so those aren't compared either.
  EXPECT_EQ(without(ntfsFiles(*result), "spare 3"), without(FilledNtfs::with(4096).files, "spare 3"));
}

}  // namespace
