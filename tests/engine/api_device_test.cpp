// A disk of the kernel, one of whose partitions is in use meanwhile.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/api_support.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

struct Mounted {
  explicit Mounted(const std::string& device) { runTool("mount -t ext4 " + device + " " + folder.path()); }
  ~Mounted() { outputOf("umount " + folder.path()); }
  const TemporaryFolder folder;
};

}  // namespace

TEST(ApiDevice, TheKernelShowsWhatComesBackBesideAMountedPartition) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(96 << 20, "label: dos\\n2048,40960,83\\n43008,40960,83\\n83968,40960,83\\n");
  for (int number = 1; number <= 3; ++number) runTool("mkfs.ext4 -q " + device.partition(number));
  const Mounted first(device.partition(1));
  runTool("sfdisk -q --no-reread --no-tell-kernel --delete " + device.path() + " 3 2 && partx --delete --nr 2:3 " +
          device.path());
  ASSERT_FALSE(std::filesystem::exists(device.partition(2)));
  {
    const Recovery recovery(device.path());
    const std::vector<Find> finds = Recovery::search();
    ASSERT_EQ(finds.size(), 2u);
    for (const Find& find : finds) EXPECT_TRUE(Recovery::queue(find).ok()) << find;
    EXPECT_TRUE(Recovery::commit().ok());
    EXPECT_FALSE(lu_api_get(EngineQuery::restartRequired));
    // What the commit itself changed is no news.
    EXPECT_EQ(handleDeviceChange() & queueIsLost, 0u);
    EXPECT_EQ(Recovery::search().size(), 0u);
  }
  for (int number = 2; number <= 3; ++number) {
    EXPECT_TRUE(std::filesystem::is_block_file(device.partition(number)));
    EXPECT_EQ(runTool("e2fsck -fn " + device.partition(number) + " >/dev/null 2>&1"), "");
  }
  first.folder.put("file", "still there");
  EXPECT_EQ(first.folder.contents("file"), "still there");
}
