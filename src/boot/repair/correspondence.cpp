/*
 * Pairs up partitions and disks of the two workspaces in the context, the snapshot and the live
 * one. A partition is looked for by its own identifier in the other workspace first, and through
 * the context's pairs when that finds nothing. An origin identifier, which a partition has when an
 * operation made it from another, is followed by separate lookups. Nothing here keeps state or
 * changes the context, and a null result means that no match was found.
 */
#include "boot/repair/correspondence.h"

#include <algorithm>

#include "boot/detection/os_iterator.h"
#include "boot/views/finders.h"

namespace kel {

namespace {

// The member pointer chooses which side is compared, so that one search serves both directions.
// The first match wins, and the result points into the context's vector: it is valid only until
// that vector changes.
const PartitionPair* findPair(const RestoreContext& context, PartitionId PartitionPair::*side, const PartitionId& id) {
  const auto& pairs = context.partitionPairs;
  const auto pair =
      std::ranges::find_if(pairs, [&](const PartitionPair& each) { return sameIdentifier(each.*side, id); });
  return pair == pairs.end() ? nullptr : &*pair;
}

}  // namespace

bool isChangedPartition(const RestoreContext& context, const PartitionPtr& live) {
  return live->getOriginIdentifier() || findPair(context, &PartitionPair::resulting, live->getIdentifier());
}

// A pair alone isn't enough here: if its former partition isn't in the snapshot, the live one
// still counts as unmatched, although isChangedPartition calls it changed.
bool isUnmatchedPartition(const RestoreContext& context, const PartitionPtr& live) {
  return !live->getOriginIdentifier() && !findFormerPartition(context, live);
}

// The partition's own identifier hides its pairs. With a pair {A, B} and A itself in the snapshot,
// this returns A and not B; findOldSidesOf goes through the pairs to get both.
PartitionPtr findFormerPartition(const RestoreContext& context, const PartitionPtr& live) {
  const PartitionId id = live->getIdentifier();
  if (PartitionPtr itself = findPartitionsInWorkspace(context.snapshotWorkspace, id)) return itself;
  const PartitionPair* pair = findPair(context, &PartitionPair::resulting, id);
  return pair ? findPartitionsInWorkspace(context.snapshotWorkspace, pair->former) : nullptr;
}

PartitionPtr findResultingPartition(const RestoreContext& context, const PartitionPtr& former) {
  const PartitionId id = former->getIdentifier();
  if (PartitionPtr itself = findPartitionsInWorkspace(context.liveWorkspace, id)) return itself;
  const PartitionPair* pair = findPair(context, &PartitionPair::former, id);
  return pair ? findPartitionsInWorkspace(context.liveWorkspace, pair->resulting) : nullptr;
}

PartitionPtr findOriginInSnapshot(const RestoreContext& context, const PartitionPtr& partition) {
  return findPartitionsInWorkspace(context.snapshotWorkspace, partition->getOriginIdentifier());
}

PartitionPtr findOriginInLive(const RestoreContext& context, const PartitionPtr& partition) {
  return findPartitionsInWorkspace(context.liveWorkspace, partition->getOriginIdentifier());
}

PartitionPtr findCounterpartPartition(const RestoreContext& context, const PartitionPtr& live) {
  const PartitionPtr origin = findOriginInSnapshot(context, live);
  return origin ? origin : findFormerPartition(context, live);
}

DiskPtr findRelatedSnapshotDisk(const RestoreContext& context, const DiskPtr& disk) {
  return findDiskInWorkspace(context.snapshotWorkspace, disk->getRelatedIdentifier());
}

DiskPtr findSnapshotDisk(const RestoreContext& context, const DiskPtr& disk) {
  const DiskId id = disk->getIdentifier();
  if (!id) return nullptr;
  if (DiskPtr inSnapshot = findDiskInWorkspace(context.snapshotWorkspace, id)) return inSnapshot;

  // Only a copy of a disk hands out the very same identifier twice.
  const ComputerPtr computer = disk->getComputer();
  // From here on the result comes from the disk's own workspace, not from the snapshot.
  if (!computer) return nullptr;
  return findFirst(computer->getDisks(), [&](const DiskPtr& each) { return each->getIdentifier() == id; });
}

OsPtr findWindowsSystemOn(const PartitionPtr& partition) {
  const DiskPtr disk = partition->getDisk();
  const ComputerPtr computer = disk ? disk->getComputer() : nullptr;
  return findFirst(computer ? createOsIterator(computer) : nullptr, [&](const OsPtr& system) {
    const PartitionPtr own = system->getSystemPartition();
    const bool isCopy = own->getOriginIdentifier() || system->getBootPartition()->getOriginIdentifier();
    return !isCopy && isNtOsType(system->getType()) && samePartition(own, partition);
  });
}

}  // namespace kel
