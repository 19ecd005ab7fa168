// Commands that change whole disks, judged by the tools that users have.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "resizer/errors.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The numbers by which the engine knows the first and second disk of a Recovery, in the order of
// the paths it is given.
constexpr std::uint64_t firstDisk = 3, secondDisk = 5;
// The boot code of an MBR ends here. The disk signature follows at byte 440, and the partition
// table at 446.
constexpr std::size_t bootCodeSize = 440;

const char* const withLogical = "label: dos\nlabel-id: 0x1A2B3C4D\n2048,20480,83\n22528,40960,5\n24576,20480,83\n";
const char* const withGpt = "label: gpt\n2048,20480\n22528,20480\n";

std::vector<std::byte> bootCodeOf(const DiskImage& disk) {
  std::vector<std::byte> sector = disk.sector(0);
  sector.resize(bootCodeSize);
  return sector;
}

// Changes the first bytes of the sector and writes the others back as they were. With a size of
// 440 in sector 0, the signature and the table survive.
void fill(DiskImage& disk, std::uint64_t number, std::size_t size, unsigned value) {
  std::vector<std::byte> sector = disk.sector(number);
  std::fill_n(sector.begin(), size, static_cast<std::byte>(value));
  disk.setSector(number, sector);
}

std::string sha(const DiskImage& disk) { return outputOf("sha256sum " + disk.path()); }
// Probes the disk itself and prints one line per value found. An answer of "dos\n" therefore means
// that there is a table and that no file system or RAID is recognised beside it.
std::string kindOf(const DiskImage& disk) { return outputOf("blkid -p -o value -s PTTYPE -s TYPE " + disk.path()); }
std::string signatureOf(const DiskImage& disk) { return outputOf("blkid -p -o value -s PTUUID " + disk.path()); }

// Puts one command for the first disk into the queue as a step of its own. Trial mode has to be
// off for that and is on again afterwards. The error is read before the switch back, which is a
// command too.
Common::Error queue(std::uint32_t code, std::uint64_t argument) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setFlag74, 1);  // no reserved partition
  lu_api_set(code, argument);
  const Common::Error error = lastError();
  lu_api_set(Do::setTrialMode, 1);
  return error;
}

}  // namespace

TEST(ApiDiskCommands, EmptyDisksGetASoundTable) {
  const struct {
    const std::string script;  // or the file system that fills the disk
    std::uint32_t command;
    std::uint64_t argument;
    const char* kind;
    const char* fault = "";
  } cases[] = {
      {withLogical, Do::initialiseDisk, 2, "dos\n"},     {withLogical, Do::initialiseDisk, 8, "gpt\n"},
      {withGpt, Do::initialiseDisk, 2, "dos\n"},         {withGpt, Do::initialiseDisk, 8, "gpt\n"},
      {withLogical, Do::cleanDisk, 0, "dos\n"},          {withGpt, Do::cleanDisk, 0, "gpt\n"},
      {withLogical, Do::cleanDisk, 1, "dos\n"},          {"mkfs.fat -I ", Do::cleanDisk, 0, "dos\n"},
      {"mkfs.ext4 -q ", Do::initialiseDisk, 8, "gpt\n"}, {withLogical, Do::cleanDisk, 1, "dos\n", "read at 8 fails"},
  };
  for (const auto& example : cases) {
    SCOPED_TRACE(example.script + std::to_string(example.command) + " " + std::to_string(example.argument));
    DiskImage disk(40 * 2048);
    // A script that begins with "mkfs" is a command that formats the whole disk without a table.
    // Any other is input for sfdisk.
    const bool isVolume = example.script.starts_with("mkfs");
    if (!isVolume) {
      disk.sfdisk(example.script);
      // Patterns to look for afterwards: one in the boot code, which must stay, and one in the
      // middle of the disk, which must be gone after a wipe.
      fill(disk, 0, bootCodeSize, 0x5A);
      fill(disk, 30000, 512, 0x77);
    } else {
      runTool(example.script + disk.path());
    }
    const std::vector<std::byte> bootCode = bootCodeOf(disk);
    const std::string before = sha(disk);
    const Recovery recovery(disk.path(), example.fault);
    EXPECT_TRUE(queue(example.command, example.argument).ok());
    EXPECT_EQ(Recovery::freeAreas().size(), 1u);
    // For cleanDisk any argument but 0 means that the contents are overwritten too, and the step
    // then shows under another number in the summary.
    const bool isWiped = example.command == Do::cleanDisk && example.argument;
    EXPECT_THAT(Recovery::summary(), testing::ElementsAre(testing::StartsWith(isWiped ? "48 " : "66 ")));
    Recovery::takeBack();
    EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
    // The step was taken back and is done again here, so the commit below carries it out after a
    // full round of undo and redo.
    lu_api_undoRedo(true, true, 0);
    EXPECT_EQ(sha(disk), before) << "nothing is written before the commit";

    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(kindOf(disk), example.kind);
    EXPECT_THAT(listPartitions(disk), testing::IsEmpty());
    EXPECT_EQ(complaintsAbout(disk), "");
    // Boot code beside a table is kept, even by a wipe. On a disk that was one whole volume, those
    // bytes belonged to the file system, so zeros are expected.
    EXPECT_EQ(bootCodeOf(disk), isVolume ? std::vector<std::byte>(bootCodeSize) : bootCode);
    if (isWiped) {
      // The disk has 81920 sectors. All but sector 0, which holds the new table, are compared with
      // zeros.
      EXPECT_EQ(outputOf("cmp -n $((81919 * 512)) -i 512:0 " + disk.path() + " /dev/zero"), "");
    }
  }
}

