/*
 * Checks what a disk's io does when the medium under it can't read or write some sectors. The
 * medium plays the hardware with sets of failing sectors and counts the calls it gets, while the
 * disk narrows down failures and remembers the unreadable places. As long as an
 * AskAboutFailedSectors object lives, failed sectors go to the ask hook, which records the
 * question and returns the answer the test chose. Without such an object nobody is asked: a read
 * gives zeros for those sectors, and a write fails.
 */
#include <gtest/gtest.h>

#include "common/error_codes.h"
#include "engine/model/notify.h"
#include "engine/model_support.h"
#include "fdisk/failed_sectors.h"

namespace {

struct Question {
  std::uint32_t disk;
  std::uint64_t sector;
  std::uint32_t count;

  bool operator==(const Question&) const = default;
};
std::vector<Question> questions;
// The fixture doesn't reset it, so a test sets it before a transfer that may ask.
std::uint32_t answer;

std::uint32_t ask(std::uint32_t disk, std::uint32_t, std::uint64_t sector, std::uint32_t count, const Common::Error&) {
  questions.push_back({disk, sector, count});
  return answer;
}

class ModelTransfer : public testing::Test {
 protected:
  ModelTransfer() {
    // No sector begins with a zero byte at the start, so a zero in the buffer after a read isn't
    // data of the medium.
    std::ranges::fill(medium.bytes(), std::byte{7});
    medium.unreadable = {100, 101, 500};
    questions.clear();
    setErrorCallBackHook(ask);
  }
  ~ModelTransfer() override { setErrorCallBackHook(nullptr); }

  /// The sectors that came as zeros.
  std::vector<std::uint64_t> zeros(std::uint64_t first) const {
    std::vector<std::uint64_t> found;
    for (std::uint64_t i = 0; i < buffer.size(); i += 512) {
      if (buffer[i] == std::byte{0}) found.push_back(first + i / 512);
    }
    return found;
  }

  using Places = std::map<std::uint64_t, std::uint64_t>;
  MemoryDisk medium{1024};
  ModelDisk disk{nullptr, 1, medium};
  std::vector<std::byte> buffer = std::vector<std::byte>(1000 * 512);
};

TEST_F(ModelTransfer, AScanTakesUnreadableSectorsForZerosAndNotesThem) {
  ASSERT_TRUE(disk.io(IoOp::Read, 3, buffer.data(), 1000).ok());
  EXPECT_EQ(zeros(3), (std::vector<std::uint64_t>{100, 101, 500}));
  EXPECT_EQ(disk.unreadablePlaces(), (Places{{100, 2}, {500, 1}}));
  EXPECT_EQ(disk.unreadableSectors(), 3u);
  EXPECT_TRUE(questions.empty());

  const std::uint64_t before = medium.reads;
  ASSERT_TRUE(disk.io(IoOp::Read, 100, buffer.data(), 2).ok());
  EXPECT_EQ(medium.reads, before) << "a dying disk is not asked twice for what it can't give";

  ASSERT_TRUE(disk.io(IoOp::Write, 101, buffer.data(), 1).ok());
  EXPECT_EQ(disk.unreadablePlaces(), (Places{{100, 1}, {500, 1}}));
}

TEST_F(ModelTransfer, SectorsOfOnePhysicalSectorFailTogether) {
  // 4096 bytes are 8 sectors of 512: 100 and 101 lie in 96 to 103, and 500 lies in 496 to 503.
  disk.reportedPhysical = {0, 4096};
  ASSERT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).ok());
  EXPECT_EQ(disk.unreadablePlaces(), (Places{{96, 8}, {496, 8}}));
}

TEST_F(ModelTransfer, ADeadAreaIsNotReadSectorBySector) {
  medium.unreadable.clear();
  for (std::uint64_t sector = 100; sector < 700; ++sector) medium.unreadable.insert(sector);
  ASSERT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).ok());
  EXPECT_EQ(disk.unreadablePlaces(), (Places{{100, 600}}));
  EXPECT_LT(medium.reads, 100u);

  disk.forgetUnreadable();
  medium.reads = 0;
  // The flag is set from the start, and the transfer gives up after one read instead of narrowing
  // down what failed.
  const std::atomic<std::uint8_t> stop{1};
  disk.setStopFlag(&stop);
  EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).failed());
  EXPECT_EQ(medium.reads, 1u);
}

TEST_F(ModelTransfer, ACommitAsks) {
  AskAboutFailedSectors commit;
  answer = errorIgnore;
  EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).ok());
  const std::uint32_t number = disk.getNumber();
  EXPECT_EQ(questions, (std::vector<Question>{{number, 100, 1}, {number, 101, 1}, {number, 500, 1}}));
  EXPECT_EQ(zeros(0), (std::vector<std::uint64_t>{100, 101, 500}));

  questions.clear();
  // errorIgnore held for that transfer only: the same read asks about sector 100 again, and the
  // abort ends it there.
  answer = errorAbort;
  EXPECT_FALSE(isCancelDue());
  EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).failed());
  EXPECT_EQ(questions.size(), 1u);
  EXPECT_TRUE(isCancelDue());
}

