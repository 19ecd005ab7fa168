// Commands that prepare an operation, and its parameters.
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/commands/partition_change.h"
#include "engine/hooks.h"
#include "engine/model/layout.h"
#include "engine/queue/apply_operation.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/failed_sectors.h"
#include "resizer/errors.h"

namespace Code = EngineCommand;

static void beginNew(EngineState& state, CommandCall&) {
  if (state.trialMode) state.cancelRequested = 0;  // a search begins
  beginOperation(state);
}

static void evaluate(EngineState& state, bool isFlagged, bool keepsSectors) {
  if (state.lastError.failed()) return;
  state.operation->flag117 |= isFlagged;
  if (keepsSectors) state.operation->options.type = resizer::FSType::none;
  state.lastError = updateOperation(state);
}

/// One that is changed already goes on, and takes what the command says beside. What is to be formatted holds
/// something else after that, so it is changed anew.
static void beginChange(EngineState& state, CommandCall& call) {
  const holder* current = state.currentHolder.get();
  const bool isInHand = current && state.operation && state.operation->partition == current->getId();
  if (isInHand && call.code == Code::changePartition) return;
  const bool goesOn = isInHand && !state.operation->replacesContents();
  if (!goesOn) state.lastError = beginOperation(state, Code::changePartition);
  evaluate(state, call.code == Code::changePartitionFlagged, call.code == Code::changePartitionKeepType);
}

static void beginCopy(EngineState& state, CommandCall& call) {
  const bool isFlagged = call.code == Code::copyPartitionFlagged;
  state.lastError = beginOperation(state, isFlagged ? Code::copyPartition : call.code);
  evaluate(state, isFlagged, false);
}

static void wipePartition(EngineState& state, CommandCall& call) {
  const std::uint32_t passes = call.number();
  if (passes == 0) return;
  endOperation(state);
  holder& place = *state.currentHolder.get();
  if (!place.isPartition() && !place.isFreeSpace()) {
    state.lastError = engineFailure(EngineError::noPartition);
    return;
  }
  PartitionChange change(state, Code::wipePartition);
  if (!change.begin(place)) return;
  state.lastError = checkUnneeded(state, place);
  if (state.lastError.failed()) return;
  if (state.directMode) {
    stddisk& disk = *place.getDisk();
    Fdisk::SimpleDisk* medium = mediumOf(place);
    Common::Error incomplete;
    Common::Error error = overwrite(disk, place.first, place.count, [&] {
      if (!medium) return engineFailure(EngineError::notSupported);
      incomplete = wipeSectors(
          *medium, place.first, place.count, passes,
          [](std::uint32_t percent) { Engine::callNotifyHook(percent, 100); }, &state.cancelRequested);
      const bool isGone = Fdisk::isRestWritten(incomplete) || incomplete.code() == resizer::ErrorCode::canceled;
      return isGone ? Common::Error() : incomplete;
    });
    if (error.ok()) forgetRemains(state, disk, place.first, place.count);
    keepFirst(error, incomplete);
    if (error.failed()) state.lastError = wipeFailure(error, disk);
    state.volumeRecords.removeVolumeRecordsOverlapping(disk, place.first, place.count);
  } else {
    state.noteOverwritten(place);
    if (place.isPartition()) {
      virt_fs& plan = planFor(state, place);
      plan.Clear();
      plan.origin.reset();
      plan.isAsOnDisk = false;
      plan.isEmpty = true;
      initDiskExtent(plan, place.getDisk(), place.first, place.count);
    }
  }
  change.end(&place, 0, passes);
}

std::span<const Command> operationCommands() {
  using enum Selected;
  static const std::vector<Command> commands = [] {
    std::vector<Command> all = {
        {Code::createPartition, nothing, beginNew},
        {Code::createPartition13, nothing, beginCopy},
        {Code::copyPartition, nothing, beginCopy},
        {Code::copyPartitionFlagged, nothing, beginCopy},
        {Code::changePartition, nothing, beginChange},
        {Code::changePartitionFlagged, nothing, beginChange},
        {Code::changePartitionKeepType, nothing, beginChange},
        {Code::endOperation, nothing, [](EngineState& s, CommandCall&) { endOperation(s); }},
        {Code::wipePartition, holder, wipePartition},
    };
    for (std::uint32_t code = Code::setAlignmentSectors; code <= Code::setPlacementMode; ++code) {
      all.push_back({code, nothing, setOperationParameter});
    }
    return all;
  }();
  return commands;
}
