// People who bring their partitions back, as they do it.
#include "app/walk.h"

namespace {

/// What a tool says of a file system on the disk, when it isn't content.
std::string judge(const DiskImage& disk, const ListedPartition& partition, const std::string& tool) {
  const TemporaryFolder folder;
  const std::string volume = folder / "volume", log = folder / "log";
  // Copies the partition into a file of its own for the tool, with holes where it is zero. What
  // the tool says is passed on only when it ends with an error, so its silence here means success.
  return outputOf("dd if=" + disk.path() + " of=" + volume + " bs=512 conv=sparse status=none skip=" +
                  std::to_string(partition.first) + " count=" + std::to_string(partition.count) + " && { " + tool +
                  " " + volume + " >" + log + " 2>&1 || cat " + log + "; }");
}

class Recovery : public Walk {
 protected:
  void makeSampleDisk() {
    const std::string said = outputOf(SALVADEX_SCRIPTS "/make-sample-disk " + disk.path());
    ASSERT_NE(said.find("are lost"), said.npos) << said;
  }

  /// From the summary to the end.
  void proceed() {
    // Walk must have seen this text before the disk is written, or TearDown() fails the test.
    see("Nothing has been written yet");
    press("Proceed");
    see("Your partitions are back");
    press("Close");
    seeEnd();
    EXPECT_EQ(complaintsAbout(disk), "");
  }

  void expectSampleDiskRestored() {
    const std::vector<ListedPartition> partitions = listDataPartitions(disk);
    const std::vector<ListedPartition> expected = {
        {1, 2048, 131072}, {2, 133120, 131072}, {5, 270336, 131072}, {6, 403456, 131072}, {7, 536576, 131072}};
    // A difference ends the check here, for the loop below pairs the partitions with the five
    // tools by their position.
    ASSERT_EQ(partitions, expected);
    const char* const tools[] = {"e2fsck -fn", "ntfsfix -n", "fsck.fat -n", "e2fsck -fn", "ntfsfix -n"};
    for (std::size_t i = 0; i < partitions.size(); ++i) EXPECT_EQ(judge(disk, partitions[i], tools[i]), "");
  }

