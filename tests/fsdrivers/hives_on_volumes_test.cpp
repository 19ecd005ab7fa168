// Registry hives on the file systems that Windows keeps them on.
#include <gmock/gmock.h>

#include "fsdrivers/driver_suite.h"
#include "fsdrivers/fat_judges.h"
#include "fsdrivers/ntfs_judges.h"
#include "fsdrivers/test_disk.h"
#include "platform/windows/hive/format.h"
#include "platform/windows/hive/hive.h"
#include "platform/windows/registry.h"
#include "platform/windows/winnt_dir.h"
#include "support/ntfs_3g.h"
#include "support/user_mode_linux.h"

namespace {

using Fdisk::HiveFormat::BaseBlock;

// The size is passed along because a hive contains zero bytes, at which a plain C string would
// end.
std::string emptyHive() {
  const std::vector<std::byte> hive = Fdisk::Hive::makeEmpty();
  return {reinterpret_cast<const char*>(hive.data()), hive.size()};
}

// False as soon as the hive does not open, the key is not made or the value is not set. The 9000
// bytes fill more than 17 sectors of 512, so no single sector can carry the change.
bool change(MountedVolume& files, const char16_t* name) {
  const auto root = Fdisk::openHiveFile(files.root(), u"BCD", false);
  const auto key = root ? root->createKey(name) : nullptr;
  return key && key->value(u"v")->set({"BNR", std::vector<char>(9000, 'x')});
}

/// What a Windows that knows no log of ours sees.
std::string describe(const std::string& hive) {
  // The order of the tests matters: the search for a name below means something only in a base
  // block that is valid and clean.
  const auto base = Common::ByteView(std::as_bytes(std::span(hive))).at<BaseBlock>(0);
  if (!base || !base->isValid()) return "damaged";
  if (!base->isClean()) return "unfinished";
  // The key's name is looked for as raw bytes, so it must be stored with one byte per character.
  // The other names given to change, "first" and "a" to "f", do not contain it.
  return hive.find("changed") == hive.npos ? "before" : "after";
}

struct Host {
  const char *name, *make;
  std::uint64_t bytes;
};
void PrintTo(const Host& host, std::ostream* out) { *out << host.name; }

struct HiveOnVolume : testing::TestWithParam<Host> {
  std::string complaints() const {
    return (std::string_view(GetParam().name) == "Ntfs" ? ntfsJudges : fatJudges).complaints(volume);
  }

  // GoogleTest builds the fixture anew for each test, so no test sees the hive that another one
  // left.
  Volume volume{GetParam().make, GetParam().bytes, 512};
};
// The sizes suit the FAT types at one sector per cluster: 4 MiB give about 8000 clusters, above
// the 4085 that FAT16 needs, and 34 MiB give over 68,000, above the 65,525 of FAT32.
INSTANTIATE_TEST_SUITE_P(, HiveOnVolume,
                         testing::Values(Host{"Ntfs", "mkntfs -FQq -c 4096", 10 << 20},
                                         Host{"Fat16", "mkfs.fat -F 16 -s 1", 4 << 20},
                                         Host{"Fat32", "mkfs.fat -F 32 -s 1", 34 << 20}),
                         [](const auto& host) { return std::string(host.param.name); });

TEST_P(HiveOnVolume, IsAsBeforeOrAfterWithoutAnyLogAtEveryWrite) {
  ASSERT_EQ(MountedVolume(volume).put("/BCD", emptyHive()), 0u);
  {
    MountedVolume files(volume);
    ASSERT_TRUE(change(files, u"first"));
  }
  // What came before went straight to the volume, so the cuts fall only among the writes that add
  // "changed".
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    ASSERT_TRUE(change(files, u"changed"));
  }
  EXPECT_EQ(complaints(), "");
  std::set<std::string> seen;
  atEveryCut(disk, [&] { seen.insert(describe(MountedVolume(volume).get("/BCD"))); });
  // A set is sorted, hence "after" comes first. Both states must turn up, and a single "damaged"
  // or "unfinished" fails the test.
  EXPECT_THAT(seen, testing::ElementsAre("after", "before"));
}

