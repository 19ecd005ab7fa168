// Which names of a fstab and of a menu follow their partitions, and which stay.
#include <gmock/gmock.h>

#include <set>

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/files.h"
#include "boot/grub/linux_disk.h"
#include "boot/linux_files/partition_name.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/linux_mapping/uefi_location.h"
#include "made_linux.h"

using testing::EndsWith;
using testing::IsEmpty;

namespace {

/// "sda5 / ext4, sda6 none swap".
std::string fstabOf(std::string lines) {
  std::string text;
  std::istringstream stream(lines);
  // Skipping white space before each part removes the blank behind a comma.
  for (std::string line; std::getline(stream >> std::ws, line, ',');) {
    // Only names that begin with "sd" get "/dev/", so "sda5 / ext4" becomes a line for /dev/sda5,
    // and UUID=1 stays as it is.
    text += (line.starts_with("sd") ? "/dev/" : "") + line + "\tdefaults 0 2\n";
  }
  return text;
}

// The texts are joined without anything between them, so tests can compare with "" for no trouble
// or search for a part.
std::string troublesOf(const kel::BootReport& report) {
  std::string text;
  for (const auto& line : report.troubles) text += Common::toUtf8(line.text);
  return text;
}

kel::BootReport expectFollowed(const char* layout, const char* fstab, const char* now) {
  // In a layout the first digit is the number before the commit and the second the one after it,
  // with 0 for none: 56root was sda5 and is sda6, 05ntfs has come back, and 60ext was deleted.
  // Behind the digits comes a kind of volume, or the place where it was last mounted.
  MadeLinux system(layout);
  system.root->files->put("etc/fstab", fstabOf(fstab));
  kel::BootReport report = system.repair();
  // A changed fstab gets a line with the id of the run in front, which is taken off before
  // comparing.
  EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstabOf(now));
  return report;
}

