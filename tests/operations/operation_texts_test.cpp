// What the summary says of partitions that will be restored, on disks made by real tools.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fdisk/ldm/group/store.h"
#include "operations/display_texts.h"
#include "operations/engine_support.h"
#include "operations/operation_texts.h"
#include "operations/operation_titles.h"
#include "support/disk_group.h"

using namespace LuProcessor;

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

std::vector<std::string> lines() {
  std::vector<std::string> all;
  // Only reads the shared list, so buildOperationTexts() has to run after each change to the
  // queue, or the lines are those of the build before.
  for (const OperationTextLine& line : operationTexts().lines()) all.push_back(line.line.toUtf8());
  return all;
}

TEST(OperationTexts, SayWhatIsRestored) {
  DiskImage disk(200 * 2048);
  disk.sfdisk("label: dos\n");
  putVolume(disk, makeVolume("mkfs.ext4 -q -L 'a <b>R&D</b>'", 40 << 20), 2048);
  // With clusters of one sector, 50 MB give about 100,000 of them, above the 65,525 that FAT32
  // needs at least.
  putVolume(disk, makeVolume("mkfs.fat -F 32 -s 1 -n HOLIDAY", 50 << 20), 62 * 2048);
  // The option -p tells mkntfs the sector where its partition starts: 120 * 2048 = 245760, the
  // place it is put at.
  putVolume(disk, makeVolume("mkntfs -q -Q -F -p 245760", 30 << 20), 120 * 2048);
  OpenEngine engine(disk.path());
  buildOperationTexts();
  EXPECT_THAT(lines(), ElementsAre());

  const std::vector<FoundPartition> finds = engine.queueLostPartitions();
  lu_api_set(EngineCommand::selectDisk, finds.front().disk);
  // Building the texts has to look through the queued operations. The journal's length and the
  // selected disk are compared afterwards, since it must change neither.
  const std::uint64_t queued = lu_api_get(EngineQuery::journalLength);
  buildOperationTexts();
  const std::string name = nameOf(disk);
  // The lines are markup, so the signs of a label are escaped as numbers, or its "<b>" would be
  // taken for formatting. The detail of the same line holds the label as it is.
  EXPECT_THAT(lines(), ElementsAre("1 of 3: <b>Recover partition</b> " + name +
                                       "1: “a &#60;b&#62;R&#38;D&#60;/b&#62;”, Ext4, 40 MB",
                                   "2 of 3: <b>Recover partition</b> " + name + "2: “HOLIDAY”, FAT32, 50 MB",
                                   "3 of 3: <b>Recover partition</b> " + name + "3: NTFS, 30 MB"));
  EXPECT_EQ(operationTexts().lines().front().detail, Processor::String(u"a <b>R&D</b>"));
  EXPECT_EQ(lu_api_get(EngineQuery::journalLength), queued);
  EXPECT_EQ(lu_api_get(EngineQuery::disk), finds.front().disk);

  // Two of the three operations are undone. A single one that remains is shown without the "1 of
  // 3: " in front.
  lu_api_undoRedo(false, false, 0);
  lu_api_undoRedo(false, false, 0);
  buildOperationTexts();
  EXPECT_THAT(lines(), ElementsAre(testing::StartsWith("<b>Recover partition</b> ")));
}

