// Commands and queries one by one: what they need, what they leave, what the queue keeps of them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "engine/api_support.h"
#include "engine/queue/journal.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// A partition that is there, and three lost ones.
class ApiCommands : public testing::Test {
 protected:
  // One image serves the whole suite, which works because no test here commits anything. The
  // volumes lie at 11, 21 and 31 MiB, sectors 22528, 43008 and 63488, each right behind the last
  // one, and the first right behind the partition that ends at 22527.
  static void SetUpTestSuite() {
    image = std::make_unique<DiskImage>(80 * 2048);
    image->sfdisk("label: dos\n2048,20480,83\n");
    const Volume volume = makeVolume("mkswap", 20480 * 512);
    for (const std::uint64_t start : {11, 21, 31}) image->put(volume, start * 2048);
  }
  static void TearDownTestSuite() { image.reset(); }

  static std::uint64_t set(std::uint32_t code, std::uint64_t argument = 0) { return lu_api_set(code, argument); }
  // The error is read straight after the command, since a later call may replace it.
  static std::uint32_t errorOf(std::uint32_t code, std::uint64_t argument = 0) {
    lu_api_set(code, argument);
    return lastError().code();
  }

  static inline std::unique_ptr<DiskImage> image;
  // Opened anew for each test, unlike the image.
  const Recovery recovery{image->path()};
  const std::uint64_t disk = 3;
};

}  // namespace

TEST_F(ApiCommands, SettingsAnswerWhatWasSet) {
  // For these codes the same number sets and asks. They are switches: 7 is answered as 1. The
  // value from before is put back, so that one switch, such as trial mode, doesn't affect the
  // checks of the next.
  for (const std::uint32_t code :
       {Do::setFlag74, Do::setFlag79, Do::setFlag368, Do::setTrialMode, Do::keepVolumesLocked, Do::useVolumeRecord,
        Do::filterIncludeAll, Do::filterDescending, Do::filterByNumber, Do::filterSkipFreeSpace}) {
    const std::uint64_t before = lu_api_get(code);
    for (const std::uint64_t value : {0, 7}) {
      set(code, value);
      EXPECT_EQ(lu_api_get(code), value != 0) << code;
    }
    set(code, before);
  }
  // These keep the number itself, so 5 comes back as 5.
  for (const std::uint32_t code : {Do::setValue149, Do::setValue188, Do::setValue189, Do::filterComputer,
                                   Do::filterDisk, Do::filterSortMode, Do::letterSet, Do::numberingScheme}) {
    set(code, 5);
    EXPECT_EQ(lu_api_get(code), 5u) << code;
  }
  set(Do::selectDisk, disk);
  // These belong to the selected disk, and those in the last loop to the selected partition, hence
  // the selections before each loop.
  for (const std::uint32_t code : {Do::setDiskValue, Do::setDiskWord, Do::setNamingStyle, Do::setDiskLevel}) {
    set(code, 3);
    EXPECT_EQ(lu_api_get(code), 3u) << code;
  }
  set(Do::selectHolderAtSector, 2048);
  for (const std::uint32_t code : {Do::setPartitionValue, Do::setSecondId, Do::setPartitionLevel}) {
    set(code, 2);
    EXPECT_EQ(lu_api_get(code), 2u) << code;
  }
}

TEST_F(ApiCommands, SayWhatIsMissing) {
  // With a disk selected, or a text given, these two commands get as far as being refused. In the
  // table below the same two lack what they need and fail earlier, with noDisk and noValue.
  EXPECT_EQ(errorOf(Do::refused3, disk), EngineError::notSupported);
  EXPECT_EQ(errorOf(Do::setCoreText, reinterpret_cast<std::uint64_t>(u"text")), EngineError::notSupported);
  set(Do::selectDisk, 0);
  set(Do::selectHolderId, 0);
  // Each is called with argument 0 while neither a disk nor a partition is selected. The first
  // three numbers belong to no command.
  const std::pair<std::uint32_t, std::uint32_t> commands[] = {
      {19, EngineError::unknownCommand},
      {300, EngineError::unknownCommand},
      {1000, EngineError::unknownCommand},
      {Do::refused3, EngineError::noDisk},
      {Do::setCoreText, EngineError::noValue},
      {Do::openEmulatedComputer, EngineError::noComputer},
      {Do::lockDisk, EngineError::noDisk},
      {Do::selectHolderAtSector, EngineError::noDisk},
      {Do::lockVolume, EngineError::noPartition},
      {Do::setStart, EngineError::noOperation},
      {Do::restoreSetting, EngineError::nothingToRestore},
  };
  for (const auto& [code, error] : commands) EXPECT_EQ(errorOf(code), error) << code;
  // The queries are made for their error alone. The last two have none: that no partition is
  // selected is a valid answer to them.
  const std::pair<std::uint32_t, std::uint32_t> queries[] = {
      {Ask::sectorSize, EngineError::noDisk},
      {Ask::isFreeSpace, EngineError::noPartition},
      {Ask::placedStart, EngineError::noOperation},
      {Ask::archivePit, EngineError::noComputer},
      {Ask::partitionNumber, 0},
      {Ask::holder, 0},
  };
  for (const auto& [code, error] : queries) {
    lu_api_get(code);
    EXPECT_EQ(lastError().code(), error) << code;
  }
}

