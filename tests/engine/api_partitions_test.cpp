// Partitions that are made, resized, replaced and formatted, judged by the tools that users have.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "engine/api_support.h"
#include "engine/hooks.h"
#include "resizer/errors.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

using Commands = std::vector<std::pair<std::uint32_t, std::uint64_t>>;

// The image has 327680 sectors, and many of the lengths expected below are what is left up to that
// end. The 3 is the number by which selectDisk finds the image.
constexpr std::uint64_t sectors = 160 * 2048, firstDisk = 3;
// The extended partition ends at 43008 + 61440 = 104448. Behind its second logical partition,
// which ends at 88064, 16384 sectors are free, and 223232 more follow from 104448 to the end of
// the disk. The cases count on these two areas and on partition 1 being the active one.
constexpr char mbrTable[] =
    "label: dos\n2048,20480,7,*\n22528,20480,83\n43008,61440,5\n45056,20480,83\n67584,20480,83\n";
constexpr char gptTable[] = "label: gpt\n2048,20480\n22528,20480\n";

/// An own line for each partition: "1:2048,20480,7,bootable".
std::string listingOf(const DiskImage& image) {
  // The first sed keeps the lines of partitions and cuts the image's path down to one digit, so
  // numbers have to stay below ten. UUIDs are dropped because new ones can't be predicted, and the
  // names before each "=" go so that the values alone remain.
  return outputOf("sfdisk --dump " + image.path() + " | sed -n 's,^" + image.path() +
                  "p\\?\\([0-9]\\),\\1,p' | sed 's/ \\+//g; s/,uuid=[^,]*//; s/[a-z]*=//g' | sort");
}

// Both texts stand in single quotes for the shell, so neither may contain one. Sorting again puts
// lines that a script appended or renumbered where listingOf would have them.
std::string changed(const std::string& listing, const std::string& script) {
  return outputOf("printf '%s' '" + listing + "' | sed '" + script + "' | sort");
}

// Gives all commands within one step, starting from the selected disk, and hands back the error
// instead of judging it, as some tests want one.
Common::Error queue(const Commands& commands) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, firstDisk);
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  // Fetched before trial mode is switched back on, so that it belongs to the commands of the step.
  const Common::Error error = lastError();
  lu_api_set(Do::setTrialMode, 1);
  return error;
}

/// "15 104448 20480" for each operation: kind, first sector and count.
std::vector<std::string> summary() {
  std::vector<std::string> lines = Recovery::summary();
  for (std::string& line : lines) {
    const std::size_t name = line.find(' ');
    // Cuts from the first space up to the second, which takes out the second word: "15 name 104448
    // 20480" becomes "15 104448 20480".
    line.erase(name, line.find(' ', name + 1) - name);
  }
  return lines;
}

// In the expected summaries, 15 stands where a partition is created, 18 where one is deleted or
// gives way to another, and 9 where one is changed. Replacing a partition therefore takes two
// lines, with the 18 first.
struct Case {
  const char* what;
  const char* table;
  Commands commands;
  std::vector<std::string> summary;
  const char* change;  // a sed script that makes the new listing of the old one
};
// GoogleTest finds this through the argument's namespace, so it has to stay beside Case. Without
// it, a failing parameter would be printed as raw bytes.
void PrintTo(const Case& c, std::ostream* out) { *out << c.what; }

// Takes one case through its whole life: queued, taken back, queued again and committed. The table
// on the disk may change at the last of these and must then match what the sed script makes of the
// old listing.
void queueUndoDescribeAndWrite(const Case& c) {
  SCOPED_TRACE(c.what);
  DiskImage image(sectors);
  image.sfdisk(c.table);
  const std::string before = listingOf(image), wanted = changed(before, c.change);
  // A script whose pattern matches nothing would leave the listing as it was, and the test would
  // then ask for no change at all.
  ASSERT_NE(before, wanted);
  const Recovery recovery(image.path());
  EXPECT_EQ(queue(c.commands).describe(), u"");
  EXPECT_EQ(summary(), c.summary);
  EXPECT_TRUE(Recovery::takeBack().ok());
  EXPECT_THAT(summary(), testing::IsEmpty());
  // Redoes the step just taken back, so the commit below also shows that a redone operation is
  // complete. The listing is read in between because queueing must not write the table.
  lu_api_undoRedo(true, true, 0);
  EXPECT_EQ(listingOf(image), before);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listingOf(image), wanted);
  EXPECT_EQ(complaintsAbout(image), "");
}

