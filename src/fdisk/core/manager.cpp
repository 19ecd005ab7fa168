/*
 * Builds the stack of layers and routes changes to the drivers. A rebuild takes the raw disks
 * first, then lets one driver after another work on the head layer, and keeps a copy of each
 * result under the driver's id. A change finds its portion in the head copy, but runs and is
 * committed in the driver that owns it.
 */
#include "fdisk/core/manager.h"

#include "common/trace.h"
#include "fdisk/core/computer.h"
#include "fdisk/core_errors.h"

namespace Fdisk {

void PSManager::clear() {
  layers_.clear();
  driverOrder_.clear();
  faults_.clear();
  rawLayerId_ = headLayerId_ = 0;
}

void PSManager::refresh(std::uint32_t mode) {
  if (mode > rebuildAfterChange) throw Error(ErrorCode::badArgument);
  // A change may give a disk another scheme, whose driver isn't there any more: only reading everything shows that.
  if (mode != keepLayers) rebuild();
}

void PSManager::rebuild() {
  computer_.forgetLayers();
  PSDriverFactory& factory = computer_.driverFactory();
  // Stores a copy and makes it the new head. A second layer for the same id is thrown, so layers_
  // must not hold these ids from an earlier run.
  const auto takeLayer = [&](const PSDriver& driver, const PortionMap& layer) {
    if (!layers_.try_emplace(driver.id(), layer).second) throw Error(ErrorCode::noLayer);
    headLayerId_ = driver.id();
  };

  PSDriver& raw = factory.rawDriver();
  raw.ProcessRawDisks(computer_.disks(), {});
  takeLayer(raw, raw.GetLayer());
  rawLayerId_ = raw.id();

  for (PSDriver* driver : factory.createDrivers()) {
    // If driver 3 fails over head layer 2, layer 3 becomes a copy of layer 2 and the next driver
    // goes on from there.
    const Common::Error thrown = resultOf([&] { driver->ProcessLayers(getRawLayer(), getHeadLayer()); });
    if (thrown.failed()) traceText(3, thrown);
    // One that broke off must not take the other disks with it.
    takeLayer(*driver, thrown.ok() ? driver->GetLayer() : getHeadLayer());
    driverOrder_.push_back(driver->id());
    faults_.insert(driver->GetFaults().begin(), driver->GetFaults().end());
  }
  factory.prune();
  // Drivers that are gone after pruning leave the order, but their layers stay: headLayerId_ may
  // still name one of them.
  driverOrder_.remove_if([&](std::uint32_t id) { return !factory.drivers().contains(id); });
  for (const auto& [id, driver] : factory.drivers()) computer_.mergeDisks(driver->GetOwnDisks());
}

const PortionMap& PSManager::layerOf(std::uint32_t driverId) const {
  const auto found = layers_.find(driverId);
  if (found == layers_.end()) throw Error(ErrorCode::noLayer);
  return found->second;
}

const PortionMap& PSManager::getHeadLayer() const { return layerOf(headLayerId_); }
const PortionMap& PSManager::getRawLayer() const { return layerOf(rawLayerId_); }

// Searches by ascending driver id, not from the top down. The same portion can be in several
// layers, so this may find another copy than the head's.
const PSPortion& PSManager::findPortion(std::uint32_t portionId) const {
  for (const auto& [driverId, layer] : layers_) {
    if (layer.contains(portionId)) return layer.at(portionId);
  }
  throw Error(ErrorCode::noPortion);
}

const PSPortion& PSManager::findHeadPortion(std::uint32_t portionId) const {
  if (!getHeadLayer().contains(portionId)) throw Error(ErrorCode::noPortion);
  return getHeadLayer().at(portionId);
}

Common::Error PSManager::runAndCommit(const Parameters& parameters,
                                      const std::function<Common::Error(PSDriver&)>& change) {
  // These lookups stand outside resultOf, so their errors are thrown as they are. Inside it, a
  // failed change skips the commit.
  const PSPortion& portion = findHeadPortion(parameters.getRequired(Keys::portionId));
  PSDriver& driver = computer_.driverFactory().getDriver(portion.ownerId);
  const Common::Error reason = resultOf([&] {
    throwIfFailed(change(driver));
    throwIfFailed(driver.Commit());
  });
  return reason.ok() ? reason : coreError(ErrorCode::operationNotSupported).setCause(reason);
}

Created PSManager::createPortion(const Parameters& parameters, const PortionCheck& check) {
  std::uint32_t id = 0;
  const Common::Error error = runAndCommit(parameters, [&](PSDriver& driver) {
    const Created created = driver.CreatePortion(parameters);
    // Kept outside the lambda because runAndCommit gives back just an error. A check that throws
    // prevents the commit; if id 7 was made and the commit fails, the answer holds 0.
    id = created.id;
    if (created.error.ok() && check && driver.GetLayer().contains(id)) check(driver.GetLayer().at(id));
    return created.error;
  });
  return {error, error.ok() ? id : 0};
}

Common::Error PSManager::deletePortion(const Parameters& parameters) {
  if (findHeadPortion(parameters.getRequired(Keys::portionId)).freeSpace) throw Error(ErrorCode::noPortion);
  return runAndCommit(parameters, [&](PSDriver& driver) { return driver.DeletePortion(parameters); });
}

Common::Error PSManager::changePortion(const Parameters& parameters, const PortionCheck& check) {
  return runAndCommit(parameters, [&](PSDriver& driver) {
    Common::Error error = driver.ChangePortion(parameters);
    const std::uint32_t id = parameters.get(Keys::portionId);
    // The driver's own layer has the new state, while the head copy still has the old one.
    if (error.ok() && check && driver.GetLayer().contains(id)) check(driver.GetLayer().at(id));
    return error;
  });
}

}  // namespace Fdisk
