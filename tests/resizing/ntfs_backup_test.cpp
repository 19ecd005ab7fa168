// What only a caller gets that drives the NTFS processor itself: the single pass, filters and digests.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "fdisk/snapshot_volume.h"
#include "resizer/driver.h"
#include "resizer/framework/filter_callback.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/recognition.h"
#include "resizing/ntfs_volumes.h"
#include "resizing/work_disk.h"

namespace {

using resizer::Bitmap;
using resizer::NTFSProcessor;

/// Once it knows what will be read, it asks for that from the end backwards, and now and then for what isn't ours or
/// was read before: in a real one others save that, but it may be seen until they do.
class Snapshot : public Fdisk::SnapshotVolume {
 public:
  explicit Snapshot(Volume& volume) : volume_(volume) {
    sectorSize_ = volume.sectorSize();
    lastSector_ = volume.lastSector();
  }
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    // Reads are counted once the bitmap has been announced. A sector leaves the waiting set when
    // it is read, so a second read of it counts as stray just as an unannounced one does.
    for (std::uint64_t i = 0; isAnnounced_ && i < count; ++i) strayReads += !waiting.erase(first + i);
    lastRead_ = first;
    return volume_.io(operation, first, buffer, count);
  }
  Common::Error setBitmap(std::uint64_t, std::uint64_t unit, std::uint64_t count, const std::byte* bits) override {
    // A bit stands for a unit of sectors, lowest bit first: with units of 8, sector 19 belongs to
    // unit 2 and so to bit 2 of the first byte. The set holds single sectors, so a read may begin
    // or end within a unit.
    for (std::uint64_t sector = 0; sector < count * unit; ++sector) {
      if (std::to_integer<unsigned>(bits[sector / unit / 8]) >> sector / unit % 8 & 1) waiting.insert(sector);
    }
    isAnnounced_ = true;
    return {};
  }
  Common::Error nextPendingRead(SnapshotVolume*& volume, std::uint64_t& sector) override {
    volume = asks && !waiting.empty() ? this : nullptr;
    if (!volume) return {};
    // Four requests take turns: the highest sector still waiting, the volume's last one, the
    // highest again, and the one where the latest read began. The second and the fourth may be
    // strays, which the reader has to drop without a read, or strayReads would count them.
    const std::uint64_t requests[] = {*waiting.rbegin(), lastSector(), *waiting.rbegin(), lastRead_};
    sector = requests[requests_++ % 4];
    return {};
  }
  Common::Error getOpenedFileIds(std::vector<std::uint64_t>& ids) override {
    ids = opened;
    return {};
  }
  Common::Error control(std::uint32_t) override { return {}; }
  Common::Error getVolumeStat(std::uint64_t&) override { return {}; }
  bool isLocked() const override { return false; }

  bool asks = false;
  std::set<std::uint64_t> waiting;
  std::uint64_t strayReads = 0;  // of what wasn't announced, or was read before
  std::vector<std::uint64_t> opened;

 private:
  Volume& volume_;
  bool isAnnounced_ = false;
  std::uint64_t lastRead_ = 0;
  unsigned requests_ = 0;
};

struct Opened : NTFSProcessor {
  explicit Opened(Fdisk::SimpleDisk& disk) {
    SetPlacement(wholeNtfs(disk));
    ReadSuperblock();
  }
};

// Lets a test give its rule as a lambda. The path reaches it as UTF-8 with a slash in front, such
// as /spare 11.
struct Chooser : FilterCallback {
  explicit Chooser(std::function<FilterDecision(BackupFileInfo&, const std::string& path)> rule)
      : choose(std::move(rule)) {}
  FilterDecision decide(BackupFileInfo& file) override { return choose(file, Common::toUtf8(file.fullPath())); }
  std::function<FilterDecision(BackupFileInfo&, const std::string&)> choose;
};

