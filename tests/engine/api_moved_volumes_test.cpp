// File systems that are moved, copied and changed, judged by their own tools.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/marked_partitions.h"
#include "resizer/errors.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;
namespace FSType = resizer::FSType;

// Places and lengths are in sectors of 512 bytes, so 2048 make one MiB and the volumes start at
// 8192.
constexpr std::uint64_t mebibyte = 2048, first = 4 * mebibyte, otherDisk = 5;

// Passes the address, not the characters, so the text must outlive the commands. The literals used
// here do.
std::uint64_t text(const char16_t* label) { return reinterpret_cast<std::uint64_t>(label); }

/// A disk with one volume, and room on both sides of it.
struct DiskWith : DiskImage {
  // The entry gets type 83 whatever the volume holds, so file systems have to be told by their
  // contents and not by their type.
  DiskWith(const std::string& command, std::uint64_t mebibytes) : DiskImage(96 * mebibyte) {
    sfdisk("label: dos\n" + std::to_string(first) + "," + std::to_string(mebibytes * mebibyte) + ",83\n");
    put(makeVolume(command, mebibytes << 20), first);
  }

  // Probes at the byte where the volume starts and needs no entry in the table. What it returns
  // ends with a line break.
  std::string probe(std::uint64_t start, const std::string& tag) const {
    return outputOf("blkid -p -o value -s " + tag + " -O " + std::to_string(start * 512) + " " + path());
  }
  // cksum prints the path as well, so digests can be compared for one and the same disk but not
  // between two.
  std::string digest() const { return outputOf("cksum " + path()); }
};

TEST(ApiMovedVolumes, AreSoundAndKnowTheirNewPlace) {
  // The last field says whether the boot sector notes at byte 28 how many sectors precede the
  // volume. FAT32 gets 34 MiB because it needs at least 65525 clusters, which take almost 32 MiB
  // even at 512 bytes each.
  const struct {
    const char *make, *check;
    std::uint64_t mebibytes;
    bool hasHiddenSectors;
  } cases[] = {{"mkfs.fat -F 32", "fsck.fat -n", 34, true},
               {"mkntfs -qQF", "ntfsfix -n", 4, true},
               {"mkfs.exfat", "fsck.exfat -n", 4, false},
               {"mkfs.ext4 -q", "e2fsck -fn", 4, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.make);
    const DiskWith disk(c.make, c.mebibytes);
    // One MiB further is less than the length of any of these volumes, so old and new place
    // overlap.
    const std::uint64_t start = first + mebibyte;
    const Recovery recovery(disk.path());
    EXPECT_TRUE(
        queueStep({{Do::selectHolderAtSector, first}, {Do::changePartitionKeepType, 0}, {Do::setStart, start}}).ok());
    EXPECT_EQ(Recovery::commit().describe(), u"");

    const Volume moved(c.mebibytes << 20);
    // The tools check a file that holds the volume alone. The 5 is the new start in MiB, 4 + 1,
    // and has to change along with it.
    moved.run("dd status=none bs=1M skip=5 count=" + std::to_string(c.mebibytes) + " if=" + disk.path() + " of={}");
    EXPECT_THAT(moved.run(c.check), testing::Not(testing::ContainsRegex("BAD|differences")));
    // FAT and NTFS must state the new start, 10240. The other two have zeros there, and the move
    // must not write a number into them.
    EXPECT_EQ(std::stoull(moved.run("od -An -tu4 -N4 -j28")), c.hasHiddenSectors ? start : 0);
  }
}

