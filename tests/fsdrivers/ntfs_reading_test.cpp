// Volumes that ntfs-3g and Windows have filled.
#include <gmock/gmock.h>

#include "fsdrivers/ntfs/wof/xpress.h"
#include "fsdrivers/ntfs_judges.h"
#include "platform/windows/directory_requests.h"
#include "platform/windows/efs_key_store.h"
#include "platform/windows/winnt_dir.h"

namespace {

using namespace Common::ErrorCode;
using namespace std::string_literals;

std::uint32_t errorOfReading(MountedVolume& files, const std::string& path) {
  try {
    files.get(path);
    return 0;
  } catch (const MountedVolume::VolumeError& error) {
    return error.code;
  }
}

/// Stretches that pack well, that don't, and that are zeros.
std::string mixedContents(std::size_t size) {
  std::string contents;
  for (unsigned i = 0; contents.size() < size; ++i) contents += "line " + std::to_string(i * i) + "\n";
  contents.resize(size);
  if (size > 400'000) contents.replace(60'000, 300'000, noise(150'000) + std::string(150'000, '\0'));
  return contents;
}

/// In pieces that begin and end anywhere.
std::string readInPieces(MountedVolume& files, const char16_t* path) {
  const auto file = files.root().openRead(path);
  std::string contents, piece(5003, '\0');
  for (std::size_t done = 1; file && done > 0; contents += piece.substr(0, done))
    file->read(piece.data(), piece.size(), done);
  return contents;
}

TEST(NtfsReading, GivesEveryNameAndByteThatNtfs3gHasWritten) {
  SKIP_WITHOUT_NTFS_3G();
  for (const auto& [options, sectorSize] :
       {std::pair{"-c 512", 512u}, {"-c 4096", 512}, {"-c 65536", 512}, {"-s 4096", 4096}}) {
    SCOPED_TRACE(options);
    Volume volume(mkntfs + "-L Läbel " + options, 40 << 20, sectorSize);
    {
      const Ntfs3g mount(volume, "compression");
      mount.run(
          "mkdir packed; for i in $(seq 300); do echo $i >\"näme 𝄞 $i\"; done; echo a >case; echo A >CASE; : >empty");
      mount.setAttribute("packed", "system.ntfs_attrib", bytesOfNumber(0x810));
      mount.folder.put("packed/file", mixedContents(700'001));
      mount.folder.put("plain", noise(300'001));
      mount.run("for i in $(seq 30); do ln plain \"packed/one of many links $i\"; echo $i >plain:stream$i; done");
      std::ofstream sparse(mount.folder / "sparse");
      for (int i = 1; i <= 200; ++i) sparse.seekp(i * 9000) << i << std::flush;
      mount.run("truncate -s 3M sparse");
    }
    MountedVolume files(volume);
    EXPECT_EQ(differences(ntfsJudges.read(volume), files.tree()), "");
    EXPECT_TRUE(readInPieces(files, u"packed\\FILE") == mixedContents(700'001));
    EXPECT_EQ(files.root().findByName(u"plain")->linkCount(), 31u);
    std::array<char16_t, 16> label;
    files.root().label(label.data(), label.size());
    EXPECT_EQ(Common::toUtf8(label.data()), "Läbel");
    const std::string free = Ntfs3g(volume).run("echo $(($(stat -f -c '%f * %S' .)))");
    EXPECT_EQ(files.freeBytes(), std::stoull(free));
  }
}

TEST(NtfsReading, GivesEveryNameAndByteThatWindowsHasWritten) {
  SKIP_WITHOUT_NTFS_3G();
  for (const char* name : {"ntfs-windows-compressed", "ntfs-windows-large-folder"}) {
    std::optional<Volume> volume;
    if (!unpackSample(name, volume)) GTEST_SKIP() << "no samples";
    EXPECT_EQ(differences(ntfsJudges.read(*volume), MountedVolume(*volume).tree()), "") << name;
  }
}

TEST(NtfsReading, AVolumeThatWindowsLeftOpenIsReadButNotChanged) {
  std::optional<Volume> volume;
  if (!unpackSample("ntfs-windows-unclean", volume)) GTEST_SKIP() << "no samples";
  MountedVolume files(*volume);
  EXPECT_TRUE(files.get("/System Volume Information/tracking.log") ==
              volume->run("ntfscat -f {} '/System Volume Information/tracking.log' 2>/dev/null"));
  std::size_t placeholders = 0, names = 0;
  const auto cloud = files.root().openDir(u"OneDrive");
  for (const auto entry = cloud->list(); !entry->hasError(); entry->next(), ++names) {
    placeholders += errorOfReading(files, "/OneDrive/" + Common::toUtf8(entry->name())) == fileReparsePoint;
  }
  EXPECT_EQ(names, std::stoul(volume->run("ntfsls -f -p /OneDrive {} 2>/dev/null | grep -cvx '[.]*'")));
  EXPECT_GT(placeholders, 0u);

  files.root().makeDir(u"new");
  EXPECT_EQ(files.root().error().describe(), readOnlyError(ReadOnlyReason::notShutDown).describe());
  EXPECT_EQ(files.sync(), 0u);
  EXPECT_TRUE(volume->writes().empty());
}

TEST(NtfsReading, LinksAreListedWithTheirTargets) {
  SKIP_WITHOUT_NTFS_3G();
  const struct {
    const char* name;
    std::string data;
    std::uint32_t type;
    Common::WStringView target;
  } cases[] = {
      {"relative", symbolicLink(u"..\\there", true), EntryKind::linkToFile, u"..\\there"},
      {"absolute", symbolicLink(u"\\??\\D:\\there", false), EntryKind::linkToFile, u"D:\\there"},
      {"drive", symbolicLink(u"\\??\\D:", false), EntryKind::linkToDirectory, u"D:\\"},
      {"volume", symbolicLink(u"\\??\\Volume{1}\\", false), EntryKind::linkToDirectory, u"\\\\?\\Volume{1}\\"},
  };
  Volume volume(mkntfs, 8 << 20, 512);
  for (const Ntfs3g mount(volume, "rw"); const auto& each : cases) {
    mount.run((each.type == EntryKind::linkToFile ? "touch "s : "mkdir ") + each.name);
    mount.setAttribute(each.name, "system.ntfs_reparse_data", each.data);
  }
  MountedVolume files(volume);
  for (const auto& each : cases) {
    const auto entry = files.root().findByName(Common::fromUtf8(each.name).c_str());
    EXPECT_EQ(entry->type(), each.type) << each.name;
    EXPECT_EQ(Common::toUtf8(entry->linkTarget()), Common::toUtf8(each.target));
  }
  EXPECT_EQ(errorOfReading(files, "/relative"), fileReparsePoint);
}

TEST(NtfsReading, ReparseDataIsTheSameThroughAMount) {
  SKIP_WITHOUT_NTFS_3G();
  Volume volume(mkntfs, 8 << 20, 512);
  const auto dataOf = [](rio_dir& directory, const char16_t* name, std::size_t room = 100) {
    std::string data(room, '\0');
    ReparseDataRequest request;
    request.name = name;
    request.buffer = std::as_writable_bytes(std::span(data));
    directory.control(request);
    return directory.hasError() ? "error" : data.substr(0, request.length);
  };
  const std::string link = symbolicLink(u"plain", true),
                    pointer = bytesOfNumber(0x80000017) + bytesOfNumber(4) + "data";
  const auto expectData = [&](rio_dir& root) {
    EXPECT_EQ(dataOf(root, u"link"), link);
    EXPECT_EQ(dataOf(root, u"POINTER"), pointer);
    EXPECT_EQ(dataOf(root, u"plain") + dataOf(root, u"link", 8) + dataOf(root, u"link", 0), "errorerrorerror");
  };
  {
    const Ntfs3g mount(volume, "rw");
    mount.run("touch plain link pointer");
    mount.setAttribute("link", "system.ntfs_reparse_data", link);
    mount.setAttribute("pointer", "system.ntfs_reparse_data", pointer);
  }
  expectData(MountedVolume(volume).root());
  const Ntfs3g mount(volume);
  expectData(*winnt_dir().openDir(Common::fromUtf8(mount.folder.path()).c_str()));
}

TEST(NtfsReading, TheVolumesOwnFilesAreHiddenUntilAskedFor) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  EXPECT_EQ(errorOfReading(files, "/$Boot"), fileNotFound);
  const auto errorOfChange = [&](const char16_t* name) {
    files.root().setAttributes(name, 0x7);
    return files.root().takeError().code();
  };
  EXPECT_EQ(errorOfChange(u"$Boot"), fileNotFound);
  SystemFilesRequest request;
  request.set = true;
  request.areProtected = false;
  files.root().control(request);
  EXPECT_EQ(files.get("/$Boot").substr(3, 4), "NTFS");
  EXPECT_EQ(errorOfChange(u"$Boot"), 0u);
  EXPECT_EQ(errorOfChange(u"$Extend"), fileNotFound);
  EXPECT_EQ(files.rm("/$MFT"), fileNotFound);
  EXPECT_EQ(files.mv("/$Extend", "/x"), fileNotFound);
}

TEST(NtfsReading, AnImageOfSomeFilesShowsOnlyThoseAndTakesNoChange) {
  Volume volume(mkntfs, 8 << 20, 512);
  std::array<std::uint8_t, 32> records{};
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/in", "1") | files.put("/out", "2"), 0u);
    const auto record = static_cast<std::uint32_t>(files.root().findByName(u"in")->fileId());
    records.at(record / 8) = 1 << record % 8;
  }
  MountedVolume files(VolumeSource{volume, 0, volume.sectors(), 0, {}, records.data(), 8 * records.size()});
  EXPECT_EQ(files.tree(), (FileTree{{"/in", "f1"}}));
  EXPECT_EQ(errorOfReading(files, "/out"), fileNotFound);
  EXPECT_EQ(files.put("/out", ""), fileExists);
  EXPECT_EQ(files.rm("/in"), fileWriteProtected);
}

TEST(NtfsReading, WofFilesAreUnpackedAndCanOnlyBeRenamedAndRemoved) {
  SKIP_WITHOUT_NTFS_3G();
  SKIP_WITHOUT("wimlib-imagex");
  const struct {
    std::string name;
    unsigned algorithm;
    std::string contents;
  } cases[] = {{"4k", 0, mixedContents(500'001)},
               {"8k", 2, mixedContents(16384)},
               {"16k", 3, mixedContents(500'000)},
               {"stored", 0, noise(900)}};
  Volume volume(mkntfs, 8 << 20, 512);
  {
    const Ntfs3g mount(volume, "rw");
    for (const auto& each : cases) putWofFile(mount, each.name, each.contents, each.algorithm);
    putWofFile(mount, "lzx", mixedContents(9000), 1);
  }
  MountedVolume files(volume);
  for (const auto& each : cases) {
    EXPECT_TRUE(files.get("/" + each.name) == each.contents) << each.name;
    EXPECT_TRUE(readInPieces(files, Common::fromUtf8(each.name).c_str()) == each.contents) << each.name;
  }
  EXPECT_EQ(errorOfReading(files, "/lzx"), fileReparsePoint);
  EXPECT_EQ(files.write("/4k", 0, "x"), fileReparsePoint);
  EXPECT_EQ(files.put("/4k", "x"), fileReparsePoint);
  EXPECT_EQ(files.mv("/4k", "/moved") | files.rm("/16k") | files.sync(), 0u);
  EXPECT_TRUE(files.get("/moved") == cases[0].contents);
  EXPECT_EQ(ntfsJudges.complaints(volume), "");
}

TEST(Xpress, RefusesWhatNoPackerWrites) {
  // "a" is 0, a match of 3 is 10, one of 18 and more 11; both repeat the last byte.
  const auto table = [](char lengthOfA) {
    std::string lengths(256, '\0');
    lengths['a' / 2] = static_cast<char>(lengthOfA << 4);
    lengths[256 / 2] = 2;
    lengths[271 / 2] = 2 << 4;
    return lengths;
  };
  const struct {
    const char* what;
    std::string chunk;
    std::size_t size;
    bool isSound;
  } cases[] = {
      {"a length in a word", table(1) + "\0\x60\0\0\xFF\x2C\x01"s, 304, true},
      {"a match past the end", table(1) + "\0\x60\0\0\xFF\x2C\x01"s, 303, false},
      {"a length that is cut short", table(1) + "\0\x60\0\0\xFF\x2C"s, 304, false},
      {"a match before the start", table(1) + "\0\x80\0\0"s, 3, false},
      {"too few bits", table(1) + "\0\0\0\0"s, 33, false},
      {"too few codes", table(2) + "\0\0\0\0"s, 1, false},
      {"too many codes", std::string(256, '\x11') + "\0\0\0\0"s, 1, false},
  };
  for (const auto& each : cases) {
    std::string output(each.size, '\0');
    const bool isSound = ntfs::CreateWofDecompressor(4096)->Decompress(std::as_bytes(std::span(each.chunk)),
                                                                       std::as_writable_bytes(std::span(output)));
    EXPECT_EQ(isSound, each.isSound) << each.what;
    EXPECT_TRUE(!isSound || output == std::string(each.size, 'a'));
  }
}

/// The attribute $EFS with one field, for the certificate in the folder.
std::string efsFor(const TemporaryFolder& keys, std::uint32_t algorithm, std::size_t keySize, bool isForRecovery) {
  const auto words = [](std::initializer_list<std::size_t> values) {
    std::string bytes;
    for (const std::size_t value : values) bytes += bytesOfNumber(value);
    return bytes;
  };
  keys.put("plain", words({keySize, 8 * keySize, algorithm, 0}) + noise(keySize, algorithm));
  runTool("cd " + keys.path() +
          " && openssl pkeyutl -encrypt -certin -inkey certificate -in plain -out locked && "
          "openssl x509 -in certificate -outform der | openssl sha1 -binary >thumbprint");
  std::string key = keys.contents("locked");
  std::ranges::reverse(key);
  const std::string credential =
      words({68, 0, 3, 40, 28, 0, 0}) + words({20, 20, 0, 0, 0}) + keys.contents("thumbprint");
  const std::string field = words({20 + 68 + key.size(), 20, key.size(), 20 + 68, 0}) + credential + key;
  const std::size_t list = 76;
  return words({list + 4 + field.size(), 0, 2, 0}) + std::string(48, '\0') +
         words({isForRecovery ? 0 : list, isForRecovery ? list : 0, 0, 1}) + field;
}

/// Any bytes are some file's cipher text: ntfsdecrypt says whose.
TEST(NtfsReading, EncryptedFilesAreReadWithTheirKeyAndOnlyWithIt) {
  SKIP_WITHOUT_NTFS_3G();
  const TemporaryFolder keys;
  // The purpose "EFS" with one digit more, which ntfsdecrypt cuts off.
  runTool(
      "cd " + keys.path() +
      " && openssl req -x509 -newkey rsa:1024 -nodes -keyout secret -out certificate "
      "-subj /CN=user -addext extendedKeyUsage=1.3.6.1.4.1.311.10.3.40 2>&1 && openssl pkcs12 -export "
      "-inkey secret -in certificate -passout pass:word -certpbe PBE-SHA1-3DES -keypbe PBE-SHA1-3DES -out user.pfx");
  const struct {
    std::string name;
    std::uint32_t algorithm;
    std::size_t keySize;
  } cases[] = {{"aes", 0x6610, 32}, {"3des", 0x6603, 24}, {"desx", 0x6604, 16}, {"recovery", 0x6610, 32}};
  Volume volume(mkntfs, 8 << 20, 512);
  for (const Ntfs3g mount(volume, "efs_raw"); const auto& each : cases) {
    mount.folder.put(each.name, noise(400 * 512) + bytesOfNumber(100, 2));  // the last 100 bytes only fill up
    mount.setAttribute(each.name, "user.ntfs.efsinfo",
                       efsFor(keys, each.algorithm, each.keySize, each.name == "recovery"));
  }
  MountedVolume files(volume);
  EXPECT_EQ(errorOfReading(files, "/aes"), fileAccessDenied);
  ASSERT_TRUE(Windows::EfsKeyStore::instance().open(keys.path(), "word").ok());
  for (const auto& each : cases) {
    volume.run("echo word | setsid -w ntfsdecrypt -k " + keys / "user.pfx" + " {} " +
               (each.name == "recovery" ? "aes" : each.name) + " >" + keys / "expected");
    const std::string expected = keys.contents("expected");
    EXPECT_EQ(expected.size(), 400u * 512 - 100);
    EXPECT_TRUE(readInPieces(files, Common::fromUtf8(each.name).c_str()) == expected) << each.name;
  }
  EXPECT_EQ(files.write("/aes", 0, "x"), fileNotSupported);
  EXPECT_EQ(files.put("/aes", "x"), fileNotSupported);
  EXPECT_EQ(files.get("/aes").size(), 400u * 512 - 100);
  Windows::EfsKeyStore::instance().close();

  setenv("SALVADEX_EFS_KEYS", std::string(keys.path()).c_str(), 1);
  setenv("SALVADEX_EFS_PASSWORD", "word", 1);
  EXPECT_EQ(MountedVolume(volume).get("/aes").size(), 400u * 512 - 100);
  unsetenv("SALVADEX_EFS_KEYS");
  unsetenv("SALVADEX_EFS_PASSWORD");
  Windows::EfsKeyStore::instance().close();
}

}  // namespace
