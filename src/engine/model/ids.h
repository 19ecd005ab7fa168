// The numbers of computers, disks and partitions. A replay gives new partitions the same ones as the first time.
#pragma once

#include <cstdint>
#include <map>

#include "common/text.h"

struct IdPool {
  std::uint32_t stableNext;
  std::uint32_t rewindableNext;
  std::map<Common::WString, std::uint32_t> snapshots;

  std::uint32_t drawStable() { return stableNext += 2; }
  std::uint32_t drawRewindable() { return rewindableNext += 2; }
};

IdPool& holderIds();
/// For a new partition.
std::uint32_t drawHolderId();
IdPool& diskIds();
IdPool& computerIds();

// rewindableNext of all pools, under a name.
void saveIdCounters(Common::WStringView name = u"Global");
/// No effect for a name that wasn't saved.
void restoreIdCounters(Common::WStringView name = u"Global");
void resetIdPools();

/// While it lives, partitions draw ids that no replay gives again.
class StableHolderIds {
 public:
  StableHolderIds();
  ~StableHolderIds();
  StableHolderIds(const StableHolderIds&) = delete;
  StableHolderIds& operator=(const StableHolderIds&) = delete;
};
