/*
 * Runs the disk library over loop devices, so that the kernel, real mounts and the locks of other
 * processes take part. A test makes a device, gives its path to the library, and then changes,
 * mounts or locks it with outside tools, comparing what the library reports with what the kernel
 * shows. The objects are undone in reverse order, so a mount ends before the library does, and the
 * library before its device goes. Where loop devices can't be had, the tests are skipped.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "common/threads.h"
#include "fdisk/buffer.h"
#include "platform/linux/unique_fd.h"
#include "platform/voltrax_test_support.h"
#include "support/loop_device.h"
#include "support/volume.h"
#include "texts/drive_errors.h"

namespace {

using testing::HasSubstr;

/// A new file system on the device, mounted.
struct Mounted : MountedFolder {
  // The comma makes the order certain: mkfs has finished before the base class mounts the device.
  explicit Mounted(const std::string& device) : MountedFolder((runTool("mkfs.ext4 -q " + device), device)) {}
};

/// The partitions of the kernel as "number first count".
std::string partitionsOf(const LoopDevice& disk) {
  // substr(5) cuts off "/dev/", and ls -v sorts by number, so 10 comes after 9. Start and size are
  // in sectors of 512 bytes whatever the device uses.
  return runTool("for p in $(ls -v /sys/block/" + disk.path().substr(5) +
                 "/*/partition); do d=$(dirname $p); echo $(cat $p $d/start $d/size); done");
}

std::vector<std::string> mountPointsOf(std::uint32_t volume) {
  VxVolumeHandle handle;
  std::vector<std::string> points;
  EXPECT_TRUE(vxOpenVolume(volume, handle).ok() && vxGetMountPoints(*handle, points).ok());
  return points;
}

TEST(VoltraxDevice, KernelFollowsTheTableAroundMountedPartitions) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice disk(64 << 20, "label: dos\\n2048,20480,83\\n40960,20480,83\\n");
  const GivenDisks disks(disk.path());
  const VxDriveHandle drive = disks.open();
  const Mounted first(disk.partition(1));

  // A partition comes, another goes, and the mounted one stays as it is.
  const std::string change = "' | sfdisk -q --force --no-reread --no-tell-kernel " + disk.path();
  const std::string primary = "printf '2048,20480,83\\n24576,8192,83\\n65536,60000,5\\n";
  runTool(primary + "67584,8192,7\\n" + change);
  EXPECT_EQ(textOf(vxInvalidateDrive(*drive)), "");
  EXPECT_EQ(partitionsOf(disk), "1 2048 20480\n2 24576 8192\n3 65536 2\n5 67584 8192\n");
  runTool(primary + "65537,8192,7\\n" + change);
  EXPECT_EQ(textOf(vxInvalidateDrive(*drive)), "");
  // The kernel takes no overlapping partitions. The extended one at 65536 is shown with 2 sectors,
  // but with only 1 when the logical one starts at 65537.
  EXPECT_EQ(partitionsOf(disk), "1 2048 20480\n2 24576 8192\n3 65536 1\n5 65537 8192\n");
  std::uint32_t count = 0;
  ASSERT_TRUE(vxGetVolumes(count).ok());
  EXPECT_EQ(mountPointsOf(1), std::vector{first.path()});

  // Only the one in use can't go.
  runTool("printf '67584,8192,7\\n" + change);
  const Common::Error error = vxInvalidateDrive(*drive);
  EXPECT_EQ(vxStatus(error), VxStatus::accessDenied);
  EXPECT_THAT(textOf(error), HasSubstr("in use"));
  EXPECT_EQ(partitionsOf(disk), "1 2048 20480\n");
}