TEST(ApiDiskCommands, AWipeGoesOnBehindSectorsThatTheUserGaveUp) {
  for (const std::uint32_t command : {Do::cleanDisk, Do::wipePartition}) {
    DiskImage disk(80 * 2048);
    disk.sfdisk("label: dos\n2048,161792,83\n");
    // Fills the partition, from 1 MiB to the end of the disk at 80 MiB, so that a sector the wipe
    // skipped would show.
    runTool("yes | dd of=" + disk.path() + " bs=1M seek=1 count=79 iflag=fullblock conv=notrunc status=none");
    const Recovery recovery(disk.path(), "write at 9000-9000 fails");
    // The step selects the disk as well as the partition on it, so that it suits both commands.
    EXPECT_TRUE(queueStep({{Do::selectDisk, firstDisk}, {Do::selectHolderAtSector, 2048}, {command, 2}}).ok());
    EXPECT_TRUE(queueStep({{Do::selectDisk, firstDisk}, {Do::initialiseDisk, layoutGpt}}).ok());
    // Stands in for a user who chooses to ignore errors from now on.
    setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                            const Common::Error&) -> std::uint32_t { return errorIgnoreAll; });
    const Common::Error end = Recovery::commit();
    setErrorCallBackHook(nullptr);
    // The wipe is still reported as failed at the end, although it went on and the step after it
    // was carried out.
    EXPECT_EQ(end.code(), EngineError::wipeFailed);
    EXPECT_EQ(kindOf(disk), "gpt\n") << "the rest of the queue";
    // The sector that couldn't be written still has its old contents, so it is cleared here before
    // the comparison. That covers 78 of the 79 MiB, because the last one ends with the copy of the
    // new GPT.
    runTool("dd if=/dev/zero of=" + disk.path() + " bs=512 seek=9000 count=1 conv=notrunc status=none");
    EXPECT_EQ(outputOf("cmp -n $((78 << 20)) -i $((1 << 20)):0 " + disk.path() + " /dev/zero"), "");
  }
}

TEST(ApiDiskCommands, AWipeCanBeCancelled) {
  for (const std::uint32_t command : {Do::cleanDisk, Do::wipePartition}) {
    DiskImage disk(80 * 2048);
    disk.sfdisk("label: dos\n2048,161792,83\n");
    // Sector 150000 of 163840 is near the end. If its pattern survives, the wipe stopped well
    // before it.
    fill(disk, 150000, 512, 0x77);
    const Recovery recovery(disk.path());
    EXPECT_TRUE(queueStep({{Do::selectDisk, firstDisk}, {Do::selectHolderAtSector, 2048}, {command, 3}}).ok());
    // Asks for the cancel as soon as the commit gives its first notice.
    Engine::setNotifyHook(
        [](std::uint32_t, std::uint32_t, std::uint64_t, std::int64_t) { lu_api_set(Do::requestCancel, 1); });
    // The cancel may be wrapped in another error, so it is looked for in the whole chain.
    EXPECT_NE(Recovery::commit().find(resizer::ErrorCode::canceled).code(), 0u);
    Engine::setNotifyHook(nullptr);
    EXPECT_EQ(disk.sector(150000)[0], std::byte{0x77});
    EXPECT_EQ(kindOf(disk), "dos\n");
  }
}

