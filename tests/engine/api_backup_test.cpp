// Disks and partitions that are backed up, looked at in their archive, and restored.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "engine/backup_support.h"
#include "engine/emulated_machine.h"
#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/notify.h"
#include "fdisk/format/mbr.h"
#include "resizer/errors.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// These are the engine's ids of the disks in the order in which their images are given to
// Recovery. They go up by 2, which a later test uses to calculate them.
constexpr std::uint64_t firstDisk = 3, secondDisk = 5, thirdDisk = 7;
constexpr std::uint64_t local = 3;

// The image is read from standard input, so the output doesn't contain its path and the results
// for two images can be compared.
std::string sha(const DiskImage& disk) { return outputOf("sha256sum < " + disk.path()); }
// The pointer is converted to the base class before it becomes a number, because the receiver can
// only turn it back into that type. The tests don't delete these builders; one that has its
// builder on the stack switches setOwnsBuilder off first.
std::uint64_t builderFor(Backup& backup) {
  return reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
}

class ApiBackup : public testing::TestWithParam<const char*> {
 protected:
  // Both scripts give data partitions at 2048 and 24576, so the tests can use these sectors for
  // either kind of table. Sector 100 lies before the first partition and gets a pattern by which
  // its restore can be recognized.
  ApiBackup() {
    disk.sfdisk(GetParam());
    const std::uint64_t first = listDataPartitions(disk)[0].first, second = listDataPartitions(disk)[1].first;
    disk.put(makeVolume("mkfs.ext4 -q -L files", 20480 * 512), first);
    disk.put(makeVolume("mkfs.fat -F 16 -s 4", 20480 * 512), second);
    disk.setSector(100, std::vector(512, std::byte{0x5A}));
  }

  DiskImage disk{50 * 2048};
  Backup backup;
};
// The names follow the order of the scripts. Some tests look at character 7 of the script, the one
// behind "label: ", which is 'd' or 'g'.
INSTANTIATE_TEST_SUITE_P(Api, ApiBackup,
                         testing::Values("label: dos\n2048,20480,83\n22528,40960,5\n24576,20480,6\n",
                                         "label: gpt\n2048,20480\n24576,20480\n"),
                         [](const auto& script) { return std::string(script.index ? "Gpt" : "Mbr"); });

}  // namespace

// A whole disk goes through a backup and onto an empty disk, where the checksums must agree. Then
// one damaged partition is restored over the original. The archive's partition is also looked up
// by its identifier, which has to work without any selection.
TEST_P(ApiBackup, GivesTheDiskBackAsItWas) {
  const std::string before = sha(disk);
  DiskImage other(50 * 2048);
  const Recovery engine(disk.path() + ":" + other.path());
  lu_api_set(Do::selectDisk, firstDisk);
  EXPECT_EQ(lu_api_get(Ask::isBackupSelected), 0u);
  lu_api_set(Do::setDiskLevel, 1);
  EXPECT_EQ(lu_api_get(Ask::isBackupSelected), 1u);
  lu_api_set(Do::showBackup, 1);
  // The count includes a record besides the two partitions: where another test selects a single
  // partition, it is 2.
  EXPECT_EQ(lu_api_get(Ask::recordCount), 3u);
  lu_api_set(Do::showBackup, 0);
  lu_api_set(Do::commitBackup, builderFor(backup));
  EXPECT_EQ(lastError().describe(), u"");
  // The commit has used up the selection, so a second one wouldn't repeat this backup by accident.
  EXPECT_EQ(lu_api_get(Ask::isBackupSelected), 0u);
  ASSERT_EQ(backup.disks.size(), 1u);
  EXPECT_EQ(backup.snapshots, 2);

  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(lu_api_get(Ask::isArchiveComputer), 1u);
  EXPECT_EQ(lu_api_get(Ask::isDiskWritable), 0u);
  // partitionAt returns the id and also leaves the partition selected, so the queries that follow
  // are about it.
  const std::uint64_t partition = partitionAt(24576, archived);
  EXPECT_EQ(lu_api_get(Ask::fileSystem), static_cast<std::uint64_t>(resizer::FSType::fat16));
  EXPECT_EQ(lu_api_get(Ask::archiveItem), 3u);

  const auto* text = reinterpret_cast<const char16_t*>(lu_api_get(Ask::partitionIdentifier));
  ASSERT_TRUE(text);
  // Both selections are cleared so that the identifier alone has to lead to the partition.
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::selectHolder, 0);
  lu_api_set(Do::selectPartitionByIdentifier, reinterpret_cast<std::uint64_t>(text));
  EXPECT_EQ(lu_api_get(Ask::holderId), partition) << Common::toUtf8(text);
  std::u16string ofAnotherArchive(text);
  // The two characters behind the bracket tell archives apart. With others in their place the rest
  // of the identifier still fits, but the partition must not be found.
  ofAnotherArchive.replace(ofAnotherArchive.find(u'(') + 1, 2, u"FF");
  lu_api_set(Do::selectPartitionByIdentifier, reinterpret_cast<std::uint64_t>(ofAnotherArchive.c_str()));
  EXPECT_EQ(lastError().code(), EngineError::noPartition);

  // The target is selected first, and the command's argument names the source.
  const Commands restore = {{Do::selectDisk, secondDisk}, {Do::copyDiskAndSignature, archived}};
  EXPECT_EQ(queueStep(restore).describe(), u"");
  EXPECT_EQ(Recovery::summary().size(), 3u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(backup.commits, 1);
  EXPECT_EQ(sha(other), before);

  // One partition over another.
  disk.setSector(24576 + 500, std::vector(512, std::byte{0x77}));
  EXPECT_NE(sha(disk), before);
  const std::uint64_t damaged = partitionAt(24576, firstDisk);
  // The source is selected and copied, and setOperationArea then names the partition that it
  // replaces.
  EXPECT_EQ(
      queueStep({{Do::selectHolderId, partition}, {Do::copyPartition, 0}, {Do::setOperationArea, damaged}}).describe(),
      u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listPartitions(disk), listPartitions(other));
  EXPECT_EQ(outputOf("cmp -i $((24576 * 512)) -n $((20480 * 512)) " + disk.path() + " " + other.path()), "");
}

