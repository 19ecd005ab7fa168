// The partitioning core over the engine's disks: through core_tool, and where that has no command, called directly.
#include <gmock/gmock.h>

#include "api_support.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/bridge/core_computer.h"
#include "engine/bridge/format_volume.h"
#include "engine/model/model.h"
#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/errors.h"
#include "resizer/fs_type.h"
#include "support/disk_group.h"
#include "support/loop_device.h"

using namespace Fdisk;
using testing::HasSubstr;
using Listed = std::vector<ListedPartition>;

namespace {

// The GPT type of Linux file systems, in lower case because the tool's output is compared as text.
const std::string linuxData = "0fc63daf-8483-4772-8e79-3d69d8477de4";

/// What it prints, and its exit code as a last line.
std::string tool(const std::string& disks, const std::string& commands, const std::string& faults = {}) {
  // The commands pass through printf in single quotes, so they can't contain a quote, and a
  // percent sign would be taken as a format. The exit code is that of the tool, the last command
  // of the pipe. The tests expect 0 if all went well, 1 after an error and 2 for input that it
  // doesn't understand.
  return outputOf("(printf '" + commands + "' | SALVADEX_DISKS=" + disks + " SALVADEX_FAULTS='" + faults +
                  "' " CORE_TOOL " 2>/dev/null; echo $?)");
}

Computer& refreshedCore() {
  Computer& core = *getLocalComputer()->coreComputer();
  // The core has its own view of the disks, so it is brought up to date before each use.
  core.refresh();
  return core;
}

Common::Error createVolume(std::uint64_t start, std::uint64_t size, std::optional<std::uint32_t> fileSystem) {
  Computer& core = refreshedCore();
  Parameters parameters = parametersFor(core);
  // Takes the first entry of the head layer and the first disk, so there has to be at least one of
  // each.
  parameters.set(Keys::portionId, core.psManager().getHeadLayer().begin()->first);
  parameters.set(Keys::diskId, core.diskIds().front());
  parameters.set(Keys::start, start);
  parameters.set(Keys::size, size);
  parameters.set(Keys::partitionType, Common::Guid{1});
  // Without a file system the key is left out, and the choice is the core's.
  if (fileSystem) parameters.set(Keys::fs, *fileSystem);
  return resultOf([&] { std::ignore = findStage(getStageRegistry(), core.stageId()).Create(parameters); });
}

}  // namespace

TEST(CoreTool, LabelsPartitionsAndClearsDisks) {
  DiskImage first(100000), second(100000), blank(1000);
  const std::string disks = first.path() + ":" + second.path() + ":" + blank.path();
  // A logical partition has its own table sector where it was asked for, its data from the next
  // track of 63 sectors on, and the end that was asked for. 4095 is 65 tracks, so the data begins
  // at 4158 and 5000 sectors become 4937. After 10000 the next track begins at 10017, which leaves
  // 4983.
  EXPECT_EQ(tool(disks,
                 "label 1 mbr\nlabel 2 gpt\nmkpart 1 2048 1000 07\nmkpart 1 4095 5000 83 logical\n"
                 "mkpart 1 10000 5000 82 logical\nmkpart 2 100 900 " +
                     linuxData + "\n"),
            "ok\nok\npart 1 2048 1000 07\nok\npart 1 4158 4937 83\nok\npart 1 10017 4983 82\nok\n"
            "part 2 100 900 " +
                linuxData + "\nok\n0\n");
  // Once the first logical partition is gone, the extended one begins at 10000, with the table
  // sector of the other. That one now ends at 40017, and the free space behind it begins with the
  // next track, at 40068.
  EXPECT_EQ(tool(disks, "rmpart 1 4158\nresize 1 10017 30000\nresize 2 100 1\nrmpart 1 2048\nlist\n"),
            "ok\nok\nok\nok\ndisk 1 mbr basic\ndisk 2 gpt basic\ndisk 3 none basic\n"
            "free 1 63 9937\npart 1 10017 30000 82\nfree 1 40068 56322\n"
            "free 2 34 66\npart 2 100 1 " +
                linuxData + "\nfree 2 101 99866\nok\n0\n");
  // The extended partition has grown along with the logical one: 10000 + 30017 and 10017 + 30000
  // are both 40017.
  EXPECT_EQ(listPartitions(first), (Listed{{2, 10000, 30017}, {5, 10017, 30000}}));
  EXPECT_EQ(complaintsAbout(first), "");
  EXPECT_THAT(outputOf("sgdisk -v " + second.path()), HasSubstr("No problems found"));

  // The fault loses what is written behind sector 0, where the GPT lies. The tool has to report
  // that instead of success, and the disk must still take a new label afterwards.
  for (const char* change : {"clear 1\n", "label 1 mbr\n"}) {
    EXPECT_EQ(tool(second.path(), change, "write at 1-99999 lost"), "error 0x10840E\n1\n") << change;
    EXPECT_EQ(tool(second.path(), "label 1 gpt\n"), "ok\n0\n");
  }
  EXPECT_EQ(tool(disks, "clear 1\nclear 2\nclear 3\n"), "ok\nok\nok\n0\n");
  // wipefs -n only lists the signatures that it finds, so no output means that none is left.
  EXPECT_EQ(outputOf("wipefs -n " + first.path() + " " + second.path()), "");
}