class NtfsBackup : public testing::Test {
 protected:
  void SetUp() override {
    SKIP_WITHOUT_NTFS_3G();
    volume.put(FilledNtfs::with(4096).volume, 0);
  }

  std::uint64_t clusterOf(const std::string& file) const { return firstClusterOf(volume, file); }

  Volume volume{FilledNtfs::size};
};

TEST_F(NtfsBackup, ASinglePassCountsAsTheFullCheckDoesInAnyOrder) {
  auto checked = wholeNtfs(volume);
  ASSERT_DONE(resizer::CheckPartition(checked));
  for (const bool asks : {false, true}) {
    Snapshot snapshot(volume);
    snapshot.asks = asks;
    auto read = wholeNtfs(volume);
    ASSERT_DONE(resizer::CheckPartitionSnapshot(read, &snapshot));
    EXPECT_EQ(std::tuple(read.processorValues, read.freeBlocks, read.processorFlags),
              std::tuple(checked.processorValues, checked.freeBlocks, 0u));
    // Just the first five 64-bit numbers, 40 bytes, of the type area have to agree.
    constexpr std::size_t clusterCounts = 5 * sizeof(std::uint64_t);
    EXPECT_TRUE(std::equal(read.typeArea.begin(), read.typeArea.begin() + clusterCounts, checked.typeArea.begin()));
    EXPECT_EQ(snapshot.strayReads, 0u);
    EXPECT_TRUE(!asks || snapshot.waiting.empty());
  }

  // A cluster has 8 sectors here. The zeroed first sector of the bitmap declares 512 * 8 = 4,096
  // clusters free, the first 16 MiB, though some of them are in use.
  volume.setSector(8 * clusterOf("$Bitmap"), std::vector<std::byte>(512));
  Snapshot snapshot(volume);
  EXPECT_EQ(resizer::CheckPartitionSnapshot(checked, &snapshot).code(), resizer::ErrorCode::corruptBlockBitmap);
}

TEST_F(NtfsBackup, ASinglePassNotesWhatKeepsTheVolumeFromBeingCopied) {
  Ntfs3g(volume, "rw").run("printf hibr > hiberfil.sys");
  Snapshot snapshot(volume);
  auto read = wholeNtfs(volume), copy = read;
  ASSERT_DONE(resizer::CheckPartitionSnapshot(read, &snapshot));
  EXPECT_EQ(snapshot.strayReads, 0u);
  EXPECT_ENDS_WITH(resizer::CalculateCopy(copy, read, {.type = resizer::FSType::ntfs}),
                   resizer::ErrorCode::unfinishedTransactions);
}

