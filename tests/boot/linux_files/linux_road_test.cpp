// From a loss to a Linux whose files name its partitions: survey, commit and repairs together, on disk images.
#include <gmock/gmock.h>

#include "boot/grub/linux_disk.h"
#include "boot/linux_files/partition_name.h"
#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"
#include "text_file.h"

using RestoreAnywhere::partUuidOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;

namespace {

// Stands for the disk in leftOutVolumes. The tests that use it give recover a single disk.
constexpr std::uint64_t firstDisk = 3;  // as the engine counts
// Each root is made with this UUID, so a line that names it stays right whatever number the
// partition gets.
const std::string rootUuid = "5a1ade00-0000-4000-8000-000000000001", menuPath = "boot/grub/grub.cfg";

struct RootDisk : LinuxDisk {
  using LinuxDisk::LinuxDisk;

  /// The script is for debugfs.
  void fillRoot(unsigned number, Files files, const std::string& options = {}, const std::string& script = {}) {
    files.merge(rootFiles("", "Testix 1") + Files{{"boot/vmlinuz", "kernel"}});
    fillExt(number, "/", files, "ext4 -I 256 -U " + rootUuid + ' ' + options);
    // The script stands between single quotes for the shell: it may have several lines, but no
    // single quote of its own.
    runTool("echo '" + script + "' | debugfs -w -f - " + volumeOf(number));
  }

