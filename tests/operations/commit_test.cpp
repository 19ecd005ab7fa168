// The engine's reports on their way to a commit and its listeners, on disks made by real tools.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "operations/callback_controller.h"
#include "operations/commit.h"
#include "operations/computer.h"
#include "operations/computer_check.h"
#include "operations/engine_support.h"
#include "operations/operation_text_handler.h"
#include "operations/operation_text_list.h"
#include "operations/partition.h"
#include "operations/partition_name.h"
#include "processor/serializer.h"
#include "resizer/errors.h"

using namespace LuProcessor;
using Processor::makeCounted;

namespace {

// A handler with a fixed answer. It notes the thread on which it was called, so that a test can
// tell where the report arrived, and it clears the engine's last error as a real handler might do
// by calling the engine.
class Handler : public Processor::Implement<Callback> {
 public:
  explicit Handler(ErrorAnswer answer) : answer_(answer) {}
  ErrorAnswer onDiskIoError(std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t, const Common::Error&) override {
    thread = std::this_thread::get_id();
    lu_api_setLastError({});
    return answer_;
  }
  std::thread::id thread;

 private:
  ErrorAnswer answer_;
};

// The question goes in where the engine would ask it, so the answer is that of whichever handler
// is in charge at the time.
std::uint32_t askAboutSector() { return callErrorCallBackHook(1, 2, 0, 1, resizer::CorruptFAT()); }

TEST(CallbackController, PutsTheLastHandlerInCharge) {
  // The hooks are remembered so that the test can show at its end that the last handler to go puts
  // them back.
  const EngineHooks before = EngineHooks::installed();
  const auto first = makeCounted<Handler>(errorRetry), second = makeCounted<Handler>(errorIgnore);
  first->registerCallback();
  second->registerCallback();
  EXPECT_EQ(askAboutSector(), errorIgnore);
  // Registering a handler again moves it to the front. When it leaves, the one before it, here
  // second, is in charge again.
  first->registerCallback();
  EXPECT_EQ(askAboutSector(), errorRetry);
  first->unregisterCallback();
  EXPECT_FALSE(first->isRegistered());
  // The handler clears this error during the next question. The hook has to save it before and put
  // it back afterwards, which is checked below.
  lu_api_setLastError(resizer::CorruptFAT());
  EXPECT_EQ(askAboutSector(), errorIgnore);
  Common::Error kept;
  lu_api_getLastError(kept);
  EXPECT_TRUE(kept.failed()) << "what a handler asks doesn't clear it";
  second->unregisterCallback();
  EXPECT_EQ(EngineHooks::installed(), before);
  // With nobody registered the answer is to abort, not to go on.
  EXPECT_EQ(askAboutSector(), errorAbort);
}

/// As the window's thread takes the reports.
class ElsewhereHandler final : public Handler, public virtual Processor::Serializer {
 public:
  ElsewhereHandler() : Handler(errorRetry) {}
  Processor::InterfaceRef queryInterface(std::uint32_t id) override {
    // Both interfaces have to be listed here, as this is how the caller finds out that the handler
    // has a thread of its own.
    return Processor::findInterface<Callback, Processor::Serializer>(this, id);
  }
  const Processor::MetaClass& getMetaClass() const override { return Handler::getMetaClass(); }
  std::uint32_t run(std::uint32_t (*function)(void*), void* argument) override {
    std::uint32_t answer = 0;
    std::thread other([&] {
      otherThread = std::this_thread::get_id();
      answer = function(argument);
    });
    // The new thread writes to locals of this call, so it has to be joined before they go and
    // before the answer is read.
    other.join();
    return answer;
  }
  std::thread::id otherThread;
};

TEST(CallbackController, CallsOnTheSerializersThread) {
  const auto handler = makeCounted<ElsewhereHandler>();
  handler->registerCallback();
  EXPECT_EQ(askAboutSector(), errorRetry);
  EXPECT_EQ(handler->thread, handler->otherThread);
  // A default id belongs to no thread. Without this check the line above would hold even if
  // neither function had been called.
  EXPECT_NE(handler->thread, std::thread::id());
  handler->unregisterCallback();
}

TEST(CallbackDelegator, HandsOnToItsTarget) {
  const auto delegator = makeCounted<CallbackDelegator>();
  // Without a target the delegator gives the cautious answers itself: abort, and no lock.
  EXPECT_EQ(delegator->onDiskIoError(1, 2, 0, 1, {}), errorAbort);
  EXPECT_EQ(delegator->query1(), lockFails);
  delegator->setTarget(makeCounted<Handler>(errorRetry));
  EXPECT_EQ(delegator->onDiskIoError(1, 2, 0, 1, {}), errorRetry);
}

class Listener final : public Processor::Implement<Processor::ProgressHandler> {
 public:
  void handleProgress(const Processor::ProgressState& state) override {
    // A report carries only the parts that its flags name, so merging builds up the whole state.
    // The lists below take a part only when it is flagged.
    last.merge(state);
    if (state.flags & Processor::ProgressState::hasText) texts.push_back(state.text.toUtf8());
    if (state.flags & Processor::ProgressState::hasOverallValue) overall.push_back(state.overallValue);
  }
  Processor::ProgressState last;
  std::vector<std::string> texts;
  std::vector<std::uint32_t> overall;
};

/// Cancels when the second operation begins.
class ImpatientListener final : public Processor::Implement<Processor::ProgressHandler> {
 public:
  explicit ImpatientListener(CommitImpl& commit) : commit_(commit) {}
  void handleProgress(const Processor::ProgressState& state) override {
    // The count goes up only for reports with a text, as the right side isn't evaluated otherwise.
    // The second text belongs to the second operation, and cancel is called from within the
    // report.
    if (state.flags & Processor::ProgressState::hasText && ++begun_ == 2) commit_.cancel();
  }

