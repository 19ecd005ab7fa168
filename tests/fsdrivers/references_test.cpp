// Directories, files and iterators as their callers see them.
#include <gmock/gmock.h>

#include <thread>

#include "fsdrivers/backup_file.h"
#include "fsdrivers/fat_judges.h"
#include "fsdrivers/test_disk.h"
#include "fsdrivers/toy_driver.h"
#include "platform/windows/directory_requests.h"
#include "support/memory_disk.h"

namespace {

using namespace Common::ErrorCode;
using Common::WString;
using Kind = FileSystemDriver::BackupRecordKind;

// Runs path operations against a driver that logs its calls and counts its lookups. The members
// are destroyed in reverse order, so the directory goes before the driver and the driver before
// its disk.
class PosixPaths : public testing::Test {
 protected:
  std::uint32_t code() { return root->error().code(); }

  MemoryDisk disk{8};
  boost::intrusive_ptr<ToyDriver> driver{new ToyDriver({disk, 0, 8})};
  std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
};

TEST_F(PosixPaths, AreResolvedAsText) {
  const auto start = root->openDir(u"da/db");
  const struct {
    const char16_t *name, *path;
    int relation;
  } cases[] = {{u"../x/./y//", u"/da/x/y/", i_dir::unrelated},
               {u"/../../y", u"/y/", i_dir::unrelated},
               {u".", u"/da/db/", i_dir::same},
               {u"../dbc", u"/da/dbc/", i_dir::unrelated},
               {u"..a\\b", u"/da/db/..a\\b/", i_dir::otherIsBelow}};
  // Relations are asked of /da/db, the directory from which the names are resolved. A backslash is
  // an ordinary character here, so "..a\b" is one name below it and no step upwards.
  for (const auto& c : cases) {
    const auto other = start->openDir(c.name);
    EXPECT_EQ(WString(other->path()), c.path);
    EXPECT_EQ(start->relation(other.get()), c.relation);
  }
  const char16_t* path = u"x/y/leaf";
  // The path is taken by reference and moved on to its last component, which the next line checks.
  EXPECT_EQ(WString(start->openParentDir(path)->path()), u"/da/db/x/y/");
  EXPECT_EQ(WString(path), u"leaf");
  EXPECT_EQ(WString(root->selfEntry()->name()), u"/");
}

TEST_F(PosixPaths, ReachTheDriverOrSayWhyNot) {
  EntryTimesRequest times;
  times.name = u"d/f";
  ControlRequest unknown{controlCode("NONE")};
  const std::pair<std::function<void()>, std::uint32_t> cases[] = {
      {[&] { root->removeFile(u""); }, fileIsDirectory},
      {[&] { root->removeFile(u"d/a"); }, 0},
      {[&] { root->removeFile(u"f/a"); }, fileWrongKind},
      {[&] { root->removeDir(u"d/.."); }, fileIsDirectory},
      {[&] { root->removeDir(u"d/db"); }, 0},
      {[&] { root->makeDir(u"/"); }, fileNameTaken},
      {[&] { root->rename(u"d", u"d/d1/d2"); }, fileBadName},
      {[&] { root->rename(u"/", u"x"); }, fileBadName},
      {[&] { root->rename(u"d/d1", u"d1"); }, 0},
      {[&] { root->findByName(u"d/f"); }, fileWrongKind},
      {[&] { root->setAttributes(u"f", 0); }, fileNotSupported},
      {[&] { root->setMode(u"m", 0); }, 0},
      {[&] { root->control(unknown); }, fileNotSupported},
      {[&] { root->control(times); }, 0},
      {[&] { root->findByName(u"without memory"); }, fileNoMemory},
      {[&] { root->openRead(u"refused by the resizer's reader"); }, fileCorrupt},
  };
  // All cases share one directory object, so a 0 after a failure also shows that a success clears
  // the error before it.
  for (const auto& c : cases) {
    c.first();
    EXPECT_EQ(code(), c.second) << &c - cases;
  }
  // The last case leaves an error with two levels: fileCorrupt for the caller, and below it the
  // code from which it arose.
  EXPECT_EQ(root->error().cause().code(), 0x70019u);
  // Just the five cases that expect 0 leave a trace. The refused ones must not get as far as a
  // change.
  EXPECT_EQ(driver->calls, "rm a;rmdir db;mv d1;chmod m;touch f;");
}

TEST_F(PosixPaths, AreRememberedWithinBounds) {
  const auto lookupsFor = [&](const WString& path) {
    const int before = driver->lookups;
    driver->WalkPath(path);
    return driver->lookups - before;
  };
  // One lookup for each component at first, none when the path is known, and one for a new name in
  // a known directory.
  EXPECT_EQ(lookupsFor(u"/da/db/dc"), 3);
  EXPECT_EQ(lookupsFor(u"/da/db/dc"), 0);
  EXPECT_EQ(lookupsFor(u"/da/db/dd"), 1);
  root->removeDir(u"da/db/dd");
  // Removal forgets the directory itself but not its parents, hence a single lookup. The rename
  // below forgets everything under the old name, so all three components are looked up again.
  EXPECT_EQ(lookupsFor(u"/da/db/dd"), 1);
  root->rename(u"da", u"dz");
  EXPECT_EQ(lookupsFor(u"/da/db/dc"), 3);

  // Keeps one directory in use while 300 others pass through the cache. Afterwards the old paths
  // have been dropped, but this one must still lead to the same object, since two objects for one
  // directory could disagree.
  const FileSystemDriver::DirectoryPtr held = driver->WalkPath(u"/dheld");
  for (int i = 0; i < 300; ++i) lookupsFor(Common::fromUtf8("/d" + std::to_string(i)));
  EXPECT_EQ(driver->liveDirectories, 8);
  EXPECT_EQ(lookupsFor(u"/da/db/dc"), 3);
  EXPECT_EQ(driver->WalkPath(u"/dheld"), held);
  root->removeDir(u"dheld");
  EXPECT_EQ(code(), fileIsDirectory);
}

// Serves as the progress callback of its own backups: total notes the bytes so far, and stop asks
// for the end once they reach limit. The default limit is too large to be reached.
class Backups : public PosixPaths, public backup_callback {
 protected:
  void total(std::uint64_t bytes) override { done = bytes; }
  bool stop() override { return done >= limit; }

