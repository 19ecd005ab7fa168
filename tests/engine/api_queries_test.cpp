// What queries answer about a partition and the disk under it, and that asking changes nothing.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "engine/hooks.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// An answer of 0 can be a true value or a failure, so the expected error is kept beside it; left
// out, it means that the query has to succeed.
struct Question {
  std::uint32_t code;
  std::uint64_t answer;
  std::uint32_t error = 0;
};

// The error is read right after its own query, before the next one can replace it. Questions are
// asked in the given order, and a failed one doesn't stop the rest.
void expectAnswers(std::initializer_list<Question> questions) {
  for (const Question& question : questions) {
    EXPECT_EQ(lu_api_get(question.code), question.answer) << question.code;
    EXPECT_EQ(lastError().code(), question.error) << question.code;
  }
}

}  // namespace

// Asks about a FAT16 partition, then about no partition and free space, and finally runs through
// the codes on both disks. The checksums from before the engine opened them must still match at
// the end.
TEST(ApiQueries, TellOfThePartitionAndLeaveDisksAlone) {
  DiskImage image(40 * 2048);
  image.sfdisk("label: gpt\nstart=2048,size=20480,name=\"Fotos\"\n");
  const Volume volume = makeVolume("mkfs.fat -F 16 -s 4", 20480 * 512);
  image.put(volume, 2048);
  DiskImage unsignedDisk(40 * 2048);
  unsignedDisk.sfdisk("label: dos\nlabel-id: 0\n2048,20480,83\n");
  const std::string contents = "sha256sum " + image.path() + " " + unsignedDisk.path(), before = outputOf(contents);

  const Recovery recovery(image.path() + ":" + unsignedDisk.path());
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::selectHolderAtSector, 2048);
  lu_api_set(Do::refreshVolume, 0);
  constexpr std::uint32_t flag334 = 334, flag350 = 350, storedSystems = 198, ofBackup = 88;
  // Byte 22 is the low half of a 16-bit field. It is enough here: 20480 sectors in clusters of 4
  // give about 5120 entries of 2 bytes, or some 20 sectors per FAT.
  const std::uint64_t sectorsPerFat = std::to_integer<std::uint64_t>(volume.sector(0)[22]);
  expectAnswers({{Ask::sectorsPerFat, sectorsPerFat},
                 {Ask::fileSystemFlags, 0},
                 {Ask::coveringTypeBelow, 0},
                 {Ask::holderGuidToo, lu_api_get(Ask::holderGuid)},
                 {flag334, 0},
                 {flag350, 0},
                 {Ask::diskChanged, 0},
                 {Ask::diskGroup, 0},
                 {Ask::archivePitOfDisk, 0xFFFFFFFF},
                 {Ask::diskGroupGuid, 0},
                 {Ask::diskGroupName, 0},
                 {storedSystems, 0, EngineError::noComputer},
                 {ofBackup, 0, EngineError::notSupported}});
  constexpr std::uint32_t unknown = 5000;
  // This leaves no partition selected, so the one at 2048 has to be selected again before its name
  // is asked for.
  lu_api_set(Do::selectHolder, 0);
  expectAnswers({{Ask::fileSystem, 0, EngineError::noPartition}, {unknown, 0, EngineError::unknownCommand}});
  lu_api_set(Do::selectHolderAtSector, 2048);
  // The answer is the address of the text, carried as a number.
  EXPECT_STREQ(reinterpret_cast<const char*>(lu_api_get(Ask::partitionName)), "Fotos");

  lu_api_set(Do::markChanged, 0);
  expectAnswers({{Ask::diskChanged, 1}});
  // The partition ends at 2048 + 20480 = 22528, so sector 30000 is behind it.
  lu_api_set(Do::selectHolderAtSector, 30000);
  expectAnswers({{Ask::isFreeSpace, 1}, {Ask::coveringTypeBelow, 0xBB}});

  // Starts at the disk selected above and ends when no disk is left. Both have a partition at
  // 2048.
  for (; lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    lu_api_set(Do::selectHolderAtSector, 2048);
    for (std::uint32_t code = 0; code < 400; ++code) {
      if (code != Ask::firmwareBootEntries) lu_api_get(code);  // its answer would have to be freed
    }
  }
  EXPECT_EQ(outputOf(contents), before);
}

// Either kind of border counts: 2048 + 2048 = 4096 is a whole MiB, and 63 + 16002 = 16065 is one
// cylinder of 255 * 63 sectors. An end at 16063 or a start at 64 fits neither.
TEST(ApiQueries, TellHowAPartitionLiesToTheBorders) {
  const struct {
    std::uint64_t first, count;
    bool startsWell, endsWell;
  } cases[] = {{2048, 2048, true, true}, {63, 16002, true, true}, {63, 16000, true, false}, {64, 16001, false, true}};
  for (const auto& example : cases) {
    SCOPED_TRACE(example.first + example.count);
    DiskImage image(40 * 2048);
    image.sfdisk("label: dos\n" + std::to_string(example.first) + "," + std::to_string(example.count) + ",83\n");
    const Recovery recovery(image.path());
    lu_api_set(Do::selectHolderId, 220);
    expectAnswers({{Ask::isStartAligned, example.startsWell},
                   {Ask::isEndAligned, example.endsWell},
                   {Ask::liesAsSaved, example.endsWell}});
  }
}

TEST(ApiQueries, TheLastComputerIsFollowedByNone) {
  const DiskImage image(2048);
  const Recovery recovery(image.path());
  lu_api_set(Do::selectArchivePit, 1);
  EXPECT_EQ(lastError().code(), EngineError::noComputer);
  // The local computer is selected anew each time, because the command before has moved past it.
  // Running out of computers is no error, which expectAnswers checks too.
  for (const std::uint32_t next : {Do::nextArchiveComputer, Do::nextEmulatedComputer}) {
    lu_api_set(Do::selectLocalComputer, 0);
    lu_api_set(next, 0);
    expectAnswers({{Ask::computer, 0}});
  }
}

TEST(ApiQueries, ACallersProgressEndsOnce) {
  // The hook captures nothing, so it can reach the list only because that is static; it is cleared
  // as it outlives a run of the test.
  static std::vector<std::uint32_t> reports;
  reports.clear();
  const auto before = Engine::getProgressHook();
  Engine::setProgressHook([](std::uint32_t, std::uint8_t running, std::uint32_t done, std::uint32_t total) {
    reports.insert(reports.end(), {running, done, total});
  });
  // A total of 5 reports nothing yet, the first 0 reports the end as not running with 5 of 5 done,
  // and the second 0 has nothing left to end.
  for (const std::uint32_t total : {5, 0, 0}) lu_api_set(Do::resetProgress, total);
  Engine::setProgressHook(before);
  EXPECT_EQ(reports, (std::vector<std::uint32_t>{0, 5, 5}));
}
