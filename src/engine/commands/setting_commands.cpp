// Commands that change settings of the engine, and locks.
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Code = EngineCommand;

// The filtered list follows its settings at once.

template <auto member>
static void setFilter(EngineState& state, CommandCall& call) {
  using Value = std::remove_reference_t<decltype(state.holderFilter.*member)>;
  if constexpr (std::is_same_v<Value, bool>) {
    state.holderFilter.*member = call.flag();
  } else {
    state.holderFilter.*member = call.number();
  }
  rebuildFilteredHolderList();
}

// Kept for the caller.

static void keepFlag(EngineState& state, CommandCall& call) { state.callerValues[{call.code, 0}] = call.flag(); }
static void keepNumber(EngineState& state, CommandCall& call) { state.callerValues[{call.code, 0}] = call.number(); }
static void keepValue(EngineState& state, CommandCall& call) { state.callerValues[{call.code, 0}] = call.argument; }

static void saveSetting(EngineState& state, CommandCall& call) {
  pushSetting(state, call.number());
  call.isQueued = isQueuedCode(call.number());
}

static void restoreSetting(EngineState& state, CommandCall& call) {
  const std::uint32_t code = popSetting(state, call.number());
  call.isQueued = code != 0 && isQueuedCode(code);
  if (code == 0) state.lastError = engineFailure(EngineError::nothingToRestore);
}

static void saveFilter(EngineState& state, CommandCall&) {
  for (const std::uint32_t code :
       {Code::settingsGroup, Code::filterIncludeAll, Code::filterDescending, Code::filterDisk, Code::letterSet,
        Code::filterSortMode, Code::filterByNumber, Code::numberingScheme, Code::filterSkipFreeSpace}) {
    pushSetting(state, code);
  }
}

// Locks.

static void lockDisk(EngineState& state, CommandCall& call) {
  stddisk& disk = currentDisk(state);
  if (call.flag()) {
    call.answer = lockDiskVolume(&disk, volumeLockOrdinary);
  } else {
    state.lastError = unlockDiskVolume(&disk, volumeLockOrdinary);
  }
}

static void lockVolumes(EngineState& state, CommandCall& call, std::uint32_t exceptHolder) {
  stddisk& disk = currentDisk(state);
  if (call.flag()) {
    bool failed = false;
    call.answer = lockDiskVolumes(disk, volumeLockOrdinary, failed, false, exceptHolder);
  } else {
    state.lastError = unlockDiskVolumes(disk, volumeLockOrdinary, exceptHolder);
  }
}

static void lockVolumesOfDisk(EngineState& state, CommandCall& call) { lockVolumes(state, call, 0); }
static void lockOtherVolumesOfDisk(EngineState& state, CommandCall& call) {
  const holder* current = state.currentHolder.get();
  lockVolumes(state, call, current ? current->getId() : 0);
}

static void lockVolume(EngineState& state, CommandCall& call) {
  holder& partition = *state.currentHolder.get();
  if (call.flag()) {
    call.answer = partition.lockVolume(volumeLockOrdinary, false);
  } else {
    state.lastError = partition.unlockVolume(volumeLockOrdinary);
  }
}

std::span<const Command> settingCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::setTrialMode, nothing, [](EngineState& s, CommandCall& c) { s.trialMode = c.flag(); }},
      {Code::assertUnchanged, nothing, [](EngineState& s, CommandCall& c) { s.locked = c.argument == 1; }},
      {Code::keepVolumesLocked, nothing, [](EngineState& s, CommandCall& c) { s.keepVolumesLocked = c.flag(); }},
      {Code::useVolumeRecord, nothing, [](EngineState& s, CommandCall& c) { s.useVolumeRecord = c.flag(); }},
      {Code::newGuid, nothing, [](EngineState& s, CommandCall&) { Common::Guid::createRandom(s.generatedGuid); }},

      {Code::filterIncludeAll, nothing, setFilter<&HolderFilter::includeAll>},
      {Code::filterComputer, nothing, setFilter<&HolderFilter::computerNumber>},
      {Code::filterDescending, nothing, setFilter<&HolderFilter::descending>},
      {Code::filterDisk, nothing, setFilter<&HolderFilter::diskNumber>},
      {Code::letterSet, nothing, setFilter<&HolderFilter::letterSet>},
      {Code::filterSortMode, nothing, setFilter<&HolderFilter::sortMode>},
      {Code::filterByNumber, nothing, setFilter<&HolderFilter::byNumber>},
      {Code::numberingScheme, nothing, setFilter<&HolderFilter::numberingScheme>},
      {Code::filterSkipFreeSpace, nothing, setFilter<&HolderFilter::skipFreeSpace>},

      {Code::saveSetting, nothing, saveSetting},
      {Code::restoreSetting, nothing, restoreSetting},
      {Code::saveFilter, nothing, saveFilter},

      {Code::lockDisk, disk, lockDisk},
      {Code::lockDiskAsVolume, disk, lockDisk},
      {Code::lockVolumesOfDisk, disk, lockVolumesOfDisk},
      {Code::lockOtherVolumesOfDisk, disk, lockOtherVolumesOfDisk},
      {Code::lockVolume, holder, lockVolume},
      {Code::notifyBatch, nothing, [](EngineState&, CommandCall& c) { changeNotifyBatch(c.flag()); }},
      {Code::endNotifyBatch, nothing, [](EngineState&, CommandCall&) { endChangeNotifyBatch(); }},

      {Code::refreshVolumes, nothing,
       [](EngineState& s, CommandCall&) {
         const EarlierCancelAside aside(s);
         s.volumeRecords.refreshVolumeInformation({.byLevel = true});
       }},
      {Code::refreshVolume, holder,
       [](EngineState& s, CommandCall&) {
         const EarlierCancelAside aside(s);
         s.volumeRecords.refreshVolumeInformation({.holderId = s.currentHolder.get()->getId()});
       }},

      {Code::resetProgress, nothing, [](EngineState&, CommandCall& c) { Engine::resetProgress(c.number()); }},
      {Code::setHolderByte, holder, [](EngineState&, CommandCall&) {}},  // no kind of partition has it

      {Code::setFlag74, nothing, keepFlag},
      {Code::setFlag79, nothing, keepFlag},
      {Code::setFlag368, nothing, keepFlag},
      {Code::setValue149, nothing, keepNumber},
      {Code::setBackupSpeed, nothing, keepValue},
      {Code::setValue188, nothing, keepNumber},
      {Code::setValue189, nothing, keepValue},
  };
  return commands;
}
