// From a loss to a Windows that finds its partitions: survey, commit and repairs together, on disk images.
#include <gmock/gmock.h>

#include "boot/installed_disk.h"
#include "boot/windows_files.h"
#include "engine/backup_support.h"
#include "engine/marked_partitions.h"
#include "fdisk/gpt_types.h"
#include "support/firmware_folder.h"
#include "support/foreign_files.h"
#include "support/loop_device.h"
#include "support/volume.h"

using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using Bios = BiosWindowsDisk;
using Uefi10 = UefiWindowsDisk;

namespace {

const std::string bootManager = "{9dea862c-5cdd-4e70-acc1-f32b344d4795}",
                  firstEntry = Common::toUtf8(storeObjectName(0));

// The element 11000001 is the device that an object itself is loaded from, 21000001 the one that
// holds the operating system, and 12000002 the path of the loader. A loader entry has the first
// two, so a repair has to change both.
std::string deviceIn(const std::string& store, const std::string& object, const std::string& element = "11000001") {
  return hiveValue(store, "\\Objects\\" + object + "\\Elements\\" + element, "Element");
}

std::string driveIn(const std::string& hive, char letter) {
  return hiveValue(hive, "\\MountedDevices", std::string("\\DosDevices\\") + letter + ":");
}

/// The store and the drive letter name the partitions that are in the table now.
template <class Disk>
void expectNamed(Disk& disk) {
  // What is returns comes from the present table, while was tells how the partition was made. A
  // partition keeps its index here even if it has moved to another slot, so the tests can ask for
  // its number.
  const MadePartition &boot = disk.is(1), &windows = disk.is(Disk::windows);
  const std::string store = disk.store();
  EXPECT_EQ(deviceIn(store, bootManager), bcdDeviceOf(boot));
  EXPECT_EQ(deviceIn(store, firstEntry), bcdDeviceOf(windows));
  EXPECT_EQ(deviceIn(store, firstEntry, "21000001"), bcdDeviceOf(windows));
  EXPECT_EQ(driveIn(disk.hive(), 'C'), mountedDeviceOf(windows));
  EXPECT_EQ(complaintsAbout(disk), "");
}

// The notes are left unchecked, so a test may expect silence and still look for a note.
void expectSilence(const RecoveryOutcome& outcome) {
  EXPECT_EQ(outcome.error.code(), 0u);
  EXPECT_THAT(outcome.lines(outcome.changes), IsEmpty());
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
}

void copyDisk(const InstalledDisk& from, InstalledDisk& to) { runTool("cp " + from.path() + " " + to.path()); }

/// A new table in which somebody has already made one partition again, so its signature must stay.
void giveNewSignature(InstalledDisk& disk, unsigned kept) {
  // sfdisk gets a single line, so the kept partition lands in the first slot whatever its number
  // was, and it isn't active. Because that partition exists, a recovery can't go back to the old
  // signature and has to keep 0x600d.
  disk.wipeTables();
  const std::string entry = std::to_string(disk.was(kept).start) + "," + std::to_string(disk.was(kept).count) + ",7";
  runTool("printf 'label: dos\nlabel-id: 0x600d\n" + entry + "\n' | sfdisk " + disk.path());
}

/// For disks that no InstalledDisk stands for.
kel::BootReport recoverAll(const std::string& disks) {
  // The calls below go to the running engine, so it must live until the function returns. The
  // survey is taken while the finds are just queued, before the commit is prepared, and is then
  // handed on to the repairs.
  const Recovery engine(disks);
  for (const Find& find : Recovery::search()) EXPECT_TRUE(Recovery::queue(find).ok());
  const kel::Survey survey = kel::surveyQueuedPartitions();
  lu_api_set(EngineCommand::prepareCommit, 1);
  return lu_api_bootRestore(survey);
}

struct Loss {
  const char* name;
  void (*happen)(InstalledDisk&);
  // Set where the boot code in sector 0 goes with the table. The recovery then has to write it
  // anew and reports that as a change, which the test takes out before it expects silence.
  bool costsBootCode = false;
};
std::ostream& operator<<(std::ostream& out, const Loss& loss) { return out << loss.name; }

struct BiosLoss : testing::TestWithParam<Loss> {};
struct UefiLoss : testing::TestWithParam<Loss> {};

// The volume with the number in partition is written anew with files that happen has spoilt, and
// words must turn up in the one trouble that is reported. A lambda converts to this kind of
// pointer only without captures, so a harm can use constants but no local state.
struct Harm {
  const char* words;  // that the user reads
  unsigned partition;
  void (*happen)(Files&);
  bool leavesAllFiles = false;  // else only those of that partition
};
std::ostream& operator<<(std::ostream& out, const Harm& harm) { return out << harm.words; }

struct Trouble : testing::TestWithParam<Harm> {};

// The hive has the right four letters at its head and nonsense behind them, 8192 bytes in all. A
// reader that looked at the signature alone would take it for a good one.
const std::string systemHive = "Windows/System32/config/SYSTEM", garbledHive = "regf" + std::string(8188, 'x');

}  // namespace

// What was lost is given back, and no file changes.

TEST_P(BiosLoss, TheTableComesBackAsItWas) {
  Bios disk;
  // Table and volumes are compared separately: the first has to come back to the last character,
  // signature and active flag included, and the second must not have been touched at all.
  const std::string table = disk.table(), volumes = disk.digest();
  GetParam().happen(disk);
  RecoveryOutcome outcome = recover({&disk});
  const auto isBootCode = [](const auto& line) { return line.text.starts_with(u"the boot loader on "); };
  // erase_if tells how many lines it removed. That number is 1 for the loss that zeroes sector 0
  // and 0 for the others, and whatever it leaves in changes makes the silence below fail.
  EXPECT_EQ(std::erase_if(outcome.changes, isBootCode), GetParam().costsBootCode ? 1u : 0u);
  expectSilence(outcome);
  EXPECT_THAT(outcome.systems, ElementsAre(u"Windows 7"));
  EXPECT_EQ(disk.table(), table);
  EXPECT_EQ(disk.digest(), volumes);
}

INSTANTIATE_TEST_SUITE_P(Road, BiosLoss,
                         testing::Values(Loss{"the active partition deleted",
                                              [](InstalledDisk& disk) { disk.deletePartitions("1"); }},
                                         Loss{"sector 0 zeroed", [](InstalledDisk& disk) { disk.wipeTables(); }, true},
                                         Loss{"a new table with another signature", [](InstalledDisk& disk) {
                                                // This table has no partition, so nothing depends on
                                                // its signature and the old one can be given back.
                                                // With a partition in it, as giveNewSignature makes
                                                // it, the new signature would have to stay.
                                                disk.sfdisk("label: dos\nlabel-id: 0xbad\n");
                                              }}));

TEST_P(UefiLoss, PartitionsComeBackWithTheirGuidsAndTypes) {
  Uefi10 disk;
  // The comparison ends before the line of partition 4, whose type is checked on its own further
  // down. If there is no such line, find returns npos and the whole table is compared.
  const auto withoutData = [&] { return disk.table().substr(0, disk.table().find("\n4 :")); };
  const std::string table = withoutData(), volumes = disk.digest();
  GetParam().happen(disk);
  const RecoveryOutcome outcome = recover({&disk});
  expectSilence(outcome);
  EXPECT_THAT(outcome.systems, ElementsAre(u"Windows 10"));
  EXPECT_EQ(withoutData(), table);
  EXPECT_EQ(disk.is(Uefi10::data).typeGuid, Fdisk::GptType::basicData)
      << "a FAT with \\EFI\\Boot is no system partition";
  EXPECT_EQ(disk.digest(), volumes);
  EXPECT_THAT(outputOf("sgdisk -v " + disk.path()), HasSubstr("No problems found"));
}

