#include "engine/state/saved_settings.h"

#include "common/text.h"
#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/lu_api.h"
#include "engine/state/engine_state.h"

using EngineCommand::settingsGroup;

/// What a query points to may be gone before it is given back.
static bool isText(std::uint32_t code) {
  return code == EngineCommand::setLabel || code == EngineCommand::setOperationText;
}

void pushSetting(EngineState& state, std::uint32_t code) {
  SavedSetting setting{code, code == settingsGroup ? 0 : lu_api_get(code), nullptr};
  if (isText(code) && setting.value) {
    const auto text = std::make_shared<Common::WString>(reinterpret_cast<const char16_t*>(setting.value));
    setting.value = reinterpret_cast<std::uint64_t>(text->c_str());
    setting.owned = text;
  } else if (code == EngineCommand::setGptType && setting.value) {
    const auto type = std::make_shared<Common::Guid>(*reinterpret_cast<const Common::Guid*>(setting.value));
    setting.value = reinterpret_cast<std::uint64_t>(type.get());
    setting.owned = type;
  } else if (const holder* selected = state.currentHolder.get(); selected && code == EngineCommand::selectHolder) {
    // Evaluations and replays put copies in place of partitions, with the same ids.
    if (selected->getId()) setting = {EngineCommand::selectHolderId, selected->getId(), nullptr};
  }
  state.savedSettings.push_back(std::move(setting));
}

static void giveBack(EngineState& state, std::uint32_t code) {
  const SavedSetting setting = std::move(state.savedSettings.back());
  state.savedSettings.pop_back();
  if (code == settingsGroup) return;
  if (code == EngineCommand::selectHolder && setting.code == EngineCommand::selectHolderId) code = setting.code;
  // The command that gives it back gets into the queue.
  state.suppressJournal = true;
  lu_api_set(code, setting.value);
  state.suppressJournal = false;
}

/// Each is a command of its own, for the queue has to give back the same ones. What keeps commands from changing
/// anything comes back last.
static void giveBackGroup(EngineState& state) {
  SavedSettings& settings = state.savedSettings;
  bool wasLocked = false;
  while (!settings.empty() && settings.back().code != settingsGroup) {
    const bool isLock = settings.back().code == EngineCommand::assertUnchanged;
    lu_api_set(EngineCommand::restoreSetting, 0);
    if (isLock) wasLocked = std::exchange(state.locked, false);
  }
  state.locked = wasLocked;
}

std::uint32_t popSetting(EngineState& state, std::uint32_t code) {
  SavedSettings& settings = state.savedSettings;
  if (code == settingsGroup) giveBackGroup(state);
  if (settings.empty()) return 0;
  if (code == 0) code = settings.back().code;
  giveBack(state, code);
  return code;
}