  // The ext tools find the volume within the image by its offset in bytes: a start at sector 2048
  // gives offset=1048576. It comes from was(), the partition as it was made, so this also works
  // while the table has lost it. The quotes keep the shell from taking the question mark as a
  // pattern.
  std::string volumeOf(unsigned number) const {
    return "'" + path() + "?offset=" + std::to_string(was(number).start * 512) + "'";
  }
  // Complaints of debugfs are thrown away, so the answer about a file that doesn't exist is empty.
  // Tests use that to see that a file is gone.
  std::string ask(unsigned number, const std::string& request) const {
    return runTool("{ debugfs -R '" + request + "' " + volumeOf(number) + " 2>/dev/null; }");
  }
};

/// The Linux was installed as number 5, after a partition in front of it had been deleted.
struct ShiftingDisk : RootDisk {
  // The extended partition has the first slot, so the logical ones are 5 to 9. Deleting 5 moves
  // the others down by one: the root from 6 to 5, /home from 7 to 6, the swap area from 8 to 7.
  // When 5 comes back they move up again, and names written in between are wrong.
  ShiftingDisk() : RootDisk("label: dos\nlabel-id: 0x600d\n,,E\n,4M,c\n,8M\n,4M\n,2M,S\n,4M,c\n") {
    fillFat(5, {{"letter.txt", "Dear"}});
    fillExt(home, "/home");
    fillSwap(8);
    deletePartitions("5");
  }
  // These count as the disk was made, with partition 5 in place. The constructor has deleted it
  // already, so in the table the root is number 5 until the recovery.
  static constexpr unsigned root = 6, home = 7, last = 9;
};

// Only the names of the root, of /home and of the swap area depend on the number: for 5 they are
// /dev/sda5, PARTUUID=0000600d-06 and /dev/sda7. The other lines are the same for each root, so
// comparing with fstabFor(6) also shows that they were left alone. The 0 before the number of
// /home allows for one digit only.
std::string fstabFor(int root) {
  const auto number = [&](int behind) { return std::to_string(root + behind); };
  return "# / was on /dev/sda5 during installation\n/dev/sda" + number(0) + "  /\text4  errors=remount-ro 0 1\n" +
         "PARTUUID=0000600d-0" + number(1) + " /home ext4 defaults\n/dev/sda" + number(2) +
         " none swap sw 0 0 # sleeps here\n" +
         "server:/export /mnt nfs defaults 0 0\n//server/share /media cifs guest 0 0\n/home/www /srv none bind 0 0\n"
         "/dev/mapper/vg-var /var ext4 defaults 0 2\n/swapfile swap swap sw 0 0\n/dev/sdb5 /opt xfs defaults 0 2\n";
}

// The first entry follows the root, with resume two numbers behind it. The others are fixed: in
// 'By UUID' the search decides, so its msdos5 may stay, and 'On btrfs' is on another disk. A
// corrected menu must therefore equal menuFor(6) in every byte.
std::string menuFor(int root) {
  const std::string own = std::to_string(root);
  return "set default=0\nfunction load {\n  insmod ext2\n}\nmenuentry \"Bob's Linux\" --class os {\n\tset "
         "root='hd0,msdos" +
         own + "'\n\tlinux\t/boot/vmlinuz  root=/dev/sda" + own + " ro resume=/dev/sda" + std::to_string(root + 2) +
         "\n} # first\nmenuentry 'Reboot' { reboot }\nsubmenu 'More' {\n\tmenuentry 'By UUID' {\n\t\tset "
         "root='hd0,msdos5'\n"
         "\t\tsearch --fs-uuid --set=root --hint-bios=hd0,msdos5 " +
         rootUuid + "\n\t\tlinux /boot/vmlinuz root=UUID=" + rootUuid +
         " rd_NO_LVM\n\t}\n}\nmenuentry 'On btrfs' {\n\tsearch --fs-uuid --set=root 1234\n"
         "\tlinux /@/boot/vmlinuz root=/dev/sdb2\n}\n";
}

// Notes aren't looked at; only an error, a change or a trouble breaks the silence.
void expectSilence(const RecoveryOutcome& outcome) {
  EXPECT_EQ(outcome.error.code(), 0u);
  EXPECT_THAT(outcome.lines(outcome.changes), IsEmpty());
  EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
}

// The kernel writes today's ext4, and our driver the older ones.
const char* const bothWriters[] = {"", "-O ^metadata_csum,^64bit"};

TEST(LinuxRoad, AShiftedRootIsFollowedAndNothingElseChanges) {
  SKIP_WITHOUT_LOOP_DEVICES();
  for (const std::string features : bothWriters) {
    SCOPED_TRACE(features);
    ShiftingDisk disk;
    // The files have the numbers from the time of the installation. The script gives fstab an
    // owner, a mode and an attribute that differ from the usual, to see below whether they outlast
    // the rewriting.
    disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}}, features,
                  "sif etc/fstab uid 7\nsif etc/fstab mode 0100640\nea_set etc/fstab security.selinux etc_t\n");
    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
    EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre(MatchesRegex("Testix 1: the start menu on .*6"),
                                                            MatchesRegex("Testix 1: /etc/fstab on .*6")));

    const TemporaryFolder folder;
    folder.put("fstab", disk.readExt(disk.root, "etc/fstab"));
    folder.put("grub.cfg", disk.readExt(disk.root, menuPath));
    EXPECT_EQ(folder.contents("fstab"), fstabFor(6));
    EXPECT_EQ(folder.contents("grub.cfg"), menuFor(6));
    EXPECT_NO_THROW(runTool("grub-script-check " + (folder / "grub.cfg")));
    // Its other findings are about devices, which this machine doesn't have.
    EXPECT_THAT(outputOf("findmnt --verify --tab-file " + (folder / "fstab") + " 2>&1"), HasSubstr("\n0 parse errors"));
    // A file that is replaced by a new one would lose these unless they are carried over.
    EXPECT_THAT(disk.ask(disk.root, "stat etc/fstab"), testing::ContainsRegex("Mode: +0640.*User: +7.*selinux.*etc_t"));
    // No file of this name may be left beside fstab once the change is through.
    EXPECT_THAT(disk.ask(disk.root, "stat etc/fstab.salvadex"), IsEmpty());
    // With -n the check changes nothing, and with -f it looks at the volume even if that is marked
    // as clean.
    EXPECT_NO_THROW(runTool("e2fsck -fn " + disk.volumeOf(disk.root)));
  }
}

TEST(LinuxRoad, AShiftedRootIsFollowedWhateverElseStaysLost) {
  // Static, so that the hook can count without capturing anything.
  static int begun;
  // With 2048 sectors in front of each, the logical partitions start at 4096, 14336, 32768, 43008
  // and 49152. So these are the 2048 sectors in front of the last one, where its link in the chain
  // of logical partitions goes.
  constexpr char secondTable[] = "disk 1 write at 47104-49151 fails";
  const struct {
    const char* faults;
    bool isCancelled;
  } cases[] = {{"disk 2 write 1- fails", false}, {"", true}, {secondTable, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.isCancelled ? "cancelled" : c.faults);
    ShiftingDisk disk;
    InstalledDisk other("label: dos\n,4M,c\n");
    disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}});
    disk.fillFat(disk.last, {});
    // After the first deletion the last partition, made as 9, has the number 8. Now two are lost
    // on this disk, one on either side of the root.
    disk.deletePartitions("8");
    other.fillFat(1, {});
    other.deletePartitions("1");
    // The count would otherwise go on from an earlier case.
    begun = 0;
    if (c.isCancelled) {
      Engine::setEventHook([](std::uint32_t kind) -> std::uint64_t {
        // The first setPlacementMode passes, and the second asks for the cancelling, so the work
        // is stopped on its way and not before it.
        if (kind == EngineCommand::setPlacementMode && ++begun == 2) lu_api_set(EngineCommand::requestCancel, 1);
        return 0;
      });
    }
    const RecoveryOutcome outcome = recover({&disk, &other}, {.faults = c.faults});
    // The hook outlives the call of recover, and must not reach the engine of the next case.
    Engine::setEventHook(nullptr);
    // The error is expected in each case. What matters is that the root is number 6 again and its
    // files say so nevertheless.
    EXPECT_TRUE(outcome.error.failed());
    EXPECT_EQ(disk.is(disk.root).number, 6u);
    EXPECT_EQ(disk.readExt(disk.root, "etc/fstab"), fstabFor(6));
    EXPECT_EQ(disk.readExt(disk.root, menuPath), menuFor(6));
    EXPECT_THAT(outcome.lines(outcome.troubles), IsEmpty());
  }
}

