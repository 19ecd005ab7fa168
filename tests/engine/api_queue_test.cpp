// What becomes of the queue when it is held to its places, and when a computer goes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/computer.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/odd_computer.h"
#include "engine/planned_partitions.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_state.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The engine hands out these ids when it opens the fixture's disk, A for the partition at 2048 and
// B for the one at 8192. The tests name their partitions by them, so another table or another
// order of opening would need other numbers.
constexpr std::uint64_t idOfA = 220, idOfB = 222;
constexpr std::uint64_t bootDisk = 5, volumeDisk = 9;  // of the odd computer

// One disk of 81920 sectors with two primary partitions, each 4096 sectors long and marked, so
// that a result such as "2:8192,4096=B" tells number, place, length and whose contents lie there.
// The engine knows the disk by the number 3.
class ApiQueue : public testing::Test {
 protected:
  // The table and the marks have to be on the image before the engine opens it. That is why the
  // engine is an optional that is filled last.
  ApiQueue() {
    image.sfdisk("label: dos\n2048,4096,83\n8192,4096,83\n");
    markPartitions(image.path());
    engine.emplace(image.path());
  }

  /// To the first place that there is, which is one of the disk's geometry.
  static void queueCopy() {
    // No start is given, so the engine has to look for a place itself. The cylinder unit makes
    // that place depend on the disk's geometry, which is what the tests of pinning need.
    ASSERT_TRUE(queueStep({{Do::selectHolderId, idOfA},
                           {Do::copyPartition, 0},
                           {Do::setFileSystem, 0},
                           {Do::setAlignmentUnit, unitCylinder}})
                    .ok());
  }
  // Clears the description that was built from the journal and replays the journal in pinning
  // mode. The replay writes into the journal too: it is longer afterwards, and from then on the
  // commit is held to the places that were found here.
  static void pin() {
    discardDescription(engineState());
    applyJournal(engineState(), ReplayMode::pinning);
  }

  // Declared before the engine, so that the engine is destroyed first and the image outlives it.
  DiskImage image{81920};
  std::optional<Recovery> engine;
};

// A caller keeps the id that it read before the commit. Here a copy is planned first and a
// deletion follows in the next step, and the ids used up by that must not shift the one that the
// new partition has after the commit.
TEST_F(ApiQueue, GivesALostPartitionTheIdThatItsCallerKnows) {
  constexpr std::uint64_t lost = 40960;
  // The contents are 4096 sectors of 512 bytes and no entry of the table points to them, which is
  // what makes the partition a lost one.
  image.put(makeVolume("mkswap", 4096 * 512), lost);
  const Commands givenUp = {{Do::setTrialMode, 0},   {Do::beginStep, 0},     {Do::selectHolderId, idOfA},
                            {Do::copyPartition, 0},  {Do::setFileSystem, 0}, {Do::beginStep, 0},
                            {Do::deletePartition, 0}};
  // Sent one by one instead of through queueStep, because the list leaves the trial mode and
  // begins its steps itself.
  for (const auto& [code, argument] : givenUp) lu_api_set(code, argument);
  EXPECT_EQ(queueStep({{Do::createPartition, 0}, {Do::setPlacementMode, 1}, {Do::setStart, lost}}).describe(), u"");
  const std::uint64_t id = partitionAt(lost);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(partitionAt(lost), id);
}

TEST_F(ApiQueue, LeavesTheSettingsAloneThatItsCallerPutAside) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::restoreSetting, Do::settingsGroup);
  EXPECT_EQ(lastError().code(), EngineError::nothingToRestore);
  // Saved and not given back on purpose. A summary replays the queue, so a replay that touched the
  // caller's own savings would make the count 2 or 0. The second round shows that repeating it
  // changes nothing either.
  lu_api_set(Do::saveSetting, Do::selectDisk);
  for (int i = 0; i < 2; ++i) {
    Recovery::summary();
    EXPECT_EQ(lu_api_get(Ask::savedSettingCount), 1u);
  }
}

