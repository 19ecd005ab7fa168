// Whole disks copied onto others, judged by the tools that users have.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/backup_support.h"
#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/notify.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "resizer/fs_type.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;

// The engine gives the listed images the numbers 3, 5, 7 and 9 in the order of their paths, while
// the fault texts count the same images from 1. "disk 2" in a fault is therefore the disk 5 of a
// command, as long as the source is listed first.
constexpr std::uint64_t sourceDisk = 3, targetDisk = 5;
// Counted in sectors of 512 bytes: 2048 * 512 = 1048576.
constexpr std::uint64_t mebibyte = 2048;

struct Contents {
  const char* make;
  const char* check;
};
// The i-th entry belongs to the i-th data partition that is listed, both when filling and when
// checking, so a layout may not have more than four of them. The checks only read. FAT16 needs at
// least 4085 clusters: 20480 sectors in clusters of 4 give up to 5120, which is enough.
constexpr Contents contents[] = {{"mkfs.ext4 -q", "e2fsck -fn"},
                                 {"mkntfs -qQF", "ntfsresize -fi"},
                                 {"mkfs.fat -F 16 -s 4", "fsck.fat -n"},
                                 {"mkfs.ext3 -q -b 4096", "e2fsck -fn"}};

struct Layout {
  const char* name;
  std::string script;
};
// Both have a partition at 2048 and one at 22528, and faults below are aimed at those sectors. The
// extended partition of the first runs from 43008 to 86016 and holds the last two as logical ones,
// the final one ending exactly there (67584 + 18432). The second layout ends at 83968. Flags,
// types, names and attributes are there so that tableOf would show their loss.
const Layout layouts[] = {{"Mbr",
                           "label: dos\nlabel-id: 0x1A2B3C4D\n"
                           "2048,20480,83\n22528,20480,7,*\n43008,43008,5\n45056,20480,6\n67584,18432,83\n"},
                          {"Gpt",
                           "label: gpt\nstart=2048,size=20480,name=one\nstart=22528,size=20480,type=U\n"
                           "start=43008,size=20480,attrs=LegacyBIOSBootable\nstart=63488,size=20480\n"}};

/// With a file system in each partition, and a loader in front of them.
void fill(DiskImage& disk, const Layout& layout) {
  disk.sfdisk(layout.script);
  // The table has to exist by now, since the sizes and places of the volumes come from it. An
  // extended partition must not be listed here, or it would use up one of the four contents.
  const std::vector<ListedPartition> partitions = listDataPartitions(disk);
  for (std::size_t i = 0; i < partitions.size(); ++i) {
    const Volume volume = makeVolume(contents[i].make, partitions[i].count * 512);
    disk.put(volume, partitions[i].first);
  }
  // Read, changed and written back, because the sector also holds the disk's signature and the
  // partition entries behind the first 440 bytes. Overwriting all of it would destroy the table
  // just made.
  std::vector<std::byte> sector = disk.sector(0);
  std::fill_n(sector.begin(), 440, std::byte{0x5A});
  disk.setSector(0, sector);
  // Sector 100 belongs to no partition: it lies behind the 34 sectors that a GPT takes at the
  // front and before the first partition at 2048. Only a copy of the start area can bring it
  // along.
  disk.setSector(100, std::vector(512, std::byte{0x5A}));
}

/// The lines of the table without what names one disk or partition of all that there are.
std::string tableOf(const DiskImage& disk) {
  // Image paths differ, so the part up to "disk" is cut and a line begins with the number, as in
  // "1 : start= 2048, ...". Header lines have no "start=" and drop out, which leaves the identity
  // of the disk to identityOf.
  return outputOf("sfdisk -d " + disk.path() +
                  " | sed -n 's/^[^ ]*disk\\([0-9]* :\\)/\\1/; s/uuid=[^,]*//; /start=/p'");
}
std::string identityOf(const DiskImage& disk) { return outputOf("sfdisk --disk-id " + disk.path()); }

