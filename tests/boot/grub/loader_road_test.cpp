// What a recovery does to GRUB, what it leaves alone, and what it tells. tests/app/linux has the machines that start.
#include "boot/grub/grub2/core_image.h"
#include "boot/grub/linux_disk.h"
#include "engine/marked_partitions.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::StartsWith;

// Builds small disks with real file systems and GRUB images, takes partitions away, lets a
// recovery run and compares both its report and the bytes on the disk. What GRUB knows of its
// system is the partition number in the prefix of its core image, so most cases set up a number
// that is right, has shifted or belongs to another system. A recovery may then rewrite the image,
// leave it alone or tell of a trouble, and installedPrefix reads back which number won. Partitions
// are filled and looked up by their numbers in the first table, even after a deletion has shifted
// the later ones.
std::string prefixOf(unsigned number) { return "(,msdos" + std::to_string(number) + ")/boot/grub"; }

/// Of a Linux that was installed while its root had that number.
Files systemFiles(unsigned number, const std::string& name = "Debian") {
  // The first argument of rootFiles is the fstab, empty here, and the name is what the outcome
  // calls the system. The copy of core.img keeps the number from the installation, so a test can
  // let it differ from the image that is installed.
  return rootFiles("", name) +
         Files{{"boot/grub/grub.cfg", ""}, {"boot/grub/i386-pc/core.img", makeGrub2Image("i386-pc", prefixOf(number))}};
}

// Follows the boot sector of one disk to the core image, which may lie on another one, and returns
// the prefix found there. Two disks are needed when the system has moved but the machine still
// starts from the old disk.
std::string installedPrefix(LinuxDisk& disk, LinuxDisk& holdsImage) {
  const std::vector<std::byte> first = disk.sector(0);
  MadeWorkspace views;
  const auto image = kel::EmbeddedCoreImage::readFromDisk({reinterpret_cast<const char*>(first.data()), first.size()},
                                                          views.add()->add(holdsImage));
  return kel::readBootInformation(image)->prefix();
}
std::string installedPrefix(LinuxDisk& disk) { return installedPrefix(disk, disk); }

/// GRUB knows the second of three logical partitions as 5, for the first was lost before it was installed.
struct ShiftingDisk : LinuxDisk {
  // Partition 1 is the extended one, so the logical ones are 5, 6 and 7. The root is 6 in this
  // table, yet its files and the image say 5.
  explicit ShiftingDisk(const Files& files = systemFiles(5)) : LinuxDisk("label: dos\n,,E\n,8M,L\n,8M,L\n,8M,L\n") {
    fillExt(5, "/data");
    fillExt(6, "/", files);
    putGrub2(*this, makeGrub2Image("i386-pc", prefixOf(5)));
    // Logical partitions are numbered without gaps: with 5 gone, the former 6 becomes 5 and the
    // prefix is right. Once a recovery brings the first one back, the root is 6 again and the
    // prefix would lead to /data.
    deletePartitions("5");
  }
};

// The recovery itself must succeed, change no loader and tell of exactly one trouble, which holds
// both the reason and the hint at an installation medium.
void expectTrouble(const RecoveryOutcome& outcome, const std::string& reason) {
  EXPECT_TRUE(outcome.error.ok());
  EXPECT_THAT(RecoveryOutcome::lines(outcome.changes), IsEmpty());
  EXPECT_THAT(RecoveryOutcome::lines(outcome.troubles),
              ElementsAre(testing::AllOf(HasSubstr(reason), HasSubstr("installation medium"))));
}

