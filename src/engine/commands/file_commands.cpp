// Commands that replace files on partitions, as the last step of a queue that made the new ones.
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/hooks.h"
#include "engine/model/holders.h"
#include "engine/model/vol_handler.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "platform/windows/winnt_dir.h"

namespace Code = EngineCommand;
using Common::Error;

static bool takesPart(const EngineState& state) { return state.isReplaying || state.directMode; }

static void chooseReplacedFile(EngineState& state, CommandCall& call) {
  if (call.argument) call.keepText();
  const auto* path = reinterpret_cast<const char16_t*>(call.argument);
  const holder* partition = state.currentHolder.get();
  if (takesPart(state) && path) state.fileReplacements.push_back({partition ? partition->getId() : 0, path, {}});
}

static void chooseNewFile(EngineState& state, CommandCall& call) {
  if (call.argument) call.keepText();
  const auto* path = reinterpret_cast<const char16_t*>(call.argument);
  if (!takesPart(state) || !path || state.fileReplacements.empty()) return;
  Common::WString& newFile = state.fileReplacements.back().newFile;
  if (newFile.empty()) newFile = path;
}

/// The folder where the system has mounted the partition.
static std::unique_ptr<rio_dir> openFolder(std::uint32_t partitionId, Error& error) {
  const holder* partition = findHolderById(partitionId);
  Common::WString path;
  if (partition && partition->volume) error = partition->volume->getPathName(path);
  if (error.ok() && path.empty()) error = engineFailure(EngineError::notMounted);
  if (error.failed()) return nullptr;
  winnt_dir host;
  std::unique_ptr<rio_dir> folder = host.openDir(path.c_str());
  error = host.takeError();
  return folder;
}

/// The new file takes the old one's name in one step: whatever fails, one of them is there.
static Error replaceFile(rio_dir& folder, const FileReplacement& replacement) {
  folder.rename(replacement.newFile.c_str(), replacement.file.c_str());
  return folder.takeError();
}

static void replaceFiles(EngineState& state, CommandCall& call) {
  const std::vector<FileReplacement> queue = std::exchange(state.fileReplacements, {});
  if (queue.empty()) return;
  if (state.directMode) Engine::callEventHook(call.code);
  const auto total = static_cast<std::uint32_t>(queue.size());
  Error first;
  for (std::uint32_t i = 0; i < total; ++i) {
    if (state.directMode) Engine::callNotifyHook(i, total);
    Error error;
    const std::unique_ptr<rio_dir> folder = openFolder(queue[i].partition, error);
    if (folder && state.directMode) error = replaceFile(*folder, queue[i]);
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
      {Code::chooseReplacedFile, holder, chooseReplacedFile},
      {Code::chooseNewFile, nothing, chooseNewFile},
      {Code::replaceFiles, nothing, replaceFiles},
  };
  return commands;
}
