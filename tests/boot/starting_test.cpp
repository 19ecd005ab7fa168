// After a recovery or a copy, real firmware reaches a stand-in for Windows' boot manager.
#include <gmock/gmock.h>

#include "boot/installed_disk.h"
#include "boot/windows_files.h"
#include "engine/marked_partitions.h"
#include "support/firmware_folder.h"
#include "support/hive_log.h"
#include "support/machine.h"
#include "support/volume.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;

// The trailing slash lets a file name be appended directly, as in esp + "BCD".
const std::string esp = "EFI/Microsoft/Boot/";

using Installed = StartingWindowsDisk;

void expectStart(const DiskImage& disk, bool isUefi) {
  const std::string started = isUefi ? "bootmgfw.efi started" : "BOOTMGR started from sector 00000800";
  EXPECT_THAT((isUefi ? startByUefi : startByBios)(disk, started + "|Error|missing|No BOOTMGR"), HasSubstr(started));
}

// The store is a registry hive, so an element is read as the value "Element" of a key two levels
// below its object.
std::string elementOf(const std::string& store, const std::string& object, const std::string& element) {
  return hiveValue(store, "\\Objects\\" + object + "\\Elements\\" + element, "Element");
}

// Checks that a store leads to Windows: the object with the fixed GUID must name the partition
// that holds the store, and both device elements of entry 0 must name the partition of Windows.
// The loader's extension must suit the firmware, since a store taken over from the other kind
// would name the wrong program.
void expectStoreStarts(const std::string& store, const MadePartition& holder, const MadePartition& windows,
                       bool isUefi) {
  const std::string entry = Common::toUtf8(storeObjectName(0));
  EXPECT_EQ(elementOf(store, "{9dea862c-5cdd-4e70-acc1-f32b344d4795}", "11000001"), bcdDeviceOf(holder));
  EXPECT_EQ(elementOf(store, entry, "11000001"), bcdDeviceOf(windows));
  EXPECT_EQ(elementOf(store, entry, "21000001"), bcdDeviceOf(windows));
  EXPECT_THAT(elementOf(store, entry, "12000002"), HasSubstr(isUefi ? "winload.efi" : "winload.exe"));
}

// One way to lose partitions, and what the recovery is expected to do about it.
struct Loss {
  const char* name;
  bool isUefi;
  // A plain function pointer, so the lambdas in the table can't capture anything.
  void (*happen)(InstalledDisk&);
  // Whether the recovery must report a boot loader that it wrote.
  bool needsLoader;
};
// GoogleTest finds this by its name and signature, and prints the case's name in failures instead
// of the bytes of the struct.
void PrintTo(const Loss& loss, std::ostream* out) { *out << loss.name; }
struct RecoveredWindowsInGuest : testing::TestWithParam<Loss> {};

// Damages a disk that could start, recovers it, then checks in turn the report, the store, the
// drive letter and a real start. A wrong store thus shows up as a readable mismatch before the
// machine merely fails to boot.
TEST_P(RecoveredWindowsInGuest, Starts) {
  const Loss& loss = GetParam();
  Installed disk(loss.isUefi);
  loss.happen(disk);
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  // The flag converts to a count: false demands that no such line exists, true demands exactly
  // one.
  EXPECT_THAT(outcome.lines(outcome.changes), Contains(HasSubstr("the boot loader on")).Times(loss.needsLoader));
  expectStoreStarts(disk.read(1, loss.isUefi ? esp + "BCD" : "Boot/BCD"), disk.is(1), disk.is(2), loss.isUefi);
  // Windows looks up its drive letters in this key by the identity of the partition, so C: must
  // match the recovered one.
  EXPECT_EQ(hiveValue(disk.read(2, "Windows/System32/config/SYSTEM"), "\\MountedDevices", "\\DosDevices\\C:"),
            mountedDeviceOf(disk.is(2)));
  expectStart(disk, loss.isUefi);
}

