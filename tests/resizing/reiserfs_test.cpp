// ReiserFS is formatted, shrunk, grown, moved and copied.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "resizer/analysis.h"
#include "resizer/driver.h"
#include "resizer/file_finder.h"
#include "resizer/reiserfs/file_starts.h"
#include "resizing/marked_blocks.h"
#include "resizing/work_disk.h"
#include "support/temporary_folder.h"

namespace {

namespace FSType = resizer::FSType;
namespace ErrorCode = resizer::ErrorCode;
using testing::ElementsAre;
using testing::HasSubstr;

const std::string here = RESIZING_TESTS "/";
// These 160 MiB are 40,960 blocks. A bitmap block has bits for 4096 × 8 = 32,768, so the volume
// needs two of them.
constexpr std::uint64_t first = 8 * MiB, size = 160 * MiB, blockSize = 4096;

/// Empty when reiserfsck finds nothing. It replays the journal first.
std::string complaintsAboutTree(const Volume& volume) {
  // The exit status becomes text, so that a check that fails ends in "failed" whatever it said
  // before, and the caller still has the output to show.
  const std::string said = outputOf("reiserfsck --check -yq " + volume.path() + " 2>&1 || echo failed");
  return said.find("No corruptions found") == said.npos || said.ends_with("failed\n") ? said : "";
}

std::string filesOf(const Volume& volume) {
  // The bare exit passes on the status of grub-fstest, so a file that can't be read fails the
  // command instead of just lacking its line.
  return volume.run(
      "for file in large pieces last late hard sparse link/down/.hidden 'many/a rather long name 299'; do "
      "grub-fstest {} crc \"(loop0)/$file\" || exit; done");
}

/// As make-reiserfs-volume left it, or with its journal replayed.
std::unique_ptr<Volume> filledVolume(bool isReplayed, std::uint32_t sectorSize = 512) {
  auto volume = std::make_unique<Volume>(size, sectorSize);
  volume->run("xz -dc " + here + "reiserfs.img.xz >{}");
  if (isReplayed) volume->run("reiserfsck --check -yq");
  return volume;
}

void expectSound(const Volume& volume) {
  // Read once, from a replayed volume. One whose journal is still open passes only if the
  // transactions in it have arrived as well.
  static const std::string files = filesOf(*filledVolume(true));
  // The files are read before the check, which replays the journal and could put right what is
  // tested here.
  EXPECT_EQ(filesOf(volume), files);
  EXPECT_EQ(complaintsAboutTree(volume), "");
}

std::uint64_t numberIn(const Volume& volume, const std::string& field) {
  // Nothing but the value is printed. Without such a field the text is empty and stoull throws,
  // which fails the test.
  return std::stoull(volume.run("debugreiserfs {} 2>/dev/null | sed -n 's/^" + field + ": //p'"));
}

class ReiserVolumes : public testing::TestWithParam<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Sectors, ReiserVolumes, testing::Values(512u, 4096u));

TEST_P(ReiserVolumes, KeepTheirFilesAndWhatTheirJournalHeld) {
  WorkDisk disk(512 * MiB, GetParam());
  // The journal is still open, and the copy shrinks the volume from 160 to 70 MiB at once, so it
  // has to take logged blocks as the journal has them.
  disk.add(*filledVolume(false, GetParam()), first);
  ASSERT_DONE(disk.copy(first, {400 * MiB, 70 * MiB}));
  expectSound(*disk.cutOut(400 * MiB));
  // The copy gets a UUID of its own, since both volumes stay on one disk.
  EXPECT_NE(blkid(*disk.cutOut(400 * MiB), "UUID"), blkid(*disk.cutOut(first), "UUID"));

  ASSERT_DONE(disk.resize(first, 300 * MiB));
  expectSound(*disk.cutOut(first));
  // This place overlaps the old one further up while the size falls from 300 to 200 MiB. The next
  // move overlaps it downwards, so both directions are covered.
  ASSERT_DONE(disk.move(first, {30 * MiB, 200 * MiB}));
  expectSound(*disk.cutOut(30 * MiB));
  ASSERT_DONE(disk.move(30 * MiB, {MiB, WorkDisk::minimum}));
  EXPECT_LE(disk.partitions()[0].size, 60 * MiB);
  expectSound(*disk.cutOut(MiB));
  EXPECT_EQ(blkid(*disk.cutOut(MiB), "LABEL"), "old");
}

