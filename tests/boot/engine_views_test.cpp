// The views over the running engine, against what the tools put on the disks.
#include <gmock/gmock.h>

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/file_sector.h"
#include "boot/installed_disk.h"
#include "boot/made_views.h"
#include "boot/views/finders.h"
#include "engine/api_support.h"
#include "engine/backup_support.h"
#include "fdisk/buffer.h"
#include "resizer/fs_type.h"
#include "support/disk_group.h"
#include "support/volume.h"

using namespace kel;

namespace {

// Starts an engine on two disk images and keeps views of them: disks[0] is the MBR disk and
// disks[1] the GPT disk, in the order of the paths. Tables and file system are written before the
// engine starts, so the views tell what the tools wrote.
struct EngineViews : testing::Test {
  EngineViews() {
    mbr.sfdisk(
        "label: dos\nlabel-id: 0x1234abcd\nstart=2048,size=32768,type=e,bootable\nstart=40960,size=20480,type=5\n"
        "start=43008,size=2048,type=ef\n");
    // The volume has 16 MiB, that is 32768 sectors, just what the first partition holds. One
    // reserved sector and no alignment give the layout that getFirstDataSector is tested against.
    mbr.put(makeVolume("mkfs.fat -F 16 -a -R 1 -s 4 -n DATA -i 0A0B0C0D", 16 << 20), 2048);
    gpt.sfdisk(
        "label: gpt\nlabel-id: 0B2394A9-095E-487D-8D48-719ECD4D78CA\nstart=2048,size=2048,type=L\n"
        "start=4096,size=2048,type=U,uuid=36BE3955-63BF-4068-A6AB-00195CCA3A22\n");
    engine.emplace(mbr.path() + ":" + gpt.path());
    computer = makeEngineWorkspace()->getCurrentComputer();
    disks = all(computer->getDisks());
  }

  // Members are destroyed from the last to the first: the views go before the engine, and the
  // engine before the images it works on.
  DiskImage mbr{65536}, gpt{16384};
  std::optional<Recovery> engine;
  ComputerPtr computer;
  std::vector<DiskPtr> disks;
};

/// "number start count", then what it is marked as.
std::string describe(const PartitionPtr& partition) {
  return std::to_string(partition->getNumber(0)) + " " + std::to_string(partition->getStartSector()) + " " +
         std::to_string(partition->getSectorCount()) + (partition->getEngineFlag2() ? " active" : "") +
         (partition->getEngineFlag131() ? " esp" : "");
}

}  // namespace

TEST_F(EngineViews, ShowWhatTheTablesAndFileSystemsSay) {
  std::vector<std::string> listed;
  for (const PartitionPtr& partition : partitionsOf(*computer)) listed.push_back(describe(partition));
  // The extended partition at 40960 is not listed. The logical one inside it has number 5, as 1 to
  // 4 belong to the primary entries of an MBR.
  EXPECT_THAT(listed,
              testing::ElementsAre("1 2048 32768 active", "5 43008 2048 esp", "1 2048 2048", "2 4096 2048 esp"));

  EXPECT_EQ(disks[0]->getEngineValue266(), Scheme::mbr);
  EXPECT_EQ(disks[0]->getEngineValue261(), 0x1234ABCDu);
  EXPECT_EQ(disks[0]->getSectorCount(), 65536u);
  EXPECT_EQ(disks[1]->getDiskGuid(), guidOf("0B2394A9-095E-487D-8D48-719ECD4D78CA"));
  // The second partition has the sectors 4096 to 4096 + 2048 - 1 = 6143, so 6143 is its last and
  // 6144 already lies outside.
  EXPECT_EQ(disks[1]->findPartitionContaining(6143)->getPartitionGuid(),
            guidOf("36BE3955-63BF-4068-A6AB-00195CCA3A22"));
  EXPECT_EQ(disks[1]->findLocationContaining(6144), nullptr);

  const PartitionPtr fat = disks[0]->findPartitionAt(2048);
  EXPECT_EQ(fat->getFileSystemType(), resizer::FSType::fat16);
  EXPECT_EQ(fat->getLabel(), u"DATA");
  // These are the bytes as they lie on the disk, the lowest first.
  EXPECT_EQ(fat->getSerialNumber(), "\x0D\x0C\x0B\x0A");
  // One reserved sector, two FATs of 32 sectors, and a root directory whose 512 entries of 32
  // bytes take 32 sectors: the data begins at 97, counted from the start of the partition.
  EXPECT_EQ(fat->getFirstDataSector(), 1u + 2 * 32 + 32);

  PartitionPtr partition;
  DiskPtr disk;
  ASSERT_TRUE(computer->findByStrId(fat->getStrId(), partition, disk).ok());
  EXPECT_TRUE(samePartition(partition, fat));
  // partition still holds the FAT volume from the call before, so this also shows that the id of a
  // disk clears it.
  ASSERT_TRUE(computer->findByStrId(disks[1]->getStrId(), partition, disk).ok());
  EXPECT_TRUE(!partition && samePartitionLocation(disk, disks[1]));
  EXPECT_EQ(computer->findByStrId(u"nothing", partition, disk).describe(), u"Unable to resolve strid: nothing");
}

