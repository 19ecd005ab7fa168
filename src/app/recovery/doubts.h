// Weighs all that the search met on a disk: how far foreign volumes reach, and which finds can't be relied on.
#pragma once

#include <vector>

#include "app/recovery/foreign_volume.h"
#include "app/recovery/found_partition.h"
#include "app/recovery/search_region.h"
#include "resizer/foreign/foreign_notes.h"

class stddisk;
struct DiskLayout;

/// Sets the doubts of the disk's finds, tells the engine what its tables have to keep off, and answers the foreign
/// volumes that reach into the regions.
std::vector<ForeignVolume> weighFinds(stddisk& disk, const std::vector<SearchRegion>& regions,
                                      const resizer::ForeignNotes& notes, std::vector<FoundPartition>& finds);

/// Where the room of a dynamic disk without a database ends in which the find may be a piece of a larger volume. 0 when
/// it can't be one.
std::uint64_t endOfRoomForDynamicVolume(const DiskLayout& layout, const FoundPartition& find);
