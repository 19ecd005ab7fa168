// The real program on a screen of its own, used with keys and mouse as people do.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <sstream>
#include <thread>

#include "support/disk_image.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;

template <class Condition>
bool waitFor(const Condition& condition, std::chrono::seconds patience = 100s) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(20ms);
  }
  return true;
}

std::string contentsOf(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// Whether a process or one of its children has anything to do. A busy machine keeps them waiting, but not asleep.
bool isAtWork(pid_t process) {
  std::error_code gone;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/task", gone)) {
    const std::string state = contentsOf(thread.path() / "stat");
    const std::size_t name = state.rfind(')');
    if (process != getpid() && name != state.npos && std::string("RD").find(state[name + 2]) != std::string::npos) {
      return true;
    }
    std::istringstream children(contentsOf(thread.path() / "children"));
    for (pid_t child; children >> child;) {
      if (isAtWork(child)) return true;
    }
  }
  return false;
}

/// A command of the shell that runs beside the test, and ends with it.
class Program {
 public:
  explicit Program(const std::string& command) : process_(fork()) {
    if (process_ != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    execl("/bin/sh", "sh", "-c", ("exec " + command).c_str(), nullptr);
    _exit(127);
  }
  ~Program() {
    if (hasEnded()) return;
    kill(process_, SIGTERM);
    if (!waitFor([this] { return hasEnded(); }, 5s)) {
      kill(process_, SIGKILL);
      waitpid(process_, nullptr, 0);
    }
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  bool hasEnded() { return ended_ = ended_ || waitpid(process_, &status_, WNOHANG) == process_; }
  int exitCode() const { return WIFEXITED(status_) ? WEXITSTATUS(status_) : -1; }

 private:
  const pid_t process_;
  int status_ = 0;
  bool ended_ = false;
};

class Walk : public testing::Test {
 protected:
  void SetUp() override {
    if (std::getenv("SALVADEX_WALK") == nullptr) GTEST_SKIP() << "set SALVADEX_WALK=1 to walk";
    for (const char* tool : {"Xvfb", "openbox", "xdotool", "mke2fs", "mkfs.fat", "mkntfs", "ntfsfix"}) {
      if (outputOf(std::string("command -v ") + tool).empty()) GTEST_SKIP() << tool << " is missing";
    }
    std::filesystem::permissions(folder_.path(), std::filesystem::perms::all);
    screen_.emplace("Xvfb -displayfd 1 -screen 0 1024x768x24 -nolisten tcp >" + folder_ / "display" + " 2>/dev/null");
    ASSERT_TRUE(waitFor([this] { return folder_.contents("display").ends_with('\n'); }));
    display_ = "DISPLAY=:" + folder_.contents("display");
    display_.pop_back();
    windowManager_.emplace("env " + display_ + " openbox >/dev/null 2>&1");
    ASSERT_TRUE(waitFor([this] { return xdotool("get_num_desktops 2>/dev/null") != ""; }));
  }

  /// Starts the program and waits for its window.
  void start(const std::string& settings, const std::string& user = {}) {
    const std::string own = folder_ / "own";
    outputOf("mkdir -m 700 " + own + (user.empty() ? "" : "; chown " + user + " " + own));
    program_.emplace((user.empty() ? "" : "setpriv --reuid " + user + " --clear-groups ") + "env -u SALVADEX_DISKS " +
                     display_ + " HOME=" + own + " XDG_RUNTIME_DIR=" + own + " SALVADEX_STATE=" + own + " " + settings +
                     " " SALVADEX_PROGRAM " >" + folder_ / "log" + " 2>&1");
    ASSERT_TRUE(waitFor([this] { return program_->hasEnded() || hasWindow(); }));
    ASSERT_FALSE(program_->hasEnded()) << folder_.contents("log");
    rest();
  }
  bool hasWindow() { return !xdotool("search --onlyvisible --class salvadex 2>/dev/null").empty(); }

  /// Each key finds the program waiting for it.
  void press(const std::string& keys) {
    std::istringstream all(keys);
    for (std::string key; all >> key;) {
      xdotool("key " + key);
      rest();
    }
  }
  void rest() {
    int calm = 0;
    EXPECT_TRUE(waitFor([&] { return (calm = isAtWork(getpid()) ? 0 : calm + 1) >= 10; }));
  }
  std::string xdotool(const std::string& command) { return outputOf(display_ + " xdotool " + command); }

  void expectEnd() {
    ASSERT_TRUE(waitFor([this] { return program_->hasEnded(); }));
    EXPECT_EQ(program_->exitCode(), 0) << folder_.contents("log");
  }

  /// From the summary to the end; until then the disk is as it was.
  void proceed(const DiskImage& disk, std::filesystem::file_time_type untouched) {
    EXPECT_EQ(std::filesystem::last_write_time(disk.path()), untouched);
    press("Return Return");
    expectEnd();
    EXPECT_EQ(complaintsAbout(disk), "");
  }

  /// What a tool says of a file system on the disk, when it isn't content.
  std::string judge(const DiskImage& disk, const ListedPartition& partition, const std::string& tool) {
    const std::string volume = folder_ / "volume";
    return outputOf("dd if=" + disk.path() + " of=" + volume + " bs=512 conv=sparse status=none skip=" +
                    std::to_string(partition.first) + " count=" + std::to_string(partition.count) + " && { " + tool +
                    " " + volume + " >" + volume + ".log 2>&1 || cat " + volume + ".log; } 2>&1; rm " + volume);
  }

  void expectSampleDiskRestored(const DiskImage& disk) {
    const std::vector<ListedPartition> partitions = listDataPartitions(disk);
    const std::vector<ListedPartition> expected = {
        {1, 2048, 131072}, {2, 133120, 131072}, {5, 270336, 131072}, {6, 403456, 131072}, {7, 536576, 131072}};
    ASSERT_EQ(partitions, expected);
    const char* const tools[] = {"e2fsck -fn", "ntfsfix -n", "fsck.fat -n", "e2fsck -fn", "ntfsfix -n"};
    for (std::size_t i = 0; i < partitions.size(); ++i) EXPECT_EQ(judge(disk, partitions[i], tools[i]), "");
  }

  TemporaryFolder folder_;
  std::string display_;
  std::optional<Program> screen_, windowManager_, program_;
};

void makeSampleDisk(const DiskImage& disk) {
  const std::string said = outputOf(SALVADEX_SCRIPTS "/make-sample-disk " + disk.path() + " 2>&1");
  ASSERT_NE(said.find("are lost"), said.npos) << said;
}

TEST_F(Walk, NextAloneBringsEverythingBack) {
  DiskImage disk(1);
  makeSampleDisk(disk);
  const auto untouched = std::filesystem::last_write_time(disk.path());
  start("SALVADEX_DISKS=" + disk.path());
  press("Return Return Return Return");
  proceed(disk, untouched);
  expectSampleDiskRestored(disk);
}

TEST_F(Walk, OfTwoPartitionsInOnePlaceTheChosenOneComesBack) {
  DiskImage disk(256 * 2048);
  outputOf("mke2fs -q -t ext4 -L Older -E offset=1048576 " + disk.path() + " 64M 2>&1");
  outputOf("mkfs.fat -F 32 -s 1 -n NEWER --offset 67584 " + disk.path() + " 65536 2>&1");
  disk.sfdisk("label: dos");
  const auto untouched = std::filesystem::last_write_time(disk.path());
  start("SALVADEX_DISKS=" + disk.path());
  press("Return Down Return");        // let me choose
  press("space Return Return");       // the only area, quickly
  press("Home Down space Up space");  // the newer one; the older can't be had any more
  press("Return Return");
  proceed(disk, untouched);
  const std::vector<ListedPartition> expected = {{1, 67584, 131072}};
  ASSERT_EQ(listDataPartitions(disk), expected);
  EXPECT_EQ(judge(disk, expected[0], "fsck.fat -n"), "");
}

/// An ordinary user, and what stands in for pkexec.
class WalkWithoutRights : public Walk {
 protected:
  void startWith(const std::string& pkexec) {
    folder_.put("bin/pkexec", "#!/bin/sh\necho asked >>" + folder_ / "asked" + "\n" + pkexec + "\n");
    outputOf("chmod -R a+rx " + folder_ / "bin");
    start("PATH=" + folder_ / "bin" + ":$PATH", geteuid() == 0 ? "nobody" : "");
  }
};

TEST_F(WalkWithoutRights, TheWelcomePageStaysAndAsksAgain) {
  startWith("exit 126");
  EXPECT_EQ(folder_.contents("asked"), "asked\n");
  press("Return");
  EXPECT_EQ(folder_.contents("asked"), "asked\nasked\n");
  EXPECT_TRUE(hasWindow());
  press("Escape");
  expectEnd();
}

TEST_F(WalkWithoutRights, WithThePasswordTheRecoveryGoesOn) {
  DiskImage disk(1);
  makeSampleDisk(disk);
  outputOf("chmod a+rw " + disk.path());
  const auto untouched = std::filesystem::last_write_time(disk.path());
  startWith("exec env SALVADEX_DISKS=" + disk.path() + " \"$@\"");
  press("Return Return Return Return");
  proceed(disk, untouched);
  EXPECT_EQ(folder_.contents("asked"), "asked\n");
  expectSampleDiskRestored(disk);
}

}  // namespace
