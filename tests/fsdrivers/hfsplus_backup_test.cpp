// What the backup of a file, folder, link or device on HFS+ consists of.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "fsdrivers/backup_in_memory.h"
#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/hfsplus/backup/memory_allocator.h"
#include "fsdrivers/hfsplus_judges.h"

namespace {

using namespace Common::ErrorCode;
using namespace std::string_literals;
using hfsplus::BackupMember;
using Flags = FileSystemDriver::BackupFlags;

const std::string make = MAKE_HFSPLUS;

/// Notes each record as its kind and length.
struct RecordLog : file_backup_writer {
  // The streams write into the one log they are handed, so records of different kinds stand there
  // in the order of writing. A record of kind 4 with 65536 bytes is noted as "4:65536 ".
  struct Stream : Backup::Stream {
    Stream(std::string& log, int recordKind) : Backup::Stream(log), kind(recordKind) {}
    void write(std::unique_ptr<RawData> record) override {
      bytes += std::to_string(kind) + ":" + std::to_string(record->used) + " ";
    }
    const int kind;
  };
  std::unique_ptr<file_backup_stream> open(std::uint8_t kind) override { return std::make_unique<Stream>(log, kind); }
  std::string log;
};

TEST(HfsPlusBackup, GivesTheRecordsOfEachKindOfItem) {
  Volume volume = makeVolume(make + " 4096", 4 << 20);
  {
    MountedVolume files(volume);
    // /between is written between the two writes to /pieces, so that the later 7712 bytes of
    // /pieces lie in a second extent. /hard shares a file with /large, and /hard soft shares a
    // symbolic link with /soft.
    ASSERT_EQ(files.put("/large", noise(70'000)) | files.put("/pieces", noise(3 * 4096)) | files.put("/between", "") |
                  files.write("/between", 0, noise(4096)) | files.write("/pieces", 3 * 4096, noise(7712)) |
                  files.put("/empty", "") | files.put("/pipe", "") | files.mkdir("/folder") |
                  files.symlink("12345678", "/link") | files.ln("/large", "/hard") |
                  files.symlink("12345678", "/soft") | files.ln("/soft", "/hard soft"),
              0u);
  }
  // Its mode, and the numbers of a device.
  std::ostringstream image;
  image << std::ifstream(volume.path(), std::ios::binary).rdbuf();
  // The bytes sought are the end of a catalog key and the start of its record: the length 4, four
  // units of name and the record type 2 of a file. Adding 10 skips length and name, so pipe is
  // where the record starts and pipe + 42 is its mode.
  const std::size_t pipe = image.str().find("\0\4\0p\0i\0p\0e\0\2"s) + 10;
  volume.run("printf '\\020\\000\\000\\010\\000\\003' | dd status=none conv=notrunc bs=1 seek=" +
             std::to_string(pipe + 42) + " of={}");

  const std::string times = "5:16 ", finderInfo = "7:31 7:32 ";
  // Data is split after 65536 bytes, so 70000 give 65536 and 4464, and a new extent starts a new
  // record. A link's target of 8 units brings its record of kind 6 to 24 + 16 = 40 bytes. A
  // symbolic link with a second name gives its 8 target bytes as data instead.
  const struct {
    const char* name;
    std::uint32_t flags, code;
    std::string records;
  } items[] = {{"large", 0, 0, "1:4 4:65536 4:4464 6:20 " + times + finderInfo},
               {"hard", 0, 0, "1:4 4:65536 4:4464 6:20 " + times + finderInfo},
               {"large", Flags::NoFileData, 0, "1:4 6:20 " + times + finderInfo},
               {"pieces", 0, 0, "1:4 4:12288 4:7712 6:20 " + times + finderInfo},
               {"empty", 0, 0, "1:4 6:20 " + times + finderInfo},
               {"folder", 0, 0, "1:4 6:20 " + times + finderInfo},
               {"pipe", 0, 0, "1:4 6:28 " + times + finderInfo},
               {"link", 0, 0, "1:4 6:40 " + times + finderInfo},
               {"link", Flags::NoFileData, fileInvalidRecord, ""},
               {"hard soft", 0, 0, "1:4 4:8 6:20 " + times + finderInfo},
               {"hard soft", Flags::NoFileData, 0, "1:4 6:20 " + times + finderInfo}};
  MountedVolume files(volume);
  for (const auto& item : items) {
    RecordLog writer;
    const the_identifier entry(Common::fromUtf8(item.name).c_str());
    BackupRequest request;
    request.writer = &writer;
    request.entry = &entry;
    request.flags = item.flags;
    files.root().control(request);
    EXPECT_EQ(files.root().takeError().code(), item.code) << item.name;
    EXPECT_EQ(writer.log, item.records) << item.name << " " << item.flags;
  }
}

// The target takes 2 * 300 = 600 bytes in UTF-8, more than one block of 512. /filler uses up the
// free space, so the two removed holes, kept apart by /between, are what is left for it. The
// backup gives the target as 300 UTF-16 units, again 600 bytes, behind 24 others.
TEST(HfsPlusBackup, ALinkGivesItsWholeTargetWhereThatLiesInPieces) {
  Volume volume = makeVolume(make + " 512", 2 << 20);
  MountedVolume files(volume);
  std::string target;
  for (int i = 0; i < 300; ++i) target += "é";
  ASSERT_EQ(files.put("/hole", noise(512)) | files.put("/between", noise(512)) | files.put("/other hole", noise(512)) |
                files.put("/filler", ""),
            0u);
  ASSERT_EQ(files.write("/filler", 0, noise(files.freeBytes())) | files.rm("/hole") | files.rm("/other hole") |
                files.symlink(target, "/link"),
            0u);
  Backup backup;
  ASSERT_EQ(backup.from(files, "link"), 0u);
  EXPECT_EQ(backup.streams.at(1).second.size(), 24 + 600u);
}

TEST(HfsPlusBackup, AttributesInForksAreGivenAndRemoved) {
  Volume volume = makeVolume(make + " -a 4096", 4 << 20);
  ASSERT_EQ(hfsPlusComplaints(volume), "");
  MountedVolume files(volume);
  Backup backup;
  ASSERT_EQ(backup.from(files, "tagged"), 0u);
  std::string value;
  // Ten letters of 4096 bytes, less one, make 40959 bytes or 0x9FFF, which the header in front of
  // the value shows in little-endian order as \377\237.
  for (char letter = 'a'; letter < 'k'; ++letter) value.append(4096, letter);
  value.pop_back();
  EXPECT_THAT(backup.streams.back().second,
              testing::EndsWith("\4\0\377\237\0\0\0\0\0\0long\0"s + value + "\5\0\5\0\0\0\0\0\0\0short\0value"s));

  // Attributes with forks hold blocks beside those of the file. If the removal left these marked
  // in the bitmap, or the records in the attributes tree, the checker would object.
  ASSERT_EQ(files.rm("/tagged") | files.sync(), 0u);
  EXPECT_EQ(hfsPlusComplaints(volume), "");
}

struct Small {
  static constexpr BackupMember member = BackupMember::attributes;
};
struct Large {
  static constexpr BackupMember member = BackupMember::dataFork;
  std::uint64_t numbers[8];
};

TEST(HfsPlusBackup, PartsGetOnlyTheStorageThatIsTheirs) {
  using Both = hfsplus::Aggregate<Small, Large>;
  hfsplus::AggregateMemoryAllocator<Both> once;
  EXPECT_NE(once.Allocate(BackupMember::attributes), once.Allocate(BackupMember::dataFork));
  EXPECT_THROW(once.Allocate(BackupMember::fileTimes), FileInvalidRecord);

  hfsplus::SequenceMemoryAllocator<Both> two(2);
  // The refused request uses up neither of the two places, since both requests for dataFork still
  // succeed and get different addresses.
  EXPECT_THROW(two.Allocate(BackupMember::fileTimes), FileInvalidRecord);
  EXPECT_NE(two.Allocate(BackupMember::dataFork), two.Allocate(BackupMember::dataFork));
  EXPECT_THROW(two.Allocate(BackupMember::attributes), FileInvalidRecord);
}

}  // namespace
