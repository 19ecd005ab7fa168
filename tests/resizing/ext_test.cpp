// ext2, ext3 and ext4 are formatted, shrunk, grown, moved, copied and converted.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/seeds.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"
#include "resizing/ext_volumes.h"
#include "resizing/work_disk.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"

namespace {

namespace Do = EngineCommand;
namespace FSType = resizer::FSType;
namespace ErrorCode = resizer::ErrorCode;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr std::uint64_t first = 8 * MiB;

// The line end of blkid stays on, so expected types end with one too.
std::string typeOf(const Volume& volume) { return volume.run("blkid -p -o value -s TYPE"); }

/// A disk with one filled volume.
struct ExtDisk : WorkDisk {
  // Delegates so that the files are listed from the very volume that is put on the disk. The
  // temporary volume lives until the other constructor is done.
  explicit ExtDisk(const std::string& options, std::uint64_t size = 12 * MiB, std::uint32_t sectorSize = 512)
      : ExtDisk(*filledExt(options, size, sectorSize)) {}
  explicit ExtDisk(const Volume& volume) : WorkDisk(400 * MiB, volume.sectorSize()), files(filesOfExt(volume)) {
    add(volume, first);
  }
  // Works on a cut-out copy, because the check writes a file to what it is given.
  void expectSound(std::uint64_t start) const { expectSoundExt(*cutOut(start), files); }

  const std::string files;
};

struct Kind {
  const char* options;
  std::uint32_t sectorSize;
};
void PrintTo(const Kind& kind, std::ostream* out) { *out << kind.options; }

class ExtVolumes : public testing::TestWithParam<Kind> {};
// The kinds cover small inodes, three block sizes, and group descriptors both with and without
// meta_bg; the last also has sectors as large as its blocks.
INSTANTIATE_TEST_SUITE_P(, ExtVolumes,
                         testing::Values(Kind{"-t ext2 -b 1024 -I 128", 512}, Kind{"-t ext3 -b 2048", 512},
                                         Kind{"-t ext4 -b 1024 -O uninit_bg", 512},
                                         Kind{"-t ext4 -b 4096 -g 2048 -O meta_bg,^resize_inode", 4096}));

TEST_P(ExtVolumes, KeepTheirFilesWhereverTheyGo) {
  ExtDisk disk(GetParam().options, 48 * MiB, GetParam().sectorSize);
  const std::string id = fieldOfExt(*disk.cutOut(first), "Filesystem UUID");

  // The volume of 48 MiB is about a third filled with one large file, so shrinking has to carry
  // data from its end to its front.
  ASSERT_DONE(disk.resize(first, WorkDisk::minimum));
  EXPECT_LT(disk.partitions()[0].size, 34 * MiB);
  disk.expectSound(first);
  ASSERT_DONE(disk.resize(first, 150 * MiB));
  disk.expectSound(first);
  // From 8 to 3 MiB the volume slides down over itself, and shrinks from 150 to 40 MiB on the way.
  // The next move, from 3 to 20 MiB, slides it up over itself while it grows.
  ASSERT_DONE(disk.move(first, {3 * MiB, 40 * MiB}));
  disk.expectSound(3 * MiB);
  ASSERT_DONE(disk.move(3 * MiB, {20 * MiB, 41 * MiB}));
  ASSERT_DONE(disk.copy(20 * MiB, {100 * MiB, 36 * MiB}));
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{20 * MiB, 41 * MiB}, Place{100 * MiB, 36 * MiB}));
  disk.expectSound(100 * MiB);
  // A moved volume is still the same one and keeps its UUID. A copy beside it must get another, or
  // the two couldn't be told apart, but it keeps its label.
  EXPECT_EQ(fieldOfExt(*disk.cutOut(20 * MiB), "Filesystem UUID"), id);
  EXPECT_NE(fieldOfExt(*disk.cutOut(100 * MiB), "Filesystem UUID"), id);
  EXPECT_EQ(fieldOfExt(*disk.cutOut(100 * MiB), "Filesystem volume name"), "old");
}

