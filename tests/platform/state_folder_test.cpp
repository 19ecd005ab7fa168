// Where the program keeps what it remembers.
#include "platform/linux/state_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include "support/temporary_folder.h"

namespace {

TEST(StateFolder, LiesWhereTheRightsOfTheProgramReach) {
  const TemporaryFolder folder;
  setenv("SALVADEX_STATE", (folder / "a/b").c_str(), 1);
  EXPECT_EQ(stateFolder(), folder / "a/b");
  struct stat status {};
  // The call has created both levels itself. The mask includes the setuid, setgid and sticky bits,
  // so nothing but a plain 0700 passes.
  ASSERT_EQ(stat((folder / "a/b").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0700u);

  unsetenv("SALVADEX_STATE");
  if (geteuid() != 0) GTEST_SKIP() << "changing the user takes root's rights";
  chmod(folder.path().c_str(), 0777);
  setenv("XDG_STATE_HOME", (folder / "state").c_str(), 1);
  // Only the effective user changes. The real one stays root, which is why the switch back below
  // is allowed.
  ASSERT_EQ(seteuid(65534), 0);
  EXPECT_EQ(stateFolder(), folder / "state/salvadex");
  ASSERT_EQ(seteuid(0), 0);
}

}  // namespace
