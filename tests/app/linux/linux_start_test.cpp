// Real loaders and a real kernel start from disks that the automatic way has recovered.
#include "app/recovery/recovery_queue.h"
#include "app/recovery/search_region.h"
#include "app/recovery/undelete_class.h"
#include "app/wizard/commit_runner.h"
#include "boot/grub/linux_disk.h"
#include "boot/windows_files.h"
#include "engine/api_support.h"
#include "support/loop_device.h"
#include "support/machine.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not, testing::StartsWith;
using Lines = std::vector<std::string>;

// Loses partitions on small disks with Linux, recovers them without a user, and starts a machine
// from the result. A test installs a loader for the numbers of that moment, damages the table and
// calls recoverAutomatically(), which searches, queues, commits and returns a line for each thing
// changed for the systems. Loader, menu and /etc/fstab have to follow a root whose number changes,
// and must stay as they are when it gets the old one back. Starting is judged by what the machine
// prints, and this pattern holds the outputs, good and bad, that end the waiting.
const std::string ends = linuxIsUp + "|has failed|Press any key|Error [0-9]|" + menuIsReached;

/// Answers what was changed for the systems.
Lines recoverAutomatically(const LinuxDisk& disk) {
  const Recovery engine(disk.path());
  undelete_class search;
  search.method = undelete_class::complete;
  search.regions = collectSearchRegions();
  search.startSearch();
  // The steps do the work, and the last one returns false. Only then are the finds complete enough
  // to be queued, and what was queued is what the commit writes.
  while (search.searchStep()) {
  }
  EXPECT_TRUE(queueChosenPartitions(search.finds));
  const CommitResult result = commitFinds(search.finds, *Processor::makeCounted<LuProcessor::CommitImpl>());
  EXPECT_TRUE(result.isWhole());
  // A trouble fails the test here, so callers need to compare only the changes.
  EXPECT_THAT(RecoveryOutcome::lines(result.boot.troubles), IsEmpty());
  EXPECT_EQ(complaintsAbout(disk), "");
  return RecoveryOutcome::lines(result.boot.changes);
}

// The beginnings are enough, since the rest names the device. ElementsAre in the tests also fixes
// their order: loader, menu, fstab.
const auto loaderLine = StartsWith("Debian: the boot loader on");
const auto menuLine = StartsWith("Debian: the start menu on");
const auto fstabLine = StartsWith("Debian: /etc/fstab on");

std::string node(unsigned number) { return "/dev/nvme0n1p" + std::to_string(number); }

/// Three logical partitions behind one of data. The system names all by their numbers.
struct LogicalDisk : LinuxDisk {
  // These are the numbers in the full layout. was() and is() are asked with them even when the
  // partition has another number by now.
  static constexpr unsigned data = 5, root = 6, home = 7, swap = 8;

  LogicalDisk() : LinuxDisk("label: dos\n,8M,7\n,,E\n,8M,L\n,48M,L\n,8M,L\n,4M,S\n", 96) {
    fillExt(data, "/data");
    fillExt(home, "/home");
    fillSwap(swap);
  }

  // Home and swap follow the root directly, so fstab(6) names 6, 7 and 8. The comment, the tab and
  // the double spaces are there to be kept: only the numbers may change.
  static std::string fstab(unsigned number) {
    return "# mine\n" + node(number) + " / ext4 defaults 0 1\n" + node(number + 1) + "\t/home  ext4 defaults 0 2\n" +
           node(number + 2) + " none swap sw 0 0\n";
  }
  static std::string menu(unsigned number) { return linuxMenu("hd0,msdos" + std::to_string(number), node(number)); }

  /// While the root has that number.
  void install(unsigned number) {
    // Table of mounts, GRUB's prefix and menu all get the same number. If just one of them isn't
    // adapted later, expectFollowed() fails.
    fillExt(root, "/",
            rootFiles(fstab(number)) + kernelFiles() +
                grub2Files("(,msdos" + std::to_string(number) + ")/boot/grub", menu(number)));
    installGrub2(root);
  }

