// Everything that drives the engine from outside.
//
// The engine keeps one global state: a current computer, disk and holder (a partition, a free area or a table), the
// operation being prepared, and the queue of those to be carried out. Commands change it, queries read it, and every
// failure is left as the last error. One thread at a time may call; only the command requestCancel comes from any.
#pragma once

#include <cstdint>
#include <set>

#include "common/error.h"
#include "engine/command_codes.h"
#include "engine/engine_errors.h"
#include "engine/query_codes.h"

enum EngineStartFlag : std::uint32_t {
  engineStartsWithoutRights = 0x1,   // the computer is opened also when none of its disks may be read
  engineStartsFromSaved = 0x2,       // what was changed in the model before the first start is given up, not kept
  engineLeavesSystemAlone = 0x4,     // the system isn't told of new tables
  engineStartsWithCore = 0x10,       // the partitioning core reads the disks, too, whenever the engine does
  engineStartsNormal = 0x100,        // else in trial mode: commands run, but nothing is queued
  engineStartsWithoutDisks = 0x200,  // the computer is opened later, by command openLocalComputer
  engineReadsSelected = 0x400,       // of partitions that no refresh selects, only the superblock is read
  engineMeasuresSelected = 0x800,    // only disks with a selected partition have their speed measured
  engineChecksQuickly = 0x2000       // file systems aren't checked in full, unless that is asked for
};

/// Told by a commit when it begins to change disks and when it has ended, so that systems on them can be repaired.
class lu_api_boot_restore {
 public:
  /// How much of the queue is done.
  enum Extent {
    whole,   // lost partitions that can't be put back any more don't count, for nothing was begun
    partly,  // the queue only puts lost partitions back, and some of them aren't. What is back is whole
    broken   // a lock was refused, an operation failed or the user cancelled: anything may be half done
  };

  virtual ~lu_api_boot_restore() = default;
  virtual void begin() = 0;
  /// By their numbers, the disks on which a lost partition that was queued isn't back.
  virtual void end(Extent done, const std::set<std::uint32_t>& unfinishedDisks) = 0;
};

/// Registers the file systems. Call it once, before everything else.
void lu_api_startup();
/// From then on each call asserts that its thread may use the engine.
void setEngineThreadCheck(bool (*mayCall)());
/// A later call gives up what is queued, and hands flags that differ to the computers.
void startEngineModel(std::uint32_t flags);
void shutdownEngineModel();
bool isEngineModelStarted();
std::uint32_t getStartupFlags();

enum EngineChange : std::uint32_t {
  modelChanged = 1,
  queueIsLost = 2  // a disk is gone, and what was queued with it
};
/// Acts on what the system reported of its disks since the last call. The change hook of the disk model tells when to
/// call. Answers EngineChange.
std::uint32_t handleDeviceChange();

/// Carries out a command. The answer is the serial number of its place in the queue, or what the command answers.
std::uint64_t lu_api_set(std::uint32_t code, std::uint64_t argument);
/// What an answer points to belongs to the engine and is good until the next command.
std::uint64_t lu_api_get(std::uint32_t code);
void lu_api_getLastError(Common::Error& out);
/// Puts back a last error that commands and queries of no interest to others have cleared.
void lu_api_setLastError(const Common::Error& error);
/// Why the current computer can't be used.
void getComputerLastError(Common::Error& out);
/// What is wrong with the file system of the current partition, or of the one being prepared.
void getCurrentHolderFsError(Common::Error& out);
/// Takes back, or does again, the newest step and count further ones, or all.
void lu_api_undoRedo(bool redo, bool all, std::uint32_t count);
/// Writes what is queued to the disks. The first failure is the last error.
void lu_api_commit(lu_api_boot_restore* observer);
