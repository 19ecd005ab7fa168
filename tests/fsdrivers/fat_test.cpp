/*
 * Tests a FAT driver on volumes made by mkfs.fat and has mtools and fsck.fat judge the results.
 * The shared driver suite runs on four kinds of volume, and the tests after it cover what is
 * particular to FAT. They make a volume, change it through a MountedVolume or by patching raw
 * bytes, and then check trees, error codes or bytes on disk. Changes are synced, or made through a
 * mount that is already gone, before the tools read the volume.
 */
#include <gmock/gmock.h>

#include "fsdrivers/fat_judges.h"
#include "fsdrivers/test_disk.h"
#include "platform/windows/directory_requests.h"

namespace {

using namespace Common::ErrorCode;
using testing::HasSubstr;

// The number after the size must match the sectors that mkfs.fat makes: 512 bytes unless -S says
// otherwise. With -f 1 the second case has a single table.
const DriverCase volumes[] = {
    {"Fat12", "mkfs.fat -F 12 -s 2", 4000 << 10, 512, fatJudges},
    {"Fat16", "mkfs.fat -F 16 -s 4 -f 1", 12 << 20, 512, fatJudges},
    {"Fat16LargeSectors", "mkfs.fat -F 16 -S 4096 -s 1", 20 << 20, 4096, fatJudges},
    {"Fat32", "mkfs.fat -F 32 -s 1", 34 << 20, 512, fatJudges},
};
INSTANTIATE_TEST_SUITE_P(Fat, WritingDriver, testing::ValuesIn(volumes), nameOfCase);

/// Clusters of one sector. The tables begin at sectors 1 and 33, the root at 65, cluster 2 at 67.
Volume smallFat16() { return makeVolume("mkfs.fat -a -F 16 -s 1 -R 1 -r 32", 4 << 20); }
// Byte positions in smallFat16(). The link of cluster n is at table + 2 * n, so that of cluster 3
// is at 512 + 6 = 518.
constexpr std::uint64_t table = 1 * 512, root = 65 * 512;
/// The information sector is sector 1, and the first table begins at sector 32.
Volume smallFat32() { return makeVolume("mkfs.fat -F 32 -s 1", 34 << 20); }

// Reads the whole sector, replaces width bytes and writes it back. They are the low bytes of value
// on a little-endian host. They must lie within one sector, so position % 512 + width may not
// exceed 512. A patch to the first table leaves the second as it was.
void patch(Volume& volume, std::uint64_t position, std::uint32_t value, std::size_t width) {
  std::vector<std::byte> sector = volume.sector(position / 512);
  std::memcpy(&sector[position % 512], &value, width);
  volume.setSector(position / 512, sector);
}

// Turns a VolumeError into its code and a run without one into 0. Other exceptions pass through.
template <class Work>
std::uint32_t codeOf(Work work) try {
  work();
  return 0;
} catch (const MountedVolume::VolumeError& error) {
  return error.code;
}

// A request reports failure through the object's error, so that is fetched right after it; 0 means
// success. Answers are left in the request's own fields.
std::uint32_t ask(file_object& object, ControlRequest& request) {
  object.control(request);
  return object.takeError().code();
}

// The result is empty in two cases: the root has no such name, or the entry has no separate short
// name.
std::string shortNameOf(MountedVolume& files, const std::string& name) {
  const char16_t* shortName = nullptr;
  const i_dir::Iter entry = files.root().findByName(Common::fromUtf8(name).c_str());
  if (entry) shortName = entry->shortName();
  return shortName ? Common::toUtf8(shortName) : "";
}

TEST(Fat, ReadsEveryNameAndByteThatMtoolsWrote) {
  const TemporaryFolder folder;
  // A slot of a long name holds 13 UTF-16 units. "exactly 13 ch" fills one with no room for a
  // terminator, and 150 letters need 12 slots.
  for (const std::string& name : {std::string("UPPER.TXT"),
                                  {"lower.txt"},
                                  {"Mixed.Case.name"},
                                  {"a/b/c/Größe ü"},
                                  {"a/файл"},
                                  {"a/exactly 13 ch"},
                                  std::string(150, 'n')}) {
    folder.put(name, noise(name.size() * 300));
  }
  folder.put("a/empty", "");
  folder.put("large", noise(1'500'000));
  for (int i = 0; i < 150; ++i) folder.put("many/file number " + std::to_string(i), noise(i * 20, i));

  // Volumes with 12-bit entries are expected to report FAT16 as well; only FAT32 has a name of its
  // own.
  const struct {
    const char* options;
    std::uint64_t mebibytes;
    std::uint32_t sectorSize;
    const char16_t* name;
  } cases[] = {{"-F 12", 8, 512, u"FAT16"},
               {"-F 16 -s 128", 300, 512, u"FAT16"},
               {"-F 16 -S 2048", 60, 2048, u"FAT16"},
               {"-F 32 -s 2", 80, 512, u"FAT32"},
               {"-F 32 -S 4096 -s 1", 300, 4096, u"FAT32"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.options);
    Volume volume = makeVolume(std::string("mkfs.fat -n 'MY LABEL' ") + c.options, c.mebibytes << 20, c.sectorSize);
    // Holes, so that the files come in pieces.
    volume.run("mcopy -i {} " + folder / "many/*" + " ::");
    // Deletes the files whose number ends in 1, 3, 5 or 7 and keeps those between them, which
    // breaks up the free space for the next copy.
    volume.run("mdel -i {} '::*[1357]'");
    volume.run("LC_ALL=C.UTF-8 mcopy -s -i {} " + folder / "*" + " ::");
    MountedVolume files(volume);
    EXPECT_EQ(differences(fatJudges.read(volume), files.tree()), "");
    // Lookup ignores case beyond ASCII too, and the next check reaches a file by its short name.
    EXPECT_EQ(files.get("/A/B/c/GRÖßE Ü"), folder.contents("a/b/c/Größe ü"));
    EXPECT_EQ(files.get("/mixedc~1.nam"), folder.contents("Mixed.Case.name"));

    FileSystemNameRequest name;
    EXPECT_EQ(ask(files.root(), name), 0u);
    EXPECT_EQ(name.name, c.name);
    // Room for five characters and the terminator, so "MY LABEL" must be cut to "MY LA" and not
    // run past the end.
    char16_t label[6];
    files.root().label(label, std::size(label));
    EXPECT_EQ(Common::WString(label), u"MY LA");
    // mdir prints the number in groups with spaces between them, which tr removes. The line break
    // in front makes the whole number match, not just the end of a longer one.
    EXPECT_THAT(volume.run("mdir -i {} | tr -d ' '"),
                HasSubstr("\n" + std::to_string(files.freeBytes()) + "bytesfree"));
  }
}

TEST(Fat, GivesShortNamesAsWindowsDoes) {
  Volume volume = smallFat32();
  MountedVolume files(volume);
  // A difference in case alone needs no number. Forbidden characters become underscores, a leading
  // dot is dropped, and the last dot begins the extension, cut to three characters. The emoji is
  // two UTF-16 units, so with three Japanese characters it gives five underscores, while the space
  // vanishes. The 26 letters fill two long-name slots exactly, and 255 is the longest name
  // allowed.
  const std::pair<std::string, std::string> names[] = {
      {"PLAIN.TXT", ""},
      {"readme.txt", "README.TXT"},
      {"Program Files", "PROGRA~1"},
      {"Program Data", "PROGRA~2"},
      {"a+b=c.[1]", "A_B_C~1._1_"},
      {".profile", "PROFIL~1"},
      {"archive.tar.gzip", "ARCHIV~1.GZI"},
      {"ÄÖ", "ÄÖ"},
      {"日本語 😀.txt", "_____~1.TXT"},
      {std::string(26, 'm'), "MMMMMM~1"},
      {std::string(255, 'n'), "NNNNNN~1"},
  };
  FileTree tree;
  for (const auto& [name, shortName] : names) {
    EXPECT_EQ(files.put(name, name), 0u);
    EXPECT_EQ(shortNameOf(files, name), shortName);
    // In a tree, a file is the letter f followed by its contents.
    tree["/" + name] = "f" + name;
  }
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(differences(tree, MountedVolume(volume).tree()), "");

  // "Program Files" and "Program Data" hold ~1 and ~2, so the names from a to g take ~3 to ~9.
  for (char last = 'a'; last <= 'h'; ++last) EXPECT_EQ(files.put(std::string("Program ") + last, ""), 0u);
  EXPECT_EQ(shortNameOf(files, "Program g"), "PROGRA~9");
  EXPECT_THAT(shortNameOf(files, "Program h"), testing::MatchesRegex("PR~[0-9A-F]{4}1"));
  // A forbidden character and a name of 256 units give the same code as a root without free slots.
  EXPECT_EQ(files.put("a*b", ""), fileNameTaken);
  EXPECT_EQ(files.put(std::string(256, 'n'), ""), fileNameTaken);
  // The new name finds the file itself, which must not count as a name already taken.
  EXPECT_EQ(files.mv("readme.txt", "ReadMe.TXT"), 0u);
  EXPECT_EQ(files.tree().at("/ReadMe.TXT"), "freadme.txt");
  EXPECT_EQ(files.sync(), 0u);
  EXPECT_EQ(fatJudges.complaints(volume), "");
}

TEST(Fat, RefusesWhatCannotBeDone) {
  Volume volume = smallFat16();
  MountedVolume files(volume);
  // The codes are ORed, so the result is 0 only if each call succeeded.
  ASSERT_EQ(files.mkdir("/D") | files.put("/D/F", "f") | files.put("/G", "g") | files.put("/OPEN", ""), 0u);
  // Stays open to the end: the file can then be neither deleted nor moved to another folder, but
  // it can be renamed where it is, and the handle must still write to it afterwards.
  const auto open = files.root().openReadWrite(u"OPEN");
  EXPECT_EQ(files.rm("/D"), fileIsDirectory);
  EXPECT_EQ(files.rmdir("/G"), fileWrongKind);
  EXPECT_EQ(files.put("/D", ""), fileWrongKind);
  EXPECT_EQ(files.mkdir("/g"), fileExists);
  EXPECT_EQ(files.mv("/G", "/d/f"), fileExists);
  EXPECT_EQ(files.ln("/G", "/H"), fileNotSupported);
  EXPECT_EQ(files.rm("/OPEN"), fileAccessDenied);
  EXPECT_EQ(files.mv("/OPEN", "/D/OPEN"), fileBadName);
  // The size fits in 32 bits, but rounded up to whole clusters of 512 bytes it is exactly 2^32,
  // which does not.
  EXPECT_EQ(files.truncate("/G", (1ull << 32) - 511), fileWriteFailed);
  // 5 MiB can't fit on a volume of 4 MiB, and the failed attempt must not keep any clusters.
  const std::uint64_t free = files.freeBytes();
  EXPECT_EQ(files.truncate("/G", 5 << 20), fileNoSpace);
  EXPECT_EQ(files.freeBytes(), free);

  EXPECT_EQ(files.mv("/OPEN", "/still open"), 0u);
  open->writeAll("written", 7);
  // D and G take one slot each and "still open" takes two, one for its long name. With these 28
  // the root's 32 slots are full.
  for (int i = 0; i < 28; ++i) EXPECT_EQ(files.put("/N" + std::to_string(i), ""), 0u);
  EXPECT_EQ(files.mkdir("/FULL"), fileNameTaken) << "the root has 32 slots";
  EXPECT_EQ(files.sync(), 0u);
  EXPECT_EQ(fatJudges.complaints(volume), "");
  EXPECT_EQ(volume.run("mtype -i {} '::still open'"), "written");
}

TEST(Fat, KeepsTimesAndAttributes) {
  Volume volume = smallFat16();
  MountedVolume files(volume);
  // Milliseconds. 1230 of them are lost from the modification time, which FAT keeps in steps of
  // two seconds; the creation time is kept to 10 ms and so comes back whole.
  constexpr std::uint64_t then = 1'000'000'001'230, day = 86'400'000;
  const auto file = files.root().create(u"F");
  file->writeAll("x", 1);
  FileTimesRequest times;
  times.times = {then, then + day, then + 2 * day};
  EXPECT_EQ(ask(*file, times), 0u);
  times.times = {0, ~0ull, 0};  // FAT can't keep these
  EXPECT_EQ(ask(*file, times), 0u);
  // Only read-only, hidden and system may be kept, 1 + 2 + 4 = 7. The bits for a label or a
  // directory would change what the entry is.
  files.root().setAttributes(u"F", 0xFFFF & ~FileAttribute::archive);
  ASSERT_EQ(files.sync(), 0u);

  const i_dir::Iter entry = MountedVolume(volume).root().findByName(u"f");
  EXPECT_EQ(entry->modificationTime(), then - 1230);
  EXPECT_EQ(entry->creationTime(), then + day);
  // Only the date of the last access is stored. The subtraction is unsigned, so a time that is too
  // late wraps to a huge number and fails as well.
  EXPECT_LT(then + 2 * day - entry->accessTime(), day);
  EXPECT_EQ(entry->attributes(), 7u);
  EXPECT_EQ(entry->allocatedSize(), 512u);
  // The id is the byte position of the entry, and F has the first slot of the root.
  EXPECT_EQ(entry->fileId(), root);
  const TemporaryFolder folder;
  EXPECT_EQ(volume.run("mcopy -m -i {} ::F " + folder / "f" + " && stat -c %Y " + folder / "f"), "1000000000\n");
}

TEST(Fat, PutsFilesWhereBootCodeFindsThem) {
  Volume volume = smallFat16();
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/a long name", "a") | files.put("/io.sys", noise(512)) | files.put("/B", "b") |
                files.write("/io.sys", 512, noise(512, 2)) | files.put("/MSDOS.SYS", "m") |
                files.write("/io.sys", 1024, noise(3000, 3)),
            0u);
  const FileTree before = files.tree();
  const auto open = files.root().openReadWrite(u"B", true), system = files.root().openReadWrite(u"io.sys", true);