  DiskImage disk{256 * 2048};
};

TEST_F(Recovery, NextAloneBringsEverythingBack) {
  makeSampleDisk();
  start("SALVADEX_DISKS=" + disk.path());
  see("Nothing is written to your disks");
  press("Next");
  see("How do you want to search?");
  press("Next");
  see("The search is finished");
  press("Next");
  see("Your disks after the recovery");
  press("Next");
  proceed();
  expectSampleDiskRestored();
}

TEST_F(Recovery, OfTwoPartitionsInOnePlaceTheChosenOneComesBack) {
  // Older takes sectors 2048 to 133119, as 1048576 / 512 = 2048 and 64M are 131072 sectors. NEWER,
  // whose offset counts sectors, starts at 67584 and overwrites the second half of Older, so only
  // one of them can come back.
  outputOf("mke2fs -q -t ext4 -L Older -E offset=1048576 " + disk.path() + " 64M");
  outputOf("mkfs.fat -F 32 -s 1 -n NEWER --offset 67584 " + disk.path() + " 65536");
  disk.sfdisk("label: dos");

  start("SALVADEX_DISKS=" + disk.path());
  see("Nothing is written to your disks");
  type("Return");
  see("How do you want to search?");
  type("Down Return");
  see("Where shall the search look?");
  type("space Return");
  see("How thorough shall the search be?");
  type("Return");
  see("The search is finished");
  press("Older");
  see("Will be restored, Older");
  type("space");  // not that one
  see("Found, NEWER");
  press("NEWER");
  see("Excluded by another, Older");
  press("Next");
  see("Your disks after the recovery");
  press("Next");
  proceed();
  const std::vector<ListedPartition> expected = {{1, 67584, 131072}};
  ASSERT_EQ(listDataPartitions(disk), expected);
  EXPECT_EQ(judge(disk, expected[0], "fsck.fat -n"), "");
}

TEST_F(Recovery, TheSummaryTellsWhatComesBackWithALostTable) {
  disk.sfdisk("label: gpt\n1M,60M\n61M,40M\n101M,50M");
  outputOf("mke2fs -q -t ext4 -L Photos -E offset=1048576 " + disk.path() + " 60M");
  // The second partition starts at 61 MiB, which are 63963136 bytes.
  outputOf("mke2fs -q -t ext4 -L Home -E offset=63963136 " + disk.path() + " 40M");
  // The third partition gets no file system, but bytes other than zero, so that its contents are
  // unknown rather than empty.
  disk.setSector(101 * 2048, std::vector(512, std::byte{0x55}));
  // Clears the protective MBR, the GPT header and 32 sectors of entries, 34 in all. The second
  // copy of the table at the end of the disk remains, and notrunc keeps the image at its full
  // length.
  outputOf("dd if=/dev/zero of=" + disk.path() + " count=34 conv=notrunc status=none");
  start("SALVADEX_DISKS=" + disk.path());
  chooseFirstPlace();
  pass({"How thorough shall the search be?"});
  see("The search is finished");
  press("Photos");
  pass({"Will be restored, Photos", "Your disks after the recovery"});
  see("These partitions will be restored");
  see("Back with the old partition table, too: - “Home”");
  see("- unknown contents, 50 MB");
  EXPECT_FALSE(sees("Not restored"));
  proceed();
  // Photos was the one pressed; the other two come back with the table.
  EXPECT_EQ(listDataPartitions(disk).size(), 3);
}

/// An ordinary user, and what stands in for pkexec.
class WithoutRights : public Recovery {
 protected:
  void startWith(const std::string& pkexec, const std::string& settings = {}) {
    folder_.put("bin/pkexec", "#!/bin/sh\necho asked >>" + folder_ / "asked" + "\n" + pkexec + "\n");
    outputOf("chmod -R a+rx " + folder_ / "bin");
    // Root would have no need to ask, so under root the program runs as nobody. That user can
    // write “asked” because SetUp() has opened the folder to all.
    start(settings + " PATH=" + folder_ / "bin" + ":$PATH", geteuid() == 0 ? "nobody" : "");
  }
};

TEST_F(WithoutRights, TheWelcomePageStaysAndAsksAgain) {
  startWith("exit 126");
  see("Salvadex isn't allowed to read your disks");
  EXPECT_EQ(folder_.contents("asked"), "asked\n");
  press("Next");
  see("the right password wasn't entered, or your system couldn't ask for it");
  // The first call came at the start, the second from Next.
  EXPECT_EQ(folder_.contents("asked"), "asked\nasked\n");
  press("OK");
  see("Salvadex isn't allowed to read your disks");
  press("Cancel");
  seeEnd();
}

TEST_F(WithoutRights, TheLookOfTheDesktopGoesAlong) {
  folder_.put("kdeglobals", "[Colors:Window]\nBackgroundNormal=30,30,30\n[Colors:Button]\nBackgroundNormal=30,30,30\n");
  startWith("echo \"$@\" >>" + folder_ / "asked" + "\nexit 126",
            "XDG_CURRENT_DESKTOP=KDE KDE_SESSION_VERSION=5 XDG_CONFIG_HOME=" + folder_.path());
  see("Salvadex isn't allowed to read your disks");
  EXPECT_THAT(folder_.contents("asked"), testing::HasSubstr("--setting=SALVADEX_LOOK=dark"));
}

TEST_F(WithoutRights, WithThePasswordTheProgramGoesOn) {
  makeSampleDisk();
  outputOf("chmod a+rw " + disk.path());
  // Runs the command it is given, as pkexec does after the right password, but without root's
  // rights. That is why the image was opened to all above.
  startWith("exec env SALVADEX_DISKS=" + disk.path() + " \"$@\"");
  see("Nothing is written to your disks");
  press("Next");
  see("How do you want to search?");
  EXPECT_EQ(folder_.contents("asked"), "asked\n");
  press("Cancel");
  seeEnd();
}

}  // namespace
