// The repairs after the engine's other operations than putting back.
#include "boot/repair/boot_restore.h"

#include <gmock/gmock.h>

#include "boot/installed_disk.h"
#include "boot/repair/repairs.h"
#include "boot/windows_files.h"
#include "engine/api_support.h"
#include "resizer/fs_type.h"
#include "support/firmware_folder.h"
#include "support/memory_disk.h"

using namespace kel;
namespace Do = EngineCommand;

TEST(BootRestore, TheEntryOfADeletedPartitionGoesAndAStepThatWasTakenBackStaysUndone) {
  InstalledDisk disk("label: gpt\n,4M,U\n,4M,U\n");
  const FirmwareFolder firmware;
  for (const unsigned number : {1, 2}) {
    const MadePartition& esp = disk.was(number);
    firmware.put("Boot000" + std::to_string(number),
                 makeBootEntry(u"Some", makeGptNode(esp.guid, number, esp.start, esp.count)));
  }
  firmware.setOrder({1, 2});
  {
    const Recovery engine(disk.path());
    lu_api_set(Do::setTrialMode, 0);
    for (const unsigned number : {1, 2}) {
      // Each deletion is a step of its own, so takeBack() undoes just the second one. Partition 1
      // is gone, partition 2 stays, and one boot entry is left to remove.
      lu_api_set(Do::beginStep, 0);
      lu_api_set(Do::selectDiskBySystemNumber, 1);
      lu_api_set(Do::selectPartitionNumber, number);
      lu_api_set(Do::deletePartition, 0);
    }
    ASSERT_TRUE(Recovery::takeBack().ok());
    EXPECT_EQ(lu_api_bootRestore().changes.size(), 1u);
    EXPECT_TRUE(lastError().ok());
  }
  EXPECT_THAT(listPartitions(disk), testing::ElementsAre(testing::Field(&ListedPartition::number, 2)));
  EXPECT_FALSE(firmware.variables().contains("Boot0001"));
  EXPECT_TRUE(firmware.variables().contains("Boot0002"));
}

TEST(BootRestore, AWindowsThatMovedIsFollowedUnlessItIsInAnArchiveOrNotAskedFor) {
  for (const std::string_view how : {"repaired", "archive", "not asked for"}) {
    const auto workspace = std::make_shared<MadeWorkspace>();
    const auto computer = workspace->add();
    computer->archive = how == "archive";
    const auto windows = computer->add()->add(2048, 1000, resizer::FSType::ntfs);
    Files files = windowsFiles(*windows);
    files.merge(biosBootFiles(makeStore(bcdDeviceOf(*windows), {{u"Moved", bcdDeviceOf(*windows)}})));
    for (const auto& [path, contents] : files) windows->files->put(path, contents);
    // Taken while Windows still starts at 2048. mountedDeviceOf() below sees 4096, so the two
    // values differ and tell whether the registry has followed the move.
    const std::string before = mountedDeviceOf(*windows);

    const auto restorer = createBootRestore();
    // prepare() gets the workspace before the move and restore() the same object after it, so the
    // change of start has to come between the two calls.
    restorer->prepare(workspace);
    windows->start = 4096;
    // With both further arguments empty nothing may be repaired; without them restore() goes by
    // its defaults.
    const BootReport report =
        how == "not asked for" ? restorer->restore(workspace, {}, {}) : restorer->restore(workspace);

    EXPECT_EQ(report.changes.size(), how == "repaired" ? 2u : 0u) << how;
    EXPECT_EQ(
        hiveValue(windows->files->contents("Windows/System32/config/SYSTEM"), "\\MountedDevices", "\\DosDevices\\C:"),
        how == "repaired" ? mountedDeviceOf(*windows) : before);
  }
}

TEST(BootRestore, TellsThatTheStartManagerStaysOutWhereNoDisksAreListed) {
  // Stands for a computer whose disks can't be listed: it gives null instead of an iterator.
  struct : MadeComputer {
    IteratorPtr<disk_info> getDisksFiltered(const PitId&) const override { return nullptr; }
  } blind;
  MadeWorkspace workspace;
  blind.identifier = workspace.add()->identifier;
  // blind lives on the stack, so the pointer gets a deleter that does nothing.
  const ComputerPtr computer(&blind, [](auto*) {});
  RestoreContext context;
  BootReport report;
  RepairRun run(context, computer, lu_api_boot_restore::whole, report);
  // As long as no activation is noted for this computer, the missing list doesn't matter. With
  // one, it has to be reported instead of passed over.
  EXPECT_NO_THROW(recoverMakerLoader(run)) << "it never had one";
  context.loaderActivations = {{.computer = blind.identifier}};
  try {
    recoverMakerLoader(run);
    FAIL();
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.code(), BootError::disksNotListed);
  }
}

