// Lost logical partitions that come back one commit after the other, each found by a new search.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "app/recovery/history.h"
#include "app/recovery/recovery_queue.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"
#include "support/disk_image.h"

namespace {

using namespace Make;

// Checks that a quick search and a commit bring lost logical partitions back without harming what
// lies around them. Steps prepare an image, `recover` runs one search, choice and commit, and the
// listing is then compared with an expected one. The tests with power cuts repeat a commit on
// fresh copies of one image, losing all writes from the n-th on, and raise n until the commit
// reports no error. They share the environment variable SALVADEX_FAULTS, so each round resets it
// before looking at the result. Positions are in sectors, 2048 to a `MiB`.
constexpr std::uint64_t diskSectors = 100 * MiB;

void build(DiskImage& disk, const std::vector<Step>& steps) {
  for (const Step& step : steps) step(disk);
}

Step at(std::uint64_t firstMiB, std::uint64_t countMiB, const std::string& command) {
  return volume(firstMiB * MiB, countMiB * MiB, command);
}

/// No slot is free.
const std::vector<Step> threeLogical = {
    table("label: dos\\n1M,9M\\n10M,10M\\n20M,10M\\n30M,30M,5\\n31M,9M\\n41M,9M\\n51M,9M"), at(31, 9, ext4),
    at(41, 9, fat16), at(51, 9, ntfs)};
// Logical partitions are renumbered after each deletion, so 5 is the next one three times. The
// extended partition, 4, goes last.
const Step allDeleted = deleted("5 5 5 4");

// Returns the error text of the commit, which is empty on success. `inUse` replaces the disk's
// list after the search but before the choice, so it affects the choice and the commit, not what
// is found.
std::string recover(DiskImage& disk, std::uint64_t firstMiB, const std::vector<VolumeExtent>& inUse = {}) {
  SearchedDisk search(disk.path(), undelete_class::quick);
  findDiskByNumber(static_cast<std::uint32_t>(search.disk()))->usedAndLost = inUse;
  applyChosenPartitions(search.finds, [&](const FoundPartition& find) { return find.start == firstMiB * MiB; });
  EXPECT_FALSE(tableReplacesForeignBytes(search.disk()));
  return search.commit();
}

}  // namespace

TEST(LogicalPartitionsOneByOne, ComeBackInEveryOrder) {
  DiskImage whole(diskSectors);
  build(whole, threeLogical);
  // Has to start sorted: `next_permutation` reports false when it wraps round to this order, which
  // ends the loop after all six.
  std::vector<std::uint64_t> places = {31, 41, 51};
  do {
    SCOPED_TRACE(testing::PrintToString(places));
    DiskImage disk(diskSectors);
    disk.put(whole, 0);
    allDeleted(disk);
    for (const std::uint64_t place : places) EXPECT_EQ(recover(disk, place), "");
    EXPECT_EQ(listPartitions(disk), listPartitions(whole));
  } while (std::ranges::next_permutation(places).found);
}

TEST(LogicalPartitionsOneByOne, AreAsBeforeOrAfterWhereverThePowerIsCut) {
  DiskImage disk(diskSectors);
  build(disk, threeLogical);
  allDeleted(disk);
  // The last place lies between two partitions that are already back, the second in front of the
  // first.
  for (const std::uint64_t place : {51, 31, 41}) {
    DiskImage before(diskSectors);
    before.put(disk, 0);
    // Runs without faults, so `disk` becomes the expected result of this place and the starting
    // point of the next.
    ASSERT_EQ(recover(disk, place), "");
    // Ends at the first number beyond the commit's last write, where nothing is lost any more.
    for (int write = 1, isDone = false; !isDone; ++write) {
      DiskImage cut(diskSectors);
      cut.put(before, 0);
      setenv("SALVADEX_FAULTS", ("write " + std::to_string(write) + "- lost").c_str(), 1);
      isDone = recover(cut, place).empty();
      setenv("SALVADEX_FAULTS", "", 1);
      EXPECT_THAT(listPartitions(cut), testing::AnyOf(listPartitions(before), listPartitions(disk)))
          << place << ", write " << write;
    }
  }
}

