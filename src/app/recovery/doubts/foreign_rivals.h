// Foreign volumes that lie wholly in a find: they are files there, or one of the two is older.
#pragma once

#include <optional>

#include "app/recovery/doubts/surroundings.h"

/// By the host's own records: whether the foreign volume that begins in it is a file there, or in the image of a
/// disk. Nothing when they don't tell.
std::optional<bool> isFileIn(const Surroundings& around, const FoundPartition& host, const ForeignNote& note);

/// The first partition of a newer table would lie over the find's start, if nothing was lost in front of it. Only a
/// reserved one leaves that as it was.
bool wouldLeaveGap(const Surroundings& around, const FoundPartition& find, const ForeignNote& note);

/// Foreign volumes that lie in it where partitions do, and are no files there: either they or the find are older, and
/// nothing tells which. What the table of a disk image names was a file, though that may be deleted. Those that it
/// reaches out of are mostly older, but a lone find may have been a mistake.
void addForeignRivals(const Surroundings& around, FoundPartition& find);

/// An ext or XFS that has had the whole disk since finds were last used. It can often be repaired, unless they come
/// back. Nothing tells whether it is gone. Finds that tell no time are as old as the others, if those are all older.
/// Where only a bad first sector hides it, the user decides about all finds, unless one is newer.
void addFormerVolume(const Surroundings& around, std::vector<FoundPartition*> finds);