TEST(LinuxRoad, AMenuInAFolderThatCantBeReadIsATrouble) {
  constexpr std::uint64_t sectorsOfBlock = 8;
  ShiftingDisk disk;
  disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}});
  // bmap tells which block of the volume holds the first block of the folder. Block 1000 in a root
  // that starts at sector 14336 would be 14336 + 1000 * 8 = 22336, and the sectors to fail
  // 22336-22343.
  const std::uint64_t first =
      disk.was(disk.root).start + std::stoull(disk.ask(disk.root, "bmap boot/grub 0")) * sectorsOfBlock;
  const std::string sectors = std::to_string(first) + '-' + std::to_string(first + sectorsOfBlock - 1);
  const RecoveryOutcome outcome = recover({&disk}, {.faults = "read at " + sectors + " fails"});
  // The menu can't be reached, but that must not keep fstab from being corrected.
  EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre(HasSubstr("/etc/fstab")));
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(HasSubstr("start menu couldn't be corrected")));
}

TEST(LinuxRoad, ASystemThatIsRightAgainStaysByteForByte) {
  ShiftingDisk disk;
  // The files name the numbers from before the loss. They are right as soon as partition 5 is
  // back, so there is nothing to write.
  disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(6)}, {menuPath, menuFor(6)}});
  const std::string before = disk.digest();
  expectSilence(recover({&disk}));
  EXPECT_EQ(disk.digest(), before);
}

TEST(LinuxRoad, AWipedTableGetsBackWhatFstabAndMenuKnow) {
  for (const bool isGpt : {true, false}) {
    SCOPED_TRACE(isGpt);
    // The slots aren't in the order of the disk.
    RootDisk disk(std::string(isGpt ? "label: gpt" : "label: dos") +
                  "\nstart=20M,size=4M,type=U\nstart=1M,size=8M\nstart=30M,size=2M,type=S\nstart=10M,size=4M\n");
    // On a GPT this is the partition's own GUID; on an MBR it is made of the disk's id and the
    // slot. So for the MBR the names come back only if each partition gets its old slot, and
    // counting along the disk would give 2, 4, 1, 3.
    const auto named = [&](unsigned number) { return "PARTUUID=" + partUuidOf(disk.was(number)); };
    disk.fillFat(1, {{"EFI/testix/grubx64.efi", "loader"}, {"EFI/Boot/bootx64.efi", "loader"}});
    // Fstab has the root by its UUID and the other three by PARTUUID; the root's own PARTUUID is
    // known from the menu alone.
    disk.fillRoot(2, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n" + named(1) + " /boot/efi vfat rw 0 1\n" +
                                        named(3) + " none swap sw\n" + named(4) + " /home/ ext4 rw 0 2\n"},
                      {menuPath, "menuentry 'L' {\nlinux /boot/vmlinuz root=" + named(2) + "\n}\n"}});
    disk.fillSwap(3);
    disk.fillExt(4, "/home");
    const std::string before = disk.digest(2);
    disk.wipeTables();

    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(outcome.systems, ElementsAre(u"Testix 1"));
    EXPECT_THAT(outcome.lines(outcome.changes), IsEmpty());
    // The table was fitted to the files, so the root volume itself must not have been written to.
    EXPECT_EQ(disk.digest(2), before);
    for (const unsigned number : {1, 2, 3, 4}) EXPECT_EQ("PARTUUID=" + partUuidOf(disk.is(number)), named(number));
  }
}

// The kernel's root is named by UUID, which tells nothing about the table. The line given,
// together with the search, is the only hint.
std::string menuByUuid(const std::string& line, const std::string& search = "--fs-uuid " + rootUuid) {
  return "menuentry 'L' {\n" + line + "\nsearch --no-floppy --set=root " + search +
         "\nlinux /boot/vmlinuz root=UUID=" + rootUuid + " ro\n}\n";
}

