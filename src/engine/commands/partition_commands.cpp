// Commands that remove a partition, or change what its table or the system says of it.
#include <algorithm>

#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/commands/partition_change.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/partition_types.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/operation_letters.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

using Common::Error;
namespace Code = EngineCommand;

// Removing.

/// A file system without a table around it has no entry that could be taken out. It is there as long as it is known.
static Error eraseWholeDiskVolume(EngineState& state, stddisk& disk) {
  state.noteOverwritten(disk, 0, reachOfBootRecords(disk));
  if (!state.directMode) return {};
  state.volumeRecords.removeVolumeRecordsOverlapping(disk, 0, reachOfBootRecords(disk));
  return wipeSectors(disk, 0, reachOfBootRecords(disk), 1);
}

/// What was to become of it needs no doing any more. Those that gave way to it are gone all the same.
static holder* forgetItsChange(EngineState& state, holder* partition) {
  const std::uint32_t id = partition->getId();
  const std::optional<PartitionOperation>& operation = state.operation;
  if (!operation || operation->partition != id || operation->area || operation->absorbsSecond) return partition;
  dropOperation(state);
  state.selectHolder(findHolderById(id));
  return state.currentHolder.get();
}

static void deleteCurrentPartition(EngineState& state, CommandCall&) {
  const bool isNewOne = state.operation && state.operation->partition == 0;  // which isn't there yet
  if (isNewOne && !state.currentHolder.get()) return dropOperation(state);
  holder* partition = currentPartition(state);
  if (!partition) return;
  if (state.trialMode) {
    state.lastError = engineFailure(EngineError::notInTrial);
    return;
  }
  partition = forgetItsChange(state, partition);
  stddisk& disk = *partition->getDisk();
  const bool hasEntry = disk.hasPartitionTable() || disk.isDynamicVolumeDisk();
  if (!hasEntry && disk.getLayoutStyle() != layoutRaw) {
    state.lastError = engineFailure(EngineError::notSupported);
    return;
  }
  PartitionChange change(state, Code::deletePartition);
  if (!change.begin(*partition)) return;
  state.lastError = checkUnneeded(state, *partition);
  if (state.lastError.failed()) return;
  returnHolderLetter(*partition);
  const std::uint32_t flags = state.directMode ? removeWritesTable | removeDeletesVolume : 0;
  Error reason = hasEntry ? Error() : eraseWholeDiskVolume(state, disk);
  if (reason.ok()) reason = partition->removeSelf(flags);
  state.selectHolder(nullptr);
  if (reason.failed()) {
    state.lastError = engineFailure(EngineError::tableNotChanged, reason, &disk);
    return;
  }
  change.end(nullptr);
}

// What the entry in the table says.

/// The change gets the partition, and whether it is to be written at once.
template <class Change>
static void changeEntry(EngineState& state, std::uint32_t kind, ChangeNeeds needs, Change apply,
                        bool givesLetterAnew = false) {
  holder* partition = currentPartition(state);
  if (!partition) return;
  stddisk& disk = *partition->getDisk();
  PartitionChange change(state, kind);
  if (!change.begin(*partition, needs)) return;
  const Error reason = apply(*partition, state.directMode);
  if (reason.failed()) {
    state.lastError = engineFailure(EngineError::tableNotChanged, reason, &disk);
    return;
  }
  if (givesLetterAnew) assignPendingDriveLetter(state, true);
  change.end(state.currentHolder.get());
}

static void setPartitionActive(EngineState& state, CommandCall& call) {
  const bool isGivenBack = state.suppressJournal;
  if (isGivenBack && !call.flag()) return;  // it wasn't when that was put aside
  changeEntry(state, call.code, ChangeNeeds::writableDisk,
              [](holder& partition, bool direct) { return partition.makeActive(direct); });
}

static void setPartitionTypeByte(EngineState& state, CommandCall& call) {
  const auto value = static_cast<std::uint8_t>(call.argument);
  changeEntry(
      state, call.code, ChangeNeeds::lockedVolume,
      [&](holder& partition, bool direct) { return partition.setHiddenValue(value, direct); }, true);
  if (const holder* partition = currentPartition(state)) ruleOutGptIfHidden(*partition);
}

static void setPartitionEntrySlot(EngineState& state, CommandCall& call) {
  const auto slot = static_cast<std::uint8_t>(call.argument);
  changeEntry(state, call.code, ChangeNeeds::lockedVolume,
              [&](holder& partition, bool direct) { return partition.moveEntry(slot, direct); });
}

/// Each kind of table takes its own form of the type. What isn't given follows from the other, or else from the file
/// system.
static void setType(EngineState& state, const Common::Guid& gptType, std::uint8_t mbrType) {
  changeEntry(
      state, Code::setPartitionType, ChangeNeeds::lockedVolume,
      [&](holder& partition, bool direct) {
        stddisk& disk = *partition.getDisk();
        const PartitionParameters* known = state.volumeRecords.of(partition);
        const std::uint8_t type =
            chooseMbrPartitionType(&gptType, mbrType, known ? *known : PartitionParameters(), partition.count);
        const Common::Guid guid = isUsableGptTypeGuid(gptType) ? gptType : mbrTypeToGptTypeGuid(type);
        if (!direct) static_cast<EntryType&>(planFor(state, partition).wishes) = {mbrType, gptType};
        ruleOutGptIfHidden(partition);  // it would be shown there with the new type, too
        Error error = partition.setPartitionType(guid, type, direct);
        ruleOutGptIfHidden(partition);
        return error.ok() ? state.fixLbaPartitionTypes(disk) : error;
      },
      true);
}

static void setMbrType(EngineState& state, CommandCall& call) {
  setType(state, {}, static_cast<std::uint8_t>(call.argument));
}

static void setGptType(EngineState& state, CommandCall& call) { setType(state, call.keepGuid(), 0); }

// What the system says.

/// A letter that another partition has leaves this one without any.
static void setRequestedDriveLetter(EngineState& state, CommandCall& call) {
  holder* partition = currentPartition(state);
  if (!partition) return;
  lu_computer& computer = *partition->getDisk()->getComputer();
  if (!(computer.capability & managesLetters)) {
    state.lastError = engineFailure(EngineError::notSupported);
    return;
  }
  PartitionChange change(state, call.code);
  if (!change.begin(*partition, ChangeNeeds::nothing)) return;
  if (!state.directMode) planFor(state, *partition).wishes.letter = {call.letter(), true};
  assignPendingDriveLetter(state);
  change.end(partition);
}

std::span<const Command> partitionCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::deletePartition, nothing, deleteCurrentPartition},
      {Code::makeActive, holder, setPartitionActive},
      {Code::setHidden, holder, setPartitionTypeByte},
      {Code::moveEntry, holder, setPartitionEntrySlot},
      {Code::setPartitionType, holder, setMbrType},
      {Code::setGptType, holder, setGptType},
      {Code::setLetter, holder, setRequestedDriveLetter},
  };
  return commands;
}