  void expectFollowed(unsigned number) {
    EXPECT_EQ(is(root).number, number);
    // Compares with the text as it would have been written for the new number, so a change
    // anywhere else in it shows up too.
    EXPECT_EQ(readExt(root, "etc/fstab"), fstab(number));
    EXPECT_EQ(readExt(root, "boot/grub/grub.cfg"), menu(number));
    EXPECT_THAT(startByBios(*this, ends), HasSubstr(linuxIsUp));
  }
};

class LinuxInGuest : public testing::Test {
  void SetUp() override { SKIP_WITHOUT_LOOP_DEVICES(); }
};

TEST_F(LinuxInGuest, StartsBesideWindowsWhenAPartitionComesBackInFrontOfItsRoot) {
  LogicalDisk disk;
  const StoreEntry entry = {u"Windows 7", bcdDeviceOf(disk.was(1)), u"\\Windows\\system32\\winload.exe"};
  disk.fillNtfs(1, biosBootFiles(makeStore(bcdDeviceOf(disk.was(1)), {entry})) + windowsFiles(disk.was(1)), "BOOTMGR");
  disk.deletePartitions("5");
  // Without the data partition the root is number 5, and Linux is installed like that. The
  // recovery brings the partition back, and the root becomes 6.
  disk.install(5);
  disk.deletePartitions("1");
  // Taken after the deletion and compared after the recovery: the contents of the Windows
  // partition must not be touched.
  const std::string windows = disk.digest(1);

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine, menuLine, fstabLine));
  disk.expectFollowed(6);
  EXPECT_TRUE(disk.is(1).isActive);
  EXPECT_EQ(disk.digest(1), windows);
}

TEST_F(LinuxInGuest, StartsWhenItsRootComesBackWithoutThePartitionInFrontOfIt) {
  LogicalDisk disk;
  disk.install(6);
  disk.deletePartitions("2");
  // 16384 sectors are the whole 8 MB of the data partition. Nothing is left there to find, so the
  // root moves up from 6 to 5.
  runTool("dd status=none if=/dev/zero bs=512 conv=notrunc count=16384 of=" + disk.path() +
          " seek=" + std::to_string(disk.was(disk.data).start));

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine, menuLine, fstabLine));
  disk.expectFollowed(5);
}

TEST_F(LinuxInGuest, StaysByteForByteWhenItsRootGetsItsNumberBack) {
  LogicalDisk disk;
  disk.install(6);
  disk.deletePartitions("5");
  // Makes sure that the start really is broken: GRUB looks on partition 6, which is the home
  // partition now.
  ASSERT_THAT(startByBios(disk, ends), HasSubstr("grub rescue>"));
  // The gap in front of the first partition holds GRUB's core and is compared as well, as a
  // needless change there would still start.
  const std::string before = disk.digest() + disk.digestOfGap();

  EXPECT_THAT(recoverAutomatically(disk), IsEmpty());
  EXPECT_EQ(disk.digest() + disk.digestOfGap(), before);
  disk.expectFollowed(6);
}

TEST_F(LinuxInGuest, StartsFromABootPartitionThatWeCantRead) {
  LinuxDisk disk("label: dos\n,,E\n,8M,L\n,64M,L\n,8M,L\n", 96);
  constexpr unsigned data = 5, boot = 6, root = 7;
  // GRUB is installed while the boot partition is number 5, for its neighbour in front is deleted.
  // The root goes by its UUID, which no renumbering changes.
  const std::string prefix = "(,msdos5)/boot/grub", uuid = "5a1ade00-0000-4000-8000-000000000002";
  const TemporaryFolder tree;
  const Files image = {{"boot/grub/i386-pc/core.img", makeGrub2Image("i386-pc", prefix, "btrfs")}};
  for (const auto& [path, contents] : kernelFiles() + grub2Files(prefix, linuxMenu("", "UUID=" + uuid)) + image)
    tree.put(path, contents);
  disk.put(Volume("mkfs.btrfs -qM --rootdir " + tree.path(), disk.was(boot).count * 512, 512), disk.was(boot).start);
  disk.fillExt(data, "/data");
  disk.fillExt(root, "/", rootFiles("UUID=" + uuid + " / ext4 defaults 0 1\n"), "ext4 -U " + uuid);
  disk.deletePartitions("5");
  disk.installGrub2(boot);
  const std::string before = disk.digest();

  // Only the loader outside the partitions is adapted. Menu and fstab name no number, and the
  // digest below shows that the Btrfs volume with its own core.img was left alone.
  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine));
  EXPECT_EQ(disk.is(boot).number, boot);
  EXPECT_EQ(disk.digest(), before);
  EXPECT_THAT(startByBios(disk, ends), HasSubstr(linuxIsUp));
}