TEST(LoaderRoad, APrimaryPartitionGetsTheSlotThatGrubKnowsAndIsActive) {
  LinuxDisk disk(
      "label: dos\n"
      "x1: size=8M\n"
      "x3: size=8M\n");
  disk.fillExt(1, "/data");
  disk.fillExt(3, "/", systemFiles(3));
  putGrub2(disk, makeGrub2Image("i386-pc", prefixOf(3)));
  disk.deletePartitions("");
  // Taken while the table is empty and compared after it has been restored, so neither digest may
  // cover the partition entries.
  const std::string before = disk.digest() + disk.digestOfGap();

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.systems, ElementsAre(u"Debian"));
  EXPECT_TRUE(outcome.changes.empty() && outcome.troubles.empty());
  // Slot 2 was empty before and must stay so. If the root moved up into it, the prefix (,msdos3)
  // would find nothing.
  EXPECT_EQ(disk.is(3).number, 3u);
  // The script sets no active flag, so this one comes from the recovery.
  EXPECT_TRUE(disk.is(3).isActive);
  EXPECT_EQ(disk.digest() + disk.digestOfGap(), before);
}

TEST(LoaderRoad, GrubFollowsItsSystemToAnotherDisk) {
  // The pairs are the old number and the new one: 2 to 2 changes just the disk, 2 to 3 the disk
  // and the number, and 1 to 2 leaves nothing behind on the old disk.
  for (const auto& [old, number] : {std::pair(2u, 2u), {2u, 3u}, {1u, 2u}}) {
    const bool leavesData = old == 2;
    LinuxDisk disk(leavesData ? "label: dos\n,4M,L\n,8M,L\n" : "label: dos\n,8M,L\n"),
        other(number == 2 ? "label: dos\n,4M,L\n" : "label: dos\n,4M,L\n,4M,L\n");
    if (leavesData) disk.fillExt(1, "/data");
    // The data partition stays where it is, so its line must come through unchanged, device name
    // included.
    const std::string data = leavesData ? "/dev/sda1 /data ext4 rw\n" : "";
    disk.fillExt(old, "/",
                 systemFiles(old) + Files{{"etc/fstab", "/dev/sda" + std::to_string(old) + " / ext4 rw\n" + data}},
                 "ext4 -O ^metadata_csum,^64bit");
    putGrub2(disk, makeGrub2Image("i386-pc", prefixOf(old)));
    const std::string uuid = disk.uuid(old);
    {
      // The engine lives in this block alone, so it is gone before the sectors are read below.
      const Recovery engine(disk.path() + ":" + other.path());
      // The root is selected by its former start and keeps its former length. An empty description
      // means that no command was refused.
      EXPECT_EQ(queueStep({{EngineCommand::selectHolderAtSector, disk.was(old).start},
                           {EngineCommand::changePartition, 0},
                           {EngineCommand::setFileSystem, 0},
                           {EngineCommand::setOperationDisk, 5},
                           {EngineCommand::setLength, disk.was(old).count}})
                    .describe(),
                u"");
      lu_api_set(EngineCommand::prepareCommit, 1);
      EXPECT_THAT(lu_api_bootRestore().troubles, IsEmpty());
    }
    constexpr std::size_t driveOfImageAt = 0x64;
    // A BIOS counts hard disks from 0x80, so 0x81 makes the boot sector of the first disk load the
    // image from the second.
    EXPECT_EQ(disk.sector(0)[driveOfImageAt], std::byte{0x81});
    EXPECT_EQ(installedPrefix(disk, other), prefixOf(number));
    MadeWorkspace views;
    const auto moved = views.add()->add(other)->findPartitionByNumber(0, number);
    // debugfs takes the offset in bytes, so a start at sector 2048 becomes 1048576. The root's
    // line now goes by UUID, since /dev/sda no longer names its disk.
    EXPECT_EQ(withoutMark(outputOf("{ debugfs -R 'cat etc/fstab' '" + other.path() +
                                   "?offset=" + std::to_string(moved->getStartSector() * 512) + "' 2>/dev/null; }")),
              "UUID=" + uuid + " / ext4 rw\n" + data);
  }
}

