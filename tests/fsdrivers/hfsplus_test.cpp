// HFS+: volumes that macOS, xorriso and Linux made are read, and what we write is judged by a checker and by Linux.
#include <gmock/gmock.h>

#include "fsdrivers/backup_in_memory.h"
#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/hfsplus/allocation/bitset.h"
#include "fsdrivers/hfsplus/hfsplus_directory_content.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"
#include "fsdrivers/hfsplus_judges.h"
#include "fsdrivers/ntfs_judges.h"
#include "fsdrivers/random_changes.h"
#include "fsdrivers/test_disk.h"
#include "platform/windows/replace_contents_request.h"
#include "support/temporary_folder.h"

namespace {

using namespace Common::ErrorCode;
using namespace std::string_literals;
using testing::HasSubstr;

constexpr std::uint64_t MiB = 1 << 20;
const std::string make = MAKE_HFSPLUS;

INSTANTIATE_TEST_SUITE_P(
    HfsPlus, WritingDriver,
    testing::Values(DriverCase{"SmallBlocksAndExactNames", make + " -x 512", 6 * MiB, 512, hfsPlusJudges},
                    DriverCase{"JournalAndLargeSectors", make + " -j 4096", 12 * MiB, 4096, hfsPlusJudges}),
    nameOfCase);

// Looks at one sector, so place % 512 + count may be 512 at most. Longer ranges are read piece by
// piece, as in placeOfName().
std::string bytesAt(const Volume& volume, std::uint64_t place, std::size_t count) {
  const std::vector<std::byte> sector = volume.sector(place / 512);
  return {reinterpret_cast<const char*>(&sector[place % 512]), count};
}

// Reads the sector, changes the bytes and writes it back, so their neighbours stay. The bytes
// mustn't cross the end of the sector.
void put(Volume& volume, std::uint64_t place, const std::string& bytes) {
  std::vector<std::byte> sector = volume.sector(place / 512);
  std::memcpy(&sector[place % 512], bytes.data(), bytes.size());
  volume.setSector(place / 512, sector);
}

std::uint64_t bigAt(const Volume& volume, std::uint64_t place, std::size_t width = 4) {
  std::uint64_t value = 0;
  for (const char byte : bytesAt(volume, place, width)) value = value << 8 | static_cast<unsigned char>(byte);
  return value;
}

/// Of a file that the header describes there.
std::uint64_t startOfFile(const Volume& volume, std::uint64_t fork) {
  // The first extent stands 16 bytes into a fork, and 1064 is the place of the block size. The
  // answer is in bytes, and places counted from it are right only within the first piece of the
  // file.
  return bigAt(volume, 1024 + fork + 16) * bigAt(volume, 1064);
}
constexpr std::uint64_t allocationFork = 112, extentsFork = 192, catalogFork = 272;

/// A failed write leaves it marked for a check, also where it did no harm.
void expectSound(Volume& volume, const FileTree& tree, bool isMarked = false) {
  EXPECT_EQ(hfsPlusComplaints(volume), "");
  EXPECT_EQ(isHfsPlusMarked(volume), isMarked);
  // The tree is read twice, by the judge and then by the driver. The driver gets a fresh mount, so
  // it can't answer from what an earlier one kept in memory.
  EXPECT_EQ(differences(tree, readHfsPlus(volume)), "");
  EXPECT_EQ(differences(tree, MountedVolume(volume).tree()), "");
}

/// From the name of each extended attribute to its value, and from "" to the data.
std::map<std::string, std::string> forksOf(MountedVolume& files, const std::string& name) {
  Backup backup;
  EXPECT_EQ(backup.from(files, name), 0u);
  std::map<std::string, std::string> forks;
  for (const auto& [kind, bytes] : backup.streams) {
    if (kind == static_cast<int>(FileSystemDriver::BackupRecordKind::RawData)) forks[""] = bytes;
    if (kind != static_cast<int>(FileSystemDriver::BackupRecordKind::ExtendedAttributes)) continue;
    for (std::size_t place = 0; place < bytes.size();) {
      // Each entry is a header, the name, a zero byte and the value, with no padding before the
      // next. For "short" with the value "value" behind a header of 10 bytes at 0, the value
      // starts at 16 and the next entry at 21.
      const auto head = Common::ByteView(bytes.data(), bytes.size()).at<ExtendedAttributeHeader>(place).value();
      const std::size_t value = place + sizeof head + head.nameLength.value() + 1;
      forks[bytes.substr(place + sizeof head, head.nameLength.value())] = bytes.substr(value, head.valueLength.value());
      place = value + head.valueLength.value();
    }
  }
  return forks;
}

// An empty answer from the checker means something only if it does notice damage, so each place is
// changed alone and put back before the next one.
TEST(HfsPlusChecker, NoticesPlantedFaults) {
  Volume volume = makeVolume(make + " -x 4096", 4 * MiB);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/a", "one") | files.put("/b", "two") | files.ln("/b", "/c"), 0u);
  }
  ASSERT_EQ(hfsPlusComplaints(volume), "");
  // These few entries fit into one leaf, node 1, which follows the header node of 4096 bytes.
  const std::uint64_t catalog = startOfFile(volume, catalogFork), leaf = catalog + 4096;
  // The places of the records stand at the end of the leaf in reverse: that of record 2 is read at
  // 4090.
  const auto record = [&](std::uint64_t index) { return leaf + bigAt(volume, leaf + 4094 - 2 * index, 2); };
  // Most places are the low byte of a field: 1024 + 35 ends the file count at 32. Within a record,
  // the first summand is the length of the key; 50 belongs to the folder behind hard links, with 2
  // + 4 + 2 bytes and 21 units of name. Exact names sort its leading zeros first, which makes it
  // record 2, with /a and /b behind it.
  const std::pair<const char*, std::uint64_t> faults[] = {{"file count", 1024 + 35},
                                                          {"free blocks", 1024 + 51},
                                                          {"bitmap", startOfFile(volume, allocationFork) + 40},
                                                          {"alternate", 4 * MiB - 1024 + 279},
                                                          {"leaf records", catalog + 23},
                                                          {"node map", catalog + 248},
                                                          {"forward link", leaf + 3},
                                                          {"valence", record(0) + 18 + 7},
                                                          {"folder count", record(2) + 50 + 87},
                                                          {"thread", record(1) + 8 + 7},
                                                          {"order of keys", record(2) + 8},
                                                          {"extent", record(3) + 10 + 107},
                                                          {"number of a link", record(4) + 10 + 47}};
  for (const auto& [name, place] : faults) {
    const std::string old = bytesAt(volume, place, 1);
    put(volume, place, {static_cast<char>(old[0] ^ 0x41)});
    EXPECT_NE(hfsPlusComplaints(volume), "") << name;
    put(volume, place, old);
  }
}

TEST(HfsPlus, VolumesOfMacsGiveTheirFilesAndStaySoundWhenChanged) {
  const struct {
    const char *name, *file, *sum;
  } samples[] = {{"hfsplus-mac-plain", "/a_directory/a_file", "4a49638d0e1055fd"},
                 {"hfsplus-mac-journaled-links", "/diapers.txt", "786ee78b2d9e3868"},
                 {"hfsplus-mac-compressed", "/.DS_Store", "b1b43c1993fb100d"},
                 {"hfsplus-empty-64m", nullptr, nullptr},
                 {"hfsplus-empty-64m-journaled", nullptr, nullptr},
                 {"hfsplus-empty-512m", nullptr, nullptr}};
  for (const auto& sample : samples) {
    SCOPED_TRACE(sample.name);
    std::optional<Volume> volume;
    if (!unpackSample(sample.name, volume)) GTEST_SKIP() << "no samples";
    FileTree tree = readHfsPlus(*volume);
    expectSound(*volume, tree);
    if (sample.file) {
      const std::string contents = MountedVolume(*volume).get(sample.file);
      // The contents go onto a second volume just to have a tool sum them. head cuts off what lies
      // behind them there, and sample.sum is a part of the digest to look for.
      Volume copy(MiB);
      copy.setSector(0, std::as_bytes(std::span(contents)));
      EXPECT_THAT(copy.run("head -c " + std::to_string(contents.size()) + " {} | sha256sum"), HasSubstr(sample.sum));
    }
    for (const auto& [name, forks] : readHfsPlusForks(*volume)) {
      MountedVolume files(*volume);
      EXPECT_TRUE(forksOf(files, name) == forks) << name;
    }
    RandomChanges changes(hfsPlusJudges, "/random", MountedVolume(*volume).freeBytes() / 8);
    {
      MountedVolume files(*volume);
      for (int step = 0; step < 200; ++step) ASSERT_EQ(changes.step(files), "");
    }
    // What the sample held has to outlast the changes: merge() adds the entries that these made
    // and leaves the older ones as they were read at the beginning.
    tree.merge(changes.expected());
    expectSound(*volume, tree);
  }
}

