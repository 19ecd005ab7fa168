// Settings that a caller put aside to have them back later.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct EngineState;

struct SavedSetting {
  std::uint32_t code = 0;
  std::uint64_t value = 0;
  std::shared_ptr<void> owned;  // what the value points to
};

/// The newest comes last. The code settingsGroup marks the beginning of a group.
using SavedSettings = std::vector<SavedSetting>;

void pushSetting(EngineState& state, std::uint32_t code);
/// Gives the newest one back under the code, or under its own if that is 0. With settingsGroup it gives back all of the
/// newest group. Answers the code that it used; 0 when there was nothing to give back.
std::uint32_t popSetting(EngineState& state, std::uint32_t code);
/// Gives none of them back.
inline void clearSettings(SavedSettings& settings) { settings.clear(); }