TEST(BootRestore, TheStartManagerOfACopiedDiskIsActivatedAgain) {
  const auto before = std::make_shared<MadeWorkspace>(), now = std::make_shared<MadeWorkspace>();
  const auto archive = before->add(), computer = now->add();
  const auto original = archive->add(), copy = computer->add();
  const auto partition = copy->add(2048, 1000, resizer::FSType::fat32);
  // The damaged image makes the activation fail, so one trouble in the report shows that it was
  // tried, and none shows that it was not.
  partition->files->put("Trellick/qldr.bin", "an image that is damaged");
  partition->origin = original->add(2048, 1000)->identifier;
  for (const bool isCopy : {false, true}) {
    copy->related = isCopy ? original->identifier : nullptr;
    // The activation names its partition in one run and leaves it empty in the other. Both must
    // end alike, as the disk and the sector 2048 are still named.
    for (const PartitionId& onArchive : {partition->origin, PartitionId()}) {
      const RestoreContext context{before, now, {}, {{archive->identifier, onArchive, original->identifier, 2048}}};
      BootReport report;
      RepairRun run(context, computer, lu_api_boot_restore::whole, report);
      recoverMakerLoader(run);
      EXPECT_EQ(report.troubles.size(), isCopy ? 1u : 0u);
    }
  }
}

TEST(BootRestore, ABootSectorLearnsWhereItLiesOnce) {
  MemoryDisk sectors(400);
  MadeWorkspace workspace;
  const auto disk = workspace.add()->add();
  disk->sectors = &sectors;
  const auto partition = disk->add(0x123, 10, resizer::FSType::ntfs);

  disk->biosNumber = 0;  // as on most systems
  EXPECT_TRUE(restoreBootSectorGeometry(partition).changed);
  // These are bytes 0x18 to 0x1F, each number with its lowest byte first: 63 sectors per track,
  // 255 heads, and 0x123 as the sector where the partition starts.
  const std::uint8_t place[] = {63, 0, 255, 0, 0x23, 0x01, 0, 0};
  EXPECT_EQ(std::memcmp(sectors.sector(0x123).data() + 0x18, place, sizeof place), 0);
  // The sector already holds these values, so a second run must report no change.
  EXPECT_FALSE(restoreBootSectorGeometry(partition).changed);

  sectors.unreadable = {0x123};
  EXPECT_EQ(restoreBootSectorGeometry(partition).error.code(), 0x390011u);
}

TEST(BootRestore, TheSpareBootSectorLearnsItToo) {
  const struct {
    std::uint32_t fileSystem;
    std::size_t fieldAt;  // names the spare
    bool isOthers, isPowerLost;
  } cases[] = {{resizer::FSType::ntfs, 40, false, false},
               {resizer::FSType::fat32, 50, false, false},
               {resizer::FSType::fat32, 50, true, false},
               {resizer::FSType::ntfs, 40, false, true}};
  for (const auto& c : cases) {
    // The partition has 7 sectors, so a spare at 6 is its last one and lies at sector 63 + 6 = 69.
    // On NTFS the 6 is the count of sectors at byte 40, on FAT32 the place of the spare at byte
    // 50.
    constexpr unsigned start = 63, spare = 6;
    MemoryDisk sectors(100);
    MadeWorkspace workspace;
    const auto disk = workspace.add()->add();
    disk->sectors = &sectors;
    const auto partition = disk->add(start, 7, c.fileSystem);
    const auto first = sectors.sector(start), copy = sectors.sector(start + spare);
    first[c.fieldAt] = std::byte{spare};
    std::ranges::copy(first, copy.begin());
    // One other byte makes it differ from the first sector, so it isn't taken for its spare and
    // must stay as it is.
    if (c.isOthers) copy[100] = std::byte{1};
    // sector() gives a view into the disk, so the old bytes need a copy of their own.
    const std::vector<std::byte> before(copy.begin(), copy.end());
    // One write is enough for the first sector, and the one to the spare fails. This also holds
    // the order: the sector that the system starts from is written first.
    if (c.isPowerLost) sectors.writesLeft = 1;

    EXPECT_EQ(restoreBootSectorGeometry(partition).error.failed(), c.isPowerLost);
    EXPECT_EQ(first[0x1C], std::byte{start}) << "it starts in any case";
    EXPECT_TRUE(std::ranges::equal(copy, c.isOthers || c.isPowerLost ? std::span<const std::byte>(before) : first));
  }
}
