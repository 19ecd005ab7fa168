#include "operations/selection_guard.h"

#include "engine/lu_api.h"

namespace Do = EngineCommand;

namespace LuProcessor {

SelectionGuard::SelectionGuard() {
  lu_api_getLastError(lastError_);
  const bool isArchive = lu_api_get(EngineQuery::isArchiveComputer) != 0;
  lu_api_set(Do::saveSetting, Do::settingsGroup);
  // First, so that it is given back last: outside trial mode every selection would go into the queue.
  lu_api_set(Do::saveSetting, Do::setTrialMode);
  lu_api_set(Do::setTrialMode, 1);
  if (isArchive) lu_api_set(Do::saveSetting, Do::selectArchivePit);
  for (const std::uint32_t setting : {Do::selectComputer, Do::selectDisk, Do::filterDisk, Do::selectHolder,
                                      Do::useVolumeRecord, Do::numberingScheme, Do::letterSet}) {
    lu_api_set(Do::saveSetting, setting);
  }
}

SelectionGuard::~SelectionGuard() {
  lu_api_set(Do::restoreSetting, Do::settingsGroup);
  lu_api_setLastError(lastError_);
}

}  // namespace LuProcessor
