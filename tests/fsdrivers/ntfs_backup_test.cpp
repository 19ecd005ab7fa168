// Files that are backed up from one NTFS volume and restored on another.
#include <gmock/gmock.h>

#include "fsdrivers/backup_in_memory.h"
#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/ntfs_judges.h"

namespace {

using namespace Common::ErrorCode;
using Flags = FileSystemDriver::BackupFlags;

// The id is written in 8 bytes, which also covers the 4 bytes of attributes behind it as zeros.
// The name's size counts bytes, not characters. A size other than 0 replaces the true one, to make
// streams that lie about their length.
std::string stream(std::uint32_t id, std::u16string_view name, const std::string& data, std::uint64_t size = 0) {
  return bytesOfNumber(id, 8) + bytesOfNumber(size ? size : data.size(), 8) + bytesOfNumber(2 * name.size()) +
         wideBytes(name) + data;
}

TEST(NtfsBackup, ARestoredFileHasAllThatItHadButItsObjectId) {
  SKIP_WITHOUT_NTFS_3G();
  SKIP_WITHOUT("wimlib-imagex");
  // The target has clusters of 1024 bytes and the source those of mkntfs's default, so data and
  // holes must be laid out anew.
  Volume source(mkntfs, 16 << 20, 512), target(mkntfs + "-c 1024", 16 << 20, 512);
  const std::vector<std::string> names = {"plain", "empty", "sparse", "folder", "packed", "link", "wof"};
  // The first 200,000 bytes compress well and the noise hardly at all, so both kinds occur in one
  // file.
  const std::string text = std::string(200'000, 't') + noise(9000);
  {
    const Ntfs3g mount(source, "compression");
    mount.folder.put("plain", noise(200'001));
    mount.folder.put("plain:long", noise(70'000, 2));
    mount.run(
        "touch empty link; : >plain:empty; mkdir folder; echo note >folder:note; truncate -s 3M sparse sparse:holes");
    // The island starts at 3 times 50,000, byte 150,000 of 3 MiB, so there is a hole on either
    // side of it.
    mount.run(
        "for file in sparse sparse:holes; do echo island | dd of=$file bs=50000 seek=3 conv=notrunc status=none; done");
    // Compressed 0x800, directory 0x10 and hidden 0x02. A file made in this folder inherits the
    // compression and keeps it when it is moved out, which also leaves the folder empty for rmdir
    // below.
    mount.setAttribute("folder", "system.ntfs_attrib", bytesOfNumber(0x812));
    mount.folder.put("folder/packed", text + std::string(200'000, '\0'));
    mount.run("mv folder/packed .");
    mount.setAttribute("link", "system.ntfs_reparse_data", symbolicLink(u"plain", true));
    putWofFile(mount, "wof", text, 0);
    for (unsigned i = 0; i < names.size(); ++i) {
      // Seven files share three descriptors: files 0, 3 and 6 get 1000. Object ids have to differ
      // within a volume, hence a seed for each.
      mount.setAttribute(names[i], "system.ntfs_acl", securityDescriptor(1000 + i % 3));
      mount.setAttribute(names[i], "system.ntfs_object_id", noise(16, i + 1));
    }
  }
  {
    MountedVolume from(source), to(target);
    // The target already has a longer file of this name, 300,000 bytes against 200,001, so
    // restoring must leave nothing of its old end.
    ASSERT_EQ(to.put("/plain", noise(300'000, 3)), 0u);
    for (const std::string& name : names) {
      Backup backup;
      ASSERT_EQ(backup.from(from, name), 0u) << name;
      ASSERT_EQ(backup.to(to, name), 0u) << name;
      const auto before = from.root().findByName(Common::fromUtf8(name).c_str());
      const auto after = to.root().findByName(Common::fromUtf8(name).c_str());
      EXPECT_EQ(after->type(), before->type()) << name;
      EXPECT_EQ(after->size(), before->size()) << name;
      EXPECT_EQ(after->isHidden(), before->isHidden()) << name;
      EXPECT_EQ(after->creationTime(), before->creationTime()) << name;
      EXPECT_EQ(after->modificationTime(), before->modificationTime()) << name;
    }
  }
  EXPECT_EQ(ntfsJudges.complaints(target), "");
  {
    // Both volumes are now read by another driver, so a mistake that backup and restore share
    // cannot hide itself.
    const Ntfs3g before(source), after(target);
    for (const char* file :
         {"plain", "plain:long", "plain:empty", "empty", "sparse", "sparse:holes", "folder:note", "packed"}) {
      EXPECT_NO_THROW(after.run("cmp " + before.folder / file + " " + file));
    }
    // Compared outside the macro, so that a failure does not print 209,000 bytes.
    EXPECT_TRUE(after.folder.contents("wof") == text);
    EXPECT_EQ(after.attribute("link", "system.ntfs_reparse_data"), symbolicLink(u"plain", true));
    for (unsigned i = 0; i < names.size(); ++i) {
      EXPECT_EQ(after.attribute(names[i], "system.ntfs_acl"), securityDescriptor(1000 + i % 3)) << names[i];
    }
  }

  // The lists of $Extend follow.
  const auto listed = [](const Volume& volume, const char* file) {
    return volume.run("ntfsinfo -v -F '/$Extend/" + std::string(file) + "' {}");
  };
  EXPECT_THAT(listed(source, "$ObjId"), testing::HasSubstr("Key GUID"));
  EXPECT_THAT(listed(target, "$ObjId"), testing::Not(testing::HasSubstr("Key GUID")));
  EXPECT_THAT(listed(target, "$Reparse"), testing::HasSubstr("Key reparse tag"));
  for (Volume* volume : {&source, &target}) {
    // files lives until the loop ends, so the volume is unmounted before ntfsinfo reads it.
    for (MountedVolume files(*volume); const std::string& name : names) {
      ASSERT_EQ(name == "folder" ? files.rmdir("/folder") : files.rm("/" + name), 0u);
    }
    EXPECT_THAT(listed(*volume, "$ObjId") + listed(*volume, "$Reparse"),
                testing::Not(testing::ContainsRegex("Key (GUID|reparse)")));
  }
}

TEST(NtfsBackup, FlagsLeaveOutSecurityAndContents) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/file", "contents"), 0u);
  Backup bare, plain;
  // A single bar makes both backups run, and the result is 0 only if both codes are.
  ASSERT_EQ(
      bare.from(files, "file", Flags::NoSecurity | Flags::NoFileData) | plain.from(files, "file", Flags::NoSecurity),
      0u);
  EXPECT_EQ(bare.streams.size(), 2u);
  EXPECT_EQ(plain.streams.back().second, stream(1, u"", "contents"));
}

TEST(NtfsBackup, AnEncryptedFileGoesAsItIsStoredAndIsNotRestored) {
  SKIP_WITHOUT_NTFS_3G();
  Volume volume(mkntfs, 8 << 20, 512);
  // The keys begin with their own length, 4 + 96 = 100. The contents are 130 sectors, 66,560
  // bytes, which is one full segment of 65,536 and one of 1024.
  const std::string keys = bytesOfNumber(100) + std::string(96, 'k'), stored = noise(130 * 512);
  {
    const Ntfs3g mount(volume, "efs_raw");
    // The last two bytes tell how much of the final sector is padding: 1024 - 24 leaves the 1000
    // used bytes expected of the second segment.
    mount.folder.put("secret", stored + bytesOfNumber(24, 2));
    mount.setAttribute("secret", "user.ntfs.efsinfo", keys);
  }
  MountedVolume files(volume);
  Backup backup;
  ASSERT_EQ(backup.from(files, "secret"), 0u);
  const auto header = [](std::u16string_view name) {
    // 28 is what surrounds the name: 4 for this length, 8 for "NTFS", 12 zeros and 4 for the
    // name's size.
    return bytesOfNumber(28 + 2 * name.size()) + wideBytes(u"NTFS") + std::string(12, '\0') +
           bytesOfNumber(2 * name.size()) + wideBytes(name);
  };
  const auto segment = [&](std::size_t position, std::size_t length, std::size_t used) {
    std::string bytes = bytesOfNumber(512 + length) + wideBytes(u"GURE") + bytesOfNumber(0) +
                        bytesOfNumber(position, 8) + bytesOfNumber(496) + bytesOfNumber(used) + bytesOfNumber(used) +
                        bytesOfNumber(0x1010C0C0C0000, 8) + bytesOfNumber(length);
    // Zeros fill the header up to 512 bytes, which the length in front counts too: 512 + 65,536
    // for the first segment.
    bytes.resize(512);
    return bytes + stored.substr(position, length);
  };
  // The 116 are 4 for the length itself, 8 for the wide letters, 4 zeros and the 100 of the keys.
  EXPECT_TRUE(backup.streams.back().second == bytesOfNumber(256) + wideBytes(u"ROBS") + bytesOfNumber(0, 8) +
                                                  header(u"\x1910") + bytesOfNumber(116) + wideBytes(u"GURE") +
                                                  bytesOfNumber(0) + keys + header(u"::$DATA") +
                                                  segment(0, 65536, 65536) + segment(65536, 1024, 1000));
  EXPECT_EQ(backup.to(files, "copy"), fileEncrypted);
}

TEST(NtfsBackup, RestoringTakesWhatOthersWriteAndRefusesWhatNobodyDoes) {
  // An error does not mean an empty file: the stream that is cut short claims 4 bytes, has 2, and
  // those 2 stay. The block of Windows follows the stream ":a", so its "x" goes there and the main
  // contents remain empty. The huge descriptor claims 1 TiB but brings one byte.
  const struct {
    const char* what;
    std::uint8_t kind;
    std::string bytes;
    std::uint32_t error;
    std::string contents;
  } cases[] = {
      {"bare data", 4, "from another system", 0, "from another system"},
      {"an unknown stream", 2, stream(2, u"", "skipped") + stream(1, u"", "data"), 0, "data"},
      {"a block of Windows", 2, stream(4, u":a:$DATA", "") + stream(9, u"", bytesOfNumber(2, 8) + "x"), 0, ""},
      {"a name without its type", 2, stream(4, u":a", "x"), fileCorrupt, ""},
      {"a huge descriptor", 2, stream(3, u"", "x", 1ull << 40), fileCorrupt, ""},
      {"a block beyond all sizes", 2, stream(9, u"", bytesOfNumber(~0ull, 8) + "xx"), filePosition, ""},
      {"a stream that is cut short", 2, stream(1, u"", "da", 4), fileCorrupt, "da"},
  };
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  for (const auto& each : cases) {
    Backup backup;
    backup.streams = {{each.kind, each.bytes}};
    EXPECT_EQ(backup.to(files, each.what), each.error) << each.what;
    // Read back after failures too, so the file must exist and the volume must still work. Each
    // case has a file of its own, named after it.
    EXPECT_EQ(files.get(std::string("/") + each.what), each.contents) << each.what;
  }
}

}  // namespace
