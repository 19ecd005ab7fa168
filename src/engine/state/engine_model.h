// The engine's hold on the disk model: opening and closing computers, and the state that every replay begins from.
#pragma once

#include <memory>

#include "common/error.h"

class ArchiveIndex;
class EmulationSource;
class lu_computer;
struct EngineState;

/// Makes the running computer at the first call and reads its disks. Its getError() says what went wrong.
lu_computer* openLocalComputer(EngineState& state);
/// The one that the caller's hook makes of the argument, with its disks read; or null.
lu_computer* openComputerByHook(EngineState& state, std::uint64_t argument);
lu_computer* openArchive(EngineState& state, std::unique_ptr<ArchiveIndex> archive);
lu_computer* openEmulatedComputer(EngineState& state, std::unique_ptr<EmulationSource> source);
/// Takes its disks out of the model, and with them what was queued from the first step on that is about them.
void closeComputer(EngineState& state, lu_computer& computer);

/// Makes layouts, drive letters, and the numbers and values of partitions those that revertModel() brings back.
void saveModel();
void revertModel();
/// Brings back the saved state and forgets what was queued.
void resetEngineModel(EngineState& state);
/// With what was set for it alone.
void forgetQueue(EngineState& state);
/// They hold for one queue.
void forgetFormerTables();
/// Reads the tables of disks that may have changed. Nothing may be queued.
void readChangedTables(EngineState& state);
/// Acts on what the system reported, but reads no table. Answers whether a disk is gone.
bool refreshComputersAfterChange(EngineState& state);
