// People who click too fast, change their minds, or have other programs at work: none of them may be misled.
#include "app/walk.h"
#include "support/loop_device.h"

namespace {

// Walks through the windows of the whole program as an impatient user would, and checks both what
// is on the screen and what is on the disk. A test first prepares an image with lost file systems,
// then starts the program on it, passes page after page by the texts named here, and does
// something rash on the way. In these walks see() waits for a text, while sees() asks whether it
// is there at that moment, so a sees() belongs behind a see() of the same page. Nothing may reach
// the disk before Proceed was meant.
const std::string welcome = "Nothing is written to your disks", mode = "How do you want to search?",
                  search = "The search is finished", result = "Your disks after the recovery",
                  summary = "Nothing has been written yet", back = "Your partitions are back";

class HastyUser : public Walk {
 protected:
  /// File systems of 10 MiB, 12 MiB apart.
  void losePartitions(int count) {
    for (int i = 0; i < count; ++i) {
      // Number i starts at 1 + 12 * i MiB, so the last of 40 lies at 469 MiB, well inside the
      // image.
      outputOf("mke2fs -q -F -t ext4 -L part" + std::to_string(i) + " -E offset=" + std::to_string((1 + 12 * i) << 20) +
               " " + disk.path() + " 10M");
    }
    // The empty table is written last. It takes up only the two ends of the disk, so the file
    // systems stay where they can be found.
    disk.sfdisk("label: gpt");
  }
  void startOnDisk(const std::string& faults = {}) {
    // A description of faults has spaces in it, hence the quotes.
    start("SALVADEX_DISKS=" + disk.path() + " SALVADEX_FAULTS='" + faults + "'");
  }
  void expectUnwrittenAtSummary() {
    // The window alone wouldn't prove it, so the table on the disk is read as well.
    pointAt("Proceed");
    EXPECT_TRUE(sees(summary));
    EXPECT_EQ(listDataPartitions(disk).size(), 0u);
  }

