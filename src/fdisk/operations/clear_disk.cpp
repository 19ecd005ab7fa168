/*
 * Empties a disk by letting drivers wipe their own scheme from it, dynamic disks first, then MBR,
 * then GPT. The constructor finds the disk's raw portion, gathers for each driver the portions
 * that touch the disk, and locks the disks those portions reach. Under that lock each driver
 * clears its share, and commits start only once all the clearing has succeeded.
 */
#include "fdisk/operations/clear_disk.h"

#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/operations/change_disks.h"

namespace Fdisk::Operation {

// Visits can only raise found_, so it is lowered before each portion. A volume with pieces on
// disks 1 and 3 is listed once for disk 3.
std::list<std::uint32_t> LayerByDiskCuller::cull(const PortionMap& layer, std::uint32_t diskId) {
  std::list<std::uint32_t> ids;
  diskId_ = diskId;
  for (const auto& [id, portion] : layer) {
    found_ = false;
    portion.location().accept(*this);
    if (found_) ids.push_back(id);
  }
  return ids;
}

std::optional<std::uint32_t> RawPortionSearcher::search(const PortionMap& rawLayer, std::uint32_t diskId) {
  const auto disks = rawPortionsByDisk(rawLayer);
  return disks.contains(diskId) ? std::optional(disks.at(diskId)->id()) : std::nullopt;
}

namespace {

// The driver is either the factory's or the one that temporary owns. Moving a Share leaves the
// pointer good, as the driver itself stays where it is.
struct Share {
  PSDriver* driver;
  PortionMap portions;
  std::unique_ptr<PSDriver> temporary;
};

/// The databases come first: other disks may need to learn of it before this one is empty.
/// Tables that no driver could read, and the headers of a GPT that nothing names, go as well: MBR and GPT always have
/// their turn.
std::vector<Share> sharesOf(Computer& computer, const PSPortion& wholeDisk, std::uint32_t diskId) {
  const PSDriverFactory& factory = computer.driverFactory();
  std::vector<Share> shares;
  for (const Scheme scheme : {Scheme::ldm, Scheme::mbr, Scheme::gpt}) {
    Share share{factory.findDriver(scheme)};
    if (share.driver) {
      const PortionMap& layer = computer.psManager().layers().at(share.driver->id());
      for (const std::uint32_t id : LayerByDiskCuller().cull(layer, diskId)) addPortion(share.portions, layer.at(id));
    } else if (scheme != Scheme::ldm) {
      share.temporary = factory.makeDriver(scheme);
      share.driver = share.temporary.get();
    }
    addPortion(share.portions, wholeDisk);
    // Dynamic disks get no temporary driver: when the factory has none, their share is dropped
    // here.
    if (share.driver) shares.push_back(std::move(share));
  }
  return shares;
}

}  // namespace

ClearDisk::ClearDisk(const Parameters& parameters) {
  Computer& computer = findComputer(parameters);
  const std::uint32_t diskId = parameters.getRequired(Keys::diskId);
  if (computer.psManager().layers().empty()) throw Error(ErrorCode::noDriver);
  const PortionMap& rawLayer = computer.psManager().getRawLayer();
  const std::optional<std::uint32_t> wholeDisk = RawPortionSearcher::search(rawLayer, diskId);
  if (!wholeDisk) throw Error(ErrorCode::noPortion);

  const std::vector<Share> shares = sharesOf(computer, rawLayer.at(*wholeDisk), diskId);
  Utility::DiskLocker locker(computer);
  for (const Share& share : shares) {
    for (const auto& [id, portion] : share.portions) locker.addPortion(portion);
  }
  Parameters request;
  request.set(Keys::realOperation, true);
  request.set(Keys::removeCleanup, true);
  request.set(Keys::diskId, diskId);

  // The frame replaces the raw layer and the factory's drivers when it reads the disks anew, so
  // the references to them serve only inside the change.
  changeWholeDisk(locker, diskId, [&] {
    for (const Share& share : shares) {
      throwIfFailed(share.driver->ClearDisks(&computer.driverFactory(), rawLayer, share.portions, request));
    }
    for (const Share& share : shares) throwIfFailed(share.driver->Commit());
  });
}

}  // namespace Fdisk::Operation
