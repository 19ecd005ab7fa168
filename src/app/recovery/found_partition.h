// A lost partition that the search found.
#pragma once

#include <cstdint>
#include <memory>

#include "app/recovery/partition_item.h"

struct FoundPartition {
  enum State : std::uint32_t {
    found = 0,
    queued = 1,       // will be restored
    conflicting = 2,  // doesn't fit beside those that will be
  };

  std::uint64_t disk = 0, start = 0, length = 0;
  bool primary = false;
  State state = found;
  bool hasLostFolders = false;  // something newer was written over them
  std::shared_ptr<const FXQPartitionItem> details;
};
