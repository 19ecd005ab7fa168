/*
 * Ties a volume, whose id stays, to the portion that it lies on at present, and finds volumes by
 * either. A volume is made when its portion is first asked for, and lieOn writes the portion id
 * that later lookups compare. Before a change, release() asks the disks under the portion whether
 * its sectors are in use.
 */
#include "fdisk/operations/volume.h"

#include "fdisk/core/locations.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"

namespace Fdisk {

void Volume::lieOn(const PSPortion& portion) {
  properties.set(Keys::portionId, portion.id());
  // A count made from the last index: last sector 2047 gives a size of 2048.
  properties.set(Keys::size, portion.view().lastSector() + 1);
  ownerId_ = portion.ownerId;
  place_ = portion.location().place();
}

// A dynamic volume is checked piece by piece, each on its own disk; any other portion is a single
// run. The first piece that fails ends the check.
Common::Error checkUnused(const Computer& computer, const PSPortion& portion) {
  std::vector<LdmExtentEntry> pieces;
  if (const auto* dynamic = portion.locationAs<LdmLocation>()) {
    for (const auto& [key, piece] : dynamic->subDisks) pieces.push_back(piece);
  } else {
    const PSPortion::Place place = portion.location().place();
    pieces.push_back({place.diskId, place.start, portion.view().lastSector() + 1});
  }
  for (const LdmExtentEntry& piece : pieces) {
    const auto disk = computer.disks().find(piece.diskId);
    // A piece on a disk that the computer doesn't have is passed over, so a volume with a lost
    // disk can still be changed.
    if (disk == computer.disks().end()) continue;
    if (Common::Error error = disk->second->checkUnused(piece.start, piece.size); error.failed()) return error;
  }
  return {};
}

Common::Error Volume::release() const {
  return checkUnused(computer_, computer_.psManager().findHeadPortion(portionId()));
}

FormatTarget Volume::formatTarget() const {
  const PortionMap& layer = computer_.driverFactory().getDriver(ownerId_).GetLayer();
  if (!layer.contains(portionId())) throw Error(ErrorCode::noPortion);
  return {properties, layer.at(portionId()).view()};
}

Volume& findVolume(Computer& computer, std::uint32_t volumeId) {
  const auto found = computer.objects().find(volumeId);
  // The id of an object of another kind is refused just like an unknown one.
  auto* volume = found == computer.objects().end() ? nullptr : dynamic_cast<Volume*>(found->second.get());
  if (!volume) throw Error(ErrorCode::noObject);
  return *volume;
}

Volume& findVolume(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t volumeId) {
  return findVolume(findComputer(stageId, computerId), volumeId);
}

Volume& volumeOfPortion(Computer& computer, std::uint32_t portionId) {
  const PSPortion& portion = computer.psManager().findHeadPortion(portionId);
  if (portion.freeSpace) throw Error(ErrorCode::noPortion);
  // Without this search, a second request would make a second volume for the same portion.
  for (const auto& [id, object] : computer.objects()) {
    auto* volume = dynamic_cast<Volume*>(object.get());
    if (volume && volume->portionId() == portionId) return *volume;
  }
  return findVolume(computer, computer.putObject(std::make_unique<Volume>(computer, portion)));
}

}  // namespace Fdisk
