// What needs no knowledge of files: swap areas, volumes that travel as sectors, and new ones that are never finished.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "resizer/errors.h"
#include "resizing/ext_volumes.h"
#include "resizing/work_disk.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The newlines on both sides make whole lines match, so that "ab" isn't found in "cab". A line
// that occurs twice in the first text counts twice, and a last line of the other counts only if it
// ends in a newline.
std::ptrdiff_t linesInBoth(const std::string& one, const std::string& other) {
  std::istringstream lines(one);
  std::ptrdiff_t count = 0;
  for (std::string line; std::getline(lines, line);)
    count += ("\n" + other).find("\n" + line + "\n") != std::string::npos;
  return count;
}

class SwapAreas : public testing::TestWithParam<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Sectors, SwapAreas, testing::Values(512u, 4096u));

// Each step takes up what the one before it left, so a label lost on the way is missing at the
// end. Both moves overlap their source, one with knowledge of the swap area and one by sectors.
TEST_P(SwapAreas, KeepTheirLabelWhereverTheyGo) {
  WorkDisk disk(64 * MiB, GetParam()), other(16 * MiB, GetParam());
  ASSERT_DONE(disk.format({2 * MiB, 4 * MiB}, resizer::FSType::linuxSwap, u"spare"));
  ASSERT_DONE(disk.resize(2 * MiB, 8 * MiB));
  ASSERT_DONE(disk.move(2 * MiB, {4 * MiB, 7 * MiB}));
  ASSERT_DONE(disk.copy(4 * MiB, {3 * MiB, 2 * MiB}, {}, &other));
  ASSERT_DONE(disk.copySectors(4 * MiB, 20 * MiB));
  ASSERT_DONE(disk.moveSectors(20 * MiB, 22 * MiB));
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{4 * MiB, 7 * MiB}, Place{22 * MiB, 7 * MiB}));
  // This is the type of Linux swap in an MBR, which the copy has to bring along to the other disk.
  EXPECT_EQ(other.typeOf(3 * MiB), "82");
  EXPECT_THAT(other.cutOut(3 * MiB)->run("blkid -p"), HasSubstr("LABEL=\"spare\""));
  EXPECT_THAT(disk.cutOut(22 * MiB)->run("blkid -p"), HasSubstr("LABEL=\"spare\""));
}

TEST(SectorCopies, ThatAreCancelledLeaveNoEntry) {
  WorkDisk disk(64 * MiB);
  disk.add(makeVolume("mkfs.ext4 -q", 24 * MiB), MiB);
  disk.cancels = true;
  // The entry for the copy must not outlive the cancelled copy, as it would lead to half a volume.
  EXPECT_ENDS_WITH(disk.copySectors(MiB, 32 * MiB), resizer::ErrorCode::canceled);
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{MiB, 24 * MiB}));
}

/// A system that meets the half-moved volume would else write to it.
TEST(SectorMoves, OverTheirSourceMarkItUntilTheyAreThrough) {
  // The tools may end with an error on a marked volume, and "|| true" saves what they print. 8192
  // is the sector at 4 MiB, so FAT's count of the sectors before it already fits the first target,
  // and the digest can stay the same. exFAT has its flags at byte 106, where 2 means dirty.
  const struct {
    const char *make, *ask, *mark;
  } cases[] = {{"mkfs.ext4 -q", "tune2fs -l {} 2>&1 || true", "clean with errors"},
               {"mkfs.fat -F 32 -h 8192", "fsck.fat -n {} || true", "Dirty bit is set"},
               {"mkfs.exfat", "od -An -td2 -j 106 -N 2 {}", "2"}};
  constexpr std::uint64_t size = 24 * MiB;  // more than is moved at once
  for (const auto& [make, ask, mark] : cases) {
    SCOPED_TRACE(make);
    WorkDisk disk(40 * MiB);
    disk.add(makeVolume(make, size), MiB);
    const std::string whole = disk.digest({MiB, size});

    // By then the mark may be on the disk, so the move has to take it back: the digest must be
    // that of the unmarked volume.
    disk.faults = "sync 2 fails";  // the mark's
    EXPECT_ENDS_WITH(disk.moveSectors(MiB, 4 * MiB), resizer::ErrorCode::writeFailed);
    EXPECT_EQ(disk.digest({MiB, size}), whole);
    disk.faults = "";
    EXPECT_DONE(disk.moveSectors(MiB, 4 * MiB));
    EXPECT_EQ(disk.digest({4 * MiB, size}), whole);
    // Sector 10,240 is at 5 MiB, where the new place begins. The source begins 1 MiB before it, so
    // its head is not written over and can still show the mark.
    disk.faults = "write at 10240-10240 gone";  // its first sector comes last
    EXPECT_ENDS_WITH(disk.moveSectors(4 * MiB, 5 * MiB), resizer::ErrorCode::writeFailed);
    EXPECT_THAT(disk.cutOut(4 * MiB)->run(ask), HasSubstr(mark));
  }
}

