// Commands that make backups and restore whole disks from them.
#include <functional>

#include "common/trace.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"
#include "resizer/errors.h"

namespace Code = EngineCommand;

// The argument is a bare number that holds an address. Only the code of the command tells what
// type lies there, so this is for commitBackup and attachBuilder alone.
static BackupImageBuilder* builderOf(const CommandCall& call) {
  return reinterpret_cast<BackupImageBuilder*>(call.argument);
}
static BackupSettings* settingsOf(const CommandCall& call) { return reinterpret_cast<BackupSettings*>(call.argument); }

/// The first value says how many follow. Empty: all disks.
static std::span<const std::uint32_t> selectionOf(const CommandCall& call) {
  // For the other restore codes the argument isn't looked at, so a stray value in it is never
  // followed as an address.
  if (call.code != Code::restoreSelectedDisks && call.code != Code::restoreSelectedDisksNow) return {};
  const auto* values = reinterpret_cast<const std::uint32_t*>(call.argument);
  // The values 2, 0, 3 give a span of 0 and 3. A null pointer and a count of 0 both give an empty
  // span, and so mean all disks even under a code for selected ones.
  return values ? std::span(values + 1, *values) : std::span<const std::uint32_t>();
}

// A replay may come when the caller's list is long gone, so the call gets a copy in the same form,
// count first, which selectionOf can read again. The argument points into the vector and the
// call's owned pointer keeps that alive; the vector must not grow after this.
static void keepSelection(CommandCall& call) {
  const std::span<const std::uint32_t> selection = selectionOf(call);
  const auto copy = std::make_shared<std::vector<std::uint32_t>>(1, static_cast<std::uint32_t>(selection.size()));
  copy->insert(copy->end(), selection.begin(), selection.end());
  call.argument = reinterpret_cast<std::uint64_t>(copy->data());
  call.owned = copy;
}

/// Where the archive's disks belong. Null for a disk that isn't there any more.
static std::vector<stddisk*> findTargets(ArchiveIndex& archive, std::span<const std::uint32_t> selection) {
  const lu_computer* computer = getLocalComputer();
  std::vector<stddisk*> disks;
  for (const std::uint32_t number : archive.getDisksToRestore(selection)) {
    // Disks are sought on the local computer by the system's number, and those that stand for a
    // dynamic volume are passed over even if the number fits.
    stddisk* disk = computer ? computer->firstDisk : nullptr;
    while (disk && (disk->isDynamicVolumeDisk() || disk->getSystemNumber() != number)) disk = disk->next;
    // A null is kept rather than skipped: lockPartitionsOf turns it into noDisk, so that one
    // missing disk stops the whole restore before anything is written.
    disks.push_back(disk);
  }
  return disks;
}

/// Fails unless all of them are there and nobody else uses them.
static Common::Error lockPartitionsOf(std::span<stddisk* const> disks, bool direct) {
  for (stddisk* disk : disks) {
    if (!disk) return engineFailure(EngineError::noDisk);
    if (!disk->isWritable()) return engineFailure(EngineError::notWritable, {}, disk);
    // Stops at the first refusal and leaves the disks before it locked. Letting go of them is up
    // to the caller.
    if (Common::Error refusal = lockPartitions(*disk, true, direct); refusal.failed()) return refusal;
  }
  return {};
}

static void unlockPartitionsOf(std::span<stddisk* const> disks) {
  for (stddisk* disk : disks) {
    // After a failed search the list can hold nulls, and restoreNow still passes it here.
    if (disk) traceText(3, unlockDiskVolumes(*disk, volumeLockOrdinary | volumeLockWrite | volumeLockDeferred, 0));
  }
}