TEST_P(ApiBackup, IsRestoredWithoutSectorsThatTheUserGaveUp) {
  {
    const Recovery engine(disk.path());
    lu_api_set(Do::selectDisk, firstDisk);
    lu_api_set(Do::setDiskLevel, 1);
    lu_api_set(Do::selectHolderId, partitionAt(24576));
    lu_api_set(Do::setPartitionLevel, 3);  // it isn't held
    lu_api_set(Do::commitBackup, builderFor(backup));
    EXPECT_EQ(lastError().describe(), u"");
  }
  const struct {
    const char* sector;
    const char* said;
  } cases[] = {{"100", "boot loader"}, {"3001", "file systems checked"}, {"24577", "file systems checked"}};
  // One sector at a time can't be written: 100 before the partitions, 3001 in the partition that
  // is held, 24577 in the one that isn't. The message must give the advice that suits the place.
  for (const auto& [sector, said] : cases) {
    SCOPED_TRACE(sector);
    DiskImage other(50 * 2048);
    const Recovery engine(other.path(), std::string("write at ") + sector + "-" + sector + " fails");
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
    // The hook answers for the user that the sector is to be skipped. The restore then goes on,
    // but its end still has to be reported as incomplete.
    setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                            const Common::Error&) -> std::uint32_t { return errorIgnore; });
    const Common::Error end = Recovery::commit();
    setErrorCallBackHook(nullptr);
    EXPECT_THAT(Common::toUtf8(end.describe()), testing::HasSubstr(said));
    EXPECT_EQ(listPartitions(other), listPartitions(disk));
    // The sector next to the failed one shows that giving up 3001 doesn't cost its neighbour.
    EXPECT_EQ(other.sector(3000), disk.sector(3000));
  }
}

// Only the first partition is in the backup. Restoring the disk must bring back its contents and
// leave the newer ones of the second alone, even when the archive can't be read halfway.
TEST_P(ApiBackup, LeavesPartitionsAloneThatItDoesNotHold) {
  const std::vector<std::byte> newer(512, std::byte{0x77});
  const std::vector<std::byte> saved = disk.sector(3000);
  const std::vector<ListedPartition> partitions = listPartitions(disk);
  const Recovery engine(disk.path());
  lu_api_set(Do::selectHolderId, partitionAt(2048));
  lu_api_set(Do::setPartitionLevel, 1);
  const std::uint64_t builder = builderFor(backup);
  // The same builder is attached and later committed, so looking at the records between the two
  // must not disturb what was prepared.
  lu_api_set(Do::attachBuilder, builder);
  lu_api_set(Do::showBackup, 1);
  EXPECT_EQ(lu_api_get(Ask::recordCount), 2u);
  lu_api_set(Do::showBackup, 0);
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().describe(), u"");

  // Sector 3000 lies in the partition that is held and 30000 in the other, so the same change
  // should be undone in one and kept in the other.
  for (const std::uint64_t sector : {3000, 30000}) disk.setSector(sector, newer);
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
  EXPECT_EQ(Recovery::summary().size(), 2u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(listPartitions(disk), partitions);
  EXPECT_EQ(complaintsAbout(disk), "");
  EXPECT_EQ(disk.sector(3000), saved);
  EXPECT_EQ(disk.sector(30000), newer);

  // Nor are they lost with what can't be restored.
  backup.isUnreadable = true;
  EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().code(), EngineError::diskNotChanged);
  // The partition whose contents couldn't be restored is gone from the table, while the one
  // outside the backup keeps its entry, its size and its data.
  const std::vector<ListedPartition> left = listDataPartitions(disk);
  ASSERT_EQ(left.size(), 1u);
  EXPECT_EQ(left[0].first, 24576u);
  EXPECT_EQ(left[0].count, 20480u);
  EXPECT_EQ(complaintsAbout(disk), "");
  EXPECT_EQ(disk.sector(30000), newer);
}

// After the backup, the partition that it doesn't hold is made longer or deleted. The restored
// table must describe it as it was at the time of the backup, and its contents must stay
// untouched.
TEST_P(ApiBackup, LeavesAPartitionAloneThatItDoesNotHoldAndTheTableNamesOtherwise) {
  const std::vector<ListedPartition> partitions = listPartitions(disk);
  {
    const Recovery engine(disk.path());
    lu_api_set(Do::selectHolderId, partitionAt(2048));
    lu_api_set(Do::setPartitionLevel, 1);
    lu_api_set(Do::commitBackup, builderFor(backup));
  }
  const auto contents = [&] {
    // tail counts bytes from 1, hence the added 1: the partition's first byte is number 24576 *
    // 512 + 1 = 12582913.
    return outputOf("tail -c +$((24576 * 512 + 1)) " + disk.path() + " | head -c $((20480 * 512)) | sha256sum");
  };
  // The second data partition is number 5 in the MBR, where the extended one has number 2, and
  // number 2 in the GPT.
  const std::string saved = contents(), number = std::to_string(listDataPartitions(disk)[1].number);
  for (const char* const change : {"echo ,22528 | sfdisk -q --no-reread -N ", "sfdisk -q --no-reread --delete "}) {
    SCOPED_TRACE(change);
    const bool isLost = change[0] == 's';
    // sfdisk wants the number before the disk with -N and behind it with --delete. The first
    // letter of the command decides which order is used.
    runTool(isLost ? change + disk.path() + " " + number : change + number + " " + disk.path());
    EXPECT_NE(listPartitions(disk), partitions);
    const Recovery engine(disk.path());
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listPartitions(disk), partitions);
    EXPECT_EQ(contents(), saved);
  }
}