// A isn't active when the setting is saved. Giving that back must not turn into the command
// makeActive, which would show up as a line in the summary.
TEST_F(ApiQueue, MakesNoPartitionActiveByGivingBackThatItWasNot) {
  EXPECT_EQ(
      queueStep({{Do::selectHolderId, idOfA}, {Do::saveSetting, Do::makeActive}, {Do::restoreSetting, 0}}).describe(),
      u"");
  EXPECT_TRUE(Recovery::summary().empty());
}

// The value 9 is given while the copy has no place yet, since setStart comes last in the step. It
// has to stay with the copy through the commit and be found at 20480.
TEST_F(ApiQueue, TakesNotesOfAPartitionThatIsStillBeingPlanned) {
  queueStep({{Do::selectHolderId, idOfA},
             {Do::copyPartition, 0},
             {Do::setFileSystem, 0},
             {Do::setPartitionValue, 9},
             {Do::setStart, 20480}});
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B 3:20480,4096=A");
  const std::uint64_t copy = partitionAt(20480);
  EXPECT_EQ(lu_api_get(Ask::partitionValue), 9u);
  // The value 10 is queued and then taken back, so the query must answer the committed 9 again.
  queueStep({{Do::selectHolderId, copy}, {Do::setPartitionValue, 10}});
  Recovery::takeBack();
  // Called for what it does besides answering: it leaves the partition selected, and the query
  // below reads the value of the selected one.
  partitionAt(20480);
  EXPECT_EQ(lu_api_get(Ask::partitionValue), 9u);
}

// Selecting the id 0 leaves no partition selected, so the deletion fails. The conversion of A that
// stands before it in the same step stays queued, and the summary has to show it.
TEST_F(ApiQueue, DropsNoChangeThatNobodySelected) {
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfA},
                       {Do::convertToCopy, resizer::FSType::linuxSwap},
                       {Do::selectHolderId, 0},
                       {Do::deletePartition, 0}})
                .code(),
            EngineError::noPartition);
  EXPECT_EQ(Recovery::summary().size(), 1u) << "the user sees what the commit will do";
}

TEST_F(ApiQueue, KeepsWhatWasSaidOfAPartitionWhenItCantBeSaidAnew) {
  // Gives every move a step of its own, always for B. Slots count from 0 and the partitions'
  // numbers from 1, so slot 3 becomes number 4.
  const auto move = [](std::uint64_t slot) {
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::selectHolderId, idOfB);
    lu_api_set(Do::moveEntry, slot);
    return lastError().code();
  };
  EXPECT_EQ(move(3), 0u);
  // A holds slot 0. The refusal must leave the earlier move to slot 3 in force, so the commit ends
  // with B as number 4 and not back at number 2.
  EXPECT_EQ(move(0), EngineError::tableNotChanged) << "that one is taken";
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 4:8192,4096=B");
}

// Only the slot is refused, for A has it. The new length of 8192 from the same step stays, and the
// next step adds slot 2, so that one commit yields number 3 with the doubled length.
TEST_F(ApiQueue, CarriesOutAChangeWithoutTheSlotThatItCantHave) {
  const Commands change = {
      {Do::selectHolderId, idOfB}, {Do::changePartitionKeepType, 0}, {Do::setLength, 8192}, {Do::moveEntry, 0}};
  EXPECT_EQ(queueStep(change).code(), EngineError::notCreated) << "that one is taken";
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfB}, {Do::moveEntry, 2}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 3:8192,8192=B");
}

// An MBR numbers its logical partitions from 5. The number 3 therefore shows that the new
// partition became a primary one in the next free slot, although the slot it asked for was taken.
TEST_F(ApiQueue, MakesNoLogicalPartitionForWantOfAPrimarysSlot) {
  EXPECT_EQ(
      queueStep({{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 16384}, {Do::moveEntry, 0}}).code(),
      EngineError::notCreated)
      << "that one is taken";
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listPartitions(image).back().number, 3u);
}

