/*
 * Writes volumes made by real tools onto disks, together with noise, journal copies, bad or erased
 * sectors, and compares the starts that the search finds with those where the volumes were put.
 * One helper writes the volumes and returns their starts in the order given, another repeats the
 * search from behind each find until nothing is left. The two lists are compared as they are, so
 * volumes have to be listed by rising start and must not overlap.
 */
#include "resizer/candidates.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "analysis.h"
#include "support/memory_disk.h"

namespace {

constexpr std::uint64_t MiB = 1 << 20;

// The search goes on one sector behind each find and not behind the volume's end, so a false
// candidate within a volume would show up in the list. One state serves all the calls.
std::vector<std::uint64_t> candidatesOn(Fdisk::SimpleDisk& disk, std::uint64_t first = 0) {
  std::vector<std::uint64_t> found;
  resizer::SearchState search;
  while (const auto next = resizer::nextCandidate(disk, first, disk.lastSector(), search)) {
    found.push_back(*next);
    first = *next + 1;
  }
  return found;
}

struct Placed {
  std::string command;
  std::uint64_t bytes;
  std::uint64_t start;  // in sectors
};

/// Puts volumes onto a disk and answers their starts.
std::vector<std::uint64_t> place(Fdisk::SimpleDisk& disk, const std::vector<Placed>& volumes) {
  std::vector<std::uint64_t> starts;
  for (const Placed& each : volumes) {
    // The volume gets the sector size of the disk, because its count of sectors is used for both
    // the read and the write below.
    Volume volume = makeVolume(each.command, each.bytes, disk.sectorSize());
    std::vector<std::byte> bytes(each.bytes);
    // A fatal assertion can't be used in a function that returns a value, so a failure here is
    // noted and the placing goes on.
    EXPECT_TRUE(volume.io(IoOp::Read, 0, bytes.data(), volume.sectors()).ok());
    EXPECT_TRUE(disk.io(IoOp::Write, each.start, bytes.data(), volume.sectors()).ok());
    starts.push_back(each.start);
  }
  return starts;
}

/// Programs, libraries and compressed pages of this computer, each from a multiple of 4 KiB on, as file systems lay
/// them.
std::size_t fillWithFiles(std::vector<std::byte>& bytes) {
  std::size_t filled = 0;
  for (const char* folder : {"/usr/share/man", "/usr/bin", "/usr/lib"}) {
    const auto options = std::filesystem::directory_options::skip_permission_denied;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, options)) {
      // This limit and the next keep the reads within the buffer: with 128 MiB, a file starts at
      // 64 MiB at the latest and has at most 32 MiB, so it ends by 96 MiB.
      if (filled > bytes.size() / 2) return filled;
      // Links are sorted out first, because is_regular_file follows them and would accept their
      // targets.
      if (entry.is_symlink() || !entry.is_regular_file() || entry.file_size() > bytes.size() / 4) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      file.read(reinterpret_cast<char*>(bytes.data() + filled), static_cast<std::streamsize>(entry.file_size()));
      // Rounds up to whole blocks of 4,096 bytes: a file of 5,000 bytes takes 8,192, one of 4,096
      // just itself.
      filled += (entry.file_size() + 4095) / 4096 * 4096;
    }
  }
  return filled;
}

TEST(Candidates, AreTheVolumesAndNothingInOrBetweenThem) {
  MemoryDisk disk(128 * MiB / 512);
  // The fixed seed gives the same noise in each run, though the files before it depend on the
  // computer.
  std::mt19937_64 random(1);
  const std::size_t filled = fillWithFiles(disk.bytes());
  for (std::size_t i = filled; i < disk.bytes().size(); i += 8) {
    const std::uint64_t word = random();
    std::memcpy(disk.bytes().data() + i, &word, sizeof word);
  }

  const auto starts = place(disk, {{"mkfs.ext4 -q", 9 * MiB, 63},
                                   {"mkfs.ext2 -q -b 1024", 5 * MiB, 20000},
                                   {"mkreiserfs -q -f -f -s 513", 12 * MiB, 40961},
                                   {"mkswap", 5 * MiB, 70000},
                                   {"mkfs.exfat", 8 * MiB, 90112},
                                   {"mkfs.ext3 -q -b 4096", 10 * MiB, 150000},
                                   {"mkfs.exfat", 8 * MiB, 180000},
                                   {"mkfs.fat -F 12", 2 * MiB, 197000},
                                   {"mkfs.fat -F 16", 9 * MiB, 202000},
                                   {"mkntfs -F -Q", 4 * MiB, 221001},
                                   {"mkfs.fat -F 32 -s 1 -h 63", 8 * MiB, 230000}});
  EXPECT_EQ(candidatesOn(disk), starts);
  // Both ends of the range belong to it. The last of these three ranges begins one sector behind
  // the start of the ext2 volume and ends one before the ReiserFS at 40961, so the copies of the
  // superblock within ext2 must not count.
  EXPECT_EQ(resizer::nextCandidate(disk, 20000, 20000), 20000u);
  EXPECT_EQ(resizer::nextCandidate(disk, 19999, 19999), std::nullopt);
  EXPECT_EQ(resizer::nextCandidate(disk, 20001, 40960), std::nullopt);
}

/// Blocks of a volume, to be written elsewhere.
std::string blocks(Volume& volume, std::uint64_t first, std::uint64_t size) {
  // The place is counted in sectors but the size in bytes, which must be a multiple of the sector
  // size.
  std::string bytes(size, '\0');
  EXPECT_TRUE(volume.io(IoOp::Read, first, bytes.data(), size / volume.sectorSize()).ok());
  return bytes;
}

