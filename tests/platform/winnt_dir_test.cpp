// The running system's files, as callers that know Windows paths find them.

#include "platform/windows/winnt_dir.h"

#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <thread>

#include "common/error_codes.h"
#include "platform/windows/directory_requests.h"
#include "support/loop_device.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using Common::WString;
namespace ErrorCode = Common::ErrorCode;

i_dir::Dir openHost(const std::string& path) { return winnt_dir().openDir(Common::fromUtf8(path).c_str()); }

// Gives the file's text, or a text that no test file holds when opening or reading fails, so one
// comparison covers all outcomes.
std::string readAll(i_dir& directory, const char16_t* name) {
  const i_dir::In file = directory.openRead(name);
  if (!file) return "error " + std::to_string(directory.error().code());
  std::string text(file->getSize(), 0);
  file->readAll(text.data(), text.size());
  return file->hasError() ? "cannot be read" : text;
}

TEST(HostFiles, AreFoundWithoutRegardToCase) {
  const TemporaryFolder folder;
  folder.put("Windows/System32/config/SYSTEM", "hive");
  // These two names differ only in case. An exact match has to win over the other one, whichever
  // the folder lists first.
  folder.put("boot/exact", "lower");
  folder.put("boot/Exact", "upper");
  const i_dir::Dir root = openHost(folder.path());
  ASSERT_TRUE(root);

  EXPECT_EQ(readAll(*root, u"WINDOWS\\system32/CONFIG\\system"), "hive");
  EXPECT_EQ(readAll(*root, u"boot/Exact"), "upper");
  // The prefix is dropped and the dots are worked out on the name alone: boot/./x/../exact becomes
  // boot/exact, although there is no boot/x.
  EXPECT_EQ(readAll(*root, u"\\\\?\\boot/./x/../exact"), "lower");

  // What is there is used, not joined by a second one.
  root->create(u"windows/SYSTEM32/new.txt");
  EXPECT_TRUE(std::filesystem::exists(folder / "Windows/System32/new.txt"));
  root->makeDir(u"BOOT");
  EXPECT_EQ(root->error().code(), ErrorCode::fileExists);
  // The new name finds the folder itself when case is ignored. That must not count as a name that
  // is taken.
  root->rename(u"boot", u"Boot");
  EXPECT_TRUE(root->error().ok());
  EXPECT_TRUE(std::filesystem::exists(folder / "Boot/exact"));
}

TEST(HostFiles, ReportTheOutcomeOfTheLastOperation) {
  const TemporaryFolder folder;
  folder.put("file", "text");
  folder.put("full/file", "text");
  // Opening a FIFO for reading normally blocks until a writer comes, so a plain open would hang
  // this test instead of failing it.
  ASSERT_EQ(mkfifo((folder / "fifo").c_str(), 0600), 0);
  const i_dir::Dir root = openHost(folder.path());
  ASSERT_TRUE(root);

  struct Case {
    const char* what;
    std::function<void(rio_dir&)> act;
    std::uint32_t code;
  };
  const Case cases[] = {
      {"a missing file", [](rio_dir& d) { d.openRead(u"missing"); }, ErrorCode::fileNotFound},
      {"a missing folder", [](rio_dir& d) { d.create(u"missing/file"); }, ErrorCode::fileNotFound},
      {"a file as a folder", [](rio_dir& d) { d.openDir(u"file"); }, ErrorCode::fileNotFound},
      {"a folder as a file", [](rio_dir& d) { d.openReadWrite(u"full"); }, ErrorCode::fileWrongKind},
      {"a FIFO, without waiting for a writer", [](rio_dir& d) { d.openRead(u"fifo"); }, ErrorCode::fileWrongKind},
      {"a drive", [](rio_dir& d) { d.openRead(u"C:\\file"); }, ErrorCode::fileWrongKind},
      {"half a character", [](rio_dir& d) { d.openRead(u"\xD800"); }, ErrorCode::fileBadName},
      {"a name that is taken", [](rio_dir& d) { d.makeDir(u"file"); }, ErrorCode::fileExists},
      {"a folder with files", [](rio_dir& d) { d.removeDir(u"full"); }, ErrorCode::fileIsDirectory},
      {"what isn't offered", [](rio_dir& d) { d.setSecurity(u"file", {}); }, ErrorCode::fileNotSupported},
  };
  // Every failure is followed by a lookup that succeeds. The error must then be gone, as callers
  // ask for it after each operation and would otherwise see an old one.
  for (const Case& c : cases) {
    c.act(*root);
    EXPECT_EQ(root->error().code(), c.code) << c.what;
    EXPECT_TRUE(root->findByName(u"file"));
    EXPECT_TRUE(root->error().ok()) << "after " << c.what;
  }

  // A writer keeps other writers of the program out, but no readers.
  const rio_dir::Both writer = root->openReadWrite(u"file");
  // The text is read back afterwards because create would empty an existing file: the refusal has
  // to come before anything is cut off.
  EXPECT_FALSE(root->create(u"file"));
  EXPECT_EQ(root->error().code(), ErrorCode::fileSharing);
  EXPECT_EQ(readAll(*root, u"file"), "text");
}

