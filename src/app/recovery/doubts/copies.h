// Volumes that are there twice: whoever moves or copies one leaves its old place as it was.
#pragma once

#include "app/recovery/doubts/surroundings.h"

/// In the table. A system that looks for a serial number could start from either.
const holder* partitionLike(const Surroundings& around, const FoundPartition& find);

/// Of two equal ones in places of their own nothing tells which is the newer.
bool hasCopyElsewhere(const Surroundings& around, const FoundPartition& find);
