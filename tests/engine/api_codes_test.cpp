// Commands and queries that tell a plan from what is on the disk.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/error_codes.h"
#include "engine/api_support.h"
#include "engine/hooks.h"
#include "engine/model/model.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

/// A disk with an ext2 volume named "old", whose partition is selected.
class ApiCodes : public testing::Test {
 protected:
  // The volume fills the partition, sectors 2048 to 10239, so the rest of the 32768 sectors is
  // free.
  void SetUp() override {
    image_.sfdisk("label: dos\n2048,8192,83\n");
    image_.put(makeVolume("mkfs.ext2 -q -L old", 8192 * 512), 2048);
    open();
  }

  // Reads the image anew. A test that writes to the image itself has to call this before it asks
  // the engine about the new contents.
  void open() {
    engine_.reset();
    engine_.emplace(image_.path());
    select();
  }

  // Going to the next disk from none gives the first one, so its number needn't be known here.
  static void select() {
    lu_api_set(Do::selectDisk, 0);
    lu_api_set(Do::nextDisk, 0);
    lu_api_set(Do::selectPartitionNumber, 1);
  }

  // The query answers with the address of the text as a number. The text is copied into a string
  // at once.
  static std::u16string label() { return reinterpret_cast<const char16_t*>(lu_api_get(Ask::label)); }

  DiskImage image_{16 * 2048};
  std::optional<Recovery> engine_;
};

}  // namespace

TEST_F(ApiCodes, TheVolumeRecordTellsOfTheDiskWhateverIsQueued) {
  // Outside trial mode the new label goes into the queue. The partition is selected again in that
  // mode, so that the step has its selection.
  lu_api_set(Do::setTrialMode, 0);
  select();
  lu_api_set(Do::setLabel, reinterpret_cast<std::uint64_t>(u"new"));
  ASSERT_TRUE(lastError().ok());
  EXPECT_EQ(label(), u"new");
  // From here on answers come from what was read from the disk, so the old label shows although
  // the new one is still queued.
  lu_api_set(Do::useVolumeRecord, 1);
  EXPECT_EQ(label(), u"old");
  // Sector 20000 lies behind the partition's last sector, 10239, so there is no volume record to
  // ask.
  lu_api_set(Do::selectHolderAtSector, 20000);
  lu_api_get(Ask::fileSystem);
  EXPECT_EQ(lastError().code(), EngineError::noPartition);
}

TEST_F(ApiCodes, AFullCheckIsMadeOnRequest) {
  image_.put(makeVolume("mkswap -q", 8192 * 512), 2048);
  open();
  EXPECT_EQ(lu_api_get(Ask::isVolumeChecked), 0u);
  lu_api_set(Do::handOverParametersOption8, 0);
  EXPECT_EQ(lastError().code(), 0u);
  EXPECT_EQ(lu_api_get(Ask::isVolumeChecked), 1u);
}

TEST_F(ApiCodes, ThePartitionInHandIsFoundAgain) {
  const std::uint64_t id = lu_api_get(Ask::holderId);
  lu_api_set(Do::changePartition, 0);
  // Clears the selection while the operation on the partition goes on. The special argument in the
  // next line finds it again by that operation.
  lu_api_set(Do::selectHolderId, 0);
  lu_api_set(Do::selectHolderId, Do::holderOfOperation);
  EXPECT_EQ(lu_api_get(Ask::holderId), id);
}

TEST_F(ApiCodes, ATrialTellsWhatWouldBecomeOfThePartition) {
  // What a trial is expected to change, taken together so that the state before and after it can
  // be compared in one go.
  const auto answers = [] { return std::pair(lu_api_get(Ask::fileSystem), lu_api_get(Ask::isPrimary)); };
  const auto before = answers();
  lu_api_set(Do::convertToCopy, resizer::FSType::linuxSwap);
  lu_api_set(Do::setPrimary, 0);
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(answers(), std::pair(std::uint64_t{resizer::FSType::linuxSwap}, std::uint64_t{0}));
  // Ending the operation drops the trial, and the answers are those of the disk again.
  lu_api_set(Do::endOperation, 0);
  EXPECT_EQ(answers(), before);
}

TEST_F(ApiCodes, ACallerBringsAComputerOfItsOwn) {
  const std::uint64_t local = lu_api_get(Ask::computer);
  // The argument of openComputerByHook arrives as the first parameter: 1 yields a new, empty
  // computer and 0 yields null, which the engine has to report as an error.
  Engine::setComputerHook([](std::uint64_t exists, std::uint32_t) {
    return exists ? &addComputer(std::make_unique<lu_computer>()) : nullptr;
  });
  lu_api_set(Do::openComputerByHook, 1);
  // The new computer must differ from the local one, not merely be there.
  EXPECT_THAT(lu_api_get(Ask::computer), testing::Not(testing::AnyOf(0u, local)));
  lu_api_set(Do::openComputerByHook, 0);
  EXPECT_EQ(lastError().code(), EngineError::noComputer);
  Common::Error error;
  // The same failure can be read in two ways, with a code of the engine's own above and a common
  // one here.
  getComputerLastError(error);
  EXPECT_EQ(error.code(), Common::ErrorCode::noComputer);
  // The hook isn't part of the fixture, so it would stay set for the tests that follow.
  Engine::setComputerHook(nullptr);
}
