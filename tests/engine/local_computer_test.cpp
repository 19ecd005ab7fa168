/*
 * Drives the engine's model of the running computer over image files and loop devices, and
 * compares it with what the system's own tools and the kernel say. Each test prepares its disks
 * first and then opens them through RunningComputer, which passes their paths and the wanted
 * faults in environment variables and builds a fresh model. The computer is shared by the whole
 * process, so only one such object may be alive at a time, and it has to go before its disks do.
 * Tests that need partition devices skip themselves where loop devices can't be had.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "engine/local/disk_w.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/partition_holder.h"
#include "engine/model/volume_lock_flags.h"
#include "platform/linux/unique_fd.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

/// The running computer with these disks, in the form of SALVADEX_DISKS.
class RunningComputer {
 public:
  // The variables have to be set before the computer is made. An earlier computer is destroyed
  // first, as otherwise the last call would hand it out again with its old disks.
  explicit RunningComputer(const std::string& disks, const std::string& faults = {}) {
    setenv("SALVADEX_DISKS", disks.c_str(), 1);
    setenv("SALVADEX_FAULTS", faults.c_str(), 1);
    destroyComputers();
    resetIdPools();
    installDiskModelHooks();
    computer = getOrCreateLocalComputer();
  }
  // Objects go in reverse order of declaration, so a test that declares this after its images has
  // the computer closed while they still exist.
  ~RunningComputer() {
    destroyComputers();
    resetIdPools();
    setenv("SALVADEX_DISKS", "", 1);
    setenv("SALVADEX_FAULTS", "", 1);
  }

  // Only for disks that must be there: the result of the search isn't checked. A test for a
  // missing disk calls the search itself.
  stddisk& disk(std::uint32_t number = 1) const { return *findDiskBySystemNumber(computer, number); }
  local_computer* computer;
};

/// "sda1 2048 20480" for each partition of the flat list, "- first count" for free areas.
std::string listOf(const stddisk& disk) {
  std::string text;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    // The list also has items that are neither, and these are left out.
    if (!item->isPartition() && !item->isFreeSpace()) continue;
    text += (item->isFreeSpace() ? "-" : Common::toUtf8(item->getDeviceName())) + " " + std::to_string(item->first) +
            " " + std::to_string(item->count) + "\n";
  }
  return text;
}

// Null if no partition begins at that sector; a free area that begins there doesn't count.
holder* partitionAt(const stddisk& disk, std::uint64_t first) {
  holder* item = disk.holders.head;
  while (item && (!item->isPartition() || item->first != first)) item = item->link.next;
  return item;
}

// A path without a slash comes back whole, because npos + 1 is 0.
std::string nameOf(const std::string& path) { return path.substr(path.rfind('/') + 1); }

TEST(LocalComputer, LostPartitionsOfAnImageComeBack) {
  DiskImage image(262144);
  // The extended partition fills the rest of the disk, so the last two are logical ones with the
  // numbers 5 and 6. Deleting 6 and 2 then loses one partition of each sort.
  image.sfdisk("label: dos\n2048,40960,7\n43008,40960,83\n,,5\n86016,40960,83\n129024,40960,7\n");
  const std::vector<ListedPartition> whole = listPartitions(image);
  runTool("sfdisk -q --delete " + image.path() + " 6 2");
  const std::string name = nameOf(image.path());

  const RunningComputer running(image.path());
  ASSERT_TRUE(running.computer->getError().ok());
  stddisk& disk = running.disk();
  const auto add = [&](std::uint64_t start, std::uint64_t tableStart, std::uint8_t type) {
    CreateRequest request;
    request.mbrType = type;
    // A primary partition has no table of its own, so both starts agree. For a logical one the
    // table lies ahead of it: 126976 is where partition 5 ends, 86016 + 40960, and the data
    // follows 2048 sectors later.
    request.primary = start == tableStart;
    Common::Error reason;
    ASSERT_TRUE(createPartitionFromRequest(start, tableStart, 40960, disk, request, true, &reason));
    EXPECT_TRUE(reason.ok());
  };
  // One lock spans both creations, which write the partition table at once.
  ASSERT_TRUE(lockDiskVolume(&disk, volumeLockOrdinary));
  add(43008, 43008, 0x83);
  add(129024, 126976, 7);
  EXPECT_TRUE(unlockDiskVolume(&disk, volumeLockOrdinary).ok());

  EXPECT_EQ(listPartitions(image), whole);
  EXPECT_EQ(complaintsAbout(image), "");
  EXPECT_EQ(Common::toUtf8(partitionAt(disk, 129024)->getDeviceName()), name + "6");
}

TEST(LocalComputer, DisksThatCantBeUsedLeaveTheOthers) {
  const Volume first(8 << 20), second(8 << 20);
  const RunningComputer running(first.path() + ":" + second.path(), "disk 1 open fails");
  EXPECT_TRUE(running.computer->getError().ok());
  // The failed disk isn't in the model, yet the second one keeps the number 2 that its place in
  // the list gave it.
  EXPECT_FALSE(findDiskBySystemNumber(running.computer, 1));
  Common::WString name;
  EXPECT_TRUE(running.disk(2).getDeviceName(name));
  EXPECT_EQ(Common::toUtf8(name), nameOf(second.path()));
}

TEST(LocalComputer, SaysThatItMayWriteToNoDisk) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  const DiskImage image(2048);
  constexpr mode_t readable = 0444;
  constexpr uid_t nobody = 65534;
  ASSERT_EQ(chmod(image.path().c_str(), readable), 0);
  // The temporary computer lives until the end of the full expression, so the member is read
  // before it is destroyed. Root may write despite the mode of the file, which is why the second
  // half needs another user.
  EXPECT_TRUE(RunningComputer(image.path()).computer->disksUsable);
  // Changes the effective user only; the real one stays root, which allows the way back below.
  ASSERT_EQ(seteuid(nobody), 0);
  EXPECT_FALSE(RunningComputer(image.path()).computer->disksUsable);
  ASSERT_EQ(seteuid(0), 0);
}

TEST(LocalComputer, BadNamesOfDisksEndTheStart) {
  const RunningComputer running("/no/such.img");
  // A failed start still gives a computer, which carries the error, with the path as its cause.
  ASSERT_TRUE(running.computer);
  EXPECT_EQ(running.computer->getError().code(), 0x100005u);
  EXPECT_EQ(running.computer->getError().cause().describe(), u"/no/such.img");
}

TEST(LocalComputer, DamagedPlacesAreNamed) {
  const Volume image(8 << 20);
  const RunningComputer running(image.path(), "read 3- fails");
  std::vector<std::byte> sector(512);
  // Sector 9000 is well within the 16384 sectors of the image, so it is the fault and not the
  // range that makes this fail.
  const Common::Error error = running.disk().transfer(IoOp::Read, 9000, sector.data(), 1);
  EXPECT_EQ(error.code(), 0x1000D7u);
  EXPECT_EQ(error.cause().code(), 0x100155u);
}

TEST(LocalComputer, PartitionsFollowTheSystem) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: dos\\n2048,20480,83\\n40960,20480,83\\n");
  const std::string name = nameOf(device.path());
  const RunningComputer running(device.path());
  stddisk& disk = running.disk();
  // Free areas fill the gaps: 2048 + 20480 = 22528 and 40960 - 22528 = 18432. The last one ends at
  // 131072, the size of the disk. The space ahead of the first partition isn't listed.
  EXPECT_EQ(listOf(disk), name + "p1 2048 20480\n- 22528 18432\n" + name + "p2 40960 20480\n- 61440 69632\n");

  // Mounted partitions refuse the lock and tell where they are.
  holder* first = partitionAt(disk, 2048);
  runTool("mkfs.ext4 -q " + device.partition(1));
  {
    const MountedFolder mounted(device.partition(1));
    Common::WString path;
    EXPECT_TRUE(first->volume->getPathName(path).ok());
    EXPECT_EQ(Common::toUtf8(path), mounted.path());
    EXPECT_FALSE(first->lockVolume(volumeLockOrdinary, true));
  }
  // The same lock succeeds once the folder is unmounted, so the mount was the reason for the
  // refusal.
  EXPECT_TRUE(first->lockVolume(volumeLockOrdinary, true));
  EXPECT_TRUE(first->unlockVolume(volumeLockOrdinary).ok());

  // A new partition gets its device at once, and loses it when it is removed.
  CreateRequest request;
  request.mbrType = 0x83;
  request.primary = true;
  Common::Error reason;
  // Lies in the gap between the two partitions, but gets the next free number, 3, and not one by
  // position.
  holder* created = createPartitionFromRequest(24576, 24576, 8192, disk, request, true, &reason);
  ASSERT_TRUE(created && reason.ok());
  EXPECT_EQ(Common::toUtf8(created->getDeviceName()), name + "p3");
  EXPECT_TRUE(std::filesystem::is_block_file(device.partition(3)));
  EXPECT_TRUE(created->removeSelf(removeWritesTable).ok());
  EXPECT_FALSE(std::filesystem::exists(device.partition(3)));
  EXPECT_FALSE(running.computer->restartRequired);
}

TEST(LocalComputer, LocksNothingThatTheSystemLivesOn) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const bool hasPlace = std::filesystem::is_directory("/boot") && !outputOf("findmnt --noheadings /").empty();
  if (!hasPlace) GTEST_SKIP() << "there is no place for a system's volume";
  const LoopDevice device(16 << 20, "label: dos\n2048,20480,83\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  const RunningComputer running(device.path());
  vol_handler& volume = *partitionAt(running.disk(), 2048)->volume;

  // Joining a mount namespace sets the current folder to its root, so the old one is noted here
  // and restored at the end.
  const std::filesystem::path folder = std::filesystem::current_path();
  // The way back from the private namespace that is entered next.
  const UniqueFd mounts(open("/proc/self/ns/mnt", O_RDONLY | O_CLOEXEC));
  ASSERT_EQ(unshare(CLONE_NEWNS), 0);
  std::uint32_t flags = 0;
  // Mounts are made private first; otherwise the one over /boot could spread to the real system.
  // Up to the return below there are only EXPECTs, because an ASSERT would leave the process in
  // this namespace.
  if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
      mount(device.partition(1).c_str(), "/boot", "ext4", MS_RDONLY, nullptr) == 0) {
    EXPECT_TRUE(volume.getVolumeFlags(flags).ok());
    EXPECT_EQ(volume.lockVolumeMode1().code(), 0x10003Fu);
  }
  EXPECT_EQ(flags, volumeIsNotLocked);
  ASSERT_EQ(setns(mounts.get(), CLONE_NEWNS), 0);
  std::filesystem::current_path(folder);
}

TEST(LocalComputer, GivesADriveAnEmptyTable) {
  DiskImage image(32768), other(2048);
  image.sfdisk("label: dos\n2048,8192,83\n");
  // 4 MiB are 8192 sectors, so the file system fills its partition exactly.
  image.put(makeVolume("mkfs.ext2 -q -L files", 4 << 20), 2048);
  const RunningComputer running(image.path() + ":" + other.path());
  EXPECT_NE(running.disk(1).getIdentity(), running.disk(2).getIdentity());
  EXPECT_FALSE(running.computer->capability & growsMountedNtfs) << "only the entry would grow";
  EXPECT_EQ(partitionAt(running.disk(), 2048)->getVolumeLabel(), u"files");
  EXPECT_EQ(partitionAt(running.disk(), 2048)->volume->getSectorCount(), 8192u);
  // The second round starts from the GPT that the first one wrote, so changing from either style
  // to the other is covered.
  for (const auto& [style, kind] : {std::pair(layoutGpt, "gpt\n"), std::pair(layoutMbr, "dos\n")}) {
    EXPECT_TRUE(running.disk().initializeDrive(style).ok());
    EXPECT_EQ(outputOf("blkid -p -o value -s PTTYPE " + image.path()), kind);
    EXPECT_TRUE(listPartitions(image).empty());
    EXPECT_EQ(complaintsAbout(image), "");
  }
}

TEST(LocalComputer, TakesADriveOffLineUnlessItIsInUse) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(16 << 20, "label: dos\\n2048,20480,83\\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  const RunningComputer running(device.path());
  auto& disk = static_cast<disk_w&>(running.disk());
  {
    const MountedFolder mounted(device.partition(1));
    // A mounted partition has to stop both, as either would take it away from under the system.
    EXPECT_TRUE(disk.setOnline(false).failed());
    EXPECT_TRUE(disk.initializeDrive(layoutGpt).failed());

    // Opening the mounted folder makes its root directory an open file, the one whose number is
    // expected below.
    const UniqueFd folder(open(mounted.path().c_str(), O_RDONLY));
    std::vector<std::uint64_t> ids;
    auto* volume = static_cast<VxVolume*>(partitionAt(disk, 2048)->volume->getNativeHandle());
    EXPECT_TRUE(vxGetVolumeOpenedFileIDs(*volume, ids).ok());
    EXPECT_EQ(ids, std::vector<std::uint64_t>{2}) << "the root of ext4";
  }
  // This bit tells that the drive is off line: clear before, set after. The devices of the
  // partitions go and come back with the drive.
  EXPECT_FALSE(disk.getDriveFlagBit10());
  EXPECT_TRUE(disk.setOnline(false).ok());
  EXPECT_TRUE(disk.getDriveFlagBit10());
  EXPECT_FALSE(std::filesystem::exists(device.partition(1)));
  EXPECT_TRUE(disk.setOnline(true).ok());
  EXPECT_TRUE(std::filesystem::exists(device.partition(1)));
  EXPECT_EQ(vxStatus(disk.makeInvisible()), VxStatus::notSupported);
}

TEST(LocalComputer, HearsItsOwnNotices) {
  const DiskImage image(2048);
  const RunningComputer running(image.path());
  local_computer& computer = *running.computer;
  for (const Common::Error& error :
       {computer.notifyDiskSetChanged(), computer.notifyDisksChanged(), computer.notifyDiskChanged(1),
        computer.notifyDiskRangeChanged(1, 8, 16), computer.notifyVolumeChanged(2)}) {
    EXPECT_TRUE(error.ok());
  }
  // Notices about everything only set bits. The others are queued in the order of the calls, as
  // disk, volume, first sector and count; zeros for the range mean the whole disk or volume. The
  // braces above guarantee evaluation from left to right.
  EXPECT_EQ(computer.pendingChange, diskSetChanged | allDisksChanged);
  EXPECT_EQ(computer.changes, (std::vector<ChangeEntry>{{1, 0, 0, 0}, {1, 0, 8, 16}, {0, 2, 0, 0}}));
}

TEST(LocalComputer, ChangesOfOthersReachTheModel) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: dos\\n2048,20480,83\\n");
  const RunningComputer running(device.path());
  // Static, so that the hook can use it without a capture.
  static Common::Event changed;
  setChangeNotifyHook([]() -> std::uint64_t {
    changed.set();
    return 0;
  });
  // sfdisk only writes the table here. It is partx that tells the kernel about the partitions, as
  // another program would do it.
  runTool("printf '2048,20480,83\\n40960,8192,83\\n' | sfdisk -q --no-reread --no-tell-kernel " + device.path() +
          " && partx --update " + device.path());
  EXPECT_TRUE(changed.waitFor(60000));
  setChangeNotifyHook(nullptr);
  // The first call takes up the notices that came in; the rescan then reads the tables again,
  // which brings the new partition into the model.
  refreshChangedComputer(*running.computer, 0);
  std::uint32_t flags = rescanReadsTables;
  EXPECT_TRUE(rescanComputer(*running.computer, flags).ok());
  EXPECT_TRUE(partitionAt(running.disk(), 40960));
}

}  // namespace
