/*
 * Decides whether the engine's current computer has a disk to work on, and otherwise yields the
 * texts for the user. Errors are looked at before disks are counted, so a failure is not reported
 * as a computer without disks.
 */
#include "operations/computer_check.h"

#include "common/error_codes.h"
#include "engine/lu_api.h"
#include "operations/selection_guard.h"
#include "processor/error_format.h"
#include "texts/disks.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

bool hasUsableDisk() {
  constexpr std::uint64_t dynamicDisk = 0x42;
  const bool knowsVolumes = getStartupFlags() & engineStartsWithCore;
  // The walk below changes the engine's current disk, hence the guard.
  const SelectionGuard guard;
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    const std::uint64_t type = lu_api_get(Ask::coveringType);
    // Type 0 is an ordinary disk. One covered by 0x42 counts only if the startup flags hold
    // engineStartsWithCore; one covered by 0xEE is passed over.
    if (type == 0 || (type == dynamicDisk && knowsVolumes)) return true;
  }
  return false;
}

}  // namespace

std::optional<ComputerProblem> findComputerProblem(Common::Error error) {
  if (error.ok()) getComputerLastError(error);
  // Has to come before the general failure, which would show the error's description instead of
  // this advice.
  if (error.find(Common::ErrorCode::noRightsToDisks).failed()) {
    return ComputerProblem{catalogueTexts[Text::noRightsCaption], catalogueTexts[Text::noRightsAdvice], error};
  }
  if (error.failed())
    return ComputerProblem{catalogueTexts[Text::computerErrorCaption], Processor::errorDescription(error), error};
  if (lu_api_get(Ask::diskCount) == 0) return ComputerProblem{catalogueTexts[Text::noDiskCaption], {}, {}};
  if (!hasUsableDisk()) return ComputerProblem{catalogueTexts[Text::noUsableDiskCaption], {}, {}};
  return std::nullopt;
}

}  // namespace LuProcessor
