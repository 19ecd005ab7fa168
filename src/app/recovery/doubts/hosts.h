// Finds in which another one may be a file, or a logical volume.
#pragma once

#include "app/recovery/doubts/overwritten_volumes.h"
#include "app/recovery/doubts/surroundings.h"

/// Any other find in one that is certain conflicts with it instead, and one in an overwritten one is mostly what
/// overwrote it, if it begins where partitions do.
const FoundPartition* doubtfulHostOf(const Surroundings& around, const OverwrittenVolumes& overwritten,
                                     const FoundPartition& find);

/// A find around it that can't come back, unless that is surely the older one, or has it as a file: only the user knows
/// which of the two was lost last.
void addGoneHost(const Surroundings& around, const OverwrittenVolumes& overwritten, FoundPartition& find);

/// Many systems keep one in their root volume, where it is a file of that length. As a partition it would have
/// another beside it, or be in an old table, or an encrypted volume would have taken a part of the root volume's
/// place, too.
bool isSwapFileIn(const Surroundings& around, const FoundPartition& host, const FoundPartition& find);

/// Whether the find is the image of a volume in a file there: the host was in use after the find was made, and has a
/// file that begins there or lies over a part of the find. An image with holes, or in pieces, only seems to reach out
/// of the host.
bool isImageIn(const Surroundings& around, const FoundPartition& host, const FoundPartition& find);

/// Whether the find lies in an LVM in front of all that the table has room for, or whose first sector has become an
/// extended partition's table.
bool isInHeadlessLvm(const Surroundings& around, const FoundPartition& find);
