/*
 * Makes the bottom layer out of the disks and remembers their first sectors, so that a later check
 * can compare them with what is on the disk by then. Changes are refused, as there is no table
 * here to edit.
 */
#include "fdisk/core/raw_driver.h"

#include "common/trace.h"
#include "fdisk/core/locations.h"
#include "fdisk/core_errors.h"

namespace Fdisk {

Common::Error PSRawDriver::ProcessRawDisks(const DiskMap& disks, const PortionMap& layer) {
  layer_ = layer;
  for (const auto& [diskId, disk] : disks) {
    try {
      // The map entry is made before the read, so a disk that fails has a sector here but no
      // portion. Its error is traced and the loop goes on.
      throwIfFailed(Format::readTable(disk->simpleDisk(), 0, firstSectors_[diskId]));
      addPortion(layer_, PSPortion(id(), std::make_unique<RawLocation>(diskId, disk->simpleDisk()), false));
    } catch (const Common::Error& error) {
      traceText(1, error);
    }
  }
  return {};
}

Common::Error PSRawDriver::CheckUnchanged(std::uint32_t diskId) {
  const auto disks = rawPortionsByDisk(layer_);
  // Needs both the portion and the sector to compare; a disk without them counts as unchanged.
  if (!disks.contains(diskId) || !firstSectors_.contains(diskId)) return {};
  Format::MbrSector now;
  if (Common::Error error = Format::readTable(disks.at(diskId)->view(), 0, now); error.failed()) return error;
  return now == firstSectors_.at(diskId) ? Common::Error() : coreError(ErrorCode::tablesChanged);
}

Created PSRawDriver::CreatePortion(const Parameters&) { return {coreError(ErrorCode::operationNotSupported)}; }
Common::Error PSRawDriver::DeletePortion(const Parameters&) { return coreError(ErrorCode::operationNotSupported); }
Common::Error PSRawDriver::ChangePortion(const Parameters&) { return coreError(ErrorCode::operationNotSupported); }
Common::Error PSRawDriver::Commit() { return coreError(ErrorCode::operationNotSupported); }

}  // namespace Fdisk
