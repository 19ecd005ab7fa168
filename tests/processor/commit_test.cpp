/*
 * Merges progress changes into one remembered state, tells listeners of them, passes questions to
 * a messenger, and runs jobs on a queue's thread. Listener and Answerer stand at the receiving
 * ends and record or answer what arrives. The commit is used through the interfaces it is queried
 * for as well as directly. A serializer works only while some thread is inside loop(), and it has
 * to be stopped before that thread can be joined.
 */
#include "processor/commit.h"

#include <gtest/gtest.h>

#include "common/trace.h"
#include "processor/serializer.h"

namespace Processor {
namespace {

class Listener final : public Implement<ProgressHandler> {
 public:
  void handleProgress(const ProgressState& state) override {
    ++calls;
    last = state;
  }
  void onCancel() override { cancelled = true; }

  int calls = 0;
  bool cancelled = false;
  ProgressState last;
};

class Answerer final : public Implement<Messenger> {
 public:
  // Says yes whenever that button is offered and gives 0 otherwise. Logging first is what the
  // trace test relies on.
  std::uint32_t askUser(const Message& message) override {
    logMessage(message);
    return message.flags & yesButton;
  }
  void cancel(std::uint32_t) override {}
  void cancelAll() override {}
};

TEST(Commit, TellsItsListenersAndRemembersEveryField) {
  const auto commit = makeCounted<CommitImpl>();
  const auto listener = makeCounted<Listener>();
  query<Commit>(commit)->addListener(listener);

  ProgressState change;
  change.flags = ProgressState::hasText | ProgressState::hasValue;
  change.text = u"Recovering sda3";
  change.value = 5;
  commit->setProgress(change);
  ProgressState next;
  next.flags = ProgressState::hasValue;
  next.value = 6;
  // The flags don't name the text, so it must not replace "Recovering sda3" in the remembered
  // state.
  next.text = u"not named by the flags";
  auto item = std::make_unique<xml_node>("speed");
  item->setAttributeUInt("value", 7);
  next.addXmlData(std::move(item));
  commit->setProgress(next);

  EXPECT_EQ(listener->calls, 2);
  EXPECT_EQ(listener->last.value, 6U);
  const ProgressState all = commit->getProgress();
  EXPECT_EQ(all.text.toUtf8(), "Recovering sda3");
  EXPECT_EQ(all.value, 6U);
  EXPECT_EQ(all.xmlData.at("speed")->getAttributeUInt("value"), 7U);

  Progress::Report report;
  // A percentage arrives at the listeners as an ordinary progress value.
  report.flags = Progress::Report::hasPercent;
  report.percent = 40;
  EXPECT_TRUE(query<Progress>(commit)->report(report));
  EXPECT_EQ(listener->last.value, 40U);

  commit->cancel();
  EXPECT_TRUE(listener->cancelled);
  EXPECT_TRUE(commit->isCancelled());
  commit->removeListener(listener.get());
  commit->setProgress(change);
  // Two changes and one report make 3. Cancelling goes through onCancel, and the change after the
  // removal no longer arrives.
  EXPECT_EQ(listener->calls, 3);
}

// The callback returns only after another thread has called the commit, so a commit that held its
// lock while telling listeners would wait for ever. The listener also removes itself meanwhile,
// and must live until its callback is over.
TEST(Commit, ListenersMayWaitForAThreadThatAsksTheCommit) {
  const auto commit = makeCounted<CommitImpl>();
  class Waiting final : public Implement<ProgressHandler> {
   public:
    explicit Waiting(CommitImpl& commit) : commit_(commit) {}
    void handleProgress(const ProgressState&) override {
      Common::startThread([this] { commit_.getProgress(), commit_.removeListener(this); });  // joined here
    }

   private:
    CommitImpl& commit_;
  };
  commit->addListener(makeCounted<Waiting>(*commit));
  commit->setProgress({});
}

TEST(Commit, AsksItsMessenger) {
  const auto commit = makeCounted<CommitImpl>();
  MessageRecord question;
  question.code = 0x101F4;
  question.text = u"Go on?";
  question.flags = Messenger::questionKind | Messenger::yesButton | Messenger::noButton;
  // Without a messenger the answer is 0, at once.
  EXPECT_EQ(commit->callHandler(question), 0U);

  std::vector<TraceEntry> entries;
  setTraceLog(3, [&](const TraceEntry& entry) { entries.push_back(entry); });
  commit->setHandler(makeCounted<Answerer>());
  EXPECT_EQ(commit->callHandler(question), Messenger::yesButton);
  question.flags = Messenger::informationKind;
  commit->callHandler(question);
  // The log writes into a local vector, so it is taken off before a failed check can leave the
  // test.
  setTraceLog(0, nullptr);
  ASSERT_EQ(entries.size(), 1U);
  EXPECT_EQ(Common::toUtf8(entries[0].text), "Go on?");
}

TEST(Serializer, RunsJobsInOrderOnItsThread) {
  const auto queue = makeCounted<SerializerImpl>();
  const auto thread = Common::startThread([queue] { queue->loop(); });
  std::vector<int> order;
  // The vector needs no lock: only the queue's thread writes it, and it is read after run() has
  // returned, behind all 100 jobs.
  for (int i = 0; i < 100; ++i) queue->post([&order, i] { order.push_back(i); });

  struct Job {
    SerializerImpl& queue;
    std::uint32_t caller;
  } job{*queue, currentThreadId()};
  const auto onOtherThread = [](void* data) -> std::uint32_t {
    // From its own thread the queue runs a function at once.
    return static_cast<Job*>(data)->queue.run(
        [](void* inner) -> std::uint32_t { return static_cast<Job*>(inner)->caller != currentThreadId(); }, data);
  };
  // The outer run crosses to the queue's thread, and the inner one is called there. If it were
  // queued, it would wait for the very job that is waiting for it.
  EXPECT_EQ(queue->run(onOtherThread, &job), 1U);
  EXPECT_EQ(order.size(), 100U);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  EXPECT_THROW(queue->run([](void*) -> std::uint32_t { throw 5; }, nullptr), int);

  queue->stop();
  // A job that is posted too late is turned away with 0, but run() owes its caller a result and
  // throws.
  EXPECT_EQ(queue->post([] {}), 0U);
  EXPECT_THROW(queue->run(onOtherThread, &job), Common::Error);
}

}  // namespace
}  // namespace Processor