  FileSectorsRequest sectors;
  EXPECT_EQ(ask(*system, sectors), 0u);
  EXPECT_EQ(sectors.count, 1u);
  DefragmentRequest defragment;
  // 1500 bytes round up to three sectors. Before, only the first sector of the file lay in one
  // piece; afterwards the first three do.
  defragment.length = 1500;
  EXPECT_EQ(ask(*system, defragment) | ask(*system, sectors), 0u);
  EXPECT_EQ(sectors.count, 3u);
  FirstFilesRequest first;
  first.first = u"IO.SYS";
  first.second = u"msdos.sys";
  EXPECT_EQ(ask(files.root(), first), 0u);
  // The handle is older than the new order of the entries. Its write must still reach B, or the
  // tree would differ from the one taken before.
  open->writeAll("b", 1);
  ASSERT_EQ(files.sync(), 0u);

  EXPECT_EQ(fatJudges.complaints(volume), "");
  EXPECT_EQ(differences(before, fatJudges.read(volume)), "");
  EXPECT_THAT(volume.run("mdir -b -i {}"), testing::StartsWith("::/io.sys\n::/MSDOS.SYS\n::/a long name\n"));
  // The second sector of the file, found by its number on the volume, must hold the second 512
  // bytes: the data has moved along with the clusters.
  EXPECT_EQ(std::memcmp(volume.sector(sectors.sector + 1).data(), noise(512, 2).data(), 512), 0);
  system->seek(100);
  EXPECT_EQ(ask(*system, sectors), fileEnd);
}

