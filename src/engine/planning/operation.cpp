/*
 * Carries an operation on a partition from its beginning to its end: creating, changing, copying
 * or putting back. Either beginOperation fills state.operation, updateOperation evaluates it again
 * and fills in its results, and endOperation records what was made and drops it. New file systems
 * are left to planPartition; lost partitions are looked up in the volume records and, outside
 * trial mode, queued by queuePlacement together with the wishes said of them. A failure there
 * undoes the model changes and keeps the operation.
 */
#include "engine/planning/operation.h"

#include "engine/archive/archive_computer.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/commands/partition_change.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "engine/model/vol_handler.h"
#include "engine/planning/partition_planning.h"
#include "engine/queue/commit.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

using Common::Error;

// Beginning and ending.

bool PartitionOperation::replacesContents() const {
  // beginOperation switches to the second and third of these kinds by itself when the selected
  // partition has no contents yet.
  return mode == placeNewFileSystem &&
         (kind == EngineCommand::createPartition || kind == EngineCommand::createPartition13 ||
          kind == EngineCommand::convertToCopy);
}

void beginOperation(EngineState& state) {
  // The former operation is ended first, with its records, before emplace would destroy it. The
  // selection is read next and cleared last, since the alignment is to follow the partition
  // selected until now.
  endOperation(state);
  PartitionOperation& operation = state.operation.emplace();
  operation.disk = state.currentDiskNumber;
  operation.options.type = resizer::FSType::fat16;
  if (const holder* selected = state.currentHolder.get(); selected && selected->isPartition()) {
    operation.alignment.sourceDisk = getHolderDiskNumber(selected);
    operation.alignment.sourceUnit = unitToKeep(selected);
  }
  state.selectHolder(nullptr);  // queries answer for the operation
}

/// What a partition holds is of no use before the queue has been carried out that makes it.
static bool hasContents(const holder& partition) {
  // No planned file system means that the partition is as it is on the disk, and so counts as
  // having contents.
  const auto future = getHolderVirtFs(partition);
  return !future || !future->isEmpty;
}

/// Whether a new partition takes after the current one, rather than this one changing.
static bool isCopy(std::uint32_t kind) {
  return kind == EngineCommand::copyPartition || kind == EngineCommand::createPartition13;
}

Error takeForOperation(const EngineState& state, holder& partition) {
  const auto future = getHolderVirtFs(partition);
  // This refusal holds in trial mode too; only the lock is spared there.
  if (future && future->refusesOperations) return engineFailure(EngineError::partitionBusy);
  if (state.trialMode || partition.lockVolume(volumeLockWrite, false)) return {};
  return engineFailure(EngineError::volumeNotLocked, {}, partition.getDisk());
}

/// What was said of the partition before still holds, but for what was done once.
static void takeWishes(PartitionOperation& operation, std::uint32_t kind, const holder& partition,
                       const PartitionParameters* known) {
  const auto future = getHolderVirtFs(partition);
  // A plan from an earlier operation knows the wishes best. Without one they are derived from the
  // partition and its record.
  static_cast<PartitionWishes&>(operation) = future ? future->wishes : virt_fs(partition, known).wishes;
  static_cast<EntryType&>(operation) = {};  // the partition has it by now
  operation.alignment.sectors = operation.alignmentSectors;
  // The remembered alignment is copied to where the planning reads it, and is automatic if no mode
  // was remembered.
  operation.alignment.mode = operation.alignmentMode.value_or(alignAutomatically);
  operation.copyLetter = 0;
  // A copy starts with the source's letter. If that is no drive letter, the wish counts as given,
  // so that having none is a choice as well.
  if (isCopy(kind)) operation.letter = {partition.getLiveLetter(), !isDriveLetter(partition.getLiveLetter())};
  resizer::DestinationOptions& options = operation.options;
  options.labelPresent = options.checkAtNextStart = false;
  options.type = known ? known->type : resizer::FSType::none;
  options.allowLargeClusters = hasLargeClusters(known);
}

