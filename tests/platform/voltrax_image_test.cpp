/*
 * Runs the disk library over image files, which need no rights of root. Partitions are put into an
 * image with sfdisk or sgdisk, then GivenDisks starts the library with a list of paths and, for
 * some tests, a list of faults, and the drives and volumes are addressed by their numbers from 1.
 * Text is written and read as whole sectors filled up with zeros. The library ends with each
 * GivenDisks, so blocks and loops keep one from overlapping the next, while the images outlive it
 * and keep their contents.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <sstream>
#include <thread>

#include "platform/linux/disks/sysfs.h"
#include "platform/voltrax_test_support.h"
#include "support/volume.h"

namespace {

using testing::HasSubstr;

std::string sectorOf(VxDrive& drive, std::uint64_t sector) {
  std::string text(512, '\0');
  EXPECT_EQ(textOf(vxReadDrive(drive, sector, 1, text.data())), "");
  // Cuts at the first zero, so a sector that was never written gives an empty text.
  return text.substr(0, text.find('\0'));
}

Common::Error write(VxDrive& drive, std::uint64_t sector, std::string text) {
  text.resize(512);
  return vxWriteDrive(drive, sector, 1, text.data());
}

TEST(VoltraxImage, FilesStandForDisks) {
  const Volume small(1 << 20), large(8 << 20);
  const GivenDisks disks(small.path() + ":" + large.path() + ",4096");
  ASSERT_EQ(textOf(disks.error), "");
  std::uint32_t count = 0;
  ASSERT_TRUE(vxGetDrives(count).ok());
  EXPECT_EQ(count, 2u);

  VxDriveInfo info;
  ASSERT_TRUE(vxGetDriveInfo(*disks.open(2), info).ok());
  EXPECT_EQ(info.path, large.path());
  EXPECT_EQ(info.sectorSize, 4096u);
  // 8 MiB in sectors of 4096 bytes are 2048. The size behind the comma belongs to this one disk;
  // the small one keeps 512 and has 2048 sectors as well.
  EXPECT_EQ(info.sectorCount, 2048u);

  VxDriveHandle drive = disks.open(1);
  EXPECT_TRUE(write(*drive, 7, "seven").ok());
  EXPECT_EQ(sectorOf(*drive, 7), "seven");
  // Only sector 7 has been written, so the search from 100 runs to the end of the disk and returns
  // the sector count.
  EXPECT_EQ(vxNextWritten(*drive, 100), 2048u);
  EXPECT_TRUE(write(*drive, 2048, "past the end").failed());
  EXPECT_TRUE(vxClose(drive).ok());
}

TEST(VoltraxImage, BadDisksAreNamedWithTheReason) {
  const Volume empty(0), good(1 << 20);
  const std::string folder = std::filesystem::temp_directory_path();
  const struct {
    std::string disks, name, reason;
  } cases[] = {
      {"/no/such.img", "/no/such.img", "No such file"},
      {folder, folder, "neither a disk nor a file"},
      {empty.path(), empty.path(), "too short"},
      {good.path() + ",520", good.path(), "sector size"},
      {good.path() + ":/no/other.img", "/no/other.img", "No such file"},
      {"/dev/null", "/dev/null", "neither a disk nor a file"},
  };
  // Where the second disk of a list is the bad one, the text has to name that one and not the
  // first.
  for (const auto& [list, name, reason] : cases) {
    const GivenDisks disks(list);
    EXPECT_THAT(textOf(disks.error), AllOf(HasSubstr(name), HasSubstr(reason)));
  }
  const GivenDisks none("");
  // Starts at 1, so the call has to set the 0 itself. An empty list is no error.
  std::uint32_t count = 1;
  EXPECT_TRUE(none.error.ok() && vxGetDrives(count).ok());
  EXPECT_EQ(count, 0u);
}

TEST(VoltraxImage, FaultsComeWhereTheyAreWanted) {
  const Volume first(1 << 20), second(1 << 20);
  const std::string list = first.path() + ":" + second.path();
  {
    // "disk 2" holds for its own fault only; the others strike drive 1 too. "read 2" is the second
    // read alone, so the third works again, and "write 2-" is every write from the second on.
    const GivenDisks disks(list, "disk 2 open fails, read 2 fails, write 2- lost");
    VxDriveHandle refused;
    EXPECT_EQ(vxStatus(vxOpenDrive(2, refused)), VxStatus::accessDenied);
    const VxDriveHandle drive = disks.open(1);
    std::array<char, 512> sector;
    EXPECT_EQ(vxStatus(vxReadDrive(*drive, 0, 1, sector.data())), 0u);
    EXPECT_EQ(vxStatus(vxReadDrive(*drive, 0, 1, sector.data())), VxStatus::mediumError);
    EXPECT_EQ(vxStatus(vxReadDrive(*drive, 0, 1, sector.data())), 0u);
    for (const char* text : {"one", "two", "three"}) EXPECT_TRUE(write(*drive, 5, text).ok());
    // Lost writes report success but change nothing, so the first text is still there.
    EXPECT_EQ(sectorOf(*drive, 5), "one");
  }
  {
    // Each read takes a second, and from the first write on the disk is gone, for its info too.
    // The "one" that is read here was left in the image by the block above.
    const GivenDisks disks(list, "disk 1 read 1- takes 1, disk 1 write 1 gone");
    const VxDriveHandle drive = disks.open(1);
    const auto start = std::chrono::steady_clock::now();
    std::atomic<bool> isSeen = false;
    // Reads again and again until the busy drive has been seen, since a single read could be over
    // before the other thread looks.
    std::thread reader([&] {
      while (!isSeen) EXPECT_EQ(sectorOf(*drive, 5), "one");
    });
    while (vxGetBusyDrive() != first.path()) std::this_thread::yield();
    isSeen = true;
    reader.join();
    EXPECT_EQ(vxGetBusyDrive(), "");
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    EXPECT_TRUE(write(*drive, 5, "late").failed());
    VxDriveInfo info;
    EXPECT_TRUE(vxGetDriveInfo(*drive, info).failed());
    EXPECT_TRUE(write(*disks.open(2), 5, "other").ok());
  }
}

TEST(VoltraxImage, MalformedFaultsAreRefused) {
  // Counting starts at 1, a range can't run backwards, a read can't be lost, and "takes" needs its
  // seconds. Words or commas left over spoil the list as well.
  for (const char* text : {"read fails", "read 0 fails", "read 3-2 fails", "write 1 explodes", "read 1 lost",
                           "open gone", "read 1 takes", "disk read 1 fails", "read 1 fails now", "read 1 fails,,"}) {
    const GivenDisks disks("", text);
    EXPECT_THAT(textOf(disks.error), HasSubstr("no such fault")) << text;
  }
}

TEST(VoltraxImage, PartitionsAreVolumes) {
  const Volume mbr(64 << 20), gpt(64 << 20);
  mbr.run("printf 'label:dos\\n2048,8192,7\\n20480,100000,5\\n22528,8192,83\\n40960,8192,83\\n' | sfdisk -q");
  gpt.run("sgdisk -n 3:2048:10239 -u 3:11111111-2222-3333-4444-555555555555 {} >/dev/null");
  const GivenDisks disks(mbr.path() + ":" + gpt.path());
  std::uint32_t count = 0;
  ASSERT_TRUE(vxGetVolumes(count).ok());
  // The extended partition 2 is no volume. That leaves 1 and the logical 5 and 6 of the first
  // disk, and 3 of the second.
  ASSERT_EQ(count, 4u);
  const struct {
    std::string path;
    std::uint32_t drive;
    std::uint64_t first, sectors;
  } volumes[] = {{mbr.path() + "1", 1, 2048, 8192},
                 {mbr.path() + "5", 1, 22528, 8192},
                 {mbr.path() + "6", 1, 40960, 8192},
                 {gpt.path() + "3", 2, 2048, 8192}};
  for (std::uint32_t i = 0; i < count; ++i) {
    const VxVolumeInfo info = infoOf(i + 1);
    EXPECT_EQ(info.path, volumes[i].path);
    EXPECT_EQ(info.drive, volumes[i].drive);
    EXPECT_EQ(info.first, volumes[i].first);
    EXPECT_EQ(info.count, volumes[i].sectors);
  }
  EXPECT_EQ(infoOf(4).unique.toString(), "11111111-2222-3333-4444-555555555555");

  // A number stays with its partition, and a partition that goes takes its number along.
  mbr.run("sfdisk -q --delete {} 5");
  VxVolumeHandle volume;
  ASSERT_TRUE(vxGetVolumes(count).ok());
  EXPECT_EQ(vxStatus(vxOpenVolume(2, volume)), VxStatus::noSuchVolume);
  EXPECT_EQ(infoOf(3).first, 40960u);
}

TEST(VoltraxImage, TablesAreReadAsTheKernelReadsThem) {
  // In the second case the table at 20480 is copied to 2048. Its logical partition lies 2048
  // sectors behind it, so the copy yields one at 4096. In the third, 22 MiB are 45056 sectors, and
  // the partition at 40960 is cut to 4096. In the last two, a bad boot flag spoils the whole
  // table, and a GPT with a damaged header isn't replaced by its protective entry.
  const std::pair<const char*, const char*> cases[] = {
      {"sfdisk -q --part-type {} 5 0", "1: 2048 8192\n6: 40960 8192\n"},  // it still counts
      {"d={}; dd if=$d of=$d conv=notrunc skip=20480 seek=2048 count=1 2>&1; "
       "printf '\\5' | dd of=$d conv=notrunc bs=1 seek=450 2>&1",
       "5: 4096 8192\n6: 22528 8192\n7: 40960 8192\n"},  // two extended ones
      {"truncate -s 22M {}", "1: 2048 8192\n5: 22528 8192\n6: 40960 4096\n"},
      {"printf code | dd conv=notrunc bs=1 seek=446 of={} 2>&1", ""},
      {"d={}; sgdisk -Z -n 1:2048:10239 $d >&2; printf x | dd conv=notrunc bs=512 seek=1 of=$d 2>&1", ""}};
  for (const auto& [change, expected] : cases) {
    const Volume disk(64 << 20);
    disk.run("printf 'label:dos\\n2048,8192,7\\n20480,100000,5\\n22528,8192,83\\n40960,8192,83\\n' | sfdisk -q");
    disk.run(change);
    const GivenDisks disks(disk.path());
    std::uint32_t count = 0;
    ASSERT_TRUE(vxGetVolumes(count).ok());
    std::ostringstream volumes;
    for (std::uint32_t number = 1; number <= count; ++number) {
      const VxVolumeInfo info = infoOf(number);
      volumes << info.path.substr(disk.path().size()) << ": " << info.first << " " << info.count << "\n";
    }
    EXPECT_EQ(volumes.str(), expected) << change;
  }
}

TEST(VoltraxImage, FirmwareKnowsDisksBySignatureAndSize) {
  std::string folder = std::filesystem::temp_directory_path() / "salvadex-edd-XXXXXX";
  // mkdtemp writes the name it chose over the X's in the string itself.
  ASSERT_TRUE(mkdtemp(folder.data()));
  const auto add = [&](const std::string& number, const std::string& signature, const std::string& sectors) {
    runTool("mkdir " + folder + "/int13_dev" + number + " && cd " + folder + "/int13_dev" + number + " && echo " +
            signature + " >mbr_signature && echo " + sectors + " >sectors");
  };
  add("80", "0x1b2c3d4e", "1000");
  add("81", "0x1b2c3d4e", "2000");
  add("82", "0x00000001", "500");
  add("83", "0x00000001", "500");
  // 80 and 81 share a signature, and the size decides for 81. 82 and 83 agree in both, so there is
  // no answer rather than the first of them.
  EXPECT_EQ(vx::findBiosNumber(0x1b2c3d4e, 2000, folder), 0x81);
  EXPECT_EQ(vx::findBiosNumber(0x1b2c3d4e, 3000, folder), std::nullopt);
  EXPECT_EQ(vx::findBiosNumber(1, 500, folder), std::nullopt);
  std::filesystem::remove_all(folder);
}

}  // namespace
