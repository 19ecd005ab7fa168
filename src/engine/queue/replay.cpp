/*
 * Brings the model to what the journal asks for. applyJournal() reverts it to its saved state and
 * passes each record before the cursor to lu_api_set() again, noting in the record how that went.
 * The flag journalApplied prevents needless repetition, so whoever changes the queue has to call
 * discardDescription() or discardRedo() for the next call to replay. recordPlacementCommands()
 * adds records that fix a placement and let later replays be checked against it.
 */
#include "engine/queue/replay.h"

#include <algorithm>

#include "common/trace.h"
#include "engine/backup/kept_levels.h"
#include "engine/lu_api.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/ids.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/vol_handler.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"

void discardDescription(EngineState& state) {
  clearOperationRecords(state.operationRecords);
  // Clearing the list invalidates a cursor that pointed to one of its records.
  state.operationListCursor = state.operationRecords.end();
  state.journalApplied = false;
}

void discardRedo(EngineState& state) {
  state.journal.truncateJournalAtCursor();
  discardDescription(state);
}

/// Keeps the volumes that the queue writes to locked while it is replayed, and answers them.
static std::vector<VolHandlerPtr> lockAllVolumesForCommit() {
  std::vector<VolHandlerPtr> volumes;
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    for (HolderEnumerator saved(*disk, walkOnly, &disk->getLayout(savedLayout)); saved.next();) {
      const VolHandlerPtr& volume = saved.current()->volume;
      if (!volume || !(volume->lockState & volumeLockWrite)) continue;
      // The ordinary lock is taken before the lock for writing is released, so that the volume
      // isn't without a lock in between. The replay can then lock it for writing anew if it still
      // needs to.
      std::ignore = volume->lock(volumeLockOrdinary, 0, true);  // it is locked already
      traceText(3, volume->releaseLocks(volumeLockWrite));
      volumes.push_back(volume);
    }
  }
  return volumes;
}

/// Whoever kept a volume from being locked may be gone by now.
static void askAboutVolumeLocksAgain() {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    for (HolderEnumerator saved(*disk, walkOnly, &disk->getLayout(savedLayout)); saved.next();) {
      if (const VolHandlerPtr& volume = saved.current()->volume) volume->noExclusive = false;
    }
  }
}

/// Those that the queue doesn't write to any more.
static void giveBack(const std::vector<VolHandlerPtr>& volumes) {
  for (const VolHandlerPtr& volume : volumes) {
    // A volume that the replay has locked for writing again keeps all its locks.
    if (volume->lockState & volumeLockWrite) continue;
    traceText(3, volume->releaseLocks(volumeLockOrdinary | volumeLockDeferred));
  }
}

void keepIdsOfSteps(const JournalRecord& record) {
  // The counter only ever rises here, so a record with a lower number can't bring ids back into
  // use.
  holderIds().rewindableNext = std::max(holderIds().rewindableNext, record.nextId);
}

/// It was ended there before: by a command that was refused all the same, or by what came between two commands. Answers
/// the last of its commands, for those that pin its place belong to it, too.
static Journal::Iterator endOperationBehind(EngineState& state, Journal::Iterator record) {
  // Taken before the operation ends, for that may insert records in front of it. The one before it
  // is then the last inserted, or the record itself if there were none.
  const Journal::Iterator next = std::next(record);
  state.journal.setInsertionPoint(next);
  endOperation(state);
  // If A ended the operation and P and Q were inserted behind it, the mark moves from A to Q. The
  // next replay then runs P and Q before it ends the operation.
  std::swap(record->hasEndedOperation, std::prev(next)->hasEndedOperation);
  return std::prev(next);
}

/// Ends at a command which finds that the replay has come to another result than it was to.
static void replayJournal(EngineState& state, ReplayMode mode) {
  Journal& journal = state.journal;
  state.resetSelection();
  state.commitNeeds = 0;
  const bool wasTrial = std::exchange(state.trialMode, false);
  state.isReplaying = true;
  state.pinsPlaces = mode == ReplayMode::pinning;
  if (state.pinsPlaces) state.volumeRecords.clearVolumeRecordRefreshFlags();
  // The commands replayed may change these, so they are put back at the end.
  const SavedSettings settings = state.savedSettings;  // the caller's stay as they are
  Common::Error deviation;
  for (auto record = journal.begin(); record != journal.cursor(); ++record) {
    state.runningRecord = &*record;
    // Records that the command inserts land in front of it, where this loop has already passed.
    // They run only in the next replay.
    journal.setInsertionPoint(record);
    // Before the place is noted, which would otherwise be the one that the record before left
    // behind.
    if (record->calledFrom) state.returnTo(*record->calledFrom);
    record->place = state.getPlace();
    // Results of an earlier replay have to be gone before the command runs and may set them anew.
    record->placement.reset();
    record->plan.reset();
    record->wasForOperation = record->isOverruled = false;
    if (deviation.ok()) lu_api_set(record->code, record->argument);
    // After a deviation the remaining commands aren't run but bear its error as their refusal.
    // Other refusals stop nothing: the next command still gets its turn.
    record->refusal = deviation.ok() ? state.lastError : deviation;
    if (record->refusal.code() == EngineError::refusedWhileLocked) deviation = record->refusal;
    if (record->hasEndedOperation && state.operation) record = endOperationBehind(state, record);
    record->placeAfter = state.getPlace();
  }
  state.runningRecord = nullptr;
  // What the end of the last operation inserts now goes in front of the cursor and so counts as
  // applied.
  journal.setInsertionPoint(std::nullopt);
  deviation.ok() ? endOperation(state) : dropOperation(state);
  if (journal.cursor() != journal.begin()) keepIdsOfSteps(*std::prev(journal.cursor()));
  state.savedSettings = settings;
  state.isReplaying = state.pinsPlaces = state.locked = false;
  state.trialMode = wasTrial;
}