  std::uint32_t backUp(std::vector<ToyDriver::Record> records) {
    driver->records = std::move(records);
    BackupRequest request;
    request.writer = &backup;
    request.progress = this;
    root->control(request);
    // Cleared so that after a restore the list holds only what the restore delivered.
    driver->records.clear();
    return code();
  }
  std::uint32_t restore(const char16_t* name) {
    RestoreRequest request;
    request.reader = &backup;
    request.name = name;
    root->control(request);
    return code();
  }

  const std::unique_ptr<rio_file> file = Common::MemoryFile::create();
  BackupFile backup{*file};
  std::uint64_t done = 0, limit = ~0ull;
};

TEST_F(Backups, PutEachRunOfRecordsIntoAStreamAndComeBack) {
  // The length is given because the text contains zeros, at which the constructor would otherwise
  // stop.
  const std::string directory("\x10\0\0\0", 4), large = noise(300'000);
  ASSERT_EQ(backUp({{Kind::Attributes, directory},
                    {Kind::RawData, "ab"},
                    {Kind::RawData, ""},
                    {Kind::RawData, "longer than the buffer"},
                    {Kind::FileTimes, "t"},
                    {Kind::RawData, large}}),
            0u);
  // The sum of all records: 4 + 2 + 0 + 22 + 1 + 300,000.
  EXPECT_EQ(done, 300'029u);
  EXPECT_EQ(restore(u"a/b"), fileNotFound);
  EXPECT_EQ(restore(u"dnew"), 0u);
  EXPECT_EQ(driver->calls, "mkdir dnew;");
  // Neighbouring records of raw data come back as one, the empty one without a trace, until a
  // record of another kind ends the run. Long data arrives in pieces of at most 256 KiB, here
  // 262,144 and 37,856 bytes.
  const std::vector<ToyDriver::Record> pieces = {{Kind::Attributes, directory},
                                                 {Kind::RawData, "ablonger than the buffer"},
                                                 {Kind::FileTimes, "t"},
                                                 {Kind::RawData, large.substr(0, 256 << 10)},
                                                 {Kind::RawData, large.substr(256 << 10)}};
  EXPECT_TRUE(driver->records == pieces);
}

TEST_F(Backups, EndWithTheFirstTrouble) {
  EXPECT_EQ(backUp({}), 0u);
  EXPECT_EQ(restore(u"nothing"), fileCorrupt);
  // The first record brings the count to 2, so the backup is cancelled and leaves an incomplete
  // file for the restore below to refuse.
  limit = 2;
  EXPECT_EQ(backUp({{Kind::Attributes, "ab"}, {Kind::RawData, "cd"}}), fileCancelled);
  EXPECT_EQ(restore(u"half of the attributes"), fileCorrupt);
  limit = 100;
  file->readAll(&limit, file->getSize());  // past its end: it takes no more
  // The error of the read above stays with the file, and the backup has to pass it on.
  EXPECT_EQ(backUp({{Kind::RawData, "cd"}}), fileEnd);
}

class References : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(files.mkdir("/Folder") | files.put("/Folder/File", noise(100)), 0u); }

  Volume volume = makeVolume("mkfs.fat", 4 << 20);
  TestDisk disk{volume};
  MountedVolume files{disk.source()};
  rio_dir& root = files.root();
};

TEST_F(References, ShowTheVolumeAsDriveC) {
  // The drive letter may be in lower case, a slash serves as a backslash, and the dot and space at
  // the end are dropped. The path keeps the caller's spelling, while the entry has the one stored
  // on the volume.
  const auto folder = root.openDir(u"c:/folder. ");
  EXPECT_EQ(WString(folder->path()), u"C:\\folder\\");
  EXPECT_EQ(WString(folder->selfEntry()->name()), u"Folder");
  EXPECT_EQ(root.openDir(u"FOLDER")->relation(folder->openDir(u"x").get()), i_dir::otherIsBelow);
  EXPECT_EQ(root.selfEntry()->type(), EntryKind::fixedRoot);
  EXPECT_FALSE(root.openDir(u"D:\\"));
  EXPECT_EQ(files.mv("Folder", "D:\\Folder"), fileWrongKind);
  EXPECT_EQ(files.rmdir("C:\\"), fileIsDirectory);

  char16_t label[] = u"old";
  folder->label(label, std::size(label));
  // The sum matches only if the label was emptied too, as a character left in it would raise the
  // result.
  EXPECT_EQ(folder->error().code() + label[0], fileNotSupported);
  FirstFilesRequest first;
  first.first = u"File";
  folder->control(first);
  EXPECT_EQ(folder->error().code(), fileNotSupported);

  UnbufferedDirRequest unbuffered;
  folder->control(unbuffered);
  ASSERT_FALSE(folder->hasError()) << "its error is that of the last operation";
  nocache_dir& direct = *unbuffered.directory;
  EXPECT_FALSE(direct.openUnbuffered(u"new", nocache_dir::openExisting));
  // The three ways differ in what they do to a file: the first fails if there is none, this one
  // leaves the 100 bytes alone, and the last cuts them to none.
  EXPECT_EQ(direct.openUnbuffered(u"file", nocache_dir::openOrCreate)->getSize(), 100u);
  EXPECT_EQ(direct.openUnbuffered(u"file", nocache_dir::createOrTruncate)->getSize(), 0u);
}

TEST_F(References, ShareAFileOnlyIfAllAgreeOrAllRead) {
  // The order counts: open compares with writer, and the rows and columns of allowed follow it.
  enum Way { reader, sharedReader, writer, sharedWriter };
  const auto open = [&](int way) -> std::unique_ptr<ri_file> {
    const bool shared = way == sharedReader || way == sharedWriter;
    if (way >= writer) return root.openReadWrite(u"Folder/File", shared);
    return root.openRead(u"Folder/File", shared);
  };
  // A row is the reference held, a column the one tried next. In "++-+" a shared reader admits
  // everything but the writer that doesn't share.
  const std::string allowed[] = {"++--", "++-+", "----", "-+-+"};
  for (int first = reader; first <= sharedWriter; ++first) {
    const auto held = open(first);
    std::string found;
    // Each second reference is closed again at the end of its expression, so the next one competes
    // with held alone.
    for (int second = reader; second <= sharedWriter; ++second) found += open(second) ? '+' : '-';
    EXPECT_EQ(found, allowed[first]) << first;
  }
}

TEST_F(References, OfFilesStopAtTheirFirstError) {
  const auto file = root.openRead(u"Folder/File");
  char bytes[50];
  std::size_t done = 0;
  EXPECT_EQ(file->seekFromEnd(-10), 90u);
  file->read(bytes, sizeof bytes, done);
  EXPECT_EQ(std::string(bytes, done), noise(100).substr(90));

  file->rewind();
  FileTimesRequest times;
  file->control(times);
  file->lockRangeShared(0, 1, false);
  file->read(bytes, sizeof bytes, done);
  // Zero only if nothing was read and the position didn't move. Without the earlier error the read
  // would have filled all 50 bytes.
  EXPECT_EQ(done + file->seek(10), 0u);
  EXPECT_EQ(file->getSize(), 100u);
  EXPECT_EQ(file->takeError().code(), fileWriteProtected);
}

TEST_F(References, OfEntriesLeadToTheirFilesUntilTheListingEnds) {
  const auto folder = root.openDirById(root.list()->identifier().get());
  const i_dir::Iter entry = folder->list();
  EXPECT_EQ(folder->openReadAt(entry.get())->getSize(), 100u);
  EXPECT_EQ(folder->openReadById(entry->identifier().get())->getSize(), 100u);
  EXPECT_EQ(folder->compareIds(entry->identifier().get(), folder->findByName(u"FILE")->identifier().get()), 0);
  EXPECT_FALSE(root.openReadAt(entry.get())) << "it is another directory's";
  DataLocationRequest location;
  location.entry = entry.get();
  root.control(location);
  // The sector is compared on the volume itself, beneath the driver's cache, so the data has to be
  // written back first.
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(std::memcmp(volume.sector(location.sector).data(), noise(100).data(), 100), 0);

  entry->next();
  EXPECT_EQ(entry->error().code(), fileEnd);
  // Past the last entry the iterator can still be asked, and gives these fixed answers instead of
  // failing.
  EXPECT_TRUE(!entry->name() && entry->isHidden() && entry->linkCount() == 1);
  EXPECT_FALSE(folder->openReadAt(entry.get()));
  EXPECT_EQ(folder->error().code(), fileEnd);
  ASSERT_EQ(files.rm("/Folder/File"), 0u);
  EXPECT_EQ(folder->list()->error().code(), fileEnd);
}

TEST_F(References, KeepTheDriverUntilTheLastOneGoes) {
  ASSERT_EQ(files.sync(), 0u);
  // The mounted volume is a temporary and gone after this statement, so the file alone keeps the
  // driver alive. Closing it has to finish the writing and clear the mark.
  auto file = MountedVolume(volume).root().create(u"LATE");
  file->writeAll("late", 4);
  EXPECT_TRUE(fatJudges.isMarked(volume));
  file.reset();
  EXPECT_FALSE(fatJudges.isMarked(volume));
  EXPECT_EQ(volume.run("mtype -i {} ::LATE"), "late");
}

TEST_F(References, ReportAtTheNextWriteBackWhatFailedWhenAFileWasClosed) {
  ASSERT_EQ(files.sync(), 0u);
  auto file = root.openReadWrite(u"Folder/File");
  file->writeAll("new", 3);
  // Pushes the directory's sector out of the cache.
  MemoryDisk otherDisk(20'000);
  const DriverPtr other(new ToyDriver({otherDisk, 0, 20'000}));
  for (std::uint64_t sector = 0; sector < 12'000; sector += 8) other->GetBlocks(sector, 8);
  // Closing the file needs the directory's sector again, and this makes that next read fail. As
  // reset can't return an error, the sync below must report it, and the volume stays marked.
  disk.failingRead = disk.reads + 1;
  file.reset();
  EXPECT_EQ(files.sync(), fileReadFailed);
  EXPECT_TRUE(fatJudges.isMarked(volume));
}

TEST_F(References, OfOneVolumeWorkFromSeveralThreads) {
  std::vector<std::thread> threads;
  for (unsigned number = 0; number < 4; ++number) {
    threads.emplace_back([own = std::make_shared<MountedVolume>(root.openDir(u"Folder")), number] {
      for (unsigned i = 0; i < 200; ++i) {
        // Each thread has ten names of its own, such as 10 to 19 for number 1, and rewrites each
        // 20 times with contents that grow to 9950 bytes. What it reads back can therefore only be
        // its own.
        const std::string name = "file " + std::to_string(number * 10 + i % 10), contents = noise(i * 50, number);
        ASSERT_EQ(own->put(name, contents), 0u);
        ASSERT_EQ(own->get(name), contents);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  ASSERT_EQ(files.sync(), 0u);
  EXPECT_EQ(fatJudges.complaints(volume), "");
}

}  // namespace