struct BiosGptDisk : LinuxDisk {
  static constexpr unsigned root = 2;

  BiosGptDisk() : LinuxDisk("label: gpt\n,1M,21686148-6449-6E6F-744E-656564454649\n,48M,L\n", 64) {
    fillExt(root, "/",
            rootFiles(node(root) + " / ext4 defaults 0 1\n") + kernelFiles() +
                grub2Files("(,gpt2)/boot/grub", linuxMenu("", node(root))));
    installGrub2(root);
  }
};

TEST_F(LinuxInGuest, StartsByBiosFromAGptThatWasErased) {
  BiosGptDisk disk;
  runTool("wipefs -qaf " + disk.path());
  // Sector 0 also holds the first part of the loader. It is kept as wipefs left it and put back,
  // so that only the tables are lost.
  const std::vector<std::byte> first = disk.sector(0);
  disk.wipeTables();
  disk.setSector(0, first);
  const std::string before = disk.digest();

  EXPECT_THAT(recoverAutomatically(disk), IsEmpty());
  EXPECT_EQ(disk.digest(), before);
  EXPECT_THAT(startByBios(disk, ends), HasSubstr(linuxIsUp));
}

TEST_F(LinuxInGuest, StartsByBiosFromAGptInWhichItsSlotIsTaken) {
  BiosGptDisk disk;
  disk.deletePartitions("2");
  // The root lies in front of 50 MB and the new partition at 56 MB, so the two don't overlap. But
  // slot 2 is taken, and the root has to come back under another number.
  runTool("sgdisk -n 2:56M:+4M " + disk.path());

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine, menuLine, fstabLine));
  EXPECT_THAT(runTool("sgdisk -v " + disk.path()), HasSubstr("No problems found"));
  EXPECT_THAT(startByBios(disk, ends), HasSubstr(linuxIsUp));
}

TEST_F(LinuxInGuest, StartsWithSecureBootAndPartUuidsAfterAllPartitionsWereDeleted) {
  LinuxDisk disk("label: gpt\n,24M,U\n,40M,L\n,8M,L\n,4M,S\n", 80);
  // Reads the id from the table as it is now, so it has to be called before the partitions are
  // deleted. sfdisk prints capitals, hence the second tr.
  const auto name = [&](unsigned number) {
    return runTool("sfdisk --part-uuid " + disk.path() + " " + std::to_string(number) + " | tr -d '\\n' | tr A-F a-f")
        .insert(0, "PARTUUID=");
  };
  const std::string fstab = name(2) + " / ext4 defaults 0 1\n" + name(1) + " /boot/efi vfat defaults 0 1\n" + name(3) +
                            " /home ext4 defaults 0 2\n" + name(4) + " none swap sw 0 0\n";
  disk.fillExt(2, "/", rootFiles(fstab) + kernelFiles() + Files{{"boot/grub/grub.cfg", linuxMenu("", name(2))}});
  disk.fillExt(3, "/home");
  disk.fillSwap(4);
  const Files loaders = {
      {"EFI/debian/shimx64.efi", unpackedFile("shim-signed", "usr/lib/shim/shimx64.efi.signed")},
      {"EFI/debian/grubx64.efi",
       unpackedFile("grub-efi-amd64-signed", "usr/lib/grub/x86_64-efi-signed/grubx64.efi.signed")},
      {"EFI/debian/grub.cfg", "search.fs_uuid " + disk.uuid(2) +
                                  " root hd0,gpt2\nset prefix=($root)'/boot/grub'\nconfigfile $prefix/grub.cfg\n"}};
  disk.fillFat(1, loaders + Files{{"who", "/boot/efi"}});
  disk.deletePartitions("");
  const std::string root = disk.digest(2);

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine)) << "the fallback loader";
  // The root still names the PARTUUIDs from before the loss, so Linux can start only if the
  // partitions have them again.
  EXPECT_EQ(disk.digest(2), root);
  // The loaders are signed, and a single changed byte would make the signature invalid.
  for (const auto& [path, contents] : loaders) EXPECT_TRUE(disk.read(1, path) == contents) << path;
  // The two added texts end the waiting at once if the firmware refuses a loader.
  const std::string said = startWithSecureBoot(disk, ends + "|Security Violation|Access Denied");
  EXPECT_THAT(said, HasSubstr("Secure boot enabled"));
  EXPECT_THAT(said, HasSubstr(linuxIsUp));
}

