// What becomes of the queue when it is held to its places, and when a computer goes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/locks.h"
#include "engine/odd_computer.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_state.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

constexpr std::uint64_t idOfA = 220, idOfB = 222;
constexpr std::uint64_t bootDisk = 5, volumeDisk = 9;  // of the odd computer

class ApiQueue : public testing::Test {
 protected:
  ApiQueue() {
    image.sfdisk("label: dos\n2048,4096,83\n8192,4096,83\n");
    markPartitions(image.path());
    engine.emplace(image.path());
  }

  /// To the first place that there is, which is one of the disk's geometry.
  static void queueCopy() {
    ASSERT_TRUE(queueStep({{Do::selectHolderId, idOfA},
                           {Do::copyPartition, 0},
                           {Do::setFileSystem, 0},
                           {Do::setAlignmentUnit, unitCylinder}})
                    .ok());
  }
  static void pin() {
    discardDescription(engineState());
    applyJournal(engineState(), ReplayMode::pinning);
  }

  DiskImage image{81920};
  std::optional<Recovery> engine;
};

TEST_F(ApiQueue, ThatIsPinnedIsCarriedOutAsItWas) {
  queueCopy();
  queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}});
  const std::uint64_t commands = lu_api_get(Ask::journalLength);
  pin();
  EXPECT_EQ(lu_api_get(Ask::journalLength), commands + 6);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 3:12348,19782=A");
}

TEST_F(ApiQueue, ThatIsPinnedEndsRatherThanGoElsewhere) {
  queueCopy();
  queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}});
  pin();
  takeOverGeometry(*findDiskByNumber(3), {32, 15, 0});
  EXPECT_EQ(Recovery::commit().code(), EngineError::refusedWhileLocked);
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B");
}

TEST_F(ApiQueue, AsksForItsPlaceWhereTheSourceIsNotLocked) {
  queueStep({{Do::selectHolderId, idOfA}, {Do::copyPartition, 0}, {Do::setFileSystem, 0}, {Do::selectHolderId, idOfB}});
  findHolderById(idOfA)->volume->lockState |= volumeLockDeferred;
  lu_api_set(Do::keepVolumesLocked, 1);
  pin();
  std::vector<std::uint32_t> codes;
  for (auto record = engineState().journal.begin(); record != engineState().journal.cursor(); ++record) {
    codes.push_back(record->code);
  }
  EXPECT_THAT(std::span(codes).last(16),
              testing::ElementsAre(151, 91, 91, 91, 91, 78, 110, 134, 87, 151, 295, 210, 286, 287, 151, 22));
  findHolderById(idOfA)->volume->lockState &= ~volumeLockDeferred;
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B 3:12288,4096=A");
}

TEST_F(ApiQueue, KeepsTheStepsBeforeThoseOfAComputerThatIsClosed) {
  openOddComputer();
  const std::uint64_t odd = lu_api_get(Ask::computer), there = partitionAt(8192, bootDisk);
  for (const std::uint64_t id : {idOfA, there, idOfB}) {
    EXPECT_TRUE(queueStep({{Do::selectHolderId, id}, {Do::deletePartition, 0}}).ok());
  }
  lu_api_set(Do::selectComputer, odd);
  lu_api_set(Do::closeComputer, 0);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "2:8192,4096=B");
}

TEST_F(ApiQueue, TakesVolumesAlongWithTheDiskThatTheyLieOn) {
  openOddComputer();
  findDiskByNumber(bootDisk)->holders.head->link.next->volume->lockState = volumeLockOrdinary;
  EXPECT_EQ(queueStep({{Do::selectDisk, bootDisk}, {Do::cleanDisk, 0}}).describe(), u"");
  EXPECT_EQ(partitionAt(0, volumeDisk), 0u);
  Recovery::takeBack();
  EXPECT_NE(partitionAt(0, volumeDisk), 0u);
  getHolderComputer(findDiskByNumber(bootDisk)->holders.head)->onVolumeChanged(1);
  handleDeviceChange();
  EXPECT_EQ(partitionAt(0, volumeDisk), 0u) << "the system doesn't show it";
}

TEST_F(ApiQueue, HandsADiskToItsGroupInTheCommit) {
  openOddComputer();
  const std::uint64_t refused = 0, taken = 1;
  queueStep({{Do::selectDisk, bootDisk}, {Do::makeDynamic, refused}});
  EXPECT_EQ(Recovery::commit().code(), EngineError::groupNotJoined);
  queueStep({{Do::selectDisk, bootDisk}, {Do::makeDynamic, taken}});
  EXPECT_TRUE(Recovery::commit().ok());
  lu_api_set(Do::selectDisk, bootDisk);
  EXPECT_EQ(lu_api_get(Ask::coveringType), 0x42u) << "the model shows what became of it";
}

}  // namespace
