/*
 * Passes transfers on to a DiskImage, shifted by the neighbour in front, and makes chosen ones
 * fail. Writes are logged with the bytes before and after them, so that sync can lose the unsynced
 * ones and atEveryCut can replay the states that a power cut may leave.
 */
#include "fsdrivers/test_disk.h"

#include <gtest/gtest.h>

#include <set>

namespace {

Common::Error deviceError() { return Common::ErrorRecord::createSystemStatus(Common::errnoToWin32(EIO)); }

}  // namespace

TestDisk::TestDisk(DiskImage& volume) : volume_(volume) {
  sectorSize_ = volume.sectorSize();
  lastSector_ = volume.lastSector() + 2 * neighbourSectors;
}

Common::Error TestDisk::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  // Below 63 this wraps to a huge number, so the next test catches the neighbour in front too.
  const std::uint64_t sector = first - neighbourSectors;
  if (sector > volume_.lastSector() || count > volume_.lastSector() + 1 - sector) {
    ADD_FAILURE() << "a transfer leaves the volume: " << first << " + " << count;
    return deviceError();
  }
  const std::span bytes(static_cast<std::byte*>(buffer), count * sectorSize_);
  const auto touches = [&](const std::optional<std::uint64_t>& place) {
    return place && *place >= sector && *place - sector < count;
  };
  if (operation == IoOp::Read) {
    if (++reads != failingRead && !touches(unreadableSector)) return volume_.io(operation, sector, buffer, count);
    std::ranges::fill(bytes, std::byte{0});
    return deviceError();
  }

  if (++writes == failingWrite || isWriteProtected || touches(badSector)) return deviceError();
  if (touches(unreadableSector)) unreadableSector.reset();
  if (keepsWrites) {
    Write& write = log_.emplace_back(Write{sector, {}, {bytes.begin(), bytes.end()}, synced_});
    // The old bytes must be read before setSector, and straight from volume_, where no count or
    // fault applies.
    write.before.resize(bytes.size());
    EXPECT_TRUE(volume_.io(IoOp::Read, sector, write.before.data(), count).ok());
  }
  volume_.setSector(sector, bytes);
  return {};
}

Common::Error TestDisk::sync() {
  if (++syncs == failingSync || (losesSync && losesSync())) {
    // From the newest back, so that a sector written twice ends with its oldest bytes.
    for (; log_.size() > synced_; log_.pop_back()) volume_.setSector(log_.back().sector, log_.back().before);
    return deviceError();
  }
  synced_ = log_.size();
  return {};
}

void TestDisk::undo() {
  for (auto write = log_.rbegin(); write != log_.rend(); ++write) volume_.setSector(write->sector, write->before);
}

void atEveryCut(TestDisk& disk, const std::function<void()>& check) {
  // This is the live log, so check must not write to the disk: the loop would grow with it.
  const std::vector<TestDisk::Write>& log = disk.log();
  for (std::size_t last = 0; last < log.size() && !testing::Test::HasFailure(); ++last) {
    // If write 5 began when 3 were synced, the states are 0 to 2 with 5, then 0 to 4 with 5. The
    // set merges the two when they are equal.
    for (const std::size_t before : std::set{log[last].synced, last}) {
      SCOPED_TRACE("the first " + std::to_string(before) + " writes and write " + std::to_string(last));
      disk.undo();
      for (std::size_t i = 0; i < before; ++i) disk.redo(log[i]);
      disk.redo(log[last]);
      EXPECT_NO_THROW(check());
    }
  }
}
