// Carries out on the disks what was planned for a partition.
#pragma once

#include <cstdint>
#include <functional>

#include "common/error.h"

class holder;
class stddisk;
struct EngineState;
struct PartitionPlan;

/// First the contents, then the table in one change. The partition becomes the current one.
[[nodiscard]] Common::Error applyOperation(EngineState& state, const PartitionPlan& plan);

/// The user may have gone on without a lock, but no program may use what is written over or taken away.
[[nodiscard]] bool isOursAlone(const holder& partition);

// What copies name as their original: the first one, if it is a copy itself.
std::uint32_t getOriginOf(const holder& partition);
std::uint32_t getOriginOf(const stddisk& disk);

/// Runs what overwrites the sectors, or takes them elsewhere. No computer is to start from a loader that was there.
[[nodiscard]] Common::Error overwrite(stddisk& disk, std::uint64_t first, std::uint64_t count,
                                      const std::function<Common::Error()>& write);
