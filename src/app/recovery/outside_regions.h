// A search goes through the free areas of the disks. What lies elsewhere tells what its finds are.
#pragma once

#include <vector>

#include "app/recovery/found_partition.h"
#include "app/recovery/search_region.h"
#include "resizer/candidates.h"

class stddisk;

/// Before a disk's first region is searched: notes what takes the disk as a whole, and what lies in its partitions and
/// in front of them. Answers the volumes that a partition covers only in part, but for those among the finds: a look
/// that was stopped begins anew.
std::vector<FoundPartition> lookOutsideRegions(stddisk& disk, const std::vector<SearchRegion>& regions,
                                               const std::vector<FoundPartition>& finds,
                                               const resizer::SearchState& search);

/// Notes the volume that follows a partition at an unusual place, and the RAID's member that ends with the region: no
/// place of a quick search is theirs.
void lookAtEnds(stddisk& disk, const SearchRegion& region, const resizer::SearchState& search);

/// After a disk's last region: notes the RAIDs that have their mark where partitions end, by a lost GPT, by the foreign
/// volumes behind them or with the disk's last whole MiB. A quick search comes by there only behind a volume. Under the
/// finds of a newer table, the mark is what an older one has left.
void lookForRaidsAtEnds(stddisk& disk, const std::vector<FoundPartition>& finds, const resizer::SearchState& search);

/// Notes the table of an image in front of a find, a second signature beside it, that of a RAID behind it. A find is
/// never shown without them, so these few reads end even when the search is to stop.
void lookAround(stddisk& disk, const FoundPartition& found, resizer::ForeignNotes& notes);