class ApiPartitions : public testing::TestWithParam<Case> {};

}  // namespace

TEST_P(ApiPartitions, AreQueuedUndoneDescribedAndWritten) { queueUndoDescribeAndWrite(GetParam()); }

/// Answers how the commit ended. What lay on the disk before is still in its table.
static Common::Error commitWith(const Case& c, const std::string& faults) {
  SCOPED_TRACE(faults);
  DiskImage image(sectors);
  image.sfdisk(c.table);
  std::vector<ListedPartition> before = listDataPartitions(image);
  // A replaced partition is allowed to vanish. This names partition 2 of mbrTable, the one that
  // the replacing case of the suites takes; a new case there that replaces another one needs its
  // own entry here.
  if (c.summary.front().starts_with("18 ")) std::erase(before, ListedPartition{2, 22528, 20480});
  const Recovery recovery(image.path(), faults);
  EXPECT_TRUE(queue(c.commands).ok());
  Common::Error result = Recovery::commit();
  for (const ListedPartition& now : listDataPartitions(image)) {
    // The first sector alone decides whether a partition is still there, since number, length and
    // type may rightly change: "logical from now on" turns number 2 into 6. A case that moves a
    // partition's start would not fit this comparison.
    std::erase_if(before, [&](const ListedPartition& partition) { return partition.first == now.first; });
  }
  EXPECT_THAT(before, testing::IsEmpty());
  return result;
}

TEST_P(ApiPartitions, SurviveEveryWrite) {
  bool hasFailed = true;
  // The fault is put at write 1, then 2 and so on, each time with a new image. Once the number is
  // beyond the last write of a commit, the fault is never met, the commit succeeds and the loop
  // ends.
  for (int write = 1; hasFailed; ++write) {
    const std::string fault = "write " + std::to_string(write);
    hasFailed = commitWith(GetParam(), fault + "- fails").failed();
    // The same point is tried with writes that vanish instead of failing. The commit has to notice
    // these too, so both kinds must end alike.
    EXPECT_EQ(commitWith(GetParam(), fault + "- lost").failed(), hasFailed) << "a disk that keeps nothing";
  }
}

TEST_P(ApiPartitions, SurviveACancel) {
  // Asks for a cancel at each event but the one that reports the end. The hook stays in place for
  // the queueing as well as the commit, and is removed afterwards so that later tests run
  // undisturbed.
  Engine::setEventHook([](std::uint32_t kind) -> std::uint64_t {
    if (kind != Do::commitFinished) lu_api_set(Do::requestCancel, 1);
    return 0;
  });
  const std::uint32_t result = commitWith(GetParam(), {}).code();
  Engine::setEventHook(nullptr);
  // Both ends are right, as the commit may be past the point where it can still stop. What matters
  // is checked in commitWith: the old partitions are still in the table.
  EXPECT_TRUE(result == 0 || result == resizer::ErrorCode::canceled);
}