void expectSoundVolumes(const DiskImage& disk) {
  const std::vector<ListedPartition> partitions = listDataPartitions(disk);
  for (std::size_t i = 0; i < partitions.size(); ++i) {
    SCOPED_TRACE(contents[i].make);
    // The partition is taken out into a file of its own, as the tools expect a file system to
    // begin at the start of what they are given. The image itself is not touched by the check.
    const Volume volume(partitions[i].count * 512);
    volume.run("dd status=none bs=512 skip=" + std::to_string(partitions[i].first) +
               " count=" + std::to_string(partitions[i].count) + " if=" + disk.path() + " of={}");
    EXPECT_NO_THROW(volume.run(contents[i].check));
  }
}

void expectSound(const DiskImage& disk) {
  EXPECT_EQ(complaintsAbout(disk), "");
  expectSoundVolumes(disk);
}

// Only queues the copy: the disk is written by Recovery::commit. The target is the selected disk
// and the source is the value of the command, so swapping the two constants would copy the wrong
// way.
Common::Error queueCopy(std::uint32_t command) {
  return queueStep({{Do::selectDisk, targetDisk}, {command, sourceDisk}});
}

// The output of sha256sum includes the path, so results can be compared for one image before and
// after, but not between two images.
std::string sha(const DiskImage& disk) { return outputOf("sha256sum " + disk.path()); }

// Tests with TEST_P run once for either layout, which is why sectors named in them have to make
// sense in both.
class ApiDiskCopy : public testing::TestWithParam<Layout> {};
INSTANTIATE_TEST_SUITE_P(Api, ApiDiskCopy, testing::ValuesIn(layouts),
                         [](const auto& layout) { return std::string(layout.param.name); });

}  // namespace