bool hasLargeClusters(const PartitionParameters* known) {
  // In sectors. Without a record the answer is no.
  constexpr std::uint32_t largeCluster = 128;
  return known && known->sectorsPerBlock == largeCluster;
}

// The new operation is built aside and moved into the state at the very end, so an error on the
// way leaves no operation at all, the former one having been ended already.
Error beginOperation(EngineState& state, std::uint32_t kind) {
  endOperation(state);
  holder* selected = state.currentHolder.get();
  if (!selected || !selected->isPartition() || !selected->getDisk()) return engineFailure(EngineError::noPartition);
  const stddisk& disk = *selected->getDisk();
  // A copy only reads the selected partition, so its disks needn't be writable.
  if (!isCopy(kind) && !areHolderMemberDisksReady(*selected)) {
    return engineFailure(EngineError::notWritable, {}, &disk);
  }
  if (Error error = takeForOperation(state, *selected); error.failed()) return error;
  if (!state.isReplaying && !state.directMode) state.cancelRequested = 0;  // that was meant for something else
  // Done after the lock and before the record is used below, so that wishes and type come from
  // fresh information.
  if (!state.directMode) state.volumeRecords.refreshVolumeInformation(*selected);
  if (!hasContents(*selected)) {
    // There is nothing to copy or change yet: a copy becomes a new partition that takes after this
    // one, and a change becomes a new start in its place.
    kind = isCopy(kind) ? EngineCommand::createPartition13 : EngineCommand::convertToCopy;
  }

  PartitionOperation operation;
  takeWishes(operation, kind, *selected, state.volumeRecords.of(*selected));
  operation.kind = kind;
  operation.disk = disk.getNumber();
  operation.isPrimary = selected->isPrimary();
  operation.hiddenValue = static_cast<std::uint8_t>(selected->getEntryValue());
  operation.alignment.sourceDisk = operation.disk;
  operation.alignment.sourceUnit = unitToKeep(selected);
  std::uint64_t first = 0;
  getHolderExtent(*selected, first, operation.length);
  operation.sourceSectorSize = disk.sectorSize();
  if (isCopy(kind)) {
    // A copy names its source and leaves kind and start open. A change names the partition itself
    // and starts from its first sector.
    operation.source = selected->getId();
    operation.isPrimary.reset();
    state.selectHolder(nullptr);
  } else {
    operation.partition = selected->getId();
    operation.start = first;
  }
  state.operation = std::move(operation);
  return {};
}

// Moves the snapshots out of the operation into the records, so it can run only once, right before
// the operation is dropped.
static void describe(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  const holder* made = findHolderById(operation.made);
  if (!made) return;
  // The partition that gave way gets its own record, ahead of the one for what took its place.
  if (operation.areaBefore) {
    addOperationRecord(state.operationRecords, EngineCommand::deletePartition, std::move(operation.areaBefore), nullptr,
                       0, operation.source);
  }
  auto after = std::make_unique<HolderSnapshot>(*made, state.volumeRecords.of(*made));
  // By this the summary and its estimate know that all sectors go, used or not.
  const bool goesAsSectors = operation.writesContents && operation.options.type == resizer::FSType::none;
  if (goesAsSectors) after->parameters.type = resizer::FSType::none;
  // Without a source the lookup finds nothing and the cast passes the null on, so the answer is
  // false.
  const auto* archived = dynamic_cast<const archive_partition_holder*>(findHolderById(operation.source));
  const bool hasOnlyUsedSectors = archived && !archived->hasAllSectors();
  addOperationRecord(state.operationRecords, operation.kind, std::move(operation.partitionBefore), std::move(after), 0,
                     hasOnlyUsedSectors, std::move(operation.secondBefore));
}