// Among the MBR cases, only the zeroed sector 0 takes the boot code away, so only it expects a new
// loader. The three UEFI cases all expect one.
const Loss losses[] = {
    {"TheActivePartitionDeleted", false, [](InstalledDisk& disk) { disk.deletePartitions("1"); }, false},
    {"Sector0Zeroed", false, [](InstalledDisk& disk) { disk.wipeTables(); }, true},
    {"ANewTable", false, [](InstalledDisk& disk) { disk.sfdisk("label: dos\nlabel-id: 0xbad\n"); }, false},
    {"BothGptsWiped", true, [](InstalledDisk& disk) { disk.wipeTables(); }, true},
    {"TheEspDeleted", true, [](InstalledDisk& disk) { disk.deletePartitions("1"); }, true},
    {"AnMbrInUseOverTheGpt", true,
     [](InstalledDisk& disk) {
       // The wipe has to come first, as it would otherwise take the new table too. The new
       // partition begins at sector 81920, which is 40 MiB into the disk, and is 1 MiB long.
       disk.wipeTables();
       disk.sfdisk("label: dos\nstart=81920,size=2048,type=7\n");
     },
     true},
};
// GoogleTest accepts only letters, digits and underscores in these names, and each must be unique
// within the suite.
INSTANTIATE_TEST_SUITE_P(, RecoveredWindowsInGuest, testing::ValuesIn(losses),
                         [](const auto& loss) { return loss.param.name; });

// What the disk and the firmware hold when the EFI system partition is lost, and the title of the
// entry that must start afterwards.
struct EspLoss {
  const char* name;
  bool hasLinux;
  bool keepsEntry;  // some firmware drops an entry whose partition it misses
  const char* started;
  // The default lets the other rows leave it out.
  bool losesSlot = false;  // to a partition that somebody has made since
};
void PrintTo(const EspLoss& loss, std::ostream* out) { *out << loss.name; }
struct RecoveredEspInGuest : testing::TestWithParam<EspLoss> {};

// The same firmware folder serves before and after: it gets one entry, the partition is deleted
// and recovered, and the machine then starts from what the folder holds. The title that the
// firmware prints tells which entry was used.
TEST_P(RecoveredEspInGuest, IsStartedByItsEntryInTheFirmware) {
  const EspLoss& loss = GetParam();
  Installed disk(true);
  const std::string loader = makeEfiStandIn();
  Files files = {{esp + "bootmgfw.efi", loader}, {esp + "BCD", disk.read(1, esp + "BCD")}};
  if (loss.hasLinux) files["EFI/debian/shimx64.efi"] = loader;
  disk.fillFat(1, files);
  const FirmwareFolder firmware;
  const MadePartition& was = disk.was(1);
  // The path names the partition by GUID, number, start and length, all taken from before the
  // loss. It is the kind of entry that a firmware would have kept.
  const std::string windows =
      makeGptNode(was.guid, 1, was.start, was.count) + makeFileNode(u"\\EFI\\Microsoft\\Boot\\bootmgfw.efi");
  // Without the Windows entry the slot still isn't empty: it holds a network entry, which leads to
  // no partition.
  firmware.put("Boot0000", loss.keepsEntry ? makeBootEntry(u"As before", windows)
                                           : makeBootEntry(u"Network", makeNode(3, 11, std::string(33, '\0'))));
  firmware.setOrder({0});
  disk.deletePartitions("1");
  // This can only run after the deletion, because number 1 is taken until then. The recovered
  // partition must then live under another number, though the entry still says 1.
  if (loss.losesSlot) runTool("sgdisk -n 1:81920:+1M " + disk.path());

  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  expectStoreStarts(disk.read(1, esp + "BCD"), disk.is(1), disk.is(2), true);
  // The four dots stand for the entry's number, which may differ from 0000. The second matcher
  // makes sure that the chosen entry really reached the loader.
  EXPECT_THAT(startByUefiWith(firmware, disk, "bootmgfw.efi started"),
              testing::AllOf(testing::ContainsRegex("starting Boot.... \"" + std::string(loss.started)),
                             HasSubstr("bootmgfw.efi started")));
}