/// The engine offers only aligned places.
TEST(ReiserVolume, MovesByLessThanABlock) {
  for (const bool keepsStart : {true, false}) {
    Volume disk(size + 2 * MiB);
    disk.put(*filledVolume(true), 2048);
    resizer::GenericPartitionInfo from = partitionOn(disk, 2048), to = partitionOn(disk, 2048 + 803);
    // The disk is 2 MiB larger than the volume, so the size has to be set by hand.
    from.size = size / 512;
    to.size = 100 * MiB / 512;
    bool isChanged = false;
    ASSERT_DONE(resizer::CopyPartition(to, from, {.type = FSType::reiserFs, .keepStart = keepsStart}, isChanged));
    // 2048 + 803 is sector 2851, which is 3 past a multiple of 8. Unless the start is to be kept
    // it goes up to 2856, the next border of 4096 bytes, and the caller reads it from the same
    // object that it passed in.
    EXPECT_EQ(to.start, 2048u + (keepsStart ? 803 : 808));
    const Volume moved(to.size * 512);
    // The start needn't be a multiple of dd's blocks of 1 MiB, so what to skip is counted in
    // bytes.
    disk.run("dd status=none bs=1M iflag=skip_bytes if={} of=" + moved.path() +
             " skip=" + std::to_string(to.start * 512));
    expectSound(moved);
  }
}

TEST(ReiserVolume, TellsWhichFilesBeginInIt) {
  for (const bool hasLostLog : {false, true}) {
    SCOPED_TRACE(hasLostLog);
    // The zeros below go over the blocks 200 to 8210, the last of which is the journal's header.
    // The volume has been replayed before that, so its tree doesn't need what they destroy.
    const auto volume = filledVolume(hasLostLog);
    // Its first transactions are left.
    if (hasLostLog) volume->run("dd if=/dev/zero of={} bs=4096 seek=200 count=8011 conv=notrunc");
    resizer::GenericPartitionInfo partition = partitionOn(*volume);
    partition.type = FSType::reiserFs;
    resizer::FileFinder files(partition);
    // grep prints the offset, a colon and the match. stoull stops at the colon, and the division
    // makes a sector of the bytes.
    const auto placeOf = [&](const std::string& content) {
      return std::stoull(volume->run("grep -abom1 '" + content + " ' {}")) / 512;
    };
    for (const auto& [name, blocks] : {std::pair("large", 4400), std::pair("pieces", 1950)}) {
      const auto found = files.findAt(placeOf(name + std::string("0")));
      ASSERT_TRUE(found) << name;
      EXPECT_TRUE(found->isVolume(blocks * blockSize)) << name;
    }
    EXPECT_FALSE(files.findAt(placeOf("large7")));  // goes on there
  }
}

/// While the kernel changes a lot, it doesn't write the superblock, which may still be that of the first mount.
TEST(ReiserVolume, TellsOfFilesThatOnlyItsJournalNames) {
  const auto volume = filledVolume(false);
  // Octal 23 40 is 0x2013, so the root becomes block 8211, the first after the journal, and a
  // height of 2 makes it a leaf. 33628160 is 8210 × 4096, the journal's header. From such a
  // superblock the large file can be reached only through the logged blocks.
  volume->run(
      "put() { printf \"$2\" | dd of={} bs=1 seek=$1 conv=notrunc status=none; }; "
      "root=65544 unmounted=65586 height=65604 flushed=33628160; "
      "put $root '\\23\\40\\0\\0'; put $unmounted '\\1'; put $height '\\2'; put $flushed '\\0'");
  resizer::GenericPartitionInfo partition = partitionOn(*volume);
  partition.type = FSType::reiserFs;
  const std::uint64_t large = std::stoull(volume->run("grep -abom1 'large0 ' {}")) / 512;
  const auto found = resizer::FileFinder(partition).findAt(large);
  EXPECT_TRUE(found && found->isVolume(4400 * blockSize));
}

