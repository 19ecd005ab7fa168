// Volumes of a disk group through the queue: made, copied and formatted, taken back and carried out.
#include <gmock/gmock.h>

#include <map>

#include "engine/backup_support.h"
#include "engine/bridge/create_dynamic_volume.h"
#include "engine/bridge/easy_volumes.h"
#include "engine/bridge/local_computer.h"
#include "engine/emulated_machine.h"
#include "engine/files/open_partition.h"
#include "engine/marked_partitions.h"
#include "engine/model/computer.h"
#include "engine/model/model.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/group/store.h"
#include "resizer/fs_type.h"
#include "support/disk_group.h"
#include "support/volume.h"
#include "texts/engine_errors.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;
namespace FSType = resizer::FSType;
using Fdisk::LdmVolType;
using namespace Fdisk::Ldm;
using testing::ElementsAre;
using testing::HasSubstr;

// In sectors: 10 MiB, the length of the mirrored volume and of most of what the tests make beside
// it.
constexpr std::uint64_t size = 20480;

/// Two dynamic disks with a mirrored volume that holds a file, and one with a partition.
class QueueOfGroup : public testing::Test {
 protected:
  // The file has to be in the volume before the group is made from it. The members are complete by
  // then, as they are initialized before the body runs.
  QueueOfGroup() {
    original.run("echo text | MTOOLS_SKIP_CHECK=1 mcopy -i {} - ::FILE.TXT");
    disks.addMirror(original);
    plain.sfdisk("2048,40960,7");
  }

  // The order matters, since tests refer to the disks by number.
  std::string paths() const { return disks.image(1).path() + ':' + disks.image(2).path() + ':' + plain.path(); }

  // Selecting 0 puts the walk before the first disk. It ends at the group's disk, which stays
  // selected, or returns 0 if there is none.
  static std::uint64_t groupDisk() {
    lu_api_set(Do::selectDisk, 0);
    do {
      lu_api_set(Do::nextDisk, 1);
    } while (lu_api_get(Ask::disk) && !lu_api_get(Ask::isVolumeDisk));
    return lu_api_get(Ask::disk);
  }
  /// By their ids: "20480 of 13".
  static std::map<std::uint64_t, std::string> shown() {
    // The walk moves the engine's selection, so callers have to select what they need after it.
    // The map is sorted by id: begin() is the lowest and rbegin() the highest.
    std::map<std::uint64_t, std::string> volumes;
    lu_api_set(Do::selectDisk, groupDisk());
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
      // Free space is a holder too, but it is no volume.
      if (!lu_api_get(Ask::isPartition)) continue;
      volumes[lu_api_get(Ask::holderId)] =
          std::to_string(lu_api_get(Ask::sectorCount)) + " of " + std::to_string(lu_api_get(Ask::fileSystem));
    }
    return volumes;
  }

  /// What the volumes of the group are by now.
  std::vector<LdmVolType> types() const {
    // This reads the database from the disks and not the engine's model, so a change that is only
    // queued doesn't show here.
    std::vector<LdmVolType> types;
    for (const LdmVolume& volume : disks.read().volumes()) types.push_back(volume.volType);
    return types;
  }
  // The number is the volume's place in the group as it is stored, not its id in the engine. The
  // volume is read sector by sector through the group's layout into a plain file, which the FAT
  // tools can open.
  std::string checkVolume(std::size_t number) const {
    const LdmDiskGroup group = disks.read();
    const LdmVolume volume = group.volumes().at(number);
    std::vector<std::byte> bytes =
        VolumeOfGroup(group, *group.records.findRecordByRid(volume.rid), disks.sectors()).read(0, volume.size);
    Volume copy(bytes.size());
    EXPECT_TRUE(copy.io(IoOp::Write, 0, bytes.data(), volume.size).ok());
    // The semicolon lets mdir run even if fsck.fat complains. Tests look for "0 files" from the
    // one and for names of files from the other.
    return outputOf("fsck.fat -n " + copy.path() + "; MTOOLS_SKIP_CHECK=1 mdir -b -i " + copy.path() + " ::");
  }

  DynamicDisks disks;
  // Clusters of 4 sectors make about 5100 of them out of 20480 sectors, enough for FAT16, which
  // starts at 4085.
  Volume original{"mkfs.fat -F 16 -s 4 -n MIRROR", size * 512, 512};
  // Its partition ends at sector 43008 of 131072, which leaves room for a volume to be copied
  // here.
  DiskImage plain{131072};
};

}  // namespace

