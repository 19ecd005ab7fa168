// What a queued operation makes of a partition, settled before anything is written.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "engine/planning/placement.h"
#include "resizer/partition_info.h"

struct EngineState;

struct PartitionPlan {
  std::uint32_t kind = 0;       // the command that began it
  std::uint32_t partition = 0;  // the id of the one that changes; 0: a new one
  std::uint32_t replaced = 0;   // the id of the one whose place it takes
  Placement placement;          // type 0: that of the partition stays
  Common::Guid gptType;         // zero: the one that goes with the type byte
  std::optional<std::uint8_t> slot;
  bool isActive = false;
  std::uint8_t hiddenValue = 0;
  bool isFormatted = false;  // else the contents stay as they are
  resizer::DestinationOptions options;
};

/// Changes the table, in the model and if direct on the disk. Answers the partition; null with the reason when the
/// table can't be as planned, or a write failed.
holder* putIntoTable(const PartitionPlan& plan, bool direct, Common::Error& reason);
/// Carries it out on the disk: first the file system, then the table. The partition becomes the current one.
[[nodiscard]] Common::Error carryOut(EngineState& state, const PartitionPlan& plan);

/// Runs what overwrites the sectors. No computer is to start from a loader that was there.
[[nodiscard]] Common::Error overwrite(stddisk& disk, std::uint64_t first, std::uint64_t count,
                                      const std::function<Common::Error()>& write);
