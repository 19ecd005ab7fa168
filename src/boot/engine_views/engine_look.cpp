#include "boot/engine_views/engine_look.h"

namespace kel {

EngineLook::Place EngineLook::exchange(Place place) {
  EngineState& state = engineState();
  std::swap(place.computer, state.currentComputerNumber);
  std::swap(place.archivePit, state.archivePit);
  std::swap(place.disk, state.currentDiskNumber);
  std::swap(place.holder, state.currentHolder);
  std::swap(place.trialMode, state.trialMode);
  std::swap(place.operationListMode, state.operationListMode);
  std::swap(place.showsBackup, state.backup.hasOperations);
  std::swap(place.useVolumeRecord, state.useVolumeRecord);
  std::swap(place.locked, state.locked);
  std::swap(place.lastError, state.lastError);
  return place;
}

EngineLook::EngineLook(std::uint32_t selection, std::uint32_t number) : saved_(exchange({.trialMode = true})) {
  lu_api_set(selection, number);
}

EngineLook::~EngineLook() { exchange(std::move(saved_)); }

const EngineLook& EngineLook::set(std::uint32_t command, std::uint64_t argument) const {
  lu_api_set(command, argument);
  return *this;
}

Common::Guid EngineLook::guid(std::uint32_t query) const {
  const auto* answer = reinterpret_cast<const Common::Guid*>(lu_api_get(query));
  return answer ? *answer : Common::Guid();
}

Common::WString EngineLook::wideText(std::uint32_t query) const {
  const auto* answer = reinterpret_cast<const char16_t*>(lu_api_get(query));
  return answer ? answer : u"";
}

std::string EngineLook::text(std::uint32_t query) const {
  const auto* answer = reinterpret_cast<const char*>(lu_api_get(query));
  return answer ? answer : "";
}

}  // namespace kel
