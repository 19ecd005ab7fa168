#include "fdisk/operations/volume_operations.h"

#include <algorithm>

#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/remains.h"
#include "fdisk/gpt_types.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"

namespace Fdisk::Operation {

namespace {

/// Null when the driver has no such portion.
const PSPortion* portionAtDriver(Computer& computer, std::uint32_t driverId, std::uint32_t portionId) {
  const PortionMap& layer = computer.driverFactory().getDriver(driverId).GetLayer();
  return layer.contains(portionId) ? &layer.at(portionId) : nullptr;
}

/// Only the drivers know what else belongs to a dynamic disk or a GPT. Without that, its partitions can't be read.
void requireOrdinaryType(const Parameters& parameters) {
  const std::uint32_t type = parameters.getOr(Keys::type, 0);
  const Common::Guid gptType = parameters.getOr(Keys::partitionType, GptType::unused);
  if (type == Format::MbrEntry::dynamicType || type == Format::MbrEntry::protectiveType ||
      gptType == GptType::ldmMetadata || gptType == GptType::ldmData) {
    throw Error(ErrorCode::badPartitionType);
  }
}

/// GRUB's image lies behind the MBR, where no table names it. An old one that nothing starts any more may reach over
/// sector 63, but partitions have always begun there: only tables give way to it then.
void requireNoLoaderAt(const PSPortion& made, std::uint64_t wantedStart, Computer& computer) {
  const auto* partition = made.locationAs<MbrLocation>();
  if (!partition) return;
  SimpleDisk& disk = computer.disks().at(partition->diskId)->simpleDisk();
  const std::uint64_t own = partition->start - (partition->inExtendedTable ? partition->relativeStart : 0);
  const std::uint64_t first = std::max(own, wantedStart);  // in front of that, its table was there already
  const std::uint64_t reach = partition->inExtendedTable ? (1 << 20) / disk.sectorSize() : 63;
  if (first >= reach) return;
  std::uint64_t sectors = 0;
  throwIfFailed(Format::measureLoaderImage(disk, sectors));
  if (first <= sectors) throw Error(ErrorCode::mbrPlaceTaken);
}

Parameters withPortion(Parameters parameters, const Volume& volume) {
  parameters.set(Keys::portionId, volume.portionId());
  parameters.set("portion", ULong(volume.portionId()));
  return parameters;
}

}  // namespace

Create::Create(const Parameters& parameters) {
  requireOrdinaryType(parameters);
  constexpr std::uint32_t dynamicSectorSize = 512;
  Computer& computer = findComputer(parameters);
  const PSPortion& room = computer.psManager().findHeadPortion(parameters.getRequired(Keys::portionId));
  // The driver of dynamic disks writes before its commit; the others know the true size only when they have aligned.
  if (parameters.contains(Keys::volumeSize)) {
    throwIfFailed(computer.checkFormat(dynamicSectorSize, parameters.get(Keys::volumeSize), parameters));
  }
  const auto checkFormat = [&](const PSPortion& made) {
    requireNoLoaderAt(made, parameters.getOr(Keys::start, 0), computer);
    // The system may still use a partition there whose entry is gone.
    throwIfFailed(checkUnused(computer, made));
    throwIfFailed(computer.checkFormat(made.view().sectorSize(), made.view().lastSector() + 1, parameters));
  };

  Utility::DiskLocker locker(computer);
  locker.addPortion(room);
  if (parameters.contains(Keys::diskId)) locker.addDisk(parameters.get(Keys::diskId));
  changeDisks(locker, [&] {
    const Created created = computer.psManager().createPortion(parameters, checkFormat);
    throwIfFailed(created.error);
    const PSPortion* made = portionAtDriver(computer, room.ownerId, created.id);
    if (!made) throw Error(ErrorCode::noPortion);
    volumeId_ = computer.putObject(std::make_unique<Volume>(computer, *made));
    throwIfFailed(computer.format(findVolume(computer, volumeId_).formatTarget(), parameters));
  });
  findVolume(computer, volumeId_);  // gone, if the disk only pretended to write
}

Change::Change(const Parameters& parameters) {
  requireOrdinaryType(parameters);
  Computer& computer = findComputer(parameters);
  Volume& volume = findVolume(computer, parameters.getRequired(Keys::volumeId));
  const PSPortion& portion = computer.psManager().findHeadPortion(volume.portionId());
  Utility::DiskLocker locker(computer);
  locker.addPortion(portion);
  changeDisks(locker, [&] {
    throwIfFailed(volume.release());
    throwIfFailed(computer.psManager().changePortion(withPortion(parameters, volume)));
    if (const PSPortion* changed = portionAtDriver(computer, portion.ownerId, portion.id())) volume.lieOn(*changed);
  });
}

Delete::Delete(const Parameters& parameters) {
  Computer& computer = findComputer(parameters);
  const Volume& volume = findVolume(computer, parameters.getRequired(Keys::volumeId));
  Utility::DiskLocker locker(computer.stageId(), computer.id(), volume.portionId());
  changeDisks(locker, [&] {
    throwIfFailed(volume.release());
    result_ = computer.psManager().deletePortion(withPortion(parameters, volume));
    if (result_.ok()) computer.removeObject(volume.id());
  });
}

}  // namespace Fdisk::Operation
