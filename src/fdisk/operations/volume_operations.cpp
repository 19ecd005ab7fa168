/*
 * Creates, changes and deletes volumes inside the frame of changeDisks, which locks the disks and
 * reads them anew afterwards. Create and Change hand checks to the portion manager as callbacks,
 * so that these judge the portion as the driver lays it out and not just as it was asked for.
 * Volume objects carry the result past the new reading.
 */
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
  // A missing type falls back to 0 and the unused GUID, which pass, so a change that leaves the
  // type alone isn't stopped.
  const std::uint32_t type = parameters.getOr(Keys::type, 0);
  const Common::Guid gptType = parameters.getOr(Keys::partitionType, GptType::unused);
  if (type == Format::MbrEntry::dynamicType || type == Format::MbrEntry::protectiveType ||
      gptType == GptType::ldmMetadata || gptType == GptType::ldmData) {
    throw Error(ErrorCode::badPartitionType);
  }
}

/// GRUB's image lies behind the MBR, where no table names it.
void requireNoLoaderAt(SimpleDisk& disk, std::uint64_t first) {
  // The image matters only below the first MiB: sector 2048 with sectors of 512 bytes, 256 with
  // 4096.
  if (first >= (1 << 20) / disk.sectorSize()) return;
  std::uint64_t end = 0;
  throwIfFailed(Format::findEndOfLoaderImage(disk, end));
  // The end is one past the image: if it is 100, sector 63 is refused and sector 100 isn't.
  if (first < end) throw Error(ErrorCode::mbrPlaceTaken);
}

void requireNoLoaderUnder(const PSPortion& made, Computer& computer) {
  const auto* partition = made.locationAs<MbrLocation>();
  if (!partition) return;
  SimpleDisk& disk = computer.disks().at(partition->diskId)->simpleDisk();
  const bool isLogical = partition->inExtendedTable;
  // A logical partition begins with its table, relativeStart sectors ahead of its data: with start
  // 2111 and relativeStart 63, the table is at 2048.
  const std::uint64_t first = partition->start - (isLogical ? partition->relativeStart : 0);
  Format::MbrSector table;
  if (isLogical) throwIfFailed(Format::readTable(disk, first, table));
  // Where a logical partition's table already stands, the sector can't be the loader's, and the
  // check is left out. A primary partition is always checked.
  if (!isLogical || !table.isSigned() || !Format::looksLikeTable(table)) requireNoLoaderAt(disk, first);
}

// Works on a copy, so the caller's request stays as it was. A portion id in it gives way to the
// volume's present one.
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
    requireNoLoaderUnder(made, computer);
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
    // Only the id is kept, since formatting and the last line both look the volume up again, the
    // latter after the disks were read anew.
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
    const auto* partition = portion.locationAs<MbrLocation>();
    // Only MBR partitions use this. Without a start in the request it equals the present one, so
    // the loader check below is for real moves.
    const std::uint64_t start = partition ? parameters.getOr(Keys::start, partition->start) : 0;
    if (partition && !partition->inExtendedTable && start != partition->start) {
      requireNoLoaderAt(computer.disks().at(partition->diskId)->simpleDisk(), start);
    }
    // Both places are checked: here the sectors held now, and through checkPlace those that the
    // changed portion will hold.
    throwIfFailed(volume.release());
    const auto checkPlace = [&](const PSPortion& changed) { throwIfFailed(checkUnused(computer, changed)); };
    throwIfFailed(computer.psManager().changePortion(withPortion(parameters, volume), checkPlace));
    // Binds the volume to its new place and size before the frame reads the tables anew.
    if (const PSPortion* changed = portionAtDriver(computer, portion.ownerId, portion.id())) volume.lieOn(*changed);
  });
}

Delete::Delete(const Parameters& parameters) {
  Computer& computer = findComputer(parameters);
  const Volume& volume = findVolume(computer, parameters.getRequired(Keys::volumeId));
  Utility::DiskLocker locker(computer.stageId(), computer.id(), volume.portionId());
  changeDisks(locker, [&] {
    throwIfFailed(volume.release());
    // The driver's failure is kept and not thrown, so the frame takes the change for done. A
    // volume in use throws above, before the driver is asked.
    result_ = computer.psManager().deletePortion(withPortion(parameters, volume));
    // The volume ends here, so nothing may use the reference after this call.
    if (result_.ok()) computer.removeObject(volume.id());
  });
}

}  // namespace Fdisk::Operation