/// The old place is written over by then.
TEST(MovesOverTheirSource, LeadToWhereItAllIsWhicheverSyncFails) {
  const Volume volume = makeVolume("mkfs.ext4 -q -O ^metadata_csum", 24 * MiB);
  for (const bool asSectors : {true, false}) {
    Common::Error end;
    int sync = 0;
    // Each round has a fresh disk and fails one sync later. The loop ends when the number exceeds
    // the syncs that a move makes, because then nothing fails.
    do {
      SCOPED_TRACE((asSectors ? "as sectors, sync " : "sync ") + std::to_string(++sync));
      WorkDisk disk(40 * MiB);
      disk.add(volume, MiB);
      disk.faults = "sync " + std::to_string(sync) + " fails";
      end = asSectors ? disk.moveSectors(MiB, 4 * MiB) : disk.move(MiB, {4 * MiB, 24 * MiB});
      // The table decides where to look: whichever place the entry names has to hold a sound
      // volume.
      const std::uint64_t start = disk.partitions().at(0).start;
      EXPECT_NO_THROW(disk.cutOut(start)->run("e2fsck -fn {}"));
      if (end.failed() && start != MiB) {
        EXPECT_THAT(Common::toUtf8(end.describe()), HasSubstr("its new place"));
      }
    } while (end.failed());
    // The round that succeeds must be the third or a later one, so at least two syncs have been
    // tried in each way.
    EXPECT_GT(sync, 2);
  }
}

TEST(MovesOverTheirSource, EndWithoutHarmBeforeTheyReachIt) {
  const auto volume = filledExt("-t ext4 -b 1024", 24 * MiB);
  const std::string files = filesOfExt(*volume);
  // One disk serves all six runs, so each of them relies on the one before having left the volume
  // as it was.
  WorkDisk disk(64 * MiB);
  disk.add(*volume, 30 * MiB);
  // From 30 down to 8 MiB the new place ends at 32 MiB and covers the first 2 MiB of the source.
  // Sector 20,480 is at 10 MiB, still in free space. 65,538 is 1024 bytes past 32 MiB, again the
  // place for the superblock, but inside the source.
  const struct {
    std::uint64_t to;
    const char* faults;
    bool ignoresErrors;
  } cases[] = {{8 * MiB, "write at 20480-20480 fails", false},
               {8 * MiB, "write at 16386-16387 fails, read at 16386-16387 fails", true},  // the superblock's new place
               {32 * MiB, "write at 65538-65539 fails", true}};
  for (const auto& [to, faults, ignoresErrors] : cases) {
    for (const bool asSectors : {true, false}) {
      SCOPED_TRACE(faults + std::string(asSectors ? ", as sectors" : ""));
      disk.faults = faults;
      disk.ignoresErrors = ignoresErrors;
      const Common::Error end = asSectors ? disk.moveSectors(30 * MiB, to) : disk.move(30 * MiB, {to, 24 * MiB});
      EXPECT_THAT(Common::toUtf8(end.describe()), HasSubstr("still where it was"));
      ASSERT_THAT(disk.partitions(), ElementsAre(Place{30 * MiB, 24 * MiB}));
      const auto old = disk.cutOut(30 * MiB);
      EXPECT_NO_THROW(old->run("e2fsck -fn"));
      EXPECT_EQ(filesOfExt(*old), files);
    }
  }
}

