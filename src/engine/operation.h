// The operation in hand: a lost partition that is looked for, tried or put back at an exact place.
#pragma once

#include <cstdint>
#include <optional>

#include "common/error.h"
#include "engine/placement.h"

struct EngineState;

enum PlacementMode : std::uint32_t {
  placeNewFileSystem = 0,
  placeWhatIsThere = 1,  // the partition of the file system that begins at the start
  placeRange = 2         // only tells whether start and length fit beside all other partitions
};

struct PartitionOperation {
  // What the caller gave.
  std::uint32_t disk = 0;
  std::uint64_t start = 0;   // 0: not yet
  std::uint64_t length = 0;  // 0: up to the operation itself
  std::uint32_t mode = placeNewFileSystem;
  std::optional<bool> isPrimary;

  // What the last evaluation came to.
  std::uint64_t freeStart = 0, freeCount = 0;
  std::optional<Placement> placement;
  PartitionParameters found;  // what lies there, with the length that the partition gets
};

/// Drops the one in hand.
void beginOperation(EngineState& state);
/// After every parameter. Before a start is given there is nothing to evaluate. Outside trial mode a partition that can
/// be put back is, and ends the operation.
[[nodiscard]] Common::Error evaluateOperation(EngineState& state);