TEST(Fat, APowerCutWhileFilesMoveToTheFrontLosesNoOtherName) {
  Volume volume = smallFat32();
  FileTree others;
  // Numbers 0 to 9 take two slots each and 10 to 19 three, 50 in all. At 16 slots to a sector, the
  // two system files, made last, begin in the fourth sector, so bringing them to the front touches
  // several sectors.
  for (int i = 0; i < 20; ++i) others["/file number " + std::to_string(i)] = "f";
  {
    MountedVolume files(volume);
    for (const auto& [name, contents] : others) ASSERT_EQ(files.put(name, ""), 0u);
    ASSERT_EQ(files.put("/IO.SYS", "") | files.put("/MSDOS.SYS", ""), 0u);
  }
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    FirstFilesRequest request;
    request.first = u"IO.SYS";
    request.second = u"MSDOS.SYS";
    ASSERT_EQ(ask(files.root(), request) | files.sync(), 0u);
  }
  EXPECT_EQ(fatJudges.complaints(volume), "");
  atEveryCut(disk, [&] {
    FileTree found = MountedVolume(volume).tree();
    // The two files that move are left out of the comparison. At a cut, just the other names must
    // all be there.
    std::erase_if(found, [&](const auto& entry) { return !others.contains(entry.first); });
    EXPECT_EQ(differences(others, found), "");
  });
}