TEST(CoreTool, PutsNoPartitionIntoAFileSystemBehindALoaderInSectorZero) {
  // Both file systems leave the first sector to a boot loader, so the changes below don't damage
  // them.
  for (const std::string command : {"mkfs.btrfs -q -f -K -M ", "mkfs.ext4 -q "}) {
    SCOPED_TRACE(command);
    DiskImage disk(300000);
    outputOf(command + disk.path() + " 2>&1");
    std::vector<std::byte> sector = disk.sector(0);
    // With a loader's text and the closing 55 AA, the sector looks like an MBR without partitions.
    // Only the file system behind it tells that it isn't one.
    std::memcpy(&sector[384], "GRUB", 4);
    sector[510] = std::byte{0x55};
    sector[511] = std::byte{0xAA};
    disk.setSector(0, sector);
    for (const char* fault : {"", "read at 100 fails"}) {
      EXPECT_EQ(tool(disk.path(), "list\nmkpart 1 2048 1000 83\nclear 1\n", fault),
                "disk 1 none basic\nok\nerror 0x108402\nok\n1\n")
          << fault;
      // The engine has to come to the same answer as the tool.
      const Recovery engine(disk.path(), fault);
      EXPECT_EQ(getLocalComputer()->firstDisk->getLayoutStyle(), layoutRaw) << fault;
    }
    // Clearing the disk was answered with ok, but it leaves the loader's sector as it was.
    EXPECT_EQ(disk.sector(0), sector);
    EXPECT_EQ(tool(disk.path(), "label 1 mbr\nmkpart 1 2048 1000 83\nrmpart 1 2048\nmkpart 1 4096 1000 83\n"),
              "ok\npart 1 2048 1000 83\nok\nok\npart 1 4096 1000 83\nok\n0\n")
        << "the old file system is still there, but the disk was labelled since";
  }
}

TEST(CoreTool, PutsPartitionsIntoATableThatItHasEmptied) {
  DiskImage disk(300000);
  outputOf("mkfs.ext4 -q " + disk.path() + " 2>&1");
  // One run writes the label and another empties the table, so whatever tells this table from a
  // mere loader has to be found on the disk.
  EXPECT_EQ(tool(disk.path(), "label 1 mbr\nmkpart 1 2048 1000 83\n"), "ok\npart 1 2048 1000 83\nok\n0\n");
  std::vector<std::byte> sector = disk.sector(0);
  // Offset 384 lies in front of the partition entries, which begin at 446, so the table stays
  // intact.
  std::memcpy(&sector[384], "GRUB", 4);  // installed since
  disk.setSector(0, sector);
  EXPECT_EQ(tool(disk.path(), "rmpart 1 2048\nmkpart 1 4096 1000 83\n"), "ok\npart 1 4096 1000 83\nok\n0\n");
}

TEST(CoreTool, AddsAPartitionBehindTheImageOfAnInstallationStick) {
  DiskImage disk(300000);
  // Offsets are in bytes and the escapes are octal. 32768 and 34816 are the blocks 16 and 17 of
  // 2048 bytes, where ISO 9660 has its volume descriptors. At 446 the first partition entry is
  // marked active, and its size at 458 is 0x19000, or 102400 sectors. The new partition at 204800
  // lies well behind that.
  outputOf("put() { printf \"$2\" | dd of=" + disk.path() +
           " bs=1 seek=$1 conv=notrunc 2>&1; }; put 32768 '\\1CD001\\1'; put 34816 '\\377CD001\\1'; put 384 GRUB; "
           "put 446 '\\200'; put 458 '\\0\\220\\1\\0'; put 510 '\\125\\252'");
  EXPECT_EQ(tool(disk.path(), "mkpart 1 204800 1000 83\n"), "part 1 204800 1000 83\nok\n0\n");
}