TEST(HfsPlus, TheChainOfAMacsHardLinksIsKept) {
  std::optional<Volume> volume;
  if (!unpackSample("hfsplus-mac-journaled-links", volume)) GTEST_SKIP() << "no samples";
  MountedVolume files(*volume);
  const std::string contents = files.get("/arrest.txt");
  ASSERT_EQ(files.ln("/arrest.txt", "/third") | files.ln("/third", "/fourth"), 0u);
  // A link keeps the ids of its neighbours in the chain where other files have their owner and
  // group. An owner written to the link instead of the file behind it would break the chain, which
  // the checker follows after each removal.
  files.root().setOwner(u"/third", 7, 8);
  // /diapers.txt goes last, since the contents are read through it before each removal.
  for (const char* name : {"/third", "/arrest.txt", "/fourth", "/diapers.txt"}) {
    EXPECT_EQ(files.get("/diapers.txt"), contents);
    ASSERT_EQ(files.rm(name) | files.sync(), 0u);
    EXPECT_EQ(hfsPlusComplaints(*volume), "") << name;
  }
}

TEST(HfsPlus, WhatMacOsCompressedIsRefusedButBackedUpAsItLies) {
  std::optional<Volume> volume;
  if (!unpackSample("hfsplus-mac-compressed", volume)) GTEST_SKIP() << "no samples";
  MountedVolume files(*volume);
  EXPECT_EQ(files.tree()["/compression.html"], "o");
  auto forks = forksOf(files, "compression.html");
  EXPECT_TRUE(forks["com.apple.decmpfs"].starts_with("fpmc"));
  EXPECT_GT(forks["com.apple.ResourceFork"].size(), 10'000u);
  EXPECT_EQ(files.put("/compression.html", "other"), fileReparsePoint);
  // The resource fork and the attributes have to go with the file, or the checker finds marked
  // blocks or records that belong to nothing.
  ASSERT_EQ(files.rm("/compression.html") | files.sync(), 0u);
  EXPECT_EQ(hfsPlusComplaints(*volume), "");
}

/// For trees of which one has composed names, as Linux and its tools give them.
std::multiset<std::string> contentsOf(const FileTree& tree) {
  // A path is reduced to its depth and last byte, which composed and decomposed spellings share as
  // long as the name ends in a plain letter or digit: /Sub/link becomes "2k" in front of its node.
  // The multiset still counts entries that become equal.
  std::multiset<std::string> contents;
  for (const auto& [path, node] : tree)
    contents.insert(std::to_string(std::ranges::count(path, '/')) + path.back() + node);
  return contents;
}

TEST(HfsPlus, NamesAreFoundHoweverTheyAreComposedOrCased) {
  const TemporaryFolder folder;
  const std::string tree = folder.path() + "/tree";
  runTool(
      "mkdir -p " + tree + "/Sub && cd " + tree +
      " && for name in Émile ΣΟΦΟΣ Журнал Ձայն 한글 a:b Ⅷ; do for i in $(seq 40); do echo $name >$name$i; done; done"
      " && ln -s ../Émile1 Sub/link && seq 100000 >Sub/large");
  Volume disc(8 * MiB);
  disc.run("LC_ALL=C.UTF-8 xorriso -as mkisofs -quiet -hfsplus -o " + tree + ".iso " + tree +
           " && dd status=none conv=notrunc of={} if=" + tree + ".iso");
  // Entries of the map are sectors of 512 bytes from sector 1 on. At 8 and 12 stand the first
  // sector of a partition and the number of its sectors, so the driver is shown that part of the
  // disc alone.
  constexpr std::uint64_t thirdEntry = 3 * 512;  // of Apple's partition map
  MountedVolume files({disc, bigAt(disc, thirdEntry + 8), bigAt(disc, thirdEntry + 12)});
  EXPECT_TRUE(contentsOf(files.tree()) == contentsOf(treeOfFolder(tree)));
  EXPECT_EQ(files.tree("/sub").size(), 2u);
  const std::pair<std::string, std::string> names[] = {{"éMILE", "Émile"}, {"σοφοσ", "ΣΟΦΟΣ"}, {"жУРНАЛ", "Журнал"},
                                                       {"ձայն", "Ձայն"},   {"한글", "한글"},   {"A:B", "a:b"},
                                                       {"ⅷ\u200C", "Ⅷ"}};
  // Each file contains the name it was made with, so a lookup that ends at a wrong neighbour
  // shows. U+200C doesn't count in comparisons.
  for (const auto& [asked, stored] : names) {
    for (const char* number : {"1", "23", "40"}) EXPECT_EQ(files.get("/" + asked + number), stored + "\n");
  }
  EXPECT_EQ(files.put("/new", ""), fileWriteProtected);
}

TEST(HfsPlus, RefusesWhatWouldHarmIt) {
  // 1028 is the header's field of attributes. The third value lacks the flag 0x100 of a proper
  // unmount, while the other three have it together with one more flag. The last mark spoils the
  // signature of the second header.
  const struct {
    std::uint64_t place;
    std::string bytes;
  } marks[] = {
      {1028, "\0\0\x81\0"s}, {1028, "\0\0\x41\0"s}, {1028, "\0\0\0\0"s}, {1028, "\x40\0\1\0"s}, {4 * MiB - 1024, "??"}};
  for (const auto& mark : marks) {
    Volume volume = makeVolume(make + " 4096", 4 * MiB);
    put(volume, mark.place, mark.bytes);
    // Mounting mustn't write either, so the list of writes is emptied before it and has to stay
    // empty.
    volume.forgetWrites();
    EXPECT_EQ(MountedVolume(volume).mkdir("/new"), fileWriteProtected);
    EXPECT_TRUE(volume.writes().empty());
  }

  Volume volume = makeVolume(make + " -j 4096", 4 * MiB);
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/a", "a") | files.ln("/a", "/b") | files.mkdir("/d"), 0u);
  // This volume ignores case, so .JOURNAL is the journal, and /A and /D are names that exist.
  // U+200C alone leaves nothing to compare, and 256 units are one more than a name may have.
  for (const std::uint32_t code :
       {files.rm("/.JOURNAL"), files.mv("/.journal", "/x"), files.write("/.journal", 0, "x"),
        files.ln("/.journal_info_block", "/x"), files.rm("/HFS+ Private Data/iNode18"),
        files.mv("/HFS+ Private Data", "/x"), files.put("/HFS+ Private Data/x", ""), files.symlink("t", "/A"),
        files.mv("/a", "/D"), files.put("/\u200C", ""), files.put("/" + std::string(256, 'x'), "")}) {
    EXPECT_NE(code, 0u);
  }
  ASSERT_EQ(files.sync(), 0u);
  expectSound(volume, {{"/a", "fa"}, {"/b", "fa"}, {"/d", "d"}});
}

TEST(HfsPlus, ARefusalHasItsOwnErrorAndChangesNothing) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  FileTree tree{{"/a", "fa"},   {"/b", "fa"},     {"/s", "lto"}, {"/t", "lto"},
                {"/from", "d"}, {"/from/x", "f"}, {"/to", "d"}};
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/a", "a") | files.ln("/a", "/b") | files.symlink("to", "/s") | files.ln("/s", "/t") |
                  files.mkdir("/from") | files.put("/from/x", "") | files.mkdir("/to"),
              0u);
    // While this is held, /a is open, and so is /b, the other name of the same file. It goes out
    // of scope before the volume is judged.
    const auto open = files.root().openRead(u"/a", true);
    // A braced list is evaluated from top to bottom, so a row sees what those above it did. The
    // removal of /a succeeds and takes away one of two names; the next row then finds the file
    // still open as /b.
    const std::pair<std::uint32_t, std::uint32_t> codes[] = {
        {files.mv("/from", "/to/from"), fileBadName},  // it isn't empty
        {files.mv("/a", "/to/a"), fileBadName},        // it is open
        {files.mv("/a", "/A"), fileBadName},           // only the case differs
        {files.mv("/a", "/to"), fileExists},
        {files.put("/b", "other"), fileIsDirectory},  // open under its other name
        {files.put("/s", "other"), fileNameTaken},    // would lose its target
        {files.put("/to", ""), fileIsDirectory},
        {files.symlink("other", "/s"), fileExists},
        {files.ln("/a", "/to"), fileIsDirectory},
        {files.ln("/to", "/x"), fileNameTaken},
        {files.mkdir("/to"), fileNameTaken},
        {files.mkdir("/a"), fileExists},
        {files.rm("/a"), 0},  // the other name stays
        {files.rm("/b"), fileIsDirectory},
        {files.rm("/to"), fileIsDirectory},
        {files.rm("/x"), fileIsDirectory}};
    for (const auto& refusal : codes) EXPECT_EQ(refusal.first, refusal.second) << &refusal - codes;
  }
  tree.erase("/a");
  expectSound(volume, tree);
}

