// What all commands that change whole disks have in common.
#pragma once

#include <cstdint>
#include <memory>

#include "engine/model/layout.h"
#include "engine/queue/operation_records.h"

struct EngineState;

/// False, with the last error set, for a disk whose partitioning isn't understood. Nor does anything happen in a commit
/// that the last replay refused.
bool mayChange(EngineState& state, const stddisk& disk);
/// Leaves the error of a disk that wasn't changed as it should have been.
void reportUnwritten(EngineState& state, const stddisk& disk, const Common::Error& cause);
/// Of wipeSectors(). The queue goes on if the user wanted the rest left out.
Common::Error wipeFailure(const Common::Error& cause, const stddisk& disk);
/// Fails if the running commit has made a copy of the partition that isn't whole.
[[nodiscard]] Common::Error checkUnneeded(const EngineState& state, const holder& partition);
/// Fails if it has moved a partition from there without all that it holds, or if the remains there may be needed.
[[nodiscard]] Common::Error checkUnneeded(const EngineState& state, const stddisk& disk, std::uint64_t first,
                                          std::uint64_t count);
/// Lets go of the remains of volumes that were written over there.
void forgetRemains(EngineState& state, const stddisk& disk, std::uint64_t first, std::uint64_t count);
/// Lets go of the remains of volumes that were checked since without a find, or that are gone.
void forgetSoundRemains(EngineState& state);
/// Fails if either was so anywhere: nobody knows what the operation of a caller does.
[[nodiscard]] Common::Error checkAllUnneeded(const EngineState& state);
/// Tells the system of all new tables. What it couldn't take in between two changes it may well see now; for the rest a
/// restart is due.
void noteUnseenTables();
/// Locks the disk's partitions for writing. What is copied while programs write to it is no copy, and what they use
/// isn't written over, so that a commit doesn't go on without a lock. Nor is what checkUnneeded() refuses.
[[nodiscard]] Common::Error lockPartitions(stddisk& disk, bool isWrittenOver, bool direct);
/// The disk as its table stands for it in a summary; null for null.
std::unique_ptr<HolderSnapshot> snapshotOf(const holder* table);

/// The sector by which the disk as a whole is known as a member of a RAID; 0 when it isn't. Its copy is none.
std::uint64_t findMemberMark(stddisk& disk);
/// The last one on the disk; null when there is none.
holder* lastPartition(const stddisk& disk);

/// Leaves the disk without partitions and without a table. Direct: nothing stays that could be taken for a table or,
/// with clearsStart, for a file system that fills the disk. Boot code stays beside a table, for it may start systems on
/// other disks.
[[nodiscard]] Common::Error takeApart(stddisk& disk, bool direct, bool clearsStart, std::uint32_t passes,
                                      std::unique_ptr<SavedLayout>& saved);
