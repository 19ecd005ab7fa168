/*
 * Keeps the disks of a computer and takes down what was built on them in the right order.
 * ownDisks_ owns the disks that were added, while disks_ is an index by id that also takes in
 * disks owned by drivers. Whenever an own disk is to go, forgetLayers runs first, because layers
 * and drivers look into the disks. Added disks pass through the simulation table, which can wrap
 * them in an error simulator.
 */
#include "fdisk/core/computer.h"

#include "fdisk/core_errors.h"
#include "fdisk/simulation/disk_error_simulator.h"

namespace Fdisk {

Computer::Computer(std::uint32_t stageId) : stageId_(stageId), driverFactory_(stageId, id()), psManager_(*this) {
  properties.set(Keys::stageId, stageId);
}

Computer::~Computer() = default;

Common::Error Computer::checkFormat(std::uint32_t, std::uint64_t, const Parameters&) {
  return coreError(ErrorCode::operationNotSupported);
}

Common::Error Computer::format(const FormatTarget&, const Parameters&) {
  return coreError(ErrorCode::operationNotSupported);
}

void Computer::forgetLayers() {
  psManager_.clear();
  // This deletes the drivers together with the disks they own, so the index is rebuilt from the
  // own disks and keeps no pointer to those.
  driverFactory_.reset();
  disks_.clear();
  for (const std::unique_ptr<Disk>& disk : ownDisks_) disks_[disk->id()] = disk.get();
}

std::list<std::uint32_t> Computer::diskIds() const {
  std::list<std::uint32_t> ids;
  for (const std::unique_ptr<Disk>& disk : ownDisks_) ids.push_back(disk->id());
  return ids;
}

std::uint32_t Computer::addDisk(std::unique_ptr<Disk> disk) {
  if (!simulationTable.empty()) disk = attachErrorSimulator(std::move(disk));
  // Read after the wrapping, so that it is the id of the object that is kept.
  const std::uint32_t diskId = disk->id();
  if (disks_.contains(diskId)) {
    // Must come before the old disk is deleted. If the id belonged to a driver's disk, this alone
    // removes it and the next line finds nothing.
    forgetLayers();
    ownDisks_.remove_if([&](const std::unique_ptr<Disk>& old) { return old->id() == diskId; });
  }
  disks_[diskId] = ownDisks_.emplace_back(std::move(disk)).get();
  return diskId;
}

static std::unique_ptr<ErrorSimulation::ErrorDescription> describe(const SimulationEntry& entry, unsigned sectorSize) {
  switch (entry.kind) {
    case SimulationEntry::aborted:
      return ErrorSimulation::makeAborted();
    case SimulationEntry::sometimesAborted:
      return ErrorSimulation::makeSometimesAborted();
    case SimulationEntry::damaged:
      return ErrorSimulation::makeDamaged(entry.mode, sectorSize);
    case SimulationEntry::sometimesDamaged:
      return ErrorSimulation::makeSometimesDamaged(entry.mode, sectorSize);
  }
  // Reached only by a number that is none of the kinds.
  throw Error(ErrorCode::badArgument);
}

std::unique_ptr<Disk> Computer::attachErrorSimulator(std::unique_ptr<Disk> disk) const {
  const NamedVars::VarContainer& known = disk->properties;
  const auto entries = simulationTable.find({known.get(Keys::hdInterfaceType), known.get(Keys::hdInterfaceHost),
                                             known.get(Keys::hdInterfaceBus), known.get(Keys::hdInterfaceTarget)});
  if (entries == simulationTable.end()) return disk;
  // The properties belong to the disk, which is handed over on the next line, so the size is read
  // before that.
  const unsigned sectorSize = known.get(Keys::sectorSize);
  auto simulator = std::make_unique<ErrorSimulation::DiskErrorSimulator>(std::move(disk));
  for (const SimulationEntry& entry : entries->second) {
    simulator->mapper().addRule(entry.operation, entry.first, entry.count, describe(entry, sectorSize));
  }
  return simulator;
}

// insert leaves existing entries alone: where an id is known already, the disk entered first
// stays.
void Computer::mergeDisks(const DiskMap& others) { disks_.insert(others.begin(), others.end()); }

void Computer::clearDisks() {
  forgetLayers();
  // forgetLayers has just filled the index with the own disks again, so it is emptied before they
  // are deleted.
  disks_.clear();
  ownDisks_.clear();
}

std::uint32_t Computer::putObject(std::unique_ptr<IdObject> object) {
  if (!object) return 0;
  const std::uint32_t objectId = object->id();
  objects_[objectId] = std::move(object);
  return objectId;
}

}  // namespace Fdisk
