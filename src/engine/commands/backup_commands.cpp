// Commands that make backups and restore whole disks from them.
#include "common/trace.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"
#include "resizer/errors.h"

namespace Code = EngineCommand;

static BackupImageBuilder* builderOf(const CommandCall& call) {
  return reinterpret_cast<BackupImageBuilder*>(call.argument);
}
static BackupSettings* settingsOf(const CommandCall& call) { return reinterpret_cast<BackupSettings*>(call.argument); }

/// The first value says how many follow. Empty: all disks.
static std::span<const std::uint32_t> selectionOf(const CommandCall& call) {
  if (call.code != Code::restoreSelectedDisks && call.code != Code::restoreSelectedDisksNow) return {};
  const auto* values = reinterpret_cast<const std::uint32_t*>(call.argument);
  return values ? std::span(values + 1, *values) : std::span<const std::uint32_t>();
}

static void keepSelection(CommandCall& call) {
  const std::span<const std::uint32_t> selection = selectionOf(call);
  const auto copy = std::make_shared<std::vector<std::uint32_t>>(1, static_cast<std::uint32_t>(selection.size()));
  copy->insert(copy->end(), selection.begin(), selection.end());
  call.argument = reinterpret_cast<std::uint64_t>(copy->data());
  call.owned = copy;
}

static void describeRestore(EngineState& state, const lu_computer& archived, std::uint64_t bytes) {
  constexpr std::uint64_t unknownDuration = 1000;
  OperationRecord& record = addOperationRecord(state.operationRecords, Code::restoreDisks, nullptr, nullptr);
  const stddisk* disk = archived.firstDisk;
  record.duration = disk ? std::max<std::uint64_t>(bytes * 1000 / std::max(disk->speed, 1u), 1) : unknownDuration;
}

static void restoreNow(EngineState& state, ArchiveIndex& archive, std::span<const std::uint32_t> selection) {
  ResizerCallback* const progress = Engine::getResizerCallback();
  const Common::Error reason = selection.empty() ? archive.restoreAll(state.cancelRequested, progress)
                                                 : archive.restoreSelection(selection, state.cancelRequested, progress);
  // It may have written to any of them.
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) {
    if (isArchiveDisk(disk)) continue;
    disk->tableUnread = true;
    state.backup.loseDisk(*disk);
    state.volumeRecords.removeVolumeRecordsOverlapping(*disk);
    if (!state.directMode || !disk->open || disk->isDynamicVolumeDisk()) continue;
    // The rest of the commit must not write the old table again.
    traceText(1, readDiskAgain(*disk, false));
    rescanDisk(*disk);
    disk->tableUnread = true;
  }
  // A commit of what is queued already finds out that the tables are others.
  state.journal.empty() ? readChangedTables(state) : state.volumeRecords.refreshVolumeInformation();
  if (reason.ok()) return;
  if (reason.code() == resizer::ErrorCode::canceled) {
    if (state.directMode) state.lastError = reason;  // a commit that leaves disks half-written is no success
    return;
  }
  state.lastError =
      engineFailure(selection.empty() ? EngineError::disksNotRestored : EngineError::selectionNotRestored, reason);
  if (!state.directMode) Engine::callErrorHook(0, 0, Code::restoreDisks, state.lastError);  // a commit does it itself
}

static void restoreFromArchive(EngineState& state, CommandCall& call) {
  const lu_computer& computer = *findComputerByNumber(state.currentComputerNumber);
  ArchiveIndex* archive = getArchiveIndexOfComputer(&computer);
  if (call.code == Code::restoreSelectedDisks) keepSelection(call);
  if (!archive) {
    state.lastError = engineFailure(EngineError::noComputer);
  } else if (call.code == Code::restoreDisksNow || call.code == Code::restoreSelectedDisksNow) {
    restoreNow(state, *archive, selectionOf(call));
  } else if (state.directMode) {
    Engine::callEventHook(Code::restoreDisks);
    restoreNow(state, *archive, selectionOf(call));
  } else if (state.isReplaying) {
    describeRestore(state, computer, archive->getRestoreAmount());
  }
}

std::span<const Command> backupCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::resetBackup, nothing, [](EngineState& s, CommandCall&) { s.backup.reset(); }},
      {Code::setOwnsBuilder, nothing, [](EngineState& s, CommandCall& c) { s.backup.ownsBuilder = c.flag(); }},
      {Code::commitBackup, nothing, [](EngineState& s, CommandCall& c) { s.backup.commit(s, builderOf(c)); }},
      {Code::showBackup, nothing, [](EngineState& s, CommandCall& c) { s.backup.createOperations(s, c.flag()); }},
      {Code::setBackupSettings, nothing,
       [](EngineState& s, CommandCall& c) { s.backup.settings.reset(settingsOf(c)); }},
      {Code::attachBuilder, nothing, [](EngineState& s, CommandCall& c) { s.backup.attach(s, builderOf(c)); }},
      {Code::setSnapshotSettings, nothing,
       [](EngineState& s, CommandCall& c) { s.backup.forSnapshots.reset(settingsOf(c)); }},
      {Code::restoreDisks, computer, restoreFromArchive},
      {Code::restoreDisksNow, computer, restoreFromArchive},
      {Code::restoreSelectedDisks, computer, restoreFromArchive},
      {Code::restoreSelectedDisksNow, computer, restoreFromArchive},
  };
  return commands;
}
