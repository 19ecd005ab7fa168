#include "engine/replay.h"

#include "engine/engine_model.h"
#include "engine/engine_state.h"
#include "engine/lu_api.h"
#include "engine/model/notify.h"

void discardDescription(EngineState& state) {
  state.operationRecords.clear();
  state.operationListCursor = state.operationRecords.end();
  state.journalApplied = false;
}

void applyJournal(EngineState& state) {
  if (state.journalApplied) return;
  ChangeNotifyBatch batch;
  discardDescription(state);
  revertModel();
  state.resetSelection();
  const bool wasTrial = std::exchange(state.trialMode, false);
  state.isReplaying = true;
  Common::Error first;
  for (auto record = state.journal.begin(); record != state.journal.cursor(); ++record) {
    state.runningRecord = &*record;
    record->placement.reset();
    lu_api_set(record->code, record->argument);
    record->wasRefused = state.lastError.failed();
    if (first.ok()) first = state.lastError;
  }
  state.runningRecord = nullptr;
  state.operation.reset();
  state.isReplaying = false;
  state.trialMode = wasTrial;
  state.lastError = first;
  state.journalApplied = true;
}