// The user cancels when copying begins. By then the target's old table no longer counts, so the
// message must say how to find lost partitions and the table must list none.
TEST_P(ApiBackup, SaysWhatIsLostWhereItsRestoreIsCancelled) {
  const Recovery engine(disk.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 1);
  lu_api_set(Do::commitBackup, builderFor(backup));
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
  Engine::setEventHook([](std::uint32_t kind) -> std::uint64_t {
    return kind == Do::copyFromSource ? lu_api_set(Do::requestCancel, 1) : 0;
  });
  const Common::Error error = Recovery::commit();
  Engine::setEventHook(nullptr);
  EXPECT_EQ(error.code(), resizer::ErrorCode::canceled);
  EXPECT_THAT(Common::toUtf8(error.describe()), testing::HasSubstr("search it for lost partitions"));
  EXPECT_THAT(listDataPartitions(disk), testing::IsEmpty());
}

// The fault is on disk 2, the target, at a place that belongs to the partition missing from the
// backup. No error hook is set, and the read error then ends as a cancellation. The target had no
// partitions and must not have got any.
TEST_P(ApiBackup, IsNotRestoredOnceTheUserCancelsAtADamagedSector) {
  DiskImage other(50 * 2048);
  const Recovery engine(disk.path() + ":" + other.path(), "disk 2 read at 24577-24577 fails");
  lu_api_set(Do::selectHolderId, partitionAt(2048));
  lu_api_set(Do::setPartitionLevel, 1);
  lu_api_set(Do::commitBackup, builderFor(backup));
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, secondDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().code(), resizer::ErrorCode::canceled);
  EXPECT_THAT(listPartitions(other), testing::IsEmpty());
}

namespace {

// The pieces are joined to whole scripts. The first partition ends at 255, the extended one covers
// 256 to 1151, and the logical ones begin at 384 and 640. The fixed label-id makes two disks with
// the same start pass for the same disk, and first-lba lets a GPT partition begin at 128.
const std::string mbr = "label: dos\nlabel-id: 0x1A2B3C4D\n128,128,83\n256,896,5\n",
                  gpt = "label: gpt\nlabel-id: 1A2B3C4D-0000-4000-8000-000000000001\nfirst-lba: 34\n128,128\n",
                  other = "label: dos\nlabel-id: 0x5\n", second = "384,128\n", third = "640,128\n",
                  longer = "640,256\n";

/// The backup holds the first two partitions, and the table of its time.
struct Since {
  // The first script is the table when the backup is made, the second the one on the disk when it
  // is restored.
  std::string then, now;
};
class ApiBackupOfSomePartitions : public testing::TestWithParam<Since> {};
INSTANTIATE_TEST_SUITE_P(
    Api, ApiBackupOfSomePartitions,
    testing::Values(Since{mbr + second + third, mbr + third}, Since{mbr + second, mbr + second + third},
                    Since{gpt + second + third, gpt + second + longer},
                    Since{gpt + second + third, mbr + second + third},
                    Since{mbr + second + third, gpt + second + third},
                    // Tables where the contents of the second one go.
                    Since{other + "128,128\n384,256\n640,128\n", other + "256,896,5\n288,64\n640,128\n"},
                    Since{mbr + second + third, other + "384,256,5\n640,128,83\n448,64\n"}));

}  // namespace

// The restore is repeated on a new disk with a failure from the first write on, then from the
// second, and so on until it gets through. Wherever it stops, the partition at 640, which isn't in
// the backup, must still be in the table with its data.
TEST_P(ApiBackupOfSomePartitions, HasTheOthersInTheTableWhereverItsRestoreEnds) {
  const auto& [then, now] = GetParam();
  const std::vector<std::byte> file(512, std::byte{0x77});
  Backup backup;
  DiskImage saved(2048);
  saved.sfdisk(then);
  // The whole second partition is filled with one byte. In some cases its place overlaps sectors
  // of the newer table, where the fill could then be taken for table entries.
  for (std::uint64_t sector = 384; sector < 512; ++sector) saved.setSector(sector, file);
  {
    const Recovery engine(saved.path());
    for (const std::uint64_t start : {128, 384}) {
      lu_api_set(Do::selectHolderId, partitionAt(start));
      lu_api_set(Do::setPartitionLevel, 1);
    }
    lu_api_set(Do::commitBackup, builderFor(backup));
    ASSERT_EQ(lastError().describe(), u"");
  }
  bool hasEnded = false;
  // Each round needs an image of its own, since the previous one was left half written. The loop
  // ends with the first restore that succeeds or reports that everything has been written.
  for (int write = 1; !hasEnded; ++write) {
    const std::string fault = "write " + std::to_string(write) + "- fails";
    SCOPED_TRACE(fault);
    DiskImage disk(2048);
    disk.sfdisk(now);
    // Sector 700 lies in the partition at 640 in each of the tables and is no part of what the
    // backup holds.
    disk.setSector(700, file);
    const Recovery engine(disk.path(), fault);
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
    const Common::Error error = Recovery::commit();
    hasEnded = error.ok() || resizer::isAllWritten(error);
    const std::string said = Common::toUtf8(error.describe());
    // Where the table of the backup doesn't list the partition at 640, it was created later. It
    // may then be absent after a complete restore, or after a failed one whose message says so.
    const bool isNewer = then.find(third) == std::string::npos;
    const bool mayBeMissing = isNewer && (hasEnded || said.find("missing in the partition table") != std::string::npos);
    const std::vector<ListedPartition> left = listDataPartitions(disk);
    EXPECT_TRUE(mayBeMissing || std::ranges::count(left, 640u, &ListedPartition::first) == 1) << said;
    // A start read from bytes of 0x77 would be far behind the disk's 2048 sectors, which gives
    // such a false entry away.
    for (const ListedPartition& partition : left) EXPECT_LT(partition.first, 2048u) << "contents pass for a table";
    EXPECT_EQ(disk.sector(700), file);
  }
}