TEST(Fat, HandsAShortNameFromOneFileToAnother) {
  Volume volume = smallFat16();
  MountedVolume files(volume);
  ASSERT_EQ(files.mkdir("/Program Files") | files.mkdir("/Program Data") | files.put("/PLAIN", ""), 0u);
  ASSERT_EQ(files.put("/progra~1/files", ""), 0u);
  // Gives the file called name a new short name and returns the error code.
  const auto give = [&](const char16_t* name, const char16_t* shortName) {
    ShortNameRequest request;
    request.name = name;
    request.shortName = shortName;
    return ask(files.root(), request);
  };
  EXPECT_EQ(give(u"Program Data", u"much too long"), fileBadName);
  // PLAIN has no long name, so its short name is its only one: it can neither be replaced nor, in
  // the next check, be given away.
  EXPECT_EQ(give(u"PLAIN", u"OTHER"), fileBadName);
  EXPECT_EQ(give(u"Program Data", u"PLAIN"), fileExists);
  EXPECT_EQ(give(u"Program Data", u"progra~1"), 0u);
  // The former owner is not left without a short name but gets the next free number, and the old
  // path now leads to the empty folder.
  EXPECT_EQ(shortNameOf(files, "Program Data") + shortNameOf(files, "Program Files"), "PROGRA~1PROGRA~2");
  EXPECT_THAT(files.tree("/progra~1"), testing::IsEmpty());
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(fatJudges.complaints(volume), "");
}

