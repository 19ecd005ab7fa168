// What planned operations are called.
#pragma once

#include <cstdint>

#include "common/catalogue.h"
#include "operations/partition_state.h"

namespace LuProcessor {

/// What a text tells of an operation besides its title.
enum class OperationShape { titleOnly, disk, partition };

struct OperationTitle {
  TextId text = 0;  // 0: none
  OperationShape shape = OperationShape::partition;
  bool showsValue = false;  // such as how often something is overwritten

  Processor::String words() const;
};

/// The kind is the engine's code of the operation.
OperationTitle titleOfOperation(std::uint32_t kind, const OperationStates& states);

}  // namespace LuProcessor
