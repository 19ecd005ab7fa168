// Applies the queue to the model, from the saved layouts on.
#pragma once

struct EngineState;

/// What the records of operations say is old.
void discardDescription(EngineState& state);
/// What was taken back can't be done again after this.
void discardRedo(EngineState& state);
/// Brings the model and the records of operations to what the journal says, unless they are there already.
void applyJournal(EngineState& state);
