// Disks without a table, whose partitions decide what kind they get. What is said of a partition holds in each.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/model/model.h"
#include "engine/planned_partitions.h"
#include "fdisk/format/mbr.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace Do = EngineCommand;
namespace Mbr = Fdisk::Mbr;

// Queues one logical FAT16 partition and four primary ones. An MBR would need five slots for them,
// one being the extended partition, so the commit has to make a GPT. The boot sector of the FAT
// volume must then hold its distance from the start of the disk, not from the table of a logical
// partition.
TEST(PlannedTables, FormatPartitionsForTheKindOfTableThatComes) {
  DiskImage disk(131072);
  const Recovery recovery(disk.path());
  for (std::uint64_t i = 0; i < 5; ++i) {
    // The steps are 20480 sectors apart and 16384 long, so none overlap, and the last one ends at
    // 5 * 20480 + 16384 = 118784, before the end of the disk at 131072.
    EXPECT_EQ(queueStep({{Do::createPartition, 0},
                         {Do::setFileSystem, i == 0 ? std::uint64_t{resizer::FSType::fat16} : 0},
                         {Do::setPrimary, i != 0},
                         {Do::setStart, 20480 * (i + 1)},
                         {Do::setLength, 16384}})
                  .describe(),
              u"");
  }
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // It was asked for at 20480 while it was still to be logical. The 128 sectors for its table stay
  // in front of it in the GPT too: 20480 + 128 = 20608.
  constexpr std::uint64_t start = 20608;  // behind what was to be its table
  // Bytes 28 to 31 of a FAT boot sector hold the number of sectors before the volume. od skips
  // 20608 * 512 + 28 = 10551324 bytes and prints those four as one unsigned number.
  const std::string hidden = outputOf("od -An -tu4 -N 4 -j " + std::to_string(start * 512 + 28) + " " + disk.path());
  EXPECT_EQ(std::stoull(hidden), start);
}

// Compares three views of one plan: the entries shown before the commit, those shown after it, and
// the partitions read from the disk itself. The cases vary what decides between an MBR and a GPT:
// the slots needed, and whether a hidden type can stay hidden.
TEST(PlannedTables, ShowWhatTheCommitMakesOfThem) {
  const struct {
    const char* what;
    bool hasBootCode;
    std::uint64_t type, hiddenValue, partitions;  // the first one is active and hidden
    // Less than the number queued where one is deleted, or where the table stays an MBR: of five
    // primary ones with type 0x83 for the first, only four get a slot.
    std::size_t made;
    std::string first;
    // With 2 of 6, those at index 1 and 2 are logical and the other four primary, which makes five
    // slots with the extended one.
    std::uint64_t logical = 0;  // of those behind the first one
    Commands second = {};       // what becomes of the second one, once the third one is there
  } cases[] = {
      {"five make it a GPT", false, 7, Mbr::Hidden, 5, 5, "type 7 active hidden"},
      {"so do four beside the extended one", false, 7, Mbr::Hidden, 6, 6, "type 7 active hidden", 2},
      {"with a slot that was free", false, 7, Mbr::Hidden, 6, 5, "type 7 active hidden", 2, {{Do::deletePartition, 0}}},
      {"with a slot that was left", false, 7, Mbr::Hidden, 5, 5, "type 7 active hidden", 0, {{Do::moveEntry, 3}}},
      {"which hides no other type", false, 0x83, Mbr::Hidden, 5, 4, "type 131 active hidden"},
      {"hidden alone, as if free", false, 7, Mbr::Blank, 1, 1, "type 7 active hidden"},
      {"boot code where types are noted", true, 0x83, Mbr::Hidden, 1, 1, "type 131 active"},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    DiskImage disk(65536), other(2048);
    std::vector<std::byte> sector(512);
    // Only the 440 bytes for boot code are filled. The signature in the last two bytes of the
    // sector stays zero, so there is still no table.
    std::fill_n(sector.begin(), example.hasBootCode ? 440 : 0, std::byte{0x5A});
    disk.setSector(0, sector);
    const Recovery recovery(disk.path() + ":" + other.path());
    for (std::uint64_t i = 0; i < example.partitions; ++i) {
      queueStep({{Do::createPartition, 0},
                 {Do::setFileSystem, 0},
                 {Do::setPrimary, i == 0 || i > example.logical},
                 {Do::setStart, 2048 + 8192 * i},
                 {Do::setLength, 4096}});
      // Sector 12288 is inside the second one whether that starts at 10240 or, being logical, at
      // 10368. Waiting for i == 2 lets the third one take its place before the second one gives up
      // its own.
      for (const Commands::value_type& command : i == 2 ? example.second : Commands()) {
        queueStep({{Do::selectHolderAtSector, 12288}, command});
      }
      // The attributes belong to the first one alone and are queued before there is a second, when
      // nothing calls for a GPT yet.
      if (i != 0) continue;
      for (const Commands::value_type& attribute :
           Commands{{Do::setPartitionType, example.type}, {Do::setHidden, example.hiddenValue}, {Do::makeActive, 0}}) {
        queueStep({{Do::selectHolderAtSector, 2048}, attribute});
      }
    }
    Recovery::summary();
    // Both lists have to be taken before the commit, as they are the forecast that its result is
    // measured against.
    const std::vector<std::string> shown = listEntries();
    const std::vector<Planned> planned = listModel();
    EXPECT_THAT(shown, testing::SizeIs(example.made));
    // Types are shown in decimal, so 0x83 appears as 131.
    EXPECT_THAT(shown, testing::Contains("3:2048 " + example.first));
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listEntries(), shown);
    EXPECT_THAT(listDataPartitions(disk), testing::UnorderedElementsAreArray(planned.begin(), planned.end()));
    EXPECT_EQ(complaintsAbout(disk), "");
  }
}

