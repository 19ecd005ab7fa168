/*
 * Checks how volume and disk locks are taken, refused, put off and released, and how model change
 * notices are held back in a batch. The fixture installs two hooks that work on file-level state:
 * decide hands out scripted answers and keeps the flags it was asked with, and note writes the
 * progress steps as text. Volume counts the lock calls that reach it, so a test can compare the
 * state bits with what the system would have seen. Answers are filled before the lock that asks,
 * and when a test ends, both global counters must be back at zero.
 */
#include "engine/model/locks.h"

#include <gtest/gtest.h>

#include "common/error_codes.h"
#include "engine/model/notify.h"
#include "engine/model/user_holder_data.h"
#include "engine/model_support.h"

namespace {

std::vector<std::uint32_t> answers;  // of the user, in turn
std::vector<std::uint32_t> askedWith;
std::string notices;

// Once the answers run out it says lockFails, so a lock that asks more often than the test planned
// ends instead of retrying for good.
std::uint32_t decide(std::uint32_t, std::uint32_t flags, const std::vector<OpenFiles>&, const Common::Error&) {
  askedWith.push_back(flags);
  if (answers.empty()) return lockFails;
  const std::uint32_t answer = answers.front();
  answers.erase(answers.begin());
  return answer;
}

void note(std::uint32_t id, std::uint32_t current, std::uint32_t total, std::uint32_t kind) {
  for (const std::uint32_t number : {id, current, total, kind}) notices += std::to_string(number) + ' ';
}

/// A volume that the system refuses to lock so many times.
class Volume : public vol_handler {
 public:
  explicit Volume(int refused = 0) : refusals(refused) {}
  // Its own address is the handle, which is why the tests can pass &volume to isLockedNow.
  void* getNativeHandle() const override { return const_cast<Volume*>(this); }
  [[nodiscard]] Common::Error getVolumeFlags(std::uint32_t& flags) override {
    flags = 1;
    return {};
  }
  [[nodiscard]] Common::Error lockVolumeMode1() override {
    // The first operand keeps the count from going below zero: with 2, two calls fail and the
    // third locks.
    if (refusals && refusals--) return Common::ErrorRecord::createSystemStatus(5);
    return ++locks, Common::Error();
  }
  [[nodiscard]] Common::Error unlockVolume() override { return --locks, Common::Error(); }
  [[nodiscard]] Common::Error dismountVolume() override { return ++dismounts, Common::Error(); }