TEST_P(ApiBackup, OfAllSectorsLeavesNothingInTheTableThatItWritesOver) {
  backUp(disk.path(), backup);
  SavedDisk& saved = backup.disks.at(0);
  // The new partition covers 67584 to 88063, behind those of either script, and sector 70000 lies
  // within it. The backup knows nothing of it.
  runTool("echo 67584,20480 | sfdisk -q --no-reread --append " + disk.path());
  disk.setSector(70000, std::vector(512, std::byte{0x77}));
  const Recovery engine(disk.path());
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, firstDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
  Engine::setEventHook(
      [](std::uint32_t kind) -> std::uint64_t { return kind == Do::copyDisk ? lu_api_set(Do::requestCancel, 1) : 0; });
  const Common::Error error = Recovery::commit();
  Engine::setEventHook(nullptr);
  EXPECT_EQ(error.code(), resizer::ErrorCode::canceled);
  // The old contents are back at this sector, so the newer partition has been written over before
  // the cancellation took effect. Its entry must not remain in the table as if its data were still
  // there.
  EXPECT_EQ(disk.sector(70000), saved.sectors->sector(70000));
  EXPECT_THAT(listDataPartitions(disk), testing::IsEmpty());
}

TEST_P(ApiBackup, CanWriteItsDisksItself) {
  const std::string before = sha(disk);
  // This tells the tests' archive which disk it writes to when it restores by itself.
  backup.home = disk.path();
  // The first number is the count of ids that follow. A count of 0 means all disks, and 99 is no
  // disk's id.
  const std::uint32_t chosen[] = {1, firstDisk}, wrong[] = {1, 99}, none[] = {0};
  const auto at = [](const std::uint32_t* values) { return reinterpret_cast<std::uint64_t>(values); };
  // The commands come in pairs: one is queued and takes effect with the commit, the other with
  // "Now" in its name writes at once.
  const struct {
    std::uint32_t command;
    std::uint64_t selection;
    bool isQueued;
    std::uint32_t error;
  } cases[] = {{Do::restoreDisks, 0, true, 0},
               {Do::restoreDisksNow, 0, false, 0},
               {Do::restoreSelectedDisks, at(chosen), true, 0},
               {Do::restoreSelectedDisksNow, at(chosen), false, 0},
               {Do::restoreSelectedDisksNow, at(none), false, 0},  // all, as its callers are told
               {Do::restoreSelectedDisksNow, at(wrong), false, EngineError::selectionNotRestored}};
  const Recovery engine(disk.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 2);
  lu_api_set(Do::commitBackup, builderFor(backup));
  lu_api_set(Do::selectComputer, local);
  lu_api_set(Do::restoreDisksNow, 0);
  EXPECT_EQ(lastError().code(), EngineError::noComputer) << "it is no archive";
  openArchive(backup);
  const std::uint64_t archive = lu_api_get(Ask::computer);
  for (const auto& example : cases) {
    SCOPED_TRACE(example.command);
    // Each round damages the sector anew, so a restore that did nothing would show in the
    // checksum.
    disk.setSector(100, std::vector(512, std::byte{0x77}));
    const Commands restore = {{Do::selectComputer, archive}, {example.command, example.selection}};
    EXPECT_EQ(queueStep(restore).code(), example.error);
    if (example.isQueued) {
      EXPECT_EQ(Recovery::summary().size(), 1u);
      // Queuing alone must not have written anything yet.
      EXPECT_NE(sha(disk), before);
      EXPECT_EQ(Recovery::commit().describe(), u"");
    }
    // The disk is as before exactly when no error was expected. With the wrong id the damage
    // stays.
    EXPECT_EQ(sha(disk) == before, example.error == 0);
    lu_api_undoRedo(false, true, 0);
  }
}