TEST(CoreTool, TurnsADynamicDiskWithTheMarkOfARaidOverItsEntriesBack) {
  DiskImage disk(300000);
  EXPECT_EQ(tool(disk.path(), "label 1 gpt\nconvert 1\ncommit\n"), "ok\nok\nok\n0\n");
  std::array<std::uint32_t, 128> superblock{0xA92B4EFC, 1};
  superblock[16] = superblock[48] = 1'500'000'000;  // made and last used in 2017
  superblock[36] = 8;                               // its own sector
  // The entries of a GPT usually take the sectors 2 to 33, four to a sector, so this overwrites
  // four of them. Turning the disk back has to leave a table that sgdisk accepts all the same.
  disk.setSector(8, std::as_bytes(std::span(superblock)));
  EXPECT_THAT(tool(disk.path(), "list\nbasic 1\nlist\nmkpart 1 80000 1000 " + linuxData + "\n"),
              testing::AllOf(testing::StartsWith("disk 1 gpt dynamic\n"), HasSubstr("\nok\nok\ndisk 1 gpt basic\n"),
                             testing::EndsWith("\nok\n0\n")));
  EXPECT_THAT(outputOf("sgdisk -v " + disk.path()), HasSubstr("No problems found"));
}

TEST(CoreTool, DeletesNoVolumeWhoseGuidAnotherHas) {
  DynamicDisks disks;
  disks.add(false, 100000);
  const Ldm::LdmDisk disk = disks.makeGroup().disks.front();
  const std::string created = tool(disks.image(1).path(), "create simple 100 1\n");
  ASSERT_THAT(created, testing::StartsWith("volume "));
  // The copy holds the same volume under the same GUID, so with both disks present the GUID no
  // longer says which one is meant.
  disks.addCopy(disks.image(1).path(), disks.image(1).lastSector() + 1);
  changeHost(disks.image(2), disk);
  const std::string both = disks.image(1).path() + ':' + disks.image(2).path(), guid = created.substr(7, 36);
  for (const char* command : {"delete ", "remove "}) EXPECT_EQ(tool(both, command + guid + "\n"), "2\n") << command;
  // With one disk alone the GUID is unambiguous again. That this succeeds also shows that the
  // refused commands left the volume there.
  EXPECT_EQ(tool(disks.image(1).path(), "delete " + guid + "\n"), "ok\n0\n");
}

TEST(CoreTool, GoesOnAfterAnErrorButNotAfterNonsense) {
  DiskImage disk(100000);
  disk.sfdisk("2048,1000");
  const Listed before = listPartitions(disk);
  // In turn: an overlap with the partition at 2048 to 3047, a partition and a disk that don't
  // exist, and a GUID as a type on an MBR disk. Each gets its own error, and the commands behind
  // it still run.
  EXPECT_EQ(tool(disk.path(), "mkpart 1 3000 100 83\nrmpart 1 5\nclear 2\nmkpart 1 9000 9 " + linuxData + "\ncommit\n"),
            "error 0x100401\nerror 0x101C09\nerror 0x101C06\nerror 0x10840B\nok\n1\n");
  // A command that can't be understood ends the run at once. If the valid one behind it were
  // carried out, the comparison with the earlier partitions below would fail.
  EXPECT_EQ(tool(disk.path(), "clear one\nclear 1\n"), "2\n");
  EXPECT_EQ(outputOf("(env -u SALVADEX_DISKS " CORE_TOOL " 2>/dev/null </dev/null; echo $?)"), "2\n");
  EXPECT_EQ(tool(disk.path(), "rmpart 1 2048\n", "write 1- fails"), "error 0x100401\n1\n");
  // A lost write differs from a failed one in that nothing reports it, so the tool has to find out
  // by itself that the disk hasn't changed.
  for (const char* change : {"mkpart 1 9000 100 83\n", "resize 1 2048 900\n", "rmpart 1 2048\n"}) {
    EXPECT_EQ(tool(disk.path(), change, "write 1- lost"), "error 0x100401\n1\n") << change;
  }
  EXPECT_EQ(tool(disk.path(), "label 1 mbr\n", "read 1- fails"), "error 0x101C09\n1\n");
  EXPECT_EQ(listPartitions(disk), before);

  disk.sfdisk("2048,1000,5");
  // Wipes the table sector at the start of the extended partition, so the logical partitions can't
  // be looked up.
  disk.setSector(2048, std::vector<std::byte>(512));
  EXPECT_EQ(tool(disk.path(), "list\n"), "disk 1 none basic\nerror 0x108402\n1\n");
}