TEST_F(QueueOfGroup, TellsItsDisksFromOthers) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  // 0xEE is the type of a GPT's protective entry in the MBR, and 0x42 is that of a dynamic disk.
  constexpr std::uint8_t protective = 0xEE, dynamic = 0x42;
  std::vector<int> found;
  for (const stddisk* disk = nextDisk(nullptr); disk; disk = disk->next) {
    // The group appears in the list as a disk of its own, with no sectors to detect anything from.
    if (disk->isDynamicVolumeDisk()) continue;
    Fdisk::Computer* core = dynamic_cast<plain_computer&>(*disk->getComputer()).coreComputer();
    // The question is the same for all three, 0xEE. A dynamic disk answers with 0x42 instead,
    // while the plain one gives the type back as it was.
    found.push_back(Fdisk::detectDynamicDisk(core, protective, disk->getNumber()));
  }
  EXPECT_THAT(found, ElementsAre(dynamic, dynamic, protective));
}

/// Its partitions have the GUIDs of the original's.
TEST_F(QueueOfGroup, ShowsThePartitionsOfADisksCopy) {
  // Two partitions with one GUID are reported at different starts, first in one order and then in
  // the other. An id has to stay with its start whichever comes first.
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  stddisk& group = *findDiskByNumber(static_cast<std::uint32_t>(groupDisk()));
  stddisk& disk = *findDiskBySystemNumber(getLocalComputer(), 2);
  const Common::Guid guid{1}, type = Fdisk::GptType::basicData;
  const auto idsAfter = [&](const std::vector<std::uint64_t>& starts) {
    // A scan begins with every holder in doubt. Those that the visitor meets are confirmed, and
    // only these go into the answer.
    for (holder* item = group.holders.head; item; item = item->link.next) item->unconfirmed = true;
    for (const std::uint64_t start : starts) {
      Fdisk::GptLocation partition(disk.getNumber(), start, 100, 0, guid, type, disk);
      Fdisk::Old::PortionFillGuid(group).visitGpt(partition);
    }
    std::map<std::uint64_t, std::uint32_t> ids;
    for (const holder* item = group.holders.head; item; item = item->link.next) {
      if (!item->unconfirmed) ids[item->getExtents().front().first] = item->getId();
    }
    return ids;
  };
  const auto both = idsAfter({5000, 6000});
  EXPECT_EQ(both.size(), 2u);
  EXPECT_EQ(idsAfter({6000, 5000}), both);
}

/// Two computers had one each, and only now both are shown.
TEST_F(QueueOfGroup, TellsTheHalvesOfAMirrorApart) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  stddisk& group = *findDiskByNumber(static_cast<std::uint32_t>(groupDisk()));
  // This plays one scan that meets the given halves in the given order. Both carry the same volume
  // GUID, so the disk is what tells them apart.
  const auto idsAfter = [&](const std::vector<std::uint32_t>& halves) {
    for (holder* item = group.holders.head; item; item = item->link.next) item->unconfirmed = true;
    for (const std::uint32_t disk : halves) {
      Fdisk::LdmLocation half({{0, {disk, 100, 100}}}, nullptr, false, false);
      half.volumeGuid = {1};
      half.volumeType = LdmVolType::Simple;
      half.state = static_cast<std::uint32_t>(LdmVolumeState::Healthy);
      Fdisk::Old::PortionFillGuid(group).visitLdm(half);
    }
    std::map<std::uint32_t, std::uint32_t> ids;
    for (const holder* item = group.holders.head; item; item = item->link.next) {
      if (!item->unconfirmed) ids[item->getExtents().front().diskId] = item->getId();
    }
    return ids;
  };
  const std::uint32_t first = nextDisk(nullptr)->getNumber(), second = nextDisk(nextDisk(nullptr))->getNumber();
  // The initializers run from left to right: the second half is known alone before the first
  // appears and is visited ahead of it. Matching by GUID alone would give the second one's id to
  // the newcomer.
  const auto before = idsAfter({second}), after = idsAfter({first, second});
  ASSERT_EQ(after.size(), 2u);
  EXPECT_EQ(after.at(second), before.at(second)) << "what is known of a volume goes by its id";
}