TEST(ArchivedDisk, TellsItsSignatureAndSectorsWithoutADescription) {
  DiskImage disk(8192);
  disk.sfdisk("label: dos\nlabel-id: 0x1234abcd\nstart=2048,size=4096,type=83");
  Backup backup;
  backUp(disk.path(), backup);
  // Marked before the archive is opened, so the signature and the last sector have to be found
  // without the description.
  backup.isUndescribed = true;
  const Recovery engine("");
  const DiskPtr archived = engineViews().createDiskInfo(openArchive(backup));
  EXPECT_EQ(archived->getEngineValue261(), 0x1234ABCDu);
  EXPECT_EQ(archived->getSectorAccess()->lastSector(), 8191u);
}

TEST_F(EngineViews, LeaveSelectionAndQueueAsTheyAre) {
  lu_api_set(EngineCommand::setTrialMode, 0);
  // A selection that the views must leave alone: the second disk, then its partition at 4096.
  lu_api_set(EngineCommand::selectDisk, engineNumberOf(disks[1]->getIdentifier()));
  lu_api_set(EngineCommand::selectHolderAtSector, 4096);
  const std::uint64_t queued = lu_api_get(EngineQuery::journalLength);

  for (const PartitionPtr& partition : partitionsOf(*computer)) partition->getDisk()->getEngineValue261();
  const WorkspacePtr workspace = makeEngineWorkspace();
  workspace->saveSelection();
  // Moves the selection to the other disk, so that restoreSelection has something to bring back.
  lu_api_set(EngineCommand::selectHolderId, engineNumberOf(disks[0]->findPartitionAt(2048)->getIdentifier()));
  workspace->restoreSelection();

  EXPECT_EQ(lu_api_get(EngineQuery::journalLength), queued);
  EXPECT_EQ(lu_api_get(EngineQuery::firstSector), 4096u);
  EXPECT_EQ(lu_api_get(EngineQuery::trialMode), 0u);
  EXPECT_FALSE(workspace->canUndo());
  lu_api_set(EngineCommand::beginStep, 0);
  EXPECT_TRUE(workspace->canUndo());
}

TEST_F(EngineViews, WriteOnlyInsideThePartition) {
  Fdisk::AlignedBuffer sectors(1024);
  std::ranges::fill(sectors.bytes(), std::byte{0x55});
  const PartitionPtr partition = disks[1]->findPartitionAt(2048);
  // Sectors count from the start of the partition, which has 2048 of them. Two from 2047 on would
  // reach into the next partition and are refused; one is the last, sector 2048 + 2047 = 4095 of
  // the disk.
  EXPECT_TRUE(partition->transferSectors(IoOp::Write, 2047, sectors.data(), 2).failed());
  EXPECT_TRUE(partition->transferSectors(IoOp::Write, 2047, sectors.data(), 1).ok());
  EXPECT_EQ(gpt.sector(4095)[0], std::byte{0x55});
  EXPECT_EQ(gpt.sector(4096)[0], std::byte{0});
}

TEST_F(EngineViews, TheBootExtensionKeepsTheTableAndNeverReplacesBootCode) {
  MadeDisk source;
  // Points to source without owning it, so source must outlive it, and the BIOS number set below
  // is seen through it.
  const DiskPtr loaderDisk(DiskPtr(), &source);
  EXPECT_EQ(disks[0]->applyBootExtension(loaderDisk, 77, nullptr).code(), 0x600002u);
  source.biosNumber = 0x81;

  const std::vector<std::byte> before = mbr.sector(0);
  std::vector<std::byte> built(512);
  // With a buffer, the new sector goes there and the disk stays as it is. With nullptr, as further
  // down, it is written to the disk.
  ASSERT_TRUE(disks[0]->applyBootExtension(loaderDisk, 77, built.data()).ok());
  EXPECT_EQ(mbr.sector(0), before);
  // The 77 of the call lands at byte 426 and the BIOS number at 434. From 440 on lie the disk
  // signature, the partition table and the end mark, which must stay.
  EXPECT_EQ(built[426], std::byte{77});
  EXPECT_EQ(built[434], std::byte{0x81});
  EXPECT_TRUE(std::equal(built.begin() + 440, built.end(), before.begin() + 440));

  ASSERT_TRUE(disks[0]->applyBootExtension(loaderDisk, 77, nullptr).ok());
  EXPECT_EQ(mbr.sector(0), built);

  // Starts from the sector as it was without the extension, so the byte at 430 is the one reason
  // to refuse.
  std::vector<std::byte> withCode = before;
  withCode[430] = std::byte{0x90};
  mbr.setSector(0, withCode);
  EXPECT_TRUE(disks[0]->applyBootExtension(loaderDisk, 77, nullptr).failed());
  EXPECT_EQ(mbr.sector(0), withCode);
}

