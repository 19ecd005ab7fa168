// Changes of NTFS volumes.
#include <gmock/gmock.h>

#include <fstream>
#include <random>
#include <set>

#include "fsdrivers/ntfs_judges.h"
#include "fsdrivers/test_disk.h"
#include "platform/windows/directory_requests.h"
#include "platform/windows/hive/hive.h"
#include "platform/windows/registry.h"
#include "platform/windows/rewrite_request.h"
#include "platform/windows/unpack_request.h"
#include "resizer/ntfs/layout.h"
#include "resizer/ntfs/restart_page.h"
#include "resizer/ntfs/update_sequence.h"

namespace {

using namespace Common::ErrorCode;
using testing::HasSubstr;

// Each row runs the suite WritingDriver once, with the mkntfs command, the volume's size in bytes
// and the size of a sector. Clusters go from one sector (512) to 128 sectors (65536 / 512). The
// sector size has to agree with the -s option, as in LargeSectors, where both say 4096.
const DriverCase volumes[] = {
    {"SmallClusters", mkntfs + "-c 512", 8 << 20, 512, ntfsJudges},
    {"Usual", mkntfs + "-c 4096", 10 << 20, 512, ntfsJudges},
    {"LargeClusters", mkntfs + "-c 65536", 48 << 20, 512, ntfsJudges},
    {"LargeSectors", mkntfs + "-s 4096", 12 << 20, 4096, ntfsJudges},
};
INSTANTIATE_TEST_SUITE_P(Ntfs, WritingDriver, testing::ValuesIn(volumes), nameOfCase);

// The sync comes first because the judges and the second mount read the volume itself, not what
// files still holds in memory. Then the volume has to be unmarked, without complaints, and show
// the judges the same tree as a fresh mount. A failed sync ends this helper, but not the test that
// called it.
void expectSound(MountedVolume& files, Volume& volume) {
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_FALSE(ntfsJudges.isMarked(volume));
  EXPECT_EQ(ntfsJudges.complaints(volume), "");
  EXPECT_EQ(differences(ntfsJudges.read(volume), MountedVolume(volume).tree()), "");
}

std::uint32_t setSecurity(MountedVolume& files, const char16_t* name, const std::string& descriptor) {
  SetSecurityRequest request;
  request.name = name;
  request.descriptor = std::as_bytes(std::span(descriptor));
  files.root().control(request);
  return files.root().takeError().code();
}

std::uint32_t setShortName(MountedVolume& files, const std::string& name, const std::string& shortName) {
  ShortNameRequest request;
  request.name = Common::fromUtf8(name);
  request.shortName = Common::fromUtf8(shortName);
  files.root().control(request);
  return files.root().takeError().code();
}

// The text in file is a choice of file as ntfsinfo takes it: "-i 0" for a record number, "-F
// /file" for a path.
std::string detailsOf(const Volume& volume, const std::string& file) { return volume.run("ntfsinfo " + file + " {}"); }

/// Leaves every other cluster free, up to the volume's end.
void scatterFreeSpace(MountedVolume& files, std::size_t clusterSize) {
  // The two files grow in turn by one cluster, so their clusters alternate. clusterSize must be
  // that of the volume: with twice as much, the free pieces would be two clusters long.
  const std::string cluster = noise(clusterSize);
  const auto kept = files.root().create(u"kept"), freed = files.root().create(u"freed");
  while (!kept->hasError() && !freed->hasError()) {
    kept->writeAll(cluster.data(), cluster.size());
    freed->writeAll(cluster.data(), cluster.size());
  }
  // The full volume ends the loop with an error at one of the files. If it is at freed, it has to
  // go before the file is cut to nothing, which gives back every other cluster.
  freed->takeError();
  freed->setSize(0);
}

TEST(Ntfs, AFolderOf20000NamesIsFilledAndEmptied) {
  Volume volume(mkntfs, 64 << 20, 512);
  TestDisk disk(volume);
  // The test uses neither the log nor undo or redo, so the writes of 20,000 files need not be
  // kept.
  disk.keepsWrites = false;
  MountedVolume files(disk.source());
  std::vector<std::string> names;
  // Every 97th name, such as 194, gets 240 letters; the others get i % 20, so 45 becomes
  // "45nnnnn". Thus short and long entries are mixed in the index, and the leading number keeps
  // the names distinct.
  for (unsigned i = 0; i < 20'000; ++i)
    names.push_back("/many/" + std::to_string(i) + std::string(i % 97 ? i % 20 : 240, 'n'));
  std::mt19937 random(1);
  std::ranges::shuffle(names, random);
  ASSERT_EQ(files.mkdir("/many"), 0u);
  for (const std::string& name : names) ASSERT_EQ(files.put(name, ""), 0u) << name;
  expectSound(files, volume);
  EXPECT_EQ(files.tree().size(), names.size() + 1);

  std::ranges::shuffle(names, random);
  // The first round removes all but 300 names, the second the rest. A name leaves the list after
  // its removal has succeeded, so the tree must have as many entries as the list, and one more for
  // the folder itself.
  for (const std::size_t left : {300u, 0u}) {
    for (; names.size() > left; names.pop_back()) ASSERT_EQ(files.rm(names.back()), 0u) << names.back();
    expectSound(files, volume);
    EXPECT_EQ(files.tree().size(), left + 1);
  }
  EXPECT_EQ(files.rmdir("/many"), 0u);
  expectSound(files, volume);
}

TEST(Ntfs, FilesAndTheMftGrowInThousandsOfPieces) {
  Volume volume(mkntfs + "-c 1024", 16 << 20, 512);
  TestDisk disk(volume);
  disk.keepsWrites = false;
  MountedVolume files(disk.source());
  scatterFreeSpace(files, 1024);
  const std::string contents = noise(5000 * 1024);
  ASSERT_EQ(files.put("/pieces", contents), 0u);
  expectSound(files, volume);
  EXPECT_TRUE(MountedVolume(volume).get("/pieces") == contents);
  // Counts the lines in which ntfsinfo shows the runs of the file. The contents fill 5000
  // clusters, and no two free clusters were neighbours, so each cluster is a run of its own.
  EXPECT_GE(std::stoul(volume.run("ntfsinfo -v -F /pieces {} | grep -cP '^\\t\\t\\t0x'")), 5000u);

  // 700,000 bytes keep 684 clusters of 1024 bytes; the other 4316 come free, scattered as before.
  // The $MFT has to grow into such pieces for 2000 new records, until its own list of runs
  // outgrows record 0.
  ASSERT_EQ(files.truncate("/pieces", 700'000), 0u);
  for (int i = 0; i < 2000; ++i) ASSERT_EQ(files.put("/" + std::to_string(i), "small"), 0u) << i;
  expectSound(files, volume);
  EXPECT_THAT(detailsOf(volume, "-i 0"), HasSubstr("$ATTRIBUTE_LIST"));
  // Codes joined by | give zero just if each of them is zero, so one comparison covers several
  // calls.
  ASSERT_EQ(files.rm("/pieces") | files.rm("/kept"), 0u);
  expectSound(files, volume);
}

TEST(Ntfs, APowerCutWhileTheMftSpreadsOverRecordsLosesNoOtherFile) {
  Volume volume(mkntfs + "-c 1024", 4 << 20, 512);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/new") | files.put("/file", "contents"), 0u);
    scatterFreeSpace(files, 1024);
  }
  // The log begins here, after the first mount is gone. So undo leads back to the volume with
  // /file and the scattered space, not to an empty one.
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    // Every twentieth round syncs, from i = 0 to i = 440, so the new records reach the disk in 23
    // steps and cuts fall between many states of the $MFT.
    for (int i = 0; i < 450; ++i)
      ASSERT_EQ(files.put("/new/" + std::to_string(i), "") | (i % 20 ? 0 : files.sync()), 0u);
  }
  // Without an attribute list the $MFT would still fit into one record, and the cuts below would
  // prove nothing about its spreading.
  ASSERT_THAT(detailsOf(volume, "-i 0"), HasSubstr("$ATTRIBUTE_LIST"));
  disk.undo();
  // Each round adds the next write of the log and mounts anew, as after a cut right behind that
  // write.
  for (const TestDisk::Write& write : disk.log()) {
    disk.redo(write);
    ASSERT_EQ(MountedVolume(volume).get("/file"), "contents");
  }
}

TEST(Ntfs, APowerCutWhileAnAttributeListChangesLeavesItsFileReadable) {
  Volume volume(mkntfs, 4 << 20, 512);
  const std::string contents = noise(9000);
  // The letters number 0, 60, 120, 180 and 240 in turn. Twenty links have 2400 of them, 4800 bytes
  // in UTF-16, which is more than a record of 1024 bytes holds. So the names spread over further
  // records, and the file needs an attribute list.
  const auto link = [](unsigned i) { return "/links/" + std::to_string(i) + std::string(i % 5 * 60, 'l'); };
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/links") | files.put("/file", contents), 0u);
  }
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    for (unsigned i = 0; i < 20; ++i) ASSERT_EQ(files.ln("/file", link(i)), 0u);
    ASSERT_EQ(files.sync(), 0u);
    // 7 and 20 have no common factor, so i * 7 % 20 reaches each link once, but out of order: 0,
    // 7, 14, 1, 8 and so on.
    for (unsigned i = 0; i < 20; ++i) ASSERT_EQ(files.rm(link(i * 7 % 20)), 0u);
  }
  disk.undo();
  for (const TestDisk::Write& write : disk.log()) {
    disk.redo(write);
    ASSERT_TRUE(MountedVolume(volume).get("/file") == contents);
  }
}