// A length of 0 asks for as much as there is: the one at 67584 grows to 104448 - 67584 = 36864,
// the end of the extended partition. A logical one needs room for its own table first, so a wish
// for 88064 starts 128 sectors later at 88192, and 4096 shrinks to 3968. For "logical from now on"
// the extended partition must reach 106496 + 20480 = 126976, which makes it 83968 long. Type 7
// with the hidden attribute is listed as 17.
INSTANTIATE_TEST_SUITE_P(
    Mbr, ApiPartitions,
    testing::Values(
        Case{"in the largest free area",
             mbrTable,
             {{Do::createPartition, 0}, {Do::setFileSystem, 0}},
             {"15 104448 223232"},
             "$a4:104448,223232,83"},
        Case{"with attributes",
             mbrTable,
             {{Do::createPartition, 0},
              {Do::setPartitionType, 7},
              {Do::setHidden, 1},
              {Do::setFileSystem, 0},
              {Do::makeActive, 0}},
             {"15 104448 223232"},
             "s/,bootable//; $a4:104448,223232,17,bootable"},
        Case{"logical, behind its table",
             mbrTable,
             {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 88064}, {Do::setLength, 4096}},
             {"15 88192 3968"},
             "$a7:88192,3968,83"},
        Case{"in place of another",
             mbrTable,
             {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setOperationArea, 222}, {Do::setPartitionType, 7}},
             {"18 22528 20480", "15 22528 20480"},
             "/^2:/s/83/7/"},
        Case{"larger",
             mbrTable,
             {{Do::selectHolderAtSector, 67584}, {Do::changePartitionKeepType, 0}, {Do::setLength, 0}},
             {"9 67584 36864"},
             "/^6:/s/20480/36864/"},
        Case{"larger, with other attributes",
             "label: dos\n2048,20480,7,*\n22528,20480,83\n",
             {{Do::selectHolderAtSector, 22528},
              {Do::changePartitionKeepType, 0},
              {Do::setPartitionType, 7},
              {Do::setHidden, 1},
              {Do::setLength, 40960},
              {Do::makeActive, 0},
              {Do::moveEntry, 3}},
             {"9 22528 40960"},
             "s/,bootable//; s/^2:.*/4:22528,40960,17,bootable/"},
        Case{"logical from now on",
             "label: dos\n43008,61440,5\n106496,20480,83\n45056,4096,83\n",
             {{Do::selectHolderAtSector, 106496}, {Do::changePartitionKeepType, 0}, {Do::setPrimary, 0}},
             {"9 106496 20480"},
             "/^1:/s/61440/83968/; s/^2:/6:/"}));

// Slots are counted from 0 and listed from 1, so moveEntry 5 gives number 6. The largest length
// ends at 22528 + 305024 = 327552, the last multiple of 128 that leaves the 33 sectors of the
// backup table free at the end of the disk. Types are given as MBR numbers and written as GUIDs:
// 0x82 becomes the one for Linux swap.
INSTANTIATE_TEST_SUITE_P(
    Gpt, ApiPartitions,
    testing::Values(Case{"in a slot of their own",
                         gptTable,
                         {{Do::createPartition, 0},
                          {Do::setFileSystem, 0},
                          {Do::setStart, 109952},
                          {Do::setLength, 20480},
                          {Do::moveEntry, 5}},
                         {"15 109952 20480"},
                         "$a6:109952,20480,0FC63DAF-8483-4772-8E79-3D69D8477DE4"},
                    Case{"larger",
                         gptTable,
                         {{Do::selectHolderAtSector, 22528}, {Do::changePartitionKeepType, 0}, {Do::setLength, 0}},
                         {"9 22528 305024"},
                         "/^2:/s/20480/305024/"},
                    Case{"larger, of another type and in another slot",
                         gptTable,
                         {{Do::selectHolderAtSector, 22528},
                          {Do::changePartitionKeepType, 0},
                          {Do::setPartitionType, 0x82},
                          {Do::moveEntry, 6},
                          {Do::setLength, 0}},
                         {"9 22528 305024"},
                         "s/^2:.*/7:22528,305024,0657FD6D-A4AB-43C4-84E5-0933C84B4F4F/"}));

// Empties the extended partition and then wants a primary one at 43009, one sector behind its
// start, so the extended partition has to go to make the place usable. One test expects this to
// work, another expects a refusal with the same commands.
static const Commands takeExtendedRoom = {{Do::selectHolderAtSector, 45056},
                                          {Do::deletePartition, 0},
                                          {Do::selectHolderAtSector, 67584},
                                          {Do::deletePartition, 0},
                                          {Do::createPartition, 0},
                                          {Do::setFileSystem, 0},
                                          {Do::setPrimary, 1},
                                          {Do::setStart, 43009}};