TEST(ApiDiskCommands, AnEmptyTableIsNotTakenForTheFileSystemUnderAnOldOne) {
  const std::string mbr = "label: dos\n2048,8000,83\n", gpt = "label: gpt\n2048,8000\n";
  const struct {
    // Formatting the whole disk and then writing a table over it leaves the FAT boot record in
    // sector 0 under that table. Once the table is empty, what remains could pass for a file
    // system. In the last case it would come from the start area of the other disk.
    std::string table;  // empty: a blank disk
    std::vector<std::pair<std::uint32_t, std::uint64_t>> commands;
  } cases[] = {{mbr, {{Do::initialiseDisk, 2}}},
               {mbr, {{Do::cleanDisk, 0}}},
               {gpt, {{Do::initialiseDisk, 2}}},
               {"", {{Do::initialiseDisk, 2}, {Do::copyStartArea, secondDisk}}}};
  for (const auto& example : cases) {
    SCOPED_TRACE(example.table + std::to_string(example.commands.back().first));
    DiskImage disk(40 * 2048), source(40 * 2048);
    runTool("mkfs.fat -F 16 -I --mbr=n " + source.path());
    source.sfdisk(mbr);
    if (!example.table.empty()) {
      runTool("mkfs.fat -F 16 -I --mbr=n " + disk.path());
      disk.sfdisk(example.table);
    }
    // Paths joined by a colon are opened as several disks. Here the image under test is the first
    // and the source the second.
    const Recovery recovery(disk.path() + ":" + source.path());
    for (const auto& [command, argument] : example.commands) EXPECT_TRUE(queue(command, argument).ok());
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(kindOf(disk), "dos\n");
  }
}

// No start is given, just a length of 8192 sectors, which is 4 MiB.
const Commands create = {{Do::selectDisk, firstDisk}, {Do::createPartition, 0}, {Do::setLength, 8192}};
const Commands makeDynamic = {{Do::selectDisk, firstDisk}, {Do::makeDynamic, 0}};

// In seconds of Unix time. It lies well before the moment at which a test formats a volume, so
// such a volume counts as newer than the RAID.
constexpr std::uint32_t in2020 = 1'600'000'000;

/// Of a mirror that had the whole disk.
void putRaidSuperblock(DiskImage& disk, std::uint32_t lastUse = in2020) {
  // The array is 128 words of 4 bytes, which is one sector. Linux keeps this kind of superblock 4
  // KiB from the start of the disk, in sector 8.
  std::array<std::uint32_t, 128> superblock{0xA92B4EFC, 1};
  // Both time stamps get the same value, so the caller decides with it whether the RAID seems
  // older or newer than the volumes on the disk.
  superblock[16] = superblock[48] = lastUse;
  superblock[18] = 1;
  superblock[32] = 16384;  // where its data begins
  superblock[36] = 8;      // its own sector
  disk.setSector(8, std::as_bytes(std::span(superblock)));
}

