#include "fdisk/operations/change_disks.h"

#include <exception>

#include "fdisk/core_errors.h"
#include "fdisk/operations/volume.h"

namespace Fdisk::Operation {

void InvalidateDiskVisitor::visitDiskId(std::uint32_t id) {
  if (!disks_.contains(id)) throw Error(ErrorCode::noDisk);
  throwIfFailed(disks_.at(id)->invalidate(disks_));
}

static void checkUnchanged(const PSDriverFactory& factory, std::uint32_t diskId) {
  throwIfFailed(factory.rawDriver().CheckUnchanged(diskId));
  for (const auto& [id, driver] : factory.drivers()) throwIfFailed(driver->CheckUnchanged(diskId));
}

static void readAnewKeepingVolumes(Computer& computer) {
  std::vector<Volume> volumes;
  for (const auto& [id, object] : computer.objects()) {
    if (const auto* volume = dynamic_cast<const Volume*>(object.get())) volumes.push_back(*volume);
  }
  for (const Volume& volume : volumes) computer.removeObject(volume.id());
  computer.readAfterChange();
  for (Volume& volume : volumes) {
    for (const auto& [id, portion] : computer.psManager().getHeadLayer()) {
      if (portion.freeSpace || portion.location().place() != volume.place()) continue;
      volume.lieOn(portion);
      computer.putObject(std::make_unique<Volume>(volume));
      break;
    }
  }
}

void changeDisks(Utility::DiskLocker& locker, const std::function<void()>& change) {
  Computer& computer = locker.computer();
  std::exception_ptr firstFailure;
  const auto attempt = [&](const std::function<void()>& step) {
    try {
      step();
    } catch (...) {
      if (!firstFailure) firstFailure = std::current_exception();
    }
  };

  throwIfFailed(locker.lock());
  attempt([&] {
    for (const std::uint32_t diskId : locker.diskIds()) checkUnchanged(computer.driverFactory(), diskId);
    change();
  });
  for (const std::uint32_t diskId : locker.diskIds()) {
    attempt([&] { InvalidateDiskVisitor(computer.disks()).visitDiskId(diskId); });
  }
  attempt([&] { locker.unlock(); });
  attempt([&] { readAnewKeepingVolumes(computer); });
  if (firstFailure) std::rethrow_exception(firstFailure);
}

void changeWholeDisk(Utility::DiskLocker& locker, std::uint32_t diskId, const std::function<void()>& change) {
  Computer& computer = locker.computer();
  if (!rawPortionsByDisk(computer.psManager().getRawLayer()).contains(diskId)) throw Error(ErrorCode::noPortion);
  locker.addDisk(diskId);
  changeDisks(locker, [&] {
    Disk& disk = *computer.disks().at(diskId);
    throwIfFailed(disk.checkUnused(0, disk.simpleDisk().lastSector() + 1));
    change();
  });
}

void initialiseDisk(Computer& computer, std::uint32_t diskId, Scheme scheme) {
  Utility::DiskLocker locker(computer);
  changeWholeDisk(locker, diskId, [&] {
    // The driver that has read the disk would keep its table.
    const std::unique_ptr<PSDriver> driver = computer.driverFactory().makeDriver(scheme);
    throwIfFailed(driver->ConvertDisks(&computer.driverFactory(), {*computer.disks().find(diskId)}, {}, {}));
    throwIfFailed(driver->Commit());
  });
}

}  // namespace Fdisk::Operation
