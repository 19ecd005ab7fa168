#include "engine/commands/partition_change.h"

#include "engine/hooks.h"
#include "engine/model/vol_handler.h"
#include "engine/queue/apply_operation.h"
#include "engine/queue/replay.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

holder* currentPartition(EngineState& state) {
  holder* item = state.currentHolder.get();
  if (item && item->isPartition() && item->getDisk()) return item;
  state.lastError = engineFailure(EngineError::noPartition);
  return nullptr;
}

/// The lock is held until the commit, or until a replay comes to an end that doesn't need it.
bool PartitionChange::isGivenUp(holder& partition, ChangeNeeds needs) const {
  if (needs < ChangeNeeds::lockedVolume || state_.trialMode) return true;
  if (!partition.lockVolume(volumeLockWrite, false)) return false;
  return needs < ChangeNeeds::ownVolume || !state_.directMode || isOursAlone(partition);
}

bool PartitionChange::begin(holder& partition, ChangeNeeds needs) {
  if (state_.staysRefused()) return false;
  const stddisk* disk = partition.getDisk();
  if (needs != ChangeNeeds::nothing && (!disk || !disk->isWritable())) {
    state_.lastError = engineFailure(EngineError::notWritable, {}, disk);
    return false;
  }
  if (!isGivenUp(partition, needs)) {
    state_.lastError = engineFailure(EngineError::volumeNotLocked, {}, disk);
    return false;
  }
  if (state_.operation && state_.operation->made) endOperation(state_);  // it wouldn't know of the change
  if (state_.isReplaying) before_ = std::make_unique<HolderSnapshot>(partition, state_.volumeRecords.of(partition));
  if (state_.directMode) Engine::callEventHook(kind_);
  return true;
}

void PartitionChange::end(const holder* partition, std::uint64_t amount, std::uint64_t value) {
  if (state_.trialMode) {
    state_.showsTrial = true;
    discardDescription(state_);  // so that the next replay takes it back
  }
  if (!state_.isReplaying) return;
  std::unique_ptr<HolderSnapshot> after;
  if (partition) after = std::make_unique<HolderSnapshot>(*partition, state_.volumeRecords.of(*partition));
  addOperationRecord(state_.operationRecords, kind_, std::move(before_), std::move(after), amount, value);
}

virt_fs& planFor(EngineState& state, holder& partition) {
  boost::shared_ptr<virt_fs> plan = getHolderVirtFs(partition);
  if (!plan) {
    plan = boost::make_shared<virt_fs>(partition, state.volumeRecords.of(partition));
    partition.setUserData(plan);
  }
  return *plan;
}