// Queues four partitions, then the steps of a case, then two more that need a fifth slot. Whatever
// the steps did under the rules of an MBR has to hold in the GPT as well, or else the table has to
// stay an MBR.
TEST(PlannedTables, HoldAllThatWasQueuedWhenTheyBecomeAGpt) {
  constexpr std::uint64_t lastPrimary = 26624, former = 53248, lost = 57344;
  constexpr std::uint64_t lostAtEnd = 61440;  // where a GPT has its second copy
  const struct {
    const char* what;
    std::vector<Commands> steps;  // between the first four and two more
    // Without steps there would be six. A hidden or recovered partition that no GPT can take keeps
    // the MBR even after its deletion: 2048, the extended one, 26624 and 34816 fill the four
    // slots, 43008 gets none, and five are made.
    std::size_t made;
  } cases[] = {
      {"one in the place of another",
       {{{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setOperationArea, 0}}},
       6},
      {"a slot that a logical one has there", {{{Do::selectHolderAtSector, 2048}, {Do::moveEntry, 3}}}, 6},
      {"one that no GPT has room for",
       {{{Do::createPartition, 0}, {Do::setPlacementMode, 1}, {Do::setStart, lostAtEnd}},
        {{Do::selectHolderAtSector, lostAtEnd}, {Do::deletePartition, 0}}},
       5},
      {"a type that no GPT hides",
       {{{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 51200}, {Do::setHidden, Mbr::Hidden}},
        {{Do::selectHolderAtSector, 51200}, {Do::deletePartition, 0}}},
       5},
      {"a copy whose type no GPT hides",
       {{{Do::selectHolderAtSector, 2048}, {Do::setPartitionType, 7}},
        {{Do::selectHolderAtSector, 2048}, {Do::setHidden, Mbr::Hidden}},
        {{Do::selectHolderAtSector, 2048}, {Do::copyPartition, 0}, {Do::setPartitionType, 0x83}, {Do::setStart, 51200}},
        {{Do::selectHolderAtSector, 51200}, {Do::deletePartition, 0}}},
       6},
      {"one that is there still",
       {{{Do::selectHolderAtSector, 2048}, {Do::setPartitionType, 7}},
        {{Do::selectHolderAtSector, 2048}, {Do::setHidden, Mbr::Hidden}},
        {{Do::selectHolderAtSector, 2048},
         {Do::copyPartition, 0},
         {Do::setPartitionType, 0x83},
         {Do::setStart, 51200}}},
       7},
      {"a lost one in a slot that isn't its first free one there",
       {{{Do::selectHolderAtSector, 10368}, {Do::deletePartition, 0}},
        {{Do::selectHolderAtSector, 18560}, {Do::deletePartition, 0}},
        {{Do::selectHolderAtSector, lastPrimary}, {Do::deletePartition, 0}},
        {{Do::createPartition, 0},
         {Do::setPlacementMode, 1},
         {Do::setPrimary, 1},
         {Do::moveEntry, 2},
         {Do::setStart, lost}}},
       4},
      {"such a slot for one that changes",
       {{{Do::selectHolderAtSector, 18560}, {Do::deletePartition, 0}},
        {{Do::selectHolderAtSector, lastPrimary},
         {Do::changePartitionKeepType, 0},
         {Do::setFileSystem, 0},
         {Do::moveEntry, 2}}},
       5},
      {"two that were made active, each in its table",
       {{{Do::selectHolderAtSector, 10368}, {Do::makeActive, 0}},
        {{Do::selectHolderAtSector, 2048}, {Do::makeActive, 0}}},
       6},
      {"a lost one that was active already",
       {{{Do::createPartition, 0}, {Do::setPlacementMode, 1}, {Do::makeActive, 0}, {Do::setStart, lost}}},
       7},
      {"a new one where that was",
       {{{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::makeActive, 0}, {Do::setStart, lost}}},
       7},
      {"another slot than it had",
       {{{Do::selectHolderAtSector, lastPrimary}, {Do::deletePartition, 0}},
        {{Do::createPartition, 0},
         {Do::setFileSystem, 0},
         {Do::setPrimary, 1},
         {Do::moveEntry, 3},
         {Do::setStart, former},
         {Do::setLength, 2048}}},
       6},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.what);
    DiskImage disk(65536), other(2048);
    // These give the recovering steps a volume to find. The one at 61440 is 4096 sectors long and
    // so reaches 65536, the very end of the disk.
    disk.put(makeVolume("mkswap", 2048 * 512), lost);
    disk.put(makeVolume("mkswap", 4096 * 512), lostAtEnd);
    const Recovery recovery(disk.path() + ":" + other.path());
    // As systems on the disk say.
    findDiskByNumber(diskNumbers[0])->former.entries = {{lost, {.isActive = true}}, {former, {.slot = 5}}};
    // The result of the step goes unchecked, since the last partition finds no slot where the
    // table stays an MBR.
    const auto make = [](std::uint64_t start, bool isPrimary) {
      queueStep({{Do::createPartition, 0},
                 {Do::setFileSystem, 0},
                 {Do::setPrimary, isPrimary},
                 {Do::setStart, start},
                 {Do::setLength, 4096}});
    };
    // Those at 10240 and 18432 are logical, and the 128 sectors for their tables move them to
    // 10368 and 18560, where the steps select them. Three MBR slots are in use now, counting the
    // extended one.
    for (const std::uint64_t start : {2048, 10240, 18432, 26624}) make(start, start == 2048 || start == lastPrimary);
    for (Commands step : example.steps) {
      // Which area to use is known only once the partition at 26624 is queued, so the 0 from the
      // case is replaced here, in the loop's own copy of the step.
      if (step.back().first == Do::setOperationArea) step.back().second = partitionAt(lastPrimary);
      EXPECT_EQ(queueStep(step).describe(), u"");
    }
    // The first of these takes the fourth slot, the second would need a fifth. This is where the
    // plan outgrows an MBR, with all steps already queued.
    for (const std::uint64_t start : {34816, 43008}) make(start, true);
    Recovery::summary();
    const std::vector<std::string> shown = listEntries();
    const std::vector<Planned> planned = listModel();
    EXPECT_THAT(planned, testing::SizeIs(example.made));
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listEntries(), shown);
    EXPECT_THAT(listDataPartitions(disk), testing::UnorderedElementsAreArray(planned.begin(), planned.end()));
  }
}