INSTANTIATE_TEST_SUITE_P(
    Road, UefiLoss,
    testing::Values(Loss{"both GPTs wiped", [](InstalledDisk& disk) { disk.wipeTables(); }},
                    Loss{"the EFI system partition deleted", [](InstalledDisk& disk) { disk.deletePartitions("1"); }},
                    Loss{"Windows and recovery deleted", [](InstalledDisk& disk) { disk.deletePartitions("2 3"); }},
                    Loss{"a new GPT", [](InstalledDisk& disk) { disk.sfdisk("label: gpt\n"); }}));

TEST(Road, AWindowsUnderANewerPartitionIsMissedAndStartsOnceThatIsDeleted) {
  Bios disk;
  disk.sfdisk("label: dos\n,8M,7\n");  // over the boot partition and the head of Windows
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.changes, IsEmpty());
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(StartsWith("Windows: Its own partition wasn't found.")));

  // The partition in the way is number 1 of the new table. That a second recovery succeeds without
  // it also shows that the first one left the lost volumes fit to be found again.
  disk.deletePartitions("1");
  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  EXPECT_THAT(disk.store(), HasSubstr(bcdDeviceOf(disk.is(Bios::windows))));
}

TEST(Road, TwoWindowsInFoldersOfOneNameAreToldApartByTheirDriveLetters) {
  InstalledDisk disk(
      "label: gpt\n,4M,U\n,4M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n,4M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n");
  disk.fillFat(1, efiBootFiles(makeStore(bcdDeviceOf(disk.was(1)),
                                         {{u"Work", bcdDeviceOf(disk.was(3))}, {u"Games", bcdDeviceOf(disk.was(2))}})));
  // Both have the same folder and file names, but each registry maps C: to its own partition. That
  // is the one thing by which an entry of the store can be matched to its volume.
  for (const unsigned number : {2, 3}) disk.fillNtfs(number, windowsFiles(disk.was(number)));
  const std::string table = disk.table();
  disk.wipeTables();

  // Leaving out partition 3 means that Work, the first entry, has no volume to go with. A recovery
  // that handed out the store's GUIDs in order would give the GUID of 3 to partition 2.
  const RecoveryOutcome outcome = recover({&disk}, {.leftOut = {disk.was(3).start}});
  expectSilence(outcome);
  EXPECT_THAT(outcome.systems, ElementsAre(u"Games"));
  EXPECT_EQ(disk.is(2).guid, disk.was(2).guid) << "the first entry means the one that was left out";
  expectSilence(recover({&disk}));
  EXPECT_EQ(disk.table(), table);
}

TEST(Road, OfAWindowsAndItsCopyOnOneDiskNeitherIsTakenForTheOther) {
  InstalledDisk disk("label: gpt\n,4M,U\n,4M\n,4M\n");
  disk.fillFat(1, efiBootFiles(makeStore(bcdDeviceOf(disk.was(1)), {{u"Windows", bcdDeviceOf(disk.was(3))}})));
  // Both volumes get the files of partition 3, drive letter included, so nothing in them tells the
  // original from the copy. The recovery has to say that it found no boot loader rather than
  // guess.
  for (const unsigned number : {2, 3}) disk.fillNtfs(number, windowsFiles(disk.was(3)));
  const std::string volumes = disk.digest();
  disk.wipeTables();

  EXPECT_THAT(RecoveryOutcome::lines(recover({&disk}).troubles), ElementsAre(HasSubstr("No boot loader was found")));
  EXPECT_NE(disk.is(2).guid, disk.was(3).guid);
  EXPECT_EQ(disk.digest(), volumes);
}

TEST(Road, AStoreFromTheDisksEarlierLifeDoesNotDecideItsTable) {
  for (const std::string earlier : {"dos", "gpt"}) {
    SCOPED_TRACE(earlier);
    const InstalledDisk old("label: " + earlier + "\n,4M\n,8M\n");
    InstalledDisk disk("label: gpt\n,4M\n,8M\n,4M,U\n");
    // The store can be made with the identities of either disk. old is never recovered; it just
    // lends its signature or GUIDs, so that partition 1 holds a store whose devices fit nothing on
    // the disk that is under test.
    const auto storeOf = [](const InstalledDisk& named, unsigned boot) {
      return makeStore(bcdDeviceOf(named.was(boot)), {{u"Windows", bcdDeviceOf(named.was(2))}});
    };
    earlier == "dos" ? disk.fillNtfs(1, biosBootFiles(storeOf(old, 1)), "BOOTMGR")
                     : disk.fillFat(1, efiBootFiles(storeOf(old, 1)));
    disk.fillNtfs(2, windowsFiles(disk.was(2)));
    disk.fillFat(3, efiBootFiles(storeOf(disk, 3)));
    const std::string volumes = disk.digest();
    disk.wipeTables();

    expectSilence(recover({&disk}));
    // A device names the disk as well as the partition, so equal ones prove that the disk's own
    // identity also came from the store on partition 3 and not from the stale one on partition 1.
    for (const unsigned number : {2, 3}) EXPECT_EQ(bcdDeviceOf(disk.is(number)), bcdDeviceOf(disk.was(number)));
    EXPECT_EQ(disk.digest(), volumes);
  }
}

TEST(Road, TheActiveFlagGoesToThePartitionWhoseMenuLeadsToWindows) {
  for (const std::string_view first : {"a maker's rescue system", "an earlier installation's", "a damaged loader"}) {
    SCOPED_TRACE(first);
    const InstalledDisk old("label: dos\n,4M\n,4M\n,8M\n");
    InstalledDisk disk("label: dos\n,4M,7\n,4M,7,*\n,8M,7\n");
    const auto filesFor = [](const MadePartition& holder, const std::string& device) {
      return biosBootFiles(makeStore(bcdDeviceOf(holder), {{u"Windows", device}}));
    };
    // To begin with, the first partition has a menu that leads to the right Windows, and the lines
    // below spoil it: a loader of zeros, a store that starts an image on its own partition, or one
    // that names the disk of an earlier installation. Partition 2 was the active one, and the
    // comparison of the tables demands the flag back there.
    Files files = filesFor(disk.was(1), bcdDeviceOf(disk.was(3)));
    if (first.ends_with("loader")) files["bootmgr"] = std::string(512, '\0');
    if (first.ends_with("system")) files = filesFor(disk.was(1), wrapBcdDevice(bcdDeviceOf(disk.was(1)), u"\\pe.wim"));
    if (first.ends_with("'s")) files = filesFor(old.was(1), bcdDeviceOf(old.was(3)));
    disk.fillNtfs(1, files, "BOOTMGR");
    disk.fillNtfs(2, filesFor(disk.was(2), bcdDeviceOf(disk.was(3))), "BOOTMGR");
    disk.fillNtfs(3, windowsFiles(disk.was(3)), "BOOTMGR");
    const std::string table = disk.table();
    disk.wipeTables();

    EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
    EXPECT_EQ(disk.table(), table);
  }
}

TEST(Road, ACopyOfTheEfiFolderAmongSomebodysFilesIsNoMenu) {
  Uefi10 disk;
  // The copy holds the same store as the real EFI system partition, so its contents alone would
  // make it just as good a candidate for that partition's GUID.
  disk.fillNtfs(Uefi10::data, efiBootFiles(disk.store()));
  const std::string volumes = disk.digest();
  disk.wipeTables();
  expectSilence(recover({&disk}));
  EXPECT_EQ(disk.is(Uefi10::esp).guid, disk.was(Uefi10::esp).guid);
  EXPECT_EQ(disk.digest(), volumes);
}

