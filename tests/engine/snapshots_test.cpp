// Volumes stay readable as they were while this program overwrites them.
#include <gtest/gtest.h>

#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <random>
#include <thread>

#include "engine/local/win_vol_handler.h"
#include "engine/model/notify.h"
#include "engine/model_support.h"
#include "fdisk/snapshot_volume.h"
#include "platform/linux/disks/private_mount.h"
#include "platform/linux/voltrax_snapshots.h"
#include "platform/voltrax_test_support.h"
#include "resizer/fs_type.h"
#include "resizer/recognition.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

constexpr std::uint64_t largeSectors = 40960, smallSectors = 8192;  // saved by the group, and kept by the library
// Both values count sectors. Cluster n begins at origin + n * clusterSize, so cluster 1 covers
// sectors 71 to 78, and the 63 sectors before cluster 0 belong to no cluster.
constexpr std::uint64_t clusterSize = 8, origin = 63;

using Sectors = std::vector<char>;

/// A disk with a large and a small partition full of noise, and another large one on a second disk. They are images, or
/// devices of the kernel.
class Snapshots : public testing::TestWithParam<bool> {
 protected:
  // The doubled backslashes leave the line breaks to printf, which feeds sfdisk. The small
  // partition begins right where the first ends, at 2048 + 40960 = 43008.
  static constexpr const char* first = "label:dos\\n2048,40960,83\\n43008,8192,83\\n";
  static constexpr const char* second = "label:dos\\n2048,40960,83\\n";

  void SetUp() override {
    if (GetParam()) {
      SKIP_WITHOUT_LOOP_DEVICES();
      for (const char* table : {first, second}) devices_.push_back(std::make_unique<LoopDevice>(32 << 20, table));
      disks_.emplace(devices_[0]->path() + ":" + devices_[1]->path(), faults_);
    } else {
      for (const char* table : {first, second}) {
        images_.push_back(std::make_unique<Volume>(32 << 20));
        images_.back()->run("printf '" + std::string(table) + "' | sfdisk -q");
      }
      disks_.emplace(images_[0]->path() + ":" + images_[1]->path(), faults_);
    }
    std::uint32_t count = 0;
    EXPECT_TRUE(vxGetVolumes(count).ok());
    // Volume numbers count from 1, the vectors from 0: index 0 is the first disk's large
    // partition, 1 its small one, 2 the large one of the second disk.
    for (std::uint32_t number = 1; number <= 3; ++number) {
      VxVolumeHandle& volume = volumes_.emplace_back();
      EXPECT_EQ(textOf(vxOpenVolume(number, volume)), "");
      const std::uint64_t sectors = infoOf(number).count;
      Sectors& contents = contents_.emplace_back(sectors * 512);
      std::ranges::generate(contents, [&] { return static_cast<char>(random_()); });
      EXPECT_TRUE(vxWriteVolume(*volume, 0, sectors, contents.data()).ok());
      handlers_.emplace_back(new win_vol_handler(0, volume));
      snapshots_.push_back(handlers_.back()->createSnapshotVolume());
    }
  }

  // Joins the three snapshots through different members and creates them with one call. That call
  // goes to snapshot 1, which joined nobody itself; a second creation through another member has
  // to fail.
  void freeze() {
    EXPECT_TRUE(snapshots_[0]->joinGroup(snapshots_[1].get()));
    EXPECT_TRUE(snapshots_[2]->joinGroup(snapshots_[0].get()));
    ASSERT_EQ(textOf(snapshots_[1]->control(Fdisk::SnapshotVolume::creates)), "");
    EXPECT_TRUE(snapshots_[0]->control(Fdisk::SnapshotVolume::creates).failed());
  }
  // Comes after freeze(). Without a bitmap the whole volume is to read as before, even the rest of
  // the division: (40960 - 63) / 8 is 5112 clusters and one sector.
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

  // SetUp reads this, so a derived class fills it in its constructor. Members are destroyed from
  // last to first: the snapshots go before the handlers, handles, disks and images, an order to
  // keep.
  std::string faults_;
  std::minstd_rand random_;
  std::vector<std::unique_ptr<Volume>> images_;
  std::vector<std::unique_ptr<LoopDevice>> devices_;
  std::optional<GivenDisks> disks_;
  std::vector<VxVolumeHandle> volumes_;
  std::vector<Sectors> contents_;
  std::vector<VolHandlerPtr> handlers_;
  std::vector<std::unique_ptr<Fdisk::SnapshotVolume>> snapshots_;
};
INSTANTIATE_TEST_SUITE_P(Of, Snapshots, testing::Bool(),
                         [](const auto& isDevice) { return isDevice.param ? "Devices" : "Images"; });