// If the old entry survives, it must be the one that starts, even where Linux is present. If it is
// gone, Debian's loader is expected to start where there is one, and otherwise Windows.
const EspLoss espLosses[] = {
    {"BesideLinux", true, true, "As before"},
    {"BesideLinuxWithoutEntry", true, false, "debian"},
    {"InAnotherSlot", false, true, "As before", true},
    {"WithoutEntry", false, false, "Windows Boot Manager"},
};
INSTANTIATE_TEST_SUITE_P(, RecoveredEspInGuest, testing::ValuesIn(espLosses),
                         [](const auto& loss) { return loss.param.name; });

/// Brings the first disk's Windows behind the second disk's partitions, or in the place of its Windows.
RecoveryOutcome copyWindows(const InstalledDisk& from, const InstalledDisk& to, bool takesPlace = false,
                            std::uint32_t command = EngineCommand::copyPartition) {
  namespace Do = EngineCommand;
  constexpr std::uint64_t secondDisk = 5;
  const Recovery engine(from.path() + ":" + to.path());
  // A braced list can't be an operand of the conditional below, so this choice gets its type here.
  const std::pair<std::uint32_t, std::uint64_t> behind = {Do::setOperationDisk, secondDisk};
  // The source is selected before the command that acts on it. The length is that of the source,
  // so the new partition is neither shrunk nor grown. An empty description means that the engine
  // took the whole step.
  EXPECT_EQ(queueStep({{Do::selectHolderAtSector, from.was(2).start},
                       {command, 0},
                       {Do::setFileSystem, 0},
                       takesPlace ? std::pair(Do::setOperationArea, partitionAt(to.was(2).start, secondDisk)) : behind,
                       {Do::setLength, from.was(2).count}})
                .describe(),
            u"");
  lu_api_set(Do::prepareCommit, 1);
  RecoveryOutcome outcome;
  // Only the report part of the outcome is assigned, which is enough for lines() to be used on it.
  static_cast<kel::BootReport&>(outcome) = lu_api_bootRestore();
  EXPECT_EQ(lastError().describe(), u"");
  return outcome;
}

// Goes from BIOS to UEFI, from UEFI to UEFI, and from UEFI to BIOS with the boot files on NTFS and
// on FAT. The target has only an empty first partition, so the start files have to come from the
// copied Windows.
TEST(CopiedWindowsInGuest, StartsByTheFirmwareOfItsNewDisk) {
  const std::pair<bool, std::string> cases[] = {{false, "ESP"}, {true, "ESP"}, {true, "NTFS"}, {true, "FAT"}};
  for (const auto& [fromUefi, holder] : cases) {
    SCOPED_TRACE(holder);
    const bool toUefi = holder == "ESP";
    const Installed from(fromUefi);
    InstalledDisk to(toUefi ? "label: gpt\n,4M,U" : "label: dos\n,4M,7,*");
    holder == "NTFS" ? to.fillNtfs(1, {}) : to.fillFat(1, {});
    // Compared after the copy, to prove that the source disk was left untouched.
    const std::string before = from.digest();
    const RecoveryOutcome outcome = copyWindows(from, to);
    EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
    EXPECT_EQ(from.digest(), before);

    MadeWorkspace views;
    const auto now = views.add()->add(to);
    // The holder and the copy. The assertion ends the test here if one is missing, as the lines
    // below index both.
    ASSERT_EQ(now->partitions.size(), 2u);
    expectStoreStarts(to.read(1, toUefi ? esp + "BCD" : "Boot/BCD"), *now->partitions[0], *now->partitions[1], toUefi);
    const std::string hive = to.read(*now->partitions[1], "Windows/System32/config/SYSTEM");
    EXPECT_EQ(hiveValue(hive, "\\MountedDevices", "\\DosDevices\\C:"), mountedDeviceOf(*now->partitions[1]));
    // Only a BIOS start is held to the language file. For UEFI the left side is already true and
    // nothing is read.
    EXPECT_TRUE(toUefi || to.read(1, "Boot/en-US/bootmgr.exe.mui") == "texts");
    expectStart(to, toUefi);
  }
}