// The copy is planned in one step and gets its start in the next. The third step selects it by
// that sector, so the commit has to arrive at the same partition again while it works through
// steps in which the place wasn't settled yet.
TEST_F(ApiQueue, KnowsAPartitionByItsIdThoughALaterStepSettlesItsPlace) {
  lu_api_set(Do::setTrialMode, 0);
  for (const auto& [code, argument] : Commands{{Do::beginStep, 0},
                                               {Do::selectHolderId, idOfA},
                                               {Do::copyPartition, 0},
                                               {Do::setFileSystem, 0},
                                               {Do::beginStep, 0},
                                               {Do::setStart, 20480}}) {
    lu_api_set(code, argument);
  }
  EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 20480}, {Do::setPartitionType, 7}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B 3:20480,4096=A");
}

// The new partition is created before setTrialMode 0, so it belongs to the trial and ends with it.
// The conversion that follows finds no operation to work on, and the commit leaves no trace of a
// partition at 20480.
TEST_F(ApiQueue, HasNothingOfAPartitionThatWasPlannedInATrial) {
  queueStep({{Do::selectHolderId, idOfA}, {Do::setPartitionType, 7}});
  for (const auto& [code, argument] : Commands{{Do::createPartition, 0},
                                               {Do::setOperationDisk, 3},
                                               {Do::setStart, 20480},
                                               {Do::setTrialMode, 0},
                                               {Do::convertToCopy, resizer::FSType::linuxSwap}}) {
    lu_api_set(code, argument);
  }
  EXPECT_EQ(lastError().code(), EngineError::noOperation);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B");
}

// B is selected inside a trial and its type is set after the trial has ended. The queue must
// remember that the type was meant for B, though the last selection made outside a trial was A.
TEST_F(ApiQueue, KeepsWhatWasSaidOfAPartitionThatATrialHadSelected) {
  const Commands typeOfA = {{Do::selectHolderId, idOfA}, {Do::setPartitionType, 6}};
  const Commands typeOfB = {
      {Do::setTrialMode, 1}, {Do::selectHolderId, idOfB}, {Do::setTrialMode, 0}, {Do::setPartitionType, 7}};
  const Commands select = {{Do::setTrialMode, 0}, {Do::selectHolderId, idOfA}};
  // Either order catches a replay that forgets the trial's selection. In the first one type 7
  // would go to A and then be replaced by 6, leaving B as it was; in the second one A would end
  // with type 7.
  for (const auto& steps : {std::vector{select, typeOfB, typeOfA}, std::vector{select, typeOfA, select, typeOfB}}) {
    for (const Commands& step : steps) {
      for (const auto& [code, argument] : step) lu_api_set(code, argument);
    }
    Recovery::summary();  // replays the queue
    // An entry reads as the disk's number, the first sector and the type, so both lines belong to
    // disk 3.
    EXPECT_THAT(listEntries(), testing::ElementsAre("3:2048 type 6", "3:8192 type 7"));
    lu_api_undoRedo(false, true, 0);
  }
}

// The copy looks for its place while B is still there, and B is deleted in a later step. After
// pinning, the commit must use that same place and not the room that B's deletion frees.
TEST_F(ApiQueue, ThatIsPinnedIsCarriedOutAsItWas) {
  queueCopy();
  queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}});
  const std::uint64_t commands = lu_api_get(Ask::journalLength);
  pin();
  // The six additional commands are what pinning wrote into the journal.
  EXPECT_EQ(lu_api_get(Ask::journalLength), commands + 6);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // B ends at 8192 + 4096 = 12288, and the next multiple of 63 is 196 * 63 = 12348. The copy ends
  // at 12348 + 19782 = 32130, which is 2 * 255 * 63. Both follow from the cylinder unit and change
  // with the geometry.
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 3:12348,19782=A");
}

TEST_F(ApiQueue, ThatIsPinnedKeepsChangesApartThatASummaryHasParted) {
  // Two rounds change the same partition B, first its length and then its start, and a summary is
  // asked for after each.
  for (const Commands::value_type& wanted : Commands{{Do::setLength, 8192}, {Do::setStart, 20480}}) {
    lu_api_set(Do::setTrialMode, 0);
    for (const auto& [code, argument] : Commands{{Do::selectHolderId, idOfB}, {Do::changePartitionKeepType, 0}, wanted})
      lu_api_set(code, argument);
    // The first round expects 1 change. In the second one the comparison is true and adds 1, so
    // the new start has to be listed as a change of its own and not be merged into the length that
    // was already shown.
    EXPECT_EQ(Recovery::summary().size(), 1u + (wanted.first == Do::setStart));
  }
  pin();
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:20480,8192=B");
}

