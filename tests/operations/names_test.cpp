// Names of partitions, file systems and errors, and the guard under which they are asked.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "operations/display_texts.h"
#include "operations/engine_support.h"
#include "operations/number_text.h"
#include "operations/partition_name.h"
#include "operations/resize_error_text.h"
#include "operations/selection_guard.h"
#include "operations/type_names.h"
#include "processor/error_format.h"
#include "resizer/errors.h"
#include "resizer/recognition.h"

using namespace LuProcessor;

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

TEST(TypeNames, TellFileSystemAndType) {
  lu_api_startup();
  // Kind 13 stands for more than one width of FAT, and the second argument settles which: 12 gives
  // FAT12.
  EXPECT_EQ(getFileSystemTypeName(13, 12).toUtf8(), "FAT12");
  EXPECT_EQ(getFileSystemTypeName(15).toUtf8(), "exFAT");
  EXPECT_EQ(getFileSystemTypeName(17).toUtf8(), "Unknown file system");
  // allTypes is a set of bits, one for each kind, and the shift binds before the "and". Each kind
  // whose bit is set must have a name that differs from the text for 17, so a newly recognised
  // kind without a name fails here.
  for (std::uint32_t type = 1; type < resizer::FSType::count; ++type) {
    const bool isRecognised = resizer::allTypes >> type & 1;
    EXPECT_FALSE(isRecognised && getFileSystemTypeName(type) == getFileSystemTypeName(17)) << type << " has no name";
  }
  EXPECT_EQ(formatMbrTypeText(0xA5).toUtf8(), "0xA5 (FreeBSD)");
  // A type that fits the file system is told by its name alone. Without a file system the number
  // comes first, and where the two disagree both are told: type 0x83 holding NTFS.
  EXPECT_EQ(describePartitionType(0x0E, 13).toUtf8(), "FAT16 (LBA)");
  EXPECT_EQ(describePartitionType(0xA5, 0).toUtf8(), "0xA5 (FreeBSD)");
  EXPECT_EQ(describePartitionType(0x83, 10).toUtf8(), "NTFS, type 0x83 (Linux)");
  EXPECT_EQ(getBusTypeName(11).toUtf8(), "SATA");
  EXPECT_EQ(getBusTypeName(0).toUtf8(), "Unknown interface");
}

TEST(DisplayTexts, TellTypesAndTimes) {
  lu_api_startup();
  // Unlike describePartitionType, formatPartitionType writes its hexadecimal digits in small
  // letters. The last row shows that a type without a name still gives its number.
  const struct {
    std::uint8_t type;
    std::uint32_t kind;
    const char* text;
  } partitions[] = {{0x07, 10, "NTFS"},
                    {0x0C, 14, "FAT32 (LBA)"},
                    {0x83, 10, "NTFS, type 0x83 (Linux)"},
                    {0xA5, 0, "0xa5 (FreeBSD)"},
                    {0xD9, 0, "0xd9 (Unknown file system(d9))"}};
  for (const auto& [type, kind, text] : partitions) EXPECT_EQ(formatPartitionType(type, kind).toUtf8(), text);
  // With 25 of 100 done in 10, the other 75 take 75 * 10 / 25 = 30. When nothing is done yet there
  // is no rate to go by, and the answer is 0 instead of a division by zero.
  EXPECT_EQ(estimateTimeLeft(100, 25, 10), 30u);
  EXPECT_EQ(estimateTimeLeft(100, 0, 10), 0u);
  // The first two arguments are times and the last two amounts: (105 - 5) / (1010 - 1000) = 10. If
  // no time has passed, the speed is 0.
  EXPECT_EQ(transferSpeed(1000, 1010, 5, 105), 10u);
  EXPECT_EQ(transferSpeed(1000, 1000, 5, 105), 0u);
}

TEST(PlaceTexts, HaveTheSameUnit) {
  lu_api_startup();
  // One unit is chosen for both places, so that they can be compared at sight. Next to an end at
  // 500 GB, a start at 1 MB is 1 / 1024 GB, shown as 0.001 GB. GB is the largest unit even for 20
  // TB.
  const struct {
    std::uint64_t first, end;  // in MiB
    const char *from, *to;
  } places[] = {{1, 65, "1 MB", "65 MB"},
                {1001, 1198, "1,001 MB", "1,198 MB"},
                {512, 500 << 10, "0.5 GB", "500 GB"},
                {1, 500 << 10, "0.001 GB", "500 GB"},
                {0, 20 << 20, "0 GB", "20,480 GB"}};
  for (const auto& [first, end, from, to] : places) {
    const auto texts = formatPlaceTexts(first * 2048, end * 2048, 512);
    EXPECT_EQ(texts.first.toUtf8(), from);
    EXPECT_EQ(texts.second.toUtf8(), to);
  }
}

