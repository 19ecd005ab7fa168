/*
 * Checks a driver's block cache: that it shows the right bytes, in which order changes reach the
 * disk, and what remains after failures. Work goes through Run, which turns its errors into codes;
 * changes wait in the cache, and TestDisk counts and logs what arrives at the image. The first
 * change puts a mark into sector 0 and syncs it before other writes, and a flush without failures
 * takes it away again. Many tests compare the log as text.
 */
#include <gmock/gmock.h>

#include <random>

#include "fsdrivers/mounted_volume.h"
#include "fsdrivers/test_disk.h"
#include "fsdrivers/toy_driver.h"
#include "support/memory_disk.h"

namespace {

using namespace Common::ErrorCode;
using testing::ElementsAre;

class BlockCache : public testing::Test {
 protected:
  // Tests join several of these codes with |, which gives 0 only if each of them is 0.
  template <class Work>
  std::uint32_t run(Work work) {
    return driver->Run(work).code();
  }
  std::uint32_t flush() {
    return run([&] { driver->Flush(); });
  }
  std::uint32_t change(std::uint64_t sector, WritePhase phase) {
    return run([&] { driver->GetBlocks(sector, 1).store(0, 'x', phase); });
  }
  bool isMarked() const { return volume.sector(0)[0] != std::byte{0}; }
  /// "0 | 5+2 9 |": first sectors, counts above one, and a bar for each sync.
  std::string writes() const {
    // A write whose synced equals its index had all writes before it synced, and so gets a bar in
    // front.
    std::string text;
    for (std::size_t i = 0; const TestDisk::Write& write : disk.log()) {
      if (i != 0) text += write.synced == i ? " | " : " ";
      text += std::to_string(write.sector) +
              (write.after.size() > 512 ? "+" + std::to_string(write.after.size() / 512) : "");
      ++i;
    }
    return text;
  }