// The queued form of a restore: it writes nothing to the disks. It runs when the command is given
// and again in each replay, but only a replay adds the record, which keeps the list of operations
// free of duplicates.
static void planRestore(EngineState& state, const lu_computer& archived, ArchiveIndex& archive,
                        std::span<const std::uint32_t> selection) {
  constexpr std::uint64_t unknownDuration = 1000;
  const std::vector<stddisk*> targets = findTargets(archive, selection);
  state.lastError = lockPartitionsOf(targets, false);
  if (state.lastError.failed()) return;
  // Sectors count from 0, so the last one plus one is the length: the whole disk is taken as
  // overwritten, whatever the archive holds of it.
  for (const stddisk* target : targets) state.noteOverwritten(*target, 0, target->lastSector() + 1);
  if (!state.isReplaying) return;
  OperationRecord& record = addOperationRecord(state.operationRecords, Code::restoreDisks, nullptr, nullptr);
  const stddisk* disk = archived.firstDisk;
  const std::uint64_t bytes = archive.getRestoreAmount();
  // Reckoned from the speed of the archive's first disk: 5000000 bytes at a speed of 2000000 give
  // 2500. A speed of 0 counts as 1 to avoid a division by zero, and the result is at least 1.
  record.duration = disk ? std::max<std::uint64_t>(bytes * 1000 / std::max(disk->speed, 1u), 1) : unknownDuration;
  for (const stddisk* target : targets) record.disks.insert(target->getNumber());
}

// What the engine knew of the disk describes its old contents, so it is dropped whether or not the
// restore succeeded: a failed one may have written part of the disk.
static void takeNoticeOfNewTable(EngineState& state, stddisk& disk) {
  state.backup.loseDisk(disk);
  state.volumeRecords.removeVolumeRecordsOverlapping(disk);
  disk.pendingOperation = disk.transfer(IoOp::Invalidate, 0, nullptr, 0).failed();
  if (state.directMode) {
    // The rest of the commit must not write the old table again.
    traceText(1, readDiskAgain(disk, false));
    rescanDisk(disk);
  }
  disk.tableUnread = true;
}

/// With the disks kept from other programs.
static Common::Error restoreLocked(EngineState& state, std::span<stddisk* const> disks,
                                   const std::function<Common::Error()>& restore) {
  // Each level locks one disk and leaves the rest to the next, so the restore runs at the
  // innermost one, with all of them locked. For disks A and B the order is: lock A, lock B,
  // restore, unlock B, unlock A. If B can't be locked, nothing is restored and A is still unlocked
  // on the way back.
  if (disks.empty()) return restore();
  stddisk& disk = *disks.front();
  if (!lockDiskVolume(&disk, volumeLockOrdinary)) return engineFailure(EngineError::volumeNotLocked, {}, &disk);
  Common::Error error = restoreLocked(state, disks.subspan(1), restore);
  // The data must be flushed while the lock still holds. After a failure this is skipped, and the
  // first error is kept over one from the unlocking.
  if (error.ok()) error = disk.sync();
  takeNoticeOfNewTable(state, disk);
  const Common::Error lost = unlockDiskVolume(&disk, volumeLockOrdinary);
  return error.failed() ? error : lost;
}

static void restoreNow(EngineState& state, ArchiveIndex& archive, std::span<const std::uint32_t> selection) {
  const std::vector<stddisk*> targets = findTargets(archive, selection);
  Common::Error reason = lockPartitionsOf(targets, true);
  if (reason.ok()) {
    reason = restoreLocked(state, targets, [&] {
      ResizerCallback* const progress = Engine::getResizerCallback();
      Common::Error error = selection.empty() ? archive.restoreAll(state.cancelRequested, progress)
                                              : archive.restoreSelection(selection, state.cancelRequested, progress);
      unlockPartitionsOf(targets);  // the system can renumber only what isn't locked
      return error;
    });
  }
  if (!state.directMode) {
    // The call inside the restore isn't reached if a lock was refused, so the partitions are let
    // go here as well. A commit doesn't come this way.
    unlockPartitionsOf(targets);
    noteUnseenTables();
  }
  const EarlierCancelAside aside(state);
  // A commit of what is queued already finds out that the tables are others.
  state.journal.empty() ? readChangedTables(state) : state.volumeRecords.refreshVolumeInformation();
  if (reason.ok()) return;
  // Outside a commit a cancel is no failure: the last error stays as it was and the error hook
  // isn't called.
  if (reason.code() == resizer::ErrorCode::canceled) {
    if (state.directMode) state.lastError = reason;  // a commit that leaves disks half-written is no success
    return;
  }
  state.lastError =
      engineFailure(selection.empty() ? EngineError::disksNotRestored : EngineError::selectionNotRestored, reason);
  if (!state.directMode) Engine::callErrorHook(0, 0, Code::restoreDisks, state.lastError);  // a commit does it itself
}