 private:
  // The commit holds its listeners, so a counted pointer back to it would keep both alive for
  // ever.
  CommitImpl& commit_;
  int begun_ = 0;
};

class CommitTest : public testing::Test {
 protected:
  CommitTest() {
    // The table is empty, and the volumes are written beside it, so the engine finds them as lost
    // partitions. Each has 20 MiB, or 40,960 sectors: the first fills 2048 to 43007, the second
    // 61440 to 102399, and the disk ends at 122880.
    disk.sfdisk("label: dos\n");
    putVolume(disk, makeVolume("mkfs.ext4 -q -L one", 20 << 20), 2048);
    putVolume(disk, makeVolume("mkfs.ext4 -q -L two", 20 << 20), 30 * 2048);
    commit->addListener(listener);
  }

  /// What a commit shows in turn.
  static std::vector<std::string> allLines(const std::string& end = "All done. Finishing…") {
    std::vector<std::string> lines;
    // The texts are there once commit() has prepared them. The tests take them before
    // lu_api_commit, so that the work can't change what is expected.
    for (const OperationTextLine& line : operationTexts().lines()) lines.push_back(line.line.toUtf8());
    lines.push_back(end);
    return lines;
  }

  DiskImage disk{60 * 2048};
  Processor::CountedPtr<CommitImpl> commit = makeCounted<CommitImpl>();
  Processor::CountedPtr<Listener> listener = makeCounted<Listener>();
};

TEST_F(CommitTest, TellsHowFarItIs) {
  OpenEngine engine(disk.path());
  EXPECT_FALSE(findComputerProblem());
  // A commit that fails for want of work leaves the object usable, as the next call on it
  // succeeds.
  EXPECT_FALSE(commit->commit()) << "nothing is queued";
  EXPECT_EQ(commit->getResultState(), Processor::commitFailed);

  engine.queueLostPartitions();
  ASSERT_TRUE(commit->commit());
  EXPECT_TRUE(commit->isRegistered());
  // The work is done here. The call to commit() before it only prepares the texts and registers
  // the commit for the engine's reports.
  lu_api_commit(nullptr);
  commit->keepEngineError();
  EXPECT_EQ(commit->getResultState(), Processor::commitDone);
  EXPECT_THAT(listener->texts,
              testing::ElementsAre(testing::HasSubstr("one"), testing::HasSubstr("two"), "All done. Finishing…"));
  // Equal values in a row are allowed, steps backwards are not, and the last value has to reach
  // the total.
  EXPECT_TRUE(std::ranges::is_sorted(listener->overall));
  EXPECT_EQ(listener->overall.back(), listener->last.overallTotal);
  commit->finish();
  EXPECT_FALSE(commit->isRegistered());
  EXPECT_EQ(listDataPartitions(disk).size(), 2u);
}

TEST_F(CommitTest, ShowsTheLineOfWhatIsBeingDone) {
  namespace Do = EngineCommand;
  disk.sfdisk("label: dos\n2048,40960,83\n43008,40960,83\n");
  const OpenEngine engine(disk.path());
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::selectHolderAtSector, 2048);
  // The id is taken before the new partition is created, as setOperationArea below has to name the
  // holder that was selected at this point.
  const std::uint64_t replaced = lu_api_get(EngineQuery::holderId);
  const std::pair<std::uint32_t, std::uint64_t> commands[] = {{Do::setTrialMode, 0},
                                                              {Do::createPartition, 0},
                                                              {Do::setFileSystem, 0},
                                                              {Do::setOperationArea, replaced},
                                                              {Do::selectHolderAtSector, 43008},
                                                              {Do::deletePartition, 0},
                                                              {Do::setTrialMode, 1}};
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  ASSERT_TRUE(commit->commit());
  const std::vector<std::string> expected = allLines();
  // Three lines of operations and the closing one. The comparison after the work also shows that
  // each comes once and in this order.
  EXPECT_EQ(expected.size(), 4u);
  lu_api_commit(nullptr);
  EXPECT_EQ(listener->texts, expected);
  commit->finish();
}