TEST(LinuxRoad, AWipedDiskGetsTheKindOfTableThatAMenuNamesBesideItsUuids) {
  // A set root names the kind outright. An insmod part_gpt speaks for a GPT only without
  // part_msdos beside it and with a search for the root's UUID; with a search for a label the
  // table becomes an MBR.
  const struct {
    std::string kind, line, search = "--fs-uuid " + rootUuid;
  } menus[] = {{"gpt", "set root='hd0,gpt2'"},
               {"dos", "set root='hd0,msdos2'"},
               {"gpt", "insmod part_gpt"},
               {"dos", "insmod part_gpt\ninsmod part_msdos"},
               {"dos", "insmod part_gpt", "--label installer"}};
  for (const auto& [kind, line, search] : menus) {
    RootDisk disk("label: " + kind + "\n,4M,U\n,8M,L\n");
    // The EFI loaders are there for both kinds, so they can't be what decides.
    disk.fillFat(1, {{"EFI/debian/grubx64.efi", "loader"}, {"EFI/Boot/bootx64.efi", "loader"}});
    disk.fillRoot(2, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n"}, {menuPath, menuByUuid(line, search)}},
                  "-L installer");
    disk.wipeTables();
    expectSilence(recover({&disk}));
    EXPECT_THAT(disk.table(), testing::HasSubstr("label: " + kind));
  }
}

/// A copy of that GPT is left. It stays where it knows of a partition that an MBR would lose.
TEST(LinuxRoad, AnMbrComesBackThoughAnOlderGptHadItsPartitions) {
  for (const auto& [further, kind] : {std::pair<std::string, std::string>("", "dos"), {",2M\n", "gpt"}}) {
    // The GPT is the older table here. The menu's msdos2 and the core.img speak for an MBR, and
    // only a third partition makes the GPT stay.
    RootDisk disk("label: gpt\n,4M\n,8M,L\n" + further);
    disk.fillFat(1, {{"photo", ""}});
    disk.fillRoot(2, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n"},
                      {menuPath, menuByUuid("set root='hd0,msdos2'")},
                      {"boot/grub/i386-pc/core.img", ""}});
    // Sector 0 has the protective MBR, sector 1 the header, and sectors 2 to 33 the 128 entries of
    // 128 bytes. The copy at the end of the disk is left.
    for (unsigned sector = 0; sector < 34; ++sector) disk.setSector(sector, std::vector<std::byte>(512));
    const RecoveryOutcome outcome = recover({&disk});
    // The comparison serves as the length: one name if the GPT stays, none otherwise.
    EXPECT_EQ(outcome.stoppedByGpt, std::vector<Common::WString>(kind == "gpt", u"Testix 1"));
    EXPECT_EQ(outcome.diskWithEmptyGpt, u"");
    EXPECT_THAT(disk.table(), testing::HasSubstr("label: " + kind));
    EXPECT_EQ(disk.is(2).number, 2u);
  }
}

TEST(LinuxRoad, FstabFollowsAPartitionThatCameBackBeforeItsRoot) {
  SKIP_WITHOUT_LOOP_DEVICES();
  RootDisk disk("label: gpt\n,8M\n,4M\n");
  const auto fstabWith = [](const MadePartition& home) {
    return "UUID=" + rootUuid + " / ext4 rw 0 1\nPARTUUID=" + partUuidOf(home) + " /home ext4 rw 0 2\n";
  };
  disk.fillRoot(1, {{"etc/fstab", fstabWith(disk.was(2))}});
  disk.fillExt(2, "/home");
  disk.deletePartitions("");
  // The root is left out, so /home comes back while no fstab can tell its PARTUUID. The second
  // recovery brings the root, whose fstab then has to follow the one that /home has now.
  recover({&disk}, {.leftOut = {disk.was(1).start}});
  EXPECT_THAT(recover({&disk}).changes, testing::SizeIs(1));
  EXPECT_EQ(disk.readExt(1, "etc/fstab"), fstabWith(disk.is(2)));
}