// The numbers in a fstab can be the present ones, those before the commit, or from an earlier
// time. The line of the root mostly tells which: in "05ext 56root 67ext 78btrfs" a root at sda5
// fits only the numbering before, so 5, 6 and 7 become 6, 7 and 8. Where the root goes by UUID=1,
// types and last mount places have to tell.
TEST(FstabFollows, ByTheNumberingThatItKnows) {
  // A case without now expects the fstab unchanged, and one without dead expects no trouble. A
  // name that nothing can be found for stays as it is and is reported: with "05root 06/home
  // 07swap" the old numbers 6 to 8 each go down by one, while sda9 has no partition left to
  // follow.
  const struct {
    const char *what, *layout, *fstab, *now = fstab, *dead = nullptr;
  } cases[] = {
      {"the present", "05ntfs 56root 67ext", "sda6 / ext4, sda7 /srv ext4, sda5 /win ntfs"},
      {"that before the commit", "05ext 56root 67ext 78btrfs", "sda5 / ext4, sda6 /srv ext4, sda7 /b btrfs",
       "sda6 / ext4, sda7 /srv ext4, sda8 /b btrfs"},
      {"neither", "05root 06/home 07swap", "sda6 / ext4, sda7 /home ext4, sda8 none swap, sda9 /win ntfs",
       "sda5 / ext4, sda6 /home ext4, sda7 none swap, sda9 /win ntfs", "/dev/sda9"},
      {"neither, and only one is left that may be home", "05root 06/mnt", "sda6 / ext4, sda7 /home ext4",
       "sda5 / ext4, sda7 /home ext4", "UUID=16161616-1616-1616-1616-161616161616 in place of /dev/sda7"},
      {"a primary root, and a home that worked", "11root 05ext 56/home 67ext",
       "sda1 / ext4, sda5 /home ext4, sda6 /x ext4", "sda1 / ext4, sda6 /home ext4, sda7 /x ext4"},
      {"a primary root, and a home that works again", "11root 05ext 56/home 67ext",
       "sda1 / ext4, sda6 /home ext4, sda5 /x ext4"},
      {"a primary root, and nothing else to tell by", "11root 05ext 56ext", "sda1 / ext4, sda5 /x ext4"},
      {"only a type tells", "11root 05ext 56ntfs 67ntfs", "UUID=1 / ext4, sda5 /x ntfs-3g, sda6 /y ntfs",
       "UUID=1 / ext4, sda6 /x ntfs-3g, sda7 /y ntfs"},
      {"a UUID is left from one that was deleted earlier", "11root 05ext 56ntfs 67ntfs",
       "UUID=1 / ext4, UUID=15151515-1515-1515-1515-151515151515 /old ext4, sda5 /x ntfs, sda6 /y ntfs",
       "UUID=1 / ext4, UUID=15151515-1515-1515-1515-151515151515 /old ext4, sda6 /x ntfs, sda7 /y ntfs"},
      {"the root was made last, in front of the others", "05root 56ntfs 67ntfs",
       "UUID=1 / ext4, sda5 /x ntfs, sda6 /y ntfs", "UUID=1 / ext4, sda6 /x ntfs, sda7 /y ntfs"},
      {"another one was", "11root 05/old 56ntfs 67ntfs", "UUID=1 / ext4, sda7 /old ext4, sda5 /x ntfs, sda6 /y ntfs",
       "UUID=1 / ext4, sda5 /old ext4, sda6 /x ntfs, sda7 /y ntfs"},
      {"the only one of its type", "05root 06swap 57ntfs", "sda5 / ext4, sda6 /win ntfs",
       "sda5 / ext4, sda7 /win ntfs"},
      {"last mounted elsewhere", "05swap 56root 67/srv 78/data", "sda5 / ext4, sda6 /data ext4",
       "sda6 / ext4, sda8 /data ext4"},
      {"one in front stays lost", "01root 05/home 06/var", "sda1 / ext4, sda6 /home ext4, sda7 /var ext4",
       "sda1 / ext4, sda5 /home ext4, sda6 /var ext4"},
      {"another disk, unplugged", "05ext 56root 67/home 78swap", "sda5 / ext4, sdb1 /home ext4, sdb2 none swap",
       "sda6 / ext4, sdb1 /home ext4, sdb2 none swap"},
      {"unplugged, and no name tells the system's own", "11root 05ntfs 56ext 67swap",
       "UUID=1 / ext4, sdb5 /x ext4, sdb6 none swap"},
      {"nobody has its number, and only the type tells who had", "11root 55ext 06ext",
       "UUID=1 / ext4, sda5 /x ext4, sda7 /srv ext4", "UUID=1 / ext4, sda5 /x ext4, sda7 /srv ext4", "/dev/sda7"},
      {"the same on a disk that is unplugged", "11root 55ext 06ext", "UUID=1 / ext4, sda5 /x ext4, sdb7 /srv ext4"},
      {"a partition that stays lost", "01root", "sda1 / ext4, sda2 /home ext4"},
      {"no disk of this commit", "55root 66/home", "sda6 / ext4, sda7 /home ext4"},
      {"a lost signature", "05root 06swap", "PARTUUID=0000dead-06 / ext4, PARTUUID=0000dead-07 none swap",
       "PARTUUID=00001001-05 / ext4, PARTUUID=00001001-06 none swap"},
      {"two that could be meant", "01root 02ntfs 03ntfs", "UUID=1 / ext4, PARTUUID=0000dead-02 /win ntfs",
       "UUID=1 / ext4, PARTUUID=0000dead-02 /win ntfs", "PARTUUID=0000dead-02"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    const kel::BootReport report = expectFollowed(each.layout, each.fstab, each.now);
    // The whole fstab counts as one change, however many of its lines were rewritten. The texts
    // are compared, not the pointers.
    EXPECT_EQ(report.changes.size(), std::string(each.now) != each.fstab);
    EXPECT_EQ(report.troubles.size(), each.dead != nullptr);
    // Without an expected text this looks for "", which is found in any string.
    EXPECT_THAT(troublesOf(report), testing::HasSubstr(each.dead ? each.dead : ""));
  }
}

// Goes through two recoveries: the first brings back only some of the partitions, the second all.
// Names that can't be followed yet must stay recognizable, so that the second run ends with the
// fstab of the beginning.
TEST(FstabFollows, WhileOthersStayLostAndAgainWhenTheyAreBack) {
  constexpr std::uint64_t lostStart = 100;
  // In the first case the root comes back as sda5 while /home is still lost. Its line changes from
  // sda6 to sda5, and that of /home keeps sda5, so two lines have the same name for a while. When
  // /home is back as 5, the root goes to sda6 and swap from sda6 to sda7, but /home stays.
  const struct {
    const char *what, *partly, *whole, *fstab, *meanwhile;
  } cases[] = {
      {"the root has a lost one's number", "05root 06swap", "05/home 56root 67swap",
       "sda5 /home ext4, sda6 / ext4, sda7 none swap", "sda5 /home ext4, sda5 / ext4, sda6 none swap"},
      {"one of two that only their type tells", "05root 06ntfs", "05ntfs 56root 67ntfs",
       "sda5 /a ntfs, sda6 / ext4, sda7 /b ntfs", "sda5 /a ntfs, sda5 / ext4, sda7 /b ntfs"},
      {"another in front of both", "05root 06ntfs 07ntfs", "05fat 56root 67ntfs 78ntfs",
       "sda6 / ext4, sda7 /a ntfs, sda8 /b ntfs", "sda5 / ext4, sda7 /a ntfs, sda8 /b ntfs"},
      {"the other was there without the root", "05root 56ntfs", "05ntfs 56root 67ntfs",
       "sda5 /a ntfs, UUID=1 / ext4, sda7 /b ntfs", "sda5 /a ntfs, UUID=1 / ext4, sda7 /b ntfs"},
      {"only the root's name could follow", "05ntfs 06ntfs 07root", "05ntfs 56ntfs 67ntfs 78root",
       "sda5 /a ntfs, sda6 /b ntfs, sda7 /c ntfs, sda8 / ext4",
       "sda5 /a ntfs, sda6 /b ntfs, sda7 /c ntfs, sda7 / ext4"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MadeLinux partly(each.partly), whole(each.whole);
    // Tells the repair that a volume of this disk was found but not chosen, by the disk's number
    // and the volume's first sector.
    partly.context.leftOut = {{"", "", kel::engineNumberOf(partly.disk->identifier), lostStart}};
    partly.root->files->put("etc/fstab", fstabOf(each.fstab));
    partly.repair(lu_api_boot_restore::partly);
    EXPECT_EQ(withoutMark(partly.root->files->contents("etc/fstab")), fstabOf(each.meanwhile));
    // The second run starts on another system from the expected text, without the mark of the
    // first run.
    whole.root->files->put("etc/fstab", fstabOf(each.meanwhile));
    EXPECT_EQ(troublesOf(whole.repair()), "");
    EXPECT_EQ(withoutMark(whole.root->files->contents("etc/fstab")), fstabOf(each.fstab));
  }
}

// A note tells the user about a name that was kept although it may mean another partition.
TEST(FstabFollows, ByAGuessOnlyWithANote) {
  // With "05ntfs 56ntfs" sda5 may be the one that is 5 now or the one that was 5 and is 6 now, so
  // it stays and is noted. With "05ext 56ntfs" the type rules the first out, and the name follows
  // without a note. On a disk that the commit didn't change, nothing is touched or noted.
  const struct {
    const char *what, *layout, *fstab, *now;
    std::size_t notes;
  } cases[] = {
      {"one of both can't be meant", "11root 05ext 56ntfs", "UUID=1 / ext4, sda5 /x ntfs",
       "UUID=1 / ext4, sda6 /x ntfs", 0},
      {"both had its number", "11root 05ntfs 56ntfs", "UUID=1 / ext4, sda5 /x ntfs", "UUID=1 / ext4, sda5 /x ntfs", 1},
      {"its number is from an earlier time", "05ntfs 06ntfs 07root", "sda5 /x ntfs, sda8 / ext4",
       "sda5 /x ntfs, sda7 / ext4", 1},
      {"so it is on a disk that wasn't changed", "55ntfs 66ntfs 77root", "sda5 /x ntfs, sda8 / ext4",
       "sda5 /x ntfs, sda8 / ext4", 0},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    const kel::BootReport report = expectFollowed(each.layout, each.fstab, each.now);
    EXPECT_EQ(report.notes.size(), each.notes);
    for (const auto& note : report.notes)
      EXPECT_THAT(Common::toUtf8(note.text), testing::HasSubstr("/dev/sda5 for /x"));
    EXPECT_THAT(report.troubles, IsEmpty());
  }
}

// A second digit of 0 is a partition that this commit deleted. Its line must not pass silently to
// the partition that took over the number.
TEST(FstabFollows, NotFromADeletedPartitionToTheOneThatHasItsNumberNow) {
  // In the first case /home was sda7 and is sda6, so its line follows. The line of /data keeps
  // sda6, which is now the partition of /home, and the user gets a note. A missing swap area needs
  // none, and neither does a number under which a new partition was made.
  const struct {
    const char *what, *layout, *fstab, *now = fstab, *noted = "";
  } cases[] = {
      {"its heir is known", "55root 60/data 76/home", "sda5 / ext4, sda6 /data ext4, sda7 /home ext4",
       "sda5 / ext4, sda6 /data ext4, sda6 /home ext4", "/dev/sda6 for /data"},
      {"its heir could be meant", "55root 60ext 76ext", "UUID=1 / ext4, sda6 /data ext4",
       "UUID=1 / ext4, sda6 /data ext4", "/dev/sda6 for /data"},
      {"the root is its heir", "50ext 65root", "sda6 / ext4, sda5 /data ext4", "sda5 / ext4, sda5 /data ext4",
       "/dev/sda5 for /data"},
      {"right again", "50ext 65root 76/home", "sda5 / ext4, sda6 /home ext4"},
      {"nobody has its number", "55root 66/home 70ext", "sda5 / ext4, sda6 /home ext4, sda7 /data ext4",
       "sda5 / ext4, sda6 /home ext4, sda7 /data ext4", "/dev/sda7 for /data"},
      {"nobody has its UUID", "55root 60ext", "sda5 / ext4, UUID=10101010-1010-1010-1010-101010101010 /data ext4",
       "sda5 / ext4, UUID=10101010-1010-1010-1010-101010101010 /data ext4", "for /data"},
      {"it starts without a swap area", "55root 60swap", "sda5 / ext4, sda6 none swap"},
      {"another was made in its place", "55root 60ext 06ext", "sda5 / ext4, sda6 /data ext4"},
      {"a swap area", "55root 60swap 76ext", "sda5 / ext4, sda6 none swap"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    const kel::BootReport report = expectFollowed(each.layout, each.fstab, each.now);
    // An empty text in noted means that no note is expected; otherwise there is exactly one.
    EXPECT_EQ(report.notes.size(), *each.noted != '\0');
    for (const auto& note : report.notes) EXPECT_THAT(Common::toUtf8(note.text), testing::HasSubstr(each.noted));
    EXPECT_THAT(report.troubles, IsEmpty());
  }
}

// A device name of another disk would depend on the order in which Linux finds the disks. A
// partition that moved is therefore named by its UUID, and the btrfs by its PARTUUID.
TEST(FstabFollows, ToAnotherDiskTogetherWithTheMenu) {
  // The serials repeat one byte made of the disk and the partition's number: 11 is partition 1 of
  // the first disk, and 12 its partition 2.
  const std::string root = "UUID=11111111-1111-1111-1111-111111111111",
                    home = "UUID=12121212-1212-1212-1212-121212121212";
  // The numbers in moved are those on the first disk, in the order in which they get new places on
  // the other one.
  const struct {
    const char* what;
    std::vector<unsigned> moved;
    std::string fstab, now;
  } cases[] = {
      {"the root",
       {1},
       "sda1 / ext4, sda2 /home ext4, sda3 /x ext4, sdb1 /y ext4",
       root + " / ext4, sda2 /home ext4, sda3 /x ext4, sdb1 /y ext4"},
      {"another",
       {2},
       "sda1 / ext4, sda2 /home ext4, sda3 /x ext4, sdb1 /y ext4",
       "sda1 / ext4, " + home + " /home ext4, sda3 /x ext4, sdb1 /y ext4"},
      {"both",
       {1, 2},
       "sda1 / ext4, sda2 /home ext4, sda3 /x ext4",
       root + " / ext4, " + home + " /home ext4, sda3 /x ext4"},
      {"another, on a btrfs",
       {4},
       "sda1 / ext4, sda2 /home ext4, sda4 /b btrfs",
       "sda1 / ext4, sda2 /home ext4, PARTUUID=00001002-02 /b btrfs"},
      {"both, and the root has no such name",
       {1, 2},
       "UUID=1 / ext4, sda2 /home ext4, sda3 /x ext4",
       "UUID=1 / ext4, " + home + " /home ext4, sda3 /x ext4"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MadeLinux system("11root 22/home 33ext 44btrfs");
    const auto other = system.addDisk("11/y");
    // Partition 1 of the other disk is taken by /y, so those that move there become 2, 3 and so
    // on.
    unsigned next = 2;
    for (const unsigned number : each.moved)
      system.move(std::static_pointer_cast<MadePartition>(system.disk->findPartitionByNumber(0, number)), *other,
                  next++);
    const auto menuFor = [](const std::string& place, const std::string& name) {
      return "title L\nroot " + place + "\nkernel /k root=" + name + "\ninitrd /i\n";
    };
    system.root->files->put("k", std::string(2048, ' '));
    system.root->files->put("etc/fstab", fstabOf(each.fstab));
    system.root->files->put("boot/grub/menu.lst", menuFor("(hd0,0)", "/dev/sda1"));
    const kel::BootReport report = system.repair();
    EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstabOf(each.now));
    // The root becomes partition 2 of the disk that it moved to, which GRUB 1 counts as 1; the
    // disk is left out of "(,1)". If only another partition moved, the menu stays as it was. A
    // menu gets no mark, so it is compared as it is.
    EXPECT_EQ(system.root->files->contents("boot/grub/menu.lst"),
              each.moved[0] == 1 ? menuFor("(,1)", root) : menuFor("(hd0,0)", "/dev/sda1"));
    EXPECT_EQ(troublesOf(report), "");
  }
}

// The former sda5 goes to the other disk, and the former sda6 is sda5 now. Leaving /dev/sda5 in
// place would mount the wrong partition, so the line has to change to a UUID.
TEST(FstabFollows, ToAnotherDiskAndNotToTheOneThatHasItsNumberNow) {
  MadeLinux system("11root 55ext 65ext");
  const auto moved = system.disk->partitions[1];
  system.move(moved, *system.addDisk(""), 1);
  system.root->files->put("etc/fstab", fstabOf("UUID=1 / ext4, sda5 /x ext4"));
  system.repair();
  EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")),
            fstabOf("UUID=1 / ext4, UUID=15151515-1515-1515-1515-151515151515 /x ext4"));
}

// In the test of moves above, a btrfs got a PARTUUID. A disk with an unknown table can't give one,
// so the line stays and a trouble names /dev/sda2.
TEST(FstabFollows, NotToADiskWhoseTableGivesItNoNameAndTheUserIsTold) {
  constexpr std::uint32_t unknownTable = 0;
  MadeLinux system("11root 22btrfs");
  const auto moved = system.disk->partitions[1];
  system.move(moved, *system.addDisk("", unknownTable), 1);
  const std::string fstab = fstabOf("sda1 / ext4, sda2 /b btrfs");
  system.root->files->put("etc/fstab", fstab);
  EXPECT_THAT(troublesOf(system.repair()), testing::HasSubstr("/dev/sda2"));
  EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstab);
}

// Partition 5 names itself correctly. Partition 6 is a copy whose sda5 means the original, and the
// clone's sdc3 means the third disk, so none of the three files may change.
TEST(FstabFollows, NotWhereItIsACopysOrAClonesOrMeansAnotherDisk) {
  MadeLinux system("55root 06root 07/home");
  const auto clone = system.addDisk("11root 22ext"), other = system.addDisk("33ext");
  const auto put = [](MadePartition& root, const char* lines) { root.files->put("etc/fstab", fstabOf(lines)); };
  put(system.at(5), "sda5 / ext4");
  put(system.at(6), "sda5 / ext4");
  put(*clone->partitions[0], "UUID=1 / ext4, sdc3 /home ext4");
  EXPECT_THAT(system.repair().changes, IsEmpty());
}

// The first disk has no partition 2, but the other one has a swap area with that number. The name
// can mean that one, so neither the fstab nor resume= may go to the swap area that came back as 5.
TEST(FstabFollows, NotWhereItsSwapAreaIsOnAnotherDisk) {
  MadeLinux system("11root 05swap");
  system.addDisk("22swap");
  system.root->files->put("etc/fstab", fstabOf("UUID=1 / ext4, sda2 none swap"));
  system.root->files->put("k", "");
  system.root->files->put("boot/grub/menu.lst", "title L\nkernel /k root=UUID=1 resume=/dev/sda2\n");
  EXPECT_THAT(system.repair().changes, IsEmpty());
}

// The first disk has no partition 7 and the second has one. As the name can mean the latter, it is
// neither changed nor reported as dead.
TEST(FstabFollows, NobodyWhereItMayMeanAnotherDiskAndThatIsNoTrouble) {
  MadeLinux system("11root 05ext");
  system.addDisk("77ext");
  system.root->files->put("etc/fstab", fstabOf("UUID=1 / ext4, sda7 /srv ext4"));
  const kel::BootReport report = system.repair();
  EXPECT_THAT(report.changes, IsEmpty());
  EXPECT_EQ(troublesOf(report), "");
}

// Both roots hold the same fstab and menu, which are right for the original on the second disk.
// The place where each was last mounted tells them apart: "/" is the system itself, and
// /mnt/backup a copy whose files must stay as they are.
TEST(FstabFollows, NotInABackupOnADataDisk) {
  MadeLinux system("01root");
  const auto original = system.addDisk("22root")->partitions[0];
  system.write(*system.root, system.lastMountedAt, "/mnt/backup");
  system.write(*original, system.lastMountedAt, "/");
  for (const auto& root : {system.root, original}) {
    root->files->put("etc/fstab", fstabOf("sda2 / ext4"));
    root->files->put("k", "");
    root->files->put("boot/grub/menu.lst", "title L\nroot (hd0,1)\nkernel /k root=/dev/sda2\n");
  }
  EXPECT_THAT(system.repair().changes, IsEmpty());
}

// The clone has the partition GUIDs that both files name, while those of the first disk differ
// after its recovery. The first system's names have to change to its own disk, and the clone's are
// right already.
TEST(FstabFollows, ItsOwnDiskWhereACloneHasKeptTheGuids) {
  MadeLinux system("01root 02/home", kel::Scheme::gpt);
  const auto clone = system.addDisk("11root 22/home", kel::Scheme::gpt);
  const auto fstabFor = [](const MadeDisk& disk) {
    return fstabOf("PARTUUID=" + RestoreAnywhere::partUuidOf(*disk.partitions[0]) + " / ext4, /dev/disk/by-partuuid/" +
                   RestoreAnywhere::partUuidOf(*disk.partitions[1]) + " /home ext4");
  };
  // Equal serials make the file systems' UUIDs useless for telling the two disks apart.
  for (const int i : {0, 1}) clone->partitions[i]->serial = system.disk->partitions[i]->serial;
  for (const auto& root : {system.root, clone->partitions[0]}) root->files->put("etc/fstab", fstabFor(*clone));
  system.repair();
  EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstabFor(*system.disk));
  EXPECT_EQ(withoutMark(clone->partitions[0]->files->contents("etc/fstab")), fstabFor(*clone));
}

