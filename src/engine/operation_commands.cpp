// Commands that prepare an operation, and its parameters.
#include "engine/adv_boot_ext.h"
#include "engine/command_codes.h"
#include "engine/commands.h"
#include "engine/engine_failure.h"
#include "engine/engine_state.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/partition_change.h"

namespace Code = EngineCommand;

/// After every parameter.
static void evaluate(EngineState& state) { state.lastError = evaluateOperation(state); }

// Another disk makes start and kind meaningless, while length and mode stay. With a start of 0 the
// evaluation only clears the old results, so a number without a disk is reported once a start is
// given.
static void chooseDisk(EngineState& state, CommandCall& call) {
  state.selectDisk(findDiskByNumber(call.number()));
  PartitionOperation& operation = *state.operation;
  operation.disk = call.number();
  operation.start = 0;
  operation.isPrimary.reset();
  evaluate(state);
}

// Outside trial mode the evaluation may put the partition back and reset state.operation, so
// nothing may use the operation after it.
static void chooseStart(EngineState& state, CommandCall& call) {
  state.operation->start = call.argument;
  evaluate(state);
}

// A length of 0 lets the search use all the room up to the end of the free area.
static void chooseLength(EngineState& state, CommandCall& call) {
  state.operation->length = call.argument;
  evaluate(state);
}

// Until this is called the kind is empty, and choosePlacement gets it that way.
static void chooseKind(EngineState& state, CommandCall& call) {
  state.operation->isPrimary = call.flag();
  evaluate(state);
}

// The mode begins as placeNewFileSystem, which the evaluation refuses once a start is known. A
// caller who wants another mode therefore sends it before the start.
static void chooseMode(EngineState& state, CommandCall& call) {
  state.operation->mode = call.number();
  evaluate(state);
}

static void begin(EngineState& state, CommandCall&) {
  if (state.trialMode) state.cancelRequested = 0;  // a search begins
  beginOperation(state);
}

/// No computer is to start from what was overwritten.
static Common::Error wipe(stddisk& disk, std::uint64_t first, std::uint64_t count, std::uint32_t passes) {
  // Both notes are located before the sectors are overwritten, and disabled only after the wipe
  // has succeeded. The first error ends the sequence and is returned.
  adv_boot_ext noteOnBootDisk(BootNoteOn::bootDisk), noteOnDisk(BootNoteOn::ownDisk);
  noteOnBootDisk.locate(disk, first, count);
  noteOnDisk.locate(disk, first, count);
  Common::Error error = wipeSectors(disk, first, count, passes);
  if (error.ok()) error = noteOnBootDisk.disable();
  return error.ok() ? noteOnDisk.disable() : error;
}

static void wipePartition(EngineState& state, CommandCall& call) {
  // Ends the operation in hand even with 0 passes, which then do nothing else.
  state.operation.reset();
  holder& place = *state.currentHolder.get();
  const std::uint32_t passes = call.number();
  if (passes == 0) return;
  if (!place.isPartition() && !place.isFreeSpace()) {
    state.lastError = engineFailure(EngineError::noPartition);
    return;
  }
  PartitionChange change(state, Code::wipePartition);
  if (!change.begin(place)) return;
  if (state.directMode) {
    stddisk& disk = *place.getDisk();
    const Common::Error error = wipe(disk, place.first, place.count, passes);
    if (error.failed()) state.lastError = engineFailure(EngineError::wipeFailed, error, &disk);
    // Forgotten after a failed wipe too, as part of the sectors may be overwritten by then.
    state.volumeRecords.forget(disk, place.first, place.count);
  } else if (place.isPartition()) {
    // Without direct mode only the plan changes: it keeps nothing but the extent. Free space has
    // no plan to clear.
    PartitionParameters& plan = planFor(state, place);
    plan.Clear();
    initDiskExtent(plan, place.getDisk(), place.first, place.count);
  }
  change.end(&place, 0, passes);
}

std::span<const Command> operationCommands() {
  using enum Selected;
  // The second column matches what each function dereferences: state.operation or the current
  // holder. The array is static because the returned span only points to it.
  static constexpr Command commands[] = {
      {Code::createPartition, nothing, begin},
      {Code::endOperation, nothing, [](EngineState& s, CommandCall&) { s.operation.reset(); }},
      {Code::setOperationDisk, operation, chooseDisk},
      {Code::setStart, operation, chooseStart},
      {Code::setLength, operation, chooseLength},
      {Code::setPrimary, operation, chooseKind},
      {Code::setPlacementMode, operation, chooseMode},
      {Code::wipePartition, holder, wipePartition},
  };
  return commands;
}