TEST(HostFiles, AreListedWithWhatIsKnownOfThem) {
  const TemporaryFolder folder;
  folder.put(".hidden", "12345");
  folder.put("folder/file", "");
  std::filesystem::create_symlink("folder", folder / "link");
  std::filesystem::create_symlink("nowhere", folder / "loose");
  const i_dir::Dir root = openHost(folder.path());
  ASSERT_TRUE(root);

  std::string listed;
  const i_dir::Iter entries = root->list();
  // The listing ends by setting an error, so the code is checked after the loop to tell the end,
  // fileEnd, from a failure halfway.
  for (; !entries->hasError(); entries->next()) {
    listed += Common::toUtf8(entries->name()) + ' ' + std::to_string(entries->type()) + ' ' +
              std::to_string(entries->size()) + (entries->isHidden() ? " hidden" : "");
    if (entries->linkTarget()) listed += " to " + Common::toUtf8(entries->linkTarget());
    listed += '\n';
  }
  // Each line holds name, type and size, then what applies of "hidden" and the link's target. A
  // link to a folder and a link to nowhere differ in type, 151 and 5, and both have size 0. The
  // text is compared whole, so the order of the entries counts too.
  EXPECT_EQ(listed, ".hidden 0 5 hidden\nfolder 128 0\nlink 151 0 to folder\nloose 5 0 to nowhere\n");
  EXPECT_EQ(entries->error().code(), ErrorCode::fileEnd);

  const i_dir::Dir inner = root->openDir(u"folder");
  EXPECT_EQ(WString(inner->selfEntry()->name()), u"folder");
  // The relation is seen from the folder that is asked. The inner one is below the root, but asked
  // the other way round the answer is only unrelated. A folder opened through a link is the same
  // as its target.
  EXPECT_EQ(root->relation(inner.get()), i_dir::otherIsBelow);
  EXPECT_EQ(inner->relation(root.get()), i_dir::unrelated);
  EXPECT_EQ(inner->relation(root->openDir(u"link").get()), i_dir::same);
}

/// Runs with mounts that nobody else sees and that end with it. Takes root's rights.
void runWithOwnMounts(const std::function<void()>& body) {
  // unshare changes only the calling thread, so a thread of its own keeps the rest of the program
  // in the old mounts. The new ones vanish with the thread, and joining at once keeps body alive
  // while it runs.
  std::thread([&] {
    ASSERT_EQ(unshare(CLONE_FS | CLONE_NEWNS), 0);
    // Mounts are often shared between namespaces. Unless they are made private, down to the last
    // one below /, what body mounts would show up in the whole system. The skip leaves only this
    // lambda; the caller goes on.
    if (mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0) GTEST_SKIP() << "in a chroot, / is no mount";
    body();
  }).join();
}