TEST_F(CommitTest, PassesOverTheLinesOfADiskThatFailed) {
  DiskImage other(60 * 2048);
  other.sfdisk("label: dos\n");
  putVolume(other, makeVolume("mkfs.ext4 -q -L three", 20 << 20), 2048);
  // The colon joins the two paths, so the engine works on both disks.
  OpenEngine engine(disk.path() + ":" + other.path());
  engine.queueLostPartitions();
  ASSERT_TRUE(commit->commit());
  const std::vector<std::string> expected = allLines("Finishing…");
  EXPECT_EQ(expected.size(), 4u);
  // The sector is emptied only after the operations are queued. The volume was still found whole,
  // and its operation fails later, during the work.
  disk.setSector(2048 + 2, std::vector<std::byte>(512));  // the first one's superblock
  lu_api_commit(nullptr);
  // The line of the second volume is shown although nothing is done for it any more, so the
  // listener's lines stay in step with the list. In the end it doesn't hear that all is done.
  EXPECT_EQ(listener->texts, expected);
  // The failure stops the rest of its own disk, so "two" doesn't come back either, while the other
  // disk gets its partition.
  EXPECT_EQ(listDataPartitions(disk).size(), 0u);
  EXPECT_EQ(listDataPartitions(other).size(), 1u);
  commit->finish();
}

TEST_F(CommitTest, EndsWithWhatFailedFirst) {
  OpenEngine engine(disk.path());
  engine.queueLostPartitions();
  ASSERT_TRUE(commit->commit());
  // The table is replaced behind the engine's back once the work is queued, so the work fails.
  disk.sfdisk("label: gpt\n");  // somebody else's doing
  lu_api_commit(nullptr);
  commit->keepEngineError();
  // The error kept from the engine came first, and a later one must not take its place.
  commit->setError(resizer::CorruptFAT());
  EXPECT_EQ(commit->getResultState(), Processor::commitFailed);
  EXPECT_EQ(commit->getError().code(), EngineError::operationFailed);
  commit->finish();
}

TEST_F(CommitTest, StopsWhenItIsCancelled) {
  OpenEngine engine(disk.path());
  engine.queueLostPartitions();
  ASSERT_TRUE(commit->commit());
  // The cancelling comes before any work, so the engine stops at its first chance and the table
  // stays empty.
  commit->cancel();
  lu_api_commit(nullptr);
  commit->keepEngineError();
  EXPECT_EQ(commit->getResultState(), Processor::commitCancelled);
  EXPECT_TRUE(commit->isRegistered()) << "to the end";
  commit->finish();
  EXPECT_EQ(listDataPartitions(disk).size(), 0u);
}

TEST_F(CommitTest, KeepsWhatCameBackBeforeItWasCancelled) {
  putVolume(disk, makeVolume("mkfs.fat -F 16 -n ONE", 20 << 20), 2048);  // its boot record will be corrected
  OpenEngine engine(disk.path());
  engine.queueLostPartitions();
  ASSERT_TRUE(commit->commit());
  commit->addListener(makeCounted<ImpatientListener>(*commit));
  lu_api_commit(nullptr);
  commit->keepEngineError();
  EXPECT_EQ(commit->getResultState(), Processor::commitCancelled);
  EXPECT_EQ(listDataPartitions(disk).size(), 1u);
  const auto computer = makeCounted<Computer>();
  // Space 0 is what lies before sector 2048, so the partition that came back is space 1.
  const auto partition = Processor::query<Partition>(computer->disks[0]->spaces[1]);
  ASSERT_TRUE(partition);
  EXPECT_EQ(partition->label.toUtf8(), "ONE");
  commit->finish();
}