TEST(LinuxRoad, AGptThatLostOnlyItsSignaturesComesBackAsItWas) {
  // Slots out of order, a comma in a name, an attribute and a name that occurs twice: a table made
  // up from the volumes alone would miss some of these.
  RootDisk disk(
      "label: gpt\nstart=20M,size=4M,type=U,name=\"EFI, mine\",attrs=\"RequiredPartition GUID:60\"\nstart=1M,size=8M\n"
      "start=30M,size=2M,type=S,name=b\nstart=10M,size=4M,name=b\n");
  disk.fillRoot(2, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n"}});
  disk.fillFat(1, {{"EFI/testix/grubx64.efi", "loader"}, {"EFI/Boot/bootx64.efi", "loader"}});
  disk.fillSwap(3);
  disk.fillExt(4, "/home");
  const std::string table = disk.table();
  runTool("wipefs -qaf " + disk.path());
  // Makes sure that the table can't be read any more; otherwise the comparison at the end would
  // prove nothing.
  ASSERT_NE(disk.table(), table);
  expectSilence(recover({&disk}));
  EXPECT_EQ(disk.table(), table);
}

TEST(LinuxRoad, TheFilesOfARunningSystemAreChangedThroughItsMount) {
  SKIP_WITHOUT_LOOP_DEVICES();
  ShiftingDisk disk;
  disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}});
  for (const bool isWiped : {false, true}) {
    SCOPED_TRACE(isWiped);
    const LoopDevice device((disk.lastSector() + 1) * 512);
    // Each round starts from the image, which isn't changed itself: the recovery gets the device
    // instead.
    runTool("dd status=none bs=1M conv=fsync if=" + disk.path() + " of=" + device.path());
    device.readTable();
    const MountedFolder root(device.partition(5));
    // The kernel keeps the partitions it has read, so the mount goes on working while the table on
    // the disk is gone.
    if (isWiped) runTool("dd status=none bs=512 count=1 conv=fsync if=/dev/zero of=" + device.path());

    const RecoveryOutcome outcome = recover({&disk}, {.device = device.path()});
    EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre(HasSubstr("the start menu"), HasSubstr("/etc/fstab")));
    // Fstab may have what withoutMark takes off; the menu has to match as it is.
    EXPECT_EQ(withoutMark(runTool("cat " + root.path() + "/etc/fstab")), fstabFor(6));
    EXPECT_EQ(runTool("cat " + root.path() + '/' + menuPath), menuFor(6));
  }
}

TEST(LinuxRoad, TheUserLearnsWhichNameOfADeletedPartitionIsAnothersNow) {
  RootDisk disk("label: dos\n,,E\n,8M\n,4M\n,4M\n");
  const auto fstabWith = [](const std::string& home) {
    return "/dev/sda5 / ext4 rw\n/dev/sda6 /data ext4 rw\n/dev/sda" + home + " /home ext4 rw\n";
  };
  disk.fillRoot(5, {{"etc/fstab", fstabWith("7")}}, bothWriters[1]);
  disk.fillExt(6, "/data");
  disk.fillExt(7, "/home");
  kel::BootReport report;
  {
    const Recovery engine(disk.path());
    // Without number 6, /home moves from 7 to 6. Its line is changed, and then /dev/sda6 stands in
    // two lines. The one for /data means the deleted partition, so the user is told.
    const Commands deletion = {{EngineCommand::selectHolderAtSector, disk.was(6).start},
                               {EngineCommand::deletePartition, 0}};
    EXPECT_EQ(queueStep(deletion).describe(), u"");
    lu_api_set(EngineCommand::prepareCommit, 1);
    report = lu_api_bootRestore();
  }
  EXPECT_THAT(RecoveryOutcome::lines(report.notes), ElementsAre(HasSubstr("names /dev/sda6 for /data")));
  EXPECT_THAT(RecoveryOutcome::lines(report.troubles), IsEmpty());
  EXPECT_EQ(disk.readExt(5, "etc/fstab"), fstabWith("6"));
}

