#include "operations/computer_check.h"

#include "common/catalogue.h"
#include "common/error_codes.h"
#include "engine/lu_api.h"
#include "operations/selection_guard.h"
#include "processor/error_format.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

namespace LuProcessor {

namespace {

constexpr std::size_t errorCaption = 2220, noUsableDiskCaption = 2221, noDiskCaption = 2222, noRightsCaption = 2223,
                      noRightsText = 2224;

bool hasUsableDisk() {
  const SelectionGuard guard;
  lu_api_set(Do::selectDisk, 0);
  for (lu_api_set(Do::nextDisk, 0); lu_api_get(Ask::disk); lu_api_set(Do::nextDisk, 0)) {
    if (lu_api_get(Ask::coveringType) == 0) return true;
  }
  return false;
}

}  // namespace

std::optional<ComputerProblem> findComputerProblem(Common::Error error) {
  if (error.ok()) getComputerLastError(error);
  if (error.find(Common::ErrorCode::noRightsToDisks).failed()) {
    return ComputerProblem{catalogueTexts[noRightsCaption], catalogueTexts[noRightsText], error};
  }
  if (error.failed()) return ComputerProblem{catalogueTexts[errorCaption], Processor::errorDescription(error), error};
  if (lu_api_get(Ask::diskCount) == 0) return ComputerProblem{catalogueTexts[noDiskCaption], {}, {}};
  if (!hasUsableDisk()) return ComputerProblem{catalogueTexts[noUsableDiskCaption], {}, {}};
  return std::nullopt;
}

}  // namespace LuProcessor