/// A disk full of songs has a leaf for each, and a mechanical one takes 8 ms to read it.
TEST(ReiserVolume, TellsOnlyLongFilesOfAVeryLargeTree) {
  using namespace resizer::Reiser;
  // Nodes are numbered row by row: the root is 20,000, its children are 20,001 to 20,169, and the
  // 169 × 169 = 28,561 leaves begin at 20,170. They end well below the data at 100,000.
  constexpr std::uint32_t perNode = 169, root = 20'000, firstLeaf = root + 1 + perNode, firstData = 100'000;
  constexpr std::uint32_t lastSong = 15'000, endOfImage = lastSong + 40;  // the leaves that begin within them
  Superblock super{};
  super.blockCount = 1'000'000;
  super.rootBlock = root;
  super.blockSize = blockSize;
  super.treeHeight = 4;
  // The leaves 15,001 to 15,040 share one file number in their keys, so these forty begin inside
  // the same long file. Elsewhere the number is that of the leaf, and neighbours begin in
  // different files.
  const auto fileAcross = [&](std::uint32_t leaf) {
    return leaf > lastSong && leaf <= endOfImage ? lastSong + 1 : leaf;
  };
  const auto keyOf = [&](std::uint32_t leaf, std::uint32_t offset, std::uint32_t kind) {
    return Key{u32(2), u32(fileAcross(leaf)), u32(offset), u32(kind << 28)};
  };
  int reads = 0;
  const auto read = [&](std::uint64_t block, std::byte* node) {
    ++reads;
    const auto number = static_cast<std::uint32_t>(block);
    const auto put = [&](std::size_t place, const auto& part) { std::memcpy(node + place, &part, sizeof part); };
    // A leaf holds the head of the file in which the next leaf begins, and the pointer to its
    // first block. So leaf 15,000 describes file 15,001 with its 160 MiB, and its block is the one
    // asked for below.
    if (number >= firstLeaf) {  // the next file begins in it, too
      const std::uint32_t leaf = number - firstLeaf;
      StatData file{};
      file.size = leaf == lastSong ? 160 * MiB : 4 * MiB;
      put(0, NodeHead{u16(1), u16(2), {}, {}, {}});
      // The two item heads of 24 bytes follow the node's own 24. They point to their contents at
      // 1000 and 2000.
      put(24, ItemHead{keyOf(leaf + 1, 0, ItemHead::statData), {}, u16(sizeof file), u16(1000), u16(1)});
      put(48, ItemHead{keyOf(leaf + 1, 1, ItemHead::indirect), {}, u16(4), u16(2000), u16(1)});
      put(1000, file);
      put(2000, u32(firstData + leaf));
      return;
    }
    // Node 20,002, for example, is the second of its row: its children begin at 20,170 + 169 =
    // 20,339, and 169 leaves come before them.
    const std::uint32_t level = number == root ? 3 : 2, leavesInChild = level == 3 ? perNode : 1;
    const std::uint32_t firstChild = level == 3 ? root + 1 : firstLeaf + (number - root - 1) * perNode;
    const std::uint32_t before = level == 3 ? 0 : (number - root - 1) * perNode;
    put(0, NodeHead{u16(level), u16(perNode - 1), {}, {}, {}});
    for (std::uint32_t i = 0; i < perNode; ++i) {
      // 169 children have 168 keys between them, so the first gets none. Offset 4097 is in the
      // second block of a file, which tells that the child begins in the middle of it.
      if (i != 0) put(24 + (i - 1) * sizeof(Key), keyOf(before + i * leavesInChild, 4097, ItemHead::indirect));
      put(24 + (perNode - 1) * sizeof(Key) + i * sizeof(Child), Child{u32(firstChild + i), {}, {}});
    }
  };
  EXPECT_EQ(FileStarts(super, read).sizeAt(firstData + lastSong), 160 * MiB);
  // Reading all 28,561 leaves would take nearly four minutes at 8 ms each. The limit proves that
  // most of them are passed over.
  EXPECT_LT(reads, 11'000);

  // A forged one may name any block.
  reads = 0;
  // The volume now ends where the leaves begin, so their numbers are out of range. The root and
  // its 169 children are read, and nothing below them.
  super.blockCount = firstLeaf;
  FileStarts(super, read);
  EXPECT_EQ(reads, 1 + perNode);
}

TEST(ReiserVolume, KeepsALabelInAnotherEncoding) {
  constexpr Place label{first + 65536 + 100, 16};
  WorkDisk disk(300 * MiB);
  disk.add(*filledVolume(true), first);
  // In UTF-8 these last two bytes are invalid, so a label that is decoded and written back would
  // not stay the same.
  edit(disk, {{label.start, "Gr\xFC\xDF"}});
  const std::string bytes = disk.digest(label);
  ASSERT_DONE(disk.resize(first, 100 * MiB));
  EXPECT_EQ(disk.digest(label), bytes);
}

TEST(ReiserVolume, IsFormatted) {
  // The block size follows the size of the volume, but can't be less than a sector: the smallest
  // volume gets 512 on one disk and 4096 on the other.
  const struct {
    std::uint64_t size;
    std::uint32_t sectorSize, blockSize;
  } cases[] = {
      {WorkDisk::minimum, 512, 512}, {20 * MiB, 512, 2048}, {WorkDisk::minimum, 4096, 4096}, {300 * MiB, 512, 4096}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.blockSize);
    WorkDisk disk(302 * MiB, c.sectorSize);
    ASSERT_DONE(disk.format({MiB, c.size}, FSType::reiserFs, u"Größe"));
    const auto volume = disk.cutOut(MiB);
    EXPECT_EQ(complaintsAboutTree(*volume), "");
    EXPECT_EQ(numberIn(*volume, "Blocksize"), c.blockSize);
    EXPECT_THAT(volume->run("debugreiserfs"), HasSubstr("LABEL: Größe"));
  }
}

