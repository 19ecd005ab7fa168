// Says what a commit will do.
#pragma once

#include <vector>

#include "operations/operation_text_list.h"

namespace LuProcessor {

enum class Review {
  queue,  // applies it to the model, but writes nothing
  backup  // what was selected for one
};

/// A text for each operation, in their order.
std::vector<OperationTextLine> describeQueuedOperations(Review review = Review::queue);

/// Fills operationTexts() with them. The first has position 1; 0 stands before it.
void buildOperationTexts(std::size_t position = 0, Review review = Review::queue);

}  // namespace LuProcessor