TEST_P(ApiBackup, IsNotLostToWhatIsQueuedBesideIt) {
  backup.home = disk.path();
  {
    const Recovery engine(disk.path());
    // The partition moves from 24576 to 32768 and would end before 53248, which is still inside
    // the extended one of the MBR script.
    const Commands move = {{Do::selectHolderAtSector, 24576}, {Do::changePartition, 0}, {Do::setStart, 32768}};
    EXPECT_EQ(queueStep(move).describe(), u"");
    for (const std::uint32_t error : {EngineError::backupFailed, 0u}) {
      lu_api_set(Do::selectDisk, firstDisk);
      lu_api_set(Do::setDiskLevel, 2);
      lu_api_set(Do::commitBackup, builderFor(backup));
      EXPECT_EQ(lastError().code(), error) << "its sectors aren't yet where the queue shows it";
      // This takes the queued move back, so the second round finds model and disk in agreement and
      // its backup succeeds.
      lu_api_undoRedo(false, true, 0);
    }
  }
  const std::string script = GetParam();
  // The first line break is at index 10, behind "label: dos" or "label: gpt". Searching from 12
  // finds the one behind the first partition, and the script is cut there.
  disk.sfdisk(script.substr(0, script.find('\n', 12) + 1));  // the second partition is lost
  const Recovery engine(disk.path());
  openArchive(backup);
  const std::uint64_t archive = lu_api_get(Ask::computer);
  // The queue first restores the disk and then deletes its first partition. Just the second one
  // may be left, which shows that both steps count and in this order.
  EXPECT_EQ(queueStep({{Do::selectComputer, archive},
                       {Do::restoreDisks, 0},
                       {Do::selectDisk, firstDisk},
                       {Do::selectHolderAtSector, 2048},
                       {Do::deletePartition, 0}})
                .describe(),
            u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  const std::vector<ListedPartition> left = listDataPartitions(disk);
  ASSERT_EQ(left.size(), 1u);
  EXPECT_EQ(left[0].first, 24576u);
}

// A builder is attached, then a change is committed, then the backup. A change on another disk
// must not spoil it, but shortening a partition of the disk being backed up, from 20480 to 18432
// sectors, makes it fail.
TEST_P(ApiBackup, IsPreparedAnewAfterItsDiskHasChanged) {
  const struct {
    std::uint64_t disk, partition;
    Commands change;
    std::uint32_t error;
  } cases[] = {{secondDisk, 2048, {{Do::deletePartition, 0}}, 0},
               {firstDisk, 24576, {{Do::changePartition, 0}, {Do::setLength, 18432}}, EngineError::backupFailed}};
  DiskImage other(50 * 2048);
  other.sfdisk("label: dos\n2048,8192,83\n");
  const Recovery engine(disk.path() + ":" + other.path());
  for (const auto& example : cases) {
    // The previous case's results are dropped, and the new builder writes into the emptied backup.
    backup = {};
    lu_api_set(Do::selectDisk, firstDisk);
    lu_api_set(Do::setDiskLevel, 2);
    const std::uint64_t builder = builderFor(backup);
    lu_api_set(Do::attachBuilder, builder);
    // The id is looked up before the step is queued, and selecting it comes first because the
    // commands of the change act on the selection.
    Commands step = {{Do::selectHolderId, partitionAt(example.partition, example.disk)}};
    step.insert(step.end(), example.change.begin(), example.change.end());
    EXPECT_EQ(queueStep(step).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    lu_api_set(Do::commitBackup, builder);
    EXPECT_EQ(lastError().code(), example.error);
  }
}

// The selected level has to survive queuing, the summary, the commit and opening the local
// computer again. partitionAt is repeated before each query because those steps may leave
// something else selected.
TEST_P(ApiBackup, KeepsWhatIsSelectedForItWhileTheQueueIsAppliedAndCarriedOut) {
  const Recovery engine(disk.path());
  partitionAt(2048);
  lu_api_set(Do::setPartitionLevel, 2);
  queueStep({{Do::selectHolderId, partitionAt(24576)}, {Do::deletePartition, 0}});
  Recovery::summary();
  partitionAt(2048);
  EXPECT_EQ(lu_api_get(Ask::partitionLevel), 2u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  partitionAt(2048);
  EXPECT_EQ(lu_api_get(Ask::partitionLevel), 2u);
  lu_api_set(Do::openLocalComputer, 0);
  partitionAt(2048);
  EXPECT_EQ(lu_api_get(Ask::partitionLevel), 2u);
}

/// The user cancels it as soon as it begins.
struct CancelledBuilder : ImageBuilder {
  using ImageBuilder::ImageBuilder;
  // The request goes through the engine, and the flag passed in shows whether it arrived. A flag
  // left over from an earlier backup would also end this one, even with isCancelled false.
  Common::Error commit(const std::atomic<std::uint8_t>& cancelFlag, CommitCallback& callback,
                       ResizerCallback* progress) override {
    if (isCancelled) lu_api_set(Do::requestCancel, 1);
    return cancelFlag ? resizer::Canceled() : ImageBuilder::commit(cancelFlag, callback, progress);
  }
  // Only the address is kept, so whoever passed the settings must keep them alive as long as the
  // builder may use them.
  void setSettings(const BackupSettings& given) override { settings = &given; }
  bool isCancelled = false;
  const BackupSettings* settings = nullptr;
};

// The cancelled backup has to come first, since the second round checks that its request no longer
// counts. Cancelling isn't reported as an error, and it shows in the missing sectors.
TEST_P(ApiBackup, IsNotCancelledWithAnEarlierOne) {
  const Recovery engine(disk.path());
  for (const bool isCancelled : {true, false}) {
    backup = {};
    lu_api_set(Do::selectDisk, firstDisk);
    lu_api_set(Do::setDiskLevel, 2);
    auto* builder = new CancelledBuilder(backup);
    builder->isCancelled = isCancelled;
    lu_api_set(Do::commitBackup, reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(builder)));
    EXPECT_EQ(lastError().describe(), u"");
    EXPECT_EQ(lu_api_get(Ask::cancelRequested), isCancelled);
    ASSERT_EQ(backup.disks.size(), 1u);
    EXPECT_NE(backup.disks[0].sectors != nullptr, isCancelled);
  }
  // A request made while nothing is running must not stop the archive from being opened.
  lu_api_set(Do::requestCancel, 1);
  EXPECT_NE(openArchive(backup), 0u);
}

// The number of living objects shows when the engine has deleted settings that were handed to it.
struct CountedSettings : BackupSettings {
  CountedSettings() { ++count; }
  ~CountedSettings() override { --count; }
  static inline int count = 0;
};

TEST_P(ApiBackup, HasItsSettingsForAsLongAsItIsPrepared) {
  const Recovery engine(disk.path());
  CancelledBuilder builder(backup);
  // The builder is on the stack, so the engine must not delete it. The ownership is switched back
  // at the end, as the other tests rely on it.
  lu_api_set(Do::setOwnsBuilder, 0);
  const auto give = [](BackupSettings* settings) {
    lu_api_set(Do::setBackupSettings, reinterpret_cast<std::uint64_t>(settings));
  };
  give(new CountedSettings);
  lu_api_set(Do::attachBuilder, reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(&builder)));
  auto* const newer = new CountedSettings;
  give(newer);
  // The attached builder has received the newer settings, and the earlier ones are deleted. They
  // must not be deleted before the builder has been given the new address.
  EXPECT_EQ(builder.settings, newer);
  EXPECT_EQ(CountedSettings::count, 1);
  give(nullptr);
  EXPECT_EQ(CountedSettings::count, 1) << "the builder still has them";
  // This ends the preparation while the builder still exists, and the last settings go with it.
  lu_api_set(Do::resetBackup, 0);
  EXPECT_EQ(CountedSettings::count, 0);
  lu_api_set(Do::setOwnsBuilder, 1);
}

// With no hook to answer for the user, one unreadable sector makes the whole backup fail. The next
// test has the same fault with a hook that skips it.
TEST_P(ApiBackup, FailsWhereASectorCannotBeRead) {
  const Recovery engine(disk.path(), "read at 100 fails");
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 1);
  lu_api_set(Do::commitBackup, builderFor(backup));
  EXPECT_EQ(lastError().code(), EngineError::backupFailed);
}

