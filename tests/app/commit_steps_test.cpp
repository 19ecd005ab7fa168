// The steps of a commit in which a program of the engine's may take part.
#include <gmock/gmock.h>

#include "app/application/fxq_lu_app.h"
#include "app/application/fxq_lu_app_commit.h"
#include "app/queue_new_type.h"
#include "engine/model/notify.h"
#include "gui/app_test.h"
#include "operations/partition_name.h"
#include "resizer/errors.h"
#include "support/disk_image.h"

namespace Do = EngineCommand;

namespace {

// Overrides the app's commit hooks to note each one in steps, in the order of the calls. A test
// sets mayBegin and answer beforehand to steer what the hooks return.
class Program : public FXQLuApp {
 public:
  using FXQLuApp::FXQLuApp;

  bool runCommit(LuProcessor::Review review) override {
    steps.emplace_back("begin");
    if (mayBegin) return FXQLuApp::runCommit(review);
    // The base isn't called, so nothing is carried out. The error set here is the one that
    // commitPending returns.
    getCommit().setError(resizer::Canceled());
    return false;
  }
  void showOperationEvent(std::uint32_t kind) override {
    FXQLuApp::showOperationEvent(kind);
    steps.push_back(kind == Do::commitFinished ? "end" : kind == Do::setPartitionType ? "new type" : "other");
    // Once an event has come from another thread this stays false, whatever follows.
    cameToTheWindows = cameToTheWindows && isGuiThread();
  }
  void finishCommit() override {
    FXQLuApp::finishCommit();
    steps.emplace_back("finish");
  }
  ErrorAnswer askDiskIoError(std::uint32_t disk, std::uint32_t, std::uint64_t, std::uint32_t,
                             const Common::Error&) override {
    steps.push_back("asked about " + LuProcessor::getDiskName(disk).toUtf8());
    return answer;
  }

  ErrorAnswer answer = errorIgnore;
  bool mayBegin = true, cameToTheWindows = true;
  std::vector<std::string> steps;

 protected:
  std::uint32_t engineStartOptions() const override { return engineStartsWithoutDisks; }
};

class CommitSteps : public AppTestOf<Program> {
 protected:
  CommitSteps() {
    disk.sfdisk("label: dos\n2048,4096,83\n");
    // Set before the app is created, so that it finds only this disk from its start.
    setenv("SALVADEX_DISKS", disk.path().c_str(), 1);
    app.create();
  }
  ~CommitSteps() override {
    // The app goes first, while the image it works on still exists, since the member disk is
    // destroyed after this body.
    app.destroy();
    setenv("SALVADEX_DISKS", "", 1);
  }

  std::uint32_t changeType() {
    EXPECT_TRUE(app.openLocalComputer());
    app.runEngineJob(u"Changing the type", [] { EXPECT_FALSE(queueNewType().failed()); });
    return app.commitPending();
  }
  std::string type() const { return outputOf("sfdisk --part-type " + disk.path() + " 1"); }

  DiskImage disk{8192};
};

TEST_F(CommitSteps, AreSeenByTheProgram) {
  EXPECT_EQ(changeType(), 0u);
  EXPECT_THAT(app.steps, testing::ElementsAre("begin", "new type", "end", "finish"));
  EXPECT_TRUE(app.cameToTheWindows);
  // sfdisk pads the number to two places, hence the space before the 7.
  EXPECT_EQ(type(), " 7\n");
}

TEST_F(CommitSteps, WriteNothingWhenItRefusesTheFirst) {
  app.mayBegin = false;
  EXPECT_EQ(changeType(), resizer::Canceled().code());
  // Even a refused commit is finished, but no operation was announced in between.
  EXPECT_THAT(app.steps, testing::ElementsAre("begin", "finish"));
  EXPECT_EQ(type(), "83\n");
}

TEST_F(CommitSteps, MayAskFromAnyThreadOfTheEngine) {
  EXPECT_TRUE(app.openLocalComputer());
  std::uint32_t answer = 0;
  app.commitPending([&] {
    // Selecting 0 puts the engine before its first disk, so one step reaches it.
    lu_api_set(Do::selectDisk, 0);
    lu_api_set(Do::nextDisk, 0);
    const auto number = static_cast<std::uint32_t>(lu_api_get(EngineQuery::disk));
    // The temporary jthread joins at the end of this statement, so answer is written before it is
    // read.
    std::jthread([&] { answer = callErrorCallBackHook(number, 3, 0, 1, resizer::Canceled()); });  // as a copy writes
  });
  EXPECT_EQ(answer, errorIgnore);
  EXPECT_THAT(app.steps, testing::ElementsAre("asked about " + std::filesystem::path(disk.path()).filename().string()));
}

TEST_F(CommitSteps, EndWithOneCancelOfAQuestion) {
  app.answer = errorAbort;
  app.commitPending([] {
    for (const std::uint32_t disk : {1, 2}) callErrorCallBackHook(disk, 3, 0, 1, resizer::Canceled());
    EXPECT_TRUE(lu_api_get(EngineQuery::cancelRequested));
  });
  // The second error, on another disk, is no longer put to the user once the first was answered
  // with errorAbort.
  EXPECT_EQ(app.steps.size(), 1u);
}

}  // namespace