// The first round has no file small enough to fit, the second has one. Both must report one
// trouble, and neither may leave a boot manager behind.
TEST(CopiedWindows, OnAFullPartitionSaysWhatItChangedAndLeavesNoBootManagerWithoutItsFiles) {
  for (const bool hasRoomForOne : {false, true}) {
    Installed from(false);
    Files windows = windowsFiles(from.was(2));
    windows["Windows/Boot/EFI/bootmgfw.efi"] = makeKernel(10, 0);
    if (hasRoomForOne) windows["Windows/Boot/EFI/boot.stl"] = "small";
    // 2 << 20 is 2,097,152 bytes, as much as the whole 2 MiB partition, so the file can't fit
    // beside the file system's own structures.
    windows["Windows/Boot/EFI/memtest.efi"] = std::string(2 << 20, 'm');
    from.fillNtfs(2, windows);
    InstalledDisk to("label: gpt\n,2M,U");
    to.fillFat(1, {});

    const RecoveryOutcome outcome = copyWindows(from, to);
    EXPECT_THAT(outcome.lines(outcome.troubles), testing::ElementsAre(HasSubstr("couldn't all be put in place")));
    EXPECT_THAT(outcome.lines(outcome.changes), Contains(HasSubstr("the boot loader on")).Times(hasRoomForOne));
    // A missing folder only gives an error message, which is discarded, so the first round expects
    // empty output. In the second, boot.stl must be the only file listed.
    EXPECT_EQ(outputOf("mdir -b -i " + to.path() + "@@1M ::" + esp + " 2>/dev/null"),
              hasRoomForOne ? "::/" + esp + "boot.stl\n" : "");
  }
}

// These boot managers are bare text without a version, so memtest.exe beside them has to tell
// their age. The copy brings 6.2: against 10.0 the present file stays, against 5.0 it is replaced.
TEST(CopiedWindows, ReplacesNoBootManagerThatIsNewer) {
  const std::string bootmgr = "\xE9 of the copy", present = "\xE9 of another";
  Installed from(true);
  Files windows = windowsFiles(from.was(2));
  windows["Windows/Boot/PCAT/bootmgr"] = bootmgr;
  windows["Windows/Boot/PCAT/memtest.exe"] = makeKernel(6, 2, false);
  from.fillNtfs(2, windows);
  // The first pair is spelled out to give the list its type, which the second then takes on.
  for (const auto& [major, kept] : {std::pair(10, present), {5, bootmgr}}) {
    InstalledDisk to("label: dos\n,4M,7,*");
    to.fillNtfs(1, {{"bootmgr", present}, {"Boot/memtest.exe", makeKernel(major, 0, false)}});
    EXPECT_THAT(copyWindows(from, to).troubles, IsEmpty());
    EXPECT_EQ(to.read(1, "bootmgr"), kept) << major;
    // A store is needed in both rounds, also where the boot manager was kept.
    EXPECT_NE(to.read(1, "Boot/BCD"), "");
  }
}

// The key "Later" exists only in the log: the store on the disk is the older one, marked as open.
// Finding the key in the new store proves that the log was applied before the store was used.
TEST(CopiedWindows, StartsThoughTheStoreOfItsOriginWasNotClosed) {
  Installed from(true);
  const std::string store = from.read(1, esp + "BCD");
  MemoryDir folder;
  folder.put("BCD", store);
  // Changes the folder's copy, while the string in store stays as it was. The log below is made
  // from the two.
  ASSERT_TRUE(Fdisk::openHiveFile(folder, u"BCD", false)->createKey(u"Later"));
  from.fillFat(1, {{esp + "bootmgfw.efi", makeKernel(10, 0)},
                   {esp + "BCD", leaveHiveOpen(store)},
                   {esp + "BCD.LOG1", makeHiveLog(store, folder.contents("BCD"))}});
  InstalledDisk to("label: dos\n,4M,7,*");
  to.fillNtfs(1, {});
  const RecoveryOutcome outcome = copyWindows(from, to);
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  EXPECT_THAT(lookUp(to.read(1, "Boot/BCD")), HasSubstr("/Later,KEY"));
}

