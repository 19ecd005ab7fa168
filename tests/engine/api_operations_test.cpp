// Operations in the queue besides partitions that are put back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "engine/api_support.h"
#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/user_operation.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// Each call adds one letter to a string of the test, so which calls came, in which order and how
// often can be compared as one short text such as "dcx-". The minus comes from the destructor and
// shows when the engine lets go of the object.
class LoggedOperation : public UserOperation {
 public:
  explicit LoggedOperation(std::string& log) : log_(log) {}
  ~LoggedOperation() override { log_ += "-"; }
  void apply() override { log_ += "a"; }
  // The title and the 7 come back to the test as the record's value and duration, which shows that
  // both were taken from this call.
  std::uint64_t describe(Common::WString& title) override {
    title = u"Own";
    log_ += "d";
    return 7;
  }
  void undo() override { log_ += "u"; }
  void commit() override { log_ += "c"; }
  void discard() override { log_ += "x"; }

 private:
  // The string must outlive the operation, as even the destructor still writes to it.
  std::string& log_;
};

// Runs one command as a step of its own outside trial mode and expects no error. The error is
// fetched before trial mode comes back on, because that switch is a command too and the result of
// the one before it is wanted.
void queue(std::uint32_t code, std::uint64_t argument) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(code, argument);
  const Common::Error error = lastError();
  lu_api_set(Do::setTrialMode, 1);
  EXPECT_EQ(Common::toUtf8(error.describe()), "");
}

}  // namespace

TEST(ApiOperations, CallersCanQueueTheirOwn) {
  const Volume image(8 << 20);
  const Recovery recovery(image.path());
  std::string log;
  const auto add = [&] { return reinterpret_cast<std::uint64_t>(new LoggedOperation(log)); };
  lu_api_set(Do::runUserOperation, add());
  // The object was taken over although it never ran: it is discarded and deleted without an apply.
  // The exchange empties the log, so the next expectation sees just the letters that came after
  // this one.
  EXPECT_EQ(std::exchange(log, ""), "x-") << "nothing is queued in trial mode";

  queue(Do::runUserOperation, add());
  lu_api_set(Do::reviewOperations, 1);
  lu_api_set(Do::moveReviewCursor, 0);
  EXPECT_EQ(lu_api_get(Ask::recordKind), Do::runUserOperation);
  EXPECT_EQ(lu_api_get(Ask::recordDuration), 7u);
  // The answer is the address of UTF-16 text, cast back to a pointer and read while the review is
  // still open.
  EXPECT_EQ(Common::WString(reinterpret_cast<const char16_t*>(lu_api_get(Ask::recordValue))), u"Own");
  lu_api_set(Do::reviewOperations, 0);
  // There is a single "d" for three questions, so the record is described once and the answers
  // come from what was kept.
  EXPECT_EQ(std::exchange(log, ""), "ad");

  Recovery::takeBack();
  queue(Do::runUserOperation, add());
  // The "u" is from taking the first operation back. It stays alive until the next step begins,
  // which discards and deletes it before the new operation is applied.
  EXPECT_EQ(std::exchange(log, ""), "ux-a") << "a new step ends what was taken back";
  EXPECT_TRUE(Recovery::commit().ok());
  // A discard follows the commit as well, so it marks the end of an operation's life and doesn't
  // mean that its work is dropped.
  EXPECT_EQ(log, "dcx-");

  queue(Do::runUserOperation, 0);
  EXPECT_TRUE(Recovery::takeBack().ok()) << "there is none to ask";
}

TEST(ApiOperations, RefusedCommandsLeaveTheirArgumentsToTheCaller) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: gpt\n2048,20480\n");
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectHolderId, 220);  // as the replay will find it
  for (const std::uint32_t code : {Do::setCoreText, Do::restoreSelectedDisks, Do::selectArchivePitById, Do::setGptType,
                                   Do::setLabel, Do::setOperationText}) {
    constexpr std::size_t size = 4096;
    // A mapping of its own makes a late access visible: once the page is unmapped, reading it ends
    // the test with a fault, where freed heap memory would often still answer.
    void* page = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(page, MAP_FAILED);
    // Each round empties the selection in trial mode, so that the command under test is the one
    // thing said outside it.
    lu_api_set(Do::setTrialMode, 1);
    lu_api_set(Do::selectHolderId, 0);
    lu_api_set(Do::selectComputer, 0);
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(code, reinterpret_cast<std::uint64_t>(page));
    EXPECT_TRUE(lastError().failed()) << code;
    munmap(page, size);
  }
  // None of the pages is mapped any more, so the summary has to come about without reading an
  // argument of a refused command.
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
}

TEST(ApiOperations, AChangeGoesOnWhenMoreIsSaidOfIt) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: gpt\n2048,20480\n");
  const Recovery recovery(image.path());
  const Commands commands = {
      {Do::selectHolderId, 220}, {Do::changePartition, 0}, {Do::setFlag111, 1}, {Do::changePartitionFlagged, 0}};
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  // This flag was set between the two change commands. If the second one began a new operation
  // instead of going on with the first, the flag would be lost.
  EXPECT_EQ(lu_api_get(Ask::flag111), 1u);
  EXPECT_EQ(lu_api_get(Ask::flag117), 1u);
}