TEST(ApiDiskCommands, ARaidThatLeftAnEmptyTableInSectorZeroGivesWayOnlyToANewOne) {
  for (const std::string table : {"label: dos", "label: gpt\ntable-length: 16", "label: dos, an older volume"}) {
    SCOPED_TRACE(table);
    DiskImage disk(40 * 2048);
    // Only the text before the comma goes to sfdisk. The rest of the third name tells the test to
    // put a volume at 2048 that has no entry in the table.
    disk.sfdisk(table.substr(0, table.find(',')));
    if (table.ends_with("volume")) disk.put(makeVolume("mkfs.ext4 -q", 20480 * 512), 2048);
    // Stamped with the current time after the volume was made, so the RAID counts as the later use
    // of the disk.
    putRaidSuperblock(disk, static_cast<std::uint32_t>(std::time(nullptr)));
    const Recovery recovery(disk.path());
    for (const Commands& refused : {create, makeDynamic}) {
      // An empty table doesn't prove the disk to be free, so neither a partition nor a conversion
      // is accepted yet.
      EXPECT_EQ(queueStep(refused).code(), EngineError::mayBeInRaid);
    }
    EXPECT_TRUE(queue(Do::initialiseDisk, 2).ok());
    // The very step refused above is accepted once a new table is queued before it.
    EXPECT_EQ(queueStep(create).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(kindOf(disk), "dos\n");
    EXPECT_EQ(listPartitions(disk).size(), 1u);
  }
}

TEST(ApiDiskCommands, ABadSectorHidesNoRaid) {
  // Once without a fault and once with a bad sector away from the superblock in sector 8. In both
  // cases the disk must not pass for one with a table.
  for (const char* fault : {"", "read at 100 fails"}) {
    DiskImage disk(40 * 2048);
    putRaidSuperblock(disk);
    const Recovery recovery(disk.path(), fault);
    EXPECT_EQ(getLocalComputer()->firstDisk->getLayoutStyle(), layoutRaw) << fault;
  }
}

TEST(ApiDiskCommands, ADiskThatWasInARaidOnceIsFreeWithoutItsLastPartition) {
  const Commands remove = {{Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}};
  const Commands removeSecond = {{Do::selectHolderAtSector, 22528}, {Do::deletePartition, 0}};
  const struct {
    // The outer list holds commits and the inner one the steps of each. Deleting and creating in
    // separate commits checks that the disk still counts as free when the old partition is already
    // gone from the table.
    std::vector<std::vector<Commands>> commits;
    const char* types;
    std::vector<std::string> formatted = {};  // since the disk left the RAID
  } cases[] = {{{{remove, makeDynamic}}, "42\n"},
               {{{remove, create}}, " 4\n"},
               {{{remove}, {create}}, " 4\n"},
               {{{remove}, {create}}, " 4\n", {"mkfs.ext4 -q"}},
               {{{remove, removeSecond}, {create}}, " 4\n", {"mkfs.fat", "mkfs.ext4 -q"}},
               {{{remove}, {makeDynamic}}, "42\n", {"mkfs.ext4 -q"}}};
  for (const auto& example : cases) {
    SCOPED_TRACE(&example - cases);
    DiskImage disk(40 * 2048);
    // With two volumes the table gets two entries, the first of type c for the FAT volume.
    // Otherwise one entry is enough, whether or not a volume is put there.
    disk.sfdisk(example.formatted.size() < 2 ? "2048,20480,83\n" : "2048,20480,c\n22528,20480,83\n");
    for (std::uint64_t start = 2048; const std::string& command : example.formatted) {
      // The exchange hands out the current start and moves on by the length of a volume: 2048,
      // then 22528.
      disk.put(makeVolume(command, 20480 * 512), std::exchange(start, start + 20480));
    }
    // Its old time stamp makes the volumes just formatted newer than the RAID.
    putRaidSuperblock(disk);
    const Recovery recovery(disk.path());
    for (const std::vector<Commands>& steps : example.commits) {
      for (const Commands& step : steps) EXPECT_EQ(queueStep(step).describe(), u"");
      EXPECT_EQ(Recovery::commit().describe(), u"");
    }
    // Type 42 is that of a Windows dynamic disk. The tool pads the type to two characters, hence
    // the space before the 4.
    EXPECT_EQ(outputOf("sfdisk --part-type " + disk.path() + " 1"), example.types);
  }
}

TEST(ApiDiskCommands, NothingIsQueuedForADiskAfterItBecomesDynamic) {
  DiskImage disk(40 * 2048);
  disk.sfdisk("label: dos\n2048,20480,83\n");
  for (const Commands& refused : {create, makeDynamic, {{Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}}}) {
    // Opened anew for each refused step. As nothing is committed, the same image does for all
    // three.
    const Recovery recovery(disk.path());
    EXPECT_EQ(queueStep(makeDynamic).describe(), u"");
    // Any error will do. That includes a second conversion of the same disk.
    EXPECT_NE(queueStep(refused).describe(), u"") << refused.back().first;
  }
}

TEST(ApiDiskCommands, ADiskThatCannotBecomeDynamicStaysInItsRaid) {
  DiskImage disk(40 * 2048);
  disk.sfdisk("label: dos\n2048,20480,83\n");
  putRaidSuperblock(disk);
  fill(disk, 6, 512, 0x77);  // where the group's header belongs
  const Recovery recovery(disk.path());
  EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}}).describe(), u"");
  EXPECT_EQ(queueStep(makeDynamic).describe(), u"");
  // Both steps were accepted above. The sector in the way matters at the commit, which fails and
  // leaves the RAID's mark on the disk.
  EXPECT_EQ(Recovery::commit().code(), EngineError::groupNotJoined);
  EXPECT_EQ(kindOf(disk), "linux_raid_member\n");
}