TEST(Road, TheRealStoreOfAWindows10GivesItsDiskBack) {
  const auto store = findSample("windows/BCD.xz"), hive = findSample("windows/SYSTEM_B.xz");
  if (!store || !hive) GTEST_SKIP() << "SALVADEX_SAMPLES has no files of Windows";
  const TemporaryFolder folder;
  const auto unpack = [&](const std::string& name) {
    runTool("xz -dc " + (store->parent_path() / (name + ".xz")).string() + " >" + (folder / name));
    return folder.contents(name);
  };
  InstalledDisk disk("label: gpt\n,4M\n,48M\n,4M\n", 64);
  disk.fillFat(1, efiBootFiles(unpack("BCD")));
  const std::string& system = systemHive;
  // The logs go with the hive, because the newest changes of a real one may stand in them and not
  // yet in the hive itself.
  disk.fillNtfs(2, {{system, unpack("SYSTEM_B")},
                    {system + ".LOG1", unpack("SYSTEM_B.LOG1")},
                    {system + ".LOG2", unpack("SYSTEM_B.LOG2")}});
  disk.fillNtfs(3, {{"Recovery/WindowsRE/Winre.wim", "MSWIM"}});
  const std::string esp = disk.digest(1);
  disk.wipeTables();

  const RecoveryOutcome outcome = recover({&disk});
  // InstalledDisk made the table with other GUIDs. Those expected here are the ones that the store
  // names, so the table has to be fitted to the store, which is why the EFI system partition's
  // files can stay as they are.
  EXPECT_THAT(disk.table(),
              AllOf(HasSubstr("label-id: 0B2394A9-095E-487D-8D48-719ECD4D78CA"),
                    HasSubstr("type=C12A7328-F81F-11D2-BA4B-00A0C93EC93B, uuid=36BE3955-63BF-4068-A6AB-00195CCA3A22"),
                    HasSubstr("type=EBD0A0A2-B9E5-4433-87C0-68B6B72699C7, uuid=8E0F2C38-E4EA-47BA-B7FC-9D8C74DCCF0B"),
                    HasSubstr("type=DE94BBA4-06D1-4D40-A16A-BFD50179D6AC, uuid=6CDFCD69-DE75-4490-8F99-5A84BF264917")));
  EXPECT_EQ(disk.digest(1), esp);
  // The hive is another computer's, so its C: has to follow.
  EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre("Windows 10: Windows' drive letters"));
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  EXPECT_EQ(driveIn(disk.read(2, system), 'C'), mountedDeviceOf(disk.is(2)));
}

// What can't be given back is followed.

TEST(Road, NothingIsEditedInFindsThatMayBePartsOfAnotherVolume) {
  Bios disk;
  const std::string volumes = disk.digest();
  // The new signature would normally make the store and the drive letters follow. The doubt about
  // the finds has to keep that from happening, so the volumes are compared although edits are due.
  giveNewSignature(disk, Bios::data);
  const RecoveryOutcome outcome = recover({&disk}, {.areInDoubt = true});
  EXPECT_EQ(disk.digest(), volumes);
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(HasSubstr("may be part of another volume")));
}

TEST(Road, WhereANewSignatureMustStayStoreAndDriveLettersFollowIt) {
  Bios disk;
  giveNewSignature(disk, Bios::data);
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(disk.table(), HasSubstr("label-id: 0x0000600d"));
  EXPECT_TRUE(disk.is(Bios::boot).isActive);
  expectNamed(disk);
  EXPECT_EQ(driveIn(disk.hive(), 'D'), mountedDeviceOf(disk.is(Bios::data)));
  // The changes come in the order menu, boot code, drive letters. The boot code is among them
  // because giveNewSignature wiped sector 0, and the active flag has to be set again as the new
  // table has none.
  EXPECT_THAT(outcome.lines(outcome.changes),
              ElementsAre(StartsWith("Windows 7: Windows' start menu on "),
                          StartsWith("Windows 7: the boot loader on "), "Windows 7: Windows' drive letters"));
  EXPECT_THAT(outcome.troubles, IsEmpty());
}

TEST(Road, AWindowsThatComesBackLaterIsStillFoundByTheMenuThatFollowedANewSignature) {
  constexpr unsigned work = 2, games = 3, data = 4;
  for (const bool isGpt : {false, true}) {
    for (const unsigned late : {work, games}) {
      SCOPED_TRACE(std::to_string(isGpt) + std::to_string(late));
      const std::string type = isGpt ? "EBD0A0A2-B9E5-4433-87C0-68B6B72699C7" : "7";
      InstalledDisk disk((isGpt ? "label: gpt\n,4M,U\n,8M," : "label: dos\n,4M,7,*\n,8M,") + type + "\n,8M," + type +
                         "\n,4M," + type + "\n");
      const Common::WString loader = isGpt ? u"\\Windows\\system32\\winload.efi" : u"\\Windows\\system32\\winload.exe";
      const std::string store = makeStore(bcdDeviceOf(disk.was(1)), {{u"Work", bcdDeviceOf(disk.was(work)), loader},
                                                                     {u"Games", bcdDeviceOf(disk.was(games)), loader}});
      isGpt ? disk.fillFat(1, efiBootFiles(store)) : disk.fillNtfs(1, biosBootFiles(store), "BOOTMGR");
      for (const unsigned number : {work, games}) disk.fillNtfs(number, windowsFiles(disk.was(number)), "BOOTMGR");
      disk.fillNtfs(data, {{"letter.txt", "Dear"}});
      if (isGpt) {
        disk.wipeTables();
        // 8192 sectors of 512 bytes are the 4 MiB of the data partition. As it is in the new GPT
        // already, the new disk GUID has to stay, like the signature in the other branch.
        disk.sfdisk("label: gpt\nstart=" + std::to_string(disk.was(data).start) + ",size=8192,type=" + type + "\n");
      } else {
        giveNewSignature(disk, data);
      }

      // The first recovery edits the store while one Windows is still missing. Its entry must stay
      // recognisable through that edit, or the second recovery could not match it to the volume
      // that comes back.
      EXPECT_THAT(recover({&disk}, {.leftOut = {disk.was(late).start}}).troubles, IsEmpty());
      EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
      const std::string now = disk.read(1, isGpt ? "EFI/Microsoft/Boot/BCD" : "Boot/BCD");
      for (const unsigned number : {work, games}) {
        // The entries were made in the order work, games, so partition 2 belongs to object 0 and
        // partition 3 to object 1.
        EXPECT_EQ(deviceIn(now, Common::toUtf8(storeObjectName(number - work))), bcdDeviceOf(disk.is(number)));
        EXPECT_EQ(driveIn(disk.read(number, systemHive), 'C'), mountedDeviceOf(disk.is(number)));
      }
    }
  }
}

TEST(Road, ADriveThatComesBackLaterHasItsLetterAlsoOnADiskWithANewSignature) {
  Bios disk;
  giveNewSignature(disk, Bios::boot);
  recover({&disk}, {.leftOut = {disk.was(Bios::data).start}});
  // The second recovery may change no file, so the first must have moved D: to the new signature
  // while its partition was still missing. Once the partition is back at its old start, the letter
  // fits it.
  expectSilence(recover({&disk}));
  EXPECT_EQ(driveIn(disk.hive(), 'D'), mountedDeviceOf(disk.is(Bios::data)));
}