/// Of the record that has the name, in a catalog of one leaf.
std::uint64_t placeOfName(const Volume& volume, const std::string& units) {
  // bytesAt() can't cross a sector, so the leaf of 4096 bytes is put together from eight reads. If
  // the search starts with the length of a name, the answer is the place of that length, and for a
  // name of one unit the record starts 4 bytes behind it.
  const std::uint64_t leaf = startOfFile(volume, catalogFork) + 4096;
  std::string bytes;
  for (std::uint64_t done = 0; done < 4096; done += 512) bytes += bytesAt(volume, leaf + done, 512);
  return leaf + bytes.find(units);
}

TEST(HfsPlus, AHardLinkWhoseFileIsGoneKeepsNoOtherFromBeingListed) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/a", "123") | files.ln("/a", "/b") | files.put("/c", "12"), 0u);
  }
  // The last byte of the link's number, which takes 44 to 47 of its record, now leads to a file
  // that doesn't exist.
  put(volume, placeOfName(volume, "\0\1\0b\0\2"s) + 4 + 47, "\xFF");  // its number
  MountedVolume files(volume);
  std::string listed;
  for (const auto entry = files.root().list(); !entry->hasError(); entry->next()) {
    EXPECT_EQ(entry->type(), EntryKind::file);
    listed += Common::toUtf8(entry->name());
    listed += std::to_string(entry->size()) + std::to_string(entry->linkCount()) + " ";
  }
  // Name, size and count of links run together: /a has 3 bytes and 2 links. /b, whose file can't
  // be found, shows size 0 and 1 link, and /c still follows.
  EXPECT_EQ(listed, "a32 b01 c21 ");
}

TEST(HfsPlus, CaseCountsWhereTheVolumeSaysSo) {
  Volume volume = makeVolume(make + " -x 4096", 4 * MiB);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/A", "upper") | files.put("/a", "lower") | files.mkdir("/d") | files.mkdir("/D") |
                  files.mkdir("/d/e") | files.mv("/d/e", "/D/e") | files.mv("/D/e", "/D/E"),
              0u);
    EXPECT_EQ(files.get("/A"), "upper");
  }
  expectSound(volume, {{"/A", "fupper"}, {"/a", "flower"}, {"/d", "d"}, {"/D", "d"}, {"/D/E", "d"}});

  // Sets the low byte of the count of subfolders to 0 although /D holds one. If the removal
  // counted down from there, the result would be 0xFFFFFFFF, where the checker expects 0.
  put(volume, placeOfName(volume, "\0\1\0D\0\1"s) + 4 + 87, "\0"s);  // a system that doesn't count made its folder
  EXPECT_EQ(MountedVolume(volume).rmdir("/D/E"), 0u);
  expectSound(volume, {{"/A", "fupper"}, {"/a", "flower"}, {"/d", "d"}, {"/D", "d"}});
}

TEST(HfsPlus, WhatOtherSystemsLeftIsRespected) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/x", "old") | files.mkdir("/m") | files.mkdir("/d") | files.put("/a", "a") |
                  files.ln("/a", "/b") | files.put("/t", "") | files.put("/l", "") | files.put("/y:z", "colon"),
              0u);
  }
  // For a name of one unit, + 3 is the low byte of that unit and + 7 that of the record's flags,
  // which stand 2 bytes into the record.
  put(volume, placeOfName(volume, "\0\1\0x\0\2"s) + 3, "\xE9");  // an é that nobody decomposed
  put(volume, placeOfName(volume, "\0\3\0y\0/\0z\0\2"s) + 3, "\xE9");
  put(volume, placeOfName(volume, "\0\1\0m\0\1"s) + 7, "\x40");  // holds a hard link to a folder
  put(volume, placeOfName(volume, "\0\1\0t\0\2"s) + 7, "\x22");  // is one
  put(volume, placeOfName(volume, "\0\1\0l\0\2"s) + 7, "\x03");  // is locked
  // The label stands in the key of the root's record and again in its thread. Once the first E is
  // replaced, the same search finds the second.
  for (int place = 0; place < 2; ++place) put(volume, placeOfName(volume, "\0\0\0\1\0\5\0E"s) + 7, "/");
  {
    hfsplus::HFSPlusDriver driver({volume, 0, volume.sectors()});
    EXPECT_EQ(driver.GetLabel(), u"/mpty");
    EXPECT_TRUE(driver.GetReplayItemsMap().entries().empty());  // it has no journal
  }
  {
    MountedVolume files(volume);
    EXPECT_EQ(files.mv("/a", "/é"), fileExists);
    EXPECT_EQ(files.symlink("a", "/é"), fileExists);
    EXPECT_EQ(files.mv("/m", "/d/m"), fileBadName);
    EXPECT_EQ(files.write("/l", 0, "new"), fileSharing);
    // Both names belong to one file, so this succeeds and leaves both in place, as rename() does
    // on POSIX.
    EXPECT_EQ(files.mv("/a", "/b"), 0u);
    EXPECT_EQ(differences({{"/a", "fa"},
                           {"/b", "fa"},
                           {"/d", "d"},
                           {"/l", "f"},
                           {"/m", "d"},
                           {"/t", "o"},
                           {"/é", "fold"},
                           {"/é:z", "fcolon"}},
                          files.tree()),
              "");
  }

  // The startup file gets the block of that file.
  put(volume, 1024 + 432, bytesAt(volume, placeOfName(volume, "\0\1\0\xE9\0\2"s) + 4 + 88, 24));
  // The 24 bytes copied reach from the fork's size to its first extent, so two files now claim the
  // same block. The driver has to refuse the write instead of changing a block that isn't the
  // file's alone.
  EXPECT_EQ(MountedVolume(volume).write("/é", 0, "new"), fileCorrupt);
}

std::uint32_t replaceAndSync(MountedVolume& files, const char16_t* name, const char16_t* source) {
  ReplaceContentsRequest request;
  request.name = name;
  request.source = source;
  files.root().control(request);
  // The error of the request is taken before sync() runs, and it wins over a later one.
  const std::uint32_t code = files.root().takeError().code(), later = files.sync();
  return code ? code : later;
}