TEST_F(QueueOfGroup, SaysThatAnIdentifierMayMeanTheOtherHalfOfAMirror) {
  // This has to happen before the engine opens the images. With its disks on different hosts, the
  // mirror is shown as two volumes.
  changeHost(disks.image(1), *disks.read().findDiskById(1));
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const auto halves = shown();
  EXPECT_EQ(halves.size(), 2u);
  for (const auto& [id, half] : halves) {
    lu_api_set(Do::selectHolderId, id);
    // The text is copied into a string of the test's own, which has to live until the selection
    // below has read it.
    const Common::WString text = reinterpret_cast<const char16_t*>(lu_api_get(Ask::partitionIdentifier));
    lu_api_set(Do::selectPartitionByIdentifier, reinterpret_cast<std::uint64_t>(text.c_str()));
    // Both halves have the same identifier, so choosing either by it has to report the doubt.
    // Their ids still differ.
    EXPECT_EQ(lastError().code(), EngineError::identifierUncertain);
  }
}

TEST_F(QueueOfGroup, MakesAndCopiesVolumes) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const auto before = shown();
  ASSERT_EQ(before.size(), 1u);
  // Both are kept because the calls of shown() and groupDisk() further down change the selection.
  const std::uint64_t mirror = before.begin()->first, group = groupDisk();
  const std::string ofFat = std::to_string(size) + " of " + std::to_string(FSType::fat16);
  EXPECT_EQ(before.at(mirror), ofFat);

  EXPECT_EQ(queueStep({{Do::selectDisk, group}, {Do::createPartition, 0}, {Do::setLength, size}}).describe(), u"");
  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::copyPartition, 0}, {Do::setOperationDisk, group}}).describe(),
            u"");
  // The source is the partition of the plain disk, which has the id 7 when both dynamic disks are
  // open. It was never formatted, hence no file system.
  EXPECT_EQ(queueStep({{Do::selectHolderId, partitionAt(2048, 7)},
                       {Do::copyPartition, 0},
                       {Do::setFileSystem, FSType::none},
                       {Do::setOperationDisk, group}})
                .describe(),
            u"");
  const auto planned = shown();
  // The mirror and three planned volumes. Taking back removes the last step, the copy of the plain
  // partition, and leaves three.
  EXPECT_EQ(planned.size(), 4u);
  Recovery::takeBack();
  EXPECT_EQ(shown().size(), 3u);
  EXPECT_EQ(types(), std::vector{LdmVolType::Mirrored}) << "nothing is written before the commit";

  EXPECT_EQ(Recovery::commit().describe(), u"");
  // The copy of a mirrored volume is mirrored as well, though the step doesn't ask for it.
  EXPECT_THAT(types(), ElementsAre(LdmVolType::Mirrored, LdmVolType::Simple, LdmVolType::Mirrored));
  // Volume 0 is the original, 1 the new empty one and 2 the copy with the file.
  EXPECT_THAT(checkVolume(1), HasSubstr("0 files"));
  EXPECT_THAT(checkVolume(2), HasSubstr("FILE.TXT"));
  // ldmtool lists the GUIDs of the groups that it can read, so a hyphen shows that another program
  // still accepts the database.
  EXPECT_THAT(disks.ldmtool("scan"), HasSubstr("-"));
  const auto after = shown();
  EXPECT_EQ(after.size(), 3u);
  // The plan also held the id of the step taken back, so this checks that the ids are among the
  // planned ones, not that the sets are equal.
  for (const auto& [id, volume] : after) {
    EXPECT_TRUE(planned.contains(id)) << "a volume keeps the id that it was planned with";
    EXPECT_EQ(volume, ofFat);
  }
}