// The count of two shows that the copy replaced the old Windows instead of joining it. Entry 0
// must now name the copy, while the store stays on the same EFI system partition.
TEST(CopiedWindows, StartsByTheEntryOfTheOneWhosePlaceItTakes) {
  const Installed from(true);
  Installed to(true);
  EXPECT_THAT(copyWindows(from, to, true).troubles, IsEmpty());
  MadeWorkspace views;
  const auto now = views.add()->add(to);
  ASSERT_EQ(now->partitions.size(), 2u);
  expectStoreStarts(to.read(1, esp + "BCD"), to.was(1), *now->partitions[1], true);
}

// The store remains on the first disk and must point across to the second, whereas the drive
// letter is checked in the hive that moved along.
TEST(MovedWindows, KeepsItsMenuAndItsLetterOnAnotherDisk) {
  const Installed from(false);
  InstalledDisk to("label: dos\n,4M,7");
  EXPECT_THAT(copyWindows(from, to, false, EngineCommand::changePartition).troubles, IsEmpty());
  MadeWorkspace views;
  const auto now = views.add()->add(to);
  ASSERT_EQ(now->partitions.size(), 2u);
  const MadePartition& windows = *now->partitions[1];
  expectStoreStarts(from.read(1, "Boot/BCD"), from.was(1), windows, false);
  EXPECT_EQ(hiveValue(to.read(windows, "Windows/System32/config/SYSTEM"), "\\MountedDevices", "\\DosDevices\\C:"),
            mountedDeviceOf(windows));
}

TEST(MovedWindows, IsNamedOnItsNewDiskByBootIni) {
  const auto pathTo = [](const std::string& place) { return "multi(0)disk(0)" + place + "\\windows"; };
  // The path occurs twice, as the default and in the list, so a repair that changes only one of
  // them fails the comparison.
  const auto menuFor = [&](const std::string& place) {
    return "[boot loader]\r\ndefault=" + pathTo(place) + "\r\n[operating systems]\r\n" + pathTo(place) + "=\"XP\"\r\n";
  };
  InstalledDisk from("label: dos\n,4M,7,*\n,8M,7"), to("label: dos\n,4M,7\n,4M,7");
  from.fillNtfs(1, {{"boot.ini", menuFor("rdisk(0)partition(2)")}, {"ntldr", biosLoader}}, "NTLDR");
  from.fillNtfs(2, windowsFiles(from.was(2)));
  EXPECT_THAT(copyWindows(from, to, false, EngineCommand::changePartition).troubles, IsEmpty());
  // The second disk is rdisk(1), as disks count from 0. Partitions count from 1 and two were there
  // already, so the moved one is partition(3).
  EXPECT_EQ(from.read(1, "boot.ini"), menuFor("rdisk(1)partition(3)"));
}

// Entry 0 must still start the Windows that was there before, and the copy is expected as a
// further entry.
TEST(CopiedWindows, JoinsTheMenuOfAnotherThatIsThere) {
  const Installed from(false), to(true);
  const RecoveryOutcome outcome = copyWindows(from, to);
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  const std::string store = to.read(1, esp + "BCD");
  expectStoreStarts(store, to.was(1), to.was(2), true);
  // The line break ends the title, so a longer one that merely begins with "Windows" doesn't pass.
  EXPECT_THAT(lookUp(store), HasSubstr("12000004/Element,SZ,Windows\n"));
}

}  // namespace