TEST(HfsPlus, AFileGetsNewContentsAndKeepsItsOwnerAndLinks) {
  constexpr std::size_t block = 512, many = 12;  // more pieces than its record has room for
  const struct {
    std::size_t oldBlocks, newBlocks;
    bool isFull = false;
  } cases[] = {{1, 1}, {many, 1}, {1, many}, {many, many}, {many, many, true}};
  for (const auto& [oldBlocks, newBlocks, isFull] : cases) {
    SCOPED_TRACE(testing::Message() << oldBlocks << " " << newBlocks << " " << isFull);
    const std::string old = noise(oldBlocks * block, 2), contents = noise(newBlocks * block, 3);
    // The f in front is the kind of the node, so offsets into these strings are one higher than in
    // the file.
    FileTree tree{{"/a", "f" + old}, {"/b", "f" + old}, {"/a.new", "f" + contents}, {"/between", "f" + noise(6144, 4)}};
    Volume volume = makeVolume(make + " 512", 2 * MiB);
    {
      MountedVolume files(volume);
      ASSERT_EQ(files.put("/a", "") | files.ln("/a", "/b") | files.put("/a.new", "") | files.put("/between", ""), 0u);
      // Files that grow in turns lie in single blocks.
      for (std::size_t done = 0; done < many * block; done += block) {
        for (const char* path : {"/a", "/a.new", "/between"}) {
          const std::string& all = tree[path];
          // A file of one block drops out after the first round, and the others go on without it.
          if (1 + done >= all.size()) continue;
          ASSERT_EQ(files.write(path, done, all.substr(1 + done, block)), 0u);
        }
      }
      files.root().setOwner(u"/a", 7, 8);
      if (isFull) {
        ASSERT_EQ(files.put("/filler", ""), 0u);
        tree["/filler"] = "f" + noise(files.freeBytes());
        ASSERT_EQ(files.write("/filler", 0, tree["/filler"].substr(1)), 0u);
      }
    }
    const std::uint64_t furtherExtents = startOfFile(volume, extentsFork) + 20;
    const unsigned inPieces = (oldBlocks == many) + (newBlocks == many);
    // This is the count of leaf records in the extents tree, 14 + 6 bytes into its header node.
    // Eight of twelve pieces fit into a file's own record, and the other four go into one here.
    // /between is cut up as soon as another file grows beside it, hence one more; otherwise it
    // grows alone and needs none.
    ASSERT_EQ(bigAt(volume, furtherExtents), inPieces ? inPieces + 1 : 0);

    TestDisk disk(volume);
    {
      MountedVolume files(disk.source());
      EXPECT_EQ(replaceAndSync(files, u"a", u"a.new"), isFull ? fileNoSpace : 0u);
      EXPECT_EQ(files.root().findByName(u"a")->uid(), 7u);
    }
    // On the full volume the replacement fails, so tree keeps the old contents and /a.new.
    if (!isFull) {
      tree["/a"] = tree["/b"] = tree["/a.new"];
      tree.erase("/a.new");
    }
    expectSound(volume, tree);
    // After a cut, /a may have its old contents or the new ones, but no mixture and no other
    // length.
    const auto expectOldOrNew = [&] {
      const std::string found = MountedVolume(volume).get("/a");
      EXPECT_TRUE(found == old || found == contents) << found.size();
    };
    atEveryCut(disk, expectOldOrNew);

    disk.undo();
    // disk.writes counts the writes of the undisturbed run, so each of them gets its turn to fail,
    // on a volume that is put back after each round.
    for (std::uint64_t write = 1; write <= disk.writes; ++write) {
      SCOPED_TRACE("a failure of write " + std::to_string(write));
      TestDisk failing(volume);
      failing.failingWrite = write;
      bool isDone = false;
      {
        MountedVolume files(failing.source());
        isDone = replaceAndSync(files, u"a", u"a.new") == 0;
      }
      // A failure may leave damage only where the mark calls for a check.
      EXPECT_TRUE(isHfsPlusMarked(volume) || hfsPlusComplaints(volume).empty());
      // If success was reported in spite of the failed write, the result must be complete and
      // still marked. Otherwise it is enough that /a is wholly old or wholly new.
      isDone ? expectSound(volume, tree, true) : expectOldOrNew();
      failing.undo();
    }
  }
}

TEST(HfsPlus, APowerCutFindsWhatWasMovedInItsOldPlaceOrInItsNewOne) {
  const struct {
    int neighbours;  // so many lie in other leaves than the old name and the new one
    const char *from, *to;
  } moves[] = {
      {0, "/a/f", "/a/g"}, {0, "/a/f", "/z/f"}, {60, "/a/f", "/a/zz"}, {60, "/a/f", "/z/f"}, {60, "/a/d", "/z/d"}};
  for (const auto& [neighbours, from, to] : moves) {
    SCOPED_TRACE(testing::Message() << neighbours << " " << from << " " << to);
    Volume volume = makeVolume(make + " 512", 2 * MiB);
    {
      MountedVolume files(volume);
      ASSERT_EQ(files.mkdir("/a") | files.mkdir("/z") | files.mkdir("/a/d") | files.put("/a/f", "contents"), 0u);
      // 60 names of more than 150 letters in each folder push the old entry and the new one into
      // different leaves, so that no write of a single leaf can change both.
      for (int i = 0; i < neighbours; ++i) {
        const std::string name = std::string(150, 'n') + std::to_string(i);
        ASSERT_EQ(files.put("/a/" + name, "") | files.put("/z/" + name, ""), 0u);
      }
    }
    const FileTree before = MountedVolume(volume).tree();
    TestDisk disk(volume);
    // The temporary MountedVolume is gone at the end of the statement, so the tree below is read
    // after the unmount.
    ASSERT_EQ(MountedVolume(disk.source()).mv(from, to), 0u);
    const FileTree after = MountedVolume(volume).tree();
    expectSound(volume, after);
    ASSERT_EQ(after.count(from), 0u);
    atEveryCut(disk, [&] {
      // The volume is first taken as the cut left it, then with the second header copied over the
      // main one. This order is needed, as the copy changes the volume.
      for (const bool bySecondHeader : {false, true}) {  // as a Mac's check does
        if (bySecondHeader) put(volume, 1024, bytesAt(volume, 2 * MiB - 1024, 512));
        const FileTree found = MountedVolume(volume).tree();
        EXPECT_TRUE(found == before || found == after) << bySecondHeader << differences(before, found);
      }
    });
  }
}

TEST(HfsPlus, ABadSectorInFreeSpaceKeepsNothingFromBeingMoved) {
  constexpr std::uint64_t firstFreeBlock = 1024 + 52;
  Volume volume = makeVolume(make + " 512", 2 * MiB);
  FileTree tree{{"/z", "d"}, {"/z/moved", "f"}};
  const std::string name = "/" + std::string(150, 'n');
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/z") | files.put(name, ""), 0u);
    for (int i = 0; i < 60; ++i) {
      ASSERT_EQ(files.put(name + std::to_string(i), ""), 0u);
      tree[name + std::to_string(i)] = "f";
    }
  }
  TestDisk disk(volume);
  // Blocks and sectors both have 512 bytes here, so the number of a block is also that of a
  // sector.
  disk.badSector = bigAt(volume, firstFreeBlock);
  {
    MountedVolume files(disk.source());
    EXPECT_EQ(files.mv(name, "/z/moved"), 0u);
    EXPECT_EQ(files.sync(), 0u);
  }
  // Fewer writes were kept than were tried, so the bad sector really was met. The volume stays
  // marked for it although move and sync succeeded.
  EXPECT_LT(disk.log().size(), disk.writes);
  expectSound(volume, tree, true);
}

