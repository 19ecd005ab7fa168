// The tables of commands.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "common/guid.h"

struct EngineState;
class stddisk;

/// A command in the form in which the queue keeps it. Handlers put names that stay valid over replays in place of
/// others.
struct CommandCall {
  std::uint32_t code;
  std::uint64_t argument;
  std::uint64_t answer = 0;     // of a command that isn't queued
  bool isQueued = true;         // if commands of that code are
  std::shared_ptr<void> owned;  // what the argument points to, if that is the engine's own

  std::uint32_t number() const { return static_cast<std::uint32_t>(argument); }
  bool flag() const { return argument != 0; }
  std::uint8_t letter() const { return static_cast<std::uint8_t>(argument); }
  /// Lets the queue have a copy of the text that the caller points to.
  void keepText();
  /// The same for the 16 bytes of a GUID; without them it is all zeros.
  const Common::Guid& keepGuid();
};

/// What must be selected before a command can do anything.
enum class Selected { nothing, computer, disk, holder };

/// The selected one, for commands that need it.
stddisk& currentDisk(const EngineState& state);

/// Handlers leave their failure as the last error.
struct Command {
  std::uint32_t code;
  Selected needs;
  void (*run)(EngineState& state, CommandCall& call);
};

/// Runs it if all is there that it needs. A failure is left as the last error.
void runCommand(EngineState& state, CommandCall& call);
/// Whether a replay repeats commands of the code.
bool isQueuedCode(std::uint32_t code);
/// Whether a command of the code can only choose what others are about, or note something of it.
bool isPreparation(std::uint32_t code);

std::span<const Command> selectionCommands();
std::span<const Command> operationCommands();
std::span<const Command> partitionCommands();
std::span<const Command> labelCommands();
std::span<const Command> queueCommands();
std::span<const Command> settingCommands();
std::span<const Command> objectCommands();
std::span<const Command> diskCommands();
std::span<const Command> fileCommands();
std::span<const Command> backupCommands();
