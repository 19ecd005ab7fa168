#include "engine/state/engine_model.h"

#include "common/trace.h"
#include "engine/backup/kept_levels.h"
#include "engine/emulated/emulated_computer.h"
#include "engine/hooks.h"
#include "engine/lu_api.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/partition_types.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_state.h"

static constexpr std::uint32_t allLocks = volumeLockOrdinary | volumeLockWrite | volumeLockDeferred;
static bool modelStarted = false;

void saveModel() {
  saveAllDiskLayouts();
  commitLetterMasks();
  saveIdCounters();
  engineState().savedPartitionValues = engineState().partitionValues;
}

void revertModel() {
  revertAllDiskLayouts();
  resetLetterMasks();
  restoreIdCounters();
  engineState().partitionValues = engineState().savedPartitionValues;
  engineState().showsTrial = false;
}

/// Before tables are read that become the saved state with all that the model shows.
static void forgetTrials(EngineState& state) {
  if (!state.showsTrial || !state.journal.empty()) return;
  const CallersPlace place = state.getPlace();
  const KeptLevels levels;
  revertModel();
  state.returnTo(place);
}

void forgetFormerTables() {
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) disk->former = {};
}

void forgetQueue(EngineState& state) {
  state.journal.clearJournal();
  discardDescription(state);
  clearSettings(state.savedSettings);
  clearDiskGeometryOverrides(false);
  forgetFormerTables();
}

void resetEngineModel(EngineState& state) {
  ChangeNotifyBatch batch;
  const KeptLevels levels;
  forgetQueue(state);
  revertModel();
  traceText(3, unlockAllVolumes(allLocks));
  state.backup.lockAgain();
  state.resetSelection();
  state.trialMode = !(state.startupFlags & engineStartsNormal);
}

static void rescanComputers(std::uint32_t rescanFlags) {
  const KeptLevels levels;
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    std::uint32_t flags = rescanFlags;
    traceText(3, rescanComputer(*computer, flags));
  }
}

void readChangedTables(EngineState& state) {
  const EarlierCancelAside aside(state);
  forgetTrials(state);
  rescanComputers(rescanReadsTables);
  saveModel();
  state.volumeRecords.refreshVolumeInformation();
}

/// While something is queued, what is read draws ids that no replay gives to a partition of the queue.
static std::unique_ptr<StableHolderIds> keepIdsApart(const EngineState& state) {
  return state.journal.empty() ? nullptr : std::make_unique<StableHolderIds>();
}

// Whoever gave up an earlier reading wants that of the computer which he opens now.

static lu_computer* openLocalComputer(EngineState& state, std::uint32_t flags) {
  ChangeNotifyBatch batch;
  state.cancelRequested = 0;
  forgetTrials(state);
  const bool isOpen = getLocalComputer();
  const auto ids = keepIdsApart(state);
  lu_computer* computer = getOrCreateLocalComputer(flags);
  if (state.journal.empty()) {
    if (isOpen) rescanComputers(rescanReadsTables);
    saveModel();
  }
  state.volumeRecords.refreshVolumeInformation();
  return computer;
}

lu_computer* openLocalComputer(EngineState& state) { return openLocalComputer(state, state.startupFlags); }

/// The disks that are there count, also when another one isn't.
static void readNewComputer(EngineState& state, lu_computer& computer) {
  state.cancelRequested = 0;
  if (computer.getError().failed() && !computer.firstDisk) return;
  forgetTrials(state);
  // While something is queued the model shows it, and must not become the saved state.
  std::uint32_t flags = state.journal.empty() ? rescanReadsTables : 0;
  const Common::Error error = rescanComputer(computer, flags);
  if (error.failed()) computer.setError(error);
  if (state.journal.empty()) saveModel();
  state.volumeRecords.refreshVolumeInformation();
}

lu_computer* openComputerByHook(EngineState& state, std::uint64_t argument) {
  ChangeNotifyBatch batch;
  lu_computer* computer = Engine::callComputerHook(argument, state.startupFlags);
  if (computer) readNewComputer(state, *computer);
  return computer;
}

lu_computer* openArchive(EngineState& state, std::unique_ptr<ArchiveIndex> archive) {
  ChangeNotifyBatch batch;
  state.cancelRequested = 0;
  lu_computer* computer = createArchiveComputer(std::move(archive), state.cancelRequested);
  rebuildFilteredHolderList();
  state.volumeRecords.refreshVolumeInformation();
  return computer;
}

lu_computer* openEmulatedComputer(EngineState& state, std::unique_ptr<EmulationSource> source) {
  ChangeNotifyBatch batch;
  const auto ids = keepIdsApart(state);
  lu_computer* computer = createEmulatedComputer(std::move(source), state.startupFlags);
  if (!computer) return nullptr;
  readNewComputer(state, *computer);
  static_cast<emulated_computer*>(computer)->takeLettersOfSystem();
  return computer;
}

static bool isAbout(const OperationRecord& record, const lu_computer& computer) {
  return std::ranges::any_of(disksOf(record), [&](const stddisk* disk) { return disk->getComputer() == &computer; });
}

/// Each step may count on those before it: on their places, and on the ids that they drew.
static void giveUpStepsFrom(EngineState& state, const lu_computer& computer) {
  const auto isAboutIt = [&](const OperationRecord& record) { return isAbout(record, computer); };
  discardRedo(state);
  for (applyJournal(state); std::ranges::any_of(state.operationRecords, isAboutIt); applyJournal(state)) {
    state.journal.isJournalEndReached(false) ? state.journal.takeAllBack() : state.journal.takeBack(0);
    discardRedo(state);
  }
}