// The Windows was there before the commit too, so a PARTUUID that no present partition has can't
// have meant it. It belongs to a disk that isn't connected.
TEST(FstabFollows, NotFromAnUnpluggedDiskToAWindowsThatWasNeverLost) {
  MadeLinux system("01root 22ntfs", kel::Scheme::gpt);
  system.root->files->put("etc/fstab",
                          fstabOf("UUID=1 / ext4, PARTUUID=12345678-1234-4234-8234-123456789abc /backup ntfs"));
  EXPECT_THAT(system.repair().changes, IsEmpty());
}

// Here the Windows did come back, but another line names it already. The unknown PARTUUID of
// /backup therefore can't be its old name.
TEST(FstabFollows, NotFromAnUnpluggedDiskToAWindowsThatIsBack) {
  // The first is the form for an MBR, signature and number, and the second that for a GPT; the
  // comparison below serves as the index.
  const std::string unplugged[] = {"PARTUUID=12345678-01", "PARTUUID=12345678-1234-4234-8234-123456789abc"};
  for (const std::uint32_t scheme : {kel::Scheme::mbr, kel::Scheme::gpt}) {
    MadeLinux system("11root 02ntfs", scheme);
    const std::string fstab = fstabOf("UUID=1 / ext4, PARTUUID=" + RestoreAnywhere::partUuidOf(system.at(2)) +
                                      " /win ntfs, " + unplugged[scheme == kel::Scheme::gpt] + " /backup ntfs");
    system.root->files->put("etc/fstab", fstab);
    EXPECT_THAT(system.repair().changes, IsEmpty());
    EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstab);
  }
}

