/*
 * Works out where a lost partition could be put back and, outside trial mode, puts it there.
 * evaluateOperation clears the former results, finds the free area around the start, gets a volume
 * record for it and turns that into a Placement. In trial mode the answer stays in
 * state.operation; otherwise putIntoModel creates the holder, ends the operation and selects the
 * new holder. beginOperation has to come first, since the other functions dereference
 * state.operation.
 */
#include "engine/operation.h"

#include "engine/command_codes.h"
#include "engine/commit.h"
#include "engine/engine_failure.h"
#include "engine/engine_state.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"

using Common::Error;

void beginOperation(EngineState& state) {
  state.operation.emplace();
  state.operation->disk = state.currentDiskNumber;
  state.selectHolder(nullptr);  // queries answer for the operation
}

static Placement choosePlacement(const EngineState& state, stddisk& disk, const holder& freeArea,
                                 const VolumeRecord& found) {
  const PartitionParameters& volume = found.parameters;
  // The next occupied sector is looked for from right behind the file system: one that starts at
  // 2048 and has 1000 sectors is asked about from 3048 on.
  const std::uint64_t next = state.volumeRecords.nextOccupied(disk, volume.start + volume.fileSystemSize);
  return choosePlacement(disk, freeArea, found, next, state.operation->isPrimary);
}

/// Whether what was found there could be put back, or else a partition of the given length.
static Error tryPlace(EngineState& state, stddisk& disk, const holder& freeArea, std::uint64_t room) {
  PartitionOperation& operation = *state.operation;
  const VolumeRecord* found = state.volumeRecords.known(disk, operation.start);
  // With neither a known record nor a length there is nothing to judge yet: success, but no
  // placement.
  if (!found && operation.length == 0) return {};
  if (found) {
    operation.placement = choosePlacement(state, disk, freeArea, *found);
  } else {
    // A bare range poses as a record whose file system fills it, so that the same choice of
    // placement serves both cases.
    VolumeRecord range;
    range.parameters.start = operation.start;
    range.parameters.fileSystemSize = operation.length;
    operation.placement = choosePlacement(state, disk, freeArea, range);
    // Whatever length was chosen, the caller's own is the one tested against the room and in the
    // model.
    operation.placement->length = operation.length;
  }
  if (operation.placement->length > room) return engineFailure(EngineError::doesNotFit);
  const Error refusal = tryToPutBack(*operation.placement);
  return refusal.failed() ? engineFailure(EngineError::notCreated, refusal) : Error();
}

static Error putIntoModel(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  Error reason;
  holder* created = putBack(*operation.placement, false, reason);
  if (!created) return engineFailure(EngineError::notCreated, reason);
  if (state.isReplaying) {
    // The placement and the snapshot are taken while the operation still exists, as the snapshot
    // is built from operation.found. The reset below leaves the reference dangling.
    state.runningRecord->placement = operation.placement;
    addOperationRecord(state.operationRecords, EngineCommand::setPlacementMode, nullptr,
                       std::make_unique<HolderSnapshot>(*created, &operation.found));
  }
  state.operation.reset();
  state.selectHolder(created);
  return {};
}

Error evaluateOperation(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  // Cleared before any return, so that a refused parameter never leaves the results of an earlier
  // one.
  operation.freeStart = operation.freeCount = 0;
  operation.placement.reset();
  operation.found = {};
  if (operation.start == 0) return {};
  if (operation.mode == placeNewFileSystem) return engineFailure(EngineError::notSupported);
  if (state.directMode) return carryOutPlacement(state);

  stddisk* disk = findDiskByNumber(operation.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  const holder* freeArea = findFreeArea(*disk, operation.start);
  if (!freeArea) return engineFailure(EngineError::doesNotFit);
  // The last sector is inclusive, hence the 1: an area that ends at 9999 leaves 7952 sectors from
  // 2048 on.
  std::uint64_t room = getLastSectorFor(*freeArea) + 1 - operation.start;
  operation.freeStart = freeArea->first;
  operation.freeCount = freeArea->count;
  if (operation.mode == placeRange) return tryPlace(state, *disk, *freeArea, room);

  if (operation.length > room) return engineFailure(EngineError::doesNotFit);
  if (operation.length) room = operation.length;
  Error unreadable;
  const VolumeRecord* found = state.volumeRecords.find(*disk, operation.start, room, unreadable);
  if (!found) {
    // In trial mode, finding nothing on readable sectors is an answer: success with an empty
    // placement. Only a read error fails there.
    const bool isAnswer = state.trialMode && unreadable.ok();
    return isAnswer ? Error() : engineFailure(EngineError::fileSystemFailed, unreadable, disk);
  }
  operation.placement = choosePlacement(state, *disk, *freeArea, *found);
  operation.found = found->parameters;
  // The partition may get another length than its file system has, so it is this length that must
  // fit in the room.
  operation.found.size = operation.placement->length;
  if (operation.found.size > room) return engineFailure(EngineError::doesNotFit);
  return state.trialMode ? Error() : putIntoModel(state);
}