// The geometry is replaced after pinning, so the place that was written down no longer follows
// from the disk. The commit must end with an error, and not even the deletion of B may be carried
// out.
TEST_F(ApiQueue, ThatIsPinnedEndsRatherThanGoElsewhere) {
  queueCopy();
  queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}});
  pin();
  takeOverGeometry(*findDiskByNumber(3), {32, 15, 0});
  EXPECT_EQ(Recovery::commit().code(), EngineError::refusedWhileLocked);
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B");
}

TEST_F(ApiQueue, AsksForItsPlaceWhereTheSourceIsNotLocked) {
  // The step ends on B, so the caller stands on another partition than the copy or its source when
  // the queue is pinned.
  queueStep({{Do::selectHolderId, idOfA}, {Do::copyPartition, 0}, {Do::setFileSystem, 0}, {Do::selectHolderId, idOfB}});
  // The lock state is a set of bits. This one is added to A's and taken away again before the
  // commit, and the others stay as they are.
  findHolderById(idOfA)->volume->lockState |= volumeLockDeferred;
  lu_api_set(Do::keepVolumesLocked, 1);
  pin();
  std::vector<std::uint32_t> codes;
  for (auto record = engineState().journal.begin(); record != engineState().journal.cursor(); ++record) {
    codes.push_back(record->code);
  }
  // The codes must match in number and order, but just the last 16 are looked at, so commands in
  // front of them may change. A span's last(16) needs at least 16 elements; a shorter journal
  // would make this line undefined.
  EXPECT_THAT(std::span(codes).last(16),
              testing::ElementsAre(151, 91, 91, 91, 91, 78, 110, 134, 87, 151, 295, 210, 286, 287, 151, 22));
  findHolderById(idOfA)->volume->lockState &= ~volumeLockDeferred;
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // Without the cylinder unit the copy begins right behind B, at 8192 + 4096 = 12288, and keeps
  // A's length.
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B 3:12288,4096=A");
}

// The three deletions are A, a partition of the odd computer, and B. Closing that computer cuts
// the queue at its step: A's deletion stands before it and is carried out, B's comes after it and
// is dropped, although B lies on a computer that is still open.
TEST_F(ApiQueue, KeepsTheStepsBeforeThoseOfAComputerThatIsClosed) {
  openOddComputer();
  // The odd computer's number is read right after it was opened, while it is still the selected
  // one.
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
  // The second holder on the boot disk has a volume, which is set to the ordinary lock state
  // before the disk is cleaned.
  findDiskByNumber(bootDisk)->holders.head->link.next->volume->lockState = volumeLockOrdinary;
  EXPECT_EQ(queueStep({{Do::selectDisk, bootDisk}, {Do::cleanDisk, 0}}).describe(), u"");
  // The command named the boot disk alone, but the volume shown on disk 9 lies on it and has to
  // vanish from the model too. An answer of 0 means that no partition is there.
  EXPECT_EQ(partitionAt(0, volumeDisk), 0u);
  Recovery::takeBack();
  EXPECT_NE(partitionAt(0, volumeDisk), 0u);
  // The computer is told of the change first, and handleDeviceChange then brings the model up to
  // date. No cleaning is queued any more, so this time the volume goes because of the notice.
  getHolderComputer(findDiskByNumber(bootDisk)->holders.head)->onVolumeChanged(1);
  handleDeviceChange();
  EXPECT_EQ(partitionAt(0, volumeDisk), 0u) << "the system doesn't show it";
}

// Whether the group takes the disk turns out in the commit, not when the step is queued. The
// argument decides it here: 0 leads to groupNotJoined, 1 succeeds.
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