TEST(Ntfs, APowerCutWhileAFileOfSeveralRecordsGrowsOrShrinksLeavesItOldOrNew) {
  Volume volume(mkntfs + "-c 1024", 6 << 20, 512);
  const std::string contents = noise(720 << 10);
  const std::size_t sizes[] = {700 << 10, 720 << 10, 690 << 10};
  {
    MountedVolume files(volume);
    scatterFreeSpace(files, 1024);
    ASSERT_EQ(files.put("/file", contents.substr(0, sizes[0])), 0u);
  }
  ASSERT_THAT(detailsOf(volume, "-F /file"), HasSubstr("$ATTRIBUTE_LIST"));
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    ASSERT_EQ(files.write("/file", sizes[0], contents.substr(sizes[0])), 0u);
    // Brings the grown file to the disk before it is cut, so that the log holds both changes one
    // after the other.
    ASSERT_EQ(files.sync(), 0u);
    ASSERT_EQ(files.truncate("/file", sizes[2]), 0u);
  }
  atEveryCut(disk, [&] {
    const std::string found = MountedVolume(volume).get("/file");
    // Just the three sizes from above pass: 710 KB would be half of a change. The next check adds
    // that the bytes up to that size are the right ones.
    EXPECT_THAT(sizes, testing::Contains(found.size()));
    EXPECT_TRUE(contents.starts_with(found));
  });
}

// Opens the file by its path, so the name has to be found by a search of the index. A listing
// could still show a name that lies out of order and is missed by a search.
bool isThere(MountedVolume& files, const std::string& path) {
  return files.root().openRead(Common::fromUtf8(path).c_str()) != nullptr;
}

TEST(Ntfs, APowerCutWhileAnIndexChangesItsShapeHidesNoOtherName) {
  constexpr unsigned count = 70;
  struct Shape {
    std::size_t length;
    const char* options;
  };
  // Two levels, three, and blocks of two clusters
  for (const Shape& shape : {Shape{20, ""}, {240, ""}, {240, "-c 2048"}}) {
    SCOPED_TRACE(std::to_string(shape.length) + shape.options);
    Volume volume(mkntfs + shape.options, 4 << 20, 512);
    ASSERT_EQ(MountedVolume(volume).mkdir("/folder"), 0u);
    // The numbers fall as i grows, from 200 for i = 0 to 131 for i = 69, and have three digits
    // throughout. So each new name goes in front of the others, and the removals begin at the far
    // end.
    const auto path = [&](unsigned i) { return "/folder/" + std::to_string(200 - i) + std::string(shape.length, 'n'); };
    // Records one change, then looks at each cut for the names from firstKept up to, but not
    // including, endOfKept. The name being changed is left out, since it may be there or not. The
    // mount is a temporary that ends with its statement, so its last writes are in the log before
    // the cuts are played.
    const auto change = [&](unsigned firstKept, unsigned endOfKept, auto work) {
      TestDisk disk(volume);
      EXPECT_EQ(work(MountedVolume(disk.source())), 0u);
      atEveryCut(disk, [&] {
        MountedVolume files(volume);
        for (unsigned i = firstKept; i < endOfKept; ++i) ASSERT_TRUE(isThere(files, path(i))) << i;
      });
    };
    // While name i is put, names 0 to i - 1 have to be found; in the next loop, while i is
    // removed, names i + 1 to 69. Each round builds on the one before, so atEveryCut has to leave
    // the volume with the whole change in place.
    for (unsigned i = 0; i < count; ++i) change(0, i, [&](MountedVolume&& files) { return files.put(path(i), "x"); });
    for (unsigned i = 0; i < count; ++i) change(i + 1, count, [&](MountedVolume&& files) { return files.rm(path(i)); });
  }
}

/// Each block holds seven of these names. Put there in random order, they leave full blocks beside others that soon are
/// empty.
TEST(Ntfs, APowerCutWhileABlockIsEmptiedBesideAFullOneHidesNoOtherName) {
  for (const bool isFull : {false, true}) {
    SCOPED_TRACE(isFull ? "full volume" : "room for new blocks");
    Volume volume(mkntfs, 4 << 20, 512);
    std::vector<std::string> names;
    for (unsigned i = 0; i < 150; ++i) names.push_back("/folder/" + std::to_string(100 + i) + std::string(240, 'n'));
    std::vector<std::string> shuffled = names;
    std::ranges::shuffle(shuffled, std::mt19937(1));
    {
      MountedVolume files(volume);
      ASSERT_EQ(files.mkdir("/folder"), 0u);
      for (const std::string& name : shuffled) ASSERT_EQ(files.put(name, "x"), 0u);
      if (isFull) {
        // As large as the whole volume, so it cannot fit. The refusal is the wanted outcome: it
        // shows that the room for new blocks is used up.
        ASSERT_EQ(files.put("/ballast", noise(4 << 20)), fileNoSpace);
      }
    }
    // More than the seven names of a block, so the check reaches beyond the block that loses a
    // name. Names are removed in their sorted order; the last is number 139, with 140 to 149 still
    // checked.
    constexpr std::size_t neighbours = 10;
    for (std::size_t i = 0; i + neighbours < names.size(); ++i) {
      TestDisk disk(volume);
      ASSERT_EQ(MountedVolume(disk.source()).rm(names[i]), 0u);
      atEveryCut(disk, [&] {
        MountedVolume files(volume);
        for (std::size_t other = i + 1; other <= i + neighbours; ++other) ASSERT_TRUE(isThere(files, names[other]));
      });
    }
  }
}