TEST_F(EngineViews, AFolderTellsWhereItLies) {
  const auto root = disks[0]->findPartitionAt(2048)->openRootDirectory();
  const LocationPtr location = computer->locateFileObject(*root);
  ASSERT_TRUE(location);
  EXPECT_TRUE(samePartitionLocation(location->getDisk(), disks[0]));
  // The location is that of the whole partition, not of the sectors that the folder itself takes
  // up.
  EXPECT_EQ(location->getStartSector(), 2048u);
  EXPECT_EQ(location->getSectorCount(), 32768u);
}

TEST_F(EngineViews, ALabelIsWrittenWhenItsViewGoes) {
  // Asks the image, not the engine: 1048576 is 2048 * 512, where the partition begins, and -p
  // makes blkid probe there instead of using its cache.
  const auto label = [&] { return outputOf("blkid -p -O 1048576 -s LABEL -o value " + mbr.path()); };
  PartitionPtr fat = disks[0]->findPartitionAt(2048);
  EXPECT_TRUE(fat->setLabel(u"OTHER").ok());
  EXPECT_EQ(label(), "DATA\n");
  fat.reset();
  EXPECT_EQ(label(), "OTHER\n");
}

TEST(EngineViewsOfAGroup, ShowAVolumeWhereItsFirstExtentLies) {
  Volume volume("mkfs.fat -F 16 -s 4 -n MIRROR", 10 << 20, 512);
  volume.run("echo text | MTOOLS_SKIP_CHECK=1 mcopy -i {} - ::FILE.TXT");
  DynamicDisks images;
  images.addMirror(volume);
  const Recovery engine(images.image(1).path() + ':' + images.image(2).path(), {}, engineStartsWithCore);

  const std::vector<PartitionPtr> partitions = partitionsOf(*makeEngineWorkspace()->getCurrentComputer());
  ASSERT_EQ(partitions.size(), 1u);
  const PartitionPtr& mirror = partitions[0];
  const auto locations = mirror->getLocations();
  ASSERT_EQ(locations.size(), 2u);
  // The disk and the start sector of a mirror are those of its first extent; the other copy begins
  // at 2082 on its own disk.
  EXPECT_TRUE(samePartitionLocation(mirror->getDisk(), locations[0]->getDisk()));
  EXPECT_EQ(mirror->getStartSector(), 63u);
  EXPECT_EQ(locations[1]->getStartSector(), 2082u);

  Fdisk::AlignedBuffer sector(512);
  EXPECT_TRUE(mirror->transferSectors(IoOp::Read, 0, sector.data(), 1).ok());
  EXPECT_TRUE(std::ranges::equal(sector.bytes(), volume.sector(0)));
  const auto root = mirror->openRootDirectory();
  EXPECT_TRUE(root && root->openRead(u"FILE.TXT", true));
}

TEST(FileSector, IsTheSectorOfTheDiskThatHoldsTheByte) {
  InstalledDisk disk("label: dos\n,4M,1\n,4M,7\n");
  // A multiple of 512, so "here" opens sector 40 of the file. position + 3 is the last byte of
  // that word, and the sector found must still begin with the word.
  constexpr std::uint64_t position = 40 * 512;
  const Files files = {{"loader", std::string(position, 'a') + "here" + std::string(5000, 'b')}};
  disk.fillFat(1, files);
  disk.fillNtfs(2, files);
  const Recovery engine(disk.path());
  for (const PartitionPtr& partition : partitionsOf(*makeEngineWorkspace()->getCurrentComputer())) {
    const auto file = partition->openRootDirectory()->openRead(u"loader");
    std::uint64_t sector = 0;
    ASSERT_EQ(fileSectorOnPartition(*partition, *file, position + 3, sector).code(), 0u);
    // The number found counts from the start of the disk, not of the partition, so the image can
    // be read with it directly.
    EXPECT_EQ(std::memcmp(disk.sector(sector).data(), "here", 4), 0);
    EXPECT_TRUE(fileSectorOnPartition(*partition, *file, 1 << 20, sector).failed()) << "behind its end";
  }
}
