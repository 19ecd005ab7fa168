/*
 * Tests the ext driver on volumes that mkfs made, with features, sizes and damage chosen for each
 * test. Four kinds of volumes are registered with the common suite; after that come tests for what
 * is particular to ext, such as indexes, journals, maps of blocks, orphans and backups. debugfs
 * prepares unusual states, and e2fsck, debugfs and, where loop devices can be had, the kernel
 * judge the results. A mount must be released or synced before these tools look at the volume, and
 * what they change is meant for a mount made afterwards.
 */
#include <gmock/gmock.h>

#include <random>

#include "fsdrivers/ext/ext_driver.h"
#include "fsdrivers/ext_judges.h"
#include "fsdrivers/test_disk.h"
#include "fuzz/damaged_volume.h"
#include "platform/windows/replace_contents_request.h"
#include "support/loop_device.h"

namespace {

using namespace Common::ErrorCode;
using namespace std::string_literals;
using testing::AnyOf;
using testing::HasSubstr;

const std::string ext2 = "mkfs.ext2 -q -b 1024";
/// As our driver can write it. More features may be appended.
const std::string ext4 = "mkfs.ext4 -q -b 1024 -O ^metadata_csum,uninit_bg";

// Small groups give even a small volume many of them: 10 MiB in blocks of 1 KiB with 1024 to a
// group make ten groups, and 20 MiB in blocks of 2 KiB with 256 to a group make forty.
const DriverCase volumes[] = {
    {"Ext2FirstRevision", ext2 + " -N 2048 -r 0", 9 << 20, 512, extJudges},
    {"Ext3LargeSectors", "mkfs.ext3 -q -N 2048 -b 4096", 16 << 20, 4096, extJudges},
    {"Ext4", ext4 + " -N 2048 -g 1024", 10 << 20, 512, extJudges},
    {"Ext4MetaGroups", ext4 + ",^64bit,^resize_inode,meta_bg -N 2048 -b 2048 -g 256 -G 1", 20 << 20, 2048, extJudges},
};
INSTANTIATE_TEST_SUITE_P(Ext, WritingDriver, testing::ValuesIn(volumes), nameOfCase);

/// Commands a line each, which may name the files of a folder. Answers what debugfs prints.
std::string debugfs(const Volume& volume, const std::string& commands, const TemporaryFolder& folder = {}) {
  // debugfs runs in the folder, so commands can name its files without a path. With -w it writes
  // to the volume itself, past any driver, so no mount should be in use meanwhile.
  folder.put("commands", commands + "\n");
  return volume.run("cd " + folder.path() + " && debugfs -w -f commands");
}

std::uint64_t numberFrom(const Volume& volume, const std::string& command) {
  // Takes the digits at the start of the answer and throws if there are none, so a command that
  // fails doesn't pass for a 0.
  return std::stoull(volume.run("debugfs -R '" + command + "' {} 2>/dev/null"));
}

std::uint32_t errorOfMounting(const VolumeSource& source) {
  Common::Error why;
  FileSystemDriverFactory::Probe(source, why);
  return why.code();
}

/// The kernel checks more of a tree of extents than e2fsck does.
FileTree treeByKernel(const Volume& volume) {
  const MountedFolder mounted("-o loop,ro " + volume.path());
  return treeOfFolder(mounted.path());
}

std::vector<std::string> namesIn(MountedVolume& files, const std::string& folder) {
  std::vector<std::string> names;
  const auto opened = files.root().openDir(Common::fromUtf8(folder + "/").c_str());
  // Ends quietly at an error or if the folder can't be opened, so the list may be short. The names
  // are copied out first because removeAll would otherwise change the folder under its iterator.
  for (const auto entry = opened ? opened->list() : nullptr; entry && !entry->hasError(); entry->next()) {
    names.push_back(Common::toUtf8(entry->name()));
  }
  return names;
}

std::uint32_t removeAll(MountedVolume& files, const std::string& folder) {
  for (const std::string& name : namesIn(files, folder)) {
    const std::string path = folder + "/" + name;
    // Whatever rm refuses is taken for a folder. If it was a file after all, the rmdir at the end
    // of the inner call answers with the error.
    if (files.rm(path) == 0) continue;
    if (const std::uint32_t code = removeAll(files, path)) return code;
  }
  return files.rmdir(folder);
}

// ---- Reading

TEST(Ext, EveryNameAndByteThatTheToolsWroteIsRead) {
  const TemporaryFolder folder;
  const std::string longName = "ü𝄞" + std::string(230, 'n');
  // Names of up to 239 bytes make the folder large. Every fiftieth file has contents; the other
  // 686 are empty.
  for (int i = 0; i < 700; ++i) folder.put("many/" + longName + std::to_string(i), i % 50 ? "" : noise(100, i));
  folder.put("boot/large", noise(700'000));
  folder.put("boot/" + std::string(255, 'x'), "longest");
  // dd cuts the file off where it begins to write, so going forwards keeps the earlier pieces: a
  // few bytes at every multiple of 9000 and holes between them. The target of "long" is too long
  // for the inode, that of "short" isn't.
  runTool("cd " + folder.path() + " && mkdir lost+found && mkfifo pipe && ln -s boot short && ln -s " + longName +
          " long && ln boot/large again && for i in $(seq 0 99); do echo $i | dd of=holes bs=9000 seek=$i; done");
  const FileTree tree = treeOfFolder(folder.path());

  const struct {
    std::string make;
    std::uint32_t sectorSize;
    std::string change;
    const char16_t* name;
    bool usesIndex = true;
  } cases[] = {
      {ext2 + " -I 128 -O ^filetype", 512, "", u"Ext2"},
      {"mkfs.ext3 -q -b 2048", 2048, "ssv def_hash_version tea", u"Ext3"},
      {"mkfs.ext3 -q -b 1024", 1024, "ssv flags 2", u"Ext3"},  // as made where char has no sign
      {ext2, 512, "ssv flags 2\nssv def_hash_version tea\nssv hash_seed null", u"Ext2"},
      {ext2, 512, "ssv def_hash_version legacy", u"Ext2", false},
      {"mkfs.ext2 -q -F -b 65536", 4096, "", u"Ext4", false},
      {"mkfs.ext4 -q -b 4096", 4096, "", u"Ext4"},
      {"mkfs.ext4 -q -b 1024 -O metadata_csum_seed,orphan_file,meta_bg,^resize_inode -g 256", 512, "", u"Ext4"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.make + ": " + each.change);
    Volume volume(each.make + " -N 1024 -L Größe -d " + folder.path(), 64 << 20, each.sectorSize);
    // The hash must be set before e2fsck -D rebuilds the folders, as their indexes are built with
    // it. e2fsck answers 1 when it has changed something, which counts as success here.
    debugfs(volume, each.change);
    volume.run("e2fsck -fyD {}; [ $? -le 1 ]");
    TestDisk disk(volume);
    MountedVolume files(disk.source());
    // Counted from here, to leave out what mounting reads. An entry of "many" takes 248 bytes,
    // four to a block of 1 KiB, so without the index a missing name would mean looking through 175
    // blocks.
    const std::uint64_t before = disk.reads;
    EXPECT_FALSE(files.root().openRead(u"/many/missing"));
    if (each.usesIndex) {
      EXPECT_LT(disk.reads - before, 12u);
    }
    EXPECT_EQ(differences(tree, files.tree()), "");

    FileSystemNameRequest system;
    files.root().control(system);
    std::array<char16_t, 20> label;
    files.root().label(label.data(), label.size());
    EXPECT_EQ(system.name + label.data(), each.name + u"Größe"s);
    EXPECT_EQ(disk.writes, 0u);
  }
}

TEST(Ext, FeaturesDecideWhetherAVolumeIsReadOrAlsoChanged) {
  // Where mounting fails, the second code isn't used. The journal is inode 8; with its first block
  // zeroed it can't be replayed, so such a volume is read but not changed. A count of 8193 blocks
  // is one more than 8 MiB hold.
  const struct {
    std::string make, change;
    std::uint32_t ofMounting, ofChanging;
  } cases[] = {
      {ext4 + ",sparse_super2 -g 512", "", 0, 0},
      {"mkfs.ext4 -q", "", 0, fileWriteProtected},
      {ext4 + ",quota", "", 0, fileWriteProtected},
      {ext4, "feature needs_recovery\nzap_block -f <8> 0", 0, fileWriteProtected},
      {ext2, "set_bg 0 block_bitmap 2", 0, fileWriteProtected},
      {ext4 + ",inline_data", "", fileNotSupported},
      {ext4 + ",bigalloc,^has_journal", "", fileNotSupported},
      {ext2, "ssv creator_os 1", fileNotSupported},
      {ext4, "set_bg 0 checksum 1", fileCorrupt},
      {ext2, "ssv blocks_count 8193", fileCorrupt},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.make + ": " + each.change);
    Volume volume(each.make, 8 << 20, 512);
    debugfs(volume, each.change);
    TestDisk disk(volume);
    ASSERT_EQ(errorOfMounting(disk.source()), each.ofMounting);
    if (each.ofMounting != 0) continue;
    MountedVolume files(disk.source());
    EXPECT_EQ(files.tree(), (FileTree{{"/lost+found", "d"}}));
    EXPECT_EQ(files.put("/new", noise(5 << 20)), each.ofChanging);
    EXPECT_EQ(files.rmdir("/lost+found"), each.ofChanging);
    // Refused changes leave nothing to write back, so this succeeds in both cases.
    EXPECT_EQ(files.sync(), 0u);
    EXPECT_TRUE(each.ofChanging ? disk.writes == 0 : extJudges.complaints(volume).empty());
  }
}

TEST(Ext, AVolumeThatIsDueForACheckIsChangedOnlyIfAllInUseIsMarked) {
  const std::string withoutJournal = ext4 + ",^has_journal -g 1024";
  const struct {
    std::string make, change;
    std::optional<int> block;  // of the file. The 13th is its map's.
    std::uint32_t ofChanging;
    int state = 0;
  } cases[] = {
      {ext2, "", {}, 0},
      {ext2, "freeb ", 7, fileWriteProtected, 3},  // clean, but Linux has found errors
      {ext2, "freeb ", 7, fileWriteProtected},
      {ext2, "freeb ", 12, fileWriteProtected},
      {ext2, "freei file", {}, fileWriteProtected},
      {ext2, "write /dev/null gone\nsif gone links_count 0\nfreei gone", {}, fileWriteProtected},
      {withoutJournal, "", {}, 0},
      {withoutJournal, "freeb ", 7, fileWriteProtected},
  };
  for (const auto& each : cases) {
    Volume volume(each.make, 4 << 20, 512);
    ASSERT_EQ(MountedVolume(volume).put("/file", noise(40'000)), 0u);
    std::string change = each.change;
    // The blocks of the new file lie one after another. If its first is 100, then 107 is its
    // eighth block of data, and 112, after the twelve that the inode names itself, is the block
    // with the further pointers.
    if (each.block) change += std::to_string(numberFrom(volume, "bmap file 0") + *each.block);
    SCOPED_TRACE(each.make + ": " + change);
    // State 0 says that the volume wasn't unmounted cleanly. In state 3 the bit for clean is set
    // together with the one for errors.
    debugfs(volume, change + "\nssv state " + std::to_string(each.state));
    TestDisk disk(volume);
    MountedVolume files(disk.source());
    EXPECT_EQ(files.put("/new", noise(100'000)), each.ofChanging);
    EXPECT_EQ(files.sync(), 0u);
    // Both directions count: a refusal writes nothing, and a change that was allowed did reach the
    // disk.
    EXPECT_EQ(disk.writes == 0, each.ofChanging != 0);
    EXPECT_EQ(files.get("/file"), noise(40'000));
  }
}

TEST(Ext, APowerCutLeavesWhatTheCheckAtBootMendsAndTheOldContentsOfFiles) {
  const std::string contents = noise(15'000), old = noise(15'000, 2);
  for (const std::string& make : {ext2, ext4 + ",^has_journal"}) {
    SCOPED_TRACE(make);
    Volume volume(make, 1 << 20, 512), cut(1 << 20);
    {
      // New blocks hold what was there before.
      MountedVolume files(volume);
      // The sync brings the noise to the disk before its blocks are free again. Otherwise it might
      // be dropped unwritten, and a file that wrongly shows old blocks would show harmless zeros.
      ASSERT_EQ(files.put("/junk", noise(700'000)) | files.sync() | files.rm("/junk"), 0u);
      ASSERT_EQ(files.mkdir("/old") | files.put("/old/file", old) | files.symlink("x", "/old/link"), 0u);
      ASSERT_EQ(files.mkdir("/old/folder") | files.mkdir("/old/folder/empty") | files.put("/old/folder/file", old), 0u);
      ASSERT_EQ(files.put("/replaced", old) | files.put("/grown", "") | files.symlink(std::string(90, 'o'), "/link"),
                0u);
      // Four pieces with holes between them make four extents, all that the inode holds, so the
      // later write at block 20 needs a block for the map.
      for (const unsigned block : {0, 2, 4, 6}) ASSERT_EQ(files.write("/grown", block << 10, "piece"), 0u);
      // As many extents as a block of the map holds.
      ASSERT_EQ(files.put("/split", "") | files.put("/linked", old) | files.ln("/linked", "/other"), 0u);
      // 84 extents of 12 bytes and a header of 12 take 1020 of the 1024 bytes. Block 51 lies in
      // the hole between two of them, so on ext4 the later write there has to split a full block.
      for (unsigned block = 0; block < 2 * 84; block += 2) ASSERT_EQ(files.write("/split", block << 10, "piece"), 0u);
    }
    const std::string pieces = MountedVolume(volume).get("/grown"), extents = MountedVolume(volume).get("/split");
    TestDisk disk(volume);
    {
      MountedVolume files(disk.source());
      ASSERT_EQ(files.write("/grown", 20 << 10, "more than the inode has room for"), 0u);
      ASSERT_EQ(files.write("/split", 51 << 10, "in the middle"), 0u);
      ASSERT_EQ(files.rm("/linked") | files.mv("/other", "/renamed") | files.symlink(std::string(99, 'n'), "/link"),
                0u);
      // An entry with such a name takes 260 bytes and only three fit into a block of 1 KiB, so
      // five of them make the root directory grow.
      for (char name = 'a'; name < 'f'; ++name) ASSERT_EQ(files.put("/" + std::string(250, name), contents), 0u);
      ASSERT_EQ(removeAll(files, "/old"), 0u);
      ASSERT_EQ(files.mkdir("/new") | files.put("/new/file", contents) | files.symlink("x", "/new/link"), 0u);
      ASSERT_EQ(files.mkdir("/new/folder") | files.put("/new/folder/file", contents), 0u);
      ASSERT_EQ(files.mv("/new/file", "/moved") | files.put("/source", contents), 0u);
      ReplaceContentsRequest request;
      request.name = u"replaced";
      request.source = u"source";
      files.root().control(request);
      ASSERT_EQ(files.root().takeError().code(), 0u);
    }
    atEveryCut(disk, [&] {
      // What follows changes the volume, so it works on a copy and leaves alone the one that the
      // next cut is made on.
      runTool("cp " + volume.path() + " " + cut.path());
      std::string lastName = "/renamed";
      {
        // Also without the check, who removes one name of a file must not free what another leads to.
        MountedVolume files(cut);
        // The move may not have arrived at this cut; then "/other" is the name left. The remaining
        // names are removed and a new file takes space. Had that freed the blocks under the last
        // name, its contents could be lost.
        if (!files.root().openRead(u"/renamed")) lastName = "/other";
        for (const std::string name : {"/linked", "/other"}) {
          if (name != lastName) files.rm(name);
        }
        EXPECT_EQ(files.put("/after", "x"), 0u);
        // A name may have lost its inode, or not have it yet.
        for (const std::string folder : {"/old", "/new", "/new/folder"}) {
          EXPECT_THAT(files.mkdir(folder), AnyOf(0u, fileExists));
        }
        EXPECT_EQ(removeAll(files, "/old") | removeAll(files, "/new/folder"), 0u);
      }
      // -p mends without asking and gives up at what needs a decision. Below 4 the status says
      // that no errors were left.
      cut.run("e2fsck -p {}; [ $? -lt 4 ]");
      MountedVolume files(cut);
      EXPECT_EQ(files.get(lastName), old);
      EXPECT_THAT(files.tree().at("/link"), AnyOf("l" + std::string(90, 'o'), "l" + std::string(99, 'n')));
      // The write at block 20 may have made the file longer, but the old pieces at its front must
      // be there in any case.
      EXPECT_EQ(files.get("/grown").substr(0, pieces.size()), pieces);
      // Block 51 was a hole before. With zeros in its place, the file must equal the old one
      // whether or not the write arrived.
      EXPECT_EQ(files.get("/split").replace(51 << 10, 1024, 1024, '\0'), extents);
      EXPECT_THAT(files.get("/replaced"), AnyOf(old, contents));
      EXPECT_TRUE(!files.root().openRead(u"/moved") || files.get("/moved") == contents);
    });
  }
}

TEST(Ext, ANameWithoutItsInodeIsListedButInNobodysWay) {
  using Change = std::function<std::uint32_t(MountedVolume&)>;
  const struct {
    const char* what;
    Change change;
    FileTree left;
  } cases[] = {{"a file", [](MountedVolume& files) { return files.put("/d/gone", "new"); }, {{"/d/gone", "fnew"}}},
               {"a folder", [](MountedVolume& files) { return files.mkdir("/d/gone"); }, {{"/d/gone", "d"}}},
               {"a link", [](MountedVolume& files) { return files.symlink("x", "/d/gone"); }, {{"/d/gone", "lx"}}},
               {"another name", [](MountedVolume& files) { return files.ln("/file", "/d/gone"); }, {{"/d/gone", "f"}}},
               {"nothing", [](MountedVolume& files) { return removeAll(files, "/d"); }, {}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Volume volume(ext2, 1 << 20, 512);
    ASSERT_EQ(MountedVolume(volume).mkdir("/d"), 0u);
    ASSERT_EQ(MountedVolume(volume).put("/file", ""), 0u);
    // An inode without links counts as removed, so both names lead to nothing. State 0 makes the
    // volume look as after a power cut.
    debugfs(volume, "cd d\nwrite /dev/null gone\nln gone twin\nsif gone links_count 0\nssv state 0");
    // Only a damaged folder holds a name twice.
    const std::uint64_t sector = 2 * numberFrom(volume, "bmap d 0");
    std::vector<std::byte> bytes = volume.sector(sector);
    std::string names(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // Both words have four letters, so the lengths in the entry stay right. These short entries
    // all lie in the first of the block's two sectors.
    names.replace(names.find("twin"), 4, "gone");
    std::memcpy(bytes.data(), names.data(), names.size());
    volume.setSector(sector, bytes);
    MountedVolume files(volume);
    EXPECT_EQ(namesIn(files, "/d"), (std::vector<std::string>{"gone", "gone"}));
    EXPECT_THROW(files.get("/d/gone"), MountedVolume::VolumeError);
    // The name counts as free although it is listed twice, so a file, folder, link or second name
    // can take its place, and the folder can be removed.
    EXPECT_EQ(c.change(files), 0u);
    FileTree tree = files.tree();
    for (const char* other : {"/d", "/file", "/lost+found"}) tree.erase(other);
    EXPECT_EQ(differences(c.left, tree), "");
  }
}

TEST(Ext, FoldersAreMadeAndRemovedWithoutAWriteBackEach) {
  Volume volume(ext4, 8 << 20, 512);
  TestDisk disk(volume);
  MountedVolume files(disk.source());
  for (int i = 0; i < 100; ++i) ASSERT_EQ(files.mkdir("/" + std::to_string(i)), 0u);
  for (int i = 0; i < 100; ++i) ASSERT_EQ(files.rmdir("/" + std::to_string(i)), 0u);
  ASSERT_EQ(files.sync(), 0u);
  // There were 200 changes, so a sync for each would go far beyond this.
  EXPECT_LT(disk.syncs, 20u);
  EXPECT_EQ(extJudges.complaints(volume), "");
}

TEST(Ext, AnImageOfSomeFilesShowsOnlyThose) {
  Volume volume(ext2, 1 << 20, 512);
  debugfs(volume, "mkdir twelve\nmkdir thirteen");
  // One bit for each inode, inode 1 first: bit 1 is inode 2, the root, and bit 4 of the second
  // byte is inode 13. "lost+found" has inode 11 and "twelve" has 12, so both stay hidden.
  const std::uint8_t inodes[] = {0b10, 0b10000};
  MountedVolume files(VolumeSource{volume, 0, volume.sectors(), 0, {}, inodes, 13});
  EXPECT_EQ(files.tree(), (FileTree{{"/thirteen", "d"}}));
  EXPECT_EQ(files.mkdir("/new"), fileWriteProtected);
}

TEST(Ext, AJournalThatWaitsIsSeenThroughAndReplayedByTheFirstChange) {
  SKIP_WITHOUT_LOOP_DEVICES();
  for (const std::string& make : {"mkfs.ext3 -q"s, ext4, "mkfs.ext4 -q -b 4096 -O metadata_csum_seed,orphan_file"s}) {
    SCOPED_TRACE(make);
    const Volume running(make + " -J size=16", 48 << 20, 512);
    Volume crashed(48 << 20);
    FileTree tree;
    {
      const MountedFolder mounted("-o loop " + running.path());
      // The volume is copied while still mounted, since unmounting would empty the journal. The
      // sync of "last" just before makes sure that the changes above are at least in the journal
      // by then.
      runTool("cd " + mounted.path() +
              " && for i in $(seq 30); do mkdir d$i && seq $((i * 99)) > d$i/f && sync d$i/f; " +
              "done && rm -r d2 d3 && seq 9999 > last && sync last && cp " + running.path() + " " + crashed.path());
      tree = treeOfFolder(mounted.path());
    }
    debugfs(crashed, "zap_block -f / 0");  // whatever has reached its home by now, this is only in the journal
    TestDisk disk(crashed);
    {
      MountedVolume files(disk.source());
      EXPECT_EQ(differences(tree, files.tree()), "");
      lookAtEverything(files.root());
      // The sum is 0 only if the sync succeeded and nothing was written: looking must not replay
      // the journal.
      EXPECT_EQ(files.sync() + disk.writes, 0u);
      const bool hasChecksums = make.ends_with("orphan_file");
      ASSERT_EQ(files.put("/new", "new") | files.sync(), hasChecksums ? fileWriteProtected : 0);
      if (hasChecksums) continue;
    }
    EXPECT_EQ(extJudges.complaints(crashed), "");
    FileTree changed = tree;
    changed["/new"] = "fnew";
    EXPECT_EQ(differences(changed, treeByKernel(crashed)), "");

    // The replay can be cut off too. Whether none of the writes arrived or all but the last, the
    // next mount must still find the file, at home or in the journal.
    for (std::size_t cut = 0; cut < disk.log().size(); ++cut) {
      disk.undo();
      for (std::size_t i = 0; i < cut; ++i) disk.redo(disk.log()[i]);
      MountedVolume files(crashed);
      ASSERT_EQ("f" + files.get("/last"), tree["/last"]) << "a power cut after write " << cut;
    }
  }
}

// ---- Maps

TEST(Ext, FilesInThousandsOfPiecesGrowAndShrinkInAnyOrder) {
  for (const std::string& make : {ext2, ext4}) {
    SCOPED_TRACE(make);
    Volume volume(make, 32 << 20, 512);
    const TemporaryFolder folder;
    // Blocks that are set aside hold what was there before.
    folder.put("junk", noise(4 << 20));
    // On ext4, blocks 900 to 3000 are set aside unwritten on top of the junk. They must read as
    // zeros until something is written there.
    debugfs(volume,
            "write junk junk\nrm junk\nwrite /dev/null file" + (make == ext4 ? "\nfallocate file 900 3000"s : ""),
            folder);
    std::string expected;
    const auto expectSound = [&] {
      EXPECT_EQ(extJudges.complaints(volume), "");
      const FileTree tree = {{"/file", "f" + expected}, {"/lost+found", "d"}};
      EXPECT_EQ(differences(tree, MountedVolume(volume).tree()), "");
      if (LoopDevice::isPossible()) {
        EXPECT_EQ(differences(tree, treeByKernel(volume)), "");
      }
    };
    {
      MountedVolume files(volume);
      const auto file = files.root().openReadWrite(u"file");
      std::mt19937 random(1);
      // The first thousand pieces go to blocks 4000, 4002, … 5998, the second to 4000, 3996, … 4,
      // so the map grows at its end and then in front. The rest have 1 to 3000 bytes at any offset
      // below 8 MiB, so they hit blocks in part and overwrite each other. The fixed seed makes
      // each run the same.
      for (unsigned i = 0; i < 4000; ++i) {
        // Forwards, then backwards in front of that, then anywhere.
        const std::size_t offset = i < 1000   ? (4000 + 2 * i) << 10
                                   : i < 2000 ? (8000 - 4 * i) << 10
                                              : random() % (8 << 20);
        const std::string piece = noise(i < 2000 ? 1024 : 1 + random() % 3000, i);
        file->seek(offset);
        file->writeAll(piece.data(), piece.size());
        // A gap before the piece is filled with zeros, as it must read in the file.
        expected.resize(std::max(expected.size(), offset + piece.size()));
        expected.replace(offset, piece.size(), piece);
      }
      ASSERT_EQ(file->error().code(), 0u);
    }
    expectSound();
    // 1'200'000 and 40'000 are larger than the size before; there the file must grow by zeros and
    // not show what was cut off. 13 * 1024 - 1 ends inside the thirteenth block, the first that
    // ext2 finds through a map block.
    for (const std::size_t size : {5'000'001, 1'000'000, 1'200'000, 13 * 1024 - 1, 40'000, 0}) {
      ASSERT_EQ(MountedVolume(volume).truncate("/file", size), 0u);
      expected.resize(size);
      expectSound();
    }
  }
}

TEST(Ext, BlocksInTheMiddleOfAFileAreFreedOrWhereThatWouldTakeSpaceZeroed) {
  // Each hole makes one more extent, and the inode holds four.
  for (const auto& [make, freed] : {std::pair(ext2, 4 * 100), std::pair(ext4, 3 * 100)}) {
    Volume volume(make, 4 << 20, 512);
    std::string expected = noise(1000 << 10);
    ASSERT_EQ(MountedVolume(volume).put("/file", expected), 0u);
    const std::uint64_t free = MountedVolume(volume).freeBytes();
    {
      extfs::ExtfsDriver driver({volume, 0, volume.sectors()});
      // On ext2 the ranges cross the borders of map blocks but empty none of them, so just the 400
      // blocks of data become free. On ext4 the first three holes turn one extent into four; the
      // fourth would need a block for the map, so its range is filled with zeros instead.
      for (const std::size_t first : {5, 250, 500, 750}) {
        driver.GetInode(11)->FreeBlockRange(first, 100);
        expected.replace(first << 10, 100 << 10, 100 << 10, '\0');
      }
      driver.Flush();
    }
    EXPECT_EQ(extJudges.complaints(volume), "") << make;
    // Compared inside EXPECT_TRUE, as EXPECT_EQ would print a megabyte on failure.
    EXPECT_TRUE(extJudges.read(volume).at("/file") == "f" + expected) << make;
    EXPECT_EQ(MountedVolume(volume).freeBytes(), free + freed * 1024) << make;
  }
}

TEST(Ext, HolesOfAnySizeTakeNoSpaceAndNoTime) {
  const struct {
    std::string make;
    // ext2 is limited by its map: 12 blocks named in the inode and those behind one, two and three
    // levels of 256 pointers, 16'843'020 in all. In the first revision the size has 31 bits. ext4
    // numbers the blocks of a file with 32 bits.
    std::uint64_t longest;
  } cases[] = {{ext2 + " -O ^large_file,^resize_inode", (12 + 256 + 256 * 256 + 256 * 256 * 256) * 1024ull},
               {ext2 + " -r 0", (1ull << 31) - 1},
               {ext4, ((1ull << 32) - 1) * 1024}};
  for (const auto& each : cases) {
    SCOPED_TRACE(each.make);
    Volume volume(each.make, 4 << 20, 512);
    MountedVolume files(volume);
    const std::uint64_t free = files.freeBytes(), lastBlock = (each.longest - 1) / 1024;
    ASSERT_EQ(files.put("/file", "start") | files.write("/file", each.longest - 3, "end") | files.sync(), 0u);
    EXPECT_EQ(files.write("/file", each.longest, "x"), filePosition);
    EXPECT_EQ(files.truncate("/file", each.longest + 1), filePosition);
    EXPECT_EQ(extJudges.complaints(volume), "");
    {
      const auto file = files.root().openRead(u"file");
      AllocationMapRequest map;
      // Begins at byte 2, so the first block counts only with its other 1022 bytes. The last range
      // ends with the file, which in the first revision is one byte short of a whole block.
      map.range = {2, ~std::uint64_t{0}};
      file->control(map);
      EXPECT_EQ(map.allocated,
                (std::vector<FileRange>{{2, 1022}, {lastBlock * 1024, each.longest - lastBlock * 1024}}));
      FileSectorsRequest sectors;
      // 512 bytes into the block is the second of its two sectors, hence the + 1 below.
      file->seek(lastBlock * 1024 + 512);
      file->control(sectors);
      EXPECT_EQ(sectors.sector, 2 * numberFrom(volume, "bmap file " + std::to_string(lastBlock)) + 1);
      file->seek(1024);
      file->control(sectors);
      EXPECT_EQ(file->error().code(), fileEnd) << "a hole has no sectors";
    }
    // This must free the map blocks on the way to the last block as well, or the free space
    // wouldn't be what it was.
    ASSERT_EQ(files.rm("/file"), 0u);
    EXPECT_EQ(files.freeBytes(), free);
  }
}

TEST(Ext, ADamagedMapLeadsNoChangeIntoTheVolumesOwnStructures) {
  Volume volume(ext2, 1 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).put("/data", noise(20'000)), 0u);
  ASSERT_EQ(MountedVolume(volume).put("/map", noise(20'000)), 0u);
  // Block 1 holds the superblock, block 2 the descriptors.
  debugfs(volume, "sif data block[0] 2\nsif map block[IND] 2\nfreeb 1");
  MountedVolume files(volume);
  // Each of these would change or free one of the volume's own blocks, or take block 1 for new
  // data because it is marked as free. All are refused, and the mark stays on so that the volume
  // gets checked.
  EXPECT_EQ(files.write("/data", 0, "x"), fileCorrupt);
  EXPECT_EQ(files.rm("/data"), fileCorrupt);
  EXPECT_EQ(files.write("/map", 200'000, "x"), fileCorrupt);
  EXPECT_EQ(files.put("/new", "x"), fileCorrupt);
  EXPECT_EQ(files.sync(), 0u);
  EXPECT_TRUE(extJudges.isMarked(volume));
  EXPECT_EQ(MountedVolume(volume).mkdir("/lost+found"), fileExists) << "it can still be read";
}

TEST(Ext, AChangeThatDamageStopsLeavesTheFileWhole) {
  const struct {
    std::string damage;
    std::uint32_t ofTruncating, ofRemoving;
  } cases[] = {
      {"sif file blocks 2", 0, 0},  // too few: no reason to stop
      {"sif file file_acl 900", 0, fileCorrupt},
      {"zap_block -o 28 -l 4 -p 0xFF MAP", fileCorrupt, fileCorrupt},  // the last of its 20 pointers
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.damage);
    Volume volume(ext2, 1 << 20, 512);
    ASSERT_EQ(MountedVolume(volume).put("/file", noise(20 << 10)), 0u);
    std::string damage = each.damage;
    // MAP stands for the block of pointers, which lies behind the first twelve blocks of data. It
    // holds the other 8 of the 20 pointers, so the last one is 7 * 4 = 28 bytes in. Shortening to
    // 15 blocks would have to free what it points to.
    if (const std::size_t map = damage.find("MAP"); map != damage.npos) {
      damage.replace(map, 3, std::to_string(numberFrom(volume, "bmap file 0") + 12));
    }
    debugfs(volume, damage);
    MountedVolume files(volume);
    EXPECT_EQ(files.truncate("/file", 15 << 10), each.ofTruncating);
    EXPECT_EQ(files.rm("/file"), each.ofRemoving);
    EXPECT_EQ(files.sync(), 0u);
    if (each.ofRemoving == 0) {
      EXPECT_EQ(extJudges.complaints(volume), "");
      continue;
    }
    // Takes all free space before it fails. Any block of "/file" that a stopped change had already
    // freed would be overwritten now, and the comparison below would show it.
    EXPECT_EQ(files.put("/new", std::string(1 << 20, 'n')), fileNoSpace);
    const auto file = files.root().openRead(u"file");
    std::string kept(15 << 10, '\0');
    file->readAll(kept.data(), kept.size());
    EXPECT_TRUE(kept == noise(20 << 10).substr(0, kept.size()));
  }
}

TEST(Ext, ADirectoryIsMovedOrRemovedWholeOrNotAtAll) {
  Volume volume(ext2, 1 << 20, 512);
  // With "b" in it, "a" should have 3 links: its name, its "." and the ".." of "b". Starting from
  // 2, taking "b" away would leave 1, fewer than a folder has, so both changes are refused before
  // anything is altered.
  debugfs(volume, "mkdir a\nmkdir a/b\nmkdir c\nsif a links_count 2");
  MountedVolume files(volume);
  const FileTree before = files.tree();
  EXPECT_EQ(files.mv("/a/b", "/c/b"), fileCorrupt);
  EXPECT_EQ(files.rmdir("/a/b"), fileCorrupt);
  EXPECT_EQ(files.sync(), 0u);
  EXPECT_EQ(differences(before, extJudges.read(volume)), "");
  // The count was the only damage. With it put right, the check looks for anything else that the
  // refused changes might have left.
  debugfs(volume, "sif a links_count 3");
  volume.run("e2fsck -fn {}");
}

TEST(Ext, ADirectoryThatRepeatsItsBlocksIsRefused) {
  Volume volume(ext2, 8 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).put("/lost+found/file", ""), 0u);
  // Its twelve blocks are followed by its first one, 256 times.
  const auto first = static_cast<std::uint32_t>(numberFrom(volume, "bmap lost+found 0"));
  // 256 pointers of 4 bytes fill block 5000, which starts at sector 10'000. The size is raised to
  // cover them too, or the repeated blocks would lie beyond the end of the directory.
  volume.setSector(2 * 5000, std::as_bytes(std::span<const std::uint32_t>(std::vector(256, first))));
  debugfs(volume, "sif lost+found block[IND] 5000\nsif lost+found size " + std::to_string((12 + 256) * 1024));
  EXPECT_EQ(MountedVolume(volume).rm("/lost+found/file"), fileCorrupt);
}

// ---- Names and properties

TEST(Ext, WhatCannotBeDoneWithANameSaysWhyAndLeavesNothingBehind) {
  // Inodes 1 to 10 are reserved and 11 is "lost+found". The folder, the file and the link take 12
  // to 14, so "/15" and "/16" get the last two of the 16 and "/17" finds none.
  Volume volume(ext4 + " -N 16", 4 << 20, 512);
  MountedVolume files(volume);
  ASSERT_EQ(files.mkdir("/folder") | files.put("/folder/file", "x") | files.symlink("short", "/link"), 0u);
  // Stays open until the end, which is why removing the file is refused below.
  const auto open = files.root().openRead(u"/folder/file");
  // The calls in braces run from top to bottom, and some depend on those before. A target of 59
  // bytes fits into the inode and one of 60 needs a block, so the link changes its form twice and
  // must give that block back.
  const std::pair<std::uint32_t, std::uint32_t> outcomes[] = {
      {files.put("/" + std::string(256, 'n'), ""), fileNameTaken},
      {files.put("/folder", ""), fileNameTaken},
      {files.mkdir("/link"), fileExists},
      {files.mv("/link", "/folder/file"), fileExists},
      {files.ln("/folder", "/again"), fileNameTaken},
      {files.symlink("x", "/folder/file"), fileExists},
      {files.symlink(std::string(1024, 't'), "/long"), fileNameTaken},
      {files.rm("/folder"), fileIsDirectory},
      {files.rm("/folder/file"), fileAccessDenied},
      {files.symlink(std::string(60, 't'), "/link"), 0},
      {files.symlink(std::string(59, 't'), "/link"), 0},
      {files.put("/15", "") | files.put("/16", ""), 0},
      {files.mkdir("/17"), fileNoSpace},
      {files.rm("/16"), 0},
      {files.mkdir("/16"), 0},
  };
  for (const auto& outcome : outcomes) EXPECT_EQ(outcome.first, outcome.second) << &outcome - outcomes;
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_FALSE(extJudges.isMarked(volume));
  EXPECT_EQ(extJudges.complaints(volume), "");
  EXPECT_EQ(extJudges.read(volume).at("/link"), "l" + std::string(59, 't'));
}

TEST(Ext, AnIndexedDirectoryTakesChangesAndNamesThatAreNoTextCanBeOpened) {
  const TemporaryFolder folder;
  for (int i = 0; i < 600; ++i) folder.put("many/" + std::string(240, 'n') + std::to_string(i), "");
  folder.put("latin/\xE4", "latin");
  Volume volume(ext4 + " -d " + folder.path(), 8 << 20, 512);
  volume.run("e2fsck -fyD {}; [ $? -le 1 ]");
  MountedVolume files(volume);
  // The name isn't valid UTF-8, so the file is opened through its entry instead of by name.
  const auto latin = files.root().openDir(u"latin");
  EXPECT_EQ(latin->openReadAt(latin->list().get())->getSize(), 5u);

  ASSERT_EQ(files.rm("/many/" + std::string(240, 'n') + "7") | files.mv("/many", "/latin/moved") | files.sync(), 0u);
  EXPECT_EQ(extJudges.complaints(volume), "");
  for (int i = 0; i < 20; ++i)
    ASSERT_EQ(files.put("/latin/moved/" + std::string(240, 'm') + std::to_string(i), ""), 0u);
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(extJudges.complaints(volume), "");
  // 600 names, less the removed one, and 20 new ones.
  EXPECT_EQ(files.tree("/latin/moved").size(), 619u);
}

TEST(Ext, ADirectoryCountsItsSubdirectoriesAsFarAsItsVolumeCan) {
  Volume older("mkfs.ext3 -q", 4 << 20, 512), newer(ext4 + ",^dir_nlink", 4 << 20, 512);
  // ext3 allows a folder 32000 links. "/a" reaches that number, and "/b" would go beyond it.
  debugfs(older, "sif / links_count 31999");
  EXPECT_EQ(MountedVolume(older).mkdir("/a"), 0u);
  EXPECT_EQ(MountedVolume(older).mkdir("/b"), fileNameTaken);
  // ext4 may go past its 65000 links: the count then becomes 1, which means that it is no longer
  // kept, and the feature dir_nlink is turned on. Removing a folder afterwards must leave the 1 as
  // it is.
  debugfs(newer, "sif / links_count 64999");
  for (const char* name : {"/a", "/b"}) EXPECT_EQ(MountedVolume(newer).mkdir(name), 0u);
  EXPECT_EQ(MountedVolume(newer).rmdir("/a"), 0u);
  EXPECT_THAT(debugfs(newer, "stat /\nfeatures"), testing::AllOf(HasSubstr("Links: 1 "), HasSubstr("dir_nlink")));
}

TEST(Ext, OwnersModesTimesAndDevicesAreAsOthersSeeThem) {
  Volume volume(ext4, 4 << 20, 512);
  MountedVolume files(volume);
  rio_dir& root = files.root();
  root.makeNode(u"small", EntryKind::characterDevice, 0600, 1, 3);
  root.makeNode(u"large", EntryKind::blockDevice, 0660, 259, 70'000);
  root.setOwner(u"large", 100'000, 200'000);
  root.setMode(u"large", 04751);
  EntryTimesRequest times;
  times.name = u"large";
  // In milliseconds. The first lies after 2038, beyond what 32 signed bits of seconds can hold, so
  // it needs the extra bits of the inode. -1500 is second -2 plus 500 milliseconds, which debugfs
  // shows as 23:59:58.
  times.times = {2'300'000'000'999, static_cast<std::uint64_t>(-1500), 1'000'000'000'000};  // 2042, 1969, 2001
  root.control(times);
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(extJudges.complaints(volume), "");
  EXPECT_THAT(volume.run("TZ=UTC debugfs -R 'stat large' {} | tr -s ' '"),
              testing::AllOf(HasSubstr("block special Mode: 04751"), HasSubstr("User: 100000 Group: 200000"),
                             HasSubstr("259:70000"), HasSubstr("Nov 19 08:53:20 2042"),
                             HasSubstr("Dec 31 23:59:58 1969"), HasSubstr("Sep 9 01:46:40 2001")));

  const i_dir::Iter large = root.findByName(u"large"), small = root.findByName(u"small");
  EXPECT_EQ(
      std::tuple(large->type(), large->mode(), large->uid(), large->gid(), large->deviceMajor(), large->deviceMinor()),
      std::tuple(EntryKind::blockDevice, 04751, 100'000, 200'000, 259, 70'000));
  // Here the milliseconds count as well, which the output of debugfs above doesn't show.
  EXPECT_EQ(std::tuple(large->modificationTime(), large->creationTime(), large->accessTime()),
            std::tuple(times.times.modification, times.times.creation, times.times.access));
  EXPECT_EQ(std::tuple(small->deviceMajor(), small->deviceMinor()), std::tuple(1, 3));
}

TEST(Ext, RemovingAFileFreesAllThatOnlyItHad) {
  // Inodes of 128 bytes have no room for attributes, so those of "a" go to a block of their own.
  Volume volume(ext4 + " -I 128", 4 << 20, 512);
  const std::uint64_t free = MountedVolume(volume).freeBytes();
  debugfs(volume, "write /dev/null aside\nfallocate aside 0 99\nsymlink a x\nsymlink b x\nea_set a user.a b");
  const std::string block = volume.run("debugfs -R 'stat a' {} 2>&1 | sed -n 's/File ACL: //p'");
  // block still ends with the line break from sed, which separates the two commands around it. The
  // block of attributes now belongs to both links, so the count at its offset 4 becomes 2.
  // Removing "a" may only lower that count, and removing "b" must free the block.
  debugfs(volume, "sif b blocks 2\nsif b file_acl " + block + "zap_block -o 4 -l 1 -p 2 " + block);
  ASSERT_EQ(extJudges.complaints(volume), "");
  for (const char* name : {"/aside", "/a", "/b"}) {
    ASSERT_EQ(MountedVolume(volume).rm(name), 0u);
    EXPECT_EQ(extJudges.complaints(volume), "") << name;
  }
  EXPECT_EQ(MountedVolume(volume).freeBytes(), free);
}

// ---- Backups

using Records = std::vector<std::pair<int, std::string>>;

Records backUp(rio_dir& directory, const char16_t* name, std::uint32_t flags = 0) {
  struct Stream : BackupSink::Stream {
    explicit Stream(std::string& to) : bytes(to) {}
    void write(std::unique_ptr<RawData> data) override {
      bytes.append(reinterpret_cast<const char*>(data->data.get()) + data->offset, data->used);
    }
    std::string& bytes;
  };
  struct Writer : file_backup_writer {
    std::unique_ptr<file_backup_stream> open(std::uint8_t kind) override {
      // The stream refers to a string inside the vector, and the next open may move them all. So a
      // stream must not be written to once another has been opened.
      return std::make_unique<Stream>(records.emplace_back(kind, "").second);
    }
    Records records;
  } writer;
  // Kept in a variable because the request holds only a plain pointer to it.
  const auto identifier = directory.findByName(name)->identifier();
  BackupRequest request;
  request.writer = &writer;
  request.flags = flags;
  request.entry = identifier.get();
  directory.control(request);
  EXPECT_EQ(directory.takeError().code(), 0u);
  return writer.records;
}

/// Numbers as a record holds them.
template <class... Numbers>
std::string packed(Numbers... numbers) {
  // The bytes follow each other without padding, and the type decides how many there are:
  // packed(20) has 4, packed(std::uint16_t{1}, 20) has 6. So a number of another width needs its
  // type spelled out.
  return (std::string(reinterpret_cast<const char*>(&numbers), sizeof numbers) + ...);
}

TEST(Ext, ARemovedFileLeavesTheListOfOrphans) {
  Volume volume(ext4, 8 << 20, 512);
  for (const char* name : {"/12", "/13", "/14"}) ASSERT_EQ(MountedVolume(volume).put(name, "being shortened"), 0u);
  // The superblock names the first orphan, and the dtime of each one names the next: 12, 13, 14.
  // The files are called after their inodes.
  debugfs(volume, "ssv last_orphan 12\nsif <12> dtime @13\nsif <13> dtime @14");
  MountedVolume files(volume);
  ASSERT_EQ(files.get("/12"), "being shortened");
  // First the middle one, so 12 must then lead to 14; then the head, so the superblock must; then
  // the last, which leaves the list empty.
  for (const char* name : {"/13", "/12", "/14"}) ASSERT_EQ(files.rm(name), 0u);
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_THAT(volume.run("dumpe2fs -h"), testing::Not(HasSubstr("First orphan")));
  EXPECT_EQ(extJudges.complaints(volume), "");
}

TEST(Ext, TheTypeOfAnEntryMeansNothingOnAVolumeWithoutTypes) {
  Volume volume(ext2 + " -O ^filetype", 8 << 20, 512);
  // Offset 7 in the folder's first entry is where the type would be, so any value there must be
  // ignored.
  debugfs(volume, "mkdir a\nzap_block -f a -o 7 -l 1 -p 0x55 0");
  EXPECT_EQ(MountedVolume(volume).tree("/a"), FileTree());
}

TEST(Ext, ADirectoryInsideItselfIsAnError) {
  Volume volume(ext2, 8 << 20, 512);
  // "again" leads back to "a", so a walk through the tree that didn't notice would never end.
  debugfs(volume, "mkdir a\nmkdir a/b\nln a a/b/again");
  MountedVolume files(volume);
  EXPECT_THROW(files.tree(), MountedVolume::VolumeError);
}

TEST(Ext, ABackupHoldsAllOfAFile) {
  using u16 = std::uint16_t;
  using u64 = std::uint64_t;
  Volume volume(ext4, 4 << 20, 512);
  const std::string data = noise(600'000), outside(300, 'v');
  // A version of 4 bytes and five entries of 8, each with a kind, its permissions and an id. That
  // makes the 44 bytes expected with the folder's attribute below.
  const std::string accessList =
      packed(2, u16{1}, u16{6}, -1, u16{2}, u16{4}, 1000, u16{4}, u16{4}, -1, u16{16}, u16{4}, -1, u16{32}, u16{0}, -1);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/whole", data) | files.put("/holes", "") | files.write("/holes", 2048, data.substr(0, 1024)) |
                  files.truncate("/holes", 5000) | files.symlink("ü", "/link") | files.mkdir("/folder"),
              0u);
  }
  const TemporaryFolder folder;
  folder.put("list", accessList);
  debugfs(volume,
          "sif whole mtime @1000\nsif whole mtime_extra 0\nsif whole crtime @2000\nsif whole crtime_extra 0\n"
          "sif whole uid 7\nea_set whole user.empty \"\"\nea_set whole trusted.b " +
              outside + "\nea_set -f list folder system.posix_acl_default",
          folder);
  MountedVolume files(volume);
  // The record with owner and mode begins with its own length, 5 * 4 = 20 bytes. An attribute
  // begins with the lengths of its name and value; the name counts with its terminating zero, so
  // "user.empty" has 11. Times that were set in seconds come out in milliseconds.
  const Records whole = {
      {1, packed(0)},
      {6, packed(20, 0, 7, 0, 0644)},
      {7, packed(u16{11}, u64{0}) + "user.empty\0"s + packed(u16{10}, u64{300}) + "trusted.b\0"s + outside},
      {2, packed(1, 0, u64{600'000}, 0) + data},
      {5, packed(u64{1'000'000}, u64{2'000'000})},
      {8, packed(0x80000)}};
  EXPECT_TRUE(backUp(files.root(), u"whole") == whole);
  EXPECT_EQ(backUp(files.root(), u"whole", 4).size(), 5u) << "without its data";
  // Each piece begins with its offset, whose 8 bytes its length includes: 8 + 1024 = 1032. The
  // last piece is an offset alone and gives the size of the file, 5000.
  EXPECT_EQ(backUp(files.root(), u"holes").at(2).second,
            packed(9, 8, u64{1032}, 0, u64{2048}) + data.substr(0, 1024) + packed(9, 8, u64{8}, 0, u64{5000}));
  // The length is 5 * 4 + 3 * 2 = 26 bytes: the target is stored in UTF-16, after its number of
  // characters and before a zero.
  EXPECT_EQ(backUp(files.root(), u"link").at(1).second, packed(26, 5, 0, 0, 0777, u16{1}, u'ü', u16{0}));
  const Records ofFolder = backUp(files.root(), u"folder");
  EXPECT_EQ(ofFolder.at(0).second, packed(16));
  EXPECT_EQ(ofFolder.at(2).second, packed(u16{25}, u64{44}) + "system.posix_acl_default\0"s + accessList);
}

}  // namespace