/// A volume that the system hasn't given up may be another by the commit, and lead to another place then.
static void pinToPlace(EngineState& state) {
  const PartitionOperation& operation = *state.operation;
  // Lost partitions are left out, and so is an operation that was neither settled nor refused.
  if (operation.mode != placeNewFileSystem || (!operation.settledBy && operation.refusedBy.empty())) return;
  // For a copy the lock of the source matters, otherwise that of the partition itself.
  const holder* used = findHolderById(operation.source ? operation.source : operation.partition);
  recordPlacementCommands(state, used && used->getVolumeLockState() & volumeLockDeferred);
}

// The order matters: pinning and describing read the operation, and what was made decides about
// its letters, so the reset comes last. Reserved letters are given back only if no partition
// exists that could use them.
void endOperation(EngineState& state) {
  if (state.operation && state.pinsPlaces) pinToPlace(state);
  if (state.operation && state.operation->settledBy) describe(state);
  const holder* made = state.operation ? findHolderById(state.operation->made) : nullptr;
  if (made && state.operation->writesContents) state.noteOverwritten(*made);
  if (!made) state.releaseOperationLetters();
  state.operation.reset();
}

void dropOperation(EngineState& state) {
  // The plan is taken back while the operation still tells what it was. Unlike in endOperation, no
  // record is written.
  if (state.operation) takeBackPlan(state);
  state.operation.reset();
}

// Lost partitions.

static Placement choosePlacement(const EngineState& state, stddisk& disk, const holder& freeArea,
                                 const VolumeRecord& found) {
  const PartitionParameters& volume = found.parameters;
  // Asked from the first sector behind the file system, as what lies beyond limits how the
  // partition can be placed.
  const std::uint64_t next = state.volumeRecords.nextOccupied(disk, volume.start + volume.fileSystemSize);
  return choosePlacement(disk, freeArea, found, next, state.operation->isPrimary);
}

/// Whether what was found there could be put back, or else a partition of the given length.
static Error tryPlace(EngineState& state, stddisk& disk, const holder& freeArea, std::uint64_t room) {
  PartitionOperation& operation = *state.operation;
  // Only records known already are used, so a start without one and without a length has no answer
  // yet: success and no placement.
  const VolumeRecord* found = state.volumeRecords.known(disk, operation.start);
  if (!found && operation.length == 0) return {};
  if (found) {
    operation.placement = choosePlacement(state, disk, freeArea, *found);
  } else {
    // A made-up record stands for the range, with a file system as long as the range itself. The
    // length is set again afterwards so that exactly what was asked for is tested.
    VolumeRecord range;
    range.parameters.start = operation.start;
    range.parameters.fileSystemSize = operation.length;
    operation.placement = choosePlacement(state, disk, freeArea, range);
    operation.placement->length = operation.length;
  }
  if (operation.placement->length > room) return engineFailure(EngineError::doesNotFit);
  const Error refusal = tryToPutBack(*operation.placement);
  return refusal.failed() ? engineFailure(EngineError::notCreated, refusal) : Error();
}

/// As commands about the partition. Those that it needs no more are left out.
static std::vector<CommandCall> commandsFor(const PartitionOperation& said, const holder& partition) {
  namespace Do = EngineCommand;
  // Some arguments are addresses of fields in said, so said has to outlive the returned commands.
  const auto at = [](const auto& value) { return reinterpret_cast<std::uint64_t>(&value); };
  std::vector<CommandCall> commands;
  // The GPT type wins if the partition has one and a type was given for it, or if there is no MBR
  // type to fall back on.
  const bool hasGptType = said.mbrType == 0 || (partition.getGptTypeGuid() && !said.gptType.isZero());
  if (said.isTypeGiven) {
    commands.push_back(hasGptType ? CommandCall{Do::setGptType, at(said.gptType)}
                                  : CommandCall{Do::setPartitionType, said.mbrType});
  }
  // A slot, flag or hidden value that the partition has already needs no command, which also
  // spares a record or a refusal for nothing.
  if (said.slot && *said.slot != partition.entryIndex) commands.push_back({Do::moveEntry, *said.slot});
  if (said.isActive && !partition.isActive()) commands.push_back({Do::makeActive, 0});
  if (said.isHidingGiven && said.hiddenValue != partition.getEntryValue()) {
    commands.push_back({Do::setHidden, said.hiddenValue});
  }
  if (said.options.labelPresent) commands.push_back({Do::setLabel, at(said.options.label)});
  if (said.options.checkAtNextStart) commands.push_back({Do::requestCheck, 0});
  return commands;
}