// A trouble needs a line that means the volume left out and would make the start wait for it. So
// nofail and an automount take it away, and a swap area gets only a note.
TEST(LinuxRoad, AVolumeThatStaysLostMayKeepTheSystemFromStartingAndASwapAreaDelaysIt) {
  RootDisk disk("label: gpt\n,8M\n,4M\n");
  disk.fillExt(2, "/home");
  const std::string home = "UUID=" + disk.uuid(2), troubled = "Testix 1: .* requires the partition for /home, .*";
  const struct {
    std::string line, trouble, note = "";
  } cases[] = {
      {home + " /home ext4 defaults 0 2", troubled},
      {"LABEL=users /home ext4 defaults 0 2", troubled},
      {"PARTUUID=" + partUuidOf(disk.was(2)) + " /home ext4 defaults 0 2", troubled},
      {"/dev/sda2 /home ext4 defaults 0 2", troubled},
      {"/dev/sda2 /srv ext4 defaults 0 2", ""},   // the volume was last mounted at another folder
      {"/dev/sdb2 /home ext4 defaults 0 2", ""},  // and on another disk
      {home + " /home ext4 defaults,nofail 0 2", ""},
      {home + " /home ext4 x-systemd.automount 0 2", ""},
      {"UUID=5a1ade00-0000-4000-8000-00000000000f /home ext4 defaults 0 2", ""},  // perhaps on another disk, or an LVM
      {home + " none swap sw 0 0", "", "Testix 1: Its swap partition isn't restored.* the line for " + home + "\\."},
      {home + " none swap sw,nofail 0 0", ""},
      {"UUID=5a1ade00-0000-4000-8000-00000000000f none swap sw 0 0", ""},
      {"/dev/mapper/users none swap sw 0 0", ""},
  };
  for (const auto& [line, trouble, note] : cases) {
    SCOPED_TRACE(line);
    disk.fillRoot(1, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n" + line + '\n'}});
    disk.wipeTables();
    // The partition of /home isn't restored, and its UUID, label, disk and start are handed over,
    // so that lines with any of these names can be matched with it.
    const RecoveryOutcome outcome = recover(
        {&disk},
        {.leftOut = {disk.was(2).start}, .leftOutVolumes = {{disk.uuid(2), "users", firstDisk, disk.was(2).start}}});
    const auto troubles = outcome.lines(outcome.troubles);
    // MatchesRegex takes the whole text, so an empty expression means that there must be no
    // trouble at all.
    EXPECT_THAT(troubles.empty() ? "" : troubles.front(), MatchesRegex(trouble));
    const auto notes = outcome.lines(outcome.notes);
    EXPECT_THAT(notes.empty() ? "" : notes.front(), MatchesRegex(note));
  }
}

// Without the partition in front of it, the FAT volume comes back as number 2. If the one left out
// is a swap area, the vfat line can't mean it, and the name is corrected. Otherwise the line might
// mean the lost one, and stays.
TEST(LinuxRoad, AVolumeOfWindowsIsFollowedUnlessAnotherOneStaysLost) {
  for (const bool isSwap : {true, false}) {
    RootDisk disk("label: dos\n,8M\n,2M,S\n,4M,c\n");
    disk.fillSwap(2);
    disk.fillFat(3, {{"letter.txt", "Dear"}});
    const auto fstabWith = [](const std::string& name) {
      return "UUID=" + rootUuid + " / ext4 rw 0 1\n" + name + " /data vfat rw 0 2\n";
    };
    disk.fillRoot(1, {{"etc/fstab", fstabWith("/dev/sda3")}});
    disk.wipeTables();
    const std::uint64_t left = disk.was(2).start;
    recover({&disk}, {.leftOut = {left}, .leftOutVolumes = {{disk.uuid(2), "", firstDisk, left, isSwap}}});
    EXPECT_EQ(disk.readExt(1, "etc/fstab"), fstabWith(isSwap ? "/dev/sda2" : "/dev/sda3"));
  }
}

TEST(LinuxRoad, ANameThatFstabKnowsComesBackWithItsPartition) {
  SKIP_WITHOUT_LOOP_DEVICES();
  RootDisk disk("label: gpt\nsize=8M,name=system\nsize=4M,name=users\n");
  const std::string fstab = "PARTLABEL=system / ext4 rw 0 1\nPARTLABEL=users /home ext4 rw 0 2\n";
  disk.fillRoot(1, {{"etc/fstab", fstab}});
  disk.fillExt(2, "/home");
  // The name goes with the entry in the table. It has to be given to the partition again, as fstab
  // isn't to be changed.
  disk.deletePartitions("2");
  recover({&disk});
  EXPECT_EQ(disk.readExt(1, "etc/fstab"), fstab);
  EXPECT_THAT(outputOf("sfdisk -d " + disk.path()), testing::HasSubstr("name=\"users\""));
}

TEST(LinuxRoad, ARootThatNoFstabNamesGetsTheTypeByWhichSystemdFindsIt) {
  const std::string type = "4F68BCE3-E8CD-4DB1-96E7-FBCAF984B709", linuxData = "0FC63DAF-8483-4772-8E79-3D69D8477DE4";
  // The literal is split because \x7FELF would take the E as a further hex digit. Four bytes and
  // 14 zeros put \x3E at offset 18, where an ELF file names its machine, here x86-64.
  const Files systemd = {{"usr/lib/systemd/system-generators/systemd-gpt-auto-generator", std::string("\x7F"
                                                                                                      "ELF") +
                                                                                              std::string(14, '\0') +
                                                                                              '\x3E' + '\0'}};
  // With an empty fstab the root gets the special type. If fstab has a line for /, the type for
  // plain Linux data is enough.
  for (const auto& [fstab, expected] : {std::pair("", type), {"LABEL=system / ext4 rw 0 1\n", linuxData}}) {
    RootDisk disk("label: gpt\nsize=8M,type=" + type + "\nsize=4M\n");
    disk.fillRoot(1, Files{{"etc/fstab", fstab}} + systemd, {}, "symlink lib usr/lib\n");
    disk.deletePartitions("1");
    expectSilence(recover({&disk}));
    EXPECT_EQ(runTool("sfdisk --part-type " + disk.path() + " 1"), expected + "\n");
  }
}

TEST(LinuxRoad, ElilosFileFollowsOnItsFat) {
  ShiftingDisk disk;
  // The swap area is named inside the quotes of append, and the last line has no end: both have to
  // come through, as do the \r\n.
  const auto confFor = [](const std::string& root, const std::string& swap) {
    return "delay=20\r\n\r\nimage=vmlinuz\r\n\tlabel=Linux\r\n\troot=/dev/sda" + root +
           "\r\n\tread-only\r\n\tappend=\"quiet  resume=/dev/sda" + swap + "\"\r\nimage=no-label\r\n\troot=/dev/sda" +
           root;
  };
  disk.fillRoot(disk.root, {{"etc/fstab", "UUID=" + rootUuid + " / ext4 rw 0 1\n"}});
  // The constructor made an ext here. Its superblock lies 1024 bytes in, which is sector 2, and if
  // it outlasted the formatting, the volume could be taken for either kind.
  disk.setSector(disk.was(disk.home).start + 2, std::vector<std::byte>(512));  // the superblock of its ext
  disk.fillFat(disk.home, {{"EFI/testix/elilo.conf", confFor("5", "7")}, {"EFI/testix/vmlinuz", "kernel"}});
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.changes), ElementsAre(MatchesRegex("Testix 1: the start menu on .*7")));
  EXPECT_EQ(disk.read(disk.home, "EFI/testix/elilo.conf"), confFor("6", "8"));
}