  int refusals;
  int locks = 0, dismounts = 0;
};

class ModelLocks : public testing::Test {
 protected:
  ModelLocks() {
    answers.clear();
    askedWith.clear();
    notices.clear();
    setVolumeLockFailedHook(decide);
    setLockNotifyHook(note);
  }
  ~ModelLocks() override {
    setVolumeLockFailedHook(nullptr);
    setLockNotifyHook(nullptr);
    EXPECT_EQ(putOffLockCount, 0u);
    EXPECT_EQ(lockedForWritingCount, 0u);
  }
};

TEST_F(ModelLocks, AVolumeIsLockedOnceAndUnlockedWithItsLastBit) {
  Volume volume;
  ASSERT_TRUE(volume.lock(volumeLockWrite, 220, false).ok());
  ASSERT_TRUE(volume.lock(volumeLockOrdinary, 220, false).ok());
  EXPECT_EQ(volume.locks, 1);
  // Both notices, (220, 0, 1, 1) and (0, 1, 1, 0), come from the first lock; the second lock only
  // adds a bit to a volume that is locked already.
  EXPECT_EQ(notices, "220 0 1 1 0 1 1 0 ") << "one lock is one series of steps";
  EXPECT_TRUE(vol_handler::isLockedNow(&volume));
  // The write bit is still held, so the system lock stays until the mask below takes that bit too.
  ASSERT_TRUE(volume.releaseLocks(volumeLockOrdinary).ok());
  EXPECT_EQ(volume.locks, 1);
  ASSERT_TRUE(volume.releaseLocks(7).ok());
  EXPECT_EQ(volume.locks, 0);
  EXPECT_FALSE(vol_handler::isLockedNow(&volume));
}

TEST_F(ModelLocks, TheUserDecidesAboutARefusal) {
  constexpr std::uint32_t always = 100;
  struct Case {
    std::uint32_t mask;
    int refusals;
    std::vector<std::uint32_t> answers;
    std::uint32_t error;
    std::uint32_t state;
    int locks, questions;
  };
  // An answer of 99 has the same outcome as lockFails. Two refusals with two retries make two
  // questions and one lock, on the third attempt.
  const Case cases[] = {
      {volumeLockOrdinary, always, {lockFails}, Common::ErrorCode::volumeLockFailed, 0, 0, 1},
      {volumeLockWrite, always, {99}, Common::ErrorCode::volumeLockFailed, 0, 0, 1},
      {volumeLockOrdinary, always, {lockIsSkipped}, 0, volumeLockOrdinary, 0, 1},
      {volumeLockOrdinary, 2, {lockIsRetried, lockIsRetried}, 0, volumeLockOrdinary, 1, 2},
      {volumeLockWrite, 2, {volumeIsDismounted, lockIsRetried}, 0, volumeLockWrite, 1, 2},
      {volumeLockWrite, always, {lockIsPutOff}, 0, volumeLockWrite | volumeLockDeferred, 0, 1},
  };
  for (const Case& test : cases) {
    Volume volume(test.refusals);
    answers = test.answers;
    askedWith.clear();
    EXPECT_EQ(volume.lock(test.mask, 220, true).code(), test.error);
    EXPECT_EQ(volume.lockState, test.state);
    EXPECT_EQ(volume.locks, test.locks);
    EXPECT_EQ(askedWith.size(), static_cast<std::size_t>(test.questions));
    // getVolumeFlags reports 1 and the first question passes on just that; after a dismount, the
    // last question carries 0x4000 as well.
    EXPECT_EQ(askedWith.front(), 1u);
    EXPECT_EQ(askedWith.back() & 0x4000, volume.dismounts ? 0x4000u : 0u);
  }
}

TEST_F(ModelLocks, AfterOneLockWasPutOffNobodyIsAskedAboutOrdinaryOnes) {
  Volume first(100), second(100);
  answers = {lockIsPutOff};
  ASSERT_TRUE(first.lock(volumeLockWrite, 220, true).ok());
  EXPECT_EQ(lockedForWritingCount, 1u);
  ASSERT_TRUE(second.lock(volumeLockOrdinary, 222, true).ok());
  // Still the question about the first volume: the second refusal was put off without one, which
  // brings the count to 2.
  EXPECT_EQ(askedWith.size(), 1u);
  EXPECT_EQ(putOffLockCount, 2u);
  EXPECT_FALSE(vol_handler::isLockedNow(&second));
  ASSERT_TRUE(second.releaseLocks(volumeLockOrdinary).ok());
  EXPECT_EQ(putOffLockCount, 1u);
}

TEST_F(ModelLocks, UserDataHearsOfLocksBeforeAndUnlocksAfter) {
  struct Data : user_holder_data {
    void onVolumeLocking() override { heard += "locking "; }
    void onVolumeUnlocked() override { heard += "unlocked "; }
    boost::shared_ptr<user_holder_data> clone() const override { return {}; }
    std::string heard;
  };
  MemoryDisk medium(8192);
  ModelDisk disk(nullptr, 1, medium);
  BasePartitionHolder partition(&disk, 2048, 1024, 0, nullptr);
  const boost::shared_ptr<Data> data(new Data);
  partition.setUserData(data);
  EXPECT_TRUE(partition.lockVolume(volumeLockOrdinary, false)) << "without a volume there is nothing to lock";
  // Without a volume the partition reads as locked for writing, though the call before asked for
  // the ordinary bit.
  EXPECT_EQ(partition.getVolumeLockState(), volumeLockWrite);
  partition.setVolumeHandler(new Volume);
  EXPECT_TRUE(partition.lockVolume(volumeLockWrite, false));
  EXPECT_TRUE(partition.unlockVolume(volumeLockOrdinary).ok());
  EXPECT_TRUE(partition.unlockVolume(volumeLockWrite).ok());
  // One of each: neither the call without a volume nor the release of the ordinary bit under a
  // held write bit is announced.
  EXPECT_EQ(data->heard, "locking unlocked ");
}

TEST_F(ModelLocks, DisksAreLockedAgainstOtherPrograms) {
  MemoryDisk medium(8192);
  TestModel model({&medium});
  ModelDisk& disk = model.disk(1);
  EXPECT_FALSE(lockDiskVolume(nullptr, volumeLockOrdinary));
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(lockDiskVolume(&disk, volumeLockOrdinary));
    EXPECT_TRUE(lockDiskVolume(&disk, volumeLockWrite));
  }
  EXPECT_EQ(disk.locks, 1);
  EXPECT_TRUE(unlockAllVolumes(7).ok());
  EXPECT_EQ(getDiskLockState(disk), 3u) << "the commit holds it to its end";