TEST(ApiDiskCommands, ARaidThatLosesItsMarkToAFailedConversionIsNamed) {
  bool isLost = false;
  // Lets one more write through each time, so that the conversion breaks off at different points.
  for (int write = 1; write < 12; ++write) {
    SCOPED_TRACE(write);
    DiskImage disk(40 * 2048);
    disk.sfdisk("label: dos\n2048,20480,83\n");
    putRaidSuperblock(disk);
    const Recovery recovery(disk.path(), "write " + std::to_string(write) + "- fails");
    EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}}).describe(), u"");
    EXPECT_EQ(queueStep(makeDynamic).describe(), u"");
    const Common::Error error = Recovery::commit();
    // The commit failed and the superblock is no longer recognised: the disk is out of its RAID
    // without having become dynamic.
    const bool isLostNow = error.failed() && kindOf(disk) != "linux_raid_member\n";
    // The message has to name the RAID in exactly these cases, so one that mentions it while the
    // mark is intact fails as well.
    EXPECT_EQ(error.cause().describe().find(u"RAID") != Common::WString::npos, isLostNow);
    isLost |= isLostNow;
  }
  // At least one of the rounds must have hit that state, or the comparison in the loop has never
  // seen a lost mark.
  EXPECT_TRUE(isLost);
}

TEST(ApiDiskCommands, ANewGptGetsAReservedPartitionUnlessTheFlagWasSetForIt) {
  DiskImage disk(40 * 2048), other(40 * 2048);
  const Recovery recovery(disk.path() + ":" + other.path());
  // This helper sets the flag for its step, while the next step goes without it. Both are carried
  // out by the same commit, so each has to keep the setting it was queued with.
  EXPECT_TRUE(queue(Do::initialiseDisk, 8).ok());
  EXPECT_TRUE(queueStep({{Do::selectDisk, secondDisk}, {Do::initialiseDisk, 8}}).ok());
  EXPECT_TRUE(queueStep({{Do::selectDisk, secondDisk}, {Do::createPartition, 0}, {Do::setLength, 8192}}).ok());
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_THAT(listPartitions(disk), testing::IsEmpty());
  const std::vector<MarkedPartition> made = listMarked(other.path());
  // The reserved partition and the one of 8192 sectors that was asked for. The first disk gets
  // neither.
  ASSERT_EQ(made.size(), 2u);
  // The type of a Microsoft reserved partition. Here it is 32 MiB long, 32 * 2048 = 65536 sectors.
  EXPECT_EQ(made[0].type, "E3C9E316-0B5C-4DB8-817D-F92DF00215AE");
  EXPECT_EQ(made[0].count, 32u * 2048);
  EXPECT_EQ(complaintsAbout(other), "");
}

