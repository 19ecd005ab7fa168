// Finds the place of a partition that is made, changed or copied, and asks the resizer whether it can be done.
#pragma once

#include "common/error.h"

struct EngineState;

/// Evaluates the operation in hand anew. Outside trial mode the partition is put into the model. In direct mode it is
/// carried out by the command that settled it in the last replay; all others do nothing.
[[nodiscard]] Common::Error planPartition(EngineState& state);
/// Commands that follow are about what the operation made, or is to change.
void selectSubject(EngineState& state);
/// Takes out of the model what the last evaluation put there. A commit takes nothing back.
void takeBackPlan(EngineState& state);