// Without other hints places are multiples of 128: a wish for 110000 goes to 109952, which is 48
// sectors away, and not to 110080, which is 80 away. A unit of 1000 turns 104448 into 105000 and a
// length of 1500 into 2000. Where the existing partition ends on a cylinder of 16065 sectors, as
// 63 + 48132 = 3 * 16065 does, new ones follow it: the extended one starts at 5 * 16065 = 80325
// and its logical one 63 sectors later.
TEST(ApiPartitionPlaces, FollowFromWhatIsWanted) {
  // When four entries are taken, a new partition can only be logical. The extended one then grows
  // from 40960 to 319488 sectors, up to the disk's end, and the new one starts at its old end,
  // 49152, plus 128. A replacement keeps to the length of what it replaces: the one for 226 stays
  // at 20480 although 36864 sectors would be there.
  const Case cases[] = {
      {"for a primary one where logical ones were",
       mbrTable,
       takeExtendedRoom,
       {"18 45056 20480", "18 67584 20480", "15 43008 61440"},
       "s/^3:.*/3:43008,61440,83/;/^[56]:/d"},
      {"nearest to the wanted place",
       mbrTable,
       {{Do::createPartition, 0}, {Do::setStart, 110000}, {Do::setLength, 20400}, {Do::setFileSystem, 0}},
       {"15 109952 20480"},
       "$a4:109952,20480,83"},
      {"in place of another, and no longer",
       mbrTable,
       {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setOperationArea, 226}, {Do::setPartitionType, 7}},
       {"18 67584 20480", "15 67584 20480"},
       "/^6:/s/83/7/"},
      {"in the largest area that the table has room for",
       "label: dos\n2048,2048,83\n4096,2048,83\n6144,2048,83\n8192,40960,5\n10240,4096,83\n",
       {{Do::createPartition, 0}, {Do::setFileSystem, 0}},
       {"15 49280 278400"},
       "/^4:/s/40960/319488/;$a6:49280,278400,83"},
      {"on cylinders, as the others",
       "label: dos\n63,48132,83\n",
       {{Do::createPartition, 0},
        {Do::setFileSystem, 0},
        {Do::setLength, 32130},
        {Do::createPartition, 0},
        {Do::setFileSystem, 0},
        {Do::setPrimary, 0}},
       {"15 48195 32130", "15 80388 240912"},
       "$a2:48195,32130,83\\n3:80325,240975,5\\n5:80388,240912,83"},
      {"on units of their own",
       mbrTable,
       {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setAlignmentSectors, 1000}, {Do::setLength, 1500}},
       {"15 105000 2000"},
       "$a4:105000,2000,83"},
      {"selected by an operation that changes nothing",
       mbrTable,
       {{Do::selectHolderAtSector, 22528},
        {Do::changePartition, 0},
        {Do::selectPartitionNumber, 0},
        {Do::setLength, 20480},
        {Do::setPartitionType, 7}},
       {"9 22528 20480"},
       "/^2:/s/83/7/"},
      {"elsewhere, once for all that is said",
       mbrTable,
       {{Do::selectHolderAtSector, 22528},
        {Do::changePartitionKeepType, 0},
        {Do::setPartitionType, 7},
        {Do::makeActive, 0},
        {Do::setStart, 110592}},
       {"9 110592 20480"},
       "s/,bootable//; s/^2:.*/2:110592,20480,7,bootable/"},
      {"formatted and smaller",
       mbrTable,
       {{Do::selectHolderAtSector, 22528}, {Do::convertToCopy, 0}, {Do::setLength, 10112}},
       {"107 22528 10112"},
       "/^2:/s/20480/10112/"},
      {"like one that isn't there yet",
       mbrTable,
       {{Do::createPartition, 0},
        {Do::setFileSystem, 0},
        {Do::setLength, 4096},
        {Do::setStart, 88064},
        {Do::copyPartition, 0}},
       {"15 88192 3968", "13 104448 4096"},
       "$a4:104448,4096,83\\n7:88192,3968,83"},
      {"moved before they are there",
       mbrTable,
       {{Do::createPartition, 0},
        {Do::setFileSystem, 0},
        {Do::setLength, 20480},
        {Do::endOperation, 0},
        {Do::setStart, 199936}},
       {"15 104448 20480", "107 199936 20480"},
       "$a4:199936,20480,83"}};
  for (const Case& c : cases) queueUndoDescribeAndWrite(c);
}