TEST(LoaderRoad, OnlyGrubKnowsThatAWipedDiskHadAGpt) {
  // The long type is that of a BIOS boot partition. It begins at sector 2048, where the image is
  // put below.
  LinuxDisk disk("label: gpt\n,1M,21686148-6449-6E6F-744E-656564454649\n,8M,L\n");
  disk.fillExt(2, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", ""}});
  disk.wipeTables();
  // Written after the wipe, so the image outlives the tables. Its prefix (,gpt2) is then what
  // still speaks of a GPT.
  putGrub2(disk, makeGrub2Image("i386-pc", "(,gpt2)/boot/grub"), 2048);
  std::vector<std::byte> first = disk.sector(0);
  // Without the signature 55 AA the first sector doesn't pass for an MBR with an empty table,
  // while the boot code in front of it stays.
  first[510] = first[511] = std::byte{0};
  disk.setSector(0, first);

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_TRUE(outcome.changes.empty() && outcome.troubles.empty());
  EXPECT_THAT(RecoveryOutcome::lines(outcome.notes), ElementsAre(HasSubstr("begins at sector 2048")));
  EXPECT_THAT(disk.table(), StartsWith("label: gpt"));
  EXPECT_EQ(disk.is(2).number, 2u);
}

TEST(LoaderRoad, GrubStaysWithItsOwnSystemWhenAnotherLinuxTakesItsNumber) {
  // The installed prefix says 5 in each case. After the recovery the other Linux is 5 and Debian
  // is 6, so the expected result is 6 if GRUB is Debian's and 5 if it is the other's.
  const struct {
    const char* what;
    unsigned known, knownByOther;  // when each was installed
    const char* othersModules;
    unsigned followed;
    bool hasRedundancy = true;  // as its installer leaves it
    bool isInOther = false;     // where no room outside the partitions was found
  } cases[] = {{"each has its own number", 5, 7, "", 6},
               {"installed after the other was lost", 5, 5, "", 6},
               {"which had followed a recovery before", 6, 5, "btrfs", 6, false},
               {"the same, and both have the same program", 6, 5, "", 6, false},
               {"it is the other's", 6, 5, "", 5},
               {"and had followed that one before", 7, 6, "", 5, false},
               {"and lies among that one's files", 6, 5, "", 5, false, true}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    ShiftingDisk disk(systemFiles(each.known));
    Files other = systemFiles(each.knownByOther, "Other");
    other["boot/grub/i386-pc/core.img"] = makeGrub2Image("i386-pc", prefixOf(each.knownByOther), each.othersModules);
    // Replaces the lost /data by a second Linux, so the recovery brings back a system that takes
    // number 5.
    disk.fillExt(5, "/", other);
    constexpr unsigned freeSectors = 1024, redundancyAt = 16;
    // Either right behind the boot sector or in the last 1024 sectors of the other's partition,
    // which is 512 KiB before its end.
    const auto first =
        static_cast<std::uint32_t>(each.isInOther ? disk.was(5).start + disk.was(5).count - freeSectors : 1);
    putGrub2(disk, makeGrub2Image("i386-pc", prefixOf(5)), first);
    std::vector<std::byte> header = disk.sector(first + 1);
    // The byte at 16 in the second sector of the image becomes 1 or 0. In the cases, 0 goes with
    // an image that an earlier recovery rewrote or that lies inside a partition.
    header[redundancyAt] = std::byte{each.hasRedundancy};
    disk.setSector(first + 1, header);
    // Taken after the image is in place, so in the last case it covers the image as well, which
    // must not change there.
    const std::string partitions = disk.digest();

    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(
        RecoveryOutcome::lines(outcome.changes),
        testing::Conditional(each.followed == 6, ElementsAre(StartsWith("Debian: the boot loader on")), IsEmpty()));
    EXPECT_THAT(outcome.troubles, IsEmpty());
    // Also checked where no change is told, for a silent rewrite would be as wrong as a missing
    // one.
    EXPECT_EQ(installedPrefix(disk), prefixOf(each.followed));
    EXPECT_EQ(disk.digest(), partitions);
  }
}

TEST(LoaderRoad, GrubFollowsARootOnAnExtThatOnlyItCanRead) {
  ShiftingDisk disk;
  // With this feature the engine can't read the files, neither the system's name nor its copy of
  // the image. That is why the change below is told of a "Linux" and not of "Debian".
  disk.fillExt(6, "/", systemFiles(5), "ext4 -O encrypt");
  const std::string partitions = disk.digest();

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(RecoveryOutcome::lines(outcome.changes), ElementsAre(StartsWith("Linux: the boot loader on")));
  EXPECT_EQ(installedPrefix(disk), prefixOf(6));
  EXPECT_EQ(disk.digest(), partitions);
}

TEST(LoaderRoad, GrubIsNotGivenToAnotherLinuxWhileItsOwnIsStillLost) {
  LinuxDisk disk("label: dos\n,8M,L\n,8M,L\n");
  disk.fillExt(1, "/", systemFiles(1, "Other"));
  disk.fillExt(2, "/", systemFiles(2));
  putGrub2(disk, makeGrub2Image("i386-pc", prefixOf(2)));
  disk.deletePartitions("");

  // The option leftOut takes the first sectors of partitions that stay lost. Here Debian's stays
  // lost, so the other Linux is the only one restored, and GRUB must not be turned from 2 to 1 for
  // its sake.
  expectTrouble(recover({&disk}, {.leftOut = {disk.was(2).start}}),
                "Other: Its boot loader looks for its files in another");
  EXPECT_EQ(installedPrefix(disk), prefixOf(2));
}

TEST(LoaderRoad, NorToAVolumeThatOnlyItCanReadAndItFollowsOnceItsOwnIsBack) {
  constexpr std::uint64_t firstDisk = 3;  // as the engine counts
  ShiftingDisk disk;
  disk.fillExt(7, "/srv", {}, "ext4 -O encrypt");
  // The numbers here are those of the present table, in which 5 is the former 6, the root. Now
  // both the first partition and the root are lost.
  disk.deletePartitions("5");
  const std::uint64_t root = disk.was(6).start;

  // The root is left out but named among the volumes that were, so the unreadable /srv must not be
  // taken for the system that GRUB looks for.
  expectTrouble(recover({&disk}, {.leftOut = {root}, .leftOutVolumes = {{disk.uuid(6), "", firstDisk, root}}}),
                "Restore the other partitions");
  EXPECT_EQ(installedPrefix(disk), prefixOf(5));
  // The second run leaves nothing out and starts from what the first one has written. With the
  // root back as 6, GRUB follows.
  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  EXPECT_EQ(installedPrefix(disk), prefixOf(6));
}

TEST(LoaderRoad, WhatIsLeftOfAGrubOnADiskOfDataIsNobodysConcern) {
  // The root holds no Linux, just a photo. The image still says 5, but no system needs it, so the
  // recovery neither mends it nor complains.
  ShiftingDisk disk(Files{{"photo", ""}});
  const std::string before = disk.digestOfGap();
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_TRUE(outcome.systems.empty() && outcome.changes.empty() && outcome.troubles.empty());
  EXPECT_EQ(disk.digestOfGap(), before);
}

TEST(LoaderRoad, AnErasedBootSectorOrImageIsATrouble) {
  // The boot sector, the first sector of the image and one further inside. Each of them alone
  // keeps the system from starting.
  for (const unsigned sector : {0, 1, 20}) {
    LinuxDisk disk("label: dos\n,8M,L\n");
    disk.fillExt(1, "/", systemFiles(1));
    putGrub2(disk, makeGrub2Image("i386-pc", prefixOf(1)));
    disk.deletePartitions("1");
    disk.setSector(sector, std::vector<std::byte>(512));
    const std::string before = disk.digestOfGap();

    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(outcome.systems, IsEmpty()) << "the summary promises that it starts";
    expectTrouble(outcome, "Debian: Its boot loader was erased.");
    EXPECT_EQ(disk.digestOfGap(), before);
  }
}

/// Right in front of the first partition, else behind one, the installer gets room that is nobody's.
TEST(LoaderRoad, OnAGptTheLoaderOfABiosNeedsAPartitionFirstAndTheUserIsToldHowToMakeIt) {
  constexpr std::uint64_t somebodys = 100;  // an old loader, or a volume that no search has met
  // Each case gives the old partition, the new empty table and the room to be advised. 8 MiB are
  // 16384 sectors and the room behind a partition is 2048: 2048 + 16384 = 18432, up to 20479, and
  // 4096 + 16384 = 20480, up to 22527. In the first case the room reaches from 34 to right before
  // 2048.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"2048,8M", "label: gpt\nfirst-lba: 34\n", "34:2047"},
      {"2048,8M", "label: gpt\nfirst-lba: 2048\n", "18432:20479"},
      {"4096,8M", "label: gpt\nfirst-lba: 34\n", "20480:22527"}};
  for (const auto& [partition, table, room] : cases) {
    LinuxDisk disk("label: dos\n" + std::string(partition));
    disk.fillExt(1, "/", systemFiles(1));
    // Puts an empty GPT over the DOS table, so the root has to be found again by its contents.
    disk.sfdisk(table);
    disk.setSector(somebodys, std::vector<std::byte>(512, std::byte{1}));
    const RecoveryOutcome outcome = recover({&disk});
    // The root is restored, but no loader starts it yet, so it is listed under stoppedByGpt and
    // not among the systems.
    EXPECT_THAT(outcome.systems, IsEmpty());
    EXPECT_THAT(outcome.stoppedByGpt, ElementsAre(u"Debian"));
    EXPECT_NE(outcome.diskWithEmptyGpt, u"");
    ASSERT_EQ(outcome.troubles.size(), 1u);
    const std::string advice = Common::toUtf8(outcome.troubles[0].text);
    EXPECT_THAT(advice, HasSubstr(room));
    // The command is cut out of the text up to the end of its line and run as it stands, so the
    // advice has to be a complete command with the right disk. If it is missing, substr throws and
    // the test fails.
    const std::size_t command = advice.find("sgdisk ");
    runTool(advice.substr(command, advice.find('\n', command) - command));
    // EF02 is the code that sgdisk shows for a BIOS boot partition.
    EXPECT_THAT(runTool("sgdisk -p " + disk.path()), HasSubstr("EF02"));
    EXPECT_THAT(runTool("sgdisk -v " + disk.path()), HasSubstr("No problems found"));
  }
}

