// Commits that don't go as planned.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <set>
#include <thread>

#include "engine/api_support.h"
#include "engine/hooks.h"
#include "engine/model/notify.h"
#include "resizer/errors.h"
#include "support/volume.h"

namespace {

// At namespace scope, because the hooks that fill it capture nothing. With cancelsAt at -1 no
// cancel is requested, as the count of events starts at 0.
struct Report {
  int events = 0;
  int cancelsAt = -1;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> errors;
} report;

/// Two lost partitions in the MBR's own table and two logical ones between others that are still there.
class ApiCommit : public testing::Test {
 protected:
  // The data partitions are listed without the extended one, so indexes 1, 2, 4 and 5 are those at
  // 22528, 43008, 88064 and 110592, with the numbers 2, 3, 6 and 7. Each gets a swap volume before
  // its entry is deleted, which makes it a find.
  ApiCommit() {
    image.sfdisk(
        "label: dos\n2048,20480,83\n22528,20480,83\n43008,20480,83\n63488,90112,5\n"
        "65536,20480,83\n88064,20480,83\n110592,20480,83\n");
    whole = listDataPartitions(image);
    for (const unsigned lost : {1u, 2u, 4u, 5u}) {
      const Volume volume = makeVolume("mkswap", 20480 * 512);
      image.put(volume, whole[lost].first);
    }
    // From the highest number down, because the logical partitions behind a deleted one move up by
    // a number.
    outputOf("sfdisk -q --delete " + image.path() + " 7 6 3 2");
    left = listDataPartitions(image);
    report = {};
    Engine::setEventHook([](std::uint32_t kind) -> std::uint64_t {
      if (kind == EngineCommand::commitFinished) return 0;
      // Compares before it counts, so cancelsAt is an index from 0: a value of 1 cancels when the
      // second event arrives.
      if (report.events++ == report.cancelsAt) lu_api_set(EngineCommand::requestCancel, 1);
      return 0;
    });
    Engine::setErrorHook([](std::uint32_t, std::uint32_t, std::uint32_t kind, Common::Error error, std::uint8_t) {
      report.errors.push_back({kind, error.code()});
    });
  }
  // The hooks outlive the fixture unless they are cleared, and they would go on filling the report
  // for other tests.
  ~ApiCommit() override {
    Engine::setEventHook(nullptr);
    Engine::setErrorHook(nullptr);
  }

  // Opens the image as it is now and queues what is found. The faults are handed to the engine
  // along with the path and take effect on its own reads, writes and syncs.
  void queueAll(const std::string& faults = {}) {
    recovery.emplace(image.path(), faults);
    for (const Find& find : Recovery::search()) EXPECT_TRUE(Recovery::queue(find).ok()) << find;
  }

  /// By their first sectors, for the numbers of logical partitions follow from those that are there.
  std::vector<std::uint64_t> starts(const std::vector<ListedPartition>& partitions) const {
    std::vector<std::uint64_t> found;
    for (const ListedPartition& partition : partitions) found.push_back(partition.first);
    std::ranges::sort(found);
    return found;
  }

  DiskImage image{160 * 2048};
  std::vector<ListedPartition> whole, left;
  std::optional<Recovery> recovery;
};

}  // namespace