TEST(ResizeErrorText, SaysWhatWasWrong) {
  using Common::ErrorRecord;
  EXPECT_EQ(describeResizeError({}).toUtf8(), "");
  EXPECT_EQ(describeResizeError(resizer::CorruptFAT()).toUtf8(), "The file allocation table is damaged.");
  // An error that brings its own words keeps them; otherwise its code picks the sentence. A code
  // without either still gives some text, and only the absence of an error gives none.
  EXPECT_EQ(describeResizeError(ErrorRecord::createNarrow(0x70001, "Internal error: x")).toUtf8(), "Internal error: x");
  EXPECT_EQ(describeResizeError(resizer::MergeImpossible()).toUtf8(), "These two volumes can't become one.");
  EXPECT_EQ(describeResizeError(ErrorRecord::createNarrow(0x70024, "Not these.")).toUtf8(), "Not these.");
  EXPECT_NE(describeResizeError(ErrorRecord::create(0x7002F)).toUtf8(), "") << "never without a word";

  // From here on the general error formatter can word these errors too. The outer error keeps its
  // own text, and its cause, which has none, follows on a line of its own.
  provideResizeErrorTexts();
  const auto outer =
      ErrorRecord::createNarrow(EngineError::operationFailed, "Not put back.").setCause(resizer::CorruptFAT());
  EXPECT_EQ(Processor::errorDescription(outer).toUtf8(), "Not put back.\nThe file allocation table is damaged.");
  // The fallback belongs to the whole process, so it is taken out again before other tests run.
  Processor::setErrorTextFallback(nullptr);
}

class SelectionGuardTest : public testing::Test {
 protected:
  SelectionGuardTest() { disk.sfdisk("2048,20480\n22528,20480\n"); }

  // Reads the engine's state into one list, so that two moments can be compared at once. Some
  // commands are readable as queries, which is why both sets of codes appear. The journal's length
  // is among them: a guard may not leave entries behind.
  static std::vector<std::uint64_t> place() {
    std::vector<std::uint64_t> all;
    for (const std::uint32_t query : {Ask::computer, Ask::disk, Ask::holder, Do::filterDisk, Do::useVolumeRecord,
                                      Do::numberingScheme, Do::letterSet, Ask::trialMode, Ask::journalLength}) {
      all.push_back(lu_api_get(query));
    }
    return all;
  }

  DiskImage disk{30 * 2048};
};

TEST_F(SelectionGuardTest, LeavesNoTrace) {
  const OpenEngine engine(disk.path());
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  const std::uint64_t diskNumber = lu_api_get(Ask::disk);
  lu_api_set(Do::selectHolderAtSector, 22528);
  const auto second = static_cast<std::uint32_t>(lu_api_get(Ask::holderId));
  EXPECT_EQ(getPartitionName(PartitionNameLinux).toUtf8(), nameOf(disk) + "2");
  // Back to the first partition, so that asking for the name of the second makes the engine leave
  // its place.
  lu_api_set(Do::selectHolderAtSector, 2048);

  for (const std::uint64_t trialMode : {1, 0}) {
    lu_api_set(Do::setTrialMode, trialMode);
    const std::vector<std::uint64_t> before = place();
    // The cancel request and the last error aren't part of place(), so both are set here and
    // checked on their own after the guard has gone.
    lu_api_set(Do::requestCancel, 1);
    lu_api_setLastError(resizer::CorruptFAT());
    {
      // It needs a name in order to live until the end of the block. The commands below move the
      // disk, holder, filter and letter set away, and the comparison is made only after its
      // destructor has run.
      const SelectionGuard guard;
      lu_api_set(Do::selectDisk, 0);
      EXPECT_EQ(getPartitionShortName(second).toUtf8(), nameOf(disk) + "2");
      EXPECT_EQ(lu_api_get(Ask::disk), 0u) << "an inner guard gives back what it found";
      lu_api_set(Do::selectHolder, 0);
      lu_api_set(Do::filterDisk, diskNumber + 1);
      lu_api_set(Do::letterSet, 2);
    }
    Common::Error error;
    lu_api_getLastError(error);
    EXPECT_EQ(error.code(), resizer::ErrorCode::corruptFAT);
    EXPECT_EQ(lu_api_get(Ask::cancelRequested), 1u);
    EXPECT_EQ(place(), before);
  }
}

}  // namespace