TEST(Fat, KeepsTheVolumesOwnRecordsRight) {
  // On FAT32 the count of free clusters is at byte 488 of the information sector and the mark at
  // byte 65 of the boot sector. 0x81 at byte 40 turns off the copying between tables and makes
  // table 1, the second, the one in use.
  const struct {
    const char* what;
    std::uint64_t position;
    std::uint32_t value;
    std::size_t width;
    bool staysMarked = false, usesOneTable = false;
  } cases[] = {{"an unknown count of free clusters", 512 + 488, 0xFFFFFFFF, 4},
               {"too low a count", 512 + 488, 1, 4},
               {"a mark that was there before", 65, 1, 1, true},
               {"only the second table is in use", 40, 0x81, 2, false, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Volume volume = smallFat32();
    patch(volume, c.position, c.value, c.width);
    const std::vector<std::byte> firstTable = volume.sector(32);
    // Each call has a mount of its own, so the file is read back from what the first one left on
    // the volume.
    EXPECT_EQ(MountedVolume(volume).put("/F", noise(5000)), 0u);
    EXPECT_EQ(MountedVolume(volume).get("/F"), noise(5000));
    EXPECT_EQ(fatJudges.isMarked(volume), c.staysMarked);
    EXPECT_EQ(volume.sector(32) == firstTable, c.usesOneTable);
    // These two leave fsck.fat something to report: the old mark, or tables that differ.
    if (c.staysMarked || c.usesOneTable) continue;
    EXPECT_EQ(fatJudges.complaints(volume), "");
  }
}

TEST(Fat, MarksTheTableWhereTheBootSectorHasNoPlaceForIt) {
  Volume volume = smallFat16();
  // Byte 38 is the signature that says the fields around it exist. Without it byte 37 can't serve
  // as the mark, and the boot sector must stay as it is.
  patch(volume, 38, 0, 1);
  const std::vector<std::byte> boot = volume.sector(0);
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/F", "f"), 0u);
  EXPECT_EQ(volume.sector(0), boot);
  // The high byte of table entry 1. Its top bit is set after a proper shutdown, so 0x7F means in
  // use and 0xFF means closed.
  EXPECT_EQ(volume.sector(1)[3], std::byte{0x7F});
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(volume.sector(1)[3], std::byte{0xFF});
}

TEST(Fat, DamageIsAnError) {
  // The volume has 8192 sectors, fewer than 8200, and its last cluster is 8126, far below 0x9000.
  // /F needs 18 clusters, 3 to 20, so an end mark in cluster 4 leaves it 1024 of 9000 bytes. The
  // root's first entry belongs to /D, and byte 26 holds its first cluster.
  const struct {
    const char* what;
    std::uint64_t position;
    std::uint32_t value;
    std::size_t width;
  } cases[] = {{"made for other sectors", 11, 1024, 2},
               {"larger than its partition", 19, 8200, 2},
               {"a directory that runs in a circle", table + 2 * 2, 2, 2},
               {"a file that runs in a circle", table + 2 * 4, 3, 2},
               {"a chain shorter than its file", table + 2 * 4, 0xFFFF, 2},
               {"a chain that leaves the volume", table + 2 * 4, 0x9000, 2},
               {"a directory without a cluster", root + 26, 0, 2},
               {"a directory that is a file", root + 26, 3, 2}};
  for (const auto& c : cases) {
    Volume volume = smallFat16();
    ASSERT_EQ(MountedVolume(volume).mkdir("/D"), 0u);             // cluster 2
    ASSERT_EQ(MountedVolume(volume).put("/F", noise(9000)), 0u);  // from 3 on
    patch(volume, c.position, c.value, c.width);
    // Mounting is part of the work, as some kinds of damage may show up there and others only when
    // the tree is read.
    EXPECT_EQ(codeOf([&] { MountedVolume(volume).tree(); }), fileCorrupt) << c.what;
  }
}

TEST(Fat, WritingToAFileFreesNothingOfOneThatItsChainRunsInto) {
  Volume volume = smallFat16();
  ASSERT_EQ(MountedVolume(volume).put("/A", "a"), 0u);
  ASSERT_EQ(MountedVolume(volume).put("/B", "b"), 0u);
  // /A has cluster 2 and /B cluster 3, so /A now runs on into /B.
  patch(volume, table + 2 * 2, 3, 2);
  MountedVolume files(volume);
  ASSERT_EQ(files.write("/A", 0, "A") | files.sync(), 0u);
  // Asks for more than the volume holds, to use up the free clusters. Had the write to /A freed
  // cluster 3, the contents of /B would be overwritten here.
  EXPECT_EQ(files.put("/FULL", noise(5 << 20)), fileNoSpace);
  EXPECT_EQ(files.get("/A") + files.get("/B"), "Ab");
}

TEST(Fat, AVolumeThatWasNotShutDownIsChangedUnlessFilesShareClusters) {
  // /D has cluster 2, /D/F cluster 3 and /D/G cluster 4. Clusters that are in use but count as
  // free can be kept from new files; with a shared one, changes are refused.
  const struct {
    const char* what;
    std::uint32_t cluster, next, ofChanging;
    std::uint64_t mark = 37;
    std::uint32_t marked = 1;
  } cases[] = {{"all is as it should be", 2, 0xFFFF, 0},
               {"a directory that counts as free", 2, 0, 0},
               {"a file that counts as free", 3, 0, 0},
               {"a file that runs on through another", 3, 4, fileWriteProtected},
               {"the same, and only the table is marked", 3, 4, fileWriteProtected, table + 3, 0x7F}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Volume volume = smallFat16();
    ASSERT_EQ(MountedVolume(volume).mkdir("/D"), 0u);
    for (const char* name : {"/D/F", "/D/G"}) ASSERT_EQ(MountedVolume(volume).put(name, name), 0u);
    patch(volume, table + 2 * c.cluster, c.next, 2);
    patch(volume, c.mark, c.marked, 1);
    TestDisk disk(volume);
    MountedVolume files(disk.source());
    EXPECT_EQ(files.put("/NEW", "new"), c.ofChanging);
    EXPECT_EQ(files.sync(), 0u);
    // A refusal must come before anything is written, even the mark.
    EXPECT_EQ(disk.writes == 0, c.ofChanging != 0);
    EXPECT_EQ(files.get("/D/F") + files.get("/D/G"), "/D/F/D/G");
  }
}

TEST(Fat, TheRestOfAFileThatBreaksOffIsKeptFromOtherFilesIfAllOfItCanBeThere) {
  // /F had clusters 2 to 6 and /BEHIND has 7. With 3 to 6 marked free, a size of 5 * 512 still
  // fits in front of /BEHIND. One byte more would need cluster 7, which is taken, so the rest is
  // given up to other files.
  const struct {
    std::uint32_t size;
    bool isKept;
  } cases[] = {{5 * 512, true}, {5 * 512 + 1, false}, {0x7FFFFFFF, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.size);
    Volume volume = smallFat16();
    const std::string contents = noise(5 * 512);
    ASSERT_EQ(MountedVolume(volume).put("/F", contents), 0u);
    ASSERT_EQ(MountedVolume(volume).put("/BEHIND", "b"), 0u);
    for (std::uint32_t cluster = 3; cluster <= 6; ++cluster) patch(volume, table + 2 * cluster, 0, 2);
    patch(volume, root + 28, c.size, 4);
    patch(volume, 37, 1, 1);
    MountedVolume files(volume);
    // Fills whatever counts as free with other contents, so clusters that were not kept show up as
    // changed.
    EXPECT_EQ(files.put("/NEW", noise(5 << 20, 2)), fileNoSpace);
    ASSERT_EQ(files.sync(), 0u);
    std::string onDisk;
    // Clusters 2 to 6, read past the driver because the table no longer leads to them.
    for (std::uint64_t sector = 67; sector < 67 + 5; ++sector) {
      for (const std::byte byte : volume.sector(sector)) onDisk += static_cast<char>(byte);
    }
    EXPECT_EQ(onDisk == contents, c.isKept);
  }
}

TEST(Fat, APowerCutWhileAFileMovesIntoAFolderThatGrowsLeavesItWhole) {
  for (const char* make : {"mkfs.fat -F 16 -s 2", "mkfs.fat -F 32 -s 1"}) {
    SCOPED_TRACE(make);
    Volume volume = makeVolume(make, 34 << 20), cut(34 << 20);
    const std::string contents = noise(3000);
    {
      MountedVolume files(volume);
      // Of two files that share clusters fsck.fat empties the second.
      ASSERT_EQ(files.mkdir("/b") | files.mkdir("/a") | files.put("/a/moved", contents), 0u);
      // The next name in there needs another cluster.
      for (int i = 0; i < 29; ++i) ASSERT_EQ(files.put("/b/" + std::to_string(i), ""), 0u);
    }
    // With its . and .. entries /b uses 31 slots, and 32 fit in one cluster of the first volume or
    // two of the second. The lower-case name "moved" takes two.
    TestDisk disk(volume);
    ASSERT_EQ(MountedVolume(disk.source()).mv("/a/moved", "/b/moved"), 0u);
    atEveryCut(disk, [&] {
      // fsck.fat repairs in place, so it gets a copy. It exits with an error code even after a
      // successful repair, hence the || true.
      runTool("cp " + volume.path() + " " + cut.path());
      cut.run("fsck.fat -a {} || true");
      FileTree tree = MountedVolume(cut).tree();
      // The file may be in both folders after a cut, but at least one of them must have it with
      // all its contents.
      EXPECT_TRUE(tree["/a/moved"] == "f" + contents || tree["/b/moved"] == "f" + contents);
    });
  }
}

TEST(Fat, NeverFreesTheRootForAFileThatRunsIntoIt) {
  Volume volume = smallFat32();
  ASSERT_EQ(MountedVolume(volume).put("/F", "f"), 0u);
  // The root begins at cluster 2 and /F has cluster 3, which now leads into the root. Deleting or
  // emptying /F by its chain would free the root, yet its one byte can still be read.
  patch(volume, 32 * 512 + 3 * 4, 2, 4);
  EXPECT_EQ(MountedVolume(volume).rm("/F"), fileCorrupt);
  EXPECT_EQ(MountedVolume(volume).truncate("/F", 0), fileCorrupt);
  EXPECT_EQ(MountedVolume(volume).get("/F"), "f");
}

TEST(Fat, OnlyReadsAVolumeOnWhoseTypeSystemsDisagree) {
  Volume volume(4 << 20);
  volume.run("mkfs.fat -a -F 12 -s 1 -R 1 -r 32 {} 2050 2>/dev/null");  // 27 sectors in front of the clusters
  ASSERT_EQ(MountedVolume(volume).put("/F", noise(3000)), 0u);
  // FAT12 ends at 4084 clusters by the usual rule. The volume had 4100 - 27 = 4073 and now claims
  // 4085, the first count that means FAT16, though its table has 12-bit entries.
  patch(volume, 19, 27 + 4085, 2);
  MountedVolume files(volume);
  EXPECT_EQ(files.get("/F"), noise(3000));
  files.root().removeFile(u"F");
  EXPECT_EQ(files.root().error().code(), fileWriteProtected);
  EXPECT_NE(files.root().error().describe(), u"");
}

TEST(Fat, HidesWhatAnImageLeftOut) {
  Volume volume = smallFat16();
  for (const char* name : {"/OUT", "/IN", "/BEYOND"}) ASSERT_EQ(MountedVolume(volume).put(name, "f"), 0u);
  ASSERT_EQ(MountedVolume(volume).put("/EMPTY", ""), 0u);
  // Bit 0 stands for cluster 2. It is clear, which hides /OUT, and bit 1 keeps /IN. Bit 2 is set,
  // but a size of 2 ends the map before it, so /BEYOND is hidden too. /EMPTY has no cluster to
  // look up.
  const std::uint8_t bits = 0b110;
  MountedVolume files(
      {.device = volume, .firstSector = 0, .length = volume.sectors(), .imageBitmap = &bits, .imageBitmapSize = 2});
  EXPECT_EQ(differences({{"/IN", "ff"}, {"/EMPTY", "f"}}, files.tree()), "");
  EXPECT_EQ(files.put("/OUT", ""), fileWriteProtected);
}

TEST(Fat, JoinsTheWritesOfSmallFiles) {
  Volume volume = smallFat32();
  TestDisk disk(volume);
  MountedVolume files(disk.source());
  for (int i = 0; i < 3000; ++i) ASSERT_EQ(files.put("/file number " + std::to_string(i), noise(2000)), 0u);
  ASSERT_EQ(files.sync(), 0u);
  // Less than one write for 30 files, though each has four clusters of data as well as table and
  // directory entries.
  EXPECT_LT(disk.writes, 100u);
  EXPECT_LT(disk.syncs, 10u);
  EXPECT_EQ(fatJudges.complaints(volume), "");
}

}  // namespace