TEST_F(ApiCommit, CancelingKeepsWhatIsDone) {
  // Grows by one start per round. The image isn't put back between rounds, so each commit carries
  // on where the canceled one before it stopped.
  std::vector<std::uint64_t> expected = starts(left);
  for (const std::uint64_t finished : {22528, 43008, 88064, 110592}) {
    SCOPED_TRACE(finished);
    report = {0, 1, {}};  // when the second one begins
    queueAll();
    // In the last round a single find is left. No second event comes, so that commit runs to its
    // end and gives no error.
    const bool isCanceled = finished != 110592;
    const Common::Error end = Recovery::commit();
    EXPECT_EQ(end.code(), isCanceled ? resizer::ErrorCode::canceled : 0);
    EXPECT_EQ(end.describe(), isCanceled ? u"The operation was cancelled." : u"");
    // The request outlasts the commit, so it can still be asked for afterwards.
    EXPECT_EQ(lu_api_get(EngineQuery::cancelRequested), isCanceled);
    lu_api_set(EngineCommand::selectDisk, 3);
    lu_api_set(EngineCommand::selectHolderAtSector, finished);
    EXPECT_EQ(lu_api_get(EngineQuery::fileSystem), 16u) << "what is on the disk is known all the same";
    expected.push_back(finished);
    std::ranges::sort(expected);
    EXPECT_EQ(starts(listDataPartitions(image)), expected);
    EXPECT_EQ(complaintsAbout(image), "");
    EXPECT_THAT(report.errors, testing::IsEmpty());
    recovery.reset();
  }
  EXPECT_EQ(listDataPartitions(image), whole);
}

TEST_F(ApiCommit, CancelingAtAnyMomentLeavesASoundTable) {
  const std::string saved = image.path() + ".lost";
  // The state with the lost partitions, copied back at the start of each round so that the rounds
  // don't build on each other.
  runTool("cp --sparse=always " + image.path() + " " + saved);
  std::set<std::size_t> outcomes;
  constexpr int steps = 10;
  std::chrono::steady_clock::duration wholeCommit{};
  // On a busy machine all of them may come too late. Then the last one has more tries.
  for (int step = steps; step >= 0 || outcomes.size() == 1; --step) {
    SCOPED_TRACE(step);
    runTool("dd if=" + saved + " of=" + image.path() + " bs=1M conv=notrunc status=none");
    report = {};
    queueAll();
    const auto begin = std::chrono::steady_clock::now();
    std::jthread canceler;
    if (step < steps) {
      // Steps below 0 count as 0, so the extra tries cancel without any delay.
      canceler = std::jthread([delay = wholeCommit * std::max(step, 0) / steps] {
        std::this_thread::sleep_for(delay);
        lu_api_set(EngineCommand::requestCancel, 1);
      });
    }
    const std::uint32_t result = Recovery::commit().code();
    if (step == steps) wholeCommit = std::chrono::steady_clock::now() - begin;
    // The thread calls into the engine, so it has to end before the engine is closed and before
    // the next round clears the report.
    if (canceler.joinable()) canceler.join();
    recovery.reset();

    const std::vector<std::uint64_t> after = starts(listDataPartitions(image));
    // Whatever the moment, the table has at least the partitions that were left and nothing beyond
    // the original ones.
    EXPECT_TRUE(std::ranges::includes(after, starts(left)));
    EXPECT_TRUE(std::ranges::includes(starts(whole), after));
    // A cancel that comes too late doesn't turn a finished commit into a canceled one: the code
    // depends on whether everything came back.
    EXPECT_EQ(result, after.size() == whole.size() ? 0 : resizer::ErrorCode::canceled);
    EXPECT_EQ(complaintsAbout(image), "");
    outcomes.insert(after.size());
  }
  runTool("rm " + saved);
}

TEST_F(ApiCommit, FailedWritesLeaveTheFinishedPartitions) {
  const std::string saved = image.path() + ".lost";
  runTool("cp --sparse=always " + image.path() + " " + saved);
  std::vector<std::uint64_t> before = starts(left);
  bool hasFailed = true;
  // The fault "write 3- fails" lets two writes through and fails the third and those after it. The
  // number grows until the commit needs fewer writes than that and succeeds, so the table is
  // checked after each possible number of successful writes.
  for (int write = 1; hasFailed; ++write) {
    SCOPED_TRACE(write);
    runTool("dd if=" + saved + " of=" + image.path() + " bs=1M conv=notrunc status=none");
    report = {};
    queueAll("write " + std::to_string(write) + "- fails");
    const Common::Error error = Recovery::commit();
    recovery.reset();
    hasFailed = error.failed();
    // A failed commit is reported once, however many writes would have failed after the first.
    EXPECT_EQ(report.errors.size(), hasFailed ? 1u : 0u);
    EXPECT_EQ(error.code(), hasFailed ? EngineError::operationFailed : 0);

    const std::vector<std::uint64_t> after = starts(listDataPartitions(image));
    EXPECT_TRUE(std::ranges::includes(after, before)) << "nothing that was there is lost";
    EXPECT_TRUE(std::ranges::includes(starts(whole), after));
    EXPECT_EQ(complaintsAbout(image), "");
    // The next round lets one more write through, and it mustn't end with less than this one did.
    before = after;
  }
  EXPECT_EQ(listDataPartitions(image), whole);
  runTool("rm " + saved);
}