TEST(ApiDiskCommands, PartitionsCanBePutIntoTheNewTable) {
  for (const std::uint64_t style : {2, 8}) {
    SCOPED_TRACE(style);
    DiskImage disk(40 * 2048);
    // The disk starts with the other kind of table: 2 turns a GPT into an MBR, and 8 does the
    // reverse.
    disk.sfdisk(style == 2 ? withGpt : "label: dos\n2048,20480,83\n22528,20480,83\n");
    const std::vector<ListedPartition> partitions = listPartitions(disk);
    const Volume volume = makeVolume("mkswap", 20480 * 512);
    for (const ListedPartition& partition : partitions) disk.put(volume, partition.first);
    const Recovery recovery(disk.path());
    EXPECT_TRUE(queue(Do::initialiseDisk, style).ok());
    // With the new, empty table queued, the partitions of the old one count as lost and are found
    // by their volumes.
    const std::vector<Find> finds = Recovery::search();
    EXPECT_EQ(finds.size(), 2u);
    for (const Find& find : finds) EXPECT_TRUE(Recovery::queue(find).ok()) << find;
    // The new table and the two partitions that go into it.
    EXPECT_EQ(Recovery::summary().size(), 3u);
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listPartitions(disk), partitions);
    EXPECT_EQ(complaintsAbout(disk), "");
  }
}

TEST(ApiDiskCommands, RewritingATableMendsItsCopy) {
  DiskImage disk(40 * 2048);
  disk.sfdisk(withGpt);
  const std::vector<ListedPartition> partitions = listPartitions(disk);
  // The last sector holds the header of the GPT's second copy. The tool must complain about the
  // loss first, or its silence at the end would mean nothing.
  fill(disk, 40 * 2048 - 1, 512, 0);
  EXPECT_NE(complaintsAbout(disk), "");
  const Recovery recovery(disk.path());
  EXPECT_TRUE(queue(Do::rewriteTable, 0).ok());
  EXPECT_EQ(Recovery::summary().size(), 1u);
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(complaintsAbout(disk), "");
  EXPECT_EQ(listPartitions(disk), partitions);
}

TEST(ApiDiskCommands, TheStartAreaEndsBeforeTheFirstPartition) {
  const struct {
    std::uint32_t command;
    const char* script;
    // The first sector that must stay as it was. It is 512 at most, less if a partition begins
    // before that, as at 63, and 1 on a GPT disk, whose header is in sector 1.
    std::uint64_t copied;
    const char* signature;  // null: a new one
  } cases[] = {
      {Do::copyStartAreaOnly, "label: dos\nlabel-id: 0x1\n2048,2048,83\n", 512, "00000001\n"},
      {Do::copyStartAreaOnly, "label: dos\nlabel-id: 0x1\n63,2048,83\n", 63, "00000001\n"},
      {Do::copyStartAreaAndSignature, "label: dos\nlabel-id: 0x1\n2048,2048,83\n", 512, "1a2b3c4d\n"},
      {Do::copyStartAreaWithNewSignature, "label: dos\nlabel-id: 0x1\n2048,2048,83\n", 512, nullptr},
      {Do::copyStartArea, "label: dos\nlabel-id: 0x1A2B3C4D\n2048,2048,83\n", 512, "1a2b3c4d\n"},
      {Do::copyStartArea, "label: dos\nlabel-id: 0x1\n2048,2048,83\n", 512, "1a2b3c4d\n"},
      {Do::copyStartAreaOnly, withGpt, 1, nullptr},
  };
  DiskImage source(40 * 2048);
  source.sfdisk(withLogical);
  fill(source, 0, bootCodeSize, 0x5A);
  // Fills the source up to its first partition, so that a sector copied beyond the limit would
  // differ from what the target had there.
  for (std::uint64_t number = 1; number < 2048; ++number) fill(source, number, 512, 0x77);
  for (const auto& example : cases) {
    SCOPED_TRACE(std::string(example.script) + std::to_string(example.command));
    DiskImage disk(40 * 2048);
    disk.sfdisk(example.script);
    const std::vector<ListedPartition> partitions = listPartitions(disk);
    const std::vector<std::byte> next = disk.sector(example.copied);
    const Recovery recovery(disk.path() + ":" + source.path());
    // There is no disk 99. The failed step is taken back before the valid one is queued, so the
    // summary has one line.
    EXPECT_EQ(queue(example.command, 99).code(), EngineError::noSourceDisk);
    Recovery::takeBack();
    EXPECT_TRUE(queue(example.command, secondDisk).ok());
    EXPECT_EQ(Recovery::summary().size(), 1u);
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(bootCodeOf(disk), bootCodeOf(source));
    // Sector 0 isn't compared as a whole, because the target keeps its own table there. Its boot
    // code is compared above and its signature below.
    for (std::uint64_t number = 1; number < example.copied; ++number) {
      ASSERT_EQ(disk.sector(number), source.sector(number)) << number;
    }
    EXPECT_EQ(disk.sector(example.copied), next);
    EXPECT_EQ(listPartitions(disk), partitions);
    EXPECT_EQ(complaintsAbout(disk), "");
    if (example.signature) {
      EXPECT_EQ(signatureOf(disk), example.signature);
    }
  }
}