/// Only its end makes the volume whole again.
TEST(MovesOverTheirSource, DoWithoutSectorsThatFailThoughTheUserCancels) {
  const auto volume = filledExt("-t ext4 -b 1024", 24 * MiB);
  const std::string files = filesOfExt(*volume);
  // The source begins at sector 16,384 and the new place at 4,096. So 12,000 lies before the
  // source, while 20,482 and 30,000 lie where the move writes over it and can't go back.
  const struct {
    bool asSectors;
    const char* faults;
  } cases[] = {{true, "read at 55000-55000 fails"},  // in the second piece
               {true, "write at 30000-30000 fails"},
               {false, "write at 20482-20483 fails"},
               {false, "write at 12000-12001 fails, read at 12000-12001 fails"}};
  for (const auto& [asSectors, faults] : cases) {
    SCOPED_TRACE(faults);
    WorkDisk disk(40 * MiB);
    disk.add(*volume, 8 * MiB);
    disk.faults = faults;
    const Common::Error end = asSectors ? disk.moveSectors(8 * MiB, 2 * MiB) : disk.move(8 * MiB, {2 * MiB, 24 * MiB});
    EXPECT_THAT(Common::toUtf8(end.describe()), HasSubstr("in its new place"));
    ASSERT_THAT(disk.partitions(), ElementsAre(Place{2 * MiB, 24 * MiB}));
    const auto moved = disk.cutOut(2 * MiB);
    // A status of 1 means that e2fsck has corrected something, which lost sectors may call for.
    // Any other failure still fails the test.
    moved->run("e2fsck -fy {} || [ $? = 1 ]");
    EXPECT_EQ(complaintsAboutExt(*moved), "");
    // At most one line may differ, so the failed sectors cost no more than one file.
    EXPECT_GE(linesInBoth(files, filesOfExt(*moved)) + 1, std::ranges::count(files, '\n'));
  }
}

/// Tools look for it at a partition's end, and would take the volume for half a mirror.
TEST(GrownVolumes, ArentTakenForTheMirrorThatWasBehindThem) {
  const std::array<std::uint32_t, 4> markOfMirror = {0xA92B4EFC, 0, 90, 0};
  for (const std::uint32_t type : {resizer::FSType::fat16, resizer::FSType::ext4, resizer::FSType::ntfs}) {
    SCOPED_TRACE(type);
    WorkDisk disk(64 * MiB);
    ASSERT_DONE(disk.format({MiB, 24 * MiB}, type, u"grows"));
    // The grown partition ends at 41 MiB. The mark lies 64 KiB before that, outside the volume of
    // 24 MiB but inside that of 40.
    disk.setSector((41 * MiB - (64 << 10)) / 512, std::as_bytes(std::span(markOfMirror)));
    ASSERT_DONE(disk.resize(MiB, 40 * MiB));
    EXPECT_THAT(disk.cutOut(MiB)->run("blkid -p {}"), HasSubstr("LABEL=\"grows\""));
  }
}

/// Neither the old volume is found there any more, nor half of the new one.
TEST(NewVolumes, ThatAreNotFinishedPassForNone) {
  namespace FSType = resizer::FSType;
  for (const std::uint32_t type :
       {FSType::fat16, FSType::fat32, FSType::ext2, FSType::ext4, FSType::ntfs, FSType::reiserFs, FSType::linuxSwap}) {
    SCOPED_TRACE(type);
    WorkDisk disk(128 * MiB);
    disk.add(makeVolume("mkfs.ext4 -q", 50 * MiB), MiB);
    disk.add(makeVolume("mkfs.ext4 -q", 50 * MiB), 60 * MiB);
    // The entry goes but its bytes stay, so the format below meets an old ext4 volume in free
    // space.
    runTool("sfdisk --quiet --no-reread --no-tell-kernel --delete " + disk.path() + " 2");
    disk.faults = "write 3 gone";  // the first two clear the ends
    EXPECT_ENDS_WITH(disk.reformat(MiB, type, u"new"), resizer::ErrorCode::writeFailed);
    EXPECT_ENDS_WITH(disk.format({60 * MiB, 50 * MiB}, type, u"new"), resizer::ErrorCode::writeFailed);
    // The reformatted partition keeps its entry, while the one that was to be new has none.
    EXPECT_THAT(disk.partitions(), ElementsAre(Place{MiB, 50 * MiB}));
    for (const std::uint64_t start : {MiB, 60 * MiB}) {
      // Probing at an offset needs no entry, so this also sees what is left in free space.
      EXPECT_EQ(outputOf("blkid -p -O " + std::to_string(start) + " " + disk.path()), "");
    }
  }
}

}  // namespace
