// Commands that replace files on partitions, as the last step of a queue that made the new ones.
#include "common/trace.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/files/open_partition.h"
#include "engine/hooks.h"
#include "engine/model/holders.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/planning/virt_fs.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Code = EngineCommand;
using Common::Error;
using Common::WString;

/// The file to be replaced comes first, then the new one.
static void queueFileReplacement(EngineState& state, CommandCall& call) {
  if (call.argument) call.keepText();
  if (call.code == Code::chooseReplacedFile && !state.currentHolder.get()) {
    state.lastError = engineFailure(EngineError::filesNotReplaced, engineFailure(EngineError::noPartition));
    return;
  }
  const auto* path = reinterpret_cast<const char16_t*>(call.argument);
  if (!path || !(state.isReplaying || state.directMode)) return;
  std::vector<QueuedFileReplacement>& queue = state.fileReplacements;
  if (call.code == Code::chooseReplacedFile) {
    queue.push_back({state.currentHolder.get()->getId(), path, {}});
  } else if (!queue.empty() && queue.back().newFile.empty()) {
    queue.back().newFile = path;
  }
}

/// Only the commit may mount it, for that alone changes a volume.
static std::unique_ptr<rio_dir> openFolder(const EngineState& state, std::uint32_t partitionId, Error& error) {
  using Mode = FileSystemMountHandler::Mode;
  return FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, partitionId,
                                               state.directMode ? Mode::forChanges : Mode::any, error);
}

static Error writeBack(rio_dir& folder) {
  WriteBackRequest request;
  folder.control(request);
  return folder.takeError();
}

static Error rename(rio_dir& folder, const WString& from, const WString& to) {
  folder.rename(from.c_str(), to.c_str());
  return folder.takeError();
}

/// Finds it a name that nothing has.
static Error moveAside(rio_dir& folder, const WString& file, WString& aside) {
  if (!folder.openRead(file.c_str(), true)) return folder.takeError();  // a folder isn't replaced
  Error error;
  for (char16_t digit = u'0'; digit <= u'9'; ++digit) {
    aside = file + u".old" + digit;
    error = rename(folder, file, aside);
    if (error.code() != Common::ErrorCode::fileExists) break;
  }
  return error;
}

/// Whatever fails, one of the two files is there. The system's rename replaces in one step, that of a driver doesn't.
static Error replaceFile(rio_dir& folder, WString file, WString newFile) {
  for (WString* path : {&file, &newFile}) std::ranges::replace(*path, u'\\', folder.separator());
  Error error = rename(folder, newFile, file);
  if (error.code() != Common::ErrorCode::fileExists) return error.failed() ? error : writeBack(folder);

  WString aside;
  if (error = moveAside(folder, file, aside); error.failed()) return error;
  if (error = rename(folder, newFile, file); error.failed()) {
    traceText(3, rename(folder, aside, file));
    return error;
  }
  if (error = writeBack(folder); error.failed()) return error;
  folder.removeFile(aside.c_str());
  return folder.hasError() ? folder.takeError() : writeBack(folder);
}

/// Until the commit its files are elsewhere.
static bool isToBeMoved(const holder* partition) {
  const auto future = partition ? getHolderVirtFs(*partition) : nullptr;
  return future && future->origin && !liesAtItsOrigin(*partition);
}

static void runFileReplacements(EngineState& state, CommandCall& call) {
  const std::vector<QueuedFileReplacement> queue = std::exchange(state.fileReplacements, {});
  if (queue.empty() || state.staysRefused()) return;
  // A refusal is no reason not to try: files of a mounted partition are replaced through the system.
  if (lu_computer* computer = getLocalComputer()) std::ignore = lockVolumeOfComputer(*computer, true, volumeLockWrite);
  if (state.directMode) Engine::callEventHook(call.code);
  const auto total = static_cast<std::uint32_t>(queue.size());
  Error first;
  for (std::uint32_t i = 0; i < total; ++i) {
    if (state.directMode) Engine::callNotifyHook(i, total);
    if (state.isReplaying && isToBeMoved(findHolderById(queue[i].partition))) continue;
    Error error;
    const std::unique_ptr<rio_dir> folder = openFolder(state, queue[i].partition, error);
    if (folder && state.directMode) error = replaceFile(*folder, queue[i].file, queue[i].newFile);
    if (first.ok()) first = error;
  }
  if (state.directMode) Engine::callNotifyHook(total, total);
  if (first.failed()) {
    state.lastError = engineFailure(EngineError::filesNotReplaced, first);
  } else if (state.isReplaying) {
    addOperationRecord(state.operationRecords, call.code, nullptr, nullptr, total);
  }
}

std::span<const Command> fileCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::chooseReplacedFile, nothing, queueFileReplacement},
      {Code::chooseNewFile, nothing, queueFileReplacement},
      {Code::replaceFiles, nothing, runFileReplacements},
  };
  return commands;
}