TEST_F(LinuxInGuest, AnUnsignedGrubForUefiFollowsItsPartitionIntoAnotherSlot) {
  LinuxDisk disk("label: gpt\n,8M,U\n,8M,L\n");
  disk.fillFat(1, {{"EFI/Boot/bootx64.efi", makeGrub2Image("x86_64-efi", "(,gpt2)/boot/grub")}});
  disk.fillExt(2, "/", rootFiles("") + Files{{"boot/grub/grub.cfg", sayingMenu()}});
  disk.deletePartitions("2");
  runTool("sgdisk -n 2:40M:+4M " + disk.path());

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine));
  // The file must equal an image that was made for slot 3 from the start, so nothing but the
  // prefix may differ.
  EXPECT_TRUE(disk.read(1, "EFI/Boot/bootx64.efi") == makeGrub2Image("x86_64-efi", "(,gpt3)/boot/grub"));
  EXPECT_THAT(startByUefi(disk, ends), HasSubstr(menuIsReached));
}

struct LegacyForm {
  const char *name, *folder, *commands;
};

class GrubLegacyInGuest : public testing::TestWithParam<LegacyForm> {};

TEST_P(GrubLegacyInGuest, ReachesItsMenuAfterARenumbering) {
  LinuxDisk disk("label: dos\n,,E\n,8M,L\n,8M,L\n");
  const Files files = grubLegacyFiles(GetParam().folder);
  disk.fillExt(5, "/data");
  disk.fillExt(6, "/", rootFiles("") + files, "ext3");
  disk.deletePartitions("5");
  if (GetParam().name == std::string("EmbeddedStage2")) {
    // Fills stage2 up to 256 sectors, as many as the block list (hd0)1+256 names, and writes them
    // from sector 1 on, in front of the first partition.
    std::string stage2 = files.at("boot/grub/stage2");
    stage2.resize(256 * 512);
    ASSERT_TRUE(disk.io(IoOp::Write, 1, stage2.data(), 256).ok());
  }
  // GRUB Legacy counts from 0, so (hd0,4) is number 5, which the root has while the data partition
  // is gone. Afterwards it is number 6, or (hd0,5).
  disk.runGrubLegacy(std::string("root (hd0,4)\n") + GetParam().commands);
  ASSERT_THAT(startByBios(disk, ends), HasSubstr(menuIsReached));

  EXPECT_THAT(recoverAutomatically(disk), ElementsAre(loaderLine));
  EXPECT_EQ(disk.is(6).number, 6u);
  // A loader that starts but misses its menu stops at this prompt, so the waiting ends there too.
  EXPECT_THAT(startByBios(disk, ends + "|grub>"), HasSubstr(menuIsReached));
}

// Each form keeps the place of the next stage or of the menu in another way. A folder without
// "boot" is what a boot partition of its own has.
const LegacyForm legacyForms[] = {
    {"Stage1_5", "boot/grub", "setup (hd0)"},
    {"Stage1_5OnABootPartition", "grub", "setup (hd0)"},
    {"LinkedStage2", "boot/grub", "install /boot/grub/stage1 (hd0) /boot/grub/stage2 p /boot/grub/menu.lst"},
    {"EmbeddedStage2", "boot/grub", "install /boot/grub/stage1 (hd0) (hd0)1+256 (hd0,4)/boot/grub/menu.lst"},
};
// The names become parts of test names, so they may hold only letters, digits and underscores.
// "EmbeddedStage2" is also compared in the test.
INSTANTIATE_TEST_SUITE_P(Forms, GrubLegacyInGuest, testing::ValuesIn(legacyForms),
                         [](const auto& each) { return each.param.name; });

}  // namespace