TEST_F(NtfsBackup, AFilterLeavesFilesOutOfACopyOrOfTheVolumeItself) {
  {
    const Ntfs3g mount(volume, "rw");
    // The folders try different rules: none loses its one file and so goes as well, hollow stays
    // though it is emptied, and all keeps what the patterns below would drop. few loses the 71
    // files from 100 to 170 and keeps one.
    mount.run(
        "mkdir -p if/deep/er if/none hollow all/in few; touch if/deep/er/kept if/none/out hollow/out all/in/5 "
        "pagefile.sys; for n in $(seq 100 170); do touch few/$n; done; touch few/kept");
    mount.setAttribute("hollow/out", "system.ntfs_object_id", "0123456789abcdef");
    mount.setAttribute("few/kept", "system.ntfs_object_id", "123456789abcdef0");
  }
  std::string files = ntfsFiles(volume);
  // A text takes out the lines that contain it, so number 1 also stands for number 12 and number
  // 120. The page file is expected to be gone although the rule below doesn't name it.
  for (const char* gone : {"/if/none", "/out", "few/1", "pagefile", "number 1", "number 3", "pieces"})
    files = without(files, gone);
  // The order matters. Folders under /if are answered first, so their fate hangs on what is left
  // in them, while the file /if/none/out falls through to the patterns. What keepAll covers has to
  // stay even though "/all/" is among those.
  Chooser chooser([](BackupFileInfo& file, const std::string& path) {
    if (path.starts_with("/if") && file.type() == EntryKind::directory) return FilterDecision::keepIfNotEmpty;
    if (path == "/hollow") return FilterDecision::keep;
    if (path == "/all") return FilterDecision::keepAll;
    const auto has = [&](const char* part) { return path.find(part) != path.npos; };
    const bool goes =
        has("/out") || has("/all/") || has("few/1") || has("number 1") || has("number 3") || has("pieces");
    return goes ? FilterDecision::leaveOut : FilterDecision::keepAndAsk;
  });
  const auto expectFiltered = [&](Volume& result) {
    const std::string objectIds = result.run("ntfsinfo -v -F '$Extend/$ObjId' {} | grep -c 'Key GUID'");
    EXPECT_EQ(objectIds, "1\n");
    expectSoundNtfs(result, files);
  };

  // The filter is built before the control structures are read, so the check is made for the files
  // that stay. The next test sets a filter after the check, and its copy is refused.
  Opened source(volume);
  source.SetByteOption(1);
  source.BuildFileFilter(chooser, 0, false);
  source.ReadControlStructures(resizer::CheckLevel::Full, nullptr);
  Volume copy(40 * MiB);
  NTFSProcessor destination;
  destination.SetPlacement(wholeNtfs(copy));
  destination.CalculateParameters({.sectorsPerBlock = 128}, &source);
  destination.Resize(source);
  expectFiltered(copy);

  Bitmap filter;
  // The filter has come to the destination with the copy. Taken from there, it is applied to the
  // source volume in place by UpdateBootRecord.
  destination.TakeFileFilter(filter);
  Opened again(volume);
  again.SetFileFilter(filter);
  again.UpdateBootRecord({});
  expectFiltered(volume);
}

TEST_F(NtfsBackup, AFilterThatCantBeAppliedLeavesTheVolumeAsItIs) {
  Opened source(volume);
  source.ReadControlStructures(resizer::CheckLevel::Full, nullptr);
  Bitmap none(1000);
  source.SetFileFilter(none);
  Volume copy(48 * MiB);
  NTFSProcessor destination;
  destination.SetPlacement(wholeNtfs(copy));
  destination.CalculateParameters({}, &source);
  EXPECT_THROW(destination.Resize(source), Common::Error) << "the check was for other files";

  const auto digest = [&] { return volume.run("cksum"); };
  // The first sector of the root's index is wiped. The failure has to come before the first write,
  // which the equal checksums show.
  const std::uint64_t block = 8 * clusterOf("/");
  const std::vector<std::byte> sound = volume.sector(block);
  volume.setSector(block, std::vector<std::byte>(512));
  const std::string before = digest();
  EXPECT_THROW(source.UpdateBootRecord({}), resizer::CorruptIndex);
  EXPECT_EQ(digest(), before);

  volume.setSector(block, sound);
  source.UpdateBootRecord({});
  expectSoundNtfs(volume, ". \n");
}

TEST_F(NtfsBackup, TheCallbackSeesAFileAsItsEntryAndRecordTellAndMayCancel) {
  Ntfs3g(volume, "rw").run("touch -d @1000000000 large; setfattr -n system.ntfs_dos_name -v SPARE~1 'spare 3'");
  std::string seen;
  Chooser chooser([&](BackupFileInfo& file, const std::string& path) {
    // large has nine names with its eight links in many and holds 17 MiB; the 7 is the cookie
    // given to BuildFileFilter.
    if (path == "/large") {
      seen += std::to_string(file.linkCount()) + " " + std::to_string(file.modificationTime()) + " " +
              std::to_string(file.size() / MiB) + " " + std::to_string(file.cookie());
    }
    if (file.shortName()) seen += " " + Common::toUtf8(file.shortName());
    // A file in packed cancels the scan, so large and spare 3 have to be shown before the first of
    // those.
    return path.starts_with("/packed/") ? FilterDecision{5} : FilterDecision::keepAndAsk;
  });
  EXPECT_THROW(Opened(volume).BuildFileFilter(chooser, 7, false), resizer::Canceled);
  EXPECT_THAT(seen, testing::AllOf(testing::HasSubstr("9 1000000000 17 7"), testing::HasSubstr(" SPARE~1")));
}

