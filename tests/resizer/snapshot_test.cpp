/*
 * Runs the partition check against a fake snapshot that records what the check does to it. Reads
 * pass through to a volume made by real tools, while a call without a buffer gives sectors up for
 * good. One test keeps the partition's own drive apart, which must stay unread; the other shows
 * that no sector is read after it was given up. The lock decides whether a bitmap is announced, so
 * it has to be set before the check starts.
 */
#include <gtest/gtest.h>

#include <set>

#include "fdisk/snapshot_volume.h"
#include "resizer/recognition.h"
#include "support/memory_disk.h"
#include "support/volume.h"

namespace {

class FrozenVolume : public Fdisk::SnapshotVolume {
 public:
  explicit FrozenVolume(Volume& volume) : volume_(volume) {
    sectorSize_ = volume.sectorSize();
    lastSector_ = volume.lastSector();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // A null buffer means that the sectors may be forgotten; with a buffer, a sector counts as
    // read too late if an earlier call forgot it.
    for (std::uint64_t sector = first; sector < first + count; ++sector) {
      if (!buffer) forgotten.insert(sector);
      if (buffer) readTooLate += forgotten.contains(sector);
    }
    return buffer ? volume_.io(operation, first, buffer, count) : Common::Error();
  }
  Common::Error control(std::uint32_t) override { return {}; }
  Common::Error setBitmap(std::uint64_t, std::uint64_t, std::uint64_t clusters, const std::byte*) override {
    announced = clusters;
    return refusal;
  }
  Common::Error nextPendingRead(SnapshotVolume*& volume, std::uint64_t&) override {
    volume = nullptr;
    return {};
  }
  Common::Error getOpenedFileIds(std::vector<std::uint64_t>&) override { return {}; }
  Common::Error getVolumeStat(std::uint64_t& stamp) override {
    stamp = 7;
    return {};
  }
  bool isLocked() const override { return locked; }

  std::set<std::uint64_t> forgotten;
  std::uint64_t readTooLate = 0;
  bool locked = true;
  std::uint64_t announced = 0;
  Common::Error refusal;

 private:
  Volume& volume_;
};

TEST(Snapshot, IsCheckedInThePartitionsSteadAndToldWhatWillBeRead) {
  Volume volume = makeVolume("mkswap", 1 << 20);
  FrozenVolume snapshot(volume);
  // Never filled with a swap area, so the type found below can only come from the snapshot.
  MemoryDisk live(4096);
  resizer::GenericPartitionInfo partition;
  partition.drive = &live;
  partition.start = 2048;
  partition.size = 2048;
  partition.candidates = resizer::allTypes;
  EXPECT_TRUE(resizer::CheckPartitionSnapshot(partition, &snapshot).ok());
  EXPECT_EQ(std::tuple(partition.type, partition.verified, partition.start, partition.snapshotState),
            std::tuple(resizer::FSType::linuxSwap, true, 2048u, 7u));
  EXPECT_EQ(std::tuple(partition.drive, live.reads, snapshot.announced), std::tuple(&live, 0u, 0u));
  EXPECT_EQ(partition.processorValues[4], 0u) << "it has no folders";

  snapshot.locked = false;
  snapshot.refusal = resizer::BadBlocks();
  EXPECT_EQ(resizer::CheckPartitionSnapshot(partition, &snapshot).code(), resizer::ErrorCode::snapshotError);
  // 1 MiB holds 256 pages of 4096 bytes; the count arrives before the refusal ends the check.
  EXPECT_EQ(snapshot.announced, 256u);
  EXPECT_FALSE(partition.verified);
}

TEST(Snapshot, OfFatIsNotAskedForWhatItWasToldToForget) {
  Volume volume = makeVolume("mkfs.fat -F 32 -s 1", 40 << 20);
  volume.run("v={}; mmd -i $v $(seq -f ::%g 40) ::1/inner; head -c 9000 /dev/zero | mcopy -i $v - ::1/inner/file");
  FrozenVolume snapshot(volume);
  snapshot.locked = false;
  resizer::GenericPartitionInfo partition;
  partition.drive = &volume;
  partition.start = 2048;
  partition.size = volume.sectors();
  partition.candidates = resizer::allTypes;
  EXPECT_TRUE(resizer::CheckPartitionSnapshot(partition, &snapshot).ok());
  EXPECT_EQ(std::tuple(partition.processorValues[3], partition.bootRecordCopies[0]), std::tuple(1u, 2048u + 6));
  EXPECT_EQ(snapshot.readTooLate, 0u);
  // With one sector per cluster, 40 folders and the inner one take at least 41, and 9000 bytes
  // fill 18 clusters of 512.
  EXPECT_GT(snapshot.forgotten.size(), 41 + 18u);
}

}  // namespace
