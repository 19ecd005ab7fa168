// What the program learns of the running system, and asks of it.

#include "platform/linux/linux_layer.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/windows/winnt_dir.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using Common::toUtf8;

TEST(RunningSystem, ReplacesNamesOfTheEnvironment) {
  setenv("SALVADEX_TEST", "gr\xC3\xBC\xC3\x9F", 1);
  LinuxLayer layer;
  // A name that isn't set stays with its percent signs. In "100% of %SALVADEX_TEST%" the first
  // sign pairs with the second around " of ", which is no name, so the second must still be able
  // to begin one.
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"", ""},
      {u"%SALVADEX_TEST%", "gr\xC3\xBC\xC3\x9F"},
      {u"a%SALVADEX_TEST%b%SALVADEX_TEST%",
       "agr\xC3\xBC\xC3\x9F"
       "bgr\xC3\xBC\xC3\x9F"},
      {u"%NO_SUCH_NAME%", "%NO_SUCH_NAME%"},
      {u"100% of %SALVADEX_TEST%", "100% of gr\xC3\xBC\xC3\x9F"},
      {u"%%", "%%"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(toUtf8(layer.ExpandEnvironmentStringsW(text)), expected);
}

TEST(RunningSystem, NamesProcesses) {
  const TemporaryFolder folder;
  // The name has 26 characters. Linux keeps only 15 for the short name of a process, so the full
  // one has to be found in another way.
  std::filesystem::copy_file("/bin/sleep", folder / "a-rather-long-program-name");
  // The program runs on in the background with its output thrown away, so the process id is all
  // that comes back.
  const std::string id = runTool((folder / "a-rather-long-program-name") + " 300 > /dev/null 2>&1 & printf $!");
  LinuxLayer layer;
  // The shell may still be on its way to the program.
  for (int i = 0; i < 6000 && toUtf8(layer.processName(std::stoul(id))) == "sh"; ++i) usleep(10000);
  EXPECT_EQ(toUtf8(layer.processName(std::stoul(id))), "a-rather-long-program-name");
  runTool("kill " + id);
  // No process has this id, and the answer is an empty name rather than an error.
  EXPECT_EQ(layer.processName(0xFFFFFFFF), u"");
}

TEST(RunningSystem, TellsVolumesFromFolders) {
  LinuxLayer layer;
  const TemporaryFolder folder;
  Windows::VolumeInformation volume;
  // The folder exists but is no mount point, so it isn't taken for a volume.
  EXPECT_EQ(layer.GetVolumeInformationW(Common::fromUtf8(folder.path()).c_str(), volume), 1005u);
  // This one is a mount point, but no disk lies behind it, and it is refused with the same code.
  EXPECT_EQ(layer.GetVolumeInformationW(u"/proc/", volume), 1005u);

  std::uint64_t available = 0, total = 0, free = 0;
  EXPECT_EQ(layer.GetDiskFreeSpaceExW(u"/", available, total, free), 0u);
  EXPECT_GT(total, 0u);
  // A file system can keep some of its free space for root, so the two may differ.
  EXPECT_LE(available, free);
  EXPECT_EQ(layer.GetDiskFreeSpaceExW(u"/no/such/path", available, total, free), 2u);
}