TEST_F(ApiCommands, WhatCantBeFoundLeavesNothingSelected) {
  const std::pair<std::uint32_t, std::uint32_t> commands[] = {{Do::selectHolderAtSector, EngineError::noDisk},
                                                              {Do::selectTableEntry, EngineError::noPartition}};
  for (const auto& [code, error] : commands) {
    set(Do::selectDisk, disk);
    set(Do::selectHolderAtSector, 2048);
    // Makes sure that there is a selection to lose, as the check at the end would otherwise pass
    // for nothing.
    EXPECT_NE(lu_api_get(Ask::holder), 0u);
    set(Do::selectDisk, 0);
    // Sector 9999 does lie inside the partition at 2048, so the first command fails for want of a
    // disk and not because of the sector.
    lu_api_set(code, 9999);
    EXPECT_EQ(lastError().code(), error);
    EXPECT_EQ(lu_api_get(Ask::holder), 0u) << "the next command isn't meant for the one before";
  }
}

TEST_F(ApiCommands, WhatIsAssertedCantChange) {
  set(Do::selectDisk, disk);
  set(Do::assertUnchanged, 1);
  // Selecting what is selected already changes nothing and is allowed. Another value is refused,
  // and the disk stays as it was until the assertion is lifted.
  EXPECT_EQ(errorOf(Do::selectDisk, disk), 0u);
  EXPECT_EQ(errorOf(Do::selectDisk, 0), EngineError::refusedWhileLocked);
  EXPECT_EQ(lu_api_get(Ask::disk), disk);
  EXPECT_EQ(errorOf(Do::assertUnchanged, 0), 0u);
}

TEST_F(ApiCommands, GroupsOfSettingsComeBackTogether) {
  set(Do::selectDisk, disk);
  set(Do::selectHolderAtSector, 2048);
  const std::uint64_t partition = lu_api_get(Ask::holder);
  set(Do::saveSetting, Do::settingsGroup);
  set(Do::saveSetting, Do::selectDisk);
  set(Do::saveSetting, Do::selectHolder);
  set(Do::saveFilter);
  set(Do::filterDescending, 1);
  set(Do::selectHolder, 0);
  set(Do::selectDisk, 0);
  set(Do::restoreSetting, Do::settingsGroup);
  // Saved settings come back in reverse order. The filter was saved last and as a group of its
  // own, so the first restore brings back the filter and stops there.
  EXPECT_EQ(lu_api_get(Do::filterDescending), 0u);
  EXPECT_EQ(lu_api_get(Ask::holder), 0u) << "of the outer group";
  set(Do::restoreSetting, Do::settingsGroup);
  // The second restore reaches the outer group, with the disk and the partition saved in it, and
  // leaves nothing saved.
  EXPECT_EQ(lu_api_get(Ask::holder), partition);
  EXPECT_EQ(lu_api_get(Ask::savedSettingCount), 0u);
}

TEST_F(ApiCommands, EveryColumnOfAFindCanBeAsked) {
  ASSERT_EQ(Recovery::search().size(), 3u);
  set(Do::createPartition);
  set(Do::setPlacementMode, 1);
  set(Do::setOperationDisk, disk);
  set(Do::setStart, 11 * 2048);
  // These are asked of an operation that has a start but hasn't been queued. The start is that of
  // the first lost volume, so there is something to tell for each of them.
  for (const std::uint32_t code : {2,   33,  38,  60,  61,  76,  77,  78,  80,  81,  97,  98,  107, 108, 110, 112,
                                   116, 131, 134, 205, 280, 284, 286, 287, 299, 301, 302, 304, 305, 319, 320, 342}) {
    lu_api_get(code);
    EXPECT_EQ(lastError().code(), 0u) << code;
  }
  // The volume at this start is a swap volume, and 0x82 is the partition type that goes with it.
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 16u);
  EXPECT_EQ(lu_api_get(Ask::partitionType), 0x82u);
  EXPECT_EQ(lu_api_get(Ask::isPartition), 1u);
  EXPECT_EQ(lu_api_get(Ask::isFreeSpace), 0u);
  set(Do::setStart, 11 * 2048 + 8);
  EXPECT_EQ(lastError().code(), 0u) << "that nothing is there is an answer";
  // Eight sectors further on no volume begins. That gives an empty answer without an error, unlike
  // the start at 2048 below, which is taken by the existing partition.
  EXPECT_EQ(lu_api_get(Ask::fileSystem), 0u);
  set(Do::setStart, 2048);
  EXPECT_EQ(lastError().code(), EngineError::doesNotFit);
}

