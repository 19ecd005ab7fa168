/*
 * Builds ReFS volumes with RefsFiles, mounts them as MountedVolume and checks what can be read
 * from them. Where transfers must be counted or made to fail, a TestDisk lies between the two.
 * Contents are compared with the tree that addUsualFiles returns, while broken volumes go through
 * errorOfReading, which turns a thrown VolumeError into a code. Pages are handed out from 100 on
 * in the order of the calls, and several tests damage or expect pages by these numbers.
 */
#include <gtest/gtest.h>

#include "fsdrivers/mounted_volume.h"
#include "fsdrivers/refs_files.h"
#include "fsdrivers/test_disk.h"
#include "platform/windows/directory_requests.h"

namespace {

using namespace Common::ErrorCode;
using rare::RefsFiles;

// Gives 0 when the work throws nothing. Only a VolumeError becomes a code; another exception
// leaves the test and fails it.
std::uint32_t errorOf(const std::function<void()>& work) {
  try {
    work();
    return 0;
  } catch (const MountedVolume::VolumeError& error) {
    return error.code;
  }
}

std::uint32_t errorOfReading(Fdisk::SimpleDisk& volume) {
  // The mount happens inside the lambda, so its errors count as well as those met while the tree
  // is read.
  return errorOf([&] { MountedVolume(volume).tree(); });
}

Common::WString labelOf(Fdisk::SimpleDisk& volume) {
  std::array<char16_t, 32> label{};
  MountedVolume(volume).root().label(label.data(), label.size());
  return label.data();
}

void damage(RefsFiles& volume, std::uint64_t page) { volume.addPages(page, std::string(512, 'x')); }

TEST(Refs, EveryNameByteAndLinkIsReadAndNothingIsWritten) {
  for (const std::uint32_t sectorSize : {512, 4096}) {
    RefsFiles volume(sectorSize);
    const FileTree tree = volume.addUsualFiles();
    TestDisk disk(volume);
    MountedVolume files(disk.source());
    EXPECT_EQ(differences(tree, files.tree()), "");
    EXPECT_EQ(files.get("/fOLDER/Ä") + files.get("/Folder/Ａ"), "umlautwide");
    for (const char* missing : {"/0", "/ABC", "/z", "/Folder/empty/a", "/nowhere/a"}) {
      EXPECT_EQ(errorOf([&] { files.get(missing); }), fileNotFound) << missing;
    }
    EXPECT_EQ(errorOf([&] { files.get("/Folder"); }), fileWrongKind);
    for (const std::uint32_t code :
         {files.put("/new", "x"), files.write("/a", 0, "x"), files.truncate("/a", 0), files.rm("/a"),
          files.mv("/a", "/b"), files.mkdir("/b"), files.rmdir("/Folder/empty"), files.ln("/a", "/b")}) {
      EXPECT_EQ(code, fileWriteProtected);
    }
    EXPECT_EQ(files.sync(), 0u);
    // TestDisk counts a write before it decides whether to fail it, so 0 means that none was even
    // tried.
    EXPECT_EQ(disk.writes, 0u);
  }
}

TEST(Refs, EntriesTellTheirPropertiesAndFilesTheirSectors) {
  RefsFiles volume;
  // The first character of the tree's value isn't part of the file, as the size compared below
  // shows.
  const std::string pieces = volume.addUsualFiles().at("/pieces").substr(1);
  MountedVolume files(volume);
  const i_dir::Iter file = files.root().findByName(u"PIECES"), folder = files.root().findByName(u"folder");
  EXPECT_EQ(Common::toUtf8(file->name()), "pieces");
  EXPECT_EQ(std::tuple(file->size(), file->allocatedSize(), file->isHidden(), file->fileId()),
            std::tuple(pieces.size(), 262144, true, 0x3000000000007600));
  EXPECT_EQ(std::tuple(folder->attributes(), folder->fileId()), std::tuple(0x10, 0x3000000000000701));
  for (i_dir::iterator* entry : {file.get(), folder.get()}) {
    // The four times lie 1000 apart, so a mix-up of two of them can't pass.
    const std::uint64_t time = RefsFiles::created;
    EXPECT_EQ(std::tuple(entry->creationTime(), entry->modificationTime(), entry->changeTime(), entry->accessTime()),
              std::tuple(time, time + 1000, time + 2000, time + 3000));
  }

  // Its runs begin at the pages 100, 102, 105, 109 and 114, and have 32 sectors a page.
  const auto opened = files.root().openRead(u"pieces");
  // The answer holds from the place that seek set to the end of the run there. Offset 16384 + 512
  // is one sector into the file's second page, where the run at page 102 begins; that run has two
  // pages, so 64 - 1 = 63 sectors are left.
  for (const auto& [offset, sector, count] :
       {std::array<std::uint64_t, 3>{14 * 16384, 118 * 32, 32}, {16384 + 512, 102 * 32 + 1, 63}, {0, 100 * 32, 32}}) {
    FileSectorsRequest request;
    opened->seek(offset);
    opened->control(request);
    EXPECT_EQ(std::pair(request.sector, request.count), std::pair(sector, count));
  }
  // The same question asked of the directory, with an entry in place of an opened file, gives the
  // start of the first run.
  DataLocationRequest location;
  location.entry = file.get();
  files.root().control(location);
  EXPECT_EQ(location.sector, 100u * 32);
}

TEST(Refs, TheNewestSoundCheckpointCounts) {
  RefsFiles volume;
  volume.addDirectory(RefsFiles::root, {});
  const std::string older = volume.addObjectTable(u"older"), newer = volume.addObjectTable(u"newer"),
                    later = volume.addObjectTable(u"");
  // Pages 10 and 12 both carry 9, page 11 carries 8. The first superblock lists all three, so 12
  // wins as the later of two equals. Once that superblock is damaged, the second offers only 10
  // and 11, and 9 beats 8; once 10 is damaged too, 11 is left. The damage adds up, so the order of
  // the steps matters.
  volume.addCheckpoint(10, 9, newer, newer);
  volume.addCheckpoint(11, 8, older, older);
  volume.addCheckpoint(12, 9, later, later);
  volume.addSuperblock(RefsFiles::superblock, {10, 11, 12});
  volume.addSuperblock(RefsFiles::superblock + 1, {10, 11});
  EXPECT_EQ(labelOf(volume), u"") << "of two as new, the later";
  damage(volume, RefsFiles::superblock);
  EXPECT_EQ(labelOf(volume), u"newer");
  damage(volume, 10);
  EXPECT_EQ(labelOf(volume), u"older");
  damage(volume, 11);
  EXPECT_EQ(errorOfReading(volume), fileCorrupt);
}

TEST(Refs, DamageIsAnErrorNeverAWrongAnswer) {
  static constexpr std::uint64_t root = RefsFiles::root;
  const auto withRun = [](std::size_t place, std::uint64_t value) {
    // Copies place and value, since it runs only after withRun has returned.
    return [=](RefsFiles& volume) {
      RefsFiles::Row run = volume.run(0, "data", false);
      rare::putNumber(run.value, place, value);
      volume.addDirectory(root, {RefsFiles::file(u"a", 4, {RefsFiles::stream(4, 4, {run})})});
    };
  };
  // In the first two cases page 100 is whatever was built first: the data of the file, because
  // v.file runs before addDirectory, and then the page of the directory itself.
  const std::pair<const char*, std::function<void(RefsFiles&)>> cases[] = {
      {"data that fails its checksum",
       [](RefsFiles& v) { v.addDirectory(root, {v.file(u"a", "data")}), damage(v, 100); }},
      {"a page that fails its checksum", [](RefsFiles& v) { v.addDirectory(root, {}), damage(v, 100); }},
      {"a page of another table", [](RefsFiles& v) { v.objects[root] = v.addTable(0x701, {}); }},
      {"a run behind the volume", withRun(16, RefsFiles::superblock)},
      {"a run unlike its key", withRun(8, 2)},
      {"a run without its checksums", withRun(24, 0x08020001)},
      {"a gap in a file",
       [](RefsFiles& v) {
         // 40'000 bytes reach into a third page of 16384, and no run covers the second.
         const RefsFiles::Rows runs = {v.run(0, "a", false), v.run(2, "c", false)};
         v.addDirectory(root, {RefsFiles::file(u"a", 40'000, {RefsFiles::stream(40'000, 40'000, runs)})});
       }},
      {"the root inside itself", [](RefsFiles& v) { v.addDirectory(root, {RefsFiles::subdirectory(u"a", root)}); }},
      {"a tree of 2^30 leaves in 31 pages",
       [](RefsFiles& v) {
         // The reference is the root's own entry, so each round puts a page above the last one
         // that names it twice. A reader that followed every link would come to the same leaf 2^30
         // times.
         std::string& table = v.objects[root] = v.addTable(root, {});
         for (int level = 0; level < 30; ++level) table = v.addTable(root, {{"", table}, {"", table}}, true);
       }},
  };
  for (const auto& [what, build] : cases) {
    RefsFiles volume;
    build(volume);
    volume.finish();
    EXPECT_EQ(errorOfReading(volume), fileCorrupt) << what;
  }
  rare::RefsVolume smallClusters(8), tooLong(128, 576 << 20);
  EXPECT_EQ(errorOfReading(smallClusters), fileCorrupt);
  EXPECT_EQ(errorOfReading(tooLong), fileCorrupt);
}

TEST(Refs, AFailedReadIsAnError) {
  RefsFiles volume;
  volume.addUsualFiles();
  TestDisk counting(volume);
  MountedVolume(counting.source()).tree();
  // The first pass counts the reads of a whole walk; then each of them fails once, on a new
  // TestDisk whose count starts again at 0. An error swallowed anywhere would give 0 here.
  for (std::uint64_t read = 1; read <= counting.reads; ++read) {
    TestDisk disk(volume);
    disk.failingRead = read;
    EXPECT_EQ(errorOf([&] { MountedVolume(disk.source()).tree(); }), fileReadFailed) << read;
  }
}

}  // namespace