TEST_P(ApiDiskCopy, HasAllThatWasOnItsSource) {
  DiskImage source(50 * mebibyte);
  fill(source, GetParam());
  const std::string before = sha(source);
  // Smaller than the source, equal and larger. 45 MiB are 92160 sectors, still beyond 86016, where
  // the longer layout ends: what counts is the room for the partitions, not the size of the
  // source.
  for (const std::uint64_t size : {45, 50, 70}) {
    SCOPED_TRACE(size);
    DiskImage target(size * mebibyte);
    target.sfdisk("label: gpt\n4096,8192\n20480,8192\n");
    // Sector 1 holds the header of the target's former GPT. A copy must not depend on reading what
    // it is about to replace, and the sector becomes readable once it is written.
    const char* const fault = size == 50 ? "disk 2 read at 1 fails until written" : "";
    const Recovery engine(source.path() + ":" + target.path(), fault);
    EXPECT_EQ(queueCopy(Do::copyDiskAndSignature).describe(), u"");
    EXPECT_EQ(Recovery::summary().size(), 5u);
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(tableOf(target), tableOf(source));
    EXPECT_EQ(identityOf(target), identityOf(source));
    EXPECT_EQ(target.sector(0)[0], std::byte{0x5A});
    EXPECT_EQ(target.sector(100), source.sector(100));
    expectSound(target);
    // It is a disk like any other now.
    EXPECT_EQ(queueStep({{Do::selectDisk, targetDisk}, {Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}})
                  .describe(),
              u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    // Compared by count, since the deleted partition at 2048 exists in both layouts and the source
    // still has it.
    EXPECT_EQ(listPartitions(target).size(), listPartitions(source).size() - 1);
  }
  EXPECT_EQ(sha(source), before);
}

TEST_P(ApiDiskCopy, GetsTheIdentityThatIsAskedFor) {
  DiskImage source(50 * mebibyte);
  source.sfdisk(GetParam().script);
  enum { ofSource, ofTarget, newOne };
  const std::pair<std::uint32_t, int> cases[] = {{Do::copyDisk, ofSource},
                                                 {Do::copyDiskAndSignature, ofSource},
                                                 {Do::copyDiskKeepingSignature, ofTarget},
                                                 {Do::copyDiskWithNewSignature, newOne}};
  for (const auto& [command, expected] : cases) {
    SCOPED_TRACE(command);
    DiskImage target(50 * mebibyte);
    // The first 11 characters are the label line with its line break, "label: dos" or "label:
    // gpt". The target gets an empty table of the same kind with an identity of its own, because
    // the line with the label-id is cut off.
    target.sfdisk(GetParam().script.substr(0, 11));
    const std::string former = identityOf(target);
    const Recovery engine(source.path() + ":" + target.path());
    EXPECT_EQ(queueCopy(command).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    const std::string identity = identityOf(target);
    // Together the two comparisons cover three outcomes. For newOne both right sides are false, so
    // the identity has to differ from that of the source and from the former one.
    EXPECT_EQ(identity == identityOf(source), expected == ofSource);
    EXPECT_EQ(identity == former, expected == ofTarget);
    EXPECT_EQ(tableOf(target), tableOf(source));
  }
}

TEST_P(ApiDiskCopy, LeavesADiskAloneThatCannotTakeIt) {
  // 40 MiB are 81920 sectors, less than the 83968 and 86016 at which the layouts end, so neither
  // fits.
  DiskImage source(50 * mebibyte), tooSmall(40 * mebibyte), otherSectors(10 * mebibyte, 4096);
  source.sfdisk(GetParam().script);
  tooSmall.sfdisk("label: dos\n2048,8192,83\n");
  constexpr std::uint64_t third = 7, sourceAgain = 9;  // as a disk shows that has two paths to it
  const struct {
    std::uint64_t target, source;
    std::uint32_t error;
  } cases[] = {{targetDisk, sourceDisk, EngineError::diskTooSmall},
               {targetDisk, targetDisk, EngineError::diskIsItsSource},
               {sourceAgain, sourceDisk, EngineError::diskIsItsSource},
               {targetDisk, 99, EngineError::noSourceDisk},
               {third, sourceDisk, EngineError::noSourceDisk}};
  const std::string before = sha(source) + sha(tooSmall) + sha(otherSectors);
  // The source is listed twice, as disk 3 and as disk 9, so that one image is reached under two
  // numbers. Comparing numbers alone would not notice that they are the same disk.
  const Recovery engine(source.path() + ":" + tooSmall.path() + ":" + otherSectors.path() + ",4096:" + source.path());
  for (const auto& example : cases) {
    SCOPED_TRACE(example.error);
    EXPECT_EQ(queueStep({{Do::selectDisk, example.target}, {Do::copyDisk, example.source}}).code(), example.error);
    // The result does not matter here. Committing after the refusal shows that no part of the
    // refused step has stayed behind to be written, which the hashes then confirm.
    std::ignore = Recovery::commit();
    EXPECT_EQ(sha(source) + sha(tooSmall) + sha(otherSectors), before);
  }
}

TEST(ApiDiskCopies, TellWhatSpeaksAgainstTheirSource) {
  DiskImage source(50 * mebibyte), target(50 * mebibyte), otherSectors(10 * mebibyte, 4096);
  source.sfdisk("2048,8192");
  constexpr std::uint64_t third = 7;
  const Recovery engine(source.path() + ":" + target.path() + ":" + otherSectors.path() + ",4096");
  // Compares the text and not the code, as the point is that the user learns the reason.
  const auto refusal = [](std::uint32_t command, std::uint64_t to, std::uint64_t from) {
    return Common::toUtf8(queueStep({{Do::selectDisk, to}, {command, from}}).describe());
  };
  for (const std::uint32_t command : {Do::copyDisk, Do::takeOverGeometry})
    EXPECT_THAT(refusal(command, third, sourceDisk), testing::HasSubstr("sectors of another size"));
  // The target image was never given a table, so it serves as the source here, with the roles of
  // the disks reversed.
  for (const std::uint32_t command : {Do::copyDisk, Do::copyStartArea})
    EXPECT_THAT(refusal(command, sourceDisk, targetDisk), testing::HasSubstr("no partition table"));
  // Queued and never committed: the refusal below has to come from the state that the queue leads
  // to, not from what is on the disk.
  EXPECT_EQ(queueStep({{Do::selectDisk, sourceDisk}, {Do::makeDynamic, 0}}).describe(), u"");
  EXPECT_THAT(refusal(Do::copyDisk, targetDisk, sourceDisk), testing::HasSubstr("dynamic disk"));
}

TEST_P(ApiDiskCopy, IsNoDiskUntilItIsWhole) {
  DiskImage source(50 * mebibyte);
  fill(source, GetParam());
  struct Report {
    std::uint64_t disk = 0, partition = 0;
    std::uint32_t kind = 0;
    bool operator==(const Report&) const = default;
  };
  // Static, so that the hook can reach it without a capture. It outlives the test and is shared by
  // the runs for both layouts, hence the clear before each commit.
  static std::vector<Report> reports;
  Engine::setErrorHook(
      [](std::uint32_t disk, std::uint32_t partition, std::uint32_t kind, Common::Error, std::uint8_t) {
        reports.push_back({disk, partition, kind});
      });
  const std::string old = "2048,8192,83\n";
  // Here left is the number of partitions on the target afterwards. The first two faults hit the
  // data of the second partition, when the old table must already be gone, so 0 remain. If the
  // very first write fails, the old partition must still be there.
  const struct {
    const char* fault;
    std::string before;
    std::size_t left;
    std::uint64_t failedAt;  // the partition of the source
  } cases[] = {{"disk 2 write at 22528-22535 fails", old, 0, 22528},
               {"disk 1 read at 22528-22535 fails", old, 0, 22528},
               {"disk 2 write 1- lost", "", 0, 0},
               {"disk 2 write 1 fails", old, 1, 0}};  // nothing is lost yet
  for (const auto& [fault, before, left, failedAt] : cases) {
    SCOPED_TRACE(fault);
    DiskImage target(50 * mebibyte);
    target.sfdisk("label: dos\n" + before);
    const Recovery engine(source.path() + ":" + target.path(), fault);
    EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
    reports.clear();
    // Asked before the commit, while the queue is still as planned. A 0 stands for a failure that
    // belongs to no partition.
    const std::uint64_t failed = failedAt ? partitionAt(failedAt, sourceDisk) : 0;
    EXPECT_NE(Recovery::commit().code(), 0u);
    // Exactly one report is accepted, and it names the source disk even where the fault is on the
    // target.
    EXPECT_THAT(reports, testing::ElementsAre(Report{sourceDisk, failed, Do::copyDisk}));
    EXPECT_EQ(listPartitions(target).size(), left);
    EXPECT_EQ(complaintsAbout(target), "");
  }
  // The hook is global to the engine and would otherwise still be called in later tests.
  Engine::setErrorHook(nullptr);
}

TEST_P(ApiDiskCopy, KeepsItsPartitionsWhereBootCodeCannotBeRead) {
  DiskImage source(50 * mebibyte), target(50 * mebibyte);
  fill(source, GetParam());
  // A sector behind the unreadable one, to show that copying the start area goes on after the
  // failure instead of stopping at 100.
  source.setSector(101, std::vector(512, std::byte{0x5A}));
  const Recovery engine(source.path() + ":" + target.path(), "disk 1 read at 100 fails");
  EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
  // The commit reports the loss of boot code, though the partitions are complete: the error is
  // looked up inside the whole result, which may hold others.
  EXPECT_NE(Recovery::commit().find(EngineError::diskStartNotRestored).code(), 0u);
  EXPECT_EQ(target.sector(101), source.sector(101));
  EXPECT_EQ(tableOf(target), tableOf(source));
  expectSound(target);
}

/// Failing disks are copied for what is still on them.
TEST_P(ApiDiskCopy, KeepsPartitionsWithSectorsThatTheUserGaveUp) {
  DiskImage source(50 * mebibyte), target(50 * mebibyte);
  fill(source, GetParam());
  // Replaces the second partition's NTFS, filling its 20480 sectors exactly. From here on
  // expectSound no longer fits, as it would run the NTFS check on this partition, so the test ends
  // with the check of the table alone.
  source.put(makeVolume("mkfs.exfat", 20480 * 512), 22528);
  const Recovery engine(source.path() + ":" + target.path(), "disk 1 read at 30000-30000 fails");
  EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
  // Answers for the user. The hook stays set only during the commit and is removed right after it,
  // before anything is judged.
  setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                          const Common::Error&) -> std::uint32_t { return errorIgnore; });
  const Common::Error end = Recovery::commit();
  setErrorCallBackHook(nullptr);
  EXPECT_THAT(Common::toUtf8(end.describe()), testing::HasSubstr("file systems checked"));
  EXPECT_EQ(tableOf(target), tableOf(source));
  EXPECT_EQ(target.sector(22528), source.sector(22528));
  EXPECT_EQ(complaintsAbout(target), "");
}

