// What volumes say of the files at their sectors, judged by other makers' tools.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "analysis.h"
#include "resizer/file_finder.h"
#include "resizer/foreign/foreign_notes.h"
#include "support/memory_disk.h"
#include "support/temporary_folder.h"

namespace {

constexpr std::uint64_t mebibyte = 1 << 20;

TEST(ExtFiles, AreFoundByAnyOfTheirSectors) {
  const TemporaryFolder folder;
  // Most are in more pieces than an inode has room for.
  runTool("cd " + folder.path() +
          "; mkdir deep; mkdir deep/er; pieces() { for i in 0 2 4 6 8 10; do "
          "yes $1 | dd of=$1 bs=1M seek=$i count=1 iflag=fullblock conv=notrunc; done; truncate -s 20M $1; }; "
          "pieces deep/er/disk; printf '\\125\\252' | dd of=deep/er/disk bs=1 seek=510 conv=notrunc; pieces film; "
          "yes | head -c 3M > deep/swap 2>&1");
  // The pieces lie at even MiB from 0 to 10, with holes between them. Only disk carries the bytes
  // 55 AA at the end of its first sector, so that it looks like the image of a disk. A found size
  // of 0 stands for a place where no file is reported.
  const struct {
    std::string file;
    std::uint64_t offset, foundSize;
    bool isInDiskImage;
  } cases[] = {{"deep/er/disk", 6 * mebibyte, 20 * mebibyte, true},
               {"deep/er/disk", 0, 20 * mebibyte, false},
               {"film", 0, 20 * mebibyte, false},
               {"film", 8 * mebibyte, 0, false},  // that holds no volume
               {"deep/swap", 0, 3 * mebibyte, false}};
  // These variants cover both extents and the older block maps, as well as several ways to lay out
  // the block groups.
  for (const std::string options :
       {"-t ext4 -b 4096", "-t ext4 -b 1024 -O meta_bg,^resize_inode,64bit", "-t ext4 -b 4096 -O bigalloc -C 65536",
        "-t ext4 -b 1024 -O ^metadata_csum,^uninit_bg", "-t ext3 -b 1024", "-t ext2 -b 4096"}) {
    SCOPED_TRACE(options);
    // mke2fs copies the folder in itself, so the test needs no mount.
    Volume volume("mke2fs -q -d " + folder.path() + " " + options, 300 * mebibyte, 512);
    resizer::GenericPartitionInfo partition = partitionOn(volume);
    ASSERT_TRUE(resizer::ProbePartition(partition).ok());
    resizer::FileFinder files(partition);
    const std::uint64_t blockSize = partition.sectorsPerBlock * 512;
    for (const auto& given : cases) {
      SCOPED_TRACE(given.file + " " + std::to_string(given.offset));
      // bmap wants a block of the file: 6 MiB is block 1536 with 4,096 bytes each and 6144 with
      // 1,024.
      const std::string block = std::to_string(given.offset / blockSize);
      const std::uint64_t place =
          std::stoull(volume.run("debugfs -R 'bmap /" + given.file + " " + block + "' {} 2>/dev/null"));
      const auto found = files.findAt(place * partition.sectorsPerBlock);
      ASSERT_TRUE(found);
      EXPECT_EQ(found->fileSize, given.foundSize);
      EXPECT_EQ(found->isInDiskImage, given.isInDiskImage);
      EXPECT_EQ(found->offset, given.foundSize != 0 ? given.offset : 0);
    }
    // Both the last block and one far behind the files are free. There the finder has to answer
    // with a size of 0, and an empty answer would throw here.
    for (const std::uint64_t free : {partition.fileSystemSize - partition.sectorsPerBlock, 200 * mebibyte / 512}) {
      EXPECT_EQ(files.findAt(free).value().fileSize, 0u);
    }
  }
}

TEST(OtherFiles, MayLieWhereAnythingIsInUse) {
  const std::string mcopy = "yes | head -c 3M | mcopy -i {} - ::file";
  const struct {
    std::string format;
    std::uint64_t size;
    std::string fill;  // with a file, where a tool can
  } volumes[] = {{"mkfs.fat -F 12 -s 8", 12, mcopy},
                 {"mkfs.fat -F 16 -s 4", 12, mcopy},
                 {"mkntfs -q -Q -F", 12, "v={}; yes | head -c 3M > $v.f; ntfscp -q $v $v.f f; rm $v.f"},
                 {"mkfs.exfat", 12, ""},
                 {"mkreiserfs -q -f -f", 40, ""}};
  for (const auto& [format, size, fill] : volumes) {
    SCOPED_TRACE(format);
    Volume volume(format, size * mebibyte, 512);
    if (!fill.empty()) volume.run(fill);
    resizer::GenericPartitionInfo partition = partitionOn(volume);
    ASSERT_TRUE(resizer::ProbePartition(partition).ok());
    resizer::FileFinder files(partition);
    unsigned freeClusters = 0, usedClusters = 0;
    // Every 97th cluster is tried, counted back from the end of the file system. The number is
    // unsigned, and the condition stops the loop before the subtraction could pass zero.
    for (std::uint64_t i = partition.blockCount; i > 97; i -= 97) {
      const std::uint64_t sector = partition.fileSystemSize - i * partition.sectorsPerBlock;
      const auto file = files.findAt(sector);
      // The files consist of lines with a single y, two bytes each, so each of their clusters
      // begins with that letter.
      const bool hasContent = volume.sector(sector)[0] == std::byte{'y'};
      // An answer with a value means that no file lies there, which would be wrong for a sector
      // with the file's content. In use, the finder has to answer with nothing.
      EXPECT_FALSE(file && hasContent) << sector;
      ++(file ? freeClusters : usedClusters);
    }
    // A finder that gave the same answer everywhere would pass the check above in many cases, so
    // both answers have to occur.
    EXPECT_TRUE(freeClusters != 0 && usedClusters != 0);
  }
}

/// Each find of a search asks about all that came before it.
TEST(XfsWithoutItsStart, ReadsOnceWhatItHasAtAPlace) {
  // mkfs.xfs refuses volumes this small unless these three variables are set.
  const Volume volume("TEST_DIR=1 TEST_DEV=1 QA_CHECK_FS=1 mkfs.xfs -q -f", 100 * mebibyte, 512);
  MemoryDisk disk(volume.sectors());
  std::ifstream(volume.path()).read(reinterpret_cast<char*>(disk.bytes().data()), 100 * mebibyte);
  // This erases the first superblock, so the volume can only be known by what stands further in.
  std::fill_n(disk.bytes().begin(), 4096, std::byte{0});
  resizer::ForeignNotes notes;
  notes.examineWholeDisk(disk, false);
  ASSERT_EQ(notes.formerVolumes.size(), 1u);
  // Gives the number of reads that one query costs. The order of the two calls below matters: the
  // first has to read, the second has to live on what the first left.
  const auto countReads = [&] {
    const std::uint64_t before = disk.reads;
    EXPECT_TRUE(notes.formerVolumes[0].findFileAt(20 * mebibyte / 512));
    return disk.reads - before;
  };
  EXPECT_GT(countReads(), 0u);
  EXPECT_EQ(countReads(), 0u);
}

/// The start is lost, and the files' records of an NTFS begin at 3 GiB.
class LargeDisk : public Fdisk::SimpleDisk {
 public:
  // About 500 GB, for which no memory is needed since io makes up the content.
  LargeDisk() {
    sectorSize_ = 512;
    lastSector_ = 976773167;
  }
  Common::Error io(IoOp, std::uint64_t first, void* buffer, std::uint64_t count) override {
    sectorsRead += count;
    std::memset(buffer, 0, count * 512);
    // The limit of 6 << 20 sectors of 512 bytes is 3 GiB. From there on each sector begins like a
    // file record, and before it there are only zeros.
    for (std::uint64_t i = 0; i < count && first + i >= 6 << 20; ++i) {
      std::memcpy(static_cast<std::byte*>(buffer) + i * 512, "FILE0", 5);
    }
    return {};
  }

  std::uint64_t sectorsRead = 0;
};

/// Where the folders of a FAT32 of the whole disk would begin, there may be anything.
TEST(LargeDisksWithoutTheirStart, AreNotReadUpToTheirFiles) {
  LargeDisk disk;
  resizer::ForeignNotes().examineWholeDisk(disk, false);
  // The bound is 512 MiB in sectors, a sixth of the way to the first record, so a search that read
  // everything up to there would fail.
  EXPECT_LT(disk.sectorsRead, 1 << 20);
}

}  // namespace