TEST_F(QueueOfGroup, LeavesOtherVolumesOpen) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t mirror = shown().begin()->first;
  // The result is null if the volume can't be opened, and the reason is dropped.
  const auto open = [](std::uint64_t id) {
    Common::Error why;
    return FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, static_cast<std::uint32_t>(id),
                                                 FileSystemMountHandler::Mode::any, why);
  };
  EXPECT_EQ(queueStep({{Do::selectDisk, groupDisk()}, {Do::createPartition, 0}, {Do::setLength, size}}).describe(),
            u"");
  // The new volume is only planned and has nothing on the disks to open. The step must not keep
  // the mirror from being opened.
  for (const auto& [id, volume] : shown()) EXPECT_EQ(open(id) != nullptr, id == mirror);

  const auto root = open(mirror);
  ASSERT_TRUE(root && root->openRead(u"FILE.TXT", true));
  // The root was opened while the disk was there. Once the disk is removed from the model, the
  // same call on the same root has to fail.
  getLocalComputer()->removeDisk(*findDiskBySystemNumber(getLocalComputer(), 2));
  EXPECT_FALSE(root->openRead(u"FILE.TXT", true));
}

TEST_F(QueueOfGroup, FormatsVolumesInTheirPlace) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t mirror = shown().begin()->first;
  // The engine takes texts as addresses in a 64-bit number. A literal lives as long as the
  // program, so the queue may read it late.
  const auto label = reinterpret_cast<std::uint64_t>(u"NEWNAME");
  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::setLabel, label}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_THAT(checkVolume(0), testing::AllOf(HasSubstr("FILE.TXT")));

  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::convertToCopy, FSType::fat16}}).describe(), u"");
  // Formatting is still only queued here, so the file must be there until the commit, after which
  // the volume is empty.
  EXPECT_THAT(checkVolume(0), HasSubstr("FILE.TXT"));
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_THAT(checkVolume(0), HasSubstr("0 files"));
  EXPECT_EQ(shown().begin()->first, mirror);
}

/// FAT16 with clusters of one sector ends at 32 MiB.
TEST_F(QueueOfGroup, MakesNoVolumeMuchLongerThanItsFileSystem) {
  // 32 MiB are 65536 sectors, and the longest volume is one MiB more, 67584. The longer one has 44
  // MiB.
  constexpr std::uint64_t longest = 67584, longer = 90112;
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t group = groupDisk();
  // New volumes get higher ids, so the last in the map is the newest. shown() runs before the
  // selection, as its argument, and so can't disturb it.
  const auto newest = [] {
    lu_api_set(Do::selectHolderId, shown().rbegin()->first);
    return lu_api_get(Ask::sectorCount);
  };
  // No length is given, so the size of the clusters decides it.
  EXPECT_EQ(queueStep({{Do::selectDisk, group}, {Do::createPartition, 0}, {Do::setSectorsPerBlock, 1}}).code(), 0u);
  EXPECT_EQ(newest(), longest);
  Recovery::takeBack();
  // Here no size of clusters is given, and the length asked for is kept exactly.
  EXPECT_EQ(queueStep({{Do::selectDisk, group}, {Do::createPartition, 0}, {Do::setLength, longer}}).code(), 0u);
  EXPECT_EQ(newest(), longer);

  const std::uint64_t volume = shown().rbegin()->first;
  // Clusters of one sector would leave about 12 of the 44 MiB unused. The same step is refused
  // without the flag and accepted with it.
  for (const bool isAllowed : {false, true}) {
    const Common::Error refusal = queueStep({{Do::selectHolderId, volume},
                                             {Do::convertToCopy, FSType::fat16},
                                             {Do::setFlag111, isAllowed},
                                             {Do::setSectorsPerBlock, 1}});
    EXPECT_EQ(refusal.code(), isAllowed ? 0 : EngineError::sizesUnknown);
    Recovery::takeBack();
  }
}