/// As the index has them.
std::vector<std::string> namesIn(MountedVolume&& files, const char16_t* folder) {
  std::vector<std::string> names;
  const auto opened = files.root().openDir(folder);
  const i_dir::Iter entry = opened->list();
  for (; !entry->hasError(); entry->next()) names.push_back(Common::toUtf8(entry->name()));
  // A listing that was read to its end stops with fileEnd; another code means that the index could
  // not be followed. Some callers drop the names and want just this check.
  EXPECT_EQ(entry->error().code(), fileEnd);
  return names;
}

TEST(Ntfs, APowerCutWhileAFullVolumeUsesABlockAgainHidesNoOtherName) {
  std::mt19937 random(2034);  // a root that outgrows its record gets the block that has just been emptied
  std::vector<std::string> names;
  for (unsigned i = 0; i < 65; ++i) {
    // Two of three names, on average, get 221 to 240 letters, the others at most 59.
    names.push_back("/folder/" + std::to_string(100 + i) +
                    std::string(random() % 3 ? 240 - random() % 20 : random() % 60, 'n'));
  }
  std::ranges::shuffle(names, random);
  Volume volume(mkntfs, 4 << 20, 512);
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/folder"), 0u);
    for (const std::string& name : names) ASSERT_EQ(files.put(name, ""), 0u);
    ASSERT_EQ(files.put("/ballast", noise(4 << 20)), fileNoSpace);
  }
  std::ranges::shuffle(names, random);
  while (!names.empty()) {
    const std::string removed = names.back();
    names.pop_back();
    TestDisk disk(volume);
    // On a full volume a removal may be refused for lack of room, so both outcomes pass. The name
    // has already left the list, so the cuts ask for the others in either case.
    ASSERT_THAT(MountedVolume(disk.source()).rm(removed), testing::AnyOf(0u, fileNoSpace));
    atEveryCut(disk, [&] {
      MountedVolume files(volume);
      for (const std::string& name : names) ASSERT_TRUE(isThere(files, name)) << name;
      namesIn(MountedVolume(volume), u"folder");
      // What follows needs one name to remove and at least one more to look for.
      if (names.size() < 2) return;
      // Another mount goes on from the state that the cut left and removes one more name. The rest
      // must outlive that as well. The undo at the end brings back the state of the cut, from
      // which atEveryCut continues.
      TestDisk later(volume);
      EXPECT_THAT(MountedVolume(later.source()).rm(names.front()), testing::AnyOf(0u, fileNoSpace));
      MountedVolume rest(volume);
      for (std::size_t i = 1; i < names.size(); ++i) ASSERT_TRUE(isThere(rest, names[i])) << names[i];
      later.undo();
    });
  }
}

/// Nor do the changes of the next mount, which finds some names in two blocks.
TEST(Ntfs, APowerCutAmongManyChangesOfAnIndexHidesNoOtherName) {
  for (const unsigned seed : {1u, 9u}) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::vector<std::string> names;
    for (unsigned i = 100; i < 250; ++i) {
      names.push_back("/folder/" + std::to_string(i) + std::string(random() % 4 ? 240 : random() % 50, 'n'));
    }
    std::ranges::shuffle(names, random);
    constexpr std::size_t kept = 50;
    // Turns a name over: it is removed if it is there, and put if rm reports an error. The choice
    // falls on indexes from 50 on, so the kept names are never touched. The generator is shared,
    // so later calls make other choices, yet a seed gives the same run again.
    const auto changeOthers = [&](MountedVolume&& files, int count) {
      for (; count > 0; --count) {
        const std::string& name = names[kept + random() % (names.size() - kept)];
        if (files.rm(name)) files.put(name, "");
      }
    };
    const auto expectKept = [&](MountedVolume&& files) {
      for (std::size_t i = 0; i < kept; ++i) ASSERT_TRUE(isThere(files, names[i])) << names[i].substr(8, 3);
    };
    Volume volume(mkntfs, 4 << 20, 512);
    {
      MountedVolume files(volume);
      ASSERT_EQ(files.mkdir("/folder"), 0u);
      // Puts the first 100 shuffled names: the 50 to be kept and half of the others. So
      // changeOthers finds names to remove as well as names to add.
      for (std::size_t i = 0; i < 2 * kept; ++i) ASSERT_EQ(files.put(names[i], ""), 0u);
    }
    TestDisk disk(volume);
    changeOthers(MountedVolume(disk.source()), 60);
    atEveryCut(disk, [&] {
      expectKept(MountedVolume(volume));
      namesIn(MountedVolume(volume), u"folder");
      TestDisk later(volume);
      changeOthers(MountedVolume(later.source()), 20);
      expectKept(MountedVolume(volume));
      const std::vector<std::string> listed = namesIn(MountedVolume(volume), u"folder");
      // With less_equal, two equal neighbours count as unsorted too. So a name that is listed
      // twice in a row fails here, as does one out of order.
      ASSERT_TRUE(std::ranges::is_sorted(listed, std::ranges::less_equal())) << "one out of order soon hides others";
      later.undo();
    });
  }
}

TEST(Ntfs, AFailedWriteWhileAnIndexChangesHidesNoNameFromTheNextChanges) {
  Volume volume(mkntfs, 4 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).mkdir("/folder"), 0u);
  // i * 37 % 100 gives 0, 37, 74, 11 and so on, without a repetition below i = 100. So new names
  // fall between those already there.
  const auto path = [](unsigned i) { return "/folder/" + std::to_string(100 + i * 37 % 100) + std::string(240, 'n'); };
  unsigned failures = 0;
  for (unsigned i = 0; i < 70; ++i) {
    bool hasFailed = true;
    // The first try lets the first write fail, the next try the second, and so on. When number
    // exceeds the writes that are made, put succeeds and the loop ends.
    for (std::uint64_t number = 1; hasFailed; ++number) {
      SCOPED_TRACE(std::to_string(i) + ", write " + std::to_string(number));
      TestDisk disk(volume);
      {
        MountedVolume files(disk.source());
        // This takes the writes that come with the first change of a mount, so that the failing
        // write is counted from the put on.
        ASSERT_EQ(files.mkdir("/first"), 0u);
        disk.failingWrite = disk.writes + number;
        hasFailed = files.put(path(i), "") != 0;
        disk.failingWrite = 0;
        // After a failure the same mount carries on and removes the names with an even index. A
        // fresh mount must then still find those with an odd one.
        for (unsigned other = 0; hasFailed && other < i; other += 2) EXPECT_EQ(files.rm(path(other)), 0u);
      }
      failures += hasFailed;
      MountedVolume files(volume);
      for (unsigned other = 1; other < i; other += 2) ASSERT_TRUE(isThere(files, path(other))) << other;
      disk.undo();
    }
    // Each try was undone, so the name is now put for good and the next round starts with it.
    ASSERT_EQ(MountedVolume(volume).put(path(i), ""), 0u);
  }
  EXPECT_GT(failures, 0u);
}

