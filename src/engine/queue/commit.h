// Carries out on the disks what is queued.
#pragma once

#include "common/error.h"
#include "resizer/partition_info.h"

class holder;
struct EngineState;

/// Settles what the commit will do: what was taken back is given up, and the rest is applied to the model once more.
void prepareCommit(EngineState& state);
/// Adds which sectors the user gave up. The window shows what one failure says, and one piece of advice.
void adviseOnGivenUpReads(Common::Error& error, Common::WString advice);
/// Whether a commit must end with it. Each step was planned for the tables and contents that those before it leave, so
/// it goes on only after a label or a file that stayed as it was.
bool isFatalCommitError(const Common::Error& error);
/// Puts a partition back on its disk exactly as the last replay put it into the model. Nothing happens if that didn't.
[[nodiscard]] Common::Error carryOutPlacement(EngineState& state);
/// The boot record of the file system found there says how many sectors lie before the partition, and some systems
/// don't start from a wrong number.
[[nodiscard]] Common::Error correctBootRecord(const PartitionParameters& found, const holder& partition);