/// A value that only its handler understands.
class Shutdown final : public OperationTextHandler {
 public:
  using OperationTextHandler::OperationTextHandler;
  Processor::String getTitle() const override { return u"Shut down"; }
  // The value that is found must equal the one the handler was made with. The commit then counts
  // the operation as done.
  bool confirmOperation(std::uint64_t, std::uint64_t& wanted) override { return wanted == value(); }
};

TEST_F(CommitTest, CarriesACallersOwnOperationsWithItsWords) {
  const OpenEngine engine(disk.path());
  constexpr std::uint32_t value = 42;
  lu_api_set(EngineCommand::setTrialMode, 0);
  // The engine gives back the number of the queued operation, and the handler needs it along with
  // the value to be matched to that operation.
  const auto serial = static_cast<std::uint32_t>(lu_api_set(EngineCommand::setUserValue, value));
  lu_api_set(EngineCommand::setTrialMode, 1);
  // The handler has to be listed before commit(), which asks it for the title that the line shows.
  operationTextHandlers().push_back(std::make_unique<Shutdown>(value, serial));
  ASSERT_TRUE(commit->commit());
  EXPECT_THAT(operationTexts().lines()[0].line.toUtf8(), testing::HasSubstr("Shut down"));
  lu_api_commit(nullptr);
  commit->keepEngineError();
  EXPECT_TRUE(commit->getError().ok()) << "its handler has confirmed it";
  commit->finish();
  // The list is shared by the whole program, so a handler left in it would also speak in the tests
  // that follow.
  operationTextHandlers().clear();
}

class Messenger final : public Processor::Implement<Processor::Messenger> {
 public:
  std::uint32_t askUser(const Processor::MessageRecord& message) override {
    text = message.text.toUtf8();
    return answer;
  }
  void cancel(std::uint32_t) override {}
  void cancelAll() override {}
  std::string text;
  std::uint32_t answer = 0;
};

TEST_F(CommitTest, SaysWhyAComputerCannotBeUsed) {
  const OpenEngine engine(disk.path());
  const auto messenger = makeCounted<Messenger>();
  commit->setHandler(messenger);
  // A result without an error passes without a word to the user.
  EXPECT_TRUE(commit->reportResult({}, true));
  EXPECT_EQ(messenger->text, "");
  EXPECT_FALSE(commit->reportResult(Common::ErrorRecord::createWide(EngineError::noComputer, u"It is gone"), true));
  EXPECT_EQ(messenger->text, "It is gone");
  EXPECT_EQ(lu_api_get(EngineQuery::computer), 0u) << "it was closed";
}

TEST_F(CommitTest, AsksAboutBadSectors) {
  const OpenEngine engine(disk.path());
  lu_api_set(EngineCommand::selectDisk, 0);
  lu_api_set(EngineCommand::nextDisk, 0);
  // The hook is told the engine's own number of the disk, from which the commit finds the name for
  // its message.
  const auto number = static_cast<std::uint32_t>(lu_api_get(EngineQuery::disk));
  const auto messenger = makeCounted<Messenger>();
  commit->setHandler(messenger);
  // The commit is registered directly, without commit(), as only its answers to the engine are
  // wanted. The test therefore has to take it out again itself.
  commit->registerCallback();
  // Each button stands for one answer to the engine. A 0, which is none of the three buttons, has
  // to count as aborting.
  const std::pair<std::uint32_t, std::uint32_t> answers[] = {{Messenger::tryAgainButton, errorRetry},
                                                             {Messenger::continueButton, errorIgnore},
                                                             {Messenger::alwaysContinueButton, errorIgnoreAll},
                                                             {0, errorAbort}};
  for (const auto& [button, answer] : answers) {
    messenger->answer = button;
    // The sector number is beyond 4,294,967,295, the most that 32 bits can hold, so the message
    // below shows whether it is cut off on the way.
    EXPECT_EQ(callErrorCallBackHook(number, 3, 5'000'000'000, 1, {}), answer);
  }
  EXPECT_THAT(messenger->text,
              testing::StartsWith("Sector 5,000,000,000 of disk " + nameOf(disk) + " can't be written"));
  commit->unregisterCallback();
}

}  // namespace