TEST_F(NtfsBackup, DigestsTellWhichFilesAreAsTheyWere) {
  Bitmap hashed, unchanged, metadata;
  std::vector<std::byte> digests;
  Snapshot snapshot(volume);
  Opened(snapshot).GetIncremetalHash(hashed, digests, unchanged);
  // At first there are no digests to compare with, so nothing counts as unchanged. A digest has 16
  // bytes, and there is one for each set bit.
  EXPECT_EQ(std::pair(digests.size(), unchanged.CountSet()), std::pair(16 * hashed.CountSet(), std::uint64_t{0}));

  Chooser finder([&](BackupFileInfo& file, const std::string& path) {
    // The snapshot will report this file as opened, so it must not count as unchanged though its
    // data stay the same.
    if (path == "/spare 11") snapshot.opened = {file.fileId()};
    return FilterDecision::keep;
  });
  Opened(volume).BuildFileFilter(finder, 0, false);
  // spare 3 gets more data; spare 7 is merely read, which may change its access time but not its
  // contents.
  Ntfs3g(volume, "rw,atime").run("echo more >> 'spare 3'; cksum 'spare 7'");
  Opened later(snapshot);
  later.GetIncremetalHash(hashed, digests, unchanged);
  later.GetMetadataBitmap(metadata);
  const struct {
    std::string file;
    bool isUnchanged, isMetadata;
  } cases[] = {{"spare 3", false, false},
               {"spare 7", true, false},
               {"spare 11", false, false},
               {"$UpCase", false, true},
               {"$LogFile", false, false}};
  for (const auto& each : cases) {
    const std::uint64_t cluster = clusterOf(each.file);
    EXPECT_EQ(std::pair(unchanged.test(cluster), metadata.test(cluster)), std::pair(each.isUnchanged, each.isMetadata))
        << each.file;
  }
  // The bound is the 2,000 clusters of pieces and the 4,352 of large, which were left alone.
  EXPECT_GT(unchanged.CountSet(), 2000 + 17 * MiB / 4096);
}

TEST_F(NtfsBackup, TheBitmapLeavesOutTheLogPageFilesAndOneMoreWithOrWithoutAnEarlierCheck) {
  Ntfs3g(volume, "rw").run("seq 9999 > pagefile.sys");
  auto known = wholeNtfs(volume);
  ASSERT_DONE(resizer::CheckPartition(known));
  std::uint64_t oneMore = 0;
  Chooser finder([&](BackupFileInfo& file, const std::string& path) {
    if (path == "/spare 7") oneMore = file.fileId();
    return FilterDecision::keep;
  });
  Opened(volume).BuildFileFilter(finder, 0, false);
  // The second round passes a null pointer, for a processor that has no earlier check to build on.
  for (const resizer::GenericPartitionInfo* earlier : {&known, decltype(&known){}}) {
    Opened source(volume);
    source.SetByteOption(1);
    source.SetWordOption(oneMore);
    source.ReadControlStructures(resizer::CheckLevel::Full, earlier);
    Bitmap used;
    source.GetBitmap(used);
    EXPECT_TRUE(used.test(clusterOf("spare 3")));
    for (const char* left : {"spare 7", "pagefile.sys", "$LogFile"}) EXPECT_FALSE(used.test(clusterOf(left))) << left;
    resizer::GenericPartitionInfo info;
    source.GetPartitionInfo(info);
    // Files left out of the bitmap still count in these figures, which equal those of the earlier
    // check.
    EXPECT_EQ(std::pair(info.processorValues, info.typeArea), std::pair(known.processorValues, known.typeArea));
  }
}

}  // namespace