// A single partition would fit any table, so only its slot can keep the GPT. The slot is asked for
// while creating, by moving, and by changing the partition, and the outcome has to be the same.
TEST(PlannedTables, StayAGptForASlotThatNoMbrHas) {
  constexpr std::uint64_t first = 2048, lostAtEnd = 61440;  // where a GPT has its second copy
  // Slots are counted from 0 here: 5 is the sixth, listed as 6 after the commit.
  const Commands::value_type create{Do::createPartition, 0}, unformatted{Do::setFileSystem, 0}, slot{Do::moveEntry, 5};
  const std::vector<Commands> ways[] = {
      {{create, unformatted, slot, {Do::setStart, first}}},
      {{create, unformatted, {Do::setStart, first}}, {{Do::selectHolderAtSector, first}, slot}},
      {{create, unformatted, {Do::setStart, first}},
       {{Do::selectHolderAtSector, first}, {Do::changePartitionKeepType, 0}, unformatted, slot}}};
  for (const std::vector<Commands>& steps : ways) {
    DiskImage disk(65536);
    disk.sfdisk("label: gpt");
    // This wipes the protective MBR but leaves the GPT header in the next sector and the second
    // copy at the end.
    disk.setSector(0, std::vector<std::byte>(512));
    disk.put(makeVolume("mkswap", 4096 * 512), lostAtEnd);
    const Recovery recovery(disk.path());
    for (Commands step : steps) {
      if (step[0] == create) step.push_back({Do::setLength, 4096});
      EXPECT_EQ(queueStep(step).describe(), u"");
    }
    // The volume would end at 61440 + 4096 = 65536, on top of the second copy, so the refusal
    // shows that a GPT is still planned. The refused step must leave nothing behind: the list
    // below has one partition.
    EXPECT_TRUE(queueStep({create, {Do::setPlacementMode, 1}, {Do::setStart, lostAtEnd}}).failed());
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listDataPartitions(disk), (std::vector<ListedPartition>{{6, first, 4096}}));
  }
}