// Nothing here says where the volumes were last mounted, so their contents have to: a folder grub
// makes partition 6 /boot, and a folder alice makes 7 /home, as passwd has /home/alice. For sda9
// the saved list of devices gives the UUID of partition 8. In the end each number goes down by
// one.
TEST(FstabFollows, WhatItsFilesTellWhereNoVolumeSaysWhereItWasMounted) {
  MadeLinux system("05root 06ext 07ext 08ext");
  system.at(6).files->put("grub/x", "");
  system.at(7).files->put("alice/x", "");
  system.root->files->put("etc/passwd", "alice:x:1:1::/home/alice:/bin/sh\n");
  system.root->files->put("etc/Quorvex/fstab_devices.meta",
                          "/dev/sda9: UUID=\"18181818-1818-1818-1818-181818181818\"\n");
  system.root->files->put("etc/fstab", fstabOf("sda6 / ext4, sda7 /boot ext4, sda8 /home ext4, sda9 /x ext4"));
  system.repair();
  EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")),
            fstabOf("sda5 / ext4, sda6 /boot ext4, sda7 /home ext4, sda8 /x ext4"));
}

// The root went from 5 to 6, so its line would change if nothing stood against it. A hibernated
// system still has its file systems in memory, and changes made beneath it would damage them when
// it resumes.
TEST(FstabFollows, NotWhileASystemSleepsOrAfterAFailedCommit) {
  // The signature of a swap area fills the last 10 bytes of its first page of 4096, hence the
  // offset 4086 below. "S1SUSPEND" there, with a zero behind it, means that a system was
  // hibernated into the area.
  const std::string fstab = fstabOf("sda5 / ext4, /swapfile none swap"), mark = "S1SUSPEND";
  for (const std::string why : {"partition", "file", "menu", "commit"}) {
    MadeLinux system("05ext 56root 67swap");
    system.root->files->put("etc/fstab", fstab);
    if (why == "partition") system.write(system.at(7), 4086, mark);
    // A swap file is laid out like a partition: 4086 zeros, nine letters and a zero make one page
    // of 4096 bytes.
    if (why == "file") system.root->files->put("swapfile", std::string(4086, '\0') + mark + '\0');
    // The area is on another disk, and only resume= in the menu leads to it: its UUID is that of
    // partition 1 on disk 2.
    if (why == "menu") {
      system.write(*system.addDisk("11swap")->partitions[0], 4086, mark);
      system.root->files->put("boot/grub/grub.cfg",
                              "menuentry 'L' {\n\tlinux /k root=/dev/sda5 resume=UUID=21212121-2121-2121-2121-"
                              "212121212121\n}\n");
    }
    const kel::BootReport report =
        system.repair(why == "commit" ? lu_api_boot_restore::broken : lu_api_boot_restore::whole);
    EXPECT_EQ(withoutMark(system.root->files->contents("etc/fstab")), fstab) << why;
    EXPECT_THAT(troublesOf(report), testing::HasSubstr(why == "commit" ? "wasn't finished" : "hibernated"));
  }
}

// Following the same fstab twice would shift its numbers twice. The mark holds the id of the run
// that changed it, so the same run leaves the file alone, and another run, with another id, works
// on it again.
TEST(FstabFollows, OnceInEachRunThatItsMarkNames) {
  MadeLinux system("05ext 56root");
  const std::string before = fstabOf("sda5 / ext4"), after = fstabOf("sda6 / ext4");
  MemoryDir& files = *system.root->files;
  std::set<std::string> ids;
  for (const std::size_t runs : {1, 2}) {
    kel::BootReport report;
    kel::RepairRun run(system.context, system.now, lu_api_boot_restore::whole, report);
    files.put("etc/fstab", before);
    const auto mapping = RestoreAnywhere::PartitionMapping::create(system.pairs());
    RestoreAnywhere::FileRepair repair(*mapping, run);
    EXPECT_TRUE(retargetFstab(system.root, repair).ok());
    const std::string mark = "# Bootability restore: Change id = " + repair.runChangeId + '\n';
    EXPECT_EQ(files.contents("etc/fstab"), mark + after);
    // The old names are put back beneath the mark of this run. They stay, which shows that the
    // mark decides and not the contents.
    files.put("etc/fstab", mark + before);
    EXPECT_TRUE(retargetFstab(system.root, repair).ok());
    EXPECT_EQ(files.contents("etc/fstab"), mark + before);
    ids.insert(repair.runChangeId);
    // The set grows by one per run only if the second run has an id of its own.
    EXPECT_EQ(ids.size(), runs);
  }
}

// Both functions return an error for what they don't find, but leave it to the caller what to make
// of it: the report stays empty. The loader here has a disk and no partition.
TEST(FstabFollows, AMissingOneIsAnErrorButNoTrouble) {
  namespace Code = RestoreAnywhere::RetargetError;
  MadeLinux system("01root");
  system.root->files->removeFile(u"etc/fstab");
  kel::BootReport report;
  kel::RepairRun run(system.context, system.now, lu_api_boot_restore::whole, report);
  const auto mapping = RestoreAnywhere::PartitionMapping::create({});
  RestoreAnywhere::FileRepair files(*mapping, run);
  EXPECT_EQ(retargetFstab(system.root, files).cause().code(), Code::fstabNotOpened);
  EXPECT_EQ(retargetBootConfiguration(kel::KnownGrubLoader(system.disk), files).cause().code(),
            Code::loaderWithoutPartition);
  EXPECT_THAT(report.troubles, IsEmpty());
}

/// "(hd0,4) /k sda5; …": the place, the kernel and root= of each entry, behind one without a name.
std::string legacyMenuOf(const std::string& entries) {
  // The entry without a name comes first, so the repair has to cope with it before it reaches the
  // others.
  std::string text = "title \n\n";
  std::istringstream words(entries);
  // Takes three words at a time. "(hd0,4) /own vg/root" thus gives root=/dev/vg/root, as any root
  // gets "/dev/" in front.
  for (std::string place, kernel, root; words >> place >> kernel >> root;) {
    text += "title L\nroot " + place + "\nkernel " + kernel + " ro root=/dev/" + root + "\n\n";
  }
  return text;
}