TEST(HfsPlus, PropertiesAreThoseOfTheFileBehindALinkAlsoWhileItIsOpen) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  MountedVolume files(volume);
  rio_dir& root = files.root();
  ASSERT_EQ(
      files.put("/file", "x") | files.ln("/file", "/link") | files.mkdir("/folder") | files.symlink("to", "/soft"), 0u);
  const auto open = root.openReadWrite(u"/file", true);
  const std::pair<const char16_t*, std::uint32_t> entries[] = {
      {u"file", 0100640}, {u"folder", 040640}, {u"soft", 0120640}};
  for (const auto& [name, mode] : entries) {
    SCOPED_TRACE(Common::toUtf8(name));
    root.setMode(name, 0640);
    root.setOwner(name, 7, 8);
    EntryTimesRequest times;
    times.name = name;
    times.times = {.modification = 1000, .creation = 2000, .access = 3000};
    root.control(times);
    ASSERT_EQ(root.takeError().code(), 0u);
    // What was set by the name file is read back by its other name, so it must have gone to the
    // file that both share.
    const auto entry = root.findByName(name == entries[0].first ? u"link" : name);
    EXPECT_EQ(std::tuple(entry->mode(), entry->uid(), entry->gid()), std::tuple(mode, 7u, 8u));
    EXPECT_EQ(std::tuple(entry->modificationTime(), entry->creationTime(), entry->accessTime()),
              std::tuple(1000u, 2000u, 3000u));
    // Setting the same mode and owner again leaves the access time at 3000 for the folder and the
    // symbolic link, but moves it for the open file.
    root.setMode(name, 0640);
    root.setOwner(name, 7, 8);
    EXPECT_EQ(root.findByName(name)->accessTime() != 3000, name == entries[0].first) << "only an open file is in use";
  }

  // Big-endian: owner 1, group 2, mode 0x8180 = 0100600, and 99 in the place of the link count.
  // The count has to stay at the true 2 whatever the request says.
  const std::string permissions = "\0\0\0\1\0\0\0\2\0\0\x81\x80\0\0\0\x63"s;  // the last number counts a file's links
  SetSecurityRequest request;
  request.name = u"link";
  request.descriptor = std::as_bytes(std::span(permissions));
  root.control(request);
  EXPECT_EQ(root.takeError().code(), 0u);
  const auto entry = root.findByName(u"file");
  EXPECT_EQ(std::tuple(entry->mode(), entry->uid(), entry->gid(), entry->linkCount()),
            std::tuple(0100600u, 1u, 2u, 2u));
  // One byte less than the 16 of a full set of permissions is an error.
  request.descriptor = request.descriptor.first(15);
  root.control(request);
  EXPECT_EQ(root.takeError().code(), fileCorrupt);
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(hfsPlusComplaints(volume), "");
}

TEST(HfsPlus, TheCatalogKnowsWhatItsEntriesAre) {
  using hfsplus::CatalogFile;
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/linked", "") | files.ln("/linked", "/link") | files.put("/file", "") |
                  files.symlink("to", "/soft") | files.mkdir("/empty") | files.mkdir("/folder") |
                  files.mkdir("/folder/inner"),
              0u);
  }
  hfsplus::HFSPlusDriver driver({volume, 0, volume.sectors()});
  CatalogFile& catalog = driver.GetCatalogFile();
  const auto find = [&](const char16_t* name) { return catalog.GetRecord({2, hfsplus::HFSPlusString(name)}); };
  const struct {
    const char16_t* name;
    unsigned kind;
    bool isLink, isLinkable, hasItems;
  } entries[] = {{u"file", 0x8000, false, true, false},
                 {u"link", 0x8000, true, true, false},
                 {u"soft", 0xA001, false, true, false},
                 {u"empty", 0, false, false, false},
                 {u"folder", 0, false, false, true}};
  for (const auto& entry : entries) {
    SCOPED_TRACE(Common::toUtf8(entry.name));
    const hfsplus::CatalogEntry found = find(entry.name);
    const hfsplus::LinkInfo info = catalog.GetLinkInfo(found);
    EXPECT_EQ(CatalogFile::GetItemKind(found.record), entry.kind);
    EXPECT_EQ(CatalogFile::HasItems(found.record), entry.hasItems);
    EXPECT_EQ(std::pair(info.isHardLink, info.isFileOrSymbolicLink), std::pair(entry.isLink, entry.isLinkable));
    EXPECT_EQ(catalog.GetParentId(found.id()), 2u);
  }
  // Both names lead to one file id, whose parent is the private folder. Neither name is the file
  // itself, not even the one it was made with.
  const std::uint32_t file = catalog.GetLinkInfo(find(u"link")).fileId;
  EXPECT_EQ(file, catalog.GetLinkInfo(find(u"linked")).fileId);
  EXPECT_EQ(catalog.GetParentId(file), catalog.GetPrivateDataFolderId());
  EXPECT_EQ(driver.OpenPrivateDataFolder()->GetId(), catalog.GetPrivateDataFolderId());
  // For an unknown id, FindRecordById() answers nothing where GetParentId() throws.
  EXPECT_FALSE(catalog.FindRecordById(99));
  EXPECT_THROW(catalog.GetParentId(99), FileNotFound);
  hfsplus::HFSPlusDirectoryItemsIterator item(catalog, find(u"folder").id());
  // The iterator starts in front of the first item, so Next() has to be called once before there
  // is a name.
  EXPECT_FALSE(item.IsLast());
  EXPECT_TRUE(item.Next() && item.IsLast());
  EXPECT_EQ(item.GetName(), hfsplus::HFSPlusString(u"inner"));

  const hfsplus::HFSPlusDirectoryContent root(catalog, 2), folder(catalog, find(u"folder").id()),
      empty(catalog, find(u"empty").id());
  // Items count from 0 in the order of the catalog, which begins with empty, file, folder.
  EXPECT_EQ(root.At(2).GetName(), hfsplus::HFSPlusString(u"folder"));
  EXPECT_TRUE(folder.At(0) == item && item != folder.End());
  // A step past the last item makes the iterator equal to End(). In an empty folder At(0) is that
  // end already, while an index beyond the end throws, as does comparing iterators of two folders.
  EXPECT_FALSE(item.Next());
  EXPECT_TRUE(item == folder.End() && empty.At(0) == empty.End());
  EXPECT_THROW(folder.At(1), FileCorrupt);
  EXPECT_THROW(static_cast<void>(item == empty.End()), FileCorrupt);

  const hfsplus::CatalogFileKey other{2, hfsplus::HFSPlusString(u"other")};
  // The record behind the links can't be renamed, deleted or linked to directly. Such a change
  // would bypass the links that refer to it by its number.
  const hfsplus::CatalogEntry behindLinks = catalog.GetRecordById(file);
  EXPECT_THROW(catalog.Rename(behindLinks, other), FileBadName);
  EXPECT_THROW(catalog.DeleteFile(behindLinks), FileIsDirectory);
  EXPECT_THROW(catalog.DeleteFile(find(u"folder")), FileIsDirectory);
  EXPECT_THROW(catalog.DeleteEmptyFolder(find(u"folder")), FileIsDirectory);
  EXPECT_THROW(catalog.NewHardLink(other, behindLinks), FileCannotCreate);
  EXPECT_THROW(catalog.NewHardLink(other, find(u"folder")), FileCannotCreate);
}

TEST(HfsPlus, TheVolumesOwnFilesSayWhereTheyLie) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  hfsplus::HFSPlusDriver driver({volume, 0, volume.sectors()});
  const hfsplus::SpecialFile& catalog = driver.GetCatalogFile();
  EXPECT_TRUE(catalog.IsValid());
  // Areas are counted in sectors of 512 bytes. The new catalog lies in one piece, so the area
  // reaches from the position to the end of the file.
  const SectorRun area = catalog.GetBlockArea(1024);
  EXPECT_EQ(area.first * 512, startOfFile(volume, catalogFork) + 1024);
  EXPECT_EQ(area.count * 512, catalog.GetSize() - 1024);
  // 100 isn't the start of a sector, and at the size itself nothing is left to answer.
  for (const std::uint64_t position : {std::uint64_t{100}, catalog.GetSize()})
    EXPECT_THROW(catalog.GetBlockArea(position), FileCorrupt);
  EXPECT_EQ(driver.GetAlternateVolumeHeader().GetBlockArea().first, volume.sectors() - 2);
}