/// The second disk can be lost, and be there again.
class ApiQueueOfTwoDisks : public testing::Test {
 protected:
  static constexpr std::uint64_t otherDisk = 5;

  // The hook is called through a plain function pointer, so the lambda can't capture the fixture
  // and counts in static members instead. Those outlive a test, and the count has to start from 0
  // each time.
  ApiQueueOfTwoDisks() {
    image.sfdisk("label: dos\n2048,4096,83\n8192,4096,83\n");
    markPartitions(image.path());
    other.sfdisk("label: dos\n");
    engine.emplace(image.path() + ":" + other.path());
    failures = 0;
    Engine::setErrorHook([](std::uint32_t, std::uint32_t, std::uint32_t kind, Common::Error, std::uint8_t) {
      ++failures;
      failedKind = kind;
    });
  }
  // The hook belongs to the whole engine and not to this object. It is removed before the members
  // go, so closing the engine no longer counts as a failure.
  ~ApiQueueOfTwoDisks() override { Engine::setErrorHook(nullptr); }

  // Just answers the commands that copy A. Callers queue them, add to them or send them singly.
  static Commands copyTo(std::uint64_t disk, std::uint64_t start) {
    return {{Do::selectHolderId, idOfA},
            {Do::copyPartition, 0},
            {Do::setFileSystem, 0},
            {Do::setOperationDisk, disk},
            {Do::setStart, start}};
  }
  // Sets the flag in the model and leaves the image file alone, so a disk can refuse to be written
  // after steps for it were accepted.
  static void protectOther(bool isProtected) { findDiskByNumber(otherDisk)->readOnly = isProtected; }

  // Repairing is allowed when the last extent reported by end() is the whole one. It stays false
  // if end() isn't called.
  struct Observer : lu_api_boot_restore {
    void begin() override {}
    void end(Extent done, const std::set<std::uint32_t>&) override { maySystemsBeRepaired = done == whole; }
    bool maySystemsBeRepaired = false;
  };

  static inline int failures;
  static inline std::uint32_t failedKind;
  DiskImage image{81920}, other{81920};
  std::optional<Recovery> engine;
};

// The group is saved before the two single settings, so giving it back has to go past both of
// them. The caller then stands on the first disk again, and it is that disk which is emptied, not
// the other one that was selected in between.
TEST_F(ApiQueueOfTwoDisks, StandsWhereItsCallerStoodBeforeAGroupOfSettings) {
  EXPECT_EQ(queueStep({{Do::saveSetting, Do::settingsGroup},
                       {Do::saveSetting, Do::selectDisk},
                       {Do::saveSetting, Do::assertUnchanged},
                       {Do::selectDisk, otherDisk},
                       {Do::restoreSetting, Do::settingsGroup},
                       {Do::cleanDisk, 0}})
                .describe(),
            u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "");
}

// Each case saves a setting, changes it and gives it back. In the first the length goes from 8192
// to 10240 and back, so B ends with 8192. In the third B goes to the slot that A's deletion has
// freed and returns to its own, and the summary lists both moves.
TEST_F(ApiQueueOfTwoDisks, ShowsAndDoesWhatSurroundsASettingThatIsGivenBack) {
  const struct {
    Commands step;
    std::vector<std::uint64_t> summary;  // the kinds
    std::string result;
  } cases[] = {
      {{{Do::selectHolderId, idOfB},
        {Do::changePartition, 0},
        {Do::setFileSystem, 0},
        {Do::setLength, 8192},
        {Do::saveSetting, Do::setLength},
        {Do::setLength, 10240},
        {Do::restoreSetting, 0}},
       {Do::changePartition},
       "1:2048,4096=A 2:8192,8192=B"},
      // A partition is the same after another one was planned.
      {{{Do::selectHolderId, idOfB},
        {Do::saveSetting, Do::selectHolder},
        {Do::selectHolderId, idOfA},
        {Do::copyPartition, 0},
        {Do::setFileSystem, 0},
        {Do::setStart, 20480},
        {Do::restoreSetting, Do::selectHolder},
        {Do::moveEntry, 3}},
       {Do::copyPartition, Do::moveEntry},
       "1:2048,4096=A 3:20480,4096=A 4:8192,8192=B"},
      {{{Do::selectHolderId, idOfA},
        {Do::deletePartition, 0},
        {Do::selectHolderId, idOfB},
        {Do::saveSetting, Do::moveEntry},
        {Do::moveEntry, 0},
        {Do::restoreSetting, 0}},
       {Do::deletePartition, Do::moveEntry, Do::moveEntry},
       "3:20480,4096=A 4:8192,8192=B"},
  };
  // The cases build on each other, since every commit changes the disk that the next one starts
  // from. B has 8192 sectors in the second result because the first case made it longer, so the
  // order of the cases matters.
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(queueStep(c.step).describe(), u"");
    std::vector<std::uint64_t> kinds;
    // A line of the summary begins with the number of its kind, and stoul stops at the first
    // character that isn't a digit.
    for (const std::string& line : Recovery::summary()) kinds.push_back(std::stoul(line));
    EXPECT_EQ(kinds, c.summary);
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(describeMarks(image.path()), c.result);
  }
}