TEST(LinuxRoad, LinksStayWithinTheirVolume) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const TemporaryFolder host;
  // The volume gets the same path inside as the folder has on this machine. A link followed from
  // the wrong root would thus find a real file and change it.
  const std::string inside = host.path().substr(1);
  for (const char* name : {"fstab", "grub.cfg", "trap"}) host.put(name, name[0] == 'g' ? menuFor(5) : fstabFor(5));
  for (const std::string features : bothWriters) {
    ShiftingDisk disk;
    // The line ends within the names finish the debugfs commands. The link for fstab climbs higher
    // than its volume goes, the one for the menu is absolute, and the third waits under the name
    // of the helper file. The grubenv is there so that boot/grub exists.
    disk.fillRoot(disk.root, {{inside + "/fstab", fstabFor(5)}, {"boot/grub/grubenv", ""}}, features,
                  "rm etc/fstab\nsymlink etc/fstab ../../../.." + (host / "fstab\n") + "symlink " + menuPath + ' ' +
                      (host / "grub.cfg\n") + "symlink " + inside + "/fstab.salvadex " + (host / "trap\n"));
    recover({&disk});
    EXPECT_EQ(disk.readExt(disk.root, inside + "/fstab"), fstabFor(6));
    // The file behind the link was changed, and the link must still be a link.
    EXPECT_THAT(disk.ask(disk.root, "stat etc/fstab"), HasSubstr("symlink"));
    EXPECT_EQ(host.contents("fstab") + host.contents("trap") + host.contents("grub.cfg"),
              fstabFor(5) + fstabFor(5) + menuFor(5));
  }
}

TEST(LinuxRoad, AFullVolumeKeepsTheOldFile) {
  SKIP_WITHOUT_LOOP_DEVICES();
  for (const std::string features : bothWriters) {
    ShiftingDisk disk;
    // Padding of 2 MiB leaves no room for a second copy beside the old file in a volume of 8 MiB.
    const std::string fstab = fstabFor(5) + std::string(2 << 20, '#');
    disk.fillRoot(disk.root, {{"etc/fstab", fstab}}, features);
    const RecoveryOutcome outcome = recover({&disk});
    EXPECT_THAT(outcome.lines(outcome.changes), IsEmpty());
    // The user is told which line to change by hand, with the new name and the old one.
    EXPECT_THAT(
        outcome.lines(outcome.troubles),
        ElementsAre(MatchesRegex("Testix 1: Its /etc/fstab couldn't.*free space.* do that now.*\n• /dev/sda6 / in "
                                 "place of /dev/sda5 /\n.*")));
    // EXPECT_TRUE doesn't print both texts of 2 MiB if they differ.
    EXPECT_TRUE(disk.readExt(disk.root, "etc/fstab") == fstab);
    EXPECT_NO_THROW(runTool("e2fsck -fn " + disk.volumeOf(disk.root)));
  }
}

