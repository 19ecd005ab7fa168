// Disks of another machine, with the drive letters that it gives them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/backup_support.h"
#include "engine/emulated_machine.h"
#include "engine/marked_partitions.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

constexpr std::uint32_t sourceLostDisk = 0x1000BD;

// The source is handed over as a plain number. It is made with new and not deleted here; the first
// test expects the machine's handler to be null again once its engine is gone.
std::uint64_t open(Machine& machine) {
  lu_api_set(Do::openEmulatedComputer, reinterpret_cast<std::uint64_t>(new MachineSource(machine)));
  return lu_api_get(Ask::computer);
}

/// "2048=C 22528=-"
std::string lettersOf(std::uint64_t computer) {
  // Partitions of all disks run together without a mark between disks, so a second "2048=" is on
  // the next disk. Both loops end when the engine answers 0 for the current disk or holder. The
  // call changes the engine's selection, so steps queued afterwards have to select their disk
  // again.
  std::string letters;
  lu_api_set(Do::selectComputer, computer);
  lu_api_set(Do::letterSet, 8);
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextPartition, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextPartition, 0)) {
      if (!lu_api_get(Ask::isPartition)) continue;
      const auto letter = static_cast<char>(lu_api_get(Ask::letter));
      letters += (letters.empty() ? "" : " ") + std::to_string(lu_api_get(Ask::firstSector)) + "=" +
                 (letter >= 'A' && letter <= 'Z' ? letter : '-');
    }
  }
  return letters;
}

}  // namespace

TEST(ApiEmulatedComputers, GetTheirLostPartitionsBack) {
  DiskImage first(50 * 2048), second(50 * 2048);
  const std::string script = "label: dos\n2048,20480,7\n22528,20480,83\n43008,20480,6\n";
  first.sfdisk(script);
  first.put(makeVolume("mkntfs -qQF", 20480 * 512), 2048);
  first.put(makeVolume("mkfs.ext4 -q", 20480 * 512), 22528);
  first.put(makeVolume("mkfs.fat -F 16 -s 4", 20480 * 512), 43008);
  // Taken while the table still has three entries; the commit must bring back exactly this list.
  // Deleting entry 3 changes the table alone, so the FAT volume at 43008 is still there for the
  // search to find.
  const std::vector<ListedPartition> whole = listPartitions(first);
  runTool("sfdisk -q --delete " + first.path() + " 3");
  second.sfdisk("label: dos\n2048,20480,7\n");
  second.put(makeVolume("mkntfs -qQF", 20480 * 512), 2048);

  // Declared outside the block, so the machine outlives the engine and its handler can be checked
  // afterwards.
  Machine machine{{&first, &second}};
  {
    const Recovery engine("");
    const std::uint64_t computer = open(machine);
    EXPECT_EQ(lastError().describe(), u"");
    EXPECT_EQ(lu_api_get(Ask::isEmulatedComputer), 1u);
    EXPECT_NE(lu_api_get(Ask::emulationSource), 0u);
    EXPECT_EQ(lettersOf(computer), "2048=C 22528=- 2048=D");

    const std::vector<Find> finds = Recovery::search(computer);
    ASSERT_EQ(finds.size(), 1u);
    const Commands::value_type onDisk{Do::selectDisk, finds[0].disk}, onFirst{Do::selectHolderAtSector, 2048};
    // A partition made by hand at the lost place, with a letter of its own. takeBack drops this
    // step, so the find that is queued next gets the free letter E and not Q.
    queueStep(
        {onDisk, {Do::createPartition, 0}, {Do::setPlacementMode, 1}, {Do::setLetter, 'Q'}, {Do::setStart, 43008}});
    EXPECT_EQ(lettersOf(computer), "2048=C 22528=- 43008=Q 2048=D") << "chosen while it was lost";
    Recovery::takeBack();
    EXPECT_EQ(Recovery::queue(finds[0]).describe(), u"");
    EXPECT_EQ(lettersOf(computer), "2048=C 22528=- 43008=E 2048=D");
    // This step stays queued to the end, as each takeBack below removes just the step before it.
    // It also frees C, which is why the Linux partition gets C once its type becomes 7 and the
    // first one is hidden.
    EXPECT_EQ(
        queueStep({{Do::selectDisk, finds[0].disk}, {Do::selectHolderAtSector, 2048}, {Do::setLetter, 'X'}}).code(),
        0u);
    const Commands::value_type onLinux{Do::selectHolderAtSector, 22528};
    queueStep({onDisk, onFirst, {Do::setHidden, 1}, onLinux, {Do::setPartitionType, 7}});
    EXPECT_EQ(lettersOf(computer), "2048=- 22528=C 43008=E 2048=D") << "hidden ones get none";
    Recovery::takeBack();
    // Taking the letter away is a choice that hiding and showing again must not undo: the
    // partition stays without one although C is free.
    queueStep({onDisk, onFirst, {Do::setLetter, 0}, {Do::setHidden, 1}, {Do::setHidden, 0}});
    EXPECT_EQ(lettersOf(computer), "2048=- 22528=- 43008=E 2048=D") << "that was wanted";
    Recovery::takeBack();
    // The partition is sent to the place of the found one and then back to its own. It must end
    // with its own X, while 43008 keeps E.
    queueStep({onDisk,
               onFirst,
               {Do::setOperationArea, partitionAt(43008, finds[0].disk)},
               {Do::setOperationArea, 0},
               {Do::moveEntry, 3}});
    EXPECT_EQ(lettersOf(computer), "2048=X 22528=- 43008=E 2048=D") << "the other's letter goes with its place";
    Recovery::takeBack();
    queueStep({{Do::selectDisk, finds[0].disk + 2}, onFirst, {Do::changePartition, 0}, {Do::setLetter, 'Y'}});
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(lettersOf(computer), "2048=X 22528=- 43008=E 2048=Y");
    EXPECT_EQ(listPartitions(first), whole);
    EXPECT_EQ(complaintsAbout(first), "");
    EXPECT_EQ(machine.descriptions, 2);
  }
  EXPECT_EQ(machine.handler, nullptr);
}