TEST_P(ApiBackup, SaysWhatItLacksWhereTheUserGaveUpASector) {
  const Recovery engine(disk.path(), "read at 100 fails");
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 1);
  setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                          const Common::Error&) -> std::uint32_t { return errorIgnore; });
  lu_api_set(Do::commitBackup, builderFor(backup));
  setErrorCallBackHook(nullptr);
  const Common::Error error = lastError();
  // The backup counts as complete apart from the sector that was given up, so the result is an
  // error of its own kind and no plain success. Its advice has to name sector 100.
  EXPECT_TRUE(resizer::isAllWritten(error));
  const auto* advice = error.field("advice");
  ASSERT_TRUE(advice);
  EXPECT_THAT(Common::toUtf8(std::get<Common::WString>(*advice)), testing::HasSubstr(": 100"));
}

TEST_P(ApiBackup, IsRefusedOnceOthersHaveChangedItsDisk) {
  const Recovery engine(disk.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 2);
  const std::uint64_t builder = builderFor(backup);
  lu_api_set(Do::attachBuilder, builder);
  // sfdisk changes the disk behind the engine's back after the builder has been prepared. The
  // commit must notice that its plan no longer fits and save no sectors.
  disk.sfdisk("label: dos\n2048,8192,83\n");
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().code(), EngineError::backupFailed);
  ASSERT_EQ(backup.disks.size(), 1u);
  EXPECT_FALSE(backup.disks[0].sectors);
}

TEST_P(ApiBackup, IsNotRestoredOnceOthersHaveChangedItsDisk) {
  backup.home = disk.path();
  backUp(disk.path(), backup);
  const Recovery engine(disk.path());
  openArchive(backup);
  // The restore is queued while the disk still fits the model. Another program then adds a
  // partition, and the commit must fail without overwriting it.
  EXPECT_EQ(queueStep({{Do::selectComputer, lu_api_get(Ask::computer)}, {Do::restoreDisks, 0}}).describe(), u"");
  runTool("echo 70000,2048 | sfdisk -q --no-reread --append " + disk.path());
  const std::string others = sha(disk);
  EXPECT_NE(Recovery::commit().code(), 0u);
  EXPECT_EQ(sha(disk), others);
}

// The archive holds three partitions but no disks. They have the same start and length in sectors
// and differ in sector size, 4096 bytes on the third disk, so a mix-up of sizes would show in the
// compared bytes.
TEST(Backups, GivePartitionsBackThatWereSavedWithoutTheirDisks) {
  constexpr std::uint64_t start = 1024, count = 8192;
  const char* const make = "mkfs.ext4 -q -b 4096";
  DiskImage disks[] = {DiskImage(10240), DiskImage(10240), DiskImage(10240, 4096)};
  const Volume contents[] = {makeVolume(make, count * 512), makeVolume(make, count * 512),
                             makeVolume(make, count * 4096, 4096)};
  for (const int i : {0, 1, 2}) {
    // The partition ends at 1024 + 8192 - 1 = 9215.
    disks[i].parted("mklabel gpt mkpart one 1024 9215");
    disks[i].put(contents[i], start);
  }
  Backup backup;
  backup.hasNoDisks = true;
  // The size behind the comma belongs to the third image.
  const Recovery engine(disks[0].path() + ":" + disks[1].path() + ":" + disks[2].path() + ",4096");
  for (const std::uint64_t disk : {firstDisk, secondDisk, thirdDisk}) {
    lu_api_set(Do::selectHolderId, partitionAt(start, disk));
    lu_api_set(Do::setPartitionLevel, 2);
  }
  lu_api_set(Do::commitBackup, builderFor(backup));
  EXPECT_EQ(lastError().describe(), u"");

  openArchive(backup);
  lu_api_set(Do::selectHolder, 0);
  lu_api_set(Do::nextPartition, 0);
  EXPECT_EQ(lu_api_get(Ask::firstSector), start);
  for (const int i : {0, 1, 2}) {
    const std::uint32_t sectorSize = disks[i].sectorSize();
    SCOPED_TRACE(sectorSize);
    const std::uint64_t saved = partitionAt(start, lu_api_get(Ask::disk));
    disks[i].setSector(start + 500, std::vector(sectorSize, std::byte{0x77}));
    // The ids of the disks are 3, 5 and 7, so index i has 3 + 2 * i.
    const std::uint64_t damaged = partitionAt(start, firstDisk + 2 * static_cast<std::uint64_t>(i));
    const Commands restore = {
        {Do::selectHolderId, saved}, {Do::copyPartition, 0}, {Do::setFileSystem, 0}, {Do::setOperationArea, damaged}};
    EXPECT_EQ(queueStep(restore).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listPartitions(disks[i]), std::vector{(ListedPartition{1, start, count})});
    // cmp skips the partition's offset in the disk but nothing in the other file, which begins
    // with the file system itself.
    EXPECT_EQ(outputOf("cmp -n " + std::to_string(count * sectorSize) + " -i " + std::to_string(start * sectorSize) +
                       ":0 " + disks[i].path() + " " + contents[i].path()),
              "");
    // Queuing and committing have moved the selection to the target. It goes back to the archive
    // first, so that nextDisk leads to the next saved one.
    lu_api_set(Do::selectHolderId, saved);
    lu_api_set(Do::nextDisk, 0);
  }
}