TEST(Road, OnADiskOfTheKernelTheFilesAreRepairedWhileTheCommitHoldsIt) {
  SKIP_WITHOUT_LOOP_DEVICES();
  Uefi10 disk;
  disk.wipeTables();
  // The partition lies behind the old ones and so is in nobody's way, but its presence in the
  // table keeps the new disk GUID from being replaced by the old one.
  disk.sfdisk("label: gpt\nstart=81920,size=2048\n");
  const LoopDevice device((disk.lastSector() + 1) * 512);
  // With conv=sparse dd skips blocks of zeros, which relies on the new device reading as zeros
  // there. The data must be on the device before the kernel is asked to read the table.
  runTool("dd status=none bs=1M conv=sparse,fsync if=" + disk.path() + " of=" + device.path());
  device.readTable();

  EXPECT_THAT(recover({&disk}, {.device = device.path()}).troubles, IsEmpty());
  // Direct reads go past the page cache, so the image gets what the recovery really wrote to the
  // device. The checks that follow read this image, not the device.
  runTool("dd status=none bs=1M iflag=direct conv=notrunc if=" + device.path() + " of=" + disk.path());
  expectNamed(disk);
}

TEST(Road, OnSectorsOf4096BytesStoreAndDriveLetterFollowANewSignature) {
  SKIP_WITHOUT_LOOP_DEVICES();
  // No InstalledDisk stands for this disk, so made objects with the same start and size supply the
  // device names. They carry the signature from before the loss until the end, where 0x600d is set
  // to get the names that are expected.
  MadeWorkspace views;
  const auto disk = views.add()->add();
  disk->sectorSize = 4096;
  const auto windows = disk->add(256, 4096);
  Files files = windowsFiles(*windows);
  files.merge(biosBootFiles(makeStore(bcdDeviceOf(*windows), {{u"Windows", bcdDeviceOf(*windows)}})));
  const TemporaryFolder folder;
  for (const auto& [path, contents] : files) folder.put("tree/" + path, contents);
  const LoopDevice device(48 << 20, "label: dos\nlabel-id: 0x600d\n256,4096,7\n8192,256,7\n", 4096);
  const std::string volume = device.partition(1), inFolder = "cd " + folder.path() + " && ";
  // The files have to be written while partition 1 is still in the table, so its deletion comes
  // last. BOOTMGR at byte 400 stands for Windows' boot code, and -p gives the file system its
  // start, 256 sectors of 4096 bytes.
  runTool(inFolder + "mkntfs -q -F -Q -s 4096 -H 255 -S 63 -p 256 " + volume +
          " && wimcapture --compress=none --config=/dev/null tree tree.wim && wimapply tree.wim " + volume +
          " && printf BOOTMGR | dd status=none bs=1 seek=400 conv=fsync of=" + volume + " && sfdisk -q --delete " +
          device.path() + " 1");
  device.readTable();
  EXPECT_THAT(RecoveryOutcome::lines(recoverAll(device.path()).troubles), IsEmpty());
  // The kernel has to read the table again before the device of the recovered partition can be
  // opened by ntfscat.
  device.readTable();
  runTool(inFolder + "ntfscat " + volume + " Boot/BCD >store && ntfscat " + volume + " " + systemHive + " >hive");
  disk->signature = 0x600d;
  EXPECT_EQ(deviceIn(folder.contents("store"), firstEntry), bcdDeviceOf(*windows));
  EXPECT_EQ(driveIn(folder.contents("hive"), 'C'), mountedDeviceOf(*windows));
}

TEST(Road, OnSectorsOf4096BytesAWipedGptComesBackAsItWas) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(48 << 20, "label: gpt\n256,2048,U\n2304,4096,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n", 4096);
  // sfdisk prints a GUID of 36 characters, and the rest of its output, such as the line end, is
  // cut off. The GUIDs must be asked for before the wipe, since the files that are put on the
  // volumes name them.
  const auto ask = [&](const std::string& what) { return guidOf(runTool("sfdisk " + what).substr(0, 36)); };
  MadeWorkspace views;
  const auto disk = views.add()->add(kel::Scheme::gpt);
  disk->guid = ask("--disk-id " + device.path());
  const auto esp = disk->add(256, 2048), windows = disk->add(2304, 4096);
  esp->guid = ask("--part-uuid " + device.path() + " 1");
  windows->guid = ask("--part-uuid " + device.path() + " 2");
  const TemporaryFolder folder;
  folder.put("esp/EFI/Microsoft/Boot/bootmgfw.efi", makeKernel(10, 0));
  folder.put("esp/EFI/Microsoft/Boot/BCD", makeStore(bcdDeviceOf(*esp), {{u"Windows", bcdDeviceOf(*windows)}}));
  for (const auto& [path, contents] : windowsFiles(*windows)) folder.put("tree/" + path, contents);
  const std::string dump = "sfdisk --dump " + device.path() + " | grep 'label\\|uuid'", table = runTool(dump);
  runTool("cd " + folder.path() + " && mkfs.fat -S 4096 -h 256 " + device.partition(1) + " && mcopy -s -i " +
          device.partition(1) + " esp/EFI :: && mkntfs -q -F -Q -s 4096 -H 255 -S 63 -p 2304 " + device.partition(2) +
          " && wimcapture --compress=none --config=/dev/null tree tree.wim && wimapply tree.wim " +
          device.partition(2) + " && sgdisk -Z " + device.path());
  // After the wipe the kernel may still hold the old partitions, so they are dropped by hand. It
  // is no failure of the test if there are none left, hence the true.
  runTool("partx -d " + device.path() + " || true");

  EXPECT_THAT(RecoveryOutcome::lines(recoverAll(device.path()).troubles), IsEmpty());
  EXPECT_EQ(runTool(dump), table);
  // The volume was made without \EFI\Boot, so a bootx64.efi with the contents of bootmgfw.efi can
  // only come from the recovery, which puts the loader at the firmware's fallback path.
  runTool("mcopy -i " + device.partition(1) + " ::EFI/Boot/bootx64.efi " + (folder / "fallback"));
  EXPECT_EQ(folder.contents("fallback"), makeKernel(10, 0));
}

TEST(Road, AStoreOnAnotherDiskFollowsTheWindowsThatItStarts) {
  InstalledDisk first("label: dos\n,4M,7,*\n"), second("label: dos\n,4M,7\n,8M,7\n");
  first.fillNtfs(1, biosBootFiles(makeStore(bcdDeviceOf(first.was(1)), {{u"Windows 7", bcdDeviceOf(second.was(2))}})),
                 "BOOTMGR");
  second.fillNtfs(2, windowsFiles(second.was(2)), "BOOTMGR");
  // The store lies on the first disk, which isn't touched by the loss. Its entry still has to
  // follow the second disk's new signature, while the boot manager's own device stays. The
  // recovered Windows is started from the other disk, so it must not become active.
  giveNewSignature(second, 1);

  EXPECT_THAT(recover({&first, &second}).troubles, IsEmpty());
  EXPECT_EQ(deviceIn(first.read(1, "Boot/BCD"), firstEntry), bcdDeviceOf(second.is(2)));
  EXPECT_EQ(deviceIn(first.read(1, "Boot/BCD"), bootManager), bcdDeviceOf(first.was(1)));
  EXPECT_FALSE(second.is(2).isActive);
}

TEST(Road, AStoreOfTheBiosKeepsItsLoaderForAWindowsThatIsOnAGptNow) {
  InstalledDisk first("label: dos\n,4M,7,*\n"), second("label: dos\n,8M,7\n");
  // The loader belongs to the firmware that reads the store and not to the disk on which Windows
  // lies. The first disk still starts through the BIOS, so winload.exe has to stay although the
  // entry's device becomes one on a GPT.
  const StoreEntry entry = {u"Windows 7", bcdDeviceOf(second.was(1)), u"\\Windows\\system32\\winload.exe"};
  first.fillNtfs(1, biosBootFiles(makeStore(bcdDeviceOf(first.was(1)), {entry})), "BOOTMGR");
  second.fillNtfs(1, windowsFiles(second.was(1)));
  second.sfdisk("label: gpt\n");

  EXPECT_THAT(recover({&first, &second}).troubles, IsEmpty());
  EXPECT_EQ(deviceIn(first.read(1, "Boot/BCD"), firstEntry), bcdDeviceOf(second.is(1)));
  EXPECT_THAT(deviceIn(first.read(1, "Boot/BCD"), firstEntry, "12000002"), HasSubstr("winload.exe"));
}