TEST_P(ApiDiskCopy, TellsOfSectorsThatTheUserGaveUp) {
  DiskImage source(50 * mebibyte);
  fill(source, GetParam());
  source.put(makeVolume("mkfs.exfat", 20480 * 512), 22528);  // all of its sectors are copied
  // Sector 100 lies in the start area, 22529 and 30000 in the second partition. What was given up
  // decides which hint the user gets, whether it failed on reading or on writing.
  const struct {
    const char* faults;
    const char* said;
  } cases[] = {{"disk 1 read at 100-100 fails", "boot loader"},
               {"disk 2 write at 100-100 fails", "boot loader"},
               {"disk 2 write at 22529-22529 fails", "file systems checked"},
               {"disk 2 write at 30000-30000 fails", "file systems checked"}};
  for (const auto& [faults, said] : cases) {
    SCOPED_TRACE(faults);
    DiskImage target(50 * mebibyte);
    const Recovery engine(source.path() + ":" + target.path(), faults);
    EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
    setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                            const Common::Error&) -> std::uint32_t { return errorIgnoreAll; });
    const Common::Error end = Recovery::commit();
    setErrorCallBackHook(nullptr);
    EXPECT_THAT(Common::toUtf8(end.describe()), testing::HasSubstr(said));
    EXPECT_EQ(tableOf(target), tableOf(source));
    // Sector 67584 lies in the last partition of both layouts, at its start in the first and
    // inside it in the second. It shows that copying went on to the end after the sector was given
    // up.
    EXPECT_EQ(target.sector(67584), source.sector(67584));
    EXPECT_EQ(complaintsAbout(target), "");
  }
}