  deviceChangeFlag = false;
  model.computer.onDiskChanged(1);
  EXPECT_FALSE(deviceChangeFlag) << "our own change";
  model.computer.onDiskSetChanged();
  EXPECT_TRUE(deviceChangeFlag) << "the disk may be gone";

  // Two ordinary locks need two releases, while the write lock taken twice is gone after one.
  EXPECT_TRUE(unlockDiskVolume(&disk, volumeLockWrite).ok());
  EXPECT_TRUE(unlockDiskVolume(&disk, volumeLockOrdinary).ok());
  EXPECT_EQ(disk.locks, 1);
  EXPECT_TRUE(unlockDiskVolume(&disk, volumeLockOrdinary).ok());
  EXPECT_EQ(disk.locks, 0);

  disk.lockRefusal = Common::ErrorRecord::createSystemStatus(33);
  EXPECT_FALSE(lockDiskVolume(&disk, volumeLockWrite));
  EXPECT_EQ(getDiskLockState(disk), 0u);
  setDiskLockFailedHook([](std::uint32_t, const char16_t* owner, const Common::Error&) -> std::uint32_t {
    // The WString makes this a comparison of the text; two plain pointers would be compared by
    // address.
    return owner == Common::WString(u"another program") ? diskLockIsSkipped : diskLockCancels;
  });
  EXPECT_TRUE(lockDiskVolume(&disk, volumeLockWrite));
  EXPECT_TRUE(unlockDiskVolume(&disk, volumeLockWrite).ok());
  EXPECT_EQ(disk.locks, 0) << "what was not locked is not unlocked";
  setDiskLockFailedHook(nullptr);
}

TEST_F(ModelLocks, ABatchSendsOneNoticeAtItsEnd) {
  // Static, so that the hook below can be a lambda without a capture. It keeps its value between
  // repeated runs, hence the reset.
  static int changes;
  changes = 0;
  setChangeNotifyHook([]() -> std::uint64_t { return ++changes; });
  {
    ChangeNotifyBatch outer;
    ChangeNotifyBatch inner;
    notifyModelChanged();
  }
  EXPECT_EQ(changes, 1);
  notifyModelChanged();
  EXPECT_EQ(changes, 2);
  // The end of a batch doesn't bring disabled notices back; installDiskModelHooks does, and it
  // keeps the hook set above.
  disableChangeNotify();
  { ChangeNotifyBatch batch; }
  notifyModelChanged();
  EXPECT_EQ(changes, 2);
  installDiskModelHooks();
  notifyModelChanged();
  EXPECT_EQ(changes, 3);
  clearDiskModelHooks();
  setChangeNotifyHook(nullptr);
}

}  // namespace