  // The order matters: the disk is built on the image and the driver on the disk, and the driver's
  // reference is given up first at the end.
  DiskImage volume{40'000};
  TestDisk disk{volume};
  boost::intrusive_ptr<ToyDriver> driver{new ToyDriver(disk.source())};
};

TEST_F(BlockCache, ShowsTheSameBytesThroughRunsOfAnyShapeAndPastThem) {
  // Starts behind sector 0, which belongs to the mark. The model has room for the last position
  // plus the longest bytes and the longest zeros.
  constexpr std::size_t start = 512, range = 600'000, longest = 150'000;
  std::string model(start + range + 2 * longest, '\0');
  // The fixed seed makes a failing step come back in the next run.
  std::mt19937 random(1);
  disk.keepsWrites = false;
  for (unsigned step = 0; step < 1500; ++step) {
    const std::size_t position = start + random() % range, sector = position / 512;
    // Mostly short, but one in eight may be up to 150,000 bytes, so that requests of very
    // different sizes mix.
    std::string bytes = noise(random() % (random() % 8 ? 3000 : longest), step);
    const auto count = static_cast<std::uint32_t>(1 + random() % 9);
    const std::uint32_t code = run([&] {
      if (step % 3 == 0) {
        const std::size_t zeros = random() % 2 * (random() % (random() % 8 ? 3000 : longest));
        driver->WriteBytes(position, std::as_bytes(std::span(bytes)), zeros);
        model.replace(position, bytes.size() + zeros, bytes + std::string(zeros, '\0'));
      } else if (step % 3 == 1) {
        driver->ReadBytes(position, std::as_writable_bytes(std::span(bytes)));
        EXPECT_TRUE(bytes == model.substr(position, bytes.size())) << step;
      } else {
        const BlockRef blocks = driver->GetBlocks(sector, count);
        EXPECT_EQ(std::memcmp(blocks.bytes().data(), &model[sector * 512], count * 512), 0) << step;
        // Changes cache and model together. c_str() also yields a byte when bytes is empty.
        blocks.store(7, model[sector * 512 + 7] = bytes.c_str()[0], WritePhase::names);
      }
      if (step % 400 == 0) driver->Flush();
    });
    ASSERT_EQ(code, 0u);
  }
  ASSERT_EQ(flush(), 0u);
  // Whole sectors only: 900,512 bytes are cut to 1758 * 512 = 900,096. Sector 0 is compared as
  // well, so the mark must be gone after the flush.
  std::string onDisk(model.size() / 512 * 512, '\0');
  ASSERT_TRUE(volume.io(IoOp::Read, 0, onDisk.data(), onDisk.size() / 512).ok());
  EXPECT_TRUE(model.starts_with(onDisk));
}

TEST_F(BlockCache, RefusesWhatLeavesTheVolumeOrOverlapsAHeldRun) {
  // Stays held through all the cases: runs of another shape that meet 10 to 13 must be refused,
  // and so must a short at byte 2047, which would end one byte behind the run's 2048.
  const BlockRef held = driver->GetBlocks(10, 4);
  // Some cases overflow: 512 + 1024 + (~0 - 600) wraps to 935, and sector 1 << 55 times 512 wraps
  // to 0. Either would look like a place inside the volume.
  std::byte buffer[1024];
  const std::function<void()> cases[] = {
      [&] { driver->GetBlocks(39'999, 2); },
      [&] { driver->NewBlocks(~0ull, 2); },
      [&] { driver->ReadBytes(40'000 * 512 - 1, buffer); },
      [&] { driver->WriteBytes(512, buffer, ~0ull - 600); },
      [&] { driver->WriteBlocks(buffer, 1ull << 55, 1); },
      [&] { driver->GetBlocks(10, 2); },
      [&] { driver->GetBlocks(13, 4); },
      [&] { driver->RelocateBlock(driver->GetBlocks(20, 1), 11); },
      [&] { held.store(2047, short{1}, WritePhase::names); },
  };
  for (const auto& work : cases) EXPECT_EQ(run(work), fileCorrupt) << &work - cases;
}

TEST_F(BlockCache, WritesTheMarkThenPhaseByPhaseAndFreesSpaceLast) {
  // Sector 6 is changed in three phases, with allocation last, but is written with names: the
  // latest phase counts, not the latest change.
  ASSERT_EQ(change(5, WritePhase::removal) | change(6, WritePhase::data) | change(6, WritePhase::names) |
                change(6, WritePhase::allocation) | change(7, WritePhase::allocation) | change(20, WritePhase::data) |
                change(21, WritePhase::data) | change(30, WritePhase::data) | change(40, WritePhase::data) |
                change(50, WritePhase::data),
            0u);
  // Sector 40 must not be written at all, and what was at 50 goes out as 31, in one write with 30.
  driver->DiscardBlock(40);
  driver->RelocateBlock(driver->GetBlocks(50, 1), 31);
  driver->FreeLater(40, 1);
  // So far only the mark has been written; the changes wait for the flush.
  EXPECT_EQ(writes(), "0");
  EXPECT_TRUE(isMarked());
  EXPECT_THAT(driver->freed, ElementsAre());

  ASSERT_EQ(flush() | flush(), 0u);
  // Data first, then allocation, names and removal, each synced before the next, and the mark's
  // removal at the end. The second flush has nothing to add.
  EXPECT_EQ(writes(), "0 | 20+2 30+2 | 7 | 6 | 5 | 0");
  EXPECT_FALSE(isMarked());
  EXPECT_THAT(driver->freed, ElementsAre(40));
  ASSERT_EQ(change(5, WritePhase::data), 0u);
  EXPECT_TRUE(isMarked());
}

TEST_F(BlockCache, WritesTheRunsThatMeetAnArea) {
  for (const std::uint64_t first : {10, 20, 30, 40}) driver->NewBlocks(first, 4);
  // Sectors 13 to 20 touch the runs at 10 and 20, which are written whole. The empty area meets
  // nothing, and 34 to 39 fits exactly between the runs at 30 and 40.
  std::vector<SectorRun> areas{{13, 8}, {0, 0}, {34, 6}};
  driver->WriteBackAreas(areas);
  EXPECT_EQ(writes(), "0 | 10+4 20+4");
}

TEST_F(BlockCache, TriesAFailedWriteAgainAndLeavesTheMark) {
  ASSERT_EQ(change(5, WritePhase::data) | change(9, WritePhase::data) | change(7, WritePhase::names), 0u);
  driver->FreeLater(40, 1);
  // Hits the write of sector 5. Sector 9 of the same phase still goes out, but 7 waits, as names
  // come after data.
  disk.failingWrite = 2;
  EXPECT_EQ(flush(), fileWriteFailed);
  EXPECT_EQ(writes(), "0 | 9") << "nothing may point to what is missing";
  EXPECT_THAT(driver->freed, ElementsAre());
  EXPECT_EQ(flush(), 0u);
  // The second flush writes only what is left. No write to sector 0 follows, so the mark stays
  // although this flush succeeded.
  EXPECT_EQ(writes(), "0 | 9 5 | 7");
  EXPECT_TRUE(isMarked());
}

TEST_F(BlockCache, StoresTheMarkAgainWhenItsSyncFailed) {
  // The first sync is the mark's own, so the change itself is refused, and the next change has to
  // write the mark again.
  disk.failingSync = 1;
  EXPECT_EQ(change(5, WritePhase::data), fileWriteProtected);
  EXPECT_FALSE(isMarked());
  EXPECT_EQ(change(5, WritePhase::data), 0u);
  EXPECT_TRUE(isMarked());
}

TEST_F(BlockCache, NeverReportsSuccessAfterAFailedSync) {
  ASSERT_EQ(change(5, WritePhase::data), 0u);
  // The next sync from here, as the change above has already synced the mark. Only this one fails,
  // yet the second flush must report it too.
  disk.failingSync = disk.syncs + 1;
  EXPECT_EQ(flush(), fileWriteFailed);
  EXPECT_EQ(flush(), fileWriteFailed);
}

TEST_F(BlockCache, SharesItsMemoryWithOtherDriversAndKeepsWhatIsHeld) {
  // Counts the disk reads that one request causes: 0 means the run was still in the cache.
  const auto readsFor = [&](std::uint64_t sector) {
    const std::uint64_t before = disk.reads;
    EXPECT_EQ(run([&] { driver->GetBlocks(sector, 8); }), 0u);
    return disk.reads - before;
  };
  const BlockRef held = driver->GetBlocks(8, 8);
  EXPECT_EQ(readsFor(16) + readsFor(16), 1u);

  MemoryDisk otherDisk(20'000);
  const DriverPtr other(new ToyDriver({otherDisk, 0, 20'000}));
  // 1500 runs of 4096 bytes, about 6 MB, in another driver push sector 16 out of the shared
  // memory, but not the held run at 8.
  for (std::uint64_t sector = 0; sector < 12'000; sector += 8) other->GetBlocks(sector, 8);
  EXPECT_EQ(readsFor(16), 1u);
  EXPECT_EQ(readsFor(8), 0u);

  // Nobody flushes here, so writes beyond the mark's show that the cache wrote changes back to
  // make room.
  for (std::uint64_t sector = 24; sector < 12'000; sector += 8)
    run([&] { driver->NewBlocks(sector, 8, WritePhase::names); });
  EXPECT_GT(disk.writes, 1u) << "changes don't pile up either";
}

TEST_F(BlockCache, ReadsThroughAnOverlayUntilTheFirstChangeCommitsIt) {
  auto overlay = std::make_unique<MemoryDisk>(100);
  overlay->sector(5)[0] = std::byte{'o'};
  int commits = 0;
  // Brings the sector into the cache beforehand, so the overlay is seen only if setting it drops
  // the old bytes.
  driver->GetBlocks(5, 1);
  // The first commit fails and the later ones succeed.
  driver->SetDeviceOverlay(std::move(overlay), [&] { return ++commits == 1 ? FileNotReady() : Common::Error(); });
  EXPECT_EQ(driver->GetBlocks(5, 1).load<char>(0), 'o');
  EXPECT_EQ(flush() + commits, 0u);

  const std::vector<std::byte> large(100'000);
  // The failed commit stops the write before anything reaches the disk. The overlay is kept, so
  // the same write can commit at the second try, after which no third commit follows.
  EXPECT_EQ(run([&] { driver->WriteBytes(5120, large); }), fileWriteFailed);
  EXPECT_EQ(disk.writes, 0u);
  EXPECT_EQ(run([&] { driver->WriteBytes(5120, large); }) | flush(), 0u);
  EXPECT_EQ(commits, 2);
}

}  // namespace
