#include "app/wizard/commit_runner.h"

#include "app/application/carry_out.h"
#include "app/recovery/search_region.h"
#include "engine/lu_api.h"
#include "operations/operation_text_list.h"

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

CommitResult commitFinds(std::vector<FoundPartition> finds, LuProcessor::CommitImpl& commit) {
  std::erase_if(finds, [](const FoundPartition& find) { return find.state != FoundPartition::queued; });
  CommitResult result;
  result.boot = carryOutPending(commit);
  result.error = commit.getError();
  result.cancelled = commit.getResultState() == Processor::commitCancelled;
  result.restartRequired = lu_api_get(Ask::restartRequired) != 0;
  const bool hasBegun = LuProcessor::operationTexts().cursorIndex() != 0;
  const std::uint32_t code = result.error.code();
  result.disksChanged = !hasBegun && (code == EngineError::operationFailed || code == EngineError::noOperation);
  commit.finish();

  // What counts is what the disks say now.
  for (FoundPartition& find : finds) {
    if (!isAnswering(find.disk)) {
      result.unknown.push_back(find);
      continue;
    }
    lu_api_set(Do::selectHolderAtSector, find.start);
    const auto details = std::make_shared<FXQPartitionItem>();
    details->fill();
    // Without us, a partition there is somebody else's.
    const bool isBack = hasBegun && details->has(FXQPartitionItem::isPartition) && details->start == find.start;
    if (isBack) find.details = details;
    (isBack ? result.restored : result.notRestored).push_back(find);
  }
  return result;
}
