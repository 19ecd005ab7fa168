/*
 * Brings a command from its number to the handler that carries it out. runCommand first refuses
 * types that would claim a whole disk, then offers the call to changeInHand, and only if that
 * doesn't take it looks up the handler, checks that the needed selection exists and runs it.
 * Failures are left in state.lastError. The lookup table is gathered once from the tables of the
 * command files. Handlers use the keep methods to replace a caller's pointer by a copy that the
 * call owns.
 */
#include "engine/commands/commands.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/command_codes.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fdisk/core_errors.h"

// Numbers are used as indexes from 0, so 368 needs 369 places. findCommand fills them without
// checking the range: a table entry with a higher code would be written past the end.
static constexpr std::uint32_t codeCount = EngineCommand::setFlag368 + 1;

static const Command* findCommand(std::uint32_t code) {
  static const auto byCode = [] {
    std::array<const Command*, codeCount> found{};
    for (const auto& table :
         {selectionCommands(), operationCommands(), partitionCommands(), labelCommands(), queueCommands(),
          settingCommands(), objectCommands(), diskCommands(), fileCommands(), backupCommands()}) {
      // If two entries have the same code, the later one wins without notice, so codes must be
      // unique across all tables.
      for (const Command& command : table) found[command.code] = &command;
    }
    return found;
  }();
  return code < byCode.size() ? byCode[code] : nullptr;
}

/// Numbers that were never given to a command. All others have one, even if this program doesn't know how to carry it
/// out.
static bool isUnassigned(std::uint32_t code) {
  constexpr std::uint32_t single[] = {19, 29, 42, 43, 44, 62, 69, 86, 88, 89, 103, 136, 137, 185, 190};
  return code < 2 || code >= codeCount || (code >= 193 && code <= 272) || (code >= 274 && code <= 367) ||
         std::ranges::find(single, code) != std::end(single);
}

/// The error when what the command needs isn't there.
static std::uint32_t findMissing(const EngineState& state, Selected needed) {
  switch (needed) {
    case Selected::nothing:
      return 0;
    case Selected::computer:
      return findComputerByNumber(state.currentComputerNumber) ? 0 : EngineError::noComputer;
    case Selected::disk:
      return findDiskByNumber(state.currentDiskNumber) ? 0 : EngineError::noDisk;
    case Selected::holder:
      return state.currentHolder.get() ? 0 : EngineError::noPartition;
  }
  return 0;
}

void CommandCall::keepText() {
  // The caller's text must end with a zero, and there is no check for null.
  const auto text = std::make_shared<Common::WString>(reinterpret_cast<const char16_t*>(argument));
  argument = reinterpret_cast<std::uint64_t>(text->c_str());
  owned = text;
}

const Common::Guid& CommandCall::keepGuid() {
  const auto guid = std::make_shared<Common::Guid>();
  if (argument) std::memcpy(guid.get(), reinterpret_cast<const void*>(argument), sizeof *guid);
  argument = reinterpret_cast<std::uint64_t>(guid.get());
  owned = guid;
  return *guid;
}

// Only for handlers whose entry asks for a disk; for others the pointer followed here may be null.
stddisk& currentDisk(const EngineState& state) { return *findDiskByNumber(state.currentDiskNumber); }

/// Types that say of the whole disk that it is dynamic, has a GPT or belongs to another program. With one of them none
/// of its partitions would be seen any more.
static bool givesTypeOfDisk(CommandCall& call) {
  std::uint8_t type = 0;
  if (call.code == EngineCommand::setPartitionType) type = static_cast<std::uint8_t>(call.argument);
  // This also changes the call: from here on its argument points to the engine's copy of the GUID,
  // which is what the handler gets.
  if (call.code == EngineCommand::setGptType) type = gptTypeGuidToMbrType(call.keepGuid());
  return isDataPartitionType(type, false) && !isDataPartitionType(type, true);
}

void runCommand(EngineState& state, CommandCall& call) {
  if (givesTypeOfDisk(call) && !state.suppressJournal) {
    state.lastError = engineFailure(EngineError::notSupported, Fdisk::coreError(Fdisk::ErrorCode::badPartitionType));
    return;
  }
  if (changeInHand(state, call)) return;
  const Command* command = findCommand(call.code);
  std::uint32_t error = 0;
  if (!command) {
    error = isUnassigned(call.code) ? EngineError::unknownCommand : EngineError::notSupported;
  } else {
    error = findMissing(state, command->needs);
  }
  if (error) {
    state.lastError = engineFailure(error);
  } else {
    command->run(state, call);
  }
}

bool isPreparation(std::uint32_t code) {
  if (code == EngineCommand::takeOverGeometry) return true;
  return std::ranges::any_of(std::array{selectionCommands(), settingCommands(), objectCommands()},
                             [&](auto table) { return std::ranges::find(table, code, &Command::code) != table.end(); });
}

bool isQueuedCode(std::uint32_t code) { return !(code >= 30 && code <= 41) && !(code >= 138 && code <= 192); }