// A number alone doesn't tell whose entry it is, because several systems can share a menu. GRUB 1
// counts from zero: "(hd0,4) /k sda5" is partition 5 twice, and after 56root it becomes "(hd0,5)
// /k sda6".
TEST(MenuFollows, EachEntryItsOwnSystem) {
  // Every root has /k, and the menu's has /own too.
  const struct {
    // Only the partition's number changes. The disk in "(hd1,5) /own sdb6" stays, since BIOS and
    // Linux may have ordered the disks differently when the menu was written, and the result is
    // "(hd1,4) /own sdb5".
    const char *what, *layout, *menu, *now = menu;
  } cases[] = {
      {"right again", "05ext 56root 67root", "(hd0,5) /k sda6 (hd0,6) /k sda7"},
      {"both shifted", "05ext 56root 67root", "(hd0,4) /k sda5 (hd0,5) /k sda6", "(hd0,5) /k sda6 (hd0,6) /k sda7"},
      {"the other one first", "05ext 56root 67root", "(hd0,5) /k sda6 (hd0,4) /k sda5",
       "(hd0,6) /k sda7 (hd0,5) /k sda6"},
      {"the other one put back", "56root 05root", "(hd0,4) /k sda5 (hd0,5) /k sda6"},
      {"shifted down", "05root", "(hd1,5) /own sdb6", "(hd1,4) /own sdb5"},
      {"a second one on btrfs", "05root 22btrfs", "(hd0,5) /own sda6 (hd0,1) /x sda2 (hd0,5) /own sda2",
       "(hd0,4) /own sda5 (hd0,1) /x sda2 (hd0,4) /own sda2"},
      {"what has its number now can't be read", "05root 06btrfs", "(hd0,5) /own sda6", "(hd0,4) /own sda5"},
      {"an unplugged one first, with our number", "05root", "(hd1,4) /k sdb5 (hd0,5) /k sda6",
       "(hd1,4) /k sdb5 (hd0,4) /k sda5"},
      {"on LVM, and on a disk that is unplugged", "05root", "(hd0,4) /own vg/root (hd0,4) /own sdb1 (hd1,0) /k sdb1"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MadeLinux system(each.layout);
    for (const auto& partition : system.disk->partitions) {
      if (partition->files->exists("etc/issue")) partition->files->put("k", "");
    }
    // Only the menu's own root has this kernel, so an entry with it is known to be its own
    // whatever disk or number it names.
    system.root->files->put("own", "");
    system.root->files->put("boot/grub/menu.lst", legacyMenuOf(each.menu));
    EXPECT_THAT(system.repair().troubles, IsEmpty());
    EXPECT_EQ(system.root->files->contents("boot/grub/menu.lst"), legacyMenuOf(each.now));
  }
}

// The root is on the second disk and mounts /boot from the first. While that system is hibernated,
// the menu on /boot must not be written, even though /boot has moved from 5 to 6 and (hd0,4) is
// out of date.
TEST(MenuFollows, NotWhileASystemOfAnotherDiskSleepsThatMountsItsPartition) {
  for (const bool sleeps : {false, true}) {
    MadeLinux system("05ext 56/boot");
    const auto other = system.addDisk("11root 22swap");
    system.root->files->put("etc/fstab",
                            "UUID=21212121-2121-2121-2121-212121212121 / ext4 defaults\n"
                            "UUID=16161616-1616-1616-1616-161616161616 /boot ext4 defaults\n"
                            "UUID=22222222-2222-2222-2222-222222222222 none swap defaults\n");
    // Partition 2 of the other disk is the swap area that the fstab names by its UUID.
    if (sleeps) system.write(*other->partitions[1], 4086, "S1SUSPEND");
    MemoryDir& boot = *system.at(6).files;
    boot.put("k", "");
    boot.put("grub/menu.lst", legacyMenuOf("(hd0,4) /k sdb1"));
    const kel::BootReport report = system.repair();
    EXPECT_EQ(boot.contents("grub/menu.lst"), legacyMenuOf(sleeps ? "(hd0,4) /k sdb1" : "(hd0,5) /k sdb1"));
    EXPECT_THAT(troublesOf(report), testing::HasSubstr(sleeps ? "hibernated" : ""));
  }
}

// The system's own entry finds its root by UUID and needs no change, so it can't tell which
// numbering the menu uses. The neighbour's entry has both: its UUID is that of partition 7, while
// its kernel line still says 6.
TEST(MenuFollows, WhereItsOwnEntriesGoByUuids) {
  const auto menuFor = [](const std::string& neighbour) {
    // The place in "set root" stays at msdos5 in these entries, because the search after it sets
    // the root anew.
    const auto entry = [](const std::string& search, const std::string& rest) {
      return "menuentry 'L' {\n\tset root='hd0,msdos5'\n\tsearch --no-floppy --fs-uuid --set=root " + search + "\n\t" +
             rest + "\n}\n";
    };
    // The kernel line stands in both branches of the if, once even with root= twice, and all of
    // them have to follow.
    const std::string own = "16161616-1616-1616-1616-161616161616", kernel = "linux /k root=/dev/sda" + neighbour;
    return entry(own, "linux /k root=UUID=" + own) +
           entry("17171717-1717-1717-1717-171717171717", "if [ $failed ]; then\n" + kernel + " ro root=/dev/sda" +
                                                             neighbour + "\nelse\n" + kernel + " panic=-1\nfi") +
           entry("0bad", "linux /k root=/dev/sdb5") +
           "menuentry 'By hand' {\n\tset root=(hd1,1)\n\tlinux /k root=/dev/sdc1\n}\n"
           "menuentry 'Lost for good' {\n\tset root=(hd0,3)\n\tlinux /k root=/dev/sda3\n}\n";
  };
  for (const char* secondDisk : {"", "11root"}) {
    SCOPED_TRACE(secondDisk);
    MadeLinux system("05ntfs 56root 67root");
    for (const auto& disk : {system.disk, system.addDisk(secondDisk)}) {
      // Each partition gets the kernel, even the NTFS, so its presence can't tell which one an
      // entry means.
      for (const auto& partition : disk->partitions) partition->files->put("k", "");
    }
    system.root->files->put("boot/grub/grub.cfg", menuFor("6"));
    EXPECT_THAT(system.repair().troubles, IsEmpty());
    EXPECT_EQ(system.root->files->contents("boot/grub/grub.cfg"), menuFor("7"));
  }
}

// GRUB numbers the disks as the BIOS does: 0x80 is hd0, so 0x82 is hd2, and partition 3 there is
// (hd2,3). Without that number a place can't be written, so the old one stays and the user is
// told. The first entry belongs to a partition that didn't move and stays in both cases.
TEST(MenuFollows, ToAnotherDiskOnlyWhereItsNumberIsKnown) {
  for (const bool isKnown : {true, false}) {
    MadeLinux system("11root 22ext");
    const auto other = system.addDisk("");
    system.disk->biosNumber = 0x80;
    other->biosNumber = isKnown ? 0x82 : 0;
    system.move(system.root, *other, 3);
    const auto menuFor = [](const std::string& place) {
      return "menuentry 'First' {\n\tset root='hd0,msdos2'\n\tlinux /k2 root=UUID=2\n}\n"
             "menuentry 'L' {\n\tset root='" +
             place + "'\n\tlinux /k root=UUID=1\n}\n";
    };
    system.at(2).files->put("k2", "");
    system.root->files->put("k", "");
    system.root->files->put("boot/grub/grub.cfg", menuFor("hd0,msdos1"));
    const std::string troubles = troublesOf(system.repair());
    EXPECT_EQ(system.root->files->contents("boot/grub/grub.cfg"), menuFor(isKnown ? "(hd2,3)" : "hd0,msdos1"));
    EXPECT_THAT(troubles, testing::HasSubstr(isKnown ? "" : "still names (hd0)"));
    EXPECT_EQ(troubles.empty(), isKnown);
  }
}

// Both systems mount the same /boot, so its menu is reached once through each. A second pass would
// take the new sda6 for the old one and make it sda7, and both entries would start the same
// system.
TEST(MenuFollows, OnlyOnceWhereTwoSystemsShareIt) {
  MadeLinux system("11/boot 05ntfs 56root 67root");
  system.at(6).files->put("etc/fstab", fstabOf("sda5 / ext4, sda1 /boot ext4"));
  system.at(7).files->put("etc/fstab", fstabOf("sda6 / ext4, sda1 /boot ext4"));
  system.at(1).files->put("k", "");
  system.at(1).files->put("grub/menu.lst", legacyMenuOf("(hd0,0) /k sda5 (hd0,0) /k sda6"));
  system.isMenuFirst = true;
  system.repair();
  EXPECT_EQ(system.at(1).files->contents("grub/menu.lst"), legacyMenuOf("(hd0,0) /k sda6 (hd0,0) /k sda7"));
}

// The names are one too high all over: the fstab has sda7 for the root that is now 6, and sda6 for
// /boot that is now 5. The menu calls the disk vda, and that stays while the numbers follow.
// Commented lines such as "# kopt=" have to follow too, as update-grub reads its settings from
// them.
TEST(MenuFollows, FromASeparateBootPartitionWithAllThatItNames) {
  MadeLinux system("05/boot 06root 07swap");
  system.root->files->put("etc/fstab", fstabOf("sda7 / ext4, sda6 /boot ext4"));
  const auto menuFor = [](const std::string& boot, const std::string& root, const std::string& swap) {
    return "splashimage=(hd0," + boot + ")/grub/splash\ngfxmenu (hd0," + boot + ")/message\n# kopt=root=/dev/vda" +
           root + " ro\n# groot=(hd0," + boot + ")\ntitle L\n" + "\trootnoverify (hd0," + boot + ")\n\tkernel (hd0," +
           boot + ")/k rd_NO_LVM root=/dev/vda" + root + " resume=/dev/vda" + swap + "\n\tinitrd (hd0," + boot +
           ")/i\n";
  };
  MemoryDir& boot = *system.at(5).files;
  for (const char* file : {"k", "i", "message", "grub/splash"}) boot.put(file, "");
  boot.put("grub/menu.lst", menuFor("5", "7", "8"));
  system.repair();
  EXPECT_EQ(boot.contents("grub/menu.lst"), menuFor("4", "6", "7"));
}

// A menu that is changed in part would mix two numberings. If the root can't be identified, even
// the names whose new numbers are known stay, and there is one trouble. On a disk that the commit
// didn't change, there is none.
TEST(MenuFollows, AsAWholeOrNotAtAllWhereItsRootCantBeRead) {
  // Takes the numbers as Linux has them; GRUB's place is one lower, so boot 6 gives (hd0,5).
  const auto menuFor = [](int boot, int root, int swap) {
    return "title L\nroot (hd0," + std::to_string(boot - 1) + ")\nkernel /k root=/dev/sda" + std::to_string(root) +
           " resume=/dev/sda" + std::to_string(swap) + "\n";
  };
  const struct {
    const char* layout;
    std::string menu, now;
    std::size_t troubles;
  } cases[] = {{"05/boot 06swap 07f2fs", menuFor(6, 8, 7), menuFor(5, 7, 6), 0},
               {"05ext 56/boot 67f2fs 78f2fs", menuFor(5, 7, 9), menuFor(6, 8, 9), 0},
               {"05/boot 06f2fs 07f2fs", menuFor(6, 7, 9), menuFor(6, 7, 9), 1},
               {"05f2fs 06f2fs 07/boot 08swap", menuFor(8, 7, 9), menuFor(8, 7, 9), 1},
               {"11/boot 05f2fs 56f2fs", menuFor(1, 5, 9), menuFor(1, 5, 9), 1},
               {"55/boot 66f2fs 77f2fs", menuFor(1, 6, 9), menuFor(1, 6, 9), 0}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.layout);
    MadeLinux system(each.layout);
    std::shared_ptr<MadePartition> boot;
    for (const auto& partition : system.disk->partitions) {
      // The last match stays, so an ext in front of /boot does no harm.
      if (partition->fileSystem == resizer::FSType::ext4) boot = partition;
      // Opening such a volume gives no folder, so nothing in it can tell whether it is the root.
      if (partition->fileSystem == resizer::FSType::none) partition->openRoot = [] { return nullptr; };
    }
    boot->files->put("k", "");
    boot->files->put("grub/menu.lst", each.menu);
    EXPECT_EQ(system.repair().troubles.size(), each.troubles);
    EXPECT_EQ(boot->files->contents("grub/menu.lst"), each.now);
  }
}

