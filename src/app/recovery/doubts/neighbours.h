// Whether a find lies as partitions do: at a usual place, or beside others.
#pragma once

#include "app/recovery/doubts/surroundings.h"

/// A partition, a find or a volume of another kind.
bool hasNeighbourInFront(const Surroundings& around, const FoundPartition& find);
bool hasNeighbourBehind(const Surroundings& around, const FoundPartition& find);

/// Partitioning programs begin at usual places, or where the one in front ends. One in a certain find, or of the same
/// volume, is for the user to judge.
bool liesLikePartition(const Surroundings& around, const FoundPartition& find);
