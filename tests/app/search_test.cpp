// The search and the queue, on disks made by real tools.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "app/recovery/recovery_queue.h"
#include "app/recovery/undelete_class.h"
#include "engine/lu_api.h"
#include "operations/computer.h"
#include "operations/partition.h"
#include "support/volume.h"

namespace {

using testing::ElementsAre;

// Takes the boundaries by value, so each list starts afresh and the caller's object stays as it
// was. passPlace() has to be told of the place just recorded; without that step nextPlace() would
// have no reason to move on.
std::vector<std::uint64_t> places(SearchBoundaries boundaries, std::size_t count) {
  std::vector<std::uint64_t> all;
  while (all.size() < count) {
    all.push_back(nextPlace(boundaries));
    passPlace(boundaries, all.back());
  }
  return all;
}

TEST(SearchBoundaries, AreThePlacesWherePartitionsBegin) {
  EXPECT_THAT(places(quickSearchBoundaries(0, 512, 63, 255), 8),
              ElementsAre(0, 63, 2048, 2055, 4096, 4103, 6144, 6151));
  // 16065 is 255 × 63, one cylinder of this geometry. The next places are one track further (16065
  // + 63 = 16128), then the next multiple of 2048 (8 × 2048 = 16384) and seven sectors behind it.
  EXPECT_THAT(places(quickSearchBoundaries(16065, 512, 63, 255), 4), ElementsAre(16065, 16128, 16384, 16391));
  // With sectors of 4096 bytes a mebibyte is 256 sectors, hence 256 and 512. A geometry of zeros
  // still yields 63.
  EXPECT_THAT(places(quickSearchBoundaries(1, 4096, 0, 0), 4), ElementsAre(63, 256, 263, 512));
  // Here a cylinder is 32 × 64 = 2048 sectors and so coincides with the mebibyte. 2048 comes once,
  // and one track behind it follows 2080.
  EXPECT_THAT(places(quickSearchBoundaries(1, 512, 32, 64), 5), ElementsAre(32, 63, 2048, 2055, 2080))
      << "a disk's own cylinders too";
  EXPECT_THAT(places(completeSearchBoundaries(5), 3), ElementsAre(5, 6, 7));
}

class Search : public testing::Test, public undelete_class {
 protected:
  // Volumes have to be on the image before this, since the regions are collected here from what
  // the engine finds. The environment variable is set before the engine starts.
  void open() {
    setenv("SALVADEX_DISKS", disk.path().c_str(), 1);
    lu_api_startup();
    startEngineModel(engineStartsWithoutDisks);
    lu_api_set(EngineCommand::openLocalComputer, 0);
    regions = collectSearchRegions();
  }
  // The regions are dropped before the engine model that they were collected from. A test that
  // opens twice has to repeat both steps in this order.
  void TearDown() override {
    regions.clear();
    shutdownEngineModel();
  }
  std::vector<std::uint64_t> starts() const {
    std::vector<std::uint64_t> all;
    for (const FoundPartition& find : finds) all.push_back(find.start);
    return all;
  }
  std::vector<std::uint32_t> states() const {
    std::vector<std::uint32_t> all;
    for (const FoundPartition& find : finds) all.push_back(find.state);
    return all;
  }
  void search(Method how) {
    method = how;
    startSearch();
    while (searchStep()) {
    }
  }
  /// Stopped and continued all the time.
  void searchHastily(Method how) {
    method = how;
    startSearch();
    std::atomic<bool> isOver = false;
    // At most 400 stops, so the search gets to its end even if each one interrupts it.
    std::thread user([&] {
      for (int i = 0; i < 400 && !isOver; ++i) {
        std::this_thread::sleep_for(std::chrono::microseconds(100));
        requestStop();
      }
    });
    while (searchStep(), isActive()) continueSearch();
    isOver = true;
    // The thread uses isOver by reference and has to end before this function does.
    user.join();
  }
  void onFinished() override { ++finished; }