// The file system takes 2 MiB of a partition of 4 MiB, which leaves the last step something to cut
// off.
TEST(ApiMovedVolumes, ArePlannedFromWhatTheyWillBe) {
  const DiskWith disk("mkfs.ext4 -q {} 2M", 4);
  const Recovery recovery(disk.path());
  // Asked for once, before anything moves. The id still fits after the queued moves, while the
  // start sector would not.
  const std::uint64_t id = partitionAt(first);
  lu_api_set(Do::setValue188, 3);
  lu_api_set(Do::setValue189, first + 7);
  // Takes the commands by value, because it puts the selection in front of them.
  const auto change = [&](Commands commands) {
    commands.insert(commands.begin(), {Do::selectHolderId, id});
    EXPECT_EQ(queueStep(commands).describe(), u"");
  };
  change({{Do::changePartitionKeepType, 0}, {Do::setStart, 20 * mebibyte}, {Do::setLabel, text(u"early")}});
  // The disk still has the old label at the old place. These answers come from the plan.
  EXPECT_EQ(lu_api_get(Ask::fileSystem), FSType::ext4);
  EXPECT_EQ(Common::WString(reinterpret_cast<const char16_t*>(lu_api_get(Ask::label))), u"early");
  // The copy is queued between the two labels, so it takes "early" along, and the later label and
  // the shrinking touch the original alone.
  change({{Do::copyPartition, 0}, {Do::setFileSystem, 0}, {Do::setStart, 40 * mebibyte}});
  change({{Do::setLabel, text(u"late")}});
  change({{Do::changePartitionKeepType, 0}, {Do::setLength, 1}});
  EXPECT_EQ(Recovery::commit().describe(), u"");

  // A length of 1 ends at what the file system needs, 2 MiB or 4096 sectors. The copy was planned
  // before that and has all 8192. The question marks stand where no marks were written.
  EXPECT_EQ(describeMarks(disk.path()), "1:40960,4096=? 2:81920,8192=?");
  EXPECT_EQ(disk.probe(20 * mebibyte, "LABEL") + disk.probe(40 * mebibyte, "LABEL"), "late\nearly\n");
  EXPECT_EQ(lu_api_get(Do::setValue189), 20 * mebibyte + 7) << "the sector that the caller follows";
  // Called to select the copy, so that the next query is about it. The id itself isn't needed.
  partitionAt(40 * mebibyte);
  EXPECT_EQ(lu_api_get(Ask::secondId), id);
}

TEST(ApiMovedVolumes, GoToSectorsOfAnotherSizeOnlyIfTheyDontStateTheirs) {
  // A FAT boot sector states how many bytes a sector has, and 512 would be wrong on the second
  // disk. An ext4 with blocks of 4096 bytes states no sector size.
  for (const std::string make : {"mkfs.ext4 -q -b 4096", "mkfs.fat -s 8"}) {
    SCOPED_TRACE(make);
    const DiskWith disk(make, 8);
    DiskImage wide(8192, 4096);
    wide.parted("mklabel gpt");
    // The number behind the second path gives that disk its sectors of 4096 bytes.
    const Recovery recovery(disk.path() + ":" + wide.path() + ",4096");
    const Common::Error refusal = queueStep({{Do::selectHolderAtSector, first},
                                             {Do::copyPartition, 0},
                                             {Do::setFileSystem, 0},
                                             {Do::setOperationDisk, otherDisk},
                                             {Do::setStart, 256}});
    // A refused step leaves nothing queued, so the commit succeeds in both cases.
    EXPECT_TRUE(Recovery::commit().ok());
    if (make.starts_with("mkfs.fat")) {
      EXPECT_TRUE(refusal.find(resizer::ErrorCode::sectorSizeMismatch).failed());
      continue;
    }
    // In sectors of 4096 bytes, 256 is 1 MiB and 2048 is 8 MiB. That is why the comparison below
    // skips 4 MiB on one side and 1 MiB on the other.
    EXPECT_THAT(listPartitions(wide), testing::ElementsAre(ListedPartition{1, 256, 2048}));
    EXPECT_EQ(outputOf("cmp -n 8M -i 4M:1M " + disk.path() + " " + wide.path()), "");
  }
}