TEST(HostFiles, TellTheirSectorsFromTheVolumesStart) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(64 << 20, "label: gpt\n2048,40960\n");
  runTool("mkfs.ext4 -q -b 4096 " + device.partition(1));
  const MountedFolder folder(device.partition(1));
  const auto root = winnt_dir().openDir(Common::fromUtf8(folder.path()).c_str());
  const auto file = root->create(u"file");
  // Starting at 8192 leaves a hole of 16 sectors before the data, which then runs to 8192 + 12288
  // = 20480, the file's end.
  file->seek(8192);
  file->writeAll(std::string(12288, 'x').data(), 12288);

  FileSectorsRequest sectors;
  // Position 9216 is 1024 bytes, or two sectors, into the data. From there to the end are (20480 -
  // 9216) / 512 = 22 sectors.
  file->seek(8192 + 1024);
  file->control(sectors);
  ASSERT_EQ(file->error().code(), 0u);
  // filefrag counts in units of 512 bytes here, from the start of the volume. Row "0:" is the
  // first extent, and adding 0 makes awk drop the dots behind the number.
  const std::string first =
      runTool("filefrag -v -b512 " + folder.path() + "/file | awk '$1 == \"0:\" { print $4 + 0 }'");
  EXPECT_EQ(sectors.sector, std::stoull(first) + 2);
  EXPECT_EQ(sectors.count, 22u);
  // Position 0 lies in the hole, 8193 isn't on a sector's border and 20480 is the end of the file:
  // none has a sector to tell.
  for (const std::uint64_t position : {0, 8193, 20480}) {
    file->seek(position);
    file->control(sectors);
    EXPECT_EQ(file->takeError().code(), Common::ErrorCode::fileEnd) << position;
  }

  OpenForBackupRequest backup;
  // The request's path is found without regard to case too.
  backup.path = u"FILE";
  root->control(backup);
  EXPECT_EQ(backup.file->getSize(), 20480u);
  ReparseDataRequest reparse;
  reparse.name = u"file";
  root->control(reparse);
  EXPECT_EQ(root->error().code(), Common::ErrorCode::fileNotSupported);
}

TEST(HostFiles, OfAMountedVolumeAreItsOwnAlone) {
  if (geteuid() != 0) GTEST_SKIP() << "mounting takes root's rights";
  const TemporaryFolder folder;
  // User 65534 has to pass through this folder below.
  std::filesystem::permissions(folder.path(), std::filesystem::perms(0755));
  folder.put("etc/name", "this system");
  const std::string volume = folder / "volume";
  std::filesystem::create_directory(volume);
  runWithOwnMounts([&] {
    ASSERT_EQ(mount("none", volume.c_str(), "tmpfs", 0, nullptr), 0);
    folder.put("volume/etc/name", "that system");
    // The second mount on boot hides this file, while "above" is put on top of that mount.
    folder.put("volume/boot/below", "");
    ASSERT_EQ(mount("none", (volume + "/boot").c_str(), "tmpfs", 0, nullptr), 0);
    folder.put("volume/boot/above", "");
    // Followed by the kernel from the running system's root, both links would leave the volume.
    // They must be worked out with the volume's folder as /, where climbing higher stays at the
    // top.
    std::filesystem::create_symlink("/etc/name", volume + "/absolute");
    std::filesystem::create_symlink("../../../etc/name", volume + "/climbing");

    // The C library changes the user for all threads of the process, so each round ends by taking
    // root's rights back. Without that the later tests would run as user 65534.
    for (const uid_t user : {0, 65534}) {
      ASSERT_EQ(seteuid(user), 0);
      const i_dir::Dir root = openHost(volume);
      ASSERT_TRUE(root) << user;
      EXPECT_EQ(Common::toUtf8(root->path()), volume + "/");
      EXPECT_EQ(readAll(*root, u"/etc/name"), "that system") << user;
      EXPECT_EQ(readAll(*root, u"absolute"), "that system") << user;
      EXPECT_EQ(readAll(*root, u"climbing"), "that system") << user;
      EXPECT_EQ(readAll(*root, u"../etc/name"), "that system") << user;
      // What another mount laid over the folder is never shown as the volume's own. Root gets to
      // the file beneath it instead.
      EXPECT_FALSE(root->openRead(u"boot/above")) << user;
      // Without root's rights the mount inside can only be refused.
      EXPECT_EQ(root->openRead(u"boot/below") != nullptr, user == 0);
      EXPECT_EQ(root->selfEntry()->type(), EntryKind::fixedRoot);
      ASSERT_EQ(seteuid(0), 0);
    }
  });
}

}  // namespace