TEST_P(HiveOnVolume, IsAsBeforeOrAfterOnAVolumeWithoutRoomForASecondOne) {
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/BCD", emptyHive()), 0u);
    // Six values of 9000 bytes make the hive larger than 54,000 bytes. The spare file gives back
    // only about 50,000, which is too little for a second hive but plenty for one more value.
    for (const char16_t* name : {u"a", u"b", u"c", u"d", u"e", u"f"}) ASSERT_TRUE(change(files, name));
    ASSERT_EQ(files.put("/spare", noise(50'000)), 0u);
    // 64 MiB exceed even the largest of the volumes, so this put must fail, and what it did write
    // keeps the volume full.
    ASSERT_EQ(files.put("/ballast", noise(64 << 20)), Common::ErrorCode::fileNoSpace);
    ASSERT_EQ(files.rm("/spare"), 0u);
  }
  const bool needsOnlyWhatDiffers = std::string_view(GetParam().name) == "Ntfs";
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    EXPECT_EQ(change(files, u"changed"), needsOnlyWhatDiffers);
  }
  // A change that is refused must still leave a valid hive with its old contents.
  EXPECT_EQ(describe(MountedVolume(volume).get("/BCD")), needsOnlyWhatDiffers ? "after" : "before");
  EXPECT_EQ(complaints(), "");
  // On FAT the change fails, so "after" need not occur; each cut is judged by itself instead of
  // asking for both.
  atEveryCut(disk,
             [&] { EXPECT_THAT(describe(MountedVolume(volume).get("/BCD")), testing::AnyOf("before", "after")); });
}

TEST(HiveOnMountedVolume, KeepsItsRightsAndIsWholeWhenThereIsNoRoom) {
  SKIP_WITHOUT_NTFS_3G();
  const Volume volume(mkntfs, 8 << 20, 512);
  const Ntfs3g mount(volume, "rw");
  mount.folder.put("BCD", emptyHive());
  mount.setAttribute("BCD", "system.ntfs_acl", securityDescriptor(1000));
  // Archive 0x20, system 0x04 and hidden 0x02.
  constexpr std::uint32_t hiddenSystem = 0x26;
  mount.setAttribute("BCD", "system.ntfs_attrib", bytesOfNumber(hiddenSystem));
  MountedVolume files(winnt_dir().openDir(Common::fromUtf8(mount.folder.path()).c_str()));

  ASSERT_TRUE(change(files, u"first"));
  EXPECT_EQ(mount.attribute("BCD", "system.ntfs_acl"), securityDescriptor(1000));
  EXPECT_EQ(mount.attribute("BCD", "system.ntfs_attrib"), bytesOfNumber(hiddenSystem));

  // dd ends with an error once the volume is full, which is what is wanted here, so the shell
  // hides it.
  mount.run("dd if=/dev/zero of=ballast bs=4k 2>/dev/null || true");
  const std::string before = mount.folder.contents("BCD");
  EXPECT_FALSE(change(files, u"changed"));
  EXPECT_EQ(mount.folder.contents("BCD"), before);
  // Nothing but the two files may remain, so a failed change has to clear away any temporary file.
  EXPECT_EQ(mount.run("ls"), "BCD\nballast\n");
}

/// What dm-log-writes puts in front of each write.
struct LoggedWrite {
  enum Flag : std::uint64_t { flushesBefore = 1, isSafe = 2, discards = 4 };
  // Entries are copied from the log byte for byte, so the order and the 8-byte width of these
  // fields must stay as they are.
  std::uint64_t sector, count, flags, length;
};

/// Does to the volume what a log of the kernel says.
void replay(const DiskImage& log, TestDisk& disk) {
  constexpr std::uint64_t entryCountAt = 16;
  const auto read = [&](std::uint64_t sector, std::uint64_t offset, auto& out) {
    std::memcpy(&out, log.sector(sector).data() + offset, sizeof out);
  };
  // Sector 0 holds the count, so entries start at 1. An entry at 1 with a count of 3 has its data
  // in 2 to 4, and the next entry is at 5.
  std::uint64_t entries = 0, place = 1;
  read(0, entryCountAt, entries);
  for (; entries > 0; --entries) {
    LoggedWrite write{};
    read(place++, 0, write);
    if (write.flags & LoggedWrite::flushesBefore) {
      ASSERT_TRUE(disk.sync().ok());
    }
    // A discard has a count but no data in the log, and a mark has a count of 0. Reading on for
    // data would take the next entries for contents.
    if (write.count == 0 || write.flags & LoggedWrite::discards) continue;
    std::vector<std::byte> bytes;
    for (std::uint64_t i = 0; i < write.count; ++i) std::ranges::copy(log.sector(place++), std::back_inserter(bytes));
    const std::uint64_t sector = disk.source().firstSector + write.sector;
    ASSERT_TRUE(disk.io(IoOp::Write, sector, bytes.data(), write.count).ok());
    if (write.flags & LoggedWrite::isSafe) {
      ASSERT_TRUE(disk.sync().ok());
    }
  }
}

TEST(HiveOnMountedFat, IsWholeWheneverThePowerGoesInGuest) {
  // It runs itself once more, under a kernel that knows FAT.
  if (const char* mounted = std::getenv("MOUNTED_FAT")) {
    MountedVolume files(winnt_dir().openDir(Common::fromUtf8(mounted).c_str()));
    EXPECT_TRUE(change(files, u"changed"));
    return;
  }
  constexpr std::uint64_t size = 4 << 20;
  Volume volume("mkfs.fat -F 16 -s 1", size, 512);
  {
    MountedVolume files(volume);
    // The temporary name gets into an earlier sector of the folder, where a repair meets it first.
    for (unsigned i = 0; i < 16; ++i) ASSERT_EQ(files.put("/FILLER" + std::to_string(i), "x"), 0u);
    // Sixteen short names of 32 bytes fill one sector of 512, so this entry lands behind it.
    ASSERT_EQ(files.put("/BCD", emptyHive()), 0u);
    ASSERT_TRUE(change(files, u"first"));
    for (unsigned i = 0; i < 16; ++i) ASSERT_EQ(files.rm("/FILLER" + std::to_string(i)), 0u);
  }
  // The guest changes this copy, while the first volume keeps the state on which the log is
  // replayed.
  Volume mounted(size);
  mounted.put(volume, 0);
  const Volume log(32 << 20);
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  // The table covers 8192 sectors, 4 MiB of 512 bytes. Unmounting comes before the device is
  // removed, so that the last writes get into the log too.
  EXPECT_THAT(
      runInUserModeLinux(
          "nls_cp437 nls_iso8859-1 fat vfat dm-mod dm-log-writes", {mounted.path(), log.path()},
          "export DM_DISABLE_UDEV=1\ndmsetup create logged --table '0 " + std::to_string(size / 512) +
              " log-writes /dev/ubda /dev/ubdb' && mount -t vfat /dev/mapper/logged /mnt\nMOUNTED_FAT=/mnt " + program +
              " --gtest_filter=HiveOnMountedFat.*\n"
              "umount /mnt\ndmsetup message logged 0 mark end\ndmsetup remove logged"),
      testing::HasSubstr("[  PASSED  ] 1 test"));

  TestDisk disk(volume);
  replay(log, disk);
  EXPECT_EQ(fatJudges.complaints(volume), "");
  std::set<std::string> seen;
  // The repair works on a copy, because it would otherwise alter the volume between two cuts.
  const Volume repaired(size);
  atEveryCut(disk, [&] {
    seen.insert(describe(MountedVolume(volume).get("/BCD")));
    // Of two names with the same data, a repair takes it from one.
    outputOf("cp " + volume.path() + " " + repaired.path() + "; fsck.fat -a " + repaired.path());
    seen.insert(describe(runTool("mtype -i " + repaired.path() + " ::BCD")));
  });
  EXPECT_THAT(seen, testing::ElementsAre("after", "before"));
}

}  // namespace