TEST_P(ApiDiskCopy, HasNoPartitionThatIsNotWholeWhereverItEnds) {
  DiskImage source(50 * mebibyte);
  fill(source, GetParam());
  const std::string before = sha(source);
  const std::vector<ListedPartition> former = {{1, 2048, 8192}}, whole = listDataPartitions(source);
  Backup backup;
  backUp(source.path(), backup);
  // The same run is made from the disk and from a backup of it, which was taken once before the
  // loop. The target is listed first, so here it is disk 3 and "disk 1" of the faults, and the
  // source disk is 5.
  for (const bool isArchived : {false, true}) {
    bool hasEnded = false;
    // The fault moves on through the writes 1, 3, 7, 15 and so on, until a commit succeeds because
    // the fault comes too late. The run with " gone" comes second and decides whether the loop
    // ends.
    for (int write = 1; !hasEnded; write = 2 * write + 1) {
      for (const char* const end : {"- lost", " gone"}) {
        const std::string fault = "disk 1 write " + std::to_string(write) + end;
        SCOPED_TRACE(fault + (isArchived ? " from an archive" : ""));
        DiskImage target(50 * mebibyte);
        target.sfdisk("label: dos\n2048,8192,83\n");
        const Recovery engine(target.path() + ":" + source.path(), fault);
        const std::uint64_t copied = isArchived ? openArchive(backup) : 5;
        EXPECT_EQ(queueStep({{Do::selectDisk, 3}, {Do::copyDisk, copied}}).describe(), u"");
        hasEnded = Recovery::commit().ok();
        const std::vector<ListedPartition> left = listDataPartitions(target);
        if (left.empty() || left == former) {
          // An empty or old table after a commit that reported success is accepted only where
          // writes were lost. With a disk that is gone, the failure has to be reported.
          EXPECT_TRUE(!hasEnded || end[0] == '-');
        } else {
          // Anything between nothing and everything is wrong: once the partitions show up, all of
          // them must be there with sound contents.
          EXPECT_EQ(left, whole);
          expectSoundVolumes(target);
        }
      }
    }
  }
  EXPECT_EQ(sha(source), before);
}