/// New partitions may get the ids of those that the queue made before.
static void forgetMarksOfGone(EngineState& state) {
  // Has to run between the revert and the replay: only then does the model hold no partitions made
  // by the queue, and none of the new ones has yet taken over an id with an old mark.
  std::erase_if(state.callerValues, [](const auto& kept) {
    const auto [code, object] = kept.first;
    return code == EngineCommand::markChanged && !findHolderById(object);
  });
}

void applyJournal(EngineState& state, ReplayMode mode) {
  if (state.journalApplied) return;
  ChangeNotifyBatch batch;
  // Before the revert, so that the volumes stay locked throughout. If the state keeps them locked
  // anyway, the list is empty and giveBack() has nothing to do.
  const std::vector<VolHandlerPtr> locked =
      state.keepVolumesLocked ? std::vector<VolHandlerPtr>() : lockAllVolumesForCommit();
  askAboutVolumeLocksAgain();
  discardDescription(state);
  const KeptLevels levels;
  revertModel();
  forgetMarksOfGone(state);
  replayJournal(state, mode);
  giveBack(locked);
  state.backup.lockAgain();
  // The first refusal becomes the last error: if the third and fifth records were refused, it is
  // that of the third. Without any, an error from before is cleared.
  const auto refused = std::find_if(state.journal.begin(), state.journal.cursor(),
                                    [](const JournalRecord& record) { return record.wasRefused(); });
  state.lastError = refused == state.journal.cursor() ? Common::Error() : refused->refusal;
  // Set after refusals, too, so the same queue isn't replayed until something discards the
  // description.
  state.journalApplied = true;
}

std::uint32_t recordPlacementCommands(EngineState& state, bool givesPlace) {
  namespace Do = EngineCommand;
  namespace Ask = EngineQuery;
  // The queries below may change the last error, which the caller should find as it was.
  const Common::Error errorBefore = state.lastError;
  const auto insert = [&](std::uint32_t code, std::uint64_t value) {
    return state.journal.insertJournalRecord(code, value);
  };
  const auto insertAnswer = [&](std::uint32_t code, std::uint32_t query) { insert(code, lu_api_get(query)); };
  const bool isPlaced = lu_api_get(Ask::isPlaced);
  if (givesPlace && isPlaced) {
    const bool isSelected = lu_api_get(Ask::isPartitionInWork);
    insert(Do::assertUnchanged, 2);
    // If the partition isn't the selected one, the settings are saved, the operation's partition
    // is selected for the two values, and the selection is restored. Otherwise the commands that
    // follow in the queue would act on another partition.
    if (!isSelected) {
      for (const std::uint32_t setting : {Do::settingsGroup, Do::selectComputer, Do::selectDisk, Do::selectHolder}) {
        insert(Do::saveSetting, setting);
      }
      insert(Do::selectHolderId, Do::holderOfOperation);
    }
    insertAnswer(Do::setStart, Ask::placedStart);
    insertAnswer(Do::setLength, Ask::placedLength);
    if (!isSelected) insert(Do::restoreSetting, Do::settingsGroup);
  }
  insert(Do::assertUnchanged, 1);
  // From here on queries are recorded as commands, with their present answers as arguments. A
  // later replay can compare these with its own result.
  insert(Ask::isPlaced, isPlaced);
  if (isPlaced) {
    insertAnswer(Ask::operationKind, Ask::operationKind);
    insertAnswer(Ask::placedStart, Ask::placedStart);
    if (!lu_api_get(Ask::isVolumeDisk)) insertAnswer(Ask::placedLength, Ask::placedLength);
  }
  state.lastError = errorBefore;
  // The serial number answered is that of the last record inserted.
  return insert(Do::assertUnchanged, 0);
}