Error applyWishes(EngineState& state, const PartitionOperation& said) {
  // Works on the selected partition, so the caller selects the new one first. The first failing
  // command ends it, and those before it stay in effect until the caller restores the layout.
  holder& partition = *state.currentHolder.get();
  const bool hasLetterWish = said.letter.letter || said.letter.isGiven;
  // The letter isn't among the commands: it goes straight into the plan. A wish for no letter
  // counts as well, by isGiven.
  if (hasLetterWish && !state.directMode) planFor(state, partition).wishes.letter = said.letter;
  // What its entry in this table says already is to hold in a GPT that the disk may get instead, too.
  if (said.slot == partition.entryIndex) std::ignore = partition.moveEntry(*said.slot, false);
  auto* entry = dynamic_cast<TablePartitionHolder*>(&partition);
  if (entry && said.isActive) entry->planActiveInNewGpt();
  for (CommandCall& command : commandsFor(said, partition)) {
    // Commands report only through lastError, so an older error would be taken for one of this
    // command.
    state.lastError = {};
    runCommand(state, command);
    if (state.lastError.failed()) return state.lastError;
  }
  return {};
}

/// Puts the partition into the model as it was found.
static holder* putIntoModel(EngineState& state, const PartitionParameters& found, Error& reason) {
  PartitionOperation& operation = *state.operation;
  Placement& placement = *operation.placement;
  // Reserved before the partition is made, because the placement carries the letter into the
  // model. It is given back if putBack fails.
  placement.letter = state.reserveOperationLetters(*findDiskByNumber(placement.disk), placement.mbrType);
  holder* created = putBack(placement, false, reason);
  if (!created) {
    state.releaseOperationLetters();
    reason = engineFailure(EngineError::notCreated, reason);
  } else if (state.isReplaying) {
    // During a replay the record that is running learns what came of it: the place, the new id and
    // the volume that was found.
    state.runningRecord->placement = operation.placement;
    state.runningRecord->putBackId = created->getId();
    state.runningRecord->found = found;
    addOperationRecord(state.operationRecords, EngineCommand::setPlacementMode, nullptr,
                       std::make_unique<HolderSnapshot>(*created, &operation.found));
  }
  return created;
}

/// Slot and active flag may also be those of a partition whose attributes were copied.
static bool saysMoreThanPlace(const PartitionOperation& said) {
  // Decides whether something can still fail after the partition has been made, and so whether the
  // layout must be kept first.
  return said.changesEntry || said.slot || said.isActive || said.options.labelPresent || said.options.checkAtNextStart;
}