TEST(Road, WhereANewDiskGuidMustStayTheStoreFollowsIt) {
  Uefi10 disk;
  disk.wipeTables();
  disk.sfdisk("label: gpt\nstart=81920,size=2048,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE\n");
  const std::string windows = disk.digest(Uefi10::windows);
  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  EXPECT_EQ(disk.is(Uefi10::windows).guid, disk.was(Uefi10::windows).guid);
  expectNamed(disk);
  // On a GPT disk a drive letter names the partition's GUID alone, and that one came back, so the
  // registry needs no edit. A device in the store also carries the disk's GUID, which is new, so
  // the store does.
  EXPECT_EQ(disk.digest(Uefi10::windows), windows);
}

template <class Disk>
struct BesideItsClone : testing::Test {};
using WindowsDisks = testing::Types<Bios, Uefi10>;
TYPED_TEST_SUITE(BesideItsClone, WindowsDisks);

TYPED_TEST(BesideItsClone, ADiskGetsNewValuesAndOnlyItsOwnFilesFollow) {
  TypeParam disk;
  InstalledDisk clone("label: dos\n");
  // The clone now has the signature or GUIDs of the disk. After the wipe they are taken, so the
  // recovered disk must get others, and the store on the clone, which looks the same, must not
  // follow them.
  copyDisk(disk, clone);
  const std::string before = runTool("cksum <" + clone.path());
  disk.wipeTables();

  const RecoveryOutcome outcome = recover({&clone, &disk});
  EXPECT_THAT(outcome.troubles, IsEmpty());
  EXPECT_THAT(outcome.systems, testing::SizeIs(1));
  EXPECT_NE(mountedDeviceOf(disk.is(2)), mountedDeviceOf(disk.was(2)));
  EXPECT_EQ(disk.is(2).disk->scheme, disk.was(2).disk->scheme);
  expectNamed(disk);
  EXPECT_EQ(runTool("cksum <" + clone.path()), before);
}

template <class Disk>
struct CopiedDisk : testing::Test {};
TYPED_TEST_SUITE(CopiedDisk, WindowsDisks);

TYPED_TEST(CopiedDisk, ItsWindowsNamesTheDiskThatItIsOnNow) {
  for (const bool isArchived : {true, false}) {
    SCOPED_TRACE(isArchived);
    const TypeParam source;
    const std::string before = source.digest();
    Backup backup;
    if (isArchived) backUp(source.path(), backup);
    TypeParam disk;
    disk.wipeTables();
    const Recovery engine(disk.path() + (isArchived ? "" : ":" + source.path()));
    constexpr std::uint64_t secondDisk = 5;
    // An archive gets its number when it is opened in the running engine. A source that is still
    // attached is the second disk in the list with which the engine was started.
    const std::uint64_t copied = isArchived ? openArchive(backup) : secondDisk;
    EXPECT_EQ(queueStep({{EngineCommand::copyDiskWithNewSignature, copied}}).describe(), u"");
    lu_api_set(EngineCommand::prepareCommit, 1);
    EXPECT_THAT(lu_api_bootRestore().troubles, IsEmpty());
    EXPECT_EQ(lastError().describe(), u"");
    expectNamed(disk);
    EXPECT_EQ(source.digest(), before);
  }
}

TEST(Road, BootIniFollowsANumberThatCantBeGivenBack) {
  const auto bootIni = [](char number) {
    const std::string path = std::string("multi(0)disk(0)rdisk(0)partition(") + number + ")\\windows";
    return "[boot loader]\r\ndefault=" + path + "\r\n[operating systems]\r\n" + path + "=\"XP\" /fastdetect\r\n";
  };
  for (const bool isAllChosen : {true, false}) {
    // The maker's tools have the first slot and lie at the end.
    InstalledDisk disk("label: dos\nstart=40960,size=8192,type=1\nstart=2048,size=16384,type=7,bootable\n");
    disk.fillFat(1, {});
    disk.fillNtfs(
        2,
        {{"ntldr", biosLoader},
         {"boot.ini", bootIni('2')},
         {"WINDOWS/system32/ntoskrnl.exe", makeKernel(5, 1, false)},
         {"WINDOWS/system32/config/system", makeSystemHive({{u"\\DosDevices\\C:", mountedDeviceOf(disk.was(2))}})}},
        "NTLDR");
    disk.wipeTables();

    // No partition starts at sector 0, so a left-out start of 0 means that none is left out.
    // Without the one at 40960, Windows keeps slot 2 in the table, but boot.ini counts just the
    // partitions that exist, so its number becomes 1. When the other comes back, it has to become
    // 2 again.
    const RecoveryOutcome outcome = recover({&disk}, {.leftOut = {isAllChosen ? 0u : 40960u}});
    EXPECT_EQ(disk.is(2).number, 2u);
    EXPECT_TRUE(disk.is(2).isActive);
    EXPECT_EQ(mountedDeviceOf(disk.is(2)), mountedDeviceOf(disk.was(2)));
    EXPECT_EQ(disk.read(2, "boot.ini"), bootIni(isAllChosen ? '2' : '1'));
    EXPECT_EQ(outcome.changes.size(), isAllChosen ? 1u : 2u) << "the code of sector 0 is one";
    EXPECT_THAT(outcome.troubles, IsEmpty());

    EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
    EXPECT_EQ(disk.is(1).number, 1u);
    EXPECT_EQ(disk.read(2, "boot.ini"), bootIni('2'));
  }
}

TEST(Road, ABootIniIsWholeWheneverThePowerGoes) {
  const auto bootIni = [](char number) {
    const std::string path = std::string("multi(0)disk(0)rdisk(0)partition(") + number + ")\\windows";
    // The 3000 dashes stretch the file over several sectors, so that a half-written one could show
    // up.
    return "[boot loader]\r\ndefault=" + path + "\r\n[operating systems]\r\n" + path + "=\"XP\"\r\n;" +
           std::string(3000, '-');
  };
  InstalledDisk disk("label: dos\nstart=40960,size=8192,type=1\nstart=2048,size=16384,type=7,bootable\n");
  disk.fillFat(2,
               {{"ntldr", biosLoader}, {"boot.ini", bootIni('2')}, {"WINDOWS/system32/ntoskrnl.exe", makeKernel(5, 1)}},
               "NTLDR");
  disk.wipeTables();
  InstalledDisk lost("label: dos\n");
  copyDisk(disk, lost);
  std::set<std::string> seen;
  // From the given write on nothing reaches the disk, as after a power cut, and the start moves on
  // until the new file is complete. An empty or mixed file on the way would be a third member of
  // the set. If the new one never appears, the bound ends the loop and the check below fails.
  for (int write = 2; write < 60 && !seen.contains(bootIni('1')); ++write) {
    copyDisk(lost, disk);
    recover({&disk}, {.leftOut = {40960}, .faults = "write " + std::to_string(write) + "- lost"});
    seen.insert(disk.read(2, "boot.ini"));
  }
  EXPECT_THAT(seen, testing::UnorderedElementsAre(bootIni('1'), bootIni('2')));
}

// What stays as it is.