static void restoreFromArchive(EngineState& state, CommandCall& call) {
  // Can be followed without a check because the table below asks for a computer, which runCommand
  // looks for before it calls the handler.
  const lu_computer& computer = *findComputerByNumber(state.currentComputerNumber);
  ArchiveIndex* archive = getArchiveIndexOfComputer(&computer);
  // Only the queued form needs its own copy. The immediate one is done with the caller's list
  // before it returns.
  if (call.code == Code::restoreSelectedDisks) keepSelection(call);
  if (!archive) {
    state.lastError = engineFailure(EngineError::noComputer);
  } else if (call.code == Code::restoreDisksNow || call.code == Code::restoreSelectedDisksNow) {
    state.cancelRequested = 0;  // like that of a queue, its cancel comes after it has begun
    restoreNow(state, *archive, selectionOf(call));
  } else if (state.staysRefused()) {
    return;
  } else if (state.directMode) {
    Engine::callEventHook(Code::restoreDisks);
    restoreNow(state, *archive, selectionOf(call));
  } else if (!state.trialMode) {
    // Outside a commit the restore is only planned. The commit runs the command again in direct
    // mode and then takes the branch above. In trial mode neither happens.
    planRestore(state, computer, *archive, selectionOf(call));
  }
}

// A cancel is for the backup that runs. An earlier one was meant for something else.

static void commitBackup(EngineState& state, CommandCall& call) {
  state.cancelRequested = 0;
  state.backup.commit(state, builderOf(call));
}

static void attachBuilder(EngineState& state, CommandCall& call) {
  state.cancelRequested = 0;
  state.backup.attach(state, builderOf(call));
}

std::span<const Command> backupCommands() {
  using enum Selected;
  // Must be static: findCommand keeps pointers to the entries for as long as the program runs.
  static constexpr Command commands[] = {
      {Code::resetBackup, nothing, [](EngineState& s, CommandCall&) { s.backup.reset(); }},
      {Code::setOwnsBuilder, nothing, [](EngineState& s, CommandCall& c) { s.backup.ownsBuilder = c.flag(); }},
      {Code::commitBackup, nothing, commitBackup},
      {Code::showBackup, nothing, [](EngineState& s, CommandCall& c) { s.backup.createOperations(s, c.flag()); }},
      {Code::setBackupSettings, nothing, [](EngineState& s, CommandCall& c) { s.backup.setSettings(settingsOf(c)); }},
      {Code::attachBuilder, nothing, attachBuilder},
      {Code::setSnapshotSettings, nothing,
       [](EngineState& s, CommandCall& c) {
         // The backup owns the settings from here on. Given the same pointer again, a reset would
         // delete the object and go on pointing to it, hence the comparison.
         if (s.backup.forSnapshots.get() != settingsOf(c)) s.backup.forSnapshots.reset(settingsOf(c));
       }},
      {Code::restoreDisks, computer, restoreFromArchive},
      {Code::restoreDisksNow, computer, restoreFromArchive},
      {Code::restoreSelectedDisks, computer, restoreFromArchive},
      {Code::restoreSelectedDisksNow, computer, restoreFromArchive},
  };
  return commands;
}