TEST(HfsPlus, ExtentsEndWithAnEmptyOneAndAreDamagedByHalfOfOne) {
  const auto blocksOf = [](const std::vector<hfsplus::Area>& areas) {
    hfsplus::ExtentRecord record{};
    for (std::size_t i = 0; i < areas.size(); ++i) {
      record[i].startBlock = areas[i].first;
      record[i].blockCount = areas[i].count;
    }
    hfsplus::ExtentsDescriptorArray extents;
    extents.Append(record, 100);
    return extents.totalBlocks();
  };
  // The sum is 4 + 2: the empty extent ends the list, so the block listed behind it isn't counted.
  EXPECT_EQ(blocksOf({{3, 4}, {9, 2}, {0, 0}, {20, 1}}), 6u);
  EXPECT_THROW(blocksOf({{3, 4}, {0, 5}}), FileCorrupt);
  EXPECT_THROW(blocksOf({{3, 4}, {5, 0}}), FileCorrupt);
}

TEST(HfsPlus, NoBitIsTakenTwice) {
  using Bits = hfsplus::Bitset<std::byte>;
  std::array<std::byte, 3> bytes{};
  const Bits bits(bytes, 20);
  // These are bits 6 to 16, counted from the highest bit of the first byte: two in byte 0, all of
  // byte 1 and one in byte 2.
  bits.SetArea({6, 11}, true);
  EXPECT_EQ(bytes, (std::array{std::byte{0x03}, std::byte{0xFF}, std::byte{0x80}}));
  bits.SetArea({7, 9}, false);
  EXPECT_EQ(bytes, (std::array{std::byte{0x02}, std::byte{0x00}, std::byte{0x80}}));
  EXPECT_THROW(bits.SetBit(6, true), FileCorrupt);
  // Bit 16 is still set, so the area from 7 to 16 is refused; the next one reaches bit 20, one
  // past the last. Both must fail before they change a bit, as the comparison behind them shows.
  EXPECT_THROW(bits.SetArea({7, 10}, true), FileCorrupt);
  EXPECT_THROW(bits.SetArea({17, 4}, true), FileCorrupt);
  EXPECT_EQ(bytes, (std::array{std::byte{0x02}, std::byte{0x00}, std::byte{0x80}}));
  // Bit 6 is taken, so the search goes on to the run from 7 to 15. The run found from 16 on ends
  // with the 20 bits in use, although the bytes have 24.
  EXPECT_EQ(bits.GetFirstFreeRun(6).end(), 16u);
  EXPECT_EQ(bits.GetFirstFreeRun(16).end(), bits.GetFullArea().end());
  EXPECT_EQ(bits.GetAreaBits(0, {0, 6}), std::byte{0});
  EXPECT_EQ(bits.GetAreaBits(0, {}), std::byte{0x02});
  // 0xB5 is 1011 0101: three of its four highest bits are set, and five in all. The first set bit
  // of 0x14, 0001 0100, is number 3, again from the top.
  EXPECT_EQ(std::pair(Bits::CountBits(std::byte{0xB5}, 4), Bits::CountBits(std::byte{0xB5}, 8)), std::pair(3, 5));
  EXPECT_THROW(Bits::CountBits({}, 9), FileNotSupported);
  EXPECT_EQ(Bits::FirstSetBit(std::byte{0x14}), 3);
  EXPECT_THROW(Bits({}), FileNotSupported);
}

TEST(HfsPlus, TheDifferenceOfAreasIsWhatTheLongerOneHasMore) {
  using hfsplus::Area;
  const struct {
    Area one, other, difference;
  } cases[] = {{{5, 3}, {5, 7}, {8, 4}},
               {{5, 7}, {9, 3}, {5, 4}},
               {{5, 7}, {5, 7}, {}},
               {{5, 7}, {6, 2}, {}},
               {{5, 7}, {5, 0}, {}}};
  // {5, 3} and {5, 7} start together, so the difference is the tail from 8 to 11. {5, 7} and {9,
  // 3} both end before 12, so it is the head from 5 to 8. Equal areas, one inside the other that
  // shares neither end, and an empty one give nothing.
  for (const auto& [one, other, expected] : cases) {
    const Area difference = Area::Difference(one, other);
    EXPECT_EQ(std::pair(difference.first, difference.count), std::pair(expected.first, expected.count)) << one.count;
  }
}

TEST(HfsPlus, TheFolderBehindHardLinksIsMadeWhenItIsAskedFor) {
  Volume volume = makeVolume(make + " 4096", 4 * MiB);
  hfsplus::HFSPlusDriver driver({volume, 0, volume.sectors()});
  // Opening the folder doesn't make it, but GetPrivateDataFolder() does, and a second call answers
  // the same one.
  EXPECT_THROW(driver.OpenPrivateDataFolder(), FileNotFound);
  EXPECT_EQ(driver.GetPrivateDataFolder(), driver.GetPrivateDataFolder());
  driver.Flush();
  const auto header = driver.GetVolumeHeaderData();
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(header.data()), header.size()), bytesAt(volume, 1024, 512));
  // The tree is still empty, because the judge leaves out the private folder, whose name starts
  // with zeros.
  expectSound(volume, {});
}

TEST(HfsPlus, IdsAreUsedAgainOnlyWhereTheVolumeSaysSo) {
  for (const bool areReused : {false, true}) {
    Volume volume = makeVolume(make + " 4096", 4 * MiB);
    // This is the next id the volume will give. /last can take 0xFFFFFFFE, but /next needs one
    // that may have been used before, which the flag 0x1000 allows. The 0x100 set with it says
    // that the volume was closed properly.
    put(volume, 1024 + 64, "\xFF\xFF\xFF\xFE");
    if (areReused) put(volume, 1028, "\0\0\x11\0"s);
    FileTree tree{{"/last", "f"}};
    {
      MountedVolume files(volume);
      EXPECT_EQ(files.put("/last", ""), 0u);
      EXPECT_EQ(files.put("/next", ""), areReused ? 0u : fileNoSpace);
    }
    if (areReused) tree["/next"] = "f";
    expectSound(volume, tree);
  }
}

TEST(HfsPlus, NamesInFallingOrderDontGetANodeEach) {
  Volume volume = makeVolume(make + " 4096", 8 * MiB);
  const auto folderOf = [](int number) { return "/" + std::to_string(number) + std::string(250, 'x'); };
  {
    MountedVolume files(volume);
    for (int folder = 0; folder < 64; ++folder) ASSERT_EQ(files.mkdir(folderOf(folder)), 0u);
    // One of these has its thread at the end of a full leaf.
    for (int folder = 0; folder < 64; folder += 8) {
      // The names fall from 200 to 101, so each goes in front of those already there. 8 folders of
      // 100 files make 800, and if each insertion split off a node of its own, the count at the
      // end would be far above 340.
      for (int name = 200; name > 100; --name)
        ASSERT_EQ(files.put(folderOf(folder) + "/" + std::to_string(name) + std::string(100, 'y'), ""), 0u);
    }
  }
  EXPECT_EQ(hfsPlusComplaints(volume), "");
  const std::uint64_t catalog = startOfFile(volume, catalogFork);
  EXPECT_LT(bigAt(volume, catalog + 36) - bigAt(volume, catalog + 40), 340u);  // all nodes, less the free ones
}

/// Writes transactions as a Mac does.
class JournalWriter {
 public:
  // The first transaction starts 5120 bytes before the end. Its list takes 4096, two sectors of
  // data follow, and further ones go on at 512, so a reader has to cope with data that wraps
  // round.
  static constexpr std::uint64_t size = 512 << 10, listSize = 4096, start = size - listSize - 1024;

  struct List {
    std::vector<DiskImage::Write> blocks;
    std::uint32_t sequence;
    enum Flag : std::uint32_t { hasChecksums = 1, begins = 2 };
    std::uint32_t flags = hasChecksums | begins;
    bool isContinued = false;  // in another list
    std::string end = "";      // of its last entry, where that isn't what it should be
  };

  explicit JournalWriter(Volume& volume)
      : volume_(volume), offset_(bigAt(volume, bigAt(volume, 1036) * 4096 + 36, 8)) {}