// If only the menu were repaired, the next kernel update would write the old names again from
// these files.
TEST(MenuFollows, TogetherWithTheFilesThatTheNextKernelsOptionsComeFrom) {
  MadeLinux system("05ext 56root 67swap");
  MemoryDir& files = *system.root->files;
  files.put("k", "");
  // Used twice: first it writes the files with the old numbers, then it compares them with the
  // same texts for the new ones.
  const auto put = [](const std::string& root, const std::string& swap, auto take) {
    const std::string options = "root=/dev/sda" + root + " quiet resume=/dev/sda" + swap;
    take("boot/grub/grub.cfg", "menuentry 'L' {\n\tlinux /k " + options + "\n}\n");
    take("etc/kernel/cmdline", options);
    // Only whole options and whole device names count: the comment, noresume=/dev/sda6 and
    // /dev/sda60 have to stay.
    take("etc/default/grub",
         "# as in resume=/dev/sda6\nGRUB_TIMEOUT=5\nGRUB_CMDLINE_LINUX_DEFAULT=\"quiet resume=/dev/sda" + swap +
             "\"\nGRUB_CMDLINE_XEN=noresume=/dev/sda6\nGRUB_OTHER='resume=/dev/sda60'\n");
  };
  put("5", "6", [&](const char* path, const std::string& text) { files.put(path, text); });
  const kel::BootReport report = system.repair();
  put("6", "7", [&](const char* path, const std::string& text) { EXPECT_EQ(files.contents(path), text); });
  EXPECT_EQ(report.changes.size(), 3u);
  EXPECT_THAT(report.troubles, IsEmpty());
}

// The menu on /boot can be repaired, but the files that its next update reads can't. The note
// therefore tells where to look and what to write there.
TEST(MenuFollows, AndTheUserLearnsWhereItsNextUpdateHasTheOldNamesFrom) {
  const struct {
    const char *what, *root, *files;
  } cases[] = {{"a root on a logical volume", "/dev/mapper/vg-root", "/etc/kernel/cmdline and /etc/default/grub"},
               {"a root that can't be written", "UUID=55555555-5555-5555-5555-555555555555", "/etc/default/grub"}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MadeLinux system("05ext 56/boot 67swap 88root");
    // Gives the root the UUID that the second case has in its menu. In the first case the menu
    // names a logical volume, so this root isn't known to be the menu's, and the note names both
    // files where options may come from.
    system.root->serial = std::string(16, '\x55');
    system.root->files->put("etc/default/grub", "GRUB_CMDLINE_LINUX=resume=/dev/sda6");
    system.root->files->volume().isReadOnly = true;
    MemoryDir& boot = *system.at(6).files;
    const auto menuFor = [&](const std::string& swap) {
      return std::string("menuentry 'L' {\n\tlinux /k root=") + each.root + " resume=/dev/sda" + swap + "\n}\n";
    };
    boot.put("k", "");
    boot.put("grub/grub.cfg", menuFor("6"));
    const kel::BootReport report = system.repair();
    EXPECT_EQ(boot.contents("grub/grub.cfg"), menuFor("7"));
    EXPECT_EQ(troublesOf(report), "");
    // Stops the test here if there is no note, as the next check takes the first one.
    ASSERT_EQ(report.notes.size(), 1u);
    EXPECT_THAT(Common::toUtf8(report.notes[0].text),
                EndsWith(std::string("look for them in ") + each.files +
                         ", and write there:\n• resume=/dev/sda7 in place of resume=/dev/sda6"));
  }
}

