#include "engine/queue/replay.h"

#include <algorithm>

#include "common/trace.h"
#include "engine/lu_api.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/vol_handler.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"

void discardDescription(EngineState& state) {
  state.operationRecords.clear();
  state.operationListCursor = state.operationRecords.end();
  state.journalApplied = false;
}

void discardRedo(EngineState& state) {
  state.journal.truncateJournalAtCursor();
  discardDescription(state);
}

namespace {

/// While the queue is replayed, the volumes that it writes to stay locked. Those that it doesn't write to any more are
/// given back afterwards.
class LocksOfQueue {
 public:
  LocksOfQueue() {
    for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
      for (HolderEnumerator saved(*disk, walkOnly, &disk->getLayout(1)); saved.next();) {
        const VolHandlerPtr& volume = saved.current()->volume;
        if (!volume || !(volume->lockState & volumeLockWrite)) continue;
        std::ignore = volume->lock(volumeLockOrdinary, 0, true);  // it is locked already
        traceText(3, volume->releaseLocks(volumeLockWrite));
        volumes_.push_back(volume);
      }
    }
  }
  ~LocksOfQueue() {
    for (const VolHandlerPtr& volume : volumes_) {
      if (volume->lockState & volumeLockWrite) continue;
      traceText(3, volume->releaseLocks(volumeLockOrdinary | volumeLockDeferred));
    }
  }
  LocksOfQueue(const LocksOfQueue&) = delete;
  LocksOfQueue& operator=(const LocksOfQueue&) = delete;

 private:
  std::vector<VolHandlerPtr> volumes_;
};

}  // namespace

static void replayJournal(EngineState& state) {
  state.resetSelection();
  const bool wasTrial = std::exchange(state.trialMode, false);
  state.isReplaying = true;
  for (auto record = state.journal.begin(); record != state.journal.cursor(); ++record) {
    state.runningRecord = &*record;
    record->placement.reset();
    record->plan.reset();
    record->wasForOperation = false;
    lu_api_set(record->code, record->argument);
    record->refusal = state.lastError;
  }
  state.runningRecord = nullptr;
  endOperation(state);
  state.isReplaying = false;
  state.trialMode = wasTrial;
}

void applyJournal(EngineState& state) {
  if (state.journalApplied) return;
  ChangeNotifyBatch batch;
  std::optional<LocksOfQueue> locks;
  if (!state.keepVolumesLocked) locks.emplace();
  discardDescription(state);
  revertModel();
  replayJournal(state);
  const auto refused = std::find_if(state.journal.begin(), state.journal.cursor(),
                                    [](const JournalRecord& record) { return record.wasRefused(); });
  state.lastError = refused == state.journal.cursor() ? Common::Error() : refused->refusal;
  state.journalApplied = true;
}