TEST(ApiDiskCopies, SayWhatTheTableHasLostFromTheFirstLossOn) {
  DiskImage source(4096);
  source.sfdisk("label: dos\n128,2048,83\n");
  for (const char* const former : {"label: dos\n128,512,83\n640,512,83\n1152,1920,5\n1280,512\n2048,512\n",
                                   "label: gpt\n128,512\n640,512\n1152,512\n"}) {
    SCOPED_TRACE(former);
    bool isSaid = false;
    // Moves the first failing write on by one per round. Rounds in which the old partitions are
    // still listed must not tell the user to search for them, and the first in which the list has
    // changed must do so and ends the loop.
    for (int write = 1; !isSaid; ++write) {
      SCOPED_TRACE(write);
      DiskImage target(4096);
      target.sfdisk(former);
      const std::vector<ListedPartition> before = listDataPartitions(target);
      const Recovery engine(source.path() + ":" + target.path(), "disk 2 write " + std::to_string(write) + "- fails");
      EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
      const Common::Error error = Recovery::commit();
      // An assertion that ends the test, as the loop would otherwise run forever if the copy
      // succeeded before the hint was ever given.
      ASSERT_TRUE(error.failed());
      isSaid = Common::toUtf8(error.describe()).find("search it for lost partitions") != std::string::npos;
      EXPECT_EQ(isSaid, listDataPartitions(target) != before) << Common::toUtf8(error.describe());
    }
  }
}

TEST(ApiDiskCopyOfACutGpt, FitsADiskOfTheSameSize) {
  constexpr std::uint64_t sectors = 50 * mebibyte;
  DiskImage larger(60 * mebibyte), source(sectors);
  larger.sfdisk("label: gpt\n2048,20480\n22528,90000\n");
  // Sector 0, the header and 32 sectors of entries. The second partition ends at 112528, beyond
  // the 102400 sectors of the source, as on an image that was cut off.
  for (std::uint64_t sector = 0; sector < 34; ++sector) source.setSector(sector, larger.sector(sector));
  // First and last of the 33 sectors in which a disk of this size would keep its backup GPT. The
  // marks are set before the table is rewritten below.
  for (const std::uint64_t file : {sectors - 33, sectors - 1})
    source.setSector(file, std::vector(512, std::byte{0x5A}));
  std::optional<Fdisk::Format::Gpt> gpt = Fdisk::Format::Gpt::read(source);
  ASSERT_TRUE(gpt && gpt->useWholeDisk(source) && gpt->write(source).ok());
  // Sector 0 came from the larger disk, so its entry has to be fitted to the sectors 1 to 102399
  // of this one.
  ASSERT_TRUE(Fdisk::Format::changeMbr(source, [&](Fdisk::Format::MbrSector& sector) {
                sector.entries[0].place(1, source.lastSector(), 0, source.geometry());
                return Common::Error();
              }).ok());
  // A backup GPT takes 33 sectors, 32 for the entries and one for the header. So there is no extra
  // room, one sector too little, and just enough.
  for (const std::uint64_t more : {0, 32, 33}) {
    SCOPED_TRACE(more);
    DiskImage target(sectors + more);
    const Recovery engine(source.path() + ":" + target.path());
    EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(tableOf(target), tableOf(source));
    EXPECT_EQ(complaintsAbout(target), "");
    for (const std::uint64_t file : {sectors - 33, sectors - 1}) EXPECT_EQ(target.sector(file), source.sector(file));
  }
}

