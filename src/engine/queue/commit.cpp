#include "engine/queue/commit.h"

#include <algorithm>
#include <map>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "common/number.h"
#include "common/trace.h"
#include "engine/backup/kept_levels.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/files/open_partition.h"
#include "engine/hooks.h"
#include "engine/lu_api.h"
#include "engine/model/ids.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/planning/partition_plan.h"
#include "engine/queue/disk_changes.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"
#include "processor/message_format.h"
#include "resizer/driver.h"
#include "resizer/errors.h"
#include "texts/common_errors.h"
#include "texts/engine_errors.h"

using Common::Error;

// Putting partitions back.

Error correctBootRecord(const PartitionParameters& found, const holder& partition) {
  PartitionParameters place = found;
  place.size = partition.count;
  resizer::DestinationOptions options;
  if (!partition.isPrimary()) options.hiddenSectorBase = static_cast<std::uint32_t>(partition.parent->first);
  PartitionParameters destination = place;
  bool hasChanged = false;
  return resizer::CopyPartition(destination, place, options, hasChanged);
}

Error carryOutPlacement(EngineState& state) {
  if (!state.runningRecord->placement) return {};
  Engine::callEventHook(EngineCommand::setPlacementMode);
  Placement placement = *state.runningRecord->placement;
  const PartitionOperation said = std::move(*state.operation);
  state.operation.reset();
  stddisk* disk = findDiskByNumber(placement.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  const bool isUsed =
      std::ranges::any_of(disk->usedAndLost, [&](const VolumeExtent& used) { return used.first == placement.start; });
  const PartitionParameters found = *state.runningRecord->found;
  const Error gone = state.volumeRecords.confirm(found);
  if (gone.code() == resizer::ErrorCode::canceled) return gone;
  if (gone.failed()) return engineFailure(EngineError::fileSystemFailed, gone, disk);

  Error reason;
  const std::uint32_t nextId = holderIds().rewindableNext, id = state.runningRecord->putBackId;
  holder* created = putBack(placement, true, reason);
  if (!created) return engineFailure(EngineError::operationFailed, reason, disk);
  if (created->getId() != id) {  // another one that was given up meanwhile had an id, too
    created->setId(id);
    holderIds().rewindableNext = std::max(nextId, id);
  }
  if (reason.failed()) {
    traceText(3, reason);
    disk->getComputer()->restartRequired = true;  // the partition is there, but the system doesn't see it yet
  }
  state.selectHolder(created);
  // What the running system still uses can't be written to, and starts as it did before.
  const bool isKept = isUsed || isDoubted(*disk, placement.start);
  reason = isKept ? Error() : correctBootRecord(found, *created);
  return reason.failed() ? engineFailure(EngineError::bootRecordFailed, reason, disk) : applyWishes(state, said);
}

// The commit.

/// The disks that the queue changes.
static std::set<stddisk*> findDisksToWrite(const EngineState& state) {
  std::set<stddisk*> disks;
  for (const OperationRecord& record : state.operationRecords) {
    if (record.kind != EngineCommand::setUserValue) disks.merge(disksOf(record));  // that one only names a place
  }
  std::erase_if(disks, isArchiveDisk);
  return disks;
}

namespace {

/// Keeps other programs from the disks, and the system from mounting partitions that aren't finished.
class DiskLocks {
 public:
  explicit DiskLocks(std::set<stddisk*> disks) : disks_(std::move(disks)) {}
  ~DiskLocks() { traceText(3, release()); }
  DiskLocks(const DiskLocks&) = delete;
  DiskLocks& operator=(const DiskLocks&) = delete;

  /// Fails unless every disk is still as it was when the user chose. If the queue can do without some of them, those
  /// that are gone are left out.
  Error take(bool canDoWithout) {
    const auto isGone = [](stddisk* disk) { return disk->isUnavailable(); };
    std::ranges::copy_if(disks_, std::inserter(gone_, gone_.end()), isGone);
    if (!gone_.empty() && (!canDoWithout || gone_.size() == disks_.size())) {
      return engineFailure(EngineError::noDisk, {}, *gone_.begin());
    }
    for (stddisk* disk : gone_) disks_.erase(disk);
    for (stddisk* disk : disks_) {
      if (!lockDiskVolume(disk, volumeLockWrite)) return engineFailure(EngineError::volumeNotLocked, {}, disk);
    }
    for (stddisk* disk : disks_) {
      disk->tableUnread = true;  // whatever comes of it
      if (isSavedLayoutOnDisk(*disk)) continue;
      return Common::ErrorRecord::createWide(EngineError::operationFailed, catalogueTexts[Text::disksHaveChanged]);
    }
    return {};
  }
  const std::set<stddisk*>& gone() const { return gone_; }
  /// What was written may turn out to be lost only now.
  Error release() {
    Error first;
    for (stddisk* disk : std::exchange(disks_, {})) keepFirst(first, unlockDiskVolume(disk, volumeLockWrite));
    return first;
  }

 private:
  std::set<stddisk*> disks_, gone_;
};

}  // namespace

/// Says what was lost to the operation, if that says it.
static Error canceled(const Error& cause = {}) {
  const Common::WString loss = cause.find(EngineError::fileSystemFailed).describe();
  const Common::WString text = catalogueTexts[Text::operationCanceled];
  return Common::ErrorRecord::createWide(resizer::ErrorCode::canceled,
                                         loss.empty() ? text.c_str() : (text + u'\n' + loss).c_str());
}

bool isFatalCommitError(const Error& error) {
  if (error.ok()) return false;
  if (error.code() != EngineError::labelNotSet && error.code() != EngineError::filesNotReplaced) return true;
  constexpr std::uint32_t fatal[] = {EngineError::fileSystemFailed,  EngineError::refusedByCaller,
                                     EngineError::volumeNotLocked,   EngineError::partitionBusy,
                                     resizer::ErrorCode::readFailed, resizer::ErrorCode::writeFailed};
  return std::ranges::any_of(fatal, [&](std::uint32_t code) { return error.find(code).failed(); });
}

/// As the error hook hears of it.
struct StepName {
  std::uint32_t disk = 0, partition = 0, kind = 0;
  void report(const Error& error) const { Engine::callErrorHook(disk, partition, kind, error); }
};

static StepName nameStep(const EngineState& state, const JournalRecord& record) {
  namespace Code = EngineCommand;
  // Other operations that were refused end the commit before anything is carried out.
  const bool isLostPartition =
      record.wasRefused() && record.code >= Code::setAlignmentSectors && record.code <= Code::setPlacementMode;
  const bool copiesDisk = record.code >= Code::copyDisk && record.code <= Code::copyDiskWithNewSignature;
  const bool changesVolume = record.code == Code::setLabel || record.code == Code::requestCheck;
  if (copiesDisk) return {static_cast<std::uint32_t>(record.argument), record.failedPartition, Code::copyDisk};
  if (record.code == Code::restoreDisks || record.code == Code::restoreSelectedDisks) return {0, 0, Code::restoreDisks};
  if (const PartitionPlan* plan = record.plan.get()) {
    return {plan->placement.disk, plan->source ? plan->source : plan->partition, plan->kind};
  }
  if (record.placement || isLostPartition) {
    return {record.placement ? record.placement->disk : state.currentDiskNumber, 0, Code::setPlacementMode};
  }
  const holder* partition = state.currentHolder.get();
  if (partition && changesVolume) return {0, partition->getId(), Code::setLabel};
  return {state.currentDiskNumber, 0, record.code};
}

/// Whether its caller still counts on something that the last replay refused.
static bool isLost(const JournalRecord& record) {
  return record.wasRefused() && record.answer.ok() && !record.isOverruled && !isPreparation(record.code);
}

/// Lost partitions are put back each for itself.
static bool isEachForItself(const EngineState& state) {
  const auto putsBack = [](const OperationRecord& record) { return record.kind == EngineCommand::setPlacementMode; };
  return !state.operationRecords.empty() && std::ranges::all_of(state.operationRecords, putsBack);
}

/// What the last replay refused is known before anything is written. Without a lost partition, a label or a file all
/// else is as it should be. But a partition may be deleted for the sake of a copy, before it or after it: then all of
/// it is done or nothing.
static Error findObstacle(EngineState& state) {
  if (state.cancelRequested) return {};  // then nothing is carried out anyway
  const bool canDoWithout = isEachForItself(state);
  for (auto record = state.journal.begin(); record != state.journal.cursor(); ++record) {
    if (record->refusal.code() == EngineError::refusedWhileLocked) return record->refusal;
    if (!canDoWithout && isLost(*record) && isFatalCommitError(record->refusal)) return record->refusal;
  }
  return {};
}

/// What came of the queue.
struct Outcome {
  Error failure;                                    // the first
  std::vector<std::pair<StepName, Error>> unsound;  // what is done, but for what the user gave up
  lu_api_boot_restore::Extent done = lu_api_boot_restore::whole;
  std::set<std::uint32_t> unfinishedDisks;  // where a lost partition wasn't put back
};

/// Answers their numbers.
static std::set<std::uint32_t> reportGone(const std::set<stddisk*>& disks, Error& first) {
  std::set<std::uint32_t> numbers;
  for (const stddisk* disk : disks) {
    const Error error = engineFailure(EngineError::noDisk, {}, disk);
    Engine::callErrorHook(disk->getNumber(), 0, EngineCommand::setPlacementMode, error);
    keepFirst(first, error);
    numbers.insert(disk->getNumber());
  }
  return numbers;
}

/// What a command came to that notes something of a partition before a later one of the same operation makes it.
static bool isTooEarly(const JournalRecord& record, const Error& error) {
  return isPreparation(record.code) && error.code() == EngineError::noPartition;
}

/// Of an operation that was refused from its beginning on, that is the failure to report.
static bool isNewFailure(const JournalRecord& record, const Outcome& outcome) {
  const bool lacksBeginning = record.refusal.code() == EngineError::noOperation;
  return isLost(record) && !(lacksBeginning && outcome.failure.failed());
}

/// For each disk, the sectors that the user gave up.
static Common::WString describeGivenUpReads() {
  constexpr std::size_t mostPlaces = 20;  // more don't fit into a window
  std::map<std::uint32_t, Common::WString> lists;
  const std::vector<VolumeExtent> places = listGivenUpReads();
  for (const VolumeExtent& place : std::span(places).first(std::min(places.size(), mostPlaces))) {
    Common::WString& list = lists[place.diskId];
    if (!list.empty()) list += u", ";
    list += Common::decimalText(place.first);
    if (place.count > 1) list += u"\u2013" + Common::decimalText(place.first + place.count - 1);
  }
  if (places.size() > mostPlaces) lists.rbegin()->second += u", \u2026";
  Common::WString text;
  for (const auto& [number, list] : lists) {
    const stddisk* disk = findDiskByNumber(number);
    Common::WString name;
    if (!disk || !disk->getDeviceName(name)) name = catalogueTexts[Text::someDisk];
    if (!text.empty()) text += u'\n';
    text += Processor::formatMessage(catalogueTexts[Text::sectorsLeftOut], {name, list}).toWString();
  }
  return text;
}

void adviseOnGivenUpReads(Error& error, Common::WString advice) {
  const Common::WString places = describeGivenUpReads();
  if (!advice.empty() && !places.empty()) advice += u'\n';
  if (advice += places; !advice.empty()) error.setField("advice", advice);
}

/// Ends with a fatal failure, or when the user cancels. Lost partitions are still put back on the other disks.
static Outcome runQueue(EngineState& state, const std::set<stddisk*>& gone) {
  Journal& journal = state.journal;
  const bool goesOnElsewhere = isEachForItself(state);
  const auto unfinished = goesOnElsewhere ? lu_api_boot_restore::partly : lu_api_boot_restore::broken;
  Outcome outcome;
  std::set<std::uint32_t> failedDisks = reportGone(gone, outcome.failure);
  const auto cancel = [&](const Error& cause = {}) {
    keepFirst(outcome.failure, canceled(cause));
    outcome.done = unfinished;
    for (auto left = journal.begin(); left != journal.cursor(); ++left) {
      if (left->placement) outcome.unfinishedDisks.insert(left->placement->disk);
    }
    return outcome;
  };
  for (; journal.begin() != journal.cursor(); journal.removeJournalRecord()) {
    JournalRecord& record = *journal.begin();
    // At a damaged sector, a recovery gives up only what needs it, unless all of it is to end.
    const bool isCanceled = state.cancelRequested || (isCancelDue() && !goesOnElsewhere);
    // An operation that couldn't be stopped any more isn't cancelled by having to be ended.
    if (isCanceled && record.code != EngineCommand::endOperation) return cancel();
    if (record.placement && failedDisks.contains(record.placement->disk)) {
      record.placement.reset();
      Engine::callEventHook(EngineCommand::setPlacementMode);  // or what follows would pass for it
    }
    state.runningRecord = &record;
    // A partition may be made later than in the replay. What is about the next one, or its disk, must not go elsewhere.
    state.returnTo(record.place);
    lu_api_set(record.code, record.argument);
    // A command that the replay refused has nothing to do with the disks.
    const Error refusal = isNewFailure(record, outcome) ? record.refusal : Error();
    Error error = record.wasRefused() ? refusal : state.lastError;
    if (record.hasEndedOperation) endOperation(state);
    if (isTooEarly(record, error)) continue;
    if (error.find(resizer::ErrorCode::canceled).failed()) return cancel(error);
    if (error.ok()) continue;
    if (resizer::isAllWritten(error)) {
      outcome.unsound.emplace_back(nameStep(state, record), error);
      continue;
    }
    const bool isFatal = isFatalCommitError(error);
    if (!outcome.unsound.empty()) {
      Error earlier = outcome.unsound.front().second;
      adviseOnGivenUpReads(earlier, earlier.describe());
      error.setCause(earlier);
    }
    nameStep(state, record).report(error);
    keepFirst(outcome.failure, error);
    if (record.wasRefused()) continue;
    const Placement* lost = goesOnElsewhere && record.placement ? &*record.placement : nullptr;
    stddisk* disk = lost ? findDiskByNumber(lost->disk) : nullptr;
    // Nothing is half done on the others when a disk was unplugged.
    if (!disk || !disk->isUnavailable()) outcome.done = unfinished;
    if (lost) outcome.unfinishedDisks.insert(lost->disk);
    if (!isFatal) continue;
    if (!lost) break;
    failedDisks.insert(lost->disk);
  }
  return outcome;
}

void prepareCommit(EngineState& state) {
  state.cancelRequested = 0;
  discardRedo(state);
  applyJournal(state);
}

/// Carries out the queue from the saved state on.
static Outcome runFromSavedState(EngineState& state, const std::set<stddisk*>& gone) {
  const auto values = state.partitionValues;  // some are noted before the commit has made their partition
  revertModel();
  forgetSoundRemains(state);
  state.partitionValues = values;
  // Only copies that this commit makes say whose they are.
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) item->setSecondId(0);
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) disk->setDiskWord(0);
  state.resetSelection();
  state.trialMode = false;
  state.directMode = true;
  Outcome outcome = runQueue(state, gone);
  for (auto& [step, error] : outcome.unsound) {
    adviseOnGivenUpReads(error, {});
    step.report(error);
    keepFirst(outcome.failure, error);
  }
  state.runningRecord = nullptr;
  state.directMode = false;
  state.incompletelyCopied.clear();
  state.incompletelyMoved.clear();
  return outcome;
}