  void add(const List& added) {
    std::string entries, data;
    for (const DiskImage::Write& block : added.blocks) {
      std::string bytes(reinterpret_cast<const char*>(block.after.data()), 512);
      // Sector 2 is the volume header. A replayed one must name a journaling system as its last
      // writer too, as writeHeader() does for the one on the volume.
      if (block.sector == 2) bytes.replace(8, 4, "HFSJ");
      // Each block has an entry of 16 bytes: its sector, its length and the checksum of its data.
      entries += little(block.sector, 8) + little(512, 4) + little(checksum(bytes), 4);
      data += bytes;
    }
    // The given end replaces the tail of the last entry: four bytes hit its checksum alone,
    // sixteen the whole entry, and an empty one changes nothing.
    entries.replace(entries.size() - added.end.size(), std::string::npos, added.end);
    // The count is one higher than that of the blocks because the last 16 of these 32 bytes take
    // the place of an entry: they hold the marker for a list that goes on and the sequence number.
    std::string list = little(255, 2) + little(added.blocks.size() + 1, 2) + little(listSize + data.size(), 4) +
                       little(0, 4) + little(added.flags, 4) + little(added.isContinued ? 0x7F8012345600 : 0, 8) +
                       little(0, 4) + little(added.sequence, 4);
    // The checksum covers these 32 bytes with zeros in its own place, so it must be put in before
    // the entries are appended, which it doesn't cover.
    list = list.replace(8, 4, little(checksum(list), 4)) + entries;
    list = list.append(listSize - list.size(), '\0') + data;
    for (std::size_t done = 0; done < list.size(); done += 512) {
      put(volume_, offset_ + end_, list.substr(done, 512));
      // Sector 0 is the journal's header, so the ring goes on at 512.
      end_ = end_ + 512 == size ? 512 : end_ + 512;
    }
  }

  // Records as the end what has been added so far. A transaction added afterwards lies behind that
  // end, which is how the tests make one that the header doesn't speak of.
  void writeHeader() {
    std::string header = "xLNJ" + little(0x12345678, 4) + little(start, 8) + little(end_, 8) + little(size, 8) +
                         little(listSize, 4) + little(0, 4) + little(512, 4);
    put(volume_, offset_, header.replace(36, 4, little(checksum(header), 4)));
    put(volume_, 1032, "HFSJ");
  }

  /// Nothing of what was written can follow on the next transaction.
  bool isEmptiedBehindAll() const { return bytesAt(volume_, offset_ + 8, 16) == little(end_, 8) + little(end_, 8); }

 private:
  // Copies the first bytes of the value as they lie in memory, so it counts on a little-endian
  // machine.
  static std::string little(std::uint64_t value, std::size_t width) {
    return {reinterpret_cast<const char*>(&value), width};
  }
  static std::uint32_t checksum(const std::string& bytes) {
    std::uint32_t sum = 0;
    for (const char byte : bytes) sum = sum << 8 ^ (sum + static_cast<unsigned char>(byte));
    return ~sum;
  }

  Volume& volume_;
  const std::uint64_t offset_;
  std::uint64_t end_ = start;
};

using WritesOf = std::function<std::vector<DiskImage::Write>(const std::string& newFile)>;

/// What is added last goes on behind a sound transaction with the number 8.
void expectReplayWithout(const std::function<void(JournalWriter&, const WritesOf&)>& addLast) {
  // The driver makes its changes on later, a twin of the volume. The sectors written there become
  // transactions, while the volume itself has nothing but /old outside its journal.
  Volume volume = makeVolume(make + " -j 4096", 4 * MiB), later(4 * MiB);
  ASSERT_EQ(MountedVolume(volume).put("/old", "old"), 0u);
  later.put(volume, 0);
  const WritesOf writesOf = [&](const std::string& name) {
    // The twin keeps its earlier files and forgets just the list of writes, so each transaction
    // holds one change and builds on the one before.
    later.forgetWrites();
    EXPECT_EQ(MountedVolume(later).put(name, name), 0u);
    return later.writes();
  };
  JournalWriter journal(volume);
  journal.add({writesOf("/first"), 7});
  journal.writeHeader();
  journal.add({writesOf("/behind the end"), 8});
  addLast(journal, writesOf);

  put(volume, 1032, "H+Lx");  // Linux passes the journal by
  {
    MountedVolume files(volume);
    EXPECT_EQ(differences({{"/old", "fold"}}, files.tree()), "");
    EXPECT_EQ(files.mkdir("/new"), fileWriteProtected);
  }
  put(volume, 1032, "HFSJ");

  FileTree tree{{"/old", "fold"}, {"/first", "f/first"}, {"/behind the end", "f/behind the end"}};
  TestDisk disk(volume);
  EXPECT_EQ(differences(tree, MountedVolume(disk.source()).tree()), "");
  // Reading takes newer blocks from the journal without writing them to their places. The first
  // change is what replays it.
  EXPECT_EQ(disk.writes, 0u);
  ASSERT_EQ(MountedVolume(disk.source()).mkdir("/new"), 0u);
  tree["/new"] = "d";
  expectSound(volume, tree);
  EXPECT_TRUE(journal.isEmptiedBehindAll());

  // Whatever arrives between two syncs, no transaction is lost.
  for (const TestDisk::Write& last : disk.log()) {
    disk.undo();
    // These writes were on the disk for certain when the last one came. That one is then added
    // alone, as if it had overtaken the others since the sync.
    for (std::size_t i = 0; i < last.synced; ++i) disk.redo(disk.log()[i]);
    disk.redo(last);
    EXPECT_EQ(MountedVolume(volume).get("/behind the end"), "/behind the end") << last.sector;
  }
}

TEST(HfsPlus, AJournalThatWaitsIsReadThroughAndReplayedByTheFirstChange) {
  using List = JournalWriter::List;
  // A wrong checksum, and an entry that never arrived or is an older one's.
  for (const std::string& end : {"bad!"s, std::string(16, '\0'), std::string(16, '\1')}) {
    SCOPED_TRACE(testing::PrintToString(end));
    // Transaction 9 is spread over two lists. The first is in order, but since the end of the
    // second is damaged, neither may be taken.
    expectReplayWithout([&](JournalWriter& journal, const WritesOf& writesOf) {
      journal.add({writesOf("/half"), 9, List::hasChecksums | List::begins, true});
      journal.add({writesOf("/torn"), 9, List::hasChecksums, false, end});
    });
  }
  SCOPED_TRACE("the other half never arrived");
  expectReplayWithout([](JournalWriter& journal, const WritesOf& writesOf) {
    journal.add({writesOf("/half"), 9, List::hasChecksums | List::begins, true});
  });
}

TEST(HfsPlus, AListOfAJournalIsTakenOnlyIfItMustHaveArrived) {
  Volume volume = makeVolume(make + " -j 4096", 4 * MiB), later(4 * MiB);
  ASSERT_EQ(MountedVolume(volume).put("/old", "old"), 0u);
  later.put(volume, 0);
  later.forgetWrites();
  ASSERT_EQ(MountedVolume(later).put("/new", "new"), 0u);
  // Behind the end that the header names, a list has to prove itself with checksums. Before it,
  // the header vouches for a list without them, but one that has them and goes back from 7 to 5
  // isn't believed.
  const struct {
    std::uint32_t sequence;
    bool hasChecksums, isBehindEnd, isTaken;
  } cases[] = {{8, true, true, true},
               {8, false, true, false},
               {8, false, false, true},
               {5, true, false, false},  // an older one in the place of one that the header speaks of
               {5, false, false, true}};
  for (const auto& [sequence, hasChecksums, isBehindEnd, isTaken] : cases) {
    SCOPED_TRACE(testing::Message() << sequence << " " << hasChecksums << " " << isBehindEnd);
    Volume copy(4 * MiB);
    copy.put(volume, 0);
    JournalWriter journal(copy);
    journal.add({{later.writes().front()}, 7});
    // Whether the header is written before or after the second list decides if that list lies
    // behind its end or within it.
    if (isBehindEnd) journal.writeHeader();
    journal.add({later.writes(), sequence, JournalWriter::List::begins | std::uint32_t{hasChecksums}});
    if (!isBehindEnd) journal.writeHeader();
    EXPECT_EQ(MountedVolume(copy).tree().count("/new"), isTaken ? 1u : 0u);
    hfsplus::HFSPlusDriver driver({copy, 0, copy.sectors()});
    // The first transaction alone gives one entry, as it holds one sector, so more than one means
    // that the second was taken.
    EXPECT_EQ(driver.GetReplayItemsMap().entries().size() > 1, isTaken);
  }
}

