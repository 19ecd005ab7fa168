// Commands about the queue: its steps, its review, its preparation for a commit, and what callers put into it.
#include <chrono>
#include <thread>

#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/queue/commit.h"
#include "engine/queue/disk_changes.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "engine/user_operation.h"

namespace Code = EngineCommand;

static void ignore(EngineState&, CommandCall&) {}

static void beginStep(EngineState& state, CommandCall&) {
  if (state.runningRecord) keepIdsOfSteps(*state.runningRecord);
}

static void reviewOperations(EngineState& state, CommandCall& call) {
  if (call.flag()) applyJournal(state);
  state.operationListMode = call.flag();
}

static void moveReviewCursor(EngineState& state, CommandCall& call) {
  if (!call.flag()) {
    state.operationListCursor = state.operationRecords.begin();
  } else if (state.operationListCursor != state.operationRecords.end()) {
    ++state.operationListCursor;
  }
}

static void runUserOperation(EngineState& state, CommandCall& call) {
  UserOperation* operation = userOperationOf(call.argument);
  if (!operation) return;
  if (state.directMode) {
    state.lastError = checkAllUnneeded(state);
    if (state.lastError.failed()) return;
    Engine::callEventHook(Code::runUserOperation);
    operation->commit();
  } else if (state.isReplaying) {
    OperationRecord& record = addOperationRecord(state.operationRecords, Code::runUserOperation, nullptr, nullptr);
    record.duration = operation->describe(record.title);
    record.value = reinterpret_cast<std::uint64_t>(record.title.c_str());
  } else {
    call.owned.reset(operation);
    if (state.trialMode) {
      operation->discard();
    } else {
      operation->apply();
    }
  }
}

static void setUserValue(EngineState& state, CommandCall& call) {
  std::uint64_t current = state.customOperationValue, wanted = call.argument;
  if (state.isReplaying) {
    const std::uint32_t serial = state.runningRecord->serial;
    std::uint64_t duration = 0;
    Engine::callQueryHook(serial, &current, &wanted, &duration);
    const auto describe = [&](const holder* item) {
      return item ? std::make_unique<HolderSnapshot>(*item, state.volumeRecords.of(*item)) : nullptr;
    };
    const stddisk* disk = findDiskByNumber(state.currentDiskNumber);
    OperationRecord& record =
        addOperationRecord(state.operationRecords, Code::setUserValue,
                           describe(disk ? disk->getMbrTableHolder() : nullptr), describe(state.currentHolder.get()));
    record.duration = duration;
    record.oldUserValue = current;
    record.newUserValue = wanted;
  } else if (state.directMode) {
    Engine::callEventHook(Code::setUserValue);
    if (!Engine::callConfirmHook(state.runningRecord->serial, current, &wanted)) {
      state.lastError = engineFailure(EngineError::refusedByCaller);
      return;
    }
  }
  state.customOperationValue = wanted;
}

/// In the middle of a commit: gives the system what is done so far, and the time to take it in.
static void finishDirectChanges(EngineState& state, CommandCall&) {
  using namespace std::chrono_literals;
  if (!state.directMode) return;
  saveAllDiskLayouts();
  state.lastError = unlockAllVolumes(volumeLockOrdinary | volumeLockWrite | volumeLockDeferred);
  completePendingDiskOps();
  const auto settled = std::chrono::steady_clock::now() + 10s;
  while (!state.cancelRequested && std::chrono::steady_clock::now() < settled) std::this_thread::sleep_for(50ms);
}

std::span<const Command> queueCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::beginStep, nothing, beginStep},
      {Code::marker, nothing, ignore},
      {Code::applyJournal, nothing, [](EngineState& s, CommandCall&) { applyJournal(s); }},
      {Code::finishDirectChanges, nothing, finishDirectChanges},
      {Code::prepareCommit, nothing,
       [](EngineState& s, CommandCall& c) {
         if (c.flag() || !s.journal.isAllApplied()) prepareCommit(s);
       }},

      {Code::reviewOperations, nothing, reviewOperations},
      {Code::moveReviewCursor, nothing, moveReviewCursor},
      {Code::showResultState, nothing, [](EngineState& s, CommandCall& c) { s.operationListShowNew = c.flag(); }},
      {Code::showThirdState, nothing, [](EngineState& s, CommandCall& c) { s.operationListShowThird = c.flag(); }},

      {Code::runUserOperation, nothing, runUserOperation},
      {Code::setUserValue, nothing, setUserValue},
  };
  return commands;
}