namespace {

// Gives each test a new image with real file systems in partitions 1 and 2. The ext4 has 8 MiB,
// which is 16384 sectors in a partition of 20480, so 4096 sectors at the end can be given up
// without cutting it. The FAT fills its partition.
class ApiContents : public testing::Test {
 protected:
  ApiContents() {
    image.sfdisk(mbrTable);
    image.put(makeVolume("mkfs.ext4 -q", 8 << 20), 22528);
    image.put(makeVolume("mkfs.fat", 20480 * 512), 2048);
  }
  // Covers the whole image, so equal sums before and after mean that no byte differs, in the
  // tables or anywhere else.
  std::string sha() const { return outputOf("sha256sum " + image.path()); }

  DiskImage image{sectors};
};

}  // namespace

TEST_F(ApiContents, StayAsTheyAreWhenOnlyTheEndMoves) {
  // The 40960 sectors from 2048 on are partitions 1 and 2 together, up to 43008. The table in
  // sector 0 is left out, since that is what the commit changes.
  const std::string contents =
      outputOf("dd if=" + image.path() + " bs=512 skip=2048 count=40960 status=none | sha256sum");
  const Recovery recovery(image.path());
  // A length of 1 asks for the smallest that is possible, which depends on what the partition
  // holds.
  const Commands smallest = {
      {Do::selectHolderAtSector, 22528}, {Do::changePartitionKeepType, 0}, {Do::setLength, 1}, {Do::endOperation, 0}};
  EXPECT_EQ(queue({{Do::selectHolderAtSector, 22528}, {Do::setPartitionType, 0xFD}}).describe(), u"");
  EXPECT_EQ(queue({{Do::selectHolderAtSector, 22528}, {Do::changePartition, 0}}).describe(), u"");
  EXPECT_EQ(queue(smallest).describe(), u"");
  // Just the change of type is queued. With type 0xFD the shrinking is accepted without an error
  // but adds no operation.
  EXPECT_EQ(summary().size(), 1u) << "the RAID's own data may be at the end";
  // Takes the RAID type back too, so the same commands now meet a plain ext4 and may shrink the
  // partition to the 16384 sectors that it fills.
  lu_api_undoRedo(false, true, 0);
  EXPECT_EQ(queue(smallest).describe(), u"");
  EXPECT_THAT(summary(), testing::ElementsAre("9 22528 16384")) << "no file system is cut off";
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(outputOf("dd if=" + image.path() + " bs=512 skip=2048 count=40960 status=none | sha256sum"), contents);
  // The offset is 22528 * 512 = 11534336 bytes. The check is forced and read-only, its own output
  // is thrown away, and the 0 that remains is its exit status for a file system without errors.
  EXPECT_EQ(outputOf("e2fsck -fn '" + image.path() + "?offset=11534336' >/dev/null 2>&1; echo $?"), "0\n");
}

TEST_F(ApiContents, AreNotTouchedByWhatCantBeDone) {
  const struct {
    const char* what;
    Commands commands;
    // The first is the code of the error itself, the second one that must be found in it as the
    // cause. Where nothing lies deeper, both are the same.
    std::uint32_t error, reason;
  } cases[] = {
      {"a file system that nobody can make",
       {{Do::createPartition, 0}, {Do::setFileSystem, resizer::FSType::hpfs}, {Do::setStart, 110000}},
       EngineError::sizesUnknown,
       resizer::ErrorCode::formatImpossible},
      {"a file system would have to grow",
       {{Do::selectHolderAtSector, 67584}, {Do::selectHolderAtSector, 22528}, {Do::setLength, 10000}},
       EngineError::parametersRefused,
       EngineError::parametersRefused},
      {"a copy of what can't be checked",
       {{Do::selectHolderAtSector, 22528}, {Do::copyPartition, 0}},
       EngineError::parametersRefused,
       resizer::ErrorCode::unsupportedFSVersion},
      {"a merge",
       {{Do::selectHolderAtSector, 45056}, {Do::linkSource, 226}, {Do::setLength, 0}},
       EngineError::sizesUnknown,
       resizer::ErrorCode::mergeImpossible},
      {"no room",
       {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 2048}, {Do::setLength, 100}},
       EngineError::doesNotFit,
       EngineError::doesNotFit},
      {"a primary partition in the extended one",
       {{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 88064}, {Do::setPrimary, 1}},
       EngineError::notCreated,
       EngineError::notCreated},
  };
  const std::string before = sha();
  const Recovery recovery(image.path());
  // The cases share one engine, so something left behind by a refused step would show in the next
  // summary or be written by the next commit. With nothing queued, the commit has to succeed and
  // leave the image alone.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    const Common::Error error = queue(c.commands);
    EXPECT_EQ(error.code(), c.error);
    EXPECT_TRUE(error.find(c.reason).failed());
    EXPECT_THAT(summary(), testing::IsEmpty());
    EXPECT_TRUE(Recovery::commit().ok());
  }
  EXPECT_EQ(sha(), before);
}