// The device line holds the partition's GUID, which differs after the recovery. The old and the
// new text are the same except for that GUID, so nothing else in the node may change.
TEST(MenuFollows, TheNodeOfItsDiskUnderUefi) {
  MadeLinux system("01fat 02root", kel::Scheme::gpt);
  const auto menuFor = [](const Common::Guid& esp) {
    return "device (hd0) " + RestoreAnywhere::formatUefiLocation({1, 8, 8, esp}) +
           "\ntitle L\nroot (hd0,1)\nkernel /k ro\n";
  };
  system.root->files->put("k", "");
  system.at(1).files->put("EFI/old/grub.conf", menuFor({1}));
  system.repair();
  EXPECT_EQ(system.at(1).files->contents("EFI/old/grub.conf"), menuFor(system.at(1).guid));
}

// The root was a logical volume before the commit and is a partition now. Its old name is gone,
// and which new form works depends on the kernel, the system's release and the initrd.
TEST(MenuFollows, InAnotherFormWhereItsRootHasLeftItsLogicalVolume) {
  // LVM has two names for a volume: /dev/vg/root, as in the menu, and /dev/mapper/vg-root, which
  // this one gives.
  struct Volume : MadePartition {
    Common::WString getSecondName() const override { return u"mapper/vg-root"; }
  };
  std::string oldKernel(2048, ' ');
  // Builds the header of a Linux kernel: 55 AA at 0x1FE, "HdrS" at 0x202 and the protocol's
  // version behind it. The two bytes at 0x20E are 0x0201, little-endian, and point to the text of
  // the version, counted from 0x200. So "2.6.9" has to be at 0x401.
  oldKernel.replace(0x1FE, 10, "\x55\xAA..HdrS\x0F\x02").replace(0x20E, 2, "\x01\x02").replace(0x401, 5, "2.6.9");
  // A kernel whose version can't be read gets a UUID. The old one gets the label, unless a blank
  // in it would split the option. Without an initrd only the kernel itself can resolve the name;
  // it knows a PARTUUID but not the UUID of a file system.
  const struct {
    std::string kernel, version, initrd, root;
    Common::WString label = u"system";
  } cases[] = {{std::string(2048, ' '), "12.15", "initrd /i", "UUID=11111111-1111-1111-1111-111111111111"},
               {"", "12.15", "initrd /i", "UUID=11111111-1111-1111-1111-111111111111"},
               {oldKernel, "12.15", "initrd /i", "LABEL=system"},
               {oldKernel, "12.15", "initrd /i", "UUID=11111111-1111-1111-1111-111111111111", u"my system"},
               {oldKernel, "4.0", "initrd /i", "/dev/sda1"},
               {oldKernel, "12.15", "", "PARTUUID=00001001-01"}};
  for (const auto& each : cases) {
    MadeLinux system("01root");
    const auto group = system.before->add(kel::Scheme::lvm);
    const auto volume = std::make_shared<Volume>();
    // Copies the data of an ordinary partition into the derived object, which then takes its place
    // in the group, so the group finds the second name.
    static_cast<MadePartition&>(*volume) = *group->add(0, 8);
    group->partitions = {volume};
    // Ties the present partition to the logical volume that it was before.
    system.root->origin = volume->identifier;
    system.root->label = each.label;
    const auto menuFor = [&](const std::string& options) {
      return "title L\nkernel /k " + options + "\n" + each.initrd;
    };
    MemoryDir& files = *system.root->files;
    files.put("k", each.kernel);
    files.put("etc/debian_version", each.version);
    files.put("boot/grub/menu.lst", menuFor("rd_LVM_LV=vg/root root=/dev/vg/root ro"));
    system.repair();
    // The option rd_LVM_LV goes too, as there is no volume left to activate.
    EXPECT_EQ(files.contents("boot/grub/menu.lst"), menuFor("root=" + each.root + " ro"));
  }
}

// An entry that starts a boot sector names no root, so its numbering has to be learned from the
// Linux entry beside it.
TEST(MenuFollows, WithTheEntriesOfAnotherLoader) {
  // In the first case the menu has its root at 6, which is the number before the commit. So
  // (hd0,4) is the former sda5, the NTFS that is now sda6, and becomes (hd0,5). With "05ntfs
  // 06ntfs 07root" and a root at 8, sda9 could be either NTFS; the place stays and the user gets a
  // note.
  const struct {
    const char *what, *layout, *menu, *now = menu;
    int root;  // as the menu knows it; it is 7 now
    bool isNoted = false;
  } cases[] = {
      {"a boot sector", "05ext 56ntfs 67root", "(hd0,4) +1", "(hd0,5) +1", 6},
      {"right again", "05ext 56ntfs 67root", "(hd0,5) +1", "(hd0,5) +1", 7},
      {"an option, and the device at the file", "05ext 56ntfs 67root", "(hd0,4) --force (hd0,4)+1",
       "(hd0,5) --force (hd0,5)+1", 6},
      {"two that could be meant", "05ntfs 06ntfs 07root", "(hd0,8) +1", "(hd0,8) +1", 8, true},
      {"a dead one, while what it could mean stays", "11ntfs 22ext 05ext 67root", "(hd0,1) +1", "(hd0,1) +1", 6},
      {"another system's boot sector", "11ntfs 22fat 05ext 67root", "(hd0,1) +1", "(hd0,1) +1", 6},
      {"the same, and the root had yet another number", "11ntfs 22fat 05ext 67root", "(hd0,1) +1", "(hd0,1) +1", 8},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    const auto menuFor = [](const std::string& place, int root) {
      // The part before the first blank is the place, and the rest goes to chainloader, so a case
      // can have options or a second device there.
      const std::size_t blank = place.find(' ');
      return "title L\nroot (hd0," + std::to_string(root - 1) + ")\nkernel /k root=/dev/sda" + std::to_string(root) +
             "\ntitle Windows\nrootnoverify " + place.substr(0, blank) + "\nmakeactive\nchainloader " +
             place.substr(blank + 1) + "\n";
    };
    MadeLinux system(each.layout);
    system.root->files->put("k", "");
    for (const auto& partition : system.disk->partitions) {
      // Makes the volume one that a Windows can be started from.
      if (partition->fileSystem == resizer::FSType::ntfs) partition->files->put("bootmgr", "");
    }
    system.root->files->put("boot/grub/menu.lst", menuFor(each.menu, each.root));
    const kel::BootReport report = system.repair();
    EXPECT_EQ(system.root->files->contents("boot/grub/menu.lst"), menuFor(each.now, 7));
    EXPECT_EQ(report.notes.size(), each.isNoted);
  }
}

// Partition 2 is lost, and the only loader that could replace it is on partition 1. The entry for
// Windows starts that one already, so the entry for the tools isn't led there and gives no note.
TEST(MenuFollows, NotFromALostLoaderToOneThatAnotherEntryStarts) {
  MadeLinux system("01ntfs 55root");
  system.at(1).files->put("bootmgr", "");
  const std::string menu =
      "title Windows\nrootnoverify (hd0,0)\nchainloader +1\ntitle Tools\nrootnoverify (hd0,1)\nchainloader +1\n";
  system.root->files->put("boot/grub/menu.lst", menu);
  EXPECT_THAT(system.repair().notes, IsEmpty());
  EXPECT_EQ(system.root->files->contents("boot/grub/menu.lst"), menu);
}

