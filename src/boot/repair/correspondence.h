// Matches a partition or a disk as it is after a commit with what it was before.
#pragma once

#include <set>
#include <vector>

#include "boot/views/views.h"

namespace kel {

/// A partition of the live workspace, and the one of the snapshot by whose values the systems know it.
struct PartitionPair {
  PartitionId resulting;
  PartitionId former;
};

/// Where the maker's own boot loader was started from before the commit.
struct LoaderActivation {
  ComputerId computer;
  PartitionId partition;  // empty when only the master boot record still led there
  DiskId disk;
  std::uint64_t sector = 0;  // of its boot sector
};

/// A lost file system that was found, and that the commit hasn't brought back.
struct LeftOutVolume {
  std::string uuid, label;
  std::uint64_t disk = 0, start = 0;  // the engine's number, and its first sector
  bool isSwap = false;
};

/// The disks on both sides of a commit. Without a workspace, nothing is found in it.
struct RestoreContext {
  WorkspacePtr snapshotWorkspace;
  WorkspacePtr liveWorkspace;
  std::vector<PartitionPair> partitionPairs;
  std::vector<LoaderActivation> loaderActivations = {};
  std::vector<LeftOutVolume> leftOut = {};
  std::set<std::uint32_t> unfinishedDisks =
      {};  // by the engine's numbers: lost partitions were to come back there and haven't
};

/// Whether an operation made it from another one.
inline bool hasOriginIdentifier(const PartitionPtr& partition) { return partition->getOriginIdentifier() != nullptr; }
/// Whether an operation made it from another one, or a pair names it.
bool isChangedPartition(const RestoreContext& context, const PartitionPtr& live);
/// Whether nothing tells what it was before.
bool isUnmatchedPartition(const RestoreContext& context, const PartitionPtr& live);

// By its own identifier, else by a pair.
PartitionPtr findFormerPartition(const RestoreContext& context, const PartitionPtr& live);
PartitionPtr findResultingPartition(const RestoreContext& context, const PartitionPtr& former);

// The partition that an operation made it from.
PartitionPtr findOriginInSnapshot(const RestoreContext& context, const PartitionPtr& partition);
PartitionPtr findOriginInLive(const RestoreContext& context, const PartitionPtr& partition);

/// Its origin in the snapshot, else its former partition.
PartitionPtr findCounterpartPartition(const RestoreContext& context, const PartitionPtr& live);

/// The disk of which an operation made it a copy.
DiskPtr findRelatedSnapshotDisk(const RestoreContext& context, const DiskPtr& disk);
DiskPtr findSnapshotDisk(const RestoreContext& context, const DiskPtr& disk);

class os_info;
/// The Windows NT whose folder lies on the partition, unless an operation made one of its partitions. Each call is a
/// whole detection run.
std::shared_ptr<os_info> findWindowsSystemOn(const PartitionPtr& partition);

}  // namespace kel