// In the first round the mirror's second disk is absent. In the second both are there, but one
// also carries the superblock of a Linux software RAID. Either way the volume may be shown but not
// changed.
TEST_F(QueueOfGroup, WritesToNoVolumeThatLacksADiskOrMayHaveLostOneToARaid) {
  for (const bool hasBoth : {false, true}) {
    SCOPED_TRACE(hasBoth);
    // 128 words of 32 bits fill a sector: the magic number, then version 1. Word 36, at byte 144,
    // says where the superblock itself lies, and sector 8 is 4096 bytes from the start.
    std::array<std::uint32_t, 128> superblock{0xA92B4EFC, 1};
    superblock[36] = 8;  // its own sector
    if (hasBoth) disks.image(1).setSector(8, std::as_bytes(std::span(superblock)));
    const Recovery recovery(hasBoth ? paths() : disks.image(1).path() + ':' + plain.path(), {}, engineStartsWithCore);
    const std::string before = runTool("cksum <" + disks.image(1).path());
    // With one disk fewer the plain disk gets a lower id.
    const std::uint64_t mirror = shown().begin()->first, plainDisk = hasBoth ? 7 : 5;
    const auto label = reinterpret_cast<std::uint64_t>(u"NEWNAME");
    for (const auto& change :
         {std::pair{Do::setLabel, label}, std::pair{Do::convertToCopy, std::uint64_t{FSType::fat16}}}) {
      const Common::Error refusal = queueStep({{Do::selectHolderId, mirror}, change});
      EXPECT_EQ(refusal.code(), EngineError::notWritable) << change.first;
      EXPECT_EQ(refusal.describe(), catalogueTexts[Text::dynamicVolumeOnlyRead]) << "its group has no name";
      // The commit runs despite the refusal, so a step left in the queue by mistake would change
      // the checksum below.
      std::ignore = Recovery::commit();
    }
    const Commands copiedOverIt = {{Do::selectHolderId, partitionAt(2048, plainDisk)},
                                   {Do::copyPartition, 0},
                                   {Do::setFileSystem, FSType::none},
                                   {Do::setOperationDisk, groupDisk()},
                                   {Do::setOperationArea, mirror}};
    // Naming the mirror as the area to overwrite has to be refused like a direct change.
    EXPECT_EQ(queueStep(copiedOverIt).code(), EngineError::notWritable);
    std::ignore = Recovery::commit();
    // This covers the whole image, and with it the group's database as well as the volume.
    EXPECT_EQ(runTool("cksum <" + disks.image(1).path()), before);
  }
}

TEST_F(QueueOfGroup, GivesVolumesToPartitions) {
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t mirror = shown().begin()->first;
  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::copyPartition, 0}, {Do::setOperationDisk, 7}}).describe(),
            u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  const std::vector<ListedPartition> partitions = listPartitions(plain);
  // The partition that was there and the one made for the copy.
  ASSERT_EQ(partitions.size(), 2u);
  // mtools takes the offset of a file system behind "@@", in bytes.
  EXPECT_THAT(outputOf("MTOOLS_SKIP_CHECK=1 mdir -b -i " + plain.path() + "@@" +
                       std::to_string(partitions[1].first * 512) + " ::"),
              HasSubstr("FILE.TXT"));
}

