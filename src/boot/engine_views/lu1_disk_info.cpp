#include "boot/engine_views/lu1_disk_info.h"

#include <limits>

#include "boot/engine_views/engine_look.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/views/finders.h"
#include "boot/views/simple_disk.h"
#include "engine/archive/archive_computer.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/table_io.h"
#include "engine/state/adv_boot_ext.h"
#include "platform/linux/host_firmware.h"

namespace kel {

namespace Ask = EngineQuery;
using Common::Error;

namespace {

template <class Write>
Error writeLocked(stddisk& disk, Write write) {
  if (!lockDiskAndBootDisk(disk, volumeLockOrdinary)) return smartLockError(disk.getNumber());
  const Error error = write();
  const Error lost = unlockDiskAndBootDisk(disk, volumeLockOrdinary);
  return error.failed() ? error : lost;
}

struct Covering {
  std::uint32_t partition;
  VolumeExtent extent;
};

/// Among the volumes of all disks of the computer, for a dynamic one is listed on another disk than it lies on.
std::optional<Covering> findCovering(std::uint32_t diskNumber, std::uint64_t sector) {
  const stddisk* disk = findDiskByNumber(diskNumber);
  if (!disk) return std::nullopt;
  lu_computer* computer = disk->getComputer();
  for (holder* item = nextHolder(nullptr, computer); item; item = nextHolder(item, computer)) {
    for (const VolumeExtent& extent : item->getExtents()) {
      const bool covers = extent.diskId == diskNumber && rangesOverlap(extent.first, extent.count, sector, 1);
      if (covers && item->getId()) return Covering{item->getId(), extent};
    }
  }
  return std::nullopt;
}

}  // namespace

EngineLook lu1_disk_info::look() const { return EngineLook::atDisk(number_); }

// Its size and its table.

std::uint64_t lu1_disk_info::getSectorCount() const { return look().get<std::uint64_t>(Ask::lastSector) + 1; }
std::uint32_t lu1_disk_info::getSectorSize() const { return look().get(Ask::sectorSize); }

void lu1_disk_info::getGeometry(Geometry& geometry) const {
  const EngineLook engine = look();
  geometry = {engine.get<std::uint8_t>(Ask::sectorsPerTrack), engine.get<std::uint8_t>(Ask::lastHead),
              engine.get<std::uint64_t>(Ask::cylinders)};
}

std::uint32_t lu1_disk_info::getEngineValue266() const { return look().get(Ask::layoutStyle); }
std::uint8_t lu1_disk_info::getEngineValue270() const { return look().get<std::uint8_t>(Ask::baseType); }
std::uint8_t lu1_disk_info::getEngineValue271() const { return look().get<std::uint8_t>(Ask::coveringType); }

IteratorPtr<partition_info> lu1_disk_info::getPartitions() const {
  return engineViews().createPartitionIterator(number_);
}

PartitionPtr lu1_disk_info::findPartitionContaining(std::uint64_t sector) const {
  const auto found = findCovering(number_, sector);
  return found ? engineViews().createPartitionInfo(found->partition) : nullptr;
}

LocationPtr lu1_disk_info::findLocationContaining(std::uint64_t sector) const {
  const auto found = findCovering(number_, sector);
  return found ? engineViews().createVolumeLocation(number_, found->extent.first, found->extent.count) : nullptr;
}

// Its names.

std::uint32_t lu1_disk_info::getNumber() const { return look().get(Ask::systemNumber); }
Common::Guid lu1_disk_info::getDiskGuid() const { return look().guid(Ask::diskGuid); }

std::uint32_t lu1_disk_info::getEngineValue261() const {
  const EngineLook engine = look();
  // A disk in an archive may learn its signature only when its sectors are opened.
  engine.get<std::uintptr_t>(Ask::diskObject);
  return engine.get(Ask::diskSignature);
}

Common::WString lu1_disk_info::getStrId() const { return look().wideText(Ask::diskIdentifier); }
DiskId lu1_disk_info::getIdentifier() const { return engineViews().createDiskIdentifier(number_); }
std::string lu1_dynamic_disk_info::getEngineText240() const { return look().text(Ask::diskGroup); }

std::uint32_t lu1_disk_info::getBiosNumber() const {
  const EngineLook engine = look();
  return engine.get(Ask::isBootDisk) ? engine.get(Ask::biosNumber) : 0;
}

DiskId lu1_disk_info::getRelatedIdentifier() const {
  const std::uint32_t related = look().get(Ask::diskWord);
  return related ? engineViews().createDiskIdentifier(related) : nullptr;
}

// Where it is attached.

ComputerPtr lu1_disk_info::getComputer() const { return engineViews().createComputerInfo(look().get(Ask::computer)); }

PitId lu1_disk_info::getPitIdentifier() const {
  const EngineLook engine = look();
  const std::uint32_t pit = engine.get(Ask::isArchiveComputer) ? engine.get(Ask::archivePitOfDisk) : noArchivePit;
  return pit == noArchivePit ? nullptr : engineViews().createPitIdentifier(engine.get(Ask::computer), pit);
}

bool lu1_disk_info::isBuiltIn() const {
  const stddisk* disk = findDiskByNumber(number_);
  return disk && (disk->builtIn || HostFirmware::isGiven());
}

std::uint32_t lu1_disk_info::getEngineValue245() const { return look().get(Ask::interfaceType); }
std::uint8_t lu1_disk_info::getEngineValue246() const { return look().get<std::uint8_t>(Ask::interfaceHost); }
std::uint8_t lu1_disk_info::getEngineValue247() const { return look().get<std::uint8_t>(Ask::interfaceBus); }
std::uint8_t lu1_disk_info::getEngineValue248() const { return look().get<std::uint8_t>(Ask::interfaceTarget); }

// Its sectors.

std::shared_ptr<Fdisk::SimpleDisk> lu1_disk_info::getSectorAccess() {
  stddisk* disk = getSourceView(findDiskByNumber(number_));
  if (!disk) return nullptr;
  return std::make_shared<simple_disk<std::unique_ptr<Medium>>>(std::make_unique<Medium>(*disk), 0, disk->lastSector());
}

Error lu1_disk_info::transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) {
  stddisk* disk = findDiskByNumber(number_);
  if (!disk) return noDiskObjectError(getNumber());
  const auto transfer = [&] { return Medium(*disk).io(mode, first, buffer, count); };
  return mode == IoOp::Write ? writeLocked(*disk, transfer) : transfer();
}

Error lu1_disk_info::applyBootExtension(const DiskPtr& source, std::uint64_t loaderSector, void* buffer) {
  // A disk without a number can only be meant to start from itself.
  const bool isOwn = source->getBiosNumber() == 0 && diskHasIdentifier(source, getIdentifier());
  const auto drive = static_cast<std::uint8_t>(isOwn ? firstBiosDisk : source->getBiosNumber());
  if (drive == 0) return noBiosNumberError();
  stddisk* disk = findDiskByNumber(number_);
  if (!disk) return noDiskObjectError(getNumber());
  if (loaderSector > std::numeric_limits<std::uint32_t>::max()) return Common::ErrorRecord::create(sectorOutOfRange);

  adv_boot_ext note(BootNoteOn::ownDisk);
  note.pointTo(*disk, drive, static_cast<std::uint32_t>(loaderSector));
  return buffer ? note.write(false, buffer) : writeLocked(*disk, [&] { return note.write(false); });
}

}  // namespace kel