TEST_F(ApiCommit, ATableThatDoesNotReachTheDiskIsAFailure) {
  // The first fault hits one sync, the second that one and those after it. A sync that works later
  // doesn't make up for the first.
  for (const char* fault : {"sync 1 fails", "sync 1- fails"}) {
    SCOPED_TRACE(fault);
    report = {};
    queueAll(fault);
    EXPECT_EQ(Recovery::commit().code(), EngineError::operationFailed);
    EXPECT_FALSE(report.errors.empty());
    recovery.reset();
  }
}

TEST_F(ApiCommit, ABadSectorBesideTheTableIsNoQuestion) {
  static int asked;
  // Being static, it keeps its value when the test is repeated in one run, so it is set back here.
  asked = 0;
  setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t, const Common::Error&) {
    ++asked;
    return std::uint32_t{errorIgnore};
  });
  queueAll("read at 8 fails");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  setErrorCallBackHook(nullptr);
  // The answer would have been to ignore the error. The count shows that the commit went through
  // without asking at all.
  EXPECT_EQ(asked, 0);
  EXPECT_EQ(listDataPartitions(image), whole);
}

TEST_F(ApiCommit, NothingIsWrittenOverATableThatChanged) {
  queueAll();
  // Done after queueing, so the plan rests on a table that is no longer on the disk.
  outputOf("sfdisk -q --delete " + image.path() + " 1");
  const std::vector<ListedPartition> now = listDataPartitions(image);
  EXPECT_EQ(Recovery::commit().describe().substr(0, 22), u"The disks have changed");
  EXPECT_EQ(listDataPartitions(image), now);
  // The commit stops before the first operation begins, with a single error reported.
  EXPECT_EQ(report.events, 0);
  EXPECT_EQ(report.errors.size(), 1u);
  // What the disk holds now can be chosen from.
  EXPECT_EQ(Recovery::freeAreas().front().first, 63u);
}

TEST_F(ApiCommit, AFindThatIsGoneIsNotPutBack) {
  queueAll();
  // Overwrites the first 8 KiB of the second find with zeros. A swap volume has its signature at
  // the end of its first page, so it can't be recognised any more.
  runTool("dd if=/dev/zero of=" + image.path() + " bs=512 seek=43008 count=16 conv=notrunc status=none");
  EXPECT_EQ(Recovery::commit().code(), EngineError::fileSystemFailed);
  std::vector<std::uint64_t> expected = starts(left);
  // The find at 22528 comes before the destroyed one and is restored. Those at 88064 and 110592
  // come after it, and the failed commit doesn't get to them.
  expected.push_back(22528);
  std::ranges::sort(expected);
  EXPECT_EQ(starts(listDataPartitions(image)), expected);
}

TEST_F(ApiCommit, ADiskThatGoesAwayIsAnErrorWithItsName) {
  queueAll("write 2 gone");
  const Common::Error error = Recovery::commit();
  EXPECT_TRUE(error.failed());
  // The path of the image is cut down to the file name, which has to appear in the message.
  EXPECT_THAT(Common::toUtf8(error.describe()), testing::HasSubstr(image.path().substr(image.path().rfind('/') + 1)));
}