TEST_F(ApiQueueOfTwoDisks, IsAboutWhatItsCallerStoodOnHoweverHeGotThere) {
  const std::string before = describeMarks(image.path());
  constexpr std::uint64_t freeOnOther = 0;  // is put in below
  // Four ways to get to the other disk: by its free area with another disk selected afterwards, by
  // that area alone, by going on from disk 3 to the next one, and by a selection made in a trial.
  // The last command of each row has to work there.
  const Commands steps[] = {
      {{Do::selectHolderId, idOfA}, {Do::selectHolder, freeOnOther}, {Do::selectDisk, 3}, {Do::wipePartition, 1}},
      {{Do::selectDisk, 3}, {Do::selectHolder, freeOnOther}, {Do::cleanDisk, 0}},
      {{Do::selectDisk, 3}, {Do::nextDisk, 0}, {Do::cleanDisk, 0}},
      {{Do::selectDisk, 3},
       {Do::setTrialMode, 1},
       {Do::selectDisk, otherDisk},
       {Do::setTrialMode, 0},
       {Do::cleanDisk, 0}},
  };
  for (const Commands& step : steps) {
    SCOPED_TRACE(describeStep(step));
    // The other disk has no partitions, so its last holder is the free area. Its serial is read
    // anew in each round and replaces the 0 that stands in the table.
    const std::uint64_t area = findDiskByNumber(otherDisk)->holders.tail->serial;
    lu_api_set(Do::setTrialMode, 0);
    for (const auto& [code, argument] : step) lu_api_set(code, code == Do::selectHolder ? area : argument);
    EXPECT_EQ(lastError().describe(), u"");
    ASSERT_EQ(Recovery::summary().size(), 1u);
    EXPECT_THAT(disksOf(engineState().operationRecords.front()), testing::ElementsAre(findDiskByNumber(otherDisk)));
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(describeMarks(image.path()), before);
  }
}

// The disk becomes read-only after the steps were accepted, so the refusal comes in the commit. In
// the second queue B's deletion stands before the copy and could be written by itself, yet it must
// not be. One failure is reported for the whole queue.
TEST_F(ApiQueueOfTwoDisks, IsCarriedOutWholeOrNotAtAll) {
  const std::string before = describeMarks(image.path());
  const Commands copy = copyTo(otherDisk, 2048);
  const std::vector<Commands> queues[] = {{copy, {{Do::selectHolderId, idOfA}, {Do::deletePartition, 0}}},
                                          {{{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}}, copy}};
  for (const std::vector<Commands>& queue : queues) {
    for (const Commands& step : queue) EXPECT_EQ(queueStep(step).describe(), u"");
    protectOther(true);
    failures = 0;
    EXPECT_EQ(Recovery::commit().code(), EngineError::notWritable);
    EXPECT_EQ(failures, 1);
    EXPECT_EQ(describeMarks(image.path()), before);
    protectOther(false);
  }
}