// Entries in files of their own count only if the name ends with .conf, so the file "notes" stays
// although its text is the same. The entry b.conf takes its options from a variable; it stays too,
// and the variable in grubenv changes instead.
TEST(MenuFollows, InEntriesForUefiAndInFilesOfTheirOwn) {
  MadeLinux system("05ext 56root 67swap");
  system.root->files->put("k", "");
  const auto menuFor = [](const std::string& root) {
    return "menuentry 'L' {\n\tlinuxefi /k root=/dev/sda" + root + " ro\n\tinitrdefi /i\n}\n";
  };
  // The options are spread over two lines, one with quotes and one with a tab, and both have to
  // follow.
  const auto entryFor = [](const std::string& root, const std::string& swap) {
    return "# made by kernel-install\ntitle   L\nlinux /k\ninitrd /i\noptions ro  root=\"/dev/sda" + root +
           "\" quiet\n" + "options\tresume=/dev/sda" + swap + "\n";
  };
  MemoryDir& files = *system.root->files;
  files.put("boot/grub2/grub.cfg", menuFor("5"));
  files.put("boot/loader/entries/a-5.conf", entryFor("5", "6"));
  files.put("boot/loader/entries/a-6.conf", entryFor("5", "6"));
  files.put("boot/loader/entries/notes", entryFor("5", "6"));
  const std::string sharing = "title L\nlinux /k\noptions $kernelopts quiet\n",
                    variables = "# GRUB Environment Block\n";
  files.put("boot/loader/entries/b.conf", sharing);
  // Only kernelopts follows. The variable x keeps /dev/sda5, since no entry takes its options from
  // it.
  files.put("boot/grub2/grubenv", variables + "kernelopts=root=/dev/sda5 ro\nx=/dev/sda5\n####");
  EXPECT_THAT(system.repair().troubles, IsEmpty());
  EXPECT_EQ(files.contents("boot/grub2/grub.cfg"), menuFor("6"));
  EXPECT_EQ(files.contents("boot/loader/entries/a-5.conf"), entryFor("6", "7"));
  EXPECT_EQ(files.contents("boot/loader/entries/a-6.conf"), entryFor("6", "7"));
  EXPECT_EQ(files.contents("boot/loader/entries/notes"), entryFor("5", "6"));
  EXPECT_EQ(files.contents("boot/loader/entries/b.conf"), sharing);
  EXPECT_EQ(files.contents("boot/grub2/grubenv"), variables + "kernelopts=root=/dev/sda6 ro\nx=/dev/sda5\n####");
}

// One entry that can't be read must not keep the others from being repaired.
TEST(MenuFollows, InTheFilesThatCanBeRead) {
  for (const bool isFile : {false, true}) {
    MadeLinux system("05ext 56root");
    MemoryDir& files = *system.root->files;
    files.put("k", "");
    files.put("loader/entries/a.conf", "linux /k\noptions root=/dev/sda5\n");
    if (isFile) {
      // One byte more than the largest size that is read; this gives a trouble, while a folder or
      // a link to nowhere is passed over.
      files.put("loader/entries/b.conf", std::string(kel::largestBootFile + 1, '#'));
    } else {
      files.makeDir(u"loader\\entries\\b.conf");
      files.createLink(u"loader\\entries\\c.conf", u"../gone.conf");
    }
    const kel::BootReport report = system.repair();
    EXPECT_EQ(files.contents("loader/entries/a.conf"), "linux /k\noptions root=/dev/sda6\n");
    EXPECT_EQ(report.troubles.size(), isFile);
  }
}

// The file grubenv keeps its size, so a longer value has to take its room from the # signs at the
// end. The new name has 9 + 36 = 45 characters in place of 14. The 31 more fit into a padding of
// 50, but not where there is none.
TEST(MenuFollows, AlsoWhereGrubsVariablesHaveNoRoom) {
  for (const bool isFull : {false, true}) {
    MadeLinux system("01root", kel::Scheme::gpt);
    const std::string name = "PARTUUID=" + RestoreAnywhere::partUuidOf(*system.root), lost = "PARTLABEL=lost";
    const std::string padding(isFull ? 0 : 50, '#'), variables = "kernelopts=root=" + lost + " ro\n";
    MemoryDir& files = *system.root->files;
    files.put("k", "");
    files.put("boot/loader/entries/b.conf", "linux /k\noptions $kernelopts\n");
    files.put("boot/loader/entries/a.conf", "linux /k\noptions root=" + lost + " ro\n");
    files.put("boot/grub2/grubenv", variables + padding);
    const kel::BootReport report = system.repair();
    EXPECT_EQ(files.contents("boot/loader/entries/a.conf"), "linux /k\noptions root=" + name + " ro\n");
    EXPECT_EQ(files.contents("boot/grub2/grubenv").size(), variables.size() + padding.size());
    EXPECT_EQ(files.contents("boot/grub2/grubenv").starts_with("kernelopts=root=" + name + " ro\n"), !isFull);
    // The entries and grubenv are reported together, so there is one change even where both were
    // written.
    EXPECT_EQ(report.changes.size(), 1u);
    EXPECT_EQ(report.troubles.size(), isFull);
    // With a full file the old name stays in it and a trouble says so, although the entry in
    // a.conf was repaired.
    EXPECT_THAT(troublesOf(report), testing::HasSubstr(isFull ? "still names " + lost : ""));
  }
}

// A swap area with a key from /dev/urandom is formatted anew at each start. If its name came to
// mean another partition, that one's data would be lost, so a doubtful name gives a trouble and
// isn't merely left alone.
TEST(CrypttabFollows, ItsPartitionsAndWarnsOfASwapAreaThatWouldEraseAnother) {
  // In the case of the deleted area, partition 6 is gone and the former 7 has its number, so the
  // line for sda6 would now erase that one. A data volume under a wrong number fails to open at
  // worst, but nothing is written to it.
  const struct {
    const char *what, *layout, *root, *crypttab, *now = crypttab, *trouble = nullptr;
  } cases[] = {
      {"shifted", "05ext 56root 67btrfs 78btrfs", "sda5",
       "data /dev/sda6 none luks\n# x\nswap  /dev/sda7\t/dev/urandom swap",
       "data /dev/sda7 none luks\n# x\nswap  /dev/sda8\t/dev/urandom swap"},
      {"right again", "05ext 56root 67btrfs", "sda6", "data /dev/sda7 none luks\n"},
      {"only the kinds of volumes tell", "05f2fs 56btrfs 67root", "UUID=1", "data /dev/sda5 none luks\n",
       "data /dev/sda6 none luks\n"},
      {"by its UUID, and a file", "05ext 56root 67btrfs", "sda6", "data UUID=1 none luks\nmore /image none luks\n"},
      {"the area stays lost", "05ext 56root 67/home", "sda6", "swap /dev/sda7 /dev/urandom swap\n",
       "swap /dev/sda7 /dev/urandom swap\n", "erase that partition"},
      {"it was deleted, and another has its number", "55root 60btrfs 76btrfs", "sda5",
       "swap /dev/sda6 /dev/urandom swap\n", "swap /dev/sda6 /dev/urandom swap\n", "erase that partition"},
      {"it may be either of two", "05ext 56root 67btrfs 78btrfs", "UUID=1", "swap /dev/sda7 /dev/urandom swap\n",
       "swap /dev/sda7 /dev/urandom swap\n", "erase that partition"},
      {"it does, and a volume of another kind has its number", "05ext 56root 67f2fs", "sda6",
       "swap /dev/sda7 /dev/urandom swap\n", "swap /dev/sda7 /dev/urandom swap\n", "erase that partition"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    MadeLinux system(each.layout);
    // The root in the fstab tells which numbering the crypttab uses: sda5 is the one before the
    // commit and sda6 the present one. UUID=1 tells nothing, and the kinds of the volumes have to
    // decide.
    system.root->files->put("etc/fstab", fstabOf(each.root + std::string(" / ext4")));
    system.root->files->put("etc/crypttab", each.crypttab);
    const kel::BootReport report = system.repair();
    // Compared as a whole, since the comments, tabs and double blanks between the fields have to
    // stay too.
    EXPECT_EQ(system.root->files->contents("etc/crypttab"), each.now);
    EXPECT_EQ(report.troubles.size(), each.trouble != nullptr);
    EXPECT_THAT(troublesOf(report), testing::HasSubstr(each.trouble ? each.trouble : ""));
  }
}

}  // namespace