TEST(OperationTexts, SayWhatIsMadeAndResized) {
  namespace Do = EngineCommand;
  DiskImage disk(200 * 2048);
  // Three partitions of 20 MB without gaps between them: 2048 + 40960 = 43008, and 43008 + 40960 =
  // 83968. Space for a new one comes only from shrinking or replacing these.
  disk.sfdisk("label: dos\n2048,40960,83\n43008,40960,83\n83968,40960,83\n");
  putVolume(disk, makeVolume("mkfs.ext4 -q -L Music", 10 << 20), 2048);
  putVolume(disk, makeVolume("mkfs.btrfs -q -f -M", 20 << 20), 83968);
  OpenEngine engine(disk.path());
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectDisk, 3);
  lu_api_set(Do::selectHolderAtSector, 2048);
  EXPECT_EQ(getEngineTextOfQuery80().toUtf8(), "Music");
  // The order matters, as a command acts on what the ones before it selected or made. Lengths are
  // in sectors: 20480 are 10 MB and 40960 are 20 MB. The label travels as the address of a
  // literal, which stays valid for the whole run.
  const std::pair<std::uint32_t, std::uint64_t> commands[] = {
      {Do::selectHolderAtSector, 2048}, {Do::changePartitionKeepType, 0},
      {Do::setLength, 20480},           {Do::setLabel, reinterpret_cast<std::uint64_t>(u"")},
      {Do::createPartition, 0},         {Do::setFileSystem, 0},
      {Do::setLength, 40960},           {Do::selectHolderAtSector, 43008},
      {Do::convertToCopy, 0},           {Do::createPartition, 0},
      {Do::setFileSystem, 0},           {Do::setOperationArea, 224},
      {Do::selectHolderAtSector, 2048}, {Do::wipePartition, 1}};
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  lu_api_set(Do::setTrialMode, 1);
  buildOperationTexts();
  const std::string name = nameOf(disk);
  // The list of commands has no deletion, yet the replaced partition 3 gets a line of its own
  // before the new one that takes its number. Each line tells the state at its turn: the wipe
  // comes after the resize and says 10 MB, not the 20 MB that are still on the disk.
  EXPECT_THAT(lines(),
              ElementsAre("1 of 6: <b>Resize partition</b> " + name + "1: “Music” to no label, Ext4, 20 MB to 10 MB",
                          "2 of 6: <b>Create partition</b> " + name + "4: No file system, 20 MB",
                          "3 of 6: <b>Format partition</b> " + name + "2: No file system, 20 MB",
                          "4 of 6: <b>Delete partition</b> " + name + "3: Btrfs, 20 MB",
                          "5 of 6: <b>Create partition</b> " + name + "3: No file system, 20 MB",
                          "6 of 6: <b>Wipe partition</b> " + name + "1: Ext4, 10 MB"));
}

TEST(OperationTexts, TellSizesApartThatAreNearlyAlike) {
  namespace Do = EngineCommand;
  // 4 << 21 sectors are 4 GB, or 4,096 MB.
  constexpr std::uint64_t length = 4 << 21;
  // With 2048 sectors more, both sizes would read 4 GB, so the smaller unit is taken to show the
  // difference. With 63 sectors more, about 32 KB, they are alike in MB too, and a single size is
  // told instead of "4 GB to 4 GB".
  const std::pair<std::uint64_t, std::string> changes[] = {{2048, "4,096 MB to 4,097 MB"}, {63, "system, 4 GB"}};
  for (const auto& [more, sizes] : changes) {
    DiskImage disk(5 << 21);
    disk.sfdisk("label: dos\n2048," + std::to_string(length) + ",83\n");
    OpenEngine engine(disk.path());
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::selectDisk, 3);
    // The alignment is set to one sector before the length, so that a growth by 63 sectors isn't
    // rounded to a coarser step.
    const std::pair<std::uint32_t, std::uint64_t> commands[] = {{Do::selectHolderAtSector, 2048},
                                                                {Do::changePartitionKeepType, 0},
                                                                {Do::setAlignmentSectors, 1},
                                                                {Do::setLength, length + more}};
    for (const auto& [code, argument] : commands) lu_api_set(code, argument);
    lu_api_set(Do::setTrialMode, 1);
    buildOperationTexts();
    EXPECT_THAT(lines(), ElementsAre(testing::EndsWith(sizes)));
  }
}

TEST(OperationTexts, SayWhichPartitionsOfACopiedDiskAreDamaged) {
  namespace Do = EngineCommand;
  DiskImage source(100 * 2048), target(100 * 2048);
  source.sfdisk("label: dos\n2048,40960,c\n43008,40960,83\n");
  // The volume is made for 40 MB but its partition has only 20 MB, so its file system claims twice
  // the space there is, and the ext4 volume is written into its second half. This is the damage
  // for which the copy goes sector by sector; the intact ext4 gets the ordinary copy.
  putVolume(source, makeVolume("mkfs.fat -F 32 -s 1", 40 << 20), 2048);
  putVolume(source, makeVolume("mkfs.ext4 -q", 20 << 20), 43008);
  OpenEngine engine(source.path() + ":" + target.path());
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectDisk, 5);
  lu_api_set(Do::copyDisk, 3);
  lu_api_set(Do::setTrialMode, 1);
  buildOperationTexts();
  // Other lines may stand beside these two, so only their presence is checked.
  EXPECT_THAT(lines(), testing::IsSupersetOf(
                           {HasSubstr("<b>Copy partition sector by sector</b>"), HasSubstr("<b>Copy partition</b>")}));
}

