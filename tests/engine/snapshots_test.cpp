// Volumes stay readable as they were while this program overwrites them.
#include <gtest/gtest.h>

#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <random>
#include <thread>

#include "engine/local/win_snapshot_volume.h"
#include "engine/local/win_vol_handler.h"
#include "platform/voltrax_test_support.h"
#include "support/volume.h"

namespace {

constexpr std::uint64_t largeSectors = 40960, smallSectors = 8192;  // saved by the group, and kept by the library
constexpr std::uint64_t clusterSize = 8, origin = 63;

using Sectors = std::vector<char>;

/// A disk with a large and a small partition full of noise, and another large one on a second disk.
class Snapshots : public testing::Test {
 protected:
  Snapshots() {
    first_.run("printf 'label:dos\n2048,40960,83\n43008,8192,83\n' | sfdisk -q");
    second_.run("printf 'label:dos\n2048,40960,83\n' | sfdisk -q");
    disks_.emplace(first_.path() + ":" + second_.path());
    std::uint32_t count = 0;
    EXPECT_TRUE(vxGetVolumes(count).ok());
    for (std::uint32_t number = 1; number <= 3; ++number) {
      VxVolumeHandle& volume = volumes_.emplace_back();
      EXPECT_EQ(textOf(vxOpenVolume(number, volume)), "");
      const std::uint64_t sectors = infoOf(number).count;
      Sectors& contents = contents_.emplace_back(sectors * 512);
      std::ranges::generate(contents, [&] { return static_cast<char>(random_()); });
      EXPECT_TRUE(vxWriteVolume(*volume, 0, sectors, contents.data()).ok());
      snapshots_.push_back(std::make_unique<win_snapshot_volume>(VolHandlerPtr(new win_vol_handler(0, volume)), volume,
                                                                 win_snapshot_volume::isMember));
    }
  }

  void freeze() {
    EXPECT_TRUE(snapshots_[0]->joinGroup(snapshots_[1].get()));
    EXPECT_TRUE(snapshots_[2]->joinGroup(snapshots_[0].get()));
    ASSERT_EQ(textOf(snapshots_[1]->control(snapshotCreates)), "");
    EXPECT_TRUE(snapshots_[0]->control(snapshotCreates).failed());
  }
  void start() {
    for (const auto& snapshot : snapshots_) {
      const std::uint64_t clusters = (snapshot->lastSector() + 1 - origin) / clusterSize;
      EXPECT_EQ(textOf(snapshot->setBitmap(origin, clusterSize, clusters, nullptr)), "");
    }
  }

  void overwrite(std::size_t volume, std::uint64_t sector, std::uint64_t count) const {
    const Sectors data(count * 512, 'x');
    EXPECT_EQ(textOf(vxWriteVolume(*volumes_[volume], sector, count, data.data())), "");
  }
  /// Whether the sectors read as they were. A failed read gives nothing.
  std::optional<bool> isUnchanged(std::size_t volume, std::uint64_t sector, std::uint64_t count) const {
    Sectors data(count * 512);
    if (snapshots_[volume]->io(IoOp::Read, sector, data.data(), count).failed()) return std::nullopt;
    return std::ranges::equal(data, std::span(contents_[volume]).subspan(sector * 512, count * 512));
  }

  std::minstd_rand random_;
  const Volume first_{32 << 20}, second_{32 << 20};
  std::optional<GivenDisks> disks_;
  std::vector<VxVolumeHandle> volumes_;
  std::vector<Sectors> contents_;
  std::vector<std::unique_ptr<win_snapshot_volume>> snapshots_;
};

TEST_F(Snapshots, AGroupReadsAsBeforeWhileItsVolumesAreOverwritten) {
  freeze();
  std::atomic<bool> stops = false;
  std::atomic<int> writes = 0;
  // It begins before the group is ready: these writes have to wait.
  std::thread writer([&] {
    std::minstd_rand random(7);
    for (; !stops || writes < 2000; ++writes) {
      const std::size_t volume = random() % 3;
      const std::uint64_t count = random() % 200 + 1;
      overwrite(volume, random() % (contents_[volume].size() / 512 - count), count);
    }
  });
  start();
  for (int i = 0; i < 3000; ++i) {
    const std::size_t volume = random_() % 3;
    const std::uint64_t count = random_() % 300 + 1;
    const std::uint64_t sector = random_() % (contents_[volume].size() / 512 - count);
    ASSERT_EQ(isUnchanged(volume, sector, count), true) << volume << ": " << sector << ", " << count;
  }
  stops = true;
  writer.join();
  for (std::size_t volume = 0; volume < 3; ++volume) {
    overwrite(volume, 0, contents_[volume].size() / 512);
    EXPECT_EQ(isUnchanged(volume, 0, contents_[volume].size() / 512), true) << volume;
  }
}

TEST_F(Snapshots, OnlyClustersThatWillBeReadAreSaved) {
  freeze();
  for (std::size_t volume = 0; volume < 3; ++volume) {
    const std::byte everySecond[] = {std::byte{0x55}};
    EXPECT_EQ(textOf(snapshots_[volume]->setBitmap(origin, clusterSize, 8, everySecond)), "");
    EXPECT_TRUE(snapshots_[volume]->setBitmap(origin, clusterSize, 8, everySecond).failed());
  }
  for (std::size_t volume = 0; volume < 3; ++volume) {
    overwrite(volume, 0, origin + 4 * clusterSize);
    EXPECT_EQ(isUnchanged(volume, 0, origin + clusterSize), true);
    EXPECT_EQ(isUnchanged(volume, origin + clusterSize, 1), std::nullopt);
    EXPECT_EQ(isUnchanged(volume, origin + 2 * clusterSize, clusterSize), true);
  }
}

TEST_F(Snapshots, AFullStoreMakesReadsFailAndLetsWritesGoOn) {
  freeze();
  start();
  // The disks' files end below the limit, what both large volumes hold doesn't.
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  const rlimit limit{33 << 20, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  overwrite(0, 0, largeSectors);
  EXPECT_EQ(isUnchanged(0, 0, largeSectors), true);
  overwrite(2, 0, largeSectors);
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  for (std::size_t volume = 0; volume < 3; ++volume) EXPECT_EQ(isUnchanged(volume, 0, smallSectors), std::nullopt);
}

TEST_F(Snapshots, WritesDontWaitForASnapshotThatIsGone) {
  freeze();
  std::thread writer([&] { overwrite(0, 5, 1); });
  snapshots_[0].reset();
  writer.join();
  EXPECT_EQ(isUnchanged(1, 0, 1), true);
}

}  // namespace
