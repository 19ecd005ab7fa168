/*
 * Runs changes to partition tables as one guarded sequence: lock the disks, check that they are
 * unchanged, change them, drop what is cached, unlock and read anew. changeDisks holds that
 * sequence, and changeWholeDisk adds the conditions for a disk that is to be taken over entirely.
 * Initialising a disk and making it dynamic or basic supply only the step in the middle, where a
 * driver converts or removes disks and then commits. The disks concerned must be in the locker
 * before changeDisks is called, as it locks, checks and invalidates by that list.
 */
#include "fdisk/operations/change_disks.h"

#include <algorithm>
#include <exception>

#include "fdisk/core_errors.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/whole_disk_member.h"
#include "fdisk/operations/clear_disk.h"
#include "fdisk/operations/volume.h"

namespace Fdisk::Operation {

void InvalidateDiskVisitor::visitDiskId(std::uint32_t id) {
  if (!disks_.contains(id)) throw Error(ErrorCode::noDisk);
  throwIfFailed(disks_.at(id)->invalidate(disks_));
}

// Asks the raw driver and all others of the factory, and the first that objects ends the change
// before anything is written.
static void checkUnchanged(const PSDriverFactory& factory, std::uint32_t diskId) {
  throwIfFailed(factory.rawDriver().CheckUnchanged(diskId));
  for (const auto& [id, driver] : factory.drivers()) throwIfFailed(driver->CheckUnchanged(diskId));
}

// Volumes are carried over the new reading by their place, not by a portion's id. They are copied
// first, so that no object is removed while objects() is being walked. A volume whose place no
// portion in use has any more isn't put back.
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

// If locking fails, this throws at once and nothing else runs. After that each step runs even if
// an earlier one failed, so a failed change still leads to invalidating, unlocking and reading
// anew. The caller gets the first failure: if both the change and the unlocking throw, that of the
// change.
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
  // One attempt for each disk, so that a failure on one doesn't leave the others with stale data.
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
    // From sector 0 to the last one: with 999 as the last sector, 1000 sectors must be unused.
    throwIfFailed(disk.checkUnused(0, disk.simpleDisk().lastSector() + 1));
    // Sector 0 changes first, and a disk without partitions would keep a GPT that names some.
    throwIfFailed(Format::Gpt::checkErasable(disk.simpleDisk()));
    change();
  });
}

void initialiseDisk(Computer& computer, std::uint32_t diskId, Scheme scheme) {
  Utility::DiskLocker locker(computer);
  changeWholeDisk(locker, diskId, [&] {
    // The driver that has read the disk would keep its table.
    const std::unique_ptr<PSDriver> driver = computer.driverFactory().makeDriver(scheme);
    // The result of find() can be dereferenced because changeWholeDisk has already looked the same
    // disk up with at(), which throws for an unknown one.
    throwIfFailed(driver->ConvertDisks(&computer.driverFactory(), {*computer.disks().find(diskId)}, {}, {}));
    throwIfFailed(driver->Commit());
  });
}

// Takes in the members of all groups that the driver knows, not just those of one disk's group.
static void addGroups(Utility::DiskLocker& locker, DiskGroupDriver& driver) {
  for (const auto& [groupId, members] : driver.GetDiskGroups()) {
    for (const std::uint32_t member : members) locker.addDisk(member);
  }
}

void makeDiskDynamic(Computer& computer, std::uint32_t diskId, const Common::Guid& group) {
  if (!computer.disks().contains(diskId)) throw Error(ErrorCode::noDisk);
  PSDriverFactory& factory = computer.driverFactory();
  const PortionMap& head = computer.psManager().getHeadLayer();
  PortionMap tables;
  // Only portions with an MBR or GPT location are handed over for conversion. A disk that has none
  // is refused before anything is locked.
  for (const std::uint32_t id : LayerByDiskCuller().cull(head, diskId)) {
    const PSPortion& portion = head.at(id);
    if (portion.locationAs<MbrLocation>() || portion.locationAs<GptLocation>()) addPortion(tables, portion);
  }
  if (tables.empty()) throw Error(ErrorCode::mbrMissing);
  Utility::DiskLocker locker(computer);
  locker.addDisk(diskId);
  PSDriver* driver = factory.findDriver(Scheme::ldm);
  if (auto* known = dynamic_cast<DiskGroupDriver*>(driver)) addGroups(locker, *known);

  changeDisks(locker, [&] {
    // Made only if the factory has no such driver yet. From here driver may point to this object,
    // which ends with the lambda, so it mustn't be used after changeDisks.
    const std::unique_ptr<PSDriver> temporary = driver ? nullptr : factory.makeDriver(Scheme::ldm);
    if (temporary) {
      driver = temporary.get();
      std::ignore = driver->ProcessRawDisks(computer.disks(), head);  // not every driver needs to
    }
    Parameters parameters;
    parameters.set(Keys::groupGuid, group);
    throwIfFailed(driver->ConvertDisks(&factory, computer.disks(), tables, parameters));
    throwIfFailed(driver->Commit());
    // One that was in use until now would keep the disk from being changed. Where none can be read, it is dynamic
    // anyway.
    SimpleDisk& sectors = computer.disks().at(diskId)->simpleDisk();
    if (Format::isWholeDiskMember(sectors)) throwIfFailed(Format::endWholeDiskMember(sectors));
  });
}

// Needs a driver that is already known, since it is the one that holds the groups. The disk leaves
// its group either way, but one that the driver doesn't count among its own must also pass the
// whole-disk checks first.
void makeDiskBasic(Computer& computer, std::uint32_t diskId) {
  auto* driver = dynamic_cast<DiskGroupDriver*>(computer.driverFactory().findDriver(Scheme::ldm));
  if (!driver) throw Error(ErrorCode::noDriver);
  Utility::DiskLocker locker(computer);
  addGroups(locker, *driver);
  Parameters parameters;
  parameters.set(Keys::diskId, diskId);
  const auto leave = [&] {
    throwIfFailed(driver->RemoveDisks(&computer.driverFactory(), computer.disks(), {}, parameters));
    throwIfFailed(driver->Commit());
  };
  // Of one that is missing, only its group knows.
  if (driver->GetOwnDisks().contains(diskId)) {
    changeDisks(locker, leave);
  } else {
    changeWholeDisk(locker, diskId, leave);
  }
}

}  // namespace Fdisk::Operation