TEST(ApiDiskCopyOfMounted, IsRefusedAndChangesNothing) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice source(40 << 20, "label: dos\\n2048,20480,83\\n"), target(60 << 20, "label: dos\\n2048,30720,83\\n");
  for (const LoopDevice* device : {&source, &target}) runTool("mkfs.ext4 -q " + device->partition(1));
  for (const LoopDevice* mounted : {&source, &target}) {
    SCOPED_TRACE(mounted == &source ? "source" : "target");
    const TemporaryFolder folder;
    runTool("mount -t ext4 " + mounted->partition(1) + " " + folder.path());
    // The sync brings the file to the device before the engine opens it.
    runTool("echo kept > " + folder.path() + "/file && sync");
    const std::string table = outputOf("sfdisk -d " + target.path());
    {
      const Recovery engine(source.path() + ":" + target.path());
      EXPECT_EQ(queueCopy(Do::copyDisk).code(), EngineError::volumeNotLocked);
      std::ignore = Recovery::commit();
    }
    if (mounted == &target) {  // nor does it help to go on without the lock
      setVolumeLockFailedHook([](std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&, const Common::Error&) {
        return std::uint32_t{lockIsSkipped};
      });
      const Recovery engine(source.path() + ":" + target.path());
      std::ignore = queueCopy(Do::copyDisk);
      // Queueing may go either way with the skipped lock, but the commit has to refuse.
      EXPECT_EQ(Recovery::commit().code(), EngineError::volumeNotLocked);
      setVolumeLockFailedHook(nullptr);
    }
    EXPECT_EQ(outputOf("sfdisk -d " + target.path()), table);
    EXPECT_EQ(outputOf("cat " + folder.path() + "/file"), "kept\n");
    // Unmounted before the check, because e2fsck gives no reliable verdict on a mounted volume. It
    // also has to happen before the folder and the devices are cleaned up.
    runTool("umount " + folder.path());
    EXPECT_NO_THROW(runTool("e2fsck -fn " + target.partition(1)));
  }
}

TEST(ApiDiskCopyInAQueue, IsShownAsTheRestOfItLeavesIt) {
  DiskImage source(65536), target(65536);
  source.sfdisk("label: dos\n2048,20480,83\n");
  const Recovery engine(source.path() + ":" + target.path());
  EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
  const Commands::value_type onTarget{Do::selectDisk, targetDisk};
  // Follows the copy in the same queue, so it acts on the disk as the copy would leave it and
  // takes the copied table away again.
  EXPECT_EQ(queueStep({onTarget, {Do::initialiseDisk, layoutRaw}}).describe(), u"");
  // Hides the function of the same name above within this test.
  const auto fill = [&](std::uint32_t type) {
    return queueStep({onTarget, {Do::createPartition, 0}, {Do::setFileSystem, type}});
  };
  EXPECT_EQ(fill(resizer::FSType::none).code(), EngineError::noTable) << "nothing would tell it from free space";
  EXPECT_EQ(fill(resizer::FSType::linuxSwap).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // Queued on the same engine after its commit. It only works if what the engine remembers of the
  // target agrees with what was really written.
  EXPECT_EQ(queueStep({onTarget, {Do::initialiseDisk, layoutMbr}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"") << "as if another program had changed it";
}

TEST(ApiDiskCopyInAQueue, OfAnEmptiedDiskHasATableForTheRestOfIt) {
  constexpr std::uint64_t third = 7;
  DiskImage source(65536), target(65536), next(65536);
  for (DiskImage* disk : {&source, &target, &next}) disk->sfdisk("label: dos\n2048,20480,83\n");
  const Recovery engine(source.path() + ":" + target.path() + ":" + next.path());
  // No disk is selected, and the deletion has to fall on the source, the first in the list. Its
  // table stays, with no partition in it.
  EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 2048}, {Do::deletePartition, 0}}).describe(), u"");
  EXPECT_EQ(queueCopy(Do::copyDisk).describe(), u"");
  EXPECT_EQ(queueStep({{Do::selectDisk, targetDisk}, {Do::rewriteTable, 0}}).describe(), u"");
  // The target is now a source itself, before anything was written. The third disk must receive
  // the emptied table that the queue gives the target, not the partition still on it.
  EXPECT_EQ(queueStep({{Do::selectDisk, third}, {Do::copyDisk, targetDisk}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // All three began with a partition at 2048, so an empty list on the last one shows that the
  // deletion passed through both copies.
  for (const DiskImage* disk : {&source, &target, &next}) EXPECT_THAT(listPartitions(*disk), testing::IsEmpty());
}
