// A recovery on a disk of the kernel, while the system uses other partitions of it.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/marked_partitions.h"
#include "platform/linux/unique_fd.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

namespace fs = std::filesystem;
namespace Ask = EngineQuery;
namespace Do = EngineCommand;

/// The file in the folder of the project that this program was built in.
fs::path projectFile(const std::string& name) {
  // Climbs from the folder of the running program until one has the file. At the root there is no
  // relative path left and the climb ends, so a missing file gives a path directly below the root.
  fs::path folder = fs::read_symlink("/proc/self/exe");
  while (folder.has_relative_path() && !fs::exists(folder / name)) folder = folder.parent_path();
  return folder / name;
}

/// The sample disk, attached, with one of its partitions mounted.
class LocalRecovery : public testing::Test {
 protected:
  void SetUp() override {
    SKIP_WITHOUT_LOOP_DEVICES();
    device = std::make_unique<LoopDevice>(512 << 20);
    // Without "/dev/" the name of the loop device makes the name of the image, so runs on
    // different devices don't share a file.
    const std::string image = fs::temp_directory_path() / ("sample-" + device->path().substr(5));
    runTool(projectFile("scripts/make-sample-disk").string() + " " + image + " && dd if=" + image +
            " of=" + device->path() + " bs=1M conv=sparse status=none; rm " + image);
    // dd wrote the table along with everything else, and the kernel has to read it before
    // partition devices appear.
    device->readTable();
  }
  void recoverAll() const {
    const std::vector<Find> finds = Recovery::search();
    EXPECT_EQ(finds.size(), 3u);
    for (const Find& find : finds) EXPECT_TRUE(Recovery::queue(find).ok());
    EXPECT_TRUE(Recovery::commit().ok());
    // Partition 3 is the extended one: it reaches to the end of the disk, 268288 + 780288 =
    // 1048576 sectors, and holds 5, 6 and 7.
    EXPECT_EQ(table(),
              "1 2048 131072\n2 133120 131072\n3 268288 780288\n5 270336 131072\n6 403456 131072\n7 536576 131072\n");
  }
  std::string table() const { return runTool("partx --raw --noheadings -o NR,START,SECTORS " + device->path()); }

  // A pointer, because the device is made only after SetUp has found that there are loop devices.
  std::unique_ptr<LoopDevice> device;
};

TEST_F(LocalRecovery, FilesAreThereAtOnce) {
  // Stays mounted during the whole recovery. Its number doesn't change, so the kernel can take in
  // the new partitions around it.
  const MountedFolder home(device->partition(1));
  const Recovery recovery(device->path());
  EXPECT_FALSE(lu_api_get(Ask::restartRequired));
  recoverAll();
  EXPECT_FALSE(lu_api_get(Ask::restartRequired));
  // These tools read through the devices of the partitions, so the kernel must already know the
  // recovered ones.
  EXPECT_THAT(runTool("ntfsls " + device->partition(2)), testing::HasSubstr("Garden.txt"));
  EXPECT_THAT(runTool("mdir -b -i " + device->partition(5)), testing::HasSubstr("First song.txt"));
  EXPECT_THAT(runTool("ntfsls " + device->partition(7)), testing::HasSubstr("Thesis.txt"));
  EXPECT_TRUE(fs::exists(home.path() + "/Recipes.txt"));
}

TEST_F(LocalRecovery, AMountedPartitionWhoseNumberChangesTakesARestart) {
  const MountedFolder archive(device->partition(5));
  const Recovery recovery(device->path());
  recoverAll();
  // The recovered 5 and 7 hold other files, so the mounted partition 5 gets another number in the
  // table. The kernel can't renumber it while it is in use, but its files stay reachable, and
  // partition 2 appears all the same.
  EXPECT_TRUE(lu_api_get(Ask::restartRequired));
  EXPECT_TRUE(fs::exists(archive.path() + "/Taxes 2021.txt"));
  EXPECT_THAT(runTool("ntfsls " + device->partition(2)), testing::HasSubstr("Garden.txt"));
}