TEST(RunningSystem, KnowsMountedVolumes) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice disk(4 << 20);
  runTool("mkfs.ext4 -q -L 'My Disk' " + disk.path());
  const TemporaryFolder folder;
  const Common::WString path = Common::fromUtf8(folder.path());
  runTool("mount " + disk.path() + ' ' + folder.path());
  {
    LinuxLayer layer;
    Windows::VolumeInformation volume;
    EXPECT_EQ(layer.GetVolumeInformationW(path.c_str(), volume), 0u);
    EXPECT_EQ(toUtf8(volume.label), "My Disk");
    EXPECT_EQ(toUtf8(volume.fileSystem), "ext4");
    EXPECT_EQ(layer.SetVolumeLabelW(path.c_str(), u"Other"), 0u);
    EXPECT_EQ(layer.SetVolumeLabelW(path.c_str(), u"longer than ext4 has room for"), 87u);

    // Asks for the disk by its device, not by the folder where it is mounted. A new ext4 contains
    // lost+found, which shows that the right root was opened.
    const i_dir::Dir root = winnt_dir().openDir(Common::fromUtf8("\\\\?\\GLOBALROOT" + disk.path()).c_str());
    EXPECT_TRUE(root && root->openDir(u"lost+found"));
    // Room for three characters and the closing zero, so the label Other is cut to Oth.
    char16_t label[4] = {};
    if (root) root->label(label, std::size(label));
    EXPECT_EQ(Common::WString(label), u"Oth");
    // No buffer at all must be accepted too, and must not leave an error behind.
    if (root) root->label(nullptr, 0);
    EXPECT_TRUE(root && root->error().ok());
  }
  runTool("umount " + folder.path());
  winnt_dir directory;
  // The same device can't be opened once it is no longer mounted.
  EXPECT_FALSE(directory.openDir(Common::fromUtf8("\\\\?\\GLOBALROOT" + disk.path()).c_str()));
  EXPECT_EQ(directory.error().code(), 0x40007u);
}

/// Puts a program in front of all others that writes down how it was called.
class RecordingProgram {
 public:
  // The script notes the user, HOME and each argument on a line of its own. It writes to part and
  // renames that to calls when done, so whoever waits for calls never reads half of it.
  explicit RecordingProgram(const char* name) {
    folder_.put(name, "#!/bin/sh\n{ id -u; echo \"$HOME\"; for word; do echo \"$word\"; done; } > " +
                          (folder_ / "part") + "\nmv " + (folder_ / "part") + ' ' + (folder_ / "calls") + '\n');
    chmod((folder_ / name).c_str(), 0755);
    // The program may run as another user, who must be able to make files here.
    chmod(folder_.path().c_str(), 0777);
    setenv("PATH", (folder_.path() + ":/usr/bin:/bin").c_str(), 1);
  }
  ~RecordingProgram() { setenv("PATH", path_.c_str(), 1); }
  std::string call() {
    // The caller may return before the program has run, so this waits up to 6000 times 10 ms, a
    // minute.
    for (int i = 0; i < 6000 && !std::filesystem::exists(folder_ / "calls"); ++i) usleep(10000);
    return folder_.contents("calls");
  }

 private:
  // Initialised before the constructor's body changes PATH, so the destructor can put the old one
  // back. PATH must be set.
  const std::string path_ = std::getenv("PATH");
  TemporaryFolder folder_;
};

TEST(RunningSystem, OpensLinksAsTheUserAtTheDesktop) {
  if (geteuid() != 0) GTEST_SKIP() << "changing the user takes root's rights";
  RecordingProgram browser("xdg-open");
  setenv("PKEXEC_UID", "65534", 1);
  LinuxLayer layer;
  // A plain path is no link and is refused.
  EXPECT_EQ(layer.ShellExecuteW(u"/etc/passwd"), 50u);
  EXPECT_EQ(layer.ShellExecuteW(u"https://example.org/?a=$(id)&b='c d'"), 0u);
  // The program ran as user 65534 with that user's home, not root's. The link arrived as a single
  // argument with $(id), & and the quotes untouched, so no shell has interpreted it.
  EXPECT_EQ(browser.call(), "65534\n/nonexistent\nhttps://example.org/?a=$(id)&b='c d'\n");
}

TEST(RunningSystem, RestartsThroughTheSystemManager) {
  RecordingProgram manager("systemctl");
  // A fixed value, because the script writes HOME down and the comparison below expects it.
  setenv("HOME", "/", 1);
  EXPECT_EQ(LinuxLayer().restartComputer(true), 0u);
  // Here the user and HOME stay those of the caller, unlike with links.
  EXPECT_EQ(manager.call(), std::to_string(geteuid()) + "\n/\nreboot\n--ignore-inhibitors\n");
}

}  // namespace