TEST(Backups, AreRestoredForTheSystemToSeeButNotOverWhatItUses) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(50 << 20, "label: dos\n2048,20480,83\n");
  runTool("mkfs.ext4 -q " + device.partition(1));
  Backup backup;
  backup.home = device.path();
  backUp(device.path(), backup);
  for (const std::uint32_t command : {Do::restoreDisks, Do::restoreDisksNow}) {
    SCOPED_TRACE(command);
    const auto restore = [&] {
      openArchive(backup);
      return queueStep({{Do::selectComputer, lu_api_get(Ask::computer)}, {command, 0}});
    };
    {
      // While the folder is mounted, neither command may touch the disk, and no step may be left
      // in the queue. The block ends the mount before the second half.
      const MountedFolder folder(device.partition(1));
      const Recovery engine(device.path());
      EXPECT_TRUE(restore().find(EngineError::volumeNotLocked).failed());
      EXPECT_TRUE(Recovery::summary().empty());
    }
    // The partition and its device are removed first. If e2fsck finds the device later, the system
    // has been told of the restored table.
    runTool("sfdisk -q --delete " + device.path());
    ASSERT_FALSE(std::filesystem::exists(device.partition(1)));
    const Recovery engine(device.path());
    EXPECT_EQ(restore().describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_NO_THROW(runTool("e2fsck -fn " + device.partition(1)));
    // The free space begins behind the partition, at 2048 + 20480 = 22528.
    EXPECT_EQ(Recovery::freeAreas().at(0).first, 22528u) << "the model has the partition, too";
  }
}

TEST_P(ApiBackup, OverwritesNoDiskWithoutATable) {
  DiskImage other(50 * 2048);
  other.sfdisk("label: dos\n2048,8192,83\n");
  const std::string before = sha(other);
  const Recovery engine(disk.path() + ":" + other.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 1);
  lu_api_set(Do::commitBackup, builderFor(backup));
  DiskImage& saved = *backup.disks.at(0).sectors;
  // The archived copy loses its table: sector 0 for the MBR, or sector 1 for the GPT header, and
  // the last sector, where a GPT keeps its second header.
  for (const std::uint64_t table : {std::uint64_t{GetParam()[7] == 'g'}, saved.lastSector()}) {
    saved.setSector(table, std::vector(512, std::byte{0}));
  }
  const std::uint64_t archived = openArchive(backup);
  EXPECT_EQ(queueStep({{Do::selectDisk, secondDisk}, {Do::copyDiskAndSignature, archived}}).code(),
            EngineError::noSourceDisk);
  // The result doesn't matter here. What counts is that the target is unchanged after a commit
  // that follows the refusal.
  std::ignore = Recovery::commit();
  EXPECT_EQ(sha(other), before);
}

TEST_P(ApiBackup, WritesOnlyWhatHasChangedWhereThatIsKnown) {
  DiskImage machinesDisk(50 * 2048);
  // The machine's disk starts as an exact copy of the one backed up. forgetWrites makes the record
  // of changes begin at that state, so it can later tell what differs from the backup.
  machinesDisk.put(disk, 0);
  machinesDisk.forgetWrites();
  backup.baseline = "0";
  Machine machine{{&machinesDisk}};
  const Recovery engine(disk.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 2);
  lu_api_set(Do::commitBackup, builderFor(backup));
  lu_api_set(Do::openEmulatedComputer, reinterpret_cast<std::uint64_t>(new MachineSource(machine)));
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  const std::uint64_t target = lu_api_get(Ask::disk), archived = openArchive(backup);

  std::vector<std::byte> newer(100 * 512, std::byte{0x77});
  for (const std::uint32_t isTracked : {1, 0}) {
    SCOPED_TRACE(isTracked);
    // Two writes of 100 sectors, one in each partition, are what a restore has to undo.
    for (const std::uint64_t sector : {3000, 30000}) {
      ASSERT_TRUE(machinesDisk.io(IoOp::Write, sector, newer.data(), 100).ok());
    }
    backup.restoredSectors = 0;
    const Commands restore = {
        {Do::setFlag79, isTracked}, {Do::selectDisk, target}, {Do::copyDiskAndSignature, archived}};
    EXPECT_EQ(queueStep(restore).describe(), u"");
    // The flag is cleared once a copy has been queued, so the second round sets its value itself
    // and doesn't inherit it.
    EXPECT_EQ(lu_api_get(Do::setFlag79), 0u) << "it holds for one copy";
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(outputOf("cmp " + machinesDisk.path() + " " + disk.path()), "");
    // With tracking, at least the 200 changed sectors come back, with some allowance for more.
    // Without it both bounds are the same, 2 * 20480 = 40960, the full length of both partitions.
    EXPECT_GE(backup.restoredSectors, isTracked ? 200u : 2 * 20480u);
    EXPECT_LE(backup.restoredSectors, isTracked ? 1000u : 2 * 20480u);
  }
}

TEST_P(ApiBackup, GivesNoMoreOfADisksStartThanItHolds) {
  const std::vector<std::byte> own(512, std::byte{0x77});
  for (const bool isWhole : {false, true}) {
    SCOPED_TRACE(isWhole);
    backup = {};
    DiskImage other(50 * 2048);
    other.sfdisk("label: dos\n2048,8192,83\n");
    other.setSector(100, own);
    const Recovery engine(disk.path() + ":" + other.path());
    lu_api_set(Do::selectHolderId, partitionAt(2048));
    lu_api_set(isWhole ? Do::setDiskLevel : Do::setPartitionLevel, 1);
    lu_api_set(Do::commitBackup, builderFor(backup));
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, secondDisk}, {Do::copyStartAreaOnly, archived}}).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    // Sector 100 is taken over just when the whole disk was backed up and its table is an MBR.
    // Otherwise the target must keep its own.
    const bool hasGap = GetParam()[7] == 'd';  // in a GPT the sector belongs to the table's part of the disk
    EXPECT_EQ(other.sector(100), isWhole && hasGap ? disk.sector(100) : own);
  }
}