TEST(OperationTexts, SayWhatIsMerged) {
  namespace Do = EngineCommand;
  DiskImage disk(100 * 2048);
  disk.sfdisk("label: dos\n2048,40960,6\n43008,40960,6\n");
  // Clusters of two sectors give about 20,000 for 20 MB, well within the range of FAT16.
  for (const std::uint64_t start : {2048, 43008}) putVolume(disk, makeVolume("mkfs.fat -F 16 -s 2", 20 << 20), start);
  OpenEngine engine(disk.path());
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::selectHolderAtSector, 43008);
  // Read while the second partition is selected, since the commands below move to the first and
  // then name the second by this number alone.
  const std::uint64_t second = lu_api_get(EngineQuery::holderId);
  // linkSource comes after changePartition because it belongs to the change that was begun. The
  // new length is that of both partitions, 40960 + 40960 = 81920 sectors, so the merged one fills
  // their places exactly.
  const std::pair<std::uint32_t, std::uint64_t> commands[] = {
      {Do::selectHolderAtSector, 2048},
      {Do::setTrialMode, 0},
      {Do::changePartition, 0},
      {Do::linkSource, second},
      {Do::setOperationText, reinterpret_cast<std::uint64_t>(u"second")},
      {Do::setLength, 81920},
      {Do::setTrialMode, 1}};
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  buildOperationTexts();
  EXPECT_THAT(lines(), ElementsAre("<b>Merge partitions</b> on " + nameOf(disk) + ": FAT16, 20 MB and 20 MB to 40 MB"));
}

TEST(OperationTexts, NameTheDisksOfAVolume) {
  namespace Do = EngineCommand;
  namespace Ask = EngineQuery;
  using Fdisk::LdmVolType;
  DynamicDisks disks;
  for (int i = 0; i < 2; ++i) disks.add(false, 131072);
  Fdisk::Ldm::LdmDiskGroup group = disks.makeGroup();
  Fdisk::Ldm::VolumeRequest request{.type = LdmVolType::Simple, .size = 20480};
  // The request is kept between the rounds and its space grows. The first round finds it empty and
  // adds disk 0 for the simple volume; the second keeps that entry and adds disk 1, so the mirror
  // has a half on each disk.
  for (const LdmVolType type : {LdmVolType::Simple, LdmVolType::Mirrored}) {
    request.type = type;
    request.space.push_back({.diskRid = group.disks[request.space.size()].diskRid, .size = request.size});
    std::uint64_t rid = 0;
    ASSERT_TRUE(CreateVolume(group, request, rid).ok());
  }
  // The group lives in memory until here. It must be on the images before the engine opens them,
  // or no volumes would be found.
  ASSERT_TRUE(storeDatabase(group, disks.sectors()).ok());

  const DiskImage &one = disks.image(1), &two = disks.image(2);
  const OpenEngine engine(one.path() + ":" + two.path(), engineStartsWithoutDisks | engineStartsWithCore);
  // Starts from no disk and steps on until the engine stands on the one that stands for the
  // volumes.
  lu_api_set(Do::selectDisk, 0);
  while (!lu_api_get(Ask::isVolumeDisk)) lu_api_set(Do::nextDisk, 1);
  // The numbers are gathered first and the volumes deleted afterwards, as a deletion would change
  // the list while it is being walked.
  std::vector<std::uint64_t> volumes;
  lu_api_set(Do::selectHolder, 0);
  for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
    if (lu_api_get(Ask::isPartition)) volumes.push_back(lu_api_get(Ask::holderId));
  }
  lu_api_set(Do::setTrialMode, 0);
  for (const std::uint64_t volume : volumes) {
    lu_api_set(Do::selectHolderId, volume);
    lu_api_set(Do::deletePartition, 0);
  }
  lu_api_set(Do::setTrialMode, 1);
  buildOperationTexts();
  // The colon right after the first name keeps the line of the mirror, where a comma follows, from
  // matching the first pattern. The order of the volumes isn't fixed, so neither is that of the
  // lines.
  EXPECT_THAT(lines(), UnorderedElementsAre(HasSubstr(" on disk " + nameOf(one) + ": "),
                                            HasSubstr(" on disk " + nameOf(one) + ", " + nameOf(two) + ": ")));
}