TEST(VoltraxDevice, MountedPartitionsAreNotWrittenTo) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice disk(64 << 20, "2048,20480,83\\n40960,20480,83\\n");
  const GivenDisks disks(disk.path());
  const VxDriveHandle drive = disks.open();
  Fdisk::AlignedBuffer sectors(2 * 512);
  const auto write = [&](std::uint64_t first) { return vxStatus(vxWriteDrive(*drive, first, 2, sectors.data())); };
  {
    const Mounted mounted(disk.partition(1));
    // Each write covers two sectors and the mounted partition covers 2048 to 22527. So 2047
    // reaches its first sector and 22527 is its last, while 1 and 22528 lie wholly outside. 40960
    // is in the partition that isn't mounted.
    EXPECT_EQ(write(2047), VxStatus::accessDenied);
    EXPECT_EQ(write(22527), VxStatus::accessDenied);
    EXPECT_EQ(write(1), 0u);
    EXPECT_EQ(write(22528), 0u);
    EXPECT_EQ(write(40960), 0u);

    std::uint32_t count = 0, number = 0;
    ASSERT_TRUE(vxGetVolumes(count).ok());
    std::ofstream(mounted.path() + "/letter") << "text";
    EXPECT_TRUE(vxGetVolumeNumber(mounted.path() + "/letter", number).ok());
    EXPECT_EQ(infoOf(number).path, disk.partition(1));
    VxVolumeHandle volume;
    ASSERT_TRUE(vxOpenVolume(number, volume).ok());
    EXPECT_EQ(vxStatus(vxLockVolume(*volume)), VxStatus::accessDenied);
    const std::string other = "flock --nonblock " + disk.partition(1) + " true";
    // The plain lock is refused while the volume is mounted. This one is granted, and it still
    // keeps out others who ask for a lock with flock.
    EXPECT_EQ(textOf(vxLockVolume(*volume, vxLockByAgreement)), "");
    EXPECT_THROW(runTool(other), std::runtime_error);
    EXPECT_TRUE(vxUnlockVolume(*volume).ok());
    runTool(other);

    // Held open so that this process is the one user found. It is declared after the mount and
    // therefore closed before the unmount.
    const UniqueFd file(open((mounted.path() + "/letter").c_str(), O_RDONLY | O_CLOEXEC));
    std::vector<VxOpenFiles> users;
    ASSERT_TRUE(vxGetVolumeOpenedFiles(*volume, users).ok());
    ASSERT_EQ(users.size(), 1u);
    EXPECT_EQ(users[0].process, static_cast<std::uint32_t>(getpid()));
    EXPECT_EQ(users[0].files, std::vector{mounted.path() + "/letter"});
    EXPECT_TRUE(vxDismountVolume(*volume).failed());
  }
  // A locked volume is written to, and can't be mounted.
  VxVolumeHandle volume;
  ASSERT_TRUE(vxOpenVolume(1, volume).ok());
  EXPECT_EQ(textOf(vxLockVolume(*volume)), "");
  // The same write was refused while the partition was mounted; now the lock is our own.
  EXPECT_EQ(write(2047), 0u);
  EXPECT_EQ(write(40960), 0u);
  EXPECT_THROW(runTool("mount -t ext4 " + disk.partition(1) + " /mnt"), std::runtime_error);
  EXPECT_TRUE(vxUnlockVolume(*volume).ok());

  const Mounted again(disk.partition(1));
  EXPECT_EQ(textOf(vxDismountVolume(*volume)), "");
  EXPECT_TRUE(mountPointsOf(1).empty());
}

TEST(VoltraxDevice, DiskMountedAsAWholeIsNotWrittenTo) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice disk(64 << 20);
  const GivenDisks disks(disk.path());
  const VxDriveHandle drive = disks.open();
  const Mounted mounted(disk.path());
  std::string sector(512, 'x');
  EXPECT_EQ(vxStatus(vxWriteDrive(*drive, 0, 1, sector.data())), VxStatus::accessDenied);
  std::uint32_t count = 0;
  ASSERT_TRUE(vxGetVolumes(count).ok());
  // A disk without a table is one volume, which carries the path of the disk itself.
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(infoOf(1).path, disk.path());
}