TEST(Ntfs, APowerCutWhileAShortNameChangesOrGoesHidesNoOtherName) {
  constexpr unsigned count = 15;
  std::mt19937 random(12);  // two blocks give names to each other
  std::vector<std::pair<std::string, std::string>> names;
  for (unsigned i = 0; i < count; ++i) {
    // i * 7 % 15 differs for each i, so the short names are distinct but in another order than the
    // long ones: 101 goes with "107~1". The two entries of a file can therefore lie far apart.
    names.emplace_back(std::to_string(100 + i) + std::string(random() % 3 ? 240 : 1, 'n'),
                       std::to_string(100 + i * 7 % count) + "~1");
  }
  std::ranges::shuffle(names, random);
  Volume volume(mkntfs, 4 << 20, 512);
  for (MountedVolume files(volume); const auto& [name, shortName] : names) {
    ASSERT_EQ(files.put("/" + name, "") | setShortName(files, name, shortName), 0u);
  }
  const auto change = [&](const std::string& changed, auto work) {
    TestDisk disk(volume);
    ASSERT_EQ(work(MountedVolume(disk.source())), 0u);
    atEveryCut(disk, [&] {
      MountedVolume files(volume);
      for (const auto& [name, shortName] : names) {
        ASSERT_TRUE(isThere(files, "/" + name)) << name;
        // At a cut the changed file may have its old short name, the new one or none, so it is not
        // asked for; its long name must be there. A file being removed has already left the list.
        ASSERT_TRUE(name == changed || isThere(files, "/" + shortName)) << shortName;
      }
    });
  };
  for (auto& each : names) {
    // The digits behind the tilde come from the long name, as in "412~107", so no two files get
    // the same short name whatever random yields.
    const std::string fresh = std::to_string(random() % 900) + "~" + each.first.substr(0, 3);
    change(each.first, [&](MountedVolume&& files) { return setShortName(files, each.first, fresh); });
    each.second = fresh;
  }
  while (!names.empty()) {
    const std::string removed = names.back().first;
    names.pop_back();
    change(removed, [&](MountedVolume&& files) { return files.rm("/" + removed); });
  }
}

TEST(Ntfs, APowerCutWhileANameMovesFromARecordToABlockLeavesItInOne) {
  Volume volume(mkntfs, 4 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).mkdir("/small"), 0u);
  ASSERT_EQ(MountedVolume(volume).put("/small/moved", "x"), 0u);
  TestDisk disk(volume);
  ASSERT_EQ(MountedVolume(disk.source()).mv("/small/moved", "/moved"), 0u);
  atEveryCut(disk, [&] {
    MountedVolume files(volume);
    // Both names at once are accepted, since two folders are not written in one moment. A cut that
    // leaves neither is not.
    EXPECT_TRUE(isThere(files, "/small/moved") || isThere(files, "/moved"));
  });
}

bool isMirrorRefused(const Volume& volume) {
  // The option -f lets ntfsls go on with a marked volume, and 2>&1 adds its messages to the output
  // that is searched.
  return outputOf("ntfsls -f " + volume.path() + " 2>&1").find("$MFTMirr does not") != std::string::npos;
}

/// The two lie apart, so no order of writes keeps them equal at every moment.
TEST(Ntfs, AMirrorThatAPowerCutLeftDifferentIsMendedByTheNextChange) {
  Volume volume(mkntfs, 4 << 20, 512);
  TestDisk disk(volume);
  ASSERT_EQ(MountedVolume(disk.source()).put("/file", "x"), 0u);
  unsigned refusals = 0;
  atEveryCut(disk, [&] {
    if (!isMirrorRefused(volume)) return;
    ++refusals;
    // A volume whose two copies differ has to carry the mark, which tells the next mount that a
    // change was not finished.
    EXPECT_TRUE(ntfsJudges.isMarked(volume));
    TestDisk later(volume);
    EXPECT_EQ(MountedVolume(later.source()).put("/later", "x"), 0u);
    EXPECT_FALSE(isMirrorRefused(volume));
    later.undo();
  });
  // Without a single refusal the checks above would never have run.
  EXPECT_GT(refusals, 0u);
}

TEST(Ntfs, AWriteBackThatFailsWhileTheMftGrowsLeavesTheMirrorEqual) {
  Volume volume(mkntfs, 4 << 20, 512);
  const auto growMft = [](TestDisk& disk) {
    MountedVolume files(disk.source());
    std::uint32_t code = 0;
    for (int i = 0; i < 60 && code == 0; ++i) code = files.put("/file " + std::to_string(i), "x");
    return code ? code : files.sync();
  };
  // A run without failures collects the sectors at which writes start. Each of them then gets its
  // own run in which it is bad. Every run is undone, so all begin with the same volume.
  TestDisk counting(volume);
  ASSERT_EQ(growMft(counting), 0u);
  std::set<std::uint64_t> sectors;
  for (const TestDisk::Write& write : counting.log()) sectors.insert(write.sector);
  counting.undo();
  unsigned failures = 0;
  for (const std::uint64_t sector : sectors) {
    SCOPED_TRACE(sector);
    TestDisk disk(volume);
    disk.badSector = sector;
    if (growMft(disk) != 0) {  // one in the mirror itself ends no change
      ++failures;
      EXPECT_FALSE(isMirrorRefused(volume));
    }
    disk.undo();
  }
  EXPECT_EQ(failures, sectors.size() - 1);
}

TEST(Ntfs, AMirrorWithABadSectorEndsNoChange) {
  for (const bool takesWrites : {true, false}) {
    SCOPED_TRACE(takesWrites);
    Volume volume(mkntfs, 4 << 20, 512);
    TestDisk disk(volume);
    const std::vector<std::byte> first = volume.sector(0);
    const auto boot = *Common::ByteView(first).at<resizer::Ntfs::BootSector>(0);
    constexpr std::uint64_t clusterSectors = 8, inMirror = 3;
    // A cluster of 4096 bytes has eight sectors. Records take two each, so sector 3 of the mirror
    // is the second half of its second record.
    disk.unreadableSector = boot.mirrorCluster.value() * clusterSectors + inMirror;
    if (!takesWrites) disk.badSector = disk.unreadableSector;
    EXPECT_EQ(MountedVolume(disk.source()).put("/file", "x"), 0u);
    // A sector that cannot be read but takes writes is written again, and the volume ends
    // unmarked. If it refuses writes too, the mirror stays in doubt and so the mark must stay,
    // though the change itself succeeds.
    EXPECT_EQ(ntfsJudges.isMarked(volume), !takesWrites);
    if (takesWrites) {
      EXPECT_EQ(ntfsJudges.complaints(volume), "");
    }
  }
}