TEST(LogicalPartitionsOneByOne, AreListedOnceThoughTheMbrHasAnEntryOfThemThatLostItsType) {
  const struct {
    const char* script;
    long mostTimes;  // wherever the power is cut
  } cases[] = {
      {"label: dos\\n30M,60M,5\\n31M,9M", 1},
      {"label: dos\\n63487,81921,5\\n63488,18432", 2},  // leaves no sector for stand-in tables
  };
  const auto timesListed = [](const DiskImage& disk) {
    return std::ranges::count(listPartitions(disk), 41 * MiB, &ListedPartition::first);
  };
  for (const auto& [script, mostTimes] : cases) {
    SCOPED_TRACE(script);
    DiskImage disk(diskSectors);
    // The file systems have to be there before the table is replaced. The bytes that follow are
    // little-endian: start 0x14800 = 83968 = 41 MiB, count 0x4800 = 18432 = 9 MiB. Offset 470 is 8
    // bytes into the second entry, at 462, so its type stays zero.
    build(disk, threeLogical);
    // In the second entry, which has an extended partition around it since.
    build(disk,
          {table(script), shell("printf '\\0\\110\\1\\0\\0\\110\\0\\0' | dd of=$disk bs=1 seek=470 conv=notrunc")});
    for (int write = 1, isDone = false; !isDone; ++write) {
      SCOPED_TRACE(write);
      DiskImage cut(diskSectors);
      cut.put(disk, 0);
      setenv("SALVADEX_FAULTS", ("write " + std::to_string(write) + "- lost").c_str(), 1);
      isDone = recover(cut, 41).empty();
      setenv("SALVADEX_FAULTS", "", 1);
      EXPECT_THAT(timesListed(cut), testing::AllOf(testing::Ge(1), testing::Le(mostTimes)));
      EXPECT_EQ(recover(cut, 41) + recover(cut, 51), "");
      EXPECT_EQ(timesListed(cut), 1) << "after the next recovery";
    }
  }
}

/// Around the extended partition's first track. It may be encrypted, and no entry names it.
TEST(LogicalPartitions, ChangeNoSectorOfAnUnknownVolumeInFrontOfThemWhereverThePowerIsCut) {
  // Sector 20481 follows the table at 10 MiB = 20480, and 2047 sectors fill the extended partition
  // up to 11 MiB.
  const std::string noPartition, rightBehindTheFirstTable = "\\n20481,2047";
  for (const std::string& logical : {noPartition, rightBehindTheFirstTable}) {
    DiskImage disk(diskSectors);
    build(disk,
          {table("label: dos\\n1M,4M\\n5M,4M\\n10M,1M,5\\n21M,9M,0" + logical), at(21, 9, ext4), at(31, 9, ext4)});
    const std::size_t kept = listDataPartitions(disk).size();
    std::set<std::uint64_t> everChanged;
    // Overwritten in each round, so after the loop it holds the changes of the complete commit,
    // while `everChanged` gathers those of all rounds.
    std::vector<std::uint64_t> changed;
    for (int write = 1, isDone = false; !isDone; ++write) {
      DiskImage cut(diskSectors);
      cut.put(disk, 0);
      setenv("SALVADEX_FAULTS", ("write " + std::to_string(write) + "- lost").c_str(), 1);
      SearchedDisk search(cut.path(), undelete_class::quick);
      EXPECT_TRUE(queueChosenPartitions(search.finds));
      isDone = search.commit().empty();
      setenv("SALVADEX_FAULTS", "", 1);
      changed = changedSectors(disk, cut);
      everChanged.insert(changed.begin(), changed.end());
      EXPECT_GE(listDataPartitions(cut).size(), isDone ? kept + 1 : kept) << "write " << write;
    }
    // A sector that only an interrupted commit changes must lie in 20481 to 20542, the rest of the
    // first track behind the table.
    EXPECT_THAT(everChanged,
                testing::Each(testing::AnyOf(testing::AnyOfArray(changed),
                                             testing::AllOf(testing::Gt(10 * MiB), testing::Lt(10 * MiB + 63)))));
  }
}

// Recovers only the partition at 51 MiB and looks where the fourth listed partition, the extended
// one, begins: at 30 if it reaches back to its old start, at 40 or 50 if something in between
// stops it.
TEST(LogicalPartitionsOneByOne, BringBackNoExtendedPartitionAroundAnythingElse) {
  const Step nothing = [](DiskImage&) {};
  const struct {
    const char* what;
    Step step;
    std::vector<VolumeExtent> inUse;
    std::uint64_t extended;  // where it begins, in MiB
  } cases[] = {
      {"a partition that was primary", zeroed(40 * MiB, 1), {}, 50},
      {"an encrypted volume", at(41, 9, luks), {}, 50},
      {"a loader in place of the first table",
       shell("yes loader | dd of=$disk seek=61440 count=4 iflag=fullblock conv=notrunc"),
       {},
       40},
      {"a volume in use", nothing, {{.first = 30 * MiB, .count = 10}}, 40},
      {"a lost logical partition in use", nothing, {{.first = 31 * MiB, .count = 9 * MiB}}, 30},
  };
  for (const auto& given : cases) {
    DiskImage disk(diskSectors);
    build(disk, threeLogical);
    build(disk, {allDeleted, given.step});
    EXPECT_EQ(recover(disk, 51, given.inUse), "");
    EXPECT_EQ(listPartitions(disk).at(3).first / MiB, given.extended) << given.what;
  }
}