TEST(ReiserVolumeInGuest, TakesANewFileAfterAFormatAndAfterAShrink) {
  WorkDisk disk(256 * MiB);
  disk.add(*filledVolume(false), first);
  ASSERT_DONE(disk.resize(first, WorkDisk::minimum));
  ASSERT_DONE(disk.format({100 * MiB, 40 * MiB}, FSType::reiserFs, u""));
  ASSERT_DONE(disk.format({200 * MiB, WorkDisk::minimum}, FSType::reiserFs, u""));
  WorkDisk other(256 * MiB, 4096);
  ASSERT_DONE(disk.copy(first, {MiB, 100 * MiB}, {}, &other));
  // The first is the reference, /a in the guest. The others are /b to /e in this order: shrunk,
  // formatted twice, and copied to a disk with larger sectors.
  const std::unique_ptr<Volume> volumes[] = {filledVolume(false), disk.cutOut(first), disk.cutOut(100 * MiB),
                                             disk.cutOut(200 * MiB), other.cutOut(MiB)};
  const TemporaryFolder folder;
  // A difference between /a and /b prints a line and so spoils the expected output. A letter
  // appears only when the new file was written and the volume could be unmounted. What diff says
  // of a FIFO is no difference, so grep drops it.
  folder.put(
      "script",
      "diff -rq /a /b 2>&1 | grep -v fifo; for at in b c d e; do seq 2000 >/$at/new && umount /$at && echo $at; done");
  std::string images;
  for (const auto& volume : volumes) images += " " + volume->path();
  EXPECT_EQ(runTool(here + "reiserfs-guest " + folder / "script" + images), "b\nc\nd\ne\n");
  // Checked once more because the guest has written to them. The reference is left out.
  for (const auto& volume : std::span(volumes).subspan(1)) EXPECT_EQ(complaintsAboutTree(*volume), "");
}

TEST(ReiserVolume, ThatIsDamagedIsRefusedUnchangedAndMovesAsSectors) {
  const auto sound = filledVolume(true);
  const std::uint64_t root = numberIn(*sound, "Root block") * blockSize, bitmap = 17 * blockSize;
  const auto head = sound->sector(root / 512);
  // In an inner node the children come after the head of 24 bytes and 16 for each key. The low
  // byte of the count is enough, as 4096 bytes have no room for 256 keys.
  const std::uint64_t child = root + 24 + 16 * std::to_integer<unsigned>(head[2]);
  // Written 8 bytes further on, over the number of the second child, it makes the node name the
  // same child twice.
  const std::string firstChild(reinterpret_cast<const char*>(&head[child - root]), 4);
  // Byte 100 of the first bitmap stands for the blocks 800 to 807, and 7F frees 807, which is in
  // the journal. Byte 500 of the second marks the eight blocks from 32,768 + 4,000 = 36,768 as
  // used.
  const struct {
    Edit damage;
    std::uint32_t reason;
  } cases[] = {{{65536 + 58, "3"}, ErrorCode::unsupportedFSVersion},
               {{root, "\x09"}, ErrorCode::corruptNode},
               {{child + 8, firstChild}, ErrorCode::corruptNode},
               {{bitmap + 100, "\x7F"}, ErrorCode::corruptBlockBitmap},
               {{32768 * blockSize + 500, "\xFF"}, ErrorCode::corruptBlockBitmap}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.damage.place);
    WorkDisk disk(size + 2 * first);
    disk.add(*sound, first);
    edit(disk, {{first + c.damage.place, c.damage.bytes}});
    // A write would end in another error, so getting the expected reason also proves that the
    // refusal comes before the first one.
    disk.faults = "write 1- fails";
    EXPECT_ENDS_WITH(disk.resize(first, 100 * MiB), c.reason);
    // Only the first case goes on to the move as sectors.
    if (&c != cases) continue;
    disk.faults = "";
    const std::string contents = disk.digest({first, size});
    EXPECT_DONE(disk.moveSectors(first, MiB));
    EXPECT_EQ(disk.digest({MiB, size}), contents);
  }
}

