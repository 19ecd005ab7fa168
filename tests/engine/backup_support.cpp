/*
 * Keeps a backup in disk images and gives it back, so that tests can run the engine's backup and
 * restore against it. A Backup, owned by the caller, is the state both sides share: the builder
 * fills it and the archive points into it. On the way in, disks and their partitions are only
 * noted, until commit() freezes the snapshots and copies the sectors. On the way out, items are
 * numbers into a flat list whose first entry is the backup itself. Sectors can be opened or
 * restored only after a commit has saved them.
 */
#include "engine/backup_support.h"

#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "engine/model/model.h"
#include "support/volume.h"

using Common::Error;

// Positions and count are in sectors and the buffer is sized by the source, so both sides need the
// same sector size. At most 64 sectors move at a time: a count of 150 goes as 64, 64 and 22. A
// count of 0 succeeds without any access.
static Error copySectors(Fdisk::SimpleDisk& from, std::uint64_t first, Fdisk::SimpleDisk& to, std::uint64_t at,
                         std::uint64_t count) {
  std::vector<std::byte> buffer(64 * from.sectorSize());
  for (std::uint64_t done = 0; done < count;) {
    const std::uint64_t now = std::min<std::uint64_t>(count - done, 64);
    if (Error error = from.io(IoOp::Read, first + done, buffer.data(), now); error.failed()) return error;
    if (Error error = to.io(IoOp::Write, at + done, buffer.data(), now); error.failed()) return error;
    done += now;
  }
  return {};
}

/// What a DiskImage holds, for as long as somebody reads it.
class ReadImage : public Fdisk::SimpleDisk {
 public:
  explicit ReadImage(DiskImage& image) : image_(image) {
    sectorSize_ = image.sectorSize();
    lastSector_ = image.lastSector();
    geometry_ = image.geometry();
  }
  Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    return image_.io(operation, first, buffer, count);
  }

 private:
  // The image belongs to the backup, which has to outlive this reader.
  DiskImage& image_;
};

void ImageBuilder::addDisk(std::uint32_t number, stddisk&, const BackupDiskDescription& description,
                           std::span<const VolumeExtent> areas, bool) {
  // The areas are copied because a span owns nothing. The sectors stay null until commit() makes
  // the image.
  backup_.disks.push_back({number, description, {areas.begin(), areas.end()}, nullptr, {}});
}

void ImageBuilder::addLockedPartition(std::uint32_t id, const PartitionParameters& parameters,
                                      const BackupPartitionDescription& description, bool) {
  // Goes to the disk added last, so addDisk() has to be called first. Without a snapshot, commit()
  // reads the sectors from the drive itself.
  backup_.disks.back().partitions.push_back({description, parameters, nullptr, nullptr});
  partitions_.push_back(id);
}

void ImageBuilder::addPartitionFromSnapshot(std::uint32_t id, std::unique_ptr<Fdisk::SnapshotVolume> snapshot,
                                            const PartitionParameters& parameters,
                                            const BackupPartitionDescription& description, bool isTarget) {
  addLockedPartition(id, parameters, description, isTarget);
  backup_.disks.back().partitions.back().snapshot = std::move(snapshot);
  ++backup_.snapshots;
}

/// They don't outlive the engine.
ImageBuilder::~ImageBuilder() {
  // The backup lives on after this builder, so the snapshots it still holds are released here.
  for (SavedDisk& disk : backup_.disks) {
    for (SavedPartition& partition : disk.partitions) partition.snapshot.reset();
  }
}

/// All partitions at the same moment.
Error ImageBuilder::freeze() {
  std::vector<Fdisk::SnapshotVolume*> all;
  for (SavedDisk& disk : backup_.disks) {
    for (SavedPartition& partition : disk.partitions) {
      if (!partition.snapshot) continue;
      all.push_back(partition.snapshot.get());
      // The first snapshot leads: with three, it takes in the second and the third, and control()
      // is then called just once, on the first.
      if (all.size() > 1 && !all[0]->joinGroup(all.back())) return Common::ErrorRecord::createSystemStatus(EINVAL);
    }
  }
  Error error = all.empty() ? Error() : all[0]->control(Fdisk::SnapshotVolume::creates);
  for (Fdisk::SnapshotVolume* snapshot : all) {
    if (error.ok()) error = snapshot->setBitmap(0, 1, snapshot->lastSector() + 1, nullptr);
  }
  return error;
}

void ImageBuilder::enumerateItems(CommitCallback& callback) {
  for (const SavedDisk& disk : backup_.disks) callback.notify(itemIsDisk, disk.number);
  for (const std::uint32_t id : partitions_) callback.notify(itemIsPartition, id);
}

Error ImageBuilder::commit(const std::atomic<std::uint8_t>&, CommitCallback& callback, ResizerCallback*) {
  enumerateItems(callback);
  // Has to come before any copying, as the snapshots are only created here.
  if (Error error = freeze(); error.failed()) return error;
  for (SavedDisk& disk : backup_.disks) {
    Fdisk::SimpleDisk& from = *findDiskByNumber(disk.number);
    disk.sectors = std::make_unique<DiskImage>(from.lastSector() + 1, from.sectorSize());
    // Areas keep their sector numbers in the image, which is as large as the disk. What lies
    // outside them isn't copied.
    for (const VolumeExtent& area : disk.areas) {
      if (Error error = copySectors(from, area.first, *disk.sectors, area.first, area.count); error.failed()) {
        return error;
      }
    }
    for (SavedPartition& partition : disk.partitions) {
      const PartitionParameters& place = partition.parameters;
      partition.sectors = std::make_unique<DiskImage>(place.size, place.sectorSize);
      // A snapshot begins with the partition's own sector 0, while the drive has that at
      // place.start. Either way the partition's image begins with it.
      Error error = partition.snapshot ? copySectors(*partition.snapshot, 0, *partition.sectors, 0, place.size)
                                       : copySectors(*place.drive, place.start, *partition.sectors, 0, place.size);
      if (error.failed()) return error;
      // The drive is the engine's, and backUp() ends its engine while the backup lives on.
      partition.parameters.drive = nullptr;
    }
  }
  return {};
}