TEST(CoreTool, LeavesAMountedPartitionAloneAndTellsTheKernelOfOthers) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(32 << 20, "2048,20000");
  outputOf("mkfs.ext4 -q " + device.partition(1));
  {
    const MountedFolder mounted(device.partition(1));
    // Linux doesn't read a whole table again while one of its partitions is in use, so the kernel
    // has to be told of the new partition alone.
    EXPECT_EQ(tool(device.path(), "rmpart 1 2048\nclear 1\nmkpart 1 30000 999 83\n"),
              "error 0x102005\nerror 0x102005\npart 1 30000 999 83\nok\n1\n");
    // Changes only the table on the disk. The kernel keeps its mounted partition, and the tool has
    // to spare those sectors although no entry names them.
    const std::string sfdisk = "sfdisk -q --force --no-reread --no-tell-kernel ";
    outputOf(sfdisk + "--delete " + device.path() + " 1");
    EXPECT_EQ(tool(device.path(), "mkpart 1 2048 999 83\n"), "error 0x100401\n1\n") << "mounted, without an entry";
    // Puts the entry back, as the removal after unmounting needs it.
    outputOf("echo 2048,20000 | " + sfdisk + "-N 1 " + device.path());
  }
  EXPECT_EQ(tool(device.path(), "rmpart 1 2048\n"), "ok\n0\n");
  // substr(5) cuts off "/dev/". The single line is the size of the partition at 30000, so the
  // kernel has dropped the other one.
  EXPECT_EQ(outputOf("cat /sys/block/" + device.path().substr(5) + "/*p*/size"), "999\n");
}

TEST(CoreBridge, ACreatedVolumeIsFormattedOrNotMadeAtAll) {
  DiskImage disk(100000);
  disk.sfdisk("label: gpt");
  const Recovery engine(disk.path());
  EXPECT_FALSE(getLocalComputer()->hasCoreComputer());

  // Neither attempt may leave an entry in the table: the list below has to be empty although a
  // partition was asked for twice.
  EXPECT_TRUE(createVolume(2048, 20000, resizer::FSType::xfs).failed());
  EXPECT_TRUE(createVolume(2048, 3, resizer::FSType::linuxSwap).failed());
  EXPECT_EQ(listPartitions(disk), Listed());
  EXPECT_TRUE(createVolume(2048, 20000, resizer::FSType::linuxSwap).ok());
  // blkid takes the offset in bytes: 2048 * 512 is 1048576, and for the next volume 40960 * 512 is
  // 20971520.
  EXPECT_EQ(outputOf("blkid -p -s TYPE -o value -O 1048576 " + disk.path()), "swap\n");
  EXPECT_GE(Recovery::freeAreas().back().first, 22048u) << "the engine has read the table, too";
  EXPECT_TRUE(createVolume(40960, 40000, std::nullopt).ok());
  EXPECT_EQ(outputOf("blkid -p -s VERSION -o value -O 20971520 " + disk.path()), "FAT16\n");
}

TEST(CoreBridge, TheGroupOfDynamicDisksIsReadWhenSomebodyAsksForIt) {
  DiskImage disk(100000);
  EXPECT_EQ(tool(disk.path(), "label 1 mbr\nconvert 1\ncommit\n"), "ok\nok\nok\n0\n");
  const Recovery engine(disk.path());
  // A dynamic disk alone doesn't bring up the core. The queries below have to get their answers
  // nevertheless.
  EXPECT_FALSE(getLocalComputer()->hasCoreComputer());
  const auto* name = reinterpret_cast<const char*>(lu_api_get(EngineQuery::diskGroupName));
  const auto* guid = reinterpret_cast<const Common::Guid*>(lu_api_get(EngineQuery::diskGroupGuid));
  ASSERT_TRUE(name && guid);
  std::string text = guid->toString();
  std::ranges::transform(text, text.begin(), [](unsigned char digit) { return std::tolower(digit); });
  EXPECT_THAT(outputOf("ldmtool -d " + disk.path() + " show diskgroup " + text), HasSubstr(name));
}