TEST(ApiDiskCommands, ACopiedStartAreaBringsNoBootRecordAndNoRaid) {
  DiskImage source(40 * 2048), disk(40 * 2048);
  // Sector 0 of the source has a FAT boot record under its table, and sector 8 a RAID superblock.
  // Both lie in the area that is copied, yet the target must still be recognised as a plain MBR
  // disk.
  runTool("mkfs.fat -F 16 -I --mbr=n " + source.path());
  source.sfdisk("label: dos\n2048,8000,83\n");
  putRaidSuperblock(source);
  disk.sfdisk("label: dos\n2048,8000,83\n");
  const Recovery recovery(disk.path() + ":" + source.path());
  EXPECT_TRUE(queue(Do::copyStartArea, secondDisk).ok());
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(kindOf(disk), "dos\n");
}

TEST(ApiDiskCommands, NoStartAreaIsCopiedOverAPartitionThatBeginsTheDisk) {
  DiskImage source(40 * 2048), stick(40 * 2048);
  source.sfdisk("label: dos\n2048,8000,83\n");
  // Makes a FAT volume that starts in sector 0 and has a table there as well, so no sectors lie
  // before the partition.
  runTool("mkfs.fat -I --mbr=y " + stick.path());
  const std::string before = sha(stick);
  const Recovery recovery(stick.path() + ":" + source.path());
  EXPECT_EQ(queue(Do::copyStartArea, secondDisk).code(), EngineError::notSupported);
  // Committed in spite of the refusal, to show that the refused step left nothing behind that
  // would be written.
  Recovery::commit();
  EXPECT_EQ(sha(stick), before);
}

TEST(ApiDiskCommands, NoStartAreaTakesTheTypesOfHiddenPartitionsAlong) {
  DiskImage source(40 * 2048), disk(40 * 2048);
  source.sfdisk(withLogical);
  fill(source, 0, bootCodeSize, 0x5A);
  disk.sfdisk("label: dos\n2048,2048,83\n");
  const Recovery recovery(disk.path() + ":" + source.path());
  // Hidden first and then shown again, on the same disk. The copy is refused in the first round
  // and accepted in the second, so the refusal depends on the current type.
  for (const std::uint64_t isHidden : {1, 0}) {
    EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 2048}, {Do::setHidden, isHidden}}).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listMarked(disk.path()).at(0).type, isHidden ? "bb" : "83");
    EXPECT_EQ(queue(Do::copyStartArea, secondDisk).code(), isHidden ? EngineError::notSupported : 0);
    // Drops the copy in either case, so that the next round commits nothing but its own change.
    Recovery::takeBack();
  }
}

TEST(ApiDiskCommands, ACopyIsCountedInTheCylindersOfItsSource) {
  DiskImage source(40 * 2048), disk(40 * 2048), bare(40 * 2048);
  source.sfdisk(withGpt);
  disk.sfdisk(withGpt);
  const Recovery recovery(disk.path() + ":" + source.path() + ":" + bare.path());
  lu_api_set(Do::selectDisk, secondDisk);
  // Gives the source 32 sectors per track and 15 as its last head, the two values asked for below
  // after the first disk has taken them over.
  takeOverGeometry(*findDiskByNumber(secondDisk), {32, 15, 0});
  EXPECT_EQ(queue(Do::takeOverGeometry, secondDisk).code(), 0u);
  EXPECT_EQ(lu_api_get(Ask::sectorsPerTrack), 32u);
  EXPECT_EQ(lu_api_get(Ask::lastHead), 15u);
  EXPECT_EQ(queue(Do::takeOverGeometry, 99).code(), EngineError::noSourceDisk);
  // A disk whose own geometry is known from the BIOS doesn't take over that of another, and the
  // same command now fails.
  findDiskByNumber(firstDisk)->detectedBios = {0x80, true};  // with a geometry of its own
  EXPECT_EQ(queue(Do::takeOverGeometry, secondDisk).code(), EngineError::noDisk);
}

