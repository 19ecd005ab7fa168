// How far the foreign volumes of a disk reach, and which finds may be files in them, or older than they.
#pragma once

#include <cstdint>

#include "app/recovery/doubts/overwritten_volumes.h"
#include "app/recovery/doubts/surroundings.h"

/// Adds those that the search noted, to the surroundings or to those that were overwritten. One that tells no length
/// ends at a find that the others cast no doubt on.
void addForeignVolumes(Surroundings& around, OverwrittenVolumes& overwritten, bool thatTellLength);

/// A signature in a certain find, where partitions hardly begin, is a file's, or was moved along with the find. What
/// it stands for ends there, too.
const FoundPartition* certainHostOf(const Surroundings& around, const ForeignVolume& volume);
/// Whether the find was made when the volume that it begins in was no longer in use, and ends behind it: no file there
/// does both.
bool cameAfter(const FoundPartition& find, const ForeignVolume& volume);
/// One that lies wholly in the find may be a file there. One that reaches out of it is older or newer.
const ForeignVolume* foreignVolumeOver(const Surroundings& around, const FoundPartition& find);

/// An encrypted volume of unknown length that may reach over this place.
const ForeignNote* endlessVolumeBefore(const Surroundings& around, std::uint64_t place, const SearchRegion* region);
/// One that may have written over a part of the find. One that is whole may as well be its neighbour. Where another
/// partition may lie over the find, too, the user decides.
const ForeignNote* encryptedVolumeOver(const Surroundings& around, const FoundPartition& find);