TEST(LoaderRoad, AnotherDisksMenuStartsOnlyWhatItNames) {
  const std::string own = "11111111-2222-3333-4444-555555555555";
  // The number is that of the troubles expected. The first menu names a root that isn't the
  // restored one, so nothing starts that system. The others reach it by its UUID or by handing
  // over to its own menu.
  const std::pair<std::string, std::size_t> cases[] = {{linuxMenu("", "/dev/mapper/vg-root"), 1},
                                                       {linuxMenu("", "UUID=" + own), 0},
                                                       {"source (hd1,1)/boot/grub/grub.cfg\n", 0}};
  for (const auto& [menu, troubles] : cases) {
    LinuxDisk disk("label: dos\n,8M,L\n"), other("label: dos\n,8M,L\n");
    disk.fillExt(1, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", ""}}, "ext4 -U " + own);
    disk.deletePartitions("1");
    other.fillExt(1, "/boot", {{"grub/grub.cfg", menu}});
    // Only the second disk gets a loader, so the restored system depends on what this one's menu
    // names.
    putGrub2(other, makeGrub2Image("i386-pc", "(,msdos1)/grub"));

    EXPECT_EQ(recover({&disk, &other}).troubles.size(), troubles) << menu;
  }
}

TEST(LoaderRoad, ALoaderThatAReservedPartitionKeepsOffIsNotTakenForErased) {
  LinuxDisk disk("label: gpt\n,20M,U\n,8M,L\n,8M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n");
  disk.fillFat(1, {{"EFI/debian/grubx64.efi", ""}});
  disk.fillExt(2, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", ""}});
  disk.fillNtfs(3, windowsFiles(disk.was(3)));
  disk.wipeTables();
  // The reserved partition covers the sectors 34 to 34 + 32734 - 1 = 32767, and the old EFI
  // partition lay from 2048 on, so the two overlap.
  disk.sfdisk("label: gpt\nfirst-lba: 34\nstart=34,size=32734,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE");

  const RecoveryOutcome outcome = recover({&disk}, {.leftOut = {disk.was(1).start}});
  const std::string reason =
      "Its EFI partition isn't restored, because a reserved partition lies over it. Delete the "
      "reserved one, then search again.";
  // The same reason is a trouble for Debian but merely a note for Windows.
  EXPECT_THAT(RecoveryOutcome::lines(outcome.troubles), ElementsAre("Debian: " + reason));
  EXPECT_THAT(RecoveryOutcome::lines(outcome.notes), ElementsAre("Windows: " + reason));
}

TEST(LoaderRoad, NoLoaderIsMissedByABackupOrBesideAnotherLoader) {
  const std::string own = "11111111-2222-3333-4444-555555555555", other = "99999999-2222-3333-4444-555555555555";
  // A menu that names its own root needs a loader, so its absence is a trouble. A menu that names
  // another root marks a backup, and with other boot code in the first sector the system may start
  // through that.
  const std::tuple<std::string, std::string_view, std::size_t> cases[] = {
      {own, "", 1}, {other, "", 0}, {own, "\xFA\xEB\x21\x01\xB4\x01LILO", 0}};
  for (const auto& [named, code, troubles] : cases) {
    LinuxDisk disk("label: dos\n,8M,L\n");
    const std::string menu = linuxMenu("", "UUID=" + named);
    disk.fillExt(1, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", menu}}, "ext4 -U " + own);
    disk.deletePartitions("1");
    std::vector<std::byte> first = disk.sector(0);
    // Overwrites just as many bytes as the code has, so the table behind them stays and an empty
    // code changes nothing. The code holds no zero byte, which would end the view early.
    std::ranges::copy(std::as_bytes(std::span(code)), first.begin());
    disk.setSector(0, first);

    EXPECT_EQ(recover({&disk}).troubles.size(), troubles) << named << ' ' << code.size();
  }
}

TEST(LoaderRoad, GrubFollowsASystemWhoseCopyOfItIsGone) {
  Files files = systemFiles(5);
  // Without a copy among the files there is nothing to compare the installed image with, yet GRUB
  // must still go from 5 to 6.
  files.erase("boot/grub/i386-pc/core.img");
  ShiftingDisk disk(files);
  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  EXPECT_EQ(installedPrefix(disk), prefixOf(6));
}

TEST(LoaderRoad, ALoaderThatCantBeMendedIsATrouble) {
  ShiftingDisk failing;
  // The image begins at sector 1, so rewriting it runs into the fault. The run itself still counts
  // as successful, and the old prefix stays readable.
  expectTrouble(recover({&failing}, {.faults = "write at 1-100 fails"}), "couldn't be corrected");
  EXPECT_EQ(installedPrefix(failing), prefixOf(5));
}

TEST(LoaderRoad, TheLoaderOfASystemThatIsRunningFollowsToo) {
  SKIP_WITHOUT_LOOP_DEVICES();
  ShiftingDisk disk;
  const LoopDevice device((disk.lastSector() + 1) * 512);
  // conv=fsync makes dd wait until the data is on the device, before the kernel reads the table
  // from it.
  runTool("dd status=none bs=1M conv=fsync if=" + disk.path() + " of=" + device.path());
  device.readTable();
  // Mounted as 5, the number that the root has while the first partition is lost.
  const MountedFolder root(device.partition(5));

  const RecoveryOutcome outcome = recover({&disk}, {.device = device.path()});
  EXPECT_THAT(RecoveryOutcome::lines(outcome.changes), ElementsAre(StartsWith("Debian: the boot loader on")));
  // Direct reading goes past the cache. The first 1 MiB holds the boot sector and the image, and
  // notrunc keeps the rest of the file.
  runTool("dd status=none bs=1M count=1 iflag=direct conv=notrunc if=" + device.path() + " of=" + disk.path());
  EXPECT_EQ(installedPrefix(disk), prefixOf(6));
}

/// GRUB for UEFI knows the root as partition 2, which another one is now.
struct TakenNumberDisk : LinuxDisk {
  TakenNumberDisk(const std::string& image, const std::string& fstab) : LinuxDisk("label: gpt\n,8M,U\n,8M,L\n") {
    fillFat(1, {{"EFI/debian/grubx64.efi", image}});
    fillExt(2, "/", rootFiles(fstab) + Files{{"boot/grub/grub.cfg", ""}});
    deletePartitions("2");
    // The old root ends at about 17 MiB, so a new partition 2 at 40 MiB takes its number but none
    // of its sectors.
    runTool("sgdisk -n 2:40M:+4M " + path());
  }
};

TEST(LoaderRoad, ASignedLoaderThatMissesItsPartitionStaysAndIsATrouble) {
  // The size in the PE directory of certificates: the PE header at 128, 4 bytes of signature and
  // 20 of file header give 152, the directories follow 112 later at 264, the fifth one at 264 + 4
  // * 8 = 296, and its size 4 bytes behind.
  constexpr std::size_t sizeOfCertificatesAt = 300;
  std::string image = makeGrub2Image("x86_64-efi", "(,gpt2)/boot/grub");
  // Any size but zero says that certificates follow, so changing the file would break the
  // signature.
  image[sizeOfCertificatesAt] = 8;
  TakenNumberDisk disk(image, "");
  const std::string before = disk.digest();

  expectTrouble(recover({&disk}), "It is signed");
  EXPECT_EQ(disk.digest(), before);
}

TEST(LoaderRoad, ALoaderInAFileStaysWhileItsSystemSleepsOnAnotherDisk) {
  for (const bool sleeps : {false, true}) {
    LinuxDisk other("label: dos\n2048,2M,S\n");
    other.fillSwap(1);
    // Linux marks a hibernated swap in the last 10 bytes of its first page: 2048 * 512 + 4096 - 10
    // = 1052662.
    if (sleeps) runTool("printf S1SUSPEND | dd status=none conv=notrunc bs=1 seek=1052662 of=" + other.path());
    // The fstab names the swap on the other disk, which is what ties that disk to this system.
    TakenNumberDisk disk(makeGrub2Image("x86_64-efi", "(,gpt2)/boot/grub"),
                         "UUID=" + other.uuid(1) + " none swap sw\n");
    const std::string before = disk.digest();

    const RecoveryOutcome outcome = recover({&disk, &other});
    // Awake, the system gets its loader file rewritten. Asleep, not a byte may change, for the
    // kernel that wakes up still trusts what it knows of the file system.
    EXPECT_EQ(disk.digest() == before, sleeps);
    EXPECT_THAT(RecoveryOutcome::lines(outcome.troubles), testing::Each(HasSubstr("hibernated")));
    // The check above also passes for an empty list, so this one makes sure that there is a
    // trouble exactly when the system sleeps.
    EXPECT_EQ(outcome.troubles.empty(), !sleeps);
  }
}

}  // namespace