TEST_F(QueueOfGroup, GivesVolumesBackFromAnArchiveAsTheyWere) {
  Backup backup;
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t mirror = shown().begin()->first, group = groupDisk();
  lu_api_set(Do::selectHolderId, mirror);
  lu_api_set(Do::setPartitionLevel, 2);
  // The cast to the base class comes before the one to a number, because the engine gets a bare
  // address and the base may lie elsewhere in the object. The same number names the builder in the
  // commit.
  const auto builder = reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
  lu_api_set(Do::attachBuilder, builder);
  // This falls between attaching and committing, so the backup must not depend on objects of the
  // old model.
  getLocalComputer()->onDiskSetChanged();  // somebody plugs in a disk, and the model gets its volumes anew
  EXPECT_EQ(handleDeviceChange(), modelChanged);
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().describe(), u"");
  // With the original gone, a volume of this length found later can only be the archived one.
  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::deletePartition, 0}}).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_TRUE(types().empty());

  lu_api_set(Do::openArchive, reinterpret_cast<std::uint64_t>(static_cast<ArchiveIndex*>(new ImageArchive(backup))));
  std::uint64_t archived = 0;
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    lu_api_set(Do::selectHolder, 0);
    for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
      // Holders are told apart by their length alone, and 0 stays as the sign that none was found.
      if (lu_api_get(Ask::sectorCount) == size) archived = lu_api_get(Ask::holderId);
    }
  }
  ASSERT_NE(archived, 0u);
  EXPECT_EQ(
      queueStep({{Do::selectHolderId, archived}, {Do::copyPartition, 0}, {Do::setOperationDisk, group}}).describe(),
      u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // The archive has to bring the layout back too: a simple volume with the same file would not do.
  EXPECT_EQ(types(), std::vector{LdmVolType::Mirrored});
  EXPECT_THAT(checkVolume(0), HasSubstr("FILE.TXT"));
}

TEST_F(QueueOfGroup, ABackupOfAVolumeEndsWithOneOfItsDisks) {
  Backup backup;
  // Disk 2 disappears as soon as its sector 100000 is read, which lets the test choose the moment.
  const Recovery recovery(paths(), "disk 2 read at 100000 gone", engineStartsWithCore);
  lu_api_set(Do::selectHolderId, shown().begin()->first);
  lu_api_set(Do::setPartitionLevel, 2);
  const auto builder = reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
  lu_api_set(Do::attachBuilder, builder);
  EXPECT_EQ(lastError().describe(), u"");
  std::byte sector[512];
  // The read is there to set off the loss, after the builder was attached without an error and
  // before the backup is committed.
  EXPECT_TRUE(findDiskBySystemNumber(getLocalComputer(), 2)->transfer(IoOp::Read, 100000, sector, 1).failed());
  getLocalComputer()->onDiskSetChanged();
  EXPECT_EQ(handleDeviceChange(), modelChanged);
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().code(), EngineError::backupFailed);
}

TEST_F(QueueOfGroup, SaysWhatChangedOnAnotherMachine) {
  // Both disks belong to an emulated machine, so the engine is started below without images of its
  // own.
  Machine machine{{&disks.image(1), &disks.image(2)}};
  Backup backup;
  const Recovery recovery("", {}, engineStartsWithCore);
  lu_api_set(Do::openEmulatedComputer, reinterpret_cast<std::uint64_t>(new MachineSource(machine)));
  lu_api_set(Do::selectHolderId, shown().begin()->first);
  lu_api_set(Do::setPartitionLevel, 2);
  const auto builder = reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
  lu_api_set(Do::attachBuilder, builder);
  ASSERT_EQ(backup.snapshots, 1);
  // The reference is used again after the second commit, to see what the backup has saved by then.
  const SavedPartition& saved = backup.disks.back().partitions.at(0);
  auto& tracker = dynamic_cast<Fdisk::ChangeBlockTracker&>(*saved.snapshot);
  const char* id = tracker.getTrackingId();
  ASSERT_TRUE(id);
  // The id marks the state before the write. It is copied because the pointer belongs to the
  // tracker.
  const std::string before = id;

  const LdmDiskGroup group = disks.read();
  const std::vector written(512, std::byte{0x77});
  // The write goes past the engine, straight to the images through the group's layout.
  VolumeOfGroup(group, *group.records.findRecordByRid(group.volumes().at(0).rid), disks.sectors()).write(500, written);
  std::vector<Fdisk::SectorExtent> changed;
  EXPECT_EQ(tracker.getChangedExtents(before.c_str(), {0, size}, changed).describe(), u"");
  // The answer counts from the start of the volume: sector 500 and a length of 1, wherever that
  // lies on the disks.
  EXPECT_THAT(changed, ElementsAre(Fdisk::SectorExtent{500, 1}));
  // The machine and then the model have to take notice before the backup is committed.
  machine.handler->refresh();
  handleDeviceChange();
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().describe(), u"");
  // The backup holds the sector as it was written after the builder was attached, not as it was
  // before.
  EXPECT_EQ(saved.sectors->sector(500), written);
}