// The slot is refused but the copy stays queued without it. Had the copy been dropped, the queue
// would hold only the deletion of its source, the commit would succeed, and A would be gone with
// no copy of it.
TEST_F(ApiQueueOfTwoDisks, IsNotCarriedOutWithoutACopyOfWhichAnAttributeWasRefused) {
  const std::string before = describeMarks(image.path());
  Commands copy = copyTo(otherDisk, 2048);
  copy.push_back({Do::moveEntry, 9});
  EXPECT_EQ(queueStep(copy).code(), EngineError::notCreated) << "a slot that no MBR has";
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfA}, {Do::deletePartition, 0}}).describe(), u"");
  protectOther(true);
  EXPECT_EQ(Recovery::commit().code(), EngineError::notWritable);
  EXPECT_EQ(describeMarks(image.path()), before);
}

TEST_F(ApiQueueOfTwoDisks, FailsWithACommandThatFindsItsOperationGone) {
  // Written straight into the journal, past the checks that lu_api_set makes. The replay meets a
  // start with no operation to give it to and has to fail instead of passing over it.
  engineState().journal.appendJournalRecord(Do::setStart, 20480);
  EXPECT_EQ(Recovery::commit().code(), EngineError::noOperation);
}

// Files that aren't found don't hold back the rest, unlike a copy that fails: B is deleted all the
// same, and the commit still answers the error. The names travel as pointers in the 64-bit
// argument, which works because string literals last as long as the program.
TEST_F(ApiQueueOfTwoDisks, IsCarriedOutWithoutAFileThatIsMissing) {
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfA},
                       {Do::chooseReplacedFile, reinterpret_cast<std::uint64_t>(u"missing")},
                       {Do::chooseNewFile, reinterpret_cast<std::uint64_t>(u"too")},
                       {Do::replaceFiles, 0}})
                .describe(),
            u"");
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().code(), EngineError::filesNotReplaced);
  EXPECT_EQ(failures, 1);
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A");
}

// The caller walks from holder to holder until he is on the other disk. The refused linkSource
// must not take him back, or cleanDisk would empty the first disk and A and B would be missing
// below.
TEST_F(ApiQueueOfTwoDisks, EmptiesTheDiskThatACopyLedToThoughItIsRefusedThen) {
  lu_api_set(Do::setTrialMode, 0);
  for (const auto& [code, argument] : copyTo(3, 16384)) lu_api_set(code, argument);
  while (lu_api_get(Ask::disk) != otherDisk) lu_api_set(Do::nextHolder, 0);
  lu_api_set(Do::linkSource, idOfA);
  EXPECT_EQ(lastError().code(), EngineError::noPartition);
  lu_api_set(Do::cleanDisk, 0);
  lu_api_set(Do::setTrialMode, 1);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(image.path()), "1:2048,4096=A 2:8192,4096=B");
}

// A step that is refused while it is being queued leaves nothing behind. If it did, the commit
// would also write a copy at 2048 now that the disk can be written again. Such a refusal isn't
// reported to the error hook either.
TEST_F(ApiQueueOfTwoDisks, LeavesOutWhatWasRefusedAtOnce) {
  protectOther(true);
  EXPECT_EQ(queueStep(copyTo(otherDisk, 2048)).code(), EngineError::notWritable);
  protectOther(false);
  EXPECT_EQ(queueStep(copyTo(otherDisk, 16384)).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describeMarks(other.path()), "1:16384,4096=A");
  EXPECT_EQ(failures, 0);
}

// While the other disk is protected, the first copy can't be planned, and the second must still
// keep its id. The third copy is queued in just that state and must not get the id that the first
// one has again later, so three different ids are expected.
TEST_F(ApiQueueOfTwoDisks, KnowsItsPartitionsByTheSameIdsWhateverIsRefused) {
  EXPECT_EQ(queueStep(copyTo(otherDisk, 2048)).describe(), u"");
  EXPECT_EQ(queueStep(copyTo(3, 16384)).describe(), u"");
  const std::uint64_t copy = partitionAt(16384);
  protectOther(true);
  lu_api_set(Do::prepareCommit, 1);
  EXPECT_EQ(partitionAt(16384), copy);
  EXPECT_EQ(queueStep(copyTo(3, 32768)).describe(), u"");
  protectOther(false);
  lu_api_set(Do::prepareCommit, 1);
  EXPECT_EQ(partitionAt(16384), copy);
  const std::set<std::uint64_t> ids = {copy, partitionAt(32768), partitionAt(2048, otherDisk)};
  EXPECT_EQ(ids.size(), 3u) << "each has its own";
}