TEST(OperationTexts, ShareTheProgressByTheirTime) {
  OperationTextList list;
  EXPECT_EQ(list.current(), nullptr);
  // The weights add up to 100,000 and are scaled to shares of 1000: 200, 500 and 300.
  list.assign({{.weight = 20'000}, {.weight = 50'000}, {.weight = 30'000}});
  EXPECT_EQ(list.totalShare(), 1000u);
  EXPECT_EQ(list.shareDone(), 0u);
  // What is done is the sum of the shares before the current line: 0 at the first, 200 at the
  // second, 200 + 500 = 700 at the third. A step beyond the end stays on the last line, so 700
  // comes twice.
  for (const std::uint32_t done : {0u, 200u, 700u, 700u}) {
    list.nextOperationText();
    EXPECT_EQ(list.shareDone(), done);
  }
  EXPECT_EQ(list.current()->share, 300u);
  // Lines are counted from one here: the second has only the share of the first, 200, before it.
  list.seekOperationText(2);
  EXPECT_EQ(list.shareDone(), 200u);
  list.clearOperationTexts();
  EXPECT_EQ(list.current(), nullptr);
}

/// In mebibytes.
PartitionState partition(std::uint64_t first, std::uint64_t size, std::uint32_t fileSystem = 10) {
  PartitionState state;
  // The state is in bytes, hence the shift by 20 from mebibytes.
  state.start = static_cast<double>(first << 20);
  state.size = static_cast<double>(size << 20);
  state.fileSystem = fileSystem;
  state.isPrimary = true;
  return state;
}

std::string titleOf(std::uint32_t kind, const OperationStates& states) {
  return titleOfOperation(kind, states).words().toUtf8();
}

TEST(OperationTitles, FollowFromWhatChanges) {
  const PartitionState before = partition(1, 100);
  // The state after starts as a copy of the one before, so each case changes just what its title
  // should follow from.
  const auto changed = [&](auto change) {
    OperationStates states{before, before};
    change(states.after);
    return titleOf(EngineCommand::changePartition, states);
  };
  using State = PartitionState&;
  EXPECT_EQ(changed([](State after) { after = partition(2, 100); }), "Move partition");
  EXPECT_EQ(changed([](State after) { after = partition(50, 100); }), "Move partition");
  EXPECT_EQ(changed([](State after) { after = partition(2, 101); }), "Move and resize partition");
  EXPECT_EQ(changed([](State after) { after = partition(2, 100, 14); }), "Move and convert partition");
  EXPECT_EQ(changed([](State after) { after = partition(1, 101); }), "Resize partition");
  // A file system of 0 after the change doesn't count as a conversion, while 14 in place of 10
  // does.
  EXPECT_EQ(changed([](State after) { after = partition(1, 101, 0); }), "Resize partition");
  EXPECT_EQ(changed([](State after) { after = partition(1, 101, 14); }), "Convert and resize partition");
  // The partition becomes logical and gives up 1 MB at its front, while its end stays: 1 + 100 = 2
  // + 99. The new start and size follow from the conversion, so the title names neither a move nor
  // a resize.
  EXPECT_EQ(changed([](State after) {
              after = partition(2, 99);
              after.isPrimary = false;
            }),
            "Convert partition");
  EXPECT_EQ(changed([](State after) { after.clusterSize = 4096; }), "Change the cluster size of a partition");
  // A change that alters nothing in the compared state falls through to the settings.
  EXPECT_EQ(changed([](State) {}), "Change the file-system settings of a partition");

  // The third state is the partition merged in, from 101 to 201, right behind the first. A result
  // from 1 with a size of 200 covers just the two. A larger size adds "resize", and the same size
  // at another start adds "move".
  OperationStates merge{partition(1, 100), partition(1, 200), partition(101, 100), true};
  EXPECT_EQ(titleOf(EngineCommand::changePartition, merge), "Merge partitions");
  merge.after = partition(1, 300);
  EXPECT_EQ(titleOf(EngineCommand::changePartition, merge), "Merge and resize partitions");
  merge.after = partition(51, 200);
  EXPECT_EQ(titleOf(EngineCommand::changePartition, merge), "Merge and move partitions");

  OperationStates copy{before, before};
  EXPECT_EQ(titleOf(EngineCommand::copyPartition, copy), "Copy partition");
  // A source in an archive turns the copy into a restore, and a target that is a volume is named
  // in the title.
  copy.before.isOnArchive = copy.after.isVolume = true;
  EXPECT_EQ(titleOf(EngineCommand::copyPartition, copy), "Restore partition to volume");
  // A kind without a title gives an empty text.
  EXPECT_EQ(titleOf(12345, copy), "");
}

}  // namespace
