// What people read when something goes wrong. scripts/trouble makes it happen, for them and for whoever wants to look.
#include "app/walk.h"
#include "app/wizard/recovery_texts.h"
#include "engine/engine_errors.h"
#include "resizer/fs_type.h"
#include "texts/left_out.h"

namespace {

using InTrouble = Walk;

// Pieces of the texts by which the walks recognise the wizard's pages, in the order in which the
// pages come.
const std::string welcome = "Nothing is written to your disks", mode = "How do you want to search?",
                  search = "The search is finished", result = "Your disks after the recovery";

// One row of the table below: the name that startInTrouble() takes, the pages to pass in order,
// and a text that has to appear after the last of them.
struct Trouble {
  std::string name;
  std::vector<std::string> pages;  // on the way to it
  std::string message;
};
// GoogleTest finds this by argument-dependent lookup, so it has to stay in the namespace of
// Trouble. Without it a failure would print the raw bytes of the struct.
void PrintTo(const Trouble& trouble, std::ostream* out) { *out << trouble.name; }

class Message : public InTrouble, public testing::WithParamInterface<Trouble> {};

TEST_P(Message, SaysWhatHappened) {
  startInTrouble(GetParam().name);
  pass(GetParam().pages);
  see(GetParam().message);
}

// A trouble may have several rows, where its message has to appear on more than one page or where
// one page has to say several things.
INSTANTIATE_TEST_SUITE_P(
    Troubles, Message,
    testing::Values(
        Trouble{"no-disk", {welcome}, "No disk was found"},
        Trouble{"no-rights", {welcome}, "Salvadex isn't allowed to read your disks"},
        Trouble{"refused-disk", {welcome}, "disk2.img can't be opened: Permission denied"},
        Trouble{"unreadable-disk", {welcome}, "disk2.img can't be read"},
        Trouble{"broken-gpt", {welcome}, "Only the unallocated space of disk1.img is searched."},
        Trouble{"full-disk", {welcome}, "There is no free space to search"},
        Trouble{"locked-disk", {welcome, mode}, "disk1.img is in use by another program"},
        Trouble{"damaged-place", {welcome, mode}, "couldn't be read and may hide a partition"},
        Trouble{"vanishing-disk", {welcome, mode}, "disk1.img doesn't answer any more"},
        Trouble{"nothing-lost", {welcome, mode, search, "Search every sector", search}, "No lost partition was found"},
        Trouble{"encrypted-disk", {welcome}, "the whole disk holds LUKS"},
        Trouble{"damaged-place", {welcome, mode, search, result}, "couldn't be read and may hide a partition"},
        Trouble{"overlap", {welcome, mode, search}, "“NEWER”, FAT32, 64 MB (on disk1.img from 33 MB to 97 MB)"},
        Trouble{"unknown-data", {welcome, mode, search, result}, "disk1.img gets a new partition table (MBR)"},
        Trouble{"half-covered", {welcome, mode, search}, "it overlaps disk1.img1"},
        Trouble{"lost-btrfs", {welcome, mode, search}, "A lost Btrfs volume of 128 MB (on disk1.img from 65 MB)"},
        Trouble{"lost-btrfs", {welcome, mode, search}, "disk1.img, Btrfs, 128 MB"},
        Trouble{"lost-btrfs", {welcome, mode, search}, "disk1.img1, Btrfs"}),
    [](const auto& each) {
      // GoogleTest wants unique test names made of letters, digits and underscores. The index
      // keeps rows of the same trouble apart, and the hyphens are replaced: the two rows of
      // damaged-place become damaged_place_7 and damaged_place_11.
      std::string name = each.param.name + "_" + std::to_string(each.index);
      std::ranges::replace(name, '-', '_');
      return name;
    });

// Both display variables and Qt's choice of platform are removed, so that the result doesn't
// depend on where the tests run. Since the output has to start with the sentence, a message of the
// toolkit in front of it would fail the test, and 2>&1 lets that be noticed on either stream.
TEST(TextConsole, IsToldToUseTheDesktop) {
  EXPECT_THAT(
      outputOf("env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM SALVADEX_DISKS= " SALVADEX_PROGRAM " 2>&1"),
      testing::StartsWith("Salvadex needs a graphical desktop"));
}

TEST_F(InTrouble, NothingIsLeftToSearchWhereEverySectorWas) {
  startInTrouble("nothing-lost");
  chooseFirstPlace();
  press("Complete");
  pass({"How thorough shall the search be?"});
  // The expected text is awaited before the absence of another is checked. On a page that hasn't
  // arrived yet, every absence would hold. The other walks keep to this order, too.
  see("Nothing was found.");
  EXPECT_FALSE(sees("This is what was found"));
  press("Next");
  see("Nothing was found in the places that you chose.");
  // The complete search has already read every sector, so advising it again would lead nowhere.
  EXPECT_FALSE(sees("let every sector be searched"));
}

// The page about the conflict is passed twice, with a step back in between. The older find has to
// be on offer both times, as going back mustn't drop the losing side of a conflict.
TEST_F(InTrouble, PartitionsThatExcludeOneAnotherStayInTheList) {
  startInTrouble("overlap");
  const std::string conflict = "Not all partitions can come back together";
  pass({welcome, mode, search, conflict});
  see("Found, Older");
  press("Back");
  pass({conflict});
  see("Found, Older");
}

// The find without room is announced before the choice. Ticking the other one still leads through
// to the writing, and the last page has to admit that something is missing.
TEST_F(InTrouble, WhatTheTableHasNoRoomForIsMissingWithAWayOut) {
  startInTrouble("full-table");
  pass({welcome, mode, search, "the partition table has no room for it beside the others. It can come back once"});
  press("Photos");
  pass({"Will be restored, Photos", result});
  press("Proceed");
  see("Some of your partitions are back, but not all.");
}

TEST_F(InTrouble, AFullTableLeavesNothingToTick) {
  startInTrouble("fuller-table");
  pass({welcome, mode, search});
  see("Another partition is in the way");
  EXPECT_TRUE(sees("the partition table has no room for it"));
}

TEST_F(InTrouble, AFullTableSaysSoWhenAFindIsTicked) {
  startInTrouble("fullest-table");
  pass({welcome, mode, search, "another volume (Ext4) that isn't one of its files may lie in its place"});
  press("Photos");
  see("The partition table has no room for what you ticked.");
}

// The message has to last from the list to the closing page. There the usual advice to tick the
// find would send the user in a circle, since ticking it is what just failed.
TEST_F(InTrouble, AFullTableIsNoReasonToTickAFindAgain) {
  startInTrouble("uncertain-full");
  pass({welcome, mode});
  see("Uncertain: inside Btrfs, Guest");
  press("Guest");
  pass({"The partition table has no room for what you ticked."});
  see("What do you want to do?");
  EXPECT_TRUE(sees("The partition table has no room for what you ticked."));
  EXPECT_FALSE(sees("go back and tick it"));
}

// The warning about disk1.img must not be a dead end: “Go on” leads to the search. Its result then
// explains the loss on disk2.img, the other disk.
TEST_F(InTrouble, AnInstallerOnTheWrongDiskIsNamedWithAWayOut) {
  startInTrouble("overwritten");
  pass({welcome});
  see("installer lies at the start of disk1.img");
  press("Go on");
  pass({mode, search});
  see("of disk2.img: the image of a CD or an installer was written there");
}

// The range of “Music”, 97 to 161 MB, and that of the rival entry, 65 to 129 MB, share 97 to 129
// MB. Only one of them can be in the new table. Once “Photos” is chosen, the result page has to
// say that the range of “Music” is left without a partition.
TEST_F(InTrouble, WhatGoesFromATableIsSaidBeforeAndAfterTheChoice) {
  startInTrouble("two-tables");
  pass({welcome, mode, search});
  see("“Music”, Ext4, 64 MB (on disk1.img from 97 MB to 161 MB): one of the disk's partition tables names something "
      "else in its place (65 MB – 129 MB)");
  press("Next");
  press("Photos");
  pass({"Will be restored, Photos", result});
  see("the new partition table of disk1.img has no partition from 97 MB to 161 MB");
}

class Commit : public InTrouble {
 protected:
  // Walks the usual four pages and starts the writing, so that a test begins with what happens
  // during or after it. Tests that have to look at a page on the way walk by themselves.
  void proceedWith(const std::string& trouble) {
    startInTrouble(trouble);
    pass({welcome, mode, search, result});
    press("Proceed");
  }
};

TEST_F(Commit, AsksAboutASectorThatCantBeWritten) {
  proceedWith("half-written");
  see("can't be written");
  // The sentence about half moved data belongs to other operations and would frighten people here
  // for nothing.
  EXPECT_FALSE(sees("half moved")) << "a recovery moves nothing";
  press("Cancel");
  see("Not everything could be restored. A partition couldn't be put back on disk1.img.");
  EXPECT_TRUE(sees("Back again: disk1.img2: “Photos”, NTFS, 64 MB Not restored: “MUSIC”, FAT32, 64 MB (on"));
  press("OK");
  seeEnd();
  // Asks sfdisk what is really on the disk instead of trusting the program's report. grep -c
  // counts the lines whose type begins with 7, 8 or b; the output keeps its line break, hence the
  // one in the expected text.
  EXPECT_EQ(outputOf("sfdisk --dump " + folder_ / "disk1.img" + " | grep -c 'type=[78b]'"), "3\n");
}

// As no sector was changed, OK leads back to the plan instead of ending the program as it does
// after a partial recovery. The second Proceed shows that the queue is still complete: it reaches
// the same error.
TEST_F(Commit, ThatChangedNothingKeepsWhatWasFound) {
  proceedWith("failing-write");
  see("can't be written");
  press("Cancel");
  see("Nothing was written.");
  press("OK");
  see("Recover partition disk1.img2: “Photos”");
  press("Proceed");
  see("can't be written");
}

// The question names the sector before it is overwritten, and “Yes” is the user's consent.
// Afterwards the old read error is no longer true and mustn't be repeated.
TEST_F(Commit, WritesABadFirstSectorAnewIfTheUserWantsIt) {
  proceedWith("unreadable-start");
  see("the first sector of disk1.img can't be read, and will be written anew");
  EXPECT_FALSE(sees("couldn't be read"));
  press("Yes");
  see("Your partitions are back");
  EXPECT_FALSE(sees("couldn't be read"));
}

TEST_F(Commit, TellsNoMoreOfABadFirstSectorThatWasWrittenAnew) {
  startInTrouble("unreadable-gpt");
  pass({welcome});
  see("its first sector can't be read");
  press("Go on");
  pass({mode});
  // Looks at the page without leaving it, because the absence below has to be checked on this very
  // page. pass() then goes on from it.
  see(search);
  EXPECT_FALSE(sees("may hide a partition"));
  pass({search, result});
  see("no partition is lost by that");
  press("Proceed");
  press("Yes");
  see("Your partitions are back");
  EXPECT_FALSE(sees("can't be read"));
}

// The read error must be mentioned neither beside the question nor after the writing.
TEST_F(Commit, TellsNoMoreOfABadPhysicalSectorThatWasWrittenAnew) {
  proceedWith("unreadable-4k");
  EXPECT_FALSE(sees("couldn't be read"));
  press("Yes");
  see("Your partitions are back");
  EXPECT_FALSE(sees("couldn't be read"));
}

// Consent doesn't help here, as the write fails as well. The outcome has to give that as the
// cause, and since nothing was changed, OK leads back to the plan.
TEST_F(Commit, SaysThatABadFirstSectorTakesNoWrite) {
  proceedWith("broken-start");
  press("Yes");
  see("can't be written");
  press("Cancel");
  see("Nothing was written.");
  EXPECT_TRUE(sees("The disk's first sector can neither be read nor written"));
  press("OK");
  see("Recover partition disk1.img1: “Home”");
}

// With the disk gone there is nothing to try again, so OK ends the program.
TEST_F(Commit, SaysThatTheDiskIsGone) {
  proceedWith("vanishing-late");
  see("A disk doesn't answer any more");
  press("OK");
  seeEnd();
}

// Here the disk is lost during the search already. The recovery on the remaining disk has to run
// through without a question, yet the last page still reports disk1.img.
TEST_F(Commit, AsksNothingAboutADiskThatItDoesNotWrite) {
  proceedWith("vanishing-disk");
  see("These partitions are back:");
  EXPECT_TRUE(sees("disk1.img doesn't answer any more"));
}

// Cancel asks first. After “Yes” the partitions that weren't begun have to be listed as untouched,
// which is what the text about “Backup” checks.
TEST_F(Commit, StopsAfterThePartitionThatIsBeingWritten) {
  proceedWith("slow-write");
  see("Recover partition disk1.img5");
  press("Cancel");
  see("Do you want to stop?");
  press("Yes");
  see("You stopped the recovery");
  EXPECT_TRUE(sees("Not restored, and as it was before: “Backup”, NTFS, 64 MB (on"));
}

TEST_F(Commit, BringsNoOldEntriesBackOnADiskThatTookNoWrite) {
  DiskImage sound(64 * 2048), broken(64 * 2048);
  for (DiskImage* disk : {&sound, &broken}) {
    // Both disks get the same two partitions. The first holds a volume that can be found: its
    // offset of 1048576 bytes is 1 MiB, where the partition starts.
    disk->sfdisk("label: gpt\n1M,20M\n21M,40M");
    outputOf("mke2fs -q -t ext4 -L Photos -E offset=1048576 " + disk->path() + " 20M");
    // The second partition begins with bytes that are no file system, so it can come back just as
    // an entry with unknown contents.
    disk->setSector(21 * 2048, std::vector(512, std::byte{0x55}));
    // Clears the protective MBR, the GPT header and the 32 sectors of its entries: 1 + 1 + 32 =
    // 34. The backup table at the end of the disk stays and is the source of the old entries.
    // Without notrunc, dd would cut the image off behind these sectors.
    outputOf("dd if=/dev/zero of=" + disk->path() + " count=34 conv=notrunc status=none");
  }
  // The faults count disks in the order of SALVADEX_DISKS, so the broken one has to be named
  // second.
  start("SALVADEX_FAULTS='disk 2 write 1- fails' SALVADEX_DISKS=" + sound.path() + ":" + broken.path());
  pass({welcome, mode, search, result});
  press("Proceed");
  see("can't be written");
  press("Cancel");
  // The texts name an image by its file name, so the folder is cut off. 40 MB is the size of the
  // second partition made above.
  const auto entryOn = [](const DiskImage& disk) {
    return "- unknown contents, 40 MB (on " + disk.path().substr(disk.path().rfind('/') + 1);
  };
  see("Back with the old partition table, too: " + entryOn(sound));
  EXPECT_FALSE(sees(entryOn(broken)));
}

// Calls describeOutcome() directly, without a wizard. The error stays the same in all three steps
// and just the lists grow, so the heading can't come from the error alone. Finds of unknown fate
// mustn't push it out again.
TEST(Outcome, SpeaksOfLostPartitionsOnlyWhereSomeAre) {
  FoundPartition find;
  find.details = std::make_shared<FXQPartitionItem>();
  CommitResult result;
  result.error = Common::ErrorRecord::createWide(EngineError::bootRecordFailed, u"");
  result.restored = {find};
  const std::string whole = Common::toUtf8(describeOutcome(result, {}));
  EXPECT_EQ(whole.find("Not restored"), std::string::npos) << whole;
  result.notRestored = {find};
  const std::string part = Common::toUtf8(describeOutcome(result, {}));
  EXPECT_NE(part.find("Not restored"), std::string::npos) << part;
  result.unknown = {find};
  const std::string unknown = Common::toUtf8(describeOutcome(result, {}));
  EXPECT_NE(unknown.find("Not restored"), std::string::npos) << unknown;
}

TEST(Outcome, MissesNothingThatIsOlderThanWhatIsBack) {
  // The older find covers 2048 to 4048. A restored volume at 3000 overlaps it, so nothing counts
  // as missing; one at 5000 lies behind it, and both older finds do.
  for (const auto& [start, missing] : {std::pair(3000u, 0u), {5000u, 2u}}) {
    FoundPartition covered, back;
    covered.details = back.details = std::make_shared<FXQPartitionItem>();
    covered.isHidden = true;
    covered.start = 2048;
    back.start = start;
    covered.volumeLength = back.volumeLength = 2000;
    back.state = FoundPartition::queued;
    SearchNews news;
    FoundPartition first = covered;
    // Ends at 48 + 2000 = 2048, exactly where the covered find starts, and doesn't touch the
    // restored volume in either case. It still has to share the fate of its neighbour.
    first.start = 48;
    news.finds = {first, covered, back};
    EXPECT_EQ(news.takeBlockedFinds().size(), missing);
  }
}

TEST(Omissions, SayOnceWhatToDoAboutTheSameObstacle) {
  SearchNews news;
  for (const char16_t* obstacle : {u"", u"", u"sda1", u"sda1", u"sda2"}) {
    FoundPartition find;
    find.details = std::make_shared<FXQPartitionItem>();
    find.state = FoundPartition::conflicting;
    find.liesIn = obstacle;
    // Each find has one of two obstacles: the table lacks an entry for it, or a named partition
    // lies in its place.
    find.lacksEntry = find.liesIn.empty();
    if (!find.lacksEntry) find.doubt = FoundPartition::Doubt::overlapsPartition;
    news.finds.push_back(find);
  }
  const std::string text = Common::toUtf8(describeOmissions(news, {}));
  // Going on one character behind each hit is enough to count every occurrence, even overlapping
  // ones.
  const auto count = [&](const std::string& part) {
    int times = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++times;
    return times;
  };
  // The reason is given for each of the two finds, but the way out once for both. In the same way
  // the two finds under sda1 share one piece of advice, while sda2 gets its own.
  EXPECT_EQ(count("no room for it"), 2) << text;
  EXPECT_EQ(count("It can come back once"), 1) << text;
  EXPECT_EQ(count("delete sda1"), 1) << text;
  EXPECT_EQ(count("delete sda2"), 1) << text;
  const auto advice = [](const SearchNews& seen) { return Common::toUtf8(adviseOnNewPartitions(seen)); };
  // With nothing blocked, new partitions are spoken of in general; with obstacles at hand that
  // sentence has to give way.
  EXPECT_THAT(advice({}), testing::HasSubstr("after the loss"));
  EXPECT_THAT(advice(news), testing::Not(testing::HasSubstr("after the loss")));
}

TEST(Omissions, AreNotWhatComesBackWithALostTable) {
  using Doubt = FoundPartition::Doubt;
  FXQPartitionItem item;
  item.label = u"Photos";
  FoundPartition find;
  find.details = std::make_shared<FXQPartitionItem>(item);
  find.start = 2048;
  find.length = find.volumeLength = 4000;
  // The entry of another time is shorter.
  const std::tuple<Doubt, std::uint64_t, std::string> cases[] = {{Doubt::none, 4000, "“Photos”"},
                                                                 {Doubt::lostFolders, 4000, "over its folders"},
                                                                 {Doubt::none, 3000, "unknown contents"}};
  for (const auto& [doubt, length, contents] : cases) {
    find.doubt = doubt;
    SearchNews news;
    news.finds = {find};
    // The old entry runs from 2048 to 6048 or, in the last case, to 5048, while the find ends at
    // 6048. Just an entry of equal length is taken for the find and shown by its label or its
    // doubt.
    news.oldEntries = {{find.disk, find.start, find.start + length, 512, u"sda"}};
    EXPECT_THAT(Common::toUtf8(describeOldEntries(news)), testing::HasSubstr(contents));
    // A find that returns with the old table isn't an omission. The shorter entry doesn't bring it
    // back, so there it has to be listed.
    EXPECT_EQ(describeOmissions(news, {}).empty(), length == find.length) << contents;
  }
}

TEST(Omissions, LeaveOutTheVolumesOfAnLvmThatComesBack) {
  enum { isQueued, isInLostTable, staysLost };
  // The LVM area covers sectors 0 to 4000 and the volume “root” 2048 to 3048 within it. Whether
  // the area is queued or returns by an old entry with the same range, its volumes come with it.
  // They are worth a mention just when the area stays lost.
  for (const auto fate : {isQueued, isInLostTable, staysLost}) {
    FXQPartitionItem area, volume;
    area.fileSystem = resizer::FSType::lvm;
    volume.label = u"root";
    FoundPartition lvm, root;
    lvm.details = std::make_shared<FXQPartitionItem>(area);
    lvm.state = fate == isQueued ? FoundPartition::queued : FoundPartition::found;
    lvm.volumeLength = 4000;
    root.details = std::make_shared<FXQPartitionItem>(volume);
    root.doubt = FoundPartition::Doubt::inOtherFind;
    root.start = 2048;
    root.volumeLength = 1000;
    SearchNews news;
    news.finds = {lvm, root};
    if (fate == isInLostTable) news.oldEntries = {{0, 0, 4000, 512, u"sda"}};
    const std::string text = Common::toUtf8(describeOmissions(news, {}));
    EXPECT_EQ(text.find("root") != std::string::npos, fate == staysLost) << text;
  }
}

TEST(Conflicts, TellHowTheVolumeUnderAReservedPartitionCanComeBack) {
  std::vector<FoundPartition> finds(2);
  for (FoundPartition& find : finds) find.details = std::make_shared<FXQPartitionItem>();
  // References into the vector: finds mustn't grow or shrink from here on, or they would dangle.
  FoundPartition &covered = finds[0], &older = finds[1];
  covered.start = 2048;
  covered.length = covered.volumeLength = 200000;
  covered.isHidden = true;
  covered.doubt = FoundPartition::Doubt::overlapsPartition;
  older.start = 100000;
  older.length = older.volumeLength = 20000;
  // The older volume, 100000 to 120000, lies wholly inside the covered one, 2048 to 202048, and
  // names that range as its rival.
  older.rivals = {{covered.start, covered.volumeEnd()}};
  // The obstacle is known by its text. A partition can be deleted, but the partition table itself
  // can't be, so that one needs different advice. Both descriptions have to give it, as a user may
  // read either.
  const std::pair<Common::WString, const char*> obstacles[] = {
      {u"sda1", "delete sda1 with a partition editor"},
      {catalogueTexts[Text::thePartitionTable], "“fdisk”, then search again"}};
  for (const auto& [obstacle, wayOut] : obstacles) {
    covered.liesIn = obstacle;
    for (const Common::WString& text : {describeConflicts(finds), describeCoveredFinds(finds)})
      EXPECT_THAT(Common::toUtf8(text), testing::HasSubstr(wayOut));
  }
}

/// It answers after ten minutes. A walk that had to wait for it would run out of patience.
class SlowDisk : public InTrouble {};

// The first Cancel gives up the reading and leads back to the welcome page. On the second try the
// disk is named as not answering. One Escape closes that message and the next ends the program,
// although the disk still owes its answer.
TEST_F(SlowDisk, IsNamedAndCanBeLeftAlone) {
  startInTrouble("hanging-disk");
  pass({welcome});
  see("Reading the disks");
  press("Cancel");
  pass({welcome});
  see("disk1.img doesn't answer yet");
  type("Escape");
  see(welcome);
  type("Escape");
  seeEnd();
}

// Return picks the answer that is preset, and this has to be the harmless one: the search goes on.
// Cancel asks the same question as Escape. After “Yes” the program has to end without waiting for
// the read that is still under way.
TEST_F(SlowDisk, DoesNotHoldUpTheEndOfTheSearch) {
  startInTrouble("slow-place");
  pass({welcome, mode});
  see("% searched");
  type("Escape");
  see("Do you want to end the program?");
  type("Return");
  see("% searched");
  press("Cancel");
  see("Do you want to end the program?");
  press("Yes");
  seeEnd();
}

}  // namespace
