// A disk of the kernel, one of whose partitions is in use meanwhile.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/api_support.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

// Keeps a partition mounted as long as it lives. The body of the destructor runs before the folder
// is destroyed, so the volume is unmounted first.
struct Mounted {
  explicit Mounted(const std::string& device) { runTool("mount -t ext4 " + device + " " + folder.path()); }
  ~Mounted() { outputOf("umount " + folder.path()); }
  const TemporaryFolder folder;
};

}  // namespace

TEST(ApiDevice, TheKernelShowsWhatComesBackBesideAMountedPartition) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(
      80 << 20, "label: dos\\n2048,20480,83\\n22528,20480,83\\n43008,,5\\n45056,40960,83\\n88064,40960,83\\n");
  for (const int number : {1, 2, 5, 6}) runTool("mkfs.ext4 -q " + device.partition(number));
  const Mounted first(device.partition(1));
  // Deletes the entries without having the kernel read the table again, which it refuses while
  // partition 1 is mounted. The kernel's own entries are then dropped one range at a time with
  // partx.
  runTool("sfdisk -q --no-reread --no-tell-kernel --delete " + device.path() + " 6 5 2 && partx --delete --nr 5:6 " +
          device.path() + " && partx --delete --nr 2 " + device.path());
  // If the kernel still knew the partition, its return below would prove nothing.
  ASSERT_FALSE(std::filesystem::exists(device.partition(2)));
  {
    const Recovery recovery(device.path());
    const std::vector<Find> finds = Recovery::search();
    ASSERT_EQ(finds.size(), 3u);
    for (const Find& find : finds) EXPECT_TRUE(Recovery::queue(find).ok()) << find;
    EXPECT_TRUE(Recovery::commit().ok());
    // Partition 1 stays mounted throughout, and still the kernel can take in the new table without
    // a restart.
    EXPECT_FALSE(lu_api_get(EngineQuery::restartRequired));
    // What the commit itself changed is no news.
    EXPECT_EQ(handleDeviceChange() & queueIsLost, 0u);
    EXPECT_EQ(Recovery::search().size(), 0u);
  }
  for (const int number : {2, 5, 6}) {
    EXPECT_TRUE(std::filesystem::is_block_file(device.partition(number)));
    // Checks even a clean file system in full (-f) and changes nothing (-n).
    EXPECT_EQ(runTool("e2fsck -fn " + device.partition(number) + " >/dev/null 2>&1"), "");
  }
  // The partition mounted all along must still take writes after the commit.
  first.folder.put("file", "still there");
  EXPECT_EQ(first.folder.contents("file"), "still there");
}
