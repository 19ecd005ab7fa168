/*
 * Puts a driver through the same tests once for each DriverCase that was registered. Usually a
 * test fills the volume, puts a TestDisk between it and the driver, and makes changes through a
 * MountedVolume; the disk counts and logs what arrives and can make a chosen read, write or sync
 * fail. Afterwards the volume is judged by the VolumeJudges of the case and by mounting it anew.
 * Mounts stand in blocks of their own where their release must have written back before the volume
 * is judged.
 */
#include "fsdrivers/driver_suite.h"

#include <gmock/gmock.h>

#include <set>

#include "fsdrivers/random_changes.h"
#include "fsdrivers/test_disk.h"
#include "fuzz/damaged_volume.h"

namespace {

using VolumeError = MountedVolume::VolumeError;
constexpr std::uint32_t noSpace = Common::ErrorCode::fileNoSpace;

/// "/kept" is never changed afterwards.
void putFirstFiles(Volume& volume) {
  MountedVolume files(volume);
  // Joined with |, the codes give 0 only if each call gave 0, and a failure keeps none of the
  // others from running. The second argument of noise is a seed, so files don't share their
  // contents and a mix-up shows.
  ASSERT_EQ(files.mkdir("/kept") | files.put("/kept/small", "small") | files.put("/kept/large", noise(70'000)), 0u);
  ASSERT_EQ(files.mkdir("/yard") | files.mkdir("/yard/empty") | files.put("/yard/removed", noise(90'000, 2)) |
                files.put("/yard/rewritten", noise(9000, 3)) | files.put("/yard/cut", noise(30'000, 4)) |
                files.put("/yard/a file to be moved", noise(2000, 5)) | files.sync(),
            0u);
}

/// One of each kind. It ends with the first that fails, as a caller would.
std::uint32_t makeSomeChanges(MountedVolume& files) {
  // Functions rather than calls, so that nothing after a failure runs. Their order matters:
  // "/yard/large" must exist before 3 bytes are written at 151'000, which leaves a gap of 1000
  // bytes behind its 150'000, and "/yard/new" before something is moved there.
  std::vector<std::function<std::uint32_t()>> changes = {
      [&] { return files.rm("/yard/removed"); },
      [&] { return files.put("/yard/large", noise(150'000, 6)); },
      [&] { return files.put("/yard/rewritten", noise(5000, 7)); },
      [&] { return files.sync(); },
      [&] { return files.truncate("/yard/cut", 700); },
      [&] { return files.write("/yard/large", 151'000, "end"); },
      [&] { return files.mkdir("/yard/new"); },
      [&] { return files.mv("/yard/a file to be moved", "/yard/new/moved"); },
      [&] { return files.rmdir("/yard/empty"); },
  };
  for (int i = 0; i < 12; ++i) {
    // i is copied because the function runs after this loop has ended.
    changes.push_back([&, i] { return files.put("/yard/" + std::string(60, 'n') + std::to_string(i), "more"); });
  }
  changes.push_back([&] { return files.sync(); });
  for (const auto& change : changes) {
    if (const std::uint32_t code = change()) return code;
  }
  return 0;
}

/// So many of the numbers from 1 to the count, evenly spread.
std::vector<std::uint64_t> someOf(std::uint64_t count) {
  constexpr std::uint64_t most = 60;
  std::vector<std::uint64_t> numbers;
  // The step is 1 + count / 60, so there are at most 60 numbers, beginning with 1. A count of 150
  // gives a step of 3 and the 50 numbers 1, 4, … 148; below 60 all are taken, and for 0 none.
  for (std::uint64_t number = 1; number <= count; number += 1 + count / most) numbers.push_back(number);
  return numbers;
}

// A marked volume gets checked by its system before use, so the checker may complain about it. One
// without the mark would be used as it is and must have nothing wrong.
void expectSoundOrMarked(const VolumeJudges& judges, const Volume& volume) {
  if (!judges.isMarked(volume)) {
    EXPECT_EQ(judges.complaints(volume), "");
  }
}

void expectSoundWith(const VolumeJudges& judges, Volume& volume, const FileTree& tree) {
  EXPECT_FALSE(judges.isMarked(volume));
  EXPECT_EQ(judges.complaints(volume), "");
  EXPECT_EQ(differences(tree, judges.read(volume)), "") << "as others read it";
  EXPECT_EQ(differences(tree, MountedVolume(volume).tree()), "") << "as we read it";
}

}  // namespace

TEST_P(WritingDriver, ThousandsOfRandomChangesLeaveWhatWasWrittenAndASoundVolume) {
  TestDisk disk(volume);
  disk.keepsWrites = false;
  FileTree tree = MountedVolume(volume).tree();
  RandomChanges changes(judges, "/random", std::min<std::uint64_t>(MountedVolume(volume).freeBytes() / 3, 6 << 20));
  // Each mount starts from what the one before left on the volume, so a mistake that the driver's
  // memory had hidden shows up in the next.
  for (int mount = 0; mount < 3; ++mount) {
    {
      MountedVolume files(disk.source());  // the last release writes back
      for (int step = 0; step < 1000; ++step) ASSERT_EQ(changes.step(files), "");
    }
    ASSERT_EQ(judges.complaints(volume), "") << "after mount " << mount;
  }
  tree.merge(changes.expected());
  expectSoundWith(judges, volume, tree);
}

TEST_P(WritingDriver, AFullVolumeSaysSoStaysSoundAndGivesFreedSpaceAgain) {
  TestDisk disk(volume);
  disk.keepsWrites = false;
  MountedVolume files(disk.source());
  ASSERT_EQ(files.mkdir("/full") | files.put("/full/first", noise(300'000)), 0u);
  const std::string large = noise(files.freeBytes() / 7);
  unsigned count = 0;
  // Large files first, then small ones for what is left. A large file takes a seventh of the free
  // space, so about six fit. count goes on from one size to the next, so no file replaces an
  // earlier one.
  for (const std::size_t size : {large.size(), std::size_t{3000}}) {
    std::uint32_t code = 0;
    while (code == 0) code = files.put("/full/" + std::to_string(++count), std::string_view(large).substr(0, size));
    ASSERT_EQ(code, noSpace);
  }
  EXPECT_LT(files.freeBytes(), 128u << 10);
  EXPECT_EQ(files.put("/full/1", large + large), noSpace);
  for (int i = 0; i < 50; ++i)
    EXPECT_THAT(files.mkdir("/full/folder " + std::to_string(i)), testing::AnyOf(0u, noSpace));
  ASSERT_EQ(files.sync(), 0u);
  expectSoundWith(judges, volume, files.tree());

  ASSERT_EQ(files.rm("/full/first"), 0u);
  EXPECT_EQ(files.put("/full/again", noise(200'000, 2)), 0u) << "without a write-back in between";
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(files.get("/full/again"), noise(200'000, 2));
  expectSoundWith(judges, volume, files.tree());
}

TEST_P(WritingDriver, LookingWritesNothing) {
  putFirstFiles(volume);
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    lookAtEverything(files.root());
    EXPECT_TRUE(files.root().openReadWrite(u"/kept/small"));
    EXPECT_EQ(files.rm("/missing"), judges.errorOfRemovingNothing);
    EXPECT_EQ(files.sync(), 0u);
  }
  EXPECT_EQ(disk.writes, 0u);
}

TEST_P(WritingDriver, AWriteProtectedDiskRefusesTheFirstChangeAndKeepsItsFiles) {
  putFirstFiles(volume);
  TestDisk disk(volume);
  MountedVolume files(disk.source());
  const FileTree before = files.tree();
  // Only after mounting, so the driver learns of it from its first change.
  disk.isWriteProtected = true;
  for (const std::uint32_t code : {files.put("/new", "x"), files.rm("/yard/cut"), files.truncate("/yard/cut", 1),
                                   files.mv("/yard/cut", "/x"), files.mkdir("/folder")}) {
    EXPECT_EQ(code, Common::ErrorCode::fileWriteProtected);
  }
  // Asked of the same mount: a refused change must not live on in the driver's memory either.
  EXPECT_EQ(differences(before, files.tree()), "");

  disk.isWriteProtected = false;
  EXPECT_EQ(makeSomeChanges(files), 0u);
  expectSoundOrMarked(judges, volume);
}

TEST_P(WritingDriver, APowerCutLeavesItSoundOrMarkedAndHarmsNoOtherFile) {
  putFirstFiles(volume);
  const FileTree kept = MountedVolume(volume).tree("/kept");
  TestDisk disk(volume);
  {
    MountedVolume files(disk.source());
    ASSERT_EQ(makeSomeChanges(files), 0u);
  }
  ASSERT_FALSE(judges.isMarked(volume));

  const std::vector<TestDisk::Write>& log = disk.log();
  for (std::size_t last = 0; last < log.size(); ++last) {
    // Between two syncs a disk writes in any order: the last write may also be the only one that arrived.
    for (const std::size_t before : std::set{last, log[last].synced}) {
      SCOPED_TRACE("the first " + std::to_string(before) + " writes and write " + std::to_string(last));
      disk.undo();
      for (std::size_t i = 0; i < before; ++i) disk.redo(log[i]);
      disk.redo(log[last]);
      expectSoundOrMarked(judges, volume);
      MountedVolume files(volume);
      ASSERT_EQ(differences(kept, files.tree("/kept")), "");
      try {
        // The file may be gone, empty or whole. Other bytes would mean that its blocks went to a
        // new file before its removal was stored.
        const std::string revived = files.get("/yard/removed");
        ASSERT_TRUE(revived.empty() || revived == noise(90'000, 2)) << "its space was used too early";
      } catch (const VolumeError&) {
      }
    }
  }
}

TEST_P(WritingDriver, APowerCutLeavesWhatWasBeingMovedUnderOneOfItsNames) {
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/a") | files.mkdir("/b") | files.mkdir("/a/d") | files.put("/a/d/f", "precious") |
                  files.put("/b/before", "") | files.put("/b/after", ""),
              0u);
  }
  TestDisk disk(volume);
  const std::string moved = judges.movesFullDirectories ? "/b/d" : "/a/e";
  {
    MountedVolume files(disk.source());
    ASSERT_EQ(files.rm("/b/before"), 0u);
    ASSERT_EQ(files.mv("/a/d", moved), 0u);
    ASSERT_EQ(files.rm("/b/after"), 0u);
    ASSERT_EQ(files.mv(moved + "/f", "/b/f"), 0u);
    ASSERT_EQ(files.rmdir(moved), 0u);
  }
  disk.undo();
  // Here the writes arrive one by one in their order, and after each the file must be found under
  // one of its three paths.
  for (const TestDisk::Write& write : disk.log()) {
    disk.redo(write);
    MountedVolume files(volume);
    const auto isThere = [&](const std::string& path) {
      return files.root().openRead(Common::fromUtf8(path).c_str()) != nullptr;
    };
    EXPECT_TRUE(isThere("/a/d/f") || isThere(moved + "/f") || isThere("/b/f")) << "after sector " << write.sector;
  }
}

TEST_P(WritingDriver, AFailedSyncLeavesWhatWasBeingMovedUnderOneOfItsNames) {
  {
    MountedVolume files(volume);
    ASSERT_EQ(files.mkdir("/a") | files.mkdir("/b") | files.put("/a/f", "precious"), 0u);
  }
  bool hasFailed = true;
  // Fails the first sync, then the second and so on, until a round has fewer syncs than the
  // number. If the changes take three, the fourth round has no failure and is the last.
  for (std::uint64_t number = 1; hasFailed; ++number) {
    SCOPED_TRACE("sync " + std::to_string(number));
    TestDisk disk(volume);
    disk.failingSync = number;
    {
      MountedVolume files(disk.source());
      const bool isReported = (files.mv("/a/f", "/b/f") | files.sync()) != 0;
      // Read before the release, which may sync again after the codes were already answered.
      hasFailed = disk.syncs >= number;
      EXPECT_EQ(isReported, hasFailed);
    }
    expectSoundOrMarked(judges, volume);
    const FileTree tree = MountedVolume(volume).tree();
    EXPECT_TRUE(tree.contains("/a/f") || tree.contains("/b/f"));
    disk.undo();
  }
}

/// While the mark is stored or taken off, no other change can be lost.
TEST_P(WritingDriver, GoesOnAfterASyncThatWasOnlyForTheMark) {
  ASSERT_EQ(MountedVolume(volume).put("/file", noise(3000)), 0u);
  const auto goOn = [&](MountedVolume& files) {
    EXPECT_EQ(files.write("/file", 0, "second"), 0u);
    EXPECT_TRUE(judges.isMarked(volume));
    EXPECT_EQ(files.sync(), 0u);
    expectSoundOrMarked(judges, volume);
    EXPECT_TRUE(MountedVolume(volume).get("/file").starts_with("second"));
  };
  std::uint64_t sync = 0;
  for (bool isRefused = true; isRefused;) {
    SCOPED_TRACE("sync " + std::to_string(++sync));
    TestDisk disk(volume);
    disk.failingSync = sync;
    {
      MountedVolume files(disk.source());
      isRefused = files.write("/file", 0, "first") == Common::ErrorCode::fileWriteProtected;
      if (isRefused) goOn(files);
    }
    disk.undo();
  }
  // At least one round must have been refused, or goOn was never tried in the loop.
  EXPECT_GT(sync, 1u);

  TestDisk disk(volume);
  // Loses one sync only, the first that finds the volume without its mark; && lets isFirst change
  // only then. The write below syncs while the mark is there and succeeds, so the failure falls on
  // the later sync, which takes the mark off.
  disk.losesSync = [&, isFirst = true]() mutable { return !judges.isMarked(volume) && std::exchange(isFirst, false); };
  MountedVolume files(disk.source());
  EXPECT_EQ(files.write("/file", 0, "first"), 0u);
  EXPECT_EQ(files.sync(), Common::ErrorCode::fileWriteFailed);
  goOn(files);
}

TEST_P(WritingDriver, AFailedReadIsAnErrorNeverOtherContents) {
  putFirstFiles(volume);
  TestDisk counting(volume);
  const FileTree tree = MountedVolume(counting.source()).tree();
  for (const std::uint64_t read : someOf(counting.reads)) {
    TestDisk disk(volume);
    disk.failingRead = read;
    try {
      ASSERT_EQ(differences(tree, MountedVolume(disk.source()).tree()), "") << "read " << read;
    } catch (const VolumeError&) {
    }
  }
}

TEST_P(WritingDriver, AFailureDuringChangesIsReportedAndLeavesItSoundOrMarked) {
  putFirstFiles(volume);
  TestDisk counting(volume);
  {
    MountedVolume files(counting.source());
    ASSERT_EQ(makeSomeChanges(files), 0u);
  }
  const FileTree changed = MountedVolume(volume).tree();
  counting.undo();

  const struct {
    const char* name;
    std::uint64_t TestDisk::*failing;
    std::uint64_t count;
  } faults[] = {{"read ", &TestDisk::failingRead, counting.reads},
                {"write ", &TestDisk::failingWrite, counting.writes},
                {"sync ", &TestDisk::failingSync, counting.syncs}};
  for (const auto& fault : faults) {
    for (const std::uint64_t number : someOf(fault.count)) {
      SCOPED_TRACE(fault.name + std::to_string(number));
      TestDisk disk(volume);
      disk.*fault.failing = number;
      std::uint32_t code = 0;
      try {
        // Mounting itself may throw if an early read fails, and the volume is judged then as well.
        MountedVolume files(disk.source());
        code = makeSomeChanges(files);
      } catch (const VolumeError& error) {
        code = error.code;
      }
      if (code == 0) {
        // A driver may do without what it couldn't read, or find it elsewhere, and write to another place. Where dates
        // change on the way, there can be a sync more or less.
        ASSERT_TRUE(fault.failing != &TestDisk::failingSync || disk.syncs < number) << "it wasn't reported";
        ASSERT_EQ(differences(changed, MountedVolume(volume).tree()), "");
      }
      expectSoundOrMarked(judges, volume);
      // expectSoundOrMarked only records a failure; this ends the test at the first bad number.
      ASSERT_FALSE(HasFailure());
      disk.undo();
    }
  }
}

TEST_P(WritingDriver, DamagedStructuresNeitherCrashNorHangNorLeadOutside) {
  putFirstFiles(volume);
  const SoundVolume sound = soundForDrivers(volume);
  for (unsigned seed = 0; seed < 150; ++seed) {
    // One to thirty pieces of damage: seed 29 gives thirty, seed 30 one again. They are made from
    // the seed alone, so a seed that fails does so again. Nothing is compared, as a crash or a
    // hang shows by itself.
    const std::string damage = noise((1 + seed % 30) * sizeof(Damage), seed);
    DamagedVolume damaged(sound, std::as_bytes(std::span(damage)));
    exerciseDrivers(damaged);
  }
}
