// The first step of a recovery: what the systems on the disks know of the partitions that are queued to come back.
#pragma once

#include "boot/survey/evidence.h"

namespace kel {

struct Survey {
  std::vector<Common::WString> systems;  // the names of those that start from a queued partition
  /// Those that can't as they are: only a BIOS starts them, and their disk has or gets a GPT without a loader for that.
  std::vector<Common::WString> stoppedByGpt;
  /// A terminal's path of the one disk of all these, if its GPT was empty until now: somebody may have made that by
  /// mistake.
  Common::WString diskWithEmptyGpt;
  std::vector<Claim> claims;
  std::vector<Damage> damages;
};

/// Reads the systems of all disks, and tells the engine which values the queued partitions get back. It never mounts or
/// writes, and what can't be read is no evidence. The queue is replayed, so the engine's selection is lost.
Survey surveyQueuedPartitions();

}  // namespace kel