TEST(ReiserVolume, IsWholeWhereverAMoveApartFromItEnds) {
  WorkDisk disk(256 * MiB);
  const auto volume = filledVolume(true);
  disk.add(*volume, first);
  // The source ends at 168 MiB, so the new place shares nothing with it, and the old volume can
  // stay valid until the copy is complete.
  const Place source{first, size}, to{180 * MiB, 70 * MiB};
  const std::string before = disk.digest(source),
                    root = std::to_string((first + numberIn(*volume, "Root block") * blockSize) / 512);
  // Ignoring errors stays on for the rounds below. An unreadable root or a lost write has to end
  // the move even so.
  disk.ignoresErrors = disk.cancels = true;
  EXPECT_ENDS_WITH(disk.move(first, to), ErrorCode::canceled);
  disk.cancels = false;
  const std::pair<std::string, std::uint32_t> troubles[] = {
      {"read at " + root + "-" + root + " fails", ErrorCode::readFailed},
      {"write 4- fails", ErrorCode::writeFailed},
      {"write 8 gone", ErrorCode::writeFailed}};
  for (const auto& [faults, reason] : troubles) {
    disk.faults = faults;
    EXPECT_ENDS_WITH(disk.move(first, to), reason);
  }
  EXPECT_THAT(disk.partitions(), ElementsAre(source));
  EXPECT_EQ(disk.digest(source), before);
}

TEST(ReiserVolume, IsMarkedForACheckUntilItHasItsNewSize) {
  Volume volume(size);
  volume.put(*filledVolume(true), 0);
  const resizer::GenericPartitionInfo from = partitionOn(volume);
  // The volume shrinks from 160 to 100 MiB and then grows to 140. The last cut keeps all writes,
  // so the second round starts from the finished result of the first.
  for (const std::uint64_t newSize : {100 * MiB, 140 * MiB}) {
    volume.forgetWrites();
    resizer::GenericPartitionInfo to = from;
    to.size = newSize / 512;
    bool isChanged = false;
    ASSERT_DONE(resizer::CopyPartition(to, from, {.type = FSType::reiserFs}, isChanged));
    const std::size_t writes = volume.writes().size();
    for (const std::size_t cut : {std::size_t{0}, std::size_t{1}, writes / 2, writes - 1, writes}) {
      SCOPED_TRACE(cut);
      volume.cutAfter(cut);
      const bool isMarked = volume.run("debugreiserfs {} 2>/dev/null").find("corruptions exist") != std::string::npos;
      // The first write sets the mark and the last one takes it away. With none of them the old
      // volume is valid, and with all of them the new one.
      EXPECT_EQ(isMarked, cut != 0 && cut != writes);
    }
  }
}

TEST(ReiserVolume, ShowsWhatItsJournalHoldsAndNamesItsBlocksToABackup) {
  const auto open = filledVolume(false), replayed = filledVolume(true);
  resizer::GenericPartitionInfo found;
  const auto processor = resizer::RecogniseFileSystem(partitionOn(*open), found);
  NumberArray logged;
  processor->GetRemappedBlocks(logged);
  EXPECT_GT(logged.size(), 1u);
  const auto view = processor->CreateRemapDisk();
  resizer::Bitmap used;
  processor->GetBitmap(used);

  const Volume copy(size);
  // Only marked blocks are read, and through the view, so that logged ones come as the journal has
  // them. On the empty volume they must give the same files as a replay, and a block missing from
  // the bitmap would be missing here.
  copyMarkedBlocks(*view, used, blockSize, copy);
  EXPECT_EQ(filesOf(copy), filesOf(*replayed));
  EXPECT_EQ(complaintsAboutTree(copy), "");
  // A replayed journal has nothing to lay over the disk, so there is no view, and callers have to
  // expect null.
  EXPECT_EQ(resizer::RecogniseFileSystem(partitionOn(*replayed), found)->CreateRemapDisk(), nullptr);

  resizer::GenericPartitionInfo counted = partitionOn(*open);
  ASSERT_DONE(resizer::CheckPartition(counted));
  // Blocks count as free exactly where the bitmap for a backup has no bit, so both must come from
  // the same state of the journal.
  EXPECT_EQ(counted.freeBlocks, used.size() - used.CountSet());
  EXPECT_THAT(std::span(counted.processorValues).subspan(5, 6), ElementsAre(1, 1, 0, 0, 0, 1)) << "links, and a FIFO";
}

}  // namespace
