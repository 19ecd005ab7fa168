// What people read who bring back the partitions of a Windows or a Linux.
#include "app/walk.h"
#include "boot/grub/linux_disk.h"
#include "boot/windows_files.h"
#include "support/machine.h"
#include "support/volume.h"

namespace {

class WindowsRecovery : public Walk {
 protected:
  /// Somebody has made a new table with the data partition in it, so the disk's new signature stays.
  void loseTableAndProceed() {
    // The place is taken from the disk as it was made, since the table that held it is about to
    // go.
    const MadePartition& data = disk.was(BiosWindowsDisk::data);
    disk.wipeTables();
    // Type 7 is the MBR's number for NTFS. This partition alone gets into the new table and isn't
    // marked active, so all else has to come from the search.
    outputOf("echo " + std::to_string(data.start) + "," + std::to_string(data.count) + ",7 | sfdisk " + disk.path() +
             " 2>&1");
    start("SALVADEX_DISKS=" + disk.path());
    pass({"Nothing is written to your disks", "How do you want to search?", "The search is finished",
          "Your disks after the recovery"});
    see("starts from these partitions");
    press("Proceed");
  }

  BiosWindowsDisk disk;
};

TEST_F(WindowsRecovery, SaysWhatWasChangedAndShowsTheMenusNameAsItIs) {
  // The name holds what looks like a markup tag. The page must show it letter for letter and not
  // turn the 7 italic.
  const StoreEntry entry = {u"Windows <i>7", bcdDeviceOf(disk.was(disk.windows)), u"\\Windows\\system32\\winload.exe"};
  disk.fillNtfs(disk.boot, biosBootFiles(makeStore(bcdDeviceOf(disk.was(disk.boot)), {entry})), "BOOTMGR");
  loseTableAndProceed();
  see("So that Windows <i>7 can start, Salvadex changed:");
  EXPECT_TRUE(sees("Your partitions are back."));
  EXPECT_TRUE(sees("Windows' drive letters"));
  press("Close");
  seeEnd();
  // The new table had no active partition, so this flag can only have come from the recovery.
  EXPECT_TRUE(disk.is(disk.boot).isActive);
}

TEST_F(WindowsRecovery, WarnsInPlaceOfTheCongratulation) {
  Files files = windowsFiles(disk.was(disk.windows));
  // A hibernation file of 4096 bytes, of which only the signature "hibr" at its start is filled.
  files["hiberfil.sys"] = "hibr" + std::string(4092, '\0');
  disk.fillNtfs(disk.windows, files);
  loseTableAndProceed();
  see("Your partitions are back, but Windows 7 may not start: Windows is hibernated");
  EXPECT_TRUE(sees("the boot loader on")) << "sector 0 is no file of Windows";
  // Neither text may appear: the files inside the hibernated Windows volume stay unchanged, while
  // the boot loader is still reported.
  EXPECT_FALSE(sees("start menu on") || sees("drive letters"));
  press("OK");
  seeEnd();
}

using WindowsRecoveryInGuest = Walk;

// Goes beyond the wizard's own words: the recovered disk is really started, once by BIOS and once
// by UEFI.
TEST_F(WindowsRecoveryInGuest, AWipedDiskStartsOnceTheWizardIsThrough) {
  for (const bool isUefi : {false, true}) {
    StartingWindowsDisk disk(isUefi);
    disk.wipeTables();
    start("SALVADEX_DISKS=" + disk.path());
    pass({"Nothing is written to your disks", "How do you want to search?", "The search is finished",
          "Your disks after the recovery"});
    see("starts from these partitions");
    press("Proceed");
    see("So that Mine can start, Salvadex changed:");
    press("Close");
    seeEnd();
    const std::string started = isUefi ? "bootmgfw.efi started" : "BOOTMGR started";
    // The pattern names the texts of a failure as well, but the test passes only if the output has
    // the text of a start.
    EXPECT_NE((isUefi ? startByUefi : startByBios)(disk, started + "|Error|missing").find(started), std::string::npos);
  }
}

struct LinuxRecovery : Walk {
  /// The result page names the root as it will be.
  void proceed(const DiskImage& disk, const std::string& root,
               const std::string& summary = "starts from these partitions") {
    start("SALVADEX_DISKS=" + disk.path());
    // The root is looked for by its number and file system, for instance "6, Ext4".
    pass({"Nothing is written to your disks", "How do you want to search?", "The search is finished", root + ", Ext4"});
    see(summary);
    press("Proceed");
  }
};

TEST_F(LinuxRecovery, NamesEachFileThatFollowed) {
  // Partition 2 is the extended one, so the 8 MiB and 16 MiB partitions inside it are numbers 5
  // and 6.
  LinuxDisk disk("label: dos\n,4M,7\n,,E\n,8M,L\n,16M,L\n");
  disk.fillExt(5, "/data");
  // It was installed after the partition in front had gone.
  const std::string image = makeGrub2Image("i386-pc", "(,msdos5)/boot/grub");
  // The root is number 6 here, yet its fstab, menu and boot image all say 5, the number that it
  // has while the partition in front is gone. When that one comes back the root is 6 again, and
  // all three have to follow.
  disk.fillExt(
      6, "/",
      rootFiles("/dev/sda5 / ext4 defaults 0 1\n") + Files{{"boot/vmlinuz", ""},
                                                           {"boot/grub/grub.cfg", linuxMenu("hd0,msdos5", "/dev/sda5")},
                                                           {"boot/grub/i386-pc/core.img", image}});
  putGrub2(disk, image);
  disk.deletePartitions("5");
  proceed(disk, "6");
  see("So that Debian can start, Salvadex changed:");
  EXPECT_TRUE(sees("Your partitions are back."));
  for (const char* line : {"the boot loader on", "the start menu on", "/etc/fstab on"}) EXPECT_TRUE(sees(line)) << line;
  press("Close");
  seeEnd();
}

TEST_F(LinuxRecovery, TellsWhatIsLeftToDoThoughTheSystemStarts) {
  // The first type is that of a BIOS boot partition. It begins at sector 2048, the place that the
  // page names later.
  LinuxDisk disk("label: gpt\n,1M,21686148-6449-6E6F-744E-656564454649\n,8M,L\n");
  disk.fillExt(2, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", ""}});
  disk.wipeTables();
  // The boot image goes to sector 2048, inside the lost BIOS boot partition. The system starts
  // from there even without a table entry, but the user is told to make one that protects the
  // place.
  putGrub2(disk, makeGrub2Image("i386-pc", "(,gpt2)/boot/grub"), 2048);
  proceed(disk, "2");
  see("create a partition of the type \"BIOS boot\" that begins at sector 2048");
  EXPECT_TRUE(sees("Your partitions are back."));
  press("Close");
  seeEnd();
}

/// As Windows leaves a disk that it has initialised.
const char* const onlyReserved =
    "label: gpt\nfirst-lba: 34\nstart=34,size=32734,type=E3C9E316-0B5C-4DB8-817D-F92DF00215AE";

/// As systems have it in their root volume. It begins so far behind that, where a quick search finds it.
void putSwapFile(LinuxDisk& disk, unsigned root, std::uint64_t mebibytes) {
  const std::uint64_t start = disk.was(root).start, sectors = mebibytes * 2048;
  // Eight sectors of 512 bytes make a block of 4096. With 3 MiB that is 6144 sectors, thus block
  // 768 of the root volume.
  const std::string block = std::to_string(sectors / 8);
  // Clearing the flags turns off extents, so block[0] is a plain block number. Only this first
  // block is entered and marked as used, though the size says 2 MiB.
  runTool("printf 'write /dev/null swapfile\nsif swapfile flags 0\nsif swapfile size 2097152\nsif swapfile block[0] " +
          block + "\nsetb " + block + "\n' | debugfs -w -f - '" + disk.path() +
          "?offset=" + std::to_string(start * 512) + "'");
  // A real swap area is laid exactly where the file's first block points, so a search that reads
  // sectors comes upon it.
  disk.put(makeVolume("mkswap", 2 << 20), start + sectors);
}

// The reserved partition ends at sector 32767. It overlaps the EFI partition, which begins at
// 2048, but not the root at 43008, so only the root can come back.
TEST_F(LinuxRecovery, NamesWhatAReservedPartitionKeepsOffButNoSwapFile) {
  LinuxDisk disk("label: gpt\n,20M,U\n,8M,L\n");
  disk.fillFat(1, {{"EFI/debian/grubx64.efi", ""}});
  // The EFI partition must be formatted by now, as its UUID goes into the root's fstab.
  const std::string fstab = "UUID=" + disk.uuid(1) + " /boot/efi vfat umask=0077 0 1\n";
  disk.fillExt(2, "/", rootFiles(fstab) + Files{{"boot/grub/grub.cfg", ""}});
  putSwapFile(disk, 2, 3);
  disk.wipeTables();
  disk.sfdisk(onlyReserved);
  proceed(disk, "2", "Not restored, and left as it is");
  see("Some of your partitions are back, but not all.");
  EXPECT_TRUE(sees("the empty reserved partition that Windows makes"));
  EXPECT_TRUE(sees("Debian may not start: Its EFI partition isn't restored"));
  // The swap area belongs to a file in the root volume, so the page mustn't list it as a lost
  // partition.
  EXPECT_FALSE(sees("left as it is") || sees("installation medium") || sees("/boot/efi") || sees("swap"));
  press("OK");
  seeEnd();
}

TEST_F(LinuxRecovery, DoesntSearchOnForWhatAReservedPartitionKeepsOff) {
  LinuxDisk disk("label: gpt\n,40M,L\n");
  disk.fillExt(1, "/", rootFiles(""));
  // At 20 MiB into the root, the swap area begins at sector 43008, behind the reserved partition.
  // Nothing keeps it off, so it would be offered if it were taken for a partition.
  putSwapFile(disk, 1, 20);
  disk.wipeTables();
  disk.sfdisk(onlyReserved);
  start("SALVADEX_DISKS=" + disk.path());
  pass({"Nothing is written to your disks", "How do you want to search?", "The search is finished",
        "Another partition is in the way"});
  see("another partition is in its way");
  // The root was found and is merely blocked, so a more thorough search would bring nothing.
  EXPECT_FALSE(sees("every sector") || sees("swap"));
}

/// The user does what the page says, and the wizard stays open.
TEST_F(LinuxRecovery, FindsWhatAReservedPartitionKeptOffOnceThatIsDeleted) {
  const std::string mode = "How do you want to search?";
  const auto goBack = [&] {
    press("Back");
    see("The search is finished");
    press("Back");
    see(mode);
  };
  const std::function<void()> automatically = [&] {
    goBack();
    press("Next");
  };
  const std::function<void()> inChosenPlaces = [&] {
    goBack();
    press("Let me choose");
    press("Next");
    see("Where shall the search look?");
    type("space Return");
    pass({"How thorough shall the search be?"});
  };
  // This way is offered on the result page itself, so it needs no goBack first.
  const std::function<void()> inEverySector = [&] {
    press("Search every sector");
    press("Next");
  };
  // Each round gets a fresh disk and a fresh start, because the round before has removed the
  // reserved partition from its own.
  for (const auto& searchAgain : {automatically, inChosenPlaces, inEverySector}) {
    LinuxDisk disk("label: gpt\n,40M,L\n");
    disk.fillExt(1, "/", rootFiles(""));
    disk.wipeTables();
    disk.sfdisk(onlyReserved);
    start("SALVADEX_DISKS=" + disk.path());
    pass({"Nothing is written to your disks", mode, "The search is finished"});
    see("What was found can't come back yet");
    // An empty table takes the place of the one with the reserved partition, while the wizard
    // still shows its old result.
    disk.sfdisk("label: gpt");
    outputOf("touch -d @0 " + disk.path());  // or it looks as if our program had written
    searchAgain();
    see("Found, ");
  }
}

TEST_F(LinuxRecovery, WarnsOfAFolderWhosePartitionIsNotBack) {
  LinuxDisk disk("label: gpt\n,8M,L\n,16M,L\n");
  // Filled before the root, whose fstab needs this volume's UUID.
  disk.fillExt(2, "/home");
  disk.fillExt(1, "/", rootFiles("UUID=" + disk.uuid(2) + " /home ext4 defaults 0 2\n"));
  // Somebody has made another one in its room.
  disk.deletePartitions("");
  // The new partition begins 8 MiB into the old /home, which is 16 MiB long. The two overlap, so
  // /home can't be restored.
  outputOf("echo 'start=" + std::to_string(disk.was(2).start + 16384) + ",size=4M' | sfdisk -q --append " +
           disk.path());
  proceed(disk, "2");
  see("Debian may not start: Its /etc/fstab requires the partition for /home, and that one isn't restored.");
  press("OK");
  seeEnd();
}

}  // namespace