TEST(ApiMovedVolumes, ThatAreDamagedOrUnreadableAreRefusedWithTheReason) {
  // With one reserved sector the allocation table starts at 8193, so the sector that can't be read
  // below, 8200, lies inside it.
  DiskWith disk("mkfs.fat -F 16 -s 1 -R 1", 8);
  // Returns the cause, as the outer code is the same for each refusal. The digests show that
  // neither the step nor the commit wrote anything.
  const auto refusalWith = [&](const std::string& faults) {
    const std::string before = disk.digest();
    const Recovery recovery(disk.path(), faults);
    const Common::Error refusal = queueStep({{Do::selectHolderAtSector, first}, {Do::setStart, 40 * mebibyte}});
    EXPECT_EQ(refusal.code(), EngineError::parametersRefused);
    EXPECT_TRUE(Recovery::commit().ok());
    EXPECT_EQ(disk.digest(), before);
    return refusal.cause().code();
  };
  EXPECT_EQ(refusalWith("read at 8200-8200 fails"), resizer::ErrorCode::readFailed) << "zeros would be free clusters";
  // The new entry has 8192 sectors, half of what the volume says it has, so its end would be left
  // behind.
  disk.sfdisk("label: dos\n8192,8192,6\n");
  EXPECT_EQ(refusalWith(""), resizer::ErrorCode::invalidPartitionSize);
}

TEST(ApiMovedVolumes, MoveThoughALabelBeforeThemIsRefused) {
  DiskWith disk("mkswap", 4);
  const Recovery recovery(disk.path());
  EXPECT_TRUE(queueStep({{Do::selectHolderAtSector, first}, {Do::setLabel, text(u"new")}}).ok());
  EXPECT_TRUE(
      queueStep({{Do::selectHolderAtSector, first}, {Do::changePartitionKeepType, 0}, {Do::setStart, 40960}}).ok());
  // The commit is split here so that the disk can change between its preparation and its run. The
  // label was accepted when it was queued and fails only now.
  lu_api_set(Do::prepareCommit, 1);
  // The magic of a swap area ends its first page of 4096 bytes, which is in the eighth sector.
  disk.setSector(first + 7, std::vector<std::byte>(512));  // the magic
  lu_api_commit(nullptr);
  EXPECT_EQ(lastError().code(), EngineError::labelNotSet);
  // The move takes the sectors as they are and doesn't need the magic, so it is done although the
  // label failed.
  EXPECT_EQ(describeMarks(disk.path()), "1:40960,8192=?");
}

TEST(ApiSwapAreas, KeepTheirIdUnlessItWouldStandTwice) {
  const DiskWith disk("mkswap", 4);
  const std::string id = disk.probe(first, "UUID");
  const Recovery recovery(disk.path());
  partitionAt(first);
  // Opened just to ask for the limits, and ended below before the steps are queued.
  lu_api_set(Do::changePartition, 0);
  EXPECT_EQ(lu_api_get(Ask::minimumSize), 128u) << "two pages, up to the next border";
  // From its start at 4 MiB to the end of the disk at 96 MiB.
  EXPECT_EQ(lu_api_get(Ask::maximumSize), 92 * mebibyte);
  lu_api_set(Do::endOperation, 0);
  EXPECT_TRUE(queueStep({{Do::selectHolderAtSector, first}, {Do::setLength, mebibyte}, {Do::setStart, 9216}}).ok());
  EXPECT_TRUE(queueStep({{Do::selectHolderAtSector, 9216}, {Do::copyPartition, 0}, {Do::setStart, 40960}}).ok());
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disk.probe(9216, "UUID"), id);
  // Original and copy are both on the disk now, so the copy needs an id of its own. The moved one,
  // checked above, kept its id because it stands once.
  EXPECT_THAT(disk.probe(40960, "UUID"), testing::AllOf(testing::SizeIs(id.size()), testing::Ne(id)));
}

