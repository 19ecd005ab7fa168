// How much the engine reads of file systems and disks, by the flags that it was started with.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/holders.h"
#include "engine/model_support.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The same numbers stand in the sfdisk script below. The first partition ends at 2048 + 20480 =
// 22528, so 2048 free sectors lie before the second.
constexpr std::uint64_t first = 2048, second = 24576, length = 20480;

/// Two FAT partitions on a computer of the test's own.
class ApiRefresh : public testing::Test {
 protected:
  // The "/" path is reported as volume 7, which SystemVolume below also answers. A start with
  // engineLeavesSystemAlone fails with system status 50, so that a test can see what a refused
  // start leaves behind.
  struct Computer : ModelComputer {
    Common::Error startImpl(std::uint32_t flags) override {
      return flags & engineLeavesSystemAlone ? Common::ErrorRecord::createSystemStatus(50) : Common::Error();
    }
    Common::Error getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume) override {
      volume = Common::WStringView(path) == u"/" ? 7 : 0;
      return {};
    }
  };

  ApiRefresh() {
    image.sfdisk("label: dos\n2048,20480,6\n24576,20480,6\n");
    for (const std::uint64_t start : {first, second}) image.put(makeVolume("mkfs.fat -F 16 -s 4", length * 512), start);
    lu_api_startup();
    // The factory captures this and the computer points at the image, so neither may be used once
    // the fixture is gone.
    setLocalComputerFactory([this] {
      auto made = std::make_unique<Computer>();
      made->media = {&image};
      return made;
    });
  }
  ~ApiRefresh() override {
    // The engine is shut down while the image still exists. The factory and the error hook are
    // global and would otherwise reach into the next test.
    shutdownEngineModel();
    setLocalComputerFactory({});
    Engine::setErrorHook(nullptr);
  }

  // The query itself names no partition: it is answered for the one that partitionAt has just
  // selected, which then stays selected for the commands that follow.
  static std::uint64_t ask(std::uint64_t start, std::uint32_t query) {
    partitionAt(start);
    return lu_api_get(query);
  }
  static stddisk& disk() { return *findDiskByNumber(3); }

  DiskImage image{81920};
};

TEST_F(ApiRefresh, ReadsOnlyWhatIsSelectedIfAskedTo) {
  startEngineModel(engineReadsSelected);
  EXPECT_EQ(ask(first, Ask::fileSystem), resizer::FSType::fat16);
  EXPECT_EQ(ask(first, Ask::freeBlocks), 0u);
  lu_api_set(Do::setPartitionLevel, 1);
  // The ask before has left the first partition selected, so its free blocks are read and those of
  // the second stay 0. The ask about the second then selects that one for refreshVolume.
  lu_api_set(Do::refreshVolumes, 0);
  EXPECT_NE(ask(first, Ask::freeBlocks), 0u);
  EXPECT_EQ(ask(second, Ask::freeBlocks), 0u);
  lu_api_set(Do::refreshVolume, 0);
  EXPECT_NE(ask(second, Ask::freeBlocks), 0u);
}

TEST_F(ApiRefresh, ChecksInFullUnlessStartedToBeQuick) {
  startEngineModel(engineChecksQuickly);
  const auto isCheckedBy = [](std::uint64_t start, std::uint32_t command) {
    partitionAt(start);
    lu_api_set(command, 0);
    return lu_api_get(Ask::isVolumeChecked);
  };
  // The unchecked case has to come first, since the next line gets the same partition checked.
  EXPECT_FALSE(isCheckedBy(first, Do::handOverParameters));
  EXPECT_TRUE(isCheckedBy(first, Do::handOverParametersOption8));

  // This start fails with status 50, and the flags of the start before it remain in force.
  startEngineModel(engineLeavesSystemAlone);
  EXPECT_EQ(getStartupFlags(), engineChecksQuickly) << "the computer refused these";
  startEngineModel(0);
  EXPECT_TRUE(isCheckedBy(second, Do::handOverParameters));
}

