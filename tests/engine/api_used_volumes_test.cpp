// What becomes of a partition that other programs use when the user goes on without its lock.
#include <gtest/gtest.h>

#include "engine/marked_partitions.h"
#include "engine/model/notify.h"
#include "engine/model_support.h"
#include "engine/open_volume.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

constexpr std::uint64_t first = 8192, length = 16384;

// Runs each test with both answers to a failed lock, skipping it and putting it off, and expects
// the same outcome. The volume reports itself as used, so the lock fails.
class ApiUsedVolume : public testing::TestWithParam<std::uint32_t> {
 protected:
  ApiUsedVolume() {
    disk.sfdisk("label: dos\n8192,16384,6\n");
    disk.put(makeVolume("mkfs.fat -F 16 -s 2 -n BEFORE", length * 512), first);
    answer = GetParam();
    setVolumeLockFailedHook(
        [](std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&, const Common::Error&) { return answer; });
    // The engine is made last, once the disk has its table and volume and the hook can answer.
    engine.emplace(std::vector<Fdisk::SimpleDisk*>{&disk}, volume);
  }
  ~ApiUsedVolume() override { setVolumeLockFailedHook(nullptr); }

  std::string digest() const { return outputOf("cksum < " + disk.path()); }

  static constexpr std::uint32_t id = ModelEngine::shownId;
  static inline std::uint32_t answer;
  // Commands carry numbers, so the text travels as an address. A literal lasts as long as the
  // program, so the address stays valid in the queue.
  const std::uint64_t label = reinterpret_cast<std::uint64_t>(u"AFTER");
  const VolHandlerPtr volume{new OpenVolume(true)};
  DiskImage disk{40960};
  // Declared last, so that it is destroyed before the disk and the volume that it works on.
  std::optional<ModelEngine> engine;
};
INSTANTIATE_TEST_SUITE_P(Api, ApiUsedVolume, testing::Values(lockIsSkipped, lockIsPutOff), [](const auto& answer) {
  return std::string(answer.param == lockIsSkipped ? "Skipped" : "PutOff");
});

}  // namespace

TEST_P(ApiUsedVolume, IsNotWrittenTo) {
  const std::string before = digest();
  // Queueing succeeds for all of these, even for those that concern the whole disk; the commit is
  // what refuses. Comparing with the first sum also shows that no earlier command has written
  // anything.
  for (const auto& command : Commands{{Do::deletePartition, 0},
                                      {Do::setLabel, label},
                                      {Do::requestCheck, 0},
                                      {Do::wipePartition, 1},
                                      {Do::initialiseDisk, 0},
                                      {Do::cleanDisk, 1}}) {
    SCOPED_TRACE(command.first);
    EXPECT_EQ(queueStep({{Do::selectHolderId, id}, command}).describe(), u"");
    EXPECT_EQ(Recovery::commit().code(), EngineError::volumeNotLocked);
    EXPECT_EQ(digest(), before);
  }
}

TEST_P(ApiUsedVolume, GetsItsLabelOnceItIsFree) {
  const std::string before = digest();
  // This acts at once, without a step or a commit, so the lock is tried during the command itself.
  const auto setLabelNow = [&] {
    lu_api_set(Do::selectHolderId, id);
    lu_api_set(Do::setLabelNow, label);
    return lastError();
  };
  EXPECT_EQ(setLabelNow().code(), EngineError::volumeNotLocked);
  EXPECT_EQ(digest(), before);
  // From here on the lock can be had, and the same command succeeds and changes the disk.
  static_cast<OpenVolume&>(*volume).isUsed = false;
  EXPECT_EQ(setLabelNow().describe(), u"");
  EXPECT_NE(digest(), before);
}

TEST_P(ApiUsedVolume, TakesAnotherTypeInItsTable) {
  // The type stands in the partition table, outside the volume, so the change goes through without
  // the lock. It is listed in hexadecimal without a prefix: 0x0E as "e".
  EXPECT_EQ(queueStep({{Do::selectHolderId, id}, {Do::setPartitionType, 0x0E}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listMarked(disk.path()).at(0).type, "e");
}

// A class of its own, so that its test runs with lockIsSkipped alone.
class ApiSkippedLock : public ApiUsedVolume {};
INSTANTIATE_TEST_SUITE_P(Api, ApiSkippedLock, testing::Values(lockIsSkipped));

TEST_P(ApiSkippedLock, IsAskedForAgainOnceTheQueueIsAppliedAnew) {
  static int questions;
  questions = 0;
  setVolumeLockFailedHook([](std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&, const Common::Error&) {
    ++questions;
    return answer;
  });
  // The expected count is a running total. Each round tries to lock twice but asks once, because
  // the answer is remembered; applying the queue anew forgets it, so the second round brings the
  // total to 2.
  for (const int asked : {1, 2}) {
    lu_api_undoRedo(false, true, 0);
    lu_api_set(Do::selectHolderId, id);
    for (const std::uint64_t isLocked : {1, 0, 1, 0}) lu_api_set(Do::lockVolume, isLocked);
    EXPECT_EQ(questions, asked);
  }
}
