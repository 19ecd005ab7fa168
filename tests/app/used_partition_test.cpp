// What people are asked when a partition that must be changed is in use.
#include <fcntl.h>

#include "app/walk.h"
#include "platform/linux/unique_fd.h"
#include "support/loop_device.h"

namespace {

class UsedPartition : public Walk {
 protected:
  void SetUp() override {
    SKIP_WITHOUT_LOOP_DEVICES();
    Walk::SetUp();
    // The disk has 64 MiB. Its one partition starts at sector 2048, where the type changer looks
    // for it, and has 65536 sectors, thus 32 MiB.
    device.emplace(64 << 20, "label: dos\n2048,65536,83\n");
    outputOf("mke2fs -q -t ext4 " + device->partition(1));
  }
  /// The way is how the program lets its user go on.
  void change(int way) {
    // The number becomes the type changer's argument, and so what Ways::query0() answers.
    start("SALVADEX_DISKS=" + device->path(), {}, TYPE_CHANGER " " + std::to_string(way));
    see("p1 is in use and must be free for a moment");
  }
  std::string partitionType() const { return outputOf("sfdisk --part-type " + device->path() + " 1"); }

  std::optional<LoopDevice> device;
};

TEST_F(UsedPartition, IsSetFreeWhenTheUserWantsIt) {
  const MountedFolder mounted(device->partition(1));
  change(0);
  EXPECT_FALSE(sees("Go on without"));
  press("Free it now; open files may lose data");
  see("Committed: 0");
  press("OK");
  seeEnd();
  EXPECT_EQ(partitionType(), " 7\n");
}

TEST_F(UsedPartition, CannotBeSetFreeWhereNothingIsMounted) {
  // The test itself holds the partition by O_EXCL, without a mount, so there is nothing to
  // unmount, and its own name shows among the programs. O_CLOEXEC keeps the programs it starts
  // from holding the partition, too.
  const UniqueFd held(open(device->partition(1).c_str(), O_RDWR | O_EXCL | O_CLOEXEC));
  ASSERT_TRUE(held.isOpen());
  change(0);
  EXPECT_FALSE(sees("Free it now"));
  press("programs that use it");
  see("Programs in the way");
  EXPECT_TRUE(sees("app_tests"));
  type("Return");
  press("Give up this step");
  see("Not queued:");
  EXPECT_EQ(partitionType(), "83\n");
}

TEST_F(UsedPartition, ThatWasLeftAsItIsKeepsTheDisksAsTheyAre) {
  const MountedFolder mounted(device->partition(1));
  // Way 2 brings the button “Go on without”, which way 0 doesn't show.
  change(2);
  press("Go on without");
  see("A partition in use was left as it was earlier");
  press("OK");
  see("Committed: 70022");
  EXPECT_EQ(partitionType(), "83\n");
}

}  // namespace
