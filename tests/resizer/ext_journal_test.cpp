// The view of an ext volume whose journal waits, judged by what e2fsck makes of the same volume.
#include <gtest/gtest.h>

#include "analysis.h"
#include "fdisk/buffer.h"
#include "resizer/ext/ext_processor.h"
#include "support/temporary_folder.h"

namespace {

using namespace resizer;

// The volume has 16,384 blocks of two sectors each. The start is where the first test puts it on a
// larger disk, so that an offset left out somewhere shows.
constexpr std::uint64_t volumeSize = 16 << 20, blockSize = 1024, start = 64;

/// debugfs logs the blocks that the script names, from DATA. Its second block begins like one of the journal's own.
void log(const Volume& volume, const std::string& script) {
  const TemporaryFolder folder;
  std::string data;
  for (int i = 0; i < 300; ++i) data += std::string(blockSize, static_cast<char>('a' + i % 26));
  // These are the four bytes with which the journal's own blocks begin. A data block that starts
  // with them is logged with zeros in their place and a flag, and a replay has to put them back.
  data.replace(blockSize, 4, "\xC0\x3B\x39\x98");
  folder.put("DATA", data);
  folder.put("script", script);
  volume.run("cd " + folder.path() + " && debugfs -w -f script");
}

std::string read(Fdisk::SimpleDisk& disk, std::uint64_t sector, std::uint64_t count) {
  std::string bytes(count * 512, '\0');
  EXPECT_EQ(disk.io(IoOp::Read, sector, bytes.data(), count).code(), 0u);
  return bytes;
}

/// Blocks 12,000 to 13,000, which no file has.
std::string loggedArea(Fdisk::SimpleDisk& disk, std::uint64_t from) { return read(disk, from + 24000, 2000); }

std::uint64_t placeInJournal(const Volume& volume, int block) {
  // Inode 8 is the journal. bmap turns a block of that file into a block of the volume, and the
  // product is a byte offset for edit. The version line of debugfs goes to the error output and is
  // dropped, as stoull couldn't read it.
  return blockSize * std::stoull(volume.run("debugfs -R 'bmap <8> " + std::to_string(block) + "' {} 2>/dev/null"));
}

TEST(ExtJournal, ShowsAndWritesWhatE2fsckReplays) {
  const std::pair<const char*, const char*> cases[] = {
      {"mkfs.ext3", "jo"},
      {"mkfs.ext4 -O ^metadata_csum,64bit", "jo"},
      {"mkfs.ext4 -O metadata_csum,64bit", "jo -c -v 2"},
      {"mkfs.ext4 -O metadata_csum,metadata_csum_seed,64bit", "jo -c -v 3"},
  };
  for (const auto& [mkfs, open] : cases) {
    SCOPED_TRACE(std::string(mkfs) + ", " + open);
    Volume volume(std::string(mkfs) + " -q -b 1024", volumeSize, 512);
    // Later transactions win: 12005 ends with the first block of DATA. Block 12007 is revoked and
    // keeps its old content, whereas 12008 is logged again after its revocation and counts. The
    // write to 12600 gets no commit, so it must not be replayed.
    log(volume, std::string(open) + "\njw -b 12000-12299 DATA\njw -b 12005,12500 DATA\njw -r 12007,12008\n" +
                    "jw -b 12008 DATA\njw -b 12600 -c DATA\njc\n");
    DiskImage disk(volume.sectors() + start);
    disk.put(volume, start);
    // From here on the list of writes holds only what the view does.
    disk.forgetWrites();
    const std::string before = loggedArea(volume, 0);
    volume.run("e2fsck -y -E journal_only");
    const std::string replayed = loggedArea(volume, 0);
    // If the replay had changed nothing, the comparisons below would prove nothing.
    ASSERT_TRUE(replayed != before);

    std::unique_ptr<BlockRemapDisk> view;
    ASSERT_EQ(GetRemapDisk(partitionOn(disk, start), view).code(), 0u);
    EXPECT_TRUE(loggedArea(*view, start) == replayed);
    EXPECT_EQ(read(*view, start + 24002, 1), replayed.substr(1024, 512)) << "half of an escaped block";
    // Block 12001 begins at sector 24002. These two sectors are its second half and the first half
    // of 12002, so one read has to be put together from two logged blocks.
    EXPECT_EQ(read(*view, start + 24003, 2), replayed.substr(1536, 1024));
    EXPECT_EQ(view->io(IoOp::Write, start, std::string(512, 'x').data(), 1).code(), ErrorCode::internal);
    EXPECT_TRUE(disk.writes().empty());

    ASSERT_EQ(view->Apply().code(), 0u);
    EXPECT_TRUE(loggedArea(disk, start) == replayed);
    const std::string applied = "'" + disk.path() + "?offset=" + std::to_string(start * 512) + "'";
    // The count leaves out the lines for the passes and the version. One line remains for a sound
    // volume, the summary, and a complaint would raise the number.
    EXPECT_EQ(runTool("e2fsck -fn " + applied + " 2>&1 | grep -vc '^Pass\\|^e2fsck'"), "1\n");
    const std::string state = runTool("dumpe2fs -h " + applied + " 2>&1 | tr -s ' '");
    EXPECT_EQ(state.find("needs_recovery"), std::string::npos);
    EXPECT_NE(state.find("Journal start: 0"), std::string::npos);

    // Leaving out the last write gives the state after a power cut at that moment, which e2fsck
    // must still accept.
    disk.cutAfter(disk.writes().size() - 1);  // between the two sectors of the superblock
    EXPECT_NO_THROW(runTool("e2fsck -fn " + applied));
  }
}

TEST(ExtJournal, TheProcessorReadsThroughIt) {
  Volume volume("mkfs.ext3 -q -b 1024", volumeSize, 512);
  log(volume, "jo\njw -b 12003,12001,12000 DATA\njw -r 12000\njc\n");
  GenericPartitionInfo found;
  const auto processor = RecogniseFileSystem(partitionOn(volume), found);
  NumberArray logged;
  processor->GetRemappedBlocks(logged);
  // Block 12000 was logged but then revoked, so two blocks are left, in rising order and not in
  // that of the log.
  ASSERT_EQ(logged.size(), 2u);
  EXPECT_EQ(std::pair(logged.Get(0), logged.Get(1)), std::pair(12001ul, 12003ul));

  // The list is out of order and mixes logged blocks with others. The answer has to follow it:
  // 12003 holds the first block of DATA, 12001 the escaped second, and the other two are still
  // empty.
  const std::uint64_t blocks[] = {12003, 12000, 12001, 12002};
  Fdisk::AlignedBuffer buffer(4 * blockSize);
  static_cast<ExtProcessor&>(*processor).ReadBlockList(blocks, buffer.data());
  const std::string zeros(blockSize, '\0');
  EXPECT_TRUE(std::string(reinterpret_cast<char*>(buffer.data()), 4 * blockSize) ==
              std::string(blockSize, 'a') + zeros + "\xC0\x3B\x39\x98" + std::string(blockSize - 4, 'b') + zeros);
}

TEST(ExtJournal, RefusesWhatItCannotTrust) {
  struct Case {
    const char* what;
    const char* options;
    int block;  // of the journal: superblock; descriptor, data, commit; descriptor, data, commit
    Edit change;
    std::uint32_t error;
  };
  // The length is given because the text begins with zero bytes, at which it would otherwise end.
  // The journal's numbers are big-endian, so this is the feature bit 4.
  const std::string asynchronous("\0\0\0\4", 4);
  const Case cases[] = {
      {"logged block damaged", "metadata_csum", 2, {9, "!"}, ErrorCode::unfinishedTransactions},
      {"descriptor damaged", "metadata_csum", 1, {500, "!"}, ErrorCode::unfinishedTransactions},
      {"commit damaged", "metadata_csum", 3, {500, "!"}, ErrorCode::unfinishedTransactions},
      {"transaction's sum wrong", "^metadata_csum", 5, {9, "!"}, ErrorCode::unfinishedTransactions},
      {"unknown feature", "^metadata_csum", 0, {40, "\x01"}, ErrorCode::unfinishedTransactions},
      {"longer than its inode", "^metadata_csum", 0, {16, "\x01"}, ErrorCode::unfinishedTransactions},
  };
  for (const Case& each : cases) {
    Volume volume("mkfs.ext4 -q -b 1024 -O ^64bit," + std::string(each.options), volumeSize, 512);
    // This makes two transactions of three blocks each, in the journal's blocks 1 to 3 and 4 to 6.
    // The damage to block 5 therefore hits the data of the last one.
    log(volume, "jo -c\njw -b 12000 DATA\njw -b 12001 DATA\njc\n");
    edit(volume, {{placeInJournal(volume, each.block) + each.change.place, each.change.bytes}});
    std::unique_ptr<BlockRemapDisk> view;
    EXPECT_EQ(GetRemapDisk(partitionOn(volume), view).code(), each.error) << each.what;
    if (each.block != 5) continue;

    // With asynchronous commits the last transaction may be torn, and only that.
    edit(volume, {{placeInJournal(volume, 0) + 40, asynchronous}});
    ASSERT_EQ(GetRemapDisk(partitionOn(volume), view).code(), 0u);
    EXPECT_EQ(read(*view, 24000, 4), std::string(1024, 'a') + std::string(1024, '\0'));
    // Now the first transaction is damaged as well. A whole one follows its place in the log, so
    // it can't pass for a torn end and the journal is refused.
    edit(volume, {{placeInJournal(volume, 2), "!"}});
    EXPECT_EQ(GetRemapDisk(partitionOn(volume), view).code(), ErrorCode::unfinishedTransactions);
  }
}

TEST(ExtJournal, NeverLeavesItsVolumeNorGoesRoundForEver) {
  Volume volume("mkfs.ext3 -q -b 1024", volumeSize, 512);
  log(volume, "jo\njw -b 12000 DATA\njc\n");
  const std::uint64_t descriptor = placeInJournal(volume, 1);
  // Behind the header of 12 bytes, this is the highest byte of the first block number. It turns
  // 12000 into 16,789,216, far beyond the volume's 16,384 blocks.
  edit(volume, {{descriptor + 12, "\x01"}});
  std::unique_ptr<BlockRemapDisk> view;
  EXPECT_EQ(GetRemapDisk(partitionOn(volume), view).code(), ErrorCode::unfinishedTransactions);

  // A ring of two blocks: the descriptor and its data.
  edit(volume, {{placeInJournal(volume, 0) + 16, std::string("\0\0\0\3", 4)}});
  // With a length of three, the commit in block 3 lies outside the journal. The walk comes back to
  // the descriptor and has to end there, and without a commit its bad block number does no harm.
  EXPECT_EQ(GetRemapDisk(partitionOn(volume), view).code(), 0u);
}

}  // namespace
