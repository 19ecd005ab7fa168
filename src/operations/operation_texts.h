// Says what a commit will do.
#pragma once

#include <vector>

#include "operations/operation_text_list.h"

namespace LuProcessor {

/// A text for each operation that is queued, in their order. Applies the queue to the model, but writes nothing.
std::vector<OperationTextLine> describeQueuedOperations();

/// Fills operationTexts() with them.
void buildOperationTexts();

}  // namespace LuProcessor