// The partition on the lost disk is queued first, so the one on disk 3 has to be restored after a
// failure. Together with A and B that makes 3 partitions. The 2 << 20 bytes of the volume are the
// 4096 sectors that are queued.
TEST_F(ApiQueueOfTwoDisks, PutsBackWhatIsLostOnTheDiskThatIsLeft) {
  Observer observer;
  const Volume swap = makeVolume("mkswap", 2 << 20);
  image.put(swap, 20480);
  other.put(swap, 20480);
  for (const std::uint64_t disk : {otherDisk, std::uint64_t{3}}) {
    EXPECT_EQ(Recovery::queue({disk, 20480, 4096, 16, true}).describe(), u"");
  }
  stddisk& gone = *findDiskByNumber(otherDisk);
  gone.getComputer()->removeDisk(gone);
  EXPECT_EQ(Recovery::commit(&observer).code(), EngineError::noSourceDisk);
  EXPECT_TRUE(observer.maySystemsBeRepaired);
  EXPECT_EQ(failures, 1);
  EXPECT_EQ(failedKind, Do::setPlacementMode);
  EXPECT_EQ(listPartitions(image).size(), 3u);
}

// Both disks have two lost partitions, queued in turns, so that work for the good disk follows the
// failure of the other. The good one ends with 2 + 2 = 4 partitions and the other with none,
// whichever fault it meets.
TEST_F(ApiQueueOfTwoDisks, GoesOnWithWhatIsLostOnTheDiskThatDoesntFail) {
  const Volume swap = makeVolume("mkswap", 2 << 20);
  const std::string goneBefore = "disk 2 read at 81000-81000 gone", damaged = "disk 2 write 1- fails";
  for (const std::string& fault : {goneBefore, std::string("disk 2 write 1 gone"), damaged}) {
    SCOPED_TRACE(fault);
    const bool isGoneBefore = fault == goneBefore;
    // The engine has to let go of the images before they are written anew. The first disk's table
    // must be reset because the round before has added two partitions to it.
    engine.reset();
    image.sfdisk("label: dos\n2048,4096,83\n8192,4096,83\n");
    for (const DiskImage* disk : {&image, &other}) {
      for (const std::uint64_t start : {20480, 40960}) disk->put(swap, start);
    }
    engine.emplace(image.path() + ":" + other.path(), fault);
    for (const auto& [disk, start] : {std::pair(otherDisk, 20480), {3, 20480}, {otherDisk, 40960}, {3, 40960}}) {
      EXPECT_EQ(Recovery::queue({disk, static_cast<std::uint64_t>(start), 4096, 16, true}).describe(), u"");
    }
    std::byte sector[512];
    // This read is what sets off the first fault, so that the disk is gone before the commit
    // begins. With the other two faults it has to succeed.
    EXPECT_NE(findDiskByNumber(otherDisk)->transfer(IoOp::Read, 81000, sector, 1).ok(), isGoneBefore);
    failures = 0;
    Observer observer;
    EXPECT_EQ(Recovery::commit(&observer).code(), isGoneBefore ? EngineError::noDisk : EngineError::operationFailed);
    EXPECT_EQ(failures, 1) << "the disk that fails isn't tried again";
    // A disk that is gone doesn't stand in the way of repairing systems, but one that stays and
    // fails to be written does.
    EXPECT_EQ(observer.maySystemsBeRepaired, fault != damaged);
    EXPECT_EQ(listPartitions(image).size(), 4u);
    EXPECT_EQ(listPartitions(other).size(), 0u);
  }
}

}  // namespace