/// With all that was said of it, or not at all.
static Error queuePlacement(EngineState& state, const PartitionParameters& found) {
  stddisk& disk = *findDiskByNumber(state.operation->placement->disk);
  // The letters and the number of records are noted before anything changes, as the kept layouts
  // cover neither.
  const std::uint32_t lettersBefore = disk.getComputer()->workingFreeLetters;
  const std::size_t recordsBefore = state.operationRecords.size();
  std::vector<KeptLayout> before;
  // Without further wishes nothing is kept: the only step that can fail then is putBack, and
  // restoring an empty list does nothing.
  if (saysMoreThanPlace(*state.operation)) keepLayouts(before, disk, {});
  Error reason;
  holder* created = putIntoModel(state, found, reason);
  if (created) {
    // Moved out before the commands run, so that they meet a selected partition and no operation,
    // and so that the addresses they carry stay valid.
    PartitionOperation said = std::move(*state.operation);
    state.operation.reset();
    state.selectHolder(created);
    reason = applyWishes(state, said);
    if (reason.ok()) return {};
    // After a failure the operation is in hand again, and the caller can change a parameter and
    // try once more. The reserved letter goes to 0 because the mask of free letters is set back as
    // a whole.
    state.operation = std::move(said);
    state.operation->reservedLetter = 0;
    disk.getComputer()->workingFreeLetters = lettersBefore;
    // Drops the records that the creation and the successful commands had added.
    state.operationRecords.resize(recordsBefore);
    if (state.isReplaying) state.runningRecord->placement.reset();
  }
  restoreLayouts(before);
  return reason;
}

Error updateOperation(EngineState& state) {
  PartitionOperation& operation = *state.operation;
  // All results are cleared before the first return, so that queries after a refusal see none of
  // an earlier evaluation.
  operation.freeStart = operation.freeCount = operation.minimumSize = operation.maximumSize = 0;
  operation.placement.reset();
  operation.found = {};
  operation.isKindForced = true;
  // The plan of the last evaluation leaves the model first, or its own partition would stand in
  // the way of the new one.
  takeBackPlan(state);
  if (operation.mode == placeNewFileSystem) return planPartition(state);
  // What changes, is copied or gives way isn't lost.
  if (operation.partition || operation.source || operation.area) return engineFailure(EngineError::doesNotFit);
  if (operation.start == 0) return {};
  if (state.directMode) return carryOutPlacement(state);
  if (state.staysRefused()) return state.lastError;

  stddisk* disk = findDiskByNumber(operation.disk);
  if (!disk) return engineFailure(EngineError::noSourceDisk);
  const holder* freeArea = findFreeArea(*disk, operation.start);
  if (!freeArea) return engineFailure(EngineError::doesNotFit);
  // Counted up to and including the last usable sector: from 2048 to 9999 there are 7952.
  std::uint64_t room = getLastSectorFor(*freeArea) + 1 - operation.start;
  operation.freeStart = freeArea->first;
  operation.freeCount = freeArea->count;
  operation.isKindForced = allowsOneKindOnly(*disk, operation.start);
  // Outside trial mode a range takes the same way as what is there: a volume must be found, and is
  // then put back.
  if (operation.mode == placeRange && state.trialMode) return tryPlace(state, *disk, *freeArea, room);

  if (operation.length > room) return engineFailure(EngineError::doesNotFit);
  if (operation.length) room = operation.length;
  Error unreadable;
  const VolumeRecord* found = state.volumeRecords.getVolumeRecord(*disk, operation.start, room, unreadable);
  // A volume that an operation has planned to write over no longer counts as found, even if its
  // sectors can still be read; endOperation makes those notes.
  if (!found || state.isOverwritten(*disk, operation.start, found->parameters.fileSystemSize)) {
    // A trial that reads well and finds nothing has succeeded, with an empty placement. Outside
    // trial mode the same is an error.
    const bool isAnswer = state.trialMode && unreadable.ok();
    return isAnswer ? Error() : engineFailure(EngineError::fileSystemFailed, unreadable, disk);
  }
  operation.placement = choosePlacement(state, *disk, *freeArea, *found);
  operation.found = found->parameters;
  // The size becomes that of the partition, which may differ from the file system's, and it is
  // this one that has to fit.
  operation.found.size = operation.placement->length;
  if (operation.found.size > room) return engineFailure(EngineError::doesNotFit);
  // The record's own parameters are passed on, without the size that was just set in
  // operation.found.
  return state.trialMode ? Error() : queuePlacement(state, found->parameters);
}