TEST(ApiSwapAreas, OfASleepingSystemMoveOnlyAsSectors) {
  // The text has 20 bytes, and 4076 + 20 = 4096. So its second half lies over the magic at 4086,
  // as on a system that has been put to sleep.
  const DiskWith disk("f={}; mkswap $f && printf SWAPSPACE2S1SUSPEND'\\0' | dd conv=notrunc bs=1 seek=4076 of=$f", 4);
  const Recovery recovery(disk.path());
  const auto move = [](std::uint32_t how) {
    return queueStep({{Do::selectHolderAtSector, first}, {how, 0}, {Do::setStart, 40960}});
  };
  // This move is refused and queues nothing, so the next one starts from the same place.
  EXPECT_TRUE(move(Do::changePartition).find(resizer::ErrorCode::unfinishedTransactions).failed());
  EXPECT_EQ(move(Do::changePartitionKeepType).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disk.probe(40960, "TYPE"), "swsuspend\n");
}

TEST(ApiSwapAreas, HaveTheirLongerEntryBeforeTheyGrow) {
  const DiskWith disk("mkswap", 4);
  // Just the first write gets through. It has to be the entry: a swap area longer than its
  // partition would reach into what follows.
  const Recovery recovery(disk.path(), "write 2- lost");
  EXPECT_TRUE(queueStep({{Do::selectHolderAtSector, first}, {Do::setLength, 8 * mebibyte}}).ok());
  Recovery::commit();
  EXPECT_EQ(describeMarks(disk.path()), "1:8192,16384=?");
  // The number of the last page is at 1024 + 4 bytes. It still says 1023, which fits the old 4 MiB
  // of 1024 pages.
  EXPECT_EQ(std::stoull(outputOf("od -An -tu4 -N4 -j $((4 * 1048576 + 1028)) " + disk.path())), 1023u);
}

TEST(ApiSwapAreas, GiveAPartitionTheirTypeUnlessItWasGivenOne) {
  for (const bool isGiven : {false, true}) {
    const DiskWith disk("mkntfs -qQF", 4);
    const Recovery recovery(disk.path());
    // A type that was asked for in an earlier step stays, even though the later format would
    // choose 82.
    if (isGiven) queueStep({{Do::selectHolderAtSector, first}, {Do::setPartitionType, 0xDA}});
    queueStep(
        {{Do::selectHolderAtSector, first}, {Do::convertToCopy, FSType::linuxSwap}, {Do::setLabel, text(u"new")}});
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listMarked(disk.path()).at(0).type, isGiven ? "da" : "82");
    EXPECT_EQ(disk.probe(first, "LABEL"), "new\n") << "and nothing is left that passes for NTFS";
  }
}

TEST(ApiSwapAreas, FillADiskWithoutATable) {
  const Volume disk = makeVolume("mkfs.ext4 -q", 8 << 20);
  const Recovery recovery(disk.path());
  // Without a table the whole disk is one holder, so any sector in it will do, here 100.
  EXPECT_EQ(queueStep({{Do::selectHolderAtSector, 100}, {Do::convertToCopy, FSType::linuxSwap}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disk.run("blkid -p -o value -s TYPE"), "swap\n");
}

TEST(ApiSwapAreas, TakeTheWholeOfADiskThatIsToHaveNoTable) {
  const DiskWith disk("mkfs.ext4 -q", 4);
  const Recovery recovery(disk.path());
  EXPECT_TRUE(queueStep({{Do::initialiseDisk, 1}}).ok());
  EXPECT_EQ(queueStep({{Do::createPartition, 0}, {Do::setFileSystem, FSType::linuxSwap}}).describe(), u"");
  // No start or length was given, so the area is all 96 MiB from the first sector.
  EXPECT_EQ(lu_api_get(Ask::sectorCount), 96 * mebibyte);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // Asks for a partition table too. A single line "swap" therefore also says that the old table is
  // gone.
  const std::string kinds = "blkid -p -o value -s TYPE -s PTTYPE " + disk.path();
  EXPECT_EQ(outputOf(kinds), "swap\n");

  EXPECT_TRUE(queueStep({{Do::selectHolderAtSector, 100}, {Do::deletePartition, 0}}).ok());
  // Deleting is planned like all else, so the swap area is still found until the commit.
  EXPECT_EQ(outputOf(kinds), "swap\n");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(outputOf(kinds), "");
}

}  // namespace