TEST_F(ModelTransfer, IgnoringAllLastsForTheDiskUntilTheCommitEnds) {
  {
    AskAboutFailedSectors commit;
    answer = errorIgnoreAll;
    EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 1000).ok());
    EXPECT_EQ(questions.size(), 1u);
  }
  AskAboutFailedSectors next;
  // One answer covered 101 and 500 before; the new object doesn't know it, so sector 100 brings
  // one more question.
  EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 200).ok());
  EXPECT_EQ(questions.size(), 2u);
}

TEST_F(ModelTransfer, AFailedWriteStaysOneWhateverIsAnswered) {
  medium.writesLeft = 0;
  EXPECT_TRUE(disk.io(IoOp::Write, 0, buffer.data(), 4).failed());
  EXPECT_TRUE(questions.empty());
  AskAboutFailedSectors commit;
  for (const std::uint32_t given : {errorAbort, errorIgnore, errorIgnoreAll}) {
    answer = given;
    EXPECT_TRUE(disk.io(IoOp::Write, 0, buffer.data(), 4).failed()) << given;
  }
}

TEST_F(ModelTransfer, AWriteSaysWhenOnlyTheSectorsAreMissingThatTheUserGaveUp) {
  AskAboutFailedSectors commit;
  const auto isRestWritten = [&](std::uint64_t first) {
    // The buffer holds zeros, so a 7 left afterwards marks a byte that wasn't written.
    medium.bytes().assign(medium.bytes().size(), std::byte{7});
    const Common::Error error = disk.io(IoOp::Write, first, buffer.data(), 900);
    EXPECT_TRUE(error.failed());
    return Fdisk::isRestWritten(error);
  };
  medium.unwritable = {100, 101, 500};
  answer = errorAbort;
  EXPECT_FALSE(isRestWritten(0));
  answer = errorIgnoreAll;
  EXPECT_TRUE(isRestWritten(0));
  // Three sectors given up and 124 behind the end of the transfer keep their sevens: 127 * 512
  // bytes.
  EXPECT_EQ(std::ranges::count(medium.bytes(), std::byte{7}), (3 + 1024 - 900) * 512);

  // Hardly any of a dead area is tried, and nothing more of a disk that takes nothing at all.
  for (std::uint64_t sector = 100; sector < 800; ++sector) medium.unwritable.insert(sector);
  medium.writes = 0;
  EXPECT_TRUE(isRestWritten(0));
  EXPECT_LT(medium.writes, 400u);
  medium.writesLeft = 0;
  // Allows up to 100 transfers until one no longer reports the rest as written.
  for (int tries = 0; isRestWritten(0); ++tries) ASSERT_LT(tries, 100);

  // The next commit may find it plugged in again.
  medium.writesLeft = 1000;
  medium.unwritable = {0};
  // Starts afresh although commit still lives, so sector 0 counts as one given up and the rest
  // gets written.
  const AskAboutFailedSectors next;
  EXPECT_TRUE(isRestWritten(0));
}

TEST_F(ModelTransfer, NobodyCancelsWhereThereIsNoWayBack) {
  AskAboutFailedSectors commit;
  medium.unwritable = {300};
  answer = errorAbort;
  // While this lives an abort stops nothing: sector 300 is left out, the rest is written, and the
  // read after it gets through without a second question. The abort is still remembered for
  // isCancelDue.
  const Fdisk::NoWayBack half;
  EXPECT_FALSE(isCancelDue());
  EXPECT_TRUE(Fdisk::isRestWritten(disk.io(IoOp::Write, 0, buffer.data(), 900)));
  EXPECT_TRUE(disk.io(IoOp::Read, 0, buffer.data(), 900).ok());
  EXPECT_EQ(questions.size(), 1u);
  EXPECT_TRUE(isCancelDue());
}

TEST_F(ModelTransfer, AFailureOfTheWholeDiskIsNoMatterOfSectors) {
  AskAboutFailedSectors commit;
  answer = errorAbort;
  // Sectors 1000 to 1999 run past the 1024 of the medium. The hook would answer with an abort, so
  // isCancelDue staying false shows that it wasn't asked.
  EXPECT_EQ(disk.io(IoOp::Read, 1000, buffer.data(), 1000).code(), Common::ErrorCode::filePosition);
  EXPECT_FALSE(isCancelDue());
  EXPECT_EQ(disk.unreadableSectors(), 0u);
}

TEST_F(ModelTransfer, AHookThatThrowsHasNotAnswered) {
  setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                          const Common::Error& error) -> std::uint32_t { throw error; });
  AskAboutFailedSectors commit;
  EXPECT_TRUE(disk.io(IoOp::Read, 100, buffer.data(), 1).failed());
}

}  // namespace