TEST(Ntfs, ACompressedOrSparseFileIsUnpackedWholeOrNotAtAll) {
  SKIP_WITHOUT_NTFS_3G();
  Volume volume(mkntfs, 8 << 20, 512);
  // Text that packs well, noise that does not, and zeros. NTFS compresses in units of 16 clusters,
  // here 64 KB, and the unit from 327,680 to 393,216 is all zeros, so the file has a hole as well.
  const std::string contents = std::string(200'000, 't') + noise(70'000) + std::string(140'000, '\0') + "end";
  {
    const Ntfs3g mount(volume, "compression");
    // 0x800 is the bit for compression and 0x10 that for a folder. Files made in a compressed
    // folder inherit the first, so it is set for "packed" alone and taken back before the others
    // are made.
    mount.setAttribute(".", "system.ntfs_attrib", bytesOfNumber(0x810));
    mount.folder.put("packed", contents);
    mount.setAttribute("packed", "system.ntfs_acl", securityDescriptor(1000));
    mount.setAttribute(".", "system.ntfs_attrib", bytesOfNumber(0x10));
    mount.run("echo small >huge; truncate -s 1G huge");
    std::ofstream sparse(mount.folder / "sparse");
    // The numbers lie 9000 bytes apart, more than two clusters, so at least one unwritten cluster
    // separates them. The many runs and holes no longer fit into one record.
    for (int i = 1; i <= 200; ++i) sparse.seekp(i * 9000) << i << std::flush;
  }
  ASSERT_THAT(detailsOf(volume, "-F /sparse"), HasSubstr("$ATTRIBUTE_LIST"));
  const std::string islands = MountedVolume(volume).get("/sparse");
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    const auto unpack = [&](const char16_t* name) {
      return prepareChangeInPlace(*files.root().openReadWrite(name)).code();
    };
    const std::uint64_t time = files.root().findByName(u"packed")->modificationTime();
    // A compressed file refuses writes until it is unpacked.
    EXPECT_EQ(files.write("/packed", 0, "t"), fileWriteFailed);
    EXPECT_EQ(unpack(u"packed") | unpack(u"sparse"), 0u);
    EXPECT_EQ(files.root().findByName(u"packed")->modificationTime(), time);
    EXPECT_EQ(files.root().findByName(u"packed")->attributes() & 0x800, 0u);
    // These writes put the bytes that are there already: "t" begins the text, and "1" is the first
    // number at 9000. So the comparison at each cut holds before and after them.
    EXPECT_EQ(files.write("/packed", 0, "t") | files.write("/sparse", 9000, "1"), 0u);
    // 1 GB cannot be unpacked on a volume of 8 MB. The refusal must leave the file with its old
    // size.
    EXPECT_EQ(unpack(u"huge"), fileNoSpace);
    EXPECT_EQ(files.root().openRead(u"huge")->getSize(), 1u << 30);
  }
  atEveryCut(disk, [&] {
    MountedVolume files(volume);
    EXPECT_TRUE(files.get("/packed") == contents && files.get("/sparse") == islands);
  });
  EXPECT_EQ(ntfsJudges.complaints(volume), "");
  const Ntfs3g mount(volume);
  EXPECT_TRUE(mount.folder.contents("packed") == contents && mount.folder.contents("sparse") == islands);
  EXPECT_EQ(mount.attribute("packed", "system.ntfs_acl"), securityDescriptor(1000));
}