TEST_P(Snapshots, AGroupReadsAsBeforeWhileItsVolumesAreOverwritten) {
  const int rounds = GetParam() ? 300 : 3000;  // nothing caches a device
  freeze();
  std::atomic<bool> stops = false;
  std::atomic<int> writes = 0;
  // It begins before the group is ready: these writes have to wait.
  std::thread writer([&] {
    // random_ belongs to the reading thread, and a generator can't be shared between threads
    // without a lock.
    std::minstd_rand random(7);
    for (; !stops || writes < rounds; ++writes) {
      const std::size_t volume = random() % 3;
      const std::uint64_t count = random() % 200 + 1;
      overwrite(volume, random() % (contents_[volume].size() / 512 - count), count);
    }
  });
  start();
  for (int i = 0; i < rounds; ++i) {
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

TEST_P(Snapshots, HaveSoundFileSystemsWhileThoseOfTheirVolumesAreOverwritten) {
  // With -s 1 the 8192 sectors of the small volume give FAT16 about 8000 clusters; two sectors to
  // a cluster would leave fewer than the 4085 it needs.
  const std::pair<const char*, std::uint32_t> fileSystems[] = {{"mkfs.ext4 -q", resizer::FSType::ext4},
                                                               {"mkfs.fat -F 16 -s 1", resizer::FSType::fat16},
                                                               {"mkntfs -qQF", resizer::FSType::ntfs}};
  for (std::size_t volume = 0; volume < 3; ++volume) {
    Sectors& contents = contents_[volume];
    Volume made = makeVolume(fileSystems[volume].first, contents.size());
    ASSERT_TRUE(made.io(IoOp::Read, 0, contents.data(), made.sectors()).ok());
    ASSERT_TRUE(vxWriteVolume(*volumes_[volume], 0, made.sectors(), contents.data()).ok());
  }
  freeze();
  std::thread writer([&] {
    for (std::size_t volume = 3; volume-- > 0;) overwrite(volume, 0, contents_[volume].size() / 512);
  });
  for (std::size_t volume = 0; volume < 3; ++volume) {
    resizer::GenericPartitionInfo partition;
    partition.candidates = resizer::allTypes;
    EXPECT_EQ(textOf(resizer::CheckPartitionSnapshot(partition, snapshots_[volume].get())), "");
    EXPECT_EQ(partition.type, fileSystems[volume].second);
  }
  writer.join();
}

TEST_P(Snapshots, OnlyClustersThatWillBeReadAreSaved) {
  freeze();
  for (std::size_t volume = 0; volume < 3; ++volume) {
    // 0x55 has bits 0, 2, 4 and 6 set, counted from the lowest: of the eight clusters, those with
    // even numbers are kept.
    const std::byte everySecond[] = {std::byte{0x55}};
    EXPECT_EQ(textOf(snapshots_[volume]->setBitmap(origin, clusterSize, 8, everySecond)), "");
    EXPECT_TRUE(snapshots_[volume]->setBitmap(origin, clusterSize, 8, everySecond).failed());
  }
  // This is a loop of its own, as writes wait until the whole group is ready. Sectors 0 to 94 are
  // overwritten, thus clusters 0 to 3. Cluster 1 at 71 can't be read because it wasn't kept;
  // cluster 2, from 79 to 86, reads as before.
  for (std::size_t volume = 0; volume < 3; ++volume) {
    overwrite(volume, 0, origin + 4 * clusterSize);
    EXPECT_EQ(isUnchanged(volume, 0, origin + clusterSize), true);
    EXPECT_EQ(isUnchanged(volume, origin + clusterSize, 1), std::nullopt);
    EXPECT_EQ(isUnchanged(volume, origin + 2 * clusterSize, clusterSize), true);
  }
}

TEST_P(Snapshots, AFullStoreMakesReadsFailAndLetsWritesGoOn) {
  freeze();
  start();
  // The disks' files end below the limit, what both large volumes hold doesn't.
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  // Without this the signal for exceeding the limit would end the process; ignored, it leaves the
  // write to fail with an error.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  // 33 MiB is above the 32 MiB of a disk, so writes to the images pass. A large volume has 20 MiB:
  // the store can take one of them but not both, so the write to volume 2 overfills it.
  const rlimit limit{33 << 20, before.rlim_max};
  setrlimit(RLIMIT_FSIZE, &limit);
  overwrite(0, 0, largeSectors);
  EXPECT_EQ(isUnchanged(0, 0, largeSectors), true);
  overwrite(2, 0, largeSectors);
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  // All three fail: volume 0, which has just read well, and also volume 1, which was not
  // overwritten. They are lost as a group.
  for (std::size_t volume = 0; volume < 3; ++volume) EXPECT_EQ(isUnchanged(volume, 0, smallSectors), std::nullopt);
}

/// A sector of the first partition can't be read.
class SnapshotsOfADamagedDisk : public Snapshots {
 protected:
  // The partition begins at 2048, so these are its sectors 1000 to 1007, which the test
  // overwrites. Only reads fail, so SetUp can still fill the volume.
  SnapshotsOfADamagedDisk() { faults_ = "disk 1 read at 3048-3055 fails"; }
};
INSTANTIATE_TEST_SUITE_P(Of, SnapshotsOfADamagedDisk, testing::Values(false));

TEST_P(SnapshotsOfADamagedDisk, GiveNoZerosForWhatWasNotSaved) {
  setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                          const Common::Error&) -> std::uint32_t { return errorIgnoreAll; });
  freeze();
  start();
  overwrite(0, 1000, 8);
  // Sector 20000 is far from the damage and volume 2 is on the other disk, yet both reads must
  // fail. Volume 1 is left out since it has only 8192 sectors.
  for (const std::size_t volume : {0, 2}) EXPECT_EQ(isUnchanged(volume, 20000, 8), std::nullopt) << volume;
  setErrorCallBackHook(nullptr);
}

