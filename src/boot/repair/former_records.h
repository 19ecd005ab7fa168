// Puts into the snapshot what was lost before it was taken, so that the repairs follow a partition that was put back as
// they follow one that has moved.
#pragma once

#include "boot/repair/correspondence.h"
#include "boot/survey/evidence.h"
#include "boot/views/offline_workspace.h"

namespace kel {

/// After the commit: adds a record and a pair for each partition that a system knows by other values than it has got.
/// Where that is so of a disk, it is so of all its partitions.
void addFormerRecords(const std::vector<Claim>& claims, const SnapshotPtr& snapshot, std::vector<PartitionPair>& pairs);

}  // namespace kel
