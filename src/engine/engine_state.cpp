/*
 * Keeps, in one process-wide object, the selection that is shared across calls. Selecting a holder
 * also selects its disk, and a disk its computer, so the levels above follow the one chosen.
 */
#include "engine/engine_state.h"

#include "engine/model/model.h"

EngineState& engineState() {
  static EngineState state;
  return state;
}

void EngineState::selectComputer(const lu_computer* computer) {
  currentComputerNumber = computer ? computer->number : 0;
}

void EngineState::selectDisk(const stddisk* disk) {
  currentDiskNumber = getDiskNumber(disk);
  if (disk && disk->getComputer()) selectComputer(disk->getComputer());
}

// Null clears the holder but leaves disk and computer as they were.
void EngineState::selectHolder(const holder* item) {
  currentHolder = item;
  if (item && item->getDisk()) selectDisk(item->getDisk());
}

std::uint64_t EngineState::callerValue(std::uint32_t command, std::uint32_t object) const {
  const auto found = callerValues.find({command, object});
  return found == callerValues.end() ? 0 : found->second;
}

void EngineState::resetSelection() {
  // Selecting the local computer last leaves no disk or holder chosen.
  currentDiskNumber = 0;
  currentHolder = {};
  selectComputer(getLocalComputer());
  operation.reset();
  customOperationValue = 0;
  fileReplacements.clear();
  operationListMode = operationListShowNew = operationListShowThird = false;
  useVolumeRecord = locked = false;
  lastError = {};
}
