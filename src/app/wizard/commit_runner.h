// Writes the queued partitions to the disks, and says what became of each.
#pragma once

#include <vector>

#include "app/recovery/found_partition.h"
#include "common/error.h"
#include "operations/commit.h"

struct CommitResult {
  Common::Error error;  // the first failure
  bool cancelled = false;
  bool restartRequired = false;
  std::vector<FoundPartition> restored, notRestored;  // with their new names
  std::vector<FoundPartition> unknown;                // their disk can't be read any more
};

/// On the engine's thread. The commit asks and reports.
CommitResult commitFinds(std::vector<FoundPartition> finds, LuProcessor::CommitImpl& commit);
