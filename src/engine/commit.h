// Carries out on the disks what is queued.
#pragma once

#include "common/error.h"

struct EngineState;

/// Settles what the commit will do: what was taken back is given up, and the rest is applied to the model once more.
void prepareCommit(EngineState& state);
/// Puts a partition back on its disk exactly as the last replay put it into the model. Nothing happens if that didn't.
[[nodiscard]] Common::Error carryOutPlacement(EngineState& state);
