#include "engine/lu_api.h"

#include <algorithm>
#include <atomic>
#include <cassert>

#include "common/error_codes.h"
#include "engine/commands/commands.h"
#include "engine/file_system_types.h"
#include "engine/model/computer.h"
#include "engine/model/ids.h"
#include "engine/model/model.h"
#include "engine/queries/queries.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/error.h"

using Common::Error;

void lu_api_startup() {
  registerFileSystems();
  engineState();
}

static std::atomic<bool (*)()> threadCheck{nullptr};
void setEngineThreadCheck(bool (*mayCall)()) { threadCheck = mayCall; }

static void checkThread() {
  [[maybe_unused]] const auto mayCall = threadCheck.load();
  assert(!mayCall || mayCall());
}

/// What is thrown on the way is a failure like any other.
template <class Function>
static void runGuarded(EngineState& state, Function function) {
  try {
    function();
  } catch (const Error& error) {
    state.lastError = error;
  } catch (const std::bad_alloc&) {
    state.lastError = Common::ErrorRecord::outOfMemory();
  }
}

static bool selectsNothing(const CommandCall& call) {
  using namespace EngineCommand;
  const std::uint32_t code = call.code;
  return call.argument == 0 && (code == selectPartitionNumber || code == selectHolderId || code == selectDisk);
}

/// Callers only lend what these point to, and a command that was refused may not have kept it.
static bool isLent(const CommandCall& call) {
  using namespace EngineCommand;
  constexpr std::uint32_t pointers[] = {setCoreText,        restoreSelectedDisks, selectArchivePitById,
                                        chooseReplacedFile, chooseNewFile,        setGptType,
                                        setLabel,           setOperationText};
  return !call.owned && std::ranges::count(pointers, call.code) != 0;
}

/// Whether the operation in hand is still that of the newest command in the queue. A replay ends it, and so does a
/// trial of another one.
static bool hasQueuedOperation(EngineState& state) {
  Journal& journal = state.journal;
  return state.operation && journal.cursor() != journal.begin() &&
         state.operation->lastQueued == std::prev(journal.cursor())->serial;
}

/// Answers the serial number in the queue.
static std::uint64_t record(EngineState& state, CommandCall& call, bool wentOn, const CallersPlace& place) {
  Journal& journal = state.journal;
  discardRedo(state);
  // A queue that only says "nothing" would still count as the user's choice.
  if (journal.empty() && selectsNothing(call)) return 0;
  const std::uint64_t argument = isLent(call) ? 0 : call.argument;
  // Free areas have no ids by which the command that selected one could name it.
  const bool isLedThere =
      journal.cursor() != journal.begin() && std::prev(journal.cursor())->placeAfter == place && !place.diskOfArea;
  const std::uint32_t serial = journal.appendJournalRecord(call.code, argument, std::move(call.owned), state.lastError,
                                                           isLedThere ? std::nullopt : std::optional(place));
  const Journal::Iterator queued = std::prev(journal.cursor());
  // What was queued for an operation of its own must not join the one before in a replay.
  if (!wentOn && queued != journal.begin()) std::prev(queued)->hasEndedOperation = true;
  queued->placeAfter = state.getPlace();
  queued->hasEndedOperation = !state.operation;
  queued->nextId = holderIds().rewindableNext;
  if (state.operation) state.operation->lastQueued = serial;
  return serial;
}

std::uint64_t lu_api_set(std::uint32_t code, std::uint64_t argument) {
  EngineState& state = engineState();
  if (code == EngineCommand::requestCancel) {
    state.cancelRequested = argument != 0;
    return 0;
  }
  checkThread();
  state.lastError = {};
  if (state.locked && code != EngineCommand::assertUnchanged) {
    // A commit does what the replay before it came to.
    const bool isAsBefore = state.directMode || lu_api_get(code) == argument;
    state.lastError = isAsBefore ? Error() : engineFailure(EngineError::refusedWhileLocked);
    return 0;
  }
  CommandCall call{code, argument};
  const bool goesOn = hasQueuedOperation(state);
  const CallersPlace place = state.getPlace();
  const bool isQueueing =
      !state.trialMode && !state.suppressJournal && !state.isReplaying && !state.directMode && !state.isInReview();
  const bool wasOnlyTried = state.operation && state.operation->lastQueued == 0;
  if (isQueueing && wasOnlyTried) endOperation(state);
  runGuarded(state, [&] { runCommand(state, call); });
  return isQueueing && call.isQueued && isQueuedCode(call.code) ? record(state, call, goesOn, place) : call.answer;
}

std::uint64_t lu_api_get(std::uint32_t code) {
  EngineState& state = engineState();
  if (code == EngineQuery::cancelRequested) return state.cancelRequested;
  checkThread();
  state.lastError = {};
  std::uint64_t answer = 0;
  runGuarded(state, [&] { answer = answerQuery(state, code); });
  return answer;
}

void lu_api_getLastError(Error& out) { engineState().getLastError(out); }
void lu_api_setLastError(const Error& error) { engineState().setLastError(error); }

void lu_api_undoRedo(bool redo, bool all, std::uint32_t count) {
  EngineState& state = engineState();
  Journal& journal = state.journal;
  state.lastError = {};
  if (all) {
    redo ? journal.doAllAgain() : journal.takeAllBack();
  } else {
    redo ? journal.doAgain(count) : journal.takeBack(count);
  }
  discardDescription(state);
  applyJournal(state);
}

void getComputerLastError(Error& out) {
  const lu_computer* computer = findComputerByNumber(engineState().currentComputerNumber);
  out = computer ? computer->getError() : Fdisk::coreError(Common::ErrorCode::noComputer);
}

void getCurrentHolderFsError(Error& out) {
  const EngineState& state = engineState();
  const holder* item = state.currentHolder.get();
  const PartitionParameters* known = item              ? state.volumeRecords.of(*item)
                                     : state.operation ? &state.operation->found
                                                       : nullptr;
  out = known ? known->error : Error();
}
