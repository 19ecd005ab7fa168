// Which finds of a disk become primary partitions and which logical ones. One by one, the first would take all slots.
#pragma once

#include <vector>

#include "app/recovery/found_partition.h"

class stddisk;

enum class PartitionKind { primary, logical, noRoom };

/// A kind for each, beside the partitions that the disk has. As many as possible get one, and the one that old tables
/// speak for. The finds are in disk order and don't overlap.
std::vector<PartitionKind> chooseKinds(const stddisk& disk, const std::vector<FoundPartition*>& finds);

/// Whether there is a choice: the disk has an MBR or is to get one.
bool hasKinds(const stddisk& disk);