TEST(ExtVolume, IsCopiedToADiskWithLargerSectorsOnlyIfItsBlocksHoldThem) {
  ExtDisk disk("-t ext4 -b 4096", 16 * MiB), small("-t ext2 -b 1024");
  const WorkDisk other(64 * MiB, 4096);
  // Blocks of 1024 bytes can't be read or written singly on sectors of 4096, so the copy is
  // refused.
  EXPECT_ENDS_WITH(small.copy(first, {MiB, 20 * MiB}, {}, &other), ErrorCode::resizeImpossible);
  ASSERT_DONE(disk.copy(first, {MiB, 20 * MiB}, {}, &other));
  expectSoundExt(*other.cutOut(MiB), disk.files);
}

TEST(ExtVolume, ChangesItsTypeAndFeatures) {
  // A feature is switched by a command of its own, numbered from setExtFeature0, and the value 1
  // turns it off.
  constexpr std::uint32_t sparseSuperblocks = Do::setExtFeature0 + 1, fileTypes = Do::setExtFeature0 + 2,
                          index = Do::setExtFeature0 + 4, off = 1;
  for (const std::uint32_t sectorSize : {512, 4096}) {
    SCOPED_TRACE(sectorSize);
    const std::uint32_t blockSize = std::max(1024u, sectorSize);
    // The size grows with the blocks, 12 MiB for 1024 bytes and 48 MiB for 4096, so both volumes
    // have 12,288 blocks.
    ExtDisk disk("-t ext2 -I 256 -b " + std::to_string(blockSize), 12 * MiB * blockSize / 1024, sectorSize);
    // Every step starts from the result of the one before: a journal comes and goes, the inodes
    // are spread anew, features are dropped, and ext4 is made of what remains.
    const std::pair<Commands, const char*> steps[] = {
        {{{Do::setFileSystem, FSType::ext3}}, "ext3\n"},
        {{{Do::setFileSystem, FSType::ext2}, {Do::setBytesPerInode, 40'000}}, "ext2\n"},
        {{{sparseSuperblocks, off}, {fileTypes, off}, {index, off}}, "ext2\n"},
        {{{Do::setFileSystem, FSType::ext4}}, "ext4\n"}};
    for (const auto& [parameters, type] : steps) {
      ASSERT_DONE(disk.convert(first, parameters));
      EXPECT_EQ(typeOf(*disk.cutOut(first)), type);
      disk.expectSound(first);
    }
    // The three features turned off before stay off in ext4, while the journal is back. The whole
    // list is compared, so an extra feature fails as well.
    EXPECT_EQ(fieldOfExt(*disk.cutOut(first), "Filesystem features"), "has_journal ext_attr extent flex_bg uninit_bg");
    EXPECT_ENDS_WITH(disk.convert(first, {{Do::setFileSystem, FSType::ext3}}), ErrorCode::resizeImpossible);
    // Twice the present block: 4 sectors of 512 bytes, or 2 of 4096. Blocks can't change their
    // size.
    const std::uint64_t otherBlocks = 2 * blockSize / sectorSize;
    EXPECT_ENDS_WITH(disk.convert(first, {{Do::setSectorsPerBlock, otherBlocks}}), ErrorCode::resizeImpossible);
  }
}

TEST(ExtVolume, IsPlannedFromWhatAQueuedResizeWillMakeOfIt) {
  ExtDisk disk("-t ext4 -b 4096", 16 * MiB);
  const std::uint64_t at = first / 512, sectors = MiB / 512;
  // Four operations in one queue: grow to 30 MiB, move to 100 MiB, copy to 200 MiB, and change the
  // moved volume in place. The last two select a sector where no partition begins until the move
  // is done, so they have to be planned from its result. A length of 1 sector is less than the
  // files need, yet both volumes must still hold them.
  ASSERT_DONE(disk.commit({{Do::selectHolderAtSector, at},
                           {Do::changePartition, 0},
                           {Do::setLength, 30 * sectors},
                           {Do::endOperation, 0},
                           {Do::selectHolderAtSector, at},
                           {Do::changePartitionKeepType, 0},
                           {Do::setStart, 100 * sectors},
                           {Do::endOperation, 0},
                           {Do::selectHolderAtSector, 100 * sectors},
                           {Do::copyPartition, 0},
                           {Do::setLength, 1},
                           {Do::setStart, 200 * sectors},
                           {Do::endOperation, 0},
                           {Do::selectHolderAtSector, 100 * sectors},
                           {Do::changePartition, 0},
                           {Do::setFileSystem, FSType::none},
                           {Do::setAlignmentSectors, 1},
                           {Do::setLength, 1}}));
  disk.expectSound(100 * MiB);
  disk.expectSound(200 * MiB);
}

TEST(ExtVolume, BeginsWhereItWasPlannedTo) {
  // The answer 0 says that the place is refused.
  constexpr std::uint64_t at = first / 512, refused = 0;
  // Blocks of 4096 bytes are 8 sectors, so near its old place the volume can only go by multiples
  // of 8. A start 3 sectors on is rounded up to 8, and one 13 back is rounded up to 8 back; if the
  // start must be kept, 3 is refused. The distance 99,999 is no multiple of 8 either, but lies
  // clear of the old volume, which ends 32,768 sectors behind its start, and is granted as it is.
  const struct {
    std::uint64_t start;
    bool keepsStart;
    std::uint64_t planned;
  } cases[] = {{at + 3, false, at + 8},
               {at + 3, true, refused},
               {at - 13, false, at - 8},
               {at - 8, true, at - 8},
               {at + 99'999, true, at + 99'999}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.start << (c.keepsStart ? " kept" : ""));
    ExtDisk disk("-t ext4 -b 4096", 16 * MiB);
    const Commands commands = {{Do::selectHolderAtSector, at},  {Do::changePartition, 0},
                               {Do::setAlignmentSectors, 1},    {Do::setKeepStart, c.keepsStart},
                               {Do::setLength, 20 * MiB / 512}, {Do::setStart, c.start}};
    // The start is asked for first, then the same commands are carried out, so that plan and
    // result are held against each other.
    ASSERT_EQ(disk.ask(commands, EngineQuery::placedStart), c.planned);
    if (c.planned == refused) continue;
    ASSERT_DONE(disk.commit(commands));
    disk.expectSound(c.planned * 512);
  }
}

TEST(ExtVolume, IsFormatted) {
  const struct {
    std::uint32_t type, sectorSize;
    std::uint64_t size;
    const char* facts;  // type, block size, inodes in a group, journal
  } cases[] = {{FSType::ext2, 512, WorkDisk::minimum, "ext2\n1024 16 "},
               {FSType::ext2, 512, 100 * MiB, "ext2\n1024 1024 "},
               {FSType::ext3, 4096, 20 * MiB, "ext3\n4096 2560 1024"},
               {FSType::ext4, 512, 33 * MiB, "ext4\n1024 1024 4096"},
               {FSType::ext4, 4096, 1024 * MiB, "ext4\n4096 16384 8192"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.facts);
    WorkDisk disk(c.size + 2 * MiB, c.sectorSize);
    // Fills the first MiB of the partition with garbage, so that a format which counts on zeros is
    // found out. The option fullblock is needed because a pipe may hand over less than a block at
    // a time, and notrunc keeps the rest of the disk.
    runTool("yes | dd bs=1M seek=1 count=1 iflag=fullblock conv=notrunc status=none of=" + disk.path());
    // The name goes in as UTF-16 and is stored as UTF-8, where its 5 letters take 7 bytes.
    ASSERT_DONE(disk.format({MiB, c.size}, c.type, u"Größe"));
    const auto volume = disk.cutOut(MiB);
    // Without a journal the last field is empty, so the facts of ext2 end with a space.
    EXPECT_EQ(typeOf(*volume) + fieldOfExt(*volume, "Block size") + " " + fieldOfExt(*volume, "Inodes per group") +
                  " " + fieldOfExt(*volume, "Total journal blocks"),
              c.facts);
    EXPECT_EQ(fieldOfExt(*volume, "Filesystem volume name"), "Größe");
    EXPECT_EQ(disk.typeOf(MiB), "83");
    expectSoundExt(*volume, "");
  }
}

TEST(ExtVolume, IsUsedByTheKernelAfterAFormatAndAfterAShrink) {
  SKIP_WITHOUT_LOOP_DEVICES();
  WorkDisk disk(128 * MiB);
  // Mounts the partition at its offset of 1 MiB and runs the script in it. The status is saved
  // over the umount, so a failed script is still reported and nothing stays mounted. If the kernel
  // finds an error, it makes the volume read-only, and later writes fail.
  const auto mounted = [&](const std::string& script) {
    const TemporaryFolder folder;
    return runTool("mount -o loop,errors=remount-ro,offset=1048576 " + disk.path() + " " + folder.path() +
                   " && { (cd " + folder.path() + " && " + script + "); status=$?; umount " + folder.path() +
                   "; exit $status; }");
  };
  ASSERT_DONE(disk.format({MiB, 100 * MiB}, FSType::ext4, u""));
  // Sorted, because a shrink may change the order in which find meets the files.
  const std::string hashes = "find -type f -name 'f*' -exec cksum {} + | sort";
  // Of 40 files of 2 MiB those in d1 to d29 are deleted, which leaves 22 MiB that were written
  // last, for the shrink to bring together. The 3000 empty files make one directory large.
  const std::string before = mounted(
      "for i in $(seq 40); do mkdir d$i; head -c 2M /dev/urandom >d$i/f; done; rm -r d? d1? d2?; mkdir many; cd many; "
      "seq -f f%g 3000 | xargs touch; cd ..; " +
      hashes);
  ASSERT_DONE(disk.resize(MiB, WorkDisk::minimum));
  // Writing new shows that the shrunk volume takes files; its name doesn't begin with f, so the
  // hashes leave it out.
  EXPECT_EQ(mounted("echo new >new && " + hashes), before);
  EXPECT_EQ(complaintsAboutExt(*disk.cutOut(MiB)), "");
}

// Volumes that were not unmounted.

TEST(ExtVolume, TakesWhatItsJournalHoldsAlongAndLosesItsOrphans) {
  // Once over itself, from 8 to 9 MiB, and once to a place apart.
  for (const std::uint64_t start : {first + MiB, 100 * MiB}) {
    const auto volume = filledExt("-t ext4 -b 1024", 12 * MiB);
    const TemporaryFolder folder;
    // The 4 bytes and 1020 letters fill one block of 1024 bytes.
    folder.put("block", "\xC0\x3B\x39\x98" + std::string(1020, 'j'));
    const auto number = [&](const std::string& request) {
      return volume->run("debugfs -R '" + request + "' {} 2>/dev/null | grep -oE '[0-9]+' | head -1 | tr -d '\\n'");
    };
    // Deleted while it was open, and cut short to where it ends anyway.
    const std::string deleted = number("imap hard"), cut = number("imap late/last");
    // Orphans form a list: the superblock names the first, and the dtime of each names the next.
    // Here it leads from late/last to the deleted inode. That one has lost both of its names, hard
    // and .hidden, and its links, so its blocks must be freed.
    debugfs(*volume, "unlink hard\nunlink deep/down/.hidden\nsif <" + deleted +
                         "> links_count 0\nsif late/last dtime @" + deleted + "\nssv last_orphan " + cut + "\n");
    // The superblock in the journal doesn't say that there is one to replay.
    volume->run("dd status=none bs=1k skip=1 count=1 of=" + folder / "super" + " if={}");
    // The journal gets the superblock as it was before the journal was opened, and a new fourth
    // block for large.
    debugfs(*volume, "jo\njw -b 1 " + folder / "super" + "\njw -b " + number("bmap large 3") + " " + folder / "block" +
                         "\njc\n");
    // The disk gets the volume with its journal still full. Only then does e2fsck replay the
    // original, which becomes the measure for the result; its status 1 means that it has corrected
    // something.
    WorkDisk disk(128 * MiB);
    disk.add(*volume, first);
    volume->run("e2fsck -fy {} || [ $? = 1 ]");

    ASSERT_DONE(disk.move(first, {start, 11 * MiB}));
    expectSoundExt(*disk.cutOut(start), filesOfExt(*volume));
    // A start of 0 means that nothing is left to replay.
    EXPECT_EQ(fieldOfExt(*disk.cutOut(start), "Journal start"), "0");
  }
}

// Refusals.

TEST(ExtVolume, ThatIsDamagedOrTooNewIsRefusedUnchangedAndMovesAsSectors) {
  // Where one damage would hide another, the commands mend the first: the wrong inode table gets a
  // matching checksum, so that the table itself is found. With copy_inode two files claim the same
  // blocks, and the orphan 12 names itself as the next, which makes a list without an end.
  const struct {
    const char* commands;
    std::uint32_t reason;
  } cases[] = {{"feature metadata_csum", ErrorCode::unsupportedFSVersion},
               {"feature inline_data", ErrorCode::unsupportedFSVersion},
               {"set_bg 1 checksum 7", ErrorCode::corruptGroupDescriptor},
               {"set_bg 1 inode_table 3\nset_bg 1 checksum calc", ErrorCode::corruptGroupDescriptor},
               {"freeb 1 8000", ErrorCode::corruptBlockBitmap},
               {"seti <200>", ErrorCode::corruptInodeBitmap},
               {"sif large mode 0", ErrorCode::corruptInode},
               {"sif pieces block[1] 0x70004", ErrorCode::corruptInode},
               {"sif late/last blocks 2", ErrorCode::invalidBlockList},
               {"copy_inode late/last large", ErrorCode::invalidBlockList},
               {"sif large links_count 2", ErrorCode::inconsistentLinkCount},
               {"sif late size 2048", ErrorCode::invalidFileSize},
               {"zap_block -f late 0", ErrorCode::corruptDirectory},
               {"ssv last_orphan 12\nsif <12> dtime @12", ErrorCode::corruptInode},
               {"zap_block -f <8> 0", ErrorCode::unfinishedTransactions}};
  const auto sound = filledExt("-t ext4 -b 1024 -O uninit_bg", 12 * MiB);
  for (const auto& c : cases) {
    // A fresh copy of the sound volume for each case, so that damages don't add up.
    SCOPED_TRACE(c.commands);
    const Volume volume(12 * MiB);
    volume.put(*sound, 0);
    debugfs(volume, c.commands);
    WorkDisk disk(32 * MiB);
    disk.add(volume, first);
    // The digest of the whole disk shows a write anywhere, that of the volume alone is compared
    // after its move.
    const std::string before = disk.digest(), contents = disk.digest({first, 12 * MiB});
    EXPECT_ENDS_WITH(disk.resize(first, 14 * MiB), c.reason);
    EXPECT_EQ(disk.digest(), before);
    if (c.reason != ErrorCode::unsupportedFSVersion && c.reason != ErrorCode::corruptGroupDescriptor) continue;
    // Moving sectors needs no understanding of the file system, so it must work for these two
    // reasons. From 8 to 2 MiB the 12 MiB overlap their old place, and still have to arrive
    // unchanged.
    EXPECT_DONE(disk.moveSectors(first, 2 * MiB));
    EXPECT_EQ(disk.digest({2 * MiB, 12 * MiB}), contents);
  }
}

// The list of bad blocks belongs to this spot on the disk. Growing in place is refused, both when
// asked for and when carried out, while a copy elsewhere works.
TEST(ExtVolume, WithBadBlocksIsOnlyCopiedAwayFromThem) {
  const TemporaryFolder folder;
  folder.put("bad", runTool("seq 3000 3020"));
  ExtDisk disk("-t ext2 -b 1024 -l " + folder / "bad");
  const std::string before = disk.digest({first, 14 * MiB});
  const Commands longer = {
      {Do::selectHolderAtSector, first / 512}, {Do::changePartition, 0}, {Do::setLength, 14 * MiB / 512}};
  EXPECT_FALSE(disk.ask(longer, EngineQuery::isPlaced));
  EXPECT_ENDS_WITH(disk.commit(longer), ErrorCode::badBlocks);
  EXPECT_EQ(disk.digest({first, 14 * MiB}), before);
  EXPECT_THAT(disk.partitions(), ElementsAre(Place{first, 12 * MiB}));
  ASSERT_DONE(disk.copy(first, {100 * MiB, 12 * MiB}));
  disk.expectSound(100 * MiB);
  // The new place has no bad blocks, so the copy must not take the list along.
  EXPECT_EQ(disk.cutOut(100 * MiB)->run("dumpe2fs -b {} 2>/dev/null"), "");
}

// Trouble.

TEST(ExtVolume, LosesOnlyDataOfFilesToUnreadableSectors) {
  const auto volume = filledExt("-t ext3 -b 1024", 12 * MiB);
  const auto unreadable = [&](const std::string& file) {
    const std::uint64_t block = std::stoull(volume->run("debugfs -R 'bmap " + file + " 0' {} 2>/dev/null"));
    // A block of 1024 bytes is 2 sectors: block 100 of the volume begins at sector 16,384 + 200 of
    // the disk.
    const std::string sector = std::to_string(first / 512 + 2 * block);
    return "read at " + sector + "-" + sector + " fails";
  };
  ExtDisk disk(*volume);
  // Unless errors are ignored, one unreadable sector in a file is enough to end the copy.
  disk.faults = unreadable("late/last");
  EXPECT_ENDS_WITH(disk.copy(first, {100 * MiB, 12 * MiB}), ErrorCode::readFailed);
  disk.ignoresErrors = true;
  // Now errors are ignored, but this sector belongs to a directory, and without it files would be
  // lost, not just data.
  disk.faults = unreadable("late");
  EXPECT_ENDS_WITH(disk.copy(first, {100 * MiB, 12 * MiB}), ErrorCode::readFailed);
  disk.faults = unreadable("late/last");
  EXPECT_ENDS_WITH(disk.copy(first, {100 * MiB, 12 * MiB}), ErrorCode::readFailed);  // but it is there
  // What couldn't be read must be zeros, and no more than the one sector of 512 bytes, though the
  // block has 1024. The same is done to the original for comparison.
  debugfs(*volume, "zap_block -f late/last -l 512 0\n");
  expectSoundExt(*disk.cutOut(100 * MiB), filesOfExt(*volume));
}

TEST(ExtVolume, IsWholeWhereverAMoveApartFromItEnds) {
  ExtDisk disk("-t ext4 -b 1024");
  const Place source{first, 12 * MiB}, to{30 * MiB, 11 * MiB};
  const std::string before = disk.digest(source);
  disk.cancels = true;
  EXPECT_ENDS_WITH(disk.move(first, to), ErrorCode::canceled);
  disk.cancels = false;
  // Each round the fault comes one write later. As long as the partition table still names the
  // source, the move must have failed, not be called damaging, and have left the source as it was.
  // Once the table names the new place, the volume there has to be whole, even if the move ended
  // with an error after that.
  for (int write = 1; write < 100; ++write) {
    SCOPED_TRACE(write);
    disk.faults = "write " + std::to_string(write) + " gone";
    const Common::Error end = disk.move(first, to);
    if (disk.partitions()[0] != source) break;
    ASSERT_TRUE(end.failed());
    EXPECT_THAT(Common::toUtf8(end.describe()), Not(HasSubstr("damaged")));
    ASSERT_EQ(disk.digest(source), before);
  }
  disk.expectSound(to.start);
}

TEST(ExtVolume, ThatIsWrittenOverCantBeCancelledAndIsCalledDamagedAfterAFailure) {
  ExtDisk disk("-t ext4 -b 1024");
  // The old and new places overlap, so a half-done move would leave no whole volume. The request
  // to cancel is passed over and the move is completed.
  disk.cancels = true;
  ASSERT_DONE(disk.move(first, {first + MiB, 11 * MiB}));
  disk.expectSound(first + MiB);
  disk.cancels = false;
  disk.faults = "write 6- fails";  // the volume is hit by then
  EXPECT_THAT(Common::toUtf8(disk.move(first + MiB, {first, 12 * MiB}).describe()), HasSubstr("damaged"));
  // The start comes from the partition table, since the failed move may have left either one
  // there. The state in the superblock tells later tools to check the volume.
  EXPECT_EQ(fieldOfExt(*disk.cutOut(disk.partitions()[0].start), "Filesystem state"), "not clean with errors");
}

/// Straight through the resizer, which takes any sector as a start. Tight volumes with many inodes make tables and data
/// change places, and trees of extents grow and shrink.
void moveAtRandom(unsigned seed) {
  const char* const kinds[] = {"-t ext2 -b 1024 -g 1024 -i 2048",
                               "-t ext3 -b 2048 -g 512 -I 1024 -O meta_bg,^resize_inode",
                               "-t ext4 -b 1024 -g 512 -G 4 -O uninit_bg,mmp", "-t ext4 -b 4096 -g 256 -O ^flex_bg"};
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  // Seeds take the kinds in turn, with sizes from 16 to 23 MiB.
  const auto volume = filledExt(kinds[seed % std::size(kinds)], (16 + random() % 8) * MiB);
  const std::string files = filesOfExt(*volume);
  WorkDisk disk(128 * MiB);
  resizer::GenericPartitionInfo now;
  now.drive = &disk;
  // Four steps of at most 10,000 sectors either way keep the start between 10,000 and 89,996, well
  // within the disk's 262,144 sectors.
  now.start = 50'000;
  now.size = volume->sectors();
  now.candidates = resizer::allTypes;
  disk.put(*volume, now.start);
  // Recognises the volume among all types and fills in what the steps below go on from.
  ASSERT_DONE(resizer::CheckPartition(now));
  for (int step = 0; step < 4; ++step) {
    resizer::DestinationOptions options;
    // An ext4 volume keeps its type; another is given a new one in about a third of the steps.
    options.type = now.type != FSType::ext4 && random() % 3 == 0 ? FSType::ext4 + random() % 3 : now.type;
    // From 1024 to 65,536 bytes for an inode, so the tables grow and shrink a lot between steps.
    options.bytesPerInode = 1024 << random() % 7;
    options.minimumSize = true;
    resizer::GenericPartitionInfo next;
    next.drive = &disk;
    next.size = 100'000;
    // The first plan finds the smallest size that will do within 100,000 sectors. The real one
    // adds from 0 to 32,767 sectors to it, and often just a few, because the bound of the chance
    // is itself drawn.
    ASSERT_DONE(resizer::CalculateCopy(next, now, options));
    options.minimumSize = false;
    next.drive = &disk;
    next.size = next.fileSystemSize + random() % (1 << random() % 16);
    // One step in four stays where it is, the others go up or down by any number of sectors.
    next.start = now.start + (random() % 4 == 0 ? 0 : random() % 20'000 - 10'000);
    bool changed = false;
    ASSERT_DONE(resizer::CopyPartition(next, now, options, changed));
    disk.forgetWrites();
    now = next;
    const Volume result(now.size * 512);
    // The offset is given in bytes, as the start is seldom a multiple of the 1 MiB that dd reads
    // at once.
    result.run("dd status=none bs=1M iflag=skip_bytes,count_bytes if=" + disk.path() +
               " of={} skip=" + std::to_string(now.start * 512) + " count=" + std::to_string(now.size * 512));
    ASSERT_EQ(complaintsAboutExt(result), "") << "step " << step;
    // Every step is checked for soundness, the files only after the last, where a loss in any
    // earlier step would still show. The check writes to the cut-out copy, not to the disk.
    if (step == 3) expectSoundExt(result, files);
  }
}

TEST(ExtVolume, SurvivesRandomMovesOverItself) { forEachSeed(moveAtRandom); }

}  // namespace