TEST_P(Snapshots, MakeTheFolderThatTheirStoreIsToLieIn) {
  const TemporaryFolder folder;
  const std::string made = folder.path() + "/new";
  const char* const before = std::getenv("TMPDIR");
  // Copied because setenv may invalidate the pointer from getenv. Afterwards the pointer is only
  // compared with null, to tell an unset variable from an empty one.
  const std::string old = before ? before : "";
  setenv("TMPDIR", made.c_str(), 1);
  freeze();
  start();
  overwrite(0, 0, 100);
  EXPECT_EQ(isUnchanged(0, 0, 100), true);
  before ? setenv("TMPDIR", old.c_str(), 1) : unsetenv("TMPDIR");
  EXPECT_EQ(std::filesystem::status(made).permissions(), std::filesystem::perms::owner_all);
}

TEST_P(Snapshots, WritesDontWaitForASnapshotThatIsGone) {
  freeze();
  for (std::size_t volume = 1; volume < 3; ++volume) {
    // Snapshot 0 gets no bitmap, so the group isn't ready. Volume 1 has just 8192 sectors, but the
    // larger count has to be accepted.
    EXPECT_EQ(textOf(snapshots_[volume]->setBitmap(0, 1, largeSectors, nullptr)), "");
  }
  std::thread writer([&] { overwrite(0, 5, 1); }), other([&] { overwrite(2, 5, 1); });
  // Both writers may be waiting here, even that of volume 2, whose own snapshot has its bitmap.
  // Destroying snapshot 0 has to release them, or the joins would hang.
  snapshots_[0].reset();  // the last that wasn't ready
  writer.join();
  other.join();
  EXPECT_EQ(isUnchanged(1, 0, 10), true);
  EXPECT_EQ(isUnchanged(2, 0, 10), true);
}