TEST(ApiEmulatedComputers, AreBackedUpFromSnapshots) {
  DiskImage disk(50 * 2048);
  disk.sfdisk("label: dos\n2048,20480,6\n");
  disk.put(makeVolume("mkfs.fat -F 16 -s 4", 20480 * 512), 2048);
  Machine machine{{&disk}};
  Backup backup;
  const Recovery engine("");
  open(machine);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::setDiskLevel, 1);
  // Held as the base type before it becomes a number: a base part may have another address than
  // the whole object, and a number carries no type to correct that.
  BackupImageBuilder* const builder = new ImageBuilder(backup);
  lu_api_set(Do::commitBackup, reinterpret_cast<std::uint64_t>(builder));
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(backup.snapshots, 1);
  ASSERT_EQ(backup.disks.size(), 1u);
  ASSERT_EQ(backup.disks[0].partitions.size(), 1u);
  // cmp skips nothing in the saved image but 1 MiB of the disk, where the partition starts (2048 *
  // 512), and compares 10485760 bytes, the partition's whole length (20480 * 512).
  EXPECT_EQ(
      outputOf("cmp -i 0:1M " + backup.disks[0].partitions[0].sectors->path() + " " + disk.path() + " -n 10485760"),
      "");
}

TEST(ApiEmulatedComputers, LoseTheDisksThatTheirSourceNoLongerHas) {
  DiskImage first(4096), second(4096);
  Machine machine{{&first, &second}};
  const Recovery engine("");
  const std::uint64_t computer = open(machine);
  EXPECT_EQ(lu_api_get(Ask::diskCount), 2u);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::setDiskLevel, 1);
  Backup backup;
  const auto builder = reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
  lu_api_set(Do::attachBuilder, builder);
  machine.disks[1] = nullptr;
  machine.handler->refresh();
  handleDeviceChange();
  lu_api_set(Do::selectComputer, computer);
  EXPECT_EQ(lu_api_get(Ask::diskCount), 1u);
  Common::Error error;
  getComputerLastError(error);
  EXPECT_EQ(error.code(), sourceLostDisk);
  // The chosen disk is gone, so the backup prepared before the loss must fail rather than finish
  // without it.
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().code(), EngineError::backupFailed);
}

TEST(ApiEmulatedComputers, ShowWhatBecameOfTheirDisks) {
  DiskImage disk(50 * 2048);
  disk.sfdisk("label: dos\n2048,20480,7\n");
  Machine machine{{&disk}};
  const Recovery engine("");
  const std::uint64_t computer = open(machine);
  EXPECT_EQ(lettersOf(computer), "2048=C");
  disk.sfdisk("label: dos\n2048,20480,7\n22528,20480,7\n");
  machine.handler->refresh();
  handleDeviceChange();
  EXPECT_EQ(lettersOf(computer), "2048=C 22528=D");
}

TEST(ApiEmulatedComputers, KeepALetterWhileAnotherPlaceIsOnlyConsidered) {
  DiskImage disk(50 * 2048), other(50 * 2048);
  disk.sfdisk("label: dos\n2048,20480,7\n22528,20480,7\n");
  other.sfdisk("label: dos\n2048,20480,83\n");
  Machine machine{{&disk, &other}};
  const Recovery engine("");
  const std::uint64_t computer = open(machine);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  const std::uint64_t first = lu_api_get(Ask::disk), second = first + 2;
  const std::uint64_t changed = partitionAt(22528, first), place = partitionAt(2048, second);
  // The place on the other disk has type 83, which gets no letter. Choosing it and then 0 returns
  // to the partition's own place, so D must survive. The new length of 40960 ends at 63488, within
  // the disk's 102400 sectors.
  EXPECT_EQ(queueStep({{Do::selectHolderId, changed},
                       {Do::changePartition, 0},
                       {Do::setFileSystem, 0},
                       {Do::setOperationArea, place},
                       {Do::setOperationArea, 0},
                       {Do::setLength, 40960}})
                .describe(),
            u"");
  EXPECT_EQ(lu_api_get(Ask::disk), first);
  EXPECT_EQ(lettersOf(computer), "2048=C 22528=D 2048=-");
}

TEST(ApiEmulatedComputers, HaveDisksThatCanBecomeDynamic) {
  DiskImage disk(50 * 2048);
  disk.sfdisk("label: dos\n2048,20480,7\n");
  Machine machine{{&disk}};
  const Recovery engine("", "", engineStartsWithCore);
  open(machine);
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  EXPECT_EQ(queueStep({{Do::selectDisk, lu_api_get(Ask::disk)}, {Do::makeDynamic, 0}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // sfdisk reads this from the image, without the engine; 42 is the type that Windows gives
  // partitions of dynamic disks.
  EXPECT_EQ(outputOf("sfdisk --part-type " + disk.path() + " 1"), "42\n");
}