TEST(Candidates, SuperblocksInAJournalAreNone) {
  for (const std::uint64_t blockSize : {1024, 4096}) {
    Volume volume(200 * MiB);  // with room behind the file system, in which a copy of it would fit
    volume.run("mkfs.ext4 -q -b " + std::to_string(blockSize) + " {} 64M");
    // The superblock lies at byte 1024, which is block 1 with blocks of 1,024 bytes but within
    // block 0 with blocks of 4,096.
    const std::uint64_t home = 1024 / blockSize;
    Volume content(2 * blockSize);
    // The journal write takes one block of this content for each block number it is given: the
    // empty first one goes to block 9, the copy of the superblock to its home.
    edit(content, {{blockSize, blocks(volume, home * blockSize / 512, blockSize)}});
    volume.run("printf 'jo\\njw -b 9," + std::to_string(home) + " " + content.path() +
               "\\njc\\n' | debugfs -w -f - {}");
    EXPECT_EQ(candidatesOn(volume), std::vector<std::uint64_t>{0});
  }

  Volume volume(200 * MiB);
  volume.run("mkreiserfs -q -f -f {} 10240");
  constexpr std::uint64_t blockSize = 4096, superblock = 16, journal = superblock + 2;
  std::string transaction(blockSize, '\0');
  transaction[0] = transaction[4] = 1;  // the first, of one block
  // The transaction names the superblock's own block as its target, and the copy follows directly
  // in the next block, as a logged block would.
  transaction[12] = superblock;
  transaction.replace(blockSize - 12, 8, "ReIsErLB");
  edit(volume, {{journal * blockSize, transaction + blocks(volume, superblock * blockSize / 512, blockSize)}});
  EXPECT_EQ(candidatesOn(volume), std::vector<std::uint64_t>{0});
}

TEST(Candidates, AreFoundOnLargeSectorsAndBehindHoles) {
  DiskImage disk((std::uint64_t{1} << 40) / 4096, 4096);
  const auto starts = place(disk, {{"mkreiserfs -q -f -f", 40 * MiB, 256},
                                   {"mkfs.ext4 -q -b 4096", 20 * MiB, 100001},
                                   {"mkswap", MiB, disk.lastSector() - MiB / 4096 + 1}});
  EXPECT_EQ(candidatesOn(disk), starts);
}

TEST(Candidates, BadSectorsHideOnlyWhatTheyHoldAndAreCountedOnce) {
  MemoryDisk disk(64 * MiB / 512);
  place(disk, {{"mkfs.ext4 -q", 9 * MiB, 2048}, {"mkswap", 9 * MiB, 40960}, {"mkfs.ext4 -q", 9 * MiB, 81920}});
  // An ext superblock begins two sectors into its volume, so losing 2048 and 2049 hides nothing.
  // Sector 40967 holds the end of the first page of the swap area, where its signature stands, and
  // without it that volume can't be found.
  disk.unreadable = {100, 2048, 2049, 40960 + 7, 81920, 81920 + 128};
  resizer::SearchState search;
  EXPECT_EQ(resizer::nextCandidate(disk, 0, disk.lastSector(), search), 2048u);
  EXPECT_EQ(resizer::nextCandidate(disk, 2049, disk.lastSector(), search), 81920u);
  EXPECT_EQ(resizer::nextCandidate(disk, 81921, disk.lastSector(), search), std::nullopt);
  // The second search starts at 2049 and meets bad sectors again that the first may have read, yet
  // the shared state has to end with six.
  EXPECT_EQ(search.unreadableSectors, disk.unreadable.size());
  EXPECT_EQ(search.firstUnreadable, 100u);

  // The flag is set before the search begins, so even the volume at 2048 isn't reported. An empty
  // answer alone therefore doesn't tell a canceled search from one that found nothing.
  const std::atomic<std::uint8_t> canceled = 1;
  search.cancelFlag = &canceled;
  EXPECT_EQ(resizer::nextCandidate(disk, 0, disk.lastSector(), search), std::nullopt);
}

TEST(Candidates, DamagedVolumesStayOnes) {
  MemoryDisk disk(64 * MiB / 512);
  const auto starts = place(disk, {{"mkfs.fat -F 32 -s 1", 8 * MiB, 2048}, {"mkntfs -F -Q -c 4096", 4 * MiB, 40960}});
  // Behind intact first sectors, this erases the start of the first FAT, after 32 reserved
  // sectors, and the start of cluster 4 of the NTFS, where its file records begin.
  for (const std::uint64_t lost : {2048 + 32, 40960 + 4 * 8}) std::ranges::fill(disk.sector(lost), std::byte{0});
  EXPECT_EQ(candidatesOn(disk), starts);
}

TEST(Candidates, CopiesOfALostFirstSectorAreNone) {
  MemoryDisk disk(64 * MiB / 512);
  place(disk, {{"mkfs.exfat", 8 * MiB, 2048},
               {"mkfs.ext4 -q -b 1024", 20 * MiB, 20480},
               {"mkfs.fat -F 32 -s 1", 8 * MiB, 64000},
               {"mkntfs -F -Q", 4 * MiB, 81920}});
  // For ext4 the lost sector is 20480 + 2, that of the superblock. Copies further in survive, such
  // as the one in block 8193, but none of them begins a volume.
  for (const std::uint64_t lost : {2048, 20482, 64000, 81920}) std::ranges::fill(disk.sector(lost), std::byte{0});
  EXPECT_THAT(candidatesOn(disk), testing::IsEmpty());
}

}  // namespace