TEST_F(ApiContents, AreNotTouchedInTrialMode) {
  const std::string before = sha();
  const Recovery recovery(image.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::selectHolderAtSector, 22528);
  const std::uint64_t partition = lu_api_get(Ask::holder);
  lu_api_set(Do::changePartitionKeepType, 0);
  lu_api_set(Do::setLength, 16384);
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(lu_api_get(Ask::holder), partition);
  // The partition keeps its 20480 sectors, while the questions about the operation below answer
  // with the planned 16384. The largest size is 20480 as well, because the extended partition
  // begins right behind it at 43008.
  EXPECT_EQ(lu_api_get(Ask::sectorCount), 20480u);
  EXPECT_EQ(lu_api_get(Ask::isPartitionInWork), 1u);
  const std::pair<std::uint32_t, std::uint64_t> answers[] = {{Ask::operationKind, Do::changePartition},
                                                             {Ask::placedStart, 22528},
                                                             {Ask::placedLength, 16384},
                                                             {Ask::minimumSize, 16384},
                                                             {Ask::maximumSize, 20480},
                                                             {Ask::requestedLength, 16384}};
  for (const auto& [code, answer] : answers) EXPECT_EQ(lu_api_get(code), answer) << code;

  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setFileSystem, 0);
  EXPECT_EQ(lu_api_get(Ask::firstSector), 104448u);
  EXPECT_EQ(lu_api_get(Ask::partitionType), 0x83u);
  // 220 is the active partition 1 and 222 is partition 2, so the answer has to change with the
  // place, back to false as well as to true.
  for (const bool isActive : {true, false}) {
    lu_api_set(Do::setOperationArea, isActive ? 220 : 222);
    EXPECT_EQ(lu_api_get(Ask::isActive), isActive) << "as the one whose place it takes";
  }
  // The length of 222, the last place chosen. Area 0 then gives the choice back to the engine,
  // which returns to the free area at 104448.
  EXPECT_EQ(lu_api_get(Ask::placedLength), 20480u);
  lu_api_set(Do::setOperationArea, 0);
  EXPECT_EQ(lu_api_get(Ask::placedStart), 104448u);
  for (const std::uint32_t choice : {2, 1, 0}) {
    lu_api_set(Do::setExtFeature0, choice);
    EXPECT_EQ(lu_api_get(Ask::chosenExtFeature0), choice);
  }
  lu_api_set(Do::setRootEntries, 17);
  // The answer is the number that would be used: 17 is rounded up to 32.
  EXPECT_EQ(lu_api_get(Ask::chosenRootEntries), 32u);
  lu_api_set(Do::endOperation, 0);
  EXPECT_EQ(lu_api_get(Ask::journalLength), 0u);
  EXPECT_EQ(Recovery::freeAreas().size(), 2u);
  EXPECT_EQ(sha(), before);
}

