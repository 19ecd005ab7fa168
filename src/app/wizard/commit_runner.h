// Writes the queued partitions to the disks, and says what became of each.
#pragma once

#include <vector>

#include "app/recovery/found_partition.h"
#include "boot/repair/boot_report.h"
#include "common/error.h"
#include "operations/commit.h"

struct CommitResult {
  bool isWhole() const { return error.ok() && !cancelled && notRestored.empty() && unknown.empty(); }

  Common::Error error;   // the first failure of the tables
  kel::BootReport boot;  // what was done, and wasn't, so that the systems on them start
  bool cancelled = false;
  bool hasBegun = false;  // else nothing was written
  bool restartRequired = false;
  bool disksChanged = false;                          // since they were read, before anything was written
  std::vector<FoundPartition> restored, notRestored;  // with their new names
  std::vector<FoundPartition> unknown;                // their disk can't be read any more
  std::vector<FoundPartition> blocked;                // weren't queued: the user has to delete something first
  bool mayLackSome = false;  // a lost one can't be restored, waits for the user's word or lies where nothing was read
};

/// On the engine's thread. The commit asks and reports.
CommitResult commitFinds(std::vector<FoundPartition> finds, LuProcessor::CommitImpl& commit);