TEST(Road, ADataDiskGetsItsTableAndNothingElse) {
  InstalledDisk data("label: dos\n,4M,7\n,4M,1\n");
  // These files resemble parts of a bootable system without being one: a bootmgr with no store
  // beside it, a Windows folder with no kernel, and on the next volume a store that is plain text.
  // So no partition may become active or get the type ef.
  data.fillNtfs(1, {{"bootmgr", "without a menu"}, {"Windows/notes.txt", "no system"}}, "BOOTMGR");
  data.fillFat(2, {{"EFI/Boot/bootx64.efi", "a stick"}, {"EFI/Microsoft/Boot/BCD", "to install from"}});
  Bios host;
  const std::string before = runTool("cksum <" + host.path()), volumes = data.digest();
  data.wipeTables();

  const RecoveryOutcome outcome = recover({&host, &data});
  expectSilence(outcome);
  EXPECT_THAT(outcome.systems, IsEmpty());
  EXPECT_THAT(data.table(), AllOf(HasSubstr("label: dos"), HasSubstr("type=7\n"), testing::Not(HasSubstr("bootable")),
                                  testing::Not(HasSubstr("type=ef"))));
  EXPECT_EQ(data.digest(), volumes);
  EXPECT_EQ(runTool("cksum <" + host.path()), before);
}

TEST(Road, AnOldWindowsAmongFilesStaysAsItIsWithoutAWarning) {
  for (const bool isReadable : {true, false}) {
    SCOPED_TRACE(isReadable);
    InstalledDisk data("label: dos\n,8M,7\n,4M,7\n");
    Files files = windowsFiles(data.was(1));
    // Where no menu leads to this Windows, even a damaged registry is no trouble, because no
    // repair is due that would need it. Both rounds therefore expect the same note and unchanged
    // files.
    if (!isReadable) files[systemHive] = garbledHive;
    data.fillNtfs(1, files, "BOOTMGR");
    const std::string volume = data.digest(1);
    giveNewSignature(data, 2);

    const RecoveryOutcome outcome = recover({&data});
    expectSilence(outcome);
    EXPECT_THAT(outcome.systems, IsEmpty());
    EXPECT_THAT(outcome.lines(outcome.notes), ElementsAre(StartsWith("Windows: No boot loader on its disk")));
    EXPECT_EQ(data.digest(1), volume);
  }
}

TEST(Road, AWindowsIsToldOfThatCameBackBehindAnotherActivePartition) {
  for (const bool hasLoaderOfOthers : {false, true}) {
    SCOPED_TRACE(hasLoaderOfOthers);
    Bios disk;
    disk.deletePartitions("1 2");
    runTool("sfdisk -q --activate " + disk.path() + " 3");
    // The letters at byte 6 of sector 0 mark the boot code as another system's loader. Such a
    // loader need not go by the active flag, so the warning about the active partition has to stay
    // away.
    if (hasLoaderOfOthers) runTool("printf LILO | dd status=none conv=notrunc bs=1 seek=6 of=" + disk.path());
    const std::string volumes = disk.digest();
    RecoveryOutcome outcome = recover({&disk});
    EXPECT_TRUE(disk.is(Bios::data).isActive);
    EXPECT_EQ(disk.digest(), volumes);
    // The exchange takes the troubles out of the outcome and leaves an empty list, so that
    // expectSilence can check what remains.
    const auto troubles = outcome.lines(std::exchange(outcome.troubles, {}));
    expectSilence(outcome);
    if (hasLoaderOfOthers) {
      EXPECT_THAT(troubles, IsEmpty());
    } else {
      EXPECT_THAT(troubles, ElementsAre(AllOf(StartsWith("Windows 7: "), HasSubstr("marked as active"))));
    }
  }
}

TEST(Road, AVisitorsWindowsIsNotTheOneThatTheHostsMenuMisses) {
  Uefi10 visitor;
  InstalledDisk unplugged("label: gpt\n,4M\n"), host("label: gpt\n,4M,U\n");
  // The entry names a partition on a disk that isn't attached, and the visitor brings the only
  // Windows that is recovered. Being the only one must not be reason enough to give it that GUID
  // or to change the host's menu.
  host.fillFat(1, efiBootFiles(makeStore(bcdDeviceOf(host.was(1)), {{u"Away", bcdDeviceOf(unplugged.was(1))}})));
  const std::string before = runTool("cksum <" + host.path());
  visitor.wipeTables();

  expectSilence(recover({&host, &visitor}));
  EXPECT_EQ(visitor.is(Uefi10::windows).guid, visitor.was(Uefi10::windows).guid);
  EXPECT_EQ(runTool("cksum <" + host.path()), before);
}

TEST(Road, AVisitorsRecoveryPartitionIsNotTheOneThatTheHostHasGivenUp) {
  Uefi10 host;
  host.deletePartitions("3");
  // The place is formatted anew, so the host's recovery files are gone while its store may still
  // name their partition. The visitor has such files to offer, which makes it the tempting but
  // wrong answer.
  host.fillFat(Uefi10::recovery, {});
  InstalledDisk visitor("label: gpt\n,4M\n");
  visitor.fillNtfs(1, {{"Recovery/WindowsRE/Winre.wim", "MSWIM"}});
  const std::string before = runTool("cksum <" + host.path());
  visitor.deletePartitions("1");

  expectSilence(recover({&host, &visitor}, {.leftOut = {host.was(Uefi10::recovery).start}}));
  EXPECT_NE(visitor.is(1).guid, host.was(Uefi10::recovery).guid);
  EXPECT_EQ(runTool("cksum <" + host.path()), before);
}

TEST(Road, TheSurveyWritesNothing) {
  Uefi10 uefi;
  Bios bios;
  uefi.wipeTables();
  giveNewSignature(bios, Bios::data);
  const std::string digest = "cksum " + uefi.path() + " " + bios.path(), before = runTool(digest);
  // The names of both systems show that the survey really looked into the volumes, so the equal
  // checksums don't just come from a survey that gave up early.
  EXPECT_THAT(recover({&uefi, &bios}, {.onlySurvey = true}).systems, ElementsAre(u"Windows 10", u"Windows 7"));
  EXPECT_EQ(runTool(digest), before);
}

// Troubles.

TEST_P(Trouble, IsOneSystemsAndCostsNeitherThePartitionsNorAnotherRepair) {
  const Harm& harm = GetParam();
  Bios troubled, sound;
  Files files = harm.partition == Bios::boot ? biosBootFiles({}) : windowsFiles(troubled.was(Bios::windows));
  harm.happen(files);
  troubled.fillNtfs(harm.partition, files, "BOOTMGR");
  // Zero has the digest cover the whole disk instead of one partition. A hibernated Windows needs
  // that, since its menu on the other partition must stay as it is too.
  const unsigned untouched = harm.leavesAllFiles ? 0 : harm.partition;
  const std::string before = troubled.digest(untouched);
  giveNewSignature(troubled, Bios::data);
  giveNewSignature(sound, Bios::data);
  // giveNewSignature gives every disk 0x600d. Two disks with one signature would be clones of each
  // other, so the sound one gets a signature of its own.
  runTool("sfdisk -q --disk-id " + sound.path() + " 0x5eed");

  const RecoveryOutcome outcome = recover({&troubled, &sound});
  EXPECT_EQ(outcome.error.code(), 0u);
  EXPECT_THAT(outcome.lines(outcome.troubles),
              ElementsAre(AllOf(HasSubstr(harm.words), HasSubstr("installation medium"))));
  EXPECT_TRUE(troubled.is(Bios::boot).isActive);
  EXPECT_EQ(troubled.digest(untouched), before);
  expectNamed(sound);
}