TEST_F(ApiContents, OperationsFollowOneAnother) {
  // Removes the entry and leaves the ext4 where it is, so the search has something to find and
  // number 2 is free.
  outputOf("sfdisk -q --delete " + image.path() + " 2");
  const Recovery recovery(image.path());
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 1u);
  EXPECT_TRUE(queue({{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setLength, 20480}}).ok());
  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  // This partition and its type exist in the queue alone so far; later steps have to see the
  // results of earlier ones.
  EXPECT_TRUE(queue({{Do::selectHolderAtSector, 104448}, {Do::setPartitionType, 0x82}}).ok());
  EXPECT_TRUE(queue({{Do::selectHolderAtSector, 67584}, {Do::deletePartition, 0}}).ok());
  // Can reach 104448 only because the step before has deleted the partition at 67584: 104448 -
  // 45056 = 59392.
  EXPECT_TRUE(queue({{Do::selectHolderAtSector, 45056}, {Do::changePartitionKeepType, 0}, {Do::setLength, 0}}).ok());
  EXPECT_EQ(summary().size(), 5u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // The created partition was queued first and took the free number 2, so the found one becomes 4,
  // with the 16384 sectors of its file system. The remaining logical one keeps number 5.
  EXPECT_EQ(listingOf(image),
            "1:2048,20480,7,bootable\n2:104448,20480,82\n3:43008,61440,5\n4:22528,16384,83\n5:45056,59392,83\n");
  EXPECT_EQ(complaintsAbout(image), "");
}