TEST(LinuxRoad, WhereverWritingFailsTheFileIsTheOldOrTheNew) {
  ShiftingDisk disk;
  // Older features leave the writing of the file to our driver, not to the kernel.
  disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}}, bothWriters[1]);
  const TemporaryFolder folder;
  runTool("cp " + disk.path() + ' ' + (folder / "lost"));
  // Write number N and all after it fail, so each round gets one step further. For 3, the first
  // two reach the disk. The loop ends with the first round that needs no more writes than are let
  // through.
  for (int write = 1;; ++write) {
    SCOPED_TRACE(write);
    // Each round begins with the disk as it was lost, not with what the last one left half done.
    runTool("cp " + (folder / "lost ") + disk.path());
    const RecoveryOutcome outcome = recover({&disk}, {.faults = "write " + std::to_string(write) + "- fails"});
    const std::string fstab = disk.readExt(disk.root, "etc/fstab");
    if (outcome.error.ok() && outcome.troubles.empty()) {
      EXPECT_EQ(fstab, fstabFor(6));
      break;
    }
    ASSERT_THAT(fstab, testing::AnyOf(fstabFor(5), fstabFor(6)));
    // As at the next start: what needs a person's answer ends with 4.
    EXPECT_NO_THROW(runTool("e2fsck -fp " + disk.volumeOf(disk.root) + " || test $? = 1"));
  }
}

TEST(LinuxRoad, AHibernatedSystemIsLeftAsItIs) {
  ShiftingDisk disk;
  disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}});
  // The two signatures of 10 bytes each, the second with its zero, end with the first page of the
  // swap area: 4076 + 20 = 4096.
  runTool("printf 'SWAPSPACE2S1SUSPEND\\0' | dd status=none conv=notrunc bs=1 of=" + disk.path() +
          " seek=" + std::to_string(disk.was(8).start * 512 + 4076));
  const std::string before = disk.digest();
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_THAT(outcome.lines(outcome.troubles), ElementsAre(HasSubstr("Testix 1: It is hibernated")));
  EXPECT_EQ(disk.digest(), before);
}

TEST(LinuxRoad, HalfAMirrorIsLeftAsItIsUntilTheMirrorIsGone) {
  for (const auto& [isWholeDisk, isGone] : {std::pair(false, false), {true, false}, {true, true}}) {
    SCOPED_TRACE(std::string(isWholeDisk ? "disk" : "partition") + (isGone ? ", gone" : ""));
    ShiftingDisk disk;
    const MadePartition root = disk.was(disk.root);
    // The mirror is made either of the whole disk or of the root partition alone, and its
    // superblock is placed by that size. For the root of 16384 sectors, (16384 - 16) / 8 * 8 is
    // 16368.
    const std::uint64_t first = isWholeDisk ? 0 : root.start, count = isWholeDisk ? disk.lastSector() + 1 : root.count;
    const std::uint64_t blocks = root.count / 8, superblock = (count - 16) / 8 * 8;
    // In the partition the ext4 is made 32 blocks shorter, 2016 instead of 2048, so that it ends
    // before the superblock of the mirror.
    disk.fillRoot(disk.root, {{"etc/fstab", fstabFor(5)}, {menuPath, menuFor(5)}}, {},
                  isWholeDisk ? "" : "ssv blocks_count " + std::to_string(blocks - 32));
    std::array<std::uint32_t, 128> words{0xA92B4EFC, 1};
    // The superblock names its own sector, counted from the start of the member.
    words[36] = static_cast<std::uint32_t>(superblock);
    if (isGone) {
      words[16] = 1'400'000'000;  // made
      words[18] = 1;
      words[48] = 1'500'000'000;  // last used
    }
    disk.setSector(first + superblock, std::as_bytes(std::span(words)));
    const std::string before = disk.digest();
    const RecoveryOutcome outcome = recover({&disk});
    // Only with the mirror gone may anything be written.
    EXPECT_EQ(disk.digest() == before, !isGone);
    EXPECT_THAT(outcome.lines(outcome.troubles), testing::Each(HasSubstr("may be part of another volume")));
    // A trouble is reported only for the whole disk while the mirror may still exist. Each, above,
    // also holds for an empty list, so the count is checked here.
    EXPECT_EQ(outcome.troubles.empty(), !isWholeDisk || isGone);
  }
}

}  // namespace