TEST_F(ApiCommands, SaysWhichDisksGetANewTable) {
  set(Do::selectDisk, disk);
  EXPECT_EQ(lu_api_get(Ask::lacksTable), 0u);
  // Blank, 8 MiB long, without a partition table.
  const Volume empty(8 << 20);
  set(Do::closeComputer);
  // The fixture's computer was closed just before, so the first disk found below is this one.
  const Recovery other(empty.path());
  set(Do::selectDisk, 0);
  set(Do::nextDisk);
  EXPECT_EQ(lu_api_get(Ask::lacksTable), 1u);
}

TEST_F(ApiCommands, StepsAreTakenBackAndDoneAgain) {
  // Cuts a line of the summary down to its start and length, for example "22528 20480". The search
  // for the space begins at index 4, so a space within the first four characters doesn't count.
  const auto starts = [] {
    std::vector<std::string> lines = Recovery::summary();
    for (std::string& line : lines) line = line.substr(line.find(' ', 4) + 1);
    return lines;
  };
  const std::string first = "22528 20480", second = "43008 20480", third = "63488 20480";
  const std::vector<Find> finds = Recovery::search();
  for (const Find& find : finds) ASSERT_TRUE(Recovery::queue(find).ok());
  EXPECT_THAT(starts(), testing::ElementsAre(first, second, third));
  // The first argument tells redo from undo, and the second goes all the way in that direction.
  // This call leaves one step of three.
  lu_api_undoRedo(false, false, 1);
  EXPECT_THAT(starts(), testing::ElementsAre(first));
  // Does one step again, so two of the three are back.
  lu_api_undoRedo(true, false, 0);
  EXPECT_THAT(starts(), testing::ElementsAre(first, second));
  lu_api_undoRedo(false, true, 0);
  EXPECT_THAT(starts(), testing::IsEmpty());
  lu_api_undoRedo(true, true, 0);
  EXPECT_THAT(starts(), testing::ElementsAre(first, second, third));

  // A new choice ends what could be done again.
  lu_api_undoRedo(false, false, 1);
  // The second and third steps have been taken back here. Queueing the third find anew discards
  // them, so redoing everything afterwards adds nothing.
  ASSERT_TRUE(Recovery::queue(finds[2]).ok());
  lu_api_undoRedo(true, true, 0);
  EXPECT_THAT(starts(), testing::ElementsAre(first, third));

  // To select nothing is a choice only where there was another.
  lu_api_undoRedo(false, true, 0);
  set(Do::setTrialMode, 0);
  set(Do::selectPartitionNumber, 0);
  // No partition was selected, so clearing the selection records nothing.
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  set(Do::selectDisk, disk);
  set(Do::selectPartitionNumber, 0);
  // With a disk selected first, the same command does leave something in the journal.
  EXPECT_EQ(lu_api_get(Ask::journalLength), 2u);
}

TEST_F(ApiCommands, CancelComesFromAnyThreadAndLeavesTheLastError) {
  // Leaves an error behind on purpose, to see whether the thread's calls replace it.
  ASSERT_EQ(errorOf(19), EngineError::unknownCommand);
  std::thread([] {
    lu_api_set(Do::requestCancel, 1);
    EXPECT_EQ(lu_api_get(Ask::cancelRequested), 1u);
  }).join();
  EXPECT_EQ(lastError().code(), EngineError::unknownCommand);
  set(Do::selectDisk, disk);
  // Selecting a disk doesn't use up the request. It is cleared when an operation begins, as the
  // last check shows.
  EXPECT_EQ(lu_api_get(Ask::cancelRequested), 1u);
  set(Do::createPartition);
  EXPECT_EQ(lu_api_get(Ask::cancelRequested), 0u);
}

TEST(Journal, KeepsTheLastChangeOfAPartitionOnly) {
  Journal journal;
  // A change takes two records, one that names the partition and one with the command. The counts
  // below are therefore twice the number of changes kept.
  const auto change = [&](std::uint64_t partition, std::uint32_t code, std::uint64_t value) {
    journal.appendJournalRecord(Do::selectHolderId, partition);
    journal.appendJournalRecord(code, value);
  };
  change(220, Do::setHidden, 1);
  change(220, Do::setHidden, 0);
  // The second change sets the same thing on the same partition and replaces the first, so two
  // records remain, with the later value 0.
  EXPECT_EQ(journal.countJournalRecords(), 2u);
  EXPECT_EQ(std::next(journal.begin())->argument, 0u);
  change(222, Do::setHidden, 1);
  change(222, Do::makeActive, 0);
  change(222, Do::makeActive, 0);
  // Partition 220 keeps one change and 222 keeps two, since repeating makeActive adds none: 3 * 2
  // = 6.
  EXPECT_EQ(journal.countJournalRecords(), 6u);
  // Five changes have used the numbers 1 to 10, though four of those records are gone. Numbering
  // goes on from the last one given and not from the count.
  EXPECT_EQ(journal.appendJournalRecord(Do::marker, 0), 11u) << "no number is given twice";
}