INSTANTIATE_TEST_SUITE_P(
    Road, Trouble,
    testing::Values(Harm{"start menu is damaged", Bios::boot, [](Files& files) { files["Boot/BCD"] = garbledHive; }},
                    Harm{"registry is damaged", Bios::windows, [](Files& files) { files[systemHive] = garbledHive; }},
                    Harm{"left unfinished", Bios::windows,
                         [](Files& files) {
                           // The header's checksum is the XOR of the 32-bit words in front of byte
                           // 508. Flipping the same bit in the word at 4 and in the checksum keeps
                           // the two in agreement, so the header still counts as good. What
                           // differs is the first sequence number from the second, the sign of an
                           // unfinished write.
                           constexpr std::size_t firstSequenceNumber = 4, checksum = 508;
                           for (const std::size_t at : {firstSequenceNumber, checksum}) files[systemHive][at] ^= 0x40;
                         }},
                    Harm{"hibernated", Bios::windows,
                         [](Files& files) { files["hiberfil.sys"] = "HIBR" + std::string(4092, '\0'); }, true}));

TEST(Road, ADamagedHiveIsToldOfAlsoWhenNothingHasToChange) {
  Uefi10 disk;
  // The store names the old GUID and nothing has to follow a new one, so no repair would open this
  // hive. The damage has to be noticed all the same, and it must not keep the partition from
  // getting its GUID back.
  disk.fillNtfs(Uefi10::windows, {{systemHive, garbledHive}});
  disk.wipeTables();
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(StartsWith("Windows 10: Windows' registry is damaged")));
  EXPECT_EQ(disk.is(Uefi10::windows).guid, disk.was(Uefi10::windows).guid);
}

TEST(Road, NoFileChangesOnAnNtfsThatWasLeftUnclean) {
  Bios disk;
  const MadePartition& windows = disk.was(Bios::windows);
  // The volume is copied out of the disk, marked, and put back at the same start, because ntfsfix
  // works on a volume and not on a disk with a table.
  Volume volume(windows.count * 512);
  volume.run("dd of={} if=" + disk.path() + " skip=" + std::to_string(windows.start) +
             " count=" + std::to_string(windows.count));
  volume.run("ntfsfix");  // marks it for Windows' check
  disk.put(volume, windows.start);
  const std::string before = disk.digest(Bios::windows);
  giveNewSignature(disk, Bios::data);

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(StartsWith("Windows 7: Windows wasn't shut down fully")));
  EXPECT_EQ(disk.digest(Bios::windows), before);
}

TEST(Road, AWindowsThatNoBiosReachesAnyMoreKeepsItsFilesAndIsToldOf) {
  const std::tuple<void (*)(Bios&), const char*, bool> cases[] = {
      {[](Bios& disk) { disk.sfdisk("label: gpt\n"); }, "its disk has a GPT now", true},
      {[](Bios& disk) {
         disk.fillNtfs(Bios::boot, biosBootFiles(disk.store()));  // without Windows' boot code
         disk.wipeTables();
       },
       "No boot loader was found", false}};
  for (const auto& [happen, words, isStoppedByGpt] : cases) {
    Bios disk;
    happen(disk);
    const std::string volumes = disk.digest();
    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(RecoveryOutcome::lines(outcome.troubles), ElementsAre(HasSubstr(words)));
    // The first case has Windows' boot files in order, but on a GPT they are out of the BIOS's
    // reach, so the system is looked for in the list of those that the GPT stops.
    EXPECT_THAT(isStoppedByGpt ? outcome.stoppedByGpt : outcome.systems, ElementsAre(u"Windows 7"));
    EXPECT_EQ(disk.digest(), volumes);
  }
}

TEST(Road, AWindowsThatStartsByAnMbrBesideTheGptStaysAsItIs) {
  Bios disk;
  // The text label-id: 0x has 12 characters, and the eight digits behind it are the signature.
  // Making the GPT and the hybrid MBR may change it, so sfdisk writes the old one back into the
  // MBR. The store names that signature and still fits, which is why no file may change when
  // partition 3 returns to the GPT.
  const std::string signature = "0x" + disk.table().substr(disk.table().find("label-id: 0x") + 12, 8);
  runTool("sgdisk -g " + disk.path() + " && sgdisk -h 1:2 " + disk.path() + " && sfdisk -q -Y dos --disk-id " +
          disk.path() + " " + signature + " && sgdisk -d 3 " + disk.path());
  const std::string volumes = disk.digest();
  expectSilence(recover({&disk}));
  EXPECT_EQ(disk.is(Bios::data).disk->scheme, kel::Scheme::gpt);
  EXPECT_EQ(disk.digest(), volumes);
}

TEST(Road, ADamagedOrMissingLoaderIsToldOfAndBecomesNoFallback) {
  constexpr std::size_t checksumAt = 152;
  // This checksum fits exactly these bytes, so it must be worked out again if the output of
  // makeKernel changes. It is needed for the second case: a single changed byte leaves the size
  // and the headers as they are and can be told by the checksum alone.
  const std::string sound = makeKernel(10, 0).replace(checksumAt, 4, bytesOfValue<std::uint32_t>(0x6bfc));
  const std::pair<std::optional<std::string>, const char*> cases[] = {
      {sound, nullptr},
      {std::string(sound).replace(900, 1, "x"), "boot loader is damaged"},
      {makeKernel(10, 0).substr(0, 900), "boot loader is damaged"},
      {std::string(1024, '\0'), "boot loader is damaged"},
      {std::nullopt, "No boot loader was found"}};
  Uefi10 disk;
  const std::string store = disk.store();
  for (const auto& [loader, words] : cases) {
    SCOPED_TRACE(words ? words : "sound");
    Files files = {{"EFI/Microsoft/Boot/BCD", store}};
    if (loader) files["EFI/Microsoft/Boot/bootmgfw.efi"] = *loader;
    disk.fillFat(Uefi10::esp, files);
    const std::string before = disk.digest();
    disk.deletePartitions("1");

    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(outcome.lines(outcome.troubles),
                AllOf(testing::SizeIs(words ? 1 : 0), Each(HasSubstr(words ? words : ""))));
    // A sound loader is copied to the fallback path, so the digest changes in the first round. In
    // the others nothing may be written, or a damaged file would become the loader that the
    // firmware falls back on.
    EXPECT_EQ(disk.digest() == before, words != nullptr);
  }
}

TEST(Road, AWriteThatFailsLeavesTheStoreWholeWithoutItsLog) {
  InstalledDisk disk("label: dos\n,4M,1,*\n,4M,7\n"), lost("label: dos\n");
  const std::string device = bcdDeviceOf(disk.was(1));
  disk.fillFat(1, biosBootFiles(makeStore(device, {{u"Windows", device}})), "BOOTMGR");
  giveNewSignature(disk, 2);
  copyDisk(disk, lost);
  for (int write = 2; write < 100; ++write) {  // the first is the table
    copyDisk(lost, disk);
    // One write fails and the later ones work again. The rounds go on as long as the user is told
    // of a trouble, and the first one without any must have the new device in the store.
    const RecoveryOutcome outcome = recover({&disk}, {.faults = "write " + std::to_string(write) + " fails"});
    const std::string store = disk.read(1, "Boot/BCD");
    // Equal sequence numbers, at bytes 4 and 8, mean that the hive was closed properly and is
    // complete without its log. A failed write may cost the change, but it must not leave a store
    // that can't be read on its own.
    ASSERT_EQ(store.substr(4, 4), store.substr(8, 4)) << "its sequence numbers after write " << write;
    ASSERT_THAT(deviceIn(store, firstEntry), testing::AnyOf(device, bcdDeviceOf(disk.is(1))));
    if (!outcome.troubles.empty()) continue;
    EXPECT_EQ(deviceIn(store, firstEntry), bcdDeviceOf(disk.is(1)));
    return;
  }
  FAIL() << "it never succeeded";
}

