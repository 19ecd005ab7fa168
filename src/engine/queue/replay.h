// Applies the queue to the model, from the saved layouts on.
#pragma once

#include <cstdint>

struct EngineState;
struct JournalRecord;

enum class ReplayMode {
  describing = 1,
  pinning = 2  // also adds recordPlacementCommands() for each operation on a partition
};

/// What the records of operations say is old.
void discardDescription(EngineState& state);
/// What was taken back can't be done again after this.
void discardRedo(EngineState& state);
/// Brings the model and the records of operations to what the journal says, unless they are there already.
void applyJournal(EngineState& state, ReplayMode mode = ReplayMode::describing);

/// New partitions get the ids by which the commands behind this one know them, whatever became of those before it.
void keepIdsOfSteps(const JournalRecord& record);

/// Puts commands into the queue by which later replays end, rather than come to another result with the operation in
/// hand. With givesPlace they first ask for the place that it has now. Answers the serial number of the last.
std::uint32_t recordPlacementCommands(EngineState& state, bool givesPlace);