TEST(LocalRecoveries, WhatTheSystemUsesIsNotGivenToOthers) {
  SKIP_WITHOUT_LOOP_DEVICES();
  for (const char* const label : {"dos", "gpt"}) {
    SCOPED_TRACE(label);
    const LoopDevice device(64 << 20, std::string("label: ") + label + "\n2048,40960\n43008,40960\n");
    // The table is noted while it is whole, to be compared after the recovery.
    const std::string list = "sfdisk -qlo Device,Start,Sectors " + device.path(), table = runTool(list);
    runTool("mkfs.ext4 -q " + device.partition(1) + " && mkswap " + device.partition(2));
    // What is left of an older partition begins within the first one.
    runTool("dd if=" + device.partition(2) + " of=" + device.partition(1) + " bs=4096 count=1 seek=4096 status=none");
    const MountedFolder mounted(device.partition(1));
    // Opening a block device with O_EXCL claims it, as a mount or active swap space does.
    const UniqueFd swappedOn(open(device.partition(2).c_str(), O_RDONLY | O_EXCL | O_CLOEXEC));
    // Takes the whole table of the dos disk, but only the first sector of the gpt one. The kernel
    // goes on with the partitions that it knows.
    runTool("dd if=/dev/zero of=" + device.path() + " bs=512 count=1 status=none");

    const LoopDevice other(16 << 20, "label: dos\n2048,8192,83\n");
    const Recovery recovery(device.path() + ":" + other.path());
    EXPECT_TRUE(lu_api_get(Ask::restartRequired)) << "the next start wouldn't find what is mounted";
    EXPECT_EQ(queueStep({{Do::selectHolderId, partitionAt(2048, 5)}, {Do::deletePartition, 0}}).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_TRUE(lu_api_get(Ask::restartRequired)) << "that was another disk";
    EXPECT_TRUE(lu_api_get(Ask::disksUsable));
    const std::vector<Find> finds = Recovery::search();
    // In order of their place: the mounted partition, the remains within it and the one that is
    // claimed. The copied block lies 4096 * 4096 bytes into the first partition, which is sector
    // 2048 + 32768 = 34816.
    ASSERT_EQ(finds.size(), 3u);
    // Would overlap the mounted partition, so it can't even be queued.
    EXPECT_TRUE(Recovery::queue(finds[1]).failed()) << finds[1];
    EXPECT_TRUE(Recovery::queue(finds[0]).ok());
    EXPECT_TRUE(Recovery::queue(finds[2]).ok());
    EXPECT_TRUE(Recovery::commit().ok());
    // The table describes again what is in use, so a restart would find it.
    EXPECT_FALSE(lu_api_get(Ask::restartRequired));
    EXPECT_EQ(runTool(list), table);
  }
}

TEST(LocalRecoveries, APartitionInUseComesBackWithTheBootRecordThatItHas) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: gpt\n2048,40960\n43008,40960\n");
  // The option records 7 hidden sectors, although the partition begins at sector 2048. The boot
  // record thus disagrees with the place, and nobody may correct it while the device is claimed.
  runTool("mkfs.fat -h 7 " + device.partition(1) + " && mkfs.ext4 -q " + device.partition(2));
  const UniqueFd used(open(device.partition(1).c_str(), O_RDONLY | O_EXCL | O_CLOEXEC));
  const std::string list = "sfdisk -qlo Device,Start,Sectors " + device.path(), table = runTool(list);
  // Only the entry in the table goes. The kernel isn't told and keeps the partition, which is in
  // use.
  runTool("sfdisk -q --force --no-reread --no-tell-kernel --delete " + device.path() + " 1");

  const Recovery recovery(device.path());
  const std::vector<Find> finds = Recovery::search();
  ASSERT_EQ(finds.size(), 1u);
  EXPECT_TRUE(Recovery::queue(finds[0]).ok());
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(runTool(list), table);
}

TEST(LocalRecoveries, APartitionThatTheSystemShowsOnlyAfterARestartCanBeMovedAllTheSame) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(32 << 20, "label: dos\n2048,61440,5\n4096,2048,83\n8192,8192,83\n");
  markPartitions(device.path());
  runTool("mkfs.ext4 -q " + device.partition(6));
  const MountedFolder mounted(device.partition(6));
  const Recovery recovery(device.path());
  // The first step makes a copy at 20480, where 128 of the 2176 sectors go ahead of the data, so
  // it begins at 20608. The second deletes the original, and the third moves the copy to 40960 +
  // 128 = 41088. All three are queued before the one commit.
  const Commands steps[] = {{{Do::selectHolderAtSector, 4096},
                             {Do::copyPartition, 0},
                             {Do::setFileSystem, 0},
                             {Do::setStart, 20480},
                             {Do::setLength, 2176}},
                            {{Do::selectHolderAtSector, 4096}, {Do::deletePartition, 0}},
                            {{Do::selectHolderAtSector, 20608},
                             {Do::changePartitionKeepType, 0},
                             {Do::setStart, 40960},
                             {Do::setLength, 2176}}};
  for (const Commands& step : steps) EXPECT_EQ(queueStep(step).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_TRUE(lu_api_get(Ask::restartRequired)) << "the mounted one keeps the number that it needs";
  // With the first logical partition gone, the mounted one is 5 in the table while the kernel
  // still has it as 6. The moved one is 6 in the table, so its device has to wait for a restart,
  // yet its mark shows that the contents came along.
  EXPECT_EQ(describeMarks(device.path()), "5:8192,8192=? 6:41088,2048=A");
}

}  // namespace