TEST(Ntfs, AFileOfSeveralRecordsIsRewrittenAtOnceAlsoWhereThereIsLittleRoom) {
  for (const std::size_t room : {1'000, 3'000, 400'000}) {
    SCOPED_TRACE(room);
    Volume volume(mkntfs + "-c 512", 4 << 20, 512);
    std::string old = noise(400 * 512), changed = old;
    for (const std::size_t place : {0, 5'000, 100'000, 204'000}) changed.replace(place, 4, "new!");
    {
      MountedVolume files(volume);
      const auto spread = files.root().create(u"spread"), between = files.root().create(u"between");
      // Writes one cluster to each file in turn, which leaves "spread" in 400 pieces.
      for (std::size_t place = 0; place < old.size(); place += 512) {
        spread->writeAll(&old[place], 512);
        between->writeAll(&old[place], 512);
      }
    }
    ASSERT_THAT(detailsOf(volume, "-F /spread"), HasSubstr("$ATTRIBUTE_LIST"));
    {
      MountedVolume files(volume);
      // The spare file reserves the room while the ballast takes the rest. Once it is removed,
      // about that many bytes are free.
      ASSERT_EQ(files.put("/spare", noise(room)), 0u);
      ASSERT_EQ(files.put("/ballast", noise(4 << 20)), fileNoSpace);
      ASSERT_EQ(files.rm("/spare"), 0u);
    }
    TestDisk disk(volume);
    std::uint32_t outcome = 0;
    {
      MountedVolume files(disk.source());
      RewriteRequest request;
      request.contents = std::as_bytes(std::span(changed));
      const auto file = files.root().openReadWrite(u"spread");
      file->control(request);
      outcome = file->takeError().code();
    }
    EXPECT_EQ(outcome, room > 1'000 ? 0u : fileNoSpace);
    // A refused rewrite must leave the old contents whole. At the cuts below either version
    // passes, but no mixture of the two, which the four changed places from start to end would
    // show.
    EXPECT_TRUE(MountedVolume(volume).get("/spread") == (outcome ? old : changed));
    EXPECT_EQ(ntfsJudges.complaints(volume), "");
    atEveryCut(disk, [&] {
      const std::string found = MountedVolume(volume).get("/spread");
      EXPECT_TRUE(found == old || found == changed);
    });
  }
}

TEST(Ntfs, ACompressedHiveTakesChanges) {
  SKIP_WITHOUT_NTFS_3G();
  Volume volume(mkntfs, 8 << 20, 512);
  {
    const Ntfs3g mount(volume, "compression");
    mount.setAttribute(".", "system.ntfs_attrib", bytesOfNumber(0x810));
    const std::vector<std::byte> hive = Fdisk::Hive::makeEmpty();
    for (const char* name : {"BCD", "BCD.LOG1"}) {
      mount.folder.put(name, std::string(reinterpret_cast<const char*>(hive.data()), hive.size()));
    }
  }
  {
    MountedVolume files(volume);
    // Makes sure that the hive really is compressed, or the test would say nothing.
    ASSERT_NE(files.root().findByName(u"BCD")->attributes() & 0x800, 0u);
    EXPECT_TRUE(Fdisk::openHiveFile(files.root(), u"BCD", false)->createKey(u"Objects"));
  }
  EXPECT_EQ(ntfsJudges.complaints(volume), "");
  EXPECT_EQ(Ntfs3g(volume).run("echo ls | hivexsh BCD"), "Objects\n");
}

TEST(Ntfs, TheNamesOfAFileSpreadOverRecordsAndComeBack) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  const auto link = [](unsigned i) { return "/" + std::to_string(i) + std::string(i % 5 * 60, 'l'); };
  ASSERT_EQ(files.put("/file", noise(500)), 0u);
  for (unsigned i = 0; i < 100; ++i) ASSERT_EQ(files.ln("/file", link(i)), 0u);
  ASSERT_EQ(files.write("/file", 400, noise(9000)), 0u);
  expectSound(files, volume);
  // Looks through another name than the one written to: 400 + 9000 bytes is the new size, which
  // the entry for "5" must show as well.
  EXPECT_EQ(files.root().findByName(u"5")->size(), 9400u);
  for (unsigned i = 0; i < 100; ++i) ASSERT_EQ(files.rm(link(i * 7 % 100)), 0u);
  expectSound(files, volume);
}

/// Of a record on a volume as small as these.
std::uint64_t recordSector(std::uint64_t number) {
  // With sectors of 512 bytes a record of 1024 takes two, so record 26 begins at sector 32 + 26 *
  // 2 = 84.
  constexpr std::uint64_t startOfMft = 32, recordSectors = 2;
  return startOfMft + number * recordSectors;
}

/// Four records share a page of the cache.
TEST(Ntfs, ABadSectorInTheMftCostsOneFileAndEndsNoChangeOfOthers) {
  Volume volume(mkntfs, 4 << 20, 512);
  const FileTree others{{"/0", "f0"}, {"/3", "f3"}, {"/4", "f4"}, {"/5", "f5"}};
  std::vector<std::uint64_t> records;
  {
    MountedVolume files(volume);
    for (const char16_t* name : {u"0", u"1", u"2", u"3", u"4", u"5"}) {
      const std::string text = Common::toUtf8(name);
      ASSERT_EQ(files.put("/" + text, text), 0u);
      // The upper part of a file id holds a sequence number; the cast keeps the number of the
      // record, which is what recordSector needs.
      records.push_back(static_cast<std::uint32_t>(files.root().findByName(name)->fileId()));
    }
    ASSERT_EQ(files.rm("/2"), 0u);
  }
  for (const std::size_t damaged : {1, 2}) {  // in use, and the next one to be taken
    for (const std::uint64_t half : {0, 1}) {
      SCOPED_TRACE(std::to_string(damaged) + ", sector " + std::to_string(half));
      TestDisk disk(volume);
      disk.unreadableSector = recordSector(records[damaged]) + half;
      MountedVolume files(disk.source());
      for (const auto& [path, node] : others) EXPECT_EQ("f" + files.get(path), node);
      // The record of "/2" is free, so when it is the damaged one, the new file has to get
      // another. The other changes concern neighbours of the damaged record.
      EXPECT_EQ(files.put("/new", "x") | files.write("/0", 0, "0") | files.rm("/3") | files.sync(), 0u);
      // This mount reads the volume directly, not through disk, so it does not meet the unreadable
      // sector.
      EXPECT_EQ(MountedVolume(volume).get("/new"), "x");
      EXPECT_EQ(ntfsJudges.complaints(volume), "");
      disk.undo();
    }
  }
}

TEST(Ntfs, AFileChangesThoughOneOfItsNamesLiesInADamagedFolder) {
  Volume volume(mkntfs, 4 << 20, 512);
  std::uint64_t folder = 0;
  {
    MountedVolume files(volume);
    for (const char* name : {"/first", "/damaged", "/last"}) ASSERT_EQ(files.mkdir(name), 0u);
    ASSERT_EQ(files.put("/first/file", "old"), 0u);
    for (const char* name : {"/damaged/file", "/last/file"}) ASSERT_EQ(files.ln("/first/file", name), 0u);
    folder = static_cast<std::uint32_t>(files.root().findByName(u"damaged")->fileId());
  }
  // Zeros over the first sector destroy the record's header, so the folder can no longer be read.
  volume.setSector(recordSector(folder), std::vector<std::byte>(512));

  MountedVolume files(volume);
  EXPECT_EQ(files.write("/first/file", 0, "longer"), 0u);
  // Each folder entry has its own copy of the file's size. The one in "last" must be brought up to
  // date although the one in "damaged" cannot be.
  EXPECT_EQ(files.root().openDir(u"last")->findByName(u"file")->size(), 6u);
}

TEST(Ntfs, ALinkIsRemovedThoughTheListOfLinksIsDamaged) {
  Volume volume(mkntfs, 4 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).symlink("C:\\there", "/link"), 0u);
  constexpr std::uint64_t reparseFile = 26;
  volume.setSector(recordSector(reparseFile), std::vector<std::byte>(512));
  MountedVolume files(volume);
  EXPECT_EQ(files.rmdir("/link"), 0u);
  EXPECT_EQ(files.tree(), FileTree());
}

/// On the index of a folder, the flag only says that its new files are to be encrypted.
TEST(Ntfs, AnEncryptedFolderTakesPlainFiles) {
  Volume volume(mkntfs, 4 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).mkdir("/folder"), 0u);
  const std::uint64_t place =
      recordSector(static_cast<std::uint32_t>(MountedVolume(volume).root().findByName(u"folder")->fileId()));
  std::vector<std::byte> record = volume.sector(place);
  // Byte 20 of a record tells where its first attribute begins, and byte 4 of an attribute begins
  // its length. The low bytes are enough here, as long as the values stay below 256.
  std::size_t attribute = std::to_integer<std::size_t>(record[20]);
  constexpr std::byte indexRoot{0x90}, encrypted{0x40};
  while (record[attribute] != indexRoot) attribute += std::to_integer<std::size_t>(record[attribute + 4]);
  // The flags are a little-endian word at byte 12 of the attribute, so 0x40 in byte 13 sets
  // 0x4000, the bit for encryption.
  record[attribute + 13] = encrypted;
  volume.setSector(place, record);

  MountedVolume files(volume);
  // Sixty names are more than the record holds, so the index of the flagged folder has to move
  // into blocks.
  for (int i = 0; i < 60; ++i) ASSERT_EQ(files.put("/folder/" + std::to_string(i), "x"), 0u);
  expectSound(files, volume);
}

TEST(Ntfs, OnAFullVolumeAFolderTakesAsManyNamesAgainAsWereRemoved) {
  Volume volume(mkntfs, 4 << 20, 512);
  MountedVolume files(volume);
  const auto path = [](int i) { return "/folder/" + std::to_string(100 + i) + std::string(240, 'n'); };
  ASSERT_EQ(files.mkdir("/folder"), 0u);
  for (int i = 0; i < 60; ++i) ASSERT_EQ(files.put(path(i), ""), 0u);
  ASSERT_EQ(files.put("/ballast", noise(4 << 20)), fileNoSpace);
  for (int i = 20; i < 40; ++i) ASSERT_EQ(files.rm(path(i)), 0u);
  // With no free cluster left, the names must fit into the room that the removals gave back within
  // the index.
  for (int i = 20; i < 40; ++i) EXPECT_EQ(files.put(path(i), ""), 0u) << i;
  expectSound(files, volume);
}

TEST(Ntfs, OnAFullVolumeAFailedRenameLosesNoName) {
  Volume volume(mkntfs, 4 << 20, 512);
  MountedVolume files(volume);
  ASSERT_EQ(files.mkdir("/from") | files.mkdir("/to"), 0u);
  for (int i = 0; i < 40; ++i) ASSERT_EQ(files.put("/from/" + std::to_string(i), std::to_string(i)), 0u);
  ASSERT_EQ(files.put("/ballast", noise(4 << 20)), fileNoSpace);
  int refused = 0;
  for (int i = 0; i < 40; ++i) {
    // The new name is 100 letters longer than the old one, so the target folder soon needs blocks
    // that the full volume cannot give.
    const std::string from = "/from/" + std::to_string(i), to = "/to/" + std::string(100, 'n') + std::to_string(i);
    const std::uint32_t code = files.mv(from, to);
    ASSERT_THAT(code, testing::AnyOf(0u, fileNoSpace));
    refused += code != 0;
    EXPECT_EQ(files.get(code ? from : to), std::to_string(i));
  }
  for (const auto* folder : {u"from", u"to"}) {
    for (const auto entry = files.root().openDir(folder)->list(); !entry->hasError(); entry->next()) {
      // A rename that stopped halfway would leave a file with two names, or a count that says so.
      EXPECT_EQ(entry->linkCount(), 1u);
    }
  }
  EXPECT_GT(refused, 0);
  expectSound(files, volume);
}

TEST(Ntfs, VolumesOfWindowsTakeChanges) {
  std::optional<Volume> volume;
  if (!unpackSample("ntfs-windows-large-folder", volume)) GTEST_SKIP() << "no samples";
  MountedVolume files(*volume);
  unsigned count = 0;
  for (const auto& [path, node] : files.tree("/Large Directory")) {
    // Of every three folders the first is removed, the second renamed and the third left alone.
    if (++count % 3 == 0) continue;
    ASSERT_EQ(count % 3 == 1 ? files.rmdir(path) : files.mv(path, path + " moved"), 0u) << path;
  }
  EXPECT_EQ(files.write("/Large.txt", 0, "compressed"), fileWriteFailed);
  ASSERT_EQ(files.put("/Large.txt", noise(70'000)) | files.write("/File.txt", 5, noise(9000)), 0u);
  EXPECT_EQ(setSecurity(files, u"Random.bin", securityDescriptor(1001)), 0u);
  expectSound(files, *volume);
  EXPECT_EQ(files.root().findByName(u"Large.txt")->attributes() & 0x800, 0u) << "it is no longer compressed";
  EXPECT_EQ(MountedVolume(*volume).mkdir("/the log is still clean"), 0u);
}

/// Of version 1.1, with the file system as its one client.
std::string restartPage(std::uint16_t majorVersion, std::uint16_t flags, std::uint64_t lsn) {
  const auto words = [](std::initializer_list<std::uint16_t> values) {
    std::string bytes;
    for (const std::uint16_t value : values) bytes += bytesOfNumber(value, 2);
    return bytes;
  };
  // The signature of 4 bytes, 13 words and 18 zeros make 48 bytes, the place that the word 48
  // names for what follows. The zeros are room for the update sequence: nine words, one number and
  // one word for each of the eight sectors.
  std::string page = "RSTR" + words({30, 9, 0, 0, 0, 0, 4096, 0, 4096, 0, 48, 1, majorVersion}) + std::string(18, '\0');
  // The lsn thus lies at byte 48. With its 8 bytes and 20 words the client's entry begins at 48 +
  // 8 + 40 = 96, with two more numbers of 8 bytes each.
  page += bytesOfNumber(lsn, 8) + words({1, 0xFFFF, 0, flags, 45, 0, 208, 48, 0, 0x20, 0, 0, 0, 0, 48, 64, 0, 0, 0, 0});
  page += bytesOfNumber(0x5000, 8) + bytesOfNumber(0x4000, 8) + words({0xFFFF, 0xFFFF, 0, 0, 0, 0, 8, 0}) +
          wideBytes(u"NTFS");
  page.resize(4096);
  // Has to come last, at full size: it puts the sequence number at the end of each sector and
  // saves the words that were there.
  resizer::Ntfs::PatchRecord(std::as_writable_bytes(std::span(page)));
  return page;
}

TEST(Ntfs, WorkThatWindowsHasLeftRefusesTheFirstChange) {
  // Flag 2 marks a log that was closed properly. Of two pages the one with the higher lsn decides:
  // 0x7000 closed beside 0x6000 open allows changes, while 0x6000 closed beside 0x7000 open
  // refuses them.
  const std::string clean = restartPage(1, 2, 0x6000), open = restartPage(1, 0, 0x6000),
                    newer = restartPage(1, 0, 0x7000);
  const struct {
    const char* what;
    std::string log, hibernation;
    std::optional<ReadOnlyReason> refusal;
  } cases[] = {
      {"dismounted", clean + clean, "", {}},
      {"dismounted after the second page", restartPage(1, 2, 0x7000) + open, "", {}},
      {"woken up", "", "wake", {}},
      {"in use", open + open, "", ReadOnlyReason::notShutDown},
      {"in use again", clean + newer, "", ReadOnlyReason::notShutDown},
      {"version 2", clean + restartPage(2, 2, 0x6000), "", ReadOnlyReason::notShutDown},
      {"no restart page", "RCRD", "", ReadOnlyReason::notShutDown},
      {"hibernated", "", "hibr", ReadOnlyReason::hibernated},
      {"fast start-up", "", "HIBR", ReadOnlyReason::hibernated},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    Volume volume(mkntfs, 8 << 20, 512);
    const TemporaryFolder folder;
    // Filled up with 0xFF to 2 MB. A case without log text gets nothing but 0xFF, which is taken
    // as a log without work left in it.
    folder.put("log", each.log + std::string((2 << 20) - each.log.size(), '\xFF'));
    folder.put("sleep", each.hibernation + noise(5000));
    volume.run("ntfscp {} " + folder / "sleep" + " HIBERFIL.SYS");
    volume.run("ntfscp -i {} " + folder / "log" + " 2");
    MountedVolume files(volume);
    files.root().makeDir(u"new");
    const Common::Error error = files.root().takeError();
    EXPECT_EQ(error.describe(), (each.refusal ? readOnlyError(*each.refusal) : Common::Error()).describe());
    EXPECT_EQ(files.sync(), 0u);
    // A refused change must not have written a single sector, while an accepted one must have
    // written something.
    EXPECT_EQ(volume.writes().empty(), each.refusal.has_value());
    if (each.refusal || each.log.empty()) continue;
    volume.run("ntfscat -i 2 {} >" + folder / "log");
    const std::string log = folder.contents("log");
    // Both restart pages must be rewritten alike, or the older one could still speak for work that
    // is left.
    for (const std::size_t page : {0u, 4096u}) {
      EXPECT_EQ(log.substr(page + 48, 8), bytesOfNumber(0x4000, 8));
      EXPECT_EQ(log.substr(page + 96, 16), std::string(16, '\0'));
    }
  }
}

TEST(Ntfs, AMarkThatWasThereRefusesNothingAndStays) {
  Volume volume(mkntfs, 8 << 20, 512);
  // ntfsfix leaves the volume marked. The driver clears marks of its own after a sync, but this
  // one it has found and must keep.
  volume.run("ntfsfix {}");
  ASSERT_TRUE(ntfsJudges.isMarked(volume));
  EXPECT_EQ(MountedVolume(volume).put("/new", "x"), 0u);
  EXPECT_TRUE(ntfsJudges.isMarked(volume));
}

TEST(Ntfs, AMarkThatAFailedSyncHasLostIsStoredAgain) {
  Volume volume(mkntfs, 4 << 20, 512);
  ASSERT_EQ(MountedVolume(volume).put("/file", "x"), 0u);
  TestDisk disk(volume);
  disk.failingSync = 1;
  MountedVolume files(disk.source());
  EXPECT_EQ(files.rm("/file"), fileWriteProtected);
  // The failed removal left the name in place, so it can be repeated. The sync now succeeds, yet
  // the mark has to stay because an earlier one failed in this mount.
  EXPECT_EQ(files.rm("/file") | files.sync(), 0u);
  EXPECT_TRUE(ntfsJudges.isMarked(volume));
}

TEST(Ntfs, AFileThatIsRemovedWhileOpenStaysUntilItIsClosed) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  const std::uint64_t free = files.freeBytes();
  ASSERT_EQ(files.put("/first", "") | files.rm("/first"), 0u);
  // What one new file costs for good, even after its removal, is growth of the $MFT. It is
  // subtracted below, so that the comparison sees just the clusters of the removed file.
  const std::uint64_t mftGrowth = free - files.freeBytes();
  ASSERT_EQ(files.put("/file", noise(50'000)), 0u);
  auto open = files.root().openRead(u"file");
  ASSERT_EQ(files.rm("/file") | files.sync(), 0u);
  // The file has no name any more but still holds its clusters, so the volume stays marked even
  // after a sync.
  EXPECT_TRUE(ntfsJudges.isMarked(volume));
  std::string contents(50'000, '\0');
  open->readAll(contents.data(), contents.size());
  EXPECT_TRUE(contents == noise(50'000));
  open.reset();
  expectSound(files, volume);
  EXPECT_EQ(files.freeBytes(), free - mftGrowth);

  // Two thirds of the free space: two such files would need four thirds. So "/next" fits just if
  // closing the removed file gives its clusters back at once.
  const std::string large = noise(files.freeBytes() / 3 * 2);
  ASSERT_EQ(files.put("/large", large) | files.sync(), 0u);
  open = files.root().openRead(u"large");
  ASSERT_EQ(files.rm("/large") | files.sync(), 0u);
  open.reset();
  EXPECT_EQ(files.put("/next", large), 0u) << "without a write-back in between";
}

TEST(Ntfs, AListingGoesOnBehindItsEntryWhateverChanges) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/b", "") | files.put("/d", "") | files.put("/e", ""), 0u);
  const auto entry = files.root().list();
  // These sort before "b", where the listing stands, and must not turn up in it. There are enough
  // of them to change the shape of the index under the open listing.
  for (int i = 0; i < 100; ++i) ASSERT_EQ(files.put("/a" + std::to_string(i), ""), 0u);
  // Names are ordered without regard to case, so "C" comes between "b" and "d" and is the next
  // entry.
  ASSERT_EQ(files.put("/C", ""), 0u);
  entry->next();
  EXPECT_EQ(Common::toUtf8(entry->name()), "C");
  ASSERT_EQ(files.rm("/c"), 0u);
  entry->next();
  EXPECT_EQ(entry->error().code(), fileNotFound);
}

TEST(Ntfs, ShortNamesJunctionsAndAttributeBitsAreWhatNtfs3gSees) {
  SKIP_WITHOUT_NTFS_3G();
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  ASSERT_EQ(files.put("/a long name", "1") | files.put("/another name", "2") | files.mkdir("/there"), 0u);
  EXPECT_EQ(setShortName(files, "a long name", "OLD") | setShortName(files, "OLD", "ALONG~1"), 0u);
  EXPECT_EQ(setShortName(files, "another name", "GONE"), 0u);
  // A short name must be unique in its folder whatever its case, so "along~1" collides with
  // "ALONG~1".
  EXPECT_EQ(setShortName(files, "there", "along~1"), fileBadName);
  EXPECT_EQ(Common::toUtf8(files.root().findByName(u"a long name")->shortName()), "ALONG~1");
  EXPECT_EQ(files.rm("/OLD"), fileNotFound);
  // Removal by the short name takes the whole file with it; the tree below has no "another name".
  EXPECT_EQ(files.rm("/GONE"), 0u);
  // 0x4000 and 0x400 stand for encryption and a reparse point, which describe how a file is
  // stored. They must be dropped, so that 0x6 is what remains.
  files.root().setAttributes(u"a long name", 0x4406);
  EXPECT_EQ(files.symlink("C:\\there", "/junction") | files.sync(), 0u);
  EXPECT_EQ(files.tree(), (FileTree{{"/a long name", "f1"}, {"/junction", "lC:\\there"}, {"/there", "d"}}));

  EXPECT_EQ(ntfsJudges.complaints(volume), "");
  const Ntfs3g mount(volume);
  EXPECT_EQ(mount.attribute("a long name", "system.ntfs_dos_name"), "ALONG~1");
  EXPECT_EQ(mount.attribute("a long name", "system.ntfs_attrib"), bytesOfNumber(0x6));
  EXPECT_EQ(mount.run("readlink junction"), mount.folder / "there\n");
}

TEST(Ntfs, EachSecurityDescriptorIsStoredOnce) {
  Volume volume(mkntfs, 8 << 20, 512);
  constexpr std::uint32_t count = 2000;  // more than the first block of $SDS holds
  for (int mount = 0; mount < 2; ++mount) {
    MountedVolume files(volume);
    ASSERT_EQ(files.put("/file", ""), 0u);
    // The first mount stores users 0 to 999, the second 0 to 1999, of which half are known
    // already. With copies there would be 3000 entries instead of 2000; the two added below come
    // with the volume.
    for (std::uint32_t user = 0; user < count / (2 - mount); ++user) {
      const std::string descriptor = securityDescriptor(user);
      ASSERT_EQ(setSecurity(files, u"file", descriptor), 0u);
      GetSecurityRequest stored;
      files.root().findByName(u"file")->control(stored);
      ASSERT_TRUE(std::ranges::equal(stored.descriptor, std::as_bytes(std::span(descriptor)))) << user;
    }
    expectSound(files, volume);
  }
  EXPECT_THAT(volume.run("ntfssecaudit -a {} | tail"), HasSubstr(std::to_string(count + 2) + " valid entries in $SDH"));
}

TEST(Ntfs, TheSectorsOfAFileAreWhereItsBytesLie) {
  Volume volume(mkntfs, 8 << 20, 512);
  MountedVolume files(volume);
  const std::string contents = noise(4096);
  ASSERT_EQ(files.put("/file", contents) | files.truncate("/file", 20'000) | files.sync(), 0u);
  const auto file = files.root().openRead(u"file");
  FileSectorsRequest sectors;
  file->seek(1024);
  file->control(sectors);
  // From byte 1024 to the end of the written 4096 there are 3072 bytes, six sectors of 512.
  EXPECT_EQ(sectors.count, 6u);
  EXPECT_TRUE(std::ranges::equal(volume.sector(sectors.sector), std::as_bytes(std::span(contents)).subspan(1024, 512)));
  file->seek(4096);
  file->control(sectors);
  EXPECT_EQ(file->error().code(), fileEnd) << "nothing was ever written there";
}

}  // namespace