TEST(CoreBridge, ADynamicGptDiskStillShowsItsOtherPartitions) {
  DiskImage disk(200000);
  const std::string system = "C12A7328-F81F-11D2-BA4B-00A0C93EC93B";
  disk.sfdisk("label: gpt\nstart=70000, size=5000, type=" + system + "\nstart=80000, size=9000");
  ASSERT_EQ(tool(disk.path(), "convert 1\ncommit\n"), "ok\nok\n0\n");
  const Recovery engine(disk.path(), {}, engineStartsWithCore);
  // The disk is both dynamic and GPT: 0x42 is the MBR type of dynamic disks, 0xEE that of the
  // entry that protects a GPT.
  EXPECT_EQ(getLocalComputer()->firstDisk->getCoveringType(), 0x42u);
  EXPECT_EQ(getLocalComputer()->firstDisk->getBaseType(), 0xEEu);
  std::map<std::uint64_t, std::string> shown;  // by their first sectors, with the types of partitions
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (!item->getDisk()->isDynamicVolumeDisk() || !item->isPartition()) continue;
    BackupPartitionDescription description;
    item->describe(description);
    // Only a partition that isn't a volume is listed with its type. The map sorts by first sector,
    // so the order in which the engine goes through them doesn't matter.
    const bool isVolume = description.volume.flags & resizer::PartitionDescriptor::describesVolume;
    shown[item->getExtents().front().first] = isVolume ? "volume" : description.volume.typeGuid.toString();
  }
  EXPECT_THAT(shown,
              testing::ElementsAre(testing::Pair(70000, testing::StrCaseEq(system)), testing::Pair(80000, "volume")));
}

TEST(CoreBridge, AConversionHandsTheDisksPartitionsToTheDriverUnderLock) {
  // Static because a local class can't use the automatic variables of the function around it.
  static std::uint32_t answer;
  struct Converter : DiskGroupDriver {
    const PortionMap& GetLayer() const override { return layer; }
    const Location* GetLocation() override { return &nowhere; }
    DiskGroups GetDiskGroups() override { return {}; }
    Common::Error ProcessDisks(const PortionMap&, const PortionMap& below) override {
      // Passes on what lies below as its own layer, so the partitions don't vanish behind this
      // driver.
      layer = below;
      return {};
    }
    Common::Error ConvertDisks(PSDriverFactory*, const DiskMap&, const PortionMap& portions,
                               const Parameters& parameters) override {
      // The two disks have three partitions between them, so a count of two means that only those
      // of the disk to convert are handed over.
      EXPECT_EQ(std::ranges::count_if(portions, [](const auto& entry) { return !entry.second.freeSpace; }), 2);
      EXPECT_EQ(parameters.get(Keys::groupGuid), Common::Guid{7});
      EXPECT_TRUE(getLocalComputer()->firstDisk->isLockHeld);
      return coreError(answer);
    }
    Created CreatePortion(const Parameters&) override { return {}; }
    Common::Error DeletePortion(const Parameters&) override { return {}; }
    Common::Error ChangePortion(const Parameters&) override { return {}; }
    Common::Error Commit() override { return {}; }

    // GetLocation() gives out a pointer to this, so it is a member and lives as long as the
    // driver.
    struct : Location {
      PortionMap getStoreDisks() const override { return {}; }
      Sectors getStoreSectors() const override { return {}; }
    } nowhere;
    PortionMap layer;
  };
  DiskImage disk(100000), other(100000);
  disk.sfdisk("2048,100\n4096,100");
  other.sfdisk("2048,100");
  const Recovery engine(disk.path() + ":" + other.path());
  // Has to be set before the conversion, so that the core makes its driver for dynamic disks here.
  refreshedCore().driverFactory().makers[Scheme::ldm] = [] { return std::make_unique<Converter>(); };
  // An error of the driver comes back unchanged, the lock is released and no restart is asked for.
  answer = ErrorCode::badArgument;
  EXPECT_EQ(convertToDynamic(*getLocalComputer()->firstDisk, Common::Guid{7}).code(), ErrorCode::badArgument);
  EXPECT_FALSE(getLocalComputer()->firstDisk->isLockHeld);
  EXPECT_FALSE(getLocalComputer()->restartRequired);

  answer = ErrorCode::windowsNeedsRestart;  // the disk is converted, but the system doesn't show it yet
  // The driver's code becomes a success for the caller, and only restartRequired still tells of
  // it.
  EXPECT_EQ(convertToDynamic(*getLocalComputer()->firstDisk, Common::Guid{7}).code(), 0u);
  EXPECT_TRUE(getLocalComputer()->restartRequired);
}