TEST(ApiOperations, AChangeGoesOnAfterWhatItsPartitionCantHave) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: dos\n2048,61440,5\n4096,20480,83\n");
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectHolderId, partitionAt(4096));
  lu_api_set(Do::changePartitionKeepType, 0);
  lu_api_set(Do::setLength, 40960);
  // The new end, 4096 + 40960 = 45056, still lies in the extended partition, which ends at 63488,
  // so the length can be had and moveEntry is what gets refused. The change must stay in work
  // after that.
  lu_api_set(Do::moveEntry, 3);
  EXPECT_EQ(lastError().code(), EngineError::notSupported) << "a logical partition has no slot to choose";
  EXPECT_EQ(lu_api_get(Ask::isPartitionInWork), 1u);
}

TEST(ApiOperations, AreNotUndoneByARefusedOneThatFollows) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: gpt\n2048,20480\n");
  const Recovery recovery(image.path());
  // Each call begins a step and changes the same partition, so the refused second one works on top
  // of the operation that the first has queued.
  const auto change = [](const Commands::value_type& wanted) {
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::beginStep, 0);
    lu_api_set(Do::selectHolderId, 220);
    lu_api_set(Do::changePartitionKeepType, 0);
    lu_api_set(wanted.first, wanted.second);
    return lastError();
  };
  EXPECT_EQ(change({Do::setLength, 40960}).describe(), u"");
  const std::vector<std::string> before = Recovery::summary();
  EXPECT_EQ(before.size(), 1u);
  EXPECT_TRUE(change({Do::setOperationDisk, 99}).failed());
  EXPECT_EQ(Recovery::summary(), before);
}

TEST(ApiOperations, ValuesOfAPartitionGoWithIt) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: gpt\n");
  const Recovery recovery(image.path());
  const Commands create = {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setLength, 4096}};
  std::uint64_t first = 0;
  // The first round gives the new partition a value and takes everything back; the second makes
  // the partition again without one. It gets the same id, so a value that was merely kept under
  // the id would show up as 5 where 0 is expected.
  for (const std::uint64_t value : {5, 0}) {
    EXPECT_EQ(queueStep(create).describe(), u"");
    if (value) first = lu_api_get(Ask::holderId);
    EXPECT_EQ(lu_api_get(Ask::holderId), first);
    lu_api_set(Do::setTrialMode, 0);
    if (value) lu_api_set(Do::setPartitionValue, value);
    EXPECT_EQ(lu_api_get(Ask::partitionValue), value);
    EXPECT_TRUE(Recovery::takeBack().ok());
  }
}

TEST(ApiOperations, ACallersValueIsSetIfItAgrees) {
  // Static storage lets the hook write to it without a capture.
  static std::uint64_t offered = 0;
  const Volume image(8 << 20);
  const Recovery recovery(image.path());
  queue(Do::setUserValue, 5);
  EXPECT_EQ(lu_api_get(Ask::userValue), 5u);
  // The hook sees the queued value through the pointer and refuses by answering false, which ends
  // the commit. It is removed right after, or it would refuse the commits of later tests too.
  Engine::setConfirmHook([](std::uint32_t, std::uint64_t, std::uint64_t* wanted) {
    offered = *wanted;
    return false;
  });
  EXPECT_EQ(Recovery::commit().code(), EngineError::refusedByCaller);
  Engine::setConfirmHook(nullptr);
  EXPECT_EQ(offered, 5u);
}

TEST(ApiOperations, AWipedPartitionHoldsNothing) {
  DiskImage image(40 * 2048);
  image.sfdisk("label: dos\n2048,20480,83\n22528,20480,83\n");
  // Both partitions get the same contents, so the end of the test can show that the neighbour kept
  // its own.
  for (const std::uint64_t start : {2048, 22528}) image.put(makeVolume("mkswap", 20480 * 512), start);
  const Recovery recovery(image.path());
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderAtSector, 22528);
  const std::uint64_t id = lu_api_get(Ask::holderId);
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectHolderId, id);
  queue(Do::wipePartition, 1);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 0u);
  EXPECT_EQ(Recovery::summary().size(), 1u);
  Recovery::takeBack();
  lu_api_set(Do::selectHolderId, id);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 16u) << "nothing is written before the commit";

  // Puts the step that was taken back into the queue again, so that the commit has the wipe to
  // write.
  lu_api_undoRedo(true, true, 0);
  EXPECT_TRUE(Recovery::commit().ok());
  // cmp is silent when the bytes agree. It skips 22528 * 512 bytes of the image and none of
  // /dev/zero, then compares the partition's whole length with zeros.
  EXPECT_EQ(outputOf("cmp -n $((20480 * 512)) -i $((22528 * 512)):0 " + image.path() + " /dev/zero"), "");
  lu_api_set(Do::selectHolderId, id);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 0u);
  lu_api_set(Do::selectHolderAtSector, 2048);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 16u);
}

TEST(ApiOperations, VolumesStayLockedWhileTheQueueWritesToThem) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(40 << 20, "label: dos\\n2048,40960,83\\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  const TemporaryFolder folder;
  const std::string mount = "mount -t ext4 " + device.partition(1) + " " + folder.path();
  const Recovery recovery(device.path());
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectHolderAtSector, 2048);
  queue(Do::wipePartition, 1);
  // mount is silent when it succeeds, so text here means that the queued wipe holds the volume,
  // and the silence after taking it back means that the hold has ended.
  EXPECT_NE(outputOf(mount), "") << "it can't be mounted";
  Recovery::takeBack();
  EXPECT_EQ(outputOf(mount), "");

  // Now the other way round: the file system is mounted, so the lock can't be had and the wipe is
  // refused.
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderAtSector, 2048);
  lu_api_set(Do::wipePartition, 1);
  EXPECT_EQ(lastError().code(), EngineError::volumeNotLocked);
  // The mount has to end here, before the folder and the loop device below it are torn down.
  EXPECT_EQ(outputOf("umount " + folder.path()), "");
}