TEST(Road, AStoreOnAFullVolumeStaysWholeAndTheUserIsToldWhy) {
  constexpr std::size_t clusterSize = 2048, clusters = 2036;  // of a FAT of 4 MiB
  InstalledDisk disk("label: dos\n,4M,1,*\n,4M,7\n");
  const std::string device = bcdDeviceOf(disk.was(1)), store = makeStore(device, {{u"Windows", device}});
  Files files = biosBootFiles(store);
  // A file of 5000 bytes, say, takes 5000 / 2048 + 1 = 3 clusters. The ballast gets what remains
  // of the 2036, so there is no room for a second copy of the store.
  std::size_t taken = 1;  // by \Boot
  for (const auto& file : files) taken += file.second.size() / clusterSize + 1;
  files["ballast"] = std::string((clusters - taken) * clusterSize, 'x');
  disk.fillFat(1, files, "BOOTMGR");
  giveNewSignature(disk, 2);

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(HasSubstr("enough free space")));
  EXPECT_EQ(disk.read(1, "Boot/BCD"), store);
}

TEST(Road, AfterAFailedCommitNoFileChangesAndTheUserIsToldWhatWasDue) {
  Bios disk;
  giveNewSignature(disk, Bios::data);
  const std::string volumes = disk.digest();
  // The dash extends the fault to every later write, where the loop further up lets a single one
  // fail. The commit itself breaks off, so the repairs that depend on its table must not start.
  const RecoveryOutcome outcome = recover({&disk}, {.faults = "write 2- fails"});
  EXPECT_TRUE(outcome.error.failed());
  EXPECT_THAT(outcome.changes, IsEmpty());
  EXPECT_THAT(outcome.lines(outcome.troubles),
              ElementsAre(HasSubstr("recovery wasn't finished"), HasSubstr("couldn't be corrected")));
  EXPECT_EQ(disk.digest(), volumes);
}

// The firmware.

TEST(Road, AFirmwareEntryGivesALoadersPartitionItsGuidSlotAndType) {
  for (const std::string loader : {"shimx64.efi", "unheardof.efi"}) {
    SCOPED_TRACE(loader);
    // The partitions in front hold nothing that could be found, so slot 3 can't come from
    // counting. The firmware's entry has to supply it, along with the GUID and the type, even for
    // a loader whose name nobody knows.
    InstalledDisk disk("label: gpt\n,4M\n,4M\n,4M,U\n");
    disk.fillFat(3, {{"EFI/debian/" + loader, "loader"}});
    const MadePartition& esp = disk.was(3);
    const FirmwareFolder firmware;
    // Most of them lie at the same place: this one was on another disk.
    firmware.put("Boot0000", makeBootEntry(u"fedora", makeGptNode(disk.was(1).guid, 1, esp.start, esp.count) +
                                                          makeFileNode(u"\\EFI\\fedora\\shimx64.efi")));
    firmware.put("Boot0001", makeBootEntry(u"debian", makeGptNode(esp.guid, 3, esp.start, esp.count) +
                                                          makeFileNode(Common::fromUtf8("\\EFI\\debian\\" + loader))));
    firmware.setOrder({0, 1});
    const auto variables = firmware.variables();
    disk.wipeTables();

    expectSilence(recover({&disk}));
    EXPECT_EQ(disk.is(3).guid, esp.guid);
    EXPECT_EQ(disk.is(3).number, 3u);
    EXPECT_EQ(disk.is(3).typeGuid, Fdisk::GptType::efiSystem);
    EXPECT_EQ(firmware.variables(), variables);
  }
}

TEST(Road, BesideLinuxAnEfiSystemPartitionStaysAsItIsAndItsNewEntryIsLinuxs) {
  Uefi10 disk;
  Files files = efiBootFiles(disk.store());
  // Shim is what the firmware has to start, since it loads GRUB in its turn. So of the three
  // loaders on this volume the new entry must name shim, and not GRUB or Windows' bootmgfw.
  files["EFI/debian/grubx64.efi"] = files["EFI/debian/shimx64.efi"] = "signed";
  disk.fillFat(Uefi10::esp, files);
  const std::string table = disk.table(), volumes = disk.digest();
  disk.deletePartitions("1");
  const FirmwareFolder firmware;
  firmware.put("Boot0000", makeBootEntry(u"Network", makeNode(3, 11, std::string(33, '\0'))));
  firmware.setOrder({0});

  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  EXPECT_EQ(disk.table(), table);
  // Unlike on a disk with Windows alone, no loader may be copied to the fallback path here, so the
  // volume's digest has to stay the same.
  EXPECT_EQ(disk.digest(), volumes);
  EXPECT_THAT(firmware.listing(), AllOf(HasSubstr("\\EFI\\debian\\shimx64.efi"), testing::Not(HasSubstr("bootmgfw"))));
}

TEST(Road, OnAnMbrDiskAnEntryFollowsItsPartitionAndNotItsNumber) {
  // The numbers run against the order on the disk: partition 1 lies last. When partition 3 is made
  // again it takes the first slot, so an entry that was matched by number would end up at the
  // wrong partition.
  InstalledDisk disk("label: dos\n26624,4M,ef\n10240,8M,7\n2048,4M,7\n");
  disk.fillFat(1, efiBootFiles(makeStore(bcdDeviceOf(disk.was(1)), {{u"Windows", bcdDeviceOf(disk.was(2))}})));
  disk.fillNtfs(2, windowsFiles(disk.was(2)));
  disk.fillNtfs(3, {});
  const auto entryFor = [](const MadePartition& esp) {
    return makeBootEntry(u"Mine",
                         makeMbrNode(esp.disk->signature, esp.number, esp.start, esp.count) +
                             makeFileNode(u"\\EFI\\Microsoft\\Boot\\bootmgfw.efi"),
                         "WINDOWS");
  };
  const FirmwareFolder firmware;
  firmware.put("Boot0004", entryFor(disk.was(1)));
  firmware.setOrder({4});
  auto wanted = firmware.variables();
  giveNewSignature(disk, 3);

  EXPECT_THAT(recover({&disk}).troubles, IsEmpty());
  // The stored variable starts with four bytes of attributes; 7 stands for one that is kept
  // without power and open to boot services and the running system. As just this variable is
  // replaced in the snapshot, a changed order or an added entry also fails the comparison.
  wanted["Boot0004"] = bytesOfValue(7) + entryFor(disk.is(1));
  EXPECT_EQ(firmware.variables(), wanted);
}

TEST(Road, OnlyAnEfiSystemPartitionThatCameBackAndHasNoEntryGetsOne) {
  Uefi10 disk;
  const FirmwareFolder firmware;
  firmware.put("Boot0000", makeBootEntry(u"Network", makeNode(3, 11, std::string(33, '\0'))));
  firmware.setOrder({0});
  const auto variables = firmware.variables();

  disk.deletePartitions("2");
  // The EFI system partition never went away, so although the firmware has no entry for it, the
  // return of Windows alone is no reason to add one.
  expectSilence(recover({&disk}));
  EXPECT_EQ(firmware.variables(), variables);

  disk.deletePartitions("1");
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre("Windows 10: this computer's start menu"));
  std::string guid = disk.was(Uefi10::esp).guid.toString();
  // The listing shows GUIDs in lower case, unlike toString, so the text is converted before the
  // search.
  std::ranges::transform(guid, guid.begin(), ::tolower);
  EXPECT_THAT(firmware.listing(),
              AllOf(HasSubstr("Windows Boot Manager\tHD(1,GPT," + guid), HasSubstr("bootmgfw.efi")));
  EXPECT_EQ(firmware.variables().at("Boot0000"), variables.at("Boot0000"));
}