TEST_F(QueueOfGroup, NoticesThatOthersHaveChangedTheGroup) {
  Backup backup;
  const Recovery recovery(paths(), {}, engineStartsWithCore);
  const std::uint64_t mirror = shown().begin()->first;
  lu_api_set(Do::selectHolderId, mirror);
  lu_api_set(Do::setPartitionLevel, 2);
  const auto builder = reinterpret_cast<std::uint64_t>(static_cast<BackupImageBuilder*>(new ImageBuilder(backup)));
  lu_api_set(Do::attachBuilder, builder);
  EXPECT_EQ(lastError().describe(), u"");
  // Both a backup and a change are now waiting, made from the group as it was.
  EXPECT_EQ(queueStep({{Do::selectHolderId, mirror}, {Do::convertToCopy, FSType::fat16}}).describe(), u"");

  LdmDiskGroup group = disks.read();
  EXPECT_TRUE(DeleteVolume(group, group.volumes().at(0).rid).ok());
  // The volume is deleted on the disks themselves, so the engine has to find out by reading the
  // database again.
  EXPECT_TRUE(storeDatabase(group, disks.sectors()).ok());
  lu_api_set(Do::commitBackup, builder);
  EXPECT_EQ(lastError().code(), EngineError::backupFailed);
  // The first 22 characters are exactly this sentence; what follows it is left open.
  EXPECT_EQ(Recovery::commit().describe().substr(0, 22), u"The disks have changed");
}

TEST_F(QueueOfGroup, TakesAVolumeBackThatCannotBeFilled) {
  {
    // The writes that fail are those to one stretch of the disk, not to the whole of it. The block
    // ends the engine before the disks are read again.
    const Recovery recovery(paths(), "disk 2 write at 22562-63000 fails", engineStartsWithCore);
    EXPECT_EQ(queueStep({{Do::selectDisk, groupDisk()}, {Do::createPartition, 0}, {Do::setLength, 40000}}).describe(),
              u"");
    EXPECT_NE(Recovery::commit().describe(), u"");
  }
  // The half-made volume must not stay in the database, and the mirror has to survive.
  EXPECT_EQ(types(), std::vector{LdmVolType::Mirrored});
}

TEST(DynamicVolumes, OneToStartFromIsAsLargeAsAskedAndHasAPartition) {
  DynamicDisks disks;
  disks.add(false, 131072);
  disks.makeGroup();
  const Recovery recovery(disks.image(1).path(), {}, engineStartsWithCore);
  stddisk* group = nextDisk(nullptr);
  while (group && !group->isDynamicVolumeDisk()) group = nextDisk(group);
  // This guards the pointers used below and makes sure that the group starts out with free space.
  ASSERT_TRUE(group && group->holders.head && group->holders.head->isFreeSpace());
  // It is noted beforehand, since making the volume shortens the free space.
  const std::uint64_t free = group->holders.head->count;
  Common::Error reason;
  // The odd length of 20001 sectors would expose any rounding, and the id 1001 is expected back.
  const holder* made = Fdisk::Old::createDynamicVolume(true, *group->holders.head,
                                                       {.holderId = 1001, .isRetained = true}, 20001, *group, reason);
  EXPECT_EQ(reason.describe(), u"");
  ASSERT_TRUE(made);
  EXPECT_EQ(made->getId(), 1001u);
  EXPECT_EQ(made->count, 20001u);
  // The partition in the disk's own table has to be exactly as long as the volume.
  EXPECT_THAT(outputOf("sfdisk -d " + disks.image(1).path()), HasSubstr("size=       20001, type=42"));
  std::uint64_t left = 0;
  for (const holder* item = made->getDisk()->holders.head; item; item = item->link.next)
    left += item->isFreeSpace() ? item->count : 0;
  EXPECT_LE(left, free - 20001);
  // Taking the room twice would leave at most free - 40002, below this limit. The other 9999
  // sectors allow for some loss around the volume.
  EXPECT_GT(left, free - 30000) << "its room is taken once";
}
