// What the ext processor tells a backup, and what it makes of the copy.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "resizer/analysis.h"
#include "resizer/ext/backup/used_bitmap_builder.h"
#include "resizer/ext/ext_processor.h"
#include "resizer/framework/filter_callback.h"
#include "resizing/ext_volumes.h"
#include "resizing/marked_blocks.h"
#include "resizing/work_disk.h"
#include "support/temporary_folder.h"

namespace {

using namespace resizer;

// The filled volumes are formatted with -b 1024, and this must match them, since one bit of a
// bitmap stands for one block.
constexpr std::uint64_t size = 20 * MiB, blockSize = 1024;

std::unique_ptr<FSProcessor> processorOf(Fdisk::SimpleDisk& volume) {
  GenericPartitionInfo found;
  return RecogniseFileSystem(partitionOn(volume), found);
}

// Takes the first number of the answer: the inode for imap, the block for bmap. An answer without
// a number makes stoull throw.
std::uint64_t ask(const Volume& volume, const std::string& request) {
  return std::stoull(volume.run("debugfs -R '" + request + "' {} 2>/dev/null | grep -oE '[0-9]+' | head -1"));
}

/// Over garbage: nothing may count on what wasn't copied.
std::unique_ptr<Volume> restore(Volume& source, const Bitmap& blocks) {
  auto copy = std::make_unique<Volume>(size);
  copy->run("yes | head -c " + std::to_string(size) + " >{}");
  copyMarkedBlocks(source, blocks, blockSize, *copy);
  return copy;
}

// Lets each test give its decisions as a lambda. It must be set before a filter is built, as
// calling an empty std::function throws.
struct Choice : FilterCallback {
  std::function<FilterDecision(BackupFileInfo&, const std::string& path)> choose;
  FilterDecision decide(BackupFileInfo& file) override { return choose(file, Common::toUtf8(file.fullPath())); }
};

class ExtBackups : public testing::TestWithParam<const char*> {};
// The first kind has 3 groups of 8192 blocks, the second 40 groups of 512, with its descriptors
// spread by meta_bg.
INSTANTIATE_TEST_SUITE_P(, ExtBackups,
                         testing::Values("-t ext3 -b 1024",
                                         "-t ext4 -b 1024 -g 512 -O uninit_bg,meta_bg,^resize_inode"));

TEST_P(ExtBackups, OfTheUsedBlocksBecomeTheVolumeAgain) {
  const auto volume = filledExt(GetParam(), size);
  Bitmap used;
  processorOf(*volume)->GetBitmapForCopy(used);
  // The copy needs fewer blocks than the volume counts as used; a spare superblock, for one, can
  // stay behind.
  EXPECT_LT(used.CountSet(), size / blockSize - std::stoull(fieldOfExt(*volume, "Free blocks")));
  const auto copy = restore(*volume, used);
  // This is called even though no filter was set, and the copy is judged only afterwards.
  processorOf(*copy)->ApplyFileFilter();
  expectSoundExt(*copy, filesOfExt(*volume));
}

TEST_P(ExtBackups, WithAFilterHaveOnlyTheChosenFiles) {
  const auto volume = filledExt(GetParam(), size);
  // The command ln of debugfs leaves the link count alone, so it is set by hand. The uid 70000
  // doesn't fit into 16 bits and needs both of its halves in the inode.
  debugfs(*volume, "mkdir late/empty\nmkdir many/inner\nln <" + std::to_string(ask(*volume, "imap late/last")) +
                       "> many/inner/second\nsif late/last links_count 2\nsif device uid 70000\nsif device mtime @9\n");
  Choice choice;
  choice.choose = [](BackupFileInfo& file, const std::string& path) {
    EXPECT_EQ(file.cookie(), 77u);
    // The name decides, not the inode: /hard is a link to the same file and isn't hidden.
    EXPECT_EQ(file.isHidden(), path == "/deep/down/.hidden");
    if (path == "/device") {
      // The major number 300 is too large for the old 8 bits, and the 9 seconds come back as 9000
      // thousandths.
      EXPECT_EQ(std::tuple(file.type(), file.deviceMajor(), file.deviceMinor(), file.uid(), file.modificationTime()),
                std::tuple(EntryKind::characterDevice, 300u, 7u, 70'000u, 9000u));
    }
    // To keep a directory is not to keep what is in it: /many must come out empty, as the removals
    // below show. The directory late/empty goes because nothing in it is kept.
    if (path == "/many") return FilterDecision::keep;
    if (file.type() == EntryKind::directory) return FilterDecision::keepIfNotEmpty;
    // The size is the one the inode names, so sparse is left out for its 70 MiB though it has
    // hardly any blocks.
    return file.size() > 4 * MiB || path == "/pieces" ? FilterDecision::leaveOut : FilterDecision::keep;
  };
  const auto source = processorOf(*volume);
  // The filter is built first, then taken, and the bitmap asked for last, so that it lacks the
  // blocks of what was left out.
  source->BuildFileFilter(choice, 77, false);
  Bitmap kept, used;
  source->TakeFileFilter(kept);
  source->GetBitmap(used);
  EXPECT_LT(used.CountSet(), 3000u);

  // The first way back: the chosen blocks are restored, and the filter then removes the entries of
  // files whose blocks were not copied.
  const auto restored = restore(*volume, used);
  const auto applier = processorOf(*restored);
  applier->SetFileFilter(kept);
  applier->ApplyFileFilter();

  // The second way: a filtered source is written straight to a volume a fifth as large. The filter
  // has to be set before the source is read, and the destination placed and calculated before it
  // is written.
  Volume copied(4 * MiB);
  const auto filtered = processorOf(*volume), destination = CreateProcessor(source->GetType());
  filtered->SetFileFilter(kept);
  filtered->ReadControlStructures(CheckLevel::Full, nullptr);
  destination->SetPlacement(partitionOn(copied));
  destination->CalculateParameters({}, filtered.get());
  destination->Resize(*filtered);

  // The same choice made by debugfs on the original gives the expected files. It comes last
  // because both ways read that volume, and empties the directories before it removes them.
  std::string removals = "rm large\nrm sparse\nrm pieces\nrmdir late/empty\nrm many/inner/second\nrmdir many/inner\n";
  for (int i = 0; i < 150; ++i) removals += "rm \"many/a rather long name " + std::to_string(i) + "\"\n";
  debugfs(*volume, removals);
  expectSoundExt(*restored, filesOfExt(*volume));
  expectSoundExt(copied, filesOfExt(*volume));
}

TEST(ExtBackup, EndsWhenItsCallerGivesNoAnswer) {
  Volume volume(mke2fs + "-d /etc/apt", 4 * MiB, 512);
  Choice choice;
  // The decision 7 must end the build with Canceled instead of being taken for a choice.
  choice.choose = [](BackupFileInfo&, const std::string&) { return FilterDecision{7}; };
  EXPECT_THROW(processorOf(volume)->BuildFileFilter(choice, 0, false), Canceled);
}

TEST(ExtBackup, KnowsUnchangedFilesByTheirInodesAndNamesTheMetadata) {
  const auto volume = filledExt("-t ext4 -b 1024", size);
  Choice all;
  all.choose = [](BackupFileInfo&, const std::string&) { return FilterDecision::keepAll; };
  Bitmap files, unchanged, metadata;
  std::vector<std::byte> digests;
  // Without digests from an earlier backup there is nothing to compare, so unchanged stays empty.
  processorOf(*volume)->GetIncremetalHash(files, digests, unchanged);
  EXPECT_EQ(unchanged.size(), 0u);
  EXPECT_EQ(digests.size(), 16 * files.CountSet());
  // Bits of files are inode numbers less 1. The target of short fits into its inode, so it has no
  // blocks to hash.
  EXPECT_FALSE(files.test(ask(*volume, "imap short") - 1));

  const auto blockOf = [&](const std::string& file, int block = 0) {
    return ask(*volume, "bmap " + file + " " + std::to_string(block));
  };
  const TemporaryFolder folder;
  volume->run("dd status=none if={} bs=1024 count=1 skip=" + std::to_string(blockOf("late")) +
              " of=" + folder / "block");
  // Reading a file changes its atime, which must not count, while a new mtime or a lost block
  // must. The journal gets a directory block with the contents it has already, so a replay is due
  // but alters nothing.
  debugfs(*volume, "sif large atime @5\nsif late/last mtime @5\npunch pieces 700 700\njo\njw -b " +
                       std::to_string(blockOf("late")) + " " + folder / "block" + "\njc\n");
  const auto second = processorOf(*volume);
  second->BuildFileFilter(all, 0, true);
  // The files and digests of the first pass go in again here, and unchanged is counted in blocks,
  // not inodes.
  second->GetIncremetalHash(files, digests, unchanged);
  EXPECT_TRUE(unchanged.test(blockOf("large")) && unchanged.test(blockOf("many")));
  EXPECT_FALSE(unchanged.test(blockOf("late/last")) || unchanged.test(blockOf("pieces")));

  second->GetMetadataBitmap(metadata);
  // These are the superblock, the descriptors, a directory, the target of a link too long for its
  // inode, and the journal's first three blocks, which the transaction uses. Its block 100 is not
  // in use.
  for (const std::uint64_t block : {std::uint64_t{1}, std::uint64_t{2}, blockOf("many"), blockOf("long"),
                                    blockOf("<8>"), blockOf("<8>", 1), blockOf("<8>", 2)}) {
    EXPECT_TRUE(metadata.test(block)) << block;
  }
  EXPECT_FALSE(metadata.test(blockOf("large")) || metadata.test(blockOf("<8>", 100)));
  // A processor gives this bitmap once.
  EXPECT_THROW(second->GetMetadataBitmap(metadata), Common::Error);
}

TEST(ExtBackup, TakesTheBitmapOfADriveThatHasOneAndLeavesOutWhatWasOnlyReserved) {
  struct Builder : Volume, Ext::UsedBitmapBuilder {
    using Volume::Volume;
    bool CanBuildUsedBitmap() const override { return true; }
    Common::Error BuildUsedBitmap(const Request& request) override {
      // Claims all blocks from firstUsed on, free ones included.
      SetBits(request.bits, firstUsed, request.blockCount);
      return {};
    }
    std::uint64_t firstUsed = 0;
  } drive(mke2fs + "-t ext4 -b 1024", size, 512);
  debugfs(drive, "write /dev/null reserved\nfallocate reserved 0 19\n");
  const std::uint64_t inode = ask(drive, "imap reserved"), block = ask(drive, "bmap reserved 0");
  const auto processor = processorOf(drive);
  // The option carries the address of the inode number and a count of 1, so the variable has to
  // outlive its use.
  processor->SetOptionPair(reinterpret_cast<std::uint64_t>(&inode), 1);
  Bitmap used;
  processor->GetBitmapForCopy(used);
  // The range has 22 blocks: the 20 reserved ones, which are left out, and a neighbour on either
  // side, which are not.
  EXPECT_EQ(used.CountSet(block - 1, block + 21), 2u);
  EXPECT_FALSE(used.test(8193)) << "the spare superblock";

  const auto& groups = static_cast<ExtProcessor&>(*processor).groups();
  const BlockRunList map = groups.GetFlexGroupMap(0);
  // The map of the 3 groups has their 2 bitmaps each first, 6 blocks, and then the inode tables.
  // Behind two tables begins that of group 2.
  EXPECT_EQ(map.find(2 * 3 + 2 * groups.layout().inodeTableBlocks)->physical, groups.GetInodeTableBlock(2));
  // Now blocks 0 to 4 count as free, among them the superblock in block 1, which can't be true.
  drive.firstUsed = 5;
  EXPECT_THROW(processor->GetBitmapForCopy(used), CorruptBlockBitmap);
}

}  // namespace
