// Disks that come, change and go while the engine works.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/backup_support.h"
#include "engine/marked_partitions.h"
#include "engine/model_support.h"
#include "engine/open_volume.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// Two disks with a lost partition each, on a computer of the test's own.
class ApiChanges : public testing::Test {
 protected:
  // Each image gets a table with one partition in sectors 2048 to 22527 and a swap volume put at
  // 11 * 2048 = 22528, right behind it, which no table entry covers. That volume is the one find
  // per disk that the tests count on. The engine is built last, from images that are already
  // complete.
  ApiChanges() {
    for (DiskImage* disk : {&first, &second}) {
      disk->sfdisk("label: dos\n2048,20480,83\n");
      disk->put(volume, 11 * 2048);
    }
    engine.emplace(std::vector<Fdisk::SimpleDisk*>{&first, &second}, shown);
  }

  ModelComputer& computer() { return engine->computer(); }
  // The number has to belong to a disk that the computer still has, since the result of the search
  // is dereferenced at once.
  ModelDisk& disk(std::uint32_t number) {
    return static_cast<ModelDisk&>(*findDiskBySystemNumber(&computer(), number));
  }

  const Volume volume = makeVolume("mkswap", 20480 * 512);
  DiskImage first{40 * 2048}, second{40 * 2048};
  static constexpr std::uint32_t shownId = ModelEngine::shownId;
  // The engine is built with this handle too, so a test can read the lock state straight from it.
  const VolHandlerPtr shown{new OpenVolume};
  // Declared last and therefore destroyed first, while the images it was given pointers to still
  // exist.
  std::optional<ModelEngine> engine;
};

}  // namespace

TEST_F(ApiChanges, ADiskThatIsGoneTakesTheQueueAlong) {
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 2u);
  EXPECT_EQ(handleDeviceChange(), 0u);
  for (const Find& find : finds) ASSERT_TRUE(Recovery::queue(find).ok());
  // Kept as it is now, to show further down that this value selects nothing once the model has
  // been read again.
  const std::uint64_t partition = lu_api_get(Ask::holder);
  ASSERT_NE(partition, 0u);

  disk(2).isGone = true;
  // Index 1 holds the disk with number 2. The slot is emptied and the disk marked as gone before
  // the change is announced.
  computer().media[1] = nullptr;
  computer().onDiskSetChanged();
  EXPECT_EQ(handleDeviceChange(), modelChanged | queueIsLost);
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  lu_api_set(Do::selectHolder, partition);
  EXPECT_EQ(lu_api_get(Ask::holder), 0u);
  // The find on the disk that stayed is offered again, equal to the one before, although it had
  // been queued: that queue is lost.
  EXPECT_EQ(Recovery::search(), std::vector{finds[0]});
}

TEST_F(ApiChanges, NewDisksDontDisturbTheQueue) {
  const std::vector<Find> finds = Recovery::search();
  ASSERT_TRUE(Recovery::queue(finds[0]).ok());
  DiskImage third(40 * 2048);
  third.sfdisk("label: gpt\n2048,20480\n");
  // The new disk goes to the end, so the two others keep their places. Unlike with a vanished
  // disk, the result lacks queueIsLost.
  computer().media.push_back(&third);
  computer().onDiskSetChanged();
  EXPECT_EQ(handleDeviceChange(), modelChanged);
  // A find made before the change can still be queued after it, and the step queued earlier is
  // still there beside it.
  ASSERT_TRUE(Recovery::queue(finds[1]).ok());
  EXPECT_EQ(Recovery::summary().size(), 2u);
  EXPECT_TRUE(Recovery::commit().ok());
  // One partition was there and one came back on each of the first two disks. The third keeps the
  // one it came with.
  EXPECT_EQ(listDataPartitions(first).size(), 2u);
  EXPECT_EQ(listDataPartitions(second).size(), 2u);
  EXPECT_EQ(listDataPartitions(third).size(), 1u);
}

TEST_F(ApiChanges, TablesAreReadAgainWhenNothingIsQueued) {
  // The partition shrinks from 20480 to 16384 sectors behind the engine's back. Free space then
  // begins at 2048 + 16384 = 18432 instead of 22528, which shows that the table was read again.
  first.sfdisk("label: dos\n2048,16384,83\n");
  computer().onDiskChanged(1);
  EXPECT_EQ(handleDeviceChange(), modelChanged);
  EXPECT_EQ(Recovery::freeAreas().front().first, 2048u + 16384);
}

TEST_F(ApiChanges, WhatWasOnlyTriedIsForgottenWhenADiskComes) {
  markPartitions(first.path());
  const std::uint64_t partition = partitionAt(2048);
  // This is done in trial mode and so isn't in the queue. The change below therefore reports no
  // lost queue.
  lu_api_set(Do::wipePartition, 1);
  DiskImage third(40 * 2048);
  computer().media.push_back(&third);
  computer().onDiskSetChanged();
  EXPECT_EQ(handleDeviceChange(), modelChanged);
  // The id still leads to the partition after the model was read again.
  EXPECT_EQ(lu_api_get(Ask::holderId), partition);
  queueStep(
      {{Do::selectHolderId, partition}, {Do::changePartition, 0}, {Do::setFileSystem, 0}, {Do::setLength, 22528}});
  // The partition ends up 22528 sectors long, 2048 more than before, and its mark is still found:
  // the wipe that was tried didn't come along into the commit.
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(first.path()), "1:2048,22528=A");
}

TEST_F(ApiChanges, AClosedComputerIsReadAnew) {
  ASSERT_TRUE(Recovery::queue(Recovery::search().front()).ok());
  lu_api_set(Do::closeComputer, 0);
  EXPECT_EQ(lu_api_get(Ask::computer), 0u);
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  lu_api_set(Do::openLocalComputer, 0);
  EXPECT_NE(lu_api_get(Ask::computer), 0u);
  // Both are found, as the queued one was dropped with the computer before any commit.
  EXPECT_EQ(Recovery::search().size(), 2u);
}

TEST_F(ApiChanges, APreparedBackupKeepsItsPartitionsLocked) {
  lu_api_set(Do::selectHolderId, shownId);
  lu_api_set(Do::setPartitionLevel, 1);
  Backup backup;
  BackupImageBuilder* const builder = new ImageBuilder(backup);  // the engine's from now on
  lu_api_set(Do::attachBuilder, reinterpret_cast<std::uint64_t>(builder));
  ASSERT_EQ(shown->lockState, volumeLockOrdinary);

  EXPECT_EQ(queueStep({{Do::selectHolderId, shownId}, {Do::setPartitionType, 7}}).describe(), u"");
  // Taking back the queued step doesn't release the lock, which belongs to the attached builder.
  Recovery::takeBack();
  EXPECT_EQ(shown->lockState, volumeLockOrdinary);
  disk(2).isGone = true;
  computer().media[1] = nullptr;
  computer().onDiskSetChanged();
  // Reading the disks again after one is gone must leave the lock alone as well. It ends with
  // resetBackup below.
  EXPECT_NE(handleDeviceChange(), 0u);
  EXPECT_EQ(shown->lockState, volumeLockOrdinary);
  lu_api_set(Do::resetBackup, 0);
  EXPECT_EQ(shown->lockState, 0u);
}