TEST(ApiDiskCommands, FailedWritesAreReported) {
  const std::pair<std::uint32_t, std::uint64_t> commands[] = {
      {Do::initialiseDisk, 8}, {Do::cleanDisk, 0}, {Do::cleanDisk, 1}, {Do::copyStartAreaAndSignature, secondDisk}};
  DiskImage source(40 * 2048);
  source.sfdisk(withLogical);
  for (const auto& [command, argument] : commands) {
    bool hasFailed = true;
    // Fails the given write and those after it, one later each time, until a commit gets through
    // or seven rounds are over.
    for (int write = 1; hasFailed && write < 8; ++write) {
      SCOPED_TRACE(std::to_string(command) + ", write " + std::to_string(write));
      DiskImage disk(40 * 2048);
      disk.sfdisk("label: dos\n2048,20480,83\n22528,20480,83\n");
      const Recovery recovery(disk.path() + ":" + source.path(), "write " + std::to_string(write) + "- fails");
      EXPECT_TRUE(queue(command, argument).ok());
      const Common::Error error = Recovery::commit();
      hasFailed = error.failed();
      // With the first write failing nothing can reach the disk, so success here would mean that a
      // failure was swallowed.
      if (write == 1) {
        EXPECT_TRUE(hasFailed);
      }
      // Holds for successful and failed commits alike: wherever the writing broke off, the table
      // must be sound.
      EXPECT_EQ(complaintsAbout(disk), "");
    }
  }
}

TEST(ApiDiskCommands, TheCheckReadsWhatIsNotKnown) {
  DiskImage disk(40 * 2048);
  disk.sfdisk(withLogical);
  const Recovery recovery(disk.path());
  lu_api_set(Do::selectDisk, firstDisk);
  // Cancels the check at its first sign of progress, so it answers 0.
  Engine::setProgressHook(
      [](std::uint32_t, std::uint8_t, std::uint32_t, std::uint32_t) { lu_api_set(Do::requestCancel, 1); });
  EXPECT_EQ(lu_api_set(Do::checkDisk, 0), 0u);
  Engine::setProgressHook(nullptr);
  // The request ended with the check it interrupted. Without the hook the second one runs through
  // and answers 1, and the volumes are known from then on.
  EXPECT_EQ(lu_api_set(Do::checkDisk, 0), 1u) << "it wasn't meant for this one";
  EXPECT_EQ(lu_api_get(Ask::volumesAreKnown), 1u);
}

TEST(ApiDiskCommands, MountedPartitionsAreNotDeleted) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(40 << 20, "label: dos\\n2048,20480,83\\n22528,20480,83\\n");
  runTool("mkfs.ext4 -q " + device.partition(2));
  const TemporaryFolder folder;
  runTool("mount -t ext4 " + device.partition(2) + " " + folder.path());
  {
    const Recovery recovery(device.path());
    // Partition 2 is mounted and can't be locked, so the step is refused when it is queued. The
    // commit after it must leave the entries in the table.
    EXPECT_EQ(queue(Do::cleanDisk, 0).code(), EngineError::volumeNotLocked);
    Recovery::commit();
    EXPECT_NE(outputOf("sfdisk -d " + device.path() + " | grep start="), "");
  }
  runTool("umount " + folder.path());
  // A new engine, opened after the partition was unmounted. The first one was closed at the end of
  // the block.
  const Recovery recovery(device.path());
  EXPECT_EQ(queue(Do::cleanDisk, 0).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(outputOf("sfdisk -d " + device.path() + " | grep start="), "");
  // Cuts "/dev/" off the path. The kernel, too, must have dropped the partitions, not just the
  // table on the disk.
  EXPECT_EQ(outputOf("grep " + device.path().substr(5) + "p /proc/partitions"), "");
}