void closeComputer(EngineState& state, lu_computer& computer) {
  ChangeNotifyBatch batch;
  const bool isAlone = nextComputer(nullptr) == &computer && !nextComputer(&computer);
  if (!isAlone) giveUpStepsFrom(state, computer);
  for (const stddisk* disk = computer.firstDisk; disk; disk = disk->next) state.backup.loseDisk(*disk);
  if (isAlone || state.operationRecords.empty()) resetEngineModel(state);
  for (const stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    state.volumeRecords.removeVolumeRecordsOverlapping(*disk);
  }
  computer.release();
  state.resetSelection();
}

/// All of them are asked. False if one refuses.
static bool handFlagsToComputers(std::uint32_t flags) {
  bool areTaken = true;
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    const Common::Error refusal = computer->start(flags);
    traceText(1, refusal);
    areTaken &= refusal.ok();
  }
  return areTaken;
}

void startEngineModel(std::uint32_t flags) {
  EngineState& state = engineState();
  if (!modelStarted) {
    installDiskModelHooks();
    state.holderFilter = {};
    setHolderFilter(&state.holderFilter);
    setLetterTypes(true, true);
    state.startupFlags = flags;
    if (!(flags & engineStartsFromSaved)) saveModel();
    modelStarted = true;
  } else if (flags != state.startupFlags && handFlagsToComputers(flags)) {
    state.startupFlags = flags;
  }
  resetEngineModel(state);
  if (flags & engineStartsWithoutDisks) return state.volumeRecords.refreshVolumeInformation();
  state.selectComputer(openLocalComputer(state, flags));
}

void shutdownEngineModel() {
  EngineState& state = engineState();
  disableChangeNotify();
  state.backup.reset();
  state.backup = {};
  resetEngineModel(state);
  state.volumeRecords.clear();
  state.callerValues.clear();
  state.partitionValues.clear();
  state.savedPartitionValues.clear();
  state.generatedGuid = {};
  state.keepVolumesLocked = false;
  state.selectComputer(nullptr);
  askAboutDiskLocksAgain();
  setHolderFilter(nullptr);
  destroyComputers();
  clearDiskModelHooks();
  resetIdPools();
  modelStarted = false;
}

bool isEngineModelStarted() { return modelStarted; }
std::uint32_t getStartupFlags() { return engineState().startupFlags; }

// Changes from outside.

/// The system no longer shows them.
static void dropDeadVolumes(EngineState& state, stddisk& disk) {
  for (holder* item = disk.holders.head; item;) {
    holder* next = item->link.next;
    if (!item->isFreeSpace() && !item->volume) {
      state.volumeRecords.removeVolumeRecordsOverlapping(disk, item->first, item->count);
      holderListRemove(disk.holders, item);
    }
    item = next;
  }
  rebuildFilteredHolderList();
}

/// Whether a disk is gone.
static bool takeNoticeOfChanges(EngineState& state, lu_computer& computer) {
  std::vector<ChangeEntry> changes;
  {
    DiskModelGuard guard;
    changes = computer.changes;  // refreshChangedComputer looks at them, too
  }
  const bool isGone = refreshChangedComputer(computer, state.startupFlags);
  {
    DiskModelGuard guard;
    std::erase_if(computer.changes, [&](const ChangeEntry& entry) { return std::ranges::count(changes, entry) != 0; });
  }
  for (const ChangeEntry& change : changes) {
    const stddisk* disk = change.disk ? findComputerDisk(&computer, change.disk) : nullptr;
    if (!disk) continue;
    change.count ? state.volumeRecords.removeVolumeRecordsOverlapping(*disk, change.first, change.count)
                 : state.volumeRecords.removeVolumeRecordsOverlapping(*disk);
  }
  for (stddisk* disk = computer.firstDisk; disk;) {
    stddisk* next = disk->next;
    if (disk->stateWord & diskIsGone) {
      state.volumeRecords.removeVolumeRecordsOverlapping(*disk);
      state.backup.loseDisk(*disk);
      computer.removeDisk(*disk);
    } else if (disk->isDynamicVolumeDisk()) {
      dropDeadVolumes(state, *disk);
    }
    disk = next;
  }
  return isGone;
}

bool refreshComputersAfterChange(EngineState& state) {
  deviceChangeFlag = false;
  bool isGone = false;
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    isGone |= takeNoticeOfChanges(state, *computer);
  }
  return isGone;
}

std::uint32_t handleDeviceChange() {
  if (!deviceChangeFlag || getChangeNotifyDepth() != 0) return 0;
  EngineState& state = engineState();
  ChangeNotifyBatch batch;
  forgetTrials(state);  // now, or it brought back what is gone
  const bool isGone = refreshComputersAfterChange(state);
  const bool losesQueue = isGone && !state.journal.empty();
  if (isGone) resetEngineModel(state);
  if (state.journal.empty()) {
    readChangedTables(state);
  } else {
    // New disks are there at once. A table that changed stays as it was until the queue is carried out or given up.
    const EarlierCancelAside aside(state);
    rescanComputers(0);
    state.volumeRecords.refreshVolumeInformation();
  }
  return losesQueue ? modelChanged | queueIsLost : modelChanged;
}
