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

namespace {

using Fdisk::HiveFormat::BaseBlock;

std::string emptyHive() {
  const std::vector<std::byte> hive = Fdisk::Hive::makeEmpty();
  return {reinterpret_cast<const char*>(hive.data()), hive.size()};
}

bool change(MountedVolume& files, const char16_t* name) {
  const auto root = Fdisk::openHiveFile(files.root(), u"BCD", false);
  const auto key = root ? root->createKey(name) : nullptr;
  return key && key->value(u"v")->set({"BNR", std::vector<char>(9000, 'x')});
}

/// What a Windows that knows no log of ours sees.
std::string describe(const std::string& hive) {
  const auto base = Common::ByteView(std::as_bytes(std::span(hive))).at<BaseBlock>(0);
  if (!base || !base->isValid()) return "damaged";
  if (!base->isClean()) return "unfinished";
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

  Volume volume{GetParam().make, GetParam().bytes, 512};
};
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
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    ASSERT_TRUE(change(files, u"changed"));
  }
  EXPECT_EQ(complaints(), "");
  std::set<std::string> seen;
  atEveryCut(disk, [&] { seen.insert(describe(MountedVolume(volume).get("/BCD"))); });
  EXPECT_THAT(seen, testing::ElementsAre("after", "before"));
}

TEST_P(HiveOnVolume, IsAsBeforeOrAfterOnAVolumeWithoutRoomForASecondOne) {
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/BCD", emptyHive()), 0u);
    for (const char16_t* name : {u"a", u"b", u"c", u"d", u"e", u"f"}) ASSERT_TRUE(change(files, name));
    ASSERT_EQ(files.put("/spare", noise(50'000)), 0u);
    ASSERT_EQ(files.put("/ballast", noise(64 << 20)), Common::ErrorCode::fileNoSpace);
    ASSERT_EQ(files.rm("/spare"), 0u);
  }
  const bool needsOnlyWhatDiffers = std::string_view(GetParam().name) == "Ntfs";
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    EXPECT_EQ(change(files, u"changed"), needsOnlyWhatDiffers);
  }
  EXPECT_EQ(describe(MountedVolume(volume).get("/BCD")), needsOnlyWhatDiffers ? "after" : "before");
  EXPECT_EQ(complaints(), "");
  atEveryCut(disk,
             [&] { EXPECT_THAT(describe(MountedVolume(volume).get("/BCD")), testing::AnyOf("before", "after")); });
}

TEST(HiveOnMountedVolume, KeepsItsRightsAndIsWholeWhenThereIsNoRoom) {
  SKIP_WITHOUT_NTFS_3G();
  const Volume volume(mkntfs, 8 << 20, 512);
  const Ntfs3g mount(volume, "rw");
  mount.folder.put("BCD", emptyHive());
  mount.setAttribute("BCD", "system.ntfs_acl", securityDescriptor(1000));
  constexpr std::uint32_t hiddenSystem = 0x26;
  mount.setAttribute("BCD", "system.ntfs_attrib", bytesOfNumber(hiddenSystem));
  MountedVolume files(winnt_dir().openDir(Common::fromUtf8(mount.folder.path()).c_str()));

  ASSERT_TRUE(change(files, u"first"));
  EXPECT_EQ(mount.attribute("BCD", "system.ntfs_acl"), securityDescriptor(1000));
  EXPECT_EQ(mount.attribute("BCD", "system.ntfs_attrib"), bytesOfNumber(hiddenSystem));

  mount.run("dd if=/dev/zero of=ballast bs=4k 2>/dev/null || true");
  const std::string before = mount.folder.contents("BCD");
  EXPECT_FALSE(change(files, u"changed"));
  EXPECT_EQ(mount.folder.contents("BCD"), before);
  EXPECT_EQ(mount.run("ls"), "BCD\nballast\n");
}

}  // namespace