  // 4194304 sectors, which makes 2 GiB.
  DiskImage disk{2048 * 2048};
};

TEST_F(HastyUser, ClicksThatWereMeantForNextDoNotProceed) {
  losePartitions(1);
  startOnDisk();
  pass({welcome, mode, search});
  see(result);
  pointAt("Next");
  // The first click leads on to the summary. The other seven, spread over 840 ms, hit what is now
  // under the pointer and must not count.
  act("click --repeat 8 --delay 120 1");
  expectUnwrittenAtSummary();
}

TEST_F(HastyUser, ReadsThatNothingWasFoundBeforeTheProgramEnds) {
  startInTrouble("full-disk");
  see(welcome);
  pointAt("Next");
  act("click --repeat 5 --delay 120 1 sleep 1");
  see("There is no free space to search");
  see("made a partition after the loss");
}

TEST_F(HastyUser, EndsTheProgramUnaskedWhenNothingFoundCanComeBack) {
  outputOf("mke2fs -q -F -t ext4 -E offset=1048576 " + disk.path() + " 64M");
  // The partition covers the sectors from 34 to 32767, and the file system begins at 2048, inside
  // it. So it is found but has no room to come back. Without first-lba, sfdisk wouldn't allow a
  // start at 34.
  disk.sfdisk("label: gpt\nfirst-lba: 34\n34,32734,E3C9E316-0B5C-4DB8-817D-F92DF00215AE");
  startOnDisk();
  pass({welcome, mode});
  see("What it found can't be restored");
  press("Cancel");
  seeEnd();
}

TEST_F(HastyUser, EnterThatIsHeldDoesNotProceed) {
  losePartitions(1);
  startOnDisk();
  pass({welcome, mode, search});
  see(result);
  // Held for two seconds, the key repeats by itself. It may lead to the summary but no further.
  act("keydown Return sleep 2 keyup Return");
  expectUnwrittenAtSummary();
  // Too often: the last window must not be gone before it is read.
  act("key --repeat 4 --delay 100 Return sleep 1");
  see(back);
}

TEST_F(HastyUser, ALongSummaryLeavesTheButtonsInReachAndTheEndLeavesTheDiskFree) {
  losePartitions(40);
  startOnDisk();
  pass({welcome, mode, search, result});
  press("Proceed");
  see(back);
  // flock -n gives up at once if the lock is held, so "free" shows that the program has let go of
  // the disk while its last window is still open.
  EXPECT_EQ(outputOf("flock -n " + disk.path() + " echo free"), "free\n");
  press("Close");
  seeEnd();
  EXPECT_EQ(listDataPartitions(disk).size(), 40u);
}

TEST_F(HastyUser, ATableThatChangedBehindTheSummaryLeadsBackToTheChoice) {
  losePartitions(2);
  startOnDisk();
  pass({welcome, mode, search, result});
  see(summary);
  // The new partition lies on the start of part0. Its signature must stay, or part0 wouldn't be
  // found again and couldn't be reported as overlapping.
  outputOf("echo 2048,4096 | sfdisk -q --append --wipe-partitions never " + disk.path() + " 2>&1");
  outputOf("touch -d @0 " + disk.path());  // or it looks as if our program had written
  press("Proceed");
  see("The disks have changed");
  EXPECT_FALSE(sees("Back again"));
  press("OK");
  see("Will be restored, part1");
  EXPECT_TRUE(sees("Overlaps"));  // part0 does. No room in the table is missing
  pass({search, result});
  press("Proceed");
  see("Some of your partitions are back, but not all.");  // part0 lies under the new one
  // The partition of the other program stays as it is, and part1 is added at 13 MiB with its 10
  // MiB.
  const std::vector<ListedPartition> expected = {{1, 2048, 4096}, {2, 13 * 2048, 10 * 2048}};
  EXPECT_EQ(listDataPartitions(disk), expected);
}

TEST_F(HastyUser, ACompleteSearchGoesOnAfterBackAndIsNotGivenUpUnasked) {
  losePartitions(1);
  // Holes aren't read.
  outputOf("for i in $(seq 100 16 2000); do echo x | dd of=" + disk.path() +
           " bs=1M seek=$i conv=notrunc status=none; done");
  // The slow reads keep the search busy among the marks written above, so it is still running when
  // the user goes on and comes back.
  startOnDisk("read at 200000-4100000 takes 1");
  chooseFirstPlace();
  press("Complete");
  press("Next");
  press("part0");
  pass({"Will be restored, part0"});
  see("The search was stopped at");
  press("Back");
  see("% searched");
  press("Back");
  see("Do you want to give up this search?");
  // Return takes the answer that has the focus, and that one has to keep the search.
  type("Return");
  see("% searched");
  EXPECT_TRUE(sees("Will be restored, part0"));
}

TEST_F(HastyUser, IsToldWhatComesBackWithAnOldTableThatOnlyTheRestOfTheSearchBoreOut) {
  disk.sfdisk("label: gpt\n1M,20M\n1500M,20M");
  // Clears only sector 0. The GPT behind it stays, as an old table that has to be confirmed by
  // what is found.
  outputOf("dd status=none if=/dev/zero bs=512 count=1 conv=notrunc of=" + disk.path());
  outputOf("mke2fs -q -t ext4 -L Early -E offset=10485760 " + disk.path() + " 30M");
  // 1572864000 bytes are 1500 MiB, just where the old table has its second partition. Early, at 10
  // MiB, fits no entry, so only Late can bear the table out.
  outputOf("mke2fs -q -t ext4 -L Late -E offset=1572864000 " + disk.path() + " 20M");
  outputOf("for i in 100 116 132 148 164; do echo x | dd of=" + disk.path() + " bs=1M seek=$i conv=notrunc; done");
  startOnDisk("read at 200000-400000 takes 1");
  chooseFirstPlace();
  press("Next");
  press("Early");
  see("Will be restored, Early");
  // The slow stretch lies between the two, so Late can't be there yet. The next line waits for it.
  EXPECT_FALSE(sees("Late"));
  see("Late");
  pass({search, result});
  see("Back with the old partition table, too: - “Late”");
}

TEST_F(HastyUser, KeepsTheSearchWhenNothingCouldBeWritten) {
  losePartitions(1);
  startOnDisk();
  chooseFirstPlace();
  pass({"How thorough shall the search be?"});
  press("part0");
  pass({"Will be restored, part0", result});
  see(summary);
  {
    // With --no-fork the process that sleeps is the one that holds the lock, so no child can keep
    // it after the block ends.
    const Program other("flock --no-fork " + disk.path() + " sleep 60");
    press("Proceed");
    see("is in use");
    press("Cancel");
    see("Nothing was written");
    press("OK");
    see(summary);
  }
  press("Proceed");
  see(back);
}

TEST_F(HastyUser, IsNotToldToOpenWhatTheSystemSeesOnlyAfterARestart) {
  SKIP_WITHOUT_LOOP_DEVICES();
  outputOf(SALVADEX_SCRIPTS "/make-sample-disk " + disk.path());
  const LoopDevice device(512 << 20);
  outputOf("dd status=none bs=1M conv=sparse,fsync if=" + disk.path() + " of=" + device.path());
  device.readTable();
  // A mounted partition keeps the kernel from taking over a changed table, which is what makes the
  // restart necessary.
  const MountedFolder archive(device.partition(5));
  start("SALVADEX_DISKS=" + device.path());
  pass({welcome, mode, search, "p6 (Archive), Ext4"});
  press("Proceed");
  see("They can be used after a restart");
  EXPECT_FALSE(sees("Open them"));
}

TEST_F(HastyUser, IsToldOfNamesThatChangeAndOfSpaceThatStaysUnexplained) {
  outputOf(SALVADEX_SCRIPTS "/make-sample-disk " + disk.path());
  // Of no type, which Linux shows all the same.
  outputOf("echo 671744,2048,0 | sfdisk -q --append " + disk.path());
  const std::string name = std::filesystem::path(disk.path()).filename().string();
  // A disk whose name ends in a digit gets a "p" before the number: "sample1" has "sample1p5",
  // "sample.img" has "sample.img5".
  const std::string stem = std::isdigit(name.back()) ? name + "p" : name;
  startOnDisk();
  pass({welcome, mode, search});
  see("Nothing was found in 185 MB");
  press("Next");
  see(summary);
  // Logical partitions are counted in their order on the disk. One comes back in front of the old
  // 5, and two in front of the old 6.
  EXPECT_TRUE(sees(stem + "5 (“Archive”) will be called " + stem + "6"));
  EXPECT_TRUE(sees(stem + "6 will be called " + stem + "8"));
  press("Proceed");
  see("(“Archive”) is " + stem + "6 from now on");
  EXPECT_TRUE(sees("former " + stem + "6 is " + stem + "8"));
}

TEST_F(HastyUser, IsToldOfNoNewNameThatTheSystemNeverGaveUp) {
  SKIP_WITHOUT_LOOP_DEVICES();
  outputOf(SALVADEX_SCRIPTS "/make-sample-disk " + disk.path());
  const LoopDevice device(512 << 20);
  outputOf("dd status=none bs=1M conv=sparse,fsync if=" + disk.path() + " of=" + device.path());
  // As when entries are deleted while one behind them is in use.
  device.readTable();
  // The kernel now calls 6 what the table calls 5. When a partition comes back in front, the table
  // says 6 as well, so for the system no name changes.
  outputOf("delpart " + device.path() + " 5 && addpart " + device.path() + " 6 403456 131072");
  const MountedFolder archive(device.partition(6));
  start("SALVADEX_DISKS=" + device.path());
  pass({welcome, mode, search});
  press("Next");
  see(summary);
  EXPECT_FALSE(sees("will be called"));
  press("Proceed");
  see(back);
  EXPECT_FALSE(sees("from now on"));
}

TEST_F(HastyUser, GetsAnUncertainFindOnlyByTickingIt) {
  startInTrouble("lost-btrfs");
  pass({welcome, mode});
  see("Will be restored, Photos");
  pass({"Uncertain: inside Btrfs, Guest"});
  see("“Guest”, Ext4, 16 MB (on disk1.img from 170 MB to 186 MB): it lies inside");
  // The find was left unticked the first time, so the page only names it. Ticked, it comes back,
  // and the summary warns of it.
  press("Back");
  press("Guest");
  pass({"Will be restored, Guest", result});
  see("You ticked finds that are uncertain: - “Guest”");
  press("Proceed");
  see("These partitions are back:");
  EXPECT_TRUE(sees("A lost Btrfs volume"));
}

TEST_F(HastyUser, IsNotToldThatAllIsBackWhileDynamicVolumesStayLost) {
  // The second partition starts at 34 + 2048 = 2082, and the NTFS volume is made for that sector
  // and copied there.
  disk.sfdisk(
      "label: gpt\nfirst-lba: 34\n34,2048,5808C8AA-7E8F-42E0-85D2-E1E90434CFB3\n"
      "2082,204800,AF9B60A0-1431-4F62-BC68-3311714A69AD\n150M,40M,U");
  const std::string volume = folder_ / "volume";
  outputOf("truncate -s 60M " + volume + "; mkntfs -q -Q -F -p 2082 -H 255 -S 63 -s 512 -L Windows " + volume +
           " 2>&1; dd seek=2082 conv=notrunc,sparse if=" + volume + " of=" + disk.path());
  outputOf("mkfs.fat -F 32 -s 1 -n ESP --offset 307200 " + disk.path() + " 40960");
  // Clears the sectors up to 2047 and with them the table at the start. The volume at 2082 is just
  // out of reach, and the second copy of the table at the end stays.
  outputOf("dd if=/dev/zero of=" + disk.path() + " bs=1M count=1 conv=notrunc");
  startOnDisk();
  pass({welcome, mode, "Uncertain: inside dynamic Windows, Windows", result});
  press("Proceed");
  see("Copy what matters");
  EXPECT_TRUE(sees("These partitions are back:"));
}

TEST_F(HastyUser, IsLedBackToAnUncertainFindWhenThereIsNothingElse) {
  const std::string path = disk.path();
  outputOf("mke2fs -q -t ext4 -L Home -E offset=1048576 " + path + " 64M");
  // Copies the 64 MiB from 1 MiB to 65 MiB, right behind themselves. Both are alike to the byte,
  // so neither can be taken for the true one.
  outputOf("dd status=none bs=1M skip=1 seek=65 count=64 conv=notrunc if=" + path + " of=" + path);
  disk.sfdisk("label: dos");
  startOnDisk();
  pass({welcome, mode, "Uncertain: there is a copy, Home"});
  see("Then go back and tick it.");
  press("Back");
  press("Home");
  pass({"Will be restored, Home", result});
  see(summary);
}

TEST_F(HastyUser, IsAskedAgainBeforeATableGoesOverUnknownData) {
  startInTrouble("unknown-data");
  pass({welcome, mode, search, result});
  see("a partition table will be written over data");
  press("Proceed");
  see("Write the table all the same?");
  // Return must choose the answer that writes nothing. The first bytes of the image, checked
  // below, prove it.
  type("Return");
  see(summary);
  EXPECT_EQ(outputOf("head -c 4 " + folder_ / "disk1.img"), "1\n2\n");
  act("sleep 1");  // any sooner it is the second half of a double click
  press("Proceed");
  press("Yes");
  see(back);
}

}  // namespace