/// What is on the disks now is what the next operations begin with.
static void beginAnew(EngineState& state) {
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) item->setUserData({});
  forgetQueue(state);
  saveModel();
  readChangedTables(state);
  state.resetSelection();
  state.trialMode = !(state.startupFlags & engineStartsNormal);
}

/// Answers those that had to start anew before.
static std::set<const lu_computer*> takeRestartNotices() {
  std::set<const lu_computer*> due;
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    if (std::exchange(computer->restartRequired, false)) due.insert(computer);
  }
  return due;
}

/// The commit may have put right what made it necessary.
static void giveBackRestartNotices(const std::set<const lu_computer*>& due) {
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    if (due.contains(computer) && computer->isRestartStillDue()) computer->restartRequired = true;
  }
}

void lu_api_commit(lu_api_boot_restore* observer) {
  EngineState& state = engineState();
  if (!state.journalApplied) prepareCommit(state);
  state.commitHasObserver = observer;
  if (observer) observer->begin();
  applyJournal(state);  // the observer may have looked at the disks without what is queued

  ChangeNotifyBatch batch;
  const KeptLevels levels;
  const AskAboutFailedSectors asking;
  const std::set<stddisk*> written = findDisksToWrite(state);
  for (const stddisk* disk : written) state.backup.loseDisk(*disk);
  DiskLocks locks(written);
  const std::set<const lu_computer*> toStartAnew = takeRestartNotices();
  Error result = closeAllPartitions();
  if (result.ok()) result = findObstacle(state);
  if (result.ok()) result = locks.take(isEachForItself(state));
  Outcome outcome;
  if (result.ok()) {
    outcome = runFromSavedState(state, locks.gone());
    result = outcome.failure;
  } else {
    outcome.done = lu_api_boot_restore::broken;
    revertModel();
    Engine::callErrorHook(0, 0, 0, result);
  }
  beginAnew(state);
  if (observer) {
    const EarlierCancelAside aside(state);
    observer->end(outcome.done, outcome.unfinishedDisks);
  }

  Error lost = closeAllPartitions();  // those that the observer left open count on the locks
  keepFirst(lost, locks.release());
  keepFirst(lost, unlockAllVolumes(volumeLockOrdinary | volumeLockWrite | volumeLockDeferred));
  state.backup.lockAgain();
  if (lost.failed()) Engine::callErrorHook(0, 0, 0, lost);
  keepFirst(result, lost);
  noteUnseenTables();
  giveBackRestartNotices(toStartAnew);
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    if (ArchiveIndex* archive = getArchiveIndexOfComputer(computer)) archive->afterCommit();
  }
  Engine::callEventHook(EngineCommand::commitFinished);
  state.lastError = result;
}