TEST_F(ApiRefresh, ReportsADamagedVolumeOnce) {
  const Volume volume = makeVolume("mkfs.fat -F 16 -s 4", length * 512);
  volume.run("mmd -i {} ::folder");
  image.put(volume, first);
  // The first entry of a FAT folder is ".", so the first sector that begins with a dot is the one
  // that mmd made for the folder.
  std::uint64_t folder = first;
  while (image.sector(folder)[0] != std::byte{'.'}) ++folder;
  image.setSector(folder, std::vector<std::byte>(512, std::byte{'x'}));
  // The hook has no captures, so the list must be static, and it is emptied in case the test is
  // repeated.
  static std::vector<std::uint32_t> reports;
  reports.clear();
  Engine::setErrorHook([](std::uint32_t, std::uint32_t id, std::uint32_t kind, Common::Error, std::uint8_t flag) {
    reports.insert(reports.end(), {id, kind, flag});
  });
  startEngineModel(0);
  EXPECT_FALSE(ask(first, Ask::volumesAreKnown));
  lu_api_set(Do::checkDisk, 0);
  EXPECT_TRUE(ask(first, Ask::volumesAreKnown));
  lu_api_set(Do::handOverParameters, 0);
  EXPECT_EQ(lastError().code(), EngineError::parametersRefused);
  // One report adds three numbers, so a second one would make the list too long.
  EXPECT_THAT(reports, testing::ElementsAre(lu_api_get(Ask::holderId), Do::handOverParameters, 1));
}

TEST_F(ApiRefresh, MeasuresTheDisksThatAskForIt) {
  startEngineModel(engineMeasuresSelected);
  disk().measuresSpeed = true;
  // Refreshing all volumes leaves the speed unmeasured even though the disk asks for it;
  // refreshing the selected one measures it.
  lu_api_set(Do::refreshVolumes, 0);
  EXPECT_EQ(ask(first, Ask::diskSpeed), unmeasuredSpeed);
  lu_api_set(Do::refreshVolume, 0);
  EXPECT_GT(ask(first, Ask::diskSpeed), unmeasuredSpeed);
}

TEST_F(ApiRefresh, EstimatesByTheSpeedAndWhatMoves) {
  constexpr std::uint64_t tables = 4;  // sector 0, read and written, before and after
  const struct {
    Commands commands;
    std::uint64_t sectors;
  } cases[] = {
      {{{Do::makeActive, 0}}, 2},
      {{{Do::wipePartition, 3}}, 3 * length},
      {{{Do::deletePartition, 0}}, tables},
      {{{Do::convertToCopy, 0}}, 2 * tables + 137},
      {{{Do::changePartitionKeepType, 0}, {Do::setStart, first + 1024}}, 2 * tables + 2 * length},
  };
  startEngineModel(0);
  // At 512,000 bytes a second a 512-byte sector takes one millisecond, so a duration equals a
  // count of sectors. Moving the partition by 1024 gives 2 * 4 + 2 * 20480 = 40968: both rounds of
  // table access, and the whole length read and written.
  disk().speed = 512'000;  // a sector a millisecond
  for (Commands commands; const auto& example : cases) {
    commands = example.commands;
    commands.insert(commands.begin(), {Do::selectHolderAtSector, first});
    queueStep(commands);
    lu_api_set(Do::reviewOperations, 1);
    lu_api_set(Do::moveReviewCursor, 0);
    EXPECT_EQ(lu_api_get(Ask::recordDuration), example.sectors) << commands.back().first;
    // The review is closed and the step taken back, so that record 0 of the next case is its own.
    lu_api_set(Do::reviewOperations, 0);
    Recovery::takeBack();
  }
}

TEST_F(ApiRefresh, TheFirstStartKeepsTheModelAsItIsUnlessToldNotTo) {
  for (const std::uint32_t flags : {0u, std::uint32_t{engineStartsFromSaved}}) {
    getOrCreateLocalComputer();
    // The partition is missing from the model before the engine starts. Without flags it stays
    // missing, and with engineStartsFromSaved it is found again as 220. The shutdown makes the
    // next round a first start too.
    ASSERT_TRUE(findHolderById(220)->removeSelf(0).ok());
    startEngineModel(flags);
    EXPECT_EQ(partitionAt(first), flags ? 220u : 0u);
    shutdownEngineModel();
  }
}

TEST_F(ApiRefresh, LocksTheVolumeThatTheSystemRunsFrom) {
  struct SystemVolume : vol_handler {
    std::uint32_t getVolumeNumber() const override { return 7; }
  };
  startEngineModel(0);
  // The handler gives the second partition volume number 7, the number of "/", which makes it the
  // special volume that the command locks.
  findHolderById(222)->setVolumeHandler(new SystemVolume);
  EXPECT_EQ(lu_api_set(Do::lockSpecialVolume, 1), 1u);
  EXPECT_EQ(ask(second, Ask::volumeLockState), volumeLockOrdinary);
  lu_api_set(Do::lockSpecialVolume, 0);
  EXPECT_EQ(ask(second, Ask::volumeLockState), 0u);
}

}  // namespace
