// Commands that prepare an operation, and its parameters.
#include "engine/command_codes.h"
#include "engine/commands.h"
#include "engine/engine_state.h"
#include "engine/model/model.h"

namespace Code = EngineCommand;

/// After every parameter.
static void evaluate(EngineState& state) { state.lastError = evaluateOperation(state); }

static void chooseDisk(EngineState& state, CommandCall& call) {
  state.selectDisk(findDiskByNumber(call.number()));
  PartitionOperation& operation = *state.operation;
  operation.disk = call.number();
  operation.start = 0;
  operation.isPrimary.reset();
  evaluate(state);
}

static void chooseStart(EngineState& state, CommandCall& call) {
  state.operation->start = call.argument;
  evaluate(state);
}

static void chooseLength(EngineState& state, CommandCall& call) {
  state.operation->length = call.argument;
  evaluate(state);
}

static void chooseKind(EngineState& state, CommandCall& call) {
  state.operation->isPrimary = call.flag();
  evaluate(state);
}

static void chooseMode(EngineState& state, CommandCall& call) {
  state.operation->mode = call.number();
  evaluate(state);
}

static void begin(EngineState& state, CommandCall&) {
  if (state.trialMode) state.cancelRequested = 0;  // a search begins
  beginOperation(state);
}

std::span<const Command> operationCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::createPartition, nothing, begin},
      {Code::endOperation, nothing, [](EngineState& s, CommandCall&) { s.operation.reset(); }},
      {Code::setOperationDisk, operation, chooseDisk},
      {Code::setStart, operation, chooseStart},
      {Code::setLength, operation, chooseLength},
      {Code::setPrimary, operation, chooseKind},
      {Code::setPlacementMode, operation, chooseMode},
  };
  return commands;
}
