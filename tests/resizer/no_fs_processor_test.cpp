/*
 * Runs CopyPartition, FormatDestination and the Calculate functions on disks held in memory, then
 * compares the disk's bytes, its write counts or the filled records with what they should be.
 * diskWith puts a volume made by a real mkfs tool at a chosen sector of a MemoryDisk. A test then
 * fills GenericPartitionInfo records that point to that disk. Often source and destination are the
 * same place, so that only boot records have anything to change. The disk's counter and limit of
 * writes tell how far an operation got before it ended.
 */
#include "resizer/driver.h"

#include <gtest/gtest.h>

#include "resizer/recognition.h"
#include "support/memory_disk.h"
#include "support/volume.h"

namespace {

constexpr std::uint64_t MiB = 1 << 20;

/// A disk with a volume at a sector.
MemoryDisk diskWith(Volume volume, std::uint64_t start) {
  // The 64 sectors behind the volume belong to nobody, so a write past its end shows up when the
  // whole disk is compared.
  MemoryDisk disk(start + volume.sectors() + 64);
  EXPECT_TRUE(volume.io(IoOp::Read, 0, disk.sector(start).data(), volume.sectors()).ok());
  return disk;
}

struct Case {
  const char* command;
  std::uint32_t type;
  std::uint64_t bytes;
  std::vector<std::uint64_t> bootRecords;  // from the volume's start
};
// GoogleTest finds this by the argument's type and prints the command instead of the raw bytes of
// the struct.
void PrintTo(const Case& made, std::ostream* out) { *out << made.command; }

class PutBack : public testing::TestWithParam<Case> {};

TEST_P(PutBack, ChangesOnlyTheHiddenSectorsOfEveryBootRecord) {
  const Case& c = GetParam();
  constexpr std::uint64_t start = 2048;
  MemoryDisk disk = diskWith(makeVolume(c.command, c.bytes), start);
  auto expected = disk.bytes();
  for (const std::uint64_t record : c.bootRecords) {
    // A boot record holds the first sector of its partition in the 32 bits at byte 28. For record
    // 6 of a volume at 2048 that is byte (2048 + 6) * 512 + 28 = 1051676 of the disk.
    const std::uint32_t hidden = start;
    std::memcpy(expected.data() + (start + record) * 512 + 28, &hidden, sizeof hidden);
  }

  resizer::GenericPartitionInfo source, destination;
  // Both records name one place, so no data has to move and a changed byte outside the hidden
  // sectors is an error.
  source.drive = destination.drive = &disk;
  source.sectorSize = 512;
  source.type = c.type;
  source.start = destination.start = start;
  source.size = destination.size = source.fileSystemSize = c.bytes / 512;
  bool changed = false;
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), 0u);
  EXPECT_EQ(destination.type, c.type);
  EXPECT_TRUE(disk.bytes() == expected);
  // One write for each boot record and none besides. The empty lists of exFAT and ext4 mean that
  // their volumes aren't written to at all.
  EXPECT_EQ(disk.writes, c.bootRecords.size());

  // All is right now, so nothing more is written.
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), 0u);
  EXPECT_EQ(disk.writes, c.bootRecords.size());
}

// FAT32 has its second boot record in sector 6, NTFS in the last sector, here 2 MiB / 512 - 1 =
// 4095. The test names are built from the type number alone, so a second row of the same type
// would give a duplicate name.
INSTANTIATE_TEST_SUITE_P(FileSystems, PutBack,
                         testing::Values(Case{"mkfs.fat -F 16", resizer::FSType::fat16, 9 * MiB, {0}},
                                         Case{"mkfs.fat -F 32", resizer::FSType::fat32, 34 * MiB, {0, 6}},
                                         Case{"mkntfs -F -Q", resizer::FSType::ntfs, 2 * MiB, {0, 2 * MiB / 512 - 1}},
                                         Case{"mkfs.exfat", resizer::FSType::exFat, 4 * MiB, {}},
                                         Case{"mkfs.ext4 -q", resizer::FSType::ext4, 2 * MiB, {}}),
                         [](const auto& test) { return "Type" + std::to_string(test.param.type); });

// FAT32 has two boot records to correct. With no write left the first one fails and `changed`
// stays false. With one left the first succeeds and the second fails, and `changed` must tell that
// the disk isn't as it was. The order matters: the attempt without writes leaves both records
// wrong for the next.
TEST(PutBack, FailureAfterTheFirstWriteIsToldAndAPlaceTooSmallIsRefused) {
  constexpr std::uint64_t start = 63;
  MemoryDisk disk = diskWith(makeVolume("mkfs.fat -F 32", 34 * MiB), start);
  resizer::GenericPartitionInfo source, destination;
  source.drive = destination.drive = &disk;
  source.sectorSize = 512;
  source.type = resizer::FSType::fat32;
  source.start = destination.start = start;
  source.size = destination.size = source.fileSystemSize = 34 * MiB / 512;

  bool changed = false;
  disk.writesLeft = 0;
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), resizer::ErrorCode::writeFailed);
  EXPECT_FALSE(changed);
  disk.writesLeft = 1;
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), resizer::ErrorCode::writeFailed);
  EXPECT_TRUE(changed);

  disk.writesLeft = 10;
  destination.start = 64;
  // 69631 sectors for a file system of 69632. It is refused before the first write, so all ten
  // writes are still left.
  --destination.size;
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), resizer::ErrorCode::resizeImpossible);
  EXPECT_EQ(disk.writesLeft, 10u);
}