TEST(VoltraxDevice, LockNamesItsOwner) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice disk(8 << 20);
  const GivenDisks disks(disk.path());
  const VxDriveHandle drive = disks.open();
  EXPECT_TRUE(vxLockDrive(*drive).ok());
  EXPECT_THROW(runTool("flock --nonblock " + disk.path() + " true"), std::runtime_error);
  // The lock doesn't nest: a second one through the same handle fails like that of a stranger.
  EXPECT_EQ(vxStatus(vxLockDrive(*drive)), VxStatus::lockHeld);
  EXPECT_EQ(vxGetLockDriveOwner(*drive), catalogueTexts[Text::thisProgram]);
  EXPECT_TRUE(vxUnlockDrive(*drive).ok());
  EXPECT_TRUE(vxLockDrive(*drive, u"the search").ok());
  EXPECT_EQ(vxGetLockDriveOwner(*drive), u"the search");
  EXPECT_TRUE(vxUnlockDrive(*drive).ok());

  // With --no-fork flock turns into sleep, so $! is the process that holds the lock. The output
  // goes to /dev/null because runTool would otherwise wait for sleep to close it.
  const int other = std::stoi(runTool("flock --no-fork " + disk.path() + " sleep 100 >/dev/null 2>&1 & echo $!"));
  Common::Error error;
  // flock may not have the lock yet. Ours is taken and given back until that fails, for at least
  // 20 seconds in all.
  for (int tries = 0; tries < 1000 && (error = vxLockDrive(*drive)).ok(); ++tries) {
    EXPECT_TRUE(vxUnlockDrive(*drive).ok());
    usleep(20'000);
  }
  EXPECT_EQ(vxStatus(error), VxStatus::lockHeld);
  EXPECT_EQ(vxGetLockDriveOwner(*drive), u"sleep");
  kill(other, SIGTERM);
}

Common::Event told;
std::vector<VxNotifyRecord> changes;

/// Waits for a change and forgets it. 0: there was none.
std::uint32_t nextChange(unsigned milliseconds) {
  // The wait comes first, since the callback fills the list before it sets the event. Only the
  // kind of the latest change is returned; earlier ones are dropped with it.
  if (!told.waitFor(milliseconds) || changes.empty()) return 0;
  const std::uint32_t kind = changes.back().kind;
  changes.clear();
  return kind;
}

TEST(VoltraxDevice, ChangesOfOthersAreTold) {
  SKIP_WITHOUT_LOOP_DEVICES();
  LoopDevice disk(64 << 20, "2048,20480,83\\n");
  const GivenDisks disks(disk.path());
  VxDriveHandle drive = disks.open();
  const VxNotification callback = [](const VxNotifyRecord& change) {
    changes.push_back(change);
    told.set();
  };
  vxAddNotification(callback);
  {
    const Mounted mounted(disk.partition(1));
    EXPECT_EQ(nextChange(60000), VxNotifyRecord::volume);
  }
  EXPECT_EQ(nextChange(60000), VxNotifyRecord::volume);
  {
    // Another disk that is never quiet keeps nothing back.
    const LoopDevice other(1 << 20);
    // Declared after its disk, so the thread is stopped and joined before the device it writes to
    // goes away.
    std::jthread noise([event = "/sys/block/" + other.path().substr(5) + "/uevent"](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        std::ofstream(event) << "change";
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
      }
    });
    runTool("partx --delete " + disk.path());
    EXPECT_EQ(nextChange(60000), VxNotifyRecord::disk);
  }

  // Its own changes aren't, nor those that come while it holds the disk.
  EXPECT_TRUE(vxInvalidateDrive(*drive).ok());
  EXPECT_TRUE(vxLockDrive(*drive).ok());
  runTool("partx --delete " + disk.path());
  EXPECT_TRUE(vxUnlockDrive(*drive).ok());
  EXPECT_EQ(nextChange(1000), 0u);

  // An open handle would keep the loop device from going away.
  EXPECT_TRUE(vxClose(drive).ok());
  disk.detach();
  EXPECT_EQ(nextChange(60000), VxNotifyRecord::diskSet);
  vxRemoveNotification(callback);
}

}  // namespace
