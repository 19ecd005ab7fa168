// Commands that change what is noted of the current computer, disk or partition.
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/commands/partition_change.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Code = EngineCommand;

static lu_computer& currentComputer(const EngineState& state) {
  return *findComputerByNumber(state.currentComputerNumber);
}
static void setCoreText(EngineState& state, CommandCall& call) {
  const auto* text = reinterpret_cast<const char16_t*>(call.argument);
  if (!text || !*text) {
    state.lastError = engineFailure(EngineError::noValue);
    return;
  }
  // Not even a core takes a text.
  const bool hasCore = dynamic_cast<const plain_computer*>(&currentComputer(state));
  state.lastError = engineFailure(hasCore ? EngineError::notSupported : EngineError::operationFailed);
}

// Levels say how much of a disk or partition an operation is about.

static bool isLevel(EngineState& state, const CommandCall& call) {
  constexpr std::uint64_t levels = 4;
  if (call.argument < levels) return true;
  state.lastError = engineFailure(EngineError::levelOutOfRange);
  return false;
}

static void setDiskLevel(EngineState& state, CommandCall& call) {
  if (isLevel(state, call)) currentDisk(state).level = call.number();
}

static void setPartitionLevel(EngineState& state, CommandCall& call) {
  if (isLevel(state, call)) state.currentHolder.get()->setLevel(call.number());
}

// The number that the BIOS gave a disk can be overridden. Old drive letters follow it.

template <class Change>
static void changeBiosNumber(EngineState& state, Change change) {
  stddisk& disk = currentDisk(state);
  const BiosNumber before = disk.bios();
  change(disk);
  const BiosNumber& now = disk.bios();
  if (now.number != before.number || now.isBiosDisk != before.isBiosDisk) rescanAllDisks(*disk.getComputer());
}

static void setBiosNumber(EngineState& state, CommandCall& call) {
  changeBiosNumber(state, [&](stddisk& disk) { disk.overrideBios = {static_cast<std::uint8_t>(call.argument), true}; });
}

static void markChanged(EngineState& state, CommandCall& call) {
  const holder& item = *state.currentHolder.get();
  state.callerValues[{call.code, item.getId()}] = 1;
  state.callerValues[{EngineQuery::diskChanged, getHolderDiskNumber(&item)}] = 1;
}

static void setPartitionValue(EngineState& state, CommandCall& call) {
  const holder& item = *state.currentHolder.get();
  if (item.isPartition()) {
    state.partitionValues[item.getId()] = call.argument;
  } else {
    state.lastError = engineFailure(EngineError::noPartition);
  }
}

static void handOverParameters(EngineState& state, CommandCall& call) {
  const holder* partition = currentPartition(state);
  if (!partition) return;
  const EarlierCancelAside aside(state);
  const std::uint32_t flags = call.code == Code::handOverParametersOption8 ? std::uint32_t{refreshChecksInFull} : 0;
  const Common::Error reason = refreshVirtFs(state.volumeRecords, *partition, flags);
  if (reason.failed()) state.lastError = engineFailure(EngineError::parametersRefused, reason);
}

static void lockSystemVolume(EngineState& state, CommandCall& call) {
  if (lu_computer* computer = getLocalComputer()) {
    call.answer = lockVolumeOfComputer(*computer, call.flag(), volumeLockOrdinary);
  } else {
    state.lastError = engineFailure(EngineError::noComputer);
  }
}

std::span<const Command> objectCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::setNamingStyle, computer, [](EngineState& s, CommandCall& c) { currentComputer(s).kind = c.number(); }},
      {Code::setCoreText, computer, setCoreText},
      {Code::lockSpecialVolume, nothing, lockSystemVolume},

      {Code::setDiskValue, disk,
       [](EngineState& s, CommandCall& c) {
         s.callerValues[{c.code, s.currentDiskNumber}] = c.argument;
       }},
      {Code::setDiskWord, disk, [](EngineState& s, CommandCall& c) { currentDisk(s).setDiskWord(c.number()); }},
      {Code::setDiskLevel, disk, setDiskLevel},
      {Code::setBiosNumber, disk, setBiosNumber},
      {Code::useBiosNumber, disk,
       [](EngineState& s, CommandCall& c) { changeBiosNumber(s, [&](stddisk& d) { d.usesOverrideBios = c.flag(); }); }},
      {Code::markBiosNumber, disk,
       [](EngineState& s, CommandCall& c) {
         changeBiosNumber(s, [&](stddisk& d) { d.overrideBios.isBiosDisk = c.flag(); });
       }},

      {Code::setPartitionLevel, holder, setPartitionLevel},
      {Code::setSecondId, holder,
       [](EngineState& s, CommandCall& c) { s.currentHolder.get()->setSecondId(c.number()); }},
      {Code::markChanged, holder, markChanged},
      {Code::setPartitionValue, holder, setPartitionValue},
      {Code::handOverParameters, holder, handOverParameters},
      {Code::handOverParametersOption8, holder, handOverParameters},
  };
  return commands;
}
