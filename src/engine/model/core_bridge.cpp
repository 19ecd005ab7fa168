/*
 * Passes the model's calls on to the partitioning core through function pointers, which
 * setCoreBridge replaces all at once. Where a pointer is null, refreshCoreComputer and
 * dropCoreDisk do nothing, while the two requests that return an Error fail with operationFailed.
 */
#include "engine/model/core_bridge.h"

#include "engine/engine_errors.h"

static CoreBridge bridge;

static Common::Error noCore() { return Common::ErrorRecord::create(EngineError::operationFailed); }

void setCoreBridge(const CoreBridge& newBridge) { bridge = newBridge; }

void refreshCoreComputer(lu_computer& computer) {
  if (bridge.refresh) bridge.refresh(computer);
}

void dropCoreDisk(lu_computer& computer, stddisk& disk) {
  if (bridge.dropDisk) bridge.dropDisk(computer, disk);
}

Common::Error applyCoreComputerText(lu_computer& computer, const char16_t* text) {
  return bridge.applyText ? bridge.applyText(computer, text) : noCore();
}

Common::Error assignCoreDiskToGroup(stddisk& disk, std::uint32_t value, const Common::Guid& group) {
  return bridge.assignToGroup ? bridge.assignToGroup(disk, value, group) : noCore();
}