TEST_P(ApiBackup, HalfAPartitionOfItPassesForNone) {
  constexpr std::uint64_t start = 24576;
  // blkid looks at the partition's place in the image and prints nothing when it recognizes no
  // file system there.
  const auto fileSystem = [&] {
    return outputOf("blkid -p -s TYPE -o value -O " + std::to_string(start * 512) + " " + disk.path());
  };
  // If the archive can't be read, the old file system must stay usable. If writing fails in the
  // middle, old and new are mixed, and nothing there may be recognized as a file system. The table
  // keeps both partitions in either case.
  const struct {
    const char *fault, *left, *said;
  } cases[] = {{"", "vfat\n", "with all its files"},  // it can't be read from the archive
               {"write at 35000-35007 fails", "", "What was in it before is lost"}};
  for (const auto& [fault, left, said] : cases) {
    SCOPED_TRACE(fault);
    backup = {};
    const Recovery engine(disk.path(), fault);
    lu_api_set(Do::selectDisk, firstDisk);
    lu_api_set(Do::setDiskLevel, 1);
    lu_api_set(Do::commitBackup, builderFor(backup));
    backup.isUnreadable = !*fault;
    const std::uint64_t saved = partitionAt(start, openArchive(backup)), old = partitionAt(start);
    EXPECT_EQ(queueStep({{Do::selectHolderId, saved}, {Do::copyPartition, 0}, {Do::setOperationArea, old}}).describe(),
              u"");
    EXPECT_THAT(Common::toUtf8(Recovery::commit().describe()), testing::HasSubstr(said));
    EXPECT_EQ(fileSystem(), left);
    EXPECT_EQ(listDataPartitions(disk).size(), 2u);
  }
}

TEST_P(ApiBackup, WritesNothingBehindThePlaceOfAPartition) {
  DiskImage other(50 * 2048);
  // The gap between the two partitions is 22528 to 38911, or 16384 sectors, while the archived
  // partition has 20480. Copied in full it would run 4096 sectors into the next one.
  other.sfdisk("label: dos\n2048,20480,83\n38912,20480,83\n");
  const std::vector<std::byte> next(512, std::byte{0x77});
  other.setSector(38912, next);
  const Recovery engine(disk.path() + ":" + other.path());
  lu_api_set(Do::selectDisk, firstDisk);
  lu_api_set(Do::setDiskLevel, 2);
  lu_api_set(Do::commitBackup, builderFor(backup));
  const std::uint64_t archived = partitionAt(24576, openArchive(backup));
  // The tests' archive can't make a file system smaller, and doesn't know it.
  EXPECT_EQ(queueStep({{Do::selectHolderId, archived},
                       {Do::copyPartition, 0},
                       {Do::setOperationDisk, secondDisk},
                       {Do::setStart, 22528},
                       {Do::setLength, 16384}})
                .describe(),
            u"");
  // The operation can be queued, and the commit has to fail without having written to sector 38912
  // or having added a partition.
  EXPECT_NE(Recovery::commit().code(), 0u);
  EXPECT_EQ(other.sector(38912), next);
  EXPECT_EQ(listPartitions(other).size(), 2u);
}

TEST_P(ApiBackup, LeavesNoNoteOfALoaderThatItDoesNotHold) {
  // Sector 3000 belongs to the partition that is backed up and 30000 to the one that isn't. The
  // note in sector 0 may lead to a loader only if its sector is restored as well.
  for (const std::uint64_t loader : {3000, 30000}) {
    SCOPED_TRACE(loader);
    Fdisk::Format::MbrSector first;
    std::memcpy(&first, disk.sector(0).data(), sizeof first);
    first.hiddenTypes = {};
    first.hiddenTypes.loaderSector = static_cast<std::uint32_t>(loader);
    first.hiddenTypes.drive = 0x80;
    first.hiddenTypes.seal();
    disk.setSector(0, std::as_bytes(std::span(&first, 1)));
    backup = {};
    DiskImage other(50 * 2048);
    const Recovery engine(disk.path() + ":" + other.path());
    lu_api_set(Do::selectHolderId, partitionAt(2048));
    lu_api_set(Do::setPartitionLevel, 1);
    lu_api_set(Do::commitBackup, builderFor(backup));
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, secondDisk}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(listPartitions(other), listPartitions(disk));
    std::memcpy(&first, other.sector(0).data(), sizeof first);
    // For 3000 the target's note names the same sector, for 30000 it is zero. The table itself is
    // the same in both rounds.
    EXPECT_EQ(first.hiddenTypes.loaderSector.value(), loader == 3000 ? loader : 0);
  }
}

// The second partition is mounted, so the disk can't be backed up as a whole. The first one could
// be locked, and the test checks that no lock stays on it after the refusal, whether the builder
// is attached first or committed directly.
TEST(ApiBackupOfMounted, IsRefusedAndLocksNothing) {
  SKIP_WITHOUT_LOOP_DEVICES();
  const LoopDevice device(40 << 20, "label: dos\\n2048,20480,83\\n22528,20480,83\\n");
  runTool("mkfs.ext4 -q " + device.partition(2));
  const MountedFolder mounted(device.partition(2));
  Backup backup;
  const Recovery engine(device.path());
  for (const std::uint32_t command : {Do::attachBuilder, Do::commitBackup}) {
    lu_api_set(Do::selectDisk, firstDisk);
    lu_api_set(Do::setDiskLevel, 1);
    lu_api_set(command, builderFor(backup));
    EXPECT_EQ(lastError().code(), EngineError::volumeNotLocked);
    partitionAt(2048);
    EXPECT_EQ(lu_api_get(Ask::volumeLockState), 0u);
  }
}