TEST(ApiPartitionsOfTheKernel, ChangeWithTheTable) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: dos\n2048,40960,83\n43008,20480,83\n");
  runTool("mkfs.ext4 -q " + device.partition(1) + " 8M");
  // Reads what the kernel believes and not what the table says. The substr drops "/dev/", and
  // xargs joins the numbers into one line, ordered by partition name.
  const auto sizes = [&] {
    return outputOf("cd /sys/block/" + device.path().substr(5) +
                    "; for p in *p[0-9]; do cat $p/start $p/size; done | xargs");
  };
  // The ext4 has 8 MiB and the new length is 10 MiB, so it isn't cut. While it is mounted the step
  // must be refused and the commit must change nothing; the block's end releases the mount and the
  // first engine before the second try.
  const Commands shrink = {{Do::selectHolderAtSector, 2048}, {Do::changePartitionKeepType, 0}, {Do::setLength, 20480}};
  {
    const MountedFolder folder(device.partition(1));
    const Recovery recovery(device.path());
    EXPECT_EQ(queue(shrink).code(), EngineError::volumeNotLocked);
    EXPECT_TRUE(Recovery::commit().ok());
    EXPECT_EQ(sizes(), "2048 40960 43008 20480\n");
  }
  const Recovery recovery(device.path());
  EXPECT_EQ(queue(shrink).describe(), u"");
  EXPECT_EQ(queue({{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setOperationArea, 222}}).describe(), u"");
  // 22528 is 2048 + 20480, the new end of the shrunk partition, so this one needs the room that
  // the first step gives up. It gets number 3 although it lies before number 2, which is why it
  // comes last in the sizes.
  EXPECT_EQ(queue({{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 22528}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(sizes(), "2048 20480 43008 20480 22528 20480\n");
  EXPECT_EQ(outputOf("e2fsck -fn " + device.partition(1) + " >/dev/null 2>&1; echo $?"), "0\n");
}

TEST(ApiOverwritten, FileSystemsArentPutBack) {
  DiskImage image(sectors);
  image.sfdisk("label: dos\n149504,20480,83\n");
  // The two swap areas lie outside the table's one partition, so the search has to find them by
  // their contents.
  for (const std::uint64_t start : {2048, 22528}) image.put(makeVolume("mkswap", 20480 * 512), start);
  const Recovery recovery(image.path());
  EXPECT_EQ(Recovery::search().size(), 2u);
  const Commands make = {
      {Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 22528}, {Do::setLength, 20480}};
  EXPECT_TRUE(queue(make).ok());
  EXPECT_TRUE(queue({{Do::selectHolderAtSector, 22528}, {Do::deletePartition, 0}}).ok());
  // The new partition is deleted again, but its place still counts as overwritten, so the swap
  // area at 22528 is no longer offered. The one at 2048 was not touched and can be queued.
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 1u);
  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  EXPECT_EQ(Recovery::commit().describe(), u"") << "what was written to is still known beside it";
  EXPECT_EQ(listingOf(image), "1:149504,20480,83\n2:2048,20480,82\n");
}

TEST(ApiPartitionPlaces, AreNotThoseOfAnExtendedPartitionThatMayStartTheComputer) {
  // Tries two signs that the computer may start from the extended partition: it is marked active,
  // or there is a boot loader's name in its first sector. With neither of them, the same commands
  // succeed in the test above.
  for (const bool isActive : {true, false}) {
    DiskImage image(sectors);
    image.sfdisk(mbrTable);
    if (isActive) {
      outputOf("sfdisk -A " + image.path() + " 3");
    } else {
      // Changes just the first four bytes, where boot code lies. The partition entries start at
      // byte 446 and remain valid, so the logical partitions are still found.
      std::vector<std::byte> table = image.sector(43008);
      std::memcpy(table.data(), "GRUB", 4);
      image.setSector(43008, table);
    }
    const Recovery recovery(image.path());
    EXPECT_TRUE(queue(takeExtendedRoom).failed());
  }
}

// The copied contents begin with a sector that could pass for a table. If they lay at the start of
// the extended partition while its entry was still there, a logical partition number 5 would
// appear out of the data. The loop drops one write after the other to see that no such state is
// left on the disk.
TEST(ApiPartitionPlaces, OfAnEmptyExtendedOneLeadToNothingInTheContentsAtAnyWrite) {
  bool hasFailed = true;
  for (int write = 1; hasFailed; ++write) {
    DiskImage image(sectors);
    image.sfdisk("label: dos\n100,200,83\n");
    // Taken from the first table before the second one overwrites sector 0. Its entry for 100 and
    // 200 is what a reader would mistake for a logical partition.
    const std::vector<std::byte> looksLikeTable = image.sector(0);
    image.sfdisk("label: dos\n2048,4096,7\n8192,16384,5\n40960,4096,83\n");
    image.setSector(2048, looksLikeTable);
    const Recovery recovery(image.path(), "write " + std::to_string(write) + " gone");
    EXPECT_FALSE(queue({{Do::selectHolderAtSector, 2048},
                        {Do::copyPartition, 0},
                        {Do::setFileSystem, 0},
                        {Do::setPrimary, 1},
                        {Do::setStart, 8193}})
                     .failed());
    hasFailed = Recovery::commit().failed();
    // Looked at whether or not the commit has failed, since the half-finished states are the ones
    // that matter.
    EXPECT_THAT(listingOf(image), testing::Not(testing::HasSubstr("5:"))) << write;
  }
}

// Five partitions without an extended one need more than the four entries of an MBR, and the GUIDs
// in the listing show that a GPT was made. They follow each other without gaps from sector 128 on:
// 128, 20608, 41088 and so on. sgdisk then judges the new table as a whole.
TEST(ApiPartitionPlaces, GiveAnEmptyDiskTheTableThatTheyNeed) {
  DiskImage image(sectors);
  const Recovery recovery(image.path());
  std::string wanted;
  for (int number = 1; number <= 5; ++number) {
    EXPECT_TRUE(queue({{Do::createPartition, 0}, {Do::setFileSystem, 0}, {Do::setLength, 20480}}).ok());
    wanted += std::to_string(number) + ":" + std::to_string(128 + (number - 1) * 20480) +
              ",20480,0FC63DAF-8483-4772-8E79-3D69D8477DE4\n";
  }
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listingOf(image), wanted);
  EXPECT_THAT(outputOf("sgdisk -v " + image.path()), testing::HasSubstr("No problems found"));
}

TEST(ApiPartitionPlaces, OfTheActiveOneMakeACopyActive) {
  constexpr std::uint64_t active = 220;
  // Copies partition 2 over partition 1. The copy brings its own type, 83, but takes over the
  // active mark of the one it replaces, as the computer would otherwise have no active partition
  // left.
  const Commands replace = {{Do::selectHolderAtSector, 22528},
                            {Do::copyPartition, 0},
                            {Do::setFileSystem, 0},
                            {Do::setOperationArea, active}};
  queueUndoDescribeAndWrite(
      {"copied over it", mbrTable, replace, {"18 2048 20480", "12 2048 20480"}, "s/^1.*/1:2048,20480,83,bootable/"});
}
