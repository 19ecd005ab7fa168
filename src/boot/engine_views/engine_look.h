// How the views ask the engine.
#pragma once

#include "common/guid.h"
#include "common/threads.h"
#include "engine/lu_api.h"
#include "engine/state/engine_state.h"

namespace kel {

/// Selects one thing and asks about it. Afterwards the engine stands where it stood, also in the middle of one of its
/// own commands, and nothing has been queued.
class EngineLook : public Common::NonCopyable {
 public:
  static EngineLook atComputer(std::uint32_t number) { return {EngineCommand::selectComputer, number}; }
  static EngineLook atDisk(std::uint32_t number) { return {EngineCommand::selectDisk, number}; }
  static EngineLook atPartition(std::uint32_t id) { return {EngineCommand::selectHolderId, id}; }
  ~EngineLook();

  const EngineLook& set(std::uint32_t command, std::uint64_t argument) const;
  template <class T = std::uint32_t>
  T get(std::uint32_t query) const {
    return static_cast<T>(lu_api_get(query));
  }

  // For answers that are addresses. Without one, all is zero or empty.
  Common::Guid guid(std::uint32_t query) const;
  Common::WString wideText(std::uint32_t query) const;
  std::string text(std::uint32_t query) const;

 private:
  EngineLook(std::uint32_t selection, std::uint32_t number);

  struct Place {
    std::uint32_t computer, archivePit, disk;
    HolderReference holder;
    bool trialMode, operationListMode, showsBackup, useVolumeRecord, locked;
    Common::Error lastError;
  };
  /// Gives the engine the place and answers the one that it had.
  static Place exchange(Place place);

  Place saved_;
};

}  // namespace kel