// The volume takes 4096 sectors from 2048 on. Sector 6143, its last, holds the second boot record
// and stays in the list. Sector 3048 holds something else, so its entry becomes 0.
TEST(PutBack, ForgetsACopyThatIsNoBootRecord) {
  constexpr std::uint64_t start = 2048, size = 2 * MiB / 512;
  MemoryDisk disk = diskWith(makeVolume("mkntfs -F -Q", 2 * MiB), start);
  resizer::GenericPartitionInfo source;
  source.drive = &disk;
  source.sectorSize = 512;
  source.type = resizer::FSType::ntfs;
  source.start = start;
  source.size = source.fileSystemSize = size;
  for (const auto& [copy, expected] :
       {std::pair{start + size - 1, start + size - 1}, {start + 1000, std::uint64_t{0}}}) {
    source.bootRecordCopies[0] = copy;
    resizer::GenericPartitionInfo destination = source;
    bool changed = false;
    EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), 0u);
    EXPECT_EQ(destination.bootRecordCopies[0], expected);
  }
}

/// Worn-out disks often do. Nothing is missing then.
TEST(SectorCopy, TakesWhatCanBeReadInSmallerPieces) {
  class WornDisk : public MemoryDisk {
   public:
    using MemoryDisk::MemoryDisk;
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      // Set anew for each transfer: one of more than 64 sectors fails when it touches sector 1000,
      // while a smaller one reads the same sector. The copy has to try again in pieces of at most
      // 64 sectors to get everything.
      unreadable = count > 64 ? std::set<std::uint64_t>{1000} : std::set<std::uint64_t>{};
      return MemoryDisk::io(operation, first, buffer, count);
    }
  };
  WornDisk worn(4096);
  MemoryDisk other(4096);
  // Each sector is filled with a number from 1 to 251, sector 1000 with 1000 % 251 + 1 = 248.
  // Zeroes in place of a sector are noticed, and so are sectors shifted by a power of two, which
  // 251 never divides.
  for (std::size_t i = 0; i < worn.bytes().size(); ++i) worn.bytes()[i] = std::byte(i / 512 % 251 + 1);
  resizer::GenericPartitionInfo source, destination;
  source.drive = &worn;
  destination.drive = &other;
  source.sectorSize = 512;
  source.size = destination.size = source.fileSystemSize = 4096;
  bool changed = false;
  EXPECT_EQ(resizer::CopyPartition(destination, source, {}, changed).code(), 0u);
  EXPECT_TRUE(other.bytes() == worn.bytes());
}

TEST(NewPartition, KeepsNothingThatCouldBeRecognised) {
  constexpr std::uint64_t start = 64;
  MemoryDisk disk = diskWith(makeVolume("mkntfs -F -Q", 4 * MiB), start);
  auto expected = disk.bytes();
  // Counts bytes from the start of the partition. The 64 sectors in front of it stay in `expected`
  // as they are.
  const auto clear = [&](std::uint64_t from, std::uint64_t size) {
    std::fill_n(expected.begin() + static_cast<std::ptrdiff_t>(start * 512 + from), size, std::byte{0});
  };
  clear(0, MiB + 4096);
  // The end goes too, from byte 4063232 on, because NTFS keeps its second boot record in the last
  // sector. What lies between the two cleared ranges must survive.
  clear(4 * MiB - (128 << 10), 128 << 10);

  resizer::GenericPartitionInfo place;
  place.drive = &disk;
  place.start = start;
  place.size = 4 * MiB / 512;
  resizer::DestinationOptions options;
  EXPECT_EQ(resizer::FormatDestination(place, options).code(), 0u);
  EXPECT_TRUE(disk.bytes() == expected);
  // A known type that can't be made gives formatImpossible, an unknown number unsupportedFS. The
  // last comparison shows that these refusals write nothing.
  options.type = resizer::FSType::hpfs;
  EXPECT_EQ(resizer::FormatDestination(place, options).code(), resizer::ErrorCode::formatImpossible);
  EXPECT_EQ(resizer::CalculateCopy(place, place, options).code(), resizer::ErrorCode::formatImpossible);
  options.type = 7;  // nobody knows it
  EXPECT_EQ(resizer::CalculateDestination(place, options).code(), resizer::ErrorCode::unsupportedFS);
  EXPECT_TRUE(disk.bytes() == expected);
}

}  // namespace