TEST_P(Snapshots, OfSomebodyElseCanBeAdopted) {
  for (std::size_t volume = 0; volume < 2; ++volume) {
    VxSnapshotHandle made;
    ASSERT_EQ(textOf(vxCreateSnapshotEx(volumes_[volume], made)), "");
    Fdisk::SnapshotVolume& adopting = *snapshots_[volume];
    ASSERT_EQ(textOf(adopting.adoptSnapshot(made)), "");
    EXPECT_TRUE(adopting.adoptSnapshot(made).failed());
    EXPECT_EQ(adopting.getSnapshotHandle(), made);
    EXPECT_EQ(textOf(adopting.setBitmap(0, 1, largeSectors, nullptr)), "");
    overwrite(volume, 0, 50);
    EXPECT_EQ(isUnchanged(volume, 0, 100), true) << volume;
    snapshots_[volume].reset();
    overwrite(volume, 50, 50);
    vxClose(made);
  }
}

TEST_P(Snapshots, OutliveTheLocksOfTheEngine) {
  ASSERT_TRUE(handlers_[0]->lock(volumeLockOrdinary, 0, true).ok());
  // Made anew while the handler holds its lock, since the snapshot takes the lock over when it is
  // created. The one from SetUp was made without it.
  snapshots_[0] = handlers_[0]->createSnapshotVolume();
  EXPECT_EQ(handlers_[0]->lockState, 0u) << "it is the snapshot's now";
  freeze();
  start();
  for (const VolHandlerPtr& handler : handlers_) {
    EXPECT_TRUE(handler->lock(volumeLockOrdinary, 0, true).ok());
    EXPECT_TRUE(handler->releaseLocks(volumeLockOrdinary).ok());
  }
  for (std::size_t volume = 0; volume < 3; ++volume) {
    overwrite(volume, 0, 50);
    EXPECT_EQ(isUnchanged(volume, 0, 100), true) << volume;
  }
  // Images have no partition device to mount. On a device the mount has to fail although the
  // handlers have released their locks, since the snapshot still holds the partition.
  if (!GetParam()) return;
  EXPECT_THROW(runTool("mount " + devices_[0]->partition(1) + " /mnt"), std::runtime_error);
}

TEST(SnapshotsOfDevices, AreNotMadeOfWhatTheKernelWritesTo) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const TestModel model;
  const LoopDevice disk(32 << 20, "2048,20480,83\\n22528,20480,83\\n");
  const GivenDisks disks(disk.path());
  std::uint32_t count = 0;
  ASSERT_TRUE(vxGetVolumes(count).ok());
  for (const int number : {1, 2}) runTool("mkfs.ext4 -q " + disk.partition(number));
  const auto handlerOf = [](std::uint32_t number) {
    VxVolumeHandle volume;
    EXPECT_TRUE(vxOpenVolume(number, volume).ok());
    return VolHandlerPtr(new win_vol_handler(0, volume));
  };
  const auto freeze = [](vol_handler& handler) {
    auto snapshot = handler.createSnapshotVolume();
    return snapshot->control(Fdisk::SnapshotVolume::creates).ok() ? std::move(snapshot) : nullptr;
  };
  const VolHandlerPtr idle = handlerOf(1), used = handlerOf(2);
  const MountedFolder mounted(disk.partition(2));
  EXPECT_FALSE(used->canSnapshot());
  EXPECT_FALSE(freeze(*used));
  {
    // One mounted member makes the creation fail for the idle leader too. The block ends both
    // snapshots before volume 1 is mounted below.
    const auto leading = idle->createSnapshotVolume(), joining = used->createSnapshotVolume();
    ASSERT_TRUE(leading->joinGroup(joining.get()));
    constexpr std::uint32_t notAdded = 0x10C448;
    EXPECT_EQ(leading->control(Fdisk::SnapshotVolume::creates).code(), notAdded);
  }

  // A mount of this program's own.
  const VxDriveHandle drive = disks.open();
  std::unique_ptr<vx::PrivateMount> own;
  // Sectors 2048 to 22527 are partition 1, that of the idle volume. Mount and snapshot exclude
  // each other both ways, so the last line tries to mount while the snapshot is alive.
  ASSERT_EQ(textOf(vx::PrivateMount::create(*drive, 2048, 20480, "ext4", own)), "");
  EXPECT_FALSE(idle->canSnapshot());
  EXPECT_FALSE(freeze(*idle));
  own.reset();
  EXPECT_TRUE(idle->canSnapshot());
  const auto snapshot = freeze(*idle);
  EXPECT_TRUE(snapshot);
  EXPECT_TRUE(vx::PrivateMount::create(*drive, 2048, 20480, "ext4", own).failed());
}

}  // namespace