ImageArchive::ImageArchive(Backup& backup) : backup_(backup) {
  for (SavedDisk& disk : backup.disks) {
    // A disk with two partitions gives the items 1, 2 and 3 behind the pit, or just 1 and 2 if
    // hasNoDisks is set. Items point into the backup's vectors, so nothing may be added to these
    // while the archive is in use.
    if (!backup.hasNoDisks) items_.push_back({&disk});
    for (SavedPartition& partition : disk.partitions) items_.push_back({&disk, &partition});
  }
}

std::uint32_t ImageArchive::getItemKind(std::uint32_t item) {
  if (!items_[item].disk) return itemIsPit;
  // Has to be asked before a disk is assumed, since the item of a partition names its disk as
  // well.
  if (items_[item].partition) return itemIsPartition;
  return backup_.isUndescribed ? itemIsDiskWithoutDescription : itemIsDisk;
}

Error ImageArchive::describeDisk(std::uint32_t item, BackupDiskDescription& disk) {
  disk = items_[item].disk->description;
  return {};
}

Error ImageArchive::describePartition(std::uint32_t item, BackupPartitionDescription& partition,
                                      PartitionParameters& parameters) {
  partition = items_[item].partition->description;
  parameters = items_[item].partition->parameters;
  return {};
}

std::unique_ptr<Fdisk::SimpleDisk> ImageArchive::openDisk(std::uint32_t item) {
  return std::make_unique<ReadImage>(*items_[item].disk->sectors);
}

std::unique_ptr<Fdisk::SimpleDisk> ImageArchive::openPartition(std::uint32_t item) {
  return std::make_unique<ReadImage>(*items_[item].partition->sectors);
}

Error ImageArchive::writeDisk(std::uint32_t item, Fdisk::SimpleDisk& target, const CancelFlag&, ResizerCallback*,
                              std::uint64_t&) {
  SavedDisk& disk = *items_[item].disk;
  Error error;
  // Only the saved areas are written, to the sectors they came from. After an error the remaining
  // ones are skipped.
  for (const VolumeExtent& area : disk.areas) {
    if (error.ok()) error = copySectors(*disk.sectors, area.first, target, area.first, area.count);
  }
  return error;
}

Error ImageArchive::readPartitionData(std::uint32_t item, PartitionParameters& target,
                                      const resizer::DestinationOptions&, Fdisk::ChangeBlockTracker* tracker) {
  SavedPartition& partition = *items_[item].partition;
  if (backup_.isUnreadable) return Common::ErrorRecord::createSystemStatus(EIO);
  std::vector<Fdisk::SectorExtent> extents = {{0, partition.parameters.size}};
  // Without a tracker the whole partition is restored, with one only what it reports as changed
  // since the baseline.
  Error error = tracker ? tracker->getChangedExtents(backup_.baseline.c_str(), extents[0], extents) : Error();
  // Extents count from the start of the partition: with a target at 2048, the extent {100, 8} is
  // read at 100 and written at 2148.
  for (const Fdisk::SectorExtent& extent : extents) {
    if (error.ok())
      error = copySectors(*partition.sectors, extent.first, *target.drive, target.start + extent.first, extent.count);
    backup_.restoredSectors += extent.count;
  }
  return error;
}

Error ImageArchive::restoreSelection(std::span<const std::uint32_t> values, const CancelFlag& cancelFlag,
                                     ResizerCallback* callback) {
  // Takes exactly one value, the number of the first disk, because restoreAll() writes no other.
  // If that is 1, then {1} is restored, while {} and {1, 2} give ENOENT.
  return values.size() == 1 && values[0] == backup_.disks[0].number ? restoreAll(cancelFlag, callback)
                                                                    : Common::ErrorRecord::createSystemStatus(ENOENT);
}

Error ImageArchive::restoreAll(const CancelFlag&, ResizerCallback*) {
  // With sparse, dd skips blocks of zeros instead of writing them, so the target has to hold zeros
  // there already.
  runTool("dd status=none conv=notrunc,sparse if=" + backup_.disks[0].sectors->path() + " of=" + backup_.home);
  return {};
}

void backUp(const std::string& disk, Backup& backup) {
  const Recovery engine(disk);
  lu_api_set(EngineCommand::selectDisk, 3);
  lu_api_set(EngineCommand::setDiskLevel, 2);
  // The pointer travels as a number, which carries no type, so it is made one to the base class
  // first.
  auto* builder = static_cast<BackupImageBuilder*>(new ImageBuilder(backup));
  lu_api_set(EngineCommand::commitBackup, reinterpret_cast<std::uint64_t>(builder));
  EXPECT_EQ(lastError().describe(), u"");
}

std::uint64_t openArchive(Backup& backup) {
  auto* archive = static_cast<ArchiveIndex*>(new ImageArchive(backup));
  lu_api_set(EngineCommand::openArchive, reinterpret_cast<std::uint64_t>(archive));
  EXPECT_EQ(lastError().describe(), u"");
  // Selecting 0 starts over, so that the step to the next disk lands on the first one.
  lu_api_set(EngineCommand::selectDisk, 0);
  lu_api_set(EngineCommand::nextDisk, 0);
  return lu_api_get(EngineQuery::disk);
}
