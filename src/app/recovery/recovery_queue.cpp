#include "app/recovery/recovery_queue.h"

#include <algorithm>

#include "engine/lu_api.h"
#include "texts/recovery.h"

namespace Do = EngineCommand;

namespace {

bool lastCallFailed() {
  Common::Error error;
  lu_api_getLastError(error);
  return error.failed();
}

/// Whether the find is what a partition left that lay there before one that comes back.
bool isOverwritten(const FoundPartition& find, const std::vector<FoundPartition>& finds) {
  return find.hasLostFolders && std::ranges::any_of(finds, [&](const FoundPartition& other) {
           return other.state == FoundPartition::queued && other.disk == find.disk &&
                  other.start < find.start + find.length && find.start < other.start + other.length;
         });
}

/// The row of a queued partition says where it will be.
void readQueuedPartition(FoundPartition& find) {
  lu_api_set(Do::selectDisk, find.disk);
  lu_api_set(Do::selectHolderAtSector, find.start);
  const auto details = std::make_shared<FXQPartitionItem>();
  details->fill();
  find.details = details;
}

}  // namespace

void markConflicts(std::vector<FoundPartition>& finds) {
  if (std::ranges::none_of(finds, [](const auto& find) { return find.state == FoundPartition::queued; })) return;
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 2);
  for (FoundPartition& find : finds) {
    if (find.state != FoundPartition::found) continue;
    lu_api_set(Do::setOperationDisk, find.disk);
    lu_api_set(Do::setStart, find.start);
    lu_api_set(Do::setLength, find.length);
    if (lastCallFailed()) find.state = FoundPartition::conflicting;
    lu_api_set(Do::setLength, 0);
  }
  lu_api_set(Do::endOperation, 0);
}

bool queueFoundPartition(FoundPartition& find) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, reinterpret_cast<std::uintptr_t>(catalogueTexts[Text::recoveryStep]));
  lu_api_set(Do::selectDisk, find.disk);
  lu_api_set(Do::createPartition, 0);
  lu_api_set(Do::setPlacementMode, 1);
  lu_api_set(Do::setPrimary, find.primary);
  lu_api_set(Do::setStart, find.start);
  const bool failed = lastCallFailed();
  lu_api_set(Do::setTrialMode, 1);
  if (failed) lu_api_undoRedo(false, false, 0);
  find.state = failed ? FoundPartition::conflicting : FoundPartition::queued;
  return !failed;
}

bool queueChosenPartitions(std::vector<FoundPartition>& finds) {
  applyChosenPartitions(finds, [](const FoundPartition& find) { return !find.hasLostFolders; });
  applyChosenPartitions(finds, [](const FoundPartition& find) { return find.hasLostFolders; });
  return std::ranges::all_of(finds, [&](const FoundPartition& find) {
    return find.state == FoundPartition::queued || isOverwritten(find, finds);
  });
}

void applyChosenPartitions(std::vector<FoundPartition>& finds,
                           const std::function<bool(const FoundPartition&)>& isChosen) {
  for (FoundPartition& find : finds) {
    if (find.state != FoundPartition::found || !isChosen(find) || !queueFoundPartition(find)) continue;
    markConflicts(finds);
    readQueuedPartition(find);
  }
}

bool tableReplacesForeignBytes(std::uint64_t disk) {
  lu_api_set(Do::selectDisk, disk);
  return lu_api_get(EngineQuery::replacesForeignBytes) != 0;
}

void unqueueChosenPartitions(std::vector<FoundPartition>& finds) {
  for (FoundPartition& find : finds) {
    if (find.state == FoundPartition::queued) lu_api_undoRedo(false, false, 0);
    find.state = FoundPartition::found;
  }
  if (finds.empty()) return;
  // A recorded command makes the engine forget what could be done again, and release its locks.
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectPartitionNumber, 0);
  lu_api_set(Do::setTrialMode, 1);
}