TEST(HfsPlus, APowerCutWhileItsTreesGrowCostsNoOlderFile) {
  Volume volume = makeVolume(make + " 512", 3 * MiB);
  // 37 and 240 have no common divisor, so the numbers 0 to 239 give 240 different names in
  // scattered order, and leaves fill up in the middle of the tree as well as at its end.
  const auto nameOf = [](int number) { return "/" + std::to_string(number * 37 % 240) + std::string(200, 'x'); };
  {
    MountedVolume files(volume);
    for (int i = 0; i < 60; ++i) ASSERT_EQ(files.put(nameOf(i), "old"), 0u);
  }
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    for (int i = 60; i < 240; ++i) ASSERT_EQ(files.put(nameOf(i), "new"), 0u);
    // Files 20 to 219 go again, while 0 to 19 are left alone from the start and are the ones
    // looked at after each write.
    for (int i = 20; i < 220; ++i) ASSERT_EQ(files.rm(nameOf(i)), 0u);
  }
  EXPECT_EQ(hfsPlusComplaints(volume), "");
  const auto expectOlderFilesAfter = [&](const TestDisk::Write& write) {
    disk.redo(write);
    MountedVolume files(volume);
    for (int i = 0; i < 20; ++i) ASSERT_EQ(files.get(nameOf(i)), "old") << write.sector;
  };
  disk.undo();
  for (const TestDisk::Write& write : disk.log()) expectOlderFilesAfter(write);

  // A disk may store what it got between two syncs in any order.
  std::vector<const TestDisk::Write*> backwards;
  for (std::size_t i = disk.log().size(); i-- != 0;) backwards.push_back(&disk.log()[i]);
  // The list is reversed and then sorted stably by sync, so the writes between two syncs arrive in
  // falling order while none overtakes a sync.
  std::ranges::stable_sort(backwards, {}, &TestDisk::Write::synced);
  disk.undo();
  for (const TestDisk::Write* write : backwards) expectOlderFilesAfter(*write);
}

/// Files in thousands of pieces, trees in more than eight, and at the end no room.
FileTree wearOut(Volume& volume, int steps) {
  TestDisk disk(volume);
  // Thousands of writes follow and none of them is to be undone, so they needn't be kept.
  disk.keepsWrites = false;
  MountedVolume files(disk.source());
  EXPECT_EQ(files.put("/one", "") | files.put("/other", ""), 0u);
  // The two files get 2000 pieces of 512 bytes each, in turns, so where blocks have that size
  // neither can grow in one piece.
  for (unsigned i = 0; i < 4000; ++i) EXPECT_EQ(files.write(i % 2 ? "/one" : "/other", i / 2 * 512, noise(512, i)), 0u);
  RandomChanges changes(hfsPlusJudges, "/random", 8 * MiB);
  for (int step = 0; step < steps; ++step) EXPECT_EQ(changes.step(files), "");
  EXPECT_EQ(files.truncate("/one", 300'000), 0u);
  EXPECT_EQ(files.put("/filler", noise(files.freeBytes() + 1)), fileNoSpace);
  // Halving the size fills up step by step what is left. Some of these calls may fail for lack of
  // room, so their codes aren't looked at; the bytes left at the end are.
  for (std::uint64_t size = files.freeBytes(); size != 0; size /= 2)
    files.put("/filler" + std::to_string(size), noise(size));
  EXPECT_LT(files.freeBytes(), 64u << 10);
  FileTree tree = files.tree();
  // The tree also has the files made outside the random changes, so theirs must be a part of it
  // and not equal to it.
  EXPECT_TRUE(std::ranges::includes(tree, changes.expected()));
  return tree;
}

TEST(HfsPlusInGuest, LinuxReadsWhatTwentyThousandChangesLeft) {
  Volume volume = makeVolume(make + " 512", 24 * MiB);
  const FileTree tree = wearOut(volume, 20'000);
  expectSound(volume, tree);
  // Guards the test itself: if the extents tree hadn't outgrown 16384 bytes, the files would lie
  // in too few pieces to show much.
  EXPECT_GT(bigAt(volume, 1024 + extentsFork, 8), 16384u);
  const TemporaryFolder folder;
  // cp reports what it can't read, so an empty answer means that Linux got through the whole
  // volume.
  EXPECT_EQ(runInLinuxOnHfsPlus(volume, "mount -o remount,ro .; cp -r . " + folder.path()), "");
  EXPECT_TRUE(contentsOf(treeOfFolder(folder.path())) == contentsOf(tree));
}

TEST(HfsPlusInGuest, WhatLinuxWroteIsReadBackedUpAndRemoved) {
  Volume volume = makeVolume(make + " 4096", 32 * MiB);
  ASSERT_EQ(runInLinuxOnHfsPlus(volume,
                                "seq 30000 >Ärger && ln Ärger hard && ln -s Ärger soft && mknod device b 8 3 && "
                                "echo data >tagged && setfattr -n user.colour -v blue tagged && chown 5:6 hard"),
            "");
  // Linux leaves the second header marked as in use, which keeps us from writing until a checker has made the two
  // equal.
  volume.run("dd status=none conv=notrunc bs=512 count=1 skip=2 seek=65534 if={} of=" + volume.path());
  MountedVolume files(volume);
  const std::string numbers = runTool("seq 30000");
  EXPECT_EQ(differences({{"/A\u0308rger", "f" + numbers},
                         {"/hard", "f" + numbers},
                         {"/soft", "lÄrger"},
                         {"/device", "o"},
                         {"/tagged", "fdata\n"}},
                        files.tree()),
            "");
  const auto link = files.root().findByName(u"ärger");
  EXPECT_EQ(Common::WString(link->name()), u"a\u0308rger") << "as it was asked for";
  // Owner and group were set by the name hard and are found through this one, as both lead to the
  // same file.
  EXPECT_EQ(std::tuple(link->linkCount(), link->uid(), link->gid()), std::tuple(2u, 5u, 6u));
  EXPECT_EQ(forksOf(files, "hard")[""], numbers);
  auto forks = forksOf(files, "tagged");
  EXPECT_EQ(std::tuple(forks[""], forks["user.colour"], forks["com.apple.FinderInfo"].size()),
            std::tuple("data\n", "blue", 32u));

  // A link that Linux made goes and one of ours comes, so the count of 2 that stat prints below is
  // one that we wrote.
  ASSERT_EQ(files.rm("/tagged") | files.rm("/Ärger") | files.ln("/hard", "/Über") | files.sync(), 0u);
  EXPECT_EQ(hfsPlusComplaints(volume), "");
  EXPECT_EQ(runInLinuxOnHfsPlus(volume, "stat -c '%h %s' über"), "2 " + std::to_string(numbers.size()) + "\n");
}

TEST(HfsPlusInGuest, LinuxAndWeKeepOneCountOfFolders) {
  Volume volume = makeVolume(make + " -x 4096", 32 * MiB);
  ASSERT_EQ(runInLinuxOnHfsPlus(volume, "mkdir -p a/b a/B A && mv a/B A && rmdir a/b"), "");
  // 32 MiB are 65536 sectors, so 65534 is the place of the second header, which gets a copy of the
  // first from sector 2.
  volume.run("dd status=none conv=notrunc bs=512 count=1 skip=2 seek=65534 if={} of=" + volume.path());
  EXPECT_EQ(hfsPlusComplaints(volume), "");
  {
    MountedVolume files(volume);
    // These changes start from the counts that Linux left in the folders, so both sides must count
    // alike for the checker to stay silent.
    ASSERT_EQ(files.mkdir("/b") | files.mv("/A/B", "/a/B") | files.rmdir("/A"), 0u);
  }
  EXPECT_EQ(hfsPlusComplaints(volume), "");
}

}  // namespace
