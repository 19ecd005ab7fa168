// Finds of an older system, whose place another one's partitions have taken since.
#pragma once

#include "app/recovery/doubts/surroundings.h"

/// In seconds since 1970; 0: nothing tells.
std::uint64_t lastUseOf(const Surroundings& around, const FoundPartition& find);
/// The certain find that has taken its first part, if all that are certain and share its place came a day or more after
/// its last use.
const FoundPartition* successorOf(const Surroundings& around, const FoundPartition& find);
/// The same for one that lies in a foreign volume, or across its start, and has no file where one of the others begins.
bool isOlderThanAllAround(const Surroundings& around, const FoundPartition& find);