  DiskImage disk{100 * 2048};
  int finished = 0;
};

TEST_F(Search, FindsWhatIsThereAndTellsWhatFits) {
  // In mebibytes, the volumes cover 1 to 41, 62 to 82 and, from five sectors behind 70, ten more.
  // The third therefore lies within the second.
  disk.put(makeVolume("mkfs.ext4 -q -L photos", 40 << 20), 2048);
  disk.put(makeVolume("mkfs.fat -F 16 -n OLD", 20 << 20), 62 * 2048);
  disk.put(makeVolume("mkfs.ext2 -q", 10 << 20), 70 * 2048 + 5);  // where only a complete search looks
  open();

  search(quick);
  EXPECT_THAT(starts(), ElementsAre(2048, 62 * 2048));
  EXPECT_EQ(finds[0].details->label, u"photos");
  EXPECT_EQ(finds[0].details->firstFree, finds[0].details->usedSectors());
  EXPECT_EQ(finished, 1);
  EXPECT_EQ(searchedSectors(), totalSectors());
  EXPECT_TRUE(queueChosenPartitions(finds));
  unqueueChosenPartitions(finds);

  search(complete);
  EXPECT_THAT(starts(), ElementsAre(2048, 62 * 2048, 70 * 2048 + 5));
  EXPECT_EQ(searchedSectors(), totalSectors());
  EXPECT_FALSE(queueChosenPartitions(finds)) << "the last lies inside the second";
  // 1 stands for a find that was queued, 2 for one that found its place taken. After unqueueing
  // all are back at 0.
  EXPECT_THAT(states(), ElementsAre(1, 1, 2));
  EXPECT_NE(finds[0].details->name, u"");

  // So the disk will look.
  std::vector<Processor::String> labels;
  // The queued partitions show up in the engine's model before anything is written: photos, the
  // gap from 41 to 62 MiB, OLD and the rest behind 82 MiB.
  const auto computer = Processor::makeCounted<LuProcessor::Computer>();
  for (const auto& space : computer->disks.at(0)->spaces) {
    const auto partition = Processor::query<LuProcessor::Partition>(space);
    if (partition || space->kind == LuProcessor::freeSpace) labels.push_back(partition ? partition->label : u"free");
  }
  EXPECT_THAT(labels, ElementsAre(u"photos", u"free", u"OLD", u"free"));

  unqueueChosenPartitions(finds);
  EXPECT_THAT(states(), ElementsAre(0, 0, 0));
  // Choosing just the third find turns the conflict round: now the second, which it overlaps, gets
  // the 2.
  applyChosenPartitions(finds, [](const FoundPartition& find) { return find.start > 62 * 2048; });
  EXPECT_THAT(states(), ElementsAre(0, 2, 1));
  unqueueChosenPartitions(finds);
  EXPECT_EQ(lu_api_get(EngineQuery::journalLength), 0u);
}

TEST_F(Search, LeavesNoChoiceWhereTheTableHasNoRoomAnyway) {
  constexpr std::uint64_t mebibyte = 2048;
  // The finds cover 11 to 21, 50 to 60 and 75 to 85 MiB. The second fits between the logical
  // partitions, which end at 46 and begin again at 62. The others lie outside the extended
  // partition (35 to 75).
  for (const std::uint64_t start : {11, 50, 75}) disk.put(makeVolume("mkfs.ext2 -q", 10 << 20), start * mebibyte);
  // The last logical partition leaves no sector in front of the last find.
  const std::string end = "31M,4M\n35M,40M,E\n36M,10M\n62M,13M\n' | sfdisk -q " + disk.path();
  outputOf("printf 'label: dos\n1M,10M\n21M,10M\n" + end);
  open();
  search(quick);
  // Three primary partitions and the extended one fill the four entries of the table. No choice by
  // the user could help the first and the last find, so this isn't reported as a conflict.
  EXPECT_TRUE(queueChosenPartitions(finds));
  EXPECT_THAT(states(), ElementsAre(2, 1, 2));
  unqueueChosenPartitions(finds);
  regions.clear();
  shutdownEngineModel();

  outputOf("printf 'label: dos\n1M,10M\n" + end);
  open();
  search(quick);
  EXPECT_FALSE(queueChosenPartitions(finds)) << "one of the two has room";
  EXPECT_THAT(states(), ElementsAre(1, 1, 2));
}

TEST_F(Search, GoesOnWithTheNextDiskWhenOneIsGone) {
  disk.put(makeVolume("mkfs.ext2 -q", 10 << 20), 2048);
  open();
  constexpr std::uint64_t unplugged = 99;
  // A region on a disk that the engine doesn't know, put first so that the search meets it before
  // the real one.
  regions.insert(regions.begin(), {unplugged, 0, 5000, nullptr});
  search(quick);
  EXPECT_THAT(lostDisks(), ElementsAre(unplugged));
  EXPECT_THAT(starts(), ElementsAre(2048));
  EXPECT_EQ(searchedSectors(), totalSectors());

  finds.push_back(finds.front());  // from before it was unplugged
  finds.back().disk = unplugged;
  applyChosenPartitions(finds, [](const FoundPartition&) { return true; });
  EXPECT_FALSE(finds.front().lacksDisk);
  EXPECT_TRUE(finds.back().lacksDisk);
}

TEST_F(Search, LosesNothingWhenItIsStoppedAndContinued) {
  constexpr std::size_t count = 90;
  const auto volume = makeVolume("mkfs.ext2 -q", 1 << 20);
  // Ninety volumes of 1 MiB lie back to back, so stops are likely to fall close to a find. The
  // undisturbed search gives the list that the interrupted one must repeat, with no find lost or
  // doubled.
  for (std::size_t i = 1; i <= count; ++i) disk.put(volume, i * 2048);
  open();
  for (const Method how : {quick, complete}) {
    search(how);
    const std::vector<std::uint64_t> all = starts();
    EXPECT_EQ(all.size(), count);
    searchHastily(how);
    EXPECT_EQ(starts(), all);
    EXPECT_EQ(searchedSectors(), totalSectors());
  }
}

}  // namespace
