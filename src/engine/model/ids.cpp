/*
 * Hands out the ids of holders, disks and computers from three pools that the whole program
 * shares. Each pool has two counters, and only the rewindable one is saved and restored by name.
 */
#include "engine/model/ids.h"

namespace {

// Draws add 2 first: stable holder ids run 219, 221, rewindable ones 220, 222, so the two never
// meet.
constexpr std::uint32_t firstHolders[] = {217, 218};
constexpr std::uint32_t firstOthers[] = {1, 0};

struct Pools {
  IdPool holders{firstHolders[0], firstHolders[1], {}};
  IdPool disks{firstOthers[0], firstOthers[1], {}};
  IdPool computers{firstOthers[0], firstOthers[1], {}};
};

// Function-local: objects that are made before main() draw from them.
Pools& pools() {
  static Pools all;
  return all;
}

}  // namespace

IdPool& holderIds() { return pools().holders; }
IdPool& diskIds() { return pools().disks; }
IdPool& computerIds() { return pools().computers; }

void saveIdCounters(Common::WStringView name) {
  for (IdPool* pool : {&holderIds(), &diskIds(), &computerIds()}) {
    pool->snapshots[Common::WString(name)] = pool->rewindableNext;
  }
}

void restoreIdCounters(Common::WStringView name) {
  for (IdPool* pool : {&holderIds(), &diskIds(), &computerIds()}) {
    const auto saved = pool->snapshots.find(Common::WString(name));
    if (saved != pool->snapshots.end()) pool->rewindableNext = saved->second;
  }
}

// Forgets the snapshots too.
void resetIdPools() { pools() = Pools{}; }

// A count, so that scopes can nest.
static unsigned stableScopes = 0;
StableHolderIds::StableHolderIds() { ++stableScopes; }
StableHolderIds::~StableHolderIds() { --stableScopes; }

std::uint32_t drawHolderId() { return stableScopes ? holderIds().drawStable() : holderIds().drawRewindable(); }
